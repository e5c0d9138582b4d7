// A store of bytes for drivers, who name what they put there by its offset. Data never moves, so an
// address stays good until the table goes.
#include "legacy/shader/memory.h"
#include "tzc/legacy/types.h"

using namespace tzc;

namespace {

ztSTATUS addBlock(const ztBLOCKTABLE* table, ztBLOCKTABLE_SLOT& slot) {
    // On failure the slot's freeBytes stays untouched, since TZC_TRY leaves before it is set.
    TZC_TRY(sl::allocate(table->blockSize, &slot.data));
    slot.freeBytes = table->blockSize;
    return ztSTATUS_OK;
}

// Counts the piece and the padding behind it as used, so that the next piece in the block begins
// aligned.
void take(const ztBLOCKTABLE* table, ztBLOCKTABLE_SLOT& slot, uint32_t length) {
    const uint64_t alignment = std::max(table->alignment, 1u);
    const uint64_t end = uint64_t{table->blockSize} - slot.freeBytes + length;
    // Rounds up to a multiple of the alignment: with an alignment of 16, an end at 20 gives (20 +
    // 15) / 16 * 16 = 32. In 64 bits the sum cannot wrap.
    const uint64_t used = (end + alignment - 1) / alignment * alignment;
    // Rounding may lead past the end of the block. Without the cap, a block of 100 bytes with 112
    // used would wrap to a huge freeBytes.
    slot.freeBytes = table->blockSize - std::min<uint64_t>(used, table->blockSize);
}

}  // namespace

ztSTATUS ztBLOCKTABLE_Init(ztBLOCKTABLE* table, uint32_t blockSize, uint32_t slotCount,
                           uint32_t alignment) {
    if (!table) return ztSTATUS_INVALID_ARGUMENT;
    *table = {blockSize, alignment, 0, nullptr};
    TZC_TRY(sl::resizeArray(table->blocks, table->blockCount, 0, std::max(slotCount, 1u)));
    const ztSTATUS status = addBlock(table, table->blocks[0]);
    if (failed(status))
        (void)ztBLOCKTABLE_Destory(table);
    else
        take(table, table->blocks[0], 1);  // offset 0 is never handed out
    return status;
}

ztSTATUS ztBLOCKTABLE_AddData(ztBLOCKTABLE* table, const void* bytes, uint32_t length,
                              uint32_t* offset) {
    if (!table || !table->blocks || length > table->blockSize) return ztSTATUS_INVALID_ARGUMENT;
    const auto isTooFull = [&](const ztBLOCKTABLE_SLOT& slot) {
        // A slot without data ends the search, and gets its block further down.
        return slot.data && slot.freeBytes < std::max(length, 1u);  // the offset lies in the block
    };
    uint32_t block = 0;
    while (block < table->blockCount && isTooFull(table->blocks[block])) ++block;
    // Doubles the slots. Only their array may move, while the blocks of data stay in place.
    if (block == table->blockCount)
        TZC_TRY(sl::resizeArray(table->blocks, table->blockCount, block, uint64_t{block} * 2));
    ztBLOCKTABLE_SLOT& slot = table->blocks[block];
    if (!slot.data) TZC_TRY(addBlock(table, slot));

    const uint32_t used = table->blockSize - slot.freeBytes;
    std::copy_n(static_cast<const uint8_t*>(bytes), length, slot.data + used);
    take(table, slot, length);
    // The third block of 1024 bytes with 48 used gives 1024 * 2 + 48 = 2096, which GetAddress
    // divides back into block 2 and byte 48.
    return sl::give(offset, table->blockSize * block + used);
}

ztSTATUS ztBLOCKTABLE_GetAddress(const ztBLOCKTABLE* table, uint32_t offset, void** address) {
    if (!table) return ztSTATUS_INVALID_ARGUMENT;
    const uint32_t block = table->blockSize ? offset / table->blockSize : 0;
    // Refuses slots that have no block yet, but not offsets in the unused part of a block.
    if (block >= table->blockCount || !table->blocks[block].data) return ztSTATUS_INVALID_ARGUMENT;
    return sl::give(address, table->blocks[block].data + (offset - block * table->blockSize));
}

ztSTATUS ztBLOCKTABLE_Destory(ztBLOCKTABLE* table) {
    if (!table) return ztSTATUS_OK;
    for (ztBLOCKTABLE_SLOT& slot : std::span(table->blocks, table->blockCount))
        sl::release(slot.data);
    sl::release(table->blocks);
    table->blockCount = 0;
    return ztSTATUS_OK;
}
