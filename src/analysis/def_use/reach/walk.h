// A walk backwards through the places of a value, which places.h explains. It comes to the end of
// each place, where the place's own writes are the next thing to look at, and to none of them
// twice.
#pragma once

#include "analysis/def_use/reach/places.h"

namespace tzc {

class BackwardWalk {
  public:
    BackwardWalk(ValuePlaces& places, TZC_MM* mm) : places_(places), pending_(mm), cameTo_(mm) {}

    // Begins a new walk, when the last one is done.
    void begin() { ++number_; }
    bool isDone() const { return pending_.empty(); }
    uint32_t next() { return pending_.pop(); }

    // Each of these notes where the walk still has to go.
    TZC_ERR goTo(uint32_t place) {
        if (place == ValuePlaces::kNone) return TZC_OK;
        if (place >= cameTo_.size()) TZC_TRY(cameTo_.resize(places_.size()));
        return std::exchange(cameTo_[place], number_) == number_ ? TZC_OK : pending_.push(place);
    }
    // To the place that the value at the end of the stretch comes from.
    TZC_ERR goToEndOf(uint32_t regChannel, uint32_t stretch) {
        uint32_t place;
        TZC_TRY(places_.findNearest(regChannel, stretch, &place));
        return goTo(place);
    }
    // To what lies before the place in its function.
    TZC_ERR goBefore(uint32_t regChannel, uint32_t place) {
        std::span<const uint32_t> before;
        TZC_TRY(places_.findBefore(regChannel, place, &before));
        for (const uint32_t each : before) TZC_TRY(goTo(each));
        return TZC_OK;
    }

  private:
    ValuePlaces& places_;
    Vector<uint32_t> pending_;
    Vector<uint32_t> cameTo_;  // by place, the number of the last walk that has noted it
    uint32_t number_ = 0;
};

}  // namespace tzc
