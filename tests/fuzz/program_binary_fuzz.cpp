/* Loads a linked program of each kind from any bytes, and saves what loads. */
#include "bed/chip.h"
#include "hep_test.h"
#include "legacy/link/programs.h"

// Offers the same bytes to each kind of program in turn, and saves those that load. The last four
// header bytes are set to the real payload length first, so inputs of any length get past that
// field: 100 bytes give 76.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static const TZC_HW_CONFIG chip = useChip();
    constexpr size_t kHeaderSize = 24;
    std::string binary(reinterpret_cast<const char*>(data), size);
    if (const uint32_t payload = size - kHeaderSize; size >= kHeaderSize)
        std::memcpy(&binary[kHeaderSize - sizeof payload], &payload, sizeof payload);

    hepTestCaptureConsole();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram program;
        program.state.patchOffsets.stateBufferOffsets[TZC_HW_PATCH_INSTRUCTIONS] = 1;
        if (program.load(type, binary) == ztSTATUS_OK) program.binary();
    }
    hepTestTakeConsole();
    return 0;
}
