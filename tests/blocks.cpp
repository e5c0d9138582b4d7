// The linker sends the library's own calls here.
#include "blocks.h"

#include <execinfo.h>

#include <atomic>
#include <span>

#include "hep_test.h"
#include "support/memory.h"

namespace {

std::atomic<uint64_t> count;
std::atomic<uint64_t> failing = kHepNeverFail;
std::vector<uint64_t>* places;

// The functions that are running say what a block is for: most ask helpers for it.
uint64_t currentPlace() {
    constexpr int kFunctions = 16;
    void* callers[kFunctions];
    uint64_t place = 0;
    for (void* const caller : std::span(callers, backtrace(callers, kFunctions)))
        place = (place ^ reinterpret_cast<uintptr_t>(caller)) * 0x100000001b3;
    return place;
}

bool isGiven() {
    if (places) places->push_back(currentPlace());
    return count++ != failing;
}

}  // namespace

void failOneBlockAfter(uint64_t successes) {
    const bool fails = successes != kHepNeverFail;
    failing = fails ? count + successes : kHepNeverFail;
    // It gives all, but nobody may note results now.
    hepTestFailOneAllocationAfter(fails ? kHepNeverFail / 2 : kHepNeverFail);
}

uint64_t blockCount() {
    return count;
}

void noteBlockPlaces(std::vector<uint64_t>* list) {
    places = list;
}

extern "C" {

void* __real_tzcMM_Alloc(TZC_MM* mm, uint32_t size);
void* __real_tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size);
ztSTATUS __real_ztoOS_Allocate(void* context, size_t size, void** memory);

void* __wrap_tzcMM_Alloc(TZC_MM* mm, uint32_t size) {
    return isGiven() ? __real_tzcMM_Alloc(mm, size) : nullptr;
}

void* __wrap_tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size) {
    return isGiven() ? __real_tzcMM_Realloc(mm, block, size) : nullptr;
}

ztSTATUS __wrap_ztoOS_Allocate(void* context, size_t size, void** memory) {
    if (isGiven()) return __real_ztoOS_Allocate(context, size, memory);
    *memory = nullptr;
    return ztSTATUS_OUT_OF_MEMORY;
}
}
