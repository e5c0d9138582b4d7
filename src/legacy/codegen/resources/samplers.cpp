// The numbers of a stage's samplers. How the stages share the chip's samplers is the chip's choice:
//
//     TZC_HW_SAMPLERS_FROM_BOTTOM   in a row: the vertex stage's from 0 up, the others behind them
//                                   (TZC_ALLOC_FIXED)
//     else TZC_HW_UNIFIED_SAMPLERS  from both ends: the vertex stage's from the last one down, the
//                                   others from 0 up (TZC_ALLOC_GPIPE_TOP_PS_BOTTOM)
//     else                          in two parts: the fragment stage's from 0 up, the vertex
//                                   stage's behind that part, whether it is full or not
//
// The vertex stage is numbered first, and the hints tell the next one what is taken. A compute
// shader has the room of both.
#include "legacy/codegen/resources/resources.h"
#include "tzc/exe_hints.h"

using namespace tzc;

namespace {

// What an instruction can name.
constexpr uint32_t kSamplerNumbers = 32;

// The numbers that the stage may take: from `next` up to the limit, or down to 0.
struct Window {
    int64_t next;
    int64_t limit;
    bool goesDown;
};

Window windowOf(const ztLINKTREE* tree, const ztCODEGEN* codegen, const ztHINTS* hints) {
    const ztHW_CAPS& caps = tree->hwCaps;
    const int64_t vertex = caps.stageSamplerCount[ztHINTS_STAGE_VERTEX];
    const int64_t fragment = caps.stageSamplerCount[ztHINTS_STAGE_FRAGMENT];
    const bool isVertex = codegen->stageKind == ztSHADER_TYPE_VERTEX;
    const bool isFragment = codegen->stageKind == ztSHADER_TYPE_FRAGMENT;
    if (tree::hasFeature(tree, TZC_HW_SAMPLERS_FROM_BOTTOM)) {
        // Of stages that are linked apart, neither knows how many the other uses.
        const bool isApart = codegen->flags & ztLINK_SEPARATE_STAGES;
        const int64_t first = isApart ? (isFragment ? vertex : 0) : hints->samplerUsage;
        return {first,
                first + (isVertex     ? vertex
                         : isFragment ? fragment
                                      : vertex + fragment),
                false};
    }
    if (tree::hasFeature(tree, TZC_HW_UNIFIED_SAMPLERS)) {
        const int64_t limit = std::min(caps.samplerCount, caps.maxStageSamplers);
        // A vertex stage comes first, and has taken the top.
        const bool isBelow =
            hints->unifiedSamplerMode == TZC_ALLOC_GPIPE_TOP_PS_BOTTOM && !isVertex;
        return {isVertex ? limit : 0,
                isBelow ? std::min<int64_t>(limit, hints->gpipeSamplerBase) : limit, isVertex};
    }
    return {isVertex ? fragment : 0, isFragment ? fragment : vertex + fragment, false};
}

void noteWindow(const ztLINKTREE* tree, const Window& window, ztHINTS* hints) {
    if (tree::hasFeature(tree, TZC_HW_SAMPLERS_FROM_BOTTOM)) {
        hints->unifiedSamplerMode = TZC_ALLOC_FIXED;
        hints->samplerUsage = window.next;
    } else if (tree::hasFeature(tree, TZC_HW_UNIFIED_SAMPLERS)) {
        hints->unifiedSamplerMode = TZC_ALLOC_GPIPE_TOP_PS_BOTTOM;
        if (window.goesDown)
            hints->gpipeSamplerBase = window.next;
        else if (window.next)
            hints->psSamplerEnd = window.next - 1;
    }
}

}  // namespace

bool cg::fillsSamplersFromBothEnds(const ztLINKTREE* tree) {
    return tree::hasFeature(tree, TZC_HW_UNIFIED_SAMPLERS) &&
           !tree::hasFeature(tree, TZC_HW_SAMPLERS_FROM_BOTTOM);
}

ztSTATUS cg::refuseSamplers(ztLINKTREE* tree) {
    tree->shortage = "textures";
    if (fillsSamplersFromBothEnds(tree) &&
        tree->hwCaps.maxStageSamplers < tree->hwCaps.samplerCount)
        tree->supply = "the maxStageSamplers that the stages share at this level";
    return ztSTATUS_LIMIT_EXCEEDED;
}

ztSTATUS _ztCG_NumberSamplers(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints) {
    constexpr uint32_t kUsed = ztUNIFORM_FLAG_USED_IN_SHADER | ztUNIFORM_FLAG_HAS_COMPANIONS |
                               ztUNIFORM_FLAG_HAS_SAMPLER_NUMBER;
    tree::nameSamplers(tree->shader);
    Window window = windowOf(tree, codegen, hints);
    for (ztUNIFORM* uniform : uniformsOf(tree->shader)) {
        if (!sl::isSampler(uniform)) continue;
        uniform->physical = -1;
        if (!(uniform->flags & kUsed)) {
            uniform->flags |= ztUNIFORM_FLAG_INACTIVE;
            continue;
        }
        const int64_t length = std::max(uniform->arrayLength, 1);
        const int64_t first = window.goesDown ? window.next - length : window.next;
        if (first < 0 || first + length > std::min<int64_t>(window.limit, kSamplerNumbers)) {
            if (first >= 0 && first + length <= window.limit)
                tree->supply = "have slots up to 31, which an instruction can name";
            return cg::refuseSamplers(tree);
        }
        window.next = window.goesDown ? first : first + length;
        uniform->physical = first;
        uniform->usedArraySize = length;
        uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_INACTIVE};
        hints->samplerMask |= ((uint64_t{1} << length) - 1) << first;
        codegen->lastSampler = std::max<uint32_t>(codegen->lastSampler, first + length - 1);
    }
    noteWindow(tree, window, hints);
    return ztSTATUS_OK;
}
