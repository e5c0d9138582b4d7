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

// ---- containers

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

void typeDestAsContainerOfSource0(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    typeDestAs(inst, containerOf(inst->src[0]));
}

void typeAsContainerOfPrevious(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = containerOf(inst->prev->src[0]);
    operand->swizzle = NUR_TypeId_Conv2Swizzle(operand->typeId);
}

void shapeLikePreviousDest(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = inst->prev->dest->typeId;
    operand->swizzle = inst->prev->dest->swizzle;
}

bool takesTwoRegisters(const NUR_Operand* operand) {
    return typeInfo(operand).regCount == 2;
}

// ---- 64-bit components
//
// One access takes at most two of them: those in xy, or those in zw. The first enabled component
// lies at the address itself. In memory the words of a component are neighbours, in registers its
// upper word lies in the next register. So a LOAD of two longs into r.zw becomes
//
//     LOAD  t.xyzw, address, offset
//     MOV   r.zw, t.xz             the low words
//     MOV   (r + 1).zw, t.yw       the upper words
//
// A STORE writes the low words as xz, and then, 4 bytes further on, the upper words as xz.

constexpr int32_t kWordBytes = 4;
constexpr int32_t kLongBytes = 2 * kWordBytes;

enum Pair : uint32_t {
    kFirstPair,
    kSecondPair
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

// The distance in memory from the first enabled component to the pair, plus `further` bytes.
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

// Selectors and byte masks of SWIZZLEs. They are numbers, which stand in the place of just any
// operand. Four bits name the component that comes from the old value: 0x840 are the bytes 0, 4 and
// 8, the first of three channels. A mask of 0x7 writes three bytes. So three components that lie
// one to a channel are packed,
constexpr auto packThreeBytes = setInt<0x840>;
constexpr auto intoThreeBytes = inTurn<setInt<0x7>, markFullWrite>;
constexpr auto packThreeShorts = setInt<0x420>;
constexpr auto intoThreeShorts = inTurn<setInt<0x3f>, markFullWrite>;
// and unpacked again: the bytes 0, 4 and 8 get the components 0, 1 and 2. The selector of byte 8 is
// in a second word.
constexpr auto unpackThreeBytes = setUniform<NUR_TYPE_INT_X2, 0x10000, 2>;
constexpr auto intoByteOfEachChannel = inTurn<setInt<0x111>, markFullWrite>;
constexpr auto unpackThreeShorts = setInt<0x20100>;
constexpr auto intoShortOfEachChannel = inTurn<setInt<0x333>, markFullWrite>;

constexpr auto isCharP3 = hasType<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>;
constexpr auto isShortP3 = hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3, NUR_TYPE_HALF_P3>;
constexpr auto writesLongsOfBothPairs = allOf<writesLong, destIs<takesTwoRegisters, hasBothPairs>>;
constexpr auto writesLongsOfOnePair =
    allOf<writesLong, destIs<takesTwoRegisters>, unless<destIs<hasBothPairs>>>;

// Of what was loaded for a pair, the low or the upper words of its components,
template <Pair pair>
constexpr auto takeLowWords = unzipPair<pair, 0>;
template <Pair pair>
constexpr auto takeUpperWords = inTurn<onDest<toUpperPart>, unzipPair<pair, 1>>;
// and of the value that is stored.
template <Pair pair>
constexpr auto lowWords = inTurn<toLowPart, zipPair<pair>>;
template <Pair pair>
constexpr auto upperWords = inTurn<toUpperPart, zipPair<pair>>;
// The same, with the offset of the words as the second source.
template <Pair pair>
constexpr auto lowWordsAtOffset = inTurn<onSource<1, setPairOffset<pair, 0>>, lowWords<pair>>;
template <Pair pair>
constexpr auto upperWordsAtOffset =
    inTurn<onSource<1, setPairOffset<pair, kWordBytes>>, upperWords<pair>>;

// clang-format off
constexpr TZC_PATTERN kLoad[] = {
    // In front of an atomic a LOAD stands for the address. Its value may have readers of its own.
    {{match(NUR_OP_LOAD, o1, o2, o3),
      match(kAnyOpcode, o4, o1, o5).when(isAtomicInMemory)},
     {emit(NUR_OP_LOAD, o1, o2, o3),
      emit(kSecondOpcode, o4, o2, o3, o5)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isCharP3>)},
     {emit(kSameOpcode, t1(typeAsContainer), o2, o3),
      emit(NUR_OP_SWIZZLE, o1, t1, o3(packThreeBytes), o3(intoThreeBytes))}},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isShortP3>)},
     {emit(kSameOpcode, t1(typeAsContainer), o2, o3),
      emit(NUR_OP_SWIZZLE, o1, t1, o3(packThreeShorts), o3(intoThreeShorts))}},
    // Two registers, one after the other
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPacked, takesTwoRegisters>)},
     {emit(kSameOpcode, o1(inTurn<toLowHalf, typeAsContainer>), o2, o3),
      emit(NUR_OP_ADD, t1(by<setInt<kRegisterBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1(inTurn<toHighHalf, typeAsContainer>), o2, t1)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPacked>)},
     {emit(kSameOpcode, o1(typeAsContainer), o2, o3)}},
    // 64-bit components
    {{match(kAnyOpcode, o1, o2, o3).when(writesLongsOfOnePair)},
     {emit(kSameOpcode, t1(loadPair<kFirstPair>), o2, o3),
      emit(NUR_OP_MOV, o1, t1(takeLowWords<kFirstPair>)),
      emit(NUR_OP_MOV, o1, t1(takeUpperWords<kFirstPair>))}},
    {{match(kAnyOpcode, o1, o2, o3).when(writesLongsOfBothPairs)},
     {emit(kSameOpcode, t1(loadPair<kFirstPair>), o2, o3),
      emit(NUR_OP_ADD, t2(by<setPairOffset<kSecondPair, 0>, writeIntX>), o3),
      emit(kSameOpcode, t3(loadPair<kSecondPair>), o2, t2),
      emit(NUR_OP_MOV, o1, t1(takeLowWords<kFirstPair>)),
      emit(NUR_OP_MOV, o1, t1(takeUpperWords<kFirstPair>)),
      emit(NUR_OP_MOV, o1, t3(takeLowWords<kSecondPair>)),
      emit(NUR_OP_MOV, o1, t3(takeUpperWords<kSecondPair>))}},
};

constexpr TZC_PATTERN kStore[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isCharP3>)},
     {emit(NUR_OP_SWIZZLE, t1(typeDestAsContainerOfSource0), o4, o3(unpackThreeBytes),
           o3(intoByteOfEachChannel)),
      emit(kSameOpcode, o1(shapeLikePreviousDest), o2, o3, t1(typeAsContainerOfPrevious))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isShortP3>)},
     {emit(NUR_OP_SWIZZLE, t1(typeDestAsContainerOfSource0), o4, o3(unpackThreeShorts),
           o3(intoShortOfEachChannel)),
      emit(kSameOpcode, o1(shapeLikePreviousDest), o2, o3, t1(typeAsContainerOfPrevious))}},
    // Two registers, one after the other
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isPacked, takesTwoRegisters>)},
     {emit(kSameOpcode, o1, o2, o3, o4(inTurn<toLowHalf, typeAsContainer>)),
      emit(NUR_OP_ADD, t1(by<setInt<kRegisterBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(inTurn<toHighHalf, typeAsContainer>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<2, isPacked>)},
     {emit(kSameOpcode, o1, o2, o3, o4(typeAsContainer))}},
    // 64-bit components. Behind an offset of 0 those of the words are numbers, else sums.
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<1, isZero>, writesLongsOfOnePair)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWordsAtOffset<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3, o4(upperWordsAtOffset<kFirstPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(sourceIs<1, isZero>, writesLongsOfBothPairs)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWordsAtOffset<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3, o4(upperWordsAtOffset<kFirstPair>)),
      emit(kSameOpcode, o1, o2, o3, o4(lowWordsAtOffset<kSecondPair>)),
      emit(kSameOpcode, o1, o2, o3, o4(upperWordsAtOffset<kSecondPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(writesLongsOfOnePair)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWords<kFirstPair>)),
      emit(NUR_OP_ADD, t1(by<setInt<kWordBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(upperWords<kFirstPair>))}},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(writesLongsOfBothPairs)},
     {emit(kSameOpcode, o1, o2, o3, o4(lowWords<kFirstPair>)),
      emit(NUR_OP_ADD, t1(by<setInt<kWordBytes>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t1, o4(upperWords<kFirstPair>)),
      emit(NUR_OP_ADD, t2(by<setPairOffset<kSecondPair, 0>, writeIntX>), o3),
      emit(kSameOpcode, o1, o2, t2, o4(lowWords<kSecondPair>)),
      emit(NUR_OP_ADD, t3(by<setPairOffset<kSecondPair, kWordBytes>, writeIntX>), o3),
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
