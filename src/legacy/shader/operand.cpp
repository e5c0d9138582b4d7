// Enables and swizzles, and the operands that read a record.
#include "legacy/shader/operand.h"

#include "legacy/shader/views.h"

using namespace tzc;

namespace {

// Converts between enables, with one bit per component, and swizzles, with two bits per position
// and x lowest, and builds sources from them. Target::read uses the enable conversion to read back
// what a target writes. The three record readers share readRecord, which takes format and
// precision from the record.
constexpr uint32_t kNoSuchPosition = 0xffff;

template <class Record>
sl::Source readRecord(uint32_t kind, uint32_t number, const Record* record) {
    return sl::makeSource(kind, number, ztSL_SWIZZLE_XYZW,
                          ztTYPE_GetFormat(sl::typeInfoOf(record).type), record->precision);
}

bool isEnable(uint32_t enable) {
    // Zero must not pass: bit_width(0) - 1 would wrap round, and countr_zero(0) is 32, past any
    // component.
    return enable != ztSL_ENABLE_NONE && enable <= ztSL_ENABLE_XYZW;
}

}  // namespace

uint32_t ztSL_ConvertSwizzle2Enable(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    uint32_t enable = 0;
    for (const uint32_t component : {x, y, z, w})
        if (component < 4) enable |= 1u << component;
    return enable;
}

uint32_t ztSL_ConvertEnable2Swizzle(uint32_t enable) {
    if (!isEnable(enable)) return ztSL_SWIZZLE_XYZW;
    uint32_t swizzle = 0;
    uint32_t component = std::bit_width(enable) - 1;
    // Goes down from w, so a gap takes the enabled component above it. For y and w (0b1010) it
    // starts at w and gives yyww.
    for (uint32_t position = 4; position--;) {
        if (enable >> position & 1) component = position;
        swizzle |= component << (2 * position);
    }
    return swizzle;
}

uint32_t ztSL_ConvertEnable2PackedSwizzle(uint32_t enable) {
    if (!isEnable(enable)) return ztSL_SWIZZLE_XYZW;
    uint32_t swizzle = 0;
    for (uint32_t position = 0; position < 4; ++position) {
        swizzle |= std::countr_zero(enable) << (2 * position);
        // The last bit stays, so that it repeats and enable never becomes 0. For 0b1010 this gives
        // ywww.
        if (!std::has_single_bit(enable)) enable &= enable - 1;
    }
    return swizzle;
}

uint32_t ztSL_EnableComponentCount(uint32_t enable) {
    return std::popcount(enable & ztSL_ENABLE_XYZW);
}

uint32_t ztSL_GetSwizzleComponent(uint32_t position, const ztSL_SOURCE* source) {
    return position < 4 ? sl::componentAt(source->swizzle, position) : kNoSuchPosition;
}

uint32_t ztSL_SetSwizzleComponent(uint32_t position, uint32_t component,
                                  const ztSL_SOURCE* source) {
    if (position >= 4) return kNoSuchPosition;
    return (source->swizzle & ~(3u << (2 * position))) | (component & 3) << (2 * position);
}

void ztSL_ClearInstruction(ztSL_INSTRUCTION* inst) {
    *inst = {};
}

namespace tzc::sl {

Source Target::read() const {
    Source source =
        makeSource(ztSL_KIND_TEMP, index, ztSL_ConvertEnable2Swizzle(enable), format, precision);
    // The index register field holds the upper part of a constant offset when there is no index
    // mode, so both are copied together.
    source.indexMode = indexMode;
    source.indexReg = indexReg;
    source.packedCount = packedCount;
    return source;
}

Source read(const ztATTRIBUTE* attribute) {
    return readRecord(ztSL_KIND_ATTRIBUTE, attribute->index, attribute);
}
Source read(const ztUNIFORM* uniform) {
    return readRecord(ztSL_KIND_UNIFORM, uniform->index, uniform);
}
Source read(const ztOUTPUT* output) {
    return readRecord(ztSL_KIND_TEMP, output->tempIndex, output);
}

}  // namespace tzc::sl
