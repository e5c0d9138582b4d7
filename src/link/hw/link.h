// The link between compiled stages, from their profiles alone: the slots through which the hardware
// hands on values, and each stage's share of what the stages have in common on the chip.
//
// Profiles have short names for stages: VS is the vertex stage, HS tessellation control, DS
// tessellation evaluation, GS geometry, PS fragment and GPS compute.
#pragma once

#include "config/chip.h"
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
    return kThreadsPerCore * caps.threadBudget;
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

// How the stages share the constant registers, or the sampler slots: a TZC_ALLOC_MODE, by plainer
// names.
enum Sharing : uint32_t {
    kOwnParts = TZC_ALLOC_UNIFIED,  // each has a part of its own, whatever the others need
    kOneByOne = TZC_ALLOC_FIXED,    // one begins where the one before it ends
    kFragmentAtTop =
        TZC_ALLOC_PACK_FLOAT,  // the same, but the fragment stage lies at the upper end
    kFragmentFromZero = TZC_ALLOC_GPIPE_TOP_PS_BOTTOM,  // the others come down from the upper end
    kAllFromZero = TZC_ALLOC_GPIPE_BOTTOM_PS_TOP,       // they agree where each uniform lies
};

// Code, constant registers and samplers.
TZC_ERR placeResources(const ztHW_CAPS& caps, StageRecords records);
TZC_ERR divideVertexBuffer(const ztHW_CAPS& caps, StageRecords records, bool areSeparate);

// ---- vertex_buffer.cpp, whose first comment explains the words

// What a vertex or evaluation stage is to have in the vertex buffer at a time.
struct VertexDemand {
    uint64_t vertices;  // that it makes
    uint32_t bytesPerVertex;
    uint32_t held;           // finished vertices that the next stage still reads
    uint32_t maxWindow;      // finished vertices that are kept to be used again, at most
    uint32_t budget;         // threads of a whole group
    bool allowsSmallGroups;  // with fewer threads
    uint32_t capUnits;       // the KB that the stage may have
};
// What it needs for that.
struct VertexBufferNeed {
    uint32_t bytes;
    uint32_t threads;
    uint32_t window;
    bool isCapped;  // it would need more than it may have
};

// ---- states/states.cpp

// So that whoever makes them may finalise them, whatever becomes of the link. Null is none.
void emptyStates(TZC_HW_PIPELINE_SHADERS_STATES* states);

// Which vertices the code of a control stage reads: those of the patch that comes in, or also those
// that the other invocations write.
enum HsOutputMode : uint32_t {
    kHsSeesInputs = 0,
    kHsSeesOutputsToo = 1,
    kHsSeesBothThroughOneMap = 2,  // patches of under 5 points, which one register can name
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
tzc::VertexBufferNeed tzcLNK_SizeVtxBuffer(const tzc::VertexDemand& demand);

// A tzc::HsOutputMode. The counts are those of the inputs and outputs of a vertex.
uint32_t tzcHSP_GetHsOutputMode(const tzc::Sep& sep, uint32_t inputCount, uint32_t outputCount);
// How many patches, or primitives, a thread group of a control or geometry stage takes at a time:
// as many as the registers of its `budget` threads can name vertices for, and at most the limit.
uint32_t tzcHSP_GetHsPatchesPerGroup(const tzc::Sep& sep, uint32_t budget, bool seesOnlyInputs,
                                     uint32_t patchLimit);
uint32_t tzcHSP_GetGsPrimitivesPerGroup(const tzc::Sep& sep, uint32_t limit, uint32_t budget);
