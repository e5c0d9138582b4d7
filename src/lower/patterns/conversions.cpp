// Conversions that the chip does not do in one instruction. Each pattern takes one step (a clamp, a
// rounding, the way into or out of a packed or a 64-bit value), and leaves a simpler conversion to
// the patterns after it.
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"

namespace tzc {

using namespace notation;

namespace {

// ---- what is converted into what

bool isSaturating(const NUR_Operand* dest) {
    return dest->modifier != NUR_DSTMOD_NONE;
}
template <NUR_Rounding rounding>
bool isRounded(const NUR_Operand* dest) {
    return dest->rounding == rounding;
}
bool isSmallInt(const NUR_Operand* operand) {
    return isInt8(operand) || isInt16(operand);
}
// Of up to 32 bits.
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

// Such chips keep 8- and 16-bit integers extended to 32 bits.
bool extendsSmallInts(PatternContext* context, NUR_Inst* inst) {
    return lowering(context).hasIntTypeField && !chipHas<TZC_HW_NARROW_INT>(context, inst);
}

// ---- types on the way

uint32_t wordOf(const NUR_Operand* operand) {
    return isFloat(operand) ? NUR_TYPE_FLOAT : isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
}

void widenSmallInt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isSmallInt(operand) && !isPacked(operand) && extendsSmallInts(context, inst)) {
        _tzcLOWER_SetComponentType(context->shader, operand, wordOf(operand));
    }
}

void clearSaturation(PatternContext*, NUR_Inst*, NUR_Operand* dest) {
    dest->modifier = NUR_DSTMOD_NONE;
}

// Beside a packed vector the components count from x on; else each stays in its channel.
void typeAsStep(const PatternContext* context, NUR_Operand* dest, uint32_t componentTypeId) {
    const NUR_Inst* conversion = context->matched;
    const uint32_t count = _tzcPat_CountPackedChannels(conversion->dest);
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
void _tzcPat_SetDestTypeFromNextSrc0(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* packed = context->matched->dest;
    typeAsStep(context, inst->dest, componentOf(packed));
    inst->dest->rounding = packed->rounding;
    inst->dest->modifier = packed->modifier;
}

// A temporary that holds the source's components.
void typeLikeConverted(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isPacked(operand)) return _tzcPat_SetDestTypeFromSrc0(context, inst, operand);
    typeAsStep(context, inst->dest, componentOf(operand));
}

// Components that count from x on go to the channels that the destination enables.
void spreadOverDest(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isPacked(inst->dest) || !isPacked(context->matched->src[0])) return;
    uint32_t swizzle = 0, next = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!nurEnableHas(inst->dest->swizzle, channel)) continue;
        swizzle = nurSwizzleSetChannel(swizzle, channel, next++);
    }
    operand->swizzle = swizzle;
}

void _tzcPat_SetTypeFromPrevSrc0(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = vectorType(componentOf(inst->prev->src[0]), typeInfo(operand).channels);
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

// A float bound of 32-bit integers is one too large, but their conversion saturates by itself.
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
// fills the component with copies, and a shift makes the number.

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

// Not in place: the source would be cleared too.
bool widensOverZeros(const NUR_Inst* conversion) {
    const NUR_Operand* source = conversion->src[0];
    return bytesTaken(conversion->dest) > bytesTaken(source) && isUnsigned(source) &&
           !isIndexedByRegister(source) && !isIndexedByRegister(conversion->dest) &&
           !shareRegister(conversion->dest, source);
}
bool widensByShift(PatternContext* context, NUR_Inst* inst) {
    return widensPacked(context, inst) && !widensOverZeros(inst);
}

// Of the move in front of a SWIZZLE: only a widening leaves bytes to be cleared.
void _tzcPat_SetZeroOrNop(PatternContext* context, NUR_Inst* move, NUR_Operand* operand) {
    if (!widensOverZeros(context->matched))
        return (void)succeeds(context, NUR_Function_ChangeInstToNop(functionOf(move), move));
    _tzcPat_SetTypeUint(context, move, move->dest);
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
    const uint32_t count = _tzcPat_CountPackedChannels(dest);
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
void _tzcPat_SetPackedAsIntView(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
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

// ---- small integers that are kept extended

uint32_t destBits(const PatternContext* context) {
    return 8 * componentBytes(context->matched->dest);
}
void setExtendingShift(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, 32 - destBits(context));
}
void setExtendingMask(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, (1u << destBits(context)) - 1);
}

// The low words of a 64-bit operand, with its sign.
void toSignedLowPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t word = wordOf(operand);
    toLowPart(context, inst, operand);
    _tzcLOWER_SetComponentType(context->shader, operand, word);
}

template <uint32_t value, PatternAction typeDest>
constexpr auto setSrc1 = inTurn<onSource<1, setUint<value>>, onDest<typeDest>>;

// clang-format off
constexpr auto _tzcPat_IsFloatToIntConvertRaw = allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>>;
constexpr auto _tzcPat_IsFloatToIntConvert = allOf<_tzcPat_IsFloatToIntConvertRaw, unless<destIs<isInt64>>>;
constexpr auto _tzcPat_IsIntToFloatConvert = allOf<destIs<isFloat>, sourceIs<0, isIntOrBool>>;
constexpr auto _tzcPat_IsSatFloatToInt = allOf<_tzcPat_IsFloatToIntConvert, destIs<isSaturating>>;
constexpr auto _tzcPat_IsRtpFloatToInt = allOf<_tzcPat_IsFloatToIntConvert, destIs<isRounded<NUR_ROUND_RTP>>>;
constexpr auto _tzcPat_IsRtnFloatToInt = allOf<_tzcPat_IsFloatToIntConvert, destIs<isRounded<NUR_ROUND_RTN>>>;
constexpr auto _tzcPat_IsSatRtpFloatToInt = allOf<_tzcPat_IsSatFloatToInt, _tzcPat_IsRtpFloatToInt>;
constexpr auto _tzcPat_IsSatRtnFloatToInt = allOf<_tzcPat_IsSatFloatToInt, _tzcPat_IsRtnFloatToInt>;

constexpr auto kIsSatIntToInt = allOf<destIs<isSaturating, isWordInt>, sourceIs<0, isIntOrBool>, unless<sourceIs<0, isInt64>>>;
constexpr auto _tzcPat_IsSatNarrowFromSigned = allOf<kIsSatIntToInt, sourceIs<0, isSigned>, narrows>;
constexpr auto _tzcPat_IsSatFromUnsigned = allOf<kIsSatIntToInt, sourceIs<0, isUnsigned>, unless<widens>>;
constexpr auto _tzcPat_IsSatSignedToUnsigned = allOf<kIsSatIntToInt, sourceIs<0, isSigned>, destIs<isUnsigned>>;

constexpr auto _tzcPat_IsSrc0Packed = sourceIs<0, isPacked>;
constexpr auto _tzcPat_IsDestOrSrc0Packed = anyOf<_tzcPat_IsDestPacked, _tzcPat_IsSrc0Packed>;
constexpr auto kIsPackedHalfAndNoFloat = anyOf<allOf<destIs<isPacked, isHalf>, unless<sourceIs<0, isFloat>>>, allOf<sourceIs<0, isPacked, isHalf>, unless<destIs<isFloat>>>>;
constexpr auto kIsPackedInt = allOf<_tzcPat_IsDestOrSrc0Packed, destIs<isWordInt>, sourceIs<0, isIntOrBool>>;
constexpr auto kUnpacksToOtherThanWords = allOf<sourceIs<0, isPacked, isSmallInt>, unless<destIs<isInt32>>, unless<destIs<isPacked, isSmallInt>>>;
constexpr auto kPacksFromOtherThanWords = allOf<destIs<isPacked, isSmallInt>, anyOf<sourceIs<0, isSmallInt>, sourceIs<0, isInt64>>, unless<_tzcPat_IsSrc0Packed>>;

constexpr auto _tzcPat_IsCLLongFromSigned = allOf<_tzcPat_IsCLLong, sourceIs<0, isSignedWord>>;
constexpr auto _tzcPat_IsCLLongFromUnsigned = allOf<_tzcPat_IsCLLong, sourceIs<0, isUnsignedWord>>;
constexpr auto _tzcPat_IsCLSatIntToInt64 = allOf<_tzcPat_IsCLLongFromSigned, destIs<isSaturating, isSigned>>;
constexpr auto _tzcPat_IsCLSatIntToUint64 = allOf<_tzcPat_IsCLLongFromSigned, destIs<isSaturating, isUnsigned>>;
constexpr auto kCutsLong = allOf<sourceIs<0, isInt64, isUnmodified>, unless<destIs<isSaturating>>, splitsLongs>;
constexpr auto _tzcPat_IsCLLongToInt = allOf<kCutsLong, destIs<isWordInt>>;
constexpr auto _tzcPat_IsCLLongToLong = allOf<kCutsLong, destIs<isInt64>>;

constexpr auto _tzcPat_HasHwFeature22IntToInt = allOf<chipHas<TZC_HW_IMMEDIATES>, destIs<isIntOrBool>, sourceIs<0, isIntOrBool>>;
constexpr auto _tzcPat_IsSrc0Char = sourceIs<0, hasComponent<NUR_TYPE_CHAR>>;
constexpr auto _tzcPat_IsDestShortCharSmallInt = allOf<extendsSmallInts, destIs<isSmallInt, isSigned>>;
constexpr auto _tzcPat_IsDestUshortUcharSmallInt = allOf<extendsSmallInts, destIs<isSmallInt, isUnsigned>>;
constexpr auto _tzcPat_IsDestCharAny = allOf<unless<extendsSmallInts>, destIs<isInt8>>;
constexpr auto _tzcPat_IsDestShortAny = allOf<unless<extendsSmallInts>, destIs<isInt16>>;
constexpr auto _tzcPat_IsShortFromChar = allOf<_tzcPat_IsDestShortAny, _tzcPat_IsSrc0Char>;
constexpr auto _tzcPat_IsIntFromChar = allOf<unless<extendsSmallInts>, destIs<isInt32>, _tzcPat_IsSrc0Char>;
constexpr auto _tzcPat_IsIntFromShort = allOf<unless<extendsSmallInts>, destIs<isInt32>, sourceIs<0, hasComponent<NUR_TYPE_SHORT>>>;

constexpr auto kLacksHalves = allOf<_tzcPat_IsFullNewLinker, contextHas<&TZC_LOWER_CONTEXT::hasAnyIntTypeField>, unless<_tzcPat_IsDestOrSrc0Packed>>;
constexpr auto _tzcPat_IsHalfToFloatConvert = allOf<destIs<isFloat32>, sourceIs<0, isHalf>, kLacksHalves>;
constexpr auto _tzcPat_IsFloatToHalfConvert = allOf<destIs<isHalf>, sourceIs<0, isFloat32>, kLacksHalves>;

constexpr auto _tzcPat_SetSrc1ClampMax = setBound<true>;
constexpr auto _tzcPat_SetSrc1ClampMin = setBound<false>;
constexpr auto _tzcPat_WidenSrc0SmallInt = onSource<0, widenSmallInt>;
constexpr auto _tzcPat_WidenDestSmallInt = onDest<widenSmallInt>;
constexpr auto _tzcPat_WidenDestSmallIntNoMod = inTurn<_tzcPat_WidenDestSmallInt, clearSaturation>;
constexpr auto _tzcPat_WidenDestSmallIntClearMods = inTurn<_tzcPat_WidenDestSmallInt, _tzcPat_ClearModAndRound>;

constexpr auto _tzcPat_SetDestPackedBySize = onDest<typeAsElements>;
constexpr auto _tzcPat_SetPackedConvertSourceView = typeAsElements;
constexpr auto _tzcPat_SetPackedSelectWord = setSelectors<convertedElements>;
constexpr auto _tzcPat_SetPackedSelectMask = inTurn<setByteMask<convertedElements>, markFullUnlessCleared>;

constexpr auto _tzcPat_SetDestTo32Bit = onDest<toSignedLowPart, _tzcPat_ClearModAndRound>;
constexpr auto _tzcPat_SetDestInt64ToInt = _tzcPat_SetDestTo32Bit;
constexpr auto _tzcPat_SetDestTypeUint = onDest<toLowPart, _tzcPat_ClearModAndRound>;
constexpr auto _tzcPat_SetDestAndOperandTo32Bit = toSignedLowPart;
constexpr auto _tzcPat_SetDestIntImm0 = inTurn<onDest<_tzcPat_SetTypeInt>, setInt<0>>;
constexpr auto _tzcPat_SetDestIntImm31 = inTurn<onDest<_tzcPat_SetTypeInt>, setInt<31>>;
constexpr auto _tzcPat_SetDestToLongUpperPart = onDest<toUpperPart, _tzcPat_ClearModAndRound>;
constexpr auto _tzcPat_SetDestToLongUpperPartZero = inTurn<_tzcPat_SetDestToLongUpperPart, setInt<0>>;
constexpr auto _tzcPat_SetSignFillUpper = inTurn<_tzcPat_SetDestToLongUpperPart, onSource<1, setInt<0>>, onSource<2, setInt<-1>>>;

constexpr auto _tzcPat_SetSrc1ByteOrShortShiftDestUint = inTurn<onSource<1, setExtendingShift>, onDest<_tzcPat_SetTypeUint>>;
constexpr auto kShiftsSignBack = inTurn<onSource<1, setExtendingShift>, onSource<0, _tzcPat_SetTypeInt>, onDest<_tzcPat_SetTypeInt>>;
constexpr auto _tzcPat_SetSrc1ByteOrShortMaskDestUint = inTurn<onSource<1, setExtendingMask>, onDest<_tzcPat_SetTypeUint>>;
constexpr auto _tzcPat_SetSrc1U0xff = onSource<1, setUint<0xff>>;
constexpr auto _tzcPat_SetSrc1U0xffff = onSource<1, setUint<0xffff>>;
constexpr auto _tzcPat_SetSrc1U8DestShort = setSrc1<8, _tzcPat_SetTypeShort>;
constexpr auto _tzcPat_SetSrc1U24DestInt = setSrc1<24, _tzcPat_SetTypeInt>;

// The fields of a half, and of a float.
constexpr auto _tzcPat_SetDestUint = onDest<_tzcPat_SetTypeUint>;
constexpr auto _tzcPat_SetDestUshort = onDest<_tzcPat_SetTypeUshort>;
constexpr auto _tzcPat_SetSrc1U0x8000DestUshort = setSrc1<0x8000, _tzcPat_SetTypeUshort>;
constexpr auto _tzcPat_SetSrc1U0x7c00DestUshort = setSrc1<0x7c00, _tzcPat_SetTypeUshort>;
constexpr auto _tzcPat_SetSrc1U1023DestUshort = setSrc1<0x3ff, _tzcPat_SetTypeUshort>;
constexpr auto _tzcPat_SetSrc1U13DestUint = setSrc1<13, _tzcPat_SetTypeUint>;
constexpr auto _tzcPat_SetSrc1U16DestUint = setSrc1<16, _tzcPat_SetTypeUint>;
constexpr auto _tzcPat_SetSrc1U16DestUintB = _tzcPat_SetSrc1U16DestUint;
constexpr auto _tzcPat_SetImmU13 = setUint<13>;
constexpr auto _tzcPat_SetImmU0x80000000 = setUint<0x80000000>;
constexpr auto _tzcPat_SetImmU0x7f800000 = setUint<0x7f800000>;
constexpr auto _tzcPat_SetImmU0x7fffff = setUint<0x7fffff>;
// Exponents in the place of a float's: all ones of a half, the difference of the two biases, twice
// that, and the first that is too large for a half.
constexpr auto _tzcPat_SetImmU0xf800000 = setUint<0x0f800000>;
constexpr auto _tzcPat_SetSrc1U0xf800000DestUint = setSrc1<0x0f800000, _tzcPat_SetTypeUint>;
constexpr auto _tzcPat_SetImmU0x38000000 = setUint<0x38000000>;
constexpr auto _tzcPat_SetSrc12HalfExpDestUint = inTurn<setSrc1<0, _tzcPat_SetTypeUint>, onSource<2, _tzcPat_SetImmU0x38000000>>;
constexpr auto _tzcPat_SetSrc2U0x70000000DestUint = inTurn<onSource<2, setUint<0x70000000>>, _tzcPat_SetDestUint>;
constexpr auto _tzcPat_SetImmU0x47800000 = setUint<0x47800000>;

constexpr TZC_PATTERN kConvert[] = {
    // Packed vectors are converted from and to 32-bit components only.
    {{match(NUR_OP_CONVERT, o1, o2).when(kIsPackedHalfAndNoFloat)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadOverDest))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestPacked, _tzcPat_IsFloatToIntConvert)},
     {emit(NUR_OP_CONVERT, t1(_tzcPat_SetDestTypeFromNextSrc0), o2),
      emit(NUR_OP_CONVERT, o1(_tzcPat_ClearModAndRound), t1(_tzcPat_SetTypeInt))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(kUnpacksToOtherThanWords)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadOverDest))},
     TZC_PATTERN_RESUME_AT_NEW},
    // From floats to integers: clamp, round, convert.
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatRtpFloatToInt)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(_tzcPat_SetSrc1ClampMax),
           o2(_tzcPat_SetDestTypeFromOperand), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(_tzcPat_SetSrc1ClampMin),
           t1(_tzcPat_SetDestTypeFromOperand), _, t1),
      emit(NUR_OP_CEIL, t3, t2(_tzcPat_SetDestTypeFromOperand)),
      emit(NUR_OP_CONVERT, o1(_tzcPat_WidenDestSmallIntClearMods), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatRtnFloatToInt)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(_tzcPat_SetSrc1ClampMax),
           o2(_tzcPat_SetDestTypeFromOperand), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(_tzcPat_SetSrc1ClampMin),
           t1(_tzcPat_SetDestTypeFromOperand), _, t1),
      emit(NUR_OP_FLOOR, t3, t2(_tzcPat_SetDestTypeFromOperand)),
      emit(NUR_OP_CONVERT, o1(_tzcPat_WidenDestSmallIntClearMods), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsRtpFloatToInt)},
     {emit(NUR_OP_CEIL, t1, o2(_tzcPat_SetDestTypeFromOperand)),
      emit(NUR_OP_CONVERT, o1(_tzcPat_WidenDestSmallIntClearMods),
           t1(_tzcPat_SetTypeFromPrevSrc0))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsRtnFloatToInt)},
     {emit(NUR_OP_FLOOR, t1, o2(_tzcPat_SetDestTypeFromOperand)),
      emit(NUR_OP_CONVERT, o1(_tzcPat_WidenDestSmallIntClearMods),
           t1(_tzcPat_SetTypeFromPrevSrc0))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatFloatToInt)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(_tzcPat_SetSrc1ClampMax),
           o2(_tzcPat_SetDestTypeFromOperand), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(_tzcPat_SetSrc1ClampMin),
           t1(_tzcPat_SetDestTypeFromOperand), _, t1),
      emit(NUR_OP_CONVERT, o1(_tzcPat_WidenDestSmallIntNoMod), t2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsFloatToIntConvert)},
     {emit(NUR_OP_CONVERT, kSame, o1(_tzcPat_WidenDestSmallInt), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsIntToFloatConvert)},
     {emit(NUR_OP_CONVERT, kSame, o1(_tzcPat_WidenSrc0SmallInt), o2)}},
    // Saturation between integers: clamp in the type of the source.
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatNarrowFromSigned)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(_tzcPat_SetSrc1ClampMax), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(_tzcPat_SetSrc1ClampMin), t1(typeLikeConverted), _, t1),
      emit(NUR_OP_CONVERT, o1(_tzcPat_ClearModAndRound), t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatFromUnsigned)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(_tzcPat_SetSrc1ClampMax), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_CONVERT, o1(_tzcPat_ClearModAndRound), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsSatSignedToUnsigned)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, t1(_tzcPat_SetSrc1ClampMin), o2(typeLikeConverted), _, o2),
      emit(NUR_OP_CONVERT, o1(_tzcPat_ClearModAndRound), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(kIsSatIntToInt)},
     {emit(NUR_OP_CONVERT, o1(_tzcPat_ClearModAndRound), o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    // Packed integers
    {{match(NUR_OP_CONVERT, o1, o2).when(kPacksFromOtherThanWords, unless<destIs<isSaturating>>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(kIsPackedInt, widensByShift)},
     {emit(NUR_OP_SWIZZLE, t1(_tzcPat_SetDestPackedBySize), o2, o2(_tzcPat_SetPackedSelectWord),
           o2(_tzcPat_SetPackedSelectMask)),
      emit(NUR_OP_RSHIFT, o1(_tzcPat_SetPackedAsIntView), t1(_tzcPat_SetPackedAsIntView),
           _(setWideningShift))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(kIsPackedInt, unless<sourceIs<0, isInt64>>)},
     {emit(NUR_OP_MOV, o1(_tzcPat_ClearModAndRound), o2(_tzcPat_SetZeroOrNop)),
      emit(NUR_OP_SWIZZLE, o1(typeAsWritten), o2(_tzcPat_SetPackedConvertSourceView),
           o2(_tzcPat_SetPackedSelectWord), o2(_tzcPat_SetPackedSelectMask))}},
    // 64-bit integers
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLLong, sourceIs<0, isSmallInt>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLSatIntToUint64)},
     {emit(NUR_OP_CMP, NUR_COND_GT, t1, o2, o2(_tzcPat_SetDestIntImm0), o2),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetDestTypeUint)),
      emit(NUR_OP_MOV, o1, o2(_tzcPat_SetDestToLongUpperPartZero))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLSatIntToInt64)},
     {emit(NUR_OP_CONVERT, o1(_tzcPat_SetDestInt64ToInt), o2),
      emit(NUR_OP_SELECT, NUR_COND_GEZ, o1, o2(_tzcPat_SetSignFillUpper))},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLLongFromSigned)},
     {emit(NUR_OP_RSHIFT, t1, o2, o2(_tzcPat_SetDestIntImm31)),
      emit(NUR_OP_MOV, o1, o2(_tzcPat_SetDestTo32Bit)),
      emit(NUR_OP_MOV, o1, t1(_tzcPat_SetDestToLongUpperPart))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLLongFromUnsigned)},
     {emit(NUR_OP_MOV, o1, o2(_tzcPat_SetDestTypeUint)),
      emit(NUR_OP_MOV, o1, o2(_tzcPat_SetDestToLongUpperPartZero))}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLLongToInt)},
     {emit(NUR_OP_CONVERT, o1, o2(_tzcPat_SetDestAndOperandTo32Bit))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsCLLongToLong)},
     {emit(NUR_OP_MOV, o1, o2(_tzcPat_SetOperandTo32BitType)),
      emit(NUR_OP_MOV, o1, o2(_tzcPat_SetUpperOperandAndDest))}},
    // Between the widths of integers
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_HasHwFeature22IntToInt)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestShortCharSmallInt)},
     {emit(NUR_OP_LSHIFT, t1(_tzcPat_SetSrc1ByteOrShortShiftDestUint), o2),
      emit(NUR_OP_RSHIFT, o1(kShiftsSignBack), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestUshortUcharSmallInt)},
     {emit(NUR_OP_AND_BITWISE, o1(_tzcPat_SetSrc1ByteOrShortMaskDestUint), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestCharAny)},
     {emit(NUR_OP_AND_BITWISE, o1(_tzcPat_SetSrc1U0xff), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsShortFromChar)},
     {emit(NUR_OP_LSHIFT, t1(_tzcPat_SetSrc1U8DestShort), o2),
      emit(NUR_OP_RSHIFT, o1(_tzcPat_SetSrc1U8DestShort), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestShortAny)},
     {emit(NUR_OP_AND_BITWISE, o1(_tzcPat_SetSrc1U0xffff), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsIntFromChar)},
     {emit(NUR_OP_LSHIFT, t1(_tzcPat_SetSrc1U24DestInt), o2),
      emit(NUR_OP_RSHIFT, o1(_tzcPat_SetSrc1U24DestInt), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsIntFromShort)},
     {emit(NUR_OP_LSHIFT, t1(setSrc1<16, _tzcPat_SetTypeInt>), o2),
      emit(NUR_OP_RSHIFT, o1(setSrc1<16, _tzcPat_SetTypeInt>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_HasHwFeature4)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsHalfToFloatConvert, hasModifier)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2(_tzcPat_ClearModAndRound)),
      emit(NUR_OP_MOV, o1, t1(takeSourceModifiers))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsFloatToHalfConvert, hasModifier)},
     {emit(NUR_OP_MOV, t1(inTurn<typeAsFloats, takeSaturation>), o2),
      emit(NUR_OP_CONVERT, o1(clearSaturation), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    // Halves by their bits. A zero exponent stays one, whatever the mantissa.
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsHalfToFloatConvert)},
     {emit(NUR_OP_AND_BITWISE, t1(_tzcPat_SetSrc1U0x7c00DestUshort), o2),
      emit(NUR_OP_LSHIFT, t1(_tzcPat_SetSrc1U13DestUint), t1),
      emit(NUR_OP_COMPARE, NUR_COND_EQ, t2(_tzcPat_SetTypeBoolSameChannelsBase), t1,
           _(_tzcPat_SetImmInt0)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(_tzcPat_SetSrc12HalfExpDestUint), t2),
      emit(NUR_OP_AND_BITWISE, t3(_tzcPat_SetSrc1U0xf800000DestUint), t1),
      emit(NUR_OP_COMPARE, NUR_COND_NE, t4(_tzcPat_SetTypeBoolSameChannelsBase),
           t3(_tzcPat_SetSrc1U0xf800000DestUint)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2(_tzcPat_SetSrc2U0x70000000DestUint), t4, t2),
      emit(NUR_OP_ADD, t1(_tzcPat_SetDestUint), t1, t2),
      emit(NUR_OP_AND_BITWISE, t2(_tzcPat_SetSrc1U0x8000DestUshort), o2),
      emit(NUR_OP_LSHIFT, t2(_tzcPat_SetSrc1U16DestUintB), t2),
      emit(NUR_OP_OR_BITWISE, t1(_tzcPat_SetDestUint), t1, t2),
      emit(NUR_OP_AND_BITWISE, t2(_tzcPat_SetSrc1U1023DestUshort), o2),
      emit(NUR_OP_LSHIFT, t2(_tzcPat_SetSrc1U13DestUint), t2),
      emit(NUR_OP_OR_BITWISE, o1(_tzcPat_SetDestUint), t1, t2)}},
    // The mantissa is cut off, and what is too small for a normal half becomes zero.
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsFloatToHalfConvert)},
     {emit(NUR_OP_AND_BITWISE, t1(_tzcPat_SetDestUint), o2, _(_tzcPat_SetImmU0x7f800000)),
      emit(NUR_OP_COMPARE, NUR_COND_LE, t2(_tzcPat_SetTypeBoolSameChannelsBase), t1,
           _(_tzcPat_SetImmU0x38000000)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t3(_tzcPat_SetDestUint), t2, t1,
           _(_tzcPat_SetImmU0x38000000)),
      emit(NUR_OP_SUB, t4(_tzcPat_SetDestUint), t1, t3),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t5(_tzcPat_SetTypeBoolSameChannelsBase), t1,
           _(_tzcPat_SetImmU0x47800000)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t4(_tzcPat_SetDestUint), t5, _(_tzcPat_SetImmU0xf800000),
           t4),
      emit(NUR_OP_RSHIFT, t4(_tzcPat_SetDestUint), t4, _(_tzcPat_SetImmU13)),
      emit(NUR_OP_AND_BITWISE, t6(_tzcPat_SetDestUint), o2, _(_tzcPat_SetImmU0x80000000)),
      emit(NUR_OP_RSHIFT, t6(_tzcPat_SetSrc1U16DestUint), t6),
      emit(NUR_OP_OR_BITWISE, t4(_tzcPat_SetDestUshort), t4, t6),
      emit(NUR_OP_AND_BITWISE, t7(_tzcPat_SetDestUint), o2, _(_tzcPat_SetImmU0x7fffff)),
      emit(NUR_OP_RSHIFT, t8(_tzcPat_SetDestUint), t7, _(_tzcPat_SetImmU13)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t8(_tzcPat_SetDestUint), t5, _(_tzcPat_SetImmInt0), t8),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t8(_tzcPat_SetDestUint), t2, _(_tzcPat_SetImmInt0), t8),
      emit(NUR_OP_OR_BITWISE, t10(_tzcPat_SetDestUint), t1, t7),
      emit(NUR_OP_COMPARE, NUR_COND_GT, t9(_tzcPat_SetTypeBoolSameChannelsBase), t10,
           _(_tzcPat_SetImmU0x7f800000)),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t8(_tzcPat_SetDestUint), t9, _(_tzcPat_SetImmInt1), t8),
      emit(NUR_OP_OR_BITWISE, o1(_tzcPat_SetDestUshort), t4, t8)}},
};
// clang-format on

}  // namespace

PatternList conversionPatterns(uint32_t opcode) {
    return opcode == NUR_OP_CONVERT ? PatternList(kConvert) : PatternList();
}

}  // namespace tzc
