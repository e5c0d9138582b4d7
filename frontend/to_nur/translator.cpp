// The shader as a whole, what its ids mean, and the way of each instruction to its translation.
#include "to_nur/translator.h"

#include <algorithm>

namespace frontend {
namespace {

Stage stageOf(spv::ExecutionModel model) {
    if (model > spv::ExecutionModelGLCompute)
        spirv::notTranslated("execution model " + std::to_string(model));
    return static_cast<Stage>(model);
}

}  // namespace

Shader translate(const Spirv& words, const PipelineState& state) {
    const spirv::Module module(words);
    Shader shader = {.stage = stageOf(module.model)};
    NUR_Shader* nur = nullptr;
    if (tzcCreateShader(&nur, static_cast<uint32_t>(shader.stage)) < 0)
        check(TZC_ERR_OUT_OF_MEMORY);
    shader.nur.reset(nur);
    Translator(module, shader).run(state);
    return shader;
}

void Translator::run(const PipelineState& state) {
    nurShaderSetClient(code_.shader(), NUR_CLIENT_VK);
    nurShaderSetLevel(code_.shader(), NUR_LEVEL_HIGH);
    setModes(state);

    Frame frame;
    frame_ = &frame;
    check(NUR_Shader_AddFunction(code_.shader(), false, code_.uniqueName("main").c_str(),
                                 NUR_TYPE_VOID, &code_.position.function));
    declareVariables();
    translateBody(module_.function(module_.entry));
}

void Translator::setModes(const PipelineState& state) {
    NUR_Shader* shader = code_.shader();
    const auto has = [&](spv::ExecutionMode mode) { return module_.modes.contains(mode); };
    const auto number = [&](spv::ExecutionMode mode, size_t index = 0) {
        return has(mode) && index < module_.modes.at(mode).size() ? module_.modes.at(mode)[index]
                                                                  : 1;
    };
    // The place in the list of the mode that the shader has.
    const auto choice = [&](std::initializer_list<spv::ExecutionMode> modes) {
        const auto found = std::find_if(modes.begin(), modes.end(), has);
        return found == modes.end() ? 0 : static_cast<uint32_t>(found - modes.begin());
    };
    const auto groupSize = [&](size_t axis) {
        if (!has(spv::ExecutionModeLocalSizeId)) return number(spv::ExecutionModeLocalSize, axis);
        const auto size = module_.number(number(spv::ExecutionModeLocalSizeId, axis));
        if (!size) spirv::notTranslated("a work group whose size is computed");
        return *size;
    };
    switch (shader_.stage) {
        case Stage::Vertex:
            break;
        case Stage::TessControl:
            nurShaderSetOutputVertexCount(shader, number(spv::ExecutionModeOutputVertices));
            shader->layout.tess.inputVertexCount = state.patchVertices;
            break;
        case Stage::TessEvaluation:
            nurShaderSetTessellation(
                shader,
                choice({spv::ExecutionModeTriangles, spv::ExecutionModeQuads,
                        spv::ExecutionModeIsolines}),
                choice({spv::ExecutionModeSpacingEqual, spv::ExecutionModeSpacingFractionalEven,
                        spv::ExecutionModeSpacingFractionalOdd}),
                has(spv::ExecutionModeVertexOrderCw) ? NUR_TESS_CLOCKWISE
                                                     : NUR_TESS_COUNTER_CLOCKWISE,
                has(spv::ExecutionModePointMode));
            shader->layout.tess.inputVertexCount = state.patchVertices;
            break;
        case Stage::Geometry:
            nurShaderSetGeometry(
                shader, number(spv::ExecutionModeInvocations),
                number(spv::ExecutionModeOutputVertices),
                choice({spv::ExecutionModeInputPoints, spv::ExecutionModeInputLines,
                        spv::ExecutionModeInputLinesAdjacency, spv::ExecutionModeTriangles,
                        spv::ExecutionModeInputTrianglesAdjacency}),
                has(spv::ExecutionModeOutputLineStrip)       ? NUR_GEOMETRY_LINE_STRIP
                : has(spv::ExecutionModeOutputTriangleStrip) ? NUR_GEOMETRY_TRIANGLE_STRIP
                                                             : NUR_GEOMETRY_POINTS);
            break;
        case Stage::Fragment:
            if (has(spv::ExecutionModeEarlyFragmentTests)) nurShaderSetEarlyFragTest(shader);
            break;
        case Stage::Compute:
            nurShaderSetWorkGroupSize(shader, groupSize(0), groupSize(1), groupSize(2));
            break;
    }
}

Meaning Translator::meaning(Id id) {
    if (const auto found = frame_->meanings.find(id); found != frame_->meanings.end())
        return found->second;
    if (const auto found = globals_.find(id); found != globals_.end()) return found->second;
    if (const Instruction* found = module_.constant(id)) return constant(*found);
    spirv::damaged("%" + std::to_string(id) + " is used before it is defined");
}

void Translator::translate(const Instruction& in) {
    if (accessMemory(in) || controlFlow(in) || accessImage(in)) return;
    if (in.opcode == spv::OpCopyObject) return define(in, meaning(in[0]));
    if (in.opcode == spv::OpExtInst && module_.name(in[0]).starts_with("NonSemantic.")) return;
    std::optional<Value> result = composite(in);
    if (!result) result = arithmetic(in);
    if (!result) spirv::notTranslated(in.name());
    // The sign is the operation's business; what reads the result goes by its declared type.
    result->typeId = resultType(in);
    define(in, *result);
}

}  // namespace frontend
