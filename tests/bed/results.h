// What the library makes of the programs that tests give it, down to the last bit.
// tests/results.txt has a number of it for each test, and tests/budget.txt for each road of `./dev
// conform`: so a change that nobody meant is noticed even where no test looks at what it spoils.
#pragma once

#include <cstdint>
#include <string_view>

#include "tzc/hw_states.h"

struct NUR_Shader;
struct ztSHADER;

// They must not depend on what the process has done before. Of shaders and profiles it is what they
// save, and what a driver that reads it back would print and save again; and a shader's debug
// information, and what a kernel's profile says of its arguments.
void noteResult(std::string_view bytes);
void noteResult(const NUR_Shader* shader);
void noteResult(const ztSHADER* shader);
// All that a driver reads of its records, which is more than is saved
void noteRecords(const ztSHADER& shader);
// Of a TZC_EP_KIND.
void noteProfile(uint32_t kind, const void* profile);
void noteStates(const TZC_HW_PIPELINE_SHADERS_STATES& states);

// Of all that was noted since it was last asked for, in whatever order; 0 when nothing was.
uint64_t takeResults();
