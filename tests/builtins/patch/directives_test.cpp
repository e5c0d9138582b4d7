// The directives whose code is written in place, each against its formula, and the dispatcher.
#include <thread>

#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "builtins/patch/members.h"
#include "patching.h"
#include "support/try.h"

using namespace patching;
using namespace tzc;
using testing::HasSubstr;

namespace {

class Directive : public testing::Test {
    void SetUp() override { useLibraries(); }
};

// No two channels share a factor, so mixed-up channels show. The 3 for alpha also tells whether
// premultiplying sees alpha before or after the factors.
constexpr Vector kFactors = {2, 0.5f, -1, 3};

ztSTATUS factor(ztSHADER*, List list) {
    return ztCreateColorFactoringDirective(0, 4, kFactors.data(), true, list);
}
ztSTATUS premultiply(ztSHADER*, List list) {
    return ztCreateAlphaBlendingDirective(0, true, list);
}

// way steers main in the texts of shapesOfMain, which the tests run with -1 and 1; elsewhere 0 is
// passed. The default v is exact in binary.
EvalInput onWay(float way, const Vector& v = {0.25f, 0.5f, 0.75f, 0.375f}) {
    return {.values = {{"way", wordsOf({way})}, {"v", wordsOf(v)}}};
}

TEST_F(Directive, ColorsAreChangedOnEveryWayOutOfMainInTheOrderOfTheList) {
    for (const std::string& text : shapesOfMain(kColorHead)) {
        const auto shader = patched(text, [](ztSHADER* shader, List list) {
            EXPECT_EQ(factor(shader, list), ztSTATUS_OK);
            return premultiply(shader, list);
        });
        for (const float way : {-1, 1}) {
            Vector color = colorOf(parseLegacy(text).get(), onWay(way));
            // The factors come first in the list, so alpha gets its own factor before it scales
            // the four channels, itself included. A red of 0.25 with an alpha of 0.375 gives 0.25
            // * 2 * 1.125 = 0.5625; in the other order it would be 0.1875.
            const float alpha = color[3] * kFactors[3];
            for (uint32_t i = 0; i < 4; ++i) color[i] *= kFactors[i] * alpha;
            EXPECT_THAT(colorOf(shader.get(), onWay(way)), isNear(color)) << text;
            EXPECT_EQ(runsOnChip(shader.get(), onWay(way)), "");
        }
    }
}

TEST_F(Directive, FactorsReachTheEndOfRandomShaders) {
    for (const uint32_t seed : seeds(60)) {
        const LegacyShaderPtr shader = makeRandomLegacy(seed, {.isPacked = seed % 2 == 0});
        ztOUTPUT* output = shader->outputs[0];
        // factor works on location 0, so the output is moved there whatever the random shader
        // chose.
        output->location = 0;
        // Taken before the patch, which changes the shader in place. The recorded outputs are then
        // multiplied by hand to give what the patched shader must return.
        Behaviour expected = behaviourOf(shader.get());
        for (EvalResult& result : expected.results)
            for (uint32_t i = 0; i < 4; ++i) {
                EvalWord& word = result.outputs.at(output->name)[i];
                word.bits = std::bit_cast<uint32_t>(word.asFloat() * kFactors[i]);
            }
        ASSERT_EQ(applyTo(shader.get(), factor), ztSTATUS_OK);
        EXPECT_EQ(difference(expected, shader.get()), "") << seed;
    }
}

// Each of these undoes itself when it is applied again.
ztSTATUS flipAndSwap(ztSHADER* shader, List list) {
    // Two flips cancel, since 1 - (1 - y) = y, and {1, 0, 3, 2} swaps neighbouring channels, so
    // twice is the identity. A texture is flipped as a whole, while its conversion is asked for
    // element by element.
    TZC_TRY(ztCreateYFlippedShaderDirective(list));
    for (ztUNIFORM* uniform : uniformsOf(shader)) {
        if (!sl::isSampler(uniform)) continue;
        TZC_TRY(ztCreateYFlippedTextureDirective(uniform, list));
        for (int32_t element = 0; element < uniform->arrayLength; ++element)
            TZC_TRY(convertInput(uniform, element, {}, {1, 0, 3, 2}, list));
    }
    return ztSTATUS_OK;
}

TEST_F(Directive, LoadsOfRandomShadersArePatchedWhereverTheyLie) {
    for (const uint32_t seed : seeds(40)) {
        const LegacyShaderPtr shader = makeRandomLegacy(seed);
        const auto change = [&] {
            // After two passes the shader must behave as before, though its loads were rewritten
            // twice. So random code can be checked without a formula for its result.
            for (int twice = 0; twice < 2; ++twice)
                EXPECT_EQ(applyTo(shader.get(), flipAndSwap), ztSTATUS_OK);
        };
        EXPECT_EQ(keepsBehaviour(shader.get(), change), "") << seed;
    }
}

TEST_F(Directive, AColorWithoutAlphaTakesFactorsButIsNotPremultiplied) {
    const std::string text =
        "fragment\nattribute float4 v\noutput float2 color = t1 location(0)\nMOV t1.xy, v";
    // NAN stands for the channels that a float2 does not have. The two others are 0.25 * 2 and 0.5
    // * 0.5.
    EXPECT_THAT(colorOf(patched(text, factor).get(), onWay(0)), isNear({0.5f, 0.25f, NAN, NAN}));
    EXPECT_EQ(dumpCode(patched(text, premultiply).get()), dumpCode(parseLegacy(text).get()));
}

TEST_F(Directive, AColorOfIntegersTakesWholeFactors) {
    const auto factor = [](ztSHADER*, List list) {
        // For integers the factors lose their fraction: 2.75 counts as 2, so 5 becomes 10. 1e10
        // does not fit an int and counts as 0. The last input is -8 in two's complement and gives
        // -24.
        const float factors[] = {2.75f, -1, 1e10f, 3};
        return ztCreateColorFactoringDirective(0, 4, factors, true, list);
    };
    const auto shader =
        patched("fragment\nuniform int4 v\noutput int4 color = i1 location(0)\nMOV i1, v", factor);
    const EvalInput input = {.values = {{"v", {5, 6, 7, 0xfffffff8}}}};
    const EvalResult result = run(shader.get(), input);
    for (uint32_t i = 0; const int32_t expected : {10, -6, 0, -24})
        EXPECT_EQ(result.outputs.at("color")[i++].asInt(), expected);
    EXPECT_EQ(runsOnChip(shader.get(), input), "");
}

TEST_F(Directive, AColorThatIsNotThereChangesNothing) {
    const std::string text = kColorHead + "MOV t1, v";
    hepTestCaptureConsole();
    const auto shader = patched(text, [](ztSHADER*, List list) {
        return std::min({ztCreateColorFactoringDirective(3, 4, kFactors.data(), true, list),
                         ztCreateAlphaBlendingDirective(3, true, list),
                         ztCreateAlphaBlendDirective(3, list)});
    });
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("no colour at location 3, which a directive"));
    EXPECT_EQ(dumpCode(shader.get()), dumpCode(parseLegacy(text).get()));
}

TEST_F(Directive, BlackIsKilled) {
    for (const std::string& text : shapesOfMain(kOldColorHead)) {
        const auto shader =
            patched(text, [](ztSHADER*, List list) { return ztCreateColorKillDirective(list); });
        for (const float way : {-1, 1}) {
            // The empty Vector is zero in all four channels. Alpha counts too: the next line has
            // black with an alpha of 0.1, and the fragment stays.
            EXPECT_TRUE(run(shader.get(), onWay(way, {})).isKilled);
            EXPECT_FALSE(run(shader.get(), onWay(way, {0, 0, 0, 0.1f})).isKilled);
            EXPECT_EQ(runsOnChip(shader.get(), onWay(way)), "");
        }
    }
}

TEST_F(Directive, TheDepthBiasGoesOnTheFragmentsDepthOrOnThatOfTheShader) {
    const auto bias = [](ztSHADER*, List list) { return ztCreateDepthBiasDirective(list); };
    const float z = 0.5f;
    // The steeper slope of z times the first value of #sh_DepthBias, plus the second; they are set
    // to 0.5 and 0.125 below. The slope is that of the window's depth even when the shader writes
    // a depth of its own, here v.x = 0.25.
    const float added =
        std::max(std::abs(derivativeX(z)), std::abs(derivativeY(z))) * 0.5f + 0.125f;
    for (const bool hasDepth : {false, true})
        for (const std::string& text :
             shapesOfMain(kColorHead + (hasDepth ? "output float gl_Depth = t9\n" : ""))) {
            std::string own = text;
            if (hasDepth) own.insert(own.find("MOV t1"), "MOV t9.x, v.x\n");
            const auto shader = patched(own, bias);
            for (const float way : {-1, 1}) {
                EvalInput input = onWay(way);
                input.values["#sh_DepthBias"] = wordsOf({0.5f, 0.125f});
                EXPECT_EQ(runsOnChip(shader.get(), input), "");
                input.values["gl_Position"] = wordsOf({1, 2, z, 1});
                EXPECT_FLOAT_EQ(vectorOf(run(shader.get(), input), "gl_FragDepth")[0],
                                (hasDepth ? 0.25f : z) + added);
            }
        }
}

TEST_F(Directive, AWriteOfAlphaAloneGoesUnlessSomethingReadsIt) {
    const auto remove = [](ztSHADER*, List list) {
        // Indexed by location: the 1 at index 0 asks for removal at location 0. other is at
        // location 1, beyond the array, so its 2.0 stays.
        const uint32_t byLocation[] = {1};
        return ztCreateRemoveAssignmentForAlphaChannel(byLocation, 1, list);
    };
    const std::string text = kColorHead +
                             "output float4 other = t2 location(1)\n"
                             "MOV t1, v\nMOV t2, v\nMOV t2.w, 2.0\nMOV t1.w, 2.0\n";
    const EvalResult result = run(patched(text, remove).get(), onWay(0));
    EXPECT_EQ(vectorOf(result)[3], 0.375f);
    EXPECT_EQ(vectorOf(result, "other")[3], 2);
    // The MUL reads t1.w, so the write of 2.0 has to stay and doubles 0.25, 0.5 and 0.75. Without
    // it they would be scaled by 0.375.
    EXPECT_THAT(colorOf(patched(text + "MUL t3, t1, t1.w\nMOV t1.xyz, t3", remove).get(), onWay(0)),
                isNear({0.5f, 1, 1.5f, 2}));

    const std::string old = kOldColorHead + "MOV t1, v\nMOV t1.w, 2.0\n";
    EXPECT_EQ(run(patched(old, remove).get(), onWay(0)).outputs.begin()->second[3].asFloat(),
              0.375f);
    // t1[i3.x] is t1 or t2 depending on which, so it has to count as a reader of t1.w. With which
    // = 0, losing the write would turn the xyz of the second colour from 2 into 0.375.
    const std::string indexed =
        "fragment\nattribute float4 v\nuniform int which\noutput float4 color[2] = t1 "
        "location(0)\nMOV t1, v\nMOV t2, v\nMOV i3.x, which.x\nMOV t1.w, 2.0\nMOV t4, "
        "t1[i3.x]\nMOV t2.xyz, t4.w";
    for (const uint32_t which : {0, 1}) {
        const EvalInput input = {
            .values = {{"v", wordsOf({0.25f, 0.5f, 0.75f, 0.375f})}, {"which", {which}}}};
        EXPECT_EQ(difference(run(parseLegacy(indexed).get(), input),
                             run(patched(indexed, remove).get(), input)),
                  "");
    }
}

// The load of the patched shader at v equals that of the plain one at the changed coordinate.
void expectCoordinates(const Directives& directive, const std::function<Vector(Vector)>& change) {
    // other is loaded at the unchanged coordinate into a second output, which shows that a
    // directive for tex does not touch it.
    const std::string head = kColorHead + "uniform sampler2D other\nuniform sampler2D tex[3]\n" +
                             "output float4 plain = t2 location(1)\nTEXLD t2, other, v.xy\n";
    // A pair holds the load to patch and a plain load for the coordinate that was changed by hand.
    // The projected load is paired with an unprojected one, because the change has to act on the
    // divided coordinate. In the last pair a jump and a label precede the load.
    const char* const kLoads[][2] = {
        {"TEXLD t1, tex[1], v.xy", "TEXLD t1, tex[1], v.xy"},
        {"TEXLDP t1, tex[1], v.xyw", "TEXLD t1, tex[1], v.xy"},
        {"TEXGRAD 0.5, 0.25\nTEXLD t1, tex[1], v.xy", "TEXGRAD 0.5, 0.25\nTEXLD t1, tex[1], v.xy"},
        {"JMP on\non:\nTEXBIAS tex[1], 1.0\nTEXLD t1, tex[1], v.xy",
         "TEXBIAS tex[1], 1.0\nTEXLD t1, tex[1], v.xy"},
    };
    for (const auto& [load, plain] : kLoads) {
        const auto shader = patched(head + load, directive);
        for (const float u : {-2.75f, -1.25f, -0.25f, 0.0f, 0.375f, 1.25f, 2.125f, 3.5f}) {
            // For TEXLDP the w of 0.5 divides, so u = 0.375 loads at 0.75. The values of u reach
            // below 0 and beyond 1, where repeating and mirroring matter.
            const Vector v = {u, u + 0.0625f, 0, 0.5f};
            const float q = std::string_view(load).starts_with("TEXLDP") ? v[3] : 1;
            const EvalResult result = run(shader.get(), onWay(0, v));
            const LegacyShaderPtr unpatched = parseLegacy(head + plain);
            EXPECT_THAT(vectorOf(result),
                        isNear(colorOf(unpatched.get(), onWay(0, change({v[0] / q, v[1] / q})))))
                << load << " at " << u;
            EXPECT_EQ(vectorOf(result, "plain"),
                      vectorOf(run(unpatched.get(), onWay(0, v)), "plain"));
        }
        EXPECT_EQ(runsOnChip(shader.get()), "");
    }
}

TEST_F(Directive, CoordinatesRepeatAndMirror) {
    expectCoordinates(
        [](ztSHADER*, List list) {
            // The numbers count the elements of arrays: other is 0 and tex[1] is 2. The entry for
            // other asks to repeat just in a third direction, which a 2D texture does not have, so
            // its load must stay as it is.
            const ztNP2_TEXTURE_ENTRY entries[] = {{0, {0, 0, ztWRAP_REPEAT}, 2},
                                                   {2, {ztWRAP_REPEAT, ztWRAP_MIRRORED_REPEAT}, 2}};
            return ztCreateNP2TextureDirective(2, entries, list);
        },
        [](Vector at) {
            // Odd periods run backwards: 1.3125 has the floor 1 and becomes 1 - 0.3125 = 0.6875.
            // For a negative odd floor the remainder is -1, which also counts as true, so -0.1875
            // becomes 0.1875.
            const float y = at[1] - std::floor(at[1]);
            return Vector{at[0] - std::floor(at[0]), int(std::floor(at[1])) % 2 ? 1 - y : y};
        });
}

TEST_F(Directive, ATextureIsFlipped) {
    expectCoordinates(
        [](ztSHADER* shader, List list) {
            return ztCreateYFlippedTextureDirective(uniformNamed(shader, "tex"), list);
        },
        [](Vector at) {
            return Vector{at[0], 1 - at[1]};
        });
}

// It may have the number of one that the shader loads from.
TEST_F(Directive, TheSamplerOfAnotherShaderIsLeftAlone) {
    const std::string load = "uniform sampler2D tex\nTEXLD t1, tex, v.xy";
    const LegacyShaderPtr other = parseLegacy("fragment\nuniform sampler2D other");
    hepTestCaptureConsole();
    // The directive holds a uniform of the other shader, so patching has to notice that it is none
    // of its own; going by the number alone could flip tex.
    const auto shader = patched(kColorHead + load, [&](ztSHADER*, List list) {
        return ztCreateYFlippedTextureDirective(uniformNamed(other.get(), "other"), list);
    });
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("has no sampler 'other'"));
    EXPECT_EQ(dumpCode(shader.get()), dumpCode(parseLegacy(kColorHead + load).get()));
}

TEST_F(Directive, ATextureThatIsChosenAtRunTimeIsNotChanged) {
    const auto consoleWith = [](const std::string& index) {
        hepTestCaptureConsole();
        (void)patched(
            kColorHead + "uniform sampler2D tex[2]\nABS t6, v\nF2I i5, t6\nTEXLD t1, tex[" + index +
                "], v.xy",
            [](ztSHADER* shader, List list) {
                return ztCreateYFlippedTextureDirective(uniformNamed(shader, "tex"), list);
            });
        return hepTestTakeConsole();
    };
    EXPECT_EQ(consoleWith("1"), "");
    EXPECT_THAT(consoleWith("i5.x"), HasSubstr("chooses a texture of 'tex' at run time"));
}

TEST_F(Directive, AFlippedLoadKeepsItsLayerAndItsReference) {
    const auto flip = [](ztSHADER* shader, List list) {
        return ztCreateYFlippedTextureDirective(uniformNamed(shader, "tex"), list);
    };
    for (const char* load : {"uniform sampler2DArray tex\nTEXLD t1, tex, v.xyz",
                             "uniform sampler2DShadow tex\nTEXLD t1, tex, v.xyw",
                             "uniform sampler2DShadow tex\nTEXLDP t1, tex, v",
                             "uniform sampler2DShadow tex\nTEXLDPCF t1, tex, v.xyzw",
                             "uniform sampler2DShadow tex\nTEXLDPCFPROJ t1, tex, v"})
        for (float third = 0; third < 2; third += 0.03125f) {
            // A load that ends in a bare v is projected and divides by w = 2: y = 0.25 is the row
            // 0.125, which flips to 0.875, and 0.875 * 2 = 1.75. Otherwise w takes the value of
            // third, because v.xyw carries the reference there.
            const bool projects = std::string_view(load).ends_with("v");
            const float w = projects ? 2 : third;
            EXPECT_THAT(
                colorOf(patched(kColorHead + load, flip).get(), onWay(0, {1, 0.25f, third, w})),
                isNear(colorOf(parseLegacy(kColorHead + load).get(),
                               onWay(0, {1, projects ? 1.75f : 0.75f, third, w}))));
        }

    // The rows of a gather change places.
    const std::string gather =
        kColorHead + "uniform sampler2D tex\nTEXGATHER int(1)\nTEXLD t1, tex";
    EXPECT_THAT(colorOf(patched(gather + ".xyzz, v.xy", flip).get(), onWay(0, {1, 0.25f})),
                isNear(colorOf(parseLegacy(gather + ".wzyy, v.xy").get(), onWay(0, {1, 0.75f}))));

    // Also where the layer is read from the same component as the row.
    const std::string load = kColorHead + "uniform sampler2DArray tex\nTEXLD t1, tex, ";
    // Here y is both the row and the layer. The row must become 0.75 and the layer must stay 0.25,
    // so y cannot be changed in place. The plain shader takes the layer from z to keep the two
    // apart.
    EXPECT_THAT(colorOf(patched(load + "v.xyy", flip).get(), onWay(0, {1, 0.25f})),
                isNear(colorOf(parseLegacy(load + "v.xyz").get(), onWay(0, {1, 0.75f, 0.25f}))));
    const auto repeat = [](ztSHADER*, List list) {
        const ztNP2_TEXTURE_ENTRY entry = {0, {ztWRAP_REPEAT, ztWRAP_REPEAT}, 2};
        return ztCreateNP2TextureDirective(1, &entry, list);
    };
    // The same for repeating: the row 1.25 wraps to 0.25, and the layer stays 1.25.
    EXPECT_THAT(colorOf(patched(load + "v.xyy", repeat).get(), onWay(0, {0.5f, 1.25f})),
                isNear(colorOf(parseLegacy(load + "v.xyz").get(), onWay(0, {0.5f, 0.25f, 1.25f}))));
}

TEST_F(Directive, TheWindowIsFlipped) {
    const auto flip = [](ztSHADER*, List list) { return ztCreateYFlippedShaderDirective(list); };
    // Main begins with a loop, which must not flip again.
    const std::string head = kColorHead + R"(
        attribute float4 gl_Position
        attribute bool gl_FrontFacing
        attribute float2 gl_PointCoord
        output float4 more = t2 location(1)
        )";
    const std::string body = R"(
      top:
        MOV t1.xy, gl_Position
        MOV t1.zw, gl_PointCoord.xxxy
        DSX t2.x, v.x
        DSY t2.y, v.y
        MOV t2.zw, 0.0
        JMP.NE done, gl_FrontFacing.x, true
        MOV t2.z, 1.0
      done:
        )";
    EvalInput input = onWay(0);
    input.values["#sh_rtHeight"] = wordsOf({100});
    EXPECT_EQ(runsOnChip(patched(head + body, flip).get(), input), "");

    const auto shader = patched(
        head + "attribute float2 gl_SamplePosition" + body + "MOV t2.w, gl_SamplePosition.y", flip);
    // With a height of 100 the y of 10.5 becomes 89.5. The point and sample positions turn within
    // 0 to 1, so their 0.25 becomes 0.75, and x stays.
    input.values["gl_Position"] = wordsOf({3.5f, 10.5f, 0, 1});
    input.values["gl_PointCoord"] = input.values["gl_SamplePosition"] = wordsOf({0.125f, 0.25f});
    for (const uint32_t isFront : {0, 1}) {
        input.values["gl_FrontFacing"] = {isFront};
        const EvalResult result = run(shader.get(), input);
        EXPECT_THAT(vectorOf(result), isNear({3.5f, 89.5f, 0.125f, 0.75f}));
        // The derivative along y changes its sign. t2.z is 1 if the shader sees a front face, and
        // since a flip reverses the winding, it has to be the opposite of the value put in.
        EXPECT_THAT(vectorOf(result, "more"),
                    isNear({derivativeX(0.25f), -derivativeY(0.5f), 1.0f - isFront, 0.75f}));
    }

    // A shader that reads nothing of the window gets neither code nor the uniform for the height.
    const auto plain = patched(kColorHead + "MOV t1, v", flip);
    EXPECT_EQ(codeOf(plain.get()).size(), 1u);
    EXPECT_EQ(plain->uniformCount, 0u);
}

// The function of the library follows the derivatives of the window as it is.
TEST_F(Directive, AFlippedWindowTurnsTheOffsetOfAnInterpolation) {
    // The flip is applied while the shader has just a declaration and a call; linking brings the
    // body in afterwards. So the patch has to turn the offset at the call and cannot count on
    // seeing the body.
    const auto interpolated = [](bool isFlipped) {
        LegacyShaderPtr shader = parseLegacy(kColorHead + R"(
            uniform float2 offset
            function _kex_interpolateAtOffset_vec4(in t2, in t3.xy, out t4) kind(84)
            MOV t2, v
            MOV t3.xy, offset
            CALL _kex_interpolateAtOffset_vec4
            MOV t1, t4)");
        shader->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
        if (isFlipped) {
            EXPECT_EQ(
                applyTo(shader.get(),
                        [](ztSHADER*, List list) { return ztCreateYFlippedShaderDirective(list); }),
                ztSTATUS_OK);
        }
        ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {nullptr, nullptr, shader.get()};
        EXPECT_EQ(ztSHADER_LinkBuiltinLibs(slots), ztSTATUS_OK);
        return shader;
    };
    EvalInput input = onWay(0), turned = input;
    input.values["offset"] = wordsOf({0.25f, 0.375f});
    turned.values["offset"] = wordsOf({0.25f, -0.375f});
    // An unflipped shader with the y of its offset negated gives what the flipped one must return
    // for the original offset.
    const Vector expected = colorOf(interpolated(false).get(), turned);
    EXPECT_THAT(colorOf(interpolated(true).get(), input), isNear(expected));
    EXPECT_EQ(runsOnChip(interpolated(true).get(), input), "");
}

// Stores both ids in one vector: .xxxy puts the x and y of the group into z and w, behind those of
// the item. Each call makes a new shader, because the test evaluates one and links others.
LegacyShaderPtr linearKernel() {
    LegacyShaderPtr shader = parseLegacy(R"(kernels args(1)
        attribute uint4 "#global_id"
        attribute uint4 "#group_id"
        uniform uint2 items
        uniform uint2 groups
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV u1.xy, "#global_id"
            MOV u1.zw, "#group_id".xxxy
            STORE u1, u8.x, 0
            RET
        })");
    EXPECT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    const auto linearize = [](ztSHADER* shader, List list) {
        return ztCreateGlobalWorkSizeDirective(uniformNamed(shader, "items"),
                                               uniformNamed(shader, "groups"), true, list);
    };
    EXPECT_EQ(applyTo(shader.get(), linearize), ztSTATUS_OK);
    return shader;
}

TEST_F(Directive, WorkItemsOfARectangleAreCountedInOneRow) {
    const LegacyShaderPtr shader = linearKernel();
    // An id becomes row times width plus column: item (3, 2) at a width of 10 is 23, and group (1,
    // 2) at a width of 5 is 11. The second value of items is the limit, so item 23 stores when it
    // is 24 and must not when it is 23.
    for (const uint32_t limit : {24, 23}) {
        EvalInput input = {.values = {{"items", {10, limit}}, {"groups", {5, 0}}},
                           .memory = {{"data", {9, 9, 9, 9}}}};
        EXPECT_EQ(legacyLinksRight([](LegacyProgram& program) { program.add(linearKernel()); },
                                   {.input = input}),
                  "");
        input.values["gl_GlobalInvocationID"] = {3, 2, 0, 0};
        input.values["gl_WorkGroupID"] = {1, 2, 0, 0};
        EvalResult result = run(shader.get(), input);
        std::vector<uint32_t> words;
        for (const EvalWord& word : result.memory["data"])
            if (word.isStored) words.push_back(word.bits);
        EXPECT_EQ(words,
                  (limit == 24 ? std::vector<uint32_t>{23, 0, 11, 0} : std::vector<uint32_t>{}));
    }
}

TEST_F(Directive, AnIdThatAKernelReadsNeedsItsWidth) {
    // A nullptr leaves out the width of that id. Reading an id without its width prints a message
    // while the status stays OK, and an id that is not read needs no width.
    const struct {
        const char *global, *group, *code, *missing;
    } rows[] = {
        {"items", nullptr, "MOV u1, \"#global_id\"", ""},
        {nullptr, "groups", "MOV u1, \"#global_id\"", "the width of 'gl_GlobalInvocationID'"},
        {"items", nullptr, "MOV u1, \"#group_id\"", "the width of 'gl_WorkGroupID'"},
    };
    for (const auto& [global, group, code, missing] : rows) {
        const LegacyShaderPtr shader =
            parseLegacy(R"(kernels args(1)
            attribute uint4 "#global_id"
            attribute uint4 "#group_id"
            uniform uint2 items
            uniform uint2 groups
            kernel k(global data = u8.x) size(1, 1, 1) {)" +
                        std::string(code) + "\nSTORE u1, u8.x, 0\nRET\n}");
        ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
        const auto linearize = [&](ztSHADER* shader, List list) {
            return ztCreateGlobalWorkSizeDirective(global ? uniformNamed(shader, global) : nullptr,
                                                   group ? uniformNamed(shader, group) : nullptr,
                                                   false, list);
        };
        hepTestCaptureConsole();
        EXPECT_EQ(applyTo(shader.get(), linearize), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // An empty missing satisfies the HasSubstr below whatever was printed, so the silence of
        // the first row is checked here.
        EXPECT_EQ(console.empty(), !*missing) << console;
        EXPECT_THAT(console, HasSubstr(missing));
    }
}

// Items beyond the last one are kept from storing.
TEST_F(Directive, AKernelThatAsksForNoIdIsCutToo) {
    LegacyShaderPtr shader = parseLegacy(R"(kernels args(1)
        uniform uint2 items
        uniform uint2 groups
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV u1, 7
            STORE u1, u8.x, 0
            RET
        })");
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
    const auto linearize = [](ztSHADER* shader, List list) {
        return ztCreateGlobalWorkSizeDirective(uniformNamed(shader, "items"),
                                               uniformNamed(shader, "groups"), true, list);
    };
    ASSERT_EQ(applyTo(shader.get(), linearize), ztSTATUS_OK);
    for (const uint32_t limit : {24, 23}) {
        // The kernel declares no attribute for its id, so the values are given under both names.
        // Item (3, 2) is number 23, which is kept from storing its four words when the limit is
        // 23.
        EvalResult result = run(shader.get(), {.values = {{"items", {10, limit}},
                                                          {"groups", {5, 0}},
                                                          {"#global_id", {3, 2, 0, 0}},
                                                          {"gl_GlobalInvocationID", {3, 2, 0, 0}}},
                                               .memory = {{"data", {9, 9, 9, 9}}}});
        EXPECT_EQ(std::ranges::count_if(result.memory["data"], &EvalWord::isStored),
                  limit == 24 ? 4 : 0);
    }
}

TEST_F(Directive, IntegerAttributesAreConvertedOnce) {
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        attribute int2 a
        attribute float4 f
        attribute uint b[2]
        attribute int gl_VertexID
        output int4 o = t1
        output int4 id = t3
        MOV i1.xy, a
        MOV i2.x, a.x
        MOV u1.z, b[i2.x].x
        MOV u1.w, b[0].x
        MOV i3, gl_VertexID.x)");
    // The second pass must find nothing left to do, or attributes that are floats already would be
    // converted again.
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(ztSHADER_ConvertIntOrUIntAttribute(shader.get()), ztSTATUS_OK);
    EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
    // The inputs are floats now, while the outputs are still integers. An element of b takes four
    // words, so b[0].x is 4 and b[1].x is 6. The index is a.x = 1, hence the 6 in the third
    // channel.
    const EvalResult result = run(shader.get(), {.values = {{"a", wordsOf({1, -7})},
                                                            {"b", evalFloats({4, 0, 0, 0, 6})},
                                                            {"gl_VertexID", {5}}}});
    for (uint32_t i = 0; const int32_t expected : {1, -7, 6, 4})
        EXPECT_EQ(result.outputs.at("o")[i++].asInt(), expected);
    EXPECT_EQ(result.outputs.at("id")[0].asInt(), 5);  // the chip counts in integers
}

TEST_F(Directive, OtherStagesAreLeftAlone) {
    const auto all = [](ztSHADER* shader, List list) {
        // The creators are not given the shader, so a directive for the wrong stage can be noticed
        // at the earliest when it is applied, and there it has to be skipped.
        for (const auto create : {ztCreateDepthBiasDirective, ztCreateYFlippedShaderDirective,
                                  ztCreateColorKillDirective})
            EXPECT_EQ(create(list), ztSTATUS_OK);
        EXPECT_EQ(ztCreateSampleMaskDirective(1, 1, 1, list), ztSTATUS_OK);
        EXPECT_EQ(ztCreateAlphaBlendDirective(0, list), ztSTATUS_OK);
        // A count of 0 is refused at creation, so the 7 of the next line is what reaches the
        // control shader.
        EXPECT_EQ(ztCreateTcsInputMismatch(0, list), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(ztCreateTcsInputMismatch(7, list), ztSTATUS_OK);
        return factor(shader, list);
    };
    const auto vertex = patched(kVertexShader, all);
    EXPECT_EQ(dumpCode(vertex.get()), dumpCode(parseLegacy(kVertexShader).get()));
    EXPECT_FALSE(vertex->tcsInputVerticesPatched);
    const auto control = patched("tcs\nRET", all);
    EXPECT_EQ(control->inputPatchVertices, 7u);
    EXPECT_TRUE(control->tcsInputVerticesPatched);
}

TEST_F(Directive, TheFirstFailureIsTheResultAndTheRestIsApplied) {
    const LegacyShaderPtr shader = parseLegacy(kColorHead + "MOV t1, v");
    ztALPHA_BLENDING blending = {0};
    ztOUTPUT_CONVERSION conversion = {.location = 3};
    // The nodes are declared from the end of the list, as each points to the next: first, empty,
    // last, unknown. first fails because there is no colour at location 3 and empty because it has
    // no payload, but last must still add its MUL. Starting at empty makes its failure the one
    // returned.
    ztPATCH_DIRECTIVE unknown = {99}, last = {ztPATCH_ALPHA_BLENDING, {&blending}, &unknown},
                      empty = {ztPATCH_DEPTH_BIAS, {nullptr}, &last},
                      first = {ztPATCH_OUTPUT_CONVERSION, {&conversion}, &empty};
    EXPECT_EQ(ztSHADER_DynamicPatch(shader.get(), &first), ztSTATUS_UNBOUND_REFERENCE);
    EXPECT_THAT(dumpCode(shader.get()), HasSubstr("MUL"));
    EXPECT_EQ(ztSHADER_DynamicPatch(shader.get(), &empty), ztSTATUS_FAILED);
    for (const uint32_t kind : {4, 5, 22, 99}) {
        unknown.kind = kind;
        EXPECT_EQ(ztSHADER_DynamicPatch(shader.get(), &unknown), ztSTATUS_OK) << kind;
    }

    // The flag has to be cleared even when there is no directive to apply.
    shader->flags |= ztSHADER_FLAG_LONG_DIRECTIVE;
    EXPECT_EQ(ztSHADER_DynamicPatch(shader.get(), nullptr), ztSTATUS_OK);
    EXPECT_FALSE(shader->flags & ztSHADER_FLAG_LONG_DIRECTIVE);
}

TEST_F(Directive, SamplerRectanglesAreMadeOnce) {
    const LegacyShaderPtr shader = parseLegacy("fragment\nuniform float k\nuniform sampler2D tex");
    ztUNIFORM *rect, *levels;
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(
            _ztPATCH_GetSamplerRectUniforms(shader.get(), shader->uniforms[1], &rect, &levels),
            ztSTATUS_OK);
    // Two uniforms of the shader and two made for the sampler, so the second call added none. The
    // 1 in the names and in parent is the index of tex among the uniforms.
    EXPECT_EQ(shader->uniformCount, 4u);
    EXPECT_STREQ(rect->name, "#sh_Rect_1");
    EXPECT_STREQ(levels->name, "#sh_LodMinMax_1");
    EXPECT_EQ(levels->parent, 1);
}

TEST_F(Directive, WhoAddsTheDepthOfSamplesNeedNotTakeIt) {
    const LegacyShaderPtr shader = parseLegacy(kColorHead);
    // The two calls add one output between them without handing it out. The later call has to find
    // that output instead of making another.
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(_ztSHADER_GetSubsampleDepthOutput(shader.get(), nullptr), ztSTATUS_OK);
    ASSERT_EQ(shader->outputCount, 2u);
    ztOUTPUT* depths = nullptr;
    ASSERT_EQ(_ztSHADER_GetSubsampleDepthOutput(shader.get(), &depths), ztSTATUS_OK);
    EXPECT_EQ(depths, shader->outputs[1]);
}

// The code goes on behind the text of the second shape of main, so that shape has to end where
// more instructions can follow. It gives the directives of everything something to work on: a
// projected load with a bias, a comparison, a derivative and a second colour.
const std::string kEverything = shapesOfMain(kColorHead + R"(
    attribute float4 gl_Position
    uniform sampler2D tex
    uniform sampler2DShadow shadow
    output float4 more = t9 location(1))")[1] +
                                R"(
    TEXBIAS tex, 1.0
    TEXLDP t7, tex, v.xyw
    TEXLDPCF t8, shadow, v.xyz
    DSY t10, t7
    ADD t9, t10, t8)";

ztSTATUS everything(ztSHADER* shader, List list) {
    const ztFORMAT_INFO format = {.name = "B16G16R16F_2_A8R8G8B8", .layers = 2};
    const ztNP2_TEXTURE_ENTRY entry = {0, {ztWRAP_REPEAT, ztWRAP_MIRRORED_REPEAT}, 2};
    ztUNIFORM* tex = uniformNamed(shader, "tex");
    // The values in braces are evaluated from left to right, so the list has the same order on
    // each call. ThreadsPatchAtOnce depends on this when it compares dumps.
    return std::min({
        ztCreateOutputConversionDirective(1, &format, 0, false, list),
        convertInput(tex, 0, format, {2, 1, 0, 5}, list),
        ztCreateDepthComparisonDirective(&format, uniformNamed(shader, "shadow"), 0, 1, 0x203,
                                         list),
        ztCreateNP2TextureDirective(1, &entry, list),
        ztCreateYFlippedTextureDirective(tex, list),
        ztCreateAlphaBlendDirective(0, list),
        ztCreateSampleMaskDirective(1, 1, 1, list),
        ztCreateDepthBiasDirective(list),
        ztCreateYFlippedShaderDirective(list),
        ztCreateColorKillDirective(list),
        factor(shader, list),
    });
}

// They are what the patches are for.
TEST_F(Directive, TheOlderChipsRunThem) {
    const std::string text =
        shapesOfMain(kOldColorHead + "attribute float4 gl_Position\nuniform sampler2D tex")[1] +
        "\nTEXLDP t7, tex, v.xyw\nMUL t1, t7, gl_Position.xyz";
    const EvalInput input = {
        .values = {{"#sh_alphaBlendEquation", wordsOf({0x8006, 0x800a})},
                   {"#sh_alphaBlendFunction", wordsOf({0x302, 0x303, 1, 0x8001})}}};
    for (const std::string chip : {"basic", "es3", "small"}) {
        // Has to come before patched, since the conversions are taken from the libraries that are
        // set up here.
        useLibraries(chip);
        const auto shader = patched(text, [&](ztSHADER* shader, List list) {
            const ztNP2_TEXTURE_ENTRY entry = {0, {ztWRAP_REPEAT, ztWRAP_MIRRORED_REPEAT}, 2};
            return std::min({
                chip == "basic" ? ztSTATUS_OK
                                : convertInput(shader->uniforms[0], 0, {"R8"}, {0, 0, 5, 0}, list),
                ztCreateNP2TextureDirective(1, &entry, list),
                ztCreateAlphaBlendDirective(0, list),
                ztCreateYFlippedShaderDirective(list),
                factor(shader, list),
            });
        });
        EXPECT_EQ(runsOnChip(shader.get(), input), "") << chip;
    }
}

TEST_F(Directive, EveryFailedAllocationIsAStatus) {
    // The shader is given as a function that parses a new one, because a shader left half patched
    // by a failure would be no start for the next attempt.
    failsCleanly([] { return parseLegacy(kEverything); },
                 [](ztSHADER* shader) { return applyTo(shader, everything); });
}

TEST_F(Directive, ThreadsPatchAtOnce) {
    // Made by one thread first. Freeing the libraries afterwards keeps the threads from simply
    // reusing what this patch had loaded.
    const std::string expected = dumpCode(patched(kEverything, everything).get());
    ASSERT_EQ(ztSHADER_FreeRecompilerLibrary(), ztSTATUS_OK);
    ASSERT_EQ(ztSHADER_FreeBlendLibrary(), ztSTATUS_OK);
    ASSERT_EQ(ztInitializeRecompilation(), ztSTATUS_OK);
    std::vector<LegacyShaderPtr> shaders(8);
    for (LegacyShaderPtr& shader : shaders) shader = parseLegacy(kEverything);
    {
        // A jthread joins when it is destroyed, so the end of this block waits for the threads
        // before the shaders are read. The lambdas refer to elements of shaders, which must not be
        // resized meanwhile.
        std::vector<std::jthread> threads;
        for (const LegacyShaderPtr& shader : shaders)
            threads.emplace_back(
                [&] { EXPECT_EQ(applyTo(shader.get(), everything), ztSTATUS_OK); });
    }
    std::set<std::string> layers;
    for (const LegacyShaderPtr& shader : shaders) {
        EXPECT_EQ(dumpCode(shader.get()), expected);
        // The name of an added layer has to differ from shader to shader although the dumps are
        // equal. If two threads were given the same name, the set would hold fewer than eight.
        layers.insert(uniformNamed(shader.get(), "#sh_multiLayerTex")->name);
    }
    EXPECT_EQ(layers.size(), shaders.size());
    EXPECT_EQ(ztFinalizeRecompilation(), ztSTATUS_OK);
}

}  // namespace
