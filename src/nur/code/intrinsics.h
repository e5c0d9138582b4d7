// Names of the intrinsic kinds, as dumps print them.
#pragma once

#include "tzc/nur/intrinsics.h"

extern "C" const char* const NUR_IntrinsicKindNames[NUR_INTRIN_LAST + 1];
