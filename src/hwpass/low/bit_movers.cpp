#include "hwpass/low/bit_movers.h"

#include "analysis/def_use/readers.h"

namespace tzc {
namespace {

bool isWhole(const NUR_Operand* operand) {
    return typeInfo(operand).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
}

// Whether the source's bits beyond 16 matter. A float in the code is rounded like what it meets,
// but an integer needs all of its bits.
bool hasWideBits(const NUR_Operand* source) {
    return isHighp(source) && !(source->kind == NUR_OPND_IMMEDIATE && isFloat(source));
}

}  // namespace

TZC_ERR BitMovers::note(NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode == NUR_OP_CSELECT) return noteSelection(inst);
    if (isBitwise(inst)) {
        need32_ |= std::ranges::any_of(sourcesOf(inst), [](const NUR_Operand* source) {
            return isHighp(source) ||
                   (source->kind == NUR_OPND_IMMEDIATE && !NUR_Operand_ImmFits16Bit(source));
        });
    }
    const bool samples = nurOpcodeIsTextureSample(opcode);
    if (samples || readsImage(opcode)) need32_ |= isHighp(inst->src[0]);
    if (!samples) return TZC_OK;
    // A gather works with 32 bits throughout, whatever its sampler.
    need32_ |= givesWideIntegers(inst) || isGather(opcode);
    return isGather(opcode) ? TZC_OK : noteSampler(inst);
}

bool BitMovers::givesWideIntegers(const NUR_Inst* inst) const {
    return nurOpcodeIsTextureSample(inst->opcode) && isWhole(inst->dest) && !isHighp(inst->dest) &&
           !tzcHW_HasFeature(hwConfigOf(worker_), TZC_HW_INST_STATES_V2);
}

// A selection takes its type from source 0, which it tests, and the chip cuts or widens all its
// values as if they had that type. Floats among floats and integers among integers survive this:
//
//     CSELECT.gz i, j, wide, j    then ADD j, i, i          only integers: 16 bits will do
//                                 then ADD f, float i, 1    i has the bits of a float: 32 for all
//
// One that tests the top bit only wants source 0 as wide as its result. To that end it sets the
// same flag, by which source 0 then rises, and all that follows with it.
TZC_ERR BitMovers::noteSelection(NUR_Inst* inst) {
    if (testsTopBit(inst)) {
        need32_ |= isHighp(inst->dest) && !isHighp(inst->src[0]);
        return TZC_OK;
    }
    if (need32_ || (!isHighp(inst->dest) && std::ranges::none_of(sourcesOf(inst), hasWideBits))) {
        return TZC_OK;
    }
    const bool isResultWhole = isWhole(inst->dest);
    need32_ = isWhole(inst->src[0]) != isResultWhole;
    if (need32_) return TZC_OK;
    TZC_TRY(needDefUse(worker_));
    return forEachUsageOfResult(worker_->duInfo, inst, [&](const TZC_DU_USAGE* usage) {
        need32_ |= !isOutputUsage(usage) && isWhole(usage->operand) != isResultWhole;
        return TZC_OK;
    });
}

TZC_ERR BitMovers::noteSampler(const NUR_Inst* inst) {
    const NUR_Operand* sampler = inst->src[0];
    isSamplerChosen_ = false;
    if (!sampler || !namesSymbol(sampler->kind) || hasUniform(sampler->symbol)) return TZC_OK;
    TZC_TRY(needDefUse(worker_));
    for (uint32_t def : defsReaching(worker_->duInfo, inst, sampler)) {
        const NUR_Inst* writer = defAt(worker_->duInfo, def)->inst;
        isSamplerChosen_ |= isRealInst(writer) && writer->opcode == NUR_OP_LDARR;
    }
    need32_ |= isSamplerChosen_;
    return TZC_OK;
}

}  // namespace tzc
