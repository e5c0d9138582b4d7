// Compiles an OpenCL case once, and links and runs the kernel of each test.
#include "bed/legacy/checker.h"
#include "bed/nur/passes.h"
#include "conform/opencl/case.h"
#include "opencl.h"

namespace conform {
namespace {

void runTest(const KernelTest& test, const Kernel& kernel) {
    std::vector<KernelArgument> arguments;
    const auto give = [&](uint32_t number, const Numbers& numbers) {
        // Arguments may come in any order of their numbers, so the list grows to the highest one
        // seen and never shrinks. Buffers are then rounded up to 256 bytes: 8 become 256, and 256
        // stay as they are.
        arguments.resize(std::max<size_t>(arguments.size(), number + 1));
        arguments[number] = numbers.bytes();
        // Some cases go on a little behind what they give, which a driver's allocator forgives.
        if (numbers.isBuffer)
            arguments[number].bytes.resize((arguments[number].bytes.size() + 255) & ~255);
    };
    // The copy loses its numbers before it is given, so that a kernel that writes nothing does not
    // find the wanted results already in place. The test keeps its own for the comparison below.
    for (auto [number, room] : test.out) {
        std::ranges::fill(room.bits, std::nullopt);
        give(number, room);
    }
    // These come after the outputs, so an argument that is both starts with the contents it was
    // given.
    for (const auto& [number, given] : test.in) give(number, given);
    KernelRange range = test.range;
    // Offsets behind the last dimension are cleared: 5 7 9 in two dimensions becomes 5 7 0. No
    // dimensions count as one.
    std::fill(range.offset.begin() + std::max(range.dimensions, 1u), range.offset.end(), 0);
    kernel.run(arguments, range);
    for (const auto& [number, wanted] : test.out) {
        const std::string text = wanted.difference(arguments[number]);
        if (text.empty()) continue;
        throw Verdict{Outcome::Wrong, "a buffer differs",
                      "argument " + std::to_string(number) + ": " + text};
    }
}

}  // namespace

Verdict runKernelCase(const std::string& text, const Setup& setup) {
    // The name and the kernel live outside the lambda, because the details and the listing are put
    // together after a failure has left it.
    std::string testName;
    std::optional<Kernel> kernel;
    Verdict verdict = verdictOn([&] {
        KernelCase source(text);
        const TZC_HW_CONFIG chip = useChip(setup.chip);
        const uint32_t flags = useKernelLevel(setup.level.value_or(ztNURCG_FULL_LINKER));
        const auto program =
            frontend::translateOpenCl(frontend::compileOpenCl(text, source.options));
        if (source.tests.empty())
            for (const ztKERNEL_FUNCTION* function :
                 std::span(program->kernelFunctions, program->kernelFunctionCount))
                source.tests.push_back({.kernel = function->function.name, .isRun = false});
        for (const KernelTest& test : source.tests) {
            testName = test.name;
            if (test.kernel.empty()) notTranslated("a test that names no kernel");
            // In 64 bits, since 65536 times 65536 would wrap to 0 in 32 and pass the check.
            uint64_t items = 1;
            for (const uint32_t size : test.range.local) items *= size;
            if (items > chip.caps.maxWorkGroupSize)
                notTranslated("a work group that is too large for the chip");
            kernel.emplace(program.get(), test.kernel);
            // This check precedes the patching and the passes, so a complaint can only be about
            // what the front end wrote.
            for (const std::string& complaint : checkShader(kernel->shader()))
                throw Verdict{Outcome::Wrong, "the checker complains of the front end", complaint};
            frontend::patchLongIntegers(kernel->shader());
            // It has to exist before the kernel is created or linked, as its complaint and failed
            // pass are read right after.
            const PassChecker checker;
            const bool isNur = setup.door == linkAsVulkan && !setup.level;
            const ztSTATUS status = isNur ? kernel->create(chip) : kernel->link(flags);
            requireLinked(status, checker.complaint, checker.failedPass);
            if (setup.isReloaded && !isNur) kernel->reload();
            if (test.isRun) runTest(test, *kernel);
        }
    });
    if (verdict.outcome != Outcome::Passed && kernel)
        verdict.details = testName + ": " + verdict.details;
    if (kernel && setup.listsCode) verdict.details += "\n" + kernel->listing();
    return verdict;
}

}  // namespace conform
