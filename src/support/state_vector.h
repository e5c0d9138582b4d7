// A small state for each of many elements, as one bit vector for each bit of the state, so that set
// operations work on all elements at once. Padding are the bits that the vectors' last words have
// behind the last element.
#pragma once

#include "support/bit_vector.h"

struct TZC_STATE_VECTOR {
    TZC_BIT_VECTOR* planes;  // plane p holds bit p of every element's state
    int32_t planeCount;
    uint32_t stateCount;
    int32_t elementCount;
    TZC_MM* mm;
};
static_assert(sizeof(TZC_STATE_VECTOR) == 32);

extern "C" {

// For n < 1 there is one element, or none if `mm` is null. 0 states mean 2. All start in state 0.
// Initialize and Resize return 0 or TZC_ERR_OUT_OF_MEMORY.
TZC_ERR tzcSV_Initialize(TZC_STATE_VECTOR* sv, TZC_MM* mm, int32_t n, uint32_t states);
TZC_STATE_VECTOR* tzcSV_Create(TZC_MM* mm, int32_t n, uint32_t states);
TZC_ERR tzcSV_Resize(TZC_STATE_VECTOR* sv, int32_t n, uint32_t keep);
void tzcSV_Finalize(TZC_STATE_VECTOR* sv);
void tzcSV_Destroy(TZC_STATE_VECTOR* sv);

void tzcSV_SetState(TZC_STATE_VECTOR* sv, int32_t i, uint32_t s);
uint32_t tzcSV_GetState(const TZC_STATE_VECTOR* sv, int32_t i);
// Both return whether the element was in state s already.
uint32_t tzcSV_TestState(const TZC_STATE_VECTOR* sv, int32_t i, uint32_t s);
uint32_t tzcSV_TestAndSetState(TZC_STATE_VECTOR* sv, int32_t i, uint32_t s);

void tzcSV_SetAllState(TZC_STATE_VECTOR* sv, uint32_t s);
void tzcSV_SetPaddingToState(TZC_STATE_VECTOR* sv, uint32_t s);
void tzcSV_SetStateInRange(TZC_STATE_VECTOR* sv, int32_t start, int32_t count, uint32_t s);

// Compares s with the union of the states in the range, bit by bit: the states 1 and 2 pass for 3.
// TestAndSet then leaves them.
uint32_t tzcSV_TestStateInRange(const TZC_STATE_VECTOR* sv, int32_t start, int32_t count,
                                uint32_t s);
uint32_t tzcSV_TestAndSetStateInRange(TZC_STATE_VECTOR* sv, int32_t start, int32_t count,
                                      uint32_t s);

int32_t tzcSV_FindStateForward(const TZC_STATE_VECTOR* sv, int32_t start, uint32_t s);
uint32_t tzcSV_AnyWithState(const TZC_STATE_VECTOR* sv, uint32_t s);
uint32_t tzcSV_AllWithState(const TZC_STATE_VECTOR* sv, uint32_t s);
uint32_t tzcSV_CountWithState(const TZC_STATE_VECTOR* sv, uint32_t s);

uint32_t tzcSV_Equal(const TZC_STATE_VECTOR* a, const TZC_STATE_VECTOR* b);
void tzcSV_Copy(TZC_STATE_VECTOR* dst, const TZC_STATE_VECTOR* src);

}  // extern "C"
