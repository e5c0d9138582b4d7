// The life of a legacy shader, and the memories that it owns.
#include "legacy/shader/shader.h"

#include <atomic>

#include "legacy/shader/code/builder.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "tzc/debuginfo.h"
#include "tzc/hints.h"
#include "tzc/nur/nur.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Passes and options take 0 for a shader without a number.
std::atomic<uint32_t> nextShaderId = 1;

// From here on the shader's samplers are numbered, until a link gives them their places.
uint32_t firstSampler(const ztHW_CAPS* caps, uint32_t type) {
    // Compute and OpenCL shaders come here too: every type but the vertex shader counts from the
    // fragment stage's base.
    if (type != ztSHADER_TYPE_VERTEX) return caps->stageSamplerBase[ztHINTS_STAGE_FRAGMENT];
    if (ztHW_HasFeature(caps, TZC_HW_SAMPLER_BASE_STATES)) return 0;
    return caps->stageSamplerBase[ztHINTS_STAGE_VERTEX];
}

// Releases each record with what hangs on it, then the array, and sets its size and count to 0.
// The two `requires` tests let one template serve records with members, with arrayLengths, with
// both or with neither. Null slots are passed over.
template <class Record>
void freeMembers(Record**& array, uint32_t& size, uint32_t& count) {
    for (Record*& record : std::span(array, count)) {
        if (!record) continue;
        if constexpr (requires { record->members; }) sl::release(record->members);
        if constexpr (requires { record->arrayLengths; }) sl::release(record->arrayLengths);
        sl::release(record);
    }
    sl::release(array);
    size = count = 0;
}

// Tries the slot that the record's own index names, and searches the whole array only when that
// fails. The index alone proves nothing, as it may belong to another array: with index 7 and a
// count of 5 the first test reads no slot, and the search decides. The record must not be null.
template <class Record>
bool isAmong(const Record* record, Record* const* array, uint32_t count) {
    if (record->index < count && array[record->index] == record) return true;
    return std::find(array, array + count, record) != array + count;
}

// Each routine goes before the arrays, since routinesOf needs them for its walk. The counts drop
// to 0 with the arrays, so a second clean-up finds nothing to free.
void freeRoutines(ztSHADER* shader) {
    for (ztFUNCTION* routine : routinesOf(shader)) sl::freeRoutine(shader, routine);
    sl::release(shader->functions);
    sl::release(shader->kernelFunctions);
    shader->functionArraySize = shader->functionCount = 0;
    shader->kernelFunctionArraySize = shader->kernelFunctionCount = 0;
    shader->functionLabelCount = 0;
}

void freeInterface(ztSHADER* shader) {
    sl::freeFeedback(shader);
    freeMembers(shader->attributes, shader->attributeArraySize, shader->attributeCount);
    // These slots lie in the shader itself, so their records are released but no array is.
    for (ztATTRIBUTE*& input : shader->builtinInputs) sl::release(input);
    shader->builtinInputCount = 0;
    freeMembers(shader->uniforms, shader->uniformArraySize, shader->uniformCount);
    freeMembers(shader->variables, shader->variableArraySize, shader->variableCount);
    freeMembers(shader->outputs, shader->outputArraySize, shader->outputCount);
    freeMembers(shader->uniformBlocks, shader->uniformBlockArraySize, shader->uniformBlockCount);
    freeMembers(shader->storageBlocks, shader->storageBlockArraySize, shader->storageBlockCount);
    freeMembers(shader->ioBlocks, shader->ioBlockArraySize, shader->ioBlockCount);
    sl::release(shader->inputLocations);
    sl::release(shader->outputLocations);
    shader->inputLocationArraySize = shader->inputLocationCount = 0;
    shader->outputLocationArraySize = shader->outputLocationCount = 0;
    // Back to the -1 that ztSHADER_Construct sets, because 0 would be an index like any other.
    shader->defaultUboIndex = shader->constantUboIndex = -1;
    shader->constantUboRegisters = shader->constantUboPassBytes = 0;
    sl::release(shader->constantUboData);
}

void freeCode(ztSHADER* shader) {
    sl::freeLabels(shader);
    sl::release(shader->code);
    sl::release(shader->instructionMoveMap);
    // The position and the state of building describe the code just released, so they return to
    // the start along with it.
    shader->codeCount = shader->lastInstruction = 0;
    shader->instructionState = ztBUILD_NOTHING;
    sl::freeList(shader->ltcCodeUniformIndex);
    sl::release(shader->ltcExpressions);
    sl::release(shader->ltcValues);
    shader->ltcUniformCount = shader->ltcUniformBegin = shader->ltcInstructionCount = 0;
    for (ztINDEX_LIST*& list : shader->codeIndexLists) sl::freeList(list);
}

// Keeps so many bytes of the buffer and puts the new ones behind them. A zero follows, for text.
template <class Byte>
ztSTATUS splice(Byte*& buffer, uint32_t& size, uint32_t kept, const void* bytes, uint32_t count) {
    // The sum is taken in 64 bits: 0xffffffff kept bytes and one more would wrap to 0 in 32 bits
    // and pass the test below.
    const uint64_t total = uint64_t{kept} + count;
    if (total > UINT32_MAX) return ztSTATUS_OUT_OF_MEMORY;
    char* spliced = nullptr;
    // Keeping 3 bytes and adding 4 allocates 8 and reports 7. Nothing here writes the closing
    // zero, so allocate has to give cleared memory. With a total of 0 the buffer ends null. A
    // failure returns before the old buffer is touched.
    if (total) TZC_TRY(sl::allocate(total + 1, &spliced));
    if (kept && buffer) std::memcpy(spliced, buffer, kept);
    // Without bytes the new part stays zero, which lets a caller reserve room and fill it later.
    if (count && bytes) std::memcpy(spliced + kept, bytes, count);
    // Released only after both copies, so `bytes` may even point into the old buffer.
    sl::release(buffer);
    buffer = spliced;
    size = static_cast<uint32_t>(total);
    return ztSTATUS_OK;
}

// Room is made first, so a failure leaves the count as it was. Location 4 with `more` 3 appends 4,
// 5, 6; location -1 appends -1 three times, as it marks no place to count on from.
ztSTATUS addLocations(int32_t*& array, uint32_t& size, uint32_t& count, int32_t location,
                      uint32_t more) {
    TZC_TRY(sl::makeRoom(array, size, count, more));
    for (uint32_t i = 0; i < more; ++i)
        array[count++] = location == -1 ? -1 : static_cast<int32_t>(location + i);
    return ztSTATUS_OK;
}

}  // namespace

namespace tzc::sl {

// The null test guards only the read of arrayLengths; release itself is also called with a null
// pointer.
void freeRecord(ztUNIFORM*& uniform) {
    if (uniform) release(uniform->arrayLengths);
    release(uniform);
}

void freeRecord(ztVARIABLE*& variable) {
    if (variable) release(variable->arrayLengths);
    release(variable);
}

// The shader's pointers to the current routine are cleared first, or they would dangle. The arrays
// inside the routine go next, and the routine itself last, since it holds the pointers to them.
void freeRoutine(ztSHADER* shader, ztFUNCTION* routine) {
    if (shader->currentFunction == routine) shader->currentFunction = nullptr;
    if (ztKERNEL_FUNCTION* kernel = asKernel(routine)) {
        if (shader->currentKernelFunction == kernel) shader->currentKernelFunction = nullptr;
        // An argument may be one of the shader's own uniforms, which freeInterface releases later.
        // Only those that the shader does not list are freed here; otherwise a shared one would be
        // freed twice. The local variables below follow the same rule.
        for (ztUNIFORM* argument : uniformArgumentsOf(kernel))
            if (!isAmong(argument, shader->uniforms, shader->uniformCount)) freeRecord(argument);
        release(kernel->uniformArguments);
        release(kernel->imageSamplers);
        release(kernel->properties);
        release(kernel->propertyValues);
    }
    for (ztVARIABLE* local : localVariablesOf(routine))
        if (!isAmong(local, shader->variables, shader->variableCount)) freeRecord(local);
    release(routine->localVariables);
    release(routine->arguments);
    // Noted while the pointer still holds the address, which release takes away.
    rememberDestroyed(routine);
    release(routine);
}

void cleanUp(ztSHADER* shader) {
    // First, because they look at the shader's uniforms and variables.
    freeRoutines(shader);
    freeInterface(shader);
    freeCode(shader);
    ztSHADER_FreeLibLinkMaps(shader);
    release(shader->constantMemory);
    release(shader->typeNameBuffer);
    release(shader->source);
    shader->constantMemorySize = shader->typeNameBufferSize = shader->sourceSize = 0;
    shader->maxKernelFunctionArgs = shader->privateMemorySize = shader->localMemorySize = 0;
    if (shader->debugInfo) tzcDIDestroyContext(shader->debugInfo);
    shader->debugInfo = nullptr;
    // This and the next line also drop the compute defaults of ztSHADER_Construct, isSizeDeclared
    // and workGroupSize. They are not put back here.
    shader->layout = {};
    shader->inputPatchVertices = shader->workGroupSize = 0;
    std::ranges::fill(shader->workGroupCutFactors, 0);
    shader->earlyFragTest = shader->usesLastFragData = 0;
    shader->notStagesRelatedLinkError = ztSTATUS_OK;
}

const char* shaderTypeName(uint32_t type) {
    static constexpr const char* kNames[] = {"??",      "VS", "FS", "CS",  "CL",  "PRECOMPILED",
                                             "LIBRARY", "??", "??", "TCS", "TES", "GEO"};
    return kNames[type < std::size(kNames) ? type : 0];
}

}  // namespace tzc::sl

// The types form two runs with a gap between LIBRARY and TCS, and a value in the gap is refused.
static bool isShaderType(uint32_t type) {
    return (type >= ztSHADER_TYPE_VERTEX && type <= ztSHADER_TYPE_LIBRARY) ||
           (type >= ztSHADER_TYPE_TCS && type <= ztSHADER_TYPE_GEOMETRY);
}

// Both arguments are checked before anything is allocated, and `out` is written only on success.
// Fields not set below rely on the cleared memory that allocate gives.
ztSTATUS ztSHADER_Construct(uint32_t type, ztSHADER** out) {
    if (!out) return ztSTATUS_INVALID_ARGUMENT;
    if (!isShaderType(type))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "0x%x is no ztSHADER_TYPE", type);
    const ztHW_CAPS* caps = ztGetHWCaps();
    ztSHADER* shader;
    TZC_TRY(sl::allocate(1, &shader));
    // The allocator may hand out the address of a shader destroyed earlier. Were it still
    // remembered, checkNotDestroyed would refuse this new one.
    forgetDestroyed(shader);
    shader->magic = ztSHADER_MAGIC;
    shader->clientApiVersion = type == ztSHADER_TYPE_CL ? ztCLIENT_CL : ztCLIENT_ES20;
    // One atomic step reads and raises the counter, so two threads that construct at once get
    // different ids.
    shader->id = nextShaderId++;
    shader->tempRegCount = 1;
    shader->defaultUboIndex = shader->constantUboIndex = -1;
    shader->compilerType = ztCOMPILER_TYPE(ztLANGUAGE_ES, type);
    shader->compilerVersion = ztCOMPILER_VERSION(1, 1);
    shader->type = type;
    shader->samplerIndex = firstSampler(caps, type);
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    shader->builtinProgram = ztNO_BUILTIN_PROGRAM;
    shader->frontEndHalf = UINT16_MAX;
    shader->feedbackWord = -1;
    if (type == ztSHADER_TYPE_COMPUTE || type == ztSHADER_TYPE_CL) {
        // Both compute types start from the most that the hardware allows; isSizeDeclared is set
        // for ztSHADER_TYPE_COMPUTE and stays 0 for OpenCL.
        shader->workGroupSize = caps->maxWorkGroupSize;
        shader->layout.compute.isSizeDeclared = type == ztSHADER_TYPE_COMPUTE;
    }
    *out = shader;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_Destroy(ztSHADER* shader) {
    if (!shader) return ztSTATUS_OK;
    // Must come before the magic is read, as the memory of a destroyed shader may be gone. A null
    // shader has already been answered with success.
    TZC_TRY(checkNotDestroyed(shader));
    if (shader->magic == NUR_SHADER_MAGIC)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "it is tzcDestroyShader that takes a NUR_Shader");
    sl::cleanUp(shader);
    shader->magic = 0;
    // The record of destroyed addresses is what lets a second call be refused by the check above.
    // It is made before release, while the pointer still has its value.
    rememberDestroyed(shader);
    sl::release(shader);
    return ztSTATUS_OK;
}

// Only looks at the counter and takes nothing: another thread may construct a shader and get this
// id first.
uint32_t ztSHADER_NextId(void) {
    return nextShaderId;
}

// Begins a new block of ids, unless the present one has given out none yet.
uint32_t ztSHADER_AlignId(void) {
    constexpr uint32_t kIdsInBlock = 16;
    uint32_t id = nextShaderId;
    // Blocks begin at 1, 17, 33 and so on. With 20 next, (20 / 16 + 1) * 16 + 1 gives 33; with 17
    // next, nothing changes. When another thread moves the counter, the exchange fails and loads
    // the new value into `id`, and the loop judges again. The id returned is not taken: the next
    // shader constructed gets it.
    while (id % kIdsInBlock != 1) {
        const uint32_t aligned = (id / kIdsInBlock + 1) * kIdsInBlock + 1;
        if (nextShaderId.compare_exchange_weak(id, aligned)) return aligned;
    }
    return id;
}

ztSTATUS ztSHADER_SetConstantMemorySize(ztSHADER* shader, uint32_t size, const void* bytes) {
    TZC_TRY(checkAlive(shader));
    if (size)
        return splice(shader->constantMemory, shader->constantMemorySize, /*kept=*/0, bytes, size);
    shader->constantMemorySize = 0;  // the old bytes stay until others come
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddConstantMemorySize(ztSHADER* shader, uint32_t size, const void* bytes) {
    TZC_TRY(checkAlive(shader));
    if (!size) return ztSTATUS_OK;
    // The present size goes in twice, by reference to be updated and by value as the bytes to
    // keep. With 16 bytes held and 8 added, the new ones start at offset 16 and the size becomes
    // 24. After a size set to 0, nothing is kept and the new bytes start at the front.
    return splice(shader->constantMemory, shader->constantMemorySize, shader->constantMemorySize,
                  bytes, size);
}

// Replaces the buffer, as nothing is kept. Unlike the constant memory, a size of 0 here releases
// the old bytes as well.
ztSTATUS ztSHADER_AddTypeNameBuffer(ztSHADER* shader, uint32_t size, const char* bytes) {
    TZC_TRY(checkAlive(shader));
    return splice(shader->typeNameBuffer, shader->typeNameBufferSize, /*kept=*/0, bytes, size);
}

ztSTATUS ztSHADER_AddInputLocations(ztSHADER* shader, int32_t location, uint32_t count) {
    return addLocations(shader->inputLocations, shader->inputLocationArraySize,
                        shader->inputLocationCount, location, count);
}

ztSTATUS ztSHADER_AddOutputLocations(ztSHADER* shader, int32_t location, uint32_t count) {
    return addLocations(shader->outputLocations, shader->outputLocationArraySize,
                        shader->outputLocationCount, location, count);
}
