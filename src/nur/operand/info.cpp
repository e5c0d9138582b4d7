// What an operand touches, and the channels and precision that follow from where it stands.
#include <algorithm>

#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Whether an operand stands for all registers of its symbol, and else which element it names.
struct Extent {
    // The defaults describe the common case, one register at the symbol's own number. The element
    // is an offset from there and stays 0 for a whole array.
    bool isWhole = false;
    uint32_t element = 0;
};

// Turns the index of an attribute load into an element. An immediate or a constant gives a known
// one, while an index held anywhere else is known only at run time, so the whole array has to
// count as touched.
Extent attributeExtent(const NUR_Shader* shader, const NUR_Operand* index) {
    uint32_t typeId = index->typeId;
    uint32_t value = index->immediate;
    if (index->kind == NUR_OPND_CONST) {
        const NUR_Const* constant = constantAt(shader, index->constId);
        if (!constant) return {};
        typeId = constant->typeId;
        // The index is a single number, so only the channel that the swizzle names for x matters:
        // with a swizzle of zzzz it is the third component of the constant.
        value = constant->value.u32[nurSwizzleChannel(index->swizzle, NUR_CHANNEL_X)];
    } else if (index->kind != NUR_OPND_IMMEDIATE) {
        return {.isWhole = true};
    }
    // The bits of an index of another type are no element number. A float 1.0 is 0x3f800000 and
    // would lead to a register far outside the array, so such an index counts as element 0.
    const bool isInteger =
        isBuiltinType(typeId) && builtinType(typeId).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
    return {.element = isInteger ? value : 0};
}

// The operand is recognised by its address, so it must be the instruction's own operand and not a
// copy of it.
Extent extentOf(const NUR_Shader* shader, const NUR_Inst* inst, const NUR_Operand* operand) {
    switch (inst->opcode) {
        case NUR_OP_LDARR:
            return {.isWhole = operand == inst->src[0]};
        case NUR_OP_STARR:
            return {.isWhole = operand == inst->dest};
        case NUR_OP_COPY:  // source 1 is the number of bytes
            // No operand is singled out here: a copy longer than one register makes both its
            // source and its destination whole.
            return {.isWhole = inst->src[1] && inst->src[1]->immediate > kRegisterBytes};
        case NUR_OP_ATTR_LD:
            // Only the attribute itself is indexed. The other operands of the load, and a load
            // without source 2, keep the default extent.
            if (operand == inst->src[0] && inst->src[2]) {
                return attributeExtent(shader, inst->src[2]);
            }
            return {};
        default:  // an ATTR_ST too, whose element nobody asks for
            return {};
    }
}

uint32_t ioFlags(const NUR_Symbol* symbol) {
    // The storage class counts for variables and fields only, so symbols of other kinds are
    // neither input nor output.
    if (symbol->kind != NUR_SYM_VARIABLE && symbol->kind != NUR_SYM_FIELD) return 0;
    switch (symbol->storageClass) {
        case NUR_STORAGE_IN:
        case NUR_STORAGE_PATCH_IN:
            return NUR_OPNDINFO_INPUT;
        case NUR_STORAGE_OUT:
        case NUR_STORAGE_PATCH_OUT:
            return NUR_OPNDINFO_OUTPUT;
        case NUR_STORAGE_INOUT:
            return NUR_OPNDINFO_INPUT | NUR_OPNDINFO_OUTPUT;
        default:
            return 0;
    }
}

// The range of a register that belongs to `owner`, or of the variable itself.
void fillRange(const NUR_Shader* shader, const NUR_Symbol* symbol, const NUR_Symbol* owner,
               bool isWhole, NUR_OperandInfo* info) {
    // This is the final answer for a single access. A whole one replaces both numbers below.
    info->first = info->symbolReg;
    info->count = 1;
    if (!isWhole) return;
    // An end of 0 means that none was recorded, and the type then tells the length. With first 5
    // and end 9 the count is 4.
    if (owner->kind == NUR_SYM_VARIABLE) {
        info->first = owner->firstVirReg;
        info->count = owner->endVirReg ? owner->endVirReg - owner->firstVirReg
                                       : NUR_Type_GetVirRegCount(
                                             shader, typeAt(shader, owner->typeId), kOwnLength);
    } else {  // a field: the library itself gives registers to variables alone
        // The register's offset leads back to the start of the field: register 12 at offset 2
        // starts at 10, and an owner's end of 14 gives 4 registers. The comparison keeps the
        // unsigned subtraction from wrapping when the end is not behind the start.
        info->first = symbol->regNumber - symbol->regOffset;
        info->count = owner->endVirReg > info->first ? owner->endVirReg - info->first : 1;
    }
}

// A result of 0 marks a kind without a value of its own, and callers test for it.
uint32_t symbolValueFlag(uint32_t symbolKind) {
    switch (symbolKind) {
        case NUR_SYM_UNIFORM:
            return NUR_OPNDINFO_UNIFORM;
        case NUR_SYM_SAMPLER:
            return NUR_OPNDINFO_SAMPLER;
        case NUR_SYM_SAMPLER_T:
            return NUR_OPNDINFO_SAMPLER_T;
        case NUR_SYM_TEXTURE:
            return NUR_OPNDINFO_TEXTURE;
        case NUR_SYM_IMAGE:
            return NUR_OPNDINFO_IMAGE;
        case NUR_SYM_IMAGE_T:
            return NUR_OPNDINFO_IMAGE_T;
        default:
            return 0;
    }
}

// Those that the filled swizzle names, which is xxxx where nothing is enabled.
uint32_t usedChannels(uint32_t enable, uint32_t swizzle) {
    return enable & NUR_ENABLE_XYZW ? NUR_Swizzle_GetUsedChannels(enable, swizzle)
                                    : uint32_t{NUR_ENABLE_X};
}
// Apart from the common path, which then needs no stack frame.
[[gnu::noinline]] uint32_t fillSwizzle(uint32_t enable, uint32_t swizzle, uint32_t* outSwizzle) {
    *outSwizzle = NUR_Swizzle_FillDisabledFromPrevious(enable, swizzle);
    // The mask is taken from the swizzle as it came in, since filling only repeats channels that
    // enabled lanes already name.
    return usedChannels(enable, swizzle);
}

bool isLivePerPatch(const NUR_Symbol* symbol) {
    return isLive(symbol) && isPerPatch(symbol);
}

bool isArrayedPerVertex(const NUR_Symbol* symbol) {
    return isLive(symbol) && symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX;
}

}  // namespace

NUR_Symbol* NUR_Operand_GetUnderlyingSymbol(const NUR_Operand* operand) {
    return underlyingSymbol(operand);
}

uint32_t NUR_Operand_IsInputVariable(const NUR_Operand* operand) {
    const NUR_Symbol* symbol = nullptr;
    if (operand->kind == NUR_OPND_SYMBOL) symbol = operand->symbol;
    // A register operand is judged by the variable it belongs to, and one without a variable is no
    // input. Patch inputs do not count here, although ioFlags reports them as inputs.
    if (operand->kind == NUR_OPND_VIRREG) symbol = variableOf(operand->symbol);
    return symbol && (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD) &&
           (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_INOUT);
}

uint32_t NUR_Operand_IsPerPatch(const NUR_Operand* operand) {
    return isLivePerPatch(NUR_Operand_GetUnderlyingSymbol(operand));
}

uint32_t NUR_Operand_IsArrayedPerVertex(const NUR_Operand* operand) {
    return isArrayedPerVertex(NUR_Operand_GetUnderlyingSymbol(operand));
}

// Numbers and constants qualify whatever their type. For the rest the type decides, and an unknown
// or built-in type gives 0.
uint32_t NUR_Operand_IsConstOrUnion(NUR_Shader* shader, const NUR_Operand* operand) {
    if (operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_CONST) return 1;
    const NUR_Type* type = typeAt(shader, operand->typeId);
    return type && !isBuiltinType(type->typeId) && type->flags & NUR_TYPEFLAG_UNION;
}

// The fields of the record mean something else for each kind of operand:
//
//                               symbolReg      first               count    indexedReg
//     a number                  none           the number          0        0
//     a constant                none           its id              0        0
//     a uniform                 none           its index           0        0
//     a sampler, an image       none           the symbol's id     0        0
//     a register                that           that                1        that, or the element
//                                                                           that an ATTR_LD reads
//     a whole array: in LDARR,  the operand's  the variable's      all of   the operand's
//       STARR, or a long COPY                  first               them
void NUR_Operand_GetOperandInfo(NUR_Inst* inst, NUR_Operand* operand, NUR_OperandInfo* info) {
    // The fields that the initializer below leaves out become zero, so an operand that no branch
    // handles comes back with flags 0 and symbolReg NUR_NONE.
    constexpr uint32_t kBothHalves = 3;  // of the 32 bits of a channel
    *info = {.operand = operand,
             .symbolReg = NUR_NONE,
             .halfChannel = kBothHalves,
             .halfChannel2 = kBothHalves,
             .secondId = NUR_NONE};
    // The shader is reached through the instruction, which must therefore already belong to a
    // function.
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        info->flags = NUR_OPNDINFO_IMMEDIATE;
        info->first = operand->immediate;
    }
    if (operand->kind == NUR_OPND_CONST) {
        info->flags = NUR_OPNDINFO_CONST;
        info->first = operand->constId;
    }
    // Numbers and constants are complete at this point. Operands of the remaining kinds leave too,
    // with their flags still 0.
    if (operand->kind != NUR_OPND_SYMBOL && operand->kind != NUR_OPND_SAMPLER_INDEXING) return;

    // Set where a sampler is picked by an index. The overlap test in compare.cpp then gives up on
    // exact registers and assumes a conflict.
    info->regClass = operand->kind == NUR_OPND_SAMPLER_INDEXING;
    const NUR_Symbol* symbol = operand->symbol;
    const NUR_Symbol* owner = symbol;
    if (symbol->kind == NUR_SYM_VIRREG) {
        info->symbolReg = symbol->regNumber;
        // This is null for a temporary, which belongs to no variable.
        owner = variableOf(symbol);
    } else if (symbol->kind == NUR_SYM_VARIABLE) {
        info->symbolReg = symbol->firstVirReg;
    } else {
        // Such a symbol has no register, so `first` carries an identity instead: the index of a
        // uniform or the id of another resource. A kind without a flag leaves it at 0.
        info->flags = symbolValueFlag(symbol->kind);
        if (symbol->kind == NUR_SYM_UNIFORM) {
            info->first = symbol->uniform->index;
        } else if (info->flags) {
            info->first = symbol->id;
        }
        return;
    }

    const Extent extent = extentOf(shader, inst, operand);
    // Only indexedReg moves with the element: an ATTR_LD of element 2 from register 8 gives 10,
    // while symbolReg and `first` stay 8 or at the start of the array.
    info->indexedReg = info->symbolReg + extent.element;
    // Without an owner there is no array to cover, so a temporary counts as one register even in
    // LDARR, STARR or a long COPY.
    if (!owner) {
        info->first = info->symbolReg;
        info->count = 1;
        info->flags = NUR_OPNDINFO_VIRREG | NUR_OPNDINFO_TEMP;
        return;
    }
    fillRange(shader, symbol, owner, extent.isWhole, info);
    uint32_t flags = NUR_OPNDINFO_VIRREG | ioFlags(owner);
    // A built-in type is never an array, so the lookup is needed for the shader's own types only.
    const NUR_Type* type = isBuiltinType(owner->typeId) ? nullptr : typeAt(shader, owner->typeId);
    if (type && type->kind == NUR_TYPEKIND_ARRAY) flags |= NUR_OPNDINFO_ARRAY;
    if (owner->nameId == NUR_NAME_GL_SAMPLE_MASK) {
        flags |= NUR_OPNDINFO_SAMPLE_MASK;
    }
    if (isLivePerPatch(owner)) flags |= NUR_OPNDINFO_PER_PATCH;
    if (isArrayedPerVertex(owner)) flags |= NUR_OPNDINFO_ARRAYED_PER_VERTEX;
    info->flags = flags;
    // This asks the symbol that the operand names, not its owner, so a register's own storage
    // class decides.
    info->isOutputParameter =
        symbol->storageClass == NUR_STORAGE_OUTPARM || symbol->storageClass == NUR_STORAGE_IOPARM;
}

uint32_t NUR_Operand_GetChannelVirReg(NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* operand,
                                      uint32_t channel, uint32_t* outValue) {
    constexpr uint32_t kNoReg = 0xffffffff;
    // The swizzle is read as that of a source. In a destination the same field holds the mask of
    // written channels, which has no lanes to look up.
    const uint32_t selector = nurSwizzleChannel(operand->swizzle, channel);
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(inst, operand, &info);
    // A register comes back with the channel to read from it. It is the symbol's own register,
    // without the element that an ATTR_LD adds.
    if (info.flags & NUR_OPNDINFO_VIRREG && info.symbolReg != NUR_NONE) {
        *outValue = selector;
        return info.symbolReg;
    }
    if (info.flags & NUR_OPNDINFO_IMMEDIATE) {
        *outValue = operand->immediate;
        return kNoReg;
    }
    if (info.flags & NUR_OPNDINFO_CONST) {
        const NUR_Const* constant = constantAt(shader, operand->constId);
        // If the constant is not found, *outValue keeps what the caller put there, and the return
        // value does not tell the difference.
        if (constant) *outValue = constant->value.u32[selector];
        return kNoReg;
    }
    // Beyond this point the result is no register: it is the uniform's index or the resource's id
    // from `first`, so callers must tell the kinds apart themselves.
    if (!info.flags) return kNoReg;
    *outValue = selector;
    return info.first;
}

uint32_t NUR_Operand_GetUsedChannels(const NUR_Operand* operand, const NUR_Inst* inst,
                                     uint32_t* outSwizzle) {
    uint32_t enable;
    // The kind is tested first, so the flags of a TEXLD operand are not looked at.
    const bool isFullRead =
        operand->kind != NUR_OPND_TEXLD && operand->flags & NUR_OPNDFLAG_FULL_READ;
    // A componentwise instruction reads just the lanes that it writes: a destination of xy with a
    // source swizzle of zwxx uses z and w. Without a destination, or with a full read, the opcode
    // decides below.
    if (isComponentwise(inst) && inst->dest && !isFullRead) {
        enable = inst->dest->swizzle;
    } else {
        // These opcodes read a fixed number of lanes whatever they write: a DP3 that writes only x
        // still needs three channels of each source.
        switch (inst->opcode) {
            case NUR_OP_DP2:
            case NUR_OP_NORM_DP2:
                enable = NUR_ENABLE_XY;
                break;
            case NUR_OP_DP3:
            case NUR_OP_NORM_DP3:
            case NUR_OP_CROSS:
                enable = NUR_ENABLE_XYZ;
                break;
            case NUR_OP_DP4:
            case NUR_OP_NORM_DP4:
            case NUR_OP_STORE:
            case NUR_OP_STORE_L:
                enable = NUR_ENABLE_XYZW;
                break;
            default:  // every lane counts, so *outSwizzle is left alone
                return NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
        }
    }
    // outSwizzle may be null when the caller wants only the mask.
    if (outSwizzle) return fillSwizzle(enable, operand->swizzle, outSwizzle);
    return usedChannels(enable, operand->swizzle);
}

// Only computes the precision; storing it in the destination is left to the caller.
uint32_t NUR_Inst_ComputeResultPrecision(const NUR_Inst* inst) {
    const uint32_t client = functionOf(inst)->shader->clientKind;
    // In these APIs precision has no effect: all values have 32 bits, and all results one mark.
    if (client == NUR_CLIENT_GL || client == NUR_CLIENT_VK) return NUR_PRECISION_MEDIUM;
    // A source that is absent counts as default precision, so the cases below need no null checks
    // of their own.
    const auto precisionOf = [inst](uint32_t source) {
        return inst->src[source] ? NUR_Operand_GetPrecision(inst->src[source])
                                 : uint32_t{NUR_PRECISION_DEFAULT};
    };
    switch (nurOpcodePrecisionClass(&opcodeInfo(inst->opcode))) {
        case NUR_PRECCLASS_HIGHEST_SOURCE: {
            // Starting at medium sets a floor: sources that are all below it, or no sources at
            // all, still give medium. The comparison relies on higher precisions having greater
            // numbers.
            uint32_t precision = NUR_PRECISION_MEDIUM;
            for (uint32_t i = 0; i < inst->srcCount; ++i) {
                precision = std::max(precision, precisionOf(i));
            }
            return precision;
        }
        case NUR_PRECCLASS_SOURCE0:
            return precisionOf(0);
        case NUR_PRECCLASS_SOURCE1_OR_2:
            // There is no floor here, so two absent sources give the default precision.
            return std::max(precisionOf(1), precisionOf(2));
        case NUR_PRECCLASS_SOURCE2:
            return precisionOf(2);
        case NUR_PRECCLASS_HIGH:
            return NUR_PRECISION_HIGH;
        case NUR_PRECCLASS_MEDIUM:
            return NUR_PRECISION_MEDIUM;
        default:
            return NUR_PRECISION_DEFAULT;
    }
}
