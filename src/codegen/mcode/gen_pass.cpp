// Machine-code generation as a pass of the pipeline: each instruction gets its machine
// instructions, and every jump and call the place where its target begins. The options turn it off
// where the legacy code generator follows.
#include "analysis/call_stack.h"
#include "codegen/mcode/gen.h"
#include "nur/refusal.h"

void TZC_GEN_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_CALL_GRAPH;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_GEN;
}

uint32_t TZC_GEN_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_GEN_Perform(TZC_PASS_WORKER* worker) {
    // The chip's stack holds few calls. The inliner cuts longer chains, but a library may have been
    // linked in behind its last run.
    if (tzc::outgrowsCallStack(worker->callGraph)) {
        return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED,
                          "the calls in the %s stage are nested deeper than the chip's stack",
                          tzc::stageName(tzc::shaderOf(worker)));
    }
    return generateMachineCode(tzc::shaderOf(worker), tzc::hwConfigOf(worker),
                               worker->compileParam->compileFlags, worker->options, worker->dumper,
                               worker->mm);
}
