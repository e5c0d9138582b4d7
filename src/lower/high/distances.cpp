/*
 * Gives clip and cull distances fixed locations and components, so that stages compiled apart
 * agree on them without seeing each other. An array is first split into a struct with one member
 * for each element, because a location and a component belong to a member. Clip and cull distances
 * then share two locations, filled from opposite ends, and a running total for each side of the
 * stage guards against overlap. Input blocks get a type of their own before this, since the split
 * changes the members of the type itself.
 */
#include "lower/high/distances.h"

#include <algorithm>

#include "lower/high/expand.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

bool isCullDistance(uint32_t nameId) {
    return nameId == NUR_NAME_GL_CULL_DISTANCE || nameId == NUR_NAME_GL_IN_GL_CULL_DISTANCE;
}

// The stages may declare arrays of different lengths. So clip distances count from the first place
// on, and cull distances back from the last. `total` counts those on one side of the stage.
TZC_ERR locate(NUR_Symbol* distances, const char* producer, uint32_t* total) {
    constexpr uint32_t kMaxDistances = 2 * NUR_CHANNEL_COUNT;
    NUR_Shader* shader = shaderOf(distances);
    if (outerLengthOf(distances) > kMaxDistances) {
        // Without these locations, only a neighbour that is linked with the stage finds them.
        if (!(shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM)) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED,
                          "'%s' of the %s stage has %u elements, and may have %u where stages are "
                          "compiled apart",
                          nameOf(distances), stageName(shader), outerLengthOf(distances),
                          kMaxDistances);
    }
    *total += outerLengthOf(distances);
    // Past the limit the two ends would meet. With 4 channels there are 8 places: 5 clip distances
    // take 0 to 4, and 4 cull distances take 7 down to 4, so both would claim place 4.
    if (*total > kMaxDistances && shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM) {
        return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED,
                          "the %s stage has %u clip and cull distances together, and may have %u "
                          "where stages are compiled apart",
                          stageName(shader), *total, kMaxDistances);
    }
    TZC_TRY(separateDistances(distances, producer));
    uint32_t count = 0;
    for (const uint32_t id : fieldsOf(typeAt(shader, distances->typeId))) {
        // With 4 channels, clip element 5 gets place 5, which is component 1 of the second
        // location. Cull element 0 gets place 7, component 3 of the same location, whatever the
        // length of its array.
        const uint32_t place =
            isCullDistance(distances->nameId) ? kMaxDistances - 1 - count : count;
        NUR_Symbol* member = symbolAt(shader, id);
        nurSymbolSetLocation(member, kFirstDistanceLocation + place / NUR_CHANNEL_COUNT);
        nurSymbolSetComponent(member, place % NUR_CHANNEL_COUNT);
        ++count;
    }
    return TZC_OK;
}

// Gives a location to the variable, or to each member of the block, that holds distances.
TZC_ERR locateIn(NUR_Symbol* io, const char* producer, uint32_t* total) {
    const NUR_Shader* shader = shaderOf(io);
    if (isDistance(io->nameId)) return locate(io, producer, total);
    // Looks through arrays, so an array of blocks has its members located once, in the type that
    // its elements share.
    if (!holdsStructs(shader, io->typeId)) return TZC_OK;
    for (const uint32_t id : fieldsOf(typeInsideArrays(shader, io->typeId))) {
        NUR_Symbol* member = symbolAt(shader, id);
        if (isDistance(member->nameId)) TZC_TRY(locate(member, producer, total));
    }
    return TZC_OK;
}

}  // namespace

bool isDistance(uint32_t nameId) {
    return nameId == NUR_NAME_GL_CLIP_DISTANCE || nameId == NUR_NAME_GL_IN_GL_CLIP_DISTANCE ||
           isCullDistance(nameId);
}

TZC_ERR separateDistances(NUR_Symbol* array, const char* producer) {
    NUR_Shader* shader = shaderOf(array);
    const NUR_Type* type = typeAt(shader, array->typeId);
    // An array that is already split stays as it is, so a second call does no harm.
    if (type->kind == NUR_TYPEKIND_STRUCT) return TZC_OK;
    const char* kind = isCullDistance(array->nameId) ? "gl_CullDistance" : "gl_ClipDistance";
    const uint32_t elementId = type->kind == NUR_TYPEKIND_ARRAY ? type->baseTypeId : type->typeId;
    const uint32_t length = outerLengthOf(array);
    uint32_t nameId, structId;
    TZC_TRY(addFormattedString(shader, &nameId, "#%s", kind));
    // The name depends only on the kind, so the input and the output array of a stage ask for the
    // same one. Duplicates are allowed to give each its own struct.
    TZC_TRY(NUR_Shader_AddStructType(shader, /*isUnion=*/false, nameId, /*allowDuplicate=*/true,
                                     &structId));
    for (uint32_t i = 0; i < length; ++i) {
        uint32_t fieldId;
        // For element 2 of an input this gives "#gl_ClipDistance2 of the previous stage". The
        // producer in the name keeps the members of inputs and outputs apart.
        TZC_TRY(addFormattedString(shader, &nameId, "#%s%u of the %s stage", kind, i, producer));
        TZC_TRY(NUR_Shader_AddFieldSymbol(shader, nameId, typeAt(shader, elementId),
                                          typeAt(shader, structId), NUR_STORAGE_NONE, &fieldId));
        TZC_TRY(NUR_Type_AddField(shader, typeAt(shader, structId), fieldId));
        symbolAt(shader, fieldId)->fieldInfo->regOffset = static_cast<uint16_t>(i);
    }
    array->typeId = structId;
    return TZC_OK;
}

// Replaces the type of a block that holds distances with a copy. locate changes the member
// symbols, so an output that used the same type would otherwise take on the split and the names of
// the input.
TZC_ERR giveOwnBlockType(NUR_Symbol* input) {
    NUR_Shader* shader = shaderOf(input);
    const NUR_Type* type = typeAt(shader, input->typeId);
    const auto isDistanceMember = [&](uint32_t id) {
        return isDistance(symbolAt(shader, id)->nameId);
    };
    if (type->kind != NUR_TYPEKIND_STRUCT || std::ranges::none_of(fieldsOf(type), isDistanceMember))
        return TZC_OK;
    uint32_t ownId;
    TZC_TRY(NUR_Shader_AddStructType(shader, /*isUnion=*/false, type->nameId,
                                     /*allowDuplicate=*/true, &ownId));
    for (const uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        uint32_t copyId;
        TZC_TRY(NUR_Shader_AddFieldSymbol(shader, field->nameId, typeAt(shader, field->typeId),
                                          typeAt(shader, ownId), NUR_STORAGE_NONE, &copyId));
        TZC_TRY(NUR_Type_AddField(shader, typeAt(shader, ownId), copyId));
        NUR_Symbol* copy = symbolAt(shader, copyId);
        // These properties are carried over by hand, so one that is added to fields and matters
        // later has to be copied here too.
        copy->fieldInfo->regOffset = field->fieldInfo->regOffset;
        copy->precision = field->precision;
        copy->flags = field->flags;
        copy->flags2 = field->flags2;
    }
    // Switched only when the copy is complete, so a failure above leaves the input with its former
    // type.
    input->typeId = ownId;
    return TZC_OK;
}

TZC_ERR locateWrittenDistances(NUR_Shader* shader) {
    uint32_t total = 0;
    return forEachIo(shader, NUR_STORAGE_OUT, [&](NUR_Symbol* output) {
        return locateIn(output, stageName(shader), &total);
    });
}

// Stages that are compiled apart meet by location. So it does no harm that the names of the members
// differ on the two sides: an input does not know which stage wrote it.
TZC_ERR locateDistances(NUR_Shader* shader) {
    if (!(shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM)) return TZC_OK;
    // Counts the inputs alone. locateWrittenDistances starts again from 0, because each side has
    // its own places.
    uint32_t total = 0;
    TZC_TRY(forEachIo(shader, NUR_STORAGE_IN, [&](NUR_Symbol* input) {
        // Has to come before locateIn, which splits whatever members the type of the input has by
        // then.
        TZC_TRY(giveOwnBlockType(input));
        return locateIn(input, "previous", &total);
    }));
    return locateWrittenDistances(shader);
}

}  // namespace tzc
