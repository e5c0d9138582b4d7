/* The GLSL limits that follow from two chips, word by word. */
#include <gtest/gtest.h>

#include <cstring>

#include "hep_test.h"
#include "tzc/caps.h"

namespace {

constexpr uint32_t kUnwritten = 0xABCD1234; /* the record holds this before */

using Words = uint32_t[ztGLSL_EXTENSIONS];

/* No tessellation, no geometry, and every query fails. */
constexpr Words kPlainChip = {
    // clang-format off
    1, 1, 0, 8, 8, 0, 0, 0, 16, kUnwritten, /* 0 */
    -8u, 7, -8u, 7, 10, 8, 4, 2, 8, 9, /* 10 */
    9, 0, 0, 0, 0, 0, 0, 0, 0, 0, /* 20 */
    128, 16, 16, 0, 0, 0, 1024, 4, 32, 16, /* 30 */
    16, 16, 0, 0, 0, 32, 65536, 0, 262656, 0, /* 40 */
    262208, 0, 262208, 0, 0, 0, 0, 0, kUnwritten, kUnwritten, /* 50 */
    128, 128, 128, 128, 128, 128, 256, 16, 16, 16, /* 60 */
    0, 0, 0, 32, 16, kUnwritten, 1024, 0, 4, 16, /* 70 */
    16, 16, 0, 0, 0, 32, 32, kUnwritten, 134217728, 0, /* 80 */
    64, 64, 4, 4, 256, 8, 8, 8, 0, 0, /* 90 */
    0, 32, 16, 48, 65535, 65535, 65535, 128, 128, 64, /* 100 */
    128, 32768, 0, 0, 0, 64, 1, 32, 8, 8, /* 110 */
    1024, 8, 2, 64, 64, 1024, 128, 64, kUnwritten, kUnwritten, /* 120 */
    // clang-format on
};

constexpr Words kFullChip = {
    // clang-format off
    8, 4, 16, 16, 16, 16, 16, 16, 96, kUnwritten, /* 0 */
    -8u, 7, -8u, 7, 18, 16, 4, 2, 15, 16, /* 10 */
    16, 32, 30, 1024, 32, 32, 32, 32, 16, 64, /* 20 */
    256, 224, 224, 256, 256, 256, 4080, 4, 56, 16, /* 30 */
    16, 16, 12, 12, 12, 56, 65536, 0, 263168, 0, /* 40 */
    263040, 0, 263040, 0, 197632, 0, 197632, 0, kUnwritten, kUnwritten, /* 50 */
    128, 128, 128, 128, 128, 128, 640, 16, 16, 16, /* 60 */
    16, 16, 16, 80, 16, kUnwritten, 2560, 0, 4, 16, /* 70 */
    16, 16, 16, 16, 16, 64, 64, kUnwritten, 134217728, 0, /* 80 */
    64, 64, 4, 4, 256, 8, 8, 8, 0, 0, /* 90 */
    0, 32, 16, 80, 65535, 65535, 65535, 128, 128, 64, /* 100 */
    128, 32768, 32, 64, 1, 256, 1, 32, 8, 8, /* 110 */
    1024, 8, 2, 64, 64, 4096, 128, 64, kUnwritten, kUnwritten, /* 120 */
    // clang-format on
};

void expectLimits(ztGLSL_CAPS caps, const Words& expected) {
    EXPECT_EQ(0, ztInitGLSLCaps(&caps));
    for (uint32_t word = 0; word < ztGLSL_EXTENSIONS; word++)
        EXPECT_EQ(expected[word], caps.words[word]) << "word " << word;
    EXPECT_NE(nullptr, strstr(caps.extensions, " GL_EXT_texture_cube_map_array "));
}

/* The presets 118 to 127 are given; all else is marked. */
ztGLSL_CAPS markedCaps() {
    ztGLSL_CAPS caps{};
    std::fill_n(caps.words, +ztGLSL_PRESETS, kUnwritten);
    caps.words[128] = caps.words[129] = kUnwritten;
    return caps;
}

TEST(GlslCaps, FailedQueriesKeepTheDefaults) {
    hepTestChip() = {.streamStatus = ztSTATUS_FAILED,
                     .shaderStatus = ztSTATUS_FAILED,
                     .textureStatus = ztSTATUS_FAILED,
                     .targetStatus = ztSTATUS_FAILED};
    expectLimits(markedCaps(), kPlainChip);
}

TEST(GlslCaps, AllStages) {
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
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_TESSELLATION, 1);
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_GEOMETRY, 1);
    ztGLSL_CAPS caps = markedCaps();
    caps.words[118] = 3;    /* raised */
    caps.words[125] = 4096; /* kept */
    expectLimits(caps, kFullChip);
}

TEST(GlslCaps, FewFragmentSamplersBecomeEight) {
    hepTestChip().fragmentSamplers = 4;
    ztGLSL_CAPS caps{};
    EXPECT_EQ(ztInitGLSLCaps(&caps), ztSTATUS_OK);
    EXPECT_EQ(8u, caps.words[3]);
    EXPECT_EQ(8u, caps.words[4]);
}

}  // namespace
