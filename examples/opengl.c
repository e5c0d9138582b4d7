/* A driver for OpenGL ES in small. It links two shaders and prints what it must know to draw:
 *
 *     in vec4 place;  uniform vec4 size;  out vec2 spot;
 *     void main() { gl_Position = place * (2.0 / size);  spot = place.xy; }
 *
 *     in vec2 spot;  uniform sampler2D picture;  out vec4 color;
 *     void main() { color = texture(picture, spot); }
 *
 * No vertex computes 2.0 / size: the link leaves it to the driver.
 */
#include <stdio.h>
#include <stdlib.h>

#include "chip.h"

static void check(ztSTATUS status, const char* what) {
    if (status >= 0) return;
    fprintf(stderr, "%s: status %d\n", what, status);
    exit(1);
}

static ztSHADER* newShader(uint32_t type) {
    const uint32_t version[2] = {ztCOMPILER_TYPE(ztLANGUAGE_ES, type), ztCOMPILER_VERSION(3, 0)};
    ztSHADER* shader;
    check(ztSHADER_Construct(type, &shader), "a shader");
    check(ztSHADER_SetCompilerVersion(shader, version), "its language");
    check(ztSHADER_SetClientApiVersion(shader, ztCLIENT_ES30), "its API");
    return shader;
}

static ztATTRIBUTE* addInput(ztSHADER* shader, const char* name, uint32_t type) {
    ztATTRIBUTE* input;
    check(ztSHADER_AddAttribute(shader, name, type, 1, 0, ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH,
                                &input),
          name);
    return input;
}

static ztUNIFORM* addUniform(ztSHADER* shader, const char* name, uint32_t type) {
    ztUNIFORM* uniform;
    check(ztSHADER_AddUniform(shader, name, type, 1, ztPRECISION_HIGH, &uniform), name);
    return uniform;
}

/* An output is a temp that has a name. */
static uint32_t addOutput(ztSHADER* shader, const char* name, uint32_t type) {
    const uint32_t temp = ztSHADER_NewTempRegs(shader, 1, type);
    check(ztSHADER_AddOutput(shader, name, type, 1, temp, ztPRECISION_HIGH), name);
    return temp;
}

static void addOpcode(ztSHADER* shader, uint32_t opcode, uint32_t temp, uint32_t enable) {
    check(ztSHADER_AddOpcode(shader, opcode, temp, enable, ztSL_FLOAT, ztPRECISION_HIGH, 0),
          "an instruction");
}

/* What the application has set `size` to. */
static const float kSize[4] = {640, 480, 1, 1};

/* The uniform that the source of an expression reads; null for any other source. */
static const ztOPT_LTC_VALUE* readSource(ztSHADER* shader, uint32_t expression, uint32_t source,
                                         const ztOPT_LTC_VALUE* table, ztOPT_LTC_VALUE* value) {
    const uint32_t swizzle = shader->ltcExpressions[expression].source[source].swizzle;
    ztUNIFORM* uniform;
    int32_t row, constantOffset, index;
    check(ztOPT_GetUniformSrcLTC(shader, expression, source, table, &uniform, &row, &constantOffset,
                                 &index, value),
          "a source");
    if (!uniform) return NULL;
    /* A driver looks here for this uniform, and for the row of it if it is a matrix or an array. */
    for (uint32_t i = 0; i < 4; ++i)
        memcpy(&value->value[i].bits, &kSize[swizzle >> 2 * i & 3], sizeof(float));
    return value;
}

/* Computes the uniforms that the link has made, whenever the application has set others. */
static void computeUniforms(ztSHADER* shader, uint32_t constantState) {
    const uint32_t count = shader->ltcInstructionCount;
    ztOPT_LTC_VALUE* table = calloc(count + 1, sizeof *table);
    for (uint32_t i = 0; i < count; ++i) {
        /* A SET chooses together with the next one. */
        const uint32_t isSelect = shader->ltcExpressions[i].opcode == ztSL_SET;
        ztOPT_LTC_VALUE sources[3], result;
        const ztOPT_LTC_VALUE* a = readSource(shader, i, 0, table, &sources[0]);
        const ztOPT_LTC_VALUE* b = readSource(shader, i, 1, table, &sources[1]);
        const ztOPT_LTC_VALUE* c =
            isSelect ? readSource(shader, i + 1, 1, table, &sources[2]) : NULL;
        check(ztOPT_DoConstantFoldingLTC(shader, i, a, b, c, isSelect, &result, table),
              "an expression");
        i += isSelect;

        const int32_t number = ztSHADER_GetLtcCodeUniformIndex(shader, i);
        if (number < 0) continue; /* only later expressions read it */
        const ztUNIFORM* uniform = shader->uniforms[number - shader->maxKernelFunctionArgs];
        uint32_t state = constantState + 4 * uniform->physical + (uniform->swizzle & 3);
        for (uint32_t component = 0; component < 4 && uniform->physical >= 0; ++component) {
            float value;
            memcpy(&value, &result.value[component].bits, sizeof value);
            if (result.enable >> component & 1)
                printf("%s: state 0x%x is %g\n", uniform->name, state++, value);
        }
    }
    free(table);
}

int main(void) {
    describeChip(ztGetHWCaps());
    check(ztInitGLSLCaps(ztGetGLSLCaps()), "the limits");

    ztSHADER* vertex = newShader(ztSHADER_TYPE_VERTEX);
    const ztATTRIBUTE* place = addInput(vertex, "place", ztTYPE_FLOAT_X4);
    ztUNIFORM* size = addUniform(vertex, "size", ztTYPE_FLOAT_X4);
    const uint32_t scale = ztSHADER_NewTempRegs(vertex, 1, ztTYPE_FLOAT_X4);
    addOpcode(vertex, ztSL_DIV, scale, ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceConstant(vertex, 2.0f), "2.0");
    check(ztSHADER_AddSourceUniform(vertex, size, ztSL_SWIZZLE_XYZW, 0), "size");
    addOpcode(vertex, ztSL_MUL, addOutput(vertex, "gl_Position", ztTYPE_FLOAT_X4),
              ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceAttribute(vertex, place, ztSL_SWIZZLE_XYZW, 0), "place");
    check(ztSHADER_AddSource(vertex, ztSL_KIND_TEMP, scale, ztSL_SWIZZLE_XYZW, ztSL_FLOAT,
                             ztPRECISION_HIGH),
          "the scale");
    addOpcode(vertex, ztSL_MOV, addOutput(vertex, "spot", ztTYPE_FLOAT_X2), ztSL_ENABLE_XY);
    check(ztSHADER_AddSourceAttribute(vertex, place, ztSL_SWIZZLE_XYYY, 0), "place");
    check(ztSHADER_Pack(vertex), "the vertex shader");

    ztSHADER* fragment = newShader(ztSHADER_TYPE_FRAGMENT);
    const ztATTRIBUTE* spot = addInput(fragment, "spot", ztTYPE_FLOAT_X2);
    ztUNIFORM* picture = addUniform(fragment, "picture", ztTYPE_SAMPLER_2D);
    addOpcode(fragment, ztSL_TEXLD, addOutput(fragment, "color", ztTYPE_FLOAT_X4),
              ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceUniform(fragment, picture, ztSL_SWIZZLE_XYZW, 0), "picture");
    check(ztSHADER_AddSourceAttribute(fragment, spot, ztSL_SWIZZLE_XYYY, 0), "spot");
    check(ztSHADER_Pack(fragment), "the fragment shader");

    ztPROGRAM_STATE program = {0};
    const uint32_t flags = ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE |
                           ztLINK_CUT_UNIFORM_ARRAYS | ztLINK_FOLD_LTC;
    const ztSTATUS status = ztLinkShaders(vertex, fragment, flags, &program);
    if (status >= 0) {
        printf("place: r%d\n", place->inputIndex);
        /* No code reads `size` itself, so it has no register. */
        printf("size: c%d\n", size->physical);
        computeUniforms(vertex, program.hints->vsConstAddress / 4);
        printf("picture: sampler slot %d of the fragment stage\n", picture->physical);
        printf("%u bytes of states\n", program.stateBufferSize);
    }

    (void)ztFreeProgramState(&program);
    (void)ztSHADER_Destroy(vertex);
    (void)ztSHADER_Destroy(fragment);
    if (status < 0) fprintf(stderr, "the link fails with status %d\n", status);
    return status < 0;
}
