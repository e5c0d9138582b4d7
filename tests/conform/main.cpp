// Runs cases on all cores and sums up. Workers are processes, so that a crash costs one case.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "bed/budget.h"
#include "bed/chip.h"
#include "bed/results.h"
#include "bed/settings.h"
#include "bed/traces.h"
#include "conform/door.h"
#include "conform/opencl/case.h"
#include "hep_chips.h"
#include "hep_test.h"
#include "legacy.h"

using namespace conform;
namespace fs = std::filesystem;

namespace {

// Also the message of the exception for an option that is not known, which main prints before it
// ends with 2.
constexpr char kUsage[] = R"(usage: conform [OPTION...] PATH...
Runs the .shader_test and .cl files at and below the paths. A wrong case or a crash fails the run.
  --sample     only every seventh case
  --jobs=N     on so many cores, and not on all
  --chip=NAME  for another chip of the test bed than "full"; with "chance" or "older" each case has
               one of its own
  --door=NAME  vulkan, as NUR into tzcLinkProgram, or legacy, as legacy shaders into ztLinkProgram
  --level=N    the legacy door with 0: the legacy generator, 1: the passes of NUR before it,
               2: the new linker, which chips that have it take by themselves
  --plain      without the passes that a driver asks for, such as the inliner
  --apart      through the Vulkan door, with stages that are compiled apart and joined
  --medium     with fragments of medium precision, on a chip that runs two at a time
  --halves     with float16_t in place of float
  --robust     with accesses that are checked against the bounds of their buffers
  --objects    through the legacy door, with each stage merged from two objects
  --saved      from the files that a driver keeps of programs, and the Vulkan door of shaders too
  --traced     with all that passes can tell of their work, which the budget holds to a number
  --debugged   as somebody debugs them, with debug information
  --settings   with other settings of the passes for each case
  --strict     without the cases that pass by luck, as they rest on what no rule defines
  --verbose    name the cases that are refused or not translated too
  --code       print the code of each case
  --budget=F   fail if every seventh case costs the chip more than the file F allows
)";
// They change nothing of the code that a case becomes.
constexpr const char* kBesideTheRoad[] = {"--sample", "--jobs=", "--verbose", "--code",
                                          "--budget="};
// Indexed by Outcome, so the order has to be that of the enumeration. The order also counts in
// record, which prints a case from a certain outcome upwards.
constexpr const char* kOutcomeNames[] = {
    "passed", "not translated", "passed with more than 16 bits", "refused by the library",
    "wrong",  "crashed"};
// Cases 0, 7, 14 and so on of the sorted list. The budget weighs the same ones.
constexpr size_t kSampleStep = 7;
// So many traced cases have a process of their own, always the same ones: what the library prints
// depends on what the process has compiled before.
constexpr size_t kTracedGroup = 40;
// Given to alarm, whose signal ends the worker; runAll then reports that the case does not end.
constexpr unsigned kSecondsForACase = 120;

// By how the names of cases begin: what they expect though nothing promises it, perhaps only in
// medium precision, and what glslang has made another program of. They must end, but what they come
// to is not judged.
constexpr struct {
    // Compared with the start of the name, so a short one covers every case that goes on from it.
    // With isOnlyMedium the entry counts only under --medium or --halves.
    const char* beginning;
    bool isOnlyMedium;
    const char* reason;
} kNotJudged[] = {
    {"barrier", false, "a control stage that reads vertices behind its patch"},
    {"range_analysis_fmax_of_nan", false, "the greater of a number and a NaN"},
    {"range_analysis_fmin_of_nan", false, "the lesser of a number and a NaN"},
    {"glsl-const-builtin-degrees", false, "glslang rounds a constant down that should be whole"},
    {"fs-do-while-scope", false, "glslang takes names in a loop's condition for those of its body"},
    {"vs-out-conversion-int-to-float-vec4-index", false,
     "glslang finds the place of a converted result after the call"},
    {"glsl-fs-loop-unroll-mul", true, "a loop that ends only if floats are exact"},
    {"interface-vs-unnamed-to-fs-unnamed", true, "equal sums of rounded floats"},
    {"fs-atan-", true, "the angle of a zero whose sign decides"},
    {"gs-atan-", true, "the angle of a zero whose sign decides"},
    {"vs-atan-", true, "the angle of a zero whose sign decides"},
    {"cs-atan-", true, "the angle of a zero whose sign decides"},
    {"fdiv-modifiers-f32", false, "a division by 0 that is to give a NaN"},
    {"builtin-float-copysign", false, "a number that is to become the NaN whose sign it takes"},
};

// What the command line asks for. Run keeps a reference to it, and each worker makes its own copy
// of the setup before changing it for a case.
struct Options {
    Setup setup;
    bool hasManyChips = false;  // whose names begin with that of the setup's
    std::vector<fs::path> cases;
    unsigned jobs = std::max(std::thread::hardware_concurrency(), 1u);
    bool isVerbose = false, isTraced = false, hasSettings = false;
    std::string budget, road = "conform";  // the budget's name for the other options
    size_t budgetStep = 1;
};

// These two lie in memory that all processes share.
struct Result {
    // Set when a worker begins a case and back to 0 when the case is recorded, so that a dead
    // worker's number leads to the case that it was at.
    pid_t worker;  // while the case runs
    Outcome outcome;
    McCosts costs;
    uint64_t results;  // of bed/results.h
    // Kept in place, since a pointer into the worker's own memory would mean nothing to the
    // parent. Longer reasons are cut to 119 letters.
    char reason[120];
};
using Counter = std::atomic<size_t>;

// Maps memory that stays common to the parent and its workers after a fork, where ordinary memory
// would become a copy. No constructor runs: a record has to be usable as zeros, which is what a
// new anonymous mapping holds, and so the counter starts at 0. The count must not be 0, as mmap
// refuses an empty mapping.
template <class Record>
Record* shared(size_t count) {
    void* memory = mmap(nullptr, count * sizeof(Record), PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) throw std::runtime_error("out of memory");
    return static_cast<Record*>(memory);
}

void addCases(const fs::path& path, std::vector<fs::path>& cases) {
    // A file that is named directly is taken whatever its extension is; only what is found below a
    // directory is filtered. A path that does not exist makes the iterator throw a
    // filesystem_error, which main catches as a runtime_error.
    if (fs::is_regular_file(path)) return cases.push_back(path);
    for (const fs::path& file : fs::recursive_directory_iterator(path)) {
        if (file.extension() == ".shader_test" || file.extension() == ".cl") cases.push_back(file);
    }
}

// Reads from left to right, and what comes later wins: "--apart --level=1" ends at the legacy
// door, the other way round at the Vulkan door.
Options readOptions(std::span<char*> arguments) {
    Options options;
    size_t step = 1;
    for (const std::string argument : arguments) {
        // Without '=', find gives npos, which plus 1 is 0, so that the value is the whole
        // argument.
        const std::string value = argument.substr(argument.find('=') + 1);
        const auto isThis = [&](const char* option) { return argument.starts_with(option); };
        // The road collects each option that bears on the code, in the order given, such as
        // "conform --plain --level=1". The budget is looked up by this name, so the same options
        // in another order make another road.
        if (isThis("--") && std::ranges::none_of(kBesideTheRoad, isThis))
            options.road += " " + argument;
        if (argument == "--sample") {
            // Used only after all paths are read, so the option may stand behind them.
            step = kSampleStep;
        } else if (argument.starts_with("--jobs=") && std::atoi(value.c_str()) > 0) {
            options.jobs = std::stoi(value);
        } else if (argument == "--chip=chance" || argument == "--chip=older") {
            options.setup.chip = value;
            options.hasManyChips = true;
            // Such chips go through the legacy door, unless a later option chooses another.
            if (value == "older") options.setup.door = linkAsOpenGl;
        } else if (argument.starts_with("--chip=") && chips::named(value)) {
            options.setup.chip = value;
            // A chip that is known but not in this list goes through the legacy door too.
            if (!std::ranges::count(chipNames(), value)) options.setup.door = linkAsOpenGl;
        } else if (argument == "--door=vulkan" || argument == "--door=legacy") {
            options.setup.door = value == "vulkan" ? linkAsVulkan : linkAsOpenGl;
        } else if (argument == "--level=0" || argument == "--level=1" || argument == "--level=2") {
            options.setup.door = linkAsOpenGl;
            options.setup.level = std::stoi(value);
        } else if (argument == "--plain") {
            options.setup.isPlain = true;
        } else if (argument == "--apart") {
            options.setup.door = linkAsVulkan;
            options.setup.isApart = true;
        } else if (argument == "--medium") {
            options.setup.isMedium = true;
        } else if (argument == "--halves") {
            options.setup.hasHalves = true;
        } else if (argument == "--robust") {
            options.setup.isRobust = true;
        } else if (argument == "--objects") {
            options.setup.door = linkAsOpenGl;
            options.setup.hasObjects = true;
        } else if (argument == "--saved") {
            options.setup.isReloaded = true;
        } else if (argument == "--strict") {
            options.setup.isStrict = true;
        } else if (argument == "--traced") {
            options.isTraced = true;
        } else if (argument == "--debugged") {
            // Set in the library itself and not in the options; workers get it as they are forked
            // later.
            ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = ztDEBUG_LOCATIONS;
        } else if (argument == "--settings") {
            options.hasSettings = true;
        } else if (argument.starts_with("--budget=")) {
            options.budget = value;
        } else if (argument == "--verbose") {
            options.isVerbose = true;
        } else if (argument == "--code") {
            options.setup.listsCode = true;
        } else if (argument.starts_with("-")) {
            // Has to stay behind all other options. An option with a value that was not accepted,
            // such as "--jobs=0" or an unknown chip, ends here too and is not taken for a path.
            throw std::runtime_error(kUsage);
        } else {
            addCases(argument, options.cases);
        }
    }
    if (options.cases.empty()) throw std::runtime_error(std::string("no cases\n") + kUsage);
    // A directory gives its files in no certain order. Sorting makes the sample, and the groups of
    // traced cases, the same from run to run.
    std::ranges::sort(options.cases);
    size_t index = 0;
    // The count is captured by reference, so that it goes on even if the algorithm copies the
    // predicate.
    std::erase_if(options.cases, [&](const fs::path&) { return index++ % step != 0; });
    // 7 without --sample and 1 with it: either way the budget is measured on every seventh case of
    // the whole list.
    options.budgetStep = kSampleStep / step;
    return options;
}

// Shaders between the passes, and what each pass finds, does and refuses
void switchTracesOn() {
    // Replaces what the user may have set. It has to happen before the workers are forked, as they
    // inherit the environment.
    setenv("TZC_OPTION", allTraces().c_str(), true);
    setenv("KD_OPTION", "-DUMP:SRC:FE:IR:CGV:LOG:HTP:UNIFORM:LIB", true);
    // Which no name asks for
    uint32_t* words = ztGetOptimizerOption();
    words[ztOPTION_DUMP_OPTIMIZER] = words[ztOPTION_DUMP_OPTIMIZER_VERBOSE] = 1;
}

// Shares the cases out among forked workers. Each claims indices from a common counter and writes
// its results into common memory, while the parent only waits, records the crashes and starts a
// new worker where one has died. sumUp and keepsBudget read the results, so runAll has to have
// ended before them.
class Run {
  public:
    explicit Run(const Options& options)
        : options_(options), results_(shared<Result>(options.cases.size()), options.cases.size()) {}

    void runAll() {
        // No more workers than cases. When traced, there may still be more workers than groups;
        // one that gets an index behind the end leaves at once.
        for (size_t i = 0; i < std::min<size_t>(options_.jobs, results_.size()); ++i)
            startWorker(nextGroup());
        int status;
        // Ends when wait finds no child left, and so when every worker has gone and none was put
        // in its place.
        for (pid_t worker; (worker = wait(&status)) > 0;) {
            if (status == 0) {
                // Traced workers leave after one group, so another is needed while groups remain.
                // Other workers go on until nothing is left and need no successor.
                if (options_.isTraced && *next_ < results_.size()) startWorker(nextGroup());
                continue;
            }
            // The number is found only while the case runs, as record sets it back to 0.
            const auto last = std::ranges::find(results_, worker, &Result::worker);
            if (last == results_.end()) throw std::runtime_error("a worker died between two cases");
            const char* reason = !WIFSIGNALED(status)          ? "an early exit"
                                 : WTERMSIG(status) == SIGALRM ? "it does not end"
                                                               : strsignal(WTERMSIG(status));
            // The worker can no longer do this itself. What it had printed and counted for the
            // case is lost, but keepsBudget counts only cases that have passed.
            record(last - results_.begin(), {Outcome::Crashed, reason});
            // Goes on behind the crashed case, so that the rest of its group is not lost.
            startWorker(after(last - results_.begin()));
        }
    }

    // Whether the run has passed.
    bool sumUp() const {
        std::map<Outcome, std::map<std::string, std::vector<size_t>>> cases;
        // An index goes under its outcome and then its reason; as the cases are sorted, the first
        // index of a reason is also the first by name.
        for (size_t i = 0; i < results_.size(); ++i)
            cases[results_[i].outcome][results_[i].reason].push_back(i);
        std::printf("%6zu cases\n", results_.size());
        for (const auto& [outcome, reasons] : cases) {
            std::printf("%6td %s\n", std::ranges::count(results_, outcome, &Result::outcome),
                        nameOf(outcome));
            for (const auto& [reason, indices] : reasons) {
                // Cases without a reason are already counted in the line of their outcome.
                if (reason.empty()) continue;
                std::printf("%10zu %s, such as %s\n", indices.size(), reason.c_str(),
                            options_.cases[indices[0]].stem().c_str());
            }
        }
        // Refused and untranslated cases do not fail the run.
        return !cases.contains(Outcome::Wrong) && !cases.contains(Outcome::Crashed);
    }

    bool keepsBudget() const {
        Expense all;
        for (size_t i = 0; i < results_.size(); i += options_.budgetStep) {
            // Only the plain pass counts, not the one with more than 16 bits. So a case that stops
            // passing lowers the costs and the number of passed cases together.
            if (results_[i].outcome != Outcome::Passed) continue;
            ++all.passed;
            all.costs += results_[i].costs;
            // A sum does not depend on which worker was first, and may wrap round.
            all.results += results_[i].results;
        }
        // Without a budget there is nothing to hold to. The colons reach the function outside the
        // class, which this method hides.
        return options_.budget.empty() || ::keepsBudget(options_.budget, options_.road, all);
    }

  private:
    static const char* nameOf(Outcome outcome) { return kOutcomeNames[static_cast<int>(outcome)]; }

    // Which stays when other cases come or go.
    static uint32_t numberOf(std::string_view name) {
        uint32_t number = 0;
        // Wraps at 32 bits, as unsigned numbers may. "ab" gives 31 * 97 + 98 = 3105. The letters
        // are read as unsigned, so the number does not depend on whether the platform's char has a
        // sign.
        for (const unsigned char letter : name) number = 31 * number + letter;
        return number;
    }

    // Called only for a wrong case, so that a listed one that passes still counts as passed, and
    // one that crashes or does not end still fails the run.
    static void excuse(const std::string& name, const Setup& setup, Verdict& verdict) {
        for (const auto& [beginning, isOnlyMedium, reason] : kNotJudged)
            if (name.starts_with(beginning) && (setup.isMedium || setup.hasHalves || !isOnlyMedium))
                verdict = {Outcome::NotTranslated, reason};
    }

    // Claims a whole group in one atomic step, so no two processes get the same: with groups of 40
    // the results are 0, 40, 80 and so on, past the end too.
    size_t nextGroup() { return next_->fetch_add(group_); }
    // Stays in the group while it lasts: 39 follows 38, but behind 39 a new group is claimed. With
    // groups of one, each step claims.
    size_t after(size_t index) { return ++index % group_ ? index : nextGroup(); }

    void startWorker(size_t first) {
        const pid_t child = fork();
        if (child < 0) throw std::runtime_error("no process can be started");
        // The child does not come back from work, so only the parent returns to the caller.
        if (child == 0) work(first);
    }

    // An exception must not climb into the child's copy of runAll. As this is noexcept, it ends
    // the process with a signal instead, and the parent counts the case as crashed.
    [[noreturn]] void work(size_t index) noexcept {
        for (; index < results_.size(); index = after(index)) {
            // Comes before anything that can fail, so that the parent can tell which case a crash
            // belongs to.
            results_[index].worker = getpid();
            // Starts anew for each case, as a new alarm replaces the one before.
            alarm(kSecondsForACase);
            // Costs and results add up over the life of the process, so what earlier cases have
            // left is cleared.
            mcCosts = {};
            (void)takeResults();
            // Taken before the case runs and subtracted below, so that only what this case prints
            // counts.
            const uint64_t printed = hepTestConsoleHash();
            if (options_.isTraced && !options_.setup.listsCode) hepTestCaptureConsole();
            std::ifstream file(options_.cases[index]);
            const auto run = options_.cases[index].extension() == ".cl" ? runKernelCase : runCase;
            Setup setup = options_.setup;
            const uint32_t number = numberOf(options_.cases[index].filename().string());
            // A chip for each case, such as "chance3105". It depends on the file's name alone, so
            // the case keeps it when run by itself.
            if (options_.hasManyChips) setup.chip += std::to_string(number);
            if (options_.hasSettings) useAnySettings(number);
            Verdict verdict = run({std::istreambuf_iterator<char>(file), {}}, setup);
            if (verdict.outcome == Outcome::Wrong)
                excuse(options_.cases[index].stem(), setup, verdict);
            // Unsigned, so the difference comes out right even if a sum has wrapped.
            record(index, verdict, takeResults() + hepTestConsoleHash() - printed);
            // Leaves before after() can claim a group for this same process; the parent starts a
            // new one for it.
            if (options_.isTraced && (index + 1) % group_ == 0) break;
        }
        // Leaves without the destructors and exit handlers that the child has copied from the
        // parent. It does not flush either, which is why record does so after each line.
        _exit(0);
    }

    void record(size_t index, const Verdict& verdict, uint64_t results = 0) {
        // Replaces the whole record, and so sets worker to 0 and fills reason with zeros.
        Result& result =
            results_[index] = {.outcome = verdict.outcome, .costs = mcCosts, .results = results};
        // copy() adds no zero at the end; the last byte, which it cannot reach, is still 0 from
        // above.
        verdict.reason.copy(result.reason, sizeof result.reason - 1);
        // A single case is told in full, whatever its outcome and without any option.
        const bool tellsAll = options_.setup.listsCode || results_.size() == 1;
        const Outcome least = tellsAll             ? Outcome::Passed
                              : options_.isVerbose ? Outcome::NotTranslated
                                                   : Outcome::Wrong;
        if (verdict.outcome < least) return;
        std::string text = options_.cases[index].string() + ": " + nameOf(verdict.outcome);
        for (const std::string& part : {verdict.reason, verdict.details}) {
            // In a longer run, only the first line of each part, so that a listing does not bury
            // the other cases.
            if (!part.empty()) text += ": " + (tellsAll ? part : part.substr(0, part.find('\n')));
        }
        std::puts(text.c_str());
        // A crash in the next case would otherwise take the line with it.
        std::fflush(stdout);
    }

    const Options& options_;
    // Set from options_, which has to stay declared before it.
    const size_t group_ = options_.isTraced ? kTracedGroup : 1;
    std::span<Result> results_;
    // The first index that nobody has claimed yet.
    Counter* next_ = shared<Counter>(1);
};

}  // namespace

int main(int argc, char** argv) {
    try {
        const Options options = readOptions({argv + 1, argv + argc});
        if (options.isTraced) switchTracesOn();
        // Before the run forks, so that each worker has the compilers from its start.
        frontend::legacy::installCompilers();
        Run run(options);
        run.runAll();
        // Both are worked out before they are joined, so that the budget is weighed even if a case
        // is wrong.
        const bool isRight = run.sumUp(), isCheap = run.keepsBudget();
        return isRight && isCheap ? 0 : 1;
    } catch (const std::runtime_error& error) {
        std::fprintf(stderr, "%s\n", error.what());
        // Sets a run that could not be done apart from one that has failed, which ends with 1.
        return 2;
    }
}
