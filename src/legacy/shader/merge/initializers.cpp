#include "legacy/shader/merge/initializers.h"

#include "legacy/shader/code/calls.h"
#include "legacy/shader/code/insert.h"
#include "legacy/shader/merge/code_copy.h"
#include "legacy/shader/opcodes.h"

using namespace tzc;

// The instructions lie between functions. They are taken out as if they were one piece of code:
//
//     0  MOV  t1, 1          0  MOV  t1, 1
//     1  JMP  4              1  JMP  2
//     2  (a function)
//     3  (a function)
//     4  ADD  t2, t1, t1     2  ADD  t2, t1, t1
static ztSTATUS takeOutsideCode(const ztSHADER* object, sl::Scratch<ztSL_INSTRUCTION>& code) {
    sl::CodeOwners owners;
    TZC_TRY(owners.build(object));
    sl::Scratch<uint32_t> places;  // by index in the object: how much of the code comes before
    for (const ztSL_INSTRUCTION& inst : codeOf(object)) {
        const bool isOutside = !owners.at(places.size()) && inst.opcode != ztSL_NOP;
        TZC_TRY(places.push(code.size()));
        if (isOutside) TZC_TRY(code.push(inst));
    }
    for (ztSL_INSTRUCTION& inst : code)
        if (sl::isJump(inst)) {
            inst.target.index =
                inst.target.index < places.size() ? places[inst.target.index] : code.size();
        } else if (inst.opcode == ztSL_RET) {  // main goes on behind them
            inst.opcode = ztSL_JMP;
            inst.target.index = code.size();
        }
    return ztSTATUS_OK;
}

ztSTATUS sl::copyInitializers(ztSHADER* shader, ztSHADER* object,
                              std::span<ztSL_INSTRUCTION>* copied) {
    *copied = {};
    Scratch<ztSL_INSTRUCTION> code;
    TZC_TRY(takeOutsideCode(object, code));
    if (!code.size()) return ztSTATUS_OK;
    ztLIB_LINK_MAP* map = ztSHADER_GetLibLinkMap(object, shader);
    if (!map) return ztSTATUS_FAILED;
    const CopyRules rules = {};
    const CopyContext context = {shader, object, map, rules, {}};  // no temps of their own
    Scratch<ztFUNCTION*> callees;
    TZC_TRY(bringCallees(context, code, callees));

    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(shader, &start, nullptr));
    // Behind all functions when there is no main code yet.
    Gap gap = {start == -1 ? shader->lastInstruction : start, kNobodyEnters, code.size()};
    TZC_TRY(openGaps(shader, {&gap, 1}));
    *copied = {shader->code + gap.position, code.size()};
    return copyCode(context, code, /*from=*/0, gap.position, callees);
}
