// `MOV t, a; ADD u, t, b` becomes `MOV t, a; ADD u, a, b`, where a still holds what it held at the
// MOV. That may then go as dead code. MOVs that change nothing go at once.
#include "legacy/opt/passes/moves.h"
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

class Bypassing {
  public:
    explicit Bypassing(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(held_.grow(4 * temps_.size()));
        TZC_TRY(atMove_.grow(optimizer_->codes.size()));
        TZC_TRY(findShared());
        bool hasChanged = false, isEdited = false;
        uint32_t change = 0;
        for (ztOPT_CODE* code : flow_.order) {
            for (; change < code->flow.changesBefore; ++change)
                held_[flow_.changes[change].slot] = flow_.changes[change].value;
            if (hasPlainRegisters(code->instruction)) {
                // The second half of a select changes with the first.
                if (!code->joinsPrevious) isEdited = false;
                for (const uint32_t which : {0, 1}) isEdited |= bypass(code, which);
                isEdited |= bypassSamplerIndex(code);
                if (isEdited) TZC_TRY(rereadOperands(optimizer_, code, held_.begin()));
                hasChanged |= isEdited;
            }
            if (isMove(code->instruction)) {
                atMove_[code->id] = look(sourceOf(code->instruction, 0));
                if (isIdle(code)) TZC_TRY(idle_.push(code));
            }
            for (uint32_t index = code->flow.firstValue;
                 const Value& value : valuesOf(optimizer_, code)) {
                if (!value.isGone) held_[value.slot] = index;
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
        if (source.isTemp()) std::copy_n(&held_[4 * cellOf(source)], 4, seen.values);
        if (source.isIndexed())
            seen.index =
                held_[4 * temps_[source.indexReg].cell + source.indexMode - ztSL_INDEXED_X];
        return seen;
    }

    // Whether the source of the MOV gives at `user` what it gave there, in these components.
    bool isIntact(const ztOPT_CODE* move, const ztOPT_CODE* user, uint32_t components) const {
        const Source source = sourceOf(move->instruction, 0);
        // Of some cells the data flow keeps the values only where they are read (CellFlow).
        const auto isKnown = [&](uint32_t cell) {
            return flow_.cells[cell].isKnownEverywhere() || move->flow.block == user->flow.block;
        };
        if (source.kind == ztSL_KIND_OUTPUT || (source.isTemp() && !isKnown(cellOf(source))) ||
            (source.isIndexed() && !isKnown(temps_[source.indexReg].cell)))
            return false;
        const Seen now = look(source), &then = atMove_[move->id];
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
                    std::max<uint32_t>(held_[4 * temp + component], kUndefined);
        const ztOPT_CODE* move = definerOf(optimizer_, &read);
        return move && move->flow.block == code->flow.block && isMove(move->instruction) ? move
                                                                                         : nullptr;
    }

    // Whether the MOV changes nothing.
    bool isIdle(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (!hasPlainTarget(optimizer_, inst)) return false;
        const Source source = sourceOf(inst, 0);
        const uint32_t enable = inst.target.enable;
        const uint32_t read = componentsRead(source.swizzle, enable);

        // MOV  t, a
        // MOV  t, a
        const ztOPT_CODE* twin = lastMoveTo(inst.target.index, enable, code);
        if (twin && !std::memcmp(&twin->instruction, &inst, offsetof(ztSL_INSTRUCTION, srcLoc)))
            return isIntact(twin, code, read);

        // MOV  t, a
        // MOV  a, t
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
    Scratch<uint32_t> held_;  // by slot, the value there now: see Flow::changes
    Scratch<Seen> atMove_;    // by the id of a MOV, what its source held there
    Scratch<bool> isShared_;  // by id; empty where that changes nothing
    Scratch<ztOPT_CODE*> idle_;
};

}  // namespace

ztSTATUS opt::bypassCopies(ztOPTIMIZER* optimizer) {
    return Bypassing(optimizer).run();
}
