// What the high level says in one instruction and the middle level does not. The chip knows no
// textures of one dimension: they are read as the row y = 0 of a plane.
#include "lower/high/patterns.h"

#include "lower/high/callbacks.h"

namespace tzc {
namespace {

using namespace notation;

bool isLineSampler(const NUR_Operand* sampler) {
    return (typeInfo(sampler).flags & (NUR_BUILTIN_SAMPLER_1D | NUR_BUILTIN_SAMPLER_ARRAY)) ==
           NUR_BUILTIN_SAMPLER_1D;
}

bool hasScalarGradients(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand* modifiers = inst->src[2];
    const NUR_Operand* gradient =
        modifiers->kind == NUR_OPND_TEXLD ? modifiers->texld[NUR_TEXLD_DX] : nullptr;
    return gradient && typeInfo(gradient).componentCount == 1;
}

bool _tzcPat_IsSrc0BaseScalar(PatternContext* context, NUR_Inst* inst) {
    return typeInfo(_tzcLOWER_GetBaseTypeId(context->shader, inst->src[0])).componentCount == 1;
}

// The divisor of a projection, and the reference of a comparison.
void readLastComponent(PatternContext*, NUR_Inst*, NUR_Operand* coordinate) {
    const uint32_t count = std::clamp(typeInfo(coordinate).componentCount, 1u, 4u);
    coordinate->swizzle = NUR_Swizzle_Broadcast(coordinate->swizzle, count - 1);
    coordinate->typeId = componentOf(coordinate);
}

void readReference(PatternContext* context, NUR_Inst* inst, NUR_Operand* coordinate) {
    const NUR_Operand* modifiers = context->matched->src[2];
    const bool comesApart =
        modifiers->kind == NUR_OPND_TEXLD && modifiers->texld[NUR_TEXLD_GATHER_REFZ];
    (comesApart ? _tzcPat_SetImmFloatZero : readLastComponent)(context, inst, coordinate);
}

// clang-format off
constexpr auto _tzcPat_IsSrc0NonArraySampler = sourceIs<0, isLineSampler>;
constexpr auto _tzcPat_IsSrc0ShadowNonArraySampler = sourceIs<0, isLineSampler, hasTypeFlag<NUR_BUILTIN_SAMPLER_SHADOW>>;
// Its coordinate comes with the y already.
constexpr auto isLineArrayWithGradients = allOf<sourceIs<0, hasTypeFlag<NUR_BUILTIN_SAMPLER_1D>, hasTypeFlag<NUR_BUILTIN_SAMPLER_ARRAY>>, hasScalarGradients>;
constexpr auto _tzcPat_IsDestBaseCompBool = destBaseHas<NUR_BUILTIN_BOOL>;
constexpr auto _tzcPat_SetImmBoolTrue = setBool<true>;
constexpr auto _tzcPat_SetImmBoolFalse = setBool<false>;

constexpr Condition kNone = NUR_COND_NONE;

constexpr TZC_PATTERN kLength[] = {
    {{match(NUR_OP_LENGTH, o1, o2).when(_tzcPat_IsSrc0BaseScalar)},
     {emit(NUR_OP_ABS, o1, o2)}},
    {{match(NUR_OP_LENGTH, o1, o2)},
     {emit(NUR_OP_DOT, t1, o2, o2),
      emit(NUR_OP_SQRT, o1, t1)}},
};

// In memory any word but 0 is true.
constexpr TZC_PATTERN kLoad[] = {
    {{match(NUR_OP_LOAD, kNone, o1, o2, o3).when(_tzcPat_IsDestBaseCompBool)},
     {emit(NUR_OP_LOAD, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o1, _(_tzcPat_SetImmBoolTrue), _(_tzcPat_SetImmBoolFalse))}},
    {{match(NUR_OP_LOAD, kNone, o1, o2, o3).when(_tzcPat_IsDestHalf, _tzcPat_IsShaderFlag80)},
     {emit(NUR_OP_LOAD, o1(_tzcPat_SetTypeUshort), o2, o3)}},
};

constexpr TZC_PATTERN kStore[] = {
    {{match(NUR_OP_STORE, o1, o2, o3, o4).when(_tzcPat_IsDestHalf, _tzcPat_IsShaderFlag80)},
     {emit(NUR_OP_STORE, o1(_tzcPat_SetTypeUshort), o2, o3, o4(_tzcPat_SetTypeUshort))}},
};

constexpr ReplacementRow kLineX = emit(NUR_OP_MOV, t1(_tzcPat_SetDestXFloat), o3(_tzcPat_ReplicateSwizzle0));
constexpr ReplacementRow kLineY = emit(NUR_OP_MOV, t1(_tzcPat_SetDestYFloat), _(_tzcPat_SetImmFloatZero));

constexpr TZC_PATTERN kTexld[] = {
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3, o4).when(_tzcPat_IsSrc0NonArraySampler, _tzcPat_HasTexldModifier)},
     {kLineX, kLineY,
      emit(NUR_OP_TEXLD, o1, o2, t1(_tzcPat_SetSwizzleXYYYVec2), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3).when(_tzcPat_IsSrc0NonArraySampler)},
     {kLineX, kLineY,
      emit(NUR_OP_TEXLD, o1, o2, t1(_tzcPat_SetSwizzleXYYYVec2))}},
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3, o4).when(isLineArrayWithGradients)},
     {emit(NUR_OP_TEXLD, o1, o2, o3, o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
};

constexpr ReplacementRow kLineDivisor = emit(NUR_OP_MOV, t1(_tzcPat_SetDestZFloat), o3(readLastComponent));

constexpr TZC_PATTERN kTexldProj[] = {
    {{match(NUR_OP_TEXLDPROJ, kNone, o1, o2, o3, o4).when(_tzcPat_IsSrc0NonArraySampler, _tzcPat_HasTexldModifier)},
     {kLineX, kLineY, kLineDivisor,
      emit(NUR_OP_TEXLDPROJ, o1, o2, t1(_tzcPat_SetSwizzleXYZZVec3), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLDPROJ, kNone, o1, o2, o3).when(_tzcPat_IsSrc0NonArraySampler)},
     {kLineX, kLineY, kLineDivisor,
      emit(NUR_OP_TEXLDPROJ, o1, o2, t1(_tzcPat_SetSwizzleXYZZVec3))}},
};

constexpr ReplacementRow kLineReference = emit(NUR_OP_MOV, t1(_tzcPat_SetDestZFloat), o3(readReference));

constexpr TZC_PATTERN kTexldPcf[] = {
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3, o4).when(_tzcPat_IsSrc0ShadowNonArraySampler, _tzcPat_HasTexldModifier)},
     {kLineX, kLineY, kLineReference,
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(_tzcPat_SetSwizzleXYZZVec3), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3).when(_tzcPat_IsSrc0ShadowNonArraySampler)},
     {kLineX, kLineY, kLineReference,
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(_tzcPat_SetSwizzleXYZZVec3))}},
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3, o4).when(isLineArrayWithGradients)},
     {emit(NUR_OP_TEXLDPCF, o1, o2, o3, o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
};

constexpr TZC_PATTERN kLogicalShift[] = {
    {{match(NUR_OP_LOGICAL_RSHIFT, kNone, o1, o2, o3)},
     {emit(NUR_OP_RSHIFT, o1(_tzcPat_SetTypeUnsigned), o2(_tzcPat_SetTypeUnsigned), o3(_tzcPat_SetTypeUnsigned))}},
};

constexpr TZC_PATTERN kUnreachable[] = {
    {{match(NUR_OP_UNREACHABLE)},
     {emit(NUR_OP_NOP, kSame)}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetH2MPatterns(TZC_PATTERN_CONTEXT*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_LENGTH:
            return kLength;
        case NUR_OP_LOAD:
            return kLoad;
        case NUR_OP_STORE:
            return kStore;
        case NUR_OP_TEXLD:
            return kTexld;
        case NUR_OP_TEXLDPROJ:
            return kTexldProj;
        case NUR_OP_TEXLDPCF:
            return kTexldPcf;
        case NUR_OP_LOGICAL_RSHIFT:
            return kLogicalShift;
        case NUR_OP_UNREACHABLE:
            return kUnreachable;
        case NUR_OP_INTRINSIC:
            return intrinsicPatterns(inst->src[0]->intrinsic);
        default:
            return {};
    }
}

}  // namespace tzc
