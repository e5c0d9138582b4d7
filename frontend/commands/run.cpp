// Compiles one stage, links several, or compiles the kernels of a file, and prints the machine
// code.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <utility>

#include "commands/debugger.h"
#include "hep.h"
#include "hep_chips.h"
#include "opencl.h"

using namespace frontend;
using Path = std::filesystem::path;

namespace {

// Thrown as the text of an Error, so it reaches stderr through main like other messages.
constexpr char kUsage[] = R"(usage: run [OPTION...] FILE...
A file that ends in .spv is SPIR-V, one in .cl OpenCL C. One in .hlsl has all stages, as functions
that are named VSMain, HSMain, DSMain, GSMain, PSMain or CSMain. Any other is GLSL, and its ending
names the stage: .vert .tesc .tese .geom .frag .comp. Several of one stage are its parts, and
several .cl files one program; the legacy door merges them.
  --door=NAME  vulkan, as NUR into tzcLinkProgram, or legacy, as legacy shaders into ztLinkProgram
  --level=N    the legacy door with 0: the legacy generator, 1: the passes of NUR before it,
               2: the new linker, which chips that have it take by themselves
  --chip=NAME  another than "full", such as unified, small or es3)";

struct Options {
    std::vector<Path> files;
    std::string chip = "full";
    bool isLegacy = false;
    // Empty unless --level is given; linkFlagsOf then leaves the compiler's options alone.
    std::optional<uint32_t> level;
};

std::string chipNames() {
    std::string names;
    for (const chips::Variation& chip : chips::variations()) names += std::string(" ") + chip.name;
    return names + "; chance17 is one of chance, and full+40-62 has feature 40 and lacks 62";
}

// Arguments are taken in order and a later one wins: --level=1 chooses the legacy door, but
// --door=vulkan after it takes that back.
Options readOptions(std::span<char*> arguments) {
    Options options;
    for (const std::string argument : arguments) {
        // Without a "=", find gives npos, and adding 1 wraps to 0, so the value is the whole
        // argument. The branches that read it have matched a "=" first.
        const std::string value = argument.substr(argument.find('=') + 1);
        if (argument == "--door=vulkan" || argument == "--door=legacy") {
            options.isLegacy = value == "legacy";
        } else if (argument == "--level=0" || argument == "--level=1" || argument == "--level=2") {
            options.isLegacy = true;
            options.level = std::stoi(value);
        } else if (argument.starts_with("--chip=")) {
            // Checked here because startDriver dereferences what chips::named returns.
            if (!chips::named(value))
                throw Error(Error::BadSource,
                            "no chip is called " + value + "; there are" + chipNames());
            options.chip = value;
        } else if (argument.starts_with("-")) {
            throw Error(Error::BadSource, kUsage);
        } else {
            options.files.push_back(argument);
        }
    }
    if (options.files.empty()) throw Error(Error::BadSource, kUsage);
    return options;
}

// Runs once, before any input is read. The chip is copied into the compiler's global description,
// from which runAsVulkan and the disassembler take it later.
void startDriver(const Options& options) {
    *ztGetHWCaps() = *chips::named(options.chip);
    // Stays 0 unless linkFlagsOf finds a level among the options.
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;

    (void)ztInitGLSLCaps(ztGetGLSLCaps());
    legacy::installCompilers();
}

// A negative status is a failure; zero and positive ones pass.
void require(ztSTATUS status) {
    if (status < 0) throw Error(Error::Library, "the compiler refuses: " + reasonFor(status));
}

// The status is checked before the clock is read again, so work that fails throws and yields no
// time.
template <class Work>
double millisecondsOf(Work work) {
    const auto start = std::chrono::steady_clock::now();
    require(work());
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    return time.count();
}

std::string contentsOf(const Path& path) {
    // Binary, since a SPIR-V file must arrive byte for byte. The test for a directory is needed
    // because on some platforms opening one succeeds.
    std::ifstream file(path, std::ios::binary);
    if (!file || std::filesystem::is_directory(path))
        throw Error(Error::BadSource, path.string() + ": cannot be read");
    return {std::istreambuf_iterator<char>(file), {}};
}

struct Inputs {
    std::vector<Source> sources;
    // Kept beside the modules that are made from it, for printing lines under the machine code.
    std::string hlsl;  // of all stages
    std::vector<Spirv> modules;
};

// GLSL stays text here, because the two doors compile it in different ways; SPIR-V and HLSL become
// modules at once.
Inputs readInputs(std::span<const Path> files) {
    const std::map<std::string, Stage> stages = {
        {".vert", Stage::Vertex},   {".tesc", Stage::TessControl}, {".tese", Stage::TessEvaluation},
        {".geom", Stage::Geometry}, {".frag", Stage::Fragment},    {".comp", Stage::Compute}};
    Inputs inputs;
    for (const Path& file : files) {
        if (file.extension() == ".spv") {
            inputs.modules.push_back(loadSpirv(contentsOf(file)));
        } else if (file.extension() == ".hlsl") {
            inputs.hlsl = contentsOf(file);
            for (Spirv& spirv : compileHlsl(inputs.hlsl, file))
                inputs.modules.push_back(std::move(spirv));
        } else if (stages.contains(file.extension())) {
            inputs.sources.push_back({stages.at(file.extension()), contentsOf(file), file});
        } else {
            throw Error(
                Error::BadSource,
                file.string() + ": ends in none of .vert .tesc .tese .geom .frag .comp .spv");
        }
    }
    return inputs;
}

// ---- as a Vulkan driver

struct Profiles : TZC_PROGRAM_EXECUTABLE_PROFILE {
    Profiles() { (void)tzcInitializePEP(this); }
    ~Profiles() { (void)tzcFinalizePEP(this); }
    // The number of the stage is the index, so Fragment takes stages[4]; reordering Stage would
    // mix up the profiles.
    TZC_SHADER_EXECUTABLE_PROFILE* of(const Shader& shader) {
        return &stages[static_cast<size_t>(shader.stage)];
    }
};

// It keeps a reference to the context, which must outlive it. If the constructor throws, the
// destructor does not run, so states that failed to initialize are not finalized.
struct States : TZC_HW_PIPELINE_SHADERS_STATES {
    explicit States(const TZC_SYSTEM_CONTEXT& context) : context_(context) {
        require(tzcInitializeHwPipelineShadersStates(&context_, this));
    }
    ~States() { (void)tzcFinalizeHwPipelineShadersStates(&context_, this); }

  private:
    const TZC_SYSTEM_CONTEXT& context_;
};

// One stage of a pipeline that is put together later.
ztSTATUS compileAlone(Stage stage, TZC_COMPILE_PARAM* request, TZC_SHADER_EXECUTABLE_PROFILE* sep,
                      TZC_HW_PIPELINE_SHADERS_STATES* states) {
    // The profile has to be filled before the link request below can turn it into hardware states.
    const ztSTATUS status = tzcCompileShader(request, sep);
    if (status < 0) return status;
    TZC_HW_LINK_REQUEST link = {request->systemContext};
    // Compute is 5 in Stage but goes into slot 0 of this request; the others go by their number,
    // and the slots that are not set stay null.
    link.stages[stage == Stage::Compute ? 0 : static_cast<size_t>(stage)] = sep;
    return tzcProgramHwShaderStages(&link, states, TZC_COMPILE_SEPARATE_STAGES);
}

// Set by the callback below and not cleared again, so it holds for later rounds too.
bool hasCompiledLibrary = false;

ztSTATUS compileAndNote(uint32_t type, uint32_t length, const char* text, ztSHADER** shader,
                        char** log) {
    hasCompiledLibrary = true;
    return legacy::compileGlslForLibrary(type, length, text, shader, log);
}

void printWithSource(const Shader& shader, const TZC_SHADER_EXECUTABLE_PROFILE& sep,
                     const Inputs& inputs) {
    // HLSL has its stages in one text, so it is taken whole; of the GLSL, just the parts of this
    // stage, in the order of the files.
    std::string text = inputs.hlsl;
    for (const Source& source : inputs.sources)
        if (source.stage == shader.stage) text += source.text;
    // Qualified, because inside this namespace the function of the same name hides the other.
    frontend::printWithSource(*shader.debugInfo, {sep.machineCode, sep.instCount}, text);
}

// The front end's time is not the compiler's, so a round in which it was called back does not
// count.
void runAsVulkan(const Options& options) {
    // The context below points to this copy of the chip, so both must live until the last round
    // has ended.
    TZC_HW_CONFIG chip = {*ztGetHWCaps()};
    if (!ztHW_HasFeature(&chip.caps, TZC_HW_FULL_LINKER))
        throw Error(Error::BadSource, "this chip has the legacy door alone");
    require(tzcCreatePrivateData(nullptr, &chip.privateData));
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    Inputs inputs = readInputs(options.files);
    // Just the modules are moved out; the texts in inputs are needed again for printing.
    std::vector<Spirv> modules = std::move(inputs.modules);
    std::ranges::move(compileGlsl(inputs.sources), std::back_inserter(modules));

    // Must be in place before the first compile, or a callback in that round would go unnoticed.
    ztSetGLSLCompiler(compileAndNote);
    // Each round makes its own program, profiles and states, so the second takes over nothing from
    // the first. The requests point into the program, which therefore has to live through the
    // compile.
    for (const bool isFirst : {true, false}) {
        Program program(modules);
        const Shader& first = program.shaders().front();
        TZC_COMPILE_PARAM compile = program.compileRequest(first.stage, &context);
        TZC_PROGRAM_LINK_PARAM link = program.linkRequest(&context);
        Profiles profiles;
        States states(context);
        const double time = millisecondsOf([&] {
            return program.shaders().size() == 1
                       ? compileAlone(first.stage, &compile, profiles.of(first), &states)
                       : tzcLinkProgram(&link, &profiles, &states);
        });
        // Taken in the first round at most; the second gets past it and returns, so something is
        // printed once.
        if (isFirst && hasCompiledLibrary) continue;
        // Summed over the stages: 20 for a vertex and 30 for a fragment shader print as 50.
        uint32_t instCount = 0;
        for (const Shader& shader : program.shaders()) {
            (void)tzcPrintSEP(&context, profiles.of(shader), shader.nur.get());
            if (shader.debugInfo) printWithSource(shader, *profiles.of(shader), inputs);
            instCount += profiles.of(shader)->instCount;
        }
        if (!isFirst) std::printf("The first compile built a library; this is the second.\n");
        std::printf("%u instructions, compiled in %.1f ms\n", instCount, time);
        return;
    }
}

// ---- as an OpenGL or OpenCL driver

uint32_t linkFlagsOf(const Options& options) {
    uint32_t flags =
        ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE | ztLINK_CUT_UNIFORM_ARRAYS;
    if (!options.level) return flags;
    uint32_t* words = ztGetOptimizerOption();
    // With ztNURCG_LEGACY this word is 1 and the two below are 0; with ztNURCG_NUR all three are
    // 1; with ztNURCG_FULL_LINKER this one is 0 and the others are 1.
    words[ztOPTION_NURCG_FORCED] = options.level != ztNURCG_FULL_LINKER;
    words[ztOPTION_CL_NURCG] = words[ztOPTION_CL_INT64_IN_NUR] = options.level != ztNURCG_LEGACY;
    if (options.level == ztNURCG_LEGACY) flags |= ztLINK_LEGACY_CODEGEN;
    if (options.level == ztNURCG_NUR) flags |= ztLINK_NUR_CODEGEN;
    ztSetOptimizerOption(flags);
    return flags;
}

// A state keeps no profile, so the first link prints the code as it goes, and a second is timed.
// `texts` are the sources of the shaders.
void linkTwice(const std::function<std::vector<legacy::ShaderPtr>()>& build, uint32_t flags,
               const std::vector<std::string>& texts) {
    // The dump is on in the first round and off in the second, where printing would count towards
    // the time.
    for (const bool counts : {false, true}) {
        // Built anew for each link. This vector owns the shaders and must outlive the bare
        // pointers taken from it; it has to hold at least one, since the first decides the type.
        const std::vector<legacy::ShaderPtr> owned = build();
        std::vector<ztSHADER*> shaders;
        for (const legacy::ShaderPtr& shader : owned) shaders.push_back(shader.get());
        const uint32_t type = shaders[0]->type;
        // A lone fragment shader, say, is linked as a separate stage, while a lone compute shader
        // is a whole program.
        const bool isAlone = shaders.size() == 1 && type != ztSHADER_TYPE_COMPUTE;
        ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN] = !counts;
        ztPROGRAM_STATE state = {};
        const double time = millisecondsOf([&] {
            if (type == ztSHADER_TYPE_CL) return ztLinkKernel(shaders[0], flags, &state);
            return ztLinkProgram(static_cast<int32_t>(shaders.size()), shaders.data(),
                                 flags | (isAlone ? ztLINK_SEPARATE_STAGES : 0), nullptr, &state);
        });
        // An empty span stands for the code, so the listing has instruction numbers alone. A
        // shader beyond the end of the texts gets an empty one.
        for (size_t i = 0; i < shaders.size() && !counts; ++i)
            if (const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(shaders[i]))
                frontend::printWithSource(*info, {}, i < texts.size() ? texts[i] : "");
        if (counts)
            std::printf("%u bytes of states, linked a second time in %.1f ms\n",
                        state.stateBufferSize, time);
        (void)ztFreeProgramState(&state);
    }
}

void runAsOpenGl(const Options& options) {
    const Inputs inputs = readInputs(options.files);
    // Joins the parts of a stage in the order of the files, and the map sorts the stages.
    std::map<Stage, std::string> stages;
    for (const Source& source : inputs.sources) stages[source.stage] += source.text;
    std::vector<std::string> texts;
    for (const auto& [stage, text] : stages) texts.push_back(text);
    // The modules come after the GLSL stages, as in the build below. With one GLSL stage and two
    // modules the size goes from 1 to 3, and the new entries hold the HLSL text, which is empty if
    // there was none.
    texts.resize(texts.size() + inputs.modules.size(), inputs.hlsl);
    linkTwice(
        [&] {
            std::vector<legacy::ShaderPtr> shaders = legacy::compile(inputs.sources);
            for (const Spirv& module : inputs.modules)
                shaders.push_back(legacy::translate({module}));
            return shaders;
        },
        linkFlagsOf(options) | ztLINK_FOLD_LTC, texts);
}

void runAsOpenCl(const Options& options) {
    // No image is known here, so the passes of NUR see to samplers and formats.
    ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH] = 1;
    // Found once for all kernels, before the first link, as it also sets the global options.
    const uint32_t flags = linkFlagsOf(options);
    std::vector<Spirv> modules;
    for (const Path& file : options.files) modules.push_back(compileOpenCl(contentsOf(file)));
    // Linked here for its list of kernels; it must stay alive while the loop reads names from it.
    const legacy::ShaderPtr program = linkOpenCl(modules);
    if (!program->kernelFunctionCount) throw Error(Error::BadSource, "there is no kernel");
    for (const auto* kernel : std::span(program->kernelFunctions, program->kernelFunctionCount)) {
        std::printf("kernel %s\n", kernel->function.name);
        linkTwice(
            [&] {
                std::vector<legacy::ShaderPtr> one;
                // Linked again for each build, so that loading a kernel and patching it work on a
                // shader of their own and not on the program whose list is being walked.
                ztSHADER* shader = one.emplace_back(linkOpenCl(modules)).get();
                require(ztSHADER_LoadKernel(shader, kernel->function.name));
                patchLongIntegers(shader);
                return one;
            },
            flags, {contentsOf(options.files[0])});
    }
}

void run(const Options& options) {
    // The first file decides, and --door has no say for OpenCL.
    if (options.files[0].extension() == ".cl") return runAsOpenCl(options);
    options.isLegacy ? runAsOpenGl(options) : runAsVulkan(options);
}

}  // namespace

int main(int argc, char** argv) {
    try {
        const Options options = readOptions({argv + 1, argv + argc});
        startDriver(options);
        // What the second run throws leaves this handler and is caught by the outer one, so there
        // is at most one retry.
        try {
            run(options);
        } catch (const Error& error) {
            // With debug information it also knows the line.
            uint32_t& level = ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL];
            // The level is exchanged only for NotTranslated, as || stops at the first true
            // operand. If it was not 0 before, locations were already asked for, and a retry would
            // bring nothing new.
            if (error.kind != Error::NotTranslated || std::exchange(level, ztDEBUG_LOCATIONS))
                throw;
            run(options);
        }
    } catch (const Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
