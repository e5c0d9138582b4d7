// Whether two operands, or two instructions, are the same, which means something else each time:
//
//     NUR_Operand_IsSameSymbol               both name one symbol, whatever element or channels
//     NUR_Operand_IsSameSymbolAndIndexing    and the same element of it
//     NUR_Operand_Identical                  they have the same value, or are the same place
//     NUR_Inst_Identical                     the same computation, whatever registers it writes
//     NUR_Operand_OverlapsSameSymbol         one symbol, and a common channel
//     NUR_Operand_Overlaps                   a common channel of a common register
#include <algorithm>

#include "nur/code/opcode_classes.h"
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

bool isSymbolLike(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_SAMPLER_INDEXING;
}

// The channels that an operand writes, or that its swizzle names.
uint32_t channelsOf(const NUR_Operand* operand) {
    return operand->isDest ? uint32_t{operand->swizzle}
                           : NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
}

bool immediateEqualsConst(NUR_Shader* shader, const NUR_Operand* immediate,
                          const NUR_Operand* constant) {
    const uint32_t channel = nurSwizzleChannel(constant->swizzle, 0);
    if (constant->swizzle != NUR_Swizzle_Broadcast(constant->swizzle, 0)) return false;
    const NUR_Const* value = constantAt(shader, constant->constId);
    return value && fitsOneRegister(value->typeId) &&
           immediate->typeId == scalarTypeOf(value->typeId) &&
           immediate->immediate == value->value.u32[channel];
}

bool constsEqual(NUR_Shader* shader, const NUR_Operand* a, const NUR_Operand* b) {
    const NUR_Const* valueA = constantAt(shader, a->constId);
    const NUR_Const* valueB = constantAt(shader, b->constId);
    if (!valueA || !valueB || scalarTypeOf(valueA->typeId) != scalarTypeOf(valueB->typeId)) {
        return false;
    }
    if (!fitsOneRegister(valueA->typeId) || !fitsOneRegister(valueB->typeId)) {
        return valueA == valueB && a->swizzle == b->swizzle;
    }
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        if (valueA->value.u32[nurSwizzleChannel(a->swizzle, i)] !=
            valueB->value.u32[nurSwizzleChannel(b->swizzle, i)]) {
            return false;
        }
    }
    return true;
}

bool isLong(uint32_t typeId) {
    return typeId == NUR_TYPE_INT64 || typeId == NUR_TYPE_UINT64;
}

bool modifiersEqual(const NUR_Operand* a, const NUR_Operand* b) {
    constexpr uint32_t kBoth = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;
    return a->modifier == b->modifier && a->leftShift == b->leftShift &&
           ((a->modifier & kBoth) != kBoth || a->modifierOrder == b->modifierOrder);
}

// Whether the first two sources may change places. Not all opcodes that allow it are listed: two
// instructions of another one are only taken for different.
bool isCommutative(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_ADD:
        case NUR_OP_MUL:
        case NUR_OP_MUL_Z:
        case NUR_OP_ADDSAT:
        case NUR_OP_MULSAT:
        case NUR_OP_ADDLO:
        case NUR_OP_MULLO:
        case NUR_OP_MULHI:
        case NUR_OP_MAD:
        case NUR_OP_MADSAT:
        case NUR_OP_IMADLO0:
        case NUR_OP_IMADLO1:
        case NUR_OP_IMADHI0:
        case NUR_OP_IMADHI1:
        case NUR_OP_ADDC:
        case NUR_OP_ADD_CC:
        case NUR_OP_MADC:
        case NUR_OP_MAD_CC:
            return true;
        default:
            return false;
    }
}

// Many opcodes take their meaning from their operands' types: an addition of floats is none of
// ints. The channels say how many components there are, but not of packed types. A conversion
// rounds as its operands say.
bool sameMeaning(const NUR_Operand* a, const NUR_Operand* b) {
    if (!a || !b || a->kind == NUR_OPND_TEXLD || b->kind == NUR_OPND_TEXLD) return true;
    if (a->rounding != b->rounding) return false;
    const uint32_t flags = typeFlagsOf(a->typeId) | typeFlagsOf(b->typeId);
    return flags & NUR_BUILTIN_PACKED ? a->typeId == b->typeId
                                      : scalarTypeOf(a->typeId) == scalarTypeOf(b->typeId);
}

}  // namespace

uint32_t NUR_Operand_IsSameSymbol(const NUR_Operand* a, const NUR_Operand* b) {
    if (a == b) return 1;
    return a && b && a->kind == b->kind && isSymbolLike(a) && a->symbol == b->symbol;
}

uint32_t NUR_Operand_IsSameSymbolAndIndexing(const NUR_Operand* a, const NUR_Operand* b) {
    if (a == b) return 1;
    if (!NUR_Operand_IsSameSymbol(a, b) || a->subIndex != b->subIndex ||
        a->isImmediateIndex != b->isImmediateIndex) {
        return 0;
    }
    if (a->isImmediateIndex) return a->index == b->index;
    return a->indexMode == b->indexMode && (a->indexMode == NUR_INDEX_NONE || a->index == b->index);
}

uint32_t NUR_Operand_Identical(const NUR_Operand* a, const NUR_Operand* b, NUR_Shader* shader) {
    if (a == b) return 1;
    if (!a || !b || a->kind == NUR_OPND_TEXLD || b->kind == NUR_OPND_TEXLD) return 0;
    if (!modifiersEqual(a, b)) return 0;
    if (a->kind != b->kind) {
        if (a->kind == NUR_OPND_IMMEDIATE && b->kind == NUR_OPND_CONST) {
            return immediateEqualsConst(shader, a, b);
        }
        if (b->kind == NUR_OPND_IMMEDIATE && a->kind == NUR_OPND_CONST) {
            return immediateEqualsConst(shader, b, a);
        }
        return 0;
    }
    switch (a->kind) {
        case NUR_OPND_IMMEDIATE:
            return a->typeId == b->typeId && a->immediate == b->immediate &&
                   (a->immediateHigh == b->immediateHigh || !isLong(a->typeId));
        case NUR_OPND_CONST:
            return constsEqual(shader, a, b);
        case NUR_OPND_SYMBOL:
        case NUR_OPND_VIRREG:
        case NUR_OPND_SAMPLER_INDEXING: {
            const bool sameChannels =
                a->isDest == b->isDest ? a->swizzle == b->swizzle : channelsOf(a) == channelsOf(b);
            return sameChannels && a->symbol == b->symbol && a->index == b->index &&
                   (a->isImmediateIndex == b->isImmediateIndex || !a->index) &&
                   a->indexMode == b->indexMode && a->subIndex == b->subIndex;
        }
        default:
            return 0;
    }
}

uint32_t NUR_Inst_Identical(const NUR_Inst* instA, const NUR_Inst* instB, NUR_Shader* shader,
                            uint32_t checkPrecision, uint32_t allowSwap) {
    if (!instA || !instB) return 0;
    if (instA == instB) return 1;
    if (instA->opcode != instB->opcode || instA->condition != instB->condition ||
        instA->isPacked != instB->isPacked || instA->isGroupPlace != instB->isGroupPlace ||
        instA->srcCount != instB->srcCount ||
        !(opcodeInfo(instA->opcode).flags & NUR_OPF_SHAREABLE) || writesMemory(instA->opcode)) {
        return 0;
    }
    // The written channels may differ. Where they do, each source must have its value for the
    // written channel in x: see SourcesForX in opt/subexpressions.
    const NUR_Operand* destA = instA->dest;
    const NUR_Operand* destB = instB->dest;
    if (destA && destB) {
        if (destA->modifier != destB->modifier || !sameMeaning(destA, destB)) return 0;
        if (checkPrecision && NUR_Operand_GetPrecision(destA) != NUR_Operand_GetPrecision(destB)) {
            return 0;
        }
    }
    const auto same = [&](uint32_t a, uint32_t b) {
        return NUR_Operand_Identical(instA->src[a], instB->src[b], shader) &&
               sameMeaning(instA->src[a], instB->src[b]);
    };
    const uint32_t count = instA->srcCount;
    uint32_t i = 0;
    while (i < count && same(i, i)) ++i;
    if (i == count) return 1;
    if (!allowSwap || i > 1 || !isCommutative(instA->opcode) || !same(0, 1) || !same(1, 0))
        return 0;
    for (i = 2; i < count; ++i) {
        if (!same(i, i)) return 0;
    }
    return 1;
}

// ---- the same registers

namespace {

// The registers that an operand may touch: those of the whole array in an access to it, and else as
// many as its type has, from its constant index on. One that is indexed at run time may touch all
// of its variable's.
struct RegRange {
    uint32_t first;
    uint32_t count;
};
RegRange touchedRegs(const NUR_Shader* shader, const NUR_Operand* operand,
                     const NUR_OperandInfo& info) {
    const bool isWholeArray = info.count != 1;
    if (isWholeArray) return {info.first, info.count};
    if (hasRunTimeIndex(operand)) {
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(operand);
        if (!variable || variable->kind != NUR_SYM_VARIABLE) return {info.first, 1};
        // From a member of a struct the index may lead on to the next one.
        const uint32_t first = variable->firstVirReg, end = variable->endVirReg;
        return {first, end > first ? end - first : NUR_Symbol_GetVirRegCount(shader, variable)};
    }
    const NUR_Type* type = typeAt(shader, operand->typeId);
    const uint32_t count = type ? NUR_Type_GetVirRegCount(shader, type, kOwnLength) : 1;
    return {info.indexedReg + constantOffsetOf(operand), std::max(count, 1u)};
}

// `channels` are those that the two have in common, whatever their registers.
uint32_t overlaps(NUR_Inst* instA, NUR_Operand* a, NUR_Inst* instB, NUR_Operand* b,
                  uint32_t channels) {
    NUR_OperandInfo infoA, infoB;
    NUR_Operand_GetOperandInfo(instA, a, &infoA);
    NUR_Operand_GetOperandInfo(instB, b, &infoB);
    if (infoA.regClass || infoB.regClass) return 1;  // any sampler of an array
    constexpr uint32_t kValues = NUR_OPNDINFO_IMMEDIATE | NUR_OPNDINFO_CONST;
    if ((infoA.flags | infoB.flags) & kValues) return 0;
    if (infoA.flags & infoB.flags & NUR_OPNDINFO_VIRREG) {
        const NUR_Shader* shader = functionOf(instA)->shader;
        const RegRange regsA = touchedRegs(shader, a, infoA);
        const RegRange regsB = touchedRegs(shader, b, infoB);
        if (regsA.first >= regsB.first + regsB.count || regsB.first >= regsA.first + regsA.count) {
            return 0;
        }
    } else if (infoA.symbolReg != infoB.symbolReg) {
        return 0;
    }
    return channels != 0;
}

}  // namespace

uint32_t NUR_Operand_OverlapsSameSymbol(const NUR_Operand* a, const NUR_Operand* b) {
    return a && NUR_Operand_IsSameSymbol(a, b) ? a->swizzle & channelsOf(b) : 0;
}

uint32_t NUR_Operand_Overlaps(NUR_Inst* instA, NUR_Operand* a, NUR_Inst* instB, NUR_Operand* b) {
    if (a == b) return 1;
    return a && b && overlaps(instA, a, instB, b, channelsOf(a) & channelsOf(b));
}

uint32_t NUR_Operand_OverlapsEnable(NUR_Inst* instA, NUR_Operand* a, uint32_t enableA,
                                    NUR_Inst* instB, NUR_Operand* b) {
    if (a == b) return 1;
    return a && b && overlaps(instA, a, instB, b, enableA & channelsOf(b));
}
