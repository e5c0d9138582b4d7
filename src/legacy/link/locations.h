// Whether each varying has a location of its own.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

// The locations of other built-ins are only what their front end happened to give them.
template <class Record>
bool hasLocation(const Record* record) {
    return record->location != -1 &&
           (!sl::isBuiltin(record) || sl::isBuiltin(record, ztBUILTIN_COLOR));
}

// Where the new linker follows: the locations of the consumer's inputs, and of the outputs that
// they mean. It looks at attributes and colours itself.
ztSTATUS checkVaryingLocations(const ztSHADER* producer, const ztSHADER* consumer);

// Where the legacy generator follows: tells of a name that has other locations in the two stages.
void warnOfOtherLocations(const ztSHADER* producer, const ztSHADER* consumer);
// Marks the inputs that have a location which an earlier one has too.
void markSharedLocations(ztSHADER* shader);

}  // namespace tzc::tree

extern "C" {

// Where the legacy generator follows: all locations within the stage. Inputs that may share one are
// for markSharedLocations().
ztSTATUS ztLINKTREE_CheckLocations(const ztLINKTREE* tree);

}  // extern "C"
