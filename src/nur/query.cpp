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

// Whether the slots of one pair, a texture and a sampler that are bound apart, are among those of
// another. Where registers choose both, there is a slot for each texture with each sampler:
//
//     t[0] s[0]    t[1] s[0]    t[2] s[0]
//     t[0] s[1]    t[1] s[1]    t[2] s[1]
//
// So any texture with s[1] lies there in one piece, but t[1] with any sampler does not. When the
// allocator places the pairs, codegen/uniforms/pairs.cpp goes by the same rule: both must agree.
bool isPairIn(const NUR_Symbol* part, const NUR_Symbol* whole) {
    const auto isAmong = [](uint16_t element, uint16_t elements) {
        return element == elements || elements == NUR_ELEMENT_BY_REGISTER;
    };
    if (part->imageId != whole->imageId || !isAmong(part->imageIndex, whole->imageIndex))
        return false;
    if (part->samplerId == NUR_NONE) return true;
    const bool isInOnePiece =
        part->samplerIndex != NUR_ELEMENT_BY_REGISTER || part->imageIndex == whole->imageIndex;
    return part->samplerId == whole->samplerId && isInOnePiece &&
           isAmong(part->samplerIndex, whole->samplerIndex);
}

// Where two are in each other, they are the same: each pair has one variable.
bool isInOtherPair(const NUR_Shader* shader, const NUR_Symbol* pair) {
    return pair->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
           std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
               const NUR_Symbol* other = symbolAt(shader, id);
               return other && other->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
                      other->flags & kReadsSampler && isPairIn(pair, other) &&
                      !isPairIn(other, pair);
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
        const NUR_Type* type = typeInsideArrays(shader, symbol->typeId);
        // A sampler that is bound apart has the slots of the textures that it reads.
        if (type && type->typeId == NUR_TYPE_SAMPLER) continue;
        if (isInOtherPair(shader, symbol)) continue;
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
