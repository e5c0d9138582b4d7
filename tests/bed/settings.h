// What somebody who works on the library may ask of its passes.
#pragma once

#include <random>
#include <string>

// A TZC_OPTION of chance, the same for each number. Whatever it switches off, code has to compute
// what it did.
inline std::string anySettings(uint32_t number) {
    struct Item {
        const char* key;
        uint32_t limit;  // and each number below it
    };
    const std::pair<const char*, std::vector<Item>> passes[] = {
        {"SCPP", {}},
        {"PAOPT", {{"threshold", 8}}},
        {"LOOP", {{"opts", 7}, {"tof", 64}, {"fuf", 64}, {"puf", 4}, {"licm", 100}}},
        {"CFO0", {{"opts", 1}}},
        {"CFO1", {{"opts", 1}}},
        {"DUBO", {{"heuristics", 63}, {"const_reg_reservation", 100}, {"opt", 2}}},
        {"IL", {{"heuristics", 3}, {"level", 4}}},
        {"SCL", {}},
        {"PH", {{"opts", 0x7ff}, {"modifiers", 15}}},
        {"SIMP", {}},
        {"IS0", {{"algorithm", 1}, {"fw_heuristics", 0x3fff}, {"texld_cycles", 100}}},
        {"IS1", {{"algorithm", 1}, {"bw_heuristics", 3}, {"memld_cycles", 100}}},
        {"RA", {{"regs", 64}, {"wm", 16}, {"bubble", 8}}},
        {"CPP0", {{"opts", 3}}},
        {"CPP1", {{"opts", 3}}},
        {"CPF", {}},
        {"VEC", {}},
        {"LCSE", {{"opts", 7}}},
        {"DCE0", {{"opts", 1}}},
        {"DCE1", {{"opts", 1}}},
        {"FCP", {{"opts", 4}}},
    };
    std::mt19937 random(number);
    std::string text;
    for (const auto& [pass, items] : passes) {
        if (random() % 3) continue;
        text += std::string("-") + pass;
        if (pass != std::string("RA") && random() % 3 == 0) text += ":off";
        for (const auto& [key, limit] : items)
            if (random() % 2)
                text += std::string(":") + key + ":" + std::to_string(random() % (limit + 1));
        text += ' ';
    }
    return text;
}
