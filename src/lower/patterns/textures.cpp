// Texture reads without a comparison: the modifiers of the middle level become opcodes and sources
// of their own. textures.h says what o1 to o5 are, and how newer chips differ from older ones.
// docs/lowering.md explains the words of the tables.
//
// Outside fragment shaders no neighbouring pixels tell the level, so level 0 is read.
#include "lower/patterns/textures.h"

namespace tzc {

using namespace notation;

namespace {

// clang-format off
constexpr TZC_PATTERN kRead[] = {
    // newer chips; an integer 0 has the bits of 0.0
    {{match(NUR_OP_TEXLD, o1, o2, o3).when(onNewerChip, unless<inFragmentShader>)},
     {emit(NUR_OP_TEXLD_LOD, o1, o2, o3, kInt<0>)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(onNewerChip, hasLevel)},
     {emit(NUR_OP_TEXLD_LOD, o1, o2, o3, o4)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(onNewerChip, hasBias)},
     {emit(NUR_OP_TEXLD_BIAS, o1, o2, o3, o4)}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4, o5).when(onNewerChip, hasGradients)},
     {emit(NUR_OP_ADD, t1(typeDestAsCoordinate), o4, o3).like(o4),
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o5, o3).like(o5),
      emit(NUR_OP_TEXLD_G, o1, o2, o3, t1, t2)}},

    // older chips: the level, or the bias, is the coordinate's w
    {{match(NUR_OP_TEXLD, o1, o2, o3).when(unless<inFragmentShader>)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(hasLevel)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4).when(hasBias)},
     {emit(NUR_OP_MOV, t1(asFloat), o3).only(NUR_ENABLE_XYZ),
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDB, o1, o2, t1(readWhole))}},

    // all chips
    {{match(NUR_OP_TEXLD, o1, o2, o3)},
     {emit(NUR_OP_TEXLD_PLAIN, o1, o2, o3)}},
    // o5 is a reference value, for which only shadow textures have a use, or else the fourth source
    // of the TEXLD, which is empty.
    {{match(NUR_OP_TEXLD, o1, o2, o3, o4, o5).when(hasGather)},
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
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4).when(hasLevel, sourceIs<1, isFloat>)},
     {emit(NUR_OP_TEXLD_U_F_L, o1, o2, o3, o4, kUint<kFloatAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4).when(hasBias, sourceIs<1, isFloat>)},
     {emit(NUR_OP_TEXLD_U_F_B, o1, o2, o3, o4, kUint<kFloatAndBias>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4).when(hasLevel, sourceIs<1, isSigned>)},
     {emit(NUR_OP_TEXLD_U_S_L, o1, o2, o3, o4, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3).when(sourceIs<1, isSigned>)},
     {emit(NUR_OP_TEXLD_U_S_L, o1, o2, o3, kFloat<0.0f>, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3, o4).when(hasLevel, sourceIs<1, isUnsigned>)},
     {emit(NUR_OP_TEXLD_U_U_L, o1, o2, o3, o4, kUint<kIntegerAndLevel>)}},
    {{match(NUR_OP_TEXLD_U, o1, o2, o3).when(sourceIs<1, isUnsigned>)},
     {emit(NUR_OP_TEXLD_U_U_L, o1, o2, o3, kFloat<0.0f>, kUint<kIntegerAndLevel>)}},
};

// TEXLDPROJ divides the coordinate by its last channel, here into t1.
constexpr ReplacementRow kInvert = emit(NUR_OP_RCP, t1, o3(pickLast)).like(o3),
                         kDivide = emit(NUR_OP_MUL, t1, o3, t1).like(o3);
// The same for xyz alone, where w is needed for a level.
constexpr ReplacementRow kInvertForXyz =
                             emit(NUR_OP_RCP, t1(asFloat), o3(pickLast)).only(NUR_ENABLE_XYZ),
                         kDivideXyz = emit(NUR_OP_MUL, t1(asFloat), o3, t1).only(NUR_ENABLE_XYZ);

constexpr TZC_PATTERN kProjective[] = {
    // newer chips
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3).when(onNewerChip, unless<inFragmentShader>)},
     {kInvert, kDivide,
      emit(NUR_OP_TEXLD_LOD, o1, o2, t1, kFloat<0.0f>)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(onNewerChip, hasLevel)},
     {kInvert, kDivide,
      emit(NUR_OP_TEXLD_LOD, o1, o2, t1, o4)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(onNewerChip, hasBias)},
     {kInvert, kDivide,
      emit(NUR_OP_TEXLD_BIAS, o1, o2, t1, o4)}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4, o5).when(onNewerChip, hasGradients)},
     {kInvert, kDivide,
      emit(NUR_OP_ADD, t2(typeDestAsCoordinate), o4, t1).like(o4),
      emit(NUR_OP_ADD, t3(typeDestAsCoordinate), o5, t1).like(o5),
      emit(NUR_OP_TEXLD_G, o1, o2, t1, t2, t3)}},

    // older chips
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3).when(unless<inFragmentShader>)},
     {kInvertForXyz, kDivideXyz,
      emit(NUR_OP_MOV, t1(asFloat), kFloat<0.0f>).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(hasLevel)},
     {kInvertForXyz, kDivideXyz,
      emit(NUR_OP_MOV, t1(asFloat), o4).only(NUR_ENABLE_W),
      emit(NUR_OP_TEXLDL, o1, o2, t1(readWhole))}},
    // here w is divided too, before the bias takes its place
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3, o4).when(hasBias)},
     {kInvert, kDivide,
      emit(NUR_OP_MOV, t1(writeW), o4).like(o4),
      emit(NUR_OP_TEXLDB, o1, o2, t1(readWhole))}},

    // all chips; a TEXLD may stay one, as its machine form is that of TEXLD_PLAIN
    {{match(NUR_OP_TEXLDPROJ, o1, o2, o3)},
     {kInvert, kDivide,
      emit(NUR_OP_TEXLD, o1, o2, t1)}},
};

// Which level would be read.
constexpr TZC_PATTERN kLevelQuery[] = {
    {{match(NUR_OP_LODQ, o1, o2, o3)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_LODQ, o1, o2, o3, o4, o5).when(hasGradients)},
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
