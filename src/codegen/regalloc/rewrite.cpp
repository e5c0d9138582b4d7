// Writes the colours into the operands, which name registers of the chip from then on:
//
//     ADD  a, b, 1    becomes    ADD  r1.y, r0.x, 1    with the colours r1.y and r0.x
//
// A flag, NUR_OPNDFLAG_HAS_HW_REG, says that an operand has its register. Code that the allocation
// itself adds may have it from the start, and such operands are passed over.
//
// A few things become other code on the way, in files of their own: what is spilled (spill.cpp),
// accesses to arrays by an index (arrays.cpp), and to the attributes of other vertices
// (attributes.cpp).
#include "codegen/regalloc/forms.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

// ---- colours in operands and symbols

void tzcRA_ResetOperandHwRegs(TZC_RA_CONTEXT* ctx) {
    const auto reset = [](NUR_Operand* operand) {
        if (!namesRegister(operand)) return;
        operand->hwRegister = NUR_HWREG_NONE;
        operand->flags &= ~NUR_OPNDFLAG_HAS_HW_REG;
    };
    for (const TZC_RA_INST& entry : ctx->insts) {
        reset(entry.inst->dest);
        forEachSourceOrModifier(entry.inst, reset);
    }
}

// In dual-16 mode the record has a place for each of the two threads, also where both share one.
template <class Record>
static void setPlace(const TZC_RA_CONTEXT* ctx, Record* record, TZC_RA_COLOR color) {
    record->hwRegister = color.reg;
    record->hwChannel = color.shift;
    if (!ctx->shader->dual16Mode) return;
    record->hwHighRegister = color.hasHigh() ? color.highReg : color.reg;
    record->hwHighChannel = color.hasHigh() ? color.highShift : color.shift;
}

void tzcRA_SetOperandColor(const TZC_RA_CONTEXT* ctx, NUR_Operand* operand, TZC_RA_COLOR color) {
    setPlace(ctx, operand, color);
    operand->flags |= NUR_OPNDFLAG_HAS_HW_REG;
    // The colour is that of the element which the operand names, so its constant index has done its
    // part.
    operand->subIndex = 0;
    if (operand->isImmediateIndex) operand->indexWord = 0;
}

// Tells the symbol where it lies, and the variable whose first register it is. Only an input stays
// where its value arrives.
void tzcRA_WriteSymbolColor(const TZC_RA_CONTEXT* ctx, NUR_Symbol* symbol, TZC_RA_COLOR color) {
    setPlace(ctx, symbol, color);
    NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
    if (variable && !isInput(variable) && firstRegOf(variable) == symbol->regNumber) {
        setPlace(ctx, variable, color);
    }
}

Value ra::inRegister(const NUR_Symbol* symbol, uint32_t reg, uint32_t typeId, uint32_t swizzle,
                     uint32_t shift) {
    NUR_Operand operand = Value(symbol, typeId).withSwizzle(swizzle).operand();
    operand.hwRegister = reg;
    operand.hwChannel = shift;
    operand.flags |= NUR_OPNDFLAG_HAS_HW_REG;
    return &operand;
}

// ---- sources and destinations

namespace {

bool isSpillAddress(const NUR_Operand* operand) {
    return isUniform(operand) &&
           operand->symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS;
}

// Some chips read the sample's position only with every channel in its place. They get a copy in a
// register that was set aside for it (tzcRA_ColorAttributes).
TZC_ERR copySamplePosition(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t reg = ctx->samplePosReg;
    Emitter code = Emitter::before(inst);
    code.setPrecision(NUR_Operand_GetPrecision(operand));
    NUR_Operand position = *operand;
    position.modifier = 0;
    const Value copy = code.mov(NUR_TYPE_FLOAT_X4, Value(&position).withSwizzle(NUR_SWIZZLE_XYZW));
    if (NUR_Inst* move = code.last()) {
        if (ctx->shader->dual16Mode) move->threadMode = NUR_THREAD_T0T1;
        operand->symbol = copy.symbol();
        tzcRA_SetOperandColor(ctx, move->dest, {reg, 0, reg + 1, 0});
        tzcRA_SetOperandColor(ctx, operand, {reg, 0, reg + 1, 0});
    }
    return code.finish();
}

// The values of a sample lie in special registers, which not every swizzle can read.
TZC_ERR fitSampleValue(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand) {
    switch (operand->hwRegister) {
        case NUR_HWREG_SAMPLE_ID:
        case NUR_HWREG_SAMPLE_MASK_IN:
            // The factor puts one channel into all four places.
            operand->swizzle = ctx->shader->specialInputChannel * NUR_SWIZZLE_YYYY;
            return TZC_OK;
        case NUR_HWREG_SAMPLE_POS:
            if (ctx->samplePosReg == NUR_HWREG_NONE) return TZC_OK;
            // In a component-wise instruction the swizzle still changes when the result has been
            // allocated to other channels.
            if (operand->swizzle == NUR_SWIZZLE_XYZW && !NUR_Inst_IsComponentwise(inst))
                return TZC_OK;
            return copySamplePosition(ctx, inst, operand);
        default:
            return TZC_OK;
    }
}

}  // namespace

TZC_ERR tzcRA_RewriteSrcOperand(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand) {
    // Spill code from an earlier pass, too, addresses the thread's own part of the memory. The
    // bounds lie in y and z of the base register, as they do in the uniform.
    if (ctx->isSpilling && isSpillAddress(operand)) {
        const uint32_t swizzle = operand->swizzle;
        tzcRA_SetOperandBaseReg(ctx, operand);
        if (ctx->hasAddressBounds) operand->swizzle = swizzle;
    }
    if (!namesRegister(operand) || operand->flags & NUR_OPNDFLAG_HAS_HW_REG) return TZC_OK;
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, inst, operand);
    if (isSpilled(lr)) return tzcRA_FillSource(ctx, inst, operand);
    // A value that nobody has written has no place: it may be read from any register.
    const bool hasPlace = lr && lr->color.isValid();
    tzcRA_SetOperandColor(
        ctx, operand,
        hasPlace ? colorAt(lr, tzcRA_GetRegOffset(ctx, inst, operand)) : TZC_RA_COLOR{0});
    return fitSampleValue(ctx, inst, operand);
}

TZC_ERR tzcRA_RewriteDestOperand(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    NUR_Operand* dest = inst->dest;
    if (!writesRegister(ctx, inst) || dest->flags & NUR_OPNDFLAG_HAS_HW_REG) return TZC_OK;
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, inst, dest);
    if (!lr) {  // it enables no channel
        tzcRA_SetOperandColor(ctx, dest, {0});
        return dest->swizzle ? TZC_ERR_INVALID_DATA : TZC_OK;
    }
    if (isSpilled(lr)) return tzcRA_SpillDest(ctx, inst);
    const TZC_RA_COLOR color = colorAt(lr, tzcRA_GetRegOffset(ctx, inst, dest));
    if (!constantOffsetOf(dest) && !isInput(dest->symbol)) {
        tzcRA_WriteSymbolColor(ctx, dest->symbol, color);
    }
    tzcRA_SetOperandColor(ctx, dest, color);
    return TZC_OK;
}

// ---- instructions

namespace {

// The two halves of a value of 256 bits. If they are spilled, they are loaded before all other
// sources, side by side from an even register on.
TZC_ERR loadSpilledPair(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    const uint32_t low = pairedSourceOf(inst);
    if (low == NUR_NONE || !isSpilled(tzcRA_GetLRByUse(ctx, inst, inst->src[low]))) return TZC_OK;
    ctx->nextFillReg += ctx->nextFillReg % 2;
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[low]));
    return tzcRA_RewriteSrcOperand(ctx, inst, inst->src[low + 1]);
}

TZC_ERR rewriteOperands(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    TZC_TRY(loadSpilledPair(ctx, inst));
    TZC_ERR err = TZC_OK;
    forEachSourceOrModifier(inst, [&](NUR_Operand* source) {
        if (!err) err = tzcRA_RewriteSrcOperand(ctx, inst, source);
    });
    TZC_TRY(err);
    TZC_TRY(tzcRA_RewriteDestOperand(ctx, inst));
    if (writesChannelPairs(ctx, inst)) {
        // An ATOMCMPXCHG: either pair finds the value to compare with and the new one.
        inst->dest->swizzle = widenToPairs(inst->dest->swizzle);
        NUR_Operand* values = inst->src[2];
        values->swizzle = Value(values).swizzled("xyxy").operand().swizzle;
    }
    return TZC_OK;
}

}  // namespace

// The fill registers of an instruction (spill.cpp): a spilled result is computed in the first one,
// and stored from there. Each spilled source is loaded into the next one that is left. If the next
// instruction reads the result, it finds it in the first one still (ctx->forwardedTo), and its
// other sources come behind that.
TZC_ERR tzcRA_RewriteInst(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    ctx->nextFillReg = ctx->firstFillReg + (ctx->forwardedTo == inst);
    const auto drop = [inst] { return NUR_Function_DeleteInstruction(functionOf(inst), inst); };
    switch (inst->opcode) {
        case NUR_OP_ATTR_LD:
            if (!isInAttributeMemory(inst->src[0])) return drop();
            return NUR_Operand_IsPerPatch(inst->src[0]) ? tzcRA_LowerPerPatchAttrLoad(ctx, inst)
                                                        : tzcRA_LowerPerVertexAttrLoad(ctx, inst);
        case NUR_OP_ATTR_ST:
            return isInAttributeMemory(inst->dest) ? tzcRA_LowerAttrStore(ctx, inst) : drop();
        case NUR_OP_RESTART0:
            if (!(ctx->shader->flags & NUR_SHADERFLAG_RESTARTS_STRIPS)) return drop();
            return tzcRA_LowerEmit(ctx, inst);
        case NUR_OP_EMIT0:
            return tzcRA_LowerEmit(ctx, inst);
        case NUR_OP_RET:
            if (functionOf(inst) == ctx->functions[0].function)
                TZC_TRY(tzcRA_FillOutputs(ctx, inst));
            return rewriteOperands(ctx, inst);
        case NUR_OP_MOVA:
            return tzcRA_RewriteAddressMove(ctx, inst);
        case NUR_OP_LDARR:
        case NUR_OP_STARR:
            return tzcRA_RewriteArrayAccess(ctx, inst);
        default:
            return rewriteOperands(ctx, inst);
    }
}

TZC_ERR tzcRA_RewriteFunction(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    for (const TZC_RA_INST& entry : function->insts) {
        TZC_TRY(tzcRA_RewriteInst(ctx, entry.inst));
    }
    const NUR_Inst* last = lastInst(function->function);
    const bool endsShader =
        function == ctx->functions.data() && !(last && last->opcode == NUR_OP_RET);
    return endsShader ? tzcRA_FillOutputs(ctx, /*before=*/nullptr) : TZC_OK;
}
