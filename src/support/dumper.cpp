/*
 * Collects formatted text in a buffer that the caller owns and writes it to a file or the console;
 * separately, it prints errors and warnings straight to the console. A dumper has to be
 * initialised first, then printed into, then dumped, and its position is the only record of how
 * much is waiting. Warnings pass through a filter that belongs to the current thread, if one is
 * alive.
 */
#include "support/dumper.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <span>

#include "hep.h"
#include "support/refuse.h"
#include "tzc/options.h"

void tzcDumper_Initialize(TZC_DUMPER* dumper, void* os, void* file, char* buffer, size_t size) {
    *dumper = {.os = os, .file = file, .buffer = buffer, .bufferSize = size};
    // Points into the dumper itself, so a copy of the struct would go on counting in the original.
    dumper->positionPointer = &dumper->position;
    dumper->verbose = ztGetOptimizerOption()[ztOPTION_DUMP_OPTIMIZER_VERBOSE] != 0;
}

void tzcDumper_PrintStrSafe(TZC_DUMPER* dumper, const char* format, ...) {
    uint32_t offset = static_cast<uint32_t>(*dumper->positionPointer);
    va_list arguments;
    va_start(arguments, format);
    const ztSTATUS status =
        ztoOS_PrintStrVSafe(dumper->buffer, dumper->bufferSize, &offset, format, arguments);
    va_end(arguments);

    if (status < 0) {
        ztoOS_Print("Warning: Print status is not OK !!\n");
        if (dumper->bufferSize) dumper->buffer[0] = '\0';
        offset = 0;
    }
    *dumper->positionPointer = offset;
}

void tzcDumper_DumpBuffer(TZC_DUMPER* dumper) {
    // The length is kept and the position cleared first, so that every way out leaves the buffer
    // empty.
    const size_t length = *dumper->positionPointer;
    *dumper->positionPointer = 0;
    if (!dumper->file) {
        // Passed as an argument, not as the format, so that percent signs in the text stay as they
        // are.
        if (length) ztoOS_Print("%s", dumper->buffer);
        return;
    }

    // The console ends its lines itself; a file does not. A dump that is lost fails no compile.
    const ztSTATUS status = ztoOS_Write(dumper->os, dumper->file, length, dumper->buffer);
    // The test of the length also guards the index: with length 0 it would lie before the buffer.
    if (status >= 0 && length && dumper->buffer[length - 1] != '\n')
        (void)ztoOS_Write(dumper->os, dumper->file, 1, "\n");
    (void)ztoOS_Flush(dumper->os, dumper->file);
}

void tzcDumper_PrintString(void* os, void* file, const char* text) {
    const size_t length = std::strlen(text);
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, os, file, const_cast<char*>(text), length + 1);  // only read
    // Stands in for printing: the text already lies in the buffer, and the terminator is not
    // counted.
    dumper.position = length;
    tzcDumper_DumpBuffer(&dumper);
}

namespace {

__attribute__((format(printf, 5, 0))) void report(const char* kind, const char* fileName,
                                                  uint32_t line, uint32_t code, const char* format,
                                                  va_list arguments) {
    char message[512];
    // A longer message is cut to 511 characters and the terminator.
    if (std::vsnprintf(message, sizeof(message), format, arguments) < 0) message[0] = '\0';
    ztoOS_Print("%s:%d %s %d: %s\n", fileName, static_cast<int>(line), kind, static_cast<int>(code),
                message);
}

thread_local tzc::OneWarningOfEachKind* warnings;  // null where all are told

}  // namespace

tzc::OneWarningOfEachKind::OneWarningOfEachKind() {
    // One at a time on a thread: the destructor sets null and does not bring back an earlier
    // filter.
    warnings = this;
}
tzc::OneWarningOfEachKind::~OneWarningOfEachKind() {
    warnings = nullptr;
}

// The format is the key, so the same warning with other arguments counts as told. Once the table
// is full, a new format is not stored and is told each time.
bool tzc::OneWarningOfEachKind::markTold(const char* format) {
    const std::span told(told_, count_);
    if (std::ranges::find(told, format) != told.end()) return false;
    if (count_ < std::size(told_)) told_[count_++] = format;
    return true;
}

void tzcERR_ReportError(const char* fileName, uint32_t line, uint32_t code, const char* format,
                        ...) {
    va_list arguments;
    va_start(arguments, format);
    report("Error", fileName, line, code, format, arguments);
    va_end(arguments);
}

void tzcERR_ReportWarning(const char* fileName, uint32_t line, uint32_t code, const char* format,
                          ...) {
    // Stands before va_start, so that this return owes no va_end.
    if (warnings && !warnings->markTold(format)) return;
    va_list arguments;
    va_start(arguments, format);
    report("Warning", fileName, line, code, format, arguments);
    va_end(arguments);
}
