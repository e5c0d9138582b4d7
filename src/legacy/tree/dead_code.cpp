// Deletes what of a stage is not needed. There are two ways:
//
// - ztLINKTREE_RemoveDeadCode() searches from the outputs and the instructions with a side effect.
//   Whatever is needed keeps all that it reads, and a needed temp keeps all its writers.
// - ztLINKTREE_CleanUp() only looks for results that nobody reads, which other steps have left.
//
// In both a group stays or goes whole.
#include "config/chip.h"
#include "legacy/shader/code/calls.h"
#include "legacy/tree/flow.h"
#include "tzc/debuginfo.h"
#include "tzc/legacy/link.h"
#include "tzc/options.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Its real body, which reads the arguments, comes later.
bool isOpaque(const ztSHADER* shader, const ztFUNCTION* function) {
    return !function->codeLength || sl::isFromBuiltinLibrary(function) ||
           (function->flags & (ztFUNCTION_FLAG_INTRINSIC | ztFUNCTION_FLAG_EXTERN)) ||
           sl::isVisionFunction(shader, function);
}

void addRoots(const ztLINKTREE* tree, Sources& needed) {
    for (uint32_t number = 0; number < tree->tempCount; ++number) {
        const ztLINKTREE_TEMP& temp = tree->tempArray[number];
        if (temp.isOutput || (temp.function && isOpaque(tree->shader, temp.function)))
            needed.addTemp(number);
    }
    for (uint32_t index = 0; index < tree->codeCount; ++index)
        if (sl::hasFlag(tree->shader->code[index], sl::kSideEffect)) needed.addGroup(index);
}

// An attribute that an earlier link has disabled stays dead: the driver goes on with the registers
// that the others got then.
void markAllLive(ztLINKTREE* tree, uint32_t deadAttributeFlags) {
    for (const ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (attribute->flags & ztATTRIBUTE_FLAG_ENABLED && !(attribute->flags & deadAttributeFlags))
            tree->attributeArray[attribute->index].inUse = true;
    for (ztLINKTREE_TEMP& temp : std::span(tree->tempArray, tree->tempCount)) temp.inUse = true;
}

// A debugger would miss the variables that nobody reads. The passes that come later drop them as
// well, but know where their values are.
bool keepsVariables(const ztLINKTREE* tree) {
    return tree->shader->debugInfo && usesFullLinker(&tree->hwCaps);
}

void addVariables(const ztLINKTREE* tree, Sources& needed) {
    const TZC_DI_CONTEXT& info = *tree->shader->debugInfo;
    for (const TZC_DI_SW_LOCATION& place : std::span(info.swLocs, info.swLocCount)) {
        if (!place.isRegister || place.isUniform) continue;
        for (uint32_t temp = place.regFirst; temp <= place.regLast && temp < tree->tempCount;
             ++temp)
            needed.addTemp(temp);
    }
}

// Nobody reads what it writes.
bool isNeedless(const ztLINKTREE* tree, const ztSL_INSTRUCTION& inst) {
    if (sl::hasFlag(inst, sl::kSideEffect)) return false;
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        if (!use.isWritten()) continue;
        const ztLINKTREE_TEMP& temp = tree->tempArray[use.temp];
        const bool isUnread =
            tree->buildFlags & ztLINK_DEAD_CODE && temp.isPrivate() && !temp.users;
        const bool isNeeded = temp.inUse && !isUnread;
        if (isNeeded || !use.isPlain()) return false;
    }
    return true;
}

}  // namespace

ztSTATUS ztLINKTREE_RemoveDeadCode(ztLINKTREE* tree) {
    if (ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_ALTERNATIVE_LINK_STEP) {
        ztLINKTREE_MarkAllLive(tree);
        return ztSTATUS_OK;
    }
    // A debugger would be shown an older value where an element has lost some assignments alone.
    Sources needed(tree, /*hasWholeArrays=*/tree->shader->debugInfo);
    TZC_TRY(needed.prepare());
    addRoots(tree, needed);
    if (keepsVariables(tree)) addVariables(tree, needed);
    needed.ztLINKTREE_MarkDependencies();  // adds all that these come from

    for (uint32_t temp = 0; temp < tree->tempCount; ++temp)
        tree->tempArray[temp].inUse = needed.hasTemp(temp);
    // Those that are always used have been marked since the tree was built.
    for (uint32_t position = 0; position < tree->attributeCount; ++position)
        tree->attributeArray[position].inUse |= needed.hasAttribute(position);
    bool changed = false;
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        ztSL_INSTRUCTION& inst = tree->shader->code[index];
        if (needed.hasInstruction(index) || inst.opcode == ztSL_NOP) continue;
        inst = {};
        changed = true;
    }
    return changed ? refresh(tree) : ztSTATUS_OK;
}

void ztLINKTREE_MarkAllLive(ztLINKTREE* tree) {
    markAllLive(tree, ztATTRIBUTE_FLAG_PACKED_AWAY);
}

void ztLINKTREE_MarkAllLiveUnpacked(ztLINKTREE* tree) {
    markAllLive(tree, ztATTRIBUTE_FLAG_PACKED_AWAY | ztATTRIBUTE_FLAG_UNUSED);
}

ztSTATUS ztLINKTREE_CleanUp(ztLINKTREE* tree) {
    if (ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_ALTERNATIVE_LINK_STEP ||
        keepsVariables(tree))
        return ztSTATUS_OK;
    bool changed = false;
    for (uint32_t first = 0; first < tree->codeCount; first = tree->codeArray[first].groupEnd) {
        const auto group =
            codeOf(tree->shader).subspan(first, tree->codeArray[first].groupEnd - first);
        if (sl::roleOf(group.back()) != sl::Role::Written ||
            !std::ranges::all_of(group, [&](const auto& inst) { return isNeedless(tree, inst); }))
            continue;
        std::ranges::fill(group, ztSL_INSTRUCTION{});
        changed = true;
    }
    return changed ? refresh(tree) : ztSTATUS_OK;
}

// An attribute that goes keeps its record where that is still needed: the members of an io block
// are chained through their records, and separate stages are compared by all that they declare.
void ztLINKTREE_RemoveUnusedAttributes(ztLINKTREE* tree) {
    ztSHADER* shader = tree->shader;
    const bool freesRecords = shader->type == ztSHADER_TYPE_FRAGMENT &&
                              !usesFullLinker(&tree->hwCaps) &&
                              !(tree->buildFlags & ztLINK_SEPARATE_STAGES);
    for (ztATTRIBUTE*& attribute : std::span(shader->attributes, tree->attributeCount)) {
        if (!attribute || tree->attributeArray[attribute->index].inUse ||
            attribute->flags & (ztATTRIBUTE_FLAG_PACKED_AWAY | ztATTRIBUTE_FLAG_ALWAYS_USED))
            continue;
        attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_ENABLED};
        if (freesRecords && attribute->ioBlockIndex == -1 &&
            !tree->attributeArray[attribute->index].users)
            sl::release(attribute);
    }
}

void tzc::tree::dropOutput(ztLINKTREE* tree, uint32_t position) {
    ztOUTPUT*& output = tree->shader->outputs[position];
    tree->outputArray[position].tempIndex = -1;
    if (output->ioBlockIndex == -1 && !tree->outputArray[position].isCaptured) sl::release(output);
}
