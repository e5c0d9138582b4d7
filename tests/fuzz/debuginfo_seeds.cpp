/* Writes saved debug information into a folder, for the fuzzer to start from. */
#include <fstream>
#include <iostream>

#include "profile/debuginfo_sample.h"

static bool write(const std::string& path, const DebugContext& context) {
    const std::vector<uint8_t> bytes = saveDebugInfo(context.get());
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
    return file.good();
}

int main(int argc, char** argv) {
    if (argc != 2) {
        std::cerr << "usage: " << argv[0] << " FOLDER\n";
        return 2;
    }
    const std::string folder = argv[1];
    const DebugContext stopped = makeSampleDebugInfo();
    tzcDIPushCallStack(stopped.get(), 0, 0);
    tzcDIPushCallStack(stopped.get(), 3, 10);
    tzcDIStep(stopped.get(), 0, TZC_DI_STEP_OUT);
    const bool written = write(folder + "/debuginfo_fresh", makeDebugContext()) &&
                         write(folder + "/debuginfo_sample", makeSampleDebugInfo()) &&
                         write(folder + "/debuginfo_stopped", stopped);
    if (!written) std::cerr << "cannot write to " << folder << "\n";
    return written ? 0 : 1;
}
