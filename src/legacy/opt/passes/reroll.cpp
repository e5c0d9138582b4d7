// Turns a long run of loads at a constant stride, each of which goes into a running result, back
// into a loop. For sums of words, for instance:
//
//     LOAD a, base, 0                MOV    running, start
//     ADD  s1, start, a              MOV    offset, 0
//     LOAD b, base, 4          loop: LOAD   a, base, offset
//     ADD  s2, s1, b                 ADD    next, running, a          next is s1
//     LOAD c, base, 8                MOV    running, next
//     ADD  s3, s2, c                 ADD    step, offset, 4
//     ...                            MOV    offset, step
//     LOAD z, base, 96               JMP.LE loop, offset, 96
//     ADD  result, s24, z            MOV    result, running
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kFewestRounds = 21;  // that are worth a loop

// A LOAD, perhaps a MOV of its value, and the operation.
struct Round {
    ztOPT_CODE* load;
    ztOPT_CODE* operation;
    uint32_t accumulator;  // which source of the operation
    int64_t offset;
};

// Whether the code's result is for nothing but this source of the user, in the same block.
bool feedsOnly(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code, const ztOPT_CODE* user,
               uint32_t which) {
    return hasPlainTarget(optimizer, code->instruction) && code->flow.onlyUser() == user &&
           optimizer->flow.cells[code->instruction.target.index].writerCount == 1 &&
           code->flow.block == user->flow.block && isDirect(sourceOf(user->instruction, which)) &&
           definerOf(optimizer, readAt(optimizer, user, placeOfSource(which))) == code;
}

// The round has no load when none begins there. A load that reads a temp is none: its address might
// differ by more than the offset.
Round roundAt(const ztOPTIMIZER* optimizer, ztOPT_CODE* load) {
    const Source offset = sourceOf(load->instruction, 1);
    if (load->instruction.opcode != ztSL_LOAD || isInGroup(load) || load->flow.readCount ||
        !offset.isConstant() || offset.hasModifier() ||
        (offset.format != ztSL_INT && offset.format != ztSL_UINT))
        return {};
    ztOPT_CODE* value = load;
    if (load->next->instruction.opcode == ztSL_MOV && feedsOnly(optimizer, load, load->next, 0))
        value = load->next;
    ztOPT_CODE* operation = value->next;
    if (!isMovable(optimizer, operation) || operation->instruction.target.condition) return {};
    for (const uint32_t which : {0, 1}) {
        const Source accumulator = sourceOf(operation->instruction, 1 - which);
        if (feedsOnly(optimizer, value, operation, which) && accumulator.isTemp() &&
            isDirect(accumulator) && accumulator.index != value->instruction.target.index &&
            accumulator.format == operation->instruction.target.format)
            return {load, operation, 1 - which,
                    offset.format == ztSL_INT ? int64_t{static_cast<int32_t>(offset.bits())}
                                              : offset.bits()};
    }
    return {};
}

// The instruction without what differs from round to round.
ztSL_INSTRUCTION shapeOf(ztSL_INSTRUCTION inst) {
    inst.srcLoc = inst.target.index = 0;
    for (ztSL_SOURCE& source : inst.source)
        if (source.kind == ztSL_KIND_TEMP) source.index = 0;
    if (inst.opcode == ztSL_LOAD) inst.source[1].index = inst.sourceIndexReg[1] = 0;
    return inst;
}

// Whether the next round does the same, with the result of the last one.
bool follows(const ztOPTIMIZER* optimizer, const Round& last, const Round& next) {
    if (!next.load || next.accumulator != last.accumulator ||
        !feedsOnly(optimizer, last.operation, next.operation, next.accumulator))
        return false;
    for (const ztOPT_CODE *one = last.load, *other = next.load; one != next.load;
         one = one->next, other = other->next) {
        const ztSL_INSTRUCTION a = shapeOf(one->instruction), b = shapeOf(other->instruction);
        if (std::memcmp(&a, &b, sizeof a)) return false;
    }
    return true;
}

int64_t ztOpt_GetLoadOffsetStride(const Round& round, const Round& next) {
    return next.offset - round.offset;
}

// The first round becomes the body of the loop.
ztSTATUS reroll(ztOPTIMIZER* optimizer, const Round& first, const Round& last, int64_t stride) {
    const uint32_t format = first.load->instruction.source[1].format;
    const uint32_t temps = newTemps(optimizer, 3);
    const Target offset = target(temps, ztSL_ENABLE_X, format);
    const Target step = target(temps + 1, ztSL_ENABLE_X, format);
    ztSL_INSTRUCTION& operation = first.operation->instruction;
    const Target next = target(operation.target.index, operation.target.enable,
                               operation.target.format, operation.target.precision);
    Target running = next, result = next;
    running.index = temps + 2;
    result.index = last.operation->instruction.target.index;
    Source start = next.read();
    start.index = operation.source[first.accumulator].index;

    ztOpt_ClearCodeRange(first.operation->next, last.operation->next);
    operation.source[first.accumulator].index = running.index;
    setSource(first.load->instruction, 1, offset.read());
    // Before the loop. Each MOV takes over the record in which the LOAD was, and `load` is the one
    // that it has now.
    ztOPT_CODE* load = first.load;
    TZC_TRY(ztOpt_PrependToCode(optimizer, load, instruction(ztSL_MOV, running, start), &load));
    TZC_TRY(ztOpt_PrependToCode(
        optimizer, load, instruction(ztSL_MOV, offset, constant(first.offset, format)), &load));
    // Behind the operation.
    ztOPT_CODE* end = first.operation;
    for (const ztSL_INSTRUCTION& inst :
         {instruction(ztSL_MOV, running, next.read()),
          instruction(ztSL_ADD, step, offset.read(), constant(stride, format)),
          instruction(ztSL_MOV, offset, step.read()),
          instruction(ztSL_JMP, offset.when(ztSL_COND_LE), offset.read(),
                      constant(last.offset, format))})
        TZC_TRY(ztOpt_AddCodeAfter(optimizer, end, inst, &end));
    end->target = load;
    return ztOpt_AddCodeAfter(optimizer, end, instruction(ztSL_MOV, result, running.read()));
}

}  // namespace

ztSTATUS ztOpt_RerollLoops(ztOPTIMIZER* optimizer) {
    if (countCodes(optimizer, ztSL_LOAD) < kFewestRounds) return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    bool hasChanged = false;
    for (uint32_t id = 0; id < optimizer->codes.size(); ++id) {
        const Round first = roundAt(optimizer, optimizer->codes[id]);
        if (!first.load) continue;
        Round last = first;
        int64_t stride = 0;
        uint32_t count = 1;
        for (;; ++count) {
            const Round next = roundAt(optimizer, last.operation->next);
            if (!follows(optimizer, last, next)) break;
            if (count == 1) stride = ztOpt_GetLoadOffsetStride(first, next);
            if (ztOpt_GetLoadOffsetStride(last, next) != stride) break;
            last = next;
        }
        id = last.operation->id;
        if (count < kFewestRounds || stride <= 0 || last.offset + stride > INT32_MAX) continue;
        TZC_TRY(reroll(optimizer, first, last, stride));
        hasChanged = true;
    }
    return finish(optimizer, hasChanged, "Optimize reroll loops in the shader");
}
