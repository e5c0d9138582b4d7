// A few forms ask more of a register than every value can give. Here they get a register of their
// own, and a move to or from it:
//  - the halves of a 256-bit operand, unless they are never anything else;
//  - a result that cannot move, in an output whose channel the chip dictates;
//  - a result that spoils the channel beside it, where that is in use;
//  - the index of a sampler or image, which has to be at hand wherever that is read;
//  - the index into a uniform, when the operand has no room for a constant one beside it.
#include <bit>

#include "codegen/regalloc/forms.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// The greatest constant index that fits into an operand beside a register that indexes it.
constexpr int32_t kMaxSubIndex = 3;

// The first two steps change the code at once, and build the def-use information anew. All that the
// others do is decided by that before any of it is done: no change may spoil what another was
// decided by.
class Preparer {
  public:
    explicit Preparer(TZC_RA_CONTEXT* ctx) : ctx_(ctx), du_(ctx->du) {}

    TZC_ERR run() {
        TZC_TRY(forwardOpaqueMoves());
        TZC_TRY(addOffsetsToIndexes());
        for (NUR_Function* function : functionsOf(ctx_->shader)) {
            for (NUR_Inst* inst : instsOf(function)) {
                if (needsOwnResult(inst)) TZC_TRY(results_.push(inst));
                if (!hasOwnPair(inst)) TZC_TRY(pairs_.push(inst));
                if (inst->opcode == NUR_OP_LDARR && isOpaque(inst->src[0]))
                    TZC_TRY(findFarReaders(inst));
            }
        }
        TZC_TRY(err_);
        if (results_.empty() && pairs_.empty() && farReaders_.empty()) return TZC_OK;
        for (NUR_Inst* inst : results_) TZC_TRY(moveResult(inst));
        for (NUR_Inst* inst : pairs_) TZC_TRY(movePair(inst));
        TZC_TRY(moveOpaqueLoads());
        return tzcNUR_BuildDefUsage(ctx_->callGraph, du_, 1, 1);
    }

  private:
    // Null when there is none.
    const TZC_DU_WEB* webOfResult(const NUR_Inst* inst) const {
        if (!namesRegister(inst->dest) || !inst->dest->swizzle) return nullptr;
        const uint32_t def = findDef(du_, inst, firstRegOf(inst->dest->symbol),
                                     std::countr_zero(uint32_t{inst->dest->swizzle}));
        return def == NUR_NONE ? nullptr : webAt(du_, defAt(du_, def)->web);
    }

    // ---- results

    bool needsOwnResult(const NUR_Inst* inst) const {
        if (!writesRegister(ctx_, inst)) return false;
        if (writesChannelPairs(ctx_, inst)) {
            const TZC_DU_WEB* web = webOfResult(inst);
            if (web && web->channelMask != inst->dest->swizzle) return true;
        }
        if (ctx_->shader->kind != NUR_SHADER_FRAGMENT || !isRestricted(inst)) return false;
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(inst->dest);
        return variable && (isNamed(variable, NUR_NAME_GL_FRAG_DEPTH) ||
                            isNamed(variable, NUR_NAME_PS_OUT_LAYER) ||
                            isNamed(variable, NUR_NAME_GL_SAMPLE_MASK));
    }

    static TZC_ERR moveResult(NUR_Inst* inst) {
        NUR_Operand* dest = inst->dest;
        Emitter code = Emitter::after(inst);
        code.setPrecision(NUR_Operand_GetPrecision(dest));
        const Value own = code.newRegister(dest->typeId).withSwizzle(NUR_SWIZZLE_XYZW);
        code.into(Dest(dest).withModifier(NUR_DSTMOD_NONE)).mov(own);
        if (NUR_Inst* move = code.last()) {
            move->threadMode = inst->threadMode;
            dest->symbol = own.symbol();
            dest->indexWord = 0;
        }
        return code.finish();
    }

    // ---- pairs

    // The web of a half that is a register of no variable's row and nobody's input or output.
    uint32_t plainWebOf(NUR_Inst* inst, NUR_Operand* half) const {
        const uint32_t usage = namesRegister(half) ? findUsage(du_, inst, half, 0) : NUR_NONE;
        const uint32_t web = usage == NUR_NONE ? NUR_NONE : usageAt(du_, usage)->web;
        if (web == NUR_NONE) return NUR_NONE;
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(inst, half, &info);
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(half);
        const bool isPlain = !(info.flags & (NUR_OPNDINFO_INPUT | NUR_OPNDINFO_OUTPUT)) &&
                             !(variable && NUR_Symbol_SpansMultipleRegs(variable));
        return isPlain ? web : NUR_NONE;
    }

    // Whether neither half already belongs to another pair. Notes this one, for the instructions
    // that follow.
    bool hasOwnPair(NUR_Inst* inst) {
        const uint32_t first = pairedSourceOf(inst);
        if (first == NUR_NONE) return true;
        if (!namesRegister(inst->src[first]) && !namesRegister(inst->src[first + 1])) return true;
        const uint32_t low = plainWebOf(inst, inst->src[first]);
        const uint32_t high = plainWebOf(inst, inst->src[first + 1]);
        if (low == NUR_NONE || high == NUR_NONE || low == high) return false;
        if (!err_) err_ = pairOfWeb_.resize(webCount(du_), {NUR_NONE, NUR_NONE});
        const auto allows = [&](uint32_t web) {
            return pairOfWeb_[web].low == NUR_NONE || pairOfWeb_[web] == Pair{low, high};
        };
        if (err_ || !allows(low) || !allows(high)) return false;
        pairOfWeb_[low] = pairOfWeb_[high] = {low, high};
        return true;
    }

    static TZC_ERR movePair(NUR_Inst* inst) {
        Emitter code = Emitter::before(inst);
        for (NUR_Operand* half : sourcesOf(inst).subspan(pairedSourceOf(inst), 2)) {
            const NUR_Operand old = *half;
            NUR_Operand bits = old;
            bits.modifier = 0;
            const Value copy = code.mov(
                NUR_TYPE_UINT_X4, Value(&bits).as(NUR_TYPE_UINT_X4).withSwizzle(NUR_SWIZZLE_XYZW));
            if (!code.last()) break;
            copy.as(old.typeId).withSwizzle(old.swizzle).storeIn(half);
            half->modifier = old.modifier;
            half->flags = old.flags;
        }
        return code.finish();
    }

    // ---- indexes

    // Puts the sum of the load's index and the offset into a general register.
    static TZC_ERR keepIndex(NUR_Inst* load, int32_t offset, Value* outIndex) {
        const bool isFloatIndex = isFloat(load->src[1]);
        const uint32_t typeId = isFloatIndex ? NUR_TYPE_FLOAT : NUR_TYPE_INT;
        const Value index = Value(load->src[1]).x();
        const Value addend = isFloatIndex ? Value(static_cast<float>(offset)) : Value(offset);
        Emitter code = Emitter::before(load);
        *outIndex = offset ? code.add(typeId, index, addend) : code.mov(typeId, index);
        if (code.last() && functionOf(load)->shader->dual16Mode)
            code.last()->threadMode = NUR_THREAD_T0T1;
        return code.finish();
    }

    TZC_ERR addOffsetsToIndexes() {
        bool isChanged = false;
        for (NUR_Inst* load : AllInsts(ctx_->shader)) {
            if (load->opcode != NUR_OP_LDARR || namesRegister(load->src[0]) ||
                isConstantIndex(load->src[1]))
                continue;
            const int32_t offset = constantOffsetOf(load->src[0]);
            if (offset >= 0 && offset <= kMaxSubIndex) continue;
            Value index;
            TZC_TRY(keepIndex(load, offset, &index));
            index.storeIn(load->src[1]);
            load->src[0]->indexWord = 0;
            isChanged = true;
        }
        return isChanged ? tzcNUR_BuildDefUsage(ctx_->callGraph, du_, 1, 1) : TZC_OK;
    }

    // ---- samplers and images

    // Whether the address register is sure to hold the index still. It has room for four at most,
    // so any other index may take the place.
    static bool isClose(const NUR_Inst* load, const NUR_Inst* reader) {
        // Much less than tzcRA_FoldArrayRead() allows: other steps may put moves in between.
        constexpr uint32_t kClose = kMaxFoldDistance / 4;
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

    // The web of a result that does not leave the shader, and that only this instruction writes, or
    // beside it the moves of the other elements of one array; else null.
    const TZC_DU_WEB* ownWebOf(const NUR_Inst* inst) const {
        const TZC_DU_WEB* web = webOfResult(inst);
        if (!web) return nullptr;
        for (const TZC_DU_DEF* def : defsOf(du_, web)) {
            if (def->inst && def->inst != inst && !copyNeighbours(def->inst, inst)) return nullptr;
        }
        for (const TZC_DU_USAGE* usage : usagesOf(du_, web)) {
            if (usage->inst && isOutputUsage(usage)) return nullptr;
        }
        return web;
    }

    static bool movesSampler(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_MOV && inst->src[0]->kind == NUR_OPND_SYMBOL &&
               inst->src[0]->symbol->kind == NUR_SYM_SAMPLER && !isIndexedByRegister(inst->src[0]);
    }
    static bool isWholeMove(const NUR_Inst* inst) {
        const NUR_Operand* source = inst->src[0];
        return inst->opcode == NUR_OP_MOV && inst->dest->swizzle == NUR_ENABLE_XYZW &&
               source->swizzle == NUR_SWIZZLE_XYZW && !source->modifier;
    }
    static bool movesImage(const NUR_Inst* inst) {
        return isWholeMove(inst) && inst->src[0]->kind == NUR_OPND_SYMBOL &&
               (inst->src[0]->symbol->kind == NUR_SYM_IMAGE ||
                inst->src[0]->symbol->kind == NUR_SYM_IMAGE_T) &&
               !isIndexedByRegister(inst->src[0]);
    }
    bool movesOpaque(const NUR_Inst* inst) const {
        return movesSampler(inst) ||
               (!tzcHW_HasFeature(ctx_->hw, TZC_HW_IMAGE_ANY_SOURCE) && movesImage(inst));
    }

    // Whether both copy elements of one array, as far apart as they were.
    bool copyNeighbours(const NUR_Inst* a, const NUR_Inst* b) const {
        if (!movesOpaque(a) || !movesOpaque(b)) return false;
        const NUR_Operand *from = a->src[0], *other = b->src[0];
        return from->symbol == other->symbol &&
               firstRegOf(a->dest->symbol) - firstRegOf(b->dest->symbol) ==
                   static_cast<uint32_t>(constantOffsetOf(from) - constantOffsetOf(other));
    }

    // Whether the usage reads what the move writes: neither a neighbour in the array nor, since a
    // move of that one was forwarded, the original.
    static bool readsResult(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
        return namesRegister(usage->operand) &&
               firstRegOf(usage->operand->symbol) == firstRegOf(move->dest->symbol);
    }
    // Whether the usage can do without the copy; then it does.
    static bool readOriginal(const TZC_DU_USAGE* usage, const NUR_Inst* move) {
        const bool isIndexed = usage->inst->opcode == NUR_OP_LDARR;
        if (!movesSampler(move) && !isAccessedImage(usage->inst, usage->operand) &&
            !isWholeMove(usage->inst) && !isIndexed)
            return false;
        const uint32_t swizzle = (isIndexed ? usage->operand : move->src[0])->swizzle;
        Value(move->src[0]).as(usage->operand->typeId).withSwizzle(swizzle).storeIn(usage->operand);
        return true;
    }

    // Lets those who read a copy of a sampler or an image name the original. Copy propagation has
    // done so already, unless it is switched off, but what it leaves cannot stay: no instruction
    // moves a sampler, and on most chips an access takes its image from a constant. What else is
    // asked of an image may read the copy. An array may have been copied too, for a function that
    // was inlined. A load by an index finds its element in the original as well, as far behind the
    // first.
    TZC_ERR forwardOpaqueMoves() {
        Vector<NUR_Inst*> moves(ctx_->mm), spent(ctx_->mm);
        for (NUR_Inst* inst : AllInsts(ctx_->shader)) {
            if (movesOpaque(inst)) TZC_TRY(moves.push(inst));
        }
        if (moves.empty()) return TZC_OK;
        while (!moves.empty()) {
            NUR_Inst* move = moves.pop();
            const TZC_DU_WEB* web = ownWebOf(move);
            if (!web) continue;
            bool isRead = false;
            for (const TZC_DU_USAGE* usage : usagesOf(du_, web)) {
                if (!usage->inst || !readsResult(usage, move)) continue;
                if (!readOriginal(usage, move)) isRead = true;
                // A move of the copy moves the original now, and has readers of its own.
                if (movesOpaque(usage->inst)) TZC_TRY(moves.push(usage->inst));
            }
            if (!isRead) TZC_TRY(spent.push(move));
        }
        for (NUR_Inst* move : spent)
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(move), move));
        return tzcNUR_BuildDefUsage(ctx_->callGraph, du_, 1, 1);
    }

    // No register can stand in for a sampler, nor on most chips for an image that is accessed. So
    // the readers of this load must come to name the array itself, and tzcRA_FoldArrayRead() sees
    // to that for all of them or for none. Where it might not, this lists them, and
    // moveOpaqueLoads() gives each a load of its own right in front, or with a constant index the
    // element.
    TZC_ERR findFarReaders(NUR_Inst* load) {
        const TZC_DU_WEB* web = ownWebOf(load);
        if (!web) return TZC_OK;
        const bool isOfImage = isImage(load->src[0]);
        bool areAllClose = true;
        bool isAccessed = false, isRead = false;
        for (const TZC_DU_USAGE* usage : usagesOf(du_, web)) {
            if (!usage->inst) continue;
            areAllClose &= isClose(load, usage->inst);
            (isAccessedImage(usage->inst, usage->operand) ? isAccessed : isRead) = true;
        }
        // Who works with a descriptor may need it in a general register.
        if (isOfImage && !isAccessed) return TZC_OK;
        // Such a reader beside an access could keep that from the array too.
        const bool isMixed = isOfImage && isRead;
        if (areAllClose && !isMixed && !isConstantIndex(load->src[1])) return TZC_OK;
        for (const TZC_DU_USAGE* usage : usagesOf(du_, web)) {
            if (usage->inst) TZC_TRY(farReaders_.push({load, usage->inst, usage->operand}));
        }
        return TZC_OK;
    }

    // The load keeps the index in its place, and is done again in front of each reader.
    TZC_ERR moveOpaqueLoads() {
        Value index;
        for (uint32_t i = 0; i < farReaders_.size(); ++i) {
            const auto [load, reader, source] = farReaders_[i];
            if (isConstantIndex(load->src[1])) {
                const int32_t element =
                    constantOffsetOf(load->src[0]) + constantIndexOf(load->src[1]);
                Value(load->src[0])
                    .withSubIndex(0)
                    .element(element)
                    .as(source->typeId)
                    .storeIn(source);
            } else {
                if (!i || farReaders_[i - 1].load != load) TZC_TRY(keepIndex(load, 0, &index));
                Emitter code = Emitter::before(reader);
                const Value element =
                    code.op(NUR_OP_LDARR, load->dest->typeId, {load->src[0], index});
                if (code.last()) source->symbol = element.symbol();
                TZC_TRY(code.finish());
            }
            const bool isLast = i + 1 == farReaders_.size() || farReaders_[i + 1].load != load;
            if (isLast) TZC_TRY(NUR_Function_DeleteInstruction(functionOf(load), load));
        }
        return TZC_OK;
    }

    struct Pair {
        uint32_t low;
        uint32_t high;
        bool operator==(const Pair&) const = default;
    };
    struct FarReader {
        NUR_Inst* load;
        NUR_Inst* reader;
        NUR_Operand* source;
    };

    TZC_RA_CONTEXT* ctx_;
    TZC_DU_INFO* du_;
    TZC_ERR err_ = TZC_OK;
    Vector<NUR_Inst*> results_{ctx_->mm};
    Vector<NUR_Inst*> pairs_{ctx_->mm};
    Vector<FarReader> farReaders_{ctx_->mm};  // those of one load side by side
    Vector<Pair> pairOfWeb_{ctx_->mm};
};

}  // namespace

TZC_ERR tzcRA_PrepareCode(TZC_RA_CONTEXT* ctx) {
    return Preparer(ctx).run();
}
