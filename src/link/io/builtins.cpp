// A stage may read built-ins that the one before does not write, and more or fewer clip distances.
// Both sides get to declare the same here, while the variables have no registers yet.
#include "link/io/interface.h"
#include "nur/generate/unwritten_inputs.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "tzc/nur/create.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// The output that an input reads; NUR_NONE when the hardware supplies it.
uint32_t outputNameOf(const NUR_Shader* consumer, uint32_t nameId) {
    const bool isVertexValue = hasAttributeMemory(consumer);
    switch (nameId) {
        case NUR_NAME_GL_CLIP_DISTANCE:
        case NUR_NAME_GL_CULL_DISTANCE:
            return nameId;
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_POINT_SIZE:
            return isVertexValue ? nameId : uint32_t{NUR_NONE};
        case NUR_NAME_GL_IN_GL_POSITION:
            return NUR_NAME_GL_POSITION;
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return NUR_NAME_GL_POINT_SIZE;
        case NUR_NAME_GL_IN_GL_CLIP_DISTANCE:
            return NUR_NAME_GL_CLIP_DISTANCE;
        case NUR_NAME_GL_IN_GL_CULL_DISTANCE:
            return NUR_NAME_GL_CULL_DISTANCE;
        default:
            return NUR_NONE;
    }
}

// The link gives these a place where something lies, without a slot of their own.
bool mayMiss(const NUR_Shader* producer, uint32_t nameId) {
    return producer->kind == NUR_SHADER_VERTEX &&
           (nameId == NUR_NAME_GL_POSITION || nameId == NUR_NAME_GL_POINT_SIZE);
}

TZC_ERR copyType(const NUR_Symbol* from, NUR_Shader* shader, uint32_t* outTypeId) {
    const NUR_Type* type = typeAt(shaderOf(from), from->typeId);
    *outTypeId = type->typeId;
    return type->kind == NUR_TYPEKIND_ARRAY
               ? NUR_Shader_AddArrayType(shader, type->baseTypeId, arrayLengthOf(type),
                                         type->arrayStride, outTypeId)
               : TZC_OK;
}

TZC_ERR addUnwritten(NUR_Shader* producer, uint32_t nameId, const NUR_Symbol* input) {
    uint32_t typeId;
    TZC_TRY(copyType(input, producer, &typeId));
    NUR_Symbol* output = NUR_Shader_AddOutput(producer, typeId, false, nameId);
    if (!output) return TZC_ERR_OUT_OF_MEMORY;
    output->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    output->precision = input->precision;
    if (producer->kind == NUR_SHADER_TC) output->flags |= NUR_SYMFLAG_ARRAYED_PER_VERTEX;
    return TZC_OK;
}

bool isCaptured(const NUR_Symbol* output) {
    const std::span<const uint32_t> ids = feedbackIdsOf(shaderOf(output));
    return std::ranges::count(ids, output->id) != 0;
}

uint32_t countReadRegs(const NUR_Shader* consumer) {
    uint32_t count = 0;
    for (const uint32_t id : idsOf(consumer->attributes)) {
        const NUR_Symbol* input = symbolAt(consumer, id);
        if (input->flags & NUR_SYMFLAG_STATICALLY_USED) count += regCountOf(input);
    }
    return count;
}

// An array has a register for each element, but a struct's members are packed like other values.
// Their names are the same on both sides, and no other interface has them.
TZC_ERR makeStruct(NUR_Symbol* array, const NUR_Symbol* output) {
    NUR_Shader* shader = shaderOf(array);
    const NUR_Type* type = typeAt(shader, array->typeId);
    if (type->kind != NUR_TYPEKIND_ARRAY) return TZC_OK;
    const uint32_t elementId = type->baseTypeId, length = arrayLengthOf(type);
    uint32_t nameId, structId;
    TZC_TRY(addFormattedString(shader, &nameId, "#%s", nameOf(array)));
    TZC_TRY(NUR_Shader_AddStructType(shader, false, nameId, true, &structId));
    for (uint32_t i = 0; i < length; ++i) {
        uint32_t fieldId;
        TZC_TRY(addFormattedString(shader, &nameId, "#%s%u of the %s stage", nameOf(output), i,
                                   stageName(shaderOf(output))));
        TZC_TRY(NUR_Shader_AddFieldSymbol(shader, nameId, typeAt(shader, elementId),
                                          typeAt(shader, structId), NUR_STORAGE_NONE, &fieldId));
        TZC_TRY(NUR_Type_AddField(shader, typeAt(shader, structId), fieldId));
    }
    array->typeId = structId;
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::alignBuiltins(NUR_Shader* producer, NUR_Shader* consumer, uint32_t slotCount) {
    // What is drawn without a layer goes to the first.
    if (!findOutput(producer, NUR_NAME_GL_LAYER)) readAsZero(consumer, NUR_NAME_GL_LAYER);
    if (producer->level != NUR_LEVEL_HIGH || consumer->level != NUR_LEVEL_HIGH) return TZC_OK;
    const bool isFull = countReadRegs(consumer) > slotCount;
    for (const uint32_t id : idsOf(consumer->attributes)) {
        NUR_Symbol* input = symbolAt(consumer, id);
        const uint32_t nameId = outputNameOf(consumer, input->nameId);
        if (nameId == NUR_NONE || !(input->flags & NUR_SYMFLAG_STATICALLY_USED)) continue;
        NUR_Symbol* output = findOutput(producer, nameId);
        if (!output) {
            if (!mayMiss(producer, nameId)) TZC_TRY(addUnwritten(producer, nameId, input));
        } else if (regCountOf(output) < regCountOf(input)) {
            TZC_TRY(copyType(input, producer, &output->typeId));
        } else if (regCountOf(output) > regCountOf(input)) {
            TZC_TRY(copyType(output, consumer, &input->typeId));
        }
        if (isFull && isDistance(input->nameId) && (output = findOutput(producer, nameId)) &&
            !isCaptured(output)) {
            TZC_TRY(makeStruct(output, output));
            TZC_TRY(makeStruct(input, output));
        }
    }
    return TZC_OK;
}
