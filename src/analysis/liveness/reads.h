// The definitions that an instruction keeps alive: visit(index), perhaps more than once.
#pragma once

#include "analysis/def_use/internal.h"

namespace tzc {

// The array operand of the LDARR that alone gives the usage its value; null when there is none.
inline const NUR_Operand* loadedArray(const TZC_DU_INFO* du, const TZC_DU_USAGE* usage,
                                      NUR_Inst** outLoad) {
    NUR_Inst* load = nullptr;
    for (const uint32_t index : defIndexesOf(usage)) {
        NUR_Inst* inst = defAt(du, index)->inst;
        if (load && inst != load) return nullptr;
        load = inst;
    }
    if (!isRealInst(load) || load->opcode != NUR_OP_LDARR) return nullptr;
    *outLoad = load;
    return load->src[0];
}

// The register allocator may read a loaded element from its array again wherever it is used, so the
// array lives as long as the element; the allocator itself keeps the index. An array can itself be
// loaded, even, around a loop, from what was loaded from it.
template <class Visit>
void _tzcLV_MarkUsageDefs(const TZC_DU_INFO* du, NUR_Inst* inst, const NUR_Operand* operand,
                          Visit visit) {
    // The walk is on a cycle when it comes back to a usage that it has marked. The marked one is
    // changed after 1, 2, 4... steps, so in the end it lies on the cycle and stays long enough.
    uint32_t index = findUsage(du, inst, operand, /*isIndex=*/0);
    uint32_t marked = index;
    for (uint32_t steps = 0, limit = 1; index != NUR_NONE; ++steps) {
        const TZC_DU_USAGE* usage = usageAt(du, index);
        for (const uint32_t def : defIndexesOf(usage)) visit(def);
        if (!du->hasArrayLoads) return;
        NUR_Inst* load;
        const NUR_Operand* array = loadedArray(du, usage, &load);
        if (!array) return;
        index = findUsage(du, load, array, /*isIndex=*/0);
        if (index == marked) return;
        if (steps == limit) {
            marked = index;
            limit *= 2;
        }
    }
}

// `inst` is an EMIT or OUTPUT_USAGE_INST.
template <class Visit>
void forEachOutputTaken(const TZC_DU_INFO* du, const NUR_Inst* inst, Visit visit) {
    for (const uint32_t reg : arrayOf<uint32_t>(du->outputRegs)) {
        const uint32_t index = findUsage(du, inst, outputOperand(reg), /*isIndex=*/0);
        if (index == NUR_NONE) continue;
        for (const uint32_t def : defIndexesOf(usageAt(du, index))) visit(def);
    }
}

template <class Visit>
void forEachDefKeptAlive(const TZC_DU_INFO* du, NUR_Inst* inst, Visit visit) {
    for (const NUR_Operand* operand : AllSources(inst)) {
        if (operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_CONST) continue;
        _tzcLV_MarkUsageDefs(du, inst, operand, visit);
    }
    if (isEmit(inst)) forEachOutputTaken(du, inst, visit);
}

}  // namespace tzc
