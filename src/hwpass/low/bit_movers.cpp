#include "hwpass/low/bit_movers.h"

#include "analysis/def_use/readers.h"

namespace tzc {
namespace {

// Such a selection has a mask as source 0. A mask of 16 bits that is widened as an unsigned number
// becomes 0x0000ffff, and has lost its top bit.
bool testsTopBit(const NUR_Inst* inst) {
    return inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
}
bool isInteger(const NUR_Operand* operand) {
    return typeInfo(operand).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
}

}  // namespace

// ---- what begins it

TZC_ERR BitMovers::note(NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode == NUR_OP_CSELECT) return noteSelection(inst);
    if (isBitwise(inst->opcode)) {
        need32_ |= std::ranges::any_of(sourcesOf(inst), [](const NUR_Operand* source) {
            return isHighp(source) ||
                   (source->kind == NUR_OPND_IMMEDIATE && !NUR_Operand_ImmFits16Bit(source));
        });
    }
    const bool samples = nurOpcodeIsTextureSample(opcode);
    if (samples || readsImage(opcode)) need32_ |= isHighp(inst->src[0]);
    if (!samples) return TZC_OK;
    need32_ |= givesWideIntegers(inst) || isGather(opcode);
    return isGather(opcode) ? TZC_OK : noteSampler(inst);
}

// Whether the selection meets 32 bits in this source. A float in the code does not count: it is
// rounded to the width of the others.
static bool hasWideBits(const NUR_Operand* source) {
    return isHighp(source) && !(source->kind == NUR_OPND_IMMEDIATE && isFloat(source));
}

// A selection brings the value that it picks to the width of its result. It does so as for an
// integer if source 0, which it tests, is an integer, and else as for a float. That goes wrong
// where the value is of the other kind, and of which kind it is shows only where it is read. Here
// `wide` has 32 bits, and i, j and f have 16:
//
//     CSELECT.gz i, j, wide, j    // i = j > 0 ? wide : j, where `wide` is cut as an integer
//     ADD j, i, i                 // right: it was an integer
//     ADD f, float i, 1           // wrong: it was a float, and its upper half is lost
//
// So where a selection meets 32 bits, source 0, the result and all that read the result must be of
// one kind. Else it needs 32 bits for all its values, and there is nothing to cut or widen. With f
// in place of the j that is tested, the second line would be the wrong one.
TZC_ERR BitMovers::noteSelection(NUR_Inst* inst) {
    if (testsTopBit(inst)) {  // goes by the type of what it picks; its mask must be as wide
        need32_ |= isHighp(inst->dest) && !isHighp(inst->src[0]);
        return TZC_OK;
    }
    const bool meets32 = isHighp(inst->dest) || std::ranges::any_of(sourcesOf(inst), hasWideBits);
    if (need32_ || !meets32) return TZC_OK;
    const bool isIntegerResult = isInteger(inst->dest);
    need32_ = isInteger(inst->src[0]) != isIntegerResult;
    if (need32_) return TZC_OK;
    TZC_TRY(needDefUse(worker_));
    return forEachUsageOfResult(worker_->duInfo, inst, [&](const TZC_DU_USAGE* usage) {
        need32_ |= !isOutputUsage(usage) && isInteger(usage->operand) != isIntegerResult;
        return TZC_OK;
    });
}

// Finds out whether the sampler of a texture read comes out of an array. Then it lies in a
// register, with 32 bits.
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

// ---- what needs 32 bits, once something has begun it

bool BitMovers::sourceNeeds32(const NUR_Inst* inst, uint32_t index) const {
    const uint32_t opcode = inst->opcode;
    if (isGather(opcode)) return true;
    if (nurOpcodeIsTextureSample(opcode)) return index == 0 && isSamplerChosen_;
    // By the top bit, only the mask.
    if (opcode == NUR_OP_CSELECT) return need32_ && (index == 0 || !testsTopBit(inst));
    return need32_ && isBitwise(inst->opcode);
}

bool BitMovers::resultNeeds32(const NUR_Inst* inst) const {
    const uint32_t opcode = inst->opcode;
    return need32_ && (nurOpcodeIsTextureSample(opcode) || readsImage(opcode) ||
                       isBitwise(inst->opcode) || (opcode == NUR_OP_CSELECT && !testsTopBit(inst)));
}

bool BitMovers::givesWideIntegers(const NUR_Inst* inst) const {
    return nurOpcodeIsTextureSample(inst->opcode) && isInteger(inst->dest) &&
           !isHighp(inst->dest) && !tzcHW_HasFeature(hwConfigOf(worker_), TZC_HW_INST_STATES_V2);
}

}  // namespace tzc
