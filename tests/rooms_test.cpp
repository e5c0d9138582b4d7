// Keeps the order of the rooms: a folder includes headers only from folders above it in this list,
// so that each can be read, and reused, without those below.
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <string>
#include <vector>

#include "project.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// The position is the rule: roomOf turns a path into an index here, and an include may only reach
// an equal or smaller one. A new folder needs an entry, or wrongIncludes reports each of its files
// as being in no room.
const std::vector<std::string> kRooms = {
    "include/tzc",       "platform",           "src/config",      "src/support",
    "src/nur",           "src/analysis",       "src/pass",        "src/lower",
    "src/opt",           "src/hwpass",         "src/codegen",     "src/profile",
    "src/legacy/shader", "src/legacy/convert", "src/builtins",    "src/driver",
    "src/link",          "src/legacy/opt",     "src/legacy/tree", "src/legacy/codegen",
    "src/legacy/link",
};

// The added slash keeps a room from claiming a folder whose name merely begins alike. A path in no
// room gets kRooms.size(), which is greater than the index of every room.
size_t roomOf(const fs::path& file) {
    const auto holds = [&](const std::string& room) {
        return file.string().starts_with(room + "/");
    };
    return std::find_if(kRooms.begin(), kRooms.end(), holds) - kRooms.begin();
}

// The included file as a path below the root; empty for a header of the system.
fs::path resolve(const fs::path& root, const fs::path& includer, const std::string& name) {
    // The includer's own folder comes first, so a neighbour wins over a file of the same name
    // elsewhere.
    for (const fs::path& folder :
         {includer.parent_path(), fs::path("include"), fs::path("platform"), fs::path("src")}) {
        // Normalizing folds "..", because roomOf compares plain prefixes: "../support/list.h"
        // included from src/nur becomes src/support/list.h.
        if (fs::exists(root / folder / name)) return (folder / name).lexically_normal();
    }
    return {};
}

std::vector<std::string> wrongIncludes(const fs::path& root) {
    // Group 1 is the opening quote or bracket and group 2 the name. The whole line must match, so
    // an include behind "//" does not count.
    static const std::regex line(R"(\s*#\s*include\s*(["<])([^">]+)[">].*)");
    std::vector<std::string> wrong;
    for (const char* top : {"include", "platform", "src"}) {
        for (const auto& entry : fs::recursive_directory_iterator(root / top)) {
            if (!entry.is_regular_file()) continue;
            const fs::path file = fs::relative(entry.path(), root);
            if (roomOf(file) == kRooms.size()) wrong.push_back(file.string() + " is in no room");
            std::ifstream stream(entry.path());
            std::smatch match;
            for (std::string text; std::getline(stream, text);) {
                if (!std::regex_match(text, match, line)) continue;
                const fs::path target = resolve(root, file, match[2]);
                // An unresolved name is wrong only in quotes, since in angle brackets it counts as
                // a system header. A resolved one is checked in either form: src/support (3)
                // including nur/shader.h (4) is reported, because 4 > 3.
                if (target.empty() ? match[1] == "\"" : roomOf(target) > roomOf(file)) {
                    wrong.push_back(file.string() + " includes " + match[2].str());
                }
            }
        }
    }
    // Directory iteration has no fixed order, and the test below expects a sorted list.
    std::sort(wrong.begin(), wrong.end());
    return wrong;
}

// Of two inline functions or classes with one name the linker takes either, without a word.
std::vector<std::string> definedTwice(const fs::path& root) {
    static const std::regex space(R"(namespace ([\w:]+) \{)");
    // Excluding "=" before the name keeps an inline variable from passing as a function because
    // its initializer makes a call.
    static const std::regex function(R"(inline [^(=]*?(\w+)\(([^)]*)\).*)");
    // The brace has to be on the same line, so forward declarations do not match.
    static const std::regex record(R"((?:class|struct) (\w+)(?: :.*)? \{.*)");
    // Strips a parameter's name and default, and "$2" puts the comma back: "const Symbol* a, int b
    // = 2" becomes "const Symbol*, int". Overloads thus stay apart while renamed parameters do not
    // matter.
    static const std::regex parameterName(R"( \w+( = [^,]+)?(,|$))");
    std::map<std::string, fs::path> first;
    std::vector<std::string> twice;
    for (const auto& entry : fs::recursive_directory_iterator(root / "src")) {
        if (entry.path().extension() != ".h") continue;
        std::ifstream stream(entry.path());
        std::string scope;
        std::smatch match;
        for (std::string text; std::getline(stream, text);) {
            if (text.starts_with("namespace") && std::regex_match(text, match, space))
                scope = match[1];
            if (text.starts_with("}  // namespace")) scope.clear();
            const bool isFunction = text.starts_with("inline");
            // Only text at the very start of a line is looked at, which leaves out indented
            // members.
            if (!isFunction && !text.starts_with("class") && !text.starts_with("struct")) continue;
            if (!std::regex_match(text, match, isFunction ? function : record)) continue;
            // The pattern for classes has no second group, so match[2] is empty there and the key
            // ends in "()".
            const std::string name = scope + "::" + match[1].str() + "(" +
                                     std::regex_replace(match[2].str(), parameterName, "$2") + ")";
            // emplace keeps an existing entry, so this is the file that defined the name first.
            // For a new name it is the current file, and the comparison below finds nothing.
            const fs::path& other = first.emplace(name, entry.path()).first->second;
            if (other != entry.path())
                twice.push_back(name + " in " + other.string() + " and " + entry.path().string());
        }
    }
    return twice;
}

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    // The temporary stream closes at the end of the statement, so the text is on disk before a
    // scan reads it.
    std::ofstream(file) << text;
}

TEST(Rooms, IncludeOnlyFromAbove) {
    EXPECT_THAT(wrongIncludes(projectRoot()), IsEmpty());
}

TEST(Rooms, DefineNothingTwice) {
    EXPECT_THAT(definedTwice(projectRoot()), IsEmpty());
}

// An empty result could also come from a scan that matches nothing, so this test plants mistakes
// in a small tree and expects exactly those back.
TEST(Rooms, FindsWhatIsWrong) {
    const fs::path root = fs::path(testing::TempDir()) / "rooms_test";
    // A run that broke off may have left files here.
    fs::remove_all(root);
    write(root / "include/tzc/base.h", "#include <stdint.h>\n");
    write(root / "platform/hep.h", "#include \"tzc/base.h\"\n");
    write(root / "src/nur/shader.h", "#include \"hep.h\"\n#include \"support/list.h\"\n");
    write(root / "src/support/list.h", "  #  include <nur/shader.h>\n");
    write(root / "src/support/list.cpp", "#include \"list.h\"\n#include \"gone.h\"\n");
    write(root / "src/attic/old.h", "inline bool isLive(const Symbol* a) {\n");
    // Only the first overload clashes with old.h, although its parameter has another name; the one
    // taking int has a different key.
    write(root / "src/nur/live.h",
          "inline bool isLive(const Symbol* b) {\ninline bool isLive(int b) {\n");
    EXPECT_THAT(definedTwice(root), ElementsAre(HasSubstr("isLive(const Symbol*)")));
    EXPECT_THAT(wrongIncludes(root),
                ElementsAre(HasSubstr("attic/old.h is in no room"),
                            HasSubstr("support/list.cpp includes gone.h"),
                            HasSubstr("support/list.h includes nur/shader.h")));
    fs::remove_all(root);
}

}  // namespace
