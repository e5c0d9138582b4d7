// Building a legacy shader as a front end does, and writing into it. The time for one instruction
// must not grow with the size of the shader.
#include <benchmark/benchmark.h>

#include "bed/chip.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/samples.h"
#include "tzc/legacy/convert.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kHigh = ztPRECISION_HIGH;

// For every eight instructions a branch and a variable.
void addStatements(ztSHADER* shader, ztUNIFORM* uniform, uint32_t instCount, uint32_t& label) {
    // The end is fixed on entry, and each round adds one jump and seven sums, so a request for 48
    // takes six rounds. The label is a reference, so the caller's numbering goes on from one
    // function to the next and no two jumps share a label.
    for (const uint32_t end = shader->lastInstruction + instCount; shader->lastInstruction < end;) {
        const uint32_t first = ztSHADER_NewTempRegs(shader, 8, ztTYPE_FLOAT_X4);
        require(ztSHADER_AddVariable(shader, "value", ztTYPE_FLOAT_X4, 1, first));
        // The jump goes forward to the label that ends this round, past all seven sums.
        require(ztSHADER_AddOpcodeConditional(shader, ztSL_JMP, ztSL_COND_L, ++label, 0));
        require(ztSHADER_AddSourceUniform(shader, uniform, ztSL_SWIZZLE_XXXX, 0));
        require(ztSHADER_AddSourceConstant(shader, 1));
        // Each sum reads the register before its own, which makes a chain: if first is 8,
        // registers 9 to 15 are written, and 9 reads the variable in 8.
        for (uint32_t temp = first + 1; temp < first + 8; ++temp) {
            require(
                ztSHADER_AddOpcode(shader, ztSL_ADD, temp, ztSL_ENABLE_XYZW, ztSL_FLOAT, kHigh, 0));
            require(ztSHADER_AddSource(shader, ztSL_KIND_TEMP, temp - 1, ztSL_SWIZZLE_XYZW,
                                       ztSL_FLOAT, kHigh));
            require(ztSHADER_AddSourceUniform(shader, uniform, ztSL_SWIZZLE_XYZW, 0));
        }
        require(ztSHADER_AddLabel(shader, label));
    }
}

// Functions of some fifty instructions, each called once.
LegacyShaderPtr buildShader(uint32_t instCount) {
    LegacyShaderPtr owner = newShader(ztSHADER_TYPE_FRAGMENT);
    ztSHADER* shader = owner.get();
    ztUNIFORM* uniform;
    require(ztSHADER_AddUniform(shader, "scale", ztTYPE_FLOAT_X4, 1, kHigh, &uniform));
    // The length is tested only between functions, so the last one can carry the shader past
    // instCount.
    for (uint32_t label = 0; shader->lastInstruction < instCount;) {
        ztFUNCTION* function;
        require(ztSHADER_AddFunction(shader, "step", &function));
        require(ztSHADER_BeginFunction(shader, function));
        addStatements(shader, uniform, 48, label);
        require(ztSHADER_AddOpcodeConditional(shader, ztSL_RET, ztSL_ALWAYS, 0, 0));
        require(ztSHADER_EndFunction(shader, function));
        // The call comes after the function has ended, so that it belongs to the code outside the
        // body.
        require(ztSHADER_AddOpcodeConditional(shader, ztSL_CALL, ztSL_ALWAYS, function->label, 0));
    }
    require(ztSHADER_Pack(shader));
    require(ztSHADER_AnalyzeFunctions(shader, true));
    return owner;
}

// The returned owner is a temporary, so the time covers freeing the shader as well as building it.
// Items are the instructions asked for, not those written.
void build(benchmark::State& state) {
    useChip();
    for (auto _ : state) buildShader(state.range(0));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// The legacy shader is built inside the timed loop too, so the cost of conversion alone is the
// difference from build. It dies at the end of the converting statement, before the NUR shader is
// destroyed.
void buildAndConvert(benchmark::State& state) {
    useChip();
    for (auto _ : state) {
        NUR_Shader* nur;
        require(tzcConvertZtShader2NurShader(buildShader(state.range(0)).get(), &nur));
        (void)NUR_Shader_Destroy(nur);
        require(ztoOS_Free(nullptr, nur));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void saveAndLoad(benchmark::State& state) {
    useChip();
    const LegacyShaderPtr shader = buildShader(state.range(0));
    // The shader is built once, outside the loop; a round only saves it and loads the result.
    for (auto _ : state)
        if (!loadLegacy(saveLegacy(shader.get()))) state.SkipWithError("it does not load");
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// A copy, and a new instruction before every fourth of it.
void copyAndInsert(benchmark::State& state) {
    useChip();
    const LegacyShaderPtr shader = buildShader(state.range(0));
    for (auto _ : state) {
        // Insertion changes the shader, so each round needs a fresh copy. The copy is declared
        // before the emitter that works on it and therefore dies after it.
        const LegacyShaderPtr copy = copyLegacy(shader.get());
        sl::Emitter code(copy.get());
        for (uint32_t index = 0; index < copy->codeCount; index += 4)
            code.before(index).compute(ztSL_MOV, ztSL_ENABLE_X, sl::constant(1.0f));
        require(code.finish());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// The second size is 32 times the first; a cost that is linear in size shows as an equal rate of
// items for both.
BENCHMARK(build)->Arg(500)->Arg(16000)->Unit(benchmark::kMicrosecond);
BENCHMARK(buildAndConvert)->Arg(500)->Arg(16000)->Unit(benchmark::kMicrosecond);
BENCHMARK(saveAndLoad)->Arg(500)->Arg(16000)->Unit(benchmark::kMicrosecond);
BENCHMARK(copyAndInsert)->Arg(500)->Arg(16000)->Unit(benchmark::kMicrosecond);

}  // namespace
