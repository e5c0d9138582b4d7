// Links the vertex and the fragment tree for the legacy generator: each input of the fragment stage
// that is in use finds its output, and they take the slots in the order of the inputs, as the
// registers of the fragment stage do. The new linker connects the stages itself.
#include "legacy/link/varyings.h"

#include "config/chip.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/link/interfaces.h"
#include "legacy/link/locations.h"
#include "legacy/link/pack_varyings.h"
#include "legacy/shader/refusal.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Decides both whether varyings get slots here and which check of locations a stage goes through.
bool isForLegacyGenerator(const ztLINKTREE* tree) {
    return !usesFullLinker(&tree->hwCaps);
}

// The chip makes the built-ins itself, and what was packed away comes with another input.
bool needsOutput(const ztATTRIBUTE* input) {
    const int32_t id = sl::builtinIdOf(input);
    return !(input->flags & ztATTRIBUTE_FLAG_PACKED_AWAY) && id != ztBUILTIN_LAST_FRAG_DATA &&
           id != ztBUILTIN_HELPER_INVOCATION && id != ztBUILTIN_FRONT_FACING &&
           !cg::sampleSourceOf(input);
}

// Returns null where nothing matches. giveSlots() then decides whether that matters, as an input
// that is not in use may lack an output.
const ztOUTPUT* outputFor(const ztSHADER* vertex, const ztSHADER* fragment,
                          const ztATTRIBUTE* input) {
    return outputsOf(vertex).find([&](const ztOUTPUT* output) {
        // Only the first element of an array can match. connect() reaches the others by counting
        // up from its index.
        if (output->arrayIndex) return false;
        // Locations decide only if both sides have one. If either lacks it, the pair is compared
        // by ztLINKTREE_IsSameVarying() instead.
        if (!hasLocation(output) || !hasLocation(input))
            return ztLINKTREE_IsSameVarying(vertex, output, fragment, input);
        // The type is part of the match, so an output of another type at this location counts as
        // not found, and refuseUnwritten() looks for it again to give the better message.
        return output->location == input->location && output->type == input->type;
    });
}

// From ES 3.0 and desktop GLSL 4.20 on only outputs are declared so.
bool hasInvariantInputs(const ztSHADER* shader) {
    return !ztSHADER_IsTorveCompiler(shader) && !isDesktopSince(shader, ztCOMPILER_VERSION(4, 2));
}

// The position of a fragment is no copy of that of the vertices.
bool agree(const ztSHADER* vertex, const ztOUTPUT* output, const ztSHADER* fragment,
           const ztATTRIBUTE* input) {
    // The negations turn two flags of different sets into plain truth values, which compare
    // correctly whichever bits they occupy.
    const bool sameInvariance =
        !(output->flags & ztOUTPUT_FLAG_INVARIANT) == !(input->flags & ztATTRIBUTE_FLAG_INVARIANT);
    return sl::isBuiltin(output, ztBUILTIN_POSITION) ||
           (ztLINKTREE_AreInterpolatedAlike(output, fragment, input) &&
            output->type == input->type && output->arrayLength == input->arrayLength &&
            (sameInvariance || !hasInvariantInputs(vertex)) &&
            (output->ioBlockIndex == -1) == (input->ioBlockIndex == -1));
}

// Fills one record per element, all naming the same input, and moves the slot on by the rows of
// each. With a type of 3 rows, an array of 2 and a slot of 4, element 0 gets 4 to 6, element 1
// gets 7 to 9, and the next input starts at 10.
void connect(ztLINKTREE* vertex, const ztOUTPUT* output, const ztATTRIBUTE* input, int32_t* slot) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(input);
    // The records end with the last output, so an input array that is longer than what is left
    // from here must not be followed to its end.
    const uint32_t length = std::min(input->arrayLength, vertex->outputCount - output->index);
    for (uint32_t element = 0; element < length; ++element) {
        ztLINKTREE_OUTPUT& entry = vertex->outputArray[output->index + element];
        entry.isLinked = true;
        entry.isArrayElement = length > 1;
        entry.packedOutput = entry.outputIndex = output->index;
        entry.components = type.components;
        // The rows of the whole array, the same in each record, while the slots below are those of
        // one element.
        entry.rows = type.rows * length;
        entry.element = element;
        entry.attributeIndex = input->index;
        entry.fragmentIndex = entry.fragmentLast = *slot;
        // The record of the position still holds the next free slot, but as the count stays, the
        // input after it gets that same number.
        if (sl::isBuiltin(output, ztBUILTIN_POSITION)) continue;  // which takes none
        *slot += type.rows;
        entry.fragmentLast = *slot - 1;
    }
}

ztSTATUS refusePair(const ztSHADER* vertex, const ztOUTPUT* output, const ztSHADER* fragment,
                    const ztATTRIBUTE* input) {
    return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                      "'%s' of the %s stage and '%s' of the %s stage are declared differently",
                      sl::shownName(output), sl::stageName(vertex), sl::shownName(input),
                      sl::stageName(fragment));
}

// Another type may lie at its location.
ztSTATUS refuseUnwritten(const ztSHADER* vertex, const ztSHADER* fragment,
                         const ztATTRIBUTE* input) {
    // Compares locations alone, without the type that outputFor() also asks for. A hit therefore
    // means a conflict of declarations and not a missing output.
    const ztOUTPUT* other = outputsOf(vertex).find([&](const ztOUTPUT* output) {
        return hasLocation(output) && hasLocation(input) && output->location == input->location;
    });
    if (other) return refusePair(vertex, other, fragment, input);
    return TZC_REFUSE(ztSTATUS_NO_MATCHING_OUTPUT,
                      "the %s stage reads '%s', which the %s stage does not write",
                      sl::stageName(fragment), sl::shownName(input), sl::stageName(vertex));
}

ztSTATUS giveSlots(ztLINKTREE* vertex, const ztLINKTREE* fragment) {
    // Clears what an earlier link left, since varyings can be linked again after the code has
    // changed. An output that no input claims below keeps isLinked false, by which
    // dropUnreadOutputs() knows it.
    for (ztLINKTREE_OUTPUT& entry : std::span(vertex->outputArray, vertex->outputCount)) {
        entry.isLinked = entry.isPacked = false;
        entry.attributeIndex = -1;
        entry.slotShift = 0;
    }
    int32_t slot = 0;
    for (const ztATTRIBUTE* input : attributesOf(fragment->shader)) {
        if (!needsOutput(input)) continue;
        // The declarations must agree even if nobody reads the input. Only a read one needs an
        // output.
        const ztOUTPUT* output = outputFor(vertex->shader, fragment->shader, input);
        if (output && !agree(vertex->shader, output, fragment->shader, input))
            return refusePair(vertex->shader, output, fragment->shader, input);
        if (!fragment->attributeArray[input->index].inUse) continue;
        if (!output) return refuseUnwritten(vertex->shader, fragment->shader, input);
        connect(vertex, output, input, &slot);
    }
    return ztSTATUS_OK;
}

bool isCaptured(const ztSHADER* shader, const ztOUTPUT* output) {
    // The index of element 0 of the array: element 2 at index 7 gives 5. Capturing one element
    // thus keeps them all.
    const uint32_t first = output->index - output->arrayIndex;
    return std::ranges::any_of(feedbackVaryingsOf(shader), [&](const ztFEEDBACK_VARYING& varying) {
        return varying.output && varying.output->index - varying.output->arrayIndex == first;
    });
}

// The index may start from any row of any element.
bool isIndexedWithoutVariable(const ztLINKTREE* tree, const ztOUTPUT* output) {
    const uint32_t first = output->index - output->arrayIndex;
    return outputsOf(tree->shader).find([&](const ztOUTPUT* element) {
        const ztLINKTREE_OUTPUT& entry = tree->outputArray[element->index];
        // The test for a negative tempIndex must come first, as the span below starts at that
        // index.
        return element->index - element->arrayIndex == first && entry.tempIndex >= 0 &&
               std::ranges::any_of(
                   std::span(tree->tempArray + entry.tempIndex, entry.tempCount),
                   [](const ztLINKTREE_TEMP& row) { return row.isIndexed && !row.variable; });
    });
}

// An indexed array without a variable stays whole: only its records say how far the index reaches.
ztSTATUS dropUnreadOutputs(ztLINKTREE* vertex) {
    bool changed = false;
    for (const ztOUTPUT* output : outputsOf(vertex->shader)) {
        ztLINKTREE_OUTPUT& entry = vertex->outputArray[output->index];
        // Recorded for each output, also for those that stay for another reason.
        entry.isCaptured = isCaptured(vertex->shader, output);
        if (sl::isBuiltin(output) || entry.isLinked || entry.isCaptured ||
            isIndexedWithoutVariable(vertex, output))
            continue;
        dropOutput(vertex, output->index);
        changed = true;
    }
    // One refresh serves all that were dropped, and a tree that lost nothing needs none.
    return changed ? refresh(vertex) : ztSTATUS_OK;
}

// The vertex shader alone is asked whether it may be packed, in addition to the global option that
// the caller tests.
ztSTATUS ztLINKTREE_PackVaryings(ztLINKTREE* vertex, ztLINKTREE* fragment) {
    return ztOPT_doVaryingPackingForShader(vertex->shader)
               ? ztLINKTREE_PackVaryingsNow(vertex, fragment)
               : ztSTATUS_OK;
}

}  // namespace

// The order matters: giveSlots() marks the outputs that are read, and only then can the unread
// ones go. Both steps run even without packing.
ztSTATUS ztLINKTREE_LinkVaryings(const Trees& trees, bool packs) {
    ztLINKTREE *vertex = trees[kVertex], *fragment = trees[kFragment];
    if (!vertex || !fragment || !isForLegacyGenerator(vertex)) return ztSTATUS_OK;
    TZC_TRY(giveSlots(vertex, fragment));
    TZC_TRY(dropUnreadOutputs(vertex));
    if (!packs || !ztGetOptimizerOption()[ztOPTION_PACK_VARYING]) return ztSTATUS_OK;
    ztLINKTREE_RemoveUnusedAttributes(fragment);
    return ztLINKTREE_PackVaryings(vertex, fragment);
}

ztSTATUS ztLINKTREE_LinkTrees(const Trees& trees, bool packs) {
    const ztLINKTREE *vertex = trees[kVertex], *fragment = trees[kFragment];
    const ztLINKTREE* previous = nullptr;
    for (const Slot slot : kPipelineOrder) {
        const ztLINKTREE* tree = trees[slot];
        // An absent stage leaves the previous one in place, so that a vertex stage is compared
        // directly with the fragment stage if nothing lies between them.
        if (!tree) continue;
        if (isForLegacyGenerator(tree)) {
            TZC_TRY(ztLINKTREE_CheckLocations(tree));
            markSharedLocations(tree->shader);
            if (previous) warnOfOtherLocations(previous->shader, tree->shader);
        } else if (previous) {
            TZC_TRY(checkVaryingLocations(previous->shader, tree->shader));
        }
        previous = tree;
    }
    // A lone stage, or a pipeline without one of these two, has had its locations checked above
    // and needs no more.
    if (!vertex || !fragment) return ztSTATUS_OK;
    TZC_TRY(ztLINKTREE_LinkVaryings(trees, packs));
    // Uniforms are matched only for the legacy generator, but storage blocks for both.
    if (isForLegacyGenerator(vertex))
        TZC_TRY(ztLINKTREE_LinkUniforms(vertex->shader, fragment->shader));
    return ztLINKTREE_LinkStorageBlocks(vertex->shader, fragment->shader);
}
