/* What every public header needs: fixed-width types, the export mark and the result codes. */
#ifndef TZC_BASE_H
#define TZC_BASE_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define TZC_BEGIN_DECLS extern "C" {
#define TZC_END_DECLS }
#else
#define TZC_BEGIN_DECLS
#define TZC_END_DECLS
#endif

/* Everything in the library is hidden unless its declaration carries this mark. */
#define TZC_API __attribute__((visibility("default")))

/* Status that the legacy functions and the compile and link entry points return:
 * 0 is success, negative values are failures. */
typedef int32_t ztSTATUS;

/* Result codes of the newer side. tzcERR_ErrToStatus maps them to the platform status. */
typedef uint32_t TZC_ERR;
enum {
    TZC_OK = 0,
    TZC_ERR_FAILURE = 1,
    TZC_ERR_INVALID_ARGUMENT = 2,
    TZC_ERR_INVALID_DATA = 3,
    TZC_ERR_OUT_OF_MEMORY = 4,
    TZC_ERR_NOT_FOUND = 5,
    TZC_ERR_ALREADY_PRESENT = 7, /* the existing id is returned as well */
    TZC_ERR_NO_CALL_GRAPH_NODE = 8,
    TZC_ERR_TOO_SHORT = 9, /* data ends early, or a buffer is too small */
    TZC_ERR_OUT_OF_RESOURCES = 10,
    TZC_ERR_SYMBOL_NOT_FOUND = 11,
};

#endif
