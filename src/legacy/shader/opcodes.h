// What each ztSL opcode does with its target and with memory, and which instructions belong
// together. Everything that moves, drops or renumbers instructions asks here.
#pragma once

#include <span>

#include "tzc/legacy/instruction.h"

namespace tzc::sl {

// What the target of an instruction is.
enum class Role : uint8_t {
    Unused,
    Written,
    Read,     // the value that is stored
    Updated,  // read, and perhaps written
    Named,    // gives enable and format, or repeats the partner's target; the temp is not touched
    Jump,     // a label or an instruction
};

// Where the precision of a result comes from.
enum class PrecisionRule : uint8_t {
    None,
    Higher,  // of the two sources
    Source0,
    Source1,
    High,
    Medium,
    Low
};

enum OpcodeFlag : uint16_t {
    kPerComponent = 1 << 0,  // component c comes from position c of the sources alone
    kReadsMemory = 1 << 1,
    kWritesMemory = 1 << 2,  // or orders it
    kSideEffect = 1 << 3,    // needed also when nobody reads a result
    kAtomic = 1 << 4,
    kTextureLoad = 1 << 5,
    kTextureModifier = 1 << 6,
    kImageAccess = 1 << 7,
    kDerivative = 1 << 8,  // may look at the neighbouring fragments
};

struct OpcodeInfo {
    const char* name;
    const char* dumpName;
    Role role;
    bool dumpShowsTarget;
    bool targetCountsAsTemp;  // for ztSHADER_GetTempCount
    PrecisionRule precisionRule;
    uint8_t sourceCount;  // that it cannot do without, whatever its condition
    uint16_t flags;
};

// The last row stands for every number that is no opcode.
extern const OpcodeInfo kOpcodeInfo[ztSL_OPCODE_COUNT + 1];

inline const OpcodeInfo& opcodeInfo(uint32_t opcode) {
    return kOpcodeInfo[opcode < ztSL_OPCODE_COUNT ? opcode : uint32_t{ztSL_OPCODE_COUNT}];
}
inline Role roleOf(const ztSL_INSTRUCTION& inst) {
    return opcodeInfo(inst.opcode).role;
}
// Any of the flags.
inline bool hasFlag(const ztSL_INSTRUCTION& inst, uint32_t flags) {
    return opcodeInfo(inst.opcode).flags & flags;
}
inline bool targetIsTemp(const ztSL_INSTRUCTION& inst) {
    return roleOf(inst) != Role::Unused && roleOf(inst) != Role::Jump;
}
// JMP or JMP_ANY.
inline bool isJump(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_JMP || inst.opcode == ztSL_JMP_ANY;
}
inline bool isGoto(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_JMP && inst.target.condition == ztSL_ALWAYS;
}
// Whether the second source is the number of a vertex, an integer.
inline bool namesVertex(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_ATTR_LD || inst.opcode == ztSL_ATTR_ST;
}
inline bool isDotProduct(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_DP2 || inst.opcode == ztSL_DP3 || inst.opcode == ztSL_DP4;
}
// Whether it computes with its sources in the format of the target.
inline bool isArithmetic(const ztSL_INSTRUCTION& inst) {
    switch (inst.opcode) {
        case ztSL_ADD:
        case ztSL_SUB:
        case ztSL_MUL:
        case ztSL_DIV:
        case ztSL_MOD:
        case ztSL_MIN:
        case ztSL_MAX:
        case ztSL_ADDSAT:
        case ztSL_SUBSAT:
        case ztSL_MULSAT:
        case ztSL_MULHI:
        case ztSL_CLAMP0MAX:
        case ztSL_FMA_MUL:
        case ztSL_FMA_ADD:
            return true;
        default:
            return false;
    }
}

inline bool isZeroTest(uint32_t condition) {
    return condition >= ztSL_COND_NZ && condition <= ztSL_COND_LZ;
}
inline bool isMsbTest(uint32_t condition) {
    return condition >= ztSL_COND_ALLMSB && condition <= ztSL_COND_SELMSB;
}

// Two SETs or CMPs of which the second follows the first, and which are one select: the first gives
// its source 1 where its condition holds, and the second its own elsewhere.
bool isSelectPair(const ztSL_INSTRUCTION& first, const ztSL_INSTRUCTION& second);

// A group is a run of instructions that only mean something side by side, such as a texture
// modifier and its load. It is moved or deleted whole, and nothing is put inside it. The scanner is
// shown the instructions in order, from the first of a group on.
class GroupScanner {
  public:
    // Whether the instruction belongs to the one before it.
    bool continues(const ztSL_INSTRUCTION& inst);

  private:
    ztSL_INSTRUCTION opener_{};  // of the group that still waits for a partner; else a NOP
};

// The index behind the group, or the single instruction, that starts at `first`.
uint32_t groupEnd(std::span<const ztSL_INSTRUCTION> code, uint32_t first);

}  // namespace tzc::sl

// Whether there is a condition that holds exactly when this one does not, and which.
extern "C" uint32_t ztSL_InvertCondition(uint32_t condition, uint32_t* inverse);
