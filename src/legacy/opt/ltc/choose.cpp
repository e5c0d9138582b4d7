// Decides which expressions get a uniform. The others stay in the shader, and so may read the
// uniforms of earlier ones. Three questions are asked in turn:
//
// 1. leaveToOriginal(): a MOV passes its readers on to what it copies.
// 2. isWorthwhile(): is the expression dearer than to read a uniform? This goes backwards, since
//    readers come behind what they read. One that stays in the shader is a reader itself.
// 3. isOriginalChosen(): -x and |x| need none when x has got one. This goes forwards.
//
//     SIN  t, u            SIN has a uniform, by 2.      MOV  t, ltc_uniform_0
//     MOV  v, t.yxzw       MOV has none, by 1.           MOV  v, t.yxzw
//     NEG  w, v            NEG loses its own, by 3.      NEG  w, v
//     MUL  r, w, x                                       MUL  r, w, x
//     MUL  s, v, y                                       MUL  s, v, y
//
// A select is two SETs, and two expressions. The second stands for both: it has the readers, and
// gets the uniform.
//
// With compareFunctionWorkaround the three are not asked: each expression that is read gets a
// uniform, but for a MOV of what is no temp.
#include "config/gates.h"
#include "legacy/opt/ltc/steps.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class Chooser {
  public:
    Chooser(ztOPTIMIZER* optimizer, Collection& collection)
        : optimizer_(optimizer),
          flow_(optimizer->flow),
          collection_(collection),
          expressions_(collection.expressions) {}

    ztSTATUS run() {
        if (!expressions_.size()) return ztSTATUS_OK;
        TZC_TRY(readers_.grow(optimizer_->codes.size()));
        TZC_TRY(isMergeSeen_.grow(flow_.values.size()));
        for (const ztOPT_CODE* code : flow_.order)
            if (!collection_.find(code)) TZC_TRY(noteReader(code));
        for (uint32_t index = expressions_.size(); index--;) {
            Expression& expression = expressions_[index];
            const ztOPT_CODE* code = expression.code;
            if (!code || !readers_[code->id].any) continue;
            if (leaveToOriginal(code)) continue;
            expression.isChosen = optimizer_->compareFunctionWorkaround ? !copiesNoTemp(code)
                                                                        : isWorthwhile(expression);
            if (expression.isChosen) continue;
            TZC_TRY(noteReader(code));
            if (code->joinsPrevious) TZC_TRY(noteReader(code->prev));
        }
        // Forwards: in -(-x) the inner one has lost its uniform by then, so the outer keeps its.
        for (Expression& expression : expressions_)
            if (expression.isChosen && isOriginalChosen(expression.code))
                expression.isChosen = false;
        return ztSTATUS_OK;
    }

  private:
    // How the code that stays in the shader reads a result t, which a uniform is to replace. Some
    // readers can read the uniform in place of t, and others need a copy of it in a register.
    struct Readers {
        bool any;              // else nobody needs t
        bool shareCopy;        // TEXLD r, s, t: one copy, where t was, serves all of these
        uint32_t ownCopies;    // MUL r, t, u, with a uniform u: each of these needs its own
        bool anyBesideNumber;  // MUL r, t, 2: only the first of these needs none, see noteRead()
        bool anyButSums;       // other than ADD r, t, x, where t is a product

        uint32_t copies() const { return ownCopies + shareCopy; }
        void add(const Readers& more) {
            any |= more.any;
            shareCopy |= more.shareCopy;
            ownCopies += more.ownCopies;
            anyBesideNumber |= more.anyBesideNumber;
            anyButSums |= more.anyButSums;
        }
    };

    // What a MOV, NEG or ABS reads, when one code has written it.
    const ztOPT_CODE* originalOf(const ztOPT_CODE* code) const {
        const uint32_t opcode = code->instruction.opcode;
        const bool isFree = opcode == ztSL_MOV || opcode == ztSL_NEG || opcode == ztSL_ABS;
        return isFree && !optimizer_->compareFunctionWorkaround
                   ? definerOf(optimizer_, readAt(optimizer_, code, Place::Source0))
                   : nullptr;
    }

    // A MOV gets no uniform, unless it joins several values: its readers take that of what it
    // copies. So later passes see that these go together.
    bool leaveToOriginal(const ztOPT_CODE* code) {
        const ztOPT_CODE* original = originalOf(code);
        if (!original || code->instruction.opcode != ztSL_MOV) return false;
        readers_[original->id].add(readers_[code->id]);
        return true;
    }
    // Nor do -x and |x| get one when x has, since modifiers cost nothing: the shader reads fewer
    // constant registers.
    bool isOriginalChosen(const ztOPT_CODE* code) const {
        code = originalOf(code);
        while (code && code->instruction.opcode == ztSL_MOV) code = originalOf(code);
        const Expression* original = code ? collection_.find(code) : nullptr;
        return original && original->isChosen;
    }

    static bool copiesNoTemp(const ztOPT_CODE* code) {
        return code->instruction.opcode == ztSL_MOV && !sourceOf(code->instruction, 0).isTemp();
    }

    // The uniform takes a register, and where the shader cannot read it in place, also copies. With
    // uniforms u and v, on a chip that reads one constant register in an instruction:
    //
    //     expression      cost   its readers                        copies   free   uniform
    //     ADD t, u, 1     1      MUL r, t, x                        0        0      yes
    //     ADD t, u, 1     1      TEXLD r, s, t                      1        0      no
    //     SIN t, u        2      TEXLD r, s, t and TEXLD q, s, t    1        0      yes
    //     SIN t, u        2      SET.L r, t, v and SET.G q, t, v    2        0      no
    //     MUL t, u, u     1      ADD r, t, x                        0        1      no
    bool isWorthwhile(const Expression& expression) const {
        // The passes of NUR do better with numbers that they know.
        if (!expression.cost || (!expression.readsUniform && goesThroughNur_)) return false;
        const Readers& readers = readers_[expression.code->id];
        // The chip computes a product together with the sum that reads it, if only sums do.
        const uint32_t freeProducts = readers.anyButSums ? 0 : 1;
        return expression.cost > readers.copies() + freeProducts;
    }

    // The reader reads the result of the definer.
    void noteRead(const ztOPT_CODE* reader, const Read& read, const ztOPT_CODE* definer) {
        Readers& readers = readers_[definer->id];
        const ztSL_INSTRUCTION& inst = reader->instruction;
        readers.any = true;
        const bool isSource = read.place == Place::Source0 || read.place == Place::Source1;
        if (read.isImplicit || !isSource || isInGroup(reader) || inst.opcode == ztSL_MOV ||
            hasFlag(inst, kTextureLoad | kTextureModifier | kImageAccess)) {
            readers.shareCopy = readers.anyButSums = true;
            return;
        }
        const Source other = sourceOf(inst, read.place == Place::Source0 ? 1 : 0);
        const bool addsProduct = (inst.opcode == ztSL_ADD || inst.opcode == ztSL_SUB) &&
                                 isFloat(inst.target.format) &&
                                 definer->instruction.opcode == ztSL_MUL;
        if (other.isUniform() && !readsManyUniforms(optimizer_)) {
            ++readers.ownCopies;
        } else if (other.isConstant()) {
            // A number stands in the instruction itself. But the vectorizer may join two such
            // readers. Their two numbers then take a constant register, and beside one a chip may
            // be unable to read the uniform.
            if (!readsNumbersBesideUniforms_ || readers.anyBesideNumber)
                ++readers.ownCopies;
            else
                readers.anyBesideNumber = true;
        } else if (addsProduct) {
            return;  // a product that only sums read is free: see isWorthwhile()
        }
        readers.anyButSums = true;
    }

    // The value reaches its reader together with others, so it must lie in their register.
    void noteMergedRead(const ztOPT_CODE* definer) {
        Readers& readers = readers_[definer->id];
        readers.any = readers.shareCopy = readers.anyButSums = true;
    }

    ztSTATUS noteReader(const ztOPT_CODE* reader) {
        Scratch<uint32_t> work;
        for (const Read& read : readsOf(optimizer_, reader)) {
            if (const ztOPT_CODE* definer = definerOf(optimizer_, &read)) {
                noteRead(reader, read, definer);
                continue;
            }
            for (const uint32_t value : read.values) TZC_TRY(work.push(value));
        }
        while (work.size()) {
            const uint32_t number = work.pop();
            const Value& value = flow_.values[number];
            if (value.code) noteMergedRead(value.code);
            if (!value.operands || std::exchange(isMergeSeen_[number], true)) continue;
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                TZC_TRY(work.push(flow_.links[link].value));
        }
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    const Flow& flow_;
    Collection& collection_;
    Scratch<Expression>& expressions_;
    const bool readsNumbersBesideUniforms_ =
        optimizer_->newerChip && ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_IMMEDIATES);
    const bool goesThroughNur_ =
        ztGetNURCGLevel(ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_FULL_LINKER)) != ztNURCG_LEGACY;
    Scratch<Readers> readers_;   // by the code's id
    Scratch<bool> isMergeSeen_;  // by value
};

}  // namespace

ztSTATUS opt::chooseExpressions(ztOPTIMIZER* optimizer, Collection& collection) {
    return Chooser(optimizer, collection).run();
}
