/*
 * Warns about geometry shader outputs whose values are lost around EMIT_VERTEX. The walk must pass
 * the instructions to note() in code order, which keeps bit masks of outputs up to main's first
 * jump, call or return. warn() comes after the walk and joins these masks with two scans of the
 * code. The scans find what the masks cannot show: a layer written too late, and a loop that emits
 * again without a new write.
 */
#include "legacy/link/handed_over/vertices.h"

namespace tzc::tree {

void Vertices::note(const Inst& inst) {
    if (!isStraight_ || isInFunction(inst)) return;
    isStraight_ = !sl::isJump(inst) && inst.opcode != ztSL_CALL && inst.opcode != ztSL_RET;
    // With outputs 0 and 1, a vertex that has both leaves their bits in missing_ clear. If the
    // next has only output 0, ~0b01 sets bit 1. The exchange also empties written_ for the vertex
    // after it.
    if (inst.opcode == ztSL_EMIT_VERTEX)
        missing_ |= ~std::exchange(written_, 0);
    else if (sl::roleOf(inst) == sl::Role::Written)
        written_ |= outputsWritten(inst);
    // Also keeps what is written behind a vertex that lacked it, so that warn() can leave out
    // outputs that were never written.
    everWritten_ |= written_;
}

Vertices::Outputs Vertices::outputsWritten(const Inst& inst) const {
    const sl::Target target = sl::targetOf(inst);
    // An indexed write may reach any output, so the current vertex counts as complete.
    if (target.isIndexed()) return ~Outputs{0};
    Outputs written = 0;
    // The bound on the index comes first, because a shift by 64 or more is undefined.
    for (const ztOUTPUT* output : outputsOf(shader_))
        if (output->index < kMostOutputs && output->tempIndex == target.number())
            written |= Outputs{1} << output->index;
    return written;
}

bool Vertices::isInFunction(const Inst& inst) const {
    return routinesOf(shader_).find(
        [&](const ztFUNCTION* routine) { return sl::holds(routine, indexOf(shader_, inst)); });
}

// Whether a geometry shader writes the output, but only where no vertex is emitted any more.
// Functions may run in any order.
static bool isWrittenTooLate(const ztSHADER* shader, const ztOUTPUT* output) {
    if (shader->functionCount) return false;
    const std::span<const Inst> code = codeOf(shader);
    size_t end = code.size();  // behind the last EMIT_VERTEX
    while (end && code[end - 1].opcode != ztSL_EMIT_VERTEX) --end;
    const auto writes = [&](const Inst& inst) {
        const sl::Target target = sl::targetOf(inst);
        return sl::roleOf(inst) == sl::Role::Written &&
               (target.isIndexed() || target.number() + target.offset() == output->tempIndex);
    };
    const auto leadsBack = [&](const Inst& inst) {
        return sl::isJump(inst) && inst.target.index < end;
    };
    // With the last EMIT_VERTEX at 3, end is 4: a jump behind it to 3 may emit again, one to 4
    // cannot. Without any vertex end is 0 and nothing is reported.
    return end && std::ranges::none_of(code.first(end), writes) &&
           std::ranges::none_of(code.subspan(end), leadsBack) &&
           std::ranges::any_of(code.subspan(end), writes);
}

// Whether a loop emits vertices, and the output is only written in front of it, for the first one.
// What may leave the loop, or pass over the vertex, may also see to it that there is no second.
static bool isWrittenOnce(const ztSHADER* shader, const ztOUTPUT* output) {
    const std::span<const Inst> code = codeOf(shader);
    // The difference is compared as unsigned, so one test checks both ends: with tempIndex 4 and 4
    // rows, 4 to 7 match, while 3 wraps round to a huge number.
    const auto writes = [&](const Inst& inst) {
        return sl::roleOf(inst) == sl::Role::Written &&
               sl::targetOf(inst).number() - output->tempIndex <
                   std::max(sl::typeInfoOf(output).rows, 1u);
    };
    // A loop is what lies between a backward jump and its target. note() sees just its first pass,
    // where the vertex still has the value from in front.
    const auto repeats = [&](const Inst& jump) {
        const uint32_t start = jump.target.index, end = indexOf(shader, jump);
        if (!sl::isJump(jump) || start >= end) return false;
        const std::span<const Inst> loop = code.subspan(start, end - start);
        const auto vertex = std::ranges::find(loop, ztSL_EMIT_VERTEX, &Inst::opcode);
        if (vertex == loop.end()) return false;
        // A jump to `end` stays in the loop, as it lands on the backward jump itself. Inner jumps
        // matter only in front of the vertex, which they might skip.
        const auto mayMatter = [&](const Inst& inst) {
            const uint32_t target = inst.target.index;
            const bool isOutside = target < start || target > end;
            return inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET || writes(inst) ||
                   (sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).isIndexed()) ||
                   (sl::isJump(inst) && (isOutside ? sl::isGoto(inst) : &inst < &*vertex));
        };
        return std::ranges::none_of(loop, mayMatter) &&
               std::ranges::any_of(code.first(start), writes);
    };
    return shader->layout.geometry.maxVertices > 1 && std::ranges::any_of(code, repeats);
}

void Vertices::warn() const {
    const ztOUTPUT* layer = outputsOf(shader_).find(
        [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_LAYER); });
    if (layer && isWrittenTooLate(shader_, layer))
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the geometry shader writes its gl_Layer behind the last EMIT_VERTEX, in vain");
    // One vertex of a primitive may give what counts for all of it.
    const ztOUTPUT* lost = outputsOf(shader_).find([&](const ztOUTPUT* output) {
        // Other built-ins, such as the layer, are left out here.
        const bool isOfVertex = !sl::isBuiltin(output) ||
                                sl::isBuiltin(output, ztBUILTIN_POSITION) ||
                                sl::isBuiltin(output, ztBUILTIN_POINT_SIZE);
        return isOfVertex && output->shaderMode != ztINTERPOLATE_FLAT &&
               output->index < kMostOutputs &&
               (everWritten_ & missing_ & Outputs{1} << output->index ||
                isWrittenOnce(shader_, output));
    });
    if (lost)
        TZC_WARN(
            ztSTATUS_INVALID_DATA,
            "the geometry shader emits a vertex without writing its %s, which is undefined behind "
            "each EMIT_VERTEX",
            sl::shownName(lost));
}

}  // namespace tzc::tree
