// Calls of the shader's own functions. The arguments go into the variables that are the callee's
// parameters, and results come back from there:
//
//     PARM  f, (a, b)      MOV   f.x, a
//     CALL  f              CALL  f
//                          MOV   b, f.y
#include "lower/high/expand.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The channels of a parameter that hold its value.
uint32_t enableOf(const NUR_Symbol* parameter) {
    // A type that is not built in, or that gives no channels, counts as all four.
    const uint32_t enable =
        isBuiltinType(parameter->typeId) ? NUR_TypeId_Conv2Enable(parameter->typeId) : 0;
    return enable ? enable : uint32_t{NUR_ENABLE_XYZW};
}

// Each component goes back to the channel that it came from.
void copyBack(Emitter& code, const NUR_Symbol* parameter, const NUR_Operand* arg) {
    const uint32_t enable = enableOf(parameter);
    // For a parameter of two components and the argument v.zw, enable is xy and written is zw. The
    // reversed swizzle lets z read x and w read y, and the channels that are not written are
    // filled in so that the swizzle is complete.
    const uint32_t written = NUR_Swizzle_GetUsedChannels(enable, arg->swizzle);
    uint32_t back;
    NUR_Swizzle_Reverse(arg->swizzle, enable, &back);
    code.into(Dest(arg).only(written))
        .mov(Value(parameter).withSwizzle(NUR_Swizzle_FillDisabledChannels(back, written)));
}

}  // namespace

// Needs the PARM directly in front of its CALL. The CALL stays, and the PARM goes once its
// arguments have been copied.
TZC_ERR tzc::expandArguments(NUR_Inst* parm) {
    NUR_Inst* call = parm->next;
    if (parm->dest->kind != NUR_OPND_FUNCTION || !parm->dest->function ||
        parm->src[0]->kind != NUR_OPND_PARAMETERS) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "a PARM in the %s stage needs a function for its destination and a list "
                          "of arguments for its source",
                          stageName(functionOf(parm)->shader));
    }
    const NUR_Function* callee = parm->dest->function;
    // With another function behind the PARM, the values would land in parameters that the called
    // code never reads.
    if (!call || call->opcode != NUR_OP_CALL || !call->dest ||
        call->dest->kind != NUR_OPND_FUNCTION || call->dest->function != callee) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA, "a PARM for '%s' has no CALL of it behind it",
                          nameOfFunction(callee));
    }
    // No list at all is the same as an empty one, which suits a function without parameters.
    const std::span<NUR_Operand*> args =
        parm->src[0]->parameters ? argsOf(parm->src[0]->parameters) : std::span<NUR_Operand*>();
    // The loop below takes its bound from the arguments and indexes the callee's ids with it, so
    // the counts must agree first.
    if (args.size() != callee->parameters.count) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA, "a call of '%s' has %zu arguments, and needs %u",
                          nameOfFunction(callee), args.size(), callee->parameters.count);
    }

    Emitter in = Emitter::before(call);
    Emitter out = Emitter::after(call);
    for (size_t i = 0; i < args.size(); ++i) {
        NUR_Symbol* parameter = NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]);
        // A pointer is passed as its address.
        if (typeAt(callee->shader, parameter->typeId)->kind == NUR_TYPEKIND_POINTER) {
            // This changes the callee's own symbol, so a later call finds a uint already. It comes
            // before the check and the moves, which go by the parameter's type.
            parameter->typeId = NUR_TYPE_UINT;
        }
        TZC_TRY(checkArgument(parm, parameter, args[i]));
        // An undefined argument for an input gets no MOV either, and the parameter keeps what it
        // held.
        if (!args[i] || args[i]->kind == NUR_OPND_UNDEF) continue;  // a result that nobody wants
        // A parameter that is neither INPARM nor OUTPARM goes both ways: one MOV before the CALL
        // and one after it.
        const bool givesResult = parameter->storageClass != NUR_STORAGE_INPARM;
        // The result is written to the argument, so a constant can't stand there.
        if (givesResult && !namesSymbol(args[i]->kind)) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA, "a call of '%s' gives '%s' to no variable",
                              nameOfFunction(callee), nameOf(parameter));
        }
        if (parameter->storageClass != NUR_STORAGE_OUTPARM) in.into(parameter).mov(args[i]);
        if (givesResult) copyBack(out, parameter, args[i]);
    }
    // The outcome of the moves behind the CALL is handed to the other emitter, so that one test
    // covers both.
    in.check(out.finish());
    TZC_TRY(in.finish());
    // Deleted last, because the arguments are read from its list until here.
    return NUR_Function_DeleteInstruction(functionOf(parm), parm);
}

// The destination must already be known to name a function, since it is followed without a test.
TZC_ERR tzc::checkCall(const NUR_Inst* call, bool hasArguments) {
    const NUR_Function* callee = call->dest->function;
    // The first parameter's flag speaks for all of them, and the count is tested before ids[0] is
    // read. Linked functions pass without a PARM.
    if (hasArguments || !callee->parameters.count || callee->flags & NUR_FUNCFLAG_LINKED ||
        !(NUR_Function_GetSymFromId(callee, callee->parameters.ids[0])->flags &
          NUR_SYMFLAG_NEEDS_EXPANSION))
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "a call of '%s' has no PARM in front of it",
                      nameOfFunction(callee));
}

TZC_ERR tzc::callInitializer(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        // Any entry function besides the main one counts as the initializer.
        const bool isInitializer =
            function->flags & NUR_FUNCFLAG_ENTRY && function != shader->mainFunction;
        // First and last are equal for a function of one instruction as well as for an empty one,
        // and neither gets a call.
        if (!isInitializer || firstInst(function) == lastInst(function) || !shader->mainFunction)
            continue;
        Emitter code = Emitter::atStart(shader->mainFunction);
        code.call(function);
        // Returns at the first one found, so at most one call is added, ahead of the main
        // function's own code.
        return code.finish();
    }
    return TZC_OK;
}
