// Where a debugger is told that variables are.
#pragma once

#include "bed/machine/machine.h"
#include "bed/program/debugger.h"

// The four words of a register, or of the memory that stands for it.
inline std::vector<uint32_t> wordsAt(const TZC_DI_VARIABLE_LOCATION& place, const McMachine& thread,
                                     const McMachine& group) {
    if (place.isRegister) {
        const McChannels& reg = thread.temps.at(place.regFirst);
        return {reg.begin(), reg.end()};
    }
    const uint32_t start = thread.temps.at(place.regFirst)[0] + place.offsetStart;
    const auto& [first, words] = *std::prev(group.memory.upper_bound(start));
    const auto at = words.begin() + (start - first) / 4;
    return {at, at + 4};
}

inline bool isFound(const std::vector<TZC_DI_VARIABLE_LOCATION>& places) {
    return std::ranges::any_of(places,
                               [](const auto& place) { return place.regFirst != TZC_DI_NONE; });
}

inline bool isEverFound(const TZC_DI_CONTEXT& info, const char* name) {
    for (uint32_t pc = 0; pc < info.lineCount; ++pc)
        if (isFound(placesOf(&info, pc, name))) return true;
    return false;
}
