// How a compile with debug information knows the values of the source again in its machine code.
//
// Each value that the source computes has a number. An instruction gives the value that the source
// assigns to the same place on the same line; a pass that puts a result elsewhere says so. Where a
// pass copies code, each copy gives values of its own: one in a loop is that of one round.
#pragma once

#include "nur/code/questions.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/swizzle.h"

namespace tzc {

class ValueNames {
  public:
    // A component of a variable or temporary, and the line that assigns to it. A variable that a
    // debugger knows has no symbol here, and its components are counted by its registers.
    struct Part {
        const NUR_Symbol* symbol;
        uint32_t component, location;
        bool operator==(const Part&) const = default;
    };
    // A value that one copy of the code computes; 0 is none.
    struct Name {
        uint32_t value, copy;
        bool operator==(const Name&) const = default;
    };
    struct Value {
        uint32_t number;
        uint32_t isFirm;  // nothing else can come into this place from the same line
    };
    // The copies of code lie in each other. Of an inlined call, `callee` is the function's symbol
    // and `location` that of the call.
    struct Copy {
        uint32_t outer, callee, location;
    };
    static constexpr uint32_t kNoCopy = 0, kOriginal = 1;  // code that no pass knows, and all other

    explicit ValueNames(TZC_MM* mm)
        : values_(mm),
          copied_(mm),
          knownRegs_(mm),
          images_(mm),
          leaves_(mm),
          copies_(mm),
          copyOf_(mm),
          moved_(mm),
          same_(mm) {}

    TZC_ERR begin() {
        TZC_TRY(copies_.push({}));
        return copies_.push({});
    }
    TZC_ERR addKnownReg(uint32_t reg) { return knownRegs_.set(reg); }
    TZC_ERR addOriginal(const NUR_Inst* inst) { return copyOf_.set(inst, kOriginal); }

    // ---- values

    Part partOf(const NUR_Symbol* symbol, uint32_t offset, uint32_t channel,
                uint32_t location) const {
        if (symbol->kind == NUR_SYM_VIRREG) {
            if (const NUR_Symbol* variable = variableOf(symbol)) {
                offset += symbol->regNumber - variable->firstVirReg;
                symbol = variable;
            }
        }
        symbol = originalOf(symbol);
        // A register of legacy code may belong to no variable.
        const bool isRegister = symbol->kind == NUR_SYM_VIRREG;
        const uint32_t reg = (isRegister ? symbol->regNumber : symbol->firstVirReg) + offset;
        const bool isReserved =
            isRegister || (symbol->kind == NUR_SYM_VARIABLE && symbol->endVirReg);
        const bool isKnown = isReserved && knownRegs_.contains(reg);
        if (isKnown) return {nullptr, 4 * reg + channel, location};
        const Leaf* leaf = leaves_.find(symbol);
        return leaf ? Part{leaf->variable, 4 * (leaf->offset + offset) + channel, location}
                    : Part{symbol, 4 * offset + channel, location};
    }
    // The variable has been taken apart, and the leaf has its registers from this one on.
    void addLeaf(const NUR_Symbol* leaf, const NUR_Symbol* variable, uint32_t offset) {
        check(leaves_.set(leaf, {variable, offset}));
    }
    // What an inlined function has it for, else the variable itself.
    const NUR_Symbol* originalOf(const NUR_Symbol* variable) const {
        return images_.get(variable, variable);
    }
    // A place that gets two values from one line has none that is known.
    void assign(const Part& part, Value value) {
        if (const Value* old = values_.find(part); old && old->number != value.number) value = {};
        check(values_.set(part, value));
    }
    void addCopied(const Part& part, uint32_t number) {
        const uint32_t* old = copied_.find(part);
        check(copied_.set(part, old && *old != number ? 0 : number));
    }
    Value valueAt(const Part& part) const { return values_.get(part); }
    Value valueOf(const NUR_Inst* inst, uint32_t channel) const {
        return valueAt(partOf(inst, channel));
    }
    bool hasValue(const Part& part) const { return values_.contains(part); }
    // Whether the line copies something there, whatever else it puts there.
    bool isCopied(const Part& part) const { return copied_.contains(part); }
    // Whether that is another value than the one that it gives.
    bool copiesAnother(const Part& part) const {
        const uint32_t* copied = copied_.find(part);
        return copied && hasValue(part) && *copied != valueAt(part).number;
    }
    Part partOf(const NUR_Inst* inst, uint32_t channel) const {
        return partOf(inst->dest->symbol, static_cast<uint32_t>(constantOffsetOf(inst->dest)),
                      channel, inst->sourceLocation);
    }
    bool isFirm(const NUR_Inst* inst, uint32_t channels) const {
        for (const uint32_t channel : Channels(channels & inst->dest->swizzle))
            if (!valueOf(inst, channel).isFirm) return false;
        return true;
    }
    // The instruction is about to write these channels, which the other one, on the same line, has
    // made of its result until now.
    [[gnu::noinline]] void replace(const NUR_Inst* inst, const NUR_Inst* other, uint32_t channels) {
        const NUR_Operand* dest = other->dest;
        if (hasRunTimeIndex(dest) || hasRunTimeIndex(inst->dest)) return;
        const bool isCopy = other->opcode == NUR_OP_MOV && !other->src[0]->modifier;
        const uint32_t copy = copyOf(inst), outer = copyOf(other);
        const bool isSameCopy = copy == outer;
        // Library code has the line of its call, and computes what that stands for.
        const bool isOfCall = !isSameCopy && outer && isWithin(copy, outer);
        Value before[NUR_CHANNEL_COUNT];
        for (const uint32_t channel : Channels(NUR_ENABLE_XYZW))
            before[channel] = valueOf(inst, channel);
        for (const uint32_t channel : Channels(channels)) {
            const Part part = partOf(other, channel);
            Value own = {};
            if (isCopy && !copiesSeveral(part))
                own = before[nurSwizzleChannel(other->src[0]->swizzle, channel)];
            uint32_t number = isSameCopy ? valueAt(part).number : isOfCall ? copied_.get(part) : 0;
            // Behind a call, an assignment with an index, or a temporary with several writers, the
            // source has another number for what it copies.
            const bool isCopied = isSameCopy && !number && own.number;
            if (isCopied) number = copied_.get(part);
            if (!number) number = own.number;
            // What a move gives may be older than what the line copies there.
            const bool mayBeOlder = isCopied && inst->opcode == NUR_OP_MOV;
            if (isSameCopy && own.number && !mayBeOlder) {
                const Name kept = sameAs({number, copy}), equal = sameAs({own.number, copy});
                if (!(kept == equal)) check(same_.set(equal, kept));
            }
            // A line that only copies the value still assigns the same one.
            if (isSameCopy && !number) continue;
            assign(part, {number, own.isFirm});
        }
    }

    // The move is about to compute by itself what it copies from the other one.
    [[gnu::noinline]] void repeat(const NUR_Inst* move, const NUR_Inst* other) {
        if (copyOf(move) != copyOf(other)) return;
        for (const uint32_t channel : Channels(move->dest->swizzle)) {
            const uint32_t from = nurSwizzleChannel(move->src[0]->swizzle, channel);
            const Value value = {valueOf(other, from).number, false};
            const Part part = partOf(move, channel);
            if (value.number && !copiesSeveral(part)) assign(part, value);
        }
    }

    // What the instruction gives in the channel.
    Name nameOf(const NUR_Inst* inst, uint32_t channel) const {
        const uint32_t number = valueOf(inst, channel).number, copy = copyOf(inst);
        return number && copy ? sameAs({number, copy}) : Name{};
    }
    Name sameAs(Name name) const {
        while (const Name* same = same_.find(name)) name = *same;
        return name;
    }

    // ---- copies

    uint32_t copyOf(const NUR_Inst* inst) const { return copyOf_.get(inst); }
    const Copy& copyAt(uint32_t copy) const { return copies_[copy]; }
    // A new instruction belongs to the one that it was made for.
    [[gnu::noinline]] void follow(const NUR_Inst* inst, const NUR_Inst* model) {
        putInto(copyOf(model), inst);
    }
    [[gnu::noinline]] void putInto(uint32_t copy, const NUR_Inst* inst) {
        if (copy != copyOf(inst)) check(copyOf_.set(inst, copy));
    }
    void forget(const NUR_Inst* inst) { copyOf_.erase(inst); }
    uint32_t addCopy(const Copy& copy) {
        check(copies_.push(copy));
        return copies_.size() - 1;
    }
    // What has been in the copy `around`, or in one within that, is in a new copy now.
    void moveInto(uint32_t copy, const NUR_Inst* inst, uint32_t around) {
        check(copyOf_.set(inst, moved(copy, copyOf(inst), around)));
    }
    // These instructions, which have copies, begin one of their own.
    [[gnu::noinline]] void separate(InstRange code, uint32_t around) {
        const uint32_t copy = addCopy({around, 0, 0});
        for (const NUR_Inst* inst : code) moveInto(copy, inst, around);
    }
    // An inlined function has the image for its own variable.
    void addImage(const NUR_Symbol* image, const NUR_Symbol* variable) {
        check(images_.set(image, images_.get(variable, variable)));
    }
    // When memory ran out, nothing is known.
    bool hasFailed() const { return hasFailed_; }

  private:
    struct Leaf {
        const NUR_Symbol* variable;
        uint32_t offset;
    };
    struct Move {
        uint32_t copy, from;
    };

    void check(TZC_ERR err) { hasFailed_ |= err != TZC_OK; }
    // Whether the line gives the place different values, as in branches.
    bool copiesSeveral(const Part& part) const {
        const uint32_t* copied = copied_.find(part);
        return copied && !*copied;
    }
    bool isWithin(uint32_t copy, uint32_t outer) const {
        while (copy && copy != outer) copy = copies_[copy].outer;
        return copy == outer;
    }
    uint32_t moved(uint32_t copy, uint32_t from, uint32_t around) {
        if (from <= kOriginal || hasFailed_ || isWithin(around, from)) return from ? copy : kNoCopy;
        if (const uint32_t* known = moved_.find({copy, from})) return *known;
        Copy inner = copies_[from];
        inner.outer = moved(copy, inner.outer, around);
        check(copies_.push(inner));
        const uint32_t result = copies_.size() - 1;
        check(moved_.set({copy, from}, result));
        return result;
    }

    Map<Part, Value> values_;
    Map<Part, uint32_t> copied_;  // the values that lines only copy there
    Set<uint32_t> knownRegs_;
    Map<const NUR_Symbol*, const NUR_Symbol*> images_;
    Map<const NUR_Symbol*, Leaf> leaves_;
    Vector<Copy> copies_;
    Map<const NUR_Inst*, uint32_t> copyOf_;
    Map<Move, uint32_t> moved_;
    Map<Name, Name> same_;
    bool hasFailed_ = false;
};

}  // namespace tzc
