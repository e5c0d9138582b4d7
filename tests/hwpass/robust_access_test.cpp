// Judged by the machine code: the machine fails a run that touches memory outside its blocks.
#include "bed/nur/random/shader.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "hwpass/fixture.h"

namespace {

// `small` has 4 words and `large` 16; each word is its block's number and its own.
const std::string kHead = R"(VK:fragment
    level 4
    struct Small { uint[4] words; }
    struct Large { uint[16] words; }
    struct Small buffer layout(std430 set=0 binding=0) small;
    struct Large buffer layout(std430 set=0 binding=1) large;
    struct Small[2] buffer layout(std430 set=0 binding=2) pair;
    uvec2 storage block_addr layout(set=0 binding=0) small_BaseAddr;
    uvec2 storage block_addr layout(set=0 binding=1) large_BaseAddr;
    uvec2[2] storage block_addr layout(set=0 binding=2) pair_BaseAddr;
    iimage_2d[2] uniform layout(set=1 binding=0) pictures;
    uint uniform eight;
    uint in flat layout(location=0) at;
    uint in flat layout(location=1) choice;
    uvec2 out layout(location=0) r;
    uint global p;
    uint global q;
    uvec2 global v;
    uint[2] global list;)";

// Fills the blocks so that a loaded word tells where it came from. The word at byte offset o is
// 100 + o / 4 in `small` and 200 + o / 4 in `large`, so offset 12 must give 103 for the one and
// 203 for the other; a mix-up of two addresses shows in the hundreds, a wrong offset in the units.
EvalInput inputWith(uint32_t at, uint32_t choice) {
    EvalInput input;
    input.values = {{"at", {at}}, {"choice", {choice}}, {"eight", {8}}};
    // The counts have to agree with the array sizes in kHead, as the probes sit right at the ends:
    // 16 bytes for `small` and for an element of `pair`, 64 for `large`. No word may be 0, because
    // a result of 0 stands for a read that was refused.
    for (const auto& [name, first, count] : {std::tuple{"small", 100u, 4},
                                             {"large", 200u, 16},
                                             {"pair[0]", 300u, 4},
                                             {"pair[1]", 400u, 4}}) {
        for (int i = 0; i < count; ++i) input.memory[name].push_back(first + i);
    }
    return input;
}

struct Probe {
    // `at` is often a byte offset, but a case may scale it (3 shifted left by 2 is offset 12),
    // count loop rounds with it or use it as a texel position. `choice` steers a branch, a select
    // or an index, or is a factor of 1 that hides which buffer an address belongs to.
    uint32_t at, choice;
    // The bits expected in r.x. Zero also demands that the same run fails when the code is
    // compiled without the checks.
    uint32_t result;
};

// The cases differ in how an address reaches the access, since the bounds belong to a buffer and
// must follow its address through sums, moves, branches, selects, arrays and loops. Where an
// address comes out of a MUL or out of memory its buffer is not known; such paths have probes
// inside the buffer only, so nothing is claimed about their ends.
const struct {
    const char* what;
    // The body of main, which has to leave its answer in r.x. In "computed, and an ordinary number
    // first" the probe {13, 4} reaches byte 13 * 4 + 4 + 4 = 60 of `large`, its last word, 215;
    // {14, 4} reaches 64, one past the end.
    const char* code;
    // An access counts with its whole width: "last byte" loads two words, so 8 is its last good
    // offset, and 12 must give 0 though its first word would fit. The start is a bound too: in
    // "back by such a distance" 16 - 20 lies 4 bytes in front of `large`.
    std::vector<Probe> runs;
} kCases[] = {
    {"direct", "LOAD r.x, small_BaseAddr.x, at", {{12, 0, 103}, {16, 0, 0}, {0u - 4, 0, 0}}},
    {"last byte", "LOAD r, small_BaseAddr.x, at", {{8, 0, 102}, {12, 0, 0}}},
    {"four bytes in one",
     "LOAD uchar_P4 temp(90), small_BaseAddr.x, at\nMOV r.x, uint temp(90)",
     {{12, 0, 103}, {16, 0, 0}}},
    {"scaled offset", "LSHIFT p, at, 2u\nLOAD r.x, small_BaseAddr.x, p", {{3, 0, 103}, {4, 0, 0}}},
    {"tripled offset", "LOAD r.x, small_BaseAddr.x, at.x3", {{4, 0, 103}, {8, 0, 0}}},
    {"computed, and an ordinary number first",
     "MAD p, at, 4u, large_BaseAddr.x\nADD p, choice, p\nLOAD r.x, p, 4u",
     {{13, 4, 215}, {14, 4, 0}}},
    {"the offset first",
     "ADD p, at, small_BaseAddr.x\nLOAD r.x, p, 0u",
     {{12, 0, 103}, {16, 0, 0}}},
    {"the offset first, and the address in a register",
     "MAD q, choice, 4u, small_BaseAddr.x\nADD p, at, q\nLOAD r.x, p, 0u",
     {{8, 1, 103}, {12, 1, 0}}},
    {"a uniform offset first", "ADD p, eight, small_BaseAddr.x\nLOAD r.x, p, 0u", {{0, 0, 102}}},
    {"atomic", "ATOMADD r.x, small_BaseAddr.x, at, 5u", {{12, 0, 103}, {16, 0, 0}}},
    {"atomic that fills a register",
     "ATOMADD v, small_BaseAddr.x, at, 5u\nLOAD r.x, small_BaseAddr.x, at\nADD r.x, r.x, v.y",
     {{12, 0, 108 + 103}, {16, 0, 0}}},
    {"chosen by a branch",
     "MOV p, small_BaseAddr.x\nJMPC.eq go, choice, 0u\nMOV p, large_BaseAddr.x\nLABEL go:\nLOAD "
     "r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, 1, 204}, {64, 1, 0}}},
    {"chosen by CSELECT",
     "CSELECT.nz p, choice, large_BaseAddr.x, small_BaseAddr.x\nLOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, 1, 204}, {64, 1, 0}}},
    {"chosen by CMOV",
     "MOV p, small_BaseAddr.x\nCMOV.gt p, choice, 0u, large_BaseAddr.x\nLOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, 1, 204}, {64, 1, 0}}},
    {"chosen by a comparison with one of them",
     "ADD q, small_BaseAddr.x, 4u\nCSELECT.gt p, q, small_BaseAddr.x, large_BaseAddr.x\n"
     "LOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}}},
    {"chosen by any of two sign bits",
     "MOV v.x, 0u\nMOV v.y, choice.xx\nCSELECT.anymsb p, v, large_BaseAddr.x, small_BaseAddr.x\n"
     "LOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, -1u, 204}, {64, -1u, 0}}},
    {"or none, by CSELECT",
     "CSELECT.nz p, choice, small_BaseAddr.x, 0u\nLOAD r.x, p, at",
     {{12, 1, 103}, {16, 1, 0}, {16, 0, 0}}},
    {"or none, by a branch",
     "MOV p, 0u\nJMPC.eq go, choice, 0u\nMOV p, small_BaseAddr.x\nLABEL go:\nLOAD r.x, p, at",
     {{12, 1, 103}, {16, 1, 0}, {16, 0, 0}}},
    {"of unknown origin, with all channels",
     "MUL p, large_BaseAddr.x, choice\nLOAD r.x, p.xyzz, at",
     {{16, 1, 204}}},
    {"or one from memory",
     "STORE q, small_BaseAddr.x, 0u, large_BaseAddr.x\nMOV p, small_BaseAddr.x\nJMPC.eq go, "
     "choice, 0u\n"
     "MUL q, at, 0u\nLOAD p, small_BaseAddr.x, q\nLABEL go:\nLOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, 1, 204}}},
    {"or one of unknown origin, by CSELECT",
     "MUL q, large_BaseAddr.x, choice\nCSELECT.nz p, choice, q, small_BaseAddr.x\nLOAD r.x, p, at",
     {{12, 0, 103}, {16, 0, 0}, {16, 1, 204}}},
    {"as far into one buffer as into another",
     "ADD p, small_BaseAddr.x, at\nSUB q, p, small_BaseAddr.x\nADD p, q, large_BaseAddr.x\nLOAD "
     "r.x, p, 0u",
     {{16, 0, 204}, {64, 0, 0}}},
    {"the distance between two addresses has no bounds to give",
     "ADD p, small_BaseAddr.x, at\nSUB q, p, small_BaseAddr.x\nMUL p, large_BaseAddr.x, choice\n"
     "LOAD r.x, p, q",
     {{16, 1, 204}}},
    {"nor has one that was found by way of an address",
     "ADD p, small_BaseAddr.x, at\nSUB q, p, small_BaseAddr.x\nSUB p, small_BaseAddr.x, q\n"
     "SUB q, small_BaseAddr.x, p\nMUL p, large_BaseAddr.x, choice\nLOAD r.x, p, q",
     {{16, 1, 204}}},
    {"or such a distance",
     "MOV p, small_BaseAddr.x\nJMPC.eq go, choice, 0u\nADD q, small_BaseAddr.x, at\n"
     "SUB p, q, small_BaseAddr.x\nLABEL go:\nMUL q, large_BaseAddr.x, choice\nLOAD r.x, p, q",
     {{0, 0, 100}, {16, 1, 204}}},
    {"back by such a distance",
     "ADD p, small_BaseAddr.x, at\nSUB q, p, small_BaseAddr.x\nADD p, large_BaseAddr.x, 16u\n"
     "SUB p, p, q\nLOAD r.x, p, 0u",
     {{8, 0, 202}, {20, 0, 0}}},
    {"a number made from another address",
     "AND_BITWISE q, small_BaseAddr.x, choice\nADD p, large_BaseAddr.x, q\nLOAD r.x, p, at",
     {{16, 0, 204}}},
    {"with the size of another",
     "ADD p, large_BaseAddr.x, small_BaseAddr.y\nLOAD r.x, p, at",
     {{0, 0, 204}, {48, 0, 0}}},
    {"and scaled, beside an address of unknown origin",
     "MUL p, large_BaseAddr.x, choice\nAND_BITWISE q, small_BaseAddr.x, choice\n"
     "LOAD v.x, p, q.x3\nLOAD v.y, p, q.ls2\nADD r.x, v.x, v.y",
     {{0, 1, 400}}},
    {"and as the base",
     "AND_BITWISE q, small_BaseAddr.x, choice\nADD p, large_BaseAddr.x, at\nLOAD r.x, q, p",
     {{16, 0, 204}}},
    {"a number that says whether there is an address",
     "COMPARE.ne q, small_BaseAddr.x, choice\nAND_BITWISE q, q, 4u\nADD p, large_BaseAddr.x, q\n"
     "LOAD r.x, p, at",
     {{56, 0, 215}, {60, 0, 0}}},
    {"an input or an address",
     "SUB q, 1u, choice\nMUL q, large_BaseAddr.x, q\nJMPC.eq go, choice, 0u\n"
     "MOV at, small_BaseAddr.x\nLABEL go:\nLOAD r.x, at, q",
     {{0, 1, 100}, {16, 0, 204}}},
    {"two in one register",
     "MOV v.x, small_BaseAddr.x\nMOV v.y, large_BaseAddr.xx\nADD v, v, at.xx\nLOAD p, v.x, 0u\n"
     "LOAD q, v.y, 0u\nADD r.x, p, q",
     {{12, 0, 306}, {16, 0, 204}}},
    {"advanced and swapped in a loop",
     R"(MOV p, small_BaseAddr.x
        MOV q, large_BaseAddr.x
        MOV v, 0u
        LABEL again:
        ADD uint temp(90), p, 8u
        MOV p, q
        MOV q, uint temp(90)
        LOAD uint temp(91), uint temp(90), 0u
        ADD v.x, v.x, uint temp(91)
        ADD v.y, v.yy, 1u
        JMPC.lt again, v.y, at
        MOV r.x, v.x)",
     {{2, 0, 102 + 202}, {4, 0, 102 + 202 + 0 + 204}}},
    {"element of a block array",
     "ADD p, pair_BaseAddr[1].x, at\nLOAD r.x, p, 0u",
     {{12, 0, 403}, {16, 0, 0}}},
    {"indexed block array",
     "LDARR v, pair_BaseAddr, choice\nLOAD r.x, v.x, at",
     {{12, 0, 303}, {12, 1, 403}, {16, 0, 0}, {16, 1, 0}}},
    {"element of an array in registers",
     "MOV list[0], small_BaseAddr.x\nMOV list[1], large_BaseAddr.x\nLDARR p, list, choice\n"
     "LOAD r.x, p, at",
     {{12, 0, 103}, {16, 1, 204}}},
    {"or another address",
     "MOV list[0], small_BaseAddr.x\nMOV list[1], small_BaseAddr.x\nMOV p, large_BaseAddr.x\n"
     "JMPC.eq go, choice, 0u\nLDARR p, list, choice\nLABEL go:\nLOAD r.x, p, at",
     {{16, 0, 204}, {64, 0, 0}, {12, 1, 103}, {16, 1, 0}}},
    {"texel of an image",
     "IMG_WRITE ivec4 temp(90), pictures[1], at.xx, 7\nIMG_ADDR p, pictures[1], at.xx\n"
     "ATOMADD r.x, p, 0u, 5u",
     {{1, 0, 7}, {64, 0, 0}}},
    {"texel of one image or another",
     "IMG_WRITE ivec4 temp(90), pictures[choice], at.xx, choice\nIMG_ADDR v.y, pictures[choice], "
     "at.xx\nATOMADD r.x, v.y, 0u, 5u",
     {{1, 1, 1}, {64, 0, 0}, {64, 1, 0}}},
    {"a constant first", "ADD p, 8u, small_BaseAddr.x\nLOAD r.x, p, at", {{4, 0, 103}, {8, 0, 0}}},
    {"length", "MOV r.x, large_BaseAddr.y", {{0, 0, 64}}},
};

// Compiles each case without the checks first, to prove that the probes with result 0 really leave
// their block, and then with them under six setups, where the same probes must end without an
// error and with the exact value.
TEST(RobustAccess, ReadsZeroOutsideTheBuffer) {
    for (const auto& [what, code, runs] : kCases) {
        const ShaderPtr source = readShader(withMain(kHead, code));
        // Without the checks the same access is one outside.
        const CompiledStage plain(source.get());
        ASSERT_EQ(plain.complaint, "") << what;
        for (const Probe& run : runs) {
            // A result other than 0 can still hide an access outside, so nothing is asked of the
            // plain code there. The loop with at = 4 adds 102, 202, 0 and 204: its third load is
            // at byte 16 of `small`.
            if (run.result) continue;
            EXPECT_NE(plain.run(inputWith(run.at, run.choice)).error, "") << what;
        }
        // The expected values are the same for all six, so a case must not depend on the chip, on
        // the optimizations or on the number of registers.
        const std::pair<const char*, const char*> setups[] = {
            {"reference", ""},     {"reference", "-O:0"}, {"reference", "-RA:regs:7"},
            {"no-immediates", ""}, {"reference+43", ""},  {"no-immediates+43", ""}};
        for (const auto& [name, options] : setups) {
            const TZC_HW_CONFIG chip = useChip(name);
            const CompiledStage robust(
                source.get(),
                {.chip = chip, .flags = TZC_COMPILE_ROBUST_ACCESS, .options = options});
            ASSERT_EQ(robust.complaint, "") << what;
            for (const Probe& run : runs) {
                // Built anew for each probe, so that the words start from 100 and 200 again after
                // a case with an atomic or a store.
                const EvalInput input = inputWith(run.at, run.choice);
                const EvalResult result = robust.run(input);
                // Stands before the check of the value: a run that strays outside fails here,
                // whatever it read. It ends the test, because at("r") would throw if the failed
                // run left no output.
                ASSERT_EQ(result.error, "") << what << run.at << dumpShader(robust.shader);
                // Compares the first channel alone; a second word that a case loads into r is not
                // looked at.
                EXPECT_EQ(result.outputs.at("r")[0].bits, run.result)
                    << what << " at " << run.at << dumpShader(robust.shader);
            }
        }
    }
}

// The store is two words wide, and both are 7, so word 3 of `small` tells whether the store was
// done as a whole or not at all.
TEST(RobustAccess, AStoreOutsideChangesNothing) {
    const ShaderPtr source =
        readShader(withMain(kHead, "MOV v, 7u\nSTORE v, small_BaseAddr.x, at, v"));
    const CompiledStage robust(source.get(), {.flags = TZC_COMPILE_ROBUST_ACCESS});
    ASSERT_EQ(robust.complaint, "");
    // At 8 the store covers words 2 and 3, and word 3 becomes 7. At 12 its first half would fit
    // into word 3, but the second half would not, so 103 has to stay. The last offset is far
    // outside.
    for (const auto& [at, last] : {std::pair{8u, 7u}, {12u, 103u}, {0x7ffffff0u, 103u}}) {
        const EvalResult result = robust.run(inputWith(at, 0), {{"small", {}}});
        ASSERT_EQ(result.error, "");
        EXPECT_EQ(result.memory.at("small")[3].bits, last) << at;
    }
}

// Random shaders must give the same results with the checks as their source does, on chips and at
// levels that the seed mixes.
TEST(RobustAccess, ChangesNothingInside) {
    for (uint32_t seed : seeds(12)) {
        const uint32_t stage = seed % 2 ? NUR_SHADER_COMPUTE : NUR_SHADER_FRAGMENT;
        // Seed 5, for example, is a compute shader of level 1 on `reference`, and seed 6 a
        // fragment shader of level 4 on `full`.
        const ShaderPtr shader =
            makeRandomShader(seed, {.level = seed % 3 ? 1u : 4u, .stage = stage});
        const TZC_HW_CONFIG chip = useChip(seed % 4 < 2 ? "reference" : "full");
        EXPECT_EQ(compilesRight(shader.get(), {.chip = chip, .flags = TZC_COMPILE_ROBUST_ACCESS}),
                  "")
            << seed;
    }
}

// With a chip that compares the address itself, the bounds travel in the address operand and no
// branch is needed around the access. The shader is compiled and inspected, not run.
TEST(RobustAccess, AChipThatChecksGetsBoundsAndNoJumps) {
    Subject subject(
        withMain(kHead,
                 "LOAD p, small_BaseAddr.x, at\nADD p, p, large_BaseAddr.x\nLOAD r.x, p, 0u\n"
                 "MAD p, choice, 16u, large_BaseAddr.x\nLOAD r.y, p, at"),
        chipWith({TZC_HW_BOUNDS_CHECK}), TZC_COMPILE_ROBUST_ACCESS);
    // Set before compiling, so that the loop below can tell whether the flag survives when the
    // address operand is replaced by one with bounds.
    for (const NUR_Inst* load : subject.insts(NUR_OP_LOAD)) load->src[0]->isBigEndian = 1;
    ASSERT_EQ(subject.compiler.compileToCode(), "");
    for (const NUR_Inst* load : subject.insts(NUR_OP_LOAD)) {
        // The operand now reads x, y and z, where the source names a single channel.
        EXPECT_EQ(load->src[0]->swizzle, NUR_SWIZZLE_XYZZ);
        EXPECT_TRUE(load->src[0]->isBigEndian);
    }
    // Without the chip's help a branch would be one way to skip an access; here none may remain.
    EXPECT_THAT(subject.insts(NUR_OP_JMPC), testing::IsEmpty());
}

}  // namespace
