// Which values a debugger ought to find. A component of a variable counts at a machine instruction
//
// - when the source, from the instruction's line on, still reads the value that it has as the line
//   begins, before it gives the variable another one (what the line itself assigns counts from the
//   next line on, as most of its instructions only prepare it), and
// - when the machine has that value to work with: one channel of a register, or one word of the
//   thread's scratch memory, holds it each time that the machine stops there, and is read before it
//   is written again.
//
// So a value does not count that is folded to a constant, computed anew where it is needed, or read
// for nothing that matters in the end. Several inputs tell it from others that happen to be the
// same number; one that is the same for all inputs does not count either, found or not. Nor does
// one that is only ever 0 or -1, as the high word of a small number is: other numbers' signs are
// the same.
//
// Nor does a value count that a place has by luck alone. On a way that no input took, it may get
// something else, or the variable. Where the ways meet again, no record can name the place. So a
// missed value does not count if an instruction that never ran writes the place, and may come
// before this one, while the source comes from that line to this one without an assignment to the
// variable; or if assignments that never ran may come before this line, and the machine writes the
// place on none of their lines. If both write, the place may well be the variable's on each way,
// and the value counts. Nor does it if the place had something else at a jump that always went the
// same way, and its other way leads here without a change of either.
//
// A line runs several times, in a loop or as a part of a function, and an instruction may belong to
// one of these visits alone. Which one, the shown values tell together, and that it comes later
// than the instruction's last one; in a later call, if the machine has called the function anew.
// Then only the values of the same visit count. What an unrolled loop has prepared for its next
// round does not. If several visits remain, the value counts only where they agree on it.
#pragma once

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "bed/machine/machine.h"
#include "bed/nur/eval/state.h"
#include "tzc/debuginfo.h"

// Some of the times that a line runs, which are numbered in their order.
class Visits {
  public:
    static Visits from(uint32_t first) {
        Visits visits;
        visits.add(first, UINT32_MAX);
        return visits;
    }
    void add(uint32_t first, uint32_t last);
    void add(const Visits& others) {
        others.forEachRange([this](const Range& range) { add(range.first, range.last); });
    }
    Visits commonWith(const Visits& others) const;
    bool areNone() const { return range_.first > range_.last; }
    uint32_t first() const;

  private:
    struct Range {
        uint32_t first, last;
    };
    template <class Visit>
    void forEachRange(const Visit& visit) const {
        for (const Range& range : earlier_) visit(range);
        if (!areNone()) visit(range_);
    }

    // Mostly there is one, which needs no memory of its own.
    Range range_ = {1, 0};
    std::vector<Range> earlier_;
};

// When a component has each value. These are few, and lie side by side in their order.
class VisitsByValue {
  public:
    Visits& operator[](const EvalWord& value);
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }
    bool empty() const { return values_.empty(); }

    // What nobody has written comes first.
    static uint64_t rankOf(const EvalWord& value) {
        return uint64_t{value.isDefined} << 33 | uint64_t{value.isFloat} << 32 | value.bits;
    }

  private:
    std::vector<std::pair<EvalWord, Visits>> values_;
};

// Four to each register of the source.
uint32_t componentCountOf(const NUR_Shader* shader);

// By line, then by component.
class VisitsByLine {
  public:
    explicit VisitsByLine(uint32_t componentCount) : componentCount_(componentCount) {}

    std::vector<VisitsByValue>& operator[](uint32_t line) {
        std::vector<VisitsByValue>& components = lines_[line];
        components.resize(componentCount_);
        return components;
    }

  private:
    uint32_t componentCount_;
    std::unordered_map<uint32_t, std::vector<VisitsByValue>> lines_;
};

// What the source reads for something that matters in the end: a result, a jump, or a call. All
// else is for code that nobody needs.
class SourceReads {
  public:
    explicit SourceReads(NUR_Shader* shader);

    // The channels of its result for which the instruction reads; all, if it does more than give
    // one.
    uint32_t lanesOf(const NUR_Inst* inst) const;
    // Calls visit(component) for those of variables that it reads so.
    template <class Visit>
    void forEachRead(NUR_Inst* inst, const Visit& visit) const;
    // Calls visit(parameter) for those whose last value the caller reads. One that is given by
    // value comes back in a copy, which nobody reads.
    template <class Visit>
    void forEachResult(const NUR_Inst* call, const Visit& visit) const;

  private:
    // A variable or register, and its component.
    using Part = std::pair<const NUR_Symbol*, uint32_t>;

    template <class Visit>
    void forEachPart(const NUR_Operand* operand, uint32_t lanes, const Visit& visit) const;
    // What the instruction reads for something that matters, if it copies a whole structure or
    // array: a member matters where its copy does.
    std::optional<std::set<Part>> partsCopied(const NUR_Inst* inst) const;

    NUR_Shader* shader_;
    std::set<Part> parts_;              // that matter, be it elsewhere
    std::set<const NUR_Symbol*> read_;  // by any instruction but one that passes arguments
};

// The values that the source still reads.
class SourceNeeds {
  public:
    SourceNeeds(NUR_Shader* shader, const SourceReads& reads);

    // A visit ends where the thread comes to another line, be it that of a function that is called
    // there, and with each round of a loop.
    uint32_t visitOf(const EvalState* thread, uint32_t line);
    // The same of a line that it jumps past.
    uint32_t visitBeside(const EvalState* thread, uint32_t line) {
        const Place& now = at(thread).now;
        return now.line == line ? now.visit : newVisit(line, now.call);
    }
    // The line's first visit in a later call than this one.
    uint32_t nextCallBehind(uint32_t line, uint32_t visit) const;
    // What components have at the line that is visited, of all values. Only the first time counts.
    void note(const EvalState* thread, std::span<const uint32_t> components,
              std::span<const EvalWord> values);
    // Before and after it runs.
    void enter(const NUR_Inst* inst, const EvalState* thread);
    void leave(const NUR_Inst* inst, const EvalState* thread);
    // What outputs have at the end is read, as it is where a vertex is emitted. Those of a fragment
    // that is discarded are not.
    void finish();

    VisitsByLine needed;

  private:
    struct Place {
        uint32_t line = 0, visit = 0, call = 0;
    };
    // A value that a component has had since it was written.
    struct Noted {
        uint32_t line;
        EvalWord value;
        Visits visits;
    };
    struct Thread {
        explicit Thread(uint32_t componentCount) : components(componentCount) {}

        Place now;
        bool isNoted = true;  // what the components have there
        // Those of the functions that it is in, and the calls that they stand in.
        std::vector<std::pair<const NUR_Inst*, uint32_t>> callers;
        bool isDiscarded = false;
        std::vector<std::vector<Noted>> components;
    };

    Thread& at(const EvalState* thread) {
        return threads_.try_emplace(thread, componentCountOf(shader_)).first->second;
    }
    uint32_t newVisit(uint32_t line, uint32_t call) {
        visits_[line].push_back(call);
        return static_cast<uint32_t>(visits_[line].size()) - 1;
    }
    void read(Thread& thread, uint32_t component);
    void readOutputs(Thread& thread);

    NUR_Shader* shader_;
    const SourceReads& reads_;
    std::set<const NUR_Inst*> rounds_;  // the labels where one begins
    std::map<const EvalState*, Thread> threads_;
    std::map<uint32_t, std::vector<uint32_t>> visits_;  // by line, their calls
    uint32_t callCount_ = 0;
};

// What can run one after another, of the source or of the machine's code.
struct Ways {
    static constexpr uint32_t kNone = UINT32_MAX;
    struct Step {
        uint32_t line = 0;
        std::vector<uint32_t> written = {};  // places or components
        std::vector<uint32_t> passed = {};   // to a function, whose own they are
        uint32_t target = kNone;             // of a jump or a call
        bool goesOn = true;                  // to the next one, if only behind the call
        bool isCall = false, isReturn = false, hasRun = false;

        bool writes(uint32_t place) const {
            return std::ranges::find(written, place) != written.end();
        }
        bool replaces(uint32_t place) const {
            return writes(place) || std::ranges::find(passed, place) != passed.end();
        }
    };

    // The lines where steps that never ran write the place, if one of the ends may come behind
    // such a step before anything else writes it.
    std::set<uint32_t> othersThatWrite(uint32_t place, const std::vector<uint32_t>& ends);
    // The same of the step itself, as if it were one of those behind.
    bool leadsTo(uint32_t step, uint32_t place, const std::vector<uint32_t>& ends) {
        return std::ranges::find(ends, step) != ends.end() ||
               (!steps[step].replaces(place) && reaches(step, place, ends));
    }
    // Whether one may come behind the line's beginning before anything writes the place.
    bool leavesAlone(uint32_t place, uint32_t line, const std::vector<uint32_t>& ends);

    std::vector<Step> steps;

  private:
    bool reaches(uint32_t from, uint32_t place, const std::vector<uint32_t>& ends);

    // By step and place, what may come behind it before anything else writes the place.
    std::map<std::pair<uint32_t, uint32_t>, std::vector<bool>> behind_;
};

// What assigns to a component of the source.
class SourceWays {
  public:
    explicit SourceWays(NUR_Shader* shader);

    void noteRun(const NUR_Inst* inst) { ways_.steps[numbers_.at(inst)].hasRun = true; }

    Ways& ways() { return ways_; }
    std::vector<uint32_t> stepsOf(uint32_t line) const;

  private:
    std::unordered_map<const NUR_Inst*, uint32_t> numbers_;  // of its step
    Ways ways_;
};

// The values that the machine still reads.
class MachineNeeds {
  public:
    // `told` is what a debugger has of the code.
    MachineNeeds(std::span<const TZC_MC_INST> code, const TZC_DI_CONTEXT* told);

    // What places have of a component at a pc.
    struct Sight {
        std::vector<uint32_t> places;  // that have held it at each visit
        std::vector<uint32_t> read;    // of these, later
        std::vector<uint32_t> left;    // the registers among them that still have it at the end
        uint32_t visits = 0, last = 0;
        bool isKnown = false;
        bool varies = false;
        bool isOnlySign = true;
        bool isFound = false;
    };
    // At the pc where the machine stands.
    Sight& sightOf(uint32_t component) { return sights_[pc_][component]; }

    // Before the instruction at the pc runs: first this, then see() for each component that the
    // source needs, then pass().
    void stop(uint32_t pc, const McMachine& thread, const McMachine& group);
    // The source needs the value, if any, and `fits` holds for those that the component may have. A
    // place that has another value while the source needs none cannot be shown either: the code is
    // the same each time.
    template <class Fits>
    void see(Sight& sight, bool isFound, std::optional<uint32_t> needed, const Fits& fits) {
        if (!std::exchange(sight.isKnown, true)) {
            for (uint32_t place = 0; place < words_.size(); ++place)
                if (fits(words_[place])) sight.places.push_back(place);
        } else {
            std::erase_if(sight.places, [&](uint32_t place) { return !fits(words_[place]); });
        }
        if (!needed) return;
        sight.varies |= sight.visits++ && sight.last != *needed;
        sight.isOnlySign &= *needed + 1 < 2;  // 0 or -1
        sight.last = *needed;
        sight.isFound = isFound;
        for (const uint32_t place : sight.places) (*waiting_)[place].push_back(&sight);
    }
    void pass(const McMachine& thread);
    // Several returns may have become one, with the line of any.
    bool isReturn(uint32_t pc) const;
    bool isCall(uint32_t pc) const;
    bool isJump(uint32_t pc) const;  // without a condition
    // New threads may lie where those that have run did.
    void forgetThreads();

    struct Count {
        uint32_t found = 0, missed = 0;
    };
    // After all runs. The components of outputs are read at the end. Without a source, luck counts.
    Count count(const std::set<uint32_t>& outputs, SourceWays* source = nullptr);

  private:
    using Waiting = std::unordered_map<uint32_t, std::vector<Sight*>>;

    bool hasOpcode(uint32_t pc, uint32_t opcode) const {
        return insts_[pc] && insts_[pc]->opcode == opcode;
    }
    uint32_t valueOf(const TZC_MC_SRC& source, const McMachine& thread) const;
    void read(uint32_t place);
    void followWays();
    // Whether a jump that always went the same way could also lead here from where the place had
    // something else.
    bool mayComeWithAnother(uint32_t pc, uint32_t component, uint32_t place, SourceWays& source);
    // Whether no record can know that the place has the component at the pc.
    bool isByLuck(uint32_t pc, uint32_t component, uint32_t place, SourceWays& source);
    uint32_t lineOf(uint32_t pc) const { return ways_.steps[pc].line; }
    bool endsStretch(uint32_t pc) const;

    std::vector<std::optional<TZC_MC_DECODED_INST>> insts_;  // none that is unknown
    const TZC_DI_CONTEXT* told_;
    std::vector<bool> hasRun_;                       // by pc
    std::map<const McMachine*, uint32_t> last_;      // the pc where the thread has been
    std::set<std::pair<uint32_t, uint32_t>> taken_;  // from one pc to the next
    // What follows is there once a value is missed.
    Ways ways_;
    std::vector<bool> isTarget_;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> loaded_;  // from where, by pc and place
    uint32_t baseReg_ = TZC_DI_NONE, memoryWords_ = 0, memoryPlace_ = 0;
    std::vector<std::map<uint32_t, Sight>> sights_;  // by pc, then by component
    std::map<const McMachine*, Waiting> threads_;
    // Where the machine stands.
    uint32_t pc_ = 0, memoryStart_ = 0;
    std::vector<uint32_t> words_;  // of the registers, then of the thread's scratch memory
    Waiting* waiting_ = nullptr;
};
