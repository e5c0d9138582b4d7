// The phases of a link, over six slots. Every driver takes them in this order and leaves out those
// that it does not need. The trees belong to the link, the shaders to its caller.
#pragma once

#include "config/chip.h"
#include "config/gates.h"
#include "legacy/link/stages.h"
#include "tzc/legacy/link.h"

namespace tzc::tree {

inline Members<ztSHADER> present(const Stages& stages) {
    return {stages.data(), kSlotCount};
}
inline bool hasMiddleStages(const Stages& stages) {
    return stages[kTessControl] || stages[kTessEvaluation] || stages[kGeometry];
}
// ztNURCG_*, by the link's own flags.
inline uint32_t linkLevel() {
    return ztGetNURCGLevel(chipHas(TZC_HW_FULL_LINKER));
}

// What a front end hands over, before the link changes it.
ztSTATUS checkHandedOver(const Stages& stages);

class Link {
  public:
    enum class Kind : uint8_t {
        kProgram,
        kKernel,
        kPipeline  // of stages that have each been linked alone
    };
    Link(const Stages& stages, uint32_t flags, Kind kind = Kind::kProgram)
        : stages_(stages), flags_(flags), kind_(kind) {}
    Link(const Link&) = delete;
    ~Link() { dropTrees(); }

    // The shaders.
    ztSTATUS prepare();
    ztSTATUS rewriteGraphics();
    ztSTATUS optimize();
    // The last stage before the rasteriser with the fragment stage, and those of tessellation.
    ztSTATUS connectStages();

    // Their trees. The second is for the stages of a pipeline, whose code is finished.
    ztSTATUS buildTrees();
    ztSTATUS buildLinkedTrees();
    ztSTATUS linkTrees();
    ztSTATUS finishTrees();
    // Truncations become what the chip has. With `relinks` the varyings get their slots anew, if
    // there were any.
    ztSTATUS ztLINKTREE_ConvertConv(bool relinks);

    // The three roads to the states: through the new linker; through its passes and back, which
    // the legacy generator must follow; and through that generator.
    ztSTATUS linkThroughNur(ztPROGRAM_STATE* state);
    ztSTATUS passThroughNur();
    ztSTATUS generate(ztPROGRAM_STATE* state);

    // Whether the first of the roads is theirs.
    bool takesNewLinker() const;

  private:
    bool startsInVideoMemory() const;
    // With `usesCache` the code runs from video memory. Says why it fails, unless another try may
    // do better.
    ztSTATUS generateStages(ztPROGRAM_STATE* state, bool usesCache, bool isLastTry);
    bool has(uint32_t flag) const { return flags_ & flag; }
    bool isKernel() const { return kind_ == Kind::kKernel; }
    bool isPipeline() const { return kind_ == Kind::kPipeline; }
    // One of the two, or both.
    bool isOfVertexAndFragment() const { return !stages_[kCompute] && !hasMiddleStages(stages_); }
    // Whether varyings are packed as soon as the trees are linked. Where the passes of NUR come
    // first, passThroughNur() packs behind them.
    bool packsAtOnce() const { return isPipeline() || linkLevel() == ztNURCG_LEGACY; }
    template <class Step>
    ztSTATUS forEachStage(Step step) {
        for (uint32_t slot = 0; slot < kSlotCount; ++slot)
            if (stages_[slot]) TZC_TRY(step(static_cast<Slot>(slot)));
        return ztSTATUS_OK;
    }

    // The name of the stage takes the place of "%s".
    void dump(Slot slot, std::string_view title) const;
    void dropTrees();
    ztSTATUS rewriteForTree(ztSHADER* shader);
    ztSTATUS findLive(Slot slot);
    ztSTATUS optimizeTree(Slot slot);
    ztSTATUS finishTree(Slot slot);
    // A new tree of the stage in place of the old one.
    ztSTATUS buildTree(Slot slot);
    // The same for code that has changed, with what buildTrees() and finishTree() did to the first.
    ztSTATUS rebuildTree(Slot slot);
    ztSTATUS _ztBridgeRebuildTree(Slot slot);

    Stages stages_;
    uint32_t flags_;
    Kind kind_;
    uint32_t uploadMode_ = 0;  // for ztLINKTREE::uploadMode
    Trees trees_ = {};
};

}  // namespace tzc::tree
