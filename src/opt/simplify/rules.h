// The algebraic identities of the simplifier, as data.
#pragma once

#include <span>

#include "opt/common/code.h"

namespace tzc {

// A check of the instruction, mostly of one of its sources.
using TZC_SIMP_RULE_STEP = bool (*)(const NUR_Inst* inst);

// When all checks hold, the transform leaves an instruction that does the same more cheaply.
struct SimplifyRule {
    uint32_t opcode;
    TZC_SIMP_RULE_STEP checks[2];  // the second may be left out
    TZC_ERR (*transform)(NUR_Inst* inst);
};

// In the order in which they are tried.
std::span<const SimplifyRule> TZC_SIMP_GetRules(uint32_t opcode);

// Whether a move can do what the instruction does besides its operation.
bool isPlainEnough(const NUR_Inst* inst);
// The first that applies, or null.
const SimplifyRule* ruleFor(const NUR_Inst* inst);

}  // namespace tzc
