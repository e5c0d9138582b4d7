// Library functions in a legacy shader: the copy, the arguments that the linker adds, and the
// inputs that are fetched by such functions. The library is written here, with functions that show
// what they were given.
#include "bed/option_word.h"
#include "patching.h"

using namespace patching;
using namespace tzc;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The results let a test read back what a function received. The four variants of load put 1 to 4
// in x, so x tells which one was linked, y repeats the image's first word and z the second
// coordinate. sizes skips size.y and returns levels.y, which shows whether two added vectors
// arrived in the right order. first and second both call inner and read scale, so a link that
// takes both must bring these in once. STATE and SAMPLES fix the order of the arguments that
// follow the shader's own in the interpolation functions.
const char* const kLibrary = R"(#version 310 es
    #extension GL_KEX_asm : require
    precision highp float;
    precision highp int;
    uniform vec4 scale;
    vec4 inner(vec4 x) { return x * scale; }
    vec4 first(vec4 x) {
        for (int i = 0; i < 2; ++i) x = inner(x);
        return x;
    }
    vec4 second(vec4 x, highp sampler2D s) { return inner(texture(s, x.xy)) + scale; }

    ivec4 sizes(highp sampler2D s, ivec3 size, ivec4 levels, int lod) {
        return ivec4(size.xz, levels.y, lod);
    }
    ivec4 gather(highp sampler2D s, ivec3 size, int channel) { return ivec4(size, channel); }
    ivec4 _kex_image_size(ivec4 size) { return size; }

    uvec4 load(uvec4 image, ivec2 at) { return uvec4(1, image.x, at.y, 0); }
    uvec4 load_r32ui(uvec4 image, ivec2 at) { return uvec4(2, image.x, at.y, 0); }
    uvec4 load_rgba32ui(uvec4 image, uvec4 more, ivec2 at) { return uvec4(3, image.x, at.y, more.x); }
    uvec4 load_1(uvec4 image, uvec4 more, ivec2 at) { return uvec4(4, image.x, at.y, more.x); }
    uvec4 measure(uvec4 image) { return uvec4(_kex_image_size(ivec4(image))); }

    vec4 _kex_image_load_image_2d(uvec4 image, ivec2 at) { return kex_asm_image_rd_float(image, at); }
    void _kex_image_store_image_2d(uvec4 image, ivec2 at, vec4 value) {
        kex_asm_image_wr(image, at, value);
    }

    #define STATE int mode, vec4 position, bool isMultisampled, bool shadesSamples, int id
    #define SAMPLES vec4 a, vec4 b, vec4 c, vec4 d
    vec2 _kex_interpolateAtCentroid_vec2(vec2 value, STATE, int mask, SAMPLES) {
        return value + vec2(mode, mask);
    }
    vec2 atOffset(vec2 value, vec2 offset, STATE, SAMPLES) { return value + 10.0 * offset; }
    vec4 atSample(vec4 value, int number, STATE, SAMPLES) {
        return vec4(value.x + position.y, 100 * number + 10 * mode + id,
                    2 * int(isMultisampled) + int(shadesSamples), a.x + 2.0 * b.x + 4.0 * c.x + 8.0 * d.x);
    })";

// Fixture that makes the linker take its functions from kLibrary. SetUp installs it without extra
// features; a test that depends on a chip feature calls useOwnLibrary again before linking. The
// usual path is parseLegacy or declared for the text, linked for the link and its checks, then run
// or colorOf for the values.
class Link : public testing::Test {
    void SetUp() override { useOwnLibrary(); }

  protected:
    static void useOwnLibrary(std::initializer_list<std::pair<uint32_t, bool>> features = {}) {
        useLibraries("full", features);
        // The callback leaves the source it is handed unused and compiles kLibrary for the
        // requested type, so whichever library the linker asks for, it gets these functions.
        ztSetGLSLCompiler([](uint32_t type, uint32_t, const char*, ztSHADER** shader, char** log) {
            return frontend::legacy::answerCallback(
                [&] { return frontend::legacy::compileLibrary(type, kLibrary); }, shader, log);
        });
    }

    static ztSTATUS link(ztSHADER* shader) {
        // The shader goes into the third slot and the others stay null, so this links a single
        // stage on its own, without a program around it.
        ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {nullptr, nullptr, shader};
        return ztSHADER_LinkBuiltinLibs(slots);
    }

    // Sets the flag that marks a shader as waiting for library functions, for texts that only
    // declare them. linked expects the link to clear it again, and a failed link must leave it
    // set.
    static LegacyShaderPtr declared(const std::string& text) {
        LegacyShaderPtr shader = parseLegacy(text);
        shader->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
        return shader;
    }

    // Takes the shader over, links it in place and returns the same object, so calls can be nested
    // to link twice. The checks are EXPECTs: after a failure the shader is still returned and the
    // test goes on.
    static LegacyShaderPtr linked(LegacyShaderPtr shader) {
        EXPECT_EQ(link(shader.get()), ztSTATUS_OK);
        EXPECT_THAT(checkShader(shader.get()), IsEmpty()) << dumpShader(shader.get());
        EXPECT_FALSE(shader->flags & (ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_CENTROID));
        return shader;
    }
};

// Gives the raw bits of an output, for integer results that must be compared exactly and not as
// floats.
std::vector<uint32_t> wordsIn(const EvalResult& result, const std::string& output) {
    std::vector<uint32_t> words;
    for (const EvalWord& word : result.outputs.at(output)) words.push_back(word.bits);
    return words;
}

// Computes v * scale * scale from first plus texel * scale + scale from second. The result of
// first is kept in t7 while second runs, so the sum is wrong if the copied functions overwrite the
// caller's registers.
const std::string kCallsTwo = kColorHead + R"(
    uniform sampler2D tex
    function first(in t2, out t3) kind(69)
    function second(in t4, in i5.x, out t6) kind(69)
    MOV t2, v
    CALL first
    MOV t7, t3
    MOV t4, v
    GET_SAMPLER_IDX i5.x, tex
    CALL second
    ADD t1, t6, t7)";

// Runs the three steps that print: a link that adds functions, a dynamic patch, and a second link
// that finds nothing left to do. The titles are searched for in the whole captured text, so their
// order is not checked.
TEST_F(Link, ShadersAreShownAfterEachStepWhereDumpsAreWanted) {
    const OptionWord verbose(ztOPTION_DUMP_CODEGEN_VERBOSE, 1), library(ztOPTION_DUMP_LIBRARY, 1);
    hepTestCaptureConsole();
    const LegacyShaderPtr shader = linked(declared(kCallsTwo));
    EXPECT_EQ(ztSHADER_DynamicPatch(shader.get(), nullptr), ztSTATUS_OK);
    // The functions are already in the shader and the flag is cleared, which is what produces the
    // "No Change" title.
    EXPECT_EQ(link(shader.get()), ztSTATUS_OK);
    const std::string text = hepTestTakeConsole();
    for (const char* title :
         {"Library Shader", "Shader after LinkBuiltinLibs ", "after LinkBuiltinLibs: No Change",
          "Before Dynamic Patche (recompile) Shader", "Dynamic Patched (recompiled) Shader"}) {
        EXPECT_THAT(text, testing::HasSubstr(title));
    }
}

TEST_F(Link, FunctionsShareTheirCalleeAndUniformInOneRunAndInTwo) {
    const EvalInput input = {
        .values = {{"v", wordsOf({1, 2, 3, 4})}, {"scale", wordsOf({2, 3, 4, 5})}}};
    // The texel alone, sampled by a shader without library functions, is the base from which the
    // expected color is worked out.
    Vector expected = colorOf(
        parseLegacy(kColorHead + "uniform sampler2D tex\nTEXLD t1, tex, v.xy").get(), input);
    // With scale = i + 2 and v = i + 1, the sum of both functions is scale * (texel + 1 + v *
    // scale). For i = 0 that is 2 * (texel + 1 + 2), or 4 from first and 2 * texel + 2 from
    // second.
    for (uint32_t i = 0; i < 4; ++i) expected[i] = (i + 2) * (expected[i] + 1 + (i + 1) * (i + 2));

    const LegacyShaderPtr once = linked(declared(kCallsTwo));
    EXPECT_THAT(colorOf(once.get(), input), isNear(expected));
    // first, second and one shared inner; a second copy of inner would make it four.
    EXPECT_EQ(once->functionCount, 3u);
    // tex and one shared scale, although inner and second both read scale.
    EXPECT_EQ(once->uniformCount, 2u);
    EXPECT_EQ(runsOnChip(once.get()), "");

    const auto library = frontend::legacy::compileLibrary(ztSHADER_TYPE_LIBRARY, kLibrary);
    const LegacyShaderPtr twice = parseLegacy(kCallsTwo);
    // Links one function at a time with a patch after each, so the second run has to find the
    // inner and scale that the first brought in. The repeated "second" must succeed and add
    // nothing.
    for (const char* name : {"second", "first", "second"}) {
        ASSERT_EQ(ztSHADER_LinkLibFunction(twice.get(), library.get(), name, nullptr), ztSTATUS_OK);
        ASSERT_EQ(ztSHADER_DynamicPatch(twice.get(), nullptr), ztSTATUS_OK);
    }
    EXPECT_THAT(colorOf(twice.get(), input), isNear(expected));
    EXPECT_EQ(twice->functionCount, 3u);
}

TEST_F(Link, WhatTheLibraryLacksFailsAndIsAskedForAgain) {
    // The library has no third at all, while its first takes a value that this declaration leaves
    // out. Both give the same status.
    for (const char* function : {"third(in t2, out t3)", "first(out t3)"}) {
        const auto shader = declared(kColorHead + "function " + function + " kind(69)\nMOV t1, v");
        hepTestCaptureConsole();
        EXPECT_EQ(link(shader.get()), ztSTATUS_LIBRARY_FUNCTION_MISSING);
        // Only the absent name is reported with this message; the mismatch in arguments must not
        // claim that third is missing.
        EXPECT_EQ(
            hepTestTakeConsole().starts_with("Error: Failed to link unsatified function third"),
            function[0] == 't');
        // The flag has to survive the failure, otherwise a later link would take the shader as
        // complete.
        EXPECT_TRUE(shader->flags & ztSHADER_FLAG_NEEDS_BUILTINS);
    }
    // A declaration without a body in the source shader does not count as a function that can be
    // copied.
    const LegacyShaderPtr shader = parseLegacy(kColorHead + "MOV t1, v"),
                          declares =
                              parseLegacy("fragment\nfunction third(in t2, out t3) kind(69)");
    EXPECT_EQ(ztSHADER_LinkLibFunction(shader.get(), declares.get(), "third", nullptr),
              ztSTATUS_LIBRARY_FUNCTION_MISSING);
}

// The index of the second query changes before the call. The last query goes through two functions
// of the application, which take two samplers.
const std::string kQueries = R"(fragment
    uniform sampler2D one
    uniform sampler2D many[3]
    uniform int which
    output int4 direct = t1
    output int4 indexed = t2
    output int4 passed = t3
    output int4 gathered = t4
    function sizes(in i10.x, in i11.x, out i12) kind(70)
    function gather(in i13.x, in i14.x, out i15) kind(72)
    GET_SAMPLER_IDX i10.x, many[2]
    MOV i11.x, 7
    CALL sizes
    MOV i1, i12
    MOV i5.y, which.x
    GET_SAMPLER_IDX i10.x, many[i5.y]
    MOV i11.x, 8
    MOV i5.y, 0
    CALL sizes
    MOV i2, i12
    GET_SAMPLER_IDX i20.x, many[0]
    GET_SAMPLER_IDX i21.x, one
    CALL outer
    function outer(in i20.x, in i21.x) {
        SAMPLER_ASSIGN i22.x, i21.x
        CALL middle
        SAMPLER_ASSIGN i13.x, i20.x
        MOV i14.x, 3
        CALL gather
        MOV i4, i15
        RET
    }
    function middle(in i22.x) {
        SAMPLER_ASSIGN i10.x, i22.x
        MOV i11.x, 9
        CALL sizes
        MOV i3, i12
        RET
    })";

// Also where the front end has declared the arguments for them, and where one of the application's
// has a name like theirs.
TEST_F(Link, QueriesGetTheSizesOfTheirOwnSampler) {
    // Three forms of the text: the linker adds the size and level arguments itself; the
    // declaration of sizes already has them between sampler and lod; and middle has an argument of
    // its own whose variable is called _input_levelBaseSize.
    for (const std::string given : {"", "in i16.xyz, in i17, ", "in i22.x, in i23.xyz"}) {
        std::string text = kQueries;
        if (given.starts_with("in i22")) {
            text.replace(text.find("in i22.x"), 8, given);
            // If the linker took the application's argument for its own because of the name,
            // "passed" would show 55 instead of the sizes of one.
            text.insert(text.find("CALL middle"), "MOV i23.xyz, 55\n");
            text.insert(text.find("function sizes"), "variable int3 _input_levelBaseSize = i23\n");
        } else {
            // For the empty string this inserts nothing and leaves the plain form.
            text.insert(text.find("in i11.x, out i12"), given);
        }
        const LegacyShaderPtr shader = linked(declared(text));
        // Array elements lie four words apart, so many[1] has the size 21, 22, 23 and the level
        // range 0 to 24.
        const EvalResult result =
            run(shader.get(),
                {.values = {{"which", {1}},
                            {"#one$LevelBaseSize", {1, 2, 3, 0}},
                            {"#one$LodMinMax", {0, 4, 0, 0}},
                            {"#many$LevelBaseSize", {11, 12, 13, 0, 21, 22, 23, 0, 31, 32, 33, 0}},
                            {"#many$LodMinMax", {0, 14, 0, 0, 0, 24, 0, 0, 0, 34, 0, 0}}}});
        // many[2] has the size 31, 32, 33 and the upper level 34; sizes returns size.xz, levels.y
        // and the lod, hence 31, 33, 34, 7.
        EXPECT_THAT(wordsIn(result, "direct"), ElementsAre(31, 33, 34, 7));
        // which is 1, so this must be many[1]. i5.y is set to 0 after the index is taken; a linker
        // that read the register again at the call would give 11, 13, 14.
        EXPECT_THAT(wordsIn(result, "indexed"), ElementsAre(21, 23, 24, 8));
        // The sampler one reaches sizes through outer and middle, so the added values must be
        // traced, or handed on, through both.
        EXPECT_THAT(wordsIn(result, "passed"), ElementsAre(1, 3, 4, 9));
        EXPECT_THAT(wordsIn(result, "gathered"), ElementsAre(11, 12, 13, 3));
        // The flag must follow the sampler that arrives at gather through outer, which is an
        // element of many, and must not spread to one.
        EXPECT_TRUE(uniformNamed(shader.get(), "many")->flags & ztUNIFORM_FLAG_GATHERED);
        EXPECT_FALSE(uniformNamed(shader.get(), "one")->flags & ztUNIFORM_FLAG_GATHERED);
    }
}

// Where an index counts whole structures, a front end compares it with the place of each sampler.
TEST_F(Link, ASelectedSamplerHasTheSizesOfTheOneThatWasSelected) {
    // Each CMP pair picks a sampler by b22: the first chooses between one and two, the second
    // replaces that by three where which is 2. b22 is reused between the pairs and cleared before
    // the call, so the sizes must be chosen with the values b22 had at each selection.
    const LegacyShaderPtr shader = linked(declared(R"(fragment
        uniform sampler2D one
        uniform sampler2D two
        uniform sampler2D three
        uniform int which
        output int4 sizes1 = t1
        function sizes(in i10.x, in i11.x, out i12) kind(70)
        GET_SAMPLER_IDX i20.x, one
        GET_SAMPLER_IDX i21.x, two
        SET.EQ b22.x, which.x, 1
        CMP.Z i23.x, b22.x, i20.x
        CMP.NZ i23.x, b22.x, i21.x
        GET_SAMPLER_IDX i24.x, three
        SET.EQ b22.x, which.x, 2
        CMP.Z i25.x, b22.x, i23.x
        CMP.NZ i25.x, b22.x, i24.x
        SAMPLER_ASSIGN i10.x, i25.x
        MOV b22.x, false
        MOV i11.x, 7
        CALL sizes
        MOV i1, i12)"));
    for (const uint32_t which : {0, 1, 2}) {
        const EvalResult result =
            run(shader.get(), {.values = {{"which", {which}},
                                          {"#one$LevelBaseSize", {1, 2, 3}},
                                          {"#one$LodMinMax", {0, 4, 0, 0}},
                                          {"#two$LevelBaseSize", {11, 12, 13}},
                                          {"#two$LodMinMax", {0, 14, 0, 0}},
                                          {"#three$LevelBaseSize", {21, 22, 23}},
                                          {"#three$LodMinMax", {0, 24, 0, 0}}}});
        // The three samplers differ by 10 in each number, so which = 2 gives 21, 23, 24 and the
        // lod 7.
        EXPECT_THAT(wordsIn(result, "sizes1"),
                    ElementsAre(1 + 10 * which, 3 + 10 * which, 4 + 10 * which, 7));
    }
    EXPECT_EQ(runsOnChip(shader.get()), "");
}

// The size is asked for first, so that it is the first child of the wide image.
LegacyShaderPtr withImages(bool hasExtraLayer = true, const std::string& more = "") {
    // Three images of different formats go through the same declared load, the wide one by way of
    // own. The addresses are also written out, because the test compares them with what load
    // received instead of assuming values.
    std::string text = R"(fragment flags(64)
        uniform uimage2D plain
        uniform uimage2D single
        uniform uimage2D wide[2]
        output int4 size = t1
        output uint4 texels[3] = t2
        output uint4 addresses = t5
        function _kex_image_size(in u10, out i11) kind(78)
        function load(in u12, in i13.xy, out u14) kind(79)
        MOV u10, wide[1]
        CALL _kex_image_size
        MOV i1, i11
        MOV u12, plain
        MOV i13.xy, 5
        CALL load
        MOV u2, u14
        MOV u12, single
        MOV i13.xy, 6
        CALL load
        MOV u3, u14
        MOV u20, wide[1]
        CALL own
        MOV u5.x, plain.x
        MOV u5.y, single.x
        MOV u5.z, wide[1].x
        function own(in u20) {
            MOV u12, u20
            MOV i13.xy, 7
            CALL load
            MOV u4, u14
            RET
        })";
    // The extra instructions go before the first write to u5, in the main code, where they can
    // call own a second time.
    text.insert(text.find("MOV u5.x"), more);
    LegacyShaderPtr shader = parseLegacy(text);
    // Formats are assigned by position, so this list must keep the order in which the uniforms are
    // declared: plain, single, wide.
    for (uint32_t i = 0;
         const uint16_t format : {ztIMAGE_RGBA16UI, ztIMAGE_R32UI, ztIMAGE_RGBA32UI})
        shader->uniforms[i++]->imageTexelFormat = format;
    const int32_t length = 2;
    ztUNIFORM* child;
    // Both children hang on uniform 2, which is wide, and have two elements as it has. Moving the
    // declarations of the images would attach them to another parent.
    for (const char* name : {"#sh_imageSize$wide", "extra"}) {
        const bool isLayer = name[0] != '#';
        EXPECT_EQ(ztSHADER_AddUniformEx1(shader.get(), name, ztTYPE_INT_X4, ztPRECISION_HIGH, -1,
                                         -1, -1, 1, &length,
                                         isLayer ? ztUNIFORM_NORMAL : ztUNIFORM_LEVEL_BASE_SIZE, 0,
                                         2, -1, 0, nullptr, &child),
                  ztSTATUS_OK);
        // Without this kind, "extra" is an ordinary child and cannot serve as the second image
        // argument of a variant.
        if (isLayer && hasExtraLayer) sl::setKind(child, ztUNIFORM_KIND_EXTRA_LAYER);
    }
    return shader;
}

TEST_F(Link, EachImageGetsTheVariantOfItsFormat) {
    for (const bool hasInstructions : {false, true}) {
        useOwnLibrary({{TZC_HW_IMAGE_ALL_STAGES, hasInstructions}});
        const EvalResult result = run(linked(withImages()).get(),
                                      {.values = {{"#sh_imageSize$wide", {1, 1, 1, 1, 2, 3, 4, 5}},
                                                  {"extra", {98, 0, 0, 0, 99, 0, 0, 0}}}});
        const std::vector<uint32_t> at = wordsIn(result, "addresses");
        EXPECT_THAT(wordsIn(result, "size"), ElementsAre(2, 3, 4, 5));
        // With the instructions, plain and single both use load (1) and wide uses load_1 (4).
        // Without them, single needs load_r32ui (2) and wide load_rgba32ui (3). The 99 is the
        // first word of extra[1], which shows that the added argument follows the index of
        // wide[1].
        EXPECT_THAT(wordsIn(result, "texels"),
                    ElementsAre(1, at[0], 5, 0, hasInstructions ? 1 : 2, at[1], 6, 0,
                                hasInstructions ? 4 : 3, at[2], 7, 99));
    }

    LegacyProgram program({kVertexShader});
    program.add(withImages(false));
    // The same program is linked twice, since a failed link must not leave something behind that
    // lets the next one pass.
    for (int twice = 0; twice < 2; ++twice)
        EXPECT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER)), ztSTATUS_LIBRARY_FUNCTION_MISSING);

    // One function cannot load from images of two formats.
    LegacyProgram mixed({kVertexShader});
    // own already receives wide[1]; this call hands it plain, which has another format, so no
    // single variant of load fits inside it.
    mixed.add(withImages(true, "MOV u20, plain\nCALL own\n"));
    EXPECT_EQ(mixed.link(useLevel(ztNURCG_FULL_LINKER)), ztSTATUS_UNIFORM_MISMATCH);
}

// The place of a texel may be what a function gives, and so may what is added to the texel.
TEST_F(Link, OtherCallsMayLieAroundThatOfAnImage) {
    useOwnLibrary({{TZC_HW_IMAGE_ALL_STAGES, false}});
    // next is called both between the arguments of the second load and between that load and the
    // use of its result. i31 is therefore written twice, with 7 for the place and 9 for the sum,
    // and neither may be taken for the other.
    const std::string text = R"(fragment flags(64)
        uniform uimage2D single
        output uint4 texels[2] = t1
        function load(in u12, in i13.xy, out u14) kind(79)
        function next(in i30.xy, out i31.xy) {
            ADD i31.xy, i30, 1
            RET
        }
        MOV u12, single
        MOV i13.xy, 5
        CALL load
        MOV u1, u14
        MOV u12, single
        MOV i30.xy, 6
        CALL next
        MOV i13.x, i31.x
        MOV i13.y, i31.y
        CALL load
        MOV i30.xy, 8
        CALL next
        ADD u2, u14, u31.xxxx)";
    LegacyShaderPtr shader = parseLegacy(text);
    shader->uniforms[0]->imageTexelFormat = ztIMAGE_R32UI;
    const EvalResult result = run(linked(std::move(shader)).get(), {.values = {{"single", {70}}}});
    const std::vector<uint32_t> texels = wordsIn(result, "texels");
    // The first texel is load_r32ui at 5. The second is (2, address, 7, 0) with 9 added to each
    // component, which gives 11, address + 9, 16 and 9.
    EXPECT_THAT(texels, ElementsAre(2, texels[1], 5, 0, 11, texels[1] + 9, 16, 9));
}

TEST_F(Link, ThePlaceInAnImageMayBeComputedWhereItIsPassed) {
    useOwnLibrary({{TZC_HW_IMAGE_ALL_STAGES, false}});
    // All three leave 6 in i13.y, but in several writes: an addition in place, components set one
    // by one, and a conditional pair in which i9.x = 0 lets only the CMP.Z take effect. Using just
    // one of the writes would give 5 or 7 in some case.
    for (const char* place : {
             "MOV i13.xy, 5\nADD i13.y, i13.y, 1",
             "MOV i13.y, 5\nMOV i13.x, 9\nADD i13.y, i13.y, 1",
             "MOV i13.xy, 5\nCMP.Z i13.y, i9.x, 6\nCMP.NZ i13.y, i9.x, 7",
         }) {
        LegacyShaderPtr shader = parseLegacy(std::string(R"(fragment flags(64)
            uniform uimage2D single
            output uint4 texel = t1
            function load(in u12, in i13.xy, out u14) kind(79)
            MOV u12, single
            MOV i9.x, 0
            )") + place + "\nCALL load\nMOV u1, u14");
        shader->uniforms[0]->imageTexelFormat = ztIMAGE_R32UI;
        const EvalResult result =
            run(linked(std::move(shader)).get(), {.values = {{"single", {70}}}});
        // Word 2 is at.y as the library function received it.
        EXPECT_EQ(wordsIn(result, "texel")[2], 6u) << place;
    }
}

// All calls share one variant, so it can ask for the size of one image alone.
TEST_F(Link, AVariantMayAskForTheSizeOfItsOnlyImage) {
    // measure asks for the image size inside the library, where the image is only a parameter. The
    // linker can supply the size because both calls pass the same image.
    const std::string text = R"(fragment flags(64)
        uniform uimage2D one
        uniform uimage2D two
        uniform uimage2D many[2]
        output uint4 sizes[2] = t1
        function measure(in u10, out u11) kind(79)
        MOV u10, one
        CALL measure
        MOV u1, u11
        MOV u10, one
        CALL measure
        MOV u2, u11)";
    const EvalResult result =
        run(linked(parseLegacy(text)).get(), {.values = {{"#sh_imageSize$one", {2, 3, 4, 5}}}});
    EXPECT_THAT(wordsIn(result, "sizes"), ElementsAre(2, 3, 4, 5, 2, 3, 4, 5));

    // Here the second image comes in through a function of the application: measure has a single
    // call, but own is called with one and with two.
    const std::string own =
        "MOV u12, one\nCALL own\nMOV u12, two\nCALL own\n"
        "function own(in u12) {\nMOV u10, u12\nCALL measure\nRET\n}";
    // Another image, an element of an array and an image passed on by own each break the rule of
    // one known image, and must end in a status instead of the wrong size.
    for (const std::string& more : {std::string("MOV u10, two\nCALL measure"),
                                    std::string("MOV u10, many[1]\nCALL measure"), own}) {
        LegacyProgram program({kVertexShader});
        program.add(parseLegacy(text + "\n" + more));
        EXPECT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER)), ztSTATUS_UNIFORM_MISMATCH) << more;
    }
}

// Declares only the value and the sample number; the mode, position, flags, id and sample places
// have to be added by the linker.
const std::string kInterpolates = kColorHead + R"(
    function atSample(in t2, in i3.x, out t4) kind(83)
    MOV t2, v
    MOV i3.x, 3
    CALL atSample
    MOV t1, t4)";

TEST_F(Link, InterpolationIsToldWhereTheSamplesLie) {
    // Only the first number of each sample place is read, weighted 1, 2, 4 and 8. The places begin
    // with 1, 0, 1 and 1, which makes 13 and would change if they were swapped.
    const EvalInput input = {.values = {{"v", wordsOf({0.5f})},
                                        {"gl_Position", wordsOf({0, 20})},
                                        {"gl_SampleID", {2}},
                                        {"#EnableMultiSampleBuffer", {1}},
                                        {"#SampleLocation", evalFloats({1, 0, 0, 0, 0, 0, 0, 0, 1,
                                                                        0, 0, 0, 1, 0, 0, 0})}}};
    // The number is 100 * 3 + 10 * mode + id with id 2, so the expected modes are 0 for centroid,
    // 1 for sample and 2 for neither flag.
    const std::pair<uint32_t, float> kModes[] = {
        {ztATTRIBUTE_FLAG_CENTROID, 302}, {ztATTRIBUTE_FLAG_SAMPLE, 312}, {0, 322}};
    for (const auto& [flag, numbers] : kModes)
        for (const bool readsId : {false, true}) {
            // Declaring gl_SampleID must turn on shadesSamples, which adds 1 to the third
            // component. The id itself is expected to be 2 even where the shader does not declare
            // it, so the linker has to add that input.
            LegacyShaderPtr shader =
                declared(kInterpolates + (readsId ? "\nattribute int gl_SampleID" : ""));
            shader->attributes[0]->flags |= flag;
            EXPECT_THAT(colorOf(linked(std::move(shader)).get(), input),
                        isNear({20.5f, numbers, 2.0f + readsId, 13}));
        }
}

// at and plain differ in the flag bit 0x40000, and only at is expected to go through the centroid
// function. It is read with a variable index, with a constant one and as both arguments of
// atOffset.
LegacyShaderPtr withCentroids() {
    return parseLegacy(R"(fragment flags(0x200)
        attribute float2 at[2] flags(0x44000)
        attribute float2 plain flags(0x4000)
        uniform int which
        output float4 color = t1
        output float2 moved = t5
        function atOffset(in t10.xy, in t11.xy, out t12.xy) kind(84)
        MOV i2.x, which.x
        MOV t1.xy, at[i2.x]
        MOV t1.z, at[0].y
        MOV t1.w, plain.y
        MOV t10.xy, at[1]
        MOV t11.xy, at[0]
        CALL atOffset
        MOV t5.xy, t12)");
}

TEST_F(Link, CentroidsAreEvaluatedFirst) {
    const EvalInput input = {.values = {{"at", evalFloats({1, 2, 0, 0, 3, 4})},
                                        {"plain", wordsOf({5, 6})},
                                        {"which", {1}},
                                        {"gl_SampleMaskIn", {10}}}};
    const EvalResult result = run(linked(withCentroids()).get(), input);
    // The library function adds the mode, 2, and the mask, 10. at[1] = (3, 4) becomes (5, 14) and
    // at[0].y = 2 becomes 12, while plain.y stays 6.
    EXPECT_THAT(vectorOf(result), isNear({5, 14, 12, 6}));
    // Of the arguments only the value to interpolate is as the chip delivers it.
    EXPECT_THAT(vectorOf(result, "moved"), isNear({33, 124, NAN, NAN}));
}

// The outputs are declared out of order, so the target must come from the location and not from
// the position in the list. The RET in the middle gives the shader two ways out, and the colors
// must be stored on both.
const std::string kReadsTarget = R"(fragment
    attribute float4 v
    attribute float4 gl_LastFragData[2]
    uniform float4 way
    output float4 second = t2 location(1)
    output float4 color = t1 location(0)
    output float4 third = t3 location(2)
    MOV t3, 9.0
    MOV t2, v
    ADD t1, v, gl_LastFragData[1]
    JMP.GE on, way.x, 0.0
    RET
  on:
    MOV t2, gl_LastFragData[0])";

TEST_F(Link, TheLastColorsAreLoadedFromTheTargetsAndTheNewOnesStored) {
    // Without the feature the shader keeps reading gl_LastFragData itself: it is marked as doing
    // so and no library function is added.
    const LegacyShaderPtr direct = linked(parseLegacy(kReadsTarget));
    EXPECT_TRUE(direct->usesLastFragData);
    EXPECT_EQ(direct->functionCount, 0u);

    useOwnLibrary({{TZC_HW_LAST_FRAG_DATA, true}});
    // The second link must leave the shader as it is; repeated loads or stores would show in the
    // code or the results.
    const LegacyShaderPtr shader = linked(linked(parseLegacy(kReadsTarget)));
    // The position (1.5, 2.5) is texel 1 of row 2. With four texels in a row and four words in a
    // texel, its first word is 4 * 9 = 36 of the 64.
    constexpr uint32_t kTexel = 4 * (2 * 4 + 1);
    for (const float way : {-1, 1}) {
        EvalInput input = {.values = {{"v", wordsOf({1, 1, 1, 1})},
                                      {"way", wordsOf({way})},
                                      {"gl_Position", wordsOf({1.5f, 2.5f})}}};
        const auto nameOf = [](uint32_t target) {
            return "#sh_rtImage[" + std::to_string(target) + "]";
        };
        for (uint32_t target = 0; target < 3; ++target) {
            input.memory[nameOf(target)].resize(64);
            // The targets start with 10, 20 and 30, so a value read from the wrong one is
            // recognized.
            input.memory[nameOf(target)][kTexel] = std::bit_cast<uint32_t>(10.0f * (target + 1));
        }
        const EvalResult result = run(shader.get(), input);
        // Target 0 gets 1 + 20 from target 1. Target 1 gets v = 1 on the early return and
        // otherwise the old 10 of target 0, not the new 21, so the loads have to come before the
        // stores.
        for (uint32_t target = 0; const float stored : {21.0f, way < 0 ? 1.0f : 10.0f, 9.0f})
            EXPECT_EQ(result.memory.at(nameOf(target++))[kTexel].asFloat(), stored);
    }
}

TEST_F(Link, EveryFailedAllocationIsAStatus) {
    // The feature is switched on so that kReadsTarget takes the path with image loads and stores,
    // whose allocations are then covered too.
    useOwnLibrary({{TZC_HW_LAST_FRAG_DATA, true}});
    for (const std::string& text : {kCallsTwo, kQueries, kInterpolates, kReadsTarget})
        failsCleanly([&] { return declared(text); }, link);
    failsCleanly([] { return withImages(); }, link);
    failsCleanly(withCentroids, link);
}

}  // namespace
