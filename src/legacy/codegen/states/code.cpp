// The code of a stage, which goes into states of its own or into video memory, and the states that
// say where it lies.
#include "codegen/mcode/fields.h"
#include "legacy/codegen/states/states.h"
#include "link/states/values.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

// Where the code lies decides which states say so. An end is the last instruction, a limit the
// place behind it:
//
//                     its start and end          and besides
//     SmallStates     smallStart, smallLimit
//     SharedStates    range, which has both
//     CachedStates    start, end                 codeAddress, flush
//     Memory          start, end                 codeAddress, flush, lastInst
//     MemoryV2        start, limitV2             the same, with V2
enum class CodePlace {
    SmallStates,   // each pipe has its own
    SharedStates,  // both pipes have one area
    CachedStates,  // either of these, on chips with an instruction cache
    Memory,        // video memory
    MemoryV2       // the same, on chips with V2 states
};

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

// The first state of the area that holds the pipe's code.
uint32_t areaStartOf(const StageStates& stage, const Pipe& pipe) {
    const uint32_t size = stage.tree->hwCaps.instStateAreaSize;
    if (size <= kSmallInstArea) return pipe.smallArea;
    if (size > kMediumInstArea) return kLargeInstBase;
    return &pipe == &kFragmentPipe && stage.codegen->hasLowFragmentStates ? kLowFragmentInstBase
                                                                          : kMediumInstBase;
}

struct StateValue {
    uint32_t state;
    uint32_t value;
};

// What ends code at `limit`, the place behind its last instruction, when it starts at `start`.
StateValue endOf(const Pipe& pipe, CodePlace place, uint32_t start, uint32_t limit) {
    switch (place) {
        case CodePlace::SmallStates:
            return {pipe.smallLimit, start + limit};
        case CodePlace::SharedStates:
            return {pipe.range, codeRangeState(start, start + limit - 1)};
        case CodePlace::CachedStates:
        case CodePlace::Memory:
            return {pipe.end, start + limit - 1};
        default:
            return {pipe.limitV2, start + limit};
    }
}

void programExtent(StageStates& stage, const Pipe& pipe, CodePlace place, uint32_t start) {
    if (place == CodePlace::SmallStates)
        stage.set(pipe.smallStart, start);
    else if (place != CodePlace::SharedStates)
        stage.set(pipe.start, start);
    const StateValue end = endOf(pipe, place, start, stage.codegen->endPC);
    stage.set(end.state, end.value);
}

// Two instructions behind the end of the code can drop the fragments whose colour is all but zero.
// The driver chooses whether they run, by where it lets the code end:
//
//     …                        the shader
//                         <--  endPC: none of them runs
//     dp4      r1.w, r1, 1     the sum of the colour's channels
//                         <--  endBehindSum
//     texkill  r1.w < 1/256
//                         <--  endBehindKill: both run
//
// The hints tell it the state that has the end, and the other two values for that. `firstState`
// holds the first instruction of the stage; of code in video memory it would, if the code lay in
// states.
void noteEpilogue(StageStates& stage, const Pipe& pipe, CodePlace place, uint32_t start,
                  uint32_t firstState) {
    const ztCODEGEN* codegen = stage.codegen;
    if (!codegen->endBehindSum) return;
    ztHINTS& hints = stage.hints;
    hints.psEndPatch[0] = endOf(pipe, place, start, codegen->endPC).state;
    hints.psEndPatch[1] = endOf(pipe, place, start, codegen->endBehindSum).value;
    hints.psEndPatch[2] = endOf(pipe, place, start, codegen->endBehindKill).value;
    const uint32_t firstOfTwo = codegen->endBehindSum - 1;
    hints.psEndPatch[3] = firstState + kStatesPerInst * firstOfTwo;
    std::copy_n(codegen->colorEpilogue[0].word, 3, hints.psExtraInst1);
    std::copy_n(codegen->colorEpilogue[1].word, 3, hints.psExtraInst2);
}

// In an area that the pipes share, the vertex code lies at the start and the fragment code at the
// end. What computes has the area to itself.
void runFromStates(StageStates& stage, const Pipe& pipe, std::span<const TZC_MC_INST> code) {
    const uint32_t size = std::max(stage.tree->hwCaps.instStateAreaSize, kSmallInstArea);
    if (code.size() > size) {
        if (*ztoHAL_GetUserDebugOption())
            ztoOS_Print("Error: Not enough instruction memory, need %d, have %d.\n",
                        static_cast<int>(kStatesPerInst * code.size()), kStatesPerInst * size);
        return stage.fail(ztSTATUS_TOO_MANY_INSTRUCTIONS);
    }
    const bool isShared = size > kSmallInstArea;
    const bool isAtEnd = isShared && !stage.isOnVertexPipe() && !stage.computes();
    const uint32_t start = isAtEnd ? size - code.size() : 0;
    const CodePlace place = stage.codegen->hasInstructionCache ? CodePlace::CachedStates
                            : isShared                         ? CodePlace::SharedStates
                                                               : CodePlace::SmallStates;
    programExtent(stage, pipe, place, start);
    if (place == CodePlace::CachedStates) {
        stage.set(STATE_CODE_SOURCE, pipe.flush);
        stage.set(pipe.codeAddress, 0);
    }
    if (!stage.isOnVertexPipe()) {
        stage.hints.codeInStates = isShared;
        if (isShared) {
            stage.hints.instStateAreaSize = size;
            stage.hints.psInstStart = start;
        }
    }
    uint32_t state = areaStartOf(stage, pipe) + kStatesPerInst * start;
    noteEpilogue(stage, pipe, place, start, state);
    for (const TZC_MC_INST& inst : code)
        for (const uint32_t word : inst.word) stage.set(state++, word);
}

void runFromMemory(StageStates& stage, const Pipe& pipe, std::span<const TZC_MC_INST> code,
                   TZC_HW_PATCH_OFFSETS* patchOffsets) {
    constexpr uint32_t kAlignment = 256;
    const bool isV2 = stage.codegen->hasStatesV2;
    const CodePlace place = isV2 ? CodePlace::MemoryV2 : CodePlace::Memory;
    const uint32_t slot = stage.memorySlot();
    uint32_t address = 0;
    if (stage.isFinal && !stage.status &&
        (failed(ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS,
                                         "instruction memory for old linker", code.size_bytes(),
                                         kAlignment, &stage.hints.instMemNode[slot], nullptr,
                                         &address, code.data(), /*zeroFill=*/false)) ||
         !stage.hints.instMemNode[slot]))
        return stage.fail(ztSTATUS_OUT_OF_MEMORY);
    stage.set(STATE_CODE_SOURCE, kCodeFromMemory | (isV2 ? 0 : pipe.flush));
    if (isV2) stage.set(STATE_CODE_FLUSH_V2, pipe.flushV2);
    programExtent(stage, pipe, place, 0);
    stage.set(pipe.codeAddress, address);
    // For a driver that moves the code: where the states have its address.
    const uint32_t patch = TZC_HW_PATCH_INSTRUCTIONS + slot;
    patchOffsets->stateBufferOffsets[patch] = stage.codegen->states.lastStateWord();
    patchOffsets->stateDeltaOffsets[patch] = stage.codegen->states.lastDeltaWord();
    noteEpilogue(stage, pipe, place, 0, areaStartOf(stage, pipe));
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

void tzc::cg::programCode(StageStates& stage, TZC_HW_PATCH_OFFSETS* patchOffsets) {
    sl::Scratch<TZC_MC_INST> code;
    if (const ztSTATUS status = gatherCode(stage, code); failed(status)) return stage.fail(status);
    const Pipe& pipe = stage.isOnVertexPipe() ? kVertexPipe : kFragmentPipe;
    if (stage.codegen->runsFromVideoMemory)
        runFromMemory(stage, pipe, code, patchOffsets);
    else
        runFromStates(stage, pipe, code);
    if (stage.verbose && !stage.status) dumpCode(stage, code);
}
