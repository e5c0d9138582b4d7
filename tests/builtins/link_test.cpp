// Link points with a driver's own library, which is written here in the bed's notation.
#include "builtins/nur_link/link.h"

#include <gmock/gmock.h>

#include <random>

#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "nur/views.h"
#include "profile/program/record.h"
#include "tzc/driver_options.h"
#include "tzc/shader_api.h"

using testing::HasSubstr;

namespace {

// Both the linked shaders and those they are compared with start with this, so a difference
// between them comes from the code that follows. The globals t and u carry results between
// instructions.
const std::string kHead = R"(VK:fragment
    vec4 in layout(location=0) a;
    vec2 out layout(location=1) result;
    bool in gl_FrontFacing;
    sampler2D uniform layout(set=0 binding=1) tex;
    samplerBuffer uniform layout(set=0 binding=2) buffered;
    vec4 global t;
    vec4 global u;
)";

// Kept apart from kFunctions because @turned writes an output that kHead does not declare. When it
// is copied, gl_FragDepth has to come along, while gl_FrontFacing is already there.
const std::string kOfFragments = R"(
    float out gl_FragDepth;
    function @turned(void)(vec4 inparm x, vec4 outparm y) {
        CSELECT.nz y, gl_FrontFacing, x, x.wzyx
        MUL     gl_FragDepth, x.x, 0.5
        RET
    }
)";

// Two inner functions, a loop, an indexed array, a uniform, a result through an argument.
const std::string kFunctions = R"(
    vec4 uniform weight = vec4(0.5, 2.0, -1.0, 3.0);
    int global i;
    function @twice(void)(vec4 inparm x, vec4 outparm y) {
        ADD     y, x, x
        RET
    }
    function @weighted(void)(vec4 inparm x, vec4 outparm y) {
        MUL     y, x, weight
        RET
    }
    function @outer(void)(vec4 inparm x, vec4 outparm first, vec4 outparm sum) {
        vec4 local each;
        vec4[3] local table;
        MOV     table[0], x
        PARM    @twice, [x, each]
        CALL    @twice
        MOV     table[1], each
        PARM    @weighted, [each, each]
        CALL    @weighted
        MOV     table[2], each
        MOV     first, each
        MOV     sum, 0.0
        MOV     i, 0
        JMP     again
        LABEL   again:
        MAD     sum, sum, 0.5, table[i.x]
        ADD     i, i, 1
        JMPC.lt again, i, 3
        JMP     done
        LABEL   done:
        RET
    }
    function @total(void)(vec4 inparm x, vec4 outparm y) {
        vec4 local first;
        PARM    @outer, [x, first, y]
        CALL    @outer
        MAD     y, first, 0.25, y
        RET
    }
    function @layers(void)(vec4 inparm color, vec4 outparm low, vec4 outparm high) {
        ADD     low, color, color.zwxy
        MUL     high, color.yxzw, 3.0
        RET
    }
    function @sampled(void)(sampler2D inparm s, vec4 inparm at, int inparm class, float inparm part,
                            int inparm operation, sampler2D inparm layer, uvec4 inparm scale,
                            vec4 outparm texel) {
        vec4 local second;
        vec4 local number;
        TEXLD   texel, s, at.xy, [lod, part]
        TEXLD   second, layer, at.xy, [lod, part]
        CONVERT number, scale
        MAD     texel, second, number, texel
        CONVERT number.x, class
        CONVERT number.y, operation
        ADD     texel.xy, texel.xy, number.xy
        RET
    }
    sampler2D uniform layout(set=0 binding=1) bound;
    function @alsoReads(void)(sampler2D inparm s, vec4 inparm at, vec4 outparm texel) {
        TEXLD   texel, bound, at.yx
        RET
    }
    function @moved(void)(sampler2D inparm s, vec2 inparm at, vec2 outparm to) {
        MOV     to, at.yx
        RET
    }
    function @told(void)(sampler2D inparm s, vec4 inparm at, int inparm class, float inparm part,
                         int inparm operation, vec4 outparm texel) {
        MUL     texel, at, 0.0
        CONVERT texel.x, class
        ADD     texel.y, texel.y, part
        CONVERT texel.z, operation
        RET
    }
    function @toldWhole(void)(sampler2D inparm s, vec4 inparm at, int inparm class, int inparm part,
                              int inparm operation, uvec4 inparm unknown, vec4 outparm texel) {
        CONVERT texel, unknown
        ADD     unknown.x, unknown.w, class
        CONVERT texel.x, unknown.x
        CONVERT texel.y, part
        CONVERT texel.z, operation
        RET
    }
    vec4[3] uniform table = {vec4(1.0, 2.0, 3.0, 4.0), vec4(-1.0, 0.0, 1.0, 9.0), vec4(0.5, 0.25, 8.0, 6.0)};
    function @placed(void)(vec4 inparm x, vec4 outparm y) {
        vec4 local each;
        CONVERT i, x.y
        AND_BITWISE i, i, 1
        MUL     y, x, vec4(0.5, 1.0, 2.0, 4.0)
        MOV     each, table[i.x]
        MAD     y, y, 2.0, each
        ADD     y, y, table[2]
        RET
    }
    function @backwards(void)(vec4 inparm x, vec4 inparm more, vec4 outparm y) {
        vec4[3] local table;
        MOV     table[2], x.wzyx
        MOV     table[1], x
        ADD     table[0], x, 1.0
        CONVERT i, x.y
        AND_BITWISE i, i, 1
        ADD     y, table[1 + i.x], more
        ADD     y, y, table[i.x]
        RET
    }
    function @bounded(void)(vec4 inparm x, vec4 outparm y) {
        vec4 local whole;
        INTRINSIC whole, clamp, [x, -1.0, 2.0]
        MUL     y, whole, x.yxwz
        RET
    }
    function @further(void)(vec4 inparm x, vec4 outparm y) {
        EXTCALL y, total, [x]
        ADD     y, y, x
        RET
    }
    function @_kex_acos_vec2(void)(vec2 inparm x, vec2 outparm y) {
        MAD     y, x.yx, 2.0, x
        RET
    }
    function @asImage(void)(uvec4 inparm image, ivec2 inparm at, vec4 outparm texel) {
        CONVERT texel, image.zzzz
        RET
    }
)";

// Further declarations and functions go into more, before main. The RET is added here, so the code
// may end with a label and its last instruction.
ShaderPtr shaderWith(const std::string& code, const std::string& more = "") {
    return readShader(kHead + more + "\nfunction @main(void)() {\n" + code + "\nRET\n}");
}

// Each test links against the same kind of library, compiled up to the expanded high level, and
// compares machine code with a shader that has the expected code written out. The text of the
// library is taken before and after the test, because linking has to copy from it and leave it as
// it was.
class LinkPoints : public testing::Test {
  protected:
    void SetUp() override {
        chip_.privateData = nullptr;
        ASSERT_EQ(Compiler(library_.get(), chip_).compileTo(NUR_LEVEL_HIGH_EXPANDED), "");
        before_ = dumpShader(library_.get());
    }
    void TearDown() override { EXPECT_EQ(dumpShader(library_.get()), before_); }

    // Up to the middle level.
    std::string link(NUR_Shader* shader, std::vector<TZC_LIB_LINK_POINT> points,
                     uint32_t level = NUR_LEVEL_MIDDLE) {
        // Each point gets an entry of its own, so the order of the points is the order of the
        // entries, and a point given twice is linked twice.
        std::vector<TZC_LIB_LINK_ENTRY> entries;
        for (const TZC_LIB_LINK_POINT& point : points)
            entries.push_back(
                {level, library_.get(), nullptr, std::size(kConstants), kConstants, 1, point});
        TZC_LIB_LINK_TABLE table = {static_cast<uint32_t>(entries.size()), entries.data()};
        Compiler compiler(shader, chip_, TZC_COMPILE_CLEANUP_BEFORE_LINK);
        compiler.request.libraryLinks = &table;
        // Linking at a high level still goes on to the middle level. For a later link level the
        // compile has to run that far, or the point would not be reached.
        const std::string complaint =
            compiler.compileTo(std::max<uint32_t>(level, NUR_LEVEL_MIDDLE));
        // The compiler ends with this function, so its error is kept for the tests that ask why a
        // link failed.
        err_ = compiler.err;
        return complaint;
    }

    // The machine code of the linked shader against the other's source.
    std::string differs(NUR_Shader* linked, NUR_Shader* expected, uint64_t driverOptions = 0) {
        // An empty answer means equal code. A complaint of the compiler is returned in place of a
        // difference, so a shader that does not compile cannot pass as equal.
        const CompiledStage compiled(linked, {.chip = chip_, .driverOptions = driverOptions});
        return compiled.complaint.empty() ? compiled.difference(expected) : compiled.complaint;
    }

    // One kind of read becomes a mask with one bit. Tests that want every kind overwrite resOpMask
    // with ~0u afterwards. The 7 is the tag that the image made from a texel buffer must carry
    // later.
    static TZC_LIB_LINK_POINT texelFetch(const char* name, uint32_t binding, uint32_t mode,
                                         uint32_t resOpType, uint32_t flags = 0) {
        return {TZC_LIB_LINK_TEXEL_FETCH,
                0,
                name,
                {.texelFetch = {0, binding, 7, tzcPEP_GetResOpBit(resOpType), flags, mode}}};
    }

    // Two constants share a name and differ in their flags. The parameter scale of @sampled is a
    // uvec4, and the tests expect 2 and 3 from it, so the second must be chosen and not the nines
    // of the first.
    static constexpr TZC_LIB_LINK_CONSTANT kConstants[] = {
        {"scale", {9, 9, 9, 9}, 0}, {"scale", {2, 3, 4, 5}, TZC_LIB_CONSTANT_UVEC4}};
    TZC_HW_CONFIG chip_ = useChip("full");
    ShaderPtr library_ =
        readShader("VK:library\nbool in gl_FrontFacing;" + kOfFragments + kFunctions);
    std::string before_;
    TZC_ERR err_;
};

// @total reaches @twice and @weighted through @outer, and main calls @twice directly too, so the
// copy has to follow calls to the end and cope with a function needed in two places.
TEST_F(LinkPoints, CopyAFunctionWithAllThatItNeedsAtAnyLevel) {
    // Uses all of t and the second half of u, so an error in either call reaches the result.
    const std::string end = "\nMAD result, t.xy, u.zw, t.zw";
    const ShaderPtr expected = shaderWith(
        "PARM @total, [a, u]\nCALL @total\nPARM @twice, [u, t]\nCALL @twice" + end, kFunctions);
    for (const uint32_t level : {NUR_LEVEL_HIGH, NUR_LEVEL_HIGH_EXPANDED, NUR_LEVEL_MIDDLE}) {
        // The options apply to the final compile of both shaders, not to the link, so the copied
        // functions are compared once with and once without the inlining option.
        for (const uint64_t options : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            SCOPED_TRACE(level);
            const ShaderPtr shader =
                shaderWith("EXTCALL u, total, [a]\nEXTCALL t, twice, [u]" + end);
            ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_INTRINSICS}}, level), "");
            EXPECT_EQ(differs(shader.get(), expected.get(), options), "");
        }
    }
}

TEST_F(LinkPoints, CopyWhatAFunctionReadsAndCallsItself) {
    // Adding both halves of t makes all four components count, though the output has two.
    const auto code = [](const std::string& call) { return call + "\nADD result, t.xy, t.zw"; };
    // The acos row traces the swizzles. The destination zw picks the last two of a.xxyw, so the
    // argument is (a.y, a.w). The function returns twice the swapped argument plus the argument,
    // so z is 2 * a.w + a.y and w is 2 * a.y + a.w.
    const struct {
        const char *given, *meant;
        // How often the same entry is given. @further contains an EXTCALL of its own, which
        // arrives with the copy, so a second entry is there to resolve it.
        uint32_t entryCount = 1;
        // The last level at which the row is linked.
        uint32_t lastLevel = NUR_LEVEL_MIDDLE;
    } cases[] = {
        {"EXTCALL t, backwards, [a, __undef]",
         "MOV u, 0.0\nPARM @backwards, [a, u, t]\nCALL @backwards"},
        {"EXTCALL t, turned, [a]", "PARM @turned, [a, t]\nCALL @turned"},
        // The code of an intrinsic is made on the way to the middle level.
        {"EXTCALL t, bounded, [a]", "PARM @bounded, [a, t]\nCALL @bounded", 1,
         NUR_LEVEL_HIGH_EXPANDED},
        {"MOV t, a\nINTRINSIC t.zw, acos, [vec2 a.xxyw]",
         "MOV t, a\nMOV t.z, a.y\nMAD t.z, a.w, 2.0, t.z\nMAD t.w, a.y, 2.0, a.w"},
        {"EXTCALL t, further, [a]", "PARM @total, [a, t]\nCALL @total\nADD t, t, a", 2},
    };
    for (const auto& row : cases) {
        for (const uint32_t level : {NUR_LEVEL_HIGH, NUR_LEVEL_HIGH_EXPANDED, NUR_LEVEL_MIDDLE}) {
            if (level > row.lastLevel) continue;
            SCOPED_TRACE(testing::Message() << row.given << " at level " << level);
            const ShaderPtr shader = shaderWith(code(row.given));
            ASSERT_EQ(
                link(shader.get(),
                     std::vector<TZC_LIB_LINK_POINT>(row.entryCount, {TZC_LIB_LINK_INTRINSICS}),
                     level),
                "");
            EXPECT_EQ(
                differs(shader.get(), shaderWith(code(row.meant), kOfFragments + kFunctions).get()),
                "");
        }
    }
}

TEST_F(LinkPoints, PreferTheShadersOwnFunctionAndFailForOneThatNobodyHas) {
    // Same name and parameters as the function in the library, but it multiplies by 7 instead of
    // 2, so the numbers tell which one ran.
    const std::string own =
        "function @twice(void)(vec4 inparm x, vec4 outparm y) {\nMUL y, x, 7.0\nRET\n}";
    for (const uint32_t level : {NUR_LEVEL_HIGH, NUR_LEVEL_HIGH_EXPANDED}) {
        const ShaderPtr shader =
            shaderWith("EXTCALL t, twice, [a]\nEXTCALL u, outer, [t, t]\nMOV result, t.xy", own);
        ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_INTRINSICS}}, level), "");
        // The direct call gives 7 * a. The copied @outer calls the shader's @twice as well, which
        // makes it 49 * a, and then multiplies by weight: 49 * 0.5 = 24.5 and 49 * 2 = 98. With
        // the library's @twice it would be 7 and 28.
        EXPECT_EQ(differs(shader.get(), shaderWith("MUL result, a.xy, vec2(24.5, 98.0)").get()),
                  "");
    }

    // The first name exists nowhere. The second function exists but takes seven inputs, and two
    // are given. Both must end in the same error.
    for (const char* call : {"EXTCALL t, thrice, [a]", "EXTCALL t, sampled, [tex, a]"}) {
        EXPECT_NE(link(shaderWith(std::string(call) + "\nMOV result, t.xy").get(),
                       {{TZC_LIB_LINK_INTRINSICS}}),
                  "");
        EXPECT_EQ(err_, TZC_ERR_LIBRARY_UNAVAILABLE) << call;
    }
    // These intrinsics have no function in the library. Unlike a missing EXTCALL that is no
    // failure: the link succeeds and the instruction stays in the shader.
    for (const std::string access : {"image_fetch, [tex", "image_load, [picture"}) {
        const ShaderPtr reading =
            shaderWith("INTRINSIC t, " + access + ", ivec2(1, 1)]\nMOV result, t.xy",
                       "image_2d uniform layout(set=1 binding=1) picture;");
        EXPECT_EQ(link(reading.get(), {{TZC_LIB_LINK_INTRINSICS, false}}), "");
        EXPECT_THAT(dumpShader(reading.get()), HasSubstr(access.substr(0, access.find(' '))));
    }
}

TEST_F(LinkPoints, CopyConstantsAndFunctionsWhoseNamesTheShaderHasToo) {
    // With an empty mark the names weight, table and twice clash with those of the library. With a
    // mark they are distinct, which gives the expected shader. This @twice has one parameter and
    // writes u, so it cannot serve @outer, and the library's must be copied beside it.
    const auto own = [](const std::string& mark) {
        return "vec4 uniform weight" + mark +
               " = vec4(7.0, 8.0, 9.0, 10.0);\nvec4[2] uniform table" + mark +
               " = {vec4(5.0, 4.0, 3.0, 2.0), vec4(6.0, 5.0, 4.0, 3.0)};\nfunction @twice" + mark +
               "(void)(vec4 inparm x) {\nMAD u, x, weight" + mark + ", table" + mark +
               "[1]\nRET\n}";
    };
    // The shader's own @twice runs between the two library calls. @placed reads the library's
    // table, @total reads its weight, and the own function reads the shader's two, so a mix-up of
    // either pair changes the sum.
    const auto code = [](const std::string& mark, const std::string& placed,
                         const std::string& total) {
        return placed + "\nPARM @twice" + mark + ", [a]\nCALL @twice" + mark + "\nADD t, t, u\n" +
               total + "\nADD t, t, u\nADD result, t.xy, t.zw";
    };
    const ShaderPtr expected = shaderWith(
        code("Own", "PARM @placed, [a, t]\nCALL @placed", "PARM @total, [a, u]\nCALL @total"),
        kFunctions + own("Own"));
    for (const uint32_t level : {NUR_LEVEL_HIGH, NUR_LEVEL_HIGH_EXPANDED, NUR_LEVEL_MIDDLE}) {
        const ShaderPtr shader =
            shaderWith(code("", "EXTCALL t, placed, [a]", "EXTCALL u, total, [a]"), own(""));
        ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_INTRINSICS}}, level), "");
        EXPECT_EQ(differs(shader.get(), expected.get()), "") << level;
    }
}

TEST_F(LinkPoints, SplitAnOutputIntoLayersAlsoAfterAnEarlyReturn) {
    // There are two ways out of main. For a.z of 0 or more it returns early with a.xy, otherwise
    // it goes on and writes a.zw. The layers have to be written before both returns.
    const ShaderPtr shader = shaderWith(R"(
        MOV     result, a.xy
        JMPC.lt late, a.z, 0.0
        JMP     early
        LABEL   early:
        RET
        LABEL   late:
        MOV     result, a.zw)");
    // The output lies at location 1. The first point names location 0, where there is none, so it
    // does no harm that no function is called none.
    ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_LAYERS, 0, "none", {.layers = {0, 2}}},
                                  {TZC_LIB_LINK_LAYERS, 0, "layers", {.layers = {1, 2}}}}),
              "");
    const CompiledStage compiled(shader.get(), {.chip = chip_});
    ASSERT_EQ(compiled.complaint, "");
    EXPECT_EQ(compiled.sep.dynamicPrivMapping.countOfPrivOutputMapping, 1u);
    // For z = 3 the result is (1, 2) and layer 1 gets (6, 3). For z = -3 they are (-3, 4) and (12,
    // -9): @layers swaps x and y and multiplies by 3. The missing z and w count as 0, so the low
    // layer equals the plain result.
    for (const float z : {3.0f, -3.0f}) {
        EvalResult result = compiled.run({.values = {{"a", evalFloats({1, 2, z, 4})}}});
        const float x = z < 0 ? z : 1, y = z < 0 ? 4 : 2;
        EXPECT_EQ(result.outputs["result"].at(0).asFloat(), x);
        EXPECT_EQ(result.outputs["result"].at(1).asFloat(), y);
        EXPECT_EQ(result.outputs["result_layer1"].at(0).asFloat(), 3 * y);
        EXPECT_EQ(result.outputs["result_layer1"].at(1).asFloat(), 3 * x);
    }
}

TEST_F(LinkPoints, SendTheReadsOfOneTextureThroughAFunction) {
    // Two reads of the same texture, of which the point below covers the one with a level of
    // detail. The other must stay a plain read.
    const std::string reads =
        "TEXLD t, tex, a.xy, [lod, a.z]\nTEXLD u, tex, a.xy\nADD result, t.xy, u.xy";
    ShaderPtr shader = shaderWith(reads);
    ASSERT_EQ(link(shader.get(), {texelFetch("sampled", 1, TZC_TEXEL_FETCH_CALL,
                                             NUR_RESOP_SAMPLE_LOD, TZC_TEXEL_FETCH_EXTRA_LAYER)}),
              "");
    // What @sampled does, written out: the second layer is multiplied by the constant scale, 2 and
    // 3, and 2.0 is added to x because the modifier is a level of detail. The operation is 0 and
    // adds nothing to y.
    EXPECT_EQ(differs(shader.get(), shaderWith(R"(
        TEXLD   t, tex, a.xy, [lod, a.z]
        TEXLD   u, "tex$ExtraLayer", a.xy, [lod, a.z]
        MAD     t.xy, u.xy, vec2(2.0, 3.0), t.xy
        ADD     t.x, t.x, 2.0
        TEXLD   u, tex, a.xy
        ADD     result, t.xy, u.xy)",
                                               "sampler2D uniform \"tex$ExtraLayer\";")
                                        .get()),
              "");
    // The driver has to fill the extra sampler itself, so the compiled stage must list it, with a
    // pointer to its mapping.
    const CompiledStage compiled(shader.get(), {.chip = chip_});
    const auto layers = tzc::privSamplersOf(compiled.sep);
    ASSERT_EQ(layers.size(), 1u);
    EXPECT_EQ(layers[0].privKind, TZC_PRIV_SAMPLER_KIND);
    EXPECT_EQ(layers[0].privIndex, 0u);
    EXPECT_EQ(layers[0].target, &compiled.sep.samplerMapping.samplerMappings[2]);

    // The result uses u after the read. The moved coordinate must therefore go to a place of its
    // own and not back into u.
    shader = shaderWith("MOV u, a\nTEXLD t, tex, u.xy\nADD result, t.xy, u.xy");
    // The second point keeps the read as it is after the first has moved its coordinate. The third
    // names binding 0, where the shader has no texture, so its function is not needed.
    ASSERT_EQ(link(shader.get(),
                   {texelFetch("moved", 1, TZC_TEXEL_FETCH_MOVE_COORDINATE, NUR_RESOP_SAMPLE),
                    texelFetch("none", 1, TZC_TEXEL_FETCH_KEEP, NUR_RESOP_SAMPLE),
                    texelFetch("none", 0, TZC_TEXEL_FETCH_CALL, NUR_RESOP_SAMPLE)}),
              "");
    EXPECT_EQ(differs(shader.get(), shaderWith("TEXLD t, tex, a.yx\nADD result, t.xy, a.xy").get()),
              "");

    // The function's own read of the texture stays.
    shader = shaderWith("TEXLD t, tex, a.xy\nMOV result, t.xy");
    // The sampler that @alsoReads reads has binding 1 too, so the point would fit the read inside
    // the copied function. Given twice, it must still be applied once, or the function would end
    // up calling itself.
    const TZC_LIB_LINK_POINT own =
        texelFetch("alsoReads", 1, TZC_TEXEL_FETCH_CALL, NUR_RESOP_SAMPLE);
    ASSERT_EQ(link(shader.get(), {own, own}), "");
    EXPECT_EQ(differs(shader.get(), shaderWith("TEXLD t, bound, a.yx\nMOV result, t.xy",
                                               "sampler2D uniform layout(set=0 binding=1) bound;")
                                        .get()),
              "");

    // The shader has what the function samples, and has not used it so far.
    const std::string bound = "sampler2D uniform layout(set=0 binding=5) bound;";
    shader = shaderWith("TEXLD t, tex, a.xy\nMOV result, t.xy", bound);
    // Clears the flag to make the sampler look unused. The link has to set it again, since the
    // copied function now reads it, and must use this sampler at binding 5 instead of adding
    // another.
    findSymbol(shader.get(), "bound")->flags &= ~NUR_UNIFLAG_USED;
    ASSERT_EQ(link(shader.get(), {own}), "");
    EXPECT_TRUE(findSymbol(shader.get(), "bound")->flags & NUR_UNIFLAG_USED);
    EXPECT_EQ(
        differs(shader.get(), shaderWith("TEXLD t, bound, a.yx\nMOV result, t.xy", bound).get()),
        "");

    // A single texel buffer and an element of an array of them, which take the same path but need
    // a different source operand and binding.
    for (const std::string name : {"buffered", "several"}) {
        const std::string source = name == "several" ? "several[2]" : name;
        shader = shaderWith("TEXLD_U t, " + source + ", ivec2(1, 0)\nTEXLD_U u, " + source +
                                ", ivec2(2, 0)\nADD result, t.xy, u.xy",
                            "samplerBuffer[3] uniform layout(set=0 binding=4) several;");
        const uint32_t binding = name == "several" ? 4 : 2;
        ASSERT_EQ(link(shader.get(), {texelFetch("asImage", binding, TZC_TEXEL_FETCH_AS_IMAGE,
                                                 NUR_RESOP_SAMPLE)}),
                  "");
        // The link makes a new uniform named after the buffer, also for the array, where the index
        // is not part of the name.
        const NUR_Symbol* image = findSymbol(shader.get(), (name + "$TexelBufferToImage").c_str());
        ASSERT_TRUE(image);
        EXPECT_EQ(image->uniform->companionTag, 7u);
        // @asImage returns the third word of the image for each component. That word is 1 << 16 |
        // 4 = 65540, and the two reads add up to 131080, whatever their coordinates.
        EXPECT_EQ(differs(shader.get(), shaderWith("MOV result, 131080.0").get()),
                  "");  // twice 4 by 1
    }
}

// The function has one read for all of them.
TEST_F(LinkPoints, StillTellAllThatIsDoneWithATexture) {
    // Three kinds of read of one texture: with a level, projected and plain. All three go through
    // @sampled, which itself reads with a level.
    const ShaderPtr shader = shaderWith(R"(
        TEXLD     t, tex, a.xy, [lod, a.z]
        TEXLDPROJ u, tex, a.xyz
        ADD       t, t, u
        TEXLD     u, tex, a.yx
        ADD       result, t.xy, u.xy)");
    TZC_LIB_LINK_POINT point = texelFetch("sampled", 1, TZC_TEXEL_FETCH_CALL, 0);
    point.data.texelFetch.resOpMask = ~0u;
    ASSERT_EQ(link(shader.get(), {point}), "");
    const CompiledStage compiled(shader.get(), {.chip = chip_});
    ASSERT_EQ(compiled.complaint, "");
    // After the link the instructions alone would show one kind, so the mask has to keep what the
    // shader did before.
    EXPECT_EQ(findSymbol(compiled.shader, "tex")->uniform->resOpMasks[0],
              1u << NUR_RESOP_SAMPLE | 1u << NUR_RESOP_SAMPLE_LOD | 1u << NUR_RESOP_SAMPLE_PROJ);
}

TEST_F(LinkPoints, TellAFunctionWhatWasRead) {
    // Both share set 0 and binding 1 with tex, so the same point covers whichever of the three a
    // row reads.
    const std::string more =
        "sampler_2d_shadow uniform layout(set=0 binding=1) seen;"
        "sampler_2d_ms uniform layout(set=0 binding=1) samples;";
    const struct {
        // Class 0 stands for no modifier, 1 for a bias, 2 for a level or a sample, 3 for a
        // gathered component. Gradients are reported as 0 as well.
        std::string read, told;  // the kind of modifier, its value, and the operation
        // @toldWhole takes the value as an integer. Its parameter unknown has no constant of that
        // name, and the expected numbers hold because it arrives as 0. It also writes to that
        // parameter, which is its own copy.
        const char* function = "told";
    } cases[] = {
        {"TEXLD t, tex, a.xy", "0.0, 0.0, 0.0"},
        {"TEXLD t, tex, a.xy, [bias, 3.0]", "1.0, 3.0, 0.0"},
        {"TEXLD t, tex, a.xy, [lod, 4.0]", "2.0, 4.0, 0.0"},
        {"TEXLD t, tex, a.xy, [dpdx, a.xy] [dpdy, a.zw]", "0.0, 0.0, 0.0"},
        {"TEXLDPROJ t, tex, a.xyz", "0.0, 0.0, 1.0"},
        {"TEXLDPROJ t, tex, a.xyz, [bias, 5.0]", "1.0, 5.0, 1.0"},
        {"TEXLDPROJ t, tex, a.xyz, [lod, 6.0]", "2.0, 6.0, 1.0"},
        {"TEXLD t, tex, a.xy, [gather_comp, 2]", "3.0, 2.0, 2.0", "toldWhole"},
        {"TEXLD t, samples, ivec2(1, 2), [fetchms, 3]", "2.0, 3.0, 4.0", "toldWhole"},
        {"TEXLD_U t, tex, ivec2(1, 2), [lod, 1]", "2.0, 1.0, 0.0", "toldWhole"},
        {"TEXLDPCF t, seen, a.xyz", "0.0, 0.0, 5.0"},
        {"TEXLDPCF t, seen, a.xyz, [bias, 2.0]", "1.0, 2.0, 5.0"},
        {"TEXLDPCF t, seen, a.xyz, [lod, 1.0]", "2.0, 1.0, 5.0"},
        {"TEXLDPCF t, seen, a.xyz, [gather_comp, 1] [gather_refZ, a.w]", "3.0, 1.0, 3.0",
         "toldWhole"},
    };
    // The read must come first in main, because the kind of operation is set on the first
    // instruction there.
    const auto expectTold = [&](const std::string& read, const std::string& told,
                                const char* function, uint32_t level, uint32_t resOpType = 0) {
        SCOPED_TRACE(testing::Message() << read << " at level " << level);
        // Puts the three numbers into two components: x is 100 * class + operation, and y is value
        // + operation. For 2, 4, 0 that is 200 and 4.
        const std::string end = "\nMAD result, t.xy, vec2(100.0, 1.0), t.zz";
        const ShaderPtr shader = shaderWith(read + end, more);
        (*tzc::instsOf(shader->mainFunction).begin())->resOpType = resOpType;
        TZC_LIB_LINK_POINT point = texelFetch(function, 1, TZC_TEXEL_FETCH_CALL, 0);
        point.data.texelFetch.resOpMask = ~0u;
        ASSERT_EQ(link(shader.get(), {point}, level), "");
        EXPECT_EQ(differs(shader.get(), shaderWith("MOV t.xyz, vec3(" + told + ")" + end).get()),
                  "");
    };
    for (const uint32_t level : {NUR_LEVEL_HIGH, NUR_LEVEL_MIDDLE}) {
        for (const auto& [read, told, function] : cases) expectTold(read, told, function, level);
    }
    // A front end may say that it fetches. Where images are read by such instructions too, that is
    // an operation of its own.
    for (const char* told : {"2.0, 1.0, 0.0", "2.0, 1.0, 5.0"}) {
        // The two features are switched on at the end of the first round, so the same read is told
        // as operation 0 at first and as 5 in the second round.
        expectTold("TEXLD_U t, tex, ivec2(1, 2), [lod, 1]", told, "toldWhole", NUR_LEVEL_MIDDLE,
                   NUR_RESOP_FETCH);
        for (const uint32_t feature : {TZC_HW_TEXLD_U, TZC_HW_TEXLD_U_FETCH})
            setChipFeature(chip_, feature, true);
    }
}

TEST_F(LinkPoints, TurnOrFixTheSide) {
    // Takes a.xy when the condition holds, so the first component tells the side: 1 for true and 3
    // for false.
    const auto choosing = [](const char* condition) {
        return shaderWith(std::string("CSELECT.nz result, ") + condition + ", a.xy, a.zw");
    };
    // The side can be changed as late as the machine level, where the shader no longer has the
    // form in which it was written.
    for (const uint32_t level : {NUR_LEVEL_MIDDLE, NUR_LEVEL_LOW, NUR_LEVEL_MACHINE}) {
        SCOPED_TRACE(level);
        ShaderPtr shader = choosing("gl_FrontFacing");
        ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_FACE_SELECT}}, level), "");
        const CompiledStage turned(shader.get(), {.chip = chip_});
        ASSERT_EQ(turned.complaint, "");
        for (const uint32_t isFront : {0, 1}) {
            EvalResult result = turned.run(
                {.values = {{"a", evalFloats({1, 2, 3, 4})}, {"gl_FrontFacing", {isFront}}}});
            // Turned round, a front face picks a.zw and yields 3, and a back face yields 1.
            EXPECT_EQ(result.outputs["result"].at(0).asFloat(), isFront ? 3 : 1);
        }
        shader = choosing("gl_FrontFacing");
        ASSERT_EQ(link(shader.get(), {{TZC_LIB_LINK_FACE_TRUE}}, level), "");
        EXPECT_EQ(differs(shader.get(), choosing("true").get()), "");
    }
}

TEST_F(LinkPoints, TellResourcesTheirFormats) {
    // None of the points below is of the kind for intrinsics, yet the call of @twice must be
    // resolved in the end.
    const ShaderPtr shader = shaderWith("EXTCALL t, twice, [a]\nADD result, t.xy, t.zw",
                                        "image_2d uniform layout(set=1 binding=1) picture;");
    NUR_Symbol *picture = findSymbol(shader.get(), "picture"),
               *tex = findSymbol(shader.get(), "tex");
    // Image and sampler get the same key. The formats apply to the image and the sampler values to
    // the sampler, so one key must not mix them up.
    picture->uniform->bindingKey = tex->uniform->bindingKey = 3;
    // The entry with key 2 matches nothing; the image must take order 2 from the entry with key 3.
    const TZC_LIB_IMAGE_FORMAT formats[] = {{2, {.order = 1}}, {3, {.order = 2}}};
    const TZC_LIB_SAMPLER_VALUE values[] = {{3, 0x15}};
    // Of the two resource values the second fits set 1, binding 1 and gives the image 26. The
    // first names binding 2, which is empty, and tex in set 0 must keep 0.
    ASSERT_EQ(
        link(shader.get(),
             {{TZC_LIB_LINK_IMAGE_FORMATS, 0, nullptr, {.imageFormats = {2, formats, 1, values}}},
              {TZC_LIB_LINK_RESOURCE_VALUE, 0, nullptr, {.resourceValue = {1, 2, 0, 27}}},
              {TZC_LIB_LINK_RESOURCE_VALUE, 0, nullptr, {.resourceValue = {1, 1, 0, 26}}}}),
        "");
    EXPECT_EQ(picture->uniform->image.desc.order, 2);
    EXPECT_EQ(tex->uniform->sampler.boundValue, 0x15u);
    EXPECT_EQ(picture->imageFormat, 26u);
    EXPECT_EQ(tex->imageFormat, 0u);
    EXPECT_FALSE(picture->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX);
    // Then it links the calls too.
    EXPECT_EQ(differs(shader.get(), shaderWith("ADD t, a, a\nADD result, t.xy, t.zw").get()), "");
}

// A file cannot show that it is undamaged, so whatever loads must be safe to link.
TEST_F(LinkPoints, SurviveADamagedLibrary) {
    void* saved = nullptr;
    uint32_t size;
    ASSERT_EQ(tzcSaveShaderToBinary(library_.get(), &saved, &size), ztSTATUS_OK);
    // Copied before the buffer is released, since each seed damages a fresh copy of these bytes.
    const std::string whole(static_cast<char*>(saved), size);
    (void)ztoOS_Free(nullptr, saved);
    const ShaderPtr shader = shaderWith("EXTCALL t, total, [a]\nMOV result, t.xy");
    int linked = 0;
    for (const uint32_t seed : seeds(400)) {
        std::mt19937 random(seed);
        std::string bytes = whole;
        // Flips a single bit somewhere in the file; the length stays the same.
        bytes[random() % size] ^= 1 << random() % 8;
        NUR_Shader* loaded = nullptr;
        // Refusing the file is a good answer. What does load goes on to the link.
        if (tzcLoadShaderFromBinary(bytes.data(), size, &loaded, false) || !loaded) continue;
        const ShaderPtr library(loaded);
        TZC_LIB_LINK_ENTRY entry = {
            .linkLevel = NUR_LEVEL_HIGH, .library = loaded, .pointCount = 1};
        TZC_LIB_LINK_TABLE table = {1, &entry};
        TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip_};
        TZC_COMPILE_PARAM request = {.systemContext = &context, .libraryLinks = &table};
        // Compiling changes the shader, so each library gets a copy of its own, destroyed after
        // the compile.
        ASSERT_EQ(tzcCopyShader(&request.shader, shader.get()), ztSTATUS_OK);
        // Success and failure are both accepted; what counts is that the compiler returns.
        linked += tzcCompileShader(&request, nullptr) == ztSTATUS_OK;
        (void)tzcDestroyShader(request.shader);
    }
    // Without a single success the loop could pass while the loader turned everything away, and
    // the link would not have been tried.
    EXPECT_GT(linked, 0);
}

TEST_F(LinkPoints, AreLinkedAlsoWhenTheShaderDoesNotStopAtTheirLevel) {
    // In the first pair the link level lies ahead, but the flags below do not ask for a stop
    // there. In the second the shader is already past it.
    for (const auto& [now, linkLevel] : {std::pair{NUR_LEVEL_HIGH, NUR_LEVEL_HIGH_LOWERED},
                                         {NUR_LEVEL_HIGH_EXPANDED, NUR_LEVEL_HIGH}}) {
        const ShaderPtr shader = shaderWith("EXTCALL t, twice, [a]\nMOV result, t.xy");
        // Brings the shader to its starting level; one that was read from text may be there
        // already.
        if (now != shader->level) {
            ASSERT_EQ(Compiler(shader.get(), chip_).compileTo(now), "");
        }
        // A library as it was read, not the compiled one of the fixture.
        const ShaderPtr library =
            readShader("VK:library\nbool in gl_FrontFacing;" + kOfFragments + kFunctions);
        TZC_LIB_LINK_ENTRY entry = {
            linkLevel, library.get(), nullptr, 0, nullptr, 1, {TZC_LIB_LINK_INTRINSICS}};
        TZC_LIB_LINK_TABLE table = {1, &entry};
        TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip_};
        TZC_COMPILE_PARAM request = {.systemContext = &context,
                                     .compileFlags = TZC_COMPILE_TO_HIGH | TZC_COMPILE_TO_MIDDLE,
                                     .shader = shader.get(),
                                     .libraryLinks = &table};
        ASSERT_EQ(tzcCompileShader(&request, nullptr), ztSTATUS_OK) << linkLevel;
        EXPECT_EQ(differs(shader.get(), shaderWith("ADD result, a.xy, a.xy").get()), "")
            << linkLevel;
    }
}

TEST_F(LinkPoints, TheFirstEntryNamesTheLevelForAll) {
    const ShaderPtr shader = shaderWith("EXTCALL t, twice, [a]\nMOV result, t.xy");
    // The first entry has a level but no library, the second a library but level 0. The call is
    // resolved only if the level of the first is used for both and its missing library is passed
    // over.
    TZC_LIB_LINK_ENTRY entries[] = {
        {.linkLevel = NUR_LEVEL_HIGH},  // without a library
        {0, library_.get(), nullptr, 0, nullptr, 1, {TZC_LIB_LINK_INTRINSICS}}};
    TZC_LIB_LINK_TABLE table = {std::size(entries), entries};
    TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip_};
    TZC_COMPILE_PARAM request = {.systemContext = &context,
                                 .compileFlags = TZC_COMPILE_TO_HIGH | TZC_COMPILE_TO_MIDDLE,
                                 .shader = shader.get(),
                                 .libraryLinks = &table};
    ASSERT_EQ(tzcCompileShader(&request, nullptr), ztSTATUS_OK);
    EXPECT_EQ(differs(shader.get(), shaderWith("ADD result, a.xy, a.xy").get()), "");
}

// The linker runs the pipeline of a stage several times.
TEST_F(LinkPoints, AreLinkedOnceInAProgramAndMayRunOutOfMemory) {
    // Starts as a failure so that the loop is entered.
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    // Each round lets one more allocation succeed before the failure, so each one in the link gets
    // its turn to fail, until a round has enough to finish.
    for (uint64_t successes = 0; status != ztSTATUS_OK; ++successes) {
        const TZC_LIB_LINK_POINT layers = {TZC_LIB_LINK_LAYERS, 0, "layers", {.layers = {0, 2}}};
        TZC_PROGRAM_LIB_LINK_ENTRY entries[] = {
            {{NUR_LEVEL_MIDDLE, library_.get(), nullptr, 0, nullptr, 1, {TZC_LIB_LINK_INTRINSICS}},
             UINT32_MAX},
            {{NUR_LEVEL_MIDDLE, library_.get(), nullptr, 0, nullptr, 1, layers}, UINT32_MAX}};
        TZC_PROGRAM_LIB_LINK_TABLE table = {std::size(entries), entries};
        // Built anew in each round, because a link that failed halfway may leave its request
        // partly filled. Both stages call the library, and the fragment output is also split into
        // layers.
        LinkRequest request(
            chip_, {vertexText("vec4 out layout(location=0) v;", "EXTCALL v, total, [place]"),
                    fragmentText("vec4 in layout(location=0) v;", "EXTCALL color, twice, [v]")});
        request.param.libraryLinks = &table;
        hepTestFailAllocationsAfter(successes);
        status = request.link();
        // Switched off again at once, so that the checks below can allocate.
        hepTestFailAllocationsAfter(kHepNeverFail);
        ASSERT_TRUE(status == ztSTATUS_OK || status == ztSTATUS_OUT_OF_MEMORY)
            << status << " after " << successes;
        if (status != ztSTATUS_OK) continue;
        // A second application of the layers point, in a later run of the pipeline, would add
        // another mapping.
        EXPECT_EQ(
            request.pep.stages[TZC_PEP_STAGE_FRAGMENT].dynamicPrivMapping.countOfPrivOutputMapping,
            1u);
    }
}

}  // namespace
