// Blending and masking in the shader, against the formulas of OpenGL and of
// KHR_blend_equation_advanced. The target's colour is what the bed's texture holds at the fragment.
#include "legacy/shader/operand.h"
#include "legacy/shader/samples.h"
#include "patching.h"

using namespace patching;
using namespace tzc;

namespace {

constexpr float kWidth = 40, kHeight = 20;
const std::string kPassThrough = kColorHead + "MOV t1, v";

// What the bed's texture holds under the fragment. Sampling takes a coordinate relative to the
// size, fetching takes the whole texel: the position (7.5, 3.5) is (0.1875, 0.175) for the one and
// texel (7, 3) for the other.
Vector targetAt(const char* sampler, const Vector& position, bool fetches = false) {
    TextureRead read = {.coordinate = {position[0] / kWidth, position[1] / kHeight}};
    if (fetches)
        read = {TextureRead::Kind::Fetch, {std::floor(position[0]), std::floor(position[1])}, 0.0f};
    return std::bit_cast<Vector>(readTexture({sampler, NUR_TYPE_SAMPLER_2D}, read));
}

// ---------------------------------------------------------------- glBlendFunc

enum : uint32_t {
    // These are the numbers that OpenGL gives to its equations.
    kAdd = 0x8006,
    kMin = 0x8007,
    kMax = 0x8008,
    kSubtract = 0x800a,
    kReverseSubtract = 0x800b,
};

// All factors by their OpenGL numbers, for channel i of source s, target d and constant colour c.
// The saturated alpha, 0x308, is the one whose formula depends on the channel itself: it is 1 for
// alpha. The test also takes its list of factors from the keys, so a factor added here is tested
// too, but the count of 15 is written out there.
std::map<uint32_t, float> factorsOf(const Vector& s, const Vector& d, const Vector& c, uint32_t i) {
    return {{0, 0},
            {1, 1},
            {0x300, s[i]},
            {0x301, 1 - s[i]},
            {0x302, s[3]},
            {0x303, 1 - s[3]},
            {0x304, d[3]},
            {0x305, 1 - d[3]},
            {0x306, d[i]},
            {0x307, 1 - d[i]},
            {0x308, i == 3 ? 1 : std::min(s[3], 1 - d[3])},
            {0x8001, c[i]},
            {0x8002, 1 - c[i]},
            {0x8003, c[3]},
            {0x8004, 1 - c[3]}};
}

// Minimum and maximum ignore the factors, as OpenGL demands. The reverse subtraction is the other
// one negated: weighted colours of 0.2 and 0.5 give -0.3 and 0.3.
float combine(uint32_t equation, float s, float d, float fromS, float fromD) {
    if (equation == kMin || equation == kMax)
        return equation == kMin ? std::min(s, d) : std::max(s, d);
    if (equation == kAdd) return s * fromS + d * fromD;
    return (s * fromS - d * fromD) * (equation == kSubtract ? 1 : -1);
}

ztSTATUS blend(ztSHADER*, List list) {
    return ztCreateAlphaBlendDirective(0, list);
}

TEST(Blend, EveryEquationWithEveryFactor) {
    useLibraries();
    const Vector c = {0.1f, 0.2f, 0.3f, 0.45f}, position = {7.5f, 3.5f, 0, 1};
    const std::vector<uint32_t> equations = {kAdd, kMin, kSubtract, kMax, kReverseSubtract};
    std::vector<uint32_t> factors;
    // Only the keys are of use here, so it does not matter which colours are passed.
    for (const auto& entry : factorsOf(c, c, c, 0)) factors.push_back(entry.first);

    const std::vector<std::string> shapes = shapesOfMain(kColorHead);
    // The remainder of n picks the equation and the quotient the factor, so 75 cases bring every
    // colour equation together with every source factor. The other three factors are the same list
    // shifted by 4, 7 and 11, which puts each factor into each of the four places without trying
    // all combinations.
    for (uint32_t n = 0; n < 5 * factors.size(); ++n) {
        const std::string& text = shapes[n % shapes.size()];
        const uint32_t f = n / 5;
        const uint32_t equation[] = {equations[n % 5], equations[(n + 2) % 5]};
        const uint32_t factor[] = {factors[f], factors[(f + 4) % 15], factors[(f + 7) % 15],
                                   factors[(f + 11) % 15]};
        // In every third case the target is upside down, and the shader has to turn the y
        // coordinate around before it reads.
        const bool inverts = n % 3 == 0;
        EvalInput input = {
            .values = {
                {"v", wordsOf({0.9f, 0.35f, 0.6f, 0.7f})},
                {"way", wordsOf({n / 4 % 2 - 0.5f})},
                {"#sh_alphaBlendEquation", wordsOf({1.0f * equation[0], 1.0f * equation[1]})},
                {"#sh_alphaBlendFunction",
                 wordsOf({1.0f * factor[0], 1.0f * factor[1], 1.0f * factor[2], 1.0f * factor[3]})},
                {"#sh_rt_WidthHeight", wordsOf({kWidth, kHeight})},
                {"#sh_blendConstColor", wordsOf(c)},
                {"#sh_yInvert", wordsOf({1.0f * inverts})}}};
        const auto shader = patched(text, blend);
        // Only every 17th case, five in all, also runs on the chip.
        if (n % 17 == 0) {
            EXPECT_EQ(runsOnChip(shader.get(), input), "");
        }

        // The position is added only now, for the evaluator; the run on the chip above goes
        // without it.
        input.values["gl_Position"] = wordsOf(position);
        // The source colour comes from the shader before patching, run on the same input.
        const Vector s = colorOf(parseLegacy(text).get(), input);
        const Vector d = targetAt("#sh_alphablend_sampler",
                                  {position[0], inverts ? kHeight - position[1] : position[1]});
        Vector expected;
        for (uint32_t i = 0; i < 4; ++i) {
            const auto values = factorsOf(s, d, c, i);
            // Here i / 3 is 0 for the three colours and 1 for alpha. The factors are stored as
            // source and target for colour, then source and target for alpha, so alpha uses the
            // places 2 and 3.
            expected[i] = combine(equation[i / 3], s[i], d[i], values.at(factor[i / 3 * 2]),
                                  values.at(factor[i / 3 * 2 + 1]));
        }
        EXPECT_THAT(colorOf(shader.get(), input), isNear(expected)) << n;
    }
}

// ---------------------------------------------------------------- advanced equations

using Rgb = std::array<double, 3>;

double luminosity(const Rgb& c) {
    return 0.30 * c[0] + 0.59 * c[1] + 0.11 * c[2];
}

// Shifts the colour to the luminosity of the other one, then pulls it towards grey if a channel
// has left the range, which keeps the luminosity. Red (1, 0, 0) at 0.5 is shifted to (1.2, 0.2,
// 0.2) and ends as (1, 0.286, 0.286). The extremes are copies taken before the loop, so they stay
// the same while the channels change.
Rgb withLuminosity(Rgb c, const Rgb& of) {
    const double grey = luminosity(of), shift = grey - luminosity(c);
    for (double& x : c) x += shift;
    const auto [low, high] = std::ranges::minmax(c);
    for (double& x : c) {
        if (low < 0) x = grey + (x - grey) * grey / (grey - low);
        if (high > 1) x = grey + (x - grey) * (1 - grey) / (high - grey);
    }
    return c;
}

// Stretches the colour so that its least channel is 0 and its greatest is the other's range: (0.2,
// 0.6, 1) with a range of 0.5 becomes (0, 0.25, 0.5). A grey has nothing to stretch; it becomes
// black, without a division by zero.
Rgb withSaturation(Rgb c, const Rgb& of) {
    const auto [low, high] = std::ranges::minmax(c);
    const double saturation = std::ranges::max(of) - std::ranges::min(of);
    for (double& x : c) x = high > low ? (x - low) * saturation / (high - low) : 0;
    return c;
}

// The mixing function for channel i, on colours that are not multiplied by alpha. Whole colours
// are passed because the HSL modes need all three channels for a single one. Any mode without a
// case counts as HSL luminosity.
double mixed(uint32_t mode, const Rgb& source, const Rgb& target, uint32_t i) {
    const double s = source[i], d = target[i];
    switch (mode) {
        case ztBLEND_MULTIPLY:
            return s * d;
        case ztBLEND_SCREEN:
            return s + d - s * d;
        case ztBLEND_OVERLAY:
            return d <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d);
        case ztBLEND_DARKEN:
            return std::min(s, d);
        case ztBLEND_LIGHTEN:
            return std::max(s, d);
        case ztBLEND_COLORDODGE:
            // The order of the tests matters: a black target stays black even under a source of 1,
            // and the division is reached only with s below 1. The burn below mirrors this, with a
            // target of 1 tested first.
            return d <= 0 ? 0 : s < 1 ? std::min(1.0, d / (1 - s)) : 1;
        case ztBLEND_COLORBURN:
            return d >= 1 ? 1 : s > 0 ? 1 - std::min(1.0, (1 - d) / s) : 0;
        case ztBLEND_HARDLIGHT:
            return s <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d);
        case ztBLEND_SOFTLIGHT:
            if (s <= 0.5) return d - (1 - 2 * s) * d * (1 - d);
            // The two branches meet at a target of 0.25, where both the polynomial and the root
            // less d give 0.25.
            return d + (2 * s - 1) * (d <= 0.25 ? d * ((16 * d - 12) * d + 3) : std::sqrt(d) - d);
        case ztBLEND_DIFFERENCE:
            return std::abs(d - s);
        case ztBLEND_EXCLUSION:
            return s + d - 2 * s * d;
        case ztBLEND_HSL_HUE:
            // Hue comes from the source; saturation and luminosity come from the target. The
            // luminosity is set last, since the change of saturation alters it.
            return withLuminosity(withSaturation(source, target), target)[i];
        case ztBLEND_HSL_SATURATION:
            return withLuminosity(withSaturation(target, source), target)[i];
        case ztBLEND_HSL_COLOR:
            return withLuminosity(source, target)[i];
        default:
            return withLuminosity(target, source)[i];
    }
}

Vector blended(uint32_t mode, const Vector& s, const Vector& d) {
    // The colours come multiplied by their alpha and are divided by it before mixing. With an
    // alpha of 0 the colour is taken as black.
    const auto straight = [](const Vector& c) {
        return c[3] ? Rgb{1.0 * c[0] / c[3], 1.0 * c[1] / c[3], 1.0 * c[2] / c[3]} : Rgb{};
    };
    // The parts of the pixel that both colours cover, that only the source covers and that only
    // the target covers. Alphas of 0.6 and 0.3 give 0.18, 0.42 and 0.12, and the result's alpha is
    // their sum, 0.72.
    const float both = s[3] * d[3], source = s[3] * (1 - d[3]), target = d[3] * (1 - s[3]);
    Vector result = {0, 0, 0, both + source + target};
    for (uint32_t i = 0; i < 3; ++i)
        result[i] = mixed(mode, straight(s), straight(d), i) * both + straight(s)[i] * source +
                    straight(d)[i] * target;
    return result;
}

LegacyShaderPtr laidOut(const std::string& text, uint32_t modes) {
    LegacyShaderPtr shader = parseLegacy(text);
    // The modes are set by hand, in the shader and in its first output, since the text itself
    // carries no layout. The text must therefore declare at least one output.
    shader->blendModeQualifier = shader->outputs[0]->layoutQualifier = modes;
    return shader;
}

ztSTATUS linkLibraries(ztSHADER* shader) {
    // The shader stands alone in the first slot, and the remaining ones are null.
    ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {shader};
    return ztSHADER_LinkBuiltinLibs(slots);
}

LegacyShaderPtr blending(const std::string& text, uint32_t modes) {
    LegacyShaderPtr shader = laidOut(text, modes);
    EXPECT_EQ(linkLibraries(shader.get()), ztSTATUS_OK);
    EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
    return shader;
}

// The switch and the mode are passed as integers, the size of the target as floats.
EvalInput inState(uint32_t isOn, uint32_t mode, const Vector& v) {
    return {.values = {{"v", wordsOf(v)},
                       {"#sh_blend_enable_mode", {isOn, mode}},
                       {"#sh_rtWidth", wordsOf({kWidth})},
                       {"#sh_rtHeight", wordsOf({kHeight})}}};
}

// The read of the target becomes that of an input, so that the test can choose the colour.
void takeTargetFromInput(ztSHADER* shader) {
    ztATTRIBUTE* target;
    ASSERT_EQ(ztSHADER_AddAttribute(shader, "target", ztTYPE_FLOAT_X4, 1, 0, 0, ztPRECISION_HIGH,
                                    &target),
              ztSTATUS_OK);
    // Works only after the link, which is what brings the read into the code. Each read is
    // replaced where it stands and keeps its destination, so the code after it sees the input's
    // colour instead.
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        if (inst.opcode == ztSL_TEXLD)
            inst = sl::instruction(ztSL_MOV, sl::targetOf(inst), sl::read(target));
}

TEST(AdvancedBlend, EveryEquationFollowsItsFormula) {
    useLibraries();
    // The colours are multiplied by alpha, so no channel is greater than its alpha. Transparent,
    // black, white and grey ones are among them to reach the special cases of the formulas, such
    // as a division by zero.
    const Vector kColors[] = {{0, 0, 0, 0},
                              {0, 0, 0, 1},
                              {1, 1, 1, 1},
                              {0.9f, 0.1f, 0.4f, 1},
                              {0.1f, 0.6f, 0, 0.6f},
                              {0.02f, 0.2f, 0.3f, 0.3f},
                              {0.4f, 0.4f, 0.4f, 0.8f},
                              {0.2f, 0.95f, 0.7f, 1}};
    // Each mode is one bit. The shader is made once for this mode alone and once for all modes,
    // where the uniform has to choose the right one.
    for (uint32_t mode = 1; mode <= ztBLEND_SCREEN; mode *= 2)
        for (const uint32_t layout : {mode, uint32_t{ztBLEND_ALL}}) {
            const auto shader = blending(kPassThrough, layout);
            takeTargetFromInput(shader.get());
            for (const Vector& s : kColors)
                for (const Vector& d : kColors) {
                    EvalInput input = inState(true, mode, s);
                    input.values["target"] = wordsOf(d);
                    EXPECT_THAT(colorOf(shader.get(), input), isNear(blended(mode, s, d)))
                        << mode << testing::PrintToString(std::pair(s, d));
                }
            // With blending switched off the source must come through unchanged, so this
            // comparison is exact.
            EXPECT_EQ(colorOf(shader.get(), inState(false, mode, kColors[3])), kColors[3]);
        }
}

TEST(AdvancedBlend, TheTargetIsReadAtTheFragmentOnEveryWayOutOfMain) {
    const Vector v = {0.2f, 0.4f, 0.5f, 0.9f}, position = {7.5f, 3.5f, 0, 1};
    for (const bool hasSome : {false, true}) {
        useLibraries("full", {{TZC_HW_ADVANCED_BLEND, hasSome}});
        // If the chip has some advanced blending, the expected colour is fetched by whole texel;
        // otherwise it is sampled by coordinate.
        const Vector d = targetAt("#sh_blend_sampler", position, hasSome);
        for (const std::string& text : shapesOfMain(kColorHead))
            for (const float way : {-1, 1}) {
                // For one of the two ways the shader allows a second mode as well, so both a
                // single mode and a choice are tried on every shape of main.
                const uint32_t layout = ztBLEND_SOFTLIGHT | (way < 0 ? ztBLEND_MULTIPLY : 0);
                const auto shader = blending(text, layout);
                EvalInput input = inState(true, ztBLEND_SOFTLIGHT, v);
                input.values["way"] = wordsOf({way});
                // One shape is enough for the chip; the evaluator runs them all.
                if (text == shapesOfMain(kColorHead)[2]) {
                    EXPECT_EQ(runsOnChip(shader.get(), input, hasSome), "");
                }
                input.values["gl_Position"] = wordsOf(position);
                const Vector s = colorOf(parseLegacy(text).get(), input);
                EXPECT_THAT(colorOf(shader.get(), input),
                            isNear(blended(ztBLEND_SOFTLIGHT, s, d), 1e-4f));
            }
    }
}

TEST(AdvancedBlend, WhatTheChipBlendsItselfIsLeftToIt) {
    useLibraries("full", {{TZC_HW_ADVANCED_BLEND, true}});
    const Vector v = {0.2f, 0.4f, 0.5f, 0.9f};
    // Only the move of the colour is left, so the link has added no blending code for this mode.
    EXPECT_EQ(codeOf(blending(kPassThrough, ztBLEND_MULTIPLY).get()).size(), 1u);
    const auto all = blending(kPassThrough, ztBLEND_ALL);
    EXPECT_EQ(all->blendModeQualifier, 0u);
    // The colour must stay the same exactly if the mode's bit is not in the mask. Mode 0x40, for
    // example, must come through untouched, while 0x10 must be changed by the shader.
    for (uint32_t mode = 1; mode <= ztBLEND_SCREEN; mode *= 2)
        EXPECT_EQ(colorOf(all.get(), inState(true, mode, v)) == v, !(mode & 0x3cb0)) << mode;
}

TEST(AdvancedBlend, EveryFailedAllocationIsAStatus) {
    useLibraries();
    // The shader is handed over before its libraries are linked, so the link is the step under
    // trial.
    failsCleanly([] { return laidOut(kPassThrough, ztBLEND_HSL_HUE); }, linkLibraries);
}

// ---------------------------------------------------------------- samples

TEST(SampleMask, AColorWithoutAlphaCoversAllSamples) {
    useLibraries();
    const std::string text =
        "fragment\nattribute float4 v\noutput float3 color = t1 location(0)\n"
        "output uint4 \"#Subsample_Depth\" = t7\nMOV u7, 5u\nMOV t1.xyz, v";
    // Only coverage by alpha is asked for, and the output has three channels, so there is no alpha
    // to take it from. All four depths must keep their 5.
    const auto shader = patched(text, [](ztSHADER*, List list) {
        return ztCreateSampleMaskDirective(true, false, false, list);
    });
    const EvalResult result = run(shader.get(), {});
    for (const EvalWord& depth : result.outputs.at("#Subsample_Depth")) EXPECT_EQ(depth.bits, 5u);
}

TEST(SampleMask, SamplesThatAnyOfTheThreeRemovesAreMarked) {
    useLibraries();
    // An empty optional leaves that test out of the directive. The coverage holds the value and
    // then whether it is inverted, and the last member has one bit for each sample that remains.
    struct Case {
        std::optional<float> alpha;
        std::optional<Vector> coverage;
        std::optional<uint32_t> mask;
        uint32_t covered;
    };
    // An alpha of 0.5 covers the two low samples, and one above 1 covers all. Of the mask only the
    // four low bits count. In the last case 0b0111, 0b1110 and 0b1011 leave just 0b0010.
    const Case kCases[] = {
        {{}, {}, {}, 0b1111},
        {0.0f, {}, {}, 0},
        {0.5f, {}, {}, 0b0011},
        {7.0f, {}, {}, 0b1111},
        {{}, Vector{0.25f, 0}, {}, 0b0001},
        {{}, Vector{0.25f, 1}, {}, 0b1110},
        {{}, {}, 0xfa, 0b1010},
        {0.75f, Vector{0.25f, 1}, 0b1011, 0b0010},
    };
    // The depths that the chip has put into the output.
    const std::string text =
        kColorHead + "output uint4 \"#Subsample_Depth\" = t7\nMOV u7, 5u\nMOV t1, v";
    for (const Case& c : kCases) {
        const auto mask = [&](ztSHADER*, List list) {
            return ztCreateSampleMaskDirective(!!c.alpha, !!c.coverage, !!c.mask, list);
        };
        // A test that is left out gets 0 as its value, which would remove every sample if the
        // shader used it all the same.
        const EvalInput input = {
            .values = {{"v", wordsOf({1, 1, 1, c.alpha.value_or(0)})},
                       {"#sampleCoverageValue_Invert", wordsOf(c.coverage.value_or(Vector{}))},
                       {"#sampleMaskValue", {c.mask.value_or(0)}}}};
        const EvalResult result = run(patched(text, mask).get(), input);
        McChannels expected;
        for (uint32_t i = 0; i < 4; ++i) {
            // A sample that is removed is marked with all ones; the others keep the depth of 5.
            expected[i] = c.covered >> i & 1 ? 5 : UINT32_MAX;
            EXPECT_EQ(result.outputs.at("#Subsample_Depth")[i].bits, expected[i]);
        }

        // The same case once more at every level, linked with a vertex shader and drawn as a
        // single point by the driver.
        for (const uint32_t level : kLevels) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program({kVertexShader});
            program.add(patched(kPassThrough, mask));
            ASSERT_EQ(program.link(flags), ztSTATUS_OK);
            EvalInput all = input;
            // The vertex shader has its own name for the input, so the colour is given under that
            // name too.
            all.values["value"] = all.values["v"];
            LegacyDriver driver(program, all);
            Draw draw = {.vertices = {{}}};
            driver.placeAttributes(draw.vertices[0], all);
            // Here the chip supplies the depths that the text above moves into the output by
            // itself, which is why the plain shader is enough.
            driver.hardware.sampleDepths = {5, 5, 5, 5};
            EXPECT_EQ(driver.hardware.draw(draw).fragments.at(0).sampleDepths, expected)
                << program.listing();
        }
    }
}

// The stored form has the modes of the outputs alone.
TEST(AdvancedBlend, ALoadedShaderBlendsOnce) {
    useLibraries();
    const auto reloaded = [](const ztSHADER* shader) { return loadLegacy(saveLegacy(shader)); };
    const auto linked = blending(kPassThrough, ztBLEND_MULTIPLY);
    // One shader is stored before its link and the other after it. The first must get its blending
    // code now, the second already has it and must not get it again. Both therefore end with as
    // many instructions as the shader that was linked once.
    const auto early = reloaded(laidOut(kPassThrough, ztBLEND_MULTIPLY).get());
    const auto late = reloaded(linked.get());
    for (const LegacyShaderPtr* shader : {&early, &late}) {
        ASSERT_EQ(linkLibraries(shader->get()), ztSTATUS_OK);
        EXPECT_EQ(codeOf(shader->get()).size(), codeOf(linked.get()).size());
    }
}

}  // namespace
