// Leads a shader's calls of a function that it only declared to the copy which has come in. The
// copy has its arguments in other temps, so the caller's code changes too, wherever it names them.
//
// Where the shader keeps something else in such a temp, as when two functions are declared with the
// same ones, only the moves around each call change. With `f(in t2, inout t5, out t3)` declared,
// and the copy on t12, t15 and t13:
//
//     MOV  t2, a           MOV  t12, a          goes in
//     MOV  t5, t2          MOV  t15, t12        and is read there as well
//     CALL f               CALL f
//     ADD  t5, t3, t5      ADD  t5, t13, t15    comes out
//     SIN  t6, t5          SIN  t6, t5          what the caller has written since is its own
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

// An argument of the copy: the temps that it was declared with, and those that it has got.
struct ArgumentMove {
    uint32_t from, to, count;
    uint8_t qualifier;
};
using ArgumentMoves = Scratch<ArgumentMove>;

ztSTATUS leadCallsToCopy(ztSHADER* shader, const ztFUNCTION* copy, const ArgumentMoves& moves);

}  // namespace tzc::sl
