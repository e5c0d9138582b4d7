// What can be said of an instruction from its own record, and from those beside it: groups that are
// not whole, instructions of another stage, and results that nobody can want.
//
// What its sources name is checked in sources.cpp, and the kind of its numbers in unconverted.cpp.
#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// ---------------------------------------------------------------- groups

namespace {

ztSTATUS refuseAlone(const ztSHADER* shader, const Inst& inst, const char* partner) {
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s it", nameOf(inst),
                      sl::stageName(shader), partner);
}
ztSTATUS checkEndOfGroup(const ztSHADER* shader, const Inst* last) {
    if (!last || !sl::hasFlag(*last, sl::kTextureModifier)) return ztSTATUS_OK;
    return refuseAlone(shader, *last, "texture load behind");
}

}  // namespace

// Some mean something only side by side.
ztSTATUS checkGroups(const ztSHADER* shader) {
    sl::GroupScanner scanner;
    const Inst* last = nullptr;
    for (const Inst& inst : codeOf(shader)) {
        if (inst.opcode == ztSL_NOP) continue;
        if (!scanner.continues(inst)) {
            TZC_TRY(checkEndOfGroup(shader, last));
            if (inst.opcode == ztSL_BITEXTRACT || inst.opcode == ztSL_BITINSERT)
                return refuseAlone(shader, inst, "BITRANGE before");
        }
        last = &inst;
    }
    return checkEndOfGroup(shader, last);
}

// ---------------------------------------------------------------- places

ztSTATUS checkPlace(const ztSHADER* shader, const Inst& inst) {
    if ((inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) && inst.target.condition &&
        linkLevel() != ztNURCG_LEGACY)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader has a condition, which a JMP must test before it",
                          nameOf(inst), sl::stageName(shader));
    if ((inst.opcode == ztSL_EMIT_VERTEX || inst.opcode == ztSL_END_PRIMITIVE) &&
        shader->type != ztSHADER_TYPE_GEOMETRY)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s stands in the %s shader, and only geometry has it", nameOf(inst),
                          sl::stageName(shader));
    return ztSTATUS_OK;
}

void warnOfLoneBarrier(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    if (isOfWorkGroup(shader) || shader->type == ztSHADER_TYPE_TCS) return;
    TZC_WARN_ONCE(handed, Doubt::kWrongStage, "BARRIER in the %s shader has nobody to wait for",
                  sl::stageName(shader));
}

// A texture load is no such thing: without neighbours it takes the first level.
void warnOfNoNeighbours(HandedOver& handed, const Inst& derivative) {
    if (handed.shader->type == ztSHADER_TYPE_FRAGMENT ||
        !sl::hasFlag(derivative, sl::kPerComponent))
        return;
    TZC_WARN_ONCE(handed, Doubt::kWrongStage,
                  "%s in the %s shader compares neighbours, which only fragments have",
                  nameOf(derivative), sl::stageName(handed.shader));
}

// ---------------------------------------------------------------- what nobody can want

void warnOfCondition(HandedOver& handed, const Inst& inst) {
    const bool hasCondition = inst.target.condition != ztSL_ALWAYS;
    if (compares(inst)) {
        // A front end may have dropped the test, or taken a function that has no place for it.
        if (!hasCondition && inst.source[0].kind != ztSL_KIND_NONE)
            TZC_WARN_ONCE(handed, Doubt::kNoCondition,
                          "%s in the %s shader has sources, and no condition to test them with",
                          nameOf(inst), sl::stageName(handed.shader));
        return;
    }
    // A CALL or RET with one is refused, or means it to the legacy generator.
    if (hasCondition && inst.opcode != ztSL_CALL && inst.opcode != ztSL_RET)
        TZC_WARN_ONCE(handed, Doubt::kUntestedCondition,
                      "%s in the %s shader has a condition, which only JMP, KILL, SET and CMP test",
                      nameOf(inst), sl::stageName(handed.shader));
}

void warnOfNoTarget(HandedOver& handed, const Inst& inst) {
    const bool stores =
        inst.opcode == ztSL_STORE || inst.opcode == ztSL_STORE1 || inst.opcode == ztSL_STORE_L;
    // An atomic operation may be there for its effect alone.
    const bool isForResult =
        sl::roleOf(inst) == sl::Role::Written && !sl::hasFlag(inst, sl::kSideEffect);
    if (stores || isForResult)
        TZC_WARN_ONCE(handed, Doubt::kNoTarget,
                      "%s in the %s shader writes nothing: it enables no component", nameOf(inst),
                      sl::stageName(handed.shader));
}

// Nobody says what that gives. Kernels may shift by any number, of which only some bits count.
void warnOfConstant(HandedOver& handed, const Inst& inst) {
    const Source source = sl::sourceOf(inst, 1);
    if (sl::isFloat(inst.target.format) || sl::isFloat(source.format)) return;
    const bool isDivision = inst.opcode == ztSL_DIV || inst.opcode == ztSL_MOD;
    const bool isShift = inst.opcode == ztSL_LSHIFT || inst.opcode == ztSL_RSHIFT;
    const bool isTooLong = isShift && source.longBits() >= 32 && !sl::isLong(inst.target.format) &&
                           handed.shader->type != ztSHADER_TYPE_CL;
    if (isTooLong || (isDivision && !source.longBits()))
        TZC_WARN_ONCE(handed, Doubt::kOddConstant, "%s in the %s shader %s %d", nameOf(inst),
                      sl::stageName(handed.shader),
                      isShift ? "shifts a word by" : "divides integers by",
                      static_cast<int32_t>(source.bits()));
}

// A constant is both at once, as in an exchange that only reads.
void warnOfExpectedValue(HandedOver& handed, const Inst& exchange) {
    const Source values = sl::sourceOf(exchange, 1);
    if (values.isConstant() ||
        sl::componentAt(values.swizzle, 0) != sl::componentAt(values.swizzle, 1))
        return;
    TZC_WARN_ONCE(handed, Doubt::kExpectedValue,
                  "%s in the %s shader expects the value that it writes: the second source has one "
                  "in x and the other in y",
                  nameOf(exchange), sl::stageName(handed.shader));
}

void warnOfSpareSource(HandedOver& handed, const Inst& inst) {
    if (inst.opcode == ztSL_MOV || inst.opcode == ztSL_I2F || inst.opcode == ztSL_F2I ||
        isOfFloatsAlone(inst))
        TZC_WARN_ONCE(handed, Doubt::kSpareSource,
                      "%s in the %s shader has two sources, and reads one", nameOf(inst),
                      sl::stageName(handed.shader));
}

void warnOfCross(HandedOver& handed, const Inst& cross) {
    if (cross.target.enable & ztSL_ENABLE_W)
        TZC_WARN_ONCE(handed, Doubt::kSpareComponent,
                      "CROSS in the %s shader writes w, and gives x, y and z",
                      sl::stageName(handed.shader));
}

}  // namespace tzc::tree
