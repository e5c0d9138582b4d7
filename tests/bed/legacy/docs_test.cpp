// The example of docs/legacy.md is what the library makes of it, and the chip does what the shaders
// of examples/stages.c say.
#include <gmock/gmock.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <sstream>

#include "bed/legacy/eval.h"
#include "bed/legacy/kernel.h"
#include "bed/legacy/program.h"
#include "bed/legacy/text.h"
#include "hep_test.h"
#include "legacy/shader/views.h"
#include "project.h"
#include "tzc/tzc.h"

// Its own includes are all above, so they bring nothing into the namespace.
namespace example {
// Renames the main of the example while it is included, so that it cannot be taken for that of the
// test program. The headers it asks for must already be included above, or their declarations
// would land in this namespace.
#define main printStages
#include "../../../examples/stages.c"
#undef main
}  // namespace example

TEST(LegacyDocs, TheExampleHasTheCodeThatIsShown) {
    // Cuts the page at its fences, so that parts with an even index are prose and those with an
    // odd one are code. Only a line of exactly three backticks counts as a fence.
    std::stringstream page(projectText("docs/legacy.md"));
    std::vector<std::string> parts(1);
    for (std::string line; std::getline(page, line);) {
        if (line == "```")
            parts.emplace_back();
        else
            parts.back() += line + "\n";
    }
    // Guards the access to parts[3], the second block of code, which shows the dump of the first.
    ASSERT_GE(parts.size(), 4);
    const LegacyShaderPtr shader = parseLegacy(parts[1]);
    EXPECT_EQ(dumpCode(shader.get()), parts[3]);
    // Asks just for a run without an error; the results are not compared.
    EXPECT_EQ(evaluate(shader.get(), {.values = {{"which", {2}}}}).error, "");
}

TEST(LegacyDocs, TheStagesOfTheExampleRun) {
    const auto draw = [](LegacyProgram& program) {
        for (const auto build :
             {example::buildVertexStage, example::buildControlStage, example::buildEvaluationStage,
              example::buildGeometryStage, example::buildFragmentStage}) {
            ztSHADER* shader = build();
            // Only the control stage has a patch size, and it is set before the stage is packed.
            if (shader->type == ztSHADER_TYPE_TCS) example::setPatchSize(shader);
            example::check(ztSHADER_Pack(shader), "a stage");
            program.add(LegacyShaderPtr(shader));
        }
    };
    // Has a program of its own, since a compute stage cannot be linked together with stages that
    // draw.
    const auto compute = [](LegacyProgram& program) {
        ztSHADER* shader = example::buildComputeStage();
        example::check(ztSHADER_Pack(shader), "a stage");
        program.add(LegacyShaderPtr(shader));
    };
    EXPECT_EQ(legacyLinksRight(draw), "");
    EXPECT_EQ(legacyLinksRight(compute), "");
}

// The lines of the page, but for their breaks. A mistake shows when the kernel runs.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-result"
static LegacyShaderPtr buildKernel() {
    // The kernel multiplies each float by a factor in place. Its body turns the global id into a
    // byte offset, loads, multiplies and stores; the entry part behind it moves both uniforms into
    // the registers of the arguments and calls the body. For id 2 the offset is 8, and 3 times a
    // factor of 3 stores 9.
    ztSHADER* shader;
    ztATTRIBUTE* id;
    ztKERNEL_FUNCTION* kernel;
    ztUNIFORM *out, *factor;
    uint32_t label;
    // From here on the text is compared with the page by TheKernelOfThePageRuns, comments
    // included. A change below, even a new comment between the calls, has to be made in
    // docs/legacy.md as well. Sources belong to the opcode added last, so the order of the calls
    // matters too.
    const uint32_t version[2] = {ztCOMPILER_TYPE(ztLANGUAGE_CL, ztSHADER_TYPE_CL),
                                 ztCOMPILER_VERSION(1, 2)};
    const uint32_t high = ztPRECISION_HIGH, four = 4, size[3] = {4, 1, 1};
    ztSHADER_Construct(ztSHADER_TYPE_CL, &shader);
    ztSHADER_SetCompilerVersion(shader, version);
    ztSHADER_SetClientApiVersion(shader, ztCLIENT_CL);
    ztSHADER_AddAttribute(shader, "#global_id", ztTYPE_UINT_X3, 1, 0, 0, high, &id);

    ztSHADER_SetMaxKernelFunctionArgs(shader, 2); /* the most that a kernel of the program has */
    ztSHADER_AddKernelFunction(shader, "scale", &kernel);
    ztKERNEL_FUNCTION_AddUniformArgument(kernel, "out", ztTYPE_UINT, 1, &out);
    ztUNIFORM_SetFormat(out, ztSL_FLOAT, 1); /* it points at floats */
    ztKERNEL_FUNCTION_AddUniformArgument(kernel, "factor", ztTYPE_FLOAT, 1, &factor);
    const uint32_t start = ztSHADER_NewTempRegs(shader, 1, ztTYPE_UINT),
                   by = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT);
    const uint32_t place = ztSHADER_NewTempRegs(shader, 1, ztTYPE_UINT),
                   value = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT);
    ztKERNEL_FUNCTION_AddArgument(kernel, -1, start, ztSL_ENABLE_X, ztARGUMENT_IN);
    ztKERNEL_FUNCTION_AddArgument(kernel, -1, by, ztSL_ENABLE_X, ztARGUMENT_IN);
    ztKERNEL_FUNCTION_AddKernelFunctionProperties(kernel, ztKERNEL_REQUIRED_GROUP_SIZE, 3,
                                                  size); /* if it has one */

    ztSHADER_BeginKernelFunction(shader, kernel); /* the body, up to its RET */
    ztSHADER_AddOpcode(shader, ztSL_MUL, place, ztSL_ENABLE_X, ztSL_UINT, high, 0);
    ztSHADER_AddSourceAttributeFormatted(shader, id, ztSL_SWIZZLE_XXXX, 0, ztSL_UINT);
    ztSHADER_AddSourceConstantFormatted(shader, &four, ztSL_UINT);
    ztSHADER_AddOpcode(shader, ztSL_LOAD, value, ztSL_ENABLE_X, ztSL_FLOAT, high, 0);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, start, ztSL_SWIZZLE_XXXX, ztSL_UINT, high);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, place, ztSL_SWIZZLE_XXXX, ztSL_UINT, high);
    ztSHADER_AddOpcode(shader, ztSL_MUL, value, ztSL_ENABLE_X, ztSL_FLOAT, high, 0);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, value, ztSL_SWIZZLE_XXXX, ztSL_FLOAT, high);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, by, ztSL_SWIZZLE_XXXX, ztSL_FLOAT, high);
    ztSHADER_AddOpcode(shader, ztSL_STORE, value, ztSL_ENABLE_X, ztSL_FLOAT, high, 0);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, start, ztSL_SWIZZLE_XXXX, ztSL_UINT, high);
    ztSHADER_AddSource(shader, ztSL_KIND_TEMP, place, ztSL_SWIZZLE_XXXX, ztSL_UINT, high);
    ztSHADER_AddOpcodeConditional(shader, ztSL_RET, ztSL_ALWAYS, 0, 0);
    ztKERNEL_FUNCTION_SetCodeEnd(kernel); /* and the entry part */
    ztSHADER_AddOpcode(shader, ztSL_MOV, start, ztSL_ENABLE_X, ztSL_UINT, high, 0);
    ztSHADER_AddSourceUniformFormatted(shader, out, ztSL_SWIZZLE_XXXX, 0, ztSL_UINT);
    ztSHADER_AddOpcode(shader, ztSL_MOV, by, ztSL_ENABLE_X, ztSL_FLOAT, high, 0);
    ztSHADER_AddSourceUniformFormatted(shader, factor, ztSL_SWIZZLE_XXXX, 0, ztSL_FLOAT);
    ztKERNEL_FUNCTION_GetLabel(kernel, &label);
    ztSHADER_AddOpcodeConditional(shader, ztSL_CALL, ztSL_ALWAYS, label, 0);
    ztSHADER_EndKernelFunction(shader, kernel, 0); /* the bytes of local memory */
    ztSHADER_Pack(shader);
    // The caller owns the shader from here on.
    return LegacyShaderPtr(shader);
}
#pragma GCC diagnostic pop

TEST(LegacyDocs, TheKernelOfThePageRuns) {
    // Lets the page and this file break and indent their lines differently. Anything else must
    // agree to the character.
    const auto withoutSpaces = [](std::string text) {
        std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
        return text;
    };
    const std::string page = projectText("docs/legacy.md");
    const size_t start = page.find("    const uint32_t version[2]");
    const size_t end = page.find("    ztSHADER_LoadKernel(shader", start);
    // If the start is missing, both are npos and this fails. If only the end is missing, this
    // holds, and it takes the next line to notice.
    ASSERT_LT(start, end);
    ASSERT_NE(end, page.npos);
    EXPECT_THAT(withoutSpaces(projectText("tests/bed/legacy/docs_test.cpp")),
                testing::HasSubstr(withoutSpaces(page.substr(start, end - start))));

    const LegacyShaderPtr program = buildKernel();
    for (const uint32_t level : {0, 1, 2}) {
        const uint32_t flags = useKernelLevel(level);
        Kernel kernel(program.get(), "scale");
        ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
        // In the order in which the kernel got them: out, then factor. The run leaves its results
        // in the first.
        std::vector<KernelArgument> arguments = {std::vector{1.0f, 2.0f, 3.0f, 4.0f},
                                                 std::vector{3.0f}};
        // One group of four, as the required group size of the kernel demands.
        kernel.run(arguments, {.global = {4, 1, 1}, .local = {4, 1, 1}});
        EXPECT_THAT(arguments[0].as<float>(), testing::ElementsAre(3, 6, 9, 12)) << level;
    }
}

TEST(LegacyDocs, TheLocalVariablesOfThePageBelongToAGroup) {
    const std::string page = projectText("docs/legacy.md");
    const size_t start = page.find("MUL u7.x, #group_id.z"), end = page.find("```", start);
    ASSERT_LT(start, end);
    // The body reads u8 but never sets it, so the lines of the page must put the address of the
    // group's local memory there. Each invocation stores its number in the whole range at its
    // local place, waits for the others, and fetches the number from the mirrored place: local id
    // 5 reads at byte 124 - 20 = 104, where 26 wrote.
    const LegacyShaderPtr program = parseLegacy(R"(kernels args(1)
        attribute uint3 #global_id
        attribute uint3 #local_id
        attribute uint3 #group_id
        uniform uint3 #num_groups flags(12)
        uniform uint #local flags(7)
        kernel k(global data = u6.x) size(32, 1, 1) {
            MUL u9.x, #local_id.x, 4u
            MUL u10.x, #global_id.z, 128u
            MUL u11.x, #global_id.y, 64u
            ADD u10.x, u10.x, u11.x
            ADD u10.x, u10.x, #global_id.x
            STORE u10.x, u8.x, u9.x
            BARRIER
            SUB u9.x, 124u, u9.x
            LOAD u9.x, u8.x, u9.x
            MUL u10.x, u10.x, 4u
            STORE u9.x, u6.x, u10.x
            RET
        } entry {
        )" + page.substr(start, end - start) + "}");
    // In bytes. The body uses 128 of them, four for each of its 32 invocations.
    program->kernelFunctions[0]->localMemorySize = 256;
    for (const char* chip : {"full", "full+88"}) {
        useChip(chip);
        ztGetHWCaps()->localMemorySize = 32768;
        for (const uint32_t level : {0, 1, 2}) {
            for (const uint32_t optimizes : {0u, uint32_t{ztLINK_OPTIMIZE}}) {
                // The flag is taken out first, so that the inner loop alone decides whether the
                // linker optimizes.
                const uint32_t flags = useKernelLevel(level) & ~ztLINK_OPTIMIZE;
                Kernel kernel(program.get(), "k");
                // Captured around the link alone, which must print nothing.
                hepTestCaptureConsole();
                ASSERT_EQ(kernel.link(flags | optimizes), ztSTATUS_OK);
                EXPECT_EQ(hepTestTakeConsole(), "");
                const bool hasCount =
                    tzc::uniformsOf(kernel.shader()).find([](const ztUNIFORM* uniform) {
                        return uniform->category == ztUNIFORM_WORK_GROUP_COUNT;
                    });
                EXPECT_EQ(hasCount, level == 2);
                std::vector<KernelArgument> arguments = {std::vector<uint32_t>(256)};
                // 64 * 2 * 2 makes 256 invocations, one for each element, in eight groups of 32.
                // Groups that shared their local memory could spoil each other's numbers.
                kernel.run(arguments, {.global = {64, 2, 2}, .local = {32, 1, 1}});
                const auto data = arguments[0].as<uint32_t>();
                // Mirrored within its group: element 37 is the sixth of the group that starts at
                // 32, so it holds 32 + 31 - 5 = 58.
                for (uint32_t i = 0; i < data.size(); ++i)
                    ASSERT_EQ(data[i], i / 32 * 32 + 31 - i % 32) << chip << level << optimizes;
            }
        }
    }
}
