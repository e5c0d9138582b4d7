// Quotients and remainders at the middle level.
//
// The chip divides one number in each channel, and of packed components several lie there. So a
// packed vector is divided in pieces of up to four components. Each piece is spread over the
// channels of a temporary, divided, and gathered again:
//
//                                      channel x      y              z              w
//     16 bytes                         0  1  2  3  |  4  5  6  7  |  8  9 10 11  | 12 13 14 15
//     spread<1, kOneInEachChannel>     1  .  .  .  |  5  .  .  .  |  9  .  .  .  | 13  .  .  .
//
//     8 bytes                          0  1  2  3  |  4  5  6  7
//     spread<4, kNeighbours>           4  .  .  .  |  5  .  .  .  |  6  .  .  .  |  7  .  .  .
//
// packed.h explains the instruction that does it. This is the last one, and the one that later
// brings the quotients of these four back to their places in d:
//
//     spread<4, kNeighbours>(t, a)     SWIZZLE  t, a, 0x0007000600050004, 0x1111
//     gather<4, kNeighbours>(d, t)     SWIZZLE  d, t, 0xc8400000, 0xf0
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/packed.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the components of a piece: `first`, and from there on

enum Stride : bool {
    kNeighbours,
    kOneInEachChannel
};

uint32_t pieceSize(const PatternContext* context) {
    return std::min<uint32_t>(typeInfo(context->matched->dest).componentCount, NUR_CHANNEL_COUNT);
}

// Calls visit(packed, spread) with the place of each in the vector, and in the temporary.
template <uint32_t first, Stride stride, class Visit>
void forEachInPiece(const PatternContext* context, Visit visit) {
    const NUR_Operand* vector = context->matched->dest;
    const uint32_t perChannel = kChannelBytes / componentBytes(vector);
    // When d.y alone is written, this begins with the first component of y. So it does in a source,
    // whose lane y has what belongs to d.y.
    const uint32_t start = firstChannel(vector->swizzle) * perChannel + first;
    for (uint32_t i = 0; i < pieceSize(context); ++i)
        visit(start + i * (stride == kNeighbours ? 1 : perChannel), i * perChannel);
}

template <uint32_t first, Stride stride>
Selection spreading(const PatternContext* context, const NUR_Inst*) {
    Selection selection(componentBytes(context->matched->dest));
    forEachInPiece<first, stride>(context, [&](uint32_t packed, uint32_t spread) {
        selection.add(/*to=*/spread, /*from=*/packed);
    });
    return selection;
}
template <uint32_t first, Stride stride>
Selection gathering(const PatternContext* context, const NUR_Inst*) {
    Selection selection(componentBytes(context->matched->dest));
    forEachInPiece<first, stride>(context, [&](uint32_t packed, uint32_t spread) {
        selection.add(/*to=*/packed, /*from=*/spread);
    });
    return selection;
}

// A piece as a SWIZZLE sees it,
void typeAsPackedPiece(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = packedType(componentOf(context->matched->dest), pieceSize(context));
    if (operand->isDest) operand->swizzle = leadingChannels(pieceSize(context));
}
// and as the division does.
void typeAsUnpackedPiece(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = vectorType(componentOf(context->matched->dest), pieceSize(context));
    if (operand->isDest) operand->swizzle = leadingChannels(pieceSize(context));
}

// ---- the rows of a division in pieces

// The mask is that of the first component in each channel, whichever they come from. The division
// reads no other bytes, so what they had before is lost.
void setSpreadMask(PatternContext* context, NUR_Inst* inst, NUR_Operand* mask) {
    spreading<0, kNeighbours>(context, inst).storeMask(mask);
    inst->isFullDef = 1;
}

// One number may divide all components. There is nothing to spread then: the SWIZZLE becomes a MOV.
void moveIfScalar(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    if (isPacked(inst->src[0])) return;
    inst->opcode = NUR_OP_MOV;
    inst->isFullDef = 0;
    NUR_Inst_SetSrcNum(inst, 1);
    typeAsUnpackedPiece(context, inst, inst->dest);
}

template <uint32_t first, Stride stride>
constexpr ReplacementRow spread(Slot to, Slot vector) {
    const Slot number = vector;  // holds the place until the action puts a number there
    return emit(NUR_OP_SWIZZLE, to, vector(onDest<typeAsPackedPiece>),
                number(setSelectors<spreading<first, stride>>),
                number(inTurn<setSpreadMask, moveIfScalar>));
}

constexpr ReplacementRow divide(Slot to, Slot dividend, Slot divisor) {
    return emit(kSameOpcode, to(typeAsUnpackedPiece), dividend(typeAsUnpackedPiece),
                divisor(typeAsUnpackedPiece));
}

template <uint32_t first, Stride stride>
constexpr auto gatherMask = setByteMask<gathering<first, stride>>;
template <uint32_t first, Stride stride, PatternAction mask = gatherMask<first, stride>>
constexpr ReplacementRow gather(Slot vector, Slot quotients) {
    constexpr Slot number = o2;  // as above
    return emit(NUR_OP_SWIZZLE, vector, quotients(typeAsPackedPiece),
                number(setSelectors<gathering<first, stride>>), number(mask));
}

bool isPackedSmall(const NUR_Operand* operand) {
    return isPacked(operand) && typeInfo(operand).componentCount <= NUR_CHANNEL_COUNT;
}

// clang-format off
constexpr TZC_PATTERN kDivAndMod[] = {
    // Up to four components are one piece.
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPackedSmall, isIntOrBool>)},
     {spread<0, kNeighbours>(t1, o2),
      spread<0, kNeighbours>(t2, o3),
      divide(t3, t1, t2),
      gather<0, kNeighbours, inTurn<gatherMask<0, kNeighbours>, markFullWrite>>(o1, t3)}},
    // Eight bytes: the first four, then the last four.
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<hasType<NUR_TYPE_CHAR_P8, NUR_TYPE_UCHAR_P8>>)},
     {spread<0, kNeighbours>(t1, o2),
      spread<0, kNeighbours>(t2, o3),
      divide(t3, t1, t2),
      gather<0, kNeighbours>(o1, t3),
      spread<4, kNeighbours>(t1, o2),
      spread<4, kNeighbours>(t2, o3),
      divide(t3, t1, t2),
      gather<4, kNeighbours>(o1, t3)},
     TZC_PATTERN_SAVES_SOURCES},
    // Four channels of bytes. The first one of each lies where it is needed. Then the second ones
    // are divided, and so on.
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<hasType<NUR_TYPE_CHAR_P16, NUR_TYPE_UCHAR_P16>>)},
     {divide(o1, o2, o3),
      spread<1, kOneInEachChannel>(t1, o2),
      spread<1, kOneInEachChannel>(t2, o3),
      divide(t3, t1, t2),
      gather<1, kOneInEachChannel>(o1, t3),
      spread<2, kOneInEachChannel>(t1, o2),
      spread<2, kOneInEachChannel>(t2, o3),
      divide(t3, t1, t2),
      gather<2, kOneInEachChannel>(o1, t3),
      spread<3, kOneInEachChannel>(t1, o2),
      spread<3, kOneInEachChannel>(t2, o3),
      divide(t3, t1, t2),
      gather<3, kOneInEachChannel>(o1, t3)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<hasType<NUR_TYPE_SHORT_P8, NUR_TYPE_USHORT_P8>>)},
     {divide(o1, o2, o3),
      spread<1, kOneInEachChannel>(t1, o2),
      spread<1, kOneInEachChannel>(t2, o3),
      divide(t3, t1, t2),
      gather<1, kOneInEachChannel>(o1, t3)},
     TZC_PATTERN_SAVES_SOURCES},
    // What is not packed. Integers are left to the later sets, and so are floats where the chip
    // has a division.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(chipHas<TZC_HW_DIV_TRIG_PI>, destIs<isFloat>,
                sourceIs<0, isFloatValue<1.0f>>)},
     {emit(NUR_OP_RCP, o1, o3)}},
    {{match(NUR_OP_DIV, o1, o2, o3)
          .whenAny(destIs<isIntOrBool>, chipHas<TZC_HW_DIV_TRIG_PI>)},
     {}, TZC_PATTERN_KEEP},
    // a / b = a * (1 / b). The legacy code generator has its own form.
    {{match(NUR_OP_DIV, o1, o2, o3).when(hasFullLinker, sourceIs<1, isReplicated>)},
     {emit(NUR_OP_RCP, t1, o3).only(NUR_ENABLE_X),
      emit(NUR_OP_MUL, o1, o2, t1(readX))}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(hasFullLinker)},
     {emit(NUR_OP_RCP, t1, o3),
      emit(NUR_OP_MUL, o1, o2, t1)},
     TZC_PATTERN_SCALAR},
};

// a - b * (a / b, rounded toward 0). Of integers that is what the chip's MOD gives.
constexpr TZC_PATTERN kRem[] = {
    {{match(NUR_OP_REM, o1, o2, o3).when(destIs<isFloat>)},
     {emit(NUR_OP_DIV, t1, o2, o3),
      emit(NUR_OP_FIX, t2, t1),
      emit(NUR_OP_MAD, o1, o3(negate), t2, o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_REM, o1, o2, o3)},
     {emit(NUR_OP_MOD, o1, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList divisionPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_DIV:
        case NUR_OP_MOD:
            return kDivAndMod;
        case NUR_OP_REM:
            return kRem;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_DIVISION
#include "lower/patterns/established_names.h"
