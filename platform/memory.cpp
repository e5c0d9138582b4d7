/* Heap blocks, video memory (which is heap memory with a made-up GPU address) and provoked
 * failures. */
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "hep_test.h"

/* A count that threads shared would make them wait for each other. */
static thread_local uint64_t allocationCount;
static std::atomic<uint64_t> countBeforeFailure; /* since one was asked for */
static std::atomic<uint64_t> failFrom = kHepNeverFail;
static std::atomic<bool> failsOnce;
static std::atomic<int64_t> videoNodeCount;

void hepTestFailAllocationsAfter(uint64_t successes) {
    countBeforeFailure = 0;
    failFrom = successes;
    failsOnce = false;
}

void hepTestFailOneAllocationAfter(uint64_t successes) {
    hepTestFailAllocationsAfter(successes);
    failsOnce = true;
}

bool hepTestMayFailAllocations() {
    return failFrom != kHepNeverFail;
}

uint64_t hepTestAllocationCount() {
    return allocationCount;
}

int64_t hepTestVideoMemoryNodeCount() {
    return videoNodeCount;
}

static bool failsNext() {
    if (!hepTestMayFailAllocations()) return false;
    const uint64_t number = countBeforeFailure++;
    return failsOnce ? number == failFrom : number >= failFrom;
}

static void* allocate(size_t size) {
    ++allocationCount;
    return failsNext() ? nullptr : std::malloc(size);
}

/* The compiler's pools ask the runtime. In the build for tests the linker sends them here. */
extern "C" void* __wrap_malloc(size_t size) {
    return allocate(size);
}

ztSTATUS ztoOS_Allocate(void*, size_t size, void** memory) {
    *memory = allocate(std::max<size_t>(size, 1));
    return *memory ? ztSTATUS_OK : ztSTATUS_OUT_OF_MEMORY;
}

ztSTATUS ztoOS_Free(void*, void* memory) {
    std::free(memory);
    return ztSTATUS_OK;
}

namespace {
struct VideoNode {
    HepVideoMemory head;
    void* memory;
    size_t lockCount;
};
}  // namespace

/* GPU addresses are handed out upwards, and from the first one again when nobody holds any: the
 * same program gets the same ones. */
static uint32_t takeGpuAddress(uint32_t size, uint32_t alignment) {
    constexpr uint32_t kFirst = 0x10000;
    static std::mutex mutex;
    static uint32_t next;
    const std::lock_guard lock(mutex);
    if (videoNodeCount++ == 0) next = kFirst;
    const uint32_t mask = std::max(alignment, 1u) - 1;
    const uint32_t address = (next + mask) & ~mask;
    next = address + std::max(size, 1u);
    return address;
}

ztSTATUS ztoSHADER_AllocateVidMem(void* driver, uint32_t, const char*, uint32_t size,
                                  uint32_t alignment, void** node, void** reserved,
                                  uint32_t* gpuAddress, const void* content, uint32_t zeroFill) {
    *node = nullptr;
    if (reserved) *reserved = nullptr;
    if ((alignment & (alignment - 1)) != 0) return ztSTATUS_INVALID_ARGUMENT;
    void* made = nullptr;
    void* memory = nullptr;
    if (ztoOS_Allocate(driver, sizeof(VideoNode), &made) < 0) return ztSTATUS_OUT_OF_MEMORY;
    if (ztoOS_Allocate(driver, size, &memory) < 0) {
        (void)ztoOS_Free(driver, made);
        return ztSTATUS_OUT_OF_MEMORY;
    }
    if (content)
        std::memcpy(memory, content, size);
    else if (zeroFill)
        std::memset(memory, 0, size);
    const uint32_t address = takeGpuAddress(size, alignment);
    *node = new (made) VideoNode{{size, address}, memory, 0};
    if (gpuAddress) *gpuAddress = address;
    return ztSTATUS_OK;
}

ztSTATUS ztoSHADER_FreeVidMem(void* driver, uint32_t, const char*, void* node) {
    if (!node) return ztSTATUS_OK;
    (void)ztoOS_Free(driver, static_cast<VideoNode*>(node)->memory);
    (void)ztoOS_Free(driver, node);
    videoNodeCount--;
    return ztSTATUS_OK;
}

ztSTATUS ztoSURF_LockNode(void* node, uint32_t, void** memory) {
    VideoNode* video = static_cast<VideoNode*>(node);
    video->lockCount++;
    *memory = video->memory;
    return ztSTATUS_OK;
}

ztSTATUS ztoSURF_UnLockNode(void* node, uint32_t) {
    VideoNode* video = static_cast<VideoNode*>(node);
    if (video->lockCount == 0) return ztSTATUS_FAILED;
    video->lockCount--;
    return ztSTATUS_OK;
}
