// The ranges of push constants in a resource layout. The code reads one either from memory, by the
// address of its block, or from constant registers, each of which has 16 bytes of the block as they
// lie there. A range from byte 20 to 40, for example:
//
//     c7    bytes 16 to 31    what lies at byte 24 is c7.z
//     c8    bytes 32 to 47
#include <algorithm>

#include "codegen/uniforms/layout.h"
#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "lower/high/expand.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

bool isPushedIn(const NUR_Symbol* symbol, const TZC_PUSH_CONST_ALLOC& range) {
    if (!symbol || symbol->storageClass != NUR_UNIFORM_PUSH_CONSTANT) return false;
    const NUR_Shader* shader = shaderOf(symbol);
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    const uint64_t end = uint64_t{range.offset} + range.size;
    return type->kind != NUR_TYPEKIND_STRUCT && symbol->offset >= range.offset &&
           symbol->offset < end &&
           uint64_t{symbol->offset} + NUR_Type_GetTypeByteSize(shader, type) <= end;
}

// The chip reads a value from one register. What is only declared may lie in two.
TZC_ERR checkPushedPlace(const NUR_Symbol* symbol, const ConstSlot& place) {
    const uint32_t end = place.firstChannel + NUR_Symbol_GetRegComponentCount(symbol);
    if (end <= NUR_CHANNEL_COUNT || !isReadByCode(symbol)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the push constant '%s' of the %s stage lies at byte %u, in two registers; "
                      "a block of push constants may have it there",
                      nameOf(symbol), stageName(shaderOf(symbol)), symbol->offset);
}

// The place of what lies `offset` bytes behind the start of a slot. Nobody reads a value that does
// not fit one register.
ConstSlot slotAt(const ConstSlot& start, uint32_t offset, uint32_t channelCount) {
    const uint32_t channel = start.firstChannel + offset / kChannelBytes % NUR_CHANNEL_COUNT;
    const bool fits = channel + channelCount <= NUR_CHANNEL_COUNT;
    return {start.reg + offset / kRegisterBytes, channel,
            fits ? NUR_Enable_2_Swizzle(((1u << channelCount) - 1) << channel)
                 : uint32_t{NUR_SWIZZLE_XYZW}};
}

// Of several, no more than one may be read.
NUR_Symbol* findBlock(const NUR_Shader* shader, const TZC_PUSH_CONST_ALLOC& range) {
    NUR_Symbol* block = nullptr;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (symbol && isPushedBlock(symbol) && symbol->offset == range.offset &&
            (!block || !isReadByCode(block)))
            block = symbol;
    }
    return block;
}

TZC_ERR placeMembers(UniformAllocation* run, const NUR_Shader* shader,
                     TZC_PUSH_CONST_ALLOC* range) {
    const uint32_t start = range->offset / kRegisterBytes * kRegisterBytes;
    const uint64_t bytes = uint64_t{range->offset} - start + range->size;
    const auto channelCount = static_cast<uint32_t>(
        (std::min<uint64_t>(bytes, kRegisterBytes) + kChannelBytes - 1) / kChannelBytes);
    const auto regCount = static_cast<uint32_t>((bytes + kRegisterBytes - 1) / kRegisterBytes);
    ConstSlot slot;
    TZC_TRY(_tzcUA_FindFreeSlot(&run->map, channelCount, regCount, /*startsAtX=*/false, &slot));
    range->isUsed = 1;
    range->hwReg = slot.reg;
    range->swizzle = slot.swizzle;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* member = uniformAt(shader, position);
        if (!isPushedIn(member, *range)) continue;
        const ConstSlot place =
            slotAt(slot, member->offset - start, NUR_Symbol_GetRegComponentCount(member));
        TZC_TRY(checkPushedPlace(member, place));
        member->flags &= ~NUR_SYMFLAG_INACTIVE;
        setPlace(run->map, member->uniform, place);
    }
    return TZC_OK;
}

// Adds `gap` to the offset of a load by this address. Where that is no number, or the instruction
// no load, it reads a sum in place of the address, beside which there may be bounds.
TZC_ERR countFromBefore(const NUR_Symbol* address, uint32_t gap, const TZC_HW_CONFIG* hw,
                        NUR_Inst* inst) {
    for (NUR_Operand* source : AllSources(inst)) {
        if (uniformIn(source) != address) continue;
        if (inst->opcode == NUR_OP_LOAD && isOfKind(inst->src[1], NUR_OPND_IMMEDIATE)) {
            inst->src[1]->immediate += gap;
            continue;
        }
        Emitter code = Emitter::before(inst);
        const Value moved = code.mov(address->typeId, address);
        const Value start = moved.x().as(NUR_TYPE_UINT);
        code.into(start).add(start, gap);
        TZC_TRY(code.finish());
        TZC_TRY(fitLateCode({code.first(), code.last()}, hw));
        readFrom(source, moved.symbol());
    }
    return TZC_OK;
}

}  // namespace

bool tzc::isReadByCode(const NUR_Symbol* uniform) {
    return anyInst(shaderOf(uniform), [uniform](NUR_Inst* inst) {
        for (const NUR_Operand* source : AllSources(inst))
            if (uniformIn(source) == uniform) return true;
        return false;
    });
}

TZC_ERR tzc::moveToRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout,
                          const TZC_HW_CONFIG* hw, bool* outChanged) {
    for (const uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        NUR_Symbol* address = symbolAt(shader, block->uniformBlock->uniformId);
        if (!address || !isPushedBlock(address)) continue;
        const TZC_PUSH_CONST_RANGE* range = rangeAt(layout, block->offset);
        if (!range || range->offset == address->offset) continue;
        const uint32_t gap = address->offset - range->offset;
        nurSymbolSetOffset(address, range->offset);
        for (NUR_Inst* inst : AllInsts(shader)) TZC_TRY(countFromBefore(address, gap, hw, inst));
        *outChanged = true;
    }
    return TZC_OK;
}

TZC_ERR tzc::placePushConstants(UniformAllocation* run, NUR_Shader* shader,
                                TZC_PUSH_CONST_ALLOC* range) {
    if (!range->size) return TZC_OK;
    if (NUR_Symbol* block = findBlock(shader, *range)) {
        if (!isPlaced(block->uniform)) {
            TZC_TRY(_tzcUA_PlaceUniformGroup(run, shader, block, kPlaceAlone | kPlaceIfUnused));
        }
        range->isUsed = range->isWholeBlock = 1;
        range->hwReg = static_cast<uint32_t>(block->uniform->hwReg);
        range->swizzle = block->uniform->swizzle;
        return TZC_OK;
    }
    const bool hasMembers = std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
        return isPushedIn(symbolAt(shader, id), *range);
    });
    return hasMembers ? placeMembers(run, shader, range) : TZC_OK;
}
