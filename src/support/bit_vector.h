// Operations on bit vectors, a word at a time. Questions (any, all, equal, count, find) look at the
// vector's own bits only. What writes whole words may also set the padding: the bits of the last
// word that lie behind the vector's end.
//
// Two vectors given to one function have the same bit count. A range has at least one bit and lies
// in the vector. A search returns -1 when it finds nothing.
#pragma once

#include "tzc/bitvector.h"
#include "tzc/memory.h"

static_assert(sizeof(TZC_BIT_VECTOR) == 24);

extern "C" {

TZC_BIT_VECTOR* tzcBV_Create(TZC_MM* mm, int32_t n);
void tzcBV_Destroy(TZC_BIT_VECTOR* bv);

// All allocated words, padding included.
void tzcBV_SetAll(TZC_BIT_VECTOR* bv);
void tzcBV_ClearAll(TZC_BIT_VECTOR* bv);
void tzcBV_SetPaddingBits(TZC_BIT_VECTOR* bv);
void tzcBV_ClearPaddingBits(TZC_BIT_VECTOR* bv);

// Return what the bit was before.
uint32_t tzcBV_TestAndSetBit(TZC_BIT_VECTOR* bv, int32_t i);
uint32_t tzcBV_TestAndClearBit(TZC_BIT_VECTOR* bv, int32_t i);

// The tests return nonzero, not necessarily 1, when any bit of the range was set.
void tzcBV_SetInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count);
void tzcBV_ClearInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count);
uint32_t tzcBV_TestInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count);
uint32_t tzcBV_TestAndSetInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count);
uint32_t tzcBV_TestAndClearInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count);

// The nearest bit at or after start, at or before start, or the first of a range that may reach
// beyond the vector.
int32_t tzcBV_FindSetBitForward(const TZC_BIT_VECTOR* bv, int32_t start);
int32_t tzcBV_FindSetBitBackward(const TZC_BIT_VECTOR* bv, int32_t start);
int32_t tzcBV_FindSetBitInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count);
int32_t tzcBV_FindClearBitForward(const TZC_BIT_VECTOR* bv, int32_t start);
int32_t tzcBV_FindClearBitBackward(const TZC_BIT_VECTOR* bv, int32_t start);
int32_t tzcBV_FindClearBitInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count);

// The first bit of the nearest run of n equal bits. Backward, the run begins at or before start; in
// a range, it lies wholly inside.
int32_t tzcBV_FindSetRunForward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start);
int32_t tzcBV_FindSetRunBackward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start);
int32_t tzcBV_FindSetRunInRange(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start, int32_t length);
int32_t tzcBV_FindClearRunForward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start);
int32_t tzcBV_FindClearRunBackward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start);
int32_t tzcBV_FindClearRunInRange(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start,
                                  int32_t length);

uint32_t tzcBV_Any(const TZC_BIT_VECTOR* bv);
uint32_t tzcBV_All(const TZC_BIT_VECTOR* bv);
uint32_t tzcBV_Equal(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);
uint32_t tzcBV_Contains(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);  // a holds all of b
uint32_t tzcBV_Intersects(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);
uint32_t tzcBV_CountSetBits(const TZC_BIT_VECTOR* bv);

void tzcBV_Copy(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src);
void tzcBV_Not(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src);
void tzcBV_Or(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);
void tzcBV_And(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);
void tzcBV_Minus(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);
// Returns 1 when a and b differ.
uint32_t tzcBV_Xor(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b);

// Return 1 when dst changed.
uint32_t tzcBV_OrAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src);
uint32_t tzcBV_AndAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src);
uint32_t tzcBV_MinusAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src);

}  // extern "C"

namespace tzc {

// The set bits in rising order: for (int32_t block : tzc::SetBits(live)) ...
class SetBits {
  public:
    class Iterator {
      public:
        Iterator(const TZC_BIT_VECTOR* bv, int32_t bit) : bv_(bv), bit_(bit) {}
        int32_t operator*() const { return bit_; }
        Iterator& operator++() {
            bit_ = tzcBV_FindSetBitForward(bv_, bit_ + 1);
            return *this;
        }
        bool operator!=(const Iterator& other) const { return bit_ != other.bit_; }

      private:
        const TZC_BIT_VECTOR* bv_;
        int32_t bit_;
    };

    explicit SetBits(const TZC_BIT_VECTOR& bv) : bv_(&bv) {}
    Iterator begin() const { return Iterator(bv_, tzcBV_FindSetBitForward(bv_, 0)); }
    Iterator end() const { return Iterator(bv_, -1); }

  private:
    const TZC_BIT_VECTOR* bv_;
};

}  // namespace tzc
