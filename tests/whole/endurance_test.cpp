// What shows only in very many shaders or in very large ones. The sanitizers change both the heap
// and the stack, so these run in the optimised build alone.
#include <malloc.h>
#include <pthread.h>

#include "support/chunk_store.h"
#include "whole/roads.h"

namespace {

// Links shaders over the roads of kAllRoads and measures what the links leave behind and how much
// stack they need. One test repeats an ordinary link and compares the memory held after ten links
// with that after a thousand. The other builds long shader texts from repeated pieces and runs
// each link on a thread with a stack of 512 KiB, while the preparation stays on the test's own
// stack.
size_t bytesHeld() {
    tzc::releaseSpareChunks();
    const struct mallinfo2 heap = mallinfo2();
    // uordblks has the blocks in use in the arenas, and hblkhd those that malloc maps on their
    // own; the regions of the chunk store are added to both.
    return heap.uordblks + heap.hblkhd + tzc::bytesInRegions();
}

TEST(Endurance, AThousandLinksHoldNoMoreThanTen) {
    constexpr size_t kRuntimesOwn = 64 << 10;  // freed blocks that it keeps at hand count as in use
    const auto modules = pairWith(kOrdinaryShader);
    for (const uint32_t number : kAllRoads) {
        const Road road(number);
        size_t afterTen = 0;
        for (uint32_t i = 1; i <= 1000; ++i) {
            // Odd links pass 1 and even ones 0, so the first ten have used both forms before the
            // mark is taken.
            ASSERT_EQ(road.prepare(modules, i % 2)(), ztSTATUS_OK) << "road " << number;
            if (i == 10) afterTen = bytesHeld();
        }
        EXPECT_LE(bytesHeld(), afterTen + kRuntimesOwn) << "road " << number;
    }
}

// '#' in the text becomes the number of the copy, and '@' the one before.
std::string times(uint32_t count, std::string_view text) {
    std::string result;
    // Counts from 1, so two copies of "t# = t@;" give "t1 = t0;t2 = t1;", and the text before them
    // must declare t0.
    for (uint32_t i = 1; i <= count; ++i) {
        for (const char c : text)
            result += c == '#'   ? std::to_string(i)
                      : c == '@' ? std::to_string(i - 1)
                                 : std::string{c};
    }
    return result;
}

template <class Work>
void onStackOf(size_t size, Work work) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, size);
    const auto run = [](void* argument) -> void* {
        // The thread gets only the address of work, which stays valid because the join below comes
        // before the return.
        return (*static_cast<Work*>(argument))(), nullptr;
    };
    pthread_t thread;
    // A failed assertion returns here, so pthread_join never gets a thread that was not made.
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

struct Large {
    const char* name;
    std::string text;
};

class LargeShader : public testing::TestWithParam<Large> {};

TEST_P(LargeShader, FitsASmallStack) {
    const auto modules = pairWith(GetParam().text);
    for (const uint32_t number : kAllRoads) {
        const Road road(number);
        const auto link = road.prepare(modules);
        onStackOf(512 << 10, [&] { EXPECT_EQ(link(), ztSTATUS_OK) << "road " << number; });
    }
}

std::string mainOf(const std::string& statements) {
    return "void main() { vec4 t = v;" + statements + "o = t; }";
}

INSTANTIATE_TEST_SUITE_P(
    Endurance, LargeShader,
    testing::Values(
        Large{"OneChain", mainOf(times(8000, "t = t.yzwx * u;"))},
        Large{"Copies", mainOf("vec4 t0 = t;" + times(8000, "vec4 t# = t@.yzwx;") + "t = t8000;")},
        Large{"Branches", mainOf(times(3000, "if (t.x > u.x) t = t.yzwx; t *= u;"))},
        Large{"ConditionalWrites", mainOf(times(500, "if (t.x > u.x) t = t.yzwx * u;"))},
        Large{"NestedBranches", mainOf(times(1000, "if (t.x > u.x) { t *= u;") + times(1000, "}"))},
        Large{"NestedLoops", mainOf(times(200, "while (t.x > u.x) { t *= u;") + times(200, "}"))},
        Large{"Cases", mainOf("switch (n) {" + times(2000, "case #: t *= u; break;") + "}")},
        Large{"NestedCalls", "vec4 f0(vec4 x) { return x; }" +
                                 times(190, "vec4 f#(vec4 x) { return f@(x * u); }") +
                                 mainOf("t = f190(t);")}),
    [](const auto& info) { return info.param.name; });

}  // namespace
