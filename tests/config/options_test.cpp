/* How the environment, link requests and the chip decide levels and modes, and the option gates. */
#include "tzc/options.h"

#include <gtest/gtest.h>

#include <deque>

#include "config/gates.h"
#include "config/hw_limits.h"
#include "config/option_parser.h"
#include "tzc/legacy/shader.h"

namespace {

// Points into the one record that the tested functions read, so a test can set a word through it
// and ask a gate right after. Valid once start has run.
uint32_t* words;

/* As if the process had started with this KD_OPTION. What the record points to lives as long as the
 * process, so copies of it do too. */
void start(const char* text) {
    // Overwriting the record would lose its pointers to lists and names. The copies keep hold of
    // them.
    static auto& earlier = *new std::deque<ztOPTIMIZER_OPTION>;
    // Asking first has the real environment read now. Done later, that reading could overwrite
    // what is set here.
    words = ztGetOptimizerOption();
    // Relies on the words standing at the very start of the record.
    auto* record = reinterpret_cast<ztOPTIMIZER_OPTION*>(words);
    earlier.push_back(*record);
    *record = kDefaultOptions;
    // Parses into the live record and not into a copy, because the functions under test take no
    // record of their own.
    parseOptions(*record, text);
}

constexpr uint32_t kLegacy = ztLINK_LEGACY_CODEGEN, kNur = ztLINK_NUR_CODEGEN;

// The links are requests in the order in which they are made, and the last one decides together
// with the environment.
struct LevelCase {
    const char* environment;
    std::vector<uint32_t> links;
    // Indexed by the hardware flag, so {1, 2} reads as level 1 without it and level 2 with it.
    uint32_t level[2]; /* without and with the hardware flag */
    uint32_t dual16[2];
};

TEST(Options, LevelPrecedence) {
    // Legacy wins over Nur when one request has both. A request with neither flag undoes an
    // earlier legacy one. From the environment, 0 and 2 hold against such a request, but 1 does
    // not: {1, 1} becomes {1, 2}. A Nur request gives 1 even where the environment says 0. A given
    // DUAL16 mode holds for both hardware flags.
    const LevelCase cases[] = {
        {nullptr, {}, {1, 2}, {1, 2}},
        {nullptr, {0}, {1, 2}, {1, 2}},
        {nullptr, {kLegacy}, {0, 0}, {1, 1}},
        {nullptr, {kLegacy | kNur}, {0, 0}, {1, 1}},
        {nullptr, {kLegacy, kNur}, {1, 1}, {1, 1}},
        {nullptr, {kLegacy, 0}, {1, 2}, {1, 2}},
        {"-NURCG:0", {}, {0, 0}, {1, 1}},
        {"-NURCG:0", {0}, {0, 0}, {1, 1}},
        {"-NURCG:0", {kNur}, {1, 1}, {1, 1}},
        {"-NURCG:1", {}, {1, 1}, {1, 1}},
        {"-NURCG:1", {0}, {1, 2}, {1, 2}},
        {"-NURCG:2", {0}, {2, 2}, {2, 2}},
        {"-DUAL16:3", {}, {1, 2}, {3, 3}},
        {"-DUAL16:0", {}, {1, 2}, {0, 0}},
    };
    for (const LevelCase& row : cases) {
        start(row.environment);
        for (const uint32_t link : row.links) ztSetOptimizerOption(link);
        // Both questions go to the same record, so asking for a level must not change what the
        // next call sees.
        for (const uint32_t hwFlag : {0, 1}) {
            SCOPED_TRACE(testing::Message()
                         << (row.environment ? row.environment : "(not set)") << ", "
                         << row.links.size() << " links, hardware flag " << hwFlag);
            EXPECT_EQ(row.level[hwFlag], ztGetNURCGLevel(hwFlag));
            EXPECT_EQ(row.level[hwFlag] == 2, ztUseFullNewLinker(hwFlag));
            EXPECT_EQ(row.dual16[hwFlag], ztGetDual16Mode(hwFlag));
        }
    }
}

TEST(Options, OptimizerFlagsOfALink) {
    // Bit 0x80 of a link adds 0x40 to the flags, which turns 0x7fc09abf into 0x7fc09aff. With
    // -SPLITMAD the flag 0x400 is there even for a link that asks for nothing.
    const struct {
        const char* environment;
        uint32_t link, flags;
    } cases[] = {
        {nullptr, 0, 0},
        {nullptr, 0x4, 0x7fc09abf},
        {nullptr, 0x84, 0x7fc09aff},
        {nullptr, 0x40011000, 0x206000},
        {"-SPLITMAD", 0, 0x400},
    };
    for (const auto& row : cases) {
        start(row.environment);
        ztSetOptimizerOption(row.link);
        EXPECT_EQ(row.flags, words[ztOPTION_OPTIMIZER_FLAGS]) << std::hex << row.link;
    }
}

TEST(Options, Features) {
    // The features start at 7. Of these, 1 stays, 2 and 4 are cleared and 0x100 is added, which
    // makes 0x101. A feature that is set and then reset ends up cleared.
    start(nullptr);
    ztOPT_SetFeature(ztFEATURE_PARTIAL_IMAGE_READ | ztFEATURE_EXTRA_RA_STEP);
    ztOPT_ResetFeature(ztFEATURE_OWN_TEMPS_FOR_COPIES | ztFEATURE_EXTRA_RA_STEP);
    EXPECT_EQ(0x101u, words[ztOPTION_FEATURES]);
}

TEST(Gates, Windows) {
    // The ends belong to the window, so 3 and 7 pass in 3 to 7. Negative ends turn it round: -3
    // and -7 keep out 3 to 7 and let 2 and 8 in. Id 0 passes both kinds, and 0, 0 is no limit. An
    // id of 0x80000000 has to count as a large number, not as a negative one, and INT32_MIN has no
    // positive counterpart in 32 bits.
    const struct {
        uint32_t id;
        int32_t lower, upper;
        uint32_t passes;
    } cases[] = {
        {5, 0, 0, 1},
        {0, 3, 7, 1},
        {0, -3, -7, 1},
        {2, 3, 7, 0},
        {3, 3, 7, 1},
        {7, 3, 7, 1},
        {8, 3, 7, 0},
        {2, -3, -7, 1},
        {3, -3, -7, 0},
        {7, -3, -7, 0},
        {8, -3, -7, 1},
        {0x80000000, 3, INT32_MAX, 0},
        {7, INT32_MIN, INT32_MIN, 1},
    };
    for (const auto& row : cases)
        EXPECT_EQ(row.passes, ztOPT_IsShaderIdInRange(row.id, row.lower, row.upper))
            << row.id << " in " << row.lower << ", " << row.upper;
}

/* Every gate opens with its own switch, inside its own window, and for no other reason. */
TEST(Gates, SwitchAndWindow) {
    using Gate = uint32_t(const ztSHADER*);
    // A switchWord of 0 marks a gate that has no switch in this table, and just its window is
    // tried. windowWord is the lower end, with the upper end in the word after it.
    const struct {
        Gate* gate;
        uint32_t switchWord, windowWord;
    } cases[] = {
        {ztSHADER_DumpSource, 1, 15},
        {ztSHADER_DumpOptimizer, 2, 15},
        {ztSHADER_DumpOptimizerVerbose, 3, 15},
        {ztSHADER_DumpCodeGen, 4, 15},
        {ztSHADER_DumpCodeGenVerbose, 5, 15},
        {ztSHADER_DumpFinalIR, 6, 15},
        {ztSHADER_DoPatch, 86, 87},
        {ztOPT_doVaryingPackingForShader, 0, 20},
        {[](const ztSHADER* shader) { return ztOPT_doDual16ForShaderId(shader ? shader->id : 0); },
         0, 57},
    };
    ztSHADER inside{}, outside{};
    inside.id = 5;
    outside.id = 9;
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message()
                     << "switch " << row.switchWord << ", window " << row.windowWord);
        // Fresh defaults for each row, so the switch and window of the row before cannot open or
        // close this gate.
        start(nullptr);
        words[row.windowWord] = 3;
        words[row.windowWord + 1] = 7;
        if (row.switchWord) {
            // Tried with the shader inside the window, so that nothing but the switch can keep the
            // gate closed.
            words[row.switchWord] = 0;
            EXPECT_EQ(0u, row.gate(&inside));
            words[row.switchWord] = 1;
        }
        EXPECT_EQ(1u, row.gate(&inside));
        EXPECT_EQ(0u, row.gate(&outside));
        // Without a shader there is no id to hold against the window, and the switch alone
        // decides.
        EXPECT_EQ(1u, row.gate(nullptr));
    }
}

TEST(Gates, NurPath) {
    // A vertex shader goes by -NURCG and its window, and flag 0x1000 does not matter to it. A CL
    // shader needs the hardware flag and goes by -CLNURCG, whatever -NURCG says; with 0x1000 it
    // also needs -OCLINT64INVIR:1. T-0,7 is an inverted window although its lower end is 0: id 5
    // is kept out and id 8 passes.
    const struct {
        const char* environment;
        uint32_t type, flags, id, hwFlag, goes;
    } cases[] = {
        {nullptr, ztSHADER_TYPE_VERTEX, 0, 5, 1, 1},
        {nullptr, ztSHADER_TYPE_VERTEX, 0, 5, 0, 1},
        {"-NURCG:0", ztSHADER_TYPE_VERTEX, 0, 5, 1, 0},
        {"-NURCG:2:T3,7", ztSHADER_TYPE_VERTEX, 0, 8, 1, 0},
        {"-CLNURCG:0", ztSHADER_TYPE_VERTEX, 0x1000, 5, 1, 1},
        {nullptr, ztSHADER_TYPE_CL, 0, 5, 1, 1},
        {nullptr, ztSHADER_TYPE_CL, 0, 5, 0, 0},
        {"-CLNURCG:0", ztSHADER_TYPE_CL, 0, 5, 1, 0},
        {"-CLNURCG:1:T-3,7", ztSHADER_TYPE_CL, 0, 5, 1, 0},
        {"-CLNURCG:1:T-0,7", ztSHADER_TYPE_CL, 0, 5, 1, 0},
        {"-CLNURCG:1:T-0,7", ztSHADER_TYPE_CL, 0, 8, 1, 1},
        {"-NURCG:0", ztSHADER_TYPE_CL, 0, 5, 1, 1},
        {nullptr, ztSHADER_TYPE_CL, 0x1000, 5, 1, 0},
        {"-OCLINT64INVIR:1", ztSHADER_TYPE_CL, 0x1000, 5, 1, 1},
        {"-OCLINT64INVIR:1 -CLNURCG:0", ztSHADER_TYPE_CL, 0x1000, 5, 1, 0},
    };
    for (const auto& row : cases) {
        start(row.environment);
        // The chip's record is shared and start does not reset it, so the flag is written for rows
        // with 0 as well.
        ztHW_SetFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER, row.hwFlag);
        ztSHADER shader{};
        shader.id = row.id;
        shader.type = row.type;
        shader.flags = row.flags;
        EXPECT_EQ(row.goes, ztSHADER_GoNURPass(&shader))
            << (row.environment ? row.environment : "(not set)") << ", type " << row.type
            << ", hardware flag " << row.hwFlag;
    }
}

TEST(Gates, LoadBalance) {
    // With L-1 the numbers are percentages: 15 at 50 and 80 gives 7 and 12, rounded down. A
    // maximum below the minimum is raised to it, so 100 at 50 and 10 gives 50 and 50, and a result
    // too large for 32 bits becomes INT32_MAX. With L5 the numbers are taken as they stand, for
    // shader 5 alone.
    const struct {
        const char* environment;
        uint32_t id;
        int32_t min, max;
        uint32_t changes;
        int32_t newMin, newMax;
    } cases[] = {
        {nullptr, 0, 100, 100, 0, 100, 100},
        {"-PACKVARYING:L-1,50,10", 5, 100, 100, 1, 50, 50},
        {"-PACKVARYING:L-1,50,80", 0, 15, 15, 1, 7, 12},
        {"-PACKVARYING:L-1,2000000000,1", 5, 2000000000, 1, 1, INT32_MAX, INT32_MAX},
        {"-PACKVARYING:L5,50,10", 5, 100, 100, 1, 50, 10},
        {"-PACKVARYING:L5,50,10", 6, 100, 100, 0, 100, 100},
    };
    for (const auto& row : cases) {
        start(row.environment);
        ztSHADER shader{};
        shader.id = row.id;
        // Copies, because the call writes its results through the pointers.
        int32_t min = row.min, max = row.max;
        SCOPED_TRACE(row.environment ? row.environment : "(not set)");
        EXPECT_EQ(row.changes, ztOPT_getLoadBalanceForShader(&shader, &min, &max));
        EXPECT_EQ(row.newMin, min);
        EXPECT_EQ(row.newMax, max);
    }
}

TEST(HwLimits, TempRegisters) {
    // The steps build on one another in this record: each new setting is added to those before it
    // and has to win over them. The file size of 256 decides in the end, with a quarter of it, 64.
    TZC_HW_CONFIG hw{};
    EXPECT_EQ(113u, tzcGetHwMaxTempRegCount(&hw));
    hw.caps.features[0] = 0xE0;
    EXPECT_EQ(109u, tzcGetHwMaxTempRegCount(&hw));
    hw.caps.features[2] = 0x400;
    EXPECT_EQ(121u, tzcGetHwMaxTempRegCount(&hw));
    hw.caps.tempRegFileSize = 256;
    EXPECT_EQ(64u, tzcGetHwMaxTempRegCount(&hw));
}

}  // namespace
