// What the code of a shader does with its temps. One walk notes it, and several checks ask in the
// end.
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// The notes on one temp. Masks are of components, and `...As` has a bit for each kind of numbers.
//
// To read a temp before it is written is odd, but in a loop the write may run first all the same.
// So the first read notes `end`, up to which nothing can run before it. If all writers stand
// between the two, the read came too early:
//
//     ADD  t2, t1, 1      the first read of t1
//     MOV  t1, 0          its only writer
//
// A temp may hold floats here and integers there. What it holds at a read is sure where nothing
// leads away between the two:
//
//     MUL  t1, t2, t3     the last write: of floats
//     ADD  t4.int, t1, 1  takes them for integers
struct TempNotes {
    uint8_t written, read;
    uint8_t writtenAs, readAs;
    uint8_t early;       // whose first reader runs before the writers up to `end`
    uint8_t elsewhere;   // that have other writers
    uint8_t inKernel;    // that the body of the chosen kernel cannot do without
    uint8_t lastMask;    // of the last write
    uint8_t lastAs;      // of the last write
    uint8_t mistakenAs;  // what the temp held when it was taken for the other kind
    bool isResult;       // of a call
    uint32_t end;
    uint32_t lastEnd;  // behind the last write

    // Components whose writers all come behind their first reader.
    uint8_t writtenTooLate() const { return early & written & ~elsewhere; }
};

class Temps {
  public:
    explicit Temps(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare() { return notes_.grow(shader_->tempRegCount); }

    // For each instruction that can run, in their order.
    void note(const Inst& inst);

    // All that follows is for the end of the walk.

    // Whether an index without an array may have written any temp, so that the notes say nothing.
    bool mayAllBeWritten() const { return mayAllBeWritten_; }
    void warnOfUnwrittenOutput() const;
    void warnOfUnwrittenArgument() const;
    void warnOfUncalledFunction() const;
    // Adds to the notes what no instruction shows: what callers, functions and the driver write.
    void noteOtherWriters();
    // The rest wants these notes too.
    void warnOfUnwrittenTemp() const;
    void warnOfOutputComponents() const;
    std::span<const TempNotes> notes() const { return {notes_.begin(), notes_.size()}; }

  private:
    void noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes);
    void noteWrite(const Inst& inst, const sl::TempUse& use, uint8_t kind, TempNotes& notes);
    void noteCall(const Inst& call);
    void noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const;
    bool isSureToHold(const TempNotes& notes, uint32_t components, uint32_t index) const;
    uint32_t endOfStretch(uint32_t index) const;
    sl::TempRange arrayAround(uint32_t temp, const Inst& inst);
    void noteArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument);

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<TempNotes> notes_;
    sl::TempRange lastArray_;  // the next index likely leads to the same
    uint32_t leapEnd_ = 0;     // behind the last jump, CALL or RET
    bool isInKernel_ = false;  // the instruction lies in the body of the chosen kernel
    bool mayAllBeWritten_ = false;
    // The last ones of the temps beyond those that the shader has; 0 for none.
    uint32_t readBehind_ = 0, writtenBehind_ = 0;
};

}  // namespace tzc::tree
