// The pipeline reads from top to bottom: a stretch of passes for each step from one level to the
// next, and between them the places at which libraries are linked. Whether a pass has work is its
// own business, and that of its options.
#include "driver/compile.h"

#include "builtins/passes.h"
#include "codegen/mcode/gen.h"
#include "codegen/passes.h"
#include "config/chip.h"
#include "driver/earlier_compile.h"
#include "driver/output_checks.h"
#include "driver/primitive_checks.h"
#include "driver/vertex_checks.h"
#include "hwpass/must_inline.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "lower/high/expand.h"
#include "lower/high/patterns.h"
#include "lower/passes.h"
#include "nur/code/group_place.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "opt/common/code.h"
#include "opt/passes.h"
#include "profile/passes.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

bool accessesArrays(const NUR_Shader* shader) {
    return anyInst(shader, [](const NUR_Inst* inst) {
        return mayTouchArray(inst) || inst->opcode == NUR_OP_MOVA;
    });
}

// After the first failure no pass runs, and the shader keeps its level.
class Pipeline {
  public:
    explicit Pipeline(TZC_SHADER_PASS_MANAGER* pm)
        : pm_(pm),
          request_(pm->compileParam),
          shader_(request_->shader),
          linkLevel_(libraryLevelOf(request_)) {}

    TZC_ERR compile(TZC_SHADER_EXECUTABLE_PROFILE* sep, uint32_t standalone);

  private:
    void tidyUp();
    void expand();
    void inlineOpenResources();
    void highToMiddle();
    void linkAtMiddle();
    void middleToLow();
    void lowToMachine();
    void generateCode();
    void allocateRegisters();
    TZC_ERR refuseWithoutCode() const;
    TZC_ERR checkProfile() const;

    // A pass that runs in two places may have options for each, such as -CFO0 and -CFO1.
    static constexpr uint32_t kSecondOptions = 1;

    void run(const Pass& pass, uint32_t instance = 0, void* data = nullptr) {
        if (!err_) err_ = runPass(pm_, pass, instance, data);
    }
    // Gives back what the pass has made of its data.
    template <class Data>
    Data runWith(const Pass& pass, Data data, uint32_t instance = 0) {
        run(pass, instance, &data);
        return data;
    }
    void inlineCalls(const TZC_IL_PASS_DATA& data);
    void initVariables();
    void propagateCopies(uint32_t flags);
    // When the shader stands at the level, begins the stretch of passes that may run there, and
    // links the libraries that the request has for it.
    void linkIfAt(uint32_t level, uint32_t passLevel);

    bool isAt(uint32_t level) const { return !err_ && shader_->level == level; }
    void reach(uint32_t level) {
        if (!err_) shader_->level = level;
    }
    uint32_t allocatesRegisters() const { return pm_->options->ra.on; }

    TZC_SHADER_PASS_MANAGER* pm_;
    TZC_COMPILE_PARAM* request_;
    NUR_Shader* shader_;
    uint32_t linkLevel_;
    bool hasPropagated_ = false;
    TZC_ERR err_ = TZC_OK;
};

TZC_ERR Pipeline::compile(TZC_SHADER_EXECUTABLE_PROFILE* sep, uint32_t standalone) {
    const uint32_t target = tzcGetTargetShaderLevelFromCompileFlags(request_);
    if (!pm_->level) tidyUp();

    linkIfAt(NUR_LEVEL_HIGH, TZC_PASS_LEVEL_HIGH);
    if (target >= NUR_LEVEL_HIGH_EXPANDED && isAt(NUR_LEVEL_HIGH)) expand();
    linkIfAt(NUR_LEVEL_HIGH_EXPANDED, TZC_PASS_LEVEL_HIGH);
    if (sep) run(TZC_PASS(TZC_IOLAYOUT));
    linkIfAt(NUR_LEVEL_HIGH_LOWERED, TZC_PASS_LEVEL_MIDDLE);
    if (target >= NUR_LEVEL_MIDDLE &&
        (isAt(NUR_LEVEL_HIGH_EXPANDED) || isAt(NUR_LEVEL_HIGH_LOWERED)))
        highToMiddle();
    if (isAt(NUR_LEVEL_MIDDLE)) linkAtMiddle();
    if (sep) run(TZC_PASS(TZC_IOPACK));
    linkIfAt(NUR_LEVEL_MIDDLE_LOWERED, TZC_PASS_LEVEL_LOW);
    if (target >= NUR_LEVEL_LOW && (isAt(NUR_LEVEL_MIDDLE) || isAt(NUR_LEVEL_MIDDLE_LOWERED)))
        middleToLow();
    linkIfAt(NUR_LEVEL_LOW, TZC_PASS_LEVEL_LOW);
    linkIfAt(NUR_LEVEL_LOW_LOWERED, TZC_PASS_LEVEL_MACHINE);
    if (target >= NUR_LEVEL_MACHINE && (isAt(NUR_LEVEL_LOW) || isAt(NUR_LEVEL_LOW_LOWERED))) {
        lowToMachine();
        // The stages of a program have no profile before they have met.
        if (sep) run(TZC_PASS(TZC_STAGEUBO));
    }
    linkIfAt(NUR_LEVEL_MACHINE, TZC_PASS_LEVEL_MACHINE);
    if (isAt(NUR_LEVEL_MACHINE) && request_->compileFlags & TZC_COMPILE_CODEGEN) {
        if (sep) err_ = checkProfile();
        generateCode();
        if (sep) runWith(TZC_PASS(TZC_SEPGEN), TZC_SEPGEN_PASS_DATA{sep, standalone});
    } else if (!err_ && (sep || request_->compileFlags & TZC_COMPILE_CODEGEN)) {
        err_ = refuseWithoutCode();
    }
    TZC_TRY(err_);
    noteCompile(shader_, request_->systemContext->hwConfig->caps);

    // The profile is good with or without what this adds.
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_LAST);
    (void)runPass(pm_, TZC_PASS(TZC_SEPPOST), /*instance=*/0, sep);
    return TZC_OK;
}

void Pipeline::linkIfAt(uint32_t level, uint32_t passLevel) {
    if (!isAt(level)) return;
    tzcPM_SetPassLevel(pm_, passLevel);
    if (level == linkLevel_) run(TZC_PASS(TZC_LINKLIB));
}

void Pipeline::inlineCalls(const TZC_IL_PASS_DATA& data) {
    runWith(TZC_PASS(TZC_IL), data);
}

// This needs the chains between definitions and uses, as copy propagation does. Without the joints
// they would get too long.
void Pipeline::initVariables() {
    run(TZC_PASS(TZC_JOINTS));
    run(TZC_PASS(TZC_VARINIT));
}

void Pipeline::propagateCopies(uint32_t flags) {
    run(TZC_PASS(TZC_JOINTS));
    runWith(TZC_PASS(TZC_CPP), TZC_CPP_PASS_DATA{.flags = flags, .global = 1});
}

TZC_ERR Pipeline::refuseWithoutCode() const {
    if (!shader_->level || shader_->level > NUR_LEVEL_MACHINE) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the %s stage has no NUR_LEVEL; nurShaderSetLevel gives it one",
                          stageName(shader_));
    }
    return tzc::refuseWithoutCode(request_->compileFlags);
}

TZC_ERR refuseLevel(const NUR_Shader* shader) {
    if (compiledFor(shader).isKnown)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the %s stage was compiled up to a level, and has got inputs, outputs or "
                          "code since that are not as far",
                          stageName(shader));
    return TZC_REFUSE(
        TZC_ERR_INVALID_ARGUMENT,
        "the %s stage has the level %u, and was not compiled that far: that of a front end has %s",
        stageName(shader), shader->level,
        shader->clientKind == NUR_CLIENT_VK ? "NUR_LEVEL_HIGH" : "NUR_LEVEL_HIGH_EXPANDED");
}

// Whether the shader was compiled as far as its level says: then the inputs and outputs of one for
// Vulkan have got their registers, functions such as normalize have become instructions, and main
// just ends.
TZC_ERR checkLevel(const NUR_Shader* shader) {
    if (shader->clientKind != NUR_CLIENT_VK && shader->level == NUR_LEVEL_HIGH)
        return TZC_REFUSE(
            TZC_ERR_INVALID_ARGUMENT,
            "the %s stage has NUR_LEVEL_HIGH, which only those of NUR_CLIENT_VK have: "
            "others come with NUR_LEVEL_HIGH_EXPANDED",
            stageName(shader));
    const NUR_Inst* last = shader->mainFunction ? lastInst(shader->mainFunction) : nullptr;
    if ((shader->level >= NUR_LEVEL_MIDDLE && anyInst(shader, isLoweredFunction)) ||
        (shader->level >= NUR_LEVEL_LOW && last && last->opcode == NUR_OP_RET))
        return refuseLevel(shader);
    if (shader->clientKind != NUR_CLIENT_VK || shader->level <= NUR_LEVEL_HIGH) return TZC_OK;
    for (const NUR_IdList* list : {&shader->attributes, &shader->outputs}) {
        for (const uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader, id);
            if (symbol->flags & NUR_SYMFLAG_NEEDS_EXPANSION && firstRegOf(symbol) == NUR_NONE)
                return refuseLevel(shader);
        }
    }
    return TZC_OK;
}

// They may have been meant for the fragment stage that is built beside this one.
static void warnOfFragmentSettings(const NUR_Shader* shader) {
    const bool hasAny = shader->isEarlyFragTest || shader->flags & NUR_SHADERFLAG_SAMPLE_RATE;
    if (!hasAny || shader->kind == NUR_SHADER_FRAGMENT || shader->kind == NUR_SHADER_LIBRARY)
        return;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "the %s stage has %s, as only a fragment stage may",
             stageName(shader),
             shader->isEarlyFragTest ? "an early test of fragments" : "NUR_SHADERFLAG_SAMPLE_RATE");
}

// The early test takes the depth that the fragment has by its place, and what the code writes comes
// too late.
static void warnOfLateDepth(const NUR_Shader* shader) {
    if (!shader->isEarlyFragTest) return;
    for (const uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* output = symbolAt(shader, id);
        if (isNamed(output, NUR_NAME_GL_FRAG_DEPTH) && isWritten(shader, output))
            TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                     "the %s stage writes '%s', which the early test of fragments that it asks for "
                     "does not see",
                     stageName(shader), nameOf(output));
    }
}

// Once, though a program's stages come here for each of their levels.
void Pipeline::tidyUp() {
    err_ = checkLevel(shader_);
    if (isAt(NUR_LEVEL_HIGH_EXPANDED) && shader_->clientKind != NUR_CLIENT_VK)
        err_ = checkExpandedSymbols(shader_);
    if (!err_) err_ = checkEarlierCompile(shader_, request_);
    // By this flag passes know it, and a front end may have written others over it.
    for (NUR_Function* function : functionsOf(shader_)) {
        function->flags &= ~NUR_FUNCFLAG_MAIN;
        if (function == shader_->mainFunction) function->flags |= NUR_FUNCFLAG_MAIN;
    }
    warnOfFragmentSettings(shader_);
    warnOfLateDepth(shader_);
    warnOfLostBuiltins(shader_);
    markGroupPlace(shader_);
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_FIRST);
    run(TZC_PASS(TZC_MOVFOLD));
    run(TZC_PASS(TZC_REMOVENOP));
}

void Pipeline::expand() {
    run(TZC_PASS(TZC_HLEXPAND));
    reach(NUR_LEVEL_HIGH_EXPANDED);
}

// Images are combined with samplers and given their library functions later on, whatever the
// options say of inlining. Then what was an argument must be named where it is used.
void Pipeline::inlineOpenResources() {
    if (err_ || !needsOpenResource(shader_)) return;
    run(TZC_PASS(TZC_MARKTEXFUNC));
    inlineCalls({.runNumber = 3, .onlyForced = 1, .mustRun = 1});
    propagateCopies(0);
}

void Pipeline::highToMiddle() {
    run(TZC_PASS(TZC_HL2ML));
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_MIDDLE);
    run(TZC_PASS(TZC_SYMUSAGE));
    run(TZC_PASS(TZC_TEXLODEXPAND));
    run(TZC_PASS(TZC_ATOMPATCH));
    if (!(shader_->flags & NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS)) {
        inlineOpenResources();
        const uint32_t linksImages = 0;
        runWith(TZC_PASS(TZC_LINKINTLIB), linksImages);
        inlineCalls({.runNumber = 0});
        run(TZC_PASS(TZC_TEMPFOLD));
        // Code with arrays becomes shorter if its copies go before it is lowered. What is left of
        // other moves goes at the low level, where chains are built anyway.
        hasPropagated_ = accessesArrays(shader_);
        if (hasPropagated_) {
            initVariables();
            propagateCopies(0);
        }
        run(TZC_PASS(TZC_SIMP));
    }
    run(TZC_PASS(TZC_COMBSAMPLER));
    reach(NUR_LEVEL_MIDDLE);
    if (err_) return;
    warnOfUnwritten(shader_);
    markUnwritten(shader_);
}

void Pipeline::linkAtMiddle() {
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_MIDDLE);
    if (linkLevel_ == NUR_LEVEL_MIDDLE) {
        const bool cleansUp = request_->compileFlags & TZC_COMPILE_CLEANUP_BEFORE_LINK;
        if (cleansUp) {
            run(TZC_PASS(TZC_LINKINTLIB));
            run(TZC_PASS(TZC_MARKTEXFUNC));
            inlineCalls({.runNumber = 1, .onlyForced = 1});
            run(TZC_PASS(TZC_VINSTCONV));
            propagateCopies(0);
        }
        if (runWith(TZC_PASS(TZC_LINKLIB), TZC_LINKLIB_PASS_DATA{cleansUp}).hasLinked) {
            run(TZC_PASS(TZC_MARKTEXFUNC));
            inlineCalls({.runNumber = 2, .onlyForced = 1});
            run(TZC_PASS(TZC_VINSTCONV));
            initVariables();
            propagateCopies(TZC_CPP_KEEP_MULTISAMPLE_TYPE);
        }
    }
    run(TZC_PASS(TZC_LINKINTLIB));
}

void Pipeline::middleToLow() {
    runWith(TZC_PASS(TZC_LOWERM2L), allocatesRegisters());
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_LOW);
    run(TZC_PASS(TZC_INSTUSAGE));
    // Some functions must be inlined, whatever the options say.
    const uint32_t mustInline = runWith(TZC_PASS(TZC_LLPREPROC), uint32_t{0});
    inlineCalls({.runNumber = 3, .fitsStack = mustInline, .mustRun = mustInline});
    run(TZC_PASS(TZC_TABLES));
    // A jump over a jump would hide where a loop tests, and one with a known condition what it
    // tests.
    run(TZC_PASS(TZC_CFO));
    run(TZC_PASS(TZC_JOINTS));
    run(TZC_PASS(TZC_SCPP));
    // Kernels count by `MOV t, i` and `ADD i, t, 1`. TZC_LOOP knows a counter by `ADD i, i, 1`.
    if (!hasPropagated_ && isOpenClKernel(shader_)) propagateCopies(0);
    run(TZC_PASS(TZC_LOOP));
    run(TZC_PASS(TZC_CFO));
    run(TZC_PASS(TZC_VINSTCONV));
    run(TZC_PASS(TZC_CPF));
    run(TZC_PASS(TZC_SIMP));
    if (allocatesRegisters()) run(TZC_PASS(TZC_JOINLOADS));
    initVariables();
    propagateCopies(TZC_CPP_FROM_OUTPUT_PARAMETERS);
    run(TZC_PASS(TZC_PAOPT));
    run(TZC_PASS(TZC_SCL));
    run(TZC_PASS(TZC_PH));
    run(TZC_PASS(TZC_LCSE));
    run(TZC_PASS(TZC_DCE));
    run(TZC_PASS(TZC_CFO), kSecondOptions);
    run(TZC_PASS(TZC_ADJPRECISION));
    run(TZC_PASS(TZC_VEC));
    run(TZC_PASS(TZC_OOBCHECK));
    run(TZC_PASS(TZC_POINTSIZE));
    run(TZC_PASS(TZC_CPF));
    // Such as a sum with the counter of an unrolled loop, where that is 0. The vectorizer joins it
    // with those of the other rounds while it is a sum.
    run(TZC_PASS(TZC_SIMP));
    // A quotient and its remainder, or two quotients by one divisor, share most steps.
    if (runWith(TZC_PASS(TZC_LOWERM2LDIVMOD), TZC_LOWERM2LDIVMOD_PASS_DATA{allocatesRegisters()})
            .hasDivided) {
        run(TZC_PASS(TZC_LCSE));
        // The reciprocal of a divisor that does not change
        runWith(TZC_PASS(TZC_LOOP), TZC_LOOP_PASS_DATA{TZC_LOOP_OPT_HOISTING});
    }
    reach(NUR_LEVEL_LOW);
    if (!err_ && shader_->kind == NUR_SHADER_GEOMETRY) warnOfVertexCount(shader_);
}

void Pipeline::lowToMachine() {
    run(TZC_PASS(TZC_LL2MC));
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_MACHINE);
    if (usesFullLinker(request_->systemContext->hwConfig)) {
        // Integers are computed channel by channel from here on. Some channels then turn out to be
        // moves: of `ADD t.xy, a, {0, 4}`, x adds 0.
        run(TZC_PASS(TZC_SIMP));
        run(TZC_PASS(TZC_MCPREPROC));
        run(TZC_PASS(TZC_SPECIALHWPATCH));
        run(TZC_PASS(TZC_DUAL16));
        run(TZC_PASS(TZC_CONST2IMM));
        run(TZC_PASS(TZC_IMM2UNIFORM));
        run(TZC_PASS(TZC_CLAUBO));
        run(TZC_PASS(TZC_FRAGDEPTHFIX));
        run(TZC_PASS(TZC_INTFRONTFACING));
        runWith(TZC_PASS(TZC_CPP), TZC_CPP_PASS_DATA{.flags = TZC_CPP_FROM_OUTPUT_PARAMETERS},
                kSecondOptions);
        run(TZC_PASS(TZC_DCE), kSecondOptions);
        run(TZC_PASS(TZC_DYNIDXFIX));
    }
    runWith(TZC_PASS(TZC_FCP), allocatesRegisters());
    const uint32_t scalarPatternsOnly = 1;
    runWith(TZC_PASS(TZC_LL2MC), scalarPatternsOnly);
    reach(NUR_LEVEL_MACHINE);
    if (!err_) err_ = checkVerticesRead(shader_, ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES]);
}

void Pipeline::generateCode() {
    if (!err_) err_ = checkHasNoCode(shader_);
    if (!err_ && !shader_->mainFunction)
        err_ = TZC_REFUSE(TZC_ERR_FAILURE, "the %s stage has no function that is called main",
                          stageName(shader_));
    tzcPM_SetPassLevel(pm_, TZC_PASS_LEVEL_CODEGEN);
    // A shader that was copied or loaded since it was lowered has lost this.
    shader_->state->isNewRegAlloc = allocatesRegisters();
    run(TZC_PASS(TZC_CGPREPROC));
    run(TZC_PASS(TZC_CLLOCALIDFIX));
    // The numbers in the checks of addresses may need constant registers.
    const bool hasImmediates =
        tzcHW_HasFeature(request_->systemContext->hwConfig, TZC_HW_IMMEDIATES);
    if (!hasImmediates) run(TZC_PASS(TZC_ROBUSTCHECK));
    run(TZC_PASS(TZC_UA));
    run(TZC_PASS(TZC_READPORTFIX));
    run(TZC_PASS(TZC_IS));
    if (hasImmediates) run(TZC_PASS(TZC_ROBUSTCHECK));
    allocateRegisters();
    run(TZC_PASS(TZC_IS), kSecondOptions);
    run(TZC_PASS(TZC_CGCLEANUP));
    run(TZC_PASS(TZC_GEN));
    run(TZC_PASS(TZC_INSTUSAGE));
}

// A smaller work group leaves each thread more registers. If the allocation fails for want of them,
// the pass says whether a smaller one would help, and the group is cut until it does not fail.
// Where it cannot be cut, the last allocation tells what is short.
void Pipeline::allocateRegisters() {
    while (runWith(TZC_PASS(TZC_RA), uint32_t{0})) {
        err_ = TZC_OK;
        const bool isCut = runWith(TZC_PASS(TZC_CUTWGSIZE), uint32_t{0});
        if (!isCut) return run(TZC_PASS(TZC_RA));
    }
}

// A kernel may leave its size open.
TZC_ERR checkWorkGroup(const NUR_Shader* shader, const ztHW_CAPS& caps) {
    const auto& [x, y, z] = shader->layout.compute.groupSize;
    if (!(x | y | z) && isOpenClKernel(shader)) return TZC_OK;
    const uint64_t size = uint64_t{x} * y * z;
    const uint32_t most = mostInvocations(caps);
    if (size && size <= most) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "a work group of %u x %u x %u has no invocations, or more than %u", x, y, z,
                      most);
}

// What a profile needs, before any time is spent on its code.
TZC_ERR Pipeline::checkProfile() const {
    const TZC_HW_CONFIG* hw = request_->systemContext->hwConfig;
    if (!pm_->options->gen.on || !allocatesRegisters()) {
        return usesFullLinker(hw)
                   ? TZC_REFUSE(TZC_ERR_FAILURE,
                                "TZC_OPTION switches off -RA or -GEN, which make the code")
                   : TZC_REFUSE(TZC_ERR_FAILURE,
                                "code from NUR needs TZC_HW_FULL_LINKER, which the chip's "
                                "description lacks or KD_OPTION takes away");
    }
    if (shader_->kind == NUR_SHADER_TE) warnOfUnknownPatch(shader_);
    return shader_->kind == NUR_SHADER_COMPUTE ? checkWorkGroup(shader_, hw->caps) : TZC_OK;
}

}  // namespace

TZC_ERR tzcRunShaderPassPipeline(TZC_SHADER_PASS_MANAGER* pm, TZC_SHADER_EXECUTABLE_PROFILE* sep,
                                 uint32_t standalone) {
    return Pipeline(pm).compile(sep, standalone);
}

// The first entry names it. A shader may come at an odd level, but stops at even ones only, and
// never goes back.
uint32_t tzc::libraryLevelOf(const TZC_COMPILE_PARAM* request) {
    const TZC_LIB_LINK_TABLE* links = request->libraryLinks;
    const bool hasAny = links && links->count && links->entries;  // else it is refused later
    const uint32_t wanted = hasAny ? links->entries[0].linkLevel : 0;
    if (!wanted) return 0;
    return wanted <= request->shader->level ? request->shader->level : wanted + wanted % 2;
}

uint32_t tzcGetTargetShaderLevelFromCompileFlags(const TZC_COMPILE_PARAM* request) {
    const uint32_t flags = request->compileFlags;
    if (flags & TZC_COMPILE_TO_MACHINE) return NUR_LEVEL_MACHINE;
    if (flags & TZC_COMPILE_TO_LOW) return NUR_LEVEL_LOW;
    if (flags & TZC_COMPILE_TO_MIDDLE) return NUR_LEVEL_MIDDLE;
    return flags & TZC_COMPILE_TO_HIGH ? uint32_t{NUR_LEVEL_HIGH_EXPANDED} : 0;
}

// The flag of the level's stretch, and those of all before it.
uint32_t tzcGetCompileFlagsFromShaderLevel(uint32_t level) {
    return level <= NUR_LEVEL_MACHINE ? (1u << (level + 1) / 2) - 1 : 0;
}
