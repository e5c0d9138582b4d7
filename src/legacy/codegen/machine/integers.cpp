// Steps that do the work of an integer operation, one channel at a time. Most are for chips that
// know only 32 bits, but for their divider: there a narrow value lies extended in its word, and
// every operation leaves it so. A signed sum of 8 bits, for example:
//
//     add.s8  r1.x, r2.x, r3.x        add.s32     r4.x, r2.x, r3.x
//                                     lshift.s32  r5.x, r4.x, 24
//                                     rshift.s32  r1.x, r5.x, 24
//
// docs/legacy_generator.md says which slots an instruction reads.
#include "legacy/codegen/machine/integers.h"

#include <utility>

#include "legacy/codegen/machine/constants.h"
#include "legacy/codegen/machine/emit.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

struct IntegerType {
    bool isSigned;
    uint32_t width;

    explicit IntegerType(uint32_t type)
        : isSigned(mcIsAny(type, MC_TYPE_S32, MC_TYPE_S16, MC_TYPE_S8)),
          width(integerWidthOf(type)) {}
    uint32_t wide() const { return isSigned ? MC_TYPE_S32 : MC_TYPE_U32; }
    uint32_t spareBits() const { return 32 - width; }
    uint32_t allBits() const { return UINT32_MAX >> spareBits(); }
    uint32_t largest() const { return allBits() >> isSigned; }
};

// What becomes of a source before a narrow operation runs in 32 bits.
enum class Preparation {
    Repeated,    // in all parts of the word, to be rotated
    AtTheTop,    // with ones below it, to count its leading zeros
    ShiftCount,  // modulo the width
    InChannelX,  // where the divider reads narrow numbers
};

// What becomes of the result of 32 bits.
enum class Finish {
    Cut,       // the low bits, extended
    Clamped,   // into the range of the type
    HighHalf,  // of a product
};

// Makes steps of one channel, which do the work of the instruction that is served.
class Steps {
  public:
    Steps(ztCODEGEN* codegen, const TZC_MC_INST& served) : codegen_(codegen), served_(served) {}

    // The destination becomes a new scratch component, and `result` reads it.
    ztSTATUS intoScratch(TZC_MC_INST inst, TZC_MC_SRC* result, bool isAligned = false) {
        ztCG_PLACE place;
        TZC_TRY(takeScratch(codegen_,
                            {.type = ztTYPE_FLOAT, .mark = ztCG_SCRATCH, .isAligned = isAligned},
                            &place));
        setDest(inst, place.reg, place.enable);
        *result = tempSource(place.reg, place.swizzle);
        return _ztCG_AppendInstruction(codegen_, inst);
    }
    ztSTATUS intoDest(TZC_MC_INST inst) {
        copyDest(inst, served_);
        return _ztCG_AppendInstruction(codegen_, inst);
    }

    // a `opcode` b, in a scratch component.
    ztSTATUS compute(uint32_t opcode, const TZC_MC_SRC& a, const TZC_MC_SRC& b,
                     TZC_MC_SRC* result) {
        TZC_MC_INST inst = helper(served_, opcode, typeOf(served_));
        _ztCG_SetSource(inst, 0, a);
        _ztCG_SetSource(inst, mcIsAny(opcode, MC_OP_IMULLO0, MC_OP_IMULHI0) ? 1 : 2, b);
        return intoScratch(inst, result);
    }
    // The first two sources are those of the condition.
    TZC_MC_INST choice(uint32_t opcode, uint32_t condition,
                       std::array<TZC_MC_SRC, 3> sources) const {
        TZC_MC_INST inst = helper(served_, opcode, typeOf(served_));
        mcSet(inst, kCondition, condition);
        for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
            _ztCG_SetSource(inst, slot, sources[slot]);
        return inst;
    }

    // value = value `opcode` constant, in a scratch component or at last in the destination. A
    // SELECT takes the constant where the condition holds of value and constant, else the value.
    ztSTATUS apply(uint32_t opcode, uint32_t type, TZC_MC_SRC* value, uint32_t constant,
                   bool isLast = false, uint32_t condition = MC_COND_ALWAYS) {
        TZC_MC_INST inst = helper(served_, opcode, type);
        mcSet(inst, kCondition, condition);
        _ztCG_SetSource(inst, 0, *value);
        if (opcode == MC_OP_SELECT) _ztCG_SetSource(inst, 2, *value);
        const uint32_t slot = mcIsAny(opcode, MC_OP_IMULLO0, MC_OP_SELECT) ? 1 : 2;
        TZC_TRY(placeConstant(codegen_, inst, slot, constant));
        return isLast ? intoDest(inst) : intoScratch(inst, value);
    }

  private:
    ztCODEGEN* codegen_;
    TZC_MC_INST served_;
};

ztSTATUS _ztCG_NormalizeNarrowSource(ztCODEGEN* codegen, TZC_MC_INST& inst, IntegerType type,
                                     uint32_t slot, Preparation preparation) {
    Steps steps(codegen, inst);
    TZC_MC_SRC value = sourceIn(inst, slot);
    switch (preparation) {
        case Preparation::Repeated:
            TZC_TRY(steps.apply(MC_OP_AND, MC_TYPE_U32, &value, type.allBits()));
            TZC_TRY(steps.apply(MC_OP_IMULLO0, MC_TYPE_U32, &value, UINT32_MAX / type.allBits()));
            break;
        case Preparation::AtTheTop:
            TZC_TRY(steps.apply(MC_OP_LSHIFT, MC_TYPE_U32, &value, type.spareBits()));
            TZC_TRY(steps.apply(MC_OP_OR, MC_TYPE_U32, &value, UINT32_MAX >> type.width));
            break;
        case Preparation::ShiftCount:
            if (uint32_t count; findConstant(codegen, inst, slot, &count) && count < type.width)
                return ztSTATUS_OK;
            TZC_TRY(steps.apply(MC_OP_AND, MC_TYPE_U32, &value, type.width - 1));
            break;
        case Preparation::InChannelX: {
            if (swizzleIn(inst, slot) == ztSL_SWIZZLE_XXXX) return ztSTATUS_OK;
            TZC_MC_INST move = helper(inst, MC_OP_MOV, type.wide());
            _ztCG_SetSource(move, 2, value);
            TZC_TRY(steps.intoScratch(move, &value, /*isAligned=*/true));
        }
    }
    _ztCG_SetSource(inst, slot, value);
    return ztSTATUS_OK;
}

// An unsigned difference that saturates: it is 0 unless the first number is the greater.
ztSTATUS keepIfPositive(Steps& steps, const TZC_MC_INST& subtraction, const TZC_MC_SRC& result) {
    TZC_MC_INST choice = steps.choice(MC_OP_CMP, MC_COND_GT,
                                      {sourceIn(subtraction, 0), sourceIn(subtraction, 2), result});
    _ztCG_SetSourceNeg(choice, 1);  // which the subtraction has negated
    return steps.intoDest(choice);
}

// The greatest number for a positive value, and the least for a negative one.
ztSTATUS boundBeyond(Steps& steps, TZC_MC_SRC* value) {
    TZC_TRY(steps.apply(MC_OP_RSHIFT, MC_TYPE_S32, value, 31));
    return steps.apply(MC_OP_XOR, MC_TYPE_S32, value, INT32_MAX);
}

// A whole word has no room above it that would show an overflow. Of unsigned numbers the carry
// tells it: the sum is less than a. Of signed ones the signs do: a and b have the same sign, and
// the sum has the other. Of a difference, a and b have different signs, and the result has that of
// b.
ztSTATUS emitSaturatingSum(ztCODEGEN* codegen, const TZC_MC_INST& inst) {
    Steps steps(codegen, inst);
    TZC_MC_SRC a = sourceIn(inst, 0), b = sourceIn(inst, 2), sum, first, second;
    TZC_TRY(steps.compute(MC_OP_ADD, a, b, &sum));
    const bool subtracts = std::exchange(b.negate, 0);
    if (typeOf(inst) != MC_TYPE_S32) {
        if (subtracts) return keepIfPositive(steps, inst, sum);
        TZC_MC_INST carry = steps.choice(MC_OP_CMP, MC_COND_LT, {sum, a, {}});
        TZC_TRY(placeConstant(codegen, carry, 2, UINT32_MAX));
        TZC_TRY(steps.intoScratch(carry, &first));
        return steps.intoDest(steps.choice(MC_OP_SELECT, MC_COND_NZ, {first, first, sum}));
    }
    TZC_TRY(steps.compute(MC_OP_XOR, a, sum, &first));
    TZC_TRY(steps.compute(MC_OP_XOR, b, subtracts ? a : sum, &second));
    TZC_TRY(steps.compute(MC_OP_AND, first, second, &first));
    TZC_TRY(boundBeyond(steps, &a));
    return steps.intoDest(steps.choice(MC_OP_SELECT, MC_COND_LZ, {first, a, sum}));
}

// The product fits when its high word only extends the low one.
ztSTATUS emitSaturatingProduct(ztCODEGEN* codegen, const TZC_MC_INST& inst) {
    Steps steps(codegen, inst);
    TZC_MC_SRC low, high, excess;
    TZC_TRY(steps.compute(MC_OP_IMULLO0, sourceIn(inst, 0), sourceIn(inst, 1), &low));
    TZC_TRY(steps.compute(MC_OP_IMULHI0, sourceIn(inst, 0), sourceIn(inst, 1), &high));
    excess = high;
    if (typeOf(inst) == MC_TYPE_S32) {
        TZC_MC_SRC sign = low;
        TZC_TRY(steps.apply(MC_OP_RSHIFT, MC_TYPE_S32, &sign, 31));
        TZC_TRY(steps.compute(MC_OP_XOR, high, sign, &excess));
        TZC_TRY(boundBeyond(steps, &high));
    } else {
        TZC_TRY(steps.apply(MC_OP_OR, MC_TYPE_U32, &high, UINT32_MAX));
    }
    const TZC_MC_INST product = steps.choice(MC_OP_SELECT, MC_COND_NZ, {excess, high, low});
    if (opcodeOf(inst) == MC_OP_IMULLOSAT0) return steps.intoDest(product);
    TZC_TRY(steps.intoScratch(product, &low));
    TZC_MC_INST sum = inst;
    _ztCG_SetSource(sum, 0, low);
    return emitSaturatingSum(codegen, sum);
}

// Brings a result of 32 bits into the range of the type.
ztSTATUS clamp(Steps& steps, IntegerType type, TZC_MC_SRC* value, bool isLast) {
    const uint32_t wide = type.wide();
    TZC_TRY(steps.apply(MC_OP_SELECT, wide, value, type.largest(), isLast && !type.isSigned,
                        MC_COND_GT));
    if (!type.isSigned) return ztSTATUS_OK;
    return steps.apply(MC_OP_SELECT, wide, value, ~type.largest(), isLast, MC_COND_LT);
}

ztSTATUS _ztCG_FinishNarrowInteger(ztCODEGEN* codegen, TZC_MC_INST inst, IntegerType type,
                                   Finish finish) {
    if (finish == Finish::Clamped)
        mcSetOpcode(opcodeOf(inst) == MC_OP_IADDSAT ? MC_OP_ADD : MC_OP_IMULLO0, &inst);
    if (finish == Finish::HighHalf) mcSetOpcode(MC_OP_IMULLO0, &inst);
    Steps steps(codegen, inst);
    TZC_MC_SRC value;
    TZC_TRY(steps.intoScratch(inst, &value));
    const uint32_t wide = type.wide();

    if (finish == Finish::HighHalf)
        return steps.apply(MC_OP_RSHIFT, wide, &value, type.width, /*isLast=*/true);
    if (finish == Finish::Cut) {
        if (!type.isSigned)
            return steps.apply(MC_OP_AND, wide, &value, type.allBits(), /*isLast=*/true);
        TZC_TRY(steps.apply(MC_OP_LSHIFT, wide, &value, type.spareBits()));
        return steps.apply(MC_OP_RSHIFT, wide, &value, type.spareBits(), /*isLast=*/true);
    }
    if (!type.isSigned && opcodeOf(inst) == MC_OP_ADD && sourceIn(inst, 2).negate)
        return keepIfPositive(steps, inst, value);
    return clamp(steps, type, &value, /*isLast=*/true);
}

// As in whole words, the product is kept in range, and then the sum.
ztSTATUS emitNarrowSaturatingMad(ztCODEGEN* codegen, const TZC_MC_INST& inst, IntegerType type) {
    Steps steps(codegen, inst);
    TZC_MC_SRC product;
    TZC_TRY(steps.compute(MC_OP_IMULLO0, sourceIn(inst, 0), sourceIn(inst, 1), &product));
    TZC_TRY(clamp(steps, type, &product, /*isLast=*/false));
    TZC_MC_INST sum = helper(inst, MC_OP_IADDSAT, type.wide());
    copyDest(sum, inst);
    _ztCG_SetSource(sum, 0, product);
    _ztCG_SetSource(sum, 2, sourceIn(inst, 2));
    return _ztCG_FinishNarrowInteger(codegen, sum, type, Finish::Clamped);
}

ztSTATUS emitNarrowDivision(ztCODEGEN* codegen, TZC_MC_INST inst, IntegerType type) {
    if (codegen->hasIntTypeField)
        _ztCG_SetInstType(inst, type.isSigned ? MC_TYPE_S16 : MC_TYPE_U16);
    for (const uint32_t slot : {0, 1})
        TZC_TRY(_ztCG_NormalizeNarrowSource(codegen, inst, type, slot, Preparation::InChannelX));
    // Of extended numbers that are not negative, quotient and remainder are extended too.
    if (!codegen->hasIntTypeField || !type.isSigned) return _ztCG_AppendInstruction(codegen, inst);
    return _ztCG_FinishNarrowInteger(codegen, inst, type, Finish::Cut);
}

}  // namespace

ztSTATUS _ztCG_EmitNarrowInteger(ztCODEGEN* codegen, TZC_MC_INST inst) {
    const uint32_t opcode = opcodeOf(inst);
    const IntegerType type(typeOf(inst));
    const bool saturates = mcIsAny(opcode, MC_OP_IADDSAT, MC_OP_IMULLOSAT0, MC_OP_IMADLOSAT0);
    if (type.width == 32) {
        // Chips that know narrow types saturate whole words themselves.
        if (!saturates || codegen->hasNarrowIntTypes) return _ztCG_AppendInstruction(codegen, inst);
        return opcode == MC_OP_IADDSAT ? emitSaturatingSum(codegen, inst)
                                       : emitSaturatingProduct(codegen, inst);
    }
    if (mcIsAny(opcode, MC_OP_IDIV0, MC_OP_IMOD0)) return emitNarrowDivision(codegen, inst, type);

    _ztCG_SetInstType(inst, type.wide());
    const auto prepare = [&](uint32_t slot, Preparation preparation) {
        return _ztCG_NormalizeNarrowSource(codegen, inst, type, slot, preparation);
    };
    if (mcIsAny(opcode, MC_OP_LSHIFT, MC_OP_RSHIFT)) TZC_TRY(prepare(2, Preparation::ShiftCount));
    if (opcode == MC_OP_ROTATE) TZC_TRY(prepare(0, Preparation::Repeated));
    if (opcode == MC_OP_LEADZERO) TZC_TRY(prepare(2, Preparation::AtTheTop));
    if (mcIsAny(opcode, MC_OP_RSHIFT, MC_OP_LEADZERO, MC_OP_IABS, MC_OP_I2F))
        return _ztCG_AppendInstruction(codegen, inst);
    // No pattern adds to a high half on these chips.
    if (mcIsAny(opcode, MC_OP_IMADHI0, MC_OP_IMADHISAT0)) return ztSTATUS_FAILED;
    if (opcode == MC_OP_IMADLOSAT0) return emitNarrowSaturatingMad(codegen, inst, type);
    const Finish finish = saturates                 ? Finish::Clamped
                          : opcode == MC_OP_IMULHI0 ? Finish::HighHalf
                                                    : Finish::Cut;
    return _ztCG_FinishNarrowInteger(codegen, inst, type, finish);
}
