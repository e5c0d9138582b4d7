// Finds the output behind an input, and other symbols of an interface.
#include "link/io/interface.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

// Null outside a block, and for Vulkan, whose members do not keep their block's symbol.
static const NUR_Symbol* ioBlockOf(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    if (!(io->flags & NUR_SYMFLAG_IOBLOCK_MEMBER) || shader->clientKind == NUR_CLIENT_VK)
        return nullptr;
    const NUR_Symbol* block = symbolAt(shader, io->ioBlockId);
    return block && block->kind == NUR_SYM_IOBLOCK ? block : nullptr;
}

// Several blocks may have a member of one name.
static bool areNamesakes(const NUR_Symbol* input, const NUR_Symbol* output) {
    const auto match = [](const NUR_Symbol* a, const NUR_Symbol* b) {
        return NUR_Symbol_IoNamesMatch(shaderOf(a), a, shaderOf(b), b);
    };
    if (!match(input, output)) return false;
    const NUR_Symbol *inputBlock = ioBlockOf(input), *outputBlock = ioBlockOf(output);
    return !inputBlock || !outputBlock || isBuiltIn(input) || match(inputBlock, outputBlock);
}

// Built-ins are found by their names alone: front ends may number all outputs.
static bool shareLocation(const NUR_Symbol* input, const NUR_Symbol* output) {
    return hasLocation(output) && output->location == input->location && !isBuiltIn(output) &&
           !isBuiltIn(input);
}

// The partner has the input's location or its name. With MATCH_BY_LOCATION the name does not count,
// unless the input has no location.
NUR_Symbol* OutputSearch::match(const NUR_Symbol* input) {
    const bool doNamesCount =
        !(input->flags & NUR_SYMFLAG_MATCH_BY_LOCATION) || !hasLocation(input);
    for (NUR_Symbol* output : interface_.outputs) {
        if (output->flags & NUR_SYMFLAG_VECTORIZED_OUT) continue;
        const bool isPartner =
            shareLocation(input, output) || (doNamesCount && areNamesakes(input, output));
        if (isPartner && firstComponentOf(output) == firstComponentOf(input) &&
            !isMatched(output)) {
            matched_.pushReserved(output);
            return output;
        }
    }
    return nullptr;
}

NUR_Symbol* tzc::findNamed(IoSymbols symbols, uint32_t nameId) {
    for (NUR_Symbol* symbol : symbols) {
        if (isNamed(symbol, nameId)) return symbol;
    }
    return nullptr;
}

NUR_Symbol* tzc::findOutput(const NUR_Shader* shader, uint32_t nameId) {
    for (const uint32_t id : idsOf(shader->outputs)) {
        if (isNamed(symbolAt(shader, id), nameId)) return symbolAt(shader, id);
    }
    return nullptr;
}

bool tzc::handsOnLayer(const NUR_Shader* producer, const NUR_Shader* consumer) {
    return consumer->kind == NUR_SHADER_FRAGMENT && findOutput(producer, NUR_NAME_GL_LAYER);
}

bool tzc::haveSameType(const NUR_Symbol* a, const NUR_Symbol* b) {
    const NUR_Shader *shaderA = shaderOf(a), *shaderB = shaderOf(b);
    return NUR_Type_Identical(shaderA, typeAt(shaderA, a->typeId), shaderB,
                              typeAt(shaderB, b->typeId));
}

std::span<const uint32_t> tzc::feedbackIdsOf(const NUR_Shader* shader) {
    const NUR_IdList* varyings = shader->transformFeedback.varyings;
    return varyings ? idsOf(*varyings) : std::span<uint32_t>();
}

NUR_Symbol* tzc::feedbackVariable(const NUR_Shader* shader, uint32_t id) {
    NUR_Symbol* varying = symbolAt(shader, id);
    if (varying && varying->flags & NUR_SYMFLAG_VECTORIZED_OUT)
        varying = NUR_Shader_FindVirRegSymbol(shaderOf(varying), varying->firstVirReg);
    return varying ? NUR_Symbol_GetVirRegOwnerInfo(shader, varying).variable : nullptr;
}
