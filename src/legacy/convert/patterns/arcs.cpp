// acos and asin by the chip's own instruction, ARCTRIG, which takes one angle at a time, as its
// cosine and sine. In mode 0 it gives x and y, and the angle is x * sine + y. In mode 1 it takes a
// cosine alone, twice, and x is the angle over its sine. Of two channels this becomes:
//
//     ACOS    r.xz, a                     ASIN    r.xz, a
//
//     NEG     t1.xz, a                    NEG     t1.xz, a
//     FMA     t2.xz, a, t1, 1             FMA     t2.xz, a, t1, 1
//     SQRT    t3.xz, t2                   SQRT    t3.xz, t2
//     ARCTRIG t4.xy, a.x, t3.x, 0         ARCTRIG t4.x, t3.x, t3.x, 1
//     ARCTRIG t5.xy, a.z, t3.z, 0         ARCTRIG t5.xy, t3.z, t3.z, 1
//     FMA     r.x, t3.x, t4.x, t4.y       MOV     t4.y, t5.x
//     FMA     r.z, t3.z, t5.x, t5.y       MUL     r.xz, a, t4.xxyx
//
// t3 is the other side: the sine where a is the cosine, and the cosine where a is the sine. The
// older generator does not know ARCTRIG, so on that road the series of the lowering serve.
// docs/lowering.md explains the words of the tables.
#include "legacy/convert/patterns/lists.h"

namespace tzc::convert {

using namespace notation;

namespace {

// ---- the nth channel that the matched instruction writes, from 0 on: of r.xz, z is number 1

uint32_t nthChannel(const PatternContext* context, uint32_t nth) {
    uint32_t enable = context->matched->dest->swizzle;
    while (nth--) enable &= enable - 1;
    return firstChannel(enable);
}

// A destination writes this channel alone.
template <uint32_t nth>
void writeNth(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = 1u << nthChannel(context, nth);
    operand->typeId = NUR_TYPE_FLOAT;
}
// A matched source reads what it has for this channel: of a.wzyx, that is y for z.
template <uint32_t nth>
void pickNth(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, nthChannel(context, nth));
    operand->typeId = NUR_TYPE_FLOAT;
}
// A temporary is read at this channel itself.
template <uint32_t nth>
constexpr auto readNth = inTurn<readXYZW, pickNth<nth>>;

// A temporary has the values from x on: of its xy, r.xz gets x for x and y for z.
void _tzcConv_SwizzlePackEnabled(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    uint32_t swizzle = NUR_SWIZZLE_XXXX, nth = 0;
    for (uint32_t channel : Channels(inst->dest->swizzle))
        swizzle = nurSwizzleSetChannel(swizzle, channel, nth++);
    operand->swizzle = swizzle;
    operand->typeId = inst->dest->typeId;
}

// ---- the rows

constexpr auto readFloatX = inTurn<readX, setType<NUR_TYPE_FLOAT>>;
constexpr auto readFloatY = inTurn<readY, setType<NUR_TYPE_FLOAT>>;

// The last source of an ARCTRIG: it becomes the mode, and the destination gets its channels too.
template <int32_t mode, uint32_t enable, uint32_t typeId>
constexpr auto setMode = inTurn<setInt<mode>, onDest<setEnable<enable>, setType<typeId>>>;
constexpr auto _tzcConv_SetZeroEnableXY = setMode<0, NUR_ENABLE_XY, NUR_TYPE_FLOAT_X2>;
constexpr auto _tzcConv_SetOneEnableXY = setMode<1, NUR_ENABLE_XY, NUR_TYPE_FLOAT_X2>;
constexpr auto _tzcConv_SetOneEnableX = setMode<1, NUR_ENABLE_X, NUR_TYPE_FLOAT>;

// t3 = sqrt(1 - a * a), in all channels at once.
constexpr auto kNegated = emit(NUR_OP_NEG, t1, o2);
constexpr auto kSquare = emit(NUR_OP_FMA, t2(precisionLikeSource0), o2, t1, kFloat<1.0f>);
constexpr auto kOtherSide = emit(NUR_OP_SQRT, t3, t2);

// An arc cosine: what the chip gives for the nth channel, and the angle that follows from it.
template <uint32_t nth>
constexpr auto arc(Slot pair) {
    return emit(NUR_OP_ARCTRIG, pair(makeHighp), o2(pickNth<nth>), t3(readNth<nth>),
                _(_tzcConv_SetZeroEnableXY));
}
template <uint32_t nth>
constexpr auto angle(Slot pair) {
    return emit(NUR_OP_FMA, o1(writeNth<nth>), t3(readNth<nth>), pair(readFloatX),
                pair(readFloatY));
}

// An arc sine is a * factor. The factors are gathered in t4, from x on: the first is written there
// at once, and each further one comes in the x of a pair and is moved.
template <uint32_t nth, PatternAction mode>
constexpr auto factor(Slot into) {
    return emit(NUR_OP_ARCTRIG, into(precisionLikeSource0), t3(readNth<nth>), t3(readNth<nth>),
                _(mode));
}
constexpr auto kFirstFactor = factor<0, _tzcConv_SetOneEnableX>(t4);
template <uint32_t nth>
constexpr auto nextFactor(Slot pair) {
    return factor<nth, _tzcConv_SetOneEnableXY>(pair);
}
template <PatternAction writeChannel>
constexpr auto gather(Slot pair) {
    return emit(NUR_OP_MOV, t4(inTurn<writeChannel, setType<NUR_TYPE_FLOAT>>), pair(readFloatX));
}
constexpr auto kProduct = emit(NUR_OP_MUL, o1, o2, t4(_tzcConv_SwizzlePackEnabled));

// ---- the tables

// clang-format off
// All arcs come before the first angle: that is written to o1, which may be the register of o2.
constexpr TZC_PATTERN kAcos[] = {
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<1>)},
     {kNegated, kSquare, kOtherSide,
      arc<0>(t4),
      angle<0>(t4)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<2>)},
     {kNegated, kSquare, kOtherSide,
      arc<0>(t4), arc<1>(t5),
      angle<0>(t4), angle<1>(t5)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<3>)},
     {kNegated, kSquare, kOtherSide,
      arc<0>(t4), arc<1>(t5), arc<2>(t6),
      angle<0>(t4), angle<1>(t5), angle<2>(t6)}},
    {{match(NUR_OP_ACOS, o1, o2).when(writesChannels<4>)},
     {kNegated, kSquare, kOtherSide,
      arc<0>(t4), arc<1>(t5), arc<2>(t6), arc<3>(t7),
      angle<0>(t4), angle<1>(t5), angle<2>(t6), angle<3>(t7)}},
};

constexpr TZC_PATTERN kAsin[] = {
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<1>)},
     {kNegated, kSquare, kOtherSide,
      kFirstFactor,
      kProduct}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<2>)},
     {kNegated, kSquare, kOtherSide,
      kFirstFactor,
      nextFactor<1>(t5), gather<writeY>(t5),
      kProduct}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<3>)},
     {kNegated, kSquare, kOtherSide,
      kFirstFactor,
      nextFactor<1>(t5), gather<writeY>(t5),
      nextFactor<2>(t6), gather<writeZ>(t6),
      kProduct}},
    {{match(NUR_OP_ASIN, o1, o2).when(writesChannels<4>)},
     {kNegated, kSquare, kOtherSide,
      kFirstFactor,
      nextFactor<1>(t5), gather<writeY>(t5),
      nextFactor<2>(t6), gather<writeZ>(t6),
      nextFactor<3>(t7), gather<writeW>(t7),
      kProduct}},
};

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
