// What the states of both pipes have in common, and the order of all.
#include "config/gates.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "legacy/shader/shader.h"
#include "link/states/values.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

// Runs after the pipe's own states, since programConstantBase() of the fragment pipe may still
// move stage.constantBase, from which each address here is counted.
void programConstants(StageStates& stage) {
    // A kernel on the vertex pipe has its constants there too.
    const uint32_t slot = stage.isOnVertexPipe() ? ztHINTS_MEMORY_VERTEX : stage.memorySlot();
    for (const ztCG_CONST_ENTRY& entry : stage.codegen->constantList) {
        if (entry.isInTemp) continue;
        // Set only once an entry really lies in a constant register, so a stage whose constants
        // are all in temps leaves the hint alone.
        stage.hints.hasConstValues[slot] = 1;
        // The values lie packed while the swizzle picks the places: an entry of two values in
        // register 3, at z and w, sets the states base + 14 and base + 15.
        for (uint32_t i = 0; i < entry.count; ++i)
            stage.set(stage.constantBase + 4 * entry.reg + sl::componentAt(entry.swizzle, i),
                      entry.values[i]);
    }
}

}  // namespace

namespace tzc::cg {

const char* stageNameOf(const ztCODEGEN* codegen) {
    return sl::shaderTypeName(codegen->stageKind);
}

void sayHead(const StageStates& stage, uint32_t plainId) {
    const char* name = stageNameOf(stage.codegen);
    stage.say("\n");
    stage.say("==============");
    stage.say("%s: (id:%d)", name, static_cast<int>(stage.shader->id));
    // With a plainId of 2, id 18 counts as plain and id 19 as patched.
    if (stage.shader->id % 16 != plainId) stage.say("%s: Patched", name);
    if (stage.codegen->isDual16) {
        stage.say("%s: DUAL16 shader, default precision 'mediump'", name);
        stage.say("%s: Highp position %s", name,
                  stage.hints.psDual16Fixup ? "enabled" : "disabled");
    }
    stage.say("%s: EndPC=%u", name, stage.codegen->endPC);
    stage.say("%s: InstCount=%u", name, stage.codegen->instructionCount);
}

void sayAttributes(const StageStates& stage) {
    for (const ztATTRIBUTE* attribute : attributesOf(stage.shader)) {
        const char* name = nullptr;
        // A name that can't be had costs only its line in the log; the stage's status stays as it
        // is.
        if (!stage.verbose || !stage.tree->attributeArray[attribute->index].inUse ||
            failed(ztATTRIBUTE_GetName(stage.shader, attribute, /*isInput=*/true, nullptr, &name)))
            continue;
        // Two rows from register 3 on are printed as "r3 - r4"; the format for one row leaves the
        // last argument unused.
        const int32_t first = attribute->inputIndex, rows = sl::registerCountOf(attribute);
        stage.say(rows == 1 ? "%s: Attribute(%d) %s ==> r%d" : "%s: Attribute(%d) %s ==> r%d - r%d",
                  stageNameOf(stage.codegen), attribute->index, name ? name : "", first,
                  first + rows - 1);
    }
}

int32_t registerOf(const StageStates& stage, int32_t temp) {
    // With preallocated registers the number of a temp is already its register, so tempArray is
    // not asked.
    return temp < 0 || stage.codegen->isPreallocated ? temp : stage.tree->tempArray[temp].reg;
}

// Counts rows, not attributes, by the same test as programVaryings(), so that both agree on the
// registers taken.
uint32_t countInputRows(const StageStates& stage) {
    uint32_t rows = 0;
    for (const ztATTRIBUTE* attribute : attributesOf(stage.shader))
        if (takesRegisters(stage.tree, attribute)) rows += sl::registerCountOf(attribute);
    return rows;
}

void programIdSizes(StageStates& stage) {
    const bool isV2 = stage.has(TZC_HW_VARYING_STATES_V2);
    // The pipe must have stored its input count in the hints before this call.
    const uint32_t ids = stage.hints.stageInputCount;
    const uint32_t sizes = idSizesState(ids);
    // Two ids make 2 components and three make 4; any other count gives 0.
    stage.hints.inputComponentCount = ids == 2 ? 2 : ids == 3 ? 4 : 0;
    stage.set(isV2 ? STATE_VARYING_SIZES_V2 : STATE_VARYING_SIZES, sizes);
    stage.set(isV2 ? STATE_PS_INPUT_SIZES_V2 : STATE_VARYING_SIZES_HIGH, isV2 ? sizes : 0);
}

void programControl(StageStates& stage, uint32_t bits) {
    const bool isV2 = stage.codegen->hasStatesV2;
    if (stage.has(TZC_HW_CTRL_FLAG_A)) bits |= isV2 ? kControlFlagAV2 : kControlFlagA;
    const auto isAtomic = [](const ztSL_INSTRUCTION& inst) {
        return sl::hasFlag(inst, sl::kAtomic);
    };
    if (stage.has(TZC_HW_CTRL_HIGH_BIT) && std::ranges::any_of(codeOf(stage.shader), isAtomic))
        bits |= kControlAtomics;
    // The hint gathers the bits of every stage that shares these hints, while the state below gets
    // those of this stage alone.
    stage.hints.shaderControl |= bits;
    stage.set(isV2 ? STATE_CONTROL_V2 : STATE_CONTROL, bits);
}

// Unused registers between used ones still count: if only 0, 1 and 6 of ten are used, the result
// is 7. If none is, it is 0.
uint32_t usedConstantCount(const ztCODEGEN* codegen) {
    const auto isFree = [](int32_t mark) { return mark == ztCG_FREE; };
    uint32_t count = codegen->constantCount;
    while (count && std::ranges::all_of(codegen->constantImage[count - 1].lastUse, isFree)) --count;
    return count;
}

}  // namespace tzc::cg

ztSTATUS _ztCG_EmitStates(const ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints,
                          TZC_HW_PATCH_OFFSETS* patchOffsets) {
    const bool isFinal = codegen->states.stateBuffer;
    // Of this stage: a command begins at a multiple of 8 bytes.
    const uint32_t firstWord = (codegen->states.stateOffset + 7) / 8 * 2;
    StageStates stage = {tree,
                         tree->shader,
                         codegen,
                         *hints,
                         isFinal,
                         isFinal && ztSHADER_DumpCodeGen(tree->shader),
                         codegen->constantBase};
    hints->builtinProgramId = ztNO_BUILTIN_PROGRAM;
    hints->codeInVideoMemory = codegen->runsFromVideoMemory;

    (stage.isOnVertexPipe() ? programVertexPipe : programFragmentPipe)(stage);
    programConstants(stage);
    // The sizing run must not write this back: the final run starts from the same field and would
    // add the fragment stage's offset a second time.
    if (isFinal) codegen->constantBase = stage.constantBase;
    // firstWord was taken before any state was written, so the span holds just this stage's
    // commands. From an offset of 20 bytes they begin at word 6, which is byte 24.
    if (stage.verbose)
        _ztCG_DumpUniformStates(codegen, {codegen->states.stateBuffer + firstWord,
                                          codegen->states.stateOffset / 4 - firstWord});
    programCode(stage, patchOffsets);
    // The steps above return nothing and go on after a failure; the first one kept in the status
    // comes out here.
    return stage.status;
}
