// When a variable of the source has had which value. A line runs several times, in a loop or as a
// part of a function, and these visits are numbered in their order.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "bed/nur/eval/eval.h"

class Visits {
  public:
    static Visits all() {
        Visits visits;
        visits.add(0, UINT32_MAX);
        return visits;
    }
    void add(uint32_t first, uint32_t last) {
        if (!areNone() && range_.first <= first && first <= range_.last + 1) {
            range_.last = std::max(range_.last, last);
            return;
        }
        if (!areNone()) earlier_.push_back(range_);
        range_ = {first, last};
    }
    void add(const Visits& others) {
        others.forEachRange([this](const Range& range) { add(range.first, range.last); });
    }
    Visits commonWith(const Visits& others) const {
        Visits common;
        forEachRange([&](const Range& one) {
            others.forEachRange([&](const Range& other) {
                const uint32_t first = std::max(one.first, other.first);
                const uint32_t last = std::min(one.last, other.last);
                if (first <= last) common.add(first, last);
            });
        });
        return common;
    }
    bool areNone() const { return range_.first > range_.last; }

  private:
    struct Range {
        uint32_t first, last;
    };
    template <class Visit>
    void forEachRange(const Visit& visit) const {
        for (const Range& range : earlier_) visit(range);
        if (!areNone()) visit(range_);
    }

    // Mostly there is one, which needs no memory of its own.
    Range range_ = {1, 0};
    std::vector<Range> earlier_;
};

// The values are few, and lie side by side in their order.
class VisitsByValue {
  public:
    Visits& operator[](const EvalWord& value) {
        const auto rank = [](const auto& each) { return rankOf(each.first); };
        auto known = std::ranges::lower_bound(values_, rankOf(value), {}, rank);
        if (known == values_.end() || rank(*known) != rankOf(value))
            known = values_.insert(known, {value, Visits()});
        return known->second;
    }
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }
    // Whether the variable has always had one.
    bool areDefined() const { return !values_.empty() && values_[0].first.isDefined; }

  private:
    // What nobody has written comes first.
    static uint64_t rankOf(const EvalWord& value) {
        return uint64_t{value.isDefined} << 33 | uint64_t{value.isFloat} << 32 | value.bits;
    }

    std::vector<std::pair<EvalWord, Visits>> values_;
};
