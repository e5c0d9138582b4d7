/* A third of a small shader's file are the names of the built-in types, which must be there as they
 * are. The fuzzer's inputs have a mark in their place, so that it changes what can vary. */
#pragma once

#include <string>
#include <string_view>

#include "nur/driver_shader.h"
#include "nur/symbol/builtin_names.h"

constexpr std::string_view kNamesMark = "NAMES";

inline std::string builtinTypeNames() {
    const DriverShader shader = createShader();
    const TZC_BLOCK_TABLE& strings = shader->stringTable;
    const auto* text = reinterpret_cast<const char*>(strings.blocks[0]);
    return std::string(text + NUR_NAME_UPPER_BOUND, text + strings.usedBytes);
}

inline void replaceFirst(std::string& file, std::string_view from, std::string_view to) {
    const size_t at = file.find(from);
    if (at != std::string::npos) file.replace(at, from.size(), to);
}
