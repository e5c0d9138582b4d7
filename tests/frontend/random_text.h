// What writers of random sources have in common. They fill in forms, from left to right: each @ and
// a letter stands for a random piece.
#pragma once

#include <random>
#include <string>
#include <string_view>

class TextWriter {
  protected:
    explicit TextWriter(uint32_t seed) : random_(seed) {}
    ~TextWriter() = default;

    virtual std::string piece(char letter) = 0;

    std::string fill(std::string_view form) {
        std::string text;
        for (size_t at = 0; at < form.size(); ++at)
            text += form[at] == '@' ? piece(form[++at]) : std::string(1, form[at]);
        return text;
    }
    uint32_t below(uint32_t count) { return random_() % count; }
    template <class All>
    auto oneOf(const All& all) {
        return std::data(all)[below(std::size(all))];
    }
    const char* oneOf(std::initializer_list<const char*> all) {
        return all.begin()[below(all.size())];
    }
    // One that holds others only while it lies not too deep in them.
    std::string expression(std::initializer_list<const char*> leaves,
                           std::initializer_list<const char*> others) {
        const bool isLeaf = ++depth_ > 3 || below(5) < 2;
        const std::string text = fill(oneOf(isLeaf ? leaves : others));
        --depth_;
        wasLeaf_ = isLeaf;
        return text;
    }
    // Of the last expression, whether it is one by itself, and holds no others.
    bool isOutermost() const { return !depth_; }
    bool wasLeaf() const { return wasLeaf_; }

    // A vector of numbers that nothing else depends on, and that differ from round to round. The
    // text has to declare them, and to count the rounds of loops and the calls.
    std::string chance() {
        return "chances[rounds + " + std::to_string(chanceCount_++ % kChances) + " & " +
               std::to_string(kChances - 1) + "]";
    }
    static std::string chancesDeclared() {
        return "layout(std140) uniform Chances { ivec4 chances[" + std::to_string(kChances) +
               "]; };\nint rounds;\n";
    }

    std::mt19937 random_;

  private:
    static constexpr uint32_t kChances = 32;
    uint32_t depth_ = 0, chanceCount_ = 0;
    bool wasLeaf_ = false;
};
