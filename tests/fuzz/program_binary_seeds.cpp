/* Writes a program binary of each kind, and some of real links, into a folder, for the fuzzer to
 * start from. */
#include "bed/chip.h"
#include "fuzz/seed_files.h"
#include "legacy/link/programs.h"
#include "legacy/link/random_programs.h"

int main(int argc, char** argv) {
    const SeedFiles files(argc, argv, "program_binary");
    uint32_t count = 0;
    useChip();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram program;
        fillSampleProgram(program, type);
        files.write(std::to_string(count++), program.binary());
    }
    for (const Road& road : {Road{"full", ztNURCG_LEGACY}, {"full", ztNURCG_FULL_LINKER}}) {
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level);
        LegacyProgram program(randomPair(0, road, 4));
        if (program.link(flags) != ztSTATUS_OK) files.fail("cannot link the samples");
        files.write(std::to_string(count++), program.binary());
    }
}
