// The deep copy of functions with their labels, operands and instructions.
//
// A function's tables are copied as they lie in memory. So when one of the functions here gets an
// entry, its pointers still lead to the source's records: copyOf() finds what has the same id in
// the new shader, and the others copy what has no id.
#include "nur/copy/copy.h"

#include <algorithm>

#include "nur/code/labels.h"
#include "nur/shader/tables.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// ---- what has the same id as a record of the source

NUR_Function* copyOf(const NUR_CopyContext* context, const NUR_Function* function) {
    // A function is found through its symbol: symbols keep their ids in the copy, so the same
    // symbolId leads to the counterpart. The kind is tested before the function is taken, and a
    // null source or an id without a symbol gives null.
    const NUR_Symbol* symbol =
        function ? symbolAt(context->newShader, function->symbolId) : nullptr;
    return symbol && symbol->kind == NUR_SYM_FUNCTION ? symbol->function : nullptr;
}

// A function may use the symbols of another one.
NUR_Symbol* copyOf(const NUR_CopyContext* context, const NUR_Symbol* symbol) {
    if (!symbol) return nullptr;
    // A symbol without the local flag is in the shader's own table, where its id is enough to find
    // it.
    if (!(symbol->flags & NUR_SYMFLAG_LOCAL)) return symbolAt(context->newShader, symbol->id);
    // A local id counts only within its owner's table, so symbol 5 of one function is not symbol 5
    // of another. The owner is translated first, then the id is looked up in the owner's new
    // table.
    const NUR_Function* owner = copyOf(context, symbol->ownerFunction);
    return owner ? NUR_Function_GetSymFromId(owner, symbol->id) : nullptr;
}

// Needs context->newFunction and the blocks of its operandTable. NUR_Copy_BlockTable puts all
// blocks in place before the first fixup, so an operand may refer to one with a higher id: its
// address is final even while its own pointers are not.
NUR_Operand* copyOf(const NUR_CopyContext* context, const NUR_Operand* operand) {
    if (!operand) return nullptr;
    return static_cast<NUR_Operand*>(findEntry(context->newFunction->operandTable, operand->id));
}

// Needs the label table of the new function, which is why NUR_Copy_Function copies labels before
// operands.
NUR_Label* copyOf(const NUR_CopyContext* context, const NUR_Label* label) {
    if (!label) return nullptr;
    return labelAt(context->newFunction, label->id);
}

// ---- what hangs on an operand

TZC_ERR copyParameters(NUR_CopyContext* context, NUR_Parameters*& list) {
    if (!list) return TZC_OK;
    // The list is its count and the pointers behind it, for one of which at least there is room.
    auto* words = reinterpret_cast<uint64_t*>(list);
    // Counted in 64-bit words, the first of which holds the count: 3 arguments make 4 words, and
    // an empty list still makes 2.
    TZC_ERR err = copyElements(context->mm, words, 1 + uint64_t{std::max(list->count, 1u)});
    // Stored before the error is looked at. copyElements clears its pointer first, so after a
    // failure the operand holds null and not the source's list.
    list = reinterpret_cast<NUR_Parameters*>(words);
    if (err) return err;
    for (NUR_Operand*& arg : argsOf(list)) arg = copyOf(context, arg);
    return TZC_OK;
}

TZC_ERR copyPhi(NUR_CopyContext* context, NUR_PhiOperandArray*& slot) {
    if (!slot) return TZC_OK;
    // `slot` is both input and output: the next call overwrites it with the new array, so the
    // source's array has to be remembered here.
    NUR_PhiOperandArray* source = slot;
    TZC_TRY(NUR_Function_NewPhiOperandArray(context->newFunction, source->count, &slot));
    for (uint32_t i = 0; i < source->count; ++i) {
        const auto& [value, label, flags] = source->operands[i];
        // The value and the label belong to the source's function and are translated; the flags
        // hold no pointer and are taken as they are.
        slot->operands[i] = {copyOf(context, value), copyOf(context, label), flags};
    }
    return TZC_OK;
}

TZC_ERR copyIndexList(NUR_CopyContext* context, NUR_OperandLink*& first) {
    // `cell` is the place that holds the pointer to the current link, so the copy can replace the
    // link there. For A -> B, `first` becomes A', whose next is still B; the next round turns that
    // next into B'. An empty list ends at once.
    for (NUR_OperandLink** cell = &first; *cell; cell = &(*cell)->next) {
        TZC_TRY(copyElements(context->mm, *cell, 1));
        (*cell)->operand = copyOf(context, (*cell)->operand);
    }
    return TZC_OK;
}

// ---- functions

TZC_ERR copyKernelInfo(NUR_CopyContext* context, NUR_KernelInfo*& kernel) {
    // The record comes first, because the lists inside it are replaced in place. Doing that before
    // the record is our own would write into the source.
    TZC_TRY(copyElements(context->mm, kernel, 1));
    // A function without kernel information has null here, which is no error.
    if (!kernel) return TZC_OK;
    TZC_TRY(ownIdList(context->mm, kernel->uniformArgs));
    TZC_TRY(ownValueList(context->mm, kernel->imageSamplers));
    return ownValueList(context->mm, kernel->properties);
}

// Those of functions that were removed as well: code that was taken from them may use them still.
TZC_ERR copyLocalSymbols(NUR_CopyContext* context) {
    // The cast is for the view alone; the loop does not change the source's symbols.
    auto* symbols = const_cast<TZC_BLOCK_TABLE*>(&context->sourceShader->symbalTable);
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(symbols)) {
        const NUR_Function* source = symbol.kind == NUR_SYM_FUNCTION ? symbol.function : nullptr;
        // A table without blocks was never set up. NUR_Copy_BlockTable reads block 0 in any case,
        // so such a table must not reach it.
        if (!source || !source->localSymbolTable.blocks) continue;
        // The same fixup as for the shader's symbols: it postpones the owner and gives the symbol
        // records of its own.
        const auto fixup = [](NUR_CopyContext* copy, void* entry) {
            return NUR_Copy_FixupSymbol(copy, static_cast<NUR_Symbol*>(entry));
        };
        // The new function exists already, since copyPayload made it without tables when its
        // symbol was copied. Its local table is set up here.
        TZC_TRY(NUR_Copy_BlockTable(context, &copyOf(context, source)->localSymbolTable,
                                    &source->localSymbolTable, fixup, tzcNUR_GetEntryById));
    }
    return TZC_OK;
}

}  // namespace

// Both links still lead to instructions of the source. NUR_Copy_Instruction sets the definition
// again when it meets the label's instruction, and NUR_Copy_Function has the referrers built at
// its end.
TZC_ERR tzcNUR_CopyClearLabelLinks(NUR_CopyContext*, NUR_Label* label) {
    label->definition = nullptr;
    label->referrers = nullptr;
    return TZC_OK;
}

// Called for the entries of a copied operand table. The kind tells which pointers are in use;
// operands among them are looked up by id, while argument lists, phi arrays and index links have
// no id and are duplicated.
TZC_ERR NUR_Copy_FixupOperand(NUR_CopyContext* context, NUR_Operand* operand) {
    switch (operand->kind) {
        case NUR_OPND_PARAMETERS:
            return copyParameters(context, operand->parameters);
        case NUR_OPND_TEXLD:
            for (NUR_Operand*& slot : operand->texld) slot = copyOf(context, slot);
            return TZC_OK;
        case NUR_OPND_ARRAY:
            // The base is an operand with an id, but the index links are separate records, so they
            // need memory of their own.
            operand->base = copyOf(context, operand->base);
            return copyIndexList(context, operand->indexList);
        case NUR_OPND_FIELD:
            operand->base = copyOf(context, operand->base);
            return TZC_OK;
        case NUR_OPND_LABEL:
            operand->label = copyOf(context, operand->label);
            return TZC_OK;
        case NUR_OPND_FUNCTION:
            operand->function = copyOf(context, operand->function);
            return TZC_OK;
        case NUR_OPND_PHI:
            return copyPhi(context, operand->phi);
        default:
            // Kinds that name no symbol stay as they were copied.
            if (namesSymbol(operand->kind)) operand->symbol = copyOf(context, operand->symbol);
            return TZC_OK;
    }
}

TZC_ERR NUR_Copy_Instruction(NUR_CopyContext* context, NUR_Inst* newInst,
                             const NUR_Inst* sourceInst) {
    // The new instruction is already in its function's list. The assignment of the whole record
    // would replace its links by the source's and tear it out, so they are kept aside and put
    // back.
    const TZC_BI_LIST_NODE links = newInst->links;
    *newInst = *sourceInst;
    newInst->links = links;
    // The source's basic blocks are not copied, so the copy must not count as a member of one.
    newInst->inBlock = 0;
    newInst->function = context->newFunction;
    newInst->dest = copyOf(context, sourceInst->dest);
    for (NUR_Operand*& source : sourcesOf(newInst)) source = copyOf(context, source);
    // The unused slots came along with the record and could still hold operands of the source.
    // With a srcCount of 2, the slots from src[2] to the end are cleared.
    std::fill(newInst->src + newInst->srcCount, std::end(newInst->src), nullptr);
    // The pointer would lead to the source's machine code, so the copy starts with none.
    newInst->machineCode = nullptr;
    newInst->machineCodeCount = 0;
    const bool isLabel = newInst->opcode == NUR_OP_LABEL && newInst->dest &&
                         newInst->dest->kind == NUR_OPND_LABEL && newInst->dest->label;
    // `dest` has been translated above, so this is the label of the new function. Going through
    // sourceInst->dest would change the source instead.
    if (isLabel) newInst->dest->label->definition = newInst;
    return TZC_OK;
}

TZC_ERR NUR_Copy_Function(NUR_CopyContext* context, NUR_Function* newFunction,
                          const NUR_Function* source) {
    // copyOf() for operands and labels searches the function named here, so it must be set before
    // any table is copied.
    context->newFunction = newFunction;
    context->sourceFunction = source;
    newFunction->nextLabelNumber = source->nextLabelNumber;
    newFunction->flags = source->flags;
    newFunction->reserved = source->reserved;
    newFunction->firstTemp = source->firstTemp;
    newFunction->tempCount = source->tempCount;
    newFunction->debugEntry = source->debugEntry;

    const auto fixupLabel = [](NUR_CopyContext* copy, void* entry) {
        return tzcNUR_CopyClearLabelLinks(copy, static_cast<NUR_Label*>(entry));
    };
    const auto fixupOperand = [](NUR_CopyContext* copy, void* entry) {
        return NUR_Copy_FixupOperand(copy, static_cast<NUR_Operand*>(entry));
    };
    TZC_ERR err = NUR_Copy_BlockTable(context, &newFunction->labelTable, &source->labelTable,
                                      fixupLabel, tzcNUR_GetEntryById);
    // From here on an error is kept in `err` and not returned, so that the context is reset at the
    // end on every path. Each later step that can fail is skipped once it is set.
    if (!err) {
        err = NUR_Copy_BlockTable(context, &newFunction->operandTable, &source->operandTable,
                                  fixupOperand, tzcNUR_GetEntryById);
    }
    // Each list first takes the source's elements over, then ownIdList puts copies in their place.
    for (auto list :
         {&NUR_Function::localVariables, &NUR_Function::parameters, &NUR_Function::extraIds}) {
        newFunction->*list = source->*list;
        if (!err) err = ownIdList(context->mm, newFunction->*list);
    }
    newFunction->kernelInfo = source->kernelInfo;
    if (!err) err = copyKernelInfo(context, newFunction->kernelInfo);

    for (const NUR_Inst* inst : instsOf(source)) {
        NUR_Inst* copy;
        // The placeholder gives the copy its place in the new function's list;
        // NUR_Copy_Instruction then overwrites everything but the links. `copy` is set only on
        // success, and is used only then.
        if (!err) err = NUR_Function_AddInstruction(newFunction, NUR_OP_NOP, 0, &copy);
        if (!err) err = NUR_Copy_Instruction(context, copy, inst);
    }
    newFunction->nextInstId = source->nextInstId;  // the copies have the source's ids
    // Runs once all instructions are in place, as a jump may come before the label it names.
    if (!err) err = NUR_Function_BuildLabelReferrers(newFunction);
    context->newFunction = nullptr;
    context->sourceFunction = nullptr;
    return err;
}

TZC_ERR NUR_Copy_FunctionList(NUR_CopyContext* context, TZC_BI_LIST* newList,
                              const TZC_BI_LIST* sourceList) {
    tzcBILST_Initialize(newList, /*circular=*/false);
    // Before any code, since that may name the symbols of another function.
    TZC_TRY(copyLocalSymbols(context));
    // Only functions in the list get their code copied. A removed one has its local symbols in the
    // new shader, but no instructions.
    for (const NUR_Function* source : dataListOf<NUR_Function>(*sourceList)) {
        NUR_Function* copy = copyOf(context, source);
        TZC_TRY(NUR_Copy_Function(context, copy, source));
        TZC_TRY(appendFunction(*newList, copy, context->mm));
        // A kernel is in two lists. Both are filled in the order of the source's function list.
        if (copy->flags & NUR_FUNCFLAG_KERNEL)
            TZC_TRY(appendFunction(context->newShader->kernelFunctions, copy, context->mm));
    }
    return TZC_OK;
}
