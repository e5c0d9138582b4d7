// What a refused request must say on the console: one line, with its status and a reason.
#pragma once

#include <algorithm>
#include <regex>
#include <string>

#include "bed/seeds.h"
#include "tzc/base.h"

// Empty when the text is as it must be. `reason` is a regular expression; who succeeds reports no
// error.
inline std::string faultOfReport(const std::string& console, ztSTATUS status,
                                 const std::string& reason) {
    const std::regex anyError(" Error -?[0-9]+: ");
    const auto count =
        std::distance(std::sregex_iterator(console.begin(), console.end(), anyError), {});
    const std::regex wanted(" Error " + std::to_string(status) + ": .*" + reason);
    const bool isRight =
        status == ztSTATUS_OK ? count == 0 : count == 1 && std::regex_search(console, wanted);
    return isRight ? "" : "status " + std::to_string(status) + ", said: " + console;
}

// Whether a random program was refused because the chip has no room for it. The usual seeds draw
// none like that.
inline bool isTooMuch(const std::string& console) {
    constexpr ztSTATUS kLimits[] = {ztSTATUS_NOT_FOUND,          ztSTATUS_OUT_OF_RESOURCES,
                                    ztSTATUS_TOO_MANY_INPUTS,    ztSTATUS_LIMIT_EXCEEDED,
                                    ztSTATUS_VERTEX_BUFFER_FULL, ztSTATUS_TOO_MANY_INSTRUCTIONS,
                                    ztSTATUS_TOO_MANY_OUTPUTS,   ztSTATUS_TOO_MANY_VARYINGS};
    return !areSeedsUsual() && std::ranges::any_of(kLimits, [&](ztSTATUS status) {
        return console.find(" Error " + std::to_string(status) + ": ") != console.npos;
    });
}
