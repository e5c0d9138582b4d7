// Puts the users of each LOAD in front of the next LOAD, so that its value is not kept over many
// others:
//
//     LOAD i2, data, 0           LOAD i2, data, 0
//     LOAD i3, data, 4           I2F  t1, i2
//     LOAD i4, data, 8      ->   LOAD i3, data, 4
//     I2F  t1, i2                I2F  t2, i3
//     I2F  t2, i3                LOAD i4, data, 8
//
// All users of a LOAD rise, or none does. One that reads both i2 and i3 can rise behind the LOAD of
// i3 only. So the users of i2 stay, and it goes with those of i3.
#include "legacy/opt/passes/placement.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// What the walk finds out about a LOAD.
struct Load {
    ztOPT_CODE* next;  // the next LOAD, when the walk has met it: users from there on must rise
    ztOPT_CODE* lastUser;
    bool isStuck;  // one of its users may not move at all, or cannot rise above the next LOAD
};

// A code that would rise to the LOAD whose result it reads.
struct User {
    ztOPT_CODE* code;
    const ztOPT_CODE* load;
};

struct LoadUsers {
    Scratch<Load> loads;  // by id; empty for other codes
    Scratch<User> rising;
};

// A LOAD stays where it is, since others are put before it, and so does all that reads memory. A
// MULSAT stays beside the sum with which the code generator joins it.
bool mustStay(const ztSL_INSTRUCTION& inst) {
    return hasFlag(inst, kReadsMemory) || roleOf(inst) == Role::Jump || inst.opcode == ztSL_MULSAT;
}

// Finds for each LOAD whether all its users can stand before the next one.
ztSTATUS findLoadUsers(const ztOPTIMIZER* optimizer, LoadUsers& found) {
    TZC_TRY(found.loads.grow(optimizer->codes.size()));
    History history(optimizer);
    TZC_TRY(history.prepare());
    const ztOPT_CODE* lastLoad = nullptr;
    for (ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        bool isListed = false;  // a code may read several components of one LOAD
        for (const Read& read : readsOf(optimizer, code)) {
            for (const uint32_t value : read.values) {
                const ztOPT_CODE* definer = optimizer->flow.values[value].code;
                if (!definer || definer->instruction.opcode != ztSL_LOAD) continue;
                Load& load = found.loads[definer->id];
                load.lastUser = code;
                load.isStuck |=
                    !history.ztOpt_IsInSameStraightLine(definer, code) || mustStay(inst);
                // One that stands before the next LOAD need not rise.
                if (!load.next || load.isStuck) continue;
                // Two comparisons side by side can be one select, so none is put beside another.
                load.isStuck =
                    inst.target.condition || !canRise(optimizer, history, code, load.next->prev);
                if (!load.isStuck && !std::exchange(isListed, true))
                    TZC_TRY(found.rising.push({code, definer}));
            }
        }
        history.pass(code);
        if (inst.opcode != ztSL_LOAD || code->joinsPrevious) continue;
        if (lastLoad) found.loads[lastLoad->id].next = code;
        lastLoad = code;
    }
    return ztSTATUS_OK;
}

// Whether the LOAD alone writes its temp.
bool isSoleWriter(const ztOPTIMIZER* optimizer, const ztOPT_CODE* load) {
    const ztSL_INSTRUCTION& inst = load->instruction;
    return !isInGroup(load) && hasPlainTarget(optimizer, inst) &&
           optimizer->tempArray[inst.target.index].range.size() <= 1 &&
           optimizer->tempArray[inst.target.index].written == inst.target.enable;
}

// Notes in the shader which code reads the result of each LOAD last, where that stands before the
// next LOAD. This is for drivers: nothing in the library asks for it.
ztSTATUS recordLastUsers(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    LoadUsers found;
    TZC_TRY(findLoadUsers(optimizer, found));
    int32_t*& table = optimizer->shader->instructionMoveMap;
    for (const ztOPT_CODE* code : optimizer->codes) {
        const auto [next, lastUser, isStuck] = found.loads[code->id];
        if (!next || !lastUser || isStuck || lastUser->id > next->id ||
            !isSoleWriter(optimizer, code))
            continue;
        if (!table) {
            TZC_TRY(allocate(optimizer->codes.size(), &table));
            std::fill_n(table, optimizer->codes.size(), -1);
        }
        table[code->id] = lastUser->id;
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztOpt_MoveLoadUsers(ztOPTIMIZER* optimizer) {
    release(optimizer->shader->instructionMoveMap);
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    if (countCodes(optimizer, ztSL_LOAD) < 2) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    LoadUsers found;
    TZC_TRY(findLoadUsers(optimizer, found));
    Scratch<Move> moves;
    for (const auto& [user, load] : found.rising)
        if (!found.loads[load->id].isStuck && isSoleWriter(optimizer, load))
            TZC_TRY(moves.push({user, found.loads[load->id].next}));
    TZC_TRY(makeMoves(optimizer, moves));
    if (moves.size()) ztOpt_DestroyDataFlow(optimizer);
    TZC_TRY(recordLastUsers(optimizer));
    return finish(optimizer, moves.size() || optimizer->shader->instructionMoveMap,
                  "Moved user instructions for LOAD the shader");
}
