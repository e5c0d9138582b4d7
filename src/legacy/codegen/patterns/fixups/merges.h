// Fix-ups that make one machine instruction of several.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

// Drops a move of a register onto itself, and lets the move before take more channels: behind
// mov r1.x, r2.x a mov r1.y, r2.y makes it mov r1.xy, r2.xy.
ztSTATUS mergesMove(Row& row);
// Makes a mad of the mul before, when the sum overwrites the product.
ztSTATUS mergesIntoMad(Row& row);

// Of a MOV with K in slot 2: up to four matched moves of constants into one temp become one move of
// a vector.
ztSTATUS movesConstantVector(Row& row);

}  // namespace tzc::cg
