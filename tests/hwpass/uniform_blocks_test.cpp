/*
 * Tests the pass that moves uniforms out of constant registers into a block in memory and turns
 * their reads into loads. Moved takes a shader text to the machine level, runs the pass on that
 * one stage, and difference() compiles the result to machine code and compares it with the
 * unchanged source. Most tests pair this comparison with a look at the symbols or instructions,
 * because a pass that moved nothing would also compute the right values. A few run the pass a
 * second time on the same shader. The kernel tests go through the ordinary compiler instead,
 * without Moved.
 */
#include <random>

#include "bed/nur/random/shader.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "hwpass/fixture.h"
#include "hwpass/uniform_blocks/blocks.h"
#include "support/dumper.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The defaults describe a chip that can have uniform blocks and a pass left to its own choice; a
// test names what it wants different.
struct Blocks {
    std::string options = "";
    uint32_t flags = 0;
    TZC_HW_CONFIG chip = chipWith({TZC_HW_UNIFORM_BLOCKS});
};

// One stage as the linker takes it: to the machine level, into blocks, and on to machine code.
struct Moved : Subject {
    // The text is read a second time into `source`, because the passes rewrite the shader that
    // Subject holds, and difference() needs one that they have not touched.
    Moved(const std::string& text, const Blocks& setup)
        : Subject(text, setup.chip, setup.flags, setup.options), source(readShader(text)) {
        complaint = compiler.compileTo(NUR_LEVEL_MACHINE);
        if (complaint.empty()) move();
    }
    // Public so that a test can change the options or a symbol and run the pass again on the same
    // shader. Each call replaces `complaint`, so a test that cares about the first run has to look
    // before the second.
    void move() {
        complaint = compiler.run(
            {"blocks", makeBlocks, TZC_CLAUBO_GetPassProp, [](TZC_PASS_WORKER*) { return 1u; }});
    }
    // Returns an empty string if all is well. A complaint of an earlier step comes first, since a
    // shader left half done is not worth comparing. The dump is added to whatever goes wrong after
    // that, so a failure shows the instructions the pass has made.
    std::string difference() const {
        if (!complaint.empty()) return complaint;
        // The chip and flags must be those of the pass: the loads it made are finished for the
        // same chip, and with robust access they are to be checked too.
        CompileSetup setup = {.chip = compiler.chip, .flags = compiler.request.compileFlags};
        // Such a shader computes with less precision than its source, so the results may differ a
        // little. Otherwise the default tolerance holds.
        if (shader->dual16Mode) setup.tolerance = {0.05f, 4e-3f};
        const CompiledStage compiled(shader.get(), setup);
        const std::string text =
            compiled.complaint.empty() ? compiled.difference(source.get()) : compiled.complaint;
        return text.empty() ? "" : text + dump();
    }
    // Needs a name that the shader declares, as the symbol is used without a test for null.
    bool hasMoved(const char* name) const { return symbol(name)->flags & kMovedToBlock; }

    ShaderPtr source;
    std::string complaint;

  private:
    // Does the linker's part for a program of one stage. The table must be set up, then built, and
    // only then can the block be made from it. The slots of the other stages stay null.
    static TZC_ERR makeBlocks(TZC_PASS_WORKER* worker) {
        NUR_Shader* shaders[TZC_PEP_STAGE_COUNT] = {};
        shaders[NUR_ShaderKind_GetStageIndex(shaderOf(worker)->kind)] = shaderOf(worker);
        TZC_GLOBAL_UNIFORM_TABLE table;
        TZC_TRY(tzcUF_InitGlobalUniformTable(&table, shaders, worker->dumper, worker->mm,
                                             worker->compileParam->compileFlags));
        TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
        // Reported before the block is made and whatever isChanged says, so that later passes do
        // not rely on an old flow graph.
        report(worker, TZC_PASS_SPOILS_CFG);
        bool isChanged;
        return tzcUF_CreateDefaultUBO(&table, hwConfigOf(worker), nullptr,
                                      optionsOf<TZC_DUBO_OPTIONS>(worker), &isChanged);
    }
};

// Several tests check that with this setting the uniforms they read have moved. It still moves
// nothing on a chip without uniform blocks, as TheHeuristicsChoose shows.
const std::string kAllMove = "-DUBO:heuristics:1";

// `u` and `w` have the same shape, so a read from the wrong one gives a plausible vector but the
// wrong value. `m` is two matrices of three columns, which the code names as six vectors: m[4] is
// the second column of the second matrix. `table` brings its own values.
const std::string kHead = R"(ES30:fragment
    level 4
    vec4 in hp layout(location=0) a;
    int in flat hp layout(location=1) n;
    vec4 out hp layout(location=0) r;
    vec3 uniform hp three;
    vec4[6] uniform hp u;
    vec4[6] uniform hp w;
    mat3[2] uniform hp m;
    float[4] uniform hp table = {float(0.5), float(0.1), float(7.0), float(-3.0)};
    sampler2D uniform tex;
    int global hp i;
    float global hp f;
    vec4 global hp t;)";

// Reads each uniform in several forms: whole, swizzled, negated, by an integer or float index,
// from a fixed element onward, and as an operand of a texture read. After its first use i grows to
// 1 or 2, so `u[3], i` reads u[4] or u[5], the last elements there are.
TEST(UniformBlocks, EveryKindOfReadGetsItsOwnValue) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        ADD r, u[1], u[2].neg.wzyx
        LDARR t, u, i
        MAD r, t, a, r
        LDARR t, w, i
        ADD r, r, t
        ADD i, i, 1
        LDARR t, u, i
        ADD r, r, t.neg
        LDARR t, u[3], i
        MUL r, r, t
        LDARR t.xyz, vec3 m[2], i
        MAD r.xyz, t, three, r
        ADD r.xyz, r, vec3 m[4]
        LDARR t.x, table, i
        MAD r, t.x, 0.123, r
        CONVERT f, i
        LDARR t, w[1], f
        ADD r, r, t
        TEXLD t, tex, a.xy, [lod, three.y]
        ADD r, r, t
        ADD r, r, vec4(0.0, 0.25, 0.5, 1.0))");
    for (const char* opt : {":opt:0", ":opt:1", ":opt:2"}) {
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}}) {
            // The loads read their offsets from registers, not from a constant that has moved.
            const Moved numbersInRegisters(
                text, {kAllMove + opt, flags, chipWith({TZC_HW_UNIFORM_BLOCKS}, "no-immediates")});
            EXPECT_EQ(numbersInRegisters.difference(), "") << opt << flags;
            const Moved moved(text, {kAllMove + opt, flags});
            EXPECT_EQ(moved.difference(), "") << opt << flags;
            // Without this the comparison above could succeed with uniforms that stayed in
            // registers.
            for (const char* name : {"three", "u", "w", "m", "table"})
                EXPECT_TRUE(moved.hasMoved(name));
            // Indexes go into the offset of a load now, so nothing may fill an address register
            // any more.
            EXPECT_THAT(moved.insts(NUR_OP_MOVA), testing::IsEmpty());
            // `u` follows the 12 bytes of `three` directly; the block does not round a vec4 up to
            // a multiple of 16.
            EXPECT_EQ(moved.symbol("u")->uniform->offset, 12);
        }
    }
}

// Five reads with one index or none. At level 0 each gets its own load, and the three indexed ones
// their own address. At level 1 the second `u` by i and the second u[0] reuse earlier loads, which
// leaves 3, and `u` and `w` share one address computation, as they differ by a constant.
TEST(UniformBlocks, ReadsShareLoadsAndAddresses) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        LDARR r, u, i
        LDARR t, w, i
        MAD r, r, t, u[0]
        LDARR t, u, i
        MAD r, r, t, u[0])");
    // Two other passes are switched off, so that the counts show what the pass under test shares
    // by itself.
    const std::string asWritten = " -LCSE:off -PH:off";
    for (const auto& [opt, loads, mads] : {std::tuple{":opt:0", 5u, 3u}, {":opt:1", 3u, 1u}}) {
        const Moved moved(text, {kAllMove + opt + asWritten});
        EXPECT_EQ(moved.difference(), "");
        EXPECT_EQ(moved.insts(NUR_OP_LOAD).size(), loads) << moved.dump();
        // The 2 are the MADs in the text; the rest compute addresses.
        EXPECT_EQ(moved.insts(NUR_OP_MAD).size(), 2 + mads) << moved.dump();
    }
}

// Shared addresses must be told apart by channel and by the value a register has at the time. With
// n = 1 the first shader reads u[1] and then u[2] through two channels of `k`; the second reads
// u[1] and, after the XOR, u[0] through the same register. Sharing by register alone would read
// the first element twice.
TEST(UniformBlocks, IndexesInOneRegisterAreNotOne) {
    const std::string kCases[] = {
        withMain(kHead + "ivec2 global hp k;", R"(
            AND_BITWISE k.x, n, 1
            SUB k.y, 3, k.xx
            LDARR r, u, k.x
            LDARR t, u, k.y
            MAD r, t, a, r)"),
        // nor are two that one register has in turn
        withMain("ES30:vertex\nlevel 8\nint in n;\nvec4 out r;\nvec4[4] uniform u;", R"(
            AND_BITWISE int temp(20), n, 1
            LDARR vec4 temp(21), u, int temp(20)
            XOR_BITWISE int temp(20), int temp(20), 1
            LDARR vec4 temp(22), u, int temp(20)
            MAD r, vec4 temp(21), 0.25, vec4 temp(22))"),
    };
    for (const std::string& text : kCases)
        EXPECT_EQ(Moved(text, {kAllMove + ":opt:1"}).difference(), "");
}

// Each uniform is read through a float index, and `w` by the same f twice and once more after f
// has grown. With i = 1 that is w[1], w[1] and then w[2], so an address kept from before the ADD
// must not serve the last read.
TEST(UniformBlocks, FloatsScaledInTheLoadHaveAnAddressForEachOffset) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        CONVERT f, i
        LDARR r, w, f
        LDARR t, u, f
        MAD r, r, 0.5, t
        LDARR t, w[2], f
        MAD r, r, 0.5, t
        LDARR t, w, f
        MAD r, r, 0.5, t.wzyx
        ADD f, f, 1.0
        LDARR t, u[1], f
        MAD r, r, 0.5, t
        LDARR t, w, f
        MAD r, r, 0.5, t
        LDARR t.x, table, f
        MAD r, r, 0.5, t.x)");
    for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}}) {
        const Moved moved(text, {kAllMove + ":opt:2", flags,
                                 chipWith({TZC_HW_UNIFORM_BLOCKS, TZC_HW_EXTENDED_INSTS})});
        EXPECT_EQ(moved.difference(), "");
    }
}

// The indexes are constants here, as an int, a float and a literal. Elements 2, 3 and 1 lie 32, 48
// and 16 bytes into `u`, which a load can take as a plain number.
TEST(UniformBlocks, TheNumberOfAnElementBecomesPartOfTheOffset) {
    const std::string text =
        withMain("ES30:vertex\nlevel 8\nvec4 in a;\nvec4 out r;\nvec4[4] uniform u;", R"(
        MOVA int temp(21), 2
        LDARR r, u, int temp(21)
        MOVA float temp(22), 3.0
        LDARR vec4 temp(23), u, float temp(22)
        MAD r, r, a, vec4 temp(23)
        LDARR vec4 temp(23), u, 1
        ADD r, r, vec4 temp(23))");
    for (const char* opt : {":opt:0", ":opt:1"}) {
        const Moved moved(text, {kAllMove + opt});
        EXPECT_EQ(moved.difference(), "");
        // The one MAD left is the one in the text; a second would be an address computed at run
        // time.
        EXPECT_THAT(moved.insts(NUR_OP_MAD), testing::SizeIs(1)) << moved.dump();
    }
}

// A constant subtracted from an index may end up in the offset, which then points in front of the
// element named. With n = 3 the second read has 3 - 2 = 1 and takes u[2]; counted from u[1] at
// byte 16, that is 16 - 32 + 48 = 32. The first index always comes out as 0, so the very first
// element is read.
TEST(UniformBlocks, AnElementInFrontOfTheOneThatAnIndexNamesIsRead) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        MAX i, i, 1
        SUB i, i, 1
        LDARR r, u, i
        AND_BITWISE i, n, 3
        MAX i, i, 2
        ADD i, i, -2
        LDARR t, u[1], i
        ADD r, r, t)");
    for (const char* opt : {":opt:0", ":opt:1", ":opt:2"})
        EXPECT_EQ(Moved(text, {kAllMove + opt}).difference(), "");
}

// The operands of atomics and of a store come from uniforms, so each needs a load in front, and
// the exchange needs both channels of `pair` in order. The two invocations hit the same words with
// the same values, so the final memory does not depend on which of them goes first.
TEST(UniformBlocks, AtomicsKeepWhatWasWrittenForThem) {
    const std::string text = withMain(R"(VK:compute
        level 4
        group_size 2 1 1
        struct Data { uint[8] words; }
        struct Data buffer layout(std430 set=0 binding=0) data;
        uvec2 storage block_addr data_BaseAddr;
        uvec3 in gl_LocalInvocationID;
        uint uniform step;
        uvec2 uniform pair;
        uint[4] uniform places;
        uint global at;
        uint global before;)",
                                      R"(
        LDARR   at, places, gl_LocalInvocationID.x
        ATOMADD before, data_BaseAddr.x, 8u, step
        ATOMCMPXCHG before, data_BaseAddr.x, 16u, pair
        ATOMMAX before, data_BaseAddr.x, 20u, pair.y
        STORE   at, data_BaseAddr.x, 24u, step)");
    for (const char* opt : {":opt:0", ":opt:1"})
        EXPECT_EQ(Moved(text, {kAllMove + opt}).difference(), "");
}

// The pass may run on a shader where some uniforms already live in the block. Loads made by the
// first run have their offsets written into them, so the second run may add uniforms but not shift
// `u`.
TEST(UniformBlocks, WhatHasMovedEarlierKeepsItsPlace) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        LDARR r, u, i
        LDARR f, table, i
        MAD r, r, f, w[2]
        LDARR t, w, i
        MAD r.xyz, r, three, t)");
    // Three different first choices; for a similar shader TheHeuristicsChoose expects them to move
    // `u` and `table`, `table` alone, and the three uniforms without `table`.
    for (const char* first : {"0xc", "0x11", "0x21"}) {
        Moved moved(text, {std::string("-DUBO:heuristics:") + first});
        const int32_t before = moved.symbol("u")->uniform->offset;
        // The option text was read when `moved` was built, so the second run gets its setting
        // directly.
        moved.compiler.options.dubo.heuristics = 1;
        moved.move();
        EXPECT_EQ(moved.difference(), "") << first;
        for (const char* name : {"three", "u", "w"}) EXPECT_TRUE(moved.hasMoved(name)) << first;
        // An offset below 0 means that `u` had no place after the first run, and there is nothing
        // to keep.
        if (moved.hasMoved("u") && before >= 0) {
            EXPECT_EQ(moved.symbol("u")->uniform->offset, before) << first;
        }
    }
}

// The label puts the read into another basic block than the MOVA that sets its index, so the pass
// has to find the index across the border.
TEST(UniformBlocks, AnIndexMayBeSetInAnotherBlock) {
    const std::string text =
        withMain("ES30:vertex\nlevel 8\nint in n;\nvec4 out r;\nvec4[4] uniform u;", R"(
        AND_BITWISE int temp(20), n, 3
        MOVA int temp(21), int temp(20)
        LABEL next:
        LDARR r, u, int temp(21))");
    Moved moved(text, {"-DUBO:heuristics:0"});
    // Comes between the two runs: the first, with heuristics 0, has to leave the MOVA standing, or
    // there would be no element to take here, and the second is to find its target already marked
    // as an address register.
    moved.insts(NUR_OP_MOVA)[0]->dest->symbol->storageClass = NUR_STORAGE_ADDR_REG;
    moved.compiler.options.dubo.heuristics = 1;
    moved.move();
    EXPECT_EQ(moved.difference(), "");
    // The MOVA has become a MOV into an ordinary register, which the MAD after the label uses for
    // the address.
    EXPECT_EQ(moved.opcodes(), "AND_BITWISE MOV LABEL MAD LOAD MOV");

    // By a float, and twice
    Moved more(withMain("ES30:vertex\nlevel 8\nint in n;\nvec4 out r;\nvec4[4] uniform u;", R"(
        AND_BITWISE int temp(20), n, 3
        I2F float temp(24), int temp(20)
        MOVA float temp(21).x, float temp(24)
        LABEL next:
        LDARR r, u, float temp(21)
        LABEL last:
        LDARR vec4 temp(23), u, float temp(21)
        MAD r, r, 0.5, vec4 temp(23))"),
               {"-DUBO:heuristics:0"});
    // This MOVA serves reads in two blocks behind it, and both must still get its value once it
    // has been rewritten.
    more.insts(NUR_OP_MOVA)[0]->dest->symbol->storageClass = NUR_STORAGE_ADDR_REG;
    more.compiler.options.dubo.heuristics = 1;
    more.move();
    EXPECT_EQ(more.difference(), "");
}

// The index stands in the operand itself, without an LDARR, and one MAD has two such operands.
// With n = (1, 0) it reads u[1] and w[0], and the ADD reads u[0], whose swizzle has to be applied
// to the loaded value.
TEST(UniformBlocks, AnOperandMayNameItsIndexItself) {
    const std::string text = withMain(
        "ES30:vertex\nlevel 8\nivec2 in n;\nvec4 in a;\nvec4 out r;\nvec4[4] uniform u;\nvec4[4] "
        "uniform w;",
        R"(
        AND_BITWISE ivec2 temp(20), n, 1
        MAD r, a, u[temp(20).x], w[temp(20).y]
        ADD r, r, u[temp(20).y].wzyx)");
    for (const char* opt : {":opt:0", ":opt:1"})
        EXPECT_EQ(Moved(text, {kAllMove + opt}).difference(), "");
}

// Tells which uniforms move under each setting, chip and client. `m` is left out, as the code does
// not read it. The results are compared as well, also where nothing moves.
TEST(UniformBlocks, TheHeuristicsChoose) {
    const std::string text = withMain(kHead, R"(
        AND_BITWISE i, n, 1
        LDARR r, u, i
        LDARR f, table, i
        MAD r, r, f, w[2])");
    const struct {
        Blocks setup;
        const char* moved;
        // Takes the place of the first four characters of the text, which must therefore be a
        // client name of that length, here ES30.
        const char* client = "ES30";
    } cases[] = {
        {{""}, ""},
        {{kAllMove, 0, chipWith({})}, ""},
        {{kAllMove + ":bs:0:as:9999999"}, ""},
        {{kAllMove}, "", "ES11"},
        {{kAllMove}, "", "VG"},
        {{"-DUBO:heuristics:0x11"}, "table "},
        {{"-DUBO:heuristics:0x21"}, "three u w "},
        {{"-DUBO:heuristics:0x31"}, ""},
        {{"-DUBO:heuristics:0xc"}, "u table "},
        {{"", 0, chipWith({TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER})}, "u table "},
        {{"-DUBO:const_reg_reservation:305"}, "three u w "},
        // Robust access has set registers aside for the addresses of the blocks.
        {{"-DUBO:const_reg_reservation:293", TZC_COMPILE_ROBUST_ACCESS}, "three "},
    };
    for (const auto& [setup, expected, client] : cases) {
        const Moved moved(client + text.substr(4), setup);
        std::string names;
        // The order and the space after each name have to match the strings in the table above.
        for (const char* name : {"three", "u", "w", "table"}) {
            if (moved.hasMoved(name)) names += name + std::string(" ");
        }
        EXPECT_EQ(names, expected) << setup.options << client;
        EXPECT_EQ(moved.difference(), "") << setup.options << client;
    }
}

// Lists of whole registers end exactly at the limit often, where the blocks' addresses count.
TEST(UniformBlocks, MoreUniformsThanRegistersFitAfterwards) {
    // The options stay empty, so uniforms move here because the registers run out, not because a
    // setting says so. Each array is read at its last element, so that none is unused and a wrong
    // size shows up.
    for (uint32_t seed : seeds(20)) {
        std::mt19937 random(seed);
        const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
        std::string uniforms, code = "MOV r, a\n";
        // Counts one register for each element, also for a vec2. Five arrays of 3 make 1 + 15 = 16
        // and just fit; a sixth makes 19, and then u0 must move.
        uint32_t regCount = 1;  // the address of the spill memory
        for (uint32_t k = 0, count = 4 + below(12); k < count; ++k) {
            const std::string name = "u" + std::to_string(k);
            const uint32_t length = 1 + below(4);
            // Odd seeds have whole registers only. They never call below(2) here, so their
            // sequence of random numbers differs from that of even seeds.
            const bool isWhole = seed % 2 || below(2);
            uniforms += (isWhole ? "vec4[" : "vec2[") + std::to_string(length) + "] uniform " +
                        name + ";\n";
            code += "MAD r, r, 0.5, " + name + "[" + std::to_string(length - 1) + "].xyxy\n";
            regCount += length;
        }
        Blocks setup = {.flags = seed % 4 == 3 ? uint32_t{TZC_COMPILE_ROBUST_ACCESS} : 0};
        // Both limits are lowered, the total and that of the vertex stage, so that neither leaves
        // more room than the other.
        setup.chip.caps.constRegCount = setup.chip.caps.stageConstRegCount[TZC_PEP_STAGE_VERTEX] =
            16;
        const std::string text =
            withMain("ES30:vertex\nlevel 4\nvec4 in a;\nvec4 out r;\n" + uniforms, code);
        const Moved moved(text, setup);
        EXPECT_EQ(moved.difference(), "") << seed;
        // With robust access the blocks' addresses take registers too, so regCount no longer tells
        // exactly when u0 has to move.
        if (setup.flags) continue;
        EXPECT_EQ(moved.hasMoved("u0"), regCount > 16) << seed;
        // The ordinary compiler has to cope with the same shortage without the separate step.
        EXPECT_EQ(compilesRight(moved.source.get(), {.chip = setup.chip}), "") << seed;
    }
}

// Six seeds in a row go through every pairing of the three levels with and without robust access.
TEST(UniformBlocks, RandomShadersRunFromMemory) {
    for (uint32_t seed : seeds(12)) {
        const Blocks setup = {kAllMove + ":opt:" + std::to_string(seed % 3),
                              seed % 2 ? uint32_t{TZC_COMPILE_ROBUST_ACCESS} : 0};
        EXPECT_EQ(Moved(randomShaderText(seed, {.level = 4}), setup).difference(), "") << seed;
    }
}

// The loads come after the decision for two threads, and make wide what was narrow.
TEST(UniformBlocks, ADual16ShaderRunsFromMemory) {
    const std::string head = R"(ES30:fragment
        level 4
        vec4 in mp layout(location=0) a;
        int in flat hp layout(location=1) n;
        vec4 out mp layout(location=0) r;
        vec4 uniform mp tint;
        int uniform mp count;
        vec4[4] uniform mp palette;
        sampler2D uniform lp tex;
        vec4 global mp t;
        int global mp i;)";
    // Uniforms appear in a jump, in a loop condition, in both roles of a CSELECT, as texture
    // coordinates and in conversions, so that wide loaded values meet narrow ones in many kinds of
    // instruction.
    const char* cases[] = {
        "MOV r, a\nJMPC.lt end, a.x, tint.y\nMAD r, a, tint, 0.3\nLABEL end:",
        "MOV r, 0.0\nMOV i, 0\nLABEL again:\nADD r, r, a\nADD i, i, 1\nJMPC.lt again, i, count",
        "AND_BITWISE i, n, 3\nLDARR t, palette, i\nMUL r, t, a",
        "CONVERT i, a.x\nAND_BITWISE i, i, 3\nLDARR t, palette, i\nADD r, t, tint.neg",
        "CSELECT.gz i, a.x, count, 3\nCONVERT r, i",
        "CSELECT.gz r, count, tint, a",
        "TEXLD t, tex, tint.xy, [lod, tint.z]\nADD r, t, a",
        "CONVERT t, count\nADD r, t, a",
    };
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, 3);
    for (const char* code : cases) {
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}}) {
            Blocks setup = {kAllMove, flags, useChip("dual16")};
            // Added by hand, as the pass needs this feature to move anything.
            setChipFeature(setup.chip, TZC_HW_UNIFORM_BLOCKS, true);
            const Moved moved(withMain(head, code), setup);
            // These two checks keep the comparison meaningful: it would also succeed if the shader
            // had fallen back to single mode or had no loads.
            EXPECT_TRUE(moved.shader->dual16Mode) << code;
            EXPECT_THAT(moved.insts(NUR_OP_LOAD), testing::Not(testing::IsEmpty())) << code;
            EXPECT_EQ(moved.difference(), "") << code << flags;
        }
    }
}

// Goes through the whole compiler without Moved or any DUBO option, so the table has to get into
// memory by the compiler's own decision. The index is masked with 3 and stays within the four
// numbers.
TEST(UniformBlocks, AKernelGetsItsOwn) {
    const std::string text = withMain(R"(CL:compute
        level 4
        group_size 1 1 1
        struct Data { uint[4] words; }
        struct Data buffer layout(std430) data;
        uvec2 storage block_addr data_BaseAddr;
        uint[4] uniform primes = {uint(2u), uint(3u), uint(5u), uint(7u)};
        uint global i;)",
                                      R"(
        LOAD i, data_BaseAddr.x, 0u
        AND_BITWISE i, i, 3u
        LDARR i, primes, i
        STORE i, data_BaseAddr.x, 4u, i)");
    const ShaderPtr source = readShader(text);
    const CompiledStage compiled(source.get(),
                                 {.chip = chipWith({TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER})});
    ASSERT_EQ(compiled.complaint, "");
    EXPECT_EQ(compiled.difference(source.get()), "");
    // A kernel marks its uniform with another flag than the one hasMoved() looks at.
    EXPECT_TRUE(findSymbol(compiled.shader, "primes")->flags & NUR_UNIFLAG_MOVED_TO_CUBO);
}

// Constants hold halves as floats, and some vectors of small integers have gaps behind them.
TEST(UniformBlocks, AKernelsTableMayHaveNumbersOfAnySize) {
    // The first chip is the default one, the second has uniform blocks, so each row is tried with
    // two ways of holding the table.
    const TZC_HW_CONFIG chips[] = {useChip(),
                                   chipWith({TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER})};
    const std::string fractions = "1.5, 2.0, -3.5, 0.25", whole = "5, 7, 100, 3";
    const struct {
        // `channels` limits the CONVERT to those the type has. `value` is set to 0 before, so the
        // store of a whole vec4 has defined numbers in the others, such as y, z and w for `half`.
        std::string type, first, second, channels;
    } rows[] = {
        {"vec4", fractions, "-2.5, 0.5, 1.0, 96.0", ""},
        {"hvec4", fractions, "-2.5, 0.5, 1.0, 96.0", ""},
        {"half", "1.5", "-2.5", ".x"},
        {"ivec4", whole, "-1, 64, 9, 2", ""},
        {"svec4", whole, "-1, 64, 9, 2", ""},
        {"usvec3", "5, 7, 100", "1, 64, 9", ".xyz"},
        {"cvec2", "-5, 7", "1, -64", ".xy"},
        {"ucvec4", whole, "1, 64, 9, 2", ""},
    };
    for (const auto& [type, first, second, channels] : rows) {
        const std::string one = type + "(" + first + "), ", other = type + "(" + second + ")";
        // The elements alternate, and four invocations read one each and store it at 0, 16, 32 and
        // 48. A wrong distance between elements would give the second invocation parts of its
        // neighbours.
        const std::string text = withMain("CL:compute\nlevel 4\ngroup_size 4 1 1\n" + type +
                                              "[4] uniform table = {" + one + other + ", " + one +
                                              other + "};\n" + type + R"( global found;
            struct Data { vec4[4] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            uvec2 storage block_addr layout(set=0 binding=0) data_BaseAddr;
            uvec3 in gl_LocalInvocationID;
            uint global i;
            uint global at;
            vec4 global value;)",
                                          R"(
            MOV     value, 0.0
            MOV     i, gl_LocalInvocationID.x
            LDARR   found, table, i
            CONVERT value)" + channels + R"(, found
            MUL     at, i, 16u
            STORE   vec4 temp(90), data_BaseAddr.x, at, value)");
        for (const TZC_HW_CONFIG& chip : chips)
            EXPECT_EQ(compilesRight(text, {.chip = chip}), "") << type;
    }
}

// Compares parts of the printed lines, so a change to a message of the pass has to be repeated
// here.
TEST(UniformBlocks, TracesTellEachStep) {
    const std::string text =
        withMain(kHead, "LDARR t, u, n\nLDARR r, w, n\nMAD r, t, r, w[1]\nMUL r, r, w[1]");
    const auto traceOf = [&](const std::string& options) {
        // Capturing must begin before Moved is built, as its constructor runs the pass, and is
        // ended before the text is returned.
        testing::internal::CaptureStdout();
        const Moved moved(text, {kAllMove + options + ":trace:0x1fff"});
        return testing::internal::GetCapturedStdout();
    };
    const std::string trace = traceOf("");
    // 276 is the sum of 12 bytes for `three`, 96 each for `u` and `w` and 72 for `m`; the 16 bytes
    // of `table` are not in it.
    for (const char* line :
         {"Default UBO starts for program", "global uniform item(id:1):", "DUBO byte size: 276",
          "All Default UBO Addresses:", "after identicals found out:", "stride 16",
          "use the mad:", "propagate as:", "CreateAUBO Output"}) {
        EXPECT_THAT(trace, testing::HasSubstr(line));
    }
    // Level 0 reports its own steps, one instruction at a time, instead of the search for equal
    // addresses.
    const std::string plain = traceOf(":opt:0");
    for (const char* line : {"To be transformed instruction:", "MAD instruction:",
                             "LOAD instruction:", "CreateDefaultUBO Output"}) {
        EXPECT_THAT(plain, testing::HasSubstr(line));
    }
}

// A kernel is compiled by itself, with no program that could move them.
TEST(UniformBlocks, AKernelHasInMemoryWhatItsRegistersDoNotHold) {
    // The table is 700 registers long. Four invocations read elements 0, 200, 400 and 600, so the
    // reads are spread over most of it, and a part that was lost or misplaced would show.
    const std::string text = R"(CL:compute
    level 4
    group_size 4 1 1
    struct Data { vec4[4] words; }
    struct Data buffer layout(std430 set=0 binding=0) data;
    uvec2 storage block_addr layout(set=0 binding=0) data_BaseAddr;
    vec4[700] uniform table;
    uvec3 in gl_LocalInvocationID;
    uint global at;
    vec4 global value;
    function @main(void)() {
        MUL     at, gl_LocalInvocationID.x, 200u
        ADD     value, table[at.x], 1.0
        MUL     at, gl_LocalInvocationID.x, 16u
        STORE   vec4 temp(90), data_BaseAddr.x, at, value
        RET
    })";
    EXPECT_EQ(compilesRight(text, {.chip = chipWith({TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER})}),
              "");
}

}  // namespace
