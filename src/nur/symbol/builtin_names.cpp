// The names in the order in which a new string table takes them.
#include "nur/symbol/builtin_names.h"

#include "nur/shader/known_strings.h"

namespace tzc {

// Lays out the built-in names as one run of characters at compile time and hands it to new string
// tables. kStrings takes the names from kBuiltinNames in order, so the place of each depends on
// the lengths of those before it. idsFollowFromNames() compares these places with the enum in the
// header, and the build stops where they differ. A new name therefore needs an entry here, an enum
// value, an entry in the list of ids and a higher kBuiltinNameCount.
constexpr const char* const kBuiltinNames[kBuiltinNameCount] = {
    "__unknown",
    "gl_Position",
    "gl_PointSize",
    "gl_ClipDistance",
    "gl_CullDistance",
    "gl_Color",
    "gl_FrontFacing",
    "gl_PointCoord",
    "gl_Position.w",
    "gl_FragDepth",
    "gl_FogFragCoord",
    "gl_VertexID",
    "gl_VertexIndex",
    "gl_FrontColor",
    "gl_BackColor",
    "gl_FrontSecondaryColor",
    "gl_BackSecondaryColor",
    "gl_TexCoord",
    "gl_InstanceID",
    "gl_InstanceIndex",
    "gl_DeviceIndex",
    "gl_NumWorkGroups",
    "gl_WorkGroupSize",
    "gl_WorkGroupID",
    "gl_WorkGroupIndex",
    "gl_LocalInvocationID",
    "gl_GlobalInvocationID",
    "gl_LocalInvocationIndex",
    "gl_HelperInvocation",
    "#Subsample_Depth",
    "gl_PerVertex",
    "gl_in",
    "gl_out",
    "gl_InvocationID",
    "gl_PatchVerticesIn",
    "gl_PrimitiveID",
    "gl_TessLevelOuter",
    "gl_TessLevelInner",
    "gl_Layer",
    "#ps_out_layer",
    "gl_PrimitiveIDIn",
    "gl_TessCoord",
    "gl_SampleID",
    "gl_SamplePosition",
    "gl_SampleMaskIn",
    "gl_SampleMask",
    "gl_in.gl_Position",
    "gl_in.gl_PointSize",
    "gl_in.gl_ClipDistance",
    "gl_in.gl_CullDistance",
    "gl_BoundingBox",
    "gl_LastFragData",
    "#cluster_id",
    "gl_NumSubgroups",
    "gl_SubgroupSize",
    "gl_SubgroupID",
    "gl_SubgroupInvocationID",
    "gl_ViewIndex",
};

namespace {

// The lambda runs during compilation, so the table is a constant that the checks below can read.
constexpr auto kStrings = [] {
    KnownStrings<NUR_NAME_UPPER_BOUND, kBuiltinNameCount> strings;
    // A name takes its characters and a terminating zero: "__unknown" fills 0 to 9, so
    // "gl_Position" starts at 10 and, with 11 characters, the next name at 22.
    for (const char* name : kBuiltinNames) strings.add(name);
    return strings;
}();

// A string's id is its byte offset in the table, so the ids follow from the names.
constexpr bool idsFollowFromNames() {
    // Entry i belongs to kBuiltinNames[i]. An id left out at the end would be 0, which matches
    // only the place of the first name.
    constexpr uint32_t ids[kBuiltinNameCount] = {
        NUR_NAME_UNKNOWN,
        NUR_NAME_GL_POSITION,
        NUR_NAME_GL_POINT_SIZE,
        NUR_NAME_GL_CLIP_DISTANCE,
        NUR_NAME_GL_CULL_DISTANCE,
        NUR_NAME_GL_COLOR,
        NUR_NAME_GL_FRONT_FACING,
        NUR_NAME_GL_POINT_COORD,
        NUR_NAME_GL_POSITION_W,
        NUR_NAME_GL_FRAG_DEPTH,
        NUR_NAME_GL_FOG_FRAG_COORD,
        NUR_NAME_GL_VERTEX_ID,
        NUR_NAME_GL_VERTEX_INDEX,
        NUR_NAME_GL_FRONT_COLOR,
        NUR_NAME_GL_BACK_COLOR,
        NUR_NAME_GL_FRONT_SECONDARY_COLOR,
        NUR_NAME_GL_BACK_SECONDARY_COLOR,
        NUR_NAME_GL_TEX_COORD,
        NUR_NAME_GL_INSTANCE_ID,
        NUR_NAME_GL_INSTANCE_INDEX,
        NUR_NAME_GL_DEVICE_INDEX,
        NUR_NAME_GL_NUM_WORK_GROUPS,
        NUR_NAME_GL_WORK_GROUP_SIZE,
        NUR_NAME_GL_WORK_GROUP_ID,
        NUR_NAME_GL_WORK_GROUP_INDEX,
        NUR_NAME_GL_LOCAL_INVOCATION_ID,
        NUR_NAME_GL_GLOBAL_INVOCATION_ID,
        NUR_NAME_GL_LOCAL_INVOCATION_INDEX,
        NUR_NAME_GL_HELPER_INVOCATION,
        NUR_NAME_SUBSAMPLE_DEPTH,
        NUR_NAME_GL_PER_VERTEX,
        NUR_NAME_GL_IN,
        NUR_NAME_GL_OUT,
        NUR_NAME_GL_INVOCATION_ID,
        NUR_NAME_GL_PATCH_VERTICES_IN,
        NUR_NAME_GL_PRIMITIVE_ID,
        NUR_NAME_GL_TESS_LEVEL_OUTER,
        NUR_NAME_GL_TESS_LEVEL_INNER,
        NUR_NAME_GL_LAYER,
        NUR_NAME_PS_OUT_LAYER,
        NUR_NAME_GL_PRIMITIVE_IDIN,
        NUR_NAME_GL_TESS_COORD,
        NUR_NAME_GL_SAMPLE_ID,
        NUR_NAME_GL_SAMPLE_POSITION,
        NUR_NAME_GL_SAMPLE_MASK_IN,
        NUR_NAME_GL_SAMPLE_MASK,
        NUR_NAME_GL_IN_GL_POSITION,
        NUR_NAME_GL_IN_GL_POINT_SIZE,
        NUR_NAME_GL_IN_GL_CLIP_DISTANCE,
        NUR_NAME_GL_IN_GL_CULL_DISTANCE,
        NUR_NAME_GL_BOUNDING_BOX,
        NUR_NAME_GL_LAST_FRAG_DATA,
        NUR_NAME_CLUSTER_ID,
        NUR_NAME_GL_NUM_SUBGROUPS,
        NUR_NAME_GL_SUBGROUP_SIZE,
        NUR_NAME_GL_SUBGROUP_ID,
        NUR_NAME_GL_SUBGROUP_INVOCATION_ID,
        NUR_NAME_GL_VIEW_INDEX,
    };
    for (uint32_t i = 0; i < std::size(ids); ++i)
        if (ids[i] != kStrings.entries[i].position) return false;
    // No name follows the last one to show a change in its length, so the end is compared too: 895
    // and the 13 bytes of "gl_ViewIndex" make 908.
    return kStrings.end == NUR_NAME_UPPER_BOUND;
}
// A longer or shorter name moves all ids behind it; this turns such a mismatch into a build error.
static_assert(idsFollowFromNames());

}  // namespace

// The table must still be empty, as any string ahead of the names would shift their offsets away
// from the enum.
TZC_ERR addBuiltinNames(TZC_BLOCK_TABLE& strings) {
    return kStrings.addTo(strings);
}

}  // namespace tzc
