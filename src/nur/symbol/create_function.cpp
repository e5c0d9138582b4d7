// Functions, and the symbols and labels that live in them.
#include <cstdio>
#include <cstring>

#include "nur/refusal.h"
#include "nur/symbol/create_trace.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Adds functions to a shader, and symbols, parameters, local variables and labels to a function.
// Names are first turned into string ids; NUR_Function_AddSymbol() then enters the symbol in the
// function's own table, and what is more than a symbol gets a second record, in the parameter or
// variable list or in the label table. The callers differ in what they make of
// TZC_ERR_ALREADY_PRESENT: a function that was only declared is completed, a variable is refused,
// and a label is taken over.
bool hasLocalSymbol(NUR_Function* function, uint32_t kind, uint32_t nameId) {
    NUR_Symbol key = {.nameId = nameId};
    key.kind = kind;
    return BlockTableView<NUR_Symbol>(&function->localSymbolTable).search(key) != kNoEntry;
}

// Types that shaders make have ids of their own in each: only a function type of built-in ones can
// be made anew.
TZC_ERR importFunctionType(NUR_Shader* shader, const NUR_Shader* other, uint32_t typeId,
                           uint32_t* outId) {
    // Built-in ids mean the same type in both shaders, so they pass unchanged.
    if (isBuiltinType(typeId)) {
        *outId = typeId;
        return TZC_OK;
    }
    const NUR_Type* type = typeAt(other, typeId);
    if (!type || type->kind != NUR_TYPEKIND_FUNCTION || !isBuiltinType(type->baseTypeId)) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    // Stays null for a type without a parameter list, and is handed on as null.
    NUR_IdList* parameters = nullptr;
    if (type->parameters) {
        // All ids are checked before the list is made, so a refused type takes nothing from the
        // shader's pool.
        for (uint32_t id : idsOf(*type->parameters)) {
            if (!isBuiltinType(id)) return TZC_ERR_INVALID_ARGUMENT;
        }
        TZC_TRY(NUR_IdList_Init(&shader->pool.mm, type->parameters->count, &parameters));
        TZC_TRY(NUR_IdList_Copy(parameters, type->parameters));
    }
    return NUR_Shader_AddFunctionType(shader, type->baseTypeId, parameters, outId);
}

// Shared by parameters and local variables, which differ in the list and the storage class. The
// type must already be in the function's shader.
TZC_ERR addVariable(NUR_Function* function, const char* name, uint32_t typeId,
                    uint32_t storageClass, NUR_IdList* list, uint32_t* outId) {
    const NUR_Type* type = typeAt(function->shader, typeId);
    if (!type) return refuseType(typeId);
    uint32_t id = 0;
    TZC_ERR err =
        NUR_Function_AddSymbolWithName(function, NUR_SYM_VARIABLE, name, type, storageClass, &id);
    // Only a new symbol enters the list, so a repeated name cannot be listed twice.
    if (!err) err = NUR_IdList_Add(list, id);
    // For a name that is taken, the caller gets the id of the symbol that has it, along with the
    // result of the refusal.
    if (outId && (!err || err == TZC_ERR_ALREADY_PRESENT)) *outId = id;
    return err == TZC_ERR_ALREADY_PRESENT
               ? refuseName(function->shader, NUR_Function_GetSymFromId(function, id), typeId,
                            storageClass)
               : err;
}

}  // namespace

// A name can be declared first and defined later: the symbol that exists is then reused. A second
// definition is refused, as the first one has cleared NUR_FUNCSYM_DECLARED_ONLY.
TZC_ERR NUR_Shader_AddFunction(NUR_Shader* shader, uint32_t isKernel, const char* name,
                               uint32_t typeId, NUR_Function** outFunction) {
    TZC_TRY(checkOwner(shader, "a function"));
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return refuseType(typeId);
    uint32_t id;
    TZC_ERR err =
        NUR_Shader_AddSymbolWithName(shader, NUR_SYM_FUNCTION, name, type, NUR_STORAGE_NONE, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* symbol = symbolAt(shader, id);
    if (err && !(symbol->flags & NUR_FUNCSYM_DECLARED_ONLY))
        return refuseName(shader, symbol, typeId, NUR_STORAGE_NONE);

    // For a symbol that was declared before, the type given now replaces that of the declaration.
    symbol->typeId = typeId;
    symbol->flags &= ~(NUR_FUNCSYM_DECLARED_ONLY | NUR_FUNCSYM_KERNEL);
    if (isKernel) symbol->flags |= NUR_FUNCSYM_KERNEL;
    if (std::strcmp(name, "main") == 0) symbol->flags |= NUR_FUNCSYM_MAIN;
    err = NUR_Function_Initialize(shader, symbol, outFunction, /*withTables=*/true);
    // Without a body the symbol counts as declared again, so that a later call with this name is
    // not refused as a second definition.
    if (err) symbol->flags |= NUR_FUNCSYM_DECLARED_ONLY;
    return err;
}

// Makes a new function with the name, type and kernel flag of one in the other shader; its code is
// not copied.
TZC_ERR NUR_Shader_AddFunctionLike(NUR_Shader* shader, const NUR_Shader* otherShader,
                                   const char* name) {
    if (!otherShader) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Function* model;
    TZC_TRY(NUR_Shader_FindFunctionByName(otherShader, name, &model));
    const NUR_Symbol* symbol = symbolAt(otherShader, model->symbolId);
    uint32_t typeId;
    // A type id holds only in its own shader, so it has to be translated before the function is
    // added.
    TZC_TRY(importFunctionType(shader, otherShader, symbol->typeId, &typeId));
    NUR_Function* function;
    return NUR_Shader_AddFunction(shader, model->flags & NUR_FUNCFLAG_KERNEL,
                                  textAt(otherShader, symbol->nameId), typeId, &function);
}

TZC_ERR NUR_Function_AddSymbol(NUR_Function* function, uint32_t kind, uint32_t nameId,
                               const NUR_Type* type, uint32_t storageClass, uint32_t* outId) {
    if (!function) return refuseOwner(function, "a symbol", "function");
    uint32_t id;
    const TZC_ERR err = NUR_Symbol_Create(function, &function->localSymbolTable, kind, nameId, type,
                                          storageClass, &id);
    // The id is also set when the symbol was there already; addVariable() and addLabel() rely on
    // this.
    if (outId && (!err || err == TZC_ERR_ALREADY_PRESENT)) *outId = id;
    if (!err) {
        traceAddedSymbol(function->shader, "Added function scope",
                         NUR_Function_GetSymFromId(function, id));
    }
    return err;
}

TZC_ERR NUR_Function_AddSymbolWithName(NUR_Function* function, uint32_t kind, const char* name,
                                       const NUR_Type* type, uint32_t storageClass,
                                       uint32_t* outId) {
    // Has to come first, as the next step reads the function's shader.
    TZC_TRY(checkOwner(function, "a symbol", "function"));
    uint32_t nameId;
    TZC_TRY(NUR_Shader_AddString(function->shader, name, &nameId));
    return NUR_Function_AddSymbol(function, kind, nameId, type, storageClass, outId);
}

TZC_ERR NUR_Function_AddParameter(NUR_Function* function, const char* name, uint32_t typeId,
                                  uint32_t storageClass, uint32_t* outId) {
    TZC_TRY(checkOwner(function, "a parameter", "function"));
    return addVariable(function, name, typeId, storageClass, &function->parameters, outId);
}

TZC_ERR NUR_Function_AddLocalVariable(NUR_Function* function, const char* name, uint32_t typeId,
                                      uint32_t* outId) {
    TZC_TRY(checkOwner(function, "a variable", "function"));
    return addVariable(function, name, typeId, NUR_STORAGE_LOCAL, &function->localVariables, outId);
}

// ---- labels

namespace {

// Gives the label's symbol an entry in the label table. Adding one name twice is no error: both
// calls end at the same symbol.
TZC_ERR addLabel(NUR_Function* function, uint32_t nameId, uint32_t* outLabelId) {
    NUR_Label key = {};
    const TZC_ERR err = NUR_Function_AddSymbol(function, NUR_SYM_LABEL, nameId,
                                               typeAt(function->shader, NUR_TYPE_UNKNOWN),
                                               NUR_STORAGE_NONE, &key.symbolId);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    const BlockTableView<NUR_Label> labels(&function->labelTable);
    const uint32_t id = labels.addUnique(key);
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    // The entry is written whole only now, because its id is the index that addUnique() returned.
    labels[id] = {.id = id, .symbolId = key.symbolId};  // one that was there loses its jumps
    if (outLabelId) *outLabelId = id;
    return TZC_OK;
}

}  // namespace

TZC_ERR NUR_Function_AddLabel(NUR_Function* function, const char* name, uint32_t* outLabelId) {
    TZC_TRY(checkOwner(function, "a label", "function"));
    NUR_Shader* shader = function->shader;
    uint32_t nameId;
    if (name) {
        TZC_TRY(NUR_Shader_AddString(shader, name, &nameId));
        return addLabel(function, nameId, outLabelId);
    }
    const char* functionName = textAt(shader, symbolAt(shader, function->symbolId)->nameId);
    // The number goes up with each try. In a function "f" at number 4 the name is "#f_label_4"; if
    // a label has it, the next try is "#f_label_5". Without the search, addLabel() would take over
    // the label in use and reset it.
    do {
        TZC_TRY(addFormattedString(shader, &nameId, "#%s_label_%u", functionName,
                                   function->nextLabelNumber++));
    } while (hasLocalSymbol(function, NUR_SYM_LABEL, nameId));
    return addLabel(function, nameId, outLabelId);
}

// The copy is a new label with a name made from the old one. Its entry starts afresh, so jumps to
// the old label stay with that one.
TZC_ERR NUR_Function_DupLabel(NUR_Function* function, const NUR_Label* label,
                              uint32_t* outLabelId) {
    if (!label) return TZC_ERR_INVALID_ARGUMENT;
    constexpr int kMaxNameLength = 56;  // else each copy of a copy would have a longer one
    NUR_Shader* shader = function->shader;
    // The id of another function's label may be nobody's here.
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, label->symbolId);
    const char* name = symbol && hasName(symbol) ? textAt(shader, symbol->nameId) : "";
    uint32_t nameId;
    // A shader that was loaded may hold copies from before: never take a label that is in use.
    do {
        // This counter is shared by all functions of the shader, unlike the one for unnamed
        // labels.
        const uint32_t number = shader->state->nextLabelDuplicate++;
        // With no buffer, snprintf only measures. A name of 50 characters with number 7 gives 55
        // and is kept; with number 100 it gives 57, so the name is built from the symbol's index
        // instead.
        const int length = std::snprintf(nullptr, 0, "%s_dup%u", name, number);
        TZC_TRY(length <= kMaxNameLength
                    ? addFormattedString(shader, &nameId, "%s_dup%u", name, number)
                    : addFormattedString(shader, &nameId, "label_id_%u_dup%u",
                                         label->symbolId & NUR_ID_INDEX_MASK, number));
    } while (hasLocalSymbol(function, NUR_SYM_LABEL, nameId));
    return addLabel(function, nameId, outLabelId);
}
