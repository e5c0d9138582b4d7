// Converted textures and render targets, and comparisons in code. A patched load is held against
// the plain load of what is stored, decoded here.
#include "bed/half.h"
#include "patching.h"

using namespace patching;
using namespace tzc;
using testing::HasSubstr;

namespace {

using Swizzle = std::array<uint32_t, 4>;
// The identity. In these tests 0 to 3 choose a channel of the converted texel, 4 gives 0 and 5
// gives 1, so {2, 5, 0, 4} turns (r, g, b, a) into (b, 1, r, 0).
constexpr Swizzle kSame = {0, 1, 2, 3};
constexpr const char* kHalves = "B16G16R16F_2_A8R8G8B8";

// SetUp runs before each test, so one that calls useLibraries with another chip does not affect
// the next.
class Conversion : public testing::Test {
    void SetUp() override { useLibraries(); }
};

// The format and the swizzle are captured by value, and the sampler is looked up in the shader
// that is being patched, so one result can serve several shaders. The default element is 1 because
// the loads below read tex[1].
Directives converting(ztFORMAT_INFO format, Swizzle swizzle = kSame, uint32_t element = 1) {
    return [=](ztSHADER* shader, List list) {
        return convertInput(uniformNamed(shader, "tex"), element, format, swizzle, list);
    };
}

// One way to load from a texture, kept as text so that it can be parsed plain, patched, or
// rewritten by string replacement. The code must spell the sampler as tex[1], have a gather on its
// first line and leave its result in t1, since the tests rely on that.
struct Load {
    const char* sampler;
    std::string code;  // of tex[1] into t1

    std::string text(const std::string& more = "") const {
        return kColorHead + "uniform " + sampler + " tex[2]\n" + more +
               "\nABS t6, v\nF2I i5, t6\n" + code;
    }
    bool fetches() const { return code.find("TEXLD_U") != code.npos; }
    bool gathers() const { return code.starts_with("TEXGATHER"); }
};
// The instructions ahead of a load give its bias, level, gradients, sample or gathered channel and
// belong to it. The load has to stay the last instruction, as ALoadKeepsItsPlaceInTheSource finds
// it there.
const Load kLoads[] = {
    {"sampler2D", "TEXLD t1, tex[1], v.xy"},
    {"sampler2D", "TEXLDP t1, tex[1], v.xyw"},
    {"sampler3D", "TEXBIAS tex[1], v.w\nTEXLD t1, tex[1], v.xyz"},
    {"samplerCubic", "TEXLOD tex[1], 2.0\nTEXLD t1, tex[1], v.xyz"},
    {"sampler2DArray", "TEXGRAD v.zw, v.yx\nTEXLD t1, tex[1], v.xyz"},
    {"sampler2D", "TEXGRAD v.zw, v.yx\nTEXLDP t1, tex[1], v.xyw"},
    {"sampler2D", "TEXLOD tex[1], i5.w\nTEXLD_U t1, tex[1], i5.xy"},
    {"sampler2DMS", "TEXFETCH_MS tex[1], i5.z\nTEXLD t1, tex[1], i5.xy"},
    {"sampler2D", "TEXGATHER int(0)\nTEXLD t1, tex[1], v.xy"},
};
// The w of 2.1 is the divisor of the projected loads, and also a bias, a gradient and, through i5,
// a level.
const EvalInput kInput = {.values = {{"v", wordsOf({1.3f, 0.7f, 1.2f, 2.1f})}}};

// Undoes the division of a stored byte by 255. Adding 0.5 rounds to the nearest, so 193 / 255
// gives 193 even if the float lies slightly below it. The value must not be negative, as the cast
// to unsigned could then be undefined.
uint32_t byteOf(float stored) {
    return static_cast<uint32_t>(stored * 255 + 0.5f);
}

TEST_F(Conversion, EveryKindOfLoadIsConvertedAndSwizzled) {
    for (const Load& load : kLoads) {
        SCOPED_TRACE(load.code);
        const Vector stored = colorOf(parseLegacy(load.text()).get(), kInput);
        const auto expect = [&](ztFORMAT_INFO format, Swizzle swizzle, Vector texel) {
            const auto shader = patched(load.text(), converting(format, swizzle));
            EXPECT_THAT(colorOf(shader.get(), kInput), isNear(texel));
            EXPECT_EQ(runsOnChip(shader.get(), kInput, load.fetches()), "");
        };
        if (!load.gathers()) {
            expect({"R8"}, kSame, {stored[0], 0, 0, 1});
            // The swizzle works on the converted texel and not on the stored one. R32F makes that
            // (r, 0, 0, 1), so selector 3 reads 1 and selector 0 reads r.
            expect({"R32F"}, {3, 0, 4, 0}, {1, stored[0], 0, stored[0]});
            expect({}, {2, 5, 0, 4}, {stored[2], 1, stored[0], 0});
            continue;
        }
        expect({"R8"}, kSame, stored);
        // The gather asks for channel 0, so just the first selector counts, and it decides for all
        // four texels. Selector 3 is the alpha that R8 fills with 1, hence four ones.
        expect({"R8"}, {3, 0, 0, 0}, {1, 1, 1, 1});
        expect({}, {4, 0, 0, 0}, {});
        expect({}, {5, 0, 0, 0}, {1, 1, 1, 1});
        std::string blue = load.text();
        blue.replace(blue.find("int(0)"), 6, "int(2)");
        const Vector channel = colorOf(parseLegacy(blue).get(), kInput);
        expect({}, {2, 0, 0, 0}, channel);
        // An older front end counts them in floats.
        blue.replace(blue.find("int(2)"), 6, "2.0");
        // Here the shader asks for channel 2 and the third selector is 2, so the result stays the
        // same. The selectors of 3 around it would fetch alpha if the channel were misread.
        EXPECT_EQ(colorOf(patched(blue, converting({}, {3, 3, 2, 3})).get(), kInput), channel);
    }
}

// A comparison returns a verdict, which neither the format nor the swizzle may alter. The
// reference enters through v.w in the three loads; in the TEXLDP the z of 1.2 is the divisor.
TEST_F(Conversion, TheResultOfAComparisonIsNoTexel) {
    for (const char* code : {"TEXLDPCF t1, tex[1], v.xyw", "TEXLDP t1, tex[1], v.xywz",
                             "TEXGATHER int(0), v.w\nTEXLDPCF t1, tex[1], v.xy"}) {
        const std::string text = Load{"sampler2DShadow", code}.text();
        const auto shader = patched(text, converting({"R32F"}));
        // That of a gather is a result for each texel.
        if (text.find("TEXGATHER") != text.npos) {
            EXPECT_EQ(dumpCode(patched(text, converting({}, {3, 2, 1, 0})).get()),
                      dumpCode(parseLegacy(text).get()));
        }
        for (float reference = 0; reference < 1; reference += 0.125f) {
            const EvalInput input = {.values = {{"v", wordsOf({1.3f, 0.7f, 1.2f, reference})}}};
            EXPECT_EQ(colorOf(shader.get(), input), colorOf(parseLegacy(text).get(), input))
                << code;
        }
    }
}

// t1 starts as v, and three loads each overwrite one channel. The swizzle gives 1 for y, z and w,
// so a load from tex[0] or other that was converted by mistake would show as a 1 in z or w.
TEST_F(Conversion, OtherLoadsAndOtherChannelsStay) {
    const std::string text = kColorHead + R"(
        uniform sampler2D other
        uniform sampler2D tex[2]
        MOV t1, v
        TEXLD t1.y, tex[1], v.xy
        TEXLD t1.z, tex[0], v.xy
        TEXLD t1.w, other, v.xy)";
    Vector expected = colorOf(parseLegacy(text).get(), kInput);
    expected[1] = 1;
    EXPECT_THAT(colorOf(patched(text, converting({}, {0, 5, 5, 5})).get(), kInput),
                isNear(expected));
}

// The stub reads the temps of the function around the load, and an index register.
TEST_F(Conversion, ALoadInAFunctionWithAnIndexedCoordinate) {
    // With which = 1 the function runs with index 1 and then with 0. After R8 both factors of the
    // MUL are (r, 0, 0, 1), so a product has alpha 1 and the sum of the two calls has alpha 2,
    // while red equals that of the plain shader.
    const std::string text = kColorHead + R"(
        uniform sampler2D tex[2]
        uniform float4 places[2]
        uniform int which
        variable float4 results[2] = t10
        MOV i3.x, which.x
        CALL read
        MOV t5, t4
        SUB i3.x, 1, which.x
        CALL read
        ADD t1, t5, t4
        RET
        function read(in i3.x, out t4) {
            TEXLD t10[i3.x], tex[1], places[i3.x].xy
            TEXLD t6, tex[1], places[i3.x].zw
            MUL t4, t6, t10[i3.x]
            RET
        })";
    const EvalInput input = {.values = {{"which", {1}}}};
    const auto shader = patched(text, converting({"R8"}));
    EXPECT_THAT(colorOf(shader.get(), input),
                isNear({colorOf(parseLegacy(text).get(), input)[0], 0, 0, 2}));
    EXPECT_EQ(runsOnChip(shader.get(), input), "");
}

TEST_F(Conversion, ALoadKeepsItsPlaceInTheSource) {
    for (const Load& load : kLoads) {
        const LegacyShaderPtr shader = parseLegacy(load.text());
        const size_t index = codeOf(shader.get()).size() - 1;
        // A marker set by hand before patching. The call that replaces the load has to stand at
        // the same index and carry the marker on.
        const uint32_t place = shader->code[index].srcLoc = 7 << 16 | 3;
        ASSERT_EQ(applyTo(shader.get(), converting({"R8"}, {3, 0, 0, 0})), ztSTATUS_OK);
        EXPECT_EQ(shader->code[index].opcode, ztSL_CALL) << load.code;
        EXPECT_EQ(shader->code[index].srcLoc, place) << load.code;
    }
}

TEST_F(Conversion, ASaturatedLoadStaysInItsRange) {
    const std::string text = kColorHead + R"(
        output float4 wide = t2 location(1)
        uniform sampler2D tex[2]
        TEXLD.SAT t1, tex[1], v.xy
        TEXLD t2, tex[1], v.xy)";
    const auto shader = patched(text, converting({.name = kHalves, .layers = 2}));
    const EvalResult result = run(shader.get(), kInput);
    const Vector wide = vectorOf(result, "wide");
    Vector expected;
    std::ranges::transform(wide, expected.begin(),
                           [](float value) { return std::clamp(value, 0.0f, 1.0f); });
    // Halves can lie outside 0 to 1, unlike the stored bytes, so the saturation has to act on the
    // joined value. This check makes sure that the texel does lie outside, as the next comparison
    // would otherwise prove nothing.
    EXPECT_NE(wide, expected);
    EXPECT_EQ(vectorOf(result), expected);
    EXPECT_EQ(runsOnChip(shader.get(), kInput), "");
}

// What the function has for other loads stays in the code then, and the legacy generator has no
// instruction for a fetch.
TEST_F(Conversion, ALoadIsConvertedWhereLittleIsOptimised) {
    const std::string text = kColorHead + "uniform sampler2D tex[2]\nTEXLD t1, tex[1], v.xy";
    // Parses and patches anew on each call, so a link at one level cannot see what another did to
    // the shaders.
    const auto build = [&](LegacyProgram& program) {
        program.add(parseLegacy(kVertexShader));
        program.add(patched(text, converting({"R8"})));
    };
    for (const uint32_t level : kLevels) {
        EXPECT_EQ(
            legacyLinksRight(
                build,
                {.chip = "", .level = level, .withoutFlags = ztLINK_OPTIMIZE, .input = kInput}),
            "");
    }
}

TEST_F(Conversion, TwoRunsShareTheFunction) {
    const std::string text = kColorHead + R"(uniform sampler2D tex[2]
        TEXLD t2, tex[0], v.xy
        TEXLD t3, tex[1], v.xy
        ADD t1, t2, t3)";
    const auto shader = patched(text, converting({"R8"}, kSame, 0));
    // Counted after the first run. The second may add one function for its own load, but a second
    // copy of the library's conversion function would raise the count further. Each converted load
    // has alpha 1, hence the 2 in the sum.
    const uint32_t functions = shader->functionCount;
    ASSERT_EQ(applyTo(shader.get(), converting({"R8"})), ztSTATUS_OK);
    EXPECT_EQ(shader->functionCount, functions + 1);
    EXPECT_THAT(colorOf(shader.get(), kInput),
                isNear({colorOf(parseLegacy(text).get(), kInput)[0], 0, 0, 2}));
}

TEST_F(Conversion, HalvesComeFromTwoLayers) {
    for (const Load& load : kLoads) {
        SCOPED_TRACE(load.code);
        const LegacyShaderPtr shader = parseLegacy(load.text());
        DirectiveList list;
        // The list is made here and not by patched because it is needed afterwards: patching
        // leaves the sampler that it added for the second layer in the payload.
        ASSERT_EQ(converting({.name = kHalves, .layers = 2})(shader.get(), &list.head),
                  ztSTATUS_OK);
        ASSERT_EQ(ztSHADER_DynamicPatch(shader.get(), list.head), ztSTATUS_OK);
        const ztUNIFORM* layer = list.head->inputConversion->layerSamplers[1];
        EXPECT_THAT(layer->name, testing::StartsWith("#sh_multiLayerTex_tex_layer2_"));

        const std::string name = std::string("\"") + layer->name + "\"";
        Load second = load;
        // Each replacement removes one tex[1] and the new name contains none, so the loop ends.
        // The layer is then loaded with the same modifiers and coordinate.
        for (size_t at; (at = second.code.find("tex[1]")) != name.npos;)
            second.code.replace(at, 6, name);
        const Vector high = colorOf(parseLegacy(load.text()).get(), kInput);
        const Vector low = colorOf(
            parseLegacy(second.text(std::string("uniform ") + load.sampler + " " + name)).get(),
            kInput);
        Vector expected;
        // The texture holds the high byte of a half and the layer the low one: 0x3c and 0x00 make
        // 0x3c00, which is 1.0.
        for (uint32_t i = 0; i < 4; ++i)
            expected[i] = halfToFloat(byteOf(high[i]) << 8 | byteOf(low[i]));
        // The converted texel has no stored alpha and gets 1. The fourth value of a gather is
        // another texel instead.
        if (!load.gathers()) expected[3] = 1;
        EXPECT_THAT(colorOf(shader.get(), kInput), isNear(expected, 0));
        EXPECT_EQ(runsOnChip(shader.get(), kInput, load.fetches()), "");

        // The payload still names the layer of the first shader.
        const LegacyShaderPtr next = parseLegacy(load.text());
        ASSERT_EQ(ztSHADER_DynamicPatch(next.get(), list.head), ztSTATUS_OK);
        EXPECT_EQ(list.head->inputConversion->layerSamplers[1],
                  uniformNamed(next.get(), "#sh_multi"));
    }
}

TEST_F(Conversion, TheStencilIsTheLowestByte) {
    const std::string head = "fragment\nattribute float4 v\nuniform usampler2D tex[2]\n";
    const Vector stored = colorOf(
        parseLegacy(head + "output float4 color = t1\nTEXLD t1, tex[1], v.xy").get(), kInput);
    // The stencil is channel 0 of the converted texel, which {3, 1, 0, 5} moves to blue; the rest
    // are filled-in zeros and ones. It is the stored blue because a word is packed as alpha, red,
    // green, blue from the top.
    const auto shader =
        patched(head + "output float4 color = t1\nTEXLD u2, tex[1], v.xy\nI2F t1, u2",
                converting({"D24S8", 601, 0, ztFORMAT_COMPONENT_UINT}, {3, 1, 0, 5}));
    EXPECT_THAT(colorOf(shader.get(), kInput), isNear({1, 0, 1.0f * byteOf(stored[2]), 1}));
    EXPECT_EQ(runsOnChip(shader.get(), kInput), "");
}

// The I2F after the load shows whether the constants are integers: an integer 1 becomes 1.0, while
// the bits of a float 1.0 would become 1065353216.
TEST_F(Conversion, IntegersAreSwizzledAsIntegers) {
    for (const auto& [letter, type] :
         {std::pair('i', ztFORMAT_COMPONENT_INT), {'u', ztFORMAT_COMPONENT_UINT}}) {
        const std::string text = std::string("fragment\nattribute float4 v\nuniform ") + letter +
                                 "sampler2D tex[2]\noutput float4 color = t1\nTEXLD " + letter +
                                 "2, tex[1], v.xy\nI2F t1, " + letter + "2";
        const Vector stored = colorOf(parseLegacy(text).get(), kInput);
        const auto shader = patched(text, converting({.componentType = type}, {2, 5, 0, 4}));
        EXPECT_THAT(colorOf(shader.get(), kInput), isNear({stored[2], 1, stored[0], 0}));
        EXPECT_EQ(runsOnChip(shader.get(), kInput), "");
    }
}

TEST_F(Conversion, AFormatWithoutAFunctionFailsAndChangesNoLoad) {
    const LegacyShaderPtr shader = parseLegacy(kLoads[0].text());
    // Dumped before the first attempt, since the same shader goes through three patches and none
    // may leave a half-made change behind.
    const std::string before = dumpCode(shader.get());
    hepTestCaptureConsole();
    EXPECT_EQ(applyTo(shader.get(), converting({"S8D32F", 606})),
              ztSTATUS_LIBRARY_FUNCTION_MISSING);
    EXPECT_THAT(hepTestTakeConsole(),
                HasSubstr("Failed to link unsatified function _txcvt_S8D32F to"));
    EXPECT_EQ(applyTo(shader.get(), converting({"ASTC", 1207})), ztSTATUS_OK);
    const auto output = [](ztSHADER*, List list) {
        const ztFORMAT_INFO format = {"A1"};
        return ztCreateOutputConversionDirective(0, &format, 1, false, list);
    };
    EXPECT_EQ(applyTo(shader.get(), output), ztSTATUS_FORMAT_NOT_CONVERTED);
    EXPECT_EQ(dumpCode(shader.get()), before);
    // R8 has a function, but not one for two layers, so the number of layers takes part in the
    // choice.
    EXPECT_EQ(applyTo(shader.get(), converting({.name = "R8", .layers = 2})),
              ztSTATUS_LIBRARY_FUNCTION_MISSING);
}

TEST_F(Conversion, ColorsAreSplitIntoTheBytesOfHalves) {
    const ztFORMAT_INFO format = {.name = kHalves, .layers = 2};
    // The values cover the edges of a half: 1e-5 is below its smallest normal value of about
    // 6.1e-5, 65504 is its largest finite one, and 1e9 and -7e4 are out of its range.
    const Vector kColors[] = {
        {0, 1, -2.5f}, {1e-5f, 0.1f, 200.03f}, {3e-4f, -255.9f, 1.99999f}, {1e9f, -7e4f, 65504}};
    for (const std::string& text :
         shapesOfMain("fragment\nattribute float4 v\noutput float4 color = t1 location(1)\n"
                      "output float4 other = t9 location(0)\nMOV t9, v.zxyw")) {
        const LegacyShaderPtr shader = parseLegacy(text);
        DirectiveList list;
        for (const uint32_t location : {0, 1})
            ASSERT_EQ(ztCreateOutputConversionDirective(location, &format, 0, false, &list.head),
                      ztSTATUS_OK);
        ASSERT_EQ(ztSHADER_DynamicPatch(shader.get(), list.head), ztSTATUS_OK);
        // Patching puts the chosen locations into the payload, where the query finds them. color
        // stays at 1 and its second layer gets 2, as other holds 0.
        int32_t locations[ztPATCH_MAX_LAYERS];
        uint32_t layers;
        ASSERT_EQ(ztQueryOutputConversionDirective(list.head, 1, locations, &layers), ztSTATUS_OK);
        EXPECT_THAT(std::span(locations, layers), testing::ElementsAre(1, 2));
        for (const float way : {-1, 1})
            for (const Vector& v : kColors) {
                const EvalInput input = {.values = {{"v", wordsOf(v)}, {"way", wordsOf({way})}}};
                const EvalResult plain = run(parseLegacy(text).get(), input);
                const EvalResult result = run(shader.get(), input);
                // The original output carries the high byte and the added one the low byte. The
                // half of -2.5 is 0xc100, so the two hold 193 / 255 and 0. Alpha is not compared,
                // as the format converts three channels.
                for (const auto& [name, layer] :
                     {std::pair("color", "#color_layer2"), {"other", "#other_layer3"}})
                    for (uint32_t i = 0; i < 3; ++i)
                        EXPECT_EQ(byteOf(vectorOf(result, name)[i]) << 8 |
                                      byteOf(vectorOf(result, layer)[i]),
                                  floatToHalf(vectorOf(plain, name)[i]))
                            << name << way;
            }
        EXPECT_EQ(runsOnChip(shader.get(), kInput), "");
    }
}

TEST_F(Conversion, LayersOfAColorTakeLocationsThatAreFree) {
    const std::string text =
        "fragment\nattribute float4 v\noutput float4 color = t1 location(0)\noutput float4 other = "
        "t9 location(3)\noutput float4 more = t8 location(2)\nMOV t1, v\nMOV t9, v\nMOV t8, v";
    const ztFORMAT_INFO format = {.name = kHalves, .layers = 2};
    DirectiveList list;
    ASSERT_EQ(ztCreateOutputConversionDirective(0, &format, 0, false, &list.head), ztSTATUS_OK);
    // The payload serves for shader after shader.
    for (int twice = 0; twice < 2; ++twice) {
        const LegacyShaderPtr shader = parseLegacy(text);
        ASSERT_EQ(ztSHADER_DynamicPatch(shader.get(), list.head), ztSTATUS_OK);
        int32_t locations[ztPATCH_MAX_LAYERS];
        uint32_t layers;
        ASSERT_EQ(ztQueryOutputConversionDirective(list.head, 0, locations, &layers), ztSTATUS_OK);
        // Locations 0, 2 and 3 are in use, and the second layer takes 4, one beyond the highest,
        // although 1 is unused too. The count of four below is three declared outputs and this
        // layer.
        EXPECT_THAT(std::span(locations, layers), testing::ElementsAre(0, 4));
        EXPECT_EQ(shader->outputCount, 4u);
        EXPECT_EQ(runsOnChip(shader.get(), kInput), "");
    }
}

TEST_F(Conversion, OtherStagesAreLeftAlone) {
    const std::string text =
        "vertex\nattribute float4 v\nuniform sampler2D tex[2]\noutput float4 "
        "gl_Position = t1\nTEXLOD tex[1], 0.0\nTEXLD t1, tex[1], v.xy";
    EXPECT_EQ(dumpCode(patched(text, converting({"R8"})).get()), dumpCode(parseLegacy(text).get()));
}

// ---------------------------------------------------------------- comparisons

constexpr uint32_t kCompare = 0x884e, kNever = 0x200, kLessOrEqual = 0x203;

// With mode 0 the load gives the depth itself instead of a comparison, which
// EveryFunctionComparesTheDepthOfEveryFormat uses to read what is being compared.
Directives comparing(uint32_t function, uint32_t format = 0, uint32_t mode = kCompare) {
    return [=](ztSHADER* shader, List list) {
        const ztFORMAT_INFO info = {"D", format};
        return ztCreateDepthComparisonDirective(&info, uniformNamed(shader, "tex"), 1, mode,
                                                function, list);
    };
}

TEST_F(Conversion, AComparisonInCodeGivesWhatTheChipsOwnWould) {
    // v.w moves the reference in each row. The projected row doubles its coordinate, so its
    // reference is 2w / 2.4, or w / 1.2. For the samplerCubeArrayShadow the coordinate fills four
    // components, and w comes in through the TEXBIAS line.
    const Load kShadows[] = {
        {"sampler2DShadow", "TEXLDPCF t1, tex[1], v.xyw"},
        {"sampler2DShadow", "MUL t2, v.xywz, 2.0\nTEXLDPCFPROJ t1, tex[1], t2"},
        {"samplerCubeShadow", "TEXBIAS tex[1], 0.5\nTEXLDPCF t1, tex[1], v"},
        {"sampler2DShadow", "TEXLOD tex[1], 2.0\nTEXLDPCF t1, tex[1], v.xyw"},
        {"sampler2DArrayShadow", "TEXGRAD v.zx, v.yx\nTEXLDPCF t1, tex[1], v"},
        {"samplerCubeArrayShadow", "TEXBIAS tex[1], v.w\nTEXLDPCF t1, tex[1], v.xyzz"},
        {"sampler2DShadow", "TEXGATHER int(0), v.w\nTEXLDPCF t1, tex[1], v.xy"},
    };
    for (const Load& load : kShadows) {
        SCOPED_TRACE(load.code);
        const auto shader = patched(load.text(), comparing(kLessOrEqual));
        EXPECT_TRUE(uniformNamed(shader.get(), "tex")->flags & ztUNIFORM_FLAG_ARRAY);
        std::set<float> seen;
        for (float reference = -0.125f; reference < 1.5f; reference += 0.0625f) {
            const EvalInput input = {.values = {{"v", wordsOf({1.3f, 0.7f, 1.2f, reference})}}};
            const Vector expected = colorOf(parseLegacy(load.text()).get(), input);
            EXPECT_EQ(colorOf(shader.get(), input), expected) << reference;
            seen.insert(expected[0]);
        }
        // Both outcomes must have come up among the references, or a comparison that gives a
        // constant could go unnoticed.
        EXPECT_EQ(seen.size(), 2u);
        EXPECT_EQ(runsOnChip(shader.get()), "");
    }
}

TEST_F(Conversion, EveryFunctionComparesTheDepthOfEveryFormat) {
    const Load load = {"sampler2DShadow", "TEXLDPCF t1, tex[1], v.xyw"};
    const Vector stored =
        colorOf(parseLegacy(Load{"sampler2D", "TEXLD t1, tex[1], v.xy"}.text()).get(), kInput);
    // Alpha is the highest byte, then red, green and blue. Format 607 takes the word as the bits
    // of a float, and 608 takes its upper 24 bits as a fraction of 2^24 - 1, so 0xffffff00 would
    // be 1.0. Formats 0 and 606 take red as it is.
    const uint32_t word = byteOf(stored[3]) << 24 | byteOf(stored[0]) << 16 |
                          byteOf(stored[1]) << 8 | byteOf(stored[2]);
    const std::tuple<bool, uint32_t, float> kFormats[] = {
        {true, 0, stored[0]},
        {true, 606, stored[0]},
        {true, 607, std::bit_cast<float>(word)},
        {true, 608, (word >> 8) / 16777215.0f},
        {false, 607, std::bit_cast<float>(word)},
    };
    for (const auto& [hasBlocks, format, depth] : kFormats) {
        useLibraries("es3", {{TZC_HW_UNIFORM_BLOCKS, hasBlocks}});
        DirectiveList list;
        const LegacyShaderPtr loading = parseLegacy(load.text());
        ASSERT_EQ(comparing(0, format, 0)(loading.get(), &list.head), ztSTATUS_OK);
        ASSERT_EQ(ztSHADER_DynamicPatch(loading.get(), list.head), ztSTATUS_OK);
        EXPECT_EQ(colorOf(loading.get(), kInput)[0], depth);
        EXPECT_EQ(list.head->depthComparison->hasDepthSuffix, format != 0);
        for (uint32_t function = kNever; function < kNever + 8; ++function) {
            const auto shader = patched(load.text(), comparing(function, format));
            // The depth and its two neighbours among the floats tell the functions apart: at the
            // depth itself < and <= differ, and one step to either side < and > do.
            for (const float r :
                 {std::nextafter(depth, -INFINITY), depth, std::nextafter(depth, INFINITY)}) {
                // The reference stands on the left. Function 0x203 has index 3, r <= depth, so it
                // passes at the depth and one step below and fails one step above.
                const bool passes[] = {false, r<depth, r == depth, r <= depth, r> depth, r != depth,
                                       r >= depth, true};
                const EvalInput input = {.values = {{"v", wordsOf({1.3f, 0.7f, 0, r})}}};
                EXPECT_EQ(colorOf(shader.get(), input)[0], passes[function - kNever]) << format;
            }
        }
    }
}

}  // namespace
