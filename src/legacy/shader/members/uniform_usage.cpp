// Which uniforms the code and the load-time expressions read, and how much of each array.
#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "tzc/legacy/link.h"

using namespace tzc;

namespace {

void mark(const ztSHADER* shader, ztUNIFORM* uniform, uint32_t marks) {
    uniform->flags |= marks;
    ztUNIFORM* parent = uniformsOf(shader).at(uniform->parent);
    if (parent && uniform->flags & ztUNIFORM_FLAG_TEXTURE_LAYER)
        parent->flags |= marks & sl::kUsedAnywhere;
}

ztUNIFORM* addressOf(const ztSHADER* shader, const ztUNIFORM_BLOCK* block) {
    return block ? sl::uniformByNumber(shader, block->uniformIndex) : nullptr;
}

bool isMatrix(uint32_t type) {
    return (type >= ztTYPE_FLOAT_2X2 && type <= ztTYPE_FLOAT_4X4) ||
           (type >= ztTYPE_FLOAT_2X3 && type <= ztTYPE_FLOAT_4X3);
}

// An array may be cut behind the last element that is read. An index can reach any of them, and
// matrices and arrays of arrays are kept whole. The size only grows, also from one update to the
// next.
void widenUsedSize(ztUNIFORM* uniform, uint32_t row, bool isIndexed) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    const uint32_t length = uniform->arrayLength;
    const bool isWhole = isMatrix(type.type) || uniform->arrayDimCount > 1;
    if (!isWhole && !(uniform->flags & ztUNIFORM_FLAG_ARRAY)) return;
    const uint32_t reached = row / std::max(type.rows, 1u) + 1;
    if (isWhole || isIndexed || uniform->flags & ztUNIFORM_FLAG_READ_INDEXED || reached > length)
        uniform->usedArraySize = length;
    else
        uniform->usedArraySize = std::max(uniform->usedArraySize, reached);
}

// The last leaf that an index into the uniform can reach. Both searches give the uniform itself for
// what has no leaves, such as the address of a block.
int32_t lastLeafOf(const ztSHADER* shader, int32_t position) {
    int32_t last = position;  // or -1 afterwards, where there are no leaves
    (void)ztSHADER_GetUniformIndexingRange(shader, position, /*row=*/0, &last, nullptr, nullptr);
    return std::max(position, last);
}

// The leaf so many registers behind the start of the uniform. `row` becomes the row in that leaf.
int32_t leafAt(const ztSHADER* shader, int32_t position, int32_t& row) {
    int32_t leaf = position;
    (void)ztSHADER_GetUniformIndexingRange(shader, position, row, nullptr, &leaf, &row);
    return std::max(position, leaf);
}

// A GET_SAMPLER_IDX may have the index of its sampler as a second source.
bool hasIndexBeside(const ztSL_INSTRUCTION& inst) {
    const sl::Source index = sl::sourceOf(inst, 1);
    return inst.opcode == ztSL_GET_SAMPLER_IDX && index.kind != ztSL_KIND_NONE &&
           !index.isConstant();
}

void markUniformSource(const ztSHADER* shader, const sl::Source& source, bool isIndexed,
                       uint32_t marks) {
    const int32_t first = sl::uniformPosition(shader, source.number());
    if (first == -1) return;
    // The leaves of an array of structs are its plain members, a uniform each. A source names one
    // of them, but may read others behind it:
    //
    //     an index           any up to the last
    //     a constant offset  one row of one leaf. It counts registers from the leaf that is named,
    //                        so those in between are used too, and must keep all of theirs
    int32_t last = first;
    int32_t row = source.offset();
    if (isIndexed)
        last = lastLeafOf(shader, first);
    else if (source.offset() >= sl::registerCountOf(shader->uniforms[first]))
        last = leafAt(shader, first, row);

    for (int32_t position = first; position <= last; ++position) {
        ztUNIFORM* uniform = shader->uniforms[position];
        if (!uniform || sl::isStruct(uniform)) continue;
        mark(shader, uniform, marks);
        widenUsedSize(uniform, row, isIndexed || position < last);
        if (sl::standsForStorageBlock(uniform)) continue;
        if (ztUNIFORM* address = addressOf(shader, uniformBlocksOf(shader).at(uniform->blockIndex)))
            address->flags |= marks & sl::kUsedAnywhere;
    }
}

}  // namespace

void ztSHADER_MarkInstructionUniformUsage(ztSHADER* shader, const ztSL_INSTRUCTION* inst,
                                          uint32_t isLoadTime, uint32_t followsGather) {
    for (const uint32_t which : {0, 1}) {
        const sl::Source source = sl::sourceOf(*inst, which);
        uint32_t marks = isLoadTime ? ztUNIFORM_FLAG_USED_IN_LTC : ztUNIFORM_FLAG_USED_IN_SHADER;
        if (which == 0 && followsGather && sl::hasFlag(*inst, sl::kTextureLoad))
            marks |= ztUNIFORM_FLAG_GATHERED;
        const bool isIndexed = source.isIndexed() || (which == 0 && hasIndexBeside(*inst));
        if (source.isUniform()) markUniformSource(shader, source, isIndexed, marks);
        // With an index the number comes from a GET_SAMPLER_IDX, which names the uniform.
        if (source.kind != ztSL_KIND_SAMPLER || source.isIndexed()) continue;
        if (ztUNIFORM* sampler = ztSHADER_FindSamplerUniformByIndex(shader, source.samplerNumber(),
                                                                    /*element=*/nullptr))
            mark(shader, sampler, marks);
    }
}

ztSTATUS ztSHADER_UpdateUniformUsage(ztSHADER* shader, uint32_t linkFlags) {
    // The interface of a validated program is settled, so the uniforms that the application sets
    // stay marked. These are the ones without any of these flags. But what has moved to the default
    // block must get no registers besides.
    constexpr uint32_t kIsSetByOthers = ztUNIFORM_FLAG_COMPILER_MADE | ztUNIFORM_FLAG_INITIALIZED |
                                        ztUNIFORM_FLAG_LOAD_TIME_CONSTANT |
                                        ztUNIFORM_FLAG_IN_DEFAULT_BLOCK;
    const auto clear = [&](ztUNIFORM* uniform) {
        if (uniform->flags & kIsSetByOthers || !(linkFlags & ztLINK_VALIDATED))
            uniform->flags &= ~sl::kUsedAnywhere;
    };
    // No instruction here reads the address of the constants' block: the code generator does.
    for (const ztUNIFORM_BLOCK* block : uniformBlocksOf(shader)) {
        ztUNIFORM* address = addressOf(shader, block);
        if (address && block->index != shader->constantUboIndex) clear(address);
    }
    // Nor does one name a counter any more: loadCounter() in builtins/link/prelink.cpp has marked
    // it and reads it through the address of its buffer.
    for (ztUNIFORM* uniform : uniformsOf(shader))
        if (sl::typeInfoOf(uniform).category != ztCATEGORY_ATOMIC &&
            uniform->category != ztUNIFORM_BLOCK_ADDRESS)
            clear(uniform);

    bool followsGather = false;
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader)) {
        ztSHADER_MarkInstructionUniformUsage(shader, &inst, /*isLoadTime=*/false, followsGather);
        followsGather = inst.opcode == ztSL_TEXGATHER;
    }
    for (const ztSL_INSTRUCTION& inst : ltcExpressionsOf(shader))
        ztSHADER_MarkInstructionUniformUsage(shader, &inst, /*isLoadTime=*/true,
                                             /*followsGather=*/false);
    return ztSTATUS_OK;
}
