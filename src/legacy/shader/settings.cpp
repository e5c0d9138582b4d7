// What front ends and drivers set in a legacy shader and read from it.
#include <algorithm>
#include <atomic>

#include "config/chip.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "tzc/options.h"

using namespace tzc;
using sl::give;

namespace {

// Stores what callers set in a shader and gives it back, with little computing in between. Nearly
// every entry point first asks checkAlive: those with a status pass its failure on, and the
// yes-or-no questions answer 0. Getters hand their result out through give. The language questions
// rest on the compiler type and version that ztSHADER_SetCompilerVersion stores, so they mean
// something only after that call. This helper compares the whole version word, after
// ztSHADER_IsESCompiler has checked the shader.
bool isES(const ztSHADER* shader, uint32_t major, uint32_t minor) {
    return ztSHADER_IsESCompiler(shader) &&
           shader->compilerVersion == ztCOMPILER_VERSION(major, minor);
}

}  // namespace

// No warning for a stage that was linked alone, from which a pipeline takes it, nor for a kernel,
// which may be linked again.
void sl::warnIfTooLate(const ztSHADER* shader, const char* what) {
    if (!(shader->flags & ztSHADER_FLAG_LINKED) || shader->flags & ztSHADER_FLAG_LINKED_ALONE ||
        shader->type == ztSHADER_TYPE_CL)
        return;
    // This only warns and returns nothing, so the caller goes on and its value is not refused.
    // `what` is put in the middle of the sentence and has to read as a noun.
    TZC_WARN(ztSTATUS_INVALID_REQUEST,
             "the %s shader gets %s after its link, and only the next link takes that",
             sl::stageName(shader), what);
}

ztSTATUS ztSHADER_SetCompilerVersion(ztSHADER* shader, const uint32_t* words) {
    TZC_TRY(checkAlive(shader));
    // Two words are read behind this pointer: the compiler type, then the version in the form that
    // ztCOMPILER_VERSION builds.
    if (!words) return ztSTATUS_INVALID_ARGUMENT;
    shader->compilerType = words[0];
    shader->compilerVersion = words[1];
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_GetCompilerVersion(ztSHADER* shader, uint32_t** words) {
    TZC_TRY(checkAlive(shader));
    // Gives a pointer into the shader, not a copy, so it lasts no longer than the shader. A caller
    // finds the version in the second word only as long as compilerVersion directly follows
    // compilerType in the record.
    return give(words, &shader->compilerType);
}

uint32_t ztSHADER_IsESCompiler(const ztSHADER* shader) {
    // A shader that fails the check answers 0 here, which a caller cannot tell from another
    // language.
    if (failed(checkAlive(shader))) return 0;
    return sl::languageOf(shader) == ztLANGUAGE_ES;
}
uint32_t ztSHADER_IsOGLCompiler(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    return sl::languageOf(shader) == ztLANGUAGE_GL;
}
uint32_t ztSHADER_IsES11Compiler(const ztSHADER* shader) {
    return isES(shader, 1, 1);
}
uint32_t ztSHADER_IsES30Compiler(const ztSHADER* shader) {
    return isES(shader, 3, 0);
}
uint32_t ztSHADER_IsES31Compiler(const ztSHADER* shader) {
    return isES(shader, 3, 1);
}
uint32_t ztSHADER_IsES32Compiler(const ztSHADER* shader) {
    return isES(shader, 3, 2);
}
// ES 3, or Direct3D.
uint32_t ztSHADER_IsTorveCompiler(const ztSHADER* shader) {
    // The check is needed here although isES makes it too: a failed check gives 0 three times, and
    // then languageOf would still read the shader.
    if (failed(checkAlive(shader))) return 0;
    return isES(shader, 3, 0) || isES(shader, 3, 1) || isES(shader, 3, 2) ||
           sl::languageOf(shader) == ztLANGUAGE_DX;
}
uint32_t ztSHADER_IsRegisterAllocated(const ztSHADER* shader) {
    return (shader->flags & ztSHADER_FLAG_HW_REGISTERS) != 0;
}

ztSTATUS ztSHADER_SetShaderID(ztSHADER* shader, uint32_t id) {
    TZC_TRY(checkAlive(shader));
    shader->shaderId = id;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetClientApiVersion(ztSHADER* shader, uint32_t client) {
    TZC_TRY(checkAlive(shader));
    shader->clientApiVersion = client;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetFlag(ztSHADER* shader, uint32_t mask) {
    TZC_TRY(checkAlive(shader));
    // Adds bits and keeps those already set: 0x5 on flags of 0x2 gives 0x7. The link state and the
    // register allocation are bits of the same word, so a mask can also change what warnIfTooLate
    // and ztSHADER_IsRegisterAllocated see.
    shader->flags |= mask;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_ResetFlag(ztSHADER* shader, uint32_t mask) {
    TZC_TRY(checkAlive(shader));
    shader->flags &= ~mask;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetDefaultUBO(ztSHADER* shader, uint32_t value) {
    TZC_TRY(checkAlive(shader));
    shader->defaultUBO = value;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetOptimizationOption(ztSHADER* shader, uint32_t option) {
    TZC_TRY(checkAlive(shader));
    // 1 is a request for the default set and is replaced by it. Every other value, 0 included, is
    // kept as it is.
    shader->optimizationOption = option == 1 ? uint32_t{ztOPTIMIZE_DEFAULT} : option;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetDisableEZ(ztSHADER* shader, uint32_t value) {
    TZC_TRY(checkAlive(shader));
    shader->disableEZ = value;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetNotStagesRelatedLinkError(ztSHADER* shader, ztSTATUS error) {
    TZC_TRY(checkAlive(shader));
    shader->notStagesRelatedLinkError = error;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetDebugInfo(ztSHADER* shader, TZC_DI_CONTEXT* context) {
    TZC_TRY(checkAlive(shader));
    // Keeps the pointer and not the contents; ztSHADER_GetDebugInfo returns this same pointer.
    shader->debugInfo = context;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetMaxKernelFunctionArgs(ztSHADER* shader, uint32_t count) {
    TZC_TRY(checkAlive(shader));
    // 32767 is the largest count that is accepted. A refused count leaves the old one in place.
    if (count > INT16_MAX)  // uniforms are numbered behind them, and name each other by 16 bits
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the %s shader cannot have kernels of %u arguments",
                          sl::stageName(shader), count);
    shader->maxKernelFunctionArgs = count;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetPrivateMemorySize(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    // Only grows: 256 followed by 64 stays 256, so callers can each report their own need in any
    // order. The local size below is simply replaced by the last call.
    shader->privateMemorySize = std::max(shader->privateMemorySize, size);
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetLocalMemorySize(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    shader->localMemorySize = size;
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_SetEarlyFragTest(ztSHADER* shader, uint32_t value) {
    TZC_TRY(checkAlive(shader));
    // Other stages also get ztSTATUS_OK, but their value is dropped, so success does not prove
    // that it was stored.
    if (shader->type == ztSHADER_TYPE_FRAGMENT) shader->earlyFragTest = value;
    return ztSTATUS_OK;
}
void ztSHADER_SetFragOutUsage(ztSHADER* shader, uint32_t usage) {
    // Without a status to return, a usage above 2 is ignored silently and the earlier one stays.
    if (!failed(checkAlive(shader)) && usage <= 2) shader->fragOutUsage = usage;
}

ztSTATUS ztSHADER_GetShaderID(const ztSHADER* shader, uint32_t* id) {
    TZC_TRY(checkAlive(shader));
    return give(id, shader->shaderId);
}
ztSTATUS ztSHADER_GetType(const ztSHADER* shader, uint32_t* type) {
    TZC_TRY(checkAlive(shader));
    return give(type, shader->type);
}
ztSTATUS ztSHADER_GetDisableEZ(const ztSHADER* shader, uint32_t* value) {
    TZC_TRY(checkAlive(shader));
    return give(value, shader->disableEZ);
}
ztSTATUS ztSHADER_GetEarlyFragTest(const ztSHADER* shader, uint32_t* value) {
    TZC_TRY(checkAlive(shader));
    return give(value, shader->earlyFragTest);
}
ztSTATUS ztSHADER_GetNotStagesRelatedLinkError(const ztSHADER* shader, ztSTATUS* error) {
    TZC_TRY(checkAlive(shader));
    return give(error, shader->notStagesRelatedLinkError);
}
ztSTATUS ztSHADER_GetPrivateMemorySize(const ztSHADER* shader, uint32_t* size) {
    TZC_TRY(checkAlive(shader));
    return give(size, shader->privateMemorySize);
}
ztSTATUS ztSHADER_GetLocalMemorySize(const ztSHADER* shader, uint32_t* size) {
    TZC_TRY(checkAlive(shader));
    return give(size, shader->localMemorySize);
}
ztSTATUS ztSHADER_GetInstructionCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->lastInstruction);
}
ztSTATUS ztSHADER_GetTCSPatchOutputVertices(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    // Neither this nor the other layout getters compare the stage of the shader, so the caller has
    // to know that it asks the right one.
    return give(count, shader->layout.tcs.outputVertices);
}
ztSTATUS ztSHADER_GetTCSPatchInputVertices(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->inputPatchVertices);
}
ztSTATUS ztSHADER_GetTCSInputVerticesUniform(const ztSHADER* shader, ztUNIFORM** uniform) {
    TZC_TRY(checkAlive(shader));
    return give(uniform, shader->layout.tcs.inputVertices);
}
ztSTATUS ztSHADER_GetTESPrimitiveMode(const ztSHADER* shader, uint32_t* mode) {
    TZC_TRY(checkAlive(shader));
    return give(mode, shader->layout.tes.primitiveMode);
}
ztSTATUS ztSHADER_GetTESVertexSpacing(const ztSHADER* shader, uint32_t* spacing) {
    TZC_TRY(checkAlive(shader));
    return give(spacing, shader->layout.tes.vertexSpacing);
}
ztSTATUS ztSHADER_GetTESOrdering(const ztSHADER* shader, uint32_t* ordering) {
    TZC_TRY(checkAlive(shader));
    return give(ordering, shader->layout.tes.ordering);
}
ztSTATUS ztSHADER_GetTESPointMode(const ztSHADER* shader, uint32_t* mode) {
    TZC_TRY(checkAlive(shader));
    return give(mode, shader->layout.tes.pointMode);
}
ztSTATUS ztSHADER_GetTESPatchInputVertices(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    // The same field that ztSHADER_GetTCSPatchInputVertices reads; both tessellation stages keep
    // their input count there.
    return give(count, shader->inputPatchVertices);
}
ztSTATUS ztSHADER_GetGSLayout(const ztSHADER* shader, ztGEOMETRY_LAYOUT* layout) {
    TZC_TRY(checkAlive(shader));
    return give(layout, shader->layout.geometry);
}
TZC_DI_CONTEXT* ztSHADER_GetDebugInfo(const ztSHADER* shader) {
    return failed(checkAlive(shader)) ? nullptr : shader->debugInfo;
}
ztSTATUS ztSHADER_GetConstantMemorySize(const ztSHADER* shader, uint32_t* size, void** bytes) {
    TZC_TRY(checkAlive(shader));
    // The size may be left out by passing null. It is written before `bytes` is dealt with, and
    // the bytes given are the shader's own memory, not a copy.
    if (size) *size = shader->constantMemorySize;
    return give(bytes, shader->constantMemory);
}
ztSTATUS ztSHADER_GetLocationCount(const ztSHADER* shader, uint32_t isInput, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, isInput ? shader->inputLocationCount : shader->outputLocationCount);
}
ztSTATUS ztSHADER_GetLocation(const ztSHADER* shader, uint32_t index, uint32_t isInput,
                              int32_t* location) {
    TZC_TRY(checkAlive(shader));
    // The chosen array and its count are taken together, so the index is always compared with the
    // count of the same direction. With three locations index 2 is the last, and an empty list
    // refuses every index.
    const std::span locations =
        isInput ? std::span(shader->inputLocations, shader->inputLocationCount)
                : std::span(shader->outputLocations, shader->outputLocationCount);
    return index < locations.size() ? give(location, locations[index]) : ztSTATUS_INVALID_ARGUMENT;
}

ztSTATUS ztSHADER_GetWorkGroupSize(const ztSHADER* shader, uint32_t* size) {
    TZC_TRY(checkAlive(shader));
    const auto& [local, isDeclared] = shader->layout.compute;
    // A compute shader always uses its three local sizes, and another stage, such as a kernel,
    // only when they were declared. Otherwise the stored workGroupSize counts.
    const bool isFixed = shader->type == ztSHADER_TYPE_COMPUTE || isDeclared;
    const uint32_t product = isFixed ? local[0] * local[1] * local[2] : shader->workGroupSize;
    // Never gives 0, so a caller may divide by it. Sizes of 8, 4 and 1 give 32, while an unset
    // workGroupSize of 0 gives 1.
    return give(size, std::max(product, 1u));
}

uint32_t ztHasHWCapsBit15(void) {
    return chipHas(TZC_HW_KEEP_LOAD_USERS);
}
uint32_t ztSHADER_UsesNurCodeGenerator(void) {
    constexpr uint32_t kNotAsked = 2;
    static std::atomic<uint32_t> answer = kNotAsked;
    // The chip is asked at the first call and the answer is kept for the whole process, so a later
    // change of chip is not noticed here, unlike in ztHasHWCapsBit15, which asks each time.
    // Threads that arrive together may each ask and store; the atomic keeps that from being a data
    // race.
    if (answer == kNotAsked) answer = chipHas(TZC_HW_FULL_LINKER);
    return answer;
}
