// An argument that is the same constant in all calls is set at the start of the function, and no
// longer passed:
//
//     MOV  t, 2         MOV  t, 2        dead, as f no longer takes t
//     CALL f            CALL f
//
//     f:                f: MOV  t, 2
//     ADD  u, t, a         ADD  u, t, a
//
// It does so component by component.
#include "legacy/opt/passes/constants.h"
#include "legacy/shader/code/calls.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// The constant that all calls pass in this component of an argument. A CALL reads the arguments
// that come in, in their order, so `position` says which of its reads that is.
Known passedConstant(const ztOPTIMIZER* optimizer, const ztOPT_FUNCTION* function, uint32_t temp,
                     uint32_t position, uint32_t component) {
    Known common{};
    for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall) {
        if (!call->flow.isReachable) continue;
        const Read& read = readsOf(optimizer, call)[position];
        // A CALL with a condition, which only links at level 0 let pass, reads what that tests
        // before the arguments.
        if (read.cell != temp) return {};
        const Value& value = optimizer->flow.values[read.values[component]];
        const Known known = value.code ? constantOf(value.code->instruction) : Known{};
        if (!known.isKnown || (common.isKnown && known != common)) return {};
        common = known;
    }
    return common;
}

}  // namespace

ztSTATUS ztOpt_PropagateArgumentConstants(ztOPTIMIZER* optimizer) {
    if (optimizer->calleesFirst.size() == 1 || isHuge(optimizer)) return ztSTATUS_OK;
    TZC_TRY(needReads(optimizer));
    bool hasChanged = false;
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst) {
        // A call of a vision function becomes one instruction, which takes its arguments by
        // position.
        if (function == optimizer->main || isVisionFunction(optimizer->shader, function->function))
            continue;
        uint32_t count = 0;
        for (ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function)) {
            if (argument.qualifier == ztARGUMENT_OUT || !argument.enable) continue;
            const uint32_t position = count++;
            const ztOPT_TEMP& temp = optimizer->tempArray[argument.temp];
            if (argument.qualifier != ztARGUMENT_IN || temp.isInArray || temp.isGlobal) continue;
            for (uint32_t component = 0; component < 4; ++component) {
                const Known known =
                    passedConstant(optimizer, function, argument.temp, position, component);
                if (!known.isKnown) continue;
                const Target to =
                    target(argument.temp, 1 << component, known.format, argument.precision);
                TZC_TRY(ztOpt_AddCodeBefore(
                    optimizer, function->firstCode,
                    instruction(ztSL_MOV, to, constant(known.bits, known.format))));
                // The argument gets its components back if the code is not written back.
                TZC_TRY(optimizer->narrowedArguments.push({&argument, argument.enable}));
                argument.enable &= ~to.enable;
                hasChanged = true;
            }
        }
    }
    return finish(optimizer, hasChanged, "Propagated argument constants in the shader");
}
