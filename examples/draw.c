/* A driver for Vulkan in small. It links two stages and prints what it must know to draw with them.
 * The program stays in the file that the first argument names, from which the next run takes it:
 *
 *     layout(set = 0, binding = 0) uniform Camera { vec4 scale; vec4 shift; } camera;
 *     layout(location = 0) in vec4 place;
 *     layout(location = 1) in vec2 corner;
 *     layout(location = 0) out vec2 texel;
 *     void main() { texel = corner; gl_Position = place * camera.scale + camera.shift; }
 *
 *     layout(set = 0, binding = 1) uniform sampler2D picture;
 *     layout(push_constant) uniform Paint { vec4 tint; } paint;
 *     layout(location = 0) in vec2 texel;
 *     layout(location = 0) out vec4 color;
 *     void main() { color = texture(picture, texel) * paint.tint; }
 */
#define _GNU_SOURCE
#include "builder.h"
#include "cache.h"
#include "chip.h"
#include "hep.h"

/* ---- the shaders, as the front end hands them over */

static NUR_Shader* newShader(uint32_t clientKind) {
    NUR_Shader* shader;
    if (tzcCreateShader(&shader, clientKind) < 0) exit(1);
    nurShaderSetClient(shader, NUR_CLIENT_VK);
    nurShaderSetLevel(shader, NUR_LEVEL_HIGH);
    return shader;
}

static NUR_Shader* buildVertexStage(void) {
    NUR_Shader* shader = newShader(TZC_CLIENT_SHADER_VERTEX);
    const uint32_t structId = addStruct(shader, "Camera");
    addMember(shader, structId, "scale", NUR_TYPE_FLOAT_X4, 0, 0);
    addMember(shader, structId, "shift", NUR_TYPE_FLOAT_X4, 16, 1);
    NUR_Symbol* camera = addBlock(shader, NUR_SYM_UBO, "camera", structId, 0);
    nurSymbolSetBinding(camera, 0, 0);

    const NUR_Symbol* place = addVarying(shader, "place", NUR_TYPE_FLOAT_X4, NUR_STORAGE_IN, 0);
    const NUR_Symbol* corner = addVarying(shader, "corner", NUR_TYPE_FLOAT_X2, NUR_STORAGE_IN, 1);
    const NUR_Symbol* texel = addVarying(shader, "texel", NUR_TYPE_FLOAT_X2, NUR_STORAGE_OUT, 0);
    /* A built-in has no location: its name says what it is. */
    const NUR_Symbol* position =
        addSymbol(shader, NUR_SYM_VARIABLE, "gl_Position", NUR_TYPE_FLOAT_X4, NUR_STORAGE_OUT,
                  NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED);
    const NUR_Symbol* scale = addValue(shader, "scale", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* shift = addValue(shader, "shift", NUR_TYPE_FLOAT_X4);

    NUR_Function* function;
    check(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function), "main");
    load(function, scale, camera, 0);
    load(function, shift, camera, 16);
    NUR_Inst* move = assign(function, NUR_OP_MOV, texel);
    readFrom(function, move->src[0], corner);
    NUR_Inst* mad = assign(function, NUR_OP_MAD, position);
    readFrom(function, mad->src[0], place);
    readFrom(function, mad->src[1], scale);
    readFrom(function, mad->src[2], shift);
    add(function, NUR_OP_RET, NUR_TYPE_UNKNOWN);
    return shader;
}

static NUR_Shader* buildFragmentStage(void) {
    NUR_Shader* shader = newShader(TZC_CLIENT_SHADER_FRAGMENT);
    NUR_Symbol* picture = addTexture(shader, "picture", NUR_TYPE_SAMPLER_2D);
    nurSymbolSetBinding(picture, 0, 1);
    const uint32_t structId = addStruct(shader, "Paint");
    addMember(shader, structId, "tint", NUR_TYPE_FLOAT_X4, 0, 0);
    NUR_Symbol* paint = addBlock(shader, NUR_SYM_UBO, "paint", structId, NUR_BLOCK_PUSH_CONSTANT);
    nurSymbolSetOffset(paint, 0);

    const NUR_Symbol* texel = addVarying(shader, "texel", NUR_TYPE_FLOAT_X2, NUR_STORAGE_IN, 0);
    const NUR_Symbol* color = addVarying(shader, "color", NUR_TYPE_FLOAT_X4, NUR_STORAGE_OUT, 0);
    const NUR_Symbol* read = addValue(shader, "read", NUR_TYPE_FLOAT_X4);
    const NUR_Symbol* tint = addValue(shader, "tint", NUR_TYPE_FLOAT_X4);

    NUR_Function* function;
    check(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function), "main");
    assign2(function, NUR_OP_TEXLD, read, picture, texel);
    load(function, tint, paint, 0);
    assign2(function, NUR_OP_MUL, color, read, tint);
    add(function, NUR_OP_RET, NUR_TYPE_UNKNOWN);
    return shader;
}

/* ---- what to draw with */

static const char* const kStages[] = {"vertex", "", "", "", "fragment", ""};

/* Constant register r of a stage is four states. */
static uint32_t constantState(const ztHINTS* hints, uint32_t stage, uint32_t reg) {
    const uint32_t address =
        stage == TZC_PEP_STAGE_VERTEX ? hints->vsConstAddress : hints->psConstAddress[0];
    return address / 4 + 4 * reg;
}

static void printLocation(const char* what, uint32_t stage, const TZC_CONST_HW_LOCATION* memory,
                          const ztHINTS* hints) {
    /* The code reads the buffer through its address, which goes into a constant register. */
    const TZC_CONST_HW_LOCATION* place = memory->memBase.location;
    printf("%s: its address goes into c%u.%c of the %s stage, state 0x%x\n", what, place->hwRegNo,
           "xyzw"[place->firstValidChannel], kStages[stage],
           constantState(hints, stage, place->hwRegNo) + place->firstValidChannel);
}

static void printSet(const TZC_PROG_VK_DESCRIPTOR_SET* set, const ztHINTS* hints) {
    char what[64];
    for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
        for (uint32_t i = 0; i < set->countOfUniformBuffers; ++i) {
            const TZC_PROG_VK_UNIFORM_BUFFER_ENTRY* buffer = &set->uniformBuffers[i];
            if (!(buffer->entry.activeStageMask >> stage & 1)) continue;
            snprintf(what, sizeof what, "uniform buffer %u", buffer->entry.binding.binding);
            printLocation(what, stage, &buffer->locations[stage], hints);
        }
        for (uint32_t i = 0; i < set->countOfCombined; ++i) {
            const TZC_PROG_VK_COMBINED_ENTRY* texture = &set->combined[i];
            if (!(texture->entry.activeStageMask >> stage & 1)) continue;
            printf("texture %u: sampler slot %u of the %s stage\n", texture->entry.binding.binding,
                   texture->stages[stage].sampler.hwSamplerSlot, kStages[stage]);
        }
    }
}

static void printRegister(const char* what, uint32_t location, const char* name,
                          const TZC_IO_REG_MAPPING* mapping) {
    const TZC_IO_CHANNEL_MAPPING* first = &mapping->ioChannelMapping[mapping->firstValidIoChannel];
    /* Built-in inputs, such as gl_InstanceID, have no location. */
    if (location == 0xffffffff)
        printf("%s: r%u.%c\n", name, first->hwRegNo, "xyzw"[first->hwChannel]);
    else
        printf("%s %u, %s: r%u\n", what, location, name, first->hwRegNo);
}

static void printInterface(const TZC_PROGRAM_EXECUTABLE_PROFILE* pep, const ztHINTS* hints) {
    for (uint32_t i = 0; i < pep->countOfAttributes; ++i) {
        const TZC_PROG_ATTRIBUTE_ENTRY* attribute = &pep->attributes[i];
        printRegister("attribute", attribute->locations[0], attribute->name, attribute->mapping);
    }
    for (uint32_t i = 0; i < pep->vk.countOfDescriptorSets; ++i)
        printSet(&pep->vk.descriptorSets[i], hints);
    for (uint32_t i = 0; i < pep->vk.countOfPushConstants; ++i) {
        const TZC_PROG_VK_PUSH_CONSTANT_ENTRY* range = &pep->vk.pushConstants[i];
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage)
            if (range->activeStageMask >> stage & 1)
                printLocation("push constants", stage, &range->locations[stage], hints);
    }
    for (uint32_t i = 0; i < pep->countOfFragOutputs; ++i) {
        const TZC_PROG_FRAGOUT_ENTRY* output = &pep->fragOutputs[i];
        printRegister("target", output->locations[0], output->name, output->mapping);
    }
}

static void printCode(const ztHW_CAPS* chip, const TZC_SHADER_EXECUTABLE_PROFILE* sep) {
    char line[256];
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, chip, tzcGetHint(&sep->exeHints, TZC_HINT_executeOnDual16), 1);
    for (uint32_t pc = 0; pc < sep->instCount; ++pc) {
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, NULL, NULL, line, sizeof line);
        tzcMC_DisassembleInst(&codec, &sep->machineCode[pc], pc, &dumper);
        printf("%.*s\n", (int)dumper.position, line);
    }
    tzcMC_EndCodec(&codec);
}

/* Each word of the buffer is a command's, for the command stream in front of the draw. */
static void printStates(const TZC_HW_PIPELINE_SHADERS_STATES* states) {
    printf("states:");
    for (uint32_t i = 0; i < states->stateBufferSize / 4; ++i)
        printf("%s%08x", i % 8 ? " " : "\n  ", states->stateBuffer[i]);
    printf("\n");
}

/* ---- the program, compiled or from the cache */

static ztSTATUS compileProgram(TZC_SYSTEM_CONTEXT* context, TZC_PROGRAM_RESOURCE_LAYOUT* layout,
                               TZC_PROGRAM_EXECUTABLE_PROFILE* pep) {
    TZC_PROGRAM_LINK_PARAM request = {0};
    request.clientApi = NUR_CLIENT_VK;
    request.systemContext = context;
    request.compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
    request.shaders[TZC_PEP_STAGE_VERTEX] = buildVertexStage();
    request.shaders[TZC_PEP_STAGE_FRAGMENT] = buildFragmentStage();
    request.resourceLayout = layout;
    const ztSTATUS status = tzcLinkProgram(&request, pep, NULL);
    (void)tzcDestroyShader(request.shaders[TZC_PEP_STAGE_VERTEX]);
    (void)tzcDestroyShader(request.shaders[TZC_PEP_STAGE_FRAGMENT]);
    return status;
}

static bool loadProgram(const char* path, uint64_t key, TZC_PROGRAM_EXECUTABLE_PROFILE* pep) {
    uint32_t size;
    uint8_t* bytes = readCache(path, key, &size);
    if (!bytes) return false;
    (void)tzcLoadEPFromBinary(TZC_EP_PROGRAM, bytes, size, pep);
    free(bytes);
    return tzcIsValidSEP(&pep->stages[TZC_PEP_STAGE_VERTEX]);
}

static void keepProgram(const char* path, uint64_t key, const TZC_PROGRAM_EXECUTABLE_PROFILE* pep) {
    uint8_t* bytes = NULL;
    const uint32_t size = tzcSaveEPToBinary(TZC_EP_PROGRAM, pep, &bytes, 0);
    if (size) writeCache(path, key, bytes, size);
    (void)ztoOS_Free(NULL, bytes);
}

/* They have addresses of video memory, so they are made anew in each process. */
static ztSTATUS makeStates(TZC_SYSTEM_CONTEXT* context, TZC_PROGRAM_EXECUTABLE_PROFILE* pep,
                           TZC_HW_PIPELINE_SHADERS_STATES* states) {
    TZC_HW_LINK_REQUEST request = {context, {NULL}};
    for (uint32_t stage = 0; stage < TZC_HW_STAGE_COUNT; ++stage)
        if (tzcIsValidSEP(&pep->stages[stage])) request.stages[stage] = &pep->stages[stage];
    return tzcProgramHwShaderStages(&request, states, 0);
}

int main(int count, char** arguments) {
    /* Once in a process. */
    describeChip(ztGetHWCaps());
    if (ztInitGLSLCaps(ztGetGLSLCaps()) < 0) return 1;

    /* Once for each context of the driver. */
    uint32_t nextAddress = 0x100000;
    TZC_HW_CONFIG chip = {*ztGetHWCaps(), NULL};
    if (tzcCreatePrivateData(NULL, &chip.privateData) < 0) return 1;
    TZC_SYSTEM_CONTEXT context = {&chip, &nextAddress, allocateVideoMemory, freeVideoMemory};

    /* For each program. The layout has all that the application binds, whether it is used or not.
     */
    const uint32_t vertex = 1 << TZC_PEP_STAGE_VERTEX, fragment = 1 << TZC_PEP_STAGE_FRAGMENT;
    const TZC_PROGRAM_BINDING bindings[] = {
        {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1}, vertex},
        {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 1, 1}, fragment}};
    const TZC_PROGRAM_DESCRIPTOR_SET set = {2, bindings};
    const TZC_PROGRAM_PUSH_CONST_RANGE range = {{0, 16}, fragment};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {1, &set, 1, &range};

    /* This driver knows one program. Others hash the bytes that tzcSaveShaderToBinary gives for
     * each shader, and the layout that they were given. */
    const uint64_t key = cacheKey(&chip.caps, "draw", 4);
    const char* path = count > 1 ? arguments[1] : NULL;

    TZC_PROGRAM_EXECUTABLE_PROFILE pep;
    TZC_HW_PIPELINE_SHADERS_STATES states;
    (void)tzcInitializePEP(&pep);
    if (tzcInitializeHwPipelineShadersStates(&context, &states) < 0) return 1;
    ztSTATUS status = ztSTATUS_OK;
    if (!path || !loadProgram(path, key, &pep)) {
        status = compileProgram(&context, &layout, &pep);
        if (path && status >= 0) keepProgram(path, key, &pep);
    }
    if (status >= 0) status = makeStates(&context, &pep, &states);
    if (status >= 0) {
        printInterface(&pep, &states.hints);
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
            if (!tzcIsValidSEP(&pep.stages[stage])) continue;
            printf("%s stage:\n", kStages[stage]);
            printCode(&chip.caps, &pep.stages[stage]);
        }
        printStates(&states);
    }

    /* Also after a failure. */
    (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
    (void)tzcFinalizePEP(&pep);
    (void)tzcDestroyPrivateData(NULL, chip.privateData);
    if (status < 0) fprintf(stderr, "the link fails with status %d\n", status);
    return status < 0;
}
