// Loops whose counter nobody counts, or counts down to a number below 0 that it cannot hold.
#include "nur/refusal.h"
#include "nur/symbol/known_words.h"
#include "opt/loops/loop.h"
#include "opt/loops/rounds.h"

using namespace tzc;

namespace {

bool leadsOut(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block))
        if (!tzcLOOP_IsBBInLoop(loop, next)) return true;
    return false;
}

// Whether the block ends with a test that has the same outcome in all rounds.
bool testsTheSame(const TZC_LOOP_INFO* loop, const TZC_BASIC_BLOCK* block) {
    NUR_Inst* jump = block->last;
    return isConditionalJump(jump) &&
           std::ranges::all_of(sourcesOf(jump), [loop, jump](NUR_Operand* source) {
               return !hasRunTimeIndex(source) && !tzcLOOP_CountDefs(loop, regsRead(jump, source));
           });
}

// Whether no round goes back to the head without it.
bool runsInEachRound(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    const auto comesFirst = [&](const auto& end) { return dominates(loop->opts, block, end.key); };
    return dominates(loop->opts, block, loop->end) &&
           std::ranges::all_of(loop->continues, comesFirst);
}

// Whether the block ends with a test that only leads out for an unsigned number below 0.
bool waitsForNegative(const TZC_LOOP_INFO* loop, const TZC_BASIC_BLOCK* block) {
    const NUR_Inst* jump = block->last;
    if (!isConditionalJump(jump) || !(typeInfo(jump->src[0]).flags & NUR_BUILTIN_UNSIGNED) ||
        jump->src[1]->kind != NUR_OPND_IMMEDIATE || jump->src[1]->immediate)
        return false;
    const bool staysByJump = tzcLOOP_IsBBInLoop(loop, jump->dest->label->definition->block);
    return jump->condition == (staysByJump ? NUR_COND_GE : NUR_COND_LT);
}

// Whether the test at the bottom compares a counter that nobody counts: its start has taken its
// place. Any other value may choose between one round and many.
bool comparesStart(const TZC_LOOP_INFO* loop) {
    const NUR_Inst* test = loop->end->last;
    return test->srcCount && test->src[0]->kind == NUR_OPND_IMMEDIATE;
}

bool isKnownEverywhere(const TZC_LOOP_INFO* loop, const Regs& read) {
    bool isWritten = false;
    const bool isOpen = anyInst(loop->opts->function->shader, [&](NUR_Inst* inst) {
        if (!regsWritten(inst).overlaps(read)) return false;
        isWritten = true;
        return inst->opcode != NUR_OP_MOV || !isLiteral(inst->src[0]);
    });
    return isWritten && !isOpen;
}

// Whether constant propagation will know the outcome. It then removes the test, and the loop if the
// test leads out at once.
bool comparesNumbers(const TZC_LOOP_INFO* loop, const TZC_BASIC_BLOCK* block) {
    NUR_Inst* jump = block->last;
    return std::ranges::all_of(sourcesOf(jump), [loop, jump](NUR_Operand* source) {
        return isLiteral(source) || isKnownEverywhere(loop, regsRead(jump, source));
    });
}

// Whether a function that the loop may call ends the fragment, or has code that is not known.
bool mayEndInCall(const TZC_LOOP_INFO* loop) {
    const NUR_Function* caller = loop->opts->function;
    return loop->bodyFlags & TZC_LOOP_CALLS && anyInst(caller->shader, [&](const NUR_Inst* inst) {
               return inst->opcode == NUR_OP_EXTCALL ||
                      (inst->opcode == NUR_OP_KILL && functionOf(inst) != caller);
           });
}

bool mayEndInside(const TZC_LOOP_INFO* loop) {
    return mayEndInCall(loop) || std::ranges::any_of(loop->body, [](const auto& member) {
               return countInsts(member.key, [](const NUR_Inst* inst) {
                   return inst->opcode == NUR_OP_KILL || inst->opcode == NUR_OP_RET;
               });
           });
}

}  // namespace

void tzc::warnOfEndless(const TZC_LOOP_INFO* loop) {
    NUR_Shader* shader = loop->opts->function->shader;
    if (shader->clientKind != NUR_CLIENT_VK || loop->defTable.empty()) return;
    // Of two tests that always find the same, one may always lead out, as with `if (a) break;` and
    // then `if (!a) break;`.
    uint32_t negativeCount = 0, otherCount = 0;
    const auto waits = [&](const TZC_BASIC_BLOCK* block) {
        const bool isNegative = waitsForNegative(loop, block);
        ++(isNegative ? negativeCount : otherCount);
        return isNegative;
    };
    const auto isSame = [loop, &waits](const auto& exit) {
        return waits(exit.key) ||
               (testsTheSame(loop, exit.key) && !comparesNumbers(loop, exit.key) &&
                runsInEachRound(loop, exit.key));
    };
    const bool endLeadsOut = leadsOut(loop, loop->end),
               endIsSame = endLeadsOut && (waits(loop->end) ||
                                           (testsTheSame(loop, loop->end) && comparesStart(loop)));
    if ((endLeadsOut ? !endIsSame : loop->breaks.empty()) ||
        !std::ranges::all_of(loop->breaks, isSame) || otherCount > 1 || mayEndInside(loop))
        return;
    hasEndlessLoop(shader) = true;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the %s stage has a loop that nothing leaves behind its first round: %s",
             stageName(shader),
             negativeCount ? "it waits for an unsigned number below 0"
                           : "it does not change what its conditions compare");
}
