// How often each rewrite fires: those of the optimiser by what their traces say, those of the
// lowering passes by their patterns; and by how many instructions each pass makes the shaders
// longer or shorter.
#pragma once

#include <cstdio>
#include <map>
#include <sstream>
#include <string_view>

#include "bed/nur/passes.h"
#include "hep_test.h"
#include "lower/engine/pattern.h"
#include "nur/code/opcode_table.h"
#include "tzc/nur/api.h"

// A watcher that is active only inside watch(). Around each pass, before() notes the length of the
// shader and starts to capture the console, and after() searches the captured text for the lines
// in kTraced and books the change in length. Lowering passes report through matches() instead. The
// counts add up over several calls of watch(), and print() shows the sums.
class Rewrites final : tzc::PassWatcher {
  public:
    // Counts what the links meanwhile do.
    template <class Link>
    void watch(Link link) {
        // These options make the passes write the lines that kTraced looks for. A row for a pass
        // whose trace is not switched on here would stay at zero.
        const PassOptionText traces(
            "-IL:trace:0x1 -SIMP:trace:0x40 -SCPP:trace:0x8 -LOOP:trace:0x490 -CFO:trace:0x8 "
            "-CPF:trace:0x4 -CPP:trace:0xc -PH:trace:0x409cc -LCSE:trace:0x40");
        tzc::passWatcher = this;
        link();
        tzc::passWatcher = nullptr;
    }

    void print() const {
        std::puts("\nrewrites of the optimiser");
        // Every row is printed, also those that never fired. The lookup goes through count()
        // because operator[] would insert and cannot be used in a const method. Adding 4 skips the
        // "TZC_" before the name.
        for (const Traced& row : kTraced)
            std::printf("%6u  %-5s %s\n", firings_.count(&row) ? firings_.at(&row) : 0,
                        row.pass + 4, row.name);
        std::puts("\ninstructions by which each pass makes the shaders longer");
        // Passes whose gains and losses cancel out over all runs are left out.
        for (const auto& [pass, change] : changes_)
            if (change) std::printf("%+6d  %s\n", change, pass.c_str() + 4);
        std::puts("\npatterns of the lowering passes, for the opcodes of which any has fired");
        for (const auto& [name, count] : countsByPattern())
            std::printf("%6u  %s\n", count, name.c_str());
    }

  private:
    // In the part of the text that begins with "<step> started", if the pass has several.
    struct Traced {
        // The line must equal what the pass prints, letter for letter and with its odd spellings,
        // apart from blanks at the end. An empty step accepts the line anywhere in the text of the
        // pass.
        const char *pass, *step, *line, *name;
    };
    // clang-format off
    static constexpr Traced kTraced[] = {
        {"TZC_IL", "", "Perform Inline for Function:", "a function is put in place of its call"},
        {"TZC_SIMP", "", "after SIMP:", "an instruction becomes a simpler one"},
        {"TZC_SCPP", "", "transform instruction:", "a copy's source is read in its place"},
        {"TZC_LOOP", "", "the following instruction is loop invariant:", "an instruction leaves a loop"},
        {"TZC_LOOP", "", "the loop tests at its bottom now", "a test moves to the bottom of its loop"},
        {"TZC_LOOP", "", "full loop unrolling output:", "a loop becomes copies of its body"},
        {"TZC_LOOP", "", "partial loop unrolling output:", "a loop takes several rounds at a time"},
        {"TZC_CFO", "", "found pattern:", "a jump over a jump becomes one"},
        {"TZC_CPF", "", "[CPF] Fold Const", "a result becomes a constant"},
        {"TZC_CPF", "", "[CPF] Propagate const", "a constant is read in place of a register"},
        {"TZC_CPF", "", "[CPF] Known choice", "what is chosen becomes known"},
        {"TZC_CPF", "", "[CPF] Fold Const LDARR", "a read from an array gets a constant index"},
        {"TZC_CPF", "", "[CPF] Fold Const STARR", "a write to an array gets a constant index"},
        {"TZC_CPP", "", "[FW] ==> change to:", "a copy's source is read in its place"},
        {"TZC_CPP", "", "[BW] ==> to:", "a value is written to where it is copied to"},
        {"TZC_PH", "Modifier generation", "to:", "an instruction becomes a modifier"},
        {"TZC_PH", "MAD", "into:", "a product and a sum become one instruction"},
        {"TZC_PH", "RSQ", "into:", "a root and a reciprocal become one instruction"},
        {"TZC_PH", "LSHIFT_LS", "into:", "a shift becomes part of an access"},
        {"TZC_PH", "peephole vectorization", "==> merged instruction:", "two instructions become one vector"},
        {"TZC_PH", "peephole vectorization", "==> redundant instruction removed:", "a second computation goes"},
        {"TZC_PH", "peephole remove unused checking", "==>change to", "a comparison is known"},
        {"TZC_PH", "peephole MOV DEF OPT", "Move", "a definition moves to its reader"},
        {"TZC_PH", "", "new instrucion:", "a tree of bit operations becomes one"},
        {"TZC_LCSE", "", "Replaced instruction:", "an expression is computed once"},
    };
    // clang-format on

    void before(const tzc::Pass&, TZC_SHADER_PASS_MANAGER* pm) override {
        length_ = NUR_Shader_GetTotalInstCount(pm->analyses.shader);
        hepTestCaptureConsole();
    }

    void after(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER* pm, TZC_ERR) override {
        // Taking the text here, after every pass, keeps the lines of one pass from being counted
        // for the next.
        std::istringstream lines(hepTestTakeConsole());
        std::string step;
        for (std::string line; std::getline(lines, line);) {
            // " started" has 8 characters, so "MAD started" leaves "MAD". An "into:" that follows
            // then counts for the MAD row, and after "RSQ started" for the RSQ row.
            if (line.ends_with(" started")) step = line.substr(0, line.size() - 8);
            while (line.ends_with(' ')) line.pop_back();
            for (const Traced& row : kTraced) {
                // The line about inlining goes on after the colon, so only its beginning is
                // compared. It is recognized by the text of the first row, which must therefore
                // stay first.
                const bool hasName = std::string_view(row.line) == kTraced[0].line;
                if (pass.name == std::string_view(row.pass) && (!*row.step || step == row.step) &&
                    (hasName ? line.starts_with(row.line) : line == row.line))
                    ++firings_[&row];
            }
        }
        // Both lengths are made signed before the subtraction, so that a pass that shortens 100
        // instructions to 90 books -10 instead of wrapping around.
        changes_[pass.name] +=
            static_cast<int32_t>(NUR_Shader_GetTotalInstCount(pm->analyses.shader)) -
            static_cast<int32_t>(length_);
    }

    // Adds one for the pattern that fired and zero for the rest of its list, so those get an entry
    // too and show up as never used. The keys are addresses, so the lists must live until print().
    void matches(const TZC_PATTERN& pattern, const TZC_PATTERN* list, size_t length) override {
        for (size_t i = 0; i < length; ++i) patterns_[&list[i]] += &list[i] == &pattern;
    }

    // Opcodes outside the table of names are shown as a star, and the table is not read for them.
    static std::string nameOf(uint32_t opcode) {
        return opcode < NUR_OP_MAXOPCODE ? NUR_OpcodeNames[opcode] : "*";
    }

    // Those that differ in their conditions alone count as one.
    std::map<std::string, uint32_t> countsByPattern() const {
        // The name is the opcodes matched, an arrow and the opcodes put in their place, as in "A B
        // -> C". Patterns with equal names share an entry, where their counts are added; a count
        // of zero still creates one.
        std::map<std::string, uint32_t> counts;
        for (const auto& [pattern, count] : patterns_) {
            std::string name;
            for (const TZC_PATTERN_MATCH_INST& row : pattern->match)
                name += nameOf(row.opcode) + " ";
            name += "->";
            for (const TZC_PATTERN_REPLACE_INST& row : pattern->replacement)
                name += " " + nameOf(row.opcode);
            counts[name] += count;
        }
        return counts;
    }

    // Carries the length from before() to after(), so a pass must end before the next one begins.
    uint32_t length_ = 0;
    // The keys are the addresses of rows in kTraced, which print() walks in the same order as they
    // are written.
    std::map<const Traced*, uint32_t> firings_;
    std::map<std::string, int32_t> changes_;
    std::map<const TZC_PATTERN*, uint32_t> patterns_;
};
