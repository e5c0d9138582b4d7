// Finds the values of the source in the registers and the memory of the machine code, wherever
// passes have put them.
#pragma once

#include "codegen/debug/assignments.h"
#include "codegen/mcode/gen.h"

namespace tzc {

class HeldValues : public SureValue {
  public:
    enum Kind : uint32_t {
        kMemory,
        kRegister,
        kConstantRegister
    };
    // A component: four to each hardware register or slot in memory.
    struct Place {
        uint32_t kind : 2;
        uint32_t component : 30;
        bool operator==(const Place&) const = default;
    };
    static constexpr Place kUnknown = {kMemory, (1u << 30) - 1};
    static constexpr Place kNowhere = {kRegister, (1u << 30) - 1};  // or surely in none

    HeldValues(const DebugValues& values, const CodeHistory& history, TZC_MM* mm)
        : values_(values),
          history_(history),
          names_(history.names),
          assignments_(values, history, mm),
          mm_(mm),
          ids_(mm),
          alike_(mm),
          makers_(mm),
          given_(mm),
          arguments_(mm),
          inFront_(mm),
          numbers_(mm),
          uniforms_(mm),
          isTold_(mm),
          ranks_(mm),
          owners_(mm),
          merged_(mm),
          hints_(mm),
          past_(mm),
          lastPast_(mm),
          homes_(mm),
          slots_(mm),
          residents_(mm),
          found_(mm) {}

    // Where a register of a variable is allocated, which is preferred to other places. A debugger
    // likes a value to stay where it is.
    TZC_ERR addHome(uint32_t reg, const TZC_DI_VARIABLE_LOCATION& place, uint32_t index,
                    uint32_t components);
    TZC_ERR find(const TZC_MC_GEN_CONTEXT* ctx);
    // Where the component of a variable is, while the instruction at the pc runs.
    Place at(uint32_t pc, uint32_t component) const {
        return found_.empty() ? kUnknown : found_[uint64_t{pc} * componentCount() + component];
    }

    // ---- for ValueFlow

    static constexpr bool kEntersCalls = true;

    void list(const NUR_Function* function) {
        if (!err_) err_ = ranks_.set(function, ranks_.size() + 1);
        const auto own = [&](const void* origin) {
            if (!err_) err_ = owners_.set(origin, function);
        };
        own(function);
        for (const NUR_Inst* inst : instsOf(function))
            own(inst->opcode == NUR_OP_LABEL ? static_cast<const void*>(inst->dest->label) : inst);
    }
    // Behind the places, a state has what each component of a variable has in the source, then what
    // its register has, which lacks the assignments that were lost, which inlined call the code
    // belongs to, when the last assignment to each component was lost, and when any was that its
    // register lacks.
    void begin(uint32_t* state) const { std::ranges::copy(given_, state); }
    void arrive(const NUR_Inst* inst, uint32_t* state);
    void depart(const NUR_Inst* inst, uint32_t* state) { lose(inst, true, state); }
    void apply(const NUR_Inst* inst, uint32_t* state);
    bool changesOnWay(const NUR_Inst* jump) const { return assignments_.hasLostOnWay(jump); }
    void turn(const NUR_Inst* jump, uint32_t* state);
    bool join(Vector<uint32_t>& from, uint32_t* into, const void* place);
    void leave(const NUR_Inst* call, const uint32_t* before, Vector<uint32_t>& state);

  private:
    using Name = ValueNames::Name;
    struct Ways {
        uint32_t before, now;
    };
    // The instruction that gives the value, which has to be the only one. Of several in straight
    // code, which compute it in steps, it is the last.
    struct Maker {
        const NUR_Inst* inst;
        uint32_t block;
        uint32_t alike = 0;  // the first id in the same copy of the code that is the same value
    };

    uint32_t pcOf(const NUR_Inst* inst) const { return ctx_->entries[inst->id].pc; }
    uint32_t componentCount() const { return NUR_CHANNEL_COUNT * values_.regs.size(); }
    uint32_t valueCount() const { return placeCount() + 2 * assignments_.count(); }
    uint32_t stateSize() const { return valueCount() + 1 + 2 * assignments_.count(); }
    // Behind the places.
    uint32_t lossAt(uint32_t component) const { return 2 * assignments_.count() + 1 + component; }
    // As time left until kBefore: where ways meet, the least of both words is kept.
    uint32_t latestLossAt(uint32_t component) const {
        return lossAt(component) + assignments_.count();
    }
    uint32_t placeCount() const { return NUR_CHANNEL_COUNT * (regCount_ + slotCount_); }
    Name nameOf(const NUR_Inst* inst, uint32_t channel) const;
    template <class Visit>
    void forEachWritten(const NUR_Inst* inst, const Visit& visit) const;
    void measure(const NUR_Shader* shader);
    TZC_ERR findTold();
    TZC_ERR findInputs(const NUR_Shader* shader);
    TZC_ERR findMakers(const NUR_Shader* shader, bool areCopies);
    TZC_ERR findAlike();
    uint32_t alikeOf(uint32_t id) const {
        return id < makers_.size() && makers_[id].alike ? makers_[id].alike : id;
    }
    TZC_ERR findConstants(const NUR_Shader* shader);
    void findOldValues();
    uint32_t constantIn(const NUR_Inst* inst, uint32_t channel);
    uint32_t numberOf(uint32_t word);
    uint32_t numberOf(const ValueNames::Part& uniform);
    uint32_t constantWith(uint32_t id) const;
    std::pair<uint32_t, uint32_t> arrayOf(const NUR_Inst* store) const;
    uint32_t resolve(uint32_t value, uint32_t copy);
    bool isSameAround(const ValueNames::Copy& call, uint32_t value, uint32_t other,
                      uint32_t depth = 0) const;
    bool isSameIn(const ValueNames::Copy& call, uint32_t value, uint32_t other,
                  uint32_t& steps) const;
    uint32_t valueAround(const ValueNames::Copy& call, uint32_t value) const;
    uint32_t givenBy(const Assignments::Assignment& assignment);
    uint32_t numberOf(const void* origin, uint64_t index);
    bool isOfAnotherCall(uint32_t value, const NUR_Function* function) const;
    bool isMergedAt(const void* place, uint32_t number) const;
    uint32_t mergedAt(const void* place, Ways ways, uint32_t index);
    uint32_t callOf(uint32_t copy) const;
    uint32_t commonCall(uint32_t call, uint32_t other) const;
    bool isKeptBy(const Assignments::Assignment& assignment) const;
    void lose(const NUR_Inst* inst, bool isBehind, uint32_t* state);
    void lose(const NUR_Inst* inst, const Assignments::Assignment& assignment, uint32_t* state);
    void assign(const Assignments::Assignment& assignment, uint32_t value, uint32_t* components);
    uint32_t lostValue(const NUR_Inst* inst, const Assignments::Assignment& given,
                       const uint32_t* components);
    void setComponent(uint32_t component, uint32_t value, uint32_t* components) const {
        components[component] = components[assignments_.count() + component] = value;
    }
    uint32_t valueCopiedBy(const Assignments::Assignment& lost, uint32_t component,
                           const uint32_t* components) const;
    bool hasPast(uint32_t component) const {
        const uint32_t last = lastPast_[component];
        return last < past_.size() && past_[last].component == component;
    }
    bool isOwnOf(uint32_t call, uint32_t component) const;
    void enterCall(const NUR_Inst* inst, uint32_t* components);
    uint32_t latestAt(const NUR_Inst* inst, uint32_t component, const uint32_t* state) const;
    uint32_t beganWith(const NUR_Inst* inst, uint32_t component, const uint32_t* state) const;
    uint32_t valueToCome(const NUR_Inst* inst, uint32_t component, const uint32_t* state) const;
    uint32_t copiedTo(const NUR_Inst* inst, uint32_t channel) const;
    bool mayReach(const NUR_Inst* inst, uint32_t place) const;
    void change(const NUR_Inst* inst, const Assignments::Assignment& assignment, uint32_t* state);
    uint32_t homeOf(uint32_t component) const;
    uint32_t placeWith(uint32_t id, uint32_t component, const uint32_t* state);
    void gather(const uint32_t* ids, uint32_t* places, const uint32_t* state) const;
    Place placeAt(uint32_t place) const {
        const uint32_t slots = NUR_CHANNEL_COUNT * regCount_;
        if (place == NUR_NONE) return kNowhere;
        if (place < slots) return {kRegister, place};
        if (place < placeCount()) return {kMemory, place - slots};
        return {kConstantRegister, place - placeCount()};
    }

    bool isBase(const NUR_Operand* operand) const {
        return operand->flags & NUR_OPNDFLAG_HAS_HW_REG && operand->hwRegister == values_.baseReg;
    }

    const DebugValues& values_;
    const CodeHistory& history_;
    const ValueNames& names_;
    Assignments assignments_;
    TZC_MM* mm_;
    const TZC_MC_GEN_CONTEXT* ctx_ = nullptr;
    Map<Name, uint32_t> ids_;
    Map<Name, uint32_t> alike_;   // by the first value that is the same
    Vector<Maker> makers_;        // by id
    Vector<uint32_t> given_;      // the state at the beginning, with the ids of inputs
    uint32_t awaited_ = 0;        // stands where an input is yet to be loaded, with the next id
    Vector<uint32_t> arguments_;  // what parameters had as the function at hand began
    Vector<uint32_t> inFront_;    // what components had before the last jump has lost any
    // Other values have numbers behind these ids: the channel that an instruction writes, or what a
    // place and all that equal it have got where ways meet.
    struct Origin {
        const void* origin;
        uint64_t index;
    };
    Map<Origin, uint32_t> numbers_;
    Map<uint32_t, ValueNames::Part> uniforms_;  // by id, one that has it
    // By pc and component, whether the last assignment to it is one that the source allows there,
    // and the one before those that the line has lost right in front.
    static constexpr uint8_t kTold = 1, kWasTold = 2;
    Vector<uint8_t> isTold_;
    Map<const NUR_Function*, uint32_t> ranks_;  // greater than those of all that it calls
    // Of the code where values merge or are made anew.
    Map<const void*, const NUR_Function*> owners_;
    Map<Ways, uint32_t> merged_;
    TZC_ERR err_ = TZC_OK;
    // By id, the place that had it last, and the stretch of code in which no place has it.
    struct Hint {
        uint32_t place, missedIn;
    };
    Vector<Hint> hints_;
    uint32_t stretch_ = 1;
    // What the components have had since the last label or call, the value before that first.
    struct Past {
        uint32_t component, value;
        uint32_t time;                 // when the assignment was lost, if it was
        uint32_t previous = NUR_NONE;  // of the same component
        uint32_t location = 0, copy = 0;
    };
    Vector<Past> past_;
    Vector<uint32_t> lastPast_;      // by component; may be an old one
    Map<uint32_t, Place> homes_;     // by component
    Map<uint32_t, uint32_t> slots_;  // by register of the code, where it lies in memory
    Vector<uint32_t> residents_;     // by place, the number of the register that has its home there
    Vector<Place> found_;            // by pc and component
    // There is a place, even if the code has none: the one that hints begin with.
    uint32_t regCount_ = 1, slotCount_ = 0;
};

}  // namespace tzc
