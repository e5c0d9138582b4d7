/* Loads a shader from any bytes. What loads must be usable in every way; its file and that of its
 * copy are the same, and load again. */
#include <stdlib.h>

#include "bed/nur/checker.h"
#include "fuzz/nur_binary_names.h"
#include "hep_test.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string names = builtinTypeNames();
    std::string file(reinterpret_cast<const char*>(data), size);
    replaceFirst(file, kNamesMark, names);
    DriverShader shader = loadShader(file);
    if (!shader) return 0;
    if (!checkShader(shader.get()).empty()) abort();

    hepTestCaptureConsole();
    (void)tzcPrintShader(shader.get(), nullptr, "", 1);
    hepTestTakeConsole();
    const std::string saved = saveShader(shader.get());
    const DriverShader copy = copyShader(shader.get());
    shader.reset();
    if (saveShader(copy.get()) != saved) abort();
    const DriverShader again = loadShader(saved);
    if (!again || saveShader(again.get()) != saved) abort();
    return 0;
}
