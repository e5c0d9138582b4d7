// Robust access on a chip that does not compare addresses with their bounds itself. An access whose
// address comes with bounds, in y and z, is skipped unless all its bytes lie within them:
//
//         JMPC.lt outside, first byte, lowest
//         JMPC.gt outside, last byte, highest
//         the access
//         JMP     done
//     outside:
//         MOV     its result, 0
//     done:
#include <bit>

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"

using namespace tzc;

namespace {

// TZC_OOBCHECK, which has added the bounds, marks such an address by the swizzle xyzz.
bool hasBounds(const NUR_Inst* inst) {
    return takesAddress(inst->opcode) && inst->src[0]->swizzle == NUR_SWIZZLE_XYZZ;
}

// From the first byte that is read or written to the last, channels in between that are not enabled
// included. An atomic operation works on one component, however many channels get the old value.
uint32_t bytesAccessed(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo& type = typeInfo(inst->dest);
    const uint32_t enable = inst->dest->swizzle;
    if (type.flags & NUR_BUILTIN_PACKED) return type.byteSize;
    const uint32_t channelCount =
        isAtomic(inst->opcode) ? 1 : std::bit_width(enable) - std::countr_zero(enable);
    return channelCount * builtinType(type.componentTypeId).byteSize;
}

// The offset in bytes, which the instruction itself may compute by a factor and a shift.
Value byteOffsetOf(Emitter& code, const NUR_Inst* inst) {
    NUR_Operand offset = *inst->src[1];
    const uint32_t scale = (offset.modifier & NUR_SRCMOD_X3 ? 3u : 1u) << offset.leftShift;
    offset.modifier &= ~NUR_SRCMOD_X3;
    offset.leftShift = 0;
    const Value plain = Value(&offset).x();
    return scale == 1 ? plain : code.mul(NUR_TYPE_UINT, plain, scale);
}

void _tzcHWP_InsertRobustBoundCheck(Emitter& code, const NUR_Inst* inst, NUR_Label* outside) {
    const Value address = Value(inst->src[0]).as(NUR_TYPE_UINT);
    const Value first = code.add(NUR_TYPE_UINT, address.x(), byteOffsetOf(code, inst));
    code.jumpIf(NUR_COND_LT, first, address.y(), outside);
    // The sum must not wrap round to a low address.
    const Value last = code.op(NUR_OP_ADDSAT, NUR_TYPE_UINT, {first, bytesAccessed(inst) - 1});
    code.jumpIf(NUR_COND_GT, last, address.z(), outside);
}

TZC_ERR guard(NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    Emitter before = Emitter::before(inst);
    NUR_Label* outside = before.newLabel();
    _tzcHWP_InsertRobustBoundCheck(before, inst, outside);
    TZC_TRY(before.finish());

    Emitter after = Emitter::after(inst);
    if (isPlainStore(inst->opcode)) {  // has no result
        after.place(outside);
    } else {
        NUR_Label* done = after.newLabel();
        after.jump(done);
        after.place(outside);
        after.into(inst->dest).mov(zeroFor(inst->dest));
        after.place(done);
    }
    TZC_TRY(after.finish());
    return fitLateCode({before.first(), after.last()}, hw);
}

}  // namespace

void TZC_ROBUSTCHECK_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
}

uint32_t TZC_ROBUSTCHECK_NeedRun(TZC_PASS_WORKER* worker) {
    return worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS &&
           !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_BOUNDS_CHECK);
}

TZC_ERR TZC_ROBUSTCHECK_Perform(TZC_PASS_WORKER* worker) {
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (!hasBounds(inst)) continue;
        report(worker, TZC_PASS_SPOILS_CFG);
        TZC_TRY(guard(inst, hwConfigOf(worker)));
    }
    dumpIfAsked(shaderOf(worker), "After Generating Robust bound check ");
    return TZC_OK;
}
