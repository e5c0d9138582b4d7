// Numbers of 8 and 16 bits. Registers hold them as 32, an integer extended as its type says and a
// half as a float, so what an operation makes of them is cut to their width.
#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

bool isHalf(const Type& type) {
    return isNarrow(type) && type.shape().scalar == Shape::Float;
}

// Types for the arguments and results of the library's packing functions. kPair points at kFloat,
// so both have to live as long as the program.
const Type kFloat = {.kind = spv::OpTypeFloat, .width = 32, .slots = 1};
const Type kPair = {
    .kind = spv::OpTypeVector, .width = 32, .element = &kFloat, .count = 2, .slots = 1};

}  // namespace

bool isNarrow(const Type& type) {
    // Types without a width are not numbers and never count as narrow. A vector carries the width
    // of its components, so it is judged like them.
    return type.width && type.width < 32 && type.shape().scalar != Shape::Bool;
}

uint32_t memoryFormatOf(const Type& type) {
    const uint32_t format = formatOf(type);
    if (format == ztSL_BOOL) return ztSL_UINT;  // it takes a whole word
    if (!isNarrow(type)) return format;
    if (isHalf(type)) return ztSL_FLOAT16;
    // The signed or unsigned format is chosen to match the type, so that reading from memory
    // extends the number the way registers hold it.
    return withSign(type.width == 8 ? ztSL_INT8 : ztSL_INT16, format == ztSL_INT);
}

Operand Emitter::cutInteger(const Operand& value, uint32_t width, bool isSigned) {
    // For width 8 the mask is UINT32_MAX >> 24, which is 255. The width must be from 1 to 32, as a
    // shift by 32 is undefined.
    if (!isSigned)
        return code_.op(ztSL_AND_BITWISE, value.as(ztSL_UINT), UINT32_MAX >> (32 - width));
    // Moving the sign bit to the top and shifting back as a signed number copies it over the
    // unused bits: at width 8, 200 becomes -56.
    const uint32_t unused = 32 - width;
    return code_.op(ztSL_RSHIFT, code_.op(ztSL_LSHIFT, value.as(ztSL_INT), unused), unused);
}

Operand Emitter::toHalf(const Operand& value) {
    return code_.convert(value, ztSL_FLOAT16, ztSL_ROUND_RTNE);
}

void Emitter::cut(std::span<Operand> value, const Type& type) {
    // Goes down to the scalars and vectors, handing each part just its own slots, because members
    // of a struct may differ in width.
    if (type.isStruct() || type.isArray()) {
        for (uint32_t i = 0; i < type.partCount(); ++i)
            cut(value.subspan(type.slotOf(i), type.part(i).slots), type.part(i));
    } else if (isNarrow(type)) {
        const bool isSigned = type.shape().scalar == Shape::Int;
        // A half goes to 16 bits and back, so the register holds a float that a half can represent
        // exactly.
        for (Operand& part : value)
            part = isHalf(type) ? code_.convert(toHalf(part), ztSL_FLOAT)
                                : cutInteger(part, type.width, isSigned);
    }
}

Value Emitter::valueAs(Id id, bool isSigned) {
    const Type& type = module_.typeOf(id);
    Value result = value(id);
    // Only a narrow integer of the other signedness changes: its upper bits were extended the
    // wrong way for this use. At 32 bits both readings share the same bits.
    const bool isOther = type.shape().scalar == (isSigned ? Shape::Uint : Shape::Int);
    if (isNarrow(type) && isOther) result = {cutInteger(result.at(0), type.width, isSigned)};
    return result;
}

// ---- the bits of a component, and back

Operand Emitter::bitsOf(const Operand& component, const Type& type) {
    if (!isNarrow(type)) return code_.widened(component).as(ztSL_UINT);
    // The bits above the width are cleared even for signed types, since bitCast combines parts
    // with OR and a copied sign would spoil its neighbours.
    if (!isHalf(type)) return cutInteger(component, type.width, false);
    // The 0.0 fills the upper half of the packed word with zeros, leaving the half's 16 bits at
    // the bottom.
    return callLibrary("_kex_packHalf2x16_vec2", ztFUNCTION_KIND_LIBRARY,
                       std::array{LibraryArgument{&kPair, Value{code_.join({component, 0.0f})}}},
                       &integerType(1, false))[0];
}

Operand Emitter::withBits(const Operand& bits, const Type& type) {
    if (!isNarrow(type)) return bits;
    if (!isHalf(type)) return cutInteger(bits, type.width, type.shape().scalar == Shape::Int);
    return callLibrary("_kex_unpackHalf2x16_uint", ztFUNCTION_KIND_LIBRARY,
                       std::array{LibraryArgument{&integerType(1, false), Value{bits}}},
                       &kPair)[0][0];
}

// The components of the two types may differ in width.
Operand Emitter::bitCast(const Instruction& in) {
    const Type &from = module_.typeOf(in[0]), &to = resultType(in);
    const Operand given = operand(in[0]);
    // Both sides are split into pieces of the smaller width, low bits first. A 32-bit 0x11223344
    // becomes the 16-bit components 0x3344 and 0x1122.
    const uint32_t width = std::min(from.width, to.width);
    Value parts, wholes;
    for (uint32_t i = 0; i < given.count; ++i) {
        const Operand bits = bitsOf(given[i], from);
        for (uint32_t start = 0; start < from.width; start += width)
            parts.push_back(from.width == width
                                ? bits
                                : cutInteger(code_.op(ztSL_RSHIFT, bits, start), width, false));
    }
    // The way back: 0x3344 | 0x1122 << 16 gives 0x11223344. With equal widths each piece is
    // already a whole and the inner loop does not run.
    for (size_t i = 0; i < parts.size(); i += to.width / width) {
        Operand whole = parts[i];
        for (uint32_t start = width; start < to.width; start += width)
            whole = code_.op(ztSL_OR_BITWISE, whole,
                             code_.op(ztSL_LSHIFT, parts.at(i + start / width), start));
        wholes.push_back(withBits(whole, to));
    }
    return vectorOf(wholes);
}

}  // namespace frontend::legacy
