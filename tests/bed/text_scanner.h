// Reads words, names and numbers from a text, and knows the line it is in.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Thrown by fail().
struct TextError {
    size_t line;
    std::string what;
};

struct TextNumber {
    bool isFloat = false;
    bool isUnsigned = false;  // 5u, 0x5
    uint64_t integer = 0;     // in two's complement
    double value = 0;
};

// Blanks and comments are nothing. Line ends are no more, but for moreInLine().
class TextScanner {
  public:
    explicit TextScanner(std::string_view text) : text_(text) {}

    [[noreturn]] void fail(const std::string& what) const;

    size_t position() const { return position_; }
    void moveTo(size_t position) { position_ = position; }

    bool atEnd();
    bool moreInLine();

    // Whether the text goes on with the token, which then is taken. A token that ends with a letter
    // is not the start of a longer word.
    bool accept(std::string_view token);
    void expect(std::string_view token);
    // The same without blanks before it.
    bool acceptHere(std::string_view token);
    char peek();
    char peekHere() const { return position_ < text_.size() ? text_[position_] : '\0'; }

    // Letters, digits and _ # $; empty when there is none. peekWord() leaves it there.
    std::string word();
    std::string peekWord();
    // A word with dots in it, or anything in quotes.
    std::string dottedName();

    bool atNumber();
    TextNumber number();
    uint32_t hexDigits();

    // From an open bracket to behind the one that closes it.
    void skipBlock(char open, char close);

  private:
    void skipBlanks(bool overLineEnds);

    std::string_view text_;
    size_t position_ = 0;
};
