// The writing of a pipeline's states. The first failure is kept and later writes do nothing, so
// that the code for a stage reads as the list of states that it is.
#pragma once

#include "link/hw/link.h"
#include "link/states/addresses.h"
#include "support/refuse.h"

struct TZC_HW_STATE_PROGRAM_CONTEXT;

void tzcHSP_LoadStates(TZC_HW_STATE_PROGRAM_CONTEXT& context, uint32_t address,
                       std::span<const uint32_t> values);  // up to kMaxCommandValues

struct TZC_HW_STATE_PROGRAM_CONTEXT {
    const TZC_SYSTEM_CONTEXT* system;
    const ztHW_CAPS* caps;
    ztHINTS* hints;
    uint32_t* commands;  // that load the states
    uint32_t commandWords;
    uint32_t* delta;  // the same values, for the driver to keep track of
    uint32_t deltaWords;
    TZC_HW_PATCH_OFFSETS patchOffsets;
    TZC_ERR err;

    bool has(uint32_t feature) const { return ztHW_HasFeature(caps, feature); }
    void fail(TZC_ERR code) {
        if (!err) err = code;
    }
    void refuse(TZC_ERR code, const char* what, uint32_t count, uint32_t limit) {
        if (!err) err = TZC_REFUSE(code, "%u %s, of at most %u", count, what, limit);
    }
    void set(uint32_t address, uint32_t value) { tzcHSP_LoadStates(*this, address, {&value, 1}); }
};

namespace tzc {

using StateContext = TZC_HW_STATE_PROGRAM_CONTEXT;
using StageRecord = TZC_HW_STAGE_RECORD;

// Most states have several fields, which field(value, shift, width) places as the chip wants them.
// The headings below say in which file each part lies.

// Who runs a stage. A compute stage borrows the vertex or the fragment unit.
struct Unit {
    TZC_PEP_STAGE stage;  // the place of its words among the chip's capabilities
    ztHINTS_MEMORY_SLOT memorySlot;
    HwState constBase;
    HwState samplerBase;
    HwState codeAddress;
    const char* codeName;
};
inline constexpr Unit kVertexUnit = {TZC_PEP_STAGE_VERTEX,  ztHINTS_MEMORY_VERTEX,
                                     STATE_VS_CONST_BASE,   STATE_VS_SAMPLER_BASE,
                                     STATE_VS_CODE_ADDRESS, "instruction memory for VS"};
inline constexpr Unit kFragmentUnit = {TZC_PEP_STAGE_FRAGMENT, ztHINTS_MEMORY_FRAGMENT,
                                       STATE_PS_CONST_BASE,    STATE_PS_SAMPLER_BASE,
                                       STATE_PS_CODE_ADDRESS,  "instruction Memory for PS/GPS"};

// ---- stage.cpp: what all stages have in common

uint32_t tempCountOf(const StateContext& context, const StageRecord& record);
void setSamplerBase(StateContext& context, const StageRecord& record, const Unit& unit);

// What a stage before the rasterizer hands on for each vertex.
struct Outputs {
    static constexpr uint32_t kMaxSlots = 32;

    uint32_t linkedCount = 0;
    uint32_t slotCount = 0;   // at least 1
    uint32_t extraCount = 0;  // slots that the next stage does not read
    uint32_t componentCount = 0;
    const TZC_IO_REG_MAPPING* last = nullptr;
    bool isInMemory = false;
    uint8_t registers[kMaxSlots] = {};  // by slot; 0 in memory

    // Four slots of the map as one state.
    uint32_t mapWord(uint32_t index) const;
};
// Fails the context when they exceed the chip's slots.
Outputs collectOutputs(StateContext& context, const StageRecord& record);
// The hints of the stage that the rasterizer follows; a later stage overwrites them.
void noteRasterizerInputs(StateContext& context, const StageRecord& record, const Outputs& outputs);
// The I/O indices that transform feedback captures: only of the stage that the rasterizer follows.
inline uint64_t capturedBy(const StateContext& context, const StageRecord& record) {
    const bool isLast =
        record.outputStage == TZC_SEP_STAGE_UNKNOWN || record.outputStage == TZC_SEP_STAGE_PS;
    return isLast && context.has(TZC_HW_STREAM_OUT)
               ? record.sep->outputMapping.perVertex.soIoIndexMask
               : 0;
}
// The stage's part of the vertex buffer: what it was given, and the KB that each stage has anyway.
// Then the state that holds this part, with the stage's window and threads.
inline uint32_t bufferUnitsOf(const StageRecord& record) {
    return field(record.vertexBufferKb + 1, 0, 6);
}
inline uint32_t bufferStateOf(const StageRecord& record) {
    return field(record.vertexReuseWindow, 20, 9) | field(record.vertexThreads, 12, 7) |
           bufferUnitsOf(record);
}
inline uint32_t outputsStateOf(const StageRecord& record, const Outputs& outputs) {
    return field(record.vertexThreads * outputs.slotCount, 8, 11) | field(outputs.slotCount, 0, 6);
}

// ---- vertex.cpp and primitives.cpp: all states of one stage

void programVertexStage(StateContext& context, const StageRecord& record);
void programTessControlStage(StateContext& context, const StageRecord& record);
void programTessEvaluationStage(StateContext& context, const StageRecord& record);
void programGeometryStage(StateContext& context, const StageRecord& record);
void programComputeStage(StateContext& context, const StageRecord& record);

// ---- code.cpp: where code lies, and where it ends

// Of code in video memory.
void setLastInstruction(StateContext& context, const StageRecord& record, const Unit& unit,
                        HwState state);

// ---- memory.cpp: constant registers, and the video memory whose addresses go there

enum VideoMemoryType : uint32_t {
    kDataMemory = 2,
    kCodeMemory = 12,
};
inline constexpr const char* kTempSpillName = "temp register spill memory";
inline constexpr const char* kConstSpillName = "immediate constant spill memory";

// The address of new video memory for the code. setCodeAddress() tells it to the chip, and notes
// the place of that state, as the driver may move the memory.
uint32_t placeCodeInMemory(StateContext& context, const StageRecord& record, const Unit& unit);
void setCodeAddress(StateContext& context, const Unit& unit, uint32_t address);
void programConstants(StateContext& context, const StageRecord& record, const Unit& unit);
// The memory of spilled registers and of spilled constants, unless the driver provides it.
void programTempSpill(StateContext& context, const StageRecord& record, const Unit& unit);
void programImmSpill(StateContext& context, const StageRecord& record, const Unit& unit);
void programSharedMemory(StateContext& context, const StageRecord& record, const Unit& unit);

}  // namespace tzc

// stage.cpp
void tzcHSP_ProgramStage(const tzc::StageRecord& record, tzc::StateContext& context);
void tzcHSP_ProgramStreamOut(const tzc::StageRecord& record, tzc::StateContext& context);
// The channels up to the last that is used; all of a value in memory when the table's `reserved`
// word is set, which this compiler never does.
uint32_t tzcHSP_GetIoComponentCount(const TZC_IO_REG_MAPPING& entry, uint32_t takesWholeSlots);
// fragment.cpp
void tzcHSP_ProgramPsStates(const tzc::StageRecord& record, tzc::StateContext& context);
// code.cpp
void tzcHSP_ProgramVsInstructions(const tzc::StageRecord& record, tzc::StateContext& context);
void tzcHSP_ProgramPsInstructions(const tzc::StageRecord& record, tzc::StateContext& context);
// memory.cpp
inline void tzcHSP_ProgramPsConstants(const tzc::StageRecord& record, tzc::StateContext& context) {
    tzc::programConstants(context, record, tzc::kFragmentUnit);
}
