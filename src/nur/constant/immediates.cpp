// Numbers in the code that get another type.
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/constant/fold.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/operand.h"

using namespace tzc;

// Gives immediates the type their reader expects, changing the stored bits where the number would
// otherwise be misread. For a componentwise instruction with a packed destination, each immediate
// source is converted to the destination's type and the instruction is marked as packed. Both
// types of a conversion must be built-in ones, as nothing here tests that first.
void NUR_Operand_ConvertImmediate(NUR_Operand* operand, uint32_t typeId) {
    const uint32_t from = builtinType(operand->typeId).flags;
    const uint32_t to = builtinType(typeId).flags;
    if (from & NUR_BUILTIN_PACKED) return;
    const bool isFromFloat = from & NUR_BUILTIN_FLOAT;
    const bool isToFloat = to & NUR_BUILTIN_FLOAT;
    if (isFromFloat && !isToFloat) {
        operand->immediate = truncateToInteger(operand->immediateFloat, to & NUR_BUILTIN_UNSIGNED);
    } else if (!isFromFloat && isToFloat) {
        const uint32_t value = operand->immediate;
        NUR_Operand_SetImmediateFloat(operand, from & NUR_BUILTIN_SIGNED
                                                   ? static_cast<float>(static_cast<int32_t>(value))
                                                   : static_cast<float>(value));
    }
    // Between two integer types only the type changes: an int -1 becomes the uint 0xffffffff. This
    // comes last, so the requested type holds whatever SetImmediateFloat leaves behind.
    operand->typeId = typeId;
}

void NUR_Inst_ConvertImmediateSources(NUR_Inst* inst) {
    const auto isPacked = [](const NUR_Operand* operand) {
        return operand && operand->kind != NUR_OPND_TEXLD && isBuiltinType(operand->typeId) &&
               builtinType(operand->typeId).flags & NUR_BUILTIN_PACKED;
    };
    const uint32_t flags = opcodeInfo(inst->opcode).flags;
    if (flags & NUR_OPF_HAS_DEST && NUR_Inst_IsComponentwise(inst) && isPacked(inst->dest)) {
        for (NUR_Operand* source : sourcesOf(inst)) {
            if (source && source->kind == NUR_OPND_IMMEDIATE) {
                NUR_Operand_ConvertImmediate(source, inst->dest->typeId);
            }
        }
        inst->isPacked = 1;
    } else if (flags & NUR_OPF_HAS_CONDITION && inst->srcCount && isPacked(inst->src[0]) &&
               (inst->condition == NUR_COND_ANYMSB || inst->condition == NUR_COND_ALLMSB)) {
        // Nothing is converted for these two conditions; the packed type of the first source alone
        // decides.
        inst->isPacked = 1;
    }
}
