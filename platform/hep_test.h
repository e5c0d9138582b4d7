/* Controls of the platform library for tests: failures on demand, the answers of the chip queries,
 * and a look at what the compiler printed or uploaded. */
#ifndef HEP_TEST_H
#define HEP_TEST_H

#include <functional>
#include <string>
#include <vector>

#include "hep.h"

/* The next `successes` allocations of any kind succeed and all later ones fail, until it is called
 * again; kHepNeverFail ends it. */
inline constexpr uint64_t kHepNeverFail = UINT64_MAX;
void hepTestFailAllocationsAfter(uint64_t successes);
/* Only the one after them fails, so that no later failure can speak for one that was overlooked. */
void hepTestFailOneAllocationAfter(uint64_t successes);

/* Allocations of this thread so far, of any kind, failed ones too: the steps of a "fail at every
 * one" loop. */
uint64_t hepTestAllocationCount();

/* Whether one of these was asked for. */
bool hepTestMayFailAllocations();

/* Video-memory nodes that nobody released yet. */
int64_t hepTestVideoMemoryNodeCount();

/* Keeps the console's text until it is taken, instead of printing it. */
void hepTestCaptureConsole();
std::string hepTestTakeConsole();
/* What this thread prints meanwhile, whether the console's text is kept or not. */
std::string hepTestPrintedBy(const std::function<void()>& print);
/* One number for all lines that were ever printed or kept, in whatever order. Places in the
 * sources, numbers of shaders, paths of files, and what is said while allocations may fail do not
 * count. */
uint64_t hepTestConsoleHash();

/* What ztoHAL_* answers. A query with a negative status leaves its outputs alone. */
struct HepTestChip {
    ztSTATUS streamStatus = ztSTATUS_OK;
    ztSTATUS shaderStatus = ztSTATUS_OK;
    ztSTATUS textureStatus = ztSTATUS_OK;
    ztSTATUS targetStatus = ztSTATUS_OK;
    uint32_t attributes = 16;
    uint32_t vertexUniforms = 256;
    uint32_t fragmentUniforms = 256;
    uint32_t varyings = 16;
    uint32_t vertexSamplers = 16;
    uint32_t fragmentSamplers = 16;
    uint32_t drawBuffers = 8;
    uint32_t samples = 4;
    uint32_t tessellatorControl = 0;
    uint32_t userDebug = 0;
};
HepTestChip& hepTestChip();

/* The uniform uploads since the last call. */
struct HepTestUpload {
    bool bound; /* by ztoSHADER_BindUniform, else ztoSHADER_ProgramUniform */
    uint32_t address;
    uint32_t physical;
    uint32_t columns;
    uint32_t rows;
    uint32_t shaderKind;
    std::vector<uint32_t> values;
};
std::vector<HepTestUpload> hepTestTakeUploads();

#endif
