// Making labels, and tying jumps to them: a label knows its instruction and all that jump to it.
#pragma once

#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

namespace tzc {

inline NUR_Label* labelAt(const NUR_Function* function, uint32_t labelId) {
    return static_cast<NUR_Label*>(findEntry(function->labelTable, labelId));
}

// Without a name it gets one of its own.
inline TZC_ERR addLabel(NUR_Function* function, const char* name, NUR_Label** outLabel) {
    uint32_t id;
    TZC_TRY(NUR_Function_AddLabel(function, name, &id));
    *outLabel = labelAt(function, id);
    return TZC_OK;
}

// Gives a new LABEL instruction a new label.
inline TZC_ERR defineNewLabel(NUR_Function* function, NUR_Inst* labelInst) {
    NUR_Label* label;
    TZC_TRY(addLabel(function, nullptr, &label));
    NUR_Operand_SetLabel(labelInst->dest, label);
    label->definition = labelInst;
    return TZC_OK;
}

// Enters a jump that names the label among the label's referrers.
inline TZC_ERR addReferrer(NUR_Function* function, NUR_Label* label, NUR_Inst* jump) {
    NUR_Link* cell;
    TZC_TRY(NUR_Function_NewLink(function, &cell));
    cell->reference = jump;
    NUR_Link_AddLink(&label->referrers, cell);
    return TZC_OK;
}

// Gives a new jump its target.
inline TZC_ERR linkJump(NUR_Function* function, NUR_Inst* jump, NUR_Label* label) {
    TZC_TRY(addReferrer(function, label, jump));
    NUR_Operand_SetLabel(jump->dest, label);
    return TZC_OK;
}

}  // namespace tzc
