// The pass options as data: what each record starts with and how TZC_OPTION names its fields.
#pragma once

#include <span>

#include "pass/options.h"
#include "tzc/driver_options.h"

namespace tzc {

enum OptionValue : uint8_t {
    OPTION_NUMBER,
    OPTION_ON_OFF,   // 1 or 0
    OPTION_PERCENT,  // kept as a fraction
};

struct OptionField {
    const char* key;  // with its colon
    OptionValue value;
    uint32_t standard;
    uint32_t TZC_PASS_OPTIONS::*number;  // null for a percentage
    float TZC_PASS_OPTIONS::*fraction;

    void store(TZC_PASS_OPTIONS* record, uint32_t given) const {
        if (value == OPTION_PERCENT) {
            record->*fraction = static_cast<float>(given) / 100;
        } else {
            record->*number = given;
        }
    }
};

enum OptionStart : uint8_t {
    OPTION_STARTS_OFF,
    OPTION_STARTS_ON,
    OPTION_STARTS_BY_LEVEL,  // on when the optimisation level is above 1
};

struct OptionKind {
    TZC_OPTION_KIND kind;
    TZC_PASS_OPTIONS* (*record)(TZC_OPTIONS* options, uint32_t instance);  // where it lies
    OptionStart start;
    bool hasSwitch;  // TZC_OPTION may say ":on" and ":off"
    uint32_t instanceCount;
    uint32_t instances[2];  // TZC_PASS_OPTIONS::instance of each; only the scheduler goes by it
    std::span<const OptionField> fields;
};

// Every kind in order, but for TZC_OPTION_NONE and TZC_OPTION_DUMP, which have no row.
extern const std::span<const OptionKind> kOptionKinds;
constexpr uint32_t rowOf(uint32_t kind) {
    return kind - (kind > TZC_OPTION_DUMP ? 2 : 1);
}
inline const OptionKind& optionKind(TZC_OPTION_KIND kind) {
    return kOptionKinds[rowOf(kind)];
}

// A name in TZC_OPTION and the records it speaks of. Only its first occurrence counts, also inside
// another name. A colon at its end is already the start of the first item.
struct OptionName {
    const char* name;
    TZC_OPTION_KIND kind;
    uint32_t firstInstance;
    uint32_t instanceCount;
};
// In the order in which they take effect.
extern const std::span<const OptionName> kOptionNames;

// A bit of the driver's option word switches these records on; the bit 32 places higher, off.
struct DriverSwitch {
    TZC_DRIVER_OPTION flag;
    TZC_OPTION_KIND kind;
    bool onlyFirstOn;  // the second record is only ever switched off
};
extern const std::span<const DriverSwitch> kDriverSwitches;

// Off when the code is to stay as it was written.
extern const std::span<const TZC_OPTION_KIND> kOptimizations;

}  // namespace tzc
