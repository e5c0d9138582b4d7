// Whether code computes with floats or with integers. Nothing is converted unasked, so bits of one
// kind that are taken for the other are most often a mistake.
#pragma once

#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"

namespace tzc::tree {

enum class Numbers : uint8_t {
    kAny,  // or nobody knows
    kIntegers,
    kFloats
};
// For a set of them.
constexpr uint8_t bitOf(Numbers numbers) {
    return 1u << static_cast<uint32_t>(numbers);
}

// JMP, KILL, SET and CMP.
inline bool compares(const ztSL_INSTRUCTION& inst) {
    return sl::isJump(inst) || inst.opcode == ztSL_KILL || inst.opcode == ztSL_SET ||
           inst.opcode == ztSL_CMP;
}
// A SET or CMP that tests against zero has a second source only as one of two, and gives it.
inline bool isHalfOfSelect(const ztSL_INSTRUCTION& inst) {
    return (inst.opcode == ztSL_CMP || inst.opcode == ztSL_SET) &&
           inst.target.condition >= ztSL_COND_NZ && inst.source[1].kind != ztSL_KIND_NONE;
}
// Whether the target gets the source as it is.
inline bool moves(const ztSL_INSTRUCTION& inst, uint32_t which) {
    return which ? isHalfOfSelect(inst) : inst.opcode == ztSL_MOV;
}
// Whether the first source is an address in memory.
bool takesAddress(const ztSL_INSTRUCTION& inst);
// Whether the second one is added to it. For all others that take an address it is a value.
bool takesOffset(const ztSL_INSTRUCTION& inst);
// Such as SIN, which means nothing for integers.
bool isOfFloatsAlone(const ztSL_INSTRUCTION& inst);
// Such as AND_BITWISE, which gives an integer whatever it reads.
bool isOfIntegersAlone(const ztSL_INSTRUCTION& inst);

Numbers numbersOfFormat(uint32_t format);
// Whether it is one of colours in memory.
constexpr bool isNormalized(uint32_t format) {
    return format == ztSL_SNORM8 || format == ztSL_UNORM8 || format == ztSL_SNORM16 ||
           format == ztSL_UNORM16;
}
// Whether it writes 8 or 16 bits to memory, the low ones of an integer.
bool storesLowBits(const ztSL_INSTRUCTION& inst);
// kAny for what is no number, such as a sampler.
Numbers numbersOfType(const ztSHADER_TYPE_INFO& type);
// As it is declared. A record may be null.
template <class Record>
Numbers numbersOf(const Record* record) {
    return record ? numbersOfType(sl::typeInfoOf(record)) : Numbers::kAny;
}

// ---- in code
//
// Here `count` is a uniform that is declared int, and t2 a temp. A format of floats may only mean
// that the builder was told none:
//
//                             wanted of the first source   held by it   computed   written
//     ADD  t1.int, t2.int     integers                     integers     integers   integers
//     ADD  t1, count          floats                       integers     floats     floats
//     SIN  t1.int, t2         floats                       floats       floats     floats
//     MOV  t1, count          any: it moves bits           integers     any        any
//     MOV  t1.int, count      any                          integers     any        integers

// What the instruction takes a source for; kAny where it does not compute with the bits.
Numbers numbersWanted(const ztSL_INSTRUCTION& inst, uint32_t which);
// What the source holds, as far as its declaration or its own format tells. `isAddress` says that
// the instruction takes it for one, so that its format is no sign of what it was declared as.
Numbers numbersHeld(const ztSHADER* shader, const sl::Source& source, bool isAddress);

// What the instruction makes, whatever the format of its target says. kAny for a MOV, and for
// operations on bits, which may make a float if they keep enough of them.
Numbers numbersComputed(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);
// The same for a load from a texture.
Numbers numbersOfTexel(const ztSL_INSTRUCTION& load, const ztUNIFORM* texture);
// The same, but a MOV writes what it copies, if that is a bool or its target has that format.
// Otherwise it may mean the bits.
Numbers numbersWritten(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);

// Floats and integers, in any order.
inline bool areOpposite(Numbers a, Numbers b) {
    return a != Numbers::kAny && b != Numbers::kAny && a != b;
}

}  // namespace tzc::tree
