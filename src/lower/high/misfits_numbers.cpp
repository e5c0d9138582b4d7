// Numbers that have the right type, but hardly the right value, such as 32 for a shift. Code that
// never runs may have them, so that is no error. warnOfNumbers() at the end is where to begin.
#include <algorithm>
#include <cinttypes>

#include "lower/high/builtin_io.h"
#include "lower/high/misfits.h"
#include "lower/operands.h"
#include "nur/constant/fold.h"
#include "nur/symbol/reg_symbol.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

void warnOfUndefined(const NUR_Inst* inst, const char* what, uint32_t number) {
    if (mayBeSkipped(inst)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage %s %d, of which the result is not defined",
             nameOf(inst), stageName(functionOf(inst)->shader), what, static_cast<int>(number));
}

void warnOfShift(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const NUR_Operand* distance = inst->src[1];
    const uint32_t bits = 8 * builtinType(result.componentTypeId).byteSize;
    if (distance->kind != NUR_OPND_IMMEDIATE || distance->immediate < bits) return;
    // OpenCL says what comes of it.
    if (!isOpenClKernel(functionOf(inst)->shader) || bits != 32)
        return warnOfUndefined(inst, "shifts by", distance->immediate);
    if (mayBeSkipped(inst)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the kernel shifts by %d, which is the same as by %u",
             nameOf(inst), static_cast<int>(distance->immediate), distance->immediate % bits);
}

void warnOfDivision(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const NUR_Operand* divisor = inst->src[1];
    if (divisor->kind == NUR_OPND_IMMEDIATE && !divisor->immediate && !holdsFloats(&result))
        warnOfUndefined(inst, "divides by", 0);
}

// Whether the one is an int and the other a uint, and the number has the highest bit: it is below 0
// in the first type, and large in the second.
bool hasTwoMeanings(const NUR_Operand* number, const NUR_Operand* other) {
    if (number->kind != NUR_OPND_IMMEDIATE || !(number->immediate >> 31)) return false;
    const uint32_t a = typeInfo(number->typeId).componentTypeId,
                   b = typeInfo(other->typeId).componentTypeId;
    return (a == NUR_TYPE_INT && b == NUR_TYPE_UINT) || (a == NUR_TYPE_UINT && b == NUR_TYPE_INT);
}

// Of an operation whose result depends on the sign. Languages take both for numbers without one,
// and so does the operation where neither its first source nor its result has a sign.
void warnOfTwoMeanings(const NUR_Inst* inst, bool makesSign) {
    const NUR_Operand *a = inst->src[0], *b = inst->src[1];
    if (!makesSign && !(typeInfo(a).flags & NUR_BUILTIN_SIGNED)) return;
    const NUR_Operand* number = hasTwoMeanings(a, b) ? a : hasTwoMeanings(b, a) ? b : nullptr;
    if (!number) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes an int and a uint, and one of them is %d or %u",
             nameOf(inst), stageName(functionOf(inst)->shader), static_cast<int>(number->immediate),
             number->immediate);
}

// Where so many bits from the first one on reach behind the last one of a number. It may be none: a
// macro gives a field its width.
void warnOfBits(const NUR_Inst* inst, const NUR_Operand* first, const NUR_Operand* count,
                const NUR_BuiltinTypeInfo& result) {
    const uint32_t bits = std::max(8u * builtinType(result.componentTypeId).byteSize, 32u);
    if (first->kind != NUR_OPND_IMMEDIATE || count->kind != NUR_OPND_IMMEDIATE ||
        uint64_t{first->immediate} + count->immediate <= bits || mayBeSkipped(inst))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes %d bits from bit %d on, and a number has %u", nameOf(inst),
             stageName(functionOf(inst)->shader), static_cast<int>(count->immediate),
             static_cast<int>(first->immediate), bits);
}

// The result has the rounding.
void warnOfRounding(const NUR_Inst* convert) {
    const uint32_t rounding = convert->dest->rounding;
    if (rounding > NUR_ROUND_RTN)
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage has the rounding %u, which is none", nameOf(convert),
                        stageName(functionOf(convert)->shader), rounding);
    if (rounding || !convert->src[0]->rounding) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has a rounding for its source, and looks at that of its result",
             nameOf(convert), stageName(functionOf(convert)->shader));
}

const NUR_Inst* writerOfSource(const NUR_Inst* inst, const NUR_Operand* source) {
    if (source->kind != NUR_OPND_SYMBOL) return nullptr;
    return misfits::writerOf(inst, source->symbol, nurSwizzleChannel(source->swizzle, 0));
}

const NUR_Inst* writerOfBoolean(const NUR_Inst* inst, const NUR_Operand* boolean) {
    const bool isBoolean = typeFlagsOf(boolean->typeId) & NUR_BUILTIN_BOOL;
    return isBoolean ? writerOfSource(inst, boolean) : nullptr;
}

// Whether the operand is gl_FrontFacing or its like, which has 1 for what is true.
bool isBuiltInBoolean(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || !(typeFlagsOf(operand->typeId) & NUR_BUILTIN_BOOL))
        return false;
    const NUR_Symbol* input = underlyingSymbol(operand);
    return input && input->storageClass == NUR_STORAGE_IN && builtinIo(input->nameId).integers;
}

// What stands for true in an operand, as far as that is known. `depth` is for how many instructions
// to follow it back.
enum class Truth : uint8_t {
    kUnknown,
    kOne,
    kMask
};
Truth truthIn(const NUR_Inst* inst, const NUR_Operand* operand, uint32_t depth = 3) {
    if (operand->kind == NUR_OPND_IMMEDIATE)
        return operand->immediate == 1 ? Truth::kOne : Truth::kUnknown;
    if (isBuiltInBoolean(operand)) return Truth::kOne;
    const NUR_Inst* writer = depth ? writerOfSource(inst, operand) : nullptr;
    const auto truthInSource = [&](uint32_t source) {
        return truthIn(writer, writer->src[source], depth - 1);
    };
    switch (writer ? +writer->opcode : uint32_t{NUR_OP_NOP}) {
        case NUR_OP_COMPARE:
            return Truth::kMask;
        case NUR_OP_SET:
        case NUR_OP_ANY:
        case NUR_OP_ALL:
        case NUR_OP_LOGICAL_NOT:
            return Truth::kOne;
        case NUR_OP_MOV:
            return truthInSource(0);
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
            return truthInSource(0) == truthInSource(1) ? truthInSource(0) : Truth::kUnknown;
        default:
            return Truth::kUnknown;
    }
}

// Whether the instruction makes a 1 of what is true in the mask, or compares it with one. An int
// may be meant to be -1, as in `(x ^ mask) - mask`, but not if it is compared with 1.
bool takesOneFor(const NUR_Inst* inst, const NUR_Operand* mask, const NUR_Operand* other) {
    return (inst->condition || typeFlagsOf(mask->typeId) & NUR_BUILTIN_BOOL) &&
           truthIn(inst, mask) == Truth::kMask &&
           (inst->opcode == NUR_OP_CONVERT || truthIn(inst, other) == Truth::kOne);
}

// Whether the operand of the comparison may be the number. A boolean may have bits of one, but
// nobody compares those with what a choice takes.
bool canBe(const NUR_Inst* inst, const NUR_Operand* operand, uint32_t number) {
    if (!(typeFlagsOf(operand->typeId) & NUR_BUILTIN_BOOL))
        return cutToWidth(number, wordTypeOf(operand->typeId)) == number;
    const Truth truth = truthIn(inst, operand);
    const bool isChoice = inst->opcode == NUR_OP_CSELECT || inst->opcode == NUR_OP_SELECT;
    return number <= 1 || (truth == Truth::kUnknown && !isChoice) ||
           (truth != Truth::kOne && number == ~0u);
}

bool isNumberOfCode(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Inst* writer = writerOfSource(inst, operand);
    if (writer && writer->opcode == NUR_OP_MOV) operand = writer->src[0];
    return operand->kind == NUR_OPND_IMMEDIATE;
}

// Those of the operand that a mask has left, or all. Settings that are numbers of the code, as
// macros are, may well lack what they are asked for.
uint32_t bitsLeftIn(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Inst* writer = writerOfSource(inst, operand);
    if (writer && writer->opcode == NUR_OP_MOV) writer = writerOfSource(writer, writer->src[0]);
    if (!writer || writer->opcode != NUR_OP_AND_BITWISE) return ~0u;
    for (const uint32_t place : {0, 1}) {
        const NUR_Operand* mask = writer->src[place];
        if (mask->kind == NUR_OPND_IMMEDIATE && mask->immediate &&
            !isNumberOfCode(writer, writer->src[1 - place]))
            return mask->immediate;
    }
    return ~0u;
}

// Whether it compares something that has the same bits left with a number that this can be.
bool asksForSomeOf(const NUR_Inst* inst, uint32_t left) {
    if (inst->srcCount < 2 || inst->src[1]->kind != NUR_OPND_IMMEDIATE) return false;
    const uint32_t number = inst->src[1]->immediate;
    return number && !(number & ~left) && bitsLeftIn(inst, inst->src[0]) == left;
}

// A switch, an unrolled loop, or the choice of a component by an index, asks for one number after
// the other, whether or not they all can be.
bool isComparedAgain(const NUR_Inst* inst, const NUR_Symbol* symbol, uint32_t left) {
    const auto reads = [symbol](const NUR_Operand* source) {
        return source->kind == NUR_OPND_SYMBOL && source->symbol == symbol;
    };
    return anyInst(functionOf(inst)->shader, [&](const NUR_Inst* other) {
        return other != inst && other->condition &&
               (std::ranges::any_of(sourcesOf(other), reads) || asksForSomeOf(other, left));
    });
}

void warnOfMissingBits(const NUR_Inst* inst, const NUR_Operand* masked, const NUR_Operand* other) {
    if (!inst->condition || holdsFloats(&typeInfo(masked))) return;
    const uint32_t left = bitsLeftIn(inst, masked),
                   number = other->kind == NUR_OPND_IMMEDIATE     ? other->immediate
                            : truthIn(inst, other) == Truth::kOne ? 1u
                                                                  : 0u;
    if (!cutToWidth(number & ~left, wordTypeOf(masked->typeId)) ||
        isComparedAgain(inst, masked->symbol, left))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage compares '%s' with %d, and AND_BITWISE leaves it only the bits "
             "0x%x: NUR_COND_NZ asks whether it has any",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(masked->symbol),
             static_cast<int>(number), left);
}

// A boolean may be a bit of some flags, and true by itself. But it has nothing in common with the 1
// of another one. A XOR of integers may put the two together.
void warnOfOtherBit(const NUR_Inst* inst, const NUR_Operand* masked, const NUR_Operand* other) {
    const bool isForBoolean = typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_BOOL;
    const uint32_t left = bitsLeftIn(inst, masked);
    if ((inst->opcode == NUR_OP_XOR_BITWISE && !isForBoolean) || left & 1 ||
        truthIn(inst, other) != Truth::kOne || isNumberOfCode(inst, other))
        return;
    TZC_WARN(
        TZC_ERR_INVALID_DATA,
        "%s in the %s stage joins '%s', which has only the bits 0x%x, with a boolean that is 1 "
        "where it is true: SET.ne makes a 1 of any bits",
        nameOf(inst), stageName(functionOf(inst)->shader), nameOf(masked->symbol), left);
}

void warnOfOtherBits(const NUR_Inst* inst) {
    warnOfOtherBit(inst, inst->src[0], inst->src[1]);
    warnOfOtherBit(inst, inst->src[1], inst->src[0]);
}

}  // namespace

const NUR_Inst* misfits::writerOf(const NUR_Inst* inst, const NUR_Symbol* variable,
                                  uint32_t channel) {
    // In a shader that comes expanded, it may be a register of an array or a struct.
    if (variable->kind == NUR_SYM_VIRREG) variable = variableOf(variable);
    if (!variable || !fitsOneRegister(variable->typeId)) return nullptr;
    const auto names = [variable](const NUR_Operand* operand) {
        return operand && operand->kind == NUR_OPND_SYMBOL && underlyingSymbol(operand) == variable;
    };
    uint32_t left = 8;
    for (const NUR_Inst* before = inst->prev; before && left--; before = before->prev) {
        if (before->opcode == NUR_OP_LABEL || before->opcode == NUR_OP_CALL) return nullptr;
        if (names(before->dest) && nurEnableHas(before->dest->swizzle, channel)) return before;
        // FREXP and its like have a second result, in an argument.
        const NUR_Operand* list = before->opcode == NUR_OP_INTRINSIC ? before->src[1] : nullptr;
        if (list && list->kind == NUR_OPND_PARAMETERS &&
            std::ranges::any_of(argsOf(list->parameters), names))
            return nullptr;
    }
    return nullptr;
}

bool misfits::mayBeSkipped(const NUR_Inst* inst) {
    uint32_t left = 10000;  // steps, so that no number of warnings takes long
    for (const NUR_Inst* before = inst->prev; before; before = before->prev) {
        if (before->opcode == NUR_OP_RET || !--left) return true;
        const NUR_Label* label = jumpTarget(before);
        if (!label) continue;
        for (const NUR_Inst* behind = inst->next; behind; behind = behind->next)
            if (behind == label->definition || !--left) return true;
    }
    return false;
}

void misfits::warnOfHighestBit(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    if (source->kind != NUR_OPND_SYMBOL || !isOpenClKernel(functionOf(inst)->shader) ||
        typeFlagsOf(source->typeId) & NUR_BUILTIN_BOOL)
        return;
    const NUR_Inst* writer = writerOf(inst, source->symbol, nurSwizzleChannel(source->swizzle, 0));
    if (!writer || writer->opcode != NUR_OP_SET) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the kernel asks '%s' for its highest bit, and SET gives 1: see COMPARE",
             nameOf(inst), nameOf(source->symbol));
}

void misfits::warnOfMask(const NUR_Inst* inst) {
    const bool converts = inst->opcode == NUR_OP_CONVERT;
    if (!converts && inst->opcode != NUR_OP_XOR_BITWISE && inst->condition != NUR_COND_EQ &&
        inst->condition != NUR_COND_NE)
        return;
    const NUR_Operand *a = inst->src[0], *b = converts ? a : inst->src[1];
    const NUR_Operand* mask = takesOneFor(inst, a, b) ? a : takesOneFor(inst, b, a) ? b : nullptr;
    if (!mask) {
        warnOfMissingBits(inst, a, b);
        return warnOfMissingBits(inst, b, a);
    }
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes 1 for what is true in '%s', and COMPARE gives "
             "-1: see SET",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(mask->symbol));
}

void misfits::warnOfSign(const NUR_Inst* inst) {
    if (inst->condition != NUR_COND_EQ && inst->condition != NUR_COND_NE)
        warnOfTwoMeanings(inst, /*makesSign=*/false);
    const NUR_Operand *a = inst->src[0], *b = inst->src[1];
    const bool isBelowZero = inst->condition == NUR_COND_LT && a->kind == NUR_OPND_SYMBOL &&
                             b->kind == NUR_OPND_IMMEDIATE && !b->immediate;
    if (!isBelowZero || !(typeFlagsOf(a->typeId) & NUR_BUILTIN_BOOL) ||
        truthIn(inst, a) != Truth::kOne)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage never finds '%s' less than 0: it has 1 for what is true",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(a->symbol));
}

void misfits::warnOfNarrowType(const NUR_Inst* inst) {
    const bool isTurned = inst->src[0]->kind == NUR_OPND_IMMEDIATE;
    const NUR_Operand *narrow = inst->src[isTurned], *number = inst->src[!isTurned];
    if (narrow->kind != NUR_OPND_SYMBOL || number->kind != NUR_OPND_IMMEDIATE || !isInt32(number) ||
        canBe(inst, narrow, number->immediate))
        return;
    const int64_t value =
        isSigned(number) ? static_cast<int32_t>(number->immediate) : int64_t{number->immediate};
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage compares '%s' with %" PRId64 ", which no %s can be", nameOf(inst),
             stageName(functionOf(inst)->shader), nameOf(narrow->symbol), value,
             typeInfo(narrow).name);
}

void misfits::warnOfTurnedBits(const NUR_Inst* inst) {
    const bool comparesWithZero =
        (inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE) && inst->srcCount > 1 &&
        inst->src[1]->kind == NUR_OPND_IMMEDIATE && !inst->src[1]->immediate;
    if (inst->opcode != NUR_OP_CONVERT && inst->condition != NUR_COND_NZ &&
        inst->condition != NUR_COND_NOT && !comparesWithZero)
        return;
    const NUR_Inst* writer = writerOfBoolean(inst, inst->src[0]);
    if (!writer || writer->opcode != NUR_OP_NOT_BITWISE ||
        truthIn(writer, writer->src[0]) != Truth::kOne)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage always finds '%s' true: NOT_BITWISE makes -2 of 1, and "
             "LOGICAL_NOT 0",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(inst->src[0]->symbol));
}

void misfits::warnOfNumbers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    switch (inst->opcode) {
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_LOGICAL_RSHIFT:
            return warnOfShift(inst, result);
        case NUR_OP_DIV:
        case NUR_OP_MOD:
        case NUR_OP_REM:
        case NUR_OP_IMOD:
            warnOfDivision(inst, result);
            return warnOfTwoMeanings(inst, result.flags & NUR_BUILTIN_SIGNED);
        case NUR_OP_MIN:
        case NUR_OP_MAX:
            return warnOfTwoMeanings(inst, result.flags & NUR_BUILTIN_SIGNED);
        case NUR_OP_BITEXTRACT:
            return warnOfBits(inst, inst->src[1], inst->src[2], result);
        case NUR_OP_BITINSERT:
            return warnOfBits(inst, inst->src[2], inst->src[3], result);
        case NUR_OP_CONVERT:
            warnOfRounding(inst);
            warnOfTurnedBits(inst);
            return warnOfMask(inst);
        case NUR_OP_XOR_BITWISE:
            warnOfOtherBits(inst);
            return warnOfMask(inst);
        case NUR_OP_AND_BITWISE:
            return warnOfOtherBits(inst);
        default:
            return;
    }
}
