// One of the programs of kernels that merge_kernel.cpp joins, and where its things come to lie.
#pragma once

#include "legacy/shader/operand.h"
#include "legacy/shader/shared_temps.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

struct KernelInput {
    const ztSHADER* shader;
    uint32_t privateOffset, constantOffset, typeNameOffset;
    uint32_t privateBase, constantBase;  // temps with its base addresses; 0 without such memory
    // Those in which its own code has them everywhere; ztNO_TEMP if there are none.
    uint32_t privateTemp, constantTemp;
    uint32_t firstInstruction, firstVariable;
    uint32_t tempShift, tempCount;
    // For each temp of the input the one that its code is to name:
    //
    //     one of those that all kernels share     the same
    //     that of a base address                  privateBase, constantBase
    //     that of something which this input      the definer's
    //     declares and another one defines
    //     any other                               moved by tempShift
    uint32_t* temps;

    // Where a temp of its own lies, whatever its code is to name.
    uint32_t shifted(uint32_t temp) const {
        return temp < shader->sharedTempCount || temp == ztNO_TEMP ? temp : temp + tempShift;
    }
    uint32_t map(uint32_t temp) const { return temp < tempCount ? temps[temp] : shifted(temp); }
    bool isBase(uint32_t temp) const { return temp == privateTemp || temp == constantTemp; }
    // An open instruction is left out.
    std::span<const ztSL_INSTRUCTION> code() const {
        return {shader->code, std::min(shader->lastInstruction, shader->codeCount)};
    }
};

// A function or kernel of an input, and what it has become.
struct RoutineCopy {
    const ztFUNCTION* original;
    ztFUNCTION* copy;
};

// Gives the sources of one kind the numbers that `map` has for them, from the instruction `first`
// to the end of the code.
template <class Map>
void remapSources(ztSHADER* shader, uint32_t first, uint32_t kind, Map map) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader).subspan(first)) {
        for (const uint32_t which : {0, 1}) {
            Source source = sourceOf(inst, which);
            if (source.kind != kind) continue;
            source.setNumber(map(source.number()));
            setSource(inst, which, source);
        }
    }
}

}  // namespace tzc::sl
