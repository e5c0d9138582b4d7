/*
 * Checks the interpreter of machine code with short programs whose results are written out here.
 * The fixture holds one machine with a few filled registers; a test describes instructions as
 * McInst values, assemble() encodes them for the features of that machine, and run() executes the
 * words and gives back an error text, empty on success. What was computed is then read from the
 * registers or the memory of the same machine, which keeps its state from one run to the next
 * within a test. The first tests cover what each kind of instruction computes, the last ones that
 * unknown code, missing features and unlisted opcodes end in an error.
 */
#include "bed/machine/machine.h"

#include <gmock/gmock.h>

#include <cmath>

#include "bed/machine/code.h"
#include "codegen/mcode/fields.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// A swizzle has two bits for each of the four channels, the lowest two for x. These four read one
// channel everywhere: 0x55 is 01 01 01 01, so y goes to all of them.
constexpr uint32_t kX = 0x00, kY = 0x55, kZ = 0xAA, kW = 0xFF;

// The instruction right before a branch target needs this mark, or the run stops with "no mark at
// the end of the block". Here it goes on moves that precede a target; a branch or call in that
// place does without.
McInst endsBlock(McInst inst) {
    inst.control.endOfBlock = 1;
    return inst;
}

// GoogleTest builds a new fixture for each test, so changed registers, memory or features do not
// reach the next test. Inside a test they stay, and rows of a table see what the rows before them
// left.
class Machine : public testing::Test {
  protected:
    // Every feature bit is set first and one is cleared after that, so the order matters. With
    // TZC_HW_DIV_TRIG_PI set, logarithm, sine, cosine and division would want two result channels;
    // the tests that need that unit switch it on themselves.
    static ztHW_CAPS chip() {
        ztHW_CAPS caps = {};
        std::ranges::fill(caps.features, UINT32_MAX);
        ztHW_SetFeature(&caps, TZC_HW_DIV_TRIG_PI, 0);
        caps.localMemorySize = 64;
        return caps;
    }

    // Registers 1 and 2 hold floats, 3 and 4 integers picked for their edges: a negative number,
    // the smallest signed one, all bits set, and 40 as a shift count above 31. Register 0 stays
    // unwritten, as most tables put their result there. A changed value here changes the expected
    // results of many tests.
    Machine() {
        machine.temps[1] = mcFloats(1.5f, -2.25f, 4.0f, 0.5f);
        machine.temps[2] = mcFloats(2.0f, 3.0f, -1.0f, 0.0f);
        machine.temps[3] = {7, static_cast<uint32_t>(-7), 0x80000000, 3};
        machine.temps[4] = {2, 3, 0xFFFFFFFF, 40};
        machine.uniforms[5] = mcFloats(10, 20, 30, 40);
        machine.uniforms[6] = mcFloats(11, 21, 31, 41);
    }

    // The codec gets the features as they are at this moment, so a test that wants other encodings
    // must change machine.caps before it calls this. An instruction that cannot be encoded is
    // reported with its pc, but the test goes on.
    std::vector<TZC_MC_INST> assemble(const std::vector<McInst>& program) {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &machine.caps, 0, 0);
        std::vector<TZC_MC_INST> code(program.size());
        for (size_t pc = 0; pc < program.size(); ++pc) {
            EXPECT_EQ(tzcMC_EncodeInst(&codec, &program[pc], &code[pc]), 1u) << "pc " << pc;
        }
        return code;
    }
    // Main is the whole program unless its last instruction is named.
    McRunResult run(const std::vector<McInst>& program, uint32_t endPc = UINT32_MAX) {
        // UINT32_MAX stands for "not given"; the end of main is then the last instruction, at size
        // minus one. A program with functions behind main must name the end itself, and an empty
        // program would have no valid one.
        const auto code = assemble(program);
        return mcRun(machine, code,
                     endPc == UINT32_MAX ? static_cast<uint32_t>(code.size()) - 1 : endPc);
    }

    McMachine machine{chip()};
};

// Each row is one instruction with the result of all four channels. Two forms of the select differ
// in what they test: with MC_COND_GZ the first source is compared to zero, with MC_COND_LT to the
// second one, which is also the value chosen.
TEST_F(Machine, ComputesFloats) {
    const auto sat = [](auto& control) { control.saturate = 1; };
    // Register 2 has 0 in w, and infinity times 0 would be NaN there. With this bit the row
    // expects 0.
    const auto infX0To0 = [](auto& control) { control.infX0To0 = 1; };
    const auto denorm = [](auto& control) { control.denorm = 1; };
    // The smallest normal float. Times 0.5, the w of register 1, it gives 0x1p-127, a denormal
    // number: the plain multiplication must flush it to 0, and the row with the denorm bit must
    // keep it.
    const TZC_MC_SRC a = mcTemp(1), b = mcTemp(2), least = mcFloat(0x1p-126f);
    const float inf = INFINITY;
    const struct {
        McInst inst;
        McChannels result;
    } rows[] = {
        {McInst(MC_OP_ADD).from(a, b), mcFloats(3.5f, 0.75f, 3, 0.5f)},
        {McInst(MC_OP_ADD).from(a, mcNegated(mcAbsolute(b))), mcFloats(-0.5f, -5.25f, 3, 0.5f)},
        {McInst(MC_OP_ADD).from(mcTemp(1, 0x1B), mcFloat(1)), mcFloats(1.5f, 5, -1.25f, 2.5f)},
        {McInst(MC_OP_ADD).from(a, b).with(sat), mcFloats(1, 0.75f, 1, 0.5f)},
        {McInst(MC_OP_MUL).from(a, mcUniform(5, kY)), mcFloats(30, -45, 80, 10)},
        {McInst(MC_OP_MUL).from(b, mcFloat(inf)).with(infX0To0), mcFloats(inf, inf, -inf, 0)},
        {McInst(MC_OP_MUL).from(a, least), mcFloats(0x1.8p-126f, -0x1.2p-125f, 0x1p-124f, 0)},
        {McInst(MC_OP_MAD).from(a, least, mcFloat(0)).with(denorm),
         mcFloats(0x1.8p-126f, -0x1.2p-125f, 0x1p-124f, 0x1p-127f)},
        {McInst(MC_OP_MAD).from(a, b, a), mcFloats(4.5f, -9, 0, 0.5f)},
        {McInst(MC_OP_FMA).from(a, b, a), mcFloats(4.5f, -9, 0, 0.5f)},
        {McInst(MC_OP_DP2).from(a, b), mcFloats(-3.75f, -3.75f, -3.75f, -3.75f)},
        {McInst(MC_OP_DP3).from(a, b), mcFloats(-7.75f, -7.75f, -7.75f, -7.75f)},
        {McInst(MC_OP_DP4).from(a, a), mcFloats(23.5625f, 23.5625f, 23.5625f, 23.5625f)},
        {McInst(MC_OP_NORM_DP3).from(b), mcFloats(14, 14, 14, 14)},
        {McInst(MC_OP_FRC).from(a), mcFloats(0.5f, 0.75f, 0, 0.5f)},
        {McInst(MC_OP_FLOOR).from(a), mcFloats(1, -3, 4, 0)},
        {McInst(MC_OP_CEIL).from(a), mcFloats(2, -2, 4, 1)},
        {McInst(MC_OP_SIGN).from(b), mcFloats(1, 1, -1, 0)},
        {McInst(MC_OP_MOV).from(a), machine.temps[1]},
        {McInst(MC_OP_CMP).when(MC_COND_GT).from(a, b, mcFloat(9)), mcFloats(0, 0, 9, 9)},
        {McInst(MC_OP_SET).when(MC_COND_LE).from(a, b), mcFloats(1, 1, 0, 0)},
        {McInst(MC_OP_SELECT).when(MC_COND_GZ).from(b, a, mcFloat(8)),
         mcFloats(1.5f, -2.25f, 8, 8)},
        {McInst(MC_OP_SELECT).when(MC_COND_LT).from(a, b, mcFloat(8)), mcFloats(2, 3, 8, 8)},
    };
    for (const auto& row : rows) {
        McInst inst = row.inst;
        SCOPED_TRACE(mcOpcodeName(inst.opcode, inst.subOpcode));
        EXPECT_THAT(run({inst.to(0)}).error, IsEmpty());
        // The channels are compared as bits and not as floats, so even the sign of a zero counts:
        // 4 * -1 + 4 in the z of the MAD row must be +0.
        EXPECT_EQ(machine.temps[0], row.result);
    }
}

// The type of a row decides how the same bits are read. 0xFFFFFFF9 divided by 3 is -2 as a signed
// number and 0x55555553 as an unsigned one.
TEST_F(Machine, ComputesIntegers) {
    const TZC_MC_SRC a = mcTemp(3), b = mcTemp(4);
    const auto negative = [](int32_t value) { return static_cast<uint32_t>(value); };
    const uint32_t s32 = MC_TYPE_S32, u32 = MC_TYPE_U32;
    // Chips with types of integers multiply one channel at a time.
    for (const uint32_t feature : {TZC_HW_INT_TYPE_FIELD, TZC_HW_INT_TYPE_FIELD2})
        ztHW_SetFeature(&machine.caps, feature, 0);
    // Rows worth a trace: shift counts use their low five bits, so 3 << 40 is 3 << 8 = 768. The
    // smallest integer divided by -1 wraps to itself. MC_COND_UC gives 1 in z alone, where
    // 0x80000000 + 0xFFFFFFFF does not fit 32 bits. MC_OP_F2IRND turns 1.5 into 2 and 0.5 into 0,
    // as halves go to the even number, and MC_OP_F2I to an unsigned type turns -2.25 into 0.
    const struct {
        McInst inst;
        uint32_t type;
        McChannels result;
    } rows[] = {
        {McInst(MC_OP_ADD).from(a, mcNegated(b)),
         s32,
         {5, negative(-10), 0x80000001, negative(-37)}},
        {McInst(MC_OP_ADD).from(a, mcInt(-5)), s32, {2, negative(-12), 0x7FFFFFFB, negative(-2)}},
        {McInst(MC_OP_IADDSAT).from(a, b), s32, {9, negative(-4), 0x80000000, 43}},
        {McInst(MC_OP_IADDSAT).from(a, b), u32, {9, negative(-4), 0xFFFFFFFF, 43}},
        {McInst(MC_OP_IMULLO0).from(a, b), s32, {14, negative(-21), 0x80000000, 120}},
        {McInst(MC_OP_IMULHI0).from(a, b), s32, {0, negative(-1), 0, 0}},
        {McInst(MC_OP_IMULHI0).from(a, b), u32, {0, 2, 0x7FFFFFFF, 0}},
        {McInst(MC_OP_IMADLO0).from(a, b, b), s32, {16, negative(-18), 0x7FFFFFFF, 160}},
        {McInst(MC_OP_IDIV0).from(a, b), s32, {3, negative(-2), 0x80000000, 0}},
        {McInst(MC_OP_IDIV0).from(a, b), u32, {3, 0x55555553, 0, 0}},
        {McInst(MC_OP_IMOD0).from(a, b), s32, {1, negative(-1), 0, 3}},
        {McInst(MC_OP_IABS).from(a), s32, {7, 7, 0x80000000, 3}},
        {McInst(MC_OP_AND).from(a, b), u32, {2, 1, 0x80000000, 0}},
        {McInst(MC_OP_OR).from(a, b), u32, {7, negative(-5), 0xFFFFFFFF, 43}},
        {McInst(MC_OP_XOR).from(a, b), u32, {5, negative(-6), 0x7FFFFFFF, 43}},
        {McInst(MC_OP_NOT).from(b), u32, {negative(-3), negative(-4), 0, negative(-41)}},
        {McInst(MC_OP_LSHIFT).from(a, b), u32, {28, negative(-56), 0, 768}},
        {McInst(MC_OP_RSHIFT).from(a, b), s32, {1, negative(-1), negative(-1), 0}},
        {McInst(MC_OP_RSHIFT).from(a, b), u32, {1, 0x1FFFFFFF, 1, 0}},
        {McInst(MC_OP_SET).when(MC_COND_UC).from(a, b), u32, {0, 0, 1, 0}},
        {McInst(MC_OP_SET).when(MC_COND_LT).from(a, b), s32, {0, 1, 1, 1}},
        {McInst(MC_OP_SET).when(MC_COND_AND).from(a, b), s32, {1, 1, 1, 0}},
        {McInst(MC_OP_CMP).when(MC_COND_GE).from(a, b, mcInt(-1)), u32, {~0u, ~0u, 0, 0}},
        {McInst(MC_OP_F2I).from(mcTemp(1)), s32, {1, negative(-2), 4, 0}},
        {McInst(MC_OP_F2I).from(mcTemp(1)), u32, {1, 0, 4, 0}},
        {McInst(MC_OP_F2IRND).from(mcTemp(1)), s32, {2, negative(-2), 4, 0}},
        {McInst(MC_OP_I2F).from(a), s32, mcFloats(7, -7, -2147483648.0f, 3)},
        {McInst(MC_OP_I2F).from(b), u32, mcFloats(2, 3, 4294967296.0f, 40)},
        {McInst(MC_OP_CONV).from(mcTemp(1), mcInt(MC_TYPE_F32)), s32, {1, negative(-2), 4, 0}},
        {McInst(MC_OP_I2I).from(a, mcInt(16 * MC_TYPE_U32)).with([](auto& control) {
             // The source is signed and the result unsigned, so saturation makes 0 of -7 and of
             // 0x80000000. Without it their bits would not become 0.
             control.saturate = 1;
         }),
         s32,
         {7, 0, 0, 3}},
    };
    for (const auto& row : rows) {
        McInst inst = row.inst;
        SCOPED_TRACE(mcOpcodeName(inst.opcode, inst.subOpcode));
        EXPECT_THAT(run({inst.type(row.type).to(0)}).error, IsEmpty());
        EXPECT_EQ(machine.temps[0], row.result);
    }
}

// These operations take one argument and give one result, so the source repeats x in all channels.
// Each row runs on the older unit and on the newer one, except for the division, which is tried on
// the newer one alone.
TEST_F(Machine, ComputesOneValueAtATime) {
    // All results are for the argument 0.25. The older unit counts angles in halves of pi, so the
    // sine is that of pi/8, 0.3827; the newer one counts in whole pi, which gives sin(pi/4) =
    // 0.7071. The division is 0.25 / 4.
    const struct {
        uint32_t opcode;
        float result, newUnitResult;
    } rows[] = {
        {MC_OP_RCP, 4, 4},
        {MC_OP_RSQ, 2, 2},
        {MC_OP_SQRT, 0.5f, 0.5f},
        {MC_OP_EXP, 1.189207f, 1.189207f},
        {MC_OP_LOG, -2, -2},
        {MC_OP_SIN, 0.38268343f, 0.70710678f},
        {MC_OP_COS, 0.92387953f, 0.70710678f},
        {MC_OP_DIV, 0.0625f, 0.0625f},
    };
    machine.temps[1] = mcFloats(0.25f);
    for (const auto& row : rows) {
        SCOPED_TRACE(mcOpcodeName(row.opcode, 0));
        McInst inst(row.opcode);
        inst.to(0, 0b0100).from(mcTemp(1, kX));
        if (row.opcode == MC_OP_DIV) inst.from(mcTemp(1, kX), mcFloat(4));

        // The pass before has left the feature on, so it must be cleared again for each row.
        ztHW_SetFeature(&machine.caps, TZC_HW_DIV_TRIG_PI, 0);
        if (row.opcode != MC_OP_DIV) {
            EXPECT_THAT(run({inst}).error, IsEmpty());
            EXPECT_NEAR(machine.temp(0, 2), row.result, 1e-6);
        }

        // The newer unit gives some results as the product of two channels.
        ztHW_SetFeature(&machine.caps, TZC_HW_DIV_TRIG_PI, 1);
        // These four keep to one result channel on the newer unit, so the instruction must run as
        // it is. The others go on to the check of the two channels.
        if (row.opcode == MC_OP_RCP || row.opcode == MC_OP_RSQ || row.opcode == MC_OP_SQRT ||
            row.opcode == MC_OP_EXP) {
            EXPECT_THAT(run({inst}).error, IsEmpty());
            continue;
        }
        // The mask still names z alone, which is an error here: half of the product would be lost.
        EXPECT_THAT(run({inst}).error, HasSubstr("writes 2 channels"));
        // Now y and z take the two factors, and the multiplication behind puts their product into
        // x. For the logarithm of 0.25 that product must be -2, whatever the two factors are.
        inst.to(0, 0b0110);
        EXPECT_THAT(
            run({inst, McInst(MC_OP_MUL).to(0, 1).from(mcTemp(0, kY), mcTemp(0, kZ))}).error,
            IsEmpty());
        EXPECT_NEAR(machine.temp(0, 0), row.newUnitResult, 1e-6);
    }
}

TEST_F(Machine, WritesThroughMaskConditionAndIndex) {
    // Register 0 still has its starting value, so a write to a channel outside the mask would
    // show.
    const McChannels before = machine.temps[0];
    EXPECT_THAT(run({McInst(MC_OP_MOV).to(0, 0b0010).from(mcFloat(5))}).error, IsEmpty());
    EXPECT_THAT(machine.temps[0],
                ElementsAre(before[0], std::bit_cast<uint32_t>(5.0f), before[2], before[3]));

    // A move with a condition compares its first two sources and writes the third where that
    // holds. 1.5 < 2 and -2.25 < 3 hold, so x and y become 9; z and w fail and keep -1 and 0. The
    // destination is also a source, so it must be read before it is written.
    EXPECT_THAT(
        run({McInst(MC_OP_MOV).to(2).when(MC_COND_LT).from(mcTemp(1), mcTemp(2), mcFloat(9))})
            .error,
        IsEmpty());
    EXPECT_EQ(machine.temps[2], mcFloats(9, 9, -1, 0));

    // c[4 + a0.z] and r[8 + a0.y], and with the second index register c[5 + b0].
    const auto moves = {
        McInst(MC_OP_MOVAI).type(MC_TYPE_S32).to(0, 0b0010).from(mcInt(2)),
        McInst(MC_OP_MOVAF).to(0, 0b0100).from(mcFloat(1.75f)),
        McInst(MC_OP_MOV).to(8, 0xF, MC_REL_A0_Y).from(mcIndexed(mcUniform(4), MC_REL_A0_Z)),
        McInst(MC_OP_EXTENDED, MC_EXT_MOVBIX).type(MC_TYPE_S32).to(0, 1).from(mcInt(1), mcUint(0)),
        McInst(MC_OP_MOV).to(9).from(mcIndexed(mcUniform(5), MC_REL_B0)),
    };
    EXPECT_THAT(run(moves).error, IsEmpty());
    // a0.y is 2 and a0.z is 1, made from 1.75 without its fraction, so the move goes from c[5] to
    // r[10]. b0 is 1, so the last move reads c[6].
    EXPECT_EQ(machine.temps[10], machine.uniforms[5]);
    EXPECT_EQ(machine.temps[9], machine.uniforms[6]);
}

TEST_F(Machine, LoadsAndStoresWords) {
    // Two blocks of global memory with a gap between them, and one word of local memory at address
    // 0. Both spaces use plain byte addresses, and the local flag of the instruction says which
    // one is meant.
    machine.memory = {{0x1000, {1, 2, 3, 4, 5, 6, 7, 8}}, {0x2000, {0, 0}}};
    machine.localMemory = {{0, {42}}};
    const auto program = {
        // From 0x1000 + 3 * (1 << 2) on: x and z are neighbours in memory.
        McInst(MC_OP_LOAD)
            .type(MC_TYPE_U32)
            .to(0, 0b1010)
            .with([](auto& control) { control.offsetShift = 2, control.offsetTimes3 = 1; })
            .from(mcUint(0x1000), mcUint(1)),
        McInst(MC_OP_STORE)
            .type(MC_TYPE_U32)
            .channels(0b1000)
            .from(mcUint(0x2000), mcUint(4), mcTemp(0)),
        McInst(MC_OP_LOAD)
            .type(MC_TYPE_U32)
            .to(1, 1)
            .with([](auto& control) { control.memoryFlags = MC_MEM_LOCAL; })
            .from(mcUint(0), mcUint(0)),
        // As a float 2 is a denormal number.
        McInst(MC_OP_LOAD).to(2, 1).from(mcUint(0x1000), mcUint(4)),
        McInst(MC_OP_LOAD)
            .to(3, 1)
            .with([](auto& control) { control.denorm = 1; })
            .from(mcUint(0x1000), mcUint(4)),
    };
    EXPECT_THAT(run(program).error, IsEmpty());
    // The start is 0x100C, the fourth word. The mask is y and w, with y as the lowest channel: it
    // gets the word at the start, 4, and w the one two words later, 6, as the skipped z keeps its
    // place.
    EXPECT_EQ(machine.temps[0][1], 4u);
    EXPECT_EQ(machine.temps[0][3], 6u);
    // The store has w as its only channel, so w lands at the address itself, 0x2000 + 4, and not
    // three words behind it.
    EXPECT_THAT(machine.memory[0x2000], ElementsAre(0, 6));
    EXPECT_EQ(machine.temps[1][0], 42u);
    // Both loads read the second word, whose bits are 2. The plain float load flushes that to 0,
    // the one with the denorm bit keeps it.
    EXPECT_EQ(machine.temps[2][0], 0u);
    EXPECT_EQ(machine.temps[3][0], 2u);
}

// f(n) = n > 0 ? n * f(n - 1) : 60 for n = 2, then the sum of 1 to 10 in a loop.
TEST_F(Machine, FollowsBranchesAndCalls) {
    const uint32_t u32 = MC_TYPE_U32;
    // Register 0 counts n down and register 1 collects the product on the way into the calls: 60 *
    // 2 = 120, then 120 * 1, and at n = 0 the branch goes to the return. The loop at pc 4 to 6
    // counts in r2.x and sums in r2.y. Branch targets are positions in this list, so an inserted
    // line means new numbers, and the marks must move with the targets.
    const auto program = {
        /* 0 */ McInst(MC_OP_MOV).type(u32).to(0, 1).from(mcUint(2)),
        /* 1 */ McInst(MC_OP_MOV).type(u32).to(1, 1).from(mcUint(60)),
        /* 2 */ McInst(MC_OP_CALL).from(mcUint(9)),
        /* 3 */ endsBlock(McInst(MC_OP_MOV).type(u32).to(2, 3).from(mcUint(0))),
        /* 4 */ McInst(MC_OP_ADD).type(u32).to(2, 1).from(mcTemp(2), mcUint(1)),
        /* 5 */ McInst(MC_OP_ADD).type(u32).to(2, 2).from(mcTemp(2), mcTemp(2, kX)),
        /* 6 */
        McInst(MC_OP_BRANCH).type(u32).when(MC_COND_LT).from(mcTemp(2, kX), mcUint(10), mcUint(4)),
        /* 7 */ McInst(MC_OP_BRANCH).from(mcUint(9)),  // the end of main is behind pc 8
        /* 8 */ endsBlock(McInst(MC_OP_MOV).to(2).from(mcFloat(0))),

        /* 9 */ McInst(MC_OP_BRANCH).type(u32).when(MC_COND_NOT).from(mcTemp(0, kX), mcUint(13)),
        /* 10 */ McInst(MC_OP_IMULLO0).type(u32).to(1, 1).from(mcTemp(1), mcTemp(0)),
        /* 11 */ McInst(MC_OP_ADD).type(u32).to(0, 1).from(mcTemp(0), mcInt(-1)),
        /* 12 */ McInst(MC_OP_CALL).from(mcUint(9)),
        /* 13 */ McInst(MC_OP_RET),
    };
    EXPECT_THAT(run(program, 8).error, IsEmpty());
    EXPECT_EQ(machine.temps[1][0], 120u);
    // 55 also shows that the branch at pc 7 left main: the move at pc 8 would have cleared the
    // register.
    EXPECT_EQ(machine.temps[2][1], 55u);
    // A function that calls itself without an end must stop with its own error and not use up the
    // steps.
    EXPECT_THAT(run({McInst(MC_OP_CALL).from(mcUint(0))}).error, testing::HasSubstr("call stack"));
}

// MC_OP_BRANCH jumps when the condition holds in all channels of the swizzle, MC_OP_BRANCH_ANY
// when it holds in one. Only w of register 1 is zero, so over xyzw the first stays and the second
// jumps.
TEST_F(Machine, BranchesOnAllOrAnyChannels) {
    const struct {
        uint32_t opcode, swizzle;
        bool taken;
    } rows[] = {
        {MC_OP_BRANCH, kMcSwizzleXyzw, false},
        {MC_OP_BRANCH, kX, true},
        {MC_OP_BRANCH_ANY, kMcSwizzleXyzw, true},
        {MC_OP_BRANCH_ANY, kW, false},
    };
    machine.temps[1] = mcFloats(1, 1, 1, 0);
    for (const auto& row : rows) {
        // The branch skips the move that writes 1, so a 0 left in the register means that it was
        // taken. Without this reset the 1 from an earlier row would remain.
        machine.temps[0] = {};
        const auto program = {
            McInst(row.opcode).when(MC_COND_NZ).from(mcTemp(1, row.swizzle), mcUint(2)),
            endsBlock(McInst(MC_OP_MOV).to(0).from(mcFloat(1))),
        };
        EXPECT_THAT(run(program).error, IsEmpty());
        EXPECT_EQ(machine.temp(0, 0) == 0, row.taken);
    }
}

// w is 0 and so below 0.5, which is enough to kill the pixel; the swizzle that reads x everywhere
// sees just 1 and lets it live.
TEST_F(Machine, KillsOnAnyChannel) {
    machine.temps[1] = mcFloats(1, 1, 1, 0);
    const auto kill = [](uint32_t swizzle) {
        return McInst(MC_OP_TEXKILL).when(MC_COND_LT).from(mcTemp(1, swizzle), mcFloat(0.5f));
    };
    EXPECT_TRUE(run({kill(kMcSwizzleXyzw)}).killed);
    EXPECT_FALSE(run({kill(kX)}).killed);
}

TEST_F(Machine, ComputesNarrowAndPackedValues) {
    // The bit is reversed: 0 means packed, so an instruction that leaves it clear works on all the
    // small values in a register.
    const auto packed = [](auto& control) { control.pack = 0; };
    // Narrow results are widened to 32 bits by their type: 0x7f + 1 as a signed byte is
    // 0xffffff80. The packed sum doubles each byte without a carry into the next, so 0x80 becomes
    // 00. In the swizzle each hex digit of 0x5013, from the lowest, picks the byte for one place
    // of the result: 3 is 0x3c, 1 is 0x40, 0 is 0x7f, and 5 is 0x3e from the y channel.
    const struct {
        McInst inst;
        uint32_t result;
    } rows[] = {
        {McInst(MC_OP_ADD).type(MC_TYPE_S8).from(mcTemp(5), mcInt(1)), 0xffffff80},
        {McInst(MC_OP_IADDSAT).type(MC_TYPE_S8).from(mcTemp(5), mcInt(1)), 0x7f},
        {McInst(MC_OP_ADD).type(MC_TYPE_U8).with(packed).from(mcTemp(5), mcTemp(5)), 0x780080fe},
        {McInst(MC_OP_CONV).type(MC_TYPE_F16).from(mcFloat(-3), mcUint(MC_TYPE_F32)), 0xc200},
        {McInst(MC_OP_CONV).from(mcTemp(5, kY), mcUint(MC_TYPE_F16)), 0x3fc00000},
        {McInst(MC_OP_SWIZZLE).type(MC_TYPE_U8).from(mcTemp(5), mcUint(0x5013), mcUint(0xf)),
         0x3e7f403c},
    };
    // x is four bytes or two half floats, depending on the type; y holds 0x3e00, which is 1.5 as a
    // half float.
    machine.temps[5] = {0x3c80407f, 0x3e00};
    for (const auto& row : rows) {
        EXPECT_THAT(run({McInst(row.inst).to(0)}).error, IsEmpty());
        EXPECT_EQ(machine.temps[0][0], row.result) << mcOpcodeName(row.inst.opcode, 0);
    }
}

// Each thread adds its own number to the memory, and reads the sum behind a barrier.
TEST_F(Machine, RunsAWorkGroup) {
    const uint32_t u32 = MC_TYPE_U32;
    const auto code = assemble({
        McInst(MC_OP_ATOM_ADD).type(u32).to(1, 1).from(mcUint(64), mcUint(0), mcTemp(0, kX)),
        McInst(MC_OP_BARRIER),
        McInst(MC_OP_LOAD).type(u32).to(1, 2).from(mcUint(64), mcUint(0)),
    });
    // The results must be the same for both budgets, however many threads run in step.
    for (const uint32_t cores : {0, 1}) {
        machine.caps.threadBudget = cores;
        machine.memory = {{64, {0}}};
        std::vector<McMachine> threads(3, machine);
        // The threads add 1, 2 and 3 to one word. All of them use the memory of the first, though
        // each is a copy of the machine with memory of its own.
        for (uint32_t i = 0; i < 3; ++i) threads[i].temps[0].fill(i + 1);
        for (const McRunResult& result : mcRunGroups(threads, code, 2)) EXPECT_EQ(result.error, "");
        // The atomic gives the value before its own addition. The last thread finds 1 + 2 = 3, and
        // behind the barrier the first one reads the full sum, 6.
        EXPECT_EQ(threads[2].temps[1][0], 3u);
        EXPECT_EQ(threads[0].temps[1][1], 6u);
    }
}

TEST_F(Machine, StopsAtWhatItDoesNotKnow) {
    const McInst mov = McInst(MC_OP_MOV).to(0).from(mcTemp(1));
    // The texts are parts of the messages, so a change of their wording in the runner needs one
    // here. The last row has a0.x = -2, and register 1 - 2 is -1. The branch to itself ends when
    // maxSteps is used up.
    const struct {
        std::vector<McInst> program;
        const char* error;
    } rows[] = {
        {{mov, McInst(MC_OP_NOP), mov}, "pc 1: an empty slot"},
        {{McInst(MC_OP_BRANCH).from(mcUint(0))}, "does not end"},
        {{McInst(MC_OP_BRANCH).from(mcUint(50))}, "leaves its code"},
        {{McInst(MC_OP_BRANCH).from(mcUint(2)), mov}, "no mark at the end of the block"},
        {{McInst(MC_OP_RET)}, "a return without a call"},
        {{McInst(MC_OP_CONV).to(0).from(mcTemp(1), mcUint(MC_TYPE_S64))}, "data type"},
        {{McInst(MC_OP_MOV).to(0).when(MC_COND_XOR).from(mcTemp(1), mcTemp(2))}, "condition"},
        {{McInst(MC_OP_MOV).to(0).from(mcRegister(MC_SRC_SPECIAL, 16))}, "without a value"},
        {{McInst(MC_OP_MOV).to(0).from(mcIndexed(mcTemp(1), MC_REL_LOOP))}, "index register"},
        {{McInst(MC_OP_IDIV0).type(MC_TYPE_S32).to(0).from(mcTemp(3), mcUint(0))}, "known result"},
        {{McInst(MC_OP_LOAD).to(0, 1).from(mcUint(64), mcUint(0))}, "no word of memory"},
        {{McInst(MC_OP_RCP).to(0, 3).from(mcTemp(1))}, "two arguments for one result"},
        {{McInst(MC_OP_MOVAI).type(MC_TYPE_S32).to(0, 1).from(mcInt(-2)),
          McInst(MC_OP_MOV).to(0).from(mcIndexed(mcTemp(1), MC_REL_A0_X))},
         "register -1 does not exist"},
    };
    for (const auto& row : rows) EXPECT_THAT(run(row.program).error, HasSubstr(row.error));

    // A nop is only good at the end of main, or in place of a barrier.
    EXPECT_THAT(run({mov, McInst(MC_OP_NOP)}).error, IsEmpty());
    // The last argument allows nops inside the program; the same nop before the end is an error in
    // the first row of the table above.
    EXPECT_THAT(mcRun(machine, assemble({McInst(MC_OP_NOP), mov}), 1, true).error, IsEmpty());
}

// What the code needs of the chip.
TEST_F(Machine, StopsAtWhatTheChipDoesNotHave) {
    // Each feature stands beside an instruction that depends on it, whether by its opcode, its
    // type, its constants or its condition.
    const struct {
        uint32_t feature;
        McInst inst;
    } rows[] = {
        {TZC_HW_FLOOR_CEIL_SIGN, McInst(MC_OP_FLOOR).to(0).from(mcTemp(1))},
        {TZC_HW_IMMEDIATES, McInst(MC_OP_MOV).to(0).from(mcFloat(1))},
        {TZC_HW_MANY_CONST_READS, McInst(MC_OP_ADD).to(0).from(mcUniform(4), mcUniform(5))},
        {TZC_HW_INST_STATES_V2,
         McInst(MC_OP_BRANCH_ANY).when(MC_COND_NE).from(mcTemp(1), mcTemp(1), mcUint(1))},
        {TZC_HW_INT32_DIV,
         McInst(MC_OP_IDIV0).type(MC_TYPE_S32).to(0, 1).from(mcTemp(3, kX), mcTemp(4, kX))},
        {TZC_HW_INT_DIV, McInst(MC_OP_IMOD0).type(MC_TYPE_U16).to(0, 3).from(mcTemp(3), mcTemp(4))},
        {TZC_HW_INT_TYPE_FIELD2,
         McInst(MC_OP_ADD).type(MC_TYPE_S32).to(0).from(mcTemp(3), mcInt(1))},
        {TZC_HW_EXTENDED_INSTS,
         McInst(MC_OP_CONV).from(mcTemp(5, kY), mcUint(MC_TYPE_F16)).to(0, 1)},
        {TZC_HW_EXTENDED_INSTS,
         McInst(MC_OP_MOV).when(MC_COND_GZ).to(0).from(mcTemp(1), mcTemp(2))},
    };
    for (const auto& [feature, inst] : rows) {
        // The code is encoded once, while the feature is still there, so the error below must come
        // from the machine and not from the encoder. The instruction stands there twice because
        // the branch in the table names pc 1, which has to exist.
        const std::vector<TZC_MC_INST> code = assemble({inst, inst});
        EXPECT_THAT(mcRun(machine, code, 1).error, IsEmpty()) << feature;
        ztHW_SetFeature(&machine.caps, feature, 0);
        EXPECT_THAT(mcRun(machine, code, 1).error, Not(IsEmpty())) << feature;
        // Put back for the next row, whose instruction may need this feature too.
        ztHW_SetFeature(&machine.caps, feature, 1);
    }
}

// Every opcode that the table of known ones lacks must end the run, whatever its operands are.
TEST_F(Machine, KnowsNoOtherOpcode) {
    // An opcode that the runner learns has to be added here. Atomics and attribute accesses are
    // not in the list although the runner handles them: this machine has no memory blocks and no
    // attributes, so they fail as well.
    const std::vector<uint32_t> known = {
        MC_OP_NOP,        MC_OP_ADD,          MC_OP_MAD,         MC_OP_MUL,
        MC_OP_DP3,        MC_OP_DP4,          MC_OP_MOV,         MC_OP_MOVAF,
        MC_OP_RCP,        MC_OP_RSQ,          MC_OP_SELECT,      MC_OP_SET,
        MC_OP_EXP,        MC_OP_LOG,          MC_OP_FRC,         MC_OP_CALL,
        MC_OP_RET,        MC_OP_BRANCH,       MC_OP_TEXKILL,     MC_OP_SQRT,
        MC_OP_SIN,        MC_OP_COS,          MC_OP_FLOOR,       MC_OP_CEIL,
        MC_OP_SIGN,       MC_OP_BARRIER,      MC_OP_I2I,         MC_OP_I2F,
        MC_OP_F2I,        MC_OP_F2IRND,       MC_OP_FMA,         MC_OP_CMP,
        MC_OP_LOAD,       MC_OP_STORE,        MC_OP_IADDSAT,     MC_OP_IMULLO0,
        MC_OP_IMULHI0,    MC_OP_IDIV0,        MC_OP_IMOD0,       MC_OP_IMADLO0,
        MC_OP_MOVAI,      MC_OP_IABS,         MC_OP_LSHIFT,      MC_OP_RSHIFT,
        MC_OP_OR,         MC_OP_AND,          MC_OP_XOR,         MC_OP_NOT,
        MC_OP_DIV,        MC_OP_CONV,         MC_OP_DP2,         MC_OP_NORM_DP2,
        MC_OP_NORM_DP3,   MC_OP_NORM_DP4,     MC_OP_NORM_MUL,    MC_OP_BRANCH_ANY,
        MC_OP_DSX,        MC_OP_DSY,          MC_OP_MULLO,       MC_OP_IMULLOSAT0,
        MC_OP_IMADLOSAT0, MC_OP_IMADHI0,      MC_OP_BIT_INSERT1, MC_OP_BIT_INSERT2,
        MC_OP_LEADZERO,   MC_OP_ROTATE,       MC_OP_BIT_EXTRACT, MC_OP_POPCOUNT,
        MC_OP_BIT_REV,    MC_OP_BYTE_REV,     MC_OP_IMG_LOAD,    MC_OP_IMG_LOAD_3D,
        MC_OP_IMG_STORE,  MC_OP_IMG_STORE_3D, MC_OP_IMG_ADDR,    MC_OP_IMG_ADDR_3D,
        MC_OP_CLAMP0_MAX, MC_OP_IMULLO1,      MC_OP_IMULLOSAT1,  MC_OP_IMULHI1,
        MC_OP_IMADLO1,    MC_OP_IMADLOSAT1,   MC_OP_IMADHI1,
    };
    for (uint32_t opcode = 0; opcode < MC_OPCODE_COUNT; ++opcode) {
        if (std::ranges::count(known, opcode)) continue;
        for (const uint32_t type : {MC_TYPE_F32, MC_TYPE_S32}) {
            // Built field by field, without McInst and the codec, since opcodes of any number have
            // to get into the words.
            TZC_MC_INST inst = {};
            mcSetOpcode(opcode, &inst);
            // A set bit means "not packed", so packing is not what ends the run.
            mcSet(inst, mcField::kPack, 1);
            mcSet(inst, mcField::kDestValid, 1);
            mcSet(inst, mcField::kWriteMask, 1);
            mcEncodeType(MC_CAT_ALU, type, &inst);
            // With all source slots in use, an error does not come from an operand that is absent.
            for (const McSlotFields& slot : kMcSlots) mcSet(inst, slot.valid, 1);
            EXPECT_THAT(mcRun(machine, {{inst}}, 0).error, testing::Not(IsEmpty()))
                << mcOpcodeName(opcode, 0);
        }
    }
}

}  // namespace
