// Shaders as a driver has them: made, saved, loaded and copied through its functions.
#pragma once

#include <cstdlib>
#include <memory>
#include <string>

#include "hep.h"
#include "tzc/shader_api.h"

struct DestroyShader {
    void operator()(NUR_Shader* shader) const { (void)tzcDestroyShader(shader); }
};
using DriverShader = std::unique_ptr<NUR_Shader, DestroyShader>;

// The three end the program when they fail.
inline std::string saveShader(const NUR_Shader* shader) {
    void* data = nullptr;
    uint32_t size = 0;
    if (tzcSaveShaderToBinary(shader, &data, &size) != 0) std::abort();
    const std::string file(static_cast<const char*>(data), size);
    (void)ztoOS_Free(nullptr, data);
    return file;
}
inline DriverShader copyShader(const NUR_Shader* shader) {
    NUR_Shader* copy = nullptr;
    if (tzcCopyShader(&copy, shader) != 0) std::abort();
    return DriverShader(copy);
}
inline DriverShader createShader(uint32_t clientKind = TZC_CLIENT_SHADER_VERTEX) {
    NUR_Shader* shader = nullptr;
    if (tzcCreateShader(&shader, clientKind) != 0) std::abort();
    return DriverShader(shader);
}

// Null for a file that is not taken.
inline DriverShader loadShader(std::string file) {
    NUR_Shader* shader = nullptr;
    (void)tzcLoadShaderFromBinary(file.data(), static_cast<uint32_t>(file.size()), &shader, false);
    return DriverShader(shader);
}
