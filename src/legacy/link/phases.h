// The phases of a link, over six slots. Every driver takes them in this order and leaves out those
// that it does not need. The trees belong to the link, the shaders to its caller.
#pragma once

#include "config/chip.h"
#include "legacy/link/stages.h"
#include "tzc/legacy/link.h"

namespace tzc::tree {

inline Members<ztSHADER> present(const Stages& stages) {
    return {stages.data(), kSlotCount};
}
inline bool hasMiddleStages(const Stages& stages) {
    return stages[kTessControl] || stages[kTessEvaluation] || stages[kGeometry];
}
// ztNURCG_*, as the last link has set it.
inline uint32_t linkLevel() {
    return ztGetNURCGLevel(chipHas(TZC_HW_FULL_LINKER));
}

// What a front end hands over, before the link changes it.
ztSTATUS checkHandedOver(const Stages& stages);

// Of a state that is about to be overwritten and still holds a program, which nobody would free.
void warnOfHeldProgram(const ztPROGRAM_STATE& state);

class Link {
  public:
    Link(const Stages& stages, uint32_t flags, bool isKernel = false)
        : stages_(stages), flags_(flags), isKernel_(isKernel) {}
    Link(const Link&) = delete;
    ~Link() { dropTrees(); }

    // The shaders.
    ztSTATUS prepare();
    ztSTATUS rewriteGraphics();
    ztSTATUS optimize();
    // The last stage before the rasteriser with the fragment stage, and those of tessellation.
    ztSTATUS connectStages();

    // Their trees.
    ztSTATUS buildTrees();
    // This is for stages that have been through all of it before.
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

    bool packs = false;       // varyings, whenever the trees are linked
    bool isPipeline = false;  // whose stages keep the samplers that each has had alone

  private:
    bool startsInVideoMemory() const;
    // With `usesCache` the code runs from video memory. Says why it fails, unless another try may
    // do better.
    ztSTATUS generateStages(ztPROGRAM_STATE* state, bool usesCache, bool isLastTry);
    bool has(uint32_t flag) const { return flags_ & flag; }
    bool isPair() const { return !stages_[kCompute] && !hasMiddleStages(stages_); }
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
    ztSTATUS buildTree(Slot slot);
    ztSTATUS findLive(Slot slot);
    ztSTATUS finishTree(Slot slot);
    ztSTATUS rebuildTree(Slot slot);
    ztSTATUS _ztBridgeRebuildTree(Slot slot);

    Stages stages_;
    uint32_t flags_;
    bool isKernel_;
    uint32_t uploadMode_ = 0;  // for ztLINKTREE::uploadMode
    Trees trees_ = {};
};

}  // namespace tzc::tree
