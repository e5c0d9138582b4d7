// How front ends number intrinsics.
#include "nur/code/intrinsics.h"

#include <gmock/gmock.h>

#include <set>
#include <string_view>

namespace {

// Looks up the kind for a pair of instruction set and index, and checks it through the table of
// kind names. A second test makes sure that no two kinds share a name.
TEST(Intrinsics, KindsOfExtendedInstructions) {
    struct Case {
        uint32_t set, index;
        const char* name;
    };
    // Both sets are probed at their last index and one past it: 81 and 82, 26 and 27. What lies
    // outside, like the unknown set 2, gives "NONE".
    for (const Case& c : {
             Case{NUR_INTRINSET_GLSL_STD_450, 0, "NONE"},
             Case{NUR_INTRINSET_GLSL_STD_450, 1, "roundEven"},
             Case{NUR_INTRINSET_GLSL_STD_450, 2, "roundEven"},
             Case{NUR_INTRINSET_GLSL_STD_450, 25, "atan2"},
             Case{NUR_INTRINSET_GLSL_STD_450, 46, "mix"},
             Case{NUR_INTRINSET_GLSL_STD_450, 58, "packHalf2x16"},
             Case{NUR_INTRINSET_GLSL_STD_450, 69, "normalize"},
             Case{NUR_INTRINSET_GLSL_STD_450, 81, "nclamp"},
             Case{NUR_INTRINSET_GLSL_STD_450, 82, "NONE"},
             Case{NUR_INTRINSET_NUR, 0, "transpose"},
             Case{NUR_INTRINSET_NUR, 11, "image_fetch"},
             Case{NUR_INTRINSET_NUR, 26, "image_query_size_for_sampler"},
             Case{NUR_INTRINSET_NUR, 27, "NONE"},
             Case{NUR_INTRINSET_NUR, UINT32_MAX, "NONE"},
             Case{2, 1, "NONE"},
         }) {
        EXPECT_STREQ(NUR_IntrinsicKindNames[NUR_IntrisicGetKind(c.set, c.index)], c.name)
            << c.set << ", " << c.index;
    }
    // Ties the end of the table to the end of the enum, so a name left out or added shows up.
    EXPECT_STREQ(NUR_IntrinsicKindNames[NUR_INTRIN_LAST], "LAST");
}

// A function of a library is found by the name.
TEST(Intrinsics, EachHasANameOfItsOwn) {
    // As string_view the names are compared by their text, not by address.
    std::set<std::string_view> names;
    for (const char* name : NUR_IntrinsicKindNames) EXPECT_TRUE(names.insert(name).second) << name;
}

}  // namespace
