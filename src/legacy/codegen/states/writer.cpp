// Load-state commands, and the delta list beside them. A command starts at a multiple of 8 bytes
// and takes states at consecutive addresses; the list has a record for each command: the address,
// the number of values, these, and a mark at the end.
#include "legacy/codegen/states/states.h"
#include "link/states/values.h"

namespace {

constexpr uint32_t kCountShift = 16;
constexpr uint32_t kCountMask = 0x3ff;
constexpr uint32_t kAddressMask = 0xffff;
constexpr uint32_t kMostValues = 1020;  // of one command, though its count has room for 1023

ztSTATUS openBatch(ztCG_STATE_WRITER& writer, uint32_t address) {
    writer.stateOffset = (writer.stateOffset + 7) & ~7u;
    if (writer.stateCapacity < uint64_t{writer.stateOffset} + 8) return ztSTATUS_BUFFER_TOO_SMALL;
    writer.batchCount = 0;
    writer.batchAddress = address;
    writer.batchHeader = writer.stateBuffer ? &writer.stateBuffer[writer.stateOffset / 4] : nullptr;
    writer.deltaRecord = writer.deltaBuffer ? &writer.deltaBuffer[writer.deltaIndex] : nullptr;
    writer.stateOffset += 4;
    writer.deltaIndex += 3;
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztCG_AddState(ztCODEGEN* codegen, uint32_t address, uint32_t value) {
    ztCG_STATE_WRITER& writer = codegen->states;
    if (!writer.batchCount || writer.batchCount == kMostValues ||
        writer.batchAddress + writer.batchCount != address)
        TZC_TRY(openBatch(writer, address));
    if (writer.stateCapacity < uint64_t{writer.stateOffset} + 4) return ztSTATUS_BUFFER_TOO_SMALL;
    const uint32_t count = ++writer.batchCount;
    if (uint32_t* header = writer.batchHeader) {
        header[0] =
            tzc::kLoadStateCommand | count << kCountShift | (writer.batchAddress & kAddressMask);
        header[count] = value;
    }
    if (uint32_t* record = writer.deltaRecord) {
        record[0] = writer.batchAddress;
        record[1] = count;
        record[count + 1] = value;
        record[count + 2] = tzc::kEndOfDeltaRecord;
    }
    writer.stateOffset += 4;
    ++writer.deltaIndex;
    return ztSTATUS_OK;
}

void _ztCG_DumpUniformStates(const ztCODEGEN* codegen, std::span<const uint32_t> commands) {
    for (size_t at = 0, count; at < commands.size(); at += (count + 2) / 2 * 2) {
        count = commands[at] >> kCountShift & kCountMask;
        const uint32_t first = (commands[at] & kAddressMask) - codegen->constantBase;
        if (first >= 4 * codegen->constantCount) continue;
        for (uint32_t i = 0; i < count && at + 1 + i < commands.size(); ++i) {
            const uint32_t value = commands[at + 1 + i];
            ztoOS_Print("%s: c%u.%c = %f (0x%08X)", tzc::cg::stageNameOf(codegen), (first + i) / 4,
                        "xyzw"[(first + i) % 4], std::bit_cast<float>(value), value);
        }
    }
}
