// Loops whose counter nobody counts.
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
    const auto isSame = [loop](const auto& exit) {
        return testsTheSame(loop, exit.key) && !comparesNumbers(loop, exit.key);
    };
    const bool endLeadsOut = leadsOut(loop, loop->end),
               endIsSame = testsTheSame(loop, loop->end) && comparesStart(loop);
    if ((endLeadsOut ? !endIsSame : loop->breaks.empty()) ||
        !std::ranges::all_of(loop->breaks, isSame) || mayEndInside(loop))
        return;
    hasEndlessLoop(shader) = true;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the %s stage has a loop that nothing leaves behind its first round: it "
             "does not change what its conditions compare",
             stageName(shader));
}
