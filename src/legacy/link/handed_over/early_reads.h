// Which temps are read too early: nothing has written them yet, and all that does comes later.
//
//     0  ADD  t2, t1, 1      reads t1 too early
//     1  MOV  t1, 0          the only writer: late
//
// In a loop, a writer that stands behind the read may run first, and then is in time. So each read
// has a stretch: the code from there on that cannot run before the read has. Writers are late in
// the stretch, and in the tail behind all loops around the read; they are in time anywhere else.
// findStretch() has an example.
//
// A function runs where its CALLs stand, wherever its own code is. So main is gone over first, and
// the functions follow. Here f only writes t5, and g needs t6 as an argument:
//
//     MUL  t1, t5, 2     reads t5 too early
//     CALL f             late, and so is what f writes
//     CALL g             reads t6 too early
//     MOV  t6, 0         late
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

class EarlyReads {
  public:
    explicit EarlyReads(const ztSHADER* shader) : shader_(shader) {}
    ztSTATUS prepare() { return notes_.grow(shader_->tempRegCount); }

    // For each instruction that can run, in their order, with its temps. Leaves functions for
    // later.
    ztSTATUS note(const Inst& inst, const sl::TempUses& uses);
    // At the end of the walk. Goes over their code a second time.
    void noteFunctions();
    // The components of a temp that are read too early, once the functions are noted.
    uint32_t componentsIn(uint32_t temp) const {
        const Notes& notes = notes_[temp];
        return notes.read & notes.late & ~notes.inTime;
    }
    const Inst& readerOf(uint32_t temp) const { return shader_->code[notes_[temp].start]; }

  private:
    // Masks are of components.
    struct Notes {
        uint8_t read;            // by the first reader that found them unwritten; 0 for none so far
        uint8_t inTime, late;    // written so
        uint8_t neededByCallee;  // what firstRead() says of `callee`, which was asked last
        uint32_t start, end;     // the stretch of that reader; no end if nobody knows it
        uint32_t tail, tailEnd;  // none if both are 0
        const ztFUNCTION* callee;
    };
    // The code of a function, or of main between two functions.
    struct Body {
        const ztFUNCTION* function;  // null for main
        uint32_t start, end;
    };
    struct Call {
        uint32_t index;
        const ztFUNCTION* callee;
    };

    Body bodyAt(uint32_t index) const;
    void noteFunction(const ztFUNCTION* function);
    void noteTemps(const Inst& inst, const sl::TempUses& uses);
    void noteArguments(const Inst& call);
    uint32_t firstRead(const ztFUNCTION* function, uint32_t temp) const;
    uint32_t readByCallee(const Inst& call, uint32_t temp) const;
    uint32_t readBehind(const Inst& move) const;
    void noteRead(const Inst& inst, uint32_t components, bool isCopied, Notes& notes);
    void noteWrite(const Inst& inst, uint32_t components, Notes& notes) const;
    void findStretch(uint32_t index, Notes& notes) const;

    const ztSHADER* shader_;
    sl::Scratch<Notes> notes_;  // by temp
    sl::Scratch<Call> calls_;
    uint32_t stretchCount_ = 0;
    Body body_ = {};  // around the instruction
    // From the first CALL of the function around it up to behind the last. Empty in main.
    uint32_t firstCall_ = 0, callsEnd_ = 0;
    sl::TempRange lastArray_;  // the next index likely leads to the same
};

}  // namespace tzc::tree
