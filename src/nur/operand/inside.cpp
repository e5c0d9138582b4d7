// What lies inside an operand: other operands, and the symbols that they name.
#include <algorithm>

#include "nur/code/questions.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

using namespace tzc;

// Compares pointers, not contents, and goes down depth first through texture load slots and
// argument lists. Arrays and field accesses are not opened, so an operand that lies in one is not
// found. A null operand holds nothing, which lets empty slots pass through the recursion.
uint32_t NUR_Operand_Contains(const NUR_Operand* operand, const NUR_Operand* inner) {
    if (!operand) return 0;
    if (operand == inner) return 1;
    const auto contains = [inner](const NUR_Operand* part) {
        return NUR_Operand_Contains(part, inner) != 0;
    };
    if (operand->kind == NUR_OPND_TEXLD) return std::ranges::any_of(operand->texld, contains);
    if (operand->kind == NUR_OPND_PARAMETERS && operand->parameters) {
        return std::ranges::any_of(argsOf(operand->parameters), contains);
    }
    return 0;
}

uint32_t NUR_Inst_ContainsOperand(const NUR_Operand* operand, const NUR_Inst* inst) {
    // A TEXLD is always a source, and has other bits in place of isDest.
    if (operand->kind != NUR_OPND_TEXLD && operand->isDest) return inst->dest == operand;
    // Sources are searched on the inside too, so an operand in an argument list counts; a
    // destination is matched by its pointer alone.
    return std::ranges::any_of(sourcesOf(inst), [operand](const NUR_Operand* source) {
        return NUR_Operand_Contains(source, operand) != 0;
    });
}

// Every path returns TZC_OK, which is why the results of the recursion are dropped.
TZC_ERR NUR_Operand_ReplaceSymbol(NUR_Function* function, void* ignored, NUR_Operand* operand,
                                  NUR_Symbol* oldSymbol, NUR_Symbol* newSymbol) {
    if (!operand) return TZC_OK;
    if (operand->kind == NUR_OPND_PARAMETERS) {
        if (!operand->parameters) return TZC_OK;
        for (NUR_Operand* arg : argsOf(operand->parameters)) {
            (void)NUR_Operand_ReplaceSymbol(function, ignored, arg, oldSymbol, newSymbol);
        }
        return TZC_OK;
    }
    if (operand->kind == NUR_OPND_TEXLD) {
        for (NUR_Operand* slot : operand->texld) {
            (void)NUR_Operand_ReplaceSymbol(function, ignored, slot, oldSymbol, newSymbol);
        }
        return TZC_OK;
    }
    if (operand->kind == NUR_OPND_SYMBOL && operand->symbol == oldSymbol) {
        operand->symbol = newSymbol;
    }
    const bool isSymbolLike =
        operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_SAMPLER_INDEXING;
    // Not an alternative to the replacement above: an operand can name the old symbol both as
    // itself and as its index. The index is kept as an id, so it is looked up in the function
    // before the pointers are compared.
    if (isSymbolLike && isIndexedByRegister(operand) &&
        NUR_Function_GetSymFromId(function, indexSymbolId(operand)) == oldSymbol) {
        NUR_Operand_SetRelIndexing(operand, newSymbol->id);
    }
    return TZC_OK;
}
