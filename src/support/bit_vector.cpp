#include "support/bit_vector.h"

#include <algorithm>

#include "support/memory.h"
#include "support/numeric.h"

namespace {

// The bits of a word from this one on, and those up to it. The first is the most significant one.
uint32_t maskFrom(int32_t bit) {
    return 0xffffffffu >> (bit & 31);
}
uint32_t maskUpTo(int32_t bit) {
    return 0xffffffffu << (31 - (bit & 31));
}

uint32_t wordsFor(uint32_t bitCount) {
    return bitCount / 32 + (bitCount % 32 != 0);
}

// The words that hold nothing but bits of the vector, and the mask of the vector's bits in the word
// after them (0 when there is none).
uint32_t fullWords(const TZC_BIT_VECTOR* bv) {
    return bv->bitCount / 32;
}
uint32_t partialMask(const TZC_BIT_VECTOR* bv) {
    return bv->bitCount % 32 ? ~maskFrom(static_cast<int32_t>(bv->bitCount)) : 0;
}

// Whether wordAt(i) has a bit of the vector in any word i.
template <class WordAt>
uint32_t anyBit(const TZC_BIT_VECTOR* bv, WordAt wordAt) {
    const uint32_t words = fullWords(bv);
    for (uint32_t i = 0; i < words; ++i) {
        if (wordAt(i)) return 1;
    }
    const uint32_t mask = partialMask(bv);
    return mask && (wordAt(words) & mask);
}

// Loops that write keep the word pointers in local variables. A store through them might, as far as
// the compiler knows, change the records, so it would load the pointers again for every word.

// dst := combine(dst, src) with clear padding; 1 when a bit of dst changed.
template <class Combine>
uint32_t combineInto(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src, Combine combine) {
    uint32_t* to = dst->words;
    const uint32_t* from = src->words;
    const uint32_t words = fullWords(dst);
    const uint32_t mask = partialMask(dst);
    uint32_t changed = 0;
    for (uint32_t i = 0; i < words; ++i) {
        const uint32_t old = to[i];
        const uint32_t combined = combine(old, from[i]);
        to[i] = combined;
        changed |= combined ^ old;
    }
    if (mask) {
        const uint32_t old = to[words] & mask;
        const uint32_t combined = combine(old, from[words]) & mask;
        to[words] = combined;
        changed |= combined ^ old;
    }
    return changed != 0;
}

// dst := combine(a, b), padding included.
template <class Combine>
void write(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b, Combine combine) {
    uint32_t* to = dst->words;
    const uint32_t *fromA = a->words, *fromB = b->words;
    const uint32_t words = wordsFor(dst->bitCount);
    for (uint32_t i = 0; i < words; ++i) to[i] = combine(fromA[i], fromB[i]);
}

// Calls visit(word, mask of the range's bits in it).
template <class Visit>
void visitRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count, Visit visit) {
    const int32_t last = start + count - 1;
    for (int32_t i = start >> 5; i <= last >> 5; ++i) {
        uint32_t mask = 0xffffffff;
        if (i == start >> 5) mask &= maskFrom(start);
        if (i == last >> 5) mask &= maskUpTo(last);
        visit(bv->words[i], mask);
    }
}

template <bool kSet>
uint32_t wordOf(const TZC_BIT_VECTOR* bv, int32_t i) {
    return kSet ? bv->words[i] : ~bv->words[i];
}

// The first set or clear bit in [start, end), which lies in the vector.
template <bool kSet>
int32_t findFirst(const TZC_BIT_VECTOR* bv, int32_t start, int32_t end) {
    if (start >= end) return -1;
    int32_t i = start >> 5;
    uint32_t bits = wordOf<kSet>(bv, i) & maskFrom(start);
    while (!bits) {
        if (++i > (end - 1) >> 5) return -1;
        bits = wordOf<kSet>(bv, i);
    }
    const int32_t found = i * 32 + 31 - tzcFindHighestSetBit(bits);
    return found < end ? found : -1;
}

// The last set or clear bit at or before start, which lies in the vector or is negative.
template <bool kSet>
int32_t findLast(const TZC_BIT_VECTOR* bv, int32_t start) {
    if (start < 0) return -1;
    int32_t i = start >> 5;
    uint32_t bits = wordOf<kSet>(bv, i) & maskUpTo(start);
    while (!bits) {
        if (--i < 0) return -1;
        bits = wordOf<kSet>(bv, i);
    }
    return i * 32 + 31 - tzcFindLowestSetBit(bits);
}

int32_t bitCountOf(const TZC_BIT_VECTOR* bv) {
    return static_cast<int32_t>(bv->bitCount);
}

int32_t endOfRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    return start + std::min(count, bitCountOf(bv) - start);
}

// The lowest run of n bits in [start, end): from a wrong bit on to the next right one.
template <bool kSet>
int32_t findFirstRun(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start, int32_t end) {
    if (start >= end) return -1;
    while (start >= 0 && n <= end - start) {
        const int32_t wrong = findFirst<!kSet>(bv, start, start + n);
        if (wrong < 0) return start;
        start = findFirst<kSet>(bv, wrong + 1, end);
    }
    return -1;
}

template <bool kSet>
int32_t findLastRun(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start) {
    start = std::min(start, bitCountOf(bv) - n);
    while (start >= 0) {
        const int32_t wrong = findLast<!kSet>(bv, start + n - 1);
        if (wrong < start) return start;
        start = wrong - n;
    }
    return -1;
}

}  // namespace

TZC_ERR tzcBV_Initialize(TZC_BIT_VECTOR* bv, TZC_MM* mm, int32_t n) {
    *bv = {.mm = mm};
    if (!mm) return n < 1 ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    const uint32_t bitCount = static_cast<uint32_t>(std::max(n, 1));
    bv->words = tzc::allocArray<uint32_t>(mm, wordsFor(bitCount));
    if (!bv->words) return TZC_ERR_OUT_OF_MEMORY;
    bv->bitCount = bitCount;
    bv->wordCount = static_cast<int32_t>(wordsFor(bitCount));
    return TZC_OK;
}

TZC_BIT_VECTOR* tzcBV_Create(TZC_MM* mm, int32_t n) {
    auto* bv = tzc::alloc<TZC_BIT_VECTOR>(mm);
    if (!bv || tzcBV_Initialize(bv, mm, n) == TZC_OK) return bv;
    tzcMM_Free(mm, bv);
    return nullptr;
}

TZC_ERR tzcBV_Resize(TZC_BIT_VECTOR* bv, int32_t n, uint32_t keep) {
    const uint32_t bitCount = static_cast<uint32_t>(std::max(n, 1));
    const int32_t wordCount = static_cast<int32_t>(wordsFor(bitCount));
    uint32_t* words = bv->words;
    if (wordCount > bv->wordCount) {
        words = bv->mm ? tzc::allocArray<uint32_t>(bv->mm, wordsFor(bitCount)) : nullptr;
        if (!words) return TZC_ERR_OUT_OF_MEMORY;
    }
    if (!keep) {
        tzcBV_ClearAll(bv);
    } else if (bitCount > bv->bitCount) {
        tzcBV_ClearPaddingBits(bv);
    }
    if (words != bv->words) {
        std::copy_n(bv->words, bv->wordCount, words);
        if (bv->words) tzcMM_Free(bv->mm, bv->words);
        bv->words = words;
        bv->wordCount = wordCount;
    }
    bv->bitCount = bitCount;
    return TZC_OK;
}

void tzcBV_Finalize(TZC_BIT_VECTOR* bv) {
    if (bv->mm && bv->words) tzcMM_Free(bv->mm, bv->words);
    *bv = {.mm = bv->mm};
}

void tzcBV_Destroy(TZC_BIT_VECTOR* bv) {
    if (!bv) return;
    tzcBV_Finalize(bv);
    if (bv->mm) tzcMM_Free(bv->mm, bv);
}

void tzcBV_SetAll(TZC_BIT_VECTOR* bv) {
    std::fill_n(bv->words, bv->wordCount, 0xffffffffu);
}

void tzcBV_ClearAll(TZC_BIT_VECTOR* bv) {
    std::fill_n(bv->words, bv->wordCount, 0u);
}

void tzcBV_SetPaddingBits(TZC_BIT_VECTOR* bv) {
    if (const uint32_t mask = partialMask(bv)) bv->words[fullWords(bv)] |= ~mask;
    std::fill(bv->words + wordsFor(bv->bitCount), bv->words + bv->wordCount, 0xffffffffu);
}

void tzcBV_ClearPaddingBits(TZC_BIT_VECTOR* bv) {
    if (const uint32_t mask = partialMask(bv)) bv->words[fullWords(bv)] &= mask;
    std::fill(bv->words + wordsFor(bv->bitCount), bv->words + bv->wordCount, 0u);
}

uint32_t tzcBV_TestAndSetBit(TZC_BIT_VECTOR* bv, int32_t i) {
    const uint32_t old = tzcBV_TestBit(bv, i);
    tzcBV_SetBit(bv, i);
    return old;
}

uint32_t tzcBV_TestAndClearBit(TZC_BIT_VECTOR* bv, int32_t i) {
    const uint32_t old = tzcBV_TestBit(bv, i);
    tzcBV_ClearBit(bv, i);
    return old;
}

void tzcBV_SetInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    visitRange(bv, start, count, [](uint32_t& word, uint32_t mask) { word |= mask; });
}

void tzcBV_ClearInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    visitRange(bv, start, count, [](uint32_t& word, uint32_t mask) { word &= ~mask; });
}

uint32_t tzcBV_TestInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    uint32_t found = 0;
    visitRange(bv, start, count, [&](uint32_t word, uint32_t mask) { found |= word & mask; });
    return found;
}

uint32_t tzcBV_TestAndSetInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    const uint32_t found = tzcBV_TestInRange(bv, start, count);
    tzcBV_SetInRange(bv, start, count);
    return found;
}

uint32_t tzcBV_TestAndClearInRange(TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    const uint32_t found = tzcBV_TestInRange(bv, start, count);
    tzcBV_ClearInRange(bv, start, count);
    return found;
}

int32_t tzcBV_FindSetBitForward(const TZC_BIT_VECTOR* bv, int32_t start) {
    return findFirst<true>(bv, std::max(start, 0), bitCountOf(bv));
}

int32_t tzcBV_FindSetBitBackward(const TZC_BIT_VECTOR* bv, int32_t start) {
    return findLast<true>(bv, std::min(start, bitCountOf(bv) - 1));
}

int32_t tzcBV_FindSetBitInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    start = std::max(start, 0);
    return findFirst<true>(bv, start, endOfRange(bv, start, count));
}

int32_t tzcBV_FindClearBitForward(const TZC_BIT_VECTOR* bv, int32_t start) {
    return findFirst<false>(bv, std::max(start, 0), bitCountOf(bv));
}

int32_t tzcBV_FindClearBitBackward(const TZC_BIT_VECTOR* bv, int32_t start) {
    return findLast<false>(bv, std::min(start, bitCountOf(bv) - 1));
}

int32_t tzcBV_FindClearBitInRange(const TZC_BIT_VECTOR* bv, int32_t start, int32_t count) {
    start = std::max(start, 0);
    return findFirst<false>(bv, start, endOfRange(bv, start, count));
}

int32_t tzcBV_FindSetRunForward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start) {
    return findFirstRun<true>(bv, n, std::max(start, 0), bitCountOf(bv));
}

int32_t tzcBV_FindSetRunBackward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start) {
    return findLastRun<true>(bv, n, start);
}

int32_t tzcBV_FindSetRunInRange(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start,
                                int32_t length) {
    start = std::max(start, 0);
    return findFirstRun<true>(bv, n, start, endOfRange(bv, start, length));
}

int32_t tzcBV_FindClearRunForward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start) {
    return findFirstRun<false>(bv, n, std::max(start, 0), bitCountOf(bv));
}

int32_t tzcBV_FindClearRunBackward(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start) {
    return findLastRun<false>(bv, n, start);
}

int32_t tzcBV_FindClearRunInRange(const TZC_BIT_VECTOR* bv, int32_t n, int32_t start,
                                  int32_t length) {
    start = std::max(start, 0);
    return findFirstRun<false>(bv, n, start, endOfRange(bv, start, length));
}

uint32_t tzcBV_Any(const TZC_BIT_VECTOR* bv) {
    return anyBit(bv, [&](uint32_t i) { return bv->words[i]; });
}

uint32_t tzcBV_All(const TZC_BIT_VECTOR* bv) {
    return !anyBit(bv, [&](uint32_t i) { return ~bv->words[i]; });
}

uint32_t tzcBV_Equal(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    return !anyBit(a, [&](uint32_t i) { return a->words[i] ^ b->words[i]; });
}

uint32_t tzcBV_Contains(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    return !anyBit(a, [&](uint32_t i) { return b->words[i] & ~a->words[i]; });
}

uint32_t tzcBV_Intersects(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    return anyBit(a, [&](uint32_t i) { return a->words[i] & b->words[i]; });
}

uint32_t tzcBV_CountSetBits(const TZC_BIT_VECTOR* bv) {
    const uint32_t words = fullWords(bv);
    uint32_t count = 0;
    for (uint32_t i = 0; i < words; ++i) count += tzcPopCount32(bv->words[i]);
    if (const uint32_t mask = partialMask(bv)) count += tzcPopCount32(bv->words[words] & mask);
    return count;
}

void tzcBV_Copy(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src) {
    const uint32_t words = fullWords(src);
    if (dst != src) std::copy_n(src->words, words, dst->words);
    if (const uint32_t mask = partialMask(src)) {
        dst->words[words] = (src->words[words] & mask) | (dst->words[words] & ~mask);
    }
}

void tzcBV_Not(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src) {
    write(dst, src, src, [](uint32_t word, uint32_t) { return ~word; });
}

void tzcBV_Or(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    write(dst, a, b, [](uint32_t x, uint32_t y) { return x | y; });
}

void tzcBV_And(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    write(dst, a, b, [](uint32_t x, uint32_t y) { return x & y; });
}

void tzcBV_Minus(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    write(dst, a, b, [](uint32_t x, uint32_t y) { return x & ~y; });
}

uint32_t tzcBV_Xor(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    write(dst, a, b, [](uint32_t x, uint32_t y) { return x ^ y; });
    if (const uint32_t mask = partialMask(dst)) dst->words[fullWords(dst)] &= mask;
    return tzcBV_Any(dst);
}

uint32_t tzcBV_OrAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src) {
    return combineInto(dst, src, [](uint32_t a, uint32_t b) { return a | b; });
}

uint32_t tzcBV_AndAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src) {
    return combineInto(dst, src, [](uint32_t a, uint32_t b) { return a & b; });
}

uint32_t tzcBV_MinusAssign(TZC_BIT_VECTOR* dst, const TZC_BIT_VECTOR* src) {
    return combineInto(dst, src, [](uint32_t a, uint32_t b) { return a & ~b; });
}
