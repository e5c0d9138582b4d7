/*
 * Gives one pass short programs and compares the code it leaves with an expected text, in which
 * the element arr[2] has become a variable of its own, arr$2. A row with one program, or with
 * kUnchanged, expects the code to stay. Where a case depends on more than the code, a prepare
 * function changes the shader before the pass sees it.
 */
#include "bed/option_word.h"
#include "opt/judge.h"
#include "tzc/debuginfo.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_SCL);

// The choice is made for each array by itself: in the fourth row more is split while arr, read at
// k.x, stays whole. Constant indexes are not always enough, as the rows with table[places], outs
// and large[64] show.
TEST(ScalarReplacement, SplitsWhatNoIndexReaches) {
    expectRewrites(
        {kPass},
        {
            {"MOV arr[2], a; MOV arr[0], b; ADD o, arr[0], arr[2]",
             "MOV arr$2, a; MOV arr$0, b; ADD o, arr$0, arr$2"},
            {"MOV arr[0], a; MOV arr[1], b; AND_BITWISE k.x, i.x, 1; LDARR o, arr, k.x"},
            {"MOV arr[0], a; MOV arr[1], b; AND_BITWISE k.x, i.x, 1; MOV o, arr[k.x]"},
            {"MOV more[1], a; STARR arr, 0, more[1]; STARR arr, 1, b; AND_BITWISE k.x, i.x, 1; "
             "LDARR "
             "o, arr, k.x",
             "MOV more$1, a; STARR arr, 0, more$1; STARR arr, 1, b; AND_BITWISE k.x, i.x, 1; LDARR "
             "o, arr, k.x",
             "vec4[2] global more;"},
            {"MOV places[0], 1; MOV places[1], 2; MOV o, table[places]; MOV oi, places[1]",
             Rewrite::kUnchanged, "int[2] global places;"},
            {"MOV outs[1], table[1]", Rewrite::kUnchanged, "vec4[2] out layout(location=5) outs;"},
            {"STARR arr, 0, a; STARR arr, 1, b; LDARR o, arr, 1"},
            {"MOV large[64], a; MOV o, large[64]", Rewrite::kUnchanged, "vec4[70] global large;"},
        });
}

// k.x is 2 or 3 here, so the load through first lands in last, whose own indexes are all constant.
TEST(ScalarReplacement, LeavesMembersThatAnIndexReaches) {
    expectRewrites({.passes = {kPass}, .prepare = joinMembers},
                   {{"MOV last[0], a; MOV last[1], b; AND_BITWISE k.x, i.x, 1; ADD k.x, k.x, 2; "
                     "LDARR o, first, k.x; ADD p, last[1], a",
                     Rewrite::kUnchanged, kMembers}});
}

// It would find nothing in the registers where it looks for the elements.
TEST(ScalarReplacement, LeavesWhatADebuggerLooksFor) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    // The shader gets a pointer to info, and info one to place, so both have to outlive the call
    // of expectRewrites.
    TZC_DI_SW_LOCATION place = {.isRegister = 1};
    TZC_DI_CONTEXT info = {};
    info.swLocs = &place;
    info.swLocCount = 1;
    const auto prepare = [&](NUR_Shader* shader) {
        const NUR_Symbol* array = findSymbol(shader, "arr");
        // The registers are known only once the shader exists. regLast is the last one used, while
        // endVirReg is one past it, hence the subtraction.
        place.regFirst = static_cast<uint16_t>(array->firstVirReg);
        place.regLast = static_cast<uint16_t>(array->endVirReg - 1);
        shader->debugInfo = &info;
    };
    // The split of more shows that the pass did run and left out arr alone.
    expectRewrites({.passes = {kPass}, .prepare = prepare},
                   {{"MOV arr[0], a; MOV more[1], b; ADD o, arr[0], more[1]",
                     "MOV arr, a; MOV more$1, b; ADD o, arr, more$1", "vec4[2] global more;"}});
}

// Callers that are yet to be linked know the array by its name.
TEST(ScalarReplacement, LeavesGlobalsOfLibraries) {
    // A shader without a main function has nothing to start, so the code is compared but not run.
    const auto prepare = [](NUR_Shader* shader) { shader->mainFunction = nullptr; };
    expectRewrites({.passes = {kPass}, .isRun = false, .prepare = prepare},
                   {{"MOV arr[0], a; MOV arr[1], b; ADD o, arr[0], arr[1]"}});
}

TEST(ScalarReplacement, RandomShaders) {
    expectOnRandomShaders({kPass}, 20);
}

}  // namespace
