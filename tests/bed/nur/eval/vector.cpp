// Operations on whole vectors and matrices, and the functions that a front end may call by name.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bed/half.h"
#include "bed/nur/eval/run.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// Takes a double so that a caller who computes in double rounds to single precision just once,
// here.
EvalWord floatWord(double value, bool isDefined) {
    return {std::bit_cast<uint32_t>(static_cast<float>(value)), isDefined, true};
}

// Sums in the order in which the channels stand.
EvalWord dot(const EvalRegister& a, const EvalRegister& b, uint32_t size) {
    // The sum is kept in single precision, so the order shows: 1e8 + 1 - 1e8 gives 0, while 1e8 -
    // 1e8 + 1 gives 1.
    float sum = 0;
    bool isDefined = true;
    for (uint32_t channel = 0; channel < size; ++channel) {
        sum += a[channel].asFloat() * b[channel].asFloat();
        // An undefined factor spoils the sum even where the other factor is zero.
        isDefined = isDefined && a[channel].isDefined && b[channel].isDefined;
    }
    return floatWord(sum, isDefined);
}

// The indices run in a circle: for x they are y and z, which gives a.y * b.z - a.z * b.y. The
// fourth channel is not computed.
EvalRegister cross(const EvalRegister& a, const EvalRegister& b) {
    EvalRegister value;
    for (uint32_t channel = 0; channel < 3; ++channel) {
        const uint32_t i = (channel + 1) % 3, j = (channel + 2) % 3;
        value[channel] =
            floatWord(a[i].asFloat() * b[j].asFloat() - a[j].asFloat() * b[i].asFloat(),
                      a[i].isDefined && a[j].isDefined && b[i].isDefined && b[j].isDefined);
    }
    return value;
}

// scale * a + offset * b
EvalRegister combine(EvalWord scale, const EvalRegister& a, EvalWord offset,
                     const EvalRegister& b) {
    // Both terms count towards definedness, even one scaled by zero. Callers that need a single
    // term therefore pass the same register twice with a zero offset, so that no foreign undefined
    // channel gets in.
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        value[channel] = floatWord(
            scale.asFloat() * a[channel].asFloat() + offset.asFloat() * b[channel].asFloat(),
            scale.isDefined && a[channel].isDefined && offset.isDefined && b[channel].isDefined);
    }
    return value;
}

// Only the first size channels make up the length, but all four are scaled: (3, 4) has the square
// 25 and becomes (0.6, 0.8). One undefined channel among those summed makes the whole result
// undefined. A zero vector yields NaN, as infinity times zero is no number.
EvalRegister normalized(const EvalRegister& a, uint32_t size) {
    const EvalWord square = dot(a, a, size);
    return combine(floatWord(1 / std::sqrt(square.asFloat()), square.isDefined), a,
                   floatWord(0, true), a);
}

// A register holds two complex numbers.
EvalRegister conjugate(EvalRegister a) {
    // The imaginary parts stand in y and w. Flipping the sign bit keeps the definedness and also
    // turns the sign of a zero.
    a[1].bits ^= 0x80000000;
    a[3].bits ^= 0x80000000;
    return a;
}

EvalRegister complex(uint32_t opcode, std::array<EvalRegister, 3> sources) {
    auto& [a, b, c] = sources;
    if (opcode == NUR_OP_CONJ) return conjugate(a);
    // Depends on the order of the opcodes: the conjugating forms must stand from CMADCJ on, and
    // CADD, CMUL and CMAD before it. The sources were passed by value, so only a local copy
    // changes.
    if (opcode >= NUR_OP_CMADCJ) b = conjugate(b);
    const EvalWord one = floatWord(1, true);
    if (opcode == NUR_OP_CADD || opcode == NUR_OP_CADDCJ) return combine(one, a, one, b);
    if (opcode == NUR_OP_CSUBCJ) return combine(one, a, floatWord(-1, true), b);
    EvalRegister product;
    // The pairs are x, y and z, w. For (1 + 2i)(3 + 4i) the real part is 3 - 8 = -5 and the
    // imaginary part 4 + 6 = 10.
    for (const uint32_t x : {0, 2}) {
        const uint32_t y = x + 1;
        // Each part of the product draws on all four inputs, so they are defined or undefined
        // together.
        const bool isDefined = a[x].isDefined && a[y].isDefined && b[x].isDefined && b[y].isDefined;
        product[x] =
            floatWord(a[x].asFloat() * b[x].asFloat() - a[y].asFloat() * b[y].asFloat(), isDefined);
        product[y] =
            floatWord(a[x].asFloat() * b[y].asFloat() + a[y].asFloat() * b[x].asFloat(), isDefined);
    }
    return opcode == NUR_OP_CMAD || opcode == NUR_OP_CMADCJ ? combine(one, product, one, c)
                                                            : product;
}

// A new dot product opcode needs its size here, for with 0 the sum would be a defined zero and no
// error.
uint32_t dotProductSize(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_DP2:
        case NUR_OP_NORM_DP2:
            return 2;
        case NUR_OP_DP3:
        case NUR_OP_NORM_DP3:
            return 3;
        case NUR_OP_DP4:
        case NUR_OP_NORM_DP4:
            return 4;
        default:
            return 0;
    }
}

// Pairs a function with the instruction that gives the same result channel by channel. The loop at
// the end of intrinsic() passes two arguments at most to that instruction, so a function of three
// does not fit in the table.
struct Synonym {
    uint32_t intrinsic;
    uint32_t opcode;
};
constexpr Synonym kSynonyms[] = {
    {NUR_INTRIN_MIN, NUR_OP_MIN},
    {NUR_INTRIN_MAX, NUR_OP_MAX},
    {NUR_INTRIN_ABS, NUR_OP_ABS},
    {NUR_INTRIN_SIGN, NUR_OP_SIGN},
    {NUR_INTRIN_FLOOR, NUR_OP_FLOOR},
    {NUR_INTRIN_CEIL, NUR_OP_CEIL},
    {NUR_INTRIN_FRACT, NUR_OP_FRAC},
    {NUR_INTRIN_ROUND, NUR_OP_ROUNDAWAY},
    {NUR_INTRIN_ROUND_EVEN, NUR_OP_ROUNDEVEN},
    {NUR_INTRIN_TRUNC, NUR_OP_TRUNC},
    {NUR_INTRIN_POW, NUR_OP_POW},
    {NUR_INTRIN_EXP2, NUR_OP_EXP2},
    {NUR_INTRIN_LOG2, NUR_OP_LOG2},
    {NUR_INTRIN_SQRT, NUR_OP_SQRT},
    {NUR_INTRIN_INVERSESQRT, NUR_OP_RSQ},
    {NUR_INTRIN_STEP, NUR_OP_STEP},
    {NUR_INTRIN_FINDLSB, NUR_OP_BITFIND_LSB},
    {NUR_INTRIN_FINDMSB, NUR_OP_BITFIND_MSB},
    {NUR_INTRIN_SIN, NUR_OP_SIN},
    {NUR_INTRIN_COS, NUR_OP_COS},
    {NUR_INTRIN_TAN, NUR_OP_TAN},
    {NUR_INTRIN_ATAN, NUR_OP_ATAN},
};

// Shaders cannot rely on any for two zeros or two infinities.
double angleOf(double y, double x) {
    // The C++ function has an answer for these cases, such as 0 for two positive zeros, which
    // would pass for a result to count on. NaN marks them instead.
    const bool isOpen = (y == 0 && x == 0) || (std::isinf(y) && std::isinf(x));
    return isOpen ? std::nan("") : std::atan2(y, x);
}

// One channel of the functions that are no instruction.
std::optional<double> libraryFunction(uint32_t kind, double a, double b, double c) {
    // An empty result means that the function is not known here, which the caller turns into an
    // error. The arithmetic is in double and the caller rounds it to single precision.
    switch (kind) {
        case NUR_INTRIN_MIX:
            return a + (b - a) * c;
        case NUR_INTRIN_EXP:
            return std::exp(a);
        case NUR_INTRIN_LOG:
            return std::log(a);
        case NUR_INTRIN_RADIANS:
            return a * std::numbers::pi / 180;
        case NUR_INTRIN_DEGREES:
            return a * 180 / std::numbers::pi;
        case NUR_INTRIN_SINH:
            return std::sinh(a);
        case NUR_INTRIN_COSH:
            return std::cosh(a);
        case NUR_INTRIN_TANH:
            return std::tanh(a);
        case NUR_INTRIN_ASINH:
            return std::asinh(a);
        case NUR_INTRIN_ACOSH:
            return std::acosh(a);
        case NUR_INTRIN_ATANH:
            return std::atanh(a);
        case NUR_INTRIN_ATAN2:
            return angleOf(a, b);
        // What is no number does not count.
        case NUR_INTRIN_NMIN:
            // The C library functions fmin and fmax return the other operand when one is NaN.
            return std::fmin(a, b);
        case NUR_INTRIN_NMAX:
            return std::fmax(a, b);
        case NUR_INTRIN_NCLAMP:
            // With NaN for a, the inner call gives the lower bound b, which is then the result as
            // long as it does not exceed c.
            return std::fmin(std::fmax(a, b), c);
        case NUR_INTRIN_QUANTIZE_TO_F16: {
            const float half = halfToFloat(floatToHalf(static_cast<float>(a)));
            // Below 2^-14 a half is no longer normal. Such values become zero but keep their sign,
            // so 2^-15 gives 0 although a half could hold it.
            return std::fabs(half) < 0x1p-14f ? std::copysign(0.0f, half) : half;
        }
        case NUR_INTRIN_SMOOTHSTEP: {
            // Here a and b are the edges and c the value: for edges 0 and 2 and the value 0.5, t
            // is 0.25 and the result 0.0625 * 2.5 = 0.15625.
            const double t = std::clamp((c - a) / (b - a), 0.0, 1.0);
            return t * t * (3 - 2 * t);
        }
        default:
            return std::nullopt;
    }
}

using Columns = std::vector<EvalRegister>;

// Gives the matrix for a minor, smaller by one in both directions. The input must be square, as
// the number of columns also bounds the rows.
Columns without(const Columns& matrix, size_t column, size_t row) {
    Columns rest;
    for (size_t i = 0; i < matrix.size(); ++i) {
        if (i == column) continue;
        EvalRegister& kept = rest.emplace_back();
        // The comparison adds one from the dropped row on: without row 1 of three, j = 0 reads row
        // 0 and j = 1 reads row 2.
        for (size_t j = 0; j + 1 < matrix.size(); ++j) kept[j] = matrix[i][j + (j >= row)];
    }
    return rest;
}

// By the first row.
EvalWord determinant(const Columns& columns) {
    // Ends the recursion, which takes away one column and one row at each step.
    if (columns.size() == 1) return columns[0][0];
    double sum = 0;
    bool isDefined = true;
    for (size_t i = 0; i < columns.size(); ++i) {
        const EvalWord factor = columns[i][0], rest = determinant(without(columns, i, 0));
        // Signs alternate along the row. The columns (1, 2) and (3, 4) give 1 * 4 - 3 * 2 = -2.
        sum += (i % 2 ? -1.0 : 1.0) * factor.asFloat() * rest.asFloat();
        isDefined = isDefined && factor.isDefined && rest.isDefined;
    }
    return floatWord(sum, isDefined);
}

// Divides the signed minors by the determinant. A singular matrix raises no error: the division by
// zero leaves infinities or NaN in the result.
Columns inverse(const Columns& matrix) {
    const EvalWord whole = determinant(matrix);
    Columns result(matrix.size());
    for (size_t i = 0; i < matrix.size(); ++i) {
        for (size_t j = 0; j < matrix.size(); ++j) {
            // Column and row change places here, which does the transposition that the inverse
            // needs. For the columns (1, 2) and (3, 4) the first column of the result is (4 / -2,
            // -2 / -2), or (-2, 1).
            const float minor = determinant(without(matrix, j, i)).asFloat();
            // The determinant draws on every element, so its definedness already covers that of
            // the minor.
            result[i][j] =
                floatWord(((i + j) % 2 ? -1.0 : 1.0) * minor / whole.asFloat(), whole.isDefined);
        }
    }
    return result;
}

// As many equal parts of a word as there are components.
EvalWord packed(const EvalRegister& values, uint32_t count, bool isSigned) {
    // The count must be 2 or 4: with 1 the width would be 32, and a shift by that much is
    // undefined in C++.
    const uint32_t width = 32 / count, mask = (1u << width) - 1;
    // Signed parts scale by 127 or 32767, so that 1 and -1 lie equally far from zero and the
    // lowest code is never produced from a number.
    const float greatest = static_cast<float>(isSigned ? mask / 2 : mask);
    EvalWord word = {0, true};
    for (uint32_t i = 0; i < count; ++i) {
        const float value = std::clamp(values[i].asFloat(), isSigned ? -1.0f : 0.0f, 1.0f);
        // Rounds halves to even in the default mode: 0.5 * 255 = 127.5 becomes 128.
        const auto whole = static_cast<int32_t>(std::nearbyint(value * greatest));
        // The mask cuts off the sign bits, which would otherwise overwrite the parts above: -1 in
        // a byte is -127 and must leave just 0x81.
        word.bits |= (static_cast<uint32_t>(whole) & mask) << i * width;
        word.isDefined = word.isDefined && values[i].isDefined;
    }
    return word;
}

EvalRegister unpacked(EvalWord word, uint32_t count, bool isSigned) {
    const uint32_t width = 32 / count, mask = (1u << width) - 1;
    const EvalFormat format = {isSigned ? EvalType::Int : EvalType::Uint, width};
    EvalRegister values;
    for (uint32_t i = 0; i < count; ++i) {
        // The shift leaves the higher parts of the word in place, so the field has to be fitted to
        // its width before it is read as a number.
        const auto field = static_cast<int64_t>(format.fit(word.bits >> i * width));
        const double value = static_cast<double>(field) / (isSigned ? mask / 2 : mask);
        // The lowest signed code lies just beyond the range: -128 / 127 is less than -1 and is
        // raised to it, so -128 and -127 both give -1. Unsigned fields are not affected.
        values[i] = floatWord(std::max(value, -1.0), word.isDefined);
    }
    return values;
}

EvalRegister refract(const EvalRegister& incident, const EvalRegister& normal, EvalWord ratio,
                     uint32_t size) {
    // The formula expects both vectors to have length 1 and the incident one to point against the
    // normal, which makes the cosine negative.
    const EvalWord cosine = dot(normal, incident, size);
    const float eta = ratio.asFloat();
    const float k = 1 - eta * eta * (1 - cosine.asFloat() * cosine.asFloat());
    const bool isDefined = cosine.isDefined && ratio.isDefined;
    // A negative k means total reflection, with no refracted ray: a ratio of 1.5 and a cosine of 0
    // give 1 - 2.25 = -1.25. The result is then zero.
    if (k < 0) return combine(floatWord(0, isDefined), incident, floatWord(0, isDefined), normal);
    // With a ratio of 1 and a cosine of -1, k is 1 and this is -1 + 1 = 0, so the ray goes
    // straight on.
    const float along = eta * cosine.asFloat() + std::sqrt(k);
    return combine(ratio, incident, floatWord(-along, isDefined), normal);
}

}  // namespace

EvalRegister evalPackedHalves(const EvalRegister& value) {
    EvalRegister word;
    // The first value takes the low half: (1, -2) gives 0xc0003c00. All channels get the word, so
    // it is there whichever one is written or read.
    word.fill({floatToHalf(value[0].asFloat()) | floatToHalf(value[1].asFloat()) << 16,
               value[0].isDefined && value[1].isDefined});
    return word;
}

EvalRegister evalUnpackedHalves(EvalWord word) {
    return {floatWord(halfToFloat(word.bits & 0xffff), word.isDefined),
            floatWord(halfToFloat(word.bits >> 16), word.isDefined)};
}

// False when the instruction is none of these.
bool EvalRun::computeVector() {
    const uint32_t opcode = inst_->opcode;
    const NUR_Operand* first = inst_->srcCount ? inst_->src[0] : nullptr;
    // Evaluated only when called, since an instruction without sources has a null first operand
    // and must still reach the default case.
    const auto size = [&] { return builtinType(first->typeId).componentCount; };
    // On complex numbers the modifier of the absolute value conjugates.
    const auto complexSource = [&](uint32_t index) {
        // The complex operations differ in their number of sources, yet all three are always asked
        // for. A source that is not there must not be read.
        if (!hasSource(index)) return EvalRegister{};
        NUR_Operand plain = *inst_->src[index];
        // The conjugation itself is left out, so there the modifier reaches read() unchanged.
        const bool conjugates = opcode != NUR_OP_CONJ && plain.modifier & NUR_SRCMOD_ABS;
        // Works on a copy of the operand, so the shader stays as it is. The flag is taken out
        // because read() would otherwise apply the absolute value as well.
        if (conjugates) plain.modifier ^= NUR_SRCMOD_ABS;
        return conjugates ? conjugate(read(&plain)) : read(&plain);
    };
    EvalRegister value;
    switch (opcode) {
        case NUR_OP_MUL: {
            const auto isMatrix = [&](const NUR_Operand* operand) {
                return isAggregate(operand->typeId);
            };
            // A product without any aggregate is not handled here, and false leaves it to the
            // caller.
            if (!isMatrix(inst_->dest) && !isMatrix(first) && !isMatrix(inst_->src[1]))
                return false;
            // Writes its own registers, so it must not go on to writeResult() below.
            multiplyMatrices();
            return true;
        }
        case NUR_OP_DP2:
        case NUR_OP_DP3:
        case NUR_OP_DP4:
            // A scalar result fills all channels, so the destination finds it whichever channel it
            // names.
            value.fill(dot(source(0), source(1), dotProductSize(opcode)));
            break;
        case NUR_OP_NORM_DP2:
        case NUR_OP_NORM_DP3:
        case NUR_OP_NORM_DP4:
            value.fill(dot(source(0), source(0), dotProductSize(opcode)));
            break;
        case NUR_OP_DOT:
            value.fill(dot(source(0), source(1), size()));
            break;
        case NUR_OP_LENGTH: {
            const EvalWord square = dot(source(0), source(0), size());
            value.fill(floatWord(std::sqrt(square.asFloat()), square.isDefined));
            break;
        }
        case NUR_OP_NORM: {
            // Of what the written channels read
            EvalRegister a = source(0);
            // Unwritten channels become defined zeros, so that they neither lengthen the vector
            // nor spoil it. Writing xy from (3, 4, 9, 9) divides by 5 and not by the root of 187.
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
                if (!nurEnableHas(inst_->dest->swizzle, channel)) a[channel] = floatWord(0, true);
            value = normalized(a, NUR_CHANNEL_COUNT);
            break;
        }
        case NUR_OP_CROSS:
            value = cross(source(0), source(1));
            break;
        case NUR_OP_CONJ:
        case NUR_OP_CADD:
        case NUR_OP_CADDCJ:
        case NUR_OP_CSUBCJ:
        case NUR_OP_CMUL:
        case NUR_OP_CMULCJ:
        case NUR_OP_CMAD:
        case NUR_OP_CMADCJ:
            value = complex(opcode, {complexSource(0), complexSource(1), complexSource(2)});
            break;
        case NUR_OP_ANY:
        case NUR_OP_ALL: {
            // One loop serves both: the result starts as the opposite of what is wanted, and a
            // single deciding number turns it. ANY starts at 0 and looks for a true one, ALL
            // starts at 1 and looks for a false one.
            const bool wanted = opcode == NUR_OP_ANY;
            const Numbers all = numbers(first);
            // Kernels ask integers for their top bits.
            const bool isBool = typeInfo(first->typeId).flags & NUR_BUILTIN_BOOL;
            // With 32 bits the shift is 31, so in a kernel the integer 1 counts as false and
            // 0x80000000 as true.
            const uint32_t shift =
                isOpenClKernel(shader_) && !isBool ? all.shape.format.width - 1 : 0;
            EvalWord result = {!wanted, true};
            for (uint32_t i = 0; i < (all.shape.lanes > 1 ? all.shape.count : all.size()); ++i) {
                if ((all[i].bits >> shift != 0) == wanted) result.bits = wanted;
                // Every number examined counts, even when another has already decided the result.
                result.isDefined = result.isDefined && all[i].isDefined;
            }
            value.fill(result);
            break;
        }
        default:
            return false;
    }
    // Reached by the cases that break, and before anything is written. ANY and ALL are exempt
    // because they test bits and not floats.
    if (!shapeOf(first).format.isFloat() && opcode != NUR_OP_ANY && opcode != NUR_OP_ALL) {
        throw EvalError{"a vector operation on integers"};
    }
    writeResult(value);
    return true;
}

// Matrices take a register for each column.
void EvalRun::multiplyMatrices() {
    const NUR_Operand* a = inst_->src[0];
    const NUR_Operand* b = inst_->src[1];
    const auto info = [](const NUR_Operand* operand) -> const NUR_BuiltinTypeInfo& {
        // Asked before the lookup, since an aggregate may also be a type that is not built in.
        if (!isBuiltinType(operand->typeId)) throw EvalError{"a product that is not known"};
        return builtinType(operand->typeId);
    };
    const bool isMatrixA = info(a).kind == NUR_TYPEKIND_MATRIX;
    const bool isMatrixB = info(b).kind == NUR_TYPEKIND_MATRIX;
    const auto column = [&](const NUR_Operand* matrix, uint32_t index) {
        // Columns are taken straight from their registers and not through read(), so a modifier
        // would be lost without notice.
        if (matrix->modifier) throw EvalError{"a modifier on a whole value"};
        return registerAt(placeOf(matrix), index);
    };
    const EvalWord zero = floatWord(0, true);
    const auto timesVector = [&](const EvalRegister& vector) {
        // A matrix times a vector is the sum of its columns, each scaled by one channel: the
        // columns (1, 2) and (3, 4) with (5, 6) give (5 + 18, 10 + 24) = (23, 34). The first call
        // has just one term, so its second is the same column times zero.
        EvalRegister sum = combine(vector[0], column(a, 0), zero, column(a, 0));
        for (uint32_t i = 1; i < info(a).regCount; ++i) {
            sum = combine(vector[i], column(a, i), floatWord(1, true), sum);
        }
        return sum;
    };

    // Gathers the whole product before the first write, so the destination may also be one of the
    // sources.
    std::vector<EvalRegister> value;
    if (isMatrixA && isMatrixB) {
        // Each column of the product is the first matrix times that column of the second.
        for (uint32_t i = 0; i < info(b).regCount; ++i) value.push_back(timesVector(column(b, i)));
    } else if (isMatrixA && info(b).kind == NUR_TYPEKIND_SCALAR) {
        const EvalWord scale = source(1)[0];
        for (uint32_t i = 0; i < info(a).regCount; ++i) {
            value.push_back(combine(scale, column(a, i), zero, column(a, i)));
        }
    } else if (isMatrixA) {
        value.push_back(timesVector(source(1)));
    } else if (isMatrixB && info(a).kind == NUR_TYPEKIND_VECTOR) {
        const EvalRegister vector = source(0);
        EvalRegister& result = value.emplace_back();
        for (uint32_t i = 0; i < info(b).regCount; ++i) {
            // With the vector on the left, each channel is a dot product with one column: (5, 6)
            // with the columns (1, 2) and (3, 4) gives (17, 39).
            result[i] = dot(vector, column(b, i), info(b).componentCount);
        }
    } else if (!isMatrixB && info(b).kind == NUR_TYPEKIND_VECTOR) {
        // Neither side is a matrix here, so the destination must be one, and its type sets the
        // number of columns. Column i is the first vector times channel i of the second: (1, 2)
        // and (3, 4) give the columns (3, 6) and (4, 8).
        const EvalRegister vector = source(0), scales = source(1);
        for (uint32_t i = 0; i < info(inst_->dest).regCount; ++i) {
            value.push_back(combine(scales[i], vector, zero, vector));
        }
    } else {
        throw EvalError{"a product that is not known"};
    }
    for (uint32_t i = 0; i < value.size(); ++i) write(inst_->dest, value[i], i);
}

// Queries and image accesses leave first, with their operands unread or read in their own way.
// Functions that mix channels write their result inside the switch and return. What remains goes
// through the loop at the end, channel by channel, and a function unknown there too is an error.
void EvalRun::intrinsic() {
    if (inst_->src[0]->kind != NUR_OPND_INTRINSIC || inst_->src[1]->kind != NUR_OPND_PARAMETERS) {
        throw EvalError{"a call without a function or arguments"};
    }
    const uint32_t kind = inst_->src[0]->intrinsic;
    const auto operands = argsOf(inst_->src[1]->parameters);
    // Relies on the texture queries standing next to each other in the enumeration.
    if (kind >= NUR_INTRIN_IMAGE_QUERY_LOD && kind <= NUR_INTRIN_IMAGE_QUERY_SAMPLES)
        return queryTexture(kind, operands[0],
                            operands.size() > 1 ? read(operands[1]) : EvalRegister{});
    if (kind == NUR_INTRIN_IMAGE_FETCH) return fetchTexel(operands);
    if (kind == NUR_INTRIN_IMAGE_LOAD || kind == NUR_INTRIN_IMAGE_STORE ||
        kind == NUR_INTRIN_IMAGE_ADDR)
        return callImage(kind, operands);
    if (operands.empty() || operands.size() > 3) throw EvalError{"a function that is not known"};
    EvalRegister args[3];
    for (size_t i = 0; i < operands.size(); ++i) args[i] = read(operands[i]);
    uint32_t size = builtinType(operands[0]->typeId).componentCount;
    // What lies behind the vector takes no part in a sum. Where the result does not begin with x,
    // the arguments lie in the channels that are written.
    uint32_t vector = size > 1 ? (1u << size) - 1 : 0xf;
    const uint32_t written = inst_->dest->swizzle;
    // The first test holds for a run of bits from x upwards: xy is 0011, and 0011 & 0100 is 0,
    // while yz gives 0110 & 0111, which is not. A single written channel is exempt, because a
    // scalar result says nothing about where the arguments lie.
    const bool beginsWithX = (written & (written + 1)) == 0,
               isScalar = std::has_single_bit(written);
    if (size > 1 && !beginsWithX && !isScalar) {
        vector = written;
        // The written channels may reach up to w, so sums must run over all four. The loop below
        // clears the others.
        size = NUR_CHANNEL_COUNT;
    }
    // Cleared channels are zero and defined, so they add nothing to a sum and do not make it
    // undefined.
    for (EvalRegister& arg : args)
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
            if (!(vector >> channel & 1)) arg[channel] = {0, true};

    switch (kind) {
        case NUR_INTRIN_LENGTH:
        case NUR_INTRIN_DISTANCE: {
            const EvalRegister a =
                kind == NUR_INTRIN_LENGTH
                    ? args[0]
                    : combine(floatWord(1, true), args[0], floatWord(-1, true), args[1]);
            const EvalWord square = dot(a, a, size);
            EvalRegister value;
            value.fill(floatWord(std::sqrt(square.asFloat()), square.isDefined));
            return writeResult(value);
        }
        case NUR_INTRIN_NORMALIZE:
            return writeResult(normalized(args[0], size));
        case NUR_INTRIN_CROSS:
            return writeResult(cross(args[0], args[1]));
        case NUR_INTRIN_FACEFORWARD: {
            const EvalWord cosine = dot(args[2], args[1], size);
            // The first argument is kept when the other two point against each other. A dot
            // product of exactly zero turns it round.
            const EvalWord scale = floatWord(cosine.asFloat() < 0 ? 1 : -1, cosine.isDefined);
            return writeResult(combine(scale, args[0], floatWord(0, true), args[0]));
        }
        case NUR_INTRIN_REFLECT: {
            const EvalWord cosine = dot(args[1], args[0], size);
            // For (1, -1) and the normal (0, 1) the dot product is -1, and adding 2 * (0, 1) gives
            // (1, 1).
            return writeResult(combine(floatWord(1, true), args[0],
                                       floatWord(-2 * cosine.asFloat(), cosine.isDefined),
                                       args[1]));
        }
        case NUR_INTRIN_REFRACT:
            // The ratio is read afresh because the loop above may have cleared x of args[2], as it
            // does when only yzw is written.
            return writeResult(refract(args[0], args[1], read(operands[2])[0], size));
        case NUR_INTRIN_DETERMINANT:
        case NUR_INTRIN_MATRIXINVERSE: {
            Columns columns;
            // An entry of args holds a single register, so the columns are fetched from where the
            // matrix lies. They are copies, and writing the inverse over its own source does no
            // harm.
            for (uint32_t i = 0; i < builtinType(operands[0]->typeId).regCount; ++i)
                columns.push_back(registerAt(placeOf(operands[0]), i));
            if (kind == NUR_INTRIN_MATRIXINVERSE) {
                columns = inverse(columns);
                for (uint32_t i = 0; i < columns.size(); ++i) write(inst_->dest, columns[i], i);
                return;
            }
            EvalRegister value;
            value.fill(determinant(columns));
            return writeResult(value);
        }
        // The second result goes to an argument.
        case NUR_INTRIN_MODF:
        case NUR_INTRIN_FREXP: {
            // With another number of operands this falls to the loop below, which knows neither
            // function and throws.
            if (operands.size() != 2) break;
            // A reference, so the assignments below go straight into the register of the second
            // argument, while the first result goes through writeResult().
            EvalRegister value, &second = registerAt(placeOf(operands[1]));
            for (uint32_t channel = 0; channel < size; ++channel) {
                const EvalWord word = args[0][channel];
                float whole;
                int exponent;
                const bool isFrexp = kind == NUR_INTRIN_FREXP;
                // For 8 frexp gives 0.5 and the exponent 4. For -2.75 modf gives -0.75 and the
                // whole part -2, both with the sign of the input.
                value[channel] = floatWord(isFrexp ? std::frexp(word.asFloat(), &exponent)
                                                   : std::modf(word.asFloat(), &whole),
                                           word.isDefined);
                // The exponent is stored as an integer and the whole part as a float.
                second[channel] = isFrexp
                                      ? EvalWord{static_cast<uint32_t>(exponent), word.isDefined}
                                      : floatWord(whole, word.isDefined);
            }
            return writeResult(value);
        }
        case NUR_INTRIN_PACK_UNORM4X8:
        case NUR_INTRIN_PACK_UNORM2X16:
        case NUR_INTRIN_PACK_SNORM4X8:
        case NUR_INTRIN_PACK_SNORM2X16: {
            const bool isSigned =
                kind == NUR_INTRIN_PACK_SNORM4X8 || kind == NUR_INTRIN_PACK_SNORM2X16;
            EvalRegister value;
            // The size of the argument sets the width of the parts: four channels give bytes, two
            // give 16 bits each.
            value.fill(packed(args[0], size, isSigned));
            return writeResult(value);
        }
        case NUR_INTRIN_UNPACK_UNORM4X8:
        case NUR_INTRIN_UNPACK_SNORM4X8:
            return writeResult(unpacked(args[0][0], 4, kind == NUR_INTRIN_UNPACK_SNORM4X8));
        case NUR_INTRIN_UNPACK_UNORM2X16:
        case NUR_INTRIN_UNPACK_SNORM2X16:
            return writeResult(unpacked(args[0][0], 2, kind == NUR_INTRIN_UNPACK_SNORM2X16));
        case NUR_INTRIN_PACK_HALF2X16:
            return writeResult(evalPackedHalves(args[0]));
        case NUR_INTRIN_UNPACK_HALF2X16:
            return writeResult(evalUnpackedHalves(args[0][0]));
        default:
            break;
    }

    const EvalType type = typeOf(operands[0]);  // whose sign counts
    // A boolean third argument picks one side instead of blending, so the chosen bits pass through
    // unchanged.
    const bool mixesByBool = kind == NUR_INTRIN_MIX && operands.size() == 3 &&
                             builtinType(operands[2]->typeId).flags & NUR_BUILTIN_BOOL;
    const auto synonym = std::ranges::find(kSynonyms, kind, &Synonym::intrinsic);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const EvalWord a = args[0][channel], b = args[1][channel], c = args[2][channel];
        const EvalWord words[] = {a, b, c};
        std::optional<uint32_t> bits;
        if (synonym != std::end(kSynonyms)) {
            bits = evalChannel(synonym->opcode, type, a.bits, b.bits, 0);
        } else if (kind == NUR_INTRIN_CLAMP) {
            // The upper bound is applied last and wins if the bounds are crossed: 5 between 7 and
            // 3 becomes 7 and then 3.
            bits = evalChannel(NUR_OP_MAX, type, a.bits, b.bits, 0);
            bits = evalChannel(NUR_OP_MIN, type, *bits, c.bits, 0);
        } else if (kind == NUR_INTRIN_SELECT) {
            // Here the condition comes first and a true one takes the second argument. In the mix
            // below the condition comes last.
            bits = a.bits ? b.bits : c.bits;
        } else if (mixesByBool) {
            bits = c.bits ? b.bits : a.bits;
        } else if (kind == NUR_INTRIN_BITSELECT) {
            // Set bits of c take from b and the others from a: 0x0f and 0xf0 with 0x3c give 0x03 |
            // 0x30 = 0x33.
            bits = (a.bits & ~c.bits) | (b.bits & c.bits);
        } else if (kind == NUR_INTRIN_LDEXP) {
            bits = floatWord(std::ldexp(a.asFloat(), b.asInt()), true).bits;
        } else if (const auto result =
                       libraryFunction(kind, a.asFloat(), b.asFloat(), c.asFloat())) {
            bits = floatWord(*result, true).bits;
        }
        // Thrown before writeResult(), so an unknown function leaves the destination untouched.
        if (!bits) throw EvalError{"a function that is not known"};
        // Only arguments that were passed count. A selection is undefined even if just the side
        // not chosen is.
        const bool isDefined = std::all_of(words, words + operands.size(),
                                           [](const EvalWord& word) { return word.isDefined; });
        value[channel] = {*bits, isDefined};
    }
    writeResult(value);
}
