// Memory, arrays, images and textures, judged by meaning.
#include "lower/examples.h"
#include "lower/lowering.h"

using namespace tzc;

namespace {

TEST(Patterns, Memory) {
    // One judge serves the whole test, because the last line asks it which of memoryPatterns no
    // example has matched. Taking an example out can therefore fail that line even while the
    // others still pass, and a new pattern needs an example here.
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    // Each word of the list takes the place of $, so the first example ends in ATOMADD v.x, u.x,
    // w.y. The LOAD in front of an atomic stands for an address, not for the value there, which is
    // why the last string gives the meaning as one atomic on the base plus 8.
    EXPECT_RIGHT(judge, each("ATOMADD ATOMMAX",
                             {"LOAD u.x, mem_BaseAddr.x, 8; $ v.x, u.x, w.y", "", Values::Any,
                              "LOAD u.x, mem_BaseAddr.x, 8;"
                              "$ v.x, mem_BaseAddr.x, 8, w.y"}));
    // The offset 8 sits in u.x, which the LOAD overwrites. In the first example u.x is then set to
    // 0, so the loaded value has no reader and the meaning has no LOAD. In the second d.x still
    // reads u.x, so the LOAD stays beside the atomic. Without a LOAD in front the offset is 0.
    EXPECT_RIGHT(
        judge,
        {
            {"MOV u.x, 8u; LOAD u.x, mem_BaseAddr.x, u.x; ATOMXCHG v.x, u.x, w.y; MOV u.x, 0u", "",
             Values::Any, "ATOMXCHG v.x, mem_BaseAddr.x, 8, w.y; MOV u.x, 0u"},
            {"MOV u.x, 8u; LOAD u.x, mem_BaseAddr.x, u.x; ATOMXCHG v.x, u.x, w.y; MOV d.x, u.x", "",
             Values::Any,
             "LOAD u.x, mem_BaseAddr.x, 8; ATOMXCHG v.x, mem_BaseAddr.x, 8, w.y; MOV d.x, u.x"},
            {"ATOMOR v.x, mem_BaseAddr.x, w.y", "", Values::Any,
             "ATOMOR v.x, mem_BaseAddr.x, 0, w.y"},
        });
    // The two accesses share a base but not an offset. A ushort_P16 fills 32 bytes, so its load
    // covers bytes 16 to 47 and the upper half sees what was just stored at 32, while a char_P8
    // ends at byte 23 and sees only older memory.
    EXPECT_RIGHT(judge,
                 inKernel(each("char_P2 uchar_P2 uchar_P3 char_P4 char_P8 uchar_P16 short_P2 "
                               "short_P3 ushort_P4 short_P8 ushort_P16 half_P2 half_P3 half_P16",
                               {"STORE $ temp(900), mem_BaseAddr.x, 32, s;"
                                "LOAD t, mem_BaseAddr.x, 16",
                                "$ s; $ t"})));
    // All 15 ways to enable at least one of four components: 4 single ones, 6 pairs, 4 triples and
    // the whole.
    const std::string enables = "x y z w xy xz xw yz yw zw xyz xyw xzw yzw xyzw";
    // Multiplying by 8 keeps the offset a multiple of the size of a 64-bit component, whatever n.x
    // holds.
    EXPECT_RIGHT(
        judge,
        inKernel(each(enables, {"MUL n.x, n.x, 8; LOAD t.$, mem_BaseAddr.x, n.x", "lvec4 t"})));
    // s.wxzy feeds three of the four places from another component and the second store feeds
    // none, so a wrong pairing of enables and swizzle shows in memory. The first store stays below
    // byte 32 and the second begins at 40, so neither hides the other.
    EXPECT_RIGHT(judge,
                 inKernel(each(enables, {"STORE lvec4 temp(900).$, mem_BaseAddr.x, 0, s.wxzy;"
                                         "STORE lvec4 temp(900).$, mem_BaseAddr.x, 40, s",
                                         "lvec4 s"})));
    EXPECT_EQ(judge.patternsNeverMatched(memoryPatterns), "");
}

TEST(Patterns, Arrays) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    // An index may be an integer or a float, and a uniform or not; these are the four
    // combinations.
    const std::string indices = "n.y nf.z nu.w nuf.y";
    const std::string declared = "vec4 nf; ivec4 uniform nu; vec4 uniform nuf; ";
    EXPECT_RIGHT(judge, each(indices, {"LDARR d, us[0], $", declared + "vec4[3] uniform us"}));
    // The load goes through the same index as the store, so it shows if the two pick different
    // elements. Only y and z are stored, and the other components of d must come from what the
    // element held before.
    EXPECT_RIGHT(judge,
                 each(indices, {"STARR s[0].yz, $, a; LDARR d, s[0], $", declared + "vec4[3] s"}));
    // The ADD doubles the index in place, so the load and the store both depend on a computed
    // value: an index of 1 becomes 2, the last of the three elements.
    EXPECT_RIGHT(judge, inKernel(each(
                            "n.y nf.y",
                            {"ADD $, $, $; LDARR t, us[0], $; STARR lvec4 s[0], $, r",
                             declared + "lvec4[3] uniform us; lvec4[3] out s; lvec4 r; lvec4 t"})));
    EXPECT_EQ(judge.patternsNeverMatched(arrayPatterns), "");
}

// Such an index may lie in the second address register, and need not be asked for by each thread.
TEST(Patterns, AnIndexThatAllThreadsShareIsMarked) {
    // A flag changes no value, so judging by meaning cannot see it and the instructions themselves
    // are looked at. The bare braces of the second pair take their type from the first.
    for (const auto& [index, isShared] : {std::pair("nu.x", true), {"n.x", false}}) {
        const ShaderPtr shader = shaderWith(
            "vec4[3] uniform us; ivec4 uniform nu; ivec4 in flat layout(location=0) n; vec4 global "
            "d;",
            "LDARR d, us, " + std::string(index));
        Compiler compiler(shader.get());
        TZC_LOWERM2LDIVMOD_PASS_DATA data = {.allocatesRegisters = 1};
        ASSERT_EQ(compiler.run(TZC_PASS(TZC_LOWERM2L), 0, &data), "");
        const NUR_Inst* load = instsOfMain(shader.get(), NUR_OP_LDARR).at(0);
        const NUR_Inst* mova = instsOfMain(shader.get(), NUR_OP_MOVA).at(0);
        // The mark has to agree at both ends, on the index operand of the load and on the register
        // that MOVA writes for it.
        EXPECT_EQ(!!(load->src[1]->flags & NUR_OPNDFLAG_UNIFORM_INDEX), isShared);
        EXPECT_EQ(!!(mova->dest->flags & NUR_OPNDFLAG_UNIFORM_INDEX), isShared);
    }
}

TEST(Patterns, ImageQueries) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    const std::string image = "$ uniform img";
    EXPECT_RIGHT(judge, inKernel(each("IMG_WIDTH IMG_HEIGHT IMG_DEPTH IMG_ARRAY_SIZE IMG_FORMAT "
                                      "IMG_ORDER IMG_TYPE",
                                      {"$ i.y, img", "image3d_t uniform img"})));
    EXPECT_RIGHT(judge, inKernel({
                            {"IMG_DIM i.xy, img; IMG_TYPE j.x, img", "image2d_array_t uniform img"},
                            {"IMG_TYPE i.x, img", "image1d_t uniform img"},
                            {"IMG_DIM i, img", "image3d_t uniform img"},
                            {"IMG_ADDR u.x, img, n.xyz", "image3d_t uniform img", Values::NotRun},
                        }));
    EXPECT_EQ(judge.patternsNeverMatched(imageQueryPatterns), "");
}

// Builds one example for each modifier string, which may hold several brackets or be empty; an
// empty one also drops the comma. With "[lod, b.z]" the code becomes "TEXLD d.xz, tex, a.yz, [lod,
// b.z]". Only x and z are written, so a result that spills into y or w is wrong.
Examples reads(const std::string& opcode, const std::string& sampler, const std::string& coordinate,
               std::initializer_list<std::string> modifiers, Values values = Values::Positive) {
    Examples examples;
    for (const std::string& modifier : modifiers) {
        examples.push_back(
            {opcode + " d.xz, tex, " + coordinate + (modifier.empty() ? "" : ", ") + modifier,
             sampler + " uniform tex", values});
    }
    return examples;
}

TEST(Patterns, Textures) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    // The operands come from components other than x, so that reading the first component by
    // mistake gives another result.
    const std::string lod = "[lod, b.z]", bias = "[bias, b.z]", reference = "[gather_refZ, c.y]";
    const std::string gradients = "[dpdx, b.yz] [dpdy, c.wx]";
    const std::string cubeGradients = "[dpdx, b.yzx] [dpdy, c.wxy]";
    EXPECT_RIGHT(judge,
                 reads("TEXLD", "sampler2D", "a.yz",
                       {"", lod, bias, gradients, "[dpdx, b.x] [dpdy, c.y]", "[gather_comp, 2]"}));
    EXPECT_RIGHT(judge, reads("TEXLD", "samplerCube", "a.yzw", {"", cubeGradients}));
    EXPECT_RIGHT(judge, reads("TEXLD", "sampler_2d_ms", "n.xy", {"[fetchms, m.x]"}));
    EXPECT_RIGHT(judge, reads("TEXLD_U", "sampler2D", "a.yz", {lod, bias}));
    EXPECT_RIGHT(judge, reads("TEXLD_U", "sampler2D", "n.yz", {"", "[lod, m.x]"}));
    EXPECT_RIGHT(judge, reads("TEXLD_U", "sampler2D", "uvec2 n.yz", {"", "[lod, m.x]"}));
    EXPECT_RIGHT(judge, reads("TEXLDPROJ", "sampler2D", "a.yzw", {"", lod, bias, gradients}));
    // Written out by hand because reads() fixes the destination to d.xz, and this sampler gives
    // integers.
    EXPECT_RIGHT(judge,
                 {{"TEXLDPROJ i, tex, a, [lod, 1.0]", "isampler3D uniform tex", Values::Unit}});
    EXPECT_RIGHT(judge, reads("TEXLDPCF", "sampler_2d_shadow", "a.yzw",
                              {"", lod, bias, gradients, "[gather_comp, 0] " + reference,
                               "[gather_comp, 0]"},
                              Values::Unit));
    // With a gather_refZ the coordinate has two components, a.yz, as the reference comes from c.y
    // instead of from a third component.
    EXPECT_RIGHT(judge, reads("TEXLDPCF", "sampler_2d_shadow", "a.yz", {reference, lod + reference},
                              Values::Unit));
    EXPECT_RIGHT(judge,
                 reads("TEXLDPCF", "sampler_2d_array_shadow", "a.yzw", {reference}, Values::Unit));
    EXPECT_RIGHT(judge,
                 reads("TEXLDPCF", "sampler_cube_shadow", "a", {"", cubeGradients}, Values::Unit));
    EXPECT_RIGHT(judge, reads("TEXLDPCF", "sampler_cube_array_shadow", "a",
                              {bias, reference, lod + reference}, Values::Unit));
    EXPECT_RIGHT(judge, reads("TEXLDPCFPROJ", "sampler_2d_shadow", "a",
                              {"", lod, bias, gradients, lod + reference}));
    EXPECT_RIGHT(judge, reads("TEXLDPCFPROJ", "sampler_2d_shadow", "a.yzx", {reference}));
    // The legacy language has the reference value where the component of a gather would be.
    for (const std::string& other : {std::string(), lod, bias}) {
        PatternExample example =
            reads("TEXLDPCFPROJ", "sampler_2d_shadow", "a", {other + "[gather_comp, c.y]"})[0];
        // The code is judged against its own text with one word changed: "[lod, b.z][gather_comp,
        // c.y]" must act as "[lod, b.z][gather_refZ, c.y]".
        example.meaning = replaced(example.code, "gather_comp", "gather_refZ");
        EXPECT_RIGHT(judge, {example});
    }
    // A coordinate of an array of lines may leave out the y, which is 0.
    for (const std::string& modifier : {std::string(), lod, bias, cubeGradients}) {
        PatternExample example =
            reads("TEXLDPCF", "sampler_1d_array_shadow", "a.yzw", {modifier}, Values::Unit)[0];
        // The three components y, z, w become y, z, z, w, which moves a.w from the third place in
        // the code to the fourth in the meaning.
        example.meaning = replaced(example.code, "a.yzw", "a.yzzw");
        EXPECT_RIGHT(judge, {example});
    }
    EXPECT_RIGHT(judge, reads("LODQ", "sampler2D", "a.yz", {"", gradients}));
    // Both families are asked for only here, after all the examples, because the judge collects
    // matches over the whole test.
    for (const auto& family : {texturePatterns, shadowPatterns})
        EXPECT_EQ(judge.patternsNeverMatched(family), "");
}

}  // namespace
