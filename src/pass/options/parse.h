// How the text of TZC_OPTION changes the option records.
#pragma once

#include "pass/options.h"

extern "C" {

// TZC_OPTION, when it is set.
void tzcOPTN_ParseEnvOptions(TZC_OPTIONS* options);
void tzcOPTN_ParseOptionString(const char* text, TZC_OPTIONS* options);
// How far a value at the start of the text goes: to a colon, a blank or the end.
uint32_t tzcOPTN_GetValueLength(const char* text);

// 2 when TZC_OPTION does not give one.
void tzcOPTN_GetOptLevel(int32_t* level);
// What every record is before anything is asked for.
void tzcOPTN_SetDefaultOptions(TZC_OPTIONS* options, int32_t level);

}  // extern "C"
