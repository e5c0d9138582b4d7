// A work group finds its part of the shared memory by its id, modulo the number of groups that run
// at a time. Only the register allocator knows that number. Until then another one stands in the
// IMOD, which a shader's source may say as well, so the instruction has a mark.
#pragma once

#include <string_view>

#include "nur/code/questions.h"

namespace tzc {

inline constexpr char kGroupPlace[] = "#sh_workgroupId";  // the variable that it writes
inline constexpr uint32_t kGroupCountPlaceholder = 0x1234;

// Front ends and the legacy linker give no mark. The variable's name and the number say which one
// it is, as long as no pass has moved the result elsewhere.
inline void markGroupPlace(const NUR_Shader* shader) {
    if (shader->kind != NUR_SHADER_COMPUTE || !shader->mainFunction) return;
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        const bool isModulo = inst->opcode == NUR_OP_IMOD || inst->opcode == NUR_OP_MOD;
        if (!isModulo || !inst->dest || !inst->src[1]) continue;  // a front end may forget these
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(inst->dest);
        const NUR_Operand* count = inst->src[1];
        if (count->kind != NUR_OPND_IMMEDIATE || count->immediate != kGroupCountPlaceholder ||
            !variable || !hasName(variable) ||
            std::string_view(textAt(shader, variable->nameId)) != kGroupPlace)
            continue;
        inst->opcode = NUR_OP_IMOD;
        inst->isGroupPlace = 1;
    }
}

}  // namespace tzc
