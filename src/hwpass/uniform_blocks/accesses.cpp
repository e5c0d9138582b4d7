// Two reads in a basic block have the same index when they take it from the same channel of a
// register that nothing has written in between. Where the index has gone through an address
// register, the register that counts is the one that the MOVA has read.
//
//     LDARR  a, u, i.x
//     LDARR  b, v, i.x     the same index: the two can share what computes the address
//     LDARR  c, u, i.x     identical with the first: the two can share the load
//     ADD    i.x, i.x, 1
//     LDARR  d, u, i.x     another index
#include "hwpass/uniform_blocks/accesses.h"

#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/constant/fold.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

Value tzc::indexOf(const NUR_Inst* inst, const NUR_Operand* operand) {
    if (isArrayOfLoad(inst, operand)) return Value(inst->src[1]).x();
    const NUR_Shader* shader = functionOf(inst)->shader;
    const NUR_Symbol* reg = symbolAt(shader, indexSymbolId(operand));
    return Value(reg, innermostType(shader, reg->typeId).componentTypeId)
        .withSwizzle(NUR_Swizzle_Broadcast(NUR_SWIZZLE_XYZW, operand->indexMode - NUR_INDEX_X));
}

// Whether a read gives the same value again as long as nothing names the symbol as a destination.
static bool isSteady(const Value& value) {
    const NUR_Operand* operand = &value.operand();
    const NUR_Symbol* variable = variableIn(operand);
    return symbolIn(operand) && !isIndexed(operand) && !operand->modifier &&
           !(variable && NUR_Symbol_GetVirRegCount(/*shader=*/nullptr, variable) > 1);
}

AccessFinder::AccessFinder(const TZC_DUBO_STATE* state)
    : state_(state),
      accesses_(state->table->memory),
      written_(state->table->memory),
      firstReads_(state->table->memory),
      firstAddresses_(state->table->memory) {}

AccessFinder::Written AccessFinder::writesOf(const NUR_Symbol* symbol) const {
    return symbol ? written_.get(firstRegOf(symbol)) : Written();
}

TZC_ERR AccessFinder::noteWrite(NUR_Inst* inst) {
    const NUR_Symbol* dest = symbolIn(inst->dest);
    if (!dest || firstRegOf(dest) == NUR_NONE) return TZC_OK;
    const NUR_Symbol* source = inst->opcode == NUR_OP_MOVA ? symbolIn(inst->src[0]) : nullptr;
    return written_.set(firstRegOf(dest), {inst, writesOf(dest).count + 1, writesOf(source).count});
}

// Behind a MOVA the index is what that one has read, as it was then:
//
//     MOVA   a, i.x          i has version 0, and the MOVA notes it
//     ADD    i.x, i.x, 1     i has version 1
//     LDARR  b, u, a         has the index i.x, version 0
TZC_UBO_ACCESS AccessFinder::describe(NUR_Inst* inst, NUR_Operand* operand) const {
    const uint32_t stride = _tzcUF_GetElementStride(operand->symbol);
    TZC_UBO_ACCESS access = {
        .inst = inst,
        .operand = operand,
        .indexSymId = NUR_NONE,
        .constOffset = constantOffsetOf(operand) * static_cast<int32_t>(stride)};
    if (!isArrayOfLoad(inst, operand) && !isIndexedByRegister(operand)) return access;

    Value index = indexOf(inst, operand);
    const Written write = writesOf(index.symbol());
    const uint32_t channel = nurSwizzleChannel(index.operand().swizzle, NUR_CHANNEL_X);
    uint32_t version = write.count;
    if (write.by && write.by->opcode == NUR_OP_MOVA && !write.by->condition &&
        nurEnableHas(write.by->dest->swizzle, channel)) {
        access.mova = write.by;
        index = Value(write.by->src[0]).channel(channel);
        version = write.sourceVersion;
    }
    const NUR_Operand& source = index.operand();
    if (source.kind == NUR_OPND_IMMEDIATE && !source.modifier) {
        const bool isFloat = typeInfo(&source).flags & NUR_BUILTIN_FLOAT;
        const uint32_t element =
            isFloat ? truncateToInteger(source.immediateFloat, /*isUnsigned=*/false)
                    : source.immediate;
        access.constOffset += static_cast<int32_t>(element * stride);
        return access;
    }
    access.stride = stride;
    access.indexSymId = index.symbol() ? index.symbol()->id : 0;
    access.indexSwizzle = nurSwizzleChannel(source.swizzle, NUR_CHANNEL_X);
    // Else no other read can be sure of the same index, and the operand stands for itself.
    const void* holder = isSteady(index) ? static_cast<const void*>(index.symbol()) : operand;
    access.indexKey = {holder, access.indexSwizzle, version};
    return access;
}

TZC_ERR AccessFinder::group() {
    firstReads_.clear();
    firstAddresses_.clear();
    for (TZC_UBO_ACCESS& access : accesses_) {
        const SharedKey key = {access.indexKey, access.operand->symbol, access.constOffset,
                               access.stride};
        access.identical = firstReads_.get(key);
        if (!access.identical) TZC_TRY(firstReads_.set(key, &access));
    }
    traceIdenticals(state_, accesses_);
    for (TZC_UBO_ACCESS& access : accesses_) {
        if (access.identical || !access.indexKey.holder) continue;
        const bool isConstant = access.operand->symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO;
        const TZC_DUBO_BLOCK* block = isConstant ? &state_->cubo : &state_->dubo;
        const SharedKey key = {access.indexKey, block, 0, access.stride};
        access.sameIndex = firstAddresses_.get(key);
        if (access.sameIndex) {
            access.sameIndexId = ++access.sameIndex->followerCount;
        } else {
            TZC_TRY(firstAddresses_.set(key, &access));
        }
    }
    traceSameIndexes(state_, accesses_);
    return TZC_OK;
}

TZC_ERR AccessFinder::find(NUR_Inst* first, NUR_Inst** outNext) {
    accesses_.clear();
    written_.clear();
    NUR_Inst* inst = first;
    do {
        const uint32_t before = accesses_.size();
        for (NUR_Operand* source : AllSources(inst)) {
            const NUR_Symbol* uniform = uniformIn(source);
            if (uniform && uniform->flags & kMovedToBlock)
                TZC_TRY(accesses_.push(describe(inst, source)));
        }
        // An index must be loaded before its array.
        if (inst->opcode == NUR_OP_LDARR) std::reverse(accesses_.begin() + before, accesses_.end());
        TZC_TRY(noteWrite(inst));
        inst = inst->next;
    } while (inst && !startsBlock(inst));
    *outNext = inst;
    if (!state_->options->opt) return TZC_OK;

    traceReads(state_, accesses_);
    return group();
}
