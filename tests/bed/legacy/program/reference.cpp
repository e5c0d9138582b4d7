// A draw by the ztSL evaluator. An input has the value of the output at its location, or else of
// its name.
#include <algorithm>

#include "bed/legacy/eval/state.h"
#include "bed/legacy/program.h"
#include "bed/program/reference_draw.h"

using namespace tzc;
using enum Hardware::Stage;

namespace {

template <class Record>
std::string nameOf(const Record* record) {
    return evalNameOf(record->nameLength, record->name);
}

// Without the name of an instance, which the stages need not agree on.
template <class Record>
std::string matchedName(const Record* record) {
    // Cuts up to the first dot: "gl_in.gl_Position" becomes "gl_Position". Without a dot, find()
    // gives npos, and npos + 1 is 0, so the whole name stays. A plain structure outside of a block
    // keeps its dot, as its name has to agree.
    const std::string name = nameOf(record);
    const bool hasInstance =
        record->ioBlockIndex != -1 || record->nameLength < 0 || name.starts_with("gl_in.");
    return hasInstance ? name.substr(name.find('.') + 1) : name;
}

// Locations decide if both sides have one and neither is built in; if one side lacks it, the names
// do. Gives null when no output fits.
const ztOUTPUT* outputFor(const ztSHADER* producer, const ztATTRIBUTE* input) {
    return outputsOf(producer).find([&](const ztOUTPUT* output) {
        const bool byLocation = input->location >= 0 && output->location >= 0 &&
                                input->nameLength >= 0 && output->nameLength >= 0;
        return byLocation ? input->location == output->location
                          : matchedName(input) == matchedName(output);
    });
}

// Answers what ReferenceDraw asks about the stages from the legacy records, while run() of the
// base class leads the draw through them. It borrows the shaders, so the sources must outlive it.
class Reference : public ReferenceDraw {
  public:
    Reference(const LegacyProgram& sources, const EvalInput& input, const Draw& draw)
        : ReferenceDraw(input, draw), stages_(sources.pointers()) {}

  private:
    bool has(Stage stage) const override { return stages_[stage]; }
    std::vector<EvalResult> evaluate(Stage stage,
                                     const std::vector<EvalInput>& invocations) override {
        // All stages work on the one memory of the draw, so a later stage sees what an earlier one
        // stored.
        return evaluateGroup(stages_[stage], invocations, &memory_);
    }
    std::vector<Link> linksBetween(Stage producer, Stage consumer) const override {
        std::vector<Link> links;
        for (const ztATTRIBUTE* input : attributesOf(stages_[consumer])) {
            const ztOUTPUT* output = outputFor(stages_[producer], input);
            // An input that no output feeds gets no link.
            if (!output) continue;
            links.push_back({nameOf(input), nameOf(output),
                             (input->flags & ztATTRIBUTE_FLAG_PER_PATCH) != 0,
                             input->shaderMode == ztINTERPOLATE_FLAT});
        }
        return links;
    }
    EvalInput inputOfVertex(uint32_t index) const override {
        return vertexInput(stages_[kVertex], common_, draw_, index);
    }
    std::vector<EvalInput> controlInvocations(const EvalInput& input) const override {
        return groupInputs(stages_[kControl], input);
    }
    uint32_t controlVertexCount() const override {
        return stages_[kControl]->layout.tcs.outputVertices;
    }
    GeometryLayout geometryLayout() const override {
        const auto& layout = stages_[kGeometry]->layout.geometry;
        // Without a declared count the geometry stage runs once for each primitive.
        return {layout.invocations == ztLAYOUT_UNDECLARED ? 1 : layout.invocations,
                layout.maxVertices};
    }

    const std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> stages_;
};

}  // namespace

Draw drawFor(const LegacyProgram& sources, uint32_t seed) {
    // The shared drawFor() takes NUR shaders, so these two carry over just the patch size and the
    // input primitive. They need to live until it returns, and a stage that is absent stays null.
    NUR_Shader control{}, geometry{};
    StageShaders layouts{};
    if (const auto& shader = sources.shaders[kControl]) {
        control.layout.tess.inputVertexCount = shader->inputPatchVertices;
        layouts[kControl] = &control;
    }
    if (const auto& shader = sources.shaders[kGeometry]) {
        geometry.layout.geometry.inputPrimitive = shader->layout.geometry.inputPrimitive;
        layouts[kGeometry] = &geometry;
    }
    return drawFor(layouts, seed);
}

EvalInput vertexInput(const ztSHADER* shader, const EvalInput& common, const Draw& draw,
                      uint32_t index) {
    EvalInput input = common;
    // A first vertex of 3 makes index 2 the vertex 5.
    input.values["gl_VertexID"] = {draw.firstVertex + index};
    input.values["gl_InstanceID"] = {draw.instance};
    // The attributes' values come from the common input and the index, so the same vertex gets the
    // same values for the evaluator and for the chip.
    LegacyWorld world(shader, common);
    const LegacyState state(world, common);
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        // A value that the input gives by name, or one of the ids set above, is not replaced.
        if (input.values.contains(nameOf(attribute))) continue;
        std::vector<EvalWord>& words = input.passed[nameOf(attribute)];
        // Registers are appended whole, with all four components, even for narrower types.
        for (const EvalRegister& value : state.valueOf(attribute, index))
            words.insert(words.end(), value.begin(), value.end());
    }
    return input;
}

ExpectedDraw expectedDraw(const LegacyProgram& sources, const EvalInput& input, const Draw& draw) {
    return Reference(sources, input, draw).run();
}
