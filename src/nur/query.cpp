// Counts over a shader, and the gate of its dumps.
#include "tzc/nur/query.h"

#include <algorithm>

#include "config/gates.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

constexpr uint32_t kReadsSampler =
    NUR_UNIFLAG_USED | NUR_UNIFLAG_USED_IN_LTC | NUR_UNIFLAG_USED_IN_TEXTURE_SIZE;

// Whether the slots of a texture and a sampler that are bound apart hold another such pair too. The
// allocator finds that out anew when it places them (codegen/uniforms/pairs.cpp).
bool holdsPair(const NUR_Symbol* pair, const NUR_Symbol* other) {
    const auto holds = [](uint16_t element, uint16_t part) {
        return element == part || element == NUR_ELEMENT_BY_REGISTER;
    };
    if (pair->imageId != other->imageId || !holds(pair->imageIndex, other->imageIndex))
        return false;
    if (other->samplerId == NUR_NONE) return true;
    // Two arrays have a slot for each texture with each sampler: first all textures with the first
    // sampler. So those of fewer textures with any sampler do not lie side by side.
    const bool isInOnePiece =
        other->samplerIndex != NUR_ELEMENT_BY_REGISTER || pair->imageIndex == other->imageIndex;
    return pair->samplerId == other->samplerId && isInOnePiece &&
           holds(pair->samplerIndex, other->samplerIndex);
}

bool isInOtherPair(const NUR_Shader* shader, const NUR_Symbol* pair) {
    return pair->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
           std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
               const NUR_Symbol* other = symbolAt(shader, id);
               return other && other->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
                      other->flags & kReadsSampler && holdsPair(other, pair) &&
                      !holdsPair(pair, other);
           });
}

}  // namespace

TZC_ERR NUR_Shader_CountSamplerRegs(const NUR_Shader* shader, uint32_t* outCount) {
    uint32_t count = 0;
    for (uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || symbol->kind != NUR_SYM_SAMPLER || !symbol->uniform ||
            symbol->id == shader->baseSamplerId ||
            !(symbol->flags & kReadsSampler || NUR_Symbol_IsFuncStatic(shader, symbol))) {
            continue;
        }
        const NUR_Type* type = typeAt(shader, symbol->typeId);
        const bool isArray = type && type->kind == NUR_TYPEKIND_ARRAY;
        // A sampler that is bound apart has the slots of the textures that it reads.
        if (type && (isArray ? type->baseTypeId : type->typeId) == NUR_TYPE_SAMPLER) continue;
        if (isInOtherPair(shader, symbol)) continue;
        count += isArray ? arrayLengthOf(type) : 1;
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
