// What a link costs in processor instructions, which no load of the machine disturbs, and in time:
// the first one that a driver does, with its libraries still in their files, and any later one.
// Where the system does not let a program count them, valgrind does.
#include <linux/perf_event.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "programs.h"

namespace {

// Through each door a first link and a later one. The one before them writes the library files.
void linkAll(const Measure& measure) {
    const auto ignore = [](const Step& step) { step(); };
    for (const Example& example : kExamples) {
        const std::vector<GlslModule> modules = compileGlslModules(sourcesOf(example));
        for (const bool isVulkan : {true, false}) {
            link(isVulkan, modules, ignore);
            require(ztSHADER_FreeRecompilerLibrary());
            require(tzcFreeNurIntrinsicLib());
            link(isVulkan, modules, measure);
            link(isVulkan, modules, measure);
        }
    }
}

// ---- counting

class Counter {
  public:
    Counter() {
        perf_event_attr what = {
            .type = PERF_TYPE_HARDWARE, .size = sizeof what, .config = PERF_COUNT_HW_INSTRUCTIONS};
        what.disabled = what.exclude_kernel = what.exclude_hv = 1;
        file_ = static_cast<int>(syscall(SYS_perf_event_open, &what, 0, -1, -1, 0));
    }
    ~Counter() {
        if (works()) close(file_);
    }
    Counter(const Counter&) = delete;

    bool works() const { return file_ >= 0; }
    double count(const Step& step) const {
        uint64_t count = 0;
        ioctl(file_, PERF_EVENT_IOC_RESET, 0);
        ioctl(file_, PERF_EVENT_IOC_ENABLE, 0);
        step();
        ioctl(file_, PERF_EVENT_IOC_DISABLE, 0);
        return read(file_, &count, sizeof count) == sizeof count ? static_cast<double>(count) : 0;
    }

  private:
    int file_;
};

constexpr char kLinksOnly[] = "--links-only";

// Runs the links once more under valgrind, which writes a file after each.
std::vector<double> countWithValgrind(const std::string& folder, const std::string& program) {
    const std::string command = "valgrind -q --tool=callgrind --callgrind-out-file=" + folder +
                                "/link --toggle-collect=countedStep --dump-after=countedStep " +
                                program + " " + kLinksOnly;
    std::vector<double> counts;
    if (std::system(command.c_str())) return counts;
    for (uint32_t i = 1;; ++i) {
        std::ifstream file(folder + "/link." + std::to_string(i));
        if (!file) return counts;
        std::string word;
        while (file >> word && word != "totals:") continue;
        file >> counts.emplace_back();
    }
}

}  // namespace

// A name that valgrind knows.
extern "C" [[gnu::noinline, gnu::visibility("default")]] void countedStep(const Step& step) {
    step();
}

int main(int argc, char** argv) try {
    setUp();
    if (argc > 1 && std::string(argv[1]) == kLinksOnly) {
        linkAll(countedStep);
        return 0;
    }

    const LibraryFolder folder;
    const Counter counter;
    std::vector<double> counts, times;
    linkAll([&](const Step& step) {
        const auto start = std::chrono::steady_clock::now();
        counter.works() ? counts.push_back(counter.count(step)) : step();
        const std::chrono::duration<double, std::milli> time =
            std::chrono::steady_clock::now() - start;
        times.push_back(time.count());
    });
    if (!counter.works()) counts = countWithValgrind(folder.path(), argv[0]);
    counts.resize(times.size());

    std::printf(
        "Millions of instructions, and milliseconds, of a first link and a later one\n"
        "%-16s%32s%32s\n",
        "", "as Vulkan", "as OpenGL");
    for (size_t i = 0; i < times.size(); ++i) {
        if (i % 4 == 0) std::printf("%-16s", kExamples[i / 4].name);
        std::printf("%9.2f%7.2f", counts[i] / 1e6, times[i]);
        if (i % 4 == 3) std::printf("\n");
    }
    return 0;
} catch (const Error& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
