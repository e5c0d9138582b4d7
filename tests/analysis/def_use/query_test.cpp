/*
 * Checks queries over def-use information against answers worked out by hand on small shaders
 * written as text. Each case lets DefUseGraphs parse a shader, builds the analyses with
 * buildAll(), picks instructions by opcode and ordinal, and passes them to a query that reads
 * graphs.du, so the build has to succeed first. Two table-driven tests ask whether a copied source
 * may be written between the copy and a reader, once inside main and once across calls. The
 * fixture DefUseQuery gives its cases the same shader, on which they ask for definitions, readers,
 * webs, written registers and paths.
 */
#include <gmock/gmock.h>

#include "analysis/def_use/graphs.h"

using namespace tzc;

namespace {

// The array a is pinned to temp(20), so its three elements are temp(20), temp(21) and temp(22).
// The rows on elements name these registers directly and would lose their meaning if it moved.
constexpr char kVariables[] =
    "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\nvec4 global x;\n"
    "vec4 global y;\nvec4 global z;\nint global k;\nvec4[3] global a ==> temp(20);\n";

// May y change between the first MOV, which copies it to x, and the ADD that reads x?
struct Way {
    // Becomes the last part of the test's name, so it must be unique in the table and hold only
    // letters, digits and underscores.
    const char* name;
    const char* code;
    // The expected answer, and also whether a writer has to be reported.
    bool isRedefined;
    // The body of @f. The function is part of every shader here, even where main does not call it,
    // so the default is one that writes nothing.
    const char* callee = "RET";
};

class RedefinedBetweenInsts : public testing::TestWithParam<Way> {};

// The copy is looked up as the first MOV and the reader as the first ADD, so a row must put no
// other MOV before its copy and no other ADD before its reader.
TEST_P(RedefinedBetweenInsts, FollowsAllWays) {
    const Way& way = GetParam();
    DefUseGraphs graphs(kVariables + mainOf(way.code) + "function @f(void)() {\n" + way.callee +
                        "\n}\n");
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    NUR_Inst* copy = graphs.inst(NUR_OP_MOV);
    NUR_Inst* writer = nullptr;
    EXPECT_EQ(tzcDU_IsRedefinedBetweenInsts(graphs.mm(), &graphs.du, copy, graphs.inst(NUR_OP_ADD),
                                            copy->src[0], &writer),
              way.isRedefined);
    // The writer starts as null and must stay null when the answer is no, so a result without a
    // reason, or a reason without a result, fails here.
    EXPECT_EQ(writer != nullptr, way.isRedefined);
}

INSTANTIATE_TEST_SUITE_P(
    Ways, RedefinedBetweenInsts,
    testing::Values(
        Way{"NextInstruction", "MOV x, y\nADD z, x, x\nMOV y, u", false},
        Way{"WriteBetween", "MOV x, y\nMOV y, u\nADD z, x, x", true},
        Way{"OtherChannel", "MOV x.x, y.x\nMOV y.y, u\nADD z.x, x, x", false},
        Way{"WriteBehind", "MOV x, y\nNOP\nADD z, x, x\nMOV y, u", false},
        Way{"CopyWritesItsSource", "MOV y, y.yxzw\nADD z, y, y", true},
        Way{"ReaderWrites", "MOV x, y\nNOP\nADD y, x, x", true},
        Way{"OneBranch", "MOV x, y\nJMPC.gt skip, k, 0\nMOV y, u\nLABEL skip:\nADD z, x, x", true},
        Way{"OffTheWay", "MOV x, y\nJMPC.gt away, k, 0\nADD z, x, x\nRET\nLABEL away:\nMOV y, u",
            false},
        // The reader sees the write when it comes round again.
        Way{"OneBranchOfLoopBehindReader",
            "MOV x, y\nLABEL loop:\nADD z, x, x\nJMPC.gt other, k, 0\nMOV y, u\nJMP end\n"
            "LABEL other:\nMOV z, u\nLABEL end:\nJMPC.gt loop, k, 1",
            true},
        // The copy is made anew before that.
        Way{"CopyInSameLoop",
            "LABEL loop:\nMOV x, y\nJMPC.gt skip, k, 0\nNOP\nLABEL skip:\nADD z, x, x\n"
            "MOV y, u\nJMPC.gt loop, k, 1",
            false},
        Way{"CopyAndReaderInOneBlockOfLoop",
            "LABEL loop:\nMOV x, y\nNOP\nADD z, x, x\nJMPC.gt skip, k, 0\nMOV y, u\nLABEL skip:\n"
            "JMPC.gt loop, k, 1",
            false},
        Way{"LoopThatTheCopyDoesNotReach",
            "JMPC.gt loop, k, 0\nMOV x, y\nRET\nLABEL loop:\nJMPC.gt loop, k, 1\nADD z, x, x",
            false},
        Way{"AnyElement", "MOV x, vec4 temp(22)\nSTARR vec4 temp(20), k, u\nADD z, x, x", true},
        Way{"OtherElement", "MOV x, vec4 temp(22)\nSTARR vec4 temp(20), 1, u\nADD z, x, x", false},
        Way{"CalleeWrites", "MOV x, y\nCALL @f\nADD z, x, x", true, "MOV y, u\nRET"},
        Way{"CalleeWritesOther", "MOV x, y\nCALL @f\nADD z, x, x", false, "MOV z, u\nRET"}),
    [](const auto& info) { return std::string(info.param.name); });

// The same question where the copy, x = y, is in one function and its reader in another.
TEST(RedefinedBetweenFunctions, FollowsCallsAndReturns) {
    // Three different opcodes let the test find the parts wherever a row puts them: MOV is the
    // copy, SUB the reader and ADD the writer.
    const std::string copy = "MOV x, y\n", read = "SUB z, x, x\n", write = "ADD y, u, u\n";
    // The row with the loop expects true, although each round makes the copy anew before f reads
    // it. Across functions the answer is thus more cautious than in CopyInSameLoop, which has the
    // same shape inside one function.
    const struct {
        std::string main, f, g;
        bool isRedefined;
    } rows[] = {
        {write + copy + "CALL @f\nCALL @g", read, write, false},
        {write + copy + "CALL @f", read + write, "", false},
        {copy + "CALL @f", write + read, "", true},
        {copy + write + "CALL @f", read, "", true},
        {copy + "CALL @g\nCALL @f", read, write, true},
        {"LABEL again:\n" + copy + "CALL @f\nJMPC.gt again, k, 0", read + write, "", true},
        {"CALL @f\n" + read, copy, "", false},
        {"CALL @f\n" + read + write, copy, "", false},
        {"CALL @f\n" + read, copy + write, "", true},
        {"CALL @f\nCALL @g\n" + read, copy, write, true},
    };
    for (const auto& [main, f, g, isRedefined] : rows) {
        SCOPED_TRACE(main + "\nf: " + f + "g: " + g);
        // The closing RET of main, @f and @g is added here, so the rows leave it out. An empty
        // string still gives a function that can be called.
        DefUseGraphs graphs(kVariables + mainOf(main + "\nRET") + "function @f(void)() {\n" + f +
                            "RET\n}\nfunction @g(void)() {\n" + g + "RET\n}\n");
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        // Copy and reader are in main or in f in each row, never in g, so two lookups are enough.
        const auto find = [&](uint32_t opcode) {
            NUR_Inst* inMain = graphs.inst(opcode);
            return inMain ? inMain : graphs.inst(opcode, 0, "f");
        };
        NUR_Inst* writer = nullptr;
        EXPECT_EQ(
            tzcDU_IsRedefinedBetweenInsts(graphs.mm(), &graphs.du, find(NUR_OP_MOV),
                                          find(NUR_OP_SUB), find(NUR_OP_MOV)->src[0], &writer),
            isRedefined);
        // The ADD is the only instruction in a row that writes y, so its opcode identifies the
        // writer in whichever function it stands.
        if (isRedefined) {
            ASSERT_TRUE(writer);
            EXPECT_EQ(writer->opcode, NUR_OP_ADD);
        }
    }
}

class DefUseQuery : public testing::Test {
  protected:
    // A failed assertion here keeps the test body from running, so the cases may use du without a
    // check.
    void SetUp() override {
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        du = &graphs.du;
    }
    // Counts the MOVs from 0 in the order of the code, as numbered beside the shader below.
    NUR_Inst* mov(int n) const { return graphs.inst(NUR_OP_MOV, n); }

    // The ADD writes all of y and mov(1) then replaces y.x, so mov(2) gets x from mov(1) and the
    // other channels from the ADD. The jump puts mov(2) into a block of its own that can be
    // skipped.
    DefUseGraphs graphs{kVariables + mainOf("MOV x, u\n"  // 0
                                            "ADD y, x, x.yyyy\n"
                                            "MOV y.x, x\n"  // 1
                                            "JMPC.gt end, k, 0\n"
                                            "MOV z, y\n"  // 2
                                            "LABEL end:\n"
                                            "MOV o, u\n"  // 3
                                            "RET")};
    TZC_DU_INFO* du = nullptr;
};

TEST_F(DefUseQuery, DefinitionsOfUsage) {
    NUR_Inst* add = graphs.inst(NUR_OP_ADD);
    NUR_Inst* found = nullptr;
    EXPECT_TRUE(tzcDU_GetUniqueDefOfUsage(du, add, add->src[0], 0, &found));
    EXPECT_EQ(found, mov(0));
    EXPECT_FALSE(tzcDU_GetUniqueDefOfUsage(du, mov(0), mov(0)->src[0], 0, &found)) << "an input";
    EXPECT_FALSE(tzcDU_GetUniqueDefOfUsage(du, mov(2), mov(2)->src[0], 0, &found)) << "two writers";
    // When the answer is no, found names the other writer: the ADD was asked about, so it is
    // mov(1).
    EXPECT_FALSE(tzcDU_IsUniqueDefOfUsage(du, mov(2), mov(2)->src[0], 0, add, &found));
    EXPECT_EQ(found, mov(1));

    NUR_Inst* reader = nullptr;
    EXPECT_FALSE(tzcDU_IsDefUniqueForAllUsages(du, add, &found, &reader));
    EXPECT_EQ(found, mov(1));
    EXPECT_EQ(reader, mov(2));
    EXPECT_TRUE(tzcDU_IsDefUniqueForAllUsages(du, mov(0), nullptr, nullptr));
    EXPECT_TRUE(tzcDU_IsDefUniqueForAllUsages(du, mov(3), nullptr, nullptr)) << "an output";

    // This asks whether the definitions that reach a usage serve no other reader. Two writers are
    // fine for mov(2), but the ADD shares mov(0) with mov(1).
    EXPECT_TRUE(tzcDU_AreAllReachingDefsUnique(du, mov(2), mov(2)->src[0], 0, nullptr, nullptr));
    EXPECT_FALSE(tzcDU_AreAllReachingDefsUnique(du, mov(0), mov(0)->src[0], 0, nullptr, nullptr))
        << "an input";
    EXPECT_FALSE(tzcDU_AreAllReachingDefsUnique(du, add, add->src[0], 0, nullptr, &found));
    EXPECT_EQ(found, mov(1));
}

TEST_F(DefUseQuery, UsagesOfDefinition) {
    NUR_Inst* add = graphs.inst(NUR_OP_ADD);
    NUR_Inst* found = nullptr;
    NUR_Operand* operand = nullptr;
    EXPECT_FALSE(tzcDU_IsUniqueUsageOfDef(du, mov(0), add, nullptr, 0, &found, nullptr, nullptr));
    EXPECT_EQ(found, mov(1));
    EXPECT_TRUE(
        tzcDU_IsUniqueUsageOfDef(du, add, mov(2), mov(2)->src[0], 0, nullptr, nullptr, nullptr));
    EXPECT_TRUE(tzcDU_IsUniqueUsageOfDef(du, mov(2), add, nullptr, 0, nullptr, nullptr, nullptr))
        << "nobody reads z";
    // A definition that nobody reads gives true, but an instruction without a definition gives
    // false.
    EXPECT_FALSE(tzcDU_IsUniqueUsageOfDef(du, graphs.inst(NUR_OP_RET), add, nullptr, 0, nullptr,
                                          nullptr, nullptr));

    EXPECT_TRUE(tzcDU_GetUniqueUsageOfDef(du, add, 1, &found, &operand, nullptr));
    EXPECT_EQ(found, mov(2));
    EXPECT_EQ(operand, mov(2)->src[0]);
    // Here there must be exactly one reader to hand out: mov(0) has several and mov(2) has none,
    // so both fail.
    EXPECT_FALSE(tzcDU_GetUniqueUsageOfDef(du, mov(0), 0, nullptr, nullptr, nullptr));
    EXPECT_FALSE(tzcDU_GetUniqueUsageOfDef(du, mov(2), 0, nullptr, nullptr, nullptr));
    EXPECT_FALSE(tzcDU_GetUniqueUsageOfDef(du, mov(3), 0, nullptr, nullptr, nullptr))
        << "the end of the shader reads o";
}

TEST_F(DefUseQuery, Walks) {
    // Walks the readers of channel y (the 1) of a variable, as written by the given instruction.
    const auto readersOf = [&](NUR_Inst* inst, const char* variable, uint32_t sameBlock) {
        std::vector<const NUR_Inst*> readers;
        TZC_DU_USAGE_ITERATOR it;
        tzcDUUsageIterator_Init(&it, du, inst, graphs.reg(variable), 1, sameBlock);
        for (auto* usage = tzcDUUsageIterator_First(&it); usage;
             usage = tzcDUUsageIterator_Next(&it)) {
            readers.push_back(usage->inst);
        }
        return readers;
    };
    NUR_Inst* add = graphs.inst(NUR_OP_ADD);
    EXPECT_THAT(readersOf(add, "y", 0), testing::ElementsAre(mov(2)));
    EXPECT_THAT(readersOf(add, "y", 1), testing::IsEmpty());
    // The ADD appears once per operand. The MOV to y.x is missing, since it reads only x.x.
    EXPECT_THAT(readersOf(mov(0), "x", 1), testing::ElementsAre(add, add));
    EXPECT_THAT(readersOf(mov(3), "o", 0), testing::ElementsAre(OUTPUT_USAGE_INST));
    // The reader at the end of the shader is no real instruction and belongs to no block.
    EXPECT_THAT(readersOf(mov(3), "o", 1), testing::IsEmpty());
    EXPECT_THAT(readersOf(mov(3), "x", 0), testing::IsEmpty()) << "no such definition";

    TZC_DU_DEF_ITERATOR defs;
    tzcDUDefIterator_Init(&defs, du, mov(2), mov(2)->src[0], 0, 1);
    EXPECT_EQ(tzcDUDefIterator_First(&defs), nullptr) << "both writers are in another block";

    TZC_DU_DEF_CURSOR cursor;
    tzcDUDefCursor_Init(&cursor, du, mov(1), graphs.reg("y"), 0, 0, 1);
    EXPECT_TRUE(tzcDUDefCursor_Next(&cursor));
    EXPECT_EQ(cursor.inst, add);
    EXPECT_FALSE(tzcDUDefCursor_Next(&cursor));
    // A cursor that has run out at the old end can still be turned round.
    cursor.toOlder = 0;
    EXPECT_TRUE(tzcDUDefCursor_Next(&cursor));
    EXPECT_EQ(cursor.inst, mov(1));

    TZC_DU_WEB* web = nullptr;
    EXPECT_EQ(tzcDU_GetDef(du, add, graphs.reg("y"), 2, &web)->inst, add);
    // Four channels from the ADD and one from mov(1), joined because mov(2) reads them together.
    EXPECT_EQ(web->defCount, 5u) << "all of y";
    EXPECT_EQ(tzcDU_GetUsage(du, add, add->src[1], 1, nullptr), nullptr) << "no index";
}

TEST_F(DefUseQuery, WhatAnInstructionWrites) {
    uint32_t channels, half, first, count, flags, isRange;
    const auto ask = [&](NUR_Inst* inst) {
        return tzcDU_GetInstDefRegRange(graphs.shader.get(), inst, &channels, &half, &first, &count,
                                        &flags, &isRange);
    };
    ASSERT_TRUE(ask(mov(1)));
    EXPECT_EQ(std::tuple(channels, half, first, count, flags, isRange),
              std::tuple(NUR_ENABLE_X, kBothHalves, graphs.reg("y"), 1, 0, 0));
    ASSERT_TRUE(ask(mov(3)));
    EXPECT_EQ(std::tuple(channels, first, flags),
              std::tuple(NUR_ENABLE_XYZW, graphs.reg("o"), uint32_t{TZC_DEF_OUTPUT}));
    EXPECT_FALSE(ask(graphs.inst(NUR_OP_RET)));
    EXPECT_TRUE(tzcDU_GetInstDefRegRange(graphs.shader.get(), mov(0), nullptr, nullptr, &first,
                                         nullptr, nullptr, nullptr));
    EXPECT_EQ(first, graphs.reg("x"));

    // the newest of the channel
    const uint32_t y = graphs.reg("y");
    // Definitions of a channel are chained from the newest: for y.x that is mov(1), for y.y still
    // the ADD.
    EXPECT_EQ(defAt(du, tzcDU_GetRegChannelFirstDefIdx(du, y, 0))->inst, mov(1));
    EXPECT_EQ(defAt(du, tzcDU_GetRegChannelFirstDefIdx(du, y, 1))->inst, graphs.inst(NUR_OP_ADD));
    EXPECT_EQ(tzcDU_GetRegChannelFirstDefIdx(du, graphs.reg("k"), 1), NUR_NONE);
}

TEST_F(DefUseQuery, AllPathsReach) {
    NUR_Inst* end = graphs.inst(NUR_OP_LABEL);
    EXPECT_TRUE(tzcDU_AllPathsReach(du, end, mov(0)));
    // The jump can pass mov(2) by, so not all paths lead through it; the next line fails because
    // the label comes after mov(0).
    EXPECT_FALSE(tzcDU_AllPathsReach(du, mov(2), mov(0)));
    EXPECT_FALSE(tzcDU_AllPathsReach(du, mov(0), end));
}

}  // namespace
