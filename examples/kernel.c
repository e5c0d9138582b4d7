/* A driver for OpenCL in small. It compiles a kernel and prints what it must know to run it:
 *
 *     kernel __attribute__((reqd_work_group_size(64, 1, 1)))
 *     void scale(global uint* results, uint factor) {
 *         local uint scaled[64];
 *         scaled[get_local_id(0)] = get_global_id(0) * factor;
 *         barrier(CLK_LOCAL_MEM_FENCE);
 *         results[get_global_id(0)] = scaled[63 - get_local_id(0)];
 *     }
 */
#include "builder.h"
#include "chip.h"

/* An argument is a uniform that has its number. One that points somewhere holds an address. */
static NUR_Symbol* addArgument(NUR_Shader* shader, const char* name, uint32_t typeId,
                               uint32_t number, uint32_t addressSpace) {
    NUR_Symbol* argument =
        addSymbol(shader, NUR_SYM_UNIFORM, name, typeId, NUR_UNIFORM_PLAIN, NUR_UNIFLAG_USED);
    argument->uniform->bindingKey = number;
    argument->uniform->isPointer = addressSpace != NUR_ADDRSPACE_NONE;
    argument->addressSpace = addressSpace;
    return argument;
}

static const NUR_Symbol* addInput(NUR_Shader* shader, const char* name) {
    return addSymbol(shader, NUR_SYM_VARIABLE, name, NUR_TYPE_UINT_X3, NUR_STORAGE_IN,
                     NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED);
}

static void findOffset(NUR_Function* function, const NUR_Symbol* offset, const NUR_Symbol* id) {
    NUR_Inst* bytes = assign(function, NUR_OP_MUL, offset);
    readPart(function, bytes->src[0], id, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
    NUR_Operand_SetImmediateUint(bytes->src[1], sizeof(uint32_t));
}

static NUR_Shader* buildKernel(void) {
    NUR_Shader* shader;
    if (tzcCreateShader(&shader, TZC_CLIENT_SHADER_COMPUTE) < 0) exit(1);
    /* Shaders of this client get registers for their variables; the API makes it a kernel. */
    nurShaderSetClient(shader, NUR_CLIENT_VK);
    nurShaderSetApi(shader, NUR_API_CL, 0x01020000);
    nurShaderSetLevel(shader, NUR_LEVEL_HIGH);
    nurShaderSetWorkGroupSize(shader, 64, 1, 1);

    const NUR_Symbol* results =
        addArgument(shader, "results", NUR_TYPE_UINT, 0, NUR_ADDRSPACE_GLOBAL);
    const NUR_Symbol* factor = addArgument(shader, "factor", NUR_TYPE_UINT, 1, NUR_ADDRSPACE_NONE);
    /* One block holds all that a work group shares. */
    NUR_Symbol* scaled = addSymbol(shader, NUR_SYM_BUFFER, "scaled", NUR_TYPE_UINT, 0,
                                   NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED);
    nurSymbolSetSharedMemory(shader, scaled, 64 * sizeof(uint32_t));
    const NUR_Symbol* globalId = addInput(shader, "gl_GlobalInvocationID");
    const NUR_Symbol* localId = addInput(shader, "gl_LocalInvocationID");
    const NUR_Symbol* globalOffset = addValue(shader, "globalOffset", NUR_TYPE_UINT);
    const NUR_Symbol* localOffset = addValue(shader, "localOffset", NUR_TYPE_UINT);
    const NUR_Symbol* value = addValue(shader, "value", NUR_TYPE_UINT);
    const NUR_Symbol* unused = addValue(shader, "unused", NUR_TYPE_UINT);

    /* The code stands in main, whatever the kernel is called. */
    NUR_Function* function;
    check(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function), "main");
    findOffset(function, globalOffset, globalId);
    findOffset(function, localOffset, localId);
    NUR_Inst* product = assign(function, NUR_OP_MUL, value);
    readPart(function, product->src[0], globalId, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
    readFrom(function, product->src[1], factor);
    store(function, unused, scaled, localOffset, value);
    add(function, NUR_OP_BARRIER, NUR_TYPE_UNKNOWN);
    NUR_Inst* turn = assign(function, NUR_OP_SUB, localOffset);
    NUR_Operand_SetImmediateUint(turn->src[0], 63 * sizeof(uint32_t));
    readFrom(function, turn->src[1], localOffset);
    assign2(function, NUR_OP_LOAD, value, scaled, localOffset);
    store(function, unused, results, globalOffset, value);
    add(function, NUR_OP_RET, NUR_TYPE_UNKNOWN);

    /* The profile describes the arguments only of a function that is known as a kernel. */
    static NUR_KernelInfo info;
    shader->kernelFunction = function;
    function->kernelInfo = &info;
    return shader;
}

/* The driver writes a value that has several components into one channel after the other. */
static void printPlace(const TZC_CONST_SUB_ARRAY_MAPPING* value, const ztHINTS* hints) {
    const TZC_CONST_HW_LOCATION* place = &value->hwFirstConstLoc;
    if (place->hwAccessMode == TZC_CONST_ACCESS_MEMORY) { /* constant registers have run short */
        printf(": byte %u of the default block\n", place->memOffset);
        return;
    }
    const uint32_t channel = place->firstValidChannel;
    const uint32_t state = hints->psConstAddress[0] / 4 + 4 * place->hwRegNo + channel;
    printf(": c%u.%c, state 0x%x\n", place->hwRegNo, "xyzw"[channel], state);
}

/* The chip fills the first registers of each work item with those ids that the code reads. */
static void printIds(const TZC_IO_MAPPING_TABLE* inputs) {
    for (uint32_t i = 0; i < inputs->countOfIoRegMapping; ++i) {
        if (!(inputs->ioIndexMask >> i & 1)) continue;
        const TZC_IO_REG_MAPPING* input = &inputs->ioRegMappings[i];
        const TZC_IO_CHANNEL_MAPPING* id = &input->ioChannelMapping[input->firstValidIoChannel];
        const char* name = id->ioUsage == TZC_IO_USAGE_THREADID          ? "global id"
                           : id->ioUsage == TZC_IO_USAGE_THREADIDINGROUP ? "local id"
                                                                         : "id of the work group";
        printf("%s: r%u\n", name, id->hwRegNo);
    }
}

static void printKernel(const TZC_KERNEL_EXECUTABLE_PROFILE* kep, const ztHINTS* hints) {
    for (uint32_t i = 0; i < kep->countOfConstants; ++i) {
        const TZC_KEP_CONSTANT_ARGUMENT* constant = &kep->constants[i];
        const TZC_KEP_ARGUMENT* argument = &kep->arguments[constant->number];
        printf("argument %u, %s %s", constant->number, argument->typeName, argument->name);
        printPlace(constant->value, hints);
    }
    /* What no argument says, but the driver knows at each launch. */
    const TZC_STATIC_PRIV_MAPPING_TABLE* own = &kep->sep.staticPrivMapping;
    for (uint32_t i = 0; i < own->countOfPrivConstantMapping; ++i) {
        const TZC_PRIV_CONST_MAPPING* value = &own->privConstantMappings[i];
        if (value->privConstKind == TZC_PRIV_CONST_NUM_GROUPS)
            printf("work groups in x, y and z");
        else
            printf("value of kind %u", value->privConstKind);
        printPlace(value->location.subArray, hints);
    }
    printIds(&kep->sep.inputMapping.perVertex);
    printf("%u instructions, %u registers\n", kep->sep.instCount, kep->sep.tempRegCount);
}

int main(void) {
    describeChip(ztGetHWCaps());
    if (ztInitGLSLCaps(ztGetGLSLCaps()) < 0) return 1;
    uint32_t nextAddress = 0x100000;
    TZC_HW_CONFIG chip = {*ztGetHWCaps(), NULL};
    if (tzcCreatePrivateData(NULL, &chip.privateData) < 0) return 1;
    TZC_SYSTEM_CONTEXT context = {&chip, &nextAddress, allocateVideoMemory, freeVideoMemory};

    TZC_COMPILE_PARAM request = {0};
    request.clientApi = NUR_CLIENT_CL;
    request.systemContext = &context;
    request.compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
    request.shader = buildKernel();

    TZC_KERNEL_EXECUTABLE_PROFILE kep;
    TZC_HW_PIPELINE_SHADERS_STATES states;
    if (tzcInitializeHwPipelineShadersStates(&context, &states) < 0) return 1;
    const ztSTATUS status = tzcCreateKernel(&request, &kep, &states);
    if (status >= 0) {
        printKernel(&kep, &states.hints);
        printf("%u bytes of states\n", states.stateBufferSize);
    }

    (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
    (void)tzcFinalizeKEP(&kep);
    (void)tzcDestroyShader(request.shader);
    (void)tzcDestroyPrivateData(NULL, chip.privateData);
    if (status < 0) fprintf(stderr, "the compile fails with status %d\n", status);
    return status < 0;
}
