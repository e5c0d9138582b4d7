// Loads, stores and atomics. Memory is reached in whole channels, so packed vectors go as the
// vector of their size, their container, and 64-bit components as two words each.
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"
#include "nur/code/opcode_classes.h"

namespace tzc {

using namespace notation;

namespace {

// ---- containers

// Three components go one to a channel, and a SWIZZLE packs or unpacks them.
uint32_t containerOf(const NUR_Operand* operand) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (!isPacked(operand) || isBool(operand)) return operand->typeId;
    if (type.componentCount == 3) {
        return isFloat(operand) ? operand->typeId : vectorType(type.componentTypeId, 3);
    }
    if (type.byteSize < kChannelBytes) return isSigned(operand) ? NUR_TYPE_SHORT : NUR_TYPE_USHORT;
    const uint32_t word = isFloat(operand)    ? NUR_TYPE_FLOAT
                          : isSigned(operand) ? NUR_TYPE_INT
                                              : NUR_TYPE_UINT;
    return vectorType(word, type.byteSize / kChannelBytes);
}

void typeDestAs(NUR_Inst* inst, uint32_t typeId) {
    inst->dest->typeId = typeId;
    inst->dest->swizzle = leadingChannels(typeInfo(typeId).channels);
}

// The operand and the destination.
void _tzcPat_SetContainerType(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = containerOf(operand);
    typeDestAs(inst, operand->typeId);
}

void _tzcPat_SetContainerTypeOfSrc0(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    typeDestAs(inst, containerOf(inst->src[0]));
}

void _tzcPat_SetContainerTypeOfPrevSrc0(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = containerOf(inst->prev->src[0]);
    operand->swizzle = NUR_TypeId_Conv2Swizzle(operand->typeId);
}

void _tzcPat_SetFromPrevDest(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = inst->prev->dest->typeId;
    operand->swizzle = inst->prev->dest->swizzle;
}

bool takesTwoRegisters(const NUR_Operand* operand) {
    return typeInfo(operand).regCount == 2;
}

// ---- 64-bit components
//
// Those of xy, and those of zw, fill one access each. Memory begins with the first enabled one.

constexpr int32_t kWordBytes = 4;
constexpr int32_t kLongBytes = 2 * kWordBytes;

enum Pair : uint32_t {
    kFirstPair,
    kSecondPair
};

uint32_t channelsOf(const PatternContext* context, Pair pair) {
    const uint32_t enable = context->matched->dest->swizzle;
    return pair == kFirstPair && enable & NUR_ENABLE_XY ? enable & NUR_ENABLE_XY
                                                        : enable & NUR_ENABLE_ZW;
}

bool hasBothPairs(const NUR_Operand* dest) {
    return dest->swizzle & NUR_ENABLE_XY && dest->swizzle & NUR_ENABLE_ZW;
}

template <Pair pair, int32_t further>
void setPairOffset(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t skipped =
        firstChannel(channelsOf(context, pair)) - firstChannel(context->matched->dest->swizzle);
    becomeNumber(operand, NUR_TYPE_INT, skipped * kLongBytes + further);
}

template <Pair pair>
void loadPair(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const uint32_t count = channelCount(channelsOf(context, pair));
    typeDestAs(inst, vectorType(NUR_TYPE_UINT, 2 * count));
}

// Moves every other word of what was loaded, from `firstWord` on, to the channels of the pair.
template <Pair pair, uint32_t firstWord>
void unzipPair(PatternContext* context, NUR_Inst* inst, NUR_Operand* loaded) {
    const uint32_t channels = channelsOf(context, pair);
    const uint32_t last = std::has_single_bit(channels) ? firstWord : firstWord + 2;
    loaded->swizzle = NUR_SWIZZLE(firstWord, last, firstWord, last);
    inst->dest->swizzle = channels;
    loaded->typeId = inst->dest->typeId = vectorType(NUR_TYPE_UINT, enabledCount(inst->dest));
}

// Stores one word of each component of the pair, and leaves room for the other.
template <Pair pair>
void zipPair(PatternContext* context, NUR_Inst* inst, NUR_Operand* data) {
    const uint32_t channels = channelsOf(context, pair);
    const uint32_t first = firstChannel(channels);
    const uint32_t last = std::has_single_bit(channels) ? first : first + 1;
    data->swizzle = NUR_Swizzle_Compose(data->swizzle, NUR_SWIZZLE(first, first, last, last));
    inst->dest->swizzle = first == last ? NUR_ENABLE_X : NUR_ENABLE_XZ;
    inst->dest->typeId = vectorType(NUR_TYPE_UINT, enabledCount(inst->dest));
}

// ---- atomics

bool isAtomicInMemory(PatternContext*, NUR_Inst* inst) {
    return isGlobalAtomic(inst->opcode);
}

// clang-format off
constexpr auto isCharP3 = hasType<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>;
constexpr auto isShortP3 = hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>;
constexpr auto _tzcPat_IsDestCharP3 = destIs<isCharP3>;
constexpr auto _tzcPat_IsDestShortP3 = destIs<isShortP3>;
constexpr auto _tzcPat_IsSrc2CharP3 = sourceIs<2, isCharP3>;
constexpr auto _tzcPat_IsSrc2ShortP3 = sourceIs<2, isShortP3>;
constexpr auto _tzcPat_IsSrc2Packed = sourceIs<2, isPacked>;
constexpr auto _tzcPat_IsSrc2PackedWide = sourceIs<2, isPacked, takesTwoRegisters>;
constexpr auto _tzcPat_IsCLLongSplitEnable = allOf<_tzcPat_IsCLLong, destIs<takesTwoRegisters, hasBothPairs>>;
constexpr auto _tzcPat_IsCLLongSplitEnableB = _tzcPat_IsCLLongSplitEnable;
constexpr auto _tzcPat_IsCLLongSingleHalf = allOf<_tzcPat_IsCLLong, destIs<takesTwoRegisters>, unless<destIs<hasBothPairs>>>;
constexpr auto _tzcPat_IsCLLongXYOrOne = _tzcPat_IsCLLongSingleHalf;

// Selectors and masks that pack three components, and that unpack them.
constexpr auto _tzcPat_SetImmI0x840 = setInt<0x840>;
constexpr auto _tzcPat_SetImmI7Full = inTurn<setInt<0x7>, markFullWrite>;
constexpr auto _tzcPat_SetImmI0x420 = setInt<0x420>;
constexpr auto _tzcPat_SetImmI63Full = inTurn<setInt<0x3f>, markFullWrite>;
constexpr auto _tzcPat_SetConstUniformIvec2 = setUniform<NUR_TYPE_INT_X2, 0x10000, 2>;
constexpr auto _tzcPat_SetImmI0x111 = inTurn<setInt<0x111>, markFullWrite>;
constexpr auto _tzcPat_SetImmI0x20100 = setInt<0x20100>;
constexpr auto _tzcPat_SetImmI0x333 = inTurn<setInt<0x333>, markFullWrite>;

constexpr auto _tzcPat_SetDestHalfContainer = inTurn<_tzcPat_SetLowHalfOperand, _tzcPat_SetContainerType>;
constexpr auto _tzcPat_SetLowHalfDestHalf16 = _tzcPat_SetDestHalfContainer;
constexpr auto _tzcPat_SetHighHalfSourceHalf16 = inTurn<_tzcPat_SetHighHalfSource, _tzcPat_SetContainerType>;
constexpr auto _tzcPat_SetOperandNextRegister = _tzcPat_SetHighHalfSourceHalf16;

constexpr auto _tzcPat_SetDestEnableLowPair = loadPair<kFirstPair>;
constexpr auto _tzcPat_SetDestEnableHighPair = loadPair<kSecondPair>;
constexpr auto _tzcPat_SetPairs = unzipPair<kFirstPair, 0>;
constexpr auto _tzcPat_SetUpperDestPairs = inTurn<onDest<toUpperPart>, unzipPair<kFirstPair, 1>>;
constexpr auto _tzcPat_SetOddChannels = unzipPair<kSecondPair, 0>;
constexpr auto _tzcPat_SetUpperDestOddChannels = inTurn<onDest<toUpperPart>, unzipPair<kSecondPair, 1>>;

constexpr auto _tzcPat_SetUpperSwizzleB = inTurn<toLowPart, zipPair<kFirstPair>>;
constexpr auto _tzcPat_SetUpperOperandSwizzleB = inTurn<toUpperPart, zipPair<kFirstPair>>;
constexpr auto _tzcPat_SetUpperSwizzleA = inTurn<toLowPart, zipPair<kSecondPair>>;
constexpr auto _tzcPat_SetUpperOperandSwizzleA = inTurn<toUpperPart, zipPair<kSecondPair>>;
// The same where the offset is known,
constexpr auto _tzcPat_SetShiftUpperB = inTurn<onSource<1, setPairOffset<kFirstPair, 0>>, _tzcPat_SetUpperSwizzleB>;
constexpr auto _tzcPat_SetUpperShiftB = inTurn<onSource<1, setPairOffset<kFirstPair, kWordBytes>>, _tzcPat_SetUpperOperandSwizzleB>;
constexpr auto _tzcPat_SetShiftUpperA = inTurn<onSource<1, setPairOffset<kSecondPair, 0>>, _tzcPat_SetUpperSwizzleA>;
constexpr auto _tzcPat_SetUpperShiftA = inTurn<onSource<1, setPairOffset<kSecondPair, kWordBytes>>, _tzcPat_SetUpperOperandSwizzleA>;
// and what is added to it where it is not.
constexpr auto _tzcPat_SetSrc1I4DestInt = inTurn<onSource<1, setInt<kWordBytes>>, _tzcPat_SetEnableXIntType>;
constexpr auto _tzcPat_SetShiftForDestByte = inTurn<onSource<1, setPairOffset<kSecondPair, 0>>, _tzcPat_SetEnableXIntType>;
constexpr auto _tzcPat_SetShiftForDestByteB = inTurn<onSource<1, setPairOffset<kSecondPair, kWordBytes>>, _tzcPat_SetEnableXIntType>;

constexpr TZC_PATTERN kLoad[] = {
    // In front of an atomic a LOAD stands for the address. Its value may have readers of its own.
    {{match(NUR_OP_LOAD, o1, o2, o3).when(_tzcPat_SparesMatchedSources),
      match(kAnyOpcode, o4, o1, o5).when(isAtomicInMemory)},
     {emit(NUR_OP_LOAD, o1, o2, o3),
      emit(kSecondOpcode, o4, o2, o3, o5)}},
    {{match(NUR_OP_LOAD, o1, o2, o3),
      match(kAnyOpcode, o4, o1, o5).when(isAtomicInMemory)},
     {emit(kSecondOpcode, o4, o2, o3, o5)}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestCharP3)},
     {emit(kSameOpcode, t1(_tzcPat_SetContainerType), o2, o3),
      emit(NUR_OP_SWIZZLE, o1, t1, o3(_tzcPat_SetImmI0x840), o3(_tzcPat_SetImmI7Full))}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestShortP3)},
     {emit(kSameOpcode, t1(_tzcPat_SetContainerType), o2, o3),
      emit(NUR_OP_SWIZZLE, o1, t1, o3(_tzcPat_SetImmI0x420), o3(_tzcPat_SetImmI63Full))}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestPackedWide, destIs<takesTwoRegisters>)},
     {emit(kSameOpcode, o1(_tzcPat_SetDestHalfContainer), o2, o3),
      emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I16DestInt), o3),
      emit(kSameOpcode, o1(_tzcPat_SetOperandNextRegister), o2, t1)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestPacked)},
     {emit(kSameOpcode, o1(_tzcPat_SetContainerType), o2, o3)}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsCLLongXYOrOne)},
     {emit(kSameOpcode, t1(_tzcPat_SetDestEnableLowPair), o2, o3),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetPairs)),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetUpperDestPairs))}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsCLLongSplitEnable)},
     {emit(kSameOpcode, t1(_tzcPat_SetDestEnableLowPair), o2, o3),
      emit(NUR_OP_ADD, t2(_tzcPat_SetShiftForDestByte), o3),
      emit(kSameOpcode, t3(_tzcPat_SetDestEnableHighPair), o2, t2),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetPairs)),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetUpperDestPairs)),
      emit(NUR_OP_MOV, o1, t3(_tzcPat_SetOddChannels)),
      emit(NUR_OP_MOV, o1, t3(_tzcPat_SetUpperDestOddChannels))}},
};

constexpr TZC_PATTERN kStore[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc2CharP3)},
     {emit(NUR_OP_SWIZZLE, t1(_tzcPat_SetContainerTypeOfSrc0), o4,
           o3(_tzcPat_SetConstUniformIvec2), o3(_tzcPat_SetImmI0x111)),
      emit(kSameOpcode, o1(_tzcPat_SetFromPrevDest), o2, o3,
           t1(_tzcPat_SetContainerTypeOfPrevSrc0))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc2ShortP3)},
     {emit(NUR_OP_SWIZZLE, t1(_tzcPat_SetContainerTypeOfSrc0), o4, o3(_tzcPat_SetImmI0x20100),
           o3(_tzcPat_SetImmI0x333)),
      emit(kSameOpcode, o1(_tzcPat_SetFromPrevDest), o2, o3,
           t1(_tzcPat_SetContainerTypeOfPrevSrc0))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc2PackedWide)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetLowHalfDestHalf16)),
      emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I16DestInt), o3),
      emit(kSameOpcode, o1, o2, t1, o4(_tzcPat_SetHighHalfSourceHalf16))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc2Packed)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetContainerType))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc1ImmZero, _tzcPat_IsCLLongSingleHalf)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetShiftUpperB)),
      emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetUpperShiftB))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsSrc1ImmZero, _tzcPat_IsCLLongSplitEnableB)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetShiftUpperB)),
      emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetUpperShiftB)),
      emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetShiftUpperA)),
      emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetUpperShiftA))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsCLLongSingleHalf)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetUpperSwizzleB)),
      emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I4DestInt), o3),
      emit(kSameOpcode, o1, o2, t1, o4(_tzcPat_SetUpperOperandSwizzleB))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsCLLongSplitEnableB)},
     {emit(kSameOpcode, o1, o2, o3, o4(_tzcPat_SetUpperSwizzleB)),
      emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I4DestInt), o3),
      emit(kSameOpcode, o1, o2, t1, o4(_tzcPat_SetUpperOperandSwizzleB)),
      emit(NUR_OP_ADD, t2(_tzcPat_SetShiftForDestByte), o3),
      emit(kSameOpcode, o1, o2, t2, o4(_tzcPat_SetUpperSwizzleA)),
      emit(NUR_OP_ADD, t3(_tzcPat_SetShiftForDestByteB), o3),
      emit(kSameOpcode, o1, o2, t3, o4(_tzcPat_SetUpperOperandSwizzleA))}},
};

// An atomic that has only an address gets its offset.
constexpr TZC_PATTERN kAtomic[] = {
    {{match(kAnyOpcode, o1, o2, o3)},
     {emit(kSameOpcode, o1, o2, _(_tzcPat_SetImmInt0), o3)}},
};
// clang-format on

}  // namespace

PatternList memoryPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_L:
            return kLoad;
        case NUR_OP_STORE:
        case NUR_OP_STORE_L:
            return kStore;
        default:
            return isGlobalAtomic(opcode) ? PatternList(kAtomic) : PatternList();
    }
}

}  // namespace tzc
