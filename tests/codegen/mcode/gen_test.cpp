/*
 * Turns short shader texts into machine code and compares the printed result. Most tests are
 * tables of one instruction each, and further tests repeat a case after changing the chip, the
 * stage, compile flags or fields of the parsed instruction. Failures are checked twice, by the
 * error returned and by the nop left in place of the instruction. Two tests run the generator as a
 * pass with a worker and a call graph, and one prints the statistics of a hash table. Global
 * options and features outlive a test, so the tests that switch them on switch them off again.
 */
#include <gmock/gmock.h>

#include "analysis/call_graph.h"
#include "bed/refusal.h"
#include "codegen/mcode/gen_fixture.h"
#include "config/call_stack.h"
#include "support/hash_table.h"
#include "support/memory.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using testing::HasSubstr;
using tzc::firstInst;
using tzc::lastInst;

namespace {

// A shader text and what its last instruction must become. An empty text means that no machine
// code is made, and "error 1" that generating failed.
struct Row {
    const char* inst;
    const char* text;
};

// Swizzles move with the place of a value. In "MUL vec2 r1<2, vec2 r2<1, pair" the result goes to
// z and w, so the sources must be in those positions too: z reads r2.y and w reads r2.z. The
// unwritten positions repeat the first channel read, which gives r2.yyyz. The image offset <1, -2>
// is packed with five bits a part: 1 + (30 << 5) = 961.
TEST_F(McGen, TranslatesInstructions) {
    // Integers in place have 20 bits, so 524287 and -524288 still pass and their neighbours fail.
    // SUB becomes an add with the second source negated, which for a constant changes the number
    // itself. Packed types do that in their own width and fill 16 bits: 5 becomes 0xFFFB for
    // shorts, but 0xFB twice, 0xFBFB, for bytes. A scalar half is printed as an integer of its
    // bits, so 1.5 is 0x3E00 or 15872.
    const Row rows[] = {
        // moves and choices
        {"MOV vec4 r1, vec4 r2", "mov r1, r2"},
        {"MOV vec2 r1.zw, pair.xxyx", "mov r1.zw, c5.zzwz"},
        {"CMOV.gt r1, r2, r3, r4", "mov.gt r1.x, r2.x, r3.x, r4.x"},
        {"CMOV.nz r1, int r2, __undef, r4", "mov.nz.s32 r1.x, r2.x, r4.x"},
        {"SELECT.lt r1, r2, r3, r4", "select.lt.denorm r1.x, r2.x, r3.x, r4.x"},
        {"SELECT.lz vec2 r1, int r2.xx, uvec2 r3, uvec2 r4",
         "select.lz.denorm.s32 r1.xy, r2.x, r3.xy, r4.xy"},
        {"CMP.le r1, r2, r3, 1.0", "cmp.le.denorm r1.x, r2.x, r3.x, 1.000000"},
        {"SET.eq r1, int r2, int r3", "set.eq.s32 r1.x, r2.x, r3.x"},
        {"STEP r1, r2, r3", "set.le r1.x, r2.x, r3.x"},
        {"STEP.gt r1, r2, r3", "set.gt r1.x, r2.x, r3.x"},
        {"MOVA int temp(9).x{a0.<1}, int r1", "movai.s32 a0.y, r1.x"},
        {"MOVA temp(9).x{a0.<0}, r1", "movaf.f32 a0.x, r1.x"},
        // arithmetic, which differs for integers
        {"ADD int r1.rte, int r2, int -5", "add.rtne.s32 r1.x, r2.x, -5"},
        {"ADD int r1, int r2, int 524287", "add.s32 r1.x, r2.x, 524287"},
        {"ADD int r1, int r2, int 524288", "error 1"},
        {"ADD int r1, int r2, int -524288", "add.s32 r1.x, r2.x, -524288"},
        {"ADD int r1, int r2, int -524289", "error 1"},
        {"SUB r1.sat, r2, 0.5", "add.sat r1.x, r2.x, -0.500000"},
        {"SUB uint r1, uint r2, 5u", "add.u32 r1.x, r2.x, -5"},
        {"SUB r1, r2, r3.neg", "add r1.x, r2.x, r3.x"},
        {"NEG r1, r5", "mov r1.x, -r5.x"},
        {"NEG int r1, int r5", "add.s32 r1.x, 0, -r5.x"},
        {"ABS r1, r2.neg", "mov r1.x, |r2.x|"},
        {"ABS int r1, int r2", "iabs.s32 r1.x, r2.x"},
        {"SAT r1, r2", "mov.sat r1.x, r2.x"},
        {"MUL_Z r1, r2, r3", "mul.infX0To0 r1.x, r2.x, r3.x"},
        {"MUL int r1, int r2, int r3", "imullo0.s32 r1.x, r2.x, r3.x"},
        {"MAD uint r1, uint r2, uint r3, 7u", "imadlo0.u32 r1.x, r2.x, r3.x, 7"},
        {"DIV int r1, int r2, int r3", "idiv0.s32 r1.x, r2.x, r3.x"},
        {"DIV r1, r2, r3", "div r1.x, r2.x, r3.x"},
        {"SUB int r1.isat, int r2, int r3", "iaddsat.s32 r1.x, r2.x, -r3.x"},
        {"MUL uint r1.isat, uint r2, uint r3", "imullosat0.u32 r1.x, r2.x, r3.x"},
        {"MAD int r1.isat, int r2, int r3, int r4", "imadlosat0.s32 r1.x, r2.x, r3.x, r4.x"},
        {"IMADHI1 int r1.isat, int r2, int r3, int r4", "imadhisat1.s32 r1.x, r2.x, r3.x, r4.x"},
        {"IMADHI0 int r1, int r2, int r3, int r4", "imadhi0.s32 r1.x, r2.x, r3.x, r4.x"},
        {"IMADLO1 int r1, int r2, int r3, int r4", "imadlo1.s32 r1.x, r2.x, r3.x, r4.x"},
        {"IMADLO1 int r1.isat, int r2, int r3, int r4", "imadlosat1.s32 r1.x, r2.x, r3.x, r4.x"},
        {"DP2 r1, vec2 r2, vec2 r3.yx", "dp2 r1.x, r2.xyxy, r3.yxyx"},
        {"DSX r1, r2", "dsx r1.x, r2.x, r2.x"},
        {"CONV int r1.rtz, r2, 0u", "conv.rtz.s32 r1.x, r2.x, 0"},
        {"BITFIND_MSB int r1, int r2", "bit_findmsb.s32 r1.x, r2.x"},
        {"MUL r1, r2.abs.neg, -2.0", "mul r1.x, -|r2.x|, -2.000000"},
        {"MUL r1, r2.neg.abs, r3", "mul r1.x, |r2.x|, r3.x"},
        {"CMUL vec2 r1, vec2 r2.neg.abs, vec2 r3", "cmul r1.xy, -|r2.xy|, r3.xy"},
        // numbers in place: each type has its own way to lose a sign
        {"MUL int r1, int r2, int -5.abs", "imullo0.s32 r1.x, r2.x, 5"},
        {"MUL int r1, int r2, int 5.abs", "imullo0.s32 r1.x, r2.x, 5"},
        {"ADD short_P8 r1, short_P8 r2, short_P8 -5.abs", "add.s16 r1, r2, 0x5"},
        {"SUB short_P8 r1, short_P8 r2, short_P8 5", "add.s16 r1, r2, 0xFFFB"},
        {"ADD char_P16 r1, char_P16 r2, char_P16 -5.abs", "add.s8 r1, r2, 0x505"},
        {"SUB uchar_P16 r1, uchar_P16 r2, uchar_P16 5", "add.u8 r1, r2, 0xFBFB"},
        {"STORE half r5, uint memory, 0u, half -1.5.abs",
         "store.skpHp.denorm.f16.x c9.x, 0, 15872"},
        {"STORE half_P8 r5, uint memory, 0u, half_P8 1.5.neg",
         "storep.skpHp.denorm.f16 c9.x, 0, 0xBE00"},
        {"STORE bool_P2 r5, uint memory, 0u, bool_P2 true",
         "storep.skpHp.denorm.s8.xy c9.x, 0, 257"},
        {"MUL r1, r2, half 1.5", "mul r1.x, r2.x, 1.500000"},
        // types that are only passed on
        {"MOV int64 r1, int64 r2", "mov.s32 r1.x, r2.x"},
        {"MOV uint64 r1, uint64 r2", "mov.u32 r1.x, r2.x"},
        {"MOV snorm16 r1, snorm16 r2", "mov.s16 r1.x, r2.x"},
        {"MOV snorm8 r1, snorm8 r2", "mov.s8 r1.x, r2.x"},
        {"MOV unorm16 r1, unorm16 r2", "mov.u16 r1.x, r2.x"},
        {"MOV unorm8 r1, unorm8 r2", "mov.u8 r1.x, r2.x"},
        // places: a value may start at any channel, and what goes into it moves along
        {"MUL vec2 r1<2, vec2 r2<1, pair", "mul r1.zw, r2.yyyz, c5.zzzw"},
        {"DP3 r1<3, vec3 r2<1, vec3 r3", "dp3 r1.w, r2.yzw, r3.xyz"},
        {"MOV vec4 r1, c", "mov r1, c131"},
        {"MOV vec4 r1, list[3]", "mov r1, c23"},
        {"MOV vec4 r1, list[i.z]", "mov r1, c20[a0.z]"},
        // memory and images
        {"LOAD vec4 r1, uint memory, uint r2.ls2", "load.denorm.ls2 r1, c9.x, r2.x"},
        {"STORE vec2 temp(5), uint memory, 16u, vec2 r2",
         "store.skpHp.denorm.f32.xy c9.x, 16, r2.xy"},
        {"STORE vec2 r5<2, uint memory, 16u, vec2 r2",
         "store.skpHp.denorm.f32.zw c9.x, 16, r2.xxxy"},
        {"LOAD uchar_P4 r1, uint memory, uint r2", "loadp.denorm.u8 r1.x, c9.x, r2.x"},
        {"LOAD_L uint r1, uint r2, 4u", "load.denorm.local.u32 r1.x, r2.x, 4"},
        {"ATOMSUB int r1, uint memory, 0u, int r3", "atom_add.skpHp.s32 r1.x, c9.x, 0, -r3.x"},
        {"IMG_LOAD vec4 r1, floats, ivec2 r2, offset: <1, -2>, __undef",
         "img_load.skpHp.denorm.f32 r1, c40, r2.xy, 961"},
        {"IMG_STORE ivec4 temp(5), ints, ivec2 r2, ivec4 r3",
         "img_store.sat.skpHp.denorm.s32 c41, r2.xy, r3"},
        // textures
        {"TEXLD vec4 r1, tex[1], vec2 r2", "texld r1, s3, r2.xy"},
        {"TEXLD_BIAS vec4 r1, tex, vec2 r2, 1.0", "texldb r1, s2, r2.xy, 1.000000"},
        {"TEXLD_PCF r1, tex, vec2 r2, r3", "texld_pcf r1.x, s2, r2.xy, r3.x"},
        {"TEXLD_PCF r1, tex, vec2 r2", "texld r1.x, s2, r2.xy"},
        {"TEXLD_U_F_B vec4 r1, tex, vec2 r2, 1.0, 0x2001",
         "texld_u_f_b_bias r1, s2, r2.xy, 1.000000, 8193"},
        {"GET_SAMPLER_IDX int r1, tex[1], int r2", "add.s32 r1.x, 3, r2.x"},
        {"GET_SAMPLER_IDX r1, tex[1], r2", "add r1.x, 3.000000, r2.x"},
        {"LODQ vec2 r1, tex, vec2 r2", "lodq r1.xy, s2, r2.xy"},
        // the others
        {"KILL", "texkill"},
        {"KILL.lz r1", "texkill.lz r1.x"},
        {"MEM_BARRIER", "nop"},
        {"RET", "ret"},
        {"NOP", ""},
        {"FENCE", ""},
    };
    // The shader text is added to the message, since two rows may expect the same result.
    for (const auto& [inst, text] : rows) EXPECT_EQ(translate(inst), text) << inst;

    // A query of the level may come with the points to the right and below.
    readMain("TEXLD_G vec2 r1, tex, vec2 r2, vec2 r3, vec2 r4");
    // The parsed instruction already has the coordinate and both neighbours as sources, so a new
    // opcode is enough. With these two extra sources it becomes lodqg; the row in the table
    // without them gives lodq.
    lastInst(shader_->mainFunction)->opcode = NUR_OP_LODQ;
    EXPECT_EQ(translateLast(), "lodqg r1.xy, s2, r2.xy, r3.xy, r4.xy");
}

TEST_F(McGen, ConversionsSayWhichSideIsPacked) {
    // Reads bits 7 and 8 of the second word directly. As the cases below show, 0x80 stands for a
    // packed result and 0x100 for a packed source.
    const auto bitsOf = [&](const char* inst) {
        // Makes sure that a conversion came out before its words are looked at.
        EXPECT_THAT(translate(inst), HasSubstr("conv"));
        return lastInst(shader_->mainFunction)->machineCode->word[1] & 0x180;
    };
    EXPECT_EQ(bitsOf("CONV short_P2 r1, vec2 r2, 0u"), 0x80u);
    EXPECT_EQ(bitsOf("CONV vec2 r1, short_P2 r2, 3u"), 0x100u);
}

// A move is dropped when each channel it writes would get its own value back, or when its source
// is undefined. Swizzles go by position: r3.zw from r3.xyzw reads z and w and so changes nothing,
// while r3 from r3<1 reads y into x. A modifier on either side, or a condition, keeps the move.
TEST_F(McGen, LeavesOutMovesThatMoveNothing) {
    const Row rows[] = {
        {"MOV vec2 r3, vec2 r3", ""},
        {"MOV vec2 r3.zw, vec4 r3.xyzw", ""},
        {"MOV r3<2, r3<2", ""},
        {"MOV r3, __undef", ""},
        {"MOV vec2 r3, vec2 r3.yx", "mov r3.xy, r3.yx"},
        {"MOV r3, r3<1", "mov r3.x, r3.y"},
        {"MOV r3, r3.neg", "mov r3.x, -r3.x"},
        {"MOV r3.sat, r3", "mov.sat r3.x, r3.x"},
        {"CMOV.gt r3, r1, r2, r3", "mov.gt r3.x, r1.x, r2.x, r3.x"},
    };
    for (const auto& [inst, text] : rows) EXPECT_EQ(translate(inst), text) << inst;

    readMain("MOV r3, r3");
    // Set on the parsed instruction, this mark keeps even a move onto itself.
    lastInst(shader_->mainFunction)->isKept = 1;
    EXPECT_EQ(translateLast(), "mov r3.x, r3.x");
    lastInst(shader_->mainFunction)->isKept = 0;
    EXPECT_EQ(translateLast(), "");
    // An instruction without code has no position in the program, and this value says so.
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeIndex, UINT32_MAX);
    // The feature is global and not part of the fixture, so it has to be reset before the next
    // check.
    ztOPT_SetFeature(ztFEATURE_EXTRA_RA_STEP);
    EXPECT_EQ(translateLast(), "mov r3.x, r3.x");
    ztOPT_ResetFeature(ztFEATURE_EXTRA_RA_STEP);

    setChipFeature(chip_, TZC_HW_END_OF_BLOCK_BIT, true);
    // The end of a block is marked on an instruction, so the useless move stays to carry the mark.
    lastInst(shader_->mainFunction)->isEndOfBlock = 1;
    EXPECT_EQ(translateLast(), "mov.ebb r3.x, r3.x");
}

// The same shaders are translated twice, first for the chip as it comes and then with more
// features and a compile flag. The later half depends on the settings made in the middle.
TEST_F(McGen, FitsTheChipAndTheStage) {
    EXPECT_EQ(translate("STORE r5, uint memory, 0u, 1.0"),
              "store.skpHp.denorm.f32.x c9.x, 0, 1.000000");
    // A vertex shader has no neighbouring pixels from which to work out a level, so the level is
    // written out as 0.
    EXPECT_EQ(translate("TEXLD vec4 r1, tex, vec2 r2", "VK:vertex"),
              "texldl r1, s2, r2.xy, 0.000000");
    // Without a b0 register, the index of uniforms goes to a0.x instead.
    EXPECT_EQ(translate("MOVA int temp(9).x{b0.<0}<Uniform_Index>, int r1"),
              "movai.s32 a0.x, r1.x");

    setChipFeature(chip_, TZC_HW_B0_REGISTER, true);
    // A store now names a destination, so r5.x shows up in front of the address.
    setChipFeature(chip_, TZC_HW_MEMORY_DEST, true);
    // Takes .denorm off the store below; the flag stays set for the rest of the test.
    compileFlags_ = TZC_COMPILE_NO_DENORM_FLAG;
    EXPECT_EQ(translate("STORE r5, uint memory, 0u, 1.0"),
              "store.skpHp.f32 r5.x, c9.x, 0, 1.000000");
    EXPECT_EQ(translate("MOVA int temp(9).x{b0.<0}<Uniform_Index>, int r1"),
              "movbix.s32 b0.x, r1.x, 0");
    // With b0 on the chip, the x channel of an index is read from there as well, where other
    // channels, such as i.z in the big table, use a0.
    EXPECT_EQ(translate("MOV vec4 r1, list[i.x]"), "mov r1, c20[b0]");
}

TEST_F(McGen, SaysHowMemoryIsReadWhereTheChipCanBeTold) {
    const std::string plain = "load.denorm r1.x, c9.x, r2.x";
    EXPECT_EQ(translate("LOAD r1, uint memory, uint r2"), plain);
    // Global, so it is reset as soon as the one check is done.
    ztOPT_SetFeature(ztFEATURE_MEMORY_INST_FLAG);
    EXPECT_EQ(translateLast(), "load.denorm.local r1.x, c9.x, r2.x");
    ztOPT_ResetFeature(ztFEATURE_MEMORY_INST_FLAG);
    // Belongs to the shader read last. It stays usable below because translateLast() generates
    // again without reading a new shader.
    NUR_Inst* load = lastInst(shader_->mainFunction);
    // One mark is on the instruction, the other on its memory operand. On a chip without the two
    // features neither appears in the code, so the plain text is expected first.
    load->isUnaligned = load->src[0]->isBigEndian = 1;
    EXPECT_EQ(translateLast(), plain);
    setChipFeature(chip_, TZC_HW_BIG_ENDIAN_FLAG, true);
    setChipFeature(chip_, TZC_HW_UNALIGNED_FLAG, true);
    EXPECT_EQ(translateLast(), "load.denorm.UA.BE r1.x, c9.x, r2.x");
}

// A plain branch wants its condition to hold in all channels.
TEST_F(McGen, BranchesWhenSomeChannelDiffersOrHasItsTopBit) {
    // Returns the opcode with its suffixes, which is everything before the first space. The jump
    // needs a label to go to and so is not the last instruction; the result of translate() is that
    // of RET and is ignored.
    const auto branch = [&](const std::string& condition) {
        translate("JMPC." + condition + "\nLABEL end:\nRET");
        const std::string text = textOf(firstInst(shader_->mainFunction));
        return text.substr(0, text.find(' '));
    };
    // Both values are set explicitly, so the outcome does not depend on what the chip starts with.
    for (const bool hasStates : {false, true}) {
        setChipFeature(chip_, TZC_HW_INST_STATES_V2, hasStates);
        const std::string any = hasStates ? "branch_any" : "branch";
        // Two vectors differ as soon as one channel does, so this needs the "any" form where the
        // chip has one.
        EXPECT_EQ(branch("ne end, ivec2 r1, ivec2 r2"), any + ".ne.s32");
        EXPECT_EQ(branch("anymsb end, ivec2 r1"), any + ".anymsb.s32");
        // With a single channel, "some" and "all" mean the same and the plain branch is enough.
        EXPECT_EQ(branch("ne end, int r1, int r2"), "branch.ne.s32");
        // A less-than on vectors has to hold in all channels, which the plain branch already asks
        // for.
        EXPECT_EQ(branch("lt end, ivec2 r1, ivec2 r2"), "branch.lt.s32");
    }
}

// The braces name the place of an input. vxId and insId are not numbered registers and come out as
// r15.x and Ext0.x.
TEST_F(McGen, ReadsInputsThatAreNoRegisters) {
    declarations_ = "int in gl_VertexID;\nint in gl_InstanceID;\n";
    EXPECT_EQ(translate("MOV int r1, int gl_VertexID{vxId.<0}", "VK:vertex"),
              "mov.s32 r1.x, r15.x");
    EXPECT_EQ(translate("MOV int r1, int gl_InstanceID{insId.<0}", "VK:vertex"),
              "mov.s32 r1.x, Ext0.x");
    // With this feature the vertex id sits in an ordinary allocated register, and the r2 in the
    // braces is used as it stands.
    setChipFeature(chip_, TZC_HW_VERTEX_ID_INPUTS, true);
    EXPECT_EQ(translate("MOV int r1, int gl_VertexID{r2.<0}", "VK:vertex"), "mov.s32 r1.x, r2.x");
}

TEST_F(McGen, AccessesTheAttributesOfOtherVertices) {
    // The stage text also brings the layout lines that go with the stage. The stage suffix differs
    // by direction: an evaluation shader loads from TCS but stores as TES, while a control shader
    // stores as TCS.
    const struct {
        const char* stage;
        const char* load;
        const char* store;
    } rows[] = {
        {"VK:TC\noutput_vertices 3", "load_attr.denorm r1, r0.w, 1, 3",
         "store_attr.TCS.lnr r0.x, 3, r2"},
        {"VK:TE\ntess quads equal cw", "load_attr.denorm.TCS.lnr r1, r0.w, 1, 3",
         "store_attr.TES r0.x, 3, r2"},
        {"VK:geometry", "load_attr.denorm r1, r0.w, 1, 3", "store_attr.GS.lnr r0.x, 3, r2"},
    };
    for (const auto& [stage, load, store] : rows) {
        EXPECT_EQ(translate("LOAD_ATTR vec4 r1, r0.w, 1, 3", stage), load);
        // temp(9) has no register, which does no harm here because the machine instruction names
        // no destination for it. An ADD into such a temp fails.
        EXPECT_EQ(translate("STORE_ATTR vec4 temp(9), r0, 3, vec4 r2", stage), store);
    }
    // The last number is a set of bits: 129 is 128 + 1, where 1 gives rg1 and 128 gives compSel.
    // The row after it passes 1 and loses compSel.
    EXPECT_EQ(translate("SELECT_MAP r1, int r2, vec4 r3, vec4 r4, 129"),
              "select_map.rg1.compSel r1.x, r2.x, r3, r4");
    EXPECT_EQ(translate("SELECT_MAP r1, int r2, vec4 r3, vec4 r4, 1"),
              "select_map.rg1 r1.x, r2.x, r3, r4");
    // The 1 at the end becomes the restart flag, and the undefined source is left out.
    EXPECT_EQ(translate("EMIT vec4 r0, vec4 r0, __undef, 1"), "emit.restart r0, r0");
}

TEST_F(McGen, TranslatesVisionInstructions) {
    setChipFeature(chip_, TZC_HW_VISION_INSTS, true);
    // table takes four registers from c8, hence c8-11 in the dot product.
    declarations_ =
        "uvec4[4] uniform table ==> uniform(0) :c(8);\n"
        "image_2d uniform picture ==> uniform(1) :c(40);\n";
    // In the modifier 0x401730 the digit 1 is the first bin, 7 the last and 3 the bin of the
    // source; the 4 in front sets saturation. For scatters and atomics the digit above the bins
    // goes into the es field: 0x30700 gives es 3 with bins 0 to 7. An instruction without a
    // modifier fails, and so does 0x1000, whose first bin 1 comes after its last bin 0.
    const Row rows[] = {
        // the modifier: saturate, first and last bin of the result, bin of the source
        {"VX_IADD uchar_P16 r1, uchar_P16 r2, uchar_P16 r3, uchar_P16 r4, <ZemiModifier>0x401730",
         "vx_iadd.sat.es1FF.srcbin3.u8 r1.{1, 7}, r2.x, r3, r4"},
        {"VX_CLAMP uchar_P16 r1, uchar_P16 r2, uchar 5, uchar 7, <ZemiModifier>0xF00",
         "vx_clamp.es 7.srcbin0.u8 r1.{0, 15}, r2.x, 5, 7"},
        // two registers side by side, and four uniforms
        {"VX_DP16X1_B uint r1, uchar_P16 r4, uchar_P16 r5, uchar_P16 r6, <ZemiModifier>0, table",
         "vx_dp16x1.es 3F.srcbin0.u32 r1.{0, 0}, r4-5.x, r6, c8-11"},
        {"VX_IMG_LOAD uchar_P16 r1, picture, ivec2 r2, offset: <0, 0>, <ZemiModifier>0xF00",
         "img_load.zemi.u8 r1.{0, 15}, c40, r2.xy, 0"},
        {"VX_SCATTER uchar_P16 temp(1), uint r1, uchar_P16 r2, uchar_P16 r3, <ZemiModifier>0xF00",
         "vx_scatter.es 0.srcbin0.u8.{0, 15} r1.x, r2, r3"},
        // offsets in two registers, whose type is not the data's
        {"VX_SCATTER_B ushort_P8 temp(1), uint r1, uint r4, uint r5, ushort_P8 r3, "
         "<ZemiModifier>0x30700",
         "vx_scatter.es 3.srcbin0.u16.{0, 7} r1.x, r4-5.x, r3"},
        {"VX_ATOMIC_S ushort_P8 r1, uint r2, uint r3, short_P8 r4, <ZemiModifier>0x50700",
         "vx_atomic_s.es 5.srcbin0.s16 r1.{0, 7}, r2.x, r3.x, r4"},
        {"VX_ATOMIC_S_B ushort_P8 r1, uint r2, uint r4, uint r5, short_P8 r3, "
         "<ZemiModifier>0x50700",
         "vx_atomic_s.es 5.srcbin0.s16 r1.{0, 7}, r2.x, r4-5.x, r3"},
        {"VX_CLAMP uchar_P16 r1, uchar_P16 r2, uchar 5, uchar 7", "error 1"},
        // the last bin before the first
        {"VX_CLAMP uchar_P16 r1, uchar_P16 r2, uchar 5, uchar 7, <ZemiModifier>0x1000", "error 1"},
    };
    for (const auto& [inst, text] : rows) EXPECT_EQ(translate(inst), text) << inst;

    // Where memory writes have a destination, the bin range moves from the opcode to the register:
    // r9.{0, 15}. The byte 5 fills both halves of the immediate, 0x505.
    setChipFeature(chip_, TZC_HW_MEMORY_DEST, true);
    EXPECT_EQ(translate("VX_SCATTER uchar_P16 r9, uint r1, uchar_P16 r2, uchar_P16 5, "
                        "<ZemiModifier>0xF00"),
              "vx_scatter.es 0.srcbin0.u8 r9.{0, 15}, r1.x, r2, 0x505");
}

TEST_F(McGen, WaitsAtBarriersOnlyForGroupsThatDoNotRunInStep) {
    // The largest group that needs no waiting: four invocations for each unit of the thread
    // budget.
    const uint32_t inStep = 4 * chip_.caps.threadBudget;
    const auto barrier = [&](uint32_t size) {
        // The RET keeps the barrier from being the last instruction. Callers look at the first
        // instruction, not at the text returned here.
        return translate("BARRIER\nRET", "VK:compute\ngroup_size " + std::to_string(size) + " 1 1");
    };
    barrier(inStep);
    EXPECT_EQ(textOf(firstInst(shader_->mainFunction)), "nop");
    // The shader is still marked as having a barrier, although a nop took its place.
    EXPECT_TRUE(shader_->hasBarrier);
    // One invocation more than fits, so now the wait is real.
    barrier(inStep + 1);
    EXPECT_EQ(textOf(firstInst(shader_->mainFunction)), "barrier");
    // Main never ends with it.
    EXPECT_EQ(translate("BARRIER"), "nop; nop");
    // This shader is of the default fragment stage, and the mark stays off.
    EXPECT_FALSE(shader_->hasBarrier);
}

TEST_F(McGen, PacksImmediatesAndRoundsInDual16Code) {
    // Replaces the whole chip, so it must come before any feature is changed.
    chip_ = useChip("dual16");
    const auto dual16 = [&](const std::string& inst,
                            uint32_t threadMode = NUR_THREAD_BOTH_DEFAULT) {
        // Each call reads a new shader, so the mode and the thread have to be set after reading
        // and before generating.
        readMain(inst);
        shader_->dual16Mode = 1;
        lastInst(shader_->mainFunction)->threadMode = threadMode;
        return translateLast();
    };
    // Medium precision variables with fixed temps; the rows give their registers in braces.
    declarations_ = "float mp global a ==> temp(1);\nint mp global n ==> temp(2);\n";
    // Constants shrink to 16 bits: 1.5 is 0x3E00 as a half. For SUB the sign bit is set, 0xBE00,
    // and the integer -2 becomes 0xFFFE.
    EXPECT_EQ(dual16("ADD a{r1.<0}, a{r2.<0}, 1.5"), "add.rtz r1.x, r2.x, 0x3E00");
    EXPECT_EQ(dual16("SUB a{r1.<0}, a{r2.<0}, 1.5"), "add.rtz r1.x, r2.x, 0xBE00");
    EXPECT_EQ(dual16("ADD n{r1.<0}, n{r2.<0}, -2"), "add.rtz.s32 r1.x, r2.x, 0xFFFE");
    // More than 16 bits can hold, since 65535 is the largest pattern.
    EXPECT_EQ(dual16("ADD n{r1.<0}, n{r2.<0}, 70000"), "error 1");
    EXPECT_EQ(dual16("NEG n{r1.<0}, n{r2.<0}"), "add.rtz.s32 r1.x, 0x0, -r2.x");
    EXPECT_EQ(dual16("MUL n{r1.<0}, n{r2.<0}, -2.abs"), "imullo0.rtz.s32 r1.x, r2.x, 0x2");
    // A high precision instruction runs for one thread at a time, here t1. Its constant stays a
    // full float and no rounding is added.
    EXPECT_EQ(dual16("ADD r7.hp, r8.hp, 1.5", NUR_THREAD_T1), "add.t1 r7.hp.x, r8.hp.x, 1.500000");
    compileFlags_ = TZC_COMPILE_NO_DUAL16_ROUNDING;
    EXPECT_EQ(dual16("ADD a{r1.<0}, a{r2.<0}, 1.5"), "add r1.x, r2.x, 0x3E00");
}

// What the chip cannot run must not pass as a nop.
TEST_F(McGen, FailsForInstructionsWithoutAMachineForm) {
    // The last row computes a register from the start of list: 20 - 21 = -1. For the two large
    // numbers, the limit is 524287.
    for (const char* inst : {
             "COMPARE.lt bool r1, r2, r3",                // of a higher level
             "MAX r1, r2, r3",                            // not lowered
             "ADD r1, r2, temp(9)",                       // no register
             "ADD temp(9), r2, r3",                       // the same
             "ADD r1, r2, vec2(1.0, 2.0)",                // a constant
             "ADD int r1, int r2, 600000",                // more than 20 bits
             "SUB uint r1, uint r2, 600000u",             // the same, once negated
             "TEXLD vec4 r1, tex, vec2 r2, [bias, 1.0]",  // a modifier
             "CMOV.lt_uq r1, r2, r3, r4",                 // no such condition
             "CMOV.lt r1, r2, __undef, r4",               // nothing to compare with
             "ADD r1, r2.ls2, r3",                        // a shift that only addresses have
             "MOV vec4 r1, list[-21]",                    // before the first register
         }) {
        EXPECT_EQ(translate(inst), "error 1") << inst;
        // Stops before the null pointer would be used, in case the text could not be read.
        ASSERT_TRUE(shader_);
        // The failed instruction still holds one valid machine instruction, so it is the error
        // code that tells a caller not to use the result.
        EXPECT_THAT(textOf(lastInst(shader_->mainFunction)), "nop") << inst;
    }
}

TEST_F(McGen, FailsForJumpsToNowhere) {
    readMain("JMP end\nMOV r1, r2\nLABEL end:");
    const NUR_Inst* jump = firstInst(shader_->mainFunction);
    // The text reader needs the label, so its definition is taken away after reading. The jump
    // then has no target to encode.
    jump->dest->label->definition = nullptr;
    EXPECT_EQ(generate(), TZC_ERR_FAILURE);
    EXPECT_EQ(textOf(jump), "nop");
}

TEST_F(McGen, NamesTheInstructionsThatFailWhenTraced) {
    readMain("MOV r1, r2\nMAX r1, r2, r3");
    options_.trace = TZC_GEN_TRACE_ON;
    // Capturing has to start before generating, as the trace goes to standard output, and ends
    // with the call that fetches the text.
    testing::internal::CaptureStdout();
    EXPECT_EQ(generate(), TZC_ERR_FAILURE);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_THAT(text, HasSubstr("MAX "));
    // The trace names just the instruction at fault, not the one that was translated before it.
    EXPECT_THAT(text, testing::Not(HasSubstr("MOV ")));
}

// The codec knows what the chip has; its refusal ends the compile too.
TEST_F(McGen, FailsAsAPassWhenTheChipLacksAnInstruction) {
    readMain("FMA r1, r2, r3, r4\nMOV r5, r6");
    // Points at the fixture's chip, so the feature switched below reaches the pass without a new
    // request.
    TZC_SYSTEM_CONTEXT system = {.hwConfig = &chip_};
    TZC_COMPILE_PARAM request = {.systemContext = &system, .shader = shader_.get()};
    TZC_PASS_WORKER worker = {
        .dumper = shader_->dumper, .mm = &shader_->pool.mm, .compileParam = &request};
    // The pass reads a call graph; an empty one will do for a shader without calls.
    TZC_CALL_GRAPH noCalls{};
    worker.callGraph = &noCalls;
    const NUR_Inst* fma = firstInst(shader_->mainFunction);
    ASSERT_TRUE(TZC_GEN_NeedRun(&worker));
    setChipFeature(chip_, TZC_HW_FMA, false);
    EXPECT_EQ(TZC_GEN_Perform(&worker), TZC_ERR_FAILURE);
    setChipFeature(chip_, TZC_HW_FMA, true);
    // The same shader goes through after the failed run, so generating again replaces what that
    // run left behind.
    EXPECT_EQ(TZC_GEN_Perform(&worker), TZC_OK);
    EXPECT_EQ(textOf(fma), "fma r1.x, r2.x, r3.x, r4.x");
}

// A library may bring calls behind the last run of the inliner.
TEST_F(McGen, RefusesCallsThatOutgrowTheStackAndSaysWhy) {
    // Builds a chain in which main calls @f0, @f0 calls @f1 and so on, then runs the pass on it.
    // The functions are written from the last to the first, so each one stands before its caller;
    // with 3 callees the order is f2, f1, f0, main.
    const auto generateNested = [&](int callees) {
        std::string text = "VK:fragment\nlevel 8\n";
        for (int i = callees; i--;) {
            const std::string name = std::to_string(i);
            // The last function of the chain calls nothing and just returns.
            const std::string call = i + 1 < callees ? "CALL @f" + std::to_string(i + 1) : "";
            text += "function @f" + name + "(void)() {\n" + call + "\nRET\n}\n";
        }
        read(text + "function @main(void)() {\nCALL @f0\n}\n");
        TZC_SYSTEM_CONTEXT system = {.hwConfig = &chip_};
        TZC_COMPILE_PARAM request = {.systemContext = &system, .shader = shader_.get()};
        TZC_CALL_GRAPH calls{};
        EXPECT_EQ(tzcNUR_BuildCallGraph(&shader_->pool.mm, shader_.get(), &calls), TZC_OK);
        TZC_PASS_WORKER worker = {.dumper = shader_->dumper,
                                  .mm = &shader_->pool.mm,
                                  .compileParam = &request,
                                  .callGraph = &calls};
        const TZC_ERR err = TZC_GEN_Perform(&worker);
        // The graph was built with the shader's memory, so it is destroyed before the next call
        // reads another shader.
        EXPECT_EQ(tzcNUR_DestroyCallGraph(&calls), TZC_OK);
        return err;
    };
    testing::internal::CaptureStdout();
    // The deepest chain still allowed, followed by one that is a single call deeper.
    EXPECT_EQ(generateNested(tzc::kMaxCallDepth), TZC_OK);
    EXPECT_EQ(generateNested(tzc::kMaxCallDepth + 1), TZC_ERR_LIMIT_EXCEEDED);
    // Looks for a report that names the stage and the nesting; an empty result means that nothing
    // in it was wrong.
    EXPECT_EQ(faultOfReport(testing::internal::GetCapturedStdout(), ztSTATUS_LIMIT_EXCEEDED,
                            "fragment stage.*nested"),
              "");
}

TEST(HashStatistics, CountsBucketsAndSearches) {
    // The options are global. The dump is turned off again at the end so that later tests do not
    // print tables.
    ztGetOptimizerOption()[ztOPTION_DUMP_HASH_TABLES] = 1;
    ztGetOptimizerOption()[ztOPTION_HASH_HISTOGRAM_SIZE] = 8;
    TZC_PMP pool;
    ASSERT_EQ(tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED), TZC_OK);
    // Four buckets and a hash that is the key itself, so a key's bucket is its remainder by 4.
    TZC_HASH_TABLE* table = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 4);
    // The statistics are read from standard output, which is why the buffer is not looked at.
    const auto print = [&] {
        char buffer[1024];
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        testing::internal::CaptureStdout();
        _tzcGEN_DumpHashTablePerf(&dumper, "someTable", table);
        return testing::internal::GetCapturedStdout();
    };
    // An empty table gives a short notice instead of figures.
    EXPECT_THAT(print(), HasSubstr("Name : someTable\nThis hash table no node.\n"));

    const tzc::HashTableView<uint32_t, uint32_t> view(table);
    // 1, 5 and 9 leave the remainder 1, and 2 has a bucket of its own. So two of four buckets stay
    // empty and the longest list has three nodes.
    for (uint32_t key : {1u, 5u, 9u, 2u})
        (void)view.set(key, key);               // the first three share a bucket
    // New nodes go to the front of a bucket, so key 1 is found at the third step, which the
    // histogram counts as one search of 3.
    tzcHTBL_DirectGet(table, tzc::toWord(1u));  // behind 9 and 5
    const std::string text = print();
    for (const char* line : {
             "Table size is : 4\nTotal number of nodes is : 4\nNumber of empty list is : 2\n",
             "Number of longest list is : 1\nNumber of nodes in longest list is : 3\n",
             "Number of search 3 times is 1\n",
         }) {
        EXPECT_THAT(text, HasSubstr(line));
    }
    // The table lives in the pool's memory, so it goes first.
    tzcHTBL_Destroy(table);
    (void)tzcPMP_Finalize(&pool);
    ztGetOptimizerOption()[ztOPTION_DUMP_HASH_TABLES] = 0;
}

TEST_F(McGen, RefusesShadersOfTheOldRegisterAllocator) {
    readMain("MOV r1, r2");
    shader_->state->isNewRegAlloc = 0;
    EXPECT_EQ(generate(), TZC_ERR_INVALID_ARGUMENT);
    // The shader is refused before any instruction is translated, so there is not even the nop
    // that other failures leave.
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeCount, 0u);
}

}  // namespace
