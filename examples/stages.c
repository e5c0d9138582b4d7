/* Links the shaders that opengl.c does without. A program with all five stages cuts each triangle
 * of the application into smaller ones, and gives each of these a colour of its own:
 *
 *     vertex      in vec4 place;  void main() { gl_Position = place; }
 *
 *     control     layout(vertices = 3) out;
 *                 void main() {
 *                     gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
 *                     gl_TessLevelOuter = float[](4, 4, 4, 4);  gl_TessLevelInner = float[](4, 4);
 *                 }
 *     evaluation  layout(triangles) in;
 *                 void main() {
 *                     gl_Position = gl_in[0].gl_Position * gl_TessCoord.x +
 *                         gl_in[1].gl_Position * gl_TessCoord.y +
 *                         gl_in[2].gl_Position * gl_TessCoord.z;
 *                 }
 *     geometry    layout(triangles) in;  layout(triangle_strip, max_vertices = 3) out;
 *                 out vec4 shade;
 *                 void main() {
 *                     for (int i = 0; i < 3; ++i) {
 *                         gl_Position = gl_in[i].gl_Position;  shade = gl_in[0].gl_Position;
 *                         EmitVertex();
 *                     }
 *                 }
 *     fragment    in vec4 shade;  out vec4 color;  void main() { color = shade; }
 *
 * And a compute shader makes an image half as bright:
 *
 *     layout(local_size_x = 8, local_size_y = 8) in;  layout(rgba8) uniform image2D picture;
 *     void main() {
 *         ivec2 texel = ivec2(gl_GlobalInvocationID.xy);
 *         imageStore(picture, texel, imageLoad(picture, texel) * 0.5);
 *     }
 */
#include "chip.h"
#include "legacy.h"

/* The library takes no instruction here, so a source belongs to the one that addOpcode added last.
   The calls that follow an addOpcode must therefore stand in the order of its operands. */
static void readTemp(ztSHADER* shader, uint32_t temp) {
    check(ztSHADER_AddSource(shader, ztSL_KIND_TEMP, temp, ztSL_SWIZZLE_XYZW, ztSL_FLOAT,
                             ztPRECISION_HIGH),
          "a temp");
}

/* The format is a parameter because not all inputs are floats: gl_InvocationID is read as ztSL_INT
   and #global_id as ztSL_UINT. As in readTemp, the source goes to the latest instruction. */
static void readInput(ztSHADER* shader, const ztATTRIBUTE* input, uint32_t swizzle,
                      uint32_t format) {
    check(ztSHADER_AddSourceAttributeFormatted(shader, input, swizzle, 0, format), input->name);
}

/* The position of one vertex of the primitive: the flag says that each has one. */
static ztATTRIBUTE* addPositions(ztSHADER* shader) {
    /* The type is that of a single vertex. Which vertex is meant is said only by the second source
       of the ATTR_LD that reads the input. */
    ztATTRIBUTE* positions = addInput(shader, "gl_in.gl_Position", ztTYPE_FLOAT_X4);
    positions->flags |= ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY;
    return positions;
}

/* Copies the position of one vertex into a temp. The vertex is a constant that is known when the
   shader is built, so this serves loops that are unrolled here; the control stage, whose index is
   gl_InvocationID, writes out its own ATTR_LD. */
static void loadPosition(ztSHADER* shader, uint32_t temp, const ztATTRIBUTE* positions,
                         int32_t vertex) {
    addOpcode(shader, ztSL_ATTR_LD, temp, ztSL_ENABLE_XYZW);
    readInput(shader, positions, ztSL_SWIZZLE_XYZW, ztSL_FLOAT);
    /* The constant is handed over by address together with its format, so the bits of the int32_t
       count as an integer and not as a float. */
    check(ztSHADER_AddSourceConstantFormatted(shader, &vertex, ztSL_INT), "a vertex");
}

static ztSHADER* buildVertexStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_VERTEX);
    const ztATTRIBUTE* place = addInput(shader, "place", ztTYPE_FLOAT_X4);
    /* The call of addOutput is an argument, so the output exists before the MOV that writes its
       temp. */
    addOpcode(shader, ztSL_MOV, addOutput(shader, "gl_Position", ztTYPE_FLOAT_X4),
              ztSL_ENABLE_XYZW);
    readInput(shader, place, ztSL_SWIZZLE_XYZW, ztSL_FLOAT);
    return shader;
}

/* Each element has a record with a temp of its own, and the patch has them once. */
static void addLevels(ztSHADER* shader, const char* name, uint32_t count) {
    /* The temps of the elements follow one another: if the first is temp 5, gl_TessLevelOuter[2]
       is written to temp 7. */
    const uint32_t temps = ztSHADER_NewTempRegs(shader, count, ztTYPE_FLOAT);
    ztOUTPUT* first;
    check(ztSHADER_AddOutputWithLocation(shader, name, ztTYPE_FLOAT, ztPRECISION_HIGH, 1, count,
                                         temps, ztINTERPOLATE_SMOOTH, -1, -1, 0, 0, &first),
          name);
    for (uint32_t i = 0; i < count; ++i) {
        check(ztSHADER_AddOutputIndexed(shader, name, i, temps + i), name);
        /* This counts on the records of one array lying side by side from first->index on. The
           flag has to be set on each of them, not just on the first. */
        shader->outputs[first->index + i]->flags |= ztOUTPUT_FLAG_PER_PATCH;
        addOpcode(shader, ztSL_MOV, temps + i, ztSL_ENABLE_X);
        check(ztSHADER_AddSourceConstant(shader, 4.0f), "a level");
    }
}

/* Hands each vertex of the patch on unchanged and sets all levels to 4. The load and the store
   both take gl_InvocationID as their index, so each invocation touches only its own vertex. */
static ztSHADER* buildControlStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_TCS);
    /* The stage runs once for each output vertex, so gl_InvocationID goes from 0 to 2. */
    shader->layout.tcs.outputVertices = 3;
    const ztATTRIBUTE* positions = addPositions(shader);
    const ztATTRIBUTE* own = addInput(shader, "gl_InvocationID", ztTYPE_INT);
    const uint32_t output = addOutput(shader, "gl_Position", ztTYPE_FLOAT_X4);
    /* Index 0 is gl_Position only because it is the first output added. An output added before it
       would get the flag in its place. */
    shader->outputs[0]->flags |= ztOUTPUT_FLAG_PER_VERTEX_ARRAY;
    const uint32_t position = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT_X4);
    addOpcode(shader, ztSL_ATTR_LD, position, ztSL_ENABLE_XYZW);
    readInput(shader, positions, ztSL_SWIZZLE_XYZW, ztSL_FLOAT);
    readInput(shader, own, ztSL_SWIZZLE_XXXX, ztSL_INT);
    addOpcode(shader, ztSL_ATTR_ST, output, ztSL_ENABLE_XYZW);
    readTemp(shader, position);
    readInput(shader, own, ztSL_SWIZZLE_XXXX, ztSL_INT);
    /* In a triangle only the first three outer levels and the first inner level have an effect.
       The others are set because the source above sets them. */
    addLevels(shader, "gl_TessLevelOuter", 4);
    addLevels(shader, "gl_TessLevelInner", 2);
    return shader;
}

/* Weighs the three corners with gl_TessCoord and adds them up. The loop runs while the shader is
   built, so the shader itself has no branch. */
static ztSHADER* buildEvaluationStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_TES);
    shader->layout.tes.primitiveMode = NUR_TESS_TRIANGLES;
    /* The source above names neither spacing nor ordering; these two are what GLSL takes by
       default. */
    shader->layout.tes.vertexSpacing = NUR_TESS_EQUAL;
    shader->layout.tes.ordering = NUR_TESS_COUNTER_CLOCKWISE;
    const ztATTRIBUTE* positions = addPositions(shader);
    const ztATTRIBUTE* weights = addInput(shader, "gl_TessCoord", ztTYPE_FLOAT_X3);
    const uint32_t sum = addOutput(shader, "gl_Position", ztTYPE_FLOAT_X4);
    const uint32_t part = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT_X4);
    /* Each swizzle spreads one weight over all four components, so that one MUL scales a whole
       position. */
    static const uint32_t kWeights[] = {ztSL_SWIZZLE_XXXX, ztSL_SWIZZLE_YYYY, ztSL_SWIZZLE_ZZZZ};
    for (int32_t vertex = 0; vertex < 3; ++vertex) {
        loadPosition(shader, part, positions, vertex);
        /* The first product goes straight to sum, which therefore needs no zero to start from.
           Later ones go to part and are then added. With weights (0.5, 0.25, 0.25), sum holds half
           of corner 0, then gains a quarter of corner 1 and a quarter of corner 2. */
        addOpcode(shader, ztSL_MUL, vertex ? part : sum, ztSL_ENABLE_XYZW);
        readTemp(shader, part);
        readInput(shader, weights, kWeights[vertex], ztSL_FLOAT);
        if (!vertex) continue;
        addOpcode(shader, ztSL_ADD, sum, ztSL_ENABLE_XYZW);
        readTemp(shader, sum);
        readTemp(shader, part);
    }
    return shader;
}

/* All outputs are written for each vertex: behind an EMIT_VERTEX none has a value. */
static ztSHADER* buildGeometryStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_GEOMETRY);
    shader->layout.geometry.invocations = 1;
    /* This must cover the EMIT_VERTEX instructions of the loop below, which adds three. */
    shader->layout.geometry.maxVertices = 3;
    shader->layout.geometry.inputPrimitive = NUR_GEOMETRY_TRIANGLES;
    shader->layout.geometry.outputPrimitive = NUR_GEOMETRY_TRIANGLE_STRIP;
    const ztATTRIBUTE* positions = addPositions(shader);
    const uint32_t position = addOutput(shader, "gl_Position", ztTYPE_FLOAT_X4);
    const uint32_t shade = addOutput(shader, "shade", ztTYPE_FLOAT_X4);
    for (int32_t vertex = 0; vertex < 3; ++vertex) {
        /* Both loads write directly to the temps of the outputs, so no MOV is needed. The shade
           comes from vertex 0 each time, which gives the whole triangle one colour even though the
           fragment stage interpolates it. */
        loadPosition(shader, position, positions, vertex);
        loadPosition(shader, shade, positions, 0);
        /* The instruction has neither target nor sources, hence the zeros. Nothing ends the strip
           explicitly, as the end of a geometry shader completes it. */
        addOpcode(shader, ztSL_EMIT_VERTEX, 0, 0);
    }
    return shader;
}

static ztSHADER* buildFragmentStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_FRAGMENT);
    /* Name and type are those of the output that the geometry stage writes. */
    const ztATTRIBUTE* shade = addInput(shader, "shade", ztTYPE_FLOAT_X4);
    addOpcode(shader, ztSL_MOV, addOutput(shader, "color", ztTYPE_FLOAT_X4), ztSL_ENABLE_XYZW);
    readInput(shader, shade, ztSL_SWIZZLE_XYZW, ztSL_FLOAT);
    return shader;
}

/* Reads a texel, halves it and writes it back to the same place, so a channel of 0.8 becomes 0.4.
   One temp carries the value all the way. */
static ztSHADER* buildComputeStage(void) {
    ztSHADER* shader = newShader(ztSHADER_TYPE_COMPUTE);
    shader->layout.compute.localSize[0] = shader->layout.compute.localSize[1] = 8;
    shader->layout.compute.localSize[2] = 1;
    const ztATTRIBUTE* id = addInput(shader, "#global_id", ztTYPE_UINT_X3);
    int16_t position;
    ztUNIFORM* picture;
    check(ztSHADER_AddUniformEx1(shader, "picture", ztTYPE_IMAGE_2D, ztPRECISION_HIGH, -1, 0, -1, 0,
                                 NULL, ztUNIFORM_NORMAL, 0, -1, -1, ztIMAGE_RGBA8, &position,
                                 &picture),
          "picture");
    const uint32_t texel = ztSHADER_NewTempRegs(shader, 1, ztTYPE_FLOAT_X4);
    addOpcode(shader, ztSL_IMAGE_RD, texel, ztSL_ENABLE_XYZW);
    check(ztSHADER_AddSourceUniform(shader, picture, ztSL_SWIZZLE_XYZW, 0), "picture");
    /* Only x and y of the id choose the texel; the swizzle repeats y where z would stand. */
    readInput(shader, id, ztSL_SWIZZLE_XYYY, ztSL_UINT);
    addOpcode(shader, ztSL_MUL, texel, ztSL_ENABLE_XYZW);
    readTemp(shader, texel);
    check(ztSHADER_AddSourceConstant(shader, 0.5f), "0.5");
    addOpcode(shader, ztSL_IMAGE_WR, texel, ztSL_ENABLE_XYZW); /* the target is what is stored */
    check(ztSHADER_AddSourceUniform(shader, picture, ztSL_SWIZZLE_XYZW, 0), "picture");
    readInput(shader, id, ztSL_SWIZZLE_XYYY, ztSL_UINT);
    return shader;
}

/* The application draws patches of three vertices, which no shader says. */
static void setPatchSize(ztSHADER* control) {
    /* The 3 has to agree with the patches that the application draws. main calls this before
       linkStages, so that the link sees the control stage with its patch size. */
    ztPATCH_DIRECTIVE* list = NULL;
    check(ztCreateTcsInputMismatch(3, &list), "the size of a patch");
    check(ztSHADER_DynamicPatch(control, list), "the control stage");
    check(ztDestroyPatchDirective(&list), "a directive");
}

static void linkStages(int32_t count, ztSHADER** shaders, ztPROGRAM_STATE* state) {
    /* The builders here leave their shaders unpacked, unlike those of opengl.c, so each is packed
       before the link. */
    for (int32_t i = 0; i < count; ++i) check(ztSHADER_Pack(shaders[i]), "a stage");
    /* ztLINK_FOLD_LTC, which opengl.c passes, is left out: nothing here would compute the uniforms
       that it leaves to the driver. */
    const uint32_t flags = ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE;
    check(ztLinkProgram(count, shaders, flags, NULL, state), "the link");
}

/* Afterwards the shaders and the state must not be read, so main prints what it needs from them
   first. */
static void freeStages(int32_t count, ztSHADER** shaders, ztPROGRAM_STATE* state) {
    check(ztFreeProgramState(state), "the state");
    for (int32_t i = 0; i < count; ++i) check(ztSHADER_Destroy(shaders[i]), "a shader");
}

int main(void) {
    ztHW_CAPS* chip = ztGetHWCaps();
    describeChip(chip);
    /* The features are added after describeChip has filled in the chip, and before the limits are
       set up and any shader is built or linked. */
    ztHW_SetFeature(chip, TZC_HW_TESSELLATION, 1);
    ztHW_SetFeature(chip, TZC_HW_GEOMETRY, 1);
    ztHW_SetFeature(chip, TZC_HW_IMAGE_INSTS, 1);
    check(ztInitGLSLCaps(ztGetGLSLCaps()), "the limits");

    /* The stages stand in the order of the pipeline, and setPatchSize relies on the control stage
       being at index 1. C does not fix the order in which the initialisers run, but each builder
       works on a shader of its own. */
    ztSHADER* stages[] = {buildVertexStage(), buildControlStage(), buildEvaluationStage(),
                          buildGeometryStage(), buildFragmentStage()};
    setPatchSize(stages[1]);
    ztPROGRAM_STATE drawing = {0};
    linkStages(5, stages, &drawing);
    printf("place: r%d\n", stages[0]->attributes[0]->inputIndex);
    printf("%u bytes of states to draw\n", drawing.stateBufferSize);
    freeStages(5, stages, &drawing);

    /* A compute shader is a program by itself, so it gets its own link and state. */
    ztSHADER* compute = buildComputeStage();
    ztPROGRAM_STATE dispatch = {0};
    linkStages(1, &compute, &dispatch);
    printf("picture: c%d gets what describes the image\n", compute->uniforms[0]->physical);
    printf("%u x %u invocations in a group\n", dispatch.hints->workGroupSizeX,
           dispatch.hints->workGroupSizeY);
    printf("%u bytes of states to compute\n", dispatch.stateBufferSize);
    freeStages(1, &compute, &dispatch);
    return 0;
}
