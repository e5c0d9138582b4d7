// Spill code. A spilled range has 16 bytes for each register in its thread's part of the spill
// memory, and each channel keeps its place there and in the fill register through which it passes.
// The bits are moved as they are: one register may be written as one type and read as another.
//
// Behind all other registers stand the fill registers, and then the base register, which holds the
// address of the thread's memory and has a channel to spare for an offset. With a and b spilled:
//
//     ADD  a, b, 1      LOAD_S   f0, base, 16
//                       ADD      f0, f0, 1
//                       STORE_S  base, 32, f0
//
// If the next instruction reads a, it may find it in f0 still: a is forwarded to it. If nobody else
// reads a, the store is left out.
//
// On a chip without immediates each offset is a number in a constant register. Where these would
// not do, an offset is a sum of two numbers, of which there are fewer.
//
// An attempt that spills has ended dual-16 mode, so here every value lies in one place.
#include <bit>

#include "codegen/mcode/immediates.h"
#include "codegen/regalloc/forms.h"
#include "codegen/uniforms/allocator.h"
#include "config/chip.h"
#include "nur/refusal.h"
#include "tzc/nur/create.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

constexpr uint32_t kChannelSize = 4;
constexpr uint64_t kMaxSlots = 1 << 16;

// Without immediates the numbers of an instruction lie in a constant register, and it can read no
// other one.
bool canReadUniformBesideNumbers(const TZC_RA_CONTEXT* ctx) {
    return ctx->has(TZC_HW_IMMEDIATES);
}

Value baseAddress(const TZC_RA_CONTEXT* ctx) {
    return ctx->hasAddressBounds
               ? inRegister(ctx->baseSymbol, ctx->baseReg, NUR_TYPE_UINT_X3, NUR_SWIZZLE_XYZZ)
               : inRegister(ctx->baseSymbol, ctx->baseReg, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
}

Value spareChannel(const TZC_RA_CONTEXT* ctx) {
    return inRegister(ctx->scratchSymbol, ctx->baseReg, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX,
                      ctx->hasAddressBounds ? NUR_CHANNEL_W : NUR_CHANNEL_Y);
}

// Of the first of the channels, which is where a load or a store begins.
uint32_t offsetOf(const TZC_RA_LR* lr, uint32_t regOffset, uint32_t channels) {
    return lr->spillOffset + kSpilledRegSize * regOffset +
           kChannelSize * std::countr_zero(channels);
}

// The spare channel, unless one number will do.
Value asOperand(const TZC_RA_CONTEXT* ctx, Emitter& code, uint32_t offset) {
    const uint32_t rest = ctx->spillOffsetStep ? offset % ctx->spillOffsetStep : 0;
    if (!rest || rest == offset) return offset;
    const Value sum = spareChannel(ctx);
    code.into(sum).mov(offset - rest);
    code.into(sum).add(sum, rest);
    return sum;
}

uint32_t offsetOf(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, const NUR_Operand* operand,
                  uint32_t channels) {
    return offsetOf(tzcRA_GetLRByUse(ctx, inst, operand), tzcRA_GetRegOffset(ctx, inst, operand),
                    channels);
}

uint32_t channelsToLoad(const NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t channels = channelsRead(inst, source);
    return ignoresChannels(inst) || !channels ? uint32_t{NUR_ENABLE_XYZW} : channels;
}

void load(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Symbol* symbol, uint32_t reg,
          uint32_t channels, const Value& offset) {
    code.into(Dest(inRegister(symbol, reg, NUR_TYPE_UINT_X4)).only(channels))
        .op(NUR_OP_LOAD_S, {baseAddress(ctx), offset});
}

void store(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Operand* operand, uint32_t reg,
           uint32_t channels, const Value& offset) {
    code.into(Dest(inRegister(ctx->unreadSymbol, reg, NUR_TYPE_UINT_X4)).only(channels))
        .op(NUR_OP_STORE_S,
            {baseAddress(ctx), offset, inRegister(operand->symbol, reg, NUR_TYPE_UINT_X4)});
}

// Into the next fill register, which the operand names from then on. The trace calls this a spill
// and a store a fill: its texts are known outside this source.
TZC_ERR fill(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand, uint32_t channels) {
    traceInsts(ctx, "spill instruction:\n", inst, inst);
    const uint32_t reg = ctx->nextFillReg++;
    Emitter code = Emitter::before(inst);
    load(ctx, code, operand->symbol, reg, channels,
         asOperand(ctx, code, offsetOf(ctx, inst, operand, channels)));
    tzcRA_SetOperandColor(ctx, operand, {reg});
    traceInsts(ctx, "==>\n", code.first(), inst);
    return code.finish();
}

bool keepsOldValue(const NUR_Inst* inst) {
    return NUR_Inst_IsPartialDestWrite(inst);
}

// How many sources of the next instruction the result can be forwarded to; 0 when one of them needs
// more of the range than the instruction has written.
uint32_t countNextReads(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, NUR_Inst* next,
                        const TZC_RA_LR* lr) {
    if (!(ctx->options.opts & TZC_RA_OPT_FORWARD_SPILLS) || lr->regCount != 1 ||
        !isInSameBlock(inst, next) || pairedSourceOf(next) != NUR_NONE) {
        return 0;
    }
    uint32_t count = 0;
    bool needsMore = false;
    forEachRegisterSource(next, [&](const NUR_Operand* source) {
        if (source->flags & NUR_OPNDFLAG_HAS_HW_REG || tzcRA_GetLRByUse(ctx, next, source) != lr)
            return;
        ++count;
        needsMore |= (channelsToLoad(next, source) & ~inst->dest->swizzle) != 0 ||
                     (isArrayAccess(next) && source == arrayOf(next));
    });
    return needsMore ? 0 : count;
}

// One that has its constant register already, if there are several.
NUR_Symbol* findAddressUniform(NUR_Shader* shader, bool hasBounds) {
    NUR_Symbol* found = nullptr;
    for (const uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (symbol->kind != NUR_SYM_UNIFORM ||
            symbol->storageClass != NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) {
            continue;
        }
        if (!found || found->uniform->hwReg < 0) found = symbol;
    }
    if (found) return found;
    const NUR_Uniform* made = NUR_Shader_GetTempRegSpillMemAddrUniform(shader, hasBounds);
    return made ? symbolAt(shader, made->symbolId) : nullptr;
}

// How many threads the spill memory has room for. Threads draw numbers of 16 bits, so the count has
// to divide what these hold. It covers all that can run at a time, and as many again while that
// stays below kMaxSlots: a slot is given out anew when so many others have been, and by then its
// thread should have ended.
uint32_t threadSlotCount(const TZC_RA_CONTEXT* ctx) {
    const ztHW_CAPS& caps = ctx->hw->caps;
    const uint64_t threads =
        uint64_t{caps.tempRegFileSize / kThreadsPerCore / ctx->shader->hwRegCount} *
        caps.threadBudget * kThreadsPerCore;
    const uint64_t power = std::min(std::bit_ceil(threads), kMaxSlots);
    return static_cast<uint32_t>(2 * power < kMaxSlots ? 2 * power : power);
}

}  // namespace

uint32_t tzcRA_CountSpillTemps(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    uint32_t most = 1;
    for (const TZC_RA_INST& entry : function->insts) {
        NUR_Inst* inst = entry.inst;
        uint32_t count = isSpilled(tzcRA_GetLRByUse(ctx, inst, inst->dest)) && keepsOldValue(inst);
        forEachRegisterSource(inst, [&](const NUR_Operand* source) {
            count += isSpilled(tzcRA_GetLRByUse(ctx, inst, source));
        });
        // The operands of a pair begin at an even register, and may have to skip an odd one.
        const uint32_t pair = pairedSourceOf(inst);
        count += pair != NUR_NONE && isSpilled(tzcRA_GetLRByUse(ctx, inst, inst->src[pair]));
        most = std::max(most, count);
    }
    return most;
}

void tzcRA_LayoutSpillRegs(TZC_RA_CONTEXT* ctx) {
    ctx->firstFillReg = ctx->usage[TZC_RA_GENERAL].highestReg + 1;
    ctx->baseReg = ctx->firstFillReg + ctx->reserve;
    constexpr uint32_t kOtherNumbers = 32;  // in the code that the allocator writes
    if (ctx->has(TZC_HW_IMMEDIATES) ||
        ctx->nextSpillOffset / kChannelSize + kOtherNumbers <= lateNumberCount(ctx->shader)) {
        return;
    }
    // There are about as many rests as multiples of the step.
    uint32_t& step = ctx->spillOffsetStep = kSpilledRegSize;
    while (step / kChannelSize < ctx->nextSpillOffset / step) step *= 2;
}

void tzcRA_SetOperandBaseReg(const TZC_RA_CONTEXT* ctx, NUR_Operand* operand) {
    baseAddress(ctx).storeIn(operand);
}

TZC_ERR tzcRA_FillSource(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand) {
    if (ctx->forwardedTo != inst || ctx->forwarded != tzcRA_GetLRByUse(ctx, inst, operand)) {
        return fill(ctx, inst, operand, channelsToLoad(inst, operand));
    }
    tzcRA_SetOperandColor(ctx, operand, {ctx->firstFillReg});
    return TZC_OK;
}

// The sources have been read by the time that a result replaces one of them.
TZC_ERR tzcRA_SpillDest(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    NUR_Operand* dest = inst->dest;
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, inst, dest);
    const bool isPartial = keepsOldValue(inst);
    const uint32_t channels =
        isPartial && ignoresChannels(inst) ? uint32_t{NUR_ENABLE_XYZW} : dest->swizzle;
    const uint32_t offset = offsetOf(ctx, inst, dest, channels);
    uint32_t nextReads = 0;
    if (isPartial) {
        TZC_TRY(fill(ctx, inst, dest, channels));
    } else {
        tzcRA_SetOperandColor(ctx, dest, {ctx->firstFillReg});
        nextReads = countNextReads(ctx, inst, inst->next, lr);
    }
    if (nextReads) {
        ctx->forwardedTo = inst->next;
        ctx->forwarded = lr;
    }
    // Apart from this write and the reads of the next instruction.
    const bool isNeededLater = lr->flags & TZC_LR_READ && lr->accessCount > nextReads + 1;
    if (!isNeededLater && !ctx->isDebugging) return TZC_OK;

    traceInsts(ctx, "fill instruction:\n", inst, inst);
    Emitter code = Emitter::after(inst);
    store(ctx, code, dest, dest->hwRegister, channels, asOperand(ctx, code, offset));
    traceInsts(ctx, "==>\n", inst, code.last());
    return code.finish();
}

// With the array at offset 48:
//
//     LDARR  v, a, i      MAD      base.y, i, 16, 48
//                         LOAD_S   f0, base, base.y
//                         MOV      v, f0
TZC_ERR tzcRA_AccessSpilledArray(TZC_RA_CONTEXT* ctx, NUR_Inst* move, NUR_Operand* array,
                                 const Value& index) {
    const bool isWrite = array == move->dest;
    if (isWrite) TZC_TRY(tzcRA_RewriteSrcOperand(ctx, move, move->src[0]));
    const uint32_t channels = isWrite ? array->swizzle : channelsToLoad(move, array);
    const Value offset = spareChannel(ctx);

    Emitter code = Emitter::before(move);
    Value element = index;
    if (index.typeId() == NUR_TYPE_FLOAT) {
        element = code.into(offset.as(NUR_TYPE_INT)).op(NUR_OP_F2I, {index});
        traceInsts(ctx, "MOV instruction:\n", code.last(), code.last());
    } else if (isUniform(&index.operand()) && !canReadUniformBesideNumbers(ctx)) {
        element = code.into(offset).mov(index.as(NUR_TYPE_UINT));
    }
    const uint32_t start = offsetOf(ctx, move, array, channels);
    if (const uint32_t step = ctx->spillOffsetStep) {
        // Two numbers of one instruction would have to lie side by side.
        code.into(offset).mul(element.as(NUR_TYPE_UINT), kSpilledRegSize);
        code.into(offset).add(offset, start - start % step);
        code.into(offset).add(offset, start % step);
    } else {
        code.into(offset).mad(element.as(NUR_TYPE_UINT), kSpilledRegSize, start);
    }
    traceInsts(ctx, "MAD instruction:\n", code.last(), code.last());
    tzcRA_SetOperandColor(ctx, array, {ctx->firstFillReg});
    if (!isWrite) {
        load(ctx, code, array->symbol, ctx->firstFillReg, channels, offset);
        traceInsts(ctx, "Load instruction:\n", code.last(), code.last());
        traceInsts(ctx, "Transformed instruction:\n", move, move);
        TZC_TRY(code.finish());
        return tzcRA_RewriteDestOperand(ctx, move);
    }
    TZC_TRY(code.finish());
    Emitter behind = Emitter::after(move);
    store(ctx, behind, array, ctx->firstFillReg, channels, offset);
    traceInsts(ctx, "Store instruction:\n", behind.last(), behind.last());
    return behind.finish();
}

TZC_ERR tzcRA_FillOutputs(TZC_RA_CONTEXT* ctx, NUR_Inst* before) {
    if (!ctx->setsOutputsAside) return TZC_OK;
    Emitter code = Emitter::beforeOrAtEnd(ctx->functions[0].function, before);
    const auto fillOutput = [&](uint32_t reg, const TZC_RA_LR* lr) {
        const NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        if (!symbol || !isSpilled(lr)) return;
        const uint32_t regOffset = reg - lr->firstReg;
        load(ctx, code, symbol, lr->finalReg + regOffset, lr->channelMask,
             asOperand(ctx, code, offsetOf(lr, regOffset, lr->channelMask)));
    };
    for (const uint32_t id : idsOf(ctx->shader->outputs)) {
        forEachOutputReg(ctx, OUTPUT_USAGE_INST, symbolAt(ctx->shader, id), fillOutput);
    }
    return code.finish();
}

// The memory begins with a counter, from which each thread draws the number of its slot. With 256
// slots of 64 bytes:
//
//     ATOMADD_S   base.y, memory, 0, 1
//     IMOD        base.y, base.y, 256
//     MAD         base.x, base.y, 64, memory
//     ADD         base.x, base.x, 4
TZC_ERR tzcRA_SetUpSpillMemory(TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kCounterSize = 4;
    NUR_Shader* shader = ctx->shader;
    const uint32_t threadSize = ctx->nextSpillOffset;
    shader->isRegSpilled = ctx->isSpilling && threadSize;
    if (!shader->isRegSpilled) return TZC_OK;
    const uint32_t slots = threadSlotCount(ctx);
    // The size is an immediate of the product below.
    const uint32_t most = std::min((UINT32_MAX - kCounterSize) / slots,
                                   ctx->has(TZC_HW_IMMEDIATES) ? kMcImmediateMask : UINT32_MAX);
    if (threadSize > most) {
        return TZC_REFUSE(TZC_ERR_OUT_OF_RESOURCES,
                          "a thread's arrays and spilled values take %u bytes in the %s stage, of "
                          "at most %u",
                          threadSize, stageName(shader), most);
    }
    shader->spillSize = slots * threadSize + kCounterSize;
    const NUR_Symbol* uniform = findAddressUniform(shader, ctx->hasAddressBounds);
    if (!uniform) return TZC_ERR_OUT_OF_MEMORY;

    const Value base = baseAddress(ctx);
    Value memory = Value(uniform, base.typeId());
    const Value address = base.x().as(NUR_TYPE_UINT);
    const Value slot = spareChannel(ctx);
    Emitter code = Emitter::atStart(ctx->functions[0].function);
    if (!canReadUniformBesideNumbers(ctx)) memory = code.into(base).mov(memory);
    code.into(slot).op(NUR_OP_ATOMADD_S, {memory, 0u, 1u});
    if (slots < kMaxSlots) {
        code.into(slot.as(NUR_TYPE_USHORT)).op(NUR_OP_IMOD, {slot.as(NUR_TYPE_USHORT), slots});
    } else {  // as a divisor of 16 bits it would be 0
        code.into(slot).op(NUR_OP_AND_BITWISE, {slot, slots - 1});
    }
    code.into(address).mad(slot, threadSize, memory.x().as(NUR_TYPE_UINT));
    code.into(address).add(address, kCounterSize);
    traceInsts(ctx, "Base address computation instruction:\n", code.first(), code.last());
    if (ctx->hasAddressBounds) {
        code.into(Dest(address).only(NUR_ENABLE_Y)).mov(address);
        code.into(Dest(address).only(NUR_ENABLE_Z)).add(address, threadSize - 1);
    }
    return code.finish();
}
