// What layout.cpp hands on to other files.
#pragma once

#include "codegen/uniforms/allocator.h"
#include "nur/res_alloc.h"

namespace tzc {

inline constexpr uint32_t kNoReg = 0xffffffff;
// The mark of a uniform that the layout has a binding for. hasLayoutBinding() asks for it.
inline constexpr uint32_t kIsInLayout = NUR_SYMFLAG2_FUNC_STATIC;

inline bool isBlockAddress(const NUR_Symbol* symbol) {
    return symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
           symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
}
// The uniform that holds the address of a block of push constants.
inline bool isPushedBlock(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UNIFORM && symbol->uniform->flags & NUR_UNIREC_BUFFER_ACCESS;
}

// ---- bindings.cpp

// Places what the shader has at the entry's binding, and notes where. With keepsUnread, there is
// room for the whole binding, whatever the shader reads of it.
TZC_ERR placeBinding(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                     bool keepsUnread, TZC_RES_BINDING_ALLOC* entry);

// Of two textures at one binding, which has one texture: only of an array each element may be
// another one.
void warnOfOtherShape(const NUR_Symbol* texture, const NUR_Symbol* other);

// ---- push_constants.cpp

bool isReadByCode(const NUR_Symbol* uniform);
// The code of a shader that was compiled up to a level without this layout counts its push
// constants from another byte than that where their range begins. Afterwards it does not.
TZC_ERR moveToRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout,
                     const TZC_HW_CONFIG* hw, bool* outChanged);
// Places one range, and notes where.
TZC_ERR placePushConstants(UniformAllocation* run, NUR_Shader* shader, TZC_PUSH_CONST_ALLOC* range);

// ---- unbound.cpp

// What the front end calls the uniform: for the address of a block, the block.
const NUR_Symbol* declaredFor(const NUR_Symbol* uniform);
// Refuses the shader, and says what the layout would need for the uniform.
TZC_ERR refuseUnbound(const NUR_Symbol* uniform, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// Warns of blocks without a binding, which the front end may have forgotten: they have no memory.
void warnOfLostBlocks(const Vector<NUR_Symbol*>& addresses);
// Warns of a uniform that nobody can write, in a shader without a resource layout.
void warnOfNoValue(const NUR_Shader* shader);

}  // namespace tzc
