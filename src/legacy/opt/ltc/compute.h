// The arithmetic of load-time expressions. evaluate.cpp finds the sources and keeps the results.
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

// The sources are those of the expression. A selection is two expressions: `SET.Z t, test, a` and
// `SET.NZ t, test, b`. It has the sources test, a and b.
//
// Each source has its numbers in the order in which the swizzle reads them. `result` gets one for
// each component; its enable and format must be there.
ztSTATUS computeExpression(const ztSL_INSTRUCTION& inst, const ztOPT_LTC_VALUE (&sources)[3],
                           ztOPT_LTC_VALUE& result);

}  // namespace tzc::sl::opt
