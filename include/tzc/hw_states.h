/* The hardware states of one pipeline, which tzcProgramHwShaderStages makes of its stages'
 * profiles, and the link records that it goes by. */
#ifndef TZC_HW_STATES_H
#define TZC_HW_STATES_H

#include "tzc/compile.h"
#include "tzc/hints.h"
#include "tzc/profile.h"

TZC_BEGIN_DECLS

/* The addresses that a driver can patch. To each of the first three add a ztHINTS_MEMORY_SLOT. */
typedef enum TZC_HW_PATCH {
    TZC_HW_PATCH_INSTRUCTIONS = 0,
    TZC_HW_PATCH_TEMP_SPILL = 6,
    TZC_HW_PATCH_CONST_SPILL = 12,
    TZC_HW_PATCH_SHARED_MEMORY = 18,
    TZC_HW_PATCH_COUNT = 19,
} TZC_HW_PATCH;

/* Where the addresses of video memory stand, so that a driver may move that and patch them: a word
 * index for each TZC_HW_PATCH, 0 for an address that there is not. With TZC_COMPILE_ROBUST_ACCESS
 * the states behind an address of data have its bounds, which a driver patches as well: the first
 * valid byte, and the last, which may stand there twice. */
typedef struct TZC_HW_PATCH_OFFSETS {
    uint32_t stateBufferOffsets[TZC_HW_PATCH_COUNT];
    uint32_t stateDeltaOffsets[TZC_HW_PATCH_COUNT];
} TZC_HW_PATCH_OFFSETS;

/* The caller owns the record, and the record its buffers and the video memory in its hints. */
typedef struct TZC_HW_PIPELINE_SHADERS_STATES {
    uint32_t stateBufferSize; /* in bytes */
    uint32_t* stateBuffer;    /* load-state commands */
    ztHINTS hints;
    TZC_HW_PATCH_OFFSETS patchOffsets;
    uint32_t stateDeltaSize; /* in bytes */
    uint32_t* stateDelta;    /* address, count, values and 0xfeeffeef for each command */
} TZC_HW_PIPELINE_SHADERS_STATES;

/* Vertex, tessellation control and evaluation, geometry, fragment; a compute stage stands alone in
 * the first place. */
#define TZC_HW_STAGE_COUNT 5

typedef struct TZC_HW_LINK_REQUEST {
    TZC_SYSTEM_CONTEXT* systemContext;
    TZC_SHADER_EXECUTABLE_PROFILE* stages[TZC_HW_STAGE_COUNT]; /* null for an absent one */
} TZC_HW_LINK_REQUEST;

typedef enum TZC_HW_IO_LINK_FLAG {
    TZC_HW_IO_LINK_CHANNEL_X = 0x1, /* linked; shifted by two for each further channel */
    TZC_HW_IO_LINK_STREAM_OUT_ONLY = 0x100,
    TZC_HW_IO_LINK_IN_MEMORY = 0x400,
} TZC_HW_IO_LINK_FLAG;

typedef struct TZC_HW_IO_LINK {
    uint16_t flags; /* TZC_HW_IO_LINK_FLAG */
    /* Where outputs and the inputs of the first stage lie; 0xffffffff for none. The inputs of a
     * later stage never have one: theirs is that of the output with the same index before them. */
    uint32_t slot;
} TZC_HW_IO_LINK;

#define TZC_HW_IO_LINK_COUNT 36

typedef enum TZC_HW_PLACEMENT {
    TZC_HW_PLACEMENT_SMALL_AREA = 0, /* at most 256 instruction states */
    TZC_HW_PLACEMENT_MEDIUM_AREA = 1,
    TZC_HW_PLACEMENT_LARGE_AREA = 2, /* more than 1024 */
    TZC_HW_PLACEMENT_VIDEO_MEMORY = 3,
} TZC_HW_PLACEMENT;

/* What one stage gets of what the stages of a pipeline share. Links are by I/O index. */
typedef struct TZC_HW_STAGE_RECORD {
    TZC_SHADER_EXECUTABLE_PROFILE* sep; /* null: no such stage */
    TZC_HW_IO_LINK inputLinks[TZC_HW_IO_LINK_COUNT];
    uint32_t vsAttributeCount; /* slots up to the last input of a vertex, ids included */
    TZC_HW_IO_LINK perPrimInputLinks[TZC_HW_IO_LINK_COUNT];
    uint32_t perPrimInputCount;
    uint32_t inputStage; /* TZC_SEP_STAGE of the stage before, as outputStage of the one behind */
    TZC_HW_IO_LINK outputLinks[TZC_HW_IO_LINK_COUNT];
    uint32_t outputSlotCount;
    TZC_HW_IO_LINK perPrimOutputLinks[TZC_HW_IO_LINK_COUNT];
    uint32_t perPrimOutputSlotCount;
    uint32_t outputStage;

    uint32_t placementMode : 2; /* TZC_HW_PLACEMENT */
    uint32_t instStart : 12;
    uint32_t constBaseState : 1; /* constRegBase comes from the file that the stages share */
    uint32_t constRegBase : 9;
    uint32_t samplerBaseState : 1; /* and samplerBase */
    uint32_t samplerBase : 7;

    /* The stage's part of the buffer that holds vertices until the next stage has read them. */
    uint32_t vertexReuseWindow : 9;  /* finished vertices that are kept for reuse */
    uint32_t geometryMarkBytes : 16; /* bytes of a geometry stage's marks, beside its vertices */
    uint32_t vertexThreads : 7;      /* threads that may run at a time */
    uint8_t vertexBufferKb;          /* in KB; one more is always the stage's own */
    uint8_t minVertexBufferKb;       /* what it needs for one primitive at a time */
    uint16_t patchLimit;             /* primitives at a time that it has room for */
} TZC_HW_STAGE_RECORD;

/* Fills TZC_HW_STAGE_COUNT records; after a failure they are all empty. With link flags other than
 * 0 the stages are separate programs, and nothing goes from one to the next. */
TZC_API ztSTATUS tzcLinkHwShaders(const TZC_HW_LINK_REQUEST* request, TZC_HW_STAGE_RECORD* records,
                                  uint32_t linkFlags);

/* Links the stages in this way, for the chip that their profiles were made for, and fills the
 * record anew: states that it has already must be finalised first. Finalise it with the same
 * context, also after a failure: it may hold video memory. That frees the buffers, and leaves their
 * sizes as they were. */
TZC_API ztSTATUS tzcProgramHwShaderStages(const TZC_HW_LINK_REQUEST* request,
                                          TZC_HW_PIPELINE_SHADERS_STATES* states,
                                          uint32_t linkFlags);
TZC_API ztSTATUS tzcInitializeHwPipelineShadersStates(const TZC_SYSTEM_CONTEXT* systemContext,
                                                      TZC_HW_PIPELINE_SHADERS_STATES* states);
TZC_API ztSTATUS tzcFinalizeHwPipelineShadersStates(const TZC_SYSTEM_CONTEXT* systemContext,
                                                    TZC_HW_PIPELINE_SHADERS_STATES* states);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(TZC_HW_PATCH_OFFSETS) == 152);
static_assert(offsetof(TZC_HW_PIPELINE_SHADERS_STATES, hints) == 16 &&
              offsetof(TZC_HW_PIPELINE_SHADERS_STATES, patchOffsets) == 1152 &&
              offsetof(TZC_HW_PIPELINE_SHADERS_STATES, stateDelta) == 1312);
static_assert(sizeof(TZC_HW_LINK_REQUEST) == 48 && sizeof(TZC_HW_IO_LINK) == 8);
#endif

#endif
