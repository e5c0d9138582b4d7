// The passes that make the executable profiles of shaders, programs and kernels, and before them
// TZC_IOLAYOUT and TZC_IOPACK, which settle where inputs and outputs lie.
#pragma once

#include "pass/pass.h"

struct TZC_SEPGEN_PASS_DATA {
    TZC_SHADER_EXECUTABLE_PROFILE* sep;
    uint32_t standalone;  // no profile of a program or kernel will be made of it
};

struct TZC_PEPGEN_PASS_DATA {
    TZC_PROGRAM_EXECUTABLE_PROFILE* pep;  // with the profiles of its stages
    TZC_PEP_CLIENT clientKind;
};

// TZC_SEPPOST and TZC_KEPGEN get the profile itself, or null.

// For a stage that is compiled by itself: gives its inputs and outputs their places, by the
// locations that the shader declares, so that a stage which joins it later reads from there what
// this one writes. Tessellation and geometry stages find their inputs in memory: theirs also get an
// offset there.
TZC_DECLARE_PASS(TZC_IOLAYOUT);
// A location between two stages has four components, and shaders may put several variables there,
// such as two vec2. Makes one variable of them.
TZC_DECLARE_PASS(TZC_IOPACK);
// Writes the profile of a stage: all that a driver must know, such as which constant register holds
// which uniform.
TZC_DECLARE_PASS(TZC_SEPGEN);
// Prints the finished code and its profile if the options ask for dumps. For drivers that link with
// ztLINK_FRAGMENT_POST_PASS, it puts two instructions behind the end of a fragment shader: they
// drop a fragment whose colour is almost zero. A hardware state tells the chip where the code ends,
// so it does not come to them. Where such fragments change nothing, as when colours are added to
// the picture, the driver sets the end two instructions later, and saves the writes.
TZC_DECLARE_PASS(TZC_SEPPOST);
// Adds to the profile of a kernel's code what only kernels have: the size of its work groups, its
// memory, and where each argument goes.
TZC_DECLARE_PASS(TZC_KEPGEN);
// Writes the profile of a program from those of its stages. It lists each resource once, such as a
// texture, with its place in every stage that reads it, and what only a program has: the inputs of
// its first stage and the outputs of its last.
TZC_DECLARE_PROGRAM_PASS(TZC_PEPGEN);
