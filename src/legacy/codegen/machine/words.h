// Machine instructions as the legacy generator builds them: in their four words, field by field.
// The value of an immediate lies where a register has its swizzle and modifiers, so every edit of a
// source goes through here.
#pragma once

#include <initializer_list>

#include "codegen/mcode/fields.h"
#include "legacy/shader/operand.h"

// A constant before it becomes an immediate or gets a register.
struct ztCG_VALUE {
    uint32_t format;  // ztSL_FORMAT
    uint32_t bits;
};

// The McDataType of a format, as far as three bits hold it.
uint32_t _ztCG_TypeOfFormat(uint32_t format);
inline void _ztCG_SetInstType(TZC_MC_INST& inst, uint32_t type) {
    mcEncodeType(MC_CAT_ALU, type, &inst);
}

inline void _ztCG_SetSource(TZC_MC_INST& inst, uint32_t slot, const TZC_MC_SRC& source) {
    _tzcMC_EncodeSrcToSlot(/*codec=*/nullptr, &source, /*visionForm=*/0, slot, &inst);
}
inline uint32_t _ztCG_GetSourceType(const TZC_MC_INST& inst, uint32_t slot) {
    return mcGet(inst, kMcSlots[slot].type);
}
inline bool _ztCG_IsImmediateSource(const TZC_MC_INST& inst, uint32_t slot) {
    return _ztCG_GetSourceType(inst, slot) == MC_SRC_IMMEDIATE;
}

bool _ztCG_FitsImmediate(ztCG_VALUE value);
void _ztCG_SetImmediateSource(TZC_MC_INST& inst, uint32_t slot, ztCG_VALUE value);
// False for a register.
bool _ztCG_GetImmediateSource(const TZC_MC_INST& inst, uint32_t slot, ztCG_VALUE* value);
ztCG_VALUE _ztCG_AbsImmediateValue(ztCG_VALUE value);
ztCG_VALUE _ztCG_NegImmediateValue(ztCG_VALUE value);

// The absolute value of what the slot gives now, and its negation.
void _ztCG_SetSourceAbs(TZC_MC_INST& inst, uint32_t slot);
void _ztCG_SetSourceNeg(TZC_MC_INST& inst, uint32_t slot);

constexpr uint32_t _ztCG_ReplicateSelector(uint32_t swizzle, uint32_t position) {
    return tzc::sl::replicate(tzc::sl::componentAt(swizzle, position));
}
// Positions x y or z w, twice.
constexpr uint32_t _ztCG_ReplicateHalf(uint32_t swizzle, uint32_t half) {
    return (swizzle >> 4 * half & 0xf) * 0x11;
}

namespace tzc::cg {

enum Channel : uint32_t {
    X,
    Y,
    Z,
    W
};

constexpr uint32_t swizzleOf(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return x | y << 2 | z << 4 | w << 6;
}

inline TZC_MC_SRC registerSource(uint32_t type, uint32_t reg, uint32_t swizzle) {
    TZC_MC_SRC source{};
    source.type = type;
    source.reg = reg;
    source.swizzle = swizzle;
    return source;
}
inline TZC_MC_SRC tempSource(uint32_t reg, uint32_t swizzle = kMcSwizzleXyzw) {
    return registerSource(MC_SRC_TEMP, reg, swizzle);
}

inline uint32_t opcodeOf(const TZC_MC_INST& inst) {
    return mcGetOpcode(&inst);
}
inline uint32_t typeOf(const TZC_MC_INST& inst) {
    return mcGet(inst, mcField::kTypeBit0) | mcGet(inst, mcField::kTypeBits12) << 1;
}

inline uint32_t maskOf(const TZC_MC_INST& inst) {
    return mcGet(inst, mcField::kWriteMask);
}
inline uint32_t threadOf(const TZC_MC_INST& inst) {
    return mcGet(inst, mcField::kThreadLow) | mcGet(inst, mcField::kThreadHigh) << 1;
}
inline void setThread(TZC_MC_INST& inst, uint32_t thread) {
    mcSet(inst, mcField::kThreadLow, thread);
    mcSet(inst, mcField::kThreadHigh, thread >> 1);
}

inline TZC_MC_INST instruction(uint32_t opcode, uint32_t type = MC_TYPE_F32) {
    TZC_MC_INST inst{};
    mcSetOpcode(opcode, &inst);
    _ztCG_SetInstType(inst, type);
    return inst;
}
// One that helps `served`, in the same dual-16 threads.
inline TZC_MC_INST helper(const TZC_MC_INST& served, uint32_t opcode, uint32_t type = MC_TYPE_F32) {
    TZC_MC_INST inst = instruction(opcode, type);
    setThread(inst, threadOf(served));
    return inst;
}

// A whole new destination, neither indexed nor of high precision.
void setDest(TZC_MC_INST& inst, uint32_t reg, uint32_t mask);
// Copies the saturation too.
void copyDest(TZC_MC_INST& inst, const TZC_MC_INST& from);
// Reads the written channels in their places.
TZC_MC_SRC readDest(const TZC_MC_INST& inst);

inline bool hasSource(const TZC_MC_INST& inst, uint32_t slot) {
    return mcGet(inst, kMcSlots[slot].valid);
}
inline bool reads(const TZC_MC_INST& inst, uint32_t slot, uint32_t type) {
    return hasSource(inst, slot) && _ztCG_GetSourceType(inst, slot) == type;
}
inline bool readsRegister(const TZC_MC_INST& inst, uint32_t slot) {
    return hasSource(inst, slot) && !_ztCG_IsImmediateSource(inst, slot);
}
TZC_MC_SRC sourceIn(const TZC_MC_INST& inst, uint32_t slot);
// An immediate is the same at all positions.
inline uint32_t swizzleIn(const TZC_MC_INST& inst, uint32_t slot) {
    return readsRegister(inst, slot) ? mcGet(inst, kMcSlots[slot].swizzle) : 0;
}
inline void setSwizzle(TZC_MC_INST& inst, uint32_t slot, uint32_t swizzle) {
    if (readsRegister(inst, slot)) mcSet(inst, kMcSlots[slot].swizzle, swizzle);
}
// Reads what it reads now through another swizzle.
inline void reswizzle(TZC_MC_INST& inst, uint32_t slot, uint32_t outer) {
    setSwizzle(inst, slot, sl::composeSwizzles(swizzleIn(inst, slot), outer));
}
inline void replicate(TZC_MC_INST& inst, uint32_t slot, uint32_t position) {
    setSwizzle(inst, slot, _ztCG_ReplicateSelector(swizzleIn(inst, slot), position));
}
// Both name one register in the same way.
bool isSameRegister(const TZC_MC_SRC& a, const TZC_MC_SRC& b);
// Whether the source may lie in the register that `writer` writes.
bool mayReadDest(const TZC_MC_SRC& source, const TZC_MC_INST& writer);

bool isTextureRead(const TZC_MC_INST& inst);
// These give one result for all channels of an instruction.
constexpr bool isScalarOperation(uint32_t opcode) {
    return mcIsAny(opcode, MC_OP_RCP, MC_OP_RSQ, MC_OP_EXP, MC_OP_LOG, MC_OP_SQRT, MC_OP_SIN,
                   MC_OP_COS, MC_OP_DIV);
}
// The same results, `shift` channels further up in the register.
void shiftChannels(TZC_MC_INST& inst, uint32_t shift);

}  // namespace tzc::cg
