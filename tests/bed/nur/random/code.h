// Writes the text of random shaders: statements are made of values that are known to hold something
// where they stand.
#pragma once

#include <map>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "bed/nur/random/shader.h"

class RandomCode {
  public:
    RandomCode(uint32_t seed, const RandomShaderOptions& options)
        : options_(options), random_(seed) {}
    std::string text();

  private:
    enum class Kind {
        Float,
        Int,
        Uint
    };

    // A variable, one of its registers, or a result that is written once.
    struct Value {
        std::string name;
        Kind kind;
        uint32_t size;  // components
        bool isWritable = false;
        // What is known of a float: its size at most, and whether it is exact. Exact ones are whole
        // eighths that come out the same in whatever order they are computed; nothing but them may
        // decide a jump.
        double bound = 0;
        bool isExact = false;
    };
    struct Parameter {
        Value value;
        char role;  // i, o, or b for both
        uint32_t reg;
    };
    struct Function {
        std::string name;
        std::vector<Parameter> parameters;
        uint32_t cost = 0;  // instructions that one call executes, at most
    };
    // The channels that a statement writes.
    struct Target {
        std::string name;
        Kind kind;
        uint32_t enable;
        size_t variable;  // in values_; kNew for a new result
    };
    static constexpr size_t kNew = SIZE_MAX;
    static constexpr double kLimit = 64;  // no float is larger

    // ---- code.cpp: the shader, its functions, control flow
    bool isHigh() const { return options_.level <= 2; }
    bool isLow() const { return options_.level >= 5; }
    bool isCompute() const { return options_.stage == NUR_SHADER_COMPUTE; }
    void declareInterface();
    std::string declareOutput(Kind kind, uint32_t size);
    void addVariable(Kind kind, uint32_t size, const std::string& name);
    void writeFunction();
    void writeMain();
    void writeOutputs();
    void initialize(Value variable);
    void writeStatements(uint32_t count);
    void writeBranch(uint32_t count);
    void writeLoop(uint32_t count);
    void writeCall();
    void writePhis(const std::vector<Value>& left, const std::string& leftLabel,
                   const std::vector<Value>& right, const std::string& rightLabel);
    void forgetBounds();
    // Adds channels of a value to the sum of its kind.
    void addToSum(const Value& value, uint32_t channels);
    // The same for those that nobody has read, but for some dead code.
    void keep(const Value& value, uint32_t channels = 0xf);
    // And for all results from `scope` on.
    void useResults(size_t scope);
    void jump(const std::string& label);
    void jumpIf(const std::string& label);
    void placeLabel(const std::string& label);
    std::string newLabel() { return "L" + std::to_string(lastLabel_++); }

    // ---- values.cpp: statements that compute
    void writeStatement();
    void writeFloats();
    void writeVectorProduct();
    void writeIntrinsic();
    void writeExactFloats();
    void writeCopy();
    void writeIntegers();
    void writeConversion();
    void writeSelection();
    void writeArrayAccess();
    void writeMemoryAccess();
    void writeAggregateAccess();

    // ---- extras.cpp
    void declareExtras();
    void declareCopies();
    // That resource or a copy of it.
    std::string copyOf(const std::string& name);
    void startWorkGroup();
    bool writeExtra();  // now and then
    void writeTextureRead();
    void writeImageAccess();
    void writeExchange();
    void writeMath();
    void writeBits();
    void writeNarrow();
    void writeHalves();
    void writePacked();
    void writeLongs();
    // New variables that only the caller reads.
    std::string floatValue(uint32_t size, double limit);
    std::string integerValue(Kind kind, uint32_t size, uint32_t mask);
    std::string computeIn(const std::string& type, Kind kind, uint32_t size,
                          std::span<const char* const> opcodes, bool maySaturate);

    Target chooseTarget(Kind kind, bool isScalar = false);
    Target newTarget(Kind kind, uint32_t size);
    std::string print(const Target& target) const;
    // Makes a new result known, and what a float can be.
    void finish(const Target& target, double bound = 0, bool isExact = false);
    std::string read(const Value& value, uint32_t enable, bool mayModify = true);
    std::string readInteger(Kind kind, uint32_t enable, bool mayBeConstant = true);
    // A float that is no larger, made smaller when there is none; *bound receives what is known.
    std::string readFloat(uint32_t enable, double limit, double* bound);
    // The same, made positive and at least one.
    std::string readFromOneOn(uint32_t enable, double limit, double* bound);
    // For the enabled channels: `opcode` of some integer and a constant.
    std::string readMasked(Kind kind, uint32_t enable, const char* opcode, uint32_t mask);
    // One that is still near, most of the time, or one that nobody has read yet.
    const Value& pickValue(Kind kind);
    const Value* findExact(double limit);
    std::string constant(Kind kind, uint32_t enable);
    // A new scalar from 0 up to, not including, a power of two.
    std::string indexBelow(uint32_t end);
    struct Condition {
        std::string code;      // ".gt"
        std::string operands;  // "int a.x, 3"
    };
    // Of one channel, or of those that are enabled. With one operand it fits a CSELECT.
    Condition condition(uint32_t enable, bool hasOneOperand);

    bool has(uint32_t opcode) const;  // at this level
    void emit(const std::string& line);
    std::string declareResult(const std::string& type);
    // What follows the role of a variable in its declaration.
    std::string precisionFor(std::string_view type);
    static std::string sumName(Kind kind) { return typeName(kind, 1) + "Sum"; }
    static std::string typeName(Kind kind, uint32_t size);

    uint32_t below(uint32_t end) { return static_cast<uint32_t>(random_() % end); }
    bool chance(uint32_t percent) { return below(100) < percent; }
    template <class Range>
    const auto& pick(const Range& range) {
        return range[below(static_cast<uint32_t>(std::size(range)))];
    }

    RandomShaderOptions options_;
    std::mt19937 random_;
    std::string declarations_, functionText_, code_;
    std::string locals_;  // declarations of the function in `code_`
    std::vector<Value> values_;
    std::map<std::string, uint32_t> unread_;  // channels
    std::vector<Value> outputs_;
    std::vector<Function> functions_;
    std::vector<Value> globals_;
    uint32_t lastResult_ = 0, lastLabel_ = 0, lastRegister_ = 0;
    uint32_t instCount_ = 0, nextBranch_ = 0;
    uint32_t depth_ = 0;
    uint32_t weight_ = 1;  // how often the code here runs, at most
    uint32_t cost_ = 0;    // of the function so far
    std::string label_;    // of the block
    bool isBlockClosed_ = false;
    std::vector<std::string> exits_;  // where a jump may leave the inner loops or the function
};
