// Warns of outputs that a program may have forgotten to write.
#pragma once

#include "profile/program/record.h"

namespace tzc {

// Whether transform feedback captures the output.
bool isCaptured(const NUR_Shader* shader, uint32_t outputId);
// Of a built-in output that is declared as the shader's own variable.
void warnOfLostBuiltins(const NUR_Shader* shader);
// What the chip takes from the stage though no instruction writes it.
void warnOfUnwritten(const NUR_Shader* shader);
// Marks the outputs of a stage that is compiled apart which no instruction writes. Later, code that
// never runs will be gone, and its front end may have meant it for other settings of the shader.
void markUnwritten(const NUR_Shader* shader);
// A program whose last stage before the fragment stage has no gl_Position at all.
void warnWithoutPosition(std::span<NUR_Shader* const> shaders, const Pep& pep);

}  // namespace tzc
