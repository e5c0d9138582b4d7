// `ADD t, a, b; MOV u, t` becomes `ADD u, a, b` when nobody else reads t: what computes the value,
// its definer, writes the MOV's target itself. The MOV is *folded* into it.
//
// An argument of a call must be written right before the call. Where the MOV does that, the ADD
// goes to the place of the MOV instead. One value may meet both:
//
//     at first             after fold(2)        after fold(3)
//     1  ADD  t, a, b      1  ADD  u, a, b      1  NOP
//     2  MOV  u, t         2  NOP               2  NOP
//     3  MOV  arg, u       3  MOV  arg, u       3  ADD  arg, a, b
//     4  CALL f            4  CALL f            4  CALL f
//
// Each fold also corrects the data flow. So fold(3) finds that 1 is the definer of u.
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
            if (isCandidate(code->instruction)) TZC_TRY(fold(code));
            history_.pass(code);
        }
        return hasChanged_ ? kChanged : ztSTATUS_OK;
    }

  private:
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

    ztSTATUS fold(ztOPT_CODE* move) {
        ztOPT_CODE* const definer = foldableDefiner(move);
        if (!definer) return ztSTATUS_OK;
        const uint32_t from = move->instruction.source[0].index;
        const uint32_t to = move->instruction.target.index;
        const bool passesArgument = temps_[to].argument && temps_[to].function != move->function;
        if (passesArgument && !canMoveHere(definer)) return ztSTATUS_OK;
        TZC_TRY(passesArgument ? computeAtMove(definer, move) : writeTargetOfMove(definer, move));
        for (Scratch<ztINDEX_LIST*>& nodes : listNodes_) {
            if (!nodes.size() || !nodes[from]) continue;
            nodes[to] = std::exchange(nodes[from], nullptr);
            nodes[to]->index = to;
        }
        hasChanged_ = true;
        return ztSTATUS_OK;
    }

    // ---- whether the definer can write the MOV's target

    // The definer of what the MOV copies, when the MOV is its only reader, in the same straight
    // line, and nobody touches the MOV's target in between. Else null. All targets are plain here,
    // and such a temp is its own cell.
    ztOPT_CODE* foldableDefiner(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& move = code->instruction;
        ztOPT_CODE* definer = definerOf(optimizer_, readAt(optimizer_, code, Place::Source0));
        if (!definer || definer->flow.onlyUser() != code) return nullptr;
        const ztSL_INSTRUCTION& inst = definer->instruction;
        const bool isFoldable =
            hasPlainTarget(optimizer_, inst) && inst.target.format == move.target.format &&
            history_.ztOpt_IsInSameStraightLine(definer, code) &&
            !history_.isTouchedAfter(move.target.index, definer) && fitsLayout(inst, move) &&
            canGroupWrite(definer, move.target.index) &&
            !wouldBecomeSelect(definer, move.target.index);
        return isFoldable ? definer : nullptr;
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

    static bool isComparison(const ztSL_INSTRUCTION& inst) {
        return inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP;
    }
    static ztOPT_CODE* firstOfGroup(ztOPT_CODE* code) {
        while (code->joinsPrevious) code = code->prev;
        return code;
    }

    // The instructions of a group write one temp, and so get the new one together. A select can
    // take it, and a texture load with its modifiers. In other groups the second may read what the
    // first writes, as an atomic reads its LOAD. Nothing is known to keep a lone image access or
    // intrinsic from it: they are left out so that programs stay as they are.
    static bool canGroupWrite(ztOPT_CODE* last, uint32_t temp) {
        const ztSL_INSTRUCTION& inst = last->instruction;
        if (last->next->joinsPrevious || hasFlag(inst, kImageAccess | kSideEffect) ||
            inst.opcode == ztSL_INTRINSIC ||
            (last->joinsPrevious && !isComparison(inst) && !hasFlag(inst, kTextureLoad)))
            return false;
        for (const ztOPT_CODE* code = firstOfGroup(last); code != last->next; code = code->next)
            if (namesTemp(code->instruction, temp) ||
                (isComparison(inst) && code->instruction.target.enable != inst.target.enable))
                return false;
        return true;
    }

    // Two comparisons in a row that write one temp may be a select. One that was alone must not
    // become half of it by writing the same temp as its neighbour.
    static bool wouldBecomeSelect(ztOPT_CODE* last, uint32_t temp) {
        const ztOPT_CODE* before = firstOfGroup(last)->prev;
        return isComparison(last->instruction) && before &&
               before->instruction.opcode == last->instruction.opcode &&
               before->instruction.target.index == temp;
    }

    // Whether the definer would compute the same at the place of the MOV, which the walk has just
    // reached. A comparison stays: there too it might become half of a select.
    bool canMoveHere(const ztOPT_CODE* definer) const {
        return isMovable(optimizer_, definer) && !definer->instruction.target.condition &&
               !history_.ztOpt_IsOperandRedefined(definer->instruction, definer);
    }

    // ---- the two ways to fold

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

    ztSTATUS computeAtMove(ztOPT_CODE* definer, ztOPT_CODE* move) const {
        ztSL_INSTRUCTION inst = definer->instruction;
        retarget(inst, move->instruction);
        move->instruction = inst;
        ztOpt_DeleteCode(definer);
        move->flow.firstRead = definer->flow.firstRead;
        move->flow.readCount = definer->flow.readCount;
        return rereadOperands(optimizer_, move);
    }

    ztSTATUS writeTargetOfMove(ztOPT_CODE* definer, ztOPT_CODE* move) {
        ztOPT_CODE* const first = firstOfGroup(definer);
        for (ztOPT_CODE* code = first; code != definer->next; code = code->next)
            retarget(code->instruction, move->instruction);
        // The walk passes a NOP now, and would not see that the target is written.
        history_.noteWrite(move->instruction.target.index, definer);
        ztOpt_DeleteCode(move);

        // The definer now writes the MOV's value, and has its readers.
        swapValues(optimizer_, definer, move);
        std::swap(definer->flow.user, move->flow.user);
        std::swap(definer->flow.hasOtherUsers, move->flow.hasOtherUsers);
        for (ztOPT_CODE* code = definer;; code = code->prev) {
            TZC_TRY(rereadOperands(optimizer_, code));
            if (code == first) return ztSTATUS_OK;
            // Nobody reads what the others of a group write: the first half of a select, or the
            // modifiers of a texture load. Those values belong to the old temp.
            for (Value& value : valuesOf(optimizer_, code->prev)) dropValue(value);
        }
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    History history_;
    bool hasChanged_ = false;
    Scratch<ztINDEX_LIST*> listNodes_[2];  // by temp; they follow the value to its new one
};

}  // namespace

ztSTATUS opt::retargetDefiners(ztOPTIMIZER* optimizer) {
    return Retargeting(optimizer).run();
}
