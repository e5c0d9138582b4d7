// The states of the stages that see whole patches and primitives: tessellation control and
// evaluation, and geometry. Their code always runs from video memory. The states call them HS, DS
// and GS; field(value, 4, 6) puts a value into six bits of one, from bit 4 on.
#include "link/states/context.h"
#include "link/states/values.h"

using namespace tzc;

namespace {

// What programResources and programOutputMap need to know to serve three stages with one body. A
// stage's own states are named here once, so that neither function has to ask which stage it works
// on.
struct PrimitiveUnit : Unit {
    // The first of a run of consecutive states, each with the map of four output slots.
    HwState outputMap;
    HwState start;
    HwState limit;
    HwState lastInst;
};

constexpr PrimitiveUnit kControlUnit = {
    {TZC_PEP_STAGE_TESS_CONTROL, ztHINTS_MEMORY_TESS_CONTROL, STATE_HS_CONST_BASE,
     STATE_HS_SAMPLER_BASE, STATE_HS_CODE_ADDRESS, "instruction Memory for HS"},
    STATE_HS_OUTPUT_MAP,
    STATE_HS_START,
    STATE_HS_LIMIT,
    STATE_HS_LAST_INST};
constexpr PrimitiveUnit kEvaluationUnit = {
    {TZC_PEP_STAGE_TESS_EVALUATION, ztHINTS_MEMORY_TESS_EVALUATION, STATE_DS_CONST_BASE,
     STATE_DS_SAMPLER_BASE, STATE_DS_CODE_ADDRESS, "instruction Memory for DS"},
    STATE_DS_OUTPUT_MAP,
    STATE_DS_START,
    STATE_DS_LIMIT,
    STATE_DS_LAST_INST};
constexpr PrimitiveUnit kGeometryUnit = {
    {TZC_PEP_STAGE_GEOMETRY, ztHINTS_MEMORY_GEOMETRY, STATE_GS_CONST_BASE, STATE_GS_SAMPLER_BASE,
     STATE_GS_CODE_ADDRESS, "instruction Memory for GS"},
    STATE_GS_OUTPUT_MAP,
    STATE_GS_START,
    STATE_GS_LIMIT,
    STATE_GS_LAST_INST};

constexpr uint32_t kStageEnabled = 0x1;
constexpr uint32_t kAlwaysSet = 1;  // a bit that depends on nothing

// Position and point size come besides the varyings.
uint32_t countInputs(StateContext& context, const Sep& sep) {
    // The limit grows by one for each of the two built-ins that the stage reads. With a maxInputs
    // of 16 and both of them in use, 18 inputs pass and 19 are refused. The count is returned in
    // either case.
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    const uint32_t count = usedIndicesOf(inputs).count;
    const uint32_t limit = context.caps->maxInputs + hasUsage(inputs, TZC_IO_USAGE_POSITION) +
                           hasUsage(inputs, TZC_IO_USAGE_PSIZE);
    if (count > limit)
        context.refuse(TZC_ERR_TOO_MANY_INPUTS, "inputs of a stage behind the vertex stage", count,
                       limit);
    return count;
}

void programOutputMap(StateContext& context, const PrimitiveUnit& unit, const Outputs& outputs) {
    // Each word describes four slots, one in each byte, and the mask keeps the lower six bits of
    // every byte. A byte of 0x45 goes into the state as 0x05.
    constexpr uint32_t kRegisterBits = 0x3f3f3f3f;
    for (uint32_t i = 0; i < Outputs::kMaxSlots / 4; ++i) {
        context.set(unit.outputMap + i, outputs.mapWord(i) & kRegisterBits);
    }
}

// The part that is the same for all three stages. The address that placeCodeInMemory returns has
// to be there before setCodeAddress, which notes the place of the next state for the driver and
// then writes that state. When the allocation fails, context.err is set, the address may be of no
// use, and the states are written all the same.
void programResources(StateContext& context, const StageRecord& record, const PrimitiveUnit& unit) {
    setSamplerBase(context, record, unit);
    programConstants(context, record, unit);
    const uint32_t address = placeCodeInMemory(context, record, unit);
    context.set(unit.start, 0);
    // The limit is the first instruction behind the code: with an endPC of 9, ten instructions run
    // from 0 on.
    context.set(unit.limit, record.sep->endPC + 1);
    setCodeAddress(context, unit, address);
    context.set(STATE_CODE_SOURCE, kCodeFromMemory);
    setLastInstruction(context, record, unit, unit.lastInst);
    programTempSpill(context, record, unit);
    programImmSpill(context, record, unit);
}

uint32_t hwDomainOf(const Sep& sep) {
    constexpr uint32_t kTriangles = 0, kQuads = 1, kIsolines = 2;
    const uint32_t domain = hintOf(sep, TZC_HINT_tessDomainType);
    // Whatever is neither isolines nor quads counts as triangles.
    return domain == TZC_TESS_DOMAIN_ISOLINE ? kIsolines
           : domain == TZC_TESS_DOMAIN_QUAD  ? kQuads
                                             : kTriangles;
}

void tzcHSP_ProgramTessellatorState(const Sep& sep, StateContext& context) {
    // Vulkan's domain has its origin at the top, which turns each triangle round.
    uint32_t primitive = hintOf(sep, TZC_HINT_tessOutputPrim);
    // Flipping the lowest bit exchanges the two windings. The values below
    // TZC_TESS_OUTPUT_TRIANGLE_CW have no winding and stay as they are.
    if (clientOf(sep) == TZC_SEP_CLIENT_VK && primitive >= TZC_TESS_OUTPUT_TRIANGLE_CW)
        primitive ^= 1;
    const bool isOptionOn = ztoHAL_GetOption(nullptr, HEP_OPTION_TESSELLATOR_CONTROL);
    context.set(STATE_TESSELLATOR,
                hwDomainOf(sep) | field(hintOf(sep, TZC_HINT_tessPartitionType), 4, 2) |
                    field(primitive, 8, 2) | field(hintOf(sep, TZC_HINT_maxTessFactor), 12, 7) |
                    field(kAlwaysSet, 25, 1) | field(isOptionOn, 28, 1));
}

// The two of the tessellation levels at least.
uint32_t patchSlotsOf(const StageRecord& record) {
    // The highest slot decides and not the number of outputs, since slots may have gaps: outputs
    // in slots 2 and 5 take 6 slots, and a lone one in slot 0 still gives 2.
    uint32_t count = 2;
    for (uint32_t index : usedIndicesOf(record.sep->outputMapping.perPrim)) {
        count = std::max(count, record.perPrimOutputLinks[index].slot + 1);
    }
    return count;
}

// Where a geometry stage finds the map of its vertices: r0.z, r1.x, r1.z or r2.x.
uint32_t vertexMapPlaceOf(const Sep& sep) {
    // Register and channel become one number, four to a register, so that r1.z is 4 +
    // NUR_CHANNEL_Z. The place r2.x has no case of its own and shares the default with all other
    // values.
    switch (4 * hintOf(sep, TZC_HINT_stageInfoRegNo) + hintOf(sep, TZC_HINT_stageInfoChannel)) {
        case NUR_CHANNEL_Z:
            return 0;
        case 4 + NUR_CHANNEL_X:
            return 1;
        case 4 + NUR_CHANNEL_Z:
            return 2;
        default:
            return 3;
    }
}

uint32_t geometryConfig(const StateContext& context, const StageRecord& record,
                        const Outputs& outputs) {
    const Sep& sep = *record.sep;
    const TZC_IO_MAPPING_TABLE& ids = sep.inputMapping.perPrim;
    uint32_t config = kStageEnabled | field(tempCountOf(context, record), 12, 7) |
                      field(vertexMapPlaceOf(sep), 20, 2) |
                      field(hintOf(sep, TZC_HINT_restartsStrips), 24, 1) |
                      field(hasUsage(ids, TZC_IO_USAGE_PRIMITIVEID), 26, 1) |
                      field(hasUsage(ids, TZC_IO_USAGE_INSTANCINGID), 27, 1);
    // For outputs in memory, the slot count and the component count of the last output both stay
    // 0.
    if (outputs.isInMemory) return config;
    config |= field(outputs.slotCount, 4, 6);
    // Without a last output there is nothing to count the components of, and the pointer must not
    // be followed.
    if (!outputs.last) return config;
    const uint32_t takesWholeSlots = sep.outputMapping.perVertex.reserved;
    return config | field(tzcHSP_GetIoComponentCount(*outputs.last, takesWholeSlots), 28, 2);
}

}  // namespace

void tzc::programTessControlStage(StateContext& context, const StageRecord& record) {
    const Sep& sep = *record.sep;
    const uint32_t inputCount = context.hints->hsInputCount = countInputs(context, sep);
    const Outputs outputs = collectOutputs(context, record);
    // When no output is linked, the vertices take no slots, and what remains in allSlots is the
    // patch's own part.
    const uint32_t vertexSlots = outputs.linkedCount ? outputs.slotCount : 0;
    const uint32_t outputMode = tzcHSP_GetHsOutputMode(sep, inputCount, vertexSlots);
    const uint32_t patches = tzcHSP_GetHsPatchesPerGroup(
        sep, groupBudgetOf(*context.caps), outputMode == kHsSeesInputs, record.patchLimit);
    const uint32_t points = hintOf(sep, TZC_HINT_outputCtrlPointCount);
    // The size of one patch: each control point has its own set of slots, and the patch's values
    // come once. With 3 points of 4 slots and 2 slots for the patch that makes 14, and a group of
    // 8 patches takes 112.
    const uint32_t allSlots = points * vertexSlots + patchSlotsOf(record);

    // The evaluation stage makes the same test, as the state of the tessellator belongs to neither
    // of the two alone.
    if (steersTessellator(sep)) tzcHSP_ProgramTessellatorState(sep, context);
    // The low bits hold the number of control points here, where the other two stages have
    // kStageEnabled.
    context.set(STATE_HS_CONFIG, field(points, 0, 6) | field(outputMode, 8, 2) |
                                     field(tempCountOf(context, record), 12, 7) |
                                     field(outputs.isInMemory ? 0 : vertexSlots, 20, 6));
    programOutputMap(context, kControlUnit, outputs);
    context.set(STATE_HS_OUTPUTS, field(vertexSlots, 0, 6) | field(points * vertexSlots, 8, 11) |
                                      field(allSlots, 20, 11) | field(kAlwaysSet, 31, 1));
    context.set(STATE_HS_GROUP_SLOTS, field(patches * allSlots, 0, 11));
    // The buffer units go in twice and without a mask, around the patches in bits 12 to 19. They
    // must be below 4096, or they would run into that field.
    context.set(STATE_HS_BUFFER,
                bufferUnitsOf(record) | field(patches, 12, 8) | bufferUnitsOf(record) << 20);
    programResources(context, record, kControlUnit);
}

void tzc::programTessEvaluationStage(StateContext& context, const StageRecord& record) {
    const Sep& sep = *record.sep;
    countInputs(context, sep);
    const Outputs outputs = collectOutputs(context, record);
    // The control stage has no such step, because an evaluation stage always stands between it and
    // the rasterizer.
    noteRasterizerInputs(context, record, outputs);

    if (steersTessellator(sep)) tzcHSP_ProgramTessellatorState(sep, context);
    context.set(STATE_DS_CONFIG, kStageEnabled |
                                     field(outputs.isInMemory ? 0 : outputs.slotCount, 4, 6) |
                                     field(tempCountOf(context, record), 12, 7));
    programOutputMap(context, kEvaluationUnit, outputs);
    context.set(STATE_DS_OUTPUTS, outputsStateOf(record, outputs));
    context.set(STATE_DS_BUFFER, bufferStateOf(record));
    context.set(STATE_DS_BUFFER_COUNT, kAlwaysSet | bufferUnitsOf(record) << 8);
    tzcHSP_ProgramStreamOut(record, context);
    programResources(context, record, kEvaluationUnit);
}

void tzc::programGeometryStage(StateContext& context, const StageRecord& record) {
    const Sep& sep = *record.sep;
    countInputs(context, sep);
    const Outputs outputs = collectOutputs(context, record);
    noteRasterizerInputs(context, record, outputs);
    const uint32_t maxVertices = hintOf(sep, TZC_HINT_maxOutputVtxCount);
    const uint32_t primitives =
        tzcHSP_GetGsPrimitivesPerGroup(sep, record.vertexThreads, groupBudgetOf(*context.caps));
    // The room is reckoned for the most vertices that the shader may emit. With 4 vertices of 6
    // slots a primitive takes 24 slots, and 10 primitives in a group take 240.
    const uint32_t primitiveSlots = maxVertices * outputs.slotCount;
    const uint32_t groupSlots = primitives * primitiveSlots;
    // Bytes become slots of 16 bytes, rounded up: 20 bytes take 2 slots, and 0 bytes none. They
    // count towards the group's size below, but not towards the slots in STATE_GS_OUTPUTS.
    const uint32_t markSlots = (record.geometryMarkBytes + 15) / 16;

    context.set(STATE_GS_CONFIG, geometryConfig(context, record, outputs));
    // Points are 1, line strips 3 and triangle strips 5.
    context.set(STATE_GS_PRIMITIVE, 2 * hintOf(sep, TZC_HINT_outputPrim) + 1);
    context.set(STATE_GS_INVOCATIONS,
                invocationsState(hintOf(sep, TZC_HINT_instanceCount), maxVertices));
    programOutputMap(context, kGeometryUnit, outputs);
    context.set(STATE_GS_OUTPUTS, field(outputs.slotCount, 2, 6) | field(primitiveSlots, 8, 9) |
                                      field(groupSlots, 20, 12));
    context.set(STATE_GS_GROUP_SIZE, field(markSlots + groupSlots, 0, 12));
    // The primitives stand in bits 8 to 15, so the unmasked buffer units in front of them must be
    // below 256.
    context.set(STATE_GS_BUFFER,
                bufferUnitsOf(record) | field(primitives, 8, 8) | bufferUnitsOf(record) << 21);
    tzcHSP_ProgramStreamOut(record, context);
    programResources(context, record, kGeometryUnit);
}
