// Each read of a register is linked with all definitions that reach it. With hundreds of writes
// that may or may not happen these links grow with the square of the code:
//
//     if (a) x = ...;             each of these reaches all reads of x further down
//     if (b) x = ...;
//     ...
//
// So in long shaders, where too many definitions have come together, a joint takes their place: a
// move of the register to itself that no pass removes unless the register is not read any more.
//
//     if (q) x = ...;
//     x = x;                      the joint: the only definition that reaches the reads behind it
#include "analysis/def_use/joints.h"

#include <algorithm>

#include "analysis/def_use/upkeep.h"
#include "analysis/shader_flow.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/passes.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kLongShader = 1000;  // instructions; in others the chains cost little
constexpr uint32_t kMany = 16;          // definitions of one channel

struct Write {
    NUR_Inst* inst;
    uint32_t stretch;  // of code, as ShaderFlow numbers them
    uint8_t channels;
    bool kills;      // nothing is left of the earlier value
    uint8_t joined;  // the channels that get a joint behind it; once found, they stay
};

// The writes of each register, in the order of the code.
class WritesByReg {
  public:
    explicit WritesByReg(TZC_MM* mm) : starts_(mm), writes_(mm) {}

    TZC_ERR find(const NUR_Shader* shader, const ShaderFlow& flow) {
        TZC_TRY(starts_.resize(uint64_t{NUR_Shader_GetVirRegCount(shader)} + 2));
        forEach(flow, [&](uint32_t reg, const Write&) { ++starts_[reg + 2]; });
        for (uint32_t reg = 2; reg < starts_.size(); ++reg) starts_[reg] += starts_[reg - 1];
        TZC_TRY(writes_.resize(starts_.back()));
        // While the list is filled, each register's start stands a place further on.
        forEach(flow,
                [&](uint32_t reg, const Write& write) { writes_[starts_[reg + 1]++] = write; });
        return TZC_OK;
    }
    uint32_t regCount() const { return starts_.size() - 2; }
    std::span<Write> of(uint32_t reg) const {
        return {writes_.data() + starts_[reg], writes_.data() + starts_[reg + 1]};
    }

  private:
    template <class Visit>
    void forEach(const ShaderFlow& flow, Visit visit) const {
        for (uint32_t stretch = 0; stretch < flow.size(); ++stretch) {
            for (NUR_Inst* inst : flow.code(stretch)) {
                const DefRange range = defRangeOf(inst);
                if (!range) continue;
                const bool kills = !range.isRange && range.halfMask == kBothHalves &&
                                   !NUR_Inst_IsPartialDestWrite(inst);
                const Write write = {inst, stretch, static_cast<uint8_t>(range.channelMask), kills};
                for (uint32_t reg = range.first; reg - range.first < range.count; ++reg)
                    if (reg < regCount()) visit(reg, write);
            }
        }
    }

    Vector<uint32_t> starts_;
    Vector<Write> writes_;
};

// Sets of definitions, by number. One that is too large has forgotten which they are.
class DefSets {
  public:
    struct Set {
        uint32_t first;  // in defs_, where they lie in ascending order, unless it is too large
        uint32_t count;

        bool isTooLarge() const { return count > kMany; }
        bool operator==(const Set&) const = default;
    };

    explicit DefSets(TZC_MM* mm) : defs_(mm) {}

    void clear() { defs_.clear(); }
    TZC_ERR make(uint32_t def, Set& set) {
        set = {defs_.size(), 1};
        return defs_.push(def);
    }
    TZC_ERR add(const Set& more, Set& set) {
        if (!more.count || more == set || set.isTooLarge()) return TZC_OK;
        if (!set.count || more.isTooLarge()) {
            set = more;
            return TZC_OK;
        }
        uint32_t merged[2 * kMany];
        const auto end = std::ranges::set_union(defsIn(set), defsIn(more), merged).out;
        const auto count = static_cast<uint32_t>(end - merged);
        if (count == set.count) return TZC_OK;
        if (count == more.count) {
            set = more;
            return TZC_OK;
        }
        set = {defs_.size(), count};
        if (set.isTooLarge()) return TZC_OK;
        for (const uint32_t def : std::span(merged, count)) TZC_TRY(defs_.push(def));
        return TZC_OK;
    }

  private:
    std::span<const uint32_t> defsIn(const Set& set) const {
        return {defs_.data() + set.first, set.count};
    }

    Vector<uint32_t> defs_;
};

// Follows one register at a time through the shader, with the definitions that reach each place:
//
//     1. pass() goes through each stretch, and marks where too many have come together. From there
//        on it counts with a joint.
//     2. In a second round it also knows what comes back from the ends of loops. What only a third
//        would find in nested loops is missed, and costs no more than longer chains.
//     3. putJoints() writes those that are marked.
class Joiner {
  public:
    Joiner(NUR_Shader* shader, const ShaderFlow& flow, TZC_MM* mm)
        : shader_(shader), flow_(flow), sets_(mm), states_(mm) {}

    TZC_ERR run(const WritesByReg& writes) {
        TZC_TRY(states_.resize(flow_.size()));
        findLoops();
        for (uint32_t reg = 0; reg < writes.regCount(); ++reg) {
            if (writes.of(reg).size() <= kMany) continue;
            const NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(shader_, reg);
            if (!symbol) continue;
            const Dest place(symbol);
            if (isPrivate(&place.operand()) && hasPlainType(&place.operand()))
                TZC_TRY(join(symbol, writes.of(reg)));
        }
        return TZC_OK;
    }
    bool isChanged() const { return isChanged_; }

  private:
    // The definitions that reach a place, by channel. They have these numbers:
    //
    //     i                      write i, or the joint right behind it
    //     writeCount + stretch   the joint at the start of that stretch
    //
    // If 2 were many, they would be these in stretch 5, which has the writes 20 and 21 of 40:
    //
    //                            7, 8, 9       come from the stretches before: too many
    //     x = x                  45            so there is a joint at the start
    //     x = a ? b : x          20, 45
    //     x = c ? d : x          20, 21, 45    too many again
    //     x = x                  21            a joint behind write 21
    struct Reaching {
        DefSets::Set channels[NUR_CHANNEL_COUNT];
    };
    struct StretchState {
        Reaching atEnd;
        uint32_t firstWrite;  // its own; NUR_NONE when it has none
        uint8_t joined;       // the channels that get a joint at its start; once found, they stay
    };

    // Marks by `joined`, which join() clears, the stretches that it has come to.
    void findLoops() {
        for (const uint32_t stretch : flow_.order()) {
            states_[stretch].joined = 1;
            for (const uint32_t before : flow_.predecessors(stretch))
                hasLoops_ |= !states_[before].joined || before == stretch;
        }
    }

    // The channels that should get a joint. Those that would soon need one come along.
    static uint32_t crowded(const Reaching& reaching) {
        uint32_t channels = 0, largest = 0;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            const uint32_t count = reaching.channels[channel].count;
            largest = std::max(largest, count);
            channels |= uint32_t{count > kMany / 2} << channel;
        }
        return largest > kMany ? channels : 0;
    }

    // Behind the joint, only that reaches on.
    TZC_ERR passJoint(uint32_t channels, uint32_t def, Reaching& reaching) {
        for (const uint32_t channel : Channels(channels))
            TZC_TRY(sets_.make(def, reaching.channels[channel]));
        return TZC_OK;
    }

    TZC_ERR passWrite(const Write& write, uint32_t def, Reaching& reaching) {
        for (const uint32_t channel : Channels(write.channels)) {
            DefSets::Set own, &set = reaching.channels[channel];
            TZC_TRY(sets_.make(def, own));
            if (write.kills) set = {};
            TZC_TRY(sets_.add(own, set));
        }
        return TZC_OK;
    }

    TZC_ERR findAtStart(uint32_t stretch, Reaching* reaching) {
        const auto before = flow_.predecessors(stretch);
        *reaching = before.empty() ? Reaching{} : states_[before[0]].atEnd;
        for (const uint32_t other : before.subspan(before.empty() ? 0 : 1)) {
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
                TZC_TRY(
                    sets_.add(states_[other].atEnd.channels[channel], reaching->channels[channel]));
        }
        return TZC_OK;
    }

    // Goes through the stretch as in the example above.
    TZC_ERR pass(uint32_t stretch, std::span<Write> writes) {
        StretchState& state = states_[stretch];
        const auto writeCount = static_cast<uint32_t>(writes.size());
        const auto isInStretch = [&](uint32_t write) {
            return write < writeCount && writes[write].stretch == stretch;
        };
        // An earlier run may have put a joint to the same place, which is a write by now: right at
        // the start of a stretch, or right behind a write. Then no other is needed there.
        const auto isJointAt = [&](uint32_t write) {
            return isInStretch(write) && isJoint(writes[write].inst);
        };
        Reaching reaching;
        TZC_TRY(findAtStart(stretch, &reaching));
        uint32_t next = std::min(state.firstWrite, writeCount);
        const auto code = flow_.code(stretch);
        if (code.begin() != code.end() && !isJointAt(next)) state.joined |= crowded(reaching);
        TZC_TRY(passJoint(state.joined, writeCount + stretch, reaching));
        for (; isInStretch(next); ++next) {
            Write& write = writes[next];
            TZC_TRY(passWrite(write, next, reaching));
            if (!isJointAt(next + 1)) write.joined |= crowded(reaching);
            TZC_TRY(passJoint(write.joined, next, reaching));
        }
        state.atEnd = reaching;
        return TZC_OK;
    }

    TZC_ERR join(const NUR_Symbol* reg, std::span<Write> writes) {
        sets_.clear();
        std::ranges::fill(states_, StretchState{.firstWrite = NUR_NONE});
        for (auto i = static_cast<uint32_t>(writes.size()); i-- > 0;)
            states_[writes[i].stretch].firstWrite = i;
        for (uint32_t round = 0; round < (hasLoops_ ? 2u : 1u); ++round) {
            for (const uint32_t stretch : flow_.order()) TZC_TRY(pass(stretch, writes));
        }
        return putJoints(reg, writes);
    }

    TZC_ERR putJoints(const NUR_Symbol* reg, std::span<const Write> writes) {
        for (uint32_t stretch = 0; stretch < flow_.size(); ++stretch) {
            const uint32_t joined = states_[stretch].joined;
            if (!joined) continue;
            NUR_Inst* first = *flow_.code(stretch).begin();
            const bool isLabel = first->opcode == NUR_OP_LABEL;
            TZC_TRY(put(isLabel ? Emitter::after(first) : Emitter::before(first), reg, joined));
        }
        for (const Write& write : writes) {
            if (write.joined) TZC_TRY(put(Emitter::after(write.inst), reg, write.joined));
        }
        return TZC_OK;
    }

    TZC_ERR put(Emitter&& code, const NUR_Symbol* reg, uint32_t channels) {
        code.into(Dest(reg).only(channels)).mov(reg);
        TZC_TRY(code.finish());
        code.last()->isKept = code.last()->isFullDef = 1;  // by which isJoint() knows it
        isChanged_ = true;
        return TZC_OK;
    }

    NUR_Shader* shader_;
    const ShaderFlow& flow_;
    DefSets sets_;
    Vector<StretchState> states_;  // by stretch
    bool hasLoops_ = false;
    bool isChanged_ = false;
};

}  // namespace

void TZC_JOINTS_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
}

// A debugger takes each write of a variable for one that a line has made, and no line makes joints.
// Chains that have been built are short enough.
uint32_t TZC_JOINTS_NeedRun(TZC_PASS_WORKER* worker) {
    return !isDebugging() && NUR_Shader_GetTotalInstCount(shaderOf(worker)) > kLongShader &&
           !builtChains(worker);
}

TZC_ERR TZC_JOINTS_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    ShaderFlow flow(worker->mm);
    TZC_TRY(flow.build(worker->callGraph, ShaderFlow::Calls::Over));
    WritesByReg writes(worker->mm);
    TZC_TRY(writes.find(shader, flow));
    Joiner joiner(shader, flow, worker->mm);
    TZC_TRY(joiner.run(writes));
    if (joiner.isChanged()) report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}
