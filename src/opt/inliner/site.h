// One call that is being replaced by a copy of the function that it calls.
#pragma once

#include "opt/inliner/inliner.h"
#include "support/hash_table.h"
#include "support/map.h"

namespace tzc {

struct Site {
    OwnRegs& ownRegs;
    NUR_Shader* shader;
    NUR_Function* caller;
    NUR_Function* callee;
    uint32_t runNumber;
    Set<const NUR_Symbol*> shared;  // parameters that stay as they are
    // Of this copy, by label (its id) or symbol of the callee.
    Map<uint32_t, NUR_Label*> labels;
    TZC_HASH_TABLE symbolTable;
    uint32_t index;  // among the caller's copies of the callee
    NUR_Inst* call;

    // What the copy names in place of a symbol of the callee.
    HashTableView<const NUR_Symbol*, NUR_Symbol*> twins() {
        return HashTableView<const NUR_Symbol*, NUR_Symbol*>(&symbolTable);
    }
};

// Lets the copy work on the argument itself in place of the parameter, where that gives the same
// result.
TZC_ERR useArgument(Site& site, const NUR_Symbol* parameter, bool* outIsDone);

}  // namespace tzc
