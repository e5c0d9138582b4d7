// Moves what a loop computes anew in every round in front of it. An instruction may leave when
//
//     - it runs before the loop can be left, whichever way: Hoister::run()
//     - the loop changes nothing that it reads, and writes its result nowhere else: isInvariant()
//     - its readers in the loop stand behind it, and get nothing else: readerAllows(), decide()
//
// It is moved, so its def-use links stay true for the enclosing loops.
//
// Each result that leaves takes a register throughout the loop. A small loop has some to spare, and
// a large one few. But where a large one is unrolled altogether later on, what the copies of its
// body have in common takes registers anyway. So there are three kinds of loops:
//
//                         small    large                       large, becomes copies
//     most results        leave    for a gain: decide()        leave
//     parts of vectors    leave    for a gain                  stay: isInvariant()
//     products in sums    leave    stay, but for some sums:    stay: isAbsorbedBy()
//                                  canDoWithout()
#include "analysis/def_use/def_use.h"
#include "nur/emitter.h"
#include "opt/common/chains.h"
#include "opt/loops/hoisting.h"

using namespace tzc;

namespace {

enum class LoopKind {
    kSmall,
    kLarge,
    kBecomesCopies  // also large
};

class Hoister {
  public:
    explicit Hoister(TZC_LOOP_INFO* loop) : loop_(loop), opts_(loop->opts) {}

    TZC_ERR run();

  private:
    TZC_ERR findKind();
    bool isInvariant(NUR_Inst* inst) const;
    TZC_ERR decide(NUR_Inst* inst, bool* outAllowed);
    template <class Allows>
    bool allReadersByChains(NUR_Inst* inst, Allows allows) const;
    bool isBehindLoop(const NUR_Inst* reader) const {
        return !isInLoop(loop_, reader) && functionOf(reader) == opts_->function;
    }
    bool decidesOverJump(NUR_Inst* inst, uint32_t steps) const;
    bool readerAllows(NUR_Inst* inst, NUR_Inst* reader) const;
    bool isAbsorbedBy(NUR_Inst* inst, NUR_Inst* reader) const;
    bool canDoWithout(const NUR_Inst* product, NUR_Inst* sum) const;
    TZC_ERR hoist(NUR_Inst* inst);

    TZC_LOOP_INFO* loop_;
    TZC_LOOP_OPTS* opts_;
    LoopKind kind_ = LoopKind::kSmall;
};

// What reads a hoisted result may follow it, so the sweeps go on until one finds nothing.
TZC_ERR Hoister::run() {
    TZC_TRY(tzcLOOP_BuildDefTable(loop_));
    TZC_TRY(findKind());
    TZC_TRY(tzcLOOP_ComputeBackBone(loop_));
    TZC_LOOP_BB_ITERATOR it(opts_->mm);
    TZC_TRY(tzcLOOPBBIterator_Init(&it, loop_, TZC_LOOP_BREADTH_FIRST));
    for (uint32_t before = UINT32_MAX;
         std::exchange(before, opts_->hoistedCount) != opts_->hoistedCount;) {
        for (const auto& [block, _] : it.blocks) {
            if (!tzcLOOP_IsBackBoneBB(loop_, block)) continue;
            for (NUR_Inst* inst : instsOf(block)) {
                if (!isInvariant(inst)) continue;
                bool isAllowed;
                TZC_TRY(decide(inst, &isAllowed));
                if (isAllowed) TZC_TRY(hoist(inst));
            }
        }
    }
    if (loop_->preHead)
        opts_->trace.show(kTraceHoisting, "new generated preHead:\n", loop_->preHead);
    return TZC_OK;
}

// Needs to know what the loop writes.
TZC_ERR Hoister::findKind() {
    if (!isLarge(loop_)) return TZC_OK;
    bool becomesCopies = false;
    TZC_TRY(willUnrollFully(loop_, &becomesCopies));
    kind_ = becomesCopies ? LoopKind::kBecomesCopies : LoopKind::kLarge;
    return TZC_OK;
}

// ---- whether an instruction may leave

// Address registers are few, and later passes want these next to their readers.
bool staysWithItsReader(uint32_t opcode) {
    return opcode == NUR_OP_MOVA || queriesSampler(opcode);
}

// Whether the instruction alone writes its result in the loop, and nothing there changes what it
// reads. Its readers are asked later.
bool Hoister::isInvariant(NUR_Inst* inst) const {
    const uint32_t opcode = inst->opcode;
    if (!(opcodeInfo(opcode).flags & NUR_OPF_SHAREABLE) || writesMemory(opcode) ||
        staysWithItsReader(opcode))
        return false;

    const Regs written = regsWritten(inst);
    if (written.count != 1 || tzcLOOP_CountDefs(loop_, written) != 1) return false;
    if (loop_->bodyFlags & TZC_LOOP_EMITS && namesOutput(inst->dest)) return false;
    // Vectors whose parts come from different places take more instructions.
    const Regs others = {written.first, 1, NUR_ENABLE_XYZW & ~written.channels};
    if (kind_ == LoopKind::kBecomesCopies && tzcLOOP_CountDefs(loop_, others)) return false;

    if (readsChangingMemory(inst) &&
        (loop_->bodyFlags & TZC_LOOP_CHANGES_MEMORY || readsVolatile(inst)))
        return false;
    bool mayChange = hasRunTimeIndex(inst->dest);
    forEachSource(inst, [&](NUR_Operand* source) {
        mayChange = mayChange || hasRunTimeIndex(source) || opts_->hidden.has(source) ||
                    tzcLOOP_CountDefs(loop_, regsRead(inst, source));
    });
    return !mayChange;
}

// ---- whether its readers allow that

// Null when nobody in the block has written any of them.
NUR_Inst* lastWriterAbove(NUR_Inst* reader, const Regs& regs) {
    for (NUR_Inst* inst = reader; inst != reader->block->first;) {
        inst = inst->prev;
        if (regsWritten(inst).overlaps(regs)) return inst;
    }
    return nullptr;
}

// Whether the sum loses nothing when the product leaves the loop: `a * b + c * i` can still become
// a MAD with its other product, and `a * b + c` can follow.
bool Hoister::canDoWithout(const NUR_Inst* product, NUR_Inst* sum) const {
    return std::ranges::all_of(sourcesOf(sum), [&](NUR_Operand* source) {
        const Regs read = regsRead(sum, source);
        if (regOf(source) == regOf(product->dest) || !tzcLOOP_CountDefs(loop_, read)) return true;
        const NUR_Inst* writer = lastWriterAbove(sum, read);
        return writer && writer->opcode == NUR_OP_MUL;
    });
}

// Whether a later pass will fold the instruction into this reader, if they stay together. Then the
// loop would gain nothing by its leaving, and lose a register:
//
//     LSHIFT                           a load or store shifts its offset itself
//     MUL                              with the sum that reads it, it becomes a MAD, which takes no
//                                      longer than the sum
//     MOV of a constant, an input      the reader reads that itself
//     or a uniform
bool Hoister::isAbsorbedBy(NUR_Inst* inst, NUR_Inst* reader) const {
    if (isEmit(reader) || !isInSameBlock(inst, reader) || namesOutput(inst->dest)) return false;
    if (inst->opcode == NUR_OP_LSHIFT)
        return isPlainLoad(reader->opcode) || isPlainStore(reader->opcode);
    if (inst->opcode == NUR_OP_MUL && kind_ != LoopKind::kSmall) {
        // A sum that finds an element of a buffer becomes a MOV: see moveIntoAddresses().
        return (reader->opcode == NUR_OP_ADD || reader->opcode == NUR_OP_SUB) &&
               (kind_ == LoopKind::kBecomesCopies || !canDoWithout(inst, reader)) &&
               !findsElements(loop_, reader);
    }
    const NUR_Operand* source = inst->src[0];
    const bool isCopy =
        inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_COPY || inst->opcode == NUR_OP_CONVERT;
    return isCopy && (source->kind == NUR_OPND_CONST || namesInput(source) || namesUniform(source));
}

// Whether a jump in the loop depends on the instruction, with at most so many others in between.
bool Hoister::decidesOverJump(NUR_Inst* inst, uint32_t steps) const {
    if (isJump(inst)) return isInLoop(loop_, inst);
    if (!steps || !hasRegNumber(inst->dest) || !opts_->readers.isKnown(inst)) return false;
    return !opts_->readers.all(
        inst, [&](const Readers::Read& read) { return !decidesOverJump(read.inst, steps - 1); });
}

// That another definition may reach the reader as well is for decide() to find out.
bool Hoister::readerAllows(NUR_Inst* inst, NUR_Inst* reader) const {
    if (isBehindLoop(reader)) return true;
    if (!precedesInEveryRound(loop_, inst, reader)) return false;
    // The loop may be waiting for another thread to change the memory.
    const bool isTest =
        isJump(reader) || reader->opcode == NUR_OP_COMPARE || reader->opcode == NUR_OP_SET;
    const bool mayWait = readsChangingMemory(inst) && (isTest || decidesOverJump(reader, 3));
    return !mayWait && !isAbsorbedBy(inst, reader);
}

// Whether allows(reader) holds for all, and no other definition reaches one in the loop. Asks the
// def-use chains.
template <class Allows>
bool Hoister::allReadersByChains(NUR_Inst* inst, Allows allows) const {
    const TZC_DU_INFO* du = opts_->worker->duInfo;
    const Regs written = regsWritten(inst);
    for (const uint32_t channel : Channels(written.channels)) {
        const uint32_t index = findDef(du, inst, written.first, channel);
        if (index == NUR_NONE) return false;
        for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, index))) {
            if (!isRealInst(usage->inst)) continue;
            if (!allows(usage->inst)) return false;
            if (isBehindLoop(usage->inst)) continue;
            for (const uint32_t other : defIndexesOf(usage)) {
                const TZC_DU_DEF* def = defAt(du, other);
                if (other != index && def->reg == written.first && def->channel == channel)
                    return false;
            }
        }
    }
    return true;
}

// Whether an invariant instruction leaves the loop.
TZC_ERR Hoister::decide(NUR_Inst* inst, bool* outAllowed) {
    bool isUsedOutside = false;
    const auto allows = [&](NUR_Inst* reader) {
        isUsedOutside = isUsedOutside || !isInLoop(loop_, reader);
        return readerAllows(inst, reader);
    };
    TZC_TRY(opts_->readers.open(opts_->function->shader));
    if (opts_->readers.isKnown(inst)) {  // then no other definition reaches them
        *outAllowed =
            opts_->readers.all(inst, [&](const Readers::Read& read) { return allows(read.inst); });
    } else {  // the chains cost ten times as much, and are built only for these
        TZC_TRY(require(opts_->worker, TZC_PASS_NEEDS_DU_CHAINS));
        *outAllowed = allReadersByChains(inst, allows);
    }
    if (!*outAllowed) return TZC_OK;
    // A large loop gains much by each load that leaves it, and a value that is used behind it needs
    // a register anyway.
    const bool isSmallGain =
        kind_ == LoopKind::kLarge && !isUsedOutside && !isPlainLoad(inst->opcode);
    return isWorthRegister(loop_, isSmallGain, outAllowed);
}

// ---- how it leaves

TZC_ERR Hoister::hoist(NUR_Inst* inst) {
    opts_->trace.show(kTraceHoisting, "the following instruction is loop invariant:\n", inst);
    NUR_Inst* place;
    TZC_TRY(openPreHead(loop_, &place));
    if (inst->block->instCount == 1) {  // its block must not become empty
        Emitter code = Emitter::after(inst);
        code.effect(NUR_OP_NOP);
        TZC_TRY(code.finish());
    }
    // The loop writes them no more, so what reads them may follow.
    const Regs written = regsWritten(inst);
    for (const uint32_t channel : Channels(written.channels))
        loop_->defTable.find(written.first)->counts[channel] = 0;
    noteHoisted(loop_, channelCount(written.channels));
    opts_->readers.noteMoved(inst);
    return NUR_Function_MoveInstructionBefore(opts_->function, place, inst);
}

}  // namespace

TZC_ERR tzcLOOP_HoistInvariants(TZC_LOOP_INFO* loop) {
    if (isDebugging()) return TZC_OK;  // a debugger does not jump ahead
    showLoop(loop, kTraceHoisting, "loop invariant code motion input loop:\n");
    if (isClosedByJumps(loop)) TZC_TRY(Hoister(loop).run());
    showLoop(loop, kTraceHoisting, "loop invariant code motion output loop:\n");
    return TZC_OK;
}
