/* Loads a legacy shader from any bytes. What loads must be usable in every way, and its own image
 * must load again. */
#include <stdlib.h>

#include "bed/chip.h"
#include "hep_test.h"
#include "legacy/shader/use_loaded.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static const TZC_HW_CONFIG chip = useChip();
    constexpr size_t kHeaderSize = 36;
    std::string image(reinterpret_cast<const char*>(data), size);
    /* No change of length would get past the header otherwise. */
    const uint32_t payloadSize = size - kHeaderSize;
    if (size >= kHeaderSize)
        std::memcpy(&image[kHeaderSize - sizeof payloadSize], &payloadSize, sizeof payloadSize);

    hepTestCaptureConsole();
    const LegacyShaderPtr shader = loadLegacy(image);
    if (shader && !useLoaded(shader.get())) abort();
    hepTestTakeConsole();
    return 0;
}
