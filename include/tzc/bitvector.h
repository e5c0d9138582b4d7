/* A set of small numbers. Bit 0 is the most significant bit of word 0; the bits after the bit count
 * are padding and may hold anything. */
#ifndef TZC_BITVECTOR_H
#define TZC_BITVECTOR_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct TZC_MM TZC_MM;

typedef struct TZC_BIT_VECTOR {
    uint32_t bitCount;
    int32_t wordCount; /* words allocated; a vector that shrank keeps its words */
    uint32_t* words;
    TZC_MM* mm;
} TZC_BIT_VECTOR;

/* For n < 1 the vector gets one bit, or none if `mm` is null. With any other n, a null `mm` counts
 * as a lack of memory.
 * Returns 0 or TZC_ERR_OUT_OF_MEMORY, and then the record holds no words. */
TZC_API TZC_ERR tzcBV_Initialize(TZC_BIT_VECTOR* bv, TZC_MM* mm, int32_t n);

/* With keep the bits below both counts stay and new ones are clear; without it all become clear.
 * Returns 0 or TZC_ERR_OUT_OF_MEMORY, and then the vector is as it was. */
TZC_API TZC_ERR tzcBV_Resize(TZC_BIT_VECTOR* bv, int32_t n, uint32_t keep);

TZC_API void tzcBV_Finalize(TZC_BIT_VECTOR* bv);

static inline uint32_t tzcBV_BitMask(uint32_t i) {
    return 0x80000000u >> (i & 31);
}

static inline uint32_t tzcBV_TestBit(const TZC_BIT_VECTOR* bv, uint32_t i) {
    return (bv->words[i >> 5] & tzcBV_BitMask(i)) != 0;
}

static inline void tzcBV_SetBit(TZC_BIT_VECTOR* bv, uint32_t i) {
    bv->words[i >> 5] |= tzcBV_BitMask(i);
}

static inline void tzcBV_ClearBit(TZC_BIT_VECTOR* bv, uint32_t i) {
    bv->words[i >> 5] &= ~tzcBV_BitMask(i);
}

TZC_END_DECLS

#endif
