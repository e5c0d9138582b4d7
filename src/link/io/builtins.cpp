// A stage may read built-ins that the one before does not write, and more or fewer clip distances.
// Both sides get to declare the same here, while the variables have no registers yet.
#include "link/io/interface.h"
#include "nur/generate/unwritten_inputs.h"
#include "nur/symbol/builtin_names.h"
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

}  // namespace

TZC_ERR tzc::alignBuiltins(NUR_Shader* producer, NUR_Shader* consumer) {
    // What is drawn without a layer goes to the first.
    if (!findOutput(producer, NUR_NAME_GL_LAYER)) readAsZero(consumer, NUR_NAME_GL_LAYER);
    if (producer->level != NUR_LEVEL_HIGH || consumer->level != NUR_LEVEL_HIGH) return TZC_OK;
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
    }
    return TZC_OK;
}
