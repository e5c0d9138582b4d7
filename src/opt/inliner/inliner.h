// What choosing the functions to inline and copying their code share.
#pragma once

#include "analysis/call_graph.h"
#include "opt/common/trace.h"
#include "opt/inliner/own_regs.h"
#include "opt/passes.h"
#include "support/map.h"

namespace tzc {

inline constexpr uint32_t kTraceInliner = 0x1;

struct TZC_IL_CONTEXT {
    NUR_Shader* shader;
    Trace trace;
    TZC_MM* mm;
    TZC_CALL_GRAPH* callGraph;
    TZC_IL_PASS_DATA data;
    bool isChanged;
    bool hasFarNames;  // findFarNames() has found some, or was not asked
    OwnRegs ownRegs;   // known once copies are made of what is called more than once
};

// An array may be handed over as one parameter for each of its registers: `vec4 p[2]` as two. This
// gives the array for any of them. An array of structs has one for each member of each element:
// where an index may lead from one to the next, this gives the first. Any other parameter is whole.
const NUR_Symbol* wholeOf(const NUR_Symbol* parameter);
// Whether a parameter has a *far name*: f has it, f calls g, and the code of g names it too. All
// copies of f then have to share it, since there is only one g (parameters.cpp). If none has one,
// none will when some functions are inlined.
TZC_ERR findFarNames(TZC_MM* mm, const NUR_Shader* shader, bool* outHas);
// Lists the parameters, as wholeOf() gives them, that all copies of the callee in this caller have
// to share.
TZC_ERR findSharedParameters(const TZC_IL_CONTEXT& context, const NUR_Function* caller,
                             const NUR_Function* callee, Set<const NUR_Symbol*>& shared);

// Inlines the callee at every place where the caller calls it.
TZC_ERR TZC_IL_InlineCallee(TZC_IL_CONTEXT& context, NUR_Function* caller, NUR_Function* callee);

}  // namespace tzc
