/*
 * Checks the codec that turns a decoded instruction into four 32-bit words and back. Table rows
 * built with McInst are encoded by a codec made from a Chip's features, and the results are
 * compared as text from the two describe functions. Handwritten words fix the layout in both
 * directions, round trips and random words then cover more operands, and a table of spoiled
 * instructions checks what must be refused. The last tests check a feature held by the process,
 * the number of known operations and the search for free source slots. The tables are constants
 * shared by the tests, so a test that has to change a row or a chip works on a copy.
 */
#include <gtest/gtest.h>

#include <functional>
#include <initializer_list>
#include <random>
#include <set>
#include <sstream>

#include "bed/machine/code.h"
#include "codegen/mcode/fields.h"

namespace {

// A set of hardware features together with the codecs made from it. A codec is made from the
// features as they stand at that moment, so the tests call codec() after the last add or remove.
// Copies are independent, which lets a test take kFullChip and change one feature without touching
// the others' chip.
struct Chip {
    ztHW_CAPS caps = {};

    // Takes a braced list, so a table can write a chip as {feature, ...}. The memory size has to
    // be set besides the features: with a size of 0 an access flagged MC_MEM_LOCAL is refused,
    // which one of the reject cases relies on.
    Chip(std::initializer_list<uint32_t> features = {}) {
        for (uint32_t feature : features) ztHW_SetFeature(&caps, feature, 1);
        caps.localMemorySize = 32768;
    }
    void remove(uint32_t feature) { ztHW_SetFeature(&caps, feature, 0); }
    void add(uint32_t feature) { ztHW_SetFeature(&caps, feature, 1); }

    // dual16 is 1 for dual-16 code, where some instructions have another layout and narrower
    // limits. The codec is returned by value, so one chip can serve both modes side by side.
    TZC_MC_CODEC codec(uint32_t dual16 = 0) const {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &caps, dual16, 0);
        return codec;
    }
};

// Every feature that instructions ask for.
const Chip kFullChip = {TZC_HW_VISION_INSTS,     TZC_HW_IMG_ATOM,         TZC_HW_FMA,
                        TZC_HW_MANY_CONST_READS, TZC_HW_IMAGE_ANY_SOURCE, TZC_HW_MEMORY_DEST,
                        TZC_HW_BIG_ENDIAN_FLAG,  TZC_HW_UNALIGNED_FLAG,   TZC_HW_END_OF_BLOCK_BIT,
                        TZC_HW_MOVBIX_ANY_MASK};

// Turns the instruction into text so that one EXPECT_EQ compares all the printed fields and a
// failure shows which one differs. A field that is neither printed here nor shares storage with a
// printed one goes unnoticed by the tests, so a new field has to be added here as well.
std::string describe(const TZC_MC_DECODED_INST& d) {
    std::ostringstream text;
    const TZC_MC_INST_CONTROL& c = d.control;
    // The name is null for an operation the name table does not have, and streaming a null char
    // pointer is undefined, hence the question mark. std::hex stays in force for the rest of the
    // text: opcode 24 appears as 18.
    const char* name = mcOpcodeName(d.opcode, d.subOpcode);
    text << (name ? name : "?") << std::hex << " opcode " << d.opcode << '/' << d.subOpcode
         << "\ncondition " << c.condition << " type " << c.dataType << " rounding " << c.rounding
         << " pack " << c.pack << " denorm " << c.denorm << " thread " << c.thread << " skpHp "
         << c.skpHp << " sat " << c.saturate << " ebb " << c.endOfBlock << "\nwords " << c.word1
         << ' ' << c.word2 << ' ' << c.word3 << "\ndest " << d.hasDest << ": " << d.dest.reg
         << " hp " << d.dest.highPrecision << " mask " << d.dest.writeMask << " relative "
         << d.dest.relative << '\n';
    // Entries past sourceCount are left out, so what they hold cannot make two equal instructions
    // differ. A wrong count still shows, as a missing or an additional line.
    for (uint32_t i = 0; i < d.sourceCount; ++i) {
        const TZC_MC_SRC& s = d.sources[i];
        text << "source " << i << ": type " << s.type << " reg " << s.reg << " swizzle "
             << s.swizzle << " relative " << s.relative << " negate " << s.negate << " absolute "
             << s.absolute << " constant " << s.readsConstant << '\n';
    }
    return text.str();
}

// Fixed-width hexadecimal, so that differing words line up in a failure message. Four times eight
// digits, three spaces and the terminator take 36 of the 64 bytes.
std::string describe(const TZC_MC_INST& inst) {
    char text[64];
    snprintf(text, sizeof text, "%08x %08x %08x %08x", inst.word[0], inst.word[1], inst.word[2],
             inst.word[3]);
    return text;
}

// A swizzle has two bits per component, with the component read for x in the lowest two. 0x54 is
// 01 01 01 00 in binary: x reads x, and y, z and w read y. In the same way 0xE4 is the plain xyzw;
// placed at bit 22 it is the 0x39000000 of the rows below.
constexpr uint32_t kXxxx = 0x00, kYyyy = 0x55, kWwww = 0xFF, kXyyy = 0x54;

// Encoding.

struct WordCase {
    const char* name;
    // Serves as the input of the encoder and as the expected result of the decoder, so what McInst
    // fills in by itself must agree with what the decoder returns.
    McInst inst;
    // Expected words. Some values are split over several fields: register 300 is 0x12C, so its low
    // seven bits, 0x2C, stand from bit 16 of the first word on and its bit 8 is 0x01000000 of the
    // last. A float keeps only its upper 20 bits: 1.0 is 0x3F800000 and becomes 0x3F800, which is
    // spread over three fields of its source.
    TZC_MC_INST words;
    // Passed on to Chip::codec. The rows that leave it out are for ordinary code; the branch to
    // 1000 stands in the table in both modes because the target lies elsewhere in the last word.
    uint32_t dual16 = 0;
};

// The words are sums of the fields, worked out by hand from the layout of the instruction.
const WordCase kWordCases[] = {
    {"mul r1, r2, 1.0",
     McInst(MC_OP_MUL).to(1).from(mcTemp(2), mcFloat(1.0f)),
     {0x00000003 +      // opcode 3
          0x00001000 +  // destination valid
          0x00010000 +  // destination r1
          0x07800000,   // write mask xyzw
      0x00000004 +      // not packed
          0x00000800 +  // source 0 valid
          0x00002000 +  // r2
          0x39000000,   // swizzle xyzw
      0x00000040 +      // source 1 valid; 1.0 is 0x3F800, whose bits 0-8 are 0
          0x01F80000 +  // bits 9-16 of it: 0xFC
          0x02000000,   // bit 17
      0x00000007}},     // source 1 is an immediate of kind 0

    {"mov.gt r3.xy, r1, r2, r4",
     McInst(MC_OP_MOV).when(MC_COND_GT).to(3, 3).from(mcTemp(1), mcTemp(2), mcTemp(4)),
     {0x00000009 +       // opcode 9
          0x00000040 +   // condition 1
          0x00001000 +   // destination valid
          0x00030000 +   // r3
          0x01800000,    // xy
      0x00000004 +       // not packed
          0x00000800 +   // source 0 valid
          0x00001000 +   // r1
          0x39000000,    // xyzw
      0x00000040 +       // source 1 valid
          0x00000100 +   // r2
          0x01C80000,    // xyzw
      0x00000008 +       // source 2 valid
          0x00000040 +   // r4
          0x00390000}},  // xyzw

    {"select.nz.s32 r0.x, r1.x, r2.x, c5.x",
     McInst(MC_OP_SELECT)
         .when(MC_COND_NZ)
         .type(MC_TYPE_S32)
         .to(0, 1)
         .from(mcTemp(1, kXxxx), mcTemp(2, kXxxx), mcUniform(5, kXxxx)),
     {0x0000000F +       // opcode 15
          0x000002C0 +   // condition 11
          0x00001000 +   // destination valid, r0
          0x00800000,    // x
      0x00000004 +       // not packed; type 2: bit 0 clear
          0x00000800 +   // source 0 valid
          0x00001000,    // r1, xxxx
      0x00000040 +       // source 1 valid
          0x00000100 +   // r2
          0x40000000,    // type 2: bits 1-2 are 1
      0x00000008 +       // source 2 valid
          0x00000050 +   // register 5
          0x20000000}},  // a uniform

    {"branch.nz.u32 r7.x to 1000",
     McInst(MC_OP_BRANCH).when(MC_COND_NZ).type(MC_TYPE_U32).from(mcTemp(7, kXxxx), mcUint(1000)),
     {0x00000016 +      // opcode 22
          0x000002C0,   // condition 11
      0x00000004 +      // not packed
          0x00000800 +  // source 0 valid
          0x00007000 +  // r7
          0x00200000,   // type 5: bit 0
      0x80000000,       // type 5: bits 1-2 are 2
      0x0001F400}},     // 1000 from bit 7 on

    {"the same in dual-16 code",
     McInst(MC_OP_BRANCH).when(MC_COND_NZ).type(MC_TYPE_U32).from(mcTemp(7, kXxxx), mcUint(1000)),
     {0x000002D6, 0x00207804, 0x80000000,  // as above
      0x00000008 +                         // source 2 valid
          0x00001E80 +                     // bits 0-8 of 1000: 0x1E8
          0x00004000 +                     // bits 9-16: 1
          0x08000000 +                     // kind 2
          0x70000000},                     // immediate
     1},

    {"call 42",
     McInst(MC_OP_CALL).from(mcUint(42)),
     {0x00000014,          // opcode 20
      0, 0, 0x00001500}},  // 42 from bit 7 on

    {"store.u32.xy c3.x, 16, r5",
     McInst(MC_OP_STORE)
         .type(MC_TYPE_U32)
         .channels(3)
         .from(mcUniform(3, kXxxx), mcUint(16), mcTemp(5)),
     {0x00000033 +       // opcode 51
          0x01800000,    // xy, and no destination
      0x00000004 +       // not packed
          0x00000800 +   // source 0 valid
          0x00003000 +   // register 3, xxxx
          0x00200000,    // type 5: bit 0
      0x00000010 +       // source 0 is a uniform
          0x00000040 +   // source 1 valid
          0x00000800 +   // 16
          0x20000000 +   // kind 2
          0x80000000,    // type 5: bits 1-2
      0x00000007 +       // source 1 is an immediate
          0x00000008 +   // source 2 valid
          0x00000050 +   // r5
          0x00390000}},  // xyzw

    {"the same with destination r300.x",
     McInst(MC_PSEUDO_STORE)
         .type(MC_TYPE_U32)
         .to(300, 1)
         .from(mcUniform(3, kXxxx), mcUint(16), mcTemp(5)),
     {0x00000033 +                // opcode 51
          0x00001000 +            // destination valid
          0x002C0000 +            // bits 0-6 of 300: 0x2C
          0x00800000,             // x
      0x00203804, 0xA0000850,     // as above
      0x0039005F + 0x01000000}},  // bit 8 of 300

    {"texld with bias: r0, s4, r1.xy, r2.x",
     McInst(MC_PSEUDO_TEXLDB).to(0).from(mcSampler(4), mcTemp(1, kXyyy), mcTemp(2, kXxxx)),
     {0x00000018 +      // opcode 24
          0x00001000 +  // destination valid, r0
          0x07800000 +  // xyzw
          0x20000000,   // sampler 4
      0x00000720 +      // sampler swizzle xyzw
          0x00000800 +  // source 0 valid
          0x00001000 +  // r1
          0x15000000,   // xyyy
      0x00000040 +      // source 1 valid
          0x00000100,   // r2, xxxx
      0}},

    {"movbix.s32 b0.x, r3.x, 0",
     McInst(MC_OP_EXTENDED, MC_EXT_MOVBIX)
         .type(MC_TYPE_S32)
         .to(0, 1)
         .from(mcTemp(3, kXxxx), mcUint(0)),
     {0x0000003F +       // opcode 127: bits 0-5
          0x00001000 +   // destination valid
          0x00800000,    // x
      0x00000004 +       // not packed
          0x00000800 +   // source 0 valid
          0x00003000,    // r3
      0x00010000 +       // opcode bit 6
          0x00000040 +   // source 1 valid, value 0
          0x20000000 +   // kind 2
          0x40000000,    // type 2: bits 1-2 are 1
      0x00000007 +       // source 1 is an immediate
          0x00000008 +   // source 2 valid
          0x00000130 +   // extended opcode 19
          0x08000000 +   // kind 2
          0x70000000}},  // immediate

    {"lshift.u32 r2.y, r1.y, 3",
     McInst(MC_OP_LSHIFT).type(MC_TYPE_U32).to(2, 2).from(mcTemp(1, kYyyy), mcUint(3)),
     {0x00000019 +       // opcode 89: bits 0-5
          0x00001000 +   // destination valid
          0x00020000 +   // r2
          0x01000000,    // y
      0x00000004 +       // not packed
          0x00000800 +   // source 0 valid
          0x00001000 +   // r1
          0x15400000 +   // yyyy
          0x00200000,    // type 5: bit 0
      0x00010000 +       // opcode bit 6
          0x80000000,    // type 5: bits 1-2
      0x00000008 +       // the second source is in slot 2
          0x00000030 +   // 3
          0x08000000 +   // kind 2
          0x70000000}},  // immediate

    {"add.sat r1[a0.y].w, -|c2[aL].x|, r3",
     McInst(MC_OP_ADD)
         .with([](auto& control) { control.saturate = 1; })
         .to(1, 8, MC_REL_A0_Y)
         .from(mcNegated(mcAbsolute(mcIndexed(mcUniform(2, kXxxx), MC_REL_LOOP))), mcTemp(3)),
     {0x00000001 +       // opcode 1
          0x00000800 +   // saturate
          0x00001000 +   // destination valid
          0x00004000 +   // a0.y
          0x00010000 +   // r1
          0x04000000,    // w
      0x00000004 +       // not packed
          0x00000800 +   // source 0 valid
          0x00002000 +   // register 2
          0x40000000 +   // negate
          0x80000000,    // absolute
      0x00000005 +       // aL
          0x00000010,    // a uniform
      0x00000008 +       // source 2 valid
          0x00000030 +   // r3
          0x00390000}},  // xyzw

    {"vx_iadd.u8 r3.{2, 5}, r1, r2, state 0x123, source bin 5",
     McInst(MC_OP_ZEMI, MC_VX_IADD)
         .type(MC_TYPE_U8)
         .with([](auto& control) { control.zemiState = 0x123, control.sourceBin = 5; })
         .to(3, 2, 4)  // first component and count
         .from(mcTemp(1, 0), mcTemp(2)),
     {0x00000005 +      // opcode 69: bits 0-5
          0x00001000 +  // destination valid
          0x00004000 +  // sub-opcode 2
          0x00030000 +  // r3
          0x01000000 +  // first component 2
          0x28000000,   // last component 5
      0x0000048C +      // state
          0x00000800 +  // source 0 valid
          0x00001000 +  // r1
          0x00200000 +  // type 7: bit 0
          0x01400000,   // source bin
      0x00010000 +      // opcode bit 6
          0x00000040 +  // source 1 valid
          0x00000100 +  // r2
          0x01C80000 +  // xyzw
          0xC0000000,   // type 7: bits 1-2
      0}},
};

// Compares each direction with the handwritten words on its own. A field that the encoder and the
// decoder both misplace in the same way would pass a round trip, but not this test.
TEST(McCodec, WritesEveryFieldWhereTheHardwareReadsIt) {
    for (const WordCase& row : kWordCases) {
        SCOPED_TRACE(row.name);
        // The codec is made per row, since the mode can change from row to row.
        const TZC_MC_CODEC codec = kFullChip.codec(row.dual16);
        TZC_MC_INST inst;
        // EXPECT rather than ASSERT, so that a row that fails does not keep the later rows from
        // running.
        EXPECT_EQ(tzcMC_EncodeInst(&codec, &row.inst, &inst), 1u);
        EXPECT_EQ(describe(inst), describe(row.words));

        TZC_MC_DECODED_INST decoded;
        // Decodes the expected words and not those just encoded, so a fault of the encoder cannot
        // hide or cause one here.
        EXPECT_EQ(tzcMC_DecodeInst(&codec, &row.words, &decoded), 1u);
        EXPECT_EQ(describe(decoded), describe(static_cast<const TZC_MC_DECODED_INST&>(row.inst)));
    }
}

// Round trips of what the words above do not cover.

auto word1(uint32_t value) {
    // Gives a function for McInst::with, which applies it to the control fields. It captures by
    // value because the parameter is gone by the time the function is called.
    return [=](TZC_MC_INST_CONTROL& control) { control.word1 = value; };
}
auto words(uint32_t first, uint32_t second, uint32_t third = 0) {
    // Sets all three words at once. With third left out word3 becomes 0, so this overwrites
    // whatever an earlier call put there.
    return [=](TZC_MC_INST_CONTROL& control) {
        control.word1 = first, control.word2 = second, control.word3 = third;
    };
}
auto thread(uint32_t value) {
    // Selects the thread or threads of a dual-16 instruction. The rows for memory accesses,
    // texture loads and conversions in that mode name a single thread with it.
    return [=](TZC_MC_INST_CONTROL& control) { control.thread = value; };
}

const McInst kRoundTrips[] = {
    McInst(MC_OP_NOP),
    McInst(MC_OP_BARRIER),
    McInst(MC_OP_MAD).to(511).with(word1(1)).from(mcTemp(1), mcUniform(511), mcFloat(-0.375f)),
    McInst(MC_OP_FMA).to(0).from(mcTemp(1), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_ATOM_CMP_XCHG)
        .type(MC_TYPE_U32)
        .to(2, 1)
        .with([](auto& c) { c.skpHp = 1, c.denorm = 1, c.memoryFlags = MC_MEM_LOCAL; })
        .from(mcTemp(1), mcUint(4), mcTemp(3, 0x44)),
    McInst(MC_OP_LOAD_ATTR).to(4).with(words(3, 1)).from(mcTemp(1), mcUint(4), mcTemp(3)),
    McInst(MC_OP_CLAMP0_MAX).to(4).from(mcTemp(1), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_CLAMP0_MAX).to(4).from(mcTemp(1), mcTemp(2)),
    McInst(MC_OP_MOV).to(4).from(mcInt(0xFFFFB)),
    McInst(MC_OP_MOV).to(4).when(MC_COND_SELMSB).from(mcTemp(2), mcTemp(3)),
    McInst(MC_OP_MOV).to(4).when(MC_COND_NOTHLP).from(mcTemp(2)).with([](auto& c) {
        // Three control fields are set in one instruction, so that one written over another would
        // show in the comparison.
        c.rounding = MC_ROUND_NEAREST_EVEN, c.pack = 0, c.denorm = 1;
    }),
    McInst(MC_OP_SELECT).to(1).from(mcTemp(2), mcTemp(3)),
    McInst(MC_OP_MOVAI).type(MC_TYPE_S32).to(0, 8).from(mcTemp(2, kXxxx)),
    McInst(MC_OP_DP4).to(1, 8).with(word1(1)).from(mcTemp(1), mcUniform(3, kXxxx)),
    McInst(MC_OP_EXTENDED, MC_EXT_LDEXP).to(1).from(mcTemp(1), mcTemp(2)),
    McInst(MC_OP_EXTENDED, MC_EXT_RESTART),
    McInst(MC_OP_TEXKILL).when(MC_COND_LT).from(mcTemp(2, kWwww), mcUniform(3, kYyyy)),
    McInst(MC_OP_SET).to(1).when(MC_COND_UC).type(MC_TYPE_U32).from(mcTemp(2), mcTemp(3)),
    McInst(MC_OP_IADDSAT).to(1).type(MC_TYPE_S32).from(mcTemp(2), mcTemp(3)),
    McInst(MC_OP_DIV).to(1, 3).from(mcTemp(2, kXxxx), mcTemp(3, kYyyy)),
    McInst(MC_OP_NORM_DP3).to(1).with(word1(1)).from(mcTemp(2)),
    McInst(MC_OP_EXTENDED, MC_EXT_BIT_FINDMSB).type(MC_TYPE_U32).to(1).from(mcTemp(2)),
    McInst(MC_OP_RSQ).to(1, 4).from(mcTemp(2, kYyyy)),
    McInst(MC_OP_PACK).to(1).with(word1(0xA5)).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_TEXLD).to(1).from(mcIndexed(mcSampler(31), MC_REL_A0_X), mcTemp(2)),
    McInst(MC_PSEUDO_TEXLDL).to(1).from(mcSampler(0), mcTemp(2), mcFloat(0)),
    McInst(MC_PSEUDO_TEXLDL_PCF).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_TEXLDB_PCF).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_TEXLD_PCF).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3)),
    McInst(MC_PSEUDO_TEXLD_GATHER).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3)),
    McInst(MC_PSEUDO_TEXLD_GATHER_PCF).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_TEXLD_U).to(1).from(mcSampler(0), mcTemp(2), mcUint(3)),
    McInst(MC_PSEUDO_TEXLD_U_L).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcUint(0x1000)),
    McInst(MC_PSEUDO_TEXLD_U_B).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcUint(0x2000)),
    McInst(MC_OP_TEXLDD).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_EXTENDED, MC_EXT_TEXLD_FETCH_MS).to(1).from(mcSampler(1), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_LOAD)
        .to(2, 7)
        .type(MC_TYPE_UNORM8)
        .with([](auto& c) {
            // Sets the memory flags together with the neighbouring control fields, so that a flag
            // that spills into another field is found. MC_MEM_LOCAL needs a chip with local
            // memory, which each Chip has unless a test takes it away.
            c.memoryFlags = MC_MEM_LOCAL | MC_MEM_UNALIGNED | MC_MEM_BIG_ENDIAN;
            // 5 is 101 in binary, so a shift field cut to two bits would come back as 1.
            // Saturation is accepted with a type like this because it is a memory access.
            c.offsetShift = 5, c.offsetTimes3 = 1, c.saturate = 1, c.denorm = 1;
        })
        .from(mcUniform(2, 0xA4), mcTemp(3, kXxxx)),
    McInst(MC_OP_IMG_LOAD)
        .to(2)
        .type(MC_TYPE_F16)
        .with([](auto& c) { c.skpHp = 1, c.denorm = 1; })
        .from(mcUniform(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_IMG_LOAD)
        .to(2, 1, 15)  // components 1 to 15
        .with(word1(MC_MEM_ZEMI))
        .from(mcUniform(2), mcTemp(3)),
    McInst(MC_OP_IMG_STORE)
        .channels(3)
        .with(word1(MC_MEM_ZEMI))
        .from(mcUniform(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_IMG_STORE_3D).to(4, 3).from(mcUniform(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_STOREP).to(4, 3).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_IMG_ATOM).to(4, 1).with(words(0, 6, 1)).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_STORE_ATTR).channels(5).with(words(2, 1)).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_PSEUDO_STORE_ATTR).to(8, 5).with(words(2, 1)).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_SELECT_MAP).to(8).with(words(9, 1)).from(mcTemp(2), mcTemp(3), mcTemp(4)),
    McInst(MC_OP_BRANCH).when(MC_COND_LE).from(mcTemp(1), mcTemp(2), mcUint(0xFFFFF)),
    McInst(MC_OP_BRANCH_ANY).when(MC_COND_LE).from(mcTemp(1), mcTemp(2), mcInt(5)),
    McInst(MC_OP_BRANCH).from(mcTemp(9)),
    McInst(MC_OP_CALL).type(MC_TYPE_U32).from(mcTemp(9, kXxxx)),
    McInst(MC_OP_LOOP).from(mcUniform(1), mcUint(77)),
    McInst(MC_OP_EXTENDED, MC_EXT_EMIT).to(3).with(words(1, 1)).from(mcTemp(1), mcTemp(2)),
    McInst(MC_OP_CONV).to(3).with(words(1, 1, 1)).from(mcTemp(1), mcUint(2)),
    McInst(MC_OP_ZEMI, MC_VX_DP16X1)
        .type(MC_TYPE_U16)
        .to(3, 0, 8)
        .with(words(0x1FF, 15, 1))
        .from(mcTemp(1, 0), mcTemp(2),
              [] {
                  // The source needs a flag that mcRegister is not given here, so a function
                  // called on the spot builds it and hands the finished value to from().
                  TZC_MC_SRC block = mcRegister(MC_SRC_HIGH_TEMP, 8);
                  block.readsConstant = 1;
                  return block;
              }()),
    McInst(MC_OP_ZEMI, MC_VX_VERT_MIN3)
        .type(MC_TYPE_F16)
        .to(3, 0, 8)
        .from(mcTemp(1, 0), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_ZEMI, MC_VX_SCATTER)
        .channels(4)
        .with(words(0x0F0, 3))
        .from(mcTemp(1, 0), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_ZEMI, MC_PSEUDO_VX_SCATTER).to(7, 4, 2).from(mcTemp(1, 0), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_CMPLX, MC_COMPLEX_MAD).to(3).from(mcTemp(1), mcTemp(2), mcTemp(3)),
    McInst(MC_OP_CMPLX, MC_COMPLEX_MUL).to(3).from(mcTemp(1), mcTemp(2)),
};

// Instructions for the dual-16 codec. Registers end at 127 there, since only seven bits are
// available, and immediates of arithmetic are of the packed 16-bit kind. 0x3C00 is 1.0 as a half.
const McInst kDual16RoundTrips[] = {
    McInst(MC_OP_ADD).to(127).from(mcRegister(MC_SRC_HIGH_TEMP, 3), mcTemp(2)).with([](auto& c) {
        c.thread = MC_THREAD_1, c.word3 = 1;
    }),
    McInst(MC_OP_MOV).type(MC_TYPE_F16).to(1).from(mcImmediate(MC_IMM_PACKED16, 0x3C00)),
    McInst(MC_OP_LOAD).type(MC_TYPE_U32).to(1).with(thread(MC_THREAD_0)).from(mcTemp(1), mcUint(4)),
    McInst(MC_PSEUDO_TEXLD).to(1).with(thread(MC_THREAD_1)).from(mcSampler(1), mcTemp(1)),
    McInst(MC_OP_CONV).to(1).with(thread(MC_THREAD_1)).from(mcTemp(1), mcUint(2)),
    McInst(MC_OP_BRANCH).when(MC_COND_LT).from(mcTemp(1), mcTemp(2), mcUint(0xFFFFF)),
    McInst(MC_OP_BRANCH).with(thread(MC_THREAD_1)).from(mcTemp(2)),
};

// Encodes the instruction, decodes the result and expects the same description. The parameter is a
// copy because the function may fill in a range first, and it takes the decoded base type, so the
// tables' McInst rows can be passed directly.
void expectRoundTrip(const TZC_MC_CODEC& codec, TZC_MC_DECODED_INST inst) {
    // Where a range is written the second number of the short notation is its length.
    if (!inst.hasDest && (inst.opcode == MC_OP_ZEMI || inst.control.memoryFlags == MC_MEM_ZEMI)) {
        // channels() gives only one number, while a range has a first component and a length, so
        // the length is supplied here. The vx_scatter row with channels(4) is one that needs it.
        // With a destination, to() has already given both numbers.
        inst.dest.rangeCount = 3;
    }
    // Names the instruction in the failures that follow, since the tables have no titles of their
    // own.
    SCOPED_TRACE(describe(inst));
    TZC_MC_INST encoded;
    // A failed ASSERT leaves this function only; the loop of the caller goes on with the next
    // instruction.
    ASSERT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 1u);
    TZC_MC_DECODED_INST decoded;
    ASSERT_EQ(tzcMC_DecodeInst(&codec, &encoded, &decoded), 1u);
    EXPECT_EQ(describe(decoded), describe(inst));
}

// Runs both round-trip tables, each with the codec of its mode, and then two texture loads that
// need one feature more than kFullChip has.
TEST(McCodec, DecodesWhatItEncoded) {
    const TZC_MC_CODEC codec = kFullChip.codec(), dual16 = kFullChip.codec(1);
    // All others can carry the mark of a block's end.
    const std::set<uint32_t> unmarked = {MC_OP_SELECT_MAP, MC_OP_BRANCH, MC_OP_BRANCH_ANY,
                                         MC_OP_CALL,       MC_OP_LOOP,   MC_OP_ZEMI};
    // Taken by value, as the next line changes the instruction and the table is constant.
    for (McInst inst : kRoundTrips) {
        // The look-up goes by the opcode of the decoded instruction, so a pseudo-opcode is not
        // found in the set and gets the mark. A new row whose layout has no room for the mark
        // needs its opcode in the set, or the comparison fails.
        inst.control.endOfBlock = !unmarked.contains(inst.opcode);
        expectRoundTrip(codec, inst);
    }
    // These run as they stand in the table, without the mark being set.
    for (const McInst& inst : kDual16RoundTrips) expectRoundTrip(dual16, inst);

    // A copy, so that the additional feature does not reach the other tests, which all share
    // kFullChip.
    Chip floatFetch = kFullChip;
    floatFetch.add(TZC_HW_TEXLD_U);
    const TZC_MC_CODEC fetch = floatFetch.codec();
    expectRoundTrip(fetch,
                    McInst(MC_PSEUDO_TEXLD_U_F_B).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3)));
    expectRoundTrip(fetch, McInst(MC_PSEUDO_TEXLD_U_F_B_BIAS)
                               .to(1)
                               .from(mcSampler(0), mcTemp(2), mcTemp(3), mcTemp(4)));
}

// Whatever a word decodes to, encoding that and decoding again must change nothing.
TEST(McCodec, KeepsTheMeaningOfRandomWords) {
    // The seed is fixed and the sequence of mt19937 is laid down by the standard, so a failure
    // comes back at the same word on each run.
    std::mt19937 random(1);
    const TZC_MC_CODEC codecs[] = {kFullChip.codec(), kFullChip.codec(1)};
    uint32_t accepted = 0;
    for (uint32_t i = 0; i < 100000; ++i) {
        TZC_MC_INST inst;
        for (uint32_t& word : inst.word) word = random();
        // Marks the first two source slots as used. Left to chance, both bits would be set in only
        // about a quarter of the words.
        mcSet(inst, kMcSlots[0].valid, 1);
        mcSet(inst, kMcSlots[1].valid, 1);
        // Even rounds use ordinary code and odd ones dual-16 code, which gives each mode 50000
        // words.
        const TZC_MC_CODEC& codec = codecs[i % 2];
        TZC_MC_DECODED_INST first, second;
        // Most of the work is in the words that decode; a refused one says nothing about keeping
        // the meaning. The count at the end guards against refusing too many.
        if (!tzcMC_DecodeInst(&codec, &inst, &first)) continue;
        TZC_MC_INST again;
        // A branch or call may come in another form than the one that is written.
        const uint32_t opcode = mcGetOpcode(&inst), sub = mcGetSubOpcode(opcode, &inst);
        // The last argument tells whether the words or the decoded instruction are examined. If
        // the two categories differ, the encoder would choose another layout than the one the
        // random words came in, so the comparison is skipped.
        if (_tzcMC_GetCategory(&codec, opcode, sub, &inst, 1) !=
            _tzcMC_GetCategory(&codec, first.opcode, first.subOpcode, &first, 0)) {
            continue;
        }
        // What the encoder sets to the only possible value.
        if (first.opcode == MC_OP_MULLO) first.control.rounding = MC_ROUND_ZERO;
        // A random word can hold any condition here, but the encoder writes only this one. Without
        // the change first would keep the random value, second would have the fixed one, and the
        // descriptions would differ.
        if (first.opcode == MC_OP_EXTENDED) first.control.condition = MC_COND_ALWAYS;
        for (TZC_MC_SRC& src : first.sources) {
            const bool isImmediate = src.type == MC_SRC_IMMEDIATE;
            // A packed immediate means its low 16 bits only, so bits above them are dropped before
            // the comparison: 0x53C00 becomes 0x3C00.
            if (isImmediate && src.immediateKind == MC_IMM_PACKED16) src.value &= 0xFFFF;
        }
        // The encoder may refuse an instruction that the decoder took, and this is not counted as
        // a failure. What it does accept must decode again, as the next assertion demands.
        if (!tzcMC_EncodeInst(&codec, &first, &again)) continue;
        ++accepted;
        ASSERT_EQ(tzcMC_DecodeInst(&codec, &again, &second), 1u);
        // Works in one direction only: a destination that second has gained is tolerated, while
        // one that got lost still makes the descriptions differ.
        first.hasDest |= second.hasDest;  // a texture load always has one
        // Stops at the first difference, as a single fault could otherwise be reported thousands
        // of times. The original words are printed too, because first has been adjusted since it
        // was decoded.
        ASSERT_EQ(describe(second), describe(first)) << describe(inst);
    }
    // Keeps the test from passing emptily: if the decoder or encoder refused nearly everything,
    // the loop would compare next to nothing. At least 10001 of the 100000 words must get through.
    EXPECT_GT(accepted, 10000u);
}

// Fixed roundings.
TEST(McCodec, RoundsTowardZeroWhereTheHardwareMust) {
    // The expected rounding is 1 for toward zero. The two rows for MC_OP_SIN show that the feature
    // makes the difference, and MC_OP_EXP keeps 0 in spite of the feature, so the rule must not be
    // widened to all such functions.
    const struct {
        uint32_t opcode, feature, rounding;
    } rows[] = {
        {MC_OP_MULLO, 0, 1},
        {MC_OP_SIN, 0, 0},
        {MC_OP_SIN, TZC_HW_DIV_TRIG_PI, 1},
        {MC_OP_DIV, TZC_HW_DIV_TRIG_PI, 1},
        {MC_OP_EXP, TZC_HW_DIV_TRIG_PI, 0},
    };
    for (const auto& row : rows) {
        // The chip gets just the row's feature instead of kFullChip, so that no other feature can
        // influence the rounding.
        const Chip chip = {row.feature};
        const TZC_MC_CODEC codec = chip.codec();
        // The row's rounding is not asked for here. What comes back after decoding is therefore
        // the encoder's own choice for this opcode and chip.
        const McInst inst = McInst(row.opcode).to(1).from(mcTemp(1));
        TZC_MC_INST encoded;
        TZC_MC_DECODED_INST decoded;
        ASSERT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 1u);
        ASSERT_EQ(tzcMC_DecodeInst(&codec, &encoded, &decoded), 1u);
        EXPECT_EQ(decoded.control.rounding, row.rounding) << mcOpcodeName(row.opcode, 0);
    }
}

// Hands the same destination to both kinds of store. The plain one has no room for the register
// and must drop it, yet must keep the write mask, which for a store says which channels go to
// memory. This also covers tzcMC_MakeAndEncodeInst, which takes the parts of an instruction
// separately.
TEST(McCodec, GivesPlainStoresNoDestination) {
    const TZC_MC_CODEC codec = kFullChip.codec();
    // Register 4 with channels x and y; the mask is 3 so that it can be told from the full mask of
    // 15.
    const TZC_MC_DEST dest = {.reg = 4, .writeMask = 3};
    const TZC_MC_SRC sources[] = {mcTemp(1), mcUint(0), mcTemp(2)};
    TZC_MC_INST_CONTROL control = {};
    control.pack = 1;
    // The casts give the braced list one element type, which the loop needs in order to deduce it.
    for (const uint32_t opcode : {uint32_t{MC_OP_STORE}, uint32_t{MC_PSEUDO_STORE}}) {
        TZC_MC_INST inst;
        TZC_MC_DECODED_INST decoded;
        ASSERT_EQ(tzcMC_MakeAndEncodeInst(&codec, opcode, 0, &control, &dest, sources, 3, &inst),
                  1u);
        ASSERT_EQ(tzcMC_DecodeInst(&codec, &inst, &decoded), 1u);
        EXPECT_EQ(decoded.opcode, opcode);
        // The two opcodes differ in the decoded form only by whether a destination is present, so
        // the decoder has to tell them apart by this.
        EXPECT_EQ(decoded.hasDest, opcode == MC_PSEUDO_STORE);
        EXPECT_EQ(decoded.dest.writeMask, 3u);
    }
}

// Rejections.

struct RejectCase {
    // Short wording of the rule, printed when the row fails. Several continue the sentence of the
    // row before, so the order of the rows matters for reading them.
    const char* rule;
    // Must be accepted on the row's chip as it stands; otherwise the later refusal would prove
    // nothing.
    McInst good;
    // Breaks the one rule by changing the instruction, the chip or both. It receives copies, so
    // the table stays as it is.
    std::function<void(TZC_MC_DECODED_INST&, Chip&)> spoil;
    uint32_t dual16 = 0;
    // Initialized from kFullChip, which has to be defined above the table: objects in one source
    // file are initialized in the order of their definitions.
    Chip chip = kFullChip;
};

// Starting points for several rows. A row that needs a variation writes McInst(kAdd) and changes
// that copy.
const McInst kAdd = McInst(MC_OP_ADD).to(1).from(mcTemp(2), mcTemp(3));
// Both sources read the same register, which counts as a single constant. Changing one of them to
// another register or giving it an index makes it two.
const McInst kTwoUniforms = McInst(MC_OP_ADD).to(1).from(mcUniform(2), mcUniform(2));
// Writes eight components from component 0 on, that is 0 to 7.
const McInst kVision = McInst(MC_OP_ZEMI, MC_VX_IADD).to(1, 0, 8).from(mcTemp(2), mcTemp(3));

auto setOpcode(uint32_t opcode) {
    // Only the opcode changes and the operands stay, so the good instruction should have operands
    // that do not break some other rule under the new opcode.
    return [=](TZC_MC_DECODED_INST& inst, Chip&) { inst.opcode = opcode; };
}
auto setType(uint32_t type) {
    return [=](TZC_MC_DECODED_INST& inst, Chip&) { inst.control.dataType = type; };
}
auto removeFeature(uint32_t feature) {
    // Leaves the instruction alone. It takes effect because the test makes a new codec after
    // spoiling.
    return [=](TZC_MC_DECODED_INST&, Chip& chip) { chip.remove(feature); };
}

// Each row goes from an accepted instruction to a refused one by as small a step as possible, so
// that the refusal can be put down to the rule. For limits this means the last valid value and the
// next one: register 511 and 512, sampler 31 and 32, target 0xFFFFF and 0x100000.
const RejectCase kRejectCases[] = {
    {"saturation is for floats", McInst(kAdd).with([](auto& c) { c.saturate = 1; }),
     setType(MC_TYPE_S32)},
    {"except in conversions and memory accesses",
     McInst(MC_OP_LOAD).type(MC_TYPE_S32).to(1).from(mcTemp(2), mcUint(0)).with([](auto& c) {
         // A saturated integer load is valid. When only the opcode turns into an addition, the
         // integer type and the saturation remain, which is what the first row forbids.
         c.saturate = 1;
     }),
     [](auto& inst, Chip&) { inst.opcode = MC_OP_ADD; }},
    {"no arithmetic on halves", kAdd, setType(MC_TYPE_F16)},
    {"a half is moved for both threads of dual-16 code only",
     McInst(MC_OP_MOV).type(MC_TYPE_F16).to(1).from(mcTemp(2)),
     [](auto& inst, Chip&) { inst.control.thread = MC_THREAD_0; }, 1},
    {"vx_clamp takes halves on VX2 only",
     McInst(MC_OP_ZEMI, MC_VX_MAG_PHASE).type(MC_TYPE_F16).to(1, 0, 8).from(mcTemp(2), mcTemp(3)),
     [](auto& inst, Chip&) { inst.subOpcode = MC_VX_CLAMP; }},
    {"the median of a row is the last operation on halves",
     McInst(MC_OP_ZEMI, MC_VX_HORZ_MED3).type(MC_TYPE_F16).to(1, 0, 8).from(mcTemp(2)),
     [](auto& inst, Chip&) { inst.subOpcode = MC_VX_GATHER; }},

    {"dual-16 code calls nothing", kAdd, setOpcode(MC_OP_RET), 1},
    {"one thread at a time in memory accesses",
     McInst(MC_OP_LOAD).to(1).with(thread(MC_THREAD_0)).from(mcTemp(2), mcTemp(3)),
     [](auto& inst, Chip&) { inst.control.thread = MC_THREAD_BOTH; }, 1},
    {"two threads share packed immediates",
     McInst(MC_OP_ADD).to(1).from(mcTemp(2), mcImmediate(MC_IMM_PACKED16, 5)),
     [](auto& inst, Chip&) { inst.sources[1] = mcUint(5); }, 1},
    {"seven register bits in dual-16 code", McInst(kAdd).to(127),
     [](auto& inst, Chip&) { inst.dest.reg = 128; }, 1},
    {"unsigned targets in dual-16 code", McInst(MC_OP_BRANCH).from(mcUint(5)),
     [](auto& inst, Chip&) { inst.sources[0] = mcInt(5); }, 1},
    {"no first word for dual-16 branches", McInst(MC_OP_BRANCH).from(mcUint(5)),
     [](auto& inst, Chip&) { inst.control.word1 = 1; }, 1},
    {"an immediate type code for dual-16 conversions",
     McInst(MC_OP_CONV).to(1).with(thread(MC_THREAD_0)).from(mcTemp(2), mcUint(5)),
     [](auto& inst, Chip&) { inst.sources[1] = mcTemp(5); }, 1},

    {"absolute values are floats", McInst(MC_OP_ADD).to(1).from(mcAbsolute(mcTemp(2)), mcTemp(3)),
     setType(MC_TYPE_S32)},
    {"one constant register", kTwoUniforms,
     [](auto& inst, Chip& chip) {
         // Two different registers are allowed while the chip can read many constants, so the
         // feature has to go as well for the rule to apply.
         inst.sources[1].reg = 3;
         chip.remove(TZC_HW_MANY_CONST_READS);
     }},
    {"and no index on it", kTwoUniforms,
     [](auto& inst, Chip& chip) {
         // The register number stays the same in both sources; the index alone is enough to make
         // them different constants.
         inst.sources[1].relative = MC_REL_A0_X;
         chip.remove(TZC_HW_MANY_CONST_READS);
     }},
    {"one constant block in vision instructions on every chip",
     McInst(kVision).from(mcUniform(2), mcUniform(3)),
     [](auto& inst, Chip&) { inst.control.word3 = 1; }},

    {"an atomic with a result reads one component",
     McInst(MC_OP_ATOM_ADD).type(MC_TYPE_U32).to(1, 1).from(mcTemp(2), mcUint(0), mcTemp(3, kYyyy)),
     [](auto& inst, Chip&) { inst.sources[2].swizzle = 0x44; }},
    {"a compare and exchange a pair",
     McInst(MC_OP_ATOM_CMP_XCHG)
         .type(MC_TYPE_U32)
         .to(1, 1)
         .from(mcTemp(2), mcUint(0), mcTemp(3, 0x44)),
     [](auto& inst, Chip&) { inst.sources[2].swizzle = 0xE4; }},
    {"an image is a uniform", McInst(MC_OP_IMG_LOAD).to(1).from(mcUniform(2), mcTemp(3)),
     [](auto& inst, Chip& chip) {
         // Again two changes: with TZC_HW_IMAGE_ANY_SOURCE present a temporary would be accepted
         // as the image.
         inst.sources[0] = mcTemp(2);
         chip.remove(TZC_HW_IMAGE_ANY_SOURCE);
     }},
    {"stores with a destination",
     McInst(MC_PSEUDO_STORE).to(1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     removeFeature(TZC_HW_MEMORY_DEST)},
    {"scatter with a destination",
     McInst(MC_OP_ZEMI, MC_PSEUDO_VX_SCATTER).to(1, 0, 1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     removeFeature(TZC_HW_MEMORY_DEST)},
    {"local memory", McInst(MC_OP_LOAD).to(1).with(word1(MC_MEM_LOCAL)).from(mcTemp(2), mcTemp(3)),
     [](auto&, Chip& chip) { chip.caps.localMemorySize = 0; }},

    {"vision instructions", kVision, removeFeature(TZC_HW_VISION_INSTS)},
    {"no swizzle on the first vision source", kVision,
     [](auto& inst, Chip& chip) {
         // This feature is a restriction and not an ability, so it is added here, and kFullChip
         // does not list it.
         inst.sources[0].swizzle = kYyyy;
         chip.add(TZC_HW_VISION_SOURCE0_LIMIT);
     }},
    {"a register pair needs a whole second source",
     McInst(kVision).from(mcRegister(MC_SRC_FACE, 2), mcTemp(3)),
     [](auto& inst, Chip&) { inst.sources[1].swizzle = kXxxx; }},
    {"vision products take a block of constants",
     McInst(MC_OP_ZEMI, MC_VX_DP2X16)
         .to(1, 0, 1)
         .from(mcTemp(2), mcTemp(3), mcRegister(MC_SRC_HIGH_TEMP, 4)),
     [](auto& inst, Chip&) { inst.sources[2].type = MC_SRC_UNIFORM; }},
    {"vision bit fields are unsigned",
     McInst(MC_OP_ZEMI, MC_VX_BIT_EXTRACT)
         .type(MC_TYPE_U16)
         .to(1, 0, 1)
         .from(mcTemp(2), mcTemp(3), mcTemp(4)),
     setType(MC_TYPE_S16)},
    {"eight components of vx_mul_shift",
     McInst(MC_OP_ZEMI, MC_VX_MUL_SHIFT).to(1, 0, 8).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     [](auto& inst, Chip&) { inst.dest.rangeCount = 9; }},
    {"seven of vx_bi_linear",
     McInst(MC_OP_ZEMI, MC_VX_BI_LINEAR).to(1, 0, 7).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     [](auto& inst, Chip&) { inst.dest.rangeCount = 8; }},
    {"the format of vx_atomic_add",
     McInst(MC_OP_ZEMI, MC_VX_ATOMIC_ADD)
         .type(MC_TYPE_U16)
         .to(1, 0, 1)
         .with(word1(6))
         .from(mcTemp(2), mcTemp(3), mcTemp(4)),
     [](auto& inst, Chip&) { inst.control.zemiState = 5; }},
    {"vision image accesses",
     McInst(MC_OP_IMG_LOAD).to(1, 0, 4).with(word1(MC_MEM_ZEMI)).from(mcUniform(2), mcTemp(3)),
     removeFeature(TZC_HW_VISION_INSTS)},

    {"fma", McInst(MC_OP_FMA).to(1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     removeFeature(TZC_HW_FMA)},
    {"halfmix", McInst(MC_OP_EXTENDED, MC_EXT_HALFMIX).to(1).from(mcTemp(2), mcTemp(3)),
     removeFeature(TZC_HW_FMA)},
    {"img_atom", McInst(MC_OP_IMG_ATOM).to(1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     removeFeature(TZC_HW_IMG_ATOM)},
    {"the mode of texld_u is an immediate",
     McInst(MC_PSEUDO_TEXLD_U_L).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3), mcUint(0x1000)),
     [](auto& inst, Chip&) { inst.sources[3] = mcTemp(4); }},
    {"movbix writes b0.x",
     McInst(MC_OP_EXTENDED, MC_EXT_MOVBIX).to(0, 3).from(mcTemp(2), mcUint(0)),
     removeFeature(TZC_HW_MOVBIX_ANY_MASK)},

    {"unknown operations", kAdd, setOpcode(MC_OP_RESERVED_71)},
    {"unknown pseudo-opcodes", kAdd, setOpcode(MC_PSEUDO_FIRST + 0x1F)},
    {"a sub-opcode in place of the opcode",
     McInst(MC_OP_ZEMI, MC_PSEUDO_VX_SCATTER).to(1, 0, 1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     setOpcode(MC_PSEUDO_VX_SCATTER)},
    {"unknown extended opcodes", McInst(MC_OP_EXTENDED, MC_EXT_FLUSH).to(1).from(mcTemp(2)),
     [](auto& inst, Chip&) { inst.subOpcode = 5; }},

    // Operands that have no place in the instruction would change its meaning if they were cut.
    {"nine register bits", McInst(kAdd).to(511), [](auto& inst, Chip&) { inst.dest.reg = 512; }},
    {"of a source as well", kAdd, [](auto& inst, Chip&) { inst.sources[0].reg = 0xFFFF; }},
    {"and of a scatter's",
     McInst(MC_OP_ZEMI, MC_PSEUDO_VX_SCATTER).to(1, 0, 1).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     [](auto& inst, Chip&) { inst.sources[1].reg = 0xFFFF; }},
    {"32 samplers", McInst(MC_PSEUDO_TEXLD).to(1).from(mcSampler(31), mcTemp(2)),
     [](auto& inst, Chip&) { inst.sources[0].reg = 32; }},
    {"a shadow lookup without its reference",
     McInst(MC_PSEUDO_TEXLD_PCF).to(1).from(mcSampler(0), mcTemp(2), mcTemp(3)),
     [](auto& inst, Chip&) { inst.sourceCount = 2; }},
    {"a bias that texld has no place for",
     McInst(MC_PSEUDO_TEXLD).to(1).from(mcSampler(0), mcTemp(2)),
     [](auto& inst, Chip&) { inst.sourceCount = 3; }},
    {"a sampler is no value", kAdd,
     [](auto& inst, Chip&) { inst.sources[1].type = MC_SRC_SAMPLER; }},
    {"an operand more than the condition compares",
     McInst(MC_OP_MOV).to(1).when(MC_COND_GT).from(mcTemp(2), mcTemp(3), mcTemp(4)),
     [](auto& inst, Chip&) { inst.control.condition = MC_COND_GZ; }},
    {"and in a branch", McInst(MC_OP_BRANCH).when(MC_COND_GT).from(mcTemp(2), mcTemp(3), mcUint(4)),
     [](auto& inst, Chip&) { inst.control.condition = MC_COND_GZ; }},
    {"20 bits of a target", McInst(MC_OP_CALL).from(mcUint(0xFFFFF)),
     [](auto& inst, Chip&) { inst.sources[0].value = 0x100000; }},
    {"component 15 is the last", McInst(kVision).to(1, 8, 8),
     [](auto& inst, Chip&) { inst.dest.rangeFirst = 9; }},
    {"nine bits of the first vision immediate", McInst(kVision).from(mcUint(511), mcTemp(3)),
     [](auto& inst, Chip&) { inst.sources[0].value = 512; }},
};

// Encodes each row twice, before and after spoiling. The first success shows that the instruction
// and chip were in order, so the second result comes from the spoiled part.
TEST(McCodec, RejectsWhatTheHardwareDoesNotHave) {
    for (const RejectCase& row : kRejectCases) {
        SCOPED_TRACE(row.rule);
        // Copies of the chip and the instruction, since spoil changes them and the row is
        // constant.
        Chip chip = row.chip;
        TZC_MC_DECODED_INST inst = row.good;
        TZC_MC_CODEC codec = chip.codec(row.dual16);
        TZC_MC_INST encoded;
        EXPECT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 1u) << describe(inst);

        row.spoil(inst, chip);
        // Made again because spoil may have changed the chip; without this the rows that take away
        // a feature would be judged by the old features.
        codec = chip.codec(row.dual16);
        EXPECT_EQ(tzcMC_EncodeInst(&codec, &inst, &encoded), 0u) << describe(inst);
        // encoded still holds the words of the successful call above, so zeros here show that a
        // refusal clears the output instead of leaving old words in it.
        EXPECT_EQ(describe(encoded), describe(TZC_MC_INST{}));
    }
}

// This one feature is the process's, not the codec's.
TEST(McCodec, ClampsHalvesOnVx2) {
    // Made before the feature is switched on and not made again, so the changed result below can
    // only come from the process's own capabilities.
    const TZC_MC_CODEC codec = kFullChip.codec();
    const McInst clamp = McInst(MC_OP_ZEMI, MC_VX_CLAMP)
                             .type(MC_TYPE_F16)
                             .to(1, 0, 8)
                             .from(mcTemp(2), mcTemp(3), mcTemp(4));
    TZC_MC_INST inst;
    // EXPECT and not ASSERT in this test: leaving early would skip the last line and keep the
    // feature on for the tests that follow.
    EXPECT_EQ(tzcMC_EncodeInst(&codec, &clamp, &inst), 0u);
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_VX2, 1);
    EXPECT_EQ(tzcMC_EncodeInst(&codec, &clamp, &inst), 1u);
    // The capabilities are shared by the whole process, and the reject table expects vx_clamp to
    // refuse halves without this feature, so it has to be switched off again.
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_VX2, 0);
}

// Tries all encodable opcodes and sub-opcodes and counts those that decode. The totals are fixed
// numbers, so adding an operation to the codec means raising the matching one here.
TEST(McCodec, KnowsEveryOperationOnce) {
    const TZC_MC_CODEC codec = kFullChip.codec();
    uint32_t known = 0;
    const auto count = [&](uint32_t opcode, uint32_t subOpcode) {
        // Everything except the opcode and sub-opcode is zero, so an operation must decode even
        // without operands to be counted.
        TZC_MC_INST inst = {};
        mcSetOpcode(opcode, &inst);
        mcSetSubOpcode(&codec, opcode, subOpcode, &inst);
        TZC_MC_DECODED_INST decoded;
        if (!tzcMC_DecodeInst(&codec, &inst, &decoded)) {
            // A refused instruction must leave opcode 0 behind; decoded is not initialized before
            // the call, so the decoder itself has to write it.
            EXPECT_EQ(decoded.opcode, 0u);
            return false;
        }
        ++known;
        // The decoder may answer with a pseudo-opcode, which has a number of its own, so it is
        // mapped back to the one in the words before comparing.
        EXPECT_EQ(mcEncodedOpcode(decoded.opcode), opcode);
        EXPECT_NE(mcOpcodeName(decoded.opcode, decoded.subOpcode), nullptr);
        return true;
    };
    for (uint32_t opcode = 0; opcode < MC_OPCODE_COUNT; ++opcode) {
        // These two only lead on to a sub-opcode, and their operations are counted by the two
        // loops below.
        if (opcode == MC_OP_EXTENDED || opcode == MC_OP_ZEMI) continue;
        const bool reserved = opcode == MC_OP_RESERVED_71 || opcode == MC_OP_RESERVED_126;
        EXPECT_EQ(count(opcode, 0), !reserved) << opcode;
    }
    // With the two reserved and the two skipped opcodes this makes 128, the range of the seven
    // opcode bits.
    EXPECT_EQ(known, 124u);
    // The result is not checked per number, since most sub-opcodes do not exist; the total after
    // the loop tells whether the right number was accepted.
    for (uint32_t sub = 0; sub < 256; ++sub) count(MC_OP_EXTENDED, sub);
    EXPECT_EQ(known, 124u + 11);
    // A sub-opcode here has six bits, hence 64 numbers, of which 32 are operations.
    for (uint32_t sub = 0; sub < 64; ++sub) count(MC_OP_ZEMI, sub);
    EXPECT_EQ(known, 124u + 11 + 32);
}

TEST(McCodec, FindsFreeSourceSlots) {
    const TZC_MC_CODEC codec = kFullChip.codec();
    TZC_MC_INST inst;
    ASSERT_EQ(tzcMC_EncodeInst(&codec, &kAdd, &inst), 1u);
    // Room for all slots, as an empty instruction reports each of them as free.
    uint32_t slots[kMcSlotCount];
    ASSERT_EQ(_tzcMC_GetFreeSrcSlots(&inst, slots), 1u);
    // An addition puts its second source in slot 2 and not in slot 1, so slot 1 is the one left
    // over.
    EXPECT_EQ(slots[0], 1u);
    const TZC_MC_INST empty = {};
    EXPECT_EQ(_tzcMC_GetFreeSrcSlots(&empty, slots), kMcSlotCount);
    const TZC_MC_SRC src = mcTemp(1);
    EXPECT_EQ(_tzcMC_EncodeSrcToSlot(&codec, &src, 0, 3, &inst), 0u);
}

}  // namespace
