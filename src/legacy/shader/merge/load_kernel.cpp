// From a program of kernels to the shader of one. A kernel's code is its body, and behind that the
// entry part, which moves the arguments into place and calls the body (tzc/legacy/function.h).
#include "legacy/shader/merge/load_kernel.h"

#include <utility>

#include "config/gates.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"
#include "tzc/legacy/merge.h"

using namespace tzc;

namespace {

uint32_t bodyLengthOf(const ztKERNEL_FUNCTION* kernel) {
    return kernel->codeEnd - kernel->function.codeStart;
}

// Afterwards only the body is left in the kernel, so a second load has nothing to look at.
ztSTATUS checkBuilt(const ztSHADER* shader, const ztKERNEL_FUNCTION* kernel) {
    const char* name = kernel->function.name;
    const ztKERNEL_FUNCTION* loaded = shader->currentKernelFunction;
    if (shader->flags & ztSHADER_FLAG_LOADED_KERNEL) {
        // A stored shader may not say which one was loaded.
        if (!loaded || loaded == kernel) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the kernel '%s' is gone, as '%s' was loaded before: each takes a copy "
                          "of the program",
                          name, loaded->function.name);
    }
    const ztKERNEL_FUNCTION* twin = kernelsOf(shader).find([&](const ztKERNEL_FUNCTION* other) {
        return other != kernel && sl::haveOneName(&other->function, &kernel->function);
    });
    if (twin) return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the program has two kernels '%s'", name);
    if (!kernel->function.codeLength)
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA,
            "the kernel '%s' has no code, as ztSHADER_EndKernelFunction did not end it", name);
    TZC_TRY(sl::checkBody(kernel));
    TZC_TRY(sl::checkRoom(shader, kernel));
    if (bodyLengthOf(kernel) == kernel->function.codeLength)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the kernel '%s' does nothing: behind the end of its body there is no "
                 "entry part that calls it",
                 name);
    return ztSTATUS_OK;
}

// Of a uniform to others, which it names by their positions.
void shiftLinks(ztUNIFORM* uniform, int32_t shift) {
    for (int16_t* link : {&uniform->firstChild, &uniform->nextSibling, &uniform->prevSibling,
                          &uniform->parent, &uniform->counterBuffer})
        if (*link != -1) *link += shift;
}

// The uniforms were numbered with room for the arguments, so afterwards number and position agree.
// A loaded kernel has its arguments in place, also if the program was given room once more.
ztSTATUS placeArguments(ztSHADER* shader, const ztKERNEL_FUNCTION* kernel) {
    const uint32_t room = shader->maxKernelFunctionArgs;
    const uint32_t count = shader->uniformCount;
    if (!room || shader->flags & ztSHADER_FLAG_LOADED_KERNEL) return ztSTATUS_OK;
    TZC_TRY(sl::makeRoom(shader->uniforms, shader->uniformArraySize, count, room));
    for (ztUNIFORM* uniform : uniformsOf(shader)) shiftLinks(uniform, room);
    for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader))
        if (block->description.firstMember != -1) block->description.firstMember += room;
    std::copy_backward(shader->uniforms, shader->uniforms + count, shader->uniforms + count + room);
    std::fill_n(shader->uniforms, room, nullptr);
    std::copy_n(kernel->uniformArguments, kernel->uniformArgumentCount, shader->uniforms);
    // Without other uniforms nothing lies behind the arguments, and unused room does not count.
    shader->uniformCount = count ? count + room : kernel->uniformArgumentCount;
    shader->maxKernelFunctionArgs = 0;
    return ztSTATUS_OK;
}

// Ends the loaded kernel where its body ends: its entry part then belongs to no function, and so is
// the main code. Of the other kernels only the bodies that it calls stay.
void cutKernels(ztSHADER* shader, const ztKERNEL_FUNCTION* loaded) {
    for (ztKERNEL_FUNCTION* kernel : kernelsOf(shader)) {
        const std::span code = codeOf(shader, &kernel->function);
        const bool keepsBody = kernel == loaded || kernel->isCalledByKernel;
        const size_t kept = keepsBody ? std::min<size_t>(bodyLengthOf(kernel), code.size()) : 0;
        if (kernel != loaded) std::ranges::fill(code.subspan(kept), ztSL_INSTRUCTION{});
        if (keepsBody) kernel->function.codeLength = kept;
    }
}

void takeGroupSize(ztSHADER* shader, const ztKERNEL_FUNCTION* kernel) {
    auto& [size, isDeclared] = shader->layout.compute;
    const uint32_t* values = kernel->propertyValues;
    bool hasSize = false;
    for (const ztKERNEL_PROPERTY& property : std::span(kernel->properties, kernel->propertyCount)) {
        uint32_t given[3] = {};
        std::copy_n(values, std::min(property.valueCount, 3u), given);
        values += property.valueCount;
        const bool isRequired =
            property.type == ztKERNEL_REQUIRED_GROUP_SIZE && (given[0] | given[1] | given[2]);
        const bool isFirstHint =
            property.type == ztKERNEL_GROUP_SIZE_HINT && !(size[0] | size[1] | size[2]);
        if (isRequired && std::exchange(hasSize, true) && !std::ranges::equal(given, size))
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the kernel '%s' requires work groups of two sizes, and gets the last",
                     kernel->function.name);
        if (isRequired || isFirstHint) std::ranges::copy(given, size);
        if (isRequired) isDeclared = true;
    }
}

void dumpLoaded(const ztSHADER* shader, const char* name) {
    char title[256];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(title, sizeof title, &length, "Shader after LoadKernel(%s)", name);
    sl::dumpShader(nullptr, title, shader);
}

}  // namespace

namespace tzc::sl {

ztSTATUS checkBody(const ztKERNEL_FUNCTION* kernel) {
    const uint32_t bodyLength = bodyLengthOf(kernel);
    if (bodyLength && bodyLength <= kernel->function.codeLength) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the body of the kernel '%s' has no end, which "
                      "ztKERNEL_FUNCTION_SetCodeEnd marks",
                      kernel->function.name);
}

ztSTATUS checkRoom(const ztSHADER* shader, const ztKERNEL_FUNCTION* kernel) {
    if (kernel->uniformArgumentCount <= shader->maxKernelFunctionArgs) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the kernel '%s' has %u arguments, and ztSHADER_SetMaxKernelFunctionArgs has "
                      "left room for %u",
                      kernel->function.name, kernel->uniformArgumentCount,
                      shader->maxKernelFunctionArgs);
}

ztSTATUS selectKernel(ztSHADER* shader, ztKERNEL_FUNCTION* kernel) {
    TZC_TRY(_ztSHADER_MarkCalledKernelFunctions(kernel));
    shader->currentKernelFunction = kernel;
    shader->localMemorySize = kernel->localMemorySize;
    kernel->function.flags |= ztFUNCTION_FLAG_LOADED_KERNEL;
    takeGroupSize(shader, kernel);
    return ztSTATUS_OK;
}

}  // namespace tzc::sl

ztSTATUS ztSHADER_LoadKernel(ztSHADER* shader, const char* name) {
    TZC_TRY(checkAlive(shader));
    ztKERNEL_FUNCTION* kernel = nullptr;
    TZC_TRY(ztSHADER_GetKernelFunctionByName(shader, name, &kernel));
    if (!kernel)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the %s shader has no kernel '%s'",
                          sl::stageName(shader), name ? name : "");
    if (sl::hasLabels(shader)) TZC_TRY(ztSHADER_Pack(shader));
    TZC_TRY(checkBuilt(shader, kernel));
    TZC_TRY(placeArguments(shader, kernel));
    TZC_TRY(sl::selectKernel(shader, kernel));
    cutKernels(shader, kernel);
    shader->flags |= ztSHADER_FLAG_LOADED_KERNEL;
    if (ztSHADER_DumpCodeGenVerbose(shader)) dumpLoaded(shader, name);
    return ztSTATUS_OK;
}
