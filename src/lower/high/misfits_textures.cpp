// Texture reads that cannot be meant so: a place with too few components, a value where a texture
// belongs, or a modifier that the read does not take.
#include "lower/high/misfits.h"
#include "nur/code/open_swizzle.h"
#include "tzc/nur/query.h"
#include "tzc/nur/swizzle.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

bool compares(uint32_t opcode) {
    return opcode == NUR_OP_TEXLDPCF || opcode == NUR_OP_TEXLDPCFPROJ;
}
bool projects(uint32_t opcode) {
    return opcode == NUR_OP_TEXLDPROJ || opcode == NUR_OP_TEXLDPCFPROJ;
}
// Whether it goes through a sampler, with a coordinate of floats. What is neither of these nor a
// TEXLD_U has been made by lowering.
bool samples(uint32_t opcode) {
    return opcode == NUR_OP_TEXLD || compares(opcode) || projects(opcode);
}

uint32_t dimensionsOf(const NUR_BuiltinTypeInfo& sampler) {
    if (sampler.flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE)) return 3;
    return sampler.flags & NUR_BUILTIN_SAMPLER_2D ? 2 : 1;
}

// Whether its texels are counted, and only fetched: those of a buffer, or of many samples.
bool hasCountedTexels(const NUR_BuiltinTypeInfo& sampler) {
    return sampler.flags & (NUR_BUILTIN_SAMPLER_MS | NUR_BUILTIN_SAMPLER_BUFFER);
}

// An isampler2D and a usampler2D give integers. Images tell that by their flags.
bool givesFloats(const NUR_BuiltinTypeInfo& sampler) {
    return *sampler.name != 'i' && *sampler.name != 'u';
}

// ---- the texture

TZC_ERR checkIsTexture(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    const NUR_BuiltinTypeInfo* value = valueTypeOf(source);
    if (value) return refuseTypes(inst, *value, builtinType(NUR_TYPE_SAMPLER_2D));
    const NUR_Symbol* image = symbolOfKinds(source, NUR_SYM_IMAGE, NUR_SYM_TEXTURE);
    if (image && typeInfo(source->typeId).kind == NUR_TYPEKIND_SAMPLER)
        return refuseSymbol(inst, "reads from a texture that is no NUR_SYM_SAMPLER,", image);
    if (textureIn(source) && !isBuiltinType(source->typeId))
        return refuseSymbol(inst, "must name one texture, with the type of that, of all in",
                            source->symbol);
    if (source->typeId == NUR_TYPE_SAMPLER && textureIn(source))
        return refuseSymbol(inst, "reads from a sampler without a texture,", textureIn(source));
    return TZC_OK;
}

// The type of one texture or image of those that the operand names.
const NUR_BuiltinTypeInfo& ownTypeOf(const NUR_Operand* resource) {
    if (resource->kind != NUR_OPND_SYMBOL) return typeInfo(resource->typeId);
    const NUR_Symbol* symbol = resource->symbol;
    return typeInfo(typeInsideArrays(shaderOf(symbol), symbol->typeId)->typeId);
}

// A depth texture may be read for its depth, or the comparison forgotten. And one that is compared
// may have been declared as any other.
void warnOfOtherRead(const NUR_Inst* inst) {
    const NUR_Operand* texture = inst->src[0];
    const NUR_BuiltinTypeInfo& sampler = ownTypeOf(texture);
    const bool isShadow = sampler.flags & NUR_BUILTIN_SAMPLER_SHADOW;
    if (!samples(inst->opcode) || compares(inst->opcode) == isShadow) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage %s what it reads from '%s', a %s",
             NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
             isShadow ? "does not compare, as TEXLDPCF does," : "compares",
             texture->kind == NUR_OPND_SYMBOL ? nameOf(texture->symbol) : "", sampler.name);
}

// A source that nobody gave a swizzle reads the first component for all.
void warnOfForgottenSwizzle(const NUR_Inst* inst) {
    const NUR_Operand* texture = inst->src[0];
    if (texture->swizzle || !hasOpenSwizzle(texture) || inst->dest->swizzle == NUR_ENABLE_X ||
        texture->kind != NUR_OPND_SYMBOL ||
        typeInfo(texture->typeId).flags & NUR_BUILTIN_SAMPLER_SHADOW)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage gets the first component of '%s' for all, since "
             "nobody has given it a swizzle",
             NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
             nameOf(texture->symbol));
}

// ---- modifiers

// What a read may have in its third source, in the order of their slots there.
constexpr struct {
    const char* name;
    bool isVector;  // else one number, or one component of a vector
    bool isInteger;
} kModifiers[NUR_TEXLD_SLOT_COUNT] = {
    {"bias", false, false},
    {"level or sample", false, false},
    {"gradient in x", true, false},
    {"gradient in y", true, false},
    {"component to gather", false, true},
    {"value to compare with", false, false},
    {"offset", true, true},
};

TZC_ERR checkModifier(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler, uint32_t slot,
                      const NUR_Operand* modifier) {
    const NUR_BuiltinTypeInfo* type = valueTypeOf(modifier);
    if (!type) return checkIsOneValue(inst, modifier);
    const auto& [name, isVector, isInteger] = kModifiers[slot];
    // Some front ends give three components to any texture.
    const uint32_t count = isVector ? dimensionsOf(sampler) : 1;
    const bool hasCount = isVector ? type->componentCount >= count
                                   : type->componentCount == 1 || readsOneChannel(modifier);
    // Where texels are counted, so are the level and the sample.
    const bool isCounted =
        isInteger ||
        (slot == NUR_TEXLD_LOD && (hasCountedTexels(sampler) || inst->opcode == NUR_OP_TEXLD_U));
    if (hasCount && holdsFloats(type) != isCounted)
        return checkComponents(inst, modifier, leadingChannels(count));
    const uint32_t wanted = vectorType(isCounted ? NUR_TYPE_INT : NUR_TYPE_FLOAT, count);
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "the %s of %s in the %s stage has the type %s, and must be %s for a %s", name,
                      nameOf(inst), stageName(functionOf(inst)->shader), type->name,
                      builtinType(wanted).name, sampler.name);
}

TZC_ERR refuseUse(const NUR_Inst* inst, const char* use, const NUR_BuiltinTypeInfo& sampler) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage %s a %s, which nothing does",
                      NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), use,
                      sampler.name);
}

// It takes one component of four texels, which lie in a plane or on a side of a cube.
TZC_ERR checkGather(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                    const NUR_Operand* component) {
    if (!(sampler.flags & (NUR_BUILTIN_SAMPLER_CUBE | NUR_BUILTIN_SAMPLER_2D)))
        return refuseUse(inst, "gathers from", sampler);
    if (component->kind != NUR_OPND_IMMEDIATE) return TZC_OK;
    if (component->immediate < NUR_CHANNEL_COUNT) {
        if (component->immediate && compares(inst->opcode))
            TZC_WARN(TZC_ERR_INVALID_DATA,
                     "%s in the %s stage gathers component %u, and a depth is component 0",
                     NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                     component->immediate);
        return TZC_OK;
    }
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA, "%s in the %s stage gathers component %u, and a texel has 0 to 3",
        NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), component->immediate);
}

// Only the neighbours of a fragment tell the level to which it is added. Of an array of cubes, the
// value to compare with may come as one.
void warnOfBias(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                const NUR_Operand* modifiers) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (!modifiers->texld[NUR_TEXLD_BIAS] || shader->kind == NUR_SHADER_FRAGMENT ||
        shader->kind == NUR_SHADER_COMPUTE || shader->kind == NUR_SHADER_LIBRARY ||
        sampler.typeId == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has a bias, and only a fragment has a level to add it to",
             NUR_OpcodeNames[inst->opcode], stageName(shader));
}

TZC_ERR checkModifiers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                       const NUR_Operand* modifiers) {
    if (modifiers->texldFlags & NUR_TEXLDFLAG_FETCH_MS && !(sampler.flags & NUR_BUILTIN_SAMPLER_MS))
        return refuseTypes(inst, sampler, builtinType(NUR_TYPE_SAMPLER_2D_MS));
    if (modifiers->texld[NUR_TEXLD_OFFSET] && sampler.flags & NUR_BUILTIN_SAMPLER_CUBE)
        return refuseUse(inst, "has an offset for", sampler);
    for (uint32_t slot = 0; slot < NUR_TEXLD_SLOT_COUNT; ++slot) {
        const NUR_Operand* modifier = modifiers->texld[slot];
        if (modifier) TZC_TRY(checkModifier(inst, sampler, slot, modifier));
    }
    if (modifiers->texld[NUR_TEXLD_GATHER_REFZ] && inst->opcode != NUR_OP_TEXLDPCF) {
        return TZC_REFUSE(
            TZC_ERR_INVALID_DATA,
            "%s in the %s stage has a value to compare with, which only TEXLDPCF does",
            NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader));
    }
    warnOfBias(inst, sampler, modifiers);
    const NUR_Operand* gathered = modifiers->texld[NUR_TEXLD_GATHER_COMP];
    return gathered ? checkGather(inst, sampler, gathered) : TZC_OK;
}

// A comparison gives one number. Whoever writes four may want a gather, which a component makes.
// But for a cube array the value to compare with always comes so.
void warnOfNoGather(const NUR_Inst* inst, const NUR_Operand* modifiers) {
    if (modifiers->texldFlags != NUR_TEXLDFLAG_GATHER || modifiers->texld[NUR_TEXLD_GATHER_COMP] ||
        inst->dest->swizzle != NUR_ENABLE_XYZW ||
        typeInfo(inst->src[0]).typeId == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage writes one comparison to four components: to gather, it needs a "
             "component too, by NUR_Operand_SetTexldGather",
             NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader));
}

// The modifiers of a read are in one operand of the kind NUR_OPND_TEXLD, and no number by itself.
TZC_ERR checkIsNoPlainModifier(const NUR_Inst* inst) {
    const bool takesModifiers = inst->opcode == NUR_OP_TEXLD || inst->opcode == NUR_OP_TEXLD_U ||
                                inst->opcode == NUR_OP_TEXLDPCF;
    for (uint32_t i = 2; takesModifiers && i < inst->srcCount; ++i)
        if (valueTypeOf(inst->src[i]))
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage has a plain value for source %u: modifiers are "
                              "in source 2, which NUR_Operand_SetTexldLod and its like set",
                              NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                              i);
    return TZC_OK;
}

// ---- the place to read

// The types of rectangle textures carry the flag of arrays, but have no layers.
bool isLayered(const NUR_BuiltinTypeInfo& sampler) {
    const bool isRectangle = sampler.typeId >= NUR_TYPE_SAMPLER_2D_RECT &&
                             sampler.typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
    return sampler.flags & NUR_BUILTIN_SAMPLER_ARRAY && !isRectangle;
}

// Whether the value to compare with stands apart from the place to read. For an array of cubes,
// whose place is full, it may also come as the bias.
bool hasReferenceApart(const NUR_BuiltinTypeInfo& sampler, const NUR_Operand* modifiers) {
    return modifiers->texld[NUR_TEXLD_GATHER_REFZ] ||
           (modifiers->texld[NUR_TEXLD_BIAS] &&
            sampler.typeId == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW);
}

// The components that the place to read must have. Behind it and its layer stand the value to
// compare with, unless that comes as a modifier, and the divisor. `modifiers` may be null.
uint32_t coordinatesOf(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                       const NUR_Operand* modifiers) {
    const bool holdsReference =
        compares(inst->opcode) && !(modifiers && hasReferenceApart(sampler, modifiers));
    return dimensionsOf(sampler) + isLayered(sampler) + holdsReference + projects(inst->opcode);
}

// Which level or sample. The chip's own TEXLDL and TEXLDB can also have it behind the place.
TZC_ERR checkIsChosen(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                      const NUR_BuiltinTypeInfo& coordinate, const NUR_Operand* modifiers) {
    const bool isOfChip = inst->opcode == NUR_OP_TEXLDL || inst->opcode == NUR_OP_TEXLDB,
               needsLevel = isOfChip && coordinate.componentCount < NUR_CHANNEL_COUNT,
               needsSample = sampler.flags & NUR_BUILTIN_SAMPLER_MS;
    const bool isGiven = inst->opcode == NUR_OP_TEXLD || inst->opcode == NUR_OP_TEXLD_U
                             ? modifiers && modifiers->texldFlags & NUR_TEXLDFLAG_FETCH_MS
                             : inst->srcCount > 2 && inst->src[2]->kind != NUR_OPND_UNDEF;
    if (isGiven || (!needsLevel && !needsSample)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has no %s",
                      NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                      needsSample ? "sample, which NUR_Operand_SetTexldFetchMS gives a TEXLD"
                                  : "level or bias: TEXLD has one by NUR_Operand_SetTexldLod");
}

// The variable that stands for an image without a sampler, or null.
const NUR_Symbol* imageAloneIn(const NUR_Operand* texture) {
    const NUR_Symbol* symbol = symbolOfKinds(texture, NUR_SYM_VARIABLE, NUR_SYM_VARIABLE);
    const bool isAlone = symbol && symbol->flags & NUR_SYMFLAG_NO_VIRREG &&
                         symbol->imageId != NUR_NONE && symbol->samplerId == NUR_NONE;
    return isAlone ? symbol : nullptr;
}

TZC_ERR refuseBuffer(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler) {
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA, "%s in the %s stage is not for a %s, whose texels TEXLD_U reads",
        NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), sampler.name);
}

TZC_ERR checkCoordinate(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& sampler,
                        const NUR_Operand* modifiers) {
    TZC_TRY(checkIsOneValue(inst, inst->src[1]));
    const NUR_BuiltinTypeInfo* coordinate = valueTypeOf(inst->src[1]);
    if (!coordinate) return TZC_OK;
    const uint32_t needed = coordinatesOf(inst, sampler, modifiers);
    if (coordinate->componentCount < needed) return refuseTypes(inst, sampler, *coordinate);
    if (inst->opcode == NUR_OP_TEXLD_U && holdsFloats(coordinate))
        return refuseTypes(inst, *coordinate, builtinType(NUR_TYPE_INT));
    TZC_TRY(checkIsChosen(inst, sampler, *coordinate, modifiers));
    if (projects(inst->opcode) && (isLayered(sampler) || sampler.flags & NUR_BUILTIN_SAMPLER_CUBE))
        return refuseUse(inst, "projects onto", sampler);
    if (inst->opcode == NUR_OP_TEXLD_U && sampler.flags & NUR_BUILTIN_SAMPLER_CUBE)
        return refuseUse(inst, "counts the texels of", sampler);
    if (!samples(inst->opcode)) return TZC_OK;
    const bool takesFloats = !hasCountedTexels(sampler);
    if (const NUR_Symbol* alone = takesFloats ? imageAloneIn(inst->src[0]) : nullptr)
        return refuseSymbol(inst, "needs a sampler, which nurSymbolSetSampledImage gives to",
                            alone);
    if (holdsFloats(coordinate) != takesFloats) return refuseTypes(inst, sampler, *coordinate);
    if (sampler.flags & NUR_BUILTIN_SAMPLER_BUFFER) return refuseBuffer(inst, sampler);
    // The divisor and the value to compare with may stand further behind than they must.
    return inst->opcode == NUR_OP_TEXLD
               ? checkComponents(inst, inst->src[1], leadingChannels(needed))
               : TZC_OK;
}

}  // namespace

TZC_ERR misfits::checkOwnType(const NUR_Inst* inst, const NUR_Operand* resource) {
    const NUR_BuiltinTypeInfo &own = ownTypeOf(resource), &type = typeInfo(resource->typeId);
    const uint32_t depth =
        own.kind == NUR_TYPEKIND_SAMPLER ? NUR_BUILTIN_SAMPLER_SHADOW : NUR_BUILTIN_IMAGE_DEPTH;
    const bool isOwn =
        !((own.flags ^ type.flags) & ~depth) && givesFloats(own) == givesFloats(type);
    if (isOwn || !isBuiltinType(resource->typeId)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage takes '%s', a %s, for a %s",
                      nameOf(inst), stageName(functionOf(inst)->shader), nameOf(resource->symbol),
                      own.name, type.name);
}

// The texture comes first, then the modifiers, then the place: each rests on those before it.
TZC_ERR misfits::checkTexture(const NUR_Inst* inst) {
    TZC_TRY(checkIsTexture(inst));
    TZC_TRY(checkIsNoPlainModifier(inst));
    TZC_TRY(checkOwnType(inst, inst->src[0]));
    const NUR_BuiltinTypeInfo& sampler = typeInfo(inst->src[0]->typeId);
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (result && holdsFloats(result) != givesFloats(sampler))
        return refuseTypes(inst, sampler, *result);
    const NUR_Operand* modifiers =
        inst->srcCount > 2 && inst->src[2]->kind == NUR_OPND_TEXLD ? inst->src[2] : nullptr;
    if (modifiers) {
        TZC_TRY(checkModifiers(inst, sampler, modifiers));
        warnOfNoGather(inst, modifiers);
    }
    warnOfOtherRead(inst);
    warnOfForgottenSwizzle(inst);
    return checkCoordinate(inst, sampler, modifiers);
}

TZC_ERR misfits::checkQuery(const NUR_Inst* inst) {
    const std::span<NUR_Operand*> args = argsOf(inst->src[1]->parameters);
    if (args.empty()) return TZC_OK;
    if (const NUR_Symbol* block = blockIn(args[0]))
        return refuseSymbol(inst, "takes for a texture or an image", block);
    const NUR_BuiltinTypeInfo* asked = valueTypeOf(args[0]);
    if (asked && !(asked->flags & NUR_BUILTIN_ANY_IMAGE))
        return refuseTypes(inst, *asked, builtinType(NUR_TYPE_SAMPLER_2D));
    const bool asksForLevel = inst->src[0]->intrinsic == NUR_INTRIN_IMAGE_QUERY_LOD;
    const NUR_BuiltinTypeInfo* result = inst->dest ? valueTypeOf(inst->dest) : nullptr;
    if (result && holdsFloats(result) != asksForLevel)
        return refuseTypes(inst, *result,
                           builtinType(asksForLevel ? NUR_TYPE_FLOAT : NUR_TYPE_INT));
    if (!asksForLevel || args.size() < 2) return TZC_OK;
    const NUR_BuiltinTypeInfo &sampler = typeInfo(args[0]->typeId), *place = valueTypeOf(args[1]);
    if (!place) return checkIsOneValue(inst, args[1]);
    if (!holdsFloats(place) || place->componentCount < dimensionsOf(sampler))
        return refuseTypes(inst, sampler, *place);
    return TZC_OK;
}
