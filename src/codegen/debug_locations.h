/* Register allocation tells the debug information here where the registers of variables went. It
 * knows no pcs and counts instructions; keepTruePlaces finds out at which pcs a place is right. */
#pragma once

#include "tzc/debuginfo.h"

extern "C" {

/* To come first: forgets what an earlier compile of the shader left. */
void tzcDIClearHWLocs(TZC_DI_CONTEXT* context);
void tzcDIMapSWLocToHWLoc(TZC_DI_CONTEXT* context, TZC_DI_SW_LOCATION swLocation,
                          TZC_DI_HW_LOCATION hwLocation);
/* The first place of the software location with this index; false when there is no memory. */
bool tzcDIAddPlace(TZC_DI_CONTEXT* context, uint16_t index, TZC_DI_HW_LOCATION location);
/* Registers from `reg` on get a software location of their own, behind this one. Likewise false. */
bool tzcDICutSWLoc(TZC_DI_CONTEXT* context, uint16_t index, uint16_t reg);
/* The same for all but these of its channels. */
bool tzcDICutSWLocChannels(TZC_DI_CONTEXT* context, uint16_t index, uint16_t channels);
}
