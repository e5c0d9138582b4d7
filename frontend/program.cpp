// What a driver puts around the shaders of a pipeline: requests, with the layout of their
// resources.
#include <algorithm>
#include <bit>
#include <map>

#include "frontend.h"

namespace frontend {
namespace {

constexpr uint32_t kToMachineCode = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
// PipelineLayout grows its vector to the highest set number, so this bounds it; 255 is the last
// set accepted.
constexpr uint32_t kMaxSets = 256;

// The pointer leads into the vector and holds only while that stays unchanged.
template <class Named>
const Named* findNamed(const std::vector<Named>& all, std::string_view name) {
    const auto found = std::ranges::find(all, name, &Named::name);
    return found == all.end() ? nullptr : &*found;
}

}  // namespace

Error::~Error() = default;

std::string reasonFor(ztSTATUS status) {
    const std::map<ztSTATUS, const char*> reasons = {
        {ztSTATUS_FAILED, "code that it finds no instructions for"},
        {ztSTATUS_OUT_OF_MEMORY, "out of memory"},
        {ztSTATUS_NOT_FOUND, "more code, registers or textures than the chip holds"},
        {ztSTATUS_OUT_OF_RESOURCES, "more than the chip has room for"},
        {ztSTATUS_TOO_MANY_INSTRUCTIONS, "more instructions than the chip holds"},
        {ztSTATUS_TOO_MANY_INPUTS, "too many inputs"},
        {ztSTATUS_TOO_MANY_OUTPUTS, "too many outputs"},
        {ztSTATUS_LIMIT_EXCEEDED, "a limit of the chip is exceeded"},
        {ztSTATUS_VERTEX_BUFFER_FULL, "more varyings than the chip has room for"},
        {ztSTATUS_TOO_MANY_VARYINGS, "more varyings than the chip has room for"},
        {ztSTATUS_NO_MATCHING_OUTPUT, "an input that the stage before does not write"},
        {ztSTATUS_INTERFACE_MISMATCH, "the stages disagree on an input"},
        {ztSTATUS_DECLARATION_MISMATCH, "the stages disagree on a uniform"},
        {ztSTATUS_NO_ES30_SUPPORT, "more features of OpenGL ES 3.0 than the chip has"},
        {ztSTATUS_STAGES_NOT_LINKABLE, "these stages make no pipeline"},
        {ztSTATUS_LIBRARY_UNAVAILABLE, "a built-in function needs a library that is not there"},
    };
    // A status without an entry gives just its number, such as "status 42".
    return (reasons.contains(status) ? reasons.at(status) + std::string(", ") : "") + "status " +
           std::to_string(status);
}

// A deleter has no way to report a failure, so the status is dropped.
void Shader::Deleter::operator()(NUR_Shader* shader) const {
    (void)tzcDestroyShader(shader);
}
void Shader::Deleter::operator()(TZC_DI_CONTEXT* context) const {
    tzcDIDestroyContext(context);
}

void Member::write(std::span<const uint32_t> components, std::span<uint32_t> block) const {
    for (uint32_t i = 0; i < components.size() && i < shape.rows * shape.columns; ++i) {
        // Components come column by column. With 3 rows and a stride of 16, 32-bit component 5 is
        // column 1, row 2: byte 1 * 16 + 2 * 4 = 24 of the member, or 2 * 16 + 1 * 4 = 36 if it is
        // row-major.
        const uint32_t column = i / shape.rows, row = i % shape.rows;
        const uint32_t step = width / 8;
        const uint32_t byte = offset + (isRowMajor ? row * matrixStride + column * step
                                                   : column * matrixStride + row * step);
        // What lies past the block is skipped, and the rest is still written.
        if (byte / 4 >= block.size()) continue;
        uint32_t value = components[i];
        // Half floats arrive as the bits of 32-bit floats; integers are just cut down by the mask.
        if (width == 16 && shape.scalar == Shape::Float)
            value = NUR_ConvFloat32ToFloat16(std::bit_cast<float>(value));
        // Keeps the neighbours in the same word: 16 bits at byte 6 give the mask 0xFFFF0000 in
        // word 1. The shift needs a width from 1 to 32.
        const uint32_t mask = UINT32_MAX >> (32 - width) << byte % 4 * 8;
        block[byte / 4] = (block[byte / 4] & ~mask) | (value << byte % 4 * 8 & mask);
    }
}

Program::Program(std::span<const Spirv> modules, const PipelineState& state) {
    const Spirv* evaluation = nullptr;
    for (const Spirv& module : modules) {
        Shader translated = translate(module, state);
        // Asked before the push, so it sees just the earlier shaders.
        if (shader(translated.stage)) throw Error(Error::BadSource, "two shaders for one stage");
        if (translated.stage == Stage::TessEvaluation) evaluation = &module;
        shaders_.push_back(std::move(translated));
    }
    // The default control stage is made from the evaluation module, so this waits until all
    // modules are in and none has brought its own.
    if (evaluation && state.defaultLevels && !shader(Stage::TessControl))
        shaders_.push_back(translate(compileDefaultControl(*evaluation, state).spirv, state));
    // input takes the front as the first stage, and resource searches in this order.
    std::ranges::sort(shaders_, {}, &Shader::stage);
    makeLayout();
}

void Program::makeLayout() {
    for (const Shader& shader : shaders_) {
        std::vector<TZC_PROG_VK_BINDING> bindings;
        for (const Resource& resource : shader.resources) {
            if (resource.binding.set >= kMaxSets)
                throw Error(Error::NotTranslated, "not translated: descriptor set " +
                                                      std::to_string(resource.binding.set));
            bindings.push_back(resource.binding);
        }
        const auto& pushed = shader.pushConstants;
        // The optional becomes a span of one range or none.
        layout_.add(static_cast<uint32_t>(shader.stage), bindings,
                    {pushed ? &*pushed : nullptr, pushed ? 1u : 0u});
    }
}

// The request holds bare pointers to the shader and into layout_, so this object must outlive its
// use. The first request completes the layout, and a stage added after that would not show in it.
TZC_COMPILE_PARAM Program::compileRequest(Stage stage, TZC_SYSTEM_CONTEXT* context) {
    const Shader* wanted = shader(stage);
    if (!wanted) throw Error(Error::BadSource, "no shader for this stage");
    return {.clientApi = NUR_CLIENT_VK,
            .systemContext = context,
            .compileFlags = kToMachineCode,
            .driverOptionFlags = kDriverOptions,
            .shader = wanted->nur.get(),
            .resourceLayout = layout_.forShader()};
}

TZC_PROGRAM_LINK_PARAM Program::linkRequest(TZC_SYSTEM_CONTEXT* context) {
    TZC_PROGRAM_LINK_PARAM request = {.clientApi = NUR_CLIENT_VK,
                                      .systemContext = context,
                                      .compileFlags = kToMachineCode,
                                      .glslCaps = ztGetGLSLCaps(),
                                      .resourceLayout = layout_.forProgram()};
    request.driverOptionFlags = kDriverOptions;
    // Indexed by stage number; stages without a shader keep the null pointer of the initializer.
    for (const Shader& shader : shaders_)
        request.shaders[static_cast<size_t>(shader.stage)] = shader.nur.get();
    return request;
}

const Shader* Program::shader(Stage stage) const {
    const auto found = std::ranges::find(shaders_, stage, &Shader::stage);
    return found == shaders_.end() ? nullptr : &*found;
}

const Resource* Program::resource(std::string_view name) const {
    for (const Shader& shader : shaders_) {
        // The first stage that has the name wins.
        if (const Resource* found = findNamed(shader.resources, name)) return found;
    }
    return nullptr;
}

const Member* Program::looseUniform(std::string_view name) const {
    const Resource* block = resource(kLooseUniforms);
    // Null both for a missing block and for a missing member.
    return block ? findNamed(block->members, name) : nullptr;
}

const Varying* Program::input(std::string_view name) const {
    return shaders_.empty() ? nullptr : findNamed(shaders_.front().inputs, name);
}

}  // namespace frontend
