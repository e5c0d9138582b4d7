/* Builds a fragment shader as a front end does, and prints it:
 *
 *     layout(set = 0, binding = 0) uniform Surface {
 *         vec4 tint;
 *         vec3 light;
 *         float cutoff;
 *     } surface;
 *     layout(set = 0, binding = 1) uniform sampler2D picture;
 *     layout(location = 0) in vec3 normal;
 *     layout(location = 1) in vec2 place;
 *     layout(location = 0) out vec4 color;
 *
 *     float lit(vec3 n, vec3 l) { return max(dot(n, l), 0.25); }
 *
 *     void main() {
 *         vec4 texel = texture(picture, place);
 *         if (texel.w < surface.cutoff) {
 *             color = vec4(0.0, 0.0, 0.0, 1.0);
 *         } else {
 *             color = texel * surface.tint * lit(normal, surface.light);
 *         }
 *     }
 */
#include <stdio.h>
#include <stdlib.h>

#include "tzc/tzc.h"

/* A front end hands its failures up; an example may end with them. */
static void check(TZC_ERR err, const char* what) {
    if (!err) return;
    fprintf(stderr, "%s: error %u\n", what, err);
    exit(1);
}

/* ---- symbols */

static NUR_Type* typeOf(NUR_Shader* shader, uint32_t typeId) {
    return (NUR_Type*)NUR_GetSymFromId(&shader->typeTable, typeId);
}

static NUR_Symbol* symbolOf(NUR_Shader* shader, uint32_t symbolId) {
    return (NUR_Symbol*)NUR_GetSymFromId(&shader->symbalTable, symbolId);
}

static NUR_Symbol* addSymbol(NUR_Shader* shader, uint32_t kind, const char* name, uint32_t typeId,
                             uint32_t storageClass, uint32_t flags) {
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
static NUR_Symbol* addValue(NUR_Shader* shader, const char* name, uint32_t typeId) {
    return addSymbol(shader, NUR_SYM_VARIABLE, name, typeId, NUR_STORAGE_GLOBAL,
                     NUR_SYMFLAG_NEEDS_EXPANSION);
}

/* The stage before or behind finds an input or output by its location. */
static NUR_Symbol* addVarying(NUR_Shader* shader, const char* name, uint32_t typeId,
                              uint32_t storageClass, int32_t location) {
    NUR_Symbol* symbol = addSymbol(
        shader, NUR_SYM_VARIABLE, name, typeId, storageClass,
        NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED | NUR_SYMFLAG_MATCH_BY_LOCATION);
    nurSymbolSetLocation(symbol, location);
    return symbol;
}

/* `regOffset` counts the registers of the members before. */
static void addMember(NUR_Shader* shader, uint32_t structId, const char* name, uint32_t typeId,
                      uint32_t byteOffset, uint32_t regOffset) {
    uint32_t nameId, id;
    check(NUR_Shader_AddString(shader, name, &nameId), name);
    check(NUR_Shader_AddFieldSymbol(shader, nameId, typeOf(shader, typeId),
                                    typeOf(shader, structId), NUR_STORAGE_NONE, &id),
          name);
    check(NUR_Type_AddField(shader, typeOf(shader, structId), id), name);
    NUR_Symbol_SetFieldOffsets(symbolOf(shader, id), byteOffset, regOffset);
    nurSymbolSetPrecision(symbolOf(shader, id), NUR_PRECISION_HIGH);
}

/* Values that go in, or out with NUR_STORAGE_OUTPARM. */
static NUR_Symbol* addParameter(NUR_Function* function, const char* name, uint32_t typeId,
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
static NUR_Inst* add(NUR_Function* function, uint32_t opcode, uint32_t typeId) {
    NUR_Inst* inst;
    check(NUR_Function_AddInstruction(function, opcode, typeId, &inst), "an instruction");
    return inst;
}

/* The whole symbol, as a source. */
static void readFrom(NUR_Function* function, NUR_Operand* source, const NUR_Symbol* symbol) {
    NUR_Operand_SetSymbol(source, function, symbol->id);
    NUR_Operand_SetSwizzle(source, NUR_TypeId_Conv2Swizzle(symbol->typeId));
}

/* An instruction that gives the symbol a value. */
static NUR_Inst* assign(NUR_Function* function, uint32_t opcode, const NUR_Symbol* symbol) {
    NUR_Inst* inst = add(function, opcode, symbol->typeId);
    NUR_Operand_SetSymbol(inst->dest, function, symbol->id);
    NUR_Operand_SetEnable(inst->dest, NUR_TypeId_Conv2Enable(symbol->typeId));
    return inst;
}

static void assign2(NUR_Function* function, uint32_t opcode, const NUR_Symbol* symbol,
                    const NUR_Symbol* a, const NUR_Symbol* b) {
    NUR_Inst* inst = assign(function, opcode, symbol);
    readFrom(function, inst->src[0], a);
    readFrom(function, inst->src[1], b);
}

static void load(NUR_Function* function, const NUR_Symbol* symbol, const NUR_Symbol* block,
                 uint32_t byteOffset) {
    NUR_Inst* inst = assign(function, NUR_OP_LOAD, symbol);
    NUR_Operand_SetSymbol(inst->src[0], function, block->id);
    NUR_Operand_SetSwizzle(inst->src[0], NUR_SWIZZLE_XXXX);
    NUR_Operand_SetImmediateUint(inst->src[1], byteOffset);
}

static NUR_Label* addLabel(NUR_Function* function, const char* name) {
    uint32_t id;
    check(NUR_Function_AddLabel(function, name, &id), name);
    return (NUR_Label*)NUR_GetSymFromId(&function->labelTable, id);
}

static void place(NUR_Function* function, NUR_Label* label) {
    NUR_Inst* inst = add(function, NUR_OP_LABEL, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetLabel(inst->dest, label);
    nurLabelSetDefinition(label, inst);
}

static NUR_Inst* jump(NUR_Function* function, uint32_t opcode, NUR_Label* label) {
    NUR_Inst* inst = add(function, opcode, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetLabel(inst->dest, label);
    return inst;
}

/* The arguments stand in a PARM right before the CALL, one for each parameter. */
static void call(NUR_Function* function, NUR_Function* callee, const NUR_Symbol* const* arguments,
                 uint32_t count) {
    NUR_Parameters* list;
    check(NUR_Function_NewParameters(function, count, &list), "arguments");
    for (uint32_t i = 0; i < count; ++i) readFrom(function, list->args[i], arguments[i]);

    NUR_Inst* parm = add(function, NUR_OP_PARM, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetFunction(parm->dest, callee);
    NUR_Operand_SetParameters(parm->src[0], list);
    NUR_Inst* inst = add(function, NUR_OP_CALL, NUR_TYPE_UNKNOWN);
    NUR_Operand_SetFunction(inst->dest, callee);
}

/* ---- the shader */

static NUR_Function* buildLit(NUR_Shader* shader) {
    NUR_Function* lit;
    check(NUR_Shader_AddFunction(shader, 0, "lit", NUR_TYPE_VOID, &lit), "lit");
    const NUR_Symbol* n = addParameter(lit, "n", NUR_TYPE_FLOAT_X3, NUR_STORAGE_INPARM);
    const NUR_Symbol* l = addParameter(lit, "l", NUR_TYPE_FLOAT_X3, NUR_STORAGE_INPARM);
    /* What a function returns is its last parameter. */
    const NUR_Symbol* result = addParameter(lit, "result", NUR_TYPE_FLOAT, NUR_STORAGE_OUTPARM);

    assign2(lit, NUR_OP_DOT, result, n, l);
    NUR_Inst* max = assign(lit, NUR_OP_MAX, result);
    readFrom(lit, max->src[0], result);
    NUR_Operand_SetImmediateFloat(max->src[1], 0.25f);
    add(lit, NUR_OP_RET, NUR_TYPE_UNKNOWN);
    return lit;
}

static void buildMain(NUR_Shader* shader, NUR_Function* lit) {
    uint32_t nameId, structId;
    check(NUR_Shader_AddString(shader, "Surface", &nameId), "Surface");
    check(NUR_Shader_AddStructType(shader, 0, nameId, 1, &structId), "Surface");
    addMember(shader, structId, "tint", NUR_TYPE_FLOAT_X4, 0, 0);
    addMember(shader, structId, "light", NUR_TYPE_FLOAT_X3, 16, 1);
    addMember(shader, structId, "cutoff", NUR_TYPE_FLOAT, 28, 2);
    const uint32_t blockFlags = NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED |
                                NUR_SYMFLAG_MATCH_BY_LOCATION | NUR_UNIFLAG_USED;
    NUR_Symbol* surface = addSymbol(shader, NUR_SYM_UBO, "surface", structId, 0, blockFlags);
    nurSymbolSetLayout(surface, NUR_LAYOUT_STD140);
    nurSymbolSetBinding(surface, 0, 0);
    check(NUR_InterfaceBlock_CalcDataByteSize(shader, surface, 1), "the layout of Surface");
    NUR_Symbol* picture =
        addSymbol(shader, NUR_SYM_SAMPLER, "picture", NUR_TYPE_SAMPLER_2D, NUR_UNIFORM_PLAIN,
                  blockFlags & ~(uint32_t)NUR_SYMFLAG_NEEDS_EXPANSION);
    nurSymbolSetBinding(picture, 0, 1);

    const NUR_Symbol* normal = addVarying(shader, "normal", NUR_TYPE_FLOAT_X3, NUR_STORAGE_IN, 0);
    const NUR_Symbol* where = addVarying(shader, "place", NUR_TYPE_FLOAT_X2, NUR_STORAGE_IN, 1);
    const NUR_Symbol* color = addVarying(shader, "color", NUR_TYPE_FLOAT_X4, NUR_STORAGE_OUT, 0);
    const NUR_Symbol* texel = addValue(shader, "texel", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* cutoff = addValue(shader, "cutoff", NUR_TYPE_FLOAT);
    const NUR_Symbol* tint = addValue(shader, "tint", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* light = addValue(shader, "light", NUR_TYPE_FLOAT_X3);
    const NUR_Symbol* strength = addValue(shader, "strength", NUR_TYPE_FLOAT);

    NUR_Function* function;
    check(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function), "main");
    NUR_Label* dark = addLabel(function, "dark");
    NUR_Label* bright = addLabel(function, "bright");
    NUR_Label* end = addLabel(function, "end");

    assign2(function, NUR_OP_TEXLD, texel, picture, where);
    load(function, cutoff, surface, 28);
    NUR_Inst* isDark = jump(function, NUR_OP_JMPC, dark);
    nurInstSetCondition(isDark, NUR_COND_LT);
    NUR_Operand_SetSymbolWithType(isDark->src[0], function, texel->id, NUR_TYPE_FLOAT);
    NUR_Operand_SetSwizzle(isDark->src[0], NUR_SWIZZLE_WWWW);
    readFrom(function, isDark->src[1], cutoff);
    jump(function, NUR_OP_JMP, bright);

    place(function, dark);
    /* The value of a constant has room for the largest type. */
    const float black[32] = {0.0f, 0.0f, 0.0f, 1.0f};
    uint32_t blackId;
    check(NUR_Shader_AddConstant(shader, NUR_TYPE_FLOAT_X4, black, &blackId), "black");
    NUR_Inst* move = assign(function, NUR_OP_MOV, color);
    NUR_Operand_SetConst(move->src[0], NUR_TYPE_FLOAT_X4, blackId);
    NUR_Operand_SetSwizzle(move->src[0], NUR_SWIZZLE_XYZW);
    jump(function, NUR_OP_JMP, end);

    place(function, bright);
    load(function, tint, surface, 0);
    load(function, light, surface, 16);
    const NUR_Symbol* const arguments[] = {normal, light, strength};
    call(function, lit, arguments, 3);
    assign2(function, NUR_OP_MUL, tint, texel, tint);
    assign2(function, NUR_OP_MUL, color, tint, strength);
    jump(function, NUR_OP_JMP, end);

    place(function, end);
    add(function, NUR_OP_RET, NUR_TYPE_UNKNOWN);
    /* Tells each label of the jumps that lead to it. */
    check(NUR_Function_BuildLabelReferrers(function), "labels");
}

static void buildShader(NUR_Shader* shader) {
    check(NUR_Shader_Construct(NULL, NUR_SHADER_FRAGMENT, shader), "the shader");
    nurShaderSetClient(shader, NUR_CLIENT_VK);
    nurShaderSetLevel(shader, NUR_LEVEL_HIGH);
    buildMain(shader, buildLit(shader));
}

int main(void) {
    NUR_Shader shader;
    buildShader(&shader);
    check(NUR_Shader_Dump(NULL, "A lit surface", &shader, 1), "printing");
    check(NUR_Shader_Destroy(&shader), "the end");
    return 0;
}
