// Registers that hold nothing but what one function computes on its way. Front ends keep such
// values in global variables, which all copies of the function would share: then later passes see
// one register that is written again and again, and can neither pack what two copies compute nor
// drop the moves around it.
#pragma once

#include "opt/common/hidden_regs.h"

namespace tzc {

class OwnRegs {
  public:
    explicit OwnRegs(TZC_MM* mm) : mm_(mm), regs_(mm), gaps_(mm), jumpsDown_(mm) {}

    TZC_ERR find(NUR_Shader* shader);
    bool has(const NUR_Function* function, const NUR_Symbol* reg) const;
    // A copy has got a new register in place of one that the callee owns.
    TZC_ERR add(const NUR_Function* function, const NUR_Symbol* reg);

  private:
    struct Reg {
        const NUR_Function* function;           // the only one that names it
        bool isShared;                          // by several functions, or by two runs of one
        uint8_t written;                        // the channels with an id in writtenAt
        uint32_t writtenAt[NUR_CHANNEL_COUNT];  // that of a write which all ways pass
    };
    // What a way down has left out: all between a jump and a label.
    struct Gap {
        uint32_t from;
        uint32_t to;
    };

    void look(const NUR_Function* function, const HiddenRegs& hidden, NUR_Inst* inst);
    TZC_ERR passLabel(const NUR_Inst* label);
    bool isInGap(uint32_t place) const;

    TZC_MM* mm_;
    Vector<Reg> regs_;
    Vector<Gap> gaps_;       // at the place reached: from the top, and apart
    Vector<Gap> jumpsDown_;  // those that may lead farther than the function has been so far
};

}  // namespace tzc
