// The samplers of a stage get their numbers, and its uniforms are counted against the limits of the
// language.
#include "config/chip.h"
#include "config/patch_ids.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Numbers them from the first of the stage on, as if it were alone. The legacy generator, which
// knows what the other stage has taken, gives them their last ones
// (codegen/resources/samplers.cpp).
void numberSamplers(const ztLINKTREE* tree) {
    const bool isVertex = tree->shader->type == ztSHADER_TYPE_VERTEX;
    uint32_t next =
        tree->hwCaps.stageSamplerBase[isVertex ? ztHINTS_STAGE_VERTEX : ztHINTS_STAGE_FRAGMENT];
    const auto isPlainSampler = [](const ztUNIFORM* uniform) {
        return uniform->category == ztUNIFORM_NORMAL && sl::isSampler(uniform);
    };
    for (ztUNIFORM* uniform : uniformsOf(tree->shader)) {
        if (!isPlainSampler(uniform)) continue;
        uniform->physical = -1;
        if (!(uniform->flags & (ztUNIFORM_FLAG_USED_IN_SHADER | ztUNIFORM_FLAG_HAS_COMPANIONS)))
            continue;
        uniform->physical = next;
        uniform->flags |= ztUNIFORM_FLAG_HAS_SAMPLER_NUMBER;
        next += std::max(uniform->arrayLength, 1);
    }
}

// A GET_SAMPLER_IDX puts the number of a sampler into a temp. This lets the texture instructions
// that choose their sampler by the temp name the sampler itself. False, and no change, when
// somebody still needs the number.
bool forwardSampler(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    const uint32_t number = sl::targetOf(inst).number();
    const ztLINKTREE_TEMP& result = tree->tempArray[number];
    sl::Source sampler = sl::sourceOf(inst, 0);
    // All readers must be known, and get the number from here alone. A second source is the element
    // of an array, for which a texture instruction has no place.
    if (!result.isPrivate() || result.definitions->next || inst.source[1].kind) return false;

    // It reads the temp for nothing but its sampler.
    const auto choosesSampler = [&](const ztLINKTREE_ITEM* user) {
        const ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        const sl::Source chosen = sl::sourceOf(reader, 0);
        return sl::hasFlag(reader, sl::kTextureLoad | sl::kTextureModifier) && user->count <= 1 &&
               chosen.kind == ztSL_KIND_SAMPLER && chosen.isIndexed() &&
               chosen.indexReg == number && !chosen.index;
    };
    // If an index register chooses the sampler, the reader must find the same in it.
    const auto findsSameIndex = [&](const ztLINKTREE_ITEM* user) {
        return !sampler.isIndexed() ||
               !hasInstructionIn(tree->tempArray[sampler.indexReg].definitions, index,
                                 user->index + 1);
    };
    for (const ztLINKTREE_ITEM* user : Chain(result.users))
        if (!choosesSampler(user) || !ztLINKTREE_IsStraightRange(tree, index, user->index) ||
            !findsSameIndex(user))
            return false;
    for (const ztLINKTREE_ITEM* user : Chain(result.users)) {
        ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        sampler.swizzle = reader.source[0].swizzle;  // which is that of the texel
        sl::setSource(reader, 0, sampler);
    }
    return true;
}

struct Resources {
    uint64_t components;
    uint64_t samplers;
    uint64_t images;
    uint64_t counters;
};

// False for a shader that is no stage of a graphics API.
bool findLimits(uint32_t type, Resources& limits) {
    // The limits have a word for each stage, and those of samplers another order (tzc/caps.h).
    struct Stage {
        uint32_t type, column, samplerColumn;
    };
    static constexpr Stage kStages[] = {
        {ztSHADER_TYPE_VERTEX, 0, 0},  {ztSHADER_TYPE_FRAGMENT, 1, 2},
        {ztSHADER_TYPE_COMPUTE, 2, 1}, {ztSHADER_TYPE_TCS, 3, 3},
        {ztSHADER_TYPE_TES, 4, 4},     {ztSHADER_TYPE_GEOMETRY, 5, 5},
    };
    const Stage* stage = std::ranges::find(kStages, type, &Stage::type);
    if (stage == std::end(kStages)) return false;
    const uint32_t* words = ztGetGLSLCaps()->words;
    limits = {uint64_t{4} * words[ztGLSL_STAGE_UNIFORM_VECTORS + stage->column],
              words[ztGLSL_STAGE_SAMPLERS + stage->samplerColumn],
              words[ztGLSL_STAGE_IMAGES + stage->column],
              words[ztGLSL_STAGE_COUNTED_UNIFORMS + stage->column]};
    return true;
}

// An array counts as long as the part of it that the code reads, if it may be cut. Any other counts
// whole, and its record says so from here on.
uint32_t countedLength(const ztLINKTREE* tree, ztUNIFORM* uniform) {
    if (!mayBeCut(tree, uniform)) uniform->usedArraySize = uniform->arrayLength;
    return uniform->usedArraySize;
}

// Companions are uniforms that the compiler has added below a sampler or an image. They have its
// size, or the levels of a sampler, or stand for further layers of it. The mark stays with a
// sampler: by it the code generator gives it a number even if no texture instruction reads it, and
// so does numberSamplers() in a later link.
void markThoseWithCompanions(const ztSHADER* shader) {
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        const bool isCompanion = uniform->category == ztUNIFORM_LOD_MIN_MAX ||
                                 uniform->category == ztUNIFORM_LEVEL_BASE_SIZE ||
                                 (uniform->flags & ztUNIFORM_FLAG_TEXTURE_LAYER);
        if (ztUNIFORM* parent = uniformsOf(shader).at(uniform->parent); parent && isCompanion)
            parent->flags |= ztUNIFORM_FLAG_HAS_COMPANIONS;
    }
}

// Some applications count on it that a float or a vector takes only the components that it has.
bool countsExactly(const ztLINKTREE* tree) {
    return isListed(kExactUniformCountApps, tree->patchId);
}

// What a uniform takes of the limits:
//
//     a sampler or image with companions       all its elements, even if no code reads them
//     what the compiler has added              nothing
//     what nobody reads                        nothing
//     a block's member, or a storage address   nothing
//     any other sampler, image or counter      the elements that countedLength() says
//     any other uniform                        the rows of these, with four components each
void count(const ztLINKTREE* tree, ztUNIFORM* uniform, Resources& used) {
    const uint32_t flags = uniform->flags;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    if (flags & ztUNIFORM_FLAG_HAS_COMPANIONS) {
        (type.category == ztCATEGORY_IMAGE ? used.images : used.samplers) += uniform->arrayLength;
        return;
    }
    if (sl::nameOf(uniform).starts_with('#') || (flags & ztUNIFORM_CONSTANT_VECTOR) ||
        !(flags & sl::kUsedAnywhere) ||
        sl::kindOf(uniform) == ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS ||
        uniform->category == ztUNIFORM_BLOCK_MEMBER)
        return;
    const uint64_t length = countedLength(tree, uniform);
    const bool isExact = type.rows == 1 && countsExactly(tree);
    if (type.category == ztCATEGORY_SAMPLER)
        used.samplers += length;
    else if (type.category == ztCATEGORY_IMAGE)
        used.images += length;
    else if (flags & ztUNIFORM_FLAG_ATOMIC_COUNTER)
        used.counters += length;
    else
        used.components += length * type.rows * (isExact ? type.components : 4);
}

}  // namespace

bool tzc::tree::mayBeCut(const ztLINKTREE* tree, const ztUNIFORM* uniform) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    return uniform->category == ztUNIFORM_NORMAL && (uniform->flags & ztUNIFORM_FLAG_ARRAY) &&
           type.rows <= 1 && type.category != ztCATEGORY_ATOMIC &&
           (tree->buildFlags & ztLINK_CUT_UNIFORM_ARRAYS);
}

void tzc::tree::nameSamplers(ztSHADER* shader) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        sl::Source source = sl::sourceOf(inst, 0);
        if (source.kind != ztSL_KIND_SAMPLER || source.isIndexed()) continue;
        int32_t element = 0;
        const ztUNIFORM* sampler =
            ztSHADER_FindSamplerUniformByIndex(shader, source.samplerNumber(), &element);
        if (!sampler) continue;
        source.kind = ztSL_KIND_UNIFORM;
        source.index = sampler->index;
        sl::setSource(inst, 0, source.atOffset(element));
    }
}

// Say `textures` is an array of samplers, the first of which has the number 4:
//
//                                          lowered                              to the number
//     GET_SAMPLER_IDX t, textures[t2.x]    GET_SAMPLER_IDX t, textures, t2.x    ADD t, 4, t2.x
//     GET_SAMPLER_IDX t, textures+1        GET_SAMPLER_IDX t, textures, 1       MOV t, 5
void ztLINKTREE_LowerGetSamplerIdx(const ztSHADER* shader, ztSL_INSTRUCTION& inst, bool toNumber) {
    sl::Source sampler = sl::sourceOf(inst, 0), element = sl::sourceOf(inst, 1);
    if (!sampler.isUniform() || (sampler.isIndexed() && element.kind)) return;
    if (sampler.isIndexed()) {
        const uint32_t swizzle = sl::replicate(sampler.indexMode - ztSL_INDEXED_X);
        element = sl::temp(sampler.indexReg, inst.target.format).swizzled(swizzle);
        sampler.indexMode = ztSL_NOT_INDEXED;
        sampler.indexReg = 0;
    } else if (!element.kind) {
        element = sl::constant(sampler.offset(), ztSL_INT);
        sampler = sampler.atOffset(0);
    }
    const ztUNIFORM* uniform = sl::uniformByNumber(shader, sampler.number());
    if (toNumber && uniform) {
        // Without integers all numbers are floats.
        if (!chipHas(TZC_HW_INTEGER)) inst.target.format = ztSL_FLOAT;
        const bool isKnown = element.isConstant() && !sl::isFloat(element.format);
        const int32_t number =
            uniform->physical + sampler.offset() + (isKnown ? element.bits() : 0);
        sampler = sl::isFloat(inst.target.format) ? sl::constant(static_cast<float>(number))
                                                  : sl::constant(number).as(inst.target.format);
        inst.opcode = isKnown ? ztSL_MOV : ztSL_ADD;
        if (isKnown) element = {};
    }
    sl::setSource(inst, 0, sampler);
    sl::setSource(inst, 1, element);
}

ztSTATUS ztLINKTREE_AssignSamplers(ztLINKTREE* tree) {
    if (!tree->shader->uniformCount) return ztSTATUS_OK;
    TZC_TRY(ztSHADER_UpdateUniformUsage(tree->shader, tree->buildFlags));
    nameSamplers(tree->shader);
    numberSamplers(tree);
    bool changed = false;
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        ztSL_INSTRUCTION& inst = tree->shader->code[index];
        if (inst.opcode != ztSL_GET_SAMPLER_IDX || !sl::sourceOf(inst, 0).isUniform()) continue;
        if (forwardSampler(tree, index))
            inst = {};
        else
            ztLINKTREE_LowerGetSamplerIdx(tree->shader, inst, /*toNumber=*/false);
        changed = true;
    }
    return changed ? refresh(tree) : ztSTATUS_OK;
}

namespace {

// Ends a sentence about a limit. That of a stage without components is none: nobody has set it, or
// the chip lacks the stage.
const char* whyNothingFits(const ztSHADER* shader) {
    switch (shader->type) {
        case ztSHADER_TYPE_TCS:
        case ztSHADER_TYPE_TES:
            if (!chipHas(TZC_HW_TESSELLATION)) return "; the chip has no TZC_HW_TESSELLATION";
            break;
        case ztSHADER_TYPE_GEOMETRY:
            if (!chipHas(TZC_HW_GEOMETRY)) return "; the chip has no TZC_HW_GEOMETRY";
            break;
    }
    return "; ztInitGLSLCaps sets the limits";
}

}  // namespace

ztSTATUS ztLINKTREE_CheckResourceLimits(ztLINKTREE* tree, bool skip) {
    if (!tree || skip) return ztSTATUS_OK;
    ztSHADER* shader = tree->shader;
    TZC_TRY(ztSHADER_UpdateUniformUsage(shader, tree->buildFlags));
    Resources limits, used{};
    if (shader->clientApiVersion < ztCLIENT_ES20 || shader->clientApiVersion > ztCLIENT_ES32 ||
        !findLimits(shader->type, limits))
        return ztSTATUS_OK;
    markThoseWithCompanions(shader);
    for (ztUNIFORM* uniform : uniformsOf(shader)) count(tree, uniform, used);
    const struct {
        const char* what;
        uint64_t count, limit;
        const char* remark = "";
    } rows[] = {
        {"components of uniforms", used.components, limits.components,
         countsExactly(tree) ? "" : "; a float counts as four"},
        {"textures", used.samplers, limits.samplers},
        {"images", used.images, limits.images},
        {"counters", used.counters, limits.counters},
    };
    for (const auto& [what, count, limit, remark] : rows) {
        if (count <= limit) continue;
        return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED, "the %s stage has %u %s, of at most %u%s",
                          sl::stageName(shader),
                          static_cast<uint32_t>(std::min<uint64_t>(count, UINT32_MAX)), what,
                          static_cast<uint32_t>(limit),
                          limits.components ? remark : whyNothingFits(shader));
    }
    return ztSTATUS_OK;
}
