// Each read of a register is linked with all definitions that reach it. With hundreds of writes
// that may or may not happen these links grow with the square of the code:
//
//     if (a) x = ...;             each of these reaches all reads of x further down
//     if (b) x = ...;
//     ...
//
// So in long shaders, where too many definitions have come together, a joint takes their place: a
// move of the register to itself that no pass removes unless the register is not read any more.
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
    uint32_t stretch;
    uint8_t channels;
    bool kills;  // nothing is left of the earlier value
    uint8_t joined;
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

// Follows one register at a time through the shader, with the definitions that reach each place.
class Joiner {
  public:
    Joiner(NUR_Shader* shader, const ShaderFlow& flow, TZC_MM* mm)
        : shader_(shader), flow_(flow), defs_(mm), ends_(mm), joined_(mm), merged_(mm) {}

    TZC_ERR run(const WritesByReg& writes) {
        TZC_TRY(ends_.resize(flow_.size()));
        TZC_TRY(joined_.resize(flow_.size()));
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
    // Numbers of definitions, in ascending order: writes and, behind these, joints at the start of
    // a stretch.
    struct Set {
        uint32_t first;
        uint32_t count;

        bool operator==(const Set&) const = default;
    };
    struct Value4 {
        Set channels[NUR_CHANNEL_COUNT];
    };

    std::span<const uint32_t> defsIn(const Set& set) const {
        return {defs_.data() + set.first, set.count};
    }
    TZC_ERR makeSet(uint32_t def, Set& set) {
        set = {defs_.size(), 1};
        return defs_.push(def);
    }
    TZC_ERR add(const Set& more, Set& set) {
        if (!more.count || more == set) return TZC_OK;
        if (!set.count) {
            set = more;
            return TZC_OK;
        }
        merged_.clear();
        TZC_TRY(merged_.resize(uint64_t{set.count} + more.count));
        const auto end = std::ranges::set_union(defsIn(set), defsIn(more), merged_.begin()).out;
        const auto count = static_cast<uint32_t>(end - merged_.begin());
        if (count == set.count) return TZC_OK;
        if (count == more.count) {
            set = more;
            return TZC_OK;
        }
        set = {defs_.size(), count};
        for (const uint32_t def : std::span(merged_.data(), count)) TZC_TRY(defs_.push(def));
        return TZC_OK;
    }
    // The channels that a joint should take. Those that would soon need one come along.
    static uint32_t crowded(const Value4& value) {
        uint32_t channels = 0, largest = 0;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            const uint32_t count = value.channels[channel].count;
            largest = std::max(largest, count);
            channels |= uint32_t{count > kMany / 2} << channel;
        }
        return largest > kMany ? channels : 0;
    }

    TZC_ERR replace(uint32_t channels, uint32_t def, Value4& value) {
        for (const uint32_t channel : Channels(channels))
            TZC_TRY(makeSet(def, value.channels[channel]));
        return TZC_OK;
    }

    TZC_ERR atStart(uint32_t stretch, Value4* value) {
        const auto before = flow_.predecessors(stretch);
        *value = before.empty() ? Value4{} : ends_[before[0]];
        for (const uint32_t other : before) {
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
                TZC_TRY(add(ends_[other].channels[channel], value->channels[channel]));
        }
        return TZC_OK;
    }

    // The second round knows what comes back from the ends of loops.
    TZC_ERR join(const NUR_Symbol* reg, std::span<Write> writes) {
        defs_.clear();
        std::ranges::fill(ends_, Value4{});
        std::ranges::fill(joined_, 0);
        const auto writeCount = static_cast<uint32_t>(writes.size());
        for (uint32_t round = 0; round < 2; ++round) {
            for (const uint32_t stretch : flow_.order()) {
                Value4 value;
                TZC_TRY(atStart(stretch, &value));
                auto write = std::ranges::lower_bound(writes, stretch, {}, &Write::stretch);
                const auto isJointNext = [&] {
                    return write != writes.end() && write->stretch == stretch &&
                           isJoint(write->inst);
                };
                const auto code = flow_.code(stretch);
                if (code.begin() != code.end() && !isJointNext())
                    joined_[stretch] |= crowded(value);
                TZC_TRY(replace(joined_[stretch], writeCount + stretch, value));
                while (write != writes.end() && write->stretch == stretch) {
                    const auto number = static_cast<uint32_t>(write - writes.begin());
                    for (const uint32_t channel : Channels(write->channels)) {
                        Set own, &set = value.channels[channel];
                        TZC_TRY(makeSet(number, own));
                        if (write->kills) set = {};
                        TZC_TRY(add(own, set));
                    }
                    uint8_t& joined = write++->joined;
                    if (!isJointNext()) joined |= crowded(value);
                    TZC_TRY(replace(joined, number, value));
                }
                ends_[stretch] = value;
            }
        }
        for (uint32_t stretch = 0; stretch < flow_.size(); ++stretch) {
            if (!joined_[stretch]) continue;
            NUR_Inst* first = *flow_.code(stretch).begin();
            const bool isLabel = first->opcode == NUR_OP_LABEL;
            TZC_TRY(place(isLabel ? Emitter::after(first) : Emitter::before(first), reg,
                          joined_[stretch]));
        }
        for (const Write& write : writes) {
            if (write.joined) TZC_TRY(place(Emitter::after(write.inst), reg, write.joined));
        }
        return TZC_OK;
    }

    TZC_ERR place(Emitter&& code, const NUR_Symbol* reg, uint32_t channels) {
        code.into(Dest(reg).only(channels)).mov(reg);
        TZC_TRY(code.finish());
        code.last()->isKept = code.last()->isFullDef = 1;
        isChanged_ = true;
        return TZC_OK;
    }

    NUR_Shader* shader_;
    const ShaderFlow& flow_;
    Vector<uint32_t> defs_;   // those in the sets
    Vector<Value4> ends_;     // by stretch: what reaches its end
    Vector<uint8_t> joined_;  // by stretch: the channels that get a joint at its start
    Vector<uint32_t> merged_;
    bool isChanged_ = false;
};

}  // namespace

void TZC_JOINTS_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
}

// A debugger takes each write of a variable for one that a line has made, and no line makes joints.
uint32_t TZC_JOINTS_NeedRun(TZC_PASS_WORKER* worker) {
    return !isDebugging() && NUR_Shader_GetTotalInstCount(shaderOf(worker)) > kLongShader;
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
