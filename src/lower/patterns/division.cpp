// Quotients and remainders at the middle level. The chip divides one number in each channel, so a
// packed vector is divided in pieces of up to four components, which are spread over the channels
// of a temporary and gathered again.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/packed.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// Which components of the matched vector: `first`, and from there on each one, or one a channel. Of
// 16 bytes, four to a channel, those from 1 on are 1, 2, 3, 4 or 1, 5, 9, 13. They count from the
// first channel that is written, also in a source: its lanes stand where the result is written.
enum Stride : bool {
    kNeighbours,
    kOneInEachChannel
};

uint32_t pieceSize(const PatternContext* context) {
    return std::min<uint32_t>(typeInfo(context->matched->dest).componentCount, NUR_CHANNEL_COUNT);
}

template <uint32_t first, Stride stride, bool gathers>
Selection piece(const PatternContext* context, const NUR_Inst*) {
    const NUR_Operand* vector = context->matched->dest;
    const uint32_t perChannel = kChannelBytes / componentBytes(vector);
    const uint32_t start = firstChannel(vector->swizzle) * perChannel + first;
    Selection selection(componentBytes(vector));
    for (uint32_t i = 0; i < pieceSize(context); ++i) {
        const uint32_t packed = start + i * (stride == kNeighbours ? 1 : perChannel);
        gathers ? selection.add(packed, i * perChannel) : selection.add(i * perChannel, packed);
    }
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

// Ends the SWIZZLE that spreads a piece. It writes the first component of each channel, whichever
// piece that is. A scalar is the same for all components, and is moved.
void finishSpread(PatternContext* context, NUR_Inst* inst, NUR_Operand* mask) {
    piece<0, kNeighbours, false>(context, inst).storeMask(mask);
    inst->isFullDef = isPacked(inst->src[0]);
    if (inst->isFullDef) return;
    inst->opcode = NUR_OP_MOV;
    NUR_Inst_SetSrcNum(inst, 1);
    typeAsUnpackedPiece(context, inst, inst->dest);
}

bool isPackedSmall(const NUR_Operand* operand) {
    return isPacked(operand) && typeInfo(operand).componentCount <= NUR_CHANNEL_COUNT;
}

// ---- the rows of a division in pieces

template <uint32_t first, Stride stride>
constexpr auto spreadSelectors = setSelectors<piece<first, stride, false>>;
template <uint32_t first, Stride stride>
constexpr auto gatherSelectors = setSelectors<piece<first, stride, true>>;
template <uint32_t first, Stride stride>
constexpr auto gatherMask = setByteMask<piece<first, stride, true>>;
constexpr auto dividePiece =
    inTurn<typeAsUnpackedPiece, onSource<0, typeAsUnpackedPiece>, onSource<1, typeAsUnpackedPiece>>;

// Each component of a piece gets a channel of its own.
template <uint32_t first, Stride stride>
constexpr ReplacementRow spread(Slot to, Slot vector) {
    return emit(NUR_OP_SWIZZLE, to, vector(onDest<typeAsPackedPiece>),
                vector(spreadSelectors<first, stride>), vector(finishSpread));
}
constexpr ReplacementRow divide(Slot to, Slot dividend, Slot divisor) {
    return emit(kSameOpcode, to(dividePiece), dividend, divisor);
}
// The quotients go where the components of the piece were.
template <uint32_t first, Stride stride, PatternAction mask = gatherMask<first, stride>>
constexpr ReplacementRow gather(Slot vector, Slot quotients) {
    return emit(NUR_OP_SWIZZLE, vector, quotients(typeAsPackedPiece),
                o2(gatherSelectors<first, stride>), o2(mask));
}

// clang-format off
constexpr TZC_PATTERN kDivAndMod[] = {
    // Up to four components in one piece
    {{match(kAnyOpcode, o1, o2, o3).when(destIs<isPackedSmall, isIntOrBool>)},
     {spread<0, kNeighbours>(t1, o2),
      spread<0, kNeighbours>(t2, o3),
      divide(t3, t1, t2),
      gather<0, kNeighbours, inTurn<gatherMask<0, kNeighbours>, markFullWrite>>(o1, t3)}},
    // Eight bytes: the first four, and the last four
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
    // The first component of each channel lies where it is needed. The second ones follow, and so
    // on.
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
