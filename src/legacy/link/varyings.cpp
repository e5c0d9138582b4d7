// Checks the locations in all stages, and links the vertex and the fragment tree. The new linker
// connects the stages itself; for the legacy generator each input of the fragment stage that is in
// use finds its output here, and they take the slots in the order of the inputs, as the registers
// of the fragment stage do.
#include "legacy/link/varyings.h"

#include "config/chip.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/link/interfaces.h"
#include "legacy/link/pack_varyings.h"
#include "legacy/shader/refusal.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

bool isForLegacyGenerator(const ztLINKTREE* tree) {
    return !usesFullLinker(&tree->hwCaps);
}

// The locations of other built-ins are only what their front end happened to give them.
template <class Record>
bool hasLocation(const Record* record) {
    return record->location != -1 &&
           (!sl::isBuiltin(record) || sl::isBuiltin(record, ztBUILTIN_COLOR));
}

bool overlap(const ztATTRIBUTE* a, const ztATTRIBUTE* b) {
    const auto counts = [](const ztATTRIBUTE* attribute) {
        return hasLocation(attribute) && !(attribute->flags & ztATTRIBUTE_FLAG_PACKED_AWAY);
    };
    return counts(a) && counts(b) && a->location < int64_t{b->location} + sl::registerCountOf(b) &&
           b->location < int64_t{a->location} + sl::registerCountOf(a);
}

template <class Record>
ztSTATUS refuseLocation(const ztSHADER* shader, const Record* second) {
    return TZC_REFUSE(ztSTATUS_LOCATION_USED_TWICE,
                      "'%s' of the %s stage has location %d, which another one has too",
                      sl::shownName(second), sl::stageName(shader), second->location);
}

ztSTATUS ztLINKTREE_CheckLocations(const ztLINKTREE* tree) {
    const ztSHADER* shader = tree->shader;
    for (ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (!Members<ztATTRIBUTE>(shader->attributes, attribute->index).find([&](auto* earlier) {
                return overlap(earlier, attribute);
            }))
            continue;
        // The compiler 1.1 is that of ES 2, where an application may bind two inputs to one.
        if (!ztSHADER_IsES11Compiler(shader)) return refuseLocation(shader, attribute);
        attribute->flags |= ztATTRIBUTE_FLAG_SHARES_LOCATION;
    }
    // outputFor() finds an output by its first location, so only that must be its own.
    for (const ztOUTPUT* output : outputsOf(shader))
        if (hasLocation(output) &&
            Members<ztOUTPUT>(shader->outputs, output->index).find([&](const ztOUTPUT* earlier) {
                return hasLocation(earlier) && earlier->location == output->location;
            }))
            return refuseLocation(shader, output);
    return ztSTATUS_OK;
}

// For programs of the new linker, which finds colours and the members of blocks by their names.
template <class Record>
bool hasOwnPlace(const Record* record) {
    return record->location != -1 && !sl::isBuiltin(record) && record->ioBlockIndex == -1;
}

// The fields of a structure may share its location, and a patch has locations of its own.
template <class Record>
bool lieInOnePlace(const Record* a, const Record* b) {
    static_assert(uint32_t{ztATTRIBUTE_FLAG_PER_PATCH} == uint32_t{ztOUTPUT_FLAG_PER_PATCH});
    return hasOwnPlace(a) && hasOwnPlace(b) && a->location == b->location &&
           a->fieldIndex == b->fieldIndex && !((a->flags ^ b->flags) & ztOUTPUT_FLAG_PER_PATCH);
}

// The second of two outputs that the input may mean. Those without a location are numbered, so one
// that has the input's name too is the right one.
const ztOUTPUT* rivalFor(const ztSHADER* producer, const ztSHADER* consumer,
                         const ztATTRIBUTE* input) {
    const ztOUTPUT* first = nullptr;
    const ztOUTPUT* second = nullptr;
    for (const ztOUTPUT* output : outputsOf(producer)) {
        if (output->location != input->location || !hasOwnPlace(output)) continue;
        if (ztLINKTREE_IsSameVarying(producer, output, consumer, input)) return nullptr;
        if (!first)
            first = output;
        else if (lieInOnePlace(first, output))
            second = output;
    }
    return second;
}

// The name joins the two then, and a driver may have meant the location.
void warnOfOtherLocation(const ztSHADER* producer, const ztSHADER* consumer,
                         const ztATTRIBUTE* input) {
    const ztOUTPUT* output = outputsOf(producer).find([&](const ztOUTPUT* output) {
        return hasOwnPlace(output) && ztLINKTREE_IsSameVarying(producer, output, consumer, input);
    });
    if (!output || output->location == input->location) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INTERFACE_MISMATCH),
                         "'%s' has location %d in the %s stage, and %d in the %s stage",
                         input->name, output->location, sl::stageName(producer), input->location,
                         sl::stageName(consumer));
}

// The new linker looks at attributes and colours itself.
ztSTATUS checkVaryingLocations(const ztSHADER* producer, const ztSHADER* consumer) {
    for (const ztATTRIBUTE* input : attributesOf(consumer)) {
        if (!hasOwnPlace(input)) continue;
        if (Members<ztATTRIBUTE>(consumer->attributes, input->index).find([&](auto* earlier) {
                return lieInOnePlace(earlier, input);
            }))
            return refuseLocation(consumer, input);
        if (const ztOUTPUT* rival = rivalFor(producer, consumer, input))
            return refuseLocation(producer, rival);
        warnOfOtherLocation(producer, consumer, input);
    }
    return ztSTATUS_OK;
}

// The chip makes the built-ins itself, and what was packed away comes with another input.
bool needsOutput(const ztATTRIBUTE* input) {
    const int32_t id = sl::builtinIdOf(input);
    return !(input->flags & ztATTRIBUTE_FLAG_PACKED_AWAY) && id != ztBUILTIN_LAST_FRAG_DATA &&
           id != ztBUILTIN_HELPER_INVOCATION && id != ztBUILTIN_FRONT_FACING &&
           !cg::sampleSourceOf(input);
}

const ztOUTPUT* outputFor(const ztSHADER* vertex, const ztSHADER* fragment,
                          const ztATTRIBUTE* input) {
    return outputsOf(vertex).find([&](const ztOUTPUT* output) {
        if (output->arrayIndex) return false;
        if (!hasLocation(output) || !hasLocation(input))
            return ztLINKTREE_IsSameVarying(vertex, output, fragment, input);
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
    const bool sameInvariance =
        !(output->flags & ztOUTPUT_FLAG_INVARIANT) == !(input->flags & ztATTRIBUTE_FLAG_INVARIANT);
    return sl::isBuiltin(output, ztBUILTIN_POSITION) ||
           (ztLINKTREE_AreInterpolatedAlike(output, fragment, input) &&
            output->type == input->type && output->arrayLength == input->arrayLength &&
            (sameInvariance || !hasInvariantInputs(vertex)) &&
            (output->ioBlockIndex == -1) == (input->ioBlockIndex == -1));
}

void connect(ztLINKTREE* vertex, const ztOUTPUT* output, const ztATTRIBUTE* input, int32_t* slot) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(input);
    const uint32_t length = std::min(input->arrayLength, vertex->outputCount - output->index);
    for (uint32_t element = 0; element < length; ++element) {
        ztLINKTREE_OUTPUT& entry = vertex->outputArray[output->index + element];
        entry.isLinked = true;
        entry.isArrayElement = length > 1;
        entry.packedOutput = entry.outputIndex = output->index;
        entry.components = type.components;
        entry.rows = type.rows * length;
        entry.element = element;
        entry.attributeIndex = input->index;
        entry.fragmentIndex = entry.fragmentLast = *slot;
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
    const ztOUTPUT* other = outputsOf(vertex).find([&](const ztOUTPUT* output) {
        return hasLocation(output) && hasLocation(input) && output->location == input->location;
    });
    if (other) return refusePair(vertex, other, fragment, input);
    return TZC_REFUSE(ztSTATUS_NO_MATCHING_OUTPUT,
                      "the %s stage reads '%s', which the %s stage does not write",
                      sl::stageName(fragment), sl::shownName(input), sl::stageName(vertex));
}

ztSTATUS giveSlots(ztLINKTREE* vertex, const ztLINKTREE* fragment) {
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
        entry.isCaptured = isCaptured(vertex->shader, output);
        if (sl::isBuiltin(output) || entry.isLinked || entry.isCaptured ||
            isIndexedWithoutVariable(vertex, output))
            continue;
        dropOutput(vertex, output->index);
        changed = true;
    }
    return changed ? refresh(vertex) : ztSTATUS_OK;
}

ztSTATUS ztLINKTREE_PackVaryings(ztLINKTREE* vertex, ztLINKTREE* fragment) {
    return ztOPT_doVaryingPackingForShader(vertex->shader)
               ? ztLINKTREE_PackVaryingsNow(vertex, fragment)
               : ztSTATUS_OK;
}

}  // namespace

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
        if (!tree) continue;
        if (isForLegacyGenerator(tree))
            TZC_TRY(ztLINKTREE_CheckLocations(tree));
        else if (previous)
            TZC_TRY(checkVaryingLocations(previous->shader, tree->shader));
        previous = tree;
    }
    if (!vertex || !fragment) return ztSTATUS_OK;
    TZC_TRY(ztLINKTREE_LinkVaryings(trees, packs));
    if (isForLegacyGenerator(vertex))
        TZC_TRY(ztLINKTREE_LinkUniforms(vertex->shader, fragment->shader));
    return ztLINKTREE_LinkStorageBlocks(vertex->shader, fragment->shader);
}
