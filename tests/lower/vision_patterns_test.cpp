// The expansions of the vision extension. No evaluator knows these instructions, so the tests look
// at the operands that reach them.
#include <array>
#include <set>

#include "hep_test.h"
#include "hwpass/walks.h"
#include "lower/examples.h"
#include "lower/lowering.h"
#include "nur/code/vision.h"

using namespace tzc;

namespace {

// The operand is the whole modifier word as one decimal number, because that is how the shader
// text spells it. Both bins are inclusive, so modifier(2, 5) asks for four bins, 2 to 5. The cast
// needs VxModifier to be exactly 32 bits wide, or it does not compile.
std::string modifier(uint32_t start, uint32_t end, uint32_t mode = 0) {
    const VxModifier word = {.endBin = end, .startBin = start, .mode = mode};
    return "<ZemiModifier>" + std::to_string(std::bit_cast<uint32_t>(word));
}

// Declares r, s, t and d with the given type and a as a vec4, puts the code into a compute shader
// and runs the one lowering pass over it. A pass that returns an error fails the test, but the
// shader still comes back for the caller to look at.
ShaderPtr lowered(const std::string& code, const std::string& type = "uchar_P16",
                  bool hasVx2 = true) {
    ShaderPtr shader = shaderWith(
        replaced("$ global r; $ global s; $ global t; $ global d; vec4 global a;", "$", type), code,
        "CL:compute");
    TZC_HW_CONFIG chip = useChip("opencl");
    setChipFeature(chip, TZC_HW_VX2, hasVx2);
    Compiler compiler(shader.get(), chip);
    EXPECT_EQ(compiler.run(TZC_PASS(TZC_LOWERM2L)), "");
    return shader;
}

// As "0-3 4-7".
std::string binsOf(NUR_Shader* shader, uint32_t opcode) {
    std::string text;
    for (const NUR_Inst* inst : instsOfMain(shader, opcode)) {
        const VxModifier bins = vxModifier(*NUR_Inst_GetZemiModifierOperand(inst));
        text += (text.empty() ? "" : " ") + std::to_string(bins.startBin) + "-" +
                std::to_string(bins.endBin);
    }
    return text;
}

// A bit for each byte of the destination.
uint32_t bytesWritten(const NUR_Inst* inst) {
    // A swizzle carries no bins, but has its mask of written bytes as an immediate in the third
    // source.
    if (inst->opcode == NUR_OP_SWIZZLE) return inst->src[2]->immediate;
    const VxModifier bins = vxModifier(*NUR_Inst_GetZemiModifierOperand(inst));
    // Sets the bits from startBin to endBin. For bins 2-5 that is 64 - 4 = 0x3c. Shifting 2 rather
    // than 1 takes in the end bin itself. A bin counts as one byte, so this holds for types with
    // 8-bit elements.
    return (2u << bins.endBin) - (1u << bins.startBin);
}

using Words = std::array<uint32_t, 16>;
// Takes the sixteen words behind the fourth source of the instruction with that index among those
// of the opcode. They are copied, so they stay valid when the shader is gone. An index with no
// such instruction throws.
Words constantOf(NUR_Shader* shader, uint32_t opcode, size_t index) {
    const NUR_Operand* uniform = instsOfMain(shader, opcode).at(index)->src[3];
    Words words;
    std::copy_n(constantAt(shader, uniform->symbol->uniform->constId)->value.u32, 16,
                words.begin());
    return words;
}

TEST(VisionPatterns, EachMakesASoundShader) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    Examples examples;
    // Each code is tried with 8-bit and with 16-bit elements, over bins 0-5. The examples are
    // marked NotRun because nothing can compute their values, so what is judged is the shader and
    // not its results.
    const auto add = [&](const std::string& code, uint32_t mode = 0) {
        for (const auto& example : each("uchar_P16 short_P8", {code + ", " + modifier(0, 5, mode),
                                                               "$ r; $ s; $ t", Values::NotRun})) {
            examples.push_back(example);
        }
    };
    for (uint32_t mode : {0, 1, 2, 3, 4, 5, 8, 9, 10}) add("VX_FILTER r, r, s, t", mode);
    // A window that does not begin at bin 0.
    examples.push_back({"VX_FILTER r, r, s, t, " + modifier(2, 5, 4),
                        "uchar_P16 r; uchar_P16 s; uchar_P16 t", Values::NotRun});
    add("VX_IADD r, s, t, 0");
    add("VX_IADD r, s, t, r");
    add("VX_MAGPHASE r, r, s");
    add("VX_BILINEAR r, s, t, a");
    add("VX_BITREPLACE r, s, t, u");
    // A window of one bin takes a form of its own, which BilinearBlendsEachBinWithItsNeighbour
    // looks at more closely.
    examples.push_back({"VX_BILINEAR r, s, t, a, " + modifier(0, 0),
                        "uchar_P16 r; uchar_P16 s; uchar_P16 t", Values::NotRun});
    EXPECT_RIGHT(judge, inKernel(examples));
    // Asks for coverage as well: a vision pattern that none of the examples above sets off is
    // named here, so a new pattern needs a new example.
    EXPECT_EQ(judge.patternsNeverMatched(visionPatterns), "");
}

TEST(VisionPatterns, APhaseIsCountedAsTheModifierSays) {
    constexpr float kTurn = 6.2831853f;
    for (const auto& [mode, most] : {std::pair{0u, 256.0f}, {16u, 512.0f}}) {
        const ShaderPtr shader = lowered("VX_MAGPHASE d, r, s, " + modifier(0, 5, mode));
        const auto isFactor = [&, most = most](const NUR_Inst* inst) {
            const NUR_Operand* factor = inst->src[1];
            // The factor turns radians into steps, 256 / 6.2832 = 40.7 or 512 / 6.2832 = 81.5. One
            // percent of slack allows for rounding and still tells the two apart.
            return factor->kind == NUR_OPND_IMMEDIATE &&
                   std::abs(factor->immediateFloat * kTurn - most) < 0.01f * most;
        };
        EXPECT_TRUE(std::ranges::any_of(instsOfMain(shader.get(), NUR_OP_MUL), isFactor)) << mode;
    }
}

TEST(VisionPatterns, FiltersHaveTheirWeightsAndWindows) {
    const ShaderPtr sobel = lowered("VX_FILTER d, r, s, t, " + modifier(0, 13, 2));
    EXPECT_EQ(
        constantOf(sobel.get(), NUR_OP_VX_DP8X2, 0),
        (Words{0x55555555, 0x05400540, 0x00210210, 0x11321321, 0xaaaaaaaa, 0, 0, 0x5300, 0x0000ffff,
               0xfffe0001, 0x00020000, 0, 0x0000ffff, 0xfffe0001, 0x00020000, 0}));
    // Every hex digit is the one in the same place of the first constant plus 14, modulo 16:
    // 0x00210210 becomes 0xee0fe0fe. That is two for each of the seven instructions in between.
    const Words lastPair = constantOf(sobel.get(), NUR_OP_VX_DP8X2, 7);
    EXPECT_EQ(lastPair[2], 0xee0fe0feu);
    EXPECT_EQ(lastPair[3], 0xff10f10fu);
    // The digits wrap in the groups of four too. The low three of each half run c d e, d e f, e f
    // 0 and f 0 1.
    const Words lastGroup = constantOf(sobel.get(), NUR_OP_VX_DP4X4, 3);
    EXPECT_EQ(lastGroup[2], 0x1fed0edcu);
    EXPECT_EQ(lastGroup[3], 0x310f30feu);

    const ShaderPtr gauss = lowered("VX_FILTER d, r, s, t, " + modifier(0, 13, 1));
    EXPECT_EQ(constantOf(gauss.get(), NUR_OP_VX_DP4X4, 0),
              (Words{0xd5d5d5d5, 0x40404040, 0x13210210, 0x35432432, 0xaaaaaaaa, 0, 0, 0x5304,
                     0x20001, 1, 0x20001, 1, 0x20001, 1, 0x20001, 1}));
}

TEST(VisionPatterns, EachConstantIsRead) {
    for (const std::string& code :
         {"VX_FILTER d, r, s, t, " + modifier(0, 13, 2),
          "VX_FILTER d, r, s, t, " + modifier(0, 13, 4), "VX_IADD d, r, s, t, " + modifier(0, 15),
          "VX_BITREPLACE d, r, s, t, " + modifier(0, 15)}) {
        const ShaderPtr shader = lowered(code);
        // Gathers the uniforms that the sources of the main function name. Comparing symbols is
        // enough, as each constant has a uniform of its own to look up.
        std::set<const NUR_Symbol*> read;
        for (NUR_Inst* inst : instsOf(shader->mainFunction))
            for (const NUR_Operand* source : sourcesOf(inst)) read.insert(uniformIn(source));
        uint32_t count = 0;
        for (const uint32_t id : idsOf(shader->uniforms)) {
            const NUR_Symbol* uniform = symbolAt(shader.get(), id);
            // Uniforms without an initial value are no constants, so they need no reader.
            if (!(uniform->flags & NUR_UNIFLAG_INITIALIZED)) continue;
            ++count;
            EXPECT_TRUE(read.contains(uniform)) << code << textAt(shader.get(), uniform->nameId);
        }
        // Without this the test would also pass if the expansions made no constants at all.
        EXPECT_GT(count, 0u) << code;
    }
}

TEST(VisionPatterns, FiltersWriteTheBinsThatAreAskedFor) {
    const auto filter = [](uint32_t mode, uint32_t end, const std::string& type = "uchar_P16") {
        return lowered("VX_FILTER d, r, s, t, " + modifier(0, end, mode), type);
    };
    const ShaderPtr sobel = filter(3, 5);
    const auto moves = instsOfMain(sobel.get(), NUR_OP_SWIZZLE);
    ASSERT_EQ(moves.size(), 2u);
    // Six bins are written in two moves, 0-3 and then 4-5, and the masks 0x0f and 0x30 do not
    // overlap.
    EXPECT_EQ(moves[0]->src[2]->immediate, 0x0fu);
    EXPECT_EQ(moves[1]->src[2]->immediate, 0x30u);
    EXPECT_EQ(binsOf(filter(0, 13).get(), NUR_OP_VX_BITEXTRACT), "0-3 4-7 8-11 12-13");
    EXPECT_EQ(binsOf(filter(4, 5, "short_P8").get(), NUR_OP_VX_DP4X4), "0-3 4-5");
    // Bins up to 15 are asked for, but the window of three pixels ends at 13.
    EXPECT_EQ(binsOf(filter(8, 15).get(), NUR_OP_VX_HORZMAX3), "0-13");
    EXPECT_EQ(binsOf(filter(9, 5, "short_P8").get(), NUR_OP_VX_VERTMIN3), "0-7");
    // Signed bytes have no expansion for this filter, so the instruction stays as it was.
    EXPECT_EQ(opcodesOf(filter(2, 5, "char_P16").get()), "VX_FILTER");
    // What lies in front of them and behind them stays, and so do the last two, which have no
    // window.
    for (const auto& [start, end, written] :
         {std::tuple(0u, 5u, 0x3fu), {2u, 5u, 0x3cu}, {0u, 15u, 0x3fffu}, {2u, 15u, 0x3ffcu}}) {
        for (uint32_t mode : {0, 1, 2, 3, 4, 5, 8, 9, 10}) {
            const ShaderPtr shader = lowered("VX_FILTER d, r, s, t, " + modifier(start, end, mode));
            const uint32_t result = findSymbol(shader.get(), "d")->firstVirReg;
            uint32_t bytes = 0;
            for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
                // Writes to temporaries do not count. The result is known by its register number
                // rather than its symbol, since an expansion may reach the same register through
                // another symbol.
                if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL ||
                    inst->dest->symbol->kind != NUR_SYM_VIRREG ||
                    inst->dest->symbol->regNumber != result)
                    continue;
                bytes |= bytesWritten(inst);
            }
            // The pieces together must cover exactly the bins asked for, cut off at 13: 2-15 gives
            // 0x3ffc.
            EXPECT_EQ(bytes, written) << mode;
        }
    }
    // Four magnitudes, and behind them four phases.
    for (const auto& [start, end, bins] :
         {std::tuple(0, 3, "0-3 4-7"), {0, 7, "0-3 4-7"}, {4, 7, "4-7 8-11"}}) {
        const ShaderPtr shader = lowered("VX_MAGPHASE d, r, s, " + modifier(start, end));
        // The start bin alone places both groups, the phases four bins behind the magnitudes. An
        // end of 3 or of 7 makes no difference.
        EXPECT_EQ(binsOf(shader.get(), NUR_OP_VX_CLAMP), bins);
    }
}

TEST(VisionPatterns, TheMeanOfNinePixelsIsRoundedDown) {
    const ShaderPtr shader = lowered("VX_FILTER d, r, s, t, " + modifier(0, 3, 0));
    const float factor = instsOfMain(shader.get(), NUR_OP_MUL).at(0)->src[1]->immediateFloat;
    // Tries every sum that nine bytes can have, 0 to 2295. The cast truncates, so a factor that is
    // a little too small would turn 9 into 0, and one that is too large would turn 17 into 2.
    for (int sum = 0; sum <= 9 * 255; ++sum) ASSERT_EQ(static_cast<int>(sum * factor), sum / 9);
}

TEST(VisionPatterns, NoRowIsReadAfterItIsOverwritten) {
    // The destination is also the first row, then the last row, and then a source of the
    // magnitude.
    for (const std::string& code : {"VX_FILTER r, r, s, t, " + modifier(0, 13, 2),
                                    "VX_FILTER r, s, t, r, " + modifier(0, 13, 10),
                                    "VX_MAGPHASE r, r, s, " + modifier(0, 7)}) {
        const ShaderPtr shader = lowered(code);
        const uint32_t row = findSymbol(shader.get(), "r")->firstVirReg;
        const auto isRow = [&](const NUR_Operand* operand) {
            return operand && operand->kind == NUR_OPND_SYMBOL &&
                   operand->symbol->kind == NUR_SYM_VIRREG && operand->symbol->regNumber == row;
        };
        bool isWritten = false;
        for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
            // An instruction may go on with the result in its place.
            EXPECT_FALSE(isWritten && !isRow(inst->dest) &&
                         std::ranges::any_of(sourcesOf(inst), isRow))
                << code;
            // Marked after the check, because an instruction that reads the row while writing it
            // still sees the old pixels.
            isWritten |= isRow(inst->dest);
        }
    }
}

TEST(VisionPatterns, BilinearBlendsEachBinWithItsNeighbour) {
    const ShaderPtr shader = lowered("VX_BILINEAR d, r, s, a, " + modifier(0, 6));
    // The first blend goes one bin further than the window, since bin 6 of the second needs bin 7
    // as its neighbour.
    EXPECT_EQ(binsOf(shader.get(), NUR_OP_VX_LERP), "0-7 0-6");
    const NUR_Inst* shift = instsOfMain(shader.get(), NUR_OP_SWIZZLE).at(0);
    // Digit i of the selector is i + 1, which moves each bin's right neighbour into its place.
    EXPECT_EQ(shift->src[1]->immediate, 0x7654321u);
    EXPECT_EQ(shift->src[2]->immediate, 0x7fu);

    const ShaderPtr later = lowered("VX_BILINEAR d, r, s, a, " + modifier(2, 5));
    // The first blend starts at bin 0 wherever the window lies. Four bins and one neighbour make
    // 0-4, and the second blend puts the result at 2-5.
    EXPECT_EQ(binsOf(later.get(), NUR_OP_VX_LERP), "0-4 2-5");
    EXPECT_EQ(instsOfMain(later.get(), NUR_OP_SWIZZLE).at(0)->src[2]->immediate, 0x0fu);

    const ShaderPtr single = lowered("VX_BILINEAR d, r, s, a, " + modifier(0, 0));
    EXPECT_EQ(binsOf(single.get(), NUR_OP_VX_LERP), "0-1 0-0");
    const NUR_Inst* spread = instsOfMain(single.get(), NUR_OP_BITEXTRACT).at(0);
    // With a single bin the neighbour is not shifted down by a swizzle. The two blended bins are
    // spread over components, and the second blend reads the neighbour from y.
    const NUR_Operand* neighbour = instsOfMain(single.get(), NUR_OP_VX_LERP).at(1)->src[1];
    EXPECT_EQ(neighbour->symbol, spread->dest->symbol);
    EXPECT_EQ(neighbour->swizzle, NUR_SWIZZLE_YYYY);
}

TEST(VisionPatterns, OnlyTheSecondExtensionNeedsThem) {
    const std::string code = "VX_IADD d, r, s, 0, " + modifier(0, 15) + "\nVX_DP2X16 d, r, s, " +
                             modifier(0, 15) + ", a";
    // The capture spans both runs, so the one message expected below also shows that the run
    // without the feature prints nothing.
    hepTestCaptureConsole();
    EXPECT_EQ(opcodesOf(lowered(code, "uchar_P16", false).get()), "VX_IADD VX_DP2X16");
    // VX_IADD is replaced, while VX_DP2X16 has no expansion. It is reported on the console and
    // left in place, and the pass itself does not fail.
    EXPECT_EQ(opcodesOf(lowered(code).get()), "VX_DP2X8 VX_DP2X8 VX_CLAMP VX_DP2X16");
    EXPECT_EQ(hepTestTakeConsole(), "Error: opcode VX_DP2X16 is not supported in VX2\n");
}

}  // namespace
