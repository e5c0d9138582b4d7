// A stage may read built-ins that the one before does not write, and more or fewer clip distances.
// Both sides get to declare the same here, while the variables have no registers yet.
//
// The distances of a stage are passed as an array, which takes a slot for each element, or apart
// from each other (separateDistances), four to a slot. They are taken apart only where the shorter
// of two arrays may not grow, or where there are too few slots.
#include "driver/output_checks.h"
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

// An input or output, or a member of one that is a block.
struct Part {
    NUR_Symbol* symbol;
    const NUR_Symbol* variable;
};

// Whether an array may get more elements. Transform feedback takes no more than the shader
// declares, and code names the members behind it in a block by their registers.
bool mayGrow(const Part& array) {
    const NUR_Shader* shader = shaderOf(array.variable);
    const NUR_Type* type = typeInsideArrays(shader, array.variable->typeId);
    const bool hasFollowers =
        type->kind == NUR_TYPEKIND_STRUCT && fieldsOf(type).back() != array.symbol->id;
    return !hasFollowers && !isCaptured(shader, array.variable->id);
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
    NUR_Symbol* output = NUR_Shader_AddOutput(producer, typeId, /*perPatch=*/false, nameId);
    if (!output) return TZC_ERR_OUT_OF_MEMORY;
    output->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    output->precision = input->precision;
    if (producer->kind == NUR_SHADER_TC) output->flags |= NUR_SYMFLAG_ARRAYED_PER_VERTEX;
    return TZC_OK;
}

// Passes each element by itself. Those that are only read become outputs of their own.
TZC_ERR alignElements(NUR_Symbol* output, NUR_Symbol* input) {
    NUR_Shader *producer = shaderOf(output), *consumer = shaderOf(input);
    const uint32_t both = std::min(regCountOf(output), regCountOf(input));
    TZC_TRY(separateDistances(output, stageName(producer)));
    TZC_TRY(separateDistances(input, stageName(producer)));
    const std::span<const uint32_t> elements = fieldsOf(typeAt(consumer, input->typeId));
    for (const uint32_t id : elements.subspan(both)) {
        const NUR_Symbol* element = symbolAt(consumer, id);
        uint32_t nameId;
        TZC_TRY(NUR_Shader_AddString(producer, nameOf(element), &nameId));
        TZC_TRY(addUnwritten(producer, nameId, element));
    }
    return TZC_OK;
}

template <class Visit>
TZC_ERR forEachPart(NUR_Symbol* variable, const Visit& visit) {
    const NUR_Shader* shader = shaderOf(variable);
    const NUR_Type* type = typeInsideArrays(shader, variable->typeId);
    if (type->kind != NUR_TYPEKIND_STRUCT) return visit(Part{variable, variable});
    for (const uint32_t id : fieldsOf(type)) TZC_TRY(visit(Part{symbolAt(shader, id), variable}));
    return TZC_OK;
}

// The symbol is null when there is none.
Part findDeclared(const NUR_Shader* producer, uint32_t nameId) {
    Part found = {};
    (void)forEachIo(producer, NUR_STORAGE_OUT, [&](NUR_Symbol* variable) {
        return forEachPart(variable, [&](const Part& output) {
            if (isNamed(output.symbol, nameId)) found = output;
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

TZC_ERR alignInput(NUR_Shader* producer, const Part& input) {
    NUR_Shader* consumer = shaderOf(input.symbol);
    const uint32_t nameId = outputNameOf(consumer, input.symbol->nameId);
    if (nameId == NUR_NONE) return TZC_OK;
    const uint32_t read = regCountOf(input.symbol);
    if (!isDistance(nameId) && read > 1) return TZC_OK;  // refused in its own stage
    const Part output = findDeclared(producer, nameId);
    if (!output.symbol)
        return mayMiss(producer, nameId) ? TZC_OK : addUnwritten(producer, nameId, input.symbol);
    const uint32_t written = regCountOf(output.symbol);
    if (written == read || !isDistance(nameId)) return TZC_OK;
    // The shorter array gets the length of the longer one, if it may.
    const bool outputGrows = written < read;
    if (!mayGrow(outputGrows ? output : input)) return alignElements(output.symbol, input.symbol);
    return outputGrows ? copyType(input.symbol, producer, &output.symbol->typeId)
                       : copyType(output.symbol, consumer, &input.symbol->typeId);
}

TZC_ERR separateUsed(const NUR_Shader* shader, uint32_t storageClass, const NUR_Shader* producer) {
    return forEachIo(shader, storageClass, [&](NUR_Symbol* variable) {
        if (!(variable->flags & NUR_SYMFLAG_STATICALLY_USED)) return TZC_OK;
        return forEachPart(variable, [&](const Part& io) {
            return isDistance(io.symbol->nameId) ? separateDistances(io.symbol, stageName(producer))
                                                 : TZC_OK;
        });
    });
}

}  // namespace

TZC_ERR tzc::alignBuiltins(NUR_Shader* producer, NUR_Shader* consumer, uint32_t slotCount) {
    // What is drawn without a layer goes to the first.
    if (consumer->kind == NUR_SHADER_FRAGMENT && !findOutput(producer, NUR_NAME_GL_LAYER))
        readAsNumber(consumer, NUR_NAME_GL_LAYER, 0);
    if (producer->level != NUR_LEVEL_HIGH || consumer->level != NUR_LEVEL_HIGH) return TZC_OK;
    TZC_TRY(forEachIo(consumer, NUR_STORAGE_IN, [&](NUR_Symbol* variable) {
        if (!(variable->flags & NUR_SYMFLAG_STATICALLY_USED)) return TZC_OK;
        TZC_TRY(giveOwnBlockType(variable));
        return forEachPart(variable,
                           [&](const Part& input) { return alignInput(producer, input); });
    }));
    if (countPassedRegs(producer, consumer) <= slotCount) return TZC_OK;
    TZC_TRY(separateUsed(consumer, NUR_STORAGE_IN, producer));
    return separateUsed(producer, NUR_STORAGE_OUT, producer);
}
