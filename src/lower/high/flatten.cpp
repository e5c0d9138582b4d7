// Structs and arrays of structs become one symbol for each leaf, named by the way that leads to it:
// "lights[1].color". The leaves of a variable take consecutive registers, so that an index counted
// in registers means the same before and after.
#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "lower/high/expand.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// The members of the per-vertex block are known to the other stages by their plain names.
//
//     a leaf                                     becomes
//     x.#gl_ClipDistance0 (distances.cpp)        #gl_ClipDistance0
//     gl_in.gl_Position                          the same
//     gl_PerVertex.gl_Position, x.gl_Position    gl_Position; of an input gl_in.gl_Position
//     gl_PerVertex.y, gl_out.y                   y
//     x.y                                        the same
TZC_ERR nameInterfaceLeaf(NUR_Shader* shader, uint32_t storageClass, uint32_t* nameId) {
    // The name that a leaf gets in place of "gl_in.<name>" is no text but the id of a name that
    // the shader has already, so that an input needs no new string.
    struct Builtin {
        const char* name;
        uint32_t inputNameId;
    };
    static constexpr Builtin kBuiltins[] = {
        {"gl_Position", NUR_NAME_GL_IN_GL_POSITION},
        {"gl_PointSize", NUR_NAME_GL_IN_GL_POINT_SIZE},
        {"gl_ClipDistance", NUR_NAME_GL_IN_GL_CLIP_DISTANCE},
        {"gl_CullDistance", NUR_NAME_GL_IN_GL_CULL_DISTANCE},
    };
    const char* name = textAt(shader, *nameId);
    const std::string_view view = name;
    // Of the names that start with "gl_", these two blocks are the ones whose prefix has to go.
    // All others, "gl_in.gl_Position" among them, leave at the second test with the name they
    // have.
    const bool isPerVertex = view.starts_with("gl_out") || view.starts_with("gl_PerVertex");
    // This has to come before the test for "gl_": "gl_in.#gl_ClipDistance0" would otherwise keep
    // its block. The + 1 skips the dot and leaves the '#'.
    if (const char* own = std::strstr(name, ".#gl_"))
        return addFormattedString(shader, nameId, "%s", own + 1);
    if (view.starts_with("gl_") && !isPerVertex) return TZC_OK;
    for (const Builtin& builtin : kBuiltins) {
        // The built-in name may stand anywhere behind the prefix. Unless the leaf is an input,
        // what follows it stays: "gl_PerVertex.gl_ClipDistance" becomes "gl_ClipDistance", with
        // its index if it has one.
        const char* rest = std::strstr(name, builtin.name);
        if (!rest) continue;
        if (storageClass != NUR_STORAGE_IN) return addFormattedString(shader, nameId, "%s", rest);
        *nameId = builtin.inputNameId;
        return TZC_OK;
    }
    // Only the way up to the first dot goes, with an index in it: "gl_out[1].a.b" becomes "a.b".
    // Without a dot, or outside of the per-vertex blocks, the name stays.
    const char* dot = isPerVertex ? std::strchr(name, '.') : nullptr;
    return dot ? addFormattedString(shader, nameId, "%s", dot + 1) : TZC_OK;
}

// Only the leaves of uniforms change their kind. A struct of uniforms may mix values with images
// and samplers, and each of these needs a symbol of its own kind. Arrays are looked through, so an
// array of samplers is a sampler too.
uint32_t leafKind(const NUR_Shader* shader, uint32_t typeId, uint32_t otherwise) {
    const NUR_Type* type = typeInsideArrays(shader, typeId);
    if (otherwise != NUR_SYM_UNIFORM) return otherwise;
    const NUR_BuiltinTypeInfo& info = typeInfo(type->typeId);
    if (info.flags & NUR_BUILTIN_ANY_IMAGE) return NUR_SYM_IMAGE;
    return info.kind == NUR_TYPEKIND_SAMPLER ? uint32_t{NUR_SYM_SAMPLER} : otherwise;
}

// A leaf is made in one of three ways: as a parameter or local variable of the function, as a
// symbol of the shader, or as one in memory, whose name may have to give way to another.
TZC_ERR createLeaf(const Flattening& leaves, const FlatMember& member, NUR_Symbol** outLeaf) {
    NUR_Shader* shader = leaves.shader;
    uint32_t nameId = member.nameId;
    uint32_t id;
    if (NUR_Function* function = leaves.function) {
        const char* name = textAt(shader, nameId);
        TZC_TRY(
            isParameterClass(leaves.storageClass)
                ? NUR_Function_AddParameter(function, name, member.typeId, leaves.storageClass, &id)
                : NUR_Function_AddLocalVariable(function, name, member.typeId, &id));
        *outLeaf = NUR_Function_GetSymFromId(function, id);
        return TZC_OK;
    }
    // This counts on the storage classes from NUR_STORAGE_IN to NUR_STORAGE_INOUT standing side by
    // side. Uniforms and members in memory keep the whole way as their name.
    const bool isInterface = leaves.kind == NUR_SYM_VARIABLE &&
                             leaves.storageClass >= NUR_STORAGE_IN &&
                             leaves.storageClass <= NUR_STORAGE_INOUT;
    if (isInterface) TZC_TRY(nameInterfaceLeaf(shader, leaves.storageClass, &nameId));
    const auto add = leaves.isInMemory ? addSymbolOfBlock : NUR_Shader_AddSymbol;
    TZC_TRY(add(shader, leafKind(shader, member.typeId, leaves.kind), nameId,
                typeAt(shader, member.typeId), leaves.storageClass, &id));
    *outLeaf = symbolAt(shader, id);
    return TZC_OK;
}

TZC_ERR _tzcHLEXPAND_AddFlatSymbol(Flattening& leaves, const FlatMember& member) {
    NUR_Shader* shader = leaves.shader;
    NUR_Symbol* leaf;
    TZC_TRY(createLeaf(leaves, member, &leaf));
    // The first leaf stands for the whole variable later: its id becomes the redirectId, from
    // which captureLeavesOf() finds the first register.
    if (leaves.firstLeafId == NUR_NONE) leaves.firstLeafId = leaf->id;

    // The flags of the variable come from leaves, those of the members on the way from member. The
    // leaf is expanded already, so the request for it must not be passed on.
    leaf->flags |= (leaves.flags | member.flags) & ~NUR_SYMFLAG_NEEDS_EXPANSION;
    // A built-in is matched by its name, even if the struct around it is matched by location. The
    // test needs the final name, which createLeaf() has given.
    if (NUR_Shader_IsNameBuiltIn(shader, leaf->nameId)) {
        leaf->flags &= ~NUR_SYMFLAG_MATCH_BY_LOCATION;
    }
    leaf->flags2 = member.flags2;
    leaf->precision = member.precision ? member.precision : uint32_t{NUR_PRECISION_HIGH};
    // The location is a counter that all leaves behind the same pointer share. With a location of
    // 2, a leaf of 3 registers takes 2 to 4 and leaves 5 to the next one. Without a location it
    // stays -1.
    if (member.location && *member.location != -1) {
        nurSymbolSetLocation(leaf, *member.location);
        *member.location += static_cast<int32_t>(NUR_Symbol_GetVirRegCount(shader, leaf));
    }
    if (member.component != -1) nurSymbolSetComponent(leaf, member.component);

    // A uniform gets no virtual registers here. Only a push constant needs more: it counts as
    // used, and keeps its place in bytes.
    if (hasUniform(leaf)) {
        if (leaves.storageClass != NUR_UNIFORM_PUSH_CONSTANT) return TZC_OK;
        leaf->flags |= NUR_UNIFLAG_USED;
        nurSymbolSetOffset(leaf, member.byteOffset);  // by which it gets its constant register
        return TZC_OK;
    }
    if (leaves.blockIndex != NUR_NONE) leaf->ioBlockId = leaves.blockIndex;
    return leaves.isInMemory ? TZC_OK : addRegistersOf(shader, leaf);
}

// By this number code leads to the member. Where it is that of another one, the two are mixed up.
void warnOfRegister(const Flattening& leaves, const FlatMember& parent, const NUR_Symbol* field,
                    uint32_t reg) {
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the member '%s' of '%s' in the %s stage begins at register %u, and "
             "NUR_Symbol_SetFieldOffsets has said %u",
             nameOf(field), textAt(leaves.shader, parent.nameId), stageName(leaves.shader), reg,
             uint32_t{field->fieldInfo->regOffset});
}

// Makes the leaves of each member in the order of declaration, by way of flatten(), which comes
// back here for structs inside. What a member does not say itself, it takes from the struct around
// it.
TZC_ERR _tzcHLEXPAND_FlattenStruct(Flattening& leaves, const FlatMember& parent) {
    NUR_Shader* shader = leaves.shader;
    const NUR_Type* type = typeAt(shader, parent.typeId);
    const uint32_t first = shader->nextVirReg;
    // The members of a union all begin at the same place, while the leaves take registers one
    // behind the other. The comparison below would fail then, so it ends for the rest of the
    // variable.
    if (type->flags & NUR_TYPEFLAG_UNION) leaves.countsRegisters = false;
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        // Counted from the start of this struct, not of the variable: if the struct begins at
        // register 10 and the leaves so far end before 13, this member is at 3.
        const uint32_t reg = shader->nextVirReg - first;
        if (leaves.countsRegisters && reg != field->fieldInfo->regOffset) {
            leaves.countsRegisters = false;  // one mistake often moves all members behind it
            warnOfRegister(leaves, parent, field, reg);
        }
        int32_t ownLocation;  // lives until the leaves of the member are made
        FlatMember member = wholeOf(field, &ownLocation);
        TZC_TRY(addFormattedString(shader, &member.nameId, "%s.%s", textAt(shader, parent.nameId),
                                   textAt(shader, field->nameId)));
        if (!member.precision) member.precision = parent.precision;
        // A member without a location counts on with the counter of its parent, so the next member
        // finds it advanced. A member with its own counts on its own, and leaves that of the
        // parent where it is.
        if (ownLocation == -1) member.location = parent.location;
        // The leaf is a variable, no longer a member, so it must not keep NUR_SYMFLAG_FIELD.
        member.flags = (field->flags & ~NUR_SYMFLAG_FIELD) | parent.flags;
        member.flags2 |= parent.flags2;
        // A negative offset or stride means that there is none, and counts as 0.
        member.byteOffset = parent.byteOffset + std::max(field->fieldInfo->offset, 0);
        member.arrayStride = std::max(field->fieldInfo->arrayStride, 0);
        TZC_TRY(flatten(leaves, member));
    }
    return TZC_OK;
}

TZC_ERR _tzcHLEXPAND_FlattenArray(Flattening& leaves, const FlatMember& parent) {
    NUR_Shader* shader = leaves.shader;
    const NUR_Type* array = typeAt(shader, parent.typeId);
    // In memory, element 0 stands for all: an array of 8 lights makes "lights[0].color" and no
    // "lights[1].color". In registers each element needs its own leaves.
    const uint32_t length = std::min(arrayLengthOf(array), leaves.isInMemory ? 1 : UINT32_MAX);
    // The stride of the array type goes before the one that the member brings along.
    const uint32_t stride = array->arrayStride ? array->arrayStride : parent.arrayStride;
    FlatMember element = parent;
    element.typeId = array->baseTypeId;
    const NUR_Type* elementType = typeAt(shader, element.typeId);
    // In an array of arrays, the stride belongs to the outer one. Where that is 64 bytes and the
    // inner array has 4 elements, each of these takes 16. A length of 0 must not divide.
    if (elementType->kind == NUR_TYPEKIND_ARRAY)
        element.arrayStride = stride / std::max(arrayLengthOf(elementType), 1u);
    for (uint32_t i = 0; i < length; ++i) {
        TZC_TRY(addFormattedString(shader, &element.nameId, "%s[%u]", textAt(shader, parent.nameId),
                                   i));
        // All elements share the location counter of the parent, so element 1 goes on where
        // element 0 has ended. The offset in bytes is moved by hand, by one stride for each.
        TZC_TRY(flatten(leaves, element));
        element.byteOffset += stride;
    }
    return TZC_OK;
}

}  // namespace

// The result points to *location, and the leaves count it up. So the caller's variable has to live
// until the last leaf is made. A location or component of -1 means none.
FlatMember wholeOf(const NUR_Symbol* symbol, int32_t* location) {
    *location = symbol->layoutFlags & NUR_LAYOUT_HAS_LOCATION ? symbol->location : -1;
    return {.nameId = symbol->nameId,
            .typeId = symbol->typeId,
            .precision = symbol->precision,
            .flags2 = symbol->flags2,
            .location = location,
            .component = symbol->layoutFlags & NUR_LAYOUT_HAS_COMPONENT ? symbol->component : -1,
            .byteOffset = symbol->layoutFlags & NUR_LAYOUT_HAS_OFFSET ? symbol->offset : 0};
}

// Tries the name as it is, then with a number: "color", "color_1", "color_2". The number is put
// behind the wanted name each time, not behind the last try, so the endings do not pile up. An
// error other than the taken name ends the search.
TZC_ERR addSymbolOfBlock(NUR_Shader* shader, uint32_t kind, uint32_t nameId, const NUR_Type* type,
                         uint32_t storageClass, uint32_t* outId) {
    const char* wanted = textAt(shader, nameId);
    for (uint32_t number = 1;; ++number) {
        const TZC_ERR err = NUR_Shader_AddSymbol(shader, kind, nameId, type, storageClass, outId);
        if (err != TZC_ERR_ALREADY_PRESENT) return err;
        TZC_TRY(addFormattedString(shader, &nameId, "%s_%u", wanted, number));
    }
}

// The recursion ends at a type without structs. An array of plain values, such as float[4], is
// therefore one leaf and not four.
TZC_ERR flatten(Flattening& leaves, const FlatMember& member) {
    if (!holdsStructs(leaves.shader, member.typeId)) {
        return _tzcHLEXPAND_AddFlatSymbol(leaves, member);
    }
    const NUR_Type* type = typeAt(leaves.shader, member.typeId);
    return type->kind == NUR_TYPEKIND_ARRAY ? _tzcHLEXPAND_FlattenArray(leaves, member)
                                            : _tzcHLEXPAND_FlattenStruct(leaves, member);
}

// The ranges count on the order of the type ids: the vectors from X2 to X32 and the matrices from
// DMAT2 to DMAT4X3 stand side by side.
bool isDouble(uint32_t typeId) {
    return typeId == NUR_TYPE_DOUBLE ||
           (typeId >= NUR_TYPE_DOUBLE_X2 && typeId <= NUR_TYPE_DOUBLE_X32) ||
           (typeId >= NUR_TYPE_DMAT2 && typeId <= NUR_TYPE_DMAT4X3);
}

void warnOfDouble(const NUR_Symbol* variable) {
    const NUR_Shader* shader = shaderOf(variable);
    const uint32_t id = typeInsideArrays(shader, variable->typeId)->typeId;
    if (!isDouble(id)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the %s stage has the type %s, and holds floats of 32 bits", nameOf(variable),
             stageName(shader), builtinType(id).name);
}

// Registers are never shared. A variable of one number may be a pointer, which has the address
// space of what it leads to.
static void warnOfOwnCopies(const NUR_Symbol* variable) {
    if (variable->addressSpace != NUR_ADDRSPACE_LOCAL || isBuiltinType(variable->typeId)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "each invocation of the %s stage has its own '%s': what a work group shares is a "
             "NUR_SYM_BUFFER with nurSymbolSetSharedMemory",
             stageName(shaderOf(variable)), nameOf(variable));
}

// Reserves the registers of a variable without structs and makes a symbol for each. Leaves come
// here one after the other, which gives them consecutive registers.
TZC_ERR addRegistersOf(NUR_Shader* shader, NUR_Symbol* variable) {
    const NUR_Type* type = typeAt(shader, variable->typeId);
    const uint32_t count = NUR_Type_GetVirRegCount(shader, type, kOwnLength);
    // The count is tested by itself first, so that a huge one cannot wrap the sum around to a
    // small number.
    if (count >= kIndexLimit || shader->nextVirReg + count >= kIndexLimit) {
        return TZC_REFUSE(TZC_ERR_OUT_OF_RESOURCES,
                          "the variables of the %s stage take more than %u registers with '%s'",
                          stageName(shader), kIndexLimit, nameOf(variable));
    }
    if (!count) {
        return TZC_REFUSE(
            TZC_ERR_INVALID_DATA, "'%s' of the %s stage has %s", nameOf(variable),
            stageName(shader),
            isBuiltinType(type->typeId) ? "a type of which there are no values" : "no length");
    }
    if (!variable->precision) variable->precision = NUR_PRECISION_HIGH;
    variable->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    // endVirReg is the first register behind the variable: with 4 registers from 7 on, it is 11.
    variable->firstVirReg = NUR_Shader_AllocVirRegs(shader, count);
    variable->endVirReg = variable->firstVirReg + count;

    const bool isLocal = variable->flags & NUR_SYMFLAG_LOCAL;
    const NUR_Type* regType = NUR_Type_GetVirRegType(shader, type, 0);
    if (regType != type) warnOfDouble(variable);
    warnOfOwnCopies(variable);
    // The symbol of a register has the register's number in place of a name. If that number has a
    // symbol already, somebody else has made it, and the variable would have two descriptions.
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t id;
        const TZC_ERR err =
            NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, variable->firstVirReg + i, regType,
                                 isLocal ? variable->storageClass : 0, &id);
        if (err == TZC_ERR_ALREADY_PRESENT)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "'%s' of the %s stage has symbols for its registers, which a "
                              "variable with NUR_SYMFLAG_NEEDS_EXPANSION gets here",
                              nameOf(variable), stageName(shader));
        TZC_TRY(err);
        NUR_Symbol* reg = symbolAt(shader, id);
        reg->variableId = variable->id;
        reg->regOffset = i;
        reg->endVirReg = variable->endVirReg;
        reg->precision = variable->precision;
        // Registers of a local variable belong to its function as the variable does, so
        // ownerFunction must be set by now.
        if (isLocal) reg->functionId = variable->ownerFunction->symbolId;
    }
    return TZC_OK;
}

// A front end that tells a debugger of the variable has reserved its registers. The leaves take
// theirs in order from nextVirReg on, so for their time that is the first reserved one. Without an
// endVirReg the variable is flattened like any other.
static TZC_ERR flattenReserved(NUR_Shader* shader, NUR_Symbol* variable) {
    // Clearing endVirReg is what keeps _tzcHLEXPAND_FlattenVariable() from coming back here
    // without end.
    const uint32_t end = std::exchange(variable->endVirReg, 0);
    const uint32_t next = std::exchange(shader->nextVirReg, variable->firstVirReg);
    TZC_TRY(_tzcHLEXPAND_FlattenVariable(shader, variable));
    // With registers 5 to 8 reserved, end is 9. The leaves may take fewer, but one more would run
    // into those of another variable. Afterwards counting goes on at the old nextVirReg.
    if (shader->nextVirReg > end) return TZC_ERR_INVALID_DATA;
    shader->nextVirReg = next;
    return TZC_OK;
}

TZC_ERR _tzcHLEXPAND_FlattenVariable(NUR_Shader* shader, NUR_Symbol* variable) {
    if (variable->kind != NUR_SYM_VARIABLE)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage is listed as a variable, and has the kind %u",
                          nameOf(variable), stageName(shader), uint32_t{variable->kind});
    if (variable->endVirReg) return flattenReserved(shader, variable);
    if (!holdsStructs(shader, variable->typeId)) return addRegistersOf(shader, variable);
    Flattening leaves = {
        .shader = shader,
        .function = variable->flags & NUR_SYMFLAG_LOCAL ? variable->ownerFunction : nullptr,
        .storageClass = variable->storageClass,
        .flags = variable->flags,
        .countsRegisters = true};
    int32_t location;
    // The variable keeps the range of all its leaves, though it has no register symbols itself.
    // That works because nothing else takes registers between this line and the end of flatten().
    variable->firstVirReg = shader->nextVirReg;
    TZC_TRY(flatten(leaves, wholeOf(variable, &location)));
    variable->endVirReg = shader->nextVirReg;
    variable->redirectId = leaves.firstLeafId;
    variable->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

}  // namespace tzc
