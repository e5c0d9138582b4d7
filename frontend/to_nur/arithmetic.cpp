// Operations on numbers. SPIR-V says the sign in the operation and NUR in the types of the
// operands. A function that is no instruction becomes an INTRINSIC, which the compiler lowers or
// links.
#include <glslang/SPIRV/GLSL.std.450.h>

#include <limits>
#include <unordered_set>

#include "to_nur/translator.h"

namespace frontend {
namespace {

// The sign is left out where the operands are floats, booleans or matrices, which are read with
// the type they have.
struct Form {
    uint32_t code;        // opcode, condition or intrinsic kind, as the table says
    uint32_t scalar = 0;  // what the operands are read as; 0: what they are
};
constexpr uint32_t kSigned = NUR_TYPE_INT, kUnsigned = NUR_TYPE_UINT;
constexpr uint32_t kLikeResult = UINT32_MAX;  // integers, whose sign does not matter

// clang-format off
const std::unordered_map<uint32_t, Form> kOperations = {
    {spv::OpFNegate,              {NUR_OP_NEG}},
    {spv::OpFAdd,                 {NUR_OP_ADD}},
    {spv::OpFSub,                 {NUR_OP_SUB}},
    {spv::OpFMul,                 {NUR_OP_MUL}},
    {spv::OpFDiv,                 {NUR_OP_DIV}},
    {spv::OpFRem,                 {NUR_OP_REM}},
    {spv::OpFMod,                 {NUR_OP_MOD}},
    {spv::OpVectorTimesScalar,    {NUR_OP_MUL}},
    {spv::OpMatrixTimesScalar,    {NUR_OP_MUL}},
    {spv::OpVectorTimesMatrix,    {NUR_OP_MUL}},
    {spv::OpMatrixTimesVector,    {NUR_OP_MUL}},
    {spv::OpMatrixTimesMatrix,    {NUR_OP_MUL}},
    {spv::OpOuterProduct,         {NUR_OP_MUL}},
    {spv::OpDot,                  {NUR_OP_DOT}},
    {spv::OpSNegate,              {NUR_OP_NEG, kSigned}},
    {spv::OpIAdd,                 {NUR_OP_ADD, kLikeResult}},
    {spv::OpISub,                 {NUR_OP_SUB, kLikeResult}},
    {spv::OpIMul,                 {NUR_OP_MUL, kLikeResult}},
    {spv::OpSDiv,                 {NUR_OP_DIV, kSigned}},
    {spv::OpUDiv,                 {NUR_OP_DIV, kUnsigned}},
    {spv::OpSRem,                 {NUR_OP_REM, kSigned}},
    {spv::OpUMod,                 {NUR_OP_MOD, kUnsigned}},
    {spv::OpShiftLeftLogical,     {NUR_OP_LSHIFT, kLikeResult}},
    {spv::OpShiftRightLogical,    {NUR_OP_RSHIFT, kUnsigned}},
    {spv::OpShiftRightArithmetic, {NUR_OP_RSHIFT, kSigned}},
    {spv::OpBitwiseAnd,           {NUR_OP_AND_BITWISE, kLikeResult}},
    {spv::OpBitwiseOr,            {NUR_OP_OR_BITWISE, kLikeResult}},
    {spv::OpBitwiseXor,           {NUR_OP_XOR_BITWISE, kLikeResult}},
    {spv::OpNot,                  {NUR_OP_NOT_BITWISE, kLikeResult}},
    {spv::OpBitFieldInsert,       {NUR_OP_BITINSERT, kLikeResult}},
    {spv::OpBitFieldSExtract,     {NUR_OP_BITEXTRACT, kSigned}},
    {spv::OpBitFieldUExtract,     {NUR_OP_BITEXTRACT, kUnsigned}},
    {spv::OpBitReverse,           {NUR_OP_BITREV, kLikeResult}},
    {spv::OpBitCount,             {NUR_OP_POPCOUNT, kLikeResult}},
    {spv::OpLogicalAnd,           {NUR_OP_AND_BITWISE}},
    {spv::OpLogicalOr,            {NUR_OP_OR_BITWISE}},
    {spv::OpLogicalNotEqual,      {NUR_OP_XOR_BITWISE}},
    {spv::OpLogicalNot,           {NUR_OP_LOGICAL_NOT}},
    {spv::OpAny,                  {NUR_OP_ANY}},
    {spv::OpAll,                  {NUR_OP_ALL}},
    {spv::OpDPdx,                 {NUR_OP_DSX}},
    {spv::OpDPdxFine,             {NUR_OP_DSX}},
    {spv::OpDPdxCoarse,           {NUR_OP_DSX}},
    {spv::OpDPdy,                 {NUR_OP_DSY}},
    {spv::OpDPdyFine,             {NUR_OP_DSY}},
    {spv::OpDPdyCoarse,           {NUR_OP_DSY}},
    {spv::OpFwidth,               {NUR_OP_FWIDTH}},
    {spv::OpFwidthFine,           {NUR_OP_FWIDTH}},
    {spv::OpFwidthCoarse,         {NUR_OP_FWIDTH}},
};

// Conditions for the second table lookup in `arithmetic`. Those ending in _UQ serve the unordered
// comparisons, which hold if either side is not a number. Equality of integers reads both sides as
// signed, so that an int and a uint can be compared. The ordered "not equal" has no entry and is
// put together from two conditions in the switch.
const std::unordered_map<uint32_t, Form> kComparisons = {
    {spv::OpLogicalEqual,           {NUR_COND_EQ}},
    {spv::OpIEqual,                 {NUR_COND_EQ, kSigned}},
    {spv::OpINotEqual,              {NUR_COND_NE, kSigned}},
    {spv::OpSLessThan,              {NUR_COND_LT, kSigned}},
    {spv::OpSLessThanEqual,         {NUR_COND_LE, kSigned}},
    {spv::OpSGreaterThan,           {NUR_COND_GT, kSigned}},
    {spv::OpSGreaterThanEqual,      {NUR_COND_GE, kSigned}},
    {spv::OpULessThan,              {NUR_COND_LT, kUnsigned}},
    {spv::OpULessThanEqual,         {NUR_COND_LE, kUnsigned}},
    {spv::OpUGreaterThan,           {NUR_COND_GT, kUnsigned}},
    {spv::OpUGreaterThanEqual,      {NUR_COND_GE, kUnsigned}},
    {spv::OpFOrdEqual,              {NUR_COND_EQ}},
    {spv::OpFOrdLessThan,           {NUR_COND_LT}},
    {spv::OpFOrdLessThanEqual,      {NUR_COND_LE}},
    {spv::OpFOrdGreaterThan,        {NUR_COND_GT}},
    {spv::OpFOrdGreaterThanEqual,   {NUR_COND_GE}},
    {spv::OpFUnordEqual,            {NUR_COND_EQ_UQ}},
    {spv::OpFUnordNotEqual,         {NUR_COND_NE_UQ}},
    {spv::OpFUnordLessThan,         {NUR_COND_LT_UQ}},
    {spv::OpFUnordLessThanEqual,    {NUR_COND_LE_UQ}},
    {spv::OpFUnordGreaterThan,      {NUR_COND_GT_UQ}},
    {spv::OpFUnordGreaterThanEqual, {NUR_COND_GE_UQ}},
    {spv::OpIsNan,                  {NUR_COND_NAN}},
};

// The keys are numbers from GLSL.std.450 and not opcodes, so this table may be searched only for
// an OpExtInst. An instruction that is not listed here goes on to extendedInstruction.
const std::unordered_map<uint32_t, Form> kExtendedOperations = {
    {GLSLstd450FAbs,        {NUR_OP_ABS}},
    {GLSLstd450SAbs,        {NUR_OP_ABS, kSigned}},
    {GLSLstd450FSign,       {NUR_OP_SIGN}},
    {GLSLstd450SSign,       {NUR_OP_SIGN, kSigned}},
    {GLSLstd450Floor,       {NUR_OP_FLOOR}},
    {GLSLstd450Ceil,        {NUR_OP_CEIL}},
    {GLSLstd450Fract,       {NUR_OP_FRAC}},
    {GLSLstd450Sin,         {NUR_OP_SIN}},
    {GLSLstd450Cos,         {NUR_OP_COS}},
    {GLSLstd450Tan,         {NUR_OP_TAN}},
    {GLSLstd450Asin,        {NUR_OP_ASIN}},
    {GLSLstd450Acos,        {NUR_OP_ACOS}},
    {GLSLstd450Atan,        {NUR_OP_ATAN}},
    {GLSLstd450Pow,         {NUR_OP_POW}},
    {GLSLstd450Exp2,        {NUR_OP_EXP2}},
    {GLSLstd450Log2,        {NUR_OP_LOG2}},
    {GLSLstd450Sqrt,        {NUR_OP_SQRT}},
    {GLSLstd450InverseSqrt, {NUR_OP_RSQ}},
    {GLSLstd450FMin,        {NUR_OP_MIN}},
    {GLSLstd450SMin,        {NUR_OP_MIN, kSigned}},
    {GLSLstd450UMin,        {NUR_OP_MIN, kUnsigned}},
    {GLSLstd450FMax,        {NUR_OP_MAX}},
    {GLSLstd450SMax,        {NUR_OP_MAX, kSigned}},
    {GLSLstd450UMax,        {NUR_OP_MAX, kUnsigned}},
    {GLSLstd450Step,        {NUR_OP_STEP}},
    {GLSLstd450Fma,         {NUR_OP_FMA}},
    {GLSLstd450Length,      {NUR_OP_LENGTH}},
    {GLSLstd450Cross,       {NUR_OP_CROSS}},
    {GLSLstd450Normalize,   {NUR_OP_NORM}},
    {GLSLstd450FindILsb,    {NUR_OP_BITFIND_LSB, kLikeResult}},
    {GLSLstd450FindSMsb,    {NUR_OP_BITFIND_MSB, kSigned}},
    {GLSLstd450FindUMsb,    {NUR_OP_BITFIND_MSB, kUnsigned}},
};

// Those that the chip has for integers of 8 and 16 bits. All others are done in 32, as is all that
// computes with halves.
const std::unordered_set<uint32_t> kNarrowToo = {
    NUR_OP_ADD, NUR_OP_SUB, NUR_OP_MUL, NUR_OP_NEG, NUR_OP_ABS, NUR_OP_MIN, NUR_OP_MAX,
    NUR_OP_LSHIFT, NUR_OP_RSHIFT, NUR_OP_AND_BITWISE, NUR_OP_OR_BITWISE, NUR_OP_XOR_BITWISE,
    NUR_OP_NOT_BITWISE, NUR_OP_LOGICAL_NOT,
};
// clang-format on

}  // namespace

// The remainder takes the sign of the divisor.
Value Translator::signedModulo(const Instruction& in) {
    // Both operands are taken as signed and in 32 bits, since a remainder is not among the
    // operations done in narrow types.
    const Value a = code_.widened(value(in[0]).withSign(true));
    const Value b = code_.widened(value(in[1]).withSign(true));
    const uint32_t type = vectorOf(NUR_TYPE_INT, module_.type(in.type).count);
    // For a power of two the low bits are the answer, for negative numbers too: -7 & 3 is 1, and
    // -7 modulo 4 is 1.
    if (module_.isKnown(in[1], spirv::isPowerOfTwo))
        return code_.op(NUR_OP_AND_BITWISE, type, {a, code_.op(NUR_OP_SUB, type, {b, 1})});
    // This remainder has the sign of the dividend, so what follows moves it over to that of the
    // divisor.
    const Value rest = code_.op(NUR_OP_REM, type, {a, b});
    // With a positive divisor only a negative remainder is wrong: -7 and 3 leave -1, and adding 3
    // gives 2.
    if (module_.isKnown(in[1], spirv::isPositive))
        return code_.select(code_.compare(NUR_COND_LT, rest, 0),
                            code_.op(NUR_OP_ADD, type, {rest, b}), rest, type);
    // The exclusive or is negative just when the two signs differ. For 7 and -3 the remainder is
    // 1, the signs differ, and 1 + -3 gives -2.
    const Value differs =
        code_.compare(NUR_COND_LT, code_.op(NUR_OP_XOR_BITWISE, type, {rest, b}), 0);
    const Value corrected =
        code_.select(differs, code_.op(NUR_OP_ADD, type, {rest, b}), rest, type);
    // A remainder of 0 has no sign to correct, yet beside a negative divisor it looks as if it
    // differed. For 6 and -3 the corrected value would be -3, so 0 is put back here.
    return code_.select(rest, corrected, 0, type);
}

// The low word of a sum, difference or product, and what does not fit into it.
Value Translator::extendedResult(const Instruction& in) {
    const Type& pair = module_.type(in.type);
    // The sign matters for the high word of a product: 0xFFFFFFFF times 2 has the high word 1 if
    // unsigned and -1 if signed, with the same low word. Carry and borrow rest on comparisons
    // without sign.
    const uint32_t scalar = in.opcode == spv::OpSMulExtended ? NUR_TYPE_INT : NUR_TYPE_UINT;
    const Value a = value(in[0]).as(scalar), b = value(in[1]).as(scalar);
    const Value result = code_.variable(typeId(pair));
    // Both are parts of `result`, so writing to them fills the pair that is returned.
    const Value low = partOf(result, pair, 0).as(scalar), high = partOf(result, pair, 1).as(scalar);
    if (in.opcode == spv::OpIAddCarry) {
        code_.add(NUR_OP_ADD, low, {a, b});
        // A sum that wrapped round is less than either operand: 0xFFFFFFFF + 2 leaves 1, which is
        // below 0xFFFFFFFF. Without a carry the sum is at least `a`.
        code_.move(high, code_.compare(NUR_COND_LT, low, a).as(scalar));
    } else if (in.opcode == spv::OpISubBorrow) {
        code_.add(NUR_OP_SUB, low, {a, b});
        // A borrow is needed just when the first operand is the smaller one, so this compares the
        // operands and not the difference.
        code_.move(high, code_.compare(NUR_COND_LT, a, b).as(scalar));
    } else {
        code_.add(NUR_OP_MUL, low, {a, b});
        code_.add(NUR_OP_MULHI, high, {a, b});
    }
    return result;
}

// Takes the instructions of GLSL.std.450 that have no opcode in the table. Interpolation and the
// functions with two results are treated first, and the rest become an intrinsic with the operands
// as arguments.
Value Translator::extendedInstruction(const Instruction& in) {
    const uint32_t which = in[1];
    const Type& type = module_.type(in.type);
    const bool interpolates =
        which >= GLSLstd450InterpolateAtCentroid && which <= GLSLstd450InterpolateAtOffset;
    if (interpolates) {
        // The link looks at the input itself for how it is interpolated.
        const Pointer input = resolved(pointer(in[2]));
        // The first argument is the place of the input and not a value read from it. A sample
        // number or an offset follows if the instruction has one.
        std::vector<Value> arguments = {placeOf(input)};
        for (Id id : in.from(3)) arguments.push_back(value(id));
        // The intrinsics are counted on from the one for the centroid, so they have to stand in
        // the same order as the instructions of GLSL.
        Value moved = code_.intrinsic(
            NUR_INTRIN_INTERPOLATE_AT_CENTROID + which - GLSLstd450InterpolateAtCentroid,
            arguments[0].typeId, arguments);
        // The whole input is interpolated even if the pointer names one component of it, and that
        // component is taken from the result.
        if (input.component) moved = extractComponent(moved, input.component);
        return copyParts(moved, *input.type, type);
    }

    // The second result comes back through an argument.
    const bool givesPair = which == GLSLstd450ModfStruct || which == GLSLstd450FrexpStruct;
    if (givesPair || which == GLSLstd450Modf || which == GLSLstd450Frexp) {
        // The type of the second result is that of the struct's second part, or of what the
        // pointer in operand 3 points to.
        const uint32_t secondId = typeId(givesPair ? type.part(1) : *module_.typeOf(in[3]).element);
        const uint32_t firstId = typeId(givesPair ? type.part(0) : type);
        // Both forms of modf have lower numbers than both forms of frexp, so one comparison tells
        // them apart.
        const uint32_t kind = which <= GLSLstd450ModfStruct ? NUR_INTRIN_MODF : NUR_INTRIN_FREXP;
        // The second argument is a fresh variable that the intrinsic fills. It has the widened
        // type, as the work is done in 32 bits.
        Value arguments[] = {code_.widened(value(in[2])), code_.variable(widenedType(secondId))};
        Value first = code_.intrinsic(kind, widenedType(firstId), arguments);
        // Each result is narrowed on its own, because the two can differ in type: frexp gives a
        // float and an integer exponent.
        if (isNarrow(firstId)) first = code_.convert(firstId, first);
        if (isNarrow(secondId)) arguments[1] = code_.convert(secondId, arguments[1]);
        // Without a struct the second result is stored through the pointer, and the first is the
        // value of the instruction.
        if (!givesPair) {
            store(pointer(in[3]), arguments[1]);
            return first;
        }
        const Value pair = code_.variable(typeId(type));
        code_.move(partOf(pair, type, 0), first);
        code_.move(partOf(pair, type, 1), arguments[1]);
        return pair;
    }

    // Round may take a half either way, so it needs no library as RoundEven does.
    const uint32_t kind = which == GLSLstd450Round
                              ? NUR_INTRIN_ROUND + 0u
                              : NUR_IntrisicGetKind(NUR_INTRINSET_GLSL_STD_450, which);
    // The lookup answers with NUR_INTRIN_UNKNOWN or less for what has no intrinsic, and the
    // translation ends there.
    if (kind <= NUR_INTRIN_UNKNOWN)
        spirv::notTranslated("extended instruction " + std::to_string(which));
    // For a clamp of integers the instruction gives the sign, whatever the operand types say. The
    // other instructions read their operands as they are.
    const uint32_t scalar = which == GLSLstd450SClamp   ? kSigned
                            : which == GLSLstd450UClamp ? kUnsigned
                                                        : 0;
    std::vector<Value> arguments;
    for (Id id : in.from(2)) {
        const Value given = value(id);
        arguments.push_back(code_.widened(scalar ? given.withSign(scalar == kSigned) : given));
    }
    const uint32_t own = typeId(type);
    const Value result =
        code_.intrinsic(kind, scalar ? vectorOf(scalar, type.count) : widenedType(own), arguments);
    // The intrinsic worked in 32 bits, so a narrow result is brought back to its own type.
    return isNarrow(own) ? code_.convert(own, result) : result;
}

// The first component has the lowest bits.
Value Translator::bitCast(const Type& from, const Type& to, Value given) {
    // Bits are kept and regrouped when the components differ in width. The loop goes by the narrow
    // components: a vector of four 16-bit parts and one of two 32-bit words have a ratio of 2, and
    // part 3 is in word 3 / 2 = 1 at shift 3 % 2 * 16 = 16.
    const uint32_t target = typeId(to);
    if (from.width == to.width) return code_.op(NUR_OP_BITCAST, target, {given});
    const uint32_t ratio = std::max(from.width, to.width) / std::min(from.width, to.width);
    const Value result = code_.variable(target);
    // Without a sign, a shift to the right brings in zeros, and widening a part does not spread
    // its top bit over the neighbour.
    given = given.withSign(false);
    const uint32_t unsignedTarget = withSign(scalarOf(target), false);
    for (uint32_t i = 0; i < std::max(from.count, to.count); ++i) {
        const uint32_t shift = i % ratio * std::min(from.width, to.width);
        // From wide to narrow, the wanted part is shifted down to the lowest bits and the
        // conversion drops those above it.
        if (from.width > to.width) {
            const Value word = given[i / ratio];
            const Value part =
                shift ? code_.op(NUR_OP_RSHIFT, word.typeId, {word, {word.typeId, shift}}) : word;
            code_.add(NUR_OP_CONVERT, result[i].as(unsignedTarget), {part});
        } else {
            const Value whole = result[i / ratio].as(unsignedTarget);
            const Value part = code_.convert(unsignedTarget, given[i]);
            // The lowest part comes first and is moved, which gives the whole word a value. Later
            // parts are joined to it with an or, so the order of the loop matters. Parts 0x1111
            // and 0x2222 make 0x22221111.
            if (!shift) {
                code_.move(whole, part);
                continue;
            }
            const Value moved =
                code_.op(NUR_OP_LSHIFT, unsignedTarget, {part, {unsignedTarget, shift}});
            code_.move(whole, code_.op(NUR_OP_OR_BITWISE, unsignedTarget, {whole, moved}));
        }
    }
    return result;
}

// Translates an instruction that computes with numbers, or returns nothing if the opcode is none
// of those known here. The table of operations is tried first, then that of comparisons, and the
// switch has what needs more than one entry could say.
std::optional<Value> Translator::arithmetic(const Instruction& in) {
    const bool isExtended = in.opcode == spv::OpExtInst;
    if (isExtended && module_.name(in[0]) != "GLSL.std.450")
        spirv::notTranslated("the instructions of " + module_.name(in[0]));
    // An extended instruction has the set and its own number in front, so its real operands start
    // at 2.
    const std::span<const Id> operands = in.from(isExtended ? 2 : 0);
    // Reads an operand with the sign and width asked for. One that is not there gives an empty
    // value, which lets the table code below ask for four sources whatever the instruction has.
    const auto source = [&](size_t index, uint32_t scalar, bool widens = false) {
        if (index >= operands.size()) return Value();
        Value read = value(operands[index]);
        // Only 32 bits are those that GLSL speaks of.
        if (in.opcode == spv::OpBitcast && read.precision() != NUR_PRECISION_HIGH)
            read = code_.copy(read);
        // A scalar of 0 leaves the type alone.
        if (scalar) read = read.withSign(scalar == kSigned);
        return widens ? code_.widened(read) : read;
    };
    const auto isOfHalves = [&] { return scalarOf(value(operands[0]).typeId) == NUR_TYPE_HALF; };
    // The sign comes from the operation even where the module declares the result otherwise. Width
    // and number of components are those of the declared type.
    const auto resultAs = [&](uint32_t scalar) {
        const uint32_t own = scalarOf(resultType(in));
        return scalar ? vectorOf(withSign(own, scalar == kSigned), module_.type(in.type).count)
                      : resultType(in);
    };

    const auto& operations = isExtended ? kExtendedOperations : kOperations;
    if (const auto found = operations.find(isExtended ? in[1] : uint32_t{in.opcode});
        found != operations.end()) {
        const auto [code, sign] = found->second;
        const uint32_t own = scalarOf(resultType(in));
        // Where the sign does not matter, the operands follow that of the result, so an int and a
        // uint that are added as an int are both read as int.
        const uint32_t scalar = sign != kLikeResult          ? sign
                                : own == withSign(own, true) ? kSigned
                                                             : kUnsigned;
        // A range of opcodes, from matrix times scalar to the outer product. Vector times scalar
        // lies just before it and is not included, and OpExtInst lies far outside.
        const bool isOfMatrix =
            in.opcode >= spv::OpMatrixTimesScalar && in.opcode <= spv::OpOuterProduct;
        // Matrices are widened in any case. A 16-bit division is widened as the set of narrow
        // operations lacks it, and a 16-bit addition stays narrow unless it is of halves.
        const bool widens = isOfMatrix || !kNarrowToo.contains(code) || isOfHalves();
        const uint32_t type = resultAs(scalar);
        const Value result = code_.op(code, widens ? widenedType(type) : type,
                                      {source(0, scalar, widens), source(1, scalar, widens),
                                       source(2, scalar, widens), source(3, scalar, widens)});
        // What was widened goes back to the declared width: the sine of a half is computed as a
        // float and then converted.
        return widens && isNarrow(type) ? code_.convert(type, result) : result;
    }
    if (const auto found = kComparisons.find(in.opcode); found != kComparisons.end()) {
        // The first operand is enough to tell, since both sides of a float comparison have the
        // same type.
        const bool widens = isOfHalves();
        // Read in a statement of its own, so that any code for the first operand comes before that
        // for the second. C++ leaves the order of arguments in a call open. For a test of one
        // operand, such as OpIsNan, the second source is empty.
        const Value a = source(0, found->second.scalar, widens);
        return code_.compare(found->second.code, a, source(1, found->second.scalar, widens));
    }
    switch (in.opcode) {
        case spv::OpExtInst:
            return extendedInstruction(in);
        case spv::OpConvertFToS:
        case spv::OpConvertFToU:
            // The opcode decides the sign of the target, so OpConvertFToU converts to unsigned
            // even if the result is declared as int.
            return code_.op(NUR_OP_CONVERT,
                            resultAs(in.opcode == spv::OpConvertFToS ? kSigned : kUnsigned),
                            {source(0, 0)});
        case spv::OpConvertSToF:
        case spv::OpConvertUToF:
            return code_.op(NUR_OP_CONVERT, resultType(in),
                            {source(0, in.opcode == spv::OpConvertSToF ? kSigned : kUnsigned)});
        case spv::OpFConvert:
            return code_.op(NUR_OP_CONVERT, resultType(in), {source(0, 0)});
        case spv::OpSConvert:
        case spv::OpUConvert: {
            // Source and target get the same sign, which settles how the new bits are filled:
            // 0xFFFF widened to 32 bits is -1 for OpSConvert and 65535 for OpUConvert.
            const uint32_t scalar = in.opcode == spv::OpSConvert ? kSigned : kUnsigned;
            return code_.op(NUR_OP_CONVERT, resultAs(scalar), {source(0, scalar)});
        }
        case spv::OpBitcast:
            return bitCast(module_.typeOf(in[0]), module_.type(in.type), source(0, 0));
        case spv::OpFOrdNotEqual: {
            // Less or greater is false both ways if a side is not a number, as an ordered
            // comparison has to be. The unordered condition for "not equal" would be true there.
            const Value a = source(0, 0), b = source(1, 0);
            return code_.op(NUR_OP_OR_BITWISE, resultType(in),
                            {code_.compare(NUR_COND_LT, a, b), code_.compare(NUR_COND_GT, a, b)});
        }
        case spv::OpIsInf:
            // The absolute value lets one comparison find both infinities. The operand is widened
            // because the infinity beside it is a 32-bit float.
            return code_.compare(
                NUR_COND_EQ,
                code_.op(NUR_OP_ABS, widenedType(source(0, 0).typeId), {source(0, 0, true)}),
                std::numeric_limits<float>::infinity());
        case spv::OpQuantizeToF16:
            return code_.intrinsic(NUR_INTRIN_QUANTIZE_TO_F16, resultType(in),
                                   Values{source(0, 0)});
        case spv::OpSMod:
            return signedModulo(in);
        case spv::OpIAddCarry:
        case spv::OpISubBorrow:
        case spv::OpUMulExtended:
        case spv::OpSMulExtended:
            return extendedResult(in);
        default:
            // An empty result means that the instruction is not arithmetic, which is no error here
            // and is left to the caller.
            return std::nullopt;
    }
}

}  // namespace frontend
