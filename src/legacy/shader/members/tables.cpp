/*
 * Keeps the values of constant arrays in a shader's constant memory, and reads known values back
 * one register at a time. sl::addTable() adds a uniform, notes the present end of that memory as
 * its offset and then appends the values there. sl::readConstant() chooses by that offset: a
 * normal uniform with one from 0 up is read through readFromMemory(), anything else from the
 * initializer in its own record.
 */
#include "legacy/shader/members/tables.h"

#include "legacy/shader/memory.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

// In memory the components of an element lie close together, and may be narrow or have two words.
// One register has the low words of 64-bit integers, and the next their high words:
//
//     memory    low0 high0 low1 high1        registers    low0 low1, high0 high1
ztSTATUS readFromMemory(const ztSHADER* shader, const ztUNIFORM* uniform, uint32_t reg,
                        uint32_t* words) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    uint32_t format = ztTYPE_GetFormat(uniform->type);
    const uint32_t stored = sl::dataFormatOf(uniform) & ztUNIFORM_FORMAT_MASK;
    // The type alone would say four bytes. Integers that are stored with 8 or 16 bits take their
    // width from the data format.
    if ((format == ztSL_INT || format == ztSL_UINT) && stored >= ztSL_INT8 && stored <= ztSL_UINT16)
        format = stored;
    if (format == ztSL_FLOAT16 || type.isPacked) return ztSTATUS_INVALID_DATA;
    const bool isByte = format == ztSL_INT8 || format == ztSL_UINT8 || format == ztSL_BOOL;
    const uint32_t width = isByte ? 1 : format == ztSL_INT16 || format == ztSL_UINT16 ? 2 : 4;
    const uint32_t parts = sl::isLong(format) ? 2 : 1;
    const uint32_t row = reg % type.rows, rowBytes = type.components * width;
    const uint64_t stride =
        uniform->elementStride > 0 ? uniform->elementStride : type.rows * rowBytes;
    const uint32_t word = row % parts;  // 1 for the high words
    // For a 64-bit type of two components and two rows at offset 0, register 3 is row 1 of element
    // 1: the stride is 16, `word` is 1, and the high words are read at 20 and 28.
    const uint64_t vector = uniform->offset + reg / type.rows * stride + (row - word) * rowBytes;
    const uint64_t start = vector + word * width;
    const uint32_t sign = width < 4 && sl::isSigned(format) ? 1u << (8 * width - 1) : 0;
    for (uint32_t component = 0; component < type.components; ++component) {
        const uint64_t at = start + component * width * parts;
        if (at + width > shader->constantMemorySize)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "the %s shader lacks the memory with the values of '%s', which "
                              "was not saved with it",
                              sl::stageName(shader), uniform->name);
        // Only `width` bytes are written, so for narrow values the rest of each word must be zero
        // on entry.
        std::memcpy(&words[component], static_cast<const char*>(shader->constantMemory) + at,
                    width);
        // Extends the sign of narrow values: the byte 0xFE becomes 0x7E, and less 0x80 that is -2.
        // With `sign` 0 nothing changes.
        words[component] = (words[component] ^ sign) - sign;
    }
    return ztSTATUS_OK;
}

}  // namespace

// A uniform's own initializer is too short for the values, so they lie in constant memory.
ztSTATUS sl::addTable(ztSHADER* shader, uint32_t type, uint32_t length, const uint32_t* values,
                      ztUNIFORM** out) {
    char name[64];
    uint32_t nameLength = 0;
    TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &nameLength, "#sh%d_ConstArray_%d", shader->type,
                               shader->constVectorUniformCount++));
    ztUNIFORM* uniform;
    TZC_TRY(ztSHADER_AddUniform(shader, name, type, length, ztPRECISION_HIGH, &uniform));
    uniform->flags |= ztUNIFORM_CONSTANT_VECTOR;
    // This must be read before the values are appended, which moves the end.
    uniform->offset = static_cast<int32_t>(shader->constantMemorySize);
    const uint32_t size = sl::typeInfoOf(uniform).components * sizeof(uint32_t);
    TZC_TRY(ztSHADER_AddConstantMemorySize(shader, length * size, values));
    return give(out, uniform);
}

ztSTATUS sl::readConstant(const ztSHADER* shader, const ztUNIFORM* uniform, uint32_t reg,
                          uint32_t* words) {
    if (uniform->offset >= 0 && uniform->category == ztUNIFORM_NORMAL)
        return readFromMemory(shader, uniform, reg, words);
    const uint32_t count = typeInfoOf(uniform).components, first = reg * count;
    // Words behind the end of the initializer are left as the caller had them.
    for (uint32_t i = 0; i < count && first + i < ztUNIFORM_INITIALIZER_WORDS; ++i)
        words[i] = uniform->initializer[first + i];
    return ztSTATUS_OK;
}
