// The smallest shaders that once came out wrong, or not at all.
#include <gtest/gtest.h>

#include "bed/program/stage.h"

namespace {

constexpr char kHead[] = R"(VK:fragment
vec4 in layout(location=0) f;
ivec4 in flat layout(location=1) n;
uvec2 uniform known = uvec2(5u, 12u);
vec4 out layout(location=0) floats;
ivec4 out layout(location=1) ints;
uvec4 out layout(location=2) uints;
uint global u;
function @main(void)() {
)";

TEST(FoundFaults, StayMended) {
    const char* cases[] = {
        // The chip has no absolute value of integers, and one type for all sources.
        "ADD ints, n.abs.neg, n.yzwx",
        "CONVERT ints, f.abs",
        "CONVERT floats, n.abs",
        "CSELECT.gz floats, n, f.neg, f.abs.wzyx",
        "CSELECT.gz ints, f, n.neg, n.wzyx",
        // The negative of an immediate is no subtrahend.
        "MOV u, known.x \n SUBSAT uints, uvec4(15u, 48u, 3u, 62u), uvec4 u.xxxx",
    };
    for (const char* code : cases) {
        for (const char* chip : {"reference", "full"}) {
            EXPECT_EQ(
                compilesRight(kHead + std::string(code) + "\nRET\n}\n", {.chip = useChip(chip)}),
                "")
                << code;
        }
    }
}

}  // namespace
