// The slots between two stages. The consumer's registers set their order, because the hardware
// fills these one after the other; a value in memory has the slot that the code's address says.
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
    // Fragments need them in the order of their registers; the code that stores them follows.
    bool movesOutputs = false;
    uint32_t slotCount = 0;

    // `entry` is the side that may live in memory.
    void giveSlot(uint32_t index, const TZC_IO_REG_MAPPING& entry, uint16_t flags = 0) {
        const bool isFixed = entry.inMemory && !movesOutputs;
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

    // Behind the slots of the varyings only the point size may have one, since it is no varying.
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

// The chip hands on the bits. Stages that were compiled together have had their types compared, and
// may have integers packed beside floats.
void warnOfOtherNumbers(const Passage& passage, uint32_t index) {
    if (clientOf(passage.producer) != TZC_SEP_CLIENT_VK ||
        !hintOf(passage.producer, TZC_HINT_isSeparateProgram))
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INTERFACE_MISMATCH),
                         "of the %s stage and the one behind it, one has integers at location %u "
                         "and the other floats",
                         stageName(passage.producer), index);
}

TZC_ERR tzcLNK_LinkHwIoSlot(Passage& passage, uint32_t index) {
    if (!isUsed(passage.outputs, index)) return refuseUnwritten(passage, index);
    const TZC_IO_REG_MAPPING& output = passage.outputs.ioRegMappings[index];
    const TZC_IO_REG_MAPPING& input = passage.inputs.ioRegMappings[index];
    uint32_t differences = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const TZC_IO_CHANNEL_MAPPING &read = input.ioChannelMapping[channel],
                                     &written = output.ioChannelMapping[channel];
        if (read.ioUsage == TZC_IO_USAGE_GENERIC &&
            read.flags & written.flags & TZC_IO_CHANNEL_USED)
            differences |= read.flags ^ written.flags;
        if (isOfDistances(passage, index) ||
            isChannelUsed(input, channel) == isChannelUsed(output, channel))
            continue;
        if (isChannelUsed(input, channel)) return refuseUnwritten(passage, index);
        // Feedback, or a control stage itself, may be what reads it.
        if (output.ioChannelMapping[channel].flags & TZC_IO_CHANNEL_STREAM_OUT ||
            stageOf(passage.producer) == TZC_SEP_STAGE_HS)
            continue;
        if (ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN_VERBOSE])
            ztoOS_Print("!!!Shader has redundant components, can be optimized!!!");
    }
    if (differences & TZC_IO_CHANNEL_INTEGER) warnOfOtherNumbers(passage, index);
    passage.giveSlot(index, input);
    // Stages that were compiled apart may keep it in different places.
    if (output.inMemory && input.inMemory && slotOf(output) != slotOf(input)) {
        return TZC_REFUSE(TZC_ERR_INTERFACE_MISMATCH,
                          "the %s stage and the one behind it keep one of their varyings in "
                          "different places",
                          stageName(passage.producer));
    }
    linkChannels(input, &passage.outputLinks[index]);
    linkChannels(input, &passage.inputLinks[index]);
    return TZC_OK;
}

// The position has slot 0, and the point size comes last. In between the slots follow the fragment
// stage's registers, and each of its inputs is one of these:
//
//     a varying, the layer, a written primitive id    gets the slot of the output
//     the point coordinate, any other primitive id    takes a slot, which the rasterizer fills
//     a layer or distances that nobody writes         takes a slot, though it gets no value
//     the position, the face, what tells of samples   takes none
TZC_ERR linkToFragments(Passage& passage) {
    uint32_t position = kUnassigned, pointSize = kUnassigned;
    TZC_TRY(passage.linkMain(TZC_IO_USAGE_POSITION, &position));
    TZC_TRY(passage.linkMain(TZC_IO_USAGE_PSIZE, &pointSize));
    if (position != kUnassigned) passage.outputLinks[position].slot = 0;
    passage.slotCount = 1;
    constexpr TZC_IO_USAGE kLayer = TZC_IO_USAGE_RENDERTARGETARRAYINDEX;
    const bool hasLayer = hasUsage(passage.outputs, kLayer);

    for (uint32_t index : tzcLNK_SortIoByRegister(passage.inputs)) {
        const TZC_IO_USAGE usage = usageAmong(
            passage.inputs, index,
            {TZC_IO_USAGE_POSITION, TZC_IO_USAGE_ISFRONTFACE, TZC_IO_USAGE_SAMPLEINDEX,
             TZC_IO_USAGE_SAMPLEMASK, TZC_IO_USAGE_SAMPLEPOS, TZC_IO_USAGE_HELPERPIXEL,
             TZC_IO_USAGE_POINTCOORD, TZC_IO_USAGE_PRIMITIVEID, TZC_IO_USAGE_SAMPLEDEPTH});
        // Nothing depends on what comes in these, but the hardware fills their registers too.
        const bool isUnwrittenLayer = !hasLayer && carries(passage.inputs, index, kLayer);
        if (usage == TZC_IO_USAGE_GENERIC &&
            (isUnwrittenLayer || isUnwrittenDistance(passage, index))) {
            ++passage.slotCount;
            continue;
        }
        if (usage == TZC_IO_USAGE_GENERIC ||
            (usage == TZC_IO_USAGE_PRIMITIVEID && hasUsage(passage.outputs, usage))) {
            TZC_TRY(tzcLNK_LinkHwIoSlot(passage, index));
            continue;
        }
        TZC_TRY(checkSoleUsage(passage.inputs.ioRegMappings[index], usage));
        passage.slotCount += usage == TZC_IO_USAGE_POINTCOORD || usage == TZC_IO_USAGE_PRIMITIVEID;
    }
    if (pointSize != kUnassigned) {
        passage.giveSlot(pointSize, passage.outputs.ioRegMappings[pointSize]);
    }
    // Only a fragment stage that reads the layer hands it on.
    return hasLayer && !hasUsage(passage.inputs, kLayer) ? TZC_ERR_INTERFACE_MISMATCH : TZC_OK;
}

TZC_ERR linkToPrimitives(Passage& passage) {
    for (uint32_t index : tzcLNK_SortIoByRegister(passage.inputs)) {
        const TZC_IO_USAGE usage =
            usageAmong(passage.inputs, index, {TZC_IO_USAGE_POSITION, TZC_IO_USAGE_PSIZE});
        const bool isUnwritten = usage != TZC_IO_USAGE_GENERIC && !hasUsage(passage.outputs, usage);
        // A stage need not write what the next one reads of position and point size.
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

TZC_ERR linkPair(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& producer,
                 TZC_HW_STAGE_RECORD& consumer) {
    const uint32_t stage = stageOf(*consumer.sep);
    Passage vertices = vertexPassage(producer, consumer);
    vertices.movesOutputs = stage == TZC_SEP_STAGE_PS;
    TZC_TRY(stage == TZC_SEP_STAGE_PS ? linkToFragments(vertices) : linkToPrimitives(vertices));
    // Outputs that no input has given a slot come behind the others.
    if (ztHW_HasFeature(&caps, TZC_HW_STREAM_OUT)) vertices.linkCapturedOutputs();
    vertices.linkStoredOutputs();
    // Slot 0 is the position's. Then the last one lies beyond those that the chip has for varyings.
    if (vertices.movesOutputs && vertices.slotCount > caps.maxVaryingSlot + 1)
        vertices.putPointSizeLast();
    producer.outputSlotCount = vertices.slotCount;
    if (stage == TZC_SEP_STAGE_GS) loadFrom(stageOf(*producer.sep), *consumer.sep);
    if (vertices.movesOutputs) TZC_TRY(moveStoredOutputs(caps, producer));

    Passage patches = {*producer.sep, producer.sep->outputMapping.perPrim,
                       consumer.sep->inputMapping.perPrim, producer.perPrimOutputLinks,
                       consumer.perPrimInputLinks};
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

// Ids and the like have their register as their slot; the others are counted.
void linkFirstInputs(TZC_HW_STAGE_RECORD& record) {
    const TZC_IO_MAPPING_TABLE& inputs = record.sep->inputMapping.perVertex;
    uint32_t next = 0;
    for (uint32_t index : tzcLNK_SortIoByRegister(inputs)) {
        TZC_HW_IO_LINK& link = record.inputLinks[index];
        linkChannels(inputs.ioRegMappings[index], &link);
        const TZC_IO_CHANNEL_MAPPING& first = firstChannelOf(inputs.ioRegMappings[index]);
        const bool isSupplied = (first.ioUsage >= TZC_IO_USAGE_VERTEXID &&
                                 first.ioUsage <= TZC_IO_USAGE_THREADIDINGROUPFLATTENED) ||
                                (first.ioUsage >= TZC_IO_USAGE_SAMPLEMASK &&
                                 first.ioUsage <= TZC_IO_USAGE_INSTANCINGID);
        if (isSupplied && first.hwRegNo == TZC_HW_REG_SPECIAL) continue;
        link.slot = isSupplied ? first.hwRegNo : next++;
        record.vsAttributeCount = std::max(record.vsAttributeCount, link.slot + 1);
    }
}

// No stage reads them, but a vertex in memory must still be as large as what the code stores.
void linkLastOutputs(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record) {
    Passage vertices = vertexPassage(record, record);
    if (ztHW_HasFeature(&caps, TZC_HW_STREAM_OUT)) vertices.linkCapturedOutputs();
    if (vertices.outputs.ioMemAccessed != 1) return;
    vertices.linkStoredOutputs();
    record.outputSlotCount = vertices.slotCount;
}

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
    const StageRecords all(records, TZC_HW_STAGE_COUNT);
    const TZC_ERR err = link(request, all, linkFlags != 0);
    if (err) {
        for (TZC_HW_STAGE_RECORD& record : all) tzcLNK_ClearHwStageRecord(&record);
    }
    return tzcERR_ErrToStatus(err);
}
