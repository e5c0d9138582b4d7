/*
 * Finds the constant registers that a uniform's value or address goes to, by searching the tables
 * of a program profile. The uniform's storage class, binding and flags choose one search: push
 * constant ranges, the descriptor sets, the entries that accompany an image, or the stage's
 * private table. Searches look at one stage, and one that finds nothing ends in an McError with
 * the uniform's name. A result points into the profile, except for a pushed value, whose location
 * is worked out and kept in the object until the next such call.
 */
#include "bed/program/places.h"

#include <span>

#include "bed/machine/machine.h"
#include "nur/views.h"
#include "tzc/nur/query.h"

using namespace tzc;

// The image that a uniform of the compiler goes with; null for all other uniforms.
static const NUR_Symbol* servedImage(const NUR_Symbol* uniform) {
    // Only these two storage classes go with an image, which linkedSymbol names. An image without
    // a binding does not count, and the uniform is then looked up like any other.
    const bool isCompanion = uniform->storageClass == NUR_UNIFORM_EXTRA_LAYER ||
                             uniform->storageClass == NUR_UNIFORM_LEVEL_BASE_SIZE;
    const NUR_Symbol* owner =
        isCompanion ? symbolAt(shaderOf(uniform), uniform->uniform->linkedSymbol) : nullptr;
    return owner && owner->kind == NUR_SYM_IMAGE && owner->binding >= 0 ? owner : nullptr;
}

const TZC_CONST_HW_LOCATION* ConstantPlaces::of(const NUR_Symbol* uniform) const {
    const bool isAddress = uniform->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
                           uniform->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
    // A block address with this flag is found through the push constant ranges, even if it has a
    // binding.
    const bool isPushed = isAddress && uniform->uniform->flags & NUR_UNIREC_BUFFER_ACCESS;
    if (uniform->storageClass == NUR_UNIFORM_PUSH_CONSTANT) return ofPushedValue(uniform);
    // Companions come before the test for a binding, because an extra layer can itself be an image
    // and would be taken for a resource of its own.
    if (const NUR_Symbol* image = servedImage(uniform)) return ofCompanion(image, uniform);
    const bool isBound = uniform->binding >= 0 && (isAddress || uniform->kind == NUR_SYM_IMAGE);
    // What is neither pushed nor bound must be in the stage's private table.
    return isPushed ? ofPushConstants(uniform) : isBound ? ofBinding(uniform) : ofPrivate(uniform);
}

// Does not return for a null place. Callers also pass nullptr outright to fail with the same
// message.
static void require(const void* place, const NUR_Symbol* uniform) {
    if (!place)
        throw McError{std::string("the profile lacks ") +
                      textAt(shaderOf(uniform), uniform->nameId)};
}

// The registers with the address of a whole block.
static const TZC_CONST_HW_LOCATION* addressOf(const TZC_CONST_HW_LOCATION& block) {
    // The location holds a usable address only if the block is reached through memory, with its
    // base in registers, and has all four channels valid. Otherwise the null leads callers to fail
    // in require.
    const bool isInMemory = block.hwAccessMode == TZC_CONST_ACCESS_MEMORY &&
                            block.memKind == TZC_CONST_MEM_LOCATION &&
                            block.validChannelMask == NUR_ENABLE_XYZW;
    return isInMemory ? block.memBase.location : nullptr;
}

// The registers get the address of the range's first byte.
const TZC_CONST_HW_LOCATION* ConstantPlaces::ofPushConstants(const NUR_Symbol* address) const {
    const TZC_CONST_HW_LOCATION* place = nullptr;
    for (const auto& range : std::span(pep_.vk.pushConstants, pep_.vk.countOfPushConstants)) {
        // The stage's bit must be set, so stage 2 needs a mask with 4 in it. The range must start
        // exactly at the address's offset, and an empty range is passed over.
        if (range.activeStageMask >> stage_ & 1 && range.offset == address->offset && range.size)
            place = addressOf(range.locations[stage_]);
    }
    require(place, address);
    return place;
}

// The driver writes the bytes of a range into registers, from the first that the profile names.
const TZC_CONST_HW_LOCATION* ConstantPlaces::ofPushedValue(const NUR_Symbol* uniform) const {
    for (const auto& range : std::span(pep_.vk.pushConstants, pep_.vk.countOfPushConstants)) {
        const TZC_CONST_HW_LOCATION& first = range.locations[stage_];
        // Takes the first range that is active in this stage and lies directly in registers, which
        // is access mode zero.
        if (!(range.activeStageMask >> stage_ & 1) || first.hwAccessMode) continue;
        // Counts words from the x channel of the first register. If the range starts at byte 16 in
        // channel y, a uniform at byte 24 is word 1 + 2 = 3, the w of the same register, and one
        // at byte 28 is word 4, the x of the next.
        const uint32_t word =
            std::countr_zero(first.validChannelMask) + (uniform->offset - range.offset) / 4;
        // The profile has no entry for a single value, so a copy of the range's location is
        // adjusted. It lives in the object, and the next pushed value overwrites what this pointer
        // shows.
        pushed_ = first;
        pushed_.hwRegNo += word / 4;
        pushed_.hwRegRange = UINT32_MAX;
        // The mask runs from the value's first channel to w: word 3 leaves w alone, word 4 leaves
        // all four.
        pushed_.validChannelMask = NUR_ENABLE_XYZW << word % 4 & NUR_ENABLE_XYZW;
        return &pushed_;
    }
    require(nullptr, uniform);
    return nullptr;
}

const TZC_CONST_HW_LOCATION* ConstantPlaces::ofBinding(const NUR_Symbol* resource) const {
    // A negative set becomes a huge number in the cast, so the check below refuses it along with
    // sets that are too high.
    const auto number = static_cast<uint32_t>(resource->descriptorSet);
    if (number >= pep_.vk.countOfDescriptorSets) require(nullptr, resource);
    const TZC_PROG_VK_DESCRIPTOR_SET& set = pep_.vk.descriptorSets[number];
    // The same binding number can be there for other stages, so the stage's bit has to be set as
    // well.
    const auto isIts = [&](const TZC_PROG_VK_ENTRY& entry) {
        return entry.binding.binding == static_cast<uint32_t>(resource->binding) &&
               (entry.activeStageMask >> stage_ & 1) != 0;
    };
    // The tables are searched in turn and a later match replaces an earlier one. If the last match
    // has no location, require refuses the resource.
    const TZC_CONST_HW_LOCATION* place = nullptr;
    for (const auto& buffer : std::span(set.uniformBuffers, set.countOfUniformBuffers))
        if (isIts(buffer.entry)) place = addressOf(buffer.locations[stage_]);
    for (const auto& storage : std::span(set.storages, set.countOfStorages))
        if (isIts(storage.entry)) place = storage.uavs[stage_].addr.location;
    for (const auto& texture : std::span(set.sampledTextures, set.countOfSampledTextures))
        if (isIts(texture.entry)) place = texture.stages[stage_].uav.addr.location;
    for (const auto& input : std::span(set.inputAttachments, set.countOfInputAttachments))
        if (isIts(input.entry)) place = input.stages[stage_].uav.addr.location;
    for (const auto& buffer : std::span(set.texelBuffers, set.countOfTexelBuffers)) {
        const auto& texture = buffer.stages[stage_].texture;
        // A texel buffer counts only if its texture lies in constants; in another mode it adds no
        // place.
        if (isIts(buffer.entry) && texture.mode == TZC_TEXEL_BUFFER_IN_CONSTANTS)
            place = texture.location;
    }
    require(place, resource);
    return place;
}

// Its size or its other half. An array's elements have entries one behind the other.
const TZC_CONST_HW_LOCATION* ConstantPlaces::ofCompanion(const NUR_Symbol* image,
                                                         const NUR_Symbol* companion) const {
    const TZC_PROG_VK_DESCRIPTOR_SET& set = pep_.vk.descriptorSets[image->descriptorSet];
    const TZC_CONST_HW_LOCATION* place = nullptr;
    // Looks at one descriptor entry. The companion's kind decides whether the extra layer or the
    // image size is wanted.
    const auto take = [&](const TZC_PROG_VK_ENTRY& entry, const TZC_PRIV_CONST_MAPPING* size,
                          const TZC_PRIV_MEM_MAPPING* layer) {
        if (entry.binding.binding != static_cast<uint32_t>(image->binding)) return;
        if (companion->kind == NUR_SYM_IMAGE) {
            if (!layer) return;
            place = layer->uav->addr.location;
            const TZC_STATIC_PRIV_MAPPING_TABLE& own = pep_.stages[stage_].staticPrivMapping;
            // The layer must have the index that the image names, belong to this descriptor and
            // lie within this stage's own table of private memory. A mismatch is an error at once,
            // whereas a size of another descriptor is merely passed over.
            if (layer->privMemIndex != uint32_t(image->firstUavIndex) ||
                !belongsTo(*layer, entry.ordinal) || layer < own.privMemMappings ||
                layer >= own.privMemMappings + own.countOfPrivMemMapping)
                throw McError{"an extra layer of another image"};
        } else if (size && belongsTo(*size, entry.ordinal)) {
            place = &size->location.subArray->hwFirstConstLoc;
        }
    };
    for (const auto& storage : std::span(set.storages, set.countOfStorages))
        take(storage.entry, storage.imageSize[stage_], storage.extraLayer[stage_]);
    for (const auto& texture : std::span(set.sampledTextures, set.countOfSampledTextures))
        take(texture.entry, texture.stages[stage_].imageSize, texture.stages[stage_].extraLayer);
    for (const auto& input : std::span(set.inputAttachments, set.countOfInputAttachments))
        take(input.entry, input.imageSize[stage_], input.extraLayer[stage_]);
    require(place, companion);
    // The compiler chose a register for the companion too. If the profile names a different one,
    // the driver would fill a register that the shader does not read.
    if (place->hwRegNo != static_cast<uint32_t>(companion->uniform->hwReg))
        require(nullptr, companion);
    return place;
}

const TZC_CONST_HW_LOCATION* ConstantPlaces::ofPrivate(const NUR_Symbol* uniform) const {
    const TZC_SHADER_EXECUTABLE_PROFILE& sep = pep_.stages[stage_];
    // A place fits if register and first channel agree: a swizzle that starts at z, channel 2,
    // fits a mask whose lowest bit is bit 2.
    const auto isIts = [&](const TZC_CONST_HW_LOCATION& place) {
        return place.hwRegNo == static_cast<uint32_t>(uniform->uniform->hwReg) &&
               nurSwizzleChannel(uniform->uniform->swizzle, 0) ==
                   static_cast<uint32_t>(std::countr_zero(place.validChannelMask));
    };
    const TZC_STATIC_PRIV_MAPPING_TABLE& table = sep.staticPrivMapping;
    // Must come before the search below, which would throw for these uniforms, as they need no
    // entry among the private constants.
    for (const TZC_PRIV_MEM_MAPPING& memory :
         std::span(table.privMemMappings, table.countOfPrivMemMapping)) {
        if (memory.uav->addr.location && isIts(*memory.uav->addr.location)) return nullptr;
    }
    const TZC_CONST_HW_LOCATION* place = nullptr;
    for (const auto& value :
         std::span(table.privConstantMappings, table.countOfPrivConstantMapping)) {
        // The subArray pointer is read only for entries of this kind.
        if (value.locationKind != TZC_PRIV_LOCATION_SUB_ARRAY) continue;
        const TZC_CONST_HW_LOCATION& own = value.location.subArray->hwFirstConstLoc;
        if (isIts(own)) place = &own;
    }
    require(place, uniform);
    return place;
}
