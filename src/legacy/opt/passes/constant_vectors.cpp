// Lets MOVs of constants write the temp to which another MOV copies their results together:
//
//     MOV  t.x, 1              MOV  u.x, 1
//     MOV  t.y, 2              MOV  u.y, 2
//     MOV  u.xy, t.xy
//
// The copy of a single one is left to ztOpt_OptimizeMOVInstructions, and a shader that a debugger
// follows to the passes of NUR.
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/constants.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// Whether the code copies what several instructions have written, each component to its own place.
// The second test of the swizzle is about positions that are not written. It is not needed, but
// keeps programs as they are.
bool copiesVector(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    const ztSL_INSTRUCTION& inst = code->instruction;
    const Read* read = readAt(optimizer, code, Place::Source0);
    return read && isCopy(inst) && hasPlainTarget(optimizer, inst) &&
           ztOpt_IsIdentitySwizzle(inst.source[0].swizzle, inst.target.enable) &&
           ztOpt_SwizzleWithinEnable(inst.source[0].swizzle, inst.target.enable) &&
           !definerOf(optimizer, read);
}

// Whether the code is the MOV of a constant that could write the copy's target itself.
bool canWriteTargetOf(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* code,
                      const ztOPT_CODE* copy) {
    const ztSL_INSTRUCTION &move = code->instruction, &inst = copy->instruction;
    return code->flow.onlyUser() == copy && constantOf(move).isKnown &&
           hasPlainTarget(optimizer, move) && move.target.format == inst.target.format &&
           !(move.target.enable & ~inst.target.enable) &&
           history.ztOpt_IsInSameStraightLine(code, copy) &&
           !history.isTouchedAfter(inst.target.index, code);
}

// Makes the copy superfluous, when all that it copies are such constants.
bool spread(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* copy) {
    if (!copiesVector(optimizer, copy)) return false;
    ztOPT_CODE* moves[4] = {};  // by component
    const Read* read = readAt(optimizer, copy, Place::Source0);
    for (uint32_t component = 0; component < 4; ++component) {
        if (read->values[component] == kNotRead) continue;
        ztOPT_CODE* move = optimizer->flow.values[read->values[component]].code;
        if (!move || !canWriteTargetOf(optimizer, history, move, copy)) return false;
        moves[component] = move;
    }
    for (ztOPT_CODE* move : moves) {
        if (!move) continue;
        move->instruction.target.index = copy->instruction.target.index;
        move->instruction.target.precision = copy->instruction.target.precision;
    }
    return true;
}

}  // namespace

ztSTATUS ztOpt_OptimizeConstantAssignment(ztOPTIMIZER* optimizer) {
    const auto movesConstant = [](const auto& inst) { return constantOf(inst).isKnown; };
    if (leavesResultsToNur(optimizer) || isHuge(optimizer) ||
        countCodes(optimizer, movesConstant) < 2)
        return ztSTATUS_OK;
    TZC_TRY(needReads(optimizer));
    History history(optimizer);
    TZC_TRY(history.prepare());
    bool hasChanged = false;
    for (ztOPT_CODE* code : optimizer->codes) {
        const bool isSpread = spread(optimizer, history, code);
        history.pass(code);
        if (isSpread) ztOpt_DeleteCode(code);
        hasChanged |= isSpread;
    }
    return finish(optimizer, hasChanged, "optimize constant assignment");
}
