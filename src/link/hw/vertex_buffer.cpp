// Divides the chip's vertex buffer among the stages before the rasterizer. Each stage leaves its
// outputs there until the next one has read them. The more primitives have room at a time, the
// busier the chip: so this tries one, two and so on until the buffer is full.
//
// Example: the chip has thread groups of 32 and a buffer of 32 KB, of which two stages leave 30 to
// divide. A vertex stage writes 4 outputs of 16 bytes. A geometry stage takes lines, and emits up
// to 4 vertices with 3 outputs for each:
//
//     lines   vertex stage           geometry stage                      together
//     1       44 vertices,    3 KB   1 * 192 bytes and marks,     1 KB   4 KB
//     32      148 vertices,  10 KB   32 * 192 bytes and marks,    7 KB   17 KB
//     64      260 vertices,  17 KB   64 * 192 bytes and marks,   13 KB   30 KB: full
//
// The vertex stage has room for more than the vertices of these lines. Some finished ones are kept
// since a later line may use them again: the reuse window. Others are those that the geometry stage
// still reads while the vertex stage makes new ones: it holds them. tzcLNK_SizeVtxBuffer() shows
// how they add up. What a stage makes, and what it holds meanwhile:
//
//     stage        its outputs for each primitive         what it holds of the stage before it
//     vertex       the vertices that the next one reads   (there is none)
//     control      a patch: its points, and what it has   the points of the patches that a thread
//                  once                                   group takes
//     evaluation   6 vertices, or those that a geometry   (no number of its own, see heldOf())
//                  stage reads
//     geometry     as many vertices as it may emit        the vertices of the primitives that a
//                                                         thread group takes
//     rasterizer                                          3 vertices: a triangle
//
// All formulas are the chip's own, with their roundings: none may be changed because it looks
// wrong. "Unexplained" marks what nobody knows a reason for.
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

constexpr uint32_t kUnit = 1024;
constexpr uint32_t kMaxUnits[kSharingStages] = {31, 31, 31, 63};  // for one stage; unexplained
constexpr uint32_t kTriangleVertices = 3;

uint64_t divideUp(uint64_t dividend, uint64_t divisor) {
    return divisor ? (dividend + divisor - 1) / divisor : 0;
}
uint64_t roundUp(uint64_t value, uint64_t multiple) {
    return divideUp(value, multiple) * multiple;
}

// In whole units, and no more than the stage may have.
VertexBufferNeed capped(uint64_t bytes, uint32_t capUnits, uint32_t threads, uint32_t window = 0) {
    const uint64_t units = divideUp(bytes, kUnit);
    return {static_cast<uint32_t>(std::min<uint64_t>(units, capUnits)) * kUnit, threads, window,
            units > capUnits};
}

}  // namespace

// ---- what a stage needs

// Either of `linked` and `slotCount` may be the greater one. Slots have gaps where the next stage
// reads what this one does not write: then it is `slotCount`. A last stage may have a `slotCount`
// of 0, though outputs that feedback captures are linked.
uint32_t tzcLNK_CountHwOutputSlots(bool isTessControl, const TZC_IO_MAPPING_TABLE& table,
                                   const TZC_HW_IO_LINK* links, uint32_t slotCount) {
    constexpr uint32_t kTessLevelSlots = 2;  // which each patch has: the outer and the inner levels
    if (isTessControl && table.isPerPrim) return std::max(slotCount, kTessLevelSlots);
    uint32_t linked = 0;
    for (uint32_t index : usedIndicesOf(table)) linked += links[index].slot != kUnassigned;
    return std::max({linked, slotCount, isTessControl ? 0u : 1u});
}

// Example: 32 lines have 64 vertices, which are two whole groups of 32 threads. Beside them lie a
// reuse window of 64 / 4 = 16 vertices, 64 that the next stage holds, and 2 to spare: 146, which
// take 148 places. With 4 outputs of 16 bytes these are 9472 bytes, so 10 KB. A single line has 2
// vertices, but takes a whole group, too: 32 + 8 + 2 + 2 = 44.
VertexBufferNeed tzcLNK_SizeVtxBuffer(const VertexDemand& demand) {
    constexpr uint32_t kSpareVertices = 2;  // unexplained
    const auto inFours = [](uint64_t vertices) { return roundUp(vertices, 4); };
    uint32_t threads = demand.budget;
    uint64_t made = roundUp(demand.vertices, threads);
    if (demand.allowsSmallGroups) {
        made = demand.vertices < threads ? inFours(demand.vertices) : demand.vertices;
        threads = std::min<uint64_t>(threads, made);
    }
    const uint64_t reused = std::min<uint64_t>(reuseWindowFor(made), demand.maxWindow);
    const uint32_t window = std::max<uint64_t>(reused, kTriangleVertices);
    const uint64_t places = inFours(inFours(made) + window + demand.held + kSpareVertices);
    return capped(std::min<uint64_t>(places, UINT32_MAX) * demand.bytesPerVertex, demand.capUnits,
                  threads, window);
}

uint32_t tzcHSP_GetHsOutputMode(const Sep& sep, uint32_t inputCount, uint32_t outputCount) {
    if (!inputCount && !outputCount) return kHsSeesInputs;
    if (hintOf(sep, TZC_HINT_hsCompactPatchIo)) return kHsSeesBothThroughOneMap;
    const bool readsOutputs =
        sep.outputMapping.perVertex.ioMemAccessed == 1 && hintOf(sep, TZC_HINT_readsOutputVertices);
    return readsOutputs ? kHsSeesOutputsToo : kHsSeesInputs;
}

// Example: a group of 32 threads makes patches of 4 points from patches of 3. Its registers name
// 256 vertices, enough for 85 patches that come in. But each point that goes out has a thread: so
// it takes 32 / 4 = 8 patches.
uint32_t tzcHSP_GetHsPatchesPerGroup(const Sep& sep, uint32_t budget, bool seesOnlyInputs,
                                     uint32_t patchLimit) {
    constexpr uint32_t kNamedPerThread = 8;  // vertices, which fill one register
    const uint32_t outputs = hintOf(sep, TZC_HINT_outputCtrlPointCount);
    const uint32_t named =
        hintOf(sep, TZC_HINT_inputCtrlPointCount) + (seesOnlyInputs ? 0 : outputs);
    return std::max(std::min({divideOrZero(kNamedPerThread * budget, named), patchLimit,
                              divideOrZero(budget, outputs)}),
                    1u);
}

// Each primitive has a thread, which names up to 6 vertices: those of a triangle and its
// neighbours. No primitive has more, so the limit decides: 32 lines for 32 threads.
uint32_t tzcHSP_GetGsPrimitivesPerGroup(const Sep& sep, uint32_t limit, uint32_t budget) {
    constexpr uint32_t kNamedPerThread = 6;
    return std::min(
        divideOrZero(kNamedPerThread * budget, hintOf(sep, TZC_HINT_inputVtxCountPerPrim)), limit);
}

// ---- the division

namespace {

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

// A vertex stage right before the rasterizer takes all that it may have. How many vertices fit says
// how many threads it has, and how long its reuse window is.
TZC_ERR giveAllToVertices(const ztHW_CAPS& caps, TZC_HW_STAGE_RECORD& record) {
    const uint32_t cap = std::min(caps.vtxBufferSizeKb - 1, kMaxUnits[kVertex]);
    const uint32_t bytesPerVertex = kSlotBytes * outputSlotsOf(record);
    const auto needFor = [&](uint32_t vertices) {
        // Whole groups would count a single vertex as 32. Where a whole one fits, the stage gets it
        // all the same.
        return tzcLNK_SizeVtxBuffer({.vertices = vertices,
                                     .bytesPerVertex = bytesPerVertex,
                                     .held = kTriangleVertices,
                                     .maxWindow = caps.vertexReuseLimit,
                                     .budget = groupBudgetOf(caps),
                                     .allowsSmallGroups = true,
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

// Among several stages. Each function that takes `primitives` answers for so many at a time.
class BufferDivision {
  public:
    BufferDivision(const ztHW_CAPS& caps, StageRecords records)
        : caps_(caps), records_(records), budget_(groupBudgetOf(caps)) {
        // Each stage keeps a unit beside its share; unexplained.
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
            allowsSmallGroups_ = true;
            if (!fitsOnePrimitive()) return refuse(TZC_ERR_NOT_FOUND, caps_, largest());
        }
        for (uint32_t primitives = 1; primitives <= kMaxPrimitives; ++primitives) {
            const Trial trial = tryPrimitives(primitives);
            if (trial.units > available_) break;
            accept(trial, primitives);
            if (trial.units == available_ || trial.areAllCapped) break;
        }
        giveAwayRest();
        return TZC_OK;
    }

  private:
    static constexpr uint32_t kMaxPrimitives = UINT16_MAX;  // a patchLimit has 16 bits

    struct Trial {
        VertexBufferNeed needs[kSharingStages] = {};
        int64_t units = 0;  // of all stages together
        bool isAnyCapped = false;
        bool areAllCapped = true;
    };

    const Sep* sep(uint32_t stage) const { return records_[stage].sep; }
    uint32_t hint(uint32_t stage, TZC_HINT hint) const {
        return sep(stage) ? hintOf(*sep(stage), hint) : 0;
    }
    // The units that a stage may have. There is no cap when the buffer has not even a unit for each
    // stage: then largest() compares what they would need.
    uint32_t cap(uint32_t stage) const {
        return available_ < 0 ? UINT32_MAX : std::min<int64_t>(available_, kMaxUnits[stage]);
    }

    Trial tryPrimitives(uint32_t primitives) const {
        Trial trial;
        for (uint32_t stage = 0; stage < kSharingStages; ++stage) {
            if (!sep(stage)) continue;
            const VertexBufferNeed need = trial.needs[stage] = sizeStage(stage, primitives);
            trial.units += need.bytes / kUnit;
            trial.isAnyCapped |= need.isCapped;
            trial.areAllCapped &= need.isCapped;
        }
        return trial;
    }

    bool fitsOnePrimitive() const {
        const Trial trial = tryPrimitives(1);
        return trial.units <= available_ && !trial.isAnyCapped;
    }

    // The stage that needs most for one primitive.
    const TZC_HW_STAGE_RECORD& largest() const {
        const Trial trial = tryPrimitives(1);
        const auto size = [&](uint32_t stage) {
            return std::pair(trial.needs[stage].isCapped, trial.needs[stage].bytes);
        };
        uint32_t most = 0;
        for (uint32_t stage = 1; stage < kSharingStages; ++stage) {
            if (size(stage) > size(most)) most = stage;
        }
        return records_[most];
    }

    VertexBufferNeed sizeStage(uint32_t stage, uint32_t primitives) const {
        if (stage == kControl) return sizeControl(primitives);
        if (stage == kGeometry) return sizeGeometry(primitives);
        return tzcLNK_SizeVtxBuffer({.vertices = uint64_t{primitives} * verticesPerPrimitive(stage),
                                     .bytesPerVertex = kSlotBytes * slots_[stage],
                                     .held = heldOf(stage, primitives),
                                     .maxWindow = caps_.vertexReuseLimit,
                                     .budget = budget_,
                                     .allowsSmallGroups = allowsSmallGroups_,
                                     .capUnits = cap(stage)});
    }

    // ---- vertex and evaluation stages

    uint32_t verticesPerPrimitive(uint32_t stage) const {
        constexpr uint32_t kTessellatorVertices = 6;  // unexplained
        if (records_[stage].outputStage == TZC_SEP_STAGE_GS)
            return hint(kGeometry, TZC_HINT_inputVtxCountPerPrim);
        if (stage == kEvaluation) return kTessellatorVertices;
        return hint(sep(kControl) ? kControl : kEvaluation, TZC_HINT_inputCtrlPointCount);
    }

    // How many vertices of `stage` the next one holds. Without a control stage, that of a vertex
    // stage may be the evaluation stage. It has no number of its own, and that of the stage behind
    // it counts instead; unexplained.
    uint32_t heldOf(uint32_t stage, uint32_t primitives) const {
        if (stage == kVertex && sep(kControl)) return heldByControl(primitives);
        return sep(kGeometry) ? heldByGeometry(primitives) : kTriangleVertices;
    }

    // ---- control stages

    // Example: 10 patches of 4 points have 40, for which two whole groups of 32 threads make 64.
    // These are the points of 16 patches. With 2 outputs for each point and 3 for each patch they
    // take (64 * 2 + 16 * 3) * 16 = 2816 bytes, so 3 KB.
    VertexBufferNeed sizeControl(uint32_t primitives) const {
        const Sep& control = *sep(kControl);
        const TZC_HW_STAGE_RECORD& record = records_[kControl];
        const uint32_t pointsPerPatch = hintOf(control, TZC_HINT_outputCtrlPointCount);
        const uint64_t needed = uint64_t{primitives} * pointsPerPatch;
        const uint64_t points = allowsSmallGroups_ ? needed : roundUp(needed, budget_);
        const uint32_t slotsPerPatch =
            tzcLNK_CountHwOutputSlots(/*isTessControl=*/true, control.outputMapping.perPrim,
                                      record.perPrimOutputLinks, record.perPrimOutputSlotCount);
        const uint64_t slots =
            points * slots_[kControl] + divideUp(points, pointsPerPatch) * slotsPerPatch;
        return capped(slots * kSlotBytes, cap(kControl),
                      allowsSmallGroups_ ? std::min<uint64_t>(needed, budget_) : budget_);
    }

    // Example: where a group takes 8 patches, for each of which 3 points come in, it holds 24.
    uint32_t heldByControl(uint32_t primitives) const {
        const Sep& control = *sep(kControl);
        const uint32_t mode = tzcHSP_GetHsOutputMode(
            control, usedIndicesOf(control.inputMapping.perVertex).count, slots_[kControl]);
        return tzcHSP_GetHsPatchesPerGroup(control, budget_, mode == kHsSeesInputs, primitives) *
               hintOf(control, TZC_HINT_inputCtrlPointCount);
    }

    // ---- geometry stages

    uint32_t geometryThreads(uint32_t primitives) const { return std::min(budget_, primitives); }

    // Example: for each of 40 primitives a stage may emit 10 vertices with 3 outputs. These take
    // 40 * 10 * 3 * 16 = 19200 bytes. A group has 32 threads, so there are two, each with 64 bytes
    // of marks: 19328 bytes, so 19 KB.
    VertexBufferNeed sizeGeometry(uint32_t primitives) const {
        const uint32_t threads = geometryThreads(primitives);
        const uint64_t bytesPerPrimitive =
            uint64_t{kSlotBytes} * slots_[kGeometry] * hint(kGeometry, TZC_HINT_maxOutputVtxCount);
        const uint64_t groups = divideUp(primitives, threads);
        return capped(primitives * bytesPerPrimitive + groups * markBytesPerGroup(primitives),
                      cap(kGeometry), threads);
    }

    // Beside the vertices lie marks of 64 bits. Each core has one in any case. Where strips
    // restart, each thread has a bit for each vertex that it may emit. Its first mark is counted
    // for the threads at work, the later ones for all threads of a whole group; unexplained.
    // Example: 8 cores have 32 threads, of which 4 are at work and emit up to 100 vertices, so that
    // each has two marks. These are 8 + 4 + 32 = 44 marks, so 352 bytes.
    uint32_t markBytesPerGroup(uint32_t primitives) const {
        constexpr uint32_t kMarkBytes = 8, kVerticesPerMark = 64;
        const uint32_t maxVertices = hint(kGeometry, TZC_HINT_maxOutputVtxCount);
        uint32_t marks = caps_.threadBudget;
        if (hint(kGeometry, TZC_HINT_restartsStrips) && maxVertices) {
            const uint32_t laterMarks = divideUp(maxVertices, kVerticesPerMark) - 1;
            marks += geometryThreads(primitives) + laterMarks * budget_;
        }
        return kMarkBytes * marks;
    }

    // Example: a group that takes 32 lines holds 64 vertices.
    uint32_t heldByGeometry(uint32_t primitives) const {
        return tzcHSP_GetGsPrimitivesPerGroup(*sep(kGeometry), geometryThreads(primitives),
                                              budget_) *
               hint(kGeometry, TZC_HINT_inputVtxCountPerPrim);
    }

    // ---- what comes of it

    // A stage that needs more than its cap keeps the share that it had for fewer primitives. The
    // trial has counted the cap for it: giveAwayRest() hands out the difference.
    void accept(const Trial& trial, uint32_t primitives) {
        for (uint32_t stage = 0; stage < kSharingStages; ++stage) {
            const VertexBufferNeed& need = trial.needs[stage];
            if (!sep(stage) || need.isCapped) continue;
            TZC_HW_STAGE_RECORD& record = records_[stage];
            record.vertexBufferKb = need.bytes / kUnit;
            if (primitives == 1) record.minVertexBufferKb = record.vertexBufferKb;
            record.vertexReuseWindow = need.window;
            record.vertexThreads = need.threads;
            record.patchLimit = primitives;
            if (stage == kGeometry) record.geometryMarkBytes = markBytesPerGroup(primitives);
        }
        // A fragment stage has no share, but its record tells the number, too.
        if (sep(TZC_PEP_STAGE_FRAGMENT)) records_[TZC_PEP_STAGE_FRAGMENT].patchLimit = primitives;
    }

    // The order is the chip's; unexplained.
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
    const uint32_t budget_;                // threads of a whole group
    int64_t available_;                    // units
    uint32_t slots_[kSharingStages] = {};  // outputs of a vertex, or of a control point
    bool allowsSmallGroups_ = false;       // with fewer threads than the budget
};

// Somebody may have given it in bytes.
void warnOfHugeBuffer(const ztHW_CAPS& caps) {
    constexpr uint32_t kMostKb = 1024;  // several times what all stages may have together
    if (caps.vtxBufferSizeKb < kMostKb) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the chip's description has a vertex buffer of %u KB: vtxBufferSizeKb "
             "does not count bytes",
             caps.vtxBufferSizeKb);
}

}  // namespace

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
