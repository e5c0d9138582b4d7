/*
 * Checks that tzcVEC_VectorizeIoSymbols merges shader inputs or outputs at the same or
 * neighbouring locations into one variable, and that instructions, indexes and the transform
 * feedback list follow. A test declares symbols with explicit locations and components, lets
 * Packed gather them into a group, calls pack(), and then compares the printed code or the fields
 * of the merged symbol. That symbol is found by its members' names joined with +, in group order.
 * Whether two symbols may be merged at all is asked separately, through
 * tzcVEC_AreIoSymbolsCompatible.
 */
#include "opt/judge.h"
#include "opt/vectorize/io.h"
#include "opt/vectorize/sharing.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"

namespace {

// Keeps a shader and the group that points into it together, so that the member pointers live as
// long as the shader. Tests may still change flags or members between construction and pack().
struct Packed {
    Packed(const std::string& declarations, const std::string& code,
           const std::vector<const char*>& members)
        : shader(smallShader(code, declarations, 4)) {
        // The group says location 8 even where a member starts at 7; the merged variable there
        // still ends up at 7.
        group = {.location = 8, .count = static_cast<uint32_t>(members.size()), .isOutputSide = 1};
        for (uint32_t i = 0; i < group.count; ++i)
            group.members[i] = findSymbol(shader.get(), members[i]);
    }
    // Returns TZC_OK also when nothing could be merged, so a test has to look at the code or the
    // symbols to tell. It may be called again, and then works on what group.members holds by that
    // time.
    TZC_ERR pack() {
        const TZC_VEC_IO_PARAM param = {shader.get(), &group, 1, &shader->pool.mm};
        return tzcVEC_VectorizeIoSymbols(&param);
    }

    ShaderPtr shader;
    TZC_VEC_IO_GROUP group;
};

// Together they fill location 8 exactly: x takes channels xy, y takes zw.
constexpr char kTwoOutputs[] =
    "vec2 out layout(location=8 component=0) x;\nvec2 out layout(location=8 component=2) y;";

TEST(IoPacking, WritesMoveToTheirChannels) {
    // Whatever belongs to y moves up by two channels, so a read of y.y becomes x+y.w. Where all
    // four source lanes count, as in ATTR_ST, the source is shifted too: a.xy becomes a.xxxy, so
    // that lanes z and w get x and y. The DP3 keeps writing the old y, and a MOV brings the result
    // to x+y.w.
    const std::pair<const char*, const char*> kCases[] = {
        {"MOV x, a.zw; ADD y, b.xy, x.yx", "MOV x+y.xy, a.zw; ADD x+y.zw, b.xy, x+y.yx"},
        {"MOV y, vec2(1.0, 2.0); MOV o, y.y", "MOV x+y.zw, (1.0 2.0); MOV o, x+y.w"},
        {"DP3 y.sat.y, a, b", "DP3 y.sat.y, a.xyz, b.xyz; MOV x+y.w, y.y"},
        {"ATTR_ST y, i.x, 0, a.xy", "ATTR_ST x+y.zw, i.x, 0, a.xxxy"},
        {"ATTR_ST y, a.xy, 0", "ATTR_ST x+y.zw, a.xxxy, 0"},  // from a legacy shader
    };
    for (const auto& [before, after] : kCases) {
        Packed packed(kTwoOutputs, before, {"x", "y"});
        ASSERT_EQ(packed.pack(), TZC_OK);
        EXPECT_EQ(codeOf(packed.shader.get()), after);
        // The pass is run for the checks that judge() makes after it, which show whether packing
        // left the shader consistent. With isRun off, behaviour is not compared.
        EXPECT_EQ(judge(packed.shader.get(), {.passes = {TZC_PASS(TZC_CFO)}, .isRun = false}), "");
        const NUR_Symbol* variable = findSymbol(packed.shader.get(), "x+y");
        EXPECT_EQ(variable->typeId, NUR_TYPE_FLOAT_X4);
        EXPECT_EQ(variable->location, 8);
        EXPECT_EQ(packed.pack(), TZC_OK);  // already packed
    }
}

TEST(IoPacking, ArraysAtDifferentLocations) {
    // x covers channels zw of locations 7 and 8, y covers xy of 8. The merged array therefore
    // starts at 7 and has two registers: x[k] becomes y+x[k].zw, while y becomes y+x[1].xy.
    Packed packed(
        "vec2[2] out layout(location=7 component=2) x;\nvec2 out layout(location=8 component=0) y;",
        "AND_BITWISE k.x, i.x, 1; STARR vec2 x, k.x, a.xy; MOV y, b.xy", {"y", "x"});
    // The members disagree on purpose: the higher precision has to win, and the unused flag has to
    // go because only one of the two carries it.
    findSymbol(packed.shader.get(), "x")->precision = NUR_PRECISION_HIGH;
    findSymbol(packed.shader.get(), "y")->precision = NUR_PRECISION_MEDIUM;
    findSymbol(packed.shader.get(), "y")->flags |= NUR_SYMFLAG_UNUSED;
    ASSERT_EQ(packed.pack(), TZC_OK);
    EXPECT_EQ(codeOf(packed.shader.get()),
              "AND_BITWISE k.x, i.x, 1; STARR y+x.zw, k.x, a.xxxy; MOV y+x[1].xy, b.xy");
    const NUR_Symbol* variable = findSymbol(packed.shader.get(), "y+x");
    EXPECT_EQ(variable->location, 7);
    EXPECT_EQ(variable->precision, NUR_PRECISION_HIGH);
    EXPECT_FALSE(variable->flags & NUR_SYMFLAG_UNUSED);
}

TEST(IoPacking, LocationsInARowBecomeAnArray) {
    // No channel is shared here, yet the two become one array of two registers: location 8 is
    // element 0, location 9 is element 1, and each member keeps its own channels.
    Packed packed("vec2 out layout(location=8 component=2) x;\nvec2 out layout(location=9) y;",
                  "MOV x, a.xy; MOV y, b.xy", {"x", "y"});
    ASSERT_EQ(packed.pack(), TZC_OK);
    EXPECT_EQ(codeOf(packed.shader.get()), "MOV x+y.zw, a.xy; MOV x+y[1].xy, b.xy");
}

TEST(IoPacking, InputsAreReadWhereTheyLie) {
    // x lies in channel x, y in channels y and z, so y.yx is read as x+y.zy. One and two
    // components make a vec3, not a full vec4.
    Packed packed("float in layout(location=8) x;\nvec2 in layout(location=8 component=1) y;",
                  "MUL o, y.yx, x", {"x", "y"});
    ASSERT_EQ(packed.pack(), TZC_OK);
    EXPECT_EQ(codeOf(packed.shader.get()), "MUL o, x+y.zy, x+y.x");
    EXPECT_EQ(findSymbol(packed.shader.get(), "x+y")->typeId, NUR_TYPE_FLOAT_X3);
}

TEST(IoPacking, GroupsThatCannotBePacked) {
    // Each of these starts at component 0, where x lies too, and the last two also differ from x
    // in kind or interpolation. The group is then left as it is, without an error.
    for (const char* second : {"vec3 out layout(location=8) y;", "int out layout(location=8) y;",
                               "float out flat layout(location=8) y;"}) {
        Packed packed(std::string("vec2 out layout(location=8) x;\n") + second, "MOV x, a.xy",
                      {"x", "y"});
        EXPECT_EQ(packed.pack(), TZC_OK);
        EXPECT_EQ(codeOf(packed.shader.get()), "MOV x.xy, a.xy") << second;
    }
    // A group of one is still rewritten: y moves to the channels that its component names, and its
    // new name ends in a bare +.
    Packed alone(kTwoOutputs, "MOV y, a.xy", {"y"});
    EXPECT_EQ(alone.pack(), TZC_OK);
    EXPECT_EQ(codeOf(alone.shader.get()), "MOV y+.zw, a.xy");
}

TEST(IoPacking, SymbolsThatMayShareARegister) {
    constexpr uint32_t kMember = NUR_SYMFLAG_IOBLOCK_MEMBER;
    // One pair per row, with the expected answer. The flags and the block default to 0, so a row
    // names them only where they decide: the same two vec2 outputs fit when both are block
    // members, but not when one alone is, or when their blocks differ.
    const struct {
        const char* a;
        const char* b;
        bool fits;
        uint32_t flagsOfA = 0;
        uint32_t flagsOfB = 0;
        uint32_t blockOfB = 0;
    } rows[] = {
        {"vec2 out x", "vec2 out y", true},
        {"vec2 out x", "vec2 in y", false},
        {"vec2 out x", "vec2 mp out y", false},
        {"vec2 out x", "float out y", true},
        {"vec2 out x", "ivec2 out y", false},
        {"short_P2 out x", "short_P2 out y", false},
        {"vec2 out x", "vec2 out flat y", false},
        {"vec2 out x", "vec2 out noperspective y", false},
        {"vec2 out x", "vec2 out centroid y", false},
        {"vec2[2] out x", "float out y", true},
        {"vec2[2] out x", "float out y", false, kMember, kMember},
        {"vec2[2] out x", "float[2] out y", true},
        {"vec2[2] out x", "float[3] out y", false},
        {"vec2[2] global x", "float global y", false},
        {"mat2 global x", "vec2 global y", false},
        {"vec2 global x", "float global y", true},
        {"vec2 out one.x", "vec2 out one.y", true},
        {"vec2 out one.x", "vec2 out two.y", false},
        {"vec2 out x", "vec2 out y", false, kMember},
        {"vec2 out x", "vec2 out y", true, kMember, kMember},
        {"vec2 out x", "vec2 out y", false, kMember, kMember, 1},
        {"vec2 out x", "vec2 out y", false, NUR_SYMFLAG_UNDEFINED},
        {"mat2 out x", "vec2 out y", true},
        {"vec2 out x", "struct Words out y", false},
    };
    for (const auto& [a, b, fits, flagsOfA, flagsOfB, blockOfB] : rows) {
        const std::string declarations = std::string(a) + ";\n" + b + ";";
        const ShaderPtr shader = smallShader("NOP", declarations, 4);
        // The name is what follows the last space of the declaration, so a row has to end in the
        // name; one.x is found whole.
        NUR_Symbol* first = findSymbol(shader.get(), std::strrchr(a, ' ') + 1);
        NUR_Symbol* second = findSymbol(shader.get(), std::strrchr(b, ' ') + 1);
        first->flags |= flagsOfA;
        second->flags |= flagsOfB;
        // Set for both symbols, so that blockOfB alone decides whether they share a block.
        first->ioBlockId = 0;
        second->ioBlockId = blockOfB;
        EXPECT_EQ(tzcVEC_AreIoSymbolsCompatible(shader.get(), first, second), fits) << declarations;
    }
}

TEST(IoPacking, KindsThatMayMix) {
    // int and uint mix in either order without permission. int and float need mixesKinds, and
    // float with half is refused even then.
    const struct {
        const char* a;
        const char* b;
        bool mixesKinds;
        bool fits;
    } rows[] = {
        {"int", "uint", false, true},   {"uint", "int", false, true},
        {"int", "float", false, false}, {"int", "float", true, true},
        {"float", "uint", true, true},  {"float", "half", true, false},
        {"half", "float", true, false},
    };
    for (const auto& [a, b, mixesKinds, fits] : rows) {
        Packed packed(std::string(a) + " in flat layout(location=8) x;\n" + b +
                          " in flat layout(location=8 component=1) y;",
                      "NOP", {"x", "y"});
        packed.group.isOutputSide = 0;
        packed.group.mixesKinds = mixesKinds;
        // The second round packs the same group once more, which must succeed whether or not the
        // first one merged anything.
        for (int times = 0; times < 2; ++times) ASSERT_EQ(packed.pack(), TZC_OK);
        EXPECT_EQ(findSymbol(packed.shader.get(), "x+y") != nullptr, fits) << a << " " << b;
    }
}

TEST(IoPacking, MembersOfAnInstanceKeepItsName) {
    for (const std::string instance : {"block.", ""}) {
        // The c_str() pointers are valid only until the end of this statement. That is enough,
        // because the constructor turns them into symbols at once.
        Packed packed("vec2 out layout(location=8) " + instance +
                          "x;\nvec2 out layout(location=8 "
                          "component=2) " +
                          instance + "y;",
                      "NOP", {(instance + "x").c_str(), (instance + "y").c_str()});
        for (NUR_Symbol* member : {packed.group.members[0], packed.group.members[1]})
            member->flags |= NUR_SYMFLAG_IOBLOCK_MEMBER | NUR_SYMFLAG_INSTANCE_MEMBER;
        ASSERT_EQ(packed.pack(), TZC_OK);
        // The instance prefix appears once, not per member: block.x and block.y give block.x+y. An
        // instance without a name leaves just the dot, as in .x+y.
        const std::string name = (instance.empty() ? "." : instance) + "x+y";
        EXPECT_NE(findSymbol(packed.shader.get(), name.c_str()), nullptr);
    }
}

TEST(IoPacking, AnIndexMovesToItsChannel) {
    Packed packed(
        "int in flat layout(location=8) x;\nint in flat layout(location=8 component=1) y;",
        "MOV o, table[y.x]", {"x", "y"});
    ASSERT_EQ(packed.pack(), TZC_OK);
    // codeOf() does not print an index that comes from a register, so the operand itself is
    // examined. y.x lies in channel y of the merged variable, hence NUR_INDEX_Y.
    const NUR_Operand* source = tzc::firstInst(packed.shader->mainFunction)->src[0];
    const NUR_Symbol* index = tzc::symbolAt(packed.shader.get(), tzc::indexSymbolId(source));
    EXPECT_EQ(tzc::variableOf(index), findSymbol(packed.shader.get(), "x+y"));
    EXPECT_EQ(source->indexMode, NUR_INDEX_Y);
}

// Also when the packed variable is packed again.
TEST(IoPacking, CapturedMembersSayWhereTheyLie) {
    Packed packed(
        "float out layout(location=8) x;\nvec2 out layout(location=8 component=1) y;\n"
        "float out layout(location=8) z;",
        "NOP", {"x", "y"});
    NUR_Shader* shader = packed.shader.get();
    // The list holds symbol ids. y is in the group and has to be updated; o is captured as well
    // but belongs to no group.
    NUR_IdList** captured = &shader->transformFeedback.varyings;
    const NUR_Symbol* y = findSymbol(shader, "y");
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 1, captured), TZC_OK);
    ASSERT_EQ(NUR_IdList_Add(*captured, y->id), TZC_OK);
    ASSERT_EQ(NUR_IdList_Add(*captured, findSymbol(shader, "o")->id), TZC_OK);
    ASSERT_EQ(packed.pack(), TZC_OK);
    EXPECT_EQ(y->firstVirReg, findSymbol(shader, "x+y")->firstVirReg);
    EXPECT_EQ(y->component, 1);
    // Now z takes channel x, and x+y is moved up to component 1 to make room. y was at component 1
    // within x+y, so it ends at 1 + 1 = 2, and must point at the register of the newest variable.
    packed.group.members[0] = findSymbol(shader, "z");
    packed.group.members[1] = findSymbol(shader, "x+y");
    nurSymbolSetComponent(packed.group.members[1], 1);
    ASSERT_EQ(packed.pack(), TZC_OK);
    EXPECT_EQ(y->firstVirReg, findSymbol(shader, "z+x+y")->firstVirReg);
    EXPECT_EQ(y->component, 2);
}

// One register of an array gets a variable of its own.
TEST(IoPacking, CapturedElementsSayWhereTheyLie) {
    Packed packed(
        "vec2[2] out layout(location=7 component=2) x;\nvec2 out layout(location=8 component=0) y;",
        "NOP", {"y", "x"});
    NUR_Shader* shader = packed.shader.get();
    NUR_IdList** captured = &shader->transformFeedback.varyings;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 1, captured), TZC_OK);
    // The register of x[1], which lies at location 8. Its symbol stands for a single register, not
    // for the variable x.
    const uint32_t element = findSymbol(shader, "x")->firstVirReg + 1;
    ASSERT_EQ(NUR_IdList_Add(*captured, NUR_Shader_FindVirRegSymbol(shader, element)->id), TZC_OK);
    ASSERT_EQ(packed.pack(), TZC_OK);
    // Looked up through the list again, since the entry now has to lead to a variable instead of
    // the register symbol that was added. It covers one register, the second of y+x, and starts at
    // component 2, where x lies.
    const NUR_Symbol* part = tzc::symbolAt(shader, (*captured)->ids[0]);
    EXPECT_EQ(part->kind, NUR_SYM_VARIABLE);
    EXPECT_EQ(part->typeId, NUR_TYPE_FLOAT_X2);
    EXPECT_EQ(part->firstVirReg, findSymbol(shader, "y+x")->firstVirReg + 1);
    EXPECT_EQ(part->endVirReg, part->firstVirReg + 1);
    EXPECT_EQ(part->component, 2);
}

}  // namespace
