// No register can stand in for a sampler, nor on most chips for an image that is accessed: who
// reads one has to name it. Two steps bring the code that far, each with its own def-use
// information.
//
// Who reads a copy comes to name the original. Copy propagation has done so already, unless it is
// switched off. Whole arrays are copied for functions that were inlined; as the copies lie as far
// apart as the originals, an index finds its element there too:
//
//     MOV    copy0, textures[1]
//     MOV    copy1, textures[2]
//     LDARR  s, copy0, i               LDARR  s, textures[1], i
//     TEXLD  color, s, v               TEXLD  color, s, v
//
// And a load by an index comes to stand close to its readers, to which those of its copies belong.
// The address register holds four indexes at most, and i may change:
//
//                                      MOV    kept, i
//     LDARR  s, textures, i
//     ...                              ...
//                                      LDARR  t, textures, kept
//     TEXLD  color, s, v               TEXLD  color, t, v
//
// What this leads to happens in arrays.cpp, which folds the load: TEXLD color, textures[a0.x], v.
// So tzcRA_FindFoldEnd() must refuse no reader that isClose() has let pass here, and none right
// behind its load. Should it do so, the encoder finds no instruction for what is left, and refuses
// the shader.
#include "codegen/regalloc/forms.h"
#include "nur/code/questions.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// ---- copies

bool isWholeMove(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    return inst->opcode == NUR_OP_MOV && inst->dest->swizzle == NUR_ENABLE_XYZW &&
           source->swizzle == NUR_SWIZZLE_XYZW && !source->modifier;
}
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

// The web of the copy that a move or an LDARR makes, if nothing else writes it and it does not
// leave the shader; else null. An index may read any copy of an array, so all of them are one web.
// Above, that of copy0 and copy1 has both moves for its writers, and each of them gets it from
// here.
const TZC_DU_WEB* webOfCopy(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    const TZC_DU_WEB* web = webOfResult(ctx, inst);
    if (!web) return nullptr;
    for (const TZC_DU_DEF* def : defsOf(ctx->du, web)) {
        if (def->inst && def->inst != inst && !copyNeighbours(ctx, def->inst, inst)) return nullptr;
    }
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
        if (usage->inst && isOutputUsage(usage)) return nullptr;
    }
    return web;
}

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

void readOriginal(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
    NUR_Operand* source = usage->operand;
    Value original = Value(move->src[0]).as(source->typeId).withSwizzle(source->swizzle);
    // An index may count from another element than the one that is moved here.
    const auto distance = static_cast<int32_t>(
        firstRegOf(source->symbol) + constantOffsetOf(source) - firstRegOf(move->dest->symbol));
    if (distance)
        original = original.withSubIndex(0).element(constantOffsetOf(move->src[0]) + distance);
    original.storeIn(source);
}

// Lets the readers of copies name what these were made of, and says whether any has changed.
bool forwardCopies(const TZC_RA_CONTEXT* ctx) {
    bool isChanged = false;
    for (const NUR_Inst* inst : AllInsts(ctx->shader)) {
        const TZC_DU_WEB* web = movesOpaque(ctx, inst) ? webOfCopy(ctx, inst) : nullptr;
        if (!web) continue;
        for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
            if (!readsCopy(usage, inst) || !needsOriginal(usage, inst)) continue;
            readOriginal(usage, inst);
            isChanged = true;
        }
    }
    return isChanged;
}

// Whether the move makes a copy that nobody reads any more.
bool isSpent(const TZC_RA_CONTEXT* ctx, const NUR_Inst* move) {
    const TZC_DU_WEB* web = movesOpaque(ctx, move) ? webOfCopy(ctx, move) : nullptr;
    if (!web) return false;
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, web)) {
        if (readsCopy(usage, move)) return false;
    }
    return true;
}

// ---- loads by an index

// Whether an index is sure to stay in its address register from the load up to the reader.
bool isClose(const NUR_Inst* load, const NUR_Inst* reader) {
    // So many instructions may yet come beside one: the load of another sampler or image, and
    // either the two moves of a pair or that of a result (movePair and moveResult in prepare.cpp).
    constexpr uint32_t kMostAdded = 3;
    constexpr uint32_t kClose = kMaxFoldDistance / (1 + kMostAdded);
    const NUR_Inst* inst = load->next;
    for (uint32_t i = 0; i < kClose && isInSameBlock(load, inst); ++i, inst = inst->next) {
        if (inst == reader) return true;
        if (inst->opcode == NUR_OP_MOVA || inst->opcode == NUR_OP_CALL || isArrayAccess(inst) ||
            (namesRegister(inst->dest) && namesRegister(load->src[1]) &&
             inst->dest->symbol == load->src[1]->symbol)) {
            return false;
        }
    }
    return false;
}

class LoadMover {
  public:
    explicit LoadMover(TZC_RA_CONTEXT* ctx) : ctx_(ctx) {}

    // All is decided before anything changes, which the def-use information would not know of.
    TZC_ERR run() {
        for (NUR_Inst* inst : AllInsts(ctx_->shader)) {
            if (inst->opcode == NUR_OP_LDARR && isOpaque(inst->src[0])) TZC_TRY(decide(inst));
        }
        if (spent_.empty()) return TZC_OK;
        const NUR_Inst* last = nullptr;
        Value index;
        for (const Read& read : reads_) {
            if (read.load != last && !isConstantIndex(read.load->src[1]))
                TZC_TRY(tzcRA_KeepIndex(read.load, 0, &index));
            last = read.load;
            TZC_TRY(loadAnew(read, index));
        }
        for (NUR_Inst* inst : spent_)
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
        return tzcNUR_BuildDefUsage(ctx_->callGraph, ctx_->du, 1, 1);
    }

  private:
    struct Read {
        NUR_Inst* load;
        NUR_Inst* reader;
        NUR_Operand* source;
    };

    // The web of the copy that the usage makes of a loaded sampler or image, if it has to be read
    // as the original; else null.
    const TZC_DU_WEB* copyMadeBy(const TZC_DU_USAGE* usage, bool isOfImage) const {
        const bool isCopy = isOfImage
                                ? !ctx_->has(TZC_HW_IMAGE_ANY_SOURCE) && isWholeMove(usage->inst)
                                : usage->inst->opcode == NUR_OP_MOV;
        return isCopy ? webOfCopy(ctx_, usage->inst) : nullptr;
    }

    // Lists the readers of what the load brings, and of its copies, which are spent then. No copy
    // is met twice, as each has only one source.
    TZC_ERR findReads(NUR_Inst* load, const TZC_DU_WEB* web) {
        Vector<const TZC_DU_WEB*> webs(ctx_->mm);
        TZC_TRY(webs.push(web));
        while (!webs.empty()) {
            for (const TZC_DU_USAGE* usage : usagesOf(ctx_->du, webs.pop())) {
                if (!usage->inst) continue;
                if (const TZC_DU_WEB* copy = copyMadeBy(usage, isImage(load->src[0]))) {
                    TZC_TRY(spent_.push(usage->inst));
                    TZC_TRY(webs.push(copy));
                } else {
                    TZC_TRY(reads_.push({load, usage->inst, usage->operand}));
                }
            }
        }
        return TZC_OK;
    }

    // Lists the load, with its readers, unless it can stay where it is:
    //
    //     a sampler, or an image that is only accessed          if it can be folded
    //     an image of which only the descriptor is worked with  always: any register can hold that
    //     an image with readers of both kinds                   never, as it is folded for all
    //                                                           its readers or for none
    TZC_ERR decide(NUR_Inst* load) {
        const TZC_DU_WEB* web = webOfCopy(ctx_, load);
        if (!web) return TZC_OK;
        const uint32_t readCount = reads_.size(), spentCount = spent_.size();
        TZC_TRY(findReads(load, web));
        const std::span<const Read> reads(reads_.begin() + readCount, reads_.end());
        const bool isCopied = spent_.size() != spentCount;
        // With a constant index the readers name the element, and need no load.
        const bool canBeFolded = !reads.empty() && !isCopied && !isConstantIndex(load->src[1]) &&
                                 std::ranges::all_of(reads, [](const Read& read) {
                                     return isClose(read.load, read.reader);
                                 });
        bool canStay = canBeFolded;
        if (isImage(load->src[0])) {
            const auto accesses = std::ranges::count_if(
                reads, [](const Read& read) { return isAccessedImage(read.reader, read.source); });
            canStay = !accesses || (canBeFolded && accesses == std::ssize(reads));
        }
        if (!canStay) return spent_.push(load);
        reads_.truncate(readCount);
        spent_.truncate(spentCount);
        return TZC_OK;
    }

    // Gives the reader a load of its own right in front, or with a constant index the element.
    static TZC_ERR loadAnew(const Read& read, const Value& index) {
        const NUR_Operand* array = read.load->src[0];
        if (isConstantIndex(read.load->src[1])) {
            Value(array)
                .withSubIndex(0)
                .element(constantOffsetOf(array) + constantIndexOf(read.load->src[1]))
                .as(read.source->typeId)
                .withSwizzle(read.source->swizzle)
                .storeIn(read.source);
            return TZC_OK;
        }
        Emitter code = Emitter::before(read.reader);
        const Value element = code.op(NUR_OP_LDARR, read.load->dest->typeId, {array, index});
        if (code.last()) read.source->symbol = element.symbol();
        return code.finish();
    }

    TZC_RA_CONTEXT* ctx_;
    Vector<Read> reads_{ctx_->mm};       // those of one load side by side
    Vector<NUR_Inst*> spent_{ctx_->mm};  // loads and copies that nobody will read
};

}  // namespace

TZC_ERR tzcRA_ForwardOpaqueCopies(TZC_RA_CONTEXT* ctx) {
    if (!anyInst(ctx->shader, [ctx](const NUR_Inst* inst) { return movesOpaque(ctx, inst); }))
        return TZC_OK;
    // What copied a copy now moves the original, and has readers of its own; those of an array wait
    // until all its elements have come that far. The webs are those of the code as it was. They
    // still tell who reads a copy, as only operands change here, and no place that is written.
    while (forwardCopies(ctx)) continue;
    Vector<NUR_Inst*> spent(ctx->mm);
    for (NUR_Inst* inst : AllInsts(ctx->shader)) {
        if (isSpent(ctx, inst)) TZC_TRY(spent.push(inst));
    }
    for (NUR_Inst* move : spent) TZC_TRY(NUR_Function_DeleteInstruction(functionOf(move), move));
    return tzcNUR_BuildDefUsage(ctx->callGraph, ctx->du, 1, 1);
}

TZC_ERR tzcRA_PlaceOpaqueLoads(TZC_RA_CONTEXT* ctx) {
    return LoadMover(ctx).run();
}
