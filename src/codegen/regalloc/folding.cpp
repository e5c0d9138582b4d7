// Folds LDARRs. An element that is only read close by its LDARR needs no register: its readers go
// to the array themselves. With a in r4 to r7, and the index i in a0.x:
//
//                            a move (arrays.cpp)     folded
//     LDARR  t, a, i         MOV  t, r4[a0.x]
//     ADD    v, t, 1         ADD  v, t, 1            ADD  v, r4[a0.x], 1
//
// That takes three steps:
//  - pieces.cpp asks tzcRA_FindFoldEnd whether all readers of the element could do that. If so,
//    the array lives as long as they.
//  - address.cpp decides, since only there it shows whether the index can stay in its address
//    register all the way.
//  - tzcRA_FoldArrayRead changes the readers when the LDARR is rewritten. They are rewritten later,
//    and a flag in their operands then says that these have got their register.
#include "codegen/regalloc/forms.h"
#include "nur/code/questions.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

bool isLoadedFromUniform(const TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* source) {
    NUR_Inst* def = nullptr;
    return namesRegister(source) &&
           tzcDU_GetUniqueDefOfUsage(ctx->du, inst, source, /*isIndex=*/0, &def) &&
           def->opcode == NUR_OP_LDARR && (isUniform(def->src[0]) || isImage(def->src[0]));
}

// Whether the instruction reads a constant register besides, for which it has only one port. What
// is loaded from a uniform counts as one: its LDARR may be folded too.
bool readsOtherUniform(const TZC_RA_CONTEXT* ctx, const TZC_DU_USAGE* usage) {
    // An accessed image lies in a constant register, even if a temporary still names it.
    bool isFound = takesImage(usage->inst->opcode) && !isAccessedImage(usage->inst, usage->operand);
    forEachSourceOrModifier(usage->inst, [&](NUR_Operand* source) {
        isFound |= source != usage->operand && (isUniform(source) || isImage(source) ||
                                                isLoadedFromUniform(ctx, usage->inst, source));
    });
    return isFound;
}

// Whether the reader can go to the array. This keeps it from that:
//
//                                                 an array of samplers,    any other
//                                                 or of accessed images    array
//     it stands far away                          x                        x
//     it has an index of its own                  x                        x
//     it stores the element                       x                        x
//     it takes the element for an index                                    x
//     it is an ATTR_LD or another store                                    x
//     it has no use for a swizzle                                          x
//     it reads a second constant register                                  x, if of uniforms
//
// opaque_loads.cpp relies on it that loads of samplers and images pass this, and all else that
// tzcRA_FindFoldEnd asks, where it has put them. A new condition must let them through.
bool canReadArray(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, const TZC_DU_USAGE* usage) {
    if (isOutputUsage(usage)) return false;
    const NUR_Inst* reader = usage->inst;
    const NUR_Operand* source = usage->operand;
    // The index has to stay in the address register up to the reader.
    const bool isClose = isInSameBlock(load, reader) && reader->id > load->id &&
                         reader->id <= load->id + kMaxFoldDistance;
    // An operand has room for one index, which will be that of the array. An LDARR brings its own.
    const bool hasOwnIndex = constantOffsetOf(source) || reader->opcode == NUR_OP_LDARR;
    // What is stored through an index takes a register on its way to memory (writesRegister), and
    // the plan has none for it.
    const bool isStored = source == storedDataOf(reader);
    if (!isClose || hasOwnIndex || isStored) return false;

    // A sampler has to be read in its array, and so has an image that is accessed: no register can
    // stand in. A descriptor that is only worked with is a value like any other.
    const NUR_Operand* array = load->src[0];
    if (isOpaque(array) && (!isImage(array) || isAccessedImage(reader, source))) return true;

    // These have to do with a register, to be safe. An index goes through a MOVA of its own, and
    // ATTR_LD becomes several instructions, for which nothing is checked here. And no chip is known
    // to let a store find its place by an index.
    const bool isIndex = isArrayAccess(reader) && source == indexOf(reader);
    if (isIndex || reader->opcode == NUR_OP_ATTR_LD || storedDataOf(reader)) return false;
    // These have no use for the swizzle, which leads to the element's channels in the array.
    if (ignoresChannels(reader)) return false;
    return namesRegister(array) || !readsOtherUniform(ctx, usage);
}

// Whether a reader at this point would find another element than the load does.
bool isChangedBefore(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, uint32_t point) {
    const TZC_RA_LR* array = tzcRA_GetLRByUse(ctx, load, load->src[0]);
    const TZC_RA_LR* index = tzcRA_GetLRByUse(ctx, load, load->src[1]);
    // The index of a sampler or image may live in a general register. Then the load gets a MOVA of
    // its own, and behind that the index may change:
    //
    //     LDARR  s, samplers, i        MOVA   a0.x, r1.x
    //     ADD    i, i, 1               ADD    r1.x, r1.x, 1
    //     TEXLD  c, s, v               TEXLD  c, samplers[a0.x], v
    if (isOpaque(load->src[0]) && index && index->flags & TZC_LR_NO_ADDRESS) index = nullptr;
    for (const NUR_Inst* inst = load->next; inst->id < point; inst = inst->next) {
        const TZC_RA_LR* written = tzcRA_GetLRByUse(ctx, inst, inst->dest);
        if (inst->opcode == NUR_OP_CALL || (written && (written == array || written == index))) {
            return true;
        }
    }
    return false;
}

// Whether the element could do without a register, as far as the load itself tells.
bool isFoldable(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, const TZC_RA_LR* element) {
    const NUR_Operand* array = load->src[0];
    if (!element || isConstantIndex(load->src[1])) return false;  // unread, or a plain move
    // The readers keep their own modifiers, and have no room for others.
    if (array->modifier || load->dest->modifier || load->dest->rounding) return false;
    // A register that belongs to a variable or to the chip has to get the value in any case.
    if (element->regCount != 1 || element->flags & (TZC_LR_WHOLE_VARIABLE | TZC_LR_SAMPLE_MASK)) {
        return false;
    }
    // All indexes into uniforms take turns in the one channel of B0, so none may stay there.
    if (isUniform(array) && ctx->has(TZC_HW_B0_REGISTER)) return false;
    const bool hasRegisters = tzcRA_GetLRByUse(ctx, load, array);  // else nobody writes the array
    return !namesRegister(array) || hasRegisters;
}

// The point of the last reader; 0 when not all can read the array.
uint32_t findLastReader(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    const TZC_RA_LR* element = tzcRA_GetLRByUse(ctx, load, load->dest);
    if (!isFoldable(ctx, load, element)) return 0;
    uint32_t end = 0;
    uint32_t readers = 0;
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, webAt(ctx->du, element->index))) {
        if (!usage->inst) continue;
        if (!canReadArray(ctx, load, usage)) return 0;
        end = std::max<uint32_t>(end, usage->inst->id);
        ++readers;
    }
    // These readers and the load are all that names the range: it has no other writer or web.
    const bool isAllOfRange = element->accessCount == readers + 1;
    return end && isAllOfRange && !isChangedBefore(ctx, load, end) ? end : 0;
}

// Makes a reader of the element read the array, which has been rewritten already and names the
// element by its index.
void readArray(const NUR_Operand* array, NUR_Operand* source) {
    const NUR_Operand old = *source;
    NUR_Operand_Copy(source, array);
    // An operand of the other kind has no swizzle for the texel.
    if (source->kind == NUR_OPND_SAMPLER_INDEXING) source->kind = NUR_OPND_SYMBOL;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t from = nurSwizzleChannel(old.swizzle, channel);
        source->swizzle =
            nurSwizzleSetChannel(source->swizzle, channel, nurSwizzleChannel(array->swizzle, from));
    }
    source->typeId = old.typeId;
    source->modifier = old.modifier;
    source->modifierOrder = old.modifierOrder;
    source->rounding = old.rounding;
    source->leftShift = old.leftShift;
    source->isBigEndian = old.isBigEndian;
    // Without this flag the reader would get the register of the element, which has none, when it
    // is rewritten in its turn.
    source->flags = old.flags | (array->flags & NUR_OPNDFLAG_HAS_HW_REG);
}

// visit(usage)
template <class Visit>
void forEachElementReader(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, Visit visit) {
    const TZC_RA_LR* element = tzcRA_GetLRByUse(ctx, load, load->dest);
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, webAt(ctx->du, element->index))) {
        if (usage->inst) visit(usage);
    }
}

}  // namespace

uint32_t tzcRA_FindFoldEnd(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    const uint32_t end = findLastReader(ctx, load);
    planOf(ctx, load).foldEnd = end;
    if (!end) return 0;
    // In the array, each thread of a dual-16 shader has an index of its own.
    forEachElementReader(
        ctx, load, [&](const TZC_DU_USAGE* usage) { planOf(ctx, usage->inst).mayRunTwice = true; });
    return end;
}

bool tzcRA_FoldArrayRead(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    if (!planOf(ctx, load).isFolded) return false;
    forEachElementReader(ctx, load, [&](const TZC_DU_USAGE* usage) {
        readArray(load->src[0], usage->operand);
        if (ctx->shader->dual16Mode) usage->inst->threadMode = NUR_THREAD_T0T1;
    });
    return true;
}
