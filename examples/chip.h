/* What a driver brings along: the description of its chip, and video memory. This chip is made up,
 * and host memory stands in for its own. */
#ifndef CHIP_H
#define CHIP_H

#include <stdlib.h>
#include <string.h>

#include "tzc/tzc.h"

/* docs/driver.md says what each word does, what 0 does, and which features tessellation, geometry
 * stages and images need. */
static inline void describeChip(ztHW_CAPS* chip) {
    static const uint32_t kFeatures[] = {
        TZC_HW_TORVE0,
        TZC_HW_UNIFORM_BLOCKS,
        TZC_HW_FULL_LINKER,
        TZC_HW_EXTENDED_INSTS,
        TZC_HW_INST_STATES_V2,
        TZC_HW_INTEGER,
        TZC_HW_FLOOR_CEIL_SIGN,
        TZC_HW_SQRT_SIN_COS,
        TZC_HW_IMMEDIATES,
        TZC_HW_INT_JMP_COMPARE,
        TZC_HW_SEPARATE_START_END_STATES,
        TZC_HW_LAST_INST_STATE,
        TZC_HW_VERTEX_ID_INPUTS,
        TZC_HW_F2I,
        TZC_HW_INT_TYPE_FIELD,
        TZC_HW_MEMORY_DEST,
        TZC_HW_COMPUTE_ON_FRAGMENT_PIPE,
    };
    memset(chip, 0, sizeof *chip);
    for (size_t i = 0; i < sizeof kFeatures / sizeof *kFeatures; ++i)
        ztHW_SetFeature(chip, kFeatures[i], 1);
    chip->threadBudget = 8;
    chip->threadsPerCore = 256;
    chip->threadRegCount = 64;
    chip->maxVaryingSlot = 16;
    chip->maxInputs = 16;
    chip->renderTargetCount = 8;
    chip->tempRegFileSize = 512;
    chip->instStateAreaSize = 2048;
    chip->vsInstLimit = chip->psInstLimit = 1024;
    chip->constRegCount = 320;
    chip->samplerCount = 32;
    chip->maxStageSamplers = 16;
    chip->vtxBufferSizeKb = 16;
    chip->vertexReuseLimit = 4;
    chip->localMemorySize = 32768;
    chip->assumedWorkGroupSize = 128;
    chip->maxWorkGroupSize = 1024;
    chip->minWorkGroupSize = 1;
    chip->vsInstStateBase = chip->psInstStateBase = 0x8000;
    for (uint32_t stage = 0; stage < 5; ++stage) {
        chip->stageConstRegCount[stage] = 320;
        chip->stageConstStateBase[stage] = 0xC000 + 0x500 * stage;
    }
    for (uint32_t stage = 0; stage < 6; ++stage) chip->stageSamplerCount[stage] = 16;
    chip->stageSamplerBase[TZC_PEP_STAGE_VERTEX] = 16;
}

/* `driver` is what stands in TZC_SYSTEM_CONTEXT: here the next free address. */
static inline ztSTATUS allocateVideoMemory(void* driver, uint32_t type, const char* name,
                                           uint32_t size, uint32_t alignment, void** node,
                                           void** reserved, uint32_t* gpuAddress,
                                           const void* content, uint32_t zeroFill) {
    uint32_t* next = (uint32_t*)driver;
    (void)type, (void)name, (void)reserved;
    *node = calloc(1, size);
    if (!*node) return ztSTATUS_OUT_OF_MEMORY;
    if (content && !zeroFill) memcpy(*node, content, size);
    *gpuAddress = (*next + alignment - 1) / alignment * alignment;
    *next = *gpuAddress + size;
    return ztSTATUS_OK;
}

static inline ztSTATUS freeVideoMemory(void* driver, uint32_t type, const char* name, void* node) {
    (void)driver, (void)type, (void)name;
    free(node);
    return ztSTATUS_OK;
}

#endif
