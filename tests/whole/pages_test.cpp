// docs/settings.md, docs/passes.md, docs/listing.md, docs/lowering.md and docs/representation.md
// list what the code knows, and docs/driver.md each status.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <vector>

#include "config/option_parser.h"
#include "lower/high/patterns.h"
#include "nur/symbol/builtin_names.h"
#include "pass/options/table.h"
#include "project.h"
#include "tzc/nur/shader.h"
#include "tzc/program_profile.h"
#include "tzc/shader_api.h"

using namespace tzc;

namespace {

// Holds the documentation to the code: lists are made from option tables, headers and sources, and
// the pages must contain them. For the pages with marked lists, a function builds the Markdown and
// expectLists compares it with the page or writes it there. The table of passes needs two sources,
// the comments above the declarations and the order in which Order meets the passes in the
// pipeline's text. The other tests look for rows and names in a page without writing it.
std::string processSettings() {
    std::string rows = "| setting | value |\n|---|---|\n";
    // A lambda without captures can be a plain function pointer, so the rows reach it through the
    // context argument.
    listOptionKeys(
        [](void* context, const char* key, const char* values) {
            static_cast<std::string*>(context)->append(std::string("| `") + key + "` | " + values +
                                                       " |\n");
        },
        &rows);
    return rows;
}

std::string passSettings() {
    std::string rows = "| pass | may follow it |\n|---|---|\n";
    for (const OptionName& name : kOptionNames) {
        const OptionKind& kind = optionKind(name.kind);
        std::string items = kind.hasSwitch ? "`on`, `off`" : "";
        for (const OptionField& field : kind.fields) {
            // The backticks inside the first text close one code span and open the next: a key
            // "k:" becomes `k:on` or `off`.
            const char* values = field.value == OPTION_ON_OFF    ? "on` or `off"
                                 : field.value == OPTION_PERCENT ? "percent"
                                                                 : "n";
            items += (items.empty() ? "`" : ", `") + std::string(field.key) + values + "`";
        }
        // strcspn stops at the first colon, or at the end of a name that has none.
        rows +=
            "| `" + std::string(name.name, std::strcspn(name.name, ":")) + "` | " + items + " |\n";
    }
    return rows;
}

std::string builtinNames() {
    std::string names;
    for (const char* name : kBuiltinNames) {
        if (std::string_view(name).starts_with("gl_"))
            names += (names.empty() ? "`" : ", `") + std::string(name) + "`";
    }
    return names + "\n";
}

// Those that need no built-in library.
std::string expandedFunctions() {
    // The included list turns into one string for each intrinsic, in its order, so the index below
    // serves as the kind. This holds as long as the kinds are numbered from the same list.
    constexpr const char* kNames[] = {
#define INTRINSIC(id, name) #id,
#include "nur/code/intrinsics.inc"
    };
    std::string names;
    for (uint32_t kind = 0; kind < std::size(kNames); ++kind) {
        if (!intrinsicPatterns(kind).empty())
            names += (names.empty() ? "`" : ", `") + std::string(kNames[kind]) + "`";
    }
    return names + "\n";
}

// The comment above each declaration, as one line. What begins with a dash is an item of a list.
std::map<std::string, std::string> declaredPasses() {
    // The whole line has to match, so a declaration must stand on one line with nothing after the
    // semicolon. TZC_DECLARE_PASS(TZC_Some); gives TZC_Some.
    static const std::regex declaration(R"(TZC_DECLARE_(?:PROGRAM_)?PASS\((TZC_\w+)\);)");
    std::map<std::string, std::string> passes;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(projectRoot() / "src")) {
        if (entry.path().extension() != ".h") continue;
        std::ifstream file(entry.path());
        std::string comment;
        std::smatch pass;
        for (std::string line; std::getline(file, line);) {
            // Tested before the plain comment, which would match these lines as well.
            if (line.starts_with("// - ")) {
                comment += "<br>• " + line.substr(5);
                continue;
            }
            if (line.starts_with("//")) {
                // For a line of "//" alone find_first_not_of gives npos, and substr would throw;
                // min makes it the length, which gives an empty text.
                const size_t text = std::min(line.find_first_not_of(' ', 2), line.size());
                comment += (comment.empty() ? "" : " ") + line.substr(text);
                continue;
            }
            if (line.starts_with("TZC_DECLARE_") && std::regex_match(line, pass, declaration))
                passes[pass[1]] = comment;
            // Any other line ends the comment, a blank one too, so it must stand directly above
            // its declaration. A second declaration right below the first gets an empty one, which
            // passes() reports.
            comment.clear();
        }
    }
    return passes;
}

struct Section {
    std::string name;
    std::vector<std::string> passes;
};

// Follows the calls of the pipeline's own functions. Those that lead to another level begin a
// section of the page, as does the one that generates the code.
class Order {
  public:
    // Splits the pipeline's source into the bodies of its functions and then walks them from
    // compile. The linkers come last, in a section of their own.
    Order() {
        // Needs the return type at the start of the line and the brace on the same line; a
        // signature broken over two lines is not found.
        static const std::regex begin(R"(\S.* Pipeline::(\w+)\(.*\{)");
        std::istringstream lines(projectText("src/driver/pipeline.cpp"));
        std::string* body = nullptr;
        std::smatch function;
        for (std::string line; std::getline(lines, line);) {
            if (std::regex_match(line, function, begin)) body = &bodies_[function[1]];
            // Only a brace in the first column ends a body, as those of inner blocks are indented.
            if (line == "}") body = nullptr;
            if (body) *body += line + "\n";
        }
        follow("compile");
        sections_.push_back({"program", {}});
        followLinkers();
    }
    const std::vector<Section>& sections() const { return sections_; }

  private:
    // Only the first meeting counts, so a pass that runs at several levels stands in the section
    // that reaches it first.
    void add(const std::string& pass) {
        if (known_.insert(pass).second) sections_.back().passes.push_back(pass);
    }
    // Goes through the body in the order of its text, not of its execution: passes behind a
    // condition are listed as well. A call of the function itself is skipped, but functions that
    // call each other in a circle would be followed without end.
    void follow(const std::string& function) {
        static const std::regex step(R"(TZC_PASS\((\w+)\)|\b(\w+)\()");
        // The section stays open after the return, so passes that the caller names afterwards land
        // in it too.
        if (function == "middleToLow" || function == "lowToMachine" || function == "generateCode")
            sections_.push_back({function, {}});
        const std::string& body = bodies_.at(function);
        for (std::sregex_iterator found(body.begin(), body.end(), step), end; found != end;
             ++found) {
            // One of the two groups is empty: TZC_PASS(X) fills the first, and another name before
            // a parenthesis the second. Names that are no pipeline functions are passed over.
            const std::string pass = (*found)[1], callee = (*found)[2];
            if (!pass.empty()) add(pass);
            if (callee != function && bodies_.contains(callee)) follow(callee);
        }
    }
    // The linkers run passes in two ways, by the macro or by a function whose name ends in
    // _Perform; TZC_Some_Perform gives TZC_Some by the first group.
    void followLinkers() {
        static const std::regex step(R"((TZC_\w+)_Perform|TZC_PASS\((\w+)\))");
        const std::string text =
            projectText("src/link/program.cpp") + projectText("src/link/kernel.cpp");
        for (std::sregex_iterator found(text.begin(), text.end(), step), end; found != end; ++found)
            add((*found)[(*found)[1].matched ? 1 : 2]);
    }

    std::map<std::string, std::string> bodies_;
    // Begins with a section, because add needs one to put passes in before follow opens another.
    std::vector<Section> sections_ = {{"highToMiddle", {}}};
    std::set<std::string> known_;
};

// A table for each section, in the order in which the pipeline first comes to its passes.
std::map<std::string, std::string> passes() {
    std::map<std::string, std::string> declared = declaredPasses(), tables;
    const Order order;
    for (const Section& section : order.sections()) {
        std::string& rows = tables[section.name] = "| pass | |\n|---|---|\n";
        for (const std::string& pass : section.passes) {
            // extract takes the pass out of the map, so what remains after the loops was declared
            // but met nowhere.
            const auto row = declared.extract(pass);
            EXPECT_TRUE(row && !row.mapped().empty())
                << pass << " needs a comment above its declaration";
            if (row) rows += "| `" + pass + "` | " + row.mapped() + " |\n";
        }
    }
    for (const auto& [pass, sentence] : declared) ADD_FAILURE() << pass << " is never run";
    return tables;
}

// Puts a list between the two comments that name it.
void fill(std::string& page, const std::string& name, const std::string& list) {
    const std::string start = "<!-- " + name + " -->\n", end = "<!-- end -->";
    // The end mark is the same for every list, so it is sought from this list's start onwards.
    const size_t from = page.find(start);
    ASSERT_NE(from, page.npos) << name;
    const size_t to = page.find(end, from);
    ASSERT_NE(to, page.npos) << name;
    // Both marks stay in the page, so that the next run finds them again.
    page.replace(from + start.size(), to - from - start.size(), list);
}

// With TZC_WRITE_PAGE set it writes the page instead.
void expectLists(const std::string& page, const std::map<std::string, std::string>& lists) {
    // Starts from the page itself, so text outside the marks cannot make a difference.
    const std::string text = projectText(page);
    std::string wanted = text;
    for (const auto& [name, list] : lists) fill(wanted, name, list);
    if (std::getenv("TZC_WRITE_PAGE"))
        std::ofstream(projectRoot() / page) << wanted;
    else
        EXPECT_EQ(text, wanted) << "TZC_WRITE_PAGE=1 brings the page up to date";
}

TEST(SettingsPage, ListsWhatThereIs) {
    expectLists("docs/settings.md", {{"KD_OPTION", processSettings()},
                                     {"TZC_OPTION", passSettings()},
                                     {"built-in names", builtinNames()}});
}

TEST(RepresentationPage, ListsTheFunctionsWithoutALibrary) {
    expectLists("docs/representation.md", {{"functions", expandedFunctions()}});
}

TEST(PassesPage, SaysWhatEachOneDoes) {
    expectLists("docs/passes.md", passes());
}

TEST(DriverPage, HasEachStatus) {
    std::stringstream page, header;
    page << std::ifstream(projectRoot() / "docs/driver.md").rdbuf();
    header << std::ifstream(projectRoot() / "include/tzc/base.h").rdbuf();
    const std::string text = header.str();
    // Matches only negative values that a comma follows; a status of zero or more needs no row.
    const std::regex status("ztSTATUS_(\\w+) = (-\\d+),");
    uint32_t count = 0;
    for (std::sregex_iterator row(text.begin(), text.end(), status), end; row != end; ++row) {
        // Only the beginning of the row is fixed: SOME = -7 needs "| `SOME` | -7 | ", and what
        // follows is free.
        const std::string wanted = "| `" + row->str(1) + "` | " + row->str(2) + " | ";
        EXPECT_NE(page.str().find(wanted), std::string::npos) << wanted;
        ++count;
    }
    // Guards against a pattern that no longer fits the header, which would let the loop pass
    // without a check.
    EXPECT_GT(count, 30u);
}

TEST(DriverPage, HasTheNumbersOfEachStage) {
    std::stringstream page;
    page << std::ifstream(projectRoot() / "docs/driver.md").rdbuf();
// The # operator takes the names as they are written, while the fields before it take their
// values, so the row shows names and the checks use numbers.
#define STAGE(client, kind, place) \
    { client, kind, place, "| `" #client "` | `" #kind "` | `" #place "` |\n" }
    constexpr struct {
        uint32_t client, kind, place;
        const char* row;
    } kStages[] = {
        STAGE(TZC_CLIENT_SHADER_VERTEX, NUR_SHADER_VERTEX, TZC_PEP_STAGE_VERTEX),
        STAGE(TZC_CLIENT_SHADER_TC, NUR_SHADER_TC, TZC_PEP_STAGE_TESS_CONTROL),
        STAGE(TZC_CLIENT_SHADER_TE, NUR_SHADER_TE, TZC_PEP_STAGE_TESS_EVALUATION),
        STAGE(TZC_CLIENT_SHADER_GEOMETRY, NUR_SHADER_GEOMETRY, TZC_PEP_STAGE_GEOMETRY),
        STAGE(TZC_CLIENT_SHADER_FRAGMENT, NUR_SHADER_FRAGMENT, TZC_PEP_STAGE_FRAGMENT),
        STAGE(TZC_CLIENT_SHADER_COMPUTE, NUR_SHADER_COMPUTE, TZC_PEP_STAGE_COMPUTE),
    };
#undef STAGE
    for (const auto& [client, kind, place, row] : kStages) {
        NUR_Shader* shader;
        ASSERT_EQ(tzcCreateShader(&shader, client), ztSTATUS_OK);
        EXPECT_EQ(shader->kind, kind) << row;
        // Compute is let off the comparison of its stage index.
        EXPECT_TRUE(kind == NUR_SHADER_COMPUTE || NUR_ShaderKind_GetStageIndex(kind) == place)
            << row;
        EXPECT_NE(page.str().find(row), std::string::npos) << row;
        EXPECT_EQ(tzcDestroyShader(shader), ztSTATUS_OK);
    }
}

using Names = std::set<std::string>;

// Gives an empty string for a file that cannot be opened, so the tests that use it fail by what
// they then miss.
std::string textOf(const char* path) {
    std::stringstream text;
    text << std::ifstream(projectRoot() / path).rdbuf();
    return text.str();
}

// The first group of each match.
Names findAll(const std::string& text, const char* pattern) {
    const std::regex regex(pattern);
    Names names;
    for (std::sregex_iterator match(text.begin(), text.end(), regex), end; match != end; ++match)
        names.insert(match->str(1));
    return names;
}

// The first columns of the page's tables have what the disassembler can print.
TEST(ListingPage, NamesEachOperationAndModifier) {
    Names printed;
// Each macro turns its entries of the included list into an insertion of the name; the other
// columns are dropped.
#define MC_OPCODE(number, id, name, category) printed.insert(name);
#define MC_EXTENDED(number, id, name, category) printed.insert(name);
#define MC_PSEUDO(number, id, name, category, opcode) printed.insert(name);
#include "codegen/mcode/opcodes.inc"
    // These names are left out of the comparison and must not stand in the page either.
    std::erase_if(printed, [](const std::string& name) {
        return name[0] == '_' || name == "zemi" || name.starts_with("vx_");
    });
    // Finds string literals that begin with a dot and a letter. The number of a format becomes N,
    // so ".x%u" is listed as ".xN".
    for (std::string name :
         findAll(textOf("src/codegen/mcode/dump.cpp"), "\"(\\.[A-Za-z]\\w*(%\\w+)?)")) {
        const size_t number = name.find('%');
        printed.insert(number == name.npos ? name : name.replace(number, name.npos, "N"));
    }

    Names listed;
    // The line break in the pattern ties it to the first column. A cell with several names gives
    // them all, as the inner search takes each pair of backticks.
    for (const std::string& column : findAll(textOf("docs/listing.md"), "\n\\| (`[^|]*`) \\|"))
        listed.merge(findAll(column, "`([^`]*)`"));
    // Equal in both directions: a name that the page lacks fails, and so does one that the code no
    // longer has.
    EXPECT_EQ(listed, printed);
}

TEST(LoweringPage, ExplainsWordsThatTheTablesUse) {
    std::string tables;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(projectRoot() / "src/lower"))
        if (file.path().filename() != "established_names.h") tables += textOf(file.path().c_str());
    // Every word of the sources counts, with the prefix cut off, so NUR_OP_ADD is found as ADD.
    const Names used = findAll(tables, "\\b(?:NUR_OP_|NUR_COND_)?(\\w+)");
    Names words;
    // Takes the first word after each backtick. The check goes one way only: a word in the page
    // must occur in the sources, but one in the sources needs no entry.
    for (const std::string& column : findAll(textOf("docs/lowering.md"), "\n\\| (`[^|]*`) \\|"))
        words.merge(findAll(column, "`(\\w+)"));
    EXPECT_GT(words.size(), 50u);
    for (const std::string& word : words) EXPECT_TRUE(used.contains(word)) << word;
}

}  // namespace
