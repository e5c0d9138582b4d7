// The states that run a stage whose code has been generated. They are written twice: first without
// buffers, to learn their size, and then for good. Both runs decide alike; only the second changes
// the shader, takes video memory or prints.
#pragma once

#include "legacy/codegen/codegen.h"
#include "link/states/addresses.h"

// ztSTATUS_BUFFER_TOO_SMALL when the buffer is full. The delta list is as large as the first run
// has found.
ztSTATUS _ztCG_AddState(ztCODEGEN* codegen, uint32_t address, uint32_t value);
void _ztCG_DumpUniformStates(const ztCODEGEN* codegen, std::span<const uint32_t> commands);

// Goes on where the codegen's writer stands.
ztSTATUS _ztCG_EmitStates(const ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints,
                          TZC_HW_PATCH_OFFSETS* patchOffsets);

namespace tzc::cg {

// ---- hints.cpp

// Those of a program without stages.
ztHINTS firstHints(const ztHW_CAPS& caps);
// Which kinds of instructions the code has. The inputs must have been placed.
void noteInstructions(const ztCODEGEN* codegen, const ztSHADER_INFO& info, ztHINTS& hints);
ztSTATUS noteStage(const ztLINKTREE* tree, const ztCODEGEN* codegen, ztHINTS& hints);

// ---- the states

// "VS", "FS" and so on.
const char* stageNameOf(const ztCODEGEN* codegen);

// One run. The first failure is kept, and later states are dropped.
struct StageStates {
    const ztLINKTREE* tree;
    ztSHADER* shader;
    ztCODEGEN* codegen;
    ztHINTS& hints;
    bool isFinal;
    bool verbose;
    uint32_t constantBase;  // the state of the stage's first constant, once that is known
    ztSTATUS status = ztSTATUS_OK;

    bool has(uint32_t feature) const { return tree::hasFeature(tree, feature); }
    bool computes() const { return codegen->isKernel || codegen->isCompute; }
    bool isOnVertexPipe() const { return codegen->stageKind == ztSHADER_TYPE_VERTEX; }
    // Whose part of the hints tells of the code in memory, and of constants.
    ztHINTS_MEMORY_SLOT memorySlot() const {
        return computes()         ? ztHINTS_MEMORY_COMPUTE
               : isOnVertexPipe() ? ztHINTS_MEMORY_VERTEX
                                  : ztHINTS_MEMORY_FRAGMENT;
    }
    void fail(ztSTATUS failure) {
        if (!failed(status)) status = failure;
    }
    void set(uint32_t address, uint32_t value) {
        if (!failed(status)) status = _ztCG_AddState(codegen, address, value);
    }
    template <class... Arguments>
    void say(const char* format, Arguments... arguments) const {
        if constexpr (sizeof...(arguments) == 0)
            return say("%s", format);
        else if (verbose)
            ztoOS_Print(format, arguments...);
    }
};

void programVertexPipe(StageStates& stage);
void programFragmentPipe(StageStates& stage);
// Fills the patch offsets only for code in video memory.
void programCode(StageStates& stage, TZC_HW_PATCH_OFFSETS* patchOffsets);

// What both pipes have.

// The log calls a shader patched unless the low four bits of its id are `plainId`.
void sayHead(const StageStates& stage, uint32_t plainId);
void sayAttributes(const StageStates& stage);
// The register of a temp, or -1.
int32_t registerOf(const StageStates& stage, int32_t temp);
uint32_t countInputRows(const StageStates& stage);
// Tells the chip the sizes of a kernel's inputs, the ids of its work items. The first id takes
// none, and each other counts as a varying of two components.
void programIdSizes(StageStates& stage);
// Tells the chip these control bits, and those that any stage has.
void programControl(StageStates& stage, uint32_t bits);
// Without those behind the last one that is used.
uint32_t usedConstantCount(const ztCODEGEN* codegen);

// State number `index` of those that hold `bits` bits of each value.
inline uint32_t packFields(const uint8_t* values, uint32_t bits, uint32_t index) {
    uint32_t state = 0;
    for (uint32_t i = 0; i < 32 / bits; ++i)
        state |= uint32_t{values[index * 32 / bits + i]} << i * bits;
    return state;
}

}  // namespace tzc::cg
