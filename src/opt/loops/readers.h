// Who reads what an instruction writes, where it alone writes the register, or each block that
// reads it has written it just before. Most registers are of that kind, and for them one look at
// the code says as much as the def-use chains, for a tenth of the cost.
#pragma once

#include "opt/common/code.h"
#include "support/vector.h"
#include "tzc/nur/shader.h"

namespace tzc {

class Readers {
  public:
    struct Read {
        NUR_Inst* inst;
        NUR_Operand* source;
        uint32_t channels;
        uint32_t previous;  // of the register
    };

    explicit Readers(TZC_MM* mm) : regs_(mm), reads_(mm) {}

    // Sees the code as it is the first time, and again after forget().
    TZC_ERR open(NUR_Shader* shader) {
        if (!regs_.empty()) return TZC_OK;
        TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(shader)));
        for (const NUR_Function* function : functionsOf(shader)) {
            for (NUR_Inst* inst : instsOf(function)) TZC_TRY(add(inst));
        }
        return TZC_OK;
    }

    void forget() {
        regs_.clear();
        reads_.clear();
    }

    // Whether all readers of the result are known. They are not for arrays, inputs and outputs, nor
    // where others write the channel too and its value is carried from block to block.
    bool isKnown(NUR_Inst* inst) const {
        const Regs written = regsWritten(inst);
        return written.count == 1 && written.first < regs_.size() &&
               (isOnlyWriter(written) || !regs_[written.first].isCarried) &&
               !namesInput(inst->dest) && !namesOutput(inst->dest);
    }
    // visit(const Read&) for all that read the result until one call returns false.
    template <class Visit>
    bool all(NUR_Inst* inst, Visit visit) const {
        const Regs written = regsWritten(inst);
        const bool isAlone = isOnlyWriter(written);
        for (uint32_t i = regs_[written.first].lastRead; i; i = reads_[i - 1].previous) {
            const Read& read = reads_[i - 1];
            const bool isReached = isAlone || isInSameBlock(inst, read.inst);
            if (isReached && read.channels & written.channels && !visit(read)) return false;
        }
        return true;
    }
    // The instruction goes to another block than its readers.
    void noteMoved(NUR_Inst* inst) {
        for (Reg& reg : recordsOf(regsWritten(inst))) reg.isCarried = true;
    }

  private:
    // Several blocks may write a register, if each reads only what it has written itself:
    //
    //     MOV   r.x, 1        written, writtenHere
    //     ADD   a, r.x, 1
    //     LABEL next
    //     MOV   r.x, 2        writtenAgain; writtenHere begins anew
    //     ADD   b, r.x, 1
    //     LABEL last
    //     ADD   c, r.x, 1     isCarried
    struct Reg {
        uint32_t lastRead;  // counted from 1
        uint8_t written;    // by channel
        uint8_t writtenAgain;
        uint8_t writtenHere;  // in this block, the last one that writes it
        bool isCarried;       // a block reads what another may have written, or writes it twice
        const TZC_BASIC_BLOCK* block;
    };

    bool isOnlyWriter(const Regs& written) const {
        return !(regs_[written.first].writtenAgain & written.channels);
    }

    std::span<Reg> recordsOf(const Regs& regs) const {
        if (regs.first >= regs_.size()) return {};
        return {regs_.data() + regs.first, std::min(regs.count, regs_.size() - regs.first)};
    }

    TZC_ERR add(NUR_Inst* inst) {
        TZC_ERR err = TZC_OK;
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = regsRead(inst, source);
            for (Reg& reg : recordsOf(read)) {
                // Which register of an array is read is not known, so none has an only writer.
                if (read.count > 1) reg.writtenAgain = NUR_ENABLE_XYZW;
                reg.isCarried = reg.isCarried || read.count > 1 || reg.block != inst->block ||
                                read.channels & ~reg.writtenHere;
                if (!err) err = reads_.push({inst, source, read.channels, reg.lastRead});
                reg.lastRead = reads_.size();
            }
        });
        const Regs written = regsWritten(inst);
        for (Reg& reg : recordsOf(written)) {
            reg.writtenAgain |=
                written.count > 1 ? written.channels : reg.written & written.channels;
            reg.written |= written.channels;
            if (std::exchange(reg.block, inst->block) != inst->block) reg.writtenHere = 0;
            reg.isCarried = reg.isCarried || written.count > 1 ||
                            reg.writtenHere & written.channels || NUR_Inst_IsPartialDestWrite(inst);
            reg.writtenHere |= written.channels;
        }
        return err;
    }

    Vector<Reg> regs_;
    Vector<Read> reads_;
};

}  // namespace tzc
