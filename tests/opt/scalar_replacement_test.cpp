#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_SCL);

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

TEST(ScalarReplacement, LeavesMembersThatAnIndexReaches) {
    expectRewrites({.passes = {kPass}, .prepare = joinMembers},
                   {{"MOV last[0], a; MOV last[1], b; AND_BITWISE k.x, i.x, 1; ADD k.x, k.x, 2; "
                     "LDARR o, first, k.x; ADD p, last[1], a",
                     Rewrite::kUnchanged, kMembers}});
}

TEST(ScalarReplacement, RandomShaders) {
    expectOnRandomShaders({kPass}, 20);
}

}  // namespace
