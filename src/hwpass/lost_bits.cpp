#include "hwpass/lost_bits.h"

#include <bit>
#include <cmath>

#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "support/numeric.h"
#include "tzc/nur/api.h"

using namespace tzc;

// ---- what finds out whether two values are equal

static bool isEquation(const NUR_Inst* inst) {  // or its opposite
    return inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE;
}
// A selection of the greater or lesser of two values does not count: when the two are nearly equal,
// either will do.
static bool comparesValues(const NUR_Inst* inst) {
    return NUR_ConditionOp_IsTwoOperandCompare(inst->condition) &&
           (inst->opcode != NUR_OP_SELECT || isEquation(inst));
}

bool tzc::comparesFloats(const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_STEP || comparesValues(inst)) && inst->srcCount > 1 &&
           isFloat(inst->src[0]);
}

bool tzc::sumsFloats(const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_SUB) && isFloat(inst->src[0]);
}

// ---- what has 16 bits

bool tzc::meetsHalf(const NUR_Inst* inst, uint32_t index) {
    if (!functionOf(inst)->shader->dual16Mode || index > 1 || inst->srcCount < 2) return false;
    const NUR_Operand* other = inst->src[1 - index];
    return symbolIn(other) && !uniformIn(other) && !isHighp(other);
}

uint32_t tzc::nearestHalf(uint32_t floatBits) {
    constexpr float kLeast = 0x1p-14f, kGreatest = 65504;
    const float size = std::fabs(std::bit_cast<float>(floatBits));
    return size >= kLeast && size <= kGreatest ? tzcFloat16ToFloat32(tzcFloat32ToFloat16(floatBits))
                                               : floatBits;
}

bool tzc::holdsHalves(const NUR_Inst* inst, const NUR_Operand* uniform) {
    for (const uint32_t channel : Channels(channelsRead(inst, uniform))) {
        const auto word = knownWord(functionOf(inst)->shader, uniform, channel);
        if (!word || !tzcFloat32FitsFloat16(*word)) return false;
    }
    return true;
}

// ---- temporaries with the float of a constant register

// In a loop a copy may be read before the instruction that makes it, so this goes on until no copy
// of a copy is new.
TZC_ERR ShortenedCopies::find(const NUR_Shader* shader) {
    for (uint32_t known = UINT32_MAX; known != symbols_.size();) {
        known = symbols_.size();
        for (const NUR_Inst* inst : AllInsts(shader)) TZC_TRY(note(inst));
    }
    return TZC_OK;
}

TZC_ERR ShortenedCopies::note(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool mayCopy = opcode == NUR_OP_MOV || opcode == NUR_OP_LDARR ||
                         opcode == NUR_OP_SELECT || opcode == NUR_OP_CMOV;
    if (!mayCopy || !symbolIn(inst->dest) || !isFloat(inst->dest) || isHighp(inst->dest))
        return TZC_OK;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (contains(symbolIn(source)) || (uniformIn(source) && !holdsHalves(inst, source)))
            return symbols_.set(inst->dest->symbol);
    }
    return TZC_OK;
}

// ---- who sees lost bits

// What is in the constant register decides:
//
//                                                  LT, GT, STEP …    EQ, NE    ADD, SUB
//     0.5: a half holds it as it is                no                no        no
//     0.1: nearestHalf() changes it                yes               yes       yes
//     1e-9 or 1e9: outside the range of halves     no                yes       no
//     not known at compile time                    yes               yes       if t is in `copies`
//
// A copy of 1e-9 would be 0. That is right for `t == 1e-9`, as t has become 0, too. But `t < 1e-9`
// may have to tell whether t is 0, and `t < 0` does not.
static bool seesLostBitsOfFloat(const NUR_Inst* inst, std::optional<uint32_t> word,
                                bool isOtherCopy) {
    if (!word) return isOtherCopy || !sumsFloats(inst);
    if (nearestHalf(*word) != *word) return true;
    return isEquation(inst) && !tzcFloat32FitsFloat16(*word);
}

// The chip widens the 16 bits of t again, by the type with which the code reads t:
//
//     unsigned t = -1u;      t == -1u       compares 0x0000ffff with 0xffffffff
//     unsigned t = 40000;    t == 40000     compares 0xffff9c40 with 0x00009c40, if it reads ints
//
// The first happens to the numbers that a short holds only as negative ones: 0xffff8000 and up. The
// second happens to those that only an unsigned short holds, 0x8000 to 0xffff. Only EQ and NE may
// read an unsigned t as int, since the bits alone count for them.
static bool seesLostBitsOfInteger(const NUR_Inst* inst, uint32_t componentTypeId, uint32_t word) {
    if (!comparesValues(inst)) return false;
    if (componentTypeId == NUR_TYPE_UINT) return word >= 0xffff8000;
    return componentTypeId == NUR_TYPE_INT && isEquation(inst) && word >= 0x8000 && word <= 0xffff;
}

bool tzc::seesLostBits(const NUR_Inst* inst, uint32_t index, const ShortenedCopies& copies) {
    const NUR_Operand* uniform = inst->src[index];
    const bool isOfFloats = findsEqualFloats(inst);
    const bool isOtherCopy = copies.contains(symbolIn(inst->src[1 - index]));
    for (const uint32_t channel : Channels(channelsRead(inst, uniform))) {
        const auto word = knownWord(functionOf(inst)->shader, uniform, channel);
        const bool seesThem =
            isOfFloats
                ? seesLostBitsOfFloat(inst, word, isOtherCopy)
                : word && seesLostBitsOfInteger(inst, typeInfo(uniform).componentTypeId, *word);
        if (seesThem) return true;
    }
    return false;
}
