// All that a developer may ask the library to say about a compile.
#pragma once

#include <string>
#include <string_view>

#include "pass/options/table.h"

// TZC_OPTION for all traces of all passes: what each finds, does and refuses.
inline std::string allTraces() {
    std::string text;
    for (const tzc::OptionName& pass : tzc::kOptionNames) {
        for (const tzc::OptionField& field : tzc::optionKind(pass.kind).fields) {
            if (field.key != std::string_view("trace:")) continue;
            text += pass.name;
            if (text.back() != ':') text += ':';
            text += "trace:0xffffffff ";
        }
    }
    return text;
}
