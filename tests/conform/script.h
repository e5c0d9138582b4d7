// The commands of a case, played as an application would.
#pragma once

#include "conform/door.h"
#include "conform/evaluated.h"

namespace conform {

struct Conditions {
    float tolerance = 1;  // times what the shaders of the case allow for themselves
    // Whose fragments are seen in place of the program's.
    const EvaluatedCase* reference = nullptr;
    uint32_t halfSeed = 0;
    bool asksOnlyReference = false;  // so that the program draws nothing
    // Integers are given as what is left of them in 16 bits.
    bool cutsIntegers = false;
};

// What is wrong with each pixel that is probed; an empty text where nothing is.
std::vector<std::string> play(const Case& source, const Executable& program,
                              const Conditions& conditions = {});

// Whether each wrong colour is one that the text allows: it rests on what no rule defines, such as
// an index out of range or a variable that is read before it is written.
bool allowsWrongColors(const Case& source, const Executable& program);
// The same of a right colour, as far as the evaluator can say it.
bool passesByLuck(const Case& source, const Executable& program);
// Whether the evaluator stops at such a thing in any draw.
bool lacksMeaning(const Case& source, const Executable& program);

// Every pixel must be right.
Verdict judgePlainly(const Case& source, const Executable& program);
// Of one whose fragments have medium precision. It is too fine when its text comes to the same
// wrong colours as soon as its numbers have only 16 bits.
Verdict judgeMedium(const Case& source, const Executable& program);

}  // namespace conform
