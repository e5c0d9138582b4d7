// Whether an instruction of a dual-16 shader must run for one thread after the other. Such a shader
// runs two threads at a time, and each register holds 16 bits for either of them. What needs 32
// bits, or an address, cannot be done for both at once.
#include "nur/code/dual16.h"

#include "config/pass_options.h"
#include "nur/code/opcode_classes.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/dumper.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kTraceReasons = 0x4;

bool opcodeNeedsSingleT(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (takesAddress(opcode) || loadsAttribute(opcode)) return true;
    switch (opcode) {
        // accesses to memory, too
        case NUR_OP_ILOAD:
        case NUR_OP_ISTORE:
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_VX_IMG_LOAD:
        case NUR_OP_VX_IMG_LOAD_3D:
        case NUR_OP_VX_IMG_STORE:
        case NUR_OP_VX_IMG_STORE_3D:
        // the index of an array
        case NUR_OP_LDARR:
        case NUR_OP_STARR:
        case NUR_OP_MOVA:
        // all 32 bits of a value count
        case NUR_OP_SWIZZLE:
        case NUR_OP_ARCTRIG:
        case NUR_OP_IMOD:
        case NUR_OP_ADDLO:
        case NUR_OP_MULLO:
        case NUR_OP_IMADLO0:
        case NUR_OP_IMADLO1:
        case NUR_OP_IMADHI0:
        case NUR_OP_IMADHI1:
            return true;
        case NUR_OP_DIV:
        case NUR_OP_MOD:
        case NUR_OP_REM:
            return inst->dest && typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_INTEGER_OR_BOOL;
        default:
            return false;
    }
}

const NUR_Type* builtinTypeOf(const NUR_Shader* shader, uint32_t typeId) {
    while (true) {
        const NUR_Type* type = typeAt(shader, typeId);
        if (!type || type->typeId < NUR_TYPE_BUILTIN_COUNT || type->baseTypeId == typeId) {
            return type;
        }
        typeId = type->baseTypeId;
    }
}

// Whether the source says which image is accessed. It must not be a register: two threads would
// name two images. In 3D the coordinate says so too, as it has the address of the slice.
bool choosesImage(const NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t opcode = inst->opcode;
    if (source == inst->src[1]) {
        return opcode == NUR_OP_IMG_LOAD_3D || opcode == NUR_OP_IMG_STORE_3D ||
               opcode == NUR_OP_VX_IMG_LOAD_3D || opcode == NUR_OP_VX_IMG_STORE_3D ||
               opcode == NUR_OP_IMG_ADDR_3D;
    }
    return source == inst->src[0] &&
           (isImageAccess(opcode) || opcode == NUR_OP_IMG_ADDR || opcode == NUR_OP_IMG_ADDR_3D);
}

TZC_ERR checkOperand(NUR_Inst* inst, NUR_Operand* operand, bool* needs, uint32_t* outNotSupported) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        if (!typeAt(shader, operand->typeId)) return TZC_ERR_NO_TYPE;
        if (!NUR_Operand_ImmFits16Bit(operand)) *needs = true;
        return TZC_OK;
    }
    if (operand->kind != NUR_OPND_SYMBOL) return TZC_OK;

    const NUR_Symbol* symbol = NUR_Operand_GetUnderlyingSymbol(operand);
    if (!symbol) symbol = operand->symbol;
    // Nothing in this library gives a symbol that class.
    if (symbol->storageClass == NUR_STORAGE_UNNAMED && operand == inst->dest) *outNotSupported = 1;
    switch (symbol->kind) {
        case NUR_SYM_VARIABLE:
        case NUR_SYM_FIELD:
        case NUR_SYM_SAMPLER:
        case NUR_SYM_TEXTURE:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
        case NUR_SYM_VIRREG:
            if (NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH) *needs = true;
            if (choosesImage(inst, operand)) {
                NUR_OperandInfo info;
                NUR_Operand_GetOperandInfo(inst, operand, &info);
                if (info.flags & NUR_OPNDINFO_VIRREG) *outNotSupported = 1;
            }
            break;
        case NUR_SYM_UNIFORM: {  // like an immediate, a float is read whole, whatever its precision
            const NUR_Type* type = builtinTypeOf(shader, operand->typeId);
            if (type && typeFlagsOf(type->typeId) & NUR_BUILTIN_INTEGER_OR_BOOL) *needs = true;
            break;
        }
        default:
            break;
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::findSingleThreadNeeds(NUR_Inst* inst, uint32_t* outNeedsSingleT,
                                   uint32_t* outNotSupported, const TZC_PASS_OPTIONS* traceOptions,
                                   TZC_DUMPER* dumper) {
    const bool isTraced = traceOptions && traceOptions->trace & kTraceReasons;
    TZC_ERR err = TZC_OK;  // the first one; the other operands are looked at all the same
    bool needsAny = false;
    const auto report = [&](const char* format, auto where) {
        needsAny = true;
        if (!isTraced) return;
        tzcDumper_PrintStrSafe(dumper, format, where);
        tzcDumper_DumpBuffer(dumper);
    };
    if (opcodeNeedsSingleT(inst)) report("needs to run in singleT because of %s.\n", "op");
    if (inst->dest) {
        bool needs = false;
        err = checkOperand(inst, inst->dest, &needs, outNotSupported);
        if (needs) report("needs to run in singleT because of %s.\n", "dest");
    }
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        if (!inst->src[i]) continue;
        bool needs = false;
        const TZC_ERR sourceErr = checkOperand(inst, inst->src[i], &needs, outNotSupported);
        if (!err) err = sourceErr;
        if (needs) report("needs to run in singleT because of source%d.\n", static_cast<int>(i));
    }
    *outNeedsSingleT = needsAny;
    return err;
}

void tzc::narrowImmediates(NUR_Inst* inst) {
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (source && source->kind == NUR_OPND_IMMEDIATE && NUR_Operand_ImmFits16Bit(source))
            NUR_Operand_SetPrecision(source, NUR_PRECISION_MEDIUM);
    }
}

TZC_ERR NUR_Inst_NeedsSingleT(NUR_Inst* inst, uint32_t* outNeedsSingleT, uint32_t* outNotSupported,
                              void*, const TZC_PASS_OPTIONS* traceOptions, TZC_DUMPER* dumper,
                              uint32_t) {
    narrowImmediates(inst);
    return findSingleThreadNeeds(inst, outNeedsSingleT, outNotSupported, traceOptions, dumper);
}

uint32_t NUR_Operand_ImmFits16Bit(const NUR_Operand* operand) {
    if (operand->typeId >= NUR_TYPE_BUILTIN_COUNT) return 0;
    const auto value = static_cast<int32_t>(operand->immediate);
    switch (NUR_Shader_GetBuiltInTypes(operand->typeId)->componentTypeId) {
        case NUR_TYPE_FLOAT:  // the chip reads one whole, and only cuts what it computes with it
        case NUR_TYPE_SHORT:
        case NUR_TYPE_USHORT:
            return 1;
        case NUR_TYPE_INT:
        case NUR_TYPE_BOOL:
            return value >= -32767 && value <= 32767;
        case NUR_TYPE_UINT:
            return operand->immediate <= 65535;
        default:
            return 0;
    }
}

// ---- for drivers: nothing in the library asks these two

uint32_t NUR_Symbol_IsFragDepth(const NUR_Symbol* symbol) {
    if (symbol->kind == NUR_SYM_VIRREG) symbol = variableOf(symbol);
    return symbol && symbol->kind == NUR_SYM_VARIABLE && symbol->nameId == NUR_NAME_GL_FRAG_DEPTH;
}

uint32_t NUR_Symbol_IsSampleOrDepthBuiltin(const NUR_Symbol* symbol) {
    if (hasName(symbol)) {
        switch (symbol->nameId) {
            case NUR_NAME_GL_SAMPLE_ID:
            case NUR_NAME_GL_SAMPLE_POSITION:
            case NUR_NAME_GL_SAMPLE_MASK_IN:
                return 1;
            default:
                break;
        }
    }
    return NUR_Symbol_IsFragDepth(symbol);
}
