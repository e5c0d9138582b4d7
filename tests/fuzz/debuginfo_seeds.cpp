/* Writes saved debug information into a folder, for the fuzzer to start from. */
#include "fuzz/seed_files.h"
#include "profile/debuginfo/sample.h"

int main(int argc, char** argv) {
    const SeedFiles files(argc, argv, "debuginfo");
    const DebugContext stopped = makeSampleDebugInfo();
    tzcDIPushCallStack(stopped.get(), 0, 0);
    tzcDIPushCallStack(stopped.get(), 3, 10);
    tzcDIStep(stopped.get(), 0, TZC_DI_STEP_OUT);
    files.write("fresh", saveDebugInfo(makeDebugContext().get()));
    files.write("sample", saveDebugInfo(makeSampleDebugInfo().get()));
    files.write("stopped", saveDebugInfo(stopped.get()));
}
