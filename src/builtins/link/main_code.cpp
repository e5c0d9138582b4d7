// Main may lie between the functions in any number of stretches, and a patch leaves NOPs in it. The
// later steps of a link want it in one piece, so the code is laid out anew: the functions in their
// order, and then main, which ends in a RET. So `main f main g` becomes `f g main RET`.
#include "builtins/link/stages.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/opcodes.h"

using namespace tzc;

namespace {

struct Stretch {
    uint32_t start, end;
};

// Empty when no more of main lies from there on.
Stretch _ztFindNextMainCodeRange(const sl::CodeOwners& owners, uint32_t from, uint32_t count) {
    while (from < count && owners.at(from)) ++from;
    uint32_t end = from;
    while (end < count && !owners.at(end)) ++end;
    return {from, end};
}

// For an instruction's old index: where a jump to it goes that stays in its function, and where one
// of main does.
struct Places {
    uint32_t inFunction, inMain;
};

}  // namespace

ztSTATUS patch::gatherMain(ztSHADER* shader) {
    TZC_TRY(ztSHADER_Pack(shader));
    const uint32_t count = shader->lastInstruction;
    sl::CodeOwners owners;
    TZC_TRY(owners.build(shader));
    sl::Scratch<Places> places;
    TZC_TRY(places.grow(count + 1));
    ztSL_INSTRUCTION* code;
    TZC_TRY(sl::allocate(count + 1, &code));

    uint32_t next = 0;
    for (uint32_t index = 0; index <= count; ++index) {
        places[index].inFunction = next;
        if (index < count && owners.at(index)) code[next++] = shader->code[index];
    }
    const uint32_t mainStart = next;
    for (uint32_t index = 0; index < count;) {
        const Stretch stretch = _ztFindNextMainCodeRange(owners, index, count);
        for (; index < stretch.end; ++index) {
            places[index].inMain = next;
            if (index >= stretch.start && shader->code[index].opcode != ztSL_NOP)
                code[next++] = shader->code[index];
        }
    }
    places[count].inMain = next;
    // One with a condition will do: whether it returns or not, main is over.
    if (next == mainStart || code[next - 1].opcode != ztSL_RET) code[next++].opcode = ztSL_RET;

    // A jump behind the end of main goes to its RET. Calls lead to a function, also those in main.
    for (uint32_t index = 0; index < next; ++index) {
        uint32_t& target = code[index].target.index;
        if (sl::isJump(code[index]) && index >= mainStart)
            target = std::min(places[std::min(target, count)].inMain, next - 1);
        else if (sl::roleOf(code[index]) == sl::Role::Jump && target <= count)
            target = places[target].inFunction;
    }
    for (ztFUNCTION* routine : routinesOf(shader)) {
        if (!routine->codeLength || routine->codeStart > count) continue;
        const uint32_t start = places[routine->codeStart].inFunction;
        if (ztKERNEL_FUNCTION* kernel = sl::asKernel(routine))
            kernel->codeEnd += start - routine->codeStart;
        routine->codeStart = start;
    }
    sl::release(shader->code);
    shader->code = code;
    shader->lastInstruction = shader->codeCount = next;
    return ztSTATUS_OK;
}
