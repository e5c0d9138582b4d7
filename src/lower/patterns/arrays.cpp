// The index of an array in registers goes through an address register, which MOVA writes. An index
// that is a uniform may take the second address register, B0, which some chips write in x alone.
#include "lower/patterns/long.h"

namespace tzc {

using namespace notation;

namespace {

bool isAttribute(const NUR_Operand* operand) {
    return NUR_Operand_IsPerPatch(operand) || NUR_Operand_IsArrayedPerVertex(operand);
}

bool needsNoMove(const NUR_Operand* index) {
    return !isDefined(index) ||
           (index->kind == NUR_OPND_SYMBOL && index->symbol->kind == NUR_SYM_VIRREG &&
            index->symbol->storageClass == NUR_STORAGE_ADDR_REG);
}

// The index keeps its channel.
template <uint32_t typeId>
void typeAsIndex(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    NUR_Operand* index = inst->src[0];
    index->swizzle = NUR_Swizzle_Broadcast(index->swizzle, NUR_CHANNEL_X);
    inst->dest->typeId = typeId;
    inst->dest->swizzle = isImmediate(index) ? NUR_ENABLE_X + 0u : channelsRead(index);
}

void makeAddressRegister(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->dest->symbol->storageClass = NUR_STORAGE_ADDR_REG;
}

void _tzcPat_SetOperandFlag16(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->flags |= NUR_OPNDFLAG_UNIFORM_INDEX;
}
void _tzcPat_ClearOperandFlag16(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->flags &= ~NUR_OPNDFLAG_UNIFORM_INDEX;
}

// clang-format off
constexpr auto _tzcPat_IsSrc1FloatRaw = sourceIs<1, isFloat>;
constexpr auto _tzcPat_IsNewRASrc1Float = allOf<_tzcPat_IsNewRAEnabled, _tzcPat_IsSrc1FloatRaw>;
constexpr auto _tzcPat_IsNewRAUniformSrc1Float = allOf<_tzcPat_IsSrc0UniformWithNewRA, _tzcPat_IsSrc1FloatRaw>;
constexpr auto _tzcPat_IsNewRAFloatSrc0 = allOf<_tzcPat_IsNewRAEnabled, sourceIs<0, isFloat>>;
constexpr auto _tzcPat_IsNewRAPerVertexSrc0 = allOf<_tzcPat_IsNewRAEnabled, sourceIs<0, isAttribute>>;
constexpr auto _tzcPat_IsNewRAPerVertexDest = allOf<_tzcPat_IsNewRAEnabled, destIs<isAttribute>>;
constexpr auto _tzcPat_IsCLLongNewRA = allOf<_tzcPat_IsCLLong, _tzcPat_IsNewRAEnabled>;
constexpr auto _tzcPat_IsCLLongUniformSrc0 = allOf<_tzcPat_IsCLLong, _tzcPat_IsSrc0UniformWithNewRA>;
constexpr auto _tzcPat_IsCLLongNewRAFloat = allOf<_tzcPat_IsCLLongNewRA, _tzcPat_IsSrc1FloatRaw>;
constexpr auto _tzcPat_IsCLLongUniformFloat = allOf<_tzcPat_IsCLLongUniformSrc0, _tzcPat_IsSrc1FloatRaw>;

constexpr auto _tzcPat_SetSrc0TypeInt = onSource<0, setType<NUR_TYPE_INT>>;
constexpr auto _tzcPat_SetSrc0TypeFloat = onSource<0, setType<NUR_TYPE_FLOAT>>;
constexpr auto _tzcPat_SetSrc1TypeInt = onSource<1, setType<NUR_TYPE_INT>>;
constexpr auto _tzcPat_SetSrc1TypeFloat = onSource<1, setType<NUR_TYPE_FLOAT>>;
constexpr auto _tzcPat_SetDestIntBySrc0Reads = typeAsIndex<NUR_TYPE_INT>;
constexpr auto _tzcPat_SetDestIntTempBySrc0 = inTurn<typeAsIndex<NUR_TYPE_INT>, makeAddressRegister>;
constexpr auto _tzcPat_SetDestFloatTempBySrc0 = inTurn<typeAsIndex<NUR_TYPE_FLOAT>, makeAddressRegister>;
constexpr auto _tzcPat_SetDestIntTempBySrc0Flag = inTurn<_tzcPat_SetDestIntTempBySrc0, _tzcPat_SetOperandFlag16>;
constexpr auto _tzcPat_SetDestFloatTempBySrc0Flag = inTurn<_tzcPat_SetDestFloatTempBySrc0, _tzcPat_SetOperandFlag16>;
constexpr auto _tzcPat_SetDestIntTempXFlag = inTurn<_tzcPat_SetDestIntTempBySrc0Flag, _tzcPat_SetEnableX>;
constexpr auto _tzcPat_SetSrc1I1DestIntX = inTurn<onSource<1, setInt<kUpperPartOffset>>, _tzcPat_SetEnableXIntType>;
constexpr auto _tzcPat_SetUpperDestAfterTypes = inTurn<toLowPart, onDest<toUpperPart>>;

constexpr TZC_PATTERN kRead[] = {
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .whenAny(_tzcPat_IsNewRAPerVertexSrc0, sourceIs<1, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    // The upper words of 64-bit elements lie one register further, which a float cannot count.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .whenAny(_tzcPat_IsCLLongUniformFloat, _tzcPat_IsCLLongNewRAFloat)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(_tzcPat_IsCLLongNewRA)},
     {emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I1DestIntX), o3),
      emit(NUR_OP_LDARR, o1, o2(_tzcPat_SetLongOperandTo32BitType), o3),
      emit(NUR_OP_LDARR, o1, o2(_tzcPat_SetUpperDestAfterTypes), t1)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    // A uniform array with a uniform index
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_HasHwFeature42ForVG)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_MOVA, t2(_tzcPat_SetDestIntTempBySrc0Flag), t1),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t2(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_IsSrc1UniformWithNewRA,
                _tzcPat_HasHwFeature42And97)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_MOVA, t2(_tzcPat_SetDestIntTempBySrc0Flag), t1),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t2(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_IsSrc1UniformWithNewRA,
                _tzcPat_HasHwFeature42Not97)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_MOVA, t2(_tzcPat_SetDestIntTempXFlag), t1),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t2(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_IsSrc1UniformWithNewRA)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestFloatTempBySrc0Flag), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeFloat), o2, t1(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsSrc0UniformWithNewRA, _tzcPat_IsSrc1UniformWithNewRA,
                _tzcPat_HasHwFeature42Not97)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestIntTempXFlag), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t1(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsSrc0UniformWithNewRA, _tzcPat_IsSrc1UniformWithNewRA)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestIntTempBySrc0Flag), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t1(_tzcPat_SetOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    // A uniform array with any index, which gets B0 too when the array stays in constant registers.
    // That takes no floats.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_HasHwFeature42And97)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_MOVA, t2(_tzcPat_SetDestIntTempBySrc0), t1),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t2(_tzcPat_ClearOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsNewRAUniformSrc1Float, _tzcPat_HasHwFeature42Not97)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o3),
      emit(NUR_OP_MOVA, t2(inTurn<_tzcPat_SetDestIntTempBySrc0, _tzcPat_SetEnableX>), t1),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t2(_tzcPat_ClearOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(_tzcPat_IsNewRAUniformSrc1Float)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestFloatTempBySrc0), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeFloat), o2, t1(_tzcPat_ClearOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(_tzcPat_IsSrc0UniformWithNewRA, _tzcPat_HasHwFeature42Not97)},
     {emit(NUR_OP_MOVA, t1(inTurn<_tzcPat_SetDestIntTempBySrc0, _tzcPat_SetEnableX>), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t1(_tzcPat_ClearOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(_tzcPat_IsSrc0UniformWithNewRA)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestIntTempBySrc0), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t1(_tzcPat_ClearOperandFlag16))},
     TZC_PATTERN_UNTYPED_TEMPS},
    // Any other array
    {{match(NUR_OP_LDARR, o1, o2, o3).when(_tzcPat_IsNewRASrc1Float)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestFloatTempBySrc0), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeFloat), o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(_tzcPat_IsNewRAEnabled)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestIntTempBySrc0), o3),
      emit(NUR_OP_LDARR, o1(_tzcPat_SetSrc1TypeInt), o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS},
};

constexpr TZC_PATTERN kWrite[] = {
    {{match(NUR_OP_STARR, o1, o2, o3)
          .whenAny(_tzcPat_IsNewRAPerVertexDest, sourceIs<0, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_STARR, o1, o2, o3).when(_tzcPat_IsCLLongNewRA, sourceIs<0, isFloat>)},
     {emit(NUR_OP_F2I, t1(_tzcPat_SetDestIntBySrc0Reads), o2),
      emit(NUR_OP_STARR, o1, t1, o3)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(_tzcPat_IsCLLongNewRA)},
     {emit(NUR_OP_ADD, t1(_tzcPat_SetSrc1I1DestIntX), o2),
      emit(NUR_OP_STARR, o1, o2, o3(_tzcPat_SetLongOperandTo32BitType)),
      emit(NUR_OP_STARR, o1(toLowPart), t1, o3(toUpperPart))},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(_tzcPat_IsNewRAFloatSrc0)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestFloatTempBySrc0), o2),
      emit(NUR_OP_STARR, o1(_tzcPat_SetSrc0TypeFloat), t1, o3)}},
    {{match(NUR_OP_STARR, o1, o2, o3).when(_tzcPat_IsNewRAEnabled)},
     {emit(NUR_OP_MOVA, t1(_tzcPat_SetDestIntTempBySrc0), o2),
      emit(NUR_OP_STARR, o1(_tzcPat_SetSrc0TypeInt), t1, o3)}},
};
// clang-format on

}  // namespace

PatternList arrayPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LDARR:
            return kRead;
        case NUR_OP_STARR:
            return kWrite;
        default:
            return {};
    }
}

}  // namespace tzc
