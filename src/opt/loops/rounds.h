// What full unrolling leaves out of a loop's code: results that nobody reads; in each round those
// that follow from its number, whose readers get immediates; and in all but the first what they
// would compute again. Later passes would find all this too, but each of them would have to go
// through every copy.
//
// What stays gets registers of its own in each copy, so that nobody takes the rounds for dependent.
#pragma once

#include "opt/constants/state.h"
#include "opt/loops/loop.h"

namespace tzc {

class Rounds {
  public:
    explicit Rounds(const TZC_LOOP_OPTS* opts);

    // Looks at the code of the shader as it is now.
    TZC_ERR open();
    // Before any loop is copied, for each of them: its code lies between the two instructions, and
    // nothing tests any more whether it goes on.
    TZC_ERR prepare(const TZC_LOOP_INFO* loop, NUR_Inst* label, NUR_Inst* end, uint32_t rounds);

    // The rounds of a loop begin with the second, and the first comes last.
    void enter(const TZC_LOOP_INFO* loop);
    TZC_ERR start(uint32_t round, bool isLast);
    // The instructions of the round come in their order. For each of the loop's, whether the round
    // can do without; if not, then simplify() for the one that stands for it there. That may be a
    // copy, which then takes registers of the round.
    TZC_ERR visit(NUR_Inst* inst, bool* outIsLeftOut);
    TZC_ERR simplify(const NUR_Inst* original, NUR_Inst* inst);
    TZC_ERR renameRegisters(NUR_Inst* copy);
    // The code between the start of what the loop at hand counts and the loop. The labels to which
    // it jumps no more are added.
    TZC_ERR simplifyAbove(const NUR_Inst* label, Vector<NUR_Inst*>& labels);

  private:
    struct Reg {
        uint32_t place;       // the last straight code that names it, counted from 1
        uint32_t reads;       // sources that name it
        uint32_t writtenIn;   // the last loop that writes it, counted from 1
        uint32_t writeCount;  // in there
        uint32_t round;       // the last one that has given it another name
        NUR_Symbol* name;
        uint8_t defined;  // channels that have been written there
        uint8_t live;     // and that code further down reads
        bool isCarried;   // somebody reads what other code has written
        bool isNumber;    // all reads take one channel, as a value that can be an immediate
        bool isPlain;     // and all operands name it by itself
        bool isShared;    // in there, the first round's value does for all
    };

    // A register channel that a loop changes once in each round, to what follows from the old
    // value.
    struct Carried {
        const TZC_LOOP_INFO* loop;
        NUR_Inst* update;
        uint32_t reg, channel;
        TZC_CPF_CONST start, value;
        uint32_t next;      // once the update has been visited
        uint32_t reads;     // in the loop, and between the start and the loop
        bool isKept;        // somebody needs it in its register after each round
        bool isReadBehind;  // or after the last one
    };

    Reg* recordOf(const NUR_Operand* operand) const;
    void look(NUR_Inst* inst, uint32_t place);
    bool isLocal(const NUR_Operand* dest) const;
    bool isUnread(NUR_Inst* inst) const;
    TZC_ERR clean(NUR_Inst* label, NUR_Inst* end);
    void noteWrites(NUR_Inst* inst);
    bool isChangedInLoop(const NUR_Operand* source) const;
    bool isSameInAllRounds(const TZC_LOOP_INFO* loop, NUR_Inst* inst) const;
    TZC_ERR findCarried(const TZC_LOOP_INFO* loop, NUR_Inst* update, uint32_t rounds);
    bool dependsOnItselfOnly(const NUR_Inst* update) const;
    void findReads(NUR_Inst* inst);
    template <class Visit>
    void forEachAbove(const Carried& carried, const NUR_Inst* label, Visit visit) const;
    Carried* carriedBy(const NUR_Inst* update);
    TZC_ERR startStraightCode();
    TZC_ERR know(const Carried& carried);

    const TZC_LOOP_OPTS* opts_;
    TZC_CPF cpf_;
    Vector<Reg> regs_;
    Vector<Carried> carried_;                // of all loops
    std::span<Carried> ours_;                // of the loop at hand
    Vector<const TZC_LOOP_INFO*> straight_;  // those without jumps in them
    // What the first round computes for all, and whether another round relies on that.
    Map<const NUR_Inst*, bool> shared_;
    uint32_t loopCount_ = 0;
    uint32_t round_ = 0;      // counts those of all loops
    bool isRenamed_ = false;  // each copy gets registers of its own
    bool isFirst_ = false;
    bool isLast_ = false;
};

}  // namespace tzc
