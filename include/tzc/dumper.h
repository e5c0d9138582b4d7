/* Buffered text output behind every dump, and one-line error reports. */
#ifndef TZC_DUMPER_H
#define TZC_DUMPER_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

struct NUR_Shader;

/* Text is collected in the caller's buffer until it is flushed to a file or the console. The
 * record points into itself: never copy it. */
typedef struct TZC_DUMPER {
    void* os;   /* the platform's object for file functions, NULL */
    void* file; /* NULL for the console */
    char* buffer;
    size_t bufferSize;
    size_t position; /* bytes of text in the buffer */
    size_t* positionPointer;
    uint32_t verbose;          /* set when the process runs with the verbose option */
    struct NUR_Shader* shader; /* the shader being dumped, when there is one */
    uint32_t printOperandIds;
    uint32_t omitBlockHeaders;
} TZC_DUMPER;

TZC_API void tzcDumper_Initialize(TZC_DUMPER* dumper, void* os, void* file, char* buffer,
                                  size_t size);

/* One line on the console: file name, line, code and message. */
TZC_API void tzcERR_ReportError(const char* fileName, uint32_t line, uint32_t code,
                                const char* format, ...) __attribute__((format(printf, 4, 5)));
TZC_API void tzcERR_ReportWarning(const char* fileName, uint32_t line, uint32_t code,
                                  const char* format, ...) __attribute__((format(printf, 4, 5)));

TZC_END_DECLS

#endif
