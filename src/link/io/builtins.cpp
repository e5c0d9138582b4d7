// A stage may read built-ins that the one before does not write, and more or fewer clip distances.
// Both sides get to declare the same here, while the variables have no registers yet.
#include "link/io/interface.h"
#include "lower/high/distances.h"
#include "nur/generate/unwritten_inputs.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/create.h"
#include "tzc/nur/shader.h"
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

// A vertex stage may leave these two out. What reads them is then led to where its memory begins
// (offsets.cpp), and gets whatever lies there.
bool mayMiss(const NUR_Shader* producer, uint32_t nameId) {
    return producer->kind == NUR_SHADER_VERTEX &&
           (nameId == NUR_NAME_GL_POSITION || nameId == NUR_NAME_GL_POINT_SIZE);
}

bool isCaptured(const NUR_Symbol* output) {
    const std::span<const uint32_t> ids = feedbackIdsOf(shaderOf(output));
    return std::ranges::count(ids, output->id) != 0;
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

// Transform feedback takes no more than the shader declares, so what is only read becomes outputs
// of its own.
TZC_ERR addUnwrittenElements(NUR_Symbol* output, NUR_Symbol* input) {
    NUR_Shader *producer = shaderOf(output), *consumer = shaderOf(input);
    const uint32_t written = regCountOf(output);
    TZC_TRY(separateDistances(output, stageName(producer)));
    TZC_TRY(separateDistances(input, stageName(producer)));
    for (const uint32_t id : fieldsOf(typeAt(consumer, input->typeId)).subspan(written)) {
        const NUR_Symbol* element = symbolAt(consumer, id);
        uint32_t nameId;
        TZC_TRY(NUR_Shader_AddString(producer, nameOf(element), &nameId));
        TZC_TRY(addUnwritten(producer, nameId, element));
    }
    return TZC_OK;
}

// The variable, or the members of a block.
template <class Visit>
TZC_ERR forEachPart(NUR_Symbol* variable, const Visit& visit) {
    const NUR_Shader* shader = shaderOf(variable);
    const NUR_Type* type = typeInsideArrays(shader, variable->typeId);
    if (type->kind != NUR_TYPEKIND_STRUCT) return visit(variable);
    for (const uint32_t id : fieldsOf(type)) TZC_TRY(visit(symbolAt(shader, id)));
    return TZC_OK;
}

NUR_Symbol* findDeclared(const NUR_Shader* producer, uint32_t nameId) {
    NUR_Symbol* found = nullptr;
    (void)forEachIo(producer, NUR_STORAGE_OUT, [&](NUR_Symbol* variable) {
        return forEachPart(variable, [&](NUR_Symbol* output) {
            if (isNamed(output, nameId)) found = output;
            return TZC_OK;
        });
    });
    return found;
}

// At most, since what is captured may be read too, and a control stage may read back all that it
// writes.
uint32_t countPassedRegs(const NUR_Shader* producer, const NUR_Shader* consumer) {
    uint32_t count = handsOnLayer(producer, consumer);
    const bool isControl = producer->kind == NUR_SHADER_TC;
    (void)forEachIo(
        isControl ? producer : consumer, isControl ? NUR_STORAGE_OUT : NUR_STORAGE_IN,
        [&](NUR_Symbol* io) {
            if (io->flags & NUR_SYMFLAG_STATICALLY_USED && !isNamed(io, NUR_NAME_GL_LAYER))
                count += regCountOf(io);
            return TZC_OK;
        });
    for (const uint32_t id : feedbackIdsOf(producer)) count += regCountOf(symbolAt(producer, id));
    return count;
}

TZC_ERR alignInput(NUR_Shader* producer, NUR_Symbol* input) {
    NUR_Shader* consumer = shaderOf(input);
    const uint32_t nameId = outputNameOf(consumer, input->nameId);
    if (nameId == NUR_NONE) return TZC_OK;
    if (!isDistance(nameId) && regCountOf(input) > 1) return TZC_OK;  // refused in its own stage
    NUR_Symbol* output = findDeclared(producer, nameId);
    if (!output) {
        if (!mayMiss(producer, nameId)) TZC_TRY(addUnwritten(producer, nameId, input));
    } else if (regCountOf(output) < regCountOf(input)) {
        TZC_TRY(isCaptured(output) ? addUnwrittenElements(output, input)
                                   : copyType(input, producer, &output->typeId));
    } else if (regCountOf(output) > regCountOf(input)) {
        TZC_TRY(copyType(output, consumer, &input->typeId));
    }
    return TZC_OK;
}

TZC_ERR separateUsed(const NUR_Shader* shader, uint32_t storageClass, const NUR_Shader* producer) {
    return forEachIo(shader, storageClass, [&](NUR_Symbol* variable) {
        if (!(variable->flags & NUR_SYMFLAG_STATICALLY_USED)) return TZC_OK;
        return forEachPart(variable, [&](NUR_Symbol* io) {
            return isDistance(io->nameId) ? separateDistances(io, stageName(producer)) : TZC_OK;
        });
    });
}

}  // namespace

TZC_ERR tzc::alignBuiltins(NUR_Shader* producer, NUR_Shader* consumer, uint32_t slotCount) {
    // What is drawn without a layer goes to the first.
    if (!findOutput(producer, NUR_NAME_GL_LAYER)) readAsNumber(consumer, NUR_NAME_GL_LAYER, 0);
    if (producer->level != NUR_LEVEL_HIGH || consumer->level != NUR_LEVEL_HIGH) return TZC_OK;
    TZC_TRY(forEachIo(consumer, NUR_STORAGE_IN, [&](NUR_Symbol* variable) {
        if (!(variable->flags & NUR_SYMFLAG_STATICALLY_USED)) return TZC_OK;
        TZC_TRY(giveOwnBlockType(variable));
        return forEachPart(variable,
                           [&](NUR_Symbol* input) { return alignInput(producer, input); });
    }));
    // Where all this needs too many slots, the distances are packed: as an array they take a slot
    // for each element, and apart from each other one for four.
    if (countPassedRegs(producer, consumer) <= slotCount) return TZC_OK;
    TZC_TRY(separateUsed(consumer, NUR_STORAGE_IN, producer));
    return separateUsed(producer, NUR_STORAGE_OUT, producer);
}
