// What one more statement costs, in a small program and in one that is four times as long, for many
// shapes of code: it should be the same. `growth_bench "loops in a row" 400` does one shape from
// another size on.
#include <time.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "growth_shapes.h"
#include "programs.h"

namespace {

// Of this thread, so that other work on the machine hardly counts.
double processorSeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

std::vector<Source> sourcesOf(const growth::Shape& shape, int count) {
    growth::Writer writer(count);
    const growth::Program program = shape.write(writer);
    std::vector<Source> sources;
    if (!program.vertex.empty()) sources.push_back({Stage::Vertex, program.vertex});
    if (!program.fragment.empty()) sources.push_back({Stage::Fragment, program.fragment});
    if (!program.compute.empty()) sources.push_back({Stage::Compute, program.compute});
    return sources;
}

// The shortest of some links: the others have been disturbed.
double secondsFor(const std::vector<Source>& sources, bool isVulkan) {
    constexpr double kEnough = 0.2;
    constexpr int kMost = 20;
    const std::vector<GlslModule> modules = compileGlslModules(sources);
    double least = 1e9, all = 0;
    for (int i = 0; i < kMost && all < kEnough; ++i) {
        const auto measure = [&](const Step& step) {
            const double start = processorSeconds();
            step();
            const double seconds = processorSeconds() - start;
            least = std::min(least, seconds);
            all += seconds;
        };
        link(isVulkan, modules, measure);
    }
    return least;
}

// What the program costs without the statements is not theirs.
void show(const growth::Shape& shape, int count) {
    std::printf("%-18s%6d", shape.name, count);
    for (const bool isVulkan : {true, false}) {
        try {
            constexpr int kFew = 2;
            const double fixed = secondsFor(sourcesOf(shape, kFew), isVulkan);
            double costs[2];
            for (const int i : {0, 1}) {
                const int length = i ? 4 * count : count;
                costs[i] = (secondsFor(sourcesOf(shape, length), isVulkan) - fixed) /
                           (length - kFew) * 1e6;
            }
            std::printf("%10.1f%10.1f%6.2f", costs[0], costs[1], costs[1] / costs[0]);
        } catch (const Error& error) {
            std::printf("  %-24.24s", error.what());
        }
        std::fflush(stdout);
    }
    std::printf("\n");
}

}  // namespace

int main(int argc, char** argv) try {
    setUp();
    std::printf(
        "Microseconds for a statement, and how much that grows with four times as many\n"
        "%24s%26s%26s\n",
        "", "as Vulkan", "as OpenGL");
    for (const growth::Shape& shape : growth::kShapes) {
        if (argc > 1 && std::string(argv[1]) != shape.name) continue;
        show(shape, argc > 2 ? std::atoi(argv[2]) : shape.count);
    }
    return 0;
} catch (const Error& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
