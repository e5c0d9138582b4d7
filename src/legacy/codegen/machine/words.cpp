// Immediates, destinations and channels of machine instructions.
#include "legacy/codegen/machine/words.h"

#include <array>

#include "support/numeric.h"

using namespace tzc;
using namespace mcField;

namespace {

constexpr uint32_t kSignBit = 0x80000000;
constexpr int32_t kLargestImmediate = 0x7ffff;

bool _ztCG_FitsFloat20(uint32_t bits) {
    return tzcFloat20ToFloat32(tzcFloat32ToFloat20(bits)) == bits;
}

// Makes the value from the 20 bits of an integer; the codec has widened a float already.
ztCG_VALUE _ztCG_MakeImmediateValue(uint32_t format, uint32_t raw) {
    const bool isNegative = format == ztSL_INT && raw > kLargestImmediate;
    return {format, isNegative ? raw | ~uint32_t{kLargestImmediate} : raw};
}

ztCG_VALUE _ztCG_DecodeImmediate(uint32_t raw, uint32_t kind) {
    constexpr uint32_t kFormats[] = {
        ztSL_FLOAT,   // MC_IMM_FLOAT
        ztSL_INT,     // MC_IMM_SIGNED
        ztSL_UINT,    // MC_IMM_UNSIGNED
        ztSL_UINT16,  // MC_IMM_PACKED16, which this generator never makes
    };
    return _ztCG_MakeImmediateValue(kFormats[kind], raw);
}

// What was read at x is then read at y and so on, for a result that has moved in its register.
uint32_t shiftSwizzle(uint32_t swizzle, uint32_t shift) {
    while (shift--) swizzle = ((swizzle & 3) | swizzle << 2) & 0xff;
    return swizzle;
}

// A bit for each slot in which channel c of the result comes from position c alone.
uint32_t perChannelSlots(const TZC_MC_INST& inst) {
    const uint32_t opcode = cg::opcodeOf(inst);
    if (mcIsMemoryAccess(opcode) ||
        mcIsAny(opcode, MC_OP_DP2, MC_OP_DP3, MC_OP_DP4, MC_OP_NORM_DP2, MC_OP_NORM_DP3,
                MC_OP_NORM_DP4, MC_OP_IMG_ADDR, MC_OP_IMG_ADDR_3D, MC_OP_SWIZZLE))
        return 0;
    // Its last source has the field's offset in x and the width in y, for all channels.
    if (opcode == MC_OP_BIT_INSERT2) return 0b011;
    // These two conditions look at all channels of slot 0 for each channel of the result.
    return mcIsAny(mcGet(inst, kCondition), MC_COND_ANYMSB, MC_COND_ALLMSB) ? 0b110 : 0b111;
}

}  // namespace

uint32_t _ztCG_TypeOfFormat(uint32_t format) {
    static constexpr uint8_t kTypes[] = {
        // by ztSL_FORMAT
        MC_TYPE_F32, MC_TYPE_S32, MC_TYPE_S32,     MC_TYPE_U32,    MC_TYPE_S8,     MC_TYPE_U8,
        MC_TYPE_S16, MC_TYPE_U16, MC_TYPE_S64,     MC_TYPE_U64,    MC_TYPE_SNORM8, MC_TYPE_UNORM8,
        MC_TYPE_F16, MC_TYPE_F32, MC_TYPE_SNORM16, MC_TYPE_UNORM16};
    constexpr uint32_t kEncodedBits = 7;  // wider types stand for the integers of the same low bits
    return kTypes[format % std::size(kTypes)] & kEncodedBits;
}

// What fits does so with either sign, since a row may negate it: see _ztCG_SetSourceNeg().
bool _ztCG_FitsImmediate(ztCG_VALUE value) {
    const auto lies = [&](int32_t low, int32_t high) {
        return static_cast<int32_t>(value.bits) >= low && static_cast<int32_t>(value.bits) <= high;
    };
    switch (value.format) {
        case ztSL_FLOAT:
            return _ztCG_FitsFloat20(value.bits);
        case ztSL_INT:
            return lies(-kLargestImmediate, kLargestImmediate);
        case ztSL_UINT:
            return lies(0, kLargestImmediate);
        case ztSL_INT16:
            return lies(-INT16_MAX, INT16_MAX);
        case ztSL_UINT16:
            return lies(0, INT16_MAX);
        default:
            return false;
    }
}

// A ztSL_UINT16 goes in as a signed number, since what fits is below 0x8000. It is read back as
// ztSL_INT.
void _ztCG_SetImmediateSource(TZC_MC_INST& inst, uint32_t slot, ztCG_VALUE value) {
    TZC_MC_SRC source{};
    source.type = MC_SRC_IMMEDIATE;
    source.value = value.bits;
    source.immediateKind = value.format == ztSL_FLOAT ? MC_IMM_FLOAT
                           : value.format == ztSL_UINT || value.format == ztSL_UINT64
                               ? MC_IMM_UNSIGNED
                               : MC_IMM_SIGNED;
    _ztCG_SetSource(inst, slot, source);
}

bool _ztCG_GetImmediateSource(const TZC_MC_INST& inst, uint32_t slot, ztCG_VALUE* value) {
    if (!_ztCG_IsImmediateSource(inst, slot)) return false;
    const TZC_MC_SRC source = cg::sourceIn(inst, slot);
    *value = _ztCG_DecodeImmediate(source.value, source.immediateKind);
    return true;
}

ztCG_VALUE _ztCG_AbsImmediateValue(ztCG_VALUE value) {
    const bool hasSign = sl::isFloat(value.format) || sl::isSigned(value.format);
    return hasSign && value.bits & kSignBit ? _ztCG_NegImmediateValue(value) : value;
}

ztCG_VALUE _ztCG_NegImmediateValue(ztCG_VALUE value) {
    if (sl::isFloat(value.format)) return {value.format, value.bits ^ kSignBit};
    return {ztSL_INT, 0 - value.bits};
}

void _ztCG_SetSourceAbs(TZC_MC_INST& inst, uint32_t slot) {
    if (ztCG_VALUE value; _ztCG_GetImmediateSource(inst, slot, &value))
        return _ztCG_SetImmediateSource(inst, slot, _ztCG_AbsImmediateValue(value));
    mcSet(inst, kMcSlots[slot].absolute, 1);
    mcSet(inst, kMcSlots[slot].negate, 0);
}

void _ztCG_SetSourceNeg(TZC_MC_INST& inst, uint32_t slot) {
    if (ztCG_VALUE value; _ztCG_GetImmediateSource(inst, slot, &value))
        return _ztCG_SetImmediateSource(inst, slot, _ztCG_NegImmediateValue(value));
    mcSet(inst, kMcSlots[slot].negate, !mcGet(inst, kMcSlots[slot].negate));
}

namespace tzc::cg {

void setDest(TZC_MC_INST& inst, uint32_t reg, uint32_t mask) {
    mcSet(inst, kDestValid, 1);
    mcSet(inst, kDestRegLow, reg);
    mcSet(inst, kDestRelative, MC_REL_NONE);
    mcSet(inst, kDestHighPrecision, 0);
    mcSet(inst, kWriteMask, mask);
}

void copyDest(TZC_MC_INST& inst, const TZC_MC_INST& from) {
    for (const McField field :
         {kDestValid, kDestRegLow, kDestRelative, kDestHighPrecision, kWriteMask, kSaturate})
        mcSet(inst, field, mcGet(from, field));
}

TZC_MC_SRC readDest(const TZC_MC_INST& inst) {
    TZC_MC_SRC source =
        registerSource(mcGet(inst, kDestHighPrecision) ? MC_SRC_HIGH_TEMP : MC_SRC_TEMP,
                       mcGet(inst, kDestRegLow), ztSL_ConvertEnable2Swizzle(maskOf(inst)));
    source.relative = mcGet(inst, kDestRelative);
    return source;
}

TZC_MC_SRC sourceIn(const TZC_MC_INST& inst, uint32_t slot) {
    TZC_MC_SRC source{};
    _tzcMC_DecodeSrcFromSlot(/*decoded=*/nullptr, &inst, /*visionForm=*/0, slot, &source);
    return source;
}

bool isSameRegister(const TZC_MC_SRC& a, const TZC_MC_SRC& b) {
    return a.type == b.type && a.reg == b.reg && a.relative == b.relative;
}

bool mayReadDest(const TZC_MC_SRC& source, const TZC_MC_INST& writer) {
    if (source.type != MC_SRC_TEMP && source.type != MC_SRC_HIGH_TEMP) return false;
    return source.reg == mcGet(writer, kDestRegLow) || source.relative ||
           mcGet(writer, kDestRelative);
}

bool isTextureRead(const TZC_MC_INST& inst) {
    const uint32_t opcode = opcodeOf(inst);
    return mcIsAny(_tzcMC_GetCategory(/*codec=*/nullptr, opcode, mcGetSubOpcode(opcode, &inst),
                                      &inst, /*decoding=*/1),
                   MC_CAT_TEXTURE, MC_CAT_TEXTURE_EXT);
}

// A texture read fills its register, and so is never shifted.
void shiftChannels(TZC_MC_INST& inst, uint32_t shift) {
    if (!shift) return;
    mcSet(inst, kWriteMask, maskOf(inst) << shift);
    const uint32_t slots = perChannelSlots(inst);
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
        if (slots >> slot & 1) setSwizzle(inst, slot, shiftSwizzle(swizzleIn(inst, slot), shift));
}

}  // namespace tzc::cg
