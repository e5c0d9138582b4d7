// How an optimisation pass is judged: the shader computes what it did, the checkers find nothing,
// and the def-use chains that the pass has kept are those that a fresh build gives.
//
//     EXPECT_EQ(judge(shader.get(), {TZC_PASS(TZC_CPP), TZC_PASS(TZC_DCE)}), "");
//     expectOnRandomShaders({TZC_PASS(TZC_DCE)}, 30);
//     expectRewrites({TZC_PASS(TZC_CPP)}, {
//         {"MOV t, a; ADD o, t, b", "ADD o, a, b"},
//         {"MOV t, a.neg; ADD o, t, b"},                  // stays as it is
//     });
#pragma once

#include <gmock/gmock.h>

#include <bit>
#include <map>
#include <sstream>

#include "analysis/cfg.h"
#include "analysis/def_use/def_use.h"
#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/nur/upkeep_checker.h"
#include "bed/seeds.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/passes.h"

// ---- passes

struct Trial {
    std::vector<tzc::Pass> passes;
    std::string options;             // as in TZC_OPTION
    std::vector<uint32_t> features;  // each the other way round than in the reference chip
    void* passData = nullptr;
    bool isRun = true;  // false for code that the evaluator does not know
    bool areChainsExact = true;
    bool isForKernels = true;
    std::function<void(NUR_Shader*)> prepare;
};

// Runs the passes one after the other; the text says what is wrong.
inline std::string judge(NUR_Shader* shader, const Trial& trial) {
    TZC_HW_CONFIG chip = useChip();
    for (const uint32_t feature : trial.features)
        setChipFeature(chip, feature, !tzcHW_HasFeature(&chip, feature));
    shader->id = 1;  // some passes leave out shader 0
    shader->state->isNewRegAlloc = 1;
    if (trial.prepare) trial.prepare(shader);
    const Behaviour before = trial.isRun ? behaviourOf(shader) : Behaviour{};
    Compiler compiler(shader, chip, 0, trial.options);
    compiler.alsoCheck = [&](NUR_Shader*) {
        // The chains may have outlived the graph.
        TZC_ANALYSES* analyses = &compiler.pm.analyses;
        const TZC_PASS_PROPERTY graph = {.flags = TZC_PASS_NEEDS_CFG};
        if (tzc::isDuValid(&analyses->duInfo) && !tzcNUR_IsCFGBuilt(shader) &&
            tzcPM_BuildAnalyses(compiler.pm.memory, &graph, &analyses, 1))
            return std::string("no graph");
        const std::string complaint = checkUpkeep(*analyses, trial.areChainsExact);
        return complaint.empty() && trial.isRun ? difference(before, shader) : complaint;
    };
    for (const tzc::Pass& pass : trial.passes) {
        const std::string complaint = compiler.run(pass, 0, trial.passData);
        if (!complaint.empty()) return complaint;
    }
    return "";
}
inline std::string judge(NUR_Shader* shader, std::initializer_list<tzc::Pass> passes) {
    return judge(shader, Trial{passes});
}

// ---- code as a line of text, in the notation in which it is read

class CodePrinter {
  public:
    explicit CodePrinter(NUR_Shader* shader) : shader_(shader) {}

    // The RET at the end is left out. Registers without a name are r0, r1 and so on.
    std::string print(const NUR_Function* function) {
        std::string text;
        for (const NUR_Inst* inst : tzc::instsOf(function)) {
            if (inst->opcode == NUR_OP_RET && !inst->next) break;
            text += (text.empty() ? "" : "; ") + std::string(NUR_OpcodeNames[inst->opcode]) +
                    NUR_ConditionOpNames[inst->condition];
            const char* separator = " ";
            tzc::forEachOperand(const_cast<NUR_Inst*>(inst), [&](const NUR_Operand* operand) {
                text += std::exchange(separator, ", ") + print(inst, operand);
            });
            if (inst->opcode == NUR_OP_LABEL) text += ":";
        }
        return text;
    }

  private:
    std::string nameOf(const NUR_Symbol* symbol) {
        const NUR_Symbol* variable =
            symbol->kind == NUR_SYM_VIRREG ? tzc::variableOf(symbol) : symbol;
        if (!variable)
            return "r" + std::to_string(numbers_.emplace(symbol, numbers_.size()).first->second);
        const std::string name = tzc::textAt(shader_, variable->nameId);
        if (name == "data_BaseAddr") return "$";
        const uint32_t offset = symbol == variable ? 0 : symbol->regNumber - variable->firstVirReg;
        return offset ? name + "[" + std::to_string(offset) + "]" : name;
    }

    static std::string number(uint32_t bits, uint32_t typeId) {
        if (!tzc::isFloatType(typeId)) {
            const bool isUnsigned = tzc::typeFlagsOf(typeId) & NUR_BUILTIN_UNSIGNED;
            return isUnsigned ? std::to_string(bits) + "u"
                              : std::to_string(static_cast<int32_t>(bits));
        }
        std::ostringstream text;
        text << std::bit_cast<float>(bits);
        return text.str() + (text.str().find_first_of(".en") == std::string::npos ? ".0" : "");
    }

    // Of a source only the lanes that count, without repetitions at the end.
    static std::string channels(const NUR_Inst* inst, const NUR_Operand* operand) {
        std::string letters;
        for (const uint32_t i :
             tzc::Channels(operand->isDest ? operand->swizzle : tzc::lanesOf(inst, operand))) {
            letters += "xyzw"[operand->isDest ? i : nurSwizzleChannel(operand->swizzle, i)];
        }
        while (letters.size() > 1 && letters.back() == letters.end()[-2]) letters.pop_back();
        return letters == "xyzw" ? "" : "." + letters;
    }

    std::string print(const NUR_Inst* inst, const NUR_Operand* operand) {
        const auto nameAt = [&](uint32_t id) {
            return nameOf(NUR_Function_GetSymFromId(tzc::functionOf(inst), id));
        };
        if (operand->kind == NUR_OPND_LABEL) return nameAt(operand->label->symbolId);
        if (operand->kind == NUR_OPND_FUNCTION) return "@" + nameAt(operand->function->symbolId);
        std::string text;
        if (operand->kind == NUR_OPND_IMMEDIATE) {
            text = number(operand->immediate, operand->typeId);
        } else if (operand->kind == NUR_OPND_CONST) {
            const tzc::LaneValues values = tzc::literalValues(shader_, operand);
            for (const uint32_t lane : tzc::Channels(tzc::lanesOf(inst, operand))) {
                text += (text.empty() ? "(" : " ") + number(values[lane], operand->typeId);
            }
            text += ")";
        } else if (tzc::namesSymbol(operand->kind)) {
            text = nameOf(operand->symbol);
            if (operand->isImmediateIndex && operand->index)
                text += "[" + std::to_string(operand->index) + "]";
        } else {
            return "?";
        }
        if (operand->isDest && operand->modifier) text += ".sat";
        if (!operand->isDest && operand->modifier & NUR_SRCMOD_ABS) text += ".abs";
        if (!operand->isDest && operand->modifier & NUR_SRCMOD_NEG) text += ".neg";
        if (operand->leftShift) text += ".ls" + std::to_string(operand->leftShift);
        return tzc::isLiteral(operand) || text == "$" ? text : text + channels(inst, operand);
    }

    NUR_Shader* shader_;
    std::map<const NUR_Symbol*, size_t> numbers_;
};

inline std::string codeOf(NUR_Shader* shader, const char* function = "main") {
    return CodePrinter(shader).print(findFunction(shader, function));
}

// ---- small shaders

// What every small shader may name.
inline constexpr char kSmallShaderHead[] = R"(
    struct Words { uvec4[16] words; }
    struct Words buffer layout(std430 set=0 binding=0) data;
    uint storage block_addr data_BaseAddr;
    vec4 uniform u;
    vec4[4] uniform table;
    vec4 in layout(location=0) a;
    vec4 in layout(location=1) b;
    ivec4 in flat layout(location=2) i;
    uvec4 in flat layout(location=3) n;
    vec4 out layout(location=0) o;
    vec4 out layout(location=1) p;
    ivec4 out layout(location=2) oi;
    uvec4 out layout(location=3) on;
    vec4 global s;
    vec4 global t;
    vec4 global v;
    ivec4 global k;
    ivec4 global l;
    uvec4 global m;
    uvec4 global q;
    vec4[4] global arr;
)";

// `code` is the main function without its RET, instructions parted by semicolons, with $ for the
// address of `data`. `more` holds further declarations and functions, and may begin with the stage.
inline ShaderPtr smallShader(std::string code, const std::string& more = "", uint32_t level = 6) {
    std::ranges::replace(code, ';', '\n');
    for (size_t at; (at = code.find(" $")) != std::string::npos;)
        code.replace(at + 1, 1, "data_BaseAddr");
    const bool hasStage =
        more.starts_with("VK:") || more.starts_with("CL:") || more.starts_with("ES30:");
    const size_t stageEnd = hasStage ? more.find('\n') : 0;
    const std::string stage = stageEnd ? more.substr(0, stageEnd) : "VK:fragment";
    return readShader(stage + "\nlevel " + std::to_string(level) + kSmallShaderHead +
                      more.substr(stageEnd) + "\nfunction @main(void)() {\n" + code + "\nRET\n}\n");
}

// Declares `first` and `last`, which joinMembers() makes members of one struct: an index into the
// first may lead on to the last.
inline constexpr char kMembers[] = "vec4[2] global first;\nvec4[2] global last;";
inline void joinMembers(NUR_Shader* shader) {
    NUR_Symbol* first = findSymbol(shader, "first");
    first->endVirReg = findSymbol(shader, "last")->endVirReg;
    for (uint32_t reg = first->firstVirReg; reg < first->endVirReg; ++reg)
        NUR_Shader_FindVirRegSymbol(shader, reg)->endVirReg = first->endVirReg;
}

struct Rewrite {
    std::string before;
    std::string after = kUnchanged;  // as codeOf() prints it
    std::string more;

    static constexpr char kUnchanged[] = "unchanged";
};

inline void expectRewrites(const Trial& trial, const std::vector<Rewrite>& rewrites,
                           uint32_t level = 6) {
    for (const Rewrite& rewrite : rewrites) {
        SCOPED_TRACE(rewrite.before);
        const ShaderPtr shader = smallShader(rewrite.before, rewrite.more, level);
        const std::string before = codeOf(shader.get());
        const std::string complaint = judge(shader.get(), trial);
        EXPECT_EQ(complaint, "");
        if (complaint.empty()) {
            EXPECT_EQ(codeOf(shader.get()),
                      rewrite.after == Rewrite::kUnchanged ? before : rewrite.after);
        }
    }
}
inline void expectRewrites(std::initializer_list<tzc::Pass> passes,
                           const std::vector<Rewrite>& rewrites) {
    expectRewrites(Trial{passes}, rewrites);
}

inline constexpr char kPrecisions[] = "ES30:fragment\n";
inline constexpr char kGeometry[] = "VK:geometry\ngeometry invocations 1 max_vertices 4 in 3 out 6";
// A control stage, whose other invocations may read and write `whole`.
inline constexpr char kPatch[] =
    "VK:TC\noutput_vertices 3\nvec4 patch out layout(location=4) whole;";
// A function that changes `s`.
inline constexpr char kChangesS[] = "function @f(void)() {\nADD s, s, 1.0\nRET\n}";

// ---- random shaders

// Of several shapes, from one long block to many short ones. Every third is a kernel with values of
// all sizes; those that lowering takes apart are gone from the low level. Some of the usual ones
// must change; a soak may draw none that a rare rewrite fits.
inline void expectOnRandomShaders(const Trial& trial, uint32_t count, uint32_t level = 6) {
    uint32_t changed = 0;
    const std::vector<uint32_t> all = seeds(count);
    for (const uint32_t seed : all) {
        const bool isKernel = seed % 3 == 2 && trial.isForKernels;
        const ShaderPtr shader = makeRandomShader(
            seed, {.instCount = 30 + seed % 5 * 25,
                   .instsPerBranch = 5u << seed % 4,
                   .level = level,
                   .stage = isKernel ? NUR_SHADER_COMPUTE + 0u : NUR_SHADER_FRAGMENT + 0u,
                   .kills = seed % 7 == 0 && !isKernel,
                   .isKernel = isKernel,
                   .narrow = isKernel,
                   .packed = isKernel && level < NUR_LEVEL_LOW,
                   .longs = isKernel && level < NUR_LEVEL_LOW});
        const std::string before = codeOf(shader.get());
        ASSERT_EQ(judge(shader.get(), trial), "") << "seed " << seed;
        changed += codeOf(shader.get()) != before;
    }
    const bool areUsual = all.size() == count && all.front() == 0;
    EXPECT_TRUE(changed || !areUsual);
}
inline void expectOnRandomShaders(std::initializer_list<tzc::Pass> passes, uint32_t count) {
    expectOnRandomShaders(Trial{passes}, count);
}
