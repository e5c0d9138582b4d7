// What the tests of patches share: shaders with every shape of main, and the two judges. The
// evaluator says whether a patched shader follows its formula, the chip whether it still does as
// machine code.
#pragma once

#include <gmock/gmock.h>

#include <cmath>

#include "bed/legacy/checker.h"
#include "bed/legacy/program.h"
#include "hep_test.h"
#include "legacy.h"
#include "legacy/shader/views.h"
#include "tzc/tzc.h"

namespace patching {

using Vector = std::array<float, 4>;
using List = ztPATCH_DIRECTIVE**;
using Directives = std::function<ztSTATUS(ztSHADER*, List)>;

// The overrides are applied to the configuration that useChip returned, so they win over what the
// named chip has, and they are in place before the compilers are installed.
inline void useLibraries(const std::string& chip = "full",
                         std::initializer_list<std::pair<uint32_t, bool>> features = {}) {
    TZC_HW_CONFIG config = useChip(chip);
    for (const auto& [feature, isOn] : features) setChipFeature(config, feature, isOn);
    frontend::legacy::installCompilers();
}

// Owns the directives hung on `head` and destroys them when it leaves scope, also when making one
// of them failed halfway or the list is still empty.
struct DirectiveList {
    ~DirectiveList() { (void)ztDestroyPatchDirective(&head); }
    ztPATCH_DIRECTIVE* head = nullptr;
};

// A negative status from the maker of the directives is returned as it is and the shader is not
// patched. Zero and positive statuses go on to the patch. The list is destroyed either way.
inline ztSTATUS applyTo(ztSHADER* shader, const Directives& directives) {
    DirectiveList list;
    const ztSTATUS status = directives(shader, &list.head);
    return status < 0 ? status : ztSHADER_DynamicPatch(shader, list.head);
}

// The flag before the stage follows the format: it is true when the format has a name and false
// when its name is null. The swizzle holds one entry for each of the four components.
inline ztSTATUS convertInput(ztUNIFORM* sampler, uint32_t element, const ztFORMAT_INFO& format,
                             const std::array<uint32_t, 4>& swizzle, List list) {
    return ztCreateInputConversionDirective(sampler, element, &format, swizzle.data(), 0, 0, 0, 0,
                                            0, 0, 0, 0, 0, 0, 0, 0, 0, false, true,
                                            format.name != nullptr, ztSHADER_TYPE_FRAGMENT, list);
}

// The expectations do not stop the test, so a shader comes back even when the patch failed. The
// code is checked after the patch, and a finding prints the whole shader.
inline LegacyShaderPtr patched(const std::string& text, const Directives& directives) {
    LegacyShaderPtr shader = parseLegacy(text);
    EXPECT_EQ(applyTo(shader.get(), directives), ztSTATUS_OK);
    EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty()) << dumpShader(shader.get());
    EXPECT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK);
    return shader;
}

// A name only has to begin with `start`, so give enough of it to tell apart uniforms whose names
// begin alike.
inline ztUNIFORM* uniformNamed(const ztSHADER* shader, std::string_view start) {
    return tzc::uniformsOf(shader).find(
        [&](const ztUNIFORM* uniform) { return tzc::sl::nameOf(uniform).starts_with(start); });
}

// Inputs of the evaluator are raw words, so the floats are passed as their bits.
inline std::vector<uint32_t> wordsOf(const Vector& v) {
    return evalFloats({v[0], v[1], v[2], v[3]});
}

inline EvalResult run(const ztSHADER* shader, const EvalInput& input) {
    EvalResult result = evaluate(shader, input);
    EXPECT_EQ(result.error, "") << dumpShader(shader);
    return result;
}

// NaN where nothing was written.
inline Vector vectorOf(const EvalResult& result, const std::string& output = "color") {
    // Each of the four words is fetched with a checked index, so the output must have four
    // components.
    Vector vector;
    for (uint32_t i = 0; i < 4; ++i) {
        const EvalWord word = result.outputs.at(output).at(i);
        vector[i] = word.isDefined ? word.asFloat() : NAN;
    }
    return vector;
}

// Reads the output called color, as kColorHead declares it. A shader with kOldColorHead writes
// gl_Color, which needs vectorOf with that name.
inline Vector colorOf(const ztSHADER* shader, const EvalInput& input = {}) {
    return vectorOf(run(shader, input));
}

// Two NaNs count as equal, so a component that vectorOf found unwritten can be expected as NAN.
inline auto isNear(const Vector& expected, float tolerance = 1e-5f) {
    return testing::Pointwise(testing::NanSensitiveFloatNear(tolerance), expected);
}

// Each leaves a colour in t1 on one of two ways, by the sign of way.x. They read a vector v.
inline std::vector<std::string> shapesOfMain(const std::string& head) {
    // A negative way.x leaves v and any other leaves v * v: (0.5, 2, 3, 4) becomes (0.25, 4, 9,
    // 16). The shapes differ in a jump to the end, an early RET, a function after main, and main
    // in pieces between functions.
    const std::string start = head + "\nuniform float4 way\n";
    // Takes its argument in t3 and answers in t4, and `same` uses t5 and t6, so a head must keep
    // its own values out of t3 to t6.
    const std::string square = "\nfunction square(in t3, out t4) {\nMUL t4, t3, t3\nRET\n}\n";
    return {
        start + "MOV t1, v\nJMP.L done, way.x, 0.0\nMUL t1, v, v\ndone:\nRET",
        start + "MOV t1, v\nJMP.GE on, way.x, 0.0\nRET\non:\nMUL t1, v, v",
        start +
            "MOV t1, v\nJMP.L done, way.x, 0.0\nMOV t3, v\nCALL square\nMOV t1, t4\ndone:" + square,
        start + "function same(in t5, out t6) {\nMOV t6, t5\nRET\n}\n" +
            "MOV t5, v\nCALL same\nMOV t1, t6\nJMP.L done, way.x, 0.0" + square +
            "MOV t3, v\nCALL square\nMOV t1, t4\ndone:\nfunction last() {\nRET\n}",
    };
}
inline const std::string kColorHead =
    "fragment\nattribute float4 v\noutput float4 color = t1 location(0)\n";

inline const std::string kOldColorHead =
    "fragment version(1, 1)\nattribute float4 v\noutput float4 gl_Color = t1 location(0)\n";

inline const std::string kVertexShader = R"(vertex
    attribute float4 place
    attribute float4 value
    output float4 gl_Position = t1
    output float4 v = t2
    MOV t1, place
    MOV t2, value)";

inline LegacyShaderPtr copyOf(const ztSHADER* shader) {
    ztSHADER* copy;
    EXPECT_EQ(ztSHADER_Construct(shader->type, &copy), ztSTATUS_OK);
    EXPECT_EQ(ztSHADER_Copy(copy, shader), ztSTATUS_OK);
    return LegacyShaderPtr(copy);
}

inline constexpr uint32_t kLevels[] = {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER};

// Empty when the shader, linked for the chip in use on each road, does what the evaluator says. The
// legacy generator cannot fetch texels.
inline std::string runsOnChip(const ztSHADER* shader, const EvalInput& input = {},
                              bool fetches = false) {
    const auto build = [&](LegacyProgram& program) {
        program.add(parseLegacy(kVertexShader));
        // The vertex shader takes over the version of the shader under test, so both stages of the
        // program agree.
        program.shaders[0]->compilerVersion = shader->compilerVersion;
        program.add(copyOf(shader));
    };
    for (const uint32_t level : kLevels) {
        // The full linker is left out where the chip lacks it, and the other levels where the
        // shader fetches.
        if (level == ztNURCG_FULL_LINKER ? !ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER)
                                         : fetches)
            continue;
        const std::string text =
            legacyLinksRight(build, {.chip = "", .level = level, .input = input});
        if (!text.empty()) return "level " + std::to_string(level) + ": " + text;
    }
    return "";
}

// `change` gets a new shader each time, and one more allocation, until it succeeds. The sanitizer
// looks for what a failure leaks.
inline void failsCleanly(const std::function<LegacyShaderPtr()>& make,
                         const std::function<ztSTATUS(ztSHADER*)>& change) {
    // The reference is made with no limit on allocations. If the change needs three, then 0, 1 and
    // 2 must each give a failing status, and 3 ends the loop.
    const LegacyShaderPtr whole = make();
    ASSERT_EQ(change(whole.get()), ztSTATUS_OK);
    for (uint64_t allowed = 0;; ++allowed) {
        const LegacyShaderPtr shader = make();
        // The limit starts after the shader is made and is lifted before anything is compared, so
        // only the change itself can run out of memory.
        hepTestFailAllocationsAfter(allowed);
        const ztSTATUS status = change(shader.get());
        hepTestFailAllocationsAfter(kHepNeverFail);
        if (status < 0) continue;
        // Success with no allocation allowed would mean that no failure was tried at all.
        EXPECT_GT(allowed, 0u);
        EXPECT_EQ(dumpCode(shader.get()), dumpCode(whole.get()));
        return;
    }
}

}  // namespace patching
