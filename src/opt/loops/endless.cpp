// Warns of loops that go on for ever, for one of three mistakes:
//
//     while (i < n) sum += v;              nothing counts i
//     while (i >= 0) sum += v[i--];        i is unsigned, so it is never below 0
//     for (i = 0; i != 16; i += 3)         the steps leave out 16
//
// The test must be the only way out. These may be meant:
//
//     while (i < n) {                      there is a second way out
//         sum += v;
//         if (sum > 9) break;
//     }
//     do sum += v; while (n > 3);          n may never be above 3, which gives one round
//     while (debug) sum += v;              debug is a constant, so the test will be removed. If the
//                                          loop stays, code generation warns of it
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "opt/loops/hoisting.h"
#include "opt/loops/rounds.h"
#include "tzc/nur/constant.h"

using namespace tzc;

namespace {

// ---- the way out

bool leadsOut(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block))
        if (!tzcLOOP_IsBBInLoop(loop, next)) return true;
    return false;
}

// The block whose test is the only way out. Null when there is none, or when there are others.
TZC_BASIC_BLOCK* onlyExitOf(const TZC_LOOP_INFO* loop) {
    const bool endLeadsOut = leadsOut(loop, loop->end);
    if (loop->breaks.size() + endLeadsOut != 1) return nullptr;
    TZC_BASIC_BLOCK* exit = endLeadsOut ? loop->end : loop->breaks.begin()->key;
    return isConditionalJump(exit->last) ? exit : nullptr;
}

// ---- the first mistake: nothing counts

// Whether no round goes back to the head before the test.
bool runsInEachRound(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* exit) {
    const auto comesFirst = [&](const auto& end) { return dominates(loop->opts, exit, end.key); };
    return dominates(loop->opts, exit, loop->end) &&
           std::ranges::all_of(loop->continues, comesFirst);
}

bool comparesTheSame(const TZC_LOOP_INFO* loop, NUR_Inst* test) {
    return std::ranges::none_of(sourcesOf(test), [loop, test](NUR_Operand* source) {
        return hasRunTimeIndex(source) || tzcLOOP_CountDefs(loop, regsRead(test, source));
    });
}

// False when nothing writes them, as with uniforms.
bool getOnlyNumbers(const NUR_Shader* shader, const Regs& regs) {
    bool isWritten = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!regsWritten(inst).overlaps(regs)) continue;
        if (inst->opcode != NUR_OP_MOV || !isLiteral(inst->src[0])) return false;
        isWritten = true;
    }
    return isWritten;
}

// Whether constant propagation will know the outcome, as with `debug` above.
bool comparesNumbers(const NUR_Shader* shader, NUR_Inst* test) {
    return std::ranges::all_of(sourcesOf(test), [shader, test](NUR_Operand* source) {
        return NUR_Operand_IsConstOrInitUniform(source) ||
               getOnlyNumbers(shader, regsRead(test, source));
    });
}

// Whether nothing is left of the loop but its tests. It may have been a sum of what is always 0, as
// a counter is that stays at its start.
bool isEmptied(const TZC_LOOP_INFO* loop) {
    for (const auto& block : loop->body)
        for (const NUR_Inst* inst : instsOf(block.key))
            if (!isJump(inst) && inst->opcode != NUR_OP_LABEL) return false;
    return true;
}

// A test that always has the same outcome leads out in the first round or never. At the end of a
// loop that may be meant, as with the `do` above, but an empty loop has no use for a first round.
bool lacksCounter(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* exit) {
    const bool mayNeedOneRound = exit == loop->end && !loop->defTable.empty();
    return !mayNeedOneRound && comparesTheSame(loop, exit->last) && runsInEachRound(loop, exit) &&
           !comparesNumbers(loop->opts->function->shader, exit->last);
}

// ---- the second mistake: the test waits for an unsigned number that there is not

// Says which, or gives null.
const char* impossibleNumber(const TZC_LOOP_INFO* loop, const NUR_Inst* test) {
    const NUR_Operand* bound = test->src[1];
    if (!(typeInfo(test->src[0]).flags & NUR_BUILTIN_UNSIGNED) || bound->kind != NUR_OPND_IMMEDIATE)
        return nullptr;
    const bool staysByJump = tzcLOOP_IsBBInLoop(loop, test->dest->label->definition->block);
    if (!bound->immediate)
        return test->condition == (staysByJump ? NUR_COND_GE : NUR_COND_LT) ? "below 0" : nullptr;
    const bool isHighest = bound->immediate == UINT32_MAX,
               waitsForMore = test->condition == (staysByJump ? NUR_COND_LE : NUR_COND_GT);
    return isHighest && waitsForMore ? "above the highest" : nullptr;
}

// ---- what else may end the loop

// Whether the fragment may end in the loop, or in a function that the loop may call.
bool mayEndInside(const TZC_LOOP_INFO* loop) {
    const bool calls = loop->bodyFlags & TZC_LOOP_CALLS;
    return anyInst(loop->opts->function->shader, [loop, calls](const NUR_Inst* inst) {
        if (inst->opcode == NUR_OP_KILL) return calls || isInLoop(loop, inst);
        return calls && inst->opcode == NUR_OP_EXTCALL;  // nobody knows its code
    });
}

void warn(NUR_Shader* shader, const char* what, const char* number) {
    hasEndlessLoop(shader) = true;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the %s stage has a loop that nothing leaves behind its first round: it %s%s",
             stageName(shader), what, number);
}

}  // namespace

void tzc::warnOfEndless(const TZC_LOOP_INFO* loop) {
    NUR_Shader* shader = loop->opts->function->shader;
    if (wasLegacy(shader)) return;
    // Only hoisting lists what a loop writes. Without it the table is empty.
    if (loop->defTable.empty() && !isEmptied(loop)) return;
    TZC_BASIC_BLOCK* exit = onlyExitOf(loop);
    if (!exit) return;
    const char* number = impossibleNumber(loop, exit->last);
    if ((!number && !lacksCounter(loop, exit)) || mayEndInside(loop)) return;
    warn(shader,
         number ? "waits for an unsigned number " : "does not change what its conditions compare",
         number ? number : "");
}

void tzc::warnOfMissedBound(const TZC_LOOP_INFO* loop) {
    NUR_Shader* shader = loop->opts->function->shader;
    if (!stepsOverBound(loop) || wasLegacy(shader) || hasEndlessLoop(shader) || !onlyExitOf(loop) ||
        mayEndInside(loop))
        return;
    warn(shader, "steps over the number that it waits for", "");
}
