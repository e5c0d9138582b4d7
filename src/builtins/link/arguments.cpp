/*
 * Adds arguments to functions and finds the instructions and functions that belong to an
 * argument's temp. A call is matched by the start of its callee's code, and its argument moves are
 * searched backwards from the CALL. insertArgument() changes only the function, so its caller must
 * also write the new temp before each call that findCalls() lists.
 */
#include "builtins/link/arguments.h"

#include "legacy/shader/merge/function_copy.h"

using namespace tzc;

namespace tzc::patch {

ztSTATUS insertArgument(ztSHADER* shader, ztFUNCTION* function, uint32_t position, const char* name,
                        uint32_t type, uint32_t precision, uint8_t qualifier) {
    if (position > function->argumentCount) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    ztVARIABLE* variable;
    TZC_TRY(addVariable(shader, name, type, 1, precision, &variable));
    // Relies on the categories of arguments following one another in the order of the qualifiers.
    variable->category = ztVARIABLE_IN_ARGUMENT + qualifier;
    TZC_TRY(ztFUNCTION_AddArgument(function, variable->index, variable->tempIndex,
                                   enableOf(variable), qualifier, precision, /*isPrecise=*/false));
    const std::span arguments = argumentsOf(function);
    // The argument was appended, so it is turned into place and the others keep their order: with
    // position 1, a b c n becomes a n b c. Positions from there on grow by one.
    std::rotate(arguments.begin() + position, arguments.end() - 1, arguments.end());
    return ztSTATUS_OK;
}

ztSTATUS findCalls(const ztSHADER* shader, const ztFUNCTION* function,
                   sl::Scratch<uint32_t>& calls) {
    const std::span code = codeOf(shader);
    for (uint32_t index = 0; index < code.size(); ++index)
        if (code[index].opcode == ztSL_CALL && code[index].target.index == function->codeStart)
            TZC_TRY(calls.push(index));
    return ztSTATUS_OK;
}

bool endsCall(const ztSL_INSTRUCTION& inst, uint32_t callee) {
    // A call of another function does not end the search. One of the same function does, since the
    // moves before it write the same temps for that earlier call.
    if (inst.opcode == ztSL_CALL) return inst.target.index == callee;
    return sl::roleOf(inst) == sl::Role::Jump || inst.opcode == ztSL_RET;
}

uint32_t findArgumentMove(const ztSHADER* shader, uint32_t call, uint32_t temp) {
    const uint32_t callee = shader->code[call].target.index;
    // Going backwards, the first write that is met is the one that the call sees.
    while (call--) {
        const ztSL_INSTRUCTION& inst = shader->code[call];
        if (endsCall(inst, callee)) break;
        if (sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).number() == temp)
            return call;
    }
    return sl::kNoPosition;
}

}  // namespace tzc::patch

uint32_t _ztFUNCTION_FindArgumentByTemp(const ztSHADER* shader, const ztFUNCTION* function,
                                        uint32_t temp, bool isInput) {
    for (uint32_t position = 0; position < function->argumentCount; ++position) {
        const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
        // An argument that is both passes either way. The subtraction is unsigned: with four temps
        // from 10 on, 12 gives 2 and fits, while 9 wraps to a huge number and does not.
        if (argument.qualifier != (isInput ? ztARGUMENT_OUT : ztARGUMENT_IN) &&
            temp - argument.temp < sl::tempsOfArgument(shader, function, position))
            return position;
    }
    return sl::kNoPosition;
}

ztFUNCTION* _ztSHADER_FindFunctionByArgumentTemp(const ztSHADER* shader, uint32_t temp) {
    return functionsOf(shader).find([&](const ztFUNCTION* function) {
        return _ztFUNCTION_FindArgumentByTemp(shader, function, temp, /*isInput=*/true) !=
                   sl::kNoPosition ||
               _ztFUNCTION_FindArgumentByTemp(shader, function, temp, /*isInput=*/false) !=
                   sl::kNoPosition;
    });
}
