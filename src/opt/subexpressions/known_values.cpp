// Finds, remembers, forgets and moves known values. known_values.h shows the tables by an example.
#include "opt/subexpressions/known_values.h"

#include "analysis/def_use/joints.h"
#include "opt/subexpressions/expressions.h"
#include "opt/subexpressions/memory.h"
#include "opt/subexpressions/trace_bits.h"

namespace tzc {

namespace {

bool names(NUR_Inst* inst, const Regs& regs) {
    bool isNamed = regsWritten(inst).overlaps(regs);
    forEachSource(inst,
                  [&](NUR_Operand* source) { isNamed |= regsRead(inst, source).overlaps(regs); });
    return isNamed;
}

}  // namespace

KnownValues::Entry* KnownValues::find(const NUR_Inst* inst, uint64_t hash) {
    const uint32_t* place = newestByHash_.find(hash);
    Entry* entry = place ? &entries_[*place] : nullptr;
    return entry && entry->inst && computeTheSame(shader_, entry->inst, inst) ? entry : nullptr;
}

// An instruction that overwrites its own source leaves no known value behind, nor does a read of
// what may change at any time.
TZC_ERR KnownValues::remember(NUR_Inst* inst, uint64_t hash, bool isWorthSaving) {
    bool isLost = readsVolatile(inst);
    forEachSource(inst, [&](NUR_Operand* source) {
        isLost |= regsRead(inst, source).overlaps(regsWritten(inst));
    });
    if (isLost) return TZC_OK;
    trace_.show(kTraceNew, "Generated new expression:\n", inst);
    const uint32_t place = entries_.size();
    TZC_TRY(entries_.push({inst, isWorthSaving, false}));
    TZC_TRY(newestByHash_.set(hash, place));
    TZC_TRY(watchers_.add(regsWritten(inst), place));
    for (NUR_Operand* source : AllSources(inst))
        TZC_TRY(watchers_.add(regsRead(inst, source), place));
    return mayBeStoredTo(chains_, inst) ? memoryReads_.push(place) : TZC_OK;
}

// ---- forgetting

TZC_ERR KnownValues::forgetOverwritten(NUR_Inst* inst) {
    if (isEmpty()) return TZC_OK;
    if (isCall(inst)) {
        forgetAll();
        return TZC_OK;
    }
    const Regs regs = regsWritten(inst);
    TZC_TRY(saveResults(regs));
    watchers_.written(regs, [&](uint32_t place) {
        NUR_Inst* known = entries_[place].inst;
        if (known && names(known, regs)) forget(place, inst);  // else rename() has been there
    });
    if (writesMemory(inst->opcode) || ordersMemory(inst->opcode)) forgetMemory(inst);
    if (!isEmit(inst)) return TZC_OK;  // an EMIT leaves all outputs undefined
    for (const uint32_t reg : arrayOf<uint32_t>(chains_.du->outputRegs)) {
        watchers_.written({reg, 1, NUR_ENABLE_XYZW}, [&](uint32_t place) { forget(place, inst); });
    }
    return TZC_OK;
}

void KnownValues::forget(uint32_t place, const NUR_Inst* killer) {
    NUR_Inst* inst = std::exchange(entries_[place].inst, nullptr);
    if (inst) trace_.show(kTraceKills, "Expression:\n", inst, "is killed by:\n", killer);
}

void KnownValues::forgetMemory(NUR_Inst* inst) {
    // Bounds the number of loads that each store is compared with.
    constexpr uint32_t kMostKept = 32;
    uint32_t left = memoryReads_.size();
    memoryReads_.eraseIf([&](uint32_t place) {
        NUR_Inst* load = entries_[place].inst;
        if (left-- <= kMostKept && load && missesLoad(chains_, shader_, inst, load)) return false;
        forget(place, inst);
        return true;
    });
}

void KnownValues::forgetAll() {
    entries_.clear();
    newestByHash_.clear();
    watchers_.clear();
    memoryReads_.clear();
}

// ---- results in registers of their own

// Copies of a function, and the rounds of a loop, share their registers. What is about to be
// overwritten moves to a register of its own, so that the next copy finds it:
//
//     ADD t, a, b                        ADD s, a, b
//     MUL u, t, 2                        MUL u, s, 2
//     MOV t, c                      ->   MOV t, c
//     ADD t, a, b                        the same as s
TZC_ERR KnownValues::saveResults(const Regs& regs) {
    TZC_ERR err = TZC_OK;
    // Goes through them all, or up to a failure.
    (void)watchers_.any(regs, [&](uint32_t place) {
        const Entry& entry = entries_[place];
        if (entry.inst && entry.isWorthSaving && regsWritten(entry.inst).overlaps(regs) &&
            isRenamable(entry.inst))
            err = rename(entry.inst);
        return err != TZC_OK;
    });
    return err;
}

bool KnownValues::isRenamable(NUR_Inst* inst) const {
    return inst->opcode != NUR_OP_MOVA && !inst->isKept && isPrivate(inst->dest) &&
           hasPlainType(inst->dest) && inst->dest->kind == NUR_OPND_SYMBOL &&
           chains_.allUses(inst, [&](Use use) {
               return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL &&
                      !mayTouchArray(use.inst) && !isVision(use.inst) && !isJoint(use.inst) &&
                      chains_.onlyDefOf(use.inst, use.operand) == inst;
           });
}

TZC_ERR KnownValues::rename(NUR_Inst* inst) {
    const Regs old = regsWritten(inst);
    NUR_Symbol* reg;
    TZC_TRY(addRegisterLike(shader_, inst->dest->symbol, &reg));
    ++renameCount_;
    TZC_TRY(chains_.collectUses(inst, readers_));
    for (const Use use : readers_) forgetUsage(chains_.du, use.inst, use.operand);
    forgetDefs(chains_.du, inst);
    inst->dest->symbol = reg;
    TZC_TRY(recordDefs(chains_.du, inst));
    for (const Use use : readers_) {
        use.operand->symbol = reg;
        TZC_TRY(chains_.linkToDef(use.inst, use.operand, inst));
    }
    // Known values among the readers have another hash now.
    const Regs own = regsWritten(inst);
    TZC_ERR err = TZC_OK;
    (void)watchers_.any(old, [&](uint32_t place) {
        NUR_Inst* known = entries_[place].inst;
        if (known && names(known, own)) err = newestByHash_.set(hashOf(shader_, known), place);
        return err != TZC_OK;
    });
    return err;
}

}  // namespace tzc
