// Who reads what an instruction writes. For most registers one look at the code tells that, for a
// tenth of what the def-use chains cost. There are two such cases:
//
//   - Nobody else writes the channel. Then all its readers read this result.
//   - Several blocks write the register, and each reads only what it has written itself. Then the
//     readers of a result stand in the same block:
//
//     MOV   r.x, 1
//     ADD   a, r.x, 1       reads the first result alone
//     LABEL next
//     MOV   r.x, 2
//     ADD   b, r.x, 1       and this one the second
//     LABEL last
//     ADD   c, r.x, 1       With this line, r is *carried* from block to block. Who reads which
//                           result is not known then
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
            for (NUR_Inst* inst : instsOf(function)) {
                TZC_TRY(addReads(inst));
                addWrites(inst);
            }
        }
        return TZC_OK;
    }

    void forget() {
        regs_.clear();
        reads_.clear();
    }

    // Whether all readers of the result are known. Those of arrays, inputs and outputs never are.
    bool isKnown(NUR_Inst* inst) const {
        const Regs written = regsWritten(inst);
        return written.count == 1 && written.first < regs_.size() &&
               (isOnlyWriter(written) || !regs_[written.first].isCarried) &&
               !namesInput(inst->dest) && !namesOutput(inst->dest);
    }
    // visit(const Read&) for all that read a result of which they are known, until one call returns
    // false.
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
    // The instruction has gone to another block than its readers.
    void noteMoved(NUR_Inst* inst) {
        for (Reg& reg : recordsOf(regsWritten(inst))) reg.isCarried = true;
    }

  private:
    // After these lines of the example, r has
    //
    //                          written  writtenAgain  writtenHere     isCarried
    //     MOV   r.x, 1         x                      x
    //     MOV   r.x, 2         x        x             x, in `next`
    //     ADD   c, r.x, 1      x        x             x, in `next`    true: `last` reads it
    struct Reg {
        uint32_t lastRead;     // in reads_, counted from 1
        uint8_t written;       // channels
        uint8_t writtenAgain;  // those that several instructions write
        // Also when a block writes a channel twice: which of the two is read is not noted.
        bool isCarried;
        const TZC_BASIC_BLOCK* block;  // the last one that writes it
        uint8_t writtenHere;           // channels, in that block so far
    };

    bool isOnlyWriter(const Regs& written) const {
        return !(regs_[written.first].writtenAgain & written.channels);
    }

    std::span<Reg> recordsOf(const Regs& regs) const {
        if (regs.first >= regs_.size()) return {};
        return {regs_.data() + regs.first, std::min(regs.count, regs_.size() - regs.first)};
    }

    // Which register of an array is read or written is not known, so none has an only writer, or
    // keeps its value in a block.
    TZC_ERR addReads(NUR_Inst* inst) {
        TZC_ERR err = TZC_OK;
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = regsRead(inst, source);
            const bool isArray = read.count > 1;
            for (Reg& reg : recordsOf(read)) {
                if (isArray) reg.writtenAgain = NUR_ENABLE_XYZW;
                reg.isCarried = reg.isCarried || isArray || reg.block != inst->block ||
                                read.channels & ~reg.writtenHere;
                if (!err) err = reads_.push({inst, source, read.channels, reg.lastRead});
                reg.lastRead = reads_.size();
            }
        });
        return err;
    }
    void addWrites(NUR_Inst* inst) {
        const Regs written = regsWritten(inst);
        const bool isArray = written.count > 1;
        for (Reg& reg : recordsOf(written)) {
            reg.writtenAgain |= isArray ? written.channels : reg.written & written.channels;
            reg.written |= written.channels;
            if (std::exchange(reg.block, inst->block) != inst->block) reg.writtenHere = 0;
            reg.isCarried = reg.isCarried || isArray || reg.writtenHere & written.channels ||
                            NUR_Inst_IsPartialDestWrite(inst);
            reg.writtenHere |= written.channels;
        }
    }

    Vector<Reg> regs_;
    Vector<Read> reads_;
};

}  // namespace tzc
