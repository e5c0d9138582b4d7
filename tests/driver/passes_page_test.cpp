// Keeps the table on the page on passes true: what their declarations say of them, in the order in
// which the pipeline first comes to them.
#include <gmock/gmock.h>

#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "project.h"

namespace {

namespace fs = std::filesystem;

// The comment above each declaration, as one line.
std::map<std::string, std::string> declaredPasses() {
    // Has to match the whole line, so a declaration starts in the first column and ends at its
    // semicolon.
    static const std::regex declaration(R"(TZC_DECLARE_(?:PROGRAM_)?PASS\((TZC_\w+)\);)");
    std::map<std::string, std::string> passes;
    for (const auto& entry : fs::recursive_directory_iterator(projectRoot() / "src")) {
        if (entry.path().extension() != ".h") continue;
        std::ifstream file(entry.path());
        std::string comment;
        std::smatch pass;
        for (std::string line; std::getline(file, line);) {
            if (line.starts_with("//")) {
                // The first line loses "// " and later ones just "//", so the space they keep
                // joins the words: "// Folds" and "// constants" become "Folds constants".
                comment += line.substr(comment.empty() ? 3 : 2);
                continue;
            }
            if (line.starts_with("TZC_DECLARE_") && std::regex_match(line, pass, declaration))
                passes[pass[1]] = comment;
            // Any line that isn't a comment ends the block, so a blank line above a declaration
            // leaves its sentence empty.
            comment.clear();
        }
    }
    return passes;
}

// Follows the calls of the pipeline's own functions.
class Order {
  public:
    Order() {
        // Expects a definition to open on one line, with its return type, and to close with a lone
        // "}" in the first column.
        static const std::regex begin(R"(\S.* Pipeline::(\w+)\(.*\{)");
        std::istringstream lines(projectText("src/driver/pipeline.cpp"));
        std::string* body = nullptr;
        std::smatch function;
        for (std::string line; std::getline(lines, line);) {
            if (std::regex_match(line, function, begin)) body = &bodies_[function[1]];
            if (line == "}") body = nullptr;
            // The opening line is stored too, so each body contains its own function's name before
            // a parenthesis.
            if (body) *body += line + "\n";
        }
        follow("compile");
    }
    const std::vector<std::string>& passes() const { return passes_; }

  private:
    void follow(const std::string& function) {
        // TZC_PASS comes first, or it would be taken for a called function. One of the two groups
        // is empty in each match.
        static const std::regex step(R"(TZC_PASS\((\w+)\)|\b(\w+)\()");
        const std::string& body = bodies_.at(function);
        for (std::sregex_iterator found(body.begin(), body.end(), step), end; found != end;
             ++found) {
            const std::string pass = (*found)[1], callee = (*found)[2];
            // A pass that runs several times keeps the place of its first run.
            if (!pass.empty() && known_.insert(pass).second) passes_.push_back(pass);
            // Descends at the point of the call, so the callee's passes land between those around
            // it. Skipping the function's own name matters because its stored opening line matches
            // as a call. Words without a stored body, such as "if", are passed over.
            if (callee != function && bodies_.contains(callee)) follow(callee);
        }
    }

    std::map<std::string, std::string> bodies_;
    std::vector<std::string> passes_;
    std::set<std::string> known_;
};

TEST(PassesPage, SaysWhatEachPassDoes) {
    std::map<std::string, std::string> declared = declaredPasses();
    std::string table;
    const auto addRow = [&](const std::string& pass, const std::string& sentence) {
        table += "| `" + pass + "` | " + sentence + " |\n";
    };
    const Order order;
    for (const std::string& pass : order.passes()) {
        // Taking the row out leaves in the map just the passes that the pipeline doesn't reach;
        // they follow in order of name.
        const auto row = declared.extract(pass);
        ASSERT_TRUE(row) << pass << " is not declared";
        addRow(pass, row.mapped());
    }
    // What the linker runs for a whole program or a kernel
    for (const auto& [pass, sentence] : declared) addRow(pass, sentence);
    // An empty sentence leaves two spaces between the bars.
    EXPECT_EQ(table.find("|  |"), std::string::npos) << "a pass without a sentence";
    const std::string page = projectText("docs/passes.md");
    // The blank line after the table makes a surplus row at its end fail as well.
    EXPECT_NE(page.find("\n| pass | |\n|---|---|\n" + table + "\n"), std::string::npos)
        << "The table should be:\n"
        << table;
}

}  // namespace
