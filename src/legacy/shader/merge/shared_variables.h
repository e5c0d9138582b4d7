// The shared variables of a compute shader when its objects are merged. They lie in one block, into
// which each object may have put variables of its own. Those that are new come to lie behind the
// others:
//
//     shader       a at 0, b at 16
//     object       b at 0, c at 16
//     together     a at 0, b at 16, c at 32
//
// Code names no shared variable: it takes the address S of their memory, and adds the offset of
// one. So the object's code must follow the variables that have moved. In this order:
//
// 0. moveSharedMemory() is for code that takes S wherever it needs it. Then all variables of the
//    object move by one distance, if they can, and the code begins with another S.
// 1. appendShared() and placeShared() give a copied variable its place in the block.
// 2. canFollowShared() says whether the code only adds to S.
// 3. handOnSharedAddress() corrects what it adds, once the code has been copied.
#pragma once

#include "legacy/shader/views.h"

namespace tzc::sl {

// Whether each object has put variables of its own into the block. One without records of its
// variables is the same memory for all.
inline bool placesVariables(const ztSTORAGE_BLOCK* block) {
    return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES &&
           block->description.firstMember != -1;
}
inline bool placesVariables(const auto*) {  // any other kind of block
    return false;
}

// Whether several objects use the memory, and one of them does not say what lies where. Then nobody
// can tell whether they mean the same variables.
bool areSharedUnlisted(Members<ztSHADER> objects);

// Before the object is joined, which must have no labels.
ztSTATUS moveSharedMemory(const ztSHADER* shader, ztSHADER* object);

// Makes the variable at `position` the last member of its block.
void appendShared(ztSHADER* shader, ztVARIABLE* copy, int16_t position);
// Gives the copy of an object's variable its offset; a member goes where its parent has gone.
void placeShared(ztSHADER* shader, const ztSHADER* object, const ztVARIABLE* variable,
                 ztVARIABLE* copy);

// Whether the code takes the address once, outside all functions, and does no more there than add
// offsets to it. Any other use would go on to the old places.
ztSTATUS canFollowShared(const ztSHADER* object, bool* canFollow);

// Makes the initializers that the object has just brought to the start of main add the offsets that
// its variables have in the shader. They also hand the address on, so that main still takes S only
// once. The linker prefers that, and would bring other code into this form (link/work_groups.cpp):
//
//     MOV  t, S                 MOV  t, S       the object's
//     ADD  c, t, 16             ADD  c, t, 32
//     MOV  a, S          ->     MOV  a, t       the shader's own
//     ADD  b, a, 16             ADD  b, a, 16
void handOnSharedAddress(ztSHADER* shader, const ztSHADER* object,
                         std::span<ztSL_INSTRUCTION> initializers);

}  // namespace tzc::sl
