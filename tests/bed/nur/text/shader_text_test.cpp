/*
 * Holds the text notation to its word from two sides: good texts must become shaders that the
 * checker accepts and the dump shows, and wrong ones must be refused with the right message. One
 * table of sample shaders feeds two tests, of which one looks for parts of each dump and the other
 * reads the functions of a dump back in. Two more tests look straight at the fields of the
 * shader's records and at the layout of block members. Good texts go through read(), which reports
 * a failure and gives null; wrong ones go to readShader() itself.
 */
#include "bed/nur/text/shader_text.h"

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/nur/checker.h"
#include "bed/nur/rich_shader.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// One shader for both tests that walk the table. The text needs a function at the start of a line,
// because the round trip cuts it there. The parts in dumped are searched for one by one, so their
// order does not matter.
struct Sample {
    const char* name;
    std::string text;
    std::vector<std::string> dumped;  // parts of the dump
};

std::string fragment(const std::string& code) {
    return R"(VK:fragment
vec4 in layout(location=0) a;
vec4 out layout(location=0) result;
vec4 global t;
ivec4 global n;
bool global yes;
sampler2D[3] uniform layout(set=0 binding=0) tex;
sampler_2d_shadow uniform layout(set=0 binding=1) shadow;
image_2d uniform layout(set=0 binding=2 image_format=1f) picture;
image_2d uniform layout(set=0 binding=3) seen;
sampler uniform layout(set=0 binding=4) smp;
sampler2D global sampled(seen, smp) both;
function @main(void)() {
    LABEL   start:
)" + code + "\n    RET\n}\n";
}

// What front ends hand over, and what passes make of it.
const std::vector<Sample>& samples() {
    // Built at the first call and shared by reference afterwards. The dump says more than the
    // text, and the expected parts show how: a precision left out comes back as hp, 0x1 as uint 1,
    // store.yyyy read for one channel as store.hp.y, and the bias 1.0 as 1.000000[3f800000], with
    // its bits. Spaces count, since the parts are matched literally.
    static const std::vector<Sample> list = {
        {"rich", kRichShader, {"function @shade(void)(", "vec4 hp outparm  r"}},
        {"arithmetic",
         fragment("MAD t, a, 2.0, t.neg\n DOT t.x, a.xyz, t.xyz\n NEG n, n\n"
                  "CSELECT.nz t, yes, a, t\n CONVERT n.rtz, a\n MOV t.y, a.z\n"
                  "COMPARE.lt_uq yes, a.x, 0x1"),
         {"MAD                vec4 hp global  t.hp,   vec4 hp  a.hp,", "vec4 hp  t.neg.hp",
          "vec3 hp  a.hp.xyz", "CSELECT.nz", "hp global  t.hp.y,      hp  a.hp.z", "uint 1"}},
        {"control flow",
         fragment("JMPC.eq one, n.x, 1\n JMP end\n LABEL one:\n KILL\n JMP start\n LABEL end:\n"
                  "SPV_PHI t.x, {[a.x, start], [1.0, one], [__undef, end]}"),
         {"JMPC.eq            one,", "KILL               ,", "{[hp  a.hp.x, start], \t\n",
          "[__undef.x, end]"}},
        {"textures",
         fragment("TEXLD t, tex[1], a.xy\n TEXLD t, tex[n.y], a.xy, [lod, 0.0]\n"
                  "TEXLD t, both, a.xy, [dpdx, a.xy] [dpdy, a.zw]\n"
                  "TEXLD t, tex[0], a.xy, [gather_comp, 2] [offset, ivec2(1, 2)]\n"
                  "TEXLDPCF t.x, shadow, a.xyz, [gather_comp, 0] [gather_refZ, a.w]\n"
                  "TEXLD_U t, seen, n.xy, [lod, 0]\n TEXLD t, seen, n.xy, [fetchms, 3]\n"
                  "INTRINSIC n.x, texld, [tex[0], a.xy, [bias, 1.0]]"),
         {"tex[hp  n.y]", "[dpdx, vec2 hp  a.hp.xy] [dpdy, vec2 hp  a.hp.zw]",
          "[gather_comp, int 0] [gather_refZ, hp  a.hp.w]", "[fetchms, int 3]",
          "[bias, 1.000000[3f800000]]"}},
        {"images",
         fragment("IMG_READ t, picture, n.xy\n IMG_WRITE t, picture, n.xy, a\n"
                  "IMG_ADDR uint n.x, picture, n.xy\n ATOMADD n.x, uint n.x, 0u, 1\n"
                  "IMG_QUERY n.xy, seen, SIZE_LOD, 0"),
         {"SIZE_LOD,               int 0", "uint hp global  n.hp.x"}},
        {"blocks",
         R"(VK:vertex
struct Inner { vec2 xy; float z; }
struct Block {
    vec4 first;
    struct Inner[2 stride 16] inner;
    mat3 layout(row_major) m;
    uint[] rest;
}
struct Block[2] buffer layout(std430 set=0 binding=3) store;
struct Inner uniform layout(std140 set=0 binding=4) values;
struct Inner push_constant pushed;
vec4 out gl_Position;
int in gl_VertexIndex;
mat3 global m;
float global f;
uint global n;
function @main(void)() {
    LOAD    m, store[1]{matrix 16 row_major}, 48u
    LOAD    f, values, n
    LOAD    f, pushed, 8u
    STORE   f, store, 0u, f
    ATOMCMPXCHG n, store, 96u, uvec2(1, 2)
    SUB     n, uint store.yyyy, 96u
    RET
}
)",
         {"}[2]  hp  struct Block::inner;", "hp store size", "uint hp  store.hp.y",
          "struct Block hp  store[1].hp.x"}},
        {"work group",
         R"(VK:compute
group_size 8 4 1
uint buffer shared "#sh_sharedVar" size 256;
uvec3 in gl_LocalInvocationID;
uvec3 num_groups gl_NumWorkGroups flags(0x80100);
uint global "#sh_localMemoryAddress";
ushort global id;
function @main(void)() {
    IMOD    id, uint gl_LocalInvocationID.x, 0x1234
    MAD     "#sh_localMemoryAddress", uint id, 256u, uint "#sh_sharedVar"
    MEM_BARRIER
    BARRIER
    ATOMADD uint id, uint "#sh_localMemoryAddress", 4u, 1u
    RET
}
)",
         {"uint hp #sh_sharedVar size 256 {", "uvec3 hp num_groups  gl_NumWorkGroups"}},
        {"tessellation control",
         R"(VK:TC
output_vertices 3
vec4 in per_vertex "gl_in.gl_Position";
vec4 out per_vertex layout(location=2) corner;
float[4] patch out gl_TessLevelOuter;
int in gl_InvocationID;
vec4 global v;
function @main(void)() {
    ATTR_LD v, gl_in.gl_Position, gl_InvocationID, 0
    ATTR_ST corner, gl_InvocationID, 0, v
    MOV     gl_TessLevelOuter[2], v.x
    RET
}
)",
         {"(ArrayedPerVertex) hp in  gl_Position", "hp patch out  gl_TessLevelOuter[2].hp.x"}},
        {"geometry",
         R"(VK:geometry
geometry invocations 2 max_vertices 4 in 3 out 6
vec4 in per_vertex layout(location=0) v;
vec4 out layout(location=0) w;
int in gl_InvocationID;
function @main(void)() {
    ATTR_LD w, v, 2, 0
    EMIT0
    RESTART0
    RET
}
)",
         {"EMIT0"}},
        {"machine level",
         R"(VK:fragment
level 7
vec4 global v ==> temp(4);
float[3] global list;
vec4 uniform c ==> uniform(0) :c(5).xyz;
sampler2D uniform s ==> uniform(1) :s(2);
function @main(void)() {
    MOV     v.xy{r3.<0}, vec2 temp(9).yx.neg{r4.<2}
    ADD     temp(1), int temp(2).ls2, int 5
    MOVA    int temp(20), int temp(21)
    LDARR   temp(1), list[temp(20).x], __undef
    TEXLD   vec4 temp(7), s, v.xy, offset: <1, -2>
    MOV     float list[2], c.z
    MOV     temp(1), c[al + 1].x
    RET
}
)",
         {"temp(4).hp.xy", "vec2 hp  temp(9).neg.hp.yx", "temp(2).hp.x.ls2", ":c(5).xyz", ":s(2)",
          "offset: <1, -2>", "temp(7).hp.x", "c[al + 1]"}},
    };
    return list;
}

class ShaderText : public testing::Test {
  protected:
    void SetUp() override { useChip(); }

    // The shader, or null with a failed test.
    static ShaderPtr read(const std::string& text) {
        // Handing over a string keeps a wrong text from ending the whole program; the message goes
        // into the failed expectation instead.
        std::string error;
        ShaderPtr shader = readShader(text, &error);
        // EXPECT and not ASSERT, because the ASSERT macros return without a value and cannot stand
        // in a function that returns a shader. Callers therefore have to test for null themselves.
        EXPECT_TRUE(shader) << error;
        return shader;
    }
};

TEST_F(ShaderText, SaysWhatFrontEndsAndPassesSay) {
    for (const Sample& sample : samples()) {
        SCOPED_TRACE(sample.name);
        const ShaderPtr shader = read(sample.text);
        // The failure is on record already, so the loop goes on and one wrong sample does not hide
        // the others.
        if (!shader) continue;
        EXPECT_THAT(checkShader(shader.get()), IsEmpty());
        const std::string dump = dumpShader(shader.get());
        for (const std::string& part : sample.dumped) EXPECT_THAT(dump, HasSubstr(part));
    }
}

// Takes the declarations from the sample and the functions from its dump, reads the two together
// and dumps again. The second dump must equal the first to the last character, so whatever the
// dump prints has to survive being read.
TEST_F(ShaderText, ReadsTheFunctionsOfADump) {
    for (const Sample& sample : samples()) {
        SCOPED_TRACE(sample.name);
        const ShaderPtr shader = read(sample.text);
        if (!shader) continue;
        const std::string dump = dumpShader(shader.get());
        // The search includes the line break in front of the word, and the + 1 keeps that break as
        // the end of the last declaration. In a text without a function, npos + 1 would wrap to 0
        // and leave no declarations at all.
        const std::string declarations = sample.text.substr(0, sample.text.find("\nfunction ") + 1);
        // What the dump prints ahead of its first function is dropped, as only the functions are
        // in the notation that can be read back.
        const ShaderPtr again = read(declarations + dump.substr(dump.find("function ")));
        if (!again) continue;
        EXPECT_EQ(dumpShader(again.get()), dump);
    }
}

TEST_F(ShaderText, FillsTheRecordsAsFrontEndsDo) {
    const ShaderPtr shader = read(kRichShader);
    ASSERT_TRUE(shader);
    EXPECT_EQ(shader->clientKind, NUR_CLIENT_VK);
    EXPECT_EQ(shader->level, 1u);
    EXPECT_TRUE(shader->isEarlyFragTest);
    // The masked value is compared with the constant itself, so the test holds for a flag of
    // several bits too: all of them must be set.
    EXPECT_EQ(shader->flags & NUR_SHADERFLAG_FRONT_END_SSA, NUR_SHADERFLAG_FRONT_END_SSA);

    EXPECT_EQ(findSymbol(shader.get(), "t")->flags, 0x11u);
    EXPECT_EQ(findSymbol(shader.get(), "color")->flags, 0x12011u);
    const NUR_Symbol* place = findSymbol(shader.get(), "place");
    // The same flags as those of color, plus what flat and centroid add.
    EXPECT_EQ(place->flags, 0x12011u | NUR_SYMFLAG_FLAT | NUR_IOFLAG_CENTROID);
    EXPECT_EQ(place->component, 2);
    const NUR_Symbol* lights = findSymbol(shader.get(), "lights");
    EXPECT_EQ(lights->kind, NUR_SYM_UBO);
    EXPECT_EQ(lights->flags, 0x92011u);
    EXPECT_EQ(lights->binding, 1);
    EXPECT_EQ(findSymbol(shader.get(), "pushed")->uniformBlock->flags, NUR_BLOCK_PUSH_CONSTANT);

    const NUR_Inst* load = nullptr;
    for (const NUR_Inst* inst : tzc::instsOf(findFunction(shader.get(), "main"))) {
        // There is no break, so the last LOAD of main is the one looked at below.
        if (inst->opcode == NUR_OP_LOAD) load = inst;
    }
    ASSERT_TRUE(load);
    EXPECT_EQ(load->typeId, NUR_TYPE_MAT4);
    // The stride, the layout and the index belong to the source operand, not to the instruction.
    // In the notation they are written as lights[1]{matrix 16 row_major}.
    EXPECT_EQ(load->src[0]->matrixStride, 16);
    EXPECT_EQ(load->src[0]->matrixLayout, NUR_LAYOUT_ROW_MAJOR);
    EXPECT_EQ(load->src[0]->index, 1);
}

TEST_F(ShaderText, LaysOutMembers) {
    const ShaderPtr shader = read(
        "VK:compute\n"
        "struct S { float a; vec3 b; mat2 layout(offset=64) m; float[2] c; uint[] rest; }\n"
        "struct S buffer layout(std430 set=0 binding=0) s;");
    ASSERT_TRUE(shader);
    const NUR_Symbol* block = findSymbol(shader.get(), "s");
    // The member uint[] rest has no size, and that must show on the block as a whole.
    EXPECT_TRUE(block->storageBlock->flags & NUR_BLOCK_UNSIZED);
    std::vector<std::pair<int, int>> places;
    for (uint32_t id : tzc::fieldsOf(tzc::typeAt(shader.get(), block->typeId))) {
        const NUR_FieldInfo* info = tzc::symbolAt(shader.get(), id)->fieldInfo;
        // Each member has two places: its offset in bytes and its offset in registers.
        places.emplace_back(info->offset, info->regOffset);
    }
    // By std430, a is at byte 0 and the vec3 b moves up to 16. The matrix m says 64 itself; its
    // two columns of 8 bytes end at 80, where c starts, and two floats of 4 bytes put rest at 88.
    // Registers are counted apart from bytes: a and b take one each, m takes two and c one for
    // each element, hence 0, 1, 2, 4 and 6.
    EXPECT_THAT(places, testing::ElementsAre(std::pair(0, 0), std::pair(16, 1), std::pair(64, 2),
                                             std::pair(80, 4), std::pair(88, 6)));
}

TEST_F(ShaderText, TellsWhatIsWrongAndWhere) {
    const struct {
        std::string text;
        const char* error;
    } cases[] = {
        {"fragment", "line 1: expected the client and the stage, as in VK:fragment"},
        {"VK:pixel", "line 1: no such stage"},
        {"VK:vertex\nvec5 in a;", "line 2: expected a type, not 'vec5'"},
        {"VK:vertex\nvec4 in a;\nvec4 out a;", "line 3: there is a symbol 'a' already"},
        {"VK:vertex\nvec4 in a", "line 2: expected ';'"},
        {"VK:vertex\nstruct S uniform b;", "line 2: no struct 'S'"},
        {"VK:vertex /* never ends", "line 1: a comment does not end"},
        {"VK:vertex\nfunction @f(void)() {\n\n RET", "line 4: a '{' is never closed"},
        {fragment("MOV colour, a"), "line 15: no symbol 'colour'"},
        {fragment("MOV t, a, a"), "line 15: too many operands"},
        {fragment("MOV t a"), "line 15: expected ','"},
        {fragment("MOVE t, a"), "line 15: expected a type, not 'MOVE'"},
        {fragment("ADD.many t, a, a"), "line 15: no condition 'many'"},
        {fragment("MOV t.yx, a"), "line 15: a destination names its channels in order"},
        {fragment("MOV t, a.sat"), "line 15: no modifier 'sat' here"},
        {fragment("MOV t, vec4(1.0, 2.0)"), "line 15: expected ','"},
        {fragment("MOV t.x, int 1.5"), "line 15: expected a whole number"},
        {fragment("CALL @g"), "line 15: no function 'g'"},
        {fragment("JMP away"), "line 17: no LABEL away in this function"},
        {fragment("LABEL start:"), "line 15: the label 'start' stands twice"},
    };
    for (const auto& [text, expected] : cases) {
        std::string error;
        // The expected message is printed with the failure, since it is what tells the cases apart
        // when a wrong text is accepted.
        EXPECT_FALSE(readShader(text, &error)) << expected;
        EXPECT_EQ(error, expected);
    }
}

}  // namespace
