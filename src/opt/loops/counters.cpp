// What a loop writes, and how it counts:
//
//           MOV      i, 0            the lower bound
//     head: ...
//           ADD      i, i, 2         a constant changes i in every round: it is an induction
//                                    variable, or IV
//           JMPC.lt  head, i, n      n is the upper bound
#include "analysis/cfg.h"
#include "opt/loops/loop.h"

using namespace tzc;

// ---- what a loop writes

TZC_ERR tzcLOOP_AddDef(TZC_LOOP_DEF_TABLE* table, const Regs& regs) {
    for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
        TZC_LOOP_DEF* def = table->find(reg);
        if (!def) {
            TZC_TRY(table->set(reg));
            def = &table->end()[-1].value;
        }
        for (const uint32_t channel : Channels(regs.channels))
            def->counts[channel] += def->counts[channel] != UINT16_MAX;
    }
    return TZC_OK;
}

TZC_ERR tzcLOOP_BuildDefTable(TZC_LOOP_INFO* loop) {
    tzcLOOP_ClearDefTable(&loop->defTable);
    loop->bodyFlags = 0;
    for (const auto& block : loop->body) {
        for (NUR_Inst* inst : instsOf(block.key)) {
            TZC_TRY(tzcLOOP_AddDef(&loop->defTable, regsWritten(inst)));
            const uint32_t opcode = inst->opcode;
            if (opcode == NUR_OP_EMIT0 || opcode == NUR_OP_EMIT) loop->bodyFlags |= TZC_LOOP_EMITS;
            if (writesMemory(opcode) || ordersMemory(opcode))
                loop->bodyFlags |= TZC_LOOP_CHANGES_MEMORY;
            if (isCall(inst))
                loop->bodyFlags |= TZC_LOOP_EMITS | TZC_LOOP_CHANGES_MEMORY | TZC_LOOP_CALLS;
        }
    }
    return TZC_OK;
}

static uint32_t countIn(const TZC_LOOP_DEF_TABLE& table, const Regs& regs) {
    uint32_t most = 0;
    for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
        const TZC_LOOP_DEF def = table.get(reg);
        for (const uint32_t channel : Channels(regs.channels))
            most = std::max<uint32_t>(most, def.counts[channel]);
    }
    return most;
}

uint32_t tzcLOOP_CountDefs(const TZC_LOOP_INFO* loop, const Regs& regs) {
    if (loop->opts->hidden.isUnseen(regs)) return UINT16_MAX;
    const bool calls = loop->bodyFlags & TZC_LOOP_CALLS;
    return countIn(loop->defTable, regs) + (calls ? countIn(loop->opts->calleeWrites, regs) : 0);
}

// ---- counters

namespace {

bool isCounterType(uint32_t typeId) {
    return typeId == NUR_TYPE_FLOAT || typeId == NUR_TYPE_INT || typeId == NUR_TYPE_UINT;
}

// Whether the operand takes its value as it is, and as the same kind of number as the counter.
bool isPlain(const NUR_Operand* operand, uint32_t counterTypeId) {
    const uint32_t typeId = scalarTypeOf(operand->typeId);
    return (operand->kind == NUR_OPND_IMMEDIATE ||
            (operand->kind == NUR_OPND_SYMBOL && !isIndexed(operand))) &&
           !isModifiedOrShifted(operand) && isCounterType(typeId) &&
           areSameClass(typeId, counterTypeId);
}

bool reads(const NUR_Operand* source, uint32_t lane, uint32_t reg, uint32_t channel) {
    return regOf(source) == reg && nurSwizzleChannel(source->swizzle, lane) == channel;
}

// Makes the record of a channel that the instruction changes by an immediate; false for any other.
bool tzcLOOP_InitIV(TZC_LOOP_IV* iv, NUR_Inst* update, uint32_t channel) {
    const uint32_t typeId = scalarTypeOf(update->dest->typeId);
    const NUR_Operand* old = update->src[0];
    const NUR_Operand* step = update->src[1];
    const bool isCommutative = update->opcode == NUR_OP_ADD || update->opcode == NUR_OP_MUL;
    if (isCommutative && old->kind == NUR_OPND_IMMEDIATE) std::swap(old, step);
    const uint32_t reg = regOf(update->dest);
    if (step->kind != NUR_OPND_IMMEDIATE || reg == NUR_NONE || !reads(old, channel, reg, channel))
        return false;
    if (!isPlain(update->dest, typeId) || !isPlain(old, typeId) || !isPlain(step, typeId))
        return false;
    // countRounds() in unroll.cpp shifts zeros in, and no sign.
    const bool isShift = update->opcode == NUR_OP_RSHIFT;
    if (isShift && (typeId != NUR_TYPE_UINT || scalarTypeOf(old->typeId) != typeId)) return false;

    *iv = {.reg = reg,
           .channel = channel,
           .update = update,
           .typeId = typeId,
           .step = step->immediate};
    if (update->opcode == NUR_OP_SUB)
        NUR_ScalarConstVal_Negate(isFloatType(typeId) ? typeId : uint32_t{NUR_TYPE_INT},
                                  &step->immediate, &iv->step);
    return true;
}

TZC_ERR tzcLOOP_NewIV(TZC_LOOP_INFO* loop, NUR_Inst* update, uint32_t channel) {
    TZC_LOOP_IV iv;
    if (!tzcLOOP_InitIV(&iv, update, channel)) return TZC_OK;
    iv.isBasic = tzcLOOP_CountDefs(loop, {iv.reg, 1, 1u << channel}) == 1;
    return loop->ivs.push(iv);
}

// Whether a way leads from the block back to it without passing the head.
TZC_ERR findInnerCycle(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* start, bool* outFound) {
    BlockSet reached(loop->opts->mm);
    TZC_TRY(reached.set(start));
    *outFound = false;
    for (uint32_t i = 0; i < reached.size(); ++i) {
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(reached.begin()[i].key)) {
            if (next == loop->head || !tzcLOOP_IsBBInLoop(loop, next)) continue;
            *outFound |= next == start;
            TZC_TRY(reached.set(next));
        }
    }
    return TZC_OK;
}

// The COMPARE whose result the jump asks for, by the truth value that a CSELECT has made of it;
// null when the three say anything else:
//
//     COMPARE.lt      t.x, i, n
//     CSELECT.selmsb  u.x, t.x, 1, 0
//     JMPC.ne         head, u.x, 0
NUR_Inst* compareBehind(const NUR_Inst* select, const NUR_Inst* jump) {
    NUR_Inst* compare = select->prev;
    const bool isTruthValue =
        select->condition == NUR_COND_SELMSB && readsResultOf(select->src[0], compare) &&
        isIntegerType(compare->dest->typeId) && isIntegerType(select->dest->typeId) &&
        isImmediate(select->src[1], 1) && isImmediate(select->src[2], 0) &&
        readsResultOf(jump->src[0], select) && isIntegerType(jump->src[0]->typeId) &&
        isImmediate(jump->src[1], 0);
    const bool asksForIt = jump->condition == NUR_COND_NE || jump->condition == NUR_COND_EQ;
    return isTruthValue && asksForIt && NUR_ConditionOp_IsTwoOperandCompare(compare->condition)
               ? compare
               : nullptr;
}

// The instruction that compares at the bottom of the loop, and the condition on which the loop goes
// on. That is the jump itself, as in `JMPC.lt head, i, n`, or a COMPARE. Null for any other test.
NUR_Inst* findCompare(const TZC_LOOP_INFO* loop, uint32_t* outCondition) {
    NUR_Inst* jump = loop->end->last;
    if (jump->opcode != NUR_OP_JMPC || tzcCFG_GetJmpTargetBB(loop->end) != loop->head ||
        !NUR_ConditionOp_IsTwoOperandCompare(jump->condition))
        return nullptr;
    *outCondition = jump->condition;
    const NUR_Inst* select = jump->prev;
    const bool readsSelected = select->opcode == NUR_OP_CSELECT &&
                               select->prev->opcode == NUR_OP_COMPARE &&
                               regOf(jump->src[0]) == regOf(select->dest);
    if (!readsSelected) return jump;
    NUR_Inst* compare = compareBehind(select, jump);
    if (compare)
        *outCondition = jump->condition == NUR_COND_NE
                            ? compare->condition
                            : NUR_ConditionOp_Reverse(compare->condition);
    return compare;
}

const TZC_LOOP_IV* counterRead(const TZC_LOOP_INFO* loop, const NUR_Operand* source) {
    const TZC_LOOP_IV* iv =
        tzcLOOP_FindIV(loop, regOf(source), nurSwizzleChannel(source->swizzle, 0));
    return iv && iv->isBasic ? iv : nullptr;
}

TZC_ERR findUpperBound(TZC_LOOP_INFO* loop) {
    TZC_LOOP_UPPER_BOUND found = {};
    NUR_Inst* compare = found.compare = findCompare(loop, &found.condition);
    if (!compare) return TZC_OK;
    found.variable = compare->src[0];
    found.bound = compare->src[1];
    if (counterRead(loop, found.bound)) {
        std::swap(found.variable, found.bound);
        found.condition = NUR_ConditionOp_SwapOperands(found.condition);
    }
    found.iv = counterRead(loop, found.variable);
    if (!found.iv || counterRead(loop, found.bound)) return TZC_OK;
    // The first source says whether there are signs, and a swap has made it the second.
    if (found.variable != compare->src[0] &&
        scalarTypeOf(found.variable->typeId) != scalarTypeOf(found.bound->typeId))
        return TZC_OK;
    for (const NUR_Operand* source : {found.variable, found.bound}) {
        const bool isOneValue =
            isLiteral(source) || channelCount(channelsRead(compare, source)) == 1;
        if (!isPlain(source, found.iv->typeId) || !isOneValue) return TZC_OK;
    }
    bool runsSeveralTimes = false;
    TZC_TRY(findInnerCycle(loop, found.iv->update->block, &runsSeveralTimes));
    if (runsSeveralTimes) return TZC_OK;
    loop->upperBound = found;
    if (loop->opts->trace.has(kTraceUnrolling)) tzcLOOP_DumpUpperBound(&found, loop->opts->trace);
    return TZC_OK;
}

// The only block outside that leads to the head; null when there are several.
const TZC_BASIC_BLOCK* blockBefore(const TZC_LOOP_INFO* loop) {
    if (tzcUNILST_GetNodeCount(&loop->head->node.predecessors) != 2) return nullptr;
    for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(loop->head)) {
        if (before != loop->end) return before;
    }
    return nullptr;
}

// The only block that leads to this one; null when there are several, or none.
const TZC_BASIC_BLOCK* blockBefore(const TZC_BASIC_BLOCK* block) {
    return tzcUNILST_GetNodeCount(&block->node.predecessors) == 1
               ? *predecessorsOf<TZC_BASIC_BLOCK>(block).begin()
               : nullptr;
}

// The instruction that writes the counter last on the only way into the loop; null when that is not
// known.
NUR_Inst* findWriteBefore(const TZC_LOOP_INFO* loop, const Regs& counter) {
    const bool isWrittenByCallees = countIn(loop->opts->calleeWrites, counter);
    for (const TZC_BASIC_BLOCK* block = blockBefore(loop); block; block = blockBefore(block)) {
        for (NUR_Inst* inst = block->last; inst;
             inst = inst == block->first ? nullptr : inst->prev) {
            if (isCall(inst) ? isWrittenByCallees : regsWritten(inst).overlaps(counter))
                return inst;
        }
    }
    return nullptr;
}

}  // namespace

TZC_ERR tzcLOOP_DetectIVs(TZC_LOOP_INFO* loop) {
    loop->ivs.clear();
    TZC_TRY(tzcLOOP_ComputeEndDominators(loop));
    TZC_LOOP_BB_ITERATOR it(loop->opts->mm);
    TZC_TRY(tzcLOOPBBIterator_Init(&it, loop, TZC_LOOP_DEPTH_FIRST));
    for (TZC_BASIC_BLOCK* block = tzcLOOPBBIterator_First(&it); block;
         block = tzcLOOPBBIterator_Next(&it)) {
        if (!tzcLOOP_IsLoopEndDominator(loop, block)) continue;
        for (NUR_Inst* inst : instsOf(block)) {
            const uint32_t opcode = inst->opcode;
            if (opcode != NUR_OP_ADD && opcode != NUR_OP_SUB && opcode != NUR_OP_MUL &&
                opcode != NUR_OP_RSHIFT)
                continue;
            for (const uint32_t channel : Channels(inst->dest->swizzle))
                TZC_TRY(tzcLOOP_NewIV(loop, inst, channel));
        }
    }
    tzcLOOPBBIterator_Final(&it);
    if (loop->opts->trace.has(kTraceUnrolling)) tzcLOOP_DumpIVList(loop);
    return TZC_OK;
}

const TZC_LOOP_IV* tzcLOOP_FindIV(const TZC_LOOP_INFO* loop, uint32_t reg, uint32_t channel) {
    for (const TZC_LOOP_IV& iv : loop->ivs) {
        if (iv.reg == reg && iv.channel == channel) return &iv;
    }
    return nullptr;
}

TZC_ERR tzcLOOP_ComputeBounds(TZC_LOOP_INFO* loop) {
    loop->upperBound = {};
    loop->lowerBound = {};
    TZC_TRY(findUpperBound(loop));
    const TZC_LOOP_IV* iv = loop->upperBound.iv;
    const NUR_Inst* move = iv ? findWriteBefore(loop, {iv->reg, 1, 1u << iv->channel}) : nullptr;
    if (!move || move->opcode != NUR_OP_MOV || !isPlain(move->dest, iv->typeId) ||
        !isPlain(move->src[0], iv->typeId))
        return TZC_OK;
    loop->lowerBound = {iv, move->src[0]};
    showLowerBound(loop);
    return TZC_OK;
}
