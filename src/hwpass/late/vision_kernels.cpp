// Vision instructions read a register from its x on. So the uniforms that they read are marked to
// be placed there. The address of the group's memory comes in the w of gl_LocalInvocationID: chips
// that want a plain swizzle in source 0 get a copy of it.
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"

using namespace tzc;

static bool readsLocalAddress(const NUR_Operand* source) {
    const NUR_Symbol* variable = variableIn(source);
    return variable && variable->nameId == NUR_NAME_GL_LOCAL_INVOCATION_ID &&
           source->swizzle == NUR_SWIZZLE_WWWW;
}

void TZC_CLLOCALIDFIX_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_RA;  // without the register allocator it is of no use
}

uint32_t TZC_CLLOCALIDFIX_NeedRun(TZC_PASS_WORKER* worker) {
    return isOpenClKernel(shaderOf(worker));
}

TZC_ERR TZC_CLLOCALIDFIX_Perform(TZC_PASS_WORKER* worker) {
    const bool limitsSource0 = tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_VISION_SOURCE0_LIMIT);
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (!isVision(inst->opcode)) continue;
        NUR_Operand* first = sourceAt(inst, 0);
        if (limitsSource0 && readsLocalAddress(first)) {
            Emitter code = Emitter::before(inst);
            // The copy gets a register of its own, from x on.
            code.mov(first->typeId, first).storeIn(first);
            TZC_TRY(code.finish());
            report(worker, TZC_PASS_SPOILS_DEF_USE);
        }
        for (const NUR_Operand* source : sourcesOf(inst)) {
            if (NUR_Symbol* uniform = uniformIn(source)) uniform->flags2 |= NUR_SYMFLAG2_START_AT_X;
        }
    }
    return TZC_OK;
}
