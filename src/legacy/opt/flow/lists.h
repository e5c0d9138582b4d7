// The data flow as people read it: for each code, lists of the codes that it has to do with. They
// can grow with the square of the length, so only dumps have them made.
#pragma once

#include "tzc/base.h"

struct ztOPTIMIZER;
struct ztOPT_CODE;

// ztOPT_LIST.index
enum ztOPT_SPECIAL : int32_t {
    ztOPT_IS_CODE = 0,
    ztOPT_INPUT = -1,
    ztOPT_OUTPUT = -2,  // or a side effect
    ztOPT_GLOBAL = -3,
    ztOPT_UNDEFINED = -4,
};

// The special entries come first, and then the codes in their order.
struct ztOPT_LIST {
    ztOPT_LIST* next;
    ztOPT_SPECIAL index;
    const ztOPT_CODE* code;
};

namespace tzc::sl::opt {

struct CodeLists {
    ztOPT_LIST* users;
    ztOPT_LIST* dependencies0;  // and what a call or an emit reads
    ztOPT_LIST* dependencies1;  // and the stored value and the index of the target
    ztOPT_LIST* prevDefinitions;
    ztOPT_LIST* nextDefinitions;
};

// Fills the optimiser's `lists` unless they are there.
ztSTATUS spellOutDataFlow(ztOPTIMIZER* optimizer);

}  // namespace tzc::sl::opt

void ztOpt_ClearCodeDataFlow(ztOPTIMIZER* optimizer, tzc::sl::opt::CodeLists& lists);
