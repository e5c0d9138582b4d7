// The bits and codes inside the chip's states, and the commands that carry them: what the writer
// for linked programs and that of the legacy generator both need.
#pragma once

#include <algorithm>
#include <cstdint>

#include "nur/shader/stage_layout.h"

namespace tzc {

inline constexpr uint32_t kLoadStateCommand = 0x08000000;
inline constexpr uint32_t kMaxCommandValues = 1024;
inline constexpr uint32_t kEndOfDeltaRecord = 0xFEEFFEEF;

// Bits of STATE_CODE_SOURCE.
enum CodeSourceBit : uint32_t {
    kCodeFromMemory = 0x1,
    kFlushVertexCode = 0x10,
    kFlushFragmentCode = 0x20,
};

// Values of STATE_CODE_FLUSH_V2.
enum CodeFlushV2 : uint32_t {
    kFlushVertexCodeV2 = 0,
    kFlushFragmentCodeV2 = 0x10,
};

// Bits of STATE_CONTROL, and of STATE_CONTROL_V2 where they lie elsewhere.
inline constexpr uint32_t kControlSelectsFragment = 0x11;
// Always set on chips with TZC_HW_CTRL_FLAG_A.
inline constexpr uint32_t kControlFlagA = 0x1000, kControlFlagAV2 = 0x2;
inline constexpr uint32_t kControlDual16 = 1u << 29, kControlDual16V2 = 0x4;
inline constexpr uint32_t kControlReadsTargetV2 = 1u << 10;
inline constexpr uint32_t kControlAtomics = 1u << 31;

// Values of STATE_VARYING_KINDS.
inline constexpr uint32_t kTexCoordVarying = 0x2F1, kPlainVarying = 0x200;

// Where the states that hold instructions begin. On chips with few of them each unit has its own;
// else all share them.
enum InstStateBase : uint32_t {
    kSmallVertexInstBase = 0x1000,
    kSmallFragmentInstBase = 0x1800,
    kLowFragmentInstBase = 0x2000,  // some chips: instead of the medium one
    kMediumInstBase = 0x3000,
    kLargeInstBase = 0x8000,
};
inline constexpr uint32_t kStatesPerInst = 4;
// The most instructions (ztHW_CAPS::instStateAreaSize) that the small and the medium ones hold.
inline constexpr uint32_t kSmallInstArea = 256, kMediumInstArea = 1024;

// STATE_VS_RANGE and STATE_PS_RANGE.
constexpr uint32_t codeRangeState(uint32_t start, uint32_t end) {
    return start | end << 16;
}

// STATE_VARYING_SIZES for the ids of a work item: each but the first is a varying of size 2.
constexpr uint32_t idSizesState(uint32_t idCount) {
    constexpr uint32_t kOnePair = 0x2, kTwoPairs = 0x22;
    return idCount == 2 ? kOnePair : idCount == 3 ? kTwoPairs : 0;
}

// STATE_VS_INPUTS: the steps that the chip takes to fetch the inputs of a vertex: one for each
// four, and one more. The verbose output calls it the timeout.
constexpr uint32_t fetchStepsFor(uint32_t inputCount) {
    return inputCount / 4 + 1;
}

// STATE_VS_BUFFER: how many of the vertices in the buffer are kept to be used again.
constexpr uint64_t reuseWindowFor(uint64_t vertexCount) {
    constexpr uint64_t kMany = 128;
    return vertexCount < kMany ? vertexCount / 4 : vertexCount / 2;
}

// STATE_GS_INVOCATIONS: how often a geometry stage runs for each primitive, and how many vertices
// it may emit each time.
constexpr uint32_t invocationsState(uint32_t invocations, uint32_t maxVertices) {
    return (invocations & kMostInvocations) | (maxVertices & kMostEmittedVertices) << 16;
}

// A slot holds one output of a vertex.
inline constexpr uint32_t kVertexBufferBytes = 32 * 1024, kSlotBytes = 16;

// ztHINTS::psFlatMode.
inline constexpr uint32_t kFlatAsInDx = 1, kFlatAsInGl = 2;

// ztHINTS::vsOutputRate, by the room that the outputs leave: 2048 / room, in tenths, rounded up.
constexpr uint32_t outputRateFor(uint32_t room) {
    return room ? (20480 / room + 9) / 10 : 0;
}
// ztHINTS::vsOutputBatch: how often the buffer has room for the outputs of all threads.
constexpr uint32_t outputBatchFor(uint32_t threadCount, uint32_t slotsPerVertex) {
    constexpr uint32_t kMost = 255;
    const uint32_t slots = threadCount * slotsPerVertex;
    return slots ? std::min(kVertexBufferBytes / kSlotBytes / slots, kMost) : 0;
}

}  // namespace tzc
