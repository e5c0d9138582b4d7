// Finds the temps in which a function may leave a value for its next call:
//
//     f: MUL  t3, t2, t5     reads what the last call has left
//        MOV  t5, t2         leaves a value for the next one
//
// Such a temp must count as global, else the passes would take the MOV for dead code. They take a
// temp for global when several functions name it (flow/temps.cpp). But f alone may name t5, from
// the start or once the others have been inlined and deleted. So t5 goes into `lastingTemps`, and
// every later data flow takes it for global as well.
#include "legacy/opt/optimizer.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// It keeps some of the older value: the write of one element of an array, or of a part of a packed
// vector.
bool isPartialWrite(const Value& value) {
    return value.code && value.operands;
}

// An argument, or a temp that was given to the function alone: these keep nothing from call to
// call.
bool isOwnTemp(const ztOPTIMIZER* optimizer, const ztOPT_FUNCTION* function, uint32_t temp) {
    return optimizer->tempArray[temp].argument || temp - function->tempStart < function->tempCount;
}

// Whether the function may find there what the temp held when it was called.
bool mayReadFromBeforeCall(const ztOPTIMIZER* optimizer, const Read& read,
                           const Scratch<bool>& isWrittenInParts) {
    // What the function has written may be another part.
    if (isWrittenInParts[read.cell]) return true;
    // At the start of a function a global temp holds a value (kGlobal), and any other is undefined.
    // So a read of a global is never undefined. It counts when its own block has not written all of
    // it before.
    return optimizer->tempArray[read.cell].isGlobal ? read.isExposed
                                                    : ztOpt_ListHasUndefined(optimizer, read) != 0;
}

}  // namespace

ztSTATUS opt::findLastingTemps(ztOPTIMIZER* optimizer) {
    if (optimizer->calleesFirst.size() == 1) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<bool> isListed, isWrittenInParts;
    TZC_TRY(isListed.grow(optimizer->tempArray.size()));
    TZC_TRY(isWrittenInParts.grow(optimizer->tempArray.size()));
    for (const Value& value : optimizer->flow.values)
        if (isPartialWrite(value)) isWrittenInParts[value.slot / 4] = true;
    bool hasNewGlobals = false;
    for (const ztOPT_CODE* code : optimizer->codes) {
        const ztOPT_FUNCTION* function = ztOpt_FindFunctionOfCode(optimizer, code);
        if (!function) continue;
        for (const Read& read : readsOf(optimizer, code)) {
            // What a call, a return or an emit reads (isImplicit) it only hands on.
            if (read.isImplicit || isOwnTemp(optimizer, function, read.cell) ||
                !mayReadFromBeforeCall(optimizer, read, isWrittenInParts) ||
                std::exchange(isListed[read.cell], true))
                continue;
            hasNewGlobals |= !optimizer->tempArray[read.cell].isGlobal;
            TZC_TRY(optimizer->lastingTemps.push(read.cell));
        }
    }
    // This one does not know them yet.
    if (hasNewGlobals) ztOpt_DestroyDataFlow(optimizer);
    return ztSTATUS_OK;
}
