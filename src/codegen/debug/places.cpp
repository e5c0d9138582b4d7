// Finds in the machine code where, and for how long, each variable has the value that it has in the
// source at the same line.
#include <algorithm>

#include "codegen/debug/flow.h"
#include "codegen/debug_locations.h"
#include "codegen/debug_values.h"
#include "nur/shader/code_history.h"
#include "nur/shader/inner_state.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/swizzle.h"

using namespace tzc;

namespace {

// Which variables have their values in which places, while the machine code runs. A place, here a
// home, belongs to one register of the code: a hardware register, or a slot in memory. A register
// may have several, each for a while. Besides its own register, a variable may share that of
// another from the point on where the code has lost a copy between them.
class Homes {
  public:
    // What a component of a home may hold: the component of a register, whatever line has written
    // it, or that of a variable with the value of the source.
    struct Name {
        uint32_t reg;
        uint16_t channel, isVariable;
        bool operator==(const Name&) const = default;
    };
    struct Link {
        Name name;
        uint32_t place;  // the home's component, four to each
        uint32_t nextOfName, nextOfPlace;
        uint32_t pair;  // NUR_NONE when no debugger asks for it
    };
    // A register of a variable and a home that may have its value.
    struct Pair {
        uint32_t reg, home;
        uint32_t next;  // of the same register
    };

    Homes(TZC_MM* mm, const DebugValues& values, CodeHistory& history)
        : values_(values),
          history_(history),
          all_(mm),
          inSlots_(mm),
          ofRegs_(mm),
          links_(mm),
          known_(mm),
          ofNames_(mm),
          ofPlaces_(mm),
          pairs_(mm),
          ofVariables_(mm) {}

    TZC_ERR find(TZC_MM* mm) {
        Set<uint32_t> wanted(mm);
        for (const CodeHistory::Lost& lost : history_.all())
            if (lost.heir != NUR_NONE) TZC_TRY(wanted.set(lost.heir));
        for (const DebugValues::Storage& storage : values_.storages) {
            if (!storage.place.isRegister) baseReg_ = storage.place.regFirst;
            for (uint32_t i = 0; i < storage.regCount; ++i) {
                const uint32_t reg = storage.firstReg + i;
                if (values_.regs.contains(history_.shownBy(reg)) || wanted.contains(reg))
                    TZC_TRY(add(storage, i));
            }
        }
        return linkHeirs();
    }

    uint32_t valueCount() const { return lastFunction() + 1; }
    const Vector<Link>& links() const { return links_; }
    const Vector<Pair>& pairs() const { return pairs_; }
    uint32_t lastOf(uint32_t reg) const {
        return links_.size() + values_.variables[*values_.regs.find(reg)];
    }
    // Calls visit(pair).
    template <class Visit>
    void forEachPair(uint32_t reg, const Visit& visit) const {
        for (uint32_t i = ofVariables_.get(reg, NUR_NONE); i != NUR_NONE; i = pairs_[i].next)
            visit(i);
    }
    // That of another register, whose home lies `offset` behind the first one's.
    uint32_t neighbourOf(uint32_t pair, uint32_t offset) const {
        uint32_t found = NUR_NONE;
        const Home& first = all_[pairs_[pair].home];
        forEachPair(pairs_[pair].reg + offset, [&](uint32_t other) {
            const Home& home = all_[pairs_[other].home];
            if (home.isRegister == first.isRegister && home.position == first.position + offset &&
                home.shift == first.shift)
                found = other;
        });
        return found;
    }
    TZC_DI_VARIABLE_LOCATION placeOf(uint32_t pair, uint32_t regCount) const {
        const Home& home = all_[pairs_[pair].home];
        const auto narrow = [](uint32_t value) { return static_cast<uint16_t>(value); };
        if (home.isRegister)
            return {.isRegister = 1,
                    .regFirst = narrow(home.position),
                    .regLast = narrow(home.position + regCount - 1)};
        return {.regFirst = narrow(baseReg_),
                .offsetStart = narrow(home.position * kSlotSize),
                .offsetEnd = narrow((home.position + regCount) * kSlotSize)};
    }
    uint32_t shiftOf(uint32_t pair) const { return all_[pairs_[pair].home].shift; }

    // Calls visit(home, isCertain, isOwn), where another register may share a slot but has channels
    // of its own. A variable in memory passes through registers that serve one instruction; these
    // do not count.
    template <class Visit>
    void forEachWritten(const NUR_Inst* inst, const Visit& visit) {
        const NUR_Operand* dest = inst->dest;
        if (!dest || !namesSymbol(dest->kind) || isOwnCopy(inst)) return;
        if (inst->opcode == NUR_OP_STORE_S && isBase(inst->src[0])) {
            const NUR_Operand *offset = inst->src[1], *data = inst->src[2];
            if (offset->kind != NUR_OPND_IMMEDIATE) return visitArrayInMemory(data, visit);
            if (storesWhatWasThere(inst) || !namesSymbol(data->kind)) return;
            const auto [first, end] = regsOf(data->symbol);
            const auto slot = static_cast<uint32_t>(offset->immediate / kSlotSize);
            for (uint32_t i = inSlots_.get(slot, NUR_NONE); i != NUR_NONE; i = all_[i].next)
                visit(i, true, first <= all_[i].reg && all_[i].reg < end);
        } else if (storedDataOf(inst)) {
            return;
        } else if (isBase(dest)) {
            // The offset of an array in memory, to which an index is added.
            if (inst->srcCount == 3 && inst->src[2]->kind == NUR_OPND_IMMEDIATE)
                arrayOffset_ = inst->src[2]->immediate;
        } else if (firstRegOf(dest->symbol) != NUR_NONE) {
            const auto [first, end] = regsOf(dest->symbol);
            const bool isCertain = !hasRunTimeIndex(dest);
            const uint32_t reg =
                firstRegOf(dest->symbol) + static_cast<uint32_t>(constantOffsetOf(dest));
            for (uint32_t i = isCertain ? reg : first; i < (isCertain ? reg + 1 : end); ++i)
                if (const uint32_t* home = ofRegs_.find(i)) visit(*home, isCertain, true);
        }
    }
    // The variable whose value is written with the home.
    uint32_t variableIn(uint32_t home) const {
        const uint32_t reg = history_.shownBy(all_[home].reg);
        return values_.regs.contains(reg) ? reg : NUR_NONE;
    }

    void arrive(const NUR_Inst* inst, Origins* state) const {
        history_.forEach(inst, [&](const CodeHistory::Lost& lost) {
            for (uint32_t reg = lost.firstReg; reg < lost.firstReg + lost.regCount; ++reg)
                lose(reg, lost, state);
        });
    }
    void apply(const NUR_Inst* inst, Origins* state) {
        beginFunction(values_.functionOf(inst->sourceLocation), state);
        forEachWritten(inst, [&](uint32_t home, bool isCertain, bool isOwn) {
            const uint32_t reg = all_[home].reg, shown = variableIn(home);
            for (const uint32_t channel : Channels(inst->dest->swizzle)) {
                const auto isNow = [&](const Name& name) {
                    return isOwn && name.reg == (name.isVariable ? shown : reg);
                };
                const uint32_t place = NUR_CHANNEL_COUNT * home + channel;
                for (uint32_t i = ofPlaces_[place]; i != NUR_NONE; i = links_[i].nextOfPlace) {
                    const Name name = links_[i].name;
                    mark(state[i], isNow(name) ? originOf(name, inst->sourceLocation) : kUnknown,
                         isCertain);
                    if (!isNow(name)) continue;
                    forEachLink(name, [&](uint32_t other) {
                        if (links_[other].place != place) state[other] = kUnknown;
                    });
                }
            }
            if (shown != NUR_NONE && isOwn) assign(shown, inst->sourceLocation, state);
        });
    }
    void passArguments(const NUR_Inst*, Origins*, bool) const {}
    void begin(Origins* state) const {
        for (uint32_t i = 0; i < links_.size(); ++i) {
            const uint32_t reg = links_[i].name.reg;
            const uint32_t* number = values_.regs.find(reg);
            const uint32_t* home = ofRegs_.find(reg);
            if (!number || !values_.isInput[*number] || !home ||
                links_[i].place != NUR_CHANNEL_COUNT * *home + links_[i].name.channel)
                continue;
            state[i] = originOf(links_[i].name, DebugValues::kGiven);
            assign(reg, DebugValues::kGiven, state);
        }
    }

    // The scheduler may move an assignment, which had the place `order`, across one that was lost
    // in front of `inst`. When it moves behind that, what it writes is old, and the loss is noted
    // once more; so is a copy of it, which holds only from there on. A copy of what has been
    // written anew in the meantime holds nowhere.
    void settle(const NUR_Inst* inst, const NUR_Inst* write, bool isBehind, uint32_t order) {
        forEachWritten(write, [&](uint32_t home, bool, bool isOwn) {
            const uint32_t reg = all_[home].reg;
            history_.forEachIndex(inst, [&](uint32_t i) {
                CodeHistory::Lost lost = history_.all()[i];
                const bool wasBefore =
                    lost.order == NUR_NONE ? order < history_.orderOf(inst) : order <= lost.order;
                const bool isCopied = isOwn && lost.heir == reg;
                // What stays in its register is there as soon as it is written.
                const bool isThere = isCopied && lost.firstReg == reg && wasBefore;
                if ((wasBefore != isBehind && !isThere) || write->next == inst ||
                    !(isCopied || reg - lost.firstReg < lost.regCount))
                    return;
                if (isThere) history_.forget(i);
                if (isCopied) history_.dropHeir(i);
                if (!isBehind && !isThere) return;
                if (lost.order == NUR_NONE) lost.order = history_.orderOf(inst) - 1;
                if (!isCopied) lost.heir = NUR_NONE;
                history_.add(write->next, lost);
            });
        });
    }

  private:
    static constexpr uint32_t kSlotSize = 16;
    static constexpr uint32_t kMaxLinks = 1 << 14;
    static constexpr Origins kHeld = 1;  // of what is no variable

    struct Home {
        uint32_t reg;
        uint32_t position;  // of the hardware register, or the slot
        uint32_t shift;     // by so many channels
        bool isRegister;
        uint32_t next;  // in the same slot
    };

    uint32_t lastFunction() const { return links_.size() + values_.variableCount; }

    template <class Visit>
    void forEachLink(const Name& name, const Visit& visit) const {
        for (uint32_t i = ofNames_.get(name, NUR_NONE); i != NUR_NONE; i = links_[i].nextOfName)
            visit(i);
    }

    void assign(uint32_t reg, uint32_t line, Origins* state) const {
        const uint32_t number = *values_.regs.find(reg);
        state[lastOf(reg)] = values_.originOf(values_.lastOf(number), line);
    }
    Origins originOf(const Name& name, uint32_t line) const {
        if (!name.isVariable) return kHeld;
        const uint32_t first = NUR_CHANNEL_COUNT * *values_.regs.find(name.reg);
        return values_.originOf(first + name.channel, line);
    }

    void lose(uint32_t reg, const CodeHistory::Lost& lost, Origins* state) const {
        const uint32_t shown = history_.shownBy(reg);
        const uint16_t isVariable = values_.regs.contains(shown);
        const auto forget = [&](const Name& name) {
            forEachLink(name, [&](uint32_t link) { state[link] = kUnknown; });
        };
        for (const uint32_t channel : Channels(lost.channels)) {
            const auto name = static_cast<uint16_t>(channel);
            if (lost.heir != reg) forget({reg, name, 0});
            if (isVariable) forget({shown, name, 1});
            if (lost.heir == NUR_NONE) continue;
            forEachLink(heirOf(lost, channel), [&](uint32_t held) {
                const bool isThere = state[held] && !(state[held] & (kUnwritten | kUnknown));
                for (uint16_t i = 0; i <= isVariable && isThere; ++i) {
                    const Name now = {i ? shown : reg, name, i};
                    if (const uint32_t* link = known_.find({now, links_[held].place}))
                        state[*link] = originOf(now, lost.line);
                }
            });
        }
        if (isVariable && lost.heir != NUR_NONE && lost.line) assign(shown, lost.line, state);
    }
    static Name heirOf(const CodeHistory::Lost& lost, uint32_t channel) {
        return {lost.heir, static_cast<uint16_t>(nurSwizzleChannel(lost.heirSwizzle, channel)), 0};
    }

    // An inlined copy of a function must not see the values that the copy before it has left.
    void beginFunction(uint32_t function, Origins* state) const {
        if (function >= DebugValues::kMaxFunctions) return;
        const Origins before = std::exchange(state[lastFunction()], Origins{1} << function);
        if (!values_.isShared(function) || !(before & values_.callees[function].callers)) return;
        for (uint32_t i = 0; i < links_.size(); ++i) {
            const uint32_t reg = links_[i].name.reg;
            const uint32_t* number = values_.regs.find(reg);
            if (!number || values_.owners[values_.variables[*number]] != function) continue;
            state[i] = state[lastOf(reg)] = kUnwritten;
        }
    }

    bool isBase(const NUR_Operand* operand) const {
        return operand->flags & NUR_OPNDFLAG_HAS_HW_REG && operand->hwRegister == baseReg_;
    }
    // Whether the instruction moves a register to itself, as is left of an assignment that nobody
    // reads.
    static bool isOwnCopy(const NUR_Inst* inst) {
        const NUR_Operand* dest = inst->dest;
        const NUR_Operand* source = inst->opcode == NUR_OP_MOV ? inst->src[0] : nullptr;
        if (!source || !namesSymbol(source->kind) || !namesSymbol(dest->kind) || source->modifier)
            return false;
        return firstRegOf(source->symbol) != NUR_NONE &&
               firstRegOf(source->symbol) + constantOffsetOf(source) ==
                   firstRegOf(dest->symbol) + constantOffsetOf(dest) &&
               !hasRunTimeIndex(source) && !hasRunTimeIndex(dest) &&
               NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) ==
                   NUR_Swizzle_KeepEnabledChannels(dest->swizzle, NUR_SWIZZLE_XYZW);
    }
    static bool storesWhatWasThere(const NUR_Inst* store) {
        const NUR_Inst* move = store->prev;
        const NUR_Inst* load = move && isOwnCopy(move) ? move->prev : nullptr;
        return load && load->opcode == NUR_OP_LOAD_S && load->src[1]->kind == NUR_OPND_IMMEDIATE &&
               load->src[1]->immediate == store->src[1]->immediate;
    }
    static std::pair<uint32_t, uint32_t> regsOf(const NUR_Symbol* symbol) {
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        if (variable) symbol = variable;
        return {firstRegOf(symbol), std::max(symbol->endVirReg, firstRegOf(symbol) + 1)};
    }

    template <class Visit>
    void visitArrayInMemory(const NUR_Operand* data, const Visit& visit) const {
        if (!namesSymbol(data->kind)) return;
        const auto [first, end] = regsOf(data->symbol);
        const uint32_t slot = arrayOffset_ / kSlotSize;
        for (uint32_t i = 0; i < end - first; ++i) {
            for (uint32_t home = inSlots_.get(slot + i, NUR_NONE); home != NUR_NONE;
                 home = all_[home].next)
                if (first <= all_[home].reg && all_[home].reg < end) visit(home, false, true);
        }
    }

    // ---- building

    TZC_ERR add(const DebugValues::Storage& storage, uint32_t index) {
        const uint32_t reg = storage.firstReg + index;
        const bool isRegister = storage.place.isRegister;
        const uint32_t position =
            index + (isRegister ? storage.place.regFirst : storage.place.offsetStart / kSlotSize);
        uint32_t next = isRegister ? NUR_NONE : inSlots_.get(position, NUR_NONE);
        if (isRegister ? ofRegs_.contains(reg) : hasRegister(next, reg)) return TZC_OK;
        const uint32_t home = all_.size();
        TZC_TRY(isRegister ? ofRegs_.set(reg, home) : inSlots_.set(position, home));
        TZC_TRY(all_.push({reg, position, storage.shift, isRegister, next}));
        TZC_TRY(ofPlaces_.resize(NUR_CHANNEL_COUNT * all_.size(), NUR_NONE));
        const uint32_t shown = history_.shownBy(reg);
        for (uint16_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            TZC_TRY(link({reg, i, 0}, NUR_CHANNEL_COUNT * home + i));
            if (values_.regs.contains(shown))
                TZC_TRY(link({shown, i, 1}, NUR_CHANNEL_COUNT * home + i));
        }
        return TZC_OK;
    }
    bool hasRegister(uint32_t home, uint32_t reg) const {
        while (home != NUR_NONE && all_[home].reg != reg) home = all_[home].next;
        return home != NUR_NONE;
    }

    TZC_ERR link(const Name& name, uint32_t place) {
        if (known_.contains({name, place}) || links_.size() >= kMaxLinks) return TZC_OK;
        const uint32_t number = links_.size();
        uint32_t pair = NUR_NONE;
        if (name.isVariable) TZC_TRY(pairOf(name.reg, place / NUR_CHANNEL_COUNT, &pair));
        TZC_TRY(known_.set({name, place}, number));
        TZC_TRY(links_.push({name, place, ofNames_.get(name, NUR_NONE), ofPlaces_[place], pair}));
        ofPlaces_[place] = number;
        return ofNames_.set(name, number);
    }
    TZC_ERR pairOf(uint32_t reg, uint32_t home, uint32_t* outPair) {
        forEachPair(reg, [&](uint32_t pair) {
            if (pairs_[pair].home == home) *outPair = pair;
        });
        if (*outPair != NUR_NONE) return TZC_OK;
        *outPair = pairs_.size();
        TZC_TRY(pairs_.push({reg, home, ofVariables_.get(reg, NUR_NONE)}));
        return ofVariables_.set(reg, *outPair);
    }

    // What one register has lost to another may lie wherever that has its value, which it may
    // itself have lost to a third.
    TZC_ERR linkHeirs() {
        for (uint32_t known = NUR_NONE; known != links_.size();) {
            known = links_.size();
            for (const CodeHistory::Lost& lost : history_.all()) {
                if (lost.heir == NUR_NONE) continue;
                for (const uint32_t channel : Channels(lost.channels)) {
                    const auto name = static_cast<uint16_t>(channel);
                    uint32_t held = ofNames_.get(heirOf(lost, channel), NUR_NONE);
                    for (; held != NUR_NONE; held = links_[held].nextOfName) {
                        TZC_TRY(link({lost.firstReg, name, 0}, links_[held].place));
                        const uint32_t shown = history_.shownBy(lost.firstReg);
                        if (values_.regs.contains(shown))
                            TZC_TRY(link({shown, name, 1}, links_[held].place));
                    }
                }
            }
        }
        return TZC_OK;
    }

    struct Component {
        Name name;
        uint32_t place;
    };

    const DebugValues& values_;
    CodeHistory& history_;
    Vector<Home> all_;
    Map<uint32_t, uint32_t> inSlots_;  // by slot in memory, its last home
    Map<uint32_t, uint32_t> ofRegs_;   // by register, its home among the hardware registers
    Vector<Link> links_;
    Map<Component, uint32_t> known_;
    Map<Name, uint32_t> ofNames_;
    Vector<uint32_t> ofPlaces_;
    Vector<Pair> pairs_;
    Map<uint32_t, uint32_t> ofVariables_;
    uint32_t baseReg_ = NUR_NONE;
    uint32_t arrayOffset_ = 0;
};

// Where the components of a register lie in a home: of each the channel plus one, or 0 where that
// has not the value of the source. Three bits each.
class ChannelMap {
  public:
    bool operator==(const ChannelMap&) const = default;
    uint32_t of(uint32_t component) const { return bits_ >> 3 * component & 7; }
    void set(uint32_t component, uint32_t channel) {
        bits_ = static_cast<uint16_t>((bits_ & ~(7u << 3 * component)) | (channel + 1)
                                                                             << 3 * component);
    }
    void hide(uint32_t component) { bits_ = static_cast<uint16_t>(bits_ & ~(7u << 3 * component)); }
    void keepEqual(ChannelMap other) {
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
            if (of(i) != other.of(i)) hide(i);
    }

  private:
    uint16_t bits_ = 0;
};

// For each machine instruction, variable and home, the components that have the value of the
// source.
class TrueChannels {
  public:
    TrueChannels(const DebugValues& values, CodeHistory& history, TZC_MM* mm)
        : homes(mm, values, history), values_(values), history_(history), channels_(mm) {}

    TZC_ERR find(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
        TZC_TRY(homes.find(mm));
        TZC_TRY(channels_.resize(uint64_t{ctx->pc} * homes.pairs().size()));
        const auto look = [&](const NUR_Inst* inst, const Origins* now, bool isBefore) {
            for (uint32_t i = 0; i < inst->machineCodeCount && isBefore; ++i)
                add(ctx->entries[inst->id].pc + i, inst->sourceLocation, now);
            return TZC_OK;
        };
        Vector<Loss> losses(mm);
        TZC_TRY(forEachBlock(ctx, mm, [&](const auto& block) {
            TZC_TRY(bringInOrder(block, losses));
            settleMoved(block);
            return TZC_OK;
        }));
        TZC_TRY(ValueFlow<Homes>(mm, homes.valueCount(), homes)
                    .follow(ctx->shader->mainFunction, look));
        return forEachBlock(ctx, mm, [&](const auto& block) {
            hideFromMoved(block);
            return TZC_OK;
        });
    }

    // In which all registers of the variable agree.
    ChannelMap at(uint32_t pc, uint32_t pair, uint32_t regCount) const {
        const uint32_t count = homes.pairs().size();
        ChannelMap channels = channels_[pc * count + pair];
        for (uint32_t i = 1; i < regCount; ++i) {
            const uint32_t next = homes.neighbourOf(pair, i);
            channels.keepEqual(next == NUR_NONE ? ChannelMap() : channels_[pc * count + next]);
        }
        return channels;
    }

    Homes homes;

  private:
    void add(uint32_t pc, uint32_t line, const Origins* now) {
        for (uint32_t i = 0; i < homes.links().size(); ++i) {
            const Homes::Link& link = homes.links()[i];
            if (link.pair == NUR_NONE) continue;
            const auto [reg, channel, isVariable] = link.name;
            const uint32_t number = *values_.regs.find(reg);
            if (values_.isTrue(NUR_CHANNEL_COUNT * number + channel, line, now[i]) &&
                values_.isTrue(values_.lastOf(number), line, now[homes.lastOf(reg)]))
                channels_[pc * homes.pairs().size() + link.pair].set(
                    channel, link.place % NUR_CHANNEL_COUNT);
        }
    }

    struct Scheduled {
        const NUR_Inst* inst;
        uint32_t order, pc;
    };
    template <class Visit>
    TZC_ERR forEachBlock(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm, const Visit& visit) const {
        Vector<Scheduled> block(mm);
        for (const NUR_Function* function : functionsOf(ctx->shader)) {
            for (NUR_Inst* inst : instsOf(function)) {
                TZC_TRY(block.push({inst, history_.orderOf(inst), ctx->entries[inst->id].pc}));
                if (inst->next && inst->next->opcode != NUR_OP_LABEL && !jumpTarget(inst)) continue;
                TZC_TRY(visit(block));
                block.clear();
            }
        }
        return TZC_OK;
    }
    struct Loss {
        CodeHistory::Lost lost;
        uint32_t order, sequence, position;

        bool touches(const Loss& other) const {
            const auto names = [](const CodeHistory::Lost& lost, uint32_t reg) {
                return reg - lost.firstReg < lost.regCount;
            };
            return names(lost, other.lost.firstReg) || names(other.lost, lost.firstReg) ||
                   names(lost, other.lost.heir) || names(other.lost, lost.heir);
        }
    };
    // What is noted in front of an instruction has moved with it. Where two losses that concern the
    // same register have changed places, the later one waits for the other.
    TZC_ERR bringInOrder(const Vector<Scheduled>& block, Vector<Loss>& losses) {
        losses.clear();
        TZC_ERR err = TZC_OK;
        bool isInOrder = true;
        for (uint32_t i = 0; i < block.size(); ++i)
            history_.forEach(block[i].inst, [&](CodeHistory::Lost lost) {
                if (lost.order == NUR_NONE) lost.order = block[i].order - 1;
                isInOrder &= losses.empty() || losses.back().order <= lost.order;
                const TZC_ERR added = losses.push({lost, lost.order, losses.size(), i});
                err = err ? err : added;
            });
        if (err || isInOrder) return err;
        std::ranges::sort(losses, {},
                          [](const Loss& loss) { return std::pair(loss.order, loss.sequence); });
        for (Loss* late = losses.begin(); late != losses.end(); ++late)
            for (const Loss* early = losses.begin(); early != late; ++early)
                if (early->position > late->position && early->touches(*late))
                    late->position = early->position;
        for (const Scheduled& place : block) history_.clear(place.inst);
        for (uint32_t i = losses.size(); i-- > 0;)
            history_.add(block[losses[i].position].inst, losses[i].lost);
        return TZC_OK;
    }
    void settleMoved(const Vector<Scheduled>& block) {
        for (const Scheduled& write : block) {
            bool isBehind = true;
            for (const Scheduled& other : block) {
                if (history_.hasLost(other.inst))
                    homes.settle(other.inst, write.inst, isBehind, write.order);
                isBehind &= other.inst != write.inst;
            }
        }
    }
    // An instruction that the scheduler has moved across an assignment sees the wrong value there.
    void hideFromMoved(const Vector<Scheduled>& block) {
        const auto hideFrom = [&](const Scheduled& write, uint32_t order, uint32_t pair,
                                  uint32_t channels, bool isOwnLine) {
            for (const Scheduled& other : block) {
                const bool isMoved =
                    other.order != order && (other.pc < write.pc) != (other.order < order);
                if (!isMoved || (isOwnLine && other.inst->sourceLine == write.inst->sourceLine))
                    continue;
                for (uint32_t i = 0; i < other.inst->machineCodeCount; ++i)
                    for (const uint32_t channel : Channels(channels))
                        channels_[(other.pc + i) * homes.pairs().size() + pair].hide(channel);
            }
        };
        for (const Scheduled& write : block) {
            homes.forEachWritten(write.inst, [&](uint32_t home, bool, bool) {
                homes.forEachPair(homes.variableIn(home), [&](uint32_t pair) {
                    hideFrom(write, write.order, pair, write.inst->dest->swizzle,
                             homes.pairs()[pair].home == home);
                });
            });
            history_.forEach(write.inst, [&](const CodeHistory::Lost& lost) {
                const uint32_t order =
                    lost.order == NUR_NONE ? history_.orderOf(write.inst) : lost.order;
                for (uint32_t reg = lost.firstReg; reg < lost.firstReg + lost.regCount; ++reg)
                    homes.forEachPair(history_.shownBy(reg), [&](uint32_t pair) {
                        hideFrom(write, order, pair, lost.channels, false);
                    });
            });
        }
    }

    const DebugValues& values_;
    CodeHistory& history_;
    Vector<ChannelMap> channels_;
};

// Whether a debugger sees more of the two registers when each has a location of its own.
bool areApart(const TrueChannels& known, uint32_t reg, uint32_t pcCount) {
    for (uint32_t pc = 0; pc < pcCount; ++pc) {
        bool isSeen = false, areSeen = false;
        for (const uint32_t each : {reg, reg + 1})
            known.homes.forEachPair(
                each, [&](uint32_t pair) { isSeen |= known.at(pc, pair, 1) != ChannelMap(); });
        known.homes.forEachPair(
            reg, [&](uint32_t pair) { areSeen |= known.at(pc, pair, 2) != ChannelMap(); });
        if (isSeen && !areSeen) return true;
    }
    return false;
}

// The channel mask to report. When it has as many channels as the variable has components, a
// debugger takes the channels for the components in their order; when fewer, it goes by their
// names.
uint32_t placedChannels(ChannelMap channels, uint32_t shift, uint32_t all) {
    uint32_t inOrder = 0, byName = 0;
    bool isWhole = true;
    for (const uint32_t component : Channels(all)) {
        const uint32_t place = channels.of(component);
        const uint32_t bit = place ? 1u << (place - 1 + shift) : 0;
        isWhole &= bit > inOrder;
        inOrder |= bit;
        byName |= bit & 1u << component;
    }
    return isWhole ? inOrder : byName;
}

// Of all places that a variable has, the one with most of it at each instruction. With debug
// information, a place that a variable has had is given to nobody else. So it is examined at all
// instructions, not only while the variable was live.
void addTruePlaces(TZC_DI_CONTEXT* info, uint16_t index, const TrueChannels& known,
                   uint32_t pcCount) {
    const TZC_DI_SW_LOCATION source = info->swLocs[index];
    const uint32_t all = source.channelMask ? source.channelMask : NUR_ENABLE_XYZW + 0u;
    const uint32_t regCount = source.regLast - source.regFirst + 1u;
    struct Best {
        uint32_t pair, channels;
        bool operator==(const Best&) const = default;
    };
    const auto bestAt = [&](uint32_t pc, const Best& before) {
        Best best = {NUR_NONE, 0};
        known.homes.forEachPair(source.regFirst, [&](uint32_t pair) {
            const uint32_t channels =
                placedChannels(known.at(pc, pair, regCount), known.homes.shiftOf(pair), all);
            const uint32_t gain = channelCount(channels), most = channelCount(best.channels);
            if (gain > most || (gain && gain == most && pair == before.pair))
                best = {pair, channels};
        });
        return best;
    };
    Best now = bestAt(0, {NUR_NONE, 0});
    for (uint32_t start = 0, pc = 1; start < pcCount; ++pc) {
        const Best next = pc < pcCount ? bestAt(pc, now) : Best{NUR_NONE, UINT32_MAX};
        if (next == now) continue;
        if (now.channels) {
            TZC_DI_HW_LOCATION range = {.startPc = static_cast<uint16_t>(start),
                                        .endPc = static_cast<uint16_t>(pc - 1),
                                        .place = known.homes.placeOf(now.pair, regCount)};
            range.place.channelMask = static_cast<uint16_t>(now.channels);
            (void)tzcDIAddPlace(info, index, range);
        }
        now = next;
        start = pc;
    }
}

TZC_ERR splitPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    TZC_DI_CONTEXT* info = ctx->shader->debugInfo;
    CodeHistory& history = *historyOf(ctx->shader);
    TrueChannels known(*debugValuesOf(ctx->shader), history, mm);
    TZC_TRY(known.find(ctx, mm));
    Vector<TZC_DI_HW_LOCATION> ranges(mm);
    Vector<uint16_t> firsts(mm);
    for (const TZC_DI_HW_LOCATION& range : std::span(info->hwLocs, info->hwLocCount))
        TZC_TRY(ranges.push(range));
    for (const TZC_DI_SW_LOCATION& source : std::span(info->swLocs, info->swLocCount))
        TZC_TRY(firsts.push(source.firstHWLoc));
    tzcDIClearHWLocs(info);

    const uint32_t pcCount = std::min<uint32_t>(ctx->pc, UINT16_MAX);
    for (uint16_t index = 0; index < info->swLocCount; ++index) {
        const TZC_DI_SW_LOCATION source = info->swLocs[index];
        for (uint32_t reg = source.regFirst; hasRegisters(source) && reg < source.regLast; ++reg) {
            if (!areApart(known, reg, pcCount)) continue;
            if (!tzcDICutSWLoc(info, index, static_cast<uint16_t>(reg + 1)))
                return TZC_ERR_OUT_OF_MEMORY;
            TZC_TRY(firsts.push(TZC_DI_NONE));
            break;
        }
        if (!hasRegisters(source)) {
            for (uint16_t i = firsts[index]; i != TZC_DI_NONE; i = ranges[i].next)
                (void)tzcDIAddPlace(info, index, ranges[i]);
        } else if (!history.hasFailed()) {
            addTruePlaces(info, index, known, pcCount);
        }
    }
    return TZC_OK;
}

}  // namespace

void tzc::forgetStorage(NUR_Shader* shader) {
    if (DebugValues* values = debugValuesOf(shader)) values->storages.clear();
}

TZC_ERR tzc::noteStorage(NUR_Shader* shader, uint32_t firstReg, uint32_t regCount, uint32_t shift,
                         const TZC_DI_VARIABLE_LOCATION& place) {
    DebugValues* values = debugValuesOf(shader);
    return values ? values->storages.push({firstReg, regCount, shift, place}) : TZC_OK;
}

TZC_ERR tzc::keepTruePlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    const DebugValues* values = debugValuesOf(ctx->shader);
    return values && !values->regs.empty() && ctx->pc ? splitPlaces(ctx, mm) : TZC_OK;
}
