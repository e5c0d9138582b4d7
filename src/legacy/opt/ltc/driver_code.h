// Writes the array that the driver evaluates: for each collected instruction an expression, and for
// a quotient two. In it, a temp has the number of the first expression that writes it:
//
//     ADD  t5.x, scale, 1        0  ADD  t0.x, scale, 1
//     SIN  t7, scale             1  SIN  t1, scale
//     MUL  t5.y, t7, 2           2  MUL  t0.y, t1, 2
#pragma once

#include "legacy/opt/ltc/numbering.h"
#include "legacy/opt/ltc/steps.h"

namespace tzc::sl::opt {

class DriverCode {
  public:
    DriverCode(const ztOPTIMIZER* optimizer, Collection& collection)
        : optimizer_(optimizer),
          expressions_(collection.expressions),
          instructions_(collection.driverCode),
          expressionOf_(collection.expressionOf),
          temps_(collection.temps) {}

    ztSTATUS prepare() {
        const uint32_t count = optimizer_->codes.size();
        TZC_TRY(temps_.grow(optimizer_->tempArray.size() + 1));
        TZC_TRY(expressionOf_.grow(count));
        return numbering_.prepare(count);
    }
    ztSTATUS ztOpt_AddCodeToLTCList(ztOPT_CODE* code);

  private:
    ztSTATUS add(ztSL_INSTRUCTION inst, ztOPT_CODE* code);
    void addCost(const ztSL_INSTRUCTION& inst, Expression& expression) const;
    ztSTATUS findSame(const ztSL_INSTRUCTION& inst, uint32_t index);

    const ztOPTIMIZER* optimizer_;
    Scratch<Expression>& expressions_;
    Scratch<ztSL_INSTRUCTION>& instructions_;
    Scratch<uint32_t>& expressionOf_;
    Scratch<CollectedTemp>& temps_;
    Numbering numbering_;
};

}  // namespace tzc::sl::opt
