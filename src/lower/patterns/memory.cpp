// Loads, stores and atomics. Memory is reached in whole channels, so packed vectors go as the
// vector of their size, their container, and 64-bit components as two words each.
// docs/lowering.md explains the words of the tables.
//
//     LOAD   result, base address, offset
//     STORE  nothing, base address, offset, value
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"
#include "nur/code/opcode_classes.h"

namespace tzc {

using namespace notation;

namespace {

bool takesTwoRegisters(const NUR_Operand* operand) {
    return typeInfo(operand).regCount == 2;
}

// ---- packed vectors go as their container

// Three components go one to a channel, and a SWIZZLE packs or unpacks them. It moves bits, so that
// halves are as good as integers.
uint32_t containerOf(const NUR_Operand* operand) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (type.componentCount == 3)
        return vectorType(isFloat(operand) ? NUR_TYPE_USHORT + 0u : type.componentTypeId, 3);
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

// Types the operand, and the destination, as the container of the operand.
void typeAsContainer(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = containerOf(operand);
    typeDestAs(inst, operand->typeId);
}

constexpr auto isCharP3 = hasType<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>;
constexpr auto isShortP3 = hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3, NUR_TYPE_HALF_P3>;

// The selectors and the mask by which a SWIZZLE packs three components that lie one to a channel.
// Of bytes these are the bytes 0, 4 and 8, which go to the bytes 0, 1 and 2.
constexpr Slot kCharOfEachChannel = kInt<0x840>, kIntoThreeChars = kInt<0x7>;
constexpr Slot kShortOfEachChannel = kInt<0x420>, kIntoThreeShorts = kInt<0x3f>;
// Those by which it unpacks them. The bytes 0, 4 and 8 get the bytes 0, 1 and 2: as there are more
// than eight selectors, they take two words.
constexpr auto setThreeChars = setUniform<NUR_TYPE_INT_X2, 0x10000, 2>;
constexpr Slot kThreeShorts = kInt<0x20100>;
constexpr Slot kIntoCharOfEachChannel = kInt<0x111>, kIntoShortOfEachChannel = kInt<0x333>;

// ---- 64-bit components go as two words each
//
// In memory these are neighbours. In registers the upper word lies in the next register, r + 1
// here. One access takes at most two components, a pair: those in xy, or those in zw. So a LOAD of
// two longs into r.zw, and a STORE of them, become
//
//     LOAD   t1.xyzw, address, offset         STORE  .xz, address, offset, r.zzww
//     MOV    r.zw,       t1.xz                ADD    t1, offset, 4
//     MOV    (r + 1).zw, t1.yw                STORE  .xz, address, t1, (r + 1).zzww
//
// and those of four longs in r.xyzw
//
//     LOAD   t1.xyzw, address, offset         STORE  .xz, address, offset, r.xxyy
//     ADD    t2, offset, 16                   ADD    t1, offset, 4
//     LOAD   t3.xyzw, address, t2             STORE  .xz, address, t1, (r + 1).xxyy
//     MOV    r.xy,       t1.xz                ADD    t2, offset, 16
//     MOV    (r + 1).xy, t1.yw                STORE  .xz, address, t2, r.zzww
//     MOV    r.zw,       t3.xz                ADD    t3, offset, 20
//     MOV    (r + 1).zw, t3.yw                STORE  .xz, address, t3, (r + 1).zzww

constexpr int32_t kWordBytes = 4;
constexpr int32_t kLongBytes = 2 * kWordBytes;

enum Pair : uint32_t {
    kFirstPair,
    kSecondPair
};
enum Word : uint32_t {
    kLowWord,
    kUpperWord
};

// Where neither x nor y is enabled, those in zw are the first pair, and there is no second.
uint32_t channelsOf(const PatternContext* context, Pair pair) {
    const uint32_t enable = context->matched->dest->swizzle;
    return pair == kFirstPair && enable & NUR_ENABLE_XY ? enable & NUR_ENABLE_XY
                                                        : enable & NUR_ENABLE_ZW;
}

bool hasBothPairs(const NUR_Operand* dest) {
    return dest->swizzle & NUR_ENABLE_XY && dest->swizzle & NUR_ENABLE_ZW;
}
constexpr auto writesTwoPairs = allOf<writesLong, destIs<takesTwoRegisters, hasBothPairs>>;
constexpr auto writesOnePair =
    allOf<writesLong, destIs<takesTwoRegisters>, unless<destIs<hasBothPairs>>>;

// How far a word of the pair lies behind the address, which is that of the first enabled component.
template <Pair pair, Word word>
void setOffsetOf(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t skipped =
        firstChannel(channelsOf(context, pair)) - firstChannel(context->matched->dest->swizzle);
    becomeNumber(operand, NUR_TYPE_INT, skipped * kLongBytes + word * kWordBytes);
}

// At the destination of a LOAD: it gets both words of each component of the pair.
template <Pair pair>
void loadPair(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const uint32_t count = channelCount(channelsOf(context, pair));
    typeDestAs(inst, vectorType(NUR_TYPE_UINT, 2 * count));
}

// At the source of a MOV, t1.xz above: reads this word of each component that was loaded. It also
// leaves the destination only the channels of the pair: r.xyzw becomes r.xy.
template <Pair pair, Word word>
void unzip(PatternContext* context, NUR_Inst* inst, NUR_Operand* loaded) {
    const uint32_t channels = channelsOf(context, pair);
    const uint32_t last = std::has_single_bit(channels) ? word + 0u : word + 2u;
    loaded->swizzle = NUR_SWIZZLE(word, last, word, last);
    inst->dest->swizzle = channels;
    loaded->typeId = inst->dest->typeId = vectorType(NUR_TYPE_UINT, enabledCount(inst->dest));
}

// At the value of a STORE, r.xxyy above: reads one word of each component of the pair. It also
// makes the destination .xz, so that the other words in memory stay as they are.
template <Pair pair>
void zip(PatternContext* context, NUR_Inst* inst, NUR_Operand* data) {
    const uint32_t channels = channelsOf(context, pair);
    const uint32_t first = firstChannel(channels);
    const uint32_t last = std::has_single_bit(channels) ? first : first + 1;
    data->swizzle = NUR_Swizzle_Compose(data->swizzle, NUR_SWIZZLE(first, first, last, last));
    inst->dest->swizzle = first == last ? NUR_ENABLE_X : NUR_ENABLE_XZ;
    inst->dest->typeId = vectorType(NUR_TYPE_UINT, enabledCount(inst->dest));
}
// toLowPart makes the value r, and toUpperPart r + 1.
template <Pair pair>
constexpr auto lowWords = inTurn<toLowPart, zip<pair>>;
template <Pair pair>
constexpr auto upperWords = inTurn<toUpperPart, zip<pair>>;

// ---- the patterns

bool isAtomicInMemory(PatternContext*, NUR_Inst* inst) {
    return isGlobalAtomic(inst->opcode);
}

// clang-format off
constexpr TZC_PATTERN kLoad[] = {
    // In front of an atomic a LOAD stands for the address. Its value may have readers of its own.
    {{match(NUR_OP_LOAD, o1, o2, o3),
      match(kAnyOpcode, o4, o1, o5).when(isAtomicInMemory)},
     {emit(NUR_OP_LOAD, o1, o2, o3),
      emit(kSecondOpcode, o4, o2, o3, o5)},
     TZC_PATTERN_SAVES_SOURCES},
    // packed vectors
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isCharP3>)},
     {emit(kSameOpcode, t1(typeAsContainer), o2, o3),
      emit(NUR_OP_SWIZZLE, o1(markFullWrite), t1, kCharOfEachChannel, kIntoThreeChars)}},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isShortP3>)},
     {emit(kSameOpcode, t1(typeAsContainer), o2, o3),
      emit(NUR_OP_SWIZZLE, o1(markFullWrite), t1, kShortOfEachChannel, kIntoThreeShorts)}},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPacked, takesTwoRegisters>)},
     {emit(kSameOpcode, o1(inTurn<toLowHalf, typeAsContainer>), o2, o3),
      emit(NUR_OP_ADD, t1(by<setInt<kRegisterBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1(inTurn<toHighHalf, typeAsContainer>), o2, t1)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPacked>)},
     {emit(kSameOpcode, o1(typeAsContainer), o2, o3)}},
    // 64-bit components
    {{match(kAnyOpcode, o1, o2, o3).when(writesOnePair)},
     {emit(kSameOpcode, t1(loadPair<kFirstPair>), o2, o3),
      emit(NUR_OP_MOV, o1, t1(unzip<kFirstPair, kLowWord>)),
      emit(NUR_OP_MOV, o1(toUpperPart), t1(unzip<kFirstPair, kUpperWord>))}},
    {{match(kAnyOpcode, o1, o2, o3).when(writesTwoPairs)},
     {emit(kSameOpcode, t1(loadPair<kFirstPair>), o2, o3),
      emit(NUR_OP_ADD, t2(by<setOffsetOf<kSecondPair, kLowWord>, writeIntX>), o3),
      emit(kSameOpcode, t3(loadPair<kSecondPair>), o2, t2),
      emit(NUR_OP_MOV, o1, t1(unzip<kFirstPair, kLowWord>)),
      emit(NUR_OP_MOV, o1(toUpperPart), t1(unzip<kFirstPair, kUpperWord>)),
      emit(NUR_OP_MOV, o1, t3(unzip<kSecondPair, kLowWord>)),
      emit(NUR_OP_MOV, o1(toUpperPart), t3(unzip<kSecondPair, kUpperWord>))}},
};

constexpr TZC_PATTERN kStore[] = {
    // packed vectors
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isCharP3>)},
     {emit(NUR_OP_SWIZZLE, t1(inTurn<typeLikeSource0, typeAsContainer, markFullWrite>), o4,
           o3(setThreeChars), kIntoCharOfEachChannel),
      emit(kSameOpcode, o1(shapeLikeSource<2>), o2, o3, t1)}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isShortP3>)},
     {emit(NUR_OP_SWIZZLE, t1(inTurn<typeLikeSource0, typeAsContainer, markFullWrite>), o4,
           kThreeShorts, kIntoShortOfEachChannel),
      emit(kSameOpcode, o1(shapeLikeSource<2>), o2, o3, t1)}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isPacked, takesTwoRegisters>)},
     {emit(kSameOpcode, o1, o2, o3, o4(inTurn<toLowHalf, typeAsContainer>)),
      emit(NUR_OP_ADD, t1(by<setInt<kRegisterBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(inTurn<toHighHalf, typeAsContainer>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isPacked>)},
     {emit(kSameOpcode, o1, o2, o3, o4(typeAsContainer))}},
    // 64-bit components; if the offset is 0, numbers take the place of the sums t1, t2 and t3
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<1, isZero>, writesOnePair)},
     {emit(kSameOpcode, o1, o2, o3(setOffsetOf<kFirstPair, kLowWord>),
           o4(lowWords<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3(setOffsetOf<kFirstPair, kUpperWord>),
           o4(upperWords<kFirstPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<1, isZero>, writesTwoPairs)},
     {emit(kSameOpcode, o1, o2, o3(setOffsetOf<kFirstPair, kLowWord>),
           o4(lowWords<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3(setOffsetOf<kFirstPair, kUpperWord>),
           o4(upperWords<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3(setOffsetOf<kSecondPair, kLowWord>),
           o4(lowWords<kSecondPair>)),
      emit(kSameOpcode, o1, o2, o3(setOffsetOf<kSecondPair, kUpperWord>),
           o4(upperWords<kSecondPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(writesOnePair)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWords<kFirstPair>)),
      emit(NUR_OP_ADD, t1(by<setInt<kWordBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(upperWords<kFirstPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(writesTwoPairs)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWords<kFirstPair>)),
      emit(NUR_OP_ADD, t1(by<setInt<kWordBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(upperWords<kFirstPair>)),
      emit(NUR_OP_ADD, t2(by<setOffsetOf<kSecondPair, kLowWord>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t2, o4(lowWords<kSecondPair>)),
      emit(NUR_OP_ADD, t3(by<setOffsetOf<kSecondPair, kUpperWord>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t3, o4(upperWords<kSecondPair>))}},
};

// An atomic that has only an address gets its offset. Compare-and-exchange has its two values in
// one operand.
constexpr TZC_PATTERN kAtomic[] = {
    {{match(kAnyOpcode, o1, o2, o3)},
     {emit(kSameOpcode, o1, o2, kInt<0>, o3)}},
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

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MEMORY
#include "lower/patterns/established_names.h"
