/* Writes a program binary of each kind, and some of real links, into a folder, for the fuzzer to
 * start from. */
#include <fstream>

#include "bed/chip.h"
#include "legacy/link/programs.h"
#include "legacy/link/random_programs.h"

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    uint32_t count = 0;
    const auto write = [&](const LegacyProgram& program) {
        const std::string path = argv[1] + ("/program_binary_" + std::to_string(count++));
        return !(std::ofstream(path, std::ios::binary) << program.binary()).fail();
    };
    useChip();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram program;
        fillSampleProgram(program, type);
        if (!write(program)) return 1;
    }
    for (const Road& road : {Road{"full", ztNURCG_LEGACY}, {"full", ztNURCG_FULL_LINKER}}) {
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level);
        LegacyProgram program(randomPair(0, road, 4));
        if (program.link(flags) != ztSTATUS_OK || !write(program)) return 1;
    }
    return 0;
}
