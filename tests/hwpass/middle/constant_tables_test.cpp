/*
 * Checks the pass that replaces an array of registers by a table of constants if it gets nothing
 * but constants and is read by an index. The first tests compare short pieces of code before and
 * after the pass. The later ones follow the table into constant registers or memory, which depends
 * on the chip, the options and the size of the array. An array that fails a condition must stay as
 * it was.
 */
#include "bed/chip_with.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "hwpass/passes.h"
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_TABLES);

// The registers of an array, as lowering leaves them.
constexpr char kArray[] = "vec4[4] global c ==> temp(40);";

// Writing the same constants twice is harmless, but a second value for temp(41), 3.0 after 2.0,
// rules a table out. So do an input, a uniform, a saturated or conditional move, an indexed store
// and a move of another type. The last case with `c` has no indexed read, so nothing calls for a
// table.
TEST(ConstantTables, AnArrayThatGetsOnlyConstantsIsAUniform) {
    const std::string fill =
        "MOV vec4 temp(40), 1.0; MOV vec4 temp(41), 2.0; MOV vec4 temp(42), 4.0; "
        "MOV vec4 temp(43), 8.0; ";
    // The mask keeps k.x from 0 to 3, within the four elements. Direct reads need no index:
    // temp(41) is element 41 - 40 = 1 of the table.
    const std::string read = "AND_BITWISE k.x, i.x, 3; LDARR o, c, k.x";
    const std::string table = "AND_BITWISE k.x, i.x, 3; LDARR o, #sh2_const_0, k.x";
    std::vector<Rewrite> rewrites = {
        {fill + read, table},
        // As a function leaves it that is inlined twice.
        {fill + fill + read, table},
        {"MOV vec4 temp(42).xy, 2.0; MOV vec4 temp(42).zw, 3.0; " + read, table},
        {fill + read + "; ADD p, vec4 temp(41), vec4 temp(42)",
         table + "; MOV r0, #sh2_const_0[1]; MOV r1, #sh2_const_0[2]; ADD p, r0, r1"},
        // What is no table
        {fill + "MOV vec4 temp(41), 3.0; " + read},
        {fill + "MOV vec4 temp(41), a; " + read},
        {fill + "MOV vec4 temp(41), u; " + read},
        {fill + "MOV vec4 temp(41).sat, 2.0; " + read},
        {fill + "CMOV.lt vec4 temp(41), a, b, 2.0; " + read},
        {fill + "AND_BITWISE k.y, i.y, 3; STARR c, k.y, 2.0; " + read},
        {fill + "MOV ivec4 temp(41), 2; " + read},
        {fill + "MOV o, vec4 temp(41)"},
    };
    for (Rewrite& rewrite : rewrites) rewrite.more = kArray;
    // Added after the loop, which would overwrite its own declaration with kArray. An array of
    // outputs has to stay one, even if it gets only constants.
    rewrites.push_back({"MOV outs[1], 1.0; AND_BITWISE k.x, i.x, 1; LDARR o, outs, k.x",
                        Rewrite::kUnchanged, "vec4[2] out layout(location=5) outs;"});
    expectRewrites(Trial{{kPass}}, rewrites, 5);
}

// Writes the numbers 100, 101 and so on to the registers from `first` on.
std::string fillWithNumbers(uint32_t count, uint32_t first = 40) {
    // The code ends in a separator, so more can follow directly. A count of 4 writes 100 to 103 to
    // temp(40) to temp(43).
    std::string code;
    for (uint32_t i = 0; i < count; ++i)
        code +=
            "MOV int temp(" + std::to_string(first + i) + "), " + std::to_string(100 + i) + "; ";
    return code;
}

// An index may lead anywhere, and the block of constants lies among the memory of others.
TEST(ConstantTables, NoIndexLeavesTheTableInMemory) {
    // The last of 20 elements is 19, hence MIN with 19u, although the mask already keeps the index
    // below 16. A read that starts at temp(42) adds its offset of 2 before the limit, so that 15
    // becomes 17. The limit must also come before MOVA, whose result is what LDARR uses.
    const std::string fill = fillWithNumbers(20), array = "int[20] global c ==> temp(40);";
    expectRewrites(
        {.passes = {kPass}, .features = {TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER}},
        {{fill + "AND_BITWISE k.x, i.x, 15; MOVA l.x, k.x; LDARR oi.x, int temp(40), l.x",
          "AND_BITWISE k.x, i.x, 15; MIN r0.x, k.x, 19u; MOVA l.x, r0.x; "
          "LDARR oi.x, #sh2_const_0.x, l.x",
          array},
         {fill + "AND_BITWISE k.x, i.x, 15; LDARR oi.x, int temp(42), k.x",
          "AND_BITWISE k.x, i.x, 15; ADD r0.x, k.x, 2; MIN r1.x, r0.x, 19u; "
          "LDARR oi.x, #sh2_const_0.x, r1.x",
          array},
         {fill + "AND_BITWISE k.y, i.x, 15; LDARR oi.x, int temp(40), k.y",
          "AND_BITWISE k.y, i.x, 15; MIN r0.x, k.y, 19u; LDARR oi.x, #sh2_const_0.x, r0.x", array},
         // Few registers are read faster than memory.
         {fillWithNumbers(16) + "AND_BITWISE k.x, i.x, 15; LDARR oi.x, c, k.x", Rewrite::kUnchanged,
          "int[16] global c ==> temp(40);"}},
        5);
}

// A float is not kept inside, also where another table has put the same numbers into memory.
TEST(ConstantTables, AFloatChoosesFromRegisters) {
    // Both arrays hold the numbers 100 to 119. The read by k.x goes to memory, while the one by
    // the float s.x must still name d.
    const ShaderPtr shader =
        smallShader(fillWithNumbers(20, 40) + fillWithNumbers(20, 70) +
                        "AND_BITWISE k.x, i.x, 15; CONVERT s.x, k.x; "
                        "LDARR oi.x, int temp(40), k.x; LDARR oi.y, int temp(70), s.x",
                    "int[20] global c ==> temp(40);\nint[20] global d ==> temp(70);", 5);
    EXPECT_EQ(judge(shader.get(),
                    {.passes = {kPass}, .features = {TZC_HW_UNIFORM_BLOCKS, TZC_HW_B0_REGISTER}}),
              "");
    EXPECT_THAT(codeOf(shader.get()),
                testing::EndsWith("LDARR oi.x, #sh2_const_0.x, r0.x; LDARR oi.y, d.x, s.x"));
}

TEST(ConstantTables, AreWhereTheChipHasRoom) {
    enum {
        kNowhere,
        kInRegisters,
        kInMemory
    };
    // The chip comes by value, so the count changes in a copy.
    const auto withRegisters = [](TZC_HW_CONFIG chip, uint32_t count) {
        std::ranges::fill(chip.caps.stageConstRegCount, count);
        return chip;
    };
    const FeatureSetting hasBlocks = TZC_HW_UNIFORM_BLOCKS, isSlow = TZC_HW_B0_REGISTER;
    const struct {
        TZC_HW_CONFIG chip;
        int place;
        const char* options = "";
    } cases[] = {
        {useChip(), kInRegisters},
        {useChip("no-immediates"), kInRegisters},
        {withRegisters(useChip(), 80), kNowhere},
        {withRegisters(useChip(), 20), kNowhere},
        {withRegisters(chipWith({hasBlocks}), 80), kInMemory},
        {withRegisters(chipWith({hasBlocks}), 80), kNowhere, "-DUBO:off"},
        {chipWith({isSlow}), kNowhere},
        {chipWith({hasBlocks, isSlow}), kInMemory},
    };
    // The numbers come with semicolons between them, while the listing below has one instruction
    // on each line.
    std::string code = fillWithNumbers(60);
    std::ranges::replace(code, ';', '\n');
    // The ids run from 0 to 15, so the index is at most 45. The read starts at temp(41), element
    // 1, and thus reaches element 46 of 60, which holds 146.
    const std::string text = R"(VK:compute
        level 4
        group_size 16 1 1
        struct Data { int[16] words; }
        struct Data buffer layout(std430 set=0 binding=0) data;
        uvec2 storage block_addr layout(set=0 binding=0) data_BaseAddr;
        uvec3 in gl_LocalInvocationID;
        uint global at;
        int[60] global c ==> temp(40);
        function @main(void)() {
        )" + code + R"(
        MUL     at, gl_LocalInvocationID.x, 3u
        LDARR   int temp(20), int temp(41), at
        MUL     at, gl_LocalInvocationID.x, 4u
        STORE   int temp(30), data_BaseAddr.x, at, int temp(20)
        RET
        })";
    for (const auto& [chip, place, options] : cases) {
        const ShaderPtr source = readShader(text);
        const CompiledStage compiled(source.get(), {.chip = chip, .options = options});
        ASSERT_EQ(compiled.complaint, "");
        EXPECT_EQ(compiled.difference(source.get()), "");
        const NUR_Symbol* table = findSymbol(compiled.shader, "#sh4_const_0");
        // The symbol may be absent, so that is asked before its flags.
        const int found = !table                                     ? kNowhere
                          : table->flags & NUR_UNIFLAG_MOVED_TO_CUBO ? kInMemory
                                                                     : kInRegisters;
        EXPECT_EQ(found, place) << &chip - &cases[0].chip;
    }
}

// Nothing in the code gives a variable its values any more, by which a debugger would find it.
TEST(ConstantTables, StayVariablesForADebugger) {
    // The option object must outlast the call below. Four constants and a masked index would
    // otherwise look like a table.
    const OptionWord debugs(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    expectRewrites(Trial{{kPass}},
                   {{fillWithNumbers(4) + "AND_BITWISE k.x, i.x, 3; LDARR oi.x, c, k.x",
                     Rewrite::kUnchanged, "int[4] global c ==> temp(40);"}},
                   5);
}

}  // namespace
