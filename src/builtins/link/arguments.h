// Arguments of functions. An argument is a temp: a caller writes it right before the CALL, and
// reads it behind the CALL if it is a result.
#pragma once

#include "builtins/patch/members.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/opcodes.h"

// The position of the argument that lies on the temp, or kNoPosition. An input is what the function
// reads, any other what it writes; an argument may be both.
uint32_t _ztFUNCTION_FindArgumentByTemp(const ztSHADER* shader, const ztFUNCTION* function,
                                        uint32_t temp, bool isInput);
// The first function that has the temp for an argument, or null.
ztFUNCTION* _ztSHADER_FindFunctionByArgumentTemp(const ztSHADER* shader, uint32_t temp);

namespace tzc::patch {

// The new argument lies on a new temp, which gets a variable of its own.
ztSTATUS insertArgument(ztSHADER* shader, ztFUNCTION* function, uint32_t position, const char* name,
                        uint32_t type, uint32_t precision, uint8_t qualifier = ztARGUMENT_IN);

inline sl::Target argumentOf(const ztFUNCTION* function, uint32_t position, uint32_t format) {
    const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
    return sl::target(argument.temp, argument.enable, format, argument.precision);
}

// Lists the calls of a function that has code. The shader must be packed.
ztSTATUS findCalls(const ztSHADER* shader, const ztFUNCTION* function,
                   sl::Scratch<uint32_t>& calls);
// Whether the arguments and results of a call are looked for no further than here: at a jump, and
// at another call of the same function.
bool endsCall(const ztSL_INSTRUCTION& inst, uint32_t callee);
// The last instruction before that call which writes the temp, or kNoPosition.
uint32_t findArgumentMove(const ztSHADER* shader, uint32_t call, uint32_t temp);

}  // namespace tzc::patch
