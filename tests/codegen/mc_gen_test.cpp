/*
 * Feeds small shaders, written as text with registers chosen by hand, to the machine code
 * generator and checks what comes out. Text passes through withRegisters and the reader into
 * shader_, generate attaches machine code to each instruction, and textOf turns that code back
 * into assembler text that tables compare. McProgram goes further: assemble gathers the code of
 * all functions by pc, and run executes it on an emulated machine. McRandom builds on that with
 * random code, whose final registers must equal those of the evaluator working on the instructions
 * themselves. A test that changes chip_, declarations_ or compileFlags_ has to do so before it
 * reads or generates.
 */
#include "codegen/mc_gen.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>
#include <regex>
#include <string>
#include <vector>

#include "bed/chip.h"
#include "bed/eval.h"
#include "bed/machine.h"
#include "bed/shader_text.h"
#include "nur/views.h"
#include "support/dumper.h"
#include "support/hash_table.h"
#include "support/memory.h"
#include "tzc/nur_api.h"
#include "tzc/options.h"

using testing::HasSubstr;
using tzc::firstInst;
using tzc::functionsOf;
using tzc::instsOf;
using tzc::lastInst;

namespace {

// Registers are allocated by hand: r3.xy is the hardware register of that number, r3<2.xy the same
// from its third channel on.
std::string withRegisters(const std::string& code) {
    // The first alternative matches a placement that is already written, such as {r2.<0}, so that
    // the r2 inside it is not rewritten. Otherwise the groups are the register number, the
    // optional start channel and all suffixes, modifiers and swizzle alike.
    static const std::regex reg(R"(\{r[^}]*\}|\br(\d+)(?:<(\d))?((?:\.[a-z]\w*)*))");
    std::string text;
    auto from = code.begin();
    for (std::sregex_iterator match(code.begin(), code.end(), reg), end; match != end; ++match) {
        const std::smatch& m = *match;
        // The start of the pending text stays where it is, so the skipped match is copied
        // unchanged with the next append.
        if (!m[1].matched) continue;  // written out
        text.append(from, m[0].first);
        // Without a start channel the value begins at channel 0. So r3<2.xy becomes
        // temp(3).xy{r3.<2}, and plain r1 becomes temp(1){r1.<0}.
        const std::string channel = m[2].matched ? m[2].str() : "0";
        text += "temp(" + m[1].str() + ")" + m[3].str() + "{r" + m[1].str() + ".<" + channel + "}";
        from = m[0].second;
    }
    // Copies what follows the last rewritten register, or the whole code if there was none.
    return text.append(from, code.end());
}

// Fixture that holds one shader together with the chip, flags and options it is generated for.
// GoogleTest builds a new fixture for each test, so changes to these members do not reach the next
// one.
class McGen : public testing::Test {
  protected:
    // Replaces shader_. On a syntax error the fatal failure leaves only this method, so shader_
    // stays null and callers have to look at it before they use it, as translate does.
    void read(const std::string& text) {
        std::string error;
        shader_ = readShader(withRegisters(text), &error);
        if (!shader_) GTEST_FAIL() << error << "\n" << text;
        // The generator refuses a shader without this mark with TZC_ERR_INVALID_ARGUMENT, so it is
        // set for every shader that was read.
        shader_->state->isNewRegAlloc = 1;
    }
    // A shader of one function.
    void readMain(const std::string& code, const std::string& stage = "VK:fragment") {
        // The stage comes first and is followed by a line break, so a caller may append further
        // header lines to it, such as "VK:TC\noutput_vertices 3" or a group size.
        read(stage + "\nlevel 8\n" + declarations_ + "function @main(void)() {\n" + code + "\n}\n");
    }
    // Can be called repeatedly on the same shader: several tests change an instruction or a flag
    // after a first run and expect the new result.
    TZC_ERR generate() {
        return generateMachineCode(shader_.get(), &chip_, compileFlags_, &options_, shader_->dumper,
                                   &shader_->pool.mm);
    }

    // The machine code of one instruction without its pc and words, "; " between two.
    std::string textOf(const NUR_Inst* inst) const {
        std::string text;
        TZC_MC_CODEC codec;
        // The codec has to know whether the code is dual16, because the same instruction is then
        // shown with other immediates, such as 0x3E00 for 1.5.
        tzcMC_BeginCodec(&codec, &chip_.caps, shader_->dual16Mode, 0);
        for (uint32_t i = 0; i < inst->machineCodeCount; ++i) {
            char buffer[512] = "";
            TZC_DUMPER dumper;
            tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
            tzcMC_DisassembleInst(&codec, &inst->machineCode[i], 0, &dumper);
            std::string line = buffer;
            // Cuts the words that follow "# 0x" and the pc that ends at the first space. Both
            // searches run on the uncut line, which works because the pc stands at its start.
            line = line.substr(0, line.find("# 0x")).substr(line.find(' ') + 1);
            line = std::regex_replace(line, std::regex(" +"), " ");
            if (line.ends_with(' ')) line.pop_back();
            text += (i ? "; " : "") + line;
        }
        return text;
    }
    // What the last instruction becomes.
    std::string translate(const std::string& inst, const std::string& stage = "VK:fragment") {
        readMain(inst, stage);
        // An empty result here means that reading failed, which has already been reported;
        // otherwise it means that the instruction has no machine code.
        return shader_ ? translateLast() : "";
    }
    // Generates the whole shader but shows just the last instruction of main, so a test may put
    // other instructions before the one it is about. A failure gives "error " and the number of
    // the code instead of text.
    std::string translateLast() {
        if (const TZC_ERR err = generate()) return "error " + std::to_string(err);
        return textOf(lastInst(shader_->mainFunction));
    }

    TZC_HW_CONFIG chip_ = useChip("all-stages");
    uint32_t compileFlags_ = 0;
    TZC_PASS_OPTIONS options_ = {.on = 1};
    // The places are distinct so that expected texts show where a number came from: list[3] is c23
    // because list begins at c20, tex[1] is s3 because tex begins at s2, and pair.xxyx is c5.zzwz
    // because pair begins at channel z.
    std::string declarations_ = R"(
vec4 uniform c ==> uniform(0) :c(131);
vec2 uniform pair ==> uniform(1) :c(5).zw;
vec4[8] uniform list ==> uniform(2) :c(20);
uvec4 uniform memory ==> uniform(3) :c(9);
sampler2D[3] uniform tex ==> uniform(4) :s(2);
image_2d uniform floats ==> uniform(5) :c(40);
iimage_2d uniform ints ==> uniform(6) :c(41);
int global i;
)";
    ShaderPtr shader_;
};

// One case of a table: the instruction as the reader takes it, and the text expected of its
// machine code.
struct Row {
    const char* inst;
    const char* text;
};

TEST_F(McGen, TranslatesInstructions) {
    // Integer immediates have 20 bits, so -5 appears as 1048576 - 5 = 1048571, also where SUB of
    // 5u turns into an addition. The offset <1, -2> becomes 1 + 30 * 32 = 961, where 30 is -2 in
    // five bits. Swizzles follow the destination: for MUL into r1.zw, channel z reads the first
    // component r2.y and w reads r2.z, with the unused channels filled by the first, hence
    // r2.yyyz. Dot products do not shift, since they read their components from x on.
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
        {"MOVA int temp(9).x{a0.<1}, int r1", "movai.s32 a0.y, r1.x"},
        {"MOVA temp(9).x{a0.<0}, r1", "movaf.f32 a0.x, r1.x"},
        // arithmetic, which differs for integers
        {"ADD int r1.rte, int r2, int -5", "add.rtne.s32 r1.x, r2.x, 1048571"},
        {"SUB r1.sat, r2, 0.5", "add.sat r1.x, r2.x, -0.500000"},
        {"SUB uint r1, uint r2, 5u", "add.u32 r1.x, r2.x, 1048571"},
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
        {"DP2 r1, vec2 r2, vec2 r3.yx", "dp2 r1.x, r2.xyxy, r3.yxyx"},
        {"DSX r1, r2", "dsx r1.x, r2.x, r2.x"},
        {"CONV int r1.rtz, r2, 0u", "conv.rtz.s32 r1.x, r2.x, 0"},
        {"BITFIND_MSB int r1, int r2", "bit_findmsb.s32 r1.x, r2.x"},
        {"MUL r1, r2.abs.neg, -2.0", "mul r1.x, -|r2.x|, -2.000000"},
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
        {"LOAD_L uint r1, uint r2, 4u", "load.denorm.local.u32 r1.x, r2.x, 4"},
        {"ATOMSUB int r1, uint memory, 0u, int r3", "atom_add.skpHp.s32 r1.x, c9.x, 0, -r3.x"},
        {"IMG_LOAD vec4 r1, floats, ivec2 r2, offset: <1, -2>, __undef",
         "img_load.skpHp.denorm.f32 r1, c40, r2.xy, 961"},
        {"IMG_STORE ivec4 temp(5), ints, ivec2 r2, ivec4 r3",
         "img_store.sat.skpHp.denorm.s32 c41, r2.xy, r3"},
        // textures
        {"TEXLD vec4 r1, tex[1], vec2 r2", "texld r1, s3, r2.xy"},
        {"TEXLD_BIAS vec4 r1, tex, vec2 r2, 1.0", "texldb r1, s2, r2.xy, 1.000000"},
        {"TEXLD_U_F_B vec4 r1, tex, vec2 r2, 1.0, 0x2001",
         "texld_u_f_b_bias r1, s2, r2.xy, 1.000000, 8193"},
        {"LODQ vec2 r1, tex, vec2 r2", "lodq r1.xy, s2, r2.xy"},
        // the others
        {"KILL", "texkill"},
        {"KILL.lz r1", "texkill.lz r1.x"},
        {"MEM_BARRIER", "nop"},
        {"RET", "ret"},
        {"NOP", ""},
        {"FENCE", ""},
    };
    for (const auto& [inst, text] : rows) EXPECT_EQ(translate(inst), text) << inst;

    // A query of the level may come with the points to the right and below.
    readMain("TEXLD_G vec2 r1, tex, vec2 r2, vec2 r3, vec2 r4");
    // Read as TEXLD_G to get the two gradient operands and then renamed. With them the generator
    // chooses lodqg, where the plain LODQ of the table becomes lodq.
    lastInst(shader_->mainFunction)->opcode = NUR_OP_LODQ;
    EXPECT_EQ(translateLast(), "lodqg r1.xy, s2, r2.xy, r3.xy, r4.xy");
}

TEST_F(McGen, LeavesOutMovesThatMoveNothing) {
    // A move disappears only if each channel it writes is read from that same channel, with
    // neither a modifier nor saturation, or if its source is undefined. In "MOV vec2 r3.zw, vec4
    // r3.xyzw" z reads z and w reads w, so nothing is left; r3.yx swaps two channels and has to
    // stay.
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
    // The same useless move must be emitted while the instruction is marked as kept, and vanish
    // again once the mark is gone.
    lastInst(shader_->mainFunction)->isKept = 1;
    EXPECT_EQ(translateLast(), "mov r3.x, r3.x");
    lastInst(shader_->mainFunction)->isKept = 0;
    EXPECT_EQ(translateLast(), "");
    // An instruction without code has no pc either. This also shows that the second run removed
    // the index that the first one had set.
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeIndex, UINT32_MAX);
    // The feature is not part of the fixture: it stays on for later tests unless it is reset
    // below.
    ztOPT_SetFeature(ztFEATURE_EXTRA_RA_STEP);
    EXPECT_EQ(translateLast(), "mov r3.x, r3.x");
    ztOPT_ResetFeature(ztFEATURE_EXTRA_RA_STEP);
}

TEST_F(McGen, FitsTheChipAndTheStage) {
    // Without memory destinations the address c9.x takes the first place and the written channels
    // are named in the opcode as .x. With the feature on, further down, r5.x is the destination
    // instead.
    EXPECT_EQ(translate("STORE r5, uint memory, 0u, 1.0"),
              "store.skpHp.denorm.f32.x c9.x, 0, 1.000000");
    // A vertex shader has no neighbouring pixels to derive a level from, so the plain lookup
    // becomes one with the explicit level 0.
    EXPECT_EQ(translate("TEXLD vec4 r1, tex, vec2 r2", "VK:vertex"),
              "texldl r1, s2, r2.xy, 0.000000");
    // The index is placed in b0, but this chip lacks that register, so a0.x takes its place. Once
    // the feature is set, the same instruction writes b0.x.
    EXPECT_EQ(translate("MOVA int temp(9).x{b0.<0}<Uniform_Index>, int r1"),
              "movai.s32 a0.x, r1.x");

    setChipFeature(chip_, TZC_HW_B0_REGISTER, true);
    setChipFeature(chip_, TZC_HW_MEMORY_DEST, true);
    compileFlags_ = TZC_COMPILE_NO_DENORM_FLAG;
    EXPECT_EQ(translate("STORE r5, uint memory, 0u, 1.0"),
              "store.skpHp.f32 r5.x, c9.x, 0, 1.000000");
    EXPECT_EQ(translate("MOVA int temp(9).x{b0.<0}<Uniform_Index>, int r1"),
              "movbix.s32 b0.x, r1.x, 0");
    EXPECT_EQ(translate("MOV vec4 r1, list[i.x]"), "mov r1, c20[b0]");
}

TEST_F(McGen, ReadsInputsThatAreNoRegisters) {
    // Replaces the default declarations, since these tests need just the two built-in inputs.
    declarations_ = "int in gl_VertexID;\nint in gl_InstanceID;\n";
    EXPECT_EQ(translate("MOV int r1, int gl_VertexID{vxId.<0}", "VK:vertex"),
              "mov.s32 r1.x, r15.x");
    EXPECT_EQ(translate("MOV int r1, int gl_InstanceID{insId.<0}", "VK:vertex"),
              "mov.s32 r1.x, Ext0.x");
    setChipFeature(chip_, TZC_HW_VERTEX_ID_INPUTS, true);
    // With vertex id inputs the id sits in an ordinary register. The braces are already in the
    // text, so withRegisters leaves them alone and r2 is used as written.
    EXPECT_EQ(translate("MOV int r1, int gl_VertexID{r2.<0}", "VK:vertex"), "mov.s32 r1.x, r2.x");
}

TEST_F(McGen, AccessesTheAttributesOfOtherVertices) {
    // Each stage string carries the layout lines its stage needs, since the output vertex count or
    // the tessellation mode belongs to the header. Loads and stores differ by stage in their
    // suffixes, while the operands stay the same.
    const struct {
        const char* stage;
        const char* load;
        const char* store;
    } rows[] = {
        {"VK:TC\noutput_vertices 3", "load_attr.denorm.TCS r1, r0.w, 1, 3",
         "store_attr.TCS.lnr r0.x, 3, r2"},
        {"VK:TE\ntess quads equal cw", "load_attr.denorm.TES.lnr r1, r0.w, 1, 3",
         "store_attr.TES r0.x, 3, r2"},
        {"VK:geometry", "load_attr.denorm.GS r1, r0.w, 1, 3", "store_attr.GS.lnr r0.x, 3, r2"},
    };
    for (const auto& [stage, load, store] : rows) {
        EXPECT_EQ(translate("LOAD_ATTR vec4 r1, r0.w, 1, 3", stage), load);
        EXPECT_EQ(translate("STORE_ATTR vec4 temp(9), r0, 3, vec4 r2", stage), store);
    }
    EXPECT_EQ(translate("SELECT_MAP r1, int r2, vec4 r3, vec4 r4, 129"),
              "select_map.rg1.compSel r1.x, r2.x, r3, r4");
    EXPECT_EQ(translate("EMIT vec4 r0, vec4 r0, __undef, 1"), "emit.restart r0, r0");
}

TEST_F(McGen, TranslatesVisionInstructions) {
    setChipFeature(chip_, TZC_HW_VISION_INSTS, true);
    declarations_ =
        "uvec4[4] uniform table ==> uniform(0) :c(8);\n"
        "image_2d uniform picture ==> uniform(1) :c(40);\n";
    // In 0x401730 the digit 4 gives sat, 1 and 7 give the bins {1, 7}, and 3 gives srcbin3; 0xF00
    // selects the bins 0 to 15. The 32 byte source of VX_DP16X1_B needs r4 and r5 next to each
    // other, which the text shows as r4-5. Without a modifier the instruction fails.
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
        {"VX_CLAMP uchar_P16 r1, uchar_P16 r2, uchar 5, uchar 7", "error 1"},
    };
    for (const auto& [inst, text] : rows) EXPECT_EQ(translate(inst), text) << inst;
}

TEST_F(McGen, WaitsAtBarriersOnlyForGroupsThatDoNotRunInStep) {
    // The largest group that still runs in step: four threads for each unit of the thread budget.
    // One more invocation is enough to need a real barrier.
    const uint32_t inStep = 4 * chip_.caps.threadBudget;
    const auto barrier = [&](uint32_t size) {
        // RET follows so that the barrier is not the last instruction of main, where it would
        // become a nop at any size.
        return translate("BARRIER\nRET", "VK:compute\ngroup_size " + std::to_string(size) + " 1 1");
    };
    barrier(inStep);
    EXPECT_EQ(textOf(firstInst(shader_->mainFunction)), "nop");
    // The shader is marked as having a barrier even though the instruction itself came out as a
    // nop.
    EXPECT_TRUE(shader_->hasBarrier);
    barrier(inStep + 1);
    EXPECT_EQ(textOf(firstInst(shader_->mainFunction)), "barrier");
    // Main never ends with it.
    EXPECT_EQ(translate("BARRIER"), "nop; nop");
    EXPECT_FALSE(shader_->hasBarrier);
}

TEST_F(McGen, PacksImmediatesAndRoundsInDual16Code) {
    chip_ = useChip("dual16");
    // Both modes are set after reading and before generating, because the generator picks the form
    // of immediates and the rounding from them.
    const auto dual16 = [&](const std::string& inst,
                            uint32_t threadMode = NUR_THREAD_BOTH_DEFAULT) {
        readMain(inst);
        shader_->dual16Mode = 1;
        lastInst(shader_->mainFunction)->threadMode = threadMode;
        return translateLast();
    };
    declarations_ = "float mp global a ==> temp(1);\nint mp global n ==> temp(2);\n";
    // 1.5 as a half float is 0x3E00. SUB becomes an addition, so its immediate has the sign bit
    // set as well: 0xBE00.
    EXPECT_EQ(dual16("ADD a{r1.<0}, a{r2.<0}, 1.5"), "add.rtz r1.x, r2.x, 0x3E00");
    EXPECT_EQ(dual16("SUB a{r1.<0}, a{r2.<0}, 1.5"), "add.rtz r1.x, r2.x, 0xBE00");
    // -2 is 0xFFFE in 16 bits. 70000 is above 65535, so it cannot be packed and generation has to
    // fail.
    EXPECT_EQ(dual16("ADD n{r1.<0}, n{r2.<0}, -2"), "add.rtz.s32 r1.x, r2.x, 0xFFFE");
    EXPECT_EQ(dual16("ADD n{r1.<0}, n{r2.<0}, 70000"), "error 1");
    // An instruction for one thread alone keeps the full immediate 1.500000 and gets no .rtz.
    EXPECT_EQ(dual16("ADD r7.hp, r8.hp, 1.5", NUR_THREAD_T1), "add.t1 r7.hp.x, r8.hp.x, 1.500000");
    compileFlags_ = TZC_COMPILE_NO_DUAL16_ROUNDING;
    EXPECT_EQ(dual16("ADD a{r1.<0}, a{r2.<0}, 1.5"), "add r1.x, r2.x, 0x3E00");
}

// What the chip cannot run must not pass as a nop.
TEST_F(McGen, FailsForInstructionsWithoutAMachineForm) {
    // The number 600000 lies above 524287, the largest signed 20-bit value, and its negative lies
    // below the smallest. list begins at c20, so the index -21 would mean register -1.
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
        // The instruction keeps a nop as its code, so the returned error is the only sign that
        // something was lost.
        EXPECT_EQ(translate(inst), "error 1") << inst;
        ASSERT_TRUE(shader_);
        EXPECT_THAT(textOf(lastInst(shader_->mainFunction)), "nop") << inst;
    }
}

TEST_F(McGen, FailsForJumpsToNowhere) {
    readMain("JMP end\nMOV r1, r2\nLABEL end:");
    const NUR_Inst* jump = firstInst(shader_->mainFunction);
    // Cuts the label off after reading, so the jump still has a label but no place to go.
    jump->dest->label->definition = nullptr;
    EXPECT_EQ(generate(), TZC_ERR_FAILURE);
    EXPECT_EQ(textOf(jump), "nop");
}

TEST_F(McGen, NamesTheInstructionsThatFailWhenTraced) {
    readMain("MOV r1, r2\nMAX r1, r2, r3");
    options_.trace = TZC_GEN_TRACE_ON;
    testing::internal::CaptureStdout();
    EXPECT_EQ(generate(), TZC_ERR_FAILURE);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_THAT(text, HasSubstr("MAX "));
    // Only the instruction that failed may be named; the MOV before it was generated and must not
    // show up.
    EXPECT_THAT(text, testing::Not(HasSubstr("MOV ")));
}

TEST_F(McGen, RunsAsAPass) {
    readMain("MOV r1, r2");
    TZC_SYSTEM_CONTEXT system = {.hwConfig = &chip_};
    // The pass gets its chip and shader through the compile parameters, not as arguments as in
    // generate, so this is the least set of structures that leads to both.
    TZC_COMPILE_PARAM request = {.systemContext = &system, .shader = shader_.get()};
    TZC_PASS_WORKER worker = {
        .dumper = shader_->dumper, .mm = &shader_->pool.mm, .compileParam = &request};
    ASSERT_TRUE(TZC_GEN_NeedRun(&worker));
    EXPECT_EQ(TZC_GEN_Perform(&worker), TZC_OK);
    EXPECT_EQ(textOf(lastInst(shader_->mainFunction)), "mov r1.x, r2.x");
}

TEST(HashStatistics, CountsBucketsAndSearches) {
    // These options belong to the whole process, not to the table, which is why dumping is
    // switched off again at the end.
    ztGetOptimizerOption()[ztOPTION_DUMP_HASH_TABLES] = 1;
    ztGetOptimizerOption()[ztOPTION_HASH_HISTOGRAM_SIZE] = 8;
    TZC_PMP pool;
    ASSERT_EQ(tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED), TZC_OK);
    TZC_HASH_TABLE* table = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 4);
    const auto print = [&] {
        char buffer[1024];
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        testing::internal::CaptureStdout();
        _tzcGEN_DumpHashTablePerf(&dumper, "someTable", table);
        return testing::internal::GetCapturedStdout();
    };
    // An empty table has to be reported as such, before any count that would need a node.
    EXPECT_THAT(print(), HasSubstr("Name : someTable\nThis hash table no node.\n"));

    const tzc::HashTableView<uint32_t, uint32_t> view(table);
    // Keys hash to themselves and there are four buckets: 1, 5 and 9 all leave remainder 1, while
    // 2 has its own bucket. That gives four nodes, two empty lists and one longest list of three
    // nodes.
    for (uint32_t key : {1u, 5u, 9u, 2u}) view.set(key, key);  // the first three share a bucket
    tzcHTBL_DirectGet(table, tzc::toWord(1u));                 // behind 9 and 5
    const std::string text = print();
    for (const char* line : {
             "Table size is : 4\nTotal number of nodes is : 4\nNumber of empty list is : 2\n",
             "Number of longest list is : 1\nNumber of nodes in longest list is : 3\n",
             "Number of search 3 times is 1\n",
         }) {
        EXPECT_THAT(text, HasSubstr(line));
    }
    tzcHTBL_Destroy(table);
    tzcPMP_Finalize(&pool);
    ztGetOptimizerOption()[ztOPTION_DUMP_HASH_TABLES] = 0;
}

TEST_F(McGen, RefusesShadersOfTheOldRegisterAllocator) {
    readMain("MOV r1, r2");
    shader_->state->isNewRegAlloc = 0;
    EXPECT_EQ(generate(), TZC_ERR_INVALID_ARGUMENT);
    // The refusal comes before any code is written, so the instruction is left untouched.
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeCount, 0u);
}

// ---------------------------------------------------------------- whole programs

class McProgram : public McGen {
  protected:
    // Gathers the code and checks that every pc has one instruction and every jump its target.
    void assemble() {
        ASSERT_EQ(generate(), TZC_OK);
        // Ordered by pc, so one walk over it gives the program in the order in which the machine
        // runs it.
        std::map<uint32_t, TZC_MC_INST> byPc;
        for (const NUR_Function* function : functionsOf(shader_.get())) {
            for (const NUR_Inst* inst : instsOf(function)) {
                for (uint32_t i = 0; i < inst->machineCodeCount; ++i) {
                    const uint32_t pc = inst->machineCodeIndex + i;
                    // A pc that is already taken makes emplace fail, which shows that two
                    // instructions overlap.
                    EXPECT_TRUE(byPc.emplace(pc, inst->machineCode[i]).second) << "pc " << pc;
                    // Main ends at its highest pc, where run lets the machine stop. The value only
                    // grows, so a second assemble on the same fixture needs it set back to 0
                    // first.
                    if (function == shader_->mainFunction) endPc_ = std::max(endPc_, pc);
                }
            }
        }
        code_.clear();
        for (const auto& [pc, words] : byPc) {
            // With the pcs sorted and unique, this comparison finds any gap: the entry at position
            // n must have pc n.
            ASSERT_EQ(pc, code_.size());
            code_.push_back(words);
        }
        // Runs last, because a jump past the end of main is compared with endPc_, which is known
        // only after the first loop.
        for (const NUR_Function* function : functionsOf(shader_.get())) {
            for (const NUR_Inst* inst : instsOf(function)) checkTarget(inst);
        }
    }

    // Works out from the instructions where a jump or call should lead and compares that with the
    // target in its machine code. Other instructions have no target and pass unchecked.
    void checkTarget(const NUR_Inst* inst) const {
        const NUR_Inst* target = nullptr;
        if (const NUR_Label* label = tzc::jumpTarget(inst)) target = label->definition;
        if (inst->opcode == NUR_OP_CALL) target = firstInst(inst->dest->function);
        if (!target) return;
        while (target->next && !target->machineCodeCount) target = target->next;
        // Labels and dropped moves have no code, so the target is the next instruction that has
        // some. If none follows, the jump leads just behind the end of main.
        const uint32_t pc = target->machineCodeCount ? target->machineCodeIndex : endPc_ + 1;

        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &chip_.caps, 0, 0);
        TZC_MC_DECODED_INST decoded;
        ASSERT_TRUE(tzcMC_DecodeInst(&codec, inst->machineCode, &decoded));
        ASSERT_GT(decoded.sourceCount, 0u);
        // The target pc is the last source of the decoded jump; the sources before it are the
        // operands of the comparison, if there is one.
        EXPECT_EQ(decoded.sources[decoded.sourceCount - 1].value, pc) << textOf(inst);
    }

    // Loads temps into the registers from r0 on, runs the assembled code and returns the machine,
    // whose registers the caller then reads. Call assemble first, since code_ and endPc_ come from
    // it.
    McMachine run(std::vector<McChannels> temps = {}) {
        McMachine machine(chip_.caps);
        std::copy(temps.begin(), temps.end(), machine.temps.begin());
        const McRunResult result = mcRun(machine, code_, endPc_);
        EXPECT_EQ(result.error, "");
        return machine;
    }

    std::vector<TZC_MC_INST> code_;
    uint32_t endPc_ = 0;
};

TEST_F(McProgram, RunsLoopsAndBranches) {
    readMain(R"(
        MOV     int r1, 0
        MOV     int r2, 1
        LABEL   head:
        JMPC.ge end, int r1, int r0
        MUL     int r2, int r2, 3
        ADD     int r1, int r1, 1
        JMPC.lt head, int r2, 1000
        MOV     int r3, int r1
        JMP     head
        LABEL   end:
    )");
    assemble();
    // r0 is the number of rounds and r2 ends as 3 to that power. A count of 0 leaves at the first
    // test. Up to six rounds r2 is at most 729 and JMPC.lt jumps back; from the seventh on it is
    // 2187 or more and JMP does, so 9 takes both ways.
    for (uint32_t count : {0u, 4u, 9u}) {
        uint32_t power = 1;
        for (uint32_t i = 0; i < count; ++i) power *= 3;
        EXPECT_EQ(run({{count}}).temps[2][0], power);
    }
}

TEST_F(McProgram, CallsFunctionsInBothDirections) {
    // `twice` begins with a call of a function that comes later, and is itself called before that
    // one is reached.
    read(R"(VK:fragment
level 8
function @twice(void)() {
    CALL    @once
    CALL    @once
    RET
}
function @main(void)() {
    MOV     r0, 1.0
    CALL    @twice
    CALL    @more
    MOV     r1, r0
}
function @more(void)() {
    CALL    @twice
    RET
}
function @once(void)() {
    MUL     r0, r0, 3.0
    RET
}
)");
    assemble();
    // Main is written second but has to begin at pc 0.
    EXPECT_EQ(firstInst(shader_->mainFunction)->machineCodeIndex, 0u);
    // The last MOV of main carries a second machine instruction here, while in a shader of one
    // function it has just one.
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeCount, 2u);
    // `twice` multiplies by 9 and runs once directly and once through `more`, so 1.0 ends as 81.
    EXPECT_EQ(run().temp(1, 0), 81.0f);
}

TEST_F(McProgram, BranchesWhenSomeChannelDiffers) {
    readMain("MOV r2, 0.0\nJMPC.ne end, vec2 r0, vec2 r1\nMOV r2, 1.0\nLABEL end:");
    assemble();
    // Both runs agree in x, so the jump depends on y alone: equal channels fall through to the
    // second MOV, and a single different one skips it.
    EXPECT_EQ(run({mcFloats(1, 2), mcFloats(1, 2)}).temp(2, 0), 1.0f);
    EXPECT_EQ(run({mcFloats(1, 2), mcFloats(1, 3)}).temp(2, 0), 0.0f);
}

TEST_F(McProgram, ReplacesCodeThatWasGeneratedBefore) {
    readMain("MOV r1, 1.0\nMOV r2, 2.0\nMOV r3, r1");
    assemble();
    const std::vector<TZC_MC_INST> before = code_;
    NUR_Function* main = shader_->mainFunction;
    // The nop yields no code, so the other two instructions move one pc forward, and assemble
    // would report any pc left over from the first run.
    ASSERT_EQ(NUR_Function_ChangeInstToNop(main, firstInst(main)), TZC_OK);
    endPc_ = 0;
    assemble();
    EXPECT_EQ(code_.size(), before.size() - 1);
}

// Random code on registers that start at any channel: the machine code must leave the registers as
// the instructions say.
class RandomCode {
  public:
    // The standard fixes the sequence of this engine for a given seed, so a failing seed produces
    // the same code again.
    explicit RandomCode(uint32_t seed) : random_(seed) {}

    std::string make(uint32_t length) {
        std::string code;
        while (length--) code += inst() + "\n";
        return code;
    }

  private:
    // Each register holds floats or integers only.
    struct Value {
        // A value is width channels of register reg beginning at channel first, so first + width
        // must not exceed 4.
        uint32_t reg, first, width;
    };
    // {1, 1, 3} is r1.yzw, and r2 is split into xy and zw. The registers 0 to 3 hold floats and 4
    // to 6 integers, and McRandom relies on this split when it declares and fills them.
    static constexpr Value kFloats[] = {{0, 0, 4}, {1, 1, 3}, {2, 0, 2}, {2, 2, 2}, {3, 3, 1}};
    static constexpr Value kInts[] = {{4, 0, 4}, {5, 0, 1}, {5, 1, 3}, {6, 2, 2}, {6, 0, 2}};

    // count must not be 0. The slight bias of the remainder does not matter here.
    uint32_t below(uint32_t count) { return random_() % count; }
    template <class List>
    const auto& pick(const List& list) {
        return list[below(static_cast<uint32_t>(std::size(list)))];
    }
    const Value& value(bool isFloat) { return isFloat ? pick(kFloats) : pick(kInts); }

    // Gives for example "vec3 r1<1.xy" or "float r3<3.x". The suffix counts channels from the
    // start of the value, so x of r1<1 is the y of the register.
    static std::string name(const Value& value, const std::string& type,
                            const std::string& suffix) {
        const std::string vectors[] = {"", type == "float" ? "vec" : "ivec"};
        return (value.width == 1 ? type : vectors[1] + std::to_string(value.width)) + " r" +
               std::to_string(value.reg) + "<" + std::to_string(value.first) + suffix;
    }
    // One source in eight is an immediate. The others get four channels, each drawn below the
    // width of the value, so no channel beyond it is read; integer sources get no modifiers.
    std::string source(bool isFloat, bool mayBeAbsolute) {
        if (below(8) == 0) return isFloat ? pick(kFloatValues) : pick(kIntValues);
        const Value& from = value(isFloat);
        std::string channels = ".";
        for (int i = 0; i < 4; ++i) channels += "xyzw"[below(from.width)];
        std::string modifier = pick(kModifiers);
        // Of the float sources only that of F2I comes here without permission, so it may be
        // negated but never made absolute.
        if (!mayBeAbsolute && modifier.find("abs") != modifier.npos) modifier.clear();
        return name(from, isFloat ? "float" : "int", (isFloat ? modifier : "") + channels);
    }
    std::string dest(bool isFloat) {
        const Value& to = value(isFloat);
        std::string channels;
        // Draws again until at least one channel is written. Channels are added in rising order,
        // so the mask is always well formed.
        while (channels.empty()) {
            for (uint32_t i = 0; i < to.width; ++i) {
                if (below(2)) channels += "xyzw"[i];
            }
        }
        return name(to, isFloat ? "float" : "int", "." + channels);
    }
    std::string inst() {
        const bool isFloat = below(2);
        const auto [opcode, count] = isFloat ? pick(kFloatOps) : pick(kIntOps);
        std::string text = opcode;
        const bool isConditional = text == "CMOV" || text == "SELECT" || text == "SET";
        if (isConditional) text += pick(kConditions);
        // These two read the other type than they write: I2F stands among the float operations but
        // takes an integer source, and F2I the other way round.
        const bool fromOther = text == "I2F" || text == "F2I";
        text += " " + dest(isFloat);
        for (uint32_t i = 0; i < count; ++i) text += ", " + source(isFloat != fromOther, isFloat);
        return text;
    }

    // The count is the number of sources, without the destination.
    struct Op {
        const char* name;
        uint32_t count;
    };
    static constexpr Op kFloatOps[] = {
        {"ADD", 2}, {"SUB", 2}, {"MUL", 2}, {"MAD", 3}, {"FLOOR", 1}, {"FRAC", 1},
        {"SAT", 1}, {"ABS", 1}, {"NEG", 1}, {"MOV", 1}, {"CMOV", 3},  {"SELECT", 3},
        {"SET", 2}, {"DP2", 2}, {"DP3", 2}, {"DP4", 2}, {"I2F", 1},   {"STEP", 2},
    };
    static constexpr Op kIntOps[] = {
        {"ADD", 2},         {"SUB", 2},        {"MUL", 2},         {"MAD", 3},    {"ABS", 1},
        {"NEG", 1},         {"MOV", 1},        {"CMOV", 3},        {"SELECT", 3}, {"SET", 2},
        {"AND_BITWISE", 2}, {"OR_BITWISE", 2}, {"NOT_BITWISE", 1}, {"F2I", 1},
    };
    static constexpr const char* kConditions[] = {".gt", ".lt", ".ge", ".le", ".eq", ".ne"};
    // The empty modifier is listed three times among seven, so plain operands come up more often
    // than any single modifier.
    static constexpr const char* kModifiers[] = {"",     "",         "",        ".neg",
                                                 ".abs", ".abs.neg", ".neg.abs"};
    static constexpr const char* kFloatValues[] = {"0.0", "1.0", "-2.5", "0.25"};
    // 500000 still fits the signed 20-bit immediate, and so does its negative, which SUB needs.
    static constexpr const char* kIntValues[] = {"0", "1", "-7", "500000"};

    std::minstd_rand random_;
};

// Each parameter is the seed of one random program.
class McRandom : public McProgram, public testing::WithParamInterface<uint32_t> {};

TEST_P(McRandom, LeavesTheRegistersAsTheInstructionsSay) {
    constexpr uint32_t kRegisters = 7, kFloatRegisters = 4;
    declarations_.clear();
    for (uint32_t i = 0; i < kRegisters; ++i) {
        // The numbers from 20 and 40 on keep these virtual registers apart from temp(0) to
        // temp(6), which the random code uses.
        const std::string number = std::to_string(i), type = i < kFloatRegisters ? "vec4" : "ivec4";
        declarations_ += type + " in before" + number + " ==> temp(" + std::to_string(20 + i) +
                         ");\n" + type + " out after" + number + " ==> temp(" +
                         std::to_string(40 + i) + ");\n";
    }
    const std::string code = RandomCode(GetParam()).make(60);
    SCOPED_TRACE(code);
    readMain(code);
    ASSERT_TRUE(shader_);
    shader_->isRegsAllocated = 1;

    EvalInput input;
    std::vector<McChannels> temps;
    for (uint32_t i = 0; i < kRegisters; ++i) {
        const float x = static_cast<float>(i);
        const uint32_t n = i * 11;
        // Each register gets different values, with negative ones, fractions and single bits among
        // them: r2 holds 2, -3, 2.125 and 3, and r4 holds 44, -44, 1936 and 16. 0 - n wraps around
        // to the bits of the negative number.
        temps.push_back(i < kFloatRegisters ? mcFloats(x, -1.5f * x, 0.125f + x, 3)
                                            : McChannels{n, 0 - n, n * n, 1u << i});
        // The evaluator starts from the same bits that run later loads into the machine.
        input.values["before" + std::to_string(i)] = {temps[i].begin(), temps[i].end()};
        for (const char* name : {"before", "after"}) {
            NUR_Symbol* symbol = findSymbol(shader_.get(), (name + std::to_string(i)).c_str());
            for (NUR_Symbol* place :
                 {symbol, NUR_Shader_FindVirRegSymbol(shader_.get(), symbol->firstVirReg)}) {
                // Puts before and after, the symbol as well as its virtual register, into the
                // register that the code calls r with this number. That ties the named inputs and
                // outputs to what the code reads and writes.
                place->hwRegister = i;
            }
        }
    }
    // Evaluated before generation, so the expected values come from the instructions as they were
    // read.
    const EvalResult expected = evaluate(shader_.get(), input);
    ASSERT_EQ(expected.error, "");

    assemble();
    const McMachine machine = run(temps);
    for (uint32_t i = 0; i < kRegisters; ++i) {
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const EvalWord& word = expected.outputs.at("after" + std::to_string(i))[channel];
            const uint32_t bits = machine.temps[i][channel];
            // Infinities can turn into NaN along the way, and the bits of a NaN may differ between
            // evaluator and machine, so any NaN will do. All else must agree bit for bit, even the
            // sign of zero.
            if (i < kFloatRegisters && std::isnan(word.asFloat())) {
                EXPECT_TRUE(std::isnan(machine.temp(i, channel)));
            } else {
                EXPECT_EQ(bits, word.bits) << "r" << i << "."
                                           << "xyzw"[channel];
            }
        }
    }
}

// The end of the range is excluded, which leaves the 100 seeds from 1 to 100.
INSTANTIATE_TEST_SUITE_P(Seeds, McRandom, testing::Range(1u, 101u));

}  // namespace
