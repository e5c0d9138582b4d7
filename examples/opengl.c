/* A driver for OpenGL ES in small. It links two shaders and prints what it must know to draw:
 *
 *     in vec4 place;  uniform vec4 scale;  out vec2 spot;
 *     void main() { gl_Position = place * scale;  spot = place.xy; }
 *
 *     in vec2 spot;  uniform sampler2D picture;  out vec4 color;
 *     void main() { color = texture(picture, spot); }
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

int main(void) {
    describeChip(ztGetHWCaps());
    check(ztInitGLSLCaps(ztGetGLSLCaps()), "the limits");

    ztSHADER* vertex = newShader(ztSHADER_TYPE_VERTEX);
    const ztATTRIBUTE* place = addInput(vertex, "place", ztTYPE_FLOAT_X4);
    ztUNIFORM* scale = addUniform(vertex, "scale", ztTYPE_FLOAT_X4);
    addOpcode(vertex, ztSL_MUL, addOutput(vertex, "gl_Position", ztTYPE_FLOAT_X4),
              ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceAttribute(vertex, place, ztSL_SWIZZLE_XYZW, 0), "place");
    check(ztSHADER_AddSourceUniform(vertex, scale, ztSL_SWIZZLE_XYZW, 0), "scale");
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
    const uint32_t flags =
        ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE | ztLINK_CUT_UNIFORM_ARRAYS;
    const ztSTATUS status = ztLinkShaders(vertex, fragment, flags, &program);
    if (status >= 0) {
        printf("place: r%d\n", place->inputIndex);
        const uint32_t channel = scale->swizzle & 3; /* of its first component */
        printf("scale: c%d.%c of the vertex stage, state 0x%x\n", scale->physical, "xyzw"[channel],
               program.hints->vsConstAddress / 4 + 4 * scale->physical + channel);
        printf("picture: sampler slot %d of the fragment stage\n", picture->physical);
        printf("%u bytes of states\n", program.stateBufferSize);
    }

    (void)ztFreeProgramState(&program);
    (void)ztSHADER_Destroy(vertex);
    (void)ztSHADER_Destroy(fragment);
    if (status < 0) fprintf(stderr, "the link fails with status %d\n", status);
    return status < 0;
}
