/* Loads saved debug information from any bytes. What loads must be usable in every way, and saving
 * it again must give the bytes that it came from, but for the pointers. */
#include <stdlib.h>

#include "profile/debuginfo/sample.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    DebugContext context;
    const ztSTATUS status = loadDebugInfo(data, size, context);
    if ((status == 0) != (context != nullptr)) abort();
    if (!context) return 0;

    const std::vector<uint8_t> saved = saveDebugInfo(context.get());
    DebugContext again;
    if (saved.size() > size || loadDebugInfo(saved.data(), saved.size(), again) != 0 ||
        saveDebugInfo(again.get()) != saved)
        abort();
    useDebugInfo(context.get());
    return 0;
}
