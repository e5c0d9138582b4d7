// The passes of the legacy optimiser, and the questions that they share. A pass gives a failure, or
// kChanged when it has changed something and 0 when not. Two of them never report a change.
#pragma once

#include <optional>

#include "legacy/opt/flow/upkeep.h"

// ---- values

// Deletes what no result depends on, and what no way leads to. Reports no change.
ztSTATUS ztOpt_RemoveDeadCode(ztOPTIMIZER* optimizer);
// `ADD t, a, b; MOV u, t` becomes `ADD u, a, b`, and readers of a copy read what was copied.
ztSTATUS ztOpt_OptimizeMOVInstructions(ztOPTIMIZER* optimizer);
// `MOV t.x, 1; MOV t.y, 2; MOV u, t` becomes `MOV u.x, 1; MOV u.y, 2` (constant_vectors.cpp).
ztSTATUS ztOpt_OptimizeConstantAssignment(ztOPTIMIZER* optimizer);
// `MOV t, 2; MUL u, t, 3` becomes `MOV u, 6`.
ztSTATUS ztOpt_PropagateConstants(ztOPTIMIZER* optimizer);
// A function sets an argument itself that is the same constant in all calls.
ztSTATUS ztOpt_PropagateArgumentConstants(ztOPTIMIZER* optimizer);
// What depends on uniforms alone is left to the driver.
ztSTATUS ztOpt_CollectLoadTimeConstants(ztOPTIMIZER* optimizer);
// What may be read before it is written starts at 0.
ztSTATUS ztOpt_ZeroUninitializedVariables(ztOPTIMIZER* optimizer);
// Gives the temps of a fragment shader their precisions. Reports no change.
ztSTATUS ztOpt_UpdatePrecision(ztOPTIMIZER* optimizer);

// ---- functions

ztSTATUS ztOpt_InlineFunctions(ztOPTIMIZER* optimizer);
ztSTATUS ztOpt_InlineDeepCallStacks(ztOPTIMIZER* optimizer);
// Inlines only what the chip's call stack cannot hold.
ztSTATUS ztOpt_FitCallStack(ztOPTIMIZER* optimizer);

// ---- jumps

// Decides the jumps whose operands are known (jumps.cpp).
ztSTATUS ztOpt_RemoveRedundantChecks(ztOPTIMIZER* optimizer);
// Up to four like jumps in a row become one that compares vectors (jumps.cpp).
ztSTATUS ztOpt_MergeBranches(ztOPTIMIZER* optimizer);
// Makes a loop of a long row of loads whose values go into one result, such as a sum.
ztSTATUS ztOpt_RerollLoops(ztOPTIMIZER* optimizer);
// Deletes what no way leads to by the present data flow, and the jumps that skip nothing. Says
// whether there were such jumps.
bool ztOpt_RemoveUnreachableCode(ztOPT_FUNCTION* function);

// ---- places of instructions, for the legacy code generator

// Puts a product right before the sum that reads it, for a MAD (placement.cpp).
ztSTATUS ztOpt_OptimizeMADD(ztOPTIMIZER* optimizer);
// `MOV t.x, a.x` and a later `MOV t.y, a.y` become `MOV t.xy, a.xy` (placement.cpp).
ztSTATUS ztOpt_MergeVectorInstructions(ztOPTIMIZER* optimizer);
// Computes behind a jump what is only read there (placement.cpp).
ztSTATUS ztOpt_MoveDefinitionBeforeUser(ztOPTIMIZER* optimizer);
// Puts what reads a loaded value in front of the next LOAD.
ztSTATUS ztOpt_MoveLoadUsers(ztOPTIMIZER* optimizer);
// Repeats texture loads and splits products, where options ask for it (patches.cpp).
ztSTATUS ztOpt_PatchTexld(ztOPTIMIZER* optimizer);

namespace tzc::sl::opt {

// Changes no code: sets ztSHADER::positionZFromW, which drivers read.
ztSTATUS notePositionZ(ztOPTIMIZER* optimizer);

// Several passes leave such a shader alone.
inline bool isHuge(const ztOPTIMIZER* optimizer) {
    return codeOf(optimizer->shader).size() > 5000 && optimizer->jumpCount > 600;
}
// So that a pass without work builds no data flow.
template <class Predicate>
uint32_t countCodes(const ztOPTIMIZER* optimizer, Predicate holds) {
    uint32_t count = 0;
    for (const ztOPT_FUNCTION* function : optimizer->calleesFirst)
        for (const ztOPT_CODE* code : Chain(function->firstCode)) count += holds(code->instruction);
    return count;
}
inline uint32_t countCodes(const ztOPTIMIZER* optimizer, ztSL_OPCODE opcode) {
    return countCodes(optimizer, [=](const auto& inst) { return inst.opcode == opcode; });
}
inline bool keepsResults(const ztOPTIMIZER* optimizer) {
    return optimizer->shader->flags & ztSHADER_FLAG_KEEP_RESULTS;
}
// The passes behind the conversion do the work, with the debug information in mind.
inline bool leavesResultsToNur(const ztOPTIMIZER* optimizer) {
    return keepsResults(optimizer) && optimizer->usesFullLinker &&
           ztSHADER_GoNURPass(optimizer->shader);
}

constexpr bool isWord(uint32_t format) {
    return format <= ztSL_UINT;
}
// Each operand is one register of whole components.
inline bool hasPlainRegisters(const ztSL_INSTRUCTION& inst) {
    const auto isWide = [](const auto& word) { return isLong(word.format) || word.packedCount; };
    return inst.opcode != ztSL_COPY && !isWide(inst.target) && !isWide(inst.source[0]) &&
           !isWide(inst.source[1]);
}
// A MOV that changes no bit, but for the modifiers of its source.
inline bool isMove(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_MOV && !inst.saturate && !inst.rounding && hasPlainRegisters(inst) &&
           inst.target.format == inst.source[0].format;
}
inline bool isCopy(const ztSL_INSTRUCTION& inst) {
    return isMove(inst) && !sourceOf(inst, 0).hasModifier();
}
template <class Operand>
bool isDirect(const Operand& operand) {
    return !operand.isIndexed() && !operand.offset();
}
// It writes the temp that it names, and nothing else.
inline bool hasPlainTarget(const ztOPTIMIZER* optimizer, const ztSL_INSTRUCTION& inst) {
    return roleOf(inst) == Role::Written && hasPlainRegisters(inst) && isDirect(targetOf(inst)) &&
           !optimizer->tempArray[inst.target.index].isInArray;
}
inline bool isInGroup(const ztOPT_CODE* code) {
    return code->joinsPrevious || (code->next && code->next->joinsPrevious);
}
// Its result depends on its operands alone, wherever it stands.
inline bool isMovable(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    return hasPlainTarget(optimizer, code->instruction) && !isInGroup(code) &&
           !hasFlag(code->instruction,
                    kReadsMemory | kWritesMemory | kSideEffect | kDerivative | kTextureLoad) &&
           code->instruction.source[0].kind != ztSL_KIND_OUTPUT &&
           code->instruction.source[1].kind != ztSL_KIND_OUTPUT;
}
inline bool namesTemp(const ztSL_INSTRUCTION& inst, uint32_t temp) {
    return std::ranges::any_of(tempsOf(inst), [&](const TempUse& use) {
        return use.temp == temp || use.temp + use.offset == temp;
    });
}
inline bool ztOpt_IsIdentitySwizzle(uint32_t swizzle, uint32_t enable) {
    for (uint32_t position = 0; position < 4; ++position)
        if (enable >> position & 1 && componentAt(swizzle, position) != position) return false;
    return true;
}
constexpr uint32_t ztOpt_SetSwizzleComponent(uint32_t swizzle, uint32_t position,
                                             uint32_t component) {
    return (swizzle & ~(3u << 2 * position)) | component << 2 * position;
}
inline Place placeOfSource(uint32_t which) {
    return which ? Place::Source1 : Place::Source0;
}
inline Place placeOfIndex(uint32_t which) {
    return which ? Place::Source1Index : Place::Source0Index;
}

// Whether a conditional JMP is taken; nothing when that is not known.
std::optional<bool> isTaken(const ztOPTIMIZER* optimizer, const ztOPT_CODE* jump);

// Refuses what would read the target of the code, as no code here does (optimizer.h), or of its
// group, and what would make or part a group. Both halves of a select get a new source 0 together,
// through the first.
bool tryReplaceSource(ztOPT_CODE* code, uint32_t which, const Source& source);

// This is for a pass that walks the codes by id and asks what lies between an earlier one and the
// present.
class History {
  public:
    explicit History(const ztOPTIMIZER* optimizer) : optimizer_(optimizer) {}
    ztSTATUS prepare() { return cells_.grow(optimizer_->tempArray.size()); }

    // Call it when the walk leaves the code.
    void pass(const ztOPT_CODE* code);
    void noteWrite(uint32_t cell, const ztOPT_CODE* code) { cells_[cell].written = code->id + 1; }

    // No label, jump, call or emit lies between them.
    bool ztOpt_IsInSameStraightLine(const ztOPT_CODE* earlier, const ztOPT_CODE* code) const {
        return earlier->flow.block == code->flow.block && earlier->id < code->id &&
               lastCall_ <= earlier->id;
    }
    // Whether the cell was written between the earlier code and the present one.
    bool ztOpt_IsTempWrittenBetween(uint32_t cell, const ztOPT_CODE* earlier) const {
        return cells_[cell].written > earlier->id + 1;
    }
    bool isTouchedAfter(uint32_t cell, const ztOPT_CODE* earlier) const {
        return ztOpt_IsTempWrittenBetween(cell, earlier) || cells_[cell].read > earlier->id + 1;
    }
    // Whether something that the instruction reads was written behind `earlier`. Each of its
    // operands must be one register.
    bool ztOpt_IsOperandRedefined(const ztSL_INSTRUCTION& inst, const ztOPT_CODE* earlier) const;

  private:
    struct Cell {
        uint32_t read;  // an id, from 1
        uint32_t written;
    };
    const ztOPTIMIZER* optimizer_;
    Scratch<Cell> cells_;
    uint32_t lastCall_ = 0;
};

}  // namespace tzc::sl::opt
