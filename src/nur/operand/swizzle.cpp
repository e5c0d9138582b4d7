// Channel arithmetic on swizzles and enables. The header has an example of most functions.
#include "tzc/nur/swizzle.h"

#include <array>
#include <bit>
#include <iterator>

namespace {

// The lowest enabled channel; x when none is.
uint32_t firstEnabled(uint32_t enable) {
    // The mask guards the count: for 0, countr_zero would give 32, and for a bit above w a channel
    // that does not exist.
    return enable & NUR_ENABLE_XYZW ? std::countr_zero(enable) : uint32_t{NUR_CHANNEL_X};
}

// The swizzle whose channel i reads source(i); source is asked from x to w.
template <class Source>
uint32_t makeSwizzle(Source source) {
    // Callers may pass a source that changes state between channels; NUR_Enable_2_Swizzle and
    // NUR_Swizzle_FillDisabledFromPrevious depend on the order.
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        swizzle = nurSwizzleSetChannel(swizzle, i, source(i));
    }
    return swizzle;
}

// By enable and swizzle: whoever looks at code asks for these all the time.
constexpr auto kUsedChannels = [] {
    std::array<std::array<uint8_t, 256>, NUR_ENABLE_XYZW + 1> used = {};
    for (uint32_t enable = 0; enable < used.size(); ++enable) {
        for (uint32_t swizzle = 0; swizzle < 256; ++swizzle) {
            // Channel i of a swizzle lies in the bits 2i and 2i+1. With the enable xy and the
            // swizzle yzww, channel x adds y and channel y adds z, so the entry is yz, 0b0110.
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
                used[enable][swizzle] |= (enable >> i & 1) << (swizzle >> 2 * i & 3);
        }
    }
    return used;
}();

}  // namespace

uint32_t NUR_Enable_2_Swizzle(uint32_t enable) {
    uint32_t last = firstEnabled(enable);
    uint32_t rest = enable & NUR_ENABLE_XYZW;
    // Each step takes the lowest bit left and clears it; once none is left, the last channel
    // repeats. 0b1010 gives y, w, w, w, and an empty enable gives xxxx.
    return makeSwizzle([&](uint32_t) {
        if (rest != 0) last = firstEnabled(rest);
        rest &= rest - 1;
        return last;
    });
}

// A disabled channel reads the next enabled one, or the last.
uint32_t NUR_Enable_2_Swizzle_WShift(uint32_t enable) {
    static constexpr uint8_t kSwizzles[] = {
        NUR_SWIZZLE(0, 0, 0, 0),  // none
        NUR_SWIZZLE(0, 0, 0, 0),  // x
        NUR_SWIZZLE(1, 1, 1, 1),  // y
        NUR_SWIZZLE(0, 1, 1, 1),  // xy
        NUR_SWIZZLE(2, 2, 2, 2),  // z
        NUR_SWIZZLE(0, 2, 2, 2),  // xz
        NUR_SWIZZLE(1, 1, 2, 2),  // yz
        NUR_SWIZZLE(0, 1, 2, 2),  // xyz
        NUR_SWIZZLE(3, 3, 3, 3),  // w
        NUR_SWIZZLE(0, 3, 3, 3),  // xw
        NUR_SWIZZLE(1, 1, 3, 3),  // yw
        NUR_SWIZZLE(0, 1, 3, 3),  // xyw
        NUR_SWIZZLE(2, 2, 2, 3),  // zw
        NUR_SWIZZLE(0, 2, 2, 3),  // xzw
        NUR_SWIZZLE(1, 1, 2, 3),  // yzw
        NUR_SWIZZLE(0, 1, 2, 3),  // xyzw
    };
    // An enable with bits above w is not masked here, as it is in other functions of this file,
    // but gives xyzw.
    return enable < std::size(kSwizzles) ? kSwizzles[enable] : uint32_t{NUR_SWIZZLE_XYZW};
}

// Vectors wider than four components read all four channels. A count that is not listed, 0
// included, gives 0, which reads x everywhere.
uint32_t NUR_Swizzle_GenSwizzleByComponentCount(uint32_t componentCount) {
    switch (componentCount) {
        case 1:
            return NUR_SWIZZLE_XXXX;
        case 2:
            return NUR_SWIZZLE_XYYY;
        case 3:
            return NUR_SWIZZLE_XYZZ;
        case 4:
        case 8:
        case 16:
        case 32:
            return NUR_SWIZZLE_XYZW;
        default:
            return 0;
    }
}

const char* NUR_Enable_GetName(uint32_t enable, uint32_t upperCase) {
    static constexpr const char* kNames[2][16] = {
        {"none", "x", "y", "xy", "z", "xz", "yz", "xyz", "w", "xw", "yw", "xyw", "zw", "xzw", "yzw",
         "xyzw"},
        {"NONE", "X", "Y", "XY", "Z", "XZ", "YZ", "XYZ", "W", "XW", "YW", "XYW", "ZW", "XZW", "YZW",
         "XYZW"},
    };
    return kNames[upperCase != 0][enable & NUR_ENABLE_XYZW];
}

// The second swizzle picks from what the first one delivers. With wzyx and then xxyy, channel x
// asks for x and gets w, channel z asks for y and gets z: wwzz.
uint32_t NUR_Swizzle_Compose(uint32_t first, uint32_t second) {
    return makeSwizzle(
        [=](uint32_t i) { return nurSwizzleChannel(first, nurSwizzleChannel(second, i)); });
}

uint32_t NUR_Swizzle_Merge(uint32_t first, uint32_t second) {
    return NUR_Swizzle_Compose(second, first);
}

uint32_t NUR_Swizzle_Remap(uint32_t first, uint32_t second) {
    return NUR_Swizzle_Compose(second, first);
}

// Finds the swizzle that, composed after `first`, gives `second`. A channel that `first` does not
// deliver falls back to x, and the result does not show that.
uint32_t NUR_Swizzle_GetMapping(uint32_t first, uint32_t second) {
    return makeSwizzle([=](uint32_t i) {
        uint32_t wanted = nurSwizzleChannel(second, i);
        // The channel's own place is preferred. For xxyy against xxyy this gives xyzw; the search
        // from x alone would give xxzz.
        if (nurSwizzleChannel(first, i) == wanted) return i;
        for (uint32_t j = 0; j < NUR_CHANNEL_COUNT; ++j) {
            if (nurSwizzleChannel(first, j) == wanted) return j;
        }
        return uint32_t{NUR_CHANNEL_X};
    });
}

// Writes where the others read: channel to[i] of the result gets from[i]. With zwww and xyyy, z
// gets x and w gets y, and x and y keep themselves: xyxy. If `to` names a channel twice, the later
// one wins.
uint32_t NUR_Swizzle_Scatter(uint32_t to, uint32_t from) {
    uint32_t result = NUR_SWIZZLE_XYZW;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        result = nurSwizzleSetChannel(result, nurSwizzleChannel(to, i), nurSwizzleChannel(from, i));
    }
    return result;
}

uint32_t NUR_Swizzle_Broadcast(uint32_t swizzle, uint32_t channel) {
    return makeSwizzle([=](uint32_t) { return nurSwizzleChannel(swizzle, channel); });
}

uint32_t NUR_Swizzle_FromChannels(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return NUR_SWIZZLE(x & 3, y & 3, z & 3, w & 3);
}

uint32_t NUR_Swizzle_SwizzleWShiftEnable(uint32_t swizzle, uint32_t enable) {
    uint32_t shift = firstEnabled(enable);
    // Moves the swizzle up to the first enabled channel, and the channels before it repeat the
    // first entry. xyzw with the enable zw gives xxxy. The comparison also keeps the unsigned
    // difference from wrapping.
    return makeSwizzle(
        [=](uint32_t i) { return nurSwizzleChannel(swizzle, i > shift ? i - shift : 0); });
}

uint32_t NUR_Swizzle_FillDisabledChannels(uint32_t swizzle, uint32_t enable) {
    if ((enable & NUR_ENABLE_XYZW) == 0) return NUR_SWIZZLE_XXXX;
    uint32_t first = nurSwizzleChannel(swizzle, firstEnabled(enable));
    return makeSwizzle([=](uint32_t i) {
        return nurEnableHas(enable, i) ? nurSwizzleChannel(swizzle, i) : first;
    });
}

// Fills from the nearest enabled channel below, where NUR_Swizzle_FillDisabledChannels fills from
// the first one: xyzw with the enable xy gives xyyy here and xyxx there. Disabled channels ahead
// of the first enabled one take its value. The two functions take their arguments in opposite
// order.
uint32_t NUR_Swizzle_FillDisabledFromPrevious(uint32_t enable, uint32_t swizzle) {
    if ((enable & NUR_ENABLE_XYZW) == 0) return 0;
    if (enable == NUR_ENABLE_XYZW) return swizzle & 0xff;
    uint32_t previous = nurSwizzleChannel(swizzle, firstEnabled(enable));
    return makeSwizzle([&](uint32_t i) {
        if (nurEnableHas(enable, i)) previous = nurSwizzleChannel(swizzle, i);
        return previous;
    });
}

uint32_t NUR_Swizzle_KeepEnabledChannels(uint32_t enable, uint32_t swizzle) {
    return makeSwizzle(
        [=](uint32_t i) { return nurEnableHas(enable, i) ? nurSwizzleChannel(swizzle, i) : i; });
}

// Tells which channel received each source channel. The swizzle zxxx under the enable xy puts z
// into x and x into y, so the reverse is yyxw. Two enabled channels that read the same source make
// it irreversible; the reverse is still written, with the later channel in it.
uint32_t NUR_Swizzle_Reverse(uint32_t swizzle, uint32_t enable, uint32_t* outReverse) {
    uint32_t read = 0;
    uint32_t reverse = NUR_SWIZZLE_XYZW;
    bool isReversible = true;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        if (!nurEnableHas(enable, i)) continue;
        uint32_t source = nurSwizzleChannel(swizzle, i);
        isReversible &= !nurEnableHas(read, source);
        read |= 1u << source;
        reverse = nurSwizzleSetChannel(reverse, source, i);
    }
    if (outReverse) *outReverse = reverse;
    return isReversible;
}

uint32_t NUR_Swizzle_IsNonDecreasing(uint32_t swizzle) {
    for (uint32_t i = 1; i < NUR_CHANNEL_COUNT; ++i) {
        if (nurSwizzleChannel(swizzle, i - 1) > nurSwizzleChannel(swizzle, i)) return false;
    }
    return true;
}

uint32_t NUR_Swizzle_GetUsedChannels(uint32_t enable, uint32_t swizzle) {
    return kUsedChannels[enable & NUR_ENABLE_XYZW][swizzle & 0xff];
}

// For each enabled channel of `a`, finds the lowest enabled channel of `b` that reads the same.
// With xyzw and yxxx, both enabled in xy, x is found in y and y in x, which gives yxxx.
uint32_t NUR_Swizzle_MatchEnabledChannels(uint32_t enableA, uint32_t enableB, uint32_t a,
                                          uint32_t b) {
    uint32_t matched = NUR_ENABLE_NONE;
    uint32_t matches = 0;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        if (!nurEnableHas(enableA, i)) continue;
        for (uint32_t j = 0; j < NUR_CHANNEL_COUNT; ++j) {
            if (nurEnableHas(enableB, j) && nurSwizzleChannel(b, j) == nurSwizzleChannel(a, i)) {
                matched |= 1u << i;
                matches = nurSwizzleSetChannel(matches, i, j);
                break;
            }
        }
    }
    // Channels without a match are filled from their neighbours. No match at all gives 0, which a
    // match on channel x can give as well, so the result alone does not tell them apart.
    return NUR_Swizzle_FillDisabledFromPrevious(matched, matches);
}
