// A Vulkan driver in small: loose uniforms lie in one block, and attributes go by locations.
#include <algorithm>

#include "bed/program/linked.h"
#include "bed/program/resources.h"
#include "conform/evaluated.h"
#include "hep.h"
#include "nur/views.h"
#include "tzc/nur/setters.h"
#include "tzc/shader_api.h"

namespace conform {
namespace {

// OpenGL knows the format of an image that is only written by its texture. Where code has to pack
// the texels, an application of Vulkan declares it.
void declareFormats(NUR_Shader* shader) {
    // The capabilities are those that ztGetHWCaps reports at the time of the call; no setup is
    // passed in.
    const TZC_HW_CONFIG chip = {*ztGetHWCaps(), nullptr};
    if (NUR_Shader_HwSupportsImageInst(shader, &chip, false)) return;
    // Only images without a format get one, so a format that the shader declares is kept.
    for (const uint32_t id : tzc::idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = tzc::symbolAt(shader, id);
        if (symbol->kind == NUR_SYM_IMAGE && !symbol->imageFormat)
            nurSymbolSetImageFormat(symbol, NUR_IMAGE_RGBA16F);
    }
}

// The pointers are borrowed from the program, which must outlive them. The shaders themselves
// change here, although the program is const.
std::vector<NUR_Shader*> shadersOf(const frontend::Program& program) {
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) {
        declareFormats(shader.nur.get());
        shaders.push_back(shader.nur.get());
    }
    return shaders;
}

class VulkanProgram final : public Executable {
  public:
    // The shaders that are linked belong to program_, which must therefore be complete before
    // linked_ is built from it.
    VulkanProgram(const Case& source, const CompileSetup& setup, bool isMedium)
        : program_(frontend::compileGlsl(source.sources), source.pipeline),
          linked_(isMedium ? shadersOfEs(program_, setup.chip) : shadersOf(program_), setup) {
        requireLinked(linked_.status, linked_.complaint, linked_.complaint);
    }

    // Each call builds its own input, resources and hardware, so nothing is carried over from one
    // load to the next. The count of groups has to be in the input before Resources is made from
    // it, and the hardware must be bound before it is moved into the chip.
    Chip load(const Bindings& bindings, const std::array<uint32_t, 3>& groups) const override {
        EvalInput input = inputFor(program_, bindings);
        input.values["gl_NumWorkGroups"].assign(groups.begin(), groups.end());
        Resources resources(input);
        Hardware hardware = linked_.load();
        linked_.bind(hardware, resources);
        return chipWith(std::move(hardware), input, buffersOf(program_), resources.memory());
    }

    // Goes from names to locations and from there to registers. A name that the program does not
    // have as an input is passed over, and a value of several parts takes one location for each.
    std::map<uint32_t, McChannels> place(const Vertex& vertex) const override {
        std::map<uint32_t, McChannels> byLocation, byRegister;
        for (const auto& [name, values] : vertex) {
            const frontend::Varying* input = program_.input(name);
            for (uint32_t i = 0; input && i < values.size(); ++i)
                byLocation[input->location + i] = values[i];
        }
        for (const auto& entry : std::span(linked_.pep.attributes, linked_.pep.countOfAttributes)) {
            // Built-in inputs are not among the values that a vertex gives by location.
            if (std::string_view(entry.name).starts_with("gl_")) continue;
            const TZC_IO_REG_MAPPING& io = *entry.mapping;  // others are not saved
            // An attribute with several locations fills registers that follow one another from
            // this first one.
            const uint32_t first = io.ioChannelMapping[io.firstValidIoChannel].hwRegNo;
            for (uint32_t i = 0; i < entry.countOfLocations; ++i) {
                // A location that the vertex leaves out reads as 0, 0, 0, 1; one that it gives
                // keeps its value, because try_emplace does not overwrite.
                byRegister[first + i] =
                    byLocation.try_emplace(entry.locations[i], mcFloats(0, 0, 0, 1)).first->second;
            }
        }
        return byRegister;
    }

    std::string listing() const override { return linked_.listing(); }

  private:
    uint32_t formatOf(const std::string& image) const override {
        return conform::formatOf(program_, image);
    }

    // Must stay ahead of linked_, since members are initialised in the order of their declaration.
    frontend::Program program_;
    LinkedProgram linked_;
};

}  // namespace

// Takes each stage through a compilation of its own with TZC_COMPILE_TO_HIGH and sets its client
// afterwards. Only when all are done are formats declared and the shaders collected. The chip is a
// copy, to which the context points during these calls.
std::vector<NUR_Shader*> shadersOfEs(frontend::Program& program, TZC_HW_CONFIG chip,
                                     uint32_t client) {
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    for (const frontend::Shader& shader : program.shaders()) {
        TZC_COMPILE_PARAM request = program.compileRequest(shader.stage, &context);
        request.compileFlags = TZC_COMPILE_TO_HIGH;
        requireLinked(tzcCompileShader(&request, nullptr), "", "");
        nurShaderSetClient(shader.nur.get(), client);
    }
    return shadersOf(program);
}

std::unique_ptr<Executable> linkAsVulkan(const Case& source, const Setup& setup) {
    uint32_t flags = setup.isRobust ? TZC_COMPILE_ROBUST_ACCESS : 0;
    const bool isCompute = source.sources[0].stage == frontend::Stage::Compute;
    // Stages can stand apart only where there are at least two, and a compute shader is left out
    // in any case.
    if (setup.isApart && !isCompute && source.sources.size() > 1)
        flags |= TZC_COMPILE_SEPARATE_STAGES;
    // The chip is chosen before the program is built, as its constructor already compiles and
    // links.
    const TZC_HW_CONFIG chip = useChipOf(setup);
    requireInterpolation(source);
    return std::make_unique<VulkanProgram>(
        source,
        CompileSetup{.chip = chip,
                     .flags = flags,
                     .driverOptions = setup.isPlain ? 0 : frontend::kDriverOptions,
                     .isReloaded = setup.isReloaded},
        setup.isMedium);
}

}  // namespace conform
