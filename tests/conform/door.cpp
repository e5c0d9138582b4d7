// What the drivers of all doors do alike.
#include "conform/door.h"

#include "bed/chip.h"
#include "tzc/options.h"

namespace conform {

TZC_HW_CONFIG useChipOf(const Setup& setup) {
    // The legacy generator runs two threads at a time only as a whole, with 16 bits for everything.
    constexpr uint32_t kWhereItFits = 2, kAlways = 3;
    TZC_HW_CONFIG chip = useChip(setup.chip);
    const bool isLegacy =
        setup.level ? *setup.level < 2 : !ztHW_HasFeature(&chip.caps, TZC_HW_FULL_LINKER);
    if (setup.isMedium) setChipFeature(chip, TZC_HW_DUAL16, true);
    ztGetOptimizerOption()[ztOPTION_DUAL16_GIVEN] = setup.isMedium;
    ztGetOptimizerOption()[ztOPTION_DUAL16_MODE] = !setup.isMedium ? 0
                                                   : isLegacy      ? kWhereItFits
                                                                   : kAlways;
    return chip;
}

void requireLinked(ztSTATUS status, const std::string& complaint, const std::string& details) {
    if (complaint.starts_with("after "))
        throw Verdict{Outcome::Wrong,
                      "the checker complains " + complaint.substr(0, complaint.find(':')),
                      complaint};
    if (status != ztSTATUS_OK)
        throw Verdict{Outcome::Refused, frontend::reasonFor(status), details};
}

Image& imageOf(const Bindings& bindings, const std::string& uniform) {
    const auto set = bindings.uniforms.find(uniform);
    const uint32_t unit = set == bindings.uniforms.end() ? 0 : set->second.at(0);
    if (!bindings.images.contains(unit)) notTranslated(kUnfilledResource, uniform);
    return *bindings.images.at(unit);
}

}  // namespace conform
