// Quotients and remainders at the middle level. The chip divides one number in each channel, so a
// packed vector is divided in pieces of up to four components, which are spread over the channels
// of a temporary and gathered again.
#include "lower/patterns/packed.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// Which components of the matched vector: `first`, and from there on each one, or one a channel.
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

template <uint32_t first, Stride stride>
constexpr auto spreadSelectors = setSelectors<piece<first, stride, false>>;
template <uint32_t first, Stride stride>
constexpr auto gatherSelectors = setSelectors<piece<first, stride, true>>;
template <uint32_t first, Stride stride>
constexpr auto gatherMask = setByteMask<piece<first, stride, true>>;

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

// Ends the SWIZZLE that spreads a piece. A scalar is the same for all components, and is moved.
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

// clang-format off
constexpr auto _tzcPat_IsDestPackedSmall = destIs<isPackedSmall, isIntOrBool>;
constexpr auto _tzcPat_IsDestCharP8 = destIs<hasType<NUR_TYPE_CHAR_P8, NUR_TYPE_UCHAR_P8>>;
constexpr auto _tzcPat_IsDestCharP16 = destIs<hasType<NUR_TYPE_CHAR_P16, NUR_TYPE_UCHAR_P16>>;
constexpr auto _tzcPat_IsDestShortP8 = destIs<hasType<NUR_TYPE_SHORT_P8, NUR_TYPE_USHORT_P8>>;

constexpr auto _tzcPat_SetDestUnpackedByPacked = onDest<typeAsPackedPiece>;
constexpr auto _tzcPat_SetDestUnpackedSquare = onDest<typeAsPackedPiece>;
constexpr auto _tzcPat_SetDestUnpackedBytes = onDest<typeAsPackedPiece>;
constexpr auto _tzcPat_SetTypePackedByChannels = typeAsPackedPiece;
constexpr auto _tzcPat_SetTypeFromNextDestPacked = typeAsUnpackedPiece;
constexpr auto kDividesPiece = inTurn<_tzcPat_SetTypeFromNextDestPacked, onSource<0, typeAsUnpackedPiece>, onSource<1, typeAsUnpackedPiece>>;

// All of up to four components.
constexpr auto _tzcPat_SetPackedSelectENext = spreadSelectors<0, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskM = finishSpread;
constexpr auto _tzcPat_SetImmPackedMaskL = gatherSelectors<0, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskK = inTurn<gatherMask<0, kNeighbours>, markFullWrite>;
// The first and the last four of eight.
constexpr auto _tzcPat_SetPackedSelectE = spreadSelectors<0, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskJ = finishSpread;
constexpr auto _tzcPat_SetImmPackedMaskI = gatherSelectors<0, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskH = gatherMask<0, kNeighbours>;
constexpr auto _tzcPat_SetPackedSelectD = spreadSelectors<4, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskG = finishSpread;
constexpr auto _tzcPat_SetImmPackedMaskF = gatherSelectors<4, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskE = gatherMask<4, kNeighbours>;
// The second, third and fourth component of each channel. The first ones lie where they are needed.
constexpr auto _tzcPat_SetImmPackedMaskB = finishSpread;
constexpr auto _tzcPat_SetPackedSelectA = spreadSelectors<1, kOneInEachChannel>;
constexpr auto _tzcPat_SetPackedShiftA = gatherSelectors<1, kOneInEachChannel>;
constexpr auto _tzcPat_SetImmPackedMaskA = gatherMask<1, kOneInEachChannel>;
constexpr auto _tzcPat_SetPackedSelectC = spreadSelectors<2, kOneInEachChannel>;
constexpr auto _tzcPat_SetPackedShiftC = gatherSelectors<2, kOneInEachChannel>;
constexpr auto _tzcPat_SetImmPackedMaskD = gatherMask<2, kOneInEachChannel>;
constexpr auto _tzcPat_SetPackedSelectB = spreadSelectors<3, kOneInEachChannel>;
constexpr auto _tzcPat_SetPackedShiftB = gatherSelectors<3, kOneInEachChannel>;
constexpr auto _tzcPat_SetImmPackedMaskC = gatherMask<3, kOneInEachChannel>;

constexpr TZC_PATTERN kDivAndMod[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestPackedSmall)},
     {emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedByPacked),
           o2(_tzcPat_SetPackedSelectENext), o2(_tzcPat_SetImmPackedMaskM)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedByPacked),
           o3(_tzcPat_SetPackedSelectENext), o3(_tzcPat_SetImmPackedMaskM)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetImmPackedMaskL),
           o2(_tzcPat_SetImmPackedMaskK))}},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestCharP8)},
     {emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedSquare), o2(_tzcPat_SetPackedSelectE),
           o2(_tzcPat_SetImmPackedMaskJ)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedSquare), o3(_tzcPat_SetPackedSelectE),
           o3(_tzcPat_SetImmPackedMaskJ)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetImmPackedMaskI),
           o2(_tzcPat_SetImmPackedMaskH)),
      emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedSquare), o2(_tzcPat_SetPackedSelectD),
           o2(_tzcPat_SetImmPackedMaskG)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedSquare), o3(_tzcPat_SetPackedSelectD),
           o3(_tzcPat_SetImmPackedMaskG)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetImmPackedMaskF),
           o2(_tzcPat_SetImmPackedMaskE))},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestCharP16)},
     {emit(kSameOpcode, o1(kDividesPiece), o2, o3),
      emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedBytes), o2(_tzcPat_SetPackedSelectA),
           o2(_tzcPat_SetImmPackedMaskB)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedBytes), o3(_tzcPat_SetPackedSelectA),
           o3(_tzcPat_SetImmPackedMaskB)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetPackedShiftA),
           o2(_tzcPat_SetImmPackedMaskA)),
      emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedBytes), o2(_tzcPat_SetPackedSelectC),
           o2(_tzcPat_SetImmPackedMaskB)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedBytes), o3(_tzcPat_SetPackedSelectC),
           o3(_tzcPat_SetImmPackedMaskB)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetPackedShiftC),
           o2(_tzcPat_SetImmPackedMaskD)),
      emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedBytes), o2(_tzcPat_SetPackedSelectB),
           o2(_tzcPat_SetImmPackedMaskB)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedBytes), o3(_tzcPat_SetPackedSelectB),
           o3(_tzcPat_SetImmPackedMaskB)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypePackedByChannels), o2(_tzcPat_SetPackedShiftB),
           o2(_tzcPat_SetImmPackedMaskC))},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestShortP8)},
     {emit(kSameOpcode, o1(kDividesPiece), o2, o3),
      emit(NUR_OP_SWIZZLE, t1, o2(_tzcPat_SetDestUnpackedBytes), o2(_tzcPat_SetPackedSelectA),
           o2(_tzcPat_SetImmPackedMaskB)),
      emit(NUR_OP_SWIZZLE, t2, o3(_tzcPat_SetDestUnpackedBytes), o3(_tzcPat_SetPackedSelectA),
           o3(_tzcPat_SetImmPackedMaskB)),
      emit(kSameOpcode, t3(kDividesPiece), t1, t2),
      emit(NUR_OP_SWIZZLE, o1, t3(_tzcPat_SetTypeFromDest), o2(_tzcPat_SetPackedShiftA),
           o2(_tzcPat_SetImmPackedMaskA))},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(_tzcPat_HasHwFeature11, _tzcPat_IsDestBaseFloat, _tzcPat_IsSrc0ImmF1)},
     {emit(NUR_OP_RCP, o1, o3)}},
    {{match(NUR_OP_DIV, o1, o2, o3).whenAny(_tzcPat_IsDestBaseIntOrBool, _tzcPat_HasHwFeature11)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_DIV, o1, o2, o3).when(_tzcPat_IsFullNewLinker, sourceIs<1, isReplicated>)},
     {emit(NUR_OP_RCP, t1, o3).only(NUR_ENABLE_X),
      emit(NUR_OP_MUL, o1, o2, t1(_tzcPat_SetSwizzleX))}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(_tzcPat_IsFullNewLinker)},
     {emit(NUR_OP_RCP, t1, o3),
      emit(NUR_OP_MUL, o1, o2, t1)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kRem[] = {
    {{match(NUR_OP_REM, o1, o2, o3).when(_tzcPat_IsDestFloat)},
     {emit(NUR_OP_DIV, t1, o2, o3),
      emit(NUR_OP_FIX, t2, t1),
      emit(NUR_OP_MAD, o1, o3(_tzcPat_NegateOperand), t2, o2)},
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
