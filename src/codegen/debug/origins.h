// What a compile notes of the source, so that a debugger is shown no wrong value: for each line and
// variable, the lines whose assignments reach it (reaching definitions).
#pragma once

#include "codegen/debug/equal_values.h"
#include "codegen/debug/flow.h"
#include "nur/code/questions.h"
#include "support/map.h"
#include "tzc/debuginfo.h"

namespace tzc {

// A set of lines from which a component of a register may have its value. Each component counts
// the lines that assign to it.
using Origins = AnyValue::Word;
constexpr uint32_t kMaxLines = 61;
constexpr Origins kAhead = Origins{1} << kMaxLines;          // of the line's call, which is inlined
constexpr Origins kUnknown = Origins{1} << (kMaxLines + 1);  // some other line
constexpr Origins kUnwritten = AnyValue::kBefore;

inline void mark(Origins& origins, Origins from, bool isCertain) {
    origins = isCertain ? from : origins | from;
}

// Components are numbered register after register, four of each. Behind them, each variable or
// member has a number that stands for the last assignment to any part of it: of an array in a loop,
// the value of an element may come from the right line and yet from the iteration before.
struct DebugValues {
    struct Source {
        uint32_t component, line;
    };

    explicit DebugValues(TZC_MM* mm)
        : statements(mm),
          regs(mm),
          variables(mm),
          channels(mm),
          functions(mm),
          callees(mm),
          owners(mm),
          isInput(mm),
          copies(mm),
          equals(mm),
          lineCounts(mm),
          lines(mm),
          results(mm),
          known(mm) {}

    uint32_t count() const { return NUR_CHANNEL_COUNT * regs.size() + variableCount; }
    uint32_t lastOf(uint32_t number) const {
        return NUR_CHANNEL_COUNT * regs.size() + variables[number];
    }
    // Whether an index may choose the register, by its number, for what is written. A vector goes
    // to no scalar of an array of structures.
    bool mayBeChosen(uint32_t number, uint32_t written) const {
        return written == NUR_ENABLE_XYZW || !(written & ~channels[number]);
    }
    // Whether that may be on the line, which names an array that the register may lie beside.
    bool mayBeChosen(uint32_t number, uint32_t written, uint32_t line) const {
        for (const uint32_t channel : Channels(mayBeChosen(number, written) ? written : 0)) {
            const EqualValues::At at = {NUR_CHANNEL_COUNT * number + channel, line};
            if (equals.assigned.contains(at) || !equals.keeps.get(at)) return true;
        }
        return false;
    }
    bool isTrue(uint32_t component, uint32_t line, Origins origins) const {
        const bool isWritten = origins & ~kUnwritten && !(origins & kUnknown);
        const Origins* allowed = known.find({component, line});
        // A line that assigns to the variable, and stands in a loop, may come before all values.
        if (origins & kUnwritten && lines.contains({component, line})) return false;
        return isWritten && allowed && !(origins & ~(*allowed | kAhead));
    }

    // Whether the instruction's place in the source finds what it does. A jump often has that of a
    // statement; where a block ends, it may have one of its own on the same line.
    bool speaksForLine(const NUR_Inst* inst) const {
        return inst->opcode != NUR_OP_LABEL &&
               (inst->opcode != NUR_OP_JMP || !statements.contains(inst->sourceLocation));
    }

    Set<uint32_t> statements;      // the places that have more than labels and jumps
    Map<uint32_t, uint32_t> regs;  // the registers of variables, and their numbers here
    Vector<uint32_t> variables;    // by the number of a register, the variable it belongs to
    Vector<uint8_t> channels;      // likewise, those that the variable has there
    uint32_t variableCount = 0;
    // Who calls a function. One with several calls is inlined several times, and each copy begins
    // without the values of the copy before it.
    struct Callee {
        uint32_t symbolId;
        uint64_t callers;  // a bit for each function
        uint32_t callCount;
    };
    uint32_t functionOf(uint32_t line) const { return functions.get(line, kMaxFunctions); }
    bool isResult(uint32_t component, uint32_t line) const {
        return results.contains({component, line, kAnyCallee});
    }
    bool isShared(uint32_t function) const {
        return function < kMaxFunctions && callees[function].callCount > 1;
    }
    static constexpr uint32_t kMaxFunctions = 63;
    static constexpr uint32_t kAnyCallee = NUR_NONE;
    Map<uint32_t, uint32_t> functions;  // by line, the function it belongs to
    Vector<Callee> callees;
    static constexpr uint32_t kNobody = UINT32_MAX;
    Vector<uint32_t> owners;  // by variable, the only function that assigns to it

    Vector<uint8_t> isInput;  // by the number of a register; the line of an input is kGiven
    static constexpr uint32_t kGiven = UINT32_MAX - 1;
    Map<uint32_t, uint32_t> copies;  // by the symbol that is copied, the register that gets it
    uint32_t baseReg = NUR_NONE;     // of the memory that registers are spilled to
    EqualValues equals;
    Vector<uint8_t> lineCounts;
    Map<Source, uint32_t> lines;
    struct Result {
        uint32_t component, line, callee;
    };
    Set<Result> results;         // what a line assigns behind a call of that function
    Map<Source, Origins> known;  // every origin that the component may have at the line
};

inline bool hasRegisters(const TZC_DI_SW_LOCATION& location) {
    return location.isRegister && !location.isUniform;
}

}  // namespace tzc
