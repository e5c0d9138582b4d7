// The slots between two stages. Each value that goes from one to the other has three numbers:
//
//     its index       by which both stages know it: its place in their tables of inputs and outputs
//     its register    where the code of a stage has it
//     its slot        where it is on the way from one stage to the other
//
// A fragment stage gets its inputs in registers, which the hardware fills one after the other. So
// these set the order of the slots:
//
//     vertex stage writes     fragment stage reads           slot
//     gl_Position                                            0    always
//     normal, index 1         normal, register 1             1
//     uv, index 0             uv, register 2                 2
//                             gl_PointCoord, register 3      3    the rasterizer fills it
//     gl_PointSize                                           4    behind all inputs
//     color, index 4                                         5    only transform feedback reads it
//
// Other stages load their inputs from memory. There the slot is the one that the address in their
// code says.
#include "link/hw/link.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

bool isChannelUsed(const TZC_IO_REG_MAPPING& entry, uint32_t channel) {
    return entry.ioChannelMapping[channel].flags & TZC_IO_CHANNEL_USED;
}

void linkChannels(const TZC_IO_REG_MAPPING& entry, TZC_HW_IO_LINK* link) {
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (isChannelUsed(entry, channel)) link->flags |= TZC_HW_IO_LINK_CHANNEL_X << 2 * channel;
    }
}

// What the hardware reads or supplies must have its register to itself.
TZC_ERR checkSoleUsage(const TZC_IO_REG_MAPPING& entry, TZC_IO_USAGE usage) {
    const bool isLevel = usage == TZC_IO_USAGE_TESSFACTOR || usage == TZC_IO_USAGE_INSIDETESSFACTOR;
    const uint32_t usageIndex = isLevel ? firstChannelOf(entry).usageIndex : 0;
    for (const TZC_IO_CHANNEL_MAPPING& channel : entry.ioChannelMapping) {
        if (channel.flags & TZC_IO_CHANNEL_USED &&
            (channel.ioUsage != usage || channel.usageIndex != usageIndex)) {
            return TZC_ERR_FAILURE;
        }
    }
    return TZC_OK;
}

// TZC_IO_USAGE_GENERIC when the index carries none of them.
TZC_IO_USAGE usageAmong(const TZC_IO_MAPPING_TABLE& table, uint32_t index,
                        std::initializer_list<TZC_IO_USAGE> usages) {
    for (TZC_IO_USAGE usage : usages) {
        if (carries(table, index, usage)) return usage;
    }
    return TZC_IO_USAGE_GENERIC;
}

// The values of each vertex, or of each patch, between two stages.
struct Passage {
    const Sep& producer;
    const TZC_IO_MAPPING_TABLE& outputs;
    const TZC_IO_MAPPING_TABLE& inputs;
    TZC_HW_IO_LINK* outputLinks;
    TZC_HW_IO_LINK* inputLinks;
    // For a fragment stage: slots are given in turn also to outputs that the producer's code stores
    // in memory. moveStoredOutputs() then changes that code, so that it stores them there.
    bool rewritesStores = false;
    bool hasIntegers = true;   // else the chip has floats for them
    bool lacksOutput = false;  // of which the driver has been warned
    uint32_t slotCount = 0;

    // `entry` is that of the input, or of the output where no input reads it.
    void giveSlot(uint32_t index, const TZC_IO_REG_MAPPING& entry, uint16_t flags = 0) {
        const bool isFixed = entry.inMemory && !rewritesStores;
        const uint32_t slot = isFixed ? slotOf(entry) : slotCount;
        outputLinks[index].slot = slot;
        outputLinks[index].flags |= flags;
        slotCount = std::max(slotCount, slot + 1);
    }

    // For an output that the hardware reads. *outIndex stays when there is none.
    TZC_ERR linkMain(TZC_IO_USAGE usage, uint32_t* outIndex) {
        const uint32_t index = outputs.usageMappings[usage].mainIoIndex;
        if (!hasUsage(outputs, usage) || !isUsed(outputs, index)) return TZC_OK;
        *outIndex = index;
        linkChannels(outputs.ioRegMappings[index], &outputLinks[index]);
        return checkSoleUsage(outputs.ioRegMappings[index], usage);
    }

    void linkCapturedOutputs() {
        for (uint32_t index : usedIndicesOf(outputs)) {
            if (!(outputs.soIoIndexMask >> index & 1) || outputLinks[index].slot != kUnassigned) {
                continue;
            }
            linkChannels(outputs.ioRegMappings[index], &outputLinks[index]);
            giveSlot(index, outputs.ioRegMappings[index], TZC_HW_IO_LINK_STREAM_OUT_ONLY);
        }
    }

    // The code stores them, whether or not anybody reads them.
    void linkStoredOutputs() {
        for (uint32_t index : usedIndicesOf(outputs)) {
            const TZC_IO_REG_MAPPING& entry = outputs.ioRegMappings[index];
            if (entry.inMemory && outputLinks[index].slot == kUnassigned) {
                giveSlot(index, entry, TZC_HW_IO_LINK_IN_MEMORY);
            }
        }
    }

    // Captured and stored outputs have come behind the point size. It changes places with the last
    // of them, since it is no varying: it alone may lie behind the slots that the chip has for
    // those.
    void putPointSizeLast() {
        const uint32_t pointSize = outputs.usageMappings[TZC_IO_USAGE_PSIZE].mainIoIndex;
        if (!hasUsage(outputs, TZC_IO_USAGE_PSIZE) || !isUsed(outputs, pointSize)) return;
        for (const uint32_t index : usedIndicesOf(outputs)) {
            if (outputLinks[index].slot + 1 != slotCount) continue;
            return std::swap(outputLinks[index].slot, outputLinks[pointSize].slot);
        }
    }
};

// Whether the index belongs to clip or cull distances. In Vulkan only the last two of them do: see
// kDistanceIndexCount.
bool isOfDistances(const Passage& passage, uint32_t index) {
    constexpr uint32_t kEnd = kFirstDistanceIndex + kDistanceIndexCount, kPackedCount = 2;
    const bool arePacked = clientOf(passage.producer) == TZC_SEP_CLIENT_VK;
    return index < kEnd && index >= kEnd - (arePacked ? kPackedCount : kDistanceIndexCount);
}
// They may be read where nobody writes them, and are undefined then.
bool isUnwrittenDistance(const Passage& passage, uint32_t index) {
    return isOfDistances(passage, index) && !isUsed(passage.outputs, index);
}

// Stages that were compiled apart meet by their locations, which are the indices.
TZC_ERR refuseUnwritten(const Passage& passage, uint32_t index) {
    return TZC_REFUSE(
        TZC_ERR_FAILURE,
        "a stage reads components at location %u that the %s stage before it does not "
        "write",
        index, stageName(passage.producer));
}

// Whether the stage before writes all components that are read.
TZC_ERR checkComponents(const Passage& passage, uint32_t index) {
    const TZC_IO_REG_MAPPING& output = passage.outputs.ioRegMappings[index];
    const TZC_IO_REG_MAPPING& input = passage.inputs.ioRegMappings[index];
    if (isOfDistances(passage, index)) return TZC_OK;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (isChannelUsed(input, channel) == isChannelUsed(output, channel)) continue;
        if (isChannelUsed(input, channel)) return refuseUnwritten(passage, index);
        // Feedback, or a control stage itself, may be what reads it.
        if (output.ioChannelMapping[channel].flags & TZC_IO_CHANNEL_STREAM_OUT ||
            stageOf(passage.producer) == TZC_SEP_STAGE_HS)
            continue;
        if (ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN_VERBOSE])
            ztoOS_Print("!!!Shader has redundant components, can be optimized!!!");
    }
    return TZC_OK;
}

// Warns where one stage has integers and the other floats: the chip hands on the bits as they are.
// Stages that were compiled together have had their types compared, and may have integers packed
// beside floats.
void warnOfOtherNumbers(const Passage& passage, uint32_t index) {
    const bool isApart = passage.hasIntegers &&
                         hintOf(passage.producer, TZC_HINT_isSeparateProgram) &&
                         clientOf(passage.producer) != TZC_SEP_CLIENT_DX;  // which always has it
    if (!isApart) return;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const TZC_IO_CHANNEL_MAPPING
            &read = passage.inputs.ioRegMappings[index].ioChannelMapping[channel],
            &written = passage.outputs.ioRegMappings[index].ioChannelMapping[channel];
        if (read.ioUsage != TZC_IO_USAGE_GENERIC ||
            !(read.flags & written.flags & TZC_IO_CHANNEL_USED) ||
            !((read.flags ^ written.flags) & TZC_IO_CHANNEL_INTEGER))
            continue;
        TZC_WARN(TZC_ERR_INTERFACE_MISMATCH,
                 "of the %s stage and the one behind it, one has integers at location "
                 "%u and the other floats",
                 stageName(passage.producer), index);
        return;
    }
}

// The components that the stage's own code names.
uint32_t channelsNamed(const TZC_IO_REG_MAPPING& slot) {
    uint32_t channels = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t flags = slot.ioChannelMapping[channel].flags;
        if (flags & TZC_IO_CHANNEL_USED && !(flags & TZC_IO_CHANNEL_IDLE))
            channels |= 1u << channel;
    }
    return channels;
}

// Warns once where the stage before writes nothing of what is read, though it has the output.
void warnOfUnwritten(Passage& passage, uint32_t index) {
    const uint32_t read = channelsNamed(passage.inputs.ioRegMappings[index]);
    if (!read || read & channelsNamed(passage.outputs.ioRegMappings[index]) ||
        std::exchange(passage.lacksOutput, true))
        return;
    TZC_WARN(TZC_ERR_NO_MATCHING_OUTPUT,
             "a stage reads components at location %u that the %s stage before it never writes",
             index, stageName(passage.producer));
}

// Links an input to the output with the same index.
TZC_ERR tzcLNK_LinkHwIoSlot(Passage& passage, uint32_t index) {
    if (!isUsed(passage.outputs, index)) return refuseUnwritten(passage, index);
    TZC_TRY(checkComponents(passage, index));
    warnOfOtherNumbers(passage, index);
    warnOfUnwritten(passage, index);
    const TZC_IO_REG_MAPPING& output = passage.outputs.ioRegMappings[index];
    const TZC_IO_REG_MAPPING& input = passage.inputs.ioRegMappings[index];
    // Stages that were compiled apart may keep it in different places.
    if (output.inMemory && input.inMemory && slotOf(output) != slotOf(input)) {
        return TZC_REFUSE(TZC_ERR_INTERFACE_MISMATCH,
                          "the %s stage and the one behind it keep one of their varyings in "
                          "different places",
                          stageName(passage.producer));
    }
    passage.giveSlot(index, input);
    linkChannels(input, &passage.outputLinks[index]);
    linkChannels(input, &passage.inputLinks[index]);
    return TZC_OK;
}

// ---- the pairs of stages

// Where an input of a fragment stage comes from.
enum class Source {
    kOutput,      // a varying, the layer, a primitive id that the stage before writes
    kNobody,      // a layer or distances that nobody writes: undefined, but has its register
    kRasterizer,  // the point coordinate, any other primitive id
    kElsewhere,   // the position, the face, what tells of samples: takes no slot
};

// `supplied` is what the hardware can supply there; TZC_IO_USAGE_GENERIC for nothing.
Source sourceOf(const Passage& passage, uint32_t index, TZC_IO_USAGE supplied) {
    constexpr TZC_IO_USAGE kLayer = TZC_IO_USAGE_RENDERTARGETARRAYINDEX;
    switch (supplied) {
        case TZC_IO_USAGE_GENERIC: {
            const bool isUnwrittenLayer =
                carries(passage.inputs, index, kLayer) && !hasUsage(passage.outputs, kLayer);
            return isUnwrittenLayer || isUnwrittenDistance(passage, index) ? Source::kNobody
                                                                           : Source::kOutput;
        }
        case TZC_IO_USAGE_PRIMITIVEID:
            return hasUsage(passage.outputs, supplied) ? Source::kOutput : Source::kRasterizer;
        case TZC_IO_USAGE_POINTCOORD:
            return Source::kRasterizer;
        default:
            return Source::kElsewhere;
    }
}

// The position has slot 0. Then come the inputs of the fragment stage, in the order of their
// registers, and behind them the point size.
TZC_ERR linkToFragments(Passage& passage) {
    uint32_t position = kUnassigned, pointSize = kUnassigned;
    TZC_TRY(passage.linkMain(TZC_IO_USAGE_POSITION, &position));
    TZC_TRY(passage.linkMain(TZC_IO_USAGE_PSIZE, &pointSize));
    if (position != kUnassigned) {
        passage.outputLinks[position].slot = 0;
    } else if (hintOf(passage.producer, TZC_HINT_isSeparateProgram)) {  // else the link has said it
        TZC_WARN(TZC_ERR_OUTPUT_NOT_FOUND,
                 "the %s stage stands before the fragment stage, and never writes gl_Position",
                 stageName(passage.producer));
    }
    passage.slotCount = 1;

    for (uint32_t index : tzcLNK_SortIoByRegister(passage.inputs)) {
        const TZC_IO_USAGE supplied = usageAmong(
            passage.inputs, index,
            {TZC_IO_USAGE_POSITION, TZC_IO_USAGE_ISFRONTFACE, TZC_IO_USAGE_SAMPLEINDEX,
             TZC_IO_USAGE_SAMPLEMASK, TZC_IO_USAGE_SAMPLEPOS, TZC_IO_USAGE_HELPERPIXEL,
             TZC_IO_USAGE_POINTCOORD, TZC_IO_USAGE_PRIMITIVEID, TZC_IO_USAGE_SAMPLEDEPTH});
        const Source source = sourceOf(passage, index, supplied);
        if (source == Source::kOutput) {
            TZC_TRY(tzcLNK_LinkHwIoSlot(passage, index));
            continue;
        }
        if (source != Source::kNobody)
            TZC_TRY(checkSoleUsage(passage.inputs.ioRegMappings[index], supplied));
        if (source != Source::kElsewhere) ++passage.slotCount;
    }
    if (pointSize != kUnassigned) {
        passage.giveSlot(pointSize, passage.outputs.ioRegMappings[pointSize]);
    }
    // Only a fragment stage that reads the layer hands it on.
    constexpr TZC_IO_USAGE kLayer = TZC_IO_USAGE_RENDERTARGETARRAYINDEX;
    return hasUsage(passage.outputs, kLayer) && !hasUsage(passage.inputs, kLayer)
               ? TZC_ERR_INTERFACE_MISMATCH
               : TZC_OK;
}

TZC_ERR linkToPrimitives(Passage& passage) {
    for (uint32_t index : tzcLNK_SortIoByRegister(passage.inputs)) {
        const TZC_IO_USAGE usage =
            usageAmong(passage.inputs, index, {TZC_IO_USAGE_POSITION, TZC_IO_USAGE_PSIZE});
        const bool isUnwritten = usage != TZC_IO_USAGE_GENERIC && !hasUsage(passage.outputs, usage);
        // A stage need not write what the next one reads of position and point size. But the code
        // of that one loads from the slot all the same, so a vertex must be large enough.
        if (isUnwritten || isUnwrittenDistance(passage, index)) {
            passage.slotCount =
                std::max(passage.slotCount, slotOf(passage.inputs.ioRegMappings[index]) + 1);
            continue;
        }
        TZC_TRY(tzcLNK_LinkHwIoSlot(passage, index));
    }
    return TZC_OK;
}

// The outer levels are slot 0 and the inner ones slot 1.
TZC_ERR linkTessLevels(Passage& passage) {
    for (uint32_t index : usedIndicesOf(passage.outputs)) {
        const TZC_IO_USAGE usage = usageAmong(
            passage.outputs, index, {TZC_IO_USAGE_TESSFACTOR, TZC_IO_USAGE_INSIDETESSFACTOR});
        if (usage == TZC_IO_USAGE_GENERIC) continue;
        TZC_TRY(checkSoleUsage(passage.outputs.ioRegMappings[index], usage));
        linkChannels(passage.outputs.ioRegMappings[index], &passage.outputLinks[index]);
        passage.outputLinks[index].slot = usage == TZC_IO_USAGE_TESSFACTOR ? 0 : 1;
    }
    passage.slotCount = 2;
    return TZC_OK;
}

TZC_ERR linkPatchInputs(Passage& passage) {
    for (uint32_t index : tzcLNK_SortIoByRegister(passage.inputs)) {
        const TZC_IO_USAGE usage =
            usageAmong(passage.inputs, index,
                       {TZC_IO_USAGE_DOMAIN, TZC_IO_USAGE_PRIMITIVEID, TZC_IO_USAGE_TESSFACTOR,
                        TZC_IO_USAGE_INSIDETESSFACTOR, TZC_IO_USAGE_INPUTVTXCPCOUNT});
        TZC_TRY(usage == TZC_IO_USAGE_GENERIC
                    ? tzcLNK_LinkHwIoSlot(passage, index)
                    : checkSoleUsage(passage.inputs.ioRegMappings[index], usage));
    }
    return TZC_OK;
}

Passage vertexPassage(TZC_HW_STAGE_RECORD& producer, TZC_HW_STAGE_RECORD& consumer) {
    return {*producer.sep, producer.sep->outputMapping.perVertex,
            consumer.sep->inputMapping.perVertex, producer.outputLinks, consumer.inputLinks};
}

// Ids, and what the hardware knows of a sample or a patch.
bool isSupplied(uint32_t usage) {
    return (usage >= TZC_IO_USAGE_VERTEXID && usage <= TZC_IO_USAGE_THREADIDINGROUPFLATTENED) ||
           (usage >= TZC_IO_USAGE_SAMPLEMASK && usage <= TZC_IO_USAGE_INSTANCINGID);
}

TZC_ERR linkPair(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& producer,
                 TZC_HW_STAGE_RECORD& consumer) {
    const uint32_t stage = stageOf(*consumer.sep);
    Passage vertices = vertexPassage(producer, consumer);
    vertices.rewritesStores = stage == TZC_SEP_STAGE_PS;
    vertices.hasIntegers = ztHW_HasFeature(&caps, TZC_HW_TORVE0);
    TZC_TRY(stage == TZC_SEP_STAGE_PS ? linkToFragments(vertices) : linkToPrimitives(vertices));
    // Outputs that no input has given a slot come behind the others.
    if (ztHW_HasFeature(&caps, TZC_HW_STREAM_OUT)) vertices.linkCapturedOutputs();
    vertices.linkStoredOutputs();
    // Slot 0 is the position's. Then the last one lies beyond those that the chip has for varyings.
    if (vertices.rewritesStores && vertices.slotCount > caps.maxVaryingSlot + 1)
        vertices.putPointSizeLast();
    producer.outputSlotCount = vertices.slotCount;
    if (stage == TZC_SEP_STAGE_GS) loadFrom(stageOf(*producer.sep), *consumer.sep);
    if (vertices.rewritesStores) TZC_TRY(moveStoredOutputs(caps, producer));

    Passage patches = {*producer.sep, producer.sep->outputMapping.perPrim,
                       consumer.sep->inputMapping.perPrim, producer.perPrimOutputLinks,
                       consumer.perPrimInputLinks};
    patches.hasIntegers = vertices.hasIntegers;
    if (stage == TZC_SEP_STAGE_DS) TZC_TRY(linkTessLevels(patches));
    // What a control or geometry stage has once for each primitive are ids, which the hardware
    // supplies.
    if (stage != TZC_SEP_STAGE_GS && stage != TZC_SEP_STAGE_HS) TZC_TRY(linkPatchInputs(patches));
    patches.linkStoredOutputs();
    producer.perPrimOutputSlotCount = patches.slotCount;

    consumer.inputStage = stageOf(*producer.sep);
    producer.outputStage = stage;
    return TZC_OK;
}

// For a stage that has none before it. What the hardware supplies has its register as its slot; the
// others are counted.
void linkFirstInputs(TZC_HW_STAGE_RECORD& record) {
    const TZC_IO_MAPPING_TABLE& inputs = record.sep->inputMapping.perVertex;
    uint32_t next = 0;
    for (uint32_t index : tzcLNK_SortIoByRegister(inputs)) {
        TZC_HW_IO_LINK& link = record.inputLinks[index];
        linkChannels(inputs.ioRegMappings[index], &link);
        const TZC_IO_CHANNEL_MAPPING& first = firstChannelOf(inputs.ioRegMappings[index]);
        const bool hasOwnSlot = isSupplied(first.ioUsage);
        if (hasOwnSlot && first.hwRegNo == TZC_HW_REG_SPECIAL) continue;
        link.slot = hasOwnSlot ? first.hwRegNo : next++;
        record.vsAttributeCount = std::max(record.vsAttributeCount, link.slot + 1);
    }
}

// For a stage that has none behind it. Nobody reads its outputs, but a vertex in memory must still
// be as large as what the code stores.
void linkLastOutputs(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record) {
    // The stage stands in for the missing reader, whose inputs play no part here.
    Passage vertices = vertexPassage(record, record);
    if (ztHW_HasFeature(&caps, TZC_HW_STREAM_OUT)) vertices.linkCapturedOutputs();
    if (vertices.outputs.ioMemAccessed != 1) return;
    vertices.linkStoredOutputs();
    record.outputSlotCount = vertices.slotCount;
}

// ---- the whole link: the slots, then each stage's share of the chip

// Where the stages are separate programs, nothing goes from one to the next.
TZC_ERR link(const TZC_HW_LINK_REQUEST* request, StageRecords records, bool areSeparate) {
    TZC_TRY(tzcLNK_CheckHwLinkRequest(request));
    const ztHW_CAPS& caps = request->systemContext->hwConfig->caps;
    TZC_HW_STAGE_RECORD* last = nullptr;
    for (uint32_t slot = 0; slot < TZC_HW_STAGE_COUNT; ++slot) {
        TZC_HW_STAGE_RECORD& record = records[slot];
        tzcLNK_InitHwStageRecord(&record, request->stages[slot]);
        if (!record.sep) continue;
        if (last && !areSeparate) {
            TZC_TRY(linkPair(caps, *last, record));
        } else {
            linkFirstInputs(record);
        }
        last = &record;
    }
    if (isGeometryPipe(*last->sep) && stageOf(*last->sep) != TZC_SEP_STAGE_HS)
        linkLastOutputs(caps, *last);
    TZC_TRY(placeResources(caps, records));
    return divideVertexBuffer(caps, records, areSeparate);
}

}  // namespace

IoOrder tzc::usedIndicesOf(const TZC_IO_MAPPING_TABLE& table) {
    IoOrder order;
    for (uint32_t index = 0; index < std::min(table.countOfIoRegMapping, kMaxIoIndices); ++index) {
        if (isUsed(table, index)) order.indices[order.count++] = index;
    }
    return order;
}

IoOrder tzcLNK_SortIoByRegister(const TZC_IO_MAPPING_TABLE& table) {
    IoOrder order = usedIndicesOf(table);
    std::ranges::sort(order.indices, order.indices + order.count, {}, [&](uint8_t index) {
        return std::pair(firstChannelOf(table.ioRegMappings[index]).hwRegNo, index);
    });
    return order;
}

TZC_ERR tzcLNK_CheckHwLinkRequest(const TZC_HW_LINK_REQUEST* request) {
    uint32_t count = 0;
    bool hasCompute = false;
    for (const Sep* sep : request->stages) {
        if (!sep) continue;
        ++count;
        hasCompute |= isCompute(*sep);
        for (const TZC_IO_MAPPING* mapping : {&sep->inputMapping, &sep->outputMapping}) {
            if (mapping->perVertex.countOfIoRegMapping > TZC_HW_IO_LINK_COUNT ||
                mapping->perPrim.countOfIoRegMapping > TZC_HW_IO_LINK_COUNT) {
                return TZC_ERR_FAILURE;
            }
        }
    }
    if (count && (!hasCompute || (count == 1 && request->stages[0]))) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_FAILURE, "%s",
                      count ? "a compute stage makes a pipeline of its own, and goes into place 0"
                            : "the pipeline has no stages; a compute stage goes into place 0");
}

void tzcLNK_InitHwStageRecord(TZC_HW_STAGE_RECORD* record, Sep* sep) {
    std::memset(record, 0, sizeof *record);
    record->sep = sep;
    for (TZC_HW_IO_LINK* links : {record->inputLinks, record->perPrimInputLinks,
                                  record->outputLinks, record->perPrimOutputLinks}) {
        for (TZC_HW_IO_LINK& link : std::span(links, TZC_HW_IO_LINK_COUNT)) link.slot = kUnassigned;
    }
}

ztSTATUS tzcLinkHwShaders(const TZC_HW_LINK_REQUEST* request, TZC_HW_STAGE_RECORD* records,
                          uint32_t linkFlags) {
    if (!request || !records) return ztSTATUS_INVALID_ARGUMENT;
    const StageRecords all(records, TZC_HW_STAGE_COUNT);
    const TZC_ERR err = link(request, all, linkFlags != 0);
    if (err) {
        for (TZC_HW_STAGE_RECORD& record : all) tzcLNK_ClearHwStageRecord(&record);
    }
    return tzcERR_ErrToStatus(err);
}
