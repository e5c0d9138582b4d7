/*
 * Formats each piece on the stack and turns a closing newline into a flush of the dumper.
 */
#include "codegen/trace.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "support/dumper.h"

void tzc::say(TZC_DUMPER* dumper, const char* format, ...) {
    char text[512];
    va_list args;
    va_start(args, format);
    // Keeps 511 characters at most; a newline beyond them is lost, and the line stays open.
    std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    const size_t length = std::strlen(text);
    const bool endsLine = length && text[length - 1] == '\n';
    if (endsLine) text[length - 1] = '\0';
    // Formatted text may still hold a percent sign, hence "%s".
    tzcDumper_PrintStrSafe(dumper, "%s", text);
    if (endsLine) tzcDumper_DumpBuffer(dumper);
}
