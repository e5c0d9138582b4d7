/* Writes the images of some legacy shaders into a folder, for the fuzzer to start from. */
#include "bed/chip.h"
#include "bed/legacy/random.h"
#include "fuzz/seed_files.h"
#include "legacy/shader/samples.h"
#include "tzc/legacy/merge.h"

int main(int argc, char** argv) {
    const SeedFiles files(argc, argv, "legacy_binary");
    useChip();
    const LegacyShaderPtr shaders[] = {
        richKernelProgram(),
        richKernelProgram(),
        richVertexShader(),
        parseLegacy("library"),
        makeRandomLegacy(1, {.instCount = 4, .type = ztSHADER_TYPE_COMPUTE}),
    };
    require(ztSHADER_LoadKernel(shaders[0].get(), "first"));
    for (const LegacyShaderPtr& shader : shaders)
        files.write(std::to_string(&shader - shaders), saveLegacy(shader.get()));
}
