// Translates the sources of an instruction: registers, samplers and immediates.
#include <bit>

#include "codegen/mcode/immediates.h"
#include "codegen/mcode/translate.h"
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

const NUR_BuiltinTypeInfo& tzc::valueType(const NUR_Shader* shader, const NUR_Operand* operand) {
    if (!operand || operand->kind == NUR_OPND_NONE || operand->kind == NUR_OPND_UNDEF) {
        return builtinType(NUR_TYPE_UNKNOWN);
    }
    uint32_t typeId = operand->typeId;
    while (!isBuiltinType(typeId)) {
        const NUR_Type* type = typeAt(shader, typeId);
        if (type && type->kind == NUR_TYPEKIND_POINTER) return builtinType(NUR_TYPE_UINT);
        const bool isWrapped =
            type && (type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_TYPEDEF);
        typeId = isWrapped ? type->baseTypeId : uint32_t{NUR_TYPE_UNKNOWN};
    }
    return builtinType(typeId);
}

// Of all that has registers, only the variables of kernels have an address space.
bool tzc::isHighPrecision(const NUR_Shader* shader, const NUR_Operand* operand) {
    switch (operand->symbol->addressSpace) {
        case NUR_ADDRSPACE_CONSTANT:
            return false;
        case NUR_ADDRSPACE_LOCAL:
            return true;
        default:
            return shader->dual16Mode && NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH;
    }
}

// ---- registers

// The chip's numbers of the special registers. They count within a source type, as temporaries do.
static uint32_t specialRegister(const NUR_Shader* shader, const NUR_Inst* inst, uint32_t number) {
    switch (number) {
        case NUR_HWREG_INSTANCE_ID:
        case NUR_HWREG_A0:
        case NUR_HWREG_B0:
            return 0;
        case NUR_HWREG_VERTEX_ID:
            return 15;
        case NUR_HWREG_SAMPLE_ID:
            return 16;
        case NUR_HWREG_SAMPLE_POS:
            return 17;
        case NUR_HWREG_SAMPLE_MASK_IN:
            return 18;
        case NUR_HWREG_MS_DEPTH:  // the last register; the last two when each thread has its own
            return shader->hwRegCount - (inst->threadMode == NUR_THREAD_T0 ? 2 : 1);
        default:
            return kNoMcRegister;
    }
}

uint32_t _tzcGEN_GetSymHwReg(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                             const NUR_Operand* operand) {
    const NUR_Symbol* symbol = operand->symbol;
    if (hasUniform(symbol)) {
        const int32_t reg = symbol->uniform ? symbol->uniform->hwReg : -1;
        return reg < 0 ? kNoMcRegister : static_cast<uint32_t>(reg);
    }
    const bool isRegister = symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_VIRREG;
    if (!isRegister || !(operand->flags & NUR_OPNDFLAG_HAS_HW_REG)) return kNoMcRegister;
    return operand->hwRegister < NUR_HWREG_FIRST_SPECIAL
               ? uint32_t{operand->hwRegister}
               : specialRegister(ctx->shader, inst, operand->hwRegister);
}

uint32_t tzc::registerOf(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                         const NUR_Operand* operand) {
    const uint32_t first = _tzcGEN_GetSymHwReg(ctx, inst, operand);
    if (first == kNoMcRegister) return kNoMcRegister;
    const int32_t index = constantOffsetOf(operand);
    const uint32_t step =
        NUR_Symbol_GetDual16IoRegCount(ctx->shader, ctx->hwConfig, operand->symbol);
    const int64_t reg = first + int64_t{index} * step;
    return reg < 0 || reg > kNoMcRegister ? kNoMcRegister : static_cast<uint32_t>(reg);
}

// Inputs that the chip gives through sources of another type; MC_SRC_TEMP for all others.
static uint32_t inputSourceType(const TZC_HW_CONFIG* hw, const NUR_Symbol* symbol) {
    const bool isInput =
        symbol && symbol->kind == NUR_SYM_VARIABLE &&
        (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_INOUT);
    if (!isInput) return MC_SRC_TEMP;
    const bool hasIdInputs = tzcHW_HasFeature(hw, TZC_HW_VERTEX_ID_INPUTS);
    switch (symbol->nameId) {
        case NUR_NAME_GL_FRONT_FACING:
            return MC_SRC_FACE;
        case NUR_NAME_GL_SAMPLE_ID:
        case NUR_NAME_GL_SAMPLE_POSITION:
        case NUR_NAME_GL_SAMPLE_MASK_IN:
            return MC_SRC_SPECIAL;
        case NUR_NAME_GL_VERTEX_ID:
            return hasIdInputs ? MC_SRC_TEMP : MC_SRC_HIGH_TEMP;
        case NUR_NAME_GL_INSTANCE_ID:
            return hasIdInputs ? MC_SRC_TEMP : MC_SRC_SPECIAL;
        default:
            return MC_SRC_TEMP;
    }
}

uint32_t _tzcGEN_GetRegType(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Operand* operand) {
    const NUR_Symbol* symbol = operand->symbol;
    switch (symbol->kind) {
        case NUR_SYM_UNIFORM:
        case NUR_SYM_SAMPLER_T:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            return MC_SRC_UNIFORM;
        case NUR_SYM_SAMPLER:
            return symbol->flags & NUR_UNIFLAG_SAMPLER_AS_CONST ? MC_SRC_UNIFORM : MC_SRC_SAMPLER;
        default:
            break;
    }
    const uint32_t type = inputSourceType(ctx->hwConfig, NUR_Operand_GetUnderlyingSymbol(operand));
    if (type != MC_SRC_TEMP) return type;
    if (symbol->addressSpace == NUR_ADDRSPACE_LOCAL) return MC_SRC_LOCAL;
    return isHighPrecision(ctx->shader, operand) ? MC_SRC_HIGH_TEMP : MC_SRC_TEMP;
}

uint32_t _tzcGEN_GetRelAddrMode(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Operand* operand) {
    const uint32_t mode = operand->indexMode;
    const bool usesB0 = mode == NUR_INDEX_X && operand->symbol->kind == NUR_SYM_UNIFORM &&
                        tzcHW_HasFeature(ctx->hwConfig, TZC_HW_B0_REGISTER);
    if (usesB0) return MC_REL_B0;
    return mode <= NUR_INDEX_VERTEX ? mode : uint32_t{MC_REL_NONE};
}
static_assert(uint32_t{NUR_INDEX_X} == MC_REL_A0_X && uint32_t{NUR_INDEX_W} == MC_REL_A0_W &&
              uint32_t{NUR_INDEX_LOOP} == MC_REL_LOOP &&
              uint32_t{NUR_INDEX_VERTEX} == MC_REL_INSTANCE_ID);

// ---- channels

static bool readsThroughMap(const NUR_Symbol* symbol) {
    return symbol->uniform && (symbol->kind == NUR_SYM_UNIFORM || isImage(symbol));
}

uint32_t _tzcGEN_GetSwizzle(const NUR_Inst* inst, uint32_t index) {
    const NUR_Operand* operand = inst->src[index];
    uint32_t swizzle = operand->swizzle;
    if (readsThroughMap(operand->symbol)) {
        swizzle = NUR_Swizzle_Compose(operand->symbol->uniform->swizzle, swizzle);
    } else {
        const uint32_t first = firstHwChannel(operand);
        swizzle = NUR_Swizzle_FromChannels((nurSwizzleChannel(swizzle, 0) + first) % 4,
                                           (nurSwizzleChannel(swizzle, 1) + first) % 4,
                                           (nurSwizzleChannel(swizzle, 2) + first) % 4,
                                           (nurSwizzleChannel(swizzle, 3) + first) % 4);
    }

    // The result begins at another channel of its register, and each source channel has to move
    // along with that of the result. For MOV t.xy, a.xy, with a in zw and t in yz of their
    // registers, the source has become zw, and y is to read z, and z to read w.
    if (NUR_Inst_IsComponentwise(inst) ||
        nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), index)) {
        swizzle = NUR_Swizzle_SwizzleWShiftEnable(swizzle, 1u << firstHwChannel(inst->dest));
    }
    return swizzle;
}

// ---- immediates

static uint32_t repeatByte(uint32_t value) {
    return (value & 0xFF) * 0x0101;
}

// Whether an immediate of the type stands for packed bytes that fit one register.
static bool isOfPackedBytes(const NUR_BuiltinTypeInfo& type) {
    const uint32_t component = type.componentTypeId;
    return type.flags & NUR_BUILTIN_PACKED && type.componentCount <= 16 &&
           (component == NUR_TYPE_BOOL || component == NUR_TYPE_CHAR ||
            component == NUR_TYPE_UCHAR);
}

// A packed immediate stands for several equal components. For more of them than one register holds,
// the value stays as it is.
static uint32_t packedImmediateKind(const NUR_BuiltinTypeInfo& type, uint32_t* value) {
    if (isOfPackedBytes(type)) {
        *value = repeatByte(*value);
        return type.componentCount == 2 ? MC_IMM_UNSIGNED : MC_IMM_PACKED16;  // two: 16 bits in all
    }
    if (type.componentCount > 8) return MC_IMM_UNSIGNED;
    *value = type.componentTypeId == NUR_TYPE_HALF
                 ? NUR_ConvFloat32ToFloat16(std::bit_cast<float>(*value))
                 : *value & kMcPacked16Mask;
    return MC_IMM_PACKED16;
}

// For each thread of a dual-16 shader. An integer that does not fit stays as it is.
static uint32_t halfImmediate(const NUR_BuiltinTypeInfo& type, uint32_t value) {
    if (type.flags & NUR_BUILTIN_FLOAT) {
        return NUR_ConvFloat32ToFloat16(std::bit_cast<float>(value));
    }
    const auto number = static_cast<int32_t>(value);
    return number < 0 && number >= INT16_MIN ? value & kMcPacked16Mask : value;
}

uint32_t _tzcGEN_GetImmKind(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand, uint32_t* value) {
    const NUR_BuiltinTypeInfo& type = valueType(ctx->shader, operand);
    if (runsOnHalves(ctx->shader, inst)) {
        *value = halfImmediate(type, *value);
        return MC_IMM_PACKED16;
    }
    if (type.flags & NUR_BUILTIN_PACKED) return packedImmediateKind(type, value);
    switch (type.componentTypeId) {
        case NUR_TYPE_HALF:
            if (_tzcGEN_GetInstType(ctx, inst) == MC_TYPE_F32) return MC_IMM_FLOAT;
            *value = NUR_ConvFloat32ToFloat16(std::bit_cast<float>(*value));
            return MC_IMM_UNSIGNED;
        case NUR_TYPE_INT:
        case NUR_TYPE_SHORT:
        case NUR_TYPE_CHAR:
        case NUR_TYPE_INT64:
        case NUR_TYPE_BOOL:
            // Of an image access: four offsets of 5 bits, so that the sign of the last one is that
            // of the whole.
            if (operand->flags & NUR_OPNDFLAG_5BIT_OFFSET) {
                *value = static_cast<uint32_t>(mcSignedImmediate(*value));
            }
            return MC_IMM_SIGNED;
        case NUR_TYPE_UINT:
        case NUR_TYPE_USHORT:
        case NUR_TYPE_UCHAR:
        case NUR_TYPE_UINT64:
            return MC_IMM_UNSIGNED;
        default:
            return MC_IMM_FLOAT;
    }
}

void _tzcGEN_NegateSrc(TZC_MC_SRC* src, const NUR_Operand* operand) {
    if (src->type != MC_SRC_IMMEDIATE) {
        src->negate ^= 1;
        return;
    }
    const NUR_BuiltinTypeInfo& type =
        builtinType(isBuiltinType(operand->typeId) ? operand->typeId : uint32_t{NUR_TYPE_UNKNOWN});
    if (src->immediateKind == MC_IMM_FLOAT) {
        src->value ^= kMcFloatSign;
    } else if (type.flags & NUR_BUILTIN_FLOAT) {
        src->value ^= kMcPacked16Sign;  // the bits of a half
    } else if (isOfPackedBytes(type)) {
        src->value = repeatByte(0 - src->value);
    } else if (src->immediateKind == MC_IMM_PACKED16) {
        src->value = (0 - src->value) & kMcPacked16Mask;
    } else {
        src->value = 0 - src->value;
        src->immediateKind = MC_IMM_SIGNED;
    }
}
