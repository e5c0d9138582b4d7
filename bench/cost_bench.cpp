// What a link costs in processor instructions, which no load of the machine disturbs, and in time:
// the first one that a driver does, with its libraries still in their files, and any later one.
// Where the system does not let a program count them, valgrind does.
#include <linux/perf_event.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>

#include "hep.h"
#include "hep_chips.h"
#include "legacy.h"
#include "tzc/tzc.h"

using namespace frontend;

namespace {

using Step = std::function<void()>;

struct Example {
    const char* name;
    std::vector<const char*> files;  // one without a name is generated
    uint32_t length = 0;             // in statements, of that one
};
const Example kExamples[] = {
    {"lit", {"examples/lit.vert", "examples/lit.frag"}},
    {"lighting", {"bench/shaders/surface.vert", "bench/shaders/lighting.frag"}},
    {"skinning", {"bench/shaders/skinning.vert", "bench/shaders/hemisphere.frag"}},
    {"ray marching", {"bench/shaders/fullscreen.vert", "bench/shaders/ray_marching.frag"}},
    {"particles", {"bench/shaders/particles.comp"}},
    {"reflect", {"bench/shaders/fullscreen.vert", ""}},
    {"1000 statements", {"bench/shaders/fullscreen.vert", ""}, 1000},
};

// Every result is needed, and reflect() comes from a library.
std::string longFragment(uint32_t length) {
    std::string text =
        "#version 450\nlayout(location = 0) out vec4 color;\n"
        "layout(binding = 0) uniform Numbers { vec4 u[8]; };\n"
        "void main() {\nvec4 v[8] = u;\n";
    for (uint32_t i = 0; i < length; ++i) {
        char line[64];
        std::snprintf(line, sizeof line, "v[%u] = v[%u] %c v[%u].yzwx;\n", i % 8, (i + 1) % 8,
                      "+*-"[i % 3], (i * 5 + 2) % 8);
        text += line;
    }
    return text + "color = reflect(v[0] + v[1] + v[2] + v[3], v[4] + v[5] + v[6] + v[7]);\n}";
}

std::vector<Source> sourcesOf(const Example& example) {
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

void require(ztSTATUS status) {
    if (status < 0) throw Error(Error::Library, "the link fails: " + reasonFor(status));
}

void linkAsVulkan(const std::vector<Spirv>& modules, const std::function<void(Step)>& measure) {
    TZC_HW_CONFIG chip = {*ztGetHWCaps()};
    require(tzcCreatePrivateData(nullptr, &chip.privateData));
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    Program program(modules);
    TZC_PROGRAM_LINK_PARAM request = program.linkRequest(&context);
    TZC_PROGRAM_EXECUTABLE_PROFILE profiles;
    (void)tzcInitializePEP(&profiles);
    measure([&] { require(tzcLinkProgram(&request, &profiles, nullptr)); });
    (void)tzcFinalizePEP(&profiles);
    (void)tzcDestroyPrivateData(nullptr, chip.privateData);
}

void linkAsOpenGl(const std::vector<Source>& sources, const std::function<void(Step)>& measure) {
    const std::vector<legacy::ShaderPtr> owned = legacy::compile(sources);
    std::vector<ztSHADER*> shaders;
    for (const legacy::ShaderPtr& shader : owned) shaders.push_back(shader.get());
    ztPROGRAM_STATE state = {};
    measure([&] {
        require(ztLinkProgram(
            static_cast<int32_t>(shaders.size()), shaders.data(),
            ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE | ztLINK_CUT_UNIFORM_ARRAYS,
            nullptr, &state));
    });
    (void)ztFreeProgramState(&state);
}

// Through each door a first link and a later one. The one before them writes the library files.
void linkAll(const std::function<void(Step)>& measure) {
    const auto ignore = [](const Step& step) { step(); };
    for (const Example& example : kExamples) {
        const std::vector<Source> sources = sourcesOf(example);
        const std::vector<Spirv> modules = compileGlsl(sources);
        const auto link = [&](bool isVulkan, const std::function<void(Step)>& how) {
            isVulkan ? linkAsVulkan(modules, how) : linkAsOpenGl(sources, how);
        };
        for (const bool isVulkan : {true, false}) {
            link(isVulkan, ignore);
            require(ztSHADER_FreeRecompilerLibrary());
            require(tzcFreeNurIntrinsicLib());
            link(isVulkan, measure);
            link(isVulkan, measure);
        }
    }
}

// ---- counting

class Counter {
  public:
    Counter() {
        perf_event_attr what = {
            .type = PERF_TYPE_HARDWARE, .size = sizeof what, .config = PERF_COUNT_HW_INSTRUCTIONS};
        what.disabled = what.exclude_kernel = what.exclude_hv = 1;
        file_ = static_cast<int>(syscall(SYS_perf_event_open, &what, 0, -1, -1, 0));
    }
    ~Counter() {
        if (works()) close(file_);
    }
    Counter(const Counter&) = delete;

    bool works() const { return file_ >= 0; }
    double count(const Step& step) const {
        uint64_t count = 0;
        ioctl(file_, PERF_EVENT_IOC_RESET, 0);
        ioctl(file_, PERF_EVENT_IOC_ENABLE, 0);
        step();
        ioctl(file_, PERF_EVENT_IOC_DISABLE, 0);
        return read(file_, &count, sizeof count) == sizeof count ? static_cast<double>(count) : 0;
    }

  private:
    int file_;
};

constexpr char kLinksOnly[] = "--links-only";

// Runs the links once more under valgrind, which writes a file after each.
std::vector<double> countWithValgrind(const std::string& folder, const std::string& program) {
    const std::string command = "valgrind -q --tool=callgrind --callgrind-out-file=" + folder +
                                "/link --toggle-collect=countedStep --dump-after=countedStep " +
                                program + " " + kLinksOnly;
    std::vector<double> counts;
    if (std::system(command.c_str())) return counts;
    for (uint32_t i = 1;; ++i) {
        std::ifstream file(folder + "/link." + std::to_string(i));
        if (!file) return counts;
        std::string word;
        while (file >> word && word != "totals:") continue;
        file >> counts.emplace_back();
    }
}

}  // namespace

// A name that valgrind knows.
extern "C" [[gnu::noinline, gnu::visibility("default")]] void countedStep(const Step& step) {
    step();
}

int main(int argc, char** argv) try {
    *ztGetHWCaps() = *chips::named("full");
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;
    (void)ztInitGLSLCaps(ztGetGLSLCaps());
    legacy::installCompilers();
    if (argc > 1 && std::string(argv[1]) == kLinksOnly) {
        linkAll(countedStep);
        return 0;
    }

    // Library files are matched by chip alone, so those of another build must not be found.
    std::string folder = std::filesystem::temp_directory_path() / "cost_bench_XXXXXX";
    if (!mkdtemp(folder.data())) return 1;
    for (const char* variable : {"TMPDIR", "KEX_LIB_SHADER_DIR"})
        setenv(variable, folder.c_str(), true);
    const Counter counter;
    std::vector<double> counts, times;
    linkAll([&](const Step& step) {
        const auto start = std::chrono::steady_clock::now();
        counter.works() ? counts.push_back(counter.count(step)) : step();
        const std::chrono::duration<double, std::milli> time =
            std::chrono::steady_clock::now() - start;
        times.push_back(time.count());
    });
    if (!counter.works()) counts = countWithValgrind(folder, argv[0]);
    counts.resize(times.size());
    std::filesystem::remove_all(folder);

    std::printf(
        "Millions of instructions, and milliseconds, of a first link and a later one\n"
        "%-16s%32s%32s\n",
        "", "as Vulkan", "as OpenGL");
    for (size_t i = 0; i < times.size(); ++i) {
        if (i % 4 == 0) std::printf("%-16s", kExamples[i / 4].name);
        std::printf("%9.2f%7.2f", counts[i] / 1e6, times[i]);
        if (i % 4 == 3) std::printf("\n");
    }
    return 0;
} catch (const Error& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
