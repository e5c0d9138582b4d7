// Gets rid of MOVs in three ways: the instruction that computes a value writes the copy's target
// itself, readers of a copy read its source, and a MOV that changes nothing or that nobody reads
// goes.
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// An argument that stands for an image or a sampler.
bool isOpaqueArgument(const ztVARIABLE* variable) {
    if (!variable || variable->category != ztVARIABLE_IN_ARGUMENT) return false;
    const uint32_t category = typeInfoOf(variable).category;
    return category >= ztCATEGORY_IMAGE && category <= ztCATEGORY_CL_SAMPLER;
}

// `ADD t, a, b; MOV u, t` becomes `ADD u, a, b` when nobody else reads t. One such fold may follow
// another, here into the argument of a call:
//
//     ADD  t, a, b          ADD  u, a, b          -
//     MOV  u, t             -                     -
//     MOV  argument, u      MOV  argument, u      ADD  argument, a, b
//
// A code's scratch is the code that computes its value by now: that of `MOV u, t` is the ADD from
// the first fold on, and so the second one finds it.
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
            code->scratch = code;
            if (ztOPT_CODE* definer = fold(code)) TZC_TRY(folds_.push({definer, code}));
            history_.pass(code);
        }
        // This comes only now, since the walk goes by the data flow as it was.
        for (const Fold& one : folds_) TZC_TRY(follow(one));
        return folds_.size() ? kChanged : ztSTATUS_OK;
    }

  private:
    struct Fold {
        ztOPT_CODE* definer;
        ztOPT_CODE* move;
    };

    // Tells the data flow of what fold() did.
    ztSTATUS follow(const Fold& fold) const {
        const auto [definer, move] = fold;
        // A MOV that has become the computation computes its value itself (see scratch above). It
        // takes over what the definer has read.
        const bool isAtMove = move->scratch == move;
        if (isAtMove) {
            move->flow.firstRead = definer->flow.firstRead;
            move->flow.readCount = definer->flow.readCount;
            return rereadOperands(optimizer_, move);
        }
        // The MOV is gone, and the definer writes what it wrote.
        swapValues(optimizer_, definer, move);
        // Or it did, until a later fold moved it to a call and took over what it reads.
        if (definer->instruction.opcode == ztSL_NOP) return ztSTATUS_OK;
        // The first half of a select writes what nobody reads.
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

    // Lets the code that computes the value write the MOV's target itself. The MOV must be the only
    // reader, in the same straight line. In between nobody may touch the target, and both must have
    // one format and fitting layouts. Gives the code that has computed the value until now, or null
    // when the MOV stays. All targets are plain here, and such a temp is its own cell.
    ztOPT_CODE* fold(ztOPT_CODE* code) {
        const ztSL_INSTRUCTION move = code->instruction;
        if (!isCandidate(move)) return nullptr;
        const ztOPT_CODE* writer = definerOf(optimizer_, readAt(optimizer_, code, Place::Source0));
        if (!writer || writer->flow.onlyUser() != code || writer->id >= code->id) return nullptr;
        ztOPT_CODE* last = writer->scratch;
        const ztSL_INSTRUCTION& inst = last->instruction;
        const uint32_t from = move.source[0].index, to = move.target.index;
        if (!hasPlainTarget(optimizer_, inst) || inst.target.format != move.target.format ||
            !history_.ztOpt_IsInSameStraightLine(last, code) || history_.isTouchedAfter(to, last) ||
            !fitsLayout(inst, move))
            return nullptr;
        ztOPT_CODE* first = groupOf(last, to);
        if (!first) return nullptr;

        if (temps_[to].argument && temps_[to].function != code->function) {
            // Arguments are written right before their call, so the instruction moves there. A
            // comparison stays: there too it might become half of a select.
            if (!isMovable(optimizer_, last) || inst.target.condition ||
                history_.ztOpt_IsOperandRedefined(inst, last))
                return nullptr;
            code->instruction = inst;
            retarget(code->instruction, move);
            ztOpt_DeleteCode(last);
        } else {
            for (; first != last->next; first = first->next) retarget(first->instruction, move);
            ztOpt_DeleteCode(code);
            code->scratch = last;
            history_.noteWrite(to, last);
        }
        for (Scratch<ztINDEX_LIST*>& nodes : listNodes_) {
            if (!nodes.size() || !nodes[from]) continue;
            nodes[to] = std::exchange(nodes[from], nullptr);
            nodes[to]->index = to;
        }
        return last;
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    History history_;
    Scratch<Fold> folds_;
    Scratch<ztINDEX_LIST*> listNodes_[2];  // by temp; they follow the value to its new one
};

// `MOV t, a; ADD u, t, b` becomes `MOV t, a; ADD u, a, b`, and the MOV may go as dead code. Follows
// the walk that built the data flow, and so knows at each code what every slot holds. A copy may be
// bypassed where its source still holds the values that it had at the MOV.
class Bypassing {
  public:
    explicit Bypassing(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(current_.grow(4 * temps_.size()));
        TZC_TRY(seen_.grow(optimizer_->codes.size()));
        TZC_TRY(findShared());
        bool hasChanged = false, isEdited = false;
        uint32_t change = 0;
        for (ztOPT_CODE* code : flow_.order) {
            for (; change < code->flow.changesBefore; ++change)
                current_[flow_.changes[change].slot] = flow_.changes[change].value;
            if (hasPlainRegisters(code->instruction)) {
                // The second half of a select changes with the first.
                isEdited &= code->joinsPrevious;
                for (const uint32_t which : {0, 1}) isEdited |= bypass(code, which);
                isEdited |= bypassSamplerIndex(code);
                if (isEdited) TZC_TRY(rereadOperands(optimizer_, code, current_.begin()));
                hasChanged |= isEdited;
            }
            if (isMove(code->instruction)) {
                seen_[code->id] = look(sourceOf(code->instruction, 0));
                if (isIdle(code)) TZC_TRY(idle_.push(code));
            }
            for (uint32_t index = code->flow.firstValue;
                 const Value& value : valuesOf(optimizer_, code)) {
                if (!value.isGone) current_[value.slot] = index;
                ++index;
            }
        }
        // They go only now, since later readers may have gone through them.
        for (ztOPT_CODE* code : idle_) ztOpt_DeleteCode(code);
        if (idle_.size()) ztOpt_DestroyDataFlow(optimizer_);  // their values have readers
        return hasChanged || idle_.size() ? kChanged : ztSTATUS_OK;
    }

  private:
    // The values that a source has read: of its temp and of its index register.
    struct Seen {
        uint32_t values[4];
        uint32_t index;
    };

    static bool copiesInput(const ztSL_INSTRUCTION& inst) {
        return isMove(inst) && inst.source[0].kind == ztSL_KIND_ATTRIBUTE;
    }

    // Marks the codes whose results are read together with those of others, as the `MOV c, a` of
    // `MOV c, a; ADD c.y, c.y, b; SIN t, c` is. Such a MOV stays. The full linker gives c the
    // register of the input, and the MOV has nothing to do, if nobody reads the input behind it.
    ztSTATUS findShared() {
        if (!optimizer_->usesFullLinker || !countCodes(optimizer_, copiesInput)) return ztSTATUS_OK;
        TZC_TRY(isShared_.grow(optimizer_->codes.size()));
        const auto mark = [this](uint32_t value) {
            if (const ztOPT_CODE* code = flow_.values[value].code) isShared_[code->id] = true;
        };
        for (const Value& value : flow_.values)
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                mark(flow_.links[link].value);
        for (const ztOPT_CODE* code : flow_.order)
            for (const Read& read : readsOf(optimizer_, code))
                if (!definerOf(optimizer_, &read)) std::ranges::for_each(read.values, mark);
        return ztSTATUS_OK;
    }

    uint32_t cellOf(const Source& source) const {
        return temps_[source.number() + source.offset()].cell;
    }
    Seen look(const Source& source) const {
        Seen seen{};
        if (source.isTemp()) std::copy_n(&current_[4 * cellOf(source)], 4, seen.values);
        if (source.isIndexed())
            seen.index =
                current_[4 * temps_[source.indexReg].cell + source.indexMode - ztSL_INDEXED_X];
        return seen;
    }

    // Whether the source of the MOV gives at `user` what it gave there, in these components.
    bool isIntact(const ztOPT_CODE* move, const ztOPT_CODE* user, uint32_t components) const {
        const Source source = sourceOf(move->instruction, 0);
        // Of some cells the data flow keeps the values only where they are read.
        const auto isKnown = [&](uint32_t cell) {
            return flow_.cells[cell].isKnownEverywhere() || move->flow.block == user->flow.block;
        };
        if (source.kind == ztSL_KIND_OUTPUT || (source.isTemp() && !isKnown(cellOf(source))) ||
            (source.isIndexed() && !isKnown(temps_[source.indexReg].cell)))
            return false;
        const Seen now = look(source), &then = seen_[move->id];
        for (uint32_t component = 0; component < 4; ++component)
            if (components >> component & 1 && now.values[component] != then.values[component])
                return false;
        return now.index == then.index;
    }

    bool canBeBypassed(const ztOPT_CODE* move) const {
        if (!move || !isMove(move->instruction) || !hasPlainTarget(optimizer_, move->instruction))
            return false;
        const Source source = sourceOf(move->instruction, 0);
        const ztOPT_TEMP& copy = temps_[move->instruction.target.index];
        if (source.isConstant() || source.kind == ztSL_KIND_SAMPLER || copy.isMixed() ||
            copy.isUntouchable() || (copy.range.size() > 1 && !isOpaqueArgument(copy.variable)))
            return false;
        if (isShared_.size() && isShared_[move->id] && copiesInput(move->instruction)) return false;
        if (!source.isTemp()) return true;
        // Arguments and results are moved right before and behind their call.
        const ztOPT_TEMP& from = temps_[source.number()];
        return !from.isMixed() && !(from.argument && from.function != move->function);
    }

    // The library's image functions must see their image and their sampler.
    bool needsConstantRegister(const Source& source) const {
        if (!source.isUniform()) return false;
        if (source.isIndexed() || !(optimizer_->optionWord & ztOPTIMIZE_CL_LIBRARY)) return true;
        const ztUNIFORM* uniform = uniformByNumber(optimizer_->shader, source.number());
        const uint32_t category = uniform ? typeInfoOf(uniform).category : 0;
        return category != ztCATEGORY_CL_IMAGE && category != ztCATEGORY_CL_SAMPLER;
    }

    // Lets a source read what the copy that it reads was made from.
    bool bypass(ztOPT_CODE* user, uint32_t which) {
        const ztSL_INSTRUCTION& inst = user->instruction;
        const Source old = sourceOf(inst, which);
        if (!old.isTemp() || !isDirect(old) || hasFlag(inst, kTextureLoad | kTextureModifier))
            return false;
        const Read* read = readAt(optimizer_, user, placeOfSource(which));
        const ztOPT_CODE* move = definerOf(optimizer_, read);
        if (!canBeBypassed(move) || move->instruction.target.index != old.index) return false;
        const Source from = sourceOf(move->instruction, 0);
        const bool isSameWidth = from.precision == move->instruction.target.precision;
        if (from.format != old.format &&
            !(isWord(from.format) && isWord(old.format) && isSameWidth))
            return false;
        if (from.hasModifier() &&
            (from.format != old.format || !(isFloat(old.format) || isSigned(old.format)) ||
             !(hasFlag(inst, kPerComponent) || isDotProduct(inst)) || isInGroup(user)))
            return false;
        // On an older chip an instruction cannot read a uniform and a constant.
        if (needsConstantRegister(from) && sourceOf(inst, 1 - which).isConstant() &&
            !optimizer_->newerChip)
            return false;
        if (!isIntact(move, user, componentsRead(from.swizzle, read->components))) return false;

        Source source = from.swizzled(old.swizzle).as(old.format);
        source.negate = old.negate ^ (from.negate && !old.absolute);
        source.absolute |= old.absolute;
        return tryReplaceSource(user, which, source);
    }

    // The same for the register by which a sampler is chosen.
    bool bypassSamplerIndex(ztOPT_CODE* user) {
        const Source sampler = sourceOf(user->instruction, 0);
        if (sampler.kind != ztSL_KIND_SAMPLER || !sampler.isIndexed() || isInGroup(user))
            return false;
        const ztOPT_CODE* move =
            definerOf(optimizer_, readAt(optimizer_, user, Place::Source0Index));
        if (!canBeBypassed(move) || !isCopy(move->instruction)) return false;
        const Source from = sourceOf(move->instruction, 0);
        const uint32_t component = componentAt(from.swizzle, sampler.indexMode - ztSL_INDEXED_X);
        const bool isFloatIndex = from.isTemp() && temps_[from.number()].holdsFloats;
        return from.isTemp() && isDirect(from) && from.number() <= kLastIndexRegister &&
               isFloatIndex == isFloat(from.format) && isIntact(move, user, 1 << component) &&
               tryReplaceSource(user, 0, sampler.indexedBy(from.number(), component));
    }

    // The MOV that alone wrote these components of the temp, earlier in the block of `code`. There
    // is none for a part of an indexed array, whose values include those before.
    const ztOPT_CODE* lastMoveTo(uint32_t temp, uint32_t components, const ztOPT_CODE* code) const {
        Read read{};
        // A slot that was never written has 0 here. That is kNotRead, which definerOf would skip.
        for (uint32_t component = 0; component < 4; ++component)
            if (components >> component & 1)
                read.values[component] =
                    std::max<uint32_t>(current_[4 * temp + component], kUndefined);
        const ztOPT_CODE* move = definerOf(optimizer_, &read);
        return move && move->flow.block == code->flow.block && isMove(move->instruction) ? move
                                                                                         : nullptr;
    }

    // It repeats the MOV before it, or copies a copy back.
    bool isIdle(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (!hasPlainTarget(optimizer_, inst)) return false;
        const Source source = sourceOf(inst, 0);
        const uint32_t enable = inst.target.enable;
        const uint32_t read = componentsRead(source.swizzle, enable);
        const ztOPT_CODE* twin = lastMoveTo(inst.target.index, enable, code);
        if (twin && !std::memcmp(&twin->instruction, &inst, offsetof(ztSL_INSTRUCTION, srcLoc)))
            return isIntact(twin, code, read);
        if (!isCopy(inst) || !source.isTemp() || !isDirect(source)) return false;
        const ztOPT_CODE* there = lastMoveTo(source.index, read, code);
        if (!there || !isCopy(there->instruction)) return false;
        const Source back = sourceOf(there->instruction, 0).swizzled(source.swizzle);
        return back.isTemp() && isDirect(back) && back.index == inst.target.index &&
               back.format == source.format && isWord(source.format) &&
               !temps_[back.index].isMixed() && ztOpt_IsIdentitySwizzle(back.swizzle, enable) &&
               isIntact(there, code, enable);
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    const Flow& flow_;
    Scratch<uint32_t> current_;  // by slot, the value that it holds where the walk is
    Scratch<Seen> seen_;         // by the id of a MOV
    Scratch<bool> isShared_;     // by id; empty where that changes nothing
    Scratch<ztOPT_CODE*> idle_;
};

// A MOV writes only the components that somebody reads.
ztSTATUS trimMoves(ztOPTIMIZER* optimizer) {
    if (keepsResults(optimizer)) return ztSTATUS_OK;
    ztSTATUS result = ztSTATUS_OK;
    for (ztOPT_CODE* code : optimizer->flow.order) {
        ztSL_INSTRUCTION& inst = code->instruction;
        if (!isMove(inst) || !hasPlainTarget(optimizer, inst)) continue;
        uint32_t used = 0;
        for (Value& value : valuesOf(optimizer, code)) {
            used |= value.isUsed << value.slot % 4;
            if (!value.isUsed) dropValue(value);
        }
        if (used == inst.target.enable) continue;
        inst.target.enable = used;
        if (used)
            inst.source[0].swizzle =
                composeSwizzles(inst.source[0].swizzle, ztSL_ConvertEnable2Swizzle(used));
        else
            ztOpt_DeleteCode(code);
        TZC_TRY(rereadOperands(optimizer, code));
        result = kChanged;
    }
    return result;
}

}  // namespace

ztSTATUS ztOpt_OptimizeMOVInstructions(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    // An emit leaves the outputs undefined, which the data flow does not say: a MOV behind it that
    // repeats one before it would go. With the workaround for compare functions, load-time
    // constants are found first.
    if (shader->type == ztSHADER_TYPE_GEOMETRY ||
        (optimizer->compareFunctionWorkaround && !shader->ltcUniformCount))
        return ztSTATUS_OK;
    using Phase = ztSTATUS (*)(ztOPTIMIZER*);
    static constexpr Phase kPhases[] = {[](ztOPTIMIZER* one) { return Retargeting(one).run(); },
                                        [](ztOPTIMIZER* one) { return Bypassing(one).run(); },
                                        trimMoves};
    bool hasChanged = false;
    for (const Phase phase : kPhases) {
        if (!countCodes(optimizer, ztSL_MOV)) break;
        TZC_TRY(needReads(optimizer));
        const ztSTATUS status = phase(optimizer);
        TZC_TRY(status);
        if (status != kChanged) continue;
        hasChanged = true;
        TZC_TRY(endUpkeep(optimizer));
    }
    if (!hasChanged) return ztSTATUS_OK;
    TZC_TRY(dumpIfAsked(optimizer, "Optimize MOV instructions in the shader"));
    return kChanged;
}
