// Small stages for the tests of the linker.
#pragma once

#include <string>
#include <vector>

// `head` is the client and the stage, and what the stage says of itself.
inline std::string stageText(const std::string& head, const std::string& declarations,
                             const std::string& code) {
    // Only Vulkan leaves it to the compiler to give the variables their registers.
    const std::string level = head.starts_with("VK") ? "\n" : "\nlevel 2\n";
    return head + level + declarations + "\nfunction @main(void)() {\n" + code + "\nRET\n}\n";
}

// From the attribute `place` to the position, and whatever else.
inline std::string vertexText(const std::string& declarations = "", const std::string& code = "",
                              const std::string& client = "VK") {
    return stageText(client + ":vertex",
                     "vec4 in layout(location=0) place;\nvec4 out gl_Position;\n" + declarations,
                     "MOV gl_Position, place\n" + code);
}

// The code writes `color`.
inline std::string fragmentText(const std::string& declarations = "",
                                const std::string& code = "MOV color, vec4(1.0, 2.0, 3.0, 4.0)",
                                const std::string& client = "VK") {
    return stageText(client + ":fragment", declarations + "\nvec4 out layout(location=0) color;",
                     code);
}

// A line for each number below `count`, which stands in place of every '#'.
inline std::string numbered(uint32_t count, const std::string& line) {
    std::string text;
    for (uint32_t i = 0; i < count; ++i) {
        for (const char c : line + "\n") text += c == '#' ? std::to_string(i) : std::string(1, c);
    }
    return text;
}

// Both stages hold so many values at once that they spill with kFewRegisters.
inline constexpr const char* kFewRegisters = "-RA:regs:8 -IS:off";
inline std::vector<std::string> crowdedPair() {
    const std::string values = numbered(12, "vec4 global t#;") + "vec4 global t;";
    const auto code = [](const std::string& from, const std::string& to) {
        return "MOV t, " + from + "\n" +
               numbered(12, "MAD t, t.yzwx, 0.5, " + from + "\nMUL t#, t, t.zwxy") +
               numbered(12, "MAD t, t, 0.5, t#") + "MOV " + to + ", t";
    };
    return {vertexText(values + "vec4 out layout(location=0) flat v;", code("place", "v")),
            fragmentText(values + "vec4 in layout(location=0) flat v;", code("v", "color"))};
}
