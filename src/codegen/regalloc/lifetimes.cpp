// Where each range is alive, in every function. The instructions of a function are its points 1, 2,
// and so on, and gap n lies behind point n.
//
// Ranges are followed one at a time, from their reads backwards until writes have covered what was
// read. That costs as much as the range is long, and most end in the block that they begin in.
// What is read without having been written on some way would seem to live since the start of the
// shader; it cannot, before its first write may have run.
//
//     1        MOV t, 0
//     2  loop: ADD t, t, 1
//     3        JMP loop, if u
//     4        MOV v, t
//
// Here 4 reads t, so it is alive at the end of the loop's block, up to the write at 2. That reads t
// as well, so it is alive at the end of both blocks that lead there: up to the write at 1, and
// again to that at 2. Together these are the gaps 1, 2 and 3: the stretch from 1 to 4.
//
// A call is stepped over, unless the callee may write the range:
//
//     main:  1  MOV  t, 0        f:  1  ADD t, t, u        g:  1  MOV w, 2
//            2  CALL f
//            3  CALL g
//            4  MOV  v, t
//
// g does not write t, so t is alive in front of that call as well, and merely passes through g: its
// register is taken all the while. f does, so the way leads to the end of f and back to the write.
// That reads t, so it goes on from the start of f to the front of every call of f.
#include "analysis/call_graph.h"
#include "codegen/regalloc/forms.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// One bit for each channel of each register of a range. In longer ranges the registers are not told
// apart, and so no write ends the life of an earlier one.
using Lanes = uint32_t;
constexpr uint32_t kMaxRegsWithLanes = 8;

Lanes lanesOf(const TZC_RA_LR* lr, uint32_t offset, uint32_t count, uint32_t channels) {
    if (lr->regCount > kMaxRegsWithLanes) return channels;
    Lanes lanes = 0;
    for (uint32_t i = offset; i < std::min(offset + count, lr->regCount); ++i) {
        lanes |= channels << NUR_CHANNEL_COUNT * i;
    }
    return lanes;
}

struct Access {
    enum Kind : uint32_t {
        kRead,
        kLateRead,  // may come after the instruction has begun to write
        kWrite,
        kPartialWrite,
    };
    uint32_t previous;  // of the same range; NUR_NONE
    uint32_t piece;
    uint32_t point : 30;
    Kind kind : 2;
    Lanes lanes;

    bool isWrite() const { return kind >= kWrite; }
};

// A block, or the part of one before or behind a CALL, or the CALL. Each function has an empty one
// at either end.
struct Piece {
    uint32_t function;
    uint32_t first;  // points
    uint32_t last;
    uint32_t callee = NUR_NONE;
    uint32_t lastEdge = NUR_NONE;      // to a predecessor; of an entry, to a call
    uint32_t earliestNext = NUR_NONE;  // the least gap that can be reached from its end
    bool hasPlace = true;              // an empty block has none

    // These belong to the range that `range` names; for any other they are out of date.
    uint32_t range = NUR_NONE;
    uint32_t lastAccess = NUR_NONE;
    Lanes in = 0;
    Lanes out = 0;
    Lanes killed = 0;
};

struct Edge {
    uint32_t from;
    uint32_t previous;
};

struct Function {
    uint32_t entry;
    uint32_t exit;
    uint32_t earliest = NUR_NONE;  // the least gap of the main function in which it may have run
    // Each of these is the range in hand, if
    uint32_t writtenRange = NUR_NONE;  // the function or a callee writes it,
    uint32_t passingRange = NUR_NONE;  // a caller needs it behind the call,
    uint32_t spannedRange = NUR_NONE;  // it has its span in the function already.
};

constexpr uint32_t kMain = 0;  // callers are listed before the functions that they call

class LifetimeFinder {
  public:
    explicit LifetimeFinder(TZC_RA_CONTEXT* ctx) : ctx_(ctx) {}

    TZC_ERR run() {
        TZC_TRY(lastAccesses_.resize(ctx_->ranges.size(), NUR_NONE));
        TZC_TRY(accesses_.reserve(uint64_t{ctx_->insts.size()} * 3));
        TZC_TRY(ctx_->spans.reserve(ctx_->ranges.size()));
        TZC_TRY(functions_.resize(ctx_->functions.size()));
        for (uint32_t i = 0; i < functions_.size(); ++i) TZC_TRY(readFunction(i));
        TZC_TRY(work_.reserve(pieces_.size()));
        TZC_TRY(touched_.reserve(pieces_.size()));
        TZC_TRY(passed_.reserve(functions_.size()));
        findEarliestGaps();
        TZC_TRY(linkCalls());
        for (TZC_RA_LR& lr : ctx_->ranges) {
            if (lr.master == lr.index && lr.flags & TZC_LR_DEFINED) TZC_TRY(follow(&lr));
        }
        return err_;
    }

  private:
    void keep(TZC_ERR err) {
        if (err) err_ = err;
    }

    // ---- the pieces

    TZC_ERR link(uint32_t from, uint32_t to) {
        TZC_TRY(edges_.push({from, pieces_[to].lastEdge}));
        pieces_[to].lastEdge = edges_.size() - 1;
        return TZC_OK;
    }
    template <class Visit>
    void forEachPredecessor(uint32_t piece, Visit visit) const {
        for (uint32_t i = pieces_[piece].lastEdge; i != NUR_NONE; i = edges_[i].previous) {
            visit(edges_[i].from);
        }
    }
    uint32_t numberOf(const TZC_CALL_GRAPH_NODE* node) const {
        return ctx_->functionByNode[node->node.id];
    }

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
        functions_[number].entry = pieces_.size();
        TZC_TRY(pieces_.push({number, 1, 0}));
        for (TZC_RA_INST& entry : function.insts) {
            NUR_Inst* inst = entry.inst;
            const TZC_CALL_GRAPH_NODE* callee = calleeNode(inst);
            Ends& block = blocks[inst->block->node.id];
            if (block.first == NUR_NONE || callee || pieces_.back().callee != NUR_NONE) {
                const uint32_t piece = pieces_.size();
                TZC_TRY(pieces_.push({number, inst->id, 0, callee ? numberOf(callee) : NUR_NONE}));
                if (block.first == NUR_NONE) block.first = piece;
                if (block.last != NUR_NONE) TZC_TRY(link(block.last, piece));
                block.last = piece;
            }
            pieces_.back().last = inst->id;
            readInst(entry);
        }
        findLoadUses(function);
        functions_[number].exit = pieces_.size();
        TZC_TRY(pieces_.push({number, function.lastPoint() + 1, function.lastPoint()}));
        if (number == kMain) readOutputs(OUTPUT_USAGE_INST, function.lastPoint() + 1);
        return linkBlocks(number, cfg, blocks);
    }

    TZC_ERR linkBlocks(uint32_t number, const TZC_CFG* cfg, const Vector<Ends>& blocks) {
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            if (blocks[block->node.id].first != NUR_NONE) continue;
            blocks[block->node.id] = {pieces_.size(), pieces_.size()};
            TZC_TRY(pieces_.push({.function = number, .hasPlace = false}));
        }
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            const Ends ends = blocks[block->node.id];
            if (block == entryBlock(cfg)) TZC_TRY(link(functions_[number].entry, ends.first));
            if (block == exitBlock(cfg)) TZC_TRY(link(ends.last, functions_[number].exit));
            for (const TZC_DG_NODE* next : successorsOf(block)) {
                TZC_TRY(link(ends.last, blocks[next->id].first));
            }
        }
        return TZC_OK;
    }

    // Finds earliestNext in the main function, whose pieces come first. In a loop it lies before
    // the piece itself. The targets come in their order, so the first one that a piece can reach
    // has the least gap.
    void findEarliestGaps() {
        for (uint32_t target = 0; target <= functions_[kMain].exit; ++target) {
            const uint32_t gap = pieces_[target].first - 1;
            const auto reach = [&](uint32_t piece) {
                if (pieces_[piece].earliestNext != NUR_NONE) return;
                pieces_[piece].earliestNext = gap;
                work_.pushReserved({piece, 0});
            };
            forEachPredecessor(target, reach);
            while (!work_.empty()) forEachPredecessor(work_.pop().piece, reach);
        }
    }

    // The least gap of the main function behind a write at the point.
    uint32_t earliestGap(const Piece& piece, uint32_t point) const {
        return piece.function == kMain ? std::min(point, piece.earliestNext)
                                       : functions_[piece.function].earliest;
    }

    // A function may have run since the earliest of its calls. For a call in another callee that is
    // since that one may have run, which is known by then: callers are listed first.
    TZC_ERR linkCalls() {
        for (uint32_t i = 0; i < pieces_.size(); ++i) {
            if (pieces_[i].callee == NUR_NONE) continue;
            Function& callee = functions_[pieces_[i].callee];
            callee.earliest = std::min(callee.earliest, earliestGap(pieces_[i], pieces_[i].first));
            TZC_TRY(link(i, callee.entry));
        }
        return TZC_OK;
    }

    // ---- reads and writes

    // Must be called in the order in which the accesses happen, for what an instruction reads
    // before what it writes: spread() and addStretches() go back along them.
    void add(const TZC_RA_LR* lr, uint32_t point, Access::Kind kind, Lanes lanes) {
        uint32_t& last = lastAccesses_[lr->index];
        const TZC_ERR err = accesses_.push({last, pieces_.size() - 1, point, kind, lanes});
        if (!err) last = accesses_.size() - 1;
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

    // In dual-16 code some instructions run for one thread after the other, so the second one reads
    // when the first has written.
    bool readsLate(const TZC_RA_INST& entry) const {
        const NUR_Inst* inst = entry.inst;
        return ctx_->shader->dual16Mode &&
               (inst->threadMode == NUR_THREAD_T0T1 || isArrayAccess(inst) || entry.mayRunTwice);
    }

    bool replacesValue(NUR_Inst* inst, const TZC_RA_LR* lr) const {
        if (lr->regCount > kMaxRegsWithLanes) return false;
        const Regs regs = regsOf(inst, inst->dest);
        return regs.isExact && tzcDU_IsKillingDef(ctx_->du, inst, regs.first, isVision(inst));
    }

    void readInst(TZC_RA_INST& entry) {
        NUR_Inst* inst = entry.inst;
        const Access::Kind read = readsLate(entry) ? Access::kLateRead : Access::kRead;
        forEachRegisterSource(inst, [&](NUR_Operand* source) {
            const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx_, inst, source);
            if (!lr) return;
            const uint32_t channels = channelsRead(inst, source);
            add(lr, inst->id, read, lanesOfOperand(lr, inst, source, channels));
            if (lr->flags & TZC_LR_LOADED) entry.nextLoadUse = inst->id;
        });
        while (!foldedReads_.empty() && foldedReads_.back().point == inst->id) {
            const FoldedRead folded = foldedReads_.pop();
            add(folded.array, inst->id, read, folded.lanes);
        }
        if (inst->opcode == NUR_OP_EMIT0) readOutputs(inst, inst->id);
        if (inst->opcode == NUR_OP_LDARR) {
            if (const uint32_t end = tzcRA_FindFoldEnd(ctx_, inst)) keepArrayUntil(inst, end);
        }
        const TZC_RA_LR* lr =
            writesRegister(ctx_, inst) ? tzcRA_GetLRByUse(ctx_, inst, inst->dest) : nullptr;
        if (!lr) return;
        add(lr, inst->id, replacesValue(inst, lr) ? Access::kWrite : Access::kPartialWrite,
            lanesOfOperand(lr, inst, inst->dest, inst->dest->swizzle));
    }

    // The readers of an element may come to read the array itself, and need it as long as that.
    void keepArrayUntil(NUR_Inst* load, uint32_t point) {
        const TZC_RA_LR* array = tzcRA_GetLRByUse(ctx_, load, load->src[0]);
        if (!array) return;
        const uint32_t channels = channelsRead(load, load->src[0]);
        uint32_t place = foldedReads_.size();
        while (place && foldedReads_[place - 1].point < point) --place;
        keep(foldedReads_.insert(
            place, {array, point, lanesOfOperand(array, load, load->src[0], channels)}));
    }

    void readOutputs(const NUR_Inst* inst, uint32_t point) {
        for (const uint32_t reg : tzc::arrayOf<uint32_t>(ctx_->du->outputRegs)) {
            const TZC_RA_LR* lr = tzcRA_GetOutputLR(ctx_, inst, reg);
            if (!lr) continue;
            const bool isWhole = lr->flags & TZC_LR_WHOLE_VARIABLE;
            add(lr, point, Access::kRead,
                lanesOf(lr, isWhole ? 0 : reg - lr->firstReg, isWhole ? lr->regCount : 1,
                        NUR_ENABLE_XYZW));
        }
    }

    // Makes nextLoadUse of each point what its name says: so far only the points have it that read
    // a loaded value themselves.
    static void findLoadUses(const TZC_RA_FUNCTION& function) {
        uint32_t next = function.lastPoint();
        for (uint32_t point = function.lastPoint(); point; --point) {
            if (function.at(point).nextLoadUse) next = point;
            function.at(point).nextLoadUse = next;
        }
    }

    // ---- one range

    Piece& touch(uint32_t number) {
        Piece& piece = pieces_[number];
        if (piece.range != lr_->index) {
            piece.range = lr_->index;
            piece.lastAccess = NUR_NONE;
            piece.in = piece.out = piece.killed = 0;
            if (piece.hasPlace) touched_.pushReserved(number);
        }
        return piece;
    }

    void markWriter(uint32_t number) {
        if (functions_[number].writtenRange == lr_->index) return;
        functions_[number].writtenRange = lr_->index;
        const TZC_CALL_GRAPH_NODE* node = ctx_->functions[number].function->callNode;
        for (const auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(node)) {
            markWriter(numberOf(caller));
        }
    }

    void passThrough(uint32_t number) {
        if (functions_[number].passingRange == lr_->index) return;
        functions_[number].passingRange = lr_->index;
        passed_.pushReserved(number);
        const TZC_CALL_GRAPH_NODE* node = ctx_->functions[number].function->callNode;
        for (const auto* callee : successorsOf<TZC_CALL_GRAPH_NODE>(node)) {
            passThrough(numberOf(callee));
        }
    }

    // Finds which lanes of the range are ever written, by which functions, and from which gap on.
    void findWrites() {
        const bool isIncoming = lr_->flags & TZC_LR_INCOMING;
        written_ = isIncoming ? ~Lanes{0} : 0;
        floor_ = isIncoming ? 0 : NUR_NONE;
        for (uint32_t i = lastAccesses_[lr_->index]; i != NUR_NONE; i = accesses_[i].previous) {
            const Access& access = accesses_[i];
            Piece& piece = touch(access.piece);
            if (piece.lastAccess == NUR_NONE) piece.lastAccess = i;
            if (!access.isWrite()) continue;
            written_ |= access.lanes;
            floor_ = std::min(floor_, earliestGap(piece, access.point));
            if (access.kind == Access::kWrite) piece.killed |= access.lanes;
            if (piece.function != kMain) markWriter(piece.function);
        }
    }

    void liveIn(uint32_t number, Lanes lanes) {
        Piece& piece = touch(number);
        lanes &= ~piece.in;
        piece.in |= lanes;
        if (lanes) keep(work_.push({number, lanes}));
    }

    void liveOut(uint32_t number, Lanes lanes) {
        const Piece& place = pieces_[number];
        if (place.function == kMain && place.hasPlace && place.last < floor_) return;
        Piece& piece = touch(number);
        lanes &= ~piece.out;
        if (!lanes) return;
        piece.out |= lanes;
        if (piece.callee != NUR_NONE) {
            const Function& callee = functions_[piece.callee];
            if (callee.writtenRange == lr_->index) return liveOut(callee.exit, lanes);
            passThrough(piece.callee);
        }
        liveIn(number, lanes & ~piece.killed);
    }

    // Marks where the range is alive at the start and the end of pieces. First comes what a piece
    // reads without having written it before, then whatever leads there. The accesses are chained
    // from the last one back.
    void spread() {
        Lanes exposed = 0;
        for (uint32_t i = lastAccesses_[lr_->index]; i != NUR_NONE; i = accesses_[i].previous) {
            const Access& access = accesses_[i];
            if (access.kind == Access::kWrite) exposed &= ~access.lanes;
            if (!access.isWrite()) exposed |= access.lanes & written_;
            if (access.previous != NUR_NONE && accesses_[access.previous].piece == access.piece) {
                continue;
            }
            liveIn(access.piece, exposed);
            exposed = 0;
        }
        while (!work_.empty()) {
            const Work work = work_.pop();
            const bool isEntry = functions_[pieces_[work.piece].function].entry == work.piece;
            forEachPredecessor(work.piece, [&](uint32_t from) {
                isEntry ? liveIn(from, work.lanes) : liveOut(from, work.lanes);
            });
        }
    }

    void addSpan(uint32_t function, TZC_RA_INTERVAL interval, bool isPassing) {
        uint32_t& first = ctx_->functions[function].firstSpan;
        const TZC_ERR err =
            ctx_->spans.push({lr_->index, first, interval, ctx_->holes.size(), 0, isPassing});
        if (err) return keep(err);
        first = ctx_->spans.size() - 1;
        functions_[function].spannedRange = lr_->index;
    }

    TZC_RA_INTERVAL allOf(uint32_t function) const {
        return {0, ctx_->functions[function].lastPoint() + 1};
    }

    // A stretch from start to end is the gaps start to end - 1. Must be called for one function
    // after the other, and for the last stretch of each first.
    void addStretch(uint32_t function, uint32_t start, uint32_t end) {
        if (function == kMain) start = std::max(start, floor_);
        if (start > end || err_) return;
        if (functions_[function].spannedRange != lr_->index) {
            const bool isAll = functions_[function].passingRange == lr_->index;
            return addSpan(function, isAll ? allOf(function) : TZC_RA_INTERVAL{start, end}, false);
        }
        TZC_RA_SPAN& span = ctx_->spans.back();
        if (end < span.interval.start) {
            keep(ctx_->holes.push({end, span.interval.start}));
            ++span.holeCount;
        }
        span.interval = {std::min(start, span.interval.start), std::max(end, span.interval.end)};
    }

    // Within a piece, a stretch reaches from a write to the last read of what that has written. If
    // nobody reads it the stretch is empty, but the write needs a register all the same.
    void addStretches(uint32_t number) {
        const Piece& piece = pieces_[number];
        if (piece.callee != NUR_NONE) {  // the gap in front of the call, that behind it, or both
            return addStretch(piece.function, piece.first - (piece.in != 0),
                              piece.last + (piece.out != 0));
        }
        Lanes live = piece.out;
        uint32_t end = piece.last + 1;
        for (uint32_t i = piece.lastAccess; i != NUR_NONE && accesses_[i].piece == number;
             i = accesses_[i].previous) {
            const Access& access = accesses_[i];
            if (!live) end = access.point;
            if (access.kind == Access::kLateRead) end = std::max(end, access.point + 1u);
            if (access.kind == Access::kWrite) live &= ~access.lanes;
            if (!access.isWrite()) live |= access.lanes & written_;
            if (!live && access.isWrite()) addStretch(piece.function, access.point, end);
        }
        if (live) addStretch(piece.function, piece.first - 1, end);
    }

    // The pieces of a long range lie close together, and need no sorting.
    void addAllStretches() {
        if (touched_.empty()) return;
        const auto [lowest, highest] = std::ranges::minmax(touched_);
        if (highest - lowest < 8 * touched_.size()) {
            for (uint32_t i = highest + 1; i-- > lowest;) {
                if (pieces_[i].range == lr_->index && pieces_[i].hasPlace) addStretches(i);
            }
            return;
        }
        std::ranges::sort(touched_, std::greater());
        for (const uint32_t piece : touched_) addStretches(piece);
    }

    TZC_ERR follow(TZC_RA_LR* lr) {
        lr_ = lr;
        touched_.clear();
        passed_.clear();
        const uint32_t spanCount = ctx_->spans.size();
        findWrites();
        spread();
        addAllStretches();
        for (const uint32_t function : passed_) {
            if (functions_[function].spannedRange == lr->index) continue;
            addSpan(function, allOf(function), true);
        }
        // Only an index that stays within one function may live in an address register.
        if (ctx_->spans.size() > spanCount + 1) lr->flags |= TZC_LR_NO_ADDRESS;
        return err_;
    }

    struct Work {
        uint32_t piece;
        Lanes lanes;  // that have come alive at its start
    };
    struct FoldedRead {
        const TZC_RA_LR* array;
        uint32_t point;
        Lanes lanes;
    };

    TZC_RA_CONTEXT* ctx_;
    TZC_ERR err_ = TZC_OK;
    Vector<Function> functions_{ctx_->mm};
    Vector<Piece> pieces_{ctx_->mm};
    Vector<Edge> edges_{ctx_->mm};
    Vector<Access> accesses_{ctx_->mm};
    Vector<uint32_t> lastAccesses_{ctx_->mm};   // by range
    Vector<FoldedRead> foldedReads_{ctx_->mm};  // still to come, the next one last

    const TZC_RA_LR* lr_ = nullptr;
    Lanes written_ = 0;
    uint32_t floor_ = 0;  // before this gap of the main function it has no value
    Vector<Work> work_{ctx_->mm};
    Vector<uint32_t> touched_{ctx_->mm};  // pieces
    Vector<uint32_t> passed_{ctx_->mm};   // functions
};

}  // namespace

TZC_ERR tzcRA_FindLifetimes(TZC_RA_CONTEXT* ctx) {
    return LifetimeFinder(ctx).run();
}
