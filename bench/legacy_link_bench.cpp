// A whole link of a legacy shader, from its records to the states, on each road; and the same
// shader given to the new linker as NUR. The time for one instruction must not grow with the
// shader. Each size is measured on the first few random shaders with branches and loops that have
// at most one function, and on the first few that have more, which call each other.
#include <benchmark/benchmark.h>

#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/nur/text/shader_text.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/views.h"
#include "tzc/tzc.h"

namespace {

constexpr uint32_t kShaderCount = 4;

// The generator writes more or less than it is asked for.
std::vector<LegacyShaderPtr> shadersOfLength(uint32_t length, bool hasNestedCalls) {
    std::vector<LegacyShaderPtr> shaders;
    for (uint32_t seed = 0; shaders.size() < kShaderCount; ++seed) {
        RandomLegacyOptions options = {.instCount = length, .type = ztSHADER_TYPE_COMPUTE};
        const LegacyShaderPtr trial = makeRandomLegacy(seed, options);
        if ((trial->functionCount > 1) != hasNestedCalls) continue;
        options.instCount = uint64_t{length} * length / trial->codeCount;
        shaders.push_back(makeRandomLegacy(seed, options));
    }
    return shaders;
}

// `link` stops the clock while it makes its copy of the shader.
template <class Link>
void measure(benchmark::State& state, Link link) {
    const std::vector<LegacyShaderPtr> shaders = shadersOfLength(state.range(1), state.range(0));
    int64_t instCount = 0;
    for (auto _ : state) {
        for (const LegacyShaderPtr& shader : shaders) {
            instCount += shader->codeCount;
            if (const ztSTATUS status = link(shader.get()))
                return state.SkipWithError(("status " + std::to_string(status)).c_str());
        }
    }
    state.counters["time an instruction"] = {
        static_cast<double>(instCount), benchmark::Counter::kIsRate | benchmark::Counter::kInvert};
}

void linkAtLevel(benchmark::State& state) {
    useChip("full");
    const uint32_t flags = useLevel(state.range(2));
    measure(state, [&](const ztSHADER* shader) {
        state.PauseTiming();
        LegacyProgram program;
        program.add(copyLegacy(shader));
        state.ResumeTiming();
        return program.link(flags);
    });
}

void linkAsNur(benchmark::State& state) {
    TZC_HW_CONFIG chip = useChip("full");
    useLevel(ztNURCG_FULL_LINKER);
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    measure(state, [&](ztSHADER* shader) {
        state.PauseTiming();
        NUR_Shader* nur;
        require(tzcConvertZtShader2NurShader(shader, &nur));
        state.ResumeTiming();
        TZC_PROGRAM_LINK_PARAM request{};
        request.clientApi = nur->clientKind;
        request.systemContext = &context;
        request.compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
        request.glslCaps = ztGetGLSLCaps();
        request.shaders[TZC_PEP_STAGE_COMPUTE] = nur;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        require(tzcInitializeHwPipelineShadersStates(&context, &states));
        const ztSTATUS status = tzcLinkProgram(&request, nullptr, &states);
        require(tzcFinalizeHwPipelineShadersStates(&context, &states));
        (void)NUR_Shader_Destroy(nur);
        require(ztoOS_Free(nullptr, nur));
        return status;
    });
}

BENCHMARK(linkAtLevel)
    ->ArgsProduct({{0, 1}, {500, 16000}, {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}})
    ->ArgNames({"nested", "length", "level"})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(linkAsNur)
    ->ArgsProduct({{0, 1}, {500, 16000}})
    ->ArgNames({"nested", "length"})
    ->Unit(benchmark::kMillisecond);

}  // namespace
