// The two passes that link libraries, and the walk over a link table that both use. An entry of the
// table says for what a library is to be linked, such as all calls of intrinsic functions. The
// rules for that collect the instructions that want a function, give the name of each one's, and
// put the call in their place. After a link the shader has new functions, and indexed operands that
// its level may no longer allow.
#include "builtins/nur_link/link.h"

#include <cstring>

#include "builtins/library/nur_library.h"
#include "builtins/library/sources.h"
#include "builtins/passes.h"
#include "config/chip.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "lower/array_access.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "opt/common/trace.h"
#include "support/dumper.h"
#include "support/refuse.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

constexpr uint32_t kLinkLevels = TZC_PASS_LEVEL_HIGH | TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW |
                                 TZC_PASS_LEVEL_MACHINE | TZC_PASS_LEVEL_CODEGEN;
constexpr uint32_t kSpoiledByLink =
    TZC_PASS_SPOILS_CALL_GRAPH | TZC_PASS_SPOILS_CFG | TZC_PASS_SPOILS_DU_CHAINS;

bool isGraphicsStage(uint32_t kind) {
    return kind == NUR_SHADER_VERTEX || kind == NUR_SHADER_FRAGMENT || kind == NUR_SHADER_TC ||
           kind == NUR_SHADER_TE || kind == NUR_SHADER_GEOMETRY;
}

TZC_ERR getLibraryWith(const char* name, const TZC_LIB_LINK_CONTEXT& context,
                       NUR_Shader** outLibrary) {
    *outLibrary = context.entry->library;
    if (context.source == TZC_LIB_LINK_FROM_ENTRY) return TZC_OK;
    return tzcGetNurIntrinsicFunction(context.hw, context.mm,
                                      context.source == TZC_LIB_LINK_FROM_OPENCL,
                                      isGraphicsStage(context.shader->kind), name, outLibrary);
}

TZC_ERR refuseWithoutLibrary(const LinkRequest& request, const char* name) {
    constexpr const char* kNeeded =
        "the built-in one needs ztInitGLSLCaps and the driver's own compiler";
    const bool isCall = request.inst && request.inst->opcode == NUR_OP_INTRINSIC;
    if (isCall)
        return TZC_REFUSE(TZC_ERR_LIBRARY_UNAVAILABLE,
                          "no library has '%s', which the code calls by the NUR_INTRIN_ number %u; "
                          "%s",
                          name, request.inst->src[0]->intrinsic, kNeeded);
    return TZC_REFUSE(TZC_ERR_LIBRARY_UNAVAILABLE,
                      "no library has '%s', which this chip needs here, as for some formats of "
                      "images; %s",
                      name, kNeeded);
}

TZC_ERR runRules(const LinkRules& rules, const TZC_LIB_LINK_CONTEXT& context, bool& isChanged) {
    if (!context.entry->library && context.source == TZC_LIB_LINK_FROM_ENTRY) return TZC_OK;
    Vector<LinkRequest> requests(context.mm);
    TZC_TRY(rules.collect(context, requests));
    // A shader may bring its own version of a driver's function. One that is called like a function
    // of the built-in library is only its namesake.
    const bool prefersOwn = context.source == TZC_LIB_LINK_FROM_ENTRY;
    Importer importer(context.shader, context.mm, prefersOwn);
    for (const LinkRequest& request : requests) {
        const FunctionName formed =
            rules.nameFor ? rules.nameFor(context, request) : FunctionName();
        const char* name = rules.nameFor ? formed.text : context.entry->point.name;
        if (!name)
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "the request has a library, and no name of a function for its link "
                              "point");
        NUR_Shader* library;
        NUR_Function* function;
        TZC_ERR err = getLibraryWith(name, context, &library);
        // Without an error or a library, the driver's compiler has not made any. The instructions
        // stay as they are, and a later pass refuses them.
        if (!err && !library) return TZC_OK;
        if (!err) err = importer.getFunction(library, name, &function);
        if (err == TZC_ERR_LIBRARY_UNAVAILABLE) return refuseWithoutLibrary(request, name);
        TZC_TRY(err);
        isChanged = true;
        TZC_TRY(rules.patch(context, request, function));
    }
    return TZC_OK;
}

TZC_ERR linkPoint(const TZC_LIB_LINK_CONTEXT& context, bool& isChanged) {
    const TZC_LIB_LINK_POINT& point = context.entry->point;
    switch (point.kind) {
        case TZC_LIB_LINK_IMAGE_FORMATS:
            TZC_TRY(tzcLinkBindImageFormats(context.shader, &point));
            [[fallthrough]];
        case TZC_LIB_LINK_INTRINSICS:
            return runRules(kIntrinsicRules, context, isChanged);
        case TZC_LIB_LINK_LAYERS:
            return runRules(kLayerRules, context, isChanged);
        case TZC_LIB_LINK_TEXEL_FETCH:
            return runRules(kTexelFetchRules, context, isChanged);
        case TZC_LIB_LINK_FACE_SELECT:
            isChanged = true;
            return tzcLinkFixFrontFacingSelect(context.shader);
        case TZC_LIB_LINK_FACE_TRUE:
            isChanged = true;
            return tzcLinkFixFrontFacingTrue(context.shader);
        case TZC_LIB_LINK_RESOURCE_VALUE:
            isChanged = true;
            return tzcLinkSetResourceValue(&point, context.shader);
        default:
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "the request has a library for a link point of the kind %u, which "
                              "there is not",
                              point.kind);
    }
}

// The copied functions may index operands. Below NUR_LEVEL_HIGH_LOWERED the lowering to the middle
// level still sees to those; from there on nothing would.
TZC_ERR finishLink(const TZC_HW_CONFIG* hw, NUR_Shader* shader, bool isChanged,
                   uint32_t* outChanged) {
    uint32_t isLowered = false;
    if (shader->level >= NUR_LEVEL_HIGH_LOWERED)
        TZC_TRY(tzcLOWER_LowerAttrAndArrayAccess(shader, hw, &isLowered));
    if (!isChanged && !isLowered) return TZC_OK;
    if (outChanged) *outChanged = true;
    dumpIfAsked(shader, "Shader after linking library");
    return TZC_OK;
}

// ---- the intrinsic library

// On some chips the invocations of a work group take turns with atomics. For that the library must
// know the invocation's index, which GLSL cannot name in a library, as that is of no stage. So
// text/glsl/atomics.glsl reads an input of its own, glLocalinvocationIndex, in _kex_getLocalID().
// Here the index takes that input's place. Outside a work group it is 0.
TZC_ERR replaceLocalIndex(NUR_Shader* shader) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        NUR_Symbol* input = inst->opcode == NUR_OP_MOV ? variableIn(inst->src[0]) : nullptr;
        if (!input || !isInputOrOutput(input) ||
            std::strcmp(textAt(shader, input->nameId), "glLocalinvocationIndex") ||
            !NUR_FunctionName_MatchPrefix(nameOfFunction(functionOf(inst)), "_kex_getLocalID"))
            continue;
        Value index = 0;
        if (shader->kind == NUR_SHADER_COMPUTE) {
            NUR_Symbol* id;  // from which the index is computed; the shader may not use it yet
            TZC_TRY(
                useBuiltinInput(shader, NUR_NAME_GL_LOCAL_INVOCATION_ID, NUR_TYPE_UINT_X4, &id));
            TZC_TRY(NUR_Shader_GenLocalInvocationIndex(shader, functionOf(inst), input, inst,
                                                       /*reuseRegister=*/true));
            index = Value(NUR_Shader_FindVirRegSymbol(shader, input->firstVirReg), NUR_TYPE_UINT);
        }
        input->flags |= NUR_SYMFLAG_UNUSED;
        index.storeIn(inst->src[0]);
        dumpIfAsked(shader, "Shader after glLocalinvocationIndex replacement");
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcLinkLibFunctions(const TZC_HW_CONFIG* hw, TZC_MM* mm, NUR_Shader* shader,
                            const TZC_LIB_LINK_TABLE* table, uint32_t* outChanged) {
    if (outChanged) *outChanged = false;
    if (!table) return TZC_OK;
    bool isChanged = false;
    for (const TZC_LIB_LINK_ENTRY& entry : std::span(table->entries, table->count)) {
        if (entry.pointCount) TZC_TRY(linkPoint({shader, &entry, hw, mm}, isChanged));
    }
    return finishLink(hw, shader, isChanged, outChanged);
}

void TZC_LINKLIB_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = kLinkLevels;
}

uint32_t TZC_LINKLIB_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_LINKLIB_Perform(TZC_PASS_WORKER* worker) {
    uint32_t isChanged;
    TZC_TRY(tzcLinkLibFunctions(hwConfigOf(worker), worker->mm, shaderOf(worker),
                                worker->compileParam->libraryLinks, &isChanged));
    if (!isChanged) return TZC_OK;
    report(worker, kSpoiledByLink);
    auto* data = static_cast<TZC_LINKLIB_PASS_DATA*>(worker->passData);
    if (data && data->reportsChanges) data->hasLinked = true;
    return TZC_OK;
}

void TZC_LINKINTLIB_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    TZC_LINKLIB_GetPassProp(property, passData);
    property->optionKind = TZC_OPTION_LINKINTLIB;
}

uint32_t TZC_LINKINTLIB_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_LINKINTLIB_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    dumpIfAsked(shader, "Before link internal lib functions");
    const bool isOpenCl = worker->compileParam->clientApi == NUR_CLIENT_CL;
    const bool hasVision = isOpenCl && ztGetOptimizerOption()[ztOPTION_CL_PACKED_BASIC_TYPE];
    // A kernel with packed types needs the lowering in finishLink() even without a call.
    if (!hw->privateData || !usesFullLinker(hw) ||
        !(hasVision || tzcShaderHasIntrinsicCalls(shader)))
        return TZC_OK;

    TZC_LIB_LINK_ENTRY entry = {.linkLevel = NUR_LEVEL_MIDDLE, .pointCount = 1};
    entry.point.kind = TZC_LIB_LINK_INTRINSICS;
    entry.point.linkImages = worker->passData ? *static_cast<uint32_t*>(worker->passData) : 1;
    const auto source = isOpenCl ? TZC_LIB_LINK_FROM_OPENCL : TZC_LIB_LINK_FROM_GLSL;
    bool hasLinked = false;
    uint32_t isChanged = false;
    TZC_TRY(runRules(kIntrinsicRules, {shader, &entry, hw, worker->mm, source}, hasLinked));
    TZC_TRY(finishLink(hw, shader, hasLinked, &isChanged));
    if (!isChanged) return TZC_OK;
    report(worker, kSpoiledByLink);
    return !isOpenCl && needsAtomicsPatch(hw->caps) ? replaceLocalIndex(shader) : TZC_OK;
}
