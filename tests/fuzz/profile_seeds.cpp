/* Writes saved executable profiles into a folder, for the fuzzer to start from. */
#include <fstream>
#include <iostream>

#include "bed/program/linked.h"
#include "link/random_program.h"
#include "profile/program_sample.h"

static bool write(const std::string& path, const Bytes& bytes) {
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
    return file.good();
}

static bool writeAll(const std::string& prefix) {
    OwnedPep descriptors;
    if (linkDescriptorSample(&descriptors) != ztSTATUS_OK) return false;

    std::vector<ShaderPtr> owned;
    std::vector<NUR_Shader*> stages;
    for (const std::string& text : RandomInterfaces(1, true, true).texts) {
        stages.push_back(owned.emplace_back(readShader(text)).get());
    }
    const LinkedProgram allStages(stages, {.chip = useChip("full")});

    const ShaderPtr compute = makeRandomShader(1, {.instCount = 30, .stage = NUR_SHADER_COMPUTE});
    const CompiledStage spilled(compute.get(), {.options = "-RA:regs:6"});
    const tzc::Kep kernel = {.sep = spilled.sep};

    return allStages.status == ztSTATUS_OK && spilled.status == ztSTATUS_OK &&
           write(prefix + "descriptors", saveProfile(TZC_EP_PROGRAM, &descriptors)) &&
           write(prefix + "all_stages", saveProfile(TZC_EP_PROGRAM, &allStages.pep)) &&
           write(prefix + "opengl", openGlSample()) &&
           write(prefix + "fragment",
                 saveProfile(TZC_EP_SHADER, &descriptors.stages[TZC_PEP_STAGE_FRAGMENT])) &&
           write(prefix + "kernel", saveProfile(TZC_EP_KERNEL, &kernel));
}

int main(int argc, char** argv) {
    if (argc != 2) {
        std::cerr << "usage: " << argv[0] << " FOLDER\n";
        return 2;
    }
    if (writeAll(std::string(argv[1]) + "/profile_")) return 0;
    std::cerr << "cannot compile the samples, or write to " << argv[1] << "\n";
    return 1;
}
