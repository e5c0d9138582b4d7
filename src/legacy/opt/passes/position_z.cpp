// Tells the driver whether the position of a vertex gets its z from its w, as it does where a
// shader puts all that it draws on the far plane.
#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

namespace {

constexpr uint32_t kZ = 2, kW = 3;
constexpr uint32_t kLongestMoveChain = 16;  // that is followed

// Whether this code, which writes the position's z, takes it from w. This does not mean that both
// are equal. Here it does, if t1 is the position:
//
//     MOV t2.y, t1.w         MOV t1.z, t2.y    through a chain of MOVs
//     MUL t2.y, t1.w, a.x    MOV t1.z, t2.y    which any instruction may begin that reads w
//     MOV t1, t2.xyww                          since both get the same number
bool takesZFromW(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code, uint32_t position) {
    if (code->instruction.target.enable & ztSL_ENABLE_W) {
        const Source both = sourceOf(code->instruction, 0);
        return code->instruction.opcode == ztSL_MOV && both.isTemp() &&
               componentAt(both.swizzle, kZ) == componentAt(both.swizzle, kW);
    }
    uint32_t component = kZ;
    const auto readsW = [&](const Source& source) {
        return source.isTemp() && isDirect(source) && source.index == position &&
               componentAt(source.swizzle, component) == kW;
    };
    for (uint32_t step = 0; code && step < kLongestMoveChain; ++step) {
        const Source source = sourceOf(code->instruction, 0);
        if (readsW(source) || readsW(sourceOf(code->instruction, 1))) return true;
        if (code->instruction.opcode != ztSL_MOV || !source.isTemp()) return false;
        component = componentAt(source.swizzle, component);
        const Read* read = readAt(optimizer, code, Place::Source0);
        code = read ? optimizer->flow.values[read->values[component]].code : nullptr;
    }
    return false;
}

}  // namespace

ztSTATUS notePositionZ(ztOPTIMIZER* optimizer) {
    ztSHADER* shader = optimizer->shader;
    const ztOUTPUT* position = outputsOf(shader).find(
        [](const ztOUTPUT* one) { return sl::isBuiltin(one, ztBUILTIN_POSITION); });
    if (shader->type != ztSHADER_TYPE_VERTEX || !position) return ztSTATUS_OK;
    TZC_TRY(needReads(optimizer));
    for (const ztOPT_CODE* code : optimizer->codes) {
        const Target target = targetOf(code->instruction);
        // Of several writes, the last in the code decides.
        if (roleOf(code->instruction) == Role::Written && isDirect(target) &&
            target.index == position->tempIndex && target.enable & ztSL_ENABLE_Z)
            shader->positionZFromW = takesZFromW(optimizer, code, position->tempIndex);
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl::opt
