// GLSL in a test, through the legacy door: as the front end built it, and linked down each road.
#pragma once

#include <gmock/gmock.h>

#include "bed/legacy/checker.h"
#include "bed/legacy/program.h"
#include "legacy.h"

struct ChipAndLevel {
    const char* chip;
    uint32_t level;
};
inline constexpr ChipAndLevel kChipsAndLevels[] = {
    {"unified", ztNURCG_NUR},
    {"small", ztNURCG_LEGACY},
    {"full", ztNURCG_LEGACY},
    {"full", ztNURCG_FULL_LINKER},
};

inline void addGlsl(LegacyProgram& program, std::vector<frontend::Source> sources) {
    frontend::legacy::installCompilers();
    for (frontend::Source& source : sources)
        if (!source.text.starts_with("#version")) source.text.insert(0, "#version 450\n");
    for (frontend::legacy::ShaderPtr& shader : frontend::legacy::compile(sources)) {
        EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
        EXPECT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK);
        program.add(LegacyShaderPtr(shader.release()));
    }
}

// Runs one work group down each road, and gives the memory that it leaves to `check`. Several texts
// are objects of one shader.
template <class Check>
void computeOnEachRoad(const std::vector<std::string>& texts, const EvalInput& input, Check check,
                       std::span<const ChipAndLevel> roads = kChipsAndLevels,
                       bool mayNotFit = false, uint32_t changedFlags = 0) {
    for (const auto& [chip, level] : roads) {
        SCOPED_TRACE(testing::Message() << chip << " at level " << level);
        useChip(chip);
        const uint32_t flags = useLevel(level) ^ changedFlags;
        LegacyProgram program;
        std::vector<frontend::Source> sources;
        for (const std::string& text : texts) sources.push_back({frontend::Stage::Compute, text});
        addGlsl(program, sources);
        const ztSTATUS status = program.link(flags);
        // The legacy generator does not spill.
        const bool lacksRegisters = status == ztSTATUS_NOT_FOUND && level != ztNURCG_FULL_LINKER;
        if (mayNotFit && (status == ztSTATUS_TOO_MANY_INSTRUCTIONS || lacksRegisters)) continue;
        ASSERT_EQ(status, ztSTATUS_OK) << program.listing();
        try {
            LegacyDriver driver(program, input);
            driver.hardware.runGroup({0, 0, 0});
            check(driver.memory());
        } catch (const McError& error) {
            ADD_FAILURE() << error.what;
        }
        ASSERT_FALSE(testing::Test::HasFailure()) << program.listing();
    }
}

template <class Check>
void computeOnEachRoad(const std::string& text, const EvalInput& input, Check check,
                       std::span<const ChipAndLevel> roads = kChipsAndLevels,
                       bool mayNotFit = false) {
    computeOnEachRoad(std::vector{text}, input, check, roads, mayNotFit);
}

// The blocks become what they have become through the other door.
inline void expectOnEachRoad(const std::string& text, const EvalInput& input,
                             const EvalResult& expected) {
    EvalResult ofBlocks;
    for (const auto& [name, words] : expected.memory)
        if (input.memory.contains(name)) ofBlocks.memory[name] = words;
    computeOnEachRoad(text, input, [&](const EvalValues& memory) {
        EXPECT_EQ(difference(ofBlocks, {.memory = memory}), "");
    });
}
