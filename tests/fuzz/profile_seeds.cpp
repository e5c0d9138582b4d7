/* Writes saved executable profiles into a folder, for the fuzzer to start from. */
#include "bed/program/linked.h"
#include "fuzz/seed_files.h"
#include "link/random_program.h"
#include "profile/program_sample.h"

// Makes profiles of all three kinds, from linked programs and a single compiled stage, and saves
// each to a file of its own. A sample that doesn't link or compile ends the program before the
// first file is written.
int main(int argc, char** argv) {
    const SeedFiles files(argc, argv, "profile");
    OwnedPep descriptors;
    if (linkDescriptorSample(&descriptors) != ztSTATUS_OK) files.fail("cannot link the sample");

    // The stages are plain pointers, so this vector has to keep the shaders alive until they are
    // linked.
    std::vector<ShaderPtr> owned;
    std::vector<NUR_Shader*> stages;
    for (const std::string& text : RandomInterfaces(1, true, true).texts) {
        stages.push_back(owned.emplace_back(readShader(text)).get());
    }
    const LinkedProgram allStages(stages, {.chip = useChip("full")});

    const ShaderPtr compute = makeRandomShader(1, {.instCount = 30, .stage = NUR_SHADER_COMPUTE});
    // Six registers are few for thirty instructions, so that values have to be spilled.
    const CompiledStage spilled(compute.get(), {.options = "-RA:regs:6"});
    const tzc::Kep kernel = {.sep = spilled.sep};

    if (allStages.status != ztSTATUS_OK || spilled.status != ztSTATUS_OK)
        files.fail("cannot compile the samples");
    files.write("descriptors", saveProfile(TZC_EP_PROGRAM, &descriptors));
    files.write("all_stages", saveProfile(TZC_EP_PROGRAM, &allStages.pep));
    files.write("opengl", openGlSample());
    files.write("fragment",
                saveProfile(TZC_EP_SHADER, &descriptors.stages[TZC_PEP_STAGE_FRAGMENT]));
    files.write("kernel", saveProfile(TZC_EP_KERNEL, &kernel));
}
