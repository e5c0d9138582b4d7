/*
 * Links short stage texts and compares what the chip makes of them with the evaluator, first for
 * right programs and then for one spoilt on purpose. The vertex, evaluation and geometry texts all
 * write tint at location 0 and mark at location 1, so each can stand directly before the fragment
 * text. The second test starts from a program without a difference and undoes each change before
 * the next, so that the cases do not mix.
 */
#include "bed/program/linked.h"

#include <gmock/gmock.h>

namespace {

constexpr char kVertex[] = R"(VK:vertex
vec4 in layout(location=0) place;
vec2 in layout(location=1) shade;
int in gl_VertexIndex;
vec4 out gl_Position;
vec2 out layout(location=0) tint;
float out flat layout(location=1) mark;
function @main(void)() {
    MUL     gl_Position, place, vec4(0.1, 0.2, 0.3, 0.4)
    ADD     tint, shade, place.zx
    CONVERT mark, gl_VertexIndex
    RET
})";

constexpr char kFragment[] = R"(VK:fragment
struct Data { vec4 a; }
struct Data uniform layout(std140 set=1 binding=2) data;
vec2 in layout(location=0) tint;
float in flat layout(location=1) mark;
vec4 out layout(location=1) color;
vec4 global t;
function @main(void)() {
    LOAD    t, data, 0u
    MAD     color, t, tint.xyyx, mark.xxxx
    RET
})";

// Each of the three invocations copies the input vertex of its own number, but vertex 3 is read as
// well. Input and output counts that were mixed up would therefore change the result.
constexpr char kControl[] = R"(VK:TC
input_vertices 4
output_vertices 3
vec4 in per_vertex "gl_in.gl_Position";
vec2 in per_vertex layout(location=0) tint;
int in gl_InvocationID;
vec4 out per_vertex layout(location=0) corner;
float[4] patch out gl_TessLevelOuter;
vec2 patch out layout(location=1) common;
vec4 global t;
vec2 global s;
function @main(void)() {
    ATTR_LD t, "gl_in.gl_Position", gl_InvocationID, 0
    ATTR_LD s, tint, 3, 0
    ATTR_ST corner, gl_InvocationID, 0, t
    MOV     common, s
    MOV     gl_TessLevelOuter[2], s.y
    RET
})";

constexpr char kEvaluation[] = R"(VK:TE
tess triangles odd cw
vec4 in per_vertex layout(location=0) corner;
vec2 patch in layout(location=1) common;
vec3 in gl_TessCoord;
int in gl_PrimitiveID;
vec4 out gl_Position;
vec2 out layout(location=0) tint;
float out flat layout(location=1) mark;
vec4 global t;
function @main(void)() {
    ATTR_LD t, corner, 2, 0
    MUL     gl_Position, t, gl_TessCoord.xyzx
    ADD     tint, common, gl_TessCoord.zx
    CONVERT mark, gl_PrimitiveID
    RET
})";

// The restart comes only when i is 1, so each of the two invocations emits vertices 0 and 1, ends
// the primitive, and emits vertex 2 alone. The tint depends on gl_InvocationID, which makes the
// invocations differ.
constexpr char kGeometry[] = R"(VK:geometry
geometry invocations 2 max_vertices 3 in 3 out 6
vec4 in per_vertex "gl_in.gl_Position";
vec2 in per_vertex layout(location=0) tintIn;
int in gl_InvocationID;
vec4 out gl_Position;
vec2 out layout(location=0) tint;
float out flat layout(location=1) mark;
int global i;
vec4 global t;
vec2 global s;
function @main(void)() {
    MOV     i, 0
    LABEL   next:
    ATTR_LD t, "gl_in.gl_Position", i, 0
    ATTR_LD s, tintIn, gl_InvocationID, 0
    MOV     gl_Position, t
    ADD     tint, s, t.xy
    CONVERT mark, i
    EMIT0
    JMPC.ne same, i, 1
    RESTART0
    LABEL   same:
    ADD     i, i, 1
    JMPC.lt next, i, 3
    RET
})";

// Each invocation of a group has its own 16 bytes: local id (1, 2) gives 2 * 2 + 1 = 5 and so byte
// offset 80, the last of six.
constexpr char kCompute[] = R"(VK:compute
group_size 2 3 1
struct Data { uvec4[64] words; }
struct Data buffer layout(std430 set=0 binding=0) data;
uvec3 in gl_LocalInvocationID;
uvec3 in gl_GlobalInvocationID;
uint global at;
uvec3 global unread;
function @main(void)() {
    MAD     at, gl_LocalInvocationID.y, 2u, gl_LocalInvocationID.x
    MUL     at, at, 16u
    STORE   unread, data, at, gl_GlobalInvocationID
    RET
})";

TEST(LinkedProgram, RunsAllStages) {
    for (const char* chip : {"reference", "small", "unified", "full"}) {
        EXPECT_EQ(linksRight({kVertex, kFragment}, {.chip = useChip(chip)}), "") << chip;
        EXPECT_EQ(linksRight({kCompute}, {.chip = useChip(chip)}), "") << chip;
    }
    const CompileSetup full = {.chip = useChip("full")};
    EXPECT_EQ(linksRight({kVertex, kControl, kEvaluation, kFragment}, full), "");
    EXPECT_EQ(linksRight({kVertex, kGeometry, kFragment}, full), "");
    EXPECT_EQ(linksRight({kVertex, kControl, kEvaluation, kGeometry, kFragment}, full), "");
}

// Changes the last value of a state, in the commands and in the delta list.
void flipState(TZC_HW_PIPELINE_SHADERS_STATES& states, uint32_t address, uint32_t bits) {
    uint32_t *command = states.stateBuffer, *record = states.stateDelta;
    while (record < states.stateDelta + states.stateDeltaSize / 4) {
        // The subtraction is unsigned, so an address below the record's first one wraps to a huge
        // number and fails the same test as one behind its end.
        if (address - record[0] < record[1]) {
            record[2 + address - record[0]] ^= bits;
            command[1 + address - record[0]] ^= bits;
        }
        // A command is a header word and the values, padded to an even number of words: 2 values
        // take 4 / 2 * 2 = 4 words, and so do 3. A record is not padded and takes its count plus
        // 3.
        command += (record[1] + 2) / 2 * 2;
        record += record[1] + 3;
    }
}

TEST(LinkedProgram, ShowsAWrongState) {
    LinkedProgram program({kVertex, kControl, kEvaluation, kGeometry, kFragment},
                          {.chip = useChip("full")});
    ASSERT_EQ(program.complaint + program.difference(), "");
    // Masking with the field as loaded leaves just the bits that are set, so flipping them clears
    // that part of the field whatever the linker has chosen.
    const struct {
        const char* what;
        uint32_t address, bits;
    } cases[] = {
        {"attribute count", 0x202, 0x3f & program.load().field(0x202)},
        {"register of an output", 0x238, 0x101},
        {"control points", 0x5285, 0x1},
        {"winding", 0x52C0, 0x100},
        {"invocations", 0x442, 0x3},
        {"place of the map", 0x440, 0x300000},
        {"components of a varying", 0x2A4, 0x77 & program.load().field(0x2A4)},
        {"interpolation", 0xE30, 0x222},
        {"colour register", 0x401, 0x1},
    };
    for (const auto& [what, address, bits] : cases) {
        flipState(program.states, address, bits);
        EXPECT_NE(program.difference(), "") << what;
        flipState(program.states, address, bits);
    }
    uint32_t& users = program.pep.vk.descriptorSets[1].uniformBuffers[0].entry.activeStageMask;
    const uint32_t right = std::exchange(users, 0);
    EXPECT_THAT(program.difference(), testing::HasSubstr("the profile lacks"));
    users = right;
    // Only the delta list changes here, not the commands, so the two disagree.
    program.states.stateDelta[2] ^= 1;
    EXPECT_THAT(program.difference(), testing::HasSubstr("delta list"));
}

}  // namespace
