// Compiles one stage, or links several, and prints their machine code and mappings:
//
//     run shader.vert shader.frag
//
// A file that ends in .spv is SPIR-V. Any other is GLSL, and its ending names the stage.
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>

#include "frontend.h"

using namespace frontend;

namespace {

// One that has all six stages.
TZC_HW_CONFIG describeChip() {
    TZC_HW_CONFIG chip = {.caps = {.chipModel = 0x100,
                                   .chipRevision = 1,
                                   .threadBudget = 8,
                                   .threadsPerCore = 256,
                                   .maxVaryingSlot = 16,
                                   .maxInputs = 16,
                                   .renderTargetCount = 8,
                                   .tempRegFileSize = 512,
                                   .instStateAreaSize = 2048,
                                   .instLimit = 1024,
                                   .vsInstLimit = 1024,
                                   .psInstLimit = 1024,
                                   .constRegCount = 320,
                                   .unifiedConstCount = 576,
                                   .stageConstRegCount = {320, 320, 320, 320, 320},
                                   .stageSamplerCount = {16, 16, 16, 16, 16, 16},
                                   .samplerCount = 96,
                                   .maxStageSamplers = 16,
                                   .vtxBufferSizeKb = 16,
                                   .localMemorySize = 32768,
                                   .vtxBufferBaseLimit = 4,
                                   .assumedWorkGroupSize = 128,
                                   .maxWorkGroupSize = 1024,
                                   .minWorkGroupSize = 1}};
    for (const uint32_t feature : {TZC_HW_TORVE0,
                                   TZC_HW_UNIFORM_BLOCKS,
                                   TZC_HW_FULL_LINKER,
                                   TZC_HW_EXTENDED_INSTS,
                                   TZC_HW_INST_STATES_V2,
                                   TZC_HW_GEOMETRY,
                                   TZC_HW_TESSELLATION,
                                   TZC_HW_INTEGER,
                                   TZC_HW_FLOOR_CEIL_SIGN,
                                   TZC_HW_SQRT_SIN_COS,
                                   TZC_HW_IMMEDIATES,
                                   TZC_HW_INT_JMP_COMPARE,
                                   TZC_HW_LAST_INST_STATE,
                                   TZC_HW_VERTEX_ID_INPUTS,
                                   TZC_HW_F2I,
                                   TZC_HW_INT_TYPE_FIELD,
                                   TZC_HW_INT_TYPE_FIELD2,
                                   TZC_HW_TEXLD_U,
                                   TZC_HW_IMAGE_INSTS,
                                   TZC_HW_IMAGE_ALL_STAGES,
                                   TZC_HW_MEMORY_DEST,
                                   TZC_HW_INT32_DIV,
                                   TZC_HW_INT_DIV,
                                   TZC_HW_LODQ,
                                   TZC_HW_IMAGE_READ_2D,
                                   TZC_HW_SAMPLER_BASE_STATES}) {
        ztHW_SetFeature(&chip.caps, feature, true);
    }
    *ztGetHWCaps() = chip.caps;
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;
    (void)ztInitGLSLCaps(ztGetGLSLCaps());
    return chip;
}

std::string contentsOf(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file || std::filesystem::is_directory(path))
        throw Error(Error::BadSource, path.string() + ": cannot be read");
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<Spirv> modulesOf(std::span<char*> paths) {
    const std::map<std::string, Stage> stages = {
        {".vert", Stage::Vertex},   {".tesc", Stage::TessControl}, {".tese", Stage::TessEvaluation},
        {".geom", Stage::Geometry}, {".frag", Stage::Fragment},    {".comp", Stage::Compute}};
    std::vector<Spirv> modules;
    std::vector<Source> sources;
    for (const std::filesystem::path path : paths) {
        if (path.extension() == ".spv") {
            modules.push_back(loadSpirv(contentsOf(path)));
        } else if (stages.contains(path.extension())) {
            sources.push_back({stages.at(path.extension()), contentsOf(path), path});
        } else {
            throw Error(
                Error::BadSource,
                path.string() + ": ends in none of .vert .tesc .tese .geom .frag .comp .spv");
        }
    }
    for (Spirv& module : compileGlsl(sources)) modules.push_back(std::move(module));
    return modules;
}

struct Profiles : TZC_PROGRAM_EXECUTABLE_PROFILE {
    Profiles() { (void)tzcInitializePEP(this); }
    ~Profiles() { (void)tzcFinalizePEP(this); }
    TZC_SHADER_EXECUTABLE_PROFILE* of(const Shader& shader) {
        return &stages[static_cast<size_t>(shader.stage)];
    }
};

void run(std::span<char*> paths) {
    TZC_HW_CONFIG chip = describeChip();
    TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    Program program(modulesOf(paths));
    const Shader& first = program.shaders().front();
    TZC_COMPILE_PARAM compile = program.compileRequest(first.stage, &context);
    TZC_PROGRAM_LINK_PARAM link = program.linkRequest(&context);
    Profiles profiles;

    const auto start = std::chrono::steady_clock::now();
    const ztSTATUS status = program.shaders().size() == 1
                                ? tzcCompileShader(&compile, profiles.of(first))
                                : tzcLinkProgram(&link, &profiles, nullptr);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    if (status < 0) throw Error(Error::Library, "the compiler refuses: " + reasonFor(status));

    uint32_t instCount = 0;
    for (const Shader& shader : program.shaders()) {
        (void)tzcPrintSEP(&context, profiles.of(shader), shader.nur.get());
        instCount += profiles.of(shader)->instCount;
    }
    std::printf("%u instructions, compiled in %.1f ms\n", instCount, time.count());
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "usage: %s FILE...\n", argv[0]);
        return 2;
    }
    try {
        run({argv + 1, argv + argc});
    } catch (const Error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
