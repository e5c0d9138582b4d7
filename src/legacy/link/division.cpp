// Integer division for the legacy generator: a / b is the high word of a * r, where r is 2^32 / b.
//
// 1. A guess at r comes from the reciprocal of b as a float. The chip's I2F and RCP may each be
//    off by a unit in the last place. So the divisor is first rounded up by four: these are at
//    least 2^-22 of it, and make sure that the guess is not too large. It lacks less than 2^-20
//    of r.
// 2. One Newton step squares that: less than 2^-40 of r is missing then, which is no whole
//    number, as r is below 2^32.
// 3. What truncation has cost is made good by one, if that does not lead too far: in r, and
//    again in the quotient, where the remainder tells.
#include "config/chip.h"
#include "legacy/link/steps.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/temps.h"
#include "legacy/shader/views.h"
#include "tzc/options.h"

using namespace tzc;
using sl::Source;

namespace {

// Added to the bits of a float, it divides by 2^32 and rounds up by four units in the last place.
constexpr uint32_t kScaleDownAndRoundUp = 0xf0000004;

using Filter = bool (*)(const ztSL_INSTRUCTION&);

bool isMod(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_MOD;
}

bool dividesIntegers(const ztSL_INSTRUCTION& inst) {
    return (inst.opcode == ztSL_DIV || isMod(inst)) && !sl::isFloat(inst.target.format);
}

bool dividesWords(const ztSL_INSTRUCTION& inst) {
    return dividesIntegers(inst) &&
           (inst.target.format == ztSL_INT || inst.target.format == ztSL_UINT);
}

// Whether the result of one component might overwrite what a later one reads.
bool mayReadTarget(const ztSL_INSTRUCTION& inst) {
    const sl::Target target = sl::targetOf(inst);
    return std::ranges::any_of(sl::tempsOf(inst), [&](const sl::TempUse& use) {
        return use.isRead() && (use.temp == target.number() || use.isIndexed || use.offset ||
                                target.isIndexed() || target.offset());
    });
}

ztSL_INSTRUCTION onlyComponent(ztSL_INSTRUCTION inst, uint32_t component) {
    inst.target.enable = 1u << component;
    for (ztSL_SOURCE& source : inst.source)
        if (source.kind != ztSL_KIND_CONSTANT)
            source.swizzle = sl::replicate(sl::componentAt(source.swizzle, component));
    return inst;
}

// Makes one instruction for each component of those that the filter names.
ztSTATUS scalarize(ztSHADER* shader, Filter isSplit) {
    const auto code = codeOf(shader);
    sl::Emitter emitter(shader);
    for (uint32_t index = 0; index < code.size(); ++index) {
        ztSL_INSTRUCTION whole = code[index];
        const sl::Target target = sl::targetOf(whole);
        if (!isSplit(whole) || ztSL_EnableComponentCount(target.enable) < 2) continue;
        emitter.after(index).setLocation(whole.srcLoc);
        const bool needsDetour = mayReadTarget(whole);
        if (needsDetour)
            sl::setTarget(whole, emitter.newTemp(target.format, target.enable, target.precision));
        const uint32_t first = std::countr_zero(uint32_t{target.enable});
        code[index] = onlyComponent(whole, first);
        for (uint32_t component = first + 1; component < 4; ++component)
            if (target.enable >> component & 1) emitter.add(onlyComponent(whole, component));
        if (needsDetour) emitter.mov(target, sl::targetOf(whole).read());
    }
    return emitter.finish();
}

// Writes scalar code of high precision.
class Divider {
  public:
    explicit Divider(sl::Emitter& code) : code_(code) {}

    Source resultOf(const ztSL_INSTRUCTION& inst) {
        const uint32_t format = inst.target.format;
        const Source a = emit(ztSL_MOV, format, sl::sourceOf(inst, 0));
        const Source b = emit(ztSL_MOV, format, sl::sourceOf(inst, 1));
        const Source quotient = format == ztSL_INT ? signedQuotient(a, b) : unsignedQuotient(a, b);
        if (!isMod(inst)) return quotient;
        return emit(ztSL_SUB, format, a, emit(ztSL_MUL, format, b, quotient));
    }

  private:
    Source emit(uint32_t opcode, uint32_t format, const Source& a, const Source& b = {}) {
        return code_.emit(opcode, code_.newTemp(format, ztSL_ENABLE_X), a, b);
    }
    Source word(uint32_t opcode, const Source& a, const Source& b = {}) {
        return emit(opcode, ztSL_UINT, a, b);
    }

    Source signedQuotient(const Source& a, const Source& b) {
        const Source signOfB = emit(ztSL_SIGN, ztSL_INT, b);
        const Source sign = emit(ztSL_MUL, ztSL_INT, signOfB, emit(ztSL_SIGN, ztSL_INT, a));
        const Source sizeOfA = emit(ztSL_ABS, ztSL_INT, a).as(ztSL_UINT);
        const Source sizeOfB = emit(ztSL_ABS, ztSL_INT, b).as(ztSL_UINT);
        return emit(ztSL_MUL, ztSL_INT, sign, unsignedQuotient(sizeOfA, sizeOfB).as(ztSL_INT));
    }

    Source unsignedQuotient(const Source& a, const Source& b) {
        const sl::Target result = code_.newTemp(ztSL_UINT, ztSL_ENABLE_X);
        const uint32_t byOne = code_.newLabel(), isExact = code_.newLabel();
        const uint32_t done = code_.newLabel();
        const Source divisor = emit(ztSL_I2F, ztSL_FLOAT, b);
        // 2^32 / 1 does not fit into a word. By 0 any result will do.
        code_.jump(byOne, ztSL_COND_LE, divisor, sl::constant(1.0f));

        const Source negated = word(ztSL_SUB, sl::constant(0u), b);
        const Source quotient = word(ztSL_MULHI, reciprocal(divisor, b, negated), a);
        const Source remainder = word(ztSL_ADD, a, word(ztSL_MUL, quotient, negated));
        code_.jump(isExact, ztSL_COND_L, remainder, b);
        code_.emit(ztSL_ADD, result, quotient, sl::constant(1u));
        code_.jump(done);
        code_.define(isExact);
        code_.mov(result, quotient);
        code_.jump(done);
        code_.define(byOne);
        code_.mov(result, a);
        code_.define(done);
        return result.read();
    }

    // 2^32 / b, rounded down.
    Source reciprocal(const Source& divisor, const Source& b, const Source& negated) {
        const Source scaled =
            word(ztSL_ADD, sl::constant(kScaleDownAndRoundUp), divisor.as(ztSL_UINT));
        const Source guess = word(ztSL_F2I, emit(ztSL_RCP, ztSL_FLOAT, scaled.as(ztSL_FLOAT)));
        // -b * guess is 2^32 - b * guess in a word: what the guess lacks, times b.
        const Source correction = word(ztSL_MULHI, word(ztSL_MUL, negated, guess), guess);
        const sl::Target refined = code_.newTemp(ztSL_UINT, ztSL_ENABLE_X);
        code_.emit(ztSL_ADD, refined, correction, guess);
        const uint32_t isClosest = code_.newLabel();  // one more would pass 2^32
        code_.jump(isClosest, ztSL_COND_G, word(ztSL_MUL, refined.read(), b), negated);
        code_.emit(ztSL_ADD, refined, refined.read(), sl::constant(1u));
        code_.define(isClosest);
        return refined.read();
    }

    sl::Emitter& code_;
};

}  // namespace

ztSTATUS ztLINKTREE_ScalarizeMod(ztSHADER* shader) {
    return scalarize(shader, isMod);
}

ztSTATUS _ztLinkConvert32BitModulus(ztSHADER* shader, bool dumps) {
    if (!chipHas(TZC_HW_TORVE0) || std::ranges::none_of(codeOf(shader), dividesIntegers))
        return ztSTATUS_OK;
    // What the chip has decides:
    //
    //     TZC_HW_INT32_DIV and TZC_HW_INT_DIV    all stays as it is
    //     TZC_HW_INT32_DIV alone                 an instruction for each component
    //     no TZC_HW_INT32_DIV                    the same, and those for 32 bits become steps
    const bool divides = chipHas(TZC_HW_INT32_DIV);
    if (!divides || !chipHas(TZC_HW_INT_DIV)) TZC_TRY(scalarize(shader, dividesIntegers));
    if (divides || std::ranges::none_of(codeOf(shader), dividesWords)) return ztSTATUS_OK;
    const auto code = codeOf(shader);
    sl::Emitter emitter(shader);
    for (uint32_t index = 0; index < code.size(); ++index) {
        ztSL_INSTRUCTION& inst = code[index];
        if (!dividesWords(inst) || !inst.target.enable) continue;
        emitter.before(index).setLocation(inst.srcLoc);
        const uint32_t component = std::countr_zero(uint32_t{inst.target.enable});
        sl::setSource(inst, 0, Divider(emitter).resultOf(onlyComponent(inst, component)));
        sl::setSource(inst, 1, {});
        inst.opcode = ztSL_MOV;
    }
    TZC_TRY(emitter.finish());
    TZC_TRY(ztSHADER_Pack(shader));
    if (dumps) sl::dumpTitled("After convert 32bit Modulus for shader.", shader);
    return ztSTATUS_OK;
}
