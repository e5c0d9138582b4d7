// The states of a vertex stage, and of a compute stage, which is fed in the same way.
#include "link/states/context.h"
#include "link/states/values.h"

using namespace tzc;

namespace {

void tzcHSP_ProgramVsConstants(const StageRecord& record, StateContext& context) {
    programConstants(context, record, kVertexUnit);
}
void tzcHSP_ProgramVsTempSpill(const StageRecord& record, StateContext& context) {
    programTempSpill(context, record, kVertexUnit);
}

// How many registers the hardware fills, and in how many steps it fetches them.
uint32_t inputsState(uint32_t count) {
    return field(count, 0, 6) | field(fetchStepsFor(count), 8, 5);
}

// How many registers the chip fills, and whether the last of them has the ids. The vertex and the
// instance id are two inputs that share it:
//
//                          with TZC_HW_VS_COUNT_IDS    without
//     attributes alone     one for each                one for each
//     attributes and ids   one more                    one more
//     ids alone            1                           2: the first is kept for an attribute
//     nothing              1, as that of the ids       1, as that of an attribute
//
// vsAttributeCount is the highest slot plus one, and an id has the slot of its register
// (linkFirstInputs in link/hw/slots.cpp). So one attribute and both ids are 3 inputs with 2 slots,
// and the chip fills 2 registers.
uint32_t countInputRegisters(const StageRecord& record, uint32_t inputCount, bool hasIds,
                             bool countsIds) {
    // Here an id alone is in the second register, behind the one that is kept.
    if (!countsIds && hasIds && inputCount == 1) return record.vsAttributeCount;
    // A chip that keeps none has fewer registers to fill where the profile was made for one that
    // does.
    return std::min(record.vsAttributeCount, inputCount);
}

// The register of slot 16, that of ids behind 16 attributes, also has a field of its own.
uint32_t vertexInputsState(StateContext& context, const StageRecord& record) {
    constexpr uint32_t kSlotToName = 16;
    const TZC_IO_MAPPING_TABLE& table = record.sep->inputMapping.perVertex;
    const IoOrder inputs = usedIndicesOf(table);
    bool hasIds = false;
    uint32_t namedReg = 0;
    for (uint32_t index : inputs) {
        const uint32_t reg = firstChannelOf(table.ioRegMappings[index]).hwRegNo;
        hasIds |= reg < TZC_HW_REG_SPECIAL && (carries(table, index, TZC_IO_USAGE_VERTEXID) ||
                                               carries(table, index, TZC_IO_USAGE_INSTANCEID));
        if (record.inputLinks[index].slot == kSlotToName) namedReg = reg;
    }
    const bool countsIds = context.has(TZC_HW_VS_COUNT_IDS);
    uint32_t count = countInputRegisters(record, inputs.count, hasIds, countsIds);
    hasIds |= countsIds && count == 0;
    count = std::max(count, 1u);
    const uint32_t limit = context.caps->maxInputs + hasIds;
    if (count > limit)
        context.refuse(TZC_ERR_TOO_MANY_INPUTS, "inputs of the vertex stage", count, limit);
    return inputsState(count) | field(namedReg, 16, 6) | field(hasIds, 31, 1);
}

// How fast the stage may deliver without flooding the rasterizer.
void noteLoadBalance(StateContext& context, const StageRecord& record, const Outputs& outputs) {
    ztHINTS& hints = *context.hints;
    uint32_t size = (outputs.slotCount + 1) & ~1u;
    if (context.has(TZC_HW_VS_OUTPUT_BY_COMPONENTS)) {
        // In vectors, and one more. The point size counts as another component.
        size = (outputs.componentCount + hints.psizeOut + 3) / 4 + 1;
    }
    const uint32_t room = context.caps->vsRateWordA - size * context.caps->vsRateWordB;
    hints.vsOutputRate = outputRateFor(room);
    hints.vsOutputBatch = outputBatchFor(record.vertexThreads, size);
}

void noteVertexOutputs(StateContext& context, const StageRecord& record, const Outputs& outputs) {
    const TZC_IO_MAPPING_TABLE& table = record.sep->outputMapping.perVertex;
    ztHINTS& hints = *context.hints;
    noteRasterizerInputs(context, record, outputs);  // sets psizeOut2 and psizeSlot
    hints.psizeOut = hints.psizeOut2;
    hints.psizeLast = hints.psizeOut && hints.psizeSlot != kUnassigned &&
                      hints.psizeSlot + 1 == record.outputSlotCount;
    const uint64_t captured = capturedBy(context, record);
    hints.soPsize = (captured & table.usageMappings[TZC_IO_USAGE_PSIZE].ioIndexMask) != 0;
    hints.soUsed = captured != 0;
    hints.vsOutputSlots = outputs.slotCount;
    hints.vsOutputInMemory = outputs.isInMemory;
    noteLoadBalance(context, record, outputs);
}

void programOutputs(StateContext& context, const StageRecord& record, const Outputs& outputs) {
    constexpr uint32_t kSlotsInOldMap = 16, kSlotsInHints = 3;
    uint32_t map[Outputs::kMaxSlots / 4];
    for (uint32_t i = 0; i < std::size(map); ++i) map[i] = outputs.mapWord(i);
    if (!context.has(TZC_HW_VARYING_STATES_V2)) {
        if (!outputs.isInMemory && outputs.slotCount > kSlotsInOldMap + kSlotsInHints)
            context.refuse(TZC_ERR_VERTEX_BUFFER_FULL,
                           "varyings with the position, on a chip without TZC_HW_VARYING_STATES_V2",
                           outputs.slotCount, kSlotsInOldMap + kSlotsInHints);
        const uint32_t slots = std::min(outputs.slotCount, kSlotsInOldMap);
        tzcHSP_LoadStates(context, STATE_VS_OUTPUT_MAP, {map, (slots + 3) / 4});
        context.hints->vsOutputReg16 = outputs.registers[16];
        context.hints->vsOutputReg17 = outputs.registers[17];
        context.hints->vsOutputReg18 = outputs.registers[18];
        return;
    }
    tzcHSP_LoadStates(context, STATE_VS_OUTPUT_MAP_V2, {map, (outputs.slotCount + 3) / 4});
    context.set(STATE_VS_OUTPUTS, outputsStateOf(record, outputs));
    context.set(STATE_VS_BUFFER, bufferStateOf(record));
    if (context.has(TZC_HW_VTX_BUFFER_COUNT_STATE)) {
        context.set(STATE_VS_BUFFER_COUNT, bufferUnitsOf(record));
    }
}

// ---- compute

// In which order the local (L), the group's (W) and the global (G) id fill the first registers.
enum IdOrder : uint32_t {
    kLWG,
    kWLG,
    kGWL,
    kGLW,
    kWGL,
    kLGW
};

// An id that the code does not read counts as the global one.
IdOrder idOrderOf(const TZC_IO_MAPPING_TABLE& table) {
    uint32_t ids[2] = {TZC_IO_USAGE_THREADID, TZC_IO_USAGE_THREADID};
    uint32_t count = 0;
    for (uint32_t index : tzcLNK_SortIoByRegister(table)) {
        const uint32_t usage = firstChannelOf(table.ioRegMappings[index]).ioUsage;
        const bool isId = usage >= TZC_IO_USAGE_THREADID && usage <= TZC_IO_USAGE_THREADIDINGROUP;
        if (isId && count < std::size(ids)) ids[count++] = usage;
    }
    switch (ids[0]) {
        case TZC_IO_USAGE_THREADGROUPID:
            return ids[1] == TZC_IO_USAGE_THREADID ? kWGL : kWLG;
        case TZC_IO_USAGE_THREADIDINGROUP:
            return ids[1] == TZC_IO_USAGE_THREADID ? kLGW : kLWG;
        default:
            return ids[1] == TZC_IO_USAGE_THREADGROUPID ? kGWL : kGLW;
    }
}

void noteCompute(StateContext& context, const StageRecord& record, uint32_t inputCount) {
    const Sep& sep = *record.sep;
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    ztHINTS& hints = *context.hints;
    hints.computeIdOrder = idOrderOf(inputs);
    hints.computeGroupIdIn = hasUsage(inputs, TZC_IO_USAGE_THREADGROUPID);
    hints.computeLocalIdIn = hasUsage(inputs, TZC_IO_USAGE_THREADIDINGROUP);
    hints.stageInputCount = inputCount;
    hints.psInputSlots = std::max(inputCount, 1u);
    // Two for each id behind the first: programOnFragmentUnit says why that one does not count.
    hints.inputComponentCount = inputCount == 2 ? 2 : inputCount == 3 ? 4 : 0;

    hints.computeOnFragmentPipeHint = context.has(TZC_HW_COMPUTE_ON_FRAGMENT_PIPE);
    hints.psTempCount = tempCountOf(context, record);
    hints.vsTempCount = hints.computeOnFragmentPipeHint ? 0 : hints.psTempCount;
    hints.psInstCount = sep.instCount;
    hints.dual16Hint = hintOf(sep, TZC_HINT_executeOnDual16);
    hints.workGroupSizeX = hintOf(sep, TZC_HINT_workGroupSizeX);
    hints.workGroupSizeY = hintOf(sep, TZC_HINT_workGroupSizeY);
    hints.workGroupSizeZ = hintOf(sep, TZC_HINT_workGroupSizeZ);
    hints.computeBarrier = hintOf(sep, TZC_HINT_useBarrier);
    hints.computeHalfA = hintOf(sep, TZC_HINT_cutFactorX);
    hints.computeHalfB = hintOf(sep, TZC_HINT_cutFactorY);
    hints.computeHalfC = hintOf(sep, TZC_HINT_cutFactorZ);
    hints.concurrentItemCount = hintOf(sep, TZC_HINT_concurrentItems);
    hints.concurrentGroupCount = hintOf(sep, TZC_HINT_concurrentGroups);
}

// The first id takes the place of the position, and the others come as varyings.
void programOnFragmentUnit(StateContext& context, const StageRecord& record, uint32_t inputCount) {
    const uint32_t sizes = idSizesState(inputCount);
    if (context.has(TZC_HW_VARYING_STATES_V2)) {
        context.set(STATE_VARYING_SIZES_V2, sizes);
        context.set(STATE_PS_INPUT_SIZES_V2, sizes);
    } else {
        context.set(STATE_VARYING_SIZES, sizes);
        context.set(STATE_VARYING_SIZES_HIGH, 0);
    }
    if (context.has(TZC_HW_COMPUTE_GROUP_STATE)) {
        const uint32_t groups = context.has(TZC_HW_COMPUTE_GROUP_HINT)
                                    ? hintOf(*record.sep, TZC_HINT_groupsPerCores)
                                    : 0;
        context.set(STATE_COMPUTE_GROUPS,
                    field(context.caps->localMemorySize / 1024, 0, 7) | field(groups, 8, 8));
    }
    setSamplerBase(context, record, kFragmentUnit);
    tzcHSP_ProgramPsConstants(record, context);
    tzcHSP_ProgramPsInstructions(record, context);
}

void programOnVertexUnit(StateContext& context, const StageRecord& record, uint32_t inputCount) {
    context.set(STATE_VS_INPUTS, inputsState(std::max(inputCount, 1u)));
    context.set(STATE_VS_TEMPS, field(tempCountOf(context, record), 0, 7));
    tzcHSP_ProgramVsConstants(record, context);
    tzcHSP_ProgramVsInstructions(record, context);
}

}  // namespace

void tzc::programVertexStage(StateContext& context, const StageRecord& record) {
    ztHINTS& hints = *context.hints;
    hints.vsInstCount = record.sep->instCount;
    hints.vsTempCount = tempCountOf(context, record);
    hints.vsClipDistances = hintOf(*record.sep, TZC_HINT_vsClipDistances);

    context.set(STATE_VS_INPUTS, vertexInputsState(context, record));
    const Outputs outputs = collectOutputs(context, record);
    noteVertexOutputs(context, record, outputs);
    programOutputs(context, record, outputs);
    context.set(STATE_VS_TEMPS, field(hints.vsTempCount, 0, 7));
    tzcHSP_ProgramStreamOut(record, context);
    setSamplerBase(context, record, kVertexUnit);
    tzcHSP_ProgramVsConstants(record, context);
    tzcHSP_ProgramVsInstructions(record, context);
    tzcHSP_ProgramVsTempSpill(record, context);
    programImmSpill(context, record, kVertexUnit);
}

void tzc::programComputeStage(StateContext& context, const StageRecord& record) {
    const uint32_t inputCount = usedIndicesOf(record.sep->inputMapping.perVertex).count;
    const uint32_t limit = context.caps->maxVaryingSlot;
    if (inputCount > limit)
        return context.refuse(TZC_ERR_VERTEX_BUFFER_FULL, "inputs of the compute stage", inputCount,
                              limit);
    noteCompute(context, record, inputCount);

    const bool isOnFragmentUnit = context.has(TZC_HW_COMPUTE_ON_FRAGMENT_PIPE);
    (isOnFragmentUnit ? programOnFragmentUnit : programOnVertexUnit)(context, record, inputCount);
    const Unit& unit = isOnFragmentUnit ? kFragmentUnit : kVertexUnit;
    programTempSpill(context, record, unit);
    programImmSpill(context, record, unit);
    programSharedMemory(context, record, unit);
}
