// What a pattern is, and what its predicates and fix-ups see. docs/legacy_generator.md explains the
// rows by this example:
//
//     match(ztSL_MUL, {1, 2, 3}, isFusable),
//     match(ztSL_SUB, {4, 1, 5}, isNoLabel),
//         emit(MC_OP_MAD, {4, 2, 3, -5}),
//
// Numbers name the operands. The MUL is a *producer*, since a later row reads its target: that temp
// is never written, and the sources of the MUL are read through the swizzle of its reader.
//
// The engine keeps the rules that make this safe (match.cpp), so a predicate only chooses. A fix-up
// sees the channels as the ztSL code has them; they move to where the temp lies afterwards.
#pragma once

#include <utility>

#include "legacy/codegen/machine/constants.h"
#include "legacy/codegen/machine/emit.h"
#include "legacy/shader/opcodes.h"

// What a name in the rows stands for. In the example 2, 3 and 5 are sources: they have a sourceRow.
// 1 is the result of a producer, with targetRow 0 and one read. 4 is the result of the pattern,
// with targetRow 1.
struct ztCG_BINDING {
    int8_t sourceRow = -1;  // where it is first read; none for the result of a producer
    uint8_t sourceSlot = 0;
    int8_t targetRow = -1;  // where it is last written
    // Of a producer's result: how often the pattern reads it, and through which swizzle.
    uint8_t readCount = 0;
    uint8_t readSwizzle = 0;
    uint8_t enable = 0;   // the channels that its readers need, or that the scratch register has
    int8_t scratch = -1;  // the register that stands for it, once there is one

    bool isProducersResult() const { return readCount; }
};

namespace tzc::cg {

// Beside the operands 1 to 13. A minus negates a source; in a row that matches, it asks that a
// producer's result is read negated.
enum Reference : int8_t {
    _ = 0,
    // Three scratch registers. The first row that names one says which channels it has: those of
    // the result, x alone, or all. The name's distance from A, B or C is the number of channels, 0
    // for those of the result.
    A = 112,
    A1,
    A4 = 116,
    B,
    B1,
    B4 = 121,
    C,
    C1,
    C4 = 126,
    K,  // a constant that the fix-up places
};

inline constexpr uint32_t kLongestMatch = 6;
inline constexpr uint32_t kOperandReferences = 14;

// An instruction that a predicate is asked about.
struct Site {
    const ztCODEGEN* codegen;
    const ztSL_INSTRUCTION* inst;  // in the canonical code, with its neighbours
    uint32_t index;

    const ztLINKTREE* tree() const { return codegen->tree; }
    uint32_t format() const { return inst->target.format; }
    uint32_t enable() const { return inst->target.enable; }
    uint32_t condition() const { return inst->target.condition; }
    sl::Source source(uint32_t which) const { return sl::sourceOf(*inst, which); }
    Site at(int32_t step) const { return {codegen, inst + step, index + step}; }
};

struct Match;

// A machine instruction that a fix-up finishes.
struct Row {
    ztCODEGEN* codegen;
    const Match* match;
    TZC_MC_INST inst;
    // What the slots read, as ztSL has it; none for a scratch register and for K.
    sl::Source operands[kMcSlotCount] = {};
    uint32_t shift = 0;  // by which the channels have yet to move
    // Whether it gives the pattern's result to its temp, if need be by a move behind it. Other rows
    // write a scratch register, or nothing, as a store does.
    bool givesResult = false;
    bool saturatesResult = false;

    const ztSL_INSTRUCTION& matched(uint32_t row) const;
    const ztSL_INSTRUCTION& first() const { return matched(0); }
    // It has the pattern's result.
    const ztSL_INSTRUCTION& last() const;
    uint32_t format() const { return last().target.format; }
    uint32_t sourceFormat() const { return first().source[0].format; }
    // In dual-16 code: whether the result has 32 bits, and so a register for each thread.
    bool writesPair() const { return givesResult && mcGet(inst, mcField::kDestHighPrecision); }
    void placeChannels() { shiftChannels(inst, std::exchange(shift, 0)); }
};

using Predicate = bool (*)(const Site&);
using Fixup = ztSTATUS (*)(Row&);
// What a fix-up answers when the instruction before has taken over its work.
inline constexpr ztSTATUS kMerged = ztSTATUS_TRUE;

}  // namespace tzc::cg

struct ztCG_PATTERN_ROW {
    // Counts down to 1 over the rows that match, and up to -1 over those that emit: 2 1 -1 in the
    // example.
    int8_t index;
    uint8_t opcode;
    int8_t dest;
    int8_t sources[kMcSlotCount];
    int8_t sampler;
    union {
        tzc::cg::Predicate predicate;
        tzc::cg::Fixup fixup;
    };
};

// The patterns that start with an opcode, the best first.
std::span<const ztCG_PATTERN_ROW> _ztCG_Patterns(uint32_t opcode);

namespace tzc::cg {

struct Match {
    const ztCG_PATTERN_ROW* pattern;
    uint32_t first;
    uint32_t count;
    ztSL_INSTRUCTION code[kLongestMatch];  // copies, in the channels of the result
    ztCG_BINDING operands[kOperandReferences];
    ztCG_BINDING scratch[3];

    std::span<const ztCG_PATTERN_ROW> emitRows() const {
        return {pattern + count, static_cast<size_t>(-pattern[count].index)};
    }
    const ztSL_INSTRUCTION& last() const { return code[count - 1]; }
    sl::Source sourceOf(const ztCG_BINDING& binding) const {
        return sl::sourceOf(code[binding.sourceRow], binding.sourceSlot);
    }
};

inline const ztSL_INSTRUCTION& Row::matched(uint32_t row) const {
    return match->code[row];
}
inline const ztSL_INSTRUCTION& Row::last() const {
    return match->last();
}

// The instruction in the one form that patterns know. One whose formats they cannot compute in gets
// an opcode that has none.
ztSL_INSTRUCTION canonical(const ztCODEGEN* codegen, uint32_t index);
// The first pattern that takes the code at the site; false when there is none.
bool findMatch(const Site& site, Match* match);
ztSTATUS emitMatch(ztCODEGEN* codegen, Match& match);

// The first temp of the array or pair that a source or target lies in.
template <class Operand>
uint32_t runOf(const ztLINKTREE* tree, const Operand& operand) {
    return tree->tempArray[operand.number() + (operand.isIndexed() ? 0 : operand.offset())]
        .runStart;
}
uint32_t machineCondition(uint32_t condition);
// Null when the source is no uniform or sampler number that the shader has.
const ztUNIFORM* samplerOf(const ztSHADER* shader, const sl::Source& source);
bool isCubeArray(const ztUNIFORM* sampler);

}  // namespace tzc::cg

// Whether a constant source of the instruction may become an immediate.
bool _ztCG_CanUseImmediate(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& inst);
