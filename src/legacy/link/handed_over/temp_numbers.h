// Which kinds of numbers the temps of a shader hold. Temps notes it on its walk over the code, and
// unconverted.cpp warns of what is taken for the other kind.
#pragma once

#include "legacy/link/handed_over/numbers.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {

// Which kinds of numbers a temp gets and gives: masks with a bit for each kind, as of bitOf(). It
// may hold floats here and integers there. What it holds at a read is sure when nothing leads away
// between the last write and the read:
//
//     MUL  t1, t2, t3        the last write: of floats
//     ADD  t4.int, t1, 1     takes them for integers
struct NumberNotes {
    uint8_t writtenAs, readAs;
    uint8_t mistakenAs;  // what it was sure to hold when a read took it for the other kind
    // Whether an index was sure to find an integer that was written as a float, and whether an
    // instruction has the format of integers, so that no index is cut off.
    bool isCutOff, isWhole;
    struct {
        uint8_t components;
        uint8_t writtenAs;
        uint32_t end;  // the instruction behind it; 0 for no write
    } lastWrite;
};

// Makes these notes, instruction by instruction.
class NumberWalk {
  public:
    explicit NumberWalk(const ztSHADER* shader) : shader_(shader) {}

    // What follows is about this instruction.
    void begin(const ztSL_INSTRUCTION& inst);
    void noteRead(sl::Place place, uint32_t components, NumberNotes& notes) const;
    void noteWrite(const sl::TempUse& use, NumberNotes& notes) const;
    // For an index that the maker has surely given.
    void noteIndex(const ztSL_INSTRUCTION& maker, NumberNotes& notes) const;
    // The instruction that surely gave the temp all that this one reads of it; null for none.
    const ztSL_INSTRUCTION* makerOf(uint32_t components, const NumberNotes& notes) const;

  private:
    Numbers numbersLoaded(const ztSL_INSTRUCTION& load);
    bool isIntact(const NumberNotes& notes) const;

    const ztSHADER* shader_;
    const ztSL_INSTRUCTION* inst_ = nullptr;
    uint8_t kindWritten_ = 0;
    uint32_t leapEnd_ = 0;                   // behind the last jump, CALL or RET; 0 for none
    const ztUNIFORM* lastMember_ = nullptr;  // of a block, that a LOAD has found
};

}  // namespace tzc::tree
