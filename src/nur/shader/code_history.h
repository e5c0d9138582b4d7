// What a compile with debug information remembers of its code: where a variable has lost an
// assignment, so that its register holds an older value than the source says, and which values the
// instructions give.
#pragma once

#include <tuple>

#include "nur/code/questions.h"
#include "nur/shader/value_names.h"
#include "nur/views.h"
#include "support/map.h"

namespace tzc {

// Most compiles have no debug information, so what the usual steps call stays out of their way.
class CodeHistory {
  public:
    struct Lost {
        uint32_t firstReg, regCount, channels;
        // The line that assigned, and the copy of the code; 0 when it may have been another one, or
        // none on some way.
        uint32_t location = 0, copy = 0;
        uint32_t mayBeFrom = 0;  // the line that has assigned, if any did
        // What it wrote: the first channel of the first register.
        ValueNames::Part part = {};
        // The register or the part of a uniform that it copied, if any, and what went into each
        // channel.
        uint32_t copiedReg = NUR_NONE, swizzle = 0;
        ValueNames::Part uniform = {};
        uint32_t chosenFor = 0;    // all channels for which an index has chosen one register
        bool isBehind = false;     // the instruction that it is noted at, else in front of that
        bool isOnWay = false;      // only on the way that a conditional jump takes
        bool isGuess = false;      // whether a copy of the instruction loses the same
        uint32_t time = 0;         // counts the losses; in a copy of the code they keep theirs
        uint32_t next = NUR_NONE;  // of the same instruction
        // Of the first one: the last one that known_ has, and where the doubtful ones there begin.
        uint32_t seen = NUR_NONE, run = NUR_NONE;
    };

    using Notes = Map<const NUR_Inst*, uint32_t>;  // the first one of an instruction

    explicit CodeHistory(TZC_MM* mm)
        : names(mm),
          inFront_(mm),
          behind_(mm),
          onWay_(mm),
          all_(mm),
          known_(mm),
          alwaysRun_(mm),
          onceInLoop_(mm),
          changedInLoop_(mm),
          givers_(mm) {}

    // All that is lost in between is lost at the same time.
    void beginMoment() {
        ++time_;
        isMoment_ = true;
    }
    void endMoment() { isMoment_ = false; }
    // Notes that the registers lose the assignment of this instruction, which comes before all that
    // is lost behind it.
    void addOwn(const NUR_Inst* inst, Lost lost) {
        if (copiesOldRound(inst, lost)) lost.copiedReg = NUR_NONE;
        lost.next = behind_.get(inst, NUR_NONE);
        if (push(lost)) set(behind_, inst, all_.size() - 1);
    }
    // Notes that the registers lose an assignment right in front of an instruction. At the end of a
    // function, where that is null, nobody needs to know.
    void add(const NUR_Inst* before, Lost lost) {
        if (!before) return;
        if (copiesOldRound(before, lost)) lost.copiedReg = NUR_NONE;
        const bool isBehind = isNotedBehind(before->prev, before);
        const NUR_Inst* place = isBehind ? before->prev : before;
        Notes& notes = isBehind ? behind_ : inFront_;
        lost.next = NUR_NONE;
        if (!isKnownIn(notes.get(place, NUR_NONE), lost) && push(lost))
            append(notes, place, all_.size() - 1);
    }
    // To be called before an instruction is taken out: what is noted of it goes to its neighbours.
    [[gnu::noinline]] void leave(const NUR_Inst* inst) {
        const uint32_t inFront = take(inFront_, inst);
        const uint32_t onWay = take(onWay_, inst);
        doubt(onWay);  // whatever has become of the jump
        const uint32_t behind = joined(take(behind_, inst), onWay);
        names.forget(inst);
        if (!isLabel(inst) && leavesForGood(inst->prev)) return;  // it never ran
        // Some ways may have led around it.
        if (jumpTarget(inst)) {
            doubt(behind);
            if (!leadsOn(inst)) doubt(inFront);
        }
        put(joined(inFront, behind), inst->prev, inst->next);
    }
    // `inst` was put in front of `before`, often to take its place, and gets what is noted of that.
    [[gnu::noinline]] void enter(const NUR_Inst* inst, const NUR_Inst* before) {
        names.follow(inst, before);
        // Behind a jump another block begins. Whoever comes by its new label, as each round of a
        // loop does, passes all that it has lost.
        if (isLabel(inst) && before->prev && isJump(before->prev)) return;
        const uint32_t first = take(inFront_, before);
        if (first != NUR_NONE) set(inFront_, inst, first);
    }
    // The other one has been put right behind the instruction and belongs to it, as what stores its
    // result.
    [[gnu::noinline]] void complete(const NUR_Inst* inst, const NUR_Inst* other) {
        if (isLabel(inst) || isLabel(other) || isJump(other)) return;
        const uint32_t first = take(behind_, inst);
        if (first != NUR_NONE) set(behind_, other, first);
    }
    // From now on some ways lead around all that is lost beside the instruction.
    [[gnu::noinline]] void doubtAround(const NUR_Inst* inst) {
        doubt(inFront_.get(inst, NUR_NONE));
        doubt(behind_.get(inst, NUR_NONE));
    }
    // Other ways are about to lead to the label. What is lost behind it is lost on each of its own.
    [[gnu::noinline]] void spreadBehind(const NUR_Inst* label) {
        constexpr uint32_t kMostJumps = 8;
        uint32_t jumpCount = 0;
        const NUR_Link* jumps = label->dest->label->referrers;
        for (const NUR_Link* link = jumps; link; link = link->next) ++jumpCount;
        const uint32_t first = take(behind_, label);
        if (jumpCount > kMostJumps) {
            doubt(first);
            return set(behind_, label, first);
        }
        for (const NUR_Link* link = jumps; link; link = link->next) {
            const auto* jump = static_cast<const NUR_Inst*>(link->reference);
            addAll(jump->opcode == NUR_OP_JMP ? inFront_ : onWay_, jump, first);
        }
        if (label->prev && !leavesForGood(label->prev)) addAll(behind_, label->prev, first);
    }
    // To be called before the code from one instruction to the other stops running several times,
    // as the rounds of a loop. Then what it copied may be from the round before.
    [[gnu::noinline]] void endRounds(const NUR_Inst* first, const NUR_Inst* last) {
        const auto change = [&](uint32_t reg, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i)
                hasFailed_ |= changedInLoop_.set(reg + i) != TZC_OK;
        };
        for (const NUR_Inst* inst = first; inst != last->next; inst = inst->next) {
            hasFailed_ |= onceInLoop_.set(inst) != TZC_OK;
            forEach(inst, [&](const Lost& lost) {
                if (!copiesItself(lost)) change(lost.firstReg, lost.regCount);
            });
            if (!inst->dest || !namesSymbol(inst->dest->kind)) continue;
            const uint32_t reg = firstRegOf(inst->dest->symbol);
            const uint32_t end = inst->dest->symbol->endVirReg;
            if (reg != NUR_NONE) change(reg, end > reg ? end - reg : 1);
        }
        const auto isChanged = [this](const Lost& copy) {
            return changedInLoop_.contains(copy.copiedReg);
        };
        for (const NUR_Inst* inst = first; inst != last->next; inst = inst->next)
            for (const Notes* notes : {&inFront_, &behind_, &onWay_})
                forgetCopies(*notes, inst, isChanged);
    }
    // From now on `inst` writes these channels of the register, as `other` has done until now,
    // further down in the same straight code. What was lost in between copied the value before
    // that: a register of its own, which no code has, keeps it from there on. Gives the channels to
    // which other assignments were lost in between.
    [[gnu::noinline]] uint32_t writeEarlier(const NUR_Inst* inst, const NUR_Inst* other,
                                            uint32_t reg, uint32_t channels) {
        uint32_t changedAt[NUR_CHANNEL_COUNT] = {};  // since the instruction
        const auto keepCopied = [&](uint32_t first) {
            for (uint32_t i = first; i != NUR_NONE; i = all_[i].next) {
                const Lost lost = all_[i];
                uint32_t old = 0;
                const bool isCopy = lost.copiedReg == reg && lost.location;
                for (const uint32_t channel : Channels(isCopy ? lost.channels : 0)) {
                    const uint32_t from = nurSwizzleChannel(lost.swizzle, channel);
                    if (channels >> from & 1 && changedAt[from] < lost.time) old |= 1u << channel;
                }
                if (old) keepOld(inst, i, old);
                const bool isChange = reg - lost.firstReg < lost.regCount;
                for (const uint32_t channel : Channels(isChange ? lost.channels : 0))
                    changedAt[channel] = std::max(changedAt[channel], lost.time);
            }
        };
        for (const NUR_Inst* each = inst; each && each != other; each = each->next) {
            keepCopied(behind_.get(each, NUR_NONE));
            keepCopied(inFront_.get(each->next, NUR_NONE));
        }
        uint32_t changed = 0;
        for (const uint32_t channel : Channels(channels))
            changed |= uint32_t{changedAt[channel] != 0} << channel;
        return changed;
    }
    // Whether a copy of the register was lost between the instruction and the place further down in
    // the same straight code. An instruction that writes it must not move from one to the other.
    bool hasLostCopy(const NUR_Inst* inst, const NUR_Inst* place, uint32_t reg) const {
        bool hasLost = false;
        for (const NUR_Inst* each = inst; each != place->next; each = each->next)
            forEach(each, [&](const Lost& lost) {
                hasLost |= lost.copiedReg == reg && each != (lost.isBehind ? place : inst);
            });
        return hasLost;
    }
    // To be called when the conditional jump gets the opposite condition. It may take the place of
    // the other jump then, to which it has led so far.
    [[gnu::noinline]] void reverse(const NUR_Inst* jump, const NUR_Inst* other) {
        uint32_t taken = take(behind_, jump);
        if (other) taken = joined(taken, joined(take(inFront_, other), take(behind_, other)));
        const uint32_t behind = take(onWay_, jump);
        if (taken != NUR_NONE) set(onWay_, jump, taken);
        if (behind != NUR_NONE) set(behind_, jump, behind);
    }
    // To be called before a conditional jump leads to where its ways meet, whichever it has taken.
    [[gnu::noinline]] void joinWays(const NUR_Inst* jump) {
        const uint32_t lost = joined(take(behind_, jump), take(onWay_, jump));
        doubt(lost);
        if (lost != NUR_NONE) append(inFront_, jump, lost);
    }
    // What is lost around the instruction may be lost in front of the place.
    [[gnu::noinline]] void copyLost(const NUR_Inst* inst, const NUR_Inst* place) {
        forEach(inst, [&](Lost lost) {
            doubt(lost);
            add(place, lost);
        });
    }
    // What may be lost in front of the instruction comes in any order, as in the rounds of a loop.
    // So a copy may be of what another one gives, unless that only gives it back.
    [[gnu::noinline]] void mixDoubtful(const NUR_Inst* inst) {
        const uint32_t first = inFront_.get(inst, NUR_NONE);
        givers_.clear();
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next) {
            const Lost& lost = all_[i];
            if (lost.location || copiesItself(lost)) continue;
            for (uint32_t reg = lost.firstReg; reg < lost.firstReg + lost.regCount; ++reg) {
                const bool isSame = givers_.get(reg, lost.copiedReg) == lost.copiedReg;
                hasFailed_ |= givers_.set(reg, isSame ? lost.copiedReg : NUR_NONE) != TZC_OK;
            }
        }
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next)
            if (!all_[i].location &&
                givers_.get(all_[i].copiedReg, all_[i].firstReg) != all_[i].firstReg)
                all_[i].copiedReg = NUR_NONE;
    }
    // What is lost on one side of the instruction is lost in front of the place, too. A jump may
    // lead around what comes behind it.
    void copySureLost(const NUR_Inst* inst, bool isBehind, const NUR_Inst* place) {
        forEach(inst, [&](Lost lost) {
            if (isBehind && (lost.isOnWay || jumpTarget(inst))) doubt(lost);
            if (lost.isBehind == isBehind) add(place, lost);
        });
    }
    // A copy of the instruction loses the same, if the code around it is copied, too.
    [[gnu::noinline]] void repeatLost(const NUR_Inst* inst, const NUR_Inst* copy) {
        forEach(inst, [&](Lost lost) {
            lost.isGuess = true;
            repeat(lost, copy);
        });
    }
    void trustCopy(const NUR_Inst* copy) {
        for (const Notes* notes : {&inFront_, &behind_, &onWay_})
            for (uint32_t i = notes->get(copy, NUR_NONE); i != NUR_NONE; i = all_[i].next)
                all_[i].isGuess = false;
    }
    // Code is copied without this instruction, and the copy ends with `last` so far.
    void repeatBehind(const NUR_Inst* inst, const NUR_Inst* last) {
        forEach(inst, [&](Lost lost) {
            lost.isBehind = true;
            lost.isOnWay = false;
            repeat(lost, last);
        });
    }
    bool hasLost(const NUR_Inst* inst) const {
        return inFront_.contains(inst) || behind_.contains(inst) || onWay_.contains(inst);
    }
    // Not for what visit(lost) adds, which may come last in the same list.
    template <class Visit>
    void forEach(const NUR_Inst* inst, const Visit& visit) const {
        const uint32_t end = all_.size();
        for (const Notes* notes : {&inFront_, &behind_, &onWay_})
            for (uint32_t i = notes->get(inst, NUR_NONE); i < end; i = all_[i].next) {
                Lost lost = all_[i];
                lost.isOnWay = notes == &onWay_;
                lost.isBehind = notes != &inFront_;
                if (lost.isGuess) lost.location = lost.mayBeFrom = 0;
                // Other ways lead to a label, as long as it is there.
                if (notes == &inFront_ && isLabel(inst)) doubt(lost);
                lost.copy = copyFor(inst, lost);
                visit(lost);
            }
    }
    // For if (c) x = y there may be one instruction, which runs whether its line would or not.
    void addAlwaysRun(const NUR_Inst* inst) {
        hasFailed_ |= alwaysRun_.set(inst->sourceLocation) != TZC_OK;
    }
    bool isAlwaysRun(uint32_t location) const { return alwaysRun_.contains(location); }
    // As x = x does.
    static bool copiesItself(const Lost& lost) {
        bool isSame = lost.copiedReg == lost.firstReg && lost.regCount == 1;
        for (const uint32_t channel : Channels(lost.channels))
            isSame &= nurSwizzleChannel(lost.swizzle, channel) == channel;
        return isSame;
    }
    // When memory ran out: other assignments may be lost that nobody knows of.
    bool hasFailed() const { return hasFailed_; }

    ValueNames names;

  private:
    // Of the instruction that a loss is noted at, wherever that is copied to; and below that, those
    // in which it lies.
    static constexpr uint32_t kOwnCopy = UINT32_MAX, kMostLevels = 64;

    static bool isLabel(const NUR_Inst* inst) { return inst->opcode == NUR_OP_LABEL; }
    // Whether the jump leads where the code would go on without it.
    static bool leadsOn(const NUR_Inst* jump) {
        const NUR_Inst* next = jump->next;
        while (next && isLabel(next) && next->dest->label != jumpTarget(jump)) next = next->next;
        return jump->opcode != NUR_OP_JMP || (next && isLabel(next));
    }
    // No way leads from it to the next instruction, unless that is a label.
    static bool leavesForGood(const NUR_Inst* inst) {
        return inst && (inst->opcode == NUR_OP_JMP || inst->opcode == NUR_OP_RET);
    }
    bool copiesOldRound(const NUR_Inst* inst, const Lost& lost) const {
        return onceInLoop_.contains(inst) && changedInLoop_.contains(lost.copiedReg);
    }
    uint32_t take(Notes& notes, const NUR_Inst* inst) {
        const uint32_t first = notes.get(inst, NUR_NONE);
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next)
            all_[i].copy = copyFor(inst, all_[i]);
        if (first != NUR_NONE) notes.erase(inst);
        return first;
    }
    uint32_t copyFor(const NUR_Inst* inst, const Lost& lost) const {
        if (lost.copy <= kOwnCopy - kMostLevels) return lost.copy;
        uint32_t copy = names.copyOf(inst);
        for (uint32_t i = kOwnCopy; i > lost.copy; --i) copy = names.copyAt(copy).outer;
        return copy;
    }
    // How many copies of code lie between the instruction and the copy that it is in.
    uint32_t levelOf(uint32_t copy, const NUR_Inst* inst) const {
        uint32_t level = 0, inner = names.copyOf(inst);
        while (inner && inner != copy) {
            inner = names.copyAt(inner).outer;
            ++level;
        }
        return inner ? level : kMostLevels;
    }
    // These channels have copied what was there in front of the instruction.
    void keepOld(const NUR_Inst* inst, uint32_t index, uint32_t channels) {
        constexpr uint32_t kFirstKept = 1u << 28;  // above all registers
        Lost copy = all_[index], kept = copy;
        kept.firstReg = kFirstKept + keptCount_++;
        kept.channels = NUR_Swizzle_GetUsedChannels(channels, copy.swizzle);
        kept.copy = names.copyOf(inst);
        kept.part = {nullptr, NUR_CHANNEL_COUNT * kept.firstReg, 0};
        kept.swizzle = NUR_SWIZZLE_XYZW;
        add(inst, kept);
        copy.copiedReg = kept.firstReg;
        copy.channels = channels;
        if (!push(copy)) return;
        ++changes_;
        all_[index].channels &= ~channels;
        all_[index].next = all_.size() - 1;
    }
    template <class IsOld>
    void forgetCopies(const Notes& notes, const NUR_Inst* inst, const IsOld& isOld) {
        for (uint32_t i = notes.get(inst, NUR_NONE); i != NUR_NONE; i = all_[i].next)
            if (isOld(all_[i])) all_[i].copiedReg = NUR_NONE;
    }
    void doubt(uint32_t first) {
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next) doubt(all_[i]);
    }
    static void doubt(Lost& lost) {
        if (lost.location) lost.mayBeFrom = std::exchange(lost.location, 0);
    }
    // Whether to lose the same once more changes nothing. Places that get what others lose, and
    // those from them, would otherwise double it each time.
    bool isKnownIn(uint32_t first, const Lost& lost) {
        if (first == NUR_NONE || lost.location) return false;
        const auto keyOf = [&](const Lost& each) {
            return Known{all_[first].run, changes_,       each.firstReg, each.regCount,
                         each.channels,   each.copiedReg, each.swizzle,  each.mayBeFrom};
        };
        uint32_t& seen = all_[first].seen;
        for (uint32_t i = seen == NUR_NONE ? first : all_[seen].next; i != NUR_NONE;
             i = all_[i].next) {
            uint32_t& run = all_[first].run;
            run = all_[i].location ? NUR_NONE : run == NUR_NONE ? i : run;
            if (run != NUR_NONE) hasFailed_ |= known_.set(keyOf(all_[i])) != TZC_OK;
            seen = i;
        }
        return known_.contains(keyOf(lost));
    }
    uint32_t joined(uint32_t first, uint32_t other) {
        if (first == NUR_NONE) return other;
        uint32_t last = all_[first].seen == NUR_NONE ? first : all_[first].seen;
        while (all_[last].next != NUR_NONE) last = all_[last].next;
        all_[last].next = other;
        return first;
    }
    void repeat(Lost lost, const NUR_Inst* copy) {
        // The same value in another copy is another one.
        if (levelOf(lost.copy, copy) >= kMostLevels) lost.location = lost.mayBeFrom = 0;
        lost.next = NUR_NONE;
        Notes& notes = lost.isOnWay ? onWay_ : lost.isBehind ? behind_ : inFront_;
        if (push(lost)) append(notes, copy, all_.size() - 1);
    }
    // Each of them is lost at the instruction once, whatever ways it has come there.
    void addAll(Notes& notes, const NUR_Inst* inst, uint32_t first) {
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next) {
            const auto key = [](const Lost& each) {
                return std::tuple(each.time, each.firstReg, each.regCount, each.channels,
                                  each.location | each.mayBeFrom, each.copiedReg, each.swizzle);
            };
            uint32_t known = notes.get(inst, NUR_NONE);
            while (known != NUR_NONE && key(all_[known]) != key(all_[i])) known = all_[known].next;
            if (known != NUR_NONE) continue;
            Lost lost = all_[i];
            lost.next = NUR_NONE;
            if (push(lost)) append(notes, inst, all_.size() - 1);
        }
    }
    bool push(Lost lost) {
        if (!lost.time) lost.time = isMoment_ ? time_ : ++time_;
        lost.seen = lost.run = NUR_NONE;
        hasFailed_ |= all_.push(lost) != TZC_OK;
        return !hasFailed_;
    }
    void append(Notes& notes, const NUR_Inst* inst, uint32_t first) {
        const uint32_t known = notes.get(inst, NUR_NONE);
        if (known == NUR_NONE) return set(notes, inst, first);
        settle(inst, first);
        joined(known, first);
    }
    void set(Notes& notes, const NUR_Inst* inst, uint32_t first) {
        settle(inst, first);
        hasFailed_ |= notes.set(inst, first) != TZC_OK;
    }
    // Of what is noted at the instruction from now on.
    void settle(const NUR_Inst* inst, uint32_t first) {
        for (uint32_t i = first; i != NUR_NONE; i = all_[i].next)
            if (const uint32_t level = levelOf(all_[i].copy, inst); level < kMostLevels)
                all_[i].copy = kOwnCopy - level;
    }
    // Other ways may lead to a label, so what is lost in front of one is noted behind the
    // instruction before, if there is any.
    static bool isNotedBehind(const NUR_Inst* previous, const NUR_Inst* next) {
        return previous && isLabel(next);
    }
    void put(uint32_t first, const NUR_Inst* previous, const NUR_Inst* next) {
        if (first == NUR_NONE || !next) return;
        if (isNotedBehind(previous, next)) return append(behind_, previous, first);
        set(inFront_, next, joined(first, inFront_.get(next, NUR_NONE)));
    }

    Notes inFront_, behind_, onWay_;
    Vector<Lost> all_;
    struct Known {
        uint32_t run, change, firstReg, regCount, channels, copiedReg, swizzle, mayBeFrom;
    };
    Set<Known> known_;      // the doubtful ones
    uint32_t changes_ = 0;  // of what these copy
    Set<uint32_t> alwaysRun_;
    Set<const NUR_Inst*> onceInLoop_;
    Set<uint32_t> changedInLoop_;     // registers
    Map<uint32_t, uint32_t> givers_;  // by register, the only one that it may be copied from
    uint32_t keptCount_ = 0;
    uint32_t time_ = 0;
    bool isMoment_ = false;
    bool hasFailed_ = false;
};

}  // namespace tzc
