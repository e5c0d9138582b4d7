// Interface blocks are checked as a whole: each that a stage reads must have its like in the stage
// before. Their members are linked one by one, as all other inputs (match.cpp).
#include <algorithm>
#include <cstring>

#include "link/io/interface.h"
#include "link/io/pair_checks.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

static bool hasBuiltInMember(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeInsideArrays(shader, typeId);
    if (!type || type->kind != NUR_TYPEKIND_STRUCT) return false;
    return std::ranges::any_of(fieldsOf(type), [shader](uint32_t id) {
        const NUR_Symbol* member = symbolAt(shader, id);
        return isBuiltIn(member) || hasBuiltInMember(shader, member->typeId);
    });
}

// Two blocks are alike if each member is, so that one is named.
static TZC_ERR refuseTypes(const NUR_Symbol* output, const NUR_Symbol* input) {
    const NUR_Shader *producer = shaderOf(output), *consumer = shaderOf(input);
    const NUR_Type *given = typeInsideArrays(producer, output->typeId),
                   *taken = typeInsideArrays(consumer, input->typeId);
    const bool areStructs =
        given && taken && given->kind == NUR_TYPEKIND_STRUCT && taken->kind == NUR_TYPEKIND_STRUCT;
    const size_t count = areStructs ? std::min(fieldsOf(given).size(), fieldsOf(taken).size()) : 0;
    for (size_t i = 0; i < count; ++i) {
        const NUR_Symbol* one = symbolAt(producer, fieldsOf(given)[i]);
        const NUR_Symbol* other = symbolAt(consumer, fieldsOf(taken)[i]);
        if (std::strcmp(nameOf(one), nameOf(other)))
            return TZC_REFUSE(TZC_ERR_INTERFACE_MISMATCH,
                              "'%s' of the %s stage has the member '%s' where '%s' of the %s stage "
                              "has '%s'",
                              nameOf(output), stageName(producer), nameOf(one), nameOf(input),
                              stageName(consumer), nameOf(other));
    }
    return refusePair(TZC_ERR_INTERFACE_MISMATCH, "type", output, input);
}

// Takes the partner of `input` out of `outputs`: its namesake, which must be at the same location,
// or the block that shares its location. With MATCH_BY_LOCATION the names do not count, unless the
// input has no location.
static TZC_ERR matchBlock(const NUR_Symbol* input, IoList& outputs, const NUR_Shader* producer) {
    for (uint32_t i = 0; i < outputs.size(); ++i) {
        const NUR_Symbol* output = outputs[i];
        const bool isSamePlace = output->location == input->location;
        if (input->flags & NUR_SYMFLAG_MATCH_BY_LOCATION && hasLocation(input)) {
            if (!isSamePlace) continue;
        } else if (NUR_Symbol_IoNamesMatch(shaderOf(input), input, shaderOf(output), output)) {
            if (!isSamePlace)
                return refusePair(TZC_ERR_INTERFACE_MISMATCH, "location", output, input);
        } else if (!isSamePlace || !hasLocation(output)) {
            continue;
        }
        if (!areInterpolatedAlike(output, input)) return refuseQualifiers(output, input);
        if (!haveSameType(output, input)) return refuseTypes(output, input);
        outputs.erase(i);
        return TZC_OK;
    }
    return refuseUnwritten(input, producer);
}

static TZC_ERR tzcLNK_CollectIoBlocks(const NUR_Shader* shader, IoSide side, IoList* blocks) {
    for (uint32_t id : idsOf(shader->ioBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        // A block that does not say which side it is on counts on both.
        const uint32_t storage = block->ioBlock && block->ioBlock->direction
                                     ? block->ioBlock->direction
                                     : block->storageClass;
        const bool isOnOtherSide =
            side == IoSide::kInputs ? storage == NUR_STORAGE_OUT || storage == NUR_STORAGE_PATCH_OUT
                                    : storage == NUR_STORAGE_IN || storage == NUR_STORAGE_PATCH_IN;
        if (!isOnOtherSide) TZC_TRY(blocks->push(block));
    }
    return TZC_OK;
}

TZC_ERR tzc::checkIoBlocks(const TZC_LINK_CONTEXT& context, Stages stages) {
    for (size_t i = 1; i < stages.size(); ++i) {
        IoList outputs(context.mm), inputs(context.mm);
        TZC_TRY(tzcLNK_CollectIoBlocks(stages[i - 1], IoSide::kOutputs, &outputs));
        TZC_TRY(tzcLNK_CollectIoBlocks(stages[i], IoSide::kInputs, &inputs));
        for (const NUR_Symbol* input : inputs) {
            if (isBuiltIn(input) || hasBuiltInMember(stages[i], input->typeId)) continue;
            TZC_TRY(matchBlock(input, outputs, stages[i - 1]));
        }
    }
    return TZC_OK;
}
