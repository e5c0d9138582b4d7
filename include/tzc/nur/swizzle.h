/* Swizzles and enables: which channels of a four-channel register an operand reads or writes. */
#ifndef TZC_NUR_SWIZZLE_H
#define TZC_NUR_SWIZZLE_H

#include <stdbool.h>

#include "tzc/base.h"

/* Two bits for each channel that is read into, x in the low bits: the channel that is read. */
#define NUR_SWIZZLE(x, y, z, w) ((x) | (y) << 2 | (z) << 4 | (w) << 6)

typedef enum NUR_Channel {
    NUR_CHANNEL_X = 0,
    NUR_CHANNEL_Y = 1,
    NUR_CHANNEL_Z = 2,
    NUR_CHANNEL_W = 3,
    NUR_CHANNEL_COUNT = 4,
} NUR_Channel;

typedef enum NUR_Swizzle {
    NUR_SWIZZLE_XXXX = 0x00,
    NUR_SWIZZLE_YYYY = 0x55,
    NUR_SWIZZLE_ZZZZ = 0xaa,
    NUR_SWIZZLE_WWWW = 0xff,
    NUR_SWIZZLE_XYYY = 0x54,
    NUR_SWIZZLE_XYZZ = 0xa4,
    NUR_SWIZZLE_XYZW = 0xe4, /* reads every channel in its place */
} NUR_Swizzle;

/* One bit for each channel that is written. */
typedef enum NUR_Enable {
    NUR_ENABLE_NONE = 0x0,
    NUR_ENABLE_X = 0x1,
    NUR_ENABLE_Y = 0x2,
    NUR_ENABLE_XY = 0x3,
    NUR_ENABLE_Z = 0x4,
    NUR_ENABLE_XZ = 0x5,
    NUR_ENABLE_YZ = 0x6,
    NUR_ENABLE_XYZ = 0x7,
    NUR_ENABLE_W = 0x8,
    NUR_ENABLE_XW = 0x9,
    NUR_ENABLE_YW = 0xa,
    NUR_ENABLE_XYW = 0xb,
    NUR_ENABLE_ZW = 0xc,
    NUR_ENABLE_XZW = 0xd,
    NUR_ENABLE_YZW = 0xe,
    NUR_ENABLE_XYZW = 0xf,
} NUR_Enable;

/* The channel that the swizzle reads into the given one. */
static inline uint32_t nurSwizzleChannel(uint32_t swizzle, uint32_t channel) {
    return swizzle >> (2 * channel) & 3;
}

/* The swizzle with one of its channels changed. */
static inline uint32_t nurSwizzleSetChannel(uint32_t swizzle, uint32_t channel, uint32_t source) {
    return (swizzle & ~(3u << (2 * channel))) | (source & 3) << (2 * channel);
}

static inline bool nurEnableHas(uint32_t enable, uint32_t channel) {
    return (enable >> channel & 1) != 0;
}

TZC_BEGIN_DECLS

/* The enabled channels one after the other from x on, the last one repeated. */
TZC_API uint32_t NUR_Enable_2_Swizzle(uint32_t enable);
/* The enabled channels in their places; another reads the next enabled one, or else the last. */
TZC_API uint32_t NUR_Enable_2_Swizzle_WShift(uint32_t enable);
/* The swizzle that reads a vector of so many components; 0 when there is no such vector. */
TZC_API uint32_t NUR_Swizzle_GenSwizzleByComponentCount(uint32_t componentCount);
/* "xyw" or "XYW"; "none" or "NONE" */
TZC_API const char* NUR_Enable_GetName(uint32_t enable, uint32_t upperCase);

/* Both as one: what `v.first.second` reads of v. With wzyx and yyyy that is zzzz. */
TZC_API uint32_t NUR_Swizzle_Compose(uint32_t first, uint32_t second);
/* `v.second.first`; Remap is the same under another name */
TZC_API uint32_t NUR_Swizzle_Merge(uint32_t first, uint32_t second);
TZC_API uint32_t NUR_Swizzle_Remap(uint32_t first, uint32_t second);
/* The swizzle that turns first into second: yzzw for yzww and zwww. A channel that already agrees
 * stays, and x stands for one that first does not read. */
TZC_API uint32_t NUR_Swizzle_GetMapping(uint32_t first, uint32_t second);
/* Puts what `from` reads where `to` says; others stay. zwww and xyyy give xyxy. The last wins. */
TZC_API uint32_t NUR_Swizzle_Scatter(uint32_t to, uint32_t from);
TZC_API uint32_t NUR_Swizzle_Broadcast(uint32_t swizzle, uint32_t channel);
TZC_API uint32_t NUR_Swizzle_FromChannels(uint32_t x, uint32_t y, uint32_t z, uint32_t w);

/* Moves the swizzle up until its x lands on the first enabled channel. */
TZC_API uint32_t NUR_Swizzle_SwizzleWShiftEnable(uint32_t swizzle, uint32_t enable);
/* Disabled channels read what the first enabled one reads, x when there is none. */
TZC_API uint32_t NUR_Swizzle_FillDisabledChannels(uint32_t swizzle, uint32_t enable);
/* The same from the enabled one before them, or else the first. Here the enable comes first. */
TZC_API uint32_t NUR_Swizzle_FillDisabledFromPrevious(uint32_t enable, uint32_t swizzle);
/* Disabled channels read themselves. Here, too, the enable comes first. */
TZC_API uint32_t NUR_Swizzle_KeepEnabledChannels(uint32_t enable, uint32_t swizzle);

/* Whether the enabled channels read different ones. outReverse may be null; it gets the way back:
 * xyxy when the xy of zwzw are enabled. Where two channels read the same, the last one wins. */
TZC_API uint32_t NUR_Swizzle_Reverse(uint32_t swizzle, uint32_t enable, uint32_t* outReverse);
TZC_API uint32_t NUR_Swizzle_IsNonDecreasing(uint32_t swizzle);
/* The channels that are read into the enabled ones, as an enable. */
TZC_API uint32_t NUR_Swizzle_GetUsedChannels(uint32_t enable, uint32_t swizzle);
/* For each channel that a fills, the one that b fills from the same source: zwww if a fills xy, and
 * b zw, from the same two. Channels without one are filled as FillDisabledFromPrevious does. */
TZC_API uint32_t NUR_Swizzle_MatchEnabledChannels(uint32_t enableA, uint32_t enableB, uint32_t a,
                                                  uint32_t b);

TZC_END_DECLS

#endif
