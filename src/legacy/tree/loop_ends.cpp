// Where the outermost loop around each instruction ends. What lies in a loop's body may run again
// until then, and so may the functions that are called there, and those that these call:
//
//     0  again: CALL outer       loopEnd 1
//     1         JMP.L again      loopEnd 1
//     2  outer: CALL inner       loopEnd 1, by the call at 0
//     3         RET              loopEnd 1
//     4  inner: RET              loopEnd 1, by the call at 2
#include "legacy/tree/order.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// The end of the last loop, in the generator's order, that has a call of the function in it; or -1.
int32_t endAroundCalls(const ztLINKTREE* tree, const Order& order, const ztFUNCTION* function) {
    int32_t last = -1;
    for (const ztLINKTREE_CODE_REF* caller : Chain(tree->codeArray[function->codeStart].callers)) {
        const uint32_t call = caller->index;
        const int32_t end = tree->codeArray[call].loopEnd;
        const bool isInLoop = end != static_cast<int32_t>(call);
        if (calleeStart(tree, call) == kNowhere || order.placeOf(call) == kNowhere || !isInLoop)
            continue;
        if (last < 0 || order.placeOf(end) > order.placeOf(last)) last = end;
    }
    return last;
}

}  // namespace

void tree::findLoopEnds(ztLINKTREE* tree, const Order& order) {
    // By the loops of its own function, or of main, in whose way a function may lie.
    int32_t endInMain = -1, endInFunction = -1;
    for (int32_t index = 0; index < static_cast<int32_t>(tree->codeCount); ++index) {
        int32_t& end = tree->codeArray[index].owner ? endInFunction : endInMain;
        end = std::max({end, loopJumpOf(tree, index), index});
        tree->codeArray[index].loopEnd = end;
    }
    // By the loops around its calls. A function ends before all its calls in the order, and so
    // before its callers end. From the end of one to that of the next, backwards, all callers are
    // right when their callee is reached.
    for (uint32_t place = order.instructionCount(); place-- > 0;) {
        const uint32_t index = order.instructionAt(place);
        const ztFUNCTION* owner = tree->codeArray[index].owner;
        if (!owner || index + 1 != sl::codeEndOf(owner)) continue;
        const int32_t end = endAroundCalls(tree, order, owner);
        for (uint32_t own = owner->codeStart; end >= 0 && own <= index; ++own)
            tree->codeArray[own].loopEnd = end;
    }
}
