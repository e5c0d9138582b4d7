// What each phase of a link does to the stages that it has.
#include "legacy/link/phases.h"

#include <utility>

#include "builtins/link/prelink.h"
#include "config/gates.h"
#include "config/link_options.h"
#include "legacy/codegen/codegen.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/link/bridge.h"
#include "legacy/link/graphics.h"
#include "legacy/link/interfaces.h"
#include "legacy/link/steps.h"
#include "legacy/link/varyings.h"
#include "legacy/link/work_groups.h"
#include "legacy/opt/optimizer.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"

namespace tzc::tree {

namespace {

constexpr const char* kStageNames[] = {"vertex",        "compute",  "tess control",
                                       "tess evaluate", "geometry", "fragment"};

// A link's flags on inlining, as the optimiser's options.
uint32_t ztLINKTREE_MoveFlagBits(uint32_t flags) {
    constexpr uint32_t kPlacesAboveOptions = 3;
    return (flags & ztLINK_INLINE_MASK) >> kPlacesAboveOptions;
}

// The title of a dump, with the name in the place of "%s".
struct Title {
    Title(std::string_view pattern, const char* name) {
        const size_t gap = std::min(pattern.find("%s"), pattern.size());
        const bool hasName = gap < pattern.size();
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(text, sizeof text, &length, "%.*s%s%s", static_cast<int>(gap),
                                 pattern.data(), hasName ? name : "",
                                 hasName ? pattern.data() + gap + 2 : "");
    }
    char text[80];
};

// Whether the shader gives texture loads a level, or in a fragment shader a bias. Such loads keep
// registers of all threads busy.
ztSTATUS loadsWithLevels(const ztSHADER* shader, bool* does) {
    ztSHADER_INFO info{};
    TZC_TRY(ztSHADER_CollectShaderInfo(shader, &info));
    *does =
        info.opcodeCount[shader->type == ztSHADER_TYPE_VERTEX ? ztSL_TEXLOD : ztSL_TEXBIAS] != 0;
    return ztSTATUS_OK;
}

// What the generator had too little of; null for a failure of the machine.
const char* shortageBehind(ztSTATUS status, const ztLINKTREE* tree) {
    if (tree->shortage) return tree->shortage;
    switch (status) {
        case ztSTATUS_NOT_FOUND:
            return "registers";
        case ztSTATUS_LIMIT_EXCEEDED:
            return "constants";
        case ztSTATUS_TOO_MANY_INSTRUCTIONS:
            return "instructions";
        case ztSTATUS_TOO_MANY_INPUTS:
            return "inputs";
        case ztSTATUS_TOO_MANY_VARYINGS:
            return "varyings";
        case ztSTATUS_TOO_MANY_OUTPUTS:
            return "colours";
        case ztSTATUS_NO_OPENCL_SUPPORT:
            return "OpenCL features";
        case ztSTATUS_NO_ES30_SUPPORT:
            return "features of OpenGL ES 3.0";
        default:
            return nullptr;
    }
}

ztSTATUS explained(ztSTATUS status, const ztLINKTREE* tree) {
    const char* shortage = failed(status) ? shortageBehind(status, tree) : nullptr;
    if (!shortage) return status;
    if (!tree->hwCaps.threadRegCount) {
        return TZC_REFUSE(status,
                          "the %s stage has no registers: threadRegCount in the chip's description "
                          "is 0",
                          sl::stageName(tree->shader));
    }
    return TZC_REFUSE(status, "the %s stage needs more %s than %s", sl::stageName(tree->shader),
                      shortage, tree->supply ? tree->supply : "the chip has");
}

// Each stage has placed its code and its constants without a look at the other.
ztSTATUS checkSharedAreas(const ztHINTS& hints, bool usesCache, bool isLastTry) {
    if (hints.codeInStates && !usesCache &&
        hints.vsInstCount + hints.psInstCount > hints.instStateAreaSize) {
        if (!isLastTry) return ztSTATUS_TOO_MANY_INSTRUCTIONS;
        return TZC_REFUSE(ztSTATUS_TOO_MANY_INSTRUCTIONS,
                          "the stages have %u instructions together, of at most %u",
                          hints.vsInstCount + hints.psInstCount, hints.instStateAreaSize);
    }
    const uint32_t constants = std::min(hints.unifiedConstantCount, ztGetHWCaps()->constRegCount);
    if (!hints.unifiedConstantCount || hints.constRegUsage <= constants) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED,
                      "the stages need %u constant registers together, of at most %u",
                      hints.constRegUsage, constants);
}

// Where the chip captures, a vertex shader does not store its outputs.
void warnOfLostFeedback(const ztSHADER* vertex) {
    if (!vertex || !vertex->feedbackVaryingCount || !chipHas(TZC_HW_STREAM_OUT)) return;
    TZC_WARN(ztSTATUS_INVALID_REQUEST,
             "the program's states capture nothing from the vertex shader: only a link at level 2 "
             "tells a chip with TZC_HW_STREAM_OUT what transform feedback captures");
}

}  // namespace

// Nothing lies between two integers, whether or not the front end says it.
template <class Record>
static void flattenIntegers(Members<Record> varyings) {
    for (Record* varying : varyings) {
        const uint32_t category = sl::typeInfoOf(varying).category;
        if (sl::isBuiltin(varying) || category < ztCATEGORY_INT || category > ztCATEGORY_BOOL)
            continue;
        varying->shaderMode = ztINTERPOLATE_FLAT;
        if constexpr (requires { varying->componentModes; })
            std::ranges::fill(varying->componentModes, ztINTERPOLATE_FLAT);
    }
}

void Link::dump(Slot slot, std::string_view title) const {
    if (ztSHADER_DumpCodeGenVerbose(stages_[slot]))
        ztLINKTREE_Dump(Title(title, isKernel() ? "kernel" : kStageNames[slot]).text, trees_[slot],
                        /*shaderOnly=*/false);
}

// ---------------------------------------------------------------- the shaders

ztSTATUS Link::prepare() {
    if (stages_[kCompute]) _ztLinkRestoreWorkGroup(stages_[kCompute]);
    for (ztSHADER* shader : present(stages_)) {  // the checks follow jumps by their instructions
        sl::flattenArraysInRegisters(shader);
        if (sl::hasLabels(shader)) TZC_TRY(ztSHADER_Pack(shader));
    }
    TZC_TRY(checkHandedOver(stages_));
    for (const ztSHADER* shader : present(stages_)) {
        if (shader->type != ztSHADER_TYPE_VERTEX) flattenIntegers(attributesOf(shader));
        if (shader->type != ztSHADER_TYPE_FRAGMENT) flattenIntegers(outputsOf(shader));
    }
    if (stages_[kCompute] && !isKernel())
        TZC_TRY(_ztLinkSharedInGlobalMemory(stages_[kCompute], has(ztLINK_VALIDATED)));
    return ztPreLinkShaders(stages_.data(), flags_);
}

ztSTATUS Link::rewriteGraphics() {
    ztSHADER *vertex = stages_[kVertex], *fragment = stages_[kFragment];
    for (ztSHADER* shader : present(stages_)) _ztLinkRemoveBoundingBox(shader);
    if (vertex) {
        if (has(ztLINK_OPTIMIZE)) TZC_TRY(_ztLinkVertexColorOutputs(vertex));
        TZC_TRY(_ztLinkClampColorOutputs(vertex));
    }
    if (fragment) {
        TZC_TRY(_ztLinkFragmentColorVaryings(fragment, vertex));
        TZC_TRY(_ztLinkClampColorOutputs(fragment));
    }
    if (isOfVertexAndFragment() && vertex && fragment)
        TZC_TRY(_ztLinkDefaultUniformBlocks(vertex, fragment, &uploadMode_));
    // ztLINK_DEPTH_RANGE is link flag 8.
    if (!chipHas(TZC_HW_KEEP_LINK_FLAG_8)) flags_ &= ~ztLINK_DEPTH_RANGE;
    return ztSTATUS_OK;
}

ztSTATUS Link::optimize() {
    uint32_t option = linkWords().optimizerFlags | ztLINKTREE_MoveFlagBits(flags_);
    if (stages_[kCompute] && !chipHas(TZC_HW_KEEP_LOAD_USERS)) option |= ztOPTIMIZE_LOAD_USERS;
    // What the fragment stage reads is known when its own dead code is gone.
    const ztSHADER* fragment = nullptr;
    for (uint32_t left = std::size(kPipelineOrder); left--;) {
        const Slot slot = kPipelineOrder[left];
        ztSHADER* const shader = stages_[slot];
        if (!shader) continue;
        TZC_TRY(isKernel() ? _ztLinkConstantsToUniforms(shader) : _ztLinkAddConstantUBO(shader));
        TZC_TRY(ztLINKTREE_SplitTargetSourceOverlap(shader));
        TZC_TRY(ztSHADER_SetOptimizationOption(shader, option));
        sl::Scratch<uint8_t> outputsRead;
        if (fragment && feedbackVaryingsOf(shader).empty())
            TZC_TRY(findReadOutputs(shader, fragment, outputsRead));
        TZC_TRY(sl::opt::optimizeStage(shader, outputsRead.begin(), nullptr));
        fragment = slot == kFragment && !has(ztLINK_SEPARATE_STAGES) ? shader : nullptr;
        // At the other levels the shader goes on to NUR, which has a pass of its own for this. Both
        // leave arrays alone when a debugger is to find them.
        if (linkLevel() == ztNURCG_LEGACY && !isKernel() &&
            ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] == ztDEBUG_OFF)
            TZC_TRY(_ztLinkConstantTables(shader));
    }
    return ztSTATUS_OK;
}

ztSTATUS Link::connectStages() {
    for (const ztSHADER* giver : present(stages_))
        for (const ztSHADER* taker : present(stages_)) tree::takeBindings(giver, taker);
    if (stages_[kTessControl] && stages_[kTessEvaluation])
        stages_[kTessEvaluation]->inputPatchVertices =
            stages_[kTessControl]->layout.tcs.outputVertices;
    if (!stages_[kFragment]) return ztSTATUS_OK;
    for (const Slot slot : {kGeometry, kTessEvaluation, kTessControl, kVertex}) {
        if (!stages_[slot]) continue;
        _ztLinkUnwrittenLayer(stages_[slot], stages_[kFragment]);
        return _ztLinkPositionWAndPointCoord(stages_[slot], stages_[kFragment]);
    }
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- the trees

void Link::dropTrees() {
    for (ztLINKTREE*& tree : trees_) ztLINKTREE_Destroy(std::exchange(tree, nullptr));
}

// What the analysis of the position has found outlives a tree.
ztSTATUS Link::buildTree(Slot slot) {
    ztLINKTREE* tree;
    TZC_TRY(ztLINKTREE_Construct(&tree));
    if (const ztLINKTREE* old = trees_[slot]) {
        tree->positionMatrixChain = old->positionMatrixChain;
        tree->positionMatrixCount = old->positionMatrixCount;
        tree->positionWFromZ = old->positionWFromZ;
    }
    ztLINKTREE_Destroy(std::exchange(trees_[slot], tree));
    return ztLINKTREE_Build(tree, stages_[slot], flags_);
}

ztSTATUS Link::rewriteForTree(ztSHADER* shader) {
    if (has(ztLINK_OPTIMIZE)) {
        TZC_TRY(ztLINKTREE_ThreadJumps(shader));
        TZC_TRY(ztLINKTREE_MergeJumpTails(shader));
    }
    if (takesNewLinker()) return ztSTATUS_OK;
    // Whole MODs would do, as in kernels, and the generator makes shorter code of them.
    if (!isKernel()) TZC_TRY(ztLINKTREE_ScalarizeMod(shader));
    TZC_TRY(_ztLinkConvert32BitModulus(shader, ztSHADER_DumpCodeGenVerbose(shader)));
    TZC_TRY(roundHalvesUpAndDown(shader));
    TZC_TRY(normalizeFromX(shader));
    if (!isOfVertexAndFragment() || chipHas(TZC_HW_NO_SHADER_CENSUS)) return ztSTATUS_OK;
    bool hasLevels;
    TZC_TRY(loadsWithLevels(shader, &hasLevels));
    if (hasLevels) flags_ |= ztLINK_TEXTURE_REGISTERS;
    return ztSTATUS_OK;
}

ztSTATUS Link::findLive(Slot slot) {
    if (!has(ztLINK_DEAD_CODE)) {
        ztLINKTREE_MarkAllLive(trees_[slot]);
        return ztSTATUS_OK;
    }
    TZC_TRY(ztLINKTREE_RemoveDeadCode(trees_[slot]));
    dump(slot, "Removed dead code from the %s shader");
    return ztSTATUS_OK;
}

// What the vertex stage needs is known only when the fragment stage has said what it reads.
ztSTATUS Link::buildTrees() {
    return forEachStage([&](Slot slot) {
        TZC_TRY(rewriteForTree(stages_[slot]));
        TZC_TRY(buildTree(slot));
        dump(slot, hasMiddleStages(stages_) ? "Incoming %s Shader" : "Incoming %s shader");
        return slot == kVertex ? ztLINKTREE_AnalysePosition(trees_[slot]) : findLive(slot);
    });
}

ztSTATUS Link::buildLinkedTrees() {
    return forEachStage([&](Slot slot) {
        TZC_TRY(buildTree(slot));
        ztLINKTREE* tree = trees_[slot];
        if (ztSHADER_IsRegisterAllocated(tree->shader))
            ztLINKTREE_MarkAllLiveUnpacked(tree);
        else
            ztLINKTREE_MarkAllLive(tree);
        return slot == kVertex ? ztLINKTREE_AnalysePosition(tree) : ztSTATUS_OK;
    });
}

ztSTATUS Link::linkTrees() {
    if (has(ztLINK_SEPARATE_STAGES)) return ztSTATUS_OK;
    TZC_TRY(ztLINKTREE_LinkTrees(trees_, packsAtOnce()));
    if (isOfVertexAndFragment() && trees_[kVertex] && trees_[kFragment])
        for (const Slot slot : {kVertex, kFragment}) dump(slot, "Linked %s shader");
    return ztSTATUS_OK;
}

// Which stage gets which step is fixed: with one more, programs would change.
//
//                              a kernel   compute   vertex   others   fragment
//     its samplers' numbers       -          x        x        x         x
//     optimiser, constants        x          x        x        x         x
//     clean-up                    x          x        -        -         x
//
// A kernel's samplers keep the numbers that they have until _ztCG_NumberSamplers(). The titles of
// the dumps are fixed too, to the full stop.
ztSTATUS Link::optimizeTree(Slot slot) {
    ztLINKTREE* tree = trees_[slot];
    const bool computes = slot == kCompute;
    if (!isKernel()) {
        TZC_TRY(ztLINKTREE_AssignSamplers(tree));
        dump(slot, computes ? "Recompute the sampler address" : "Recompute the %s shader");
    }
    TZC_TRY(ztLINKTREE_Optimize(tree));
    dump(slot, "Optimized the %s shader");
    TZC_TRY(ztLINKTREE_AllocateConstVectors(tree));
    dump(slot, isKernel()                ? "Allocate Constant Uniform."
               : computes                ? "Allocate Constant Uniform for %s tree."
               : isOfVertexAndFragment() ? "Allocate const vector uniform for %s tree."
                                         : "Allocate const vector uniform for %s tree");
    if (!computes && slot != kFragment) return ztSTATUS_OK;
    TZC_TRY(ztLINKTREE_CleanUp(tree));
    dump(slot, "Cleaned up the %s tree.");
    return ztSTATUS_OK;
}

ztSTATUS Link::finishTree(Slot slot) {
    ztLINKTREE* tree = trees_[slot];
    const bool isComputeShader = slot == kCompute && !isKernel();
    if (slot == kVertex) TZC_TRY(findLive(slot));  // for which buildTrees() was too early
    // A kernel keeps its attributes until generateStages().
    if (has(ztLINK_DEAD_CODE) && !isKernel()) {
        ztLINKTREE_RemoveUnusedAttributes(tree);
        dump(slot, isComputeShader ? "Remove unused attributes for the %s tree."
                                   : "Remove unused attrib the %s shader");
    }
    if (has(ztLINK_OPTIMIZE)) TZC_TRY(optimizeTree(slot));
    // Without the optimisation, only a compute shader is held to the limits.
    const bool skipsLimits = has(ztLINK_VALIDATED) || !(has(ztLINK_OPTIMIZE) || isComputeShader);
    return ztLINKTREE_CheckResourceLimits(tree, skipsLimits);
}

// No road takes a truncation as it is, so they go whatever the flags say.
ztSTATUS Link::finishTrees() {
    TZC_TRY(forEachStage([&](Slot slot) { return finishTree(slot); }));
    return isKernel() ? ztSTATUS_OK : ztLINKTREE_ConvertConv(!has(ztLINK_SEPARATE_STAGES));
}

// Temps that are registers are left as they are.
ztSTATUS Link::rebuildTree(Slot slot) {
    TZC_TRY(buildTree(slot));
    ztLINKTREE* tree = trees_[slot];
    const bool isFinal = ztSHADER_IsRegisterAllocated(tree->shader);
    if (has(ztLINK_DEAD_CODE) && !isFinal)
        TZC_TRY(ztLINKTREE_RemoveDeadCode(tree));
    else
        ztLINKTREE_MarkAllLiveUnpacked(tree);
    return has(ztLINK_OPTIMIZE) && !isFinal ? ztLINKTREE_Optimize(tree) : ztSTATUS_OK;
}

ztSTATUS Link::ztLINKTREE_ConvertConv(bool relinks) {
    bool anyChanged = false;
    TZC_TRY(forEachStage([&](Slot slot) {
        bool changed;
        TZC_TRY(convertTruncations(trees_[slot], &changed));
        if (!changed) return ztSTATUS_OK;
        anyChanged = true;
        TZC_TRY(rebuildTree(slot));
        dump(slot, "After convert CONV instruction.");
        return ztSTATUS_OK;
    }));
    return relinks && anyChanged ? ztLINKTREE_LinkVaryings(trees_, packsAtOnce()) : ztSTATUS_OK;
}

// ---------------------------------------------------------------- the roads

// Options keep some kernels from it, such as those with 64-bit integers.
bool Link::takesNewLinker() const {
    return linkLevel() == ztNURCG_FULL_LINKER &&
           (!isKernel() || ztSHADER_GoNURPass(stages_[kCompute]));
}

ztSTATUS Link::linkThroughNur(ztPROGRAM_STATE* state) {
    dropTrees();
    return _ztLinkThroughNUR(stages_, isKernel(), flags_, state, isPipeline());
}

ztSTATUS Link::_ztBridgeRebuildTree(Slot slot) {
    TZC_TRY(rebuildTree(slot));
    dump(slot, "Converted ztSL shader link tree (from NUR)");
    if (slot == kCompute) dump(slot, "After NUR kernel tree.");
    return ztSTATUS_OK;
}

ztSTATUS Link::passThroughNur() {
    TZC_TRY(_ztLinkThroughNUR(stages_, isKernel(), flags_, nullptr));
    TZC_TRY(forEachStage([&](Slot slot) { return _ztBridgeRebuildTree(slot); }));
    if (stages_[kCompute] || has(ztLINK_SEPARATE_STAGES)) return ztSTATUS_OK;
    TZC_TRY(ztLINKTREE_LinkVaryings(trees_, /*packs=*/true));
    return forEachStage([&](Slot slot) {
        ztLINKTREE_RemoveUnusedAttributes(trees_[slot]);
        dump(slot, "Linked shader (after NUR pass)");
        return ztSTATUS_OK;
    });
}

// A chip with an instruction cache runs all code from video memory, or only what is too long for
// the instruction states. That is a guess before there is machine code.
bool Link::startsInVideoMemory() const {
    if (!chipHas(TZC_HW_SEPARATE_START_END_STATES)) return false;
    if (chipHas(TZC_HW_LAST_INST_STATE)) return true;
    // A graphics stage that is linked alone is tried in the states first, however long it is.
    if (isOfVertexAndFragment() && !isPipeline() && present(stages_).count() == 1) return false;
    uint64_t count = 0;
    for (const ztSHADER* shader : present(stages_)) count += codeOf(shader).size();
    return count >= ztGetHWCaps()->instStateAreaSize;
}

// When the states turn out too small, the code is made anew for video memory.
ztSTATUS Link::generate(ztPROGRAM_STATE* state) {
    if (!has(ztLINK_SEPARATE_STAGES)) warnOfLostFeedback(stages_[kVertex]);
    const bool usesCache = startsInVideoMemory();
    const bool isLastTry = usesCache || !chipHas(TZC_HW_SEPARATE_START_END_STATES);
    const ztSTATUS status = generateStages(state, usesCache, isLastTry);
    if (isLastTry || status != ztSTATUS_TOO_MANY_INSTRUCTIONS) return status;
    TZC_TRY(ztFreeProgramState(state));
    *state = {};
    return generateStages(state, /*usesCache=*/true, /*isLastTry=*/true);
}

ztSTATUS Link::generateStages(ztPROGRAM_STATE* state, bool usesCache, bool isLastTry) {
    TZC_TRY(forEachStage([&](Slot slot) {
        ztLINKTREE* tree = trees_[slot];
        if (isKernel() && has(ztLINK_DEAD_CODE)) {
            ztLINKTREE_RemoveUnusedAttributes(tree);
            dump(slot, "Remove unused attributes for the %s tree.");
        }
        if (ztSHADER_DumpFinalIR(tree->shader))
            sl::dumpShader(
                Title("Final %s shader IR.", isKernel() ? "kernel" : kStageNames[slot]).text,
                tree->shader);
        tree->runsFromVideoMemory = usesCache;
        for (ztLINKTREE_TEMP& temp : tempsOf(tree)) temp.reg = -1;  // a first try has set it
        tree->uploadMode = uploadMode_;
        // The samplers of a pipeline's stage lie where they do when it is linked alone.
        const uint32_t separate = isPipeline() ? ztLINK_SEPARATE_STAGES : 0u;
        const ztSTATUS status = ztCODEGEN_GenerateCode(tree, flags_ | separate, state);
        const bool isTriedAgain = status == ztSTATUS_TOO_MANY_INSTRUCTIONS && !isLastTry;
        return isTriedAgain ? status : explained(status, tree);
    }));
    if (!trees_[kFragment]) return ztSTATUS_OK;
    state->hints->psKill2 = trees_[kFragment]->hasKill;
    return trees_[kVertex] ? checkSharedAreas(*state->hints, usesCache, isLastTry) : ztSTATUS_OK;
}

}  // namespace tzc::tree
