// Which results of a function are worth a register of their own, because they may be wanted again
// after their register has been overwritten. That is so where functions were inlined and loops
// unrolled: the copies share their registers.
#pragma once

#include "nur/views.h"
#include "support/vector.h"

namespace tzc {

class RepeatedCode {
  public:
    explicit RepeatedCode(TZC_MM* mm) : texts_(mm), counts_(mm) {}

    TZC_ERR find(const NUR_Function* function);
    // Of the function's instructions, by their number in the order of its blocks.
    bool isWorthSaving(uint32_t number) const;

  private:
    // What an instruction looked like at first, as places in counts_.
    struct Text {
        uint32_t whole;
        uint32_t result;  // the operation and the destination alone
        bool isLoad;
    };
    static Text textOf(const NUR_Inst* inst);

    Vector<Text> texts_;
    Vector<uint8_t> counts_;  // how many have the text, up to 2
};

}  // namespace tzc
