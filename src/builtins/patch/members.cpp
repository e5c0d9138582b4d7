// What several patches share is found by its name, so that the driver has one value to set.
#include "builtins/patch/members.h"

#include "builtins/patch/name.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/refusal.h"

using namespace tzc;

namespace tzc::patch {

ztSTATUS addUniform(ztSHADER* shader, const char* name, const UniformShape& shape,
                    ztUNIFORM** out) {
    // A member refers to its parent by position in the table, while the record holds its number,
    // so the one is turned into the other. Without a parent it is -1.
    const int32_t parent = shape.parent ? sl::uniformPosition(shader, shape.parent->index) : -1;
    ztUNIFORM* uniform;
    // A length above 1 makes an array of one dimension; with 1 the count of dimensions is 0 and
    // the uniform is plain.
    TZC_TRY(sl::declareUniform(shader, name,
                               {.type = shape.type,
                                .precision = shape.precision,
                                .arrayLengths = {&shape.length, shape.length > 1 ? 1u : 0u},
                                .category = shape.category,
                                .parent = static_cast<int16_t>(parent)},
                               &uniform));
    uniform->flags |= ztUNIFORM_FLAG_COMPILER_MADE;
    return sl::give(out, uniform);
}

// `shape` counts only for a uniform that has to be added. One that is found keeps its own type,
// precision and length, so the users of a name must agree on them.
ztSTATUS getUniform(ztSHADER* shader, const char* name, const UniformShape& shape,
                    ztUNIFORM** out) {
    ztUNIFORM* uniform = sl::findByName(uniformsOf(shader), name, std::strlen(name));
    if (!uniform) return addUniform(shader, name, shape, out);
    // A link may have found no use for it before.
    uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_INACTIVE};
    return sl::give(out, uniform);
}

// Only a null `named` is a failure. A sampler that is not found still gives OK, so callers must
// test `own` before they use it.
ztSTATUS findSampler(const ztSHADER* shader, const ztUNIFORM* named, const ztUNIFORM** own) {
    if (!named) return TZC_REFUSE(ztSTATUS_FAILED, "a directive about a texture names no sampler");
    *own = uniformsOf(shader).find([&](const ztUNIFORM* uniform) {
        return uniform->index == named->index && sl::isSampler(uniform) &&
               sl::haveOneName(uniform, named);
    });
    if (!*own) {
        TZC_WARN(ztSTATUS_NOT_A_SAMPLER,
                 "the %s shader has no sampler '%s', which a directive names",
                 sl::stageName(shader), named->name);
        return ztSTATUS_OK;
    }
    // `forEachLoad` passes over a load whose sampler has an index register, as its element is
    // unknown until the shader runs. Loads of the same sampler with a fixed element are still
    // visited, hence a warning and no failure.
    const auto isOpen = [&](const ztSL_INSTRUCTION& inst) {
        const sl::Source sampler = sl::sourceOf(inst, 0);
        return sl::hasFlag(inst, sl::kTextureLoad) && sampler.isIndexed() && sampler.isUniform() &&
               sampler.number() == (*own)->index;
    };
    if (std::ranges::any_of(codeOf(shader), isOpen))
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s shader chooses a texture of '%s' at run time, and there a directive "
                 "changes nothing",
                 sl::stageName(shader), named->name);
    return ztSTATUS_OK;
}

// A builtin is found by its id, which goes with a null name into the place where `getUniform`
// passes a length.
ztATTRIBUTE* findAttribute(const ztSHADER* shader, ztBUILTIN_ID id) {
    return sl::findByName(attributesOf(shader), nullptr, id);
}

ztSTATUS getPosition(ztSHADER* shader, ztATTRIBUTE** out, uint32_t precision) {
    // An attribute that is already there is enabled and keeps its own precision.
    if ((*out = findAttribute(shader, ztBUILTIN_POSITION))) {
        (*out)->flags |= ztATTRIBUTE_FLAG_ENABLED;
        return ztSTATUS_OK;
    }
    return ztSHADER_AddAttributeWithLocation(shader, "#Position", ztTYPE_FLOAT_X4, precision,
                                             /*arrayLength=*/1, /*isArray=*/false,
                                             /*texture=*/false, ztINTERPOLATE_SMOOTH,
                                             /*location=*/-1, /*fieldIndex=*/-1,
                                             /*isInvariant=*/false, /*isPrecise=*/false, out);
}

ztOUTPUT* findOutput(const ztSHADER* shader, ztBUILTIN_ID id) {
    return sl::findByName(outputsOf(shader), nullptr, id);
}

// An output without a temp does not count, whatever its kind, since `targetOf` builds on the
// number of the temp.
bool isColor(const ztOUTPUT* output) {
    return (!sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR)) &&
           output->tempIndex != ztNO_TEMP;
}

ztOUTPUT* findColor(const ztSHADER* shader, int32_t location) {
    return outputsOf(shader).find(
        [&](const ztOUTPUT* output) { return output->location == location && isColor(output); });
}

ztOUTPUT* namedColor(const ztSHADER* shader, int32_t location) {
    ztOUTPUT* color = findColor(shader, location);
    if (!color)
        TZC_WARN(ztSTATUS_OUTPUT_NOT_FOUND,
                 "the %s shader has no colour at location %d, which a directive names",
                 sl::stageName(shader), location);
    return color;
}

ztSTATUS addVariable(ztSHADER* shader, const char* name, uint32_t type, int32_t length,
                     uint32_t precision, ztVARIABLE** out) {
    // Each row of each element takes a temp: an array of 3 whose type has 4 rows gets 12. A length
    // of 0 counts as 1.
    const uint32_t temp =
        ztSHADER_NewTempRegs(shader, std::max(length, 1) * sl::typeInfo(type).rows, type);
    TZC_TRY(ztSHADER_AddVariableEx(shader, name, type, length > 1, &length, temp, ztVARIABLE_NORMAL,
                                   precision, /*typeNameIndex=*/0, /*parent=*/-1,
                                   /*prevSibling=*/-1, nullptr));
    // The new record is the last of the table, so it must be fetched before another variable is
    // added.
    return sl::give(out, shader->variables[shader->variableCount - 1]);
}

Element elementOf(const ztSHADER* shader, const sl::Source& source) {
    int32_t element = 0;
    // Here the offset is part of the sampler's number, and the search for the sum yields both the
    // uniform and the element.
    if (source.kind == ztSL_KIND_SAMPLER && !source.isIndexed()) {
        ztUNIFORM* sampler =
            ztSHADER_FindSamplerUniformByIndex(shader, source.number() + source.offset(), &element);
        return {sampler, static_cast<uint32_t>(element)};
    }
    if (!source.isUniform()) return {};
    const int32_t position = sl::uniformPosition(shader, source.number());
    int32_t leaf = position;
    // With offset 0 the answer is the named uniform itself and element 0. Another offset may lead
    // to a different record, so `leaf` and `element` both come from the lookup, and if that fails
    // there is no uniform.
    if (source.offset() && failed(ztSHADER_GetUniformIndexingRange(
                               shader, position, source.offset(), nullptr, &leaf, &element)))
        return {};
    return {uniformsOf(shader).at(leaf), static_cast<uint32_t>(element)};
}

}  // namespace tzc::patch

ztSTATUS _ztSHADER_GetRtHeightUniform(ztSHADER* shader, ztUNIFORM** height) {
    return patch::getUniform(shader, "#sh_rtHeight", {ztTYPE_FLOAT}, height);
}

// Both names carry the sampler's number: sampler 3 has `#sh_Rect_3` and `#sh_LodMinMax_3`, with
// the sampler as their parent, and later calls find the same two. If the second cannot be made,
// the first stays in the shader.
ztSTATUS _ztPATCH_GetSamplerRectUniforms(ztSHADER* shader, const ztUNIFORM* sampler,
                                         ztUNIFORM** rect, ztUNIFORM** lodMinMax) {
    const auto get = [&](const char* format, uint32_t category, ztUNIFORM** out) {
        patch::Name name;
        TZC_TRY(name.add(format, sampler->index));
        return patch::getUniform(shader, name.text(),
                                 {ztTYPE_INT_X4, ztPRECISION_MEDIUM, category, 1, sampler}, out);
    };
    TZC_TRY(get("#sh_Rect_%d", ztUNIFORM_LEVEL_BASE_SIZE, rect));
    return get("#sh_LodMinMax_%d", ztUNIFORM_LOD_MIN_MAX, lodMinMax);
}

// The search goes by the builtin's id, whatever the output is called. A new one gets a temp of its
// own.
ztSTATUS _ztSHADER_GetSubsampleDepthOutput(ztSHADER* shader, ztOUTPUT** out) {
    if (ztOUTPUT* depths = patch::findOutput(shader, ztBUILTIN_SUBSAMPLE_DEPTH))
        return sl::give(out, depths);
    TZC_TRY(ztSHADER_AddOutput(shader, "#Subsample_Depth", ztTYPE_UINT_X4, /*arrayLength=*/1,
                               ztSHADER_NewTempRegs(shader, 1, ztTYPE_UINT_X4), ztPRECISION_HIGH));
    return sl::give(out, shader->outputs[shader->outputCount - 1]);
}
