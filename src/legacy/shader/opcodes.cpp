// The opcode table, and the pairs of instructions that are one operation.
#include "legacy/shader/opcodes.h"

#include "legacy/shader/operand.h"

namespace tzc::sl {

// The rows follow the order of opcodes.inc, and the unknown opcode comes behind them. With a full
// list it lies at ztSL_OPCODE_COUNT. A list that is too short would still compile, and leave
// zeroed rows at the end.
const OpcodeInfo kOpcodeInfo[ztSL_OPCODE_COUNT + 1] = {
#define OPCODE(name, dumpName, role, shown, counted, rule, sources, flags) \
    {#name, dumpName, Role::role, shown, counted, PrecisionRule::rule, sources, flags},
#include "legacy/shader/opcodes.inc"
#undef OPCODE
    {"?", "?", Role::Unused, false, false, PrecisionRule::None, 0, kSideEffect},
};

namespace {

bool isBitRange(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_BITRANGE || inst.opcode == ztSL_BITRANGE1;
}

bool readsTargetOf(const Source& source, const ztSL_INSTRUCTION& writer) {
    return source.kind == ztSL_KIND_TEMP && source.index == writer.target.index;
}

bool arePartners(const ztSL_INSTRUCTION& first, const ztSL_INSTRUCTION& second) {
    switch (first.opcode) {
        case ztSL_SET:
        case ztSL_CMP:
            return isSelectPair(first, second);
        case ztSL_LOAD:
            // A load belongs to the atomic only if that reads the very temp the load has written.
            return hasFlag(second, kAtomic) && readsTargetOf(sourceOf(second, 0), first);
        case ztSL_IMAGE_SAMPLER:
            return hasFlag(second, kImageAccess);
        case ztSL_BITRANGE:
        case ztSL_BITRANGE1:
            return second.opcode == ztSL_BITEXTRACT || second.opcode == ztSL_BITINSERT;
        case ztSL_FMA_MUL:
            return second.opcode == ztSL_FMA_ADD;
        case ztSL_ARCTRIG0:
            return second.opcode == ztSL_ARCTRIG1;
        case ztSL_CMAD:
        case ztSL_CMADCJ:
            return second.opcode == first.opcode;
        case ztSL_PARAM_CHAIN:
            return second.opcode == ztSL_INTRINSIC || second.opcode == ztSL_INTRINSIC_ST;
        default:
            return hasFlag(first, kTextureModifier) && hasFlag(second, kTextureLoad | kImageAccess);
    }
}

// Spares most instructions the question. Must name every opener that arePartners() knows.
bool mayOpenGroup(const ztSL_INSTRUCTION& inst) {
    switch (inst.opcode) {
        case ztSL_SET:
        case ztSL_CMP:
        case ztSL_LOAD:
        case ztSL_IMAGE_SAMPLER:
        case ztSL_BITRANGE:
        case ztSL_BITRANGE1:
        case ztSL_FMA_MUL:
        case ztSL_ARCTRIG0:
        case ztSL_CMAD:
        case ztSL_CMADCJ:
        case ztSL_PARAM_CHAIN:
            return true;
        default:
            return hasFlag(inst, kTextureModifier);
    }
}

// What may stand between an instruction and its partner.
bool liesBetween(const ztSL_INSTRUCTION& first, const ztSL_INSTRUCTION& inst) {
    if (isBitRange(first)) return inst.opcode == ztSL_LOAD;  // of what the partner reads
    // A chain may have several links, so each further one keeps the group open until the intrinsic
    // comes.
    if (first.opcode == ztSL_PARAM_CHAIN) return inst.opcode == ztSL_PARAM_CHAIN;
    return hasFlag(first, kTextureModifier) && hasFlag(inst, kTextureModifier);
}

}  // namespace

// Both must write the same target and test the same first source, so that together they choose one
// of two values. The order matters for SET, where Z has to come before NZ.
bool isSelectPair(const ztSL_INSTRUCTION& first, const ztSL_INSTRUCTION& second) {
    if (first.opcode != ztSL_SET && first.opcode != ztSL_CMP) return false;
    if (second.opcode != first.opcode || second.target.index != first.target.index ||
        second.target.indexMode != first.target.indexMode ||
        second.targetIndexReg != first.targetIndexReg ||
        !readsSame(sourceOf(first, 0), sourceOf(second, 0)))
        return false;
    const uint32_t condition = first.target.condition;
    if (first.opcode == ztSL_SET)
        return condition == ztSL_COND_Z && second.target.condition == ztSL_COND_NZ;
    // Here both halves carry the same condition, so this must be asked before the test for inverse
    // ones.
    if (isMsbTest(condition)) return second.target.condition == condition;
    uint32_t inverse;
    return isZeroTest(condition) && ztSL_InvertCondition(condition, &inverse) &&
           second.target.condition == inverse;
}

// Has to see the instructions in order, as it remembers the opener between calls. True means that
// the instruction belongs to the group of the one before it.
bool GroupScanner::continues(const ztSL_INSTRUCTION& inst) {
    if (opener_.opcode != ztSL_NOP) {
        if (liesBetween(opener_, inst)) return true;
        const bool isPartner = arePartners(opener_, inst);
        // The opener is spent whether or not the partner came. A partner returns before it could
        // open a group itself, so four CMAD in a row give false, true, false, true: two pairs.
        opener_.opcode = ztSL_NOP;
        if (isPartner) return true;
    }
    if (mayOpenGroup(inst)) opener_ = inst;
    return false;
}

// Returns the index behind the group, or first + 1 for a lone instruction. `first` must be a valid
// index and begin a group, since a new scanner knows nothing of earlier openers. BITRANGE at 4,
// LOAD at 5 and BITEXTRACT at 6 give 7.
uint32_t groupEnd(std::span<const ztSL_INSTRUCTION> code, uint32_t first) {
    GroupScanner scanner;
    // This call only stores a possible opener; with no earlier one its answer is false.
    scanner.continues(code[first]);
    uint32_t end = first + 1;
    while (end < code.size() && scanner.continues(code[end])) ++end;
    return end;
}

}  // namespace tzc::sl

// Works in both directions: NE gives EQ, and EQ gives NE. A condition outside the table returns 0
// and leaves *inverse unwritten, so callers must look at the result first. A null `inverse` just
// asks whether there is one.
uint32_t ztSL_InvertCondition(uint32_t condition, uint32_t* inverse) {
    static constexpr uint32_t kPairs[][2] = {
        {ztSL_COND_NE, ztSL_COND_EQ}, {ztSL_COND_LE, ztSL_COND_G},   {ztSL_COND_L, ztSL_COND_GE},
        {ztSL_COND_NZ, ztSL_COND_Z},  {ztSL_COND_GEZ, ztSL_COND_LZ}, {ztSL_COND_GZ, ztSL_COND_LEZ},
    };
    for (const auto& [one, other] : kPairs) {
        if (condition != one && condition != other) continue;
        if (inverse) *inverse = condition == one ? other : one;
        return 1;
    }
    return 0;
}
