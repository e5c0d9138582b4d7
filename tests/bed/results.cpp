#include "bed/results.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <numeric>
#include <set>
#include <span>
#include <string>
#include <utility>

#include "hep_test.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/dump.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/program_profile.h"
#include "tzc/shader_api.h"

namespace {

std::mutex mutex;
// The same result counts once: tests with failing allocations begin again as often as a build has
// allocations.
std::set<uint64_t> noted;

void note(std::string_view bytes) {
    uint64_t hash = 0xcbf29ce484222325;
    for (const unsigned char byte : bytes) hash = (hash ^ byte) * 0x100000001b3;
    const std::lock_guard lock(mutex);
    noted.insert(hash ^ hash >> 32);
}

// For `./dev changes`
bool isPrinted() {
    static const bool isIt = std::getenv("TZC_PRINT_RESULTS");
    return isIt;
}

void print(std::string_view bytes) {
    std::printf("%zu bytes\n", bytes.size());
    for (size_t i = 0; i < bytes.size(); i += sizeof(uint32_t)) {
        uint32_t word = 0;
        std::memcpy(&word, &bytes[i], std::min(sizeof word, bytes.size() - i));
        std::printf("%08x%c", word, i % 32 == 28 ? '\n' : ' ');
    }
    std::puts("");
}

void noteReloaded(void* saved, uint32_t size) {
    NUR_Shader* loaded = nullptr;
    if (tzcLoadShaderFromBinary(saved, size, &loaded, false) != ztSTATUS_OK || !loaded) return;
    void* again = nullptr;
    uint32_t sizeAgain = 0;
    if (tzcSaveShaderToBinary(loaded, &again, &sizeAgain) == ztSTATUS_OK)
        note({static_cast<char*>(again), sizeAgain});
    (void)ztoOS_Free(nullptr, again);
    loaded->dumper->verbose = true;
    note(hepTestPrintedBy([&] { (void)NUR_Shader_Dump(nullptr, "", loaded, false); }));
    (void)tzcDestroyShader(loaded);
}

// Also of a kernel or a program, whose stages are `count` profiles.
void notePrinted(const TZC_SHADER_EXECUTABLE_PROFILE* stages, size_t count) {
    TZC_HW_CONFIG chip = {*ztGetHWCaps()};
    const TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    for (const TZC_SHADER_EXECUTABLE_PROFILE& sep : std::span(stages, count))
        note(hepTestPrintedBy([&] { (void)tzcPrintSEP(&context, &sep, nullptr); }));
}

}  // namespace

void noteResult(std::string_view bytes) {
    if (hepTestMayFailAllocations()) return;
    note(bytes);
    if (isPrinted()) print(bytes);
}

void noteResult(const NUR_Shader* original) {
    if (hepTestMayFailAllocations()) return;
    auto* const shader = const_cast<NUR_Shader*>(original);
    const uint32_t id = std::exchange(shader->id, 0);
    void* saved = nullptr;
    uint32_t size = 0;
    const ztSTATUS status = tzcSaveShaderToBinary(shader, &saved, &size);
    shader->id = id;
    if (status != ztSTATUS_OK) return;
    note({static_cast<char*>(saved), size});
    noteReloaded(saved, size);
    (void)ztoOS_Free(nullptr, saved);
    if (isPrinted()) (void)NUR_Shader_Dump(nullptr, "", shader, false);
}

void noteResult(const ztSHADER* shader) {
    if (hepTestMayFailAllocations()) return;
    uint32_t size = 0;
    if (ztSHADER_SaveEx(shader, nullptr, &size) != ztSTATUS_OK) return;
    std::string bytes(size, '\0');
    if (ztSHADER_SaveEx(shader, bytes.data(), &size) == ztSTATUS_OK) note(bytes);
    if (isPrinted()) ztDump_Shader(nullptr, "", nullptr, shader, true);
}

void noteProfile(uint32_t kind, const void* profile) {
    if (hepTestMayFailAllocations()) return;
    uint8_t* saved = nullptr;
    const uint32_t size = tzcSaveEPToBinary(kind, profile, &saved, 0);
    noteResult({reinterpret_cast<char*>(saved), size});
    (void)ztoOS_Free(nullptr, saved);
    if (kind == TZC_EP_PROGRAM)
        notePrinted(static_cast<const TZC_PROGRAM_EXECUTABLE_PROFILE*>(profile)->stages,
                    TZC_PEP_STAGE_COUNT);
    else  // it begins a kernel's
        notePrinted(static_cast<const TZC_SHADER_EXECUTABLE_PROFILE*>(profile), 1);
}

void noteStates(const TZC_HW_PIPELINE_SHADERS_STATES& states) {
    noteResult({reinterpret_cast<char*>(states.stateBuffer), states.stateBufferSize});
    noteResult({reinterpret_cast<char*>(states.stateDelta), states.stateDeltaSize});
    noteResult({reinterpret_cast<const char*>(&states.hints), offsetof(ztHINTS, instMemNode)});
}

uint64_t takeResults() {
    const std::lock_guard lock(mutex);
    const std::set<uint64_t> all = std::exchange(noted, {});
    return std::accumulate(all.begin(), all.end(), uint64_t{0});
}
