// Tessellation and geometry stages: the numbers of their layouts, and the vertices that they read
// and emit. Which stage has an instruction at all is for instructions.cpp.
#include "legacy/link/handed_over/checks.h"
#include "tzc/nur/setters.h"

namespace tzc::tree {

// ---------------------------------------------------------------- layouts

namespace {

ztSTATUS checkControl(const ztSHADER* shader) {
    const uint32_t count = shader->layout.tcs.outputVertices;
    if (!count)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the tessellation control shader gives patches without vertices: "
                          "layout.tcs.outputVertices is 0");
    const uint32_t most = ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES];
    const uint32_t taken = shader->tcsInputVerticesPatched ? shader->inputPatchVertices : 0;
    if (!most || std::max(count, taken) <= most) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the tessellation control shader %s patches of %u vertices, of at most %u",
                      count > most ? "gives" : "takes", std::max(count, taken), most);
}

ztSTATUS checkEvaluation(const ztSHADER* shader) {
    constexpr uint32_t kNoSpacing = NUR_TESS_FRACTIONAL_ODD + 1;  // counts as equal
    const auto& [mode, spacing, order, pointMode] = shader->layout.tes;
    if (mode <= NUR_TESS_ISOLINES && spacing <= kNoSpacing && order <= NUR_TESS_COUNTER_CLOCKWISE)
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "layout.tes of the tessellation evaluation shader has the primitiveMode %u, "
                      "the vertexSpacing %u and the ordering %u, and not all of them are known",
                      mode, spacing, order);
}

ztSTATUS checkGeometry(const ztSHADER* shader) {
    constexpr uint32_t kMostInvocations = 127, kMostVertices = 511;  // that a state can tell
    const auto& [invocations, maxVertices, input, output] = shader->layout.geometry;
    const bool isStrip = output == NUR_GEOMETRY_LINE_STRIP || output == NUR_GEOMETRY_TRIANGLE_STRIP;
    if (input > NUR_GEOMETRY_TRIANGLES_ADJACENCY || (!isStrip && output != NUR_GEOMETRY_POINTS))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "layout.geometry of the geometry shader has the inputPrimitive %d and "
                          "the outputPrimitive %d, and not both are known",
                          static_cast<int32_t>(input), static_cast<int32_t>(output));
    if (maxVertices == ztLAYOUT_UNDECLARED)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "layout.geometry of the geometry shader has no maxVertices");
    const bool isCounted = invocations == ztLAYOUT_UNDECLARED || invocations - 1 < kMostInvocations;
    if (isCounted && maxVertices <= kMostVertices) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "layout.geometry of the geometry shader has %d invocations of up to %u "
                      "vertices, and may have 1 to %u of %u",
                      static_cast<int32_t>(invocations), maxVertices, kMostInvocations,
                      kMostVertices);
}

}  // namespace

ztSTATUS checkLayout(const ztSHADER* shader) {
    switch (shader->type) {
        case ztSHADER_TYPE_TCS:
            return checkControl(shader);
        case ztSHADER_TYPE_TES:
            return checkEvaluation(shader);
        case ztSHADER_TYPE_GEOMETRY:
            return checkGeometry(shader);
        default:
            return ztSTATUS_OK;
    }
}

// ---------------------------------------------------------------- vertices

// How many a patch or primitive has is known when the stages meet.
ztSTATUS checkVertex(const ztSHADER* shader, const Inst& access) {
    const Source vertex = sl::sourceOf(access, 1);
    if (!vertex.isConstant() || sl::isFloat(vertex.format)) return ztSTATUS_OK;
    const int32_t number = static_cast<int32_t>(vertex.bits());
    if (number >= 0) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader names the vertex %d",
                      nameOf(access), sl::stageName(shader), number);
}

void Vertices::note(const Inst& inst) {
    const bool emits = inst.opcode == ztSL_EMIT_VERTEX;
    emits_ |= emits;
    if (!isStraight_ || isInFunction(inst)) return;
    isStraight_ = !sl::isJump(inst) && inst.opcode != ztSL_CALL && inst.opcode != ztSL_RET;
    if (emits) {
        ++count_;
        lacksPosition_ |= !std::exchange(hasPosition_, false);
    } else if (sl::roleOf(inst) == sl::Role::Written) {
        const ztOUTPUT* position = outputsOf(shader_).find(
            [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_POSITION); });
        const sl::Target target = sl::targetOf(inst);
        hasPosition_ |= position && (target.isIndexed() || target.number() == position->tempIndex);
        isPositioned_ |= hasPosition_;
    }
}

bool Vertices::isInFunction(const Inst& inst) const {
    return routinesOf(shader_).find(
        [&](const ztFUNCTION* routine) { return sl::holds(routine, indexOf(shader_, inst)); });
}

void Vertices::warn() const {
    const uint32_t most = shader_->layout.geometry.maxVertices;
    if (!emits_)
        TZC_WARN("the geometry shader emits no vertex");
    else if (count_ > most || !most)
        TZC_WARN(
            "the geometry shader emits more vertices than the %u of "
            "layout.geometry.maxVertices",
            most);
    else if (isPositioned_ && lacksPosition_)
        TZC_WARN(
            "the geometry shader emits a vertex without writing its gl_Position, which is "
            "undefined behind each EMIT_VERTEX");
}

}  // namespace tzc::tree
