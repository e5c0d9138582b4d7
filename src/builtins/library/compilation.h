// One call of the driver's own compiler, which makes a library of its text.
#pragma once

#include "support/try.h"
#include "tzc/legacy/shader.h"

namespace tzc {

// Frees the log, and the shader unless that has moved on.
class Compilation {
  public:
    Compilation() = default;
    Compilation(const Compilation&) = delete;
    ~Compilation();

    ztSTATUS glsl(uint32_t shaderType, const char* text);
    ztSTATUS cl(const char* text, const char* options);

    const char* log() const { return log_ ? log_ : ""; }
    ztSHADER* shader() const { return shader_; }
    // Gives the shader away; a front end that succeeded without one has made no library.
    ztSTATUS moveTo(ztSHADER*& library);

  private:
    // Its code will have the lines of the calls. With debug information, a front end gives it those
    // of the library's text, which a debugger would take for the shader's.
    void dropLines();

    ztSHADER* shader_ = nullptr;
    char* log_ = nullptr;
};

}  // namespace tzc
