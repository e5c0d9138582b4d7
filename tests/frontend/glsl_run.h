// GLSL in a test: translated, checked, and run both as the front end built it and as machine code.
#pragma once

#include <gmock/gmock.h>
#include <bit>

#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "frontend.h"

inline frontend::Shader translated(frontend::Stage stage, const std::string& text) {
    const std::string version = text.starts_with("#version") ? "" : "#version 450\n";
    const frontend::Source source = {stage, version + text};
    frontend::Shader shader = frontend::translate(frontend::compileGlsl({&source, 1}).at(0));
    EXPECT_THAT(checkShader(shader.nur.get()), testing::IsEmpty());
    return shader;
}

inline void expectFloats(const std::vector<EvalWord>& words, const std::vector<float>& expected) {
    for (size_t i = 0; i < expected.size(); ++i) {
        EXPECT_TRUE(words.at(i).isDefined) << i;
        EXPECT_NEAR(words.at(i).asFloat(), expected[i], 1e-4 * (1 + std::abs(expected[i]))) << i;
    }
}

inline void expectInts(const std::vector<EvalWord>& words, const std::vector<int32_t>& expected) {
    for (size_t i = 0; i < expected.size(); ++i) {
        EXPECT_TRUE(words.at(i).isDefined) << i;
        EXPECT_EQ(words.at(i).asInt(), expected[i]) << i;
    }
}

// What the evaluator makes of it; its machine code must give the same.
inline EvalResult runBothWays(const frontend::Shader& shader, const EvalInput& input,
                              const char* chip = "reference") {
    const EvalResult result = evaluate(shader.nur.get(), input);
    EXPECT_EQ(result.error, "") << dumpShader(shader.nur.get());
    EXPECT_EQ(compilesRight(shader.nur.get(), {.chip = useChip(chip), .input = input, .runs = 1}),
              "");
    return result;
}

// Each word holds its own number, as a float.
inline std::vector<uint32_t> numberedWords(uint32_t count, uint32_t first = 0) {
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < count; ++i) words.push_back(std::bit_cast<uint32_t>(float(first + i)));
    return words;
}
