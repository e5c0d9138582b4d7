// Leads each channel to a place: where its value goes, or where the same value is found. Here x
// goes to z, and y to w:
//
//     MUL  u.xy, a.xy, b.xy        MUL  t.zw, a.xxxy, b.xxxy      by moveLanes()
//     ADD  v.xy, u.yx, c.xy        ADD  v.xy, t.wz,   c.xy        by follow()
//
// Sets of channels are masks, as a destination's swizzle is one.
#pragma once

#include "opt/common/code.h"

namespace tzc {

class ChannelMap {
  public:
    // Until then it leads to itself.
    void lead(uint32_t channel, uint32_t place) {
        places_ = nurSwizzleSetChannel(places_, channel, place);
    }
    // Leads them, in their order, to the first of these places, of which there are enough.
    void leadToFirst(uint32_t channels, uint32_t places) {
        for (const uint32_t channel : Channels(channels)) {
            lead(channel, firstChannel(places));
            places &= places - 1;
        }
    }
    uint32_t placeOf(uint32_t channel) const { return nurSwizzleChannel(places_, channel); }
    uint32_t placesOf(uint32_t channels) const {
        return NUR_Swizzle_GetUsedChannels(channels, places_);
    }
    bool isIdentity() const { return places_ == NUR_SWIZZLE_XYZW; }

    // The swizzle of a source that had `swizzle`, when the channels that it reads, which are among
    // `channels`, have gone to their places: yx becomes wz.
    uint32_t follow(uint32_t swizzle, uint32_t channels) const {
        return NUR_Swizzle_Merge(swizzle, NUR_Swizzle_FillDisabledFromPrevious(channels, places_));
    }
    // The result of an instruction, in the channels `lanes`, goes to its places. So does what this
    // source gives to it: xy becomes xxxy, which gives x to z, and y to w.
    void moveLanes(NUR_Operand* source, uint32_t lanes) const {
        TZC_VEC_RemapSwizzle(source, lanes, places_);
    }

  private:
    uint32_t places_ = NUR_SWIZZLE_XYZW;
};

}  // namespace tzc
