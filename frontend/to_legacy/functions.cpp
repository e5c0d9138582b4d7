// The built-in functions of GLSL: an instruction, a short formula, or a call into the built-in
// library. The text of a library gets the instruction wherever there is one.
#include <glslang/SPIRV/GLSL.std.450.h>

#include <numbers>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

struct Form {
    uint32_t opcode;
    // Empty keeps the format of the first argument. A value overrides it, so SMin on operands
    // declared unsigned still compares them as signed numbers.
    std::optional<bool> isSigned = {};
};

// clang-format off
const std::unordered_map<uint32_t, Form> kInstructions = {
    {GLSLstd450FAbs,        {ztSL_ABS}},
    {GLSLstd450SAbs,        {ztSL_ABS, true}},
    {GLSLstd450FSign,       {ztSL_SIGN}},
    {GLSLstd450SSign,       {ztSL_SIGN, true}},
    {GLSLstd450Floor,       {ztSL_FLOOR}},
    {GLSLstd450Ceil,        {ztSL_CEIL}},
    {GLSLstd450Fract,       {ztSL_FRAC}},
    {GLSLstd450Sin,         {ztSL_SIN}},
    {GLSLstd450Cos,         {ztSL_COS}},
    {GLSLstd450Tan,         {ztSL_TAN}},
    {GLSLstd450Asin,        {ztSL_ASIN}},
    {GLSLstd450Acos,        {ztSL_ACOS}},
    {GLSLstd450Atan,        {ztSL_ATAN}},
    {GLSLstd450Pow,         {ztSL_POW}},
    {GLSLstd450Exp2,        {ztSL_EXP}},
    {GLSLstd450Log2,        {ztSL_LOG}},
    {GLSLstd450Sqrt,        {ztSL_SQRT}},
    {GLSLstd450InverseSqrt, {ztSL_RSQ}},
    {GLSLstd450FMin,        {ztSL_MIN}},
    {GLSLstd450SMin,        {ztSL_MIN, true}},
    {GLSLstd450UMin,        {ztSL_MIN, false}},
    {GLSLstd450FMax,        {ztSL_MAX}},
    {GLSLstd450SMax,        {ztSL_MAX, true}},
    {GLSLstd450UMax,        {ztSL_MAX, false}},
    {GLSLstd450Step,        {ztSL_STEP}},
    {GLSLstd450Cross,       {ztSL_CROSS}},
    {GLSLstd450FindILsb,    {ztSL_FINDLSB}},
    {GLSLstd450FindSMsb,    {ztSL_FINDMSB, true}},
    {GLSLstd450FindUMsb,    {ztSL_FINDMSB, false}},
};

// In the library the name goes on with the type of the first argument.
const std::unordered_map<uint32_t, const char*> kLibraryFunctions = {
    {GLSLstd450RoundEven,       "roundEven"},
    {GLSLstd450Asin,            "asin"},
    {GLSLstd450Acos,            "acos"},
    {GLSLstd450Atan,            "atan"},
    {GLSLstd450Atan2,           "atan2"},
    {GLSLstd450Determinant,     "determinant"},
    {GLSLstd450MatrixInverse,   "inverse"},
    {GLSLstd450Modf,            "modf"},
    {GLSLstd450ModfStruct,      "modf"},
    {GLSLstd450Frexp,           "frexp"},
    {GLSLstd450FrexpStruct,     "frexp"},
    {GLSLstd450Ldexp,           "ldexp"},
    {GLSLstd450PackSnorm4x8,    "packSnorm4x8"},
    {GLSLstd450PackUnorm4x8,    "packUnorm4x8"},
    {GLSLstd450PackSnorm2x16,   "packSnorm2x16"},
    {GLSLstd450PackUnorm2x16,   "packUnorm2x16"},
    {GLSLstd450PackHalf2x16,    "packHalf2x16"},
    {GLSLstd450UnpackSnorm2x16, "unpackSnorm2x16"},
    {GLSLstd450UnpackUnorm2x16, "unpackUnorm2x16"},
    {GLSLstd450UnpackHalf2x16,  "unpackHalf2x16"},
    {GLSLstd450UnpackSnorm4x8,  "unpackSnorm4x8"},
    {GLSLstd450UnpackUnorm4x8,  "unpackUnorm4x8"},
    {GLSLstd450Reflect,         "reflect"},
    {GLSLstd450FindILsb,        "findLSB"},
    {GLSLstd450FindSMsb,        "findMSB"},
    {GLSLstd450FindUMsb,        "findMSB"},
};
// Not every chip has the instructions for these.
const std::unordered_map<uint32_t, const char*> kLibraryOperations = {
    {spv::OpBitReverse,       "bitfieldReverse"},
    {spv::OpBitFieldInsert,   "bitfieldInsert"},
    {spv::OpBitFieldSExtract, "bitfieldExtract"},
    {spv::OpBitFieldUExtract, "bitfieldExtract"},
};
// Whatever sign the operand is declared with.
const std::unordered_map<uint32_t, bool> kReadsSigned = {
    {GLSLstd450FindSMsb,      true},
    {GLSLstd450FindUMsb,      false},
    {spv::OpBitFieldSExtract, true},
    {spv::OpBitFieldUExtract, false},
};
// clang-format on

// So that a formula reads as one.
struct Term {
    Builder& code;
    Operand value;

    // Asks the builder for a new instruction and wraps its result, so a term that is named and
    // used twice costs one instruction, not two. An instruction of one operand leaves other empty.
    Term apply(uint32_t opcode, const Operand& other = {}) const {
        return {code, code.op(opcode, value, other)};
    }
    // Lets a term stand wherever an operand is wanted, also on the right of these operators. A
    // bare number on the left will not do, so formulas write term(1.0f) - x.
    operator Operand() const { return value; }
    Term operator+(const Operand& other) const { return apply(ztSL_ADD, other); }
    Term operator-(const Operand& other) const { return apply(ztSL_SUB, other); }
    Term operator*(const Operand& other) const { return apply(ztSL_MUL, other); }
    Term operator/(const Operand& other) const { return apply(ztSL_DIV, other); }
    Term operator-() const { return apply(ztSL_NEG); }
    // ztSL_EXP raises 2, not e, as its use for Exp2 shows, so the exponent is scaled first: for x
    // = 1 it is 2 to the power 1.4427, about 2.7183.
    Term exp() const { return (*this * std::numbers::log2e_v<float>).apply(ztSL_EXP); }
    // The instruction gives the logarithm to base 2, so that of 8 is 3 * 0.6931, about 2.079.
    Term log() const { return apply(ztSL_LOG) * std::numbers::ln2_v<float>; }
    Term sqrt() const { return apply(ztSL_SQRT); }
    Term dot(const Operand& other) const { return {code, code.dot(value, other)}; }
    // For a scalar the magnitude is the length, without a square that could overflow.
    Term length() const { return value.count == 1 ? apply(ztSL_ABS) : dot(value).sqrt(); }
    // The lower limit is applied first, so the upper one wins if they are the wrong way round.
    // Both limits take the format of the value, which thus decides whether integers are compared
    // as signed.
    Term clamp(const Operand& low, const Operand& high) const {
        return apply(ztSL_MAX, low.as(value.format)).apply(ztSL_MIN, high.as(value.format));
    }
};

}  // namespace

// Gives nothing when the instruction has no library function, and inside the library also for the
// core operations and for what kInstructions covers. So the library's own findLSB becomes the
// instruction and does not call itself, while a function without an instruction, such as atan2,
// may still be called from there.
std::optional<Value> Emitter::libraryFunction(const Instruction& in) {
    const bool isExtended = in.opcode == spv::OpExtInst;
    // An extended instruction has its set at 0 and its own number at 1, so its arguments begin at
    // 2; a core operation is known by its opcode and its arguments begin at 0.
    const uint32_t which = isExtended ? in[1] : uint32_t{in.opcode};
    const auto& names = isExtended ? kLibraryFunctions : kLibraryOperations;
    if (!names.contains(which) || (isLibrary_ && (!isExtended || kInstructions.contains(which))))
        return std::nullopt;

    std::vector<LibraryArgument> arguments;
    for (const Id id : in.from(isExtended ? 2 : 0)) arguments.push_back(argument(id));
    // This has to come before the name is made: findMSB and bitfieldExtract share one name for
    // both signs, and the type of the first argument tells them apart. The number of rows stays.
    if (const auto found = kReadsSigned.find(which); found != kReadsSigned.end())
        arguments.at(0).type = &integerType(arguments[0].type->shape().rows, found->second);
    const std::string name =
        std::string("_kex_") + names.at(which) + "_" + glslNameOf(*arguments.at(0).type);
    const Type& type = resultType(in);
    if (!type.isStruct()) return callLibrary(name, ztFUNCTION_KIND_LIBRARY, arguments, &type);

    // The second result comes back through an argument.
    const Value second = code_.tempsLike(shapesOf(type.part(1)));
    // The function writes through this pointer into the registers that second names, so second
    // holds its value after the call. The result below lists the two members in the order of the
    // struct.
    arguments.push_back({&type.part(1), Pointer::to(Pointer::Registers, type.part(1), second)});
    return Value{callLibrary(name, ztFUNCTION_KIND_LIBRARY, arguments, &type.part(0))[0],
                 second[0]};
}

// Reads three arguments whatever the instruction has, so the span must hold three; builtInFunction
// fills it up with empty ones.
Operand Emitter::formula(uint32_t which, std::span<const Operand> arguments) {
    constexpr float kDegree = std::numbers::pi_v<float> / 180;
    const auto term = [&](const Operand& value) { return Term{code_, value}; };
    const Term x = term(arguments[0]), y = term(arguments[1]), z = term(arguments[2]);
    switch (which) {
        case GLSLstd450Round:
            // Halves go up: 2.5 gives 3 and -2.5 gives -2.
            return (x + 0.5f).apply(ztSL_FLOOR);
        case GLSLstd450Trunc:
            return code_.truncated(x);
        case GLSLstd450Radians:
            return x * kDegree;
        case GLSLstd450Degrees:
            return x * (1 / kDegree);
        case GLSLstd450Exp:
            return x.exp();
        case GLSLstd450Log:
            return x.log();
        case GLSLstd450Sinh:
        case GLSLstd450Cosh: {
            const Term up = x.exp(), down = (-x).exp();
            return (which == GLSLstd450Sinh ? up - down : up + down) * 0.5f;
        }
        case GLSLstd450Tanh: {
            // Beyond this it is 1 in all digits, and the powers would not stay finite.
            const Term power = (x.clamp(-10.0f, 10.0f) * 2.0f).exp(), above = power - 1.0f;
            // One power serves both halves: for x = 1 it is 7.389, and 6.389 / 8.389 is 0.7616.
            return above / (power + 1.0f);
        }
        case GLSLstd450Asinh: {
            // Worked out for the magnitude, since a large negative x would nearly cancel against
            // the root; the sign is put back at the end.
            const Term root = (x * x + 1.0f).sqrt(), size = (x.apply(ztSL_ABS) + root).log();
            return x.apply(ztSL_SIGN) * size;
        }
        case GLSLstd450Acosh:
            return ((x * x - 1.0f).sqrt() + x).log();
        case GLSLstd450Atanh: {
            const Term above = x + 1.0f;
            return (above / (term(1.0f) - x)).log() * 0.5f;
        }
        case GLSLstd450FClamp:
            return x.clamp(y, z);
        case GLSLstd450SClamp:
        case GLSLstd450UClamp:
            // The instruction decides the sign here, and clamp passes it on to the limits.
            return term(x.value.as(withSign(x.value.format, which == GLSLstd450SClamp)))
                .clamp(y, z);
        case GLSLstd450FMix:
            return x + (y - x) * z;
        case GLSLstd450SmoothStep: {
            // The edges are x and y, the value is z. With 2, 6 and 3, t is 0.25 and the result
            // 0.0625 * 2.5 = 0.15625.
            const Term gone = z - x, t = (gone / (y - x)).apply(ztSL_SAT), square = t * t;
            return square * (term(3.0f) - t * 2.0f);
        }
        case GLSLstd450Fma: {
            const Operand product = code_.temp(ztSL_FLOAT, x.value.count);
            const Operand sum = code_.temp(ztSL_FLOAT, x.value.count);
            code_.group({{ztSL_FMA_MUL, product, x, y}, {ztSL_FMA_ADD, sum, product, z}});
            return sum;
        }
        case GLSLstd450Length:
            return x.length();
        case GLSLstd450Distance:
            return (x - y).length();
        case GLSLstd450Normalize:
            return x.apply(x.value.count == 1 ? ztSL_SIGN : ztSL_NORM);
        case GLSLstd450FaceForward: {
            const Operand faces = code_.compare(ztSL_COND_L, z.dot(y), 0.0f);
            return code_.select(faces, x, -x);
        }
        case GLSLstd450Refract: {
            const Term cosine = y.dot(x), squaredSine = term(1.0f) - cosine * cosine;
            const Term k = term(1.0f) - z * z * squaredSine;
            // Both outcomes of the select are computed, so the root is kept from a negative k,
            // which stands for total reflection and ends as the zero vector.
            const Term root = k.apply(ztSL_MAX, 0.0f).sqrt(), along = y * (z * cosine + root);
            const Term refracted = x * z - along;
            return code_.select(code_.compare(ztSL_COND_GE, k, 0.0f), refracted, 0.0f);
        }
        default:
            spirv::notTranslated("extended instruction " + std::to_string(which));
    }
}

Value Emitter::builtInFunction(const Instruction& in) {
    // Interpolation goes first because its first operand is a pointer to an input, not a value to
    // be read with operand.
    if (in[1] >= GLSLstd450InterpolateAtCentroid && in[1] <= GLSLstd450InterpolateAtOffset)
        return interpolate(in);
    Value arguments;
    for (const Id id : in.from(2)) arguments.push_back(operand(id));
    // Table instructions use two arguments at most and formulas three; what the instruction lacks
    // stays an empty operand.
    arguments.resize(3);
    const auto found = kInstructions.find(in[1]);
    if (found == kInstructions.end()) return {formula(in[1], arguments)};
    const auto [opcode, isSigned] = found->second;
    const uint32_t format =
        isSigned ? withSign(arguments[0].format, *isSigned) : arguments[0].format;
    return {code_.op(opcode, arguments[0].as(format), arguments[1].as(format))};
}

}  // namespace frontend::legacy
