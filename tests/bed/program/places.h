// What a Vulkan driver learns from a program's profile about the constant registers of one stage.
#pragma once

#include "tzc/program_profile.h"

// Whether a private entry names the descriptor with this ordinal as its own.
template <class Entry>
bool belongsTo(const Entry& entry, uint32_t ordinal) {
    return entry.data && !entry.dataIsBorrowed &&
           *static_cast<const uint32_t*>(entry.data) == ordinal;
}

class ConstantPlaces {
  public:
    ConstantPlaces(const TZC_PROGRAM_EXECUTABLE_PROFILE& pep, uint32_t stage)
        : pep_(pep), stage_(stage) {}

    // The registers that get the value of a uniform. Throws an McError when no table names them,
    // but for what the linker puts into the states itself: that is null.
    const TZC_CONST_HW_LOCATION* of(const NUR_Symbol* uniform) const;

  private:
    const TZC_CONST_HW_LOCATION* ofPushConstants(const NUR_Symbol* address) const;
    const TZC_CONST_HW_LOCATION* ofPushedValue(const NUR_Symbol* uniform) const;
    const TZC_CONST_HW_LOCATION* ofBinding(const NUR_Symbol* resource) const;
    const TZC_CONST_HW_LOCATION* ofCompanion(const NUR_Symbol* image,
                                             const NUR_Symbol* companion) const;
    const TZC_CONST_HW_LOCATION* ofPrivate(const NUR_Symbol* uniform) const;

    const TZC_PROGRAM_EXECUTABLE_PROFILE& pep_;
    uint32_t stage_;
    mutable TZC_CONST_HW_LOCATION pushed_ = {};
};
