// A function of a library below a chain of calls that fills the chip's stack, and arrays that fill
// its memory. The generators refuse a chain that is too long, so a link that succeeds has cut it.
#include "bed/nur/passes.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "whole/roads.h"

namespace {

// Each calls the one before, too often for the budget of an inliner.
std::string chainOf(uint32_t depth, uint32_t calls) {
    std::string text =
        "vec4 f0(vec4 x) { return roundEven(reflect(x, u)) + inverse(mat2(x))[0].xyxy; }\n";
    for (uint32_t level = 1; level <= depth; ++level) {
        text += level < depth ? "vec4 f" + std::to_string(level) + "(vec4 x) {"
                              : "void main() { vec4 x = v;";
        for (uint32_t i = 0; i < calls; ++i)
            text += "x = f" + std::to_string(level - 1) + "(x.yzwx * u);";
        text += level < depth ? "return x; }\n" : "o = x; }";
    }
    return text;
}

TEST(CallStack, HasRoomForALibraryFunctionBelowTheDeepestCall) {
    for (const auto& [depth, calls] : {std::pair{3u, 12u}, {5u, 2u}}) {
        const auto modules = pairWith(chainOf(depth, calls));
        for (const uint32_t number : kAllRoads) {
            for (const char* text : {"", "-IL:off", "-IL:level:1"}) {
                const PassOptionText options(text);
                const Road road(number);
                EXPECT_EQ(road.prepare(modules, true)(), ztSTATUS_OK)
                    << "depth " << depth << ", road " << number << " " << text;
            }
        }
    }
}

// Copied at every call, the deepest function would be there a million times and more.
TEST(CallStack, RefusesWhatWouldOutgrowEveryChip) {
    const auto modules = pairWith(chainOf(60, 2));
    for (const uint32_t road : kAllRoads) {
        const auto link = Road(road).prepare(modules);
        const std::string said = hepTestPrintedBy([&] { (void)link(); });
        const auto [status, reason] =
            road == kVulkanRoad
                ? std::pair{ztSTATUS_OUT_OF_RESOURCES, "too long without calls"}
                : std::pair{ztSTATUS_TOO_MANY_INSTRUCTIONS, "too long where .* is called"};
        EXPECT_EQ(faultOfReport(said, status, reason), "") << "road " << road;
    }
}

// 70,000 vectors for each thread
TEST(SpillMemory, RefusesArraysThatItHasNoRoomFor) {
    const auto link =
        Road(kVulkanRoad)
            .prepare(pairWith("void main() { vec4 a[70000]; a[n] = v; o = a[n / 2]; }"));
    const std::string said = hepTestPrintedBy([&] { (void)link(); });
    EXPECT_EQ(faultOfReport(said, ztSTATUS_OUT_OF_RESOURCES, "take 1120000 bytes in the fragment"),
              "");
}

}  // namespace
