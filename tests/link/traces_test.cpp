// Whoever has the compiler say all that it does gets the same program.
#include <gmock/gmock.h>

#include <optional>

#include "bed/chip_with.h"
#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "bed/traces.h"
#include "hep_test.h"
#include "link/random_program.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// Joins the machine code of the program's stages, in stage order, into one string of raw bytes, so
// that a single comparison covers both length and content. With the length given, zero bytes in
// the code do not end the copy.
std::string codeOf(const LinkedProgram& program) {
    std::string words;
    for (const TZC_SHADER_EXECUTABLE_PROFILE& stage : program.pep.stages) {
        words.append(reinterpret_cast<const char*>(stage.machineCode),
                     stage.instCount * sizeof(TZC_MC_INST));
    }
    return words;
}

// Returns all that the library can say of a program.
std::string sayAbout(const std::vector<std::string>& texts, CompileSetup setup) {
    // Keeps the shaders alive for both links, which are handed only raw pointers.
    std::vector<ShaderPtr> owned;
    std::vector<NUR_Shader*> shaders;
    for (const std::string& text : texts)
        shaders.push_back(owned.emplace_back(readShader(text)).get());
    // Has to be linked before the option words below are set, as the traced link is compared with
    // it.
    const LinkedProgram quiet(shaders, setup);
    EXPECT_EQ(quiet.complaint, "");

    const OptionWord optimizer(ztOPTION_DUMP_OPTIMIZER, 1),
        verbose(ztOPTION_DUMP_OPTIMIZER_VERBOSE, 1), codegen(ztOPTION_DUMP_CODEGEN_VERBOSE, 1),
        tables(ztOPTION_DUMP_HASH_TABLES, 1), code(ztOPTION_DUMP_FINAL_IR, 1),
        uniforms(ztOPTION_DUMP_UNIFORM, 1);
    // The setup is a copy, so the caller's options stay as they were. The leading space parts the
    // traces from options already given.
    setup.options += " " + allTraces();
    // Capturing starts after the quiet link, so the returned text comes from the traced one alone.
    hepTestCaptureConsole();
    const LinkedProgram told(shaders, setup);
    const std::string said = hepTestTakeConsole();
    EXPECT_EQ(told.complaint, "");
    EXPECT_TRUE(codeOf(told) == codeOf(quiet));
    return said;
}

// Values of the chip's own, in an order that leaves gaps for others.
constexpr const char* kOwnValues[] = {R"(VK:vertex
vec4 in layout(location=0) place; int in gl_VertexIndex; int in gl_InstanceIndex;
vec4 out gl_Position; vec4 out layout(location=0) tint;
vec4[4] global a; int global i; vec4 global t;
function @twice(void)() {
    ADD     t, t, t
    RET
}
function @main(void)() {
    MOV     a[0], place
    MUL     a[1], place, 2.0
    MUL     a[2], place, 3.0
    MUL     a[3], place, 4.0
    AND_BITWISE i, gl_VertexIndex, 3
    MOV     t, a[i.x]
    CALL    @twice
    MOV     gl_Position, t
    AND_BITWISE i, gl_InstanceIndex, 1
    MOV     a[i.x], t
    MOV     t, a[1]
    CALL    @twice
    ADD     tint, a[0], t
    RET
})",
                                      R"(VK:fragment
vec4 in layout(location=0) tint;
int in gl_SampleID; vec2 in gl_SamplePosition; int in gl_SampleMaskIn;
vec4 out layout(location=0) color; int out gl_SampleMask;
float global f;
function @main(void)() {
    CONVERT f, gl_SampleID
    MUL     color, tint, f.x
    ADD     color.xy, color.xy, gl_SamplePosition
    MOV     gl_SampleMask, gl_SampleMaskIn
    RET
})"};

// sayAbout compares the code; the phrase looked for in each case shows that the trace in question
// was reached at all.
TEST(Traces, ChangeNoProgram) {
    const TZC_HW_CONFIG idsApart = chipWith({{TZC_HW_VERTEX_ID_INPUTS, false}}, "full");
    EXPECT_THAT(sayAbout({kOwnValues[0], kOwnValues[1]}, {.chip = idsApart}),
                AllOf(HasSubstr("color:[VertexId.x]"), HasSubstr("color:[samplepos.xy]")));
    // Needs a program whose coloring has to start over: a seed, size or option that lets it
    // succeed at once makes this case fail.
    EXPECT_THAT(
        sayAbout(randomPairText(1, {.instCount = 120}), {.options = "-RA:regs:12:trace:0x3f"}),
        HasSubstr("restart the coloring with spills"));
    EXPECT_THAT(sayAbout(RandomInterfaces(1, true, true).texts, {.chip = useChip("full")}),
                HasSubstr("Dump hash table performance"));

    // Declared only here, so that the cases above run without them.
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, /*always*/ 3);
    std::vector<std::string> texts =
        randomPairText(2, {.instCount = 40, .level = 4, .calls = false, .precisions = true});
    // Swaps what stands before the first colon and keeps the rest: a text opening with VK:vertex
    // would open with ES32:vertex.
    for (std::string& text : texts) text.replace(0, text.find(':'), "ES32");
    EXPECT_THAT(sayAbout(texts, {.chip = chipWith({TZC_HW_DUAL16}, "full")}),
                HasSubstr("highpvec2"));
}

}  // namespace
