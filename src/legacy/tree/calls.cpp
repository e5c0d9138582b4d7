// From an argument to its function, and from a function up to its calls. Only tests ask for these.
#include <utility>

#include "legacy/tree/tree.h"

using namespace tzc;

ztFUNCTION* ztLINKTREE_FindArgumentFunction(const ztSHADER* shader, uint32_t temp,
                                            uint32_t qualifier) {
    for (ztFUNCTION* routine : routinesOf(shader))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            if (argument.temp == temp && argument.qualifier == qualifier) return routine;
    return nullptr;
}

// Each function is looked at once, however many ways lead through it.
ztSTATUS ztLINKTREE_FindCallSite(const ztLINKTREE* tree, const ztFUNCTION* function,
                                 int32_t callLevel, int32_t* position) {
    sl::Scratch<bool> isSeen;
    sl::Scratch<uint32_t> callees;  // where their code starts
    TZC_TRY(isSeen.grow(tree->codeCount));
    if (function->codeLength) TZC_TRY(callees.push(function->codeStart));
    while (callees.size()) {
        for (const ztLINKTREE_CODE_REF* call : Chain(tree->codeArray[callees.pop()].callers)) {
            const ztLINKTREE_CODE& site = tree->codeArray[call->index];
            const int32_t index = call->index;
            if (tree->shader->code[index].opcode != ztSL_CALL || site.callLevel < 0) continue;
            if (site.owner && site.callLevel > callLevel) {
                if (!std::exchange(isSeen[site.owner->codeStart], true))
                    TZC_TRY(callees.push(site.owner->codeStart));
                continue;
            }
            const bool isBehind =
                *position >= index && tree->codeArray[*position].callLevel <= site.callLevel;
            if (!isBehind) *position = index;
        }
    }
    return ztSTATUS_OK;
}
