// NORM divides what it writes by the length of all that. The legacy generator knows how when that
// begins at x, so other components take the way through a temp:
//
//     NORM  t.yw, a.xyzw     ->     NORM  t1.xy, a.yw
//                                   MOV   t.yw, t1.xy
#include "legacy/link/steps.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

bool normalizesOthers(const ztSL_INSTRUCTION& inst) {
    const uint32_t enable = inst.target.enable;
    // Of a single number it is the sign.
    return inst.opcode == ztSL_NORM && !std::has_single_bit(enable) &&
           enable != sl::firstComponents(std::popcount(enable));
}

// Each component of a target reads the next position, from x on.
uint32_t inTurn(uint32_t enable) {
    uint32_t swizzle = 0;
    for (uint32_t component = 0, position = 0; component < 4; ++component)
        if (enable >> component & 1) swizzle |= position++ << (2 * component);
    return swizzle;
}

}  // namespace

ztSTATUS tzc::tree::normalizeFromX(ztSHADER* shader) {
    const auto code = codeOf(shader);
    if (std::ranges::none_of(code, normalizesOthers)) return ztSTATUS_OK;
    sl::Emitter emitter(shader);
    for (uint32_t index = 0; index < code.size(); ++index) {
        ztSL_INSTRUCTION& inst = code[index];
        if (!normalizesOthers(inst)) continue;
        const uint32_t enable = inst.target.enable;
        sl::Source vector = sl::sourceOf(inst, 0);
        if (!vector.isConstant())
            vector = vector.swizzled(ztSL_ConvertEnable2PackedSwizzle(enable));
        emitter.before(index).setLocation(inst.srcLoc);
        const sl::Target unit = emitter.newTemp(
            inst.target.format, sl::firstComponents(std::popcount(enable)), inst.target.precision);
        inst.opcode = ztSL_MOV;
        sl::setSource(inst, 0, emitter.emit(ztSL_NORM, unit, vector).swizzled(inTurn(enable)));
    }
    return emitter.finish();
}
