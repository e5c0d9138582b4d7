/* What the examples use to build shaders: symbols, and instructions that name them. */
#ifndef BUILDER_H
#define BUILDER_H

#include <stdio.h>
#include <stdlib.h>

#include "tzc/tzc.h"

/* A front end hands its failures up; an example may end with them. */
static inline void check(TZC_ERR err, const char* what) {
    if (!err) return;
    if (err == TZC_ERR_ALREADY_PRESENT) fprintf(stderr, "there is already one of that name: ");
    fprintf(stderr, "%s: error %u\n", what, err);
    exit(1);
}

/* ---- symbols */

static inline NUR_Type* typeOf(NUR_Shader* shader, uint32_t typeId) {
    return (NUR_Type*)NUR_GetSymFromId(&shader->typeTable, typeId);
}

/* Of an array, the type of its elements: an instruction reads or writes one of them. */
static inline uint32_t elementTypeOf(NUR_Shader* shader, uint32_t typeId) {
    while (typeOf(shader, typeId)->kind == NUR_TYPEKIND_ARRAY)
        typeId = typeOf(shader, typeId)->baseTypeId;
    return typeId;
}

static inline NUR_Symbol* symbolOf(NUR_Shader* shader, uint32_t symbolId) {
    return (NUR_Symbol*)NUR_GetSymFromId(&shader->symbalTable, symbolId);
}

static inline NUR_Symbol* addSymbol(NUR_Shader* shader, uint32_t kind, const char* name,
                                    uint32_t typeId, uint32_t storageClass, uint32_t flags) {
    uint32_t id = NUR_NONE;
    check(
        NUR_Shader_AddSymbolWithName(shader, kind, name, typeOf(shader, typeId), storageClass, &id),
        name);
    NUR_Symbol* symbol = symbolOf(shader, id);
    NUR_Symbol_SetFlag(symbol, flags | NUR_SYMFLAG_ENABLED);
    nurSymbolSetPrecision(symbol, NUR_PRECISION_HIGH);
    return symbol;
}

/* A variable of the shader's own: every value that an instruction gives has one. */
static inline NUR_Symbol* addValue(NUR_Shader* shader, const char* name, uint32_t typeId) {
    return addSymbol(shader, NUR_SYM_VARIABLE, name, typeId, NUR_STORAGE_GLOBAL,
                     NUR_SYMFLAG_NEEDS_EXPANSION);
}

/* The stage before or behind finds an input or output by its location. An input that is declared
 * and never read has no NUR_SYMFLAG_STATICALLY_USED: else the stage before must write it. */
static inline NUR_Symbol* addVarying(NUR_Shader* shader, const char* name, uint32_t typeId,
                                     uint32_t storageClass, int32_t location) {
    NUR_Symbol* symbol = addSymbol(
        shader, NUR_SYM_VARIABLE, name, typeId, storageClass,
        NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED | NUR_SYMFLAG_MATCH_BY_LOCATION);
    nurSymbolSetLocation(symbol, location);
    return symbol;
}

/* `regOffset` counts the registers of the members before. */
static inline void addMember(NUR_Shader* shader, uint32_t structId, const char* name,
                             uint32_t typeId, uint32_t byteOffset, uint32_t regOffset) {
    uint32_t nameId, id;
    check(NUR_Shader_AddString(shader, name, &nameId), name);
    check(NUR_Shader_AddFieldSymbol(shader, nameId, typeOf(shader, typeId),
                                    typeOf(shader, structId), NUR_STORAGE_NONE, &id),
          name);
    check(NUR_Type_AddField(shader, typeOf(shader, structId), id), name);
    NUR_Symbol_SetFieldOffsets(symbolOf(shader, id), byteOffset, regOffset);
    nurSymbolSetPrecision(symbolOf(shader, id), NUR_PRECISION_HIGH);
}

/* NUR_SYM_UBO is a uniform block of the struct type, NUR_SYM_BUFFER a storage block. */
static inline NUR_Symbol* addBlock(NUR_Shader* shader, uint32_t kind, const char* name,
                                   uint32_t structId, uint32_t flags) {
    NUR_Symbol* block = addSymbol(shader, kind, name, structId, 0,
                                  NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED |
                                      NUR_SYMFLAG_MATCH_BY_LOCATION | NUR_UNIFLAG_USED);
    const uint32_t isPacked = kind == NUR_SYM_BUFFER || flags & NUR_BLOCK_PUSH_CONSTANT;
    nurSymbolSetLayout(block, isPacked ? NUR_LAYOUT_STD430 : NUR_LAYOUT_STD140);
    nurSymbolSetBlockFlag(block, flags);
    check(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), name);
    return block;
}

/* A texture with its sampler. */
static inline NUR_Symbol* addTexture(NUR_Shader* shader, const char* name, uint32_t typeId) {
    return addSymbol(
        shader, NUR_SYM_SAMPLER, name, typeId, NUR_UNIFORM_PLAIN,
        NUR_SYMFLAG_STATICALLY_USED | NUR_SYMFLAG_MATCH_BY_LOCATION | NUR_UNIFLAG_USED);
}

static inline uint32_t addStruct(NUR_Shader* shader, const char* name) {
    uint32_t nameId, structId;
    check(NUR_Shader_AddString(shader, name, &nameId), name);
    check(NUR_Shader_AddStructType(shader, 0, nameId, 1, &structId), name);
    return structId;
}

/* Values that go in, or out with NUR_STORAGE_OUTPARM. */
static inline NUR_Symbol* addParameter(NUR_Function* function, const char* name, uint32_t typeId,
                                       uint32_t storageClass) {
    uint32_t id;
    check(NUR_Function_AddParameter(function, name, typeId, storageClass, &id), name);
    NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, id);
    NUR_Symbol_SetFlag(symbol, NUR_SYMFLAG_NEEDS_EXPANSION);
    nurSymbolSetPrecision(symbol, NUR_PRECISION_HIGH);
    return symbol;
}

/* ---- instructions */

/* Appends an instruction; its operands are there, but undefined. */
static inline NUR_Inst* add(NUR_Function* function, uint32_t opcode, uint32_t typeId) {
    NUR_Inst* inst;
    check(NUR_Function_AddInstruction(function, opcode, typeId, &inst), "an instruction");
    return inst;
}

/* The whole symbol, as a source. A block is its address. */
static inline void readFrom(NUR_Function* function, NUR_Operand* source, const NUR_Symbol* symbol) {
    NUR_Operand_SetSymbol(source, function, symbol->id);
    NUR_Operand_SetSwizzle(
        source, NUR_TypeId_Conv2Swizzle(elementTypeOf(function->shader, symbol->typeId)));
}

/* Some of its components, of the type that they have together: NUR_TYPE_FLOAT and
 * NUR_SWIZZLE_WWWW for the w of a vec4. */
static inline void readPart(NUR_Function* function, NUR_Operand* source, const NUR_Symbol* symbol,
                            uint32_t typeId, uint32_t swizzle) {
    NUR_Operand_SetSymbolWithType(source, function, symbol->id, typeId);
    NUR_Operand_SetSwizzle(source, swizzle);
}

/* An instruction that gives the symbol a value. */
static inline NUR_Inst* assign(NUR_Function* function, uint32_t opcode, const NUR_Symbol* symbol) {
    NUR_Inst* inst = add(function, opcode, symbol->typeId);
    NUR_Operand_SetSymbol(inst->dest, function, symbol->id);
    NUR_Operand_SetEnable(inst->dest,
                          NUR_TypeId_Conv2Enable(elementTypeOf(function->shader, symbol->typeId)));
    return inst;
}

static inline void assign2(NUR_Function* function, uint32_t opcode, const NUR_Symbol* symbol,
                           const NUR_Symbol* a, const NUR_Symbol* b) {
    NUR_Inst* inst = assign(function, opcode, symbol);
    readFrom(function, inst->src[0], a);
    readFrom(function, inst->src[1], b);
}

/* An offset that the code has computed takes the place of the constant by
 * readFrom(function, inst->src[1], offset) on the result. For a matrix, also call
 * nurOperandSetMatrixLayout(inst->src[0], 16, NUR_LAYOUT_COLUMN_MAJOR), with the bytes from one
 * column to the next. */
static inline NUR_Inst* load(NUR_Function* function, const NUR_Symbol* symbol,
                             const NUR_Symbol* block, uint32_t byteOffset) {
    NUR_Inst* inst = assign(function, NUR_OP_LOAD, symbol);
    NUR_Operand_SetSymbol(inst->src[0], function, block->id);
    NUR_Operand_SetSwizzle(inst->src[0], NUR_SWIZZLE_XXXX);
    NUR_Operand_SetImmediateUint(inst->src[1], byteOffset);
    return inst;
}

/* `kind` is a variable of the value's type that nobody reads or writes. Unlike load(), this returns
 * nothing. */
static inline void store(NUR_Function* function, const NUR_Symbol* kind, const NUR_Symbol* block,
                         const NUR_Symbol* offset, const NUR_Symbol* value) {
    NUR_Inst* inst = assign(function, NUR_OP_STORE, kind);
    readFrom(function, inst->src[0], block);
    readFrom(function, inst->src[1], offset);
    readFrom(function, inst->src[2], value);
}

static inline NUR_Label* addLabel(NUR_Function* function, const char* name) {
    uint32_t id;
    check(NUR_Function_AddLabel(function, name, &id), name);
    return (NUR_Label*)NUR_GetSymFromId(&function->labelTable, id);
}

static inline void place(NUR_Function* function, NUR_Label* label) {
    NUR_Inst* inst = add(function, NUR_OP_LABEL, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetLabel(inst->dest, label);
    nurLabelSetDefinition(label, inst);
}

/* When the function has all its jumps, NUR_Function_BuildLabelReferrers tells the labels of them.
 */
static inline NUR_Inst* jump(NUR_Function* function, uint32_t opcode, NUR_Label* label) {
    NUR_Inst* inst = add(function, opcode, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetLabel(inst->dest, label);
    return inst;
}

static inline void listArguments(NUR_Function* function, NUR_Operand* list,
                                 const NUR_Symbol* const* arguments, uint32_t count) {
    NUR_Parameters* parameters;
    check(NUR_Function_NewParameters(function, count, &parameters), "arguments");
    for (uint32_t i = 0; i < count; ++i) readFrom(function, parameters->args[i], arguments[i]);
    NUR_Operand_SetParameters(list, parameters);
}

/* A built-in function such as clamp or normalize: a NUR_INTRIN_* with the arguments that it has in
 * GLSL. */
static inline NUR_Inst* callBuiltin(NUR_Function* function, uint32_t intrinsic,
                                    const NUR_Symbol* result, const NUR_Symbol* const* arguments,
                                    uint32_t count) {
    NUR_Inst* inst = assign(function, NUR_OP_INTRINSIC, result);
    NUR_Operand_SetIntrinsic(inst->src[0], intrinsic);
    listArguments(function, inst->src[1], arguments, count);
    return inst;
}

/* The arguments stand in a PARM right before the CALL, one for each parameter. Gives the CALL. */
static inline NUR_Inst* call(NUR_Function* function, NUR_Function* callee,
                             const NUR_Symbol* const* arguments, uint32_t count) {
    NUR_Inst* parm = add(function, NUR_OP_PARM, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetFunction(parm->dest, callee);
    listArguments(function, parm->src[0], arguments, count);
    NUR_Inst* inst = add(function, NUR_OP_CALL, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetFunction(inst->dest, callee);
    return inst;
}

#endif
