// Moves the test from the top of a loop to its bottom, which spares a jump in each round. The old
// head stays as a guard, and a copy of it with the opposite test closes the loop:
//
//     head:    JMPC.ge  behind, i, n         guard:   JMPC.ge  behind, i, n
//              ...                           head:    ...
//              JMP      head                          JMPC.lt  head, i, n
//     behind:                                behind:
#include "analysis/cfg.h"
#include "nur/code/conditions.h"
#include "opt/loops/loop.h"

using namespace tzc;

namespace {

// Whether the jump can be reversed. One that goes when all of several channels satisfy the
// condition cannot: its opposite would go when any of them does not.
bool hasOpposite(const NUR_Inst* jump) {
    return jump->opcode == NUR_OP_JMPC && isConditionReversible(jump) &&
           std::ranges::all_of(sourcesOf(jump), [jump](const NUR_Operand* source) {
               return source->kind == NUR_OPND_UNDEF || source->kind == NUR_OPND_IMMEDIATE ||
                      channelCount(channelsRead(jump, source)) == 1;
           });
}

// Whether the head leaves the loop by a test that can be reversed, to right behind the loop's end,
// and all ways back to the head are jumps, which can be led elsewhere.
bool testsAtTheTop(const TZC_LOOP_INFO* loop) {
    TZC_BASIC_BLOCK* head = loop->head;
    return tzcLOOP_IsBreakBB(loop, head) && hasOpposite(head->last) &&
           tzcLOOP_IsBBInLoop(loop, nextInOrder(head)) && loop->end->last->opcode == NUR_OP_JMP &&
           tzcCFG_GetJmpTargetBB(head) == nextInOrder(loop->end) && isClosedByJumps(loop);
}

TZC_ERR invert(TZC_LOOP_INFO* loop) {
    TZC_BASIC_BLOCK* guard = loop->head;
    TZC_BASIC_BLOCK* head = nextInOrder(guard);
    TZC_BASIC_BLOCK* behind = nextInOrder(loop->end);
    TZC_BASIC_BLOCK* test;
    TZC_TRY(tzcCFG_CopyBBAfter(guard, loop->end, &test));
    TZC_TRY(tzcLOOP_AddBBToLoop(loop, test));
    test->last->condition = NUR_ConditionOp_Reverse(test->last->condition);
    // Jumps back to the old head go to the test now. Where else they lead stays.
    for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(guard)) {
        if (before == loop->end || tzcLOOP_IsContinueBB(loop, before))
            TZC_TRY(tzcCFG_ChangeBBSuccessors(before, test, nullptr));
    }
    TZC_TRY(tzcCFG_ChangeBBSuccessors(test, head, behind));
    loop->continues.clear();
    loop->breaks.erase(guard);
    loop->head = head;
    loop->end = test;
    tzcLOOP_RemoveBBFromLoop(loop, guard);
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcLOOP_InvertLoop(TZC_LOOP_INFO* loop) {
    showLoop(loop, kTraceInversion, "loop inversion input loop:\n");
    if (testsAtTheTop(loop)) {
        TZC_TRY(invert(loop));
        loop->opts->hasInverted = true;
        loop->opts->trace.show(kTraceInversion, "the loop tests at its bottom now\n");
    }
    showLoop(loop, kTraceInversion, "loop inversion output loop:\n");
    return TZC_OK;
}
