/*
 * Calls of OpenCL built-in functions, written as PARAM_CHAIN and INTRINSIC instructions, are
 * converted in small kernels, and the outcome is compared with the expected instructions.
 * kernelWith reads the body of a kernel into a shader, tzcLOWER_ConvertCLIntrinsicCalls rewrites
 * it in place, and the tests then look at its opcodes and operands or at the error code and the
 * text on stderr. The tests of vision functions also share a chip configuration. Its VX2 feature
 * has to be set before the conversion, because it decides which calls are accepted.
 */
#include "lower/high/cl_intrinsics.h"

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"
#include "nur/code/intrinsics.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

ShaderPtr kernelWith(const std::string& code) {
    ShaderPtr shader = readShader("CL:compute\nlevel 4\nfunction @main(void)() {\n" + code + "\n}");
    shader->clientApi = NUR_API_CL;
    return shader;
}

TEST(ClIntrinsics, MergesChainsThatCrossOtherCalls) {
    // The list comes first, wherever it stands.
    for (const std::string link : {"int temp(1), 3", "3, int temp(1)"}) {
        // The first chain collects 1 and 2, and the one for temp(2) adds 3, so madsat gets 1, 2, 3
        // even though two other calls stand between. The chain of 7 and 8 is still open when any
        // is reached and must end up with ldexp alone.
        const ShaderPtr shader = kernelWith(R"(
        PARAM_CHAIN int temp(1), 1, 2
        PARAM_CHAIN int temp(5), 7, 8
        INTRINSIC int temp(9), any, 9
        INTRINSIC int temp(6), ldexp, int temp(5)
        PARAM_CHAIN int temp(2), )" + link + R"(
        INTRINSIC int temp(3), madsat, int temp(2))");
        ASSERT_EQ(tzcLOWER_ConvertCLIntrinsicCalls(shader.get()), TZC_OK);
        EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
        const NUR_Inst* inst = firstInst(shader->mainFunction);
        // The chains are gone, so the first instruction left is the converted any.
        EXPECT_EQ(inst->opcode, NUR_OP_ANY);
        // ldexp remains a call here, with its two parameters gathered in a list as the second
        // source.
        EXPECT_EQ(inst->next->src[1]->parameters->count, 2u);
        inst = inst->next->next;
        ASSERT_EQ(inst->opcode, NUR_OP_MADSAT);
        for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(inst->src[i]->immediate, i + 1);
    }

    // A chain whose result no call takes up is an error.
    EXPECT_EQ(tzcLOWER_ConvertCLIntrinsicCalls(kernelWith("PARAM_CHAIN int temp(1), 1, 2").get()),
              TZC_ERR_INVALID_DATA);
}

// Apart from underscores, a vision function is called like its instruction.
TEST(ClIntrinsics, EveryVisionFunctionBecomesItsInstruction) {
    TZC_HW_CONFIG chip = useChip();
    for (uint32_t kind = NUR_INTRIN_ZEMI_ABS_DIFF; kind < NUR_INTRIN_ZEMI_END; ++kind) {
        const std::string name = NUR_IntrinsicKindNames[kind];
        if (!name.starts_with("zemi_") || kind == NUR_INTRIN_ZEMI_ERROR) continue;
        // This relies on the order of the kinds: those from NUR_INTRIN_ZEMI_INDEX_ADD on are
        // converted with VX2, the earlier ones without it. A new kind has to be added on the
        // proper side.
        setChipFeature(chip, TZC_HW_VX2, kind >= NUR_INTRIN_ZEMI_INDEX_ADD);
        const ShaderPtr shader = kernelWith("INTRINSIC int temp(1), " + name + ", [0, 0, 0, 0, 0]");
        ASSERT_EQ(tzcLOWER_ConvertCLIntrinsicCalls(shader.get()), TZC_OK) << name;
        const auto plain = [](std::string text) {
            std::erase(text, '_');
            for (char& letter : text) letter = static_cast<char>(std::tolower(letter));
            return text;
        };
        // Case and underscores are dropped on both sides: zemi_dp2x16 loses its first five
        // characters and becomes vxdp2x16, as does VX_DP2X16. Loads and stores become the general
        // instructions and need names of their own.
        const std::string expected = name.starts_with("zemi_vload") ? "load"
                                     : name.starts_with("zemi_vstore")
                                         ? "store"
                                         : "vx" + plain(name.substr(5));
        EXPECT_EQ(plain(NUR_OpcodeNames[firstInst(shader->mainFunction)->opcode]), expected);
    }
}

// Without a third summand the function has a plain 0, which is no packed vector.
TEST(ClIntrinsics, OnlyAZeroTakesTheTypeOfTheOtherSummands) {
    TZC_HW_CONFIG chip = useChip();
    setChipFeature(chip, TZC_HW_VX2, true);
    // The 0 has to become uchar_P16 like the other two summands, while a real char_P16 operand
    // keeps its type.
    for (const auto& [summand, typeId] :
         {std::pair("0", NUR_TYPE_UCHAR_P16), {"char_P16 temp(4)", NUR_TYPE_CHAR_P16}}) {
        const ShaderPtr shader = kernelWith(
            "INTRINSIC uchar_P16 temp(1), zemi_iadd, [uchar_P16 "
            "temp(2), uchar_P16 temp(3), " +
            std::string(summand) + ", 0xf00]");
        ASSERT_EQ(tzcLOWER_ConvertCLIntrinsicCalls(shader.get()), TZC_OK);
        const NUR_Inst* inst = firstInst(shader->mainFunction);
        ASSERT_EQ(inst->opcode, NUR_OP_VX_IADD);
        EXPECT_EQ(inst->src[2]->typeId, typeId);
    }
}

TEST(ClIntrinsics, SaysWhatTheChipCannotDo) {
    TZC_HW_CONFIG chip = useChip();
    // In the modifier the last bin starts at bit 8: 0x600 means bins 0 to 6, which are seven and
    // allowed, and 0x700 means eight, one too many for VX_BILINEAR. Some calls appear twice
    // because the limit depends on VX2; rows without a last field run without it.
    const struct {
        const char* call;
        TZC_ERR code;
        const char* message;
        bool isVx2 = false;
    } cases[] = {
        {"zemi_bi_linear, [0, 0, 0, 0x600]", TZC_OK, ""},
        {"zemi_bi_linear, [0, 0, 0, 0x700]", TZC_ERR_INVALID_ARGUMENT,
         "Error: VX_BILINEAR [StartBin:0, EndBin:7] using more than 7 bins is not supported.\n"},
        {"zemi_bi_linear, [0, 0, 0, int temp(1)]", TZC_ERR_FAILURE,
         "Error: ZEMI Modifier must be an immediate number.\n"},
        {"zemi_index_add, [0, 0, 0, 0]", TZC_ERR_INVALID_ARGUMENT,
         "Error: VX2 opcode VX_INDEXADD is not supported in non-VX2 chip.\n"},
        {"zemi_error, [1]", TZC_ERR_INVALID_ARGUMENT, "Error: VXC_IAdd() is not supported.\n"},
        {"zemi_lerp, [0, 0, 0, 0x700]", TZC_OK, ""},
        {"zemi_lerp, [0, 0, 0, 0x700]", TZC_ERR_INVALID_ARGUMENT,
         "Error: VX_LERP [StartBin:0, EndBin:7] using more than 7 bins is not supported in VX2.\n",
         true},
        {"zemi_iacc_sq, [0, 0, 0, 0x800]", TZC_OK, ""},
        {"zemi_iacc_sq, [0, 0, 0, 0x800]", TZC_ERR_INVALID_ARGUMENT,
         "Error: VX_IACCSQ [StartBin:0, EndBin:8] using more than 8 bins is not supported in "
         "VX2.\n",
         true},
        {"zemi_select_add, [0, 0, 0, 0x800]", TZC_ERR_INVALID_ARGUMENT,
         "Error: VX_SELECTADD [StartBin:0, EndBin:8] using more than 8 bins is not supported.\n"},
        {"zemi_dp2x16, [0, 0, 0, 0]", TZC_ERR_INVALID_ARGUMENT,
         "Error: opcode VX_DP2X16 is not supported in VX2.\n", true},
    };
    for (const auto& [call, code, message, isVx2] : cases) {
        // The feature is set for every row, on or off, so that none inherits it from the row
        // before.
        setChipFeature(chip, TZC_HW_VX2, isVx2);
        const ShaderPtr shader = kernelWith(std::string("INTRINSIC int temp(1), ") + call);
        // GoogleTest allows one capture of stderr at a time, so each round has to end its own by
        // fetching the text. Calls that succeed must print nothing.
        testing::internal::CaptureStderr();
        EXPECT_EQ(tzcLOWER_ConvertCLIntrinsicCalls(shader.get()), code) << call;
        EXPECT_EQ(testing::internal::GetCapturedStderr(), message);
    }
}

}  // namespace
