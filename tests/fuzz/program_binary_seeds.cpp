/* Writes a program binary of each kind into a folder, for the fuzzer to start from. */
#include <fstream>

#include "bed/chip.h"
#include "legacy/link/programs.h"

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    useChip();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram program;
        fillSampleProgram(program, type);
        const std::string path = argv[1] + ("/program_binary_" + std::to_string(type));
        if (!(std::ofstream(path, std::ios::binary) << program.binary(type))) return 1;
    }
    return 0;
}
