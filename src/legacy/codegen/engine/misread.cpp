// An instruction reads every source by its own type. That goes wrong in three cases.
//
// Sign: a modifier works as the instruction's type has it. An integer that an instruction of floats
// negates only gets another sign bit.
//
// The other two are those of dual-16 code. There an instruction of floats takes what a temp holds
// for a half, and one of integers for a short. It widens that, and cuts its result in the same way.
// But a constant register, or one of a pair (MC_SRC_HIGH_TEMP), has 32 bits, which are read as they
// are.
//
// Width: SELECT and CMP have the type of what they compare. One of floats would also cut or widen
// an integer that it chooses as a float. So a move of integers first brings what is chosen to the
// width of the result. Here that has 16 bits, and c0 has 32:
//
//       select.gz  r1, r2, r3, c0     mov.s32    r4, c0
//                                     select.gz  r1, r2, r3, r4
//
// send.cpp has an example with a result of 32 bits.
//
// Exactness: a constant register still has the bits that its copy in a temp has lost. The two are
// not equal, and their difference is not zero, unless a move cuts the constant too:
//
//       mov  r1, c0                   mov  r1, c0
//       add  r2, r1, -c0              mov  r3, c0
//                                     add  r2, r1, -r3
#include "legacy/codegen/engine/misread.h"

#include "support/numeric.h"

namespace tzc::cg {
namespace {

using namespace mcField;

// Whether it is a SELECT or CMP that compares floats and chooses integers, or the other way round.
bool picksAnotherType(const TZC_MC_INST& inst, uint32_t type) {
    return mcIsAny(opcodeOf(inst), MC_OP_SELECT, MC_OP_CMP) &&
           (type == MC_TYPE_F32) != (typeOf(inst) == MC_TYPE_F32);
}

// Slot 0 has what is compared, and so the instruction's type.
bool misreadsWidth(const Row& row, uint32_t slot, uint32_t type) {
    if (!row.codegen->isDual16 || !slot || !picksAnotherType(row.inst, type)) return false;
    const sl::Source& operand = row.operands[slot];
    const bool isZero = operand.isConstant() && !operand.bits();  // the same in all types
    const bool has32Bits =
        reads(row.inst, slot, MC_SRC_UNIFORM) || reads(row.inst, slot, MC_SRC_HIGH_TEMP);
    return !isZero && has32Bits != row.writesPair();
}

// Whether what a temp holds may have come out of a uniform, or of a constant, by moves alone. Any
// one will do: if it is another, the source only gets a move that it does not need.
bool mayBeCopyOf(const ztLINKTREE* tree, uint32_t kind, const sl::Source& source, uint32_t moves) {
    if (!source.isTemp() || !moves) return source.kind == kind;
    for (const ztLINKTREE_ITEM* writer : Chain(tree->tempArray[source.number()].definitions)) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[writer->index];
        if (inst.opcode == ztSL_MOV && mayBeCopyOf(tree, kind, sl::sourceOf(inst, 0), moves - 1))
            return true;
    }
    return false;
}

// Whether the row compares the source with a value that is not as exact. A MIN or MAX gives one of
// the two, and either will do.
bool comparesWithLess(const Row& row, uint32_t slot) {
    return slot < 2 &&
           mcIsAny(opcodeOf(row.inst), MC_OP_SET, MC_OP_CMP, MC_OP_SELECT, MC_OP_BRANCH,
                   MC_OP_BRANCH_ANY, MC_OP_TEXKILL) &&
           !mcIsAny(row.last().opcode, ztSL_MIN, ztSL_MAX) &&
           _tzcMC_CondOperandCount(mcGet(row.inst, kCondition)) > 1 &&
           !reads(row.inst, 1 - slot, MC_SRC_HIGH_TEMP);
}

// Whether the row takes the difference of the source and of a copy of it. A sum has slots 0 and 2.
bool subtractsCopy(const Row& row, uint32_t slot) {
    constexpr uint32_t kMostMoves = 2;  // without an optimiser a front end leaves as many
    if (opcodeOf(row.inst) != MC_OP_ADD || !reads(row.inst, 2 - slot, MC_SRC_TEMP)) return false;
    return sourceIn(row.inst, slot).negate != sourceIn(row.inst, 2 - slot).negate &&
           row.operands[2 - slot].isTemp() &&
           mayBeCopyOf(row.codegen->tree, row.operands[slot].kind, row.operands[2 - slot],
                       kMostMoves);
}

bool misreadsExactness(const Row& row, uint32_t slot) {
    if (!row.codegen->isDual16 || typeOf(row.inst) != MC_TYPE_F32 ||
        !reads(row.inst, slot, MC_SRC_UNIFORM))
        return false;
    const sl::Source& operand = row.operands[slot];
    const bool staysExact = operand.isConstant() ? tzcFloat32FitsFloat16(operand.bits())
                                                 : operand.precision == ztPRECISION_HIGH;
    return !staysExact && (comparesWithLess(row, slot) || subtractsCopy(row, slot));
}

}  // namespace

bool choosesForPair(const Row& row) {
    return row.writesPair() && mcIsAny(opcodeOf(row.inst), MC_OP_SELECT, MC_OP_CMP);
}

Misreading misreadingOf(const Row& row, uint32_t slot, uint32_t type) {
    // These have a type for their source, or read coordinates, which are floats.
    if (mcIsAny(opcodeOf(row.inst), MC_OP_F2I, MC_OP_F2IRND, MC_OP_CONV) || isTextureRead(row.inst))
        return Misreading::None;
    if (misreadsWidth(row, slot, type)) return Misreading::Width;
    if (type != typeOf(row.inst) && row.operands[slot].hasModifier()) return Misreading::Sign;
    return misreadsExactness(row, slot) ? Misreading::Exactness : Misreading::None;
}

}  // namespace tzc::cg
