// Arithmetic on the values that immediates and constants hold.
//
// A component of 64 bits takes two words, any other component one; halves are held as 32-bit
// floats. Packed types hold their components side by side.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "nur/type/table.h"
#include "nur/views.h"
#include "support/numeric.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Negates, adds, multiplies and compares typed constants in raw memory, and converts between
// floats and halves. A type id is first turned into a Form, which says how wide the components
// are, how many there are and which arithmetic they need; one loop then applies an operation to
// each. A type that cannot be calculated with has a count of 0, so its output stays untouched.
// Negating an operand uses the same helpers: it rewrites an immediate in place, adds a new
// constant, or flips the modifier of a symbol.
enum class Arithmetic {
    kNone,
    kFloat,
    kSigned,
    kUnsigned
};

// How the components of a type are stored and calculated with.
struct Form {
    Arithmetic arithmetic = Arithmetic::kNone;
    uint32_t bytes = 0;  // of one component
    uint32_t count = 0;
};

Form formOf(uint32_t typeId) {
    if (!isBuiltinType(typeId)) return {};
    const NUR_BuiltinTypeInfo* row = &builtinType(typeId);
    Form form{Arithmetic::kNone, 4, row->componentCount};
    // A matrix is stored register after register, so four components in each of four registers
    // make 16.
    if (row->kind == NUR_TYPEKIND_MATRIX) form.count *= row->regCount;
    switch (row->componentTypeId) {
        case NUR_TYPE_FLOAT:
        case NUR_TYPE_HALF:
            form.arithmetic = Arithmetic::kFloat;
            break;
        case NUR_TYPE_INT:
        case NUR_TYPE_SHORT:
        case NUR_TYPE_CHAR:
            form.arithmetic = Arithmetic::kSigned;
            break;
        case NUR_TYPE_UINT:
        case NUR_TYPE_USHORT:
        case NUR_TYPE_UCHAR:
            form.arithmetic = Arithmetic::kUnsigned;
            break;
        case NUR_TYPE_INT64:
            form.arithmetic = Arithmetic::kSigned;
            form.bytes = 8;
            break;
        case NUR_TYPE_UINT64:
            form.arithmetic = Arithmetic::kUnsigned;
            form.bytes = 8;
            break;
        default:
            return {};
    }
    // Packed halves keep their 16 bits, of which only the sign can be worked on.
    if (row->flags & NUR_BUILTIN_PACKED) form.bytes = builtinType(row->componentTypeId).byteSize;
    constexpr uint32_t kValueBytes = sizeof(NUR_Const::value);
    // Keeps the loops within NUR_Const::value, whatever size the type table gives.
    if (form.count * form.bytes > kValueBytes) form.count = kValueBytes / form.bytes;
    return form;
}

// The upper bytes stay 0, also for negative numbers: a char of -2 arrives as 0xfe, not
// sign-extended. At most 8 bytes fit.
uint64_t load(const void* from, uint32_t bytes) {
    uint64_t value = 0;
    std::memcpy(&value, from, bytes);
    return value;
}

// A null b reads as 0. Each component is read before its result is written, so out may be the same
// memory as a or b.
template <class Operation>
void forEachComponent(const Form& form, const void* a, const void* b, void* out,
                      Operation operation) {
    for (uint32_t i = 0; i < form.count; ++i) {
        const size_t at = size_t{i} * form.bytes;
        const uint64_t x = load(static_cast<const char*>(a) + at, form.bytes);
        const uint64_t y = b ? load(static_cast<const char*>(b) + at, form.bytes) : 0;
        const uint64_t result = operation(x, y);
        // Storing only the low bytes makes integers wrap at their own width: 200 + 100 in a uchar
        // leaves 44.
        std::memcpy(static_cast<char*>(out) + at, &result, form.bytes);
    }
}

// Needs a width above 0. An empty Form has none, but the operations that call this run only when
// there is a component.
uint64_t signBit(const Form& form) {
    return uint64_t{1} << (form.bytes * 8 - 1);
}

float asFloat(uint64_t bits) {
    return std::bit_cast<float>(static_cast<uint32_t>(bits));
}

// Flipping the sign bit also works for packed halves, and turns 0 into -0. Integers use two's
// complement, in which the most negative number remains itself.
void negate(const Form& form, const void* in, void* out) {
    forEachComponent(form, in, nullptr, out, [&](uint64_t x, uint64_t) {
        return form.arithmetic == Arithmetic::kFloat ? x ^ signBit(form) : 0 - x;
    });
}

void absolute(const Form& form, const void* in, void* out) {
    forEachComponent(form, in, nullptr, out, [&](uint64_t x, uint64_t) {
        if (form.arithmetic == Arithmetic::kFloat) return x & ~signBit(form);
        // Only signed types may test this bit: in a uint, 0x80000000 is a large number and must
        // pass unchanged.
        const bool isNegative = form.arithmetic == Arithmetic::kSigned && x & signBit(form);
        return isNegative ? 0 - x : x;
    });
}

// Packed halves have no sum or product here: nothing writes them.
void combine(const Form& form, const void* a, const void* b, void* out, bool isProduct) {
    const bool isFloat = form.arithmetic == Arithmetic::kFloat;
    if (isFloat && form.bytes != 4) return;
    forEachComponent(form, a, b, out, [&](uint64_t x, uint64_t y) -> uint64_t {
        if (isFloat) {
            const float result = isProduct ? asFloat(x) * asFloat(y) : asFloat(x) + asFloat(y);
            return std::bit_cast<uint32_t>(result);
        }
        // Signed and unsigned integers can share this, since the low bits of a sum or product
        // don't depend on the sign. For chars, -2 * 3 is 0xfe * 3 = 0x2fa, stored as 0xfa, which
        // is -6.
        return isProduct ? x * y : x + y;
    });
}

// A type with several components gets a count of 0, so the scalar functions write nothing for it
// and IsOne answers 0.
Form scalarForm(uint32_t typeId) {
    Form form = formOf(typeId);
    if (form.count > 1) form.count = 0;
    return form;
}

}  // namespace

void NUR_ScalarConstVal_Negate(uint32_t typeId, const void* in, void* out) {
    negate(scalarForm(typeId), in, out);
}
void NUR_ScalarConstVal_Abs(uint32_t typeId, const void* in, void* out) {
    absolute(scalarForm(typeId), in, out);
}
void NUR_ScalarConstVal_Add(uint32_t typeId, const void* a, const void* b, void* out) {
    combine(scalarForm(typeId), a, b, out, /*isProduct=*/false);
}
void NUR_ScalarConstVal_Mul(uint32_t typeId, const void* a, const void* b, void* out) {
    combine(scalarForm(typeId), a, b, out, /*isProduct=*/true);
}

uint32_t NUR_ScalarConstVal_IsOne(uint32_t typeId, const void* value) {
    const Form form = scalarForm(typeId);
    if (!form.count) return 0;
    const uint64_t bits = load(value, form.bytes);
    return form.arithmetic == Arithmetic::kFloat ? asFloat(bits) == 1.0f : bits == 1;
}

void NUR_ConstVec_Negate(uint32_t typeId, const void* in, void* out) {
    negate(formOf(typeId), in, out);
}
void NUR_ConstVec_Abs(uint32_t typeId, const void* in, void* out) {
    absolute(formOf(typeId), in, out);
}
void NUR_ConstVec_Double(uint32_t typeId, const void* in, void* out) {
    combine(formOf(typeId), in, in, out, /*isProduct=*/false);
}
// The scalar has the type of one component and is read again for each of them, so it must not lie
// in out. With in and out both {2, 3} and the scalar pointing at the 2, the second product would
// be 12 instead of 6.
void NUR_ConstVec_Scale(uint32_t typeId, const void* in, const void* scalar, void* out) {
    const Form form = formOf(typeId);
    Form one = form;
    // With a larger count, combine would step through the scalar as if it were a vector too.
    one.count = 1;
    for (uint32_t i = 0; i < form.count; ++i) {
        const size_t at = size_t{i} * form.bytes;
        combine(one, static_cast<const char*>(in) + at, scalar, static_cast<char*>(out) + at,
                /*isProduct=*/true);
    }
}
void NUR_ConstVec_Add(uint32_t typeId, const void* a, const void* b, void* out) {
    combine(formOf(typeId), a, b, out, /*isProduct=*/false);
}
void NUR_ConstVec_MulComponents(uint32_t typeId, const void* a, const void* b, void* out) {
    combine(formOf(typeId), a, b, out, /*isProduct=*/true);
}

// The value is given as bits. Floats are compared as numbers, so -0 equals 0 and a NaN equals
// nothing, not even itself.
uint32_t NUR_Const_AllComponentsEqual(uint32_t typeId, const void* values, uint32_t value) {
    if (!isBuiltinType(typeId)) return 0;
    const NUR_BuiltinTypeInfo* row = &builtinType(typeId);
    if (!row->channels) return 1;
    const bool isFloat = row->flags & NUR_BUILTIN_FLOAT;
    if (!isFloat && !(row->flags & NUR_BUILTIN_INTEGER_OR_BOOL)) return 0;
    for (uint32_t i = 0; i < row->channels; ++i) {
        const uint64_t component = load(static_cast<const char*>(values) + size_t{i} * 4, 4);
        if (isFloat ? asFloat(component) != asFloat(value) : component != value) return 0;
    }
    return 1;
}

// Of a vector type an immediate holds the one value of all components, of a packed type as many
// components as fit into its word.
static Form immediateForm(uint32_t typeId) {
    Form form = formOf(typeId);
    // The inner maximum avoids dividing by 0 for an empty Form, whose count stays 0. The outer one
    // keeps a 64-bit component, where 4 / 8 is 0, at a count of 1. A float4 gets 1, packed chars
    // up to 4.
    form.count = std::min(form.count, std::max(4 / std::max(form.bytes, 1u), 1u));
    return form;
}

// Kinds other than immediate, constant and symbol are left unchanged, yet the result is TZC_OK.
TZC_ERR NUR_Operand_Negate(NUR_Shader* shader, NUR_Operand* operand) {
    if (!operand) return TZC_ERR_INVALID_ARGUMENT;
    if (operand->kind != NUR_OPND_IMMEDIATE && operand->kind != NUR_OPND_CONST &&
        operand->kind != NUR_OPND_SYMBOL) {
        return TZC_OK;
    }
    constexpr uint32_t kBoth = NUR_SRCMOD_ABS | NUR_SRCMOD_NEG;
    if ((operand->modifier & kBoth) == kBoth && operand->modifierOrder == NUR_MODORDER_NEG_FIRST) {
        operand->modifier &= ~NUR_SRCMOD_NEG;  // |-x| is |x|
        operand->modifierOrder = NUR_MODORDER_NONE;
    }
    const bool isAbsolute = operand->modifier & NUR_SRCMOD_ABS;

    if (operand->kind == NUR_OPND_SYMBOL) {
        // A symbol's value is not worked on here, so the sign goes into the modifier: |x| becomes
        // -|x|, which needs ABS_FIRST, and -|x| becomes |x| again.
        operand->modifier ^= NUR_SRCMOD_NEG;
        const bool isOrdered = isAbsolute && operand->modifier & NUR_SRCMOD_NEG;
        operand->modifierOrder = isOrdered ? NUR_MODORDER_ABS_FIRST : NUR_MODORDER_NONE;
        return TZC_OK;
    }
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        const Form form = immediateForm(operand->typeId);
        uint32_t value[2] = {operand->immediate, operand->immediateHigh};
        if (isAbsolute) absolute(form, value, value);
        negate(form, value, value);
        operand->immediate = value[0];
        operand->immediateHigh = value[1];
    } else {
        const NUR_Const* constant = constantAt(shader, operand->constId);
        if (!constant) return TZC_ERR_NOT_FOUND;
        // Works on a copy, because other operands may use the same constant; the result gets an id
        // of its own.
        NUR_Const negated = *constant;
        if (isAbsolute) NUR_ConstVec_Abs(negated.typeId, &negated.value, &negated.value);
        NUR_ConstVec_Negate(negated.typeId, &negated.value, &negated.value);
        uint32_t id;
        TZC_TRY(NUR_Shader_AddConstant(shader, negated.typeId, &negated.value, &id));
        operand->constId = id;
    }
    // The absolute value is now part of the number, and applying it again would undo the negation.
    // A NEG modifier stays: -|x| with x = -3 reads as -3; the stored number becomes -3, and NEG
    // makes it read as 3.
    operand->modifier &= ~NUR_SRCMOD_ABS;
    return TZC_OK;
}

// ---- halves

// For numbers in code and profiles. The digits that have no room are cut off, and above the
// greatest half lies infinity. What is computed with halves is rounded to the nearest instead
// (fold.cpp).
uint16_t NUR_ConvFloat32ToFloat16(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & kHalfSign;
    const uint32_t magnitude = bits & ~kFloatSign;
    constexpr uint32_t kMaxHalf = 0x477fe000;  // 65504
    // A NaN must be caught before the range test, which would make it infinity. If its upper
    // mantissa bits are all 0, a 1 is put in, since an empty mantissa would also mean infinity.
    if (magnitude > kFloatExponent) {
        const uint32_t mantissa = magnitude >> kMantissaShift & kHalfMantissa;
        return static_cast<uint16_t>(sign | kHalfExponent | (mantissa ? mantissa : 1));
    }
    if (magnitude > kMaxHalf) return static_cast<uint16_t>(sign | kHalfExponent);
    if (magnitude < 0x38800000) {  // 2^-14: denormal
        // A denormal half counts steps of 2^-24, so 2^-15 becomes 512. Anything below one step
        // becomes a zero that keeps its sign.
        return static_cast<uint16_t>(sign | static_cast<uint32_t>(std::fabs(value) * 0x1p24f));
    }
    // Moves the exponent to the bias of a half and drops the low mantissa bits: 1.0 becomes
    // 0x3c00. The branch above keeps the subtraction from going below 0.
    return static_cast<uint16_t>(sign | (magnitude - kBiasDifference) >> kMantissaShift);
}

// No rounding is needed in this direction, as a float can hold the number of any half exactly.
float NUR_ConvFloat16ToFloat32(uint16_t bits) {
    return std::bit_cast<float>(tzcFloat16ToFloat32(bits));
}
