/* What the driver must set up before it runs a stage: 16 words of small fields, which saved
 * profiles hold as they are. Words 1 to 9 and from 13 on mean something else in every stage; the
 * letters before a field's comment name the stages that have it (see TZC_SEP_STAGE). */
#ifndef TZC_EXE_HINTS_H
#define TZC_EXE_HINTS_H

#include "tzc/base.h"

typedef struct TZC_EXE_HINTS {
    uint32_t words[16];
} TZC_EXE_HINTS;

#define TZC_HINT_FIELD(word, lowestBit, bits) ((word) << 16 | (lowestBit) << 8 | (bits))

/* clang-format off */
typedef enum TZC_HINT {
    TZC_HINT_isSeparateProgram = TZC_HINT_FIELD(0, 1, 1), /* always 1 for the dx client */
    /* What the shader did at the middle level, a bit for each: loads, stores, reads and writes of
     * images, atomics, barriers; then jumps, calls, kills; then texture reads. Word 10 says the
     * same of the machine code. */
    TZC_HINT_middleMemoryUse = TZC_HINT_FIELD(0, 3, 6),
    TZC_HINT_middleControlUse = TZC_HINT_FIELD(0, 9, 3),
    TZC_HINT_middleTextureUse = TZC_HINT_FIELD(0, 12, 1),
    TZC_HINT_earlyPixelTestInRa = TZC_HINT_FIELD(1, 0, 1), /* ps: asked for by the shader */
    TZC_HINT_inputCtrlPointCount = TZC_HINT_FIELD(1, 0, 32), /* hs, ds: of a patch */
    TZC_HINT_maxOutputVtxCount = TZC_HINT_FIELD(1, 0, 32), /* gs: vertices emitted at most */
    TZC_HINT_localMemorySize = TZC_HINT_FIELD(1, 0, 32), /* gps: bytes that a work group shares */
    TZC_HINT_outputCtrlPointCount = TZC_HINT_FIELD(2, 0, 32), /* hs: of a patch */
    TZC_HINT_instanceCount = TZC_HINT_FIELD(2, 0, 32), /* gs: invocations */
    TZC_HINT_concurrentGroups = TZC_HINT_FIELD(2, 0, 32), /* gps: work groups at a time */
    TZC_HINT_tessDomainType = TZC_HINT_FIELD(3, 0, 32), /* ds: TZC_TESS_DOMAIN */
    TZC_HINT_inputPrim = TZC_HINT_FIELD(3, 0, 32), /* gs: TZC_GS_INPUT_PRIM */
    TZC_HINT_privateMemorySize = TZC_HINT_FIELD(3, 0, 32), /* gps, OpenCL: bytes per work item */
    TZC_HINT_tessPartitionType = TZC_HINT_FIELD(4, 0, 32), /* ds: TZC_TESS_PARTITION */
    TZC_HINT_outputPrim = TZC_HINT_FIELD(4, 0, 32), /* gs: TZC_GS_OUTPUT_PRIM */
    TZC_HINT_concurrentItems = TZC_HINT_FIELD(4, 0, 32), /* gps, OpenCL: work items at a time */
    TZC_HINT_tessOutputPrim = TZC_HINT_FIELD(5, 0, 32), /* ds: TZC_TESS_OUTPUT_PRIM */
    TZC_HINT_inputVtxCountPerPrim = TZC_HINT_FIELD(5, 0, 32), /* gs */
    TZC_HINT_groupsPerCores = TZC_HINT_FIELD(5, 0, 32), /* gps: work groups per group of cores */
    TZC_HINT_maxTessFactor = TZC_HINT_FIELD(6, 0, 32), /* ds */
    TZC_HINT_workGroupSizeX = TZC_HINT_FIELD(6, 0, 32), /* gps: as it is launched */
    TZC_HINT_workGroupSizeY = TZC_HINT_FIELD(7, 0, 32), /* gps */
    TZC_HINT_workGroupSizeZ = TZC_HINT_FIELD(8, 0, 32), /* gps */
    TZC_HINT_workGroupSize = TZC_HINT_FIELD(9, 0, 32), /* gps: work items in all */
    TZC_HINT_executeOnDual16 = TZC_HINT_FIELD(10, 0, 1), /* two 16-bit threads at a time */
    TZC_HINT_allocCrByUnifiedMode = TZC_HINT_FIELD(10, 1, 3), /* constants: TZC_ALLOC_MODE */
    TZC_HINT_allocSrByUnifiedMode = TZC_HINT_FIELD(10, 4, 3), /* samplers: TZC_ALLOC_MODE */
    TZC_HINT_gprSpilled = TZC_HINT_FIELD(10, 7, 1), /* temporary registers went to memory */
    TZC_HINT_crSpilled = TZC_HINT_FIELD(10, 8, 1), /* constants went to memory */
    TZC_HINT_machineMemoryUse = TZC_HINT_FIELD(10, 9, 8),
    TZC_HINT_machineControlUse = TZC_HINT_FIELD(10, 17, 3),
    TZC_HINT_machineTextureUse = TZC_HINT_FIELD(10, 20, 1),
    TZC_HINT_stageInfoRegNo = TZC_HINT_FIELD(10, 21, 4), /* hs, ds, gs: of the map of vertices */
    TZC_HINT_stageInfoChannel = TZC_HINT_FIELD(10, 25, 2),
    TZC_HINT_hsCompactPatchIo = TZC_HINT_FIELD(10, 27, 1), /* hs: under 5 points in and out */
    TZC_HINT_groupIdOffset = TZC_HINT_FIELD(10, 28, 1), /* gps: adds an offset to group ids */
    TZC_HINT_robustAddresses = TZC_HINT_FIELD(10, 29, 1), /* addresses have their bounds behind */
    TZC_HINT_gprSpillSize = TZC_HINT_FIELD(11, 0, 32), /* bytes of memory for temporary registers */
    TZC_HINT_vsClipDistances = TZC_HINT_FIELD(12, 0, 1), /* always 0 */
    TZC_HINT_restartsStrips = TZC_HINT_FIELD(13, 0, 1), /* gs: the code ends strips */
    TZC_HINT_readsOutputVertices = TZC_HINT_FIELD(13, 0, 1), /* hs: the code reads its outputs */
    TZC_HINT_useBarrier = TZC_HINT_FIELD(13, 0, 1), /* gps: the shader has a barrier */
    TZC_HINT_chipSharedMemory = TZC_HINT_FIELD(13, 1, 1), /* gps: shared memory lies on the chip */
    TZC_HINT_usesDsx = TZC_HINT_FIELD(13, 8, 1), /* ps: the code takes horizontal derivatives */
    TZC_HINT_usesDsy = TZC_HINT_FIELD(13, 9, 1), /* ps: and vertical ones */
    TZC_HINT_takesDsy = TZC_HINT_FIELD(13, 10, 1), /* ps: as usesDsy, found earlier */
    TZC_HINT_hasKill = TZC_HINT_FIELD(13, 11, 1), /* ps: the code may drop a fragment */
    TZC_HINT_psSpecialInputRegNo = TZC_HINT_FIELD(13, 12, 9), /* ps: of the sample's values */
    TZC_HINT_psSpecialInputChannel = TZC_HINT_FIELD(13, 21, 2), /* ps: and their component */
    TZC_HINT_executeOnSampleFreq = TZC_HINT_FIELD(13, 23, 1), /* ps: runs once for each sample */
    TZC_HINT_positionMask = TZC_HINT_FIELD(13, 24, 4), /* ps: of the position */
    TZC_HINT_pointCoordMask = TZC_HINT_FIELD(13, 28, 2), /* ps: of the point coordinate */
    TZC_HINT_readsLastFragData = TZC_HINT_FIELD(13, 30, 1), /* ps: what the target holds */
    TZC_HINT_psZeroKillAppended = TZC_HINT_FIELD(13, 31, 1), /* ps: after the main function */
    TZC_HINT_fragOutUsage = TZC_HINT_FIELD(14, 0, 2), /* ps: the front end's, for the driver */
    /* gps: items in x, y and z that one thread does, where the declared size had to be cut */
    TZC_HINT_cutFactorX = TZC_HINT_FIELD(14, 0, 16),
    TZC_HINT_cutFactorY = TZC_HINT_FIELD(14, 16, 16),
    TZC_HINT_cutFactorZ = TZC_HINT_FIELD(15, 0, 16),
} TZC_HINT;
/* clang-format on */

/* Of the hint, & 31 leaves only the number of bits; 32 of them become a shift by 0. */
static inline uint32_t tzcHintMask(TZC_HINT hint) {
    return 0xffffffffu >> ((32 - hint) & 31);
}

/* A number that is no TZC_HINT_* names no field: what comes out says nothing. */
static inline uint32_t tzcGetHint(const TZC_EXE_HINTS* hints, TZC_HINT hint) {
    return hints->words[hint >> 16] >> (hint >> 8 & 31) & tzcHintMask(hint);
}

/* Bits of the value that the field has no room for are dropped. */
static inline void tzcSetHint(TZC_EXE_HINTS* hints, TZC_HINT hint, uint32_t value) {
    const uint32_t shift = hint >> 8 & 31;
    uint32_t* const word = &hints->words[hint >> 16];
    *word = (*word & ~(tzcHintMask(hint) << shift)) | (value & tzcHintMask(hint)) << shift;
}

/* How the stages of a program share the constant registers, or the sampler slots. The names say
 * little of it. */
typedef enum TZC_ALLOC_MODE {
    TZC_ALLOC_UNIFIED = 0,             /* each has a part of its own, whatever the others need */
    TZC_ALLOC_FIXED = 1,               /* one begins where the one before it ends */
    TZC_ALLOC_PACK_FLOAT = 2,          /* the same, but the fragment stage lies at the upper end */
    TZC_ALLOC_GPIPE_TOP_PS_BOTTOM = 3, /* the fragment stage begins at 0, the others come down */
    TZC_ALLOC_GPIPE_BOTTOM_PS_TOP = 4, /* all begin at 0: they agree where each uniform lies */
} TZC_ALLOC_MODE;

typedef enum TZC_TESS_DOMAIN {
    TZC_TESS_DOMAIN_ISOLINE = 0,
    TZC_TESS_DOMAIN_TRIANGLE = 1,
    TZC_TESS_DOMAIN_QUAD = 2,
} TZC_TESS_DOMAIN;

typedef enum TZC_TESS_PARTITION {
    TZC_TESS_PARTITION_INTEGER = 0,
    TZC_TESS_PARTITION_POW2 = 1,
    TZC_TESS_PARTITION_FRACTIONAL_ODD = 2,
    TZC_TESS_PARTITION_FRACTIONAL_EVEN = 3,
} TZC_TESS_PARTITION;

typedef enum TZC_TESS_OUTPUT_PRIM {
    TZC_TESS_OUTPUT_POINT = 0,
    TZC_TESS_OUTPUT_LINE = 1,
    TZC_TESS_OUTPUT_TRIANGLE_CW = 2,
    TZC_TESS_OUTPUT_TRIANGLE_CCW = 3,
} TZC_TESS_OUTPUT_PRIM;

typedef enum TZC_GS_INPUT_PRIM {
    TZC_GS_INPUT_POINT = 0,
    TZC_GS_INPUT_LINE = 1,
    TZC_GS_INPUT_TRIANGLE = 2,
    TZC_GS_INPUT_LINE_ADJ = 3,
    TZC_GS_INPUT_TRIANGLE_ADJ = 4,
} TZC_GS_INPUT_PRIM;

typedef enum TZC_GS_OUTPUT_PRIM {
    TZC_GS_OUTPUT_POINT_LIST = 0,
    TZC_GS_OUTPUT_LINE_STRIP = 1,
    TZC_GS_OUTPUT_TRIANGLE_STRIP = 2,
} TZC_GS_OUTPUT_PRIM;

#ifdef __cplusplus
static_assert(sizeof(TZC_EXE_HINTS) == 64, "saved profiles hold these bytes");
#endif

#endif
