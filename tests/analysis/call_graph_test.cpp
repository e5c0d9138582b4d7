/*
 * Checks the call graph and the call depths derived from it, on small shaders written as text. The
 * helper function() writes the text, FlowGraphs turns it into a shader and builds the graphs, and
 * depths() renders the result as strings to compare. One test compares random graphs with a plain
 * walk along all ways, and a table holds small shapes with known answers. The rest cover call
 * sites sharing an edge, callers of main, libraries, graphs with too many ways to walk, and
 * removal.
 */
#include <gmock/gmock.h>

#include <random>

#include "analysis/flow_graphs.h"
#include "bed/nur/flow_checker.h"
#include "bed/seeds.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Each character of callees is the name of one called function, so callees need names of one
// letter. "FGF" gives three calls, two of them to F; an empty string gives a body with just RET.
std::string function(const std::string& name, const std::string& callees) {
    std::string code = "function @" + name + "(void)() {\n";
    for (const char callee : callees) code += std::string("CALL @") + callee + "\n";
    return code + "RET\n}\n";
}

// "main:0-0 F:1-2": each function with its smallest and largest call depth.
std::vector<std::string> depths(const FlowGraphs& graphs) {
    std::vector<std::string> result;
    // A function that the build dropped is not in this list, so its absence from the result is
    // part of what the tests check. Those that remain need a callNode, so the graph must have been
    // built.
    for (const NUR_Function* function : tzc::functionsOf(graphs.shader.get())) {
        const NUR_Symbol* symbol = tzc::symbolAt(graphs.shader.get(), function->symbolId);
        const TZC_CALL_GRAPH_NODE* node = function->callNode;
        result.push_back(std::string(tzc::textAt(graphs.shader.get(), symbol->nameId)) + ":" +
                         std::to_string(node->minCallDepth) + "-" +
                         std::to_string(node->maxCallDepth));
    }
    return result;
}

// Against a walk along every way.
TEST(CallGraph, DepthsWithRecursion) {
    const std::string names = "ABCDE";
    for (const uint32_t seed : seeds(200)) {
        std::mt19937 random(seed);
        std::map<std::string, std::string> callees;
        std::string text;
        for (const std::string name : {"main", "A", "B", "C", "D", "E"}) {
            // One to three calls for each function, with repeats and calls to itself possible. No
            // one calls main, since names leaves it out.
            for (uint32_t count = 1 + random() % 3; count--;)
                callees[name] += names[random() % names.size()];
            text += function(name, callees[name]);
        }
        std::map<std::string, std::set<size_t>> found;
        // The way holds the letters of the functions entered since main, so its length is the call
        // depth. A callee already on the way is not entered again, which ends recursion: if main
        // calls A, A calls B and B calls A, then A is found at 1 and B at 2.
        const std::function<void(std::string, std::string)> walk = [&](std::string name,
                                                                       std::string way) {
            found[name].insert(way.size());
            for (const char callee : callees[name]) {
                if (way.find(callee) == std::string::npos) walk({callee}, way + callee);
            }
        };
        walk("main", "");
        std::vector<std::string> expected;
        // Functions the walk never reached are not in found, so the build is expected to have
        // dropped them. The sets are sorted: their first entry is the smallest depth, their last
        // the largest.
        for (const auto& [name, all] : found)
            expected.push_back(name + ":" + std::to_string(*all.begin()) + "-" +
                               std::to_string(*all.rbegin()));
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        // Order is left open because the map sorts by name while the shader lists functions in an
        // order of its own.
        ASSERT_THAT(depths(graphs), testing::UnorderedElementsAreArray(expected))
            << "seed " << seed;
    }
}

struct CallCase {
    const char* name;
    std::vector<std::pair<const char*, const char*>> functions;  // with what they call
    std::vector<std::string> depths;
};

class CallDepths : public testing::TestWithParam<CallCase> {};

TEST_P(CallDepths, CountTheWaysFromMain) {
    std::string text;
    for (auto [name, callees] : GetParam().functions) text += function(name, callees);
    FlowGraphs graphs(text);
    ASSERT_EQ(graphs.build(), TZC_OK);
    EXPECT_EQ(depths(graphs), GetParam().depths);
    EXPECT_THAT(checkFlow(graphs.shader.get()), IsEmpty());
}

// In Unused, G's call does not save H, because nothing reaches G from main. In
// DiamondWithShortcut, H is called by main directly, depth 1, and through F or G, depth 2. In
// CallEachOther, F is at 1 from main and at 2 through G, and the way back to F counts no further.
INSTANTIATE_TEST_SUITE_P(
    CallGraph, CallDepths,
    testing::Values(CallCase{"Unused",
                             {{"main", "F"}, {"F", ""}, {"G", "H"}, {"H", ""}},
                             {"main:0-0", "F:1-1"}},
                    CallCase{"Diamond",
                             {{"main", "FG"}, {"F", "H"}, {"G", "H"}, {"H", ""}},
                             {"main:0-0", "F:1-1", "G:1-1", "H:2-2"}},
                    CallCase{"DiamondWithShortcut",
                             {{"main", "FGH"}, {"F", "H"}, {"G", "H"}, {"H", ""}},
                             {"main:0-0", "F:1-1", "G:1-1", "H:1-2"}},
                    CallCase{"CallsItself", {{"main", "F"}, {"F", "F"}}, {"main:0-0", "F:1-1"}},
                    CallCase{"CallEachOther",
                             {{"main", "FG"}, {"F", "G"}, {"G", "F"}},
                             {"main:0-0", "F:1-2", "G:1-2"}}),
    [](const auto& info) { return info.param.name; });

TEST(CallGraph, HasOneEdgeForAllCallsOfAFunction) {
    FlowGraphs graphs(function("main", "FGF") + function("F", "") + function("G", ""));
    ASSERT_EQ(graphs.buildCallGraph(), TZC_OK);
    const TZC_CALL_GRAPH_NODE* main = graphs.function("main")->callNode;
    const auto callSites = tzc::arrayOf<NUR_Inst*>(main->callSites);
    // The node lists all three calls in order, F, G, F, while the edge to F holds the first and
    // the third.
    ASSERT_EQ(callSites.size(), 3u);
    const auto edges = tzc::successorEdgesOf<TZC_CALL_EDGE>(main);
    const auto callsOfF = tzc::arrayOf<NUR_Inst*>((*edges.begin())->callSites);
    EXPECT_THAT(std::vector(callsOfF.begin(), callsOfF.end()),
                ElementsAre(callSites[0], callSites[2]));
}

// A main function can have callers of its own, as when one kernel calls another.
TEST(CallGraph, StartsAtMainWhoeverCallsIt) {
    // The third function is written out because function() can name only callees of one letter. It
    // calls main, yet main stays at depth 0 and the caller itself is dropped as unreachable.
    FlowGraphs graphs(function("main", "F") + function("F", "") + "function @other(void)() {\n" +
                      "CALL @main\n RET\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    EXPECT_THAT(depths(graphs), ElementsAre("main:0-0", "F:1-1"));
}

TEST(CallGraph, LeavesALibraryWhole) {
    // Each of these three changes alone must make the build keep functions that main does not
    // reach. They capture nothing, so they convert to plain function pointers and fit in one list.
    const auto withoutMain = [](NUR_Shader* shader) { shader->mainFunction = nullptr; };
    const auto asLibrary = [](NUR_Shader* shader) { shader->isLibrary = 1; };
    const auto withFlag = [](NUR_Shader* shader) {
        shader->flags |= NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS;
    };
    for (auto prepare :
         std::initializer_list<void (*)(NUR_Shader*)>{withoutMain, asLibrary, withFlag}) {
        FlowGraphs graphs(function("main", "") + function("F", "H") + function("G", "H") +
                          function("H", "") + function("R", "R"));
        // Must come before the build, which is to see the changed shader.
        prepare(graphs.shader.get());
        ASSERT_EQ(graphs.build(), TZC_OK);
        EXPECT_TRUE(tzcNUR_IsCFGBuilt(graphs.shader.get()));
        // F and G have no caller and start at 0, so H is at 1. R is called by nobody but itself,
        // so no start reaches it: its smallest depth reads 4294967295, the largest 32-bit value,
        // and its largest 0.
        EXPECT_THAT(depths(graphs),
                    ElementsAre("main:0-0", "F:0-0", "G:0-0", "H:1-1", "R:4294967295-0"));
        EXPECT_THAT(checkReachability(graphs.shader.get()), IsEmpty());
    }
}

// Thirty diamonds in a row have a thousand million ways through them.
TEST(CallGraph, DoesNotWalkEveryWay) {
    std::string text = "function @main(void)() {\n CALL @f0\n RET\n }\n";
    const auto name = [](char letter, int i) { return letter + std::to_string(i); };
    // Each f calls an a and a b, and both call the next f, so the ways double with each round, to
    // 2^30 at f30. These names have more than one letter, so the text is written without
    // function().
    for (int i = 0; i < 30; ++i) {
        text += "function @" + name('f', i) + "(void)() {\n CALL @" + name('a', i) + "\n CALL @" +
                name('b', i) + "\n RET\n }\n";
        for (const char side : {'a', 'b'}) {
            text += "function @" + name(side, i) + "(void)() {\n CALL @" + name('f', i + 1) +
                    "\n RET\n }\n";
        }
    }
    FlowGraphs graphs(text + "function @f30(void)() {\n RET\n }\n");
    ASSERT_EQ(graphs.buildCallGraph(), TZC_OK);
    // f0 is at depth 1 and each of the 30 diamonds adds 2, which makes 61. All ways are equally
    // long, so smallest and largest agree.
    EXPECT_EQ(graphs.function("f30")->callNode->minCallDepth, 61u);
    EXPECT_EQ(graphs.function("f30")->callNode->maxCallDepth, 61u);
}

TEST(CallGraph, CanLoseAFunction) {
    FlowGraphs graphs(function("main", "F") + function("F", ""));
    ASSERT_EQ(graphs.build(), TZC_OK);
    NUR_Function* removed = graphs.function("F");
    EXPECT_EQ(tzcCG_RemoveFuncNode(&graphs.callGraph, removed->callNode, 1), TZC_OK);
    // Removal also clears the function's pointer to its node, and the function no longer shows up
    // among the shader's functions.
    EXPECT_EQ(removed->callNode, nullptr);
    EXPECT_THAT(depths(graphs), ElementsAre("main:0-0"));
    EXPECT_EQ(graphs.callGraph.blockTable.entryCount, 4u);  // main's blocks

    // A graph that was never built, all zero, must be accepted by the destroy call as well.
    TZC_CALL_GRAPH none{};
    EXPECT_EQ(tzcNUR_DestroyCallGraph(&none), TZC_OK);
}

}  // namespace
