// Where somebody still reads what the ways of threading.cpp would skip. Here c is live at `then`,
// so no way may lead there that skips the MOV:
//
//     MOV      c, b
//     JMPC.eq  else, c, 0
//     LABEL    then
//     ADD      x, c, 1
//
// It is the liveness of the few registers that skipped instructions write.
#pragma once

#include "opt/common/code.h"
#include "support/map.h"
#include "support/vector.h"

namespace tzc {

class SkippedValues {
  public:
    explicit SkippedValues(TZC_MM* mm) : regs_(mm), lives_(mm), kills_(mm), open_(mm) {}

    // To be called for each instruction that may be skipped. It writes one register or none.
    TZC_ERR add(NUR_Inst* inst);
    // Finds where the results of all these are live.
    TZC_ERR find(const NUR_Shader* shader);
    // Whether somebody reads one of the channels at the start of the block or behind it, before it
    // is written again.
    bool isLive(const Regs& written, const TZC_BASIC_BLOCK* block) const;

  private:
    struct Reg {
        const NUR_Function* owner;     // skips a write of it; null when none does
        const TZC_BASIC_BLOCK* block;  // the last one looked at that names it
        uint8_t written;               // channels, in that block so far
        // It counts as live everywhere, since its value may outlast a call. So it is if
        //     ways of two functions skip writes of it              add()
        //     one function writes it and another reads it          noteReads()
        //     the function, called again, may read it first, and
        //     so what its earlier call has left                    find()
        bool outlastsCalls;
    };
    // A channel of a register, at the start of a block.
    struct Point {
        uint32_t blockId;
        uint32_t channel;  // those of all registers in a row
    };
    struct Live {
        const TZC_BASIC_BLOCK* block;
        uint32_t channel;
    };

    bool mayBeSkipped(const NUR_Inst* inst, const NUR_Operand* operand) const;
    uint8_t& writtenIn(const TZC_BASIC_BLOCK* block, Reg& reg) const;
    TZC_ERR noteReads(const NUR_Function* function, const TZC_BASIC_BLOCK* block, NUR_Inst* inst);
    TZC_ERR noteWrite(const TZC_BASIC_BLOCK* block, NUR_Inst* inst);
    TZC_ERR noteLive(const TZC_BASIC_BLOCK* block, uint32_t channel);

    Vector<Reg> regs_;
    Set<Point> lives_;
    Set<Point> kills_;   // written in the block, so that no earlier value gets past it
    Vector<Live> open_;  // of lives_, those whose predecessors are still to be asked
};

}  // namespace tzc
