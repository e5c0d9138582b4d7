// One invocation of a legacy shader.
#pragma once

#include "bed/legacy/eval/state.h"
#include "legacy/shader/code/calls.h"

class LegacyRun {
  public:
    LegacyRun(LegacyWorld& world, const EvalInput& input);

    // Goes on to the end, or to the next barrier; false at the end. Never throws.
    bool run();
    void fail(const std::string& error);
    EvalResult finish();

  private:
    using Source = tzc::sl::Source;
    // The four positions of an operand, each as its format holds it.
    using Value = std::array<EvalNumber, 4>;

    struct Frame {
        const ztFUNCTION* function;
        uint32_t returnTo;
    };

    // ---- run.cpp: control flow and operands
    bool fetch();
    void step();
    void call();
    void callLibrary();
    void leave();
    bool holds(bool atAny);
    Value conditions();

    const ztSL_INSTRUCTION& inst() const { return shader_->code[at_]; }
    Source source(uint32_t which) const { return tzc::sl::sourceOf(inst(), which); }
    // A NOP where there is none.
    ztSL_INSTRUCTION neighbour(int32_t step) const;
    int64_t offsetOf(const Source& source);
    Value read(const Source& source);
    Value read(uint32_t which) { return read(source(which)); }
    // Position 0, which somebody must have written; 0 without the source.
    uint32_t word(const Source& source, uint32_t position = 0);
    EvalFormat format() const { return evalFormatOf(inst().target.format); }
    bool isEnabled(uint32_t component) const { return inst().target.enable >> component & 1; }
    // Each component of the target in its place.
    Source targetAsSource() const;
    void write(const Value& value);

    // ---- compute.cpp
    void compute();
    void computeEach(const std::function<std::optional<uint64_t>(uint64_t, uint64_t)>& operation);
    void computeFloats(const std::function<std::optional<float>(float, float)>& operation);
    void computeVector();
    void compare();
    void select();
    void convert();
    void moveBits();
    void multiplyComplex();
    void copy();

    // ---- memory.cpp
    uint32_t addressOf(uint32_t start, uint32_t component) const;
    void load();
    void store();
    void atomic(uint32_t address);
    void moveAttribute();
    void accessImage();
    void sample();
    std::pair<const ztUNIFORM*, uint32_t> samplerOf(const Source& source);

    LegacyWorld& world_;
    const ztSHADER* shader_;
    const EvalInput& input_;
    LegacyState state_;
    tzc::sl::CodeOwners owners_;
    std::map<uint32_t, uint32_t> labelTargets_;  // by instruction, until the shader is packed
    std::vector<Frame> frames_;
    uint32_t at_ = 0;
    uint32_t next_ = 0;
    std::optional<std::array<Value, 2>> bitRange_;  // offsets and widths
    EvalResult result_;
};
