// The instructions and uniforms that load-time expressions may have.
#include "legacy/opt/ltc/rules.h"

#include <array>

#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

namespace {

constexpr uint32_t kNotAtLoadTime = 1u << 29;  // a flag of uniforms, which only front ends may set

}  // namespace

bool canEvaluate(const ztSHADER* shader, const ztSL_INSTRUCTION& inst) {
    const uint32_t format = inst.target.format;
    const Source a = sourceOf(inst, 0), b = sourceOf(inst, 1);
    const bool isFloatResult = format == ztSL_FLOAT;
    // A CONV from float to float cuts off the fraction in shaders of this client, and is a copy in
    // any other.
    const bool isTruncation = inst.opcode == ztSL_CONV && inst.rounding == ztSL_ROUND_RTZ &&
                              shader->clientApiVersion == ztCLIENT_ES20;
    // The evaluator computes with whole words, and applies no modifiers.
    if (!isWord(format) || !isWord(a.format) || !isWord(b.format) || inst.saturate ||
        inst.resOpType || (inst.rounding && !isTruncation) || a.hasModifier() || b.hasModifier())
        return false;
    if (inst.opcode == ztSL_MOV) return a.format == format;
    if (format == ztSL_BOOL) return false;
    const auto fits = [&](const Source& source) {
        return source.kind == ztSL_KIND_NONE || isFloat(source.format) == isFloatResult;
    };
    const bool isUniformlyTyped = fits(a) && fits(b);
    // ABS and SIGN ask the source whether it has a sign, and the evaluator asks the target.
    const bool isSignShared = isSigned(a.format) == isSigned(format);
    switch (inst.opcode) {
        case ztSL_I2F:
            return isFloatResult && a.format != ztSL_FLOAT;
        case ztSL_F2I:
            return !isFloatResult && a.format == ztSL_FLOAT;
        case ztSL_CONV:
            return isTruncation && isFloatResult && a.format == ztSL_FLOAT && b.isConstant() &&
                   b.bits() == ztSL_FLOAT;
        case ztSL_SET:  // half of a selection: what it tests, a, may have another type
            return fits(b);
        case ztSL_ADD:
        case ztSL_SUB:
        case ztSL_MUL:
        case ztSL_MAX:
        case ztSL_MIN:
        case ztSL_NEG:
            return isUniformlyTyped;
        case ztSL_ABS:
            return isUniformlyTyped && isSignShared;
        case ztSL_AND_BITWISE:
        case ztSL_OR_BITWISE:
        case ztSL_XOR_BITWISE:
        case ztSL_NOT_BITWISE:
        case ztSL_LSHIFT:
        case ztSL_RSHIFT:
            return isUniformlyTyped && !isFloatResult;
        // The evaluator does these for signed numbers alone.
        case ztSL_DP2:
        case ztSL_DP3:
        case ztSL_DP4:
        case ztSL_CROSS:
            return isUniformlyTyped && format != ztSL_UINT;
        case ztSL_SIGN:
            return isUniformlyTyped && format != ztSL_UINT && isSignShared;
        case ztSL_NORM:
            return isUniformlyTyped && isFloatResult &&
                   inst.target.enable == firstComponents(std::popcount(inst.target.enable + 0u));
        case ztSL_SAT:
        case ztSL_DIV:
        case ztSL_RCP:
        case ztSL_FRAC:
        case ztSL_FLOOR:
        case ztSL_CEIL:
        case ztSL_SIN:
        case ztSL_COS:
        case ztSL_TAN:
        case ztSL_EXP:
        case ztSL_STEP:
        case ztSL_ACOS:
        case ztSL_ASIN:
        case ztSL_ATAN:
            return isUniformlyTyped && isFloatResult;
        // Each generator has its own answer for a negative number.
        case ztSL_POW:
        case ztSL_RSQ:
        case ztSL_LOG:
        case ztSL_SQRT:
            return isUniformlyTyped && isFloatResult && a.isConstant() &&
                   std::bit_cast<float>(a.bits()) >= 0;
        default:
            return false;
    }
}

// What lies in a buffer is not, since the chip may write that between two draws: neither a member
// of a block nor a constant that has one.
bool isKnownAtLoadTime(const ztUNIFORM* uniform) {
    if (!uniform || uniform->flags & kNotAtLoadTime ||
        (uniform->flags & ztUNIFORM_FLAG_INITIALIZED && uniform->blockIndex >= 0))
        return false;
    const uint32_t category = typeInfoOf(uniform).category;
    if (category < ztCATEGORY_FLOAT || category > ztCATEGORY_BOOL) return false;
    switch (uniform->category) {
        case ztUNIFORM_NORMAL:
        case ztUNIFORM_LOD_MIN_MAX:
        case ztUNIFORM_LEVEL_BASE_SIZE:
        case ztUNIFORM_SAMPLE_LOCATION:
        case ztUNIFORM_MULTISAMPLE_BUFFERS:
            return kindOf(uniform) != ztUNIFORM_KIND_FEEDBACK_BUFFER &&
                   kindOf(uniform) != ztUNIFORM_KIND_FEEDBACK_STATE;
        case ztUNIFORM_BLOCK_ADDRESS:
            return kindOf(uniform) == ztUNIFORM_KIND_NONE;
        default:
            return false;
    }
}

bool readsKnownUniform(const ztSHADER* shader, const ztSL_INSTRUCTION& inst) {
    return std::ranges::any_of(
        std::array{sourceOf(inst, 0), sourceOf(inst, 1)}, [&](const Source& source) {
            return source.isUniform() &&
                   isKnownAtLoadTime(uniformByNumber(shader, source.number()));
        });
}

}  // namespace tzc::sl::opt
