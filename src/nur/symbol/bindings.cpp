// The uniforms behind the descriptor bindings of a program's resource layout.
#include <utility>

#include "nur/res_alloc.h"
#include "nur/views.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

const TZC_PROG_VK_BINDING* findBinding(const TZC_SHADER_RESOURCE_LAYOUT* layout,
                                       const NUR_Shader* shader, const NUR_Symbol* symbol) {
    if (layout) {
        for (uint32_t i = 0; i < layout->bindingCount; ++i) {
            if (isBoundAt(symbol, layout->bindings[i])) return &layout->bindings[i];
        }
    } else if (const TZC_SHADER_RES_ALLOC* alloc = shader->resAlloc) {
        for (uint32_t i = 0; i < alloc->bindingCount; ++i) {
            if (isBoundAt(symbol, alloc->bindings[i].binding)) return &alloc->bindings[i].binding;
        }
    }
    return nullptr;
}

}  // namespace

bool tzc::isBoundAt(const NUR_Symbol* resource, const TZC_PROG_VK_BINDING& binding) {
    return resource && static_cast<uint32_t>(resource->descriptorSet) == binding.set &&
           static_cast<uint32_t>(resource->binding) == binding.binding &&
           elementCountOf(resource) <= binding.arraySize;  // it may name fewer
}

uint32_t NUR_ResType_GetBlockAddrUniformKind(uint32_t descriptorType) {
    switch (descriptorType) {
        case TZC_DESCRIPTOR_UNIFORM_BUFFER:
        case TZC_DESCRIPTOR_UNIFORM_BUFFER_DYNAMIC:
            return NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
        case TZC_DESCRIPTOR_STORAGE_BUFFER:
        case TZC_DESCRIPTOR_STORAGE_BUFFER_DYNAMIC:
            return NUR_UNIFORM_STORAGE_BLOCK_ADDR;
        default:
            return NUR_UNIFORM_PLAIN;  // images and samplers, which have no address
    }
}

// A binding belongs to one uniform. Only a combined image sampler can have two, as code may name
// its texture and its sampler by themselves: then the sampler is given first.
uint32_t NUR_Shader_FindUniformByResBinding(const NUR_Shader* shader, uint32_t uniformKind,
                                            const TZC_PROG_VK_BINDING* binding, uint32_t mode,
                                            NUR_Uniform** outPair) {
    const uint32_t wanted = binding->type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER ? 2 : 1;
    const NUR_Symbol* found[2];
    uint32_t count = 0;
    for (uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || symbol->storageClass != uniformKind ||
            !NUR_Symbol_GetUniformPointer(shader, symbol)) {
            continue;
        }
        const NUR_Type* type = typeAt(shader, symbol->typeId);
        if (type && type->kind == NUR_TYPEKIND_STRUCT) continue;  // its members are uniforms too
        const bool isNamed = hasLayoutBinding(symbol);
        if ((mode == NUR_RESBINDING_NAMED && !isNamed) ||
            (mode == NUR_RESBINDING_UNNAMED && isNamed) || !isBoundAt(symbol, *binding)) {
            continue;
        }
        found[count++] = symbol;
        if (count == wanted) break;
    }
    if (count == 2 && found[0]->kind == NUR_SYM_IMAGE) std::swap(found[0], found[1]);
    for (uint32_t i = 0; outPair && i < count; ++i) outPair[i] = found[i]->uniform;
    return count;
}

// For `symbol`, which stands for a texture and a sampler in texture(sampler2D(image, sampler)): the
// uniform of the combined descriptor that holds the texture. There is none where the sampler comes
// from the same binding: then the code reads the descriptor as it is.
NUR_Uniform* NUR_Shader_FindCombinedImageSamplerUniform(const TZC_SHADER_RESOURCE_LAYOUT* layout,
                                                        const NUR_Shader* shader,
                                                        const NUR_Symbol* symbol) {
    const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(shader, symbol);
    const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader, symbol);
    if (!sampler || !image ||
        (sampler->descriptorSet == image->descriptorSet && sampler->binding == image->binding)) {
        return nullptr;
    }
    const TZC_PROG_VK_BINDING* binding = findBinding(layout, shader, image);
    if (!binding || binding->type != TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER) return nullptr;
    NUR_Uniform* found[2] = {};
    NUR_Shader_FindUniformByResBinding(shader, NUR_UNIFORM_PLAIN, binding, NUR_RESBINDING_NAMED,
                                       found);
    // The shader may name the texture alone.
    const bool isImage = found[0] && symbolAt(shader, found[0]->symbolId)->kind == NUR_SYM_IMAGE;
    return isImage ? nullptr : found[0];
}

NUR_Symbol* NUR_Shader_GetSamplerSymbolForResource(const NUR_Shader* shader,
                                                   const NUR_Symbol* symbol) {
    if (const NUR_Uniform* uniform =
            NUR_Shader_FindCombinedImageSamplerUniform(/*layout=*/nullptr, shader, symbol)) {
        return symbolAt(shader, uniform->symbolId);
    }
    return NUR_Symbol_GetSeparateSampler(shader, symbol);
}
