// Floats that become halves, for the legacy generator. It rounds them only to the nearest and
// toward 0. Where the latter has led the other way than up or down, as is asked for, the next half
// is wanted. Its bits are one more:
//
//     CONV.RTP  h, x     ->     CONV.RTZ  t1, x
//                               CONV      t2, t1        back to a float
//                               SET.L     t3, t2, x     RTN has SET.G
//                               ADD       h, t1, t3     as integers
#include "legacy/link/steps.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

bool makesHalfUpOrDown(const ztSL_INSTRUCTION& inst) {
    const bool isUpOrDown = inst.rounding == ztSL_ROUND_RTP || inst.rounding == ztSL_ROUND_RTN;
    const sl::Source format = sl::sourceOf(inst, 1);
    return inst.opcode == ztSL_CONV && isUpOrDown && !inst.saturate &&
           inst.target.format == ztSL_FLOAT16 && format.isConstant() && format.bits() == ztSL_FLOAT;
}

}  // namespace

ztSTATUS tzc::tree::roundHalvesUpAndDown(ztSHADER* shader) {
    const auto code = codeOf(shader);
    if (std::ranges::none_of(code, makesHalfUpOrDown)) return ztSTATUS_OK;
    sl::Emitter emitter(shader);
    for (uint32_t index = 0; index < code.size(); ++index) {
        ztSL_INSTRUCTION& inst = code[index];
        if (!makesHalfUpOrDown(inst)) continue;
        emitter.before(index).setLocation(inst.srcLoc);
        const auto newTemp = [&](uint32_t format) {
            return emitter.newTemp(format, inst.target.enable);
        };
        const sl::Source value = sl::sourceOf(inst, 0);
        sl::Target towardZero = newTemp(ztSL_FLOAT16);
        towardZero.rounding = ztSL_ROUND_RTZ;
        const sl::Source half =
            emitter.emit(ztSL_CONV, towardZero, value, sl::constant(uint32_t{ztSL_FLOAT}));
        const sl::Source asFloat = emitter.emit(ztSL_CONV, newTemp(ztSL_FLOAT), half,
                                                sl::constant(uint32_t{ztSL_FLOAT16}));
        const uint32_t isShort = inst.rounding == ztSL_ROUND_RTP ? ztSL_COND_L : ztSL_COND_G;
        const sl::Source step =
            emitter.emit(ztSL_SET, newTemp(ztSL_UINT).when(isShort), asFloat, value);
        sl::Target target = sl::targetOf(inst).as(ztSL_UINT);
        target.rounding = ztSL_ROUND_DEFAULT;
        inst.opcode = ztSL_ADD;
        sl::setTarget(inst, target);
        sl::setSource(inst, 0, half.as(ztSL_UINT));
        sl::setSource(inst, 1, step);
    }
    return emitter.finish();
}
