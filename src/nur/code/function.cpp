// Functions: their tables, their symbols, and the records that hang on their instructions.
#include "tzc/nur/function.h"

#include <utility>

#include "nur/code/open_swizzle.h"
#include "nur/refusal.h"
#include "nur/shader/debugged.h"
#include "nur/shader/tables.h"
#include "nur/symbol/hash.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Holds the storage of one function and hands out the records that its instructions point to.
// NUR_Function_Initialize fills the tables and enters the function in the shader's lists;
// NUR_Shader_RemoveFunction unhooks it again but frees nothing, since copies may still refer to
// its symbols. Operands come from a table that recycles them, while argument lists, phi arrays and
// links come from the shader's memory pool. A list therefore gives its operands back to the table
// first and its own memory to the pool last.
uint32_t hashLabel(const void* label) {
    // The top bit is masked off, so ids 5 and 0x80000005 get the same hash. matchLabels() compares
    // whole ids and still tells them apart.
    return static_cast<const NUR_Label*>(label)->symbolId & 0x7fffffff;
}
uint32_t matchLabels(const void* entry, const void* key) {
    return static_cast<const NUR_Label*>(entry)->symbolId ==
           static_cast<const NUR_Label*>(key)->symbolId;
}

// The link of a free operand. It does not lie at the start, since a released operand keeps its
// kind.
void* operandLink(void* operand) {
    return &static_cast<NUR_Operand*>(operand)->nextFree;
}

// NUR_IdList_Init takes the address of a list pointer. The lists here are embedded in the
// function, so a local pointer to the member is passed, and what the call leaves in it is not
// read.
TZC_ERR initIdList(NUR_IdList& list, TZC_MM* mm, uint32_t capacity) {
    NUR_IdList* slot = &list;
    return NUR_IdList_Init(mm, capacity, &slot);
}

TZC_ERR initTables(NUR_Function* function, TZC_MM* mm) {
    TZC_TRY(
        initBlockTable(&function->localSymbolTable, mm,
                       {.flags = TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED | TZC_BT_FUNCTION_SYMBOLS,
                        .entrySize = sizeof(NUR_Symbol),
                        .blockSize = 2048,
                        .hash = hashSymbol,
                        .match = matchSymbols,
                        .bucketCount = 128}));
    TZC_TRY(initBlockTable(&function->labelTable, mm,
                           {.flags = TZC_BT_RECYCLE | TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED,
                            .entrySize = sizeof(NUR_Label),
                            .blockSize = 1024,
                            .hash = hashLabel,
                            .match = matchLabels,
                            .bucketCount = 64}));
    // Operands are found by pointer or id, not by content, so this table has no hash. Its free
    // entries are chained through operandLink().
    TZC_TRY(initBlockTable(&function->operandTable, mm,
                           {.flags = TZC_BT_RECYCLE,
                            .entrySize = sizeof(NUR_Operand),
                            .blockSize = 4096,
                            .linkSlot = operandLink}));
    TZC_TRY(initIdList(function->localVariables, mm, 16));
    TZC_TRY(initIdList(function->parameters, mm, 6));
    return initIdList(function->extraIds, mm, 128);
}

// Searches by identity, in time linear in the list. Null says that the function was not entered,
// which lets callers clean up without knowing how far an earlier step got.
TZC_BI_LIST_DATA_NODE* nodeOf(const TZC_BI_LIST& list, const NUR_Function* function) {
    for (auto* node : listOf<TZC_BI_LIST_DATA_NODE>(list)) {
        if (node->userData == function) return node;
    }
    return nullptr;
}

}  // namespace

// Without tables the function is a bare record: it has a symbol but stands in no list of the
// shader and gets no kernel, main or entry flag. On an error outFunction stays null and the
// symbol's function pointer is untouched.
TZC_ERR NUR_Function_Initialize(NUR_Shader* shader, NUR_Symbol* functionSymbol,
                                NUR_Function** outFunction, uint32_t withTables) {
    TZC_MM* mm = &shader->pool.mm;
    if (outFunction) *outFunction = nullptr;
    auto* function = alloc<NUR_Function>(mm);
    if (!function) return TZC_ERR_OUT_OF_MEMORY;
    forgetDestroyed(function);
    function->shader = shader;
    function->symbolId = functionSymbol->id;
    // Until an entry is set this is all ones. NUR_Function_PrependInstruction cuts it to 16 bits,
    // so its lookup then asks for entry 0xFFFF.
    function->debugEntry = UINT64_MAX;
    function->debugInfo = shader->debugInfo;

    if (withTables) {
        const bool isFunction = functionSymbol->kind == NUR_SYM_FUNCTION;
        const bool isKernel = isFunction && functionSymbol->flags & NUR_FUNCSYM_KERNEL;
        TZC_ERR err = initTables(function, mm);
        // A kernel stands in two lists. The kernel list comes first, so a failure of the second
        // append must undo the first.
        if (!err && isKernel) err = appendFunction(shader->kernelFunctions, function, mm);
        if (!err) err = appendFunction(shader->functions, function, mm);
        if (err) {
            // If the tables or the first append failed, nodeOf() finds nothing here and there is
            // nothing to undo.
            if (auto* node = nodeOf(shader->kernelFunctions, function)) {
                tzcBILST_Remove(&shader->kernelFunctions, &node->links);
            }
            return err;
        }
        // Flags and the shader's main and entry pointers are set after the last step that can
        // fail, so a failed call leaves no pointer to a half-made function in them.
        if (isKernel) function->flags |= NUR_FUNCFLAG_KERNEL;
        if (isFunction && functionSymbol->flags & NUR_FUNCSYM_MAIN) {
            shader->mainFunction = function;
            function->flags |= NUR_FUNCFLAG_MAIN;
        }
        if (isFunction && functionSymbol->flags & NUR_FUNCSYM_ENTRY) {
            shader->entryFunction = function;
            function->flags |= NUR_FUNCFLAG_ENTRY;
        }
    }
    functionSymbol->function = function;
    if (outFunction) *outFunction = function;
    return TZC_OK;
}

// The NUR_ID_LOCAL bit selects the table: the function's own if it is set, else the shader's. An
// id with that bit means something only together with its function, as two functions may use the
// same local index.
NUR_Symbol* NUR_Function_GetSymFromId(const NUR_Function* function, uint32_t id) {
    if (!function) return nullptr;
    const TZC_BLOCK_TABLE& table =
        id & NUR_ID_LOCAL ? function->localSymbolTable : function->shader->symbalTable;
    return static_cast<NUR_Symbol*>(findEntry(table, id & NUR_ID_INDEX_MASK));
}

// The registers of a removed function's parameter become those of any other variable.
static void freeRegisters(const NUR_Symbol* parameter) {
    NUR_Shader* shader = shaderOf(parameter);
    // An array or a matrix keeps them all: who reads it by an index learns from it how far it
    // reaches. The parameter itself stays in the function's table.
    const bool keepsThem = NUR_Symbol_SpansMultipleRegs(parameter);
    const uint32_t count = keepsThem ? NUR_Symbol_GetVirRegCount(shader, parameter) : 1;
    for (uint32_t i = 0; i < count; ++i) {
        // The registers are consecutive: with firstVirReg 12 and a count of 4, registers 12 to 15
        // are looked up. Numbers without a symbol are passed over.
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, parameter->firstVirReg + i);
        // A legacy function may take an array register by register. They stay in the array.
        if (!reg || variableOf(reg) != parameter) continue;
        // The storage class goes for arrays and debugged variables as well. Only the tie to the
        // variable, cut below, depends on the two exceptions.
        reg->storageClass = NUR_STORAGE_NONE;
        // Inlined copies go on using the registers of a variable that a debugger knows.
        if (keepsThem || isDebugged(shader, reg->regNumber)) continue;
        reg->variableId = NUR_NONE;
        reg->functionId = NUR_NONE;
    }
}

// Main has the code of a kernel that goes, and becomes the kernel: the record says what a driver
// must give.
static NUR_Function* heirOfKernel(const NUR_Shader* shader, NUR_Function* kernel) {
    NUR_Function* main = shader->mainFunction;
    if (!main) return nullptr;
    main->flags |= NUR_FUNCFLAG_MAIN_KERNEL;
    // The record moves rather than being shared, so the kernel is left with null and one function
    // holds it.
    main->kernelInfo = std::exchange(kernel->kernelInfo, nullptr);
    if (main->kernelInfo) main->kernelInfo->isMain = 1;
    return main;
}

// Takes the function off the shader's function list and turns its parameters into locals. A second
// call finds no node and leaves the parameters alone.
TZC_ERR NUR_Shader_RemoveFunction(NUR_Shader* shader, NUR_Function* function) {
    if (!function) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "a function to take out is null");
    if (auto* node = nodeOf(shader->functions, function)) {
        tzcBILST_Remove(&shader->functions, &node->links);
        // Copies that were inlined may still name its parameters, now variables like any other.
        for (uint32_t id : idsOf(function->parameters)) {
            NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
            if (!parameter) continue;
            parameter->storageClass = NUR_STORAGE_LOCAL;
            parameter->flags |= NUR_SYMFLAG_LOCAL;
            parameter->functionId = NUR_NONE;
            // functionId no longer leads to the function, but the symbol still lies in its table,
            // so the owner is recorded here.
            parameter->ownerFunction = function;
            if (parameter->kind == NUR_SYM_VARIABLE) freeRegisters(parameter);
        }
    }
    if (NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, function->symbolId)) {
        symbol->flags |= NUR_FUNCSYM_DECLARED_ONLY;
    }
    // This must come before heirOfKernel(). A function that is both main and kernel would
    // otherwise inherit from itself; this way no main is left and kernelFunction becomes null.
    for (NUR_Function** chosen : {&shader->mainFunction, &shader->entryFunction})
        if (*chosen == function) *chosen = nullptr;
    if (shader->kernelFunction == function) shader->kernelFunction = heirOfKernel(shader, function);
    return TZC_OK;
}

// ---- operands and what they hold

TZC_ERR NUR_Function_NewOperand(NUR_Function* function, NUR_Operand** outOperand) {
    if (!outOperand) return TZC_ERR_INVALID_ARGUMENT;
    if (!function) return refuseOwner(function, "an operand", "function");
    // placeEntry() chooses the slot and its id. The slot may have belonged to a freed operand, so
    // it is cleared before it is filled.
    uint32_t id;
    auto* operand = static_cast<NUR_Operand*>(placeEntry(function->operandTable, &id));
    *outOperand = operand;
    if (!operand) return TZC_ERR_OUT_OF_MEMORY;
    *operand = {};
    operand->kind = NUR_OPND_UNDEF;
    operand->id = id;
    openSwizzle(operand);
    // The id field is narrower than 32 bits, so a number that does not fit reads back changed: in
    // a field of n bits, 2^n would come back as 0. Comparing with the full id detects that.
    if (operand->id == id) return TZC_OK;
    // The next ones would have the ids of others.
    recycleEntry(function->operandTable, operand, id);
    *outOperand = nullptr;
    return TZC_REFUSE(TZC_ERR_OUT_OF_MEMORY,
                      "'%s' is too long: it has more operands than the %u that can be numbered",
                      nameOfFunction(function), id);
}

// Argument lists and texture modifiers stay, since plain copies of an operand share them.
TZC_ERR NUR_Function_FreeOperand(NUR_Function* function, NUR_Operand* operand) {
    // Null and an operand that was freed already are accepted. The UNUSED mark lasts until the
    // slot is handed out again; after that, an old pointer reaches somebody else's operand.
    if (!operand || operand->kind == NUR_OPND_UNUSED) return TZC_OK;
    // A phi operand owns its array, and the array owns its values, so they go before the clearing
    // below loses the pointer.
    if (operand->kind == NUR_OPND_PHI)
        (void)NUR_Function_FreePhiOperandArray(function, operand->phi);
    // The id must outlive the clearing, because recycleEntry() needs it to return the right slot.
    const uint32_t id = operand->id;
    *operand = {};
    operand->kind = NUR_OPND_UNUSED;
    operand->id = id;
    recycleEntry(function->operandTable, operand, id);
    return TZC_OK;
}

TZC_ERR NUR_Function_NewParameters(NUR_Function* function, uint32_t count,
                                   NUR_Parameters** outList) {
    if (!outList) return TZC_ERR_INVALID_ARGUMENT;
    if (!function) return refuseOwner(function, "a list of arguments", "function");
    TZC_MM* mm = &function->shader->pool.mm;
    *outList = nullptr;
    // Three arguments take 4 words, or 32 bytes. An empty list still gets room for one pointer, so
    // 2 words.
    const uint64_t words = 1 + (count ? uint64_t{count} : 1);  // the count, then the pointers
    auto* list = reinterpret_cast<NUR_Parameters*>(allocArray<uint64_t>(mm, words));
    if (!list) return TZC_ERR_OUT_OF_MEMORY;
    // The count in the list is the loop counter, which relies on allocArray() giving zeroed
    // memory. It grows after an operand exists: if the third one fails, it is 2 and
    // NUR_Function_FreeParameters frees exactly those two.
    for (; list->count < count; ++list->count) {
        if (NUR_Function_NewOperand(function, &list->args[list->count])) {
            (void)NUR_Function_FreeParameters(function, list);
            return TZC_ERR_OUT_OF_MEMORY;
        }
    }
    *outList = list;
    return TZC_OK;
}

// Frees the operands and the list itself. An operand that still holds this list is not updated,
// and freeing that operand does not free the list.
TZC_ERR NUR_Function_FreeParameters(NUR_Function* function, NUR_Parameters* list) {
    if (!list) return TZC_OK;
    for (NUR_Operand* arg : argsOf(list)) (void)NUR_Function_FreeOperand(function, arg);
    tzcMM_Free(&function->shader->pool.mm, list);
    return TZC_OK;
}

TZC_ERR NUR_Function_FreeOperandList(NUR_Function* function, NUR_OperandLink* first) {
    while (first) {
        // The next link is read before its holder is freed.
        NUR_OperandLink* next = first->next;
        (void)NUR_Function_FreeOperand(function, first->operand);
        tzcMM_Free(&function->shader->pool.mm, first);
        first = next;
    }
    return TZC_OK;
}

TZC_ERR NUR_Function_NewPhiOperandArray(NUR_Function* function, uint32_t count,
                                        NUR_PhiOperandArray** outArray) {
    // Header and entries share one block, so one call frees both. The division is exact because
    // both sizes are multiples of 8; with a count of 0 the header stands alone.
    const uint64_t words =
        (sizeof(NUR_PhiOperandArray) + sizeof(NUR_PhiOperand) * uint64_t{count}) / 8;
    auto* array = reinterpret_cast<NUR_PhiOperandArray*>(
        allocArray<uint64_t>(&function->shader->pool.mm, words));
    *outArray = array;
    if (!array) return TZC_ERR_OUT_OF_MEMORY;
    array->count = count;
    array->operands = reinterpret_cast<NUR_PhiOperand*>(array + 1);
    return TZC_OK;
}

TZC_ERR NUR_Function_FreePhiOperandArray(NUR_Function* function, NUR_PhiOperandArray* array) {
    if (!array) return TZC_OK;
    // Entries that were not given a value yet are null, which NUR_Function_FreeOperand accepts.
    for (NUR_PhiOperand& entry : operandsOf(array))
        (void)NUR_Function_FreeOperand(function, entry.value);
    tzcMM_Free(&function->shader->pool.mm, array);
    return TZC_OK;
}

// On success the array belongs to the first source and is freed with it. On failure it is freed
// here and the instruction is as before.
TZC_ERR NUR_Function_AddPhiOperandArrayForInst(NUR_Function* function, NUR_Inst* phi,
                                               uint32_t count) {
    if (!function || !phi) return refuseOwner(nullptr, "room for values", "phi");
    NUR_PhiOperandArray* array;
    TZC_TRY(NUR_Function_NewPhiOperandArray(function, count, &array));
    if (!phi->src[0]) {
        if (TZC_ERR err = NUR_Function_NewOperand(function, &phi->src[0])) {
            (void)NUR_Function_FreePhiOperandArray(function, array);
            return err;
        }
    }
    phi->src[0]->kind = NUR_OPND_PHI;
    phi->src[0]->phi = array;
    if (phi->opcode == NUR_OP_SPV_PHI) function->shader->flags |= NUR_SHADERFLAG_FRONT_END_SSA;
    return TZC_OK;
}

// ---- links

TZC_ERR NUR_Function_NewLink(NUR_Function* function, NUR_Link** outCell) {
    *outCell = alloc<NUR_Link>(&function->shader->pool.mm);
    return *outCell ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
}

// Does not take the cell out of its list. That must have happened before, or the list would lead
// into freed memory.
TZC_ERR NUR_Function_FreeLink(NUR_Function* function, NUR_Link* cell) {
    tzcMM_Free(&function->shader->pool.mm, cell);
    return TZC_OK;
}

// Walking the address of the next pointer makes an empty list no special case. The cell's own next
// must be null: one that NUR_Link_RemoveLink returned still points at its old successors and would
// bring them along.
void NUR_Link_AddLink(NUR_Link** list, NUR_Link* cell) {
    while (*list) list = &(*list)->next;
    *list = cell;
}

// Unhooks the first match and hands it to the caller, who must free it. Without a match the result
// is null and the list is unchanged.
NUR_Link* NUR_Link_RemoveLink(NUR_Link** list, const void* reference) {
    while (*list && (*list)->reference != reference) list = &(*list)->next;
    NUR_Link* cell = *list;
    if (cell) *list = cell->next;
    return cell;
}

uint32_t NUR_Link_Count(const NUR_Link* list) {
    uint32_t count = 0;
    for (; list; list = list->next) ++count;
    return count;
}

uint32_t NUR_Link_Contains(const NUR_Link* list, const void* reference) {
    while (list && list->reference != reference) list = list->next;
    return list != nullptr;
}

// The label's entry stays in the table, without a name or a definition. Its jumps are not changed;
// merely their cells are freed.
TZC_ERR NUR_Label_Clear(NUR_Function* function, NUR_Label* label) {
    while (NUR_Link* cell = label->referrers) {
        label->referrers = cell->next;
        (void)NUR_Function_FreeLink(function, cell);
    }
    label->symbolId = NUR_NONE;
    label->definition = nullptr;
    return TZC_OK;
}

// Referrers stand in the order of the code. Thousands of jumps may target one label, and to append
// each would be quadratic: all lists are reversed, new referrers are put in front, and the lists
// are reversed again.
TZC_ERR NUR_Function_BuildLabelReferrers(NUR_Function* function) {
    if (!function)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "there is no function to look for jumps in");
    const auto reverseAll = [function] {
        for (NUR_Label& label : BlockTableView<NUR_Label>(&function->labelTable)) {
            NUR_Link* reversed = nullptr;
            // Moves the front cell to the front of the new list until none is left, so no memory
            // is needed and this cannot fail.
            while (NUR_Link* cell = label.referrers) {
                label.referrers = cell->next;
                cell->next = reversed;
                reversed = cell;
            }
            label.referrers = reversed;
        }
    };
    // Referrers that are there already are kept, so jumps that were entered before would be
    // entered twice. If a label has [a] and the code then jumps from b and c, the list goes from
    // [a] to [b, a] and [c, b, a], and the last reversal gives [a, b, c].
    TZC_ERR err = TZC_OK;
    reverseAll();
    for (NUR_Inst* inst : instsOf(function)) {
        NUR_Label* label = jumpTarget(inst);
        if (!label) continue;
        NUR_Link* cell;
        err = NUR_Function_NewLink(function, &cell);
        if (err) break;
        *cell = {.next = label->referrers, .reference = inst};
        label->referrers = cell;
    }
    // This runs after a failure too, so the lists are back in code order, though the remaining
    // jumps are missing.
    reverseAll();
    return err;
}
