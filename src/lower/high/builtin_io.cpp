/*
 * Tells for a built-in name which stages may read it, which may write it, and how many integers it
 * consists of. The answers stand in one constant table, whose stage sets are put together from one
 * bit per stage, and builtinIo() searches it from the front. A name outside the built-in range and
 * a built-in without a row get the same permissive entry. So a caller always has an entry to read,
 * and no null to test for.
 */
#include "lower/high/builtin_io.h"

#include <algorithm>
#include <iterator>

#include "nur/symbol/builtin_names.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

constexpr uint32_t kNone = 0;
constexpr uint32_t kVertex = 1u << NUR_SHADER_VERTEX;
constexpr uint32_t kControl = 1u << NUR_SHADER_TC;
constexpr uint32_t kEvaluation = 1u << NUR_SHADER_TE;
constexpr uint32_t kGeometry = 1u << NUR_SHADER_GEOMETRY;
constexpr uint32_t kFragment = 1u << NUR_SHADER_FRAGMENT;
constexpr uint32_t kCompute = 1u << NUR_SHADER_COMPUTE;
// Sets all 32 bits, so a test of any stage's bit succeeds, also for a stage that has no constant
// above.
constexpr uint32_t kAll = UINT32_MAX;

constexpr uint32_t kTessellation = kControl | kEvaluation;
// Those that read what each of several vertices has.
constexpr uint32_t kOfVertices = kTessellation | kGeometry;
// Those that place vertices, and those of them that may be the last before the fragments.
constexpr uint32_t kPlacing = kVertex | kOfVertices;
// The control stage is left out, since the evaluation stage always follows it.
constexpr uint32_t kLast = kVertex | kEvaluation | kGeometry;

// The nameId of 0 is a filler: whoever gets this entry can't learn from it which name was asked
// for.
constexpr BuiltinIo kOthers = {0, kAll, kAll, 0};

// The first row with a name counts, so a second one for it would have no effect. A stage has the
// name as an input if readers & 1u << kind is not 0: the fragment depth has kNone there and
// kFragment among the writers, so fragment code may write it and not read it. A row with kNone
// twice shuts a name out of every stage, which leaving the row out would not do.
constexpr BuiltinIo kBuiltins[] = {
    {NUR_NAME_GL_COLOR, kVertex, kNone, 0},
    {NUR_NAME_GL_VERTEX_INDEX, kVertex, kNone, 1},
    {NUR_NAME_GL_INSTANCE_INDEX, kVertex, kNone, 1},
    // computed_inputs.cpp adds these two, from which it computes the two above.
    {NUR_NAME_GL_VERTEX_ID, kVertex, kNone, 1},
    {NUR_NAME_GL_INSTANCE_ID, kVertex, kNone, 1},

    {NUR_NAME_GL_POSITION, kOfVertices | kFragment, kPlacing, 0},
    {NUR_NAME_GL_POINT_SIZE, kOfVertices, kPlacing, 0},
    {NUR_NAME_GL_CLIP_DISTANCE, kOfVertices | kFragment, kPlacing, 0},
    {NUR_NAME_GL_CULL_DISTANCE, kOfVertices | kFragment, kPlacing, 0},
    {NUR_NAME_GL_IN_GL_POSITION, kOfVertices, kNone, 0},
    {NUR_NAME_GL_IN_GL_POINT_SIZE, kOfVertices, kNone, 0},
    {NUR_NAME_GL_IN_GL_CLIP_DISTANCE, kOfVertices, kPlacing, 0},
    {NUR_NAME_GL_IN_GL_CULL_DISTANCE, kOfVertices, kPlacing, 0},

    {NUR_NAME_GL_TESS_COORD, kEvaluation, kNone, 0},
    {NUR_NAME_GL_PATCH_VERTICES_IN, kTessellation, kNone, 1},
    {NUR_NAME_GL_INVOCATION_ID, kControl | kGeometry, kNone, 1},
    {NUR_NAME_GL_PRIMITIVE_IDIN, kGeometry, kNone, 1},
    {NUR_NAME_GL_PRIMITIVE_ID, kTessellation | kFragment, kLast, 1},
    {NUR_NAME_GL_LAYER, kFragment, kLast, 1},
    {NUR_NAME_GL_VIEW_INDEX, kAll, kAll, 1},

    {NUR_NAME_GL_FRONT_FACING, kFragment, kNone, 1},
    {NUR_NAME_GL_HELPER_INVOCATION, kFragment, kNone, 1},
    {NUR_NAME_GL_POINT_COORD, kFragment, kNone, 0},
    {NUR_NAME_GL_SAMPLE_ID, kFragment, kNone, 1},
    {NUR_NAME_GL_SAMPLE_POSITION, kFragment, kNone, 0},
    {NUR_NAME_GL_SAMPLE_MASK_IN, kFragment, kNone, 1},
    {NUR_NAME_GL_SAMPLE_MASK, kNone, kFragment, 1},
    {NUR_NAME_GL_FRAG_DEPTH, kNone, kFragment, 0},
    {NUR_NAME_GL_LAST_FRAG_DATA, kNone, kNone, 0},  // input attachments take its place

    {NUR_NAME_GL_NUM_WORK_GROUPS, kCompute, kNone, 3},
    {NUR_NAME_GL_WORK_GROUP_SIZE, kCompute, kNone, 3},
    {NUR_NAME_GL_WORK_GROUP_ID, kCompute, kNone, 3},
    {NUR_NAME_GL_WORK_GROUP_INDEX, kCompute, kNone, 1},
    {NUR_NAME_GL_LOCAL_INVOCATION_ID, kCompute, kNone, 3},
    {NUR_NAME_GL_LOCAL_INVOCATION_INDEX, kCompute, kNone, 1},
    {NUR_NAME_GL_GLOBAL_INVOCATION_ID, kCompute, kNone, 3},
    {NUR_NAME_GL_NUM_SUBGROUPS, kCompute, kNone, 1},
    {NUR_NAME_GL_SUBGROUP_ID, kCompute, kNone, 1},
    {NUR_NAME_GL_SUBGROUP_SIZE, kAll, kAll, 1},
    {NUR_NAME_GL_SUBGROUP_INVOCATION_ID, kAll, kAll, 1},
};

}  // namespace

// The reference is to a constant of static lifetime, so callers may keep it.
const BuiltinIo& builtinIo(uint32_t nameId) {
    if (nameId >= NUR_NAME_UPPER_BOUND) return kOthers;  // as nearly all are
    const BuiltinIo* found = std::ranges::find(kBuiltins, nameId, &BuiltinIo::nameId);
    // A built-in that only some stages have needs a row: without one it passes for an input and
    // output of all stages, with no integers.
    return found == std::end(kBuiltins) ? kOthers : *found;
}

}  // namespace tzc
