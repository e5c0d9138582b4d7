// New symbols of a shader: of any kind, inputs and outputs, fields, and copies of variables.
#include "tzc/nur/create.h"

#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/create_trace.h"
#include "nur/symbol/names.h"
#include "nur/views.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Adds symbols to a shader and reports names that are already taken. Most paths end in
// NUR_Shader_AddSymbol(), which creates the entry in the symbol table and then registers it;
// copies of variables do both steps themselves. A taken name gives TZC_ERR_ALREADY_PRESENT
// together with the id of the symbol that has it. Inputs and outputs accept that symbol, while
// variables added by name and struct members are refused with a message.
NUR_Symbol* addStageVariable(NUR_Shader* shader, uint32_t typeId, uint32_t storageClass,
                             uint32_t nameId) {
    if (!shader) return (void)refuseOwner(shader, "an input or output", "shader"), nullptr;
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return nullptr;
    uint32_t id;
    const TZC_ERR err =
        NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, type, storageClass, &id);
    // The existing variable is returned without the settings below.
    if (err == TZC_ERR_ALREADY_PRESENT) return symbolAt(shader, id);
    if (err) return nullptr;
    NUR_Symbol* symbol = symbolAt(shader, id);
    symbol->qualifier = NUR_QUALIFIER_CONST;  // of an output it says nothing: no pass asks for it
    symbol->flags |= NUR_SYMFLAG_ENABLED;
    return symbol;
}

}  // namespace

// Creates and registers a symbol. outId may be null; it is set on success and for a name already
// taken, where it names the existing symbol, and is left alone on other errors.
TZC_ERR NUR_Shader_AddSymbol(NUR_Shader* shader, uint32_t kind, uint32_t nameId,
                             const NUR_Type* type, uint32_t storageClass, uint32_t* outId) {
    if (!shader) return refuseOwner(shader, "a symbol", "shader");
    uint32_t id;
    TZC_ERR err =
        NUR_Symbol_Create(shader, &shader->symbalTable, kind, nameId, type, storageClass, &id);
    NUR_Symbol* symbol = err ? nullptr : symbolAt(shader, id);
    // Only a newly created symbol is registered. One that was already present has been through
    // this.
    if (symbol) err = NUR_Shader_RegisterSymbol(shader, symbol, NUR_NONE, /*enterLists=*/true);
    if (outId && (!err || err == TZC_ERR_ALREADY_PRESENT)) *outId = id;
    if (err) {
        traceFailedSymbol(shader, err, kind, nameId);
    } else {
        traceAddedSymbol(shader, "Added", symbol);
    }
    return err;
}

// Takes the name as text and adds it to the string table first. For a variable whose name is
// taken, it also explains the conflict.
TZC_ERR NUR_Shader_AddSymbolWithName(NUR_Shader* shader, uint32_t kind, const char* name,
                                     const NUR_Type* type, uint32_t storageClass, uint32_t* outId) {
    uint32_t nameId;
    TZC_TRY(NUR_Shader_AddString(shader, name, &nameId));
    uint32_t id = NUR_NONE;
    const TZC_ERR err = NUR_Shader_AddSymbol(shader, kind, nameId, type, storageClass, &id);
    if (outId && (!err || err == TZC_ERR_ALREADY_PRESENT)) *outId = id;
    // Other kinds get the bare code, since callers such as NUR_Shader_AddCompilerUniform() and
    // NUR_Type_AddFieldWithInfo() deal with it themselves.
    if (err != TZC_ERR_ALREADY_PRESENT || kind != NUR_SYM_VARIABLE) return err;
    const NUR_Symbol* known = symbolAt(shader, id);
    // In Vulkan shaders, a stage may read and write a position or point size. If gl_Position is
    // there as an output and is now wanted as an input, the message points to gl_in.gl_Position.
    const bool isOtherSide = shader->clientKind == NUR_CLIENT_VK &&
                             known->storageClass != storageClass &&
                             (nameId == NUR_NAME_GL_POSITION || nameId == NUR_NAME_GL_POINT_SIZE);
    if (!isOtherSide) return refuseName(shader, known, type->typeId, storageClass);
    return TZC_REFUSE(err, "the %s stage has another variable '%s': the input is called gl_in.%s",
                      stageName(shader), name, name);
}

NUR_Symbol* NUR_Shader_AddInput(NUR_Shader* shader, uint32_t typeId, uint32_t perPatch,
                                uint32_t nameId) {
    NUR_Symbol* input =
        addStageVariable(shader, typeId, perPatch ? NUR_STORAGE_PATCH_IN : NUR_STORAGE_IN, nameId);
    // These are integers, which cannot be interpolated across a primitive, so a fragment shader
    // has to read them flat.
    const bool isWholeNumber = nameId == NUR_NAME_GL_LAYER || nameId == NUR_NAME_GL_PRIMITIVE_ID;
    if (input && isWholeNumber && shader->kind == NUR_SHADER_FRAGMENT) {
        input->flags |= NUR_SYMFLAG_FLAT;
    }
    return input;
}

NUR_Symbol* NUR_Shader_AddOutput(NUR_Shader* shader, uint32_t typeId, uint32_t perPatch,
                                 uint32_t nameId) {
    return addStageVariable(shader, typeId, perPatch ? NUR_STORAGE_PATCH_OUT : NUR_STORAGE_OUT,
                            nameId);
}

// Adds the symbol of a member but does not enter it in the struct's list of fields;
// NUR_Type_AddFieldWithInfo() does both.
TZC_ERR NUR_Shader_AddFieldSymbol(NUR_Shader* shader, uint32_t nameId, const NUR_Type* fieldType,
                                  const NUR_Type* parentType, uint32_t storageClass,
                                  uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a member"));
    if (!fieldType || !parentType) return TZC_ERR_INVALID_ARGUMENT;
    // The symbol keeps only the type's id, which in this shader's table could stand for a
    // different type.
    if (!ownsType(shader, fieldType)) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the member '%s' is to have a type that the shader lacks",
                          textAt(shader, nameId));
    }
    // Other structs may have a field of this name, so the symbol table tells fields apart by their
    // struct. It gets that as the type, and the field its own one afterwards.
    uint32_t id;
    const TZC_ERR err =
        NUR_Shader_AddSymbol(shader, NUR_SYM_FIELD, nameId, parentType, storageClass, &id);
    if (!err) symbolAt(shader, id)->typeId = fieldType->typeId;
    // Set even when the member is refused below, so the caller can look at the one that has the
    // name.
    if (outId && (!err || err == TZC_ERR_ALREADY_PRESENT)) *outId = id;
    return err == TZC_ERR_ALREADY_PRESENT ? refuseMember(shader, parentType, nameId) : err;
}

// Adds a member with its layout to a struct. The member has no type when this returns, and the
// caller must set it through outId.
TZC_ERR NUR_Type_AddFieldWithInfo(NUR_Shader* shader, NUR_Type* parentType, const char* name,
                                  int32_t offset, int32_t arrayStride, int32_t matrixStride,
                                  uint32_t isBitField, uint32_t startBit, uint32_t bitCount,
                                  uint32_t registerOffset, uint32_t* outId) {
    uint32_t id = NUR_NONE;
    TZC_ERR err = NUR_Shader_AddSymbolWithName(shader, NUR_SYM_FIELD, name, parentType,
                                               NUR_STORAGE_NONE, &id);
    if (outId && err == TZC_ERR_ALREADY_PRESENT) *outId = id;
    if (err == TZC_ERR_ALREADY_PRESENT)
        return refuseMember(shader, parentType, symbolAt(shader, id)->nameId);
    if (err) return err;

    NUR_Symbol* field = symbolAt(shader, id);
    field->typeId = NUR_NONE;  // the caller's to give
    // Entered in the struct before its layout is filled in. If this fails, outId stays unset.
    TZC_TRY(NUR_Type_AddField(shader, parentType, id));
    NUR_FieldInfo* info = field->fieldInfo;
    info->offset = offset;
    info->arrayStride = arrayStride;
    info->matrixStride = matrixStride;
    info->isBitField = isBitField != 0;
    // Seven bits are kept, which leaves a full width of 32 as it is.
    info->bitCount = static_cast<uint8_t>(bitCount & 0x7f);
    info->startBit = static_cast<uint8_t>(startBit);
    info->regOffset = static_cast<uint16_t>(registerOffset);
    if (outId) *outId = id;
    return TZC_OK;
}

// Adds a copy of a variable under a new name. What is not changed here, such as type, storage
// class and other flags, starts out as in the original.
TZC_ERR NUR_Shader_DuplicateVariable(NUR_Shader* shader, const NUR_Symbol* symbol,
                                     uint32_t* outId) {
    if (!symbol || !hasName(symbol)) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Symbol copy = *symbol;
    // The number rises until the name is free for this kind: if "color_#dup0" exists, the copy
    // becomes "color_#dup1".
    do {  // a shader that was loaded may hold copies from before
        TZC_TRY(addFormattedString(shader, &copy.nameId, "%s_#dup%u",
                                   NUR_Symbol_GetNameString(shader, symbol),
                                   shader->state->nextDuplicate++));
    } while (NUR_Shader_FindSymbolByNameId(shader, copy.kind, copy.nameId));
    // The copy of a function's local variable belongs to no function, so flag and function id must
    // go together.
    if (copy.flags & NUR_SYMFLAG_LOCAL) {
        copy.flags &= ~NUR_SYMFLAG_LOCAL;
        copy.functionId = NUR_NONE;
    }
    copy.ownerShader = shader;

    const BlockTableView<NUR_Symbol> symbols(&shader->symbalTable);
    const uint32_t id = symbols.add(copy);
    TZC_ERR err = id == kNoEntry ? TZC_ERR_OUT_OF_MEMORY : TZC_OK;
    if (!err) {
        // The copy still carries the id of the original. Its own is known only once it is in the
        // table, and must be set before it is registered.
        symbols[id].id = id;
        err = NUR_Shader_RegisterSymbol(shader, &symbols[id], NUR_NONE, /*enterLists=*/true);
    }
    if (err) {
        traceFailedCopy(shader, err, copy.kind, copy.nameId);
        return err;
    }
    traceAddedSymbol(shader, "Added", &symbols[id]);
    if (outId) *outId = id;
    return TZC_OK;
}

// The same for a symbol given by id; an id without a symbol is an invalid argument.
TZC_ERR NUR_Shader_DuplicateVariablelFromSymId(NUR_Shader* shader, uint32_t symbolId,
                                               uint32_t* outId) {
    const NUR_Symbol* symbol = symbolAt(shader, symbolId);
    return symbol ? NUR_Shader_DuplicateVariable(shader, symbol, outId) : TZC_ERR_INVALID_ARGUMENT;
}
