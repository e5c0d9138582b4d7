// A draw by the ztSL evaluator. An input has the value of the output at its location, or else of
// its name.
#include <algorithm>

#include "bed/legacy/eval/state.h"
#include "bed/legacy/program.h"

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
    const std::string name = nameOf(record);
    const bool hasInstance = record->ioBlockIndex != -1 || record->nameLength < 0;
    return hasInstance ? name.substr(name.find('.') + 1) : name;
}

const ztOUTPUT* outputFor(const ztSHADER* producer, const ztATTRIBUTE* input) {
    return outputsOf(producer).find([&](const ztOUTPUT* output) {
        const bool byLocation = input->location >= 0 && output->location >= 0 &&
                                input->nameLength >= 0 && output->nameLength >= 0;
        return byLocation ? input->location == output->location
                          : matchedName(input) == matchedName(output);
    });
}

class Reference {
  public:
    Reference(const LegacyProgram& sources, const EvalInput& input, const Draw& draw)
        : stages_(sources.pointers()), common_(input), draw_(draw), memory_(nullptr, input) {
        common_.values["gl_PrimitiveID"] = common_.values["gl_PrimitiveIDIn"] = {draw.primitive};
    }

    ExpectedDraw run() {
        for (uint32_t i = 0; i < draw_.vertices.size(); ++i)
            result_.vertices.push_back(
                runStage(kVertex, {vertexInput(stages_[kVertex], common_, draw_, i)}).outputs);
        if (stages_[kControl]) tessellate();
        if (stages_[kGeometry]) runGeometry();
        const size_t count = result_.vertices.size();
        for (size_t i = 0; count && stages_[kFragment] && i < std::max<size_t>(count - 1, 1); ++i)
            runFragment(result_.vertices[i], result_.vertices[(i + 1) % count]);
        result_.memory = memory_.contents();
        return result_;
    }

  private:
    EvalResult runStage(Hardware::Stage stage, const std::vector<EvalInput>& invocations) {
        const auto results = evaluateGroup(stages_[stage], invocations, &memory_);
        for (const EvalResult& result : results)
            if (!result.error.empty()) throw EvalError{result.error};
        return results[0];
    }

    // The stage becomes the last one.
    EvalInput takeVertices(Hardware::Stage stage) {
        EvalInput input = common_;
        input.values["gl_PatchVerticesIn"] = {static_cast<uint32_t>(result_.vertices.size())};
        for (const ztATTRIBUTE* attribute : attributesOf(stages_[stage])) {
            const ztOUTPUT* output = outputFor(stages_[last_], attribute);
            if (!output) continue;
            if (attribute->flags & ztATTRIBUTE_FLAG_PER_PATCH)
                input.passed[nameOf(attribute)] = result_.patch[nameOf(output)];
            for (uint32_t i = 0; i < result_.vertices.size(); ++i)
                input.passed[evalVertexName(nameOf(attribute), i)] =
                    result_.vertices[i][nameOf(output)];
        }
        last_ = stage;
        result_.vertices.clear();
        return input;
    }

    void tessellate() {
        const EvalValues outputs =
            runStage(kControl, groupInputs(stages_[kControl], takeVertices(kControl))).outputs;
        result_.vertices.resize(stages_[kControl]->layout.tcs.outputVertices);
        for (const auto& [name, words] : outputs) {
            const size_t at = name.find('@');
            (at == name.npos
                 ? result_.patch
                 : result_.vertices[std::stoul(name.substr(at + 1))])[name.substr(0, at)] = words;
        }
        EvalInput input = takeVertices(kEvaluation);
        for (const McChannels& coord : draw_.tessCoords) {
            input.values["gl_TessCoord"].assign(coord.begin(), coord.end());
            result_.vertices.push_back(runStage(kEvaluation, {input}).outputs);
        }
    }

    void runGeometry() {
        const ztGEOMETRY_LAYOUT& layout = stages_[kGeometry]->layout.geometry;
        EvalInput input = takeVertices(kGeometry);
        const uint32_t count = layout.invocations == ztLAYOUT_UNDECLARED ? 1 : layout.invocations;
        for (uint32_t invocation = 0; invocation < std::max(count, 1u); ++invocation) {
            input.values["gl_InvocationID"] = {invocation};
            const size_t end = result_.vertices.size() + layout.maxVertices;
            for (const EvalValues& vertex : runStage(kGeometry, {input}).vertices) {
                if (vertex.empty())
                    result_.restarts.push_back(result_.vertices.size());
                else if (result_.vertices.size() < end)
                    result_.vertices.push_back(vertex);
            }
            result_.restarts.push_back(result_.vertices.size());
        }
    }

    // The chip of the bed gives a fragment its blended position as it is.
    void runFragment(const EvalValues& first, const EvalValues& second) {
        EvalInput input = common_;
        input.values["gl_FrontFacing"] = {draw_.isFrontFacing};
        input.values["gl_PointCoord"] = evalFloats({kPointCoord[0], kPointCoord[1]});
        for (const ztATTRIBUTE* attribute : attributesOf(stages_[kFragment])) {
            const ztOUTPUT* output = outputFor(stages_[last_], attribute);
            if (!output) continue;
            std::vector<EvalWord>& words = input.passed[nameOf(attribute)] =
                first.at(nameOf(output));
            for (size_t i = 0; i < words.size(); ++i) {
                const EvalWord other = second.at(nameOf(output))[i];
                if (!other.isFloat || attribute->shaderMode == ztINTERPOLATE_FLAT) continue;
                const float blended = blendVertices(words[i].asFloat(), other.asFloat());
                words[i] = {std::bit_cast<uint32_t>(blended),
                            words[i].isDefined && other.isDefined};
            }
        }
        result_.fragments.push_back(runStage(kFragment, {input}));
    }

    const std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> stages_;
    EvalInput common_;
    const Draw& draw_;
    EvalMemory memory_;
    Hardware::Stage last_ = kVertex;
    ExpectedDraw result_;
};

}  // namespace

Draw drawFor(const LegacyProgram& sources, uint32_t seed) {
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
    input.values["gl_VertexID"] = {draw.firstVertex + index};
    input.values["gl_InstanceID"] = {draw.instance};
    LegacyWorld world(shader, common);
    const LegacyState state(world, common);
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (input.values.contains(nameOf(attribute))) continue;
        std::vector<EvalWord>& words = input.passed[nameOf(attribute)];
        for (const EvalRegister& value : state.valueOf(attribute, index))
            words.insert(words.end(), value.begin(), value.end());
    }
    return input;
}

ExpectedDraw expectedDraw(const LegacyProgram& sources, const EvalInput& input, const Draw& draw) {
    return Reference(sources, input, draw).run();
}
