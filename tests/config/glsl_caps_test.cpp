/* The GLSL limits that follow from two chips, word by word. */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "hep_test.h"
#include "tzc/caps.h"

namespace {

// Rows called "not written" expect this value back, so a word that ztInitGLSLCaps starts to write
// shows up there as a failure.
constexpr uint32_t kUnwritten = 0xABCD1234; /* the record holds this before */

/* Consecutive words of one meaning. The names in capitals are those of tzc/caps.h. */
struct Limits {
    // Has to equal the number of values in the rows before it. expectLimits compares the two, so a
    // lost or surplus value is found at the next row.
    uint32_t first;
    const char* name;
    // Both lists of a row need the same length, since either column is counted against the same
    // first.
    std::vector<uint32_t> plainChip; /* no tessellation, no geometry, and every query fails */
    std::vector<uint32_t> fullChip;
};

// Rows stand in order and without gaps from word 0 to word 129. Some values follow from others:
// COMBINED_SAMPLERS is the sum of STAGE_SAMPLERS, 0 + 8 + 8 = 16 or 6 * 16 = 96. In the row at 48
// the values come in pairs with 0 in second place, and 263168 is 256 vectors * 4 plus 16 * 16384,
// where 16384 is the UNIFORM_BLOCK_SIZE of 65536 divided by 4.
const Limits kLimits[] = {
    {0, "DRAW_BUFFERS", {1}, {8}},
    {1, "SAMPLES", {1}, {4}},
    {2, "STAGE_SAMPLERS", {0, 8, 8, 0, 0, 0}, {16, 16, 16, 16, 16, 16}},
    {8, "COMBINED_SAMPLERS", {16}, {96}},
    {9, "not written", {kUnwritten}, {kUnwritten}},
    {10, "texel offsets of a read", {-8u, 7}, {-8u, 7}},
    {12, "texel offsets of a gather", {-8u, 7}, {-8u, 7}},
    {14, "known to front ends alone", {10}, {18}},
    {15, "vertex attributes", {8}, {16}},
    {16, "known to front ends alone", {4, 2}, {4, 2}},
    {18, "varying vectors", {8, 9, 9}, {15, 16, 16}},
    {21, "limits of tessellation", {0, 0, 0, 0}, {32, 30, 1024, 32}},
    {25, "known to front ends alone", {0, 0, 0}, {32, 32, 32}},
    {28, "limits of geometry", {0, 0}, {16, 64}},
    {30, "STAGE_UNIFORM_VECTORS", {128, 16, 16, 0, 0, 0}, {256, 224, 224, 256, 256, 256}},
    {36, "UNIFORM_LOCATIONS", {1024}, {4080}},
    {37,
     "known to front ends alone",
     {4, 32, 16, 16, 16, 0, 0, 0, 32},
     {4, 56, 16, 16, 16, 12, 12, 12, 56}},
    {46, "UNIFORM_BLOCK_SIZE", {65536, 0}, {65536, 0}},
    {48,
     "uniform components of each stage, with blocks",
     {262656, 0, 262208, 0, 262208, 0, 0, 0, 0, 0},
     {263168, 0, 263040, 0, 263040, 0, 197632, 0, 197632, 0}},
    {58, "not written", {kUnwritten, kUnwritten}, {kUnwritten, kUnwritten}},
    {60, "STAGE_COUNTED_UNIFORMS", {128, 128, 128, 128, 128, 128}, {128, 128, 128, 128, 128, 128}},
    {66,
     "known to front ends alone",
     {256, 16, 16, 16, 0, 0, 0, 32, 16},
     {640, 16, 16, 16, 16, 16, 16, 80, 16}},
    {75, "not written", {kUnwritten}, {kUnwritten}},
    {76, "known to front ends alone", {1024, 0}, {2560, 0}},
    {78,
     "known to front ends alone",
     {4, 16, 16, 16, 0, 0, 0, 32, 32},
     {4, 16, 16, 16, 16, 16, 16, 64, 64}},
    {87, "not written", {kUnwritten}, {kUnwritten}},
    {88, "STORAGE_BLOCK_SIZE", {134217728, 0}, {134217728, 0}},
    {90, "known to front ends alone", {64, 64, 4, 4, 256}, {64, 64, 4, 4, 256}},
    {95, "STAGE_IMAGES", {8, 8, 8, 0, 0, 0}, {8, 8, 8, 0, 0, 0}},
    {101, "known to front ends alone", {32, 16, 48}, {32, 16, 80}},
    {104, "WORK_GROUP_COUNT", {65535, 65535, 65535}, {65535, 65535, 65535}},
    {107, "WORK_GROUP_SIZE", {128, 128, 64}, {128, 128, 64}},
    {110, "WORK_GROUP_INVOCATIONS", {128}, {128}},
    {111, "SHARED_MEMORY_SIZE", {32768}, {32768}},
    {112, "PATCH_VERTICES", {0}, {32}},
    {113, "known to front ends alone", {0, 0, 64, 1, 32}, {64, 1, 256, 1, 32}},
    {118,
     "PRESETS",
     {8, 8, 1024, 8, 2, 64, 64, 1024, 128, 64},
     {8, 8, 1024, 8, 2, 64, 64, 4096, 128, 64}},
    {128, "not written", {kUnwritten, kUnwritten}, {kUnwritten, kUnwritten}},
};

// The pointer to member picks the column. The record comes by value, so the caller's copy keeps
// its marks.
void expectLimits(ztGLSL_CAPS caps, std::vector<uint32_t> Limits::*chip) {
    EXPECT_EQ(0, ztInitGLSLCaps(&caps));
    uint32_t word = 0;
    for (const Limits& limits : kLimits) {
        // Stops at a row that is out of step, because the values after it would be held against
        // the wrong words.
        ASSERT_EQ(limits.first, word) << limits.name;
        for (const uint32_t expected : limits.*chip) {
            EXPECT_EQ(expected, caps.words[word])
                << limits.name << " [" << word - limits.first << "], word " << word;
            ++word;
        }
    }
    // The last row ends at 128 + 2 = 130, so a row lost or added at the end is noticed here, where
    // no next row could tell.
    EXPECT_EQ(word, ztGLSL_EXTENSIONS);
    // The blanks on both sides keep a longer name that contains this one from matching.
    EXPECT_NE(nullptr, strstr(caps.extensions, " GL_EXT_texture_cube_map_array "));
}

/* The presets 118 to 127 are given; all else is marked. */
ztGLSL_CAPS markedCaps() {
    ztGLSL_CAPS caps{};
    // The plus turns the enumerator into a plain integer count. The presets stay 0, for which the
    // table expects 8, 8, 1024 and so on.
    std::fill_n(caps.words, +ztGLSL_PRESETS, kUnwritten);
    caps.words[128] = caps.words[129] = kUnwritten;
    return caps;
}

TEST(GlslCaps, FailedQueriesKeepTheDefaults) {
    hepTestChip() = {.streamStatus = ztSTATUS_FAILED,
                     .shaderStatus = ztSTATUS_FAILED,
                     .textureStatus = ztSTATUS_FAILED,
                     .targetStatus = ztSTATUS_FAILED};
    expectLimits(markedCaps(), &Limits::plainChip);
}

TEST(GlslCaps, AllStages) {
    // These numbers return in the fullChip column: 224 fragment uniforms at words 31 and 32, and
    // 15 varyings at word 18 with one more, 16, at words 19 and 20.
    hepTestChip() = {.attributes = 16,
                     .vertexUniforms = 256,
                     .fragmentUniforms = 224,
                     .varyings = 15,
                     .vertexSamplers = 16,
                     .fragmentSamplers = 16,
                     .drawBuffers = 8,
                     .samples = 4};
    const ztHW_CAPS before = *ztGetHWCaps();
    ztHW_SetFeature(ztGetHWCaps(), 160, 1);  // has no place
    EXPECT_EQ(std::memcmp(&before, ztGetHWCaps(), sizeof before), 0);
    // Has to come before ztInitGLSLCaps runs, or the words of tessellation and geometry would be
    // those of a chip without them.
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_TESSELLATION, 1);
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_GEOMETRY, 1);
    ztGLSL_CAPS caps = markedCaps();
    // A preset below its minimum of 8 comes back as 8, while 4096 at word 125 is above the usual
    // 1024 and stays.
    caps.words[118] = 3;    /* raised */
    caps.words[125] = 4096; /* kept */
    expectLimits(caps, &Limits::fullChip);
}

TEST(GlslCaps, FewFragmentSamplersBecomeEight) {
    hepTestChip().fragmentSamplers = 4;
    ztGLSL_CAPS caps{};
    EXPECT_EQ(ztInitGLSLCaps(&caps), ztSTATUS_OK);
    EXPECT_EQ(8u, caps.words[3]);
    EXPECT_EQ(8u, caps.words[4]);
}

}  // namespace
