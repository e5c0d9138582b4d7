// Judges a set of patterns by meaning. Each example is a few instructions that some pattern is made
// for. It is run before and after the engine, on random values: as it is written, on so many chips
// and stages that every pattern gets its turn, and then changed at random in the ways that catch a
// careless pattern: the destination is one of the sources, channels are permuted, an instruction
// reads more channels than the one before has written, operands have modifiers.
//
//     PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
//     EXPECT_EQ(judge.complaintAbout({{"FLOOR d, a"}, {"SQRT d, a", "", Values::Positive}}), "");
//     EXPECT_EQ(judge.patternsNeverMatched(arithmeticPatterns), "");
#pragma once

#include <algorithm>
#include <functional>
#include <random>
#include <set>
#include <sstream>

#include "bed/chip.h"
#include "bed/half.h"
#include "bed/nur/behaviour.h"
#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "lower/context.h"
#include "lower/operands.h"
#include "nur/code/opcode_table.h"
#include "nur/emitter.h"
#include "tzc/nur/function.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"
#include "tzc/options.h"

// The choice steers more than the random numbers: Positive keeps modify() from negating a source,
// Real and Positive end the joining of variables after the first success, and NotRun skips both
// the random changes and the evaluator.
enum class Values {
    Any,       // floats on a grid, so that they tie; integers of all sizes, and their limits
    Extreme,   // also floats that are huge, infinite or no number
    Real,      // floats that are never a multiple of each other
    Positive,  // those, above 0
    Unit,      // from -1 to 1
    Small,     // integers from 1 to 100
    NotRun,    // the evaluator does not know the instructions: only the checker looks at them
};

struct PatternExample {
    // Instructions, parted by ';'. These variables need no declaration, and are the outputs:
    //     vec4 a b c d e    ivec4 i j k l    uvec4 u v w    bvec4 p q    ivec4 n m
    // Variables and uniforms whose names begin with n or m hold 0, 1 or 2.
    std::string code;
    // More of them, as "type name", and uniforms or buffers as the shader text has them.
    std::string declarations = "";
    Values values = Values::Any;
    // For code that is a convention: plain code with its meaning. Such an example is not changed.
    std::string meaning = "";
    // Runs the example as a compute shader, where other examples take turns on four graphics
    // stages.
    bool isKernel = false;
};

// Judging comes first and patternsNeverMatched() after it, because the judging fills matched_.
// Patterns are known by their address throughout, so a family has to hand out the same lists as
// the choice the judge was made with.
class PatternJudge {
  public:
    using Family = std::function<tzc::PatternList(uint32_t opcode)>;

    explicit PatternJudge(tzc::PatternChoice choice, uint32_t level = NUR_LEVEL_MIDDLE)
        : choice_(choice), level_(level) {}

    // Empty when all is well.
    std::string complaintAbout(const std::vector<PatternExample>& examples) {
        std::string text;
        for (const PatternExample& example : examples) text += judge(example);
        return text;
    }

    // As "SIN 1, COS 1"; also what is wrong with the rows of any pattern.
    std::string patternsNeverMatched(const Family& family) {
        std::string text;
        // A copy that grows during the loop, so that an unmatched pattern which stands in the
        // lists of several opcodes is named once, under the first of them.
        std::set<const TZC_PATTERN*> known = matched_;
        for (uint32_t opcode = 0; opcode < NUR_OP_MAXOPCODE; ++opcode) {
            const tzc::PatternList list = family(opcode);
            for (const TZC_PATTERN& pattern : list) {
                const std::string fault = faultInRows(pattern);
                const bool isMet =
                    pattern.flags & TZC_PATTERN_KEEP || !known.insert(&pattern).second;
                // A pattern that was matched, or needs no match, is still reported when its rows
                // have a fault.
                if (isMet && fault.empty()) continue;
                // The number is the place in the list of this opcode, counted from 1: the third
                // pattern for SIN appears as "SIN 3", with the fault right behind it.
                text += (text.empty() ? "" : ", ") + std::string(NUR_OpcodeNames[opcode]) + " " +
                        std::to_string(&pattern - list.data() + 1) + fault;
            }
        }
        return text;
    }
    // Of all lists of a set whose choice looks at the opcode alone.
    std::string patternsNeverMatched() {
        // The choice gets a null context and an instruction in which all but the opcode is zero,
        // so a choice that follows the context or an operand would follow a null pointer.
        return patternsNeverMatched([this](uint32_t opcode) {
            NUR_Inst inst = {};
            inst.opcode = opcode;
            return choice_(nullptr, &inst);
        });
    }

    // The same examples through the whole compiler: does the machine code compute what they say?
    std::string complaintAboutMachineCode(const std::vector<PatternExample>& examples,
                                          const std::string& chipName) {
        std::string text;
        for (const PatternExample& example : examples) {
            // Both kinds lack a result to compare with: a convention means something only after
            // lowering, and NotRun code is unknown to the evaluator.
            if (!example.meaning.empty() || example.values == Values::NotRun) continue;
            const std::string complaint = compile(example, chipName);
            if (complaint.empty()) continue;
            text += example.code + " [" + example.declarations + "] on " + chipName + ": " +
                    complaint + "\n";
        }
        return text;
    }

    // Walks the replacement in order and keeps the set of references that have a value so far: 0,
    // all that the match names, and the destination of each row already passed. With 1 and 2
    // matched, the rows (-1, 2) and (1, -1) are in order, but (1, -2) "reads nothing".
    static std::string faultInRows(const TZC_PATTERN& pattern) {
        std::set<int> known = {0};
        for (const auto& row : pattern.match)
            known.insert(row.references, std::end(row.references));
        const bool isPerChannel = pattern.flags & TZC_PATTERN_PER_CHANNEL;
        // Stays 0 for patterns that do not work per channel, which turns off the second test
        // below. A per-channel pattern needs at least one row to match.
        const int dest = isPerChannel ? pattern.match.begin()->references[0] : 0;
        for (const auto& row : pattern.replacement) {
            for (uint32_t slot = 0; slot < tzc::kPatternSlotCount; ++slot) {
                const int reference = row.references[slot];
                // Slot 0 is the destination. A negative number there is accepted as something new,
                // which later rows may read; a positive one has to come from the match.
                if (!known.contains(reference) && (slot || reference > 0)) return " reads nothing";
                // This holds even if an earlier row of the replacement has written the
                // destination.
                if (slot && dest && reference == dest) return " reads its destination by channel";
            }
            known.insert(row.references[0]);
        }
        return "";
    }

  private:
    // As the stage is the seed modulo 4, 24 setups give each graphics stage six chips.
    static constexpr uint32_t kSetupCount = 24;
    static constexpr uint32_t kChangeCount = 8;
    static constexpr uint32_t kBranchChangeCount = 16;
    static constexpr uint32_t kRunCount = 5;

    // The engine passes its context back to chooseAndNote() as the base type. The extra fields let
    // that static function find the judge and write down the patterns in the order they are found.
    struct Context : TZC_LOWER_CONTEXT {
        PatternJudge* judge;
        std::vector<const TZC_PATTERN*> patterns;
    };

    // The limit must not be 0, as it divides. The result also serves as a coin: below(4) is true
    // three times in four, and below(3) == 0 holds once in three.
    uint32_t below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }
    template <class Range>
    auto anyOf(const Range& range) {
        // Returns a copy of the element, and the range must not be empty.
        return *std::next(std::begin(range), below(std::size(range)));
    }

    // ---- the shader around an example

    static std::vector<std::string> partsOf(const std::string& text) {
        // White space in front of a part is dropped, so "FLOOR d, a; SQRT d, a" gives two clean
        // instructions, and a blank end after the last ';' gives no part. Two semicolons in a row
        // do give an empty one.
        std::vector<std::string> parts;
        std::istringstream stream(text);
        for (std::string part; std::getline(stream >> std::ws, part, ';');) parts.push_back(part);
        return parts;
    }

    static bool mentions(const std::string& code, char name) {
        for (size_t at = code.find(name); at != code.npos; at = code.find(name, at + 1)) {
            // The name has to stand behind a space or '[' and end there. In "MOV d.x, a" both d
            // and a count, while the e of a longer word such as e_in does not. A name at the very
            // start of the code is taken for part of an opcode.
            const bool begins = at && (code[at - 1] == ' ' || code[at - 1] == '[');
            if (begins && !std::isalnum(code[at + 1]) && code[at + 1] != '_') return true;
        }
        return false;
    }

    // The example stands between two NOPs, behind the moves that give its variables their values.
    std::string shaderText(const PatternExample& example, const std::string& code,
                           const std::string& stage, const std::string& storage = " out ") const {
        std::vector<std::string> declarations = partsOf(example.declarations);
        for (const auto& [type, names] : {std::pair{"vec4 ", "abcde"},
                                          {"ivec4 ", "ijklnm"},
                                          {"uvec4 ", "uvw"},
                                          {"bvec4 ", "pq"}}) {
            for (const char name : std::string(names)) {
                // Looks at the example's own code even when the text is made for its meaning, so
                // that both shaders declare the same variables and their outputs can be compared.
                if (mentions(example.code, name)) declarations.push_back(type + std::string{name});
            }
        }
        std::string text = stage + "\nlevel " + std::to_string(level_) + "\n", moves;
        for (const std::string& declaration : declarations) {
            // Inputs of the shader stand as they are written. All other declarations become a
            // variable and a uniform that fills it.
            if (declaration.find(" uniform ") != text.npos ||
                declaration.find(" in ") != text.npos) {
                text += declaration + ";\n";
                continue;
            }
            // Arrays have their size on the type. "vec4[3] t" splits into the type "vec4[3]" and
            // the name "t", and is filled by three moves, from t_in[0] to t_in[2].
            const size_t space = declaration.rfind(' '), bracket = declaration.find('[');
            const std::string type = declaration.substr(0, space),
                              name = declaration.substr(space + 1);
            // The uniform keeps the first letter of the variable, and randomInput() goes by that
            // letter when it limits names with n or m to 0, 1 and 2.
            text += type + storage + name + ";\n" + type + " uniform " + name + "_in;\n";
            if (bracket == text.npos) moves += "MOV " + name + ", " + name + "_in\n";
            for (int i = 0; bracket != text.npos && i < std::stoi(type.substr(bracket + 1)); ++i) {
                const std::string index = "[" + std::to_string(i) + "]";
                moves += "MOV " + name + index + ", " + name + "_in" + index + "\n";
            }
        }
        if (code.find("mem_BaseAddr") != text.npos) {
            text +=
                "struct Mem { uvec4[8] words; }\nstruct Mem buffer layout(std430) mem;\n"
                "uvec2 storage block_addr mem_BaseAddr;\n";
        }
        // Any other storage means that the shader goes through the whole compiler, with
        // storeVariables() writing into this buffer. Its 64 words of 16 bytes have room for 32
        // values at 32 bytes each.
        if (storage != " out ") {
            text +=
                "struct Results { uvec4[64] words; }\nstruct Results buffer layout(std430 "
                "binding=1) results;\n"
                "uvec2 storage block_addr results_BaseAddr;\n";
        }
        // The two NOPs mark the example for change() and codeOf(). The example itself should hold
        // none, since change() stops collecting at the second NOP it meets.
        text += "function @main(void)() {\n" + moves + "NOP\n";
        for (const std::string& inst : partsOf(code)) text += inst + "\n";
        return text + "NOP\nRET\n}\n";
    }

    // ---- chips

    TZC_HW_CONFIG randomChip(bool isReference) {
        // The reference is the usual chip with few settings forced; any other chip tosses a coin
        // for each feature in the list. Integers and VX2 are on in both cases.
        TZC_HW_CONFIG chip = useChip();
        setChipFeature(chip, TZC_HW_INTEGER, true);
        setChipFeature(chip, TZC_HW_VX2, true);
        for (uint32_t feature :
             {TZC_HW_EXTENDED_INSTS, TZC_HW_INST_STATES_V2, TZC_HW_FLOOR_CEIL_SIGN,
              TZC_HW_SQRT_SIN_COS, TZC_HW_DIV_TRIG_PI, TZC_HW_DUAL16, TZC_HW_NARROW_INT,
              TZC_HW_IMMEDIATES, TZC_HW_INT_TYPE_FIELD, TZC_HW_INT_TYPE_FIELD2, TZC_HW_FMA,
              TZC_HW_B0_REGISTER, TZC_HW_KEEP_JMP_OVER_JMP, TZC_HW_INT32_DIV, TZC_HW_INT_DIV,
              TZC_HW_MOVBIX_ANY_MASK}) {
            if (!isReference) ztHW_SetFeature(&chip.caps, feature, below(2));
        }
        // Missing on one chip in eight, and never on the reference.
        setChipFeature(chip, TZC_HW_FULL_LINKER, isReference || below(8));
        uint32_t* words = ztGetOptimizerOption();
        words[ztOPTION_CL_INT64_IN_NUR] = 1;
        // The options outlive the trial, so the bit is cleared first; otherwise a chip would
        // inherit it from the one before.
        words[ztOPTION_FEATURES] &= ~ztFEATURE_PARTIAL_IMAGE_READ;
        if (!isReference && below(2)) words[ztOPTION_FEATURES] |= ztFEATURE_PARTIAL_IMAGE_READ;
        return chip;
    }

    // ---- changes

    static bool isPlain(const NUR_Operand* operand) {
        const NUR_BuiltinTypeInfo& type = tzc::typeInfo(operand);
        // The variable behind the operand must have four components, even if the operand reads
        // fewer. Only then does each swizzle that the changes make up name a channel that exists.
        return operand->kind == NUR_OPND_SYMBOL && type.kind <= NUR_TYPEKIND_VECTOR &&
               type.componentCount <= 4 && !tzc::isPacked(operand) &&
               tzc::typeInfo(operand->symbol->typeId).componentCount == 4;
    }

    // A variable that is written becomes another one of its type, wherever the example names it.
    bool joinVariables(const std::vector<NUR_Operand*>& operands) {
        // With "FLOOR d, a", drawing d and then a gives "FLOOR a, a". The variable d keeps the
        // value of its move, in both copies of the shader. The result tells whether anything
        // changed, and drawing the same variable twice changes nothing.
        const NUR_Operand *from = anyOf(operands), *to = anyOf(operands);
        NUR_Symbol *old = from->symbol, *other = to->symbol;
        const NUR_Symbol* first = NUR_Operand_GetUnderlyingSymbol(from);
        const NUR_Symbol* second = NUR_Operand_GetUnderlyingSymbol(to);
        // The new variable gets written too, so it must be a register and not a uniform.
        if (!from->isDest || !first || !second || other->kind != NUR_SYM_VIRREG) return false;
        // Equal types and equal offsets within the variable make the two registers
        // interchangeable.
        if (first->typeId != second->typeId || old->regOffset != other->regOffset) return false;
        for (NUR_Operand* operand : operands) {
            if (operand->symbol == old) operand->symbol = other;
        }
        return old != other;
    }

    // In one source, or in all that are like it.
    void permute(const std::vector<NUR_Operand*>& operands) {
        // This must be a copy. The loop below changes the swizzle of the chosen operand itself,
        // and a pointer to it would then no longer match the operands that come later.
        const NUR_Operand chosen = *anyOf(operands);
        if (chosen.isDest || !isPlain(&chosen)) return;
        uint32_t order[] = {0, 1, 2, 3};
        std::shuffle(std::begin(order), std::end(order), random_);
        const bool takesAll = below(4);
        for (NUR_Operand* operand : operands) {
            if (operand->isDest || operand->symbol != chosen.symbol) continue;
            // Like the chosen one means the same register and the same swizzle. Three times in
            // four all such sources change together, so that patterns which want equal operands
            // can still match; otherwise just the chosen one does.
            if (operand->swizzle != chosen.swizzle || (!takesAll && operand->id != chosen.id))
                continue;
            operand->swizzle = NUR_Swizzle_Compose(
                NUR_SWIZZLE(order[0], order[1], order[2], order[3]), operand->swizzle);
        }
    }

    // Gives the destination a random mask and a type to fit: with x and z enabled, the type has
    // two components. Destination and instruction must get the same type, as they do here in one
    // step.
    void changeChannels(NUR_Inst* inst) {
        if (!NUR_Inst_IsComponentwise(inst) || !isPlain(inst->dest)) return;
        if (std::ranges::any_of(tzc::sourcesOf(inst), tzc::isPacked)) return;
        // For a destination the swizzle field holds the mask of enabled channels. Starting at 1
        // keeps the mask from being empty.
        inst->dest->swizzle = 1 + below(NUR_ENABLE_XYZW);
        inst->typeId = inst->dest->typeId =
            tzc::vectorType(tzc::componentOf(inst->dest), tzc::enabledCount(inst->dest));
        for (NUR_Operand* source : tzc::sourcesOf(inst)) {
            // Half of the plain sources keep their swizzle. The others read all four channels in
            // order, including some that an instruction before may not have written.
            if (!isPlain(source) || below(2)) continue;
            source->swizzle = NUR_SWIZZLE_XYZW;
            source->typeId = tzc::vectorType(tzc::componentOf(source), 4);
        }
    }

    void modify(NUR_Inst* inst, Values values) {
        if (!NUR_Inst_IsComponentwise(inst) || tzc::componentOf(inst->dest) != NUR_TYPE_FLOAT)
            return;
        // The source is drawn before it is known whether the destination gets the modifier
        // instead.
        NUR_Operand* source = inst->src[below(inst->srcCount)];
        if (below(3) == 0) {
            inst->dest->modifier = NUR_DSTMOD_SAT;
        } else if (isPlain(source) && tzc::isFloat(source) && values != Values::Positive) {
            // Negating would take a source out of the range that Values::Positive promises. That
            // promise is for code such as a square root, so these examples can only get the
            // saturated destination.
            source->modifier = below(2) ? NUR_SRCMOD_NEG : NUR_SRCMOD_ABS;
        }
    }

    // Patterns look for some numbers, and may do no harm beside any other.
    void changeNumber(NUR_Inst* inst) {
        const uint32_t opcode = inst->opcode;
        if (!inst->srcCount || (opcode != NUR_OP_JMPC && opcode != NUR_OP_MOV &&
                                opcode != NUR_OP_COMPARE && opcode != NUR_OP_CSELECT))
            return;
        NUR_Operand* source = inst->src[below(inst->srcCount)];
        // Vectors of numbers stay as they are, and so do scalars that are neither float nor 32-bit
        // integers.
        if (!tzc::isImmediate(source) || tzc::typeInfo(source).kind != NUR_TYPEKIND_SCALAR) return;
        constexpr uint32_t kNumbers[] = {0, 1, 2, UINT32_MAX};
        constexpr float kFloats[] = {0.0f, 1.0f, 0.5f, -1.0f};
        if (tzc::componentOf(source) == NUR_TYPE_FLOAT)
            source->immediate = std::bit_cast<uint32_t>(anyOf(kFloats));
        else if (tzc::isInt32(source))
            source->immediate = anyOf(kNumbers);
    }

    void changeCondition(NUR_Inst* inst) {
        constexpr uint32_t kConditions[] = {NUR_COND_GT, NUR_COND_LE, NUR_COND_NE, NUR_COND_EQ};
        // The new conditions all compare two operands. An instruction whose condition takes one
        // has no second source for them, so it is passed over.
        if ((inst->opcode == NUR_OP_JMPC || inst->opcode == NUR_OP_COMPARE) &&
            NUR_ConditionOp_IsTwoOperandCompare(inst->condition))
            inst->condition = anyOf(kConditions);
    }

    // Signed and unsigned numbers, or all channels of the registers.
    void changeComparison(NUR_Inst* inst) {
        if (inst->opcode != NUR_OP_JMPC || inst->srcCount != 2) return;
        // Drawn once for both sources, so that they widen together. Whether a source turns signed
        // or unsigned is drawn for each by itself, which also gives comparisons of mixed sign.
        const bool isWider = below(2);
        for (NUR_Operand* source : tzc::sourcesOf(inst)) {
            const bool isInt = tzc::isInt32(source);
            if (!isPlain(source)) continue;
            if (isWider) {
                source->swizzle = NUR_SWIZZLE_XYZW;
                source->typeId = tzc::vectorType(tzc::componentOf(source), 4);
            } else if (isInt && below(2)) {
                source->typeId = tzc::vectorType(below(2) ? NUR_TYPE_UINT : NUR_TYPE_INT,
                                                 tzc::typeInfo(source).componentCount);
            }
        }
    }

    // Makes a jump lead to another label behind it.
    void turnJump(std::vector<NUR_Inst*>& insts) {
        // The instruction is drawn from all, so often it is no jump and nothing happens. As the
        // labels are collected from behind it, the new jump goes forward and cannot make a loop.
        const uint32_t at = below(insts.size());
        std::vector<NUR_Label*> labels;
        for (size_t i = at + 1; i < insts.size(); ++i)
            if (insts[i]->opcode == NUR_OP_LABEL) labels.push_back(insts[i]->dest->label);
        NUR_Inst* jump = insts[at];
        if (labels.empty() || (jump->opcode != NUR_OP_JMP && jump->opcode != NUR_OP_JMPC)) return;
        tzc::Emitter code = tzc::Emitter::before(jump);
        if (jump->opcode == NUR_OP_JMP)
            code.jump(anyOf(labels));
        else
            code.jumpIf(jump->condition, jump->src[0], jump->src[1], anyOf(labels));
        // The new jump takes the place of the old one in the list, which would otherwise point to
        // a deleted instruction. The old jump goes last, because its condition and sources are
        // read for the new one.
        insts[at] = code.last();
        (void)code.finish();
        (void)NUR_Function_DeleteInstruction(tzc::functionOf(jump), jump);
    }

    // A jump past all in front of a label, which then must stay.
    void jumpTo(NUR_Inst* label, NUR_Inst* start, NUR_Shader* shader) {
        // The first vec4 or ivec4 uniform decides at run time whether the jump is taken, so the
        // compared runs can go both ways. Without such a uniform the shader is left alone.
        for (const uint32_t id : tzc::idsOf(shader->uniforms)) {
            const NUR_Symbol* uniform = tzc::symbolAt(shader, id);
            if (uniform->typeId != NUR_TYPE_FLOAT_X4 && uniform->typeId != NUR_TYPE_INT_X4)
                continue;
            tzc::Emitter code = tzc::Emitter::before(start);
            const tzc::Value value = tzc::scalarOf(tzc::Value(uniform));
            code.jumpIf(NUR_COND_GT, value, tzc::Value::immediate(value.typeId(), 0),
                        label->dest->label);
            (void)code.finish();
            return;
        }
    }

    // Runs once on the shader to be lowered and once on the copy it is compared with, from the
    // same random state. Each decision must therefore follow from the shader and random_ alone;
    // anything else, such as the order of addresses, would make the two differ.
    void change(NUR_Shader* shader, Values values) {
        std::vector<NUR_Inst*> insts;
        std::vector<NUR_Operand*> operands;
        NUR_Inst* label = nullptr;
        uint32_t nopCount = 0;
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
            nopCount += inst->opcode == NUR_OP_NOP;
            // Takes what lies between the first and the second NOP, so the moves that fill the
            // variables and the final RET are never changed.
            if (nopCount != 1 || inst->opcode == NUR_OP_NOP) continue;
            insts.push_back(inst);
            NUR_OperandIterator all;
            NUR_OperandIterator_Init(inst, &all, NUR_ITERATE_ALL, true);
            for (NUR_Operand* operand = NUR_OperandIterator_First(&all); operand;
                 operand = NUR_OperandIterator_Next(&all)) {
                if (operand->kind == NUR_OPND_SYMBOL) operands.push_back(operand);
            }
        }
        // Beyond this line neither list is empty, as the operands come from the instructions, and
        // anyOf() may be used on both.
        if (operands.empty()) return;
        if (below(3) == 0) changeNumber(anyOf(insts));
        if (below(4) == 0) changeCondition(anyOf(insts));
        if (below(3) == 0) changeComparison(anyOf(insts));
        if (below(2)) changeChannels(anyOf(insts));
        if (below(4) == 0) modify(anyOf(insts), values);
        for (uint32_t count = below(4); count--;) permute(operands);
        // Either no attempt or eight, since a draw often fails: the first operand may be a source,
        // or the types may differ.
        for (uint32_t count = below(2) * 8; count--;) {
            // A second time could divide a number by itself, where a remainder may be 0 or all.
            if (joinVariables(operands) && (values == Values::Real || values == Values::Positive)) {
                break;
            }
        }
        // The last label that wins its draw is the one used.
        for (NUR_Inst* inst : insts)
            if (inst->opcode == NUR_OP_LABEL && below(4) == 0) label = inst;
        if (label) jumpTo(label, insts.front(), shader);
        // Has to come last: it deletes an instruction, while the operands collected above and the
        // start given to jumpTo() may belong to it.
        if (below(3) == 0) turnJump(insts);
    }

    // ---- values

    float randomFloat(Values values) {
        // Drawn for all kinds of values, from -1 up to 1. The grid of the default case has steps
        // of a quarter from -1.5 to 1.5: 0.4 becomes 2.4, rounds to 2 and ends as 0.5. With 13
        // possible results, equal numbers are frequent.
        const float real = std::uniform_real_distribution(-1.0f, 1.0f)(random_);
        constexpr float kExtremes[] = {NAN,    INFINITY, -INFINITY, 3e9f,  -3e9f, 5e9f,
                                       300.5f, -129.5f,  70000.0f,  -4e4f, 2.5f,  -0.5f};
        switch (values) {
            case Values::Real:
                return real * 5;
            case Values::Positive:
                return std::fabs(real) * 5 + 0.01f;
            case Values::Unit:
                return real;
            default:
                return values == Values::Extreme && below(2) ? anyOf(kExtremes)
                                                             : std::round(real * 6) / 4;
        }
    }

    // Makes one 32-bit word as a register of this type would hold it. Packed types get all four
    // bytes, or both halves, filled.
    uint32_t randomWord(const NUR_BuiltinTypeInfo& type, Values values) {
        constexpr uint32_t kLimits[] = {0,          1,          ~0u,   127,    128,    255,   256,
                                        0x7fffffff, 0x80000000, ~127u, 0x7fff, 0x8000, 0xffff};
        const uint32_t component = type.componentTypeId;
        const bool isPacked = type.flags & NUR_BUILTIN_PACKED;
        if (component == NUR_TYPE_FLOAT) return std::bit_cast<uint32_t>(randomFloat(values));
        if (component == NUR_TYPE_HALF) {
            return floatToHalf(randomFloat(values)) |
                   (isPacked ? uint32_t{floatToHalf(randomFloat(values))} << 16 : 0);
        }
        if (component == NUR_TYPE_BOOL) return below(2);
        if (values == Values::Small) {
            uint32_t word = 1 + below(100);
            // The first number moves up to the top byte, and three more from 1 to 255 follow. No
            // byte is 0, so no component is, and a packed divisor is fit to divide by.
            for (uint32_t i = 0; isPacked && i < 3; ++i) word = word << 8 | (1 + below(255));
            return word;
        }
        const uint32_t kind = below(3);
        // Unpacked integers are one third arbitrary, one third limits and one third from -3 to 3.
        // The subtraction is unsigned and wraps: 0 - 3 gives 0xfffffffd, the bits of -3.
        const uint32_t word = isPacked || !kind ? random_()
                              : kind == 1       ? anyOf(kLimits)
                                                : below(7) - 3;
        // Shifting up and down again extends a narrow number to the whole register. For 8 bits the
        // shift is 24: 0x80 becomes 0xffffff80 if signed and stays 0x80 if not. Components of 8
        // bytes count as 4, which gives a shift of 0.
        const uint32_t unused =
            isPacked ? 0 : 32 - 8 * std::min(tzc::builtinType(component).byteSize, 4u);
        return type.flags & NUR_BUILTIN_SIGNED ? static_cast<int32_t>(word << unused) >> unused
                                               : word << unused >> unused;
    }

    // Values are stored by the uniform's name, so input made from one shader also fits its lowered
    // copy.
    EvalInput randomInput(NUR_Shader* shader, Values values) {
        EvalInput input;
        input.seed = random_();
        for (uint32_t id : tzc::idsOf(shader->uniforms)) {
            const NUR_Symbol* symbol = tzc::symbolAt(shader, id);
            // Block addresses and other uniforms with a special storage class get no value here.
            if (symbol->kind != NUR_SYM_UNIFORM || symbol->storageClass != NUR_UNIFORM_PLAIN)
                continue;
            const NUR_BuiltinTypeInfo& type =
                tzc::typeInfo(tzc::elementType(shader, symbol->typeId));
            const std::string name = tzc::textAt(shader, symbol->nameId);
            std::vector<uint32_t>& words = input.values[name];
            // Four words for each register, whether or not the type uses all of them.
            words.resize(4 * NUR_Symbol_GetVirRegCount(shader, symbol));
            for (uint32_t& word : words) {
                if (name[0] != 'n' && name[0] != 'm') {
                    word = randomWord(type, values);
                    continue;
                }
                word = below(3);
                if (type.flags & NUR_BUILTIN_FLOAT) word = std::bit_cast<uint32_t>(float(word));
            }
        }
        return input;
    }

    // The bytes behind the last component of a packed vector may hold anything.
    static EvalResult run(NUR_Shader* shader, const EvalInput& input) {
        EvalResult result = evaluate(shader, input);
        for (auto& [name, words] : result.outputs) {
            const NUR_BuiltinTypeInfo& type =
                tzc::typeInfo(findSymbol(shader, name.c_str())->typeId);
            // A packed type of 3 bytes keeps the low 24 bits of word 0, and one of 6 bytes the low
            // 16 bits of word 1. Sizes that fill their last word need no mask.
            if (type.flags & NUR_BUILTIN_PACKED && type.byteSize % 4) {
                words[type.byteSize / 4].bits &= (1u << type.byteSize % 4 * 8) - 1;
            }
        }
        return result;
    }

    // ---- one trial

    static tzc::PatternList chooseAndNote(TZC_PATTERN_CONTEXT* base, NUR_Inst* inst) {
        // Stands in for the choice when the engine runs. It asks the judge's own choice, searches
        // the list for the pattern that fits and notes it, then returns the list unchanged. The
        // cast relies on the context being the one made in judge().
        auto* context = static_cast<Context*>(base);
        const tzc::PatternList list = context->judge->choice_(context, inst);
        if (const TZC_PATTERN* pattern = tzc::findPattern(context, list, inst)) {
            context->patterns.push_back(pattern);
        }
        return list;
    }

    // As it is written an example meets the same chips every time, and so the same patterns.
    std::string judge(const PatternExample& example) {
        seen_.clear();
        std::string text;
        // Seed 0 is the reference chip. The loop ends at the first complaint, so an example
        // reports one at most.
        for (uint32_t setup = 0; setup < kSetupCount && text.empty(); ++setup) {
            text = judge(example, setup, false);
        }
        if (!example.meaning.empty() || example.values == Values::NotRun) return text;
        // Code with labels has more ways to change, such as turned jumps and extra ones, and so
        // gets twice as many trials.
        const bool branches = example.code.find("LABEL") != std::string::npos;
        for (uint32_t seed : seeds(branches ? kBranchChangeCount : kChangeCount)) {
            if (text.empty()) text = judge(example, seed, true);
        }
        return text;
    }

    // One trial: read the shader, change it if asked, lower it with the patterns, then compare it
    // with a second reading that was not lowered.
    std::string judge(const PatternExample& example, uint32_t seed, bool changes) {
        // The same seed gives each example other changes, and all of them the same chips.
        random_.seed(changes ? seed ^ std::hash<std::string>()(example.code) : seed);
        TZC_HW_CONFIG chip = randomChip(seed == 0);
        const char* const kStages[] = {"VK:fragment", "VK:vertex", "ES30:fragment", "VG:vertex"};
        const std::string stage = example.isKernel ? "CL:compute" : kStages[seed % 4];
        // A third of the chips other than the reference show the lowering context a copy without
        // the full linker, while the system context keeps the chip as drawn.
        const bool isOldChip = seed && below(3) == 0;
        std::string error;
        const std::string text = shaderText(example, example.code, stage);
        const ShaderPtr shader = readShader(text, &error);
        if (!shader) return error + "\n" + text;
        shader->state->isNewRegAlloc = 1;

        // Keeps the random state from before any change, so it must be made ahead of the call to
        // change() below. Restoring that state makes the second reading go through the same
        // changes as the first.
        const auto asWritten = [&, state = random_] {
            ShaderPtr copy = readShader(
                example.meaning.empty() ? text : shaderText(example, example.meaning, stage));
            random_ = state;
            if (changes) change(copy.get(), example.values);
            return copy;
        };
        if (changes) change(shader.get(), example.values);

        TZC_SYSTEM_CONTEXT system = {.hwConfig = &chip};
        TZC_COMPILE_PARAM request = {.systemContext = &system, .shader = shader.get()};
        Context context;
        tzcLOWER_InitContext(shader.get(), &context, &chip, &shader->pool.mm);
        context.judge = this;
        TZC_HW_CONFIG oldChip = chip;
        setChipFeature(oldChip, TZC_HW_FULL_LINKER, false);
        if (isOldChip) context.hwConfig = &oldChip;
        const TZC_ERR result =
            tzc::runPatternSet(&context, &request, chooseAndNote, tzc::hasOpcode);
        if (!changes) {
            // A sequence of patterns that this example has been through needs no second
            // evaluation, unless the engine failed. This saves most of the work when many chips
            // lead to the same lowering.
            if (!seen_.insert(context.patterns).second && !result) return "";
            // Changed examples do not count here, so a pattern which only they reach is still
            // listed as never matched.
            matched_.insert(context.patterns.begin(), context.patterns.end());
        }

        // Code that is a convention has its meaning only once it is lowered.
        if (!example.meaning.empty() && context.patterns.empty()) return "";
        const ShaderPtr before = asWritten();
        error = result ? "the engine fails"
                       : differenceOf(before.get(), shader.get(), example.values, changes);
        if (error.empty()) return "";
        // Seed and stage are enough to find the trial again, as the chip, changes and input all
        // follow from the seed and the code.
        return example.code + " [" + example.declarations + "] (seed " + std::to_string(seed) +
               ", " + stage + "): " + error + "\n---- before\n" + codeOf(before.get()) +
               "---- after\n" + codeOf(shader.get());
    }

    // Outputs cannot have every type, so the variables end up in a buffer.
    static void storeVariables(NUR_Shader* shader) {
        // The stores go in front of the last instruction, so the variables are written out with
        // their final values.
        tzc::Emitter code = tzc::Emitter::before(tzc::lastInst(shader->mainFunction));
        const tzc::Value base = tzc::Value(findSymbol(shader, "results_BaseAddr"), NUR_TYPE_UINT);
        int32_t offset = 0;
        for (uint32_t id : tzc::idsOf(shader->globals)) {
            const NUR_Symbol* variable = tzc::symbolAt(shader, id);
            const NUR_BuiltinTypeInfo& type =
                tzc::typeInfo(tzc::elementType(shader, variable->typeId));
            const bool isLong = tzc::builtinType(type.componentTypeId).byteSize == 8;
            // A row with components of 8 bytes takes two registers, so the loop steps by two and
            // stores the pair as one value.
            for (uint32_t reg = variable->firstVirReg; reg < variable->endVirReg;
                 reg += 1 + isLong) {
                const tzc::Value value(NUR_Shader_FindVirRegSymbol(shader, reg), type.rowTypeId);
                code.into(code.newRegister(type.rowTypeId)).op(NUR_OP_STORE, {base, offset, value});
                // The same step for all types: 32 bytes hold four components of 8 bytes, the
                // largest row.
                offset += 32;
            }
        }
        (void)code.finish();
    }

    std::string compile(const PatternExample& example, const std::string& chipName) {
        // A fixed start, so that the input does not depend on what was judged before.
        random_.seed(*seeds(1).begin());
        const std::string stage = example.isKernel ? "CL:compute\ngroup_size 1 1 1" : "VK:fragment";
        const ShaderPtr shader = readShader(shaderText(example, example.code, stage, " global "));
        storeVariables(shader.get());
        // These options may still be as randomChip() left them for an earlier example.
        ztGetOptimizerOption()[ztOPTION_FEATURES] &= ~ztFEATURE_PARTIAL_IMAGE_READ;
        ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] = 1;
        return compilesRight(shader.get(), {.chip = useChip(chipName),
                                            .input = randomInput(shader.get(), example.values),
                                            .runs = 1});
    }

    std::string differenceOf(NUR_Shader* before, NUR_Shader* after, Values values, bool mayFail) {
        // Returns the first complaint of the checker, if there is one. This comes before any
        // evaluation and is the whole test for Values::NotRun.
        for (const std::string& complaint : checkShader(after)) return complaint;
        for (uint32_t i = 0; i < kRunCount && values != Values::NotRun; ++i) {
            const EvalInput input = randomInput(before, values);
            const EvalResult expected = run(before, input);
            // A random change can make code that the evaluator rejects even before lowering; such
            // input proves nothing. Code as written gets no such allowance.
            if (mayFail && !expected.error.empty()) continue;
            if (auto text = difference(expected, run(after, input)); !text.empty()) return text;
        }
        return "";
    }

    static std::string codeOf(NUR_Shader* shader) {
        const std::string text = dumpShader(shader);
        // Cuts the dump from the first NOP up to the last, so both must survive the lowering.
        // Without any, substr() would throw.
        const size_t first = text.find("NOP");
        return text.substr(first, text.rfind("NOP") - first) + "\n";
    }

    tzc::PatternChoice choice_;
    uint32_t level_;
    // Seeded anew at the start of each trial, which makes a trial independent of those before it.
    std::mt19937 random_;
    // Grows over all calls of complaintAbout() and is never cleared.
    std::set<const TZC_PATTERN*> matched_;
    // Of the example at hand: the sequences of patterns that have been judged.
    std::set<std::vector<const TZC_PATTERN*>> seen_;
};
