#include "legacy/link/locations.h"

#include "legacy/link/interfaces.h"
#include "legacy/shader/refusal.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

template <class Record>
ztSTATUS refuseLocation(const ztSHADER* shader, const Record* second) {
    return TZC_REFUSE(ztSTATUS_LOCATION_USED_TWICE,
                      "'%s' of the %s stage has location %d, which another one has too",
                      sl::shownName(second), sl::stageName(shader), second->location);
}

// ---------------------------------------------------------------- for the legacy generator

bool overlap(const ztATTRIBUTE* a, const ztATTRIBUTE* b) {
    const auto counts = [](const ztATTRIBUTE* attribute) {
        return hasLocation(attribute) && !(attribute->flags & ztATTRIBUTE_FLAG_PACKED_AWAY);
    };
    return counts(a) && counts(b) && a->location < int64_t{b->location} + sl::registerCountOf(b) &&
           b->location < int64_t{a->location} + sl::registerCountOf(a);
}

bool overlapsEarlier(const ztSHADER* shader, const ztATTRIBUTE* attribute) {
    return Members<ztATTRIBUTE>(shader->attributes, attribute->index).find([&](auto* earlier) {
        return overlap(earlier, attribute);
    });
}

}  // namespace

void tzc::tree::markSharedLocations(ztSHADER* shader) {
    for (ztATTRIBUTE* attribute : attributesOf(shader))
        if (overlapsEarlier(shader, attribute))
            attribute->flags |= ztATTRIBUTE_FLAG_SHARES_LOCATION;
}

ztSTATUS ztLINKTREE_CheckLocations(const ztLINKTREE* tree) {
    const ztSHADER* shader = tree->shader;
    // The compiler 1.1 is that of ES 2, where an application may bind two inputs to one.
    if (!ztSHADER_IsES11Compiler(shader)) {
        for (const ztATTRIBUTE* attribute : attributesOf(shader))
            if (overlapsEarlier(shader, attribute)) return refuseLocation(shader, attribute);
    }
    // outputFor() in varyings.cpp finds an output by its first location, so only that must differ.
    for (const ztOUTPUT* output : outputsOf(shader))
        if (hasLocation(output) &&
            Members<ztOUTPUT>(shader->outputs, output->index).find([&](const ztOUTPUT* earlier) {
                return hasLocation(earlier) && earlier->location == output->location;
            }))
            return refuseLocation(shader, output);
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- for the new linker

namespace {

// Colours and the members of blocks are found by their names.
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

// The name joins the two for the new linker, and the location for the legacy generator. A driver
// may have meant the other.
void warnOfOtherLocation(const ztSHADER* producer, const ztSHADER* consumer,
                         const ztATTRIBUTE* input) {
    const ztOUTPUT* output = outputsOf(producer).find([&](const ztOUTPUT* output) {
        return hasOwnPlace(output) && ztLINKTREE_IsSameVarying(producer, output, consumer, input);
    });
    if (!output || output->location == input->location) return;
    TZC_WARN(ztSTATUS_INTERFACE_MISMATCH,
             "'%s' has location %d in the %s stage, and %d in the %s stage", input->name,
             output->location, sl::stageName(producer), input->location, sl::stageName(consumer));
}

}  // namespace

ztSTATUS tzc::tree::checkVaryingLocations(const ztSHADER* producer, const ztSHADER* consumer) {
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

void tzc::tree::warnOfOtherLocations(const ztSHADER* producer, const ztSHADER* consumer) {
    for (const ztATTRIBUTE* input : attributesOf(consumer))
        if (hasOwnPlace(input)) warnOfOtherLocation(producer, consumer, input);
}
