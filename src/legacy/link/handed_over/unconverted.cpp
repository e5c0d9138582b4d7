// Whether floats are taken for integers, or the other way round. Nothing is converted unasked, so
// code that forgets an I2F or F2I computes with the wrong bits. It may mean the bits, as a function
// that makes a hash of floats does, so this is never refused. On a chip without integers all
// numbers are floats.
//
// What an instruction takes and gives is answered by numbers.h; temps.cpp notes it for each temp.
#include "legacy/link/handed_over/temps.h"
#include "support/numeric.h"

namespace tzc::tree {

namespace {

Numbers otherThan(Numbers numbers) {
    return numbers == Numbers::kFloats ? Numbers::kIntegers : Numbers::kFloats;
}

// The numbers in the temp that code takes for the other kind: because it never gets others, or has
// just got them.
Numbers mistakenIn(const NumberNotes& notes) {
    for (const Numbers held : {Numbers::kIntegers, Numbers::kFloats})
        if (notes.mistakenAs & bitOf(held) ||
            (notes.writtenAs == bitOf(held) && notes.readAs & bitOf(otherThan(held))))
            return held;
    return Numbers::kAny;
}

}  // namespace

// ---------------------------------------------------------------- in one instruction

void warnOfFormat(HandedOver& handed, const Inst& inst) {
    const uint32_t formats[] = {inst.target.format, inst.source[0].format, inst.source[1].format};
    for (const uint32_t format : formats)
        if (isNormalized(format) && handed.shader->type != ztSHADER_TYPE_CL)
            TZC_WARN_ONCE(handed, Doubt::kNumbers,
                          "%s in the %s shader has the ztSL_FORMAT %u, of which no shader has "
                          "numbers: a ztTYPE is none",
                          nameOf(inst), sl::stageName(handed.shader), format);
    const bool isFloat = sl::isFloat(inst.target.format);
    if (inst.saturate && !isFloat && inst.opcode != ztSL_CONV && chipHas(TZC_HW_INTEGER) &&
        handed.shader->type != ztSHADER_TYPE_CL)
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "%s in the %s shader saturates integers in vain: ADDSAT and its like stay in "
                      "their range",
                      nameOf(inst), sl::stageName(handed.shader));
    if (!(isFloat ? isOfIntegersAlone(inst) : isOfFloatsAlone(inst)) || !chipHas(TZC_HW_INTEGER))
        return;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "%s in the %s shader has the format of %s, and computes %s", nameOf(inst),
                  sl::stageName(handed.shader), isFloat ? "floats" : "integers",
                  isFloat ? "integers" : "floats");
}

// Any number but 0 is true to a C compiler. Here it is equal to no other true one, unless it is 1,
// or a mask.
static void warnOfOddBool(HandedOver& handed, const Inst& inst, const Source& source) {
    if (source.format != ztSL_BOOL || !source.isConstant() || source.bits() + 1 <= 2 ||
        handed.shader->type == ztSHADER_TYPE_CL)
        return;
    TZC_WARN_ONCE(handed, Doubt::kOddConstant, "%s in the %s shader takes %u for a bool: true is 1",
                  nameOf(inst), sl::stageName(handed.shader), source.bits());
}

// As in uintBitsToFloat(0x7f800000u), which is infinity. No float has the bits of a small integer,
// but the registers of Direct3D may hold anything.
static bool makesFloatOfBits(const ztSHADER* shader, const Inst& inst, uint32_t which) {
    const Source source = sl::sourceOf(inst, which);
    const bool isSmall =
        isSmallIntegerInFloat(source.bits()) || isSmallIntegerInFloat(0 - source.bits());
    return moves(inst, which) && source.isConstant() &&
           (!isSmall || shader->clientApiVersion == ztCLIENT_D3D);
}

// As in x == uintBitsToFloat(n), which reads the uniform n in the format of x.
static bool comparesBits(const ztSHADER* shader, const Inst& inst, uint32_t which) {
    const uint32_t condition = inst.target.condition;
    const Source source = sl::sourceOf(inst, which);
    return compares(inst) && (condition == ztSL_COND_EQ || condition == ztSL_COND_NE) &&
           !source.isConstant() && sl::isFloat(source.format) &&
           numbersHeld(shader, sl::sourceOf(inst, 1 - which), false) == Numbers::kFloats;
}

// Of a texel, which only a kernel may give so: level 2 converts it, and for a read with a sampler
// the functions of the library do, which directives put in its place.
static bool mayBePlaceInFloats(const ztSHADER* shader, const Inst& access) {
    const uint32_t index = indexOf(shader, access);
    const bool hasSampler = index && codeOf(shader)[index - 1].opcode == ztSL_IMAGE_SAMPLER;
    return shader->type == ztSHADER_TYPE_CL && (hasSampler || linkLevel() == ztNURCG_FULL_LINKER);
}

void warnOfOtherNumbers(HandedOver& handed, const Inst& inst, uint32_t which) {
    warnOfOddBool(handed, inst, sl::sourceOf(inst, which));
    const bool isPlace =
        which && sl::hasFlag(inst, sl::kImageAccess) && !mayBePlaceInFloats(handed.shader, inst);
    const Numbers taken = isPlace ? Numbers::kIntegers : numbersWanted(inst, which);
    if (taken == Numbers::kAny || inst.opcode == ztSL_CONV) return;  // see warnOfConversion()
    // The format of a vertex does not count: what a temp holds is asked at the end, and
    // checkVertex() knows inputs.
    const uint32_t kind = inst.source[which].kind;
    if (which && sl::namesVertex(inst) && (kind == ztSL_KIND_TEMP || kind == ztSL_KIND_ATTRIBUTE))
        return;
    const Numbers given =
        numbersHeld(handed.shader, sl::sourceOf(inst, which), !which && takesAddress(inst));
    if (!areOpposite(given, taken) || !chipHas(TZC_HW_INTEGER)) return;
    const bool isFloat = given == Numbers::kFloats;
    if (!isFloat &&
        (makesFloatOfBits(handed.shader, inst, which) || comparesBits(handed.shader, inst, which)))
        return;
    TZC_WARN_ONCE(
        handed, Doubt::kNumbers, "%s in the %s shader takes the bits of %s: %s", nameOf(inst),
        sl::stageName(handed.shader), isFloat ? "a float for an integer" : "an integer for a float",
        !which && takesAddress(inst) ? "the uniform at the uniformIndex of a block has its address"
        : isPlace                    ? "the place of a texel has integers, and their format"
        : isFloat                    ? "only F2I converts"
                                     : "only I2F converts");
}

// Its second source is the ztSL_FORMAT of the first. Kernels have their own rows for it.
void warnOfConversion(HandedOver& handed, const Inst& conversion) {
    const Source told = sl::sourceOf(conversion, 1);
    if (!told.isConstant() || !sl::isFloat(told.bits()) ||
        handed.shader->type == ztSHADER_TYPE_CL ||
        numbersHeld(handed.shader, sl::sourceOf(conversion, 0), false) != Numbers::kIntegers)
        return;
    TZC_WARN_ONCE(
        handed, Doubt::kNumbers,
        "CONV in the %s shader converts from the ztSL_FORMAT %u, of floats, and its first "
        "source has an integer",
        sl::stageName(handed.shader), told.bits());
}

// 0 becomes -1 and 1 becomes -2, and both are true.
void warnOfNegatedBool(HandedOver& handed, const Inst& negation) {
    if (negation.source[0].format == ztSL_BOOL)
        TZC_WARN_ONCE(
            handed, Doubt::kNumbers,
            "NOT_BITWISE in the %s shader makes no bool false: XOR_BITWISE with 1 negates "
            "it",
            sl::stageName(handed.shader));
}

// The front end may have given an enable in the place of the condition.
void warnOfBitTest(HandedOver& handed, const Inst& inst) {
    const uint32_t condition = inst.target.condition;
    if (condition >= ztSL_COND_AND && condition <= ztSL_COND_XOR && compares(inst) &&
        sl::isFloat(inst.source[0].format))
        TZC_WARN_ONCE(handed, Doubt::kBitTest,
                      "%s in the %s shader has the ztSL_CONDITION %u, which tests the bits of "
                      "floats",
                      nameOf(inst), sl::stageName(handed.shader), condition);
}

// A lone CMP gives -1 for true, and not the 1 of a bool. As an integer it may well be compared with
// 1, as by a function that takes any number. A SET in the format of floats gives 1.0.
void warnOfTestedMask(HandedOver& handed, const Inst& test, const Inst& maker) {
    const uint32_t condition = test.target.condition, made = maker.target.condition;
    const Source number = sl::sourceOf(test, 1);
    const bool negates = test.opcode == ztSL_XOR_BITWISE;
    const bool isTest = compares(test) && (condition == ztSL_COND_EQ || condition == ztSL_COND_NE);
    if ((!negates && !isTest) || test.source[0].format != ztSL_BOOL || !number.isConstant() ||
        number.longBits() != 1 || !made || made >= ztSL_COND_NZ || !chipHas(TZC_HW_INTEGER))
        return;
    const bool isFloat = sl::isFloat(maker.target.format);
    if (negates && maker.opcode == ztSL_SET && isFloat)
        TZC_WARN_ONCE(handed, Doubt::kOddConstant,
                      "XOR_BITWISE in the %s shader negates what SET gives in the format of "
                      "floats, 1.0 and not 1, and so makes it no 0",
                      sl::stageName(handed.shader));
    if (maker.opcode != ztSL_CMP || isFloat) return;
    TZC_WARN_ONCE(handed, Doubt::kOddConstant,
                  "%s in the %s shader %s, and true is -1 there: SET gives 1", nameOf(test),
                  sl::stageName(handed.shader),
                  negates ? "negates the result of CMP by 1" : "compares the result of CMP with 1");
}

// Whether the body of the kernel computes with what the entry part has moved to its temp as if it
// were of the other kind.
static bool isMistakenInBody(const ztSHADER* shader, const Inst& move, Numbers declared) {
    const auto mistakes = [&](const Inst& inst, uint32_t which) {
        const Source source = sl::sourceOf(inst, which);
        return source.isTemp() && source.number() == move.target.index && !source.offset() &&
               sl::componentsRead(source.swizzle, sl::positionsRead(inst)) & move.target.enable &&
               areOpposite(declared, numbersWanted(inst, which));
    };
    return std::ranges::any_of(
        codeOf(shader, &shader->currentKernelFunction->function),
        [&](const Inst& inst) { return mistakes(inst, 0) || mistakes(inst, 1); });
}

// The entry part of a kernel hands the arguments to the body as they are, and may copy all of them
// in one format. A chip that runs kernels has integers.
void warnOfArgumentNumbers(HandedOver& handed, const Inst& move, const ztUNIFORM* argument) {
    const Numbers declared = numbersOf(argument);
    if (!areOpposite(declared, numbersOfFormat(move.target.format)) ||
        !isMistakenInBody(handed.shader, move, declared))
        return;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "the kernel takes its argument '%s', which is declared %s, for %s",
                  argument->name, sl::typeInfoOf(argument).name,
                  declared == Numbers::kFloats ? "integers" : "floats");
}

// A load gives what the texture holds, whatever the format of its target.
void warnOfTexelNumbers(HandedOver& handed, const Inst& load, const ztUNIFORM* sampler) {
    const Numbers given = numbersOfTexel(load, sampler);
    if (!areOpposite(given, numbersOfFormat(load.target.format)) || !chipHas(TZC_HW_INTEGER) ||
        handed.shader->type == ztSHADER_TYPE_CL)
        return;
    const bool isFloat = given == Numbers::kFloats;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "%s in the %s shader reads %s through '%s' into a target of %s", nameOf(load),
                  sl::stageName(handed.shader), isFloat ? "floats" : "integers", sampler->name,
                  isFloat ? "integers" : "floats");
}

// A texel is fetched from a level that is an integer too.
void warnOfLevelNumbers(HandedOver& handed, const Inst& modifier, const Inst& load) {
    if (modifier.opcode != ztSL_TEXLOD && modifier.opcode != ztSL_TEXBIAS) return;
    const Numbers level = numbersHeld(handed.shader, sl::sourceOf(modifier, 1), false);
    const Numbers coordinate = numbersHeld(handed.shader, sl::sourceOf(load, 1), false);
    if (!areOpposite(level, coordinate) || !chipHas(TZC_HW_INTEGER)) return;
    const bool isFloat = level == Numbers::kFloats;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "%s in the %s shader gives %s, and the coordinate of the texture load behind it "
                  "has %s",
                  nameOf(modifier), sl::stageName(handed.shader),
                  isFloat ? "a float" : "an integer", isFloat ? "integers" : "floats");
}

// Only TEXLD_U and some modifiers count texels. Any other load takes the bits for a place from 0.0
// to 1.0.
void warnOfWholeCoordinate(HandedOver& handed, const Inst& load, const Inst* modifier) {
    if (modifier && modifier->opcode == ztSL_TEXFETCH_MS && chipHas(TZC_HW_INTEGER) &&
        numbersHeld(handed.shader, sl::sourceOf(load, 1), false) == Numbers::kFloats)
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "%s in the %s shader has a coordinate of floats, and counts texels behind a "
                      "TEXFETCH_MS",
                      nameOf(load), sl::stageName(handed.shader));
    const bool countsTexels =
        load.opcode == ztSL_TEXLD_U ||
        (modifier && (modifier->opcode == ztSL_TEXFETCH_MS || modifier->opcode == ztSL_TEXU ||
                      modifier->opcode == ztSL_TEXU_LOD));
    if (countsTexels || handed.shader->type == ztSHADER_TYPE_CL || !chipHas(TZC_HW_INTEGER) ||
        numbersHeld(handed.shader, sl::sourceOf(load, 1), false) != Numbers::kIntegers)
        return;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "%s in the %s shader has a coordinate of integers, and takes their bits for "
                  "floats: TEXLD_U counts texels",
                  nameOf(load), sl::stageName(handed.shader));
}

// ---------------------------------------------------------------- through a temp

// The operands have the right formats, and the temp holds other numbers. Kernels read one register
// as this and as that.
void warnOfMistakenTemp(HandedOver& handed, std::span<const TempNotes> temps) {
    if (!chipHas(TZC_HW_INTEGER) || handed.shader->type == ztSHADER_TYPE_CL) return;
    for (const TempNotes& notes : temps) {
        if (notes.numbers.isCutOff && !notes.numbers.isWhole)
            TZC_WARN_ONCE(handed, Doubt::kNumbers,
                          "the %s shader has an integer for an index in temp %u, which is written "
                          "in the format of floats, and so cut off",
                          sl::stageName(handed.shader),
                          static_cast<uint32_t>(&notes - temps.data()));
        const Numbers held = mistakenIn(notes.numbers);
        if (held == Numbers::kAny) continue;
        const bool isFloat = held == Numbers::kFloats;
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "the %s shader takes the %s in temp %u for %s: only %s converts",
                      sl::stageName(handed.shader), isFloat ? "floats" : "integers",
                      static_cast<uint32_t>(&notes - temps.data()), isFloat ? "integers" : "floats",
                      isFloat ? "F2I" : "I2F");
        return;
    }
}

void warnOfOutputNumbers(HandedOver& handed, std::span<const TempNotes> temps) {
    if (!chipHas(TZC_HW_INTEGER)) return;
    for (const ztOUTPUT* output : outputsOf(handed.shader)) {
        const Numbers declared = numbersOf(output);
        const Numbers builtin = numbersOfBuiltin(sl::builtinIdOf(output));
        const Numbers taken = builtin == Numbers::kAny ? declared : builtin;
        if (taken == Numbers::kAny || output->tempIndex >= temps.size() ||
            !(temps[output->tempIndex].numbers.writtenAs & bitOf(otherThan(taken))))
            continue;
        const bool isFloat = taken == Numbers::kFloats;
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "the %s shader writes %s to its output '%s', which %s %s",
                      sl::stageName(handed.shader), isFloat ? "integers" : "floats",
                      sl::shownName(output), declared == taken ? "is declared" : "takes",
                      declared == taken ? sl::typeInfoOf(output).name
                      : isFloat         ? "floats"
                                        : "integers");
        return;
    }
}

}  // namespace tzc::tree
