// The shader as a whole, what its ids mean, and the way of each instruction to its translation.
#include "to_nur/translator.h"

namespace frontend {

// Reads the module, creates an empty NUR shader for its stage and has a Translator fill it. The
// Translator's constructor takes the raw shader and debug pointers out of `shader`, so both owners
// have to be set before it. A debug context that cannot be made is no failure: the pointer stays
// null and the translation goes on without it.
Shader translate(const Spirv& words, const PipelineState& state) {
    const spirv::Module module(words);
    Shader shader = {.stage = spirv::describeStage(module).stage};
    NUR_Shader* nur = nullptr;
    if (tzcCreateShader(&nur, static_cast<uint32_t>(shader.stage)) < 0)
        check(TZC_ERR_OUT_OF_MEMORY);
    shader.nur.reset(nur);
    if (tzcDIConstructContext(nullptr, nullptr, &nur->debugInfo) == ztSTATUS_OK) {
        shader.debugInfo.reset(nur->debugInfo);
        nur->debugInfo->enableWord = 1;
    }
    Translator(module, shader).run(state);
    return shader;
}

void Translator::run(const PipelineState& state) {
    nurShaderSetClient(code_.shader(), NUR_CLIENT_VK);
    nurShaderSetLevel(code_.shader(), NUR_LEVEL_HIGH);
    setModes(state);

    // frame_ points at this local, so it is valid only while run() is at work. It has to be set
    // before anything is translated, because define() writes to it and meaning() reads it.
    Frame frame;
    frame_ = &frame;
    check(NUR_Shader_AddFunction(code_.shader(), false, code_.uniqueName("main").c_str(),
                                 NUR_TYPE_VOID, &code_.position.function));
    noteFunction(module_.function(module_.entry));
    declareVariables();
    translateBody(module_.function(module_.entry));
}

void Translator::setModes(const PipelineState& state) {
    NUR_Shader* shader = code_.shader();
    const spirv::StageLayout layout = spirv::describeStage(module_);
    switch (shader_.stage) {
        case Stage::Vertex:
            break;
        case Stage::TessControl:
            // The module says only how many vertices the stage puts out. How many a patch brings
            // in belongs to the pipeline.
            nurShaderSetInputVertexCount(shader, state.patchVertices);
            nurShaderSetOutputVertexCount(shader, layout.outputVertices);
            break;
        case Stage::TessEvaluation:
            nurShaderSetTessellation(shader, layout.domain, layout.spacing, layout.ordering,
                                     layout.pointMode);
            shader->layout.tess.inputVertexCount = state.patchVertices;
            break;
        case Stage::Geometry:
            nurShaderSetGeometry(shader, layout.invocations, layout.outputVertices,
                                 layout.inputPrimitive, layout.outputPrimitive);
            break;
        case Stage::Fragment:
            if (layout.testsEarly) nurShaderSetEarlyFragTest(shader);
            break;
        case Stage::Compute:
            nurShaderSetWorkGroupSize(shader, layout.groupSize[0], layout.groupSize[1],
                                      layout.groupSize[2]);
            break;
    }
}

Meaning Translator::meaning(Id id) {
    // The results of the function at hand come first, then the variables outside the functions,
    // then constants. Constants are not remembered here, so each use goes through constant()
    // again.
    if (const auto found = frame_->meanings.find(id); found != frame_->meanings.end())
        return found->second;
    if (const auto found = globals_.find(id); found != globals_.end()) return found->second;
    if (const Instruction* found = module_.constant(id)) return constant(*found);
    spirv::damaged("%" + std::to_string(id) + " is used before it is defined");
}

void Translator::translate(const Instruction& in) {
    notes_.enter(in);
    code_.line = notes_.line;
    code_.column = notes_.column;
    spirv::workOn(in);
    // What leads to a bool, or to memory, may need all its bits.
    const bool isNumber = in.type && module_.type(in.type).kind != spv::OpTypePointer &&
                          module_.type(in.type).shape().scalar != Shape::Bool;
    const WithPrecision scope(code_, precisionFor(isNumber && module_.isRelaxed(in.result)));
    // These three define their own results, where there are any, so nothing is left to do once one
    // of them accepts the instruction.
    if (accessMemory(in) || controlFlow(in) || accessImage(in)) return;
    if (in.opcode == spv::OpCopyObject) return define(in, meaning(in[0]));
    // The instructions of such a set do not affect what the shader computes, so they can be
    // dropped.
    if (in.opcode == spv::OpExtInst && module_.name(in[0]).starts_with("NonSemantic.")) return;
    std::optional<Value> result = composite(in);
    // An empty result means that the opcode belongs to somebody else. The next translator is asked
    // only then, so no instruction becomes code twice.
    if (!result) result = groupOperation(in);
    if (!result) result = arithmetic(in);
    if (!result) spirv::notTranslated(in.name());
    // The sign is the operation's business; what reads the result goes by its declared type.
    result->typeId = resultType(in);
    define(in, *result);
}

}  // namespace frontend
