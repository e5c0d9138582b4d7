// The instruction timing that the scheduler starts from.
#pragma once

#include "tzc/caps.h"

// In cycles unless said otherwise. Nothing reads the fields that are named by their place.
struct TZC_MC_HW_LATENCY_INFO {
    uint32_t issueCycles;  // of one instruction; multiplies the thread groups that hide a latency
    uint32_t word1;
    uint32_t interfaceCount;  // ways to textures and memory, which the cores share
    uint32_t textureLoad;
    uint32_t cacheLoad;  // attributes
    uint32_t cacheStore;
    uint32_t memoryLoad;
    uint32_t memoryStore;
    uint32_t word8;
    uint32_t word9;
    uint32_t word10;
    uint32_t word11;
    uint32_t registerFileDivisor;  // of its size, when the thread groups are counted
};
static_assert(sizeof(TZC_MC_HW_LATENCY_INFO) == 13 * 4);

// The chip revision from which eight cores share four interfaces, and not two. Only the quality of
// the schedule depends on it.
inline constexpr uint32_t kMcSharedInterfaceRevision = 0x6000;

extern "C" void tzcMC_GetHwLatencyInfo(const ztHW_CAPS* hwConfig, TZC_MC_HW_LATENCY_INFO* info);
