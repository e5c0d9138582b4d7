// The entries of a link of legacy shaders: which stages make a program, which phases they take, and
// by which road they come to their states.
//
//                          level 0       level 1                  level 2
//     vertex, fragment     generator     NUR passes, generator    new linker
//     compute              generator     NUR passes, generator    new linker
//     a pipeline of two    generator     generator                new linker
//     with other stages    refused       refused                  new linker
//     kernel               NUR passes, generator                  new linker
//
// What NUR does not take goes to the generator at once: a kernel with 64-bit integers, and a shader
// outside the window of -NURCG, which at level 2 is for kernels alone.
//
// The phases of a Link come in this order. fillState() has the last two:
//
//                         graphics   compute, kernel   a pipeline of two   with other stages
//     prepare                x              x
//     rewriteGraphics        x
//     optimize               x              x
//     connectStages          x                                 x                   x
//     buildTrees             x              x          buildLinkedTrees
//     linkTrees              x                         for the generator
//     finishTrees            x              x          ConvertConv alone
//     the road               x              x                  x                   x
#include "config/gates.h"
#include "config/link_options.h"
#include "legacy/link/image_samplers.h"
#include "legacy/link/interfaces.h"
#include "legacy/link/phases.h"
#include "legacy/link/program_state.h"
#include "legacy/link/work_groups.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"
#include "tzc/legacy/binary.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// The driver knows each uniform of a pipeline by its register, so none moves to a block.
constexpr uint32_t kPipelineFlags = ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE |
                                    ztLINK_POSITION_PROLOGUE | ztLINK_POINT_COORD_PROLOGUE |
                                    ztLINK_CUT_UNIFORM_ARRAYS | ztLINK_NO_DENORM_FLAG |
                                    ztLINK_NO_UNIFIED_UNIFORMS | ztLINK_NO_UNIFORM_BLOCKS;

bool usesFullNewLinker() {
    return linkLevel() == ztNURCG_FULL_LINKER;
}

ztSTATUS checkLinkerForAllStages() {
    if (usesFullNewLinker()) return ztSTATUS_OK;
    return TZC_REFUSE(
        ztSTATUS_FAILED,
        "only the full linker takes tessellation and geometry stages, and the chip or "
        "-NURCG has chosen another");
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

// Of a shader that the caller has put into this slot; null is no stage. A link that failed may have
// left a function half changed, which the next would take for done.
ztSTATUS checkStage(const ztSHADER* shader, Slot slot) {
    TZC_TRY(checkNotDestroyed(shader));
    if (!shader) return ztSTATUS_OK;
    const Slot own = slotOf(shader);
    if (own != slot && own != kSlotCount)
        return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "a %s shader is given for the %s",
                          sl::stageName(shader),
                          slot == kVertex     ? "vertex stage"
                          : slot == kFragment ? "fragment stage"
                                              : "kernel");
    return shader->notStagesRelatedLinkError;
}

ztSTATUS _ztClassifyProgramStages(int32_t count, ztSHADER** shaders, Stages& stages) {
    if (count > int32_t{kSlotCount}) {
        return TZC_REFUSE(ztSTATUS_TOO_MANY_SHADERS, "%d shaders, and a program has at most %u",
                          count, uint32_t{kSlotCount});
    }
    if (count > 0 && !shaders)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the list of %d shaders is null", count);
    for (ztSHADER* shader : Members<ztSHADER>(shaders, std::max(count, 0))) {
        TZC_TRY(checkNotDestroyed(shader));
        const Slot slot = slotOf(shader);
        if (slot == kSlotCount)
            return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "one of the shaders is no stage");
        if (stages[slot]) {
            return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "there are two %s shaders",
                              sl::stageName(shader));
        }
        stages[slot] = shader;
    }
    if (stages[kCompute] && present(stages).count() > 1) {
        const bool isKernel = stages[kCompute]->type == ztSHADER_TYPE_CL;
        return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "a %s makes a program of its own%s",
                          isKernel ? "kernel" : "compute stage",
                          isKernel ? ": one of the shaders has the type 4, ztSHADER_TYPE_CL" : "");
    }
    for (const ztSHADER* shader : present(stages)) {
        TZC_TRY(shader->notStagesRelatedLinkError);
        TZC_TRY(ztLINKTREE_CheckTessellationIo(shader));
    }
    return ztSTATUS_OK;
}

bool hasLanguage(const ztSHADER* shader) {
    constexpr uint32_t kLanguages[] = {ztLANGUAGE_ES, ztLANGUAGE_GL, ztLANGUAGE_CL, ztLANGUAGE_DX,
                                       ztLANGUAGE_VG};
    return std::ranges::count(kLanguages, sl::languageOf(shader)) != 0;
}

// Only OpenGL, unlike OpenGL ES, lets the stages of a program have different versions.
ztSTATUS checkVersions(const Stages& stages) {
    const ztSHADER* first = nullptr;
    for (const ztSHADER* shader : present(stages)) {
        if (!first) first = shader;
        if (sl::languageOf(first) != ztLANGUAGE_GL &&
            first->compilerVersion != shader->compilerVersion) {
            if (!hasLanguage(first))
                return TZC_REFUSE(
                    ztSTATUS_LANGUAGE_VERSION_MISMATCH,
                    "the %s stage has no ztLANGUAGE: ztSHADER_SetCompilerVersion takes "
                    "the compilerType first, and then the version",
                    sl::stageName(first));
            return TZC_REFUSE(ztSTATUS_LANGUAGE_VERSION_MISMATCH,
                              "the %s and the %s stage are of different language versions, %u.%u "
                              "and %u.%u: ztSHADER_SetCompilerVersion takes a ztCOMPILER_VERSION",
                              sl::stageName(first), sl::stageName(shader),
                              first->compilerVersion >> 24, first->compilerVersion >> 16 & 0xff,
                              shader->compilerVersion >> 24, shader->compilerVersion >> 16 & 0xff);
        }
    }
    return ztSTATUS_OK;
}

ztSTATUS checkLanguages(const Stages& stages) {
    const bool differ = stages[kVertex] && stages[kFragment] &&
                        sl::languageOf(stages[kVertex]) != sl::languageOf(stages[kFragment]);
    if (!differ) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the vertex and the fragment stage are of different languages");
}

void _ztSetUniformStageType(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader)) uniform->stageBits.shaderType = shader->type;
    for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader)) block->stageWord = shader->type;
}

void dumpIncoming(const ztSHADER* shader, const char* title) {
    if (shader && ztSHADER_DumpOptimizer(shader)) sl::dumpTitled(title, shader);
}

void markLinked(const Stages& stages) {
    for (ztSHADER* shader : present(stages)) shader->flags |= ztSHADER_FLAG_LINKED;
}

// A pipeline asks for these.
void markLinkedAlone(const Stages& stages, uint32_t flags) {
    const uint32_t how = ztSHADER_FLAG_LINKED_ALONE |
                         (flags & ztLINK_ROBUST_ACCESS ? ztSHADER_FLAG_ALONE_ROBUST : 0) |
                         (linkLevel() == ztNURCG_LEGACY ? ztSHADER_FLAG_ALONE_AT_LEVEL_0 : 0);
    constexpr uint32_t kAll =
        ztSHADER_FLAG_LINKED_ALONE | ztSHADER_FLAG_ALONE_ROBUST | ztSHADER_FLAG_ALONE_AT_LEVEL_0;
    for (ztSHADER* shader : present(stages)) shader->flags = (shader->flags & ~kAll) | how;
}

// Other lists of flags have other bits, and stages that are linked together know each other.
void warnOfFlags(const Stages& stages, uint32_t flags) {
    constexpr uint32_t kGenerators = ztLINK_LEGACY_CODEGEN | ztLINK_NUR_CODEGEN;
    if ((flags & kGenerators) == kGenerators)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the link flags 0x%x choose two levels: they should be ztLINK_*", flags);
    if (flags & ztLINK_SEPARATE_STAGES && present(stages).count() > 1)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "with ztLINK_SEPARATE_STAGES the stages do not meet: each is linked "
                 "alone, and ztLinkProgramPipeline joins them");
}

// Down the road that the table above gives, to the states and what the driver reads beside them.
ztSTATUS fillState(Link& link, const Stages& stages, ztPROGRAM_STATE* state) {
    TZC_TRY(link.finishTrees());
    if (link.takesNewLinker()) {
        TZC_TRY(link.linkThroughNur(state));
    } else {
        if (present(stages).find(ztSHADER_GoNURPass)) TZC_TRY(link.passThroughNur());
        TZC_TRY(link.generate(state));
    }
    for (ztSHADER* shader : present(stages)) _ztSetUniformStageType(shader);
    return ztSTATUS_OK;
}

ztSTATUS linkGraphics(const Stages& stages, uint32_t flags, ztPROGRAM_STATE* state) {
    warnOfFlags(stages, flags);
    Link link(stages, flags);
    TZC_TRY(link.prepare());
    TZC_TRY(link.rewriteGraphics());
    TZC_TRY(link.optimize());
    if (!hasMiddleStages(stages)) TZC_TRY(checkLanguages(stages));
    TZC_TRY(link.connectStages());
    TZC_TRY(link.buildTrees());
    TZC_TRY(link.linkTrees());
    if (!state) return ztSTATUS_OK;
    TZC_TRY(fillState(link, stages, state));
    markLinked(stages);
    if (flags & ztLINK_SEPARATE_STAGES) markLinkedAlone(stages, flags);
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkMultiStageProgram(const Stages& stages, uint32_t flags, ztPROGRAM_STATE* state) {
    const LinkOptions options(flags);
    dumpIncoming(stages[kVertex], "Incoming vertex Shader");
    dumpIncoming(stages[kTessControl], "Incoming tess control Shader");
    dumpIncoming(stages[kTessEvaluation], "Incoming tess evaluate Shader");
    dumpIncoming(stages[kGeometry], "Incoming geometry Shader");
    dumpIncoming(stages[kFragment], "Incoming fragment Shader");
    TZC_TRY(checkVersions(stages));
    TZC_TRY(checkLinkerForAllStages());
    return linkGraphics(stages, flags, state);
}

ztSTATUS linkCompute(const Stages& stages, uint32_t flags, ztPROGRAM_STATE* state) {
    ztSHADER* shader = stages[kCompute];
    const LinkOptions options(flags);
    dumpIncoming(shader, "Incoming Compute Shader");
    TZC_TRY(_ztLinkCheckWorkGroup(shader));
    warnOfFlags(stages, flags);
    Link link(stages, flags);
    TZC_TRY(link.prepare());
    TZC_TRY(link.optimize());
    TZC_TRY(link.buildTrees());
    if (!state) return ztSTATUS_OK;
    TZC_TRY(fillState(link, stages, state));
    markLinked(stages);
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- pipelines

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
    shader->flags |= ztSHADER_FLAG_UNIFORMS_MAPPED;
    for (ztUNIFORM* uniform : uniformsOf(shader))
        if (uniform->physical != -1 && !(uniform->flags & ztUNIFORM_FLAG_INACTIVE))
            uniform->flags |= ztUNIFORM_FLAG_FORCED_ACTIVE;
}

// A pipeline is given no flags, and the driver goes on writing the bounds that its stages read. A
// stage that reads none may still have arrays in memory, whose bounds come with the states.
ztSTATUS findRobustFlag(const Stages& stages, uint32_t* flag) {
    const auto hasBounds = [](const ztUNIFORM* uniform) {
        return uniform->flags & ztUNIFORM_FLAG_HAS_BOUNDS;
    };
    const auto isAddress = [](const ztUNIFORM* uniform) {
        return uniform->category == ztUNIFORM_BLOCK_ADDRESS && uniform->physical != -1 &&
               !sl::nameOf(uniform).starts_with('#');
    };
    const ztSHADER *robust = nullptr, *plain = nullptr;
    for (const ztSHADER* stage : present(stages)) {
        if (uniformsOf(stage).find(hasBounds))
            robust = stage;
        else if (uniformsOf(stage).find(isAddress))
            plain = stage;
    }
    const bool isWanted = !plain && present(stages).find([](const ztSHADER* stage) {
        return stage->flags & ztSHADER_FLAG_ALONE_ROBUST;
    });
    *flag = robust || isWanted ? ztLINK_ROBUST_ACCESS : 0u;
    if (!robust || !plain) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE,
                      "the %s stage was linked with ztLINK_ROBUST_ACCESS, the %s stage without",
                      sl::stageName(robust), sl::stageName(plain));
}

// Nor is a pipeline told whether two pixels may go to a thread. They do if they did when the stage
// was linked alone.
uint32_t dual16Flag(const ztSHADER* fragment) {
    const bool runsOnePixel =
        fragment && fragment->flags & ztSHADER_FLAG_LINKED && !fragment->dual16Mode;
    return runsOnePixel ? ztLINK_NO_DUAL16 : 0u;
}

// Nor is it told a level, and goes the way that its stages went. For those of level 2, which has
// left registers in place of temps, there is no other.
LinkWords wordsOfPipeline(const Stages& stages) {
    const auto wasAtLevel0 = [](const ztSHADER* shader) {
        return shader->flags & ztSHADER_FLAG_ALONE_AT_LEVEL_0;
    };
    if (present(stages).find(ztSHADER_IsRegisterAllocated)) return linkWords(/*linkFlags=*/0);
    return present(stages).find(wasAtLevel0) ? linkWords(ztLINK_LEGACY_CODEGEN) : linkWords();
}

// A pipeline is linked on copies of its stages.
struct Copies {
    ~Copies() {
        for (ztSHADER* copy : present(stages)) (void)ztSHADER_Destroy(copy);
    }

    // Of the stages with feedback varyings only the last one captures them, so its copy has them.
    ztSTATUS make(const Stages& given) {
        bool isCaptured = false;
        for (uint32_t slot = kSlotCount; slot-- > 0;) {
            if (!given[slot]) continue;
            TZC_TRY(ztSHADER_Construct(given[slot]->type, &stages[slot]));
            TZC_TRY(ztSHADER_Copy(stages[slot], given[slot]));
            keepPlacedUniforms(stages[slot]);
            if (isCaptured || slot == kFragment || !given[slot]->feedbackVaryingCount) continue;
            TZC_TRY(_ztCopyTransformFeedbackVaryings(given[slot], stages[slot]));
            isCaptured = true;
        }
        return ztSTATUS_OK;
    }

    // The driver fills the uniforms of the given stages, and some have got their places only here:
    // those of directives that came after the stage's own link.
    void tellPlaces(const Stages& given) const {
        for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
            if (!given[slot]) continue;
            for (uint32_t i = 0; i < given[slot]->uniformCount; ++i) {
                ztUNIFORM* uniform = given[slot]->uniforms[i];
                const ztUNIFORM* placed = uniformsOf(stages[slot]).at(i);
                if (!uniform || !placed || uniform->physical != -1 || placed->physical == -1)
                    continue;
                uniform->physical = placed->physical;
                uniform->swizzle = placed->swizzle;
                uniform->address = placed->address;
                uniform->usedArraySize = placed->usedArraySize;
            }
        }
    }

    Stages stages = {};
};

ztSTATUS _ztLinkPipelinePair(const Stages& stages, ztPROGRAM_STATE* state) {
    if (!stages[kVertex])
        return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "the vertex stage is missing");
    TZC_TRY(checkLanguages(stages));
    uint32_t robustFlag;
    TZC_TRY(findRobustFlag(stages, &robustFlag));
    const uint32_t flags = kPipelineFlags | robustFlag | dual16Flag(stages[kFragment]);
    Copies copies;
    TZC_TRY(copies.make(stages));
    Link link(copies.stages, flags, Link::Kind::kPipeline);
    TZC_TRY(link.connectStages());
    TZC_TRY(link.buildLinkedTrees());
    TZC_TRY(link.ztLINKTREE_ConvertConv(/*relinks=*/false));
    if (usesFullNewLinker()) {
        if (state) TZC_TRY(link.linkThroughNur(state));
        copies.tellPlaces(stages);
        return ztSTATUS_OK;
    }
    TZC_TRY(link.linkTrees());
    if (!state) return ztSTATUS_OK;
    TZC_TRY(link.generate(state));
    copies.tellPlaces(stages);
    for (const Slot slot : {kVertex, kFragment}) {
        if (!stages[slot]) continue;
        // The driver has only the constant block of the given shader.
        if (copies.stages[slot]->constantUboRegisters > stages[slot]->constantUboRegisters)
            return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED,
                              "the %s stage needs %u vectors of constants in memory, of at most %u",
                              sl::stageName(stages[slot]),
                              copies.stages[slot]->constantUboRegisters,
                              stages[slot]->constantUboRegisters);
        _ztSetUniformStageType(stages[slot]);
    }
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkPipelineStages(const Stages& stages, ztPROGRAM_STATE* state) {
    TZC_TRY(checkVersions(stages));
    TZC_TRY(checkLinkerForAllStages());
    uint32_t robustFlag;
    TZC_TRY(findRobustFlag(stages, &robustFlag));
    const uint32_t flags = kPipelineFlags | robustFlag | dual16Flag(stages[kFragment]);
    Copies copies;
    TZC_TRY(copies.make(stages));
    Link link(copies.stages, flags, Link::Kind::kPipeline);
    TZC_TRY(link.connectStages());
    if (state) TZC_TRY(link.linkThroughNur(state));
    copies.tellPlaces(stages);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztLinkProgram(int32_t count, ztSHADER** shaders, uint32_t flags,
                       const uint32_t* dual16HighPrecision, ztPROGRAM_STATE* state) {
    ignoreGarbage(state);
    Stages stages{};
    TZC_TRY(_ztClassifyProgramStages(count, shaders, stages));
    uint32_t* options = ztGetOptimizerOption();
    uint32_t& highPrecision = options[ztOPTION_DUAL16_HIGHP];
    // Links side by side, with the same, write nothing.
    if (dual16HighPrecision && !options[ztOPTION_DUAL16_HIGHP_GIVEN] &&
        highPrecision != *dual16HighPrecision)
        highPrecision = *dual16HighPrecision;
    if (stages[kCompute]) return linkCompute(stages, flags, state);
    if (!hasMiddleStages(stages))
        return ztLinkShaders(stages[kVertex], stages[kFragment], flags, state);
    return emptiedOnFailure(state, _ztLinkMultiStageProgram(stages, flags, state));
}

ztSTATUS ztLinkShaders(ztSHADER* vertex, ztSHADER* fragment, uint32_t flags,
                       ztPROGRAM_STATE* state) {
    TZC_TRY(checkStage(vertex, kVertex));
    TZC_TRY(checkStage(fragment, kFragment));
    ignoreGarbage(state);
    Stages stages{};
    stages[kVertex] = vertex;
    stages[kFragment] = fragment;
    const LinkOptions options(flags);
    dumpIncoming(vertex, "Incoming Vertex Shader");
    dumpIncoming(fragment, "Incoming Fragment Shader");
    TZC_TRY(checkVersions(stages));
    if (!vertex && !fragment)
        return TZC_REFUSE(ztSTATUS_STAGES_NOT_LINKABLE, "the program has no stages");
    return emptiedOnFailure(state, linkGraphics(stages, flags, state));
}

ztSTATUS ztLinkKernel(ztSHADER* kernel, uint32_t flags, ztPROGRAM_STATE* state) {
    ignoreGarbage(state);
    if (!kernel) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no kernel to link");
    TZC_TRY(checkStage(kernel, kCompute));
    if (kernel->type == ztSHADER_TYPE_COMPUTE)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "ztLinkKernel takes a compute shader for a kernel, and gives its work "
                 "groups no shared memory of their own, as ztLinkProgram does");
    const LinkOptions options(flags);
    dumpIncoming(kernel, "Incoming Shader");
    Stages stages{};
    stages[kCompute] = kernel;
    warnOfFlags(stages, flags);
    Link link(stages, flags, Link::Kind::kKernel);
    TZC_TRY(link.prepare());
    TZC_TRY(link.optimize());
    // What a front end has set behind ztSHADER_LoadKernel would keep a saved kernel from loading.
    kernel->maxKernelFunctionArgs = 0;
    // NUR has passes for the next two: hwpass/middle/images.cpp, which runs on the driver's NUR
    // path alone, and TZC_MCPREPROC.
    if ((flags & ztLINK_PAIR_IMAGE_SAMPLERS) && !ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH])
        TZC_TRY(_ztLinkPairImageSamplers(kernel, flags));
    if (!link.takesNewLinker() && (flags & ztLINK_MULTI_GPU) && chipHas(TZC_HW_MULTI_GPU))
        TZC_TRY(_ztLinkOffsetWorkGroupId(kernel));
    TZC_TRY(link.buildTrees());
    if (state) TZC_TRY(fillState(link, stages, state));
    markLinked(stages);
    return ztSTATUS_OK;
}

ztSTATUS ztLinkProgramPipeline(int32_t count, ztSHADER** shaders, ztPROGRAM_STATE* state) {
    ignoreGarbage(state);
    Stages stages{};
    TZC_TRY(_ztClassifyProgramStages(count, shaders, stages));
    for (const ztSHADER* shader : present(stages)) {
        if (!state || shader->flags & ztSHADER_FLAG_LINKED) continue;
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s stage of the pipeline was never linked by itself, which gives "
                 "its inputs and uniforms their places",
                 sl::stageName(shader));
    }
    if (stages[kCompute]) return ztSTATUS_OK;  // it is alone, and was linked whole
    const LinkOptions options(wordsOfPipeline(stages));
    return emptiedOnFailure(state, hasMiddleStages(stages) ? _ztLinkPipelineStages(stages, state)
                                                           : _ztLinkPipelinePair(stages, state));
}
