// The evaluator of NUR code and that of machine code are each the judge of half the compiler, so
// they must say the same of the operations that both know.
#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "bed/machine/code.h"
#include "bed/machine/machine.h"
#include "bed/nur/eval/eval.h"
#include "bed/nur/text/shader_text.h"
#include "nur/code/opcode_table.h"

namespace {

// Runs one operation twice, as a line of NUR shader text through evaluate() and as a single
// encoded machine instruction through mcRun(), and expects the same words from both. compare()
// does the whole trip: it builds both forms, then feeds them the same inputs round after round and
// checks all four channels of the result. The two tests only supply pairs of opcodes, the first
// for arithmetic and bit operations, the second for each condition. A row states that its two
// opcodes mean the same for that type.
struct Type {
    uint32_t machine;
    const char* vector;
};
constexpr Type kFloat = {MC_TYPE_F32, "vec4"};
constexpr Type kInt = {MC_TYPE_S32, "ivec4"};
constexpr Type kUint = {MC_TYPE_U32, "uvec4"};

// The inputs of a round repeat after 13 rounds for floats and after 11 for integers, the lengths
// of the lists in someValues. So 16 rounds cover each list in full, and more rounds would add no
// new combination.
constexpr uint32_t kRounds = 16;

std::vector<uint32_t> someValues(const Type& type, uint32_t source, uint32_t round) {
    const std::vector<float> floats = {0.0f,     -0.0f,     1.5f, -2.25f, 1.0f,   -1.0f,  1e30f,
                                       INFINITY, -INFINITY, NAN,  0.5f,   100.0f, 3.4e38f};
    // Signed and unsigned types share these words: 0xfffffff9 is -7 or a huge number, 31 and 33
    // lie on both sides of the word size for shifts, and 0x80000000 and 0x7fffffff are the ends of
    // the signed range.
    const std::vector<uint32_t> words = {0,  1,  2,          7,          0xffffffff, 0xfffffff9,
                                         31, 33, 0x80000000, 0x7fffffff, 0x12345678};
    std::vector<uint32_t> values;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        // Each source walks the list with its own stride (1, 5, 9) and start (0, 3, 6), so
        // operands differ within a channel. In round 1, channel 2, the second source has index 6 *
        // 5 + 3 = 33, which gives floats[7], INFINITY, or words[0]. The strides share no factor
        // with 13 or 11, so no entry is left out.
        const uint32_t index = (round * 4 + channel) * (source * 4 + 1) + source * 3;
        values.push_back(type.machine == MC_TYPE_F32
                             ? std::bit_cast<uint32_t>(floats[index % floats.size()])
                             : words[index % words.size()]);
    }
    return values;
}

// Integers must agree bit for bit. Floats may also differ in the payload of a NaN, and `b` may be
// a zero of either sign where `a` is subnormal. That makes the order of the arguments matter: `b`
// has to be the machine's word. Zeros of different sign are otherwise not the same.
bool isSame(const Type& type, uint32_t a, uint32_t b) {
    if (type.machine != MC_TYPE_F32 || a == b) return a == b;
    const float x = std::bit_cast<float>(a), y = std::bit_cast<float>(b);
    const bool isLost = std::fpclassify(x) == FP_SUBNORMAL && y == 0;  // on the chip alone
    return isLost || (std::isnan(x) && std::isnan(y));
}

// Both run `result = operation(a, b, c)` over many values.
void compare(const Type& type, uint32_t opcode, uint32_t condition, McInst machineInst,
             uint32_t sourceCount, const char* channels = "") {
    const std::string code = std::string(NUR_OpcodeNames[opcode]) + NUR_ConditionOpNames[condition];
    SCOPED_TRACE(code + " on " + type.vector);
    std::string text = "VK:fragment\n";
    std::string operands;
    for (uint32_t i = 0; i < sourceCount; ++i) {
        const std::string name(1, static_cast<char>('a' + i));
        text += std::string(type.vector) + " in " + name + ";\n";
        operands += ", " + name;
    }
    // The result gets a value first, as temps[0] does below, so that channels which the operation
    // leaves alone are defined and can be compared too.
    text += std::string(type.vector) + " out result;\nfunction @main(void)() {\nMOV result, 99\n" +
            code + " result" + channels + operands + "\n}\n";
    const ShaderPtr shader = readShader(text);

    ztHW_CAPS caps = {};
    // requireFeatures refuses an instruction whose feature is not set, so a new row may need its
    // feature added here. The features for integer types stay off, since with them requireWidth
    // would refuse products over several channels.
    for (const uint32_t feature :
         {TZC_HW_INTEGER, TZC_HW_FULL_LINKER, TZC_HW_FMA, TZC_HW_IMMEDIATES, TZC_HW_FLOOR_CEIL_SIGN,
          TZC_HW_SQRT_SIN_COS, TZC_HW_EXTENDED_INSTS})
        ztHW_SetFeature(&caps, feature, 1);
    McMachine machine(caps);
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &machine.caps, 0, 0);
    std::vector<TZC_MC_SRC> sources;
    // Any text in `channels` gives the mask 0x1, so it has to be ".x"; with ".xy" the NUR code
    // would write a channel that the machine does not.
    machineInst.type(type.machine).when(condition).to(0, *channels ? 0x1 : 0xf);
    machineInst.sourceCount = sourceCount;
    // Temp 0 is the result, so a, b and c lie in temps 1 to 3.
    for (uint32_t i = 0; i < sourceCount; ++i) machineInst.sources[i] = mcTemp(i + 1);
    TZC_MC_INST words;
    ASSERT_EQ(tzcMC_EncodeInst(&codec, &machineInst, &words), 1u);

    for (uint32_t round = 0; round < kRounds; ++round) {
        EvalInput input;
        machine.temps[0].fill(99);
        for (uint32_t i = 0; i < sourceCount; ++i) {
            const auto values = someValues(type, i, round);
            input.values[std::string(1, static_cast<char>('a' + i))] = values;
            std::copy(values.begin(), values.end(), machine.temps[i + 1].begin());
        }
        const EvalResult result = evaluate(shader.get(), input);
        ASSERT_EQ(result.error, "");
        ASSERT_EQ(mcRun(machine, {&words, 1}, 0).error, "");
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const EvalWord word = result.outputs.at("result")[channel];
            EXPECT_TRUE(word.isDefined && isSame(type, word.bits, machine.temps[0][channel]))
                << "round " << round << ", channel " << channel << ": " << std::hex << word.bits
                << " and " << machine.temps[0][channel];
        }
    }
}

TEST(Evaluators, ComputeTheSame) {
    // The type belongs to the row because one NUR opcode can need different machine opcodes: MUL
    // is MC_OP_MUL for floats and MC_OP_IMULLO0 for integers. Both signs are listed where the sign
    // changes the result, as in the high half of a product.
    const struct {
        Type type;
        uint32_t opcode, machineOpcode, sourceCount;
    } kRows[] = {
        {kFloat, NUR_OP_ADD, MC_OP_ADD, 2},         {kFloat, NUR_OP_MUL, MC_OP_MUL, 2},
        {kFloat, NUR_OP_MAD, MC_OP_MAD, 3},         {kFloat, NUR_OP_FMA, MC_OP_FMA, 3},
        {kFloat, NUR_OP_FRAC, MC_OP_FRC, 1},        {kFloat, NUR_OP_FLOOR, MC_OP_FLOOR, 1},
        {kFloat, NUR_OP_CEIL, MC_OP_CEIL, 1},       {kFloat, NUR_OP_SIGN, MC_OP_SIGN, 1},
        {kFloat, NUR_OP_DP2, MC_OP_DP2, 2},         {kFloat, NUR_OP_DP3, MC_OP_DP3, 2},
        {kFloat, NUR_OP_DP4, MC_OP_DP4, 2},         {kInt, NUR_OP_ADD, MC_OP_ADD, 2},
        {kInt, NUR_OP_MUL, MC_OP_IMULLO0, 2},       {kInt, NUR_OP_MAD, MC_OP_IMADLO0, 3},
        {kInt, NUR_OP_ADDSAT, MC_OP_IADDSAT, 2},    {kUint, NUR_OP_ADDSAT, MC_OP_IADDSAT, 2},
        {kInt, NUR_OP_MULHI, MC_OP_IMULHI0, 2},     {kUint, NUR_OP_MULHI, MC_OP_IMULHI0, 2},
        {kInt, NUR_OP_ABS, MC_OP_IABS, 1},          {kInt, NUR_OP_AND_BITWISE, MC_OP_AND, 2},
        {kInt, NUR_OP_OR_BITWISE, MC_OP_OR, 2},     {kInt, NUR_OP_XOR_BITWISE, MC_OP_XOR, 2},
        {kInt, NUR_OP_NOT_BITWISE, MC_OP_NOT, 1},   {kInt, NUR_OP_LSHIFT, MC_OP_LSHIFT, 2},
        {kInt, NUR_OP_MULSAT, MC_OP_IMULLOSAT0, 2}, {kUint, NUR_OP_MULSAT, MC_OP_IMULLOSAT0, 2},
        {kInt, NUR_OP_MADSAT, MC_OP_IMADLOSAT0, 3}, {kUint, NUR_OP_ROTATE, MC_OP_ROTATE, 2},
        {kInt, NUR_OP_LEADZERO, MC_OP_LEADZERO, 1}, {kInt, NUR_OP_POPCOUNT, MC_OP_POPCOUNT, 1},
        {kInt, NUR_OP_BITREV, MC_OP_BIT_REV, 1},    {kInt, NUR_OP_BYTEREV, MC_OP_BYTE_REV, 1},
        {kFloat, NUR_OP_MULLO, MC_OP_MULLO, 2},     {kInt, NUR_OP_RSHIFT, MC_OP_RSHIFT, 2},
        {kUint, NUR_OP_RSHIFT, MC_OP_RSHIFT, 2},
    };
    for (const auto& row : kRows) {
        compare(row.type, row.opcode, NUR_COND_NONE, McInst(row.machineOpcode), row.sourceCount);
    }
    // In round 0, channel 1, the sources are -0.0 and -INFINITY, whose ordinary product is NaN, so
    // that pair reaches the case this control bit is for.
    compare(kFloat, NUR_OP_MUL_Z, NUR_COND_NONE,
            McInst(MC_OP_MUL).with([](auto& control) { control.infX0To0 = 1; }), 2);
    const struct {
        uint32_t opcode, machineOpcode, sourceCount;
    } kScalars[] = {
        {NUR_OP_RCP, MC_OP_RCP, 1},   {NUR_OP_RSQ, MC_OP_RSQ, 1},      {NUR_OP_SQRT, MC_OP_SQRT, 1},
        {NUR_OP_EXP2, MC_OP_EXP, 1},  {NUR_OP_PRE_LOG2, MC_OP_LOG, 1}, {NUR_OP_SINPI, MC_OP_SIN, 1},
        {NUR_OP_COSPI, MC_OP_COS, 1},
    };
    // Only x is computed here, from index 4 * round, which still visits all 13 floats within 13
    // rounds.
    for (const auto& row : kScalars) {
        compare(kFloat, row.opcode, NUR_COND_NONE, McInst(row.machineOpcode), row.sourceCount,
                ".x");
    }
}

TEST(Evaluators, ChooseTheSame) {
    for (const Type& type : {kFloat, kInt, kUint}) {
        // This loop and the tests of ranges below rely on the order of the NUR_COND values.
        for (uint32_t condition = NUR_COND_GT; condition <= NUR_COND_LZ; ++condition) {
            const bool isBitwise = condition >= NUR_COND_AND && condition <= NUR_COND_XOR;
            if (isBitwise && type.machine == MC_TYPE_F32) continue;
            compare(type, NUR_OP_SELECT, condition, McInst(MC_OP_SELECT), 3);
            compare(type, NUR_OP_SET, condition, McInst(MC_OP_SET), 2);
            const bool comparesOne = condition >= NUR_COND_NOT;
            if (comparesOne) continue;
            compare(type, NUR_OP_CMP, condition, McInst(MC_OP_CMP), 3);
            // The machine has no opcode of its own for this here: it is a MOV with a condition,
            // which requireFeatures allows only with TZC_HW_EXTENDED_INSTS.
            compare(type, NUR_OP_CMOV, condition, McInst(MC_OP_MOV), 3);
        }
    }
}

}  // namespace
