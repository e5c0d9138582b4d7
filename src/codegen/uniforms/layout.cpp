// Allocation by the program's resource layout. The driver writes whole bindings and whole ranges of
// push constants, so each has its full place in every stage, and the shader keeps a record of them.
#include <algorithm>

#include "codegen/uniforms/allocator.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/res_alloc.h"
#include "nur/type/table.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kNoReg = 0xffffffff;
// The mark of a uniform that the layout has a binding for.
constexpr uint32_t kIsInLayout = NUR_SYMFLAG2_FUNC_STATIC;

// What the chip reads a bound resource through. A texture with its sampler has a slot, and a buffer
// or image has its address or description in constant registers. But the code may read an input
// attachment as a texture, and the texels of a texture may lie in a buffer: see homeOf().
enum class Home {
    kNone,       // nothing of its own; its pairs with textures or samplers have slots
    kSlots,      // sampler slots
    kRegisters,  // constant registers
};

class LayoutAllocator {
  public:
    LayoutAllocator(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                    const TZC_SHADER_RESOURCE_LAYOUT* layout, TZC_MM* mm)
        : shader_(shader), hw_(hw), layout_(layout), run_(mm) {}

    TZC_ERR allocate(Vector<NUR_Symbol*>* unplacedAddresses);

  private:
    TZC_ERR allocateAll(Vector<NUR_Symbol*>* unplacedAddresses);
    TZC_ERR placeBinding(TZC_RES_BINDING_ALLOC* entry);
    TZC_ERR placeCombined(TZC_RES_BINDING_ALLOC* entry);
    TZC_ERR placeHalf(NUR_Symbol* half, const TZC_PROG_VK_BINDING& whole, TZC_DESCRIPTOR_TYPE type,
                      TZC_RES_BINDING_ALLOC** outEntry);
    bool exceedsShare() const;
    NUR_Symbol* longestAt(const TZC_PROG_VK_BINDING& binding) const;
    void shareBinding(const NUR_Symbol* placed, const TZC_PROG_VK_BINDING& binding) const;
    TZC_ERR keepRegisters(TZC_RES_BINDING_ALLOC* entry);
    bool isReadWhole(const NUR_Symbol* resource) const;
    bool isRead(const TZC_PROG_VK_BINDING& binding) const;
    Home homeOf(const NUR_Symbol* symbol, TZC_RES_BINDING_ALLOC* entry) const;
    TZC_ERR placeBound(NUR_Symbol* symbol, Home home, TZC_RES_BINDING_ALLOC* entry);
    const NUR_Symbol* lastMemberOf(const NUR_Type* type) const;
    void recordLastMember(const NUR_Symbol* address, TZC_RES_BINDING_ALLOC* entry) const;
    TZC_ERR placePushConstants(TZC_PUSH_CONST_ALLOC* entry);
    TZC_ERR checkPair(const NUR_Symbol* pair) const;
    TZC_ERR placeUnbound(NUR_Symbol* symbol, Vector<NUR_Symbol*>* unplacedAddresses);
    TZC_ERR followSampler(NUR_Symbol* symbol);
    TZC_ERR placeInRegisters(NUR_Symbol* symbol) {
        return _tzcUA_PlaceUniformGroup(&run_, shader_, symbol, kPlaceAlone | kPlaceIfUnused);
    }
    // A chip that reads textures only through sampler slots has one for each pair of the texture
    // with a sampler; see placePairs.
    Home homeOfSampledImage() const {
        return tzcHW_HasFeature(hw_, TZC_HW_TEXTURES_AS_SAMPLERS) ? Home::kNone : Home::kRegisters;
    }

    NUR_Shader* shader_;
    const TZC_HW_CONFIG* hw_;
    const TZC_SHADER_RESOURCE_LAYOUT* layout_;
    UniformAllocation run_;
    bool keepsUnread_ = true;  // room for what the layout has and this stage does not read
};

// ---- bindings

void markAsBound(NUR_Symbol* symbol) {
    symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
    symbol->flags2 |= kIsInLayout;
    symbol->uniform->usedCount = static_cast<int32_t>(outerLengthOf(symbol));
}

bool isBlockAddress(const NUR_Symbol* symbol) {
    return symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
           symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
}

bool isSamplerAlone(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_SAMPLER &&
           innermostType(shaderOf(symbol), symbol->typeId).typeId == NUR_TYPE_SAMPLER;
}

// Whether the code samples with the texture and the sampler of one descriptor, which may be named
// by a variable each.
bool LayoutAllocator::isReadWhole(const NUR_Symbol* resource) const {
    if (!isSamplerAlone(resource)) return true;
    const auto isHalf = [&](const NUR_Symbol* half) {
        return half && half->descriptorSet == resource->descriptorSet &&
               half->binding == resource->binding;
    };
    return std::ranges::any_of(idsOf(shader_->uniforms), [&](uint32_t id) {
        const NUR_Symbol* pair = symbolAt(shader_, id);
        return pair->storageClass == NUR_UNIFORM_SAMPLED_IMAGE && needsRegisters(pair) &&
               pair->imageIndex == pair->samplerIndex &&
               isHalf(NUR_Symbol_GetSeparateImage(shader_, pair)) &&
               isHalf(NUR_Symbol_GetSeparateSampler(shader_, pair));
    });
}

// Whether the code reads the binding's texture, be it as a half of a pair, or its block.
bool LayoutAllocator::isRead(const TZC_PROG_VK_BINDING& binding) const {
    return std::ranges::any_of(idsOf(shader_->uniforms), [&](uint32_t id) {
        const NUR_Symbol* symbol = symbolAt(shader_, id);
        return symbol && isUniformRead(symbol) &&
               (isBoundAt(symbol, binding) ||
                isBoundAt(NUR_Symbol_GetSeparateImage(shader_, symbol), binding) ||
                isBoundAt(NUR_Symbol_GetSeparateSampler(shader_, symbol), binding));
    });
}

// Notes in the entry's flags how a resource is read that can be read in several ways.
Home LayoutAllocator::homeOf(const NUR_Symbol* symbol, TZC_RES_BINDING_ALLOC* entry) const {
    const NUR_Uniform* uniform = symbol->uniform;
    const bool isBuffer = uniform->flags & NUR_UNIREC_BUFFER;
    switch (entry->binding.type) {
        case TZC_DESCRIPTOR_SAMPLER:
            return Home::kNone;  // its pairs have slots
        case TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER:
            if (!isBuffer) return isReadWhole(symbol) ? Home::kSlots : Home::kNone;
            entry->flags |= TZC_RESBIND_BUFFER_IN_REGS;
            return Home::kRegisters;
        case TZC_DESCRIPTOR_SAMPLED_IMAGE:
            return homeOfSampledImage();
        case TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER:
            if (!isBuffer && !uniform->imageClass) return Home::kSlots;
            entry->flags |=
                isBuffer ? TZC_RESBIND_BUFFER_IN_REGS : TZC_RESBIND_TEXEL_BUFFER_IN_REGS;
            return Home::kRegisters;
        default:
            if (entry->binding.type > TZC_DESCRIPTOR_INPUT_ATTACHMENT) return Home::kNone;
            if (!(symbol->flags & NUR_UNIFLAG_READ_AS_TEXTURE)) return Home::kRegisters;
            entry->flags |= TZC_RESBIND_SAMPLER_SLOTS;
            return Home::kSlots;
    }
}

TZC_ERR LayoutAllocator::placeBound(NUR_Symbol* symbol, Home home, TZC_RES_BINDING_ALLOC* entry) {
    const NUR_Uniform* uniform = symbol->uniform;
    markAsBound(symbol);
    if (home == Home::kNone) return TZC_OK;
    // An image keeps its registers, since the code may read nothing but its size.
    const bool mayGiveWay = home == Home::kSlots || isBlockAddress(symbol);
    if (mayGiveWay && !keepsUnread_ && !isRead(entry->binding)) return TZC_OK;
    uint32_t slotCount = elementCountOf(symbol);
    if (home == Home::kSlots) {
        if (keepsUnread_) slotCount = std::max(slotCount, entry->binding.arraySize);
        TZC_TRY(_tzcUA_PlaceSampler(&run_, shader_, symbol, slotCount));
    } else {
        TZC_TRY(_tzcUA_PlaceUniformGroup(&run_, shader_, symbol, kPlaceSampler | kPlaceIfUnused));
    }
    entry->isUsed = 1;
    entry->hwReg = static_cast<uint32_t>(uniform->hwReg);
    entry->hwRegCount = home == Home::kSlots ? slotCount : usedRegCountOf(symbol);
    entry->swizzle = uniform->swizzle;
    return TZC_OK;
}

// Members may be listed in any order.
const NUR_Symbol* LayoutAllocator::lastMemberOf(const NUR_Type* type) const {
    const NUR_Symbol* last = symbolAt(shader_, fieldsOf(type).back());
    for (const uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* member = symbolAt(shader_, id);
        if (member->fieldInfo->offset > last->fieldInfo->offset) last = member;
    }
    return last;
}

// Notes where the last member of the block begins, and the size of its elements. From these the
// driver works out the length of an array that is sized at run time.
void LayoutAllocator::recordLastMember(const NUR_Symbol* address,
                                       TZC_RES_BINDING_ALLOC* entry) const {
    for (uint32_t id : idsOf(shader_->storageBlocks)) {
        const NUR_Symbol* block = symbolAt(shader_, id);
        const NUR_StorageBlock* record = block->storageBlock;
        if (record->uniformId != address->id) continue;
        const NUR_Type* type = typeInsideArrays(shader_, block->typeId);
        if (type->kind != NUR_TYPEKIND_STRUCT || fieldsOf(type).empty()) continue;
        const NUR_Symbol* member = lastMemberOf(type);
        const NUR_Type* memberType = typeAt(shader_, member->typeId);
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

// Calls visit(symbol) for the variables that read the binding, each in its own way.
template <class Visit>
void forEachAt(const NUR_Shader* shader, const TZC_PROG_VK_BINDING& binding, Visit visit) {
    const uint32_t kind = NUR_ResType_GetBlockAddrUniformKind(binding.type);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (symbol && symbol->storageClass == kind && isBoundAt(symbol, binding)) visit(symbol);
    }
}

NUR_Symbol* LayoutAllocator::longestAt(const TZC_PROG_VK_BINDING& binding) const {
    NUR_Symbol* longest = nullptr;
    forEachAt(shader_, binding, [&](NUR_Symbol* symbol) {
        if (!longest || elementCountOf(symbol) > elementCountOf(longest)) longest = symbol;
    });
    return longest;
}

void LayoutAllocator::shareBinding(const NUR_Symbol* placed,
                                   const TZC_PROG_VK_BINDING& binding) const {
    forEachAt(shader_, binding, [&](NUR_Symbol* symbol) {
        if (symbol == placed || symbol->kind != placed->kind) return;
        markAsBound(symbol);
        copyPlace(symbol->uniform, placed->uniform);
    });
}

TZC_ERR LayoutAllocator::placeHalf(NUR_Symbol* half, const TZC_PROG_VK_BINDING& whole,
                                   TZC_DESCRIPTOR_TYPE type, TZC_RES_BINDING_ALLOC** outEntry) {
    auto* entry = *outEntry = alloc<TZC_RES_BINDING_ALLOC>(&shader_->pool.mm);
    if (!entry) return TZC_ERR_OUT_OF_MEMORY;
    // Used by its pairs, though it may have no place of its own.
    *entry = {.binding = whole, .isUsed = 1, .hwReg = kNoReg};
    entry->binding.type = type;
    TZC_TRY(placeBound(half, homeOf(half, entry), entry));
    shareBinding(half, whole);
    return TZC_OK;
}

// The code may name a combined descriptor as a whole, by its halves, or both:
//
//     whole, be it beside halves   it has the sampler slot
//     both halves                  the sampler has it, if the code samples with just these two
//     one half                     no slot: its pairs with others have their own, see placePairs()
TZC_ERR LayoutAllocator::placeCombined(TZC_RES_BINDING_ALLOC* entry) {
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
    if (!whole) return TZC_OK;
    TZC_TRY(placeBound(whole, homeOf(whole, entry), entry));
    shareBinding(whole, entry->binding);
    return TZC_OK;
}

// Only what is bound with its sampler has a slot.
TZC_ERR checkHalf(const NUR_Symbol* symbol, const TZC_PROG_VK_BINDING& binding) {
    const bool isHalf =
        binding.type == TZC_DESCRIPTOR_SAMPLER || binding.type == TZC_DESCRIPTOR_SAMPLED_IMAGE;
    if (!isHalf || symbol->kind != NUR_SYM_SAMPLER || isSamplerAlone(symbol)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "'%s' of the %s stage is a texture with its sampler, and the resource layout "
                      "has only one of them at set %u, binding %u",
                      nameOf(symbol), stageName(shaderOf(symbol)), binding.set, binding.binding);
}

TZC_ERR LayoutAllocator::placeBinding(TZC_RES_BINDING_ALLOC* entry) {
    NUR_Symbol* symbol = longestAt(entry->binding);
    if (!symbol) return keepsUnread_ ? keepRegisters(entry) : TZC_OK;
    if (entry->binding.type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER) return placeCombined(entry);
    TZC_TRY(checkHalf(symbol, entry->binding));
    TZC_TRY(placeBound(symbol, homeOf(symbol, entry), entry));
    if (symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR) recordLastMember(symbol, entry);
    shareBinding(symbol, entry->binding);
    return TZC_OK;
}

// What this stage does not read has constant registers whatever its type, samplers too, so that the
// stages agree on them while there is room. The profile's activeStageMask tells the driver that
// nothing need be there.
TZC_ERR LayoutAllocator::keepRegisters(TZC_RES_BINDING_ALLOC* entry) {
    const uint32_t count = entry->binding.arraySize;
    ConstSlot slot;
    TZC_TRY(_tzcUA_FindFreeSlot(&run_.map, NUR_CHANNEL_COUNT, count, true, &slot));
    entry->hwReg = slot.reg;
    entry->hwRegCount = count;
    entry->swizzle = slot.swizzle;
    return TZC_OK;
}

// ---- push constants

bool isPushedBlock(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UNIFORM && symbol->uniform->flags & NUR_UNIREC_BUFFER_ACCESS;
}

bool isPushedIn(const NUR_Symbol* symbol, const TZC_PUSH_CONST_ALLOC& range) {
    if (!symbol || symbol->storageClass != NUR_UNIFORM_PUSH_CONSTANT) return false;
    const NUR_Shader* shader = shaderOf(symbol);
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    const uint64_t end = uint64_t{range.offset} + range.size;
    return type->kind != NUR_TYPEKIND_STRUCT && symbol->offset >= range.offset &&
           symbol->offset < end &&
           uint64_t{symbol->offset} + NUR_Type_GetTypeByteSize(shader, type) <= end;
}

bool isReadByCode(const NUR_Symbol* uniform) {
    return anyInst(shaderOf(uniform), [uniform](NUR_Inst* inst) {
        for (const NUR_Operand* source : AllSources(inst))
            if (uniformIn(source) == uniform) return true;
        return false;
    });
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

// The code reads the range either from memory, by the address of its block, or from registers, each
// of which has 16 bytes of the block as they lie there.
TZC_ERR LayoutAllocator::placePushConstants(TZC_PUSH_CONST_ALLOC* entry) {
    if (!entry->size) return TZC_OK;
    bool hasMembers = false;
    for (uint32_t position = 0; position < shader_->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader_, position);
        hasMembers |= isPushedIn(symbol, *entry);
        if (!symbol || !isPushedBlock(symbol) || symbol->offset != entry->offset) continue;
        if (!isPlaced(symbol->uniform)) TZC_TRY(placeInRegisters(symbol));
        entry->isUsed = entry->isWholeBlock = 1;
        entry->hwReg = static_cast<uint32_t>(symbol->uniform->hwReg);
        entry->swizzle = symbol->uniform->swizzle;
        return TZC_OK;
    }
    if (!hasMembers) return TZC_OK;

    const uint32_t start = entry->offset / kRegisterBytes * kRegisterBytes;
    const uint64_t bytes = uint64_t{entry->offset} - start + entry->size;
    const auto channelCount = static_cast<uint32_t>(
        (std::min<uint64_t>(bytes, kRegisterBytes) + kChannelBytes - 1) / kChannelBytes);
    const auto regCount = static_cast<uint32_t>((bytes + kRegisterBytes - 1) / kRegisterBytes);
    ConstSlot slot;
    TZC_TRY(_tzcUA_FindFreeSlot(&run_.map, channelCount, regCount, false, &slot));
    entry->isUsed = 1;
    entry->hwReg = slot.reg;
    entry->swizzle = slot.swizzle;
    for (uint32_t position = 0; position < shader_->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader_, position);
        if (!isPushedIn(symbol, *entry)) continue;
        const ConstSlot place =
            slotAt(slot, symbol->offset - start, NUR_Symbol_GetRegComponentCount(symbol));
        TZC_TRY(checkPushedPlace(symbol, place));
        symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
        setPlace(run_.map, symbol->uniform, place);
    }
    return TZC_OK;
}

// ---- what the layout does not name

// The place of a compiler's stand-in is that of the sampler that it serves.
TZC_ERR LayoutAllocator::followSampler(NUR_Symbol* symbol) {
    const NUR_Symbol* sampler = symbolAt(shader_, symbol->uniform->linkedSymbol);
    if (!sampler || (sampler->kind != NUR_SYM_SAMPLER && sampler->kind != NUR_SYM_SAMPLER_T))
        return TZC_ERR_INVALID_DATA;
    copyPlace(symbol->uniform, sampler->uniform);
    return TZC_OK;
}

// For the address of a block, the block.
const NUR_Symbol* declaredFor(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    const bool isStored = symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
    for (const uint32_t id : idsOf(isStored ? shader->storageBlocks : shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        const uint32_t addressId =
            isStored ? block->storageBlock->uniformId : block->uniformBlock->uniformId;
        if (addressId == symbol->id) return block;
    }
    return symbol;
}

// Warns of blocks without a binding, which the front end may have forgotten: they have no memory.
void warnOfLostBlocks(const Vector<NUR_Symbol*>& addresses) {
    for (const NUR_Symbol* address : addresses) {
        const NUR_Symbol* block = declaredFor(address);
        // What a work group shares is declared as a uint.
        const bool mayBeShared = shaderOf(block)->kind == NUR_SHADER_COMPUTE &&
                                 block->kind == NUR_SYM_BUFFER && isBuiltinType(block->typeId);
        tzcERR_ReportWarning(
            __FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_ARGUMENT),
            "'%s' of the %s stage has no binding, and reads as 0%s", nameOf(block),
            stageName(shaderOf(address)),
            mayBeShared ? "; nurSymbolSetSharedMemory makes it that of a work group" : "");
    }
}

const NUR_Symbol* otherPushedBlock(const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    for (const uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* other = symbolAt(shader, id);
        if (other != block && other->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT) return other;
    }
    return nullptr;
}

TZC_ERR refuseUnbound(const NUR_Symbol* symbol, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    const char* stage = stageName(shaderOf(symbol));
    const char* name = nameOf(declaredFor(symbol));
    if (isPushedBlock(symbol) || symbol->storageClass == NUR_UNIFORM_PUSH_CONSTANT) {
        if (const NUR_Symbol* other = otherPushedBlock(declaredFor(symbol))) {
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "the %s stage has the push constants '%s' and '%s', and may have no "
                              "more than one block of them",
                              stage, nameOf(other), name);
        }
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has no push constants at byte %u, or not for this "
                          "stage, where the %s stage has '%s'",
                          symbol->offset, stage, name);
    }
    // A specialisation constant, or what was to be pushed.
    if (symbol->kind == NUR_SYM_UNIFORM && symbol->storageClass == NUR_UNIFORM_PLAIN) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the uniform '%s' of the %s stage has no value: its uniform->constId "
                          "names one, and NUR_UNIFLAG_INITIALIZED says so",
                          name, stage);
    }
    if (symbol->binding == -1) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "'%s' of the %s stage has no binding; nurSymbolSetBinding gives it one",
                          name, stage);
    }
    for (const TZC_PROG_VK_BINDING& entry : std::span(layout.bindings, layout.bindingCount)) {
        const bool isThere = entry.set == static_cast<uint32_t>(symbol->descriptorSet) &&
                             entry.binding == static_cast<uint32_t>(symbol->binding);
        const uint32_t count = elementCountOf(symbol);
        if (!isThere || count <= entry.arraySize) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has an arraySize of %u at set %u, binding %u, where "
                          "the %s stage has %u of '%s'",
                          entry.arraySize, entry.set, entry.binding, stage, count, name);
    }
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the resource layout has no descriptor of its kind and for its stage at set "
                      "%d, binding %d, where the %s stage has '%s'",
                      symbol->descriptorSet, symbol->binding, stage, name);
}

// Whether a descriptor of this type has the half of a pair in it. Only what is sampled must be a
// sampled image.
bool holdsHalf(uint32_t descriptor, bool isSampler, bool isSampled) {
    if (descriptor == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER) return true;
    if (isSampler) return descriptor == TZC_DESCRIPTOR_SAMPLER;
    return isSampled ? descriptor == TZC_DESCRIPTOR_SAMPLED_IMAGE
                     : descriptor != TZC_DESCRIPTOR_SAMPLER;
}

// A texture and a sampler that are bound apart have nothing but their pair's slot, which the driver
// finds by the bindings of both.
TZC_ERR LayoutAllocator::checkPair(const NUR_Symbol* pair) const {
    const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader_, pair);
    const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(shader_, pair);
    for (const NUR_Symbol* half : {image, sampler}) {
        const auto isThere = [&](const TZC_PROG_VK_BINDING& binding) {
            return isBoundAt(half, binding) && holdsHalf(binding.type, half == sampler, sampler);
        };
        if (half &&
            std::ranges::none_of(std::span(layout_->bindings, layout_->bindingCount), isThere))
            return refuseUnbound(half, *layout_);
    }
    return TZC_OK;
}

// For each uniform, when all that the layout names has its place:
//
//     a binding of the layout              has it
//     what nobody reads                    is inactive
//     the image of a texel buffer          gets the place of its sampler
//     a texture and a sampler, as a pair   has the slot that placePairs() gave it
//     a constant, or the compiler's own    gets registers or slots, as without a layout
//     push constants of a range            have them
//     a block that was given no binding    gets none: the caller drops the accesses to it
//     all else                             is refused
TZC_ERR LayoutAllocator::placeUnbound(NUR_Symbol* symbol, Vector<NUR_Symbol*>* unplacedAddresses) {
    if (symbol->flags2 & kIsInLayout) return TZC_OK;
    if (!needsRegisters(symbol) && !(symbol->flags & NUR_UNIFLAG_USED_IN_LTC)) {
        symbol->uniform->hwReg = -1;
        symbol->flags |= NUR_SYMFLAG_INACTIVE;
        return TZC_OK;
    }
    const uint32_t kind = symbol->storageClass;
    if (kind == NUR_UNIFORM_TEXEL_BUFFER_TO_IMAGE) return followSampler(symbol);
    if (kind == NUR_UNIFORM_SAMPLED_IMAGE) return checkPair(symbol);
    if (symbol->id == shader_->baseSamplerId ||
        symbol->flags & (NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED)) {
        return placeIfNeeded(&run_, shader_, symbol);
    }
    if (isPlaced(symbol->uniform)) return TZC_OK;
    if (!isBlockAddress(symbol) || isPushedBlock(symbol) || symbol->descriptorSet != -1 ||
        symbol->binding != -1)
        return refuseUnbound(symbol, *layout_);
    symbol->flags = (symbol->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
    return unplacedAddresses->push(symbol);
}

// Whether the stage has taken more than its share of the constant registers. The stages may have
// these in common, and the allocation alone does not see that.
bool LayoutAllocator::exceedsShare() const {
    const uint32_t stage = constantStageOf(shader_, hw_);
    if (stage >= kUniformStageCount) return false;
    const uint8_t* end = std::end(run_.map.taken);
    const uint8_t* share = run_.map.taken + hw_->caps.stageConstRegCount[stage];
    return share < end && std::any_of(share, end, [](uint8_t taken) { return taken != 0; });
}

// A layout may serve many programs, and have more in it than one stage has registers. Then a second
// run keeps no room for what this stage does not read.
TZC_ERR LayoutAllocator::allocate(Vector<NUR_Symbol*>* unplacedAddresses) {
    // The marks may be those of another layout, with which the shader was compiled to a lower
    // level.
    for (const uint32_t id : idsOf(shader_->uniforms))
        symbolAt(shader_, id)->flags2 &= ~kIsInLayout;
    const TZC_ERR err = allocateAll(unplacedAddresses);
    if (err != kNoConstantSpace && err != kNoSamplerSlot && !(err == TZC_OK && exceedsShare()))
        return err;
    keepsUnread_ = false;
    // All that is declared may be marked as used. The second run marks anew what the code reads, in
    // startAllocation().
    forgetUsedSamplers(shader_);
    for (const uint32_t id : idsOf(shader_->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader_, id);
        if (isBlockAddress(symbol)) symbol->flags &= ~NUR_UNIFLAG_USED;
    }
    unplacedAddresses->clear();
    return allocateAll(unplacedAddresses);
}

TZC_ERR LayoutAllocator::allocateAll(Vector<NUR_Symbol*>* unplacedAddresses) {
    TZC_TRY(startAllocation(&run_, shader_, hw_));
    // A layout's blocks are in memory on every chip.
    if (run_.blocks == BlockPlace::kRegisters) run_.blocks = BlockPlace::kMemory;
    const int64_t firstSlot = run_.samplers.next;
    TZC_MM* mm = &shader_->pool.mm;
    auto* record = alloc<TZC_SHADER_RES_ALLOC>(mm);
    auto* bindings = allocArray<TZC_RES_BINDING_ALLOC>(mm, uint64_t{layout_->bindingCount} + 1);
    auto* ranges = allocArray<TZC_PUSH_CONST_ALLOC>(mm, uint64_t{layout_->pushConstCount} + 1);
    if (!record || !bindings || !ranges) return TZC_ERR_OUT_OF_MEMORY;
    *record = {layout_->bindingCount, bindings, layout_->pushConstCount, ranges};
    shader_->resAlloc = record;

    // What the layout names goes first: a pair takes the slot of its descriptor, if that has one,
    // and placeUnbound() leaves out whatever was named.
    for (uint32_t i = 0; i < layout_->bindingCount; ++i) {
        bindings[i] = {.binding = layout_->bindings[i], .hwReg = kNoReg};
        TZC_TRY(placeBinding(&bindings[i]));
    }
    for (uint32_t i = 0; i < layout_->pushConstCount; ++i) {
        const TZC_PUSH_CONST_RANGE& range = layout_->pushConsts[i];
        ranges[i] = {.offset = range.offset, .size = range.size, .hwReg = kNoReg};
        TZC_TRY(placePushConstants(&ranges[i]));
    }
    TZC_TRY(placePairs(&run_, shader_, hw_, mm));
    for (uint32_t position = 0; position < shader_->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader_, position);
        if (_tzcUA_GetAllocatableUniform(symbol, run_.blocks)) {
            TZC_TRY(placeUnbound(symbol, unplacedAddresses));
        }
    }
    // Some stages take their slots downward, from the first one that was free.
    const int64_t past = run_.samplers.next;
    record->samplerSlotCount = static_cast<uint32_t>(std::abs(past - firstSlot));
    record->lastSamplerSlot = static_cast<int32_t>(std::max(past - 1, firstSlot));
    return keepRoomForLateNumbers(run_.map, shader_, hw_);
}

}  // namespace

TZC_ERR _tzcUA_AllocLayoutUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                   const TZC_SHADER_RESOURCE_LAYOUT* layout,
                                   Vector<NUR_Symbol*>* unplacedAddresses, TZC_MM* mm) {
    TZC_TRY(LayoutAllocator(shader, hw, layout, mm).allocate(unplacedAddresses));
    warnOfLostBlocks(*unplacedAddresses);
    return TZC_OK;
}
