// Conversions that the chip does not do in one instruction. Each pattern takes one step (a clamp, a
// rounding, the way into or out of a packed or a 64-bit value), and leaves a simpler conversion to
// the patterns after it.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"
#include "tzc/nur/shader.h"

namespace tzc {

using namespace notation;

namespace {

// ---- what is converted into what

bool isSaturating(const NUR_Operand* dest) {
    return dest->modifier != NUR_DSTMOD_NONE;
}
// RTP rounds up, and RTN down.
template <NUR_Rounding rounding>
bool isRounded(const NUR_Operand* dest) {
    return dest->rounding == rounding;
}
bool isSmallInt(const NUR_Operand* operand) {
    return isInt8(operand) || isInt16(operand);
}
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
constexpr auto isHalf = hasComponent<NUR_TYPE_HALF>;
constexpr auto isFloat32 = hasComponent<NUR_TYPE_FLOAT>;

bool narrows(PatternContext*, NUR_Inst* inst) {
    return componentBytes(inst->dest) < componentBytes(inst->src[0]);
}
bool widens(PatternContext*, NUR_Inst* inst) {
    return componentBytes(inst->dest) > componentBytes(inst->src[0]);
}

// Whether the chip keeps 8- and 16-bit integers extended to 32 bits.
bool extendsSmallInts(PatternContext* context, NUR_Inst* inst) {
    return lowering(context).hasIntTypeField && !chipHas<TZC_HW_NARROW_INT>(context, inst);
}

// ---- types on the way

uint32_t wordOf(const NUR_Operand* operand) {
    return isFloat(operand) ? NUR_TYPE_FLOAT : isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
}

void widenSmallInt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isSmallInt(operand) && !isPacked(operand) && extendsSmallInts(context, inst)) {
        _tzcLOWER_SetComponentType(operand, wordOf(operand));
    }
}

void clearSaturation(PatternContext*, NUR_Inst*, NUR_Operand* dest) {
    dest->modifier = NUR_DSTMOD_NONE;
}

// Types the temporary between two steps of the conversion. When either side is packed, its
// components fill the channels from x on; else each stays in its channel.
void typeAsStep(const PatternContext* context, NUR_Operand* dest, uint32_t componentTypeId) {
    const NUR_Inst* conversion = context->matched;
    const uint32_t count = countComponents(conversion->dest);
    dest->typeId = vectorType(componentTypeId, count);
    if (isPacked(conversion->dest) || isPacked(conversion->src[0])) {
        dest->swizzle = leadingChannels(count);
    }
}

void typeAsSourceWords(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    typeAsStep(context, inst->dest, wordOf(context->matched->src[0]));
}
void typeAsFloats(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    typeAsStep(context, inst->dest, NUR_TYPE_FLOAT);
}

// What the packed destination will hold, rounded and saturated, but one component to a channel.
void typeAsPackedComponents(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* packed = context->matched->dest;
    typeAsStep(context, inst->dest, componentOf(packed));
    inst->dest->rounding = packed->rounding;
    inst->dest->modifier = packed->modifier;
}

// Types a temporary that holds the components of the source.
void typeLikeConverted(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isPacked(operand)) return onDest<shapeLikeSource<0>>(context, inst, operand);
    typeAsStep(context, inst->dest, componentOf(operand));
}

// The components of a packed source count from x on. Those of a packed destination do so too.
void spreadComponents(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (!isPacked(inst->dest)) spreadOverDest(context, inst, operand);
}

// ---- modifiers of halves that are converted by their bits: they go to the side of the float

bool hasModifier(PatternContext*, NUR_Inst* inst) {
    return inst->dest->modifier || inst->src[0]->modifier;
}
void takeSaturation(PatternContext* context, NUR_Inst*, NUR_Operand* dest) {
    dest->modifier = context->matched->dest->modifier;
}
void takeSourceModifiers(PatternContext* context, NUR_Inst*, NUR_Operand* source) {
    source->modifier = context->matched->src[0]->modifier;
    source->modifierOrder = context->matched->src[0]->modifierOrder;
}

// ---- clamps

// Stands at the destination, and makes the second source the least or the greatest number that the
// conversion can give. As a float, the upper bound of a 32-bit integer is rounded up by one. The
// conversion to such an integer saturates by itself.
template <bool isUpper>
void setBound(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* target = context->matched->dest;
    const int64_t range = int64_t{1} << (8 * componentBytes(target));
    const int64_t lowest = isSigned(target) ? -range / 2 : 0;
    const int64_t bound = isUpper ? lowest + range - 1 : lowest;
    const NUR_Operand* value = inst->src[0];
    becomeNumber(inst->src[1], componentOf(value),
                 isFloat(value) ? std::bit_cast<uint32_t>(static_cast<float>(bound))
                                : static_cast<uint32_t>(bound));
}

// ---- packed integers
//
// Both sides are seen as elements as wide as the narrower component. Narrowing takes the lowest
// element of each component. Widening puts an unsigned element into a cleared component; else it
// fills the component with copies, and a shift makes the number. So from four bytes to four words,
// byte i goes to byte 4 * i of a cleared register. A signed one goes to all four bytes of its word,
// which is then shifted right by 24.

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

// Whether the destination is cleared before the components are put in. It must not share a register
// with the source, which would be cleared too.
bool widensOverZeros(const NUR_Inst* conversion) {
    const NUR_Operand* source = conversion->src[0];
    return bytesTaken(conversion->dest) > bytesTaken(source) && isUnsigned(source) &&
           !shareRegister(conversion->dest, source);
}
bool widensByShift(PatternContext* context, NUR_Inst* inst) {
    return widensPacked(context, inst) && !widensOverZeros(inst);
}

// Clears the destination in front of a SWIZZLE that widens; no other conversion needs the move.
void setZeroOrDropMove(PatternContext* context, NUR_Inst* move, NUR_Operand* operand) {
    if (!widensOverZeros(context->matched))
        return (void)succeeds(context, NUR_Function_ChangeInstToNop(functionOf(move), move));
    asUint(context, move, move->dest);
    becomeNumber(operand, NUR_TYPE_UINT, 0);
}
void markFullUnlessCleared(PatternContext* context, NUR_Inst* swizzle, NUR_Operand* mask) {
    if (!widensOverZeros(context->matched)) markFullWrite(context, swizzle, mask);
}

Selection convertedElements(const PatternContext* context, const NUR_Inst*) {
    const NUR_Operand* dest = context->matched->dest;
    const uint32_t elementBytes = builtinType(narrowerComponent(context->matched)).byteSize;
    const uint32_t destStep = bytesTaken(dest) / elementBytes;
    const uint32_t sourceStep = bytesTaken(context->matched->src[0]) / elementBytes;
    const uint32_t copies = widensOverZeros(context->matched) ? 1 : destStep;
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

void typeAsElements(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t channels =
        operand->isDest ? static_cast<uint32_t>(std::bit_width(uint32_t{operand->swizzle}))
                        : typeInfo(operand).channels;
    operand->typeId = packedType(narrowerComponent(context->matched), channels);
}

void typeAsWritten(PatternContext* context, NUR_Inst* swizzle, NUR_Operand* dest) {
    clearModifiers(dest);
    if (widensOverZeros(context->matched)) typeAsElements(context, swizzle, dest);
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

// The low words of a 64-bit operand, with its sign.
void toSignedLowPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t word = wordOf(operand);
    toLowPart(context, inst, operand);
    _tzcLOWER_SetComponentType(operand, word);
}

// ---- the bits of halves and floats

constexpr uint32_t kHalfSign = 0x8000, kHalfSize = 0x7fff, kHalfExponent = 0x7c00,
                   kLeastNormalHalf = 0x0400, kHalfNan = 0x7e00;
constexpr uint32_t kFloatSign = 0x80000000, kFloatExponent = 0x7f800000;

// Reads a half as its bits. A constant one has been kept as a float so far.
void asHalfBits(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const auto bitsOf = [](float value) -> uint32_t { return NUR_ConvFloat32ToFloat16(value); };
    if (isImmediate(operand)) operand->immediate = bitsOf(operand->immediateFloat);
    _tzcLOWER_SetComponentType(operand, NUR_TYPE_UINT);
    if (operand->kind != NUR_OPND_CONST) return;
    NUR_Const bits = *constantAt(context->shader, operand->constId);
    for (uint32_t& word : bits.value.u32) word = bitsOf(std::bit_cast<float>(word));
    succeeds(context, NUR_Shader_AddConstant(context->shader, operand->typeId, &bits.value,
                                             &operand->constId));
}

// A half's exponent and mantissa, shifted by this, lie where a float has its own, and its exponent
// lacks the difference between the biases.
constexpr uint32_t kMantissaShift = 13, kBiasDifference = 0x38000000;
// As floats: what is a normal half, and what is too large for one.
constexpr uint32_t kLeastForHalf = 0x38800000, kTooLargeForHalf = 0x47800000;
constexpr uint32_t kGreatestOfHalf = 0x477fe000;

// ---- when a pattern fits

constexpr auto isFloatToInt =
    allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>, unless<destIs<isInt64>>>;
constexpr auto isSaturatedFloatToInt = allOf<isFloatToInt, destIs<isSaturating>>;

constexpr auto isSaturatedIntToInt =
    allOf<destIs<isSaturating, isWordInt>, sourceIs<0, isIntOrBool>, unless<sourceIs<0, isInt64>>>;

constexpr auto isPackedOnEitherSide = anyOf<destIs<isPacked>, sourceIs<0, isPacked>>;
constexpr auto isPackedHalfBesideInt =
    anyOf<allOf<destIs<isPacked, isHalf>, unless<sourceIs<0, isFloat>>>,
          allOf<sourceIs<0, isPacked, isHalf>, unless<destIs<isFloat>>>>;
constexpr auto isHalfBesideInt = anyOf<allOf<destIs<isHalf>, unless<sourceIs<0, isFloat>>>,
                                       allOf<sourceIs<0, isHalf>, unless<destIs<isFloat>>>>;
constexpr auto isBetweenPackedInts =
    allOf<isPackedOnEitherSide, destIs<isWordInt>, sourceIs<0, isIntOrBool>>;
constexpr auto unpacksToOtherThanWords =
    allOf<sourceIs<0, isPacked, isSmallInt>, unless<destIs<isInt32>>,
          unless<destIs<isPacked, isSmallInt>>>;
constexpr auto packsFromOtherThanWords =
    allOf<destIs<isPacked, isSmallInt>, anyOf<sourceIs<0, isSmallInt>, sourceIs<0, isInt64>>,
          unless<sourceIs<0, isPacked>>>;

constexpr auto isSignedIntToLong = allOf<writesLong, sourceIs<0, isSignedWord>>;
constexpr auto isUnsignedIntToLong = allOf<writesLong, sourceIs<0, isUnsignedWord>>;
constexpr auto cutsLong =
    allOf<sourceIs<0, isInt64, isUnmodified>, unless<destIs<isSaturating>>, splitsLongs>;

constexpr auto isFloatToHalf = allOf<destIs<isHalf>, sourceIs<0, isFloat32>, hasFullLinker,
                                     unless<isPackedOnEitherSide>, unless<destIs<isSaturating>>>;
constexpr auto convertsHalvesByBits = allOf<hasFullLinker, unless<isPackedOnEitherSide>>;
constexpr auto isHalfToFloatByBits =
    allOf<destIs<isFloat32>, sourceIs<0, isHalf>, convertsHalvesByBits>;
constexpr auto isFloatToHalfByBits =
    allOf<destIs<isHalf>, sourceIs<0, isFloat32>, convertsHalvesByBits>;

// ---- what it does to an operand

constexpr auto setUpperBound = setBound<true>;
constexpr auto setLowerBound = setBound<false>;

constexpr auto shiftSignBack =
    inTurn<onSource<1, setExtendingShift>, onSource<0, asInt>, onDest<asInt>>;

// clang-format off
// A SELECT with a bound clamps: where the value is greater, or less, it takes the bound.
constexpr TZC_PATTERN kConvert[] = {
    // Packed vectors are converted from and to 32-bit components only.
    {{match(NUR_OP_CONVERT, o1, o2).when(isPackedHalfBesideInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadComponents))},
     TZC_PATTERN_RESUME_AT_NEW},
    // The chip converts integers from and to 32-bit floats only.
    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfBesideInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(destIs<isPacked>, isFloatToInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsPackedComponents), o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1(asInt))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(unpacksToOtherThanWords)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadComponents))},
     TZC_PATTERN_RESUME_AT_NEW},
    // From floats to integers: clamp, round, convert.
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_CEIL, t3, t2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_FLOOR, t3, t2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>)},
     {emit(NUR_OP_CEIL, t1, o2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>)},
     {emit(NUR_OP_FLOOR, t1, o2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedFloatToInt)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, clearSaturation>), t2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt)},
     {emit(NUR_OP_CONVERT, o1(widenSmallInt), o2)}},
    // A small integer is made a word first.
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(sourceIs<0, isSmallInt>, anyOf<writesLong, allOf<destIs<isFloat>, extendsSmallInts>>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(destIs<isFloat>, sourceIs<0, isIntOrBool>)},
     {}, TZC_PATTERN_KEEP},
    // Saturation between integers: clamp in the type of the source.
    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedIntToInt, sourceIs<0, isSigned>, narrows)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeLikeConverted), _, t1),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedIntToInt, sourceIs<0, isUnsigned>, unless<widens>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedIntToInt, sourceIs<0, isSigned>, destIs<isUnsigned>)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, t1(setLowerBound), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedIntToInt)},
     {emit(NUR_OP_CONVERT, o1(dropModifiers), o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    // Packed integers
    {{match(NUR_OP_CONVERT, o1, o2).when(packsFromOtherThanWords, unless<destIs<isSaturating>>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isBetweenPackedInts, widensByShift)},
     {emit(NUR_OP_SWIZZLE, t1(typeAsElements), o2, o2(setSelectors<convertedElements>),
           o2(inTurn<setByteMask<convertedElements>, markFullUnlessCleared>)),
      emit(NUR_OP_RSHIFT, o1(typeLikeDestWithSourceSign), t1(typeLikeDestWithSourceSign),
           _(setWideningShift))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isBetweenPackedInts, unless<sourceIs<0, isInt64>>)},
     {emit(NUR_OP_MOV, o1(dropModifiers), o2(setZeroOrDropMove)),
      emit(NUR_OP_SWIZZLE, o1(typeAsWritten), o2(typeAsElements),
           o2(setSelectors<convertedElements>),
           o2(inTurn<setByteMask<convertedElements>, markFullUnlessCleared>))}},
    // 64-bit integers are two words. A smaller one gets its upper word from its sign, or 0.
    // Saturated to an unsigned result, a negative one becomes 0; to a signed one, it has room.
    {{match(NUR_OP_CONVERT, o1, o2).when(isSignedIntToLong, destIs<isSaturating, isUnsigned>)},
     {emit(NUR_OP_CMP, NUR_COND_GT, t1(asInt), o2, kInt<0>, o2),
      emit(NUR_OP_MOV, o1(inTurn<toLowPart, dropModifiers>), t1),
      emit(NUR_OP_MOV, o1(inTurn<toUpperPart, dropModifiers>), kInt<0>)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSignedIntToLong, destIs<isSaturating, isSigned>)},
     {emit(NUR_OP_CONVERT, o1(inTurn<toSignedLowPart, dropModifiers>), o2),
      emit(NUR_OP_SELECT, NUR_COND_GEZ, o1(inTurn<toUpperPart, dropModifiers>), o2, kInt<0>, kInt<-1>)},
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
    // Between the widths of integers. A number is cut by a mask, and a signed one gets its sign
    // back by a shift up and down again.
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
    // A chip rounds to halves only to the nearest and toward 0. Where the latter has led the other
    // way, the next half is wanted, whose bits are one more: the mask of the comparison is -1.
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalf, destIs<isRounded<NUR_ROUND_RTP>>)},
     {emit(NUR_OP_CONVERT, t1(setRounding<NUR_ROUND_RTZ>), o2),
      emit(NUR_OP_CONVERT, t2(typeAsFloats), t1),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t2(asBool), t2, o2),
      emit(NUR_OP_SUB, o1(inTurn<asUint, dropModifiers>), t1(asUint), t2(asUint))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalf, destIs<isRounded<NUR_ROUND_RTN>>)},
     {emit(NUR_OP_CONVERT, t1(setRounding<NUR_ROUND_RTZ>), o2),
      emit(NUR_OP_CONVERT, t2(typeAsFloats), t1),
      emit(NUR_OP_COMPARE, NUR_COND_GT, t2(asBool), t2, o2),
      emit(NUR_OP_SUB, o1(inTurn<asUint, dropModifiers>), t1(asUint), t2(asUint))},
     TZC_PATTERN_RESUME_AT_NEW},
    // Halves, where the chip does not convert them
    {{match(NUR_OP_CONVERT, o1, o2).when(chipHas<TZC_HW_EXTENDED_INSTS>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfToFloatByBits, hasModifier)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2(dropModifiers)),
      emit(NUR_OP_MOV, o1, t1(takeSourceModifiers))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalfByBits, hasModifier)},
     {emit(NUR_OP_MOV, t1(inTurn<typeAsFloats, takeSaturation>), o2),
      emit(NUR_OP_CONVERT, o1(clearSaturation), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    // From a half to a float, by the bits: t2 is the float of a normal number, and t3 that of a
    // denormal one.
    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfToFloatByBits)},
     {emit(NUR_OP_AND_BITWISE, t1(asUint), o2(asHalfBits), kUint<kHalfSize>),
      emit(NUR_OP_LSHIFT, t2(asUint), t1, kUint<kMantissaShift>),
      emit(NUR_OP_ADD, t2(asUint), t2, kUint<kBiasDifference>),
      emit(NUR_OP_I2F, t3(typeAsFloats), t1),
      emit(NUR_OP_MUL, t3(typeAsFloats), t3, kFloat<0x1p-24f>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t4(asBool), t1, kUint<kLeastNormalHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t4, t3(asUint), t2),
      emit(NUR_OP_OR_BITWISE, t5(asUint), t2, kUint<kFloatExponent>),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t4(asBool), t1, kUint<kHalfExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t4, t5, t2),
      emit(NUR_OP_AND_BITWISE, t1(asUint), o2(asHalfBits), kUint<kHalfSign>),
      emit(NUR_OP_LSHIFT, t1(asUint), t1, kUint<16>),
      emit(NUR_OP_OR_BITWISE, o1(asUint), t2, t1)}},
    // And back. What a half does not hold is cut off first where the result is rounded toward 0: t1
    // has what is left of a denormal one, and t2 of a normal one. What is too large becomes the
    // greatest half, but for infinity and NaN.
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalfByBits, destIs<isRounded<NUR_ROUND_RTZ>>)},
     {emit(NUR_OP_MUL, t1(typeAsFloats), o2, kFloat<0x1p24f>),
      emit(NUR_OP_F2I, t1(asInt), t1(asFloat)),
      emit(NUR_OP_I2F, t1(typeAsFloats), t1(asInt)),
      emit(NUR_OP_MUL, t1(typeAsFloats), t1, kFloat<0x1p-24f>),
      emit(NUR_OP_AND_BITWISE, t4(asUint), o2(asUint), kUint<~kFloatSign>),
      emit(NUR_OP_AND_BITWISE, t2(asUint), t4, kUint<~0u << kMantissaShift>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t3(asBool), t4, kUint<kLeastForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t3, t1(asUint), t2),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t3(asBool), t4, kUint<kTooLargeForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t3, kUint<kGreatestOfHalf>, t2),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t3(asBool), t4, kUint<kFloatExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t3, t4, t2),
      emit(NUR_OP_AND_BITWISE, t4(asUint), o2(asUint), kUint<kFloatSign>),
      emit(NUR_OP_OR_BITWISE, t2(asUint), t2, t4),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t2(asFloat))},
     TZC_PATTERN_RESUME_AT_NEW},
    // To the nearest, and from two to the even one. 13 bits are cut off t2, so 0xfff and the last
    // bit that stays are added first: they carry into it when the rest is above one half, or just
    // that behind an odd bit. Beside 0.5 the last bit of a float is worth that of the least half,
    // so the sum t3 rounds a denormal half.
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalfByBits)},
     {emit(NUR_OP_AND_BITWISE, t1(asUint), o2(asUint), kUint<~kFloatSign>),
      emit(NUR_OP_RSHIFT, t2(asUint), t1, kUint<kMantissaShift>),
      emit(NUR_OP_AND_BITWISE, t2(asUint), t2, kUint<1>),
      emit(NUR_OP_ADD, t2(asUint), t2, kUint<0xfff - kBiasDifference>),
      emit(NUR_OP_ADD, t2(asUint), t2, t1),
      emit(NUR_OP_RSHIFT, t2(asUint), t2, kUint<kMantissaShift>),
      emit(NUR_OP_ADD, t3(typeAsFloats), t1(asFloat), kFloat<0.5f>),
      emit(NUR_OP_SUB, t3(asUint), t3(asUint), kUint<0x3f000000>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t4(asBool), t1, kUint<kLeastForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t4, t3, t2),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t4(asBool), t1, kUint<kTooLargeForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t4, kUint<kHalfExponent>, t2),
      emit(NUR_OP_COMPARE, NUR_COND_GT, t4(asBool), t1, kUint<kFloatExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(asUint), t4, kUint<kHalfNan>, t2),
      emit(NUR_OP_AND_BITWISE, t1(asUint), o2(asUint), kUint<kFloatSign>),
      emit(NUR_OP_RSHIFT, t1(asUint), t1, kUint<16>),
      emit(NUR_OP_OR_BITWISE, o1(inTurn<asUint, dropModifiers>), t2, t1)}},
};
// clang-format on

}  // namespace

PatternList conversionPatterns(uint32_t opcode) {
    return opcode == NUR_OP_CONVERT ? PatternList(kConvert) : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_CONVERSIONS
#include "lower/patterns/established_names.h"
