#include "hwpass/lost_bits.h"

#include <bit>
#include <cmath>

#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "support/numeric.h"
#include "tzc/nur/api.h"

using namespace tzc;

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

// ---- copies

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

//     the register has           in an order    in an equation    in a sum
//     a number as in a half      no             no                no
//     any other of that size     yes            yes               yes
//     a smaller or greater one   no             yes               no
//     what is not known          yes            yes               if the other side is in `copies`
//
// A smaller number would become 0, and an order may have to tell the other side from 0 by it. Most
// numbers in sums have lost their bits before: see needsUniform() in immediates.cpp.
static bool seesLostBitsOfFloat(const NUR_Inst* inst, std::optional<uint32_t> word,
                                bool isOtherCopy) {
    if (!word) return isOtherCopy || !sumsFloats(inst);
    if (nearestHalf(*word) != *word) return true;  // of that size
    return isEquation(inst) && !tzcFloat32FitsFloat16(*word);
}

// The other side's 16 bits are widened by its type:
//
//     unsigned t = -1u        comes back as 0xffff, and does not equal -1u
//     unsigned t = 40000      does not equal 40000 if the code reads t as signed: it comes back as
//                             -25536. Equations may do so, as only the bits count for them.
//
// A selection also picks the number that it compares with. If it does so where t is another one, a
// result of 32 bits needs all of it, so it must not be cut.
static bool seesLostBitsOfInteger(const NUR_Inst* inst, uint32_t componentTypeId, uint32_t word) {
    const bool needsWhole =
        inst->opcode == NUR_OP_SELECT && inst->condition == NUR_COND_NE && isHighp(inst->dest);
    if (!comparesValues(inst) || needsWhole) return false;
    if (componentTypeId == NUR_TYPE_UINT) return word >= 0xffff8000;
    return componentTypeId == NUR_TYPE_INT && isEquation(inst) && word >= 0x8000 && word <= 0xffff;
}

bool tzc::seesLostBits(const NUR_Inst* inst, uint32_t index, const ShortenedCopies& copies) {
    const NUR_Operand* uniform = inst->src[index];
    const bool isOtherCopy = copies.contains(symbolIn(inst->src[1 - index]));
    for (const uint32_t channel : Channels(channelsRead(inst, uniform))) {
        const auto word = knownWord(functionOf(inst)->shader, uniform, channel);
        const bool seesThem =
            findsEqualFloats(inst)
                ? seesLostBitsOfFloat(inst, word, isOtherCopy)
                : word && seesLostBitsOfInteger(inst, typeInfo(uniform).componentTypeId, *word);
        if (seesThem) return true;
    }
    return false;
}
