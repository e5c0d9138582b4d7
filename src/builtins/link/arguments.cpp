// Arguments and calls, and the sizes that texture queries get.
#include "builtins/link/arguments.h"

#include "builtins/link/companions.h"
#include "builtins/patch/name.h"
#include "legacy/shader/merge/function_copy.h"

using namespace tzc;

namespace {

// The kinds between ztFUNCTION_KIND_FIRST_LEVEL_QUERY, which is 71, and
// ztFUNCTION_KIND_LAST_LEVEL_QUERY, 77, have no names. In spite of those two names, 71 to 74
// gather, only 75 and 76 ask for levels, and 77 fetches from a multisample texture. Not all have
// functions in the built-in libraries; docs/libraries.md lists those that do.
constexpr uint32_t kLastGatherKind = 74;
constexpr uint32_t kLastLevelsKind = 76;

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

uint32_t samplerFlagOf(uint32_t kind) {
    if (kind < ztFUNCTION_KIND_FIRST_LEVEL_QUERY || kind > kLastLevelsKind) return 0;
    return kind <= kLastGatherKind ? ztUNIFORM_FLAG_GATHERED : ztUNIFORM_FLAG_LEVELS_QUERIED;
}

}  // namespace

namespace tzc::patch {

ztSTATUS insertArgument(ztSHADER* shader, ztFUNCTION* function, uint32_t position, const char* name,
                        uint32_t type, uint32_t precision, uint8_t qualifier) {
    if (position > function->argumentCount) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    ztVARIABLE* variable;
    TZC_TRY(addVariable(shader, name, type, 1, precision, &variable));
    variable->category = ztVARIABLE_IN_ARGUMENT + qualifier;
    TZC_TRY(ztFUNCTION_AddArgument(function, variable->index, variable->tempIndex,
                                   enableOf(variable), qualifier, precision, false));
    const std::span arguments = argumentsOf(function);
    std::rotate(arguments.begin() + position, arguments.end() - 1, arguments.end());
    return ztSTATUS_OK;
}

ztSTATUS findCalls(const ztSHADER* shader, const ztFUNCTION* function,
                   sl::Scratch<uint32_t>& calls) {
    const std::span code = codeOf(shader);
    for (uint32_t index = 0; index < code.size(); ++index)
        if (code[index].opcode == ztSL_CALL && code[index].target.index == function->codeStart)
            TZC_TRY(calls.push(index));
    return ztSTATUS_OK;
}

uint32_t findArgumentMove(const ztSHADER* shader, uint32_t call, uint32_t temp) {
    while (call--) {
        const ztSL_INSTRUCTION& inst = shader->code[call];
        if (sl::roleOf(inst) == sl::Role::Jump || inst.opcode == ztSL_RET) break;
        if (sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).number() == temp)
            return call;
    }
    return sl::kNoPosition;
}

}  // namespace tzc::patch

uint32_t _ztFUNCTION_FindArgumentByTemp(const ztSHADER* shader, const ztFUNCTION* function,
                                        uint32_t temp, bool isInput) {
    for (uint32_t position = 0; position < function->argumentCount; ++position) {
        const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
        if (argument.qualifier != (isInput ? ztARGUMENT_OUT : ztARGUMENT_IN) &&
            temp - argument.temp < sl::tempsOfArgument(shader, function, position))
            return position;
    }
    return sl::kNoPosition;
}

ztFUNCTION* _ztSHADER_FindFunctionByArgumentTemp(const ztSHADER* shader, uint32_t temp) {
    return functionsOf(shader).find([&](const ztFUNCTION* function) {
        return _ztFUNCTION_FindArgumentByTemp(shader, function, temp, true) != sl::kNoPosition ||
               _ztFUNCTION_FindArgumentByTemp(shader, function, temp, false) != sl::kNoPosition;
    });
}

ztSTATUS _ztLIB_AddLevelBaseSizeArgs(ztSHADER* shader, ztFUNCTION* function, bool withLod) {
    uint32_t position = 0;
    for (const patch::Companion& companion : std::span(kLevelCompanions, 1 + withLod))
        TZC_TRY(patch::insertArgument(shader, function, ++position, companion.argumentName,
                                      companion.argumentType, companion.precision));
    return ztSTATUS_OK;
}

ztSTATUS _ztLIB_PassLevelBaseSize(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind) {
    const uint32_t count = 1 + takesLevelRange(kind);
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
