// What folding decides about an instruction with constant sources is what it does when it runs.
#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <random>

#include "bed/nur/eval/eval.h"
#include "bed/nur/text/shader_text.h"
#include "bed/seeds.h"
#include "nur/code/opcode_table.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Folds one instruction whose sources are random, runs the same shader in the evaluator, and
// compares the two results channel by channel. RandomOperands serves one shader and one seed: it
// draws types, values, swizzles and modifiers, and adds the constants and uniforms they need to
// that shader, so a seed printed in a failure brings the same case back. A test first asks the
// library whether it can decide the instruction, skips the seed if not, then folds, then runs. The
// count of decided seeds keeps a test from passing by skipping nearly everything.
constexpr uint32_t kTypes[] = {NUR_TYPE_FLOAT, NUR_TYPE_INT,    NUR_TYPE_UINT,  NUR_TYPE_SHORT,
                               NUR_TYPE_CHAR,  NUR_TYPE_USHORT, NUR_TYPE_UCHAR, NUR_TYPE_BOOL};

// Makes operands that read a known value in all the ways there are.
class RandomOperands {
  public:
    RandomOperands(NUR_Shader* shader, uint32_t seed) : shader_(shader), random_(seed) {}

    uint32_t below(uint32_t count) { return random_() % count; }
    uint32_t type() { return kTypes[below(std::size(kTypes))]; }

    void set(NUR_Operand* operand, uint32_t typeId) {
        const uint32_t vectorId = NUR_TypeId_ComposeNonOpaqueType(typeId, 1 + below(4), 1);
        switch (below(4)) {
            case 0:
                NUR_Operand_SetImmediate(operand, typeId, value(typeId));
                break;
            case 1:
                NUR_Operand_SetConst(operand, vectorId, constant(vectorId));
                break;
            default:
                setUniform(operand, vectorId);
        }
        // channels that the value has
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            // The type is taken from the operand, not from vectorId, since setUniform may have
            // made it a three-component register of a matrix. A channel takes two bits: component
            // 2 for channel 1 adds 2 << 2 = 8.
            operand->swizzle |= below(builtinType(operand->typeId).channels) << (2 * i);
        }
        if (below(8) == 0) operand->modifier = 1 + below(3);
        if (below(16) == 0 && typeId != NUR_TYPE_FLOAT) operand->leftShift = 1;
    }

  private:
    uint32_t value(uint32_t typeId) {
        const float floats[] = {0.0f, -0.0f, 1.0f, -1.5f, 3e38f, 1e-40f, INFINITY, NAN};
        const uint32_t words[] = {0, 1, 2, 7, 0xffffffff, 0x80000000, 0x7fffffff};
        switch (typeId) {
            case NUR_TYPE_FLOAT:
                return std::bit_cast<uint32_t>(floats[below(std::size(floats))]);
            case NUR_TYPE_BOOL:
                return below(2);
            default: {
                const uint32_t word = below(4) ? words[below(std::size(words))] : random_();
                // Narrow values are handed over as whole words, extended by their sign or by
                // zeros. For one byte cut is 24, so 0x7fffffff becomes 0xff000000 and then
                // 0xffffffff if signed or 0xff if not; for four bytes cut is 0 and nothing
                // changes.
                const uint32_t cut = 32 - 8 * builtinType(typeId).byteSize;
                return builtinType(typeId).flags & NUR_BUILTIN_SIGNED
                           ? static_cast<uint32_t>(static_cast<int32_t>(word << cut) >> cut)
                           : word << cut >> cut;
            }
        }
    }
    uint32_t constant(uint32_t typeId) {
        const NUR_BuiltinTypeInfo& type = builtinType(typeId);
        uint32_t words[32] = {};
        for (uint32_t i = 0; i < type.channels * type.regCount; ++i) {
            words[i] = value(type.componentTypeId);
        }
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddConstant(shader_, typeId, words, &id), 0u);
        return id;
    }
    // A register of a vector, an array of them, or a matrix.
    void setUniform(NUR_Operand* operand, uint32_t typeId) {
        const bool isMatrix = typeId == NUR_TYPE_FLOAT_X2 || typeId == NUR_TYPE_FLOAT_X3;
        // valueId is what the uniform stores and typeId what the operand reads. Vectors of two or
        // three floats are replaced by a matrix, read one three-float register at a time.
        uint32_t valueId = isMatrix ? NUR_TYPE_MAT3 + 0u : typeId;
        if (isMatrix) typeId = NUR_TYPE_FLOAT_X3;
        const uint32_t length = below(3);
        uint32_t symbolTypeId = valueId;
        if (length) (void)NUR_Shader_AddArrayType(shader_, valueId, length, 0, &symbolTypeId);
        const std::string name = "u" + std::to_string(++uniformCount_);
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddSymbolWithName(shader_, NUR_SYM_UNIFORM, name.c_str(),
                                               typeAt(shader_, symbolTypeId), 0, &id),
                  0u);
        NUR_Symbol* symbol = symbolAt(shader_, id);
        symbol->flags |= NUR_UNIFLAG_INITIALIZED;
        if (length) {
            // The array comes from the shader's own memory pool, because the symbol keeps pointing
            // to it after this method returns. The size is in bytes, four for each id.
            auto* ids = static_cast<uint32_t*>(tzcMM_Alloc(&shader_->pool.mm, 4 * length));
            for (uint32_t i = 0; i < length; ++i) ids[i] = constant(valueId);
            symbol->uniform->constIds = ids;
        } else {
            symbol->uniform->constId = constant(valueId);
        }
        NUR_Operand_SetSymbolWithType(operand, shader_->mainFunction, id, typeId);
        const uint32_t regCount = builtinType(valueId).regCount;
        if (length) {
            // The index counts registers, not elements: with three registers to an element, the
            // second element starts at 3. subIndex then picks the register inside the element.
            NUR_Operand_SetRelIndexingImmed(operand,
                                            static_cast<int32_t>(below(length) * regCount));
        }
        operand->subIndex = below(regCount);
    }

    NUR_Shader* shader_;
    std::mt19937 random_;
    uint32_t uniformCount_ = 0;
};

// Gives the first match or null. The tests use the result unchecked, so the opcode must occur in
// the shader text they have just read.
NUR_Inst* findInst(NUR_Shader* shader, uint32_t opcode) {
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (inst->opcode == opcode) return inst;
    }
    return nullptr;
}

std::vector<EvalWord> run(NUR_Shader* shader) {
    EvalInput input;
    input.values["f"] = evalFloats({NAN, 1, -0.0f, INFINITY});
    const EvalResult result = evaluate(shader, input);
    EXPECT_EQ(result.error, "") << dumpShader(shader);
    // After an error four default words are returned, so callers can still index every channel.
    return result.error.empty() ? result.outputs.at("result") : std::vector<EvalWord>(4);
}

// Two NaNs match whatever their payload, but 0.0 and -0.0 do not, since apart from NaNs the bits
// must be equal.
bool isSameFloat(uint32_t a, uint32_t b) {
    return a == b || (std::isnan(std::bit_cast<float>(a)) && std::isnan(std::bit_cast<float>(b)));
}

TEST(RandomFold, Conditions) {
    uint32_t decidedCount = 0;
    for (uint32_t seed : seeds(1500)) {
        const uint32_t opcodes[] = {NUR_OP_JMPC, NUR_OP_JMP_ANY, NUR_OP_SET};
        const uint32_t opcode = opcodes[seed % 3];
        // SET writes an answer for each channel. A jump has one answer: if taken, the 1 stays in
        // result, if not, the second MOV makes it 0, so every channel must equal isTrue.
        const ShaderPtr shader = readShader(opcode == NUR_OP_SET ? R"(VK:fragment
            uvec4 out result; vec4 in f; ivec4 in n;
            function @main(void)() {
                SET.eq result, 1, 1
                RET
            })"
                                                                 : R"(VK:fragment
            uvec4 out result; vec4 in f; ivec4 in n;
            function @main(void)() {
                MOV result, 1u
                )" + std::string(NUR_OpcodeNames[opcode]) + R"(.eq end, 1, 1
                MOV result, 0u
                LABEL end:
                RET
            })");
        RandomOperands random(shader.get(), seed);
        NUR_Inst* inst = findInst(shader.get(), opcode);
        inst->condition = random.below(NUR_COND_COUNT);
        if (random.below(4)) {
            for (NUR_Operand* source : sourcesOf(inst)) random.set(source, random.type());
        } else {  // an unknown value, compared with itself
            for (NUR_Operand* source : sourcesOf(inst)) {
                const char* name = seed % 2 ? "f" : "n";
                NUR_Operand_SetSymbol(source, shader->mainFunction,
                                      findSymbol(shader.get(), name)->id);
                source->swizzle = NUR_SWIZZLE_XYZW;
            }
        }
        if (!NUR_Inst_CanEvaluateCondition(inst)) continue;
        ++decidedCount;

        uint32_t channels[NUR_CHANNEL_COUNT];
        const uint32_t isTrue = NUR_Inst_EvaluateCondition(inst, channels);
        const std::vector<EvalWord> result = run(shader.get());
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            EXPECT_EQ(opcode == NUR_OP_SET ? channels[i] : isTrue, result[i].bits)
                << "seed " << seed << ", channel " << i << "\n"
                << dumpShader(shader.get());
        }
        // Helpers report through EXPECT as well, so this also stops after an error in run or
        // constant. Going on could print dumps for many more seeds.
        if (testing::Test::HasFailure()) return;
    }
    // Of the 1500 seeds asked for, more than a fifth must be decided, or the comparison above has
    // hardly been tried.
    EXPECT_GT(decidedCount, 300u);
}

TEST(RandomFold, Arithmetic) {
    uint32_t decidedCount = 0;
    for (uint32_t seed : seeds(1500)) {
        const ShaderPtr shader = readShader(R"(VK:fragment
            uvec4 out result;
            function @main(void)() {
                ADD result, 1, 1
                RET
            })");
        RandomOperands random(shader.get(), seed);
        NUR_Inst* inst = findInst(shader.get(), NUR_OP_ADD);
        const uint32_t opcodes[] = {NUR_OP_ADD, NUR_OP_SUB, NUR_OP_MUL, NUR_OP_DIV};
        inst->opcode = opcodes[random.below(4)];
        const uint32_t typeId = random.type();
        inst->dest->typeId = NUR_TypeId_ComposeNonOpaqueType(typeId, 4, 1);
        for (NUR_Operand* source : sourcesOf(inst)) {
            // Most sources share the destination's type; the others may differ, so that mixed
            // types are tried too.
            random.set(source, random.below(4) ? typeId : random.type());
        }
        if (!NUR_Inst_IsConstArith(inst)) continue;
        ++decidedCount;

        uint32_t values[NUR_CHANNEL_COUNT];
        NUR_Inst_EvaluateConstResult(inst, values);
        const std::vector<EvalWord> result = run(shader.get());
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            // Where the evaluator calls its own result undefined, there is nothing to compare
            // with.
            if (!result[i].isDefined) continue;
            EXPECT_TRUE(typeId == NUR_TYPE_FLOAT ? isSameFloat(values[i], result[i].bits)
                                                 : values[i] == result[i].bits)
                << "seed " << seed << ", channel " << i << ": " << std::hex << values[i] << " and "
                << result[i].bits << "\n"
                << dumpShader(shader.get());
        }
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_GT(decidedCount, 300u);
}

}  // namespace
