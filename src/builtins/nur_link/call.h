// Writes the call of a linked function: arguments go into the registers of its parameters right
// before the CALL, and results come out of them right behind it.
#pragma once

#include "nur/emitter.h"
#include "support/vector.h"

namespace tzc {

// An argument or a modifier that is not there is null or undefined.
inline bool isGiven(const NUR_Operand* operand) {
    return operand && operand->kind > NUR_OPND_UNDEF;
}

class Call {
  public:
    Call(Emitter& code, NUR_Function* callee, TZC_MM* mm);

    // Parameters are counted by their registers.
    uint32_t parameterCount() const { return parameters_.size(); }
    bool takes(uint32_t index) const;  // an argument; false where there is no parameter
    bool gives(uint32_t index) const;  // a result; the same
    const char* nameOf(uint32_t index) const;

    // A parameter that is not there, or that only gives, is left alone.
    void pass(uint32_t index, const Value& argument);
    // Passes only some channels of it.
    void pass(uint32_t index, const Value& argument, uint32_t enable);
    // The texture reads in the callee become reads of that kind, unless it is unknown. The inliner
    // takes it from the CALL, as a later call of the same function may be for another kind.
    void call(uint32_t resOpType = NUR_RESOP_UNKNOWN);
    // It is a failure when the callee gives nothing there.
    Value result(uint32_t index);

    // Register `n` of a matrix, a struct or an OpenCL image.
    Value registerOf(const NUR_Operand* operand, uint32_t n);

  private:
    struct Parameter {
        const NUR_Symbol* variable;
        const NUR_Symbol* reg;
    };

    Emitter& code_;
    NUR_Function* callee_;
    Vector<Parameter> parameters_;
};

// An INTRINSIC or EXTCALL becomes the call of the function. Results that no argument takes go to
// the destination, in their order.
TZC_ERR replaceByCall(NUR_Inst* inst, NUR_Function* callee, TZC_MM* mm);

}  // namespace tzc
