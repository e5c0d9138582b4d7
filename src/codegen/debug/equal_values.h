// Which values the components of variables surely have at each line of the source, numbered as in
// nur/shader/value_names.h.
#pragma once

#include "nur/shader/value_names.h"

namespace tzc {

struct EqualValues {
    // A component of a variable, and a line.
    struct At {
        uint32_t component, location;
    };
    struct Parameter {
        uint32_t component, callee;
    };
    // How a value is computed: the same operation on the same values always gives it.
    struct Formula {
        static constexpr uint32_t kMaxSources = 3;
        uint64_t operation;
        uint32_t sources[kMaxSources];
        uint32_t first;  // the value that the same instruction gives to its first channel
    };

    explicit EqualValues(TZC_MM* mm)
        : inputs(mm),
          values(mm),
          twins(mm),
          twinsAt(mm),
          assigned(mm),
          keeps(mm),
          words(mm),
          reads(mm),
          parameters(mm),
          arguments(mm),
          formulas(mm),
          same(mm) {}

    // What an input begins with, of which this is a component.
    static uint32_t givenTo(uint32_t component) { return component + 1; }
    // The same of an input that a debugger does not know. A variable may have a copy of it.
    Map<ValueNames::Part, uint32_t> inputs;
    // What the component has each time that the line runs; 0 when that varies. An expression has a
    // location of its own; that of the whole line has no column.
    static uint32_t lineOf(uint32_t location) { return location & ~0xffffu; }
    Map<At, uint32_t> values;
    // Components that are equal all the time that a line runs, even if nobody knows what they have.
    // Once they differ, a component is only its own twin.
    struct Twins {
        uint32_t one, other;
    };
    struct Range {
        uint32_t first, count;
    };
    Vector<Twins> twins;
    Map<uint32_t, Range> twinsAt;  // by line
    // What the line assigns to the component; 0 when that varies, and kByIndex when an index
    // chooses the component.
    Map<At, uint32_t> assigned;
    static constexpr uint32_t kByIndex = UINT32_MAX;
    // Whether that is always what the component has already, as in x = x.
    Map<At, bool> keeps;
    // By value, the word that it is wherever a literal gives it.
    Map<uint32_t, uint32_t> words;
    // Those of inputs that a vertex has given, which are the same in all copies of the code.
    Set<uint32_t> reads;
    // The value that a parameter begins with has a number of its own, since each call gives
    // another one: that of its argument.
    Map<uint32_t, Parameter> parameters;
    Map<At, uint32_t> arguments;
    Map<uint32_t, Formula> formulas;  // by value, if it has one
    // The first value that is the same as this one, wherever they are computed.
    Map<uint32_t, uint32_t> same;
    uint32_t sameAs(uint32_t value) const { return same.get(value, value); }
};

// For the shader as a front end has built it.
TZC_ERR noteEqualValues(NUR_Shader* shader, TZC_MM* mm);

}  // namespace tzc
