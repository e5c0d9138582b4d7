// Which code never runs. A RET without a condition ends main, or the function that it stands in,
// unless a jump from before leads past it. What follows of the same function is lost then, and
// behind the end of main whatever lies in no function:
//
//     0  JMP.Z 2, t1.x                                          farthestTarget_ = 2
//     1  RET                ends nothing: the jump leads past it
//     2  RET                ends main                           isMainOver_ = true
//     3  MOV t2, t1         lost: main is over
//     4  function f() {
//     4      RET            ends f, up to its last instruction  lostEnd_ = 6
//     5      MOV t3, t1     lost: it stands before lostEnd_
//     6  }
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// For a walk over all code that follows the ways through it: whether the way goes on behind the
// jump. Its target is entered, and the walk goes back there if no way has come to it before.
bool followJump(const Inst& jump, sl::Scratch<bool>& isEntered, uint32_t& index);

// Follows the walk through the code. On its way it also checks where jumps lead.
class Reach {
  public:
    explicit Reach(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare();

    // Must be shown all instructions but NOPs, in their order. Refuses a jump into a function.
    ztSTATUS goOnTo(const Inst& inst);
    // Whether the last one shown may run. What is lost of a function counts as if it did, unless
    // nothing calls that function.
    bool isAlive() const { return isAlive_; }
    // Whether main has code behind its end.
    bool hasDeadEnd() const { return hasDeadEnd_; }
    // Whether main discards each fragment, which then needs no colour.
    bool discardsAll() const { return discardsAll_; }

  private:
    // These two are for code that may be lost, and for a RET that ends main or a function.
    void goOnInFunction(const Inst& inst, const ztFUNCTION* function, bool isEnd);
    void goOnInMain(const Inst& inst);
    void warnOfLost(const Inst& inst, const char* function);

    ztSTATUS checkTarget(const Inst& jump, uint32_t index);
    bool isInStretch(uint32_t index) const { return index >= stretchStart_ && index < stretchEnd_; }
    void noteJump(const Inst& jump, uint32_t index);
    void warnOfTest(const Inst& jump, std::span<const Inst> loop);
    void warnOfNoStep(const Inst& jump, std::span<const Inst> stretch);
    bool testsTheSame(std::span<const Inst> loop, const Inst& test) const;
    const ztFUNCTION* findFunction(uint32_t index);

    HandedOver& handed_;
    const ztSHADER* shader_;
    uint32_t farthestTarget_ = 0;  // of the jumps so far
    uint32_t lostEnd_ = 0;         // of what stands behind the last end of a function
    bool isMainOver_ = false;
    bool isAlive_ = true;
    bool hasDeadEnd_ = false;
    bool discardsAll_ = false;
    uint32_t looks_ = 0;  // for a `continue` that never ends

    uint32_t exitEnd_ = 0;  // behind the last RET, KILL or CALL, by which a loop may end
    // The code around the last jump in which no function begins or ends.
    uint32_t stretchStart_ = 0, stretchEnd_ = 0;
    const ztFUNCTION* lastFound_ = nullptr;  // most likely the next one too
    // By instruction: whether it stands in a function that nothing calls. Of kernels the chosen one
    // is called by the driver, and the array is empty.
    sl::Scratch<bool> isUncalled_;
};

}  // namespace tzc::tree
