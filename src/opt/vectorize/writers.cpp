// Brings what makes B's sources in front of A, so that the two can meet. Without that, B would want
// a result that comes behind A, and somebody A's result before B:
//
//     A:  SQRT  u.x, t.x              ADD   v.x, a.y, 1
//         ADD   v.x, a.y, 1           SQRT  u.x, t.x
//         MUL   x.x, u.x, 2           MUL   x.x, u.x, 2
//     B:  SQRT  w.x, v.x              SQRT  w.x, v.x          can go to A now
#include "opt/vectorize/vectorize.h"

namespace tzc {
namespace {

// An instruction, and those that write its sources.
struct Writers {
    NUR_Inst* insts[8];
    uint32_t count;

    std::span<NUR_Inst*> all() { return {insts, count}; }
    bool has(const NUR_Inst* inst) const {
        return std::find(insts, insts + count, inst) != insts + count;
    }
};

// Whether only registers can keep the instruction from going elsewhere in its block.
bool isFreeToMove(const TZC_VEC& vec, NUR_Inst* inst) {
    bool canMove = hasRegNumber(inst->dest) && isPrivate(inst->dest) && !inst->isKept &&
                   inst->opcode != NUR_OP_MOVA && !NUR_Inst_IsPartialDestWrite(inst) &&
                   (worksByChannel(inst) || isDotProduct(inst->opcode));
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        canMove &= !hasRunTimeIndex(operand) && !vec.chains.hidden.has(operand);
    });
    return canMove;
}

bool touches(NUR_Inst* inst, const Regs& regs) {
    return regsWritten(inst).overlaps(regs) ||
           std::ranges::any_of(sourcesOf(inst), [&](NUR_Operand* source) {
               return regsRead(inst, source).overlaps(regs);
           });
}

// Lists what stands between A and B and makes what B reads, in the order of the block. That must
// not rest on A, and be little, or many results would wait for their readers.
bool findWriters(const TZC_VEC& vec, const NUR_Inst* a, NUR_Inst* b, Writers& writers) {
    writers = {.insts = {b}, .count = 1};
    for (uint32_t i = 0; i < writers.count; ++i) {
        NUR_Inst* reader = writers.insts[i];
        for (const NUR_Operand* source : sourcesOf(reader)) {
            for (const uint32_t def : vec.chains.defsOf(reader, source)) {
                NUR_Inst* writer = defAt(vec.chains.du, def)->inst;
                // With a load, which may still be on its way, A would come to wait for it.
                if (writer == a || (isInSameBlock(writer, a) && readsMemory(writer->opcode)))
                    return false;
                if (!comesBefore(a, writer) || !comesBefore(writer, reader) || writers.has(writer))
                    continue;
                if (writers.count == std::size(writers.insts) || !isFreeToMove(vec, writer))
                    return false;
                writers.insts[writers.count++] = writer;
            }
        }
    }
    std::ranges::sort(writers.all(), comesBefore);
    return true;
}

}  // namespace

TZC_ERR bringWritersUp(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreUp) {
    Writers writers;
    *outAreUp = findWriters(vec, a, b, writers);
    if (!*outAreUp) return TZC_OK;
    for (NUR_Inst* writer : writers.all()) {
        if (writer == b) break;
        *outAreUp = !touches(a, regsWritten(writer)) && canChangePlace(vec, writer, a, writer);
        if (!*outAreUp) break;
        TZC_TRY(vec.chains.moveBefore(a, writer));
        vec.noteChange();
    }
    return TZC_OK;
}

}  // namespace tzc
