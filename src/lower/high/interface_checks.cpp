// Inputs and outputs as a front end declares them: whether their stage has them, whether somebody
// knows them by a name or a location, and whether the built-in ones have the right types.
#include <strings.h>

#include <cstring>

#include "lower/high/builtin_io.h"
#include "lower/high/distances.h"
#include "lower/high/expand.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"

namespace tzc {
namespace {

// Whether the application knows an input or output by its location alone, or by its name if it is
// that of a compute stage. Members have their own, and what the compiler adds needs none.
bool isFromOutside(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    const bool isFirst = shader->kind == NUR_SHADER_VERTEX || shader->kind == NUR_SHADER_COMPUTE;
    const bool isOutside =
        (isFirst && io->storageClass == NUR_STORAGE_IN) ||
        (shader->kind == NUR_SHADER_FRAGMENT && io->storageClass == NUR_STORAGE_OUT);
    // In a compute stage, the names with a # are those of attributes of the legacy interface.
    const bool isAdded = io->flags & NUR_SYMFLAG_COMPILER_GEN ||
                         (*textAt(shader, io->nameId) == '#' && shader->kind != NUR_SHADER_COMPUTE);
    return isOutside && !isAdded && !holdsStructs(shader, io->typeId);
}

// Refuses built-in inputs and outputs that their stage does not have.
TZC_ERR checkOwner(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    const bool isInput =
        io->storageClass == NUR_STORAGE_IN || io->storageClass == NUR_STORAGE_PATCH_IN;
    if (isInput && shader->kind == NUR_SHADER_GEOMETRY && io->nameId == NUR_NAME_GL_PRIMITIVE_ID) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'gl_PrimitiveID' is an output of the geometry stage, and the input "
                          "'gl_PrimitiveIDIn'");
    }
    // A library may be linked into any stage.
    const uint32_t own = shader->kind == NUR_SHADER_LIBRARY ? UINT32_MAX : 1u << shader->kind;
    const BuiltinIo& builtin = builtinIo(io->nameId);
    if (own & (isInput ? builtin.readers : builtin.writers)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "the %s stage has no built-in %s '%s'",
                      stageName(shader), isInput ? "input" : "output", nameOf(io));
}

bool isTessLevelName(uint32_t nameId) {
    return nameId == NUR_NAME_GL_TESS_LEVEL_OUTER || nameId == NUR_NAME_GL_TESS_LEVEL_INNER;
}

bool isPositionOrPointSize(uint32_t nameId) {
    return nameId == NUR_NAME_GL_POSITION || nameId == NUR_NAME_GL_IN_GL_POSITION ||
           nameId == NUR_NAME_GL_POINT_SIZE || nameId == NUR_NAME_GL_IN_GL_POINT_SIZE;
}

// Only tessellation has patches: its control stage writes what each has, and the next one reads it.
// The chip itself gives the other built-in inputs, in registers, and the patch's id in both ways.
TZC_ERR checkPatch(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    const bool isOutput = io->storageClass == NUR_STORAGE_PATCH_OUT;
    if (io->nameId == NUR_NAME_GL_TESS_COORD || io->nameId == NUR_NAME_GL_PATCH_VERTICES_IN) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has the storage class NUR_STORAGE_PATCH_IN, and "
                          "must have NUR_STORAGE_IN",
                          nameOf(io), stageName(shader));
    }
    if (shader->kind == (isOutput ? NUR_SHADER_TC : NUR_SHADER_TE) ||
        shader->kind == NUR_SHADER_LIBRARY)
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has the storage class NUR_STORAGE_PATCH_%s, which only "
                      "the tessellation %s stage has",
                      nameOf(io), stageName(shader), isOutput ? "OUT" : "IN",
                      isOutput ? "control" : "evaluation");
}

// Whether the rasterizer or what comes behind the fragment stage knows it by its name.
bool isKnownByName(uint32_t nameId) {
    return nameId == NUR_NAME_GL_POSITION || nameId == NUR_NAME_GL_POINT_SIZE ||
           nameId == NUR_NAME_GL_FRAG_DEPTH || nameId == NUR_NAME_GL_SAMPLE_MASK;
}

// Refuses names and locations that contradict each other.
TZC_ERR checkKnownByName(const NUR_Symbol* io) {
    const bool isBlock = io->nameId == NUR_NAME_GL_IN || io->nameId == NUR_NAME_GL_OUT ||
                         io->nameId == NUR_NAME_GL_PER_VERTEX;
    if (isBlock && isBuiltinType(io->typeId)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage is called as a block: one of its members is "
                          "gl_in.gl_Position as an input, and gl_Position as an output",
                          nameOf(io), stageName(shaderOf(io)));
    }
    if (!isKnownByName(io->nameId) || io->location == -1) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has a location, and is known by its name", nameOf(io),
                      stageName(shaderOf(io)));
}

// Refuses an input or output that nobody would find:
//
//     built-in             where its stage does not have it (checkOwner)
//     with a location      in the compute stage, which has no neighbour or target
//     with neither         when it is called gl_ like a built-in one, when its location was set to
//                          -1, and when the application should know it (isFromOutside); else the
//                          neighbouring stage knows its name
TZC_ERR checkIsKnown(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    if (io->nameId < NUR_NAME_UPPER_BOUND) return checkOwner(io);
    if (!std::strcmp(textAt(shader, io->nameId), "gl_FragCoord")) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'gl_FragCoord' of the %s stage is no built-in name: the place of a "
                          "fragment is gl_Position, without a location",
                          stageName(shader));
    }
    if (io->location != -1) {
        if (!isCompute) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' has a location, and the compute stage has no neighbour or target",
                          nameOf(io));
    }
    const bool seemsBuiltin = !std::strncmp(textAt(shader, io->nameId), "gl_", 3);
    const bool wasSetToNone = io->layoutFlags & NUR_LAYOUT_HAS_LOCATION;
    if (!seemsBuiltin && !wasSetToNone && !isFromOutside(io)) return TZC_OK;
    if (!seemsBuiltin && !isCompute) {
        return TZC_REFUSE(
            TZC_ERR_INVALID_DATA,
            "'%s' of the %s stage has no location, which nurSymbolSetLocation gives it", nameOf(io),
            stageName(shader));
    }
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has no location, and no built-in one is called so",
                      nameOf(io), stageName(shader));
}

bool isFloats(uint32_t typeId, uint32_t most) {
    return typeFlagsOf(typeId) & NUR_BUILTIN_FLOAT && builtinType(typeId).componentCount <= most;
}

bool holdsFloats(const NUR_Symbol* io) {
    return typeFlagsOf(typeInsideArrays(shaderOf(io), io->typeId)->typeId) & NUR_BUILTIN_FLOAT;
}

// What a built-in input or output must be, or null when its type is right or any will do. An array
// has one element for each vertex.
const char* wantedTypeOf(const NUR_Symbol* io) {
    switch (io->nameId) {
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_IN_GL_POSITION: {
            if (io->typeId == NUR_TYPE_FLOAT_X4 || !isBuiltinType(io->typeId)) return nullptr;
            // A stage that reads it may leave out the last components.
            const bool isPart =
                io->storageClass == NUR_STORAGE_IN && typeFlagsOf(io->typeId) & NUR_BUILTIN_FLOAT;
            return isPart ? nullptr : "vec4";
        }
        case NUR_NAME_GL_TESS_LEVEL_OUTER:
        case NUR_NAME_GL_TESS_LEVEL_INNER:
            return holdsFloats(io) ? nullptr : "of floats";
        case NUR_NAME_GL_FRONT_FACING:
        case NUR_NAME_GL_HELPER_INVOCATION:
            return typeFlagsOf(io->typeId) & NUR_BUILTIN_FLOAT ? "bool" : nullptr;
        case NUR_NAME_GL_POINT_COORD:
        case NUR_NAME_GL_SAMPLE_POSITION:
            return !isBuiltinType(io->typeId) || isFloats(io->typeId, 2) ? nullptr : "vec2";
        case NUR_NAME_GL_TESS_COORD:
            return !isBuiltinType(io->typeId) || isFloats(io->typeId, 3) ? nullptr : "vec3";
        case NUR_NAME_GL_POINT_SIZE:
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return !isBuiltinType(io->typeId) || isFloats(io->typeId, 1) ? nullptr : "float";
        case NUR_NAME_GL_FRAG_DEPTH:
            return isFloats(io->typeId, 1) ? nullptr : "float";
        default:
            return builtinIo(io->nameId).integers && holdsFloats(io) ? "of integers" : nullptr;
    }
}

// Whether code uses so many components of a built-in vector that may be declared longer than it is,
// by a front end that has only registers of four.
bool usesWhatIsThere(const NUR_Symbol* io, uint32_t channels) {
    const auto isWithin = [&](uint32_t count) {
        return isFloats(io->typeId, NUR_CHANNEL_COUNT) && !(channels >> count);
    };
    switch (io->nameId) {
        case NUR_NAME_GL_POINT_COORD:
        case NUR_NAME_GL_SAMPLE_POSITION:
            return isWithin(2);
        case NUR_NAME_GL_TESS_COORD:
            return isWithin(3);
        case NUR_NAME_GL_POINT_SIZE:
        case NUR_NAME_GL_FRAG_DEPTH:
            return isWithin(1);
        default:
            return false;
    }
}

// How many elements the chip has for an array, or 0 for what may be none. Behind its tessellation
// levels it keeps others, and behind the mask of samples nothing.
uint32_t mostElements(uint32_t nameId) {
    switch (nameId) {
        case NUR_NAME_GL_TESS_LEVEL_OUTER:
            return 4;
        case NUR_NAME_GL_TESS_LEVEL_INNER:
            return 2;
        case NUR_NAME_GL_SAMPLE_MASK:
        case NUR_NAME_GL_SAMPLE_MASK_IN:
            return 1;
        default:
            return 0;
    }
}

// Each tessellation level has a register of its own, so that a vector would get the first alone.
TZC_ERR checkElements(const NUR_Symbol* io) {
    const uint32_t most = mostElements(io->nameId);
    if (!most) return TZC_OK;
    if (isBuiltinType(io->typeId)) {
        if (!isTessLevelName(io->nameId) || builtinType(io->typeId).componentCount == 1)
            return TZC_OK;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has the type %s, and must be an array of floats",
                          nameOf(io), stageName(shaderOf(io)), builtinType(io->typeId).name);
    }
    const uint32_t length = arrayLengthOf(typeAt(shaderOf(io), io->typeId));
    if (length <= most) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' of the %s stage has %u elements, and may have %u",
                      nameOf(io), stageName(shaderOf(io)), length, most);
}

// Textures and images are no values, and each vertex has one position.
TZC_ERR checkType(const NUR_Symbol* io) {
    const NUR_Type* type = typeInsideArrays(shaderOf(io), io->typeId);
    const uint32_t flags = typeFlagsOf(type->typeId);
    const bool isValue = flags & NUR_BUILTIN_HAS_DATA && !(flags & NUR_BUILTIN_ANY_IMAGE);
    if (isBuiltinType(type->typeId) && !isValue) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has the type %s, of which there are no values",
                          nameOf(io), stageName(shaderOf(io)), builtinType(type->typeId).name);
    }
    if (shaderOf(io)->kind == NUR_SHADER_VERTEX && io->storageClass == NUR_STORAGE_IN &&
        io->location != -1 && flags & NUR_BUILTIN_BOOL) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the vertex stage is a bool, which no vertex buffer has",
                          nameOf(io));
    }
    TZC_TRY(checkElements(io));
    if (!isPositionOrPointSize(io->nameId) || isBuiltinType(io->typeId) ||
        arrayLengthOf(typeAt(shaderOf(io), io->typeId)) < 2)
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage is an array, and must have the type of one vertex",
                      nameOf(io), stageName(shaderOf(io)));
}

// Which variables lie in memory, or were packed into others, is found later.
TZC_ERR checkFlags(const NUR_Symbol* io) {
    const uint32_t flag = io->flags & (NUR_SYMFLAG_LD_ST_ATTR | NUR_SYMFLAG_VECTORIZED_OUT);
    if (!flag) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has the flag 0x%x, which only the library sets",
                      nameOf(io), stageName(shaderOf(io)), flag);
}

void warnOfTwoPlaces(const NUR_Symbol* io) {
    constexpr uint32_t kBoth = NUR_IOFLAG_CENTROID | NUR_IOFLAG_SAMPLE;
    if ((io->flags & kBoth) != kBoth) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "'%s' of the %s stage is for the centroid, and for each sample",
             nameOf(io), stageName(shaderOf(io)));
}

// The chip gets halves packed, and interpolates only floats.
void warnOfHalves(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    const uint32_t typeId = typeInsideArrays(shader, io->typeId)->typeId;
    if (shader->kind != NUR_SHADER_FRAGMENT || io->storageClass != NUR_STORAGE_IN ||
        io->flags & NUR_SYMFLAG_FLAT || !isBuiltinType(typeId) ||
        builtinType(typeId).componentTypeId != NUR_TYPE_HALF)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the fragment stage has the type %s, which is not interpolated: floats are, "
             "and NUR_SYMFLAG_FLAT says that it is meant",
             nameOf(io), builtinType(typeId).name);
}

// Vulkan has no such name. Code that reads both may look for the first instance.
void warnOfInstanceId(const NUR_Symbol* io) {
    if (io->nameId != NUR_NAME_GL_INSTANCE_ID ||
        NUR_Shader_FindSymbolByNameId(shaderOf(io), NUR_SYM_VARIABLE, NUR_NAME_GL_INSTANCE_INDEX))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'gl_InstanceID' of the %s stage lacks the first instance that is drawn, which "
             "gl_InstanceIndex has",
             stageName(shaderOf(io)));
}

void warnOfLostOutput(const NUR_Symbol* io) {
    if (shaderOf(io)->kind != NUR_SHADER_COMPUTE || io->storageClass != NUR_STORAGE_OUT) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "'%s' is an output of the compute stage, which nobody gets",
             nameOf(io));
}

}  // namespace

// A stage that sees several vertices must know of each input whether it is that of a vertex or of
// the patch. So must a tessellation control stage of its outputs.
TZC_ERR checkVertexOrPatch(const NUR_Symbol* io) {
    if (isPerPatch(io)) return checkPatch(io);
    const NUR_Shader* shader = shaderOf(io);
    const bool isInput = io->storageClass == NUR_STORAGE_IN,
               seesVertices = isInput ? hasAttributeMemory(shader) : shader->kind == NUR_SHADER_TC;
    const bool isMarked = io->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX;
    if (isMarked && !isInput && !seesVertices && io->storageClass == NUR_STORAGE_OUT &&
        shader->kind != NUR_SHADER_LIBRARY)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has NUR_SYMFLAG_ARRAYED_PER_VERTEX, and only a "
                          "tessellation control stage has outputs of several vertices",
                          nameOf(io), stageName(shader));
    const uint32_t spared = NUR_SYMFLAG_ARRAYED_PER_VERTEX | NUR_SYMFLAG_COMPILER_GEN;
    if (!seesVertices || io->flags & spared || (!isInput && io->storageClass != NUR_STORAGE_OUT))
        return TZC_OK;
    const char* patch = isInput ? "NUR_STORAGE_PATCH_IN" : "NUR_STORAGE_PATCH_OUT";
    if (isTessLevelName(io->nameId)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has not the storage class %s, as what a patch has",
                          nameOf(io), stageName(shader), patch);
    }
    const bool isOfVertex = isPositionOrPointSize(io->nameId) || isDistance(io->nameId);
    if (io->nameId < NUR_NAME_UPPER_BOUND && !isOfVertex) return TZC_OK;
    const bool hasPatches = shader->kind != NUR_SHADER_GEOMETRY,
               isNamedInBlock = std::strstr(nameOf(io), "gl_in.");
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s%s' of the %s stage is not marked as what each vertex has, by "
                      "NUR_SYMFLAG_ARRAYED_PER_VERTEX%s%s",
                      isInput && isOfVertex && !isNamedInBlock ? "gl_in." : "", nameOf(io),
                      stageName(shader), hasPatches ? ", nor as what the patch has, by " : "",
                      hasPatches ? patch : "");
}

void warnOfTruthColor(const NUR_Symbol* io) {
    const NUR_Shader* shader = shaderOf(io);
    if (shader->kind != NUR_SHADER_FRAGMENT || io->storageClass != NUR_STORAGE_OUT ||
        io->nameId < NUR_NAME_UPPER_BOUND || !(typeFlagsOf(io->typeId) & NUR_BUILTIN_BOOL) ||
        shader->clientKind == NUR_CLIENT_D3D)  // whose integers are its truth values
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the fragment stage has the type %s, and no target holds truth values",
             nameOf(io), builtinType(io->typeId).name);
}

void warnOfLocation(const NUR_Symbol* global) {
    if (!(global->layoutFlags & NUR_LAYOUT_HAS_LOCATION) || global->location == -1) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the %s stage has a location, and is no input or output, as its "
             "storage class says",
             nameOf(global), stageName(shaderOf(global)));
}

TZC_ERR checkInputOrOutput(const NUR_Symbol* io) {
    TZC_TRY(checkFlags(io));
    TZC_TRY(checkType(io));
    warnOfTwoPlaces(io);
    warnOfTruthColor(io);
    warnOfHalves(io);
    if (io->storageClass == NUR_STORAGE_GLOBAL) warnOfLocation(io);
    TZC_TRY(checkIsKnown(io));
    warnOfInstanceId(io);
    warnOfLostOutput(io);
    TZC_TRY(checkVertexOrPatch(io));
    TZC_TRY(checkBuiltinType(io));
    return checkKnownByName(io);
}

TZC_ERR checkExpandedIo(const NUR_Symbol* io, uint32_t channels) {
    const bool isFragmentInput =
        io->storageClass == NUR_STORAGE_IN && shaderOf(io)->kind == NUR_SHADER_FRAGMENT;
    if (io->nameId == NUR_NAME_GL_COLOR && isFragmentInput)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the fragment stage has no input 'gl_Color': the varying has the name "
                          "that the stage before gives it, gl_FrontColor");
    const bool isAdded =
        io->flags & NUR_SYMFLAG_COMPILER_GEN || *textAt(shaderOf(io), io->nameId) == '#';
    if (shaderOf(io)->kind == NUR_SHADER_COMPUTE && io->nameId >= NUR_NAME_UPPER_BOUND && !isAdded)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' is not built in, and the compute stage has no neighbour or target",
                          nameOf(io));
    // In the older languages gl_Color is an attribute and a target too.
    if (io->nameId < NUR_NAME_UPPER_BOUND && io->nameId != NUR_NAME_GL_COLOR) {
        TZC_TRY(checkOwner(io));
        if (!usesWhatIsThere(io, channels)) TZC_TRY(checkBuiltinType(io));
        TZC_TRY(checkElements(io));
    }
    return TZC_OK;
}

void warnOfName(const NUR_Symbol* io) {
    const char* name = textAt(shaderOf(io), io->nameId);
    if (io->nameId < NUR_NAME_UPPER_BOUND || std::strncmp(name, "gl_", 3) != 0) return;
    const char* meant = nullptr;
    for (const char* builtin : kBuiltinNames)
        if (!strcasecmp(name, builtin)) meant = builtin;
    if (!std::strcmp(name, "gl_Depth")) meant = "gl_FragDepth";
    if (!std::strcmp(name, "gl_FragCoord")) meant = "gl_Position";
    if (!meant) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "'%s' of the %s stage is not built in: that is called '%s'",
             name, stageName(shaderOf(io)), meant);
}

TZC_ERR checkBuiltinType(const NUR_Symbol* io) {
    const char* wanted = wantedTypeOf(io);
    if (!wanted) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' of the %s stage has the type %s, and must be %s",
                      nameOf(io), stageName(shaderOf(io)),
                      typeInfo(typeInsideArrays(shaderOf(io), io->typeId)->typeId).name, wanted);
}

}  // namespace tzc
