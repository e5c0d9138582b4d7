// Moves and merges single instructions so that the patterns of the legacy code generator match and
// fewer instructions run. Code for the full linker is left alone. Nothing moves over a write of its
// operands, or over a read or write of its target.
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// A move is decided while the codes are as the data flow saw them, and made afterwards.
struct Move {
    ztOPT_CODE* code;
    ztOPT_CODE* destination;
};

// Moves the codes in order, each in front of its destination. Jumps to that must run them too, so
// the first of them takes over its record (ztOpt_PrependToCode), and `scratch` says where its own
// instruction stands since then. What is moved must not be a destination itself.
ztSTATUS makeMoves(ztOPTIMIZER* optimizer, const Scratch<Move>& moves) {
    for (const auto& [code, destination] : moves) destination->scratch = destination;
    for (const auto& [code, destination] : moves)
        TZC_TRY(ztOpt_MoveCodeListBefore(optimizer, code, code, destination->scratch,
                                         &destination->scratch));
    return ztSTATUS_OK;
}

// A quotient of medium precision, of a uniform and a value that both have a high one, written as a
// product with the reciprocal. It keeps its own rounding.
bool isMediumQuotient(const ztOPTIMIZER* optimizer, const ztOPT_CODE* product) {
    const auto isHigh = [](const auto& word) { return word.precision == ztPRECISION_HIGH; };
    const ztSL_INSTRUCTION& inst = product->instruction;
    const ztOPT_CODE* factor = definerOf(optimizer, readAt(optimizer, product, Place::Source1));
    return inst.target.precision == ztPRECISION_MEDIUM &&
           inst.source[0].kind == ztSL_KIND_UNIFORM && isHigh(inst.source[0]) &&
           isHigh(inst.source[1]) && factor && factor->instruction.opcode == ztSL_RCP &&
           isHigh(factor->instruction.target) && isHigh(factor->instruction.source[0]);
}

// The product that only this source of the sum reads, if it can be computed right before the sum.
ztOPT_CODE* ztOpt_IsFusableMUL(const ztOPTIMIZER* optimizer, const History& history,
                               const ztOPT_CODE* sum, uint32_t which) {
    ztOPT_CODE* product = definerOf(optimizer, readAt(optimizer, sum, placeOfSource(which)));
    if (!product) return nullptr;
    const ztSL_INSTRUCTION& inst = product->instruction;
    const bool isFusable =
        inst.opcode == ztSL_MUL && isMovable(optimizer, product) &&
        product->flow.onlyUser() == sum && inst.target.enable == sum->instruction.target.enable &&
        ztOpt_IsIdentitySwizzle(sum->instruction.source[which].swizzle, inst.target.enable) &&
        history.ztOpt_IsInSameStraightLine(product, sum) &&
        !history.ztOpt_IsOperandRedefined(inst, product) && !isMediumQuotient(optimizer, product);
    return isFusable ? product : nullptr;
}

// Whether they differ only in the components that they write and read.
bool differInLayoutOnly(ztSL_INSTRUCTION one, const ztSL_INSTRUCTION& other) {
    one.target.enable = other.target.enable;
    one.source[0].swizzle = other.source[0].swizzle;
    return !std::memcmp(&one, &other, offsetof(ztSL_INSTRUCTION, srcLoc));
}

// Whether the code may go up, over all that `history` has seen behind `limit`.
bool canRise(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* code,
             const ztOPT_CODE* limit) {
    return isMovable(optimizer, code) && history.ztOpt_IsInSameStraightLine(limit, code) &&
           !history.ztOpt_IsOperandRedefined(code->instruction, limit) &&
           !history.isTouchedAfter(code->instruction.target.index, limit);
}

// A LOAD that alone writes its temp.
bool isGatherableLoad(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    const ztSL_INSTRUCTION& inst = code->instruction;
    return inst.opcode == ztSL_LOAD && !isInGroup(code) && hasPlainTarget(optimizer, inst) &&
           optimizer->tempArray[inst.target.index].range.size() <= 1 &&
           optimizer->tempArray[inst.target.index].written == inst.target.enable;
}

// What the walk finds out about a LOAD.
struct Load {
    ztOPT_CODE* next;  // the next LOAD; null until the walk is there, and its users stand right
    ztOPT_CODE* lastUser;
    bool isStuck;  // one of its users mustStay() or cannot rise, so the others stay too
};

// Whether it stays where it is: a jump, what reads memory, and so every LOAD, before which others
// are put, and a MULSAT, which the code generator joins with the sum behind it.
bool mustStay(const ztSL_INSTRUCTION& inst) {
    return hasFlag(inst, kReadsMemory) || roleOf(inst) == Role::Jump || inst.opcode == ztSL_MULSAT;
}

// Finds for each LOAD whether all its users can stand before the next LOAD:
//
//     LOAD i2, data, 0           LOAD i2, data, 0
//     LOAD i3, data, 4           I2F  t1, i2
//     LOAD i4, data, 8      ->   LOAD i3, data, 4
//     I2F  t1, i2                I2F  t2, i3
//     I2F  t2, i3                LOAD i4, data, 8
//
// The scratch of a user is the LOAD behind which it can rise. One that reads i2 and i3 can rise
// behind the LOAD of i3 only. So it has that in its scratch, and i2 is stuck.
ztSTATUS findLoadUsers(const ztOPTIMIZER* optimizer, Scratch<Load>& loads) {
    History history(optimizer);
    TZC_TRY(history.prepare());
    ztOPT_CODE* lastLoad = nullptr;
    for (ztOPT_CODE* code : optimizer->codes) {
        code->scratch = nullptr;
        const uint32_t opcode = code->instruction.opcode;
        for (const Read& read : readsOf(optimizer, code)) {
            for (const uint32_t value : read.values) {
                ztOPT_CODE* definer = optimizer->flow.values[value].code;
                if (!definer || definer->instruction.opcode != ztSL_LOAD) continue;
                Load& load = loads[definer->id];
                load.lastUser = code;
                load.isStuck |= !history.ztOpt_IsInSameStraightLine(definer, code) ||
                                mustStay(code->instruction);
                if (!load.next || load.isStuck) continue;
                // Two comparisons side by side can be one select, so none is put beside another.
                if (code->instruction.target.condition ||
                    !canRise(optimizer, history, code, load.next->prev))
                    load.isStuck = true;
                else
                    code->scratch = definer;
            }
        }
        history.pass(code);
        if (opcode != ztSL_LOAD || code->joinsPrevious) continue;
        if (lastLoad) loads[lastLoad->id].next = code;
        lastLoad = code;
    }
    return ztSTATUS_OK;
}

// Notes in the shader which code reads the result of each LOAD last, where that stands before the
// next LOAD. Nothing in the library asks for it.
ztSTATUS recordLastUsers(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<Load> loads;
    TZC_TRY(loads.grow(optimizer->codes.size()));
    TZC_TRY(findLoadUsers(optimizer, loads));
    int32_t*& table = optimizer->shader->instructionMoveMap;
    for (const ztOPT_CODE* code : optimizer->codes) {
        const auto [next, lastUser, isStuck] = loads[code->id];
        if (!next || !lastUser || isStuck || lastUser->id > next->id ||
            !isGatherableLoad(optimizer, code))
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

// Puts a product right before the sum that reads it, where the code generator makes one instruction
// of both.
ztSTATUS ztOpt_OptimizeMADD(ztOPTIMIZER* optimizer) {
    if (!countCodes(optimizer, ztSL_MUL)) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    History history(optimizer);
    TZC_TRY(history.prepare());
    Scratch<Move> moves;
    for (ztOPT_CODE* code : optimizer->codes) {
        const uint32_t opcode = code->instruction.opcode;
        if (opcode == ztSL_ADD || opcode == ztSL_SUB) {
            ztOPT_CODE* first = ztOpt_IsFusableMUL(optimizer, history, code, 0);
            ztOPT_CODE* second = ztOpt_IsFusableMUL(optimizer, history, code, 1);
            if ((first || second) && first != code->prev && second != code->prev)
                TZC_TRY(moves.push({first ? first : second, code}));
        }
        history.pass(code);
    }
    TZC_TRY(makeMoves(optimizer, moves));
    return finish(optimizer, moves.size(),
                  "Optimize MUL and ADD for MADD instructions in the shader");
}

// `MOV t.x, a.x` and a later `MOV t.y, a.y` become `MOV t.xy, a.xy` in the place of the first.
ztSTATUS ztOpt_MergeVectorInstructions(ztOPTIMIZER* optimizer) {
    if (isHuge(optimizer) || countCodes(optimizer, ztSL_MOV) < 2) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    History history(optimizer);
    TZC_TRY(history.prepare());
    Scratch<ztOPT_CODE*> lastMove;  // by target
    TZC_TRY(lastMove.grow(optimizer->tempArray.size()));
    bool hasChanged = false;
    for (ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (inst.opcode == ztSL_MOV && isMovable(optimizer, code)) {
            ztOPT_CODE*& open = lastMove[inst.target.index];
            const Source source = sourceOf(inst, 0);
            if (open && differInLayoutOnly(open->instruction, inst) &&
                !(open->instruction.target.enable & inst.target.enable) &&
                !(source.isIndexed() && source.indexReg == inst.target.index) &&
                canRise(optimizer, history, code, open)) {
                ztSL_INSTRUCTION& merged = open->instruction;
                merged.target.enable |= inst.target.enable;
                for (uint32_t position = 0; position < 4; ++position)
                    if (inst.target.enable >> position & 1)
                        merged.source[0].swizzle =
                            ztOpt_SetSwizzleComponent(merged.source[0].swizzle, position,
                                                      componentAt(source.swizzle, position));
                ztOpt_DeleteCode(code);
                hasChanged = true;
            } else {
                open = code;
            }
        }
        history.pass(code);
    }
    return finish(optimizer, hasChanged, "Merged vector instructions in the shader");
}

// What only code behind a conditional jump reads is computed there, and not when that is skipped.
ztSTATUS ztOpt_MoveDefinitionBeforeUser(ztOPTIMIZER* optimizer) {
    if (!countCodes(optimizer, isJump)) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<Move> moves;
    Scratch<const ztOPT_CODE*> skips;  // the forward jumps that may be open
    uint32_t behindLoopHead = 0;
    Scratch<bool> isLoopHead;
    TZC_TRY(isLoopHead.grow(optimizer->codes.size()));
    for (const ztOPT_CODE* code : optimizer->codes)
        if (code->target && code->target->id <= code->id) isLoopHead[code->target->id] = true;
    for (ztOPT_CODE* code : optimizer->codes) {
        if (isLoopHead[code->id]) behindLoopHead = code->id + 1;
        while (skips.size() && skips[skips.size() - 1]->target->id <= code->id) skips.pop();
        for (const Place place : {Place::Source0, Place::Source1}) {
            ztOPT_CODE* definer = definerOf(optimizer, readAt(optimizer, code, place));
            // The definer reads no temp, so that none is moved in front of it, and stands in front
            // of a jump that may skip its only reader, with no head of a loop in between. What
            // looks at neighbouring fragments needs the value also of those that jump.
            if (!definer || !skips.size() || skips[skips.size() - 1]->id < definer->id ||
                behindLoopHead > definer->id || definer->flow.onlyUser() != code ||
                definer->flow.readCount || !isMovable(optimizer, definer) || isInGroup(code) ||
                hasFlag(code->instruction, kDerivative) ||
                optimizer->flow.cells[definer->instruction.target.index].writerCount > 1)
                continue;
            TZC_TRY(moves.push({definer, code}));
        }
        if (code->target && code->target->id > code->id) TZC_TRY(skips.push(code));
    }
    TZC_TRY(makeMoves(optimizer, moves));
    return finish(optimizer, moves.size(), "Moved definion instruction before its user");
}

// The users of each LOAD are gathered in front of the next LOAD, so that its value is not kept over
// many others. The shader gets a table of the last users.
ztSTATUS ztOpt_MoveLoadUsers(ztOPTIMIZER* optimizer) {
    release(optimizer->shader->instructionMoveMap);
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    if (countCodes(optimizer, ztSL_LOAD) < 2) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<Load> loads;
    TZC_TRY(loads.grow(optimizer->codes.size()));
    TZC_TRY(findLoadUsers(optimizer, loads));
    Scratch<Move> moves;
    for (ztOPT_CODE* code : optimizer->codes)
        if (const ztOPT_CODE* load = code->scratch;
            load && !loads[load->id].isStuck && isGatherableLoad(optimizer, load))
            TZC_TRY(moves.push({code, loads[load->id].next}));
    TZC_TRY(makeMoves(optimizer, moves));
    if (moves.size()) ztOpt_DestroyDataFlow(optimizer);
    TZC_TRY(recordLastUsers(optimizer));
    return finish(optimizer, moves.size() || optimizer->shader->instructionMoveMap,
                  "Moved user instructions for LOAD the shader");
}
