// Finds in the machine code where, and for how long, each variable has the value that it has in the
// source at the same line.
#include "codegen/debug/held_values.h"
#include "codegen/debug_locations.h"
#include "codegen/debug_values.h"
#include "nur/shader/code_history.h"
#include "nur/shader/inner_state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/swizzle.h"

using namespace tzc;

namespace {

// The homes of the registers of variables: the hardware registers, and the slots in memory, to
// which they were allocated. A register may have several, each for a while.
class Homes : public AnyValue {
  public:
    Homes(TZC_MM* mm, const DebugValues& values, CodeHistory& history)
        : values_(values),
          history_(history),
          calls_(history.names),
          slots_(mm),
          regs_(mm),
          lastOfReg_(mm),
          computed_(mm),
          all_(mm) {}

    // Collects the homes from the hardware ranges that debug information lists for each location
    // in registers. It has to run before the other methods, since the size of the state and the
    // position of each word in it follow from the number of homes.
    TZC_ERR find(const NUR_Shader* shader) {
        const TZC_DI_CONTEXT* info = shader->debugInfo;
        // Registers of inputs flagged as unused go into computed_, and begin() passes over them,
        // so their homes do not start with the value of the input.
        for (const uint32_t id : idsOf(shader->attributes)) {
            const NUR_Symbol* input = symbolAt(shader, id);
            for (uint32_t reg = input->firstVirReg; reg < input->endVirReg; ++reg)
                if (input->flags & NUR_SYMFLAG_UNUSED) TZC_TRY(computed_.set(reg));
        }
        for (const TZC_DI_SW_LOCATION& source : std::span(info->swLocs, info->swLocCount)) {
            if (!hasRegisters(source)) continue;
            // The ranges of a location are a list linked by index and ended by TZC_DI_NONE. One
            // range covers all registers of the location in a row, so the distance from regFirst
            // tells add() which slot belongs to a register in memory.
            for (uint16_t i = source.firstHWLoc; i != TZC_DI_NONE; i = info->hwLocs[i].next) {
                const TZC_DI_VARIABLE_LOCATION& place = info->hwLocs[i].place;
                for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
                    TZC_TRY(add(place, reg, reg - source.regFirst));
            }
        }
        return TZC_OK;
    }

    uint32_t size() const { return all_.size(); }
    // One word for the whole variable, behind the four words of each home. All homes of all its
    // registers share it, so a write through one of them is seen by the others.
    uint32_t lastOf(uint32_t home) const {
        return NUR_CHANNEL_COUNT * size() + values_.variables[all_[home].number];
    }
    // The last value is the set of functions that the instruction before may come from.
    uint32_t valueCount() const { return lastFunction() + 1; }
    uint32_t sourceOf(uint32_t home) const { return all_[home].number; }
    // A register has at most one home among the hardware registers, so the register alone finds it
    // and the place's own number is not looked at. In memory it may have several, and the slot
    // chooses among them.
    uint32_t at(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t index) const {
        return place.isRegister ? regs_.get(reg) : homeIn(slotOf(place, index), reg);
    }

    // Calls visit(home, isCertain). A variable in memory passes through registers that serve one
    // instruction; these do not count.
    template <class Visit>
    void forEachWritten(const NUR_Inst* inst, const Visit& visit) {
        const NUR_Operand* dest = inst->dest;
        if (!dest || !namesSymbol(dest->kind) || isOwnCopy(inst)) return;
        if (inst->opcode == NUR_OP_STORE_S && isBase(inst->src[0])) {
            if (isIndexedSlot(inst)) return visitArrayInMemory(inst->src[2], visit);
            if (storesWhatWasThere(inst)) return;
            // Offsets are in bytes and a slot has 16 of them, so offset 40 lies in slot 2. Several
            // registers may have homes in one slot; all are visited, and apply() sorts out with
            // storesAnother() those the store does not mean.
            const uint32_t slot = numberIn(inst, 1) / kSlotSize;
            for (uint32_t i = slots_.get(slot, NUR_NONE); i != NUR_NONE; i = all_[i].nextInSlot)
                visit(i, true);
        } else if (storedDataOf(inst)) {
            return;
        } else if (isBase(dest)) {
            // The offset of an array in memory, to which an index is added.
            if (inst->srcCount == 3 && numberIn(inst, 2) != NUR_NONE)
                arrayOffset_ = numberIn(inst, 2);
        } else if (firstRegOf(dest->symbol) != NUR_NONE) {
            // With a constant index the one register that is written is known. With an index known
            // only at run time, each register of the variable may be the one, so all their homes
            // are visited as uncertain, and their older origins stay possible.
            const auto [first, end] = regsOf(dest->symbol);
            const bool isCertain = !hasRunTimeIndex(dest);
            const uint32_t reg =
                firstRegOf(dest->symbol) + static_cast<uint32_t>(constantOffsetOf(dest));
            for (uint32_t i = isCertain ? reg : first; i < (isCertain ? reg + 1 : end); ++i)
                if (const uint32_t* home = regs_.find(i)) visit(*home, isCertain);
        }
    }

    // The other homes of its register, which an assignment leaves with an older value.
    template <class Visit>
    void forEachOther(uint32_t home, const Visit& visit) const {
        // Siblings form a ring, so the walk starts behind the given home and ends on reaching it
        // again. A home without others is its own sibling, and nothing is visited.
        for (uint32_t i = all_[home].sibling; i != home; i = all_[i].sibling) visit(i);
    }
    // Calls visit(home, loss).
    template <class Visit>
    void forEachLost(const NUR_Inst* inst, const Visit& visit) const {
        // The subtraction is unsigned: a register below firstReg wraps to a huge number and fails
        // the comparison, so one test checks both ends. Losses on the way of a jump are left to
        // turn().
        history_.forEach(inst, [&](const CodeHistory::Lost& lost) {
            for (uint32_t home = 0; home < size() && !lost.isOnWay; ++home)
                if (all_[home].reg - lost.firstReg < lost.regCount) visit(home, lost);
        });
    }
    bool changesOnWay(const NUR_Inst* jump) const { return history_.hasLost(jump); }
    // Handles what is lost only when the jump is taken. The homes then lack an assignment that the
    // source has made, so the channels concerned become unknown, whatever they had before.
    void turn(const NUR_Inst* jump, Origins* state) const {
        history_.forEach(jump, [&](const CodeHistory::Lost& lost) {
            for (uint32_t home = 0; home < size() && lost.isOnWay; ++home)
                for (const uint32_t channel :
                     Channels(all_[home].reg - lost.firstReg < lost.regCount ? lost.channels : 0))
                    state[NUR_CHANNEL_COUNT * home + channel] = kUnknown;
        });
    }
    void arrive(const NUR_Inst* inst, Origins* state) const { lose(inst, false, state); }
    void depart(const NUR_Inst* inst, Origins* state) const { lose(inst, true, state); }
    // An assignment that passes have removed leaves the home with an older value than the source
    // has, so its origin becomes unknown. Losses in front of the instruction count on arrival,
    // those behind it on departure. Where isKept() holds for the line, the state stays as it is.
    void lose(const NUR_Inst* inst, bool isBehind, Origins* state) const {
        forEachLost(inst, [&](uint32_t home, const CodeHistory::Lost& lost) {
            for (const uint32_t channel : Channels(lost.isBehind == isBehind ? lost.channels : 0))
                if (!isKept(NUR_CHANNEL_COUNT * all_[home].number + channel, lost.location))
                    state[NUR_CHANNEL_COUNT * home + channel] = kUnknown;
        });
    }
    void apply(const NUR_Inst* inst, Origins* state) {
        // This has to come before the writes: it may clear the homes of the whole function, and
        // would otherwise erase what this very instruction gives them.
        beginFunction(values_.functionOf(inst->sourceLocation), state);
        const Origins ahead = calls_.isInFront(inst) ? kAhead : 0;
        forEachWritten(inst, [&](uint32_t home, bool isCertain) {
            const uint32_t number = all_[home].number;
            if (!isCertain &&
                !values_.mayBeChosen(number, inst->dest->swizzle, inst->sourceLocation))
                return;
            // The variable now has its new value in this home alone. Its other homes still hold
            // the old one, so the written channels become unknown there, even if the write to this
            // home is uncertain.
            forEachOther(home, [&](uint32_t other) {
                for (const uint32_t channel : Channels(inst->dest->swizzle))
                    state[NUR_CHANNEL_COUNT * other + channel] = kUnknown;
            });
            const bool isAnother = storesAnother(inst, home);
            // Whether it may keep a value that was wrong already.
            const auto isOutdated = [&](uint32_t channel) {
                // In memory it is the instruction before the store that computes the value, so
                // that one is asked whether it may leave a channel alone. If it may, the old value
                // can survive the write, and an old value that was not true for this line must not
                // be taken for the line's own.
                const NUR_Inst* writer = inst->opcode == NUR_OP_STORE_S ? inst->prev : inst;
                return writer && mayLeaveAlone(writer, channel) &&
                       !values_.isTrue(NUR_CHANNEL_COUNT * number + channel, inst->sourceLocation,
                                       state[NUR_CHANNEL_COUNT * home + channel]);
            };
            const auto isOthers = [&](uint32_t channel) {
                const uint32_t component = NUR_CHANNEL_COUNT * all_[home].reg + channel;
                return isAnother ||
                       givesAnother(values_, history_.names, NUR_CHANNEL_COUNT * number + channel,
                                    {nullptr, component, inst->sourceLocation});
            };
            // A certain write replaces the origins, an uncertain one adds to them. If a channel
            // has bit 5 (32) and the line has bit 3 (8), the first gives 8 and the second 40,
            // which isTrue() accepts only if both lines are allowed.
            for (const uint32_t channel : Channels(inst->dest->swizzle))
                if (!isKept(NUR_CHANNEL_COUNT * number + channel, inst->sourceLocation))
                    mark(
                        state[NUR_CHANNEL_COUNT * home + channel],
                        isOthers(channel) || isOutdated(channel)
                            ? kUnknown
                            : originOf(NUR_CHANNEL_COUNT * number + channel, inst->sourceLocation) |
                                  ahead,
                        isCertain);
            // This word is replaced even when the write is uncertain: whichever element was
            // chosen, this line is the last to assign to the variable.
            state[lastOf(home)] = originOf(values_.lastOf(number), inst->sourceLocation);
        });
    }
    void begin(Origins* state) const {
        // Only homes among the hardware registers begin with the values of inputs. A home in
        // memory has nothing until a store fills it.
        for (const auto& [reg, home] : regs_) {
            const uint32_t number = all_[home].number;
            // Computed registers are left out too, so they count as unwritten until an instruction
            // writes them.
            if (!values_.isInput[number] || computed_.contains(reg)) continue;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
                state[NUR_CHANNEL_COUNT * home + i] =
                    originOf(NUR_CHANNEL_COUNT * number + i, DebugValues::kGiven);
            state[lastOf(home)] = originOf(values_.lastOf(number), DebugValues::kGiven);
        }
    }

  private:
    static constexpr uint32_t kSlotSize = 16;

    uint32_t lastFunction() const { return NUR_CHANNEL_COUNT * size() + values_.variableCount; }

    // An inlined copy of a function must not see the values that the copy before it has left.
    void beginFunction(uint32_t function, Origins* state) const {
        if (function >= DebugValues::kMaxFunctions) return;
        // Where ways meet, the word may have the bits of several functions. If function 2 is
        // shared and called by function 0, callers is 1. Coming from function 0, the word is 1 and
        // the homes are cleared. Coming back from function 4, which it calls itself, the word is
        // 16, and 16 & 1 is 0, so its values stay.
        const Origins before = std::exchange(state[lastFunction()], Origins{1} << function);
        if (!values_.isShared(function) || !(before & values_.callees[function].callers)) return;
        for (uint32_t home = 0; home < size(); ++home) {
            // Only variables that this function alone assigns to are cleared. Others may have got
            // their value from the caller or from another function, and that is still good here.
            if (values_.owners[values_.variables[all_[home].number]] != function) continue;
            std::fill_n(&state[NUR_CHANNEL_COUNT * home], NUR_CHANNEL_COUNT, kUnwritten);
            state[lastOf(home)] = kUnwritten;
        }
    }

    struct Home {
        uint32_t reg, number;
        uint32_t sibling;     // the next one of the same register, in a ring
        uint32_t nextInSlot;  // of the same slot in memory, or NUR_NONE
    };

    bool isKept(uint32_t component, uint32_t location) const {
        return values_.equals.keeps.get({component, location});
    }
    // The slot counts from the start of the memory: with offsetStart 32, the register at index 1
    // lies in slot 3.
    static uint32_t slotOf(const TZC_DI_VARIABLE_LOCATION& place, uint32_t index) {
        return place.offsetStart / kSlotSize + index;
    }
    bool isBase(const NUR_Operand* operand) const {
        return operand->flags & NUR_OPNDFLAG_HAS_HW_REG && operand->hwRegister == values_.baseReg;
    }
    // Recognizes a load, a copy and a store in direct succession that return a value to the offset
    // it came from. The slot is the same afterwards, so this is no assignment, and the origins
    // must not change to the line of the store.
    static bool storesWhatWasThere(const NUR_Inst* store) {
        const NUR_Inst* move = store->prev;
        const NUR_Inst* load = move && isOwnCopy(move) ? move->prev : nullptr;
        return load && load->opcode == NUR_OP_LOAD_S && !isIndexedSlot(load) &&
               numberIn(load, 1) == numberIn(store, 1);
    }
    // Whether the store writes another variable, which shares the slot but has channels of its own.
    bool storesAnother(const NUR_Inst* inst, uint32_t home) const {
        // The owner of the stored data is compared with the home. Data that belongs to no known
        // variable, such as a temporary, gives false, and the store then counts as an assignment
        // to the home.
        const NUR_Operand* data = inst->opcode == NUR_OP_STORE_S ? inst->src[2] : nullptr;
        if (!data || !namesSymbol(data->kind)) return false;
        const auto [first, end] = regsOf(data->symbol);
        const uint32_t reg = all_[home].reg;
        return values_.regs.contains(first) && (reg < first || reg >= end);
    }
    // The half-open range of registers of the whole variable, when the symbol stands for one
    // register of it. The maximum makes sure that there is at least one register, even if
    // endVirReg does not lie behind the first.
    static std::pair<uint32_t, uint32_t> regsOf(const NUR_Symbol* symbol) {
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        if (variable) symbol = variable;
        return {firstRegOf(symbol), std::max(symbol->endVirReg, firstRegOf(symbol) + 1)};
    }

    TZC_ERR add(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t index) {
        const uint32_t slot = slotOf(place, index);
        // Several ranges may name the same place, and a register that is already known there needs
        // no second home. For hardware registers the first range counts, since one home per
        // register is kept.
        if (place.isRegister ? regs_.contains(reg) : homeIn(slot, reg) != NUR_NONE) return TZC_OK;
        // The number of the home is taken before the home exists, so the push at the end must
        // follow with no other push between; the maps already refer to it.
        const uint32_t home = all_.size();
        const uint32_t next = place.isRegister ? NUR_NONE : slots_.get(slot, NUR_NONE);
        TZC_TRY(place.isRegister ? regs_.set(reg, home) : slots_.set(slot, home));
        const uint32_t* other = lastOfReg_.find(reg);
        // Inserts the home into the ring behind the last one of its register. If homes 0, 3 and 5
        // are added in turn, 0 first points to itself, then the ring is 0, 3, and finally 0, 3, 5
        // and back to 0.
        const uint32_t sibling = other ? std::exchange(all_[*other].sibling, home) : home;
        TZC_TRY(lastOfReg_.set(reg, home));
        return all_.push({reg, values_.regs.get(reg), sibling, next});
    }
    uint32_t homeIn(uint32_t slot, uint32_t reg) const {
        uint32_t home = slots_.get(slot, NUR_NONE);
        while (home != NUR_NONE && all_[home].reg != reg) home = all_[home].nextInSlot;
        return home;
    }

    template <class Visit>
    void visitArrayInMemory(const NUR_Operand* data, const Visit& visit) const {
        if (!namesSymbol(data->kind)) return;
        const auto [first, end] = regsOf(data->symbol);
        // Uses the offset noted by the latest instruction that computed an address from the base
        // register, so that one has to be visited before the store. The registers of the array lie
        // in consecutive slots from there, and any of them may be written, hence none is certain.
        const uint32_t slot = arrayOffset_ / kSlotSize;
        for (uint32_t i = 0; i < end - first; ++i) {
            for (uint32_t home = slots_.get(slot + i, NUR_NONE); home != NUR_NONE;
                 home = all_[home].nextInSlot)
                if (first <= all_[home].reg && all_[home].reg < end) visit(home, false);
        }
    }

    // A line has a bit number of its own for each component. A line without one cannot be told
    // from others and becomes kUnknown, which isTrue() rejects.
    Origins originOf(uint32_t source, uint32_t line) const {
        const uint32_t* known = values_.lines.find({source, line});
        return known ? Origins{1} << *known : kUnknown;
    }

    const DebugValues& values_;
    CodeHistory& history_;
    CallsAhead calls_;
    Map<uint32_t, uint32_t> slots_;  // by slot in memory, its last home
    Map<uint32_t, uint32_t> regs_;   // by register, its home among the hardware registers
    Map<uint32_t, uint32_t> lastOfReg_;
    Set<uint32_t> computed_;  // the registers of inputs that are not there from the start
    Vector<Home> all_;
    // In bytes; set by forEachWritten() at the computation of an address and read at the indexed
    // store that follows.
    uint32_t arrayOffset_ = 0;
};

// For each machine instruction and home, the components that have the value of the source.
class TrueChannels {
  public:
    TrueChannels(const DebugValues& values, CodeHistory& history, TZC_MM* mm)
        : values_(values), history_(history), homes_(mm, values, history), channels_(mm) {}

    TZC_ERR find(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
        TZC_TRY(homes_.find(ctx->shader));
        // One byte for each pair of pc and home, with the homes of one pc side by side. It starts
        // after homes_.find(), which settles how many there are.
        TZC_TRY(channels_.resize(uint64_t{ctx->pc} * homes_.size()));
        const auto look = [&](const NUR_Inst* inst, const Origins* now, bool isBefore) {
            // Only the state before an instruction is noted, and all machine instructions it
            // expands to get the same one. What it writes thus counts from the next instruction
            // on.
            for (uint32_t i = 0; i < inst->machineCodeCount && isBefore; ++i)
                add(ctx->entries[inst->id].pc + i, inst, now);
            return TZC_OK;
        };
        const TZC_ERR err = ValueFlow<Homes>(mm, homes_.valueCount(), homes_)
                                .follow(ctx->shader->mainFunction, look);
        // Half-finished results could claim values that are wrong, so on failure no channel counts
        // as true. Running out of resources is then no error for the compile: the variables merely
        // lose these places.
        if (err) std::ranges::fill(channels_, 0);
        return err == TZC_ERR_OUT_OF_RESOURCES ? TZC_OK : err;
    }

    // The components that are right in all registers of a variable.
    uint32_t at(uint32_t pc, const TZC_DI_SW_LOCATION& source,
                const TZC_DI_VARIABLE_LOCATION& place) const {
        // A mask of zero stands for all four components. A component counts only if it is true in
        // each register, because one range describes all of them together.
        uint32_t channels = source.channelMask ? source.channelMask : NUR_ENABLE_XYZW + 0u;
        for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
            channels &=
                channels_[pc * homes_.size() + homes_.at(place, reg, reg - source.regFirst)];
        return channels;
    }

  private:
    void add(uint32_t pc, const NUR_Inst* inst, const Origins* now) {
        const uint32_t line = inst->sourceLocation;
        for (uint32_t home = 0; home < homes_.size(); ++home) {
            const uint32_t number = homes_.sourceOf(home);
            // If the last assignment to any part of the variable is not one that the line allows,
            // no component counts, even if its own origins look right. This catches an array
            // element left over from the iteration before.
            const bool isLast =
                values_.isTrue(values_.lastOf(number), line, now[homes_.lastOf(home)]);
            uint8_t isTrue = 0;
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT && isLast; ++channel) {
                const uint32_t component = NUR_CHANNEL_COUNT * number + channel;
                const Origins origins = now[NUR_CHANNEL_COUNT * home + channel];
                const bool isSure =
                    values_.isTrue(component, line, origins) &&
                    !isAheadOfCall(values_, history_.names, inst, component, origins);
                isTrue |= isSure << channel;
            }
            channels_[pc * homes_.size() + home] = isTrue;
        }
    }

    const DebugValues& values_;
    CodeHistory& history_;
    Homes homes_;
    Vector<uint8_t> channels_;
};

// The channel mask to report. When it has as many channels as the variable has components, a
// debugger takes the channels for the components in their order; when fewer, it goes by their
// names.
uint32_t placedChannels(const TZC_DI_VARIABLE_LOCATION& place, uint32_t all, uint32_t channels) {
    // Take a variable with two components (mask 3) that lies in channels z and w (mask 12). With
    // both true the result is 12, and the debugger takes them in order. With only the first true
    // the result is 0, since naming z or w would show it as the wrong component.
    if (place.isRegister && place.channelMask && channels == all) return place.channelMask;
    const bool isShifted = place.isRegister && place.channelMask && place.channelMask != all;
    return isShifted ? 0 : channels;
}

bool isSamePlace(const TZC_DI_VARIABLE_LOCATION& a, const TZC_DI_VARIABLE_LOCATION& b) {
    return a.isRegister == b.isRegister && a.isConstant == b.isConstant &&
           a.regFirst == b.regFirst && a.offsetStart == b.offsetStart &&
           a.channelMask == b.channelMask;
}

// Where a debugger finds as much as can be of a software location: where its register lies, as long
// as that has been written by the right lines, or wherever else its value surely is.
class Finder {
  public:
    Finder(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm)
        : ctx_(ctx),
          info_(ctx->shader->debugInfo),
          values_(*debugValuesOf(ctx->shader)),
          history_(*historyOf(ctx->shader)),
          mm_(mm),
          known_(values_, history_, mm),
          held_(values_, history_, mm),
          places_(mm) {}

    // The order matters: held_ needs all homes before its search, the cuts need its results, and
    // known_ collects its homes from the locations as they are after the cuts.
    TZC_ERR find() {
        for (const TZC_DI_SW_LOCATION& source : std::span(info_->swLocs, info_->swLocCount)) {
            for (uint16_t i = source.firstHWLoc; i != TZC_DI_NONE && hasRegisters(source);
                 i = info_->hwLocs[i].next) {
                const TZC_DI_VARIABLE_LOCATION& place = info_->hwLocs[i].place;
                for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
                    TZC_TRY(held_.addHome(reg, place, reg - source.regFirst, componentsOf(source)));
            }
        }
        TZC_TRY(held_.find(ctx_));
        // What lies apart is told apart.
        for (uint16_t index = 0; index < info_->swLocCount; ++index) {
            // The location is read anew at each use, because a cut changes it: the second test has
            // to see the registers that the first cut has left.
            const auto source = [&] { return info_->swLocs[index]; };
            if (!hasRegisters(source())) continue;
            if (source().regFirst < source().regLast && isHeld(source()) &&
                !tzcDICutSWLoc(info_, index, static_cast<uint16_t>(source().regFirst + 1)))
                return TZC_ERR_OUT_OF_MEMORY;
            // The lowest bit of the mask: 6 & -6 is 2, so y is cut from yz. A mask of zero gives
            // zero, and such a location is not cut by channels.
            const auto first = static_cast<uint16_t>(source().channelMask & -source().channelMask);
            if (source().regFirst == source().regLast && first && isApart(source()) &&
                !tzcDICutSWLocChannels(info_, index, first))
                return TZC_ERR_OUT_OF_MEMORY;
        }
        return known_.find(ctx_, mm_);
    }

    // `ranges` begin with the first one of the software location.
    TZC_ERR addPlaces(uint16_t index, std::span<const TZC_DI_HW_LOCATION> ranges, uint16_t first) {
        const TZC_DI_SW_LOCATION source = info_->swLocs[index];
        places_.clear();
        for (uint16_t i = first; i != TZC_DI_NONE; i = ranges[i].next) {
            const TZC_DI_VARIABLE_LOCATION& place = ranges[i].place;
            if (places_.empty() || !isSamePlace(places_.back(), place))
                TZC_TRY(places_.push(place));
        }
        // Debug information has 16 bits for a pc, so code beyond that gets no places.
        const uint32_t pcCount = std::min<uint32_t>(ctx_->pc, UINT16_MAX);
        TZC_DI_VARIABLE_LOCATION now = bestAt(0, source);
        for (uint32_t start = 0, pc = 1; start < pcCount; ++pc) {
            // Behind the last instruction stands an empty place, which closes the last range. If
            // the best places are A, A, B, the first range runs from 0 to 1 and the second from 2
            // to 2, as endPc is inclusive.
            const TZC_DI_VARIABLE_LOCATION next =
                pc < pcCount ? bestAt(pc, source) : TZC_DI_VARIABLE_LOCATION{};
            if (pc < pcCount && isSamePlace(next, now)) continue;
            // An empty mask means that nothing true is known for these instructions, so they are
            // left as a gap. A range that cannot be added does not fail the compile.
            if (now.channelMask)
                (void)tzcDIAddPlace(info_, index,
                                    {.startPc = static_cast<uint16_t>(start),
                                     .endPc = static_cast<uint16_t>(pc - 1),
                                     .place = now});
            now = next;
            start = pc;
        }
        return TZC_OK;
    }

  private:
    static uint32_t componentsOf(const TZC_DI_SW_LOCATION& source) {
        return source.channelMask ? source.channelMask : NUR_ENABLE_XYZW + 0u;
    }
    // How many of the register's components are found at all.
    uint32_t countHeld(uint32_t pc, uint32_t reg, uint32_t components) const {
        // A register without a number belongs to no noted variable and has no entries in held_, so
        // it counts as zero.
        const uint32_t* known = values_.regs.find(reg);
        uint32_t count = 0;
        for (const uint32_t component : Channels(known ? components : 0)) {
            const HeldValues::Place place = held_.at(pc, NUR_CHANNEL_COUNT * *known + component);
            count += place != HeldValues::kUnknown && place != HeldValues::kNowhere;
        }
        return count;
    }
    bool isHeld(const TZC_DI_SW_LOCATION& source) const {
        for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg)
            for (uint32_t pc = 0; pc < ctx_->pc; ++pc)
                if (countHeld(pc, reg, componentsOf(source))) return true;
        return false;
    }

    // Whether one place does not have all components of the register that some places have.
    bool isApart(const TZC_DI_SW_LOCATION& source) const {
        const uint32_t reg = source.regFirst, all = componentsOf(source);
        // With x in one register and y in another, two components are held but the best single
        // place has one. Only a location for each of them can then show both.
        for (uint32_t pc = 0; pc < ctx_->pc; ++pc)
            if (countHeld(pc, reg, all) > channelCount(heldAt(pc, reg, all).channelMask))
                return true;
        return false;
    }

    // The components that no place has in all registers, whatever line has written there last.
    uint32_t goneAt(uint32_t pc, const TZC_DI_SW_LOCATION& source) const {
        uint32_t gone = 0;
        for (uint32_t reg = source.regFirst; reg <= source.regLast; ++reg) {
            const uint32_t* number = values_.regs.find(reg);
            // Only kNowhere rules a component out. kUnknown says merely that the search did not
            // find the value, and the home may still be right by its origins.
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT && number; ++i)
                gone |= (held_.at(pc, NUR_CHANNEL_COUNT * *number + i) == HeldValues::kNowhere)
                        << i;
        }
        return gone;
    }

    // With debug information, a place that a variable has had is given to nobody else. So it is
    // examined at all instructions, not only while the variable was live.
    TZC_DI_VARIABLE_LOCATION bestAt(uint32_t pc, const TZC_DI_SW_LOCATION& source) const {
        const uint32_t all = componentsOf(source);
        TZC_DI_VARIABLE_LOCATION best = {};
        const uint32_t gone = goneAt(pc, source);
        for (TZC_DI_VARIABLE_LOCATION place : places_) {
            place.channelMask = static_cast<uint16_t>(
                placedChannels(place, all, known_.at(pc, source, place) & ~gone));
            // Only a strictly better place replaces the current one, so the first in the list wins
            // a tie.
            if (channelCount(place.channelMask) > channelCount(best.channelMask)) best = place;
        }
        // What held_ knows is about single registers and cannot describe several in one range.
        if (source.regFirst != source.regLast) return best;
        const TZC_DI_VARIABLE_LOCATION held = heldAt(pc, source.regFirst, all);
        // While a vector gets its components one by one, the others still have their old values.
        const auto both = static_cast<uint16_t>(best.channelMask | held.channelMask);
        // The mask is set equal for the comparison, so that only the register or slot decides. If
        // the home has x (1) and the other search finds y (2) in the same register, the result is
        // xy (3). Channels outside the variable's own mask go by order and not by name, so they
        // are not mixed in.
        TZC_DI_VARIABLE_LOCATION place = held;
        place.channelMask = best.channelMask;
        if (!(both & ~all) && isSamePlace(place, best)) best.channelMask = both;
        // On a tie the held place wins.
        return channelCount(held.channelMask) >= channelCount(best.channelMask) ? held : best;
    }

    // Of the places that have components of the register, the one with most of them. A debugger
    // can take them in their order when all are there, else only by their names.
    TZC_DI_VARIABLE_LOCATION heldAt(uint32_t pc, uint32_t reg, uint32_t all) const {
        const uint32_t* known = values_.regs.find(reg);
        if (!known) return {};
        const uint32_t first = NUR_CHANNEL_COUNT * *known;
        HeldValues::Place best = HeldValues::kNowhere;
        uint32_t bestChannels = 0;
        for (const uint32_t component : Channels(all)) {
            const HeldValues::Place place = held_.at(pc, first + component);
            if (place == HeldValues::kUnknown || place == HeldValues::kNowhere) continue;
            // Each component's place proposes its register or slot as a candidate, which starts at
            // a multiple of four. The inner loop then counts what the candidate has of all
            // components.
            const uint32_t start = place.component - place.component % NUR_CHANNEL_COUNT;
            uint32_t inOrder = 0, byName = 0;
            bool isWhole = true;
            for (const uint32_t other : Channels(all)) {
                const HeldValues::Place there = held_.at(pc, first + other);
                const uint32_t channel = there.component - start;
                const bool isHere = there.kind == place.kind && channel < NUR_CHANNEL_COUNT;
                const uint32_t bit = isHere ? 1u << channel : 0;
                // A bit greater than all earlier ones together lies above the highest of them, so
                // this checks that every component is here and in ascending order. For xyz in
                // channels y, z and w the bits are 2, 4 and 8, and the mask is 14. If one is
                // missing, its bit is 0 and the test fails.
                isWhole &= bit > inOrder;
                inOrder |= bit;
                // Counts only a component that lies in the channel of its own name: y in channel y
                // stays, y in channel z is dropped.
                byName |= bit & 1u << other;
            }
            const uint32_t channels = isWhole ? inOrder : byName;
            if (channelCount(channels) <= channelCount(bestChannels)) continue;
            best = place;
            bestChannels = channels;
        }
        if (!bestChannels) return {};
        const auto narrow = [](uint32_t value) { return static_cast<uint16_t>(value); };
        const uint32_t number = best.component / NUR_CHANNEL_COUNT;
        if (best.kind != HeldValues::kMemory)
            return {.isRegister = 1,
                    .isConstant = best.kind == HeldValues::kConstantRegister,
                    .regFirst = narrow(number),
                    .regLast = narrow(number),
                    .channelMask = narrow(bestChannels)};
        constexpr uint32_t kSlotSize = 16;
        // The end of the slot must fit into 16 bits: slot 4094 ends at 65520 and can be told, slot
        // 4095 would end at 65536 and gets no place.
        if (kSlotSize * (number + 1) > UINT16_MAX) return {};
        return {.regFirst = narrow(values_.baseReg),
                .channelMask = narrow(bestChannels),
                .offsetStart = narrow(kSlotSize * number),
                .offsetEnd = narrow(kSlotSize * (number + 1))};
    }

    const TZC_MC_GEN_CONTEXT* ctx_;
    TZC_DI_CONTEXT* info_;
    const DebugValues& values_;
    CodeHistory& history_;
    TZC_MM* mm_;
    TrueChannels known_;
    HeldValues held_;
    Vector<TZC_DI_VARIABLE_LOCATION> places_;
};

TZC_ERR splitPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    TZC_DI_CONTEXT* info = ctx->shader->debugInfo;
    Finder finder(ctx, mm);
    // The search comes before the copies below, since it cuts locations, and firsts needs an entry
    // for each that exists afterwards.
    TZC_TRY(finder.find());
    // The old ranges are copied because the table is cleared and filled again. Their links are
    // indices, so they stay good within the copy as long as its order is that of the table.
    Vector<TZC_DI_HW_LOCATION> ranges(mm);
    Vector<uint16_t> firsts(mm);
    for (const TZC_DI_HW_LOCATION& range : std::span(info->hwLocs, info->hwLocCount))
        TZC_TRY(ranges.push(range));
    for (const TZC_DI_SW_LOCATION& source : std::span(info->swLocs, info->swLocCount))
        TZC_TRY(firsts.push(source.firstHWLoc));
    tzcDIClearHWLocs(info);
    const auto lastPc = static_cast<uint16_t>(std::min<uint32_t>(ctx->pc - 1, UINT16_MAX));

    for (uint16_t index = 0; index < info->swLocCount; ++index) {
        if (!hasRegisters(info->swLocs[index])) {
            for (uint16_t i = firsts[index]; i != TZC_DI_NONE; i = ranges[i].next) {
                // Locations outside the registers of variables are not examined; their places are
                // kept and stretched to the end of the code.
                ranges[i].endPc = lastPc;
                (void)tzcDIAddPlace(info, index, ranges[i]);
            }
        } else if (!historyOf(ctx->shader)->hasFailed()) {
            // With a history that has failed, nothing tells which assignments were lost, so
            // register variables get no places at all rather than doubtful ones.
            TZC_TRY(finder.addPlaces(index, {ranges.begin(), ranges.end()}, firsts[index]));
        }
    }
    return TZC_OK;
}

}  // namespace

bool tzc::isFlagInput(const NUR_Symbol* symbol) {
    // GLSL declares both of these built-in inputs as bool.
    return isNamed(symbol, NUR_NAME_GL_FRONT_FACING) ||
           isNamed(symbol, NUR_NAME_GL_HELPER_INVOCATION);
}

void tzc::noteBaseRegister(NUR_Shader* shader, uint32_t reg) {
    // The register has to be noted before keepTruePlaces() runs: stores to spilled variables are
    // recognized by it, and until then it is NUR_NONE. Without debug values there is nothing to
    // note.
    if (DebugValues* values = debugValuesOf(shader)) values->baseReg = reg;
}

uint32_t tzc::registerToShow(NUR_Shader* shader, uint32_t reg) {
    const DebugValues* values = debugValuesOf(shader);
    // A register that belongs to a noted variable is shown as it is. Only for others is it asked
    // whether their variable is a source that was copied to a noted one.
    const NUR_Symbol* symbol =
        values && !values->regs.contains(reg) ? NUR_Shader_FindVirRegSymbol(shader, reg) : nullptr;
    const NUR_Symbol* variable = symbol ? variableOf(symbol) : nullptr;
    const uint32_t* shown = variable ? values->copies.find(variable->id) : nullptr;
    // The copy keeps the order of the registers: if the variable begins at 40 and its copy at 12,
    // register 42 is shown as 14.
    return shown ? *shown + reg - variable->firstVirReg : reg;
}

TZC_ERR tzc::keepTruePlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    const DebugValues* values = debugValuesOf(ctx->shader);
    // Without instructions there is no last pc, and splitPlaces() would compute one below zero, so
    // it is entered only when there is code.
    return values && ctx->pc ? splitPlaces(ctx, mm) : TZC_OK;
}
