// Instructions of the first vision extension that the second one has dropped, from those that it
// has. A bin is one packed component; the modifier says which bins an instruction writes.
#include "lower/patterns/vision.h"

namespace tzc {

using namespace notation;

namespace {

// ---- modifiers

void _tzcPat_SetVXMod_0_3_Keep(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    _tzcPat_SetVXModifier(operand, 0, 3, vxModifier(*operand).sourceBin);
}

template <uint32_t further>
void binsFromFirst(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    _tzcPat_SetVXModifier(operand, 0, vxModifier(*operand).endBin + further, 0);
}

// Four magnitudes, and behind them four phases.
void _tzcPat_SetVXMod_LowHalf(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t start = vxModifier(*operand).startBin, end = vxModifier(*operand).endBin;
    _tzcPat_SetVXModifier(operand, start, end - start >= 4 ? end - 4 : end, 0);
}
void _tzcPat_SetVXMod_HighHalf(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t start = vxModifier(*operand).startBin, end = vxModifier(*operand).endBin;
    _tzcPat_SetVXModifier(operand, start + 4, end - start < 4 ? end + 4 : end, 0);
}

// ---- other operands

// A dot product that adds each of eight bins of one source to that of the other.
template <uint32_t firstSelects, uint32_t secondSelects>
constexpr auto setPairSums = setUniform<NUR_TYPE_UINT_X16, 0x55555555, 0x44444444, firstSelects,
                                        secondSelects, 0xaaaaaaaa, 0, 0, 0x3300, 0x10001, 0x10001,
                                        0x10001, 0x10001, 0x10001, 0x10001, 0x10001, 0x10001>;

void _tzcPat_SetImmPackedOnes(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, operand->typeId, isInt16(operand) ? 0x00010001 : 0x01010101);
}

// From radians to a full turn of 256, or of 512.
void _tzcPat_SetImmFHalfPeriod(PatternContext* context, NUR_Inst* inst, NUR_Operand* modifier) {
    constexpr uint32_t kHalfTurnIs256 = 1 << 20;
    (modifier->vxModifier & kHalfTurnIs256 ? setFloat<81.488f> : setFloat<40.744f>)(context, inst,
                                                                                    modifier);
}

bool isShort(PatternContext* context, NUR_Inst*) {
    return isInt16(context->matched->dest);
}
template <PatternAction forShorts, PatternAction forChars>
void byWidth(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (isShort(context, inst) ? forShorts : forChars)(context, inst, operand);
}

// Each bin gets its right neighbour.
Selection nextBins(const PatternContext* context, const NUR_Inst* swizzle) {
    const uint32_t last = vxModifier(*NUR_Inst_GetZemiModifierOperand(context->matched)).endBin;
    const uint32_t count = kRegisterBytes / componentBytes(swizzle->dest);
    Selection selection(componentBytes(swizzle->dest));
    for (uint32_t bin = 0; bin <= last && bin + 1 < count; ++bin) selection.add(bin, bin + 1);
    return selection;
}

bool writesFirstByteAlone(PatternContext*, NUR_Inst* inst) {
    return isInt8(inst->dest) && !vxModifier(*NUR_Inst_GetZemiModifierOperand(inst)).endBin;
}

template <uint32_t typeId, uint32_t enable>
constexpr auto setShape = inTurn<setType<typeId>, setEnable<enable>>;

// clang-format off
constexpr auto _tzcPat_IsSrc2ImmZeroB = _tzcPat_IsSrc2ImmZero;
constexpr auto _tzcPat_IsDestShortOrUshort = _tzcPat_IsDestInt16;

constexpr auto _tzcPat_SetVXMod_0_7_0 = setBins<0, 7, 0>;
constexpr auto _tzcPat_SetVXMod_8_15_0 = setBins<8, 15, 0>;
constexpr auto _tzcPat_SetVXMod_0_End = binsFromFirst<0>;
constexpr auto _tzcPat_SetVXMod_0_EndPlus1 = binsFromFirst<1>;

constexpr auto _tzcPat_SetConstUniformDPJ = setPairSums<0x33221100, 0x77665544>;
constexpr auto _tzcPat_SetConstUniformDPK = setPairSums<0xbbaa9988, 0xffeeddcc>;
constexpr auto _tzcPat_SetConstUniformAllOnes = setWords<~0u, ~0u, ~0u, ~0u>;
constexpr auto _tzcPat_SetConstUniformShifts = setWords<0, 8, 16, 24>;
constexpr auto _tzcPat_SetImmU8 = setUint<8>;
constexpr auto _tzcPat_SetConstUniformByteShiftsB = _tzcPat_SetConstUniformByteShifts;
constexpr auto _tzcPat_SetConstUniformByteShifts2 = setWords<0x60402000, 0, 0x10101010, 0>;

constexpr auto _tzcPat_SetTypeVec4 = setWholeType<NUR_TYPE_FLOAT_X4>;
constexpr auto _tzcPat_SetTypeSvec4 = setWholeType<NUR_TYPE_SHORT_X4>;
constexpr auto _tzcPat_SetTypeUsvec4 = setWholeType<NUR_TYPE_USHORT_X4>;
constexpr auto _tzcPat_SetTypeCvec4 = setWholeType<NUR_TYPE_CHAR_X4>;
constexpr auto _tzcPat_SetTypeUcvec4 = setWholeType<NUR_TYPE_UCHAR_X4>;
constexpr auto _tzcPat_SetFloatEnableX = setShape<NUR_TYPE_FLOAT, NUR_ENABLE_X>;
constexpr auto _tzcPat_SetVec2EnableXY = setShape<NUR_TYPE_FLOAT_X2, NUR_ENABLE_XY>;
constexpr auto _tzcPat_SetVec4EnableX = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_X>;
constexpr auto _tzcPat_SetVec4EnableY = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_Y>;
constexpr auto _tzcPat_SetVec4EnableZ = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_Z>;
constexpr auto _tzcPat_SetVec4EnableW = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_W>;
constexpr auto _tzcPat_SetTypeFromDestSwizzleY = inTurn<_tzcPat_SetTypeFromDestB, _tzcPat_SetSwizzleY>;
constexpr auto kFirstWord = inTurn<setType<NUR_TYPE_UINT>, _tzcPat_SetSwizzleX>;
constexpr auto kSignedBins = byWidth<_tzcPat_SetTypeSvec4, _tzcPat_SetTypeCvec4>;
constexpr auto kUnsignedBins = byWidth<_tzcPat_SetTypeUsvec4, _tzcPat_SetTypeUcvec4>;
constexpr auto kPacksBins = byWidth<_tzcPat_SetConstUniformByteShifts2, _tzcPat_SetConstUniformByteShiftsB>;

// The two steps of an arc tangent.
constexpr auto _tzcPat_SetImmU131 = setUint<131>;
constexpr auto _tzcPat_SetImmU3 = setUint<3>;
constexpr auto _tzcPat_SetImmF6_2832 = setBits<NUR_TYPE_FLOAT, 0x40c90ff9>;
constexpr auto _tzcPat_LinkJumpBack3And4 = linkJumpsBack<3, 4>;
constexpr auto _tzcPat_LinkJumpBack11 = linkJumpsBack<11>;

constexpr TZC_PATTERN kSumOfThree[] = {
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5)
          .when(_tzcPat_IsSrc2ImmZeroB, _tzcPat_IsDestShortOrUshort)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_CLAMP, o1, t1(_tzcPat_SetTypeFromDestB), t1(_tzcPat_SetTypeFromDestB),
           t1(_tzcPat_SetTypeFromDestB), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5).when(_tzcPat_IsSrc2ImmZeroB)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_8_15_0),
           _(_tzcPat_SetConstUniformDPK)),
      emit(NUR_OP_VX_CLAMP, o1, t1(_tzcPat_SetTypeFromDestB), t1(_tzcPat_SetTypeFromDestB),
           t1(_tzcPat_SetTypeFromDestB), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5).when(_tzcPat_IsDestShortOrUshort)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_CLAMP, o1, t2(_tzcPat_SetTypeFromDestB), t2(_tzcPat_SetTypeFromDestB),
           t2(_tzcPat_SetTypeFromDestB), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(_tzcPat_SetVXMod_0_7_0), _(_tzcPat_SetConstUniformDPJ)),
      emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(_tzcPat_SetVXMod_8_15_0),
           _(_tzcPat_SetConstUniformDPK)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(_tzcPat_SetVXMod_8_15_0),
           _(_tzcPat_SetConstUniformDPK)),
      emit(NUR_OP_VX_CLAMP, o1, t2(_tzcPat_SetTypeFromDestB), t2(_tzcPat_SetTypeFromDestB),
           t2(_tzcPat_SetTypeFromDestB), o5)}},
};

// The angle of (t5, t6) in one channel of t11, from 0 to a full turn; 0 where both are 0.
#define PHASE(readChannel, writeChannel)                                                          \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, t5(readChannel), _(_tzcPat_SetImmFloat0)),                  \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, t6(readChannel), _(_tzcPat_SetImmFloat0)),                  \
    emit(NUR_OP_MOV, t11(writeChannel), _(_tzcPat_SetImmFloat0)),                                 \
    emit(NUR_OP_JMP),                                                                             \
    emit(NUR_OP_LABEL, _(_tzcPat_LinkJumpBack3And4)),                                             \
    emit(NUR_OP_ARCTRIG, t7(_tzcPat_SetVec2EnableXY), t5(readChannel), t6(readChannel),           \
         _(_tzcPat_SetImmU131)),                                                                  \
    emit(NUR_OP_DP2, t8(_tzcPat_SetFloatEnableX), t7, t7),                                        \
    emit(NUR_OP_RSQ, t9(_tzcPat_SetFloatEnableX), t8),                                            \
    emit(NUR_OP_MUL, t9(_tzcPat_SetVec2EnableXY), t7, t9),                                        \
    emit(NUR_OP_ARCTRIG, t10(_tzcPat_SetVec2EnableXY), t9(_tzcPat_SetSwizzleX),                   \
         t9(_tzcPat_SetSwizzleY), _(_tzcPat_SetImmU3)),                                           \
    emit(NUR_OP_MAD, t11(writeChannel), t10(_tzcPat_SetSwizzleX), t9(_tzcPat_SetSwizzleY),        \
         t10(_tzcPat_SetSwizzleY)),                                                               \
    emit(NUR_OP_JMPC, NUR_COND_GE, _, t11, _(_tzcPat_SetImmFloat0)),                              \
    emit(NUR_OP_ADD, t11(writeChannel), t11, _(_tzcPat_SetImmF6_2832)),                           \
    emit(NUR_OP_LABEL, _(_tzcPat_LinkJumpBack2)),                                                 \
    emit(NUR_OP_LABEL, _(_tzcPat_LinkJumpBack11))

// The destination is written last: it may be one of the sources.
constexpr TZC_PATTERN kMagnitudeAndPhase[] = {
    {{match(NUR_OP_VX_MAGPHASE, o1, o2, o3, o4)},
     {emit(NUR_OP_VX_MULSHIFT, t1(_tzcPat_SetTypeVec4), o2, o2, _(_tzcPat_SetImmInt0),
           o4(_tzcPat_SetVXMod_0_3_Keep)),
      emit(NUR_OP_VX_MULSHIFT, t2(_tzcPat_SetTypeVec4), o3, o3, _(_tzcPat_SetImmInt0),
           o4(_tzcPat_SetVXMod_0_3_Keep)),
      emit(NUR_OP_ADD, t3(_tzcPat_SetTypeVec4), t1, t2),
      emit(NUR_OP_SQRT, t3(_tzcPat_SetTypeVec4), t3),
      emit(NUR_OP_CONVERT, t3(kSignedBins), t3),
      emit(NUR_OP_VX_BITEXTRACT, t3(kUnsignedBins), t3, _(_tzcPat_SetImmInt0), _(kPacksBins),
           o4(_tzcPat_SetVXMod_0_3_0)),
      emit(NUR_OP_VX_MULSHIFT, t5(_tzcPat_SetTypeVec4), o2, o2(_tzcPat_SetImmPackedOnes),
           _(_tzcPat_SetImmInt0), o4(_tzcPat_SetVXMod_0_3_Keep)),
      emit(NUR_OP_VX_MULSHIFT, t6(_tzcPat_SetTypeVec4), o3, o3(_tzcPat_SetImmPackedOnes),
           _(_tzcPat_SetImmInt0), o4(_tzcPat_SetVXMod_0_3_Keep)),
      PHASE(_tzcPat_SetSwizzleX, _tzcPat_SetVec4EnableX),
      PHASE(_tzcPat_SetSwizzleY, _tzcPat_SetVec4EnableY),
      PHASE(_tzcPat_SetSwizzleZ, _tzcPat_SetVec4EnableZ),
      PHASE(_tzcPat_SetSwizzleW, _tzcPat_SetVec4EnableW),
      emit(NUR_OP_MUL, t12(_tzcPat_SetTypeVec4), t11(_tzcPat_SetSwizzleXYZW),
           o4(_tzcPat_SetImmFHalfPeriod)),
      emit(NUR_OP_CONVERT, t12(kUnsignedBins), t12(_tzcPat_SetSwizzleXYZW)),
      emit(NUR_OP_VX_BITEXTRACT, t12(kUnsignedBins), t12, _(_tzcPat_SetImmInt0), _(kPacksBins),
           o4(_tzcPat_SetVXMod_0_3_0)),
      emit(NUR_OP_VX_CLAMP, o1, t3(_tzcPat_SetTypeFromDestB), t3(_tzcPat_SetTypeFromDestB),
           t3(_tzcPat_SetTypeFromDestB), o4(_tzcPat_SetVXMod_LowHalf)),
      emit(NUR_OP_VX_CLAMP, o1, t12(_tzcPat_SetTypeFromDestB), t12(_tzcPat_SetTypeFromDestB),
           t12(_tzcPat_SetTypeFromDestB), o4(_tzcPat_SetVXMod_HighHalf))}},
};

// Between the two rows first, then between neighbouring bins.
constexpr TZC_PATTERN kBilinear[] = {
    // With a channel for each byte, the neighbour of the first is in y.
    {{match(NUR_OP_VX_BILINEAR, o1, o2, o3, o4, o5).when(writesFirstByteAlone)},
     {emit(NUR_OP_VX_LERP, t1, o2, o3, o4(_tzcPat_ReplicateSwizzle1),
           o5(_tzcPat_SetVXMod_0_EndPlus1)),
      emit(NUR_OP_BITEXTRACT, t2(setWholeType<NUR_TYPE_UINT_X4>), t1(kFirstWord),
           _(_tzcPat_SetConstUniformShifts), _(_tzcPat_SetImmU8)),
      emit(NUR_OP_VX_LERP, o1, t2(_tzcPat_SetTypeFromDestB), t2(_tzcPat_SetTypeFromDestSwizzleY),
           o4(_tzcPat_ReplicateSwizzle0), o5(_tzcPat_SetVXMod_0_End))}},
    {{match(NUR_OP_VX_BILINEAR, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_VX_LERP, t1, o2, o3, o4(_tzcPat_ReplicateSwizzle1),
           o5(_tzcPat_SetVXMod_0_EndPlus1)),
      emit(NUR_OP_SWIZZLE, t2, t1, o5(setSelectors<nextBins>),
           o5(inTurn<setByteMask<nextBins>, markFullWrite>)),
      emit(NUR_OP_VX_LERP, o1, t1, t2, o4(_tzcPat_ReplicateSwizzle0), o5(_tzcPat_SetVXMod_0_End))}},
};

constexpr TZC_PATTERN kBitReplace[] = {
    {{match(NUR_OP_VX_BITREPLACE, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_MOV, t1, _(_tzcPat_SetConstUniformAllOnes)),
      emit(NUR_OP_VX_BITEXTRACT, t1, o3(_tzcPat_SetConstUniformAllOnes),
           o3(_tzcPat_SetConstUniformAllOnes), o4, o5),
      emit(NUR_OP_VX_BITEXTRACT, t2, o3, o3, o4, o5),
      emit(NUR_OP_NOT_BITWISE, t3, t1),
      emit(NUR_OP_AND_BITWISE, t4, o2, t3),
      emit(NUR_OP_OR_BITWISE, o1, t4, t2)}},
};
// clang-format on

}  // namespace

void _tzcPat_SetVXModifier(NUR_Operand* operand, uint32_t startBin, uint32_t endBin,
                           uint32_t sourceBin) {
    const VxModifier before = vxModifier(*operand);
    operand->kind = NUR_OPND_VX_MODIFIER;
    operand->vxModifier = std::bit_cast<uint32_t>(VxModifier{.rounding = before.rounding,
                                                             .sourceBin = sourceBin,
                                                             .endBin = endBin,
                                                             .startBin = startBin,
                                                             .saturates = before.saturates});
}

PatternList visionPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_VX_IADD:
            return kSumOfThree;
        case NUR_OP_VX_FILTER:
            return visionFilterPatterns();
        case NUR_OP_VX_MAGPHASE:
            return kMagnitudeAndPhase;
        case NUR_OP_VX_BILINEAR:
            return kBilinear;
        case NUR_OP_VX_BITREPLACE:
            return kBitReplace;
        default:
            return {};
    }
}

}  // namespace tzc
