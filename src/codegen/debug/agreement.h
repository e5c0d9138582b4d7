// A data-flow analysis of what is surely there: a place holds a value at an instruction when it
// does on each way to it.
#pragma once

#include "nur/views.h"
#include "support/map.h"
#include "tzc/nur/function.h"

namespace tzc {

// Follows the code of a function and of those that it calls. A state has a number for each place;
// 0 is nothing known. `Code` says which places an instruction changes, with forEachWritten(inst,
// visit), what it does, with apply(inst, state), and what arguments do, with pass(call, state,
// isEntry). Functions are walked through until nothing changes; begin(isLast) announces each time.
template <class Code>
class Agreement {
  public:
    Agreement(TZC_MM* mm, uint32_t count, Code& code)
        : mm_(mm), count_(count), code_(code), functions_(mm), order_(mm), states_(mm), lost_(mm) {}

    // Calls visit(inst, state, isBefore) before and after each instruction that is reached.
    template <class Visit>
    TZC_ERR follow(const NUR_Function* main, const Visit& visit) {
        Vector<uint32_t> state(mm_);
        TZC_TRY(state.resize(count_));
        TZC_TRY(add(main));
        join(functions_.get(main).entry, state);
        for (uint32_t i = order_.size(); i-- > 0;) {
            // Nothing that runs calls it.
            if (!count_ || states_[functions_.get(order_[i]).entry] == kUnreached) continue;
            Labels labels(mm_);
            for (labels.isChanged = true; labels.isChanged;) {
                labels.isChanged = false;
                const auto skip = [](const NUR_Inst*, const uint32_t*, bool) { return TZC_OK; };
                TZC_TRY(walk(order_[i], labels, state, skip, false));
            }
            TZC_TRY(walk(order_[i], labels, state, visit, true));
        }
        return TZC_OK;
    }

  private:
    // The labels' states would take too much memory and time in a very large shader.
    static constexpr uint64_t kMaxWords = 1 << 24;

    struct Known {
        uint32_t entry, lost;
    };
    struct Labels {
        explicit Labels(TZC_MM* mm) : places(mm), states(mm) {}
        Map<const NUR_Label*, uint32_t> places;
        Vector<uint32_t> states;
        bool isChanged = false;
    };

    static const NUR_Function* calleeOf(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
    }

    // Lists the function behind all that it calls itself.
    TZC_ERR add(const NUR_Function* function) {
        const Known own = {states_.size(), lost_.size()};
        TZC_TRY(functions_.set(function, own));
        TZC_TRY(states_.resize(uint64_t{states_.size()} + count_, kUnreached));
        TZC_TRY(lost_.resize(uint64_t{lost_.size()} + count_));
        for (const NUR_Inst* inst : instsOf(function)) {
            code_.forEachWritten(inst, [&](uint32_t place) { lost_[own.lost + place] = 1; });
            const NUR_Function* callee = calleeOf(inst);
            if (!callee) continue;
            if (!functions_.contains(callee)) TZC_TRY(add(callee));
            const uint32_t inner = functions_.get(callee).lost;
            for (uint32_t i = 0; i < count_; ++i) lost_[own.lost + i] |= lost_[inner + i];
        }
        return order_.push(function);
    }

    bool join(uint32_t at, const Vector<uint32_t>& state) {
        return join(states_.data() + at, state);
    }
    static bool join(uint32_t* into, const Vector<uint32_t>& state) {
        bool isChanged = false;
        for (const uint32_t value : state) {
            const uint32_t joined = *into == kUnreached || *into == value ? value : 0;
            isChanged |= joined != *into;
            *into++ = joined;
        }
        return isChanged;
    }

    TZC_ERR reach(Labels& labels, const NUR_Label* label, const Vector<uint32_t>& state) {
        const uint32_t* known = labels.places.find(label);
        const uint32_t place = known ? *known : labels.states.size();
        if (!known) {
            if (uint64_t{place} + count_ > kMaxWords) return TZC_ERR_OUT_OF_RESOURCES;
            TZC_TRY(labels.places.set(label, place));
            TZC_TRY(labels.states.resize(uint64_t{place} + count_, kUnreached));
        }
        labels.isChanged |= join(labels.states.data() + place, state) || !known;
        return TZC_OK;
    }

    template <class Visit>
    TZC_ERR walk(const NUR_Function* function, Labels& labels, Vector<uint32_t>& state,
                 const Visit& visit, bool isLast) {
        code_.begin(isLast);
        std::copy_n(states_.data() + functions_.get(function).entry, count_, state.begin());
        bool isReached = true;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                if (isReached) TZC_TRY(reach(labels, inst->dest->label, state));
                const uint32_t* known = labels.places.find(inst->dest->label);
                isReached = known;
                if (known) std::copy_n(labels.states.data() + *known, count_, state.begin());
            }
            if (!isReached) continue;
            TZC_TRY(visit(inst, state.data(), true));
            if (const NUR_Function* callee = calleeOf(inst)) {
                const Known& inner = *functions_.find(callee);
                code_.pass(inst, state.data(), true);
                if (isLast) join(inner.entry, state);
                for (uint32_t i = 0; i < count_; ++i)
                    if (lost_[inner.lost + i]) state[i] = 0;
                code_.pass(inst, state.data(), false);
            } else {
                code_.apply(inst, state.data());
            }
            TZC_TRY(visit(inst, state.data(), false));
            if (const NUR_Label* target = jumpTarget(inst)) TZC_TRY(reach(labels, target, state));
            isReached = inst->opcode != NUR_OP_JMP && inst->opcode != NUR_OP_RET &&
                        inst->opcode != NUR_OP_UNREACHABLE;
        }
        return TZC_OK;
    }

    static constexpr uint32_t kUnreached = UINT32_MAX;

    TZC_MM* mm_;
    uint32_t count_;
    Code& code_;
    Map<const NUR_Function*, Known> functions_;
    Vector<const NUR_Function*> order_;
    Vector<uint32_t> states_;  // that functions begin with
    Vector<uint8_t> lost_;     // by function and place, whether a call changes it
};

}  // namespace tzc
