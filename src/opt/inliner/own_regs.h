// Registers that hold nothing but what one function computes on its way. Front ends keep such
// values in global variables, which all copies of the function would share: then later passes see
// one register that is written again and again, and can neither pack what two copies compute nor
// drop the moves around it.
//
// A register is the function's own when nobody else names it, and each read finds a write above it
// that no thread has left out (gaps.h).
#pragma once

#include "opt/common/hidden_regs.h"
#include "opt/inliner/gaps.h"

namespace tzc {

class OwnRegs {
  public:
    explicit OwnRegs(TZC_MM* mm) : mm_(mm), regs_(mm), gaps_(mm) {}

    TZC_ERR find(NUR_Shader* shader);
    bool has(const NUR_Function* function, const NUR_Symbol* reg) const;
    // A copy has got a new register in place of one that the callee owns.
    TZC_ERR add(const NUR_Function* function, const NUR_Symbol* reg);

  private:
    struct Reg {
        const NUR_Function* function;           // the last one so far that names it
        bool isShared;                          // by several functions, or by two runs of one
        uint8_t written;                        // the channels with a number in writtenAt
        uint32_t writtenAt[NUR_CHANNEL_COUNT];  // that of a write which was in no gap then
    };

    Reg* recordOf(const NUR_Function* function, const HiddenRegs& hidden,
                  const NUR_Operand* operand);
    void shareArray(const Regs& regs);
    bool isWritten(const Reg& reg, uint32_t channel) const;
    void noteRead(Reg& reg, uint32_t channels) const;
    void noteWrite(Reg& reg, uint32_t channels, const NUR_Inst* inst) const;

    TZC_MM* mm_;
    Vector<Reg> regs_;
    Gaps gaps_;  // where find() has come to
};

}  // namespace tzc
