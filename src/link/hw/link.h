// The link between compiled stages, from their profiles alone: the slots through which the hardware
// hands on values, and each stage's share of what the stages have in common on the chip.
#pragma once

#include "profile/sep/record.h"
#include "tzc/hw_states.h"
#include "tzc/program_profile.h"

namespace tzc {

using StageRecords = std::span<TZC_HW_STAGE_RECORD, TZC_HW_STAGE_COUNT>;

// The used indices of a table.
struct IoOrder {
    uint8_t indices[kMaxIoIndices];
    uint32_t count = 0;

    const uint8_t* begin() const { return indices; }
    const uint8_t* end() const { return indices + count; }
};
IoOrder usedIndicesOf(const TZC_IO_MAPPING_TABLE& table);

inline bool isCompute(const Sep& sep) {
    return stageOf(sep) == TZC_SEP_STAGE_GPS;
}
// For a refusal.
inline const char* stageName(const Sep& sep) {
    constexpr const char* kNames[] = {"unknown",
                                      "vertex",
                                      "fragment",
                                      "geometry",
                                      "tessellation control",
                                      "tessellation evaluation",
                                      "compute"};
    return kNames[stageOf(sep) < std::size(kNames) ? stageOf(sep) : 0];
}
// The stages whose outputs go through the vertex buffer.
inline bool isGeometryPipe(const Sep& sep) {
    return stageOf(sep) != TZC_SEP_STAGE_PS && !isCompute(sep);
}
// The threads of a group at most.
inline uint32_t groupBudgetOf(const ztHW_CAPS& caps) {
    return 4 * caps.threadBudget;
}
inline uint32_t divideOrZero(uint32_t dividend, uint32_t divisor) {
    return divisor ? dividend / divisor : 0;
}

// Of a value in memory, whose register number counts components.
inline uint32_t slotOf(const TZC_IO_REG_MAPPING& entry) {
    return firstChannelOf(entry).hwRegNo / 4;
}

// ---- code that was compiled before the stage knew its neighbours

// Lets the geometry stage load its vertices from where `producer`, a TZC_SEP_STAGE, has put them.
void loadFrom(uint32_t producer, Sep& geometry);
// Outputs in memory go to the slots that they are linked to.
TZC_ERR moveStoredOutputs(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record);

// A fragment stage that takes the layer (gl_Layer) from the stage before if that writes one, and
// does without if not.
class FittedFragment {
  public:
    FittedFragment() = default;
    FittedFragment(const FittedFragment&) = delete;
    ~FittedFragment();

    // Where the request's stage needs other code, a copy with that code takes its place.
    TZC_ERR fit(TZC_HW_LINK_REQUEST* request);

  private:
    TZC_ERR copy(const Sep& sep);

    Sep sep_ = {};  // of which only the code and the inputs are its own
};

struct CodeLength {
    const char* stage;  // its name; null when there is none
    uint32_t instCount;
    bool isCompute;
};
using CodeLengths = std::span<const CodeLength, TZC_HW_STAGE_COUNT>;
// Whether the chip has a place for stages of these lengths; the second one says why not.
bool hasPlaceFor(const ztHW_CAPS& caps, CodeLengths lengths);
TZC_ERR refuseLongCode(const ztHW_CAPS& caps, CodeLengths lengths);

// Code, constant registers and samplers.
TZC_ERR placeResources(const ztHW_CAPS& caps, StageRecords records);
TZC_ERR divideVertexBuffer(const ztHW_CAPS& caps, StageRecords records, bool areSeparate);

// What a stage needs of the vertex buffer to work on some number of primitives at a time.
struct VertexBufferNeed {
    uint32_t bytes;
    uint32_t threads;
    uint32_t window;  // of vertices that are kept to be used again
    bool isCapped;    // it would need more than it may have
};

enum HsOutputMode : uint32_t {
    kHsSeesInputs = 0,
    kHsSeesOutputsToo = 1,
    kHsSeesBothThroughOneMap = 2,
};

}  // namespace tzc

TZC_ERR tzcLNK_CheckHwLinkRequest(const TZC_HW_LINK_REQUEST* request);
void tzcLNK_InitHwStageRecord(TZC_HW_STAGE_RECORD* record, tzc::Sep* sep);
inline void tzcLNK_ClearHwStageRecord(TZC_HW_STAGE_RECORD* record) {
    tzcLNK_InitHwStageRecord(record, nullptr);
}
// By the register of their first channel, or its place in memory.
tzc::IoOrder tzcLNK_SortIoByRegister(const TZC_IO_MAPPING_TABLE& table);

// Slots of 16 bytes in the vertex buffer; `slotCount` is how many the link gave out.
uint32_t tzcLNK_CountHwOutputSlots(bool isTessControl, const TZC_IO_MAPPING_TABLE& table,
                                   const TZC_HW_IO_LINK* links, uint32_t slotCount);
// For so many primitives, of `vertices` each, and at most `capUnits` KB. A thread group has
// `budget` threads, or with `isTight` no more than it needs. Up to `maxWindow` vertices are kept to
// be used again, and the next stage holds `extra` ones while it works.
tzc::VertexBufferNeed tzcLNK_SizeVtxBuffer(uint32_t vertices, uint32_t capUnits, uint32_t budget,
                                           uint32_t maxWindow, uint32_t primitives, bool isTight,
                                           uint32_t bytesPerVertex, uint32_t extra);

// What a control stage sees: a tzc::HsOutputMode.
uint32_t tzcHSP_GetHsOutputMode(const tzc::Sep& sep, uint32_t inputCount, uint32_t outputCount);
uint32_t tzcHSP_GetHsPatchesPerGroup(const tzc::Sep& sep, uint32_t budget, bool seesOnlyInputs,
                                     uint32_t patchLimit);
uint32_t tzcHSP_GetGsPrimitivesPerGroup(const tzc::Sep& sep, uint32_t limit, uint32_t budget);
