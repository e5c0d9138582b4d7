// What the library itself uses of the dumper, and the two-way map between result codes and the
// platform's status values.
#pragma once

#include "tzc/dumper.h"

static_assert(sizeof(TZC_DUMPER) == 72);

extern "C" {

// Text that does not fit into the buffer is dropped, with all that was not flushed, and a warning
// goes to the console: a dump never stops a compile.
void tzcDumper_PrintStrSafe(TZC_DUMPER* dumper, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
// Writes the collected text as one line and empties the buffer, also when the write fails.
void tzcDumper_DumpBuffer(TZC_DUMPER* dumper);
// One string straight to the file, or to the console when `file` is null.
void tzcDumper_PrintString(void* os, void* file, const char* text);

// status.cpp
ztSTATUS tzcERR_ErrToStatus(TZC_ERR code);
TZC_ERR tzcERR_StatusToErr(ztSTATUS status);

}  // extern "C"
