// Built-in names and their ids.
#include "legacy/shader/members/records.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"

using namespace tzc;

namespace tzc::sl {

namespace {

// The macro drops the id, so the place in builtins.inc alone ties an entry to it: the first entry
// belongs to the id -1, the second to -2. An entry that is out of step with the ids shifts the
// names of those behind it.
constexpr Builtin kBuiltins[ztBUILTIN_COUNT] = {
#define BUILTIN(id, ...) {__VA_ARGS__},
#include "legacy/shader/members/builtins.inc"
#undef BUILTIN
};

}  // namespace

// Ids run from -1 down to -ztBUILTIN_COUNT, so -3 reads kBuiltins[2]. Zero, positive and lower ids
// give null, which also ends the search in builtinId().
const Builtin* builtinOf(int32_t id) {
    return id < 0 && id >= -ztBUILTIN_COUNT ? &kBuiltins[-id - 1] : nullptr;
}

int32_t builtinId(std::string_view name) {
    // "gl_Position" and "#Position" are both searched as "Position". A name with neither prefix is
    // no built-in, even if it equals a key.
    const size_t prefix = name.starts_with("gl_") ? 3 : name.starts_with('#') ? 1 : 0;
    if (!prefix) return ztBUILTIN_NONE;
    name.remove_prefix(prefix);
    for (int32_t id = -1; const Builtin* builtin = builtinOf(id); --id)
        if (builtin->key && name == builtin->key) return id;
    // The ids of a compute shader have other names in GLSL.
    return name == "WorkGroupID"          ? ztBUILTIN_GROUP_ID
           : name == "LocalInvocationID"  ? ztBUILTIN_LOCAL_ID
           : name == "GlobalInvocationID" ? ztBUILTIN_GLOBAL_ID
                                          : ztBUILTIN_NONE;
}

ztSTATUS refuseNoName(const ztSHADER* shader, const char* kind) {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the name of %s of the %s shader is null", kind,
                      stageName(shader));
}

}  // namespace tzc::sl

int32_t ztSHADER_GetBuiltinId(const char* name) {
    if (!name) return 0;
    return sl::builtinId(name);
}

const char* ztSHADER_GetBuiltinNameString(const ztSHADER* shader, int32_t id, uint32_t isInput) {
    if (failed(checkAlive(shader))) return nullptr;
    // This comes before the test of isInput, so a fragment shader gets this name for either value
    // of it.
    if (id == ztBUILTIN_POSITION && shader->type == ztSHADER_TYPE_FRAGMENT) return "gl_FragCoord";
    if (!isInput) {
        // What a stage writes for one of several vertices is a member of the block gl_PerVertex.
        const bool isControl = shader->type == ztSHADER_TYPE_TCS;
        if (id == ztBUILTIN_IN_POSITION || (id == ztBUILTIN_POSITION && isControl))
            return "gl_PerVertex.gl_Position";
        if (id == ztBUILTIN_IN_POINT_SIZE || (id == ztBUILTIN_POINT_SIZE && isControl))
            return "gl_PerVertex.gl_PointSize";
    }
    const sl::Builtin* builtin = sl::builtinOf(id);
    return builtin ? builtin->name : nullptr;
}

const char* ztSHADER_GetCanonicalBuiltinName(int32_t id) {
    const sl::Builtin* builtin = sl::builtinOf(id);
    return builtin ? builtin->canonicalName : nullptr;
}
