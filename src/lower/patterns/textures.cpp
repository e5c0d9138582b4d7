// Texture reads: the modifiers of the middle level become opcodes and sources of their own.
//
// Older chips take a level or a bias in the w of the coordinate, have no gradients, and leave the
// comparison of a shadow read to the shader. Outside fragment shaders no neighbours tell the level,
// so level 0 is read. In place of gradients, newer chips take the points at which the neighbouring
// pixels sample. TZC_HW_FULL_LINKER tells the newer chips. The legacy code generator has forms of
// its own for texture reads, so these tables serve only where the whole way goes through NUR. An
// older chip comes here only by the option -NURCG:2.
//
// o1 is the result, o2 the texture and o3 the coordinate. o4 and o5 are what the modifier has, in
// this order: bias, level or sample, the two gradients, the channel that a gather reads, the
// reference value of a comparison. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

constexpr uint32_t kModifierSource = 2;

uint32_t samplerTypeOf(const PatternContext* context) {
    return elementType(context->shader, context->matched->src[0]->typeId);
}

// ---- modifiers

// Whether the modifier has just this. GATHER stands for the channel, the reference value, or both.
template <uint32_t flags>
bool modifiersAre(PatternContext*, NUR_Inst* inst) {
    return _tzcLOWER_GetTexldModifierFlags(inst->src[kModifierSource]) == flags;
}

template <NUR_TexldSlot slot>
bool hasPart(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand* modifier = inst->src[kModifierSource];
    return modifier->kind == NUR_OPND_TEXLD && modifier->texld[slot];
}

void dropReference(PatternContext*, NUR_Inst*, NUR_Operand* modifier) {
    modifier->texld[NUR_TEXLD_GATHER_REFZ] = nullptr;
    if (!modifier->texld[NUR_TEXLD_GATHER_COMP]) modifier->texldFlags &= ~NUR_TEXLDFLAG_GATHER;
}

// ---- coordinates

void pickLast(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t count = std::max(typeInfo(operand).channels, 1u);
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, count - 1);
}

// All of a temporary that several rows have written.
void readWhole(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = operand->symbol->typeId;
    operand->swizzle = NUR_TypeId_Conv2Swizzle(operand->typeId);
}

void typeAsFloats(NUR_Operand* dest, uint32_t count) {
    dest->typeId = vectorType(NUR_TYPE_FLOAT, count);
    dest->swizzle = leadingChannels(count);
}

// The point at which the neighbouring pixel samples.
void typeDestAsCoordinate(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* gradient = context->matched->src[kModifierSource]->texld[NUR_TEXLD_DX];
    typeAsFloats(inst->dest, std::max(NUR_TypeId_GetSamplerDimension(samplerTypeOf(context)),
                                      typeInfo(gradient).channels));
}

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

// ---- a reference value that comes in the modifier goes into the coordinate

bool isCubeArray(PatternContext* context, NUR_Inst*) {
    return samplerTypeOf(context) == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW;
}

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

// The divisor goes into w, wherever it was.
void makeRoomBeforeDivisor(PatternContext*, NUR_Inst* inst, NUR_Operand* coordinate) {
    const uint32_t last = std::max(typeInfo(coordinate).channels, 1u) - 1;
    coordinate->swizzle = NUR_Swizzle_Compose(coordinate->swizzle, NUR_SWIZZLE(0, 1, last, last));
    typeAsFloats(inst->dest, NUR_CHANNEL_COUNT);
}

// Writes the reference value to the last channel of the temporary, 1, or to the one before it, 2.
template <uint32_t fromEnd>
void moveReference(PatternContext*, NUR_Inst* inst, NUR_Operand* modifier) {
    NUR_Operand_Copy(modifier, modifier->texld[NUR_TEXLD_GATHER_REFZ]);
    modifier->swizzle = NUR_Swizzle_Broadcast(modifier->swizzle, NUR_CHANNEL_X);
    inst->dest->swizzle = 1u << (typeInfo(inst->dest->symbol->typeId).channels - fromEnd);
    inst->dest->typeId = NUR_TYPE_FLOAT;
}

constexpr auto hasReferenceAlone =
    allOf<modifiersAre<NUR_TEXLDFLAG_GATHER>, hasPart<NUR_TEXLD_GATHER_REFZ>,
          unless<hasPart<NUR_TEXLD_GATHER_COMP>>>;
constexpr auto hasReferenceAndMore =
    allOf<unless<modifiersAre<NUR_TEXLDFLAG_GATHER>>, hasPart<NUR_TEXLD_GATHER_REFZ>>;
// The coordinate of a cube array is full, so its reference value stays in the modifier, or comes as
// the bias.
constexpr auto cubeArrayHasReference =
    allOf<isCubeArray, anyOf<modifiersAre<NUR_TEXLDFLAG_BIAS>, hasReferenceAlone>>;

// clang-format off
// As the coordinate's w, older chips take a level in TEXLDL, and a bias in TEXLDB.
constexpr TZC_PATTERN kRead[] = {
    // without a modifier; an integer 0 has the bits of 0.0
    {{match(NUR_OP_TEXLD, o1, o2, o3).when(chipHas<TZC_HW_FULL_LINKER>, unless<inFragmentShader>)},
     {emit(NUR_OP_TEXLD_LOD, o1, o2, o3, kInt<0>)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3).when(unless<inFragmentShader>)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLD, o1, o2, o3)},
     {emit(NUR_OP_TEXLD_PLAIN, o1, o2, o3)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_TEXLD_LOD, o1, o2, o3, o4)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_LOD>)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_BIAS>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_TEXLD_BIAS, o1, o2, o3, o4)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_BIAS>)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDB, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4, o5)
          .when(modifiersAre<NUR_TEXLDFLAG_GRADIENT>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_ADD, t1(typeDestAsCoordinate), o4, o3).like(o4),
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o5, o3).like(o5),
      emit(NUR_OP_TEXLD_G, o1, o2, o3, t1, t2)}},
    // o5 is a reference value, for which only shadow textures have a use, or else the fourth source
    // of the TEXLD, which is empty.
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4, o5).when(modifiersAre<NUR_TEXLDFLAG_GATHER>)},
     {emit(NUR_OP_TEXLD_GATHER, o1, o2, o3, o4)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_FETCH_MS>)},
     {emit(NUR_OP_TEXLD_FETCH_MS, o1, o2, o3, o4)}},
};

// What a fetch says of its sources: bit 0, that the coordinate is a float; from bit 12 on, that a
// level, 1, or a bias, 2, comes with it. A level also sets bit 8.
constexpr uint32_t kFloatAndLevel = 0x1101, kFloatAndBias = 0x2001, kIntegerAndLevel = 0x1100;

// Reads a texel by its place, counted in texels. The opcode says by its letters whether the
// coordinate is a float, signed or unsigned, and whether a level or a bias follows.
constexpr TZC_PATTERN kFetch[] = {
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, sourceIs<1, isFloat>)},
     {emit(NUR_OP_TEXLD_U_F_L, o1, o2, o3, o4, kUint<kFloatAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_BIAS>, sourceIs<1, isFloat>)},
     {emit(NUR_OP_TEXLD_U_F_B, o1, o2, o3, o4, kUint<kFloatAndBias>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, sourceIs<1, isSigned>)},
     {emit(NUR_OP_TEXLD_U_S_L, o1, o2, o3, o4, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3).when(sourceIs<1, isSigned>)},
     {emit(NUR_OP_TEXLD_U_S_L, o1, o2, o3, kFloat<0.0f>, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, sourceIs<1, isUnsigned>)},
     {emit(NUR_OP_TEXLD_U_U_L, o1, o2, o3, o4, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3).when(sourceIs<1, isUnsigned>)},
     {emit(NUR_OP_TEXLD_U_U_L, o1, o2, o3, kFloat<0.0f>, kUint<kIntegerAndLevel>)}},
};

#define DIVIDE_INTO_T1                                                                            \
    emit(NUR_OP_RCP, t1, o3(pickLast)).like(o3),                                                  \
    emit(NUR_OP_MUL, t1, o3, t1).like(o3)

// The coordinate is divided by its last channel. A TEXLD may stay one: the chip has the same
// instruction for it as for TEXLD_PLAIN.
constexpr TZC_PATTERN kProjective[] = {
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3)
          .when(chipHas<TZC_HW_FULL_LINKER>, unless<inFragmentShader>)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_TEXLD_LOD, o1, o2, t1, kFloat<0.0f>)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3).when(unless<inFragmentShader>)},
     {emit(NUR_OP_RCP, t1(asFloat), o3(pickLast)).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MUL, t1(asFloat), o3, t1).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_TEXLD, o1, o2, t1)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_BIAS>, chipHas<TZC_HW_FULL_LINKER>)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_TEXLD_BIAS, o1, o2, t1, o4)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_BIAS>)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_MOV, t1(onDest<writeW>), o4).like(o4),
      emit(NUR_OP_TEXLDB, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4, o5)
          .when(modifiersAre<NUR_TEXLDFLAG_GRADIENT>, chipHas<TZC_HW_FULL_LINKER>)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o4, t1).like(o4),
      emit(NUR_OP_ADD, t3(typeDestAsCoordinate), o5, t1).like(o5),
      emit(NUR_OP_TEXLD_G, o1, o2, t1, t2, t3)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, chipHas<TZC_HW_FULL_LINKER>)},
     {DIVIDE_INTO_T1,
      emit(NUR_OP_TEXLD_LOD, o1, o2, t1, o4)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_LOD>)},
     {emit(NUR_OP_RCP, t1(asFloat), o3(pickLast)).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MUL, t1(asFloat), o3, t1).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
};

// PCF compares what it reads with a reference value between 0 and 1, the last channel of the
// coordinate. A newer chip takes it as the last source, but beside the points of a gradient as w of
// the coordinate. An older chip only reads, also by a TEXLD_PCF that gets no reference value, and
// SET compares. Of the texture, readX takes one channel; a comparison gives all channels the same.
// The chip reads no more of a coordinate than the texture has dimensions and layers: a reference
// value that a row does not leave out there does no harm.
//
//     modifier                   newer chip            older chip
//     none, fragment shader      TEXLD_PCF             TEXLD, SET
//     none, other stages         TEXLD_LOD_PCF of 0    TEXLDL of 0, SET
//     level                      TEXLD_LOD_PCF         TEXLDL, SET
//     bias                       TEXLD_BIAS_PCF        TEXLDB, SET
//     gradient                   TEXLD_G_PCF           none
//     gather                     TEXLD_GATHER_PCF      TEXLD_GATHER_PCF
//
// A reference value may also come in the modifier, alone or with a level or the like. The first two
// rows bring it to the coordinate, and start again:
//
//     TEXLDPCF  d, s, p, [refZ r]        t = p, r        TEXLDPCF  d, s, t
//
// The coordinate of a cube array has no room for it, so rows of their own take it from there.
constexpr TZC_PATTERN kShadow[] = {
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(unless<isCubeArray>, hasReferenceAndMore)},
     {emit(NUR_OP_MOV, t1, o3(makeRoomForReference)),
      emit(NUR_OP_MOV, t1, o4(moveReference<1>)),
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(readWhole), o4(dropReference))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(unless<isCubeArray>, hasReferenceAlone)},
     {emit(NUR_OP_MOV, t1, o3(makeRoomForReference)),
      emit(NUR_OP_MOV, t1, o4(moveReference<1>)),
      emit(NUR_OP_TEXLDPCF, o1, o2, t1(readWhole))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(lacksY)},
     {emit(NUR_OP_TEXLDPCF, o1, o2, o3(makeRoomForY), o4)},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5)
          .when(isCubeArray, hasReferenceAndMore, hasPart<NUR_TEXLD_LOD>,
                chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_SAT, t1, o5).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3, o4, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3)
          .when(chipHas<TZC_HW_FULL_LINKER>, unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3(leaveOutReference), kFloat<0.0f>, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3).when(unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, t2, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_MOV, t1, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1, kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, t3, o2(readX), t1(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2, t3)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3).when(chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), o3(leaveOutReference), t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3)},
     {emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD, t2, o2(readX), o3(leaveOutReference)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t1, t2)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), o3, o4, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_LOD>)},
     {emit(NUR_OP_MOV, t1, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_SAT, t2, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLDL, t3, o2(readX), t1(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2, t3)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4)
          .when(cubeArrayHasReference, chipHas<TZC_HW_FULL_LINKER>, unless<inFragmentShader>)},
     {emit(NUR_OP_SAT, t1, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2, o3, kFloat<0.0f>, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4)
          .when(cubeArrayHasReference, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_SAT, t1, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, o1, o2, o3, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(cubeArrayHasReference)},
     {emit(NUR_OP_SAT, t1, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_PCF, t2, o2(readX), o3),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t1, t2)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_BIAS>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), o3, o4, t1)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_BIAS>)},
     {emit(NUR_OP_MOV, t1, o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_SAT, t2, o3(pickLast)).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLDB, t3, o2(readX), t1(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2, t3)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5)
          .when(modifiersAre<NUR_TEXLDFLAG_GRADIENT>, chipHas<TZC_HW_FULL_LINKER>)},
     {emit(NUR_OP_MOV, t1, o3).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_SAT, t1, o3(pickLast)).only(NUR_ENABLE_W),
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o3, o4).like(o4),
      emit(NUR_OP_ADD, t3(typeDestAsCoordinate), o3, o5).like(o5),
      emit(NUR_OP_TEXLD_G_PCF, o1, o2(readX), t1(readWhole), t2, t3)}},
    {{match(NUR_OP_TEXLDPCF, o1, o2, o3, o4, o5).when(modifiersAre<NUR_TEXLDFLAG_GATHER>)},
     {emit(NUR_OP_SAT, t1, o5).only(NUR_ENABLE_X),
      emit(NUR_OP_TEXLD_GATHER_PCF, o1, o2, o3, o4, t1)}},
};

// The coordinate, divided by its w, with the reference value in z.
#define PROJECT_INTO_T2                                                                           \
    emit(NUR_OP_RCP, t1, o3(pickW)).only(NUR_ENABLE_W),                                           \
    emit(NUR_OP_MUL, t2, o3, t1).only(NUR_ENABLE_XYZW)
// The same for a reference value that stands in the modifier.
#define PROJECT_REFERENCE(reference)                                                              \
    emit(NUR_OP_MUL, t2, reference(pickX), t1).only(NUR_ENABLE_Z)
#define SATURATE_REFERENCE emit(NUR_OP_SAT, t2, t2(pickZ)).only(NUR_ENABLE_Z)

constexpr TZC_PATTERN kProjectiveShadow[] = {
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasReferenceAndMore)},
     {emit(NUR_OP_MOV, t1, o3(makeRoomBeforeDivisor)),
      emit(NUR_OP_MOV, t1, o4(moveReference<2>)),
      emit(NUR_OP_TEXLDPCFPROJ, o1, o2, t1(readWhole), o4(dropReference))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(hasReferenceAlone)},
     {emit(NUR_OP_MOV, t1, o3(makeRoomBeforeDivisor)),
      emit(NUR_OP_MOV, t1, o4(moveReference<2>)),
      emit(NUR_OP_TEXLDPCFPROJ, o1, o2, t1(readWhole))},
     TZC_PATTERN_WHOLE_MODIFIERS | TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3)
          .when(chipHas<TZC_HW_FULL_LINKER>, unless<inFragmentShader>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), t2(readWhole), kFloat<0.0f>, t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3).when(unless<inFragmentShader>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_MOV, t2, kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, t3, o2(readX), t2(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2(readZ), t3)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3).when(chipHas<TZC_HW_FULL_LINKER>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), t2(readWhole), t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD, t3, o2(readX), t2(inTurn<readWhole, pick<NUR_SWIZZLE_XYYY>>)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2, t3)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_LOD>, chipHas<TZC_HW_FULL_LINKER>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), t2(readWhole), o4, t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_LOD>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_MOV, t2, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, t3, o2(readX), t2(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2(readZ), t3)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4)
          .when(modifiersAre<NUR_TEXLDFLAG_BIAS>, chipHas<TZC_HW_FULL_LINKER>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), t2(readWhole), o4, t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4).when(modifiersAre<NUR_TEXLDFLAG_BIAS>)},
     {PROJECT_INTO_T2,
      SATURATE_REFERENCE,
      emit(NUR_OP_MOV, t2, o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDB, t3, o2(readX), t2(readWhole)),
      emit(NUR_OP_SET, NUR_COND_LE, o1, t2(readZ), t3)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5)
          .when(modifiersAre<NUR_TEXLDFLAG_GRADIENT>, chipHas<TZC_HW_FULL_LINKER>)},
     {PROJECT_INTO_T2,
      emit(NUR_OP_SAT, t2, t2(pickZ)).only(NUR_ENABLE_W),
      emit(NUR_OP_ADD, t3(asFloat), o4, t2(readWhole)).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_ADD, t4(asFloat), o5, t2(readWhole)).only(NUR_ENABLE_XYZW),
      emit(NUR_OP_TEXLD_G_PCF, o1, o2(readX), t2(readWhole), t3, t4)}},
    // A reference value in its own place has gone to the coordinate by now. A legacy shader has it
    // where the channel of a gather would be, so what a gather still has is one too.
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4)
          .when(chipHas<TZC_HW_FULL_LINKER>, modifiersAre<NUR_TEXLDFLAG_GATHER>)},
     {PROJECT_INTO_T2,
      PROJECT_REFERENCE(o4),
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_PCF, o1, o2(readX), t2(readWhole), t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5)
          .when(chipHas<TZC_HW_FULL_LINKER>, modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_LOD>)},
     {PROJECT_INTO_T2,
      PROJECT_REFERENCE(o5),
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_LOD_PCF, o1, o2(readX), t2(readWhole), o4, t2)}},
    {{match(NUR_OP_TEXLDPCFPROJ, o1, o2, o3, o4, o5)
          .when(chipHas<TZC_HW_FULL_LINKER>,
                modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_BIAS>)},
     {PROJECT_INTO_T2,
      PROJECT_REFERENCE(o5),
      SATURATE_REFERENCE,
      emit(NUR_OP_TEXLD_BIAS_PCF, o1, o2(readX), t2(readWhole), o4, t2)}},
};

// Which level would be read.
constexpr TZC_PATTERN kLevelQuery[] = {
    {{match(NUR_OP_LODQ, o1, o2, o3)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_LODQ, o1, o2, o3, o4, o5).when(modifiersAre<NUR_TEXLDFLAG_GRADIENT>)},
     {emit(NUR_OP_ADD, t1(typeDestAsCoordinate), o3, o4),
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o3, o5),
      emit(NUR_OP_LODQ, o1, o2, o3, t1, t2)}},
};
// clang-format on

}  // namespace

PatternList texturePatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_TEXLD:
            return kRead;
        case NUR_OP_TEXLD_U:
            return kFetch;
        case NUR_OP_TEXLDPROJ:
            return kProjective;
        case NUR_OP_TEXLDPCF:
            return kShadow;
        case NUR_OP_TEXLDPCFPROJ:
            return kProjectiveShadow;
        case NUR_OP_LODQ:
            return kLevelQuery;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_TEXTURES
#include "lower/patterns/established_names.h"
