// Uniform blocks for the legacy generator: where their members lie in memory, which of them get
// constant registers too, and the loads that become reads of those registers.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"

namespace tzc::tree {

// With this flag the placement marks a member that has no registers. The flag has its own meaning
// again when the usage of the uniforms is worked out anew.
inline constexpr uint32_t kMemberInMemory = ztUNIFORM_FLAG_USED_IN_SHADER;

// How many constant registers a shader of this type may have.
uint32_t constantRegisterLimit(uint32_t shaderType);

// What the searches below need to know of packed code. It stays true while instructions are changed
// in their places and keep their targets.
class Writers {
  public:
    ztSTATUS build(const ztSHADER* shader);

    // The instruction that alone writes the temp; null when there is none, or several.
    const ztSL_INSTRUCTION* soleWriterOf(uint32_t temp) const;
    // The instructions that always run right before this one.
    std::span<const ztSL_INSTRUCTION> runBefore(uint32_t index) const {
        return {code_.data() + runStarts_[index], index - runStarts_[index]};
    }
    uint32_t indexOf(const ztSL_INSTRUCTION* inst) const { return inst - code_.data(); }

  private:
    std::span<const ztSL_INSTRUCTION> code_;
    sl::Scratch<uint32_t> writers_;  // by temp
    sl::Scratch<uint32_t> runStarts_;
};

// What a short look back tells of a temp:
//
//     MOV t5, 32             a constant: its number is 32
//     ADD t5, t4, 32         half known: the number is 32, and source 0 of the ADD is not known
//     LOAD t5, block, 0      nothing
struct NearValue {
    enum class Kind : uint8_t {
        kUnknown,
        kConstant,
        kHalfKnown
    };
    Kind kind = Kind::kUnknown;
    int32_t number = 0;
    const ztSL_INSTRUCTION* writer = nullptr;  // of a half known one
    uint32_t unknownSource = 0;                // of the writer
};

}  // namespace tzc::tree

extern "C" {

// Gives the aligned offset. The size is that of one element; the first two outputs may be null.
int32_t ztLINKTREE_MemberLayout(int32_t offset, uint32_t type, uint32_t layout, bool isArray,
                                int32_t* matrixStride, int32_t* size, int32_t* alignment);
// 0 for a structure of samplers.
int32_t ztLINKTREE_StructAlignment(const ztSHADER* shader, uint32_t layout,
                                   const ztUNIFORM* structure);
// The member in which a register starts at that byte, or null; of a row-major matrix also a later
// component. Looks in one element of the array of blocks that the address stands for.
ztUNIFORM* ztLINKTREE_FindBlockMember(const ztSHADER* shader, const ztUNIFORM* address,
                                      uint32_t element, int32_t byteOffset, uint32_t* row,
                                      uint32_t* component);
// The same from one member on.
ztUNIFORM* ztLINKTREE_FindMemberAtOffset(const ztSHADER* shader, int32_t firstMember,
                                         int32_t byteOffset, uint32_t* row, uint32_t* component);

// Where both stages and the options ask for it, the plain uniforms become members of one block that
// the two share. Says whether the driver uploads all blocks into registers.
ztSTATUS _ztLinkDefaultUniformBlocks(ztSHADER* vertex, ztSHADER* fragment, uint32_t* uploadMode);
// A block for the literals that the registers may not hold, where chip and options allow one.
ztSTATUS _ztLinkAddConstantUBO(ztSHADER* shader);
// Gives registers to as many members as the budget allows. The library itself needs neither of the
// answers: `used` may be null, and `anyInMemory` is only ever set.
ztSTATUS _ztLinkPlaceUniformBlocks(ztSHADER* shader, uint32_t budget, uint32_t* used,
                                   bool* anyInMemory);
ztSTATUS ztLINKTREE_LoadsToUniforms(ztSHADER* shader);
// The same for a kernel's loads from its constant memory, whose members it places first.
ztSTATUS _ztLinkConstantsToUniforms(ztSHADER* kernel);

// The last of the instructions that may write the temp, or null.
const ztSL_INSTRUCTION* ztLINKTREE_FindLastWriter(std::span<const ztSL_INSTRUCTION> code,
                                                  uint32_t temp);
// Whether the temp, as instruction `index` reads it, is a kernel's address of constant memory plus
// a known number of bytes, and how many.
bool ztLINKTREE_EvaluateTemp(const tzc::tree::Writers& writers, uint32_t temp, uint32_t index,
                             int32_t* value);
// What the temp is when instruction `index` reads it. Each writer that counts is one of the three
// instructions in front of its reader.
void ztLINKTREE_EvaluateTempNear(const tzc::tree::Writers& writers, uint32_t temp, uint32_t index,
                                 tzc::tree::NearValue* value);

}  // extern "C"
