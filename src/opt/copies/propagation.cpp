// Copy propagation removes moves with the help of the def-use chains. Their readers read the source
// (*forward*, forward.cpp), or who computes the source writes the destination (*backward*,
// backward.cpp):
//
//     MOV  t, a
//     ADD  x, t, 1     becomes   ADD  x, a, 1
//
//     MUL  t, a, b
//     MOV  x, t        becomes   MUL  x, a, b
//
// The move stays where `a` may change before its reader, where something touches `x` before the
// move, and where it changes the value itself.
#include "opt/copies/propagation.h"

#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Searching the ways between two blocks costs too much in larger functions. The limit is lower for
// some applications.
bool isSmallEnough(const NUR_Function* function, uint32_t patchId) {
    constexpr uint32_t kMaxBlocks = 1000;
    return tzcDG_GetNodeCount(&cfgOf(function)->graph) <= kMaxBlocks &&
           instCountOf(function) <= propagationLimit(patchId);
}

TZC_ERR forwardSources(TZC_CPP& cpp, NUR_Inst* inst) {
    for (uint32_t i = inst->srcCount; i-- > 0;) {
        NUR_Operand* source = inst->src[i];
        if (source->kind != NUR_OPND_PARAMETERS) {
            TZC_TRY(TZC_CPP_ForwardOperand(cpp, inst, source, i));
        } else if (inst->opcode == NUR_OP_INTRINSIC) {  // reads its list of arguments itself
            for (uint32_t k = 0; k < source->parameters->count; ++k) {
                if (NUR_Operand* arg = source->parameters->args[k])
                    TZC_TRY(TZC_CPP_ForwardOperand(cpp, inst, arg, k));
            }
        }
    }
    return TZC_OK;
}

TZC_ERR propagate(TZC_CPP& cpp, const NUR_Function* function, uint32_t opts) {
    // Going forward deletes moves anywhere, but never the instruction at hand.
    for (NUR_Inst* inst = firstInst(function); inst;) {
        if (opts & TZC_CPP_OPT_FORWARD && inst->dest && !isEmit(inst))
            TZC_TRY(forwardSources(cpp, inst));
        NUR_Inst* next = inst->next;
        if (opts & TZC_CPP_OPT_BACKWARD && inst->opcode == NUR_OP_MOV)
            TZC_TRY(propagateBackward(cpp, inst));
        inst = next;
    }
    return TZC_OK;
}

}  // namespace

void TZC_CPP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW | TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_CPP;
}

uint32_t TZC_CPP_NeedRun(TZC_PASS_WORKER* worker) {
    return Trace(worker).isWatched() || anyInst(shaderOf(worker), [](const NUR_Inst* inst) {
               return inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_COPY;
           });
}

TZC_ERR TZC_CPP_Perform(TZC_PASS_WORKER* worker) {
    TZC_CPP cpp(worker);
    NUR_Shader* shader = cpp.shader;
    cpp.data = worker->passData ? *static_cast<const TZC_CPP_PASS_DATA*>(worker->passData)
                                : TZC_CPP_PASS_DATA{.flags = 0, .global = 1};
    cpp.trace.shader(kTraceCopiesInput, "Shader before Copy Propagation");
    // `global`: also moves whose readers stand in other blocks. One function that is too large ends
    // that for the whole shader.
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!isSmallEnough(function, worker->compileParam->patchId)) cpp.data.global = 0;
    }
    TZC_TRY(cpp.chains.open());
    TZC_TRY(cpp.verdicts.resize(NUR_Shader_GetTotalInstCount(shader)));
    TZC_TRY(cpp.visits.resize(worker->callGraph->nextBlockId));
    TZC_TRY(cpp.pending.reserve(worker->callGraph->nextBlockId));

    for (NUR_Function* function : functionsOf(shader)) {
        shader->currentFunction = function;
        cpp.trace.graph(kTraceCopiesInput, "Copy Propagation: input cfg of function", function);
        if (instCountOf(function) > 1)
            TZC_TRY(propagate(cpp, function, optionsOf<TZC_CPP_OPTIONS>(worker)->opts));
        cpp.trace.print(kTraceForward | kTraceBackward,
                        "%s\n ====== %d copy Propagation performed ====== \n%s\n", kStars,
                        cpp.forwardCount + cpp.backwardCount, kStars);
        cpp.trace.graph(kTraceCopiesOutput, "Copy Propagation: output cfg of function", function);
    }
    if (cpp.forwardCount + cpp.backwardCount) cpp.chains.close();
    if (cpp.isDefUseSpoiled) report(worker, TZC_PASS_SPOILS_DEF_USE);
    cpp.trace.dump(kTraceCopiesInput, cpp.data.global ? "After Global Copy Propagation."
                                                      : "After Local Copy Propagation.");
    return TZC_OK;
}
