// What the messages of TZC_REFUSE call a shader, and its inputs, outputs and uniforms.
#pragma once

#include "legacy/shader/members/records.h"
#include "legacy/shader/views.h"
#include "support/refuse.h"

namespace tzc::sl {

inline const char* stageName(const ztSHADER* shader) {
    switch (shader->type) {
        case ztSHADER_TYPE_VERTEX:
            return "vertex";
        case ztSHADER_TYPE_TCS:
            return "tessellation control";
        case ztSHADER_TYPE_TES:
            return "tessellation evaluation";
        case ztSHADER_TYPE_GEOMETRY:
            return "geometry";
        case ztSHADER_TYPE_FRAGMENT:
            return "fragment";
        case ztSHADER_TYPE_COMPUTE:
            return "compute";
        case ztSHADER_TYPE_CL:
            return "kernel";
        default:
            return "library";
    }
}

// Built-in inputs and outputs have a number in place of a name.
template <class Record>
const char* shownName(const Record* record) {
    const Builtin* builtin = builtinOf(record->nameLength);
    return builtin ? builtin->canonicalName : record->name;
}

// For what a caller gives a stage and only a link reads: warns when the stage has been linked.
void warnIfTooLate(const ztSHADER* shader, const char* what);

}  // namespace tzc::sl
