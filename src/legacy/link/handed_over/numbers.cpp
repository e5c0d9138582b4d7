#include "legacy/link/handed_over/numbers.h"
#include "support/numeric.h"

namespace tzc::tree {

namespace {

using Inst = ztSL_INSTRUCTION;
using sl::Source;

// The atomic operations that depend on the kind of their numbers.
bool computesInMemory(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_ATOMADD:
        case ztSL_ATOMSUB:
        case ztSL_ATOMMIN:
        case ztSL_ATOMMAX:
            return true;
        default:
            return false;
    }
}

bool isShift(const Inst& inst) {
    return inst.opcode == ztSL_LSHIFT || inst.opcode == ztSL_RSHIFT || inst.opcode == ztSL_ROTATE;
}

constexpr uint32_t kMantissaBits = 23;  // of a float

// Whether it keeps too few bits for the exponent of a float, as code does that unpacks a colour. A
// longer number may hold a float in its other half.
bool keepsFewBits(const Inst& inst) {
    if (sl::isFloat(inst.target.format) || sl::isLong(inst.target.format)) return false;
    if (inst.opcode == ztSL_POPCOUNT || inst.opcode == ztSL_LEADZERO) return true;
    const Source first = sl::sourceOf(inst, 0), second = sl::sourceOf(inst, 1);
    if (inst.opcode == ztSL_RSHIFT)
        return second.isConstant() && second.bits() >= 32 - kMantissaBits && second.bits() < 32;
    const auto isSmall = [](const Source& mask) {
        return mask.isConstant() && mask.bits() && mask.bits() < 1u << kMantissaBits;
    };
    return inst.opcode == ztSL_AND_BITWISE && (isSmall(first) || isSmall(second));
}

// Whether integer arithmetic has a constant that reaches the exponent of a float, as code does that
// takes 0x5f3759df for a start of 1/sqrt(x). So the other numbers may be floats.
bool reachesExponent(const Inst& inst) {
    if (!sl::isArithmetic(inst) || sl::isFloat(inst.target.format)) return false;
    const auto isLarge = [](const Source& source) {
        return source.isConstant() && !sl::isFloat(source.format) &&
               source.bits() + (1u << kMantissaBits) >= 2u << kMantissaBits;
    };
    return isLarge(sl::sourceOf(inst, 0)) || isLarge(sl::sourceOf(inst, 1));
}

}  // namespace

bool takesAddress(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_LOAD:
        case ztSL_LOAD_L:
        case ztSL_STORE:
        case ztSL_STORE1:
        case ztSL_STORE_L:
            return true;
        default:
            return sl::hasFlag(inst, sl::kAtomic);
    }
}

bool takesOffset(const Inst& inst) {
    return inst.opcode == ztSL_LOAD || inst.opcode == ztSL_LOAD_L || inst.opcode == ztSL_STORE;
}

bool storesLowBits(const Inst& inst) {
    return takesAddress(inst) && sl::hasFlag(inst, sl::kWritesMemory) &&
           inst.target.format >= ztSL_INT8 && inst.target.format <= ztSL_UINT16;
}

bool isOfFloatsAlone(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_NORM:
        case ztSL_POW:
        case ztSL_RCP:
        case ztSL_RSQ:
        case ztSL_SQRT:
        case ztSL_EXP:
        case ztSL_LOG:
        case ztSL_FRAC:
        case ztSL_SIN:
        case ztSL_COS:
        case ztSL_TAN:
        case ztSL_ACOS:
        case ztSL_ASIN:
        case ztSL_ATAN:
        case ztSL_DSX:
        case ztSL_DSY:
        case ztSL_FWIDTH:
        case ztSL_FLOOR:
        case ztSL_CEIL:
        case ztSL_CROSS:
        case ztSL_STEP:
        case ztSL_SAT:
        case ztSL_MUL_Z:
            return true;
        default:
            return sl::isDotProduct(inst);
    }
}

bool isOfIntegersAlone(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_AND_BITWISE:
        case ztSL_OR_BITWISE:
        case ztSL_XOR_BITWISE:
        case ztSL_NOT_BITWISE:
        case ztSL_LEADZERO:
        case ztSL_POPCOUNT:
        case ztSL_BIT_REVERSAL:
        case ztSL_BYTE_REVERSAL:
        case ztSL_FINDLSB:
        case ztSL_FINDMSB:
        case ztSL_BITEXTRACT:
        case ztSL_BITINSERT:
        case ztSL_ADDSAT:
        case ztSL_SUBSAT:
        case ztSL_MULSAT:
        case ztSL_MULHI:
        case ztSL_UCARRY:
        case ztSL_GETEXP:
        case ztSL_GET_SAMPLER_LBS:
            return true;
        default:
            return isShift(inst);
    }
}

Numbers numbersOfFormat(uint32_t format) {
    return sl::isFloat(format) ? Numbers::kFloats : Numbers::kIntegers;
}

Numbers numbersOfType(const ztSHADER_TYPE_INFO& type) {
    if (type.category == ztCATEGORY_FLOAT) return Numbers::kFloats;
    const bool isInteger = type.category >= ztCATEGORY_INT && type.category <= ztCATEGORY_BOOL;
    return isInteger ? Numbers::kIntegers : Numbers::kAny;
}

Numbers numbersWanted(const Inst& inst, uint32_t which) {
    if (takesAddress(inst)) {
        if (!which || takesOffset(inst)) return Numbers::kIntegers;
        return computesInMemory(inst) || storesLowBits(inst) ? numbersOfFormat(inst.target.format)
                                                             : Numbers::kAny;
    }
    const bool takesNumber =
        isShift(inst) || sl::namesVertex(inst) || inst.opcode == ztSL_TEXFETCH_MS;
    if (inst.opcode == ztSL_I2F || (which && takesNumber)) return Numbers::kIntegers;
    if (inst.opcode == ztSL_F2I || isOfFloatsAlone(inst)) return Numbers::kFloats;
    if (reachesExponent(inst)) return Numbers::kAny;
    // Integers fetch a texel, and floats sample the texture: the coordinate's format says which.
    if (which && sl::hasFlag(inst, sl::kTextureLoad)) return numbersOfFormat(inst.source[1].format);
    if (compares(inst) && inst.target.condition >= ztSL_COND_NE &&
        inst.target.condition <= ztSL_COND_GE)
        return numbersOfFormat(inst.source[0].format);
    const Source told = sl::sourceOf(inst, 1);
    if (inst.opcode == ztSL_CONV && !which && told.isConstant())
        return numbersOfFormat(told.bits());
    if (inst.opcode == ztSL_ABS || inst.opcode == ztSL_NEG || inst.opcode == ztSL_SIGN)
        return numbersOfFormat(inst.target.format);
    const bool movesConstant = moves(inst, which) && inst.source[which].kind == ztSL_KIND_CONSTANT;
    return sl::isArithmetic(inst) || movesConstant ? numbersOfFormat(inst.target.format)
                                                   : Numbers::kAny;
}

// A format of floats may only mean that the builder was told none, and an address is read as an
// integer whatever it is: there the declaration says more. An offset may lead to another member of
// a structure, which the declaration does not tell of.
Numbers numbersHeld(const ztSHADER* shader, const Source& source, bool isAddress) {
    if (source.isConstant() && !source.longBits()) return Numbers::kAny;  // a zero is one of all
    // Kernels say so with as_float().
    if (source.isConstant() && sl::isFloat(source.format) && !sl::isLong(source.format) &&
        isSmallIntegerInFloat(source.bits()) && shader->type != ztSHADER_TYPE_CL)
        return Numbers::kIntegers;
    if (source.isTemp() || source.isConstant() || (!sl::isFloat(source.format) && !isAddress))
        return numbersOfFormat(source.format);
    const bool isDirect = !source.isIndexed() && !source.offset();
    if (source.isUniform()) {
        const ztUNIFORM* uniform = sl::uniformByNumber(shader, source.number());
        return isDirect || (uniform && uniform->parent == -1) ? numbersOf(uniform) : Numbers::kAny;
    }
    if (source.kind != ztSL_KIND_ATTRIBUTE || !isDirect ||
        shader->flags & ztSHADER_FLAG_FLOAT_ATTRIBUTES)
        return Numbers::kAny;
    return numbersOf(attributesOf(shader).at(source.number()));
}

Numbers numbersComputed(const ztSHADER* shader, const Inst& inst) {
    if (inst.opcode == ztSL_F2I || inst.opcode == ztSL_GET_SAMPLER_LBS) return Numbers::kIntegers;
    if (inst.opcode == ztSL_I2F || isOfFloatsAlone(inst)) return Numbers::kFloats;
    if (reachesExponent(inst)) return Numbers::kAny;
    // One that tests against zero may be the half of a select.
    const bool isTest = (inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP) &&
                        inst.target.condition && inst.target.condition < ztSL_COND_NZ;
    if (sl::isArithmetic(inst) || isTest) return numbersOfFormat(inst.target.format);
    if (keepsFewBits(inst)) return Numbers::kIntegers;
    const Source source = sl::sourceOf(inst, 0);
    if (!sl::hasFlag(inst, sl::kTextureLoad) || !source.isUniform()) return Numbers::kAny;
    return numbersOfTexel(inst, sl::uniformByNumber(shader, source.number()));
}

Numbers numbersOfTexel(const Inst& load, const ztUNIFORM* texture) {
    const bool isTexel = load.opcode != ztSL_TEXLODQ && texture && sl::isSampler(texture);
    return isTexel ? numbersOfFormat(ztTYPE_GetFormat(texture->type)) : Numbers::kAny;
}

// Its bits are never meant for a float. But a temp of that format may hold 1.0.
static bool movesBool(const ztSHADER* shader, const Inst& inst) {
    const Source source = sl::sourceOf(inst, 0);
    if (inst.opcode != ztSL_MOV || source.isConstant() || source.isTemp()) return false;
    const auto isBool = [](const auto* record) {
        return record && sl::typeInfoOf(record).category == ztCATEGORY_BOOL;
    };
    return source.format == ztSL_BOOL ||
           (source.kind == ztSL_KIND_ATTRIBUTE && isBool(attributesOf(shader).at(source.number())));
}

Numbers numbersWritten(const ztSHADER* shader, const Inst& inst) {
    if (movesBool(shader, inst)) return Numbers::kIntegers;
    if (inst.opcode != ztSL_MOV || inst.source[0].kind == ztSL_KIND_TEMP)
        return numbersComputed(shader, inst);
    const Numbers moved = numbersHeld(shader, sl::sourceOf(inst, 0), false);
    return moved == numbersOfFormat(inst.target.format) ? moved : Numbers::kAny;
}

}  // namespace tzc::tree
