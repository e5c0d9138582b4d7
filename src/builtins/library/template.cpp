// Expands a template line by line. A directive's line has its variables replaced like any other,
// into a buffer that lives as long as its block is being expanded, so nothing is allocated.
#include "builtins/library/template.h"

#include <algorithm>
#include <optional>

#include "hep.h"
#include "support/try.h"

namespace tzc {
namespace {

using Text = std::string_view;

constexpr Text kMark = "//@";
constexpr Text kBlanks = " \t\r\n";
constexpr uint32_t kMaxDirectiveLength = 512;
constexpr uint32_t kMaxVariables = 96;
constexpr uint32_t kMaxTables = 64;

// A count past the end, such as the npos of a failed find, takes all that is left.
Text takeFront(Text& rest, size_t count) {
    const Text front(rest.data(), std::min(count, rest.size()));
    rest.remove_prefix(front.size());
    return front;
}

// Leaves `rest` as it was when it begins otherwise, so callers can go on to try something else.
bool takePrefix(Text& rest, Text prefix) {
    return rest.starts_with(prefix) && !takeFront(rest, prefix.size()).empty();
}

// The newline stays on the line. For a last line without one the count is one too many, which
// takeFront() cuts back.
Text takeLine(Text& rest) {
    return takeFront(rest, std::min(rest.find('\n'), rest.size()) + 1);
}

Text unindented(Text line) {
    takeFront(line, line.find_first_not_of(kBlanks));
    return line;
}

// Empty at the end.
Text takeWord(Text& rest) {
    rest = unindented(rest);
    return takeFront(rest, rest.find_first_of(kBlanks));
}

// The word behind the mark, which is taken off the line; empty for other lines and for rows.
Text takeDirective(Text& line) {
    Text rest = unindented(line);
    if (!takePrefix(rest, kMark)) return {};
    const Text word = takeFront(rest, rest.find_first_of(kBlanks));
    // A row such as "//@  int 31" also gives an empty word, but by then its mark is gone from the
    // line.
    line = rest;
    return word;
}

struct Block {
    Text body;
    Text otherwise;  // behind "else"
};

// Takes the lines up to the "end" that belongs to the line in front of `rest`. Both parts are views
// of the text, and grow line by line.
bool takeBlock(Text& rest, Block& block) {
    Text* part = &block.body;
    *part = {rest.data(), 0};
    // `depth` counts the nested blocks that are still open. Behind an "if", the lines "for",
    // "end", "end" take it from 0 to 1 and back to 0, and the second "end" returns.
    for (uint32_t depth = 0; !rest.empty();) {
        Text line = takeLine(rest);
        const Text directive = takeDirective(line);
        if (directive == "for" || directive == "if" || directive == "table") ++depth;
        if (directive == "end" && !depth--) return true;
        if (directive == "else" && !depth) {
            // The new part starts behind the "else" line, which so lies in neither part. The
            // closing "end" returns before a part can grow over it.
            part = &block.otherwise;
            *part = {rest.data(), 0};
        }
        *part = {part->data(), rest.data()};
    }
    return false;
}

// Counts what it is given, and keeps what fits.
struct Sink {
    void put(Text text) {
        // Once a piece does not fit, `length` is beyond `room` and nothing later is copied, so the
        // buffer never gets text with a gap in it.
        if (length + text.size() <= room) std::copy(text.begin(), text.end(), buffer + length);
        length += text.size();
    }

    char* buffer;
    size_t room;
    size_t length = 0;
};

class Expander {
  public:
    Expander(std::span<const TextFile> files, Sink& out) : files_(files), out_(out) {}

    // Keeps views, not characters: what they point to must live as long as the variable.
    bool define(Text name, Text value) {
        if (variableCount_ == kMaxVariables) return false;
        variables_[variableCount_++] = {name, value == "-" ? "" : value};
        return true;
    }

    // The file is expanded in place. It sees the variables of this point, and the tables it
    // declares stay known behind the include.
    bool include(Text name) {
        const auto file = std::ranges::find(files_, name, &TextFile::name);
        return file != files_.end() && expand(file->text);
    }

    Text faultyLine() const { return faultyLine_; }

  private:
    struct Table {
        Text name, columns, rows;
    };

    bool expand(Text rest) {
        while (!rest.empty()) {
            const Text line = takeLine(rest);
            if (expandLine(line, rest)) continue;
            // The innermost expand() fails first and names the line; the outer ones leave it.
            if (faultyLine_.empty()) faultyLine_ = line;
            return false;
        }
        return true;
    }

    bool expandLine(Text line, Text& rest) {
        // Asked before takeDirective(), which takes the mark off a row and would hide that it is a
        // comment.
        const bool isComment = unindented(line).starts_with("//");
        const Text directive = takeDirective(line);
        if (directive.empty()) return isComment || substitute(line, out_);

        // The values of a "for" point into this buffer. That works because the body is expanded
        // before this call returns, and expandWith() has dropped the variables by then.
        char buffer[kMaxDirectiveLength];
        Sink replaced = {buffer, sizeof buffer};
        if (!substitute(line, replaced) || replaced.length > replaced.room) return false;
        Text words(buffer, replaced.length);
        if (directive == "include") return include(takeWord(words));
        Block block;
        // Moves `rest` behind the "end", so the loop in expand() goes on after the block.
        if (!takeBlock(rest, block)) return false;
        if (directive == "if") {
            const std::optional<bool> hold = holdAll(words);
            // The part that is not chosen is not expanded, so an unknown variable in it is no
            // fault. A missing "else" leaves an empty part, which expands to nothing.
            return hold && expand(*hold ? block.body : block.otherwise);
        }
        if (directive == "for") return repeat(words, block.body);
        // A stray "end" or "else" or an unknown word fails here, if takeBlock() has not failed
        // before.
        if (directive != "table" || tableCount_ == kMaxTables) return false;
        // What is read later cannot lie in the buffer, so its variables are left as they are.
        const Text name = takeWord(line);
        tables_[tableCount_++] = {name, line, block.body};
        return true;
    }

    bool substitute(Text rest, Sink& out) const {
        while (true) {
            out.put(takeFront(rest, rest.find('$')));
            if (!takePrefix(rest, "$")) return true;
            const bool hasBraces = takePrefix(rest, "{");
            // The first other character ends the name: with T as vec2, "$T_x" gives "vec2_x".
            const Text name = takeFront(rest, rest.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ"));
            if (hasBraces && !takePrefix(rest, "}")) return false;
            // Searched from the newest, so a loop's variable hides an outer one of the same name.
            uint32_t above = variableCount_;
            while (above && variables_[above - 1].name != name) --above;
            if (!above) return false;
            out.put(variables_[above - 1].value);
        }
    }

    static std::optional<bool> holdAll(Text words) {
        bool hold = true;
        do {
            const std::optional<bool> isHeld = holds(takeFront(words, words.find("&&")));
            if (!isHeld) return {};
            // There is no early exit when one is false, so a malformed relation behind it is still
            // a fault.
            hold &= *isHeld;
        } while (takePrefix(words, "&&"));
        return hold;
    }

    // Nothing when the relation is none. An empty value has left no word.
    static std::optional<bool> holds(Text words) {
        Text value = takeWord(words);
        const bool isEmpty = value == "==" || value == "!=";
        // With A empty, "$A == int" arrives as "== int", so the first word is already the
        // relation.
        const Text relation = isEmpty ? value : takeWord(words);
        if (relation.empty()) {
            const bool isNegated = takePrefix(value, "!");
            // With ON as 0, "!$ON" arrives as "!0": off and negated, so it holds. "!1" does not.
            return (value.empty() || value == "0") == isNegated;
        }
        if (relation != "==" && relation != "!=") return {};
        bool isListed = false;
        for (Text word; !(word = takeWord(words)).empty();)
            isListed |= word == (isEmpty ? "-" : value);
        return isListed == (relation == "==");
    }

    bool repeat(Text words, Text body) {
        const Text name = takeWord(words);
        if (takeWord(words) == "in") {
            for (Text value; !(value = takeWord(words)).empty();)
                if (!expandWith(name, value, body)) return false;
            return true;
        }
        // Of two tables with one name the first is found. One that has not been expanded yet is
        // unknown, which is a fault.
        const Table* table = std::ranges::find(tables_, tables_ + tableCount_, name, &Table::name);
        if (table == tables_ + tableCount_) return false;
        for (Text rows = table->rows; !rows.empty();) {
            Text row = unindented(takeLine(rows));
            // Lines without the mark are passed over, so blank lines and plain comments may stand
            // between rows.
            if (takePrefix(row, kMark) && !expandWith(table->columns, row, body)) return false;
        }
        return true;
    }

    bool expandWith(Text names, Text values, Text body) {
        const uint32_t outerCount = variableCount_;
        for (Text name; !(name = takeWord(names)).empty();) {
            const Text value = takeWord(values);
            // Names and values must pair up: for the columns T and BITS "int 31" fits, while "int"
            // fails here and "int 31 x" fails below.
            if (value.empty() || !define(name, value)) return false;
        }
        if (!takeWord(values).empty() || !expand(body)) return false;
        // A failure skips this, as it ends the whole expansion anyway.
        variableCount_ = outerCount;
        return true;
    }

    std::span<const TextFile> files_;
    Sink& out_;
    TextVariable variables_[kMaxVariables];
    uint32_t variableCount_ = 0;
    Table tables_[kMaxTables];
    uint32_t tableCount_ = 0;
    Text faultyLine_;
};

}  // namespace

ztSTATUS expandTemplate(std::span<const TextFile> files, std::string_view name,
                        std::span<const TextVariable> variables, char* buffer, uint32_t* length) {
    // Without a buffer the room is 0 and text is only counted. With one the room is unlimited, so
    // the caller must have counted first.
    Sink out = {buffer, buffer ? SIZE_MAX : 0};
    Expander expander(files, out);
    const auto define = [&](const TextVariable& v) { return expander.define(v.name, v.value); };
    if (!std::ranges::all_of(variables, define) || !expander.include(name)) {
        const Text line = expander.faultyLine().empty() ? "(the file)" : expander.faultyLine();
        ztoOS_Print("Cannot expand the library text %.*s: %.*s", static_cast<int>(name.size()),
                    name.data(), static_cast<int>(line.size()), line.data());
        // *length is not set on this path, and the buffer may already hold part of the text.
        return ztSTATUS_INVALID_DATA;
    }
    *length = out.length;
    // This byte lies behind the counted ones, so the buffer needs one more than *length.
    if (buffer) buffer[out.length] = 0;
    return ztSTATUS_OK;
}

}  // namespace tzc
