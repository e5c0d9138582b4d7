// Which definitions are live where: a definition is live at a point when a usage may still read its
// value on some way from there.
//
// Read a block's sets through flowOf(&lv->flow, block). Nothing keeps them up to date: whoever
// changes code spoils them.
#pragma once

#include "analysis/def_use.h"

struct TZC_LV_INFO {
    TZC_BV_DFA flow;  // elements are the definition indexes that du had at the build
    TZC_DU_INFO* du;
    TZC_PMP pool;
};

extern "C" {

// Needs the def-use chains.
TZC_ERR tzcNUR_BuildLiveness(TZC_CALL_GRAPH* callGraph, TZC_LV_INFO* lv, TZC_DU_INFO* du);
TZC_ERR tzcNUR_DestroyLiveness(TZC_LV_INFO* lv);

}  // extern "C"
