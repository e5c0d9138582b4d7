// Checks what holds in every shader between any two passes.
#pragma once

#include <string>
#include <vector>

#include "tzc/nur/nur.h"

// What is wrong, a complaint to a line: "main: 014 LOAD: source 1 is also main: 001 MOV: source 0".
// A sound shader gives none:
//     EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
std::vector<std::string> checkShader(const NUR_Shader* shader);
