/*
 * Builds single machine instructions, encodes them, prints the words as text and compares the
 * lines with the expected ones. The fixture sets up one chip description and one text buffer,
 * which its helpers use again for each instruction; the encoder and the printer get the same chip,
 * so a case checks that both agree on the bits. The last test stands apart and looks up latency
 * figures for chips of several sizes and revisions.
 */
#include <gtest/gtest.h>

#include <string>

#include "bed/machine/code.h"
#include "codegen/mcode/latency.h"
#include "support/dumper.h"

namespace {

class McDump : public testing::Test {
  protected:
    // The optional features are switched on before a codec exists, so the tables below may use
    // modifiers that depend on them. The dumper is bound to buffer_ once; the helpers rewind it
    // and do not set it up anew.
    McDump() {
        for (const uint32_t feature :
             {TZC_HW_VISION_INSTS, TZC_HW_MANY_CONST_READS, TZC_HW_IMAGE_ANY_SOURCE,
              TZC_HW_MEMORY_DEST, TZC_HW_BIG_ENDIAN_FLAG, TZC_HW_UNALIGNED_FLAG,
              TZC_HW_END_OF_BLOCK_BIT}) {
            ztHW_SetFeature(&caps_, feature, 1);
        }
        caps_.localMemorySize = 1;
        tzcDumper_Initialize(&dumper_, nullptr, nullptr, buffer_, sizeof buffer_);
    }

    // Prints one encoded instruction and returns the whole line with pc and words. The result is a
    // copy, so a later call may overwrite buffer_.
    std::string disassemble(const TZC_MC_INST& inst, uint32_t pc, uint32_t dual16 = 0) {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &caps_, dual16, 0);
        dumper_.position = 0;
        // An instruction that prints nothing would otherwise return the line of the call before;
        // the test with opcode 71 relies on the empty string.
        buffer_[0] = 0;
        EXPECT_EQ(tzcMC_DisassembleInst(&codec, &inst, pc, &dumper_), 0u);
        tzcMC_EndCodec(&codec);
        return buffer_;
    }

    // The line without its pc and its words.
    std::string text(const McInst& inst, uint32_t dual16 = 0) {
        // Encodes first and then decodes the result, with the same dual16 value for both codecs.
        // From "0000: nop   # 0x..." it cuts the words, then the padding, then everything up to
        // the first space, which leaves "nop". The padding between columns stays, so rows must
        // match it exactly.
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &caps_, dual16, 0);
        TZC_MC_INST encoded;
        EXPECT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 1u);
        std::string line = disassemble(encoded, 0, dual16);
        // The words must be there: without "# 0x" the search gives npos and resize throws.
        line.resize(line.find("# 0x"));
        line.resize(line.find_last_not_of(' ') + 1);
        return line.substr(line.find(' ') + 1);
    }

    ztHW_CAPS caps_ = {};
    char buffer_[512];
    TZC_DUMPER dumper_;
};

TEST_F(McDump, AlignsDestinationSourcesAndWords) {
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps_, 0, 0);
    TZC_MC_INST inst;
    // Write mask 3 is the channels x and y. Swizzle 0x54 has two bits for each channel, lowest
    // first, so it reads x, y, y, y; just the first two are printed, since no others are written.
    const McInst mul = McInst(MC_OP_MUL).to(1, 3).from(mcTemp(2, 0x54), mcFloat(1.0f));
    ASSERT_EQ(tzcMC_EncodeInst(&codec, &mul, &inst), 1u);
    EXPECT_EQ(disassemble(inst, 7),
              "0007: mul                         r1.xy,   r2.xy,   1.000000                   "
              "# 0x01811003 0x15002804 0x03f80040 0x00000007");
    // The 7 in the first word and bit 16 of the third, which counts 64, make 7 + 64 = 71.
    EXPECT_EQ(disassemble({{7, 0, 0x10000, 0}}, 0), "");  // opcode 71
}

// Columns start at 28, 37, 46 and 55. A missing destination leaves its column blank, as for branch
// and store. An opcode that is too long pushes the operands on with single spaces until a column
// is free again: after atom_add the 7 lands at 48, and r3.x is back at 55.
TEST_F(McDump, PrintsModifiersAndOperands) {
    const auto atomicAdd = McInst(MC_OP_ATOM_ADD)
                               .type(MC_TYPE_U32)
                               .to(1, 1)
                               .with([](auto& c) {
                                   c.skpHp = 1, c.denorm = 1, c.endOfBlock = 1;
                                   c.memoryFlags = MC_MEM_LOCAL;
                               })
                               .from(mcTemp(2, 0), mcInt(7), mcTemp(3, 0));
    const struct {
        McInst inst;
        const char* text;
    } rows[] = {
        {McInst(MC_OP_NOP), "nop"},
        {McInst(MC_OP_MOV)
             .when(MC_COND_NZ)
             .to(1, 8)
             .with([](auto& c) { c.rounding = 2, c.pack = 0, c.saturate = 1; })
             .from(mcTemp(2), mcNegated(mcAbsolute(mcIndexed(mcUniform(3, 0xFF), MC_REL_A0_Y)))),
         "mov.nz.rtne.pack.sat        r1.w,    r2,      -|c3[a0.y].w|"},
        {atomicAdd, "atom_add.skpHp.denorm.ebb.local.u32 r1.x, r2.x, 7,     r3.x"},
        {McInst(MC_OP_MOVAI).to(0, 2).type(MC_TYPE_S32).from(mcTemp(2, 0x55)),
         "movai.s32                   a0.y,    r2.y"},
        {McInst(MC_OP_EXTENDED, MC_EXT_MOVBIX).to(0, 1).from(mcTemp(2, 0), mcUint(0)),
         "movbix                      b0.x,    r2.x,    0"},
        {McInst(MC_OP_STORE)
             .channels(3)
             .with([](auto& c) {
                 // These flags print in a fixed order after the opcode, followed by the type. As
                 // there is no destination, the channel mask 3 also ends up on the opcode, as
                 // ".xy".
                 c.memoryFlags = MC_MEM_UNALIGNED | MC_MEM_BIG_ENDIAN;
                 c.offsetShift = 2, c.offsetTimes3 = 1;
             })
             .from(mcTemp(1, 0), mcTemp(2, 0), mcTemp(3, 0x54)),
         "store.UA.BE.ls2.x3.f32.xy            r1.x,    r2.x,    r3.xy"},
        {McInst(MC_OP_IMG_LOAD)
             .to(1, 2, 4)
             .with([](auto& c) { c.memoryFlags = MC_MEM_ZEMI; })
             .from(mcUniform(3), mcTemp(4)),
         "img_load.zemi.f32           r1.{2, 5}, c3,    r4"},
        {McInst(MC_OP_ZEMI, MC_VX_DP2X8)
             .type(MC_TYPE_U8)
             .to(1, 0, 2)
             .with([](auto& c) { c.zemiState = 0x1F, c.sourceBin = 3; })
             .from(mcRegister(MC_SRC_FACE, 4, 0), mcTemp(5), mcRegister(MC_SRC_HIGH_TEMP, 8)),
         "vx_dp2x8.es 1F.srcbin3.u8   r1.{0, 1}, r4-5.x, r5,     c8-11"},
        {McInst(MC_OP_MAD)
             .to(1)
             .with([](auto& c) { c.infX0To0 = 1; })
             .from(mcTemp(1), mcTemp(2), mcTemp(3)),
         "mad.infX0To0                r1,      r1,      r2,      r3"},
        {McInst(MC_OP_LOAD_ATTR)
             .to(1)
             .with([](auto& c) { c.stage = 3, c.linear = 1; })
             .from(mcTemp(1), mcTemp(2), mcTemp(3)),
         "load_attr.GS.lnr            r1,      r1,      r2,      r3"},
        {McInst(MC_PSEUDO_STORE_ATTR)
             .to(1)
             .with([](auto& c) { c.stage = 1, c.linear = 1; })
             .from(mcTemp(1), mcTemp(2), mcTemp(3)),
         "store_attr.TCS.lnr          r1,      r1,      r2,      r3"},
        {McInst(MC_OP_EXTENDED, MC_EXT_EMIT)
             .to(0)
             .with([](auto& c) { c.restart = 1; })
             .from(mcTemp(1)),
         "emit.restart.JmpToEnd       r0,      r1"},
        {McInst(MC_PSEUDO_TEXLDB_PCF).to(1).from(mcSampler(3), mcTemp(2), mcTemp(4), mcTemp(5)),
         "texldb_pcf                  r1,      s3,      r2,      r4,      r5"},
        {McInst(MC_OP_CMPLX, MC_COMPLEX_ADD).to(1).from(mcTemp(2), mcTemp(3)),
         "cadd                        r1,      r2,      r3"},
        {McInst(MC_OP_ADD).to(1).from(mcRegister(MC_SRC_SPECIAL, 1),
                                      mcRegister(MC_SRC_SPECIAL, 17, 0x55)),
         "add                         r1,      in_primitiveId, samplepos.y"},
        {McInst(MC_OP_ADD).to(1).from(mcRegister(MC_SRC_SPECIAL, 2),
                                      mcRegister(MC_SRC_SPECIAL, 18, 0)),
         "add                         r1,      out_primitiveId, in_samplemask.x"},
        {McInst(MC_OP_PACK)
             .to(1)
             .with([](auto& c) { c.word1 = 5; })
             .from(mcTemp(2), mcTemp(3), mcTemp(4)),
         "pack.ss5                    r1,      r2,      r3,      r4"},
        {McInst(MC_OP_BRANCH).when(MC_COND_LT).from(mcTemp(1, 0), mcInt(-1 & 0xFFFFF), mcUint(9)),
         "branch.lt                            r1.x,    -1,      9"},
    };
    // A range in braces shows first and last bin, while the builder takes first and count: to(1,
    // 2, 4) gives {2, 5}, as 2 + 4 - 1 = 5. The branch row passes -1 cut to 20 bits, 0xFFFFF, and
    // expects the sign back.
    for (const auto& row : rows) EXPECT_EQ(text(row.inst), row.text);
}

TEST_F(McDump, NamesThreadAndPrecisionOfDual16Code) {
    auto add = McInst(MC_OP_ADD).to(1, 1).from(mcUniform(2, 0), mcTemp(3, 0)).with([](auto& c) {
        c.thread = MC_THREAD_1;
    });
    // Set on the destination only; the expected line marks the uniform c2 with hp as well, but not
    // the temp r3.
    add.dest.highPrecision = 1;
    EXPECT_EQ(text(add, 1), "add.t1                      r1.hp.x, c2.hp.x, r3.x");
    // A packed immediate prints as its bits, not as a number; 0x3C00 would be 1.0 as a half.
    EXPECT_EQ(text(McInst(MC_OP_MOV).to(1).from(mcImmediate(MC_IMM_PACKED16, 0x3C00)), 1),
              "mov                         r1,      0x3C00");
}

TEST_F(McDump, PutsLongLinesInFrontOfTheWords) {
    // Long operands use up the padding, so the words follow the last one without a space.
    const McInst inst =
        McInst(MC_OP_TEXLDD)
            .to(100)
            .from(mcSampler(30), mcIndexed(mcUniform(200, 0x1B), MC_REL_INSTANCE_ID),
                  mcFloat(123456.0f), mcFloat(-99999.0f));
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps_, 0, 0);
    TZC_MC_INST encoded;
    ASSERT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 1u);
    const std::string line = disassemble(encoded, 12345);
    // An immediate float keeps 20 bits, of which 11 are mantissa. At this size they count in steps
    // of 32, so -99999 becomes 3124 * 32 = 99968 with its sign.
    EXPECT_NE(line.find("-99968.000000# 0x"), std::string::npos) << line;
}

// The two rows with 8 cores stand right below and right at the revision where the interface count
// goes from 2 to 4. The other two figures are the same for all rows.
TEST(McLatency, DependsOnCoresAndRevision) {
    const struct {
        uint32_t cores, revision, interfaces;
    } rows[] = {
        {4, 0, 2},
        {8, kMcSharedInterfaceRevision - 1, 2},
        {8, kMcSharedInterfaceRevision, 4},
        {16, kMcSharedInterfaceRevision, 1},
    };
    for (const auto& row : rows) {
        ztHW_CAPS caps = {};
        caps.threadBudget = row.cores;
        caps.chipRevision = row.revision;
        TZC_MC_HW_LATENCY_INFO info;
        tzcMC_GetHwLatencyInfo(&caps, &info);
        EXPECT_EQ(info.interfaceCount, row.interfaces) << row.cores;
        EXPECT_EQ(info.textureLoad, 384u);
        EXPECT_EQ(info.registerFileDivisor, 4u);
    }
}

}  // namespace
