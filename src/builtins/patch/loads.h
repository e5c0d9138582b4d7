// The texture loads that a directive is about.
#pragma once

#include "builtins/patch/members.h"
#include "legacy/shader/opcodes.h"

namespace tzc::patch {

// A copy, which stays while the code grows.
struct Load {
    uint32_t index;
    uint32_t first;  // that of its modifier, if it has one
    ztSL_INSTRUCTION inst;
    ztSL_INSTRUCTION modifier;  // else a NOP
    Element sampler;

    sl::Source coordinate() const { return sl::sourceOf(inst, 1); }
    bool comparesExplicitly() const {
        return inst.opcode == ztSL_TEXLDPCF || inst.opcode == ztSL_TEXLDPCFPROJ;
    }
};

// Visits those that are there at the start, and whose sampler is known; a failure ends the walk.
template <class Visit>
ztSTATUS forEachLoad(ztSHADER* shader, Visit visit) {
    const uint32_t count = codeOf(shader).size();
    for (uint32_t index = 0; index < count; ++index) {
        const ztSL_INSTRUCTION inst = shader->code[index];
        if (!sl::hasFlag(inst, sl::kTextureLoad) || inst.source[0].indexMode) continue;
        const Element sampler = elementOf(shader, sl::sourceOf(inst, 0));
        if (!sampler.uniform || !sl::isSampler(sampler.uniform)) continue;
        const bool isModified = index && sl::hasFlag(shader->code[index - 1], sl::kTextureModifier);
        TZC_TRY(visit(Load{index, index - isModified, inst,
                           isModified ? shader->code[index - 1] : ztSL_INSTRUCTION{}, sampler}));
    }
    return ztSTATUS_OK;
}

// Of one sampler, which a directive names.
template <class Visit>
ztSTATUS forEachLoadOf(const ztUNIFORM* named, ztSHADER* shader, Visit visit) {
    const ztUNIFORM* sampler;
    TZC_TRY(findSampler(shader, named, &sampler));
    if (!sampler) return ztSTATUS_OK;
    return forEachLoad(shader, [&](const Load& load) {
        return load.sampler.uniform == sampler ? visit(load) : ztSTATUS_OK;
    });
}

}  // namespace tzc::patch
