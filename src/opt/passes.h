// The optimisation passes.
#pragma once

#include "pass/pass.h"

struct TZC_IL_PASS_DATA {
    uint32_t runNumber = 0;   // for the names that the run makes; two runs may share it
    uint32_t onlyForced = 0;  // only what must be inlined
    uint32_t fitsStack = 0;   // cuts chains that the call stack cannot hold, whatever else is set
    uint32_t mustRun = 0;     // inlines what must be even when the options switch the inliner off
};

enum TZC_CPP_FLAG : uint32_t {
    // The operand of an image fetch takes over the type of a multisample sampler that it comes to
    // read, since the library function for the fetch is chosen by that type.
    TZC_CPP_KEEP_MULTISAMPLE_TYPE = 0x1,
    // Also copies of output parameters, such as the result of a call, are looked through.
    TZC_CPP_FROM_OUTPUT_PARAMETERS = 0x2,
};
struct TZC_CPP_PASS_DATA {
    uint32_t flags;   // TZC_CPP_FLAG
    uint32_t global;  // also moves whose readers stand in other blocks
};

// TZC_LOOP may get one.
struct TZC_LOOP_PASS_DATA {
    uint32_t opts;  // TZC_LOOP_OPT: the only steps that are taken, if the options want them
};

// Inlining: functions that must be, those that are too deep for the call stack, and what is
// cheap.
TZC_DECLARE_PASS(TZC_IL);
// Control-flow optimisation: leads jumps past tests whose outcome is known, joins a comparison and
// the jump that tests its result, and removes jumps that do nothing and code that nobody reaches.
TZC_DECLARE_PASS(TZC_CFO);
// Common subexpressions: what has been computed already, in the same block or in one that always
// runs before, is read from there.
TZC_DECLARE_PASS(TZC_LCSE);
// Dead code elimination: removes what no result depends on, channel by channel.
TZC_DECLARE_PASS(TZC_DCE);
// Simple copy propagation: what TZC_CPP does, but within one block, without chains; the moves stay.
TZC_DECLARE_PASS(TZC_SCPP);
// Removes the temporaries through which front ends pass each value: t = a + b; x = t becomes x = a
// + b. This needs no analysis, and leaves later runs of TZC_CPP less code to build their chains
// for.
TZC_DECLARE_PASS(TZC_TEMPFOLD);
// Where many definitions of a register meet, a move of it to itself stands for all of them, so that
// the def-use chains stay short. It makes no machine code.
TZC_DECLARE_PASS(TZC_JOINTS);
// Copy propagation: after x = y, readers of x read y, and the move goes. It follows the def-use
// chains, through all blocks.
TZC_DECLARE_PASS(TZC_CPP);
// Scalar replacement: an array of which every access names one element becomes a variable for
// each.
TZC_DECLARE_PASS(TZC_SCL);
// Simplification: computes what is known, and applies identities such as a * 1 = a.
TZC_DECLARE_PASS(TZC_SIMP);
// Peephole optimisation: joins instructions of a block, such as a product and a sum, or a load
// and its address.
TZC_DECLARE_PASS(TZC_PH);
// Constant propagation and folding, across blocks.
TZC_DECLARE_PASS(TZC_CPF);
// Vectorisation: packs instructions of one block that use few channels into fewer that use more:
// t.x = a.x + b.x and u.x = a.y + b.y become t.xy = a.xy + b.xy.
TZC_DECLARE_PASS(TZC_VEC);
// Loads at once what lies side by side in a uniform block.
TZC_DECLARE_PASS(TZC_JOINLOADS);
// Takes out of loops what does not change, moves their tests to the bottom, and unrolls.
TZC_DECLARE_PASS(TZC_LOOP);
// Passes long arguments, such as arrays, through memory that each thread has for itself: they would
// take a register for each element.
TZC_DECLARE_PASS(TZC_PAOPT);
