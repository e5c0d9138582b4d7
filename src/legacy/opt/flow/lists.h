// The data flow as people read it: for each code, lists of the codes that it has to do with. They
// can grow with the square of the length, so only dumps have them made.
#pragma once

#include "legacy/opt/list.h"

// What a dump tells of one code.
struct ztOPTIMIZER_CODE_NODE {
    const ztOPT_CODE* code;
    ztOPT_LIST users;
    ztOPT_LIST dependencies0;    // who wrote source 0, and what a call or an emit reads
    ztOPT_LIST dependencies1;    // who wrote source 1, the stored value and the target's index
    ztOPT_LIST prevDefinitions;  // who wrote what it overwrites
    ztOPT_LIST nextDefinitions;  // who overwrites its result
};

namespace tzc::sl::opt {

// Fills the optimiser's `lists` unless they are there.
ztSTATUS spellOutDataFlow(ztOPTIMIZER* optimizer);
void dropLists(ztOPTIMIZER* optimizer);

}  // namespace tzc::sl::opt
