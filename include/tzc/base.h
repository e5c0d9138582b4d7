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

/* A result is a plain integer in C. In C++ it has a type of its own, which the compiler does not
 * let anybody drop. */
#ifdef __cplusplus
#define TZC_RESULT_TYPE(name, integer) enum [[nodiscard]] name : integer
#else
#define TZC_RESULT_TYPE(name, integer) \
    typedef integer name;              \
    enum
#endif

/* Status that the legacy functions and the compile and link entry points return: 0 is success and
 * negative values are failures; positive ones are answers that are no failure. */
/* clang-format off */
TZC_RESULT_TYPE(ztSTATUS, int32_t) {
    ztSTATUS_OK = 0,
    ztSTATUS_TRUE = 1,
    ztSTATUS_NAME_NOT_FOUND = 5,
    ztSTATUS_LOCATION_CONFLICT = 7,

    ztSTATUS_FAILED = -1,
    ztSTATUS_INVALID_OBJECT = -2,
    ztSTATUS_OUT_OF_MEMORY = -3,
    ztSTATUS_INVALID_ADDRESS = -8,
    ztSTATUS_TOO_SHORT = -9, /* stored data ends early, or the caller's buffer is too small */
    ztSTATUS_BUFFER_TOO_SMALL = -11,
    ztSTATUS_INVALID_ARGUMENT = -13,
    ztSTATUS_NOT_FOUND = -16, /* also: no free register */
    ztSTATUS_INVALID_DATA = -17,
    ztSTATUS_UNBOUND_REFERENCE = -19,
    ztSTATUS_INVALID_REQUEST = -21,
    ztSTATUS_VERSION_MISMATCH = -24,
    ztSTATUS_OUT_OF_RESOURCES = -29,

    ztSTATUS_NOT_A_SAMPLER = -1000,
    ztSTATUS_TOO_MANY_INPUTS = -1001,
    ztSTATUS_LIMIT_EXCEEDED = -1002,
    ztSTATUS_VERTEX_BUFFER_FULL = -1003,
    ztSTATUS_NO_MATCHING_OUTPUT = -1004,
    ztSTATUS_INTERFACE_MISMATCH = -1005,
    ztSTATUS_OUTPUT_NOT_FOUND = -1006,
    ztSTATUS_INDEX_OUT_OF_RANGE = -1007,
    ztSTATUS_INVALID_INDEX = -1008,
    ztSTATUS_UNIFORM_MISMATCH = -1009,
    ztSTATUS_LIBRARY_FUNCTION_MISSING = -1010,
    ztSTATUS_TOO_MANY_SHADERS = -1011,
    ztSTATUS_STAGES_NOT_LINKABLE = -1012,
    ztSTATUS_INVALID_WORK_GROUP_SIZE = -1013,
    ztSTATUS_LIBRARY_UNAVAILABLE = -1014,
    ztSTATUS_LANGUAGE_VERSION_MISMATCH = -1015,
    ztSTATUS_TOO_MANY_INSTRUCTIONS = -1016,
    ztSTATUS_STORAGE_BLOCK_MISMATCH = -1017,
    ztSTATUS_TOO_MANY_OUTPUTS = -1018,
    ztSTATUS_TOO_MANY_VARYINGS = -1019,
    ztSTATUS_NO_OPENCL_SUPPORT = -1020,
    ztSTATUS_NO_ES30_SUPPORT = -1021,
    ztSTATUS_DECLARATION_MISMATCH = -1022,
    ztSTATUS_LOCATION_USED_TWICE = -1028,
    ztSTATUS_RECURSION = -2001,
    ztSTATUS_FORMAT_NOT_CONVERTED = -3000,
};

/* Result codes of the functions that build and change a NUR shader. Compiles and links give a
 * ztSTATUS. */
TZC_RESULT_TYPE(TZC_ERR, uint32_t) {
    TZC_OK = 0,
    TZC_ERR_FAILURE = 1,
    TZC_ERR_INVALID_ARGUMENT = 2, /* such as a null type, or an opcode that there is not */
    TZC_ERR_INVALID_DATA = 3,
    TZC_ERR_OUT_OF_MEMORY = 4,
    TZC_ERR_NOT_FOUND = 5,
    TZC_ERR_VERSION_MISMATCH = 6,
    TZC_ERR_ALREADY_PRESENT = 7, /* the name is taken; see tzc/nur/create.h */
    TZC_ERR_NO_CALL_GRAPH_NODE = 8,
    TZC_ERR_TOO_SHORT = 9, /* data ends early, or a buffer is too small */
    TZC_ERR_OUT_OF_RESOURCES = 10,
    TZC_ERR_SYMBOL_NOT_FOUND = 11,

    TZC_ERR_NO_REGISTER = 100,     /* for a value that cannot lie in memory */
    TZC_ERR_REGISTERS_SHORT = 101, /* too few are left, or none may be spilled */

    TZC_ERR_NOT_A_SAMPLER = 1000,
    TZC_ERR_TOO_MANY_INPUTS = 1001,
    TZC_ERR_VERTEX_BUFFER_FULL = 1002,
    TZC_ERR_TOO_MANY_OUTPUTS = 1003,
    TZC_ERR_NO_MATCHING_OUTPUT = 1004,
    TZC_ERR_INTERFACE_MISMATCH = 1005,
    TZC_ERR_OUTPUT_NOT_FOUND = 1006,
    TZC_ERR_BLOCK_MEMBER_MISMATCH = 1007,
    TZC_ERR_INVALID_INDEX = 1008,
    TZC_ERR_LIMIT_EXCEEDED = 1009,
    TZC_ERR_DECLARATION_MISMATCH = 1010, /* of a uniform or block, between stages */
    TZC_ERR_LOCATION_MISMATCH = 1011,
    TZC_ERR_LOCATION_USED_TWICE = 1012,
    TZC_ERR_LIBRARY_UNAVAILABLE = 1013, /* or it lacks the function */
    TZC_ERR_NO_TYPE = 4000,             /* an immediate names a type that the shader does not have */
};
/* clang-format on */

#endif
