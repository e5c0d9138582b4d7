// What docs/passes.md shows of a pass and of the def-use information.
#include <fstream>
#include <map>
#include <sstream>

#include "analysis/def_use/graphs.h"
#include "project.h"

using namespace tzc;

namespace {

// A file that cannot be opened gives an empty text here and no error, so it shows up as a wrong
// number of listings or as code that is not found.
std::string textOf(const char* path) {
    std::ostringstream text;
    text << std::ifstream(projectRoot() / path).rdbuf();
    return text.str();
}

// What stands between two lines of three backquotes.
std::vector<std::string> listingsOf(const std::string& page) {
    std::vector<std::string> listings;
    // At the end of a round fence stands on the closing backquotes. The step of three goes behind
    // them, so the next match opens another listing.
    for (size_t fence = page.find("```"); fence != page.npos; fence = page.find("```", fence + 3)) {
        // The rest of the opening line, such as the name of a language, is no part of the listing.
        const size_t start = page.find('\n', fence) + 1;
        fence = page.find("```", start);
        listings.push_back(page.substr(start, fence - start));
    }
    return listings;
}

// Gives the readers as positions in insts, each with a blank in front, such as " 3 5". A usage by
// an instruction outside insts is left out.
std::string readersOf(const DefUseGraphs& graphs, const TZC_DU_DEF* def,
                      const std::vector<const NUR_Inst*>& insts) {
    std::string readers;
    for (const TZC_DU_USAGE* usage : usagesOf(&graphs.du, def)) {
        const auto place = std::ranges::find(insts, usage->inst);
        if (place != insts.end()) readers += " " + std::to_string(place - insts.begin());
    }
    return readers.empty() ? " nobody" : readers;
}

TEST(PassesPage, ShowsTheCodeAndWhatTheAnalysesFind) {
    const std::vector<std::string> listings = listingsOf(textOf("docs/passes.md"));
    ASSERT_EQ(listings.size(), 3u);
    EXPECT_NE(textOf("src/hwpass/nops.cpp").find(listings[0]), std::string::npos)
        << "the pass has changed";

    DefUseGraphs graphs(listings[1]);
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    std::vector<const NUR_Inst*> insts;
    for (const NUR_Inst* inst : instsOf(graphs.function("main"))) insts.push_back(inst);
    std::ostringstream found;
    std::map<uint32_t, char> letters;  // of the webs, as they are met
    for (uint32_t i = 0; i < insts.size(); ++i) {
        for (const char* name : {"x", "a", "b"}) {
            const uint32_t index = findDef(&graphs.du, insts[i], graphs.reg(name), 0);
            if (index == NUR_NONE) continue;
            const TZC_DU_DEF* def = defAt(&graphs.du, index);
            found
                << i << " writes " << name << ", read by" << readersOf(graphs, def, insts)
                << ", web "
                << letters.emplace(def->web, 'A' + static_cast<char>(letters.size())).first->second
                << "\n";
        }
    }
    EXPECT_EQ(found.str(), listings[2]);
}

}  // namespace
