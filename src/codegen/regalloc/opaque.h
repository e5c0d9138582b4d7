// No register can stand in for a sampler, nor on most chips for an image that is accessed: who
// reads one has to name it. But code copies them, and loads them from arrays. Two steps lead the
// readers back to the original:
//
//     opaque_copies.cpp    who reads a copy names what was copied
//     opaque_loads.cpp     who reads what an LDARR loads gets the LDARR close by. So the two can be
//                          folded later (folding.cpp), and the reader names the array's element.
#pragma once

#include "codegen/regalloc/forms.h"

namespace tzc::ra {

inline bool isWholeMove(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    return inst->opcode == NUR_OP_MOV && inst->dest->swizzle == NUR_ENABLE_XYZW &&
           source->swizzle == NUR_SWIZZLE_XYZW && !source->modifier;
}

// The web of the instruction's result, or null if that leaves the shader, or is also written by an
// instruction for which mayWrite(other) is false.
template <class MayWrite>
const TZC_DU_WEB* webInside(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, MayWrite mayWrite) {
    const TZC_DU_WEB* web = webOfResult(ctx, inst);
    if (!web) return nullptr;
    for (const TZC_DU_DEF* def : defsOf(ctx->du, web)) {
        if (def->inst && def->inst != inst && !mayWrite(def->inst)) return nullptr;
    }
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
        if (usage->inst && isOutputUsage(usage)) return nullptr;
    }
    return web;
}

}  // namespace tzc::ra
