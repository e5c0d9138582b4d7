// The data-flow analysis of both the source and the machine code: which assignments reach each
// instruction.
#pragma once

#include "codegen/debug/origins.h"

namespace tzc {

// Follows the code of a function and of those that it calls. `Writes` says what an instruction
// assigns to, with apply(inst, values), what is lost in front of it, with arrive(inst, values),
// what is there from the start, with begin(values), and what the arguments of a call do, with
// passArguments(call, values, isEntry).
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
        Vector<Origins> values(mm_);
        TZC_TRY(values.resize(count_, kUnwritten));
        writes_.begin(values.data());
        TZC_TRY(addCallees(main));
        enter(main, values);
        while (!order_.empty()) TZC_TRY(sweep(order_.pop(), visit));
        return TZC_OK;
    }

  private:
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

    static bool join(Origins* into, const Vector<Origins>& values) {
        bool isChanged = false;
        for (const Origins value : values) {
            isChanged |= (value & ~*into) != 0;
            *into++ |= value;
        }
        return isChanged;
    }

    TZC_ERR reach(Labels& labels, const NUR_Label* label, const Vector<Origins>& values,
                  bool* outIsNew) {
        const uint32_t* known = labels.places.find(label);
        const uint32_t place = known ? *known : labels.values.size();
        if (!known) {
            TZC_TRY(labels.places.set(label, place));
            TZC_TRY(labels.values.resize(uint64_t{place} + count_));
        }
        *outIsNew = join(labels.values.data() + place, values) || !known;
        return TZC_OK;
    }

    void load(const Labels& labels, const NUR_Label* label, Vector<Origins>& values) {
        std::copy_n(labels.values.data() + *labels.places.find(label), count_, values.begin());
    }

    // Repeats the walk until nothing changes at any label (the fixed point). `exit` gets the values
    // at the end of the function, and may be null.
    TZC_ERR settle(const NUR_Function* function, Vector<Origins>& values, Labels& labels,
                   Origins* exit) {
        const NUR_Inst* inst = firstInst(function);
        for (;;) {
            TZC_TRY(walk(inst, values, labels, exit));
            if (labels.changed.empty()) return TZC_OK;
            const NUR_Label* label = labels.changed.pop();
            load(labels, label, values);
            writes_.arrive(label->definition, values.data());
            inst = label->definition->next;
        }
    }

    TZC_ERR walk(const NUR_Inst* inst, Vector<Origins>& values, Labels& labels, Origins* exit) {
        bool isNew;
        for (; inst; inst = inst->next) {
            if (inst->opcode == NUR_OP_LABEL) {
                TZC_TRY(reach(labels, inst->dest->label, values, &isNew));
                if (!isNew) return TZC_OK;
                load(labels, inst->dest->label, values);
            }
            writes_.arrive(inst, values.data());
            TZC_TRY(pass(inst, values));
            if (const NUR_Label* target = jumpTarget(inst)) {
                TZC_TRY(reach(labels, target, values, &isNew));
                if (isNew) TZC_TRY(labels.changed.push(target));
            }
            if (inst->opcode == NUR_OP_RET) break;
            if (endsFlow(inst)) return TZC_OK;
        }
        if (exit) (void)join(exit, values);
        return TZC_OK;
    }

    TZC_ERR pass(const NUR_Inst* inst, Vector<Origins>& values, bool enters = false) {
        const NUR_Function* callee =
            inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
        if (!callee) {
            writes_.apply(inst, values.data());
            return TZC_OK;
        }
        writes_.passArguments(inst, values.data(), true);
        if (enters) enter(callee, values);
        uint32_t effect;
        TZC_TRY(effectOf(callee, &effect));
        for (uint32_t i = 0; i < count_; ++i) {
            const Origins after = effectValues_[effect + i];
            values[i] = (after & ~kUnwritten) | (after & kUnwritten ? values[i] : 0);
        }
        writes_.passArguments(inst, values.data(), false);
        return TZC_OK;
    }

    // The values after a call of the function. There kUnwritten stands for the value before the
    // call.
    TZC_ERR effectOf(const NUR_Function* function, uint32_t* outPlace) {
        if (const uint32_t* known = effects_.find(function)) {
            *outPlace = *known;
            return TZC_OK;
        }
        Labels labels(mm_);
        Vector<Origins> values(mm_), exit(mm_);
        TZC_TRY(values.resize(count_, kUnwritten));
        TZC_TRY(exit.resize(count_));
        TZC_TRY(settle(function, values, labels, exit.data()));
        *outPlace = effectValues_.size();
        TZC_TRY(effectValues_.resize(uint64_t{*outPlace} + count_));
        std::copy_n(exit.begin(), count_, effectValues_.data() + *outPlace);
        return effects_.set(function, *outPlace);
    }

    // Lists the function and those that it calls, each behind all that it calls itself.
    TZC_ERR addCallees(const NUR_Function* function) {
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
        (void)join(entryValues_.data() + entries_.get(function), values);
    }

    template <class Visit>
    TZC_ERR sweep(const NUR_Function* function, const Visit& visit) {
        Labels labels(mm_);
        Vector<Origins> values(mm_);
        TZC_TRY(values.resize(count_));
        const Origins* entry = entryValues_.data() + entries_.get(function);
        std::copy_n(entry, count_, values.begin());
        TZC_TRY(settle(function, values, labels, nullptr));
        std::copy_n(entry, count_, values.begin());
        bool isReached = true;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                isReached = labels.places.contains(inst->dest->label);
                if (isReached) load(labels, inst->dest->label, values);
            }
            if (!isReached) continue;
            writes_.arrive(inst, values.data());
            TZC_TRY(visit(inst, values.data(), true));
            TZC_TRY(pass(inst, values, true));
            TZC_TRY(visit(inst, values.data(), false));
            isReached = !endsFlow(inst);
        }
        return TZC_OK;
    }

    TZC_MM* mm_;
    uint32_t count_;
    Writes& writes_;
    Map<const NUR_Function*, uint32_t> effects_;
    Vector<Origins> effectValues_;
    Vector<const NUR_Function*> order_;
    Map<const NUR_Function*, uint32_t> entries_;
    Vector<Origins> entryValues_;
};

}  // namespace tzc
