// What somebody who works on the library may ask of its passes, by chance and the same for each
// number. Whatever is switched off, code has to compute what it did.
#pragma once

#include <algorithm>
#include <random>
#include <string>

#include "bed/chip.h"
#include "tzc/options.h"

// As in TZC_OPTION.
inline std::string anyPassSettings(uint32_t number) {
    struct Item {
        const char* key;
        uint32_t limit;  // and each number below it
    };
    // The limit is itself a possible value, so threshold gets 0 to 8. Numbers are drawn in the
    // order of this table, so a new or moved row also changes what a seed gives for the rows
    // behind it.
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
    // The standard fixes the sequence of this generator, and plain remainders are taken of it
    // because the standard distributions may differ between libraries.
    std::mt19937 random(number);
    std::string text;
    for (const auto& [pass, items] : passes) {
        // About one pass in three gets into the text.
        if (random() % 3) continue;
        text += std::string("-") + pass;
        // Without the std::string this would compare two pointers and not the letters. RA is never
        // switched off, and draws no number for it.
        if (pass != std::string("RA") && random() % 3 == 0) text += ":off";
        // A pass that is off still draws its values, so that -PAOPT:off:threshold:5 can come out.
        for (const auto& [key, limit] : items)
            if (random() % 2)
                text += std::string(":") + key + ":" + std::to_string(random() % (limit + 1));
        text += ' ';
    }
    return text;
}

// For all that is compiled from then on.
inline void useAnySettings(uint32_t number) {
    setenv("TZC_OPTION", anyPassSettings(number).c_str(), true);

    // What legacy links ask for
    constexpr std::pair<uint32_t, uint32_t> kLimits[] = {
        {ztOPTION_PACK_VARYING, 2},        {ztOPTION_NO_IMMEDIATE, 1},
        {ztOPTION_INSERT_NOP_MUL, 1},      {ztOPTION_INSERT_NOP_MULLO, 1},
        {ztOPTION_INSERT_NOP_DP3, 1},      {ztOPTION_INSERT_NOP_DP4, 1},
        {ztOPTION_SPLIT_MAD, 1},           {ztOPTION_SPLIT_VEC_MUL, 1},
        {ztOPTION_SPLIT_VEC_MULLO, 1},     {ztOPTION_SPLIT_VEC_DP3, 1},
        {ztOPTION_SPLIT_VEC_DP4, 1},       {ztOPTION_PATCH_TEXLD_INTERVAL, 4},
        {ztOPTION_PATCH_TEXLD_REPEATS, 2}, {ztOPTION_FOLD_LTC, 1},
        {ztOPTION_INLINE_LEVEL, 4},        {ztOPTION_UPLOAD_UBO, 1},
        {ztOPTION_CREATE_DEFAULT_UBO, 1},  {ztOPTION_PACK_REGISTERS, 1},
    };
    uint32_t* words = ztGetOptimizerOption();
    // Copied at the first call only, before anything below is written, so that later calls start
    // from these values and not from what the last number left.
    static const std::vector<uint32_t> usual(words, words + ztOPTION_WORD_COUNT);
    std::mt19937 random(number);
    for (const auto& [word, limit] : kLimits)
        words[word] = random() % 4 ? usual[word] : random() % (limit + 1);
    // Reads the words as they are when it is called, so the loop above has to be done.
    const auto any = [&](std::initializer_list<uint32_t> options) {
        return std::ranges::any_of(options, [&](uint32_t word) { return words[word] != 0; });
    };
    words[ztOPTION_INSERT_NOP] = any({ztOPTION_INSERT_NOP_MUL, ztOPTION_INSERT_NOP_MULLO,
                                      ztOPTION_INSERT_NOP_DP3, ztOPTION_INSERT_NOP_DP4});
    words[ztOPTION_SPLIT_VEC] = any({ztOPTION_SPLIT_VEC_MUL, ztOPTION_SPLIT_VEC_MULLO,
                                     ztOPTION_SPLIT_VEC_DP3, ztOPTION_SPLIT_VEC_DP4});
    // Has to come after the two words above, which it reads: INSERT_NOP_DP3 alone sets INSERT_NOP,
    // and that sets this one.
    words[ztOPTION_CODE_PATCH] = any({ztOPTION_INSERT_NOP, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_MAD,
                                      ztOPTION_PATCH_TEXLD_INTERVAL});
    forgetLibraries();
}
