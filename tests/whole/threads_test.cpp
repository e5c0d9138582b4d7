// `./dev test` runs these under the thread sanitizer too.
#include <thread>

#include "hep_chips.h"
#include "whole/roads.h"

namespace {

void runAtOnce(const std::vector<Link>& links) {
    std::vector<std::jthread> threads;
    for (const Link& link : links) threads.emplace_back([&] { EXPECT_EQ(link(), ztSTATUS_OK); });
}

// It comes first in its process, which has read no option yet. The front ends start on the threads
// too, as they ask for options.
TEST(Threads, MayStartWithTheFirstCompile) {
    setenv("KD_OPTION", "-LIBSHADERFILE:0", true);
    *ztGetHWCaps() = *chips::named("full");
    (void)ztInitGLSLCaps(ztGetGLSLCaps());
    frontend::legacy::installCompilers();
    const Link whole = [] {
        return prepareForVulkan(pairWith(kOrdinaryShader), {*ztGetHWCaps()})();
    };
    runAtOnce({4, whole});
}

// No library is there when they start.
TEST(Threads, CompileLinkAndPatchAtOnce) {
    const auto modules = pairWith(kOrdinaryShader);
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        const Road vulkan(kVulkanRoad), legacy(level);
        forgetLibraries();
        std::vector<Link> links;
        for (uint32_t i = 0; i < 8; ++i) {
            const bool isVulkan = level == ztNURCG_FULL_LINKER && i % 4 == 3;
            links.push_back((isVulkan ? vulkan : legacy).prepare(modules, i % 2));
        }
        SCOPED_TRACE(level);
        runAtOnce(links);
    }
}

// The flags of one link mean nothing to another, nor to a Vulkan program, which needs level 2.
TEST(Threads, LinkWithOtherFlagsAtOnce) {
    const auto modules = pairWith(kOrdinaryShader);
    std::vector<Link> links;
    for (uint32_t i = 0; i < 3; ++i)
        for (const uint32_t road :
             {uint32_t{ztNURCG_LEGACY}, uint32_t{ztNURCG_FULL_LINKER}, kVulkanRoad})
            links.push_back(Road(road).prepare(modules));
    runAtOnce(links);
    for (const Link& link :
         {Road(ztNURCG_LEGACY).prepare(modules), Road(kVulkanRoad).prepare(modules)})
        EXPECT_EQ(link(), ztSTATUS_OK);
}

}  // namespace
