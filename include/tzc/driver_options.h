/* The passes that a driver switches with the `driverOptionFlags` of a request. They count at
 * optimisation level 2 alone, and TZC_OPTION holds over them. */
#ifndef TZC_DRIVER_OPTIONS_H
#define TZC_DRIVER_OPTIONS_H

#include "tzc/base.h"

/* Each turns its pass on. */
typedef enum TZC_DRIVER_OPTION {
    TZC_DRIVER_SIMPLIFY = 0x1,
    TZC_DRIVER_COMMON_SUBEXPRESSIONS = 0x8,
    TZC_DRIVER_DEAD_CODE = 0x10,
    TZC_DRIVER_PEEPHOLE = 0x40,
    TZC_DRIVER_COPY_PROPAGATION = 0x80,
    TZC_DRIVER_CONSTANT_FOLDING = 0x100,
    TZC_DRIVER_INLINE = 0x200, /* off unless it is asked for */
    TZC_DRIVER_SCHEDULE = 0x400,
    TZC_DRIVER_UNIFORM_BLOCKS = 0x1000, /* for uniforms that do not fit into registers */
    TZC_DRIVER_VECTORIZE = 0x2000,
    TZC_DRIVER_PACK_IO = 0x4000,         /* off unless it is asked for */
    TZC_DRIVER_FULL_ACTIVE_IO = 0x8000,  /* off unless it is asked for */
    TZC_DRIVER_DUAL16 = 0x10000,         /* only for fragment shaders of OpenGL ES */
    TZC_DRIVER_LINK_LIBRARIES = 0x20000, /* the intrinsics, and the patch for atomics */
} TZC_DRIVER_OPTION;

/* Turns passes off, unless the same flags turn them on. */
#define TZC_DRIVER_OFF(options) ((uint64_t)(options) << 32)

#endif
