// Which machine operation an instruction becomes, and on which type of data it works.
#include <algorithm>
#include <iterator>

#include "codegen/mcode/fields.h"
#include "codegen/mcode/translate.h"
#include "config/chip.h"
#include "nur/code/vision.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/query.h"

using namespace tzc;

namespace {

struct Form {
    uint32_t nurOpcode;
    uint32_t opcode;
    uint32_t subOpcode;
};

constexpr uint32_t kNoForm = 0xFFFFFFFF;

constexpr Form kForms[] = {
#define FORM(nurOpcode, operation) {NUR_OP_##nurOpcode, MC_##operation, 0},
#define FORM_SUB(nurOpcode, operation, sub) {NUR_OP_##nurOpcode, MC_##operation, MC_##sub},
#define NO_FORM(nurOpcode) {NUR_OP_##nurOpcode, kNoForm, kNoForm},
#include "codegen/mcode/forms.inc"
};

constexpr bool isInOrder() {
    for (uint32_t i = 0; i < std::size(kForms); ++i) {
        if (kForms[i].nurOpcode != i) return false;
    }
    return std::size(kForms) == NUR_OP_MAXOPCODE;
}
static_assert(isInOrder());

// The integer operations that differ from those on floats, and their saturating forms.
uint32_t integerForm(uint32_t opcode, bool saturates) {
    switch (opcode) {
        case MC_OP_ADD:
            return saturates ? MC_OP_IADDSAT : MC_OP_ADD;
        case MC_OP_MUL:
            return saturates ? MC_OP_IMULLOSAT0 : MC_OP_IMULLO0;
        case MC_OP_MAD:
            return saturates ? MC_OP_IMADLOSAT0 : MC_OP_IMADLO0;
        case MC_OP_DIV:
            return MC_OP_IDIV0;
        case MC_OP_IMADLO0:
        case MC_OP_IMADLO1:
        case MC_OP_IMADHI0:
        case MC_OP_IMADHI1:
            return saturates ? opcode + (MC_OP_IMADLOSAT0 - MC_OP_IMADLO0) : opcode;
        default:
            return opcode;
    }
}
static_assert(MC_OP_IMADHISAT1 - MC_OP_IMADHI1 == MC_OP_IMADLOSAT0 - MC_OP_IMADLO0);

// Whether a barrier has anything to wait for: a work group or patch that fits the cores runs in
// step anyway.
bool needsBarrier(const NUR_Shader* shader, const ztHW_CAPS& caps) {
    constexpr uint32_t kMaxPatchVertices = 32;
    const uint32_t coreCount = caps.threadBudget;
    if (shader->kind == NUR_SHADER_TC) return kMaxPatchVertices > kThreadsPerCore * coreCount;
    if (shader->kind != NUR_SHADER_COMPUTE) return false;
    const uint32_t size = NUR_Shader_GetWorkGroupSize(shader);
    return size == 0 || size > kThreadsPerCore * coreCount;
}

// Whether the branch needs the form that tests any channel. Two vectors differ when some channel
// does, but a plain branch wants the condition to hold in all of them.
bool branchesOnAnyChannel(const TZC_HW_CONFIG* hw, const NUR_Inst* inst) {
    if (inst->condition != NUR_COND_NE && inst->condition != NUR_COND_ANYMSB) return false;
    // Swizzles that repeat one channel, from xxxx to wwww, are the multiples of yyyy.
    const auto isVector = [](const NUR_Operand* operand) {
        return hasHwRegister(operand) && operand->swizzle % NUR_SWIZZLE_YYYY != 0;
    };
    const auto sources = sourcesOf(inst);
    return std::any_of(sources.begin(), sources.end(), isVector) &&
           tzcHW_HasFeature(hw, TZC_HW_INST_STATES_V2);
}

// Whether the store needs a destination register: the chip stores anything but a plain register by
// way of that.
bool storesThroughDest(const TZC_HW_CONFIG* hw, const NUR_Inst* inst) {
    return tzcHW_HasFeature(hw, TZC_HW_INST_STATES_V2) &&
           tzcHW_HasFeature(hw, TZC_HW_MEMORY_DEST) && NUR_Inst_StoreDataIsNonTemp(inst);
}

}  // namespace

uint32_t _tzcGEN_GetMcOpcode(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst, uint32_t* opcode,
                             uint32_t* subOpcode) {
    const Form& form = kForms[inst->opcode];
    *opcode = form.opcode;
    *subOpcode = form.subOpcode;
    const auto typeFlags = [&](const NUR_Operand* operand) {
        return valueType(ctx->shader, operand).flags;
    };
    const auto source = [&](uint32_t i) { return i < inst->srcCount ? inst->src[i] : nullptr; };
    const bool isInteger = typeFlags(inst->dest) & NUR_BUILTIN_INTEGER_OR_BOOL;
    const bool saturates = inst->dest && inst->dest->modifier == NUR_DSTMOD_INT_SAT;

    switch (inst->opcode) {
        case NUR_OP_ADD:
        case NUR_OP_SUB:
        case NUR_OP_GET_SAMPLER_IDX:
        case NUR_OP_MUL:
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
        case NUR_OP_IMADLO1:
        case NUR_OP_IMADHI0:
        case NUR_OP_IMADHI1:
        case NUR_OP_DIV:
            if (isInteger) *opcode = integerForm(form.opcode, saturates);
            break;
        case NUR_OP_NEG:  // as 0 - x, since a move negates only floats
            if (typeFlags(source(0)) & NUR_BUILTIN_INTEGER_OR_BOOL) *opcode = MC_OP_ADD;
            break;
        case NUR_OP_ABS:
            if (typeFlags(source(0)) & NUR_BUILTIN_INTEGER_OR_BOOL) *opcode = MC_OP_IABS;
            break;
        case NUR_OP_MOVA:
            if (typeFlags(inst->dest) & NUR_BUILTIN_FLOAT) *opcode = MC_OP_MOVAF;
            break;
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_S:
        case NUR_OP_LOAD_L:
            if (typeFlags(inst->dest) & NUR_BUILTIN_PACKED) *opcode = MC_OP_LOADP;
            break;
        case NUR_OP_STORE:
        case NUR_OP_STORE_S:
        case NUR_OP_STORE_L:
            if (typeFlags(source(2)) & NUR_BUILTIN_PACKED) *opcode = MC_OP_STOREP;
            [[fallthrough]];
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_VX_IMG_STORE:
        case NUR_OP_VX_IMG_STORE_3D:
        case NUR_OP_STORE_ATTR:
            if (storesThroughDest(ctx->hwConfig, inst)) *opcode = mcStoreWithDest(*opcode);
            break;
        case NUR_OP_VX_SCATTER:
        case NUR_OP_VX_SCATTER_B:
            if (storesThroughDest(ctx->hwConfig, inst)) *subOpcode = MC_PSEUDO_VX_SCATTER;
            break;
        case NUR_OP_JMPC:
            if (branchesOnAnyChannel(ctx->hwConfig, inst)) *opcode = MC_OP_BRANCH_ANY;
            break;
        case NUR_OP_BARRIER:
            if (!needsBarrier(ctx->shader, ctx->hwConfig->caps)) *opcode = MC_OP_NOP;
            break;
        default:
            break;
    }
    return form.opcode != kNoForm;
}

// ---- the data type

static uint32_t dataTypeOf(const NUR_BuiltinTypeInfo& type) {
    switch (type.componentTypeId) {
        case NUR_TYPE_BOOL:
            return type.flags & NUR_BUILTIN_PACKED ? MC_TYPE_S8 : MC_TYPE_S32;
        case NUR_TYPE_INT64:
            return MC_TYPE_S64;
        case NUR_TYPE_UINT64:
            return MC_TYPE_U64;
        case NUR_TYPE_SNORM16:
            return MC_TYPE_SNORM16;
        case NUR_TYPE_SNORM8:
            return MC_TYPE_SNORM8;
        case NUR_TYPE_UNORM16:
            return MC_TYPE_UNORM16;
        case NUR_TYPE_UNORM8:
            return MC_TYPE_UNORM8;
        default:
            return shortDataType(type.componentTypeId);
    }
}

// The type in which a selection compares its sources 0 and 1: the wider one if both are floats or
// both are integers, else the first.
static const NUR_BuiltinTypeInfo& comparedType(const NUR_BuiltinTypeInfo& a,
                                               const NUR_BuiltinTypeInfo& b) {
    const bool isOneClass =
        a.flags & b.flags & NUR_BUILTIN_FLOAT ||
        (a.flags & NUR_BUILTIN_INTEGER_OR_BOOL && b.flags & NUR_BUILTIN_INTEGER_OR_BOOL);
    const auto width = [](const NUR_BuiltinTypeInfo& type) {
        return builtinType(type.componentTypeId).byteSize;
    };
    return isOneClass && width(b) > width(a) ? b : a;
}

uint32_t _tzcGEN_GetInstType(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst) {
    const auto source = [&](uint32_t i) -> const NUR_BuiltinTypeInfo& {
        return valueType(ctx->shader, i < inst->srcCount ? inst->src[i] : nullptr);
    };
    const NUR_BuiltinTypeInfo& dest = valueType(ctx->shader, inst->dest);
    switch (inst->opcode) {
        case NUR_OP_NOP:
        case NUR_OP_BARRIER:
        case NUR_OP_MEM_BARRIER:
        case NUR_OP_JMP:
        case NUR_OP_CALL:
        case NUR_OP_RET:
            return MC_TYPE_F32;
        case NUR_OP_MOV:
        case NUR_OP_CMP:
        case NUR_OP_SET:
        case NUR_OP_I2I:
        case NUR_OP_I2F:
        case NUR_OP_ABS:
        case NUR_OP_NEG:
        case NUR_OP_RCP:
        case NUR_OP_KILL:
        case NUR_OP_FLUSH:
        case NUR_OP_BITFIND_MSB:
        case NUR_OP_BITFIND_LSB:
        case NUR_OP_JMPC:
        case NUR_OP_JMP_ANY:
            return dataTypeOf(source(0));
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
            // The type of the image's components, if that of the image tells it.
            if (source(0).flags & NUR_BUILTIN_IMAGE_FLOAT) return MC_TYPE_F32;
            if (source(0).flags & NUR_BUILTIN_IMAGE_SIGNED) return MC_TYPE_S32;
            if (source(0).flags & NUR_BUILTIN_IMAGE_UNSIGNED) return MC_TYPE_U32;
            return dataTypeOf(dest);
        case NUR_OP_CMOV:
        case NUR_OP_SELECT:
            if (mcIsAny(inst->condition, NUR_COND_ANYMSB, NUR_COND_ALLMSB, NUR_COND_SELMSB)) {
                // Packed selects test each component. Halves are chosen as their bits.
                const uint32_t type = dataTypeOf(source(inst->isPacked ? 0 : 1));
                return type == MC_TYPE_F16 ? uint32_t{MC_TYPE_U16} : type;
            }
            return dataTypeOf(_tzcMC_CondOperandCount(inst->condition) > 1
                                  ? comparedType(source(0), source(1))
                                  : source(0));
        case NUR_OP_STORE:
        case NUR_OP_STORE_S:
        case NUR_OP_STORE_L:
            // The value has the type that is stored. Of halves only the destination may tell.
            return dataTypeOf(dest.componentTypeId == NUR_TYPE_HALF ? dest : source(2));
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_VX_IMG_STORE:
        case NUR_OP_VX_IMG_STORE_3D:
        case NUR_OP_VX_SCATTER:
        case NUR_OP_VX_ATOMIC_S:
        case NUR_OP_STORE_ATTR:
            return dataTypeOf(source(2));
        case NUR_OP_VX_SCATTER_B:
        case NUR_OP_VX_ATOMIC_S_B:
            return dataTypeOf(source(3));
        default:
            return dataTypeOf(dest);
    }
}
