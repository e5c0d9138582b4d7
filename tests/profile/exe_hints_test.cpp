/*
 * Checks that hints packed into the 32-bit words of TZC_EXE_HINTS are cut to their width and leave
 * their neighbours alone. Values go in through tzcSetHint and are compared both as raw words and
 * as tzcGetHint reads them back.
 */
#include "tzc/exe_hints.h"

#include <gtest/gtest.h>

TEST(ExeHints, FieldsKeepToTheirBits) {
    TZC_EXE_HINTS hints = {};
    tzcSetHint(&hints, TZC_HINT_allocSrByUnifiedMode, 0xff);  // three bits wide
    tzcSetHint(&hints, TZC_HINT_allocCrByUnifiedMode, TZC_ALLOC_PACK_FLOAT);
    tzcSetHint(&hints, TZC_HINT_gprSpillSize, 0xfedcba98);
    tzcSetHint(&hints, TZC_HINT_psZeroKillAppended, 1);
    tzcSetHint(&hints, TZC_HINT_cutFactorY, 0x1234);

    // The 0xff is cut to 7 and lies in bits 4 to 6 as 0x70; the remaining 0x04 belongs to the
    // neighbouring field.
    EXPECT_EQ(hints.words[10], 0x74u);
    EXPECT_EQ(hints.words[11], 0xfedcba98u);
    EXPECT_EQ(hints.words[13], 0x80000000u);
    EXPECT_EQ(hints.words[14], 0x12340000u);
    EXPECT_EQ(tzcGetHint(&hints, TZC_HINT_allocSrByUnifiedMode), 7u);
    EXPECT_EQ(tzcGetHint(&hints, TZC_HINT_allocCrByUnifiedMode), uint32_t{TZC_ALLOC_PACK_FLOAT});
    EXPECT_EQ(tzcGetHint(&hints, TZC_HINT_gprSpilled), 0u);
    EXPECT_EQ(tzcGetHint(&hints, TZC_HINT_gprSpillSize), 0xfedcba98u);

    // A second write has to clear the old 7 first: were the bits merely or-ed in, the word would
    // stay 0x74.
    tzcSetHint(&hints, TZC_HINT_allocSrByUnifiedMode, TZC_ALLOC_FIXED);
    EXPECT_EQ(hints.words[10], 0x14u);
    // No field: only the sanitizer has an opinion of it.
    (void)tzcGetHint(&hints, static_cast<TZC_HINT>(9999));
}
