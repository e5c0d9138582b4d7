// A data flow that passes have kept up may know less than a new one, but nothing else.
#include <map>
#include <random>
#include <set>

#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "legacy/opt/optimize.h"

using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

using LegacyFlowUpkeep = LegacyOptimizerTest;

// "code 7 reads component 1 of source 0 from code 3", and the like.
std::set<std::string> claimsOf(const ztOPTIMIZER* optimizer) {
    // Turns what the data flow holds into sentences, so that two flows over the same codes can be
    // compared as sets. A code is named by its id and not by its address or place.
    std::set<std::string> claims;
    for (const ztOPT_CODE* code : optimizer->flow.order) {
        const std::string name = "code " + std::to_string(code->id);
        for (const Read& read : readsOf(optimizer, code)) {
            if (read.isImplicit) continue;
            const std::string what = name + " reads " + std::to_string(read.components) + " at " +
                                     std::to_string(static_cast<int>(read.place));
            claims.insert(what);
            // A definer gives a second claim and keeps the first, so a flow that has lost the
            // definer merely makes fewer claims.
            if (const ztOPT_CODE* definer = definerOf(optimizer, &read))
                claims.insert(what + " from " + std::to_string(definer->id));
        }
        // Slots are claimed just for codes that pass both of these checks; the reads of the others
        // are in the set already.
        if (!hasPlainRegisters(code->instruction) || !hasPlainTarget(optimizer, code->instruction))
            continue;
        for (const Value& value : valuesOf(optimizer, code))
            if (!value.isGone) claims.insert(name + " writes " + std::to_string(value.slot));
    }
    return claims;
}

// The array is one cell of the data flow, though the only index into it is dead.
TEST_F(LegacyFlowUpkeep, DoesNotOutliveTheTempsThatItWasBuiltOn) {
    options[ztOPTION_INLINE_LEVEL] = 0;
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\nattribute int4 a\noutput int4 o = t1\nvariable int4 v[2] = t5\nMOV i2, 0\n"
        "MOV i6.y, 3\nMOV i4, a\nADD i1, i6.y, i4\nMOV i3, i5[i2.x]\nCALL f\nfunction f() "
        "{\nRET\n}");
    // The order matters: the dead code goes first, and the two later passes then work on the flow
    // that this removal leaves behind.
    const auto passes = [](ztOPTIMIZER* optimizer) {
        TZC_TRY(ztOpt_RemoveDeadCode(optimizer));
        TZC_TRY(ztOpt_InlineFunctions(optimizer));
        return ztOpt_OptimizeMOVInstructions(optimizer);
    };
    EXPECT_EQ(keepsBehaviour(shader.get(), [&] { runLegacyPass(shader.get(), passes); }), "");
}

// Runs a random row of passes, notes what the kept flow claims, builds the flow anew on the same
// optimizer and demands that the old claims are a subset of the new ones.
TEST_F(LegacyFlowUpkeep, ClaimsOnlyWhatANewDataFlowFindsToo) {
    constexpr LegacyPass kKeepers[] = {ztOpt_RemoveDeadCode, ztOpt_OptimizeMOVInstructions,
                                       ztOpt_PropagateConstants};
    uint32_t keptCount = 0;
    for (const uint32_t seed : seeds(100)) {
        std::mt19937 random(seed);
        const LegacyShaderPtr shader = makeRandomLegacy(seed, {.branches = seed % 2 == 0});
        ztOPTIMIZER optimizer;
        ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
        // Gives one to six passes, and the same pass may come up more than once.
        for (uint32_t passes = 1 + random() % 6; passes--;)
            ASSERT_GE(kKeepers[random() % std::size(kKeepers)](&optimizer), 0);
        // Once a pass has given the flow up there is nothing to compare.
        if (!optimizer.flow.isKeptUp) continue;
        ++keptCount;
        const std::set<std::string> kept = claimsOf(&optimizer);
        // Copied by value, since the rebuild below writes into the same codes.
        std::map<const ztOPT_CODE*, CodeFlow> users;
        for (const ztOPT_CODE* code : optimizer.codes) users[code] = code->flow;

        ASSERT_EQ(ztOpt_BuildDataFlow(&optimizer), ztSTATUS_OK);
        const std::set<std::string> built = claimsOf(&optimizer);
        for (const std::string& claim : kept) ASSERT_TRUE(built.contains(claim)) << seed << claim;
        for (const ztOPT_CODE* code : optimizer.codes) {
            // Other users are the vaguest answer, which no new finding can contradict.
            if (users[code].hasOtherUsers) continue;
            ASSERT_FALSE(code->flow.hasOtherUsers) << seed << " code " << code->id;
            // The new flow may find that the one user is gone, but not that it is a different one.
            ASSERT_THAT(code->flow.user, testing::AnyOf(nullptr, users[code].user)) << seed;
        }
    }
    // Without this the test would also pass if the passes gave up the flow for every seed.
    EXPECT_GT(keptCount, 20u);
}

}  // namespace
