/*
 * Finds out at which machine instructions a register or stack slot truly holds what the source
 * says a variable has there, and cuts the debug locations down to those ranges of pcs. Two passes
 * over the code do this, both through ValueFlow. Early on, noteAssignments() follows the code with
 * SourceWrites and notes for each line the sets of lines that the values come from. Once there are
 * pcs, keepTruePlaces() follows the final instructions with Homes, and TrueChannels compares. Both
 * share the DebugValues kept with the shader: the first pass hands out the bits for lines, the
 * second only looks them up, so the first must have run.
 */
#include "codegen/debug_values.h"

#include "codegen/debug_locations.h"
#include "nur/code/questions.h"
#include "nur/shader/inner_state.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/type.h"

namespace tzc {
namespace {

// A set of lines from which a component of a register may have its value. Each component counts
// the lines that assign to it.
using Origins = uint64_t;
// Bits 0 to 61 stand for lines, and the two flags below take bits 62 and 63, so a set just fits
// into 64 bits.
constexpr uint32_t kMaxLines = 62;
constexpr Origins kUnknown = Origins{1} << kMaxLines;  // some other line
constexpr Origins kUnwritten = Origins{1} << 63;       // or what was there when the function began

}  // namespace

// Components are numbered register after register, four of each. Behind them, each variable or
// member has a number that stands for the last assignment to any part of it: of an array in a loop,
// the value of an element may come from the right line and yet from the iteration before.
struct DebugValues {
    // The key of `lines`. The same line may have bit 0 for one component and bit 5 for another, so
    // a set means nothing without its component.
    struct Source {
        uint32_t component, line;
    };
    // A fact from the source: before or after an instruction of this line, the component had its
    // value from exactly these origins.
    struct Known {
        Origins origins;
        uint32_t component, line;
    };

    explicit DebugValues(TZC_MM* mm)
        : regs(mm),
          variables(mm),
          functions(mm),
          callees(mm),
          owners(mm),
          isInput(mm),
          copies(mm),
          lineCounts(mm),
          lines(mm),
          known(mm) {}

    // With 3 registers and 2 variables, 0 to 11 are the components, 12 and 13 stand for the last
    // assignments, and the count is 14.
    uint32_t count() const { return NUR_CHANNEL_COUNT * regs.size() + variableCount; }
    // Takes the number of a register, not of a component. Registers of one variable share the
    // result.
    uint32_t lastOf(uint32_t number) const {
        return NUR_CHANNEL_COUNT * regs.size() + variables[number];
    }
    // A set counts only if it names at least one line and no unknown one. The second lookup lets
    // the machine code have lost the way on which nothing was written: if the source had "bit 2 or
    // unwritten", then bit 2 alone is true as well. The other way round it is not: an unwritten
    // origin that the source did not have makes the value false.
    bool isTrue(uint32_t component, uint32_t line, Origins origins) const {
        const bool isWritten = origins & ~kUnwritten && !(origins & kUnknown);
        return isWritten && (known.contains({origins, component, line}) ||
                             known.contains({origins | kUnwritten, component, line}));
    }

    Map<uint32_t, uint32_t> regs;  // those of variables, and their numbers here
    Vector<uint32_t> variables;    // to which each belongs
    uint32_t variableCount = 0;
    // Functions that are called from several places, of which each inlined copy begins anew.
    struct Callee {
        uint64_t callers;  // a bit for each function
        uint32_t callCount;
    };
    // A line that no function is known for gives kMaxFunctions, which isShared() and
    // beginFunction() turn away before they use it as an index or a shift.
    uint32_t functionOf(uint32_t line) const { return functions.get(line, kMaxFunctions); }
    bool isShared(uint32_t function) const {
        return function < kMaxFunctions && callees[function].callCount > 1;
    }
    // Function numbers are 0 to 62. They become bits in a value that ValueFlow carries along with
    // the others, and there bit 63 is kUnwritten, which pass() takes for "as before the call"; so
    // no function may use it.
    static constexpr uint32_t kMaxFunctions = 63;
    Map<uint32_t, uint32_t> functions;  // by line
    Vector<Callee> callees;
    Vector<uint32_t> owners;  // of each variable the function that alone assigns to it

    Vector<uint8_t> isInput;  // by number; their values come from kGiven
    // Stands in for a line number. It differs from the UINT32_MAX that originOf() uses for calls,
    // so that the two never share an entry of `lines`.
    static constexpr uint32_t kGiven = UINT32_MAX - 1;
    Map<uint32_t, uint32_t> copies;  // by the symbol that is copied, the register that gets it
    // How many bits each component has handed out, which is also its next free bit.
    Vector<uint8_t> lineCounts;
    Map<Source, uint32_t> lines;
    Set<Known> known;
};

namespace {

// A certain write replaces what was there. One that may have gone elsewhere, as with a run-time
// index, leaves the old origins possible and adds its own.
void mark(Origins& origins, Origins from, bool isCertain) {
    origins = isCertain ? from : origins | from;
}

// ---- where values flow

// Follows the code of a function and of those that it calls. `Writes` says what an instruction
// assigns to, with apply(inst, values), what is there from the start, with begin(values), and what
// the arguments of a call do, with passArguments(call, values, isEntry).
template <class Writes>
class ValueFlow {
  public:
    ValueFlow(TZC_MM* mm, uint32_t count, Writes& writes)
        : mm_(mm),
          count_(count),
          writes_(writes),
          effects_(mm),
          effectValues_(mm),
          order_(mm),
          entries_(mm),
          entryValues_(mm) {}

    // Calls visit(inst, values, isBefore) before and after each instruction that is reached. A
    // function begins with what any of its callers may have.
    template <class Visit>
    TZC_ERR follow(const NUR_Function* main, Visit visit) {
        // One value for each number, all unwritten at first. The inputs are then set by begin(),
        // and main must have its entry values before the first sweep.
        Vector<Origins> values(mm_);
        TZC_TRY(values.resize(count_, kUnwritten));
        writes_.begin(values.data());
        // Pushes main last, so that pop() gives it first and each function comes after its
        // callers. When a function is swept, all of them have added to its entry values.
        TZC_TRY(addCallees(main));
        enter(main, values);
        while (!order_.empty()) TZC_TRY(sweep(order_.pop(), visit));
        return TZC_OK;
    }

  private:
    // What may arrive at each label. `places` gives where its block of count_ values starts in
    // `values`; `changed` is the work list of labels that a jump has brought something new.
    struct Labels {
        explicit Labels(TZC_MM* mm) : places(mm), values(mm), changed(mm) {}
        Map<const NUR_Label*, uint32_t> places;
        Vector<Origins> values;
        Vector<const NUR_Label*> changed;
    };

    static bool endsFlow(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_JMP || inst->opcode == NUR_OP_RET ||
               inst->opcode == NUR_OP_UNREACHABLE;
    }

    // Adds the origins to those at `into` and tells whether that brought any new bit. The test has
    // to come before the values are merged, or it would never find one.
    static bool join(Origins* into, const Vector<Origins>& values) {
        bool isChanged = false;
        for (const Origins value : values) {
            isChanged |= (value & ~*into) != 0;
            *into++ |= value;
        }
        return isChanged;
    }

    // Merges the values into those of the label. The first arrival counts as new even if it adds
    // no bit, since the code behind the label has still to be walked once.
    TZC_ERR reach(Labels& labels, const NUR_Label* label, const Vector<Origins>& values,
                  bool* outIsNew) {
        const uint32_t* known = labels.places.find(label);
        const uint32_t place = known ? *known : labels.values.size();
        if (!known) {
            TZC_TRY(labels.places.set(label, place));
            TZC_TRY(labels.values.resize(uint64_t{place} + count_));
        }
        *outIsNew = join(&labels.values[place], values) || !known;
        return TZC_OK;
    }

    // The label must have been reached before, as its place is not checked.
    void load(const Labels& labels, const NUR_Label* label, Vector<Origins>& values) {
        std::copy_n(&labels.values[*labels.places.find(label)], count_, values.begin());
    }

    // Goes on until nothing changes at any label. `exit` may be null.
    TZC_ERR settle(const NUR_Function* function, Vector<Origins>& values, Labels& labels,
                   Origins* exit) {
        // Starts at the top, then again behind each label on the work list. This comes to an end
        // because sets only grow and each has 64 bits at most. The label itself is skipped, as its
        // stored values already hold all that arrived there.
        const NUR_Inst* inst = firstInst(function);
        for (;;) {
            TZC_TRY(walk(inst, values, labels, exit));
            if (labels.changed.empty()) return TZC_OK;
            const NUR_Label* label = labels.changed.pop();
            load(labels, label, values);
            inst = label->definition->next;
        }
    }

    TZC_ERR walk(const NUR_Inst* inst, Vector<Origins>& values, Labels& labels, Origins* exit) {
        bool isNew;
        for (; inst; inst = inst->next) {
            if (inst->opcode == NUR_OP_LABEL) {
                TZC_TRY(reach(labels, inst->dest->label, values, &isNew));
                // Nothing new falls into this label, so what follows has been walked with these
                // values already, or is waiting on the work list.
                if (!isNew) return TZC_OK;
                // Goes on with all that has arrived here, not just with what came along this way.
                load(labels, inst->dest->label, values);
            }
            TZC_TRY(pass(inst, values));
            if (const NUR_Label* target = jumpTarget(inst)) {
                // The way on past a conditional jump is walked at once; the target waits in
                // `changed` until settle() takes it.
                TZC_TRY(reach(labels, target, values, &isNew));
                if (isNew) TZC_TRY(labels.changed.push(target));
            }
            // Only a return, or running off the end, gets to the exit below. A jump or unreachable
            // code leaves the walk without adding to what the function leaves behind.
            if (inst->opcode == NUR_OP_RET) break;
            if (endsFlow(inst)) return TZC_OK;
        }
        if (exit) (void)join(exit, values);
        return TZC_OK;
    }

    // A call that has a callee is replaced by the callee's effect, between the passing of
    // arguments in and out. `enters` is set only by sweep(), where the values are final; while
    // settle() still runs, they could be incomplete.
    TZC_ERR pass(const NUR_Inst* inst, Vector<Origins>& values, bool enters = false) {
        const NUR_Function* callee =
            inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
        if (!callee) {
            writes_.apply(inst, values.data());
            return TZC_OK;
        }
        writes_.passArguments(inst, values.data(), true);
        if (enters) enter(callee, values);
        // An index and not a pointer, because effectOf() may let effectValues_ grow.
        uint32_t effect;
        TZC_TRY(effectOf(callee, &effect));
        for (uint32_t i = 0; i < count_; ++i) {
            const Origins after = effectValues_[effect + i];
            // The unwritten bit of an effect means that the old value may come through. If the
            // effect is "bit 3 or unwritten" and the value was bit 1, the result is bits 1 and 3;
            // if the effect is bit 3 alone, bit 1 is gone.
            values[i] = (after & ~kUnwritten) | (after & kUnwritten ? values[i] : 0);
        }
        writes_.passArguments(inst, values.data(), false);
        return TZC_OK;
    }

    // What it leaves behind, where kUnwritten is what was there before.
    TZC_ERR effectOf(const NUR_Function* function, uint32_t* outPlace) {
        // Computed once for each function, whoever calls it. The result is stored only after the
        // body has settled, so calls must not form a cycle.
        if (const uint32_t* known = effects_.find(function)) {
            *outPlace = *known;
            return TZC_OK;
        }
        Labels labels(mm_);
        Vector<Origins> values(mm_), exit(mm_);
        // All begin as unwritten, so that this bit is still there at the exit just where some way
        // through the function leaves the value alone.
        TZC_TRY(values.resize(count_, kUnwritten));
        TZC_TRY(exit.resize(count_));
        TZC_TRY(settle(function, values, labels, exit.data()));
        *outPlace = effectValues_.size();
        // The place is taken only after settle(), which may itself have appended the effects of
        // callees.
        TZC_TRY(effectValues_.resize(uint64_t{*outPlace} + count_));
        std::copy_n(exit.begin(), count_, &effectValues_[*outPlace]);
        return effects_.set(function, *outPlace);
    }

    // Each behind all that it calls.
    TZC_ERR addCallees(const NUR_Function* function) {
        // Entered before the callees are looked at, so that a function with several callers gets
        // one block of entry values and one place in the order.
        TZC_TRY(entries_.set(function, entryValues_.size()));
        TZC_TRY(entryValues_.resize(uint64_t{entryValues_.size()} + count_));
        for (const NUR_Inst* inst : instsOf(function)) {
            const NUR_Function* callee =
                inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
            if (callee && !entries_.contains(callee)) TZC_TRY(addCallees(callee));
        }
        return order_.push(function);
    }
    void enter(const NUR_Function* function, const Vector<Origins>& values) {
        (void)join(&entryValues_[entries_.get(function)], values);
    }

    // Settles the labels first, then goes once through the code from top to bottom, so that each
    // reached instruction is visited once and with final values. The callees get their entry
    // values on this second way.
    template <class Visit>
    TZC_ERR sweep(const NUR_Function* function, const Visit& visit) {
        Labels labels(mm_);
        Vector<Origins> values(mm_);
        TZC_TRY(values.resize(count_));
        const Origins* entry = &entryValues_[entries_.get(function)];
        std::copy_n(entry, count_, values.begin());
        TZC_TRY(settle(function, values, labels, nullptr));
        // settle() has used `values` as its scratch space, so the entry values have to be loaded
        // again.
        std::copy_n(entry, count_, values.begin());
        bool isReached = true;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                // A label that settle() never came to has no values to load; it and what follows
                // are left out until the next label that was reached.
                isReached = labels.places.contains(inst->dest->label);
                if (isReached) load(labels, inst->dest->label, values);
            }
            if (!isReached) continue;
            TZC_TRY(visit(inst, values.data(), true));
            TZC_TRY(pass(inst, values, true));
            TZC_TRY(visit(inst, values.data(), false));
            // Behind a jump or return the values are not those of the next instruction. Only a
            // label makes them valid again.
            isReached = !endsFlow(inst);
        }
        return TZC_OK;
    }

    TZC_MM* mm_;
    uint32_t count_;
    Writes& writes_;
    // The place in effectValues_ where the block of count_ values of a function starts. entries_
    // does the same for entryValues_.
    Map<const NUR_Function*, uint32_t> effects_;
    Vector<Origins> effectValues_;
    Vector<const NUR_Function*> order_;
    Map<const NUR_Function*, uint32_t> entries_;
    Vector<Origins> entryValues_;
};

// ---- the source

bool hasRegisters(const TZC_DI_SW_LOCATION& location) {
    return location.isRegister && !location.isUniform;
}

// They may only be reserved yet.
uint32_t firstRegisterOf(const NUR_Symbol* symbol) {
    const bool isReserved = symbol->kind == NUR_SYM_VARIABLE && symbol->endVirReg;
    return isReserved ? symbol->firstVirReg : firstRegOf(symbol);
}

// The compiler may keep a value where it was computed, and drop the variable that gets a copy.
TZC_ERR noteCopies(const NUR_Shader* shader, TZC_MM* mm, DebugValues& values) {
    // First counts the assignments to each symbol. A copy can stand for its source only if the
    // source gets its value once and never changes afterwards.
    Map<uint32_t, uint32_t> writeCounts(mm);
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL) continue;
        const uint32_t id = inst->dest->symbol->id;
        TZC_TRY(writeCounts.set(id, writeCounts.get(id) + 1));
    }
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Operand* dest = inst->dest;
        const NUR_Operand* source = inst->opcode == NUR_OP_MOV ? inst->src[0] : nullptr;
        // Whole symbols only, without index or modifier: otherwise the registers of the two would
        // not match one by one, or not hold the same value.
        const bool isWhole =
            source && dest->kind == NUR_OPND_SYMBOL && source->kind == NUR_OPND_SYMBOL &&
            !isIndexed(dest) && !isIndexed(source) && !source->modifier &&
            dest->typeId == dest->symbol->typeId && source->typeId == source->symbol->typeId;
        if (!isWhole || source->symbol->kind != NUR_SYM_VARIABLE || source->symbol->endVirReg ||
            writeCounts.get(source->symbol->id) != 1 ||
            NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) != NUR_SWIZZLE_XYZW)
            continue;
        const uint32_t reg = firstRegisterOf(dest->symbol);
        // Only a copy into a register that the debug information knows is of use to
        // registerToShow().
        if (values.regs.contains(reg)) TZC_TRY(values.copies.set(source->symbol->id, reg));
    }
    return TZC_OK;
}

TZC_ERR noteFunctions(const NUR_Shader* shader, DebugValues& values) {
    // A function's number is its position in the shader. kSeveral is the limit for these as well
    // as the mark for variables with more than one owner, so functions beyond the limit are
    // treated like "several" and get no special care.
    constexpr uint32_t kNobody = UINT32_MAX, kSeveral = DebugValues::kMaxFunctions;
    TZC_TRY(values.callees.resize(DebugValues::kMaxFunctions));
    TZC_TRY(values.owners.resize(values.variableCount, kNobody));
    const auto numberOf = [&](const NUR_Function* wanted) {
        uint32_t number = 0;
        for (const NUR_Function* function : functionsOf(shader)) {
            if (function == wanted) break;
            ++number;
        }
        return std::min(number, kSeveral);
    };
    for (const NUR_Function* function : functionsOf(shader)) {
        const uint32_t number = numberOf(function);
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->sourceLine) TZC_TRY(values.functions.set(inst->sourceLocation, number));
            const uint32_t callee =
                inst->opcode == NUR_OP_CALL ? numberOf(NUR_Inst_GetCallee(inst)) : kSeveral;
            if (callee < kSeveral && number < kSeveral) {
                // The bits tell beginFunction() from where a copy can be entered, the count
                // whether there is more than one copy.
                values.callees[callee].callers |= uint64_t{1} << number;
                ++values.callees[callee].callCount;
            }
            if (!inst->dest || !namesSymbol(inst->dest->kind)) continue;
            const uint32_t first = firstRegisterOf(inst->dest->symbol);
            for (uint32_t reg = first; first != NUR_NONE && reg < inst->dest->symbol->endVirReg;
                 ++reg) {
                const uint32_t* known = values.regs.find(reg);
                if (!known) continue;
                uint32_t& owner = values.owners[values.variables[*known]];
                // The first function to assign becomes the owner. If function 2 assigns and then
                // function 4, the owner turns to kSeveral and stays so, as no later number brings
                // it back.
                owner = owner == kNobody || owner == number ? number : kSeveral;
            }
        }
    }
    return TZC_OK;
}

// As a front end writes it: an operand may name a whole variable.
class SourceWrites {
  public:
    SourceWrites(const NUR_Shader* shader, DebugValues& values)
        : shader_(shader), values_(values) {}

    void apply(const NUR_Inst* inst, Origins* state) {
        write(inst->dest, inst->sourceLocation, state);
    }
    void begin(Origins* state) {
        for (uint32_t number = 0; number < values_.regs.size(); ++number) {
            // Inputs have a value before any line has run. They get kGiven here and in
            // Homes::begin(), so that both passes see the same origin.
            if (!values_.isInput[number]) continue;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                const uint32_t component = NUR_CHANNEL_COUNT * number + i;
                state[component] = originOf(component, DebugValues::kGiven, false);
            }
            const uint32_t variable = values_.lastOf(number);
            state[variable] = originOf(variable, DebugValues::kGiven, false);
        }
    }
    // On entry the parameters that take a value in are written, on return the arguments for those
    // that give one back; an in-out parameter counts in both. The arguments are looked for only in
    // a PARM directly before the call.
    void passArguments(const NUR_Inst* call, Origins* state, bool isEntry) {
        const NUR_Inst* parm = call->prev;
        if (!parm || parm->opcode != NUR_OP_PARM || parm->src[0]->kind != NUR_OPND_PARAMETERS)
            return;
        const NUR_Function* callee = NUR_Inst_GetCallee(call);
        const auto args = argsOf(parm->src[0]->parameters);
        // The shorter of the two lists decides, so that neither is read past its end.
        for (uint32_t i = 0; i < std::min<size_t>(args.size(), callee->parameters.count); ++i) {
            const NUR_Symbol* parameter =
                NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]);
            if (isEntry && parameter->storageClass != NUR_STORAGE_OUTPARM)
                write(parameter, 0, parameter->typeId, NUR_ENABLE_XYZW, true, call->sourceLocation,
                      state, true);
            if (!isEntry && parameter->storageClass != NUR_STORAGE_INPARM)
                write(args[i], call->sourceLocation, state);
        }
    }
    TZC_ERR error() const { return err_; }

  private:
    // Keeps the first error, since the writes are made from functions that return none.
    // noteAssignments() asks for it with error() when all is done.
    void check(TZC_ERR err) { err_ = err_ ? err_ : err; }

    void write(const NUR_Operand* dest, uint32_t line, Origins* state) {
        if (!dest || !namesSymbol(dest->kind)) return;
        // Structs and matrices take up whole registers here, so all four channels are marked and
        // the swizzle is not asked.
        const bool isWhole =
            !isBuiltinType(dest->typeId) || builtinType(dest->typeId).kind == NUR_TYPEKIND_MATRIX;
        write(dest->symbol, static_cast<uint32_t>(constantOffsetOf(dest)), dest->typeId,
              isWhole ? uint32_t{NUR_ENABLE_XYZW} : dest->swizzle, !hasRunTimeIndex(dest), line,
              state);
    }

    // All calls count as one line to a parameter.
    void write(const NUR_Symbol* symbol, uint32_t offset, uint32_t typeId, uint32_t channels,
               bool isCertain, uint32_t line, Origins* state, bool isCall = false) {
        const uint32_t first = firstRegisterOf(symbol);
        if (first == NUR_NONE) return;
        // With a run-time index, any register from the offset to the end of the symbol may be
        // meant. For registers 10 to 13 and offset 1 that is 14 - 10 - 1 = 3. The maximum keeps it
        // at one register where no end is set.
        const uint32_t count =
            isCertain ? NUR_Type_GetVirRegCount(shader_, typeAt(shader_, typeId), UINT32_MAX)
                      : std::max(symbol->endVirReg, first + 1) - first - offset;
        for (uint32_t reg = first + offset; reg < first + offset + count; ++reg) {
            const uint32_t* number = values_.regs.find(reg);
            if (!number) continue;
            for (const uint32_t channel : Channels(channels)) {
                const uint32_t component = NUR_CHANNEL_COUNT * *number + channel;
                mark(state[component], originOf(component, line, isCall), isCertain);
            }
            // Even if it is open which element is written, this is surely the last assignment to
            // the variable. So the value is replaced, not added to.
            const uint32_t variable = values_.lastOf(*number);
            state[variable] = originOf(variable, line, isCall);
        }
    }

    // Gives the bit of a line for this component, and hands out the next one if it has none. Once
    // 62 are gone, further lines are unknown.
    Origins originOf(uint32_t component, uint32_t line, bool isCall) {
        constexpr uint32_t kAnyCall = UINT32_MAX;
        if (const uint32_t* known = values_.lines.find({component, line}))
            return Origins{1} << *known;
        const uint32_t* call = isCall ? values_.lines.find({component, kAnyCall}) : nullptr;
        uint8_t& count = values_.lineCounts[component];
        if (!call && count == kMaxLines) return kUnknown;
        const uint32_t bit = call ? *call : count++;
        check(values_.lines.set({component, line}, bit));
        if (isCall && !call) check(values_.lines.set({component, kAnyCall}, bit));
        return Origins{1} << bit;
    }

    const NUR_Shader* shader_;
    DebugValues& values_;
    TZC_ERR err_ = TZC_OK;
};

// The memory is that of the shader and not of the pass, because the values are needed again when
// the machine code is there.
TZC_ERR makeValues(NUR_Shader* shader, DebugValues** outValues) {
    TZC_MM* mm = &shader->pool.mm;
    void* memory = tzcMM_Alloc(mm, sizeof(DebugValues));
    if (!memory) return TZC_ERR_OUT_OF_MEMORY;
    DebugValues* values = *outValues = new (memory) DebugValues(mm);
    const TZC_DI_CONTEXT* info = shader->debugInfo;
    for (const TZC_DI_SW_LOCATION& location : std::span(info->swLocs, info->swLocCount)) {
        if (!hasRegisters(location)) continue;
        for (uint32_t reg = location.regFirst; reg <= location.regLast; ++reg)
            if (!values->regs.contains(reg)) {
                // The number is the count of registers before this one, and `variables` grows in
                // step. A register that lies in two locations stays with the first.
                TZC_TRY(values->regs.set(reg, values->regs.size()));
                TZC_TRY(values->variables.push(values->variableCount));
            }
        ++values->variableCount;
    }
    TZC_TRY(values->isInput.resize(values->regs.size()));
    for (const uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        for (uint32_t reg = firstRegisterOf(input); reg < input->endVirReg; ++reg)
            if (const uint32_t* number = values->regs.find(reg)) values->isInput[*number] = true;
    }
    // Comes last, as count() needs the final numbers of registers and variables.
    return values->lineCounts.resize(values->count());
}

TZC_ERR noteAssignments(NUR_Shader* shader, TZC_MM* mm) {
    constexpr uint32_t kMaxKnown = 1 << 21;
    DebugValues* values;
    TZC_TRY(makeValues(shader, &values));
    // From here on TZC_NOTEVALUES_NeedRun() says no, so a second run cannot give the lines other
    // bits.
    debugValuesOf(shader) = values;
    TZC_TRY(noteCopies(shader, mm, *values));
    TZC_TRY(noteFunctions(shader, *values));
    const uint32_t count = values->count();
    Vector<Origins> last(mm);
    TZC_TRY(last.resize(count));
    // No line has been noted yet, so the first instruction compares nothing with the empty `last`.
    uint32_t lastLine = UINT32_MAX;
    // Called before and after each instruction, so both states are noted as true for its line.
    const auto note = [&](const NUR_Inst* inst, const Origins* now, bool) -> TZC_ERR {
        // Where ways meet, the line is often that of another statement.
        if (inst->opcode == NUR_OP_LABEL || inst->opcode == NUR_OP_JMP) return TZC_OK;
        const uint32_t line = inst->sourceLocation;
        for (uint32_t i = 0; i < count; ++i) {
            // While the line stays the same, only what has changed needs noting; the rest is in
            // `known` already.
            if (line == lastLine && now[i] == last[i]) continue;
            last[i] = now[i];
            const bool isWritten = now[i] & ~kUnwritten && !(now[i] & kUnknown);
            if (isWritten) TZC_TRY(values->known.set({now[i], i, line}));
        }
        lastLine = line;
        // The error serves to stop follow() early. What has been noted until then stays in use,
        // and sets that are missing make a value count as not true.
        return values->known.size() > kMaxKnown ? TZC_ERR_OUT_OF_RESOURCES : TZC_OK;
    };
    SourceWrites writes(shader, *values);
    const TZC_ERR err =
        ValueFlow<SourceWrites>(mm, count, writes).follow(shader->mainFunction, note);
    // Of what is too long, nothing more is known.
    return err == TZC_ERR_OUT_OF_RESOURCES ? TZC_OK : err ? err : writes.error();
}

// ---- the machine code

// Where registers of variables have come to lie. One may have several homes, each for a while.
class Homes {
  public:
    Homes(TZC_MM* mm, const DebugValues& values)
        : values_(values), slots_(mm), regs_(mm), all_(mm) {}

    // Has to run before anything else here: it gives the homes their numbers, on which the layout
    // of the state depends.
    TZC_ERR find(const TZC_DI_CONTEXT* info) {
        for (const TZC_DI_SW_LOCATION& source : std::span(info->swLocs, info->swLocCount)) {
            if (!hasRegisters(source)) continue;
            for (uint16_t i = source.firstHWLoc; i != TZC_DI_NONE; i = info->hwLocs[i].next) {
                const TZC_DI_VARIABLE_LOCATION& place = info->hwLocs[i].place;
                // The register that addresses the memory of variables. isBase() knows stores to
                // them by it.
                if (!place.isRegister) baseReg_ = place.regFirst;
                for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
                    TZC_TRY(add(place, reg, reg - source.regFirst));
            }
        }
        return TZC_OK;
    }

    uint32_t size() const { return all_.size(); }
    // The state has four components for each home, then one value for each variable, then the set
    // of functions. With 3 homes and 2 variables these are 0 to 11, 12 and 13, and 14. Homes of
    // the same variable share its last assignment.
    uint32_t lastOf(uint32_t home) const {
        return NUR_CHANNEL_COUNT * size() + values_.variables[all_[home].number];
    }
    // The last value is the set of functions that the instruction before may come from.
    uint32_t valueCount() const { return lastFunction() + 1; }
    uint32_t sourceOf(uint32_t home) const { return all_[home].number; }
    // Whether the line alone can have been the last to assign to the variable.
    bool isLast(uint32_t home, uint32_t line, const Origins* state) const {
        // Compares the whole set: if another line could have been the last too, the answer is no.
        return state[lastOf(home)] == originOf(values_.lastOf(all_[home].number), line);
    }
    // The place must be one that find() has seen.
    uint32_t at(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t index) const {
        return place.isRegister ? regs_.get(reg) : slots_.get(slotOf(place, index));
    }

    // Calls visit(home, isCertain). A variable in memory passes through registers that serve one
    // instruction; these do not count.
    template <class Visit>
    void forEachWritten(const NUR_Inst* inst, const Visit& visit) {
        const NUR_Operand* dest = inst->dest;
        if (!dest || !namesSymbol(dest->kind)) return;
        // A store to the memory of variables. With a constant offset the slot is certain, as 32 /
        // 16 = slot 2; otherwise any element of the array may be hit.
        if (inst->opcode == NUR_OP_STORE_S && isBase(inst->src[0])) {
            const NUR_Operand* offset = inst->src[1];
            if (offset->kind != NUR_OPND_IMMEDIATE) return visitArrayInMemory(inst->src[2], visit);
            if (const uint32_t* home = slots_.find(offset->immediate / kSlotSize))
                visit(*home, true);
        } else if (storedDataOf(inst)) {
            return;
        } else if (isBase(dest)) {
            // What an index is added to.
            if (inst->srcCount == 3 && inst->src[2]->kind == NUR_OPND_IMMEDIATE)
                arrayOffset_ = inst->src[2]->immediate;
        } else if (firstRegOf(dest->symbol) != NUR_NONE) {
            const auto [first, end] = regsOf(dest->symbol);
            // One register if the index is constant, else all those of the variable, each as a
            // mere possibility.
            const bool isCertain = !hasRunTimeIndex(dest);
            const uint32_t reg =
                firstRegOf(dest->symbol) + static_cast<uint32_t>(constantOffsetOf(dest));
            for (uint32_t i = isCertain ? reg : first; i < (isCertain ? reg + 1 : end); ++i)
                if (const uint32_t* home = regs_.find(i)) visit(*home, isCertain);
        }
    }

    void apply(const NUR_Inst* inst, Origins* state) {
        // Before the writes, or the first assignment of a new copy would be wiped out along with
        // the remains of the one before.
        beginFunction(values_.functionOf(inst->sourceLocation), state);
        forEachWritten(inst, [&](uint32_t home, bool isCertain) {
            const uint32_t number = all_[home].number;
            for (const uint32_t channel : Channels(inst->dest->swizzle))
                mark(state[NUR_CHANNEL_COUNT * home + channel],
                     originOf(NUR_CHANNEL_COUNT * number + channel, inst->sourceLocation),
                     isCertain);
            state[lastOf(home)] = originOf(values_.lastOf(number), inst->sourceLocation);
        });
    }
    void passArguments(const NUR_Inst*, Origins*, bool) const {}
    void begin(Origins* state) const {
        // Only homes in registers are given their inputs; a slot in memory has no value until a
        // store fills it.
        for (const auto& [reg, home] : regs_) {
            const uint32_t number = all_[home].number;
            if (!values_.isInput[number]) continue;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
                state[NUR_CHANNEL_COUNT * home + i] =
                    originOf(NUR_CHANNEL_COUNT * number + i, DebugValues::kGiven);
            state[lastOf(home)] = originOf(values_.lastOf(number), DebugValues::kGiven);
        }
    }

  private:
    // A slot takes one register of four components, so the registers of a location lie in slots
    // one after the other.
    static constexpr uint32_t kSlotSize = 16;

    uint32_t lastFunction() const { return NUR_CHANNEL_COUNT * size() + values_.variableCount; }

    // What the copy before has left behind is none of this one's.
    void beginFunction(uint32_t function, Origins* state) const {
        if (function >= DebugValues::kMaxFunctions) return;
        // Puts this function in place of the one before. If main is 0 and a function 1 is called
        // twice, its first instruction after main finds bit 0, which is among its callers: a new
        // copy begins. The next one finds bit 1, and nothing is reset.
        const Origins before = std::exchange(state[lastFunction()], Origins{1} << function);
        if (!values_.isShared(function) || !(before & values_.callees[function].callers)) return;
        for (uint32_t home = 0; home < size(); ++home) {
            // Variables that others assign to as well may carry a value into the copy, so they
            // keep it.
            if (values_.owners[values_.variables[all_[home].number]] != function) continue;
            std::fill_n(&state[NUR_CHANNEL_COUNT * home], NUR_CHANNEL_COUNT, kUnwritten);
            state[lastOf(home)] = kUnwritten;
        }
    }

    struct Home {
        uint32_t reg, number;
    };

    static uint32_t slotOf(const TZC_DI_VARIABLE_LOCATION& place, uint32_t index) {
        return place.offsetStart / kSlotSize + index;
    }
    bool isBase(const NUR_Operand* operand) const {
        return operand->flags & NUR_OPNDFLAG_HAS_HW_REG && operand->hwRegister == baseReg_;
    }
    // The symbol of a single register leads to the variable it is part of, so that the range
    // covers the whole array. The end is at least one behind the first, even where none is set.
    static std::pair<uint32_t, uint32_t> regsOf(const NUR_Symbol* symbol) {
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        if (variable) symbol = variable;
        return {firstRegOf(symbol), std::max(symbol->endVirReg, firstRegOf(symbol) + 1)};
    }

    TZC_ERR add(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t index) {
        Map<uint32_t, uint32_t>& homes = place.isRegister ? regs_ : slots_;
        const uint32_t key = place.isRegister ? reg : slotOf(place, index);
        // Several places in a row may name the same register or slot at different pcs; they share
        // one home.
        if (homes.contains(key)) return TZC_OK;
        TZC_TRY(homes.set(key, all_.size()));
        return all_.push({reg, values_.regs.get(reg)});
    }

    template <class Visit>
    void visitArrayInMemory(const NUR_Operand* data, const Visit& visit) const {
        if (!namesSymbol(data->kind)) return;
        const auto [first, end] = regsOf(data->symbol);
        const uint32_t slot = arrayOffset_ / kSlotSize;
        for (uint32_t i = 0; i < end - first; ++i) {
            const uint32_t* home = slots_.find(slot + i);
            // A slot in this range may belong to another variable. Only one whose register is
            // among those of the stored data can be meant.
            if (home && first <= all_[*home].reg && all_[*home].reg < end) visit(*home, false);
        }
    }

    // Only looks up, never hands out a bit. A line that did not assign to this component in the
    // source gives kUnknown, which isTrue() refuses.
    Origins originOf(uint32_t source, uint32_t line) const {
        const uint32_t* known = values_.lines.find({source, line});
        return known ? Origins{1} << *known : kUnknown;
    }

    const DebugValues& values_;
    Map<uint32_t, uint32_t> slots_;  // of the memory
    Map<uint32_t, uint32_t> regs_;   // of those that have kept their register
    Vector<Home> all_;
    uint32_t baseReg_ = NUR_NONE;
    uint32_t arrayOffset_ = 0;
};

// For each machine instruction and home the components that hold what they should.
class TrueChannels {
  public:
    TrueChannels(const DebugValues& values, TZC_MM* mm)
        : values_(values), homes_(mm, values), channels_(mm), unsure_(mm) {}

    TZC_ERR find(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
        TZC_TRY(homes_.find(ctx->shader->debugInfo));
        // One byte for each pc and home, found at pc * size + home. The homes must have been found
        // by then.
        TZC_TRY(channels_.resize(uint64_t{ctx->pc} * homes_.size()));
        TZC_TRY(unsure_.resize(homes_.size()));
        uint32_t start = 0;
        const auto look = [&](const NUR_Inst* inst, const Origins* now, bool isBefore) {
            // What counts is the state when the instruction is about to run, since a debugger
            // stops there.
            if (!isBefore) return TZC_OK;
            const uint32_t pc = ctx->entries[inst->id].pc;
            // Straight code starts at a label or at the top of a function. hide() must not reach
            // back beyond it, as what lies there need not have run before.
            if (inst->opcode == NUR_OP_LABEL || !inst->prev) start = pc;
            for (uint32_t i = 0; i < inst->machineCodeCount; ++i)
                add(pc + i, inst->sourceLocation, now);
            // After add(), which would otherwise overwrite what hide() has cleared.
            homes_.forEachWritten(inst, [&](uint32_t home, bool) {
                if (homes_.isLast(home, inst->sourceLocation, now)) hide(home, start, pc);
                unsure_[home] = pc + 1;
            });
            return TZC_OK;
        };
        return ValueFlow<Homes>(mm, homes_.valueCount(), homes_)
            .follow(ctx->shader->mainFunction, look);
    }

    // Of all registers of a variable.
    uint32_t at(uint32_t pc, const TZC_DI_SW_LOCATION& source,
                const TZC_DI_VARIABLE_LOCATION& place) const {
        // A mask of zero means all four channels. A channel remains only if it is true in each
        // register of the location.
        uint32_t channels = source.channelMask ? source.channelMask : NUR_ENABLE_XYZW + 0u;
        for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
            channels &=
                channels_[pc * homes_.size() + homes_.at(place, reg, reg - source.regFirst)];
        return channels;
    }

  private:
    void add(uint32_t pc, uint32_t line, const Origins* now) {
        for (uint32_t home = 0; home < homes_.size(); ++home) {
            const uint32_t number = homes_.sourceOf(home);
            // If the last assignment to the variable does not match, no channel counts, even where
            // the component itself has the right line: its value may be from an earlier iteration.
            const bool isLast =
                values_.isTrue(values_.lastOf(number), line, now[homes_.lastOf(home)]);
            uint8_t isTrue = 0;
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT && isLast; ++channel)
                isTrue |= values_.isTrue(NUR_CHANNEL_COUNT * number + channel, line,
                                         now[NUR_CHANNEL_COUNT * home + channel])
                          << channel;
            channels_[pc * homes_.size() + home] = isTrue;
        }
    }

    // The line that is about to assign has done so before. What stands since then, or since the
    // code runs straight on, may already count on the new value: that of the next copy of a
    // function or loop, or the next part of a struct.
    void hide(uint32_t home, uint32_t start, uint32_t pc) {
        // If the code runs straight from pc 10, the last assignment was at 14 and this one is at
        // 18, then 15 to 18 are cleared. The pc itself is included, as the new value is not there
        // until it has run.
        for (uint32_t i = std::max(start, unsure_[home]); i <= pc; ++i)
            channels_[i * homes_.size() + home] = 0;
    }

    const DebugValues& values_;
    Homes homes_;
    // A mask of true channels for each pc and home.
    Vector<uint8_t> channels_;
    Vector<uint32_t> unsure_;  // where that begins
};

// A debugger takes as many channels as the variable has components for these, in their order, and
// fewer for those of the same name.
uint32_t placedChannels(const TZC_DI_VARIABLE_LOCATION& place, uint32_t all, uint32_t channels) {
    // For a variable in xy (3) that lies in zw (12), the place gets 12 if both are true. If only x
    // is, the result is 0, since the shift cannot be told for a part. Without a shift, x alone
    // gives 1.
    if (place.isRegister && place.channelMask && channels == all) return place.channelMask;
    const bool isShifted = place.isRegister && place.channelMask && place.channelMask != all;
    return isShifted ? 0 : channels;
}

bool isSamePlace(const TZC_DI_VARIABLE_LOCATION& a, const TZC_DI_VARIABLE_LOCATION& b) {
    return a.isRegister == b.isRegister && a.regFirst == b.regFirst &&
           a.offsetStart == b.offsetStart && a.channelMask == b.channelMask;
}

// While there is debug information, nobody else gets a place that a variable has had. So each is
// looked at from the first instruction to the last.
void addTruePlaces(TZC_DI_CONTEXT* info, uint16_t index, TZC_DI_VARIABLE_LOCATION place,
                   const TrueChannels& known, uint32_t pcCount) {
    // A copy, as tzcDIAddPlace() works on the same debug information.
    const TZC_DI_SW_LOCATION source = info->swLocs[index];
    const uint32_t all = source.channelMask ? source.channelMask : NUR_ENABLE_XYZW + 0u;
    const auto channelsAt = [&](uint32_t pc) {
        return placedChannels(place, all, known.at(pc, source, place));
    };
    // Reads pc 0 without asking, so there must be at least one instruction; keepTruePlaces() sees
    // to that.
    uint32_t channels = channelsAt(0);
    for (uint32_t start = 0, pc = 1; start < pcCount; ++pc) {
        // At the end comes a value that no mask can have, so the last range is closed as well.
        // Masks 0, 7, 7, 3 give the ranges 1 to 2 with 7 and 3 to 3 with 3.
        const uint32_t next = pc < pcCount ? channelsAt(pc) : UINT32_MAX;
        if (next == channels) continue;
        TZC_DI_HW_LOCATION range = {.startPc = static_cast<uint16_t>(start),
                                    .endPc = static_cast<uint16_t>(pc - 1),
                                    .place = place};
        range.place.channelMask = static_cast<uint16_t>(channels);
        // Where nothing is true, no range is made. If there is no memory for one, the debugger
        // knows a place less, but the compile goes on.
        if (channels) (void)tzcDIAddPlace(info, index, range);
        channels = next;
        start = pc;
    }
}

TZC_ERR splitPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    TZC_DI_CONTEXT* info = ctx->shader->debugInfo;
    TrueChannels known(*debugValuesOf(ctx->shader), mm);
    // Has to come before the old places are cleared, since the homes are found from them.
    TZC_TRY(known.find(ctx, mm));
    Vector<TZC_DI_HW_LOCATION> ranges(mm);
    Vector<uint16_t> firsts(mm);
    // The lists are copied in their order, so the indices in `next` and firstHWLoc hold for the
    // copies too.
    for (const TZC_DI_HW_LOCATION& range : std::span(info->hwLocs, info->hwLocCount))
        TZC_TRY(ranges.push(range));
    for (const TZC_DI_SW_LOCATION& source : std::span(info->swLocs, info->swLocCount))
        TZC_TRY(firsts.push(source.firstHWLoc));
    tzcDIClearHWLocs(info);

    // Pcs in a location have 16 bits. With this limit the last endPc is 65534 at most, and later
    // instructions get no place.
    const uint32_t pcCount = std::min<uint32_t>(ctx->pc, UINT16_MAX);
    for (uint16_t index = 0; index < info->swLocCount; ++index) {
        const TZC_DI_VARIABLE_LOCATION* last = nullptr;
        for (uint16_t i = firsts[index]; i != TZC_DI_NONE; i = ranges[i].next) {
            const TZC_DI_VARIABLE_LOCATION* place = &ranges[i].place;
            // Uniforms, and what lies in no register, were not followed; their places are taken
            // over as they were.
            if (!hasRegisters(info->swLocs[index])) {
                (void)tzcDIAddPlace(info, index, ranges[i]);
            } else if (!last || !isSamePlace(*last, *place)) {
                addTruePlaces(info, index, *place, known, pcCount);
            }
            last = place;
        }
    }
    return TZC_OK;
}

}  // namespace

// For a register that no location names, gives that of the variable its value was copied to, at
// the same distance from the start: if the source starts at 20 and the copy at 8, register 21
// becomes 9. Without such a copy the register comes back unchanged.
uint32_t registerToShow(NUR_Shader* shader, uint32_t reg) {
    const DebugValues* values = debugValuesOf(shader);
    const NUR_Symbol* symbol =
        values && !values->regs.contains(reg) ? NUR_Shader_FindVirRegSymbol(shader, reg) : nullptr;
    const NUR_Symbol* variable = symbol ? variableOf(symbol) : nullptr;
    const uint32_t* shown = variable ? values->copies.find(variable->id) : nullptr;
    return shown ? *shown + reg - variable->firstVirReg : reg;
}

TZC_ERR keepTruePlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    const DebugValues* values = debugValuesOf(ctx->shader);
    // Without noted values, registers to follow or any code, the places stay as they are.
    return values && !values->regs.empty() && ctx->pc ? splitPlaces(ctx, mm) : TZC_OK;
}

}  // namespace tzc

using namespace tzc;

void TZC_NOTEVALUES_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_BUDDY;
    property->levelMask |= TZC_PASS_LEVEL_FIRST;
}

uint32_t TZC_NOTEVALUES_NeedRun(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    // The last condition lets it run once for a shader, since later passes may have changed the
    // code from which the truth was taken.
    return shader->debugInfo && shader->mainFunction && !debugValuesOf(shader);
}

TZC_ERR TZC_NOTEVALUES_Perform(TZC_PASS_WORKER* worker) {
    // The memory of the worker serves only while the code is followed; what has to last is put
    // into the shader's pool by makeValues().
    return noteAssignments(shaderOf(worker), worker->mm);
}
