// For whoever wants to see each step of a run: called before and after each instruction of the
// evaluator, and before each of the machine.
#pragma once

#include <cstdint>
#include <functional>

class EvalState;
struct McMachine;
struct NUR_Inst;

struct Watch {
    std::function<void(const NUR_Inst*, EvalState&)> source;
    // The other thread is the one that has the group's memory.
    std::function<void(uint32_t pc, const McMachine& thread, const McMachine& group)> machine;
    uint32_t stage = 0;  // of a draw, as bed/program/hardware.h counts them
    uint32_t runs = 0;   // how often the chip has started threads
};
inline Watch currentWatch;
