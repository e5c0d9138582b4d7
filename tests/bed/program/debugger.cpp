#include "bed/program/debugger.h"

#include <algorithm>
#include <bit>
#include <map>
#include <set>

#include "bed/machine/machine.h"
#include "bed/nur/eval/state.h"
#include "bed/program/resources.h"
#include "bed/watch.h"
#include "nur/code/questions.h"
#include "profile/debuginfo/debuginfo.h"

using namespace tzc;

namespace {

constexpr uint32_t kRegisterBytes = 16;

// What nobody has written comes first.
struct InOrder {
    bool operator()(const EvalWord& a, const EvalWord& b) const {
        return std::tuple(a.isDefined, a.isFloat, a.bits) <
               std::tuple(b.isDefined, b.isFloat, b.bits);
    }
};

class Session {
  public:
    Session(NUR_Shader* source, const CompileSetup& setup, DebuggerViews* views)
        : info_(source->debugInfo), source_(source), setup_(setup), views_(views) {
        for (const NUR_IdList* list : {&source->globals, &source->attributes, &source->outputs})
            for (const uint32_t id : idsOf(*list)) watch(symbolAt(source, id));
        for (NUR_Function* function : functionsOf(source))
            for (const uint32_t id : idsOf(function->parameters))
                watch(NUR_Function_GetSymFromId(function, id));
    }
    ~Session() { currentWatch = {}; }

    std::string run() {
        const CompiledStage stage(source_, setup_);
        if (!stage.complaint.empty()) return stage.complaint;
        code_ = {stage.sep.machineCode, stage.sep.instCount};
        EvalInput input = setup_.input;
        for (uint32_t i = 0; i < setup_.runs && error_.empty(); ++i, ++input.seed) {
            past_.clear();
            currentWatch.source = [&](const NUR_Inst* inst, EvalState& state) {
                // Where ways meet, the line may be that of another statement.
                if (inst->opcode != NUR_OP_LABEL && inst->opcode != NUR_OP_JMP)
                    remember(inst->sourceLine, state);
            };
            const EvalResult expected = expectedResult(source_, input);
            currentWatch = {};
            blocks_ = expected.memoryAtStart;
            if (!expected.error.empty()) return "the source does not run: " + expected.error;
            currentWatch.machine = [&](uint32_t pc, const McMachine& thread,
                                       const McMachine& group) {
                if (error_.empty()) look(pc, thread, group);
            };
            const EvalResult result = stage.run(input, expected.memory);
            currentWatch = {};
            if (error_.empty()) error_ = difference(expected, result, setup_.tolerance);
        }
        return error_.empty() ? "" : error_ + "\n" + disassemble(stage.sep, setup_.chip.caps);
    }

  private:
    // The front end has said which registers these variables get.
    void watch(const NUR_Symbol* variable) {
        if (variable->kind != NUR_SYM_VARIABLE) return;
        for (uint32_t reg = variable->firstVirReg; reg < variable->endVirReg; ++reg)
            variables_[reg] = variable;
    }

    void remember(uint32_t line, EvalState& state) {
        for (const auto& [reg, variable] : variables_) {
            const EvalRegister value = state.registerOf(variable, reg - variable->firstVirReg);
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
                past_[{line, NUR_CHANNEL_COUNT * reg + i}].insert(value[i]);
        }
    }

    // Of the scopes that hold the line, an inner one hides what the outer ones have.
    std::map<std::string, const TZC_DIE*> variablesAt(uint32_t line) const {
        std::map<std::string, const TZC_DIE*> variables;
        const TZC_DIE* scope = tzcDIGetDIE(info_, info_->cuDie);
        while (scope) {
            const TZC_DIE* inner = nullptr;
            std::set<std::string> own;
            for (const TZC_DIE* entry = tzcDIGetDIE(info_, scope->firstChild); entry;
                 entry = tzcDIGetDIE(info_, entry->nextSibling)) {
                if (isVariable(*entry)) {
                    const char* name = tzcDIGetString(info_, entry->name);
                    if (own.insert(name).second) variables[name] = entry;
                } else if (!inner && isScope(*entry) && entry->line <= line &&
                           line <= entry->endLine) {
                    inner = entry;
                }
            }
            scope = inner;
        }
        return variables;
    }

    bool isReturn(uint32_t pc) const {
        TZC_MC_CODEC codec;
        TZC_MC_DECODED_INST inst;
        tzcMC_BeginCodec(&codec, &setup_.chip.caps, false, 0);
        const bool isKnown = tzcMC_DecodeInst(&codec, &code_[pc], &inst);
        tzcMC_EndCodec(&codec);
        return isKnown && inst.opcode == MC_OP_RET;
    }

    void look(uint32_t pc, const McMachine& thread, const McMachine& group) {
        uint32_t line = 0;
        // Several returns may have become one, with the line of any.
        if (isReturn(pc) || !tzcDIGetSrcLineByPC(info_, pc, &line)) return;
        for (const auto& [name, entry] : variablesAt(line)) {
            name_ = name;
            uint32_t count = 0;
            (void)tzcDIGetVaribleLocByNameAndPC(info_, pc, name.c_str(), nullptr, &count);
            std::vector<TZC_DI_VARIABLE_LOCATION> places(count, {.regFirst = TZC_DI_NONE});
            (void)tzcDIGetVaribleLocByNameAndPC(info_, pc, name.c_str(), places.data(), &count);
            auto place = places.begin();
            const auto compareAll = [&](const TZC_DIE& owner) {
                isFloat_ = typeInfo(owner.typeWord1).flags & NUR_BUILTIN_FLOAT;
                for (const TZC_DI_SW_LOCATION& source : softwareLocations(info_, owner)) {
                    const std::string text = place == places.end()
                                                 ? " has no place"
                                                 : compare(source, *place++, line, thread, group);
                    if (!text.empty() && error_.empty())
                        error_ = "pc " + std::to_string(pc) + ", line " + std::to_string(line) +
                                 ": " + name_ + text;
                }
            };
            if (entry->typeWord0) {
                compareAll(*entry);
                continue;
            }
            for (const TZC_DIE* member = tzcDIGetDIE(info_, entry->firstChild); member;
                 member = tzcDIGetDIE(info_, member->nextSibling))
                compareAll(*member);
        }
    }

    std::string compare(const TZC_DI_SW_LOCATION& source, const TZC_DI_VARIABLE_LOCATION& place,
                        uint32_t line, const McMachine& thread, const McMachine& group) {
        if (!source.isRegister) return compareMember(source, place, thread, group);
        if (source.isUniform) return "";
        // As many channels as components hold these in their order, fewer those of the same name.
        const bool isWhole = std::popcount(place.channelMask) == std::popcount(source.channelMask);
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            if (!(source.channelMask >> i & 1)) continue;
            const uint32_t channel = isWhole ? std::countr_zero(place.channelMask) + i : i;
            const bool isFound = place.regFirst != TZC_DI_NONE && place.channelMask >> channel & 1;
            for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg) {
                const auto past = past_.find({line, NUR_CHANNEL_COUNT * reg + i});
                if (past == past_.end() || !past->second.begin()->isDefined) continue;
                if (views_) ++(isFound ? views_->found : views_->missed);
                if (!isFound) continue;
                const uint32_t now = wordAt(place, reg - source.regFirst, channel, thread, group);
                const auto fits = [&](const EvalWord& value) { return isSame(value, now); };
                if (std::ranges::any_of(past->second, fits)) continue;
                std::string text = "[" + std::to_string(reg - source.regFirst) + "]." + "xyzw"[i] +
                                   " has in its place " + show(now) + " and is";
                for (const EvalWord& value : past->second) text += " " + show(value.bits);
                return text;
            }
        }
        return "";
    }

    // Of a uniform block: the first word.
    std::string compareMember(const TZC_DI_SW_LOCATION& source,
                              const TZC_DI_VARIABLE_LOCATION& place, const McMachine& thread,
                              const McMachine& group) {
        const auto block = blocks_.find(name_);
        if (block == blocks_.end()) return "";
        if (place.regFirst == TZC_DI_NONE) return " has no place";
        const uint32_t start =
            thread.uniforms.at(place.regFirst)[std::countr_zero(place.channelMask)];
        const uint32_t now = memoryAt(group, start + place.offsetStart);
        return block->second.at(source.memStart / 4).bits == now
                   ? ""
                   : " has a member elsewhere, with " + show(now);
    }
    static uint32_t memoryAt(const McMachine& group, uint32_t address) {
        const auto block = std::prev(group.memory.upper_bound(address));
        return block->second.at((address - block->first) / 4);
    }

    bool isSame(const EvalWord& value, uint32_t bits) const {
        if (value.bits == bits) return true;
        const float a = value.asFloat(), b = std::bit_cast<float>(bits);
        return isFloat_ && std::abs(a - b) <=
                               setup_.tolerance.absolute + setup_.tolerance.relative * std::abs(a);
    }
    std::string show(uint32_t bits) const {
        return isFloat_ ? std::to_string(std::bit_cast<float>(bits))
                        : std::to_string(static_cast<int32_t>(bits));
    }

    static uint32_t wordAt(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t channel,
                           const McMachine& thread, const McMachine& group) {
        if (place.isRegister)
            return (place.isConstant ? thread.uniforms : thread.temps)
                .at(place.regFirst + reg)[channel];
        return memoryAt(group, thread.temps.at(place.regFirst)[0] + place.offsetStart +
                                   kRegisterBytes * reg + 4 * channel);
    }

    TZC_DI_CONTEXT* info_;
    NUR_Shader* source_;
    const CompileSetup& setup_;
    DebuggerViews* views_;
    std::span<const TZC_MC_INST> code_;
    std::map<uint32_t, const NUR_Symbol*> variables_;  // by register
    // By line and component, four to each register.
    std::map<std::pair<uint32_t, uint32_t>, std::set<EvalWord, InOrder>> past_;
    EvalValues blocks_;  // as the run begins
    std::string name_;   // of the variable at hand
    bool isFloat_ = false;
    std::string error_;
};

}  // namespace

std::string debuggerErrs(NUR_Shader* source, const CompileSetup& setup, DebuggerViews* views) {
    return Session(source, setup, views).run();
}
