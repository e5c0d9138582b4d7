// `ADD t, a, b; MOV u, t` becomes `ADD u, a, b` when nobody else reads t. The walk meets one MOV
// after the other, and each that goes is a *fold*.
//
// Arguments are written right before their call. So where the MOV writes one, the ADD goes there
// instead. Here two folds follow each other:
//
//                          after fold(2)         after fold(3)
//     1  ADD  t, a, b      1  ADD  u, a, b
//     2  MOV  u, t
//     3  MOV  arg, u       3  MOV  arg, u        3  ADD  arg, a, b
//     4  CALL f            4  CALL f             4  CALL f
//
// All folds ask the data flow as it was before the first of them, when 2 still wrote the u that 3
// reads. computerOf(2) tells that 1 does so by now. Once the walk is over, follow() corrects the
// data flow, fold by fold:
//
//     fold(2)    1 has written u, and not 2. What 1 reads is left to the next fold, since 1 is
//                a NOP by now
//     fold(3)    3 reads a and b, as 1 did
#include "legacy/opt/passes/moves.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class Retargeting {
  public:
    explicit Retargeting(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray), history_(optimizer) {}

    ztSTATUS run() {
        const auto mayFold = [this](const auto* code) { return isCandidate(code->instruction); };
        if (std::ranges::none_of(optimizer_->codes, mayFold)) return ztSTATUS_OK;
        TZC_TRY(history_.prepare());
        TZC_TRY(indexListNodes());
        for (ztOPT_CODE* code : optimizer_->codes) {
            computerOf(code) = code;
            TZC_TRY(fold(code));
            history_.pass(code);
        }
        for (const Fold& one : folds_) TZC_TRY(follow(one));
        return folds_.size() ? kChanged : ztSTATUS_OK;
    }

  private:
    struct Fold {
        ztOPT_CODE* definer;  // what computed the value until then
        ztOPT_CODE* move;
        bool isComputedAtMove;  // from now on; else the definer writes the MOV's target
    };

    // The instruction that computes by now what this one wrote at first.
    static ztOPT_CODE*& computerOf(ztOPT_CODE* code) { return code->scratch; }

    // Tells the data flow of one fold.
    ztSTATUS follow(const Fold& fold) const {
        const auto [definer, move, isComputedAtMove] = fold;
        if (isComputedAtMove) {
            move->flow.firstRead = definer->flow.firstRead;
            move->flow.readCount = definer->flow.readCount;
            return rereadOperands(optimizer_, move);
        }
        swapValues(optimizer_, definer, move);
        // A later fold has moved the computation on to a call, and is still to take over the reads.
        if (definer->instruction.opcode == ztSL_NOP) return ztSTATUS_OK;
        // All of a group has changed. Nobody reads what its first instructions write: the half of a
        // select, or the modifiers of a texture load.
        for (ztOPT_CODE* code = definer;; code = code->prev) {
            TZC_TRY(rereadOperands(optimizer_, code));
            if (!code->joinsPrevious) return ztSTATUS_OK;
            for (Value& value : valuesOf(optimizer_, code->prev)) dropValue(value);
        }
    }

    // The shader's lists of temps that hold matrix products must follow a value to its new temp.
    ztSTATUS indexListNodes() {
        for (const uint32_t list : {ztLIST_MATRIX_PRODUCTS, ztLIST_SPLIT_MATRICES}) {
            // Load-time constants have put uniforms in place of its temps.
            if (list == ztLIST_SPLIT_MATRICES && optimizer_->shader->ltcUniformCount) continue;
            ztINDEX_LIST* first = optimizer_->shader->codeIndexLists[list];
            if (first) TZC_TRY(listNodes_[list].grow(temps_.size()));
            for (ztINDEX_LIST* node : Chain(first))
                if (node->index < temps_.size()) listNodes_[list][node->index] = node;
        }
        return ztSTATUS_OK;
    }

    bool isCandidate(const ztSL_INSTRUCTION& move) const {
        const Source source = sourceOf(move, 0);
        if (!isCopy(move) || !hasPlainTarget(optimizer_, move) || !source.isTemp() ||
            !isDirect(source))
            return false;
        // The MOV's target may be untouchable: it gets the same as before.
        const ztOPT_TEMP& from = temps_[source.index];
        return !from.isUntouchable() && !from.isMixed() && !temps_[move.target.index].isMixed() &&
               !(keepsResults(optimizer_) && from.variable);
    }

    // Whether the instruction can give its result in the layout of the MOV.
    static bool fitsLayout(const ztSL_INSTRUCTION& inst, const ztSL_INSTRUCTION& move) {
        if (isSwizzled(inst) || isDotProduct(inst)) return true;
        const uint32_t from = inst.target.enable, to = move.target.enable;
        if (!ztOpt_IsIdentitySwizzle(move.source[0].swizzle, to)) return false;
        // A LOAD puts the word at its address into the first component that it writes.
        if (inst.opcode == ztSL_LOAD) return std::countr_zero(from) == std::countr_zero(to);
        return from == to || hasFlag(inst, kTextureLoad);
    }
    // Works by component. A test of the top bits may ask all components together.
    static bool isSwizzled(const ztSL_INSTRUCTION& inst) {
        return hasFlag(inst, kPerComponent) && !isMsbTest(inst.target.condition);
    }

    // Makes the instruction write what the MOV wrote. One that works by component also reads its
    // sources in the MOV's order.
    static void retarget(ztSL_INSTRUCTION& inst, const ztSL_INSTRUCTION& move) {
        const uint32_t layout =
            composeSwizzles(move.source[0].swizzle, ztSL_ConvertEnable2Swizzle(move.target.enable));
        for (ztSL_SOURCE& source : inst.source)
            if (isSwizzled(inst) && source.kind != ztSL_KIND_NONE &&
                source.kind != ztSL_KIND_CONSTANT)
                source.swizzle = composeSwizzles(source.swizzle, layout);
        inst.target.enable = move.target.enable;
        inst.target.precision = move.target.precision;
        inst.target.index = move.target.index;
    }

    // The first of the group that ends in `last`, when all of it can take the new target: a select,
    // or a texture load with its modifiers. In other groups the second may read what the first
    // writes, as an atomic reads its LOAD. Nothing is known to keep a lone image access or
    // intrinsic from it: they are left out so that programs stay as they are.
    static ztOPT_CODE* groupOf(ztOPT_CODE* last, uint32_t temp) {
        const ztSL_INSTRUCTION& inst = last->instruction;
        const bool isComparison = inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP;
        if (last->next->joinsPrevious || hasFlag(inst, kImageAccess | kSideEffect) ||
            inst.opcode == ztSL_INTRINSIC ||
            (last->joinsPrevious && !isComparison && !hasFlag(inst, kTextureLoad)))
            return nullptr;
        ztOPT_CODE* first = last;
        for (;; first = first->prev) {
            if (namesTemp(first->instruction, temp)) return nullptr;
            if (isComparison && first->instruction.target.enable != inst.target.enable)
                return nullptr;
            if (!first->joinsPrevious) break;
        }
        // Two comparisons in a row that write one temp may be a select. One that was alone must not
        // become half of it by writing the same temp as its neighbour.
        const ztOPT_CODE* before = first->prev;
        return isComparison && before && before->instruction.opcode == inst.opcode &&
                       before->instruction.target.index == temp
                   ? nullptr
                   : first;
    }

    // The code that computes what the MOV copies, when the MOV is its only reader, in the same
    // straight line, and nobody touches the MOV's target in between. Else null. All targets are
    // plain here, and such a temp is its own cell.
    ztOPT_CODE* foldableInto(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& move = code->instruction;
        if (!isCandidate(move)) return nullptr;
        ztOPT_CODE* writer = definerOf(optimizer_, readAt(optimizer_, code, Place::Source0));
        if (!writer || writer->flow.onlyUser() != code || writer->id >= code->id) return nullptr;
        ztOPT_CODE* last = computerOf(writer);
        const ztSL_INSTRUCTION& inst = last->instruction;
        const bool isFoldable =
            hasPlainTarget(optimizer_, inst) && inst.target.format == move.target.format &&
            history_.ztOpt_IsInSameStraightLine(last, code) &&
            !history_.isTouchedAfter(move.target.index, last) && fitsLayout(inst, move);
        return isFoldable ? last : nullptr;
    }

    // Lets the code that computes the value write the MOV's target itself, if it can.
    ztSTATUS fold(ztOPT_CODE* code) {
        ztOPT_CODE* const last = foldableInto(code);
        if (!last) return ztSTATUS_OK;
        const ztSL_INSTRUCTION move = code->instruction;
        const uint32_t from = move.source[0].index, to = move.target.index;
        ztOPT_CODE* first = groupOf(last, to);
        if (!first) return ztSTATUS_OK;

        const bool passesArgument = temps_[to].argument && temps_[to].function != code->function;
        if (passesArgument) {
            // A comparison stays: at the call too it might become half of a select.
            const ztSL_INSTRUCTION& inst = last->instruction;
            if (!isMovable(optimizer_, last) || inst.target.condition ||
                history_.ztOpt_IsOperandRedefined(inst, last))
                return ztSTATUS_OK;
            code->instruction = inst;
            retarget(code->instruction, move);
            ztOpt_DeleteCode(last);
        } else {
            for (; first != last->next; first = first->next) retarget(first->instruction, move);
            ztOpt_DeleteCode(code);
            computerOf(code) = last;
            history_.noteWrite(to, last);
        }
        for (Scratch<ztINDEX_LIST*>& nodes : listNodes_) {
            if (!nodes.size() || !nodes[from]) continue;
            nodes[to] = std::exchange(nodes[from], nullptr);
            nodes[to]->index = to;
        }
        return folds_.push({last, code, passesArgument});
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    History history_;
    Scratch<Fold> folds_;
    Scratch<ztINDEX_LIST*> listNodes_[2];  // by temp; they follow the value to its new one
};

}  // namespace

ztSTATUS opt::retargetDefiners(ztOPTIMIZER* optimizer) {
    return Retargeting(optimizer).run();
}
