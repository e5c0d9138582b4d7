// Shaders in the bed's notation that need the GLSL libraries.
#pragma once

#include <gmock/gmock.h>

#include "bed/chip_with.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "legacy.h"

// Installs the compilers as well, so a test may call it and drop the result.
inline TZC_HW_CONFIG libraryChip(FeatureSettings settings) {
    frontend::legacy::installCompilers();
    return chipWith(settings, "full");
}

// The code becomes the body of main and gets a RET, so it need not end with one.
inline ShaderPtr fragmentShader(const std::string& declarations, const std::string& code) {
    return readShader("VK:fragment\n" + declarations + "\nfunction @main(void)() {\n" + code +
                      "\nRET\n}\n");
}
