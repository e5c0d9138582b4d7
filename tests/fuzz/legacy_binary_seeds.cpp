/* Writes the images of some legacy shaders into a folder, for the fuzzer to start from. */
#include <fstream>
#include <iostream>

#include "bed/chip.h"
#include "bed/legacy/random.h"
#include "legacy/shader/samples.h"
#include "tzc/legacy/merge.h"

int main(int argc, char** argv) {
    if (argc != 2) {
        std::cerr << "usage: " << argv[0] << " FOLDER\n";
        return 2;
    }
    useChip();
    const LegacyShaderPtr shaders[] = {
        richKernelProgram(),
        richKernelProgram(),
        richVertexShader(),
        parseLegacy("library"),
        makeRandomLegacy(1, {.instCount = 4, .type = ztSHADER_TYPE_COMPUTE}),
    };
    require(ztSHADER_LoadKernel(shaders[0].get(), "first"));
    for (const LegacyShaderPtr& shader : shaders) {
        const std::string path = argv[1] + ("/legacy_binary_" + std::to_string(&shader - shaders));
        if (std::ofstream(path, std::ios::binary) << saveLegacy(shader.get())) continue;
        std::cerr << "cannot write " << path << "\n";
        return 1;
    }
    return 0;
}
