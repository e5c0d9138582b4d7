// Usual programs, and their links as a driver does them, through either door.
#pragma once

#include <filesystem>
#include <fstream>
#include <functional>

#include "hep.h"
#include "hep_chips.h"
#include "legacy.h"
#include "tzc/tzc.h"

using namespace frontend;

using Step = std::function<void()>;

// Used twice, by setUp() for the global option and by linkAsOpenGl() for the link itself, so that
// the two agree.
inline constexpr uint32_t kLinkFlags =
    ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE | ztLINK_CUT_UNIFORM_ARRAYS;

// The ending of a file name decides its stage. A name that is empty, or has neither .vert nor
// .comp, means a fragment shader.
struct Example {
    const char* name;
    std::vector<const char*> files;  // one without a name is generated
    uint32_t length = 0;             // in statements, of that one
};
inline const Example kExamples[] = {
    {"lit", {"examples/lit.vert", "examples/lit.frag"}},
    {"lighting", {"bench/shaders/surface.vert", "bench/shaders/lighting.frag"}},
    {"skinning", {"bench/shaders/skinning.vert", "bench/shaders/hemisphere.frag"}},
    {"ray marching", {"bench/shaders/fullscreen.vert", "bench/shaders/ray_marching.frag"}},
    {"particles", {"bench/shaders/particles.comp"}},
    {"reflect", {"bench/shaders/fullscreen.vert", ""}},
    {"1000 statements", {"bench/shaders/fullscreen.vert", ""}, 1000},
};

// Every result is needed, and reflect() comes from a library.
inline std::string longFragment(uint32_t length) {
    // Statement i writes v[i % 8] from two other entries, with the operators in turn. The first
    // three are v[0] = v[1] + v[2].yzwx, v[1] = v[2] * v[7].yzwx and v[2] = v[3] - v[4].yzwx. The
    // last line reads all eight entries, so no chain ends unused. Of length 0, only that line
    // remains.
    std::string text =
        "#version 450\nlayout(location = 0) out vec4 color;\n"
        "layout(binding = 0) uniform Numbers { vec4 u[8]; };\n"
        "void main() {\nvec4 v[8] = u;\n";
    for (uint32_t i = 0; i < length; ++i) {
        // All indices are below 8 and so have one digit; a line takes 25 characters and fits.
        char line[64];
        std::snprintf(line, sizeof line, "v[%u] = v[%u] %c v[%u].yzwx;\n", i % 8, (i + 1) % 8,
                      "+*-"[i % 3], (i * 5 + 2) % 8);
        text += line;
    }
    return text + "color = reflect(v[0] + v[1] + v[2] + v[3], v[4] + v[5] + v[6] + v[7]);\n}";
}

// Paths are relative to the project root, so the working directory does not matter.
inline std::vector<Source> sourcesOf(const Example& example) {
    std::vector<Source> sources;
    for (const std::string file : example.files) {
        std::ifstream stream(TZC_PROJECT_ROOT "/" + file);
        sources.push_back({file.ends_with(".vert")   ? Stage::Vertex
                           : file.ends_with(".comp") ? Stage::Compute
                                                     : Stage::Fragment,
                           file.empty() ? longFragment(example.length)
                                        : std::string(std::istreambuf_iterator<char>(stream), {})});
    }
    return sources;
}

// Only negative statuses are errors; zero and positive ones pass.
inline void require(ztSTATUS status) {
    if (status < 0) throw Error(Error::Library, "the link fails: " + reasonFor(status));
}

// `measure` runs the link itself, and nothing of what a front end does.
using Measure = std::function<void(Step)>;

inline void linkAsVulkan(const std::vector<GlslModule>& modules, const Measure& measure) {
    // A copy of the global capabilities, so setUp() must have run before. The private data is
    // attached to the copy and leaves the global one as it is.
    TZC_HW_CONFIG chip = {*ztGetHWCaps()};
    require(tzcCreatePrivateData(nullptr, &chip.privateData));
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    std::vector<Spirv> words;
    for (const GlslModule& module : modules) words.push_back(module.spirv);
    Program program(words);
    TZC_PROGRAM_LINK_PARAM request = program.linkRequest(&context);
    TZC_PROGRAM_EXECUTABLE_PROFILE profiles;
    (void)tzcInitializePEP(&profiles);
    // The profiles are made before the measured step and finalized after it, so neither is part of
    // the time.
    measure([&] { require(tzcLinkProgram(&request, &profiles, nullptr)); });
    (void)tzcFinalizePEP(&profiles);
    (void)tzcDestroyPrivateData(nullptr, chip.privateData);
}

// The linker gets bare pointers, so `owned` must keep the shaders alive until the measured step is
// over.
inline void linkAsOpenGl(const std::vector<GlslModule>& modules, const Measure& measure) {
    std::vector<legacy::ShaderPtr> owned;
    for (const GlslModule& module : modules) owned.push_back(legacy::translate(module));
    std::vector<ztSHADER*> shaders;
    for (const legacy::ShaderPtr& shader : owned) shaders.push_back(shader.get());
    ztPROGRAM_STATE state = {};
    measure([&] {
        require(ztLinkProgram(static_cast<int32_t>(shaders.size()), shaders.data(), kLinkFlags,
                              nullptr, &state));
    });
    (void)ztFreeProgramState(&state);
}

inline void link(bool isVulkan, const std::vector<GlslModule>& modules, const Measure& measure) {
    isVulkan ? linkAsVulkan(modules, measure) : linkAsOpenGl(modules, measure);
}

// As a driver does it when it is loaded.
inline void setUp() {
    *ztGetHWCaps() = *chips::named("full");
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;
    ztSetOptimizerOption(kLinkFlags);
    (void)ztInitGLSLCaps(ztGetGLSLCaps());
    legacy::installCompilers();
}

// Library files are matched by chip alone, so those of another build must not be found.
class LibraryFolder {
  public:
    // Sets the variables for the whole process, so an object of this class must exist before the
    // first library is looked for.
    LibraryFolder() {
        if (!mkdtemp(path_.data())) throw Error(Error::Library, "no folder for library files");
        for (const char* variable : {"TMPDIR", "KEX_LIB_SHADER_DIR"})
            setenv(variable, path_.c_str(), true);
    }
    ~LibraryFolder() { std::filesystem::remove_all(path_); }
    // A copy would remove the folder a second time, or while the other object still uses it.
    LibraryFolder(const LibraryFolder&) = delete;

    const std::string& path() const { return path_; }

  private:
    // At first only a pattern, whose X the constructor has mkdtemp() replace. It is initialized
    // before the constructor's body runs, so it still sees the earlier TMPDIR.
    std::string path_ = std::filesystem::temp_directory_path() / "libraries_XXXXXX";
};
