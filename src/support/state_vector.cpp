/*
 * Keeps one small state per element, spread over bit planes. Writes and range tests go through one
 * helper that hands each plane its bit of the state, while searches and counts rebuild each
 * element's state from the planes and compare it whole. Finalizing leaves an empty vector that
 * still knows its memory manager, which destroying relies on.
 */
#include "support/state_vector.h"

#include <algorithm>
#include <bit>
#include <span>

#include "support/memory.h"
#include "support/try.h"

namespace {

std::span<TZC_BIT_VECTOR> planesOf(const TZC_STATE_VECTOR* sv) {
    return {sv->planes, static_cast<size_t>(sv->planeCount)};
}

// Calls visit(plane, the state's bit in that plane).
template <class Visit>
void forPlanes(const TZC_STATE_VECTOR* sv, uint32_t state, Visit visit) {
    // Bits of the state above the last plane are dropped: with two planes, 5 acts as 1.
    for (TZC_BIT_VECTOR& plane : planesOf(sv)) {
        visit(&plane, state & 1);
        state >>= 1;
    }
}

}  // namespace

TZC_ERR tzcSV_Initialize(TZC_STATE_VECTOR* sv, TZC_MM* mm, int32_t n, uint32_t states) {
    *sv = {.mm = mm};
    if (!mm) return n < 1 ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    if (states == 0) states = 2;
    // The highest state is states - 1, so 5 states need bit_width(4) = 3 planes.
    const int32_t planeCount = std::bit_width(states - 1);
    sv->planes = tzc::allocArray<TZC_BIT_VECTOR>(mm, static_cast<uint32_t>(planeCount));
    if (!sv->planes) return TZC_ERR_OUT_OF_MEMORY;
    // planeCount grows only after a plane is ready, so on failure tzcSV_Finalize touches just the
    // initialised ones.
    for (; sv->planeCount < planeCount; ++sv->planeCount) {
        if (tzcBV_Initialize(&sv->planes[sv->planeCount], mm, n) != TZC_OK) {
            tzcSV_Finalize(sv);
            return TZC_ERR_OUT_OF_MEMORY;
        }
    }
    sv->stateCount = states;
    sv->elementCount = std::max(n, 1);
    return TZC_OK;
}

TZC_STATE_VECTOR* tzcSV_Create(TZC_MM* mm, int32_t n, uint32_t states) {
    auto* sv = tzc::alloc<TZC_STATE_VECTOR>(mm);
    if (!sv || tzcSV_Initialize(sv, mm, n, states) == TZC_OK) return sv;
    tzcMM_Free(mm, sv);
    return nullptr;
}

TZC_ERR tzcSV_Resize(TZC_STATE_VECTOR* sv, int32_t n, uint32_t keep) {
    for (TZC_BIT_VECTOR& plane : planesOf(sv)) {
        TZC_TRY(tzcBV_Resize(&plane, n, keep));
    }
    sv->elementCount = std::max(n, 1);
    return TZC_OK;
}

void tzcSV_Finalize(TZC_STATE_VECTOR* sv) {
    // The plane records live in the array, so they are finalized before it is freed.
    for (TZC_BIT_VECTOR& plane : planesOf(sv)) tzcBV_Finalize(&plane);
    if (sv->planes) tzcMM_Free(sv->mm, sv->planes);
    *sv = {.mm = sv->mm};
}

// Fits only a record allocated from its own manager, as by tzcSV_Create, because the record itself
// is freed too.
void tzcSV_Destroy(TZC_STATE_VECTOR* sv) {
    if (!sv) return;
    tzcSV_Finalize(sv);
    if (sv->mm) tzcMM_Free(sv->mm, sv);
}

void tzcSV_SetState(TZC_STATE_VECTOR* sv, int32_t i, uint32_t s) {
    forPlanes(sv, s, [i](TZC_BIT_VECTOR* plane, bool bit) {
        bit ? tzcBV_SetBit(plane, i) : tzcBV_ClearBit(plane, i);
    });
}

uint32_t tzcSV_GetState(const TZC_STATE_VECTOR* sv, int32_t i) {
    uint32_t state = 0;
    for (int32_t p = 0; p < sv->planeCount; ++p) state |= tzcBV_TestBit(&sv->planes[p], i) << p;
    return state;
}

uint32_t tzcSV_TestState(const TZC_STATE_VECTOR* sv, int32_t i, uint32_t s) {
    return tzcSV_TestStateInRange(sv, i, 1, s);
}

uint32_t tzcSV_TestAndSetState(TZC_STATE_VECTOR* sv, int32_t i, uint32_t s) {
    return tzcSV_TestAndSetStateInRange(sv, i, 1, s);
}

void tzcSV_SetAllState(TZC_STATE_VECTOR* sv, uint32_t s) {
    forPlanes(sv, s, [](TZC_BIT_VECTOR* plane, bool bit) {
        bit ? tzcBV_SetAll(plane) : tzcBV_ClearAll(plane);
    });
}

void tzcSV_SetPaddingToState(TZC_STATE_VECTOR* sv, uint32_t s) {
    forPlanes(sv, s, [](TZC_BIT_VECTOR* plane, bool bit) {
        bit ? tzcBV_SetPaddingBits(plane) : tzcBV_ClearPaddingBits(plane);
    });
}

void tzcSV_SetStateInRange(TZC_STATE_VECTOR* sv, int32_t start, int32_t count, uint32_t s) {
    forPlanes(sv, s, [=](TZC_BIT_VECTOR* plane, bool bit) {
        bit ? tzcBV_SetInRange(plane, start, count) : tzcBV_ClearInRange(plane, start, count);
    });
}

uint32_t tzcSV_TestStateInRange(const TZC_STATE_VECTOR* sv, int32_t start, int32_t count,
                                uint32_t s) {
    bool equal = true;
    forPlanes(sv, s, [&](const TZC_BIT_VECTOR* plane, bool bit) {
        // A plane must hold a set bit in the range exactly when s has that bit. For s = 1,
        // elements in 0 and 1 pass, while 1 and 3 fail in plane 1.
        equal &= (tzcBV_TestInRange(plane, start, count) != 0) == bit;
    });
    return equal;
}

uint32_t tzcSV_TestAndSetStateInRange(TZC_STATE_VECTOR* sv, int32_t start, int32_t count,
                                      uint32_t s) {
    const uint32_t equal = tzcSV_TestStateInRange(sv, start, count, s);
    if (!equal) tzcSV_SetStateInRange(sv, start, count, s);
    return equal;
}

int32_t tzcSV_FindStateForward(const TZC_STATE_VECTOR* sv, int32_t start, uint32_t s) {
    // A negative start searches from 0. s is compared whole, so a state too large for the planes
    // is never found.
    for (int32_t i = std::max(start, 0); i < sv->elementCount; ++i) {
        if (tzcSV_GetState(sv, i) == s) return i;
    }
    return -1;
}

uint32_t tzcSV_AnyWithState(const TZC_STATE_VECTOR* sv, uint32_t s) {
    return tzcSV_FindStateForward(sv, 0, s) >= 0;
}

uint32_t tzcSV_AllWithState(const TZC_STATE_VECTOR* sv, uint32_t s) {
    // Counting is exact where the range test is not: elements in 1 and 2 do not all have 3.
    // Without elements the result is 1.
    return tzcSV_CountWithState(sv, s) == static_cast<uint32_t>(sv->elementCount);
}

uint32_t tzcSV_CountWithState(const TZC_STATE_VECTOR* sv, uint32_t s) {
    uint32_t count = 0;
    for (int32_t i = 0; i < sv->elementCount; ++i) count += tzcSV_GetState(sv, i) == s;
    return count;
}

uint32_t tzcSV_Equal(const TZC_STATE_VECTOR* a, const TZC_STATE_VECTOR* b) {
    // Different plane counts are unequal. stateCount is not compared, so vectors for 3 and 4
    // states, both with two planes, can be equal.
    return std::ranges::equal(planesOf(a), planesOf(b),
                              [](const TZC_BIT_VECTOR& planeA, const TZC_BIT_VECTOR& planeB) {
                                  return tzcBV_Equal(&planeA, &planeB) != 0;
                              });
}

void tzcSV_Copy(TZC_STATE_VECTOR* dst, const TZC_STATE_VECTOR* src) {
    // dst must already have at least as many planes as src. Further planes of dst keep their bits,
    // and its counts stay as they are.
    for (int32_t p = 0; p < src->planeCount; ++p) tzcBV_Copy(&dst->planes[p], &src->planes[p]);
}
