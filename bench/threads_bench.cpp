// What a driver's process meets: how many programs its threads link in a second, what the first
// link costs, and how long a link waits while another thread has a library compiled.
//
// The rates need a machine with nothing else to do. The processor time of a link does not, and
// grows with the threads if they hand memory to each other.
#include <time.h>

#include <atomic>
#include <barrier>
#include <chrono>
#include <cstdio>
#include <thread>

#include "programs.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr bool kDoors[] = {true, false};

double millisecondsOf(const Step& step) {
    const Clock::time_point start = Clock::now();
    step();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

double linkTime(bool isVulkan, const std::vector<GlslModule>& modules) {
    double time = 0;
    link(isVulkan, modules, [&](const Step& step) { time = millisecondsOf(step); });
    return time;
}

std::vector<GlslModule> programOf(std::string_view call) {
    const Source sources[] = {
        {Stage::Vertex,
         "#version 450\nlayout(location = 0) in vec4 a; void main() { gl_Position = a; }"},
        {Stage::Fragment,
         "#version 450\nlayout(location = 0) out vec4 color; layout(binding = 0) uniform Numbers "
         "{ vec4 u[2]; };\nvoid main() { color = " +
             std::string(call) + "; }"}};
    return compileGlslModules(sources);
}

double processorMicroseconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}

struct Speed {
    double linksPerSecond;
    double processorTime;  // of a link, in microseconds
};

// Every thread links all of the examples for half a second. Only the time inside the library
// counts, while the other threads go on.
Speed speedOf(bool isVulkan, uint32_t threadCount,
              const std::vector<std::vector<GlslModule>>& programs) {
    std::atomic<double> rate = 0, processorTime = 0;
    std::barrier start(threadCount);
    std::vector<std::jthread> threads;
    for (uint32_t i = 0; i < threadCount; ++i)
        threads.emplace_back([&, i] {
            for (const auto& program : programs) (void)linkTime(isVulkan, program);
            start.arrive_and_wait();
            double time = 0, ownProcessorTime = 0;
            uint32_t count = 0;
            const Clock::time_point end = Clock::now() + std::chrono::milliseconds(500);
            for (size_t next = i; Clock::now() < end || count < programs.size(); ++next, ++count)
                link(isVulkan, programs[next % programs.size()], [&](const Step& step) {
                    const double before = processorMicroseconds();
                    time += millisecondsOf(step);
                    ownProcessorTime += processorMicroseconds() - before;
                });
            rate += 1000 * count / time;
            processorTime += ownProcessorTime / count / threadCount;
        });
    threads.clear();
    return {rate, processorTime};
}

void showThreads() {
    std::vector<std::vector<GlslModule>> programs;
    for (const Example& example : kExamples)
        if (!example.length) programs.push_back(compileGlslModules(sourcesOf(example)));
    std::printf("\nLinks a second, and microseconds of processor time of each\n%-24s%18s%18s\n",
                "threads", "as Vulkan", "as OpenGL");
    double single[2] = {};
    for (const uint32_t count : {1, 2, 4, 8}) {
        std::printf("%-24u", count);
        for (const bool isVulkan : kDoors) {
            const auto [rate, processorTime] = speedOf(isVulkan, count, programs);
            if (count == 1) single[isVulkan] = rate;
            std::printf("%6.0f%5.1fx%6.0f", rate, rate / single[isVulkan], processorTime);
        }
        std::printf("\n");
    }
}

// A process of its own for each start.
void showStarts(const std::string& program) {
    std::printf("Milliseconds of a process's first link, and of a later one\n%-24s%18s%18s\n", "",
                "as Vulkan", "as OpenGL");
    for (const char* name : {"no library files", "those of the first start"}) {
        std::printf("%-24s", name);
        std::fflush(stdout);
        for (const char* door : {" vulkan", " opengl"})
            if (std::system((program + door).c_str())) throw Error(Error::Library, "no start");
        std::printf("\n");
    }
}

void start(bool isVulkan) {
    const std::vector<GlslModule> modules = programOf("reflect(u[0], u[1])");
    const double first = linkTime(isVulkan, modules);
    double later = first;
    for (int i = 0; i < 20; ++i) later = std::min(later, linkTime(isVulkan, modules));
    std::printf("%11.1f%7.2f", first, later);
}

// The functions of the one program are there, those of the other are in no file.
void showWaits() {
    std::printf(
        "\nMilliseconds of the longest link while another thread has a library compiled\n%-24s",
        "");
    const std::vector<GlslModule> warm = programOf("reflect(u[0], u[1])"),
                                  cold = programOf("roundEven(u[0])");
    for (const bool isVulkan : kDoors) {
        (void)linkTime(isVulkan, warm);
        require(ztSHADER_FreeRecompilerLibrary());
        require(tzcFreeNurIntrinsicLib());
        (void)linkTime(isVulkan, warm);
        ztGetOptimizerOption()[ztOPTION_LIB_SHADER_FILE] = 0;
        std::atomic<bool> isCompiled = false;
        double compile = 0, longest = 0;
        std::jthread compiler([&] {
            compile = linkTime(isVulkan, cold);
            isCompiled = true;
        });
        while (!isCompiled) longest = std::max(longest, linkTime(isVulkan, warm));
        compiler.join();
        ztGetOptimizerOption()[ztOPTION_LIB_SHADER_FILE] = 1;
        std::printf("%10.2f of%5.0f", longest, compile);
    }
    std::printf("\n");
}

}  // namespace

int main(int argc, char** argv) try {
    setUp();
    if (argc > 1 && !std::string(argv[1]).starts_with("-")) {
        start(argv[1] == std::string("vulkan"));
        return 0;
    }
    const LibraryFolder folder;
    showStarts(argv[0]);
    showWaits();
    showThreads();
    return 0;
} catch (const Error& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
