// Moves and merges single instructions so that the patterns of the legacy code generator match and
// fewer instructions run. Code for the full linker is left alone.
#include "legacy/opt/passes/placement.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

// Jumps to a destination must run the moved codes too, so the first of them takes over its record
// (ztOpt_PrependToCode). Its `scratch` says where its own instruction stands since then.
ztSTATUS opt::makeMoves(ztOPTIMIZER* optimizer, const Scratch<Move>& moves) {
    for (const auto& [code, destination] : moves) destination->scratch = destination;
    for (const auto& [code, destination] : moves)
        TZC_TRY(ztOpt_MoveCodeListBefore(optimizer, code, code, destination->scratch,
                                         &destination->scratch));
    return ztSTATUS_OK;
}

bool opt::canRise(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* code,
                  const ztOPT_CODE* limit) {
    return isMovable(optimizer, code) && history.ztOpt_IsInSameStraightLine(limit, code) &&
           !history.ztOpt_IsOperandRedefined(code->instruction, limit) &&
           !history.isTouchedAfter(code->instruction.target.index, limit);
}

// ---------------------------------------------------------------- products beside their sums

namespace {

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

// ---------------------------------------------------------------- parts of vectors

namespace {

// Whether they differ only in the components that they write and read.
bool differInLayoutOnly(ztSL_INSTRUCTION one, const ztSL_INSTRUCTION& other) {
    one.target.enable = other.target.enable;
    one.source[0].swizzle = other.source[0].swizzle;
    return !std::memcmp(&one, &other, offsetof(ztSL_INSTRUCTION, srcLoc));
}

// Whether the later MOV can become a part of the earlier one.
bool canMerge(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* earlier,
              const ztOPT_CODE* later) {
    const ztSL_INSTRUCTION &one = earlier->instruction, &other = later->instruction;
    const Source source = sourceOf(other, 0);
    const bool readsOwnIndex = source.isIndexed() && source.indexReg == other.target.index;
    return differInLayoutOnly(one, other) && !(one.target.enable & other.target.enable) &&
           !readsOwnIndex && canRise(optimizer, history, later, earlier);
}

void addPart(ztSL_INSTRUCTION& merged, const ztSL_INSTRUCTION& part) {
    merged.target.enable |= part.target.enable;
    uint32_t swizzle = merged.source[0].swizzle;
    for (uint32_t position = 0; position < 4; ++position)
        if (part.target.enable >> position & 1)
            swizzle = ztOpt_SetSwizzleComponent(swizzle, position,
                                                componentAt(part.source[0].swizzle, position));
    merged.source[0].swizzle = swizzle;
}

}  // namespace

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
            ztOPT_CODE*& earlier = lastMove[inst.target.index];
            if (earlier && canMerge(optimizer, history, earlier, code)) {
                addPart(earlier->instruction, inst);
                ztOpt_DeleteCode(code);
                hasChanged = true;
            } else {
                earlier = code;
            }
        }
        history.pass(code);
    }
    return finish(optimizer, hasChanged, "Merged vector instructions in the shader");
}

// ---------------------------------------------------------------- values behind jumps

namespace {

// Whether the instruction can wait until right before its only reader. As it reads no temp, nothing
// that it needs can change on the way, and no other moved instruction is its reader.
bool canWait(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code, const ztOPT_CODE* reader) {
    // What looks at neighbouring fragments needs the value also of those that jump.
    const bool looksAtNeighbours = hasFlag(reader->instruction, kDerivative);
    return code->flow.onlyUser() == reader && !code->flow.readCount && isMovable(optimizer, code) &&
           !isInGroup(reader) && !looksAtNeighbours &&
           optimizer->flow.cells[code->instruction.target.index].writerCount <= 1;
}

}  // namespace

// What only code behind a jump reads is computed there, and not when the jump skips that:
//
//     SIN   t, a           JMP.Z past, b
//     JMP.Z past, b        SIN   t, a
//     ADD   u, t, c        ADD   u, t, c
//     past:                past:
//
// But nothing moves into a loop, where it would run each time.
ztSTATUS ztOpt_MoveDefinitionBeforeUser(ztOPTIMIZER* optimizer) {
    if (!countCodes(optimizer, isJump)) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<bool> isLoopHead;
    TZC_TRY(isLoopHead.grow(optimizer->codes.size()));
    for (const ztOPT_CODE* code : optimizer->codes)
        if (code->target && code->target->id <= code->id) isLoopHead[code->target->id] = true;
    Scratch<Move> moves;
    Scratch<const ztOPT_CODE*> skips;  // the forward jumps over the present code
    uint32_t behindLoopHead = 0;       // the id behind the last one that was passed
    for (ztOPT_CODE* code : optimizer->codes) {
        if (isLoopHead[code->id]) behindLoopHead = code->id + 1;
        while (skips.size() && skips[skips.size() - 1]->target->id <= code->id) skips.pop();
        for (const Place place : {Place::Source0, Place::Source1}) {
            ztOPT_CODE* definer = definerOf(optimizer, readAt(optimizer, code, place));
            if (!definer || !skips.size()) continue;
            const bool isSkippedAlone = skips[skips.size() - 1]->id > definer->id;
            const bool isInSameLoop = behindLoopHead <= definer->id;
            if (isSkippedAlone && isInSameLoop && canWait(optimizer, definer, code))
                TZC_TRY(moves.push({definer, code}));
        }
        if (code->target && code->target->id > code->id) TZC_TRY(skips.push(code));
    }
    TZC_TRY(makeMoves(optimizer, moves));
    return finish(optimizer, moves.size(), "Moved definion instruction before its user");
}
