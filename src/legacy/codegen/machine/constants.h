// Constants that are no immediates. They share the components of constant registers; when those are
// all taken, the code may load them from the shader's constant block.
#pragma once

#include "legacy/codegen/machine/registers.h"

struct ztCG_CONSTANT {
    uint32_t reg;
    uint32_t swizzle;  // reads the values in their order, and repeats the last
    bool isInTemp;     // loaded just now, for the next machine instruction
};

// The values are those of x up to the highest component of the mask; the mask says which matter. An
// earlier constant that has them in a row gives its place. Outside the generation of code nothing
// is loaded. No room is ztSTATUS_LIMIT_EXCEEDED.
ztSTATUS _ztCG_AllocConstant(ztCODEGEN* codegen, uint32_t mask, const uint32_t* values,
                             ztCG_CONSTANT* constant);

namespace tzc::cg {

// Floats and integers are the same words.
template <class... Values>
ztSTATUS allocWords(ztCODEGEN* codegen, ztCG_CONSTANT* constant, Values... values) {
    const uint32_t words[] = {std::bit_cast<uint32_t>(values)...};
    return _ztCG_AllocConstant(codegen, sl::firstComponents(sizeof...(values)), words, constant);
}

}  // namespace tzc::cg

// clang-format off
inline constexpr auto _ztCG_AllocConstFloat1 = tzc::cg::allocWords<float>;
inline constexpr auto _ztCG_AllocConstFloat2 = tzc::cg::allocWords<float, float>;
inline constexpr auto _ztCG_AllocConstFloat3 = tzc::cg::allocWords<float, float, float>;
inline constexpr auto _ztCG_AllocConstFloat4 = tzc::cg::allocWords<float, float, float, float>;
inline constexpr auto _ztCG_AllocConstUint1 = tzc::cg::allocWords<uint32_t>;
inline constexpr auto _ztCG_AllocConstUint2 = tzc::cg::allocWords<uint32_t, uint32_t>;
inline constexpr auto _ztCG_AllocConstUint3 = tzc::cg::allocWords<uint32_t, uint32_t, uint32_t>;
inline constexpr auto _ztCG_AllocConstUint4 = tzc::cg::allocWords<uint32_t, uint32_t, uint32_t, uint32_t>;
// clang-format on

// A row may have negated the slot before its constant is known (-K), and that stays.
void _ztCG_SetConstSource(TZC_MC_INST& inst, uint32_t slot, const ztCG_CONSTANT& constant);

namespace tzc::cg {

// One word from a constant register, at all positions.
ztSTATUS placeConstant(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot, uint32_t bits);
// Whether the slot reads a word at x that is known now, and which.
bool findConstant(const ztCODEGEN* codegen, const TZC_MC_INST& inst, uint32_t slot, uint32_t* bits);

}  // namespace tzc::cg
