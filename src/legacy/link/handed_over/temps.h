// What the code of a shader does with its temps. One walk notes it, and several checks ask in the
// end.
#pragma once

#include "legacy/link/handed_over/checks.h"
#include "legacy/link/handed_over/temp_numbers.h"

namespace tzc::tree {

// The first instruction that reads a temp before any has written it. That alone is no fault: in a
// loop, a write that stands behind it may run first. So the read also notes its stretch, the code
// from there up to `end`, none of which can run before the read has. When all writers stand in the
// stretch, they come too late:
//
//     0  ADD  t2, t1, 1      reads t1 too early: its stretch goes up to 2
//     1  MOV  t1, 0          the only writer
//
// A CALL reads the function's arguments. The function may stand in front of its caller, so that its
// own read of the argument is noted first. The CALL then takes the place of that read, since it
// runs before. With t1.x as the argument of f, these are the notes after each instruction:
//
//                                components   end   elsewhere
//     f:     0  ADD  t2, t1, 1       x         2
//            1  RET                  x         2
//     main:  2  CALL f               x         4                takes the place of the ADD
//            3  MOV  t1, 0           x         4                in the stretch: too late
//
// In the right order the CALL finds the argument written, and changes nothing:
//
//     main:  2  MOV  t1, 0           x         2        x       behind the stretch of the ADD
//            3  CALL f               x         2        x
struct EarlyRead {
    uint8_t components;  // that it reads, and nothing has written yet; 0 for no such read
    uint8_t elsewhere;   // components that have a writer outside of its stretch
    uint32_t start;      // the reader
    uint32_t end;        // of the stretch; 0 when nobody can say, and so no writer is in it

    void noteWriter(uint32_t index, uint32_t written) {
        if (index >= end) elsewhere |= written;
    }
    // Forgets a read whose stretch ends in front of the call: it may be the called function's own.
    void giveWayTo(uint32_t call) {
        if (end <= call) components = 0;
    }
};

// The notes on one temp. Masks are of components.
struct TempNotes {
    uint8_t written, read;
    uint8_t inKernel;  // that the body of the chosen kernel cannot do without
    uint8_t returned;  // by calls so far
    bool isResult;     // of a call
    EarlyRead early;
    NumberNotes numbers;

    // Components whose writers all come behind their first reader.
    uint8_t writtenTooLate() const { return early.components & written & ~early.elsewhere; }
};

class Temps {
  public:
    explicit Temps(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare() { return notes_.grow(shader_->tempRegCount); }

    // For each instruction that can run, in their order.
    void note(const Inst& inst);

    // All that follows is for the end of the walk. The warnings are in temp_warnings.cpp.

    // Whether an index without an array may have written any temp, so that the notes say nothing.
    bool mayAllBeWritten() const { return mayAllBeWritten_; }
    void warnOfUnwrittenOutput() const;
    void warnOfSwappedLength() const;
    void warnOfUnwrittenArgument() const;
    void warnOfUncalledFunction() const;
    void warnOfUnwrittenResult() const;
    // Adds to the notes what no instruction shows: what callers, functions and the driver write.
    void noteOtherWriters();
    // The rest wants these notes too.
    void warnOfUnwrittenTemp() const;
    void warnOfOutputComponents() const;
    std::span<const TempNotes> notes() const { return {notes_.begin(), notes_.size()}; }

  private:
    sl::TempRange arrayAround(uint32_t temp, const Inst& inst);
    void warnOfSingleElement(const Inst& inst, uint32_t temp);
    bool writesOutput(const Inst& inst) const;
    void noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes);
    void noteWrite(const Inst& inst, const sl::TempUse& use, TempNotes& notes);

    void noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const;
    uint32_t endOfStretch(uint32_t index) const;
    bool isCalledTooLate(uint32_t index, const EarlyRead& early);
    void noteCall(const Inst& call);
    uint32_t resultsIn(uint32_t temp, uint32_t index) const;
    void noteArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument);

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<TempNotes> notes_;
    NumberWalk numbers_{shader_};
    sl::TempRange lastArray_;  // the next index likely leads to the same
    bool isInKernel_ = false;  // the instruction lies in the body of the chosen kernel
    bool mayAllBeWritten_ = false;
    uint32_t searches_ = 0;  // for the calls of functions, each of which goes over all code
    // The last ones of the temps beyond those that the shader has; 0 for none.
    uint32_t readBehind_ = 0, writtenBehind_ = 0;
};

}  // namespace tzc::tree
