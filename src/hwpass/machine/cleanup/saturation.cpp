// The chip saturates floats only, and some instructions have the type of what they read or compare.
// Where that is an integer, the saturation becomes a move of its own.
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"

using namespace tzc;

namespace {

// Such an instruction has the type of its first source. A selection by the top bit has that of what
// it picks first, its second source.
bool saturatesAsInteger(const NUR_Inst* inst) {
    if (!symbolIn(inst->dest) || inst->dest->modifier != NUR_DSTMOD_SAT || !isFloat(inst->dest))
        return false;
    const uint32_t opcode = inst->opcode;
    const bool selects = opcode == NUR_OP_SELECT || opcode == NUR_OP_CMOV;
    const bool isTypedBySource = selects || opcode == NUR_OP_CMP || opcode == NUR_OP_SET ||
                                 opcode == NUR_OP_I2F || opcode == NUR_OP_MOV;
    const bool testsTopBit =
        inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
    const uint32_t typeSource = selects && testsTopBit ? 1 : 0;
    return isTypedBySource && typeInfo(inst->src[typeSource]).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
}

// Saturates by a move of its own. A CMOV leaves the old value in some channels, which must not be
// saturated, so there the move comes first and saturates the new value.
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

TZC_ERR tzc::separateSaturations(TZC_PASS_WORKER* worker) {
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (!saturatesAsInteger(inst)) continue;
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        TZC_TRY(saturateApart(inst));
    }
    return TZC_OK;
}
