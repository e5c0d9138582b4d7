// The variables that a debugger sees at a line, and the pieces of them that may have a place each.
#pragma once

#include <algorithm>
#include <bit>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "nur/code/questions.h"
#include "profile/debuginfo/debuginfo.h"

namespace tzc {

// Of the scopes that hold the line, an inner one hides what the outer ones have.
inline std::map<std::string, const TZC_DIE*> variablesAt(const TZC_DI_CONTEXT* info,
                                                         uint32_t line) {
    std::map<std::string, const TZC_DIE*> variables;
    const TZC_DIE* scope = tzcDIGetDIE(info, info->cuDie);
    while (scope) {
        const TZC_DIE* inner = nullptr;
        std::set<std::string> own;
        for (const TZC_DIE* entry = tzcDIGetDIE(info, scope->firstChild); entry;
             entry = tzcDIGetDIE(info, entry->nextSibling)) {
            if (isVariable(*entry)) {
                const char* name = tzcDIGetString(info, entry->name);
                if (own.insert(name).second) variables[name] = entry;
            } else if (!inner && isScope(*entry) && entry->line <= line && line <= entry->endLine) {
                inner = entry;
            }
        }
        scope = inner;
    }
    return variables;
}

// A component of a variable's register, or a member of a block. Places are told of locations,
// which may have several.
struct VariablePart {
    TZC_DI_SW_LOCATION source;
    size_t location;
    uint32_t index;  // in it
    uint32_t channel;
    bool isFloat;
    uint32_t component() const { return NUR_CHANNEL_COUNT * (source.regFirst + index) + channel; }
};
inline std::vector<VariablePart> partsOf(const TZC_DI_CONTEXT* info, const TZC_DIE& variable) {
    std::vector<VariablePart> parts;
    size_t count = 0;
    const auto add = [&](const TZC_DIE& owner) {
        const size_t first = parts.size();
        const bool isFloat = typeInfo(owner.typeWord1).flags & NUR_BUILTIN_FLOAT;
        for (const TZC_DI_SW_LOCATION& location : softwareLocations(info, owner)) {
            const uint32_t last = location.isRegister ? location.regLast : location.regFirst;
            const uint32_t channels = location.isRegister ? location.channelMask : 1;
            for (uint32_t reg = location.regFirst; reg <= last; ++reg)
                for (const uint32_t channel : Channels(channels))
                    parts.push_back({location, count, reg - location.regFirst, channel, isFloat});
            ++count;
        }
        std::ranges::stable_sort(parts.begin() + first, parts.end(), {}, &VariablePart::component);
    };
    if (variable.typeWord0) {
        add(variable);
        return parts;
    }
    for (const TZC_DIE* member = tzcDIGetDIE(info, variable.firstChild); member;
         member = tzcDIGetDIE(info, member->nextSibling))
        add(*member);
    return parts;
}

// As many channels as the location has components hold these in their order, fewer those of the
// same name.
inline uint32_t channelOf(const VariablePart& told, const TZC_DI_VARIABLE_LOCATION& place) {
    const uint32_t components = told.source.channelMask;
    if (std::popcount(place.channelMask) != std::popcount(components)) return told.channel;
    uint32_t mask = place.channelMask;
    for (uint32_t before = components & ((1u << told.channel) - 1); before; before &= before - 1)
        mask &= mask - 1;
    return std::countr_zero(mask);
}

}  // namespace tzc
