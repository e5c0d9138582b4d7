// Textures and images that the driver's layout binds as something else.
#include "lower/high/misfits.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// An entry counts for a resource when both numbers agree. Binding 1 of set 0 says nothing about
// binding 1 of set 1.
bool isBoundBy(const NUR_Symbol* resource, const TZC_PROG_VK_BINDING& binding) {
    return static_cast<uint32_t>(resource->descriptorSet) == binding.set &&
           static_cast<uint32_t>(resource->binding) == binding.binding;
}

}  // namespace

// A texture with its sampler is bound as such, unless its texels lie in a buffer or an attachment.
TZC_ERR misfits::checkTextureBinding(const NUR_Inst* inst,
                                     const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    // Other operands have no binding to compare here, so they pass.
    const NUR_Symbol* texture = symbolOfKinds(inst->src[0], NUR_SYM_SAMPLER, NUR_SYM_SAMPLER);
    if (!texture) return TZC_OK;
    // An array of textures has one binding, and its element type says what that binding must hold.
    const NUR_Type* type = typeInsideArrays(shaderOf(texture), texture->typeId);
    // The attachment flag stands on the symbol and the buffer flag on its type. Where both are
    // set, the attachment wins, here and in the name for the message below.
    const bool isAttachment = texture->flags & NUR_UNIFLAG_READ_AS_TEXTURE,
               isBuffer = typeInfo(type->typeId).flags & NUR_BUILTIN_SAMPLER_BUFFER;
    const uint32_t needed = isAttachment ? TZC_DESCRIPTOR_INPUT_ATTACHMENT
                            : isBuffer   ? TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER
                                         : TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    // Several entries may have the same set and binding, and one that fits is enough. With a
    // sampled image first and a combined image sampler second, an ordinary texture passes at the
    // second. Otherwise this keeps the last entry that did not fit, for the message.
    const TZC_PROG_VK_BINDING* other = nullptr;
    for (const TZC_PROG_VK_BINDING& binding : std::span(layout.bindings, layout.bindingCount)) {
        if (!isBoundBy(texture, binding)) continue;
        if (binding.type == needed) return TZC_OK;
        other = &binding;
    }
    // A layout that does not mention this binding is no reason to refuse here.
    if (!other) return TZC_OK;
    const char* name = isAttachment ? "INPUT_ATTACHMENT"
                       : isBuffer   ? "UNIFORM_TEXEL_BUFFER"
                                    : "COMBINED_IMAGE_SAMPLER";
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the resource layout has the type %u at set %u, binding %u, where '%s' of "
                      "the %s stage needs TZC_DESCRIPTOR_%s",
                      other->type, other->set, other->binding, nameOf(texture),
                      stageName(shaderOf(texture)), name);
}

// A texture has another description than an image, and a buffer of texels none of its rows.
TZC_ERR tzc::checkImageBinding(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    const NUR_Symbol* image = symbolOfKinds(inst->src[0], NUR_SYM_IMAGE, NUR_SYM_IMAGE);
    if (!image) return TZC_OK;
    const NUR_Type* type = typeInsideArrays(shaderOf(image), image->typeId);
    const bool isBuffer = typeInfo(type->typeId).flags & NUR_BUILTIN_IMAGE_BUFFER;
    // Unlike for textures, each entry at this binding must fit: the first that does not ends the
    // check, even if a later one would.
    for (const TZC_PROG_VK_BINDING& binding : std::span(layout.bindings, layout.bindingCount)) {
        if (!isBoundBy(image, binding)) continue;
        const bool isSampled = binding.type == TZC_DESCRIPTOR_SAMPLER ||
                               binding.type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER ||
                               binding.type == TZC_DESCRIPTOR_SAMPLED_IMAGE ||
                               binding.type == TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER;
        const bool bindsBuffer = binding.type == TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER;
        // An input attachment is refused just for operations that write memory. A read from it may
        // pass.
        const bool isOnlyRead =
            binding.type == TZC_DESCRIPTOR_INPUT_ATTACHMENT && writesMemory(inst->opcode);
        // Both sides must be buffers of texels, or neither. A storage texel buffer for a 2D image
        // gives true == false and is refused, and so is a storage image for a buffer, with false
        // == true.
        const bool fits = !isSampled && !isOnlyRead && bindsBuffer == isBuffer;
        if (fits) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has %s at set %u, binding %u, where %s in the %s "
                          "stage takes '%s' for %s",
                          isSampled     ? "what is only sampled"
                          : isOnlyRead  ? "an input attachment"
                          : bindsBuffer ? "a buffer of texels"
                                        : "an image",
                          binding.set, binding.binding, nameOf(inst), stageName(shaderOf(image)),
                          nameOf(image),
                          isOnlyRead ? "what it may write"
                          : isBuffer ? "a buffer of texels"
                                     : "an image");
    }
    return TZC_OK;
}

// The walk goes by instructions, so a resource that no texture sample or image access names as its
// first source is not compared with the layout. The first refusal ends it.
TZC_ERR tzc::checkBindings(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) {
            if (nurOpcodeIsTextureSample(inst->opcode)) TZC_TRY(checkTextureBinding(inst, layout));
            if (isImageAccess(inst->opcode)) TZC_TRY(checkImageBinding(inst, layout));
        }
    }
    return TZC_OK;
}
