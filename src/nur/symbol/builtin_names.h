// The names that every shader's string table begins with. The id of a string is the place of its
// first character, so they have the same ids everywhere.
#pragma once

#include "tzc/base.h"
#include "tzc/tables.h"

enum NUR_BuiltinNameIds : uint32_t {
    NUR_NAME_UNKNOWN = 0,                      // "__unknown"
    NUR_NAME_GL_POSITION = 10,                 // "gl_Position"
    NUR_NAME_GL_POINT_SIZE = 22,               // "gl_PointSize"
    NUR_NAME_GL_CLIP_DISTANCE = 35,            // "gl_ClipDistance"
    NUR_NAME_GL_CULL_DISTANCE = 51,            // "gl_CullDistance"
    NUR_NAME_GL_COLOR = 67,                    // "gl_Color"
    NUR_NAME_GL_FRONT_FACING = 76,             // "gl_FrontFacing"
    NUR_NAME_GL_POINT_COORD = 91,              // "gl_PointCoord"
    NUR_NAME_GL_POSITION_W = 105,              // "gl_Position.w"
    NUR_NAME_GL_FRAG_DEPTH = 119,              // "gl_FragDepth"
    NUR_NAME_GL_FOG_FRAG_COORD = 132,          // "gl_FogFragCoord"
    NUR_NAME_GL_VERTEX_ID = 148,               // "gl_VertexID"
    NUR_NAME_GL_VERTEX_INDEX = 160,            // "gl_VertexIndex"
    NUR_NAME_GL_FRONT_COLOR = 175,             // "gl_FrontColor"
    NUR_NAME_GL_BACK_COLOR = 189,              // "gl_BackColor"
    NUR_NAME_GL_FRONT_SECONDARY_COLOR = 202,   // "gl_FrontSecondaryColor"
    NUR_NAME_GL_BACK_SECONDARY_COLOR = 225,    // "gl_BackSecondaryColor"
    NUR_NAME_GL_TEX_COORD = 247,               // "gl_TexCoord"
    NUR_NAME_GL_INSTANCE_ID = 259,             // "gl_InstanceID"
    NUR_NAME_GL_INSTANCE_INDEX = 273,          // "gl_InstanceIndex"
    NUR_NAME_GL_DEVICE_INDEX = 290,            // "gl_DeviceIndex"
    NUR_NAME_GL_NUM_WORK_GROUPS = 305,         // "gl_NumWorkGroups"
    NUR_NAME_GL_WORK_GROUP_SIZE = 322,         // "gl_WorkGroupSize"
    NUR_NAME_GL_WORK_GROUP_ID = 339,           // "gl_WorkGroupID"
    NUR_NAME_GL_WORK_GROUP_INDEX = 354,        // "gl_WorkGroupIndex"
    NUR_NAME_GL_LOCAL_INVOCATION_ID = 372,     // "gl_LocalInvocationID"
    NUR_NAME_GL_GLOBAL_INVOCATION_ID = 393,    // "gl_GlobalInvocationID"
    NUR_NAME_GL_LOCAL_INVOCATION_INDEX = 415,  // "gl_LocalInvocationIndex"
    NUR_NAME_GL_HELPER_INVOCATION = 439,       // "gl_HelperInvocation"
    NUR_NAME_SUBSAMPLE_DEPTH = 459,            // "#Subsample_Depth"
    NUR_NAME_GL_PER_VERTEX = 476,              // "gl_PerVertex"
    NUR_NAME_GL_IN = 489,                      // "gl_in"
    NUR_NAME_GL_OUT = 495,                     // "gl_out"
    NUR_NAME_GL_INVOCATION_ID = 502,           // "gl_InvocationID"
    NUR_NAME_GL_PATCH_VERTICES_IN = 518,       // "gl_PatchVerticesIn"
    NUR_NAME_GL_PRIMITIVE_ID = 537,            // "gl_PrimitiveID"
    NUR_NAME_GL_TESS_LEVEL_OUTER = 552,        // "gl_TessLevelOuter"
    NUR_NAME_GL_TESS_LEVEL_INNER = 570,        // "gl_TessLevelInner"
    NUR_NAME_GL_LAYER = 588,                   // "gl_Layer"
    NUR_NAME_PS_OUT_LAYER = 597,               // "#ps_out_layer"
    NUR_NAME_GL_PRIMITIVE_IDIN = 611,          // "gl_PrimitiveIDIn"
    NUR_NAME_GL_TESS_COORD = 628,              // "gl_TessCoord"
    NUR_NAME_GL_SAMPLE_ID = 641,               // "gl_SampleID"
    NUR_NAME_GL_SAMPLE_POSITION = 653,         // "gl_SamplePosition"
    NUR_NAME_GL_SAMPLE_MASK_IN = 671,          // "gl_SampleMaskIn"
    NUR_NAME_GL_SAMPLE_MASK = 687,             // "gl_SampleMask"
    NUR_NAME_GL_IN_GL_POSITION = 701,          // "gl_in.gl_Position"
    NUR_NAME_GL_IN_GL_POINT_SIZE = 719,        // "gl_in.gl_PointSize"
    NUR_NAME_GL_IN_GL_CLIP_DISTANCE = 738,     // "gl_in.gl_ClipDistance"
    NUR_NAME_GL_IN_GL_CULL_DISTANCE = 760,     // "gl_in.gl_CullDistance"
    NUR_NAME_GL_BOUNDING_BOX = 782,            // "gl_BoundingBox"
    NUR_NAME_GL_LAST_FRAG_DATA = 797,          // "gl_LastFragData"
    NUR_NAME_CLUSTER_ID = 813,                 // "#cluster_id"
    NUR_NAME_GL_NUM_SUBGROUPS = 825,           // "gl_NumSubgroups"
    NUR_NAME_GL_SUBGROUP_SIZE = 841,           // "gl_SubgroupSize"
    NUR_NAME_GL_SUBGROUP_ID = 857,             // "gl_SubgroupID"
    NUR_NAME_GL_SUBGROUP_INVOCATION_ID = 871,  // "gl_SubgroupInvocationID"
    NUR_NAME_GL_VIEW_INDEX = 895,              // "gl_ViewIndex"
    // The first id behind the names. Ids up to this one count as built in: it is that of the type
    // name "void", which no symbol has.
    NUR_NAME_UPPER_BOUND = 908,
};

namespace tzc {

// The variable in which the code has gl_FrontFacing as a boolean: the input itself is a float.
inline constexpr char kBooleanFrontFacing[] = "#int_frontFacing";

inline constexpr uint32_t kBuiltinNameCount = 58;

// What the vertex stage of desktop OpenGL hands to the fragments, as it does any varying.
inline constexpr bool isLightingColor(uint32_t nameId) {
    return nameId == NUR_NAME_GL_FRONT_COLOR || nameId == NUR_NAME_GL_FRONT_SECONDARY_COLOR ||
           nameId == NUR_NAME_GL_BACK_COLOR || nameId == NUR_NAME_GL_BACK_SECONDARY_COLOR;
}

// In the order in which every string table has them.
extern const char* const kBuiltinNames[kBuiltinNameCount];

// To a new string table.
TZC_ERR addBuiltinNames(TZC_BLOCK_TABLE& strings);

}  // namespace tzc
