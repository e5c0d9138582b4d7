/*
 * Runs a registered front end on a text, keeps the shader and log that it hands back, and gives
 * the shader away or frees both at the end.
 */
#include "builtins/library/compilation.h"

#include <utility>

#include "config/gates.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"

namespace tzc {

Compilation::~Compilation() {
    if (shader_) (void)ztSHADER_Destroy(shader_);
    sl::release(log_);
}

ztSTATUS Compilation::glsl(uint32_t shaderType, const char* text) {
    const ztSTATUS status =
        ztGetGLSLCompiler()(shaderType, std::strlen(text), text, &shader_, &log_);
    // Done whatever the status is, since a positive one may still come with a shader.
    dropLines();
    return status;
}

ztSTATUS Compilation::cl(const char* text, const char* options) {
    const ztSTATUS status =
        ztGetCLCompiler()(nullptr, std::strlen(text), text, options, &shader_, &log_);
    dropLines();
    return status;
}

void Compilation::dropLines() {
    if (!shader_) return;
    for (ztSL_INSTRUCTION& inst : codeOf(shader_)) inst.srcLoc = 0;
}

ztSTATUS Compilation::moveTo(ztSHADER*& library) {
    // Leaves shader_ null, so that the destructor does not free what the caller now owns.
    library = std::exchange(shader_, nullptr);
    return library ? ztSTATUS_OK : ztSTATUS_LIBRARY_UNAVAILABLE;
}

}  // namespace tzc
