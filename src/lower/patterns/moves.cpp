// Moves, component swizzles and tests of whole vectors.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- a SWIZZLE on 16 shorts, which take two registers

constexpr uint32_t kShortBytes = 2;
constexpr uint32_t kShortsPerRegister = kRegisterBytes / kShortBytes;

// The selectors of the destination's lower or upper eight components. False when they are not known
// at compile time; the operand then reads just that word.
bool knowsSelectors(PatternContext* context, NUR_Operand* operand, uint32_t half,
                    uint32_t* outWord) {
    if (NUR_Operand_IsConstOrInitUniform(operand)) {
        *outWord = NUR_Operand_GetConstChannelValue(operand, context->shader, half, nullptr);
        return true;
    }
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, half);
    operand->typeId = componentOf(operand);
    return false;
}

enum To : uint32_t {
    kToLow,
    kToHigh
};
enum From : uint32_t {
    kFromLow,
    kFromHigh
};

// Cuts selectors and mask down to what goes from one register of the value to one of the
// destination. A SWIZZLE that selects nothing is dropped.
template <To destHalf, From valueHalf>
void select(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    NUR_Operand* maskOperand = inst->src[2];
    const uint32_t mask = maskOperand->immediate >> (destHalf * kRegisterBytes) & 0xffff;
    uint32_t selectors;
    if (!knowsSelectors(context, operand, destHalf, &selectors)) {
        return becomeNumber(maskOperand, NUR_TYPE_INT, mask);
    }
    Selection selection(kShortBytes);
    for (uint32_t to = 0; to < kShortsPerRegister; ++to) {
        const uint32_t from = selectors >> (Selection::kSelectorBits * to) & 0xf;
        if (mask >> (kShortBytes * to) & 1 && from / kShortsPerRegister == uint32_t{valueHalf}) {
            selection.add(to, from % kShortsPerRegister);
        }
    }
    selection.storeSelectors(context, operand);
    selection.storeMask(maskOperand);
    if (selection.isEmpty())
        succeeds(context, NUR_Function_ChangeInstToNop(functionOf(inst), inst));
}

bool isKnown(const NUR_Operand* operand) {
    return NUR_Operand_IsConstOrInitUniform(operand);
}

// Which register a component comes from must be known here.
constexpr auto readsTwoRegisters =
    allOf<sourceIs<0, isPacked, isWide>, sourceIs<1, isKnown>, sourceIs<2, isImmediate>>;
constexpr auto writesTwoRegisters = allOf<destIs<isPacked, isWide>, sourceIs<2, isImmediate>>;

void markAsMatched(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    inst->isFullDef = context->matched->isFullDef;
}

// ---- ANY and ALL of packed vectors that leave a part of their channel unused

bool isPartOfChannel(const NUR_Operand* operand) {
    return isInt8(operand) && isPacked(operand) && typeInfo(operand).byteSize < kChannelBytes;
}

enum Bytes : bool {
    kUnused,
    kUsed
};

template <Bytes bytes>
void maskBytes(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t used = (1u << (8 * typeInfo(operand).byteSize)) - 1;
    becomeNumber(inst->src[1], NUR_TYPE_INT, bytes == kUsed ? used : ~used);
    operand->typeId = inst->dest->typeId = isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
    inst->dest->swizzle = NUR_ENABLE_X;
}

template <uint32_t signedTypeId, uint32_t unsignedTypeId>
void typeBySign(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = isSigned(operand) ? signedTypeId : unsignedTypeId;
}

void typeDestAsFourShorts(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    inst->dest->typeId = isSigned(operand) ? NUR_TYPE_SHORT_P4 : NUR_TYPE_USHORT_P4;
    inst->dest->swizzle = NUR_ENABLE_XY;
}

// Each component in its place, and the last one again up to the end of its channel.
Selection paddedByLast(const PatternContext*, const NUR_Inst* swizzle) {
    const uint32_t count = typeInfo(swizzle->src[0]).componentCount;
    Selection selection(componentBytes(swizzle->dest));
    for (uint32_t i = 0; i < std::bit_ceil(count); ++i) selection.add(i, std::min(i, count - 1));
    return selection;
}

constexpr uint32_t kAllBytesOfTwoChannels = 0xff;

// ---- shifts

void setPowerOfTwo(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, 1u << (operand->immediate & 31));
}

// clang-format off
constexpr TZC_PATTERN kMov[] = {
    // Legacy shaders choose between two values by two comparisons, whose second source is written:
    // one writes where the condition does not hold, the other where it does. Here each has a copy
    // of the value that is compared.
    {{match(NUR_OP_MOV, o1, o2).when(keepsFirstSources),
      match(NUR_OP_COMPARE, NUR_COND_NOT, o3, o1, o4)
          .when(sourceIs<1, isDefined>, canRecomputeFirst, keepsFirstSources),
      match(NUR_OP_MOV, o5, o2).when(keepsFirstSources),
      match(NUR_OP_COMPARE, NUR_COND_NZ, o3, o5, o6)},
     {emit(NUR_OP_MOV, o1, o2),
      emit(NUR_OP_MOV, o5, o2),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o3, o2, o6, o4)}},
    {{match(NUR_OP_MOV, o1, o2).when(writesLong, sourceIs<0, isUnmodified>)},
     {emit(NUR_OP_MOV, o1, o2(bothToLowPart)),
      emit(NUR_OP_MOV, o1, o2(bothToUpperPart))}},
};

// SWIZZLE result, packed value, selectors, mask. What takes two registers is done in parts: from
// each register of the value to each of the result. What no row can part, as its selectors or its
// mask are not known, stays whole and is refused later: see beyondTheChip().
constexpr TZC_PATTERN kSwizzle[] = {
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4).when(destIs<needsNoHalving>, readsTwoRegisters)},
     {emit(NUR_OP_SWIZZLE, o1, o2(toLowHalf), o3(select<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1, o2(toHighHalf), o3(select<kToLow, kFromHigh>), o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4)
          .when(writesTwoRegisters, sourceIs<0, needsNoHalving>)},
     {emit(NUR_OP_SWIZZLE, o1(onDest<toLowHalf>), o2, o3(select<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(onDest<toHighHalf>), o2, o3(select<kToHigh, kFromLow>), o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4).when(writesTwoRegisters, readsTwoRegisters)},
     {emit(NUR_OP_SWIZZLE, o1(onDest<toLowHalf>), o2(toLowHalf), o3(select<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(onDest<toHighHalf>), o2(toLowHalf), o3(select<kToHigh, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(onDest<toLowHalf>), o2(toHighHalf), o3(select<kToLow, kFromHigh>), o4),
      emit(NUR_OP_SWIZZLE, o1(onDest<toHighHalf>), o2(toHighHalf), o3(select<kToHigh, kFromHigh>),
           o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4)},
     {emit(NUR_OP_SWIZZLE, o1(markAsMatched), o2, o3, o4(markFullWriteIfAll))}},
};

// Whether a component is true. OpenCL asks for the top bit of each, the graphics languages for any
// bit, which is made the top one first. The two halves of a wide vector are asked apart. What three
// bytes or three shorts leave unused of their channel must not count: it is cleared, or repeats the
// last one. Machine code knows the type of one component, not their number: P3 also does for two.
constexpr TZC_PATTERN kAny[] = {
    {{match(NUR_OP_ANY, o1, o2).when(sourceIs<0, isWide>)},
     {emit(NUR_OP_ANY, t1(onDest<writeIntX>), o2(toLowHalf)),
      emit(NUR_OP_ANY, t2(onDest<writeIntX>), o2(toHighHalf)),
      emit(NUR_OP_OR_BITWISE, o1, t1, t2)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_ANY, o1, o2).when(inKernel, sourceIs<0, isPartOfChannel>)},
     {emit(NUR_OP_AND_BITWISE, t1, o2(maskBytes<kUsed>)),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, t1(typeBySign<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>),
           kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ANY, o1, o2)
          .when(inKernel, sourceIs<0, hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>>)},
     {emit(NUR_OP_SWIZZLE, t1, o2(typeDestAsFourShorts), o2(setSelectors<paddedByLast>),
           o2(inTurn<setInt<kAllBytesOfTwoChannels>, markFullWrite>)),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1,
           t1(typeBySign<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>), kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ANY, o1, o2).when(inKernel)},
     {emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, o2, kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ANY, o1, o2)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, t1(shapeLikeSource<0>), o2, kInt<INT32_MIN>, kInt<0>),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, t1, kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
};

// Whether all components are true, in the same way. Unused bytes are set.
constexpr TZC_PATTERN kAll[] = {
    {{match(NUR_OP_ALL, o1, o2).when(sourceIs<0, isWide>)},
     {emit(NUR_OP_ALL, t1(onDest<writeIntX>), o2(toLowHalf)),
      emit(NUR_OP_ALL, t2(onDest<writeIntX>), o2(toHighHalf)),
      emit(NUR_OP_AND_BITWISE, o1, t1, t2)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_ALL, o1, o2).when(inKernel, sourceIs<0, isPartOfChannel>)},
     {emit(NUR_OP_OR_BITWISE, t1, o2(maskBytes<kUnused>)),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, t1(typeBySign<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>),
           kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ALL, o1, o2)
          .when(inKernel, sourceIs<0, hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>>)},
     {emit(NUR_OP_SWIZZLE, t1, o2(typeDestAsFourShorts), o2(setSelectors<paddedByLast>),
           o2(inTurn<setInt<kAllBytesOfTwoChannels>, markFullWrite>)),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1,
           t1(typeBySign<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>), kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ALL, o1, o2).when(inKernel)},
     {emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, o2, kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_ALL, o1, o2)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, t1(shapeLikeSource<0>), o2, kInt<INT32_MIN>, kInt<0>),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, t1, kInt<1>, kInt<0>)},
     TZC_PATTERN_UNTYPED_TEMPS},
};

// (a << n) + b becomes a * 2^n + b, which need not wait for the shift. The shift stays for its
// other readers.
constexpr TZC_PATTERN kLeftShift[] = {
    {{match(NUR_OP_LSHIFT, o1, o2, o3)
          .when(sourceIs<1, isImmediate, isIntOrBool, isUnmodified>, keepsFirstSources,
                destIs<isInt32>),
      match(NUR_OP_ADD, o4, o1, o5).when(destIs<isInt32>, canRecomputeFirst)},
     {emit(NUR_OP_LSHIFT, o1, o2, o3),
      emit(NUR_OP_MAD, o4, o2, o3(setPowerOfTwo), o5)}},
    {{match(NUR_OP_LSHIFT, o1, o2, o3)
          .when(sourceIs<1, isImmediate, isIntOrBool, isUnmodified>, keepsFirstSources,
                destIs<isInt32>),
      match(NUR_OP_ADD, o4, o5, o1).when(destIs<isInt32>, canRecomputeFirst)},
     {emit(NUR_OP_LSHIFT, o1, o2, o3),
      emit(NUR_OP_MAD, o4, o2, o3(setPowerOfTwo), o5)}},
};

constexpr TZC_PATTERN kBitCast[] = {
    {{match(NUR_OP_BITCAST, o1, o2)},
     {emit(NUR_OP_MOV, kSame, o1, o2)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList movePatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_MOV:
            return kMov;
        case NUR_OP_SWIZZLE:
            return kSwizzle;
        case NUR_OP_ANY:
            return kAny;
        case NUR_OP_ALL:
            return kAll;
        case NUR_OP_LSHIFT:
            return kLeftShift;
        case NUR_OP_BITCAST:
            return kBitCast;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MOVES
#include "lower/patterns/established_names.h"
