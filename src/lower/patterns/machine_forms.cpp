// Set B on the way to the machine level: the chip's own form of each operation.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "nur/code/data_types.h"

namespace tzc {

using namespace notation;

namespace {

// clang-format off
constexpr TZC_PATTERN kCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(destIs<isFloat>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kFloat<1.0f>)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kInt<-1>)}},
};

constexpr TZC_PATTERN kSet[] = {
    // gl_HelperInvocation == true: the chip has a condition that tells.
    {{match(NUR_OP_SET, NUR_COND_EQ, o1, o2, o3).when(asksForHelperInvocation)},
     {emit(NUR_OP_SET, NUR_COND_HELPER, o1, o2, o3)}},
    // The chip's SET gives the 1 of the type that it compares, which need not be the destination's.
    {{match(NUR_OP_SET, o1, o2, o3)
          .when(destIs<isIntOrBool>, sourceIs<0, isFloat>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kInt<1>)}},
    {{match(NUR_OP_SET, o1, o2, o3).when(destIs<isFloat>, sourceIs<0, isIntOrBool>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kFloat<1.0f>)}},
};

bool truncates(const NUR_Operand* dest) {
    return dest->rounding == NUR_ROUND_NONE || dest->rounding == NUR_ROUND_RTZ;
}

// The second source of a CONV is the type that it converts from, that of an I2I the type that it
// converts to.
void nameSourceType(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    becomeNumber(inst->src[1], NUR_TYPE_INT, _tzcLOWER_GetConvTypeCode(componentOf(inst->src[0])));
}

void nameDestType(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    becomeNumber(inst->src[1], NUR_TYPE_INT,
                 _tzcLOWER_GetConvTypeCode(componentOf(inst->dest)) << kI2ITypeShift);
    clearModifiers(inst->dest);
}

// Float to integer, F2I cuts and F2IRND rounds; integer to float, I2F; between integers, I2I; else
// CONV.
constexpr TZC_PATTERN kConvert[] = {
    {{match(NUR_OP_CONVERT, o1, o2).when(isPlainCopy)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(destIs<isIntOrBool>, sourceIs<0, isFloat>, destIs<truncates>)},
     {emit(NUR_OP_F2I, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(destIs<isIntOrBool>, sourceIs<0, isFloat>)},
     {emit(NUR_OP_F2IRND, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(destIs<isFloat>, sourceIs<0, isIntOrBool>, unless<destIs<isSaturated>>)},
     {emit(NUR_OP_I2F, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isBetweenInts, chipHas<TZC_HW_IMMEDIATES>, changesWidthOrValue)},
     {emit(NUR_OP_I2I, kSame, o1(nameDestType), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isBetweenInts)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)},
     {emit(NUR_OP_CONV, kSame, o1(nameSourceType), o2)}},
};

// The chip takes |a| as a modifier of a source, so 0 + |a| gives it.
constexpr TZC_PATTERN kAbs[] = {
    {{match(NUR_OP_ABS, o1, o2).when(destIs<isFloat>)},
     {emit(NUR_OP_ADD, kSame, o1, kFloat<0.0f>, o2(addAbsModifier))}},
    {{match(NUR_OP_ABS, o1, o2).when(sourceIs<0, isUnsigned>)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
};

// A float NEG is encoded as a MOV that negates its source. An integer takes a subtraction.
constexpr TZC_PATTERN kNeg[] = {
    {{match(NUR_OP_NEG, o1, o2).when(destIs<isIntOrBool>)},
     {emit(NUR_OP_SUB, kSame, o1, kInt<0>, o2)}},
};

constexpr TZC_PATTERN kSumOfDerivatives[] = {
    {{match(NUR_OP_FWIDTH, o1, o2)},
     {emit(NUR_OP_DSX, t1, o2),
      emit(NUR_OP_DSY, t2, o2),
      emit(NUR_OP_ADD, o1, t1(addAbsModifier), t2(addAbsModifier))}},
};

// The subtraction is a sum with the negated source, and the negative of an immediate may not fit.
void moveToUniform(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    uint32_t word = operand->immediate;
    if (isPacked(operand) && isInt8(operand)) word = (word & 0xff) * 0x01010101;
    if (isPacked(operand) && isInt16(operand)) word = (word & 0xffff) * 0x00010001;
    const NUR_Operand before = *operand;
    const uint32_t wordType = isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
    check(context, setConstantUniform(context->shader, operand, wordType, {&word, 1}));
    operand->typeId = before.typeId;
    operand->modifier = before.modifier;
    operand->modifierOrder = before.modifierOrder;
}

constexpr TZC_PATTERN kSubSat[] = {
    {{match(NUR_OP_SUBSAT, o1, o2, o3).when(destIs<isIntOrBool>, sourceIs<1, isImmediate>)},
     {emit(NUR_OP_SUBSAT, o1, o2, o3(moveToUniform))}},
};

constexpr TZC_PATTERN kFma[] = {
    {{match(NUR_OP_FMA, o1, o2, o3, o4).when(unless<chipHas<TZC_HW_FMA>>)},
     {emit(NUR_OP_MUL, t1, o2, o3),
      emit(NUR_OP_ADD, o1, t1, o4)}},
};

constexpr TZC_PATTERN kSelect[] = {
    {{match(NUR_OP_CSELECT, o1, o2, o3, o4)},
     {emit(NUR_OP_SELECT, kSame, o1, o2, o3, o4)}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetL2MPatternsB(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_COMPARE:
            return kCompare;
        case NUR_OP_SET:
            return kSet;
        case NUR_OP_CONVERT:
            return kConvert;
        case NUR_OP_ABS:
            return kAbs;
        case NUR_OP_NEG:
            return kNeg;
        case NUR_OP_FWIDTH:
            return kSumOfDerivatives;
        case NUR_OP_SUBSAT:
            return kSubSat;
        case NUR_OP_FMA:
            return kFma;
        case NUR_OP_CSELECT:
            return kSelect;
        default:
            return imageLoadPatterns(inst->opcode);
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MACHINE_FORMS
#include "lower/patterns/established_names.h"
