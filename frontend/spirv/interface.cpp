// What whoever runs a shader has to know of its variables.
#include "spirv/module.h"

namespace frontend::spirv {
namespace {

std::string elementName(const std::string& name, uint32_t index) {
    return name + "[" + std::to_string(index) + "]";
}

uint32_t descriptorTypeOf(const Module& module, const Type& pointer) {
    const Type& type = pointer.element->withoutArrays();
    if (type.isStruct()) {
        const bool isStorage = pointer.storage == spv::StorageClassStorageBuffer ||
                               module.decorations(type.id).contains(spv::DecorationBufferBlock);
        return isStorage ? TZC_DESCRIPTOR_STORAGE_BUFFER : TZC_DESCRIPTOR_UNIFORM_BUFFER;
    }
    if (type.kind == spv::OpTypeSampler) return TZC_DESCRIPTOR_SAMPLER;
    const Type::Image& image = (type.kind == spv::OpTypeSampledImage ? *type.element : type).image;
    if (image.dim == spv::DimSubpassData) return TZC_DESCRIPTOR_INPUT_ATTACHMENT;
    if (image.dim == spv::DimBuffer) {
        return image.isStorage ? TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER
                               : TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER;
    }
    if (type.kind == spv::OpTypeSampledImage) return TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    return image.isStorage ? TZC_DESCRIPTOR_STORAGE_IMAGE : TZC_DESCRIPTOR_SAMPLED_IMAGE;
}

// `field` is the innermost one that holds the part.
void addMembers(const std::string& name, const Type& type, const Field* field, uint32_t offset,
                std::vector<Member>& members) {
    if (type.isArray()) {
        for (uint32_t i = 0; i < type.count; ++i) {
            addMembers(elementName(name, i), *type.element, field, offset + i * type.stride,
                       members);
        }
    } else if (type.isStruct()) {
        for (const Field& inner : type.fields) {
            addMembers(field ? name + "." + inner.name : inner.name, *inner.type, &inner,
                       offset + inner.offset, members);
        }
    } else {
        members.push_back({name, type.shape(), offset, field->matrixStride,
                           type.isMatrix() && field->isRowMajor()});
    }
}

}  // namespace

Resource describeResource(const Module& module, const Instruction& variable,
                          const std::string& name) {
    constexpr uint32_t kMaxUniformBlockSize = 1 << 20;
    const Type& pointer = module.type(variable.type);
    const Type& type = pointer.element->withoutArrays();
    const Decorations& decorations = module.decorations(variable.result);
    Resource resource = {.name = name,
                         .binding = {descriptorTypeOf(module, pointer),
                                     decorations.get(spv::DecorationDescriptorSet),
                                     decorations.get(spv::DecorationBinding),
                                     pointer.element->isArray() ? pointer.element->count : 1},
                         .byteSize = type.byteSize};
    if (resource.binding.type == TZC_DESCRIPTOR_UNIFORM_BUFFER) {
        if (type.byteSize > kMaxUniformBlockSize)
            notTranslated("a uniform block of more than a megabyte");
        addMembers("", type, nullptr, 0, resource.members);
    }
    return resource;
}

void describeVarying(const std::string& name, const Type& type, uint32_t location,
                     uint32_t component, std::vector<Varying>& varyings) {
    const Type& inner = type.withoutArrays();
    if (!inner.isStruct()) {
        varyings.push_back(
            {name, inner.shape(), type.slots / std::max(inner.slots, 1u), location, component});
        return;
    }
    for (uint32_t i = 0; i < type.partCount(); ++i) {
        describeVarying(type.isArray() ? elementName(name, i) : name + "." + type.fields[i].name,
                        type.part(i), location + type.slotOf(i), 0, varyings);
    }
}

}  // namespace frontend::spirv
