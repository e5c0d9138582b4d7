// What must always hold in a legacy shader: records, links, ranges, labels, jumps, operands and
// groups.
//
//     EXPECT_THAT(checkShader(shader.get()), IsEmpty());
//
// That no instruction names its target as a source is ztSHADER_CheckValidity's matter, since front
// ends may do so.
#pragma once

#include <string>
#include <vector>

#include "tzc/legacy/shader.h"

std::vector<std::string> checkShader(const ztSHADER* shader);
