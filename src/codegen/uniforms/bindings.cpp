// The bindings of a resource layout. What the chip reads one through depends on its type:
//
//     a texture with its sampler    sampler slots
//     a sampler alone               nothing of its own: its pairs with textures have slots, see
//                                   pairs.cpp
//     a texture alone               constant registers, which describe it; on a chip that reads
//                                   textures only through slots, nothing of its own either
//     an image, a buffer            constant registers, with its description or address
//
// There are exceptions, as a front end may read a resource in another way than its type says:
// homeOf() has them.
#include "codegen/uniforms/layout.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

enum class Home {
    kNone,  // nothing of its own
    kSlots,
    kRegisters,
};

bool isSamplerAlone(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_SAMPLER &&
           innermostType(shaderOf(symbol), symbol->typeId).typeId == NUR_TYPE_SAMPLER;
}

void markAsBound(NUR_Symbol* symbol) {
    symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
    symbol->flags2 |= kIsInLayout;
    symbol->uniform->usedCount = static_cast<int32_t>(outerLengthOf(symbol));
}

// Calls visit(symbol) for the variables that read the binding, each in its own way.
template <class Visit>
void forEachAt(const NUR_Shader* shader, const TZC_PROG_VK_BINDING& binding, Visit visit) {
    const uint32_t kind = NUR_ResType_GetBlockAddrUniformKind(binding.type);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (symbol && symbol->storageClass == kind && isBoundAt(symbol, binding)) visit(symbol);
    }
}

// ---- storage blocks

// Members may be listed in any order.
const NUR_Symbol* lastMemberOf(const NUR_Shader* shader, const NUR_Type* type) {
    const NUR_Symbol* last = symbolAt(shader, fieldsOf(type).back());
    for (const uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* member = symbolAt(shader, id);
        if (member->fieldInfo->offset > last->fieldInfo->offset) last = member;
    }
    return last;
}

// Notes where the last member of the block begins, and the size of its elements. From these the
// driver works out the length of an array that is sized at run time.
void recordLastMember(const NUR_Symbol* address, TZC_RES_BINDING_ALLOC* entry) {
    const NUR_Shader* shader = shaderOf(address);
    for (uint32_t id : idsOf(shader->storageBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        const NUR_StorageBlock* record = block->storageBlock;
        if (record->uniformId != address->id) continue;
        const NUR_Type* type = typeInsideArrays(shader, block->typeId);
        if (type->kind != NUR_TYPEKIND_STRUCT || fieldsOf(type).empty()) continue;
        const NUR_Symbol* member = lastMemberOf(shader, type);
        const NUR_Type* memberType = typeAt(shader, member->typeId);
        // Either is enough: a front end may have marked the type and forgotten the block.
        const bool isUnsized = record->flags & NUR_BLOCK_UNSIZED ||
                               (memberType && memberType->flags & NUR_TYPEFLAG_UNSIZED_ARRAY);
        if (!isUnsized) continue;
        entry->lastMemberOffset = static_cast<uint32_t>(member->fieldInfo->offset);
        entry->lastMemberStride = memberType && memberType->arrayStride
                                      ? memberType->arrayStride
                                      : static_cast<uint32_t>(member->fieldInfo->arrayStride);
        return;
    }
}

// Only what is bound with its sampler has a slot.
TZC_ERR checkHalf(const NUR_Symbol* symbol, const TZC_PROG_VK_BINDING& binding) {
    const bool isHalf =
        binding.type == TZC_DESCRIPTOR_SAMPLER || binding.type == TZC_DESCRIPTOR_SAMPLED_IMAGE;
    if (!isHalf || symbol->kind != NUR_SYM_SAMPLER || isSamplerAlone(symbol) ||
        !isReadByCode(symbol))
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "'%s' of the %s stage is a texture with its sampler, and the resource layout "
                      "has only one of them at set %u, binding %u",
                      nameOf(symbol), stageName(shaderOf(symbol)), binding.set, binding.binding);
}

// Its flags say only that it may be read, as those of all textures that a front end declares.
bool isInCode(const NUR_Symbol* texture) {
    return anyInst(shaderOf(texture), [texture](NUR_Inst* inst) {
        return nurOpcodeIsTextureSample(inst->opcode) && symbolIn(inst->src[0]) == texture;
    });
}

}  // namespace

void tzc::warnOfOtherShape(const NUR_Symbol* texture, const NUR_Symbol* other) {
    const NUR_BuiltinTypeInfo &type = typeInfo(texture->typeId),
                              &otherType = typeInfo(other->typeId);
    const bool areTextures =
        type.kind == NUR_TYPEKIND_SAMPLER && otherType.kind == NUR_TYPEKIND_SAMPLER;
    if (!areTextures || !((type.flags ^ otherType.flags) & ~NUR_BUILTIN_SAMPLER_SHADOW) ||
        !isInCode(texture) || !isInCode(other))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the %s stage, a %s, has the same binding as '%s' of the %s stage, a %s: set "
             "%d, binding %d",
             nameOf(texture), stageName(shaderOf(texture)), type.name, nameOf(other),
             stageName(shaderOf(other)), otherType.name, texture->descriptorSet, texture->binding);
}

namespace {

class BindingPlacer {
  public:
    BindingPlacer(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                  bool keepsUnread)
        : run_(run), shader_(shader), hw_(hw), keepsUnread_(keepsUnread) {}

    TZC_ERR place(TZC_RES_BINDING_ALLOC* entry) {
        NUR_Symbol* symbol = longestAt(entry->binding);
        if (!symbol) return keepsUnread_ ? keepRegisters(entry) : TZC_OK;
        if (entry->binding.type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER)
            return placeCombined(entry);
        TZC_TRY(checkHalf(symbol, entry->binding));
        TZC_TRY(placeVariable(symbol, entry));
        if (symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR) recordLastMember(symbol, entry);
        return TZC_OK;
    }

  private:
    // Of two kinds, the one that is read.
    NUR_Symbol* longestAt(const TZC_PROG_VK_BINDING& binding) const {
        NUR_Symbol* longest = nullptr;
        forEachAt(shader_, binding, [&](NUR_Symbol* symbol) {
            const bool isOther = longest && symbol->kind != longest->kind;
            if (isOther ? isReadByCode(symbol) && !isReadByCode(longest)
                        : !longest || elementCountOf(symbol) > elementCountOf(longest))
                longest = symbol;
        });
        return longest;
    }

    // What this stage does not read has constant registers whatever its type, samplers too, so that
    // the stages agree on them while there is room. The profile's activeStageMask tells the driver
    // that nothing need be there.
    TZC_ERR keepRegisters(TZC_RES_BINDING_ALLOC* entry) {
        const uint32_t count = entry->binding.arraySize;
        ConstSlot slot;
        TZC_TRY(
            _tzcUA_FindFreeSlot(&run_->map, NUR_CHANNEL_COUNT, count, /*startsAtX=*/true, &slot));
        entry->hwReg = slot.reg;
        entry->hwRegCount = count;
        entry->swizzle = slot.swizzle;
        return TZC_OK;
    }

    // ---- a texture with its sampler

    // The code may name both by one variable, by one for each half, or both ways:
    //
    //     one variable, be it beside halves    it has the slots
    //     both halves                          the sampler has them, if the code samples with just
    //                                          these two: it stands for the whole then
    //     one half                             no slots: its pairs with others have their own
    //
    // Each half that the code names also has an entry of its own.
    TZC_ERR placeCombined(TZC_RES_BINDING_ALLOC* entry) {
        NUR_Symbol *whole = nullptr, *image = nullptr, *sampler = nullptr;
        forEachAt(shader_, entry->binding, [&](NUR_Symbol* symbol) {
            NUR_Symbol*& place = symbol->kind == NUR_SYM_IMAGE ? image
                                 : isSamplerAlone(symbol)      ? sampler
                                                               : whole;
            if (!place || elementCountOf(symbol) > elementCountOf(place)) place = symbol;
        });
        if (image)
            TZC_TRY(placeHalf(image, entry->binding, TZC_DESCRIPTOR_SAMPLED_IMAGE, &entry->image));
        if (sampler)
            TZC_TRY(placeHalf(sampler, entry->binding, TZC_DESCRIPTOR_SAMPLER, &entry->sampler));
        if (!whole) whole = sampler;
        return whole ? placeVariable(whole, entry) : TZC_OK;
    }

    TZC_ERR placeHalf(NUR_Symbol* half, const TZC_PROG_VK_BINDING& whole, TZC_DESCRIPTOR_TYPE type,
                      TZC_RES_BINDING_ALLOC** outEntry) {
        auto* entry = *outEntry = alloc<TZC_RES_BINDING_ALLOC>(&shader_->pool.mm);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        // Used by its pairs, though it may have no place of its own.
        *entry = {.binding = whole, .isUsed = 1, .hwReg = kNoReg};
        entry->binding.type = type;
        return placeVariable(half, entry);
    }

    // Whether the code samples with the texture and the sampler of this one descriptor.
    bool isReadWhole(const NUR_Symbol* variable) const {
        if (!isSamplerAlone(variable)) return true;
        const auto isHalf = [&](const NUR_Symbol* half) {
            return half && half->descriptorSet == variable->descriptorSet &&
                   half->binding == variable->binding;
        };
        return std::ranges::any_of(idsOf(shader_->uniforms), [&](uint32_t id) {
            const NUR_Symbol* pair = symbolAt(shader_, id);
            return pair->storageClass == NUR_UNIFORM_SAMPLED_IMAGE && needsRegisters(pair) &&
                   pair->imageIndex == pair->samplerIndex &&
                   isHalf(NUR_Symbol_GetSeparateImage(shader_, pair)) &&
                   isHalf(NUR_Symbol_GetSeparateSampler(shader_, pair));
        });
    }

    // ---- one variable

    // Places it, and notes in the entry where. Others of its kind at the binding lie there too.
    TZC_ERR placeVariable(NUR_Symbol* symbol, TZC_RES_BINDING_ALLOC* entry) {
        TZC_TRY(placeIn(homeOf(symbol, entry), symbol, entry));
        forEachAt(shader_, entry->binding, [&](NUR_Symbol* other) {
            if (other == symbol || other->kind != symbol->kind) return;
            markAsBound(other);
            copyPlace(other->uniform, symbol->uniform);
            warnOfOtherShape(symbol, other);
        });
        return TZC_OK;
    }

    // Notes in the entry's flags how a resource is read that can be read in several ways.
    Home homeOf(const NUR_Symbol* symbol, TZC_RES_BINDING_ALLOC* entry) const {
        const NUR_Uniform* uniform = symbol->uniform;
        const bool hasTexelsInBuffer = uniform->flags & NUR_UNIREC_BUFFER;
        switch (entry->binding.type) {
            case TZC_DESCRIPTOR_SAMPLER:
                return Home::kNone;
            case TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER:
                if (!hasTexelsInBuffer) return isReadWhole(symbol) ? Home::kSlots : Home::kNone;
                entry->flags |= TZC_RESBIND_BUFFER_IN_REGS;
                return Home::kRegisters;
            case TZC_DESCRIPTOR_SAMPLED_IMAGE:
                return tzcHW_HasFeature(hw_, TZC_HW_TEXTURES_AS_SAMPLERS) ? Home::kNone
                                                                          : Home::kRegisters;
            case TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER:
                if (!hasTexelsInBuffer && !uniform->imageClass) return Home::kSlots;
                entry->flags |= hasTexelsInBuffer ? TZC_RESBIND_BUFFER_IN_REGS
                                                  : TZC_RESBIND_TEXEL_BUFFER_IN_REGS;
                return Home::kRegisters;
            default:
                if (entry->binding.type > TZC_DESCRIPTOR_INPUT_ATTACHMENT) return Home::kNone;
                if (!(symbol->flags & NUR_UNIFLAG_READ_AS_TEXTURE)) return Home::kRegisters;
                entry->flags |= TZC_RESBIND_SAMPLER_SLOTS;
                return Home::kSlots;
        }
    }

    TZC_ERR placeIn(Home home, NUR_Symbol* symbol, TZC_RES_BINDING_ALLOC* entry) {
        const NUR_Uniform* uniform = symbol->uniform;
        markAsBound(symbol);
        if (home == Home::kNone) return TZC_OK;
        // An image keeps its registers, since the code may read nothing but its size.
        const bool mayGiveWay = home == Home::kSlots || isBlockAddress(symbol);
        if (mayGiveWay && !keepsUnread_ && !isRead(entry->binding)) return TZC_OK;
        uint32_t slotCount = elementCountOf(symbol);
        if (home == Home::kSlots) {
            if (keepsUnread_) slotCount = std::max(slotCount, entry->binding.arraySize);
            TZC_TRY(_tzcUA_PlaceSampler(run_, shader_, symbol, slotCount));
        } else {
            TZC_TRY(
                _tzcUA_PlaceUniformGroup(run_, shader_, symbol, kPlaceSampler | kPlaceIfUnused));
        }
        entry->isUsed = 1;
        entry->hwReg = static_cast<uint32_t>(uniform->hwReg);
        entry->hwRegCount = home == Home::kSlots ? slotCount : usedRegCountOf(symbol);
        entry->swizzle = uniform->swizzle;
        return TZC_OK;
    }

    // Whether the code reads the binding's texture, be it as a half of a pair, or its block.
    bool isRead(const TZC_PROG_VK_BINDING& binding) const {
        return std::ranges::any_of(idsOf(shader_->uniforms), [&](uint32_t id) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            return symbol && isUniformRead(symbol) &&
                   (isBoundAt(symbol, binding) ||
                    isBoundAt(NUR_Symbol_GetSeparateImage(shader_, symbol), binding) ||
                    isBoundAt(NUR_Symbol_GetSeparateSampler(shader_, symbol), binding));
        });
    }

    UniformAllocation* run_;
    NUR_Shader* shader_;
    const TZC_HW_CONFIG* hw_;
    bool keepsUnread_;
};

}  // namespace

TZC_ERR tzc::placeBinding(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                          bool keepsUnread, TZC_RES_BINDING_ALLOC* entry) {
    return BindingPlacer(run, shader, hw, keepsUnread).place(entry);
}
