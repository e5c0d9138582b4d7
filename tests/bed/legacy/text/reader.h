// Reads one legacy shader from text.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "bed/legacy/text.h"
#include "bed/text_scanner.h"
#include "legacy/shader/operand.h"

// The methods share the scanner in_, and each goes on where the last one stopped, so the order of
// calls is the grammar. Names in operands are looked up in shader_, so a declaration has to be
// there before code that uses it is read.
class LegacyReader {
  public:
    explicit LegacyReader(std::string_view text) : in_(text) {}
    LegacyShaderPtr read();

  private:
    // What may follow the name of a declaration on its line.
    struct Qualities {
        std::set<std::string> words;
        std::map<std::string, std::vector<uint32_t>> numbers;

        bool has(const char* word) const { return words.count(word); }
        // Gives the fallback both when the word is absent and when it has too few numbers: with
        // one number, asking for which = 1 gives the fallback.
        uint32_t number(const char* word, uint32_t otherwise, size_t which = 0) const {
            const auto found = numbers.find(word);
            const bool isGiven = found != numbers.end() && which < found->second.size();
            return isGiven ? found->second[which] : otherwise;
        }
    };
    // Members are declarators themselves, so structures nest to any depth.
    struct Declarator {
        uint32_t precision = ztPRECISION_HIGH;
        uint32_t type = ztTYPE_UNKNOWN;  // that of a structure
        std::string name;
        std::vector<int32_t> lengths;
        Qualities qualities;
        std::vector<Declarator> members;

        // Counts the first dimension only: lengths of 4 and 2 give 4, and something that is not an
        // array gives 1.
        uint32_t length() const { return lengths.empty() ? 1 : lengths[0]; }
    };
    // The default of -1 cannot be confused with the position of a record, which starts at 0.
    struct Link {
        int16_t parent = -1;
        int16_t previous = -1;
    };

    // ---- declarations.cpp
    void require(ztSTATUS status);
    void header();
    bool declaration();
    std::vector<uint32_t> words();
    Qualities qualities();
    Declarator declarator();
    std::vector<Declarator> members();
    void attribute();
    void output();
    void uniform();
    void block(bool isStorage);
    // Each gives the position of the record.
    int16_t addUniform(const Declarator& what, const std::string& name, Link link, int16_t block);
    int16_t addVariable(const Declarator& what, const std::string& name, Link link, uint32_t* temp);

    // ---- code.cpp
    void statements(ztFUNCTION* owner);
    void function();
    void kernel();
    void instruction(ztFUNCTION* owner);
    void build(const ztSL_INSTRUCTION& inst);
    void buildSource(const tzc::sl::Source& source);
    uint32_t labelNamed(const std::string& name);
    uint32_t jumpTarget(uint32_t opcode);
    void resolveCalls();
    void giveOutTemps();

    // ---- operands.cpp
    tzc::sl::Source source(uint32_t bareFormat);
    tzc::sl::Target target();
    uint32_t format();
    // With isTyped the format is binding; without it, it is only a preference that the written
    // number can override.
    tzc::sl::Source constant(uint32_t format, bool isTyped);
    tzc::sl::Source operand();
    // Fails when no list of shader_ has the name.
    tzc::sl::Source named(const std::string& name);
    void index(tzc::sl::Source& source, char close);
    // Gives the letters at the end.
    std::string suffixes(tzc::sl::Source& source);

    TextScanner in_;
    LegacyShaderPtr shader_;
    bool isPacked_ = true;
    std::map<std::string, uint32_t> labels_;
    std::map<uint32_t, std::string> calls_;                // by instruction
    std::map<uint32_t, std::set<ztFUNCTION*>> tempUsers_;  // null for main
};
