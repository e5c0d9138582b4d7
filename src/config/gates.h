/* What only the compiler asks of the options and of what is registered; the rest is in
 * tzc/options.h and tzc/caps.h. */
#ifndef CONFIG_GATES_H
#define CONFIG_GATES_H

#include "tzc/caps.h"
#include "tzc/options.h"

TZC_BEGIN_DECLS

/* Null when there is none. */
ztGLSL_COMPILER ztGetGLSLCompiler(void);
ztCL_COMPILER ztGetCLCompiler(void);

/* What follows from the options and from TZC_HW_FULL_LINKER of the chip: the ztNURCG_* level, and
 * the dual-16 mode (0 never, 3 always, else by the shader). */
uint32_t ztGetNURCGLevel(uint32_t hasFullLinker);
uint32_t ztGetDual16Mode(uint32_t hasFullLinker);

/* Whether the window `lower` to `upper` admits the shader. A negative lower bound turns it round:
 * -3, -7 is every id but 3 to 7. Two zeros admit all, and id 0 always passes. */
uint32_t ztOPT_IsShaderIdInRange(uint32_t id, int32_t lower, int32_t upper);

uint32_t ztOPT_doDual16ForShaderId(uint32_t id);

uint32_t ztSHADER_DumpOptimizer(const struct ztSHADER* shader);
uint32_t ztSHADER_DumpOptimizerVerbose(const struct ztSHADER* shader);
uint32_t ztSHADER_DumpCodeGen(const struct ztSHADER* shader);
uint32_t ztSHADER_DumpCodeGenVerbose(const struct ztSHADER* shader);
uint32_t ztSHADER_DumpFinalIR(const struct ztSHADER* shader);

TZC_END_DECLS

#endif
