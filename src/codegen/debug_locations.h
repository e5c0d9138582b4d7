/* Register allocation tells the debug information here where the registers of variables went. A
 * software location (SWLoc) is where a variable, or a part of it, was before: in the compiler's
 * numbered registers, or in a block. A hardware location (HWLoc) is its place in the chip. */
#pragma once

#include "tzc/debuginfo.h"

namespace tzc {

/* A hardware location is made before the code has its pcs. Until then its endPc is no pc, but one
 * of these: whether the value is there from the start. setPcsOfPlaces() needs that to find the pcs,
 * and puts the true endPc in its place. */
enum EndBeforePcs : uint16_t {
    kNotYetThere = 0,
    kThereFromStart = UINT16_MAX
};

}  // namespace tzc

extern "C" {

/* To come first: forgets what an earlier compile of the shader left. */
void tzcDIClearHWLocs(TZC_DI_CONTEXT* context);
/* One more place of the software location with this index; false when there is no memory. */
bool tzcDIAddPlace(TZC_DI_CONTEXT* context, uint16_t index, TZC_DI_HW_LOCATION location);
/* Every variable that has a part of the software location gets the place of that part. */
void tzcDIMapSWLocToHWLoc(TZC_DI_CONTEXT* context, TZC_DI_SW_LOCATION swLocation,
                          TZC_DI_HW_LOCATION hwLocation);
}
