// What the printers of the text dump share.
#pragma once

#include <span>

#include "nur/views.h"
#include "support/dumper.h"

namespace tzc {

struct FlagText {
    uint32_t flag;
    const char* text;
};

inline void printText(TZC_DUMPER* dumper, const char* text) {
    tzcDumper_PrintStrSafe(dumper, "%s", text);
}

// The texts of the flags that are set, in the order of the list.
inline void printFlags(TZC_DUMPER* dumper, uint32_t flags, std::span<const FlagText> texts) {
    for (const auto& [flag, text] : texts) {
        if (flags & flag) printText(dumper, text);
    }
}

// At least up to the column; nothing when the text is already there.
inline void padToColumn(TZC_DUMPER* dumper, uint32_t column) {
    const size_t position = *dumper->positionPointer;
    if (position < column) {
        tzcDumper_PrintStrSafe(dumper, "%*s", static_cast<int>(column - position), "");
    }
}

inline constexpr uint32_t kTabStop = 4;

inline void padToNextTab(TZC_DUMPER* dumper) {
    const auto position = static_cast<uint32_t>(*dumper->positionPointer);
    padToColumn(dumper, (position / kTabStop + 1) * kTabStop);
}

const char* clientKindName(uint32_t clientKind);
const char* shaderKindName(uint32_t shaderKind);

// As they are printed, most with a blank of their own; null where nothing is.
const char* storageClassName(uint32_t storageClass);
const char* uniformKindName(uint32_t uniformKind);

const char* addressSpacePrefix(uint32_t addressSpace);
// "const ", "volatile " and what else is set.
void printQualifiers(TZC_DUMPER* dumper, uint32_t qualifier);

}  // namespace tzc
