// An instruction names its texture or image, so a function that gets one as an argument must be
// inlined; and so must its callers, which may have got it the same way.
//
// Two questions are answered here. TZC_MARKTEXFUNC marks such functions, whenever the inliner is
// about to run. But some cannot wait for that: before images meet their samplers and library
// functions, the pipeline asks needsOpenResource(), and if so runs the inliner early. A resource is
// *open* as long as it is an argument, and only the callers know which one it is.
#include "hwpass/must_inline.h"

#include "analysis/call_graph.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

TZC_ERR tzc::markForInlining(TZC_PASS_WORKER* worker,
                             bool (*needsIt)(const TZC_PASS_WORKER*, NUR_Inst*)) {
    // The flag cannot tell who has been visited: front ends set it too.
    Set<NUR_Function*> marked(worker->mm);
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        if (function->flags & NUR_FUNCFLAG_MAIN) continue;
        for (NUR_Inst* inst : instsOf(function)) {
            if (!needsIt(worker, inst)) continue;
            TZC_TRY(marked.set(function));
            break;
        }
    }
    if (marked.empty()) return TZC_OK;

    TZC_TRY(require(worker, TZC_PASS_NEEDS_CALL_GRAPH));
    for (uint32_t i = 0; i < marked.size(); ++i) {
        NUR_Function* function = marked.begin()[i].key;
        function->flags |= NUR_FUNCFLAG_INLINE;
        if (!function->callNode) continue;  // nothing calls it, and it has left the shader
        TZC_ERR err = TZC_OK;
        forEachCallOf(function->callNode, [&](const NUR_Inst* call) {
            NUR_Function* caller = functionOf(call);
            if (!err && !(caller->flags & NUR_FUNCFLAG_MAIN)) err = marked.set(caller);
        });
        TZC_TRY(err);
    }
    return TZC_OK;
}

// The texture or image that the instruction uses; null when it uses none.
static const NUR_Operand* resourceOf(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (takesImage(opcode) || nurOpcodeIsTextureSample(opcode) || queriesSampler(opcode)) {
        return sourceAt(inst, 0);
    }
    // An INTRINSIC calls a library function: source 0 says which one, source 1 has its arguments.
    if (opcode != NUR_OP_INTRINSIC || !isOfKind(sourceAt(inst, 1), NUR_OPND_PARAMETERS)) {
        return nullptr;
    }
    const auto args = argsOf(inst->src[1]->parameters);
    const uint32_t kind = args.empty() ? NUR_TYPEKIND_VOID + 0u : typeInfo(args[0]).kind;
    return kind >= NUR_TYPEKIND_SAMPLER && kind <= NUR_TYPEKIND_IMAGE_T ? args[0] : nullptr;
}

// ---- open resources

// Whether the variable stands for a texture and a sampler together, one of which is open. Such a
// variable has no register.
static bool isOpenPair(NUR_Shader* shader, const NUR_Symbol* pair) {
    if (!pair || pair->kind != NUR_SYM_VARIABLE || !(pair->flags & NUR_SYMFLAG_NO_VIRREG))
        return false;
    const auto isOpen = [](const NUR_Symbol* half) { return half && !hasUniform(half); };
    return isOpen(NUR_Symbol_GetSeparateImage(shader, pair)) ||
           isOpen(NUR_Symbol_GetSeparateSampler(shader, pair));
}

// Whether the instruction calls a library function for an open texture or image. Which function it
// is depends on an image's format, and none can take a texture from a register.
static bool callsForOpenResource(const NUR_Inst* inst) {
    const NUR_Operand* resource = inst->opcode == NUR_OP_INTRINSIC ? resourceOf(inst) : nullptr;
    return symbolIn(resource) && !hasUniform(resource->symbol) &&
           !(resource->symbol->flags & NUR_SYMFLAG_NO_VIRREG);
}

bool tzc::needsOpenResource(NUR_Shader* shader) {
    if (shader->clientKind != NUR_CLIENT_VK) return false;  // only Vulkan has pairs and intrinsics
    for (NUR_Function* function : functionsOf(shader)) {
        if (function->flags & NUR_FUNCFLAG_MAIN) continue;
        for (NUR_Inst* inst : instsOf(function)) {
            if (callsForOpenResource(inst)) return true;
            for (const NUR_Operand* source : AllSources(inst))
                if (isOpenPair(shader, symbolIn(source))) return true;
        }
    }
    return false;
}

// ---- TZC_MARKTEXFUNC

// Whether the function must be inlined for this instruction. Most textures and images have symbols
// of their own kinds, and count here though they may be no arguments. To inline too much makes
// longer code, and never wrong code.
static bool usesResource(const TZC_PASS_WORKER*, NUR_Inst* inst) {
    const NUR_Operand* resource = resourceOf(inst);
    return resource && !(symbolIn(resource) && resource->symbol->kind == NUR_SYM_UNIFORM);
}

void TZC_MARKTEXFUNC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
}

uint32_t TZC_MARKTEXFUNC_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_MARKTEXFUNC_Perform(TZC_PASS_WORKER* worker) {
    return markForInlining(worker, usesResource);
}
