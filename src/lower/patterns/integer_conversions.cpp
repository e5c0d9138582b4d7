// Conversions between integers. docs/lowering.md explains the words of the tables.
//
// Most take several steps. Say four ints become four packed unsigned bytes, with saturation:
//
//     CONVERT  uchar_P4 d.sat, int4 s     clamped to 0 and 255 first, then
//     CONVERT  uchar_P4 d, int4 t         a SWIZZLE takes the lowest byte of each
#include "lower/patterns/conversions.h"
#include "lower/patterns/long.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// Whether it is an integer of up to 32 bits.
bool isWordInt(const NUR_Operand* operand) {
    return isSmallInt(operand) || isInt32(operand);
}
bool isUnsignedWord(const NUR_Operand* operand) {
    return (isWordInt(operand) && isUnsigned(operand)) || isBool(operand);
}
bool isSignedWord(const NUR_Operand* operand) {
    return isWordInt(operand) && isSigned(operand);
}
bool narrows(PatternContext*, NUR_Inst* inst) {
    return componentBytes(inst->dest) < componentBytes(inst->src[0]);
}
bool widens(PatternContext*, NUR_Inst* inst) {
    return componentBytes(inst->dest) > componentBytes(inst->src[0]);
}

// ---- saturation

constexpr auto isSaturatedIntToInt =
    allOf<destIs<isSaturating, isWordInt>, sourceIs<0, isIntOrBool>, unless<sourceIs<0, isInt64>>>;

// Stands at the source. Types the destination, a temporary, to hold the components of that source.
void typeDestLikeConverted(PatternContext* context, NUR_Inst* inst, NUR_Operand* source) {
    if (isPacked(source)) return onDest<shapeLikeSource<0>>(context, inst, source);
    typeAsStep(context, inst->dest, componentOf(source));
}

// SELECT.GT to, value, bound, value. The action at `to` puts the bound into the slot `_`.
constexpr ReplacementRow clampAbove(Slot to, Slot value) {
    return emit(NUR_OP_SELECT, NUR_COND_GT, to(setUpperBound), value(typeDestLikeConverted), _,
                value);
}
constexpr ReplacementRow clampBelow(Slot to, Slot value) {
    return emit(NUR_OP_SELECT, NUR_COND_LT, to(setLowerBound), value(typeDestLikeConverted), _,
                value);
}

// ---- packed integers
//
// A SWIZZLE moves them as elements that are as wide as the narrower component. Of four bytes that
// become words, and back:
//
//     narrower      SWIZZLE  d, s     byte 4 * i, the lowest of each word, goes to byte i
//     wider,        MOV      d, 0
//      unsigned     SWIZZLE  d, s     byte i goes to byte 4 * i
//     wider,        SWIZZLE  t, s     byte i goes to all four bytes of its word
//      signed       RSHIFT   d, t, 24
//
// An unsigned source that lies in the register of the destination goes the way of the signed ones:
// the MOV would clear it.

uint32_t bytesTaken(const NUR_Operand* operand) {
    return isPacked(operand) ? componentBytes(operand) : kChannelBytes;
}

uint32_t narrowerComponent(const NUR_Inst* conversion) {
    const bool isSource = bytesTaken(conversion->src[0]) < bytesTaken(conversion->dest);
    return componentOf(isSource ? conversion->src[0] : conversion->dest);
}

bool widensPacked(PatternContext*, NUR_Inst* inst) {
    return bytesTaken(inst->dest) > bytesTaken(inst->src[0]);
}
bool widensOverZeros(PatternContext* context, NUR_Inst* inst) {
    return widensPacked(context, inst) && isUnsigned(inst->src[0]) &&
           !shareRegister(inst->dest, inst->src[0]);
}

// The elements that the SWIZZLE moves. Four bytes that become words go to the lowest byte of each,
// or to all four.
Selection selectElements(const PatternContext* context, bool fillsComponents) {
    const NUR_Operand* dest = context->matched->dest;
    const uint32_t elementBytes = builtinType(narrowerComponent(context->matched)).byteSize;
    const uint32_t destStep = bytesTaken(dest) / elementBytes;
    const uint32_t sourceStep = bytesTaken(context->matched->src[0]) / elementBytes;
    const uint32_t copies = fillsComponents ? destStep : 1;
    const uint32_t count = countComponents(dest);
    Selection selection(elementBytes);
    uint32_t component = 0;
    for (uint32_t to = 0; to < kRegisterBytes / elementBytes && component < count; to += destStep) {
        if (!nurEnableHas(dest->swizzle, to * elementBytes / kChannelBytes)) continue;
        for (uint32_t i = 0; i < copies; ++i) selection.add(to + i, component * sourceStep);
        ++component;
    }
    return selection;
}

Selection convertedElements(const PatternContext* context, const NUR_Inst*) {
    return selectElements(context, /*fillsComponents=*/true);
}
Selection elementsOverZeros(const PatternContext* context, const NUR_Inst*) {
    return selectElements(context, /*fillsComponents=*/false);
}

void typeAsElements(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t channels =
        operand->isDest ? static_cast<uint32_t>(std::bit_width(uint32_t{operand->swizzle}))
                        : typeInfo(operand).channels;
    operand->typeId = packedType(narrowerComponent(context->matched), channels);
}

// The shape of the destination with the sign of the source, by which the shift fills.
void typeLikeDestWithSourceSign(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const NUR_Inst* conversion = context->matched;
    operand->typeId = NUR_TypeId_ConvertIntegerType(context->shader, conversion->dest->typeId,
                                                    !isSigned(conversion->src[0]));
    clearModifiers(operand);
}

void setWideningShift(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const NUR_Inst* conversion = context->matched;
    becomeNumber(operand, NUR_TYPE_UINT,
                 8 * (bytesTaken(conversion->dest) - bytesTaken(conversion->src[0])));
}

constexpr ReplacementRow fillWithElements(Slot to, Slot from) {
    return emit(NUR_OP_SWIZZLE, to, from, o2(setSelectors<convertedElements>),
                o2(inTurn<setByteMask<convertedElements>, markFullWrite>));
}

constexpr auto hasPackedSide = allOf<anyOf<destIs<isPacked>, sourceIs<0, isPacked>>,
                                     destIs<isWordInt>, sourceIs<0, isIntOrBool>>;
constexpr auto unpacksToOtherThanWords =
    allOf<sourceIs<0, isPacked, isSmallInt>, unless<destIs<isInt32>>,
          unless<destIs<isPacked, isSmallInt>>>;
constexpr auto packsFromOtherThanWords =
    allOf<destIs<isPacked, isSmallInt>, anyOf<sourceIs<0, isSmallInt>, sourceIs<0, isInt64>>,
          unless<sourceIs<0, isPacked>>>;

// ---- small integers
//
// A register holds one extended as the type that has written it, which may be read as another. So
// only the integer's own bits count.

uint32_t narrowerBits(const PatternContext* context) {
    const NUR_Inst* conversion = context->matched;
    return 8 * std::min(componentBytes(conversion->dest), componentBytes(conversion->src[0]));
}
void setExtendingShift(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, 32 - narrowerBits(context));
}
void setExtendingMask(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, (1u << narrowerBits(context)) - 1);
}

constexpr auto shiftSignBack =
    inTurn<onSource<1, setExtendingShift>, onSource<0, asInt>, onDest<asInt>>;

// ---- 64-bit integers

constexpr auto isSignedIntToLong = allOf<writesLong, sourceIs<0, isSignedWord>>;
constexpr auto isUnsignedIntToLong = allOf<writesLong, sourceIs<0, isUnsignedWord>>;
constexpr auto cutsLong =
    allOf<sourceIs<0, isInt64, isUnmodified>, unless<destIs<isSaturating>>, splitsLongs>;

// The low words of a 64-bit operand, with its sign.
void toSignedLowPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t word = wordOf(operand);
    toLowPart(context, inst, operand);
    _tzcLOWER_SetComponentType(operand, word);
}

// clang-format off
constexpr TZC_PATTERN kBetweenInts[] = {
    // Components that leave a packed vector become words first,
    {{match(NUR_OP_CONVERT, o1, o2).when(unpacksToOtherThanWords)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadComponents))},
     TZC_PATTERN_RESUME_AT_NEW},
    // and so does a small integer that becomes 64 bits wide.
    {{match(NUR_OP_CONVERT, o1, o2).when(sourceIs<0, isSmallInt>, writesLong)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},

    // ---- saturation: clamp in the type of the source, where the destination cannot hold it
    //
    //     source      destination                bounds
    //     signed      narrower                   both
    //     unsigned    no wider                   upper
    //     signed      unsigned, not narrower     lower
    //     all others                             none

    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedIntToInt, sourceIs<0, isSigned>, narrows)},
     {clampAbove(t1, o2),
      clampBelow(t2, t1),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedIntToInt, sourceIs<0, isUnsigned>, unless<widens>)},
     {clampAbove(t1, o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedIntToInt, sourceIs<0, isSigned>, destIs<isUnsigned>)},
     {clampBelow(t1, o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedIntToInt)},
     {emit(NUR_OP_CONVERT, o1(dropModifiers), o2)},
     TZC_PATTERN_RESUME_AT_NEW},

    // ---- packed integers

    {{match(NUR_OP_CONVERT, o1, o2).when(packsFromOtherThanWords, unless<destIs<isSaturating>>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(hasPackedSide, widensOverZeros)},
     {emit(NUR_OP_MOV, o1(inTurn<dropModifiers, asUint>), kUint<0>),
      emit(NUR_OP_SWIZZLE, o1(inTurn<dropModifiers, typeAsElements>), o2(typeAsElements),
           o2(setSelectors<elementsOverZeros>), o2(setByteMask<elementsOverZeros>))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(hasPackedSide, widensPacked)},
     {fillWithElements(t1(typeAsElements), o2),
      emit(NUR_OP_RSHIFT, o1(typeLikeDestWithSourceSign), t1(typeLikeDestWithSourceSign),
           _(setWideningShift))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(hasPackedSide, unless<sourceIs<0, isInt64>>)},
     {fillWithElements(o1(dropModifiers), o2(typeAsElements))}},

    // ---- 64-bit integers are two words; a smaller one gets its upper word from its sign, or 0

    // Saturated to an unsigned result, a negative one becomes 0; to a signed one, it has room.
    {{match(NUR_OP_CONVERT, o1, o2).when(isSignedIntToLong, destIs<isSaturating, isUnsigned>)},
     {emit(NUR_OP_CMP, NUR_COND_GT, t1(asInt), o2, kInt<0>, o2),
      emit(NUR_OP_MOV, o1(inTurn<toLowPart, dropModifiers>), t1),
      emit(NUR_OP_MOV, o1(inTurn<toUpperPart, dropModifiers>), kInt<0>)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSignedIntToLong, destIs<isSaturating, isSigned>)},
     {emit(NUR_OP_CONVERT, o1(inTurn<toSignedLowPart, dropModifiers>), o2),
      emit(NUR_OP_SELECT, NUR_COND_GEZ, o1(inTurn<toUpperPart, dropModifiers>), o2, kInt<0>,
           kInt<-1>)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSignedIntToLong)},
     {emit(NUR_OP_RSHIFT, t1(asInt), o2, kInt<31>),
      emit(NUR_OP_MOV, o1(inTurn<toSignedLowPart, dropModifiers>), o2),
      emit(NUR_OP_MOV, o1(inTurn<toUpperPart, dropModifiers>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isUnsignedIntToLong)},
     {emit(NUR_OP_MOV, o1(inTurn<toLowPart, dropModifiers>), o2),
      emit(NUR_OP_MOV, o1(inTurn<toUpperPart, dropModifiers>), kInt<0>)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(cutsLong, destIs<isWordInt>)},
     {emit(NUR_OP_CONVERT, o1, o2(toSignedLowPart))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(cutsLong, destIs<isInt64>)},
     {emit(NUR_OP_MOV, o1, o2(bothToLowPart)),
      emit(NUR_OP_MOV, o1, o2(bothToUpperPart))}},

    // ---- other widths: a number is cut by a mask, and a signed one gets its sign back by a shift
    // up and down again
    //
    //     source            destination                 becomes
    //     signed, small     wider                       shifts
    //                       wider, unsigned, small      shifts to an int, then a mask (1)
    //     unsigned, small   wider                       mask
    //     any               signed, small, no wider     shifts (1), else a mask
    //                       unsigned, small, no wider   mask
    //     int, uint         uint, int                   stays a CONVERT, as no row takes it
    //
    // (1) where the chip keeps small integers extended, as extendsSmallInts() says. Chips with
    // TZC_HW_IMMEDIATES convert all of these themselves.

    {{match(NUR_OP_CONVERT, o1, o2)
          .when(chipHas<TZC_HW_IMMEDIATES>, destIs<isIntOrBool>, sourceIs<0, isIntOrBool>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(extendsSmallInts, widens, sourceIs<0, isSmallInt, isSigned>,
                destIs<isSmallInt, isUnsigned>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .whenAny(allOf<destIs<isWordInt>, widens, sourceIs<0, isSmallInt, isSigned>>,
                   allOf<destIs<isSmallInt, isSigned>, unless<widens>, extendsSmallInts>)},
     {emit(NUR_OP_LSHIFT, t1(by<setExtendingShift, asUint>), o2),
      emit(NUR_OP_RSHIFT, o1(shiftSignBack), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .whenAny(destIs<isSmallInt>, allOf<destIs<isInt32>, sourceIs<0, isSmallInt>>)},
     {emit(NUR_OP_AND_BITWISE, o1(by<setExtendingMask, asUint>), o2)}},
};
// clang-format on

}  // namespace

PatternList integerConversions() {
    return kBetweenInts;
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_INTEGER_CONVERSIONS
#include "lower/patterns/established_names.h"
