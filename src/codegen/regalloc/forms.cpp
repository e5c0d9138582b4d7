// What instructions and operands ask of the registers that they get.
#include "codegen/regalloc/forms.h"

#include <bit>
#include <cmath>

#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "tzc/nur/operand.h"

namespace tzc::ra {

bool isInput(const NUR_Symbol* variable) {
    return variable && variable->kind == NUR_SYM_VARIABLE &&
           (variable->storageClass == NUR_STORAGE_IN ||
            variable->storageClass == NUR_STORAGE_INOUT);
}

bool isRegisterInput(const NUR_Symbol* input) {
    constexpr uint32_t kElsewhere =
        NUR_SYMFLAG_ARRAYED_PER_VERTEX | NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT;
    return isInput(input) && !(input->flags & kElsewhere);
}

bool isLoad(uint32_t opcode) {
    return isPlainLoad(opcode) || loadsAttribute(opcode) ||
           (isImageAccess(opcode) && readsMemory(opcode));
}

bool writesRegister(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    if (!namesRegister(inst->dest) || !opcodeInfo(inst->opcode).definesValue) return false;
    if (!storedDataOf(inst)) return true;
    // Some chips store anything but a plain register by way of the destination.
    return inst->opcode != NUR_OP_ATTR_ST && ctx->has(TZC_HW_INST_STATES_V2) &&
           NUR_Inst_StoreDataIsNonTemp(inst);
}

// The rule: a result may lie in other channels than its destination names if the sources can move
// along. With a in r1.y, ADD a, b, c reads b and c for y. A TEXLD has no such sources, and its
// result stays in its channels. The opcode table says which operations are which. In front of the
// rule stand its exceptions, in both directions.
bool staysInItsChannels(const NUR_Inst* inst) {
    switch (inst->opcode) {
        // These stay in their channels though the opcode table has their sources move along.
        case NUR_OP_ATTR_LD:
            return true;
        case NUR_OP_DIV:
            return !isFloat(inst->dest);
        // The result of these may move to other channels while the sources stay.
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_S:
        case NUR_OP_LOAD_L:
        case NUR_OP_DP3:
        case NUR_OP_DP4:
        case NUR_OP_NORM_DP2:
        case NUR_OP_NORM_DP3:
        case NUR_OP_NORM_DP4:
        case NUR_OP_GET_SAMPLER_IDX:
        // These become moves.
        case NUR_OP_LDARR:
        case NUR_OP_STARR:
            return false;
        default:
            break;
    }
    constexpr uint32_t kFollows = NUR_OPF_COMPONENTWISE | NUR_OPF_SRC0_FOLLOWS_DEST |
                                  NUR_OPF_SRC1_FOLLOWS_DEST | NUR_OPF_SRC2_FOLLOWS_DEST;
    const uint32_t flags = opcodeInfo(inst->opcode).flags;
    if (flags & NUR_OPF_COMPONENTWISE && !NUR_Inst_IsComponentwise(inst)) return true;
    return isVision(inst) || !(flags & kFollows);
}

bool writesChannelPairs(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_ATOMCMPXCHG || inst->opcode == NUR_OP_ATOMCMPXCHG_L) &&
           ctx->has(TZC_HW_INST_STATES_V2);
}

uint32_t widenToPairs(uint32_t channels) {
    return (channels & NUR_ENABLE_XY ? NUR_ENABLE_XY : NUR_ENABLE_NONE) |
           (channels & NUR_ENABLE_ZW ? NUR_ENABLE_ZW : NUR_ENABLE_NONE);
}

const TZC_DU_WEB* webOfResult(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    if (!namesRegister(inst->dest) || !inst->dest->swizzle) return nullptr;
    const uint32_t def = findDef(ctx->du, inst, firstRegOf(inst->dest->symbol),
                                 std::countr_zero(uint32_t{inst->dest->swizzle}));
    return def == NUR_NONE ? nullptr : webAt(ctx->du, defAt(ctx->du, def)->web);
}

// An undefined index is 0, as is a float that is too large for one or no number.
int32_t constantIndexOf(const NUR_Operand* index) {
    if (index->kind != NUR_OPND_IMMEDIATE) return 0;
    if (!isFloat(index)) return static_cast<int32_t>(index->immediate);
    const bool fits = std::fabs(index->immediateFloat) < static_cast<float>(kIndexLimit);
    return fits ? static_cast<int32_t>(index->immediateFloat) : 0;
}

Regs regsOf(NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t named = firstRegOf(operand->symbol) + constantOffsetOf(operand);
    if (!isArrayAccess(inst) || operand != arrayOf(inst)) return {named, 1, true};
    NUR_OperandInfo array;
    NUR_Operand_GetOperandInfo(inst, operand, &array);
    const NUR_Operand* index = indexOf(inst);
    const uint32_t element = named + constantIndexOf(index);
    if (isConstantIndex(index) && element - array.first < array.count) return {element, 1, true};
    return {array.first, array.count, false};
}

}  // namespace tzc::ra
