// Array accesses in code that gets no registers here. Whoever reads the result of an LDARR reads
// the indexed array instead, as long as array and index are what they were; what is left becomes a
// MOV.
#include "analysis/def_use/readers.h"
#include "hwpass/edit.h"
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// An index register has the type of its symbol. So an integer that lies in one for floats, as a
// counter may that starts as 0.0, is no such index.
bool isPlainRegister(const NUR_Operand* index) {
    if (!symbolIn(index) || firstRegOf(index->symbol) == NUR_NONE) return false;
    const bool isForFloats = typeInfo(index->symbol->typeId).flags & NUR_BUILTIN_FLOAT;
    return !index->modifier && !hasRunTimeIndex(index) && (!isForFloats || isFloat(index));
}

// An operand has room for a number or for a register, not for both.
bool canBeIndexedBy(const NUR_Operand* array, const NUR_Operand* index) {
    return NUR_Operand_IsConstOrInitUniform(index) ||
           (isPlainRegister(index) && !(array->isImmediateIndex && array->index));
}

// Gives the access an index that its array can take.
TZC_ERR prepareIndex(NUR_Inst* inst, NUR_Operand* array, NUR_Operand* index) {
    if (canBeIndexedBy(array, index)) return TZC_OK;
    const uint32_t typeId = typeInfo(index).componentTypeId;
    const int32_t start = array->isImmediateIndex ? array->index : 0;
    const Value chosen = Value(index).x();
    Emitter code = Emitter::before(inst);
    if (!start) {
        code.mov(typeId, chosen).storeIn(index);
    } else {
        const Value offset =
            typeId == NUR_TYPE_FLOAT ? Value(static_cast<float>(start)) : Value(start);
        code.add(typeId, chosen, offset).storeIn(index);
        array->index = 0;
    }
    return code.finish();
}

TZC_ERR _tzcFCP_SetRelIndexFromIndex(NUR_Shader* shader, const NUR_Operand* index,
                                     NUR_Operand* array) {
    const int32_t start = array->isImmediateIndex ? array->index : 0;
    TZC_TRY(NUR_Operand_SetRelIndexingFromOperand(shader, array, index));
    if (array->isImmediateIndex) {
        array->index += start;
        array->indexMode = NUR_INDEX_NONE;
    }
    return TZC_OK;
}

// Whether the load is one that readers could do without; canReadArray() then asks each of them.
bool mayFold(NUR_Inst* load) {
    NUR_Operand* dest = load->dest;
    NUR_Operand* array = load->src[0];
    NUR_Operand* index = load->src[1];
    // Where two threads run at a time, an indexed read runs for one after the other. The MOV is
    // told to do that, and readers are not.
    if (functionOf(load)->shader->dual16Mode) return false;
    // Readers get the element as it lies in the array, without what the load does to it.
    if (dest->modifier || dest->rounding || array->modifier) return false;
    // The element goes into another array, whose readers have an index already.
    if (isIndexed(dest)) return false;
    // prepareIndex() will compute the index anew, for the load alone.
    if (!canBeIndexedBy(array, index)) return false;
    const bool overwritesWhatItReads = NUR_Operand_Overlaps(load, dest, load, array) ||
                                       NUR_Operand_Overlaps(load, dest, load, index);
    return !overwritesWhatItReads;
}

// An instruction can read only one constant register.
bool readsAnotherUniform(NUR_Inst* user) {
    return std::ranges::any_of(sourcesOf(user), [](const NUR_Operand* source) {
        return uniformIn(source) && source->symbol->kind == NUR_SYM_UNIFORM;
    });
}

bool canReadArray(TZC_PASS_WORKER* worker, NUR_Inst* load, const TZC_DU_USAGE* usage) {
    if (isOutputUsage(usage)) return false;  // has no operand that could name the array
    NUR_Inst* user = usage->inst;
    NUR_Operand* array = load->src[0];
    // These two are yet to become moves with an index of their own.
    const bool isArrayAccess = user->opcode == NUR_OP_LDARR || user->opcode == NUR_OP_STARR;
    // Else the operand uses the element as an index, or reads it as a part of an array.
    const bool readsJustElement =
        symbolIn(usage->operand) == load->dest->symbol && !isIndexed(usage->operand);
    if (isArrayAccess || !readsJustElement || functionOf(user) != functionOf(load) ||
        (array->symbol->kind == NUR_SYM_UNIFORM && readsAnotherUniform(user))) {
        return false;
    }
    // A legacy store may want its value in a register of its own, and so would get the MOV again.
    if (writesMemory(user->opcode)) return false;
    // The load must be all that the operand gets, and array and index must be as the load found
    // them.
    TZC_DU_INFO* du = worker->duInfo;
    return tzcDU_IsUniqueDefOfUsage(du, user, usage->operand, /*isIndex=*/0, load, nullptr) &&
           !tzcDU_IsRedefinedBetweenInsts(worker->mm, du, load, user, array, nullptr) &&
           !tzcDU_IsRedefinedBetweenInsts(worker->mm, du, load, user, load->src[1], nullptr);
}

// Leaves the LDARR itself as it is, so that the def-use information holds for the next one.
TZC_ERR foldIntoUsers(TZC_PASS_WORKER* worker, NUR_Inst* load, bool* outIsNeeded) {
    NUR_Operand element = *load->src[0];
    TZC_TRY(_tzcFCP_SetRelIndexFromIndex(shaderOf(worker), load->src[1], &element));
    Set<TZC_DU_USAGE*> usages(worker->mm);
    TZC_TRY(forEachUsageOfResult(worker->duInfo, load,
                                 [&](TZC_DU_USAGE* usage) { return usages.set(usage); }));
    *outIsNeeded = false;
    for (const auto& [usage, member] : usages) {
        if (!canReadArray(worker, load, usage)) {
            *outIsNeeded = true;
            continue;
        }
        NUR_Operand* source = usage->operand;
        source->kind = element.kind;
        source->symbol = element.symbol;
        source->indexWord = element.indexWord;
        source->swizzle = Value(&element).swizzled(source->swizzle).operand().swizzle;
    }
    return TZC_OK;
}

TZC_ERR _tzcFCP_ReplaceLdarr(NUR_Shader* shader, NUR_Inst* inst) {
    TZC_TRY(prepareIndex(inst, inst->src[0], inst->src[1]));
    TZC_TRY(_tzcFCP_SetRelIndexFromIndex(shader, inst->src[1], inst->src[0]));
    inst->src[0]->typeId = innermostType(shader, inst->src[0]->typeId).rowTypeId;
    turnIntoMove(inst, inst->src[0]);
    return TZC_OK;
}

TZC_ERR _tzcFCP_ReplaceStarr(NUR_Shader* shader, NUR_Inst* inst) {
    TZC_TRY(prepareIndex(inst, inst->dest, inst->src[0]));
    TZC_TRY(_tzcFCP_SetRelIndexFromIndex(shader, inst->src[0], inst->dest));
    turnIntoMove(inst, inst->src[1]);
    return TZC_OK;
}

bool loadsElement(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LDARR && namesSymbol(inst->src[0]->kind);
}

}  // namespace

TZC_ERR tzc::replaceArrayAccesses(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    if (anyInst(shader, loadsElement)) TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
    Set<NUR_Inst*> folded(worker->mm);
    // First all folding, for which LDARR and STARR must be as the def-use information knows them.
    for (NUR_Inst* inst : AllInsts(shader)) {
        bool isNeeded = true;
        if (loadsElement(inst) && mayFold(inst)) TZC_TRY(foldIntoUsers(worker, inst, &isNeeded));
        if (!isNeeded) TZC_TRY(folded.set(inst));
    }
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!loadsElement(inst) && inst->opcode != NUR_OP_STARR) continue;
        report(worker, TZC_PASS_SPOILS_CFG);  // a deleted LDARR may leave a block empty
        if (folded.contains(inst)) {
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
            continue;
        }
        TZC_TRY(loadsElement(inst) ? _tzcFCP_ReplaceLdarr(shader, inst)
                                   : _tzcFCP_ReplaceStarr(shader, inst));
        if (shader->dual16Mode) inst->threadMode = NUR_THREAD_T0T1;
    }
    return TZC_OK;
}
