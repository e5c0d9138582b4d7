// Edits of the code lists, and their numbering. A *code* is one instruction in the list of its
// function; jumps and calls point to codes, so these must keep their places or hand them on.
#include "config/gates.h"
#include "legacy/opt/optimizer.h"
#include "legacy/shader/code/builder.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;

namespace {

enum WalkState : uint8_t {
    kNew,
    kOnPath,
    kDone
};

// Lists the functions that main reaches, callees first, and who calls each. A function that leads
// to a cycle of calls counts as recursive, like those on it; main never does.
//
// At a CALL of a function that it has not seen, the walk first goes through that function. Then it
// comes to the same CALL again, and notes it.
ztSTATUS orderFunctions(ztOPTIMIZER* optimizer) {
    for (ztOPT_FUNCTION& function : optimizer->functionArray) {
        function.walkState = kNew;
        function.isRecursive = false;
        function.calls = nullptr;
    }
    optimizer->calleesFirst.truncate(0);
    Scratch<ztOPT_CODE*> openCalls;
    optimizer->main->walkState = kOnPath;
    for (ztOPT_CODE* code = optimizer->main->firstCode;;) {
        ztOPT_FUNCTION *function = code->function, *callee = code->callee;
        if (callee && callee->walkState == kNew) {
            callee->walkState = kOnPath;
            TZC_TRY(openCalls.push(code));
            code = callee->firstCode;
            continue;
        }
        if (callee) {
            code->nextCall = std::exchange(callee->calls, code);
            if (function != optimizer->main)
                function->isRecursive |= callee->walkState == kOnPath || callee->isRecursive;
        }
        if ((code = code->next)) continue;
        function->walkState = kDone;
        TZC_TRY(optimizer->calleesFirst.push(function));
        if (!openCalls.size()) return ztSTATUS_OK;
        code = openCalls.pop();
    }
}

bool wouldBeGroup(const ztOPT_CODE* first, const ztOPT_CODE* second) {
    const ztSL_INSTRUCTION pair[] = {first->instruction, second->instruction};
    return groupEnd(pair, 0) == 2;
}

// The range goes to those that newCode() takes again. Nothing may lead to it any more, and it does
// not end its function.
void ztOpt_RemoveCodeList(ztOPTIMIZER* optimizer, ztOPT_CODE* first, ztOPT_CODE* last) {
    last->next->prev = first->prev;
    (first->prev ? first->prev->next : first->function->firstCode) = last->next;
    last->next = std::exchange(optimizer->freeCodeList, first);
}

// Takes a code that is to be removed out of its block in the data flow. The data flow is dropped
// when the block would be empty, or when the pass that deleted the code has not kept it up.
void leaveBlock(ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    opt::Block& block = optimizer->flow.blocks[code->flow.block];
    if (block.first == block.last || !optimizer->flow.isKeptUp)
        ztOpt_DestroyDataFlow(optimizer);
    else if (block.first == code)
        block.first = code->next;
    else if (block.last == code)
        block.last = code->prev;
}

void ztOpt_SetCodeFunctions(ztOPT_CODE* first, ztOPT_FUNCTION* function) {
    for (ztOPT_CODE* code : Chain(first)) code->function = function;
}

}  // namespace

ztSTATUS opt::newCode(ztOPTIMIZER* optimizer, ztOPT_FUNCTION* function,
                      const ztSL_INSTRUCTION& inst, ztOPT_CODE** code) {
    void* node = optimizer->freeCodeList;
    if (node)
        optimizer->freeCodeList = optimizer->freeCodeList->next;
    else
        TZC_TRY(ztfMEM_FSMemPoolGetANode(optimizer->codePool, &node));
    *code = static_cast<ztOPT_CODE*>(node);
    **code = {.instruction = inst, .function = function};
    ++function->codeCount;
    return ztSTATUS_OK;
}

// The first of so many temps that nothing uses.
uint32_t opt::newTemps(ztOPTIMIZER* optimizer, uint32_t count) {
    ztSHADER* shader = optimizer->shader;
    shader->tempRegCount = tempCountOf(optimizer);
    return sl::newTemps(shader, count);
}

// The end of a pass.
ztSTATUS opt::finish(ztOPTIMIZER* optimizer, bool hasChanged, const char* title) {
    if (!hasChanged) return ztSTATUS_OK;
    ztOpt_DestroyDataFlow(optimizer);
    TZC_TRY(dumpIfAsked(optimizer, title));
    return kChanged;
}

ztSTATUS opt::dumpIfAsked(ztOPTIMIZER* optimizer, const char* title) {
    if (!ztSHADER_DumpOptimizerVerbose(optimizer->shader)) return ztSTATUS_OK;
    TZC_TRY(spellOutDataFlow(optimizer));
    ztOpt_Dump(optimizer->dumpFile, title, optimizer, nullptr);
    return ztSTATUS_OK;
}

// Numbers the codes of all functions in a row, and notes which belong together and how many jumps
// come to each. Functions that main does not reach go.
ztSTATUS ztOpt_RenumberCode(ztOPTIMIZER* optimizer) {
    TZC_TRY(orderFunctions(optimizer));
    auto& codes = optimizer->codes;
    codes.truncate(0);
    for (ztOPT_FUNCTION& function : optimizer->functionArray) {
        const bool isReached = function.walkState != kNew;
        if (!isReached) function.firstCode = function.lastCode = nullptr;
        function.codeCount = 0;
        GroupScanner groups;
        for (ztOPT_CODE* code = function.firstCode; code; code = code->next) {
            code->id = codes.size();
            code->jumpCount = 0;
            code->joinsPrevious = groups.continues(code->instruction);
            ++function.codeCount;
            TZC_TRY(codes.push(code));
        }
    }
    for (ztOPT_CODE* code : codes) {
        if (code->callee) code->instruction.target.index = code->callee->firstCode->id;
        if (!code->target) continue;
        code->instruction.target.index = code->target->id;
        ++code->target->jumpCount;
    }
    return ztSTATUS_OK;
}

// Jumps to the code pass over the new one.
ztSTATUS ztOpt_AddCodeBefore(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const ztSL_INSTRUCTION& inst,
                             ztOPT_CODE** out) {
    ztOPT_CODE* added;
    TZC_TRY(opt::newCode(optimizer, code->function, inst, &added));
    added->next = code;
    added->prev = std::exchange(code->prev, added);
    (added->prev ? added->prev->next : code->function->firstCode) = added;
    return give(out, added);
}

ztSTATUS ztOpt_AddCodeAfter(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const ztSL_INSTRUCTION& inst,
                            ztOPT_CODE** out) {
    return ztOpt_AddCodeBefore(optimizer, code->next, inst, out);  // all lists end in a RET
}

// Jumps to the destination run the new instruction too, so that takes over the destination's
// record, and the old one moves to a record behind it.
ztSTATUS ztOpt_PrependToCode(ztOPTIMIZER* optimizer, ztOPT_CODE* destination,
                             const ztSL_INSTRUCTION& inst, ztOPT_CODE** out) {
    ztOPT_CODE* displaced;
    TZC_TRY(ztOpt_AddCodeAfter(optimizer, destination, destination->instruction, &displaced));
    destination->instruction = inst;
    displaced->target = std::exchange(destination->target, nullptr);
    // The callee's `calls` name the old record until ztOpt_RenumberCode() finds them anew.
    displaced->callee = std::exchange(destination->callee, nullptr);
    return give(out, displaced);
}

// Puts the instructions of a range without jumps in front of the destination; the range becomes
// NOPs. `displaced` is where the destination's own instruction then stands.
ztSTATUS ztOpt_MoveCodeListBefore(ztOPTIMIZER* optimizer, ztOPT_CODE* first, const ztOPT_CODE* last,
                                  ztOPT_CODE* destination, ztOPT_CODE** displaced) {
    for (*displaced = destination;; first = first->next) {
        TZC_TRY(ztOpt_PrependToCode(optimizer, *displaced, first->instruction, displaced));
        ztOpt_DeleteCode(first);
        if (first == last) return ztSTATUS_OK;
    }
}

// All of a function goes behind a code of another one: here the records themselves, below copies.
void ztOpt_MoveCodeListAfter(ztOPT_FUNCTION* function, ztOPT_CODE* destination) {
    ztOpt_SetCodeFunctions(function->firstCode, destination->function);
    destination->function->codeCount += function->codeCount;
    (function->lastCode->next = destination->next)->prev = function->lastCode;
    (destination->next = function->firstCode)->prev = destination;
    function->firstCode = function->lastCode = nullptr;
}

// The RET at the end comes along; the inliner deletes it.
ztSTATUS ztOpt_CopyCodeListAfter(ztOPTIMIZER* optimizer, const ztOPT_FUNCTION* function,
                                 ztOPT_CODE* last) {
    for (ztOPT_CODE* code : Chain(function->firstCode)) {
        TZC_TRY(ztOpt_AddCodeAfter(optimizer, last, code->instruction, &last));
        code->scratch = last;  // here: its copy, by which the jumps below find theirs
        if ((last->callee = code->callee))
            last->nextCall = std::exchange(code->callee->calls, last);
    }
    for (const ztOPT_CODE* code : Chain(function->firstCode))
        if (code->target) code->scratch->target = code->target->scratch;
    return ztSTATUS_OK;
}

// How many calls may be under way below the function, by what its callees say of themselves.
uint32_t ztOpt_ComputeCallDepth(ztOPT_FUNCTION* function) {
    function->callDepth = 0;
    function->deepestCallee = nullptr;
    for (const ztOPT_CODE* code : Chain(function->firstCode)) {
        if (!code->callee || code->callee->callDepth < function->callDepth) continue;
        function->callDepth = code->callee->callDepth + 1;
        function->deepestCallee = code->callee;
    }
    return function->callDepth;
}

uint32_t ztOpt_ComputeCallDepths(ztOPTIMIZER* optimizer) {
    uint32_t largest = 0;
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst)
        if (function != optimizer->main && !function->isRecursive)
            largest = std::max(largest, ztOpt_ComputeCallDepth(function));
    return largest;
}

// Whether a call leads to an emit. Callees come first, so only a cycle of calls needs more than one
// round to spread it.
bool ztOpt_FunctionEmits(ztOPTIMIZER* optimizer, const ztOPT_CODE* call) {
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst) function->emits = false;
    for (bool hasSpread = true; std::exchange(hasSpread, false);)
        for (ztOPT_FUNCTION* function : optimizer->calleesFirst)
            for (const ztOPT_CODE* code : Chain(function->firstCode))
                if (opt::isEmit(code->instruction) || (code->callee && code->callee->emits))
                    hasSpread |= !std::exchange(function->emits, true);
    return call->callee && call->callee->emits;
}

void ztOpt_DeleteCode(ztOPT_CODE* code) {
    code->instruction = {};  // a NOP
    code->target = nullptr;
    code->callee = nullptr;
}

void ztOpt_ClearCodeRange(ztOPT_CODE* first, ztOPT_CODE* end) {
    for (; first != end; first = first->next) ztOpt_DeleteCode(first);
}

// A NOP stays between two instructions that would mean something else side by side. A code's
// scratch is where the jumps to it go: to itself, or to what follows it when it is removed.
ztSTATUS ztOpt_RemoveNOPs(ztOPTIMIZER* optimizer) {
    bool hasRemoved = false;
    for (const ztOPT_FUNCTION& function : optimizer->functionArray) {
        // From the end, so that the `next` of a removed code is one that stays.
        for (ztOPT_CODE* code = function.lastCode; code; code = code->prev) {
            code->scratch = code;
            if (code->instruction.opcode != ztSL_NOP) continue;
            if (code->prev && wouldBeGroup(code->prev, code->next)) continue;
            code->scratch = code->next;
            if (optimizer->hasFlow) leaveBlock(optimizer, code);
            ztOpt_RemoveCodeList(optimizer, code, code);
            hasRemoved = true;
        }
        for (ztOPT_CODE* code = hasRemoved ? function.firstCode : nullptr; code; code = code->next)
            if (code->target) code->target = code->target->scratch;
    }
    if (optimizer->hasFlow) {
        if (!hasRemoved) return ztSTATUS_OK;  // the codes were numbered when it was built
        // The data flow's list of codes loses them too.
        auto& order = optimizer->flow.order;
        order.extendTo(std::remove_if(order.begin(), order.end(), [](const ztOPT_CODE* code) {
            return code->scratch != code;
        }));
    }
    return ztOpt_RenumberCode(optimizer);
}
