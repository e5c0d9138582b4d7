// Which instructions, and which forms of them, only some chips have.
#include <algorithm>
#include <bit>

#include "bed/machine/runner.h"
#include "codegen/mcode/fields.h"

namespace {

// Decides whether the chip described by the machine's caps could run the instruction just decoded
// into inst_. requireFeatures is called at the start of each step: it looks the opcode up in the
// tables of needs, lets requireWidth judge integer operations, and then checks conditions, offsets
// and operands. requireMarkBefore is asked separately, once a branch is taken. A refusal is a
// thrown McError, which McRunner::advance turns into the failure of the thread.
struct Need {
    std::initializer_list<uint32_t> opcodes;
    std::initializer_list<uint32_t> features;  // any of them will do
};

// An opcode may stand in several rows and must then satisfy each of them: MC_OP_IMG_ADDR_3D needs
// both TZC_HW_EXTENDED_INSTS and TZC_HW_IMAGE_INSTS. An opcode in no row passes, so a new
// restricted instruction has to be entered here to be refused.
const Need kNeeds[] = {
    {{MC_OP_FLOOR, MC_OP_CEIL, MC_OP_SIGN}, {TZC_HW_FLOOR_CEIL_SIGN}},
    {{MC_OP_SQRT}, {TZC_HW_SQRT_SIN_COS}},
    {{MC_OP_SIN, MC_OP_COS}, {TZC_HW_SQRT_SIN_COS, TZC_HW_DIV_TRIG_PI}},
    {{MC_OP_DIV}, {TZC_HW_DIV_TRIG_PI}},
    {{MC_OP_FMA}, {TZC_HW_FMA}},
    {{MC_OP_I2I}, {TZC_HW_IMMEDIATES}},
    {{MC_OP_BRANCH_ANY}, {TZC_HW_INST_STATES_V2}},
    {{MC_OP_IMG_ATOM}, {TZC_HW_IMG_ATOM}},
    {{MC_OP_MOVAI}, {TZC_HW_INTEGER, TZC_HW_FULL_LINKER}},
    {{MC_OP_CONV}, {TZC_HW_EXTENDED_INSTS}},
    {{MC_OP_NORM_DP2, MC_OP_NORM_DP3, MC_OP_NORM_DP4, MC_OP_NORM_MUL}, {TZC_HW_DUAL16}},
    {{MC_OP_TEXLD_LOD, MC_PSEUDO_TEXLDB, MC_PSEUDO_TEXLDB_PCF, MC_OP_TEXLDD, MC_OP_TEXLDGPCF},
     {TZC_HW_FULL_LINKER}},
    {{MC_OP_IMG_ADDR_3D}, {TZC_HW_EXTENDED_INSTS}},
    {{MC_OP_IMG_LOAD, MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE, MC_OP_IMG_STORE_3D, MC_OP_IMG_ADDR,
      MC_OP_IMG_ADDR_3D},
     {TZC_HW_IMAGE_INSTS}},
    {{MC_OP_BIT_INSERT1, MC_OP_BIT_INSERT2, MC_OP_BIT_EXTRACT}, {TZC_HW_EXTENDED_INSTS}},
    {{MC_OP_BIT_REV, MC_OP_BYTE_REV}, {TZC_HW_FULL_LINKER}},
    {{MC_OP_POPCOUNT}, {TZC_HW_UNIFORM_BLOCKS, TZC_HW_FULL_LINKER}},
    {{MC_OP_TEXLD_U_S_L, MC_OP_TEXLD_U_U_L, MC_OP_TEXLD_U_F_L}, {TZC_HW_TEXLD_U}},
    {{MC_OP_TEXLD_GATHER}, {TZC_HW_EXTENDED_INSTS, TZC_HW_GATHER_INSTS}},
};
// Looked up by sub-opcode, which is numbered apart from the opcodes, so these rows cannot be
// merged into kNeeds.
const Need kExtendedNeeds[] = {
    {{MC_EXT_BIT_FINDLSB, MC_EXT_BIT_FINDMSB}, {TZC_HW_EXTENDED_INSTS}},
    {{MC_EXT_TEXLD_FETCH_MS}, {TZC_HW_MULTISAMPLE_FETCH, TZC_HW_FULL_LINKER}},
    {{MC_EXT_MOVBIX}, {TZC_HW_B0_REGISTER}},
};

bool isMet(std::span<const Need> needs, uint32_t opcode, const ztHW_CAPS& caps) {
    return std::ranges::all_of(needs, [&](const Need& need) {
        // A row also applies through the opcode that the instruction is encoded with, so a pseudo
        // instruction inherits the needs of the real one.
        return (!std::ranges::count(need.opcodes, opcode) &&
                !std::ranges::count(need.opcodes, mcEncodedOpcode(opcode))) ||
               std::ranges::any_of(need.features, [&](uint32_t feature) {
                   return ztHW_HasFeature(&caps, feature);
               });
    });
}

// Whether all channels get the same.
bool givesOneValue(const TZC_MC_DECODED_INST& inst) {
    // The lowest written channel is what the others are compared with. For an empty mask the extra
    // bit gives 4, the loop does not run, and the answer is true.
    const uint32_t first = std::countr_zero(inst.dest.writeMask | 0x10u);
    return std::ranges::all_of(std::span(inst.sources, inst.sourceCount), [&](const auto& src) {
        if (src.type == MC_SRC_IMMEDIATE) return true;
        for (uint32_t channel = first; channel < 4; ++channel) {
            // Two bits of the swizzle choose the component for a channel. With the mask yz and the
            // swizzle 0xe4, y reads component 1 and z component 2; the low bits of the difference
            // are 3, so the values differ. The bits above belong to other channels and are masked
            // off below.
            const uint32_t difference = src.swizzle >> 2 * channel ^ src.swizzle >> 2 * first;
            if (inst.dest.writeMask >> channel & 1 && difference & 3) return false;
        }
        return true;
    });
}

bool isDivision(uint32_t opcode) {
    return mcIsAny(opcode, MC_OP_IDIV0, MC_OP_IMOD0);
}
// Both ranges rely on the order of the opcodes: one that is inserted between their ends counts as
// a product too.
bool isProduct(uint32_t opcode) {
    return (opcode >= MC_OP_IMULLO0 && opcode <= MC_OP_IMULHI1) ||
           (opcode >= MC_OP_IMADLO0 && opcode <= MC_OP_IMADHISAT1);
}
// Most of these are integer operations whatever their type says, but ADD serves floats as well, so
// there the data type decides.
bool isOtherIntegerOperation(const TZC_MC_DECODED_INST& inst) {
    return (inst.opcode >= MC_OP_IABS && inst.opcode <= MC_OP_NOT) ||
           mcIsAny(inst.opcode, MC_OP_I2F, MC_OP_F2I, MC_OP_F2IRND, MC_OP_IADDSAT) ||
           (inst.opcode == MC_OP_ADD && !McFormat::of(inst.control.dataType).isFloat);
}

// The source that is a field of the instruction and no operand: a target, an offset, a type.
bool isField(const TZC_MC_DECODED_INST& inst, uint32_t number) {
    const uint32_t opcode = mcEncodedOpcode(inst.opcode);
    // The target is the last source, after the operands that are compared, which is where branch()
    // takes it from.
    if (mcIsAny(opcode, MC_OP_BRANCH, MC_OP_BRANCH_ANY, MC_OP_CALL))
        return number + 1 == inst.sourceCount;
    if (mcIsAny(opcode, MC_OP_LOAD_ATTR, MC_OP_STORE_ATTR, MC_OP_SELECT_MAP)) return true;
    return number == 1 && mcIsAny(opcode, MC_OP_CONV, MC_OP_I2I, MC_OP_EXTENDED);
}

}  // namespace

// Of integers: how many bits, and how many channels at a time.
void McRunner::requireWidth() const {
    const auto has = [&](uint32_t feature) { return ztHW_HasFeature(&machine_.caps, feature); };
    const uint32_t opcode = inst_.opcode;
    const bool isProductOrOther = isProduct(opcode) || isOtherIntegerOperation(inst_);
    if (!isDivision(opcode) && !isProductOrOther) return;
    if (!has(TZC_HW_INTEGER) && !has(TZC_HW_FULL_LINKER)) throw McError{"integers"};
    // Wide means that the written channels read different components, not that there are several
    // of them: a write of xyzw from .x everywhere is not wide.
    const bool isWord = format().width == 32, isWide = !givesOneValue(inst_);
    // The two tests are independent, so a 32-bit division of several channels needs both features.
    // The rule for products below does not concern divisions.
    if (isDivision(opcode)) {
        if (isWord && !has(TZC_HW_INT32_DIV)) throw McError{"a division of 32 bits"};
        if (isWide && !has(TZC_HW_INT_DIV)) throw McError{"a division of several channels"};
        return;
    }
    // The first chips with types of integers do one channel at a time, and the later ones only
    // where they multiply.
    const bool isFirst = has(TZC_HW_INT_TYPE_FIELD) && !has(TZC_HW_INT_TYPE_FIELD2);
    // With only the first type field, a wide 32-bit IADDSAT and a wide IMULLO0 are both refused;
    // with the second field only IMULLO0 is. Without either field, or with narrower types, both
    // pass.
    const bool hasTypes = isFirst || has(TZC_HW_INT_TYPE_FIELD2);
    if (isWide && isWord && (isProduct(opcode) ? hasTypes : isFirst))
        throw McError{"an operation on several channels"};
}

void McRunner::requireFeatures() const {
    const auto has = [&](uint32_t feature) { return ztHW_HasFeature(&machine_.caps, feature); };
    const bool isExtended = inst_.opcode == MC_OP_EXTENDED;
    if (!isMet(isExtended ? std::span<const Need>(kExtendedNeeds) : kNeeds,
               isExtended ? inst_.subOpcode : inst_.opcode, machine_.caps)) {
        throw McError{"an instruction that the chip does not have"};
    }
    requireWidth();
    if (machine_.dual16Thread && !has(TZC_HW_DUAL16)) throw McError{"code for two threads"};
    // A condition of zero means that the move is unconditional, which any chip may do.
    if (inst_.opcode == MC_OP_MOV && inst_.control.condition && !has(TZC_HW_EXTENDED_INSTS))
        throw McError{"a conditional move"};
    if (inst_.control.condition == MC_COND_UC && !has(TZC_HW_EXTENDED_INSTS))
        throw McError{"a test of the carry"};
    // Chips that get the ids of vertices as numbers compare them too.
    if (mcIsAny(inst_.opcode, MC_OP_BRANCH, MC_OP_BRANCH_ANY) && inst_.control.condition &&
        !format().isFloat && !has(TZC_HW_INT_JMP_COMPARE) && !has(TZC_HW_VERTEX_ID_INPUTS) &&
        !has(TZC_HW_FULL_LINKER)) {
        throw McError{"a branch that compares integers"};
    }
    if (inst_.control.offsetShift && mcIsMemoryAccess(inst_.opcode) && !has(TZC_HW_EXTENDED_INSTS))
        throw McError{"a shifted offset"};
    // The uniform read last. Comparing with it alone is enough, because the first one that differs
    // already throws. Reading one register twice is allowed, even with different swizzles, but c5
    // and c5 with an index count as two.
    const TZC_MC_SRC* constant = nullptr;
    for (uint32_t i = 0; i < inst_.sourceCount; ++i) {
        const TZC_MC_SRC& src = inst_.sources[i];
        // Without the exception for fields, a chip without immediates could not even branch, since
        // jump() accepts only an immediate target.
        if (src.type == MC_SRC_IMMEDIATE && !has(TZC_HW_IMMEDIATES) && !isField(inst_, i))
            throw McError{"an immediate operand"};
        if (src.type != MC_SRC_UNIFORM) continue;
        if (constant && !has(TZC_HW_MANY_CONST_READS) &&
            (constant->reg != src.reg || constant->relative != src.relative)) {
            throw McError{"two constant registers"};
        }
        constant = &src;
    }
}

// Some chips must know which instructions run on into the target of a jump.
void McRunner::requireMarkBefore(uint32_t target) const {
    TZC_MC_DECODED_INST last;
    // For target 0 the subtraction wraps to the largest number and the test of the size returns at
    // once. Nothing is asked of an instruction before the target that is marked already, that
    // cannot be decoded, or that is itself one of the listed control instructions. Decoding goes
    // to a local, so inst_ still holds the branch.
    if (!ztHW_HasFeature(&machine_.caps, TZC_HW_END_OF_BLOCK_BIT) || target - 1 >= code_.size() ||
        !tzcMC_DecodeInst(&codec_, &code_[target - 1], &last) || last.control.endOfBlock ||
        mcIsAny(last.opcode, MC_OP_BRANCH, MC_OP_BRANCH_ANY, MC_OP_CALL, MC_OP_RET,
                MC_OP_TEXKILL)) {
        return;
    }
    throw McError{"no mark at the end of the block before the target"};
}
