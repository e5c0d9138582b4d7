// The entries of a link of legacy shaders. All take the same phases over six slots, and differ in
// which they leave out: rewrite the shaders, optimise them, build their trees, check the stages
// against each other, finish the trees, and hand the stages to the new linker.
#include "config/gates.h"
#include "legacy/link/link.h"
#include "legacy/link/missing_steps.h"
#include "legacy/shader/shader.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/dump.h"
#include "tzc/legacy/optimizer.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr const char* kStageNames[] = {"vertex",        "compute",  "tess control",
                                       "tess evaluate", "geometry", "fragment"};
constexpr uint32_t kTitleSize = 80;
constexpr uint32_t kInlineFlagShift = 3;
constexpr uint32_t kPipelinePairFlags = 0x84002056;
constexpr uint32_t kPipelineStagesFlags = 0x8400205e;

bool hasFeature(uint32_t feature) {
    return ztHW_HasFeature(ztGetHWCaps(), feature);
}

bool usesFullNewLinker() {
    return ztUseFullNewLinker(hasFeature(TZC_HW_FULL_LINKER));
}

bool hasMiddleStages(const Stages& stages) {
    return stages[kTessControl] || stages[kTessEvaluation] || stages[kGeometry];
}

uint32_t ztLINKTREE_MoveFlagBits(uint32_t flags) {
    return (flags & ztLINK_INLINE_MASK) >> kInlineFlagShift;
}

Slot slotOf(const ztSHADER* shader) {
    switch (shader->magic == ztSHADER_MAGIC ? shader->type : 0) {
        case ztSHADER_TYPE_VERTEX:
            return kVertex;
        case ztSHADER_TYPE_COMPUTE:
        case ztSHADER_TYPE_CL:
            return kCompute;
        case ztSHADER_TYPE_TCS:
            return kTessControl;
        case ztSHADER_TYPE_TES:
            return kTessEvaluation;
        case ztSHADER_TYPE_GEOMETRY:
            return kGeometry;
        case ztSHADER_TYPE_FRAGMENT:
            return kFragment;
        default:
            return kSlotCount;
    }
}

Members<ztSHADER> present(const Stages& stages) {
    return {stages.data(), kSlotCount};
}

ztSTATUS _ztClassifyProgramStages(int32_t count, ztSHADER** shaders, Stages& stages) {
    if (count > int32_t{kSlotCount}) return ztSTATUS_TOO_MANY_SHADERS;
    for (ztSHADER* shader : Members<ztSHADER>(shaders, std::max(count, 0))) {
        const Slot slot = slotOf(shader);
        if (slot == kSlotCount || stages[slot]) return ztSTATUS_STAGES_NOT_LINKABLE;
        stages[slot] = shader;
    }
    if (stages[kCompute] && present(stages).count() > 1) return ztSTATUS_STAGES_NOT_LINKABLE;
    for (const ztSHADER* shader : present(stages)) {
        TZC_TRY(shader->notStagesRelatedLinkError);
        TZC_TRY(ztLINKTREE_CheckTessellationIo(shader));
    }
    return ztSTATUS_OK;
}

ztSTATUS checkVersions(const Stages& stages) {
    const ztSHADER* first = nullptr;
    for (const ztSHADER* shader : present(stages)) {
        if (!first) first = shader;
        if (sl::languageOf(first) != ztLANGUAGE_GL &&
            first->compilerVersion != shader->compilerVersion)
            return ztSTATUS_LANGUAGE_VERSION_MISMATCH;
    }
    return ztSTATUS_OK;
}

ztSTATUS checkLanguages(const Stages& stages) {
    const bool differ = stages[kVertex] && stages[kFragment] &&
                        sl::languageOf(stages[kVertex]) != sl::languageOf(stages[kFragment]);
    return differ ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
}

// Between the last stage before the rasteriser and the fragment stage, and those of tessellation.
ztSTATUS connectStages(const Stages& stages) {
    if (stages[kTessControl] && stages[kTessEvaluation])
        stages[kTessEvaluation]->inputPatchVertices =
            stages[kTessControl]->layout.tcs.outputVertices;
    if (!stages[kFragment]) return ztSTATUS_OK;
    for (const Slot slot : {kGeometry, kTessEvaluation, kTessControl, kVertex})
        if (stages[slot]) return _ztLinkPositionWAndPointCoord(stages[slot], stages[kFragment]);
    return ztSTATUS_OK;
}

void _ztSetUniformStageType(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader)) uniform->stageBits.shaderType = shader->type;
    for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader)) block->stageWord = shader->type;
}

void dumpIncoming(const ztSHADER* shader, const char* title) {
    if (shader && ztSHADER_DumpOptimizer(shader)) ztOpt_Dump(nullptr, title, nullptr, shader);
}

class Link {
  public:
    Link(const Stages& stages, uint32_t flags) : stages_(stages), flags_(flags) {}
    Link(const Link&) = delete;
    ~Link() {
        for (ztLINKTREE* tree : trees_) ztLINKTREE_Destroy(tree);
    }

    ztSTATUS prepare() { return ztPreLinkShaders(stages_.data(), flags_); }

    ztSTATUS rewriteGraphics() {
        for (ztSHADER* shader : present(stages_)) _ztLinkRemoveBoundingBox(shader);
        if (ztSHADER* vertex = stages_[kVertex]) {
            if (has(ztLINK_OPTIMIZE)) TZC_TRY(_ztLinkVertexColorOutputs(vertex));
            TZC_TRY(_ztLinkClampColorOutputs(vertex));
        }
        if (ztSHADER* fragment = stages_[kFragment]) {
            TZC_TRY(_ztLinkFragmentColorVaryings(fragment, stages_[kVertex]));
            TZC_TRY(_ztLinkClampColorOutputs(fragment));
        }
        if (hasFeature(TZC_HW_VERTEX_ID_INPUTS) || has(ztLINK_VALIDATED)) return ztSTATUS_OK;
        for (ztSHADER* shader : present(stages_)) TZC_TRY(ztLINKTREE_ConvertIntBranch(shader));
        return ztSTATUS_OK;
    }

    ztSTATUS optimize() {
        uint32_t option =
            ztGetOptimizerOption()[ztOPTION_OPTIMIZER_FLAGS] | ztLINKTREE_MoveFlagBits(flags_);
        if (stages_[kCompute] && !ztHasHWCapsBit15()) option |= ztOPTIMIZE_LOAD_USERS;
        for (ztSHADER* shader : present(stages_)) {
            TZC_TRY(ztLINKTREE_SplitTargetSourceOverlap(shader));
            TZC_TRY(ztSHADER_SetOptimizationOption(shader, option));
            TZC_TRY(ztOptimizeShader(shader, nullptr));
        }
        return ztSTATUS_OK;
    }

    ztSTATUS buildTrees() {
        return forEachStage([&](Slot slot) {
            if (has(ztLINK_OPTIMIZE)) {
                TZC_TRY(ztLINKTREE_ThreadJumps(stages_[slot]));
                TZC_TRY(ztLINKTREE_MergeJumpTails(stages_[slot]));
            }
            TZC_TRY(buildTree(slot));
            dump(slot, "Incoming %s shader");
            return slot == kVertex ? ztLINKTREE_AnalysePosition(trees_[slot]) : ztSTATUS_OK;
        });
    }

    ztSTATUS linkTrees() {
        if (has(ztLINK_SEPARATE_STAGES) || !trees_[kVertex] || !trees_[kFragment])
            return ztSTATUS_OK;
        TZC_TRY(ztLINKTREE_LinkTrees(trees_[kVertex], trees_[kFragment]));
        for (const Slot slot : {kVertex, kFragment}) dump(slot, "Linked %s shader");
        return ztSTATUS_OK;
    }

    ztSTATUS generate(ztPROGRAM_STATE* state) {
        TZC_TRY(forEachStage([&](Slot slot) { return finishTree(slot); }));
        TZC_TRY(_ztLinkThroughNUR(stages_, isKernel, flags_, state));
        for (ztSHADER* shader : present(stages_)) shader->flags |= ztSHADER_FLAG_LINKED;
        return ztSTATUS_OK;
    }

    bool isKernel = false;

  private:
    bool has(uint32_t flag) const { return flags_ & flag; }

    template <class Step>
    ztSTATUS forEachStage(Step step) {
        for (uint32_t slot = 0; slot < kSlotCount; ++slot)
            if (stages_[slot]) TZC_TRY(step(static_cast<Slot>(slot)));
        return ztSTATUS_OK;
    }

    // The name of the stage takes the place of "%s".
    void dump(Slot slot, std::string_view pattern) const {
        if (!ztSHADER_DumpCodeGenVerbose(stages_[slot])) return;
        const size_t gap = pattern.find("%s");
        char title[kTitleSize];
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(title, sizeof title, &length, "%.*s%s%s", static_cast<int>(gap),
                                 pattern.data(), isKernel ? "kernel" : kStageNames[slot],
                                 pattern.data() + gap + 2);
        ztLINKTREE_Dump(title, trees_[slot], false);
    }

    ztSTATUS buildTree(Slot slot) {
        ztLINKTREE_Destroy(trees_[slot]);
        trees_[slot] = nullptr;
        TZC_TRY(ztLINKTREE_Construct(&trees_[slot]));
        return ztLINKTREE_Build(trees_[slot], stages_[slot], flags_);
    }

    ztSTATUS finishTree(Slot slot) {
        ztLINKTREE* tree = trees_[slot];
        if (has(ztLINK_DEAD_CODE)) {
            TZC_TRY(ztLINKTREE_RemoveDeadCode(tree));
            dump(slot, "Removed dead code from the %s shader");
            if (!isKernel) {
                ztLINKTREE_RemoveUnusedAttributes(tree);
                dump(slot, "Remove unused attrib the %s shader");
            }
        } else {
            ztLINKTREE_MarkAllLive(tree);
        }
        if (!has(ztLINK_OPTIMIZE)) return ztSTATUS_OK;
        if (!isKernel) {
            TZC_TRY(ztLINKTREE_AssignSamplers(tree));
            dump(slot, "Recompute the %s shader");
        }
        TZC_TRY(ztLINKTREE_Optimize(tree));
        dump(slot, "Optimized the %s shader");
        TZC_TRY(ztLINKTREE_AllocateConstVectors(tree));
        dump(slot, "Allocate const vector uniform for %s tree.");
        TZC_TRY(ztLINKTREE_CheckResourceLimits(tree, has(ztLINK_VALIDATED)));
        bool changed;
        TZC_TRY(ztLINKTREE_ConvertConv(stages_[slot], &changed));
        if (!changed || !ztSHADER_DumpCodeGenVerbose(stages_[slot])) return ztSTATUS_OK;
        TZC_TRY(buildTree(slot));
        ztLINKTREE_Dump("After convert CONV instruction.", trees_[slot], false);
        return ztSTATUS_OK;
    }

    Stages stages_;
    uint32_t flags_;
    ztLINKTREE* trees_[kSlotCount] = {};
};

ztSTATUS linkGraphics(const Stages& stages, uint32_t flags, ztPROGRAM_STATE* state) {
    ztSetOptimizerOption(flags);
    dumpIncoming(stages[kVertex], "Incoming Vertex Shader");
    dumpIncoming(stages[kTessControl], "Incoming tess control Shader");
    dumpIncoming(stages[kTessEvaluation], "Incoming tess evaluate Shader");
    dumpIncoming(stages[kGeometry], "Incoming geometry Shader");
    dumpIncoming(stages[kFragment], "Incoming Fragment Shader");
    TZC_TRY(checkVersions(stages));
    if (!hasMiddleStages(stages)) TZC_TRY(checkLanguages(stages));
    if (!present(stages).count()) return ztSTATUS_STAGES_NOT_LINKABLE;
    if (!usesFullNewLinker())
        return hasMiddleStages(stages) ? ztSTATUS_FAILED : _ztLinkForLegacyGenerator();

    Link link(stages, flags);
    TZC_TRY(link.prepare());
    TZC_TRY(link.rewriteGraphics());
    TZC_TRY(link.optimize());
    TZC_TRY(connectStages(stages));
    TZC_TRY(link.buildTrees());
    TZC_TRY(link.linkTrees());
    return state ? link.generate(state) : ztSTATUS_OK;
}

ztSTATUS linkCompute(const Stages& stages, uint32_t flags, ztPROGRAM_STATE* state) {
    ztSHADER* shader = stages[kCompute];
    ztSetOptimizerOption(flags);
    dumpIncoming(shader, "Incoming Compute Shader");
    TZC_TRY(_ztLinkCheckWorkGroup(shader));
    if (!usesFullNewLinker()) return _ztLinkForLegacyGenerator();
    if (!(flags & ztLINK_VALIDATED)) TZC_TRY(_ztLinkSharedInGlobalMemory(shader));

    Link link(stages, flags);
    TZC_TRY(link.prepare());
    TZC_TRY(link.optimize());
    TZC_TRY(link.buildTrees());
    if (!state) return ztSTATUS_OK;
    TZC_TRY(link.generate(state));
    _ztSetUniformStageType(shader);
    return ztSTATUS_OK;
}

ztSTATUS _ztCopyTransformFeedbackVaryings(const ztSHADER* source, ztSHADER* copy) {
    TZC_TRY(sl::allocate(source->feedbackVaryingCount, &copy->feedbackVaryings));
    copy->feedbackVaryingCount = source->feedbackVaryingCount;
    copy->feedbackBufferMode = source->feedbackBufferMode;
    copy->feedbackWord = source->feedbackWord;
    copy->feedbackVertexSize = source->feedbackVertexSize;
    ztFEEDBACK_VARYING* to = copy->feedbackVaryings;
    for (ztFEEDBACK_VARYING varying : feedbackVaryingsOf(source)) {
        if (varying.name) TZC_TRY(sl::duplicateText(varying.name, &varying.name));
        if (varying.output) varying.output = outputsOf(copy).at(varying.output->index);
        *to++ = varying;
    }
    return ztSTATUS_OK;
}

// The driver goes on with the places that the link of the single stage gave the uniforms, so none
// may be dropped here because the next stage does not read what it feeds.
void keepPlacedUniforms(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader))
        if (uniform->physical != -1 && !(uniform->flags & ztUNIFORM_FLAG_INACTIVE))
            uniform->flags |= ztUNIFORM_FLAG_FORCED_ACTIVE;
}

// The caller destroys the copies.
ztSTATUS linkCopies(const Stages& stages, Stages& copies, ztPROGRAM_STATE* state) {
    bool isCaptured = false;
    for (uint32_t slot = kSlotCount; slot-- > 0;) {
        if (!stages[slot]) continue;
        TZC_TRY(ztSHADER_Construct(stages[slot]->type, &copies[slot]));
        TZC_TRY(ztSHADER_Copy(copies[slot], stages[slot]));
        keepPlacedUniforms(copies[slot]);
        if (isCaptured || slot == kFragment || !stages[slot]->feedbackVaryingCount) continue;
        TZC_TRY(_ztCopyTransformFeedbackVaryings(stages[slot], copies[slot]));
        isCaptured = true;
    }
    TZC_TRY(connectStages(copies));
    if (hasMiddleStages(copies))
        return _ztLinkThroughNUR(copies, false, kPipelineStagesFlags, state);
    bool changed;
    for (ztSHADER* copy : present(copies)) TZC_TRY(ztLINKTREE_ConvertConv(copy, &changed));
    return _ztLinkThroughNUR(copies, false, kPipelinePairFlags, state);
}

}  // namespace

ztSTATUS ztLinkProgram(int32_t count, ztSHADER** shaders, uint32_t flags,
                       const uint32_t* dual16HighPrecision, ztPROGRAM_STATE* state) {
    Stages stages{};
    TZC_TRY(_ztClassifyProgramStages(count, shaders, stages));
    uint32_t* options = ztGetOptimizerOption();
    if (dual16HighPrecision && !options[ztOPTION_DUAL16_HIGHP_GIVEN])
        options[ztOPTION_DUAL16_HIGHP] = *dual16HighPrecision;
    return stages[kCompute] ? linkCompute(stages, flags, state)
                            : linkGraphics(stages, flags, state);
}

ztSTATUS ztLinkShaders(ztSHADER* vertex, ztSHADER* fragment, uint32_t flags,
                       ztPROGRAM_STATE* state) {
    Stages stages{};
    stages[kVertex] = vertex;
    stages[kFragment] = fragment;
    return linkGraphics(stages, flags, state);
}

ztSTATUS ztLinkKernel(ztSHADER* kernel, uint32_t flags, ztPROGRAM_STATE* state) {
    const bool takesNewRoad = ztSHADER_GoNURPass(kernel);
    ztSetOptimizerOption(flags);
    dumpIncoming(kernel, "Incoming Shader");
    if (!takesNewRoad || !usesFullNewLinker()) return _ztLinkForLegacyGenerator();

    Stages stages{};
    stages[kCompute] = kernel;
    Link link(stages, flags);
    link.isKernel = true;
    TZC_TRY(link.prepare());
    TZC_TRY(link.optimize());
    kernel->maxKernelFunctionArgs = 0;
    if ((flags & ztLINK_PAIR_IMAGE_SAMPLERS) && !ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH])
        TZC_TRY(_ztLinkPairImageSamplers(kernel, flags));
    TZC_TRY(link.buildTrees());
    if (state) return link.generate(state);
    kernel->flags |= ztSHADER_FLAG_LINKED;
    return ztSTATUS_OK;
}

ztSTATUS ztLinkProgramPipeline(int32_t count, ztSHADER** shaders, ztPROGRAM_STATE* state) {
    Stages stages{}, copies{};
    TZC_TRY(_ztClassifyProgramStages(count, shaders, stages));
    if (stages[kCompute]) return ztSTATUS_OK;
    const bool isPair = !hasMiddleStages(stages);
    if (isPair && !stages[kVertex]) return ztSTATUS_STAGES_NOT_LINKABLE;
    TZC_TRY(isPair ? checkLanguages(stages) : checkVersions(stages));
    if (!usesFullNewLinker()) return isPair ? _ztLinkForLegacyGenerator() : ztSTATUS_FAILED;
    const ztSTATUS status = linkCopies(stages, copies, state);
    for (ztSHADER* copy : present(copies)) (void)ztSHADER_Destroy(copy);
    return status;
}
