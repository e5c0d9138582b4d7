// Some chips do not wait for a slow write, such as a load or a texture read, when the register is
// then read through an index. A move of the register to itself does wait, so one is put before the
// first such read in each block, and again when the block writes the register anew.
#include "analysis/def_use/def_use.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "support/hash_table.h"

using namespace tzc;

namespace {

// A register in a block.
struct _tzcHWP_SymBlockKey {
    uint32_t reg;
    const TZC_BASIC_BLOCK* block;
};

uint32_t _tzcHWP_SymBlockKeyHash(const void* word) {
    const auto* key = static_cast<const _tzcHWP_SymBlockKey*>(word);
    return key->reg | key->block->globalId << 16;
}

uint32_t _tzcHWP_SymBlockKeyEqual(const void* first, const void* second) {
    const auto* a = static_cast<const _tzcHWP_SymBlockKey*>(first);
    const auto* b = static_cast<const _tzcHWP_SymBlockKey*>(second);
    return a->reg == b->reg && a->block == b->block;
}

// The channels that have been waited for.
using Waits = HashTableView<const _tzcHWP_SymBlockKey*, uint32_t>;

_tzcHWP_SymBlockKey keyOf(const NUR_Inst* write, const TZC_BASIC_BLOCK* block) {
    return {firstRegOf(write->dest->symbol) + constantOffsetOf(write->dest), block};
}

// A prime, so that the high half of the hash counts too.
constexpr int32_t kBucketCount = 509;

bool writesSlowly(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    return (isPlainLoad(opcode) || isAtomic(opcode) || nurOpcodeIsTextureSample(opcode)) &&
           symbolIn(inst->dest);
}

bool indexesRegisters(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LDARR && symbolIn(inst->src[0]) && !uniformIn(inst->src[0]);
}

TZC_ERR waitForWrite(NUR_Inst* access, const NUR_Inst* write) {
    const Value written = write->dest;
    Emitter code = Emitter::before(access);
    code.into(written).mov(written);
    TZC_TRY(code.finish());
    code.last()->isKept = 1;  // or it would be removed as a move without effect
    return TZC_OK;
}

TZC_ERR setWaited(const Waits& waits, TZC_MM* mm, const _tzcHWP_SymBlockKey& wanted,
                  uint32_t channels) {
    auto* key = alloc<_tzcHWP_SymBlockKey>(mm);
    if (!key) return TZC_ERR_OUT_OF_MEMORY;
    *key = wanted;
    return waits.set(key, channels);
}

}  // namespace

void TZC_DYNIDXFIX_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_DYNIDXFIX_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    const auto writesVariableSlowly = [](const NUR_Inst* inst) {
        return writesSlowly(inst) && variableIn(inst->dest);
    };
    return !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_DYNAMIC_INDEXING) &&
           anyInst(shader, indexesRegisters) && anyInst(shader, writesVariableSlowly);
}

TZC_ERR TZC_DYNIDXFIX_Perform(TZC_PASS_WORKER* worker) {
    TZC_HASH_TABLE table;
    TZC_TRY(tzcHTBL_Initialize(&table, worker->mm, _tzcHWP_SymBlockKeyHash,
                               _tzcHWP_SymBlockKeyEqual, kBucketCount));
    const Waits waits(&table);
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (writesSlowly(inst)) {
            // What is written anew must be waited for again.
            const _tzcHWP_SymBlockKey key = keyOf(inst, inst->block);
            if (const uint32_t waited = waits.get(&key))
                TZC_TRY(setWaited(waits, worker->mm, key, waited & ~inst->dest->swizzle));
        }
        if (!indexesRegisters(inst)) continue;
        for (uint32_t index : defsReaching(worker->duInfo, inst, inst->src[0])) {
            const NUR_Inst* write = defAt(worker->duInfo, index)->inst;
            if (!isRealInst(write) || !writesSlowly(write)) continue;
            const _tzcHWP_SymBlockKey key = keyOf(write, inst->block);
            const uint32_t waited = waits.get(&key);
            if (!(write->dest->swizzle & ~waited)) continue;  // all its channels are there
            TZC_TRY(setWaited(waits, worker->mm, key, waited | write->dest->swizzle));
            TZC_TRY(waitForWrite(inst, write));
        }
    }
    if (waits.size()) {
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        dumpIfAsked(shaderOf(worker), "After fix dynamic indexing dependency issue.");
    }
    return TZC_OK;
}
