// Lets who reads a copy of a sampler or image name the original. Copy propagation has done so
// already, unless it is switched off. What is left then are mostly whole arrays, copied for
// functions that were inlined. The copies lie as far apart as the originals, so an index finds its
// element there too:
//
//     MOV    copy0, textures[1]
//     MOV    copy1, textures[2]
//     LDARR  s, copy0, i               LDARR  s, textures[1], i
//     TEXLD  color, s, v               TEXLD  color, s, v
//
// The moves have no readers any more, and go.
#include "codegen/regalloc/opaque.h"
#include "nur/code/questions.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// ---- which moves

bool movesSampler(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_MOV && inst->src[0]->kind == NUR_OPND_SYMBOL &&
           inst->src[0]->symbol->kind == NUR_SYM_SAMPLER && !isIndexedByRegister(inst->src[0]);
}
bool movesImage(const NUR_Inst* inst) {
    return isWholeMove(inst) && inst->src[0]->kind == NUR_OPND_SYMBOL &&
           (inst->src[0]->symbol->kind == NUR_SYM_IMAGE ||
            inst->src[0]->symbol->kind == NUR_SYM_IMAGE_T) &&
           !isIndexedByRegister(inst->src[0]);
}
// Whether it copies what has to be read as the original.
bool movesOpaque(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    return movesSampler(inst) || (!ctx->has(TZC_HW_IMAGE_ANY_SOURCE) && movesImage(inst));
}

// Whether both copy elements of one array, as far apart as they were.
bool copyNeighbours(const TZC_RA_CONTEXT* ctx, const NUR_Inst* a, const NUR_Inst* b) {
    if (!movesOpaque(ctx, a) || !movesOpaque(ctx, b)) return false;
    const NUR_Operand *from = a->src[0], *other = b->src[0];
    return from->symbol == other->symbol &&
           firstRegOf(a->dest->symbol) - firstRegOf(b->dest->symbol) ==
               static_cast<uint32_t>(constantOffsetOf(from) - constantOffsetOf(other));
}

// The web of the copy that the instruction makes; null if it makes none whose readers could name
// the original. An index may read any copy of an array, so all of them are one web: above, that of
// copy0 and copy1 has both moves for its writers.
const TZC_DU_WEB* webOfCopy(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    if (!movesOpaque(ctx, inst)) return nullptr;
    return webInside(ctx, inst,
                     [&](const NUR_Inst* other) { return copyNeighbours(ctx, other, inst); });
}

// ---- their readers

// Whether the usage still reads the copy that the move makes, and not another one of the same
// array. An LDARR can read any of them, wherever its index counts from.
bool readsCopy(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
    return usage->inst && namesRegister(usage->operand) &&
           (usage->inst->opcode == NUR_OP_LDARR ||
            firstRegOf(usage->operand->symbol) == firstRegOf(move->dest->symbol));
}

// Who only works with an image's descriptor may go on reading a copy.
bool needsOriginal(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
    return movesSampler(move) || isAccessedImage(usage->inst, usage->operand) ||
           isWholeMove(usage->inst) || usage->inst->opcode == NUR_OP_LDARR;
}

// An LDARR may count from another copy than the one that this move makes:
//
//     MOV    copy0, textures[1]        the move
//     MOV    copy1, textures[2]
//     LDARR  s, copy1, i               distance 1, so it reads textures[1 + 1]
void readOriginal(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
    NUR_Operand* source = usage->operand;
    Value original = Value(move->src[0]).as(source->typeId).withSwizzle(source->swizzle);
    const auto distance = static_cast<int32_t>(
        firstRegOf(source->symbol) + constantOffsetOf(source) - firstRegOf(move->dest->symbol));
    if (distance) {
        const int32_t element = constantOffsetOf(move->src[0]) + distance;
        original = original.withSubIndex(0).element(element);  // in place of the move's own
    }
    original.storeIn(source);
}

// Lets the readers of copies name what these were made of, and says whether any has changed.
bool forwardCopies(const TZC_RA_CONTEXT* ctx) {
    bool isChanged = false;
    for (const NUR_Inst* move : AllInsts(ctx->shader)) {
        const TZC_DU_WEB* web = webOfCopy(ctx, move);
        if (!web) continue;
        for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
            if (!readsCopy(usage, move) || !needsOriginal(usage, move)) continue;
            readOriginal(usage, move);
            isChanged = true;
        }
    }
    return isChanged;
}

// Whether the instruction makes a copy that nobody reads any more.
bool isSpent(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    const TZC_DU_WEB* web = webOfCopy(ctx, inst);
    if (!web) return false;
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
        if (readsCopy(usage, inst)) return false;
    }
    return true;
}

}  // namespace

TZC_ERR tzcRA_ForwardOpaqueCopies(TZC_RA_CONTEXT* ctx) {
    if (!anyInst(ctx->shader, [ctx](const NUR_Inst* inst) { return movesOpaque(ctx, inst); }))
        return TZC_OK;
    // What copied a copy now moves the original, and its own readers can follow in the next round.
    // This ends, as each source that has changed names no register any more.
    //
    // The webs are those of the code as it was. They still tell who reads a copy, since only
    // sources change here.
    while (forwardCopies(ctx)) continue;
    Vector<NUR_Inst*> spent(ctx->mm);
    for (NUR_Inst* inst : AllInsts(ctx->shader)) {
        if (isSpent(ctx, inst)) TZC_TRY(spent.push(inst));
    }
    for (NUR_Inst* move : spent) TZC_TRY(NUR_Function_DeleteInstruction(functionOf(move), move));
    return ctx->rebuildDefUse();
}
