// Library functions about a texture get the size of its base level behind the sampler. They have
// the kinds 70 to 77, of which tzc/legacy/function.h names three, and two of those misleadingly:
//
//     70        textureSize()              gets the range of the sampler's levels too
//     71        textureGather()            reads the size if the chip cannot gather
//     72 - 74   the same with offsets      reads it, to add an offset to the coordinate
//     75, 76    queries of the levels      reads it
//     77        texelFetch() of a sample   reads it if the chip cannot fetch a sample
//
// docs/libraries.md lists the functions that the built-in libraries have.
#include "builtins/link/companions.h"
#include "builtins/link/kinds.h"
#include "builtins/patch/name.h"
#include "config/chip.h"

using namespace tzc;

namespace {

constexpr uint32_t kGather = ztFUNCTION_KIND_FIRST_LEVEL_QUERY;
constexpr uint32_t kLastGather = 74;
constexpr uint32_t kLastLevelsQuery = 76;
constexpr uint32_t kMultisampleFetch = ztFUNCTION_KIND_LAST_LEVEL_QUERY;

uint32_t samplerFlagOf(uint32_t kind) {
    if (kind < kGather || kind > kLastLevelsQuery) return 0;
    return kind <= kLastGather ? ztUNIFORM_FLAG_GATHERED : ztUNIFORM_FLAG_LEVELS_QUERIED;
}

ztSTATUS getChild(ztSHADER* shader, const ztUNIFORM* parent, const char* format,
                  patch::UniformShape shape, ztUNIFORM** out) {
    for (ztUNIFORM* child : childrenOf(shader, parent))
        if (child->category == shape.category) return sl::give(out, child);
    patch::Name name;
    TZC_TRY(name.add(format, parent->name));
    shape.length = parent->arrayLength;
    shape.parent = parent;
    return patch::addUniform(shader, name.text(), shape, out);
}

ztSTATUS getLevelBaseSize(ztSHADER* shader, const ztUNIFORM* sampler, ztUNIFORM** out) {
    return getChild(shader, sampler, "#%s$LevelBaseSize",
                    {ztTYPE_INT_X3, ztPRECISION_MEDIUM, ztUNIFORM_LEVEL_BASE_SIZE}, out);
}

ztSTATUS getLodMinMax(ztSHADER* shader, const ztUNIFORM* sampler, ztUNIFORM** out) {
    return getChild(shader, sampler, "#%s$LodMinMax",
                    {ztTYPE_INT_X4, ztPRECISION_MEDIUM, ztUNIFORM_LOD_MIN_MAX}, out);
}

// In the order in which they follow the sampler among the arguments.
constexpr patch::Companion kLevelCompanions[] = {
    {"#input_levelBaseSize", ztTYPE_INT_X3, ztPRECISION_MEDIUM, getLevelBaseSize},
    {"#input_lodMinMax", ztTYPE_INT_X4, ztPRECISION_MEDIUM, getLodMinMax},
};

}  // namespace

bool patch::takesLevelSizes(uint32_t kind) {
    return kind >= ztFUNCTION_KIND_TEXTURE_SIZE && kind <= kMultisampleFetch;
}

bool patch::readsLevelSizes(uint32_t kind) {
    if (kind == kGather) return !chipHas(TZC_HW_GATHER_INSTS);
    if (kind == kMultisampleFetch) return !chipHas(TZC_HW_MULTISAMPLE_FETCH);
    return takesLevelSizes(kind);
}

bool patch::takesLevelRange(uint32_t kind) {
    return kind == ztFUNCTION_KIND_TEXTURE_SIZE;
}

ztSTATUS _ztLIB_AddLevelBaseSizeArgs(ztSHADER* shader, ztFUNCTION* function, bool withLod) {
    uint32_t position = 0;
    for (const patch::Companion& companion : std::span(kLevelCompanions, 1 + withLod))
        TZC_TRY(patch::insertArgument(shader, function, ++position, companion.argumentName,
                                      companion.argumentType, companion.precision));
    return ztSTATUS_OK;
}

ztSTATUS _ztLIB_PassLevelBaseSize(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind) {
    const uint32_t count = 1 + patch::takesLevelRange(kind);
    if (function->argumentCount <= count) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    const uint32_t sampler = function->arguments[0].temp;
    patch::OpaqueArguments opaque(shader);
    TZC_TRY(opaque.prepare());
    sl::Scratch<uint32_t> calls;
    TZC_TRY(patch::findCalls(shader, function, calls));
    sl::Scratch<ztUNIFORM*> samplers;
    for (const uint32_t call : calls) {
        TZC_TRY(opaque.findUniforms(call, sampler, samplers));
        for (uint32_t i = 0; i < count; ++i)
            TZC_TRY(opaque.passCompanion(call, sampler, kLevelCompanions[i],
                                         patch::argumentOf(function, 1 + i, ztSL_INT)));
    }
    for (ztUNIFORM* uniform : samplers) uniform->flags |= samplerFlagOf(kind);
    return opaque.finish();
}

ztSTATUS _ztLIB_GetImageSizeUniform(ztSHADER* shader, const ztUNIFORM* image, ztUNIFORM** size) {
    return getChild(shader, image, "#sh_imageSize$%s",
                    {ztTYPE_INT_X4, ztPRECISION_HIGH, ztUNIFORM_LEVEL_BASE_SIZE}, size);
}
