// Random control flow: the same for the same seed.
#pragma once

#include <random>
#include <string>

#include "analysis/flow_graphs.h"

// Code between labels, each piece ending in a random way, and calls of the other functions.
inline std::string randomCode(std::mt19937& random, int functionCount) {
    // From 0 to end - 1, so end must be at least 1. The standard fixes the numbers of mt19937 but
    // not those of its distributions, hence the plain remainder.
    const auto below = [&](int end) { return static_cast<int>(random() % end); };
    const int labelCount = 1 + below(9);
    // Any label of the same function, also an earlier one, so the code may loop without end.
    const auto label = [&] { return "L" + std::to_string(below(labelCount)); };
    std::string code;
    for (int i = 0; i < labelCount; ++i) {
        code += "LABEL L" + std::to_string(i) + ":\n";
        for (int insts = below(3); insts > 0; --insts) code += "NOP\n";
        if (below(4) == 0) code += "CALL @f" + std::to_string(below(functionCount)) + "\n";
        // A 4, and two in three of the 3s, end the piece without a jump, and control falls into
        // the next label.
        switch (below(5)) {
            case 0:
                code += "JMP " + label() + "\n";
                break;
            case 1:
            case 2:
                code += "JMPC.gt " + label() + ", i, 0\n";
                break;
            case 3:
                code += below(3) == 0 ? "RET\n" : "NOP\n";
                break;
        }
    }
    return code;
}

// Each function, main included, may call any of @f0 to @f2 that exists, itself too, so calls can
// be recursive.
inline std::string randomShader(uint32_t seed) {
    std::mt19937 random(seed);
    const int functionCount = 1 + static_cast<int>(random() % 3);
    std::string text = mainOf(randomCode(random, functionCount));
    for (int i = 0; i < functionCount; ++i) {
        text += "function @f" + std::to_string(i) + "(void)() {\n" +
                randomCode(random, functionCount) + "}\n";
    }
    return text;
}
