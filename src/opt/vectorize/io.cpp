// Packs inputs or outputs: `vec3 fog+uv` takes the place of its members `float fog` and `vec2 uv`.
//
//     pack()              makes the variable, and gives each member some of its channels
//     rewriteCode()       lets every operand that names a member name these: io_code.cpp
//     locateAllCaptured() and locateMixed()
//                         let some members say where they lie now, since the profile still goes by
//                         them: io_places.cpp
#include "opt/vectorize/io.h"

#include <string_view>

#include "nur/dump/trace.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "opt/vectorize/io_places.h"
#include "opt/vectorize/sharing.h"
#include "tzc/nur/create.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Whether the members can become one variable: the first is in none yet, neighbours may share a
// register, and those at the first location have room side by side.
bool canVectorizeIo(const NUR_Shader* shader, const TZC_VEC_IO_GROUP& group) {
    if (!group.count || group.members[0]->flags & NUR_SYMFLAG_VECTORIZED_OUT) return false;
    const auto mayShare = group.mixesKinds ? canShareRegister : canShareLocation;
    uint32_t channels = 0;
    const NUR_Symbol* previous = group.members[0];
    for (const NUR_Symbol* member : membersOf(group)) {
        if (!mayShare(shader, member, previous)) return false;
        if (member->location == group.members[0]->location)
            channels += baseTypeOf(shader, member)->channels;
        previous = member;
    }
    return channels <= NUR_CHANNEL_COUNT;
}

// "a+b", or "block.a+b" of "block.a" and "block.b".
TZC_ERR addJoinedName(const TZC_VEC_IO_PARAM& param, const TZC_VEC_IO_GROUP& group,
                      uint32_t* outId) {
    constexpr uint32_t kOfInstance = NUR_SYMFLAG_IOBLOCK_MEMBER | NUR_SYMFLAG_INSTANCE_MEMBER;
    Vector<char> joined(param.mm);
    for (const NUR_Symbol* member : membersOf(group)) {
        std::string_view name = textAt(param.shader, member->nameId);
        const bool isOfInstance = (member->flags & kOfInstance) == kOfInstance;
        const size_t instanceLength = name.find('.') + 1;
        if (member != group.members[0]) {
            TZC_TRY(joined.push('+'));
            if (isOfInstance) name.remove_prefix(instanceLength);
        } else if (isOfInstance && !instanceLength) {
            TZC_TRY(joined.push('.'));
        }
        for (const char letter : name) TZC_TRY(joined.push(letter));
    }
    if (group.count == 1) TZC_TRY(joined.push('+'));  // or it would be the member's own name
    TZC_TRY(joined.push('\0'));
    return NUR_Shader_AddString(param.shader, joined.data(), outId);
}

struct Layout {
    uint32_t location;
    uint32_t typeId;       // of an array, that of its elements
    uint32_t arrayLength;  // 0 for no array
    TZC_VEC_IO_PACKED places[TZC_VEC_IO_MAX_MEMBERS];
};

// Each location takes a register. Members may begin at different ones, when some are arrays: with
// `float a[2]` at location 3, and `vec2 b` from y on at location 4, this is
//
//     vec3 a+b[2]        a in a+b[0].x and a+b[1].x        b in a+b[1].yz
Layout layOut(NUR_Shader* shader, const TZC_VEC_IO_GROUP& group) {
    Layout layout = {group.location};
    for (const NUR_Symbol* member : membersOf(group))
        layout.location = std::min(layout.location, static_cast<uint32_t>(member->location));
    uint32_t width = 0;
    uint32_t regCount = 1;
    uint32_t columns = 1;
    bool hasArray = false;
    for (uint32_t i = 0; i < group.count; ++i) {
        const NUR_Symbol* member = group.members[i];
        TZC_VEC_IO_PACKED& place = layout.places[i];
        uint32_t end;
        NUR_Symbol_GetComponentRange(member, /*wholeRegister=*/0, &place.channel, &end);
        place.regOffset = static_cast<uint32_t>(member->location) - layout.location;
        width = std::max(width, end);
        regCount = std::max(regCount, place.regOffset + NUR_Symbol_GetVirRegCount(shader, member));
        columns = std::max(columns, baseTypeOf(shader, member)->regCount);
        hasArray |= typeAt(shader, member->typeId)->kind == NUR_TYPEKIND_ARRAY;
    }
    // A matrix has a register for each column. More of them make an array.
    const bool isArray = regCount > columns || (hasArray && columns == 1);
    layout.typeId = NUR_TypeId_ComposeNonOpaqueType(
        baseTypeOf(shader, group.members[0])->componentTypeId, width, isArray ? 1 : columns);
    layout.arrayLength = isArray ? regCount : 0;
    return layout;
}

void inheritQualities(NUR_Symbol* packed, const TZC_VEC_IO_GROUP& group) {
    const NUR_Symbol* first = group.members[0];
    packed->qualifier = group.isOutputSide ? 0 : NUR_QUALIFIER_CONST;
    packed->ioBlockId = first->ioBlockId;
    if (!(first->flags & NUR_SYMFLAG_FLAT))
        packed->flags2 |= first->flags2 & NUR_SYMFLAG2_NOPERSPECTIVE;
    bool isUsed = false;
    for (NUR_Symbol* member : membersOf(group)) {
        isUsed |= !(member->flags & NUR_SYMFLAG_UNUSED);
        packed->precision = std::max<uint32_t>(packed->precision, member->precision);
        packed->flags |= member->flags;
        member->flags |= NUR_SYMFLAG_VECTORIZED_OUT;
    }
    if (isUsed) packed->flags &= ~NUR_SYMFLAG_UNUSED;
    if (!group.mixesKinds) return;
    // The whole holds bits. How a part is interpolated, its member says: see locateMixed.
    packed->flags |= NUR_SYMFLAG_FLAT;
    packed->precision = NUR_PRECISION_HIGH;
}

TZC_ERR addRegs(NUR_Shader* shader, NUR_Symbol* packed, bool isOutputSide) {
    const uint32_t storage = packed->storageClass;
    NUR_IdList* list = storage == NUR_STORAGE_PATCH_OUT ? &shader->perPatchOutputRegs
                       : storage == NUR_STORAGE_OUT || storage == NUR_STORAGE_INOUT
                           ? &shader->outputRegs
                           : nullptr;
    allocateRegs(packed, NUR_Symbol_GetVirRegCount(shader, packed));
    for (uint32_t i = 0; i < regCountOfVariable(packed); ++i) {
        NUR_Symbol* reg;
        TZC_TRY(addRegSymbol(packed, i, baseTypeOf(shader, packed)->rowTypeId, &reg));
        if (list && isOutputSide) TZC_TRY(NUR_IdList_Add(list, reg->id));
    }
    return TZC_OK;
}

TZC_ERR pack(const TZC_VEC_IO_PARAM& param, const TZC_VEC_IO_GROUP& group, Packing& packing) {
    NUR_Shader* shader = param.shader;
    uint32_t nameId, id;
    TZC_TRY(addJoinedName(param, group, &nameId));
    Layout layout = layOut(shader, group);
    if (!layout.typeId) return TZC_ERR_INVALID_DATA;
    if (layout.arrayLength)
        TZC_TRY(NUR_Shader_AddArrayType(shader, layout.typeId, layout.arrayLength, /*stride=*/0,
                                        &layout.typeId));
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, typeAt(shader, layout.typeId),
                                 group.members[0]->storageClass, &id));
    NUR_Symbol* packed = symbolAt(shader, id);
    packed->location = static_cast<int32_t>(layout.location);
    packed->layoutFlags = NUR_LAYOUT_HAS_LOCATION;
    inheritQualities(packed, group);
    TZC_TRY(addRegs(shader, packed, group.isOutputSide));
    for (uint32_t i = 0; i < group.count; ++i) {
        layout.places[i].variable = packed;
        TZC_TRY(packing.set(group.members[i], layout.places[i]));
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcVEC_VectorizeIoSymbols(const TZC_VEC_IO_PARAM* param) {
    NUR_Shader* shader = param->shader;
    Packing packing(param->mm);
    for (const TZC_VEC_IO_GROUP& group : std::span(param->groups, param->groupCount)) {
        if (canVectorizeIo(shader, group)) TZC_TRY(pack(*param, group, packing));
    }
    if (!packing.empty()) TZC_TRY(rewriteCode(shader, packing));
    // The code goes by the members' old registers, so these change last.
    TZC_TRY(locateAllCaptured(shader, packing));
    for (const TZC_VEC_IO_GROUP& group : std::span(param->groups, param->groupCount))
        locateMixed(group, packing);
    dumpIfAsked(shader, "After IO vectorization.");
    return TZC_OK;
}
