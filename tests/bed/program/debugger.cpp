#include "bed/program/debugger.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <deque>
#include <map>
#include <set>
#include <tuple>
#include <unordered_map>

#include "bed/machine/machine.h"
#include "bed/program/live_values.h"
#include "bed/program/resources.h"
#include "bed/program/variable_parts.h"
#include "bed/watch.h"
#include "nur/code/questions.h"
#include "profile/debuginfo/debuginfo.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kRegisterBytes = 16;

// `told` is what a debugger has of the machine code: the source's own, or what the same text has
// given through another door.
class Session {
  public:
    Session(NUR_Shader* source, const TZC_DI_CONTEXT* told, std::span<const TZC_MC_INST> code,
            const Tolerance& tolerance, DebuggerViews* views)
        : info_(source->debugInfo),
          told_(told),
          source_(source),
          tolerance_(tolerance),
          views_(views),
          registers_(NUR_Shader_GetVirRegCount(source)),
          lastValues_(componentCountOf(source)),
          sourceReads_(source),
          sourceWays_(source),
          machineNeeds_(code, told) {
        for (const NUR_IdList* list : {&source->globals, &source->attributes, &source->outputs})
            for (const uint32_t id : idsOf(*list)) watch(symbolAt(source, id));
        for (NUR_Function* function : functionsOf(source))
            for (const uint32_t id : idsOf(function->parameters))
                watch(NUR_Function_GetSymFromId(function, id));
    }
    ~Session() {
        currentWatch = {};
        if (!views_) return;
        std::set<uint32_t> outputs;
        for (const uint32_t id : idsOf(source_->outputs)) {
            const NUR_Symbol* output = symbolAt(source_, id);
            for (uint32_t i = NUR_CHANNEL_COUNT * output->firstVirReg;
                 i < NUR_CHANNEL_COUNT * output->endVirReg; ++i)
                outputs.insert(i);
        }
        const auto [found, missed] = machineNeeds_.count(outputs, &sourceWays_);
        views_->found += found;
        views_->missed += missed;
    }

    // `draw` runs the sources of all stages, and then their code. The threads of a stage start in
    // the same order both times, so each is compared with its own source.
    template <class DrawAll>
    std::string compareStage(uint32_t stage, const DrawAll& draw) {
        runs_.clear();
        lastVisit_ = {};
        const NUR_Inst* first = firstInst(source_->mainFunction);
        std::map<const EvalState*, SourceRun*> sources;
        bool isBehind = false;
        currentWatch.source = [&](const NUR_Inst* inst, EvalState& state) {
            if (functionOf(inst)->shader != source_) return;
            if (inst == first && !isBehind)
                sources[&state] = &runs_.emplace_back(source_, sourceReads_);
            run_ = sources.at(&state);
            follow(inst, state, isBehind);
            isBehind = !isBehind;
        };
        uint32_t lastRun = 0;
        size_t started = 0;
        std::map<const McMachine*, size_t> threads;
        currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
            if (!error_.empty() || currentWatch.stage != stage) return;
            if (std::exchange(lastRun, currentWatch.runs) != currentWatch.runs) {
                threads.clear();
                machineNeeds_.forgetThreads();
                last_.clear();
                lastCalls_.clear();
                calls_.clear();
            }
            const auto [at, isNew] = threads.try_emplace(&thread, started);
            started += isNew;
            if (at->second >= runs_.size()) {
                error_ = "the code runs more often than the source";
                return;
            }
            run_ = &runs_[at->second];
            if (isNew) run_->needs.finish();
            stop(pc, thread, group);
        };
        const std::string text = draw();
        currentWatch = {};
        if (runs_.empty()) return "the source does not run";
        return error_.empty() ? text : error_;
    }

    // `run` is given the values of the source, and gives those of the code.
    template <class Run>
    std::string compare(const EvalInput& input, const Run& run) {
        runs_.clear();
        lastVisit_ = {};
        run_ = &runs_.emplace_back(source_, sourceReads_);
        hasStarted_ = false;
        last_.clear();
        lastCalls_.clear();
        calls_.clear();
        machineNeeds_.forgetThreads();
        bool isBehind = false;
        currentWatch.source = [&](const NUR_Inst* inst, EvalState& state) {
            follow(inst, state, isBehind);
            isBehind = !isBehind;
        };
        const EvalResult expected = expectedResult(source_, input);
        currentWatch = {};
        run_->needs.finish();
        blocks_ = expected.memoryAtStart;
        if (!expected.error.empty()) return "the source does not run: " + expected.error;
        currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
            if (error_.empty()) stop(pc, thread, group);
        };
        const EvalResult result = run(expected);
        currentWatch = {};
        return error_.empty() ? difference(expected, result, tolerance_) : error_;
    }

  private:
    // What a thread, or all of a work group, has in the source.
    struct SourceRun {
        SourceRun(NUR_Shader* shader, const SourceReads& reads)
            : past(componentCountOf(shader)),
              atJumps(componentCountOf(shader)),
              needs(shader, reads) {}
        VisitsByLine past;
        VisitsByLine atJumps;  // which often have the line of another statement
        SourceNeeds needs;
    };

    // The front end has said which registers these variables get.
    void watch(const NUR_Symbol* variable) {
        if (variable->kind != NUR_SYM_VARIABLE) return;
        for (uint32_t reg = variable->firstVirReg; reg < variable->endVirReg; ++reg)
            variables_[reg] = variable;
    }

    // Before and after the instruction runs.
    void follow(const NUR_Inst* inst, EvalState& state, bool isBehind) {
        // A new thread may lie where one has been.
        if (&state != thread_ || inst == firstInst(source_->mainFunction)) useThread(state);
        if (views_ && !isBehind) sourceWays_.noteRun(inst);
        if (isBehind) run_->needs.leave(inst, &state);
        if (isBehind && inst->opcode == NUR_OP_CALL) forgetOwn(NUR_Inst_GetCallee(inst), state);
        // Back from a call, its line goes on, be it only to jump elsewhere.
        const bool isBack = !isBehind && lastInst_ && functionOf(lastInst_) != functionOf(inst);
        const uint32_t line = isBack && inst->prev ? inst->prev->sourceLine : 0;
        if (line) addNow(run_->past, line, run_->needs.visitOf(&state, line));
        // Behind the call itself its function begins.
        const bool isEntry = isBehind && inst->opcode == NUR_OP_CALL;
        // Where ways meet, the line may be that of another statement.
        if (inst->opcode == NUR_OP_JMP)
            addNow(run_->atJumps, inst->sourceLine, 0);
        else if (inst->opcode != NUR_OP_LABEL && !isEntry)
            remember(inst->sourceLine, state);
        if (!isBehind) run_->needs.enter(inst, &state);
        if (!isBehind) followOtherArm(inst, state);
    }
    // For if (c) x = y; else x = z; the machine may have one instruction, on the line of x = y,
    // that runs either way. So while the source jumps past such lines, they have what the variables
    // have meanwhile.
    void followOtherArm(const NUR_Inst* inst, EvalState& state) {
        const auto isBorder = [](const NUR_Inst* each) {
            return each->opcode == NUR_OP_LABEL || isJump(each);
        };
        const NUR_Inst* last = std::exchange(lastInst_, inst);
        bool isOver = isJump(inst);
        if (last && isJump(last) && inst != last->next) {
            // The arm lies alone between the jump and where that leads.
            const NUR_Inst* end = last;
            while (end && end != inst && isBorder(end)) end = end->next;
            otherArm_ = end;
            while (end && !isBorder(end)) end = end->next;
            isOver = !end || !isJump(end) || jumpTarget(end) == jumpTarget(last);  // has no else
            while (end && end != inst && isBorder(end)) end = end->next;
            if (end != inst) otherArm_ = nullptr;
        }
        if (inst->opcode == NUR_OP_RET) {
            otherArm_ = choice_ ? armBesideReturn(inst) : nullptr;
            isOver = true;
        }
        if (isConditionalJump(inst) || !isBorder(inst))
            choice_ = isConditionalJump(inst) ? inst : nullptr;
        uint32_t line = 0, visit = 0;
        for (const NUR_Inst* other = otherArm_; other && !isBorder(other); other = other->next) {
            if (std::exchange(line, other->sourceLine) != other->sourceLine)
                visit = run_->needs.visitBeside(&state, line);
            addNow(run_->past, line, visit);
        }
        if (isOver) otherArm_ = nullptr;
    }
    // The same of x = y in if (c) return; x = y; return;
    const NUR_Inst* armBesideReturn(const NUR_Inst* inst) const {
        const auto firstCode = [](const NUR_Inst* at) {
            if (at->opcode == NUR_OP_JMP) at = jumpTarget(at)->definition;
            while (at && at->opcode == NUR_OP_LABEL) at = at->next;
            return at;
        };
        const NUR_Inst* arm = firstCode(choice_->next);
        if (arm == inst) arm = firstCode(jumpTarget(choice_)->definition);
        const NUR_Inst* end = arm;
        while (end && end->opcode != NUR_OP_RET && end->opcode != NUR_OP_LABEL && !isJump(end))
            end = end->next;
        return end && end->opcode == NUR_OP_RET ? arm : nullptr;
    }
    // What a function's own variables had in the call before is not their value in this one.
    void forgetOwn(const NUR_Function* function, EvalState& state) {
        const TZC_DIE* entry = tzcDIGetDIE(info_, static_cast<uint16_t>(function->debugEntry));
        if (!entry) return;
        for (DebugTreeWalk walk(info_, entry->firstChild); const TZC_DIE* own = walk.entry();) {
            // The members of an argument are there already.
            const bool isArgument = own->tag == TZC_DI_TAG_PARAMETER;
            isArgument ? walk.pass() : walk.enter();
            if (own->tag != TZC_DI_TAG_VARIABLE) continue;
            for (const TZC_DI_SW_LOCATION& place : softwareLocations(info_, *own))
                for (uint32_t reg = place.regFirst; place.isRegister && reg <= place.regLast; ++reg)
                    if (const auto variable = variables_.find(reg); variable != variables_.end())
                        state.registerOf(variable->second,
                                         reg - variable->second->firstVirReg) = {};
        }
    }
    void stop(uint32_t pc, const McMachine& thread, const McMachine& group) {
        if (views_) machineNeeds_.stop(pc, thread, group);
        look(pc, thread, group);
        hasStarted_ = true;
        if (views_) machineNeeds_.pass(thread);
        if (machineNeeds_.isCall(pc)) calls_[&thread].push_back(++callCount_);
        if (machineNeeds_.isReturn(pc) && !calls_[&thread].empty()) calls_[&thread].pop_back();
    }

    // Its registers stay where they are.
    void useThread(EvalState& state) {
        thread_ = &state;
        for (const auto& [reg, variable] : variables_)
            registers_[reg] = &state.registerOf(variable, reg - variable->firstVirReg);
    }
    // Those of the variables that can be seen at the line.
    const std::vector<uint32_t>& componentsAt(uint32_t line) {
        const auto [known, isNew] = components_.try_emplace(line);
        if (!isNew) return known->second;
        for (const auto& [name, entry] : variablesAt(info_, line))
            for (const VariablePart& part : partsOf(info_, *entry))
                if (part.source.isRegister &&
                    variables_.contains(part.component() / NUR_CHANNEL_COUNT))
                    known->second.push_back(part.component());
        return known->second;
    }
    // Calls visit(component, value).
    template <class Visit>
    void forEachValue(uint32_t line, const Visit& visit) {
        for (const uint32_t component : componentsAt(line))
            visit(component,
                  (*registers_[component / NUR_CHANNEL_COUNT])[component % NUR_CHANNEL_COUNT]);
    }
    // What the variables have meanwhile.
    void addNow(VisitsByLine& all, uint32_t line, uint32_t visit) {
        std::vector<VisitsByValue>& components = all[line];
        forEachValue(line, [&](uint32_t component, const EvalWord& value) {
            components[component][value].add(visit, visit);
        });
    }
    // Most instructions change little of what the visit has had already.
    void remember(uint32_t line, EvalState& state) {
        const uint32_t visit = run_->needs.visitOf(&state, line);
        const auto now = std::tuple(&state, line, visit);
        const bool isSameVisit = std::exchange(lastVisit_, now) == now;
        std::vector<VisitsByValue>& past = run_->past[line];
        forEachValue(line, [&](uint32_t component, const EvalWord& value) {
            const EvalWord before = std::exchange(lastValues_[component], value);
            if (!isSameVisit || VisitsByValue::rankOf(before) != VisitsByValue::rankOf(value))
                past[component][value].add(visit, visit);
        });
        run_->needs.note(&state, componentsAt(line), lastValues_);
    }

    // What a debugger is told of a component, and where the source has it.
    struct Part {
        const char* name;  // of its variable
        VariablePart known;
        TZC_DI_VARIABLE_LOCATION place;
        uint32_t reg, channel;  // in the place
        MachineNeeds::Sight* sight;

        bool isFound() const {
            return place.regFirst != TZC_DI_NONE && place.channelMask >> channel & 1;
        }
    };
    // At a pc. That is the same each time.
    struct Shown {
        bool hasLine = false;
        uint32_t line = 0;
        std::vector<Part> parts = {};
    };
    const Shown& shownAt(uint32_t pc) {
        const auto [known, isNew] = shown_.try_emplace(pc);
        Shown& shown = known->second;
        if (!isNew || machineNeeds_.isReturn(pc)) return shown;
        shown.hasLine = tzcDIGetSrcLineByPC(told_, pc, &shown.line);
        if (!shown.hasLine) return shown;
        const auto sources = variablesAt(info_, shown.line);
        for (const auto& [name, entry] : variablesAt(told_, shown.line)) {
            const std::vector<VariablePart> told = partsOf(told_, *entry);
            const auto source = sources.find(name);
            if (source == sources.end()) {
                // Of uniforms outside blocks, only a legacy shader tells.
                const auto isUniform = [](const VariablePart& part) {
                    return part.source.isUniform;
                };
                if (!std::ranges::all_of(told, isUniform)) error_ = name + " is not in the source";
                continue;
            }
            const std::vector<VariablePart> parts = partsOf(info_, *source->second);
            const auto places = placesOf(told_, pc, name.c_str());
            for (size_t i = 0; i < std::min(parts.size(), told.size()); ++i) {
                if (told[i].location >= places.size()) {
                    error_ = name + nameOf(parts[i]) + " has no place";
                    break;
                }
                if (parts[i].source.isRegister && parts[i].source.isUniform) continue;
                const TZC_DI_VARIABLE_LOCATION& place = places[told[i].location];
                shown.parts.push_back({tzcDIGetString(told_, entry->name), parts[i], place,
                                       told[i].index, channelOf(told[i], place),
                                       &machineNeeds_.sightOf(parts[i].component())});
            }
        }
        return shown;
    }
    void look(uint32_t pc, const McMachine& thread, const McMachine& group) {
        const Shown& shown = shownAt(pc);
        if (!shown.hasLine) return;
        const uint32_t line = shown.line;
        const std::vector<VisitsByValue>& past = run_->past[line];
        visits_ = Visits::from(0);
        for (const Part& part : shown.parts) {
            if (!error_.empty()) return;
            const std::string text =
                part.known.source.isRegister
                    ? compare(part, past[part.known.component()], pc, line, thread, group)
                    : compareMember(part, thread, group);
            if (!text.empty())
                error_ = "pc " + std::to_string(pc) + ", line " + std::to_string(line) + ": " +
                         part.name + nameOf(part.known) + text;
        }
        if (!views_) return;
        const uint32_t call = calls_[&thread].empty() ? 0 : calls_[&thread].back();
        const auto comeBehind = [&](const auto& ends, uint32_t place) {
            const auto last = ends.find({&thread, place});
            if (last == ends.end()) return;
            const auto [visit, lastCall] = last->second;
            const Visits later = visits_.commonWith(Visits::from(
                lastCall == call ? visit + 1 : run_->needs.nextCallBehind(line, visit)));
            if (!later.areNone()) visits_ = later;
        };
        comeBehind(last_, pc);
        comeBehind(lastCalls_, line);
        if (!visits_.areNone()) last_[{&thread, pc}] = {visits_.first(), call};
        if (!visits_.areNone() && machineNeeds_.isCall(pc))
            lastCalls_[{&thread, line}] = {visits_.first(), call};
        const std::vector<VisitsByValue>& needed = run_->needs.needed[line];
        for (const Part& part : shown.parts) {
            if (!part.known.source.isRegister) continue;
            const uint32_t component = part.known.component();
            see(part, past[component], needed[component]);
        }
    }
    void see(const Part& part, const VisitsByValue& past, const VisitsByValue& needed) {
        if (!isKnown(past)) return;
        std::vector<EvalWord> values;
        const auto add = [&](const VisitsByValue& all) {
            for (const auto& [value, visits] : all)
                if (!visits.commonWith(visits_).areNone()) values.push_back(value);
        };
        add(needed);
        const bool isNeeded = !values.empty();
        // If the visits that remain do not agree, nobody knows the value.
        if (values.size() > 1) values.clear();
        std::optional<uint32_t> value;
        if (!values.empty()) value = values[0].bits;
        if (!isNeeded) add(past);
        const auto fits = [&](uint32_t now) {
            return std::ranges::any_of(values, [&](const EvalWord& value) {
                return isSame(value, now, part.known.isFloat);
            });
        };
        if (isNeeded || !values.empty())
            machineNeeds_.see(*part.sight, part.isFound(), value, fits);
    }
    static bool isKnown(const VisitsByValue& past) {
        return !past.empty() && past.begin()->first.isDefined;
    }

    std::string compare(const Part& part, const VisitsByValue& past, uint32_t pc, uint32_t line,
                        const McMachine& thread, const McMachine& group) {
        if (!isKnown(past) || !part.isFound()) return "";
        const uint32_t now = wordAt(part, thread, group);
        const auto isItNow = [&](const auto& each) {
            return isSame(each.first, now, part.known.isFloat);
        };
        Visits visits;
        for (const auto& each : past)
            if (isItNow(each)) visits.add(each.second);
        visits_ = visits_.commonWith(visits);
        if (!visits_.areNone()) return "";
        if (machineNeeds_.isJump(pc) &&
            std::ranges::any_of(run_->atJumps[line][part.known.component()], isItNow))
            return "";
        const auto show = [&](uint32_t bits) { return this->show(bits, part.known.isFloat); };
        std::string text = " has " + show(now) + " in " + nameOf(part.place) + " and is";
        for (const auto& [value, those] : past) text += " " + show(value.bits);
        return visits.areNone() ? text : text + ", but not while the others are what they are";
    }

    // The first word. That of a storage block may change, but not where the block begins.
    std::string compareMember(const Part& part, const McMachine& thread, const McMachine& group) {
        const TZC_DI_SW_LOCATION& source = part.known.source;
        const TZC_DI_VARIABLE_LOCATION& place = part.place;
        auto block = blocks_.find(part.name);
        if (block == blocks_.end())
            block = blocks_.find(evalElementName(part.name, source.regLast));
        if (block == blocks_.end()) return "";
        if (place.regFirst == TZC_DI_NONE) return " has no place";
        const uint32_t start =
            thread.uniforms.at(place.regFirst)[std::countr_zero(place.channelMask)];
        if (!source.isUniform && hasStarted_) {
            const auto found = group.memory.find(start);
            const bool isThere =
                found != group.memory.end() && found->second.size() == block->second.size();
            return isThere ? "" : " is elsewhere than " + std::to_string(start);
        }
        const uint32_t now = memoryAt(group, start + place.offsetStart);
        return block->second.at(source.memStart / 4).bits == now
                   ? ""
                   : " has a member elsewhere, with " + show(now, part.known.isFloat);
    }
    static uint32_t memoryAt(const McMachine& group, uint32_t address) {
        const auto block = std::prev(group.memory.upper_bound(address));
        return block->second.at((address - block->first) / 4);
    }

    bool isSame(const EvalWord& value, uint32_t bits, bool isFloat) const {
        if (value.bits == bits) return true;
        const float a = value.asFloat(), b = std::bit_cast<float>(bits);
        if (isFloat && std::isnan(a)) return std::isnan(b);
        return isFloat &&
               std::abs(a - b) <= tolerance_.absolute + tolerance_.relative * std::abs(a);
    }
    static std::string show(uint32_t bits, bool isFloat) {
        return isFloat ? std::to_string(std::bit_cast<float>(bits))
                       : std::to_string(static_cast<int32_t>(bits));
    }

    static std::string nameOf(const VariablePart& part) {
        return " in register " + std::to_string(part.source.regFirst + part.index) + "." +
               "xyzw"[part.channel];
    }
    static std::string nameOf(const TZC_DI_VARIABLE_LOCATION& place) {
        const std::string reg = (place.isConstant ? "c" : "r") + std::to_string(place.regFirst);
        return place.isRegister ? reg : reg + "+" + std::to_string(place.offsetStart);
    }
    static uint32_t wordAt(const Part& part, const McMachine& thread, const McMachine& group) {
        const TZC_DI_VARIABLE_LOCATION& place = part.place;
        if (place.isRegister)
            return (place.isConstant ? thread.uniforms : thread.temps)
                .at(place.regFirst + part.reg)[part.channel];
        return memoryAt(group, thread.temps.at(place.regFirst)[0] + place.offsetStart +
                                   kRegisterBytes * part.reg + 4 * part.channel);
    }

    const TZC_DI_CONTEXT* info_;
    const TZC_DI_CONTEXT* told_;
    NUR_Shader* source_;
    Tolerance tolerance_;
    DebuggerViews* views_;
    std::map<uint32_t, const NUR_Symbol*> variables_;  // by register
    std::deque<SourceRun> runs_;
    SourceRun* run_ = nullptr;                                    // that of the thread at hand
    const EvalState* thread_ = nullptr;                           // of the source, at hand
    std::vector<const EvalRegister*> registers_;                  // with its variables
    const NUR_Inst* lastInst_ = nullptr;                          // that the source has run
    const NUR_Inst* otherArm_ = nullptr;                          // which it has jumped past
    const NUR_Inst* choice_ = nullptr;                            // the jump that chose its way
    std::tuple<const EvalState*, uint32_t, uint32_t> lastVisit_;  // with its line
    std::vector<EvalWord> lastValues_;
    const SourceReads sourceReads_;
    SourceWays sourceWays_;
    MachineNeeds machineNeeds_;
    std::unordered_map<uint32_t, std::vector<uint32_t>> components_;  // by line
    std::unordered_map<uint32_t, Shown> shown_;                       // by pc
    Visits visits_;  // of the line where the machine stands that have all that is shown there
    // The one that each instruction has belonged to, and the machine's call.
    std::map<std::pair<const McMachine*, uint32_t>, std::pair<uint32_t, uint32_t>> last_;
    decltype(last_) lastCalls_;  // by line, that of its last instruction that has called a function
    std::map<const McMachine*, std::vector<uint32_t>> calls_;  // that each thread is in
    uint32_t callCount_ = 0;
    EvalValues blocks_;        // as the run begins
    bool hasStarted_ = false;  // and may have stored something
    std::string error_;
};

// Adds what the blocks of the sources begin with. A legacy shader knows a block by its own name,
// and not by that of its instance.
EvalInput withMemory(EvalInput input, std::span<NUR_Shader* const> sources,
                     const EvalValues& blocks) {
    std::map<std::string, std::string> names;
    for (const NUR_Shader* source : sources) {
        if (!source) continue;
        for (const NUR_IdList* list : {&source->uniformBlocks, &source->storageBlocks})
            for (const uint32_t id : idsOf(*list)) {
                const NUR_Symbol* block = symbolAt(source, id);
                const NUR_Type* type = evalInnermostType(source, block->typeId);
                names[textAt(source, block->nameId)] = textAt(source, type->nameId);
            }
    }
    for (const auto& [name, words] : blocks) {
        const size_t end = std::min(name.find('['), name.size());
        const auto own = names.find(name.substr(0, end));
        std::vector<uint32_t>& same =
            input.memory[own == names.end() ? name : own->second + name.substr(end)];
        same.clear();
        for (const EvalWord& word : words) same.push_back(word.bits);
    }
    return input;
}

}  // namespace

std::vector<TZC_DI_VARIABLE_LOCATION> placesOf(const TZC_DI_CONTEXT* info, uint32_t pc,
                                               const char* name) {
    uint32_t count = 0;
    (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, nullptr, &count);
    std::vector<TZC_DI_VARIABLE_LOCATION> places(count, {.regFirst = TZC_DI_NONE});
    (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, places.data(), &count);
    return places;
}

std::string debuggerErrs(NUR_Shader* source, const CompileSetup& setup, DebuggerViews* views) {
    const CompiledStage stage(source, setup);
    if (!stage.complaint.empty()) return stage.complaint;
    Session session(source, source->debugInfo, {stage.sep.machineCode, stage.sep.instCount},
                    setup.tolerance, views);
    EvalInput input = setup.input;
    for (uint32_t i = 0; i < setup.runs; ++i, ++input.seed) {
        const std::string error = session.compare(
            input, [&](const EvalResult& expected) { return stage.run(input, expected.memory); });
        if (!error.empty()) return error + "\n" + disassemble(stage.sep, setup.chip.caps);
    }
    return "";
}

std::string debuggerErrs(const LinkedProgram& program, uint32_t stage, DebuggerViews* views) {
    NUR_Shader* source = program.source(stage);
    const TZC_SHADER_EXECUTABLE_PROFILE& sep = program.pep.stages[stage];
    const std::string error =
        Session(source, source->debugInfo, {sep.machineCode, sep.instCount}, kChipTolerance, views)
            .compareStage(stage, [&] { return program.difference(); });
    return error.empty() ? "" : error + "\n" + program.listing();
}

std::string debuggerErrs(const StageShaders& sources, const LegacyProgram& linked, uint32_t stage,
                         EvalInput input, uint32_t runs, DebuggerViews* views) {
    const LegacyDriver loaded(linked, input);
    const auto code = loaded.hardware.codeOf(Hardware::Stage(stage));
    Session session(sources[stage], ztSHADER_GetDebugInfo(linked.pointers()[stage]), code.insts,
                    kChipTolerance, views);
    for (uint32_t i = 0; i < runs; ++i, ++input.seed) {
        const std::string error = session.compareStage(stage, [&]() -> std::string {
            Draw draw = drawFor(sources, input.seed);
            const ExpectedDraw expected = expectedDraw(sources, input, draw);
            LegacyDriver driver(linked, withMemory(input, sources, expected.memoryAtStart));
            for (uint32_t vertex = 0; vertex < draw.vertices.size(); ++vertex)
                driver.placeAttributes(
                    draw.vertices[vertex],
                    vertexInput(sources[Hardware::kVertex], input, draw, vertex));
            driver.hardware.draw(draw);
            return "";
        });
        if (!error.empty()) return error + "\n" + linked.listing();
    }
    return "";
}

std::string debuggerErrs(NUR_Shader* source, const LegacyProgram& linked, EvalInput input,
                         uint32_t runs, DebuggerViews* views) {
    const LegacyDriver loaded(linked, input);
    const auto code = loaded.hardware.codeOf(loaded.hardware.computePipe());
    Session session(source, ztSHADER_GetDebugInfo(linked.pointers()[0]), code.insts, kChipTolerance,
                    views);
    for (uint32_t i = 0; i < runs; ++i, ++input.seed) {
        const std::string error = session.compare(input, [&](const EvalResult& expected) {
            LegacyDriver driver(linked, withMemory(input, {&source, 1}, expected.memoryAtStart));
            driver.hardware.runGroup({0, 0, 0});
            EvalResult result;
            result.memory = driver.memory();
            return result;
        });
        if (!error.empty()) return error + "\n" + linked.listing();
    }
    return "";
}
