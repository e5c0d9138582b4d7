// A named chip with some of its features changed.
#pragma once

#include <initializer_list>

#include "bed/chip.h"

struct FeatureSetting {
    FeatureSetting(uint32_t feature, bool isOn = true) : feature(feature), isOn(isOn) {}
    uint32_t feature;
    bool isOn;
};
using FeatureSettings = std::initializer_list<FeatureSetting>;

// As useChip: chipWith({TZC_HW_A, {TZC_HW_B, false}}) has the first feature and lacks the second.
inline TZC_HW_CONFIG chipWith(FeatureSettings settings, std::string_view name = "reference") {
    TZC_HW_CONFIG chip = useChip(name);
    for (const auto& [feature, isOn] : settings) setChipFeature(chip, feature, isOn);
    return chip;
}
