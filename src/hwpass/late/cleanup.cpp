// The last changes before machine code is written. Values of 16 bits get the types by which the
// chip moves and converts them, what runs for one thread at a time is written once for each, and
// instructions get the marks that some chips want, at the ends of blocks and on accesses to memory.
#include "analysis/cfg.h"
#include "hwpass/edit.h"
#include "hwpass/late/resource_ops.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/code/data_types.h"
#include "nur/dump/trace.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// ---- values of 16 bits

// What half a register holds in place of a type; void when there is no such thing.
struct HalfForm {
    uint32_t typeId = NUR_TYPE_VOID;
    McDataType code = {};
};

HalfForm halfFormOf(const NUR_Operand* operand) {
    switch (typeInfo(operand).componentTypeId) {
        case NUR_TYPE_FLOAT:
            return {NUR_TYPE_HALF, MC_TYPE_F16};
        case NUR_TYPE_INT:
        case NUR_TYPE_BOOL:
            return {NUR_TYPE_SHORT, MC_TYPE_S16};
        case NUR_TYPE_UINT:
            return {NUR_TYPE_USHORT, MC_TYPE_U16};
        default:
            return {};
    }
}

void setComponentType(NUR_Operand* operand, uint32_t componentTypeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    operand->typeId = type.flags & NUR_BUILTIN_PACKED && builtinType(componentTypeId).byteSize == 2
                          ? NUR_TypeId_ComposePackedType(componentTypeId, type.componentCount)
                          : vectorType(componentTypeId, type.componentCount);
}

// In a dual-16 shader a register of less than high precision holds the narrow type, whatever the
// type of the operand; a constant register holds the wide one.
bool isNarrowed(const NUR_Operand* operand) {
    return symbolIn(operand) && !uniformIn(operand) && !isHighp(operand);
}

// Tells a CONV what its registers hold. Source 1 has the code of the value's type, and the result's
// is that of the destination. With registers of medium precision:
//
//     CONV  int a, float b, F32     becomes   CONV  short a, float b, F16
void narrowConv(NUR_Inst* inst) {
    if (!isNarrowed(inst->src[0])) return;
    const HalfForm value = halfFormOf(inst->src[0]), result = halfFormOf(inst->dest);
    if (value.typeId == NUR_TYPE_VOID) return;
    Value(static_cast<int32_t>(value.code)).storeIn(inst->src[1]);
    if (!isHighp(inst->dest) && result.typeId != NUR_TYPE_VOID)
        setComponentType(inst->dest, result.typeId);
}

// The same for I2I, where source 1 has the code of the result's type, and the value's is that of
// source 0:
//
//     I2I   int a, uint b, S32      becomes   I2I   int a, uint b, S16
//     I2I   int a, short b, S32     becomes   MOV   int a, short b
void narrowI2I(NUR_Inst* inst) {
    if (!isNarrowed(inst->dest)) return;
    const HalfForm result = halfFormOf(inst->dest);
    if (typeInfo(inst->src[0]).componentTypeId == result.typeId)
        return turnIntoMove(inst, inst->src[0]);
    if (result.typeId == NUR_TYPE_VOID) return;
    Value(static_cast<int32_t>(result.code << kI2ITypeShift)).storeIn(inst->src[1]);
}

// An instruction for both threads at a time takes halves as they are, and needs no change.
bool _tzcCGC_IsHalfFloatOperand(const NUR_Shader* shader, const NUR_Inst* inst,
                                const NUR_Operand* operand) {
    return typeInfo(operand).componentTypeId == NUR_TYPE_HALF &&
           (!shader->dual16Mode || inst->threadMode != NUR_THREAD_BOTH_DEFAULT);
}

bool _tzcCGC_IsSmallIntOperand(const NUR_Operand* operand) {
    const uint32_t typeId = typeInfo(operand).componentTypeId;
    return typeId == NUR_TYPE_CHAR || typeId == NUR_TYPE_SHORT || typeId == NUR_TYPE_UCHAR ||
           typeId == NUR_TYPE_USHORT;
}

// The chip has no move of halves. A newer one converts a half to a half. Older ones move its bits
// as an integer, and so does any where the result is of another type.
TZC_ERR moveHalf(NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    NUR_Operand* source = inst->src[0];
    const bool isToHalf = typeInfo(inst->dest).componentTypeId == NUR_TYPE_HALF;
    if (isToHalf && tzcHW_HasFeature(hw, TZC_HW_EXTENDED_INSTS)) {
        NUR_Operand* code;
        TZC_TRY(NUR_Function_NewOperand(functionOf(inst), &code));
        NUR_Operand_SetImmediateUint(code, MC_TYPE_F16);
        NUR_Inst_SetSrcNum(inst, 2);
        NUR_Inst_SetSource(inst, 1, code);
        inst->opcode = NUR_OP_CONV;
        return TZC_OK;
    }
    if (source->kind == NUR_OPND_IMMEDIATE) {
        source->immediate = NUR_ConvFloat32ToFloat16(source->immediateFloat);
    }
    if (isToHalf) setComponentType(inst->dest, NUR_TYPE_USHORT);
    const bool isUnsigned = typeInfo(inst->dest).flags & (NUR_BUILTIN_FLOAT | NUR_BUILTIN_UNSIGNED);
    setComponentType(source, isUnsigned ? NUR_TYPE_USHORT : NUR_TYPE_SHORT);
    return TZC_OK;
}

// Attributes have 32 bits a component, so narrower values are read and written as 32-bit ones.
void widenAttribute(const NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* value) {
    const bool isHalf = _tzcCGC_IsHalfFloatOperand(shader, inst, value);
    if (!isHalf && !_tzcCGC_IsSmallIntOperand(value)) return;
    setComponentType(value, isHalf ? NUR_TYPE_FLOAT : NUR_TYPE_UINT);
    setComponentType(inst->dest, isHalf ? NUR_TYPE_FLOAT : NUR_TYPE_UINT);
}

TZC_ERR retype(const NUR_Shader* shader, NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    if (shader->dual16Mode && inst->opcode == NUR_OP_CONV) narrowConv(inst);
    if (shader->dual16Mode && inst->opcode == NUR_OP_I2I) narrowI2I(inst);
    if (inst->opcode == NUR_OP_MOV && _tzcCGC_IsHalfFloatOperand(shader, inst, inst->src[0])) {
        return moveHalf(inst, hw);
    }
    if (inst->opcode == NUR_OP_STORE_ATTR || inst->opcode == NUR_OP_ATTR_ST) {
        widenAttribute(shader, inst, sourceAt(inst, 2));
    } else if (loadsAttribute(inst->opcode)) {
        widenAttribute(shader, inst, inst->dest);
    }
    return TZC_OK;
}

// ---- one instruction for each thread

// Makes the operand of the second thread's instruction name that thread's place: a value of high
// precision has one for each thread, and so has an index. gl_FrontFacing has one for both.
void useSecondPlace(const NUR_Shader* shader, NUR_Operand* operand) {
    if (!operand || !namesSymbol(operand->kind)) return;
    const NUR_Symbol* variable = variableIn(operand);
    if (variable && isNamed(variable, NUR_NAME_GL_FRONT_FACING)) return;
    if (isHighp(operand) && operand->flags & NUR_OPNDFLAG_HAS_HW_REG &&
        operand->hwHighRegister != NUR_HWREG_NONE) {
        operand->hwRegister = operand->hwHighRegister;
        operand->hwChannel = operand->hwHighChannel;
    }
    const NUR_Symbol* index =
        isIndexedByRegister(operand) ? symbolAt(shader, indexSymbolId(operand)) : nullptr;
    if (index && index->precision == NUR_PRECISION_HIGH &&
        index->hwHighRegister != NUR_HWREG_NONE) {
        // Both places are in one address register, whose channel the mode names.
        operand->indexMode += index->hwHighChannel - index->hwChannel;
    }
}

TZC_ERR _tzcCGC_SplitSingleTInst(const NUR_Shader* shader, NUR_Inst* inst) {
    // No jump comes here: one stands for both threads. Where it compared values of 32 bits,
    // TZC_CGPREPROC has made the comparison an instruction of its own.
    NUR_Inst* second;
    TZC_TRY(NUR_Function_AddCopiedInstructionAfter(functionOf(inst), inst, inst,
                                                   /*keepBlockBounds=*/true, &second));
    useSecondPlace(shader, second->dest);
    for (NUR_Operand* source : AllSources(second)) useSecondPlace(shader, source);
    inst->threadMode = NUR_THREAD_T0;
    second->threadMode = NUR_THREAD_T1;
    return TZC_OK;
}

// ---- marks

// Marks instructions that run on into the target of a jump, which some chips must know. Control
// flow and KILL get no mark.
void _tzcCGC_MarkBlockEnds(const NUR_Shader* shader) {
    for (const NUR_Inst* label : AllInsts(shader)) {
        if (label->opcode != NUR_OP_LABEL || !label->dest->label->referrers) continue;
        NUR_Inst* end = label->prev;
        while (end && (end->opcode == NUR_OP_NOP ||
                       (end->opcode == NUR_OP_LABEL && !end->dest->label->referrers)))
            end = end->prev;
        if (end && end->opcode != NUR_OP_LABEL && end->opcode != NUR_OP_KILL &&
            !(opcodeInfo(end->opcode).flags & NUR_OPF_CONTROL)) {
            end->isEndOfBlock = 1;
        }
    }
}

// Marks all accesses as unaligned.
void _tzcCGC_MarkMemoryInsts(const NUR_Shader* shader) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        const uint32_t opcode = inst->opcode;
        inst->isUnaligned |= isPlainLoad(opcode) || isPlainStore(opcode) || isImageAccess(opcode);
    }
}

}  // namespace

void TZC_CGCLEANUP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
}

uint32_t TZC_CGCLEANUP_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_CGCLEANUP_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    // Told with the descriptors, which only the profile of a Vulkan program has.
    if (shader->clientKind == NUR_CLIENT_VK) TZC_TRY(recordResourceOps(shader, hw, worker->mm));
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(retype(shader, inst, hw));
        if (!shader->dual16Mode || inst->threadMode != NUR_THREAD_T0T1) continue;
        TZC_TRY(_tzcCGC_SplitSingleTInst(shader, inst));
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    if (tzcHW_HasFeature(hw, TZC_HW_END_OF_BLOCK_BIT)) _tzcCGC_MarkBlockEnds(shader);
    // The option asks for these marks, and for nothing else.
    if (tzcHW_HasFeature(hw, TZC_HW_UNALIGNED_FLAG) &&
        ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_MEMORY_IMAGE_PASS) {
        _tzcCGC_MarkMemoryInsts(shader);
    }
    dumpIfVerbose(shader, "Shader after post-CG-cleanup Phase\n");
    return TZC_OK;
}
