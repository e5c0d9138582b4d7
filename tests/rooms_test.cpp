// Keeps the order of the rooms: a folder includes headers only from folders above it in this list,
// so that each can be read, and reused, without those below.
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>
#include <string>
#include <vector>

#include "project.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

const std::vector<std::string> kRooms = {
    "include/tzc",       "platform",           "src/config",      "src/support",
    "src/nur",           "src/analysis",       "src/pass",        "src/lower",
    "src/opt",           "src/hwpass",         "src/codegen",     "src/profile",
    "src/legacy/shader", "src/legacy/convert", "src/builtins",    "src/driver",
    "src/link",          "src/legacy/opt",     "src/legacy/tree", "src/legacy/codegen",
    "src/legacy/link",
};

size_t roomOf(const fs::path& file) {
    const auto holds = [&](const std::string& room) {
        return file.string().starts_with(room + "/");
    };
    return std::find_if(kRooms.begin(), kRooms.end(), holds) - kRooms.begin();
}

// The included file as a path below the root; empty for a header of the system.
fs::path resolve(const fs::path& root, const fs::path& includer, const std::string& name) {
    for (const fs::path& folder :
         {includer.parent_path(), fs::path("include"), fs::path("platform"), fs::path("src")}) {
        if (fs::exists(root / folder / name)) return (folder / name).lexically_normal();
    }
    return {};
}

std::vector<std::string> wrongIncludes(const fs::path& root) {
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
                if (target.empty() ? match[1] == "\"" : roomOf(target) > roomOf(file)) {
                    wrong.push_back(file.string() + " includes " + match[2].str());
                }
            }
        }
    }
    std::sort(wrong.begin(), wrong.end());
    return wrong;
}

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
}

TEST(Rooms, IncludeOnlyFromAbove) {
    EXPECT_THAT(wrongIncludes(projectRoot()), IsEmpty());
}

TEST(Rooms, FindsWhatIsWrong) {
    const fs::path root = fs::path(testing::TempDir()) / "rooms_test";
    fs::remove_all(root);
    write(root / "include/tzc/base.h", "#include <stdint.h>\n");
    write(root / "platform/hep.h", "#include \"tzc/base.h\"\n");
    write(root / "src/nur/shader.h", "#include \"hep.h\"\n#include \"support/list.h\"\n");
    write(root / "src/support/list.h", "  #  include <nur/shader.h>\n");
    write(root / "src/support/list.cpp", "#include \"list.h\"\n#include \"gone.h\"\n");
    write(root / "src/attic/old.h", "");
    EXPECT_THAT(wrongIncludes(root),
                ElementsAre(HasSubstr("attic/old.h is in no room"),
                            HasSubstr("support/list.cpp includes gone.h"),
                            HasSubstr("support/list.h includes nur/shader.h")));
    fs::remove_all(root);
}

}  // namespace
