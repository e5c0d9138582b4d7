// Machine code of whole programs: it must run, and do what the instructions say.
#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <vector>

#include "bed/machine/machine.h"
#include "bed/nur/eval/eval.h"
#include "codegen/mcode/gen_fixture.h"
#include "tzc/nur/api.h"

using tzc::firstInst;
using tzc::functionsOf;
using tzc::instsOf;
using tzc::lastInst;

namespace {

// Tests first load a shader, then call assemble(), which flattens the machine code of its
// instructions into code_, indexed by pc, and last run(), which executes that list on a new
// machine. code_ and endPc_ are filled by assemble() alone, so run() depends on it.
class McProgram : public McGen {
  protected:
    // Gathers the code and checks that every pc has one instruction and every jump its target.
    void assemble() {
        ASSERT_EQ(generate(), TZC_OK);
        std::map<uint32_t, TZC_MC_INST> byPc;
        for (const NUR_Function* function : functionsOf(shader_.get())) {
            for (const NUR_Inst* inst : instsOf(function)) {
                for (uint32_t i = 0; i < inst->machineCodeCount; ++i) {
                    const uint32_t pc = inst->machineCodeIndex + i;
                    // emplace() refuses a key that exists, so two instructions that claim the same
                    // pc show up here.
                    EXPECT_TRUE(byPc.emplace(pc, inst->machineCode[i]).second) << "pc " << pc;
                    // The highest pc of the main function alone; other functions may lie behind
                    // it. The value only grows, so a test that assembles twice has to set it to 0
                    // in between.
                    if (function == shader_->mainFunction) endPc_ = std::max(endPc_, pc);
                }
            }
        }
        code_.clear();
        for (const auto& [pc, words] : byPc) {
            // The map goes through the pcs in ascending order, so this holds only if they start at
            // 0 without gaps: with 0, 1 and 3, the third would meet a size of 2.
            ASSERT_EQ(pc, code_.size());
            code_.push_back(words);
        }
        // A second pass, because checkTarget() needs the final endPc_.
        for (const NUR_Function* function : functionsOf(shader_.get())) {
            for (const NUR_Inst* inst : instsOf(function)) checkTarget(inst);
        }
    }

    // Works out the pc from the NUR side, a label's definition or a callee's first instruction,
    // and compares it with what the decoded machine code holds. Instructions that are neither
    // jumps nor calls return early.
    void checkTarget(const NUR_Inst* inst) const {
        const NUR_Inst* target = nullptr;
        if (const NUR_Label* label = tzc::jumpTarget(inst)) target = label->definition;
        if (inst->opcode == NUR_OP_CALL) target = firstInst(inst->dest->function);
        if (!target) return;
        while (target->next && !target->machineCodeCount) target = target->next;
        // Labels and the like have no machine code, so the loop has moved on to the next
        // instruction that has some. If none follows, the jump must lead just past the main
        // function: to 10 when endPc_ is 9.
        const uint32_t pc = target->machineCodeCount ? target->machineCodeIndex : endPc_ + 1;

        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &chip_.caps, 0, 0);
        TZC_MC_DECODED_INST decoded;
        ASSERT_TRUE(tzcMC_DecodeInst(&codec, inst->machineCode, &decoded));
        // Keeps the index below from wrapping around when there are no sources. The target is the
        // last source, behind those that a conditional jump compares.
        ASSERT_GT(decoded.sourceCount, 0u);
        EXPECT_EQ(decoded.sources[decoded.sourceCount - 1].value, pc) << textOf(inst);
    }

    // Starts a new machine each time, so that runs of the same code do not affect each other.
    // `temps` fills the registers from r0 on and must not be longer than the machine's own list.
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
    // 0 leaves the loop at once, and 4 gives 81 by way of the conditional jump back. With 9, r2
    // reaches 2187 after seven rounds, so from then on the MOV and the JMP at the end repeat the
    // loop.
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
    // The main function comes first in the machine code, though `twice` stands before it in the
    // text.
    EXPECT_EQ(firstInst(shader_->mainFunction)->machineCodeIndex, 0u);
    EXPECT_EQ(lastInst(shader_->mainFunction)->machineCodeCount, 2u);
    // `twice` multiplies by 3 two times, which is 9. Main calls it directly and again through
    // `more`: 1 * 9 * 9 = 81.
    EXPECT_EQ(run().temp(1, 0), 81.0f);
}

TEST_F(McProgram, BranchesWhenSomeChannelDiffers) {
    readMain("MOV r2, 0.0\nJMPC.ne end, vec2 r0, vec2 r1\nMOV r2, 1.0\nLABEL end:");
    assemble();
    EXPECT_EQ(run({mcFloats(1, 2), mcFloats(1, 2)}).temp(2, 0), 1.0f);
    // x is equal and y is not. One differing channel is enough to jump, so the second MOV is
    // skipped and r2 keeps 0.
    EXPECT_EQ(run({mcFloats(1, 2), mcFloats(1, 3)}).temp(2, 0), 0.0f);
}

TEST_F(McProgram, ReplacesCodeThatWasGeneratedBefore) {
    readMain("MOV r1, 1.0\nMOV r2, 2.0\nMOV r3, r1");
    assemble();
    const std::vector<TZC_MC_INST> before = code_;
    NUR_Function* main = shader_->mainFunction;
    ASSERT_EQ(NUR_Function_ChangeInstToNop(main, firstInst(main)), TZC_OK);
    // assemble() only raises endPc_, and the code is now one instruction shorter, so the old end
    // would lie past the new one.
    endPc_ = 0;
    assemble();
    EXPECT_EQ(code_.size(), before.size() - 1);
}

// Random code on registers that start at any channel: the machine code must leave the registers as
// the instructions say.
class RandomCode {
  public:
    // The same seed gives the same code, so a failing parameter can be repeated.
    explicit RandomCode(uint32_t seed) : random_(seed) {}

    std::string make(uint32_t length) {
        std::string code;
        while (length--) code += inst() + "\n";
        return code;
    }

  private:
    // Each register holds floats or integers only.
    struct Value {
        // `width` channels of a register from channel `first` on: {1, 1, 3} is r1.yzw, written as
        // "vec3 r1<1".
        uint32_t reg, first, width;
    };
    // Floats keep to r0 to r3 and integers to r4 to r6, which McAgainstNur::isFloat() relies on.
    // Two values in one register, such as the halves of r2, do not overlap.
    static constexpr Value kFloats[] = {{0, 0, 4}, {1, 1, 3}, {2, 0, 2}, {2, 2, 2}, {3, 3, 1}};
    static constexpr Value kInts[] = {{4, 0, 4}, {5, 0, 1}, {5, 1, 3}, {6, 2, 2}, {6, 0, 2}};

    uint32_t below(uint32_t count) { return random_() % count; }
    template <class List>
    const auto& pick(const List& list) {
        return list[below(static_cast<uint32_t>(std::size(list)))];
    }
    const Value& value(bool isFloat) { return isFloat ? pick(kFloats) : pick(kInts); }

    static std::string name(const Value& value, const std::string& type,
                            const std::string& suffix) {
        const std::string vectors[] = {"", type == "float" ? "vec" : "ivec"};
        return (value.width == 1 ? type : vectors[1] + std::to_string(value.width)) + " r" +
               std::to_string(value.reg) + "<" + std::to_string(value.first) + suffix;
    }
    // One source in eight is a constant. The others get four random channels, as in "vec2
    // r2<2.neg.xyyx".
    std::string source(bool isFloat, bool mayBeAbsolute) {
        if (below(8) == 0) return isFloat ? pick(kFloatValues) : pick(kIntValues);
        const Value& from = value(isFloat);
        std::string channels = ".";
        // Drawn from the width of the value, so that the swizzle cannot reach a neighbour in the
        // same register.
        for (int i = 0; i < 4; ++i) channels += "xyzw"[below(from.width)];
        std::string modifier = pick(kModifiers);
        // Integer instructions take no absolute value, not even F2I, whose source is a float; it
        // may still be negated.
        if (!mayBeAbsolute && modifier.find("abs") != modifier.npos) modifier.clear();
        return name(from, isFloat ? "float" : "int", (isFloat ? modifier : "") + channels);
    }
    std::string dest(bool isFloat) {
        const Value& to = value(isFloat);
        std::string channels;
        // Draws again until at least one channel is written, since an empty mask would leave a
        // bare dot.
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
        // These two read the other kind than they write, so the comparison below turns the kind of
        // the source around: I2F has a float destination and integer sources.
        const bool fromOther = text == "I2F" || text == "F2I";
        text += " " + dest(isFloat);
        for (uint32_t i = 0; i < count; ++i) text += ", " + source(isFloat != fromOther, isFloat);
        return text;
    }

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
    // Three of the seven are empty, so that plain sources stay common.
    static constexpr const char* kModifiers[] = {"",     "",         "",        ".neg",
                                                 ".abs", ".abs.neg", ".neg.abs"};
    static constexpr const char* kFloatValues[] = {"0.0", "1.0", "-2.5", "0.25"};
    static constexpr const char* kIntValues[] = {"0", "1", "-7", "500000"};

    std::minstd_rand random_;
};

// The same code in the evaluator of NUR and in that of machine code. Registers 0 to 3 hold floats,
// 4 to 6 integers; c9 has the address of the storage block `b`.
class McAgainstNur : public McProgram {
  protected:
    // Gives both evaluators the same registers and the same memory, then compares all that they
    // leave. `functions` is text for further functions, which has to stand before the main one.
    void expectSameResults(const std::string& code, const std::string& functions = "") {
        SCOPED_TRACE(code);
        declarations_ =
            "struct Data { uint[8] words; }\n"
            "struct Data buffer layout(std430) b;\n"
            "uvec2 storage block_addr b_BaseAddr ==> uniform(0) :c(9);\n";
        // Register 5, for example, becomes "ivec4 in before5 ==> temp(25)" and "ivec4 out after5
        // ==> temp(45)".
        for (uint32_t i = 0; i < kRegisters; ++i) {
            const std::string number = std::to_string(i), type = isFloat(i) ? "vec4" : "ivec4";
            declarations_ += type + " in before" + number + " ==> temp(" + std::to_string(20 + i) +
                             ");\n" + type + " out after" + number + " ==> temp(" +
                             std::to_string(40 + i) + ");\n";
        }
        declarations_ += functions;
        readMain(code);
        ASSERT_TRUE(shader_);
        // The code names its registers itself, so the shader counts as allocated; the places of
        // the inputs and outputs are filled in by hand below.
        shader_->isRegsAllocated = 1;

        EvalInput input;
        input.memory["b"] = {1, 2, 3, 4, 5, 6, 7, 8};
        McMachine machine(chip_.caps);
        for (uint32_t i = 0; i < kRegisters; ++i) {
            const float x = static_cast<float>(i);
            const uint32_t n = i * 11;
            // Register 2 starts as (2, -3, 2.125, 3), and register 5 as 55, -55, 3025 and 32. The
            // unsigned subtraction wraps to the bits of the negative number.
            machine.temps[i] = isFloat(i) ? mcFloats(x, -1.5f * x, 0.125f + x, 3)
                                          : McChannels{n, 0 - n, n * n, 1u << i};
            input.values["before" + std::to_string(i)] = {machine.temps[i].begin(),
                                                          machine.temps[i].end()};
            for (const char* name : {"before", "after"}) {
                NUR_Symbol* symbol = findSymbol(shader_.get(), (name + std::to_string(i)).c_str());
                // The variable and its virtual register both get the place. As `before` and
                // `after` share register i, one is what the code finds there and the other what it
                // leaves.
                for (NUR_Symbol* place :
                     {symbol, NUR_Shader_FindVirRegSymbol(shader_.get(), symbol->firstVirReg)}) {
                    place->hwRegister = i;
                }
            }
        }
        const EvalResult expected = evaluate(shader_.get(), input);
        ASSERT_EQ(expected.error, "");

        constexpr uint32_t kAddress = 0x2000;
        machine.memory[kAddress] = input.memory["b"];
        machine.uniforms[9] = {kAddress};
        assemble();
        ASSERT_EQ(mcRun(machine, code_, endPc_).error, "");
        // Includes channels that the code never writes, so a write to a neighbouring channel is
        // noticed too.
        for (uint32_t i = 0; i < kRegisters; ++i) {
            for (uint32_t channel = 0; channel < 4; ++channel) {
                const EvalWord& word = expected.outputs.at("after" + std::to_string(i))[channel];
                const uint32_t bits = machine.temps[i][channel];
                // The bits of a NaN may differ between the two, so any NaN will do. Other floats
                // must agree in each bit, which tells -0.0 from 0.0.
                if (isFloat(i) && std::isnan(word.asFloat())) {
                    EXPECT_TRUE(std::isnan(machine.temp(i, channel)));
                } else {
                    EXPECT_EQ(bits, word.bits) << "r" << i << "."
                                               << "xyzw"[channel];
                }
            }
        }
        if (!expected.memory.contains("b")) return;  // not touched
        std::vector<uint32_t> words;
        for (const EvalWord& word : expected.memory.at("b")) words.push_back(word.bits);
        EXPECT_EQ(machine.memory[kAddress], words);
    }

  private:
    static constexpr uint32_t kRegisters = 7;
    static constexpr bool isFloat(uint32_t reg) { return reg < 4; }
};

TEST_F(McAgainstNur, RunsLoopsCallsAndMemoryAccesses) {
    // r5.ls3 gives the byte offsets 0, 8 and 16, so the three vec2 fill the first six words
    // without a gap, with values that @scale has changed before each store. The LOAD then starts
    // at the second word.
    expectSameResults(R"(
        MOV     int r5, 0
        LABEL   head:
        JMPC.ge end, int r5, 3
        CALL    @scale
        STORE   vec2 r3<2, uint b_BaseAddr, uint r5.ls3, vec2 r1
        ADD     int r5, int r5, 1
        JMP     head
        LABEL   end:
        LOAD    vec3 r2<1, uint b_BaseAddr, 4u
        STORE   uvec3 r6<1.xz, uint b_BaseAddr, 20u, uvec3 r4
    )",
                      "function @scale(void)() {\nMUL vec2 r1, vec2 r1.yx, -1.5\nRET\n}\n");
}

class McRandom : public McAgainstNur, public testing::WithParamInterface<uint32_t> {};

TEST_P(McRandom, LeavesTheRegistersAsTheInstructionsSay) {
    expectSameResults(RandomCode(GetParam()).make(60));
}

// Range() leaves out its end, so the seeds are 1 to 100.
INSTANTIATE_TEST_SUITE_P(Seeds, McRandom, testing::Range(1u, 101u));

}  // namespace
