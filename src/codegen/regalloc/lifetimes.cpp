// Where each range is alive: one span in every function that it touches, with holes where it is
// dead for a while. The instructions of a function are its points 1, 2, and so on, and gap n lies
// behind point n. What goes from 1 to 4 is the gaps 1, 2 and 3.
//
// Ranges are followed one at a time, in three steps:
//
//     findWrites()   what is written of it at all
//     spread()       at which ends of pieces (pieces.h) it is alive: from its reads backwards,
//                    until writes have covered what was read
//     addSpans()     where in these pieces: from a write to the last read of what it has written
//
// That costs as much as the range is long, and most end in the piece that they begin in.
//
//     1        MOV t, 0
//     2  loop: ADD u, t, 1
//     3        MUL v, u, u
//     4        MOV t, v
//     5        JMP loop, if w
//     6        MOV x, 1
//
// Here 2 reads t, so t is alive at the end of both pieces that lead there: behind 1, and behind 5
// up to the write at 4. Its span goes from 1 to 6, and has a hole from 2 to 4. In dual-16 code the
// hole may begin at 3 only, since 2 may write u before it has read t for the second thread
// (kLateRead). Nobody reads x. It needs a register all the same: its span goes from 6 to 6.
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
#include "codegen/regalloc/pieces.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

class LifetimeFinder {
  public:
    explicit LifetimeFinder(TZC_RA_CONTEXT* ctx) : ctx_(ctx) {}

    TZC_ERR run() {
        TZC_TRY(readPieces(ctx_, &code_));
        TZC_TRY(ctx_->spans.reserve(ctx_->ranges.size()));
        TZC_TRY(pieceLives_.resize(code_.pieces.size()));
        TZC_TRY(functionLives_.resize(code_.functions.size()));
        TZC_TRY(work_.reserve(code_.pieces.size()));
        TZC_TRY(touchedPieces_.reserve(code_.pieces.size()));
        TZC_TRY(touchedFunctions_.reserve(code_.functions.size()));
        for (TZC_RA_LR& lr : ctx_->ranges) {
            if (lr.master == lr.index && lr.flags & TZC_LR_DEFINED) TZC_TRY(follow(&lr));
        }
        return err_;
    }

  private:
    // What is known of the range in hand. Before the next one, follow() makes these anew.
    struct PieceLife {
        bool isTouched = false;
        uint32_t lastAccess = NUR_NONE;
        Lanes in = 0;      // alive at its start,
        Lanes out = 0;     // and at its end
        Lanes killed = 0;  // the piece gives these a new value
    };
    struct FunctionLife {
        bool isTouched = false;
        bool isWriter = false;  // the function writes the range, or one that it calls does
        bool isPassed = false;  // a caller needs it behind the call
        bool hasAccess = false;
        bool hasSpan = false;
    };

    TZC_ERR follow(TZC_RA_LR* lr) {
        lr_ = lr;
        const uint32_t spanCount = ctx_->spans.size();
        findWrites();
        spread();
        addSpans();
        // Only an index that stays within one function may live in an address register.
        if (ctx_->spans.size() > spanCount + 1) lr->flags |= TZC_LR_NO_ADDRESS;

        for (const uint32_t piece : touchedPieces_) pieceLives_[piece] = {};
        for (const uint32_t function : touchedFunctions_) functionLives_[function] = {};
        touchedPieces_.clear();
        touchedFunctions_.clear();
        return err_;
    }

    PieceLife& touchPiece(uint32_t piece) {
        PieceLife& life = pieceLives_[piece];
        if (!std::exchange(life.isTouched, true)) touchedPieces_.pushReserved(piece);
        return life;
    }
    FunctionLife& touchFunction(uint32_t function) {
        FunctionLife& life = functionLives_[function];
        if (!std::exchange(life.isTouched, true)) touchedFunctions_.pushReserved(function);
        return life;
    }

    void keep(TZC_ERR err) {
        if (err) err_ = err;
    }

    // ---- what is written

    // What is read without having been written on some way would seem to live since the start of
    // the shader. It cannot, before its first write may have run: firstGap_ is that gap of the main
    // function. Other functions have none, as an earlier call may have left a value.
    void findWrites() {
        const bool isIncoming = lr_->flags & TZC_LR_INCOMING;
        written_ = isIncoming ? ~Lanes{0} : 0;
        firstGap_ = isIncoming ? 0 : NUR_NONE;
        for (uint32_t i = code_.lastAccesses[lr_->index]; i != NUR_NONE;) {
            const Access& access = code_.accesses[i];
            PieceLife& life = touchPiece(access.piece);
            if (life.lastAccess == NUR_NONE) life.lastAccess = i;
            i = access.previous;
            if (!access.isWrite()) continue;
            const Piece& piece = code_.pieces[access.piece];
            written_ |= access.lanes;
            firstGap_ = std::min(firstGap_, code_.earliestGapBehind(piece, access.point));
            if (access.kind == Access::kWrite) life.killed |= access.lanes;
            if (piece.function != kMain) markWriter(piece.function);
        }
    }

    void markWriter(uint32_t function) {
        if (std::exchange(touchFunction(function).isWriter, true)) return;
        const TZC_CALL_GRAPH_NODE* node = ctx_->functions[function].function->callNode;
        for (const auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(node)) {
            markWriter(ctx_->functionByNode[caller->node.id]);
        }
    }

    // ---- at which ends of pieces the range is alive

    // First comes what a piece reads without having written it before, then whatever leads there.
    void spread() {
        Lanes exposed = 0;
        for (uint32_t i = code_.lastAccesses[lr_->index]; i != NUR_NONE;) {
            const Access& access = code_.accesses[i];
            if (access.kind == Access::kWrite) exposed &= ~access.lanes;
            if (!access.isWrite()) exposed |= access.lanes & written_;
            i = access.previous;
            const bool isFirstOfPiece = i == NUR_NONE || code_.accesses[i].piece != access.piece;
            if (isFirstOfPiece) setAliveAtStart(access.piece, std::exchange(exposed, 0));
        }
        while (!work_.empty()) {
            const Work work = work_.pop();
            const uint32_t function = code_.pieces[work.piece].function;
            const bool isEntry = code_.functions[function].entry == work.piece;
            code_.forEachPredecessor(work.piece, [&](uint32_t from) {
                // To an entry lead its CALLs, and the callee runs behind their start.
                isEntry ? setAliveAtStart(from, work.lanes) : setAliveAtEnd(from, work.lanes);
            });
        }
    }

    void setAliveAtStart(uint32_t piece, Lanes lanes) {
        PieceLife& life = touchPiece(piece);
        lanes &= ~life.in;
        life.in |= lanes;
        if (lanes) keep(work_.push({piece, lanes}));
    }

    void setAliveAtEnd(uint32_t number, Lanes lanes) {
        const Piece& piece = code_.pieces[number];
        if (piece.function == kMain && piece.hasPlace && piece.last < firstGap_) return;
        PieceLife& life = touchPiece(number);
        lanes &= ~life.out;
        if (!lanes) return;
        life.out |= lanes;
        if (piece.callee != NUR_NONE) {
            if (functionLives_[piece.callee].isWriter) {
                return setAliveAtEnd(code_.functions[piece.callee].exit, lanes);
            }
            passThrough(piece.callee);
        }
        setAliveAtStart(number, lanes & ~life.killed);
    }

    void passThrough(uint32_t function) {
        if (std::exchange(touchFunction(function).isPassed, true)) return;
        const TZC_CALL_GRAPH_NODE* node = ctx_->functions[function].function->callNode;
        for (const auto* callee : successorsOf<TZC_CALL_GRAPH_NODE>(node)) {
            passThrough(ctx_->functionByNode[callee->node.id]);
        }
    }

    // ---- spans

    // Goes back through the code, so that each interval that is found lies in front of those that
    // were found before in the same function.
    void addSpans() {
        if (touchedPieces_.empty()) return;
        const auto [lowest, highest] = std::ranges::minmax(touchedPieces_);
        // The pieces of a long range lie close together, and need no sorting.
        if (highest - lowest < 8 * touchedPieces_.size()) {
            for (uint32_t i = highest + 1; i-- > lowest;) {
                if (pieceLives_[i].isTouched) addIntervals(i);
            }
        } else {
            std::ranges::sort(touchedPieces_, std::greater());
            for (const uint32_t piece : touchedPieces_) addIntervals(piece);
        }
        for (const uint32_t i : touchedFunctions_) {
            if (!functionLives_[i].isPassed) continue;
            const TZC_RA_INTERVAL all = {0, ctx_->functions[i].lastPoint() + 1};
            addSpan(i, all, /*isPassing=*/!functionLives_[i].hasAccess);
        }
    }

    void addIntervals(uint32_t number) {
        const Piece& piece = code_.pieces[number];
        const PieceLife& life = pieceLives_[number];
        if (!piece.hasPlace) return;
        if (piece.callee != NUR_NONE) {  // the gap in front of the call, that behind it, or both
            return addInterval(piece.function, piece.first - (life.in != 0),
                               piece.last + (life.out != 0));
        }
        Lanes live = life.out;
        uint32_t end = piece.last + 1;  // of the interval that is to begin further up
        for (uint32_t i = life.lastAccess; i != NUR_NONE && code_.accesses[i].piece == number;
             i = code_.accesses[i].previous) {
            const Access& access = code_.accesses[i];
            if (!live) end = access.point;
            if (access.kind == Access::kLateRead) end = std::max(end, access.point + 1u);
            if (access.kind == Access::kWrite) live &= ~access.lanes;
            if (!access.isWrite()) live |= access.lanes & written_;
            if (!live && access.isWrite()) addInterval(piece.function, access.point, end);
        }
        if (live) addInterval(piece.function, piece.first - 1, end);
    }

    // Begins the span of the function, or lets it start earlier: what lies between is a hole.
    void addInterval(uint32_t function, uint32_t start, uint32_t end) {
        if (function == kMain) start = std::max(start, firstGap_);
        if (start > end || err_) return;
        FunctionLife& life = touchFunction(function);
        life.hasAccess = true;
        if (life.isPassed) return;  // alive all the time
        if (!std::exchange(life.hasSpan, true)) {
            return addSpan(function, {start, end}, /*isPassing=*/false);
        }
        TZC_RA_SPAN& span = ctx_->spans.back();
        if (end < span.interval.start) {
            keep(ctx_->holes.push({end, span.interval.start}));
            ++span.holeCount;
        }
        span.interval = {std::min(start, span.interval.start), std::max(end, span.interval.end)};
    }

    void addSpan(uint32_t function, TZC_RA_INTERVAL interval, bool isPassing) {
        uint32_t& first = ctx_->functions[function].firstSpan;
        const TZC_ERR err =
            ctx_->spans.push({lr_->index, first, interval, ctx_->holes.size(), 0, isPassing});
        if (err) return keep(err);
        first = ctx_->spans.size() - 1;
    }

    struct Work {
        uint32_t piece;
        Lanes lanes;  // that have come alive at its start
    };

    TZC_RA_CONTEXT* ctx_;
    TZC_ERR err_ = TZC_OK;
    CodePieces code_{ctx_->mm};

    const TZC_RA_LR* lr_ = nullptr;  // the range in hand
    Lanes written_ = 0;
    uint32_t firstGap_ = 0;
    Vector<PieceLife> pieceLives_{ctx_->mm};
    Vector<FunctionLife> functionLives_{ctx_->mm};
    Vector<uint32_t> touchedPieces_{ctx_->mm};
    Vector<uint32_t> touchedFunctions_{ctx_->mm};
    Vector<Work> work_{ctx_->mm};
};

}  // namespace

TZC_ERR tzcRA_FindLifetimes(TZC_RA_CONTEXT* ctx) {
    return LifetimeFinder(ctx).run();
}
