// Shaders compute the same before and after they leave an SSA form.
#include "analysis/out_of_ssa.h"

#include <gmock/gmock.h>

#include <random>

#include "bed/nur/checker.h"
#include "bed/nur/eval/eval.h"
#include "bed/nur/text/shader_text.h"
#include "bed/seeds.h"
#include "config/pass_options.h"
#include "hep_test.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

using namespace tzc;
using testing::IsEmpty;

namespace {

// An evaluation error is reported and gives 0, so the outputs are not looked up when there may be
// none, and the test goes on.
int32_t resultOf(const ShaderPtr& shader) {
    const EvalResult result = evaluate(shader.get());
    EXPECT_EQ(result.error, "");
    return result.error.empty() ? result.outputs.at("result")[0].asInt() : 0;
}

// Looks at the main function alone, and for the phis of the front end; a plain PHI does not count.
bool hasPhi(const NUR_Shader* shader) {
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (inst->opcode == NUR_OP_SPV_PHI) return true;
    }
    return false;
}

// Reads the text anew, as the pass changes its shader in place and callers compare the result with
// an untouched one. Besides the values, which the callers check, the pass has to clear the flag,
// leave no phi in main and produce code that the checker accepts.
ShaderPtr leaveSpirvSsa(const std::string& text) {
    ShaderPtr shader = readShader(text);
    EXPECT_TRUE(shader->flags & NUR_SHADERFLAG_FRONT_END_SSA);
    EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_OK);
    EXPECT_FALSE(shader->flags & NUR_SHADERFLAG_FRONT_END_SSA);
    EXPECT_FALSE(hasPhi(shader.get()));
    EXPECT_THAT(checkShader(shader.get()), IsEmpty());
    return shader;
}

// What is seen in the code below leaves a digit in the result.
struct Sample {
    const char* name;
    const char* code;
    // The decimal digits of all values seen, in the order of execution; a zero seen first leaves
    // no trace in it.
    int32_t result;
};

class FrontEndSsa : public testing::TestWithParam<Sample> {};

TEST_P(FrontEndSsa, KeepsItsValues) {
    std::string code = GetParam().code;
    // "SEE a" becomes "MAD seen, seen, 10, a", which appends a digit: 1 and then 2 give 12. The
    // replacement does not contain the searched text, so the loop ends.
    for (size_t at; (at = code.find("SEE ")) != std::string::npos;) {
        code.replace(at, 4, "MAD seen, seen, 10, ");
    }
    const std::string text =
        "VK:vertex\nint out layout(location=0) result; int global seen; int global a; "
        "int global b; int global c; int global i; int global j; int global n;\n"
        "function @main(void)() {\nLABEL s:\nMOV seen, 0\n" +
        code + "\nMOV result, seen\nRET\n}\n";
    // The untouched phis are evaluated first. If this fails, the sample or the evaluator is wrong
    // and not the pass.
    EXPECT_EQ(resultOf(readShader(text)), GetParam().result);
    EXPECT_EQ(resultOf(leaveSpirvSsa(text)), GetParam().result);
}

// Phis of one block read their values at the same time. In Swap, a and b are 1 2, 2 1 and 1 2 in
// the three rounds, hence 122112; plain copies in a row would make both equal. In Chain, c sees 3,
// 2, 1 while a goes 1, 4, 7, hence 3217. In UseBehindDoWhile, i is 4 and n is 5 behind the loop,
// so the two cannot share one variable. In JumpsFromTheMiddle, a is seen as 1, 2, 1, then b as 2
// and c as 3, hence 12123.
INSTANTIATE_TEST_SUITE_P(
    OutOfSsa, FrontEndSsa,
    testing::Values(
        Sample{"Swap",
               "JMP h\n"
               "LABEL h:\n SPV_PHI a, {[1, s], [b, l]}\n SPV_PHI b, {[2, s], [a, l]}\n"
               "SPV_PHI i, {[0, s], [n, l]}\n SEE a\n SEE b\n JMPC.lt l, i, 2\n JMP e\n"
               "LABEL l:\n ADD n, i, 1\n JMP h\n LABEL e:",
               122112},
        Sample{"Chain",
               "JMP h\n"
               "LABEL h:\n SPV_PHI a, {[1, s], [n, l]}\n SPV_PHI b, {[2, s], [a, l]}\n"
               "SPV_PHI c, {[3, s], [b, l]}\n SEE c\n JMPC.lt l, a, 6\n JMP e\n"
               "LABEL l:\n ADD n, a, 3\n JMP h\n LABEL e:\n SEE a",
               3217},
        Sample{"IfWithElse",
               "MOV i, 5\n JMPC.lt t, i, 9\n JMP f\n LABEL t:\n ADD a, i, 1\n JMP e\n"
               "LABEL f:\n ADD b, i, 2\n JMP e\n"
               "LABEL e:\n SPV_PHI c, {[a, t], [b, f]}\n SEE c",
               6},
        Sample{"IfWithoutElse",
               "MOV i, 5\n JMPC.lt t, i, 3\n JMP e\n LABEL t:\n ADD a, i, 1\n JMP e\n"
               "LABEL e:\n SPV_PHI c, {[i, s], [a, t]}\n SPV_PHI j, {[1, s], [i, t]}\n SEE c\n"
               "SEE j",
               51},
        Sample{"UseBehindDoWhile",
               "JMP h\n LABEL h:\n SPV_PHI i, {[0, s], [n, h]}\n ADD n, i, 1\n"
               "JMPC.lt h, n, 5\n JMP e\n LABEL e:\n SEE i\n SEE n",
               45},
        Sample{"TestOfTheOldValue",
               "JMP h\n LABEL h:\n SPV_PHI i, {[0, s], [n, h]}\n ADD n, i, 1\n"
               "SET.lt c, i, 5\n JMPC.ne h, c, 0\n JMP e\n LABEL e:\n SEE i\n SEE n",
               56},
        Sample{"JumpThatTestsThePhi",
               "JMP h\n LABEL h:\n SPV_PHI i, {[0, s], [n, l]}\n ADD n, i, 1\n JMP l\n"
               "LABEL l:\n JMPC.lt h, i, 3\n JMP e\n LABEL e:\n SEE i",
               3},
        Sample{"BlockOfPhisAlone",
               "JMP h\n LABEL h:\n SPV_PHI a, {[1, s], [j, l]}\n"
               "LABEL m:\n SPV_PHI b, {[a, h]}\n SPV_PHI i, {[a, h]}\n"
               "LABEL l:\n SPV_PHI c, {[b, m]}\n ADD j, c, i\n SEE j\n JMPC.lt h, j, 5\n JMP e\n"
               "LABEL e:\n SEE a",
               2484},
        Sample{"JumpsFromTheMiddle",
               "JMP h\n LABEL h:\n SPV_PHI a, {[1, s], [b, h]}\n SPV_PHI b, {[2, s], [a, h]}\n"
               "SPV_PHI i, {[0, s], [n, h]}\n SEE a\n ADD n, i, 1\n JMPC.lt h, n, 3\n SEE b\n"
               "JMPC.lt e, n, 4\n ADD n, n, 5\n JMP f\n LABEL f:\n SEE 9\n JMP e\n"
               "LABEL e:\n SPV_PHI c, {[n, h], [7, f]}\n SEE c",
               12123},
        Sample{"CodeInFrontOfThePhi",
               "MOV i, 5\n JMPC.lt t, i, 9\n JMP f\n LABEL t:\n ADD a, i, 1\n JMP e\n"
               "LABEL f:\n ADD b, i, 2\n JMP e\n"
               "LABEL e:\n MOV c, 0\n SEE c\n SPV_PHI c, {[a, t], [b, f]}\n SEE c",
               6},
        Sample{"CodeBehindTheJump",
               "JMPC.lt t, seen, 1\n JMP f\n LABEL t:\n JMP e\n MOV a, 1\n"
               "LABEL f:\n JMP e\n LABEL e:\n SPV_PHI c, {[7, t], [8, f]}\n SEE c",
               7}),
    [](const auto& info) { return info.param.name; });

// What the next stage reads has one output at its location, also where a phi writes it.
TEST(OutOfSsa, APhiMayWriteAnOutput) {
    // As a is 3, the jump to "e" is taken straight from "s", and the phi picks a; the way through
    // "f" would give 8.
    const ShaderPtr shader = leaveSpirvSsa(
        "VK:vertex\nint out layout(location=0) result; int global a;\n"
        "function @main(void)() {\nLABEL s:\nMOV a, 3\nJMPC.gt e, a, 2\nLABEL f:\nJMP e\n"
        "LABEL e:\nSPV_PHI result, {[a, s], [8, f]}\nRET\n}\n");
    EXPECT_EQ(resultOf(shader), 3);
    // A helper variable that the pass makes for the phi must not become a second output.
    EXPECT_EQ(shader->outputs.count, 1u);
}

// Random blocks over a few variables. Each block names its own versions of them: phis where it has
// several predecessors, those of the predecessor where it has one.
class RandomSsa {
  public:
    // Makes 2 to 8 blocks and the edges between them; the code follows in text().
    explicit RandomSsa(uint32_t seed) : random_(seed), blocks_(2 + below(7)) {
        // A jump from an earlier block reaches every block, as the order of blocks demands.
        for (int block = 1; block < count(); ++block) {
            // The search for a block with a free place ends: the earlier blocks offer two places
            // each and have used fewer than one each on average. For block 3 that is two edges in
            // six places.
            int from = below(block);
            while (blocks_[from].targets.size() == 2) from = (from + 1) % block;
            blocks_[from].targets.push_back(block);
        }
        for (Block& block : blocks_) {
            // Block 0 is no target here or above, so it alone has no predecessors. The target may
            // be the block itself or an earlier one, which is how loops come about.
            const int target = 1 + below(count() - 1);
            // No block gets the same target twice, so a phi has one value per label.
            const bool isFull =
                block.targets.size() == 2 || (!block.targets.empty() && block.targets[0] == target);
            if (!isFull && below(3)) block.targets.push_back(target);
            // The order decides which target gets the conditional jump and which the plain one.
            std::shuffle(block.targets.begin(), block.targets.end(), random_);
        }
        // Runs when all targets are settled, since later blocks may still jump back to earlier
        // ones.
        for (int block = 0; block < count(); ++block) {
            for (const int target : blocks_[block].targets) {
                blocks_[target].predecessors.push_back(block);
            }
        }
    }

    // To be called once per object, as filling the blocks appends to what they already hold.
    std::string text() {
        // All blocks are filled before a phi is written: at the head of a loop it names values of
        // a block that comes later. The list of names to declare is complete only then, too.
        for (Block& block : blocks_) fill(block);
        std::string code;  // with the phis, whose values are all known now
        for (int block = 0; block < count(); ++block) {
            code += "LABEL " + labelOf(block) + ":\n" + phis(blocks_[block]) + blocks_[block].body;
        }
        std::string text = "VK:vertex\nint out layout(location=0) result;\nint global seen;\n";
        text += "int global steps;\n";
        for (const std::string& name : names_) text += "int global " + name + ";\n";
        return text + "function @main(void)() {\nMOV seen, 0\nMOV steps, 0\n" + code +
               "LABEL end:\nMOV result, seen\nRET\n}\n";
    }

  private:
    static constexpr int kVariableCount = 3;
    // Has at most two targets, one for the conditional jump and one for the plain one. Both lists
    // of versions are indexed by variable and have kVariableCount entries once the block is
    // filled.
    struct Block {
        std::vector<int> targets;
        std::vector<int> predecessors;
        std::vector<std::string> first;   // the versions with which the block starts
        std::vector<std::string> values;  // and ends
        std::string body;
    };

    int below(int end) { return static_cast<int>(random_() % end); }
    std::string number(int end) { return std::to_string(below(end)); }
    int count() const { return static_cast<int>(blocks_.size()); }
    static std::string labelOf(int block) { return "L" + std::to_string(block); }
    // A name is given out once and written by one instruction, which keeps the code in SSA form.
    // Only "seen" and "steps" are written repeatedly, as plain variables.
    std::string newName() { return names_.emplace_back("v" + std::to_string(names_.size())); }

    void fill(Block& block) {
        const auto anyValue = [&] { return block.values[below(kVariableCount)]; };
        if (block.predecessors.size() == 1) {
            // The predecessor is filled already: the first edge into a block comes from an earlier
            // one, and here there is no other.
            block.first = blocks_[block.predecessors[0]].values;
        } else {
            // The new names get their values from phis or, in block 0, from the moves below.
            for (int i = 0; i < kVariableCount; ++i) block.first.push_back(newName());
        }
        block.values = block.first;
        if (block.predecessors.empty()) {
            for (const std::string& name : block.first) {
                block.body += "MOV " + name + ", " + number(9) + "\n";
            }
        }
        // Random loops may not end by themselves, so the 41st block entered leaves for "end". This
        // jump sits in the middle of the block, and "end" has no phis that would need a value from
        // there.
        block.body += "ADD steps, steps, 1\nJMPC.gt end, steps, 40\n";
        for (int i = below(3); i > 0; --i) {
            const std::string other = below(2) ? anyValue() : number(5);
            const std::string name = newName();
            block.body += "ADD " + name + ", " + anyValue() + ", " + other + "\n";
            // From here on the new name stands for one of the variables, so the versions differ
            // between the ways through the code, and phis have something to choose.
            block.values[below(kVariableCount)] = name;
        }
        // The factor makes the result depend on the order of the values as well as on the values:
        // 1 then 2 give 5, but 2 then 1 give 7.
        block.body += "MAD seen, seen, 3, " + anyValue() + "\n";
        if (block.targets.size() == 2) {
            std::string tested = anyValue();
            if (below(2)) {
                const std::string condition = newName();
                // A jump may test a value directly or the outcome of a comparison, so that the
                // pass meets both forms.
                block.body += "SET.lt " + condition + ", " + tested + ", " + number(20) + "\n";
                tested = condition;
            }
            block.body += "JMPC.lt " + labelOf(block.targets[1]) + ", " + tested + ", " +
                          number(tested == names_.back() ? 2 : 20) + "\n";
        }
        // Each block ends in a plain jump, so control does not fall into the block that follows in
        // the text.
        block.body += "JMP " + (block.targets.empty() ? "end" : labelOf(block.targets[0])) + "\n";
    }

    std::string phis(const Block& block) const {
        // With one predecessor the block uses the names of that block directly, and block 0 sets
        // its own.
        if (block.predecessors.size() < 2) return "";
        std::string text;
        for (int i = 0; i < kVariableCount; ++i) {
            std::string values;
            for (const int from : block.predecessors) {
                // Gives, for example, "SPV_PHI v5, {[v3, L0], [v7, L2]}": the version that each
                // predecessor ends with, next to its label.
                values += (values.empty() ? "[" : ", [") + blocks_[from].values[i] + ", " +
                          labelOf(from) + "]";
            }
            text += "SPV_PHI " + block.first[i] + ", {" + values + "}\n";
        }
        return text;
    }

    // Has to stay in front of blocks_: members are initialised in this order, and the number of
    // blocks is drawn from it.
    std::mt19937 random_;
    std::vector<Block> blocks_;
    std::vector<std::string> names_;
};

TEST(OutOfSsa, RandomCodeKeepsItsValues) {
    int withPhis = 0;
    for (uint32_t seed : seeds(300)) {
        // One failure is enough, as its trace holds a whole shader.
        if (HasFailure()) break;
        const std::string text = RandomSsa(seed).text();
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        const ShaderPtr before = readShader(text);
        // Seeds without a phi have nothing to transform. The count at the end keeps the test from
        // passing on such seeds alone.
        if (!hasPhi(before.get())) continue;
        ++withPhis;
        EXPECT_EQ(resultOf(leaveSpirvSsa(text)), resultOf(before));
    }
    EXPECT_GT(withPhis, 150);
}

TEST(OutOfSsa, ShowsWhatItLeft) {
    const ShaderPtr shader = readShader("VK:vertex\nfunction @main(void)() {\nRET\n}\n");
    TZC_DUMP_OPTIONS options = {{}, 0, 0, TZC_DUMP_SHADER};
    shader->dumpOptions = &options;
    hepTestCaptureConsole();
    EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_OK);
    EXPECT_EQ(tzcNUR_TransformFromSSA(shader.get()), TZC_OK);
    // Both passes have to print their headline and then the code, in the order in which they ran.
    // The class [^~] lets the pattern run over line ends, as it takes any character but a tilde.
    EXPECT_THAT(hepTestTakeConsole(),
                testing::ContainsRegex("After Transform from Spirv SSA\\.[^~]*@main[^~]*"
                                       "After Transform from SSA\\.[^~]*@main"));
}

// Both functions have a label "a". The phi is given the one of the other function, so a comparison
// by name would let it pass.
TEST(OutOfSsa, RefusesAPredecessorOfAnotherFunction) {
    const ShaderPtr shader = readShader(
        "VK:vertex\nint global i;\n"
        "function @other(void)() {\nLABEL a:\nRET\n}\n"
        "function @main(void)() {\nLABEL a:\nJMP b\nLABEL b:\nSPV_PHI i, {[1, a]}\nRET\n}\n");
    const NUR_Inst* label = firstInst(findFunction(shader.get(), "other"));
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (inst->opcode == NUR_OP_SPV_PHI) {
            inst->src[0]->phi->operands[0].label = label->dest->label;
        }
    }
    EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_ERR_INVALID_DATA);
}

TEST(OutOfSsa, RefusesPhisThatCannotBeMeant) {
    const auto entryOf = [](NUR_Inst* phi) { return phi->src[0]->phi->operands; };
    // Each row spoils a phi that is in order, {[1, a], [2, b]} in the block "c", and names the
    // message to expect. The first row changes nothing and shows that the phi passes as it is. In
    // the row for 'c' the instruction in front of the phi is the label of its own block. The last
    // row changes the code instead: a second jump makes "b" reach "c" on two edges.
    const struct {
        void (*change)(NUR_Inst* phi, NUR_PhiOperand* entries);
        const char* reason;  // null for what passes
        // Goes into block "b", in front of its jump to "c".
        const char* code = "";
    } rows[] = {
        {[](NUR_Inst*, NUR_PhiOperand*) {}, nullptr},
        {[](NUR_Inst* phi, NUR_PhiOperand*) { phi->src[0]->phi = nullptr; }, "has no values"},
        {[](NUR_Inst* phi, NUR_PhiOperand*) { phi->src[0]->kind = NUR_OPND_UNDEF; },
         "has no values"},
        {[](NUR_Inst* phi, NUR_PhiOperand*) { phi->dest->kind = NUR_OPND_UNDEF; },
         "has no destination"},
        {[](NUR_Inst*, NUR_PhiOperand* entries) { entries[1].value = nullptr; },
         "has no value for one"},
        {[](NUR_Inst* phi, NUR_PhiOperand* entries) { entries[1].value = phi->src[0]; },
         "has a list of values for one"},
        {[](NUR_Inst*, NUR_PhiOperand* entries) { entries[1].label = nullptr; },
         "a label that is null"},
        {[](NUR_Inst*, NUR_PhiOperand* entries) { entries[1].label = entries[0].label; },
         "two values for one label"},
        {[](NUR_Inst* phi, NUR_PhiOperand* entries) { entries[1].label = phi->prev->dest->label; },
         "the label 'c', behind which the function ends"},
        {[](NUR_Inst*, NUR_PhiOperand*) {}, "the label 'b', from which it is reached twice",
         "JMPC.lt c, i, 7\nADD i, i, 1\n"},
    };
    for (const auto& [change, reason, code] : rows) {
        const ShaderPtr shader = readShader(
            "VK:vertex\nint global i;\nfunction @main(void)() {\nLABEL a:\nJMPC.lt c, i, 3\n"
            "JMP b\nLABEL b:\n" +
            std::string(code) + "JMP c\nLABEL c:\nSPV_PHI i, {[1, a], [2, b]}\nRET\n}\n");
        for (NUR_Inst* inst : instsOf(shader->mainFunction))
            if (inst->opcode == NUR_OP_SPV_PHI) change(inst, entryOf(inst));
        hepTestCaptureConsole();
        EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), reason ? TZC_ERR_INVALID_DATA : 0u);
        // Without a reason the console has to stay empty, which the pattern "^$" demands.
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(reason ? reason : "^$"));
    }
}

TEST(OutOfSsa, RefusesAPhiInAFunctionWithoutLabels) {
    const ShaderPtr shader =
        readShader("VK:vertex\nint global i;\nfunction @main(void)() {\nRET\n}\n");
    NUR_Function* main = shader->mainFunction;
    NUR_Inst* phi;
    // Built by hand, as a phi in text would need labels to name. The two entries stay as they are
    // created, with neither value nor label filled in, and have to end in a message and an error.
    ASSERT_EQ(NUR_Function_AddInstructionBefore(main, NUR_OP_SPV_PHI, NUR_TYPE_INT, firstInst(main),
                                                1, &phi),
              TZC_OK);
    NUR_Operand_SetSymbol(phi->dest, main, findSymbol(shader.get(), "i")->id);
    ASSERT_EQ(NUR_Function_AddPhiOperandArrayForInst(main, phi, 2), TZC_OK);
    hepTestCaptureConsole();
    EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_ERR_INVALID_DATA);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("has no value for one of its labels"));
}

// Whoever fills it anew for the second label has changed the first value too.
TEST(OutOfSsa, WarnsOfOneOperandForTwoLabels) {
    // The first round is the counterpart: two operands with the same value 1 are fine. Only the
    // same operand object in both entries brings the warning, and the pass succeeds either way.
    for (const bool isShared : {false, true}) {
        const ShaderPtr shader = readShader(
            "VK:vertex\nint global i;\nfunction @main(void)() {\nLABEL a:\nJMPC.lt c, i, 3\n"
            "LABEL b:\nLABEL c:\nSPV_PHI i, {[1, a], [1, b]}\nRET\n}\n");
        for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
            if (inst->opcode != NUR_OP_SPV_PHI || !isShared) continue;
            NUR_PhiOperand* entries = inst->src[0]->phi->operands;
            entries[1].value = entries[0].value;
        }
        hepTestCaptureConsole();
        EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_OK);
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::ContainsRegex(isShared ? "one operand for the values" : "^$"));
    }
}

// They run, but hardly do what somebody wanted.
TEST(OutOfSsa, WarnsOfPhisThatMayNotBeMeant) {
    // Control comes to "c" from "a" and from "b", while "start" always has one of them behind it.
    // The pattern "^$" marks the rows that pass in silence. Among them is a label given twice with
    // the same value, whereas two different values for a label are an error in the test above. An
    // integer 0 for a float is silent too, as both zeros have the same bits. The rows with a
    // warning still have to succeed.
    for (const auto& [phi, warning] :
         {std::pair{"SPV_PHI i, {[1, a], [2, b]}\nSPV_PHI x, {[f, a], [2.0, b]}", "^$"},
          {"SPV_PHI i, {[1, start], [2, b]}",
           "label 'start', which is not the last one on any way"},
          {"SPV_PHI i, {[2, b]}", "no value for the label 'a', from which control comes"},
          {"SPV_PHI i, {[1, a], [2, b], [2, b]}", "^$"},
          {"SPV_PHI i, {[2, b], [2, b]}", "no value for the label 'a', from which"},
          {"SPV_PHI x, {[f, a], [0, b]}", "^$"},
          {"SPV_PHI x, {[f, a], [h, b]}", "a half for a float"},
          {"SPV_PHI x, {[f, a], [i, b]}", "an integer for a float"},
          {"SPV_PHI i, {[1, a], [f, b]}", "an integer for a float"}}) {
        const ShaderPtr shader = readShader(
            "VK:vertex\nint global i; float global f; float global x; half global h;\n"
            "function @main(void)() {\nLABEL start:\nMOV f, 1.0\nMOV i, 1\nJMPC.lt b, i, 3\nLABEL "
            "a:\nMOV f, 2.0\nJMP c\n"
            "LABEL b:\nLABEL c:\n" +
            std::string(phi) + "\nRET\n}\n");
        hepTestCaptureConsole();
        EXPECT_EQ(tzcNUR_TransformFromSpirvSSA(shader.get()), TZC_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning)) << phi;
    }
}

TEST(OutOfSsa, AliasesTakeTheirSymbolsPlace) {
    const std::string text =
        "VK:fragment\nvec4 global x; vec4 global y; vec4 global z; vec4 global t;\n"
        "sampler2D uniform s;\n"
        "function @f(void)(vec4 inparm p) {\nRET\n}\n"
        "function @main(void)() {\nLABEL a:\nMOV x, y\nPARM @f, [x]\nCALL @f\n"
        "TEXLD t, s, t.xy, [bias, x.w]\nPHI t, {[x, a]}\nRET\n}\n";
    // Takes the shader into SSA form and out again, with or without aliases, and returns the code
    // that is left.
    const auto leave = [&](bool withAliases) {
        ShaderPtr shader = readShader(text);
        EXPECT_EQ(tzcNUR_TransformToSSA(shader.get()), TZC_OK);
        EXPECT_TRUE(shader->flags & NUR_SHADERFLAG_SSA);
        if (withAliases) {
            NUR_SymAliasTable** table = NUR_Shader_GetCreatedSymAliasTable(shader.get());
            const auto symbol = [&](const char* name) { return findSymbol(shader.get(), name); };
            // The aliases form a chain, x to y and y to z, so an operand x has to end up as z and
            // not stop at y.
            EXPECT_EQ(NUR_SymAliasTable_Insert(table, symbol("x"), symbol("y")), TZC_OK);
            EXPECT_EQ(NUR_SymAliasTable_Insert(table, symbol("y"), symbol("z")), TZC_OK);
        }
        EXPECT_EQ(tzcNUR_TransformFromSSA(shader.get()), TZC_OK);
        EXPECT_FALSE(shader->flags & NUR_SHADERFLAG_SSA);
        // The aliases are used up by the pass, so the table must be gone afterwards.
        EXPECT_FALSE(shader->symAliasTable);
        const std::string dump = dumpShader(shader.get());
        // Cuts off the declarations, which name x and y in any case and would spoil the search for
        // leftovers.
        return dump.substr(dump.find("MOV "));
    };
    // Without aliases the phi stays in the code; with them it has to go as well.
    EXPECT_THAT(leave(false), testing::HasSubstr("PHI "));
    const std::string left = leave(true);
    EXPECT_THAT(left, testing::Not(testing::ContainsRegex("PHI | x\\.| y\\.")));
    // Operands that hang on a list count too: the argument of PARM here and the bias of the
    // texture read below.
    EXPECT_THAT(left, testing::ContainsRegex("MOV .* z\\..* z\\..*\n.*PARM .* z\\."));
    EXPECT_THAT(left, testing::ContainsRegex("bias, .*z\\."));
}

}  // namespace
