// The registers that the chip dictates to each stage, and the stages' way to attribute memory.
#include "bed/chip_with.h"
#include "bed/nur/passes.h"
#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "codegen/regalloc/allocated.h"
#include "nur/code/group_place.h"

using testing::HasSubstr;

namespace {

using Places = std::vector<std::pair<const char*, const char*>>;

// A shader that reads the x of the first of the declared inputs, as many as `read` names.
std::string reading(const std::string& head, const std::string& inputs,
                    const std::vector<const char*>& read) {
    // Each input named in `read` is added to the one output, so its value is needed up to the end.
    // Inputs that are declared but not named stay unused, and several tests depend on that
    // difference.
    std::string code = "MOV result, 0.0\n";
    for (const std::string input : read) code += "ADD result, result.x, float " + input + "\n";
    return head + "\nlevel 6\n" + inputs + "\nfloat out layout(location=7) result;\n" +
           "function @main(void)() {\n" + code + "RET\n}\n";
}

constexpr char kChip[] = "all-stages";

void expectPlaces(const Allocated& allocated, const Places& places) {
    // A fatal assertion leaves only this helper and the calling test goes on, but the places of a
    // failed allocation are not looked at. Names that the caller leaves out are not checked.
    ASSERT_EQ(allocated.complaint, "");
    for (const auto& [name, place] : places) EXPECT_EQ(allocated.placeOf(name), place) << name;
}

TEST(StageRegisters, VertexInputsFollowEachOtherAndTheIdsComeLast) {
    const std::string text = reading(
        "VK:vertex",
        "int in gl_InstanceID; vec4 in a; vec4 in b; mat2 in m; int in gl_VertexID; vec4 in c;",
        {"gl_InstanceID", "a.x", "m[1].x", "gl_VertexID"});
    // b and c are never read and get no register, so m follows a directly at r1. Of m only the
    // second column is read, yet its place is still that of its first.
    expectPlaces(
        Allocated(text),
        {{"a", "r0.x"}, {"m", "r1.x"}, {"gl_VertexID", "r129.x"}, {"gl_InstanceID", "r128.x"}});
    const Allocated allocated(
        text, "", chipWith({TZC_HW_VERTEX_ID_INPUTS}, kChip), [](NUR_Shader* shader) {
            // The flag gives b and c registers although nothing reads them. Then a has r0, b r1,
            // the two columns of m r2 and r3, and c r4, which leaves r5 for the ids.
            for (const char* name : {"b", "c"})
                findSymbol(shader, name)->flags |= NUR_SYMFLAG_ALLOCATE_IF_UNUSED;
        });
    expectPlaces(allocated, {{"a", "r0.x"},
                             {"b", "r1.x"},
                             {"m", "r2.x"},
                             {"c", "r4.x"},
                             {"gl_VertexID", "r5.x"},
                             {"gl_InstanceID", "r5.y"}});
    // r0 to r5: both ids share the last register, the vertex id in x and the instance id in y,
    // although the shader declares them the other way round.
    EXPECT_EQ(allocated.shader->hwRegCount, 6u);

    // With no attribute before it the id still goes to r1 and not to r0, unless the chip has
    // TZC_HW_VS_COUNT_IDS as well.
    const std::string idsOnly = reading("VK:vertex", "int in gl_VertexID;", {"gl_VertexID"});
    expectPlaces(Allocated(idsOnly, "", chipWith({TZC_HW_VERTEX_ID_INPUTS}, kChip)),
                 {{"gl_VertexID", "r1.x"}});
    expectPlaces(
        Allocated(idsOnly, "", chipWith({TZC_HW_VERTEX_ID_INPUTS, TZC_HW_VS_COUNT_IDS}, kChip)),
        {{"gl_VertexID", "r0.x"}});
}

TEST(StageRegisters, AttributesOfOneLocationShareRegistersInEitherOrder) {
    const std::string shorter = "vec4 in layout(location=0) a;",
                      longer = "mat2 in layout(location=0) m;";
    // a needs one register and m two, both from location 0. Whichever is declared first, the
    // location has to keep room for the longer one: if a alone decided, b would land on r1, where
    // the second column of m lies. So b has to be at r2 both times.
    for (const std::string& inputs : {shorter + longer, longer + shorter}) {
        const Allocated allocated(reading("VK:vertex", inputs + "vec4 in layout(location=2) b;",
                                          {"a.x", "m[1].x", "b.x"}),
                                  "", useChip(), [](NUR_Shader* shader) {
                                      shader->flags |= NUR_SHADERFLAG_COMPONENT_PACKING;
                                  });
        expectPlaces(allocated, {{"a", "r0.x"}, {"m", "r0.x"}, {"b", "r2.x"}});
    }
}

TEST(StageRegisters, TheSampleMaskNeverLandsOnTheDepthsOfTheSamples) {
    // The channel of the position that the shader reads is the only thing that differs between the
    // two texts.
    const auto textWith = [](const std::string& channel) {
        return R"(VK:fragment
level 6
vec4 in gl_Position; int out gl_SampleMask; uvec4 out #Subsample_Depth;
function @main(void)() {
    F2I gl_SampleMask, gl_Position.)" +
               channel + "\nMOV #Subsample_Depth, 7u\n}";
    };
    // Only z of the position is read, so the w of its register r0 is free to take the mask.
    expectPlaces(Allocated(textWith("z")),
                 {{"gl_SampleMask", "r0.w"}, {"#Subsample_Depth", "r135.x"}});
    // Now w is the channel that is read, and the mask cannot have it. The allocation has to end
    // with an error instead of letting the mask share a register with the depths, so the test
    // looks at err and not at places.
    EXPECT_EQ(Allocated(textWith("w")).err, TZC_ERR_NO_REGISTER);
}

TEST(StageRegisters, SampleValuesTakeThePositionsWOnlyWhenItIsFree) {
    const std::string inputs =
        "vec4 in a; vec4 in gl_Position; int in gl_SampleID; vec2 in gl_SamplePosition;";
    // Of the position only z is read, which positionUsage shows as 0, 0, 1, 0. Its w is therefore
    // free for the sample's values: specialInputReg is 0, the position's own register, and the
    // code reads the id from channel w.
    const Allocated inR0(reading("VK:fragment", inputs, {"a.x", "gl_Position.z", "gl_SampleID"}));
    expectPlaces(inR0, {{"gl_Position", "r0.x"}, {"a", "r1.x"}, {"gl_SampleID", "r137.x"}});
    EXPECT_THAT(inR0.code(), HasSubstr("r137.w"));
    EXPECT_EQ(inR0.shader->specialInputReg, 0u);
    EXPECT_THAT(inR0.shader->positionUsage, testing::ElementsAre(0, 0, 1, 0));

    // This time the shader reads the position's w itself, so the sample's values need a register
    // of their own behind the others.
    const std::string text =
        reading("VK:fragment", inputs, {"gl_Position.w", "gl_SamplePosition.y"});
    // With 9 in the option that register is number 8, the last of nine when counting from 0.
    const Allocated behind(text, "-RA:wm:9");
    EXPECT_EQ(behind.shader->specialInputReg, 8u);
    // The y of the sample's position is not read in place: all of r136 is first copied to r1, and
    // the ADD takes y from the copy. A chip with TZC_HW_SPECIAL_REG_SWIZZLE can name r136.y
    // directly, as the next check shows.
    EXPECT_THAT(behind.code(), HasSubstr("MOV r1.xyzw r136.x\nADD r2.x r2.x r1.y"));
    EXPECT_THAT(Allocated(text, "", chipWith({TZC_HW_SPECIAL_REG_SWIZZLE}, kChip)).code(),
                HasSubstr("r136.y"));
}

TEST(StageRegisters, EachValueOfTheSampleBringsTheLastRegister) {
    for (const std::string input :
         {"int in gl_SampleID", "vec2 in gl_SamplePosition", "int in gl_SampleMaskIn"}) {
        // Takes the name behind the last space, so "vec2 in gl_SamplePosition" gives
        // "gl_SamplePosition.x".
        const std::string name = input.substr(input.rfind(' ') + 1) + ".x";
        // Reading the position's w keeps that channel occupied. Otherwise the value could go there
        // and would bring no register of its own.
        const Allocated allocated(reading("VK:fragment", input + "; vec4 in gl_Position;",
                                          {name.c_str(), "gl_Position.w"}));
        EXPECT_EQ(allocated.complaint, "");
        EXPECT_EQ(allocated.shader->specialInputReg, allocated.shader->hwRegCount - 1) << input;
    }
}

TEST(StageRegisters, DepthGoesToItsChannelAlsoFromAnInstructionThatCannotMove) {
    const Allocated allocated(R"(VK:fragment
level 6
vec4 in v;
float out gl_FragDepth;
function @main(void)() {
    DP2 gl_FragDepth, v.xy, v.zw
})");
    // The depth belongs in r0.z, but the DP2 writes its result to an x. It therefore computes in
    // r1.x, which v no longer needs after this instruction, and a MOV carries the result over. The
    // whole code is compared, so a further copy would fail too.
    EXPECT_EQ(allocated.code(), "DP2 r1.x r1.x r1.z\nMOV r0.z r1.x\n");
}

// A render target has six bits for its register.
TEST(StageRegisters, ColoursLieWithinReachHoweverManyValuesAreAlive) {
    // The shader first fills 70 temporaries, then writes both colours, and only then reads the
    // temporaries. All 70 are thus alive when the colours get their registers, and a simple choice
    // of the next free register would put the colours beyond 63.
    std::string text = R"(ES32:fragment
level 4
vec4 mp in layout(location=0) v;
vec4 mp out layout(location=0) first; vec4 mp out layout(location=1) second;
)";
    // Collected apart from the text, because these reads have to come after the writes of both
    // colours.
    std::string sums;
    for (uint32_t i = 0; i < 70; ++i) {
        const std::string name = "t" + std::to_string(i);
        text += "vec4 mp global " + name + ";";
        sums += "MAD first, first, 0.5, " + name + "\n";
    }
    text += "\nfunction @main(void)() {\n";
    // Each temporary gets another number, from v + 0.5 up to v + 69.5, so the comparison of
    // behaviour at the end notices when two of them are mixed up.
    for (uint32_t i = 0; i < 70; ++i)
        text += "ADD t" + std::to_string(i) + ", v, " + std::to_string(i) + ".5\n";
    // second is written before all the sums and first takes part in each of them, so both stay
    // alive together with the temporaries.
    text += "MOV second, v.wzyx\nMOV first, v\n" + sums + "RET\n}";
    for (const uint32_t dual16Mode : {0, 1}) {
        const Allocated allocated(text, "", useChip(kChip), [dual16Mode](NUR_Shader* shader) {
            shader->dual16Mode = dual16Mode;
        });
        ASSERT_EQ(allocated.complaint, "");
        // Makes sure that the pressure is real: if all values fitted into 64 registers, the check
        // of the colours below would hold by itself.
        EXPECT_GT(allocated.shader->hwRegCount, 64u);
        for (const char* color : {"first", "second"})
            EXPECT_LT(findSymbol(allocated.shader.get(), color)->hwRegister, 64u) << dual16Mode;
        // Compared with a fresh reading of the text, as the allocated shader has been changed.
        EXPECT_EQ(sameBehaviour(readShader(text).get(), allocated.shader.get()), "");
    }
}

TEST(StageRegisters, HighPrecisionTakesAPlaceForEachThread) {
    const std::string text = R"(VK:fragment
level 6
vec4 hp in a; vec2 hp in b; vec4 mp in c;
vec4 mp out result;
vec2 hp global t; vec2 hp global copy;
function @main(void)() {
    ADD t, a.xy, b
    MOV copy, t
    MAD result, copy.xyxy, a, c
})";
    // Two threads run together in this mode, so a high precision value needs room twice while a
    // medium precision one does not.
    const auto inDual16 = [](NUR_Shader* shader) { shader->dual16Mode = 1; };
    const Allocated wide(text, "", useChip(kChip), inDual16);
    // a takes r1 and r2, one for each thread. b has only two channels but also takes two
    // registers, r3 and r4, and so c comes at r5.
    expectPlaces(wide, {{"a", "r1.x"}, {"b", "r3.x"}, {"c", "r5.x"}});
    EXPECT_EQ(findSymbol(wide.shader.get(), "a")->hwHighRegister, 2u);
    // Temporaries are packed more tightly than inputs: a vec2 has its first thread in xy and its
    // second in zw of the same register. t and copy can both lie in r3, where b was before.
    for (const char* name : {"t", "copy"}) {
        EXPECT_EQ(wide.placeOf(name), "r3.x");
        EXPECT_EQ(findSymbol(wide.shader.get(), name)->hwHighChannel, NUR_CHANNEL_Z);
    }
    // On this chip b needs one register for both threads, so c moves up from r5 to r4.
    expectPlaces(Allocated(text, "", chipWith({TZC_HW_DUAL16_NARROW_IO}, kChip), inDual16),
                 {{"c", "r4.x"}});
    // One thread finds room where two do not, and spills nothing.
    const Allocated narrow(text, "-RA:regs:5", useChip(kChip), inDual16);
    // With two threads the inputs alone reach r5, which would be a sixth register. The allocator
    // has to give up the second thread, which clears dual16Mode, before it thinks of spilling.
    EXPECT_EQ(narrow.complaint, "");
    EXPECT_FALSE(narrow.shader->dual16Mode || narrow.shader->isRegSpilled);
    EXPECT_EQ(sameBehaviour(readShader(text).get(), narrow.shader.get()), "");
}

TEST(StageRegisters, MapsAndIdsComeBeforeAllElse) {
    constexpr uint32_t kStrips = NUR_SHADERFLAG_RESTARTS_STRIPS;
    constexpr uint32_t kBothIds =
        NUR_SHADERFLAG_READS_INVOCATION_ID | NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN;
    // The result shows how long the map is, as one register for attribute accesses lies between
    // them. With 4 vertices the map is r1, the accesses use r2 and the result gets r3; with 17 the
    // map takes r1 to r3, the accesses r4 and the result r5. A geometry stage with 3 vertices has
    // its map in r0.z. A fourth vertex or restarted strips push it to r1.x, and both ids to r1.z.
    // With both ids and 4 vertices it no longer fits behind them and starts at r2.x.
    const struct {
        const char* head;
        uint32_t flags;
        uint32_t mapReg, mapChannel;
        const char* result;  // behind the register for attribute accesses
    } cases[] = {
        {"VK:TC\ninput_vertices 4\noutput_vertices 4", 0, 1, 0, "r3.x"},
        {"VK:TC\ninput_vertices 17\noutput_vertices 4", 0, 1, 0, "r5.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 3 out 6", 0, 0, 2, "r2.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 4 out 6", 0, 1, 0, "r3.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 3 out 6", kStrips, 1, 0, "r3.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 3 out 6", kBothIds, 1, 2, "r3.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 3 out 6", kStrips | kBothIds, 1, 2,
         "r3.x"},
        {"VK:geometry\ngeometry invocations 1 max_vertices 4 in 4 out 6", kStrips | kBothIds, 2, 0,
         "r4.x"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.head) + " " + std::to_string(row.flags));
        // Rows with the flags of the ids also read them, as the flags alone do not reserve a
        // place. The other rows read no input, and their result is the constant 0.0.
        const std::string text =
            row.flags & kBothIds
                ? reading(row.head, "int in gl_InvocationID; int in gl_PrimitiveIDIn;",
                          {"gl_InvocationID", "gl_PrimitiveIDIn"})
                : reading(row.head, "", {});
        const Allocated allocated(text, "", useChip(kChip),
                                  [&](NUR_Shader* shader) { shader->flags |= row.flags; });
        expectPlaces(allocated, {{"result", row.result}});
        // The map has no symbol whose place could be asked for, so its register and its first
        // channel are read from the shader; channel 2 is z.
        EXPECT_EQ(allocated.shader->stageInfoReg, row.mapReg);
        EXPECT_EQ(allocated.shader->stageInfoChannel, row.mapChannel);
    }
}

// One point with the sum of some of the geometry stage's ids for its position.
std::string emitting(const std::vector<const char*>& ids) {
    // Every id gets its own digit in base 8, so ids 3 and 1 give 3 * 8 + 1 = 25 and an exchange of
    // the two would show. With no ids the sum stays 0. Both ids are declared in any case, read or
    // not.
    std::string code = "MOV sum, 0\n";
    for (const std::string id : ids) code += "MAD sum, sum, 8, " + id + "\n";
    return R"(VK:geometry
geometry invocations 2 max_vertices 1 in 3 out 0
level 6
int in gl_InvocationID;
int in gl_PrimitiveIDIn;
vec4 out gl_Position;
int global sum;
function @main(void)() {
)" + code + "CONVERT gl_Position, sum\nEMIT0\nRET\n}";
}

// A front end's flags also count the reads that the optimiser has removed since.
TEST(StageRegisters, AGeometryStageGetsTheIdsThatItStillReads) {
    // The first row sets the flag of an id that the code does not read, and the second reads both
    // ids without any flag. The places follow the code both times: the primitive's id has r0.z
    // when it is alone and r1.x when the invocation's id is read too.
    const struct {
        std::vector<const char*> read;
        uint32_t flags;
        const char* place;
    } cases[] = {
        {{"gl_PrimitiveIDIn"}, NUR_SHADERFLAG_READS_INVOCATION_ID, "r0.z"},
        {{"gl_PrimitiveIDIn", "gl_InvocationID"}, 0, "r1.x"},
    };
    for (const auto& row : cases) {
        const Allocated allocated(emitting(row.read), "", useChip(kChip),
                                  [&](NUR_Shader* shader) { shader->flags |= row.flags; });
        expectPlaces(allocated, {{"gl_PrimitiveIDIn", row.place}});
        // An id that is read already takes the place in r0.z which the map of three vertices would
        // have, so the map starts in r1 in both rows.
        EXPECT_EQ(allocated.shader->stageInfoReg, 1u);
    }
}

TEST(AttributeAccess, AnEmitStoresOnlyOutputsThatLieInMemory) {
    // A negative offset marks an output that has no place in memory. The EMIT0 then stores
    // nothing, while with offset 8 it needs exactly one store for the position.
    for (const int32_t offset : {-1, 8}) {
        const Allocated allocated(emitting({}), "", useChip(kChip), [&](NUR_Shader* shader) {
            findSymbol(shader, "gl_Position")->ioMemOffset = offset;
        });
        ASSERT_EQ(allocated.complaint, "");
        EXPECT_EQ(allocated.all(NUR_OP_STORE_ATTR).size(), offset < 0 ? 0u : 1u);
    }
}

TEST(AttributeAccess, FindsAVertexThroughItsMap) {
    // Gives the code for one load of `corner`. The vertex is put into the text as it stands, so it
    // can be a number known now or an input known only when the shader runs.
    const auto loading = [](uint32_t vertexCount, const std::string& vertex) {
        return Allocated("VK:TC\ninput_vertices " + std::to_string(vertexCount) + R"(
output_vertices 16
level 6
vec4 in per_vertex corner;
int in gl_PrimitiveID;
vec4 global t;
function @main(void)() {
    ATTR_LD t, corner, )" + vertex +
                             ", 0\n}",
                         "", useChip(kChip))
            .code();
    };
    // A patch of 4 has the vertices 0 to 3, so vertex 4 does not exist; the load turns into zeros
    // and no attribute is accessed.
    EXPECT_THAT(loading(4, "4"), HasSubstr("MOV r3.xyzw 0\n"));
    // One register of the map serves eight vertices. The 16 vertices here take r1 and r2, and
    // vertex 9 is the second one in r2. As the number is known now, no instruction is needed to
    // find it.
    EXPECT_THAT(loading(16, "9"), HasSubstr("LOAD_ATTR r4.xyzw r2.x 1 0\n"));
    // Here the number is known only at run time. SELECT_MAP picks the entry out of r1 and r2, IMOD
    // keeps the number within the patch of 16, and the load takes both results. The substring runs
    // across the lines, so their order counts as well.
    EXPECT_THAT(loading(16, "gl_PrimitiveID"),
                HasSubstr("MOV r3.y r0.z\nSELECT_MAP r3.x r3.y r1.x r2.x 128\nIMOD r3.z r0.z 16\n"
                          "LOAD_ATTR r4.xyzw r3.x r3.z 0\nSTORE_ATTR r3.zw r0.w 1 r0.z\n"));
}

// OpenGL may leave out the control stage. Then nobody has said how large a patch is.
TEST(AttributeAccess, FindsTheVerticesOfAPatchOfUnknownSize) {
    // The code has to reach the vertices 0 to 7. Number 8 is the first one that is not loaded.
    for (const std::string vertex : {"0", "7", "8"}) {
        const std::string code = Allocated(
                                     "GL:TE\nlevel 6\nvec4 in per_vertex corner;\n"
                                     "vec4 out gl_Position;\nfunction @main(void)() {\n"
                                     "ATTR_LD gl_Position, corner, " +
                                         vertex + ", 0\n}",
                                     "", useChip(kChip))
                                     .code();
        EXPECT_EQ(code.find("LOAD_ATTR") != code.npos, vertex != "8") << code;
    }
}

// Everything is indexed by registers: vertices, elements and tessellation levels.
TEST(AttributeAccess, CarriesValuesThroughAllStages) {
    // At eight vertices for each register the maps take one, two and three registers.
    for (const std::string count : {"3", "12", "20"}) {
        // Each invocation loads element i = id & 1 of the mirrored vertex j = count - 1 - id, and
        // element 0 of its own, then stores them as elements i and 1 - i. Only the ids 0 to 3
        // write a level, since there are four. After the barrier, which lets it see what the
        // others stored, invocation 0 reads vertex j and the last level written: 3, or 2 when
        // there are just three invocations. For count 12 its j is 11.
        const std::string control = "VK:TC\ninput_vertices " + count + "\noutput_vertices " +
                                    count + R"(
vec4[2] in per_vertex layout(location=0) pair;
int in gl_InvocationID;
vec4[2] out per_vertex layout(location=0) corner;
float[4] patch out gl_TessLevelOuter;
vec4 patch out layout(location=2) common;
vec4 global t; vec4 global u; int global i; int global j;
function @main(void)() {
    AND_BITWISE i, gl_InvocationID, 1
    SUB     j, )" + count + R"(, gl_InvocationID
    SUB     j, j, 1
    ATTR_LD t, vec4 pair, j, i
    ATTR_LD u, vec4 pair, gl_InvocationID, 0
    ATTR_ST vec4 corner, gl_InvocationID, i, t
    XOR_BITWISE i, i, 1
    ATTR_ST vec4 corner, gl_InvocationID, i, u
    JMPC.ge levelled, gl_InvocationID, 4
    MOV     gl_TessLevelOuter[gl_InvocationID.x], t.y
    JMP     levelled
    LABEL   levelled:
    BARRIER
    JMPC.ne end, gl_InvocationID, 0
    ATTR_LD u, vec4 corner, j, 1
    SUB     i, )" + (count == "3" ? "2" : "3") +
                                    R"(, gl_InvocationID
    ADD     common, u.wzyx, gl_TessLevelOuter[i.x].x
    JMP     end
    LABEL   end:
    RET
})";
        // The two elements hold different values, so a load of the wrong one changes the result.
        const char* vertex = R"(VK:vertex
vec4 in layout(location=0) place;
vec4[2] out layout(location=0) pair;
function @main(void)() {
    MOV     pair[0], place
    MUL     pair[1], place, place.yzwx
    RET
})";
        // The first load takes vertex and element from a register, the second has constants for
        // both. Vertex 2 exists even in the smallest patch, which has three.
        const char* evaluation = R"(VK:TE
tess triangles equal cw
vec4[2] in per_vertex layout(location=0) corner;
vec4 patch in layout(location=2) common;
int in gl_PrimitiveID;
vec4 out gl_Position;
vec4 global t; vec4 global u; int global i;
function @main(void)() {
    AND_BITWISE i, gl_PrimitiveID, 1
    ATTR_LD t, vec4 corner, i, i
    ATTR_LD u, vec4 corner, 2, 1
    MAD     gl_Position, t, u, common
    RET
})";
        // Reads nothing from the stages before it; what they carry along ends in gl_Position.
        const char* fragment = R"(VK:fragment
vec4 out layout(location=0) color;
function @main(void)() {
    MOV     color, 1.0
    RET
})";
        // Has to exist before linksRight compiles the stages. Only the run with 12 vertices sets
        // the feature, the others pass 0.
        const OptionWord traced(ztOPTION_FEATURES, count == "12" ? ztFEATURE_EXTRA_RA_STEP + 0 : 0);
        EXPECT_EQ(linksRight({vertex, control, evaluation, fragment}, {.chip = useChip("full")}),
                  "")
            << count;
    }
}

// An EMIT0 reads the outputs while all else goes on, so they cannot wait in memory.
TEST(AttributeAccess, AGeometryStageKeepsItsOutputsInRegistersWhenAllElseIsSpilled) {
    const char* vertex = R"(VK:vertex
vec4 in layout(location=0) place;
vec4 out gl_Position;
vec4 out layout(location=0) tint;
function @main(void)() {
    ADD     gl_Position, place, 1.0
    MUL     tint, place, place.yzwx
    RET
})";
    // Three passes emit one vertex each. a, b, c and i live on from pass to pass and d is still
    // read after the EMIT0, so they compete with the three outputs for registers. As a and c
    // change after each emit, every vertex has other sums and products, and an output left over
    // from the pass before would be noticed.
    const char* geometry = R"(VK:geometry
geometry invocations 1 max_vertices 3 in 3 out 6
vec4 in per_vertex "gl_in.gl_Position";
vec4 in per_vertex layout(location=0) tint;
vec4 out gl_Position;
vec4 out layout(location=0) sum;
vec4 out layout(location=1) product;
int global i; vec4 global a; vec4 global b; vec4 global c; vec4 global d;
function @main(void)() {
    MOV     i, 0
    ATTR_LD a, tint, 0, 0
    ATTR_LD b, tint, 1, 0
    ATTR_LD c, tint, 2, 0
    LABEL   next:
    ATTR_LD d, "gl_in.gl_Position", i, 0
    MOV     gl_Position, d
    MAD     sum, a, b, c
    MAD     product, d, b, sum
    EMIT0
    MAD     a, a, 0.5, d
    ADD     c, c, a
    ADD     i, i, 1
    JMPC.lt next, i, 3
    RET
})";
    // Adds both outputs, so an error in either one reaches the colour.
    const char* fragment = R"(VK:fragment
vec4 in layout(location=0) sum;
vec4 in layout(location=1) product;
vec4 out layout(location=0) color;
function @main(void)() {
    ADD     color, sum, product
    RET
})";
    // Each step takes one register away and leaves less room beside the outputs.
    for (uint32_t regs = 14; regs >= 9; --regs) {
        // linksRight gets only the chip, so the limit has to come through these options, which
        // must be alive during the call.
        const PassOptionText options("-RA:regs:" + std::to_string(regs));
        EXPECT_EQ(linksRight({vertex, geometry, fragment}, {.chip = useChip("full")}), "") << regs;
    }
}

TEST(SharedMemory, LiesInLocalMemoryWhenThatOfAllRunningGroupsFits) {
    // Compiles one atomic on shared memory. The size is what the shader claims to need for each
    // group, and cores goes into the chip's thread budget.
    const auto placed = [](uint32_t size, FeatureSettings features, uint32_t cores = 8) {
        TZC_HW_CONFIG chip = chipWith(features, kChip);
        chip.caps.threadBudget = cores;
        // 0x1234 only holds the place for the number of groups that can run at once; the code
        // below has 256, 8 or 1 there. The factor 64 is fixed in the text and does not follow the
        // size.
        return Allocated(R"(VK:compute
group_size 64 1 1
level 6
uint uniform "#sh_sharedVar";
uint in gl_WorkGroupID;
uint global "#sh_workgroupId"; uint global address; uint global t;
function @main(void)() {
    IMOD    "#sh_workgroupId", gl_WorkGroupID, 0x1234
    IMADLO0 address, "#sh_workgroupId", 64u, "#sh_sharedVar"
    ATOMXOR_L t, address, 0u, 1u
})",
                         "", chip,
                         [size](NUR_Shader* shader) {
                             tzc::markGroupPlace(shader);
                             shader->localMemorySize = size;
                             shader->flags |= NUR_SHADERFLAG_LOCAL_MEMORY;
                         })
            .code();
    };
    // 256 places of 64 bytes are 16 KiB, which fits: the atomic stays an ATOMXOR_L and the memory
    // starts at address 0.
    EXPECT_EQ(placed(64, {}),
              "IMOD r0.x r0.x 256\nIMADLO0 r0.x r0.x 64 0\nATOMXOR_L r0.x r0.x 0 1\n");
    // 256 places of 4096 bytes would be 1 MiB. That is too much, so the atomic becomes a plain
    // ATOMXOR, and the start of the memory is no longer a number known now.
    EXPECT_EQ(placed(4096, {}),
              "IMOD r0.x r0.x 256\nIMADLO0 r0.x r0.x 64\nATOMXOR r0.x r0.x 0 1\n");
    // With this feature 8 places are enough, one for each of the 8 in the thread budget. The same
    // 4096 bytes then need only 32 KiB and go back to local memory.
    EXPECT_THAT(placed(4096, {TZC_HW_COMPUTE_GROUP_STATE}),
                HasSubstr("IMOD r0.x r0.x 8\nIMADLO0 r0.x r0.x 64 0\n"));
    // Without immediates the numbers stay in constant registers.
    EXPECT_EQ(placed(64, {{TZC_HW_IMMEDIATES, false}}),
              "IMOD r0.x r0.x\nIMADLO0 r0.x r0.x\nATOMXOR_L r0.x r0.x\n");
    // A group that runs alone has the number 0.
    EXPECT_EQ(placed(32768, {TZC_HW_COMPUTE_GROUP_STATE}, 1),
              "IMOD r0.x r0.x 1\nIMADLO0 r0.x 0 64 0\nATOMXOR_L r0.x r0.x 0 1\n");
    // The id has 16 bits there, which all numbers of places have to divide.
    EXPECT_THAT(placed(64, {}, 5), HasSubstr("IMOD r0.x r0.x 256\n"));
    // A budget of 5 is raised to 8, the next number that divides 65536. With 5 places the id 65535
    // would get place 0, and so would the id 0 that follows it when the 16 bits wrap around.
    EXPECT_THAT(placed(3000, {TZC_HW_COMPUTE_GROUP_STATE}, 5), HasSubstr("IMOD r0.x r0.x 8\n"));
}

// Where the address of the memory is known only now, and no instruction has room for it.
TEST(SharedMemory, IsFoundOnEveryChip) {
    // Invocation 0 clears the sum, and the first barrier keeps the others from adding before that.
    // Each of the four then adds 5, and after the second barrier all of them load 20 and store it,
    // so it does not matter who stores last. The factor 16 is the size of one group's part of the
    // buffer.
    const char* text = R"(VK:compute
group_size 4 1 1
uint buffer shared "#sh_sharedVar" size 16;
uint in gl_WorkGroupIndex; uvec3 in gl_LocalInvocationID;
uint global "#sh_workgroupId"; uint global "#sh_localMemoryAddress"; uint global t;
struct Results { uint sum; }
struct Results buffer layout(std430 set=0 binding=0) results;
function @main(void)() {
    IMOD    ushort "#sh_workgroupId", ushort gl_WorkGroupIndex, 0x1234
    MAD     "#sh_localMemoryAddress", "#sh_workgroupId", 16u, uint "#sh_sharedVar".x
    JMPC.ne first, gl_LocalInvocationID.x, 0u
    STORE   t, "#sh_localMemoryAddress", 0u, 0u
    JMP     first
    LABEL   first:
    BARRIER
    ATOMADD t, "#sh_localMemoryAddress", 0u, 5u
    BARRIER
    LOAD    t, "#sh_localMemoryAddress", 0u
    STORE   t, results, 0u, t
    RET
})";
    for (const char* chip : {"full", "full-22", "full+88", "full+88-22", "full+88+90-22"}) {
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}})
            EXPECT_EQ(compilesRight(text, {.chip = useChip(chip), .flags = flags}), "") << chip;
    }
}

}  // namespace
