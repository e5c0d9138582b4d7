// Each stage takes the vertices of the one before. A fragment lies between two neighbouring
// vertices of the last.
#include "bed/program/reference_draw.h"

#include <algorithm>
#include <bit>

#include "bed/nur/eval/ops.h"

using enum Hardware::Stage;

// memory_ is one for the whole draw and belongs to no single shader. The primitive's id goes into
// common_, from which the inputs of the later stages are copied.
ReferenceDraw::ReferenceDraw(const EvalInput& input, const Draw& draw)
    : common_(input), draw_(draw), memory_(nullptr, input) {
    common_.values["gl_PrimitiveID"] = common_.values["gl_PrimitiveIDIn"] = {draw.primitive};
}

// The order matters, because each stage replaces the vertices in result_ with its own. The results
// pile up in the object, so one object is for one run.
ExpectedDraw ReferenceDraw::run() {
    for (uint32_t i = 0; i < draw_.vertices.size(); ++i)
        result_.vertices.push_back(runStage(kVertex, {inputOfVertex(i)}).outputs);
    if (has(kControl)) tessellate();
    if (has(kGeometry)) runGeometry();
    const size_t count = result_.vertices.size();
    // Three vertices give two fragments, 0 with 1 and 1 with 2. A single vertex gives one
    // fragment, blended with itself, and no vertices give none.
    for (size_t i = 0; count && has(kFragment) && i < std::max<size_t>(count - 1, 1); ++i)
        runFragment(result_.vertices[i], result_.vertices[(i + 1) % count]);
    // Read after the last stage, so that stores of the fragments are included.
    result_.memory = memory_.contents();
    result_.memoryAtStart = memory_.contentsAtStart();
    return result_;
}

// An error in any invocation fails the stage, though only the first result is returned. There must
// be at least one invocation.
EvalResult ReferenceDraw::runStage(Stage stage, const std::vector<EvalInput>& invocations) {
    const std::vector<EvalResult> results = evaluate(stage, invocations);
    for (const EvalResult& result : results)
        if (!result.error.empty()) throw EvalError{result.error};
    return results[0];
}

// The stage becomes the last one.
EvalInput ReferenceDraw::takeVertices(Stage stage) {
    EvalInput input = common_;
    // Set while the old vertices are still there, since they are cleared at the end.
    input.values["gl_PatchVerticesIn"] = {static_cast<uint32_t>(result_.vertices.size())};
    for (const Link& link : linksBetween(last_, stage)) {
        if (link.isPerPatch) {
            input.passed[link.input] = result_.patch[link.output];
            continue;
        }
        // A per-vertex input becomes one entry for each vertex, with the index worked into its
        // name.
        for (uint32_t i = 0; i < result_.vertices.size(); ++i)
            input.passed[evalVertexName(link.input, i)] = result_.vertices[i][link.output];
    }
    // Only now, since the links above are looked up from the stage that was last until here.
    last_ = stage;
    result_.vertices.clear();
    return input;
}

void ReferenceDraw::tessellate() {
    const EvalValues outputs =
        runStage(kControl, controlInvocations(takeVertices(kControl))).outputs;
    // Sized before the loop, which indexes vertices by the number in the name.
    result_.vertices.resize(controlVertexCount());
    for (const auto& [name, words] : outputs) {
        const size_t at = name.rfind('@');
        // An output such as color@2 is the value of color at vertex 2. Without an @, or with
        // something other than digits behind it, the whole name belongs to the patch.
        if (at == name.npos || name.find_first_not_of("0123456789", at + 1) != name.npos) {
            result_.patch[name] = words;
        } else {
            result_.vertices[std::stoul(name.substr(at + 1))][name.substr(0, at)] = words;
        }
    }
    // Empties the vertices after taking them as inputs, so the loop below collects only evaluated
    // ones.
    EvalInput input = takeVertices(kEvaluation);
    for (const McChannels& coord : draw_.tessCoords) {
        input.values["gl_TessCoord"].assign(coord.begin(), coord.end());
        result_.vertices.push_back(runStage(kEvaluation, {input}).outputs);
    }
}

void ReferenceDraw::runGeometry() {
    const GeometryLayout layout = geometryLayout();
    EvalInput input = takeVertices(kGeometry);
    for (uint32_t invocation = 0; invocation < std::max(layout.invocations, 1u); ++invocation) {
        input.values["gl_InvocationID"] = {invocation};
        // The maximum holds for one invocation: with 5 vertices there and a maximum of 4, it may
        // fill up to 9.
        const size_t end = result_.vertices.size() + layout.maxVertices;
        for (const EvalValues& vertex : runStage(kGeometry, {input}).vertices) {
            // An empty vertex marks a restart. Vertices past the end are dropped, so a restart
            // after them falls on the last one kept, as in Hardware::runGeometry.
            if (vertex.empty()) {
                result_.restarts.push_back(result_.vertices.size());
            } else if (result_.vertices.size() < end) {
                result_.vertices.push_back(vertex);
            }
        }
        // Closes the invocation's last strip, even if the shader did so itself.
        result_.restarts.push_back(result_.vertices.size());
    }
}

// The chip of the bed gives a fragment its blended position as it is.
void ReferenceDraw::runFragment(const EvalValues& first, const EvalValues& second) {
    EvalInput input = common_;
    input.values["gl_FrontFacing"] = {draw_.isFrontFacing};
    input.values["gl_PointCoord"] = evalFloats({kPointCoord[0], kPointCoord[1]});
    input.values["gl_Layer"] = input.values["gl_SampleID"] = {0};
    input.values["gl_SamplePosition"] = evalFloats({kSamplePosition[0], kSamplePosition[1]});
    input.values["gl_SampleMaskIn"] = {1};
    for (const Link& link : linksBetween(last_, kFragment)) {
        // Starts from the first vertex's words. Flat inputs and words that are not floats keep
        // them.
        std::vector<EvalWord>& words = input.passed[link.input] = first.at(link.output);
        for (size_t i = 0; i < words.size() && !link.isFlat; ++i) {
            const EvalWord other = second.at(link.output)[i];
            if (!other.isFloat) continue;
            const float blended = blendVertices(words[i].asFloat(), other.asFloat());
            // A blend is defined only if both of its ends are.
            words[i] = {std::bit_cast<uint32_t>(blended), words[i].isDefined && other.isDefined};
        }
    }
    result_.fragments.push_back(runStage(kFragment, {input}));
}
