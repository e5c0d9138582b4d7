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
 *     float lit(vec3 n, vec3 l) { return max(dot(normalize(n), l), 0.25); }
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
#include "builder.h"

/* ---- the shader */

static NUR_Function* buildLit(NUR_Shader* shader) {
    NUR_Function* lit;
    check(NUR_Shader_AddFunction(shader, 0, "lit", NUR_TYPE_VOID, &lit), "lit");
    const NUR_Symbol* n = addParameter(lit, "n", NUR_TYPE_FLOAT_X3, NUR_STORAGE_INPARM);
    const NUR_Symbol* l = addParameter(lit, "l", NUR_TYPE_FLOAT_X3, NUR_STORAGE_INPARM);
    /* What a function returns is its last parameter. */
    const NUR_Symbol* result = addParameter(lit, "result", NUR_TYPE_FLOAT, NUR_STORAGE_OUTPARM);

    const NUR_Symbol* direction = addValue(shader, "direction", NUR_TYPE_FLOAT_X3);
    callBuiltin(lit, NUR_INTRIN_NORMALIZE, direction, &n, 1);
    assign2(lit, NUR_OP_DOT, result, direction, l);
    NUR_Inst* max = assign(lit, NUR_OP_MAX, result);
    readFrom(lit, max->src[0], result);
    NUR_Operand_SetImmediateFloat(max->src[1], 0.25f);
    add(lit, NUR_OP_RET, NUR_TYPE_UNKNOWN);
    return lit;
}

static void buildMain(NUR_Shader* shader, NUR_Function* lit) {
    const uint32_t structId = addStruct(shader, "Surface");
    addMember(shader, structId, "tint", NUR_TYPE_FLOAT_X4, 0, 0);
    addMember(shader, structId, "light", NUR_TYPE_FLOAT_X3, 16, 1);
    addMember(shader, structId, "cutoff", NUR_TYPE_FLOAT, 28, 2);
    NUR_Symbol* surface = addBlock(shader, NUR_SYM_UBO, "surface", structId, 0);
    nurSymbolSetBinding(surface, 0, 0);
    NUR_Symbol* picture = addTexture(shader, "picture", NUR_TYPE_SAMPLER_2D);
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
    readPart(function, isDark->src[0], texel, NUR_TYPE_FLOAT, NUR_SWIZZLE_WWWW);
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
