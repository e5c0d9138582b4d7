// The steps of the collection of load-time constants, which collect.cpp introduces, and what they
// hand on.
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

struct Expression {
    ztOPT_CODE* code;    // null for the reciprocal in a quotient
    uint32_t sameAs;     // the first with the same value, which may be itself
    uint32_t cost;       // of it and what it reads, in instructions of the chip
    bool readsUniform;   // or what it reads does
    bool isChosen;       // to get a uniform
    ztUNIFORM* uniform;  // kept by the first, for all with its value
};

// What is known of a temp where the walk through the code is.
struct CollectedTemp {
    uint8_t components;  // that hold a load-time constant
    uint32_t number;     // in the driver's code, from 1
    uint32_t latest[4];  // the expression that has written each component last
};

struct Collection {
    Scratch<Expression> expressions;
    Scratch<ztSL_INSTRUCTION> driverCode;  // for each of them
    Scratch<uint32_t> expressionOf;        // by the code's id, from 1; 0 when it is not collected
    Scratch<CollectedTemp> temps;          // and one for reciprocals

    const Expression* find(const ztOPT_CODE* code) const {
        const uint32_t number = expressionOf[code->id];
        return number ? &expressions[number - 1] : nullptr;
    }
};

// cost.cpp: what the instruction costs the shader. The code is null for the reciprocal in a
// quotient.
uint32_t ownCost(const ztOPTIMIZER* optimizer, const ztSL_INSTRUCTION& inst,
                 const ztOPT_CODE* code);
// choose.cpp: decides which expressions get a uniform.
ztSTATUS chooseExpressions(ztOPTIMIZER* optimizer, Collection& collection);
// uniforms.cpp: makes these uniforms, and lets the shader read them.
ztSTATUS ztOpt_MakeLoadTimeConstantUniforms(ztOPTIMIZER* optimizer, Collection& collection);
// split_matrices.cpp: lets the front end's list of matrix products follow them.
ztSTATUS rekeySplitMatrices(ztOPTIMIZER* optimizer);

// Whether the chip reads several constant registers in one instruction.
inline bool readsManyUniforms(const ztOPTIMIZER* optimizer) {
    return ztHW_HasFeature(&optimizer->hwCaps, TZC_HW_MANY_CONST_READS);
}

}  // namespace tzc::sl::opt
