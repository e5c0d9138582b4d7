/* Loads a shader from any bytes. What loads must be usable in every way; its file and that of its
 * copy are the same, and load again. */
#include <stdlib.h>

#include "fuzz/nur_binary_names.h"
#include "hep_test.h"

static std::string save(const NUR_Shader* shader) {
    void* data = nullptr;
    uint32_t size = 0;
    if (tzcSaveShaderToBinary(shader, &data, &size) != 0) abort();
    const std::string file(static_cast<const char*>(data), size);
    ztoOS_Free(nullptr, data);
    return file;
}

static NUR_Shader* load(std::string file) {
    NUR_Shader* shader = nullptr;
    const ztSTATUS status =
        tzcLoadShaderFromBinary(file.data(), static_cast<uint32_t>(file.size()), &shader, 0);
    if (status != 0 && shader) abort();
    return shader;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string names = builtinTypeNames();
    std::string file(reinterpret_cast<const char*>(data), size);
    replaceFirst(file, kNamesMark, names);
    NUR_Shader* shader = load(file);
    if (!shader) return 0;

    hepTestCaptureConsole();
    tzcPrintShader(shader, nullptr, "", 1);
    hepTestTakeConsole();
    const std::string saved = save(shader);
    NUR_Shader* copy = nullptr;
    if (tzcCopyShader(&copy, shader) != 0) abort();
    tzcDestroyShader(shader);
    if (save(copy) != saved) abort();
    tzcDestroyShader(copy);

    NUR_Shader* again = load(saved);
    if (!again || save(again) != saved) abort();
    tzcDestroyShader(again);
    return 0;
}
