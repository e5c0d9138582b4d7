// The chip that tests compile for: one that takes the whole new path, and variations of it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tzc/compile.h"

// Makes the chip the process's own (capability record, option words, GLSL limits) and returns it
// for compile requests:
//     TZC_HW_CONFIG chip = useChip();                      // the reference chip
//     TZC_HW_CONFIG chip = useChip("integer-division");
//     TZC_HW_CONFIG chip = useChip("full+40-62");          // with feature 40 and without 62
//     TZC_HW_CONFIG chip = useChip("chance17");            // any features that may go together
// Whether the NUR code generator is used is decided once in a process, so a test that needs the
// other answer is a program of its own.
TZC_HW_CONFIG useChip(std::string_view name = "reference");
TZC_HW_CONFIG useCaps(const ztHW_CAPS& caps);

// The names of all that take the whole new path, the reference chip first. Of these "small",
// "unified" and "full" are made for linked programs, each with states of its own kind; "full" has
// all stages. Older chips serve the legacy roads alone: "basic", without any feature, "es3", and
// those of chance, such as "older17".
std::vector<std::string> chipNames();
// For a random test: one of those, or of chance.
std::string anyChip(uint32_t seed);

// Changes one TZC_HW_* feature of the chip in use.
void setChipFeature(TZC_HW_CONFIG& chip, uint32_t feature, bool on);

// Empties the caches of the built-in libraries, as a change of the chip does. No library files are
// used, since all these chips have the same number.
void forgetLibraries();
