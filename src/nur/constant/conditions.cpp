// Condition codes: their names, their algebra, and their value for constant operands.
#include <bit>
#include <type_traits>

#include "nur/code/opcode_table.h"
#include "nur/type/table.h"

const char* const NUR_ConditionOpNames[] = {
    "",  // NUR_COND_NONE
    ".gt",        ".lt",    ".ge",     ".le",     ".eq",     ".ne",     ".and",    ".or",
    ".xor",       ".not",   ".nz",     ".gez",    ".gz",     ".lez",    ".lz",     ".fin",
    ".infin",     ".nan",   ".normal", ".anymsb", ".allmsb", ".selmsb", ".ucarry", ".helper",
    ".nothelper", ".eq_uq", ".ne_uq",  ".lt_uq",  ".gt_uq",  ".le_uq",  ".ge_uq",
};

namespace {

struct Pair {
    uint32_t first;
    uint32_t second;
};

// NaN is neither greater nor less or equal: ask isConditionReversible() where floats may have it.
constexpr Pair kOpposites[] = {
    {NUR_COND_GT, NUR_COND_LE},     {NUR_COND_LT, NUR_COND_GE},  {NUR_COND_EQ, NUR_COND_NE},
    {NUR_COND_NOT, NUR_COND_NZ},    {NUR_COND_GEZ, NUR_COND_LZ}, {NUR_COND_GZ, NUR_COND_LEZ},
    {NUR_COND_FIN, NUR_COND_INFIN},
};

// From a comparison of a with b to one of a - b with zero.
constexpr Pair kZeroCompares[] = {
    {NUR_COND_GT, NUR_COND_GZ},  {NUR_COND_LT, NUR_COND_LZ},  {NUR_COND_GE, NUR_COND_GEZ},
    {NUR_COND_LE, NUR_COND_LEZ}, {NUR_COND_EQ, NUR_COND_NOT}, {NUR_COND_NE, NUR_COND_NZ},
};

constexpr uint32_t kTopBit = 0x80000000;

// Value is float, int32_t or uint32_t.
template <class Value>
uint64_t evaluate(uint32_t condition, uint32_t bitsA, uint32_t bitsB) {
    constexpr bool kIsFloat = std::is_same_v<Value, float>;
    constexpr Value kZero{};
    const auto a = std::bit_cast<Value>(bitsA);
    const auto b = std::bit_cast<Value>(bitsB);
    switch (condition) {
        case NUR_COND_GT:
            return a > b;
        case NUR_COND_LT:
            return a < b;
        case NUR_COND_GE:
            return a >= b;
        case NUR_COND_LE:
            return a <= b;
        case NUR_COND_EQ:
            return a == b;
        case NUR_COND_NE:
            return a != b;
        case NUR_COND_AND:
            return kIsFloat ? 0 : bitsA & bitsB;
        case NUR_COND_OR:
            return kIsFloat ? 0 : bitsA | bitsB;
        case NUR_COND_XOR:
            return kIsFloat ? 0 : bitsA ^ bitsB;
        case NUR_COND_NOT:
            return a == kZero;
        case NUR_COND_NZ:
            return a != kZero;
        case NUR_COND_GEZ:
            return a >= kZero;
        case NUR_COND_GZ:
            return a > kZero;
        case NUR_COND_LEZ:
            return a <= kZero;
        case NUR_COND_LZ:
            return a < kZero;
        case NUR_COND_SELMSB:
            return bitsA & kTopBit;
        default:
            return 0;  // not evaluated, whatever the values are
    }
}

}  // namespace

uint32_t NUR_ConditionOp_Reverse(uint32_t condition) {
    for (Pair opposites : kOpposites) {
        if (condition == opposites.first) return opposites.second;
        if (condition == opposites.second) return opposites.first;
    }
    return 0;
}

uint32_t NUR_ConditionOp_IsReversible(uint32_t condition) {
    return NUR_ConditionOp_Reverse(condition) != 0;
}

uint32_t NUR_ConditionOp_IsTwoOperandCompare(uint32_t condition) {
    return condition >= NUR_COND_GT && condition <= NUR_COND_NE;
}

uint32_t NUR_ConditionOp_ToCompareWithZero(uint32_t condition) {
    for (Pair compare : kZeroCompares) {
        if (condition == compare.first) return compare.second;
    }
    return 0;
}

uint32_t NUR_ConditionOp_SwapOperands(uint32_t condition) {
    switch (condition) {
        case NUR_COND_GT:
            return NUR_COND_LT;
        case NUR_COND_LT:
            return NUR_COND_GT;
        case NUR_COND_GE:
            return NUR_COND_LE;
        case NUR_COND_LE:
            return NUR_COND_GE;
        default:
            return condition;
    }
}

uint64_t NUR_ConditionOp_Evaluate(uint32_t condition, uint32_t a, uint32_t typeA, uint32_t b,
                                  uint32_t typeB) {
    if (condition == NUR_COND_NONE) return 1;
    if (typeA == NUR_TYPE_FLOAT || typeB == NUR_TYPE_FLOAT) return evaluate<float>(condition, a, b);

    uint32_t flags = tzc::builtinType(typeA).flags | tzc::builtinType(typeB).flags;
    if (flags & NUR_BUILTIN_SIGNED) return evaluate<int32_t>(condition, a, b);

    // Unsigned and boolean masks hold all ones for true, so their top bit decides by itself. Of
    // signed values ANYMSB and ALLMSB are not decided here: evaluate<int32_t>() gives 0 for them.
    if (condition == NUR_COND_ANYMSB || condition == NUR_COND_ALLMSB) return a & kTopBit;
    return evaluate<uint32_t>(condition, a, b);
}
