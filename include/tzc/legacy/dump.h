/* A legacy shader as text, for a platform file or, without one, the console. */
#ifndef TZC_LEGACY_DUMP_H
#define TZC_LEGACY_DUMP_H

#include "tzc/legacy/instruction.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;
struct ztOPTIMIZER;

/* With an optimiser its shader is shown, with the code as it has it. Only with `withHeader` is the
 * title printed. */
TZC_API void ztDump_Shader(void* file, const char* title, const struct ztOPTIMIZER* optimizer,
                           const ztSHADER* shader, uint32_t withHeader);
/* The same under a title, and the optimiser's data flow behind it. */
TZC_API void ztOpt_Dump(void* file, const char* title, const struct ztOPTIMIZER* optimizer,
                        const ztSHADER* shader);
/* Whether one of these traces is on. Only a debugger can switch them on. */
TZC_API uint32_t ztDumpOption(uint32_t mask);

/* For a debugger. Index -1 is not printed. */
TZC_API void dbg_dumpIR(const ztSL_INSTRUCTION* inst, int32_t index);
TZC_API void dbg_dumpShader(const ztSHADER* shader);

TZC_END_DECLS

#endif
