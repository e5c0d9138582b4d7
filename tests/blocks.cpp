// The linker sends the library's own calls here.
#include "blocks.h"

#include <atomic>

#include "hep_test.h"
#include "support/memory.h"

namespace {

std::atomic<uint64_t> count;
std::atomic<uint64_t> failing = kHepNeverFail;

}  // namespace

void failOneBlockAfter(uint64_t successes) {
    failing = successes == kHepNeverFail ? kHepNeverFail : count + successes;
}

uint64_t blockCount() {
    return count;
}

extern "C" {

void* __real_tzcMM_Alloc(TZC_MM* mm, uint32_t size);
void* __real_tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size);

void* __wrap_tzcMM_Alloc(TZC_MM* mm, uint32_t size) {
    return count++ == failing ? nullptr : __real_tzcMM_Alloc(mm, size);
}

void* __wrap_tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size) {
    return count++ == failing ? nullptr : __real_tzcMM_Realloc(mm, block, size);
}
}
