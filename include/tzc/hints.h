/* What the driver must know of a linked program besides its states: counts, modes, and the video
 * memory that holds code and scratch data. Saved programs hold the first 976 bytes as they are. */
#ifndef TZC_HINTS_H
#define TZC_HINTS_H

#include "tzc/base.h"

/* Index of the arrays with seven entries; those with one entry for every core stage count the
 * same way. */
typedef enum ztHINTS_STAGE_SLOT {
    ztHINTS_STAGE_VERTEX = 0,
    ztHINTS_STAGE_TESS_CONTROL = 1,
    ztHINTS_STAGE_TESS_EVALUATION = 2,
    ztHINTS_STAGE_GEOMETRY = 3,
    ztHINTS_STAGE_FRAGMENT = 4,
    ztHINTS_STAGE_COMPUTE = 5,
    ztHINTS_STAGE_CL = 6,
    ztHINTS_STAGE_SLOT_COUNT = 7,
} ztHINTS_STAGE_SLOT;

/* Index of the memory nodes and of hasConstValues. The newer linker gives a compute stage's memory
 * the slot of the pipe that it runs on, vertex or fragment. */
typedef enum ztHINTS_MEMORY_SLOT {
    ztHINTS_MEMORY_VERTEX = 0,
    ztHINTS_MEMORY_COMPUTE = 1,
    ztHINTS_MEMORY_TESS_CONTROL = 2,
    ztHINTS_MEMORY_TESS_EVALUATION = 3,
    ztHINTS_MEMORY_GEOMETRY = 4,
    ztHINTS_MEMORY_FRAGMENT = 5,
    ztHINTS_MEMORY_SLOT_COUNT = 6,
} ztHINTS_MEMORY_SLOT;

/* vs, hs, ds, gs and ps at the start of a name are the stages as in TZC_SEP_STAGE. What a driver
 * needs beside the states stands in docs/driver.md. */
typedef struct ztHINTS {
    uint32_t stageInputCount;      /* varyings that the fragment stage reads, or ids of a kernel */
    uint32_t inputComponentCount;  /* of them, made even */
    uint32_t instStateAreaSize;    /* instructions that fit into the states */
    uint32_t unifiedConstantCount; /* that the stages share; only from the older generator */
    uint32_t psFlatMode;           /* inputs that are not interpolated: 1 as in D3D, 2 in OpenGL */
    uint32_t shaderControl;        /* control bits of all stages, as the states have them */
    uint32_t vsOutputRate;         /* this and the next balance the load of the vertex stage */
    uint32_t vsOutputBatch;
    uint32_t middleMemoryUse[ztHINTS_STAGE_SLOT_COUNT]; /* these six: what the code does, as
                                                      TZC_HINT_* say it */
    uint32_t machineMemoryUse[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t middleControlUse[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t machineControlUse[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t middleTextureUse[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t machineTextureUse[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t codeInVideoMemory;
    uint32_t codeInStates;     /* at an offset in the area that the stages share */
    uint32_t unifiedConstMode; /* TZC_ALLOC_MODE, as the next */
    uint32_t unifiedSamplerMode;
    uint32_t vsInstEnd;   /* in the area that all code shares: the end of the vertex code */
    uint32_t psInstStart; /* and the start of the fragment code */
    /* With TZC_ALLOC_PACK_FLOAT: constant registers of the stages before the fragment stage, and
     * the first of that. */
    uint32_t packedConstRegCount;
    uint32_t packedPsConstBase;
    /* With TZC_ALLOC_GPIPE_TOP_PS_BOTTOM: the lowest sampler slot of the stages before the fragment
     * stage, and the highest of that. */
    uint32_t gpipeSamplerBase;
    uint32_t psSamplerEnd;
    uint32_t constRegUsage; /* constant registers of all stages, in the modes that count them so */
    uint32_t samplerUsage;  /* and sampler slots */
    uint32_t builtinProgramId; /* built-in program that replaced the code, 4 for none */

    uint32_t vertexShaderId;
    uint32_t vsInstCount;
    uint32_t vsOutputSlots;
    uint32_t vertexConstantCount;
    uint32_t vsTempCount;
    uint32_t reserved272;
    uint32_t fragmentShaderId;
    uint32_t psInstCount;
    uint32_t psInputSlots;
    uint32_t fragmentConstantCount;
    uint32_t psTempCount;
    uint32_t reserved296;
    uint32_t psDual16Fixup;    /* two pixels to a thread: the position has a register for each */
    uint32_t psHighHalfInputs; /* how many varyings have two registers as well */
    uint32_t psRtOutputs[16];  /* the location of each target's colour, such as 0 2 -1 -1 */

    /* Of ztLINK_FRAGMENT_POST_PASS: two instructions behind the fragment code, which drop fragments
     * without colour. To run them, the driver writes psEndPatch[2] to the state psEndPatch[0]. */
    uint32_t psEndPatch[4];   /* [1] would run the first alone, which lies from state [3] on */
    uint32_t psExtraInst2[3]; /* three words of the second, */
    uint32_t psExtraInst1[3]; /* and of the first */

    /* Flags, two bits each. */
    uint32_t psAlphaAlone : 2; /* older generator: some code writes only a colour's alpha */
    uint32_t reservedFlag1 : 2;
    uint32_t psizeOut : 2;  /* the vertex stage writes the size of points */
    uint32_t psizeLast : 2; /* in its last slot */
    uint32_t vsOutputInMemory : 2;
    uint32_t psDepthOut : 2;
    uint32_t psKill : 2;  /* the code may drop a fragment */
    uint32_t psKill2 : 2; /* the same; from the older generator, the source may */
    uint32_t computeOnFragmentPipeHint : 2;
    uint32_t dual16Hint : 2; /* two pixels to a thread */
    uint32_t psSamplePositionIn : 2;
    uint32_t psFrontFacingIn : 2;
    uint32_t psDsx : 2;
    uint32_t psDsy : 2;
    uint32_t psFacingOrPos : 2;  /* depends on which way y points */
    uint32_t psLastCentroid : 2; /* the last varying (older generator: any) is a centroid */
    uint32_t disableEZ : 2;      /* the depth must not be tested early */
    uint32_t computeBarrier : 2;
    uint32_t psSampleFreq : 2; /* the code runs once for each sample */
    uint32_t psSampleMaskOut : 2;
    uint32_t psAnySample : 2; /* a varying is taken at the sample */
    uint32_t psizeOut2 : 2;   /* as psizeOut, of the last stage before the rasterizer */
    uint32_t soPsize : 2;     /* transform feedback captures the vertex stage's size of points */
    uint32_t soUsed : 2;      /* or anything of it; 0 where a later stage is captured */
    uint32_t primIdOut : 2;
    uint32_t sharedMemInConst : 2;    /* a constant register has the address of sharedMemNode */
    uint32_t vsClipDistances : 2;     /* a legacy shader's clipDistanceWord, else 0 */
    uint32_t positionMatrixChain : 2; /* the position is a product; see ztUNIFORM.modelViewProj */
    uint32_t positionWFromZ : 2;      /* its w is the z of what it is copied from */
    uint32_t computeGroupIdIn : 2;
    uint32_t computeLocalIdIn : 2;
    uint32_t psFragOutUsage : 2;

    uint8_t psInputMaskBytes[8]; /* components read: four of the position, then the point's */
    uint32_t reserved428;
    uint8_t hasConstValues[ztHINTS_MEMORY_SLOT_COUNT]; /* the states write constants of the stage */
    uint8_t psCompTypes[128]; /* of the varyings: 0 perspective, 1 linear, 2 constant, 3 that in 16
                                 bits */
    uint16_t reserved566;
    uint32_t psEarlyTest;        /* depth and stencil are tested before the code runs */
    uint32_t psSpecialInputCode; /* where the values of the sample are */
    uint32_t psPointCoordComp;   /* the first component of an input, as the next two */
    uint32_t psRtIndexComp;
    uint32_t psPrimIdComp;
    uint32_t positionMatrixCount; /* factors of positionMatrixChain */
    uint32_t reserved592[3];
    /* Vertex to fragment. The first slot of a stage is 0 if its code lies in video memory, on a
     * chip with TZC_HW_LAST_INST_STATE; every other slot is 0xffffffff. */
    uint32_t stageCodeSlots[5][8];
    uint32_t programmedStages;   /* bit 1 << ztHINTS_STAGE_SLOT */
    uint32_t samplerMask;        /* this and the next only from the older generator */
    uint32_t outputLocationMask; /* render targets that get a colour */
    uint32_t computeIdOrder; /* of local (L), group (W), global id: LWG, WLG, GWL, GLW, WGL, LGW */
    uint32_t vsOutputReg16;  /* registers of three slots that the older states have no room for */
    uint32_t vsOutputReg17;
    uint32_t vsOutputReg18;
    uint32_t plainOutputSlots; /* that the fragment stage may read */
    uint32_t psizeSlot;
    /* The stage's first slot. Only with TZC_HW_SAMPLER_BASE_STATES is it added to those that the
     * profile names. */
    uint32_t samplerBaseOffsets[ztHINTS_STAGE_SLOT_COUNT];

    /* State address of the stage's constants, times 4, and registers ahead of the stage's own. The
     * last three of each are for the fragment, compute and OpenCL stages, which share the fragment
     * stage's: a link of NUR sets them alike. */
    uint32_t vsConstAddress;
    uint32_t hsConstAddress;
    uint32_t dsConstAddress;
    uint32_t gsConstAddress;
    uint32_t psConstAddress[3];
    uint32_t vsConstRegBase;
    uint32_t hsConstRegBase;
    uint32_t dsConstRegBase;
    uint32_t gsConstRegBase;
    uint32_t psConstRegBase[3];

    uint32_t psOutputRegs[4]; /* a byte for each render target: the register of its colour */
    uint32_t workGroupSizeX;
    uint32_t workGroupSizeY;
    uint32_t workGroupSizeZ;
    /* The work-group size from the older code generator; TZC_HINT_cutFactorX to Z from a link of
     * NUR. */
    uint16_t computeHalfA;
    uint16_t computeHalfB;
    uint16_t computeHalfC;
    uint16_t reserved918;
    uint32_t hsInputCount;
    uint32_t reserved924;
    uint32_t concurrentItemCount; /* work items of OpenCL that run at a time */
    uint32_t sharedMemorySize;    /* of a work group in the chip's own memory; else sharedMemNode */
    uint32_t concurrentGroupCount; /* work groups that may run at a time, if they share memory */
    uint32_t gprSpilledStages[ztHINTS_STAGE_SLOT_COUNT];
    uint32_t reserved968[2];

    /* Video memory, the driver's own nodes. Saved programs hold what is in them. */
    void* instMemNode[ztHINTS_MEMORY_SLOT_COUNT];
    void* tempSpillNode[ztHINTS_MEMORY_SLOT_COUNT];
    void* immSpillNode[ztHINTS_MEMORY_SLOT_COUNT];
    void* sharedMemNode;
    void* reserved1128;
} ztHINTS;

#define ztHINTS_SAVED_SIZE 976

#ifdef __cplusplus
static_assert(sizeof(ztHINTS) == 1136 && offsetof(ztHINTS, instMemNode) == ztHINTS_SAVED_SIZE);
static_assert(offsetof(ztHINTS, codeInVideoMemory) == 200 && offsetof(ztHINTS, vsInstCount) == 256);
static_assert(offsetof(ztHINTS, psRtOutputs) == 308 && offsetof(ztHINTS, psExtraInst2) == 388);
static_assert(offsetof(ztHINTS, psInputMaskBytes) == 420 && offsetof(ztHINTS, psCompTypes) == 438);
static_assert(offsetof(ztHINTS, psEarlyTest) == 568 && offsetof(ztHINTS, stageCodeSlots) == 604);
static_assert(offsetof(ztHINTS, programmedStages) == 764 && offsetof(ztHINTS, psizeSlot) == 796);
static_assert(offsetof(ztHINTS, vsConstAddress) == 828 && offsetof(ztHINTS, psOutputRegs) == 884);
static_assert(offsetof(ztHINTS, computeHalfA) == 912 && offsetof(ztHINTS, gprSpilledStages) == 940);
#endif

#endif
