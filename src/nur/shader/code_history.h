// What a compile with debug information remembers of its code: where a variable has lost an
// assignment, so that its register holds an older value than the source says, and how the
// instructions stood before they were scheduled.
#pragma once

#include "nur/code/questions.h"
#include "nur/shader/value_names.h"
#include "nur/views.h"
#include "support/map.h"

namespace tzc {

// Most compiles have no debug information, so what the usual steps call stays out of their way.
class CodeHistory {
  public:
    struct Lost {
        uint32_t firstReg, regCount, channels;
        uint32_t order = NUR_NONE;  // of what no longer assigns, unless the order was noted later
        // The line that assigned, and the copy of the code; 0 when it may have been another one, or
        // none on some way.
        uint32_t location = 0, copy = 0;
        // What it wrote: the first channel of the first register.
        ValueNames::Part part = {};
        // The register or the part of a uniform that it copied, if any, and what went into each
        // channel.
        uint32_t copiedReg = NUR_NONE, swizzle = 0;
        ValueNames::Part uniform = {};
        bool isInFront = false;    // of the instruction with this order
        uint32_t next = NUR_NONE;  // of the same instruction
    };

    explicit CodeHistory(TZC_MM* mm) : names(mm), firsts_(mm), all_(mm), order_(mm) {}

    // Notes that the registers lose an assignment in front of an instruction. At the end of a
    // function, where that is null, nobody needs to know.
    void add(const NUR_Inst* before, Lost lost) {
        if (!before || hasFailed_) return;
        if (before->opcode == NUR_OP_LABEL) lost.location = 0;  // other ways lead there, too
        lost.next = firsts_.get(before, NUR_NONE);
        hasFailed_ = all_.push(lost) || firsts_.set(before, all_.size() - 1);
    }
    // To be called before an instruction is taken out: what is noted of it goes to the next one.
    [[gnu::noinline]] void leave(const NUR_Inst* inst) {
        leaveOrder(inst);
        names.forget(inst);
        if (!firsts_.contains(inst)) return;
        const uint32_t first = firsts_.get(inst);
        firsts_.erase(inst);
        if (!inst->next) return;
        // In front of what is noted there, so that all stays in the order of the code.
        uint32_t last = first;
        for (;; last = all_[last].next) {
            if (inst->next->opcode == NUR_OP_LABEL) all_[last].location = 0;
            if (all_[last].next == NUR_NONE) break;
        }
        all_[last].next = firsts_.get(inst->next, NUR_NONE);
        hasFailed_ |= firsts_.set(inst->next, first) != TZC_OK;
    }
    // `inst` was put in front of `before`, often to take its place, and gets what is noted of that.
    [[gnu::noinline]] void enter(const NUR_Inst* inst, const NUR_Inst* before) {
        names.follow(inst, before);
        const uint32_t first = firsts_.get(before, NUR_NONE);
        if (first == NUR_NONE) return;
        firsts_.erase(before);
        hasFailed_ |= firsts_.set(inst, first) != TZC_OK;
    }
    // What is lost in front of the instruction is lost in front of its copy, too.
    [[gnu::noinline]] void copyLost(const NUR_Inst* inst, const NUR_Inst* copy) {
        forEach(inst, [&](Lost lost) {
            lost.location = 0;
            add(copy, lost);
        });
    }
    bool hasLost(const NUR_Inst* inst) const { return firsts_.contains(inst); }
    template <class Visit>
    void forEach(const NUR_Inst* inst, const Visit& visit) const {
        for (uint32_t i = firsts_.get(inst, NUR_NONE); i != NUR_NONE; i = all_[i].next) {
            const Lost lost = all_[i];
            visit(lost);
        }
    }
    // To be called before instructions change places. Those that were added since the last time get
    // the places of their neighbours.
    TZC_ERR noteOrder(const NUR_Shader* shader) {
        const bool isFirst = order_.empty();
        for (const NUR_Inst* inst : AllInsts(shader))
            if (isFirst || !order_.contains(inst))
                TZC_TRY(order_.set(inst, isFirst ? order_.size() : orderOf(inst)));
        for (const auto& [inst, first] : firsts_)
            for (uint32_t i = first; i != NUR_NONE; i = all_[i].next)
                if (all_[i].order == NUR_NONE) {
                    all_[i].order = orderOf(inst);
                    all_[i].isInFront = true;
                }
        return TZC_OK;
    }
    // An instruction that moves keeps its place in this order. Null for one that was added since.
    const uint32_t* placeOf(const NUR_Inst* inst) const { return order_.find(inst); }
    TZC_ERR keepPlace(const NUR_Inst* inst, uint32_t place) { return order_.set(inst, place); }
    // The instruction's place in the order that was noted. A load or store that was added since has
    // the place of the instruction that it serves.
    uint32_t orderOf(const NUR_Inst* inst) const {
        if (order_.empty()) return NUR_NONE;
        while (inst->prev && inst->opcode == NUR_OP_STORE_S && !order_.contains(inst))
            inst = inst->prev;
        while (inst && !order_.contains(inst)) inst = inst->next;
        return inst ? order_.get(inst) : NUR_NONE;
    }
    // When memory ran out: other assignments may be lost that nobody knows of.
    bool hasFailed() const { return hasFailed_; }

    ValueNames names;

  private:
    // The loads and stores that serve the instruction stay in the code, and take over its place in
    // the order.
    void leaveOrder(const NUR_Inst* inst) {
        const uint32_t* order = order_.find(inst);
        if (!order) return;
        const uint32_t place = *order;
        for (const NUR_Inst* neighbour : {inst->prev, inst->next})
            if (neighbour && !order_.contains(neighbour))
                hasFailed_ |= order_.set(neighbour, place) != TZC_OK;
        order_.erase(inst);
    }

    Map<const NUR_Inst*, uint32_t> firsts_;
    Vector<Lost> all_;
    Map<const NUR_Inst*, uint32_t> order_;
    bool hasFailed_ = false;
};

}  // namespace tzc
