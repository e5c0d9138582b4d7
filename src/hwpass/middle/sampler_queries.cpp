// Questions about a texture, which the chip cannot answer. The driver writes the answers to
// uniforms, its *companions*, of which each texture gets one for each kind of question:
//
//     GET_SAMPLER_LBS  size, maps, 2       becomes   MOV  size, maps$LevelBaseSize[2]
#include "hwpass/middle/sampler_queries.h"

#include "hwpass/edit.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/middle/samplers.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/names.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

struct Companion {
    const char* suffix;  // behind the name of the texture
    uint32_t kind;
};
constexpr Companion kCompanions[] = {
    {"$LodMinMax", NUR_UNIFORM_LOD_MIN_MAX},          // LMM: the lowest and the highest level
    {"$LevelBaseSize", NUR_UNIFORM_LEVEL_BASE_SIZE},  // LBS: the size of level 0, in texels
    {"LevelsSamples", NUR_UNIFORM_LEVELS_SAMPLES},    // LS: how many levels and samples
};

// Lets the companion and the sampler's record name each other.
void recordCompanion(NUR_Symbol* sampler, const NUR_Symbol* companion) {
    companion->uniform->linkedSymbol = sampler->id;
    const uint32_t kind = companion->storageClass;
    if (isImage(sampler)) {
        if (kind == NUR_UNIFORM_LEVEL_BASE_SIZE)
            sampler->uniform->image.companionId = companion->id;
        return;
    }
    auto& record = sampler->uniform->sampler;
    (kind == NUR_UNIFORM_LOD_MIN_MAX       ? record.lodMinMaxId
     : kind == NUR_UNIFORM_LEVEL_BASE_SIZE ? record.levelBaseSizeId
                                           : record.levelsSamplesId) = companion->id;
}

TZC_ERR nameCompanion(NUR_Shader* shader, const NUR_Symbol* sampler, const Companion& wanted,
                      uint32_t* outNameId) {
    const char* name = textAt(shader, sampler->nameId);
    TZC_TRY(addFormattedString(shader, outNameId, "%s%s", name, wanted.suffix));
    // One suffix has no "$", so the shader may have a uniform of its own that is called so.
    const NUR_Symbol* present = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_UNIFORM, *outNameId);
    if (!present || present->storageClass == wanted.kind) return TZC_OK;
    return addFormattedString(shader, outNameId, "%s$%s", name, wanted.suffix);
}

// Finds or makes the uniform that answers the query.
TZC_ERR getCompanion(NUR_Shader* shader, NUR_Symbol* sampler, const NUR_Inst* query,
                     NUR_Symbol** outCompanion) {
    const Companion& wanted = kCompanions[query->opcode - NUR_OP_GET_SAMPLER_LMM];
    const bool isFloat =
        wanted.kind == NUR_UNIFORM_LOD_MIN_MAX && typeInfo(query->dest).flags & NUR_BUILTIN_FLOAT;
    uint32_t typeId = isFloat ? NUR_TYPE_FLOAT_X4 : NUR_TYPE_INT_X4;
    if (typeAt(shader, sampler->typeId)->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, elementCountOf(sampler), /*stride=*/0,
                                        &typeId));
    }
    uint32_t nameId, id;
    TZC_TRY(nameCompanion(shader, sampler, wanted, &nameId));
    const TZC_ERR err = NUR_Shader_AddSymbol(shader, NUR_SYM_UNIFORM, nameId,
                                             typeAt(shader, typeId), wanted.kind, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* companion = *outCompanion = symbolAt(shader, id);
    if (err) return TZC_OK;
    companion->precision = NUR_PRECISION_MEDIUM;
    companion->flags |= NUR_SYMFLAG_COMPILER_GEN;
    companion->addressSpace = NUR_ADDRSPACE_CONSTANT;
    companion->qualifier |= NUR_QUALIFIER_CONST;
    recordCompanion(sampler, companion);
    return TZC_OK;
}

}  // namespace

// The one with the longest array: its companions have room for the elements of all.
NUR_Symbol* ownerOfCompanions(NUR_Symbol* image) {
    if (!isImage(image) || image->binding < 0) return image;
    NUR_Symbol* owner = nullptr;
    for (const uint32_t id : idsOf(shaderOf(image)->uniforms)) {
        NUR_Symbol* other = symbolAt(shaderOf(image), id);
        const bool isTwin = other->kind == image->kind && other->binding == image->binding &&
                            other->descriptorSet == image->descriptorSet;
        if (isTwin && (!owner || elementCountOf(other) > elementCountOf(owner))) owner = other;
    }
    return owner ? owner : image;
}

TZC_ERR answerQuery(NUR_Inst* query) {
    NUR_Shader* shader = functionOf(query)->shader;
    NUR_Symbol* texture = uniformIn(query->src[0]);
    if (!texture || texture->kind == NUR_SYM_UNIFORM || texture->id == shader->baseSamplerId)
        return TZC_OK;
    // For an image the driver answers only queries of the size. All others ask for its texture.
    if (isImage(texture) && query->opcode != NUR_OP_GET_SAMPLER_LBS)
        TZC_TRY(getTextureAlone(texture, &texture));
    NUR_Symbol* companion;
    TZC_TRY(getCompanion(shader, ownerOfCompanions(texture), query, &companion));

    const NUR_BuiltinTypeInfo& type = innermostType(shader, companion->typeId);
    NUR_Operand answer = Value(companion, type.typeId).operand();
    if (isFirstElement(query->src[1])) answer.indexWord = query->src[0]->indexWord;
    TZC_TRY(readElement(query, query->src[0], &answer, query->src[1]));
    // The first query of the levels has decided whether their companion holds floats.
    const bool isAlike = !((type.flags ^ typeInfo(query->dest).flags) & NUR_BUILTIN_FLOAT);
    query->opcode =
        isAlike || query->opcode != NUR_OP_GET_SAMPLER_LMM ? NUR_OP_MOV : NUR_OP_CONVERT;
    NUR_Inst_SetSrcNum(query, 1);
    return TZC_OK;
}

}  // namespace tzc
