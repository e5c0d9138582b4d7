// Shaders in the bed's notation that need the GLSL libraries.
#pragma once

#include <gmock/gmock.h>

#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "legacy.h"

inline TZC_HW_CONFIG chipWith(std::initializer_list<std::pair<uint32_t, bool>> features) {
    frontend::legacy::installCompilers();
    TZC_HW_CONFIG chip = useChip("full");
    for (const auto& [feature, isOn] : features) setChipFeature(chip, feature, isOn);
    return chip;
}

inline ShaderPtr fragmentShader(const std::string& declarations, const std::string& code) {
    return readShader("VK:fragment\n" + declarations + "\nfunction @main(void)() {\n" + code +
                      "\nRET\n}\n");
}
