#include "legacy/opt/ltc/steps.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

bool mayShareRegister(const ztSHADER* shader, const Source& a, const Source& b) {
    if (a.number() == b.number()) return a.index == b.index && a.indexReg == b.indexReg;
    const auto componentsOf = [&](const Source& source) {
        return typeInfoOf(uniformByNumber(shader, source.number())).components;
    };
    return componentsOf(a) + componentsOf(b) <= 4;
}

}  // namespace

// What the expression costs the shader. The driver gets some in another form, `inst`, than the
// shader has in `code`. Of a quotient it gets two expressions, and the first has no `code`:
//
//     code             inst              cost
//     -                RCP  r, b         1, or 2 for several components
//     DIV  t, a, b     MUL  t, a, r      1, or 0 if a is 1.0
//     NEG  t, a        MUL  t, a, -1     0
//
// Modifiers cost nothing, and to read a second constant register costs a copy.
uint32_t opt::ownCost(const ztOPTIMIZER* optimizer, const ztSL_INSTRUCTION& inst,
                      const ztOPT_CODE* code) {
    const Source a = sourceOf(inst, 0), b = sourceOf(inst, 1);
    switch (code ? code->instruction.opcode : inst.opcode) {
        case ztSL_MOV:
        case ztSL_NEG:
        case ztSL_ABS:
            return 0;
        case ztSL_DIV:
            return a.isConstant() && a.bits() == std::bit_cast<uint32_t>(1.0f) ? 0 : 1;
        // The chip computes one component at a time. All that is more than one counts as two.
        case ztSL_RCP:
        case ztSL_RSQ:
        case ztSL_SQRT:
        case ztSL_LOG:
        case ztSL_EXP:
            return std::has_single_bit(inst.target.enable + 0u) ? 1 : 2;
        case ztSL_SIN:
        case ztSL_COS:
        case ztSL_TAN:
        case ztSL_ASIN:
        case ztSL_ACOS:
        case ztSL_ATAN:
        case ztSL_POW:
        case ztSL_NORM:
        case ztSL_CROSS:
            return 2;
        default:
            break;
    }
    const bool needsCopy = !readsManyUniforms(optimizer) && a.isUniform() && b.isUniform() &&
                           !mayShareRegister(optimizer->shader, a, b);
    return needsCopy ? 2 : 1;
}
