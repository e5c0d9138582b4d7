// How the code of a program of kernels finds its private and its constant memory, before a merge
// gives them other places. A front end may keep their addresses in shared temps (shared_temps.h),
// or hand them to the bodies of its kernels as any other argument.
#pragma once

#include <span>

#include "legacy/shader/code/calls.h"
#include "legacy/shader/operand.h"

namespace tzc::sl {

// Where an entry part or a function computes the place of the work item's private memory:
//
//     MUL  t, number, size        product: the number of the item, and the size of a part; or
//     LSHIFT ADD  place, t, #private     sum
struct PrivatePlace {
    uint32_t product, sum;  // indices of the instructions
    // Which of their sources are the number and the product.
    uint32_t numberSource, productSource;
};

// Finds all of them. If the program takes #private in any other way too there are none, and its
// parts must stay where they are.
ztSTATUS findPrivatePlaces(const ztSHADER* program, Scratch<PrivatePlace>& found);

// Whether the program's code takes the address of that kind from this temp wherever it reads it,
// also in functions that another program calls.
ztSTATUS holdsAddress(const ztSHADER* program, uint32_t temp, uint32_t kind, bool* holds);

// Whether the source is the uniform of that kind.
bool readsKind(const ztSHADER* program, const Source& source, uint32_t kind);

}  // namespace tzc::sl
