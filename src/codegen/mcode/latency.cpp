// Which timing a chip has: only the number of interfaces differs.
#include "codegen/mcode/latency.h"

// The core count is matched exactly, so 2 or 16 cores get 1 just as a single core does.
static uint32_t interfaceCount(const ztHW_CAPS& hw) {
    const uint32_t cores = hw.threadBudget;
    switch (cores) {
        case 4:
            return 2;
        case 8:
            // Revision 0x5FFF gives 2, 0x6000 already 4.
            return hw.chipRevision < kMcSharedInterfaceRevision ? 2 : 4;
        default:
            return 1;
    }
}

// Overwrites all of *info; a field left out of the list would become 0, and C++ wants the names in
// declaration order.
void tzcMC_GetHwLatencyInfo(const ztHW_CAPS* hwConfig, TZC_MC_HW_LATENCY_INFO* info) {
    *info = {
        .issueCycles = 4,
        .word1 = 28,
        .interfaceCount = interfaceCount(*hwConfig),
        .textureLoad = 384,
        .cacheLoad = 64,
        .cacheStore = 64,
        .memoryLoad = 384,
        .memoryStore = 384,
        .word8 = 8,
        .word9 = 2,
        .word10 = 8,
        .word11 = 2,
        .registerFileDivisor = 4,
    };
}
