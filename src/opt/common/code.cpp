// Questions about instructions and operands that several passes of the optimiser ask, and small
// changes that they make.
#include "opt/common/code.h"

#include <algorithm>

#include "config/patch_ids.h"
#include "nur/constant/fold.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

// An operand without a register and a register with no variable behind it both give
// NUR_STORAGE_NONE, so namesInput and namesOutput answer no for them. A null operand does too,
// since hasRegNumber allows it.
uint32_t storageOf(const NUR_Operand* operand) {
    const NUR_Symbol* variable = hasRegNumber(operand) ? underlyingSymbol(operand) : nullptr;
    return variable ? variable->storageClass : uint32_t{NUR_STORAGE_NONE};
}

// Clears the symbol that the source has named, and its index: a number has neither. It comes
// first, since the id of a constant takes the symbol's place.
void forgetPlace(NUR_Operand* source) {
    source->payload = 0;
    source->indexWord = 0;
    source->componentOffset = 0;
}

}  // namespace

uint32_t propagationLimit(uint32_t patchId) {
    return isListed(kSmallPropagationLimitApps, patchId) ? 2048 : 3400;
}

bool isPrivate(const NUR_Operand* operand) {
    if (!hasRegNumber(operand)) return false;
    const NUR_Symbol* variable = underlyingSymbol(operand);
    // A register with no variable behind it is judged by the storage class of its own symbol,
    // which addRegisterLike may have copied from another.
    const uint32_t storage = (variable ? variable : operand->symbol)->storageClass;
    return storage == NUR_STORAGE_NONE || storage == NUR_STORAGE_LOCAL ||
           storage == NUR_STORAGE_GLOBAL;
}

bool namesInput(const NUR_Operand* operand) {
    const uint32_t storage = storageOf(operand);
    // INOUT counts here and in namesOutput, so one operand can be both an input and an output.
    return storage == NUR_STORAGE_IN || storage == NUR_STORAGE_PATCH_IN ||
           storage == NUR_STORAGE_INOUT;
}

bool namesOutput(const NUR_Operand* operand) {
    const uint32_t storage = storageOf(operand);
    return storage == NUR_STORAGE_OUT || storage == NUR_STORAGE_PATCH_OUT ||
           storage == NUR_STORAGE_INOUT;
}

uint32_t lanesOf(const NUR_Inst* inst, const NUR_Operand* source) {
    if (isComponentwise(inst) && inst->dest && !(source->flags & NUR_OPNDFLAG_FULL_READ)) {
        return inst->dest->swizzle;
    }
    switch (inst->opcode) {
        case NUR_OP_DP2:
        case NUR_OP_NORM_DP2:
            return NUR_ENABLE_XY;
        case NUR_OP_DP3:
        case NUR_OP_NORM_DP3:
        case NUR_OP_CROSS:
            return NUR_ENABLE_XYZ;
        default:
            return NUR_ENABLE_XYZW;
    }
}

bool isWidthTakenFromType(const NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t opcode = inst->opcode;
    const bool knowsWidth = isComponentwise(inst) || isPlainStore(opcode) || jumpTarget(inst) ||
                            opcode == NUR_OP_STARR || isDotProduct(opcode);
    // A source that is scalar already gives false, since another scalar in its place leaves the
    // count as it is.
    return !knowsWidth && scalarTypeOf(source->typeId) != source->typeId;
}

Regs regsOfArrayAccess(NUR_Inst* inst, NUR_Operand* operand, uint32_t channels) {
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(inst, operand, &info);
    return {info.first, info.count, channels};
}

TZC_ERR addRegisterLike(NUR_Shader* shader, const NUR_Symbol* other, NUR_Symbol** outReg) {
    TZC_TRY(addRegister(shader, other->typeId, other->precision, outReg));
    const uint32_t storage = other->storageClass;
    // The class of an input, output or parameter is not passed on. With it, isPrivate would refuse
    // the new register, which only holds a copy.
    if (storage == NUR_STORAGE_LOCAL || storage == NUR_STORAGE_GLOBAL ||
        storage == NUR_STORAGE_REGISTER)
        (*outReg)->storageClass = storage;
    return TZC_OK;
}

void becomeMove(NUR_Inst* inst, uint32_t keptSource) {
    // The swap comes before the count is cut, since the cut keeps the first source. It is no plain
    // assignment, because the operand that is dropped must still be in the list to be released,
    // and the kept one must not be there twice.
    std::swap(inst->src[0], inst->src[keptSource]);
    NUR_Inst_SetSrcNum(inst, 1);
    inst->opcode = NUR_OP_MOV;
    inst->condition = NUR_COND_NONE;
}

void becomeJump(NUR_Inst* inst) {
    NUR_Inst_SetSrcNum(inst, 0);
    inst->opcode = NUR_OP_JMP;
    inst->condition = NUR_COND_NONE;
}

void nameSamePlace(NUR_Operand* operand, const NUR_Operand* other) {
    // An operand that stands for the sampler whose slot is in a register still does so when another
    // register has the slot.
    if (operand->kind != NUR_OPND_SAMPLER_INDEXING || !hasRegNumber(other)) {
        operand->kind = other->kind;
    }
    // For a constant this brings its id along, which lies where the symbol would. The type stays
    // that of `operand`, so literalValues has to cut values to width.
    operand->symbol = other->symbol;
    operand->indexWord = other->indexWord;
    operand->precision = other->precision;
    operand->componentOffset = other->componentOffset;
}

// Neither the modifiers of the inner source nor those of the inner destination are taken over, so
// the caller has to rule them out or deal with them.
void readThrough(const NUR_Inst* inst, NUR_Operand* source, const NUR_Inst* inner, uint32_t index) {
    const NUR_Operand* from = inner->src[index];
    // Channels that `inner` does not write hold nothing; any that it reads will do for them.
    const uint32_t feeding =
        NUR_Swizzle_FillDisabledFromPrevious(inner->dest->swizzle, from->swizzle);
    // The outer swizzle picks from the inner one. With MOV a.xz, b.xyzw the feeding is xxzz, and a
    // reader of a.zxxx gets b.zxxx.
    const uint32_t swizzle = NUR_Swizzle_Merge(source->swizzle, feeding);
    source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(lanesOf(inst, source), swizzle);
    nameSamePlace(source, from);
    // A constant keeps the merged swizzle, which now picks among its channels. An immediate has
    // one value for all lanes, and nameSamePlace does not copy its words by name, so both follow
    // here.
    if (from->kind != NUR_OPND_IMMEDIATE) return;
    source->swizzle = NUR_SWIZZLE_XXXX;
    source->immediate = from->immediate;
    source->immediateHigh = from->immediateHigh;
}

LaneValues literalValues(const NUR_Shader* shader, const NUR_Operand* literal) {
    const NUR_Const* constant =
        literal->kind == NUR_OPND_CONST ? constantAt(shader, literal->constId) : nullptr;
    LaneValues values;
    for (uint32_t lane = 0; lane < NUR_CHANNEL_COUNT; ++lane) {
        // A constant is read through the swizzle: with yxxx, lane 0 gets its y. All four lanes are
        // filled, also those that the instruction does not use.
        const uint32_t channel = nurSwizzleChannel(literal->swizzle, lane);
        const uint32_t value = constant ? constant->value.u32[channel] : literal->immediate;
        // A move may have brought it here from another type: a uchar of 255 is a char of -1.
        values[lane] = cutToWidth(value, wordTypeOf(literal->typeId));
    }
    return values;
}

// The words are compared as bits, so 0.0 and -0.0 differ. An empty mask gives true, but setLiteral
// then asks for the first lane, so it needs at least one.
bool areAllEqual(const LaneValues& values, uint32_t lanes) {
    for (const uint32_t lane : Channels(lanes)) {
        if (values[lane] != values[firstChannel(lanes)]) return false;
    }
    return true;
}

void setImmediate(NUR_Operand* source, uint32_t scalarTypeId, uint32_t bits) {
    forgetPlace(source);
    NUR_Operand_SetImmediate(source, scalarTypeId, bits);
    source->swizzle = NUR_SWIZZLE_XXXX;
}

void becomeVisionModifier(NUR_Operand* immediate) {
    immediate->kind = NUR_OPND_VX_MODIFIER;
    immediate->vxModifier = immediate->immediate;
}

TZC_ERR setConstant(NUR_Shader* shader, NUR_Operand* source, uint32_t scalarTypeId,
                    const LaneValues& values, uint32_t lanes) {
    // The type reaches up to the last lane: y and w are the mask 0b1010, four bits wide, so the
    // type has four components though only two get values.
    NUR_Const constant = {.typeId = typeCovering(scalarTypeId, lanes)};
    for (const uint32_t lane : Channels(lanes)) constant.value.u32[lane] = values[lane];
    uint32_t id;
    // Only this step can fail, and it stands before the first change to the source, which thus
    // stays whole on an error.
    TZC_TRY(NUR_Shader_AddConstant(shader, constant.typeId, &constant.value, &id));
    forgetPlace(source);
    NUR_Operand_SetConst(source, constant.typeId, id);
    source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(lanes, NUR_SWIZZLE_XYZW);
    return TZC_OK;
}

TZC_ERR setLiteral(NUR_Shader* shader, NUR_Operand* source, uint32_t scalarTypeId,
                   const LaneValues& values, uint32_t lanes) {
    if (!areAllEqual(values, lanes))
        return setConstant(shader, source, scalarTypeId, values, lanes);
    setImmediate(source, scalarTypeId, values[firstChannel(lanes)]);
    return TZC_OK;
}

// ---- results in other channels

bool hasPlainType(const NUR_Operand* operand) {
    return wordTypeOf(operand->typeId) && fitsOneRegister(operand->typeId);
}

bool worksByChannel(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    // COPY counts bytes, MOV_LONG joins its sources, and the steps of a normalisation stay whole.
    const bool isWhole =
        opcode == NUR_OP_COPY || opcode == NUR_OP_MOV_LONG || opcode == NUR_OP_NORM_MUL;
    // Some scalar operations give their result as two factors.
    const bool isInPieces =
        opcodeInfo(opcode).flags & NUR_OPF_SCALAR && channelCount(inst->dest->swizzle) > 1;
    // A source with FULL_READ is used in all lanes whatever the destination writes, so its lanes
    // could not move along with the result.
    return isComponentwise(inst) && !isVision(inst) && !isInPieces && !isWhole &&
           std::ranges::none_of(sourcesOf(inst), [](const NUR_Operand* source) {
               return source->flags & NUR_OPNDFLAG_FULL_READ;
           });
}

// The channels that the type has already are joined in, so it never shrinks. A vector of two that
// is to reach w has 0b0011 | 0b1000 = 0b1011 and becomes one of four; a vector of three asked for
// x stays as it is.
void widenOperandType(NUR_Operand* operand, uint32_t channels) {
    if (hasPlainType(operand))
        operand->typeId =
            typeCovering(operand->typeId, channels | NUR_TypeId_Conv2Enable(operand->typeId));
}

// Symbol and operand each hold a type of their own, so a register that gains channels needs this
// as well as widenOperandType. Types without a plain word, or larger than a register, are left
// alone.
void TZC_VEC_WidenSymbolType(NUR_Symbol* symbol, uint32_t channels) {
    if (!wordTypeOf(symbol->typeId) || !fitsOneRegister(symbol->typeId)) return;
    symbol->typeId =
        typeCovering(symbol->typeId, channels | NUR_TypeId_Conv2Enable(symbol->typeId));
}

// `places` is a swizzle that gives each moved lane its new channel. If x goes to z and y to w, a
// source that had b.xy in lanes x and y now has it in lanes z and w. The remaining lanes are
// filler.
void TZC_VEC_RemapSwizzle(NUR_Operand* source, uint32_t moved, uint32_t places) {
    uint32_t swizzle = 0;
    for (const uint32_t lane : Channels(moved)) {
        // The new swizzle is built apart from the old one, since a lane may move to where another
        // is still to be read, as when x and y change places.
        swizzle = nurSwizzleSetChannel(swizzle, nurSwizzleChannel(places, lane),
                                       nurSwizzleChannel(source->swizzle, lane));
    }
    source->swizzle =
        NUR_Swizzle_FillDisabledFromPrevious(NUR_Swizzle_GetUsedChannels(moved, places), swizzle);
}

}  // namespace tzc
