// Texture reads that compare a reference value with what the texture has: they give 1 where it is
// no greater. This value lies between 0 and 1, and mostly is the last channel of the coordinate.
//
//     modifier                   newer chip            older chip
//     none, fragment shader      TEXLD_PCF             TEXLD, SET
//     none, other stages         TEXLD_LOD_PCF of 0    TEXLDL of 0, SET
//     level                      TEXLD_LOD_PCF         TEXLDL, SET
//     bias                       TEXLD_BIAS_PCF        TEXLDB, SET
//     gradients                  TEXLD_G_PCF           none
//     gather                     TEXLD_GATHER_PCF      TEXLD_GATHER_PCF
//
// A newer chip compares by itself, and takes the reference value as the last source, but with
// gradients as the w of the coordinate. On an older chip SET compares. textures.h says what o1 to
// o5 are, and how else these chips differ; docs/lowering.md explains the words of the tables.
#include "lower/patterns/textures.h"

namespace tzc {

using namespace notation;

namespace {

// ---- an array of lines, read as one of planes with a single row

// Between x and the layer stands a y, which the chip does not read. Some front ends leave it out.
bool lacksY(PatternContext* context, NUR_Inst* inst) {
    return samplerTypeOf(context) == NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW &&
           typeInfo(inst->src[1]).channels == 3;
}

void makeRoomForY(PatternContext*, NUR_Inst*, NUR_Operand* coordinate) {
    coordinate->swizzle = NUR_Swizzle_Compose(coordinate->swizzle, NUR_SWIZZLE(0, 1, 1, 2));
    coordinate->typeId = vectorType(componentOf(coordinate), NUR_CHANNEL_COUNT);
}

// ---- the coordinate without the reference value at its end

void leaveOutReference(PatternContext* context, NUR_Inst* inst, NUR_Operand* coordinate) {
    switch (inst->src[0]->typeId) {
        case NUR_TYPE_SAMPLER_2D_SHADOW:
            return pick<NUR_SWIZZLE_XYYY>(context, inst, coordinate);
        case NUR_TYPE_SAMPLER_CUBE_SHADOW:
        case NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW:  // has a y, which is 0
        case NUR_TYPE_SAMPLER_2D_ARRAY_SHADOW:
            return pick<NUR_SWIZZLE_XYZZ>(context, inst, coordinate);
        default:  // may keep it: the chip does not read that channel
            return;
    }
}

// ---- a reference value that comes in the modifier

template <NUR_TexldSlot slot>
bool hasPart(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand* modifier = inst->src[kModifierSource];
    return modifier->kind == NUR_OPND_TEXLD && modifier->texld[slot];
}
constexpr auto hasReferenceAlone =
    allOf<hasGather, hasPart<NUR_TEXLD_GATHER_REFZ>, unless<hasPart<NUR_TEXLD_GATHER_COMP>>>;
constexpr auto hasReferenceAndMore = allOf<unless<hasGather>, hasPart<NUR_TEXLD_GATHER_REFZ>>;
// Of a gather whose reference value ends the coordinate, as that of any other read may.
constexpr auto gathersAlone = allOf<hasGather, unless<hasPart<NUR_TEXLD_GATHER_REFZ>>>;

// It goes to the end of the coordinate,
void makeRoomForReference(PatternContext* context, NUR_Inst* inst, NUR_Operand* coordinate) {
    const uint32_t sampler = samplerTypeOf(context);
    // The table of types calls a rectangle an array, too.
    const bool hasLayer = typeInfo(sampler).flags & NUR_BUILTIN_SAMPLER_ARRAY &&
                          sampler != NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
    // One dimension is read as two.
    const uint32_t needed = std::max(NUR_TypeId_GetSamplerDimension(sampler), 2u) + hasLayer + 1;
    typeAsFloats(inst->dest, std::min<uint32_t>(std::max(needed, typeInfo(coordinate).channels),
                                                NUR_CHANNEL_COUNT));
}
// or in front of the divisor, which goes into w, wherever it was.
void makeRoomBeforeDivisor(PatternContext*, NUR_Inst* inst, NUR_Operand* coordinate) {
    const uint32_t last = std::max(typeInfo(coordinate).channels, 1u) - 1;
    coordinate->swizzle = NUR_Swizzle_Compose(coordinate->swizzle, NUR_SWIZZLE(0, 1, last, last));
    typeAsFloats(inst->dest, NUR_CHANNEL_COUNT);
}

// Stands at the modifier, whose reference value it moves: to the last channel of the temporary, 1,
// or to the one before it, 2.
template <uint32_t fromEnd>
void moveReference(PatternContext*, NUR_Inst* inst, NUR_Operand* modifier) {
    NUR_Operand_Copy(modifier, modifier->texld[NUR_TEXLD_GATHER_REFZ]);
    modifier->swizzle = NUR_Swizzle_Broadcast(modifier->swizzle, NUR_CHANNEL_X);
    inst->dest->swizzle = 1u << (typeInfo(inst->dest->symbol->typeId).channels - fromEnd);
    inst->dest->typeId = NUR_TYPE_FLOAT;
}

void dropReference(PatternContext*, NUR_Inst*, NUR_Operand* modifier) {
    modifier->texld[NUR_TEXLD_GATHER_REFZ] = nullptr;
    if (!modifier->texld[NUR_TEXLD_GATHER_COMP]) modifier->texldFlags &= ~NUR_TEXLDFLAG_GATHER;
}

// The coordinate of a cube array is full: its reference value stays in the modifier, or comes as
// the bias.
bool isCubeArray(PatternContext* context, NUR_Inst*) {
    return samplerTypeOf(context) == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW;
}
constexpr auto cubeArrayHasReference = allOf<isCubeArray, anyOf<hasBias, hasReferenceAlone>>;

// ---- the patterns

// What the texture has there, where SET compares.
constexpr Slot reference = t1, coordinate = t2, depth = t3;
// The points at which the neighbouring pixels sample.
constexpr Slot besideX = t3, besideY = t4;

// clang-format off
// The chip reads no more of a coordinate than the texture has dimensions and layers. So a reference
// value that a row leaves there does no harm. Of the texture, readX takes one channel; a comparison
// gives all channels the same.
constexpr TZC_PATTERN kShadow[] = {
    // These bring the coordinate into its usual form, and start again.
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(unless<isCubeArray>, hasReferenceAndMore)},
     {emit(NUR_OP_MOV, coordinate, o3(makeRoomForReference)),
      emit(NUR_OP_MOV, coordinate, o4(moveReference<1>)),
      emit(NUR_OP_TEXLDPCF, o1, o2, coordinate(readWhole), o4(dropReference))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(unless<isCubeArray>, hasReferenceAlone)},
     {emit(NUR_OP_MOV, coordinate, o3(makeRoomForReference)),
      emit(NUR_OP_MOV, coordinate, o4(moveReference<1>)),
      emit(NUR_OP_TEXLDPCF, o1, o2, coordinate(readWhole))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(lacksY)},
     {emit(NUR_OP_TEXLDPCF, o1, o2, o3(makeRoomForY), o4)},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_RESUME_AT_NEW},

    // cube arrays, with their reference value in o4, or behind a level in o5
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5)
          .when(onNewerChip, isCubeArray, hasReferenceAndMore, hasPart<NUR_TEXLD_LOD>)},
     {emit(NUR_OP_SAT, reference, o5).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3, o4, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4)
          .when(onNewerChip, cubeArrayHasReference, unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, reference, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2, o3, kFloat<0.0f>, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(onNewerChip, cubeArrayHasReference)},
     {emit(NUR_OP_SAT, reference, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, o1, o2, o3, reference)}},
    // An older chip only reads here, as it gets no reference value.
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(cubeArrayHasReference)},
     {emit(NUR_OP_SAT, reference, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, depth, o2(readX), o3),
      emit(NUR_OP_SET, NUR_COND_LE, o1, reference, depth)}},

    // newer chips
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3).when(onNewerChip, unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3(leaveOutReference), kFloat<0.0f>, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3).when(onNewerChip)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), o3(leaveOutReference), reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(onNewerChip, hasLevel)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3, o4, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(onNewerChip, hasBias)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), o3, o4, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5).when(onNewerChip, hasGradients)},
     {emit(NUR_OP_MOV, coordinate, o3).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_SAT, coordinate, o3(pickLast)).only(NUR_ENABLE_W),
      emit(NUR_OP_ADD, besideX(typeDestAsCoordinate), o3, o4).like(o4),
      emit(NUR_OP_ADD, besideY(typeDestAsCoordinate), o3, o5).like(o5),
      emit(NUR_OP_TEXLD_G_PCF, o1, o2(readX), coordinate(readWhole), besideX, besideY)}},

    // older chips
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3).when(unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_MOV, coordinate, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, coordinate, kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, depth, o2(readX), coordinate(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, reference, depth)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD, depth, o2(readX), o3(leaveOutReference)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, reference, depth)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(hasLevel)},
     {emit(NUR_OP_MOV, coordinate, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, coordinate, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLDL, depth, o2(readX), coordinate(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, reference, depth)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(hasBias)},
     {emit(NUR_OP_MOV, coordinate, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, coordinate, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLDB, depth, o2(readX), coordinate(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, reference, depth)}},

    // all chips
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(gathersAlone)},
     {emit(NUR_OP_SAT, reference, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_GATHER_PCF, o1, o2, o3(leaveOutReference), o4, reference)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5).when(hasGather)},
     {emit(NUR_OP_SAT, reference, o5).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_GATHER_PCF, o1, o2, o3, o4, reference)}},
};

// TEXLDPCFPROJ first divides the coordinate by its w. The reference value is the quotient's z.
constexpr Slot inverse = t1, quotient = t2;
constexpr ReplacementRow kInvert = emit(NUR_OP_RCP, inverse, o3(pickW)).only(NUR_ENABLE_W),
                         kDivide = emit(NUR_OP_MUL, quotient, o3, inverse).only(NUR_ENABLE_XYZW),
                         kSaturate =
                             emit(NUR_OP_SAT, quotient, quotient(pickZ)).only(NUR_ENABLE_Z);
// For a reference value that stands in the modifier.
constexpr ReplacementRow divideReference(Slot value) {
    return emit(NUR_OP_MUL, quotient, value(pickX), inverse).only(NUR_ENABLE_Z);
}

constexpr TZC_PATTERN kProjectiveShadow[] = {
    // These bring the coordinate into its usual form, and start again.
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasReferenceAndMore)},
     {emit(NUR_OP_MOV, coordinate, o3(makeRoomBeforeDivisor)),
      emit(NUR_OP_MOV, coordinate, o4(moveReference<2>)),
      emit(NUR_OP_TEXLDPCFPROJ, o1, o2, coordinate(readWhole), o4(dropReference))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasReferenceAlone)},
     {emit(NUR_OP_MOV, coordinate, o3(makeRoomBeforeDivisor)),
      emit(NUR_OP_MOV, coordinate, o4(moveReference<2>)),
      emit(NUR_OP_TEXLDPCFPROJ, o1, o2, coordinate(readWhole))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},

    // newer chips
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3).when(onNewerChip, unless<inFragmentShader>)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), quotient(readWhole), kFloat<0.0f>, quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3).when(onNewerChip)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), quotient(readWhole), quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(onNewerChip, hasLevel)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), quotient(readWhole), o4, quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(onNewerChip, hasBias)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), quotient(readWhole), o4, quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5).when(onNewerChip, hasGradients)},
     {kInvert, kDivide,
      emit(NUR_OP_SAT, quotient, quotient(pickZ)).only(NUR_ENABLE_W),
      emit(NUR_OP_ADD, besideX(asFloat), o4, quotient(readWhole)).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_ADD, besideY(asFloat), o5, quotient(readWhole)).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_TEXLD_G_PCF, o1, o2(readX), quotient(readWhole), besideX, besideY)}},
    // A reference value in its own place has gone to the coordinate by now. A legacy shader has it
    // where the channel of a gather would be, so what a gather still has is one too.
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(onNewerChip, hasGather)},
     {kInvert, kDivide, divideReference(o4), kSaturate,
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), quotient(readWhole), quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5)
          .when(onNewerChip, modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_LOD>)},
     {kInvert, kDivide, divideReference(o5), kSaturate,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), quotient(readWhole), o4, quotient)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5)
          .when(onNewerChip, modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_BIAS>)},
     {kInvert, kDivide, divideReference(o5), kSaturate,
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), quotient(readWhole), o4, quotient)}},

    // older chips
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3).when(unless<inFragmentShader>)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_MOV, quotient, kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, depth, o2(readX), quotient(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, quotient(readZ), depth)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_TEXLD, depth, o2(readX), quotient(inTurn<readWhole, pick<NUR_SWIZZLE_XYYY>>)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, quotient, depth)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasLevel)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_MOV, quotient, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, depth, o2(readX), quotient(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, quotient(readZ), depth)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasBias)},
     {kInvert, kDivide, kSaturate,
      emit(NUR_OP_MOV, quotient, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDB, depth, o2(readX), quotient(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, quotient(readZ), depth)}},
};
// clang-format on

}  // namespace

PatternList shadowPatterns(uint32_t opcode) {
    return opcode == NUR_OP_TEXLDPCF       ? PatternList(kShadow)
           : opcode == NUR_OP_TEXLDPCFPROJ ? kProjectiveShadow
                                           : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_SHADOWS
#include "lower/patterns/established_names.h"
