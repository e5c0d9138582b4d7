// The passes that link library functions into a shader.
#pragma once

#include "pass/pass.h"

// Makes changes that the driver asks for, since its formats or settings need them. Most replace
// operations by functions from libraries that the driver brings, such as reads of formats that the
// chip does not know. One turns gl_FrontFacing round, for a driver that draws its pictures upside
// down.
TZC_DECLARE_PASS(TZC_LINKLIB);
struct TZC_LINKLIB_PASS_DATA {
    uint32_t reportsChanges;
    uint32_t hasLinked;  // set by the pass, with reportsChanges
};

// TZC_LINKINTLIB gets nothing, or a uint32_t that is 0 to leave out image functions.

// What the chip has no instruction for, such as reflect() or an access to some kinds of images,
// becomes a call of a function from the compiler's own library, which is copied into the shader.
TZC_DECLARE_PASS(TZC_LINKINTLIB);
