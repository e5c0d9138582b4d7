// Puts the code of the vertex and the fragment unit where it runs from: into the chip's instruction
// states, or into video memory.
#include "link/states/context.h"
#include "link/states/values.h"
#include "nur/shader/inst_usage.h"

using namespace tzc;

namespace {

// How a chip is told where code begins and ends in its instruction states. The end is the last
// instruction, and a limit is the place behind it.
enum class Bounds {
    kSmallArea,    // by `smallStart` and `smallLimit`
    kStartAndEnd,  // by `start` and `end`
    kRange,        // by `range`, one state for both
};

struct CodeStates {
    const Unit& unit;
    HwState start, end;
    HwState limitV2;  // in place of `end` for code in memory, with TZC_HW_INST_STATES_V2
    HwState range;
    HwState smallStart, smallLimit;
    HwState lastInst, lastInstV2;
    uint32_t flush;
};
constexpr CodeStates kVertexCode = {
    .unit = kVertexUnit,
    .start = STATE_VS_START,
    .end = STATE_VS_END,
    .limitV2 = STATE_VS_LIMIT_V2,
    .range = STATE_VS_RANGE,
    .smallStart = STATE_VS_SMALL_START,
    .smallLimit = STATE_VS_SMALL_LIMIT,
    .lastInst = STATE_VS_LAST_INST,
    .lastInstV2 = STATE_VS_LAST_INST_V2,
    .flush = kFlushVertexCode,
};
constexpr CodeStates kFragmentCode = {
    .unit = kFragmentUnit,
    .start = STATE_PS_START,
    .end = STATE_PS_END,
    .limitV2 = STATE_PS_LIMIT_V2,
    .range = STATE_PS_RANGE,
    .smallStart = STATE_PS_SMALL_START,
    .smallLimit = STATE_PS_SMALL_LIMIT,
    .lastInst = STATE_PS_LAST_INST,
    .lastInstV2 = STATE_PS_LAST_INST_V2,
    .flush = kFlushFragmentCode,
};

// Chips without the state that selects one unit's constants have no bits for single units at all.
uint32_t flushOf(const StateContext& context, const CodeStates& states) {
    return context.has(TZC_HW_NO_CONST_SELECT_STATE) ? 0 : states.flush;
}

// What the control words of both units have.
uint32_t commonControl(const StateContext& context, const Sep& sep) {
    const uint32_t flagA = context.has(TZC_HW_INST_STATES_V2) ? kControlFlagAV2 : kControlFlagA;
    const bool tellsOfAtomics =
        hintOf(sep, TZC_HINT_machineMemoryUse) & kUsesAtomics && context.has(TZC_HW_CTRL_HIGH_BIT);
    return (context.has(TZC_HW_CTRL_FLAG_A) ? flagA : 0) | (tellsOfAtomics ? kControlAtomics : 0);
}

uint32_t fragmentControl(const StateContext& context, const Sep& sep) {
    const bool isV2 = context.has(TZC_HW_INST_STATES_V2);
    const uint32_t dual16 = isV2 ? kControlDual16V2 : kControlDual16;
    const bool readsTarget =
        isV2 && context.has(TZC_HW_LAST_FRAG_DATA) && hintOf(sep, TZC_HINT_readsLastFragData);
    return commonControl(context, sep) | (readsTarget ? kControlReadsTargetV2 : 0) |
           (hintOf(sep, TZC_HINT_executeOnDual16) ? dual16 : 0) |
           (context.has(TZC_HW_NO_CONST_SELECT_STATE) ? 0 : kControlSelectsFragment);
}

void runFromMemory(StateContext& context, const StageRecord& record, const CodeStates& states,
                   uint32_t control) {
    const bool isV2 = context.has(TZC_HW_INST_STATES_V2);
    const uint32_t address = placeCodeInMemory(context, record, states.unit);
    context.set(states.start, 0);
    if (isV2) {
        context.set(states.limitV2, record.sep->endPC + 1);
    } else {
        context.set(states.end, record.sep->endPC);
    }
    setCodeAddress(context, states.unit, address);
    context.set(isV2 ? STATE_CONTROL_V2 : STATE_CONTROL, control);
    context.set(STATE_CODE_SOURCE, kCodeFromMemory | flushOf(context, states));
    setLastInstruction(context, record, states.unit, isV2 ? states.lastInstV2 : states.lastInst);
}

Bounds boundsOf(const StateContext& context, const StageRecord& record) {
    if (record.placementMode == TZC_HW_PLACEMENT_SMALL_AREA) return Bounds::kSmallArea;
    return context.has(TZC_HW_SEPARATE_START_END_STATES) ? Bounds::kStartAndEnd : Bounds::kRange;
}

struct StateValue {
    uint32_t state;
    uint32_t value;
};

// What ends code in the instruction states at `endPc`.
StateValue endOf(const StateContext& context, const StageRecord& record, const CodeStates& states,
                 uint32_t endPc) {
    const uint32_t end = record.instStart + endPc;
    switch (boundsOf(context, record)) {
        case Bounds::kSmallArea:
            return {states.smallLimit, end + 1};
        case Bounds::kStartAndEnd:
            return {states.end, end};
        default:
            return {states.range, codeRangeState(record.instStart, end)};
    }
}

void runFromStates(StateContext& context, const StageRecord& record, const CodeStates& states,
                   uint32_t control, uint32_t areaBase) {
    const Sep& sep = *record.sep;
    const Bounds bounds = boundsOf(context, record);
    if (bounds == Bounds::kSmallArea) context.set(states.smallStart, record.instStart);
    if (bounds == Bounds::kStartAndEnd) context.set(states.start, record.instStart);
    const StateValue end = endOf(context, record, states, sep.endPC);
    context.set(end.state, end.value);
    context.set(STATE_CONTROL, control);
    if (context.has(TZC_HW_SEPARATE_START_END_STATES)) {
        context.set(STATE_CODE_SOURCE, flushOf(context, states));
        context.set(states.unit.codeAddress, 0);
    }
    const std::span words(reinterpret_cast<const uint32_t*>(sep.machineCode),
                          size_t{sep.instCount} * kStatesPerInst);
    for (size_t at = 0; at < words.size(); at += kMaxCommandValues) {
        tzcHSP_LoadStates(
            context, areaBase + kStatesPerInst * record.instStart + at,
            words.subspan(at, std::min<size_t>(words.size() - at, kMaxCommandValues)));
    }
}

// Behind the main function may lie two instructions that drop fragments without colour. They run
// when the driver moves the end of the code, and it is told here how. Not for code in video memory,
// where no state holds them.
void noteZeroKill(StateContext& context, const StageRecord& record) {
    const Sep& sep = *record.sep;
    if (!hintOf(sep, TZC_HINT_psZeroKillAppended) || uint64_t{sep.endPC} + 2 >= sep.instCount)
        return;
    ztHINTS& hints = *context.hints;
    hints.psEndPatch[0] = endOf(context, record, kFragmentCode, sep.endPC).state;
    hints.psEndPatch[1] = endOf(context, record, kFragmentCode, sep.endPC + 1).value;
    hints.psEndPatch[2] = endOf(context, record, kFragmentCode, sep.endPC + 2).value;
    hints.psEndPatch[3] =
        context.caps->psInstStateBase + kStatesPerInst * (record.instStart + sep.endPC + 1);
    std::copy_n(sep.machineCode[sep.endPC + 1].word, 3, hints.psExtraInst1);
    std::copy_n(sep.machineCode[sep.endPC + 2].word, 3, hints.psExtraInst2);
}

}  // namespace

// For code in video memory, of which the hints tell the driver too.
void tzc::setLastInstruction(StateContext& context, const StageRecord& record, const Unit& unit,
                             HwState state) {
    if (!context.has(TZC_HW_LAST_INST_STATE)) return;
    context.set(state, record.sep->instCount - 1);
    constexpr uint32_t kLiesInVideoMemory = 0;
    context.hints->stageCodeSlots[unit.stage][0] = kLiesInVideoMemory;
}

// The stages come in the order of the pipeline: the vertex unit begins the hint shaderControl, and
// the fragment unit adds to it. In an area that they share, vertex code begins at 0 and fragment
// code ends at the top, so the hints vsInstEnd and psInstStart say what is free between them.
void tzcHSP_ProgramVsInstructions(const StageRecord& record, StateContext& context) {
    const uint32_t control = context.hints->shaderControl = commonControl(context, *record.sep);
    if (record.placementMode == TZC_HW_PLACEMENT_VIDEO_MEMORY) {
        return runFromMemory(context, record, kVertexCode, control);
    }
    runFromStates(context, record, kVertexCode, control, context.caps->vsInstStateBase);
    if (record.placementMode != TZC_HW_PLACEMENT_SMALL_AREA) {
        context.hints->vsInstEnd = record.sep->endPC;
    }
}

void tzcHSP_ProgramPsInstructions(const StageRecord& record, StateContext& context) {
    const uint32_t control = fragmentControl(context, *record.sep);
    context.hints->shaderControl |= control;
    if (record.placementMode == TZC_HW_PLACEMENT_VIDEO_MEMORY) {
        return runFromMemory(context, record, kFragmentCode, control);
    }
    runFromStates(context, record, kFragmentCode, control, context.caps->psInstStateBase);
    if (record.placementMode != TZC_HW_PLACEMENT_SMALL_AREA) {
        context.hints->psInstStart = record.instStart;
    }
    noteZeroKill(context, record);
}
