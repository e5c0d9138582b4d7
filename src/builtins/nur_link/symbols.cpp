// What the copied code names. Registers and variables become new ones of the shader; inputs,
// outputs and uniforms are the shader's own of the same name, and are added only where it has none.
#include <cstring>

#include "builtins/nur_link/importer.h"
#include "hwpass/variables.h"
#include "lower/high/expand.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/trace.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// One behind the last register that an index may reach from this one.
uint32_t reachOf(const NUR_Symbol* reg) {
    uint32_t end = std::max(reg->endVirReg, reg->regNumber + 1);
    const NUR_Symbol* variable = variableOf(reg);
    if (variable && variable->kind == NUR_SYM_VARIABLE) {
        end = std::max(end,
                       variable->firstVirReg + NUR_Symbol_GetVirRegCount(shaderOf(reg), variable));
    }
    return end;
}

void copyQualities(const NUR_Symbol* from, NUR_Symbol* to) {
    to->flags = (from->flags & ~NUR_SYMFLAG_LOCAL) | (to->flags & NUR_SYMFLAG_LOCAL);
    to->flags2 = from->flags2;
    to->precision = from->precision;
    to->qualifier = from->qualifier;
    to->addressSpace = from->addressSpace;
}

void copyLayout(const NUR_Symbol* from, NUR_Symbol* to) {
    to->layoutFlags = from->layoutFlags;
    to->imageFormat = from->imageFormat;
    to->location = from->location;
    to->component = from->component;
    to->descriptorSet = from->descriptorSet;
    to->binding = from->binding;
    to->offset = from->offset;
}

}  // namespace

// ---- types and constants

TZC_ERR Importer::mapType(uint32_t typeId, uint32_t* outId) {
    const NUR_Type* type = isBuiltinType(typeId) ? nullptr : typeAt(library_, typeId);
    if (type && type->kind == NUR_TYPEKIND_ARRAY) {
        uint32_t elementId;
        TZC_TRY(mapType(type->baseTypeId, &elementId));
        return NUR_Shader_AddArrayType(shader_, elementId, arrayLengthOf(type), /*stride=*/0,
                                       outId);
    }
    *outId = typeId;
    // The code of a lowered library looks into no type but these, not even that of a struct.
    if (type) *outId = type->kind == NUR_TYPEKIND_POINTER ? NUR_TYPE_UINT : NUR_TYPE_VOID;
    return TZC_OK;
}

// A sampler that is passed is its number, in a register like any other.
TZC_ERR Importer::mapValueType(uint32_t typeId, uint32_t* outId) {
    const bool isSampler =
        isBuiltinType(typeId) && builtinType(typeId).kind == NUR_TYPEKIND_SAMPLER;
    return mapType(isSampler ? uint32_t{NUR_TYPE_UINT_X4} : typeId, outId);
}

TZC_ERR Importer::mapConstant(uint32_t constId, uint32_t* outId) {
    const NUR_Const* constant = constantAt(library_, constId);
    if (!constant) return TZC_ERR_INVALID_DATA;
    uint32_t typeId;
    TZC_TRY(mapType(constant->typeId, &typeId));
    return NUR_Shader_AddConstant(shader_, typeId, &constant->value, outId);
}

// ---- symbols

TZC_ERR Importer::mapSymbol(const NUR_Symbol* original, NUR_Symbol** outSymbol) {
    if (!original) return TZC_ERR_INVALID_DATA;
    if ((*outSymbol = symbols_.get(original))) return TZC_OK;
    if (hasUniform(original)) return addUniform(original, outSymbol);
    if (original->kind == NUR_SYM_VARIABLE) {
        TZC_TRY(mapVariable(original, outSymbol));
        return giveRegisters(original, *outSymbol);
    }
    return original->kind == NUR_SYM_VIRREG ? mapRegister(original, outSymbol)
                                            : TZC_ERR_INVALID_DATA;
}

// An input or output comes with its registers. Any other variable that is new has none yet.
TZC_ERR Importer::mapVariable(const NUR_Symbol* original, NUR_Symbol** outVariable) {
    if ((*outVariable = symbols_.get(original))) return TZC_OK;
    if (original->kind != NUR_SYM_VARIABLE) return TZC_ERR_INVALID_DATA;
    if (!isInputOrOutput(original)) {
        const bool isLocal = original->flags & NUR_SYMFLAG_LOCAL;
        return addVariable(original, isLocal ? functions_.get(original->ownerFunction) : nullptr,
                           outVariable);
    }
    uint32_t nameId, typeId, id;
    TZC_TRY(NUR_Shader_AddString(shader_, textAt(library_, original->nameId), &nameId));
    TZC_TRY(mapType(original->typeId, &typeId));
    // Its w is for the address of the group's memory, which the chip puts there.
    if (nameId == NUR_NAME_GL_LOCAL_INVOCATION_ID) typeId = NUR_TYPE_UINT_X4;
    const TZC_ERR err = NUR_Shader_AddSymbol(shader_, NUR_SYM_VARIABLE, nameId,
                                             typeAt(shader_, typeId), original->storageClass, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* variable = *outVariable = symbolAt(shader_, id);
    if (!err) {
        copyQualities(original, variable);
        copyLayout(original, variable);
        variable->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    }
    // A new one has no index yet, and that of one out of use may have gone to another.
    if (!err || !isLive(variable)) {
        const bool isInput = original->storageClass == NUR_STORAGE_IN;
        variable->ioIndex = nextIoIndex(shader_, isInput ? shader_->attributes : shader_->outputs);
    }
    variable->flags &= ~NUR_SYMFLAG_UNUSED;
    variable->flags |= NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED;
    return shareRegisters(original, variable);
}

// Without an owner the variable belongs to the shader, under a name that tells where it came from.
TZC_ERR Importer::addVariable(const NUR_Symbol* original, NUR_Function* owner,
                              NUR_Symbol** outVariable) {
    const char* name = textAt(library_, original->nameId);
    uint32_t typeId, nameId, id;
    TZC_TRY(mapValueType(original->typeId, &typeId));
    if (owner) {
        TZC_TRY(isParameterClass(original->storageClass)
                    ? NUR_Function_AddParameter(owner, name, typeId, original->storageClass, &id)
                    : NUR_Function_AddLocalVariable(owner, name, typeId, &id));
    } else {
        const char* user = nameOfFunction(functions_.get(copying_));
        TZC_TRY(addFormattedString(shader_, &nameId, "%s$%s", user, name));
        if (NUR_Shader_FindSymbolByNameId(shader_, NUR_SYM_VARIABLE, nameId))
            TZC_TRY(addFormattedString(shader_, &nameId, "%s$%s$%u", user, name, symbols_.size()));
        TZC_TRY(NUR_Shader_AddSymbol(shader_, NUR_SYM_VARIABLE, nameId, typeAt(shader_, typeId),
                                     NUR_STORAGE_GLOBAL, &id));
    }
    NUR_Symbol* variable = owner ? NUR_Function_GetSymFromId(owner, id) : symbolAt(shader_, id);
    copyQualities(original, variable);
    variable->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    return symbols_.set(original, *outVariable = variable);
}

// ---- registers
//
// A variable of the library finds its registers in one of three ways:
//  - An input or output is the shader's own, and so are its registers: shareRegisters.
//  - Any other gets copies of its registers. An index may lead from one to the next, so they are
//    copied in runs, and the variables that own them get their place at the same time: copyRun.
//  - A parameter p may lie within another variable v, which owns the registers:
//
//        giveRegisters(p)
//            mapRegister         the first register of p
//                mapVariable(v)  makes v, which has no registers yet
//                copyRun         copies the registers, and gives v its place
//            placeVariable(p)    p begins at the copy of its first register

// Makes a new variable begin as far behind the original's first register as the copies lie behind
// the library's registers.
static void placeVariable(const NUR_Symbol* original, uint32_t shift, NUR_Symbol* variable) {
    variable->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    variable->firstVirReg = original->firstVirReg + shift;
    variable->endVirReg = original->endVirReg ? original->endVirReg + shift : 0;
}

TZC_ERR Importer::giveRegisters(const NUR_Symbol* original, NUR_Symbol* variable) {
    if (firstRegOf(variable) != NUR_NONE) return TZC_OK;
    const NUR_Symbol* first = firstRegOf(original) == NUR_NONE
                                  ? nullptr
                                  : NUR_Shader_FindVirRegSymbol(library_, firstRegOf(original));
    if (!first) return addRegistersOf(shader_, variable);
    NUR_Symbol* reg;
    TZC_TRY(mapRegister(first, &reg));
    const bool isWithinAnother = firstRegOf(variable) == NUR_NONE;
    if (isWithinAnother) placeVariable(original, reg->regNumber - first->regNumber, variable);
    return TZC_OK;
}

// The variable is the shader's own, and stands for the library's, register by register.
TZC_ERR Importer::shareRegisters(const NUR_Symbol* original, NUR_Symbol* variable) {
    TZC_TRY(symbols_.set(original, variable));
    if (firstRegOf(variable) == NUR_NONE) TZC_TRY(addRegistersOf(shader_, variable));
    if (firstRegOf(original) == NUR_NONE) return TZC_OK;
    const uint32_t count = NUR_Symbol_GetVirRegCount(library_, original);
    if (count > NUR_Symbol_GetVirRegCount(shader_, variable)) return TZC_ERR_INTERFACE_MISMATCH;
    for (uint32_t i = 0; i < count; ++i) {
        const NUR_Symbol* from = NUR_Shader_FindVirRegSymbol(library_, firstRegOf(original) + i);
        NUR_Symbol* to = NUR_Shader_FindVirRegSymbol(shader_, firstRegOf(variable) + i);
        if (from && to) TZC_TRY(symbols_.set(from, to));
    }
    return TZC_OK;
}

TZC_ERR Importer::mapRegister(const NUR_Symbol* original, NUR_Symbol** outReg) {
    if ((*outReg = symbols_.get(original))) return TZC_OK;
    // An input or output brings the register along.
    NUR_Symbol* variable;
    if (const NUR_Symbol* owner = variableOf(original)) TZC_TRY(mapVariable(owner, &variable));
    if (!symbols_.contains(original)) TZC_TRY(copyRun(original->regNumber));
    *outReg = symbols_.get(original);
    return *outReg ? TZC_OK : TZC_ERR_INVALID_DATA;
}

// Copies the register of that number, and all between which an index can lead: these stay side by
// side. If 10 is the first of an array with the registers 10 to 13, and 50 is the shader's next
// free number, they become 50 to 53, which is a `shift` of 40.
TZC_ERR Importer::copyRun(uint32_t number) {
    const auto regAt = [&](uint32_t at) { return NUR_Shader_FindVirRegSymbol(library_, at); };
    uint32_t first = number, end = number + 1;
    while (first && regAt(first - 1) && reachOf(regAt(first - 1)) > first) --first;
    for (uint32_t at = first; at < end; ++at) {
        if (regAt(at)) end = std::max(end, std::min(reachOf(regAt(at)), library_->nextVirReg));
    }
    const uint32_t shift = NUR_Shader_AllocVirRegs(shader_, end - first) - first;

    for (uint32_t at = first; at < end; ++at) {
        const NUR_Symbol* original = regAt(at);
        if (!original) continue;
        const NUR_Symbol* owner = variableOf(original);
        // A run comes as a whole or not at all, and no index leads from it into an input or output.
        // Else code that has been copied already would name other registers than what follows.
        if (symbols_.contains(original) || isInputOrOutput(owner)) return TZC_ERR_INVALID_DATA;
        uint32_t typeId, id;
        TZC_TRY(mapValueType(original->typeId, &typeId));
        TZC_TRY(NUR_Shader_AddSymbol(shader_, NUR_SYM_VIRREG, at + shift, typeAt(shader_, typeId),
                                     original->storageClass, &id));
        NUR_Symbol* reg = symbolAt(shader_, id);
        copyQualities(original, reg);
        reg->regOffset = original->regOffset;
        if (original->endVirReg) reg->endVirReg = original->endVirReg + shift;
        TZC_TRY(symbols_.set(original, reg));

        NUR_Symbol* variable;
        if (!owner) continue;
        TZC_TRY(mapVariable(owner, &variable));
        reg->variableId = variable->id;
        if (variable->flags & NUR_SYMFLAG_LOCAL)
            reg->functionId = variable->ownerFunction->symbolId;
        placeVariable(owner, shift, variable);
    }
    return TZC_OK;
}

// ---- uniforms

TZC_ERR Importer::addUniform(const NUR_Symbol* original, NUR_Symbol** outUniform) {
    const char* name = textAt(library_, original->nameId);
    const bool hasValue = original->flags & NUR_UNIFLAG_INITIALIZED;
    uint32_t typeId, nameId, id;
    TZC_TRY(mapType(original->typeId, &typeId));
    TZC_TRY(NUR_Shader_AddString(shader_, name, &nameId));
    // Compilers number the uniforms of their constants, so there one name need not be one value.
    for (uint32_t copy = 1;
         hasValue && NUR_Shader_FindSymbolByNameId(shader_, original->kind, nameId); ++copy)
        TZC_TRY(addFormattedString(shader_, &nameId, "%s$%u", name, copy));
    const TZC_ERR err = NUR_Shader_AddSymbol(shader_, original->kind, nameId,
                                             typeAt(shader_, typeId), original->storageClass, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* symbol = *outUniform = symbolAt(shader_, id);
    TZC_TRY(symbols_.set(original, symbol));
    if (original->id == library_->baseSamplerId) shader_->baseSamplerId = id;
    if (err) {
        symbol->flags |= original->flags & NUR_UNIFLAG_USED;
        return TZC_OK;
    }
    copyQualities(original, symbol);
    copyLayout(original, symbol);
    if (!hasValue) return TZC_OK;

    const NUR_Type* array = constArrayType(library_, *original, *original->uniform);
    if (!array) return mapConstant(original->uniform->constId, &symbol->uniform->constId);
    symbol->flags &= ~NUR_UNIFLAG_INITIALIZED;  // until the list is whole
    uint32_t* ids = allocArray<uint32_t>(&shader_->pool.mm, arrayLengthOf(array));
    if (!ids) return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t i = 0; i < arrayLengthOf(array); ++i)
        TZC_TRY(mapConstant(original->uniform->constIds[i], &ids[i]));
    symbol->uniform->constIds = ids;
    symbol->flags |= NUR_UNIFLAG_INITIALIZED;
    return TZC_OK;
}

}  // namespace tzc
