// What the states of both pipes have in common: control, constants, and the code, which goes into
// instruction states or into video memory.
#include "codegen/mcode/fields.h"
#include "config/gates.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "link/states/values.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

// Instructions that fit into the states. Of small areas each pipe has its own, else they share one.
constexpr uint32_t kSmallArea = 256;
constexpr uint32_t kMediumArea = 1024;

// The states that say where a pipe's code lies. An end is the last instruction, a limit the place
// behind it:
//
//     the code lies in                    its start and end          and besides
//     small states                        smallStart, smallLimit
//     states that both pipes share        range, which has both
//     states, with an instruction cache   start, end                 codeAddress, flush
//     video memory                        start, end                 codeAddress, flush, lastInst
//     video memory, by V2 states          start, limitV2             the same, with V2
struct Pipe {
    HwState start, end, limitV2, range, smallStart, smallLimit, codeAddress, lastInst, lastInstV2;
    uint32_t flush;
    uint32_t flushV2;
    uint32_t smallArea;  // its first state
    uint32_t codeSlotRow;
};
// clang-format off
constexpr Pipe kVertexPipe = {
    STATE_VS_START, STATE_VS_END, STATE_VS_LIMIT_V2, STATE_VS_RANGE, STATE_VS_SMALL_START,
    STATE_VS_SMALL_LIMIT, STATE_VS_CODE_ADDRESS, STATE_VS_LAST_INST, STATE_VS_LAST_INST_V2,
    kFlushVertexCode, kFlushVertexCodeV2, kSmallVertexInstBase, ztHINTS_STAGE_VERTEX};
constexpr Pipe kFragmentPipe = {
    STATE_PS_START, STATE_PS_END, STATE_PS_LIMIT_V2, STATE_PS_RANGE, STATE_PS_SMALL_START,
    STATE_PS_SMALL_LIMIT, STATE_PS_CODE_ADDRESS, STATE_PS_LAST_INST, STATE_PS_LAST_INST_V2,
    kFlushFragmentCode, kFlushFragmentCodeV2, kSmallFragmentInstBase, ztHINTS_STAGE_FRAGMENT};
// clang-format on

bool isOnVertexPipe(const StageStates& stage) {
    return stage.codegen->stageKind == ztSHADER_TYPE_VERTEX;
}

ztHINTS_MEMORY_SLOT memorySlotOf(const StageStates& stage) {
    if (stage.computes()) return ztHINTS_MEMORY_COMPUTE;
    return isOnVertexPipe(stage) ? ztHINTS_MEMORY_VERTEX : ztHINTS_MEMORY_FRAGMENT;
}

void programConstants(StageStates& stage) {
    // A kernel on the vertex pipe has its constants there too.
    const uint32_t slot = isOnVertexPipe(stage) ? ztHINTS_MEMORY_VERTEX : memorySlotOf(stage);
    for (const ztCG_CONST_ENTRY& entry : stage.codegen->constantList) {
        if (entry.isInTemp) continue;
        stage.hints.hasConstValues[slot] = 1;
        for (uint32_t i = 0; i < entry.count; ++i)
            stage.set(stage.constantBase + 4 * entry.reg + sl::componentAt(entry.swizzle, i),
                      entry.values[i]);
    }
}

// ---------------------------------------------------------------- code

// Some chips must be told which instructions run on into the target of a jump. Every one that has
// the bit says so here, as nobody looks for the targets.
void markAsEndOfBlock(TZC_MC_INST& inst) {
    const uint32_t opcode = mcGetOpcode(&inst);
    if (mcIsAny(opcode, MC_OP_CALL, MC_OP_RET, MC_OP_BRANCH, MC_OP_BRANCH_ANY, MC_OP_TEXKILL))
        return;
    const bool hasCondition = mcIsAny(opcode, MC_OP_MOV, MC_OP_MOVAR, MC_OP_MOVAF, MC_OP_MOVAI,
                                      MC_OP_SELECT, MC_OP_SET, MC_OP_CMP);
    mcSet(inst, hasCondition ? mcField::kEndOfBlockCond : mcField::kEndOfBlock, 1);
}

ztSTATUS gatherCode(const StageStates& stage, sl::Scratch<TZC_MC_INST>& code) {
    TZC_TRY(code.grow(stage.codegen->instructionCount));
    for (const ztCODEGEN_FUNCTION& function : stage.codegen->functions)
        std::ranges::copy(function.code.insts, code.begin() + function.startPC);
    if (stage.has(TZC_HW_END_OF_BLOCK_BIT)) std::ranges::for_each(code, markAsEndOfBlock);
    return ztSTATUS_OK;
}

// The two instructions of the colour epilogue (codegen.h), which the driver may let run. `endAt`
// gives the state that ends the code at a program counter, and its value. `firstState` is where the
// states of the code begin, or would begin if it did not lie in video memory.
template <class End>
void noteEpilogue(StageStates& stage, uint32_t firstState, End endAt) {
    const ztCODEGEN* codegen = stage.codegen;
    if (!codegen->endBehindSum) return;
    ztHINTS& hints = stage.hints;
    hints.psEndPatch[0] = endAt(codegen->endPC).first;
    hints.psEndPatch[1] = endAt(codegen->endBehindSum).second;
    hints.psEndPatch[2] = endAt(codegen->endBehindKill).second;
    const uint32_t firstOfTwo = codegen->endBehindSum - 1;
    hints.psEndPatch[3] = firstState + kStatesPerInst * firstOfTwo;
    std::copy_n(codegen->colorEpilogue[0].word, 3, hints.psExtraInst1);
    std::copy_n(codegen->colorEpilogue[1].word, 3, hints.psExtraInst2);
}

// The first state of the area that holds the pipe's code.
uint32_t areaStartOf(const StageStates& stage, const Pipe& pipe) {
    const uint32_t size = stage.tree->hwCaps.instStateAreaSize;
    if (size <= kSmallArea) return pipe.smallArea;
    if (size > kMediumArea) return kLargeInstBase;
    return &pipe == &kFragmentPipe && stage.codegen->fragmentCodeLow ? kLowFragmentInstBase
                                                                     : kMediumInstBase;
}

// In an area that the pipes share, the vertex code lies at the start and the fragment code at the
// end. What computes has the area to itself.
void runFromStates(StageStates& stage, const Pipe& pipe, std::span<const TZC_MC_INST> code) {
    const ztCODEGEN* codegen = stage.codegen;
    const uint32_t size = std::max(stage.tree->hwCaps.instStateAreaSize, kSmallArea);
    if (code.size() > size) {
        if (*ztoHAL_GetUserDebugOption())
            ztoOS_Print("Error: Not enough instruction memory, need %d, have %d.\n",
                        static_cast<int>(kStatesPerInst * code.size()), kStatesPerInst * size);
        return stage.fail(ztSTATUS_TOO_MANY_INSTRUCTIONS);
    }
    const bool isShared = size > kSmallArea;
    const bool isAtEnd = isShared && !isOnVertexPipe(stage) && !stage.computes();
    const uint32_t offset = isAtEnd ? size - code.size() : 0;
    const auto endAt = [&](uint32_t limit) -> std::pair<uint32_t, uint32_t> {
        if (codegen->instructionCache) return {pipe.end, offset + limit - 1};
        if (size == kSmallArea) return {pipe.smallLimit, limit};
        return {pipe.range, codeRangeState(offset, offset + limit - 1)};
    };
    const auto [endState, end] = endAt(codegen->endPC);
    if (endState != pipe.range)
        stage.set(endState == pipe.end ? pipe.start : pipe.smallStart, offset);
    stage.set(endState, end);
    if (codegen->instructionCache) {
        stage.set(STATE_CODE_SOURCE, pipe.flush);
        stage.set(pipe.codeAddress, 0);
    }
    if (!isOnVertexPipe(stage)) {
        stage.hints.codeInStates = isShared;
        if (isShared) {
            stage.hints.instStateAreaSize = size;
            stage.hints.psInstStart = offset;
        }
    }
    uint32_t state = areaStartOf(stage, pipe) + kStatesPerInst * offset;
    noteEpilogue(stage, state, endAt);
    for (const TZC_MC_INST& inst : code)
        for (const uint32_t word : inst.word) stage.set(state++, word);
}

void runFromMemory(StageStates& stage, const Pipe& pipe, std::span<const TZC_MC_INST> code,
                   TZC_HW_PATCH_OFFSETS* patchOffsets) {
    constexpr uint32_t kAlignment = 256;
    const ztCODEGEN* codegen = stage.codegen;
    const bool isV2 = codegen->altStateAddresses;
    const uint32_t slot = memorySlotOf(stage);
    uint32_t address = 0;
    if (stage.isFinal && !stage.status &&
        (failed(ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS,
                                         "instruction memory for old linker", code.size_bytes(),
                                         kAlignment, &stage.hints.instMemNode[slot], nullptr,
                                         &address, code.data(), false)) ||
         !stage.hints.instMemNode[slot]))
        return stage.fail(ztSTATUS_OUT_OF_MEMORY);
    const auto endAt = [&](uint32_t limit) {
        return std::pair<uint32_t, uint32_t>(isV2 ? pipe.limitV2 : pipe.end, limit - !isV2);
    };
    stage.set(STATE_CODE_SOURCE, kCodeFromMemory | (isV2 ? 0 : pipe.flush));
    if (isV2) stage.set(STATE_CODE_FLUSH_V2, pipe.flushV2);
    stage.set(pipe.start, 0);
    stage.set(endAt(codegen->endPC).first, endAt(codegen->endPC).second);
    stage.set(pipe.codeAddress, address);
    // This is for a driver that moves the code. The address is the last word of the states so far,
    // and in the delta list a mark follows it.
    const uint32_t patch = TZC_HW_PATCH_INSTRUCTIONS + slot;
    patchOffsets->stateBufferOffsets[patch] = codegen->states.stateOffset / 4 - 1;
    patchOffsets->stateDeltaOffsets[patch] = codegen->states.deltaIndex - 2;
    noteEpilogue(stage, areaStartOf(stage, pipe), endAt);
    if (!stage.has(TZC_HW_LAST_INST_STATE)) return;
    stage.set(isV2 ? pipe.lastInstV2 : pipe.lastInst, code.size() - 1);
    std::ranges::fill(stage.hints.stageCodeSlots[pipe.codeSlotRow], UINT32_MAX);
    stage.hints.stageCodeSlots[pipe.codeSlotRow][0] = 0;
}

void dumpCode(const StageStates& stage, std::span<const TZC_MC_INST> code) {
    char buffer[1024];
    TZC_DUMPER dumper;
    TZC_MC_CODEC codec;
    ztoOS_Print("***** [ Generated Shader Code ] *****");
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    tzcMC_BeginCodec(&codec, &stage.tree->hwCaps, stage.codegen->isDual16, 0);
    for (uint32_t pc = 0; pc < code.size(); ++pc) tzcMC_DumpInst(&codec, &code[pc], pc, &dumper);
    tzcMC_EndCodec(&codec);
}

}  // namespace

namespace tzc::cg {

const char* stageNameOf(const ztCODEGEN* codegen) {
    static constexpr const char* kNames[] = {"??",      "VS", "FS", "CS",  "CL",  "PRECOMPILED",
                                             "LIBRARY", "??", "??", "TCS", "TES", "GEO"};
    return kNames[codegen->stageKind < std::size(kNames) ? codegen->stageKind : 0];
}

void sayHead(const StageStates& stage, uint32_t plainId) {
    const char* name = stageNameOf(stage.codegen);
    stage.say("\n");
    stage.say("==============");
    stage.say("%s: (id:%d)", name, static_cast<int>(stage.shader->id));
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
        if (!stage.verbose || !stage.tree->attributeArray[attribute->index].inUse ||
            failed(ztATTRIBUTE_GetName(stage.shader, attribute, true, nullptr, &name)))
            continue;
        const int32_t first = attribute->inputIndex, rows = sl::registerCountOf(attribute);
        stage.say(rows == 1 ? "%s: Attribute(%d) %s ==> r%d" : "%s: Attribute(%d) %s ==> r%d - r%d",
                  stageNameOf(stage.codegen), attribute->index, name ? name : "", first,
                  first + rows - 1);
    }
}

int32_t registerOf(const StageStates& stage, int32_t temp) {
    return temp < 0 || stage.codegen->isPreallocated ? temp : stage.tree->tempArray[temp].reg;
}

uint32_t countInputRows(const StageStates& stage) {
    uint32_t rows = 0;
    for (const ztATTRIBUTE* attribute : attributesOf(stage.shader))
        if (takesRegisters(stage.tree, attribute)) rows += sl::registerCountOf(attribute);
    return rows;
}

void programIdSizes(StageStates& stage) {
    const bool isV2 = stage.has(TZC_HW_VARYING_STATES_V2);
    const uint32_t ids = stage.hints.stageInputCount;
    const uint32_t sizes = idSizesState(ids);
    stage.hints.inputComponentCount = ids == 2 ? 2 : ids == 3 ? 4 : 0;
    stage.set(isV2 ? STATE_VARYING_SIZES_V2 : STATE_VARYING_SIZES, sizes);
    stage.set(isV2 ? STATE_PS_INPUT_SIZES_V2 : STATE_VARYING_SIZES_HIGH, isV2 ? sizes : 0);
}

void programControl(StageStates& stage, uint32_t bits) {
    const bool isV2 = stage.codegen->altStateAddresses;
    if (stage.has(TZC_HW_CTRL_FLAG_A)) bits |= isV2 ? kControlFlagAV2 : kControlFlagA;
    const auto isAtomic = [](const ztSL_INSTRUCTION& inst) {
        return sl::hasFlag(inst, sl::kAtomic);
    };
    if (stage.has(TZC_HW_CTRL_HIGH_BIT) && std::ranges::any_of(codeOf(stage.shader), isAtomic))
        bits |= kControlAtomics;
    stage.hints.shaderControl |= bits;
    stage.set(isV2 ? STATE_CONTROL_V2 : STATE_CONTROL, bits);
}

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
    const uint32_t firstWord = (codegen->states.stateOffset + 7) / 8 * 2;
    StageStates stage = {tree,
                         tree->shader,
                         codegen,
                         *hints,
                         isFinal,
                         isFinal && ztSHADER_DumpCodeGen(tree->shader),
                         codegen->constantBase};
    sl::Scratch<TZC_MC_INST> code;
    TZC_TRY(gatherCode(stage, code));
    hints->builtinProgramId = ztNO_BUILTIN_PROGRAM;
    hints->codeInVideoMemory = codegen->useInstructionMemory;

    const Pipe& pipe = isOnVertexPipe(stage) ? kVertexPipe : kFragmentPipe;
    (isOnVertexPipe(stage) ? programVertexPipe : programFragmentPipe)(stage);
    programConstants(stage);
    if (isFinal) codegen->constantBase = stage.constantBase;
    if (stage.verbose)
        _ztCG_DumpUniformStates(codegen, {codegen->states.stateBuffer + firstWord,
                                          codegen->states.stateOffset / 4 - firstWord});
    if (codegen->useInstructionMemory)
        runFromMemory(stage, pipe, code, patchOffsets);
    else
        runFromStates(stage, pipe, code);
    if (stage.verbose && !stage.status) dumpCode(stage, code);
    return stage.status;
}
