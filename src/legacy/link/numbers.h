// Whether code computes with floats or with integers. Nothing is converted unasked, so bits of one
// kind that are taken for the other are most often a mistake.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::tree {

enum class Numbers : uint8_t {
    kAny,  // or nobody knows
    kIntegers,
    kFloats
};

// JMP, KILL, SET and CMP.
bool compares(const ztSL_INSTRUCTION& inst);
// Whether the first source is an address in memory.
bool takesAddress(const ztSL_INSTRUCTION& inst);
// Such as SIN, which means nothing for integers.
bool isOfFloatsAlone(const ztSL_INSTRUCTION& inst);
// Such as AND_BITWISE, which gives an integer whatever it reads.
bool isOfIntegersAlone(const ztSL_INSTRUCTION& inst);

Numbers numbersOfFormat(uint32_t format);
// kAny for what is no number, such as a sampler.
Numbers numbersOfType(const ztSHADER_TYPE_INFO& type);
// kAny where the bits are not computed with.
Numbers numbersTaken(const ztSL_INSTRUCTION& inst, uint32_t which);

// What it writes, whatever the format of its target says: a conversion or a texture gives the same.
Numbers numbersGiven(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);

}  // namespace tzc::tree
