// The symbols of a shader as the later levels know them: variables in registers, and blocks behind
// the uniforms that hold their addresses.
#include <algorithm>
#include <cstring>

#include "lower/high/misfits.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/numeric.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// Reached from expandEach when the symbol found under a list's id carries another id itself. The
// message gives the list's id first and the symbol's own second.
TZC_ERR refuseId(const NUR_Symbol* symbol, uint32_t id) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' of the %s stage was given the id %u, and has %u",
                      nameOf(symbol), stageName(shaderOf(symbol)), id, symbol->id);
}

// Calls expand(symbol) for those of the list that wait for it, but not for what that adds to it.
template <class Expand>
TZC_ERR expandEach(const NUR_Shader* shader, const NUR_IdList& list, Expand expand,
                   const NUR_Function* function = nullptr) {
    // The count is fixed before the first call, so symbols that expand() appends are not visited.
    // list.ids is read afresh each round, so an expansion may also replace the array.
    for (uint32_t i = 0, count = list.count; i < count; ++i) {
        // Parameters and local variables are looked up through their function, symbols of the
        // shader's own lists through the shader.
        NUR_Symbol* symbol = function ? NUR_Function_GetSymFromId(function, list.ids[i])
                                      : symbolAt(shader, list.ids[i]);
        // Skipping what no longer waits lets the same list be walked twice, which expandBlocks
        // does.
        if (!(symbol->flags & NUR_SYMFLAG_NEEDS_EXPANSION)) continue;
        if (symbol->id != list.ids[i]) return refuseId(symbol, list.ids[i]);
        TZC_TRY(expand(symbol));
    }
    return TZC_OK;
}

// Shortens the list in place and keeps the order of what stays: {5, 7, 9} without 7 becomes {5, 9}
// with a count of 2. The predicate gets ids, and the symbols themselves are left as they are.
template <class Predicate>
void eraseIf(NUR_IdList& list, Predicate predicate) {
    const std::span<uint32_t> ids = idsOf(list);
    list.count =
        static_cast<uint32_t>(std::remove_if(ids.begin(), ids.end(), predicate) - ids.begin());
}

// ---- uniforms

// Somebody may have written an integer for the value of a float. Kernels have such floats too.
void warnOfTinyFloats(const NUR_Symbol* uniform, const NUR_Const& value,
                      const NUR_BuiltinTypeInfo& type) {
    // The type is that of the constant, not of the uniform, so the span covers as many words as
    // the constant has components. A single suspicious one is enough for the warning.
    const std::span words(value.value.u32, type.componentCount);
    if (type.componentTypeId != NUR_TYPE_FLOAT || isOpenClKernel(shaderOf(uniform)) ||
        std::ranges::none_of(words, isSmallIntegerInFloat))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the value of '%s' of the %s stage is a float with the bits of a small integer",
             nameOf(uniform), stageName(shaderOf(uniform)));
}

// The bits of a constant are taken as they are, so those of a float make another number of an int.
TZC_ERR checkConstant(const NUR_Symbol* uniform, uint32_t typeId, uint32_t constId) {
    // typeId is the type of the uniform itself or, for an array, that of one element. This is also
    // how the message below chooses between constId and constIds.
    const NUR_Shader* shader = shaderOf(uniform);
    const NUR_Const* value = constantAt(shader, constId);
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    // A constant may be larger than what it fills, but not smaller. The missing constant has to be
    // ruled out first, since its type is read next.
    if (!value || typeInfo(value->typeId).byteSize < type.byteSize) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage is marked with NUR_UNIFLAG_INITIALIZED, and its "
                          "uniform->constId%s names no constant that is as large",
                          nameOf(uniform), stageName(shader), typeId == uniform->typeId ? "" : "s");
    }
    const NUR_BuiltinTypeInfo& given = typeInfo(value->typeId);
    if (misfits::areAlike(type, given)) {
        warnOfTinyFloats(uniform, *value, given);
        return TZC_OK;
    }
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has the type %s, and its value is a constant of the "
                      "type %s",
                      nameOf(uniform), stageName(shader), type.name, given.name);
}

// Checks the values of the uniforms and splits those that hold structs into leaves. The structs
// stay in the list beside their leaves until dropFlattenedSymbols removes them.
TZC_ERR flattenUniforms(NUR_Shader* shader) {
    for (uint32_t i = 0, count = shader->uniforms.count; i < count; ++i) {
        NUR_Symbol* uniform = symbolAt(shader, shader->uniforms.ids[i]);
        TZC_TRY(checkValueOf(uniform));
        warnOfDouble(uniform);
        if (uniform->nameId < NUR_NAME_UPPER_BOUND) TZC_TRY(checkBuiltinType(uniform));
        // From here on there are only uniforms with structs in them. Others have had their checks
        // and stay whole.
        if (!holdsStructs(shader, uniform->typeId)) continue;
        if (uniform->uniform->bindingKey != kNoArgument)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "'%s' of the %s stage is a struct, which no argument of a kernel may "
                              "be: each of its members may",
                              nameOf(uniform), stageName(shader));
        // Leaves of a push constant remain push constants, while those of any other storage class
        // become plain uniforms. Of the flags, only NUR_UNIFLAG_USED is handed down.
        const bool isPushed = uniform->storageClass == NUR_UNIFORM_PUSH_CONSTANT;
        Flattening leaves = {
            .shader = shader,
            .kind = NUR_SYM_UNIFORM,
            .storageClass = isPushed ? NUR_UNIFORM_PUSH_CONSTANT : NUR_UNIFORM_PLAIN,
            .flags = uniform->flags & NUR_UNIFLAG_USED};
        int32_t location;
        TZC_TRY(flatten(leaves, wholeOf(uniform, &location)));
        // Leads from the struct to the first of its leaves, which is known only once flatten has
        // run.
        uniform->redirectId = leaves.firstLeafId;
        uniform->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    }
    return TZC_OK;
}

// ---- inputs

// What follows from the inputs of a fragment, whether or not the front end says it. Nothing lies
// between two integers, so they are flat.
void noteInputs(NUR_Shader* shader) {
    // The flags set here concern how a fragment gets its inputs, so other stages are left alone.
    if (shader->kind != NUR_SHADER_FRAGMENT) return;
    for (const uint32_t id : idsOf(shader->attributes)) {
        NUR_Symbol* input = symbolAt(shader, id);
        const NUR_Type* type = typeInsideArrays(shader, input->typeId);
        // Arrays are looked through, so an ivec2[3] becomes flat just like an ivec2. An input
        // whose location is -1 has none, and keeps the flags that it came with.
        if (input->location != -1 && typeFlagsOf(type->typeId) & NUR_BUILTIN_INTEGER_OR_BOOL)
            input->flags |= NUR_SYMFLAG_FLAT;
        // One such input is enough to set the flag for the whole shader.
        if (isOfSample(input)) shader->flags |= NUR_SHADERFLAG_SAMPLE_RATE;
    }
}

// ---- blocks

// A front end may have put something in front of the name, with a dot between them.
const char* blockNameOf(const NUR_Shader* shader, const NUR_Symbol* block) {
    // Cuts at the first dot only: "a.b.c" gives "b.c". The result points into the stored name and
    // is no copy.
    const char* name = textAt(shader, block->nameId);
    const char* dot = std::strchr(name, '.');
    return dot ? dot + 1 : name;
}

bool isArray(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    return typeAt(shader, symbol->typeId)->kind == NUR_TYPEKIND_ARRAY;
}

// Both the address uniform and the blocks split from an array get their binding here. The flag is
// added to the layout flags, so those that the symbol already has survive.
void takeBinding(NUR_Symbol* symbol, const NUR_Symbol* block) {
    symbol->descriptorSet = block->descriptorSet;
    symbol->binding = block->binding;
    symbol->layoutFlags |= block->layoutFlags & NUR_LAYOUT_HAS_BINDING;
}

// The address of a storage block comes with its size.
TZC_ERR _tzcHLEXPAND_AddBaseAddrUniform(NUR_Shader* shader, const NUR_Symbol* block,
                                        uint32_t* outId) {
    // A uniform block needs one uint for its address, a storage block two, for address and size.
    // An array of blocks gets an array of these: three storage blocks share one uniform of three
    // uint pairs.
    const bool isStorage = block->kind == NUR_SYM_BUFFER;
    uint32_t typeId = isStorage ? NUR_TYPE_UINT_X2 : NUR_TYPE_UINT;
    if (isArray(shader, block)) {
        TZC_TRY(
            NUR_Shader_AddArrayType(shader, typeId, elementCountOf(block), /*stride=*/0, &typeId));
    }
    // A block named "x.Lights" thus gets the uniform "Lights_BaseAddr".
    const char* name = blockNameOf(shader, block);
    uint32_t nameId;
    // The address of shared variables is found by this very name later.
    const char* suffix = std::strcmp(name, "#sh_sharedVar") ? "_BaseAddr" : "";
    TZC_TRY(addFormattedString(shader, &nameId, "%s%s", name, suffix));
    TZC_TRY(addSymbolOfBlock(
        shader, NUR_SYM_UNIFORM, nameId, typeAt(shader, typeId),
        isStorage ? NUR_UNIFORM_STORAGE_BLOCK_ADDR : NUR_UNIFORM_UNIFORM_BLOCK_ADDR, outId));

    NUR_Symbol* address = symbolAt(shader, *outId);
    address->precision = NUR_PRECISION_HIGH;
    address->qualifier |= block->qualifier & NUR_QUALIFIER_VOLATILE;
    // Assigned, not added: the address counts as used whatever the block says, and takes over just
    // two of the block's flags.
    address->flags = NUR_UNIFLAG_USED | NUR_SYMFLAG_STATICALLY_USED |
                     (block->flags & (NUR_SYMFLAG_COMPILER_GEN | NUR_SYMFLAG_MATCH_BY_LOCATION));
    takeBinding(address, block);
    // The kind is tested first, as uniformBlock is the record of a uniform block alone. A push
    // constant block also hands its offset to the address.
    if (!isStorage && block->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT) {
        address->uniform->flags |= NUR_UNIREC_BUFFER_ACCESS;
        nurSymbolSetOffset(address, block->offset);
    }
    return TZC_OK;
}

// Gives a uniform or storage block its address, and an array of them a block for each element.
template <class Record, Record* NUR_Symbol::*kRecord>
TZC_ERR _tzcHLEXPAND_ExpandBlock(NUR_Shader* shader, NUR_Symbol* block) {
    // kRecord picks uniformBlock or storageBlock, so that one body serves both kinds.
    Record* record = block->*kRecord;
    TZC_TRY(_tzcHLEXPAND_AddBaseAddrUniform(shader, block, &record->uniformId));
    // A block that is no array returns with NUR_SYMFLAG_NEEDS_EXPANSION still set, by which the
    // second pass of expandBlocks finds it.
    if (!isArray(shader, block)) return TZC_OK;

    const NUR_Type* type = typeInsideArrays(shader, block->typeId);
    // The elements get no address of their own. They copy the uniformId of the array, whose
    // uniform holds the addresses of all of them.
    for (uint32_t i = 0; i < elementCountOf(block); ++i) {
        uint32_t nameId, id;
        TZC_TRY(addFormattedString(shader, &nameId, "%s[%u]", blockNameOf(shader, block), i));
        TZC_TRY(addSymbolOfBlock(shader, block->kind, nameId, type, block->storageClass, &id));
        NUR_Symbol* element = symbolAt(shader, id);
        element->precision = block->precision;
        // The elements inherit the wish to be expanded, so this must happen before the array loses
        // that flag below. The second pass of expandBlocks then picks them up.
        element->flags =
            block->flags & (NUR_SYMFLAG_MATCH_BY_LOCATION | NUR_SYMFLAG_NEEDS_EXPANSION);
        element->layoutFlags = block->layoutFlags;
        nurSymbolSetLocation(element, 0);
        takeBinding(element, block);
        (element->*kRecord)->flags |= record->flags;
        (element->*kRecord)->dataSize = record->dataSize;
        (element->*kRecord)->uniformId = record->uniformId;
    }
    block->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

// A block that is no struct has a single member, "_element0".
TZC_ERR addMembers(Flattening& leaves, const NUR_Symbol* block) {
    NUR_Shader* shader = leaves.shader;
    const NUR_Type* type = typeAt(shader, block->typeId);
    const bool hasElements = type->kind == NUR_TYPEKIND_ARRAY;
    int32_t location;
    FlatMember element = wholeOf(block, &location);
    // Members in memory are found by offset, so they are given no location.
    if (leaves.isInMemory) element.location = nullptr;
    if (hasElements) element.typeId = type->baseTypeId;
    const char* name = blockNameOf(shader, block);
    const char* suffix = holdsStructs(shader, element.typeId) ? "" : "_element0";
    // The first element goes without an index. An array of three that holds no structs gives
    // "B_element0", "B[1]_element0" and "B[2]_element0"; with structs the suffix is missing.
    for (uint32_t i = 0; i < (hasElements ? arrayLengthOf(type) : 1); ++i) {
        TZC_TRY(i ? addFormattedString(shader, &element.nameId, "%s[%u]%s", name, i, suffix)
                  : addFormattedString(shader, &element.nameId, "%s%s", name, suffix));
        TZC_TRY(flatten(leaves, element));
    }
    return TZC_OK;
}

// Arrays of blocks leave the list. The other blocks then get new places in it, and only after that
// do members note the place of their block.
template <class Record, Record* NUR_Symbol::*kRecord>
TZC_ERR expandBlocks(NUR_Shader* shader, NUR_IdList& blocks) {
    // Makes the addresses and the blocks for elements. New elements are not visited in this pass,
    // or each would get an address uniform besides the one it shares.
    TZC_TRY(expandEach(shader, blocks, [&](NUR_Symbol* block) {
        return _tzcHLEXPAND_ExpandBlock<Record, kRecord>(shader, block);
    }));
    eraseIf(blocks, [&](uint32_t id) { return isArray(shader, symbolAt(shader, id)); });
    // With {A, B[2], C}, the list is now A, C and the two elements of B, so C has moved from place
    // 2 to 1. The blockIndex read below must be the new one.
    TZC_TRY(NUR_Shader_ReindexSymbolList(shader, &blocks));
    return expandEach(shader, blocks, [&](NUR_Symbol* block) {
        warnOfMemberLayout(block);
        block->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
        // The library itself reads no members, but a saved shader names those of storage blocks.
        Flattening leaves = {
            .shader = shader, .blockIndex = (block->*kRecord)->blockIndex, .isInMemory = true};
        // Uniform blocks are finished without members; only storage blocks get them.
        return block->kind == NUR_SYM_BUFFER ? addMembers(leaves, block) : TZC_OK;
    });
}

TZC_ERR expandUniformBlocks(NUR_Shader* shader) {
    NUR_IdList& blocks = shader->uniformBlocks;
    const auto blockAt = [&](uint32_t index) {
        return index < blocks.count ? symbolAt(shader, blocks.ids[index]) : nullptr;
    };
    // The two indices are turned into symbols before the list changes, and read back from the
    // symbols afterwards. An index beyond the list gives null and is left as it was.
    const NUR_Symbol* defaults = blockAt(shader->defaultUboIndex);
    const NUR_Symbol* constants = blockAt(shader->constUboIndex);
    TZC_TRY(expandBlocks<NUR_UniformBlock, &NUR_Symbol::uniformBlock>(shader, blocks));
    if (defaults) shader->defaultUboIndex = defaults->uniformBlock->blockIndex;
    if (constants) shader->constUboIndex = constants->uniformBlock->blockIndex;
    return TZC_OK;
}

// Unlike the blocks above, these get no address uniform: their members become variables in
// registers, and the block points to the first of them.
TZC_ERR expandIoBlock(NUR_Shader* shader, NUR_Symbol* block) {
    const NUR_IoBlock& record = *block->ioBlock;
    // Where the block has no storage class of its own, the direction in its record stands in for
    // it.
    Flattening leaves = {
        .shader = shader,
        .storageClass = block->storageClass ? block->storageClass : record.direction,
        .flags =
            NUR_SYMFLAG_IOBLOCK_MEMBER | (block->flags & (kInUse | NUR_SYMFLAG_ARRAYED_PER_VERTEX)),
        .blockIndex = record.blockIndex};
    if (record.instanceNameLength > 0) leaves.flags |= NUR_SYMFLAG_INSTANCE_MEMBER;
    TZC_TRY(addMembers(leaves, block));
    block->redirectId = leaves.firstLeafId;
    // Has to be read after addMembers, when the registers of the members have been handed out.
    block->endVirReg = shader->nextVirReg;
    block->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

// Nothing lives in these. They only let the registers of variables begin at 260, which is what
// dumps and saved shaders show.
TZC_ERR reserveRegisters(NUR_Shader* shader) {
    NUR_Shader_UpdateVirRegCount(shader, 256);  // the next one is 257
    // Takes 257, 258 and 259.
    for (int i = 0; i < 3; ++i) {
        NUR_Symbol* reg;
        TZC_TRY(addRegister(shader, NUR_TYPE_UNKNOWN, NUR_PRECISION_DEFAULT, &reg));
    }
    return TZC_OK;
}

// A texture with its sampler has no registers that a stage could hand on.
TZC_ERR refuseSampledImages(const NUR_Shader* shader, const NUR_IdList& interface) {
    for (const uint32_t id : idsOf(interface)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!(symbol->flags & NUR_SYMFLAG_NO_VIRREG)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage stands for a texture with its sampler, and has the "
                          "storage class of an input or output, not NUR_STORAGE_GLOBAL",
                          nameOf(symbol), stageName(shader));
    }
    return TZC_OK;
}

}  // namespace

// A built-in type is checked against its one constant, and an array of built-in types against one
// constant for each element. Structs, and arrays of anything else, pass without a look at their
// constants.
TZC_ERR checkValueOf(const NUR_Symbol* uniform) {
    if (!(uniform->flags & NUR_UNIFLAG_INITIALIZED)) return TZC_OK;
    const NUR_Shader* shader = shaderOf(uniform);
    const NUR_Type* type = typeAt(shader, uniform->typeId);
    if (isBuiltinType(uniform->typeId))
        return checkConstant(uniform, uniform->typeId, uniform->uniform->constId);
    if (type->kind != NUR_TYPEKIND_ARRAY) return TZC_OK;
    constexpr uintptr_t kLowestAddress = 0x10000;  // below it there can only be one id
    // Null and a small id read as a pointer both fall below the limit, and are refused before the
    // list is read.
    const uint32_t* ids = uniform->uniform->constIds;
    if (reinterpret_cast<uintptr_t>(ids) < kLowestAddress ||
        uniform->uniform->constPayload == NUR_NONE) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage is an array with NUR_UNIFLAG_INITIALIZED, and has "
                          "no list of constants in its uniform->constIds",
                          nameOf(uniform), stageName(shader));
    }
    // An array of structs or of arrays must have its list, too, but the constants in it are not
    // compared.
    if (!isBuiltinType(type->baseTypeId)) return TZC_OK;
    // The list has no length of its own: it must hold as many ids as the array has elements.
    for (const uint32_t id : std::span(ids, arrayLengthOf(type)))
        TZC_TRY(checkConstant(uniform, type->baseTypeId, id));
    return TZC_OK;
}

// Runs the expansion in a fixed order and stops at the first error, which leaves the shader partly
// expanded.
TZC_ERR _tzcHLEXPAND_ExpandShaderSymbols(NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    // Serves globals, parameters and local variables alike.
    const auto variable = [&](NUR_Symbol* symbol) {
        if (!(symbol->flags & NUR_SYMFLAG_NO_VIRREG))
            return _tzcHLEXPAND_FlattenVariable(shader, symbol);
        symbol->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;  // a texture with its sampler
        return TZC_OK;
    };
    const auto global = [&](NUR_Symbol* symbol) {
        warnOfLocation(symbol);
        return variable(symbol);
    };
    const auto input = [&](NUR_Symbol* symbol) {
        TZC_TRY(checkInputOrOutput(symbol));
        return expandInput(shader, hw, symbol);
    };
    const auto output = [&](NUR_Symbol* symbol) {
        TZC_TRY(checkInputOrOutput(symbol));
        return _tzcHLEXPAND_FlattenVariable(shader, symbol);
    };
    // The whole list is searched for textures with samplers before the first of its symbols is
    // expanded.
    const auto expandInterface = [&](const NUR_IdList& list, auto expand) {
        TZC_TRY(refuseSampledImages(shader, list));
        return expandEach(shader, list, expand);
    };

    // Comes before everything that takes registers, or variables would not begin at 260.
    TZC_TRY(reserveRegisters(shader));
    // Some chips deliver the address of the shared memory in w.
    NUR_Symbol* localId =
        NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LOCAL_INVOCATION_ID);
    if (localId) {
        // The type is checked as the front end gave it, and widened only then. Both come before
        // the symbol lists are expanded, so that the registers made there include w.
        TZC_TRY(checkBuiltinType(localId));
        localId->typeId = NUR_TYPE_UINT_X4;
    }

    TZC_TRY(flattenUniforms(shader));
    // Drivers write it before each launch, whether or not code reads it.
    NUR_Symbol* groupCount;
    // Called for the uniform itself; the pointer that it hands out is not used here.
    if (shader->kind == NUR_SHADER_COMPUTE) TZC_TRY(getGroupCount(shader, &groupCount));
    TZC_TRY(expandUniformBlocks(shader));
    TZC_TRY(expandEach(shader, shader->globals, global));
    TZC_TRY(expandInterface(shader->attributes, input));
    TZC_TRY(expandInterface(shader->perPatchInputs, input));
    TZC_TRY(expandInterface(shader->outputs, output));
    TZC_TRY(expandInterface(shader->perPatchOutputs, output));
    TZC_TRY(
        expandBlocks<NUR_StorageBlock, &NUR_Symbol::storageBlock>(shader, shader->storageBlocks));
    TZC_TRY(expandEach(shader, shader->ioBlocks,
                       [&](NUR_Symbol* block) { return expandIoBlock(shader, block); }));
    // Waits until the inputs and the blocks of inputs are expanded, so that it sees the members,
    // and not just the structs around them.
    noteInputs(shader);
    for (NUR_Function* function : functionsOf(shader)) {
        TZC_TRY(expandEach(shader, function->parameters, variable, function));
        TZC_TRY(expandEach(shader, function->localVariables, variable, function));
        // Parameters with structs leave the list once their leaves exist. Local variables are not
        // filtered.
        eraseIf(function->parameters, [&](uint32_t id) {
            return holdsStructs(shader, NUR_Function_GetSymFromId(function, id)->typeId);
        });
    }
    return TZC_OK;
}

// Takes out the symbols whose types hold structs and keeps their leaves. It may run only after the
// expansion, or a struct would be gone before it had any.
TZC_ERR dropFlattenedSymbols(NUR_Shader* shader) {
    for (NUR_IdList* list : {&shader->outputs, &shader->perPatchOutputs, &shader->attributes,
                             &shader->perPatchInputs, &shader->uniforms}) {
        eraseIf(*list,
                [&](uint32_t id) { return holdsStructs(shader, symbolAt(shader, id)->typeId); });
    }
    // Uniforms behind a removed one have moved forward and are numbered anew. The other four lists
    // are only shortened.
    return NUR_Shader_ReindexSymbolList(shader, &shader->uniforms);
}

}  // namespace tzc
