// The registers of a thread that does the work of several invocations, for which the code is
// copied.
#pragma once

#include "nur/views.h"
#include "support/vector.h"
#include "tzc/nur/shader.h"

namespace tzc {

// Each copy has registers of its own: in copy k, register r has the number r + k * regCount, where
// regCount is how many there were. Only inputs that are the same for the whole work group are
// shared.
class CopiedRegs {
  public:
    CopiedRegs(NUR_Shader* shader, TZC_MM* mm)
        : shader_(shader),
          regCount_(NUR_Shader_GetVirRegCount(shader)),
          isOwn_(mm),
          variables_(mm) {}

    // Looks at the main function as it is, and keeps numbers free for so many copies of it.
    TZC_ERR find(uint32_t copyCount);

    // Makes an operand of copied code name the register of its copy.
    TZC_ERR _tzcHWP_DuplicateOperandSymbol(NUR_Operand* operand, uint32_t copy);

    // Writes code that gives each copy its ids, where the work group is cut in this dimension.
    TZC_ERR setUpInputs(uint32_t dimension);

  private:
    bool isOwn(uint32_t reg) const { return reg < regCount_ && isOwn_[reg]; }
    TZC_ERR duplicateVariable(const NUR_Symbol* variable, uint32_t distance,
                              NUR_Symbol** outDuplicate);
    TZC_ERR findDuplicate(NUR_Symbol* symbol, uint32_t copy, NUR_Symbol** outDuplicate);

    NUR_Shader* shader_;
    uint32_t copyCount_ = 0;
    uint32_t regCount_;
    Vector<bool> isOwn_;             // by register: each copy needs one for itself
    Vector<NUR_Symbol*> variables_;  // those that were made for copies, by first register
};

}  // namespace tzc
