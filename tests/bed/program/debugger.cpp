/*
 * Checks what a debugger would show: it runs the source of a shader in the evaluator, then its
 * machine code, and asks at each pc whether the places named by the debug information hold values
 * that the source had on that line. Session records the source through currentWatch.source and
 * compares through currentWatch.machine. The source has to run first, since look reads what
 * remember has stored. The first error stops further looking and is returned as text, while an
 * empty string means agreement. The functions at the end prepare this for compiled stages, linked
 * programs and legacy programs.
 */
#include "bed/program/debugger.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <deque>
#include <map>
#include <set>
#include <unordered_map>

#include "bed/machine/machine.h"
#include "bed/program/resources.h"
#include "bed/program/variable_parts.h"
#include "bed/program/visits.h"
#include "bed/seeds.h"
#include "bed/watch.h"
#include "codegen/mcode/fields.h"
#include "hep.h"
#include "nur/code/questions.h"
#include "profile/debuginfo/debuginfo.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// upper_bound finds the first block that starts behind the address, so the one before it is where
// the address belongs. With blocks at 256 and 512, address 264 lies in the first, at word 2. Some
// block has to start at or below the address, or there is nothing to step back to.
uint32_t memoryAt(const McMachine& group, uint32_t address) {
    const auto& [start, words] = *std::prev(group.memory.upper_bound(address));
    return words.at((address - start) / 4);
}

// `told` is what a debugger has of the machine code: the source's own, or what the same text has
// given through another door.
class Session {
  public:
    Session(NUR_Shader* source, const TZC_DI_CONTEXT* told, std::span<const TZC_MC_INST> code,
            const Tolerance& tolerance, DebuggerViews* views)
        : info_(source->debugInfo),
          told_(told),
          source_(source),
          first_(firstInst(source->mainFunction)),
          tolerance_(tolerance),
          views_(views),
          registers_(NUR_Shader_GetVirRegCount(source)),
          lines_(linesOf(code, told)),
          start_(std::ranges::find_if(lines_, [this](uint32_t line) { return line != lines_[0]; }) -
                 lines_.begin()) {
        for (const NUR_IdList* list : {&source->globals, &source->attributes, &source->outputs})
            for (const uint32_t id : idsOf(*list)) watch(symbolAt(source, id));
        for (NUR_Function* function : functionsOf(source))
            for (const uint32_t id : idsOf(function->parameters))
                watch(NUR_Function_GetSymFromId(function, id));
        findInputs();
        findRounds();
    }
    // The hooks refer to this object and to locals of the method that set them, so they must go
    // even if an exception has left that method early.
    ~Session() { currentWatch = {}; }

    // `draw` runs the sources of all stages, and then their code. The threads of a stage start in
    // the same order both times, so each is compared with its own source.
    template <class DrawAll>
    std::string compareStage(uint32_t stage, const DrawAll& draw) {
        runs_.clear();
        std::map<const EvalState*, SourceRun*> sources;
        bool isBehind = false;
        currentWatch.source = [&](const NUR_Inst* inst, EvalState& state) {
            // The hook is called for the other stages as well. Leaving before isBehind is flipped
            // keeps its before and after in step with this source.
            if (functionOf(inst)->shader != source_) return;
            // The first instruction of main, before it runs, opens the record of a new thread. The
            // assignment replaces an entry left by an older thread at the same address.
            if (inst == first_ && !isBehind) sources[&state] = &runs_.emplace_back();
            run_ = sources.at(&state);
            follow(inst, state, isBehind);
            isBehind = !isBehind;
        };
        uint32_t lastRun = 0;
        size_t started = 0;
        std::map<const McMachine*, size_t> threads;
        currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
            if (!error_.empty() || currentWatch.stage != stage) return;
            // In a new run a machine may lie where an old one was, so the addresses are forgotten,
            // while the count goes on: if the first run had threads 0 to 2, the next one starts
            // with 3.
            if (std::exchange(lastRun, currentWatch.runs) != currentWatch.runs) threads.clear();
            const auto [at, isNew] = threads.try_emplace(&thread, started);
            started += isNew;
            if (at->second >= runs_.size()) {
                error_ = "the code runs more often than the source";
                return;
            }
            run_ = &runs_[at->second];
            look(pc, thread, group);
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
        // All threads share one record here, so a machine thread may match what any thread of the
        // source had on the line.
        run_ = &runs_.emplace_back();
        hasStarted_ = false;
        bool isBehind = false;
        currentWatch.source = [&](const NUR_Inst* inst, EvalState& state) {
            follow(inst, state, isBehind);
            isBehind = !isBehind;
        };
        const EvalResult expected = expectedResult(source_, input);
        currentWatch = {};
        // compareMember looks up blocks here. compareStage leaves this empty, and so members of
        // blocks are passed over there.
        blocks_ = expected.memoryAtStart;
        if (!expected.error.empty()) return "the source does not run: " + expected.error;
        // hasStarted_ is set after the first look of a run, so that look alone compares the
        // contents of storage blocks; later ones check only where the blocks are.
        currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
            if (error_.empty()) look(pc, thread, group);
            hasStarted_ = true;
        };
        const EvalResult result = run(expected);
        currentWatch = {};
        return error_.empty() ? difference(expected, result, tolerance_) : error_;
    }

  private:
    // Where a thread of the source is.
    struct Place {
        uint32_t line = 0, visit = 0;
        const NUR_Inst* inst = nullptr;
        const NUR_Inst* choice = nullptr;  // the conditional jump that has led here
    };
    // What a thread, or all of a work group, has in the source.
    struct SourceRun {
        // The inner vector is indexed by component, that is NUR_CHANNEL_COUNT times the register
        // plus the channel; with four channels, z of register 5 is 22.
        std::unordered_map<uint32_t, std::vector<VisitsByValue>> past;  // by line and component
        std::unordered_map<uint32_t, uint32_t> visitCounts;             // by line
        std::map<const EvalState*, Place> places;
    };

    // The front end has said which registers these variables get.
    void watch(const NUR_Symbol* variable) {
        if (variable->kind != NUR_SYM_VARIABLE) return;
        for (uint32_t reg = variable->firstVirReg; reg < variable->endVirReg; ++reg)
            variables_[reg] = variable;
    }
    void findInputs() {
        // First each channel of each attribute is listed as unread, then the walk over the
        // operands marks the ones that are read.
        for (const uint32_t id : idsOf(source_->attributes)) {
            const NUR_Symbol* input = symbolAt(source_, id);
            for (uint32_t i = NUR_CHANNEL_COUNT * input->firstVirReg;
                 i < NUR_CHANNEL_COUNT * input->endVirReg; ++i)
                inputs_[i] = false;
        }
        // The channels are marked in each register of the symbol, whichever of them the operand
        // means, so an access to one element of an array counts for the whole array.
        const auto read = [&](const NUR_Symbol* symbol, uint32_t channels) {
            if (symbol->kind != NUR_SYM_VARIABLE) return;
            for (uint32_t reg = symbol->firstVirReg; reg < symbol->endVirReg; ++reg)
                for (const uint32_t channel : Channels(channels))
                    if (const auto input = inputs_.find(NUR_CHANNEL_COUNT * reg + channel);
                        input != inputs_.end())
                        input->second = true;
        };
        for (NUR_Inst* inst : AllInsts(source_))
            forEachOperand(inst, [&](const NUR_Operand* operand) {
                if (!namesSymbol(operand->kind)) return;
                // The register that holds an index is read even if the operand itself is written,
                // hence this does not depend on the test for a destination.
                if (isIndexedByRegister(operand))
                    read(symbolAt(source_, indexSymbolId(operand)), NUR_ENABLE_X);
                if (!operand->isDest)
                    read(operand->symbol,
                         NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle));
            });
    }
    // A jump to a label that the walk has already passed goes backwards, so the label begins a
    // round of a loop. One walk is enough, as at each jump the set holds just the labels met
    // before it.
    void findRounds() {
        std::set<const NUR_Inst*> labels;
        for (const NUR_Inst* inst : AllInsts(source_)) {
            if (inst->opcode == NUR_OP_LABEL) labels.insert(inst);
            const NUR_Label* target = jumpTarget(inst);
            if (target && labels.contains(target->definition)) rounds_.insert(target->definition);
        }
    }

    // Before and after the instruction runs.
    void follow(const NUR_Inst* inst, EvalState& state, bool isBehind) {
        // A new thread may lie where one has been.
        if (&state != thread_ || inst == first_) useThread(state);
        if (isBehind) return remember(inst);
        const NUR_Inst* last = std::exchange(place_->inst, inst);
        // Back from a call, its line goes on, be it only to jump elsewhere.
        if (last && last->opcode == NUR_OP_RET && inst->prev) remember(inst->prev);
        if (last && isJump(last)) passArm(last, inst);
        // This needs the choice that led here, so it comes before the next step, which clears it
        // at a return.
        if (inst->opcode == NUR_OP_RET && place_->choice) passCodeBeside(inst, place_->choice);
        // Labels and plain jumps keep the choice, and other instructions clear it: after a
        // conditional jump, a label and a plain jump, a return still knows the condition.
        if (isConditionalJump(inst) || (inst->opcode != NUR_OP_LABEL && !isJump(inst)))
            place_->choice = isConditionalJump(inst) ? inst : nullptr;
        // A loop that lies on one line would otherwise be a single visit. With the line forgotten,
        // each round gets a visit of its own.
        if (rounds_.contains(inst)) place_->line = 0;
        remember(inst);
    }
    // The machine may run an assignment either way, and then choose whether it counts. So if the
    // source jumps past it, its line has what the variables have meanwhile.
    void passArm(const NUR_Inst* jump, const NUR_Inst* end) {
        const auto isBorder = [](const NUR_Inst* inst) {
            return inst->opcode == NUR_OP_LABEL || isJump(inst);
        };
        // The jump itself is a border, so this steps to the first real instruction behind it. If
        // the jump was not taken, it stops at end, and nothing is left to record.
        const NUR_Inst* arm = jump;
        while (arm && arm != end && isBorder(arm)) arm = arm->next;
        // Walks over one straight run and the labels and jumps behind it, and the run counts only
        // if this ends exactly where the thread went on. In JMPC L1, MOV a, JMP L2, L1, MOV b, L2
        // the jump to L1 records the line of MOV a, and the jump to L2 that of MOV b.
        const NUR_Inst* at = arm;
        while (at && !isBorder(at)) at = at->next;
        while (at && at != end && isBorder(at)) at = at->next;
        if (at == end)
            for (; arm != end && !isBorder(arm); arm = arm->next) remember(arm);
    }
    // The same of x = y in if (c) return; x = y; return;
    void passCodeBeside(const NUR_Inst* end, const NUR_Inst* choice) {
        const auto codeAt = [](const NUR_Inst* at) {
            if (at && at->opcode == NUR_OP_JMP) at = jumpTarget(at)->definition;
            while (at && at->opcode == NUR_OP_LABEL) at = at->next;
            return at;
        };
        // The way straight on is tried first; if it leads to the return itself, the code beside it
        // is on the other side. With JMPC L, RET, L, MOV x, RET the first return is end, and so
        // the line of MOV x behind L is recorded.
        const NUR_Inst* arm = codeAt(choice->next);
        if (arm == end) arm = codeAt(jumpTarget(choice)->definition);
        for (; arm && arm->opcode != NUR_OP_LABEL && !isJump(arm) && arm->opcode != NUR_OP_RET;
             arm = arm->next)
            remember(arm);
    }
    // What the variables have meanwhile. A label may have the line of another statement.
    void remember(const NUR_Inst* inst) {
        if (inst->opcode == NUR_OP_LABEL) return;
        const uint32_t line = inst->sourceLine;
        if (std::exchange(place_->line, line) != line) place_->visit = run_->visitCounts[line]++;
        std::vector<VisitsByValue>& past = pastOf(line);
        for (const uint32_t component : componentsAt(line)) {
            const EvalRegister& reg = *registers_[component / NUR_CHANNEL_COUNT];
            past[component][reg[component % NUR_CHANNEL_COUNT]].add(place_->visit, place_->visit);
        }
    }
    std::vector<VisitsByValue>& pastOf(uint32_t line) {
        std::vector<VisitsByValue>& past = run_->past[line];
        // Sized for each component of the shader, so that remember and look can index it
        // unchecked, even on a line that the source has not reached.
        past.resize(NUR_CHANNEL_COUNT * registers_.size());
        return past;
    }

    // Its registers stay where they are.
    void useThread(EvalState& state) {
        thread_ = &state;
        place_ = &run_->places[&state];
        for (const auto& [reg, variable] : variables_)
            registers_[reg] = &state.registerOf(variable, reg - variable->firstVirReg);
    }
    // Those of the variables that can be seen at the line.
    const std::vector<uint32_t>& componentsAt(uint32_t line) {
        const auto [known, isNew] = components_.try_emplace(line);
        if (!isNew) return known->second;
        // Registers outside variables_ are left out, since useThread sets no pointer for them and
        // remember would follow a null one.
        for (const auto& [name, entry] : variablesAt(info_, line))
            for (const VariablePart& part : partsOf(info_, *entry))
                if (part.source.isRegister &&
                    variables_.contains(part.component() / NUR_CHANNEL_COUNT))
                    known->second.push_back(part.component());
        return known->second;
    }

    // What a debugger is told of a component, and where the source has it.
    struct Part {
        const char* name;  // of its variable
        VariablePart known;
        TZC_DI_VARIABLE_LOCATION place;
        uint32_t reg, channel;   // in the place
        bool isCounted = false;  // in the views

        // A place with a register may still lack this channel: mask 0011 holds x and y but not z.
        bool isFound() const {
            return place.regFirst != TZC_DI_NONE && place.channelMask >> channel & 1;
        }
    };
    // At a pc, where it is the same each time.
    std::vector<Part>& partsAt(uint32_t pc) {
        // The list is kept and returned by reference, so that isCounted lasts and a part is
        // counted once for each pc.
        const auto [at, isNew] = parts_.try_emplace(pc);
        std::vector<Part>& shown = at->second;
        if (!isNew) return shown;
        const uint32_t line = lines_[pc];
        const auto sources = variablesAt(info_, line), known = variablesAt(told_, line);
        for (const auto& [name, entry] : sources)
            if (!known.contains(name)) error_ = name + " is only in the source";
        for (const auto& [name, entry] : known) {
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
            if (parts.size() != told.size()) {
                error_ = name + " has other parts in the source";
                break;
            }
            for (size_t i = 0; i < parts.size(); ++i) {
                // A told part names its place by an index into the places at this pc, so an index
                // past the end means that there is none.
                if (told[i].location >= places.size()) {
                    error_ = name + nameOf(parts[i]) + " has no place";
                    break;
                }
                if (parts[i].source.isRegister && parts[i].source.isUniform) continue;
                const TZC_DI_VARIABLE_LOCATION& place = places[told[i].location];
                shown.push_back({tzcDIGetString(told_, entry->name), parts[i], place, told[i].index,
                                 channelOf(told[i], place)});
            }
        }
        return shown;
    }
    void look(uint32_t pc, const McMachine& thread, const McMachine& group) {
        const uint32_t line = lines_[pc];
        if (!line) return;
        const std::vector<VisitsByValue>& past = pastOf(line);
        // Each part narrows this further, so it has to begin anew with each look.
        visits_ = Visits::all();
        for (Part& part : partsAt(pc)) {
            if (!error_.empty()) return;
            const std::string text =
                part.known.source.isRegister
                    ? compare(part, past[part.known.component()], pc, thread, group)
                    : compareMember(part, thread, group);
            if (!text.empty())
                error_ = "pc " + std::to_string(pc) + ", line " + std::to_string(line) + ": " +
                         part.name + nameOf(part.known) + text;
        }
    }

    // The machine gets no input that nobody reads. By chance a program reads one for nothing, as in
    // x < x ? input : 0.
    bool mayLack(uint32_t component) const {
        const auto input = inputs_.find(component);
        return input != inputs_.end() && (!input->second || !areSeedsUsual());
    }
    // Parts without a place are forgiven before start_ and for inputs that may be lacking. The
    // increment comes last in the condition, so just the first real miss gets its text.
    void count(const Part& part, uint32_t pc) {
        if (part.isFound()) {
            ++views_->found;
        } else if (pc >= start_ && !mayLack(part.known.component()) && !views_->missed++) {
            views_->firstMissed = "pc " + std::to_string(pc) + ", line " +
                                  std::to_string(lines_[pc]) + ": " + part.name +
                                  nameOf(part.known);
        }
    }

    std::string compare(Part& part, const VisitsByValue& past, uint32_t pc, const McMachine& thread,
                        const McMachine& group) {
        // A function may find there what its last call has left.
        if (!past.areDefined()) return "";
        // Counted before the return below, or parts without a place would not show up as missed.
        if (views_ && !std::exchange(part.isCounted, true)) count(part, pc);
        if (!part.isFound()) return "";
        const uint32_t now = wordAt(part.place, part.reg, part.channel, thread, group);
        Visits visits;
        for (const auto& [value, those] : past)
            if (isSame(value, now, part.known.isFloat)) visits.add(those);
        // The variables must fit one common visit. If x was 1 and then 2 while y was 5 and then 6,
        // a machine with x 1 and y 6 is refused, though each value did occur: x leaves visit 0 and
        // y leaves visit 1.
        visits_ = visits_.commonWith(visits);
        if (!visits_.areNone()) return "";
        const auto show = [&](uint32_t bits) { return this->show(bits, part.known.isFloat); };
        std::string text = " has " + show(now) + " in " + nameOf(part.place) + " and is";
        for (const auto& [value, those] : past) text += " " + show(value.bits);
        return visits.areNone() ? text : text + ", but not while the others are what they are";
    }

    // The first word. That of a storage block may change, but not where the block begins.
    std::string compareMember(const Part& part, const McMachine& thread, const McMachine& group) {
        const TZC_DI_SW_LOCATION& source = part.known.source;
        const TZC_DI_VARIABLE_LOCATION& place = part.place;
        // A block may be an array, whose elements are stored under names of their own;
        // source.regLast then tells the element.
        auto block = blocks_.find(part.name);
        if (block == blocks_.end())
            block = blocks_.find(evalElementName(part.name, source.regLast));
        if (block == blocks_.end()) return "";
        if (place.regFirst == TZC_DI_NONE) return " has no place";
        // A uniform register holds the address of the block, in the lowest channel of the mask:
        // 0100 means z.
        const uint32_t start =
            thread.uniforms.at(place.regFirst)[std::countr_zero(place.channelMask)];
        // Once the code may have stored something, the contents prove nothing, so a block of the
        // right size that starts at this address is enough.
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

    bool isSame(const EvalWord& value, uint32_t bits, bool isFloat) const {
        // Equal bits settle it first, also for equal infinities, whose difference would be NaN and
        // fail the tolerance.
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

    const TZC_DI_CONTEXT* info_;
    const TZC_DI_CONTEXT* told_;
    NUR_Shader* source_;
    const NUR_Inst* first_;  // that it runs
    Tolerance tolerance_;
    DebuggerViews* views_;
    std::map<uint32_t, const NUR_Symbol*> variables_;  // by register
    std::map<uint32_t, bool> inputs_;                  // by component, whether the source reads it
    std::set<const NUR_Inst*> rounds_;                 // the labels where one begins
    // A deque, as run_ and the map in compareStage point to its elements while more are added at
    // the end, which leaves those in place.
    std::deque<SourceRun> runs_;
    SourceRun* run_ = nullptr;                    // that of the thread at hand
    const EvalState* thread_ = nullptr;           // of the source, at hand
    Place* place_ = nullptr;                      // where it is
    std::vector<const EvalRegister*> registers_;  // with its variables
    const std::vector<uint32_t> lines_;           // by pc
    // Before this pc the machine finds its memory and converts inputs, on the line of main.
    const uint32_t start_;
    std::unordered_map<uint32_t, std::vector<uint32_t>> components_;  // by line
    std::unordered_map<uint32_t, std::vector<Part>> parts_;           // by pc
    Visits visits_;      // of the line where the machine stands that have all that is shown there
    EvalValues blocks_;  // as the run begins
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
        // For lights[2] this is the position of the bracket, so the name before it is replaced and
        // [2] is put back behind. Without a bracket find gives npos, and min turns that into the
        // whole length.
        const size_t end = std::min(name.find('['), name.size());
        const auto own = names.find(name.substr(0, end));
        std::vector<uint32_t>& same =
            input.memory[own == names.end() ? name : own->second + name.substr(end)];
        // What the source began with replaces memory that the input already had under this name.
        same.clear();
        for (const EvalWord& word : words) same.push_back(word.bits);
    }
    return input;
}

}  // namespace

std::vector<TZC_DI_VARIABLE_LOCATION> placesOf(const TZC_DI_CONTEXT* info, uint32_t pc,
                                               const char* name) {
    // Asked twice, first for the number of places and then for the places themselves. They start
    // with TZC_DI_NONE, so an entry that is not filled in counts as no place.
    uint32_t count = 0;
    (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, nullptr, &count);
    std::vector<TZC_DI_VARIABLE_LOCATION> places(count, {.regFirst = TZC_DI_NONE});
    (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, places.data(), &count);
    return places;
}

uint32_t wordAt(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t channel,
                const McMachine& thread, const McMachine& group) {
    constexpr uint32_t kRegisterBytes = 16;
    if (place.isRegister)
        return (place.isConstant ? thread.uniforms : thread.temps)
            .at(place.regFirst + reg)[channel];
    // With a base of 4096, an offset of 32, register 1 and channel 2 this is 4096 + 32 + 16 + 8 =
    // 4152.
    return memoryAt(group, thread.temps.at(place.regFirst)[0] + place.offsetStart +
                               kRegisterBytes * reg + 4 * channel);
}

std::vector<uint32_t> linesOf(std::span<const TZC_MC_INST> code, const TZC_DI_CONTEXT* info) {
    // Lines start at 0, and returns stay so, which makes look pass over them.
    std::vector<uint32_t> lines(code.size());
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), false, 0);
    for (uint32_t pc = 0; pc < code.size(); ++pc) {
        TZC_MC_DECODED_INST inst;
        const bool isReturn =
            tzcMC_DecodeInst(&codec, &code[pc], &inst) && inst.opcode == MC_OP_RET;
        if (!isReturn) (void)tzcDIGetSrcLineByPC(info, pc, &lines[pc]);
    }
    tzcMC_EndCodec(&codec);
    return lines;
}

std::string debuggerErrs(NUR_Shader* source, const CompileSetup& setup, DebuggerViews* views) {
    const CompiledStage stage(source, setup);
    if (!stage.complaint.empty()) return stage.complaint;
    // One session serves all runs, so lines, components and parts are worked out once, and a part
    // is counted once for each pc over all the runs.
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
    // This driver only lends its code to the constructor of Session; each run below builds a
    // driver of its own.
    const LegacyDriver loaded(linked, input);
    const auto code = loaded.hardware.codeOf(Hardware::Stage(stage));
    Session session(sources[stage], ztSHADER_GetDebugInfo(linked.pointers()[stage]), code.insts,
                    kChipTolerance, views);
    for (uint32_t i = 0; i < runs; ++i, ++input.seed) {
        const std::string error = session.compareStage(stage, [&]() -> std::string {
            Draw draw = drawFor(sources, input.seed);
            // The sources run here, which fills the record, and the chip draws afterwards. What it
            // has drawn is not compared, hence the empty text at the end.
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
            // One work group runs, and its memory is handed back, so that compare also checks the
            // final memory when the places agree.
            driver.hardware.runGroup({0, 0, 0});
            EvalResult result;
            result.memory = driver.memory();
            return result;
        });
        if (!error.empty()) return error + "\n" + linked.listing();
    }
    return "";
}
