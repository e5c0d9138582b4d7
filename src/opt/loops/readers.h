// Who reads a register that one instruction writes. Most are of that kind, and for them one look at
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
    // for a channel that is written more than once.
    bool isKnown(NUR_Inst* inst) const {
        const Regs written = regsWritten(inst);
        return written.count == 1 && written.first < regs_.size() &&
               !(regs_[written.first].writtenAgain & written.channels) && !namesInput(inst->dest) &&
               !namesOutput(inst->dest);
    }
    // visit(const Read&) for all of the register until one call returns false.
    template <class Visit>
    bool all(uint32_t reg, Visit visit) const {
        for (uint32_t read = regs_[reg].lastRead; read; read = reads_[read - 1].previous) {
            if (!visit(reads_[read - 1])) return false;
        }
        return true;
    }

  private:
    struct Reg {
        uint32_t lastRead;  // counted from 1
        uint8_t written;    // by channel
        uint8_t writtenAgain;
    };

    std::span<Reg> recordsOf(const Regs& regs) const {
        if (regs.first >= regs_.size()) return {};
        return {regs_.data() + regs.first, std::min(regs.count, regs_.size() - regs.first)};
    }

    TZC_ERR add(NUR_Inst* inst) {
        const Regs written = regsWritten(inst);
        for (Reg& reg : recordsOf(written)) {
            reg.writtenAgain |=
                written.count > 1 ? written.channels : reg.written & written.channels;
            reg.written |= written.channels;
        }
        TZC_ERR err = TZC_OK;
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = regsRead(inst, source);
            for (Reg& reg : recordsOf(read)) {
                if (read.count > 1) reg.writtenAgain = NUR_ENABLE_XYZW;
                if (!err) err = reads_.push({inst, source, read.channels, reg.lastRead});
                reg.lastRead = reads_.size();
            }
        });
        return err;
    }

    Vector<Reg> regs_;
    Vector<Read> reads_;
};

}  // namespace tzc
