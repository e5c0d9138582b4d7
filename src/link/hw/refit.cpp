// Changes in the code of a stage that was compiled before anybody knew its neighbours. For stages
// that were linked as one program nothing is left to change.
#include "codegen/mcode/fields.h"
#include "link/hw/link.h"
#include "support/try.h"

using namespace tzc;

namespace {

std::span<TZC_MC_INST> codeOf(const Sep& sep) {
    return {sep.machineCode, sep.instCount};
}

// A STORE_ATTR names the slot in its source 1.
TZC_ERR moveStore(const TZC_MC_CODEC& codec, const uint8_t* newSlots, TZC_MC_INST& inst) {
    TZC_MC_DECODED_INST store;
    if (!tzcMC_DecodeInst(&codec, &inst, &store)) return TZC_ERR_INVALID_DATA;
    TZC_MC_SRC& slot = store.sources[1];
    if (slot.type != MC_SRC_IMMEDIATE || slot.value >= kMaxIoIndices) return TZC_ERR_INVALID_DATA;
    slot.value = newSlots[slot.value];
    return tzcMC_EncodeInst(&codec, &store, &inst) ? TZC_OK : TZC_ERR_INVALID_DATA;
}

}  // namespace

void tzc::loadFrom(uint32_t producer, Sep& geometry) {
    constexpr uint32_t kVertexBuffer = 0, kEvaluationBuffer = 2;
    const uint32_t buffer = producer == TZC_SEP_STAGE_DS ? kEvaluationBuffer : kVertexBuffer;
    for (TZC_MC_INST& inst : codeOf(geometry)) {
        if (mcGetOpcode(&inst) == MC_OP_LOAD_ATTR) mcSet(inst, mcField::kStage, buffer);
    }
}

TZC_ERR tzc::moveStoredOutputs(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record) {
    TZC_IO_MAPPING_TABLE& outputs = record.sep->outputMapping.perVertex;
    uint8_t newSlots[kMaxIoIndices] = {};
    bool moves = false;
    for (const uint32_t index : usedIndicesOf(outputs)) {
        TZC_IO_REG_MAPPING& entry = outputs.ioRegMappings[index];
        if (!entry.inMemory) continue;
        const uint32_t from = slotOf(entry), to = record.outputLinks[index].slot;
        if (from >= kMaxIoIndices) return TZC_ERR_INVALID_DATA;
        newSlots[from] = to;
        moves |= from != to;
        for (TZC_IO_CHANNEL_MAPPING& channel : entry.ioChannelMapping) {
            // In memory this counts components, of which a slot has four.
            if (channel.flags & TZC_IO_CHANNEL_USED) channel.hwRegNo += 4 * (to - from);
        }
    }
    if (!moves) return TZC_OK;
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps, /*dual16=*/false, 0);
    TZC_ERR err = TZC_OK;
    for (TZC_MC_INST& inst : codeOf(*record.sep)) {
        if (!err && mcGetOpcode(&inst) == MC_OP_STORE_ATTR) err = moveStore(codec, newSlots, inst);
    }
    tzcMC_EndCodec(&codec);
    return err;
}
