// Writes one random legacy shader as text.
#pragma once

#include <random>
#include <vector>

#include "bed/legacy/random.h"

class RandomLegacyWriter {
  public:
    struct Value {
        std::string name;  // without swizzle
        uint32_t components = 0xf;
        float bound = 0;       // of a float
        bool isExact = false;  // a float that every way of computing gives alike
        bool isConstant = false;
    };

    RandomLegacyWriter(uint32_t seed, const RandomLegacyOptions& options);
    std::string shader();

  private:
    // No float that is kept in a variable is larger.
    static constexpr float kVariableBound = 16;

    struct Function {
        std::string name;
        Value in, count, both, result;
    };

    // ---- values.cpp
    uint32_t below(uint32_t end) { return random_() % end; }
    bool oneIn(uint32_t count) { return below(count) == 0; }
    template <class Element>
    Element oneOf(const std::vector<Element>& all) {
        return all[below(all.size())];
    }
    void line(const std::string& opcode, const std::vector<std::string>& operands = {});
    uint32_t someComponents();
    Value newTemp(char format, uint32_t components = 0xf);
    // The next declaration of floats, or temp, may have medium precision.
    bool isMedium();
    std::string declaredPrecision() { return isMedium() ? "mediump " : ""; }
    std::string uniformPrecision(bool isMixedOne) const;
    static std::string written(const Value& value);
    // With a random swizzle over what it has, of one component if asked.
    std::string read(const Value& value, bool isScalar = false);
    std::string modified(const Value& value);
    Value emit(const std::string& opcode, char format, const std::vector<std::string>& sources,
               float bound = 0, uint32_t components = 0);

    Value floatConstant();
    Value exactFloat();
    Value floatLeaf();
    Value floatValue(uint32_t depth);
    Value smoothFunction(uint32_t depth);
    Value vectorFunction(uint32_t depth);
    Value stepFunction(uint32_t depth);
    Value texel(uint32_t depth);
    Value bounded(const Value& value, float bound);
    Value intLeaf();
    Value intValue(uint32_t depth);
    Value boolean();
    Value select(char format, const Value& x, const Value& y);
    // Of that resource one of the copies.
    std::string copyOf(const std::string& name);
    // "[...]" with an index from 0 to count - 1, times the step.
    std::string index(uint32_t count, uint32_t step = 1);
    std::string byteOffset();
    // A condition and its operands.
    std::pair<std::string, std::vector<std::string>> test();

    // ---- code.cpp
    std::string declarations();
    std::string declareCopies();
    void declareVariables(uint32_t count);
    void block(uint32_t instCount, uint32_t depth);
    void statement(uint32_t depth);
    void assign(const Value& variable, const Value& value);
    void jumpIf(const std::string& label);
    void branch(uint32_t depth);
    void loop(uint32_t depth);
    void call();
    void accessMemory();
    std::string function(uint32_t instCount);
    void handOut();
    std::string newLabel() { return "L" + std::to_string(labelCount_++); }
    bool isKernel() const { return options_.type == ztSHADER_TYPE_CL; }
    bool storesResults() const { return isKernel() || options_.type == ztSHADER_TYPE_COMPUTE; }

    std::mt19937 random_;
    RandomLegacyOptions options_;
    std::string code_;
    uint32_t instCount_ = 0;
    uint32_t tempCount_ = 1;
    uint32_t mixedTemp_ = 0;  // holds floats at one place and integers at another
    uint32_t labelCount_ = 0;
    std::vector<Value> floatInputs_, intInputs_;
    std::vector<Value> floats_, ints_;  // variables, all of whose components are written
    std::vector<Function> functions_;
    std::vector<std::string> exits_;  // labels that a jump may leave to
    Value color_, numbers_;           // the results
    std::string data_, results_;      // addresses
};
