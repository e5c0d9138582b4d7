/* Linking legacy shaders into a program, and keeping a linked program as bytes. */
#ifndef TZC_LEGACY_LINK_H
#define TZC_LEGACY_LINK_H

#include "tzc/hw_states.h"
#include "tzc/legacy/shader.h"
#include "tzc/options.h"

TZC_BEGIN_DECLS

/* Link flags, beside those of tzc/options.h. */
#define ztLINK_DEAD_CODE 0x1u   /* what has no effect goes, and inputs that nobody reads */
#define ztLINK_LIVE_RANGES 0x2u /* a register is free again once its value has been read */
/* The legacy generator makes a position whose z goes from -w to w one with z from 0 to w. In a
 * pipeline of stages that were linked alone it stays as it is. */
#define ztLINK_DEPTH_RANGE 0x8u
/* What the legacy generator does to inputs of the fragment stage before its code. The full linker
 * looks at none of them: its chips deliver gl_FragCoord.w, and it turns gl_PointCoord unasked. */
#define ztLINK_POSITION_PROLOGUE 0x10u     /* gl_FragCoord.w, without TZC_HW_POSITION_W */
#define ztLINK_FRONT_FACING_PROLOGUE 0x20u /* gl_FrontFacing is true for the back */
#define ztLINK_POINT_COORD_PROLOGUE 0x40u  /* gl_PointCoord.y becomes 1 - y */
/* Code behind the end of the fragment stage drops black, clear fragments, and gives the others the
 * sum of their components for alpha. The driver moves the end over it when it wants that, as
 * psEndPatch of the hints says: that is 0 where the code lies in video memory, and at levels 0 and
 * 1 also where the colour is not gl_Color. */
#define ztLINK_FRAGMENT_POST_PASS 0x100u
/* Several chips with TZC_HW_MULTI_GPU share the work groups of a kernel. To the uniform of the
 * category ztUNIFORM_WORK_GROUP_ID_OFFSET the driver writes the number of the first group that runs
 * on each, in x, y and z. The code adds it to #group_id, and nothing to #global_id. A kernel with
 * local variables then keeps the address of its group's part in temp 2, and computes it first. */
#define ztLINK_MULTI_GPU 0x200u
#define ztLINK_TEXTURE_REGISTERS 0x400u   /* texture loads reserve registers; links set it */
#define ztLINK_CUT_UNIFORM_ARRAYS 0x2000u /* arrays end behind the last element that is read */
#define ztLINK_NO_UNIFORM_BLOCKS 0x8000u  /* none is made for uniforms that find no registers */
/* The shaders count as checked: limits and interfaces are not looked at again, only for an input
 * that no stage writes, and the vertex stage is taken to have its transform feedback, and ids that
 * lie in temps, as the chip needs them. Shared variables of a compute shader stay at the addresses
 * that its code has. Without this flag a link gives each work group a part of the memory, if the
 * shader has ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY. It is no bit of its own: whoever asks for
 * ztLINK_KEEP_OUTPUTS gets it too. */
#define ztLINK_VALIDATED ztLINK_KEEP_OUTPUTS
#define ztLINK_SEPARATE_STAGES 0x20000u /* one stage is linked alone, for a pipeline */
#define ztLINK_NO_DUAL16 0x40000u
#define ztLINK_NO_INLINE 0x80000u
#define ztLINK_INLINE_MASK 0xf80000u     /* three places above the same ztOPTIMIZE_* bits */
#define ztLINK_ROBUST_ACCESS 0x2000000u  /* accesses outside a block are skipped */
#define ztLINK_NO_DENORM_FLAG 0x4000000u /* of level 2: denormal numbers may become 0 */
/* A kernel's image reads become texture loads, each with a uniform for its image and sampler. */
#define ztLINK_PAIR_IMAGE_SAMPLERS 0x8000000u
#define ztLINK_NO_UNIFIED_UNIFORMS 0x80000000u /* stages need not agree where a uniform lies */

/* A data word of the lists ztLIST_MATRIX_PRODUCTS (the matrix, then the vector) and
 * ztLIST_SPLIT_MATRICES (the two matrices): a ztSL_KIND and the number of an operand. */
#define ztHINT_OPERAND(kind, number) ((uint32_t)(kind) << 24 | (uint32_t)(number))

/* What a driver needs to run a program. The caller owns the record, zeroes it before its first
 * link, and frees it before the next: a link may go on with the program that it finds, or free it.
 */
typedef struct ztPROGRAM_STATE {
    uint32_t stateBufferSize; /* in bytes */
    uint32_t* stateBuffer;
    ztHINTS* hints;
    TZC_HW_PATCH_OFFSETS patchOffsets;
    uint32_t stateDeltaSize; /* in bytes */
    uint32_t* stateDelta;
} ztPROGRAM_STATE;

/* Frees the buffers, the hints and their video memory; it may be repeated. The patch offsets stay.
 */
TZC_API ztSTATUS ztFreeProgramState(ztPROGRAM_STATE* state);
/* Frees the video memory alone, which ztFreeProgramState does too, so few need it. The program then
 * runs no more and is not saved, but its state is still to be freed. */
TZC_API ztSTATUS ztHINTS_Destroy(ztHINTS* hints);
TZC_API uint32_t ztHINTS_GetSamplerBaseOffset(const ztHINTS* hints, const ztSHADER* shader);

/* These change the shaders in place. Without a state they check the link and generate nothing. A
 * graphics link that fails empties the state, unless the stages were refused at once, as for their
 * language versions; any other leaves it as it was. `dual16HighPrecision` becomes an option of the
 * process, ztOPTION_DUAL16_HIGHP, unless it is null. */
TZC_API ztSTATUS ztLinkProgram(int32_t count, ztSHADER** shaders, uint32_t flags,
                               const uint32_t* dual16HighPrecision, ztPROGRAM_STATE* state);
TZC_API ztSTATUS ztLinkShaders(ztSHADER* vertex, ztSHADER* fragment, uint32_t flags,
                               ztPROGRAM_STATE* state);
TZC_API ztSTATUS ztLinkKernel(ztSHADER* kernel, uint32_t flags, ztPROGRAM_STATE* state);

/* Of stages that were linked one by one with ztLINK_SEPARATE_STAGES, which has given their inputs
 * and uniforms places; they stay as they are. ztLINK_ROBUST_ACCESS is for all of them or none, and
 * the new linker takes all as with ztLINK_NO_DENORM_FLAG. */
TZC_API ztSTATUS ztLinkProgramPipeline(int32_t count, ztSHADER** shaders, ztPROGRAM_STATE* state);
/* Fails unless the outputs of each stage are exactly the inputs of the next. Both 0 and 1 say that
 * they are. An output and its input have one location, or both -1: ztSHADER_AddOutput gives each
 * output one, so a pipeline needs ztSHADER_AddOutputWithLocation. */
TZC_API ztSTATUS ztValidateProgramPipeline(int32_t count, ztSHADER** shaders);

/* Vertex to fragment, as in ztHINTS_STAGE_SLOT. */
#define ztGRAPHICS_STAGE_COUNT 5

/* *size is the room in *buffer and becomes the size of the binary. Without `buffer` that is all; a
 * null *buffer is allocated, and the caller's to free with ztoOS_Free of the platform library. A
 * program that is not linked, is of another kind, or has tessellation or geometry is an invalid
 * argument. */
TZC_API ztSTATUS ztSaveGraphicsProgram(ztSHADER** shaders, const ztPROGRAM_STATE* state,
                                       void** buffer, uint32_t* size);
TZC_API ztSTATUS ztSaveComputeProgram(ztSHADER* shader, const ztPROGRAM_STATE* state, void** buffer,
                                      uint32_t* size);
TZC_API ztSTATUS ztSaveCLSingleKernel(ztSHADER* kernel, const ztPROGRAM_STATE* state, void** buffer,
                                      uint32_t* size);
/* The bytes are not trusted. The state may be null; else free it, also after a failure. A compute
 * program is stored without patchOffsets: the state must have those of the link. It comes back
 * without a stateDelta, so their stateDeltaOffsets lead nowhere. Graphics and kernels bring both.
 */
TZC_API ztSTATUS ztLoadGraphicsProgram(const void* buffer, uint32_t size, ztSHADER** shaders,
                                       ztPROGRAM_STATE* state);
TZC_API ztSTATUS ztLoadComputeProgram(const void* buffer, uint32_t size, ztSHADER* shader,
                                      ztPROGRAM_STATE* state);
TZC_API ztSTATUS ztLoadCLSingleKernel(const void* buffer, uint32_t size, ztSHADER* shader,
                                      ztPROGRAM_STATE* state);

TZC_END_DECLS

#endif
