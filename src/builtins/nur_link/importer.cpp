// Callers name the registers of their callees' parameters. So all functions that will be needed get
// their parameters first, and only then is any code copied.
#include "builtins/nur_link/importer.h"

#include <cstring>

#include "nur/code/labels.h"
#include "nur/symbol/names.h"
#include "opt/common/trace.h"
#include "support/dumper.h"
#include "tzc/nur/api.h"
#include "tzc/shader_api.h"

namespace tzc {

// Looks the name up in the tables, without adding it to them. They hold whole names, such as
// "blur(vf4;", so one that leaves out the parameter types needs a search through the functions.
NUR_Function* findInLibrary(NUR_Shader* library, const char* name) {
    const uint32_t nameId = tzcBT_HashSearch(&library->stringTable, name);
    const NUR_Symbol* symbol =
        nameId == kNoEntry ? nullptr
                           : NUR_Shader_FindSymbolByNameId(library, NUR_SYM_FUNCTION, nameId);
    if (symbol && !(symbol->flags & NUR_FUNCSYM_DECLARED_ONLY)) return symbol->function;
    NUR_Function* function = nullptr;
    (void)NUR_Shader_FindFunctionByName(library, name, &function);
    return function;
}

TZC_ERR Importer::getFunction(NUR_Shader* library, const char* name, NUR_Function** outFunction) {
    library_ = library;
    const NUR_Function* original = findInLibrary(library, name);
    *outFunction = original ? functions_.get(original) : nullptr;
    if (!*outFunction) *outFunction = findInShader(name);
    if (*outFunction) return TZC_OK;
    if (!original) return TZC_ERR_LIBRARY_UNAVAILABLE;

    TZC_TRY(mapFunction(original, outFunction));
    // The list grows by the callees that are new, and so the loop comes to theirs as well.
    for (uint32_t next = 0; next < withoutBody_.size(); ++next) {
        for (const NUR_Inst* inst : instsOf(withoutBody_[next])) {
            NUR_Function* callee;
            if (inst->opcode != NUR_OP_CALL) continue;
            TZC_TRY(mapFunction(NUR_Inst_GetCallee(inst), &callee));
            // The chip's stack of calls is short, and the shader has not counted on these.
            if (callee->flags & NUR_FUNCFLAG_LINKED) callee->flags |= NUR_FUNCFLAG_INLINE;
        }
    }
    for (const NUR_Function* each : withoutBody_) TZC_TRY(copyBody(each, functions_.get(each)));
    withoutBody_.clear();
    return TZC_OK;
}

// A copy from an earlier link does not count: the optimiser may have fitted it to its callers.
NUR_Function* Importer::findInShader(const char* name) const {
    if (!prefersOwn_) return nullptr;
    for (NUR_Function* function : functionsOf(shader_)) {
        if (!(function->flags & NUR_FUNCFLAG_LINKED) &&
            NUR_FunctionName_MatchPrefix(nameOfFunction(function), name))
            return function;
    }
    return nullptr;
}

NUR_Function* Importer::findCopy(const char* name) const {
    for (const auto& [original, copy] : functions_) {
        if (std::strcmp(nameOfFunction(original), name) == 0) return copy;
    }
    return nullptr;
}

// Gives what code from the library calls in place of the original: the shader's own function of the
// name or a copy that there is already, whose parameters then stand for the original's, or else a
// new copy. With another number of parameters it is another function that only has the name.
TZC_ERR Importer::mapFunction(const NUR_Function* original, NUR_Function** outFunction) {
    if (!original) return TZC_ERR_INVALID_DATA;
    if ((*outFunction = functions_.get(original))) return TZC_OK;
    NUR_Function* own = findInShader(nameOfFunction(original));
    if (!own) own = findCopy(nameOfFunction(original));
    if (!own || own->parameters.count != original->parameters.count)
        return addFunction(original, outFunction);
    for (uint32_t i = 0; i < own->parameters.count; ++i) {
        TZC_TRY(shareRegisters(NUR_Function_GetSymFromId(original, original->parameters.ids[i]),
                               NUR_Function_GetSymFromId(own, own->parameters.ids[i])));
    }
    return functions_.set(original, *outFunction = own);
}

TZC_ERR Importer::addFunction(const NUR_Function* original, NUR_Function** outFunction) {
    const char* name = nameOfFunction(original);
    uint32_t nameId, typeId;
    TZC_TRY(NUR_Shader_AddString(shader_, name, &nameId));
    for (uint32_t copy = 1; NUR_Shader_FindSymbolByNameId(shader_, NUR_SYM_FUNCTION, nameId);
         ++copy)
        TZC_TRY(addFormattedString(shader_, &nameId, "%s(%u)", name, copy));
    TZC_TRY(mapType(symbolAt(library_, original->symbolId)->typeId, &typeId));
    TZC_TRY(NUR_Shader_AddFunction(shader_, /*isKernel=*/false, textAt(shader_, nameId), typeId,
                                   outFunction));
    NUR_Function* function = *outFunction;
    function->flags |= original->flags | NUR_FUNCFLAG_LINKED;
    TZC_TRY(functions_.set(original, function));

    // Several parameters may lie in the registers of one variable, so all must be known first.
    copying_ = original;
    for (const uint32_t id : idsOf(original->parameters)) {
        NUR_Symbol* parameter;
        TZC_TRY(addVariable(NUR_Function_GetSymFromId(original, id), function, &parameter));
    }
    for (const uint32_t id : idsOf(original->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(original, id);
        TZC_TRY(giveRegisters(parameter, symbols_.get(parameter)));
    }
    return withoutBody_.push(original);
}

TZC_ERR Importer::copyBody(const NUR_Function* original, NUR_Function* function) {
    copying_ = original;
    labels_.clear();
    for (const NUR_Inst* inst : instsOf(original)) TZC_TRY(copyInstruction(inst, function));
    return NUR_Function_BuildLabelReferrers(function);
}

TZC_ERR Importer::copyInstruction(const NUR_Inst* original, NUR_Function* function) {
    uint32_t typeId;
    NUR_Inst* inst;
    TZC_TRY(mapType(original->typeId, &typeId));
    TZC_TRY(NUR_Function_AddInstruction(function, original->opcode, typeId, &inst));
    inst->condition = original->condition;
    inst->resOpType = original->resOpType;
    inst->isPacked = original->isPacked;
    inst->isFullDef = original->isFullDef;
    inst->isKept = original->isKept;
    NUR_Inst_SetSrcNum(inst, original->srcCount);
    TZC_TRY(copyOperand(original->dest, function, &inst->dest));
    for (uint32_t i = 0; i < inst->srcCount; ++i)
        TZC_TRY(copyOperand(original->src[i], function, &inst->src[i]));
    if (inst->opcode == NUR_OP_LABEL) inst->dest->label->definition = inst;
    return TZC_OK;
}

// Copies into the operand in the slot, or into a new one. What can fail is mapped on the side, so
// that the shader never points into the library.
TZC_ERR Importer::copyOperand(const NUR_Operand* from, NUR_Function* function, NUR_Operand** to) {
    if (!from) return TZC_OK;
    if (!*to) TZC_TRY(NUR_Function_NewOperand(function, to));
    NUR_Operand copy = *from;
    copy.id = (*to)->id;
    TZC_TRY(mapType(from->typeId, &copy.typeId));
    if (namesSymbol(from->kind)) TZC_TRY(mapSymbol(from->symbol, &copy.symbol));
    switch (from->kind) {
        case NUR_OPND_CONST:
            TZC_TRY(mapConstant(from->constId, &copy.constId));
            break;
        case NUR_OPND_NAME:
            TZC_TRY(NUR_Shader_AddString(shader_, textAt(library_, from->nameId), &copy.nameId));
            break;
        case NUR_OPND_LABEL:
            TZC_TRY(mapLabel(from->label, function, &copy.label));
            break;
        case NUR_OPND_FUNCTION:
            copy.function = functions_.get(from->function);
            if (!copy.function) return TZC_ERR_INVALID_DATA;
            break;
        case NUR_OPND_TEXLD:
            for (uint32_t slot = 0; slot < NUR_TEXLD_SLOT_COUNT; ++slot) {
                copy.texld[slot] = nullptr;
                TZC_TRY(copyOperand(from->texld[slot], function, &copy.texld[slot]));
            }
            break;
        case NUR_OPND_PARAMETERS:
            TZC_TRY(
                NUR_Function_NewParameters(function, from->parameters->count, &copy.parameters));
            for (uint32_t i = 0; i < from->parameters->count; ++i)
                TZC_TRY(
                    copyOperand(from->parameters->args[i], function, &copy.parameters->args[i]));
            break;
        case NUR_OPND_ARRAY:
        case NUR_OPND_FIELD:
        case NUR_OPND_PHI:
            return TZC_ERR_INVALID_DATA;  // a library is lowered before it is linked
    }
    if ((namesSymbol(from->kind) || from->kind == NUR_OPND_CONST) && isIndexedByRegister(from)) {
        NUR_Symbol* index;
        TZC_TRY(mapSymbol(symbolAt(library_, indexSymbolId(from)), &index));
        NUR_Operand_SetRelIndexing(&copy, index->id);
    }
    **to = copy;
    return TZC_OK;
}

TZC_ERR Importer::mapLabel(const NUR_Label* original, NUR_Function* function,
                           NUR_Label** outLabel) {
    if ((*outLabel = labels_.get(original))) return TZC_OK;
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(copying_, original->symbolId);
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader_, &nameId, "_kex_%s", textAt(library_, symbol->nameId)));
    TZC_TRY(NUR_Function_AddLabel(function, textAt(shader_, nameId), &id));
    *outLabel = labelAt(function, id);
    return labels_.set(original, *outLabel);
}

// ---- a library of its own

TZC_ERR extractFunction(NUR_Shader* library, const char* name, NUR_Shader** outLibrary) {
    *outLibrary = nullptr;
    if (!findInLibrary(library, name)) return TZC_OK;
    NUR_Shader* part;
    TZC_TRY(tzcERR_StatusToErr(tzcCreateShader(&part, TZC_CLIENT_SHADER_LIBRARY)));
    part->level = library->level;
    part->clientKind = library->clientKind;
    part->clientApi = library->clientApi;
    part->apiVersion = library->apiVersion;
    NUR_Function* function;
    const TZC_ERR err = Importer(part, &part->pool.mm).getFunction(library, name, &function);
    if (err) {
        (void)tzcDestroyShader(part);
        return err;
    }
    // The import has marked its copies as linked into a shader, which those of a library are not.
    // In a damaged library two functions can have one name. Then the second copy has got another,
    // by which there is no original.
    for (NUR_Function* each : functionsOf(part)) {
        const NUR_Function* original = findInLibrary(library, nameOfFunction(each));
        if (original) each->flags = original->flags;
    }
    *outLibrary = part;
    return TZC_OK;
}

}  // namespace tzc
