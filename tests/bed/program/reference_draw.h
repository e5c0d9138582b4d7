// The course of a draw from stage to stage, the same for the evaluators of NUR and of ztSL. Each
// says how it runs a stage and which output feeds which input.
#pragma once

#include "bed/program/reference.h"

class ReferenceDraw {
  public:
    // Throws an EvalError when a stage does not run.
    ExpectedDraw run();

  protected:
    using Stage = Hardware::Stage;

    // An input and the output that it gets its value from, by the evaluator's names.
    struct Link {
        std::string input, output;
        bool isPerPatch, isFlat;
    };
    struct GeometryLayout {
        uint32_t invocations, maxVertices;
    };

    ReferenceDraw(const EvalInput& input, const Draw& draw);
    ~ReferenceDraw() = default;

    virtual bool has(Stage stage) const = 0;
    virtual std::vector<EvalResult> evaluate(Stage stage,
                                             const std::vector<EvalInput>& invocations) = 0;
    virtual std::vector<Link> linksBetween(Stage producer, Stage consumer) const = 0;
    virtual EvalInput inputOfVertex(uint32_t index) const = 0;
    // One for each vertex that the control stage writes.
    virtual std::vector<EvalInput> controlInvocations(const EvalInput& input) const = 0;
    virtual uint32_t controlVertexCount() const = 0;
    virtual GeometryLayout geometryLayout() const = 0;

    EvalInput common_;
    const Draw& draw_;
    EvalMemory memory_;

  private:
    EvalResult runStage(Stage stage, const std::vector<EvalInput>& invocations);
    EvalInput takeVertices(Stage stage);
    void tessellate();
    void runGeometry();
    void runFragment(const EvalValues& first, const EvalValues& second);

    Stage last_ = Stage::kVertex;
    ExpectedDraw result_;
};
