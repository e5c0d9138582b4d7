/* Whether the chip can read or write an OpenCL image itself. Where it cannot, the kernel calls a
 * library function that is made for the image's format and sampler, and a driver has to compile it
 * anew when these change. */
#ifndef TZC_IMAGE_H
#define TZC_IMAGE_H

#include "tzc/compile.h"
#include "tzc/nur/symbols.h"

/* The fields of a TZC_IMAGE_DESC hold OpenCL's own numbers. */
typedef enum TZC_IMAGE_TYPE {
    TZC_IMAGE_NONE = 0,
    TZC_IMAGE_BUFFER = 0x10f0,
    TZC_IMAGE_2D = 0x10f1,
    TZC_IMAGE_3D = 0x10f2,
    TZC_IMAGE_2D_ARRAY = 0x10f3,
    TZC_IMAGE_1D = 0x10f4,
    TZC_IMAGE_1D_ARRAY = 0x10f5,
    TZC_IMAGE_1D_BUFFER = 0x10f6,
} TZC_IMAGE_TYPE;

typedef enum TZC_IMAGE_ORDER {
    TZC_IMAGE_ORDER_R = 0x10b0, /* the first */
    TZC_IMAGE_ORDER_RGBA = 0x10b5,
} TZC_IMAGE_ORDER;

typedef enum TZC_IMAGE_DATA_TYPE {
    TZC_IMAGE_SNORM_INT8 = 0x10d0, /* the first */
    TZC_IMAGE_UNORM_INT8 = 0x10d2,
    TZC_IMAGE_SIGNED_INT8 = 0x10d7,
    TZC_IMAGE_SIGNED_INT16 = 0x10d8,
    TZC_IMAGE_UNSIGNED_INT8 = 0x10da,
    TZC_IMAGE_UNSIGNED_INT16 = 0x10db,
    TZC_IMAGE_HALF_FLOAT = 0x10dd,
    TZC_IMAGE_FLOAT = 0x10de,
} TZC_IMAGE_DATA_TYPE;

/* What a read gives and a write takes: the low bits of TZC_IMAGE_DESC.imageClass. */
typedef enum TZC_IMAGE_CLASS {
    TZC_IMAGE_CLASS_FLOAT = 0,
    TZC_IMAGE_CLASS_SIGNED = 1,
    TZC_IMAGE_CLASS_UNSIGNED = 2,
    TZC_IMAGE_CLASS_MASK = 3,
} TZC_IMAGE_CLASS;

/* The value of a sampler. NUR_SAMPLER_UNBOUND counts as 0. */
typedef enum TZC_SAMPLER_VALUE {
    TZC_SAMPLER_ADDRESS_NONE = 0,
    TZC_SAMPLER_ADDRESS_CLAMP = 1,
    TZC_SAMPLER_ADDRESS_BORDER = 2,
    TZC_SAMPLER_ADDRESS_WRAP = 3,
    TZC_SAMPLER_ADDRESS_MIRROR = 4,
    TZC_SAMPLER_ADDRESS_MASK = 0xf,
    TZC_SAMPLER_LINEAR = 0x100,
    TZC_SAMPLER_NORMALIZED_COORDS = 0x10000,
    TZC_SAMPLER_INTEGER_COORDS = 0x1000000,
} TZC_SAMPLER_VALUE;

/* By which instructions the library functions reach an image. No chip gets the two with TEXLD_U. */
typedef enum TZC_IMAGE_LIB_MODE {
    TZC_IMAGE_LIB_LOAD = 0,
    TZC_IMAGE_LIB_TEXLD_U = 1,
    TZC_IMAGE_LIB_TEXLD_U_XY = 2,
    TZC_IMAGE_LIB_IMAGE_READ = 3,
} TZC_IMAGE_LIB_MODE;

TZC_BEGIN_DECLS

/* Both give 1 when a library function is needed. *outConfig is a key to it: whatever has the same
 * key can share the function. The outputs may be NULL. */
TZC_API uint32_t tzcImageWriteNeedLibFuncForHWCfg(const TZC_IMAGE_DESC* image,
                                                  const TZC_HW_CONFIG* hw, uint32_t* outMode,
                                                  uint32_t* outConfig);
TZC_API uint32_t tzcImageSamplerNeedLibFuncForHWCfg(const TZC_IMAGE_DESC* image, uint32_t sampler,
                                                    const TZC_HW_CONFIG* hw, uint32_t* outMode,
                                                    void* unused, uint32_t* outConfig);

TZC_END_DECLS

#endif
