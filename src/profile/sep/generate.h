// The steps that turn a shader with machine code into its profile.
#pragma once

#include "nur/code/questions.h"
#include "profile/io_layout.h"
#include "profile/sep/record.h"
#include "tzc/nur/symbol.h"

namespace tzc {

// A profile's entries point at each other, and they move while their tables grow. So one step makes
// them all, and the next sets the pointers. In between, the symbols remember the numbers of their
// entries:
//
//     a literal that lies in memory      firstMappingIndex     in constMapping, of its literals
//     what lies in constant registers    firstMappingIndex     in constMapping, of its sub-arrays
//     a block in memory                  firstMappingIndex     in uavMapping
//     an image, and #sh_local_address    firstUavIndex         in uavMapping
//     a sampler                          sampler.firstEntry    in samplerMapping
enum class MappingStep {
    kCreate,
    kLink
};

void fillHints(const NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_EXE_HINTS* hints);

// The samplers, and all that the driver must supply. With `keepsSymbols` the entries point at the
// symbols that they serve; that of a layer's sampler points at the layer.
TZC_ERR mapSamplersAndPrivates(NUR_Shader* shader, bool keepsSymbols, Sep* sep);

// ---- what the steps ask of a shader

// Null when the symbol is no uniform, sampler or image.
inline NUR_Uniform* uniformOf(const NUR_Symbol* symbol) {
    return symbol && hasUniform(symbol) ? symbol->uniform : nullptr;
}
inline bool isPlaced(const NUR_Symbol* symbol) {
    return uniformOf(symbol) && symbol->uniform->hwReg != -1;
}
inline constexpr uint32_t kUsedByCode = NUR_UNIFLAG_USED | NUR_UNIFLAG_IMPLICITLY_USED;

// Of the elements that the shader uses; 1 element for what is no array.
uint32_t usedElementsOf(const NUR_Symbol* uniform);
uint32_t usedRegsOf(const NUR_Symbol* uniform);

// The blocks of memory that the compiler makes, and a kernel's local memory. Each is null when the
// shader has none in use.
NUR_Symbol* constantSpillBlock(const NUR_Shader* shader);
NUR_Symbol* sharedStorageBlock(const NUR_Shader* shader);
NUR_Symbol* localAddressUniform(const NUR_Shader* shader);

// The entry of a uniform that lies in constant registers, else null. An image has one for each
// register, and `element` chooses.
TZC_CONST_SUB_ARRAY_MAPPING* subArrayOf(const Sep& sep, const NUR_Symbol* uniform,
                                        uint32_t element = 0);

}  // namespace tzc

TZC_ERR tzcSEP_BuildIoMappingTable(NUR_Shader* shader, tzc::IoSide side, const TZC_HW_CONFIG* hw,
                                   tzc::IoSymbols symbols, TZC_IO_MAPPING_TABLE* table);
TZC_ERR tzcSEP_BuildConstMappings(NUR_Shader* shader, tzc::Sep* sep, tzc::MappingStep step);
// "Uav" stands for storage blocks, images and spill memory.
TZC_ERR tzcSEP_BuildUavMappings(NUR_Shader* shader, tzc::Sep* sep, tzc::MappingStep step);
