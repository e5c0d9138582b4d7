// Moves what a loop computes anew in every round in front of it.
//
// An instruction may go when it runs before the loop can be left, nothing in the loop changes what
// it reads, it alone writes its result there, and nobody reads the older value meanwhile. It is
// moved, so its def-use links stay true for the enclosing loops.
//
// A sum that finds an element of a buffer changes, but may have a part that does not. The buffer's
// address takes that over in front of the loop:
//
//                                            MUL   distance, row, 4
//     head:  ADD   t, row, i                 ADD   start, buffer, distance
//            MUL   u, t, 4             head: MOV   t, i
//            LOAD  v, buffer, u              MUL   u, t, 4
//                                            LOAD  v, start, u
//
// Each hoisted result takes a register throughout the loop. A small loop is taken to have some to
// spare, and a large one gives up only what isWorthIt() allows. But a large loop that will be
// unrolled altogether, which comes later, leaves copies of its body. What they have in common takes
// registers anyway, so it is hoisted as from a small loop, but for three things: parts of vectors,
// which are put together in more instructions then; products that are added to something, since the
// two become a MAD; and sums of the counter and a number, which the compiler computes for each
// copy.
#include "analysis/cfg.h"
#include "analysis/def_use/def_use.h"
#include "nur/emitter.h"
#include "opt/common/chains.h"
#include "opt/loops/loop.h"

using namespace tzc;

namespace {

// With no more registers the chip still runs many threads at a time.
constexpr uint32_t kSpareChannels = 16 * NUR_CHANNEL_COUNT;

// Address registers are few, and later passes want these next to their readers.
bool staysWithItsReader(uint32_t opcode) {
    return opcode == NUR_OP_MOVA || queriesSampler(opcode);
}

bool readsChangingMemory(const NUR_Inst* inst) {
    return readsMemory(inst->opcode) && !readsUniformBlock(inst);
}

bool isPlainWord(const NUR_Operand* operand) {
    const uint32_t scalar = scalarTypeOf(operand->typeId);
    return (operand->kind == NUR_OPND_IMMEDIATE ||
            (operand->kind == NUR_OPND_SYMBOL && !isIndexed(operand))) &&
           (scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT) && !isModifiedOrShifted(operand);
}

// By which number the reader multiplies this source; 0 for any other reader.
uint32_t factorBeside(const NUR_Inst* reader, const NUR_Operand* source) {
    const bool isShift = reader->opcode == NUR_OP_LSHIFT;
    if ((!isShift && reader->opcode != NUR_OP_MUL) || source != reader->src[0]) return 0;
    const NUR_Operand* number = reader->src[1];
    if (number->kind != NUR_OPND_IMMEDIATE || !isPlainWord(number)) return 0;
    return isShift ? 1u << (number->immediate & 31) : number->immediate;
}

class Hoister {
  public:
    // The option licm says how many instructions make a loop long.
    explicit Hoister(TZC_LOOP_INFO* loop)
        : loop_(loop),
          opts_(loop->opts),
          isLong_(tzcLOOP_GetInstCount(loop) > opts_->options->licm && !opts_->hasRelaxedLimits) {}

    TZC_ERR run();
    TZC_ERR moveIntoAddresses();

  private:
    // What a sum counts: elements of one buffer, and how many bytes lie from each to the next.
    struct Elements {
        const NUR_Operand* buffer = nullptr;
        uint32_t size = 0;
    };

    TZC_ERR look();
    NUR_Operand* bufferBeside(NUR_Inst* reader, const NUR_Operand* index) const;
    bool handsOn(NUR_Inst* reader, const NUR_Operand* index) const;
    template <class Visit>
    bool allElements(NUR_Inst* index, uint32_t size, Visit& visit, uint32_t depth = 0) const;
    // No buffer when it does anything else, or is no sum.
    Elements elementsFoundBy(NUR_Inst* sum) const;
    bool isFixed(NUR_Inst* inst, NUR_Operand* source) const;
    TZC_ERR moveIntoAddress(NUR_Inst* sum);
    bool isInvariant(NUR_Inst* inst) const;
    bool readersAllow(NUR_Inst* inst, bool* isUsedOutside) const;
    TZC_ERR isWorthIt(const NUR_Inst* inst, bool isUsedOutside, bool* outIs);
    bool precedesInEveryRound(const NUR_Inst* inst, const NUR_Inst* reader) const;
    bool readerAllows(NUR_Inst* inst, NUR_Inst* reader, bool* isUsedOutside) const;
    bool canDoWithout(const NUR_Inst* product, NUR_Inst* sum) const;
    bool isAbsorbedBy(NUR_Inst* inst, NUR_Inst* reader) const;
    TZC_ERR decide(NUR_Inst* inst, bool* outAllowed);
    TZC_ERR hoist(NUR_Inst* inst);
    // See the top: a small loop has some, and one that becomes copies is treated like that.
    bool hasRegistersToSpare() const { return !isLong_ || isUnrolled_; }

    TZC_LOOP_INFO* loop_;
    TZC_LOOP_OPTS* opts_;
    bool isLong_;
    // It will become copies; see the top. run() asks only about long loops, since short ones have
    // registers to spare anyway.
    bool isUnrolled_ = false;
};

bool Hoister::isInvariant(NUR_Inst* inst) const {
    const uint32_t opcode = inst->opcode;
    if (!(opcodeInfo(opcode).flags & NUR_OPF_SHAREABLE) || writesMemory(opcode) ||
        staysWithItsReader(opcode))
        return false;
    if (readsChangingMemory(inst) &&
        (loop_->bodyFlags & TZC_LOOP_CHANGES_MEMORY || readsVolatile(inst)))
        return false;
    const Regs written = regsWritten(inst);
    if (written.count != 1 || tzcLOOP_CountDefs(loop_, written) != 1) return false;
    // Vectors whose parts come from different places take more instructions.
    const Regs others = {written.first, 1, NUR_ENABLE_XYZW & ~written.channels};
    if (isUnrolled_ && tzcLOOP_CountDefs(loop_, others)) return false;
    if (loop_->bodyFlags & TZC_LOOP_EMITS && namesOutput(inst->dest)) return false;
    bool mayChange = hasRunTimeIndex(inst->dest);
    forEachSource(inst, [&](NUR_Operand* source) {
        mayChange = mayChange || hasRunTimeIndex(source) || opts_->hidden.has(source) ||
                    tzcLOOP_CountDefs(loop_, regsRead(inst, source));
    });
    return !mayChange;
}

// Whether the sum loses nothing when the product leaves the loop: it can follow, or the peephole
// optimiser makes a MAD of it and of the product that is its other source.
bool Hoister::canDoWithout(const NUR_Inst* product, NUR_Inst* sum) const {
    return std::ranges::all_of(sourcesOf(sum), [&](NUR_Operand* source) {
        const Regs read = regsRead(sum, source);
        if (regOf(source) == regOf(product->dest) || !tzcLOOP_CountDefs(loop_, read)) return true;
        for (NUR_Inst* inst = sum; inst != sum->block->first;) {
            inst = inst->prev;
            if (regsWritten(inst).overlaps(read)) return inst->opcode == NUR_OP_MUL;
        }
        return false;
    });
}

// Whether a later pass will fold the instruction into this reader, if they stay together. Of a
// product and a sum the peephole optimiser makes a MAD. Without the product the sum takes as long
// as that, so the loop would gain nothing and lose a register:
//
//     small loop               has registers to spare, so the product leaves
//     large loop               it stays, unless canDoWithout()
//     large, will be unrolled  it stays
//
// But a sum that finds an element of a buffer keeps nothing: moveIntoAddress() makes a MOV of it.
bool Hoister::isAbsorbedBy(NUR_Inst* inst, NUR_Inst* reader) const {
    if (isEmit(reader) || !isInSameBlock(inst, reader) || namesOutput(inst->dest)) return false;
    if (inst->opcode == NUR_OP_LSHIFT)
        return isPlainLoad(reader->opcode) || isPlainStore(reader->opcode);
    if (inst->opcode == NUR_OP_MUL && (isUnrolled_ || isLong_))
        return (reader->opcode == NUR_OP_ADD || reader->opcode == NUR_OP_SUB) &&
               (isUnrolled_ || !canDoWithout(inst, reader)) && !elementsFoundBy(reader).buffer;
    const NUR_Operand* source = inst->src[0];
    const bool isCopy =
        inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_COPY || inst->opcode == NUR_OP_CONVERT;
    return isCopy && (source->kind == NUR_OPND_CONST || namesInput(source) || namesUniform(source));
}

// Whether the instruction runs before the reader in every round. If not, the reader may get what an
// earlier visit to the loop has left, though nothing else writes it.
bool Hoister::precedesInEveryRound(const NUR_Inst* inst, const NUR_Inst* reader) const {
    if (functionOf(reader) != opts_->function) return !(loop_->bodyFlags & TZC_LOOP_CALLS);
    return isInSameBlock(inst, reader) ? comesBefore(inst, reader)
                                       : dominates(opts_, inst->block, reader->block);
}

// Whether the reader lets the instruction go. That another definition may reach it as well is for
// readersAllow() to find out.
bool Hoister::readerAllows(NUR_Inst* inst, NUR_Inst* reader, bool* isUsedOutside) const {
    const bool isInside = reader->inBlock && tzcLOOP_IsBBInLoop(loop_, reader->block);
    *isUsedOutside |= !isInside;
    if (!isInside && functionOf(reader) == opts_->function) return true;
    if (!precedesInEveryRound(inst, reader)) return false;
    // The loop may be waiting for another thread to change the memory.
    const bool isTest =
        isJump(reader) || reader->opcode == NUR_OP_COMPARE || reader->opcode == NUR_OP_SET;
    return !(isTest && readsChangingMemory(inst)) && !isAbsorbedBy(inst, reader);
}

bool Hoister::readersAllow(NUR_Inst* inst, bool* isUsedOutside) const {
    const TZC_DU_INFO* du = opts_->worker->duInfo;
    const Regs written = regsWritten(inst);
    for (const uint32_t channel : Channels(written.channels)) {
        const uint32_t index = findDef(du, inst, written.first, channel);
        if (index == NUR_NONE) return false;
        for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, index))) {
            NUR_Inst* reader = usage->inst;
            if (!isRealInst(reader)) continue;
            if (!readerAllows(inst, reader, isUsedOutside)) return false;
            const bool isInside = reader->inBlock && tzcLOOP_IsBBInLoop(loop_, reader->block);
            if (!isInside && functionOf(reader) == opts_->function) continue;
            for (const uint32_t other : defIndexesOf(usage)) {
                const TZC_DU_DEF* def = defAt(du, other);
                if (other != index && def->reg == written.first && def->channel == channel)
                    return false;
            }
        }
    }
    return true;
}

// Whether the gain is worth a register: in a large loop, or when many values have been hoisted,
// only while there are some to spare. But a large loop gains much by each load that leaves it, and
// a value that is used behind it needs a register anyway.
TZC_ERR Hoister::isWorthIt(const NUR_Inst* inst, bool isUsedOutside, bool* outIs) {
    const bool areMany = opts_->hoistedCount >= opts_->hoistBudget;
    *outIs = !areMany && (hasRegistersToSpare() || isUsedOutside || isPlainLoad(inst->opcode));
    if (*outIs) return TZC_OK;
    const uint32_t most = areMany ? opts_->hoistBudget * NUR_CHANNEL_COUNT : kSpareChannels;
    TZC_TRY(opts_->liveChannels.open(opts_));
    *outIs = opts_->liveChannels.mostIn(loop_) < std::min(most, kSpareChannels);
    return TZC_OK;
}

// The chains cost ten times as much, and are built only for what the readers do not know.
TZC_ERR Hoister::decide(NUR_Inst* inst, bool* outAllowed) {
    TZC_TRY(opts_->readers.open(opts_->function->shader));
    bool isUsedOutside = false;
    if (opts_->readers.isKnown(inst)) {
        *outAllowed = opts_->readers.all(inst, [&](const Readers::Read& read) {
            return readerAllows(inst, read.inst, &isUsedOutside);
        });
    } else {
        TZC_TRY(require(opts_->worker, TZC_PASS_NEEDS_DU_CHAINS));
        *outAllowed = readersAllow(inst, &isUsedOutside);
    }
    return *outAllowed ? isWorthIt(inst, isUsedOutside, outAllowed) : TZC_OK;
}

// A block of a label and a NOP in front of the head, which all ways from outside lead through.
TZC_ERR tzcLOOP_CreatePreHead(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK** outBlock) {
    TZC_BASIC_BLOCK* head = loop->head;
    const TZC_BASIC_BLOCK* fallsIn = tzcCFG_GetPrevBBByInstOrder(head);
    TZC_TRY(tzcCFG_InsertNewBBBefore(head, NUR_OP_LABEL, outBlock));
    TZC_BASIC_BLOCK* block = *outBlock;
    Emitter code = Emitter::after(block->first);
    code.effect(NUR_OP_NOP);
    TZC_TRY(code.finish());
    TZC_TRY(tzcLOOP_AddBBToLoop(loop->parent, block));
    TZC_TRY(loop->opts->headOfPreHead.set(block, head));
    for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(head)) {
        if (tzcLOOP_IsBBInLoop(loop, before)) continue;
        const bool jumps = tzcCFG_GetJmpTargetBB(before) == head;
        TZC_TRY(tzcCFG_ChangeBBSuccessors(before, jumps ? block : nullptr,
                                          !jumps || before == fallsIn ? block : nullptr));
    }
    return tzcCFG_AddEdge(head->cfg, block, head, TZC_EDGE_ALWAYS);
}

TZC_ERR Hoister::hoist(NUR_Inst* inst) {
    opts_->trace.show(kTraceHoisting, "the following instruction is loop invariant:\n", inst);
    if (!loop_->preHead) TZC_TRY(tzcLOOP_CreatePreHead(loop_, &loop_->preHead));
    if (inst->block->instCount == 1) {  // its block must not become empty
        Emitter code = Emitter::after(inst);
        code.effect(NUR_OP_NOP);
        TZC_TRY(code.finish());
    }
    // The loop writes them no more, so what reads them may follow.
    const Regs written = regsWritten(inst);
    for (const uint32_t channel : Channels(written.channels))
        loop_->defTable.find(written.first)->counts[channel] = 0;
    ++opts_->hoistedCount;
    opts_->liveChannels.add(loop_, channelCount(written.channels));
    opts_->readers.noteMoved(inst);
    NUR_Inst* place = loop_->preHead->last;
    return NUR_Function_MoveInstructionBefore(opts_->function, place, inst);
}

// Learns what the loop writes, whether it will become copies, and which blocks always run.
TZC_ERR Hoister::look() {
    TZC_TRY(tzcLOOP_BuildDefTable(loop_));
    if (isLong_) TZC_TRY(willUnrollFully(loop_, &isUnrolled_));
    return tzcLOOP_ComputeBackBone(loop_);
}

// What reads a hoisted result may follow it, so the sweeps go on until one finds nothing.
TZC_ERR Hoister::run() {
    TZC_TRY(look());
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

// ---- elements of buffers

bool Hoister::isFixed(NUR_Inst* inst, NUR_Operand* source) const {
    return isLiteral(source) ||
           (!opts_->hidden.has(source) && !tzcLOOP_CountDefs(loop_, regsRead(inst, source)));
}

// The address to which the reader adds the index; null when it does anything else. Accesses will
// name a register in its place. So it is not that of a uniform block, by which readsUniformBlock()
// knows that nothing changes the memory, nor that of a volatile buffer, which anybody may change.
NUR_Operand* Hoister::bufferBeside(NUR_Inst* reader, const NUR_Operand* index) const {
    const bool isAccess = isPlainLoad(reader->opcode) || isPlainStore(reader->opcode);
    const bool isSum = reader->opcode == NUR_OP_ADD && reader->dest->swizzle == NUR_ENABLE_X;
    if (isAccess ? index != reader->src[1] : !isSum) return nullptr;
    NUR_Operand* buffer = reader->src[index == reader->src[0]];
    if (buffer->kind != NUR_OPND_SYMBOL || !isPlainWord(buffer)) return nullptr;
    const bool isAddress = namesUniform(buffer)
                               ? buffer->symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR &&
                                     !(buffer->symbol->qualifier & NUR_QUALIFIER_VOLATILE)
                               : isAccess && isFixed(reader, buffer);
    return isAddress ? buffer : nullptr;
}

// Whether the result is the index, or that and something fixed.
bool Hoister::handsOn(NUR_Inst* reader, const NUR_Operand* index) const {
    return std::ranges::all_of(sourcesOf(reader), isPlainWord) &&
           (reader->opcode == NUR_OP_MOV ||
            (reader->opcode == NUR_OP_ADD &&
             isFixed(reader, reader->src[index == reader->src[0]])));
}

// visit(buffer, size) for each access that finds its element by the index, and each address of one,
// until a call returns false. False as well when anything else reads the index.
template <class Visit>
bool Hoister::allElements(NUR_Inst* index, uint32_t size, Visit& visit, uint32_t depth) const {
    constexpr uint32_t kMostSteps = 8;  // from the index to the access
    if (depth > kMostSteps || !isPlainWord(index->dest) || index->dest->swizzle != NUR_ENABLE_X ||
        opts_->hidden.has(index->dest) || !opts_->readers.isKnown(index))
        return false;
    return opts_->readers.all(index, [&](const Readers::Read& read) {
        NUR_Inst* reader = read.inst;
        if (!reader->inBlock || !tzcLOOP_IsBBInLoop(loop_, reader->block) ||
            !precedesInEveryRound(index, reader) || !isPlainWord(read.source))
            return false;
        if (NUR_Operand* buffer = bufferBeside(reader, read.source)) return visit(buffer, size);
        const uint32_t factor =
            handsOn(reader, read.source) ? 1 : factorBeside(reader, read.source);
        return factor && allElements(reader, size * factor, visit, depth + 1);
    });
}

Hoister::Elements Hoister::elementsFoundBy(NUR_Inst* sum) const {
    Elements found;
    const auto isAlike = [&](const NUR_Operand* buffer, uint32_t size) {
        if (!found.buffer) found = {buffer, size};
        return buffer->symbol == found.buffer->symbol && buffer->swizzle == found.buffer->swizzle &&
               size == found.size;
    };
    return sum->opcode == NUR_OP_ADD && allElements(sum, 1, isAlike) ? found : Elements{};
}

TZC_ERR Hoister::moveIntoAddress(NUR_Inst* sum) {
    const Elements found = elementsFoundBy(sum);
    if (!found.buffer || !std::ranges::all_of(sourcesOf(sum), isPlainWord)) return TZC_OK;
    const bool isSecondFixed = isFixed(sum, sum->src[1]);
    NUR_Operand* fixed = sum->src[isSecondFixed];
    if (isFixed(sum, sum->src[0]) == isSecondFixed) return TZC_OK;
    // In each copy of an unrolled round the counter is a number too. The compiler adds the two, so
    // the sum costs nothing there.
    if (isLiteral(fixed) && isUnrolled_) return TZC_OK;
    bool isWorthARegister;
    TZC_TRY(isWorthIt(sum, false, &isWorthARegister));
    if (!isWorthARegister) return TZC_OK;

    opts_->trace.show(kTraceHoisting, "a part of this sum goes into the address:\n", sum);
    if (!loop_->preHead) TZC_TRY(tzcLOOP_CreatePreHead(loop_, &loop_->preHead));
    Emitter code = Emitter::before(loop_->preHead->last);
    const Value distance = code.mul(NUR_TYPE_UINT, Value(fixed).x().as(NUR_TYPE_UINT), found.size);
    const Value start =
        code.add(NUR_TYPE_UINT, Value(found.buffer).x().as(NUR_TYPE_UINT), distance);
    TZC_TRY(code.finish());
    const auto beginThere = [&](NUR_Operand* buffer, uint32_t) {
        const bool isBigEndian = buffer->isBigEndian;
        start.storeIn(buffer);
        buffer->isBigEndian = isBigEndian;
        return true;
    };
    allElements(sum, 1, beginThere);  // for the accesses that elementsFoundBy() has compared
    becomeMove(sum, !isSecondFixed);
    ++opts_->hoistedCount;
    opts_->liveChannels.add(loop_, 1);
    report(opts_->worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

TZC_ERR Hoister::moveIntoAddresses() {
    TZC_TRY(opts_->readers.open(opts_->function->shader));
    // A first guess, by what hoisting has left in the table of writes. moveIntoAddress() asks
    // again.
    bool hasWork = false;
    for (const auto& [block, _] : loop_->body) {
        for (NUR_Inst* inst : instsOf(block)) hasWork = hasWork || elementsFoundBy(inst).buffer;
    }
    if (!hasWork) return TZC_OK;
    TZC_TRY(look());
    if (!isUnrolled_) TZC_TRY(willUnrollFully(loop_, &isUnrolled_));
    for (const auto& [block, _] : loop_->body) {
        if (!tzcLOOP_IsBackBoneBB(loop_, block)) continue;
        for (NUR_Inst* inst : instsOf(block)) {
            TZC_TRY(moveIntoAddress(inst));
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcLOOP_HoistInvariants(TZC_LOOP_INFO* loop) {
    if (isDebugging()) return TZC_OK;  // a debugger does not jump ahead
    showLoop(loop, kTraceHoisting, "loop invariant code motion input loop:\n");
    if (isClosedByJumps(loop)) TZC_TRY(Hoister(loop).run());
    showLoop(loop, kTraceHoisting, "loop invariant code motion output loop:\n");
    return TZC_OK;
}

TZC_ERR tzc::moveIntoAddresses(TZC_LOOP_INFO* loop) {
    const TZC_LOOP_OPTS* opts = loop->opts;
    // Robust access compares each address with its buffer's bounds, and wants them together.
    if (isDebugging() || opts->worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS ||
        !isClosedByJumps(loop))
        return TZC_OK;
    return Hoister(loop).moveIntoAddresses();
}
