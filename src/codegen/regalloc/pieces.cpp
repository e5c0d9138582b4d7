#include "codegen/regalloc/pieces.h"

#include "analysis/call_graph.h"
#include "codegen/regalloc/forms.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

constexpr uint32_t kMaxRegsWithLanes = 8;

Lanes lanesOf(const TZC_RA_LR* lr, uint32_t offset, uint32_t count, uint32_t channels) {
    if (lr->regCount > kMaxRegsWithLanes) return channels;
    Lanes lanes = 0;
    for (uint32_t i = offset; i < std::min(offset + count, lr->regCount); ++i) {
        lanes |= channels << NUR_CHANNEL_COUNT * i;
    }
    return lanes;
}

class PieceReader {
  public:
    PieceReader(TZC_RA_CONTEXT* ctx, CodePieces* code)
        : ctx_(ctx), code_(*code), pieces_(code->pieces) {}

    TZC_ERR run() {
        TZC_TRY(code_.lastAccesses.resize(ctx_->ranges.size(), NUR_NONE));
        TZC_TRY(code_.accesses.reserve(uint64_t{ctx_->insts.size()} * 3));
        TZC_TRY(code_.functions.resize(ctx_->functions.size()));
        for (uint32_t i = 0; i < code_.functions.size(); ++i) TZC_TRY(readFunction(i));
        TZC_TRY(findEarliestGaps());
        findEarliestCalls();
        for (uint32_t i = 0; i < pieces_.size(); ++i) {
            const uint32_t callee = pieces_[i].callee;
            if (callee != NUR_NONE) TZC_TRY(link(i, code_.functions[callee].entry));
        }
        return err_;
    }

  private:
    void keep(TZC_ERR err) {
        if (err) err_ = err;
    }

    // ---- pieces and edges

    TZC_ERR link(uint32_t from, uint32_t to) {
        TZC_TRY(code_.edges.push({from, pieces_[to].lastEdge}));
        pieces_[to].lastEdge = code_.edges.size() - 1;
        return TZC_OK;
    }

    // The first and the last piece of a block.
    struct Ends {
        uint32_t first = NUR_NONE;
        uint32_t last = NUR_NONE;
    };

    TZC_ERR readFunction(uint32_t number) {
        const TZC_RA_FUNCTION& function = ctx_->functions[number];
        const TZC_CFG* cfg = cfgOf(function.function);
        if (!cfg) return TZC_ERR_INVALID_DATA;
        Vector<Ends> blocks(ctx_->mm);
        TZC_TRY(blocks.resize(tzcDG_GetNextNodeId(&cfg->graph)));
        code_.functions[number].entry = pieces_.size();
        TZC_TRY(pieces_.push({number, 1, 0}));
        for (TZC_RA_INST& entry : function.insts) {
            TZC_TRY(addToPiece(number, entry.inst, blocks[entry.inst->block->node.id]));
            noteInst(entry);
        }
        findLoadUses(function);
        code_.functions[number].exit = pieces_.size();
        TZC_TRY(pieces_.push({number, function.lastPoint() + 1, function.lastPoint()}));
        if (number == kMain) noteOutputReads(OUTPUT_USAGE_INST, function.lastPoint() + 1);
        return linkBlocks(number, cfg, blocks);
    }

    TZC_ERR addToPiece(uint32_t function, const NUR_Inst* inst, Ends& block) {
        const TZC_CALL_GRAPH_NODE* callee = calleeNode(inst);
        if (block.first == NUR_NONE || callee || pieces_.back().callee != NUR_NONE) {
            const uint32_t piece = pieces_.size();
            TZC_TRY(pieces_.push({function, inst->id, 0,
                                  callee ? ctx_->functionByNode[callee->node.id] : NUR_NONE}));
            if (block.first == NUR_NONE) block.first = piece;
            if (block.last != NUR_NONE) TZC_TRY(link(block.last, piece));
            block.last = piece;
        }
        pieces_.back().last = inst->id;
        return TZC_OK;
    }

    TZC_ERR linkBlocks(uint32_t number, const TZC_CFG* cfg, const Vector<Ends>& blocks) {
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            if (blocks[block->node.id].first != NUR_NONE) continue;
            blocks[block->node.id] = {pieces_.size(), pieces_.size()};
            TZC_TRY(pieces_.push({.function = number, .hasPlace = false}));
        }
        const CodePieces::Function& function = code_.functions[number];
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            const Ends ends = blocks[block->node.id];
            if (block == entryBlock(cfg)) TZC_TRY(link(function.entry, ends.first));
            if (block == exitBlock(cfg)) TZC_TRY(link(ends.last, function.exit));
            for (const TZC_DG_NODE* next : successorsOf(block)) {
                TZC_TRY(link(ends.last, blocks[next->id].first));
            }
        }
        return TZC_OK;
    }

    // ---- since when a write may have happened: earliestGapBehind() in pieces.h says what for

    // The targets come in their order, so the first one that a piece can reach has the least gap.
    TZC_ERR findEarliestGaps() {
        Vector<uint32_t> found(ctx_->mm);
        TZC_TRY(found.reserve(pieces_.size()));
        for (uint32_t target = 0; target <= code_.functions[kMain].exit; ++target) {
            const uint32_t gap = pieces_[target].first - 1;
            const auto reach = [&](uint32_t piece) {
                if (pieces_[piece].earliestNext != NUR_NONE) return;
                pieces_[piece].earliestNext = gap;
                found.pushReserved(piece);
            };
            code_.forEachPredecessor(target, reach);
            while (!found.empty()) code_.forEachPredecessor(found.pop(), reach);
        }
        return TZC_OK;
    }

    // What calls a function may be called itself. When its own earliest call is asked for here, it
    // is known, since callers are listed first.
    void findEarliestCalls() {
        for (const Piece& piece : pieces_) {
            if (piece.callee == NUR_NONE) continue;
            uint32_t& earliest = code_.functions[piece.callee].earliestCall;
            earliest = std::min(earliest, code_.earliestGapBehind(piece, piece.first));
        }
    }

    // ---- reads and writes

    // Of the piece that was added last. What an instruction reads comes before what it writes.
    void add(const TZC_RA_LR* lr, uint32_t point, Access::Kind kind, Lanes lanes) {
        uint32_t& last = code_.lastAccesses[lr->index];
        const TZC_ERR err = code_.accesses.push({last, pieces_.size() - 1, point, kind, lanes});
        if (!err) last = code_.accesses.size() - 1;
        keep(err);
    }

    Lanes lanesOfOperand(const TZC_RA_LR* lr, NUR_Inst* inst, NUR_Operand* operand,
                         uint32_t channels) const {
        if (lr->regCount == 1) return channels;
        if (!isArrayAccess(inst) || operand != arrayOf(inst)) {
            return lanesOf(lr, tzcRA_GetRegOffset(ctx_, inst, operand), 1, channels);
        }
        const Regs regs = regsOf(inst, operand);
        return lanesOf(lr, regs.first - lr->firstReg, regs.count, channels);
    }

    void noteInst(TZC_RA_INST& entry) {
        NUR_Inst* inst = entry.inst;
        const Access::Kind read = readsLate(entry) ? Access::kLateRead : Access::kRead;
        forEachRegisterSource(inst, [&](NUR_Operand* source) {
            const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx_, inst, source);
            if (!lr) return;
            add(lr, inst->id, read, lanesOfOperand(lr, inst, source, channelsRead(inst, source)));
            if (lr->flags & TZC_LR_LOADED) entry.nextLoadUse = inst->id;
        });
        noteFoldedReads(inst, read);
        if (inst->opcode == NUR_OP_EMIT0) noteOutputReads(inst, inst->id);
        if (writesRegister(ctx_, inst)) noteWrite(inst);
    }

    // In dual-16 code some instructions run for one thread after the other, so the second one reads
    // when the first has written.
    bool readsLate(const TZC_RA_INST& entry) const {
        const NUR_Inst* inst = entry.inst;
        return ctx_->shader->dual16Mode &&
               (inst->threadMode == NUR_THREAD_T0T1 || isArrayAccess(inst) || entry.mayRunTwice);
    }

    void noteWrite(NUR_Inst* inst) {
        const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx_, inst, inst->dest);
        if (!lr) return;
        add(lr, inst->id, replacesValue(inst, lr) ? Access::kWrite : Access::kPartialWrite,
            lanesOfOperand(lr, inst, inst->dest, inst->dest->swizzle));
    }

    bool replacesValue(NUR_Inst* inst, const TZC_RA_LR* lr) const {
        if (lr->regCount > kMaxRegsWithLanes) return false;
        const Regs regs = regsOf(inst, inst->dest);
        return regs.isExact && tzcDU_IsKillingDef(ctx_->du, inst, regs.first, isVision(inst));
    }

    // What takes the outputs, an EMIT0 or the end of the shader.
    void noteOutputReads(const NUR_Inst* inst, uint32_t point) {
        for (const uint32_t reg : tzc::arrayOf<uint32_t>(ctx_->du->outputRegs)) {
            const TZC_RA_LR* lr = tzcRA_GetOutputLR(ctx_, inst, reg);
            if (!lr) continue;
            const bool isWhole = lr->flags & TZC_LR_WHOLE_VARIABLE;
            add(lr, point, Access::kRead,
                lanesOf(lr, isWhole ? 0 : reg - lr->firstReg, isWhole ? lr->regCount : 1,
                        NUR_ENABLE_XYZW));
        }
    }

    // An LDARR may be folded (folding.cpp): those who read its element then read the array itself,
    // which has to live as long as they. So the last of them counts as a reader of the array. That
    // point is still to come when the LDARR is read, and waits in foldedReads_.
    void noteFoldedReads(NUR_Inst* inst, Access::Kind read) {
        while (!foldedReads_.empty() && foldedReads_.back().point == inst->id) {
            const FoldedRead folded = foldedReads_.pop();
            add(folded.array, inst->id, read, folded.lanes);
        }
        if (inst->opcode != NUR_OP_LDARR) return;
        const uint32_t end = tzcRA_FindFoldEnd(ctx_, inst);
        const TZC_RA_LR* array = end ? tzcRA_GetLRByUse(ctx_, inst, inst->src[0]) : nullptr;
        if (!array) return;
        const uint32_t channels = channelsRead(inst, inst->src[0]);
        uint32_t place = foldedReads_.size();
        while (place && foldedReads_[place - 1].point < end) --place;
        keep(foldedReads_.insert(
            place, {array, end, lanesOfOperand(array, inst, inst->src[0], channels)}));
    }

    // So far only the points have a nextLoadUse that read a loaded value themselves.
    static void findLoadUses(const TZC_RA_FUNCTION& function) {
        uint32_t next = function.lastPoint();
        for (uint32_t point = function.lastPoint(); point; --point) {
            if (function.at(point).nextLoadUse) next = point;
            function.at(point).nextLoadUse = next;
        }
    }

    struct FoldedRead {
        const TZC_RA_LR* array;
        uint32_t point;
        Lanes lanes;
    };

    TZC_RA_CONTEXT* ctx_;
    CodePieces& code_;
    Vector<Piece>& pieces_;
    TZC_ERR err_ = TZC_OK;
    Vector<FoldedRead> foldedReads_{ctx_->mm};  // the next one last
};

}  // namespace

TZC_ERR ra::readPieces(TZC_RA_CONTEXT* ctx, CodePieces* code) {
    return PieceReader(ctx, code).run();
}
