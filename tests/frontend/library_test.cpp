// The compile callback for the text of the built-in libraries.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/text.h"
#include "hep.h"
#include "legacy.h"

using namespace frontend;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Compiles small GLSL library texts through the compile callback and looks at what comes out: the
// function table, the opcodes of one function at a time, or the log of a text that fails. Each
// test puts this header before its own text, and the helpers find a function by name and cut its
// instructions out of the code that the whole library shares.
const std::string kHeader = R"(#version 310 es
#extension GL_KEX_asm : require
precision highp float;
precision highp int;
)";

const ztFUNCTION* functionOf(const legacy::ShaderPtr& library, const char* name) {
    ztFUNCTION* function = nullptr;
    EXPECT_EQ(ztSHADER_GetFunctionByName(library.get(), name, &function), ztSTATUS_OK) << name;
    return function;
}

// Moves are left out, so the expected lists hold however many copies are made between the
// instructions that matter.
std::vector<uint32_t> opcodesOf(const legacy::ShaderPtr& library, const char* name) {
    const ztFUNCTION* function = functionOf(library, name);
    std::vector<uint32_t> opcodes;
    for (const auto& inst : std::span(library->code + function->codeStart, function->codeLength))
        if (inst.opcode != ztSL_MOV) opcodes.push_back(inst.opcode);
    return opcodes;
}

TEST(LibraryText, KeepsItsFunctionsWithTheirDirectionsAndTheirOwnTemps) {
    useChip();
    // `_kex_inner` is declared first, called by `outer` and defined only after it, so the call has
    // to be resolved across the whole text.
    const legacy::ShaderPtr library = legacy::compileLibrary(ztSHADER_TYPE_LIBRARY, kHeader + R"(
        float _kex_inner(float x);
        mat2 outer(vec3 a, out ivec2 b, inout float c) { b = ivec2(a); c = _kex_inner(c); return mat2(c); }
        float _kex_inner(float x) { return x > 0.0 ? x : gl_FragCoord.x; })");
    EXPECT_THAT(checkShader(library.get()), testing::IsEmpty());
    ASSERT_EQ(library->functionCount, 2u);

    const ztFUNCTION *outer = functionOf(library, "outer"),
                     *inner = functionOf(library, "_kex_inner");
    // Pairs of direction and component mask: 7 is xyz for the vec3, 3 is xy for the ivec2 and 1 is
    // x for the float. The mat2 that is returned follows as two more outputs, one per column,
    // which makes five.
    std::vector<std::pair<int, int>> arguments;
    for (const ztFUNCTION_ARGUMENT& argument : std::span(outer->arguments, outer->argumentCount)) {
        arguments.emplace_back(argument.qualifier, argument.enable);
        EXPECT_LT(argument.temp - outer->firstTemp, outer->tempCount);
    }
    using Is = std::pair<int, int>;
    EXPECT_THAT(arguments,
                ElementsAre(Is(ztARGUMENT_IN, 7), Is(ztARGUMENT_OUT, 3), Is(ztARGUMENT_INOUT, 1),
                            Is(ztARGUMENT_OUT, 3), Is(ztARGUMENT_OUT, 3)));
    // The callee's temps end before the caller's begin, so the call cannot overwrite what `outer`
    // still holds.
    EXPECT_LT(inner->lastTemp, outer->firstTemp);
    // The two lengths add up to the whole code, so no instruction lies outside a function.
    EXPECT_EQ(outer->codeLength + inner->codeLength, library->lastInstruction);
}

TEST(LibraryText, HasAnExtensionForWhatGlslCannotSay) {
    useChip();
    const legacy::ShaderPtr library = legacy::compileLibrary(ztSHADER_TYPE_LIBRARY, kHeader + R"(
        int memory(uint at) { kex_asm_store_uint8(at, kex_asm_load_uint(at, 4u)); return kex_asm_atommin(at, -1); }
        void image(uvec4 image) { kex_asm_image_wr_3d(image, ivec3(1), kex_asm_image_rd_int(image, ivec2(2, 3))); }
        uvec4 texel(highp usampler3D s, vec4 at) { return kex_asm_texld_lod(s, at, 2.0); }
        uvec4 passed(highp usampler3D s) { return texel(s, vec4(0)); })");
    EXPECT_THAT(checkShader(library.get()), testing::IsEmpty());
    // The nested load is an argument of the store, so it comes first.
    EXPECT_THAT(opcodesOf(library, "memory"),
                ElementsAre(ztSL_LOAD, ztSL_STORE1, ztSL_LOAD, ztSL_ATOMMIN, ztSL_RET));
    EXPECT_THAT(opcodesOf(library, "image"),
                ElementsAre(ztSL_IMAGE_RD, ztSL_IMAGE_WR_3D, ztSL_RET));
    // The level is set by an instruction of its own ahead of the fetch.
    EXPECT_THAT(opcodesOf(library, "texel"), ElementsAre(ztSL_TEXLOD, ztSL_TEXLD, ztSL_RET));
    EXPECT_THAT(opcodesOf(library, "passed"),
                ElementsAre(ztSL_SAMPLER_ASSIGN, ztSL_CALL, ztSL_RET));
}

TEST(LibraryText, ThatIsWrongGetsALogWithItsLine) {
    const std::pair<std::string, const char*> cases[] = {
        {"uint f(uint at) { return kex_asm_load_uint(at, 0u); }\nint g() { return h; }",
         "library:6"},
        {"float f(float x) { return roundEven(x); }", "_kex_roundEven_float"},
    };
    for (const auto& [text, complaint] : cases) {
        ztSHADER* shader;
        char* log = nullptr;
        // Handed over as a callable, so that the compile fails inside `answerCallback`, which has
        // to turn that into a negative status and a log.
        const auto compile = [&] {
            return legacy::compileLibrary(ztSHADER_TYPE_LIBRARY, kHeader + text);
        };
        EXPECT_LT(legacy::answerCallback(compile, &shader, &log), 0);
        EXPECT_THAT(log, HasSubstr(complaint));
        // Each failing compile allocates a log of its own, which the caller has to free.
        EXPECT_EQ(ztoOS_Free(nullptr, log), ztSTATUS_OK);
    }
}

}  // namespace
