// Names hold those of the application's variables, so they are measured before they are printed.
#include "builtins/patch/name.h"

#include <cstdarg>
#include <cstdio>

ztSTATUS tzc::patch::Name::add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int more = std::vsnprintf(nullptr, 0, format, arguments);
    va_end(arguments);
    if (more < 0) return ztSTATUS_FAILED;

    const uint32_t start = length();
    TZC_TRY(letters_.grow(start + more + 1 - letters_.size()));
    va_start(arguments, format);
    std::vsnprintf(&letters_[start], more + 1, format, arguments);
    va_end(arguments);
    return ztSTATUS_OK;
}
