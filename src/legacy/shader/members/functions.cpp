// Functions and kernels: their records, their arguments, and the code between begin and end.
#include <bit>

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"

using namespace tzc;
using sl::give;

namespace {

// A link frees functions and kernels.
ztSTATUS checkRoutine(const void* routine) {
    return routine ? checkNotDestroyed(routine, "function") : ztSTATUS_INVALID_ARGUMENT;
}

// Labels of functions count down from 0xffffffff, away from those of jumps.
uint32_t takeLabel(ztSHADER* shader) {
    // Without deletions the label follows from the count: 0xffffffff for the first routine,
    // 0xfffffffd for the third. After three, deleting the second leaves a count of 2 and so
    // 0xfffffffd again, which the third still has, and the search goes on to 0xfffffffc.
    const uint32_t count = shader->functionCount + shader->kernelFunctionCount;
    uint32_t label = ~count;
    const auto hasIt = [&](const ztFUNCTION* routine) { return routine->label == label; };
    // Only after a deletion can the next label be taken.
    if (shader->functionLabelCount > count)
        while (routinesOf(shader).find(hasIt)) --label;
    shader->functionLabelCount = std::max(shader->functionLabelCount, ~label + 1);
    return label;
}

// The label is taken after the last step that can fail, so a failure uses up none. The registers
// of the routine are counted from this moment and not from begin(), so those taken between the two
// belong to it as well.
ztSTATUS makeRoutine(ztSHADER* shader, uint32_t magic, const char* name, ztFUNCTION** out) {
    TZC_TRY(sl::checkName(shader, "a function", name));
    TZC_TRY(sl::newRoutine(magic, name, out));
    (*out)->label = takeLabel(shader);
    (*out)->firstTemp = shader->tempRegCount;
    (*out)->debugEntry = UINT16_MAX;
    return ztSTATUS_OK;
}

// The one that is asked about was most often made last.
bool hasRoutine(const ztSHADER* shader, const ztFUNCTION* routine) {
    // A kernel knows its shader, so no list is searched. The functions are walked from the end,
    // and position comes to 0, which is false, if none matches; an empty list gives the same.
    if (const ztKERNEL_FUNCTION* kernel = sl::asKernel(routine)) return kernel->shader == shader;
    uint32_t position = shader->functionCount;
    while (position && shader->functions[position - 1] != routine) --position;
    return position;
}

ztSTATUS begin(ztSHADER* shader, ztFUNCTION* routine) {
    if (!hasRoutine(shader, routine))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the function '%s' is none of the %s shader that it shall begin in",
                          routine->name, sl::stageName(shader));
    const ztFUNCTION* open = shader->currentFunction;
    // Functions do not nest, but the open one may begin again as long as it has no code length,
    // which end() sets.
    if (open && open != routine)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the function '%s' begins in '%s'",
                          routine->name, open->name);
    if (routine->codeLength)
        return TZC_REFUSE(ztSTATUS_INVALID_REQUEST,
                          "the function '%s' of the %s shader has a body already", routine->name,
                          sl::stageName(shader));
    // closeInstruction() comes first here and in end(), so that lastInstruction is read with no
    // instruction half built and the two bounds fall between instructions.
    sl::closeInstruction(shader);
    routine->codeStart = shader->lastInstruction;
    return sl::defineLabel(shader, routine->label, routine->codeStart,
                           sl::asKernel(routine) ? nullptr : routine);
}

ztSTATUS end(ztSHADER* shader, ztFUNCTION* routine, bool hasBegun) {
    if (!hasBegun)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the function '%s' ends without a beginning",
                          routine->name);
    sl::closeInstruction(shader);
    // With a firstTemp of 10 and 14 registers now, tempCount is 4 and lastTemp, if not noted, 13.
    // If none was taken, tempCount is 0 and lastTemp is 9, one below firstTemp.
    routine->tempCount = shader->tempRegCount - routine->firstTemp;
    // ztSHADER_NewTempRegs() has noted the last one that it gave the function, if there was any.
    if (!routine->lastTemp) routine->lastTemp = shader->tempRegCount - 1;
    routine->codeLength = shader->lastInstruction - routine->codeStart;
    return ztSTATUS_OK;
}

bool isInARow(uint32_t enable) {
    // The enabled components are in a row if their bits, shifted down to bit 0, are one less than
    // a power of two: 0110 becomes 11, and 3 + 1 = 4 passes, while 0101 gives 5 + 1 = 6 and fails.
    // Zero is turned away first, as countr_zero() would give 32 and a shift by that is undefined.
    return enable && enable <= ztSL_ENABLE_XYZW &&
           std::has_single_bit((enable >> std::countr_zero(enable)) + 1);
}

}  // namespace

namespace tzc::sl {

ztSTATUS newRoutine(uint32_t magic, std::string_view name, ztFUNCTION** out) {
    // The record and its name share one allocation, with the text right behind the record. For a
    // kernel the block is a whole ztKERNEL_FUNCTION, which has to begin with its ztFUNCTION, as
    // the pointer is cast between the two.
    const size_t size = magic == ztFUNCTION_MAGIC ? sizeof(ztFUNCTION) : sizeof(ztKERNEL_FUNCTION);
    // The extra byte ends the text. copy() writes no terminator, so the memory has to come zeroed.
    TZC_TRY(allocateBytes(size + name.size() + 1, out));
    ztFUNCTION* routine = *out;
    // The allocator may give the address of a routine that was freed, and checkRoutine() would
    // refuse the new one as destroyed if the old mark stayed.
    forgetDestroyed(routine);
    routine->magic = magic;
    routine->name = reinterpret_cast<char*>(routine) + size;
    routine->nameLength = static_cast<int32_t>(name.copy(routine->name, name.size()));
    return ztSTATUS_OK;
}

// The label, the name and the magic of the copy stay as they are; copyRoutine() does the arguments
// and the local variables. A new field of plain data has to be added here, or copies lose it.
void copyPlainFields(ztFUNCTION* copy, const ztFUNCTION* original) {
    for (uint32_t ztFUNCTION::*word :
         {&ztFUNCTION::packedAwayArgumentCount, &ztFUNCTION::flags, &ztFUNCTION::kind,
          &ztFUNCTION::firstTemp, &ztFUNCTION::lastTemp, &ztFUNCTION::tempCount,
          &ztFUNCTION::codeStart, &ztFUNCTION::codeLength, &ztFUNCTION::recursive})
        copy->*word = original->*word;
    copy->debugEntry = original->debugEntry;
}

// The shader of the copy and the arrays of uniform arguments, image samplers and properties are
// not set here, so the caller has to see to them.
void copyPlainFields(ztKERNEL_FUNCTION* copy, const ztKERNEL_FUNCTION* original) {
    copy->codeEnd = original->codeEnd;
    copy->isCalledByKernel = original->isCalledByKernel;
    copy->localMemorySize = original->localMemorySize;
    copy->samplerArgumentCount = original->samplerArgumentCount;
    copy->isMain = original->isMain;
}

// The variables of `from` must already stand in the shader, in their old order from firstVariable
// on: with a firstVariable of 20, a local variable of index 3 becomes variables[23].
ztSTATUS copyRoutine(ztSHADER* shader, ztFUNCTION* copy, const ztSHADER* from,
                     const ztFUNCTION* original, uint32_t firstVariable) {
    copyPlainFields(copy, original);
    TZC_TRY(duplicate(original->arguments, original->argumentCount, &copy->arguments));
    copy->argumentArraySize = copy->argumentCount = original->argumentCount;
    TZC_TRY(allocate(original->localVariableCount, &copy->localVariables));
    for (const ztVARIABLE* local : localVariablesOf(original)) {
        ztVARIABLE*& slot = copy->localVariables[copy->localVariableCount++];
        // An index alone proves nothing, as a variable outside the shader's list can have the same
        // one, so the pointers are compared. One that is in the list stands for the shader's own
        // variable, and another is cloned.
        if (variablesOf(from).at(local->index) == local)
            slot = shader->variables[firstVariable + local->index];
        else
            TZC_TRY(cloneRecord(local, &slot));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl

ztSTATUS ztSHADER_AddFunction(ztSHADER* shader, const char* name, ztFUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    // Room is made first, so that nothing can fail between the making of the function and its
    // entry in the list, where it would be lost. ztSHADER_AddKernelFunction() keeps the same
    // order.
    TZC_TRY(sl::makeRoom(shader->functions, shader->functionArraySize, shader->functionCount));
    ztFUNCTION* function;
    TZC_TRY(makeRoutine(shader, ztFUNCTION_MAGIC, name, &function));
    shader->functions[shader->functionCount++] = function;
    return give(out, function);
}

ztSTATUS ztSHADER_DeleteFunction(ztSHADER* shader, ztFUNCTION* function) {
    TZC_TRY(checkAlive(shader));
    ztFUNCTION** end = shader->functions + shader->functionCount;
    ztFUNCTION** slot = std::find(shader->functions, end, function);
    // A function that is null or not in this shader's list is turned away before it is touched.
    // The functions behind the slot then move down by one, so their positions change but their
    // labels do not, which is why takeLabel() has to search.
    if (!function || slot == end) return ztSTATUS_UNBOUND_REFERENCE;
    *std::copy(slot + 1, end, slot) = nullptr;
    --shader->functionCount;
    // The labels outlive the function, and their pointers to it have to go before the record is
    // freed.
    forEachLabel(shader, [&](ztLABEL* label) {
        if (label->function == function) label->function = nullptr;
    });
    sl::freeRoutine(shader, function);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_ReallocateFunctions(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->functions, shader->functionArraySize, shader->functionCount,
                           size);
}

ztSTATUS ztSHADER_BeginFunction(ztSHADER* shader, ztFUNCTION* function) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkRoutine(function));
    TZC_TRY(begin(shader, function));
    // The function becomes the current one after begin() has accepted it, so a refused one leaves
    // the open function in place.
    shader->currentFunction = function;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_EndFunction(ztSHADER* shader, ztFUNCTION* function) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkRoutine(function));
    TZC_TRY(end(shader, function, shader->currentFunction == function));
    shader->currentFunction = nullptr;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetFunctionByName(const ztSHADER* shader, const char* name, ztFUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    if (!name) return ztSTATUS_INVALID_ARGUMENT;
    ztFUNCTION* function = sl::functionByName(shader, name);
    return function ? give(out, function) : ztSTATUS_NAME_NOT_FOUND;
}

uint32_t ztSHADER_HasFunctionName(const ztSHADER* shader, const char* name) {
    if (failed(checkAlive(shader)) || !name) return 0;
    return sl::functionByName(shader, name) != nullptr;
}

ztSTATUS ztFUNCTION_AddArgument(ztFUNCTION* function, int16_t variableIndex, uint32_t temp,
                                uint8_t enable, uint8_t qualifier, uint8_t precision,
                                uint32_t isPrecise) {
    TZC_TRY(checkRoutine(function));
    TZC_TRY(
        sl::makeRoom(function->arguments, function->argumentArraySize, function->argumentCount));
    function->arguments[function->argumentCount++] = {
        .temp = temp,
        .enable = enable,
        .qualifier = qualifier,
        .precision = precision,
        .variableIndex = variableIndex,
        .flags = static_cast<uint8_t>(isPrecise ? ztARGUMENT_FLAG_PRECISE : 0),
    };
    return ztSTATUS_OK;
}

ztSTATUS ztFUNCTION_ReallocateArguments(ztFUNCTION* function, uint32_t size) {
    TZC_TRY(checkRoutine(function));
    return sl::resizeArray(function->arguments, function->argumentArraySize,
                           function->argumentCount, size);
}

ztSTATUS ztFUNCTION_GetArgument(const ztFUNCTION* function, uint32_t position, uint32_t* temp,
                                uint8_t* enable, uint8_t* swizzle) {
    TZC_TRY(checkRoutine(function));
    if (position >= function->argumentCount) return ztSTATUS_FAILED;
    const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
    if (temp) *temp = argument.temp;
    // The swizzle is written for enabled components in a row alone. For a mask such as 0101 the
    // caller's value stays, so it has to be set beforehand.
    if (swizzle && isInARow(argument.enable))
        *swizzle = ztSL_ConvertEnable2PackedSwizzle(argument.enable);
    return give(enable, argument.enable);
}

ztSTATUS ztFUNCTION_GetLabel(const ztFUNCTION* function, uint32_t* label) {
    TZC_TRY(checkRoutine(function));
    return give(label, function->label);
}

ztSTATUS ztSHADER_AddKernelFunction(ztSHADER* shader, const char* name, ztKERNEL_FUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::makeRoom(shader->kernelFunctions, shader->kernelFunctionArraySize,
                         shader->kernelFunctionCount));
    ztFUNCTION* routine;
    TZC_TRY(makeRoutine(shader, ztKERNEL_FUNCTION_MAGIC, name, &routine));
    // The cast holds because makeRoutine() got the kernel's magic and so made the whole kernel
    // record. The shader is noted because hasRoutine(), ztKERNEL_FUNCTION_SetCodeEnd() and the
    // numbering of samplers read it.
    ztKERNEL_FUNCTION* kernel = reinterpret_cast<ztKERNEL_FUNCTION*>(routine);
    kernel->shader = shader;
    shader->kernelFunctions[shader->kernelFunctionCount++] = kernel;
    return give(out, kernel);
}

ztSTATUS ztSHADER_ReallocateKernelFunctions(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->kernelFunctions, shader->kernelFunctionArraySize,
                           shader->kernelFunctionCount, size);
}

ztSTATUS ztSHADER_BeginKernelFunction(ztSHADER* shader, ztKERNEL_FUNCTION* kernel) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkRoutine(kernel));
    // begin() looks at currentFunction, so a kernel cannot begin inside an open function. The
    // kernel itself is kept in currentKernelFunction and leaves currentFunction alone.
    TZC_TRY(begin(shader, &kernel->function));
    shader->currentKernelFunction = kernel;
    return ztSTATUS_OK;
}

ztSTATUS ztKERNEL_FUNCTION_SetCodeEnd(ztKERNEL_FUNCTION* kernel) {
    TZC_TRY(checkRoutine(kernel));
    // This notes a position and ends nothing: the kernel stays open, and its codeLength is still
    // set by ztSHADER_EndKernelFunction(), so code may follow codeEnd within the body.
    sl::closeInstruction(kernel->shader);
    kernel->codeEnd = kernel->shader->lastInstruction;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_EndKernelFunction(ztSHADER* shader, ztKERNEL_FUNCTION* kernel,
                                    uint32_t localMemorySize) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkRoutine(kernel));
    TZC_TRY(end(shader, &kernel->function, shader->currentKernelFunction == kernel));
    kernel->localMemorySize = localMemorySize;
    shader->currentKernelFunction = nullptr;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetKernelFunctionCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->kernelFunctionCount);
}
ztSTATUS ztSHADER_GetKernelFunction(const ztSHADER* shader, uint32_t position,
                                    ztKERNEL_FUNCTION** kernel) {
    TZC_TRY(checkAlive(shader));
    return give(kernel, kernelsOf(shader).at(position));
}
ztSTATUS ztSHADER_GetKernelFunctionByName(const ztSHADER* shader, const char* name,
                                          ztKERNEL_FUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    // A null name matches no kernel. If none is found, the status is still ztSTATUS_OK and *out is
    // left alone, so the caller has to clear it beforehand to tell the cases apart.
    ztKERNEL_FUNCTION* found = kernelsOf(shader).find([&](const ztKERNEL_FUNCTION* kernel) {
        return name && sl::nameOf(&kernel->function) == name;
    });
    return found ? give(out, found) : ztSTATUS_OK;
}

ztSTATUS ztKERNEL_FUNCTION_AddArgument(ztKERNEL_FUNCTION* kernel, int16_t variableIndex,
                                       uint32_t temp, uint8_t enable, uint8_t qualifier) {
    TZC_TRY(checkRoutine(kernel));
    return ztFUNCTION_AddArgument(&kernel->function, variableIndex, temp, enable, qualifier,
                                  ztPRECISION_DEFAULT, /*isPrecise=*/false);
}
ztSTATUS ztKERNEL_FUNCTION_ReallocateArguments(ztKERNEL_FUNCTION* kernel, uint32_t size) {
    TZC_TRY(checkRoutine(kernel));
    return ztFUNCTION_ReallocateArguments(&kernel->function, size);
}
ztSTATUS ztKERNEL_FUNCTION_GetArgument(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                       uint32_t* temp, uint8_t* enable, uint8_t* swizzle) {
    TZC_TRY(checkRoutine(kernel));
    return ztFUNCTION_GetArgument(&kernel->function, position, temp, enable, swizzle);
}
ztSTATUS ztKERNEL_FUNCTION_GetLabel(const ztKERNEL_FUNCTION* kernel, uint32_t* label) {
    TZC_TRY(checkRoutine(kernel));
    return ztFUNCTION_GetLabel(&kernel->function, label);
}
ztSTATUS ztKERNEL_FUNCTION_GetName(const ztKERNEL_FUNCTION* kernel, uint32_t* length,
                                   const char** name) {
    TZC_TRY(checkRoutine(kernel));
    return sl::giveName(&kernel->function, length, name);
}

ztSTATUS ztKERNEL_FUNCTION_AddUniformArgument(ztKERNEL_FUNCTION* kernel, const char* name,
                                              uint32_t type, uint32_t arrayLength,
                                              ztUNIFORM** out) {
    TZC_TRY(checkRoutine(kernel));
    if (!name)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the name of an argument of the kernel '%s' is null",
                          kernel->function.name);
    TZC_TRY(sl::makeRoom(kernel->uniformArguments, kernel->uniformArgumentArraySize,
                         kernel->uniformArgumentCount));
    ztUNIFORM* uniform;
    TZC_TRY(sl::newUniform(name, &uniform));
    // The index is the place among the kernel's own uniform arguments, not among the uniforms of
    // the shader. An arrayLength of 1 sets no array flag.
    uniform->index = kernel->uniformArgumentCount;
    uniform->type = type;
    uniform->arrayLength = arrayLength;
    if (uniform->arrayLength > 1) uniform->flags = ztUNIFORM_FLAG_ARRAY;
    // Samplers alone take a number, counted on from the shader's samplerIndex: if that is 16, the
    // first sampler argument gets 16 and the next 17, even with other arguments between them.
    // samplerIndex is read at this moment, so it has to be settled before the samplers are added.
    if (sl::isSampler(uniform))
        uniform->physical = kernel->shader->samplerIndex + kernel->samplerArgumentCount++;
    kernel->uniformArguments[kernel->uniformArgumentCount++] = uniform;
    return give(out, uniform);
}

ztSTATUS ztKERNEL_FUNCTION_ReallocateUniformArguments(ztKERNEL_FUNCTION* kernel, uint32_t size) {
    TZC_TRY(checkRoutine(kernel));
    return sl::resizeArray(kernel->uniformArguments, kernel->uniformArgumentArraySize,
                           kernel->uniformArgumentCount, size);
}
ztSTATUS ztKERNEL_FUNCTION_GetUniformArgumentCount(const ztKERNEL_FUNCTION* kernel,
                                                   uint32_t* count) {
    TZC_TRY(checkRoutine(kernel));
    return give(count, kernel->uniformArgumentCount);
}
ztSTATUS ztKERNEL_FUNCTION_GetUniformArgument(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                              ztUNIFORM** uniform) {
    TZC_TRY(checkRoutine(kernel));
    return give(uniform, uniformArgumentsOf(kernel).at(position));
}

ztSTATUS ztKERNEL_FUNCTION_AddImageSampler(ztKERNEL_FUNCTION* kernel, uint8_t image,
                                           uint32_t isConstantSampler, uint32_t sampler) {
    TZC_TRY(checkRoutine(kernel));
    TZC_TRY(sl::makeRoom(kernel->imageSamplers, kernel->imageSamplerArraySize,
                         kernel->imageSamplerCount));
    kernel->imageSamplers[kernel->imageSamplerCount++] = {image, isConstantSampler, sampler};
    return ztSTATUS_OK;
}

ztSTATUS ztKERNEL_FUNCTION_ReallocateImageSamplers(ztKERNEL_FUNCTION* kernel, uint32_t size) {
    TZC_TRY(checkRoutine(kernel));
    return sl::resizeArray(kernel->imageSamplers, kernel->imageSamplerArraySize,
                           kernel->imageSamplerCount, size);
}
ztSTATUS ztKERNEL_FUNCTION_GetImageSamplerCount(const ztKERNEL_FUNCTION* kernel, uint32_t* count) {
    TZC_TRY(checkRoutine(kernel));
    return give(count, kernel->imageSamplerCount);
}
ztSTATUS ztKERNEL_FUNCTION_GetImageSampler(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                           uint8_t* image, uint32_t* isConstantSampler,
                                           uint32_t* sampler) {
    TZC_TRY(checkRoutine(kernel));
    if (position >= kernel->imageSamplerCount) return ztSTATUS_FAILED;
    const ztIMAGE_SAMPLER& pair = kernel->imageSamplers[position];
    if (image) *image = pair.image;
    if (isConstantSampler) *isConstantSampler = pair.isConstantSampler;
    return give(sampler, pair.sampler);
}

ztSTATUS ztKERNEL_FUNCTION_AddKernelFunctionProperties(ztKERNEL_FUNCTION* kernel, uint32_t type,
                                                       uint32_t valueCount,
                                                       const uint32_t* values) {
    if (!kernel || (valueCount && !values)) return ztSTATUS_INVALID_ARGUMENT;
    // Both cases are warned of, and the property is stored nonetheless. For an unknown type the
    // count is not looked at.
    if (type > ztKERNEL_GROUP_SIZE_HINT)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "%u is no ztKERNEL_PROPERTY_TYPE, and says nothing of the kernel '%s'", type,
                 kernel->function.name);
    else if (valueCount != 3)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the size of a work group is 3 numbers, and the kernel '%s' gets %u",
                 kernel->function.name, valueCount);
    // Both arrays get room before either count changes, because ztKERNEL_FUNCTION_GetProperty()
    // finds values by the sum of the earlier counts, and a property without its values would shift
    // those that follow.
    TZC_TRY(sl::makeRoom(kernel->properties, kernel->propertyArraySize, kernel->propertyCount));
    TZC_TRY(sl::makeRoom(kernel->propertyValues, kernel->propertyValueArraySize,
                         kernel->propertyValueCount, valueCount));
    kernel->properties[kernel->propertyCount++] = {type, valueCount};
    std::copy_n(values, valueCount, kernel->propertyValues + kernel->propertyValueCount);
    kernel->propertyValueCount += valueCount;
    return ztSTATUS_OK;
}

ztSTATUS ztKERNEL_FUNCTION_GetPropertyCount(const ztKERNEL_FUNCTION* kernel, uint32_t* count) {
    TZC_TRY(checkRoutine(kernel));
    return give(count, kernel->propertyCount);
}

ztSTATUS ztKERNEL_FUNCTION_GetProperty(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                       uint32_t* valueCount, uint32_t* type, uint32_t* values) {
    TZC_TRY(checkRoutine(kernel));
    if (position >= kernel->propertyCount) return ztSTATUS_FAILED;
    const uint32_t* first = kernel->propertyValues;
    // The values of the properties lie end to end in one array. If the first two have 3 values
    // each, those of the property at position 2 start at 3 + 3 = 6.
    for (const ztKERNEL_PROPERTY& earlier : std::span(kernel->properties, position))
        first += earlier.valueCount;
    const ztKERNEL_PROPERTY& property = kernel->properties[position];
    // The caller's array must have room for valueCount numbers. A first call with null for values
    // gives that count.
    if (values) std::copy_n(first, property.valueCount, values);
    if (valueCount) *valueCount = property.valueCount;
    return give(type, property.type);
}
