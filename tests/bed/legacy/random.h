// Random legacy shaders that are valid, end, and read only what they wrote: the same for the same
// seed.
//
//     for (uint32_t seed : seeds(100)) {
//         const LegacyShaderPtr shader = makeRandomLegacy(seed, {.type = ztSHADER_TYPE_VERTEX});
//         EXPECT_EQ(keepsBehaviour(shader.get(), [&] { optimise(shader.get()); }), "") << seed;
//     }
//
// They are written as a front end should: no target is a source, and arguments are moved right
// before and behind their call. Floats stay small, and no jump, index or other step from one value
// to the next hangs on one that a pass may compute a little differently. Main lies before the
// functions, behind them, or in two pieces.
#pragma once

#include "bed/legacy/text.h"

struct RandomLegacyOptions {
    uint32_t instCount = 80;  // about as many, and those that set up and hand out the values
    // Vertex, fragment, compute or CL. The last two store their results into "results", and the
    // kernel is "compute".
    uint32_t type = ztSHADER_TYPE_FRAGMENT;
    bool isLoaded = true;  // the kernel
    bool isPacked = true;

    bool branches = true;
    bool loops = true;
    bool calls = true;
    bool integers = true;  // without them counters and indices are floats, as the oldest chips need
    bool partialWrites = true;
    bool modifiers = true;  // of sources, which no builder sets, and saturation
    bool arrays = true;     // indexed temps and uniforms, also of structures
    bool memory = true;
    bool atomics = true;
    bool textures = true;
    bool divisions = true;
    bool bitFields = true;
    bool kills = false;
    // How many there are of each resource and input; from two on there are uniform blocks too.
    uint32_t copies = 1;

    // Of the floats. Mixed uniforms have the same ones in every shader.
    enum {
        kHighPrecision,
        kMixedPrecisions,
        kMediumPrecision
    } precisions = kHighPrecision;
};

LegacyShaderPtr makeRandomLegacy(uint32_t seed, const RandomLegacyOptions& options = {});
// The same as text, to put a small one into a test.
std::string randomLegacyText(uint32_t seed, const RandomLegacyOptions& options = {});
