// The passes of the optimiser rely on it that no instruction reads the temp that it writes. One
// that does gets a copy to read, which is made before its group.
#include "config/gates.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/emitter.h"
#include "legacy/tree/tree.h"

using namespace tzc;

namespace {

// Whether the source names the temp that the instruction writes. Offsets are left out: where one
// leads to another temp, the copy is not needed, but does no harm. A COPY to its own place changes
// nothing, and one MOV would not save all registers that it reads.
bool readsOwnTarget(const ztSL_INSTRUCTION& inst, const sl::Source& source) {
    return sl::targetIsTemp(inst) && inst.opcode != ztSL_COPY && source.isTemp() &&
           source.number() == sl::targetOf(inst).number();
}

// A select reads all before it writes, but to the optimiser's data flow its second half comes
// behind the write of the first. So neither half may reach the target in any way, also not by an
// offset or as an index register:
//
//     CMP.Z   t3, c, x         to the data flow the second half reads what the first has written,
//     CMP.NZ  t3, c, t2+1      though it wants the old value of t3
bool reachesTarget(const ztSL_INSTRUCTION& inst, const sl::Source& source) {
    const uint32_t temp = sl::targetOf(inst).number() + sl::targetOf(inst).offset();
    if (source.kind == ztSL_KIND_NONE || source.isConstant()) return false;
    if (source.isIndexed()) return source.indexReg == temp;
    return source.isTemp() && source.number() + source.offset() == temp;
}

// The first of a pair, whose result is only a step towards that of the second.
bool feedsPartner(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_FMA_MUL || inst.opcode == ztSL_LOAD || inst.opcode == ztSL_ARCTRIG0;
}

sl::Source readFrom(sl::Source source, uint32_t temp) {
    source.kind = ztSL_KIND_TEMP;
    source.index = temp;
    source.indexMode = ztSL_NOT_INDEXED;
    source.indexReg = 0;
    return source;
}

sl::Source copyOf(sl::Emitter& code, const sl::Source& source, uint32_t positions) {
    const uint32_t enable = sl::componentsRead(source.swizzle, positions);
    const sl::Target copy =
        code.newTemp(source.format, enable ? enable : uint32_t{ztSL_ENABLE_X}, source.precision);
    sl::Source whole = source;
    whole.swizzle = ztSL_ConvertEnable2Swizzle(copy.enable);
    whole.negate = whole.absolute = 0;
    code.mov(copy, whole);
    return readFrom(source, copy.index);
}

// Where both write one temp, the step gets a new one, and no copy is needed.
bool splitPair(sl::Emitter& code, ztSL_INSTRUCTION& first, ztSL_INSTRUCTION& second) {
    const sl::Target old = sl::targetOf(first);
    const auto readsStep = [&](uint32_t which) {
        const sl::Source source = sl::sourceOf(second, which);
        return readsOwnTarget(second, source) && source.index == old.index;
    };
    if (!feedsPartner(first) || (!readsStep(0) && !readsStep(1))) return false;
    sl::Target step = code.newTemp(old.format, old.enable, old.precision);
    step.rounding = old.rounding;
    step.saturate = old.saturate;
    sl::setTarget(first, step);
    for (const uint32_t which : {0, 1})
        if (readsStep(which))
            sl::setSource(second, which, readFrom(sl::sourceOf(second, which), step.index));
    return true;
}

bool splitGroup(sl::Emitter& code, std::span<ztSL_INSTRUCTION> group) {
    bool changed = group.size() == 2 && splitPair(code, group[0], group[1]);
    const bool isSelect = group.size() == 2 && sl::isSelectPair(group[0], group[1]);
    sl::Source copied[2] = {}, copies[2] = {};  // the halves of a select must read the same
    for (ztSL_INSTRUCTION& inst : group) {
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(inst, which);
            if (!readsOwnTarget(inst, source) && !(isSelect && reachesTarget(inst, source)))
                continue;
            if (!sl::readsSame(source, copied[which]) || source.format != copied[which].format) {
                copied[which] = source;
                copies[which] = copyOf(code, source, sl::positionsRead(inst));
            }
            sl::setSource(inst, which, copies[which]);
            changed = true;
        }
    }
    return changed;
}

}  // namespace

ztSTATUS ztLINKTREE_SplitTargetSourceOverlap(ztSHADER* shader) {
    const auto code = codeOf(shader);
    sl::Emitter emitter(shader);
    bool changed = false;
    for (uint32_t first = 0, end; first < code.size(); first = end) {
        end = sl::groupEnd(code, first);
        emitter.before(first).setLocation(code[first].srcLoc);
        changed |= splitGroup(emitter, code.subspan(first, end - first));
    }
    if (!changed) return ztSTATUS_OK;
    TZC_TRY(emitter.finish());
    TZC_TRY(ztSHADER_Pack(shader));
    if (ztSHADER_DumpOptimizerVerbose(shader))
        sl::dumpTitled(
            "After add mov before instructions hold the same target index and source index",
            shader);
    return ztSTATUS_OK;
}
