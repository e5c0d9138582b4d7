#include "bed/program/reference.h"

#include <algorithm>

#include "bed/nur/eval/ops.h"
#include "nur/views.h"

using namespace tzc;

namespace {

using enum Hardware::Stage;

std::string nameOf(const NUR_Symbol* symbol) {
    const std::string name = textAt(shaderOf(symbol), symbol->nameId);
    return name.starts_with("gl_in.") ? name.substr(name.find('.') + 1) : name;
}

bool feeds(const NUR_Symbol* output, const NUR_Symbol* input) {
    if (output->location < 0 || input->location < 0) return nameOf(output) == nameOf(input);
    return output->location == input->location &&
           std::max(output->component, 0) == std::max(input->component, 0);
}

// Calls visit(input, name of its leaf, name of the output's leaf).
template <class Visit>
void visitLinks(const NUR_Shader* producer, const NUR_IdList& outputs, const NUR_Shader* consumer,
                const NUR_IdList& inputs, const Visit& visit) {
    for (uint32_t inputId : idsOf(inputs)) {
        const NUR_Symbol* input = symbolAt(consumer, inputId);
        for (uint32_t outputId : idsOf(outputs)) {
            const NUR_Symbol* output = symbolAt(producer, outputId);
            if (input->kind != NUR_SYM_VARIABLE || output->kind != NUR_SYM_VARIABLE ||
                !feeds(output, input))
                continue;
            const std::vector<EvalLeaf> to = evalLeavesOf(input), from = evalLeavesOf(output);
            for (size_t i = 0; i < std::min(to.size(), from.size()); ++i)
                visit(input, to[i], from[i].name);
        }
    }
}

class Reference {
  public:
    Reference(const StageShaders& stages, const EvalInput& input, const Draw& draw)
        : stages_(stages), common_(input), draw_(draw), memory_(nullptr, input) {
        common_.values["gl_PrimitiveID"] = common_.values["gl_PrimitiveIDIn"] = {draw.primitive};
    }

    ExpectedDraw run() {
        for (uint32_t i = 0; i < draw_.vertices.size(); ++i) {
            result_.vertices.push_back(
                runStage(kVertex, {vertexInput(stages_[kVertex], common_, draw_, i)}).outputs);
        }
        if (stages_[kControl]) tessellate();
        if (stages_[kGeometry]) runGeometry();
        const size_t count = result_.vertices.size();
        for (size_t i = 0; count && stages_[kFragment] && i < std::max<size_t>(count - 1, 1); ++i) {
            runFragment(result_.vertices[i], result_.vertices[(i + 1) % count]);
        }
        result_.memory = memory_.contents();
        return result_;
    }

  private:
    EvalResult runStage(Hardware::Stage stage, const std::vector<EvalInput>& invocations) {
        const std::vector<EvalResult> results = evaluateGroup(stages_[stage], invocations, memory_);
        for (const EvalResult& result : results) {
            if (!result.error.empty()) throw EvalError{result.error};
        }
        return results[0];
    }

    // The stage becomes the last one.
    EvalInput inputWithVertices(Hardware::Stage stage) {
        const NUR_Shader* producer = stages_[std::exchange(last_, stage)];
        EvalInput input = common_;
        input.values["gl_PatchVerticesIn"] = {static_cast<uint32_t>(result_.vertices.size())};
        visitLinks(producer, producer->outputs, stages_[stage], stages_[stage]->attributes,
                   [&](const NUR_Symbol*, const EvalLeaf& to, const std::string& from) {
                       for (uint32_t i = 0; i < result_.vertices.size(); ++i) {
                           input.passed[evalVertexName(to.name, i)] = result_.vertices[i][from];
                       }
                   });
        result_.vertices.clear();
        return input;
    }

    void tessellate() {
        const NUR_Shader *control = stages_[kControl], *evaluation = stages_[kEvaluation];
        const EvalValues outputs =
            runStage(kControl, groupInputs(control, inputWithVertices(kControl))).outputs;
        result_.vertices.resize(control->layout.tess.outputVertexCount);
        for (const auto& [name, words] : outputs) {
            const size_t at = name.find('@');
            if (at == name.npos) {
                result_.patch[name] = words;
            } else {
                result_.vertices[std::stoul(name.substr(at + 1))][name.substr(0, at)] = words;
            }
        }
        EvalInput input = inputWithVertices(kEvaluation);
        visitLinks(control, control->perPatchOutputs, evaluation, evaluation->perPatchInputs,
                   [&](const NUR_Symbol*, const EvalLeaf& to, const std::string& from) {
                       input.passed[to.name] = result_.patch[from];
                   });
        for (const McChannels& coord : draw_.tessCoords) {
            input.values["gl_TessCoord"].assign(coord.begin(), coord.end());
            result_.vertices.push_back(runStage(kEvaluation, {input}).outputs);
        }
    }

    void runGeometry() {
        const auto& layout = stages_[kGeometry]->layout.geometry;
        EvalInput input = inputWithVertices(kGeometry);
        for (uint32_t invocation = 0; invocation < std::max(layout.invocations, 1u); ++invocation) {
            input.values["gl_InvocationID"] = {invocation};
            const size_t end = result_.vertices.size() + layout.maxVertices;
            for (const EvalValues& vertex : runStage(kGeometry, {input}).vertices) {
                if (vertex.empty()) {
                    result_.restarts.push_back(result_.vertices.size());
                } else if (result_.vertices.size() < end) {
                    result_.vertices.push_back(vertex);
                }
            }
            result_.restarts.push_back(result_.vertices.size());
        }
    }

    void runFragment(const EvalValues& first, const EvalValues& second) {
        const NUR_Shader *producer = stages_[last_], *shader = stages_[kFragment];
        EvalInput input = common_;
        input.values["gl_FrontFacing"] = {draw_.isFrontFacing};
        input.values["gl_PointCoord"] = evalFloats({kPointCoord[0], kPointCoord[1]});
        visitLinks(
            producer, producer->outputs, shader, shader->attributes,
            [&](const NUR_Symbol* symbol, const EvalLeaf& to, const std::string& from) {
                std::vector<EvalWord>& words = input.passed[to.name] = first.at(from);
                for (size_t i = 0; i < words.size() && !(symbol->flags & NUR_SYMFLAG_FLAT); ++i) {
                    const EvalWord other = second.at(from)[i];
                    if (!other.isFloat) continue;
                    words[i] = {
                        std::bit_cast<uint32_t>(blendVertices(words[i].asFloat(), other.asFloat())),
                        words[i].isDefined && other.isDefined};
                }
            });
        result_.fragments.push_back(runStage(kFragment, {input}));
    }

    const StageShaders& stages_;
    EvalInput common_;
    const Draw& draw_;
    EvalMemory memory_;
    Hardware::Stage last_ = kVertex;
    ExpectedDraw result_;
};

}  // namespace

Draw drawFor(const StageShaders& stages, uint32_t seed) {
    constexpr uint32_t kVerticesOfPrimitive[] = {1, 2, 4, 3, 6};
    const uint32_t count =
        stages[kGeometry]
            ? kVerticesOfPrimitive[std::min(stages[kGeometry]->layout.geometry.inputPrimitive, 4u)]
            : 2;
    Draw draw;
    draw.isFrontFacing = seed % 2;
    draw.vertices.resize(stages[kControl] ? stages[kControl]->layout.tess.inputVertexCount : count);
    for (uint32_t i = 0; i < count; ++i) {
        const float u = 0.125f * static_cast<float>(i), v = 0.25f;
        draw.tessCoords.push_back(mcFloats(u, v, 1 - u - v));
    }
    return draw;
}

EvalInput vertexInput(NUR_Shader* shader, const EvalInput& common, const Draw& draw,
                      uint32_t index) {
    EvalInput input = common;
    input.values["gl_VertexID"] = input.values["gl_VertexIndex"] = {draw.firstVertex + index};
    input.values["gl_InstanceID"] = input.values["gl_InstanceIndex"] = {draw.instance};
    EvalMemory memory(shader, input);
    for (uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (symbol->kind != NUR_SYM_VARIABLE || input.values.contains(nameOf(symbol))) continue;
        std::vector<EvalWord> words;
        for (const EvalRegister& value :
             EvalState(shader, input, memory).initialValue(symbol, index)) {
            words.insert(words.end(), value.begin(), value.end());
        }
        input.passed[nameOf(symbol)] = words;
    }
    return input;
}

ExpectedDraw expectedDraw(const StageShaders& stages, const EvalInput& input, const Draw& draw) {
    return Reference(stages, input, draw).run();
}
