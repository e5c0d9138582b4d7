// Decides jumps whose operands are known, and makes one vector comparison of a run of like ones.
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kLongestMoveChain = 16;  // that is followed

// What the driver would put into the component of a uniform that holds a load-time constant. Such a
// uniform has the enabled components packed, and the record of its value, at ltcPlace, has them in
// their places. None is enabled while the value is not known.
std::optional<uint32_t> loadTimeValue(const ztSHADER* shader, const Source& source,
                                      uint32_t component) {
    const ztUNIFORM* uniform = uniformByNumber(shader, source.number());
    if (!uniform || !(uniform->flags & ztUNIFORM_FLAG_LOAD_TIME_CONSTANT) || !shader->ltcValues ||
        static_cast<uint32_t>(uniform->ltcPlace) >= shader->ltcUniformCount)
        return std::nullopt;
    const ztOPT_LTC_VALUE& value = shader->ltcValues[uniform->ltcPlace];
    uint32_t enabledBefore = 0;
    for (uint32_t place = 0; place < 4; ++place) {
        if (!(value.enable >> place & 1)) continue;
        if (enabledBefore++ == component) return value.value[place].bits;
    }
    return std::nullopt;
}

// The number that a scalar source reads, before its modifiers. It may come through a chain of
// copies, each of which may take it from another component:
//
//     MOV     t2.x, 5
//     MOV     t3.y, t2.x
//     JMP.EQ  far, t3.y, a.x     the source 0 is 5
std::optional<uint32_t> ztOpt_GetConstantSourceValue(const ztOPTIMIZER* optimizer,
                                                     const ztOPT_CODE* code, uint32_t which) {
    uint32_t component = 0;  // that is wanted of the source
    for (uint32_t step = 0; step < kLongestMoveChain; ++step) {
        const Source source = sourceOf(code->instruction, which);
        if (source.isConstant()) return source.bits();
        component = componentAt(source.swizzle, component);
        if (!isDirect(source)) break;
        if (source.isUniform()) return loadTimeValue(optimizer->shader, source, component);
        const Read* read = readAt(optimizer, code, placeOfSource(which));
        if (!read) break;
        const Value& value = optimizer->flow.values[read->values[component]];
        if (!value.code || value.operands || !isCopy(value.code->instruction) ||
            !isWord(value.code->instruction.target.format))
            break;
        // On to the source of the MOV that has written it.
        code = value.code;
        which = 0;
    }
    return std::nullopt;
}

bool mayBeDecided(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_JMP && inst.target.condition;
}

void makeUnconditional(ztSL_INSTRUCTION& jump) {
    jump.target.condition = ztSL_ALWAYS;
    setSource(jump, 0, {});
    setSource(jump, 1, {});
}

// Whether the jump may be the first of several that become one; see mergeRun(). That one has the
// inverse condition, which must need all components:
//
//     EQ                           no: NE needs only one
//     NE, NZ, Z                    yes
//     L, LE, G, GE, LZ, LEZ, ...   yes, but for floats in OpenCL: with NaN both an order and its
//                                  opposite fail, and only OpenCL promises that
//     the others                   no: they have no inverse
bool startsRun(const ztOPTIMIZER* optimizer, const ztSL_INSTRUCTION& inst) {
    const uint32_t condition = inst.target.condition;
    const bool isOrdered =
        condition != ztSL_COND_NE && condition != ztSL_COND_NZ && condition != ztSL_COND_Z;
    const bool mayMeetNan =
        languageOf(optimizer->shader) == ztLANGUAGE_CL && isFloat(inst.source[0].format);
    return inst.opcode == ztSL_JMP && condition != ztSL_COND_EQ &&
           ztSL_InvertCondition(condition, nullptr) && !(isOrdered && mayMeetNan) &&
           hasPlainRegisters(inst) && isScalar(inst.source[0]) && isScalar(inst.source[1]);
}

// The same jump, that compares other components of the same operands.
bool continuesRun(const ztOPT_CODE* first, const ztOPT_CODE* code) {
    const ztSL_INSTRUCTION& inst = code->instruction;
    if (inst.opcode != ztSL_JMP || code->jumpCount || code->target != first->target ||
        inst.target.condition != first->instruction.target.condition)
        return false;
    for (const uint32_t which : {0, 1}) {
        Source model = sourceOf(first->instruction, which);
        model.swizzle = inst.source[which].swizzle;
        if (!isScalar(model) || model.format != inst.source[which].format ||
            !readsSame(model, sourceOf(inst, which)))
            return false;
    }
    return true;
}

// Lets the first comparison of a run also compare what the one with this place in the run does.
void addComparison(ztSL_INSTRUCTION& merged, uint32_t place, const ztSL_INSTRUCTION& inst) {
    for (const uint32_t which : {0, 1})
        for (uint32_t position = place; position < 4; ++position)
            merged.source[which].swizzle = ztOpt_SetSwizzleComponent(
                merged.source[which].swizzle, position, componentAt(inst.source[which].swizzle, 0));
}

// Makes two jumps of a run:
//
//           JMP.L  far, a.x, b.x           JMP.GE  next, a.xy, b.xy
//           JMP.L  far, a.y, b.y           JMP     far
//     next:                          next:
//
// A JMP needs all components, so the first is taken only when neither test holds. Gives the last
// jump of the run, behind which stands at least the RET that ends each list.
ztOPT_CODE* mergeRun(ztOPT_CODE* first) {
    ztSL_INSTRUCTION& merged = first->instruction;
    ztOPT_CODE* last = first;
    uint32_t count = 1;
    for (; count < 4 && continuesRun(first, last->next); ++count) {
        last = last->next;
        addComparison(merged, count, last->instruction);
    }
    if (last == first) return last;
    for (ztOPT_CODE* code = first->next; code != last; code = code->next) ztOpt_DeleteCode(code);
    uint32_t inverse;
    ztSL_InvertCondition(merged.target.condition, &inverse);
    merged.target.condition = inverse;
    merged.target.enable = firstComponents(count);
    first->target = last->next;
    // Nobody lowers the old target's count. It may be too high until all are made anew, never too
    // low.
    ++first->target->jumpCount;
    makeUnconditional(last->instruction);
    return last;
}

}  // namespace

std::optional<bool> opt::isTaken(const ztOPTIMIZER* optimizer, const ztOPT_CODE* jump) {
    const ztSL_INSTRUCTION& inst = jump->instruction;
    const uint32_t format = inst.source[0].format;
    // From NZ on the conditions ask of one source.
    uint32_t values[2] = {};
    for (uint32_t which = 0; which < (inst.target.condition < ztSL_COND_NZ ? 2 : 1); ++which) {
        const Source source = sourceOf(inst, which);
        if (!isScalar(source) || !hasPlainRegisters(inst) ||
            isFloat(source.format) != isFloat(format))
            return std::nullopt;
        const auto value = ztOpt_GetConstantSourceValue(optimizer, jump, which);
        if (!value) return std::nullopt;
        values[which] = applyModifiers(source, *value);
    }
    return conditionHolds(inst.target.condition, values[0], values[1], format);
}

// Makes jumps whose condition is known unconditional, or deletes them.
ztSTATUS ztOpt_RemoveRedundantChecks(ztOPTIMIZER* optimizer) {
    if (isHuge(optimizer) || !countCodes(optimizer, mayBeDecided)) return ztSTATUS_OK;
    TZC_TRY(needReads(optimizer));
    // Computes the load-time constants that depend on no uniform.
    TZC_TRY(ztSHADER_EvaluateLTCValueWithinLinkTime(optimizer->shader));
    bool hasChanged = false;
    for (ztOPT_CODE* code : optimizer->flow.order) {
        if (!mayBeDecided(code->instruction)) continue;
        const std::optional<bool> verdict = isTaken(optimizer, code);
        if (!verdict) continue;
        if (*verdict)
            makeUnconditional(code->instruction);
        else
            ztOpt_DeleteCode(code);
        hasChanged = true;
    }
    if (!hasChanged) return ztSTATUS_OK;
    TZC_TRY(ztOpt_RebuildDataFlow(optimizer));
    // This also deletes the jumps that now skip nothing.
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst) ztOpt_RemoveUnreachableCode(function);
    return finish(optimizer, /*hasChanged=*/true, "Removed redundant checkings from the shader");
}

// Makes one jump of up to four, as mergeRun() shows.
ztSTATUS ztOpt_MergeBranches(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    const auto& codes = optimizer->codes;
    bool hasChanged = false;
    for (uint32_t id = 0; id < codes.size(); ++id) {
        if (!startsRun(optimizer, codes[id]->instruction)) continue;
        const uint32_t last = mergeRun(codes[id])->id;
        hasChanged |= last != id;
        id = last;
    }
    // A jump to the jump right behind it goes where that one goes.
    for (uint32_t id = codes.size(); id--;) {
        ztOPT_CODE* next = codes[id]->next;
        if (!isGoto(codes[id]->instruction) || codes[id]->target != next ||
            !isGoto(next->instruction) || next->jumpCount != 1)
            continue;
        codes[id]->target = next->target;
        ztOpt_DeleteCode(next);
        hasChanged = true;
    }
    return finish(optimizer, hasChanged, "After merge branch code");
}
