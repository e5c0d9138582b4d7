// What a link says of mistakes in tessellation, geometry, images, textures and kernels. Those of
// other subjects are in drivers_test.cpp.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/option_word.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/optimizer.h"
#include "tzc/legacy/patch.h"

namespace {

// Flags for the tests that do not choose a level of the linker. Tests that run over kLevels take
// theirs from useLevel, which returns the flags that go with the level it is given, so a test
// should not mix the two for one link.
constexpr uint32_t kFlags = ztLINK_DEAD_CODE | ztLINK_OPTIMIZE;
// What one level refuses another may only warn of or pass over. Loops over this list therefore
// often compare with ztNURCG_FULL_LINKER or ztNURCG_LEGACY to choose the expected status or
// reason. The order is of no importance, since each round builds programs of its own.
constexpr uint32_t kLevels[] = {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER};

// An empty reason stands for silence, and OK with a reason for a warning.
std::string faultOf(LegacyProgram& program, uint32_t flags, ztSTATUS status,
                    const std::string& reason) {
    // Only the link is captured, so what parsing or changing the program printed before does not
    // count. The result is empty if the link did as expected, and otherwise tells the status and
    // the console text. Callers compare it with "", so a failing test prints what the linker
    // really said.
    hepTestCaptureConsole();
    const ztSTATUS given = program.link(flags);
    const std::string console = hepTestTakeConsole();
    const std::string said = "status " + std::to_string(given) + ", said: " + console;
    // The status comes first: a fitting message with another status is still a fault.
    if (given != status) return said;
    // The text of a failure is judged by faultOfReport, not by the rules for warnings below.
    if (status != ztSTATUS_OK) return faultOfReport(console, status, reason);
    // Silence means an empty console, so an unexpected warning fails the test even where the link
    // succeeds. A warning has to be exactly one line. The reason is a regular expression, and
    // since a dot matches no line break, "Warning " and the reason must stand in the same line.
    // "reads vertex 2, and .* have 2 vertices" thus leaves out the words between.
    const bool isRight = reason.empty()
                             ? console.empty()
                             : std::ranges::count(console, '\n') == 1 &&
                                   std::regex_search(console, std::regex("Warning .*" + reason));
    return isRight ? "" : said;
}

// The first stage of most programs here. Its output v at location 0 is what kControl and kGeometry
// read. kFragment reads g instead, so a test that puts the two side by side without a stage
// between has to rename one of them.
const std::string kVertex =
    "vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
    "output float4 v location(0) = t2\n MOV t1, a\n MOV t2, a.wzyx";
// It takes g flat, as kEvaluation and kGeometry write it. Both sides have to agree on name,
// location and interpolation for a row without changes to stay silent.
const std::string kFragment =
    "fragment\n attribute float4 g flat location(0)\n output float4 color location(0) = t1\n"
    "MOV t1, g";
// A control stage for patches of 3 vertices. The outer levels fill t2 to t5, one register for each
// of the 4 elements, and the inner ones t6 and t7, so MOV t4.x is gl_TessLevelOuter[2]. The number
// of the vertex goes through i10.x, which makes the linker follow a temp to find gl_InvocationID.
// Many tests replace pieces of this text, so a changed space or number here can leave their
// patterns without a match.
const std::string kControl =
    "tcs layout(3)\n attribute float4 v pervertex location(0)\n attribute int gl_InvocationID\n"
    "output float4 c pervertex location(0) = t1\n output float gl_TessLevelOuter[4] patch = t2\n"
    "output float gl_TessLevelInner[2] patch = t6\n MOV i10.x, gl_InvocationID.x\n"
    "ATTR_LD t9, v, i10.x\n ATTR_ST t1, t9, i10.x\n MOV t2.x, 1.0\n MOV t3.x, 2.0\n"
    "MOV t4.x, 3.0\n MOV t5.x, 4.0\n MOV t6.x, 1.0\n MOV t7.x, 1.0";
// The first three numbers of the layout are primitiveMode, vertexSpacing and ordering, as the rows
// that spoil them show. It reads the vertices 0 and 2 of c. 2 is the last one of the 3 that
// kControl writes, so a smaller patch there makes this stage read too far.
const std::string kEvaluation =
    "tes layout(0, 0, 2, 0)\n attribute float4 c pervertex location(0)\n"
    "attribute float3 gl_TessCoord\n output float4 gl_Position = t1\n"
    "output float4 g flat location(0) = t2\n ATTR_LD t1, c, 0\n ATTR_LD t2, c, 2\n"
    "MUL t2.xyz, t2, gl_TessCoord";
// The layout gives invocations, maxVertices, inputPrimitive and outputPrimitive. Two vertices are
// emitted, where three are allowed. g is written once, in front of the first EMIT_VERTEX, and that
// counts for the second one too: the unchanged text links in silence.
const std::string kGeometry =
    "geometry layout(1, 3, 3, 5)\n attribute float4 v pervertex location(0)\n"
    "output float4 gl_Position = t1\n output float4 g flat location(0) = t2\n"
    "ATTR_LD t1, v, 0\n ATTR_LD t2, v, 1\n EMIT_VERTEX\n ATTR_LD t1, v, 2\n EMIT_VERTEX";

// Every row spoils one stage of an otherwise right pipeline, by a replacement in its text, and
// tells what the link must say. With "layout(2)" for kControl, for instance, the control stage
// writes 2 vertices and kEvaluation still reads vertex 2: the link succeeds and warns. The rows
// with an empty reason mark the border on the other side, such as a fourth outer level that a
// triangle does not need.
TEST(LegacyMistakes, TellWhatIsWrongWithPatchesAndPrimitives) {
    constexpr ztSTATUS kInvalid = ztSTATUS_INVALID_DATA;
    const struct {
        // A reference and no copy, because the loop below compares its address with those of
        // kControl, kEvaluation, kGeometry and kFragment to find out which stage the row changes.
        // A string by value would match none of them.
        const std::string& stage;
        // from is a regular expression and to its replacement, in which $& stands for the text
        // that was matched. The dots in "layout.3." match the parentheses, which would otherwise
        // need escapes. Every match is replaced: without EMIT_VERTEX the geometry stage emits
        // nothing at all, though its text has two of them.
        const char *from, *to;
        ztSTATUS status;
        // A pattern as well, as faultOf takes it. The ones that end in a line break want the
        // message to stop there, so that a flag is named and no alternative to it. Brackets in
        // names are written as dots.
        const char* reason;
    } rows[] = {
        {kControl, "", "", ztSTATUS_OK, ""},
        {kControl, "layout.3.", "", kInvalid, "outputVertices is 0"},
        {kControl, "layout.3.", "layout(33)", kInvalid, "gives patches of 33 vertices, of at most"},
        {kControl, "layout.3.", "layout(2)", ztSTATUS_OK, "reads vertex 2, and .* have 2 vertices"},
        {kControl, "Outer.4.", "Outer[2]", ztSTATUS_OK, "2 elements of gl_TessLevelOuter, .* 3"},
        {kControl, "Outer.4.", "Outer[8]", kInvalid, "'gl_TessLevelOuter' with 8 elem.* most 4"},
        {kControl, "patch = t2", "= t2", kInvalid,
         "'gl_TessLevelOuter' .* ztOUTPUT_FLAG_PER_PATCH\n"},
        {kControl, "c pervertex", "c", kInvalid, "'c' .*PER_PATCH, and no .*PER_VERTEX_ARRAY"},
        {kControl, "c pervertex", "v pervertex", ztSTATUS_FAILED, "has an input and an output 'v'"},
        {kControl, "v pervertex", "v", kInvalid, "'v', .* ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY\n"},
        {kControl, "v, i10.x", "v, 40", kInvalid, "names the vertex 40, .* at most 32"},
        {kControl, "t9, i10.x", "t9, 3", kInvalid, "names the vertex 3, and a patch gets 3"},
        {kControl, "t9, i10.x", "t9, 0", ztSTATUS_OK, "vertex 0, and writes .* gl_InvocationID"},
        {kControl, "ATTR_ST t1", "ATTR_ST t9", kInvalid, "stores to temp 9, which is no output's"},
        {kControl, "v, i10.x", "v", kInvalid, "ATTR_LD .* has no second source"},
        {kControl, "gl_InvocationID", "gl_PrimitiveID", ztSTATUS_OK,
         "stores to the vertex gl_PrimitiveID, and writes that of its gl_InvocationID"},
        {kControl, "ATTR_LD t9, v, i10.x\n ATTR_ST t1, t9", "ATTR_ST t1, v", ztSTATUS_OK,
         "ATTR_ST .* reads 'v' of the first vertex: ATTR_LD names others"},
        {kControl, "attribute int", "uniform float4 u[3]\n ATTR_LD t9, u, 1\n$&", kInvalid,
         "ATTR_LD .* takes the uniform 'u', which has no vertices"},
        {kControl, "ATTR_ST t1, t9, i10.x", "", ztSTATUS_OK, "control stage never writes .* 'c'"},
        {kControl, "t9, i10.x", "gl_InvocationID.x, t9.x", ztSTATUS_OK,
         "the integer gl_InvocationID to 'c', of floats: the vertex comes second"},
        {kControl, "MOV t2.x, 1.0", "output float4 p patch = t20\n ATTR_ST t20, t9, i10.x\n$&",
         kInvalid, "names a vertex of 'p', which the patch has once"},
        {kControl, "MOV t2.x, 1.0", "output float4 p patch = t20\n ATTR_ST t20, t9, 1\n$&",
         kInvalid, "names a vertex of 'p', which the patch has once"},
        {kControl, "MOV t2.x, 1.0", "output float4 p patch = t20\n ATTR_ST t20, t9, 0\n$&",
         ztSTATUS_OK, ""},
        {kControl, "MOV t2.x, 1.0", "output float4 p[1] patch = t20\n ATTR_ST t20, t9, i10.x\n$&",
         ztSTATUS_OK, ""},
        {kControl, "MOV t2.x, 1.0", "output float4 p patch = t20\n ATTR_ST t20, t9, 0.0\n$&",
         ztSTATUS_OK, ""},
        {kControl, "MOV t4.x, 3.0", "", ztSTATUS_OK, "never writes gl_TessLevelOuter.2., which"},
        {kControl, "MOV t5.x, 4.0", "", ztSTATUS_OK, ""},  // a triangle has three sides
        {kControl, "MOV t6.x, 1.0", "", ztSTATUS_OK, "never writes gl_TessLevelInner.0., which"},
        {kEvaluation, "c pervertex", "c", kInvalid, "'c', .*PER_VERTEX_ARRAY, and no .*PER_PATCH"},
        {kEvaluation, "c pervertex", "c patch", ztSTATUS_NO_MATCHING_OUTPUT,
         "reads 'c' of the patch, and the tessellation control stage writes it for each vertex"},
        {kEvaluation, "0, 0, 2, 0", "3, 0, 2, 0", kInvalid, "the primitiveMode 3"},
        {kEvaluation, "0, 0, 2, 0", "0, 4, 2, 0", kInvalid, "the vertexSpacing 4"},
        {kEvaluation, "0, 0, 2, 0", "0, 0, 3, 0", kInvalid, "the ordering 3"},
        {kEvaluation, "c, 2", "c, -1", kInvalid, "ATTR_LD .* names the vertex -1"},
        {kEvaluation, "c, 2", "c, 2.0", kInvalid, "ATTR_LD .* names a vertex by a float"},
        {kEvaluation, "c, 2", "c, 3", ztSTATUS_OK, "reads vertex 3, and .* have 3 vertices"},
        {kEvaluation, "ATTR_LD t2, c, 2",
         "attribute int gl_PatchVerticesIn\n JMP.L on, gl_PatchVerticesIn.x, 4\n"
         "ATTR_LD t2, c, 3\n on:",
         ztSTATUS_OK, ""},
        {kGeometry, "", "", ztSTATUS_OK, ""},
        {kGeometry, "ATTR_LD t2, v, 1", "", ztSTATUS_OK, "geometry stage never writes .* 'g'"},
        {kGeometry, "t1, v, 0", "t1, 0, v", kInvalid, "takes 'v' for the number of a vertex"},
        {kGeometry, "v pervertex", "v", kInvalid, "'v', .* ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY\n"},
        {kGeometry, "1, 3, 3, 5", "0, 3, 3, 5", kInvalid, "has 0 invocations of up to 3"},
        {kGeometry, "1, 3, 3, 5", "128, 3, 3, 5", kInvalid, "has 128 invocations"},
        {kGeometry, "1, 3, 3, 5", "1, 512, 3, 5", kInvalid, "up to 512 vertices"},
        {kGeometry, "1, 3, 3, 5", "1, -1, 3, 5", kInvalid, "has no maxVertices"},
        {kGeometry, "1, 3, 3, 5", "1, 3, 5, 5", kInvalid, "inputPrimitive 5 and"},
        {kGeometry, "1, 3, 3, 5", "1, 3, 3, 3", kInvalid, "outputPrimitive 3, and"},
        {kGeometry, "1, 3, 3, 5", "1, 1, 3, 5", ztSTATUS_OK,
         "emits 2 .* 1 by the .* layout.geometry"},
        {kGeometry, "ATTR_LD t1, v, 2\n EMIT_VERTEX",
         "MOV i9.x, 0\n on: ATTR_LD t1, v, i9.x\n EMIT_VERTEX\n ADD i9.x, i9.x, 1\n"
         "JMP.L on, i9.x, 3",
         ztSTATUS_OK, "emits 4 vertices, and may emit 3"},
        {kGeometry, "ATTR_LD t1, v, 2\n EMIT_VERTEX",
         "MOV i9.x, 2\n on: ATTR_LD t1, v, i9.x\n EMIT_VERTEX\n ADD i9.x, i9.x, 1\n"
         "JMP.L on, i9.x, 4",
         ztSTATUS_OK, "reads vertex 3 in a loop, and its primitives have 3"},
        {kGeometry, "EMIT_VERTEX", "", ztSTATUS_OK, "emits no vertex"},
        {kGeometry, "ATTR_LD t1, v, 2", "", ztSTATUS_OK, "without writing its gl_Position"},
        {kGeometry, "ATTR_LD t1, v, 2", "ATTR_ST t1, t2, 2", kInvalid, "only tessellation control"},
        {kGeometry, "ATTR_LD t2, v, 1", "MOV t2, v", ztSTATUS_OK,
         "MOV .* reads 'v' of the first vertex: ATTR_LD names others"},
        {kGeometry, "ATTR_LD t2, v, 1", "output float4 h = t5\n MOV t5, 1.0\n ATTR_LD t2, v, 1",
         ztSTATUS_OK, "emits a vertex without writing its h"},
        {kGeometry, "ATTR_LD t1, v, 0\n ATTR_LD t2, v, 1\n EMIT_VERTEX\n ATTR_LD t1, v, 2",
         "output float4 h = t5\n MOV i9.x, 1\n ATTR_LD t2, v, 1\n MOV t5, 1.0\n"
         "on: ATTR_LD t1, v, i9.x\n EMIT_VERTEX\n ADD i9.x, i9.x, 1\n"
         "JMP.L on, i9.x, 3\n MOV t5, 1.0\n ATTR_LD t1, v, 0",
         ztSTATUS_OK, "emits a vertex without writing its h"},
        {kGeometry, "ATTR_LD t1, v, 0\n ATTR_LD t2, v, 1\n EMIT_VERTEX\n ATTR_LD t1, v, 2",
         "output float4 h = t5\n MOV i9.x, 1\n ATTR_LD t2, v, 1\n on: MOV t5, 1.0\n"
         "ATTR_LD t1, v, i9.x\n EMIT_VERTEX\n ADD i9.x, i9.x, 1\n"
         "JMP.L on, i9.x, 3\n MOV t5, 1.0\n ATTR_LD t1, v, 0",
         ztSTATUS_OK, ""},
        {kGeometry, "ATTR_LD t1, v, 2", "output int gl_Layer = t5\n ATTR_LD t1, v, 2", ztSTATUS_OK,
         "geometry stage never writes its output 'gl_Layer'"},
        {kGeometry, "ATTR_LD t1, v, 2\n EMIT_VERTEX",
         "output int gl_Layer = t5\n ATTR_LD t1, v, 2\n EMIT_VERTEX\n MOV i5.x, 1", ztSTATUS_OK,
         "writes its gl_Layer behind the last EMIT_VERTEX"},
        {kGeometry, "ATTR_LD t1, v, 2\n EMIT_VERTEX",
         "output int gl_Layer = t5\n MOV i9.x, 1\n on: ATTR_LD t1, v, i9.x\n EMIT_VERTEX\n"
         "MOV i5.x, 1\n ADD i9.x, i9.x, 1\n JMP.L on, i9.x, 3",
         ztSTATUS_OK, ""},
        {kGeometry, "ATTR_LD t2, v, 1",
         "attribute int gl_PrimitiveIDIn\n I2F t2, gl_PrimitiveIDIn.x", ztSTATUS_OK, ""},
        {kGeometry, "ATTR_LD t2, v, 1", "attribute int gl_PrimitiveID\n I2F t2, gl_PrimitiveID.x",
         kInvalid, "'gl_PrimitiveID', .* the input is gl_PrimitiveIDIn"},
        {kFragment, "MOV t1, g", "attribute float gl_PointSize\n MOV t1, gl_PointSize.x", kInvalid,
         "'gl_PointSize', which is no input there"},
        {kFragment, "MOV t1, g", "attribute int gl_InvocationID\n I2F t1, gl_InvocationID.x",
         kInvalid, "'gl_InvocationID', which only tessellation control and geometry"},
        {kFragment, "float4 g", "float4 g pervertex", kInvalid,
         "'g', whose ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY is for tessellation and geometry"},
        {kFragment, "MOV t1, g", "ATTR_LD t1, g, 0", kInvalid, "only tessellation and geometry"},
        {kGeometry, "ATTR_LD t2, v, 1", "ATTR_LD t2, v, 1\n KILL", kInvalid,
         "KILL stands in the geometry shader, and only fragment has it"},
        {kFragment, "MOV t1, g", "LOAD_L t1, 0u, 0u", kInvalid, "only work groups have it"},
    };
    useChip("full");
    for (const auto& [stage, from, to, status, reason] : rows) {
        // An empty pattern would match in front of every character, so it is taken as a sign to
        // leave the text alone.
        const std::string changed = *from ? replaced(stage, from, to) : stage;
        LegacyProgram program({kVertex});
        // A row for either tessellation stage needs both of them, the changed one and its intact
        // partner. Other rows, also those for kFragment, go through the geometry stage, whose g is
        // flat like the input of kFragment.
        if (&stage == &kControl || &stage == &kEvaluation) {
            // The stage that is not under test keeps its own text, so only one mistake is in the
            // program.
            program.add(parseLegacy(&stage == &kControl ? changed : kControl));
            program.add(parseLegacy(&stage == &kEvaluation ? changed : kEvaluation));
        } else {
            program.add(parseLegacy(&stage == &kGeometry ? changed : kGeometry));
        }
        program.add(parseLegacy(&stage == &kFragment ? changed : kFragment));
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "") << from << " -> " << to;
    }
}

// The evaluation stage reads the position through gl_in, so the control stage has to store it for
// each vertex. Declaring the output is not enough: without the ATTR_ST the link warns, and with it
// the program is right.
TEST(LegacyMistakes, APositionIsStoredForTheStageThatReadsIt) {
    useChip("full");
    // Only the read of vertex 0 changes. The color still comes from c, so the rest of the pipeline
    // stays as it was.
    const std::string evaluation = replaced(kEvaluation, "ATTR_LD t1, c, 0",
                                            "attribute float4 gl_in.gl_Position pervertex\n"
                                            "ATTR_LD t1, \"gl_in.gl_Position\", 0");
    // The first round declares gl_Position and leaves t20 unwritten. The second writes it from t9,
    // which kControl has loaded from v before, at the vertex of the invocation.
    for (const std::string store : {"", "ATTR_ST t20, t9, i10.x"}) {
        const std::string control =
            kControl + "\n output float4 gl_Position pervertex = t20\n " + store;
        LegacyProgram program({kVertex, control, evaluation, kFragment});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          store.empty() ? "control stage never writes .* 'gl_Position'" : ""),
                  "");
    }
}

// The size of the patches that come in can be set in the shader's record instead of in its text.
// It is held to a limit as the layout is: 77 is far above the 32 that the messages for the control
// stage name as the most.
TEST(LegacyMistakes, PatchesOfTheDriverHaveALimitToo) {
    useChip("full");
    LegacyProgram program({kVertex, kControl, kEvaluation, kFragment});
    ztSHADER* control = program.shaders[ztHINTS_STAGE_TESS_CONTROL].get();
    // Without this flag the number in inputPatchVertices would not count.
    control->tcsInputVerticesPatched = true;
    control->inputPatchVertices = 77;
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_INVALID_DATA, "takes patches of 77 vertices"), "");
}

// Code that asks how many vertices there are may read one that not all patches have.
TEST(LegacyMistakes, AVertexMayBeMissingInThePatchesOfTheDriver) {
    useChip("full");
    // Vertex 7 exists only in patches of 8 or more, so the same text is right or wrong by the
    // number that is set below.
    const std::string reading = replaced(kControl, "v, i10.x", "v, 7");
    // The jump leaves the shader's work out where gl_PatchVerticesIn is less than 8, so the read
    // of vertex 7 is not reached with 3 vertices. The label has to stand at the very end, behind
    // the writes of the levels.
    const std::string asking = replaced(reading, "ATTR_LD",
                                        "attribute int gl_PatchVerticesIn\n"
                                        "JMP.L few, gl_PatchVerticesIn.x, 8\n ATTR_LD") +
                               "\n few:";
    // Invocations from 2 on skip the read. With patches of 2 vertices the invocations 0 and 1 then
    // read the vertices 0 and 1, which exist.
    const std::string jumping =
        replaced(kControl, "ATTR_LD", "JMP.GE few, gl_InvocationID.x, 2\n ATTR_LD") + "\n few:";
    // The first row spells out its tuple type, from which the list gets the type of the others.
    // kControl runs once for each of its 3 output vertices, so with 2 vertices coming in the last
    // invocation names vertex 2. That is found through i10.x and through gl_InvocationID.x alike.
    // As a patch of another size might come later, these are warnings and the link succeeds.
    for (const auto& [control, count, reason] :
         {std::tuple(reading, 3, "names the vertex 7 of patches that have 3"),
          {reading, 8, ""},
          {asking, 3, ""},
          {kControl, 2, "names the vertex 2 of patches that have 2, by gl_InvocationID"},
          {replaced(kControl, "v, i10.x", "v, gl_InvocationID.x"), 2, "2, by gl_InvocationID"},
          {kControl, 3, ""},
          {jumping, 2, ""}}) {
        LegacyProgram program({kVertex, control, kEvaluation, kFragment});
        ztSHADER* shader = program.shaders[ztHINTS_STAGE_TESS_CONTROL].get();
        shader->tcsInputVerticesPatched = true;
        // This has to be set before the link, which compares the vertices that the code names with
        // it.
        shader->inputPatchVertices = count;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << control << count;
    }
}

// A program that needs a stage the chip lacks must fail and name the missing feature. The control
// and geometry stages get a uniform to read as well, so the stage without hardware also has
// something to be given.
TEST(LegacyMistakes, AChipWithoutAStageIsNamed) {
    for (const auto& [feature, name] : {std::pair(TZC_HW_TESSELLATION, "TZC_HW_TESSELLATION"),
                                        {TZC_HW_GEOMETRY, "TZC_HW_GEOMETRY"}}) {
        // A copy of the chip's description is changed here, one feature for each round, beginning
        // again from the full chip so that the second round has tessellation back.
        TZC_HW_CONFIG chip = useChip("full");
        setChipFeature(chip, feature, false);
        (void)ztInitGLSLCaps(ztGetGLSLCaps());
        const std::string use = "uniform float4 scale\n MUL t1, t1, scale\n";
        LegacyProgram program({kVertex});
        // The chip has to lack the very stage that is used: a geometry program would not show that
        // tessellation is missing.
        if (feature == TZC_HW_GEOMETRY) {
            program.add(
                parseLegacy(replaced(kGeometry, "EMIT_VERTEX", (use + "EMIT_VERTEX").c_str())));
        } else {
            // The addition is appended to the code of kControl and multiplies t1, its output c.
            // The evaluation stage is added unchanged, since a control stage has to have one
            // behind it.
            program.add(parseLegacy(kControl + "\n" + use));
            program.add(parseLegacy(kEvaluation));
        }
        program.add(parseLegacy(kFragment));
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_LIMIT_EXCEEDED,
                          std::string("the chip has no ") + name),
                  "");
    }
    // The chip is shared by the tests of this process, and some of the later ones, such as
    // AColourIsNoMatrix, call no useChip themselves. They must not find one without a geometry
    // stage.
    useChip("full");
}

// A size in inputPatchVertices that is not marked as patched is ignored, and code that asks for
// gl_PatchVerticesIn would then see another number than the one set. The link says so: the code
// gets 3, and the 16 do not count.
TEST(LegacyMistakes, ThePatchesOfTheApplicationAreTheDriversToDescribe) {
    useChip("full");
    // The number of vertices becomes the first outer level, so the answer is really used and
    // cannot be dropped as dead code.
    const std::string asking = replaced(kControl, "MOV t2.x, 1.0",
                                        "attribute int gl_PatchVerticesIn\n"
                                        "I2F t2.x, gl_PatchVerticesIn.x");
    for (const bool isPatched : {false, true}) {
        LegacyProgram program({kVertex, asking, kEvaluation, kFragment});
        ztSHADER* control = program.shaders[ztHINTS_STAGE_TESS_CONTROL].get();
        control->inputPatchVertices = 16;
        // The only difference between the two rounds. 16 is within the limit for patches, so with
        // the flag there is nothing to say.
        control->tcsInputVerticesPatched = isPatched;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isPatched ? "" : "gl_PatchVerticesIn is 3, .* 16, do not count without"),
                  "");
    }
}

// In D3D itself the control stage says how patches are cut up.
TEST(LegacyMistakes, APatchOfAnyClientIsCutUpAsItsEvaluationStageSays) {
    useChip("full");
    // One state word for each client. They are compared at the end.
    std::vector<uint32_t> told;
    for (const std::string client : {"client(6)", "client(1) language(DX) version(4, 0)"}) {
        // A function, because the same program is needed twice: legacyLinksRight builds its own
        // from it, and the state buffer is read from another one that this test keeps.
        const auto add = [&](LegacyProgram& program) {
            for (const std::string& stage : {kVertex, kControl, kEvaluation, kFragment}) {
                // Only the text of kEvaluation has this layout, so the other three stages pass
                // through unchanged. The new one has 1 for both primitiveMode and vertexSpacing,
                // where kEvaluation itself has 0.
                const std::string text =
                    replaced(stage, "layout.0, 0, 2, 0.", "layout(1, 1, 2, 0)");
                // The pattern matches the name of the stage at the start of the text, and $& puts
                // it back with the client behind it: "vertex" becomes "vertex client(6)". All four
                // stages get the same client, as a program with several draws a warning.
                program.add(parseLegacy(replaced(text, "^[a-z]+", ("$& " + client).c_str())));
            }
            // The patches that come in have 3 vertices, as many as the control stage reads.
            program.shaders[ztHINTS_STAGE_TESS_CONTROL]->inputPatchVertices = 3;
            program.shaders[ztHINTS_STAGE_TESS_CONTROL]->tcsInputVerticesPatched = true;
        };
        EXPECT_EQ(legacyLinksRight(add, {}), "") << client;
        // This program is linked for its states alone. That it draws the right thing was checked
        // just before.
        LegacyProgram program;
        add(program);
        ASSERT_EQ(faultOf(program, kFlags, ztSTATUS_OK, ""), "") << client;
        // stateBufferSize counts bytes, and the commands are words of 4 bytes.
        const std::span commands(program.state.stateBuffer, program.state.stateBufferSize / 4);
        // The word looked for is followed by the value that describes how patches are cut up, and
        // that one is kept for the comparison.
        const auto tessellator = std::ranges::find(commands, 0x080152C0u);
        // This has to end the test and not just fail it, since the next line reads behind the
        // place that was found.
        ASSERT_NE(tessellator, commands.end()) << client;
        told.push_back(tessellator[1]);
    }
    // Both rounds have added their word when this line is reached, because the assertions above
    // leave the test at once. The same evaluation layout must give the same state whichever client
    // the shaders are for.
    EXPECT_EQ(told[0], told[1]);
}

// ztLAYOUT_UNDECLARED stands for one.
TEST(LegacyMistakes, AGeometryShaderRunsOnceUnlessItSaysMore) {
    // Two invocations are an ordinary number, and -1 leaves the number undeclared. 0 is something
    // else: it is refused in the table of mistakes for geometry stages.
    for (const char* layout : {"2, 3, 3, 5", "-1, 3, 3, 5"})
        EXPECT_EQ(legacyLinksRight({kVertex, replaced(kGeometry, "1, 3, 3, 5", layout), kFragment}),
                  "")
            << layout;
}

// Where a builder function takes no format, the operand is a float's.
TEST(LegacyMistakes, AVertexIsAnIntegerWhateverItsFormat) {
    // Both name the same register, once with the format of integers and once with that of floats.
    // The loop writes it as i9.x, so the second case hands ATTR_LD the bits of an integer under a
    // float's name.
    for (const std::string vertex : {"i9.x", "t9.x"}) {
        // i9.x runs through 0, 1 and 2, which makes three vertices, as many as the layout allows.
        // A vertex number that was converted from float would be 0 each time, since the bits of 1
        // and 2 are tiny numbers as floats, and the results would differ.
        const std::string loop = "MOV i9.x, 0\n on: ATTR_LD t1, v, " + vertex +
                                 "\n MUL t2, t1, 2.0\n EMIT_VERTEX\n ADD i9.x, i9.x, 1\n"
                                 "JMP.L on, i9.x, 3";
        // Everything in front of the first ATTR_LD is declarations. They are kept, and the loop
        // takes the place of the whole code.
        EXPECT_EQ(legacyLinksRight(
                      {kVertex, kGeometry.substr(0, kGeometry.find("ATTR_LD")) + loop, kFragment}),
                  "")
            << vertex;
    }
}

// Image accesses are checked in two ways: by code that treats an image wrongly, and by changes to
// the record of an image in code that is right. Both run on each level, since the checks must not
// depend on the road a link takes.
TEST(LegacyMistakes, AnImageIsReadInItsOwnShape) {
    constexpr ztSTATUS kInvalid = ztSTATUS_INVALID_DATA;
    // flat has to stay the first uniform, because the second table changes uniforms[0]. The other
    // images differ from it in one respect each: integer texels, a third dimension, layers, or a
    // buffer behind them.
    const std::string head =
        "compute layout(4, 1, 1, 1)\n attribute uint3 #global_id\n uniform image2D flat\n"
        "uniform iimage2D whole\n uniform image3D deep\n uniform image2dArray pages\n"
        "uniform imageBuffer row\n uniform float4 k\n"
        "storageblock S size(16) { float4 m offset(0) }\n ";
    // The code is put behind the declarations. The number of coordinates must fit the type:
    // IMAGE_RD takes two and IMAGE_RD_3D three. A read of flat with u3 needs x and y, so writing
    // u3.xy first is right, and writing only u3.x gets a warning about temp 3. An image is named
    // whole, without a swizzle, and is neither a value nor an address. Texels of another number
    // format are only warned of.
    const std::tuple<const char*, ztSTATUS, const char*> rows[] = {
        {"IMAGE_RD t1, flat, #global_id\n IMAGE_WR t1, flat, #global_id.yx", ztSTATUS_OK, ""},
        {"IMAGE_RD t1, row, #global_id\n IMAGE_WR_3D t1, pages, #global_id", ztSTATUS_OK, ""},
        {"IMAGE_RD_3D t1, deep, #global_id\n STORE t1, S, 0u", ztSTATUS_OK, ""},
        {"MOV u3.xy, #global_id\n MOV u3.z, 2u\n IMAGE_RD_3D t1, deep, u3.xyzz\n STORE t1, S, 0u",
         ztSTATUS_OK, "IMAGE_RD_3D .* the number 2 for a slice, and takes its address"},
        {"ADD u3.xy, #global_id, 1u\n IMAGE_RD t1, flat, u3\n STORE t1, S, 0u", ztSTATUS_OK, ""},
        {"ADD u3.x, #global_id, 1u\n IMAGE_RD t1, flat, u3\n STORE t1, S, 0u", ztSTATUS_OK,
         "reads a component of temp 3, to which nothing writes"},
        {"MOV t1, k\n IMAGE_WR t1, flat, flat", kInvalid, "IMAGE_WR .* image 'flat' for a value"},
        {"ADD t1, k, flat\n STORE t1, S, 0u", kInvalid, "ADD .* the image 'flat' for a value"},
        {"IMAGE_RD t1, deep, #global_id\n STORE t1, S, 0u", kInvalid, "two coord.* type image3D"},
        {"MOV t1, k\n IMAGE_WR t1, pages, #global_id", kInvalid, "two coord.* type image2dArray"},
        {"MOV t1, k\n IMAGE_WR_3D t1, flat, #global_id", kInvalid, "three coord.* type image2D"},
        {"IMAGE_RD t1, k, #global_id\n STORE t1, S, 0u", kInvalid, "'k' for an image.* float4"},
        {"LOAD t1, flat.x, 0u\n STORE t1, S, 0u", kInvalid, "the image 'flat' for an address"},
        {"IMAGE_RD t1, flat.x, #global_id\n STORE t1, S, 0u", kInvalid, "'flat' with .* 0x00"},
        {"MOV t1, k\n IMAGE_WR t1, flat.x, #global_id", kInvalid, "'flat' with .* 0x00"},
        {"IMAGE_RD t1, row.x, #global_id\n STORE t1, S, 0u", kInvalid, "'row' with .* 0x00"},
        {"IMAGE_RD t1, whole, #global_id\n STORE t1, S, 0u", ztSTATUS_OK,
         "a target of floats, and the texels of 'whole' are integers"},
        {"MOV i1, 1\n IMAGE_WR i1, flat, #global_id", ztSTATUS_OK,
         "a target of integers, and the texels of 'flat' are floats"},
    };
    // Each function changes one field of flat in the first program above, which both reads and
    // writes it. That is why read-only and write-only are both told: whichever is set, one of the
    // two accesses breaks it. The lambdas capture nothing, so they convert to plain function
    // pointers.
    const std::tuple<void (*)(ztUNIFORM*), ztSTATUS, const char*> records[] = {
        {[](ztUNIFORM* image) { image->imageTexelFormat = ztIMAGE_RGBA8; }, ztSTATUS_OK, ""},
        {[](ztUNIFORM* image) { image->imageTexelFormat = 14; }, kInvalid, "14 of .* no ztIMAGE"},
        {[](ztUNIFORM* image) { image->category = ztUNIFORM_BLOCK_MEMBER; }, kInvalid,
         "'flat' of the compute shader is a ztUNIFORM_BLOCK_MEMBER, and lies in no block"},
        {[](ztUNIFORM* image) { image->imageTexelFormat = ztIMAGE_R32I; }, kInvalid,
         "of type image2D, and its imageTexelFormat is 9, of other numbers"},
        {[](ztUNIFORM* image) { image->argumentQualifiers = ztQUALIFIER_READ_ONLY; }, ztSTATUS_OK,
         "writes to 'flat', which is ztQUALIFIER_READ_ONLY"},
        {[](ztUNIFORM* image) { image->argumentQualifiers = ztQUALIFIER_WRITE_ONLY; }, ztSTATUS_OK,
         "reads 'flat', which is ztQUALIFIER_WRITE_ONLY"},
    };
    useChip("full");
    for (const uint32_t level : kLevels) {
        // The level has to be chosen before the program is linked, and its flags go with it.
        const uint32_t flags = useLevel(level);
        for (const auto& [code, status, reason] : rows) {
            LegacyProgram program({head + code});
            EXPECT_EQ(faultOf(program, flags, status, reason), "") << code << level;
        }
        for (const auto& [change, status, reason] : records) {
            // The first row is right by itself, so what the link says comes from the change alone.
            LegacyProgram program({head + std::get<0>(rows[0])});
            change(program.shaders[0]->uniforms[0]);
            EXPECT_EQ(faultOf(program, flags, status, reason), "") << reason << level;
        }
    }
}

// The third coordinate of an access is the address of the slice. The unlinked shader that says what
// is right has its number there.
TEST(LegacyMistakes, CodeComputesTheAddressOfASliceFromItsImage) {
    // Each item stores one texel at its own 16 bytes: item 3 writes to offset 48. The texel is (x,
    // 1) in slice 2.
    const std::string head =
        "compute layout(4, 1, 1, 1)\n attribute uint3 #local_id\n uniform image3D deep\n"
        "storageblock S size(64) { float4 m[4] offset(0) }\n MUL u2.x, #local_id.x, 16u\n "
        "MOV u3.x, #local_id.x\n MOV u3.y, 1u\n ";
    const std::string tail = "IMAGE_RD_3D t1, deep, u3.xyzz\n STORE t1, S, u2.x";
    // This works out u3.z as deep.x + 2 * (deep.z >> 16) * deep.y, the start of slice 2. If the
    // upper half of deep.z were 8 and deep.y 256, the slice would begin 4096 behind deep.x. The
    // fields are read as integers by .uint, because a component of an image has no such format of
    // its own.
    const std::string address =
        "RSHIFT u4.x, deep.z.uint, 16u\n MUL u4.x, u4.x, deep.y.uint\n MUL u4.x, u4.x, 2u\n "
        "ADD u3.z, u4.x, deep.x.uint\n ";
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        // This one is not linked. It stays as it was parsed and serves as the measure for the
        // linked program.
        const LegacyProgram numbered({head + "MOV u3.z, 2u\n " + tail});
        LegacyProgram program({head + address + tail});
        // The comparison comes after the link, and would say nothing of it in the other order.
        EXPECT_EQ(faultOf(program, flags, ztSTATUS_OK, ""), "") << level;
        EXPECT_EQ(difference(numbered, program), "") << level;
    }
}

// A sampler_t only says how an image is read.
TEST(LegacyMistakes, AKernelReadsThroughNoSamplerAlone) {
    // IMAGE_SAMPLER belongs to the image access right behind it. Another instruction between the
    // two leaves it without effect, which is a warning. A label between them is refused, since a
    // jump back to it would reach IMAGE_RD without the sampler. Other rows give a sampler where an
    // image is wanted, or the wrong number of coordinates, which in kernels is just a warning.
    const std::tuple<const char*, ztSTATUS, const char*> rows[] = {
        {"TEXLD t10, picture, t9.xy", ztSTATUS_OK, ""},
        {"TEXLD t10, how, t9.xy", ztSTATUS_NOT_A_SAMPLER, "'how', .* of type sampler_t"},
        {"IMAGE_RD t10, how, i9.xy", ztSTATUS_INVALID_DATA, "the sampler 'how' for an image"},
        {"IMAGE_SAMPLER u12, picture, how.x\n IMAGE_RD t10, picture, i9.xy", ztSTATUS_OK, ""},
        {"IMAGE_SAMPLER u12, picture, how.x\n MOV i9, 1\n IMAGE_RD t10, picture, i9.xy",
         ztSTATUS_OK, "IMAGE_SAMPLER .* no image access right behind it"},
        {"IMAGE_SAMPLER u12, picture, how.x\n again:\n IMAGE_RD t10, picture, i9.xy\n "
         "JMP.G again, t10.x, 0.5",
         ztSTATUS_INVALID_DATA, "its label stands between IMAGE_SAMPLER and the IMAGE_RD"},
        {"IMAGE_RD_3D t10, deep, i9", ztSTATUS_OK, ""},
        {"IMAGE_RD t10, deep, i9", ztSTATUS_OK, "two coordinates, and 'deep' is of type image3d_t"},
        {"IMAGE_RD_3D t10, picture, i9", ztSTATUS_OK, "three coordinates, and 'picture' is of"},
        {"IMAGE_RD t10, picture.x, i9.xy", ztSTATUS_OK, "one component of 'picture' for an image"},
    };
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        for (const auto& [read, status, reason] : rows) {
            // The line under test stands between a coordinate in t9 and a STORE of t10, so its
            // result is used and the read is no dead code.
            LegacyProgram program(
                {"kernels\n uniform sampler_t how\n uniform image2d_t picture\n"
                 "uniform image3d_t deep\n"
                 "kernel k(global data = u8.x) size(1, 1, 1) {\n MOV t9, 0.5\n " +
                 std::string(read) + "\n STORE t10, u8.x, 0u\n RET\n }"});
            EXPECT_EQ(faultOf(program, flags, status, reason), "") << read << level;
        }
    }
}

// Only the passes of NUR convert the place of a texel.
TEST(LegacyMistakes, AKernelGivesThePlaceOfATexelInIntegers) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        // The image and the target are the same in both rounds. Just the format of the coordinate
        // changes, from i9.xy to t10.xy, which holds 1.5.
        for (const bool isFloat : {false, true}) {
            LegacyProgram program(
                {std::string(
                     "kernels\n uniform image2d_t picture\n kernel k(global data = u8.x) "
                     "size(1, 1, 1) {\n MOV i9, 1\n MOV t10, 1.5\n IMAGE_RD t11, picture, ") +
                 (isFloat ? "t10.xy" : "i9.xy") + "\n STORE t11, u8.x, 0u\n RET\n }"});
            // Integers are right on every level. With floats the two lower levels warn, and the
            // full linker is silent.
            const bool isTold = isFloat && level != ztNURCG_FULL_LINKER;
            EXPECT_EQ(faultOf(program, flags, ztSTATUS_OK,
                              isTold ? "IMAGE_RD .* the place of a texel has integers" : ""),
                      "")
                << level << isFloat;
        }
    }
}

// Instructions that compute a temp may stand in front of a kernel, and the kernel can use the
// result: u7.x is set there in both rounds. A STORE there is another matter, as u8.x is an
// argument of the kernel, and it is told with the name of the kernel that follows.
TEST(LegacyMistakes, CodeInFrontOfAKernelReachesNoMemory) {
    useChip("full");
    for (const bool isOutside : {false, true}) {
        // The same two instructions go to either place, so only their position decides.
        const std::string body = "MUL u9.x, u7.x, 4u\n STORE u9, u8.x, 0u\n ";
        LegacyProgram program({"kernels\n MOV u7.x, 1u\n " + (isOutside ? body : "") +
                               "kernel k(global data = u8.x) size(1, 1, 1) {\n " +
                               (isOutside ? "" : body) + "RET\n }"});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isOutside ? "STORE stands in front of the kernel 'k'" : ""),
                  "");
    }
}

TEST(LegacyMistakes, ATexelIsWrittenWhole) {
    // Whether a swizzle covers a texel depends on the format. One component is the whole of R32F
    // and a part of RGBA8. With the default format nothing says how many there are, so t1.x
    // passes.
    const std::tuple<uint32_t, const char*, bool> rows[] = {
        {ztIMAGE_RGBA8, "t1", true},
        {ztIMAGE_RGBA8, "t1.x", false},
        {ztIMAGE_R32F, "t1.x", true},
        {ztIMAGE_DEFAULT, "t1.x", true},
    };
    useChip("full");
    for (const auto& [format, texel, isRight] : rows) {
        LegacyProgram program({std::string("compute layout(4, 1, 1, 1)\n uniform image2D flat\n"
                                           "attribute uint3 #global_id\n MOV t1, 1.0\n"
                                           "IMAGE_WR ") +
                               texel + ", flat, #global_id"});
        // The format is set in the record behind the parser, as the text declares only the type of
        // the image.
        program.shaders[0]->uniforms[0]->imageTexelFormat = format;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, isRight ? "" : "'flat' a part of a texel"),
                  "");
    }
}

TEST(LegacyMistakes, AnImageIsMovedWhole) {
    useChip("full");
    // An image may be copied to a temp and read through it, if the copy is complete. One component
    // of the target loses the rest of the description that the later IMAGE_RD needs, so this is an
    // error and no warning.
    for (const auto& [target, status, reason] :
         {std::tuple("u4", ztSTATUS_OK, ""), {"u4.x", ztSTATUS_FAILED, "gets no whole image"}}) {
        // The image is used through u4 alone, so the copy cannot be dropped.
        LegacyProgram program({std::string("compute layout(1, 1, 1, 1)\n uniform image2D flat\n"
                                           "attribute uint3 #global_id\n"
                                           "storageblock data size(16) { float4 a offset(0) }\n"
                                           "MOV ") +
                               target +
                               ", flat\n IMAGE_RD t1, u4, #global_id\n STORE t1, data, 0u"});
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "") << target;
    }
}

// Where a builder function takes no format, the operand is a float's.
TEST(LegacyMistakes, ThePlaceOfATexelIsAnIntegerWhateverItsFormat) {
    // The uniform holds integers and is read as .float. The place wanted is texel (1, 0). Taken
    // for a float, the bits of the integer 1 are about 1.4e-45, and a conversion would make 0 of
    // them and read texel (0, 0). The buffer texture goes the same way as the image.
    for (const uint32_t level : kLevels)
        for (const std::string type : {"image2D", "samplerBuffer"})
            EXPECT_EQ(
                legacyLinksRight({"compute layout(1, 1, 1, 1)\n uniform " + type +
                                  " texels\n uniform int4 numbers = (1, 0, 1, 1)\n"
                                  "storageblock data size(16) { float4 a offset(0) }\n"
                                  "IMAGE_RD t4, texels, numbers.xy.float\n STORE t4, data, 0u"},
                                 {.level = level}),
                "")
                << type << level;
}

// A matrix4x4 would fill t1 to t4, and all four are written here, so that nothing but the type of
// the output is wrong. The limit is one register for a color.
TEST(LegacyMistakes, AColourIsNoMatrix) {
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        LegacyProgram program({kVertex,
                               "fragment\n output matrix4x4 color location(0) = t1\n MOV t1, 1.0\n"
                               "MOV t2, 1.0\n MOV t3, 1.0\n MOV t4, 1.0"});
        EXPECT_EQ(faultOf(program, flags, ztSTATUS_INVALID_DATA, "'color' .* has one register"), "")
            << level;
    }
}

// A texture, its number and its coordinates have rules that depend on its type. The rows are kept
// in groups: fetches of samples, gathers, accesses by integer coordinates, textures by number,
// then pairs of instructions and formats. Near each wrong row there is often a right one that
// differs in a single respect.
TEST(LegacyMistakes, ATextureIsReadInTheWayOfItsKind) {
    constexpr ztSTATUS kInvalid = ztSTATUS_INVALID_DATA;
    // F2I comes last and is therefore instruction 0 of each program, so the code of a row begins
    // at instruction 1. It gives i3 as an integer coordinate next to the floats in g. whole and
    // counts are arrays, for rows that reach beyond the end.
    const std::string head =
        "fragment\n attribute float4 g location(0)\n uniform sampler2D s\n uniform sampler3D deep\n"
        "uniform sampler2DMS several\n uniform samplerBuffer row\n uniform int4 whole[3]\n"
        "uniform float4 size\n"
        "uniform isampler2D counts[2]\n attribute float4 gl_PointCoord\n"
        "uniform sampler2DShadow dark\n output float4 color location(0) = t1\n F2I i3, g\n ";
    // Worked borders: BITRANGE with the offset 2 and 31 bits reaches up to 33, beyond a word of
    // 32. whole has the registers 0 to 2, so whole[1+i3.x] is right for 1 in i3.x and reads
    // register 3 for 2. counts has the samplers 0 and 1, so number 2 is told. A number that a jump
    // may change is followed back to where it was set, also through the arguments of a call.
    const std::tuple<const char*, ztSTATUS, const char*> rows[] = {
        {"TEXFETCH_MS several, 1\n TEXLD t1, several, i3.xy", ztSTATUS_OK, ""},
        {"TEXFETCH_MS several, 1\n TEXLD t1, several, g.xy", ztSTATUS_OK, "a coordinate of floats"},
        {"TEXLD t1, several, i3.xy", kInvalid, "'several', which has several samples, without a"},
        {"TEXFETCH_MS s, 1\n TEXLD t1, s, i3.xy", kInvalid, "'s', which has no samples, with a"},
        {"TEXLD t1, row, g", kInvalid, "the buffer texture 'row', which only IMAGE_RD does"},
        {"IMAGE_RD t1, row, i3", ztSTATUS_OK, ""},
        {"TEXGATHER 3, 0\n TEXLD t1, s, g.xy", ztSTATUS_OK, ""},
        {"TEXGATHER 4, 0\n TEXLD t1, s, g.xy", kInvalid, "takes the component 4 of 's'"},
        {"TEXGATHER 0, 0\n TEXLD t1, deep, g", kInvalid, "not for 'deep', .* type sampler3D"},
        {"TEXGATHER s, 0\n TEXLD t1, s, g.xy", kInvalid, "takes the sampler 's' for a value"},
        {"TEXLD_U t1, s, i3.xy", ztSTATUS_OK, ""},
        {"TEXLD_U t1, s, g.xy", kInvalid, "counts the texels of 's', and its coordinate"},
        {"GET_SAMPLER_LBS i4, s\n I2F t1, i4", ztSTATUS_OK, ""},
        {"GET_SAMPLER_LBS t1, s", ztSTATUS_OK, "the format of floats, and computes integers"},
        {"GET_SAMPLER_LBS i4, whole", ztSTATUS_NOT_A_SAMPLER, "'whole', which is no sampler"},
        {"GET_SAMPLER_LBS i4, g", ztSTATUS_NOT_A_SAMPLER, "'g', which is no sampler"},
        {"GET_SAMPLER_IDX i4.x, size\n TEXLD t1, sampler(0+i4.x), g.xy", ztSTATUS_NOT_A_SAMPLER,
         "'size', which is no sampler"},
        {"GET_SAMPLER_IDX i4.x, dark\n CALL read\n MOV t6, t5\n GET_SAMPLER_IDX i4.x, s\n CALL "
         "read\n"
         "ADD t1, t5, t6\n function read(in i4.x, out t5) {\n TEXLD t5, sampler(0+i4.x), g.xyzz\n"
         "RET\n }",
         ztSTATUS_OK, "shadow textures and others by their numbers"},
        {"TEXLD t1, 1, g.xy", ztSTATUS_NOT_A_SAMPLER, "through a constant, which is no sampler"},
        {"MOV t4, g\n TEXLD t1, t4, g.xy", ztSTATUS_OK, "the floats in temp 4 for the number of a"},
        {"GET_SAMPLER_IDX i4.x, s\n TEXLD t1, i4.x, g.xy", ztSTATUS_OK, ""},
        {"GET_SAMPLER_IDX i4.x, row\n IMAGE_RD t1, i4, i3", kInvalid,
         "'row', of type samplerBuffer, which has no number"},
        {"SAMPLER_ASSIGN i4.x, row\n IMAGE_RD t1, i4, i3", kInvalid, "'row', .* no number"},
        {"GET_SAMPLER_IDX i4, row, 1\n IMAGE_RD t1, i4, i3", kInvalid, "'row', .* no number"},
        {"GET_SAMPLER_IDX i4, row\n IMAGE_RD t1, i4, i3", ztSTATUS_OK, ""},
        {"SAMPLER_ASSIGN i4.x, s\n TEXLD t1, sampler(0+i4.x), g.xy", ztSTATUS_OK, ""},
        {"MOV t4, g\n TEXLD t1, sampler(0+t4.x), g.xy", ztSTATUS_OK,
         "number is in temp 4, and no GET_SAMPLER_IDX gives it"},
        {"GET_SAMPLER_IDX i4.x, s\n MOV t5, g\n CALL read\n MOV t1, t6\n"
         "function read(in i4.x, in t5, out t6) {\n TEXLD t6, sampler(0+t5.x), t5.xy\n RET\n }",
         ztSTATUS_OK, "TEXLD .* number is in temp 5"},
        {"MOV i4.x, 1\n TEXLD t1, sampler(0+i4.x), g.xy", ztSTATUS_OK, "number is in temp 4"},
        {"GET_SAMPLER_IDX i4.x, counts, 2\n TEXLD i5, sampler(0+i4.x), g.xy\n I2F t1, i5",
         ztSTATUS_OK, "names the sampler 2 of 'counts', which has 2"},
        {"GET_SAMPLER_IDX i4.x, counts, i3.x\n TEXLD i5, sampler(0+i4.x), g.xy\n I2F t1, i5",
         ztSTATUS_OK, ""},
        {"GET_SAMPLER_IDX i4.x, counts, 0\n JMP.EQ over, g.x, 0\n GET_SAMPLER_IDX i4.x, counts, 1\n"
         "over:\n TEXLD i5, sampler(0+i4.x), g.xy\n I2F t1, i5",
         ztSTATUS_OK, "by a jump, and always reads the last one, 'counts'"},
        {"GET_SAMPLER_IDX i4.x, s\n TEXLD t1, sampler(0+i4.x), g.xy\n JMP.EQ over, g.x, 0\n"
         "GET_SAMPLER_IDX i4.x, counts, 1\n TEXLD i5, sampler(0+i4.x), g.xy\n I2F t1, i5\n over:",
         ztSTATUS_OK, ""},
        {"GET_SAMPLER_IDX i4.x, counts, i3.x\n TEXLD t1, sampler(0+i4.x), g.xy", ztSTATUS_OK,
         "integers through 'counts' into a target of floats"},
        {"MUL t1, g, gl_PointCoord.xyyy", ztSTATUS_OK, ""},
        {"FWIDTH t1, g", ztSTATUS_OK, ""},
        {"FWIDTH t1, size", ztSTATUS_OK, "FWIDTH .* always 0: the uniform 'size' is the same"},
        {"MUL t1, g, gl_PointCoord.xyzz", ztSTATUS_OK, "component z of 'gl_PointCoord', .* has 2"},
        {"BITRANGE i4.x, 2, 4\n MOV t1, g", kInvalid, "BITRANGE .* no BITEXTRACT or BITINSERT"},
        {"MOV t1, g\n CMAD t1.xy, g, g.yxwz", kInvalid, "CMAD .* no second one behind it"},
        {"BITRANGE i4.x, 2, 31\n BITEXTRACT i4.x, i3.x\n I2F t1, i4.x", ztSTATUS_OK, "up to 33"},
        {"CMP.Z t1, g, 0.5\n MOV t2.x, 0.0\n CMP.NZ t1, g, 1.0", ztSTATUS_OK, "only in a pair"},
        {"CMP.Z t1, g, 0.5\n CMP.NZ t1, g, 1.0", ztSTATUS_OK, ""},
        {"MOV t1, g\n SET.Z t1, g, 0.5\n SET.NZ t1.xyz, g, 1.0", ztSTATUS_OK,
         "the two SET of a select .* enable different components"},
        {"SET.NZ t1, g", ztSTATUS_OK, ""},
        {"CONV t1, i3, int", ztSTATUS_OK, ""},
        {"MUL t1, g, whole[i3.x].xyzw.float", ztSTATUS_OK, "bits of an integer for a float"},
        {"MOV t1, g[i3.x]", ztSTATUS_OK, "'g' through an index, and it is no array"},
        {"MOV i3.x, 1\n I2F t1, whole[1+i3.x]", ztSTATUS_OK, ""},
        {"MOV i3.x, 2\n I2F t1, whole[1+i3.x]", ztSTATUS_OK, "reads register 3 of 'whole', .* 3"},
        {"MOV i3.x, -1\n I2F t1, whole[i3.x]", ztSTATUS_OK, "reads register -1 of 'whole'"},
    };
    useChip("full");
    for (const auto& [code, status, reason] : rows) {
        // kVertex calls its output v, and the fragment code here reads g at the same location, so
        // the name is changed on the vertex side.
        LegacyProgram program({replaced(kVertex, "float4 v", "float4 g"), head + code});
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "") << code;
    }
    LegacyProgram program({kVertex, head + "CONV t1, i3, int"});
    // A text can give CONV a known format only, so a number that is none is written into the
    // instruction afterwards. Index 1 is the CONV, behind the F2I of the shared head, and source 1
    // is its format.
    tzc::sl::setSource(program.shaders[ztHINTS_STAGE_FRAGMENT]->code[1], 1, tzc::sl::constant(77));
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, "the format 77 of its source"), "");
}

// Setting the names succeeds in all four cases, and what differs is the warning. A chip without
// stream out can still have a vertex shader store its results, but not a geometry shader.
TEST(LegacyMistakes, OnlyAVertexShaderStoresWhatTheChipDoesNotCapture) {
    for (const bool captures : {true, false}) {
        // The name of the chip takes a feature by its number behind it, "full+" to add and "full-"
        // to remove it, so the two rounds differ in this one feature.
        useChip((captures ? "full+" : "full-") + std::to_string(TZC_HW_STREAM_OUT));
        for (const std::string& text : {kVertex, kGeometry}) {
            const LegacyShaderPtr shader = parseLegacy(text);
            const char* name = "gl_Position";
            // The shader was parsed before this, so the console has the words of the one call
            // below.
            hepTestCaptureConsole();
            EXPECT_EQ(ztSHADER_SetTransformFeedbackVarying(shader.get(), 1, &name, 0), ztSTATUS_OK);
            // Silence is expected where the chip captures, and for the vertex shader also where it
            // does not.
            EXPECT_EQ(hepTestTakeConsole().empty(), captures || text == kVertex) << text;
        }
    }
}

TEST(LegacyMistakes, OnlyAChipThatCapturesTakesNamesAfterALink) {
    // The three calls come one after another on the same linked shader, so each one finds the
    // names that the call before has left. The first sets a name, and the third changes it.
    const char* const names[] = {"gl_Position", "gl_Position", "v"};  // the second changes nothing
    for (const bool captures : {true, false}) {
        useChip((captures ? "full+" : "full-") + std::to_string(TZC_HW_STREAM_OUT));
        // With ztLINK_SEPARATE_STAGES the names may still be set after the link. Without it they
        // would wait for another link.
        for (const uint32_t alone : {0u, uint32_t{ztLINK_SEPARATE_STAGES}}) {
            LegacyProgram program({kVertex});
            ASSERT_EQ(program.link(kFlags | alone), ztSTATUS_OK);
            // By reference, so that the address of name is a place in names. The first two have
            // the same text, and comparing the strings could not tell them apart.
            for (const char* const& name : names) {
                hepTestCaptureConsole();
                EXPECT_EQ(ztSHADER_SetTransformFeedbackVarying(program.shaders[0].get(), 1, &name,
                                                               ztFEEDBACK_INTERLEAVED),
                          ztSTATUS_OK);
                const std::string console = hepTestTakeConsole();
                // The order of the cases matters. A repeated name is silent whatever the chip is.
                // A chip that captures nothing comes next, because no link of any kind helps
                // there, and only then does the way of linking count.
                const char* reason = &name == &names[1] ? ""
                                     : !captures        ? "no later link takes them"
                                     : alone            ? ""
                                                        : "only the next link takes that";
                EXPECT_EQ(console.empty(), !*reason) << console;
                // An empty reason is found at the start of any text, so for silence the line above
                // does the checking.
                EXPECT_NE(console.find(reason), console.npos) << console;
            }
        }
    }
}

// Names for feedback are lost where the chip is able to capture and the level does not write
// states for it. Without stream out there are no such states to miss, and without names there is
// nothing to capture, so both are silent.
TEST(LegacyMistakes, OnlyLevel2TellsTheChipWhatItCaptures) {
    for (const bool captures : {true, false}) {
        for (const uint32_t level : kLevels) {
            useChip((captures ? "full+" : "full-") + std::to_string(TZC_HW_STREAM_OUT));
            const uint32_t flags = useLevel(level);
            // No names at all is the counterpart: the call is made in the same way, with a count
            // of 0, and the link must not warn.
            for (const uint32_t count : {0u, 1u}) {
                LegacyProgram program({kVertex});
                const char* name = "gl_Position";
                ASSERT_EQ(ztSHADER_SetTransformFeedbackVarying(program.shaders[0].get(), count,
                                                               &name, ztFEEDBACK_INTERLEAVED),
                          ztSTATUS_OK);
                // The three conditions have to hold together. On the full linker the states are
                // written, so nothing is lost.
                const bool isLost = count && captures && level != ztNURCG_FULL_LINKER;
                EXPECT_EQ(faultOf(program, flags, ztSTATUS_OK,
                                  isLost ? "states capture nothing from the vertex shader" : ""),
                          "")
                    << level;
            }
        }
    }
}

// The slots of the vertex stage's textures lie where the chip's description puts them.
TEST(LegacyMistakes, TexturesNeedSlotsOfTheChip) {
    // Each texture is declared and also read into t1, so it is in use and takes a slot. With the
    // name "first" and a count of 2 the text gets first0 and first1.
    const auto reading = [](std::string text, const char* name, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            const std::string texture = name + std::to_string(i);
            text += "\n uniform sampler2D " + texture + "\n TEXLD t9, " + texture +
                    ", t1\n ADD t1, t1, t9";
        }
        return text;
    };
    // count is the number of textures in each of the two stages, so 8 make 16 together, which is
    // maxStageSamplers, and 9 make 18. slots is how many the chip has in all, and ofFragment how
    // many of them belong to the fragment stage. The vertex stage begins behind those: with 16 of
    // the fragment stage its second texture lies in slot 17, which fits among 18 slots and is
    // outside of 17.
    const struct {
        uint32_t level, count;
        // areShared says whether the stages draw on one set of slots. If they do, their textures
        // are added up, and 9 in each are too many. If they do not, the same 9 pass. isPipeline
        // chooses linkAsPipeline, which must count in the same way.
        bool areShared, isPipeline;
        uint32_t slots, ofFragment;
        ztSTATUS status;
        const char* reason;
    } rows[] = {
        {0, 8, true, false, 32, 16, ztSTATUS_OK, ""},
        {0, 9, true, false, 32, 16, ztSTATUS_LIMIT_EXCEEDED, "than the maxStageSamplers that the"},
        {0, 9, true, false, 16, 16, ztSTATUS_LIMIT_EXCEEDED, "more textures than the chip has"},
        {0, 8, true, true, 32, 16, ztSTATUS_OK, ""},
        {0, 9, true, true, 32, 16, ztSTATUS_LIMIT_EXCEEDED, "than the maxStageSamplers that the"},
        {0, 9, false, true, 32, 16, ztSTATUS_OK, ""},
        {0, 1, false, false, 64, 31, ztSTATUS_OK, ""},
        {0, 1, false, false, 64, 32, ztSTATUS_LIMIT_EXCEEDED, "vertex .* than have slots up to 31"},
        {2, 1, false, false, 64, 31, ztSTATUS_OK, ""},
        {2, 1, false, false, 64, 32, ztSTATUS_FAILED, "TEXLD.* cannot name slot 32"},
        {2, 2, false, false, 18, 16, ztSTATUS_OK, ""},
        {2, 2, false, false, 17, 16, ztSTATUS_OK, "vertex stage lies in slot 17 .* are 17 slots"},
    };
    for (const auto& row : rows) {
        // Without this feature the slots of a stage follow from the numbers in the description.
        // The changes below go to a local copy of it, which becomes the chip's by useCaps.
        TZC_HW_CONFIG chip = useChip("full-" + std::to_string(TZC_HW_SAMPLER_BASE_STATES));
        ztHW_SetFeature(&chip.caps, TZC_HW_UNIFIED_SAMPLERS, row.areShared);
        chip.caps.samplerCount = row.slots;
        chip.caps.maxStageSamplers = 16;
        // All stages get 16 first, and the fragment stage its own number after that. In the other
        // order the row's value would be overwritten.
        std::ranges::fill(chip.caps.stageSamplerCount, 16);
        chip.caps.stageSamplerCount[ztHINTS_STAGE_FRAGMENT] = row.ofFragment;
        useCaps(chip.caps);
        const uint32_t flags = useLevel(row.level);
        // The textures of the two stages have different names, so that none is shared between them
        // and counted once.
        LegacyProgram program(
            {reading(kVertex, "first", row.count),
             reading("fragment\n output float4 color location(0) = t1\n MOV t1, 1.0", "second",
                     row.count)});
        // faultOf calls link itself and cannot link as a pipeline, so its checks are done by hand
        // here.
        hepTestCaptureConsole();
        const ztSTATUS status =
            row.isPipeline ? program.linkAsPipeline(flags) : program.link(flags);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(status, row.status) << row.reason;
        EXPECT_EQ(std::ranges::count(console, '\n'), *row.reason ? 1 : 0) << console;
        // An empty pattern matches any text. That a right row is silent is seen by the count of
        // lines above.
        EXPECT_TRUE(std::regex_search(console, std::regex(row.reason))) << console;
    }
}

TEST(LegacyMistakes, AFunctionThatWasClearedHasNoTemps) {
    useChip("full");
    // Nothing calls f, whose arguments lie in temps 0 to 2. The main code uses temps 8 and 9 and
    // leaves those below them free.
    const std::string text =
        "vertex\n attribute float4 a\n output float4 gl_Position = t8\n output float v = t9\n"
        "function f(in t0, in t1, out t2) {\n ADD t2, t0, t1\n RET\n }\n MOV t8, a\n MOV t9.x, a.x";
    LegacyProgram program;
    program.add(parseLegacy(text));
    // This runs before the link and may move temps and remove the function. The record of f is
    // then still looked at by the checks of the link, which must not complain of arguments in
    // temps that are gone.
    ASSERT_EQ(ztSHADER_PackRegister(program.shaders[0].get()), ztSTATUS_OK);
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, ""), "");
}

// A fragment shader may write gl_SampleMask on each level, but just the full linker passes it on.
// Elsewhere the output is dropped, and the link succeeds with a warning, since the picture may
// still be what was wanted.
TEST(LegacyMistakes, OnlyOneRoadHandsOnTheSampleMask) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        LegacyProgram program({kVertex,
                               "fragment\n output float4 color location(0) = t1\n"
                               "output int gl_SampleMask = t2\n MOV t1, 1.0\n MOV i2.x, 3"});
        EXPECT_EQ(
            faultOf(program, flags, ztSTATUS_OK,
                    level == ztNURCG_FULL_LINKER ? "" : "'gl_SampleMask', which only level 2"),
            "");
    }
}

TEST(LegacyMistakes, AChipWithoutGathersReadsNothing) {
    const std::string fragment =
        "fragment\n attribute float4 v location(0)\n uniform sampler2D s\n"
        "output float4 color location(0) = t1\n TEXGATHER 1, 0\n TEXLD t1, s, v.xy";
    // The full linker is left out. These two levels do not fail on a chip without gathers: they
    // leave the read out and say so.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR}) {
        for (const bool hasGathers : {true, false}) {
            // TEXGATHER belongs to the extended instructions, so the chip loses those as a whole.
            useChip(hasGathers ? "full" : "full-" + std::to_string(TZC_HW_EXTENDED_INSTS));
            const uint32_t flags = useLevel(level);
            LegacyProgram program({kVertex, fragment});
            EXPECT_EQ(faultOf(program, flags, ztSTATUS_OK,
                              hasGathers ? "" : "needs TEXGATHER, .* the texture is not read"),
                      "")
                << level << hasGathers;
        }
    }
}

// An atomic operation gives back one component of 32 bits. The rows vary its target, its format
// and its value, one at a time, and all of them are warnings.
TEST(LegacyMistakes, AnAtomicOperationChangesOneWord) {
    const std::string head =
        "compute layout(4, 1, 1, 1)\n storageblock S size(16) { uint4 m offset(0) }\n ";
    // Only an exchange is sure with floats, since it moves bits and does not add them. ATOMCMPXCHG
    // with the constant 7 compares with 7 and writes 7, so it changes nothing and is told. The
    // same with 0 passes.
    const std::pair<const char*, const char*> rows[] = {
        {"ATOMADD u2.x, S.x, 1u", ""},
        {"ATOMADD t2.x, S.x, 1.0", "takes integers, and of floats only ATOMXCHG is sure"},
        {"ATOMXCHG t2.x, S.x, 1.0", ""},
        {"ATOMCMPXCHG u2.x, S.x, 0u", ""},
        {"ATOMCMPXCHG u2.x, S.x, 7u", "expects the value that it writes"},
        {"ATOMADD u2.xy, S.x, 1u", "writes several components, and gives one"},
        {"ATOMADD t2.x, S.x, 1u", "the bits of an integer for a float"},
        {"ATOMADD temp.char(2).hp.x, S.x, 1u", "a target of less than 32 bits"},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program({head + code});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << code;
    }
    // The first row is right, so that the qualifier set below is the one thing to complain of.
    LegacyProgram program({head + std::get<0>(rows[0])});
    // The qualifier belongs to the member m, and the message speaks of its block S.
    program.shaders[0]->variables[0]->variableQualifiers = ztQUALIFIER_READ_ONLY;
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, "'S', whose members are ztQUALIFIER_READ_ONLY"),
              "");
}

// Nothing converts the value.
TEST(LegacyMistakes, AShortStoreTakesTheLowBitsOfAnInteger) {
    // t3 holds the sine as a float, and i4 the same number made an integer. A store of bytes
    // copies the low bits of what the register holds, so temp 3 would give a piece of a float and
    // temp 4 a proper number.
    useChip("full");
    const std::string head =
        "compute layout(4, 1, 1, 1)\n storageblock S size(16) { uint4 m offset(0) }\n"
        "uniform float k\n SIN t3.x, k.x\n F2I i4.x, t3.x\n ";
    // The percent sign stands for the number of the temp. STORE has its value in the target, and
    // STORE1 in its second source, so each form is checked where its value is. temp 5 in the
    // second form is just the place for its result.
    for (const char* store :
         {"STORE temp.char(%).hp.x, S.x, 0u", "STORE1 temp.char(5).hp.x, S.x, temp.char(%).hp.x"})
        for (const char* temp : {"3", "4"}) {
            LegacyProgram program({head + replaced(store, "%", temp)});
            // The first character of the temp's number tells the float apart from the integer.
            EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                              *temp == '3' ? "takes the floats in temp 3 for integers" : ""),
                      "")
                << store;
        }
}

// An index reaches as far as the array around the structure, which only its records tell.
TEST(LegacyMistakes, AnArrayOfStructuresHasARecordWithDimensions) {
    // The uniforms are the array lights, then lights[0] with place and color, then lights[1] with
    // the same. So uniform 3 is lights[0].color, and uniform(3+i2.x) reads from there through an
    // index. How far the index may go follows from the lengths, parents and categories of these
    // records, and each function breaks one of them.
    const std::tuple<void (*)(ztSHADER*), const char*, ztSTATUS> rows[] = {
        {[](ztSHADER*) {}, "", ztSTATUS_OK},
        {[](ztSHADER* shader) {
             // With no dimension the record of lights is no array any more, though its elements
             // are still there.
             shader->uniforms[0]->arrayDimCount = 0;
             shader->uniforms[0]->arrayLength = 1;
         },
         "reads 'lights.0..color' through an index, and no record", ztSTATUS_OK},
        {[](ztSHADER* shader) {
             // The members lose their parent, so nothing leads from color up to the array around
             // it.
             for (ztUNIFORM* uniform : tzc::uniformsOf(shader))
                 if (uniform->category == ztUNIFORM_NORMAL) uniform->parent = -1;
         },
         "reads 'lights.0..color' through an index, and no record", ztSTATUS_OK},
        {[](ztSHADER* shader) { shader->uniforms[1]->category = ztUNIFORM_NORMAL; },
         "'lights.0.' .* has members, and the category ztUNIFORM_NORMAL", ztSTATUS_OK},
        {[](ztSHADER* shader) { shader->uniforms[0]->arrayLength = 3; },
         "'lights' .* has 3 elements, and records of 2", ztSTATUS_OK},
        {[](ztSHADER* shader) { shader->uniforms[0]->arrayLength = 1; },
         "'lights' .* has the length 1, and records of 2", ztSTATUS_INVALID_DATA},
    };
    useChip("full");
    for (const auto& [spoil, reason, status] : rows) {
        LegacyProgram program(
            {kVertex,
             "fragment\n attribute float4 v location(0)\n output float4 o location(0) = t1\n"
             "uniform struct lights[2] { float4 place  float4 color }\n"
             "F2I i2.x, v.x\n MOV t1, uniform(3+i2.x)"});
        // The records are changed after parsing, which gives them all right, and before the link,
        // which reads them.
        spoil(program.shaders[ztHINTS_STAGE_FRAGMENT].get());
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "");
    }
}

TEST(LegacyMistakes, ABlockHasAnAddressOfItsOwn) {
    useChip("full");
    const std::string text = kVertex +
                             "\n uniformblock B size(16) { float4 m offset(0) }\n"
                             "uniformblock C size(16) { float4 n offset(0) }\n"
                             "storageblock S size(16) { float4 o offset(0) }";
    for (const bool isElement : {false, true}) {
        // C names B as the block before it in both rounds. With auxHalf 1 it is an element behind
        // B in an array of blocks and may use B's address. With -1 it is a block by itself, and
        // then that is a mistake.
        LegacyProgram program({text});
        // Index 1 is C, as blocks are kept in the order of the text.
        ztUNIFORM_BLOCK* block = program.shaders[0]->uniformBlocks[1];
        block->description.prevBlock = 0;
        block->auxHalf = isElement ? 1 : -1;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isElement ? "" : "'C' .* names a prevBlock, whose address it shares"),
                  "");
    }
    LegacyProgram program({text});
    // A storage block refers by this index to the uniform that holds its address.
    const uint32_t address = program.shaders[0]->storageBlocks[0]->uniformIndex;
    EXPECT_EQ(
        ztUNIFORM_SetFlags(program.shaders[0]->uniforms[address], ztUNIFORM_FLAG_USED_IN_SHADER),
        ztSTATUS_OK);
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, "'S' .* has no ztUNIFORM_KIND_STORAGE_BLOCK"),
              "");
}

// One entry is announced and none is given. The call must refuse that before it reads the entry,
// and say why. There is no link here, so faultOfReport judges the message directly.
TEST(LegacyMistakes, ADirectiveSaysWhatItLacks) {
    ztPATCH_DIRECTIVE* list = nullptr;
    hepTestCaptureConsole();
    EXPECT_EQ(ztCreateNP2TextureDirective(1, nullptr, &list), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT, "given no entries"),
              "");
}

TEST(LegacyMistakes, AnObjectIsNotLinkedInThePlaceOfItsProgram) {
    useChip("full");
    // This shader has the main code and calls f, which it only declares. The body comes from the
    // other shader when the two are merged.
    const LegacyShaderPtr main = parseLegacy(
        "fragment flags(0x800000)\n attribute float4 v location(0)\n"
        "output float4 color = t1\n function f(in t5, out t6)\n MOV t5, v\n CALL f\n MOV t1, t6");
    LegacyProgram program(
        {kVertex, "fragment\n function f(in t1, out t2) {\n MOV t2, t1\n RET\n }"});
    // The shader with the main code goes first. The result is a third shader in merged, while the
    // object in the program stays what it was, a function without a main.
    ztSHADER *all[] = {main.get(), program.shaders[ztHINTS_STAGE_FRAGMENT].get()}, *merged;
    ASSERT_EQ(ztSHADER_MergeShader(2, all, &merged), ztSTATUS_OK);
    // What is linked here is the object and not merged, a mistake that is easily made with a list
    // of shaders. The link still succeeds, so the warning is the only sign of it.
    EXPECT_EQ(
        faultOf(program, kFlags, ztSTATUS_OK, "the fragment shader has no main: it was merged"),
        "");
}

// The two features go together, and a description with one of them is contradictory. The link
// warns of it even for a program as plain as kVertex, which computes with no integers.
TEST(LegacyMistakes, AChipWithIntegersHasBothFeatures) {
    TZC_HW_CONFIG chip = useChip("full");
    setChipFeature(chip, TZC_HW_TORVE0, false);
    LegacyProgram program({kVertex});
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, "TZC_HW_INTEGER, and not TZC_HW_TORVE0"), "");
    // Puts the consistent chip back for the tests behind this one.
    useChip("full");
}

TEST(LegacyMistakes, AnOffsetStaysAmongItsStructures) {
    useChip("full");
    // uniform(5) is lights[1].place. One register on is lights[1].color, which still belongs to
    // the array. Two registers on is behind the last structure, and the link fails.
    for (const uint32_t offset : {1, 2}) {
        LegacyProgram program(
            {"vertex\n uniform struct lights[2] { float4 place  float4 color }\n"
             "output float4 gl_Position = t1\n MOV t1, uniform(5)"});
        ztSL_INSTRUCTION& inst = program.shaders[0]->code[0];
        // The operand stays as it is but for the offset, which is put into the parsed instruction.
        tzc::sl::setSource(inst, 0, tzc::sl::sourceOf(inst, 0).atOffset(offset));
        const bool fits = offset == 1;
        EXPECT_EQ(faultOf(program, kFlags, fits ? ztSTATUS_OK : ztSTATUS_FAILED,
                          fits ? "" : "the offset 2 from 'lights.1..place' .* leads out of"),
                  "");
    }
}

TEST(LegacyMistakes, WhatTheApplicationLooksForIsThereOnceOnEveryRoad) {
    const std::string head = "vertex\n attribute float4 a\n output float4 gl_Position = t1\n";
    // In each row the first uniform gets the location 3 and the second the number of the row. An
    // array takes one location for every element: y at 4 covers 4 to 6 and leaves 3 to x, y at 1
    // covers 1 to 3 and takes it. In the third row y comes first and covers 3 to 5, so x at 5 lies
    // within it.
    const std::tuple<std::string, int32_t, const char*> rows[] = {
        {"uniform float4 x\n uniform float4 y[3]\n MUL t1, x, y[2]", 4, ""},
        {"uniform float4 x\n uniform float4 y[3]\n MUL t1, x, y[2]", 3, "has the location 3, wh"},
        {"uniform float4 y[3]\n uniform float4 x\n MUL t1, x, y[2]", 5, "has the location 5, wh"},
        {"uniform float4 x\n uniform float4 y[3]\n MUL t1, x, y[2]", 1, "has the location 3, wh"},
    };
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        for (const auto& [code, location, reason] : rows) {
            LegacyProgram program({head + code});
            program.shaders[0]->uniforms[0]->location = 3;
            program.shaders[0]->uniforms[1]->location = location;
            // Two uniforms that begin at the same location give another status than ranges that
            // merely overlap. In these rows only a second location of 3 is the first kind.
            const ztSTATUS status = !*reason        ? ztSTATUS_OK
                                    : location == 3 ? ztSTATUS_FAILED
                                                    : ztSTATUS_LOCATION_USED_TWICE;
            EXPECT_EQ(faultOf(program, flags, status, reason), "") << code << level;
        }
        // A structure begins where its first member does.
        LegacyProgram structure(
            {head + "uniform struct s { float4 a  float4 b }\n ADD t1, \"s.a\", \"s.b\""});
        // The structure and its member a get the location 1, and b gets 2. Sharing a number is
        // right between a structure and its first member, and is no clash.
        for (int32_t i = 0; i < 3; ++i)
            structure.shaders[0]->uniforms[i]->location = std::max(i, 1);
        EXPECT_EQ(faultOf(structure, flags, ztSTATUS_OK, ""), "") << level;
        // The link must not give the structure another location than the application set.
        EXPECT_EQ(structure.shaders[0]->uniforms[0]->location, 1) << level;
        // Whoever comes first, and in whichever stage.
        for (const bool isArrayFirst : {true, false}) {
            // The flag is used as an index: with true the vertex stage gets y and the fragment
            // stage x, and with false the other way round. Both stages use what they declare.
            const char* uniforms[] = {"uniform float4 x\n", "uniform float4 y[3]\n"};
            LegacyProgram program({head + uniforms[isArrayFirst] + "MUL t1, a, uniform(0)",
                                   std::string("fragment\n output float4 color = t1\n") +
                                       uniforms[!isArrayFirst] + "MOV t1, uniform(0)"});
            // Whichever stage it is in, y gets 3 and so covers 3 to 5, and x gets 5. The message
            // must name x and y in the same order in both rounds.
            program.shaders[isArrayFirst ? 0 : ztHINTS_STAGE_FRAGMENT]->uniforms[0]->location = 3;
            program.shaders[isArrayFirst ? ztHINTS_STAGE_FRAGMENT : 0]->uniforms[0]->location = 5;
            // The legacy level keeps the uniforms of the stages apart, so the same location in two
            // stages is no clash there.
            const bool isApart = level == ztNURCG_LEGACY;
            EXPECT_EQ(faultOf(program, flags, isApart ? ztSTATUS_OK : ztSTATUS_LOCATION_USED_TWICE,
                              isApart ? "" : "'x' has the location 5, which 'y' has too"),
                      "")
                << isArrayFirst << level;
        }
        // Two blocks with different names are parsed, so that each has an address of its own and
        // is really read.
        LegacyProgram twins({head + "uniformblock B size(16) { float4 m offset(0) }\n"
                                    "uniformblock C size(16) { float4 m offset(0) }\n"
                                    "LOAD t1, B, 0\n LOAD t2, C, 0\n ADD t1, t1, t2"});
        // The names have one character, so writing this one makes a second block B. The legacy
        // level warns of it, and the others fail.
        twins.shaders[0]->uniformBlocks[1]->name[0] = 'B';
        const bool isLegacy = level == ztNURCG_LEGACY;
        EXPECT_EQ(faultOf(twins, flags, isLegacy ? ztSTATUS_OK : ztSTATUS_FAILED,
                          isLegacy ? "'B' .* has the name of another one" : "two blocks 'B'"),
                  "")
            << level;
    }
}

TEST(LegacyMistakes, EachSideOfATriangleHasAColour) {
    // The vertex stage writes the front color in t2 and the back color in t3. A missing back color
    // is a mistake only if the fragment shader is two-sided. A missing front color is one in
    // either case, as the last two rows show.
    const std::tuple<const char*, bool, const char*> rows[] = {
        {"MOV t2, a\n MOV t3, a", true, ""},
        {"MOV t2, a", false, ""},
        {"MOV t2, a", true, "never writes its output 'gl_BackColor'"},
        {"MOV t3, a", true, "never writes its output 'gl_FrontColor'"},
        {"MOV t3, a", false, "never writes its output 'gl_FrontColor'"},
    };
    useChip("full");
    for (const uint32_t level : kLevels)
        for (const auto& [code, isTwoSided, reason] : rows) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program({std::string("vertex\n attribute float4 a\n"
                                               "output float4 gl_Position = t1\n"
                                               "output float4 gl_FrontColor = t2\n"
                                               "output float4 gl_BackColor = t3\n MOV t1, a\n") +
                                       code,
                                   "fragment\n attribute float4 #VaryingColor\n"
                                   "output float4 color = t1\n MOV t1, #VaryingColor"});
            // The request for two sides lies in the flags of the fragment shader, so the vertex
            // text alone does not tell whether gl_BackColor is needed.
            if (isTwoSided)
                program.shaders[ztHINTS_STAGE_FRAGMENT]->flags |= ztSHADER_FLAG_TWO_SIDED;
            EXPECT_EQ(faultOf(program, flags, ztSTATUS_OK, reason), "") << code << level;
        }
}

// Old programs may read what they never show, so the full linker only warns.
TEST(LegacyMistakes, ABuiltInVaryingNeedsAnOutput) {
    useChip("full");
    for (const uint32_t level : kLevels)
        for (const std::string name : {"gl_Color", "gl_FogFragCoord", "gl_TexCoord"}) {
            const uint32_t flags = useLevel(level);
            // The vertex stage writes its position and nothing else, so each of the names has no
            // output to come from.
            LegacyProgram program(
                {"vertex\n attribute float4 a\n"
                 "output float4 gl_Position = t1\n MOV t1, a",
                 "fragment\n attribute float4 " + name + "\n output float4 color = t1\n MOV t1, " +
                     name});
            // The same reason is expected with either status. What the linker says stays the same
            // from level to level, and only whether it goes on differs.
            const ztSTATUS wanted =
                level == ztNURCG_FULL_LINKER ? ztSTATUS_OK : ztSTATUS_NO_MATCHING_OUTPUT;
            EXPECT_EQ(
                faultOf(program, flags, wanted, "reads '" + name + "', which the vertex stage"), "")
                << name << level;
        }
}

TEST(LegacyMistakes, AKernelRunsInGroupsOfSomeSize) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        const uint32_t flags = useLevel(level);
        // With 0 the group would have 4 * 0 * 1 = 0 items, and no work would be done. The number
        // is checked on each level, since each of them would have to divide the work into groups.
        for (const std::string y : {"1", "0"}) {
            LegacyProgram program({"kernels\n kernel k(global data = u8.x) size(4, " + y +
                                   ", 1) {\n MOV t10, 1.0\n STORE t10, u8.x, 0u\n RET\n }"});
            const bool isRight = y == "1";
            EXPECT_EQ(faultOf(program, flags, isRight ? ztSTATUS_OK : ztSTATUS_INVALID_DATA,
                              isRight ? "" : "work groups of 4 x 0 x 1"),
                      "")
                << level;
        }
    }
}

// Longer values lie in constant memory.
TEST(LegacyMistakes, AnInitializerHasRoomForSixteenWords) {
    useChip("full");
    // Four elements of four components are 16 words and fill the initializer. A fifth element
    // makes 20, so the last four would have no place in it.
    for (const uint32_t length : {4, 5}) {
        LegacyProgram program({"vertex\n uniform float4 w[" + std::to_string(length) +
                               "]\n output float4 gl_Position = t1\n MOV t1, w[3]"});
        ztUNIFORM* table = program.shaders[0]->uniforms[0];
        // The flag says that the initializer has values. It is set in both rounds, so the length
        // decides.
        table->flags |= ztUNIFORM_FLAG_INITIALIZED;
        // The last word that there is, the fourth component of w[3], which the shader reads.
        table->initializer[15] = 0x3f800000;
        const bool fits = length == 4;
        EXPECT_EQ(faultOf(program, kFlags, fits ? ztSTATUS_OK : ztSTATUS_INVALID_DATA,
                          fits ? "" : "'w' .* has 20 words, and its initializer room for 16"),
                  "");
    }
}

// Mistakes in calls that build, change, merge or patch shaders, told by the call itself and not by
// a later link. The functions below make one call each and return its status, so that the rows
// read as a list. The objects at the top are shared by the rows, and their order counts where one
// row goes on from what another has left.
TEST(LegacyMistakes, AreToldWhileAShaderIsBuiltToo) {
    useChip("full");
    const LegacyShaderPtr vertex = parseLegacy(kVertex);
    const LegacyShaderPtr kernels = parseLegacy("kernels\n kernel k() {\n RET\n }");
    const LegacyShaderPtr fragment = parseLegacy("fragment\n uniform sampler2D s");
    // The names are set on the one shared vertex shader, so a later row replaces what an earlier
    // one gave it.
    const auto capture = [&](std::vector<const char*> names,
                             uint32_t mode = ztFEEDBACK_INTERLEAVED) {
        return ztSHADER_SetTransformFeedbackVarying(vertex.get(), names.size(), names.data(), mode);
    };
    // The directives of several rows gather in this one list. That is what makes the second flip a
    // mistake, and the list is destroyed once behind the loop.
    ztPATCH_DIRECTIVE* list = nullptr;
    // One direction repeats, and the other gets the number under test. The entry is a local value,
    // which lives just for the call.
    const auto wrap = [&](uint32_t how) {
        const ztNP2_TEXTURE_ENTRY entry = {0, {ztWRAP_REPEAT, how}, 2};
        return ztCreateNP2TextureDirective(1, &entry, &list);
    };
    // It is called by two rows. The first adds a directive for the texture s, and the second finds
    // it in the list and is told of.
    const auto flip = [&] {
        return ztCreateYFlippedTextureDirective(fragment->uniforms[0], &list);
    };
    // The array has room for 4 factors, so the count of a row must not be larger than that.
    const auto factor = [&](int32_t count) {
        const float factors[4] = {};
        return ztCreateColorFactoringDirective(0, count, factors, false, &list);
    };
    // The size has 3 numbers, and count says how many of them the kernel is given.
    const auto giveSize = [&](uint32_t count) {
        const uint32_t size[3] = {4, 1, 1};
        return ztKERNEL_FUNCTION_AddKernelFunctionProperties(
            kernels->kernelFunctions[0], ztKERNEL_REQUIRED_GROUP_SIZE, count, size);
    };
    // The directive points to a conversion on the stack, so both are used up within this call. The
    // conversion is attached for every kind, and only ztPATCH_INPUT_CONVERSION should look at its
    // stage.
    const auto patch = [&](uint32_t kind, uint32_t stage) {
        ztINPUT_CONVERSION conversion = {.shaderType = stage};
        ztPATCH_DIRECTIVE directive = {};
        directive.kind = kind;
        directive.inputConversion = &conversion;
        return ztSHADER_DynamicPatch(vertex.get(), &directive);
    };
    // Links a fresh program first and then makes the call on its shader, which stays alive until
    // the status is returned. The result of the link is ignored, as the row is about what comes
    // after it. call may be one of the functions below or a function of the library itself.
    const auto linkBefore = [&](uint32_t flags, auto call) {
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
             "MOV t1, a"});
        (void)program.link(kFlags | flags);
        return call(program.shaders[0].get());
    };
    // The right order, for comparison: the attributes are converted before the link, and nothing
    // is said. The status returned is that of the conversion, not of the link.
    const auto linkConverted = [] {
        LegacyProgram program(
            {"vertex\n attribute int4 a\n output float4 gl_Position = t1\n"
             "I2F t1, a"});
        const ztSTATUS status = ztSHADER_ConvertIntOrUIntAttribute(program.shaders[0].get());
        (void)program.link(kFlags);
        return status;
    };
    const auto captureLate = [](ztSHADER* linked) {
        const char* name = "gl_Position";
        return ztSHADER_SetTransformFeedbackVarying(linked, 1, &name, ztFEEDBACK_INTERLEAVED);
    };
    // The directive has the kind that is ignored, so the warning can only be about the time of the
    // call.
    const auto patchLate = [](ztSHADER* linked) {
        ztPATCH_DIRECTIVE directive = {};
        directive.kind = ztPATCH_IGNORED;
        return ztSHADER_DynamicPatch(linked, &directive);
    };
    // Three instructions are added, and the loop over the rows allows a single line on the
    // console. The warning has to come for the first one and not again for the others.
    const auto addLate = [](ztSHADER* linked) {
        for (uint32_t i = 0; i < 3; ++i)
            if (const ztSTATUS status = ztSHADER_AddOpcode(linked, ztSL_MOV, 1, ztSL_ENABLE_X,
                                                           ztSL_FLOAT, ztPRECISION_HIGH, 0))
                return status;
        return ztSTATUS_OK;
    };
    const auto declareLate = [](ztSHADER* linked) {
        return ztSHADER_AddUniform(linked, "u", ztTYPE_FLOAT, 1, ztPRECISION_HIGH, nullptr);
    };
    // A matrix3x4 takes 3 temps. The call gives back 0 for a failure, which is made a status here,
    // so that it fits the rows.
    const auto takeTemps = [&](uint32_t count) {
        return ztSHADER_NewTempRegs(vertex.get(), count, ztTYPE_FLOAT_3X4) ? ztSTATUS_OK
                                                                           : ztSTATUS_FAILED;
    };
    // A saturation belongs to the instruction that is being built. In time it is set before the
    // source is added. MOV is complete with one source, so a saturation behind that comes too
    // late. The shader begins unpacked, because instructions are added to it, and packing it is
    // the last step.
    const auto saturate = [](bool isLate) {
        const LegacyShaderPtr owner = parseLegacy("fragment unpacked");
        ztSHADER* shader = owner.get();
        (void)ztSHADER_AddOpcode(shader, ztSL_MOV, 1, ztSL_ENABLE_X, ztSL_FLOAT, ztPRECISION_HIGH,
                                 0);
        if (!isLate) (void)ztSHADER_AddSaturation(shader, true);
        (void)ztSHADER_AddSourceConstant(shader, 2);
        if (isLate) (void)ztSHADER_AddSaturation(shader, true);
        return ztSHADER_Pack(shader);
    };
    // A jump within a function to a label of the same function is right. One to a label in front
    // of it would leave the function without a return.
    const auto jumpOut = [](bool isLabelWithin) {
        const LegacyShaderPtr owner = parseLegacy("vertex unpacked");
        ztSHADER* shader = owner.get();
        ztFUNCTION* function;
        (void)ztSHADER_AddFunction(shader, "f", &function);
        // The label needs a jump from the code around it as well, so that it is in use there and
        // only the second jump is wrong.
        if (!isLabelWithin) {
            (void)ztSHADER_AddOpcodeConditional(shader, ztSL_JMP, ztSL_ALWAYS, 0, 0);
            (void)ztSHADER_AddLabel(shader, 0);
        }
        (void)ztSHADER_BeginFunction(shader, function);
        if (isLabelWithin) (void)ztSHADER_AddLabel(shader, 0);
        // The function is still open here, so this jump belongs to it in both cases.
        return ztSHADER_AddOpcodeConditional(shader, ztSL_JMP, ztSL_COND_NZ, 0, 0);
    };
    // The first argument is the shader that is written to. Copying the empty shader over the one
    // with code loses that code, which draws the warning. The other direction is what the call is
    // for.
    const auto copy = [&](bool isSwapped) {
        const LegacyShaderPtr one = parseLegacy("vertex"), other = parseLegacy(kVertex);
        return isSwapped ? ztSHADER_Copy(other.get(), one.get())
                         : ztSHADER_Copy(one.get(), other.get());
    };
    // The first shader has the main code, and the second is merged into it. declared is added to
    // the first, for rows in which both sides have to name the same thing.
    const auto merge = [&](const std::string& other, const std::string& declared = "") {
        const LegacyShaderPtr main = parseLegacy(
            "vertex flags(0x800000)\n attribute float4 a\n"
            "output float4 o location(4) = t1\n CALL f\n function f() {\n RET\n }" +
            declared);
        const LegacyShaderPtr second = parseLegacy(other);
        ztSHADER *all[] = {main.get(), second.get()}, *merged;
        return ztSHADER_MergeShader(2, all, &merged);
    };
    // h changes its argument in place, so it is inout. A declaration of it elsewhere has to say
    // the same, or the caller would not take back the changed value.
    const char* const kHalves = "vertex\n function h(inout t5) {\n MUL t5, t5, 0.5\n RET\n }";
    // std::function, because many of the calls capture the shared objects and have types of their
    // own. The reasons are plain text here, not patterns: brackets and dots mean themselves.
    const std::tuple<std::function<ztSTATUS()>, ztSTATUS, const char*> rows[] = {
        {[&] {
             return capture({"gl_Position", "v"});
         },
         ztSTATUS_OK, ""},
        {[&] {
             // The two v are not next to each other, so it is not enough to compare a name with
             // the one before it.
             return capture({"v", "gl_Position", "v"});
         },
         ztSTATUS_INVALID_ARGUMENT, "captures 'v' twice"},
        {[&] { return capture({"v"}, ztFEEDBACK_SEPARATE); }, ztSTATUS_OK, ""},
        {[&] { return capture({"v"}, 0x8c8d); }, ztSTATUS_OK, "0x8c8d of transform feedback is"},
        {[&] { return wrap(ztWRAP_MIRRORED_REPEAT); }, ztSTATUS_OK, ""},
        {[&] { return wrap(0x2901); }, ztSTATUS_OK, "wraps by a number of OpenGL"},
        {flip, ztSTATUS_OK, ""},
        {flip, ztSTATUS_OK, "two directives flip the texture 's'"},
        {[&] { return factor(4); }, ztSTATUS_OK, ""},
        {[&] { return factor(-1); }, ztSTATUS_INVALID_ARGUMENT, "multiplied by -1 factors"},
        {[&] { return giveSize(3); }, ztSTATUS_OK, ""},
        {[&] { return giveSize(0); }, ztSTATUS_OK, "is 3 numbers, and the kernel 'k' gets 0"},
        {[&] { return patch(ztPATCH_IGNORED, 0); }, ztSTATUS_OK, ""},
        {[&] { return patch(99, 0); }, ztSTATUS_OK, "the kind 99, which is no ztPATCH_KIND"},
        {[&] { return patch(ztPATCH_INPUT_CONVERSION, ztSHADER_TYPE_FRAGMENT); }, ztSTATUS_OK, ""},
        {[&] { return patch(ztPATCH_INPUT_CONVERSION, 0); }, ztSTATUS_OK, "for the stage 0"},
        {[&] { return merge("vertex\n function g() {\n RET\n }"); }, ztSTATUS_OK, ""},
        {[&] { return merge("vertex\n function f() {\n RET\n }"); }, ztSTATUS_OK,
         "define the function 'f'"},
        {[&] { return merge(kHalves, "\n function h(inout t5)"); }, ztSTATUS_OK, ""},
        {[&] { return merge(kHalves, "\n function h(in t5)"); }, ztSTATUS_OK,
         "argument 0 of the function 'h' has another ztARGUMENT_QUALIFIER"},
        {[&] { return merge("vertex\n attribute float4 a flat"); }, ztSTATUS_OK,
         "give the input 'a' another interpolation"},
        {[&] { return merge("vertex\n output float4 o location(6) = t1"); }, ztSTATUS_OK,
         "give the output 'o' another location"},
        {[&] { return merge("vertex\n uniform float4 k location(2)", "\n uniform float4 k"); },
         ztSTATUS_OK, ""},
        {[&] {
             // Two locations that are given and differ are a conflict. In the row before, one side
             // leaves its location open, and that is none.
             return merge("vertex\n uniform float4 k location(2)",
                          "\n uniform float4 k location(1)");
         },
         ztSTATUS_OK, "give the uniform 'k' another location"},
        {[&] { return linkBefore(ztLINK_SEPARATE_STAGES, captureLate); }, ztSTATUS_OK, ""},
        {[&] { return linkBefore(0, captureLate); }, ztSTATUS_OK,
         "names for transform feedback after its link, and only the next link takes that"},
        {[&] { return linkBefore(ztLINK_SEPARATE_STAGES, patchLate); }, ztSTATUS_OK, ""},
        {[&] { return linkBefore(0, patchLate); }, ztSTATUS_OK, "gets directives after its link"},
        {linkConverted, ztSTATUS_OK, ""},
        {[&] { return linkBefore(0, ztSHADER_ConvertIntOrUIntAttribute); }, ztSTATUS_OK,
         "gets a conversion of its attributes after its link"},
        {[&] { return linkBefore(0, addLate); }, ztSTATUS_OK, "gets code after its link"},
        {[&] { return linkBefore(0, declareLate); }, ztSTATUS_OK, "gets a uniform after its link"},
        {[&] { return saturate(false); }, ztSTATUS_OK, ""},
        {[&] { return saturate(true); }, ztSTATUS_OK, "a saturation behind the last instruction"},
        {[&] { return jumpOut(true); }, ztSTATUS_OK, ""},
        {[&] { return jumpOut(false); }, ztSTATUS_OK, "goes to label 0, which stands in front"},
        {[&] { return copy(false); }, ztSTATUS_OK, ""},
        {[&] { return copy(true); }, ztSTATUS_OK, "the vertex shader loses its code to a copy"},
        {[&] { return takeTemps(3); }, ztSTATUS_OK, ""},
        {[&] { return takeTemps(1); }, ztSTATUS_OK, "takes 1 of the 3 temps that a matrix3x4"},
    };
    // The rows have to run in this order, as the shared list of directives and the shared shaders
    // keep what earlier rows did to them.
    for (const auto& [call, status, reason] : rows) {
        // Begins before the call, because the message comes from within it. Programs that a call
        // parses and links on the way are captured too, and must be silent.
        hepTestCaptureConsole();
        EXPECT_EQ(call(), status) << reason;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *reason ? 1 : 0) << console;
        EXPECT_NE(console.find(reason), console.npos) << console;
    }
    // All rows that create directives have added to this one list, so one call frees what they
    // made.
    EXPECT_EQ(ztDestroyPatchDirective(&list), ztSTATUS_OK);
}

TEST(LegacyMistakes, AnInputHasANameOrALocation) {
    useChip("full");
    // An input is found by its name or by its location. The location 0 is a valid one and is
    // enough without a name. -1 means that there is none, and then nothing is left to find it by.
    for (const int32_t location : {0, -1}) {
        LegacyProgram program({kVertex});
        ztATTRIBUTE* input = program.shaders[0]->attributes[0];
        // The length and the first character are cleared together, so the input has no name
        // whichever of the two is looked at.
        input->nameLength = *input->name = 0;
        input->location = location;
        EXPECT_EQ(faultOf(program, kFlags, location ? ztSTATUS_INVALID_DATA : ztSTATUS_OK,
                          location ? "an input that has neither a name nor a location" : ""),
                  "");
    }
}

TEST(LegacyMistakes, AProgramIsForOneClient) {
    useChip("full");
    for (const bool differ : {false, true}) {
        // The pattern matches g in the declaration, along with its flat, and again in the code.
        // The fragment shader then reads v without flat, which is what kVertex writes, and the
        // pair links without a stage between.
        LegacyProgram program({kVertex, replaced(kFragment, "\\bg( flat)?\\b", "v")});
        // Just one shader is changed: the mistake is that they differ, not that one is for
        // Direct3D.
        if (differ) program.shaders[ztHINTS_STAGE_FRAGMENT]->clientApiVersion = ztCLIENT_D3D;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          differ ? "fragment shader is for ztCLIENT_D3D, and the vertex" : ""),
                  "");
    }
    LegacyProgram program({kVertex});
    // Here there is no other shader to differ from. The client itself is refused, with an error
    // and no warning.
    program.shaders[0]->clientApiVersion = ztCLIENT_VK;
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_FAILED, "is for ztCLIENT_VK"), "");
}

TEST(LegacyMistakes, LocalMemoryIsThatOfTheChip) {
    for (const bool hasSome : {true, false}) {
        useChip("full");
        // These go to the caps that the library holds, and not to a copy. The feature is set in
        // both rounds, so that the size of the memory alone decides.
        ztHW_SetFeature(ztGetHWCaps(), TZC_HW_COMPUTE_GROUP_STATE, true);
        ztGetHWCaps()->localMemorySize = hasSome ? 4096 : 0;
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n storageblock S size(16) { uint4 m offset(0) }\n"
             "LOAD_L u2, 0u, 0u\n STORE u2, S, 0u"});
        EXPECT_EQ(faultOf(program, kFlags, hasSome ? ztSTATUS_OK : ztSTATUS_INVALID_DATA,
                          hasSome ? "" : "LOAD_L .* the chip has no local memory"),
                  "");
    }
}

TEST(LegacyMistakes, TheMemoryOfAWorkGroupHasASize) {
    useChip("full");
    for (const bool isWrong : {false, true}) {
        LegacyProgram program(
            {"kernels\n kernel k(global data = u8.x, global more = u9.x) "
             "size(1, 1, 1) {\n STORE u9, u8.x, 0u\n RET\n }"});
        // more is uniform 1, behind data. It is marked as the size of a local memory, and no
        // argument of the kernel is such a memory, so the size belongs to nothing.
        if (isWrong)
            tzc::sl::setKind(program.shaders[0]->uniforms[1], ztUNIFORM_KIND_LOCAL_MEMORY_SIZE);
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isWrong ? "nothing of the kind ztUNIFORM_KIND_KERNEL_ARG_LOCAL" : ""),
                  "");
    }
}

TEST(LegacyMistakes, AnAtomicCounterHasAPlaceInABuffer) {
    constexpr ztSTATUS kInvalid = ztSTATUS_INVALID_DATA;
    // The uniforms are buffer 0, hits 1, flat 2 and misses 3, with hits at offset 4 and misses at
    // 8. The offset 2 is no multiple of a word's 4 bytes. With a length of 2 hits covers the words
    // at 4 and 8, so it meets misses just as an offset of 8 does. A counterBuffer of 1 or 2 names
    // something that is no buffer address.
    const std::tuple<void (*)(ztUNIFORM * counter), ztSTATUS, const char*> rows[] = {
        {[](ztUNIFORM*) {}, ztSTATUS_OK, ""},
        {[](ztUNIFORM* counter) { counter->offset = -1; }, kInvalid, "'hits' .* the offset -1"},
        {[](ztUNIFORM* counter) { counter->offset = 2; }, kInvalid, "'hits' .* the offset 2"},
        {[](ztUNIFORM* counter) { counter->counterBuffer = 1; }, kInvalid,
         "counterBuffer of 'hits' .* is 'hits' of type atomic_uint"},
        {[](ztUNIFORM* counter) { counter->counterBuffer = 2; }, kInvalid,
         "counterBuffer of 'hits' .* is 'flat' of type image2D"},
        {[](ztUNIFORM* counter) { counter->flags &= ~uint32_t{ztUNIFORM_FLAG_ATOMIC_COUNTER}; },
         ztSTATUS_OK, "'hits' .* has no ztUNIFORM_FLAG_ATOMIC_COUNTER"},
        {[](ztUNIFORM* counter) { counter->type = ztTYPE_UINT; }, ztSTATUS_OK,
         "'hits' .* of type uint, and not ztTYPE_ATOMIC_UINT"},
        {[](ztUNIFORM* counter) { counter->offset = 8; }, ztSTATUS_OK,
         "'hits' and 'misses' .* share the word at offset 8"},
        {[](ztUNIFORM* counter) { counter->arrayLength = 2; }, ztSTATUS_OK,
         "'hits' and 'misses' .* share the word at offset 8"},
    };
    useChip("full");
    for (const auto& [change, status, reason] : rows) {
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n uniform uint buffer\n uniform atomic_uint hits "
             "offset(4)\n uniform image2D flat\n uniform atomic_uint misses offset(8)\n"
             "ATOMADD u2.x, hits, 1u"});
        ztUNIFORM* counter = program.shaders[0]->uniforms[1];
        counter->flags |= ztUNIFORM_FLAG_ATOMIC_COUNTER;
        // Both counters lie in the buffer that uniform 0 has the address of. Only counters of one
        // buffer can share a word.
        counter->counterBuffer = program.shaders[0]->uniforms[3]->counterBuffer = 0;
        // Comes last, since rows change the very fields that the lines above have filled in.
        change(counter);
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "") << reason;
    }
}

TEST(LegacyMistakes, OnlySomeStagesOfAChipReachImagesThemselves) {
    // The code reads a texel and writes it back, so it needs both kinds of access. On the chip
    // without image instructions the link is refused, as this stage has no other way to the image.
    const std::string code =
        " uniform image2D flat\n MOV i2, 0\n IMAGE_RD t1, flat, i2\n IMAGE_WR t1, flat, i2";
    for (const bool hasImages : {true, false}) {
        useChip("full");
        ztHW_SetFeature(ztGetHWCaps(), TZC_HW_IMAGE_INSTS, hasImages);
        LegacyProgram program({"compute layout(4, 1, 1, 1)\n" + code});
        EXPECT_EQ(faultOf(program, kFlags, hasImages ? ztSTATUS_OK : ztSTATUS_INVALID_DATA,
                          hasImages ? "" : "the chip has no instructions for images"),
                  "");
    }
}

TEST(LegacyMistakes, SharedVariablesFitIntoTheirBlock) {
    useChip("full");
    // The array has 4 elements at a distance of 16, which makes 64 bytes. With a byteSize of 16
    // the elements from the second on lie behind the end of the block.
    for (const uint32_t size : {64, 16}) {
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { uint4 m offset(0) }\n"
             "storageblock #mine size(64) shared { uint4 a[4] offset(0) }\n"
             "MOV u3.x, 0u\n STORE u3.x, #mine, 0u\n LOAD u2, #mine, u3.x\n STORE u2, S, 0u"});
        // The shared variables are put into global memory, where the size of the block says how
        // much room a group has.
        program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
        program.shaders[0]->storageBlocks[1]->byteSize = size;
        // Variable 0 is m of the block S, and 1 is the array a of the shared block.
        program.shaders[0]->variables[1]->arrayStride = 16;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          size == 64 ? "" : "'#mine' .* has members behind its byteSize"),
                  "");
    }
    // A vertex shader has no work group to share memory with, so such a block is told of there
    // even if its members fit.
    LegacyProgram drawing(
        {"vertex\n output float4 gl_Position = t1\n"
         "storageblock #mine size(16) shared { float4 a offset(0) }\n"
         "MOV t1, 1.0\n STORE t1, #mine, 0u"});
    EXPECT_EQ(faultOf(drawing, kFlags, ztSTATUS_OK, "'#mine' .* only work groups share"), "");
}

// Its arguments reach the body through temps, which the entry part fills.
TEST(LegacyMistakes, AKernelTakesItsArgumentsAsItDeclaresThem) {
    // The constant memory gets 8 bytes below, and the kernel loads the word at byte 4, its last
    // one. A smaller size makes the same load reach beyond the end.
    const std::string text =
        "kernels\n uniform uint #constants\n"
        "kernel k(global data = u8.x, global part = u9.x, global size = u10.x) size(1, 1, 1) {\n"
        "LOAD u11.x, #constants, 4u\n STORE u11.x, u8.x, 0u\n STORE u11.x, u9.x, 0u\n RET\n }";
    // Each function changes the kernel after it was built. The first argument is data in temp 8.
    // The last function turns the loads into stores, and the only one there is reads the constant
    // memory, which nothing may write to: this is the one row that fails.
    const std::tuple<void (*)(ztSHADER*), ztSTATUS, const char*> rows[] = {
        {[](ztSHADER*) {}, ztSTATUS_OK, ""},
        {[](ztSHADER* kernel) {
             kernel->kernelFunctions[0]->function.arguments[0].qualifier = ztARGUMENT_OUT;
         },
         ztSTATUS_OK, "of 'k' in temp 8 .* is a ztARGUMENT_OUT, and a kernel has no results"},
        {[](ztSHADER* kernel) { kernel->kernelFunctions[0]->function.arguments[0].enable = 2; },
         ztSTATUS_OK, "moves 'data' to components of temp 8"},
        {[](ztSHADER* kernel) { kernel->constantMemorySize = 4; }, ztSTATUS_OK,
         "LOAD .* goes to byte 4 of its constant memory, which has 4"},
        {[](ztSHADER* kernel) {
             for (ztSL_INSTRUCTION& inst : tzc::codeOf(kernel))
                 if (inst.opcode == ztSL_LOAD) inst.opcode = ztSL_STORE;
         },
         ztSTATUS_INVALID_DATA, "writes to its constant memory"},
    };
    useChip("full");
    constexpr uint32_t kConstants[2] = {1, 2};
    for (const auto& [change, status, reason] : rows) {
        LegacyProgram program({text});
        ztSHADER* kernel = program.shaders[0].get();
        // The size and the values are given at once, 2 words of 4 bytes. It has to come before the
        // change, as one of the rows makes the size smaller again.
        ASSERT_EQ(ztSHADER_SetConstantMemorySize(kernel, sizeof kConstants, kConstants),
                  ztSTATUS_OK);
        // The text declares #constants as a plain uint. Its kind is set by name, so that the link
        // takes it for the address of the constant memory.
        for (ztUNIFORM* uniform : tzc::uniformsOf(kernel))
            if (tzc::sl::nameOf(uniform) == "#constants")
                tzc::sl::setKind(uniform, ztUNIFORM_KIND_CONSTANT_ADDRESS);
        change(kernel);
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "") << reason;
    }
}

TEST(LegacyMistakes, AnAddressInAKernelMayBeALostInput) {
    useChip("full");
    LegacyProgram program(
        {"kernels args(1)\n attribute uint3 #global_id\n"
         "kernel k(global data = u8.x) size(4, 1, 1) {\n"
         "ATOMADD u6.x, #global_id.x, 1u\n STORE u6.x, u8.x, 0u\n RET\n }"});
    // The shader has one input with the number 0, so 1 leads beyond the list. The check for
    // addresses looks at what an operand names and has to notice that first, and must not read the
    // record.
    program.shaders[0]->code[0].source[0].index = 1;
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_FAILED, "names the input 1, which is not there"),
              "");
}

// The number of the group times that size leads to its part.
TEST(LegacyMistakes, TheEntryPartTellsTheLocalMemoriesOfGroupsApart) {
    useChip("full");
    // The kernel adds part to the number of its group times size. With a size of 64, group 2 works
    // 128 bytes behind part. For that to hold the driver has to know both arguments.
    for (const bool isTold : {true, false}) {
        LegacyProgram program(
            {"kernels\n attribute uint3 #group_id\n"
             "kernel k(global data = u8.x, global part = u9.x, global size = u10.x) "
             "size(1, 1, 1) {\n MUL u11.x, #group_id.x, u10.x\n ADD u11.x, u11.x, u9.x\n"
             "STORE u8, u11.x, 0u\n STORE u8, u8.x, 0u\n RET\n }"});
        ztSHADER* kernel = program.shaders[0].get();
        tzc::sl::setKind(kernel->uniforms[1], ztUNIFORM_KIND_KERNEL_ARG_LOCAL);
        tzc::sl::setKind(kernel->uniforms[2], ztUNIFORM_KIND_LOCAL_MEMORY_SIZE);
        // The flag is on part in both rounds, and on its size only in the first. If the size is
        // not marked as read directly, the groups seem to share the memory, and the link says so.
        for (const uint32_t argument : {1, 2})
            if (isTold || argument == 1)
                kernel->uniforms[argument]->flags |= ztUNIFORM_FLAG_READ_DIRECTLY;
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // Only this message is looked for, and other text on the console is allowed. That is why
        // faultOf is not used.
        EXPECT_EQ(console.find("share the memory of 'part'") == std::string::npos, isTold)
            << console;
    }
}

TEST(LegacyMistakes, TheLocalVariablesOfGroupsLieApart) {
    useChip("full");
    // Each row has the declarations, the entry part, the expected warning and the bytes of shared
    // memory. The right way is the number of the group times 16, plus #local, so group 3 begins at
    // byte 48. The others leave out the product, the group number, the kind of the uniform or the
    // memory itself. A constant 16 added to the address moves all groups alike and does not part
    // them.
    const std::tuple<const char*, const char*, const char*, int> rows[] = {
        {"attribute uint3 #group_id\n uniform uint #local flags(7)",
         "MUL u9.x, #group_id.x, 16u\n ADD u9.x, u9.x, #local", "", 16},
        {"attribute uint3 #group_id\n uniform uint #local flags(7)",
         "MUL u9.x, #group_id.x, 16u\n ADD u9.x, u9.x, #local",
         "in '#local', and ztSHADER_EndKernelFunction has given it no local memory", 0},
        {"attribute uint3 #group_id\n uniform uint #local",
         "MUL u9.x, #group_id.x, 16u\n ADD u9.x, u9.x, #local",
         "reads '#local', which is no argument, and whose flags have no ztUNIFORM_KIND", 16},
        {"attribute uint3 #group_id\n uniform uint #local flags(7)", "MOV u9.x, #local",
         "adds to the address of its local memory no number times the size of one part", 16},
        {"uniform uint #local flags(7)", "ADD u9.x, #local, 16u",
         "the memory of '#local': it has no #group_id", 0},
        {"storageblock #local size(16) shared { uint m offset(0) }", "ADD u9.x, #local, 16u",
         "the memory of '#local': it has no #group_id", 16},
        {"uniform uint #own flags(8)", "ADD u9.x, #own, 16u",
         "in '#own', and ztSHADER_SetPrivateMemorySize has given it no private memory", 0},
        {"uniform uint #own flags(8)", "MOV u9.x, #own",
         "LOAD .* goes to byte 0 of its private memory, which has 0", 0},
        {"uniform uint #constants flags(9)", "MOV u9.x, #constants",
         "LOAD .* goes to byte 0 of its constant memory, which has 0", 0},
        {"attribute uint3 #group_id\n uniform uint #local flags(7)\n"
         "uniform uint #constants flags(9)",
         "MOV u11.x, #constants\n MUL u9.x, #group_id.x, 16u\n ADD u9.x, u9.x, #local", "", 16},
    };
    for (const auto& [declarations, entry, reason, size] : rows) {
        // The body reads and writes through u9.x, which the entry part has to compute. It is the
        // same for every row, so the difference lies in the entry part and the declarations.
        LegacyProgram program({std::string("kernels\n ") + declarations +
                               "\n kernel k(global data = u8.x) size(4, 1, 1) shared(" +
                               std::to_string(size) +
                               ") {\n LOAD u10, u9.x, 0u\n STORE u10, u9.x, 0u\n"
                               "STORE u10, u8.x, 0u\n RET\n } entry {\n" +
                               entry + "\n}"});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << declarations << entry;
    }
}

// It begins with anything, whatever else the temp of its address holds.
TEST(LegacyMistakes, AKernelWritesItsMemoryBeforeItReadsThere) {
    useChip("full");
    // True means that the link warns of a read from memory that was not written. Any store to that
    // memory silences it, also one at another place, such as byte 4 before a load from byte 0. A
    // load through u9.x is of the buffer and does not count. If the address itself was stored in a
    // buffer and may come back from there, a store through a loaded pointer could be the missing
    // one, so the link stays silent.
    const std::pair<const char*, bool> rows[] = {
        {"LOAD u10, u9.y, 0u", true},
        {"ADD u11.x, u9.y, 4u\n LOAD u10, u11.x, 0u", true},
        {"LOAD u10.x, u9.y, 0u\n ATOMADD u10.x, u10.x, 1u", true},
        {"LOAD u10.x, u9.y, 0u\n ATOMXCHG u10.x, u10.x, 1u\n LOAD u10, u9.y, 0u", false},
        {"ADD u10.x, u9.y, 4u\n STORE u8, u10.x, 0u\n LOAD u10, u9.y, 0u", false},
        {"STORE1 u10, u9.y, u8\n LOAD u10, u9.y, 0u", false},
        {"LOAD u10, u9.x, 0u", false},
        {"STORE u9.y, u8.x, 16u\n LOAD u10.x, u8.x, 16u\n STORE u8, u10.x, 0u\n"
         "LOAD u10, u9.y, 0u",
         false},
    };
    for (const auto& [code, isTold] : rows) {
        // One temp carries two addresses: u9.x is that of the buffer, and u9.y that of the group's
        // own 32 bytes. The link has to tell components apart, or a store to the buffer would pass
        // for one to the local memory.
        LegacyProgram program(
            {std::string("kernels\n attribute uint3 #group_id\n uniform uint #local flags(7)\n"
                         "kernel k(global data = u8.x) size(4, 1, 1) shared(32) {\n") +
             code +
             "\n STORE u10, u8.x, 0u\n RET\n } entry {\n MOV u9.x, u8.x\n"
             "MUL u9.y, #group_id.x, 32u\n ADD u9.y, u9.y, #local.x\n}"});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isTold ? "reads the memory of '#local', to which nothing writes" : ""),
                  "")
            << code;
    }
}

// An item finds its part modulo the number of items that run at a time, also where it reads only
// the first word of a variable there.
TEST(LegacyMistakes, ThePrivateMemoriesOfItemsLieApart) {
    useChip("full");
    // The entry part multiplies the number of the item by 16, the size of one part. Adding #own
    // makes an address for each item, also if the sum goes through u11.x. In the last row the
    // kernel uses #own itself, so all items work on the same bytes.
    const std::tuple<const char*, const char*, bool> rows[] = {
        {"ADD u9.x, u9.x, #own", "u9.x", true},
        {"ADD u11.x, #own, 4u\n ADD u9.x, u9.x, u11.x", "u9.x", true},
        {"ADD u9.x, u9.x, #own", "#own", false},
    };
    for (const auto& [sum, address, isApart] : rows) {
        LegacyProgram program(
            {"kernels private(16)\n attribute uint3 #global_id\n"
             "uniform uint #own flags(8)\n"
             "kernel k(global data = u8.x) size(4, 1, 1) {\n LOAD u10.x, " +
             std::string(address) + ", 0u\n STORE u10.x, " + address +
             ", 0u\n STORE u10.x, u8.x, 0u\n RET\n } entry {\n"
             "MUL u9.x, #global_id.x, 16u\n " +
             sum + "\n}"});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK,
                          isApart ? "" : "adds to the address of its private memory no number"),
                  "");
        // The modulo needs a number that only the driver knows, so the link adds a uniform for it.
        // If 8 items ran at a time, item 10 would get part 2.
        const ztUNIFORM* count =
            tzc::uniformsOf(program.shaders[0].get()).find([](const ztUNIFORM* uniform) {
                return uniform->category == ztUNIFORM_WORK_THREAD_COUNT;
            });
        // It is there exactly where the link found parts to tell apart. A program whose items
        // share one place needs no such uniform.
        EXPECT_EQ(count != nullptr, isApart) << sum;
    }
}

// The chip only moves them, word by word, and the driver leads the rest to a library.
TEST(LegacyMistakes, SumsOf64BitsNeedADirective) {
    useChip("full");
    // The option keeps its value as long as this object lives, which is to the end of the test.
    const OptionWord leavesThemToTheDriver(ztOPTION_CL_INT64_IN_NUR, 0);
    // XOR works on the two halves of a long by themselves, so words are enough. ADD has a carry
    // from the low half to the high one, which a chip that works word by word does not do.
    for (const char* opcode : {"XOR_BITWISE", "ADD"}) {
        LegacyProgram program(
            {std::string("kernels\n kernel k(global data = u8.x) size(1, 1, 1) {\n"
                         "LOAD temp.long(9).hp.x, u8.x, 0u\n ") +
             opcode +
             " temp.long(9).hp.x, temp.long(9).hp.x, temp.long(9).hp.x\n"
             "STORE temp.long(9).hp.x, u8.x, 8u\n RET\n }"});
        const bool isSum = opcode[0] == 'A';
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(kFlags), isSum ? ztSTATUS_FAILED : ztSTATUS_OK) << opcode;
        // An empty text is found in any other, so for XOR the status alone decides.
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr(isSum ? "needs ADD of 64-bit integers" : ""));
    }
}

// Code names them as if they were uniforms of the program.
TEST(LegacyMistakes, AStoredProgramOfKernelsSaysWhyItCannotBeLoaded) {
    // Each function damages the program before it is saved, so the stored form has the fault and
    // the load has to find it. The instruction 0 is the jump in f, whose target then lies far
    // behind the end of the code.
    const std::tuple<void (*)(ztSHADER*), ztSTATUS, const char*> rows[] = {
        {[](ztSHADER*) {}, ztSTATUS_OK, ""},
        {[](ztSHADER* program) { program->maxKernelFunctionArgs = 0; }, ztSTATUS_INVALID_DATA,
         "'k' has 1 arguments, and ztSHADER_SetMaxKernelFunctionArgs has left room for 0"},
        {[](ztSHADER* program) { program->kernelFunctions[0]->codeEnd = 0; }, ztSTATUS_INVALID_DATA,
         "the body of the kernel 'k' has no end"},
        {[](ztSHADER* program) { program->code[0].target.index = 77; }, ztSTATUS_INVALID_DATA,
         "the stored kernel shader is damaged, or was built wrongly"},
    };
    useChip("full");
    for (const auto& [change, status, reason] : rows) {
        const LegacyShaderPtr program = parseLegacy(
            "kernels\n function f() {\n JMP on\n on:\n RET\n }\n"
            "kernel k(global data = u8.x) size(1, 1, 1) {\n STORE u8, u8.x, 0u\n RET\n }");
        change(program.get());
        uint32_t size = 0;
        // The first call has no buffer and only tells the size. The second one fills a buffer of
        // that size.
        ASSERT_EQ(ztSHADER_SaveEx(program.get(), nullptr, &size), ztSTATUS_OK);
        std::vector<char> image(size);
        ASSERT_EQ(ztSHADER_SaveEx(program.get(), image.data(), &size), ztSTATUS_OK);
        ztSHADER* loaded = nullptr;
        ASSERT_EQ(ztSHADER_Construct(ztSHADER_TYPE_CL, &loaded), ztSTATUS_OK);
        // The loading shader gets the version of the one that was saved, so that the versions
        // agree and the load goes on to the content.
        loaded->compilerVersion = program->compilerVersion;
        hepTestCaptureConsole();
        EXPECT_EQ(ztSHADER_LoadEx(loaded, image.data(), size), status) << reason;
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr(reason));
        // Rows whose load failed come here too: the shader was constructed before and has to be
        // given back in either case.
        EXPECT_EQ(ztSHADER_Destroy(loaded), ztSTATUS_OK);
    }
}

// The application asks for the dimensions of what lies in a block, so there they stay.
TEST(LegacyMistakes, ALinkExpandsArraysOfArraysThatNobodyHas) {
    // Arrays of two dimensions are followed by something else, so a wrong count of elements shows
    // in what the later uniform or texture gives. The last line keeps i3.x between 0 and 3.
    const std::string head =
        "fragment\n attribute float4 g location(0)\n output float4 color location(0) = t1\n"
        "uniform float4 grid[3][2]\n uniform float4 next\n uniform sampler2D maps[2][2]\n"
        "uniform sampler2D other\n F2I i3.x, g.x\n AND_BITWISE i3.x, i3.x, 3\n";
    // Elements are counted through all dimensions. grid[3][2] has 6, so grid[5] is the last one,
    // and i3.x+2 stays between 2 and 5. maps[3] is the last of 4 textures. The list fills t10 to
    // t13, and each gets another multiple of g, so that a wrong element would show.
    const char* codes[] = {
        "MOV t1, grid[5]\n ADD t1, t1, next",
        "MOV t1, grid[i3.x+2]\n ADD t1, t1, next",
        "TEXLD t1, maps[3], g.xy\n TEXLD t2, other, g.xy\n ADD t1, t1, t2",
        ("variable float4 list[2][2] = t10\n MOV t10, g\n MUL t11, g, 2.0\n MUL t12, g, 3.0\n"
         "MUL t13, g, 4.0\n MOV t1, t10[i3.x]"),
    };
    const std::string vertex = replaced(kVertex, "float4 v", "float4 g");
    for (const uint32_t level : kLevels)
        for (const char* code : codes)
            for (const int calls : {0, 2}) {
                // The first build is the one that is evaluated to learn what is right, and it has
                // to expand the arrays once by hand. The later one is linked, and the number of
                // its calls is what the loop varies.
                int left = 1;  // for the evaluator, which comes first
                const auto build = [&](LegacyProgram& program) {
                    program.add(parseLegacy(vertex));
                    program.add(parseLegacy(head + code));
                    ztSHADER* fragment = program.shaders[ztHINTS_STAGE_FRAGMENT].get();
                    // Counts down to 0, so each build makes just the calls that were left for it.
                    // With 2 a shader is expanded twice, and the second time must change nothing.
                    for (; left; --left)
                        EXPECT_EQ(ztSHADER_ExpandArraysOfArrays(fragment), ztSTATUS_OK);
                    // Sets the number for the next build. This function is called more than once
                    // by legacyLinksRight, and so it has to keep count outside of itself.
                    left = calls;
                };
                EXPECT_EQ(legacyLinksRight(build, {.level = level}), "") << code << level << calls;
            }
    useChip("full");
    LegacyProgram program(
        {"compute layout(4, 1, 1, 1)\n storageblock S size(96) { float4 a[3][2] "
         "offset(0) }\n MOV t1, 1.0\n STORE t1, S, 80u"});
    // One step of the first dimension is two float4, which is 32 bytes. The store goes to byte 80
    // = 2 * 32 + 16, the last element of the 96 bytes.
    program.shaders[0]->variables[0]->arrayStride = 32;
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, ""), "");
    // It would be 6 if the link had expanded the array in the block as it does with others.
    EXPECT_EQ(program.shaders[0]->variables[0]->arrayLength, 3);
}

TEST(LegacyMistakes, AnOperandNamesWhatTheShaderHas) {
    // The code is right as parsed, and its first source is then made to name something else. There
    // are two uniforms' numbers and one input's, all of them far beyond what the shader has. The
    // largest must not be mistaken for a sign of its own, and comes out as 1048575 in the message.
    const std::tuple<const char*, uint32_t, uint32_t, const char*> rows[] = {
        {"MOV t1, a", ztSL_KIND_UNIFORM, 77, "reads the uniform 77, and there is none"},
        {"MOV t1, a", ztSL_KIND_UNIFORM, 0xfffff, "reads the uniform 1048575, and there is none"},
        {"MOV t1, a", ztSL_KIND_ATTRIBUTE, 0xfffff, "reads the input 1048575, and there is none"},
    };
    for (const uint32_t level : kLevels)
        for (const auto& [code, kind, number, reason] : rows) {
            useChip("full");
            const uint32_t flags = useLevel(level);
            LegacyProgram program(
                {std::string("vertex\n attribute float4 a\n output float4 gl_Position = t1\n ") +
                 code});
            // The operand is changed in place, because a text with such a number would have to
            // name something that exists.
            ztSL_SOURCE& source = program.shaders[0]->code[0].source[0];
            source.kind = kind;
            source.index = number;
            EXPECT_EQ(faultOf(program, flags, ztSTATUS_INVALID_DATA, reason), "") << level;
        }
}

// It may be written anywhere in the code, and hold an address there.
TEST(LegacyMistakes, AnAddressHasThatOfABlock) {
    // u2.x is an offset, 16 bytes for each item, u3 is data from the buffer, and u4.x is a whole
    // address, that of S plus the offset. The rows use these three in the right and in the wrong
    // places.
    const std::string head =
        "compute layout(4, 1, 1, 1)\n attribute uint3 #global_id\n uniform uint place\n"
        "storageblock S size(64) { uint4 m offset(0) }\n MUL u2.x, #global_id.x, 16u\n "
        "LOAD u3, S, u2.x\n ADD u4.x, u2.x, S.x\n ";
    // LOAD and STORE take an address and an offset in either order, but one of them has to come
    // from a block. Adding and copying keep an address, and so does a mask that clears the low 4
    // bits. Multiplying loses it. What comes unchanged from a buffer may be an address. In the row
    // that adds to u6.x after setting it to 1, the address is only a loaded word, and the warning
    // says when that is right.
    const std::pair<const char*, const char*> rows[] = {
        {"STORE1 u3, u4.x, u3", ""},
        {"STORE u3, S, u2.x", ""},
        {"STORE u3, u2.x, S", ""},
        {"LOAD u5, 16u, S\n STORE u5, u2.x, u4.x", ""},
        {"STORE u3, 16u, u2.x", "STORE .* takes the constant 16 for an address"},
        {"ADD u2.x, u2.x, place.x\n STORE1 u3, u2.x, u3", ""},
        {"LOAD u5.x, S, 4u\n ATOMADD u6.x, u5.x, 1u", ""},
        {"MOV u5.x, u4.x\n ATOMADD u6.x, u5.x, 1u", ""},
        {"STORE1 u3, u3.x, u3", ""},  // a buffer may hold addresses
        {"MUL u5, u3, 4u\n STORE1 u3, u5.x, u3",
         "STORE1 .* takes temp 5 for an address, and it has that of no block"},
        {"MUL u5.x, #global_id.y, place.x\n ADD u5.x, u5.x, u2.x\n STORE1 u3, u5.x, u3",
         "STORE1 .* takes temp 5 for an address, and it has that of no block"},
        {"RSHIFT u5.x, u3.x, 8u\n AND_BITWISE u5.x, u5.x, 255u\n LSHIFT u5.x, u5.x, 2u\n"
         "ATOMADD u6.x, u5.x, 1u",
         "ATOMADD .* takes temp 5 for an address, and it has that of no block"},
        {"AND_BITWISE u5.x, u4.x, 4294967280u\n STORE1 u3, u5.x, u3", ""},
        {"STORE u3, u2.x, u3", "STORE .* takes temp 2 for an address"},
        {"MOV u5.x, u2.x\n STORE1 u3, u5.x, u3", "takes temp 5 for an address"},
        {"LOAD u5.x, S, 4u\n MOV u6.x, 1u\n ATOMADD u6.x, u5.x, 1u",
         "ATOMADD .* takes temp 5 for an address, and it has what a LOAD gave: only right in"},
        {"STORE1 u3, 4u, u3", "takes the constant 4 for an address"},
        {"uniform image2D i\n IMAGE_RD t5, i, u2.xx.float\n STORE1 t5, u4.x, t5",
         "IMAGE_RD .* the place of a texel has integers, and their format"},
        // The second time round t5 is an address.
        {"MOV u5.x, 0u\n again: MOV u6.x, u5.x\n JMP.EQ on, u6.x, 0u\n STORE1 u3, u6.x, u3\n on:\n"
         "ADD u5.x, u4.x, u5.x\n ADD u2.x, u2.x, 16u\n JMP.L again, u2.x, 99u",
         ""},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program({head + code});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << code;
    }
}

TEST(LegacyMistakes, AnAddressInAKernelHasAPointer) {
    // Three rows make the same mistake, an offset used without the pointer, and share this text.
    const char* const plain = "takes temp 2 for an address, and it has that of no block or pointer";
    // u2.x is the number of the item times 4. It is right as an offset to u8.x, the pointer, in
    // either position, and wrong by itself. A word loaded from the buffer may be a pointer. The
    // last row sets the address to 0 and jumps over the load if it is 0, so no access is made
    // through it.
    const std::pair<const char*, const char*> rows[] = {
        {"LOAD u3.x, u2.x, 0u", plain},
        {"ATOMADD u3.x, u2.x, 1u", plain},
        {"LOAD u3.x, 16u, 0u", "LOAD in the kernel .* takes the constant 16 for an address"},
        {"MOV u3.x, 1u\n MUL u2.x, #global_id.y, u9.x\n LSHIFT u2.x, u2.x, 2u\n STORE u3.x, u2.x, "
         "0u",
         plain},
        {"LOAD u3.x, u2.x, u8.x", ""},
        {"LOAD u4.x, u8.x, 0u\n ATOMADD u3.x, u4.x, 1u", ""},
        {"MOV u3.x, 0u\n MOV u4.x, 0u\n JMP.Z on, u4.x\n LOAD u3.x, u4.x, 0u\n on:", ""},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program(
            {std::string("kernels args(2)\n attribute uint3 #global_id\n"
                         "kernel k(global data = u8.x, uint width = u9.x) size(4, 1, 1) {\n"
                         "MUL u2.x, #global_id.x, 4u\n ") +
             code + "\n STORE u3.x, u8.x, u2.x\n RET\n }"});
        EXPECT_EQ(faultOf(program, useLevel(ztNURCG_FULL_LINKER), ztSTATUS_OK, reason), "") << code;
    }
}

TEST(LegacyMistakes, AWordHasFourBytes) {
    // The block is declared once and put behind the attributes, so the rows for the compute shader
    // share the attributes and a value in u9.x.
    const std::string block = "storageblock S size(64) { uint4 m offset(0) }\n ";
    const std::string compute =
        "compute layout(4, 1, 1, 1)\n attribute uint3 #global_id\n attribute uint3 #local_id\n" +
        block + "MOV u9.x, 7u\n ";
    const char* const plain = "takes the number of an invocation for a place in bytes";
    // The offset is in bytes, so the number of an item has to be multiplied by 4. Any way to do so
    // counts: a product, a shift by 2, two doublings, or a multiplication inside a function. A
    // factor of 3 is none, as item 1 would begin at byte 3. A store of single bytes needs no
    // factor. The rows with STORE1 are about its value, which is the second source and not the
    // register in front.
    const std::pair<const char*, const char*> rows[] = {
        {"STORE u9.x, S, #global_id.x", plain},
        {"MOV u2.x, #local_id.x\n ADD u2.x, u2.x, 16u\n STORE u9.x, S, u2.x", plain},
        {"ADD u2.x, #global_id.x, S.x\n STORE1 u9.x, u2.x, u9.x", plain},
        {"MUL u2.x, #global_id.x, 3u\n LOAD u3.x, S, u2.x\n STORE u3.x, S, 0u", plain},
        {"MUL u2.x, #global_id.x, 4u\n STORE u9.x, S, u2.x", ""},
        {"LSHIFT u2.x, #global_id.x, 2u\n STORE u9.x, S, u2.x", ""},
        {"ADD u2.x, #global_id.x, #global_id.x\n ADD u2.x, u2.x, u2.x\n STORE u9.x, S, u2.x", ""},
        {"MUL u2.x, #global_id.x, 2u\n MUL u2.x, u2.x, 2u\n STORE u9.x, S, u2.x", ""},
        {"MOV u2.x, #global_id.x\n MUL u2.x, u2.x, 4u\n STORE u9.x, S, u2.x", ""},
        {"STORE u9.x, S, #local_id.y", ""},  // which is 0
        {"MOV u2.x, #global_id.x\n CALL f\n STORE u9.x, S, u2.x\n JMP end\n"
         "function f(inout u2.x) {\n MUL u2.x, u2.x, 4u\n RET\n }\n end:",
         ""},
        {"STORE temp.uchar(9).hp.x, S, #global_id.x", ""},
        {"MUL u2.x, #global_id.x, 4u\n STORE1 u9.x, S.x, u2.x",
         "STORE1 .* stores its second source, temp 2, and not temp 9"},
        {"MUL u2.x, #global_id.x, 4u\n STORE1 u2.x, S.x, u2.x", ""},
        {"MUL u2.x, #global_id.x, 4u\n STORE1 u8.x, S.x, u2.x", ""},
        {"STORE1 u8.x, S.x, u9.x", ""},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program({compute + code});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << code;
    }
    // The same in a kernel, where the address is a pointer plus the number of the item. The stored
    // value is the offset itself, so nothing but the factor can be wrong.
    for (const char* factor : {"1u", "4u"}) {
        LegacyProgram program({std::string("kernels args(1)\n attribute uint3 #global_id\n"
                                           "kernel k(global data = u8.x) size(4, 1, 1) {\n"
                                           "MUL u2.x, #global_id.x, ") +
                               factor +
                               "\n ADD u3.x, u8.x, u2.x\n STORE1 u2.x, u3.x, u2.x\n RET\n }"});
        EXPECT_EQ(faultOf(program, useLevel(ztNURCG_FULL_LINKER), ztSTATUS_OK,
                          *factor == '1' ? plain : ""),
                  "");
    }
}

// A front end may use its temps again for other numbers.
TEST(LegacyMistakes, ATempHoldsWhatItGotLast) {
    // t2 holds floats first, and they have been used before the code of the row begins. What the
    // row then writes to temp 2 replaces them, and the link must go by the last write, not by the
    // first.
    const std::string head =
        "fragment\n attribute float4 g location(0)\n output float4 color location(0) = t1\n"
        "uniform isampler2D labels\n MUL t2, g, 2.0\n ADD t1, g, t2\n ";
    // Components are followed one by one: after F2I i2.x, the component y of temp 2 is a float
    // still, and x is an integer. Where two ways meet, one that leaves an integer and one that
    // writes a float, nothing is said, since either may be right. In the last row a comparison
    // gives a bool, and inverting its bits does not make false of a true one that is not all ones.
    const std::pair<const char*, const char*> rows[] = {
        {"TEXLD i2, labels, g.xy\n I2F t2, i2\n ADD t1, t1, t2", ""},
        {"TEXLD i2, labels, g.xy\n ADD t1, t1, t2", "the integers in temp 2 for floats: only I2F"},
        {"F2I i2.x, g.x\n MUL t1, t1, t2.yyyy", ""},  // that is a float still
        {"F2I i2.x, g.x\n MUL t1, t1, t2.xxxx", "the integers in temp 2 for floats"},
        {"F2I i2.x, g.x\n JMP.L on, i2.x, 4\n MOV t2, g\n on: MUL t1, t1, t2.xxxx", ""},
        {"ADD i3.x, t2.x.int, 1\n I2F t3, i3.x\n ADD t1, t1, t3", "the floats in temp 2 for integ"},
        {"DP3 i3.x, i4, i4\n I2F t3, i3.x\n ADD t1, t1, t3", "DP3 .* an integer for a float"},
        {"SET.L temp.bool(3).hp.x, g.x, 0.5\n NOT_BITWISE temp.bool(3).hp.x, temp.bool(3).hp.x\n"
         "KILL.NZ temp.bool(3).hp.x",
         "NOT_BITWISE .* makes no bool false"},
    };
    useChip("full");
    for (const auto& [code, reason] : rows) {
        LegacyProgram program(
            {replaced(kVertex, "float4 v", "float4 g"), head + "F2I i4, g\n " + code});
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << code;
    }
}

TEST(LegacyMistakes, StructuresInABlockLieApart) {
    // A structure has 16 bytes of a and then b at offset 16, and the next begins 32 bytes on. With
    // a stride of 16 the second a would lie over the first b. An offset of 4 for b lies inside a.
    // An offset of -1 means that there is none, and in a block that has to be told.
    const std::pair<void (*)(ztSHADER*), const char*> rows[] = {
        {[](ztSHADER*) {}, ""},
        {[](ztSHADER* shader) { shader->variables[0]->arrayStride = 16; },
         "'S' of the .* has an array of structures that overlap"},
        {[](ztSHADER* shader) { shader->variables[3]->memoryOffset = 4; }, "members that overlap"},
        {[](ztSHADER* shader) { shader->variables[2]->memoryOffset = -1; }, "without an offset"},
        // As many as the buffer holds, which need not be one.
        {[](ztSHADER* shader) {
             // The length -1, the flag and a size of 0 go together: the array has no fixed number
             // of structures. Code may then read the second one at byte 32 without a warning.
             shader->variables[0]->arrayLength = -1;
             shader->storageBlocks[0]->blockFlags |= ztBLOCK_FLAG_UNSIZED;
             shader->storageBlocks[0]->byteSize = 0;
         },
         ""},
    };
    useChip("full");
    for (const auto& [spoil, reason] : rows) {
        LegacyProgram program(
            {"compute layout(4, 1, 1, 1)\n storageblock S size(64) { struct s[2] { float4 a "
             "offset(0) "
             "float b offset(16) } }\n LOAD t1, S, 32u\n STORE t1, S, 0u"});
        ztSHADER* shader = program.shaders[0].get();
        // The text gives the offsets but no stride, so it is set here, and before spoil, which
        // overwrites it in one row.
        shader->variables[0]->arrayStride = 32;
        spoil(shader);
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "");
    }
}

TEST(LegacyMistakes, AUniformOfANurTypeIsNamed) {
    useChip("full");
    for (const uint32_t level : kLevels) {
        // The type is known on the lower levels, which read the uniform in silence about it. The
        // full linker refuses the program and names the uniform with its type.
        const bool isKnown = level != ztNURCG_FULL_LINKER;
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n uniform fixed2 v\n"
             "MUL t1, a, v.xyxy"});
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags) == ztSTATUS_OK, isKnown);
        EXPECT_EQ(
            hepTestTakeConsole().find("reads 'v', whose ztTYPE 20 is fixed2") == std::string::npos,
            isKnown);
    }
}

TEST(LegacyMistakes, SharedVariablesNeedNoOffset) {
    useChip("full");
    // Without offsets the link lays the variables out itself, and two uint4 fill the 32 bytes.
    // Offsets that are given are taken as they are: 0 and 4 are less than the 16 bytes of a uint4
    // apart, so the two overlap.
    for (const auto& [members, reason] :
         {std::pair{"uint4 a uint4 b", ""}, {"uint4 a offset(0) uint4 b offset(4)", "overlap"}}) {
        LegacyProgram program(
            {std::string("compute layout(4, 1, 1, 1)\n storageblock S size(16) { uint4 m "
                         "offset(0) }\n storageblock Mine size(32) shared { ") +
             members +
             " }\n MOV u2, 1u\n STORE_L u2, Mine, u2\n LOAD_L u2, Mine, 0u\n STORE u2, S, 0u"});
        program.shaders[0]->flags |= ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "") << members;
    }
}

// Stores a shader and loads it into program as its vertex stage, so that the program has what a
// file keeps and nothing more. The assertions need a function without a result. If one fails, it
// leaves this function only, and the test that called it goes on.
void loadVertexShader(LegacyProgram& program, const ztSHADER* saved) {
    uint32_t size = 0;
    // The first call asks for the size alone.
    ASSERT_EQ(ztSHADER_Save(saved, nullptr, &size), ztSTATUS_OK);
    std::vector<char> image(size);
    ASSERT_EQ(ztSHADER_Save(saved, image.data(), &size), ztSTATUS_OK);
    // Loading needs a shader that exists already and is empty. The fragment shader that comes with
    // it is removed at the end, so that the program has the vertex stage alone.
    program.makeEmptyShaders(ztSHADER_TYPE_VERTEX);
    ASSERT_EQ(ztSHADER_Load(program.shaders[0].get(), image.data(), size), ztSTATUS_OK);
    program.shaders[ztHINTS_STAGE_FRAGMENT].reset();
}

// A graphics shader that was saved has lost the places in its storage blocks.
TEST(LegacyMistakes, ALoadedShaderIsNotBlamedForWhatNoFileHas) {
    useChip("full");
    // In this shader the load of S at byte 0 is right, and b has an offset of its own. After
    // saving and loading, those offsets are gone, and the link must not take that for a mistake of
    // the application.
    const LegacyShaderPtr vertex = parseLegacy(
        "vertex\n output float4 gl_Position = t1\n storageblock S size(48) { float4 a offset(0) "
        "float4 b[2] offset(16) }\n LOAD t1, S, 0u");
    LegacyProgram program;
    loadVertexShader(program, vertex.get());
    EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, ""), "");
}

TEST(LegacyMistakes, AStoredShaderHasNoTablesOfAnEarlierLink) {
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_LEGACY);
    // The table is read through an index and holds only constants, so the link on this level can
    // keep its values in memory outside the code. Two names are declared here: linked is the
    // program that is stored, and loaded the one that receives it.
    LegacyProgram linked(
        {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
         "variable float4 table[2] = t4\n MOV t4, 0.5\n MOV t5, 0.25\n"
         "F2I i3.x, a.x\n MOV t1, t4[i3.x]"}),
        loaded;
    ASSERT_EQ(linked.link(flags), ztSTATUS_OK);
    // The shader is saved after its link, so its code already expects the table in memory. The
    // file does not carry that memory, and a second link has no values to fill it with, so it has
    // to fail.
    loadVertexShader(loaded, linked.shaders[0].get());
    EXPECT_EQ(faultOf(loaded, flags, ztSTATUS_INVALID_DATA, "lacks the memory with the values of"),
              "");
}

TEST(LegacyMistakes, TheBlocksOfAnArrayAreAlikeAndHaveAnAddressEach) {
    // The two blocks are made an array of two, C and D, whose elements are chosen by an index. The
    // functions then give one of them another size, or leave the address record with room for one.
    const std::pair<void (*)(ztSHADER*), const char*> rows[] = {
        {[](ztSHADER*) {}, ""},
        {[](ztSHADER* shader) { shader->uniformBlocks[1]->byteSize = 32; },
         "'D' .* has another byteSize than the block before it"},
        {[](ztSHADER* shader) { shader->uniforms[0]->arrayLength = 1; },
         "LOAD .* chooses among 2 blocks, and the addressCount of 'C' is 1"},
    };
    useChip("full");
    for (const auto& [spoil, reason] : rows) {
        LegacyProgram program(
            {"vertex\n output float4 gl_Position = t1\n uniformblock C size(16) { float4 a "
             "offset(0) "
             "}\n uniformblock D size(16) { float4 b offset(0) }\n uniform int i\n MOV i2.x, i.x\n"
             "LOAD t1, C[i2.x], 0u"});
        ztSHADER* shader = program.shaders[0].get();
        // The parser makes two blocks that stand alone. These lines chain them: each names its
        // neighbour, D uses the address uniform of C, and auxHalf 1 marks it as the element behind
        // the first.
        shader->uniformBlocks[0]->description.nextBlock = 1;
        shader->uniformBlocks[1]->description.prevBlock = 0;
        shader->uniformBlocks[1]->uniformIndex = shader->uniformBlocks[0]->uniformIndex;
        shader->uniformBlocks[1]->auxHalf = 1;
        // There is an address for each block, kept as an array in the one uniform that both refer
        // to.
        shader->uniforms[0]->arrayLength = 2;
        spoil(shader);
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "");
    }
}

TEST(LegacyMistakes, TheElementsOfAnArrayOfStructuresHaveTheSameMembers) {
    // The uniforms are s, then s[0], s[0].a, s[0].b, s[1], s[1].a and s[1].b, numbered from 0.
    // Character 5 of "s[0].b" is the name of the member, and changing it to a gives s[0] two of
    // that name. Character 2 of "s[1].b" is the number of the element. Cutting a list of siblings
    // behind a leaves one member in that element and two in the other, which is told alike from
    // either side.
    const std::pair<void (*)(ztSHADER*), const char*> rows[] = {
        {[](ztSHADER*) {}, ""},
        {[](ztSHADER* shader) { shader->uniforms[6]->type = ztTYPE_INT_X4; },
         "'s.1..b' of the .* is of type int4, and of type float4 in the first element"},
        {[](ztSHADER* shader) { shader->uniforms[3]->name[5] = 'a'; },
         "the structure 's.0.' of the .* has two members 's.0..a'"},
        {[](ztSHADER* shader) { shader->uniforms[6]->name[2] = '0'; },
         "two members 's.0..b': one of them is below 's.1.'"},
        {[](ztSHADER* shader) { shader->uniforms[5]->nextSibling = -1; },
         "'s.1.' of the .* has another number of members than 's.0.'"},
        {[](ztSHADER* shader) { shader->uniforms[2]->nextSibling = -1; },
         "'s.1.' of the .* has another number of members than 's.0.'"},
    };
    useChip("full");
    for (const auto& [spoil, reason] : rows) {
        LegacyProgram program(
            {"vertex\n output float4 gl_Position = t1\n uniform struct s[2] { float4 a  float4 b "
             "}\n"
             "MOV t1, uniform(3)"});
        // uniform(3) is s[0].b. The code reads only the first element, so the checks of the others
        // come from the records and not from what is used.
        spoil(program.shaders[0].get());
        EXPECT_EQ(faultOf(program, kFlags, ztSTATUS_OK, reason), "");
    }
}

TEST(LegacyMistakes, AnInputBlockListsItsMembers) {
    // A block names its first member, and each member the next one. A cut after B.a leaves B.b
    // outside of the list, and no first member leaves both out, of which B.a is told. The third
    // function leaves the list whole and takes the flag from a member, so that its record
    // contradicts itself.
    const std::tuple<void (*)(ztSHADER*), ztSTATUS, const char*> rows[] = {
        {[](ztSHADER*) {}, ztSTATUS_OK, ""},
        {[](ztSHADER* fragment) { fragment->attributes[0]->memberLinks.next = -1; },
         ztSTATUS_INVALID_DATA, "'B.b' of the fragment .* no input block lists it"},
        {[](ztSHADER* fragment) { fragment->ioBlocks[0]->description.firstMember = -1; },
         ztSTATUS_INVALID_DATA, "'B.a' of the fragment .* no input block lists it"},
        {[](ztSHADER* fragment) { fragment->attributes[0]->flags = 0; }, ztSTATUS_INVALID_DATA,
         "'B.a' of the fragment .* an ioBlockIndex, and no ztATTRIBUTE_FLAG_BLOCK_MEMBER"},
    };
    // Makes an interface block of the two outputs or inputs that the parser created as single
    // variables. It is used for both stages, so that the two sides match before one is spoilt.
    // members is generic, because outputs and attributes have different types with the same
    // fields.
    const auto addBlock = [](ztSHADER* shader, const auto& members, bool isOutput) {
        ztDESCRIPTION description = {};
        description.descWord = ztVARIABLE_BLOCK;
        // There is no block before this one. 0 would name the first block instead.
        description.prevBlock = -1;
        description.isOutput = isOutput;
        ztIO_BLOCK* block;
        EXPECT_EQ(ztSHADER_AddIoBlock(shader, "B", nullptr, &description, 0, &block), ztSTATUS_OK);
        // The links are numbers of the members in their shader, not places in this function's
        // list.
        const auto first = members[0]->index, second = members[1]->index;
        block->description.firstMember = first;
        // The list is linked in both directions, and the ends keep what they had.
        members[0]->memberLinks.next = second;
        members[1]->memberLinks.previous = first;
        for (const uint32_t i : {0, 1}) {
            // Each member also names its block, so that the list can be checked from both sides.
            members[i]->ioBlockIndex = block->index;
            // Outputs and inputs have flags from different enumerations. The plus signs turn both
            // into integers, so that the two branches have one type.
            members[i]->flags |=
                isOutput ? +ztOUTPUT_FLAG_BLOCK_MEMBER : +ztATTRIBUTE_FLAG_BLOCK_MEMBER;
        }
    };
    useChip("full");
    for (const auto& [spoil, status, reason] : rows) {
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 B.a = t1\n output float4 B.b = t2\n"
             "output float4 gl_Position = t3\n MOV t1, a\n MOV t2, a\n MOV t3, a",
             "fragment\n attribute float4 B.a\n attribute float4 B.b\n"
             "output float4 color location(0) = t1\n ADD t1, attribute(0), attribute(1)"});
        ztSHADER* fragment = program.shaders[ztHINTS_STAGE_FRAGMENT].get();
        addBlock(program.shaders[0].get(), program.shaders[0]->outputs, true);
        addBlock(fragment, fragment->attributes, false);
        // Comes after both blocks are complete, and changes the fragment stage only. The vertex
        // stage stays right, so the message has to name the fragment one.
        spoil(fragment);
        EXPECT_EQ(faultOf(program, kFlags, status, reason), "");
    }
}

}  // namespace
