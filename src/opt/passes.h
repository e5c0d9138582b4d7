// The optimisation passes.
#pragma once

#include "pass/pass.h"

struct TZC_IL_PASS_DATA {
    uint32_t runNumber;      // goes into the names that the run makes
    uint32_t onlyForced;     // only what must be inlined
    uint32_t fitsStack = 0;  // cuts chains that the call stack cannot hold, whatever else is set
};

enum TZC_CPP_FLAG : uint32_t {
    TZC_CPP_KEEP_MULTISAMPLE_TYPE = 0x1,
    TZC_CPP_FROM_OUTPUT_PARAMETERS = 0x2,
};
struct TZC_CPP_PASS_DATA {
    uint32_t flags;   // TZC_CPP_FLAG
    uint32_t global;  // across blocks
};

// TZC_LOOP may get one.
struct TZC_LOOP_PASS_DATA {
    uint32_t opts;  // TZC_LOOP_OPT: the only steps that are taken, if the options want them
};

TZC_DECLARE_PASS(TZC_IL);
TZC_DECLARE_PASS(TZC_CFO);
TZC_DECLARE_PASS(TZC_LCSE);
TZC_DECLARE_PASS(TZC_DCE);
TZC_DECLARE_PASS(TZC_SCPP);
TZC_DECLARE_PASS(TZC_TEMPFOLD);
TZC_DECLARE_PASS(TZC_CPP);
TZC_DECLARE_PASS(TZC_SCL);
TZC_DECLARE_PASS(TZC_SIMP);
TZC_DECLARE_PASS(TZC_PH);
TZC_DECLARE_PASS(TZC_CPF);
TZC_DECLARE_PASS(TZC_VEC);
TZC_DECLARE_PASS(TZC_LOOP);
TZC_DECLARE_PASS(TZC_PAOPT);
