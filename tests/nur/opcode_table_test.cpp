// Invariants over every row of the opcode table, and the values that other code reads from it.
#include "nur/code/opcode_table.h"

#include <gmock/gmock.h>

#include <set>
#include <string>

#include "nur/code/opcode_classes.h"

using tzc::opcodeInfo;

namespace {

// The info rows and the names are two arrays indexed by the same number. Comparing both with the
// class predicates catches a row that was added, dropped or moved in only one of them.
TEST(OpcodeTable, EveryRowIsConsistent) {
    std::set<std::string> names;
    for (uint32_t op = 0; op < NUR_OP_MAXOPCODE; ++op) {
        const NUR_OpcodeInfo& info = opcodeInfo(op);
        const std::string name = NUR_OpcodeNames[op];
        SCOPED_TRACE(name);
        EXPECT_EQ(info.opcode, op);
        // The insertion reports false when the name is already in the set, so two opcodes cannot
        // share a name.
        EXPECT_TRUE(names.insert(name).second);
        EXPECT_LE(info.sourceCount, 5u);

        const bool hasDest = info.flags & NUR_OPF_HAS_DEST;
        // This holds in one direction only: CALL and JMPC have a destination and define no value,
        // as the rows further down show.
        if (info.definesValue) {
            EXPECT_TRUE(hasDest);
        }
        if (info.flags & NUR_OPF_COMPONENTWISE) {
            EXPECT_TRUE(hasDest);
        }
        if (info.flags & NUR_OPF_SHAREABLE) {
            EXPECT_TRUE(info.definesValue);
        }

        EXPECT_EQ((info.flags & NUR_OPF_VX) != 0, nurOpcodeIsVisionExtension(op));
        EXPECT_EQ(name.starts_with("VX_"), nurOpcodeIsVisionExtension(op));
        const uint32_t modifier = nurOpcodeVxModifierSource(&info);
        const uint32_t wideUniform = nurOpcodeWideUniformSource(&info);
        // Zero is exempt from the bound, so a row without sources passes. Any other answer is an
        // index into the sources and must stay below their count.
        if (modifier != 0) {
            EXPECT_LT(modifier, info.sourceCount);
        }
        if (wideUniform != 0) {
            EXPECT_LT(wideUniform, info.sourceCount);
        }
        EXPECT_LE(nurOpcodePrecisionClass(&info), uint32_t{NUR_PRECCLASS_MEDIUM});
    }
}

TEST(OpcodeTable, ClassesFollowFromNames) {
    for (uint32_t op = 0; op < NUR_OP_MAXOPCODE; ++op) {
        const std::string name = NUR_OpcodeNames[op];
        SCOPED_TRACE(name);
        const bool isAtomic = name.starts_with("ATOM");
        EXPECT_EQ(tzc::isAtomic(op), isAtomic);
        // An atomic operation reads the old value and writes the new one, so it must count on both
        // sides.
        if (isAtomic) {
            EXPECT_TRUE(tzc::readsMemory(op) && tzc::writesMemory(op));
        }
        EXPECT_EQ(nurOpcodeIsTextureSample(op), name.starts_with("TEXLD") || name == "LODQ");
        // LODQ counts as a texture sample by name, but this test asks no memory read of it.
        if (nurOpcodeIsTextureSample(op) && name != "LODQ") {
            EXPECT_TRUE(tzc::readsMemory(op));
        }
        if (tzc::isImageAccess(op)) {
            // The word may stand anywhere in the name, not just at its start. An image access is
            // then either a store or a read, never both.
            const bool isStore = name.find("WRITE") != name.npos || name.find("STORE") != name.npos;
            EXPECT_EQ(tzc::writesMemory(op), isStore);
            EXPECT_EQ(tzc::readsMemory(op), !isStore);
        }
    }
}

TEST(OpcodeTable, RowsThatInstructionsAreMadeFrom) {
    struct Row {
        uint32_t opcode;
        const char* name;
        uint32_t sources;
        bool hasDest;
        bool definesValue;
    };
    // Each element is spelled as a Row so that the braces deduce a list the loop can walk.
    for (const Row& row : {
             Row{NUR_OP_MOV, "MOV", 1, true, true},
             Row{NUR_OP_CALL, "CALL", 0, true, false},
             Row{NUR_OP_JMPC, "JMPC", 2, true, false},
             Row{NUR_OP_KILL, "KILL", 2, false, false},
             Row{NUR_OP_STORE, "STORE", 3, true, true},
             Row{NUR_OP_VX_DP16X1_B, "VX_DP16X1_B", 5, true, true},
             Row{NUR_OP_NONUNIFORM_ELECT, "NONUNIFORM_ELECT", 0, true, true},
         }) {
        SCOPED_TRACE(row.name);
        const NUR_OpcodeInfo* info = NUR_Opcode_GetInfo(row.opcode);
        EXPECT_STREQ(NUR_OpcodeNames[row.opcode], row.name);
        EXPECT_EQ(info->sourceCount, row.sources);
        EXPECT_EQ((info->flags & NUR_OPF_HAS_DEST) != 0, row.hasDest);
        EXPECT_EQ(info->definesValue, row.definesValue);
    }
    // MAXOPCODE is itself a valid index: both arrays have one more row after the last opcode,
    // which the loops above stop short of.
    const NUR_OpcodeInfo* last = NUR_Opcode_GetInfo(NUR_OP_MAXOPCODE);
    EXPECT_STREQ(NUR_OpcodeNames[NUR_OP_MAXOPCODE], "MAXOPCODE");
    // The number is written out, so adding or removing an opcode fails here until it is changed as
    // well.
    EXPECT_EQ(last->opcode, 347u);
    EXPECT_EQ(last->flags, 0u);
}

// The words as their masks name them: callers of the library may read them raw.
TEST(OpcodeTable, WordsHaveFixedBits) {
    const auto word0 = [](uint32_t op) {
        return reinterpret_cast<const uint32_t*>(NUR_Opcode_GetInfo(op))[0];
    };
    EXPECT_EQ(word0(NUR_OP_MOV), 0x7c401u);
    EXPECT_EQ(word0(NUR_OP_I2F), 0x44414u);
    // This row has no flags and its whole first word equals its opcode, which shows that the
    // opcode occupies the lowest bits of that word.
    EXPECT_EQ(word0(NUR_OP_MAXOPCODE), 347u);
    EXPECT_EQ(opcodeInfo(NUR_OP_MOV).flags, 0x22021u);
    EXPECT_EQ(opcodeInfo(NUR_OP_VX_SELECTADD).flags, 0x1306029u);
}

}  // namespace
