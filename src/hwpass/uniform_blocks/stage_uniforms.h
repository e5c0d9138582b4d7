// The uniforms of one shader: which are used, how much of them, and whose registers they take.
#pragma once

#include "nur/res_alloc.h"
#include "nur/views.h"
#include "tzc/compile.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

// Vertex, tessellation control, tessellation evaluation, geometry, fragment. A compute shader has
// the first slot.
inline constexpr uint32_t kUniformStageCount = 5;

extern "C" {

// Marks the uniforms that instructions read, and finds how many elements of each are used: an array
// takes constant registers only for these.
TZC_ERR tzcUF_CalcUniformUsedSizes(NUR_Shader* shader);
// Uniforms that were split from one declaration form a group, which an index may run through. This
// gives the place, in the shader's list, of the last member in the group of the one at `position`.
uint32_t tzcUF_FindLinkedUniformIndex(const NUR_Shader* shader, uint32_t position);
// What one register of the uniform holds; NUR_TYPE_UNKNOWN when one load cannot fetch that.
uint32_t _tzcUF_GetUniformElementType(const NUR_Symbol* uniform);
// How many bytes lie between the values of two registers when the uniform has moved to memory.
uint32_t _tzcUF_GetElementStride(const NUR_Symbol* uniform);

}  // extern "C"

namespace tzc {

// The stage whose constant registers the shader has; kUniformStageCount for a library.
inline uint32_t constantStageOf(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const bool isOnFragmentSide =
        shader->kind == NUR_SHADER_COMPUTE && tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE);
    return NUR_ShaderKind_GetStageIndex(isOnFragmentSide ? uint32_t{NUR_SHADER_FRAGMENT}
                                                         : shader->kind);
}

// Null for an entry of the shader's list that has no uniform's record.
inline NUR_Symbol* uniformAt(const NUR_Shader* shader, uint32_t position) {
    NUR_Symbol* symbol = symbolAt(shader, shader->uniforms.ids[position]);
    return symbol && hasUniform(symbol) && symbol->uniform ? symbol : nullptr;
}

// Because code reads it, or an index may lead there, or the resource layout has a binding for it.
// codegen/uniforms/allocator.cpp has a table of all that may want a uniform.
inline bool needsRegisters(const NUR_Symbol* uniform) {
    return uniform->flags & (NUR_UNIFLAG_USED | NUR_UNIFLAG_IMPLICITLY_USED) ||
           hasLayoutBinding(uniform);
}

// Whether the source names a member of a structure, and may read a later one instead.
bool mayReadNextMember(const NUR_Inst* inst, const NUR_Operand* source);

// A front end may call all textures used that it declares. After this, tzcUF_CalcUniformUsedSizes
// marks those that the code reads. That the layout has a binding for them is forgotten too.
void forgetUsedSamplers(NUR_Shader* shader);

}  // namespace tzc
