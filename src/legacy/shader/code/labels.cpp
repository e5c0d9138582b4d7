// The label table, and packing, which does away with it.
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"

using namespace tzc;

namespace tzc::sl {

// Keeps a hash table from label ids to instruction indexes, with the users of each label, until
// packing writes the indexes into the jumps and calls. Placing a label and using it both create
// its entry on demand, so a jump may come before its label. Ordinary ids also raise `labelLimit`,
// which lets a search turn down new ids at once; function labels bypass it. Packing checks the
// labels, fits the array to the code, resolves the users and only then frees the table.
bool hasLabels(const ztSHADER* shader) {
    return std::ranges::any_of(shader->labels, [](const ztLABEL* label) { return label; });
}

ztSTATUS defineLabel(ztSHADER* shader, uint32_t id, uint32_t index, ztFUNCTION* function) {
    ztLABEL* label;
    TZC_TRY(_ztSHADER_FindOrCreateLabel(shader, id, &label));
    label->defined = index;
    label->function = function;
    return ztSTATUS_OK;
}

ztSTATUS addLabelUser(ztSHADER* shader, uint32_t id, uint32_t index) {
    ztLABEL* label;
    TZC_TRY(_ztSHADER_FindOrCreateLabel(shader, id, &label));
    ztLABEL_USER* user;
    // If this fails, a label that was just created stays without users, which checkLabels() passes
    // over.
    TZC_TRY(allocate(1, &user));
    *user = {label->users, index};
    // The newest user comes first, so `label->users` is the one added last.
    label->users = user;
    return ztSTATUS_OK;
}

void freeLabels(ztSHADER* shader) {
    forEachLabel(shader, [](ztLABEL* label) {
        for (ztLABEL_USER* user : Chain(label->users)) release(user);
        release(label);
    });
    std::ranges::fill(shader->labels, nullptr);
    // The limit must fall together with the buckets: at 0 it turns down each ordinary id without a
    // search.
    shader->labelLimit = 0;
}

}  // namespace tzc::sl

uint32_t ztSHADER_FindLabel(const ztSHADER* shader, uint32_t id, ztLABEL** out) {
    if (failed(checkAlive(shader))) return 0;
    // Front ends count upwards, so a new label is known to be new, and an old one lies near the
    // head.
    if (id >= shader->labelLimit && !sl::isFunctionLabel(id)) return 0;
    for (ztLABEL* label = shader->labels[id % ztSHADER_LABEL_BUCKETS]; label; label = label->next) {
        if (label->id != id) continue;
        if (out) *out = label;
        return 1;
    }
    return 0;
}

ztSTATUS _ztSHADER_FindOrCreateLabel(ztSHADER* shader, uint32_t id, ztLABEL** out) {
    // A hit has already written `out`, which must not be null here, as a new label is written
    // through it too.
    if (ztSHADER_FindLabel(shader, id, out)) return ztSTATUS_OK;
    TZC_TRY(sl::allocate(1, out));
    ztLABEL*& head = shader->labels[id % ztSHADER_LABEL_BUCKETS];
    **out = {head, id, ztLABEL_UNDEFINED, nullptr, nullptr};
    head = *out;
    // A function from before the table was emptied keeps its label.
    ztFUNCTION* function = sl::isFunctionLabel(id) ? sl::findCallee(shader, id) : nullptr;
    if (function && function->codeLength) {
        (*out)->defined = function->codeStart;
        (*out)->function = function;
    }
    // One above the highest ordinary id so far: 3 and then 7 give 8, and a later 5 leaves it at 8.
    if (!sl::isFunctionLabel(id)) shader->labelLimit = std::max(shader->labelLimit, id + 1);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddLabel(ztSHADER* shader, uint32_t id) {
    TZC_TRY(checkAlive(shader));
    sl::closeInstruction(shader);
    ztLABEL* label;
    // A label that was only used so far is still undefined and may be placed now. Placing it again
    // at the same index is accepted as well.
    if (ztSHADER_FindLabel(shader, id, &label) && label->defined != ztLABEL_UNDEFINED &&
        label->defined != shader->lastInstruction)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s shader places label %u twice",
                          sl::stageName(shader), id);
    return sl::defineLabel(shader, id, shader->lastInstruction);
}

uint32_t ztSHADER_FindNextUsedLabelId(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    // Id 0 is not offered: an empty table gives 1, and one whose highest ordinary id is 7 gives 8.
    return std::max(shader->labelLimit, 1u);
}

// Only functions may be defined elsewhere.
static ztSTATUS checkLabels(const ztSHADER* shader) {
    const ztLABEL* lost = nullptr;
    // The walk does not stop at a hit, so of several lost labels the last one visited is reported.
    forEachLabel(shader, [&](const ztLABEL* label) {
        if (label->users && label->defined == ztLABEL_UNDEFINED && !sl::isFunctionLabel(label->id))
            lost = label;
    });
    if (!lost) return ztSTATUS_OK;
    const bool isCalled = shader->code[lost->users->index].opcode == ztSL_CALL;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the %s shader %s label %u, which is nowhere%s",
                      sl::stageName(shader), isCalled ? "calls" : "jumps to", lost->id,
                      isCalled ? ": a CALL takes the label in the function's record" : "");
}

// One that comes behind the sources of an instruction is meant for the next.
static void warnOfLostModifier(const ztSHADER* shader) {
    // When the array is full there is no slot behind the last instruction to look at.
    if (shader->lastInstruction >= shader->codeCount) return;
    const ztSL_INSTRUCTION& spare = shader->code[shader->lastInstruction];
    if (spare.opcode == ztSL_NOP && !spare.target.format && (spare.saturate || spare.rounding))
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "%s behind the last instruction of the %s shader is for none: it comes right "
                 "behind an opcode",
                 spare.saturate ? "a saturation" : "a rounding mode", sl::stageName(shader));
}

ztSTATUS ztSHADER_Pack(ztSHADER* shader) {
    TZC_TRY(checkAlive(shader));
    sl::closeInstruction(shader);
    TZC_TRY(checkLabels(shader));
    warnOfLostModifier(shader);
    const uint32_t count = shader->code ? shader->lastInstruction : 0;
    // With room for 100, 60 instructions stay where they are and only the count shrinks, while 50
    // or fewer go through resizeArray().
    if (count > shader->codeCount / 2 && count <= shader->codeCount) {
        // It keeps the memory: a copy would touch as much fresh memory again.
        shader->codeCount = count;
    } else {
        TZC_TRY(sl::resizeArray(shader->code, shader->codeCount, std::min(count, shader->codeCount),
                                count));
    }
    if (!count) return ztSTATUS_OK;  // a label in front of all code is still to get its jumps
    // This has to follow the resizing, which may replace `shader->code`, and precede freeLabels(),
    // since the users and their targets come from the table.
    sl::forEachResolvedUser(
        shader, [&](uint32_t user, uint32_t target) { shader->code[user].target.index = target; });
    sl::freeLabels(shader);
    return ztSTATUS_OK;
}
