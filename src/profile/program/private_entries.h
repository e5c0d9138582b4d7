// Ties the Vulkan tables of a program to the private entries of one of its stages. A private entry
// is something that the compiler has added for a resource, and the driver must supply:
//
//     value      such as the size of a texture, or the number of its levels
//     memory     the extra layer of an image: it has the zw of texels that take 16 bytes
//     sampler    the slot of such a layer, for one element of a texture
//
// Each side leads to the other. First the resource's entry gets pointers to its private ones, which
// it knows by the symbol that they still hold. In the end they hold the ordinal of that entry.
#pragma once

#include "profile/program/record.h"

namespace tzc {

class PrivateEntries {
  public:
    PrivateEntries(const NUR_Shader* shader, uint32_t stage, const Sep& sep)
        : shader_(shader), stage_(stage), sep_(sep) {}

    // ---- from a resource to its private entries

    // Each variable that reads the binding may have a value of its own. `found` has room for one or
    // two: drivers know the first of them, or the first and the last.
    void findValues(const TZC_PROG_VK_BINDING& binding, TZC_PRIV_CONST_KIND kind,
                    std::span<TZC_PRIV_CONST_MAPPING*> found) const;
    void findTextureValues(const TZC_PROG_VK_BINDING& binding,
                           TZC_PROG_VK_TEXTURE_CONSTS* found) const;
    // An array of images has a layer for each element, and names the first.
    void findSizeAndLayer(const TZC_PROG_VK_BINDING& binding, TZC_PRIV_CONST_MAPPING** size,
                          TZC_PRIV_MEM_MAPPING** firstLayer) const;
    // An array of textures names the sampler of each element's layer.
    TZC_ERR findLayerSamplers(const TZC_PROG_VK_BINDING& binding,
                              TZC_PRIV_SAMPLER_MAPPING*** found) const;
    // The same for a texture and a sampler that are bound apart, which have `slotCount` slots.
    TZC_ERR findLayerSamplersOfPair(const NUR_Symbol* pair, uint32_t slotCount,
                                    TZC_PRIV_SAMPLER_MAPPING*** found) const;

    // ---- and back

    // For all resources of the set.
    TZC_ERR giveOrdinals(const TZC_PROG_VK_DESCRIPTOR_SET& set) const;

  private:
    template <class IsServed>
    TZC_ERR listLayerSamplers(uint32_t slotCount, IsServed isServed,
                              TZC_PRIV_SAMPLER_MAPPING*** found) const;
    template <class Entry>
    TZC_ERR giveToTextureEntries(const Entry& texture) const;
    TZC_ERR giveToImageEntries(const TZC_PROG_VK_ENTRY& image, TZC_PRIV_CONST_MAPPING* size,
                               const TZC_PRIV_MEM_MAPPING* firstLayer) const;

    const NUR_Shader* shader_;
    uint32_t stage_;
    const Sep& sep_;
};

}  // namespace tzc
