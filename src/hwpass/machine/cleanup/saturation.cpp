// The chip saturates floats only, and runs each instruction as one on floats or on integers. A
// SELECT goes by what it tests, so with an integer n it cannot saturate the floats that it picks. A
// move of its own does it then:
//
//     SELECT.nz  r.sat, n, a, b         SELECT.nz  t, n, a, b
//                                       MOV        r.sat, t
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"

using namespace tzc;

namespace {

bool saturatesAsInteger(const NUR_Inst* inst) {
    return symbolIn(inst->dest) && inst->dest->modifier == NUR_DSTMOD_SAT && isFloat(inst->dest) &&
           !worksOnFloats(inst);
}

// A CMOV leaves the old value in some channels, which must not be saturated. So there the move
// comes first, and saturates the new value:
//
//     CMOV.gt    r.sat, n, 0, a         MOV        t.sat, a
//                                       CMOV.gt    r, n, 0, t
TZC_ERR saturateApart(NUR_Inst* inst) {
    NUR_Operand* dest = inst->dest;
    const bool comesFirst = inst->opcode == NUR_OP_CMOV;
    Emitter code = comesFirst ? Emitter::before(inst) : Emitter::after(inst);
    code.setPrecision(NUR_Operand_GetPrecision(dest));
    const Value own =
        code.newRegister(vectorType(typeInfo(dest).componentTypeId, NUR_CHANNEL_COUNT));
    if (comesFirst) {
        code.into(Dest(own).only(dest->swizzle).withModifier(NUR_DSTMOD_SAT)).mov(inst->src[2]);
    } else {
        code.into(dest).mov(own);
    }
    TZC_TRY(code.finish());
    code.last()->threadMode = inst->threadMode;
    dest->modifier = NUR_DSTMOD_NONE;
    if (comesFirst) {
        own.storeIn(inst->src[2]);
    } else {
        dest->symbol = own.symbol();
        dest->indexWord = 0;
    }
    return TZC_OK;
}

}  // namespace

bool tzc::worksOnFloats(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool selects = opcode == NUR_OP_SELECT || opcode == NUR_OP_CMOV;
    // It has the type of what it picks first, and picks halves as their bits.
    const bool goesByTopBit =
        selects && inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
    if (goesByTopBit)
        return isFloat(inst->src[1]) && typeInfo(inst->src[1]).componentTypeId != NUR_TYPE_HALF;
    const bool isTypedBySource = selects || opcode == NUR_OP_CMP || opcode == NUR_OP_SET ||
                                 opcode == NUR_OP_KILL || isConditionalJump(inst) ||
                                 opcode == NUR_OP_I2F || opcode == NUR_OP_MOV;
    return isFloat(isTypedBySource ? inst->src[0] : inst->dest);
}

TZC_ERR tzc::separateSaturations(TZC_PASS_WORKER* worker) {
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (!saturatesAsInteger(inst)) continue;
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        TZC_TRY(saturateApart(inst));
    }
    return TZC_OK;
}
