#include <thread>

#include "whole/roads.h"

namespace {

// No library is there when they start. `./dev test` runs this under the thread sanitizer too.
TEST(Threads, CompileLinkAndPatchAtOnce) {
    const auto modules = pairWith(kOrdinaryShader);
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        const Road vulkan(kVulkanRoad), legacy(level);
        forgetLibraries();
        std::vector<std::function<ztSTATUS()>> links;
        for (uint32_t i = 0; i < 8; ++i) {
            const bool isVulkan = level == ztNURCG_FULL_LINKER && i % 4 == 3;
            links.push_back((isVulkan ? vulkan : legacy).prepare(modules, i % 2));
        }
        std::vector<std::jthread> threads;
        for (const auto& link : links)
            threads.emplace_back([&] { EXPECT_EQ(link(), ztSTATUS_OK) << "level " << level; });
    }
}

}  // namespace
