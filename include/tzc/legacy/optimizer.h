/* The optimiser of legacy shaders, and the load-time constants that it leaves to the driver. */
#ifndef TZC_LEGACY_OPTIMIZER_H
#define TZC_LEGACY_OPTIMIZER_H

#include "tzc/legacy/shader.h"

TZC_BEGIN_DECLS

/* Runs the passes that optimizationOption selects, on packed code. No instruction may read its own
 * target: a link copies such sources first. The file, which may be null, takes the dumps. */
TZC_API ztSTATUS ztOptimizeShader(ztSHADER* shader, void* dumpFile);
/* Numbers the temps in use without gaps, and clears the code that nobody calls. */
TZC_API ztSTATUS ztSHADER_PackRegister(ztSHADER* shader);

/* The driver computes ltcExpressions whenever uniforms change, with a table of one record for each:
 * computeUniforms() of examples/opengl.c shows how. This gives for a source of an expression:
 *
 *     uniform, elementOffset      the uniform that it reads, or null, and the register in that
 *     constantOffset, indexValue  the offset and the value of the index, of which that register is
 *                                 the sum. They count from the uniform that the code names, which
 *                                 may be an earlier member of the same array of structures.
 *     value                       a record without numbers. The driver fills in those of the
 *                                 uniform, each where the source's swizzle wants it. */
TZC_API ztSTATUS ztOPT_GetUniformSrcLTC(ztSHADER* shader, uint32_t expression, uint32_t source,
                                        const ztOPT_LTC_VALUE* table, ztUNIFORM** uniform,
                                        int32_t* elementOffset, int32_t* constantOffset,
                                        int32_t* indexValue, ztOPT_LTC_VALUE* value);
/* Computes one expression into `result` and the table. Temps and constants need no record. A SET
 * needs `isSelect`: it is computed together with the next one, whose source 1 is `source2`. */
TZC_API ztSTATUS ztOPT_DoConstantFoldingLTC(ztSHADER* shader, uint32_t expression,
                                            const ztOPT_LTC_VALUE* source0,
                                            const ztOPT_LTC_VALUE* source1,
                                            const ztOPT_LTC_VALUE* source2, uint32_t isSelect,
                                            ztOPT_LTC_VALUE* result, ztOPT_LTC_VALUE* table);
/* Fills ltcValues with what depends on no uniform. */
TZC_API ztSTATUS ztSHADER_EvaluateLTCValueWithinLinkTime(ztSHADER* shader);

TZC_END_DECLS

#endif
