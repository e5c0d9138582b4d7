/* A driver for OpenGL ES in small. It links two shaders and prints what it must know to draw. The
 * program stays in the file that the first argument names, from which the next run takes it:
 *
 *     in vec4 place;  uniform vec4 size;  out vec2 spot;
 *     void main() { gl_Position = place * (2.0 / size);  spot = place.xy; }
 *
 *     in vec2 spot;  uniform sampler2D picture;  out vec4 color;
 *     void main() { color = texture(picture, spot); }
 *
 * No vertex computes 2.0 / size: the link leaves it to the driver.
 */
#define _GNU_SOURCE
#include "cache.h"
#include "chip.h"
#include "hep.h"
#include "legacy.h"

static ztSHADER* buildVertexShader(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_VERTEX);
    const ztATTRIBUTE* place = addInput(shader, "place", ztTYPE_FLOAT_X4);
    ztUNIFORM* size = addUniform(shader, "size", ztTYPE_FLOAT_X4);
    const uint32_t scale = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT_X4);
    addOpcode(shader, ztSL_DIV, scale, ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceConstant(shader, 2.0f), "2.0");
    check(ztSHADER_AddSourceUniform(shader, size, ztSL_SWIZZLE_XYZW, 0), "size");
    addOpcode(shader, ztSL_MUL, addOutput(shader, "gl_Position", ztTYPE_FLOAT_X4),
              ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceAttribute(shader, place, ztSL_SWIZZLE_XYZW, 0), "place");
    check(ztSHADER_AddSource(shader, ztSL_KIND_TEMP, scale, ztSL_SWIZZLE_XYZW, ztSL_FLOAT,
                             ztPRECISION_HIGH),
          "the scale");
    addOpcode(shader, ztSL_MOV, addOutput(shader, "spot", ztTYPE_FLOAT_X2), ztSL_ENABLE_XY);
    check(ztSHADER_AddSourceAttribute(shader, place, ztSL_SWIZZLE_XYYY, 0), "place");
    check(ztSHADER_Pack(shader), "the vertex shader");
    return shader;
}

static ztSHADER* buildFragmentShader(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_FRAGMENT);
    const ztATTRIBUTE* spot = addInput(shader, "spot", ztTYPE_FLOAT_X2);
    ztUNIFORM* picture = addUniform(shader, "picture", ztTYPE_SAMPLER_2D);
    addOpcode(shader, ztSL_TEXLD, addOutput(shader, "color", ztTYPE_FLOAT_X4), ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceUniform(shader, picture, ztSL_SWIZZLE_XYZW, 0), "picture");
    check(ztSHADER_AddSourceAttribute(shader, spot, ztSL_SWIZZLE_XYYY, 0), "spot");
    check(ztSHADER_Pack(shader), "the fragment shader");
    return shader;
}

/* ---- the program, linked or from the cache: its stages, in the places of ztHINTS_STAGE_SLOT, and
 * the state */

typedef struct Program {
    ztSHADER* shaders[ztGRAPHICS_STAGE_COUNT];
    ztPROGRAM_STATE state;
} Program;

static void freeProgram(Program* program) {
    (void)ztFreeProgramState(&program->state);
    for (uint32_t stage = 0; stage < ztGRAPHICS_STAGE_COUNT; ++stage)
        if (program->shaders[stage]) (void)ztSHADER_Destroy(program->shaders[stage]);
    memset(program, 0, sizeof *program);
}

static ztSTATUS linkProgram(Program* program) {
    program->shaders[ztHINTS_STAGE_VERTEX] = buildVertexShader();
    program->shaders[ztHINTS_STAGE_FRAGMENT] = buildFragmentShader();
    const uint32_t flags = ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE |
                           ztLINK_CUT_UNIFORM_ARRAYS | ztLINK_FOLD_LTC;
    return ztLinkShaders(program->shaders[ztHINTS_STAGE_VERTEX],
                         program->shaders[ztHINTS_STAGE_FRAGMENT], flags, &program->state);
}

/* The bytes fill empty shaders. */
static bool loadProgram(const char* path, uint64_t key, Program* program) {
    uint32_t size;
    uint8_t* bytes = readCache(path, key, &size);
    if (!bytes) return false;
    program->shaders[ztHINTS_STAGE_VERTEX] = newShader(ztSHADER_TYPE_VERTEX);
    program->shaders[ztHINTS_STAGE_FRAGMENT] = newShader(ztSHADER_TYPE_FRAGMENT);
    const ztSTATUS status = ztLoadGraphicsProgram(bytes, size, program->shaders, &program->state);
    free(bytes);
    if (status < 0) freeProgram(program);
    return status >= 0;
}

static void keepProgram(const char* path, uint64_t key, Program* program) {
    void* bytes = NULL;
    uint32_t size = 0;
    if (ztSaveGraphicsProgram(program->shaders, &program->state, &bytes, &size) >= 0)
        writeCache(path, key, bytes, size);
    (void)ztoOS_Free(NULL, bytes);
}

static ztUNIFORM* findUniform(const ztSHADER* shader, const char* name) {
    ztUNIFORM* uniform;
    check(ztSHADER_GetUniformByName(shader, name, (int32_t)strlen(name), &uniform), name);
    return uniform;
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

static void printProgram(const Program* program) {
    ztSHADER* vertex = program->shaders[ztHINTS_STAGE_VERTEX];
    ztATTRIBUTE* place;
    check(ztSHADER_GetAttributeByName(vertex, "place", 5, &place), "place");
    printf("place: r%d\n", place->inputIndex);
    const ztUNIFORM* size = findUniform(vertex, "size");
    if (size->physical >= 0)
        printf("size: c%d\n", size->physical);
    else if (size->blockIndex >= 0)
        printf("size: byte %d of #DefaultUBO\n", size->offset);
    else
        printf("size: read by no code, only by the driver\n");
    computeUniforms(vertex, program->state.hints->vsConstAddress / 4);
    const ztUNIFORM* picture = findUniform(program->shaders[ztHINTS_STAGE_FRAGMENT], "picture");
    printf("picture: sampler slot %d of the fragment stage\n", picture->physical);
    printf("%u bytes of states\n", program->state.stateBufferSize);
}

int main(int count, char** arguments) {
    describeChip(ztGetHWCaps());
    check(ztInitGLSLCaps(ztGetGLSLCaps()), "the limits");

    const uint64_t key = cacheKey(ztGetHWCaps(), "opengl", 6);
    const char* path = count > 1 ? arguments[1] : NULL;
    Program program = {0};
    ztSTATUS status = ztSTATUS_OK;
    if (!path || !loadProgram(path, key, &program)) {
        status = linkProgram(&program);
        if (path && status >= 0) keepProgram(path, key, &program);
    }
    if (status >= 0) printProgram(&program);
    freeProgram(&program);
    if (status < 0) fprintf(stderr, "the link fails with status %d\n", status);
    return status < 0;
}
