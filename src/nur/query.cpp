// Counts over a shader, and the gate of its dumps.
#include "tzc/nur/query.h"

#include "config/gates.h"
#include "nur/res_alloc.h"
#include "nur/symbol/texture_pairs.h"
#include "nur/type/table.h"

using namespace tzc;

namespace {

// Whether it is read through slots. A sampler that is bound apart has those of its textures.
bool isReadThroughSlots(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    if (!symbol || symbol->kind != NUR_SYM_SAMPLER || !symbol->uniform ||
        symbol->id == shader->baseSamplerId || !needsSlots(symbol)) {
        return false;
    }
    const NUR_Type* type = typeInsideArrays(shader, symbol->typeId);
    return !type || type->typeId != NUR_TYPE_SAMPLER;
}

// Whether both name a descriptor of the resource layout, and the same.
bool areOneDescriptor(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->descriptorSet == b->descriptorSet && a->binding == b->binding && a->binding != -1 &&
           a->storageClass == NUR_UNIFORM_PLAIN && b->storageClass == NUR_UNIFORM_PLAIN &&
           shaderOf(a)->clientKind == NUR_CLIENT_VK;
}

// Whether the uniform at the position has the slots of another one. In codegen/uniforms,
// placePairs() (pairs.cpp), longestAt() and shareBinding() (layout.cpp) place them by the same
// rules: what changes here must change there.
bool sharesSlots(const NUR_Shader* shader, uint32_t position) {
    const auto uniforms = idsOf(shader->uniforms);
    const NUR_Symbol* symbol = symbolAt(shader, uniforms[position]);
    const uint32_t count = elementCountOf(symbol);
    for (uint32_t i = 0; i < uniforms.size(); ++i) {
        const NUR_Symbol* other = symbolAt(shader, uniforms[i]);
        if (i == position || !isReadThroughSlots(shader, other)) continue;
        if (isTexturePair(symbol)) {
            if (TexturePair(symbol, position).sharesSlotsOf(other, i)) return true;
        } else if (areOneDescriptor(symbol, other)) {
            // The longest name has the slots, or else the first.
            const uint32_t otherCount = elementCountOf(other);
            if (otherCount > count || (otherCount == count && i < position)) return true;
        }
    }
    return false;
}

}  // namespace

TZC_ERR NUR_Shader_CountSamplerRegs(const NUR_Shader* shader, uint32_t* outCount) {
    uint32_t count = 0;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        const NUR_Symbol* symbol = symbolAt(shader, shader->uniforms.ids[position]);
        if (isReadThroughSlots(shader, symbol) && !sharesSlots(shader, position))
            count += elementCountOf(symbol);
    }
    if (outCount) *outCount = count;
    return TZC_OK;
}

void NUR_Shader_CountOpcodes(const NUR_Shader* shader, uint32_t* counts) {
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) ++counts[inst->opcode];
    }
}

uint32_t NUR_Shader_IsFlag2000000Clear(const NUR_Shader* shader) {
    return !(shader->flags & NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS);
}

uint32_t NUR_Shader_IsDumpEnabled(const NUR_Shader* shader) {
    const uint32_t* options = ztGetOptimizerOption();
    if (shader->flags2 & NUR_SHADERFLAG2_NO_DUMP || !options[ztOPTION_DUMP_CODEGEN_VERBOSE] ||
        (shader->isLibrary && !options[ztOPTION_DUMP_LIBRARY])) {
        return 0;
    }
    return ztOPT_IsShaderIdInRange(shader->id, static_cast<int32_t>(options[ztOPTION_DUMP_WINDOW]),
                                   static_cast<int32_t>(options[ztOPTION_DUMP_WINDOW + 1]));
}
