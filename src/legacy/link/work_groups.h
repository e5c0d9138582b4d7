// The work groups of compute shaders and kernels: their size, their shared memory, their ids.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// Refuses a group with too many invocations, or with too much shared memory.
ztSTATUS _ztLinkCheckWorkGroup(const ztSHADER* compute);
// Gives the group the size that it had before an earlier link has cut it: the code is not cut yet.
void _ztLinkRestoreWorkGroup(ztSHADER* compute);
// Where the shader asks for it, each group that runs gets a part of a buffer as its shared memory,
// unless the link keeps the addresses that the code has.
ztSTATUS _ztLinkSharedInGlobalMemory(ztSHADER* compute, bool keepsAddresses = false);
// Adds a uniform to the group ids, with which the driver spreads a kernel over several GPUs.
ztSTATUS _ztLinkOffsetWorkGroupId(ztSHADER* kernel);

}  // extern "C"
