// What the high level says in one instruction and the middle level does not. The chip knows no
// textures of one dimension: they are read as the row y = 0 of a plane, and flattenGradients gives
// their gradients a y of 0 too.
// docs/lowering.md explains the words of the tables.
#include "lower/high/patterns.h"

#include "lower/high/callbacks.h"

namespace tzc {
namespace {

using namespace notation;

bool isLineSampler(const NUR_Operand* sampler) {
    return (typeInfo(sampler).flags & (NUR_BUILTIN_SAMPLER_1D | NUR_BUILTIN_SAMPLER_ARRAY)) ==
           NUR_BUILTIN_SAMPLER_1D;
}

// Whether the texel is one of a line or of a buffer.
bool countsTexelsOfLine(PatternContext*, NUR_Inst* inst) {
    return isLineSampler(inst->src[0]) || typeInfo(inst->src[0]).flags & NUR_BUILTIN_SAMPLER_BUFFER;
}

bool hasScalarGradients(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand* modifiers = inst->src[2];
    const NUR_Operand* gradient =
        modifiers->kind == NUR_OPND_TEXLD ? modifiers->texld[NUR_TEXLD_DX] : nullptr;
    return gradient && typeInfo(gradient).componentCount == 1;
}

bool isScalar(PatternContext*, NUR_Inst* inst) {
    return typeInfo(inst->src[0]).componentCount == 1;
}

// The divisor of a projection, and the reference of a comparison.
void readLastComponent(PatternContext*, NUR_Inst*, NUR_Operand* coordinate) {
    const uint32_t count = std::clamp(typeInfo(coordinate).componentCount, 1u, 4u);
    coordinate->swizzle = NUR_Swizzle_Broadcast(coordinate->swizzle, count - 1);
    coordinate->typeId = componentOf(coordinate);
}

// A reference that stands among the modifiers gets its place in the coordinate, with a 0 in it. The
// next lowering moves it there.
void readReference(PatternContext* context, NUR_Inst* inst, NUR_Operand* coordinate) {
    const NUR_Operand* modifiers = context->matched->src[2];
    const bool comesApart =
        modifiers->kind == NUR_OPND_TEXLD && modifiers->texld[NUR_TEXLD_GATHER_REFZ];
    (comesApart ? setFloat<0.0f> : readLastComponent)(context, inst, coordinate);
}

// clang-format off
// The coordinate for an array of lines comes with the y already. Only the gradients lack theirs.
constexpr auto isLineArrayWithGradients = allOf<sourceIs<0, hasTypeFlag<NUR_BUILTIN_SAMPLER_1D>, hasTypeFlag<NUR_BUILTIN_SAMPLER_ARRAY>>, hasScalarGradients>;

constexpr Condition kNone = NUR_COND_NONE;

constexpr TZC_PATTERN kLength[] = {
    {{match(NUR_OP_LENGTH, o1, o2).when(isScalar)},
     {emit(NUR_OP_ABS, o1, o2)}},
    {{match(NUR_OP_LENGTH, o1, o2)},
     {emit(NUR_OP_DOT, t1, o2, o2),
      emit(NUR_OP_SQRT, o1, t1)}},
};

constexpr TZC_PATTERN kLoad[] = {
    // In memory any word but 0 is true.
    {{match(NUR_OP_LOAD, kNone, o1, o2, o3).when(destIs<isBool>)},
     {emit(NUR_OP_LOAD, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o1, kBool<true>, kBool<false>)}},
    // Moved as a 16-bit integer, a half keeps its bits. So it does when it is stored. Only the
    // shaders with this flag are treated so: converted ones with an array of highp outputs, which
    // never run in dual-16 mode. In all others the chip moves halves as such.
    {{match(NUR_OP_LOAD, kNone, o1, o2, o3)
          .when(destIs<hasComponent<NUR_TYPE_HALF>>, shaderHas<NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY>)},
     {emit(NUR_OP_LOAD, o1(asUshort), o2, o3)}},
};

constexpr TZC_PATTERN kStore[] = {
    {{match(NUR_OP_STORE, o1, o2, o3, o4)
          .when(destIs<hasComponent<NUR_TYPE_HALF>>, shaderHas<NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY>)},
     {emit(NUR_OP_STORE, o1(asUshort), o2, o3, o4(asUshort))}},
};

// t1 = (x, 0)
constexpr ReplacementRow kLineX = emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_X>), o3(pickX));
constexpr ReplacementRow kLineY = emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_Y>), kFloat<0.0f>);

constexpr TZC_PATTERN kTexld[] = {
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3, o4)
          .when(sourceIs<0, isLineSampler>, hasTexldModifier)},
     {kLineX, kLineY,
      emit(NUR_OP_TEXLD, o1, o2, t1(readLeading<2>), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3).when(sourceIs<0, isLineSampler>)},
     {kLineX, kLineY,
      emit(NUR_OP_TEXLD, o1, o2, t1(readLeading<2>))}},
    {{match(NUR_OP_TEXLD, kNone, o1, o2, o3, o4).when(isLineArrayWithGradients)},
     {emit(NUR_OP_TEXLD, o1, o2, o3, o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
};

constexpr ReplacementRow kTexelX = emit(NUR_OP_MOV, t1(writeIntTo<NUR_ENABLE_X>), o3(pickX));
constexpr ReplacementRow kTexelY = emit(NUR_OP_MOV, t1(writeIntTo<NUR_ENABLE_Y>), kInt<0>);

constexpr TZC_PATTERN kTexldU[] = {
    {{match(NUR_OP_TEXLD_U, kNone, o1, o2, o3, o4).when(countsTexelsOfLine, hasTexldModifier)},
     {kTexelX, kTexelY,
      emit(NUR_OP_TEXLD_U, o1, o2, t1(readLeading<2>), o4)},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLD_U, kNone, o1, o2, o3).when(countsTexelsOfLine)},
     {kTexelX, kTexelY,
      emit(NUR_OP_TEXLD_U, o1, o2, t1(readLeading<2>))}},
};

constexpr ReplacementRow kLineDivisor = emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_Z>), o3(readLastComponent));

constexpr TZC_PATTERN kTexldProj[] = {
    {{match(NUR_OP_TEXLDPROJ, kNone, o1, o2, o3, o4)
          .when(sourceIs<0, isLineSampler>, hasTexldModifier)},
     {kLineX, kLineY, kLineDivisor,
      emit(NUR_OP_TEXLDPROJ, o1, o2, t1(readLeading<3>), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLDPROJ, kNone, o1, o2, o3).when(sourceIs<0, isLineSampler>)},
     {kLineX, kLineY, kLineDivisor,
      emit(NUR_OP_TEXLDPROJ, o1, o2, t1(readLeading<3>))}},
};

constexpr ReplacementRow kLineReference = emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_Z>), o3(readReference));

constexpr TZC_PATTERN kTexldPcf[] = {
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3, o4)
          .when(sourceIs<0, isLineSampler, hasTypeFlag<NUR_BUILTIN_SAMPLER_SHADOW>>,
                hasTexldModifier)},
     {kLineX, kLineY, kLineReference,
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(readLeading<3>), o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3)
          .when(sourceIs<0, isLineSampler, hasTypeFlag<NUR_BUILTIN_SAMPLER_SHADOW>>)},
     {kLineX, kLineY, kLineReference,
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(readLeading<3>))}},
    {{match(NUR_OP_TEXLDPCF, kNone, o1, o2, o3, o4).when(isLineArrayWithGradients)},
     {emit(NUR_OP_TEXLDPCF, o1, o2, o3, o4(flattenGradients))},
     TZC_PATTERN_WHOLE_MODIFIERS},
};

constexpr TZC_PATTERN kLogicalShift[] = {
    {{match(NUR_OP_LOGICAL_RSHIFT, kNone, o1, o2, o3)},
     {emit(NUR_OP_RSHIFT, o1(makeUnsigned), o2(makeUnsigned), o3(makeUnsigned))}},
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
        case NUR_OP_TEXLD_U:
            return kTexldU;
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

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_HIGH_LEVEL
#include "lower/patterns/established_names.h"
