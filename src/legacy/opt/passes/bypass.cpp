// Lets the readers of a copy read its source instead, as long as that still holds what was copied:
//
//     MOV  t, a        a holds value 7
//     ADD  u, t, b     a still does: becomes ADD u, a, b
//     SIN  a, c        a holds value 9
//     MUL  v, t, b     stays
//
// The MOV may then go as dead code. The walk keeps in `held_` which value of the data flow each
// slot holds, and notes at each MOV what its source holds there. By that it also finds MOVs that
// change nothing, and deletes them itself.
#include "legacy/opt/passes/moves.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

bool copiesInput(const ztSL_INSTRUCTION& inst) {
    return isMove(inst) && inst.source[0].kind == ztSL_KIND_ATTRIBUTE;
}

// An argument that stands for an image or a sampler.
bool isOpaqueArgument(const ztVARIABLE* variable) {
    if (!variable || variable->category != ztVARIABLE_IN_ARGUMENT) return false;
    const uint32_t category = typeInfoOf(variable).category;
    return category >= ztCATEGORY_IMAGE && category <= ztCATEGORY_CL_SAMPLER;
}

// Whether a reader of the copy would make the same of what the MOV reads. Not so here:
//
//     MOV t.mp, a    ADD i, t, 1            t has 16 bits, which the ADD takes for an integer
//     MOV t, -a      AND_BITWISE i, t, 1    for an integer the minus would mean something else
//     MOV t, -a      STORE1 k, data, t      what does not calculate ignores it
bool meansTheSame(const ztSL_INSTRUCTION& move, const ztOPT_CODE* reader, uint32_t which) {
    const Source from = sourceOf(move, 0), old = sourceOf(reader->instruction, which);
    const bool isSameFormat = from.format == old.format;
    if (!from.hasModifier())
        return isSameFormat || (isWord(from.format) && isWord(old.format) &&
                                from.precision == move.target.precision);
    const bool calculates =
        (hasFlag(reader->instruction, kPerComponent) || isDotProduct(reader->instruction)) &&
        !isInGroup(reader);
    return isSameFormat && calculates && (isFloat(old.format) || isSigned(old.format));
}

class Bypassing {
  public:
    explicit Bypassing(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(held_.grow(4 * temps_.size()));
        TZC_TRY(atMove_.grow(optimizer_->codes.size()));
        TZC_TRY(findReadTogether());
        bool hasChanged = false, isPreviousEdited = false;
        uint32_t change = 0;
        for (ztOPT_CODE* code : flow_.order) {
            for (; change < code->flow.changesBefore; ++change)
                held_[flow_.changes[change].slot] = flow_.changes[change].value;
            if (hasPlainRegisters(code->instruction)) {
                // The first half of a select passes its new source 0 on to the second, in
                // tryReplaceSource().
                bool isEdited = code->joinsPrevious && isPreviousEdited;
                for (const uint32_t which : {0, 1}) isEdited |= bypass(code, which);
                isEdited |= bypassSamplerIndex(code);
                if (isEdited) TZC_TRY(rereadOperands(optimizer_, code, held_.begin()));
                hasChanged |= isEdited;
                isPreviousEdited = isEdited;
            }
            if (isMove(code->instruction)) {
                atMove_[code->id] = heldBy(sourceOf(code->instruction, 0));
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
    // ------------------------------------------------------------ what a source holds

    // The values in its temp, and the one in its index register. 0 where it has none.
    struct Held {
        uint32_t values[4];
        uint32_t index;
    };

    uint32_t cellOf(const Source& source) const {
        return temps_[source.number() + source.offset()].cell;
    }
    Held heldBy(const Source& source) const {
        Held held{};
        if (source.isTemp()) std::copy_n(&held_[4 * cellOf(source)], 4, held.values);
        if (source.isIndexed())
            held.index =
                held_[4 * temps_[source.indexReg].cell + source.indexMode - ztSL_INDEXED_X];
        return held;
    }

    // Whether the source of the MOV still holds at `user` what it held there, in these components.
    bool isIntact(const ztOPT_CODE* move, const ztOPT_CODE* user, uint32_t components) const {
        const Source source = sourceOf(move->instruction, 0);
        // Of some cells the data flow keeps the values only where they are read (CellFlow).
        const auto isKnown = [&](uint32_t cell) {
            return flow_.cells[cell].isKnownBelowReads() || move->flow.block == user->flow.block;
        };
        if (source.kind == ztSL_KIND_OUTPUT || (source.isTemp() && !isKnown(cellOf(source))) ||
            (source.isIndexed() && !isKnown(temps_[source.indexReg].cell)))
            return false;
        const Held now = heldBy(source), &then = atMove_[move->id];
        for (uint32_t component = 0; component < 4; ++component)
            if (components >> component & 1 && now.values[component] != then.values[component])
                return false;
        return now.index == then.index;
    }

    // ------------------------------------------------------------ copies that are bypassed

    // Lets a source read what the copy that it reads was made from.
    bool bypass(ztOPT_CODE* user, uint32_t which) {
        const ztSL_INSTRUCTION& inst = user->instruction;
        const Source old = sourceOf(inst, which);
        // The coordinates of a texture must lie in registers, where the copy has put them.
        if (!old.isTemp() || !isDirect(old) || hasFlag(inst, kTextureLoad | kTextureModifier))
            return false;
        const Read* read = readAt(optimizer_, user, placeOfSource(which));
        const ztOPT_CODE* move = definerOf(optimizer_, read);
        if (!canBeBypassed(move) || move->instruction.target.index != old.index ||
            !meansTheSame(move->instruction, user, which))
            return false;
        const Source from = sourceOf(move->instruction, 0);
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
        if (!from.isTemp() || !isDirect(from) || from.number() > kLastIndexRegister) return false;
        // An index that was written as a float is cut off to an integer, so the new register must
        // have been written as the old one.
        if (temps_[from.number()].holdsFloats != isFloat(from.format)) return false;
        const uint32_t component = componentAt(from.swizzle, sampler.indexMode - ztSL_INDEXED_X);
        return isIntact(move, user, 1 << component) &&
               tryReplaceSource(user, 0, sampler.indexedBy(from.number(), component));
    }

    bool canBeBypassed(const ztOPT_CODE* move) const {
        if (!move || !isMove(move->instruction) || !hasPlainTarget(optimizer_, move->instruction))
            return false;
        const Source source = sourceOf(move->instruction, 0);
        return !source.isConstant() &&  // constants.cpp does these
               source.kind != ztSL_KIND_SAMPLER && mayLoseReaders(move) &&
               (!source.isTemp() || mayGainReaders(temps_[source.number()], move));
    }

    // By what the MOV writes.
    bool mayLoseReaders(const ztOPT_CODE* move) const {
        const ztOPT_TEMP& copy = temps_[move->instruction.target.index];
        if (copy.isMixed() || copy.isUntouchable()) return false;
        // Nothing is known to keep a register of an array or structure from it: these are left out
        // so that programs stay as they are. But a function must see its image itself.
        if (copy.range.size() > 1 && !isOpaqueArgument(copy.variable)) return false;
        return !(copiesInput(move->instruction) && isReadTogether_.size() &&
                 isReadTogether_[move->id]);
    }

    // By the temp that the MOV reads. Arguments and results are moved right before and behind their
    // call, and nobody else reads them.
    static bool mayGainReaders(const ztOPT_TEMP& from, const ztOPT_CODE* move) {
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

    // Marks the codes whose results somebody reads together with those of others. The copy of an
    // input is not bypassed then:
    //
    //     MOV  c, a          a is an input
    //     ADD  d, c.y, b     would read a.y
    //     MOV  c.x, d
    //     SIN  t, c          reads what both MOVs have written
    //
    // The first MOV is needed for the SIN. The full linker gives c the register of the input, so
    // that the MOV has nothing to do; but only if nobody reads the input behind it.
    ztSTATUS findReadTogether() {
        if (!optimizer_->usesFullLinker || !countCodes(optimizer_, copiesInput)) return ztSTATUS_OK;
        TZC_TRY(isReadTogether_.grow(optimizer_->codes.size()));
        const auto mark = [this](uint32_t value) {
            if (const ztOPT_CODE* code = flow_.values[value].code) isReadTogether_[code->id] = true;
        };
        for (const Value& value : flow_.values)
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                mark(flow_.links[link].value);
        for (const ztOPT_CODE* code : flow_.order)
            for (const Read& read : readsOf(optimizer_, code))
                if (!definerOf(optimizer_, &read)) std::ranges::for_each(read.values, mark);
        return ztSTATUS_OK;
    }

    // ------------------------------------------------------------ copies that change nothing

    // Two MOVs in one block of which the second is idle:
    //
    //     MOV  t, a        MOV  t, a
    //     MOV  t, a        MOV  a, t
    bool isIdle(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        return hasPlainTarget(optimizer_, inst) && (repeatsMove(code) || movesBack(code));
    }

    bool repeatsMove(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        const uint32_t enable = inst.target.enable;
        const ztOPT_CODE* twin = lastMoveTo(inst.target.index, enable, code);
        return twin &&
               !std::memcmp(&twin->instruction, &inst, offsetof(ztSL_INSTRUCTION, srcLoc)) &&
               isIntact(twin, code, componentsRead(inst.source[0].swizzle, enable));
    }

    bool movesBack(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        const Source source = sourceOf(inst, 0);
        const uint32_t enable = inst.target.enable;
        if (!isCopy(inst) || !source.isTemp() || !isDirect(source)) return false;
        const ztOPT_CODE* there =
            lastMoveTo(source.index, componentsRead(source.swizzle, enable), code);
        if (!there || !isCopy(there->instruction)) return false;
        const Source back = sourceOf(there->instruction, 0).swizzled(source.swizzle);
        return back.isTemp() && isDirect(back) && back.index == inst.target.index &&
               back.format == source.format && isWord(source.format) &&
               !temps_[back.index].isMixed() && ztOpt_IsIdentitySwizzle(back.swizzle, enable) &&
               isIntact(there, code, enable);
    }

    // The MOV that alone wrote these components of the temp, earlier in the block of `code`. There
    // is none for a part of an indexed array, whose values include those before.
    const ztOPT_CODE* lastMoveTo(uint32_t temp, uint32_t components, const ztOPT_CODE* code) const {
        Read read{};
        forEachComponent(components, [&](uint32_t component) {
            read.values[component] = valueFrom(held_[4 * temp + component]);
        });
        const ztOPT_CODE* move = definerOf(optimizer_, &read);
        return move && move->flow.block == code->flow.block && isMove(move->instruction) ? move
                                                                                         : nullptr;
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    const Flow& flow_;
    Scratch<uint32_t> held_;        // by slot, the value there now: see Flow::changes
    Scratch<Held> atMove_;          // by the id of a MOV, what its source held there
    Scratch<bool> isReadTogether_;  // by id; empty where that changes nothing
    Scratch<ztOPT_CODE*> idle_;
};

}  // namespace

ztSTATUS opt::bypassCopies(ztOPTIMIZER* optimizer) {
    return Bypassing(optimizer).run();
}
