// Some library functions take more arguments than the front end declares: what a sampler or image
// is like, or where the samples lie. The shader's record of such a function gets these arguments
// before the library's code is copied, and each call gets the moves that fill them afterwards.
#pragma once

#include "builtins/patch/members.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/opcodes.h"

// The position of the argument that lies on the temp, or kNoPosition. An input is what the function
// reads, any other what it writes; an argument may be both.
uint32_t _ztFUNCTION_FindArgumentByTemp(const ztSHADER* shader, const ztFUNCTION* function,
                                        uint32_t temp, bool isInput);
// The first function that has the temp for an argument, or null.
ztFUNCTION* _ztSHADER_FindFunctionByArgumentTemp(const ztSHADER* shader, uint32_t temp);

// Texture queries and gathers get the size of the sampler's base level, as an argument behind the
// sampler. textureSize() alone gets the range of the sampler's levels too.
constexpr bool takesLevelRange(uint32_t kind) {
    return kind == ztFUNCTION_KIND_TEXTURE_SIZE;
}
// The first declares these arguments, and the second fills them in every call. `withLod` is
// takesLevelRange() of the kind.
ztSTATUS _ztLIB_AddLevelBaseSizeArgs(ztSHADER* shader, ztFUNCTION* function, bool withLod);
ztSTATUS _ztLIB_PassLevelBaseSize(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind);

// Adds the uniform when the image has none.
ztSTATUS _ztLIB_GetImageSizeUniform(ztSHADER* shader, const ztUNIFORM* image, ztUNIFORM** size);

namespace tzc::patch {

// The new argument lies on a new temp, which gets a variable of its own.
ztSTATUS insertArgument(ztSHADER* shader, ztFUNCTION* function, uint32_t position, const char* name,
                        uint32_t type, uint32_t precision, uint8_t qualifier = ztARGUMENT_IN);

inline sl::Target argumentOf(const ztFUNCTION* function, uint32_t position, uint32_t format) {
    const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
    return sl::target(argument.temp, argument.enable, format, argument.precision);
}

// Lists the calls of a function that has code. The shader must be packed.
ztSTATUS findCalls(const ztSHADER* shader, const ztFUNCTION* function,
                   sl::Scratch<uint32_t>& calls);
// The last instruction before that one, with no jump or call between them, that writes the temp; or
// kNoPosition.
uint32_t findArgumentMove(const ztSHADER* shader, uint32_t call, uint32_t temp);

// For imageSize(): every call passes the size of the image in place of the image.
ztSTATUS passImageSizes(ztSHADER* shader, const ztFUNCTION* function);
// Every call goes to the variant for the format of its image.
ztSTATUS chooseImageVariants(ztSHADER* shader, ztSHADER* library, const ztFUNCTION* function);

// For interpolateAt...(): the fragment's position, and where its samples lie.
ztSTATUS addSampleArguments(ztSHADER* shader, ztFUNCTION* function, uint32_t kind);
ztSTATUS passSampleArguments(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind);

}  // namespace tzc::patch
