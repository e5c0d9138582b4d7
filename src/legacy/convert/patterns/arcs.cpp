// acos and asin by the chip's own instruction, ARCTRIG, which takes one angle as its cosine and
// sine. In mode 0 the angle is x * sine + y of the result; in mode 1, on a cosine alone, x is the
// angle over its sine. Of one channel this becomes:
//
//     ACOS    r.x, a                      ASIN    r.x, a
//
//     FMA     t2, a, -a, 1                FMA     t2, a, -a, 1
//     SQRT    t3, t2                      SQRT    t3, t2
//     ARCTRIG t4.xy, a, t3, 0             ARCTRIG t4.x, t3, t3, 1
//     FMA     r.x, t3, t4.x, t4.y         MUL     r.x, a, t4.x
//
// The tables do so for each channel, as ARCTRIG takes one at a time. The older generator does not
// know it, so on that road the series of the lowering serve. docs/lowering.md explains the words of
// the tables.
#include "legacy/convert/patterns/lists.h"

namespace tzc::convert {

using namespace notation;

namespace {

// The channel that has so many others before it in the matched destination.
uint32_t enabledChannel(const PatternContext* context, uint32_t rank) {
    uint32_t enable = context->matched->dest->swizzle;
    while (rank--) enable &= enable - 1;
    return firstChannel(enable);
}

template <uint32_t rank>
void enableChannel(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = 1u << enabledChannel(context, rank);
    operand->typeId = NUR_TYPE_FLOAT;
}
// What the operand's own swizzle has at that channel.
template <uint32_t rank>
void broadcastSelector(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, enabledChannel(context, rank));
    operand->typeId = NUR_TYPE_FLOAT;
}
// That channel of a register that the table itself has written.
template <uint32_t rank>
constexpr auto swizzleChannel = inTurn<readXYZW, broadcastSelector<rank>>;

// Each written channel reads the one that its rank names.
void _tzcConv_SwizzlePackEnabled(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    uint32_t swizzle = NUR_SWIZZLE_XXXX, rank = 0;
    for (uint32_t channel : Channels(inst->dest->swizzle))
        swizzle = nurSwizzleSetChannel(swizzle, channel, rank++);
    operand->swizzle = swizzle;
    operand->typeId = inst->dest->typeId;
}

template <int32_t mode, uint32_t enable, uint32_t typeId>
constexpr auto setMode = inTurn<setInt<mode>, onDest<setEnable<enable>, setType<typeId>>>;

// clang-format off
constexpr auto _tzcConv_SetZeroEnableXY = setMode<0, NUR_ENABLE_XY, NUR_TYPE_FLOAT_X2>;
constexpr auto _tzcConv_SetOneEnableXY = setMode<1, NUR_ENABLE_XY, NUR_TYPE_FLOAT_X2>;
constexpr auto _tzcConv_SetOneEnableX = setMode<1, NUR_ENABLE_X, NUR_TYPE_FLOAT>;

constexpr auto readFloatX = inTurn<readX, setType<NUR_TYPE_FLOAT>>;
constexpr auto readFloatY = inTurn<readY, setType<NUR_TYPE_FLOAT>>;

// t3 = sqrt(1 - a * a): the sine of the angle whose cosine a is, or the other way round.
#define OTHER_SIDE                                                                                \
    emit(NUR_OP_NEG, t1, o2),                                                                     \
    emit(NUR_OP_FMA, t2(precisionLikeSource0), o2, t1, kFloat<1.0f>),                             \
    emit(NUR_OP_SQRT, t3, t2)
// For the nth channel that is written, counted from 0: the chip's result in `pair`, of the cosine
// and the sine, and the angle that follows from it, x * sine + y.
#define ARC(nth, pair)                                                                            \
    emit(NUR_OP_ARCTRIG, pair(makeHighp), o2(broadcastSelector<nth>),                             \
         t3(swizzleChannel<nth>), _(_tzcConv_SetZeroEnableXY))
#define ANGLE(nth, pair)                                                                          \
    emit(NUR_OP_FMA, o1(enableChannel<nth>), t3(swizzleChannel<nth>),                             \
         pair(readFloatX), pair(readFloatY))
constexpr TZC_PATTERN kAcos[] = {
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<1>)},
     {OTHER_SIDE, ARC(0, t4), ANGLE(0, t4)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<2>)},
     {OTHER_SIDE, ARC(0, t4), ARC(1, t5), ANGLE(0, t4), ANGLE(1, t5)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<3>)},
     {OTHER_SIDE, ARC(0, t4), ARC(1, t5), ARC(2, t6),
      ANGLE(0, t4), ANGLE(1, t5), ANGLE(2, t6)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<4>)},
     {OTHER_SIDE, ARC(0, t4), ARC(1, t5), ARC(2, t6), ARC(3, t7),
      ANGLE(0, t4), ANGLE(1, t5), ANGLE(2, t6), ANGLE(3, t7)}},
};

// An arc sine is a * factor. The chip's result for the cosine alone, which is given twice, has the
// factor in x; those of all channels are gathered in t4, from x on. So the first is written there
// at once, and x alone. Each further one comes in a pair, whose x is moved to its place.
#define FACTOR(nth, into, mode)                                                                   \
    emit(NUR_OP_ARCTRIG, into(precisionLikeSource0), t3(swizzleChannel<nth>),                     \
         t3(swizzleChannel<nth>), _(mode))
#define FURTHER(nth, pair, setChannel)                                                            \
    FACTOR(nth, pair, _tzcConv_SetOneEnableXY),                                                   \
    emit(NUR_OP_MOV, t4(inTurn<setChannel, setType<NUR_TYPE_FLOAT>>), pair(readFloatX))
#define FIRST OTHER_SIDE, FACTOR(0, t4, _tzcConv_SetOneEnableX)
#define PRODUCT emit(NUR_OP_MUL, o1, o2, t4(_tzcConv_SwizzlePackEnabled))
constexpr TZC_PATTERN kAsin[] = {
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<1>)},
     {FIRST, PRODUCT}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<2>)},
     {FIRST, FURTHER(1, t5, writeY), PRODUCT}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<3>)},
     {FIRST, FURTHER(1, t5, writeY), FURTHER(2, t6, writeZ), PRODUCT}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<4>)},
     {FIRST, FURTHER(1, t5, writeY), FURTHER(2, t6, writeZ),
      FURTHER(3, t7, writeW), PRODUCT}},
};
#undef PRODUCT
#undef FIRST
#undef FURTHER
#undef FACTOR
#undef ANGLE
#undef ARC
#undef OTHER_SIDE

// ztSL gives the three sources in two records. A move of what the first one writes may lie between
// them.
constexpr TZC_PATTERN kArcTrig[] = {
    {{match(withVariant(NUR_OP_ARCTRIG, kFirstHalf), o1, o2, o3),
      match(withVariant(NUR_OP_ARCTRIG, kSecondHalf), o4, o5, o6).when(readsPrevious)},
     {emit(NUR_OP_ARCTRIG, o4, o2, o3, o6)}},
    {{match(withVariant(NUR_OP_ARCTRIG, kFirstHalf), o1, o2, o3),
      match(NUR_OP_MOV, o4, o5).when(readsPrevious),
      match(withVariant(NUR_OP_ARCTRIG, kSecondHalf), o6, o7, o8).when(readsPrevious)},
     {emit(NUR_OP_ARCTRIG, o6, o2, o3, o8)}},
    kRefusal,
};
// clang-format on

}  // namespace

PatternList arcPatterns(const Conversion& c, const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_ARCTRIG) return kArcTrig;
    if (inst->opcode != NUR_OP_ACOS && inst->opcode != NUR_OP_ASIN) return {};
    if (!c.hasFullLinker || componentOf(inst->dest) != NUR_TYPE_FLOAT ||
        typeInfo(inst->dest).regCount != 1)
        return {};
    return inst->opcode == NUR_OP_ACOS ? PatternList(kAcos) : PatternList(kAsin);
}

}  // namespace tzc::convert

// Compiled, so that they stay right.
#include "legacy/convert/patterns/established_names.h"
