// Evaluates an access chain in the way that its options ask for. chain.h explains the three ways.
#include <algorithm>

#include "nur/generate/chain.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/nur/generate.h"

using namespace tzc;

namespace {

// Turns a chain of indices into the place that it names, and writes any arithmetic this takes at
// the end of the function. The entry point steps through one pointer, gathers the inputs into an
// AccessChain, has findPlace fill a ChainPlace and then describes that in the result. Loading
// attributes is tested first and so takes precedence over counting in bytes; registers are the
// remaining case.
TZC_ERR findPlace(AccessChain& chain, ChainPlace* outPlace) {
    if (chain.isForAttributeLoad) return placeForAttributeLoad(chain, outPlace);
    if (chain.options.inBytes) return offsetInBytes(chain, &outPlace->offset);
    return placeInRegisters(chain, outPlace);
}

NUR_AccessChainResult describe(const AccessChain& chain, const ChainPlace& place) {
    const ChainWalk& walk = chain.walk;
    NUR_AccessChainResult result = {
        .isValid = true,
        .vertexKind = walk.vertex().kind,
        .vertex = walk.vertex().value,
        .offsetKind = place.offset.kind,
        .offset = place.offset.value,
        .componentKind = place.component.kind,
        .component = place.component.value,
        .loadsAttributes = chain.isForAttributeLoad,
        .vectorArray = place.vectorArray,
        .layoutFlags = walk.layoutFlags(),
    };
    const bool countsBytes = chain.isForAttributeLoad || chain.options.inBytes;
    // When registers are counted, the strides and the row-major mark keep their initial values.
    if (countsBytes) {
        result.arrayStride = walk.arrayStride();
        result.matrixStride = walk.matrixStride();
        result.isRowMajorComponent = walk.isRowMajorColumn();
    }
    return result;
}

}  // namespace

TZC_ERR NUR_Operand_EvaluateOffsetByAccessChain(
    NUR_Shader* shader, NUR_Function* function, uint32_t chainId, NUR_Symbol* baseSymbol,
    uint32_t baseTypeId, const NUR_AccessChainOptions* options, const uint32_t* indexValues,
    const uint32_t* indexKinds, uint32_t count, NUR_AccessChainResult* result) {
    const NUR_Type* type = typeAt(shader, baseTypeId);
    if (type && type->kind == NUR_TYPEKIND_POINTER) type = typeAt(shader, type->baseTypeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    if (!options || (count && (!indexValues || !indexKinds)))
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "there are no options, or no list of %u indices or of their kinds",
                          count);

    const std::span values(indexValues, count), kinds(indexKinds, count);
    // The way that loads attributes is taken only if at least one index is a symbol; with constant
    // indices alone the chain goes one of the other two ways.
    const bool hasSymbol = std::ranges::find(kinds, NUR_GENKIND_SYMBOL) != kinds.end();
    AccessChain chain = {
        .shader = shader,
        .function = function,
        .id = chainId,
        .base = baseSymbol,
        .options = *options,
        .isForAttributeLoad = options->loadAttributes && hasSymbol,
        .walk = ChainWalk(shader, function, baseSymbol, type, *options, values, kinds),
        .code = Emitter::atEnd(function),
    };
    ChainPlace place;
    // The error goes through the emitter, so that finish() reports it or an earlier failure of the
    // emitter's own. On failure `result` is left as it was.
    chain.code.check(findPlace(chain, &place));
    TZC_TRY(chain.code.finish());
    if (result) *result = describe(chain, place);
    return TZC_OK;
}
