// What the code of a shader does with its temps. One walk notes it, and several checks ask in the
// end.
#pragma once

#include "legacy/link/handed_over/checks.h"
#include "legacy/link/handed_over/temp_numbers.h"

namespace tzc::tree {

class EarlyReads;  // see early_reads.h

// The notes on one temp. Masks are of components.
struct TempNotes {
    uint8_t written, read;
    uint8_t writtenAgain;  // by a second instruction, which does not depend on what the first wrote
    uint8_t empty;         // got no more than copies of a temp without a value
    uint8_t needed;  // read by more than a copy or sum, which may be in vain: see needCopied()
    // What is surely read of what the instruction at hand writes: see needCopied(). It counts in
    // one stretch of code alone.
    uint8_t awaited;
    uint32_t awaitedIn;
    bool isTaken;              // in the body of a kernel, by more than a copy or a choice
    bool isResult;             // of a call
    bool isIndexed;            // an index leads from here on to what is read
    const Inst* numberedLoad;  // takes the number of its texture from here
    NumberNotes numbers;
};

// The components that an instruction reads of a temp, and those that it writes.
uint32_t componentsTaken(const ztSHADER* shader, const Inst& inst, const sl::TempUse& use);
uint32_t componentsGiven(const Inst& inst, const sl::TempUse& use);

class Temps {
  public:
    explicit Temps(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare() { return notes_.grow(shader_->tempRegCount); }

    // For each instruction that can run, in their order, with its temps.
    void note(const Inst& inst, const sl::TempUses& uses);

    // All that follows is for the end of the walk. The warnings are in temp_warnings.cpp.

    // Whether an index without an array may have written any temp, so that the notes say nothing.
    bool mayAllBeWritten() const { return mayAllBeWritten_; }
    // Completes what the notes say is needed.
    void needCopied();
    void warnOfUnwrittenOutput() const;
    void warnOfSwappedLength() const;
    void warnOfUnwrittenArgument() const;
    void warnOfNarrowArgument() const;
    void warnOfUncalledFunction() const;
    void warnOfUnwrittenResult() const;
    // Adds to the notes what no instruction shows: what callers, functions and the driver write.
    void noteOtherWriters();
    // The rest wants these notes too.
    void warnOfUnwrittenTemp(const EarlyReads& earlyReads) const;
    void warnOfOutputComponents() const;
    std::span<const TempNotes> notes() const { return {notes_.begin(), notes_.size()}; }

  private:
    bool areUnwritten(const sl::TempRange& temps) const;
    bool isToldLater(const ztVARIABLE* variable) const;
    sl::TempRange arrayAround(uint32_t temp, const Inst& inst);
    void warnOfSingleElement(const Inst& inst, uint32_t temp);
    void noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes);
    void noteWrite(const Inst& inst, const sl::TempUses& uses, const sl::TempUse& use,
                   TempNotes& notes);
    uint32_t neededOf(const Inst& inst, uint32_t stretch) const;
    bool isHandedOn(const Inst& inst) const;
    void takeCopied();
    void noteEmptyCopy(const Inst& inst);
    void needSources(const Inst& inst, uint32_t stretch);
    uint32_t readOnFrom(uint32_t temp, const Inst& reader) const;
    void noteResults(const Inst& call);
    uint32_t readBeyond(const ztFUNCTION* function, const ztFUNCTION_ARGUMENT& argument) const;
    uint32_t handedOver(const ztFUNCTION* routine, uint32_t temp) const;

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<TempNotes> notes_;
    NumberWalk numbers_{shader_};
    sl::TempRange lastArray_;  // the next index likely leads to the same
    bool isInKernel_ = false;  // the instruction lies in the body of the chosen kernel
    bool mayAllBeWritten_ = false;
    // The last ones of the temps beyond those that the shader has; 0 for none.
    uint32_t readBehind_ = 0, writtenBehind_ = 0;
};

}  // namespace tzc::tree
