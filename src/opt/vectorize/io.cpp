// A packed variable takes the place of its members, as `vec3 fog+uv` that of `float fog` and `vec2
// uv`: each member gets some of its channels, and every operand that named a member names these.
// Some members must then say where in the packed variable they lie, since the profile still goes by
// them: those that transform feedback captures, and inputs of several kinds side by side, of which
// the chip interpolates each in its own way.
#include "opt/vectorize/io.h"

#include <string_view>

#include "lower/operands.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "opt/vectorize/sharing.h"
#include "support/map.h"
#include "tzc/nur/create.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// ---- the packed variable

// Where a member lies.
struct TZC_VEC_IO_PACKED {
    NUR_Symbol* variable;
    uint32_t regOffset;
    uint32_t channel;
};
using Packing = Map<const NUR_Symbol*, TZC_VEC_IO_PACKED>;  // by member

using Members = std::span<NUR_Symbol* const>;
Members membersOf(const TZC_VEC_IO_GROUP& group) {
    return {group.members, group.count};
}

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

// Members may begin at different locations, when some are arrays.
Layout layOut(NUR_Shader* shader, const TZC_VEC_IO_GROUP& group) {
    Layout layout = {group.location};
    for (const NUR_Symbol* member : membersOf(group))
        layout.location = std::min(layout.location, static_cast<uint32_t>(member->location));
    uint32_t width = 0;
    uint32_t regCount = 1;
    uint32_t columns = 1;
    bool isArray = false;
    for (uint32_t i = 0; i < group.count; ++i) {
        const NUR_Symbol* member = group.members[i];
        TZC_VEC_IO_PACKED& place = layout.places[i];
        uint32_t end;
        NUR_Symbol_GetComponentRange(member, 0, &place.channel, &end);
        place.regOffset = static_cast<uint32_t>(member->location) - layout.location;
        width = std::max(width, end);
        regCount = std::max(regCount, place.regOffset + NUR_Symbol_GetVirRegCount(shader, member));
        columns = std::max(columns, baseTypeOf(shader, member)->regCount);
        isArray |= typeAt(shader, member->typeId)->kind == NUR_TYPEKIND_ARRAY;
    }
    // A matrix has a register for each column. More of them make an array.
    isArray = regCount > columns || (isArray && columns == 1);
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
        TZC_TRY(
            NUR_Shader_AddArrayType(shader, layout.typeId, layout.arrayLength, 0, &layout.typeId));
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

// ---- the code

// What stands for a member or for one of its registers, null for any other symbol.
NUR_Symbol* TZC_VEC_FindPackedSymbol(const Packing& packing, const NUR_Symbol* symbol,
                                     uint32_t* outChannel) {
    const NUR_Symbol* member =
        symbol && symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : symbol;
    const TZC_VEC_IO_PACKED* place = packing.find(member);
    if (!place) return nullptr;
    *outChannel = place->channel;
    if (symbol == member && !place->regOffset) return place->variable;
    const uint32_t offset = place->regOffset + firstRegOf(symbol) - firstRegOf(member);
    return NUR_Shader_FindVirRegSymbol(shaderOf(member), place->variable->firstVirReg + offset);
}

void rewriteIndex(NUR_Shader* shader, const Packing& packing, NUR_Operand* operand) {
    if (!namesSymbol(operand->kind) || !isIndexedByRegister(operand)) return;
    uint32_t channel;
    if (const NUR_Symbol* index =
            TZC_VEC_FindPackedSymbol(packing, symbolAt(shader, indexSymbolId(operand)), &channel)) {
        NUR_Operand_SetRelIndexing(operand, index->id);
        operand->indexMode += channel;  // NUR_INDEX_X to NUR_INDEX_W follow one another
    }
}

void rewriteSource(const Packing& packing, NUR_Operand* source) {
    uint32_t offset;
    NUR_Symbol* packed = source->kind == NUR_OPND_SYMBOL
                             ? TZC_VEC_FindPackedSymbol(packing, source->symbol, &offset)
                             : nullptr;
    if (!packed) return;
    source->symbol = packed;
    // Lanes that nobody reads may name channels behind the member's own, and so come to lie past w.
    for (uint32_t lane = 0; lane < NUR_CHANNEL_COUNT; ++lane) {
        const uint32_t channel =
            std::min<uint32_t>(nurSwizzleChannel(source->swizzle, lane) + offset, NUR_CHANNEL_W);
        source->swizzle = nurSwizzleSetChannel(source->swizzle, lane, channel);
    }
}

// What x has got so far, the channel `offset` gets, and so on.
uint32_t movedUp(uint32_t swizzle, uint32_t offset) {
    return NUR_Swizzle_SwizzleWShiftEnable(swizzle, 1u << offset);
}

bool followsDest(const NUR_Inst* inst, uint32_t source) {
    // An ATTR_ST that comes from a legacy shader has two sources, the value first.
    if (inst->opcode == NUR_OP_ATTR_ST && !isDefined(inst->src[2])) return source == 0;
    return NUR_Inst_IsComponentwise(inst) ||
           nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), source) ||
           (inst->opcode == NUR_OP_STARR && source == 1);
}

bool writesAnyChannels(const NUR_Inst* inst) {
    return NUR_Inst_IsComponentwise(inst) || inst->opcode == NUR_OP_STARR ||
           inst->opcode == NUR_OP_ATTR_LD ||
           (writesMemory(inst->opcode) && !readsMemory(inst->opcode));
}

TZC_ERR rewriteDest(const Packing& packing, NUR_Inst* inst) {
    uint32_t offset;
    NUR_Operand* dest = inst->dest;
    NUR_Symbol* packed = dest && dest->kind == NUR_OPND_SYMBOL
                             ? TZC_VEC_FindPackedSymbol(packing, dest->symbol, &offset)
                             : nullptr;
    if (!packed) return TZC_OK;
    NUR_Operand moved = *dest;
    moved.symbol = packed;
    moved.swizzle = dest->swizzle << offset & NUR_ENABLE_XYZW;
    if (offset && !writesAnyChannels(inst)) {
        // It cannot write other channels: it still writes the member, and a MOV takes the result
        // over. The walk that has led here does not visit that MOV.
        const Value result = dest;
        moved.modifier = moved.rounding = 0;
        Emitter code = Emitter::after(inst);
        code.into(&moved).mov(result.withSwizzle(movedUp(result.operand().swizzle, offset)));
        return code.finish();
    }
    *dest = moved;
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        if (followsDest(inst, i) && (namesSymbol(source->kind) || source->kind == NUR_OPND_CONST)) {
            source->swizzle = movedUp(source->swizzle, offset);
        }
    }
    return TZC_OK;
}

}  // namespace

// Feedback may name a single register of an array, which then gets a variable of its own. That is
// no member, but still lies in the member's register.
static TZC_ERR replaceRegister(const NUR_Symbol* reg, uint32_t* capturedId) {
    NUR_Shader* shader = shaderOf(reg);
    TZC_TRY(NUR_Shader_DuplicateVariable(shader, variableOf(reg), capturedId));
    NUR_Symbol* captured = symbolAt(shader, *capturedId);
    captured->typeId = reg->typeId;
    captured->firstVirReg = reg->regNumber;
    captured->endVirReg = reg->regNumber + 1;
    nurSymbolSetComponent(captured, 0);
    captured->flags2 &= ~NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    captured->flags2 |= reg->flags2 & NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    return TZC_OK;
}

// The member, or the part of it, says where it lies in the packed variable.
static void locate(NUR_Symbol* part, const NUR_Symbol* member, const TZC_VEC_IO_PACKED& place,
                   uint32_t channel) {
    const uint32_t regCount = regCountOfVariable(part);
    part->firstVirReg += place.variable->firstVirReg + place.regOffset - member->firstVirReg;
    part->endVirReg = part->firstVirReg + regCount;
    nurSymbolSetComponent(part, channel);
}

// Once the code no longer names them, the captured members say where they lie in the packed ones.
// These may become members themselves when this runs again. So a captured b goes on by the register
// that it was given:
//
//     a, b    become a+b        b lies in the register of a+b, in y
//     c, a+b  become c+a+b      that is a+b, which begins at y of c+a+b, so b lies in z of this
static TZC_ERR locateCaptured(NUR_Shader* shader, const Packing& packing) {
    NUR_IdList* varyings = shader->transformFeedback.varyings;
    if (!varyings || packing.empty()) return TZC_OK;
    for (uint32_t& id : std::span(varyings->ids, varyings->count)) {
        const NUR_Symbol* reg = symbolAt(shader, id);
        const bool isRegister = reg->kind == NUR_SYM_VIRREG;
        if (isRegister && !packing.find(variableOf(reg))) continue;
        if (isRegister) TZC_TRY(replaceRegister(reg, &id));
        NUR_Symbol* captured = symbolAt(shader, id);
        // What was packed before, or has just replaced a register, lies in what may be a member.
        const bool liesInAnother =
            captured->flags & NUR_SYMFLAG_VECTORIZED_OUT && !packing.find(captured);
        const NUR_Symbol* member =
            liesInAnother ? variableOf(NUR_Shader_FindVirRegSymbol(shader, captured->firstVirReg))
                          : captured;
        const uint32_t channelInMember = liesInAnother ? captured->component : 0;
        const TZC_VEC_IO_PACKED* place = packing.find(member);
        if (place) locate(captured, member, *place, place->channel + channelInMember);
    }
    return TZC_OK;
}

// What lies beside values of other kinds says itself how the chip interpolates it.
static void locateMixed(const TZC_VEC_IO_GROUP& group, const Packing& packing) {
    if (!group.mixesKinds || group.isOutputSide) return;
    for (NUR_Symbol* member : membersOf(group)) {
        if (const TZC_VEC_IO_PACKED* place = packing.find(member))
            locate(member, member, *place, place->channel);
    }
}

static TZC_ERR rewriteCode(NUR_Shader* shader, const Packing& packing) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        forEachOperand(inst, [&](NUR_Operand* operand) { rewriteIndex(shader, packing, operand); });
        forEachSource(inst, [&](NUR_Operand* source) { rewriteSource(packing, source); });
        TZC_TRY(rewriteDest(packing, inst));
    }
    return TZC_OK;
}

TZC_ERR tzcVEC_VectorizeIoSymbols(const TZC_VEC_IO_PARAM* param) {
    NUR_Shader* shader = param->shader;
    Packing packing(param->mm);
    for (const TZC_VEC_IO_GROUP& group : std::span(param->groups, param->groupCount)) {
        if (canVectorizeIo(shader, group)) TZC_TRY(pack(*param, group, packing));
    }
    if (!packing.empty()) TZC_TRY(rewriteCode(shader, packing));
    TZC_TRY(locateCaptured(shader, packing));
    for (const TZC_VEC_IO_GROUP& group : std::span(param->groups, param->groupCount))
        locateMixed(group, packing);
    dumpIfAsked(shader, "After IO vectorization.");
    return TZC_OK;
}
