// Divides the chip's vertex buffer among the stages before the rasterizer. Each leaves its outputs
// there until the next one has read them. The more primitives have room at a time, the busier the
// chip: so this tries one, two and so on until the buffer is full.
//
// For some number of primitives a stage needs room for what it makes of them: vertices; control
// points, and what there is once for each patch; or as many vertices as a geometry shader may emit,
// with marks of where its strips end. Vertices stay longer than that. Some may be used again for a
// later primitive, which is the reuse window, and the next stage works on others, which are `held`.
// Example: for 32 lines, all of which a geometry stage of 32 threads has at work, the vertex stage
// has 64 vertices, a window of 16, 64 held ones and 2 to spare, so 146, and these take 148 places.
//
// All terms, roundings and orders are those of the chip's own formulas. Not for each of them a
// reason is known, so none may be changed because it looks wrong.
#include "link/hw/link.h"
#include "link/states/values.h"
#include "support/refuse.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kVertex = TZC_PEP_STAGE_VERTEX,
    kControl = TZC_PEP_STAGE_TESS_CONTROL,
    kEvaluation = TZC_PEP_STAGE_TESS_EVALUATION,
    kGeometry = TZC_PEP_STAGE_GEOMETRY,
    kSharingStages,
};

// These numbers, and those in the formulas below, are the chip's.
constexpr uint32_t kUnit = 1024;
constexpr uint32_t kMaxUnits[kSharingStages] = {31, 31, 31, 63};  // for one stage
constexpr uint32_t kTriangleVertices = 3;
constexpr uint32_t kTessellatorVertices = 6;  // counted for each primitive of an evaluation stage
// Vertices are kept in fours.
constexpr uint32_t kVertexGroup = 4;
constexpr uint32_t kMaxPrimitives = UINT16_MAX;

uint64_t divideUp(uint64_t dividend, uint64_t divisor) {
    return divisor ? (dividend + divisor - 1) / divisor : 0;
}
uint64_t roundUp(uint64_t value, uint64_t multiple) {
    return divideUp(value, multiple) * multiple;
}

VertexBufferNeed capped(uint64_t bytes, uint32_t capUnits, uint32_t threads, uint32_t window = 0) {
    const uint64_t units = divideUp(bytes, kUnit);
    return {static_cast<uint32_t>(std::min<uint64_t>(units, capUnits)) * kUnit, threads, window,
            units > capUnits};
}

uint32_t outputSlotsOf(const TZC_HW_STAGE_RECORD& record) {
    return tzcLNK_CountHwOutputSlots(stageOf(*record.sep) == TZC_SEP_STAGE_HS,
                                     record.sep->outputMapping.perVertex, record.outputLinks,
                                     record.outputSlotCount);
}

// `largest` is the stage that takes most. Drivers are given one code when that is the only stage,
// and another when several share the buffer.
TZC_ERR refuse(TZC_ERR code, const ztHW_CAPS& caps, const TZC_HW_STAGE_RECORD& largest) {
    return TZC_REFUSE(code,
                      "the chip's vertex buffer of %u KB has no room for the outputs of one thread "
                      "group of each stage; the %s stage takes most, with %u vectors a vertex",
                      caps.vtxBufferSizeKb, stageName(*largest.sep), outputSlotsOf(largest));
}

// A vertex stage before the rasterizer takes all that it may have.
TZC_ERR giveAllToVertices(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record) {
    const uint32_t cap = std::min(caps.vtxBufferSizeKb - 1, kMaxUnits[kVertex]);
    const uint32_t bytesPerVertex = kSlotBytes * outputSlotsOf(record);
    const auto needFor = [&](uint32_t vertices) {
        return tzcLNK_SizeVtxBuffer({.primitives = vertices,
                                     .verticesPerPrimitive = 1,
                                     .bytesPerVertex = bytesPerVertex,
                                     .held = kTriangleVertices,
                                     .maxWindow = caps.vertexReuseLimit,
                                     .budget = groupBudgetOf(caps),
                                     .isTight = true,
                                     .capUnits = cap});
    };
    if (needFor(1).isCapped) return refuse(TZC_ERR_VERTEX_BUFFER_FULL, caps, record);
    // The need grows with the vertices: the most that fit are found bit by bit.
    uint32_t vertices = 0;
    for (uint32_t step = std::bit_floor(cap * kUnit / kSlotBytes); step; step /= 2) {
        if (!needFor(vertices + step).isCapped) vertices += step;
    }
    record.vertexBufferKb = record.minVertexBufferKb = cap;
    record.vertexReuseWindow = needFor(vertices).window;
    record.vertexThreads = needFor(vertices).threads;
    return TZC_OK;
}

class BufferDivision {
  public:
    BufferDivision(const ztHW_CAPS& caps, StageRecords records)
        : caps_(caps), records_(records), budget_(groupBudgetOf(caps)) {
        // Each stage keeps a unit for itself.
        available_ = caps.vtxBufferSizeKb;
        for (uint32_t stage = 0; stage < kSharingStages; ++stage) {
            if (!sep(stage)) continue;
            --available_;
            slots_[stage] = outputSlotsOf(records[stage]);
        }
    }

    TZC_ERR run() {
        if (available_ < 0) return refuse(TZC_ERR_NOT_FOUND, caps_, largest());
        // Where whole thread groups are too much even for one primitive, smaller ones must do.
        if (!fitsOnePrimitive()) {
            isTight_ = true;
            if (!fitsOnePrimitive()) return refuse(TZC_ERR_NOT_FOUND, caps_, largest());
        }
        for (uint32_t primitives = 1; primitives <= kMaxPrimitives; ++primitives) {
            const Trial trial = tryPrimitives(primitives);
            if (trial.units > available_) break;
            accept(trial, primitives);
            if (trial.units == available_ || trial.uncappedCount == 0) break;
        }
        giveAwayRest();
        return TZC_OK;
    }

  private:
    struct Trial {
        VertexBufferNeed needs[TZC_HW_STAGE_COUNT] = {};
        uint32_t geometryOverhead = 0;
        int64_t units = 0;
        uint32_t cappedCount = 0;
        uint32_t uncappedCount = 0;
    };

    const Sep* sep(uint32_t stage) const { return records_[stage].sep; }
    uint32_t hint(uint32_t stage, TZC_HINT hint) const {
        return sep(stage) ? hintOf(*sep(stage), hint) : 0;
    }
    // None when the buffer is too small for any: then largest() compares what the stages need.
    uint32_t cap(uint32_t stage) const {
        return available_ < 0 ? UINT32_MAX : std::min<int64_t>(available_, kMaxUnits[stage]);
    }

    bool fitsOnePrimitive() const {
        const Trial trial = tryPrimitives(1);
        return trial.units <= available_ && trial.cappedCount == 0;
    }

    const TZC_HW_STAGE_RECORD& largest() const {
        const Trial trial = tryPrimitives(1);
        const auto need = [&](const TZC_HW_STAGE_RECORD& record) {
            const VertexBufferNeed& own = trial.needs[&record - records_.data()];
            return std::pair(own.isCapped, own.bytes);
        };
        return *std::ranges::max_element(records_.first<kSharingStages>(), {}, need);
    }

    // From the last stage to the first: `held` are the vertices that a stage keeps of the one
    // before it while it works. An evaluation stage has no such number. A vertex stage right before
    // it gets that of the geometry stage, or of the rasterizer, which is at work on a triangle.
    Trial tryPrimitives(uint32_t primitives) const {
        Trial trial;
        uint32_t held = kTriangleVertices;
        if (sep(kGeometry)) trial.needs[kGeometry] = sizeGeometry(primitives, &held, &trial);
        if (sep(kEvaluation)) {
            trial.needs[kEvaluation] =
                sizeVertices(kEvaluation, kTessellatorVertices, primitives, held);
        }
        if (sep(kControl)) trial.needs[kControl] = sizeControl(primitives, &held);
        if (sep(kVertex)) {
            const uint32_t perPatch =
                hint(sep(kControl) ? kControl : kEvaluation, TZC_HINT_inputCtrlPointCount);
            trial.needs[kVertex] = sizeVertices(kVertex, perPatch, primitives, held);
        }
        for (uint32_t stage = 0; stage < kSharingStages; ++stage) {
            if (!sep(stage)) continue;
            trial.units += trial.needs[stage].bytes / kUnit;
            ++(trial.needs[stage].isCapped ? trial.cappedCount : trial.uncappedCount);
        }
        return trial;
    }

    // `vertices` make one primitive, unless a geometry stage follows.
    VertexBufferNeed sizeVertices(uint32_t stage, uint32_t vertices, uint32_t primitives,
                                  uint32_t held) const {
        if (records_[stage].outputStage == TZC_SEP_STAGE_GS) {
            vertices = hint(kGeometry, TZC_HINT_inputVtxCountPerPrim);
        }
        return tzcLNK_SizeVtxBuffer({.primitives = primitives,
                                     .verticesPerPrimitive = vertices,
                                     .bytesPerVertex = kSlotBytes * slots_[stage],
                                     .held = held,
                                     .maxWindow = caps_.vertexReuseLimit,
                                     .budget = budget_,
                                     .isTight = isTight_,
                                     .capUnits = cap(stage)});
    }

    // Beside the vertices lie marks of 64 bits, one for each core in any case. Where strips
    // restart, each thread has a bit for each of its vertices: the first mark is counted for the
    // threads at work, the later ones for all.
    VertexBufferNeed sizeGeometry(uint32_t primitives, uint32_t* held, Trial* trial) const {
        constexpr uint32_t kMarkBytes = 8, kVerticesPerMark = 64;
        const bool restartsStrips = hint(kGeometry, TZC_HINT_restartsStrips);
        const uint32_t threads = std::min(budget_, primitives);
        const uint32_t maxVertices = hint(kGeometry, TZC_HINT_maxOutputVtxCount);
        uint32_t& overhead = trial->geometryOverhead = kMarkBytes * caps_.threadBudget;
        if (restartsStrips && maxVertices) {
            const uint32_t laterMarks = divideUp(maxVertices, kVerticesPerMark) - 1;
            overhead += kMarkBytes * (threads + laterMarks * budget_);
        }
        *held = tzcHSP_GetGsPrimitivesPerGroup(*sep(kGeometry), threads, budget_) *
                hint(kGeometry, TZC_HINT_inputVtxCountPerPrim);
        const uint64_t perPrimitive = uint64_t{kSlotBytes} * slots_[kGeometry] * maxVertices;
        return capped(primitives * perPrimitive + divideUp(primitives, threads) * overhead,
                      cap(kGeometry), threads);
    }

    VertexBufferNeed sizeControl(uint32_t primitives, uint32_t* held) const {
        const Sep& control = *sep(kControl);
        const TZC_HW_STAGE_RECORD& record = records_[kControl];
        const uint32_t points = hintOf(control, TZC_HINT_outputCtrlPointCount);
        const uint64_t needed = uint64_t{primitives} * points;
        const uint64_t vertices = isTight_ ? needed : roundUp(needed, budget_);
        const uint32_t patchSlots =
            tzcLNK_CountHwOutputSlots(/*isTessControl=*/true, control.outputMapping.perPrim,
                                      record.perPrimOutputLinks, record.perPrimOutputSlotCount);
        const uint32_t mode = tzcHSP_GetHsOutputMode(
            control, usedIndicesOf(control.inputMapping.perVertex).count, slots_[kControl]);
        *held = tzcHSP_GetHsPatchesPerGroup(control, budget_, mode == kHsSeesInputs, primitives) *
                hintOf(control, TZC_HINT_inputCtrlPointCount);
        return capped(
            kSlotBytes * (slots_[kControl] * vertices + divideUp(vertices, points) * patchSlots),
            cap(kControl), isTight_ ? std::min<uint64_t>(needed, budget_) : budget_);
    }

    // A stage that is capped keeps what it had.
    void accept(const Trial& trial, uint32_t primitives) {
        for (uint32_t stage = 0; stage < TZC_HW_STAGE_COUNT; ++stage) {
            const VertexBufferNeed& need = trial.needs[stage];
            if (!sep(stage) || need.isCapped) continue;
            TZC_HW_STAGE_RECORD& record = records_[stage];
            record.vertexBufferKb = need.bytes / kUnit;
            if (primitives == 1) record.minVertexBufferKb = record.vertexBufferKb;
            record.vertexReuseWindow = need.window;
            record.vertexThreads = need.threads;
            record.patchLimit = primitives;
            if (stage == kGeometry) record.geometryMarkBytes = trial.geometryOverhead;
        }
    }

    void giveAwayRest() {
        int64_t rest = available_;
        for (const TZC_HW_STAGE_RECORD& record : records_) rest -= record.vertexBufferKb;
        for (const uint32_t stage : {kEvaluation, kControl, kGeometry, kVertex}) {
            if (!sep(stage)) continue;
            const int64_t given =
                std::min<int64_t>(rest, cap(stage) - records_[stage].vertexBufferKb);
            records_[stage].vertexBufferKb += given;
            rest -= given;
        }
    }

    const ztHW_CAPS& caps_;
    const StageRecords records_;
    const uint32_t budget_;  // threads of a whole group
    int64_t available_;      // units
    uint32_t slots_[kSharingStages] = {};
    bool isTight_ = false;  // groups may have fewer threads
};

}  // namespace

uint32_t tzcLNK_CountHwOutputSlots(bool isTessControl, const TZC_IO_MAPPING_TABLE& table,
                                   const TZC_HW_IO_LINK* links, uint32_t slotCount) {
    constexpr uint32_t kTessLevelSlots = 2;  // which each patch has: the outer and the inner levels
    if (isTessControl && table.isPerPrim) return std::max(slotCount, kTessLevelSlots);
    uint32_t linked = 0;
    for (uint32_t index : usedIndicesOf(table)) linked += links[index].slot != kUnassigned;
    return std::max({linked, slotCount, isTessControl ? 0u : 1u});
}

VertexBufferNeed tzcLNK_SizeVtxBuffer(const VertexDemand& demand) {
    const uint32_t budget = demand.budget;
    uint64_t count = uint64_t{demand.verticesPerPrimitive} * demand.primitives;
    if (!demand.isTight) count = roundUp(count, budget);
    if (count < budget) count = roundUp(count, kVertexGroup);
    const uint32_t threads = demand.isTight ? std::min<uint64_t>(budget, count) : budget;
    const uint32_t window = std::max<uint64_t>(
        std::min<uint64_t>(demand.maxWindow, reuseWindowFor(count)), kTriangleVertices);
    constexpr uint32_t kSpareVertices = 2;
    const uint64_t kept =
        roundUp(roundUp(count, kVertexGroup) + window + demand.held + kSpareVertices, kVertexGroup);
    return capped(std::min<uint64_t>(kept, UINT32_MAX) * demand.bytesPerVertex, demand.capUnits,
                  threads, window);
}

uint32_t tzcHSP_GetHsOutputMode(const Sep& sep, uint32_t inputCount, uint32_t outputCount) {
    if (!inputCount && !outputCount) return kHsSeesInputs;
    if (hintOf(sep, TZC_HINT_hsCompactPatchIo)) return kHsSeesBothThroughOneMap;
    const bool readsOutputs =
        sep.outputMapping.perVertex.ioMemAccessed == 1 && hintOf(sep, TZC_HINT_readsOutputVertices);
    return readsOutputs ? kHsSeesOutputsToo : kHsSeesInputs;
}

uint32_t tzcHSP_GetHsPatchesPerGroup(const Sep& sep, uint32_t budget, bool seesOnlyInputs,
                                     uint32_t patchLimit) {
    constexpr uint32_t kMappedPerThread = 8;  // vertices, which fill one register
    const uint32_t outputs = hintOf(sep, TZC_HINT_outputCtrlPointCount);
    const uint32_t mapped =
        hintOf(sep, TZC_HINT_inputCtrlPointCount) + (seesOnlyInputs ? 0 : outputs);
    return std::max(std::min({divideOrZero(kMappedPerThread * budget, mapped), patchLimit,
                              divideOrZero(budget, outputs)}),
                    1u);
}

uint32_t tzcHSP_GetGsPrimitivesPerGroup(const Sep& sep, uint32_t limit, uint32_t budget) {
    constexpr uint32_t kReadPerThread = 6;  // vertices: those of a triangle and its neighbours
    return std::min(
        divideOrZero(kReadPerThread * budget, hintOf(sep, TZC_HINT_inputVtxCountPerPrim)), limit);
}

// Somebody may have given it in bytes.
static void warnOfHugeBuffer(const ztHW_CAPS& caps) {
    constexpr uint32_t kMostKb = 1024;  // several times what all stages may have together
    if (caps.vtxBufferSizeKb < kMostKb) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "the chip's description has a vertex buffer of %u KB: vtxBufferSizeKb "
                         "does not count bytes",
                         caps.vtxBufferSizeKb);
}

TZC_ERR tzc::divideVertexBuffer(const ztHW_CAPS& caps, StageRecords records, bool areSeparate) {
    const auto sharesBuffer = [](const TZC_HW_STAGE_RECORD& record) {
        return record.sep && isGeometryPipe(*record.sep);
    };
    if (std::ranges::none_of(records, sharesBuffer)) return TZC_OK;
    warnOfHugeBuffer(caps);
    if (areSeparate || caps.vtxBufferSizeKb == 0) {
        for (TZC_HW_STAGE_RECORD& record : records) {
            if (sharesBuffer(record)) record.vertexThreads = groupBudgetOf(caps);
        }
        return TZC_OK;
    }
    TZC_HW_STAGE_RECORD& first = records[kVertex];
    const bool isAlone = first.sep && (first.outputStage == TZC_SEP_STAGE_UNKNOWN ||
                                       first.outputStage == TZC_SEP_STAGE_PS);
    return isAlone ? giveAllToVertices(caps, first) : BufferDivision(caps, records).run();
}
