/*
 * Reads a text from left to right for parsers that ask for one token at a time. One position is
 * the whole state: what is taken moves it forward, and most calls first skip blanks and comments
 * from there, even when they then find nothing. The calls that end in Here look at the very next
 * character instead. Errors are thrown with the line that the position has reached, so fail() has
 * to be called before it moves on.
 */
#include "bed/text_scanner.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

// The cast is needed because isalnum() is undefined for a negative char. Dots and signs are no
// part of a word.
static bool isWordChar(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '#' || c == '$';
}

static bool isDigit(char c) {
    return std::isdigit(static_cast<unsigned char>(c));
}

void TextScanner::fail(const std::string& what) const {
    // Lines are counted only here, from the line ends before the position, so that moveTo() needs
    // no bookkeeping.
    const auto before = text_.substr(0, position_);
    throw TextError{1 + static_cast<size_t>(std::count(before.begin(), before.end(), '\n')), what};
}

void TextScanner::skipBlanks(bool overLineEnds) {
    while (position_ < text_.size()) {
        const std::string_view rest = text_.substr(position_);
        const char c = rest[0];
        if (rest.starts_with("/*")) {
            const size_t end = rest.find("*/");
            if (end == rest.npos) fail("a comment does not end");
            position_ += end + 2;
        } else if (rest.starts_with("//")) {
            // Stops in front of the line end, which moreInLine() still has to see. In the last
            // line there may be none, and then the rest is taken.
            position_ += std::min(rest.find('\n'), rest.size());
        } else if (c == '\n' ? overLineEnds : std::isspace(static_cast<unsigned char>(c))) {
            ++position_;
        } else {
            break;
        }
    }
}

bool TextScanner::atEnd() {
    skipBlanks(true);
    return position_ == text_.size();
}

bool TextScanner::moreInLine() {
    skipBlanks(false);
    return position_ < text_.size() && text_[position_] != '\n';
}

// The token must not be empty, since its last letter is looked at. "add" is refused in front of
// "address" and the position stays, while "(" is taken whatever follows.
bool TextScanner::acceptHere(std::string_view token) {
    const std::string_view rest = text_.substr(position_);
    if (!rest.starts_with(token)) return false;
    const bool goesOn =
        isWordChar(token.back()) && rest.size() > token.size() && isWordChar(rest[token.size()]);
    if (goesOn) return false;
    position_ += token.size();
    return true;
}

bool TextScanner::accept(std::string_view token) {
    skipBlanks(true);
    return acceptHere(token);
}

void TextScanner::expect(std::string_view token) {
    if (!accept(token)) fail("expected '" + std::string(token) + "'");
}

char TextScanner::peek() {
    skipBlanks(true);
    return peekHere();
}

std::string TextScanner::word() {
    skipBlanks(true);
    const size_t start = position_;
    while (isWordChar(peekHere())) ++position_;
    return std::string(text_.substr(start, position_ - start));
}

std::string TextScanner::peekWord() {
    // Taken before word() skips blanks, so these are in front of the position again afterwards.
    const size_t start = position_;
    std::string result = word();
    position_ = start;
    return result;
}

std::string TextScanner::dottedName() {
    if (accept("\"")) {
        // Quotes know no escapes, and the name may be empty or run over line ends.
        const size_t end = text_.find('"', position_);
        if (end == text_.npos) fail("a name in quotes does not end");
        std::string name(text_.substr(position_, end - position_));
        position_ = end + 1;
        return name;
    }
    std::string name = word();
    // A dot is taken only with a word character right behind it: "a.b" is one name, but of "a. b"
    // only "a" is taken.
    while (!name.empty() && peekHere() == '.' && position_ + 1 < text_.size() &&
           isWordChar(text_[position_ + 1])) {
        ++position_;
        name += "." + word();
    }
    if (name.empty()) fail("expected a name");
    return name;
}

bool TextScanner::atNumber() {
    skipBlanks(true);
    // 1 with a minus, which counts only if a digit follows at once.
    const size_t sign = peekHere() == '-';
    return position_ + sign < text_.size() && isDigit(text_[position_ + sign]);
}

TextNumber TextScanner::number() {
    if (!atNumber()) fail("expected a number");
    // Includes the minus, so that strtod() below sees it.
    const size_t start = position_;
    const bool isNegative = acceptHere("-");
    TextNumber result;
    if (text_.substr(position_).starts_with("0x")) {
        position_ += 2;
        const size_t digits = position_;
        while (std::isxdigit(static_cast<unsigned char>(peekHere()))) ++position_;
        const std::string text(text_.substr(digits, position_ - digits));
        // Hexadecimal numbers set only the integer; the value stays 0.
        result.integer = std::strtoull(text.c_str(), nullptr, 16);
        result.isUnsigned = true;
    } else {
        while (isDigit(peekHere())) ++position_;
        // A dot that no digit follows is the start of a modifier.
        if (peekHere() == '.' && position_ + 1 < text_.size() && isDigit(text_[position_ + 1])) {
            result.isFloat = true;
            ++position_;
            while (isDigit(peekHere())) ++position_;
        }
        if (peekHere() == 'e') {
            result.isFloat = true;
            ++position_;
            if (peekHere() == '-' || peekHere() == '+') ++position_;
            while (isDigit(peekHere())) ++position_;
        }
        const std::string text(text_.substr(start, position_ - start));
        result.value = std::strtod(text.c_str(), nullptr);
        // The integer is read without its minus and negated at the end. It stops at a dot: -2.5
        // gives the value -2.5 and the integer -2.
        const std::string digits = text.substr(isNegative);
        result.integer = std::strtoull(digits.c_str(), nullptr, 10);
        if (peekHere() == 'u') {
            result.isUnsigned = true;
            ++position_;
        }
    }
    // Unsigned arithmetic wraps, so -5 becomes 2 to the 64th less 5, whose low 32 bits are -5 as
    // well.
    if (isNegative) result.integer = 0 - result.integer;
    // Refuses "5abc". In "5.x" the dot stays for the caller.
    if (isWordChar(peekHere())) fail("a number goes on with letters");
    return result;
}

uint32_t TextScanner::hexDigits() {
    const std::string digits = word();
    char* end = nullptr;
    const auto value = static_cast<uint32_t>(std::strtoul(digits.c_str(), &end, 16));
    // The whole word has to be digits, or strtoul() stops before its end.
    if (digits.empty() || *end) fail("expected hexadecimal digits");
    return value;
}

void TextScanner::skipBlock(char open, char close) {
    expect(std::string(1, open));
    for (int depth = 1; depth;) {
        // Also skips comments, so that brackets in them do not count.
        if (atEnd()) fail(std::string("a '") + open + "' is never closed");
        // A quoted name is taken whole for the same reason.
        if (peekHere() == '"') {
            dottedName();
            continue;
        }
        depth += peekHere() == open;
        depth -= peekHere() == close;
        ++position_;
    }
}
