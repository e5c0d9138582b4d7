// Where the uniform allocation put the bindings and push constants of a program's resource layout.
#pragma once

#include "tzc/nur/nur.h"
#include "tzc/nur/symbol.h"

// Where a resource has its place, if the type of its binding leaves that open.
enum TZC_RES_BINDING_FLAG : uint32_t {
    // An image, a buffer or an input attachment that is read as a texture
    TZC_RESBIND_SAMPLER_SLOTS = 0x1,
    // A combined image sampler or a uniform texel buffer, whose sampler reads from a buffer
    TZC_RESBIND_BUFFER_IN_REGS = 0x2,
    // A uniform texel buffer that the code names as an image
    TZC_RESBIND_TEXEL_BUFFER_IN_REGS = 0x4,
};

struct TZC_RES_BINDING_ALLOC {
    TZC_PROG_VK_BINDING binding;
    uint32_t flags;
    uint32_t isUsed;  // by this shader; else hwReg is a constant register that is only kept free
    uint32_t hwReg;   // constant register or sampler slot; 0xffffffff none
    uint32_t hwRegCount;
    uint32_t swizzle;
    uint32_t lastMemberOffset;  // of storage blocks that end in an array sized at run time
    uint32_t lastMemberStride;
    // The halves of a combined image sampler, where the code names them by themselves.
    TZC_RES_BINDING_ALLOC* image;
    TZC_RES_BINDING_ALLOC* sampler;
};

struct TZC_PUSH_CONST_ALLOC {
    uint32_t offset;
    uint32_t size;
    uint32_t isUsed;
    uint32_t isWholeBlock;
    uint32_t hwReg;
    uint32_t swizzle;
};

struct TZC_SHADER_RES_ALLOC {
    uint32_t bindingCount;
    TZC_RES_BINDING_ALLOC* bindings;
    uint32_t pushConstCount;
    TZC_PUSH_CONST_ALLOC* pushConsts;
    uint32_t samplerSlotCount;  // of those that the shader takes, side by side
    int32_t lastSamplerSlot;    // the highest of them
};

namespace tzc {

// Whether the program's resource layout has a binding for the uniform. In variables the same mark
// stands for those that are static in a function.
inline bool hasLayoutBinding(const NUR_Symbol* uniform) {
    return NUR_Symbol_IsFuncStatic(/*shader=*/nullptr, uniform);
}
// LTC: what depends on uniforms alone, and the driver computes before a draw.
inline bool isUniformRead(const NUR_Symbol* uniform) {
    constexpr uint32_t kUses =
        NUR_UNIFLAG_USED | NUR_UNIFLAG_USED_IN_TEXTURE_SIZE | NUR_UNIFLAG_USED_IN_LTC;
    return uniform->flags & kUses;
}
// Because it is read, or the resource layout says so.
inline bool needsSlots(const NUR_Symbol* sampler) {
    return isUniformRead(sampler) || hasLayoutBinding(sampler);
}
// Whether the layout's binding holds the resource, which may be null. A shader need not name all
// elements of its array.
bool isBoundAt(const NUR_Symbol* resource, const TZC_PROG_VK_BINDING& binding);

}  // namespace tzc
