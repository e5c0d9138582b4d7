// Whether a register still holds what a move has read of it, when a reader of the copy comes to
// read the register instead. In one block that is a look at what stands between. Else all blocks
// count that may run after the move and before the reader:
//
//     MOV   t, a
//     JMPC  next, ...
//     MOV   a, 1            some threads come through here, so the ADD must go on reading t
//     LABEL next
//     ADD   x, t, 1
#include "opt/copies/forwarding.h"

namespace tzc {
namespace {

// Whether a call may run between the two instructions, which lie in different blocks. True as well
// when some way to `inst` does not come through `move`: then the copy may be from an earlier call
// of the function. If not, it has marked all blocks on the way, and isOnPath() knows them until the
// next search.
bool TZC_CPP_HasCallOnPath(TZC_CPP& cpp, const NUR_Inst* move, const NUR_Inst* inst) {
    ++cpp.search;
    cpp.pending.clear();
    if (move->block->flowKind == TZC_FLOW_CALL) return true;
    for (const TZC_BASIC_BLOCK* block = inst->block;; block = cpp.pending.pop()) {
        if (block->flowKind == TZC_FLOW_CALL || block->flowKind == TZC_FLOW_ENTRY) return true;
        for (const TZC_BASIC_BLOCK* before : predecessorsOf<TZC_BASIC_BLOCK>(block)) {
            if (before != move->block &&
                std::exchange(cpp.visits[before->globalId], cpp.search) != cpp.search) {
                cpp.pending.pushReserved(before);
            }
        }
        if (cpp.pending.empty()) return false;
    }
}

bool isOnPath(const TZC_CPP& cpp, const TZC_BASIC_BLOCK* block) {
    return cpp.visits[block->globalId] == cpp.search;
}

// An instruction that writes the register between the move and its reader; null when there is none.
// To be asked when TZC_CPP_HasCallOnPath() has found no call. Only a MOV gets here, which reads one
// register: a COPY is of a uniform, which nobody writes.
NUR_Inst* writerOnPath(const TZC_CPP& cpp, const Forwarding& f, const Regs& regs) {
    for (const TZC_DU_DEF* def : defsOfReg(cpp.chains.du, regs.first)) {
        NUR_Inst* writer = def->inst;
        if (!nurEnableHas(regs.channels, def->channel) || !isRealInst(writer)) continue;
        if (isOnPath(cpp, writer->block) || comesBefore(f.move, writer) ||
            comesBefore(writer, f.inst)) {
            return writer;
        }
    }
    return nullptr;
}

bool isNeverWritten(const TZC_CPP& cpp, const Regs& regs) {
    for (const TZC_DU_DEF* def : defsOfReg(cpp.chains.du, regs.first)) {
        if (isRealInst(def->inst)) return false;
    }
    return true;
}

}  // namespace

bool isOriginalIntact(TZC_CPP& cpp, const Forwarding& f) {
    const Regs regs = regsRead(f.move, f.original);
    const bool isHidden = cpp.chains.hidden.has(f.original) || hasRunTimeIndex(f.original);
    if (!regs && !isHidden) return true;
    if (regs.overlaps(regsWritten(f.move)) || cpp.chains.isEmitted(regs)) return false;
    if (isInSameBlock(f.move, f.inst)) {
        const NUR_Inst* obstacle =
            comesBefore(f.move, f.inst)
                ? cpp.chains.changerBetween(f.move, f.inst, f.move, f.original)
                : f.move;
        return !obstacle ||
               refuseForward(cpp, "[FW] ==> bail out because of redefine or call\n", obstacle);
    }
    if (!cpp.data.global || isHidden)
        return refuseForward(cpp, "[FW] ==> bail out because of not same BB\n");
    if (isNeverWritten(cpp, regs)) return true;
    if (TZC_CPP_HasCallOnPath(cpp, f.move, f.inst))
        return refuseForward(cpp, "[FW] ==> bail out because of call\n");
    const NUR_Inst* writer = writerOnPath(cpp, f, regs);
    return !writer || refuseForward(cpp, "[FW] ==> bail out because of redefine\n", writer);
}

}  // namespace tzc
