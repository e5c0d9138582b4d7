// A draw by the evaluator of NUR.
#include "bed/program/reference.h"

#include <algorithm>

#include "bed/nur/eval/ops.h"
#include "bed/program/reference_draw.h"
#include "nur/views.h"

using namespace tzc;

namespace {

using enum Hardware::Stage;

std::string nameOf(const NUR_Symbol* symbol) {
    return textAt(shaderOf(symbol), symbol->nameId);
}

// Calls visit(input, name of its leaf, name of the output's leaf).
template <class Visit>
void visitLinks(const NUR_Shader* producer, const NUR_IdList& outputs, const NUR_Shader* consumer,
                const NUR_IdList& inputs, const Visit& visit) {
    // A built-in variable, or the same one as a member of a block.
    const auto plainName = [](const std::string& name) {
        // So gl_in.gl_Position and gl_Position compare as equal, while names without such a member
        // stay whole.
        const size_t dot = name.find(".gl_");
        return dot == name.npos ? name : name.substr(dot + 1);
    };
    // Each input is held against each output. An input without a partner is not visited and so
    // gets no link.
    for (uint32_t inputId : idsOf(inputs)) {
        const NUR_Symbol* input = symbolAt(consumer, inputId);
        for (uint32_t outputId : idsOf(outputs)) {
            const NUR_Symbol* output = symbolAt(producer, outputId);
            if (input->kind != NUR_SYM_VARIABLE || output->kind != NUR_SYM_VARIABLE) continue;
            // Locations decide only if both sides have one; otherwise the names of the leaves do.
            // A component that is not set counts as 0, so it matches an explicit 0.
            const bool haveLocations = output->location >= 0 && input->location >= 0;
            if (haveLocations && (output->location != input->location ||
                                  std::max(output->component, 0) != std::max(input->component, 0)))
                continue;
            const std::vector<EvalLeaf> to = evalLeavesOf(input), from = evalLeavesOf(output);
            for (size_t i = 0; i < to.size(); ++i) {
                for (size_t k = 0; k < from.size(); ++k) {
                    // With locations, leaves pair up by position, because the two stages may use
                    // different names. Leaves beyond the shorter list stay without a partner.
                    if (haveLocations ? i == k : plainName(from[k].name) == plainName(to[i].name))
                        visit(input, to[i], from[k].name);
                }
            }
        }
    }
}

// Fills in the steps that ReferenceDraw leaves open, for shaders of NUR. It keeps a reference to
// the stages, so the caller's array must outlive it. A null shader means that the draw lacks that
// stage.
class Reference : public ReferenceDraw {
  public:
    Reference(const StageShaders& stages, const EvalInput& input, const Draw& draw)
        : ReferenceDraw(input, draw), stages_(stages) {}

  private:
    bool has(Stage stage) const override { return stages_[stage]; }
    std::vector<EvalResult> evaluate(Stage stage,
                                     const std::vector<EvalInput>& invocations) override {
        // The stages share memory_, so what one writes is there for the next and ends up in the
        // result of the draw.
        return evaluateGroup(stages_[stage], invocations, memory_);
    }
    std::vector<Link> linksBetween(Stage producer, Stage consumer) const override {
        std::vector<Link> links;
        const NUR_Shader *from = stages_[producer], *to = stages_[consumer];
        const auto add = [&](const NUR_IdList& outputs, const NUR_IdList& inputs, bool isPerPatch) {
            visitLinks(
                from, outputs, to, inputs,
                [&](const NUR_Symbol* symbol, const EvalLeaf& input, const std::string& output) {
                    // Whether a value is flat is read from the consumer's input, not from the
                    // producer's output.
                    links.push_back(
                        {input.name, output, isPerPatch, (symbol->flags & NUR_SYMFLAG_FLAT) != 0});
                });
        };
        // Links between vertices come first, then those of the patch, which takeVertices handles
        // differently.
        add(from->outputs, to->attributes, false);
        add(from->perPatchOutputs, to->perPatchInputs, true);
        return links;
    }
    EvalInput inputOfVertex(uint32_t index) const override {
        return vertexInput(stages_[kVertex], common_, draw_, index);
    }
    std::vector<EvalInput> controlInvocations(const EvalInput& input) const override {
        return groupInputs(stages_[kControl], input);
    }
    uint32_t controlVertexCount() const override {
        return stages_[kControl]->layout.tess.outputVertexCount;
    }
    GeometryLayout geometryLayout() const override {
        const auto& layout = stages_[kGeometry]->layout.geometry;
        return {layout.invocations, layout.maxVertices};
    }

    const StageShaders& stages_;
};

}  // namespace

Draw drawFor(const StageShaders& stages, uint32_t seed) {
    // Indexed by the geometry stage's input primitive. Values above 4 are held to the last entry,
    // so 7 gives 6 vertices.
    constexpr uint32_t kVerticesOfPrimitive[] = {1, 2, 4, 3, 6};
    const uint32_t count =
        stages[kGeometry]
            ? kVerticesOfPrimitive[std::min(stages[kGeometry]->layout.geometry.inputPrimitive, 4u)]
            : 2;
    Draw draw;
    // Odd seeds give a front-facing draw, even ones a back-facing one.
    draw.isFrontFacing = seed % 2;
    // The control stage sets the size of the patch that goes in. The number of coordinates still
    // follows count, since the evaluation stage has to give the stages after it a whole primitive.
    draw.vertices.resize(stages[kControl] ? stages[kControl]->layout.tess.inputVertexCount : count);
    for (uint32_t i = 0; i < count; ++i) {
        // The three coordinates add up to 1. For i = 1 they are 0.125, 0.25 and 0.625, and even
        // the sixth vertex, with 0.625, 0.25 and 0.125, has none below zero.
        const float u = 0.125f * static_cast<float>(i), v = 0.25f;
        draw.tessCoords.push_back(mcFloats(u, v, 1 - u - v));
    }
    return draw;
}

// Gives the ids under both of their names, then makes up values for the attributes that common
// does not set.
EvalInput vertexInput(NUR_Shader* shader, const EvalInput& common, const Draw& draw,
                      uint32_t index) {
    EvalInput input = common;
    input.values["gl_VertexID"] = input.values["gl_VertexIndex"] = {draw.firstVertex + index};
    input.values["gl_InstanceID"] = input.values["gl_InstanceIndex"] = {draw.instance};
    // Built after the ids are set, so that the initial values below are worked out with them in
    // place.
    EvalMemory memory(shader, input);
    for (uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        // A value that the caller has set, or a built-in one from above, must not be replaced by a
        // made-up one.
        if (symbol->kind != NUR_SYM_VARIABLE || input.values.contains(nameOf(symbol))) continue;
        std::vector<EvalWord> words;
        // The index goes into the initial value. Its registers are then strung together into one
        // flat list of words, the form in which stages pass values on.
        for (const EvalRegister& value :
             EvalState(shader, input, memory).initialValue(symbol, index)) {
            words.insert(words.end(), value.begin(), value.end());
        }
        input.passed[nameOf(symbol)] = words;
    }
    return input;
}

ExpectedDraw expectedDraw(const StageShaders& stages, const EvalInput& input, const Draw& draw) {
    // Runs at once, while the stages and the draw that the object refers to are still there.
    return Reference(stages, input, draw).run();
}
