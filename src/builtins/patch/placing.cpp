// The two ends of main, and reads of attributes that a patch stands in for.
#include "builtins/patch/placing.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"

using namespace tzc;

namespace {

constexpr uint32_t kPatchLabelBit = 0x40000000;

// The index behind main's last instruction.
uint32_t limitOfMain(const ztSHADER* shader, const sl::CodeOwners& owners) {
    uint32_t limit = shader->lastInstruction;
    while (limit && owners.at(limit - 1)) --limit;
    return limit;
}

}  // namespace

ztSTATUS _ztSHADER_InsertNOPsAt(ztSHADER* shader, uint32_t index, uint32_t count) {
    sl::Gap gap{index, sl::kJumpsEnter, count};
    return sl::openGaps(shader, {&gap, 1});
}

ztSTATUS _ztSHADER_ReserveMainEnd(ztSHADER* shader, uint32_t* outEnd) {
    TZC_TRY(ztSHADER_Pack(shader));
    sl::CodeOwners owners;
    TZC_TRY(owners.build(shader));
    const uint32_t limit = limitOfMain(shader, owners);
    const bool isClosed = limit && (shader->code[limit - 1].opcode == ztSL_RET ||
                                    shader->code[limit - 1].opcode == ztSL_NOP);
    const uint32_t end = limit - isClosed;
    if (!isClosed) TZC_TRY(_ztSHADER_InsertNOPsAt(shader, end, 1));

    for (uint32_t index = 0; index < end; ++index) {
        ztSL_INSTRUCTION& inst = shader->code[index];
        if (owners.at(index)) continue;
        if (inst.opcode == ztSL_RET) {
            inst.opcode = ztSL_JMP;
            inst.target.index = end;
        }
        // Functions may stand behind main. A jump over them ends it, too.
        if (sl::isJump(inst)) inst.target.index = std::min(inst.target.index, end);
    }
    return sl::give(outEnd, end);
}

uint32_t _ztSHADER_InsertAtMainEnd(sl::Emitter& code, ztSHADER* shader) {
    uint32_t end = 0;
    code.check(_ztSHADER_ReserveMainEnd(shader, &end));
    code.before(end);
    return end;
}

void _ztSHADER_InsertAtMainStart(sl::Emitter& code, const ztSHADER* shader) {
    int32_t start = -1;
    code.check(ztSHADER_FindMainCodeRange(shader, &start, nullptr));
    // A kernel can be main. The new code must then lie within its record: see Entry.
    code.at(start < 0 ? codeOf(shader).size() : start, sl::kCallsEnter);
}

uint32_t _ztSHADER_NewPatchLabel(sl::Emitter& code, ztSHADER* shader) {
    const uint32_t id = ztSHADER_FindNextUsedLabelId(shader) | kPatchLabelBit;
    ztLABEL* label;
    code.check(_ztSHADER_FindOrCreateLabel(shader, id, &label));
    return id;
}

uint32_t patch::elementsRead(const ztSHADER* shader, const ztATTRIBUTE* attribute) {
    uint32_t count = 0;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const sl::Source& source : {sl::sourceOf(inst, 0), sl::sourceOf(inst, 1)})
            if (reads(source, attribute))
                count = std::max(count, source.isIndexed() ? UINT32_MAX : source.offset() + 1);
    return std::min(count, sl::registerCountOf(attribute));
}

sl::Source patch::redirected(sl::Source source, uint32_t temp) {
    source.kind = ztSL_KIND_TEMP;
    if (source.isIndexed()) {
        source.setNumber(temp);
        return source;
    }
    source.setNumber(temp + source.offset());
    return source.atOffset(0);
}

void _ztSHADER_RedirectAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t temp) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(inst, which);
            if (patch::reads(source, attribute))
                sl::setSource(inst, which, patch::redirected(source, temp));
        }
}
