// Directives that do a little arithmetic on a finished colour, or take some away.
#include "builtins/patch/directives.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/temps.h"

namespace tzc::patch {

namespace {

// The product is computed apart and then moved into the colour, since the factor may be a channel
// of that same colour, as in premultiplyColor(). Only the channels that the output has are
// touched.
ztSTATUS multiplyAtEnd(ztSHADER* shader, const ztOUTPUT* color, const sl::Source& factor) {
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainEnd(code, shader);
    code.mov(targetOf(color), code.compute(ztSL_MUL, enableOf(color), valueOf(color), factor));
    return code.finish();
}

// Errs towards true, since a wrong false would let a needed write of alpha go. An indexed read
// counts if its base lies anywhere in the colour's array: element 2 of 4 in temp 22 gives the
// range 20 up to, but not including, 24.
bool readsAlpha(const ztSHADER* shader, const ztOUTPUT* color) {
    const uint32_t arrayStart = color->tempIndex - color->arrayIndex;
    const sl::TempRange array = {arrayStart, arrayStart + color->arrayLength};
    const auto reads = [&](const sl::TempUse& use) {
        const uint32_t used = use.temp + use.offset;
        // Without an index the temps are known exactly: a use of 2 temps from 21 covers 21 and 22,
        // so it reaches a colour in 22.
        const bool mayBeIt = use.isIndexed
                                 ? array.holds(use.temp)
                                 : sl::TempRange{used, used + use.count}.holds(color->tempIndex);
        return use.isRead() && mayBeIt && use.components & ztSL_ENABLE_W;
    };
    return std::ranges::any_of(codeOf(shader), [&](const ztSL_INSTRUCTION& inst) {
        // A source of kind output names no temp, so tempsOf() does not have it.
        return inst.source[0].kind == ztSL_KIND_OUTPUT || inst.source[1].kind == ztSL_KIND_OUTPUT ||
               std::ranges::any_of(sl::tempsOf(inst), reads);
    });
}

// A group goes whole or not at all. One that ends in a texture modifier has lost its load, and says
// nothing about the colour.
void removeAlphaWrites(ztSHADER* shader, const ztOUTPUT* color) {
    // An instruction that also writes x, y or z, has a side effect or writes through an index does
    // not qualify, so it keeps its whole group.
    const auto writesAlphaAlone = [&](const ztSL_INSTRUCTION& inst) {
        const sl::Target target = sl::targetOf(inst);
        // A texture modifier writes nothing itself: its load decides.
        return sl::hasFlag(inst, sl::kTextureModifier) ||
               (sl::roleOf(inst) == sl::Role::Written && !sl::hasFlag(inst, sl::kSideEffect) &&
                !target.isIndexed() && target.number() + target.offset() == color->tempIndex &&
                target.enable == ztSL_ENABLE_W);
    };
    const std::span code = codeOf(shader);
    for (uint32_t first = 0, end; first < code.size(); first = end) {
        end = sl::groupEnd(code, first);
        const std::span group = code.subspan(first, end - first);
        // Instructions are cleared where they stand, so the span and the bounds of later groups
        // stay valid.
        if (!sl::hasFlag(group.back(), sl::kTextureModifier) &&
            std::ranges::all_of(group, writesAlphaAlone))
            for (ztSL_INSTRUCTION& inst : group) ztSL_ClearInstruction(&inst);
    }
}

}  // namespace

ztSTATUS factorColor(ztSHADER* shader, const ztCOLOR_FACTORING* factoring) {
    const ztOUTPUT* color = namedColor(shader, factoring->location);
    if (!color) return ztSTATUS_OK;
    const uint32_t format = ztTYPE_GetFormat(color->type);
    const uint32_t count = ztSL_EnableComponentCount(enableOf(color));
    uint32_t words[ztUNIFORM_INITIALIZER_WORDS] = {};
    for (uint32_t i = 0; i < count; ++i) {
        const float factor = factoring->factors[i];
        // Converting a float outside the range of int32_t is undefined in C++, so such a factor
        // becomes 0, and so does NaN, which fails both comparisons. 2.7 becomes 2.
        const bool fitsInt = factor > -0x1p31f && factor < 0x1p31f;
        words[i] = sl::isFloat(format) ? std::bit_cast<uint32_t>(factor)
                                       : static_cast<int32_t>(fitsInt ? factor : 0);
    }
    ztUNIFORM* factors;
    // The constant gets the colour's own format and channel count, so that the multiplication
    // needs no conversion.
    TZC_TRY(ztSHADER_AddConstVectorUniform(
        shader, ztTYPE_GetTypeFromFormat(format, count, /*rows=*/1), words, &factors));
    return multiplyAtEnd(shader, color, valueOf(factors));
}

ztSTATUS premultiplyColor(ztSHADER* shader, const ztALPHA_BLENDING* blending) {
    const ztOUTPUT* color = namedColor(shader, blending->location);
    // A colour that lacks any of the four channels is left as it is.
    if (!color || enableOf(color) != ztSL_ENABLE_XYZW) return ztSTATUS_OK;
    return multiplyAtEnd(shader, color, valueOf(color).w());
}

ztSTATUS killBlack(ztSHADER* shader) {
    const ztOUTPUT* color = findOutput(shader, ztBUILTIN_COLOR);
    if (!color || !isColor(color)) return ztSTATUS_OK;
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainEnd(code, shader);
    const sl::Source value = valueOf(color).as(ztSL_FLOAT);
    // A sum of squares is 0 only if no channel contributes, and negative channels cannot cancel
    // positive ones. Alpha counts too: (0, 0, 0, 1) gives 1 and the pixel stays, while (0, 0, 0,
    // 0) gives 0 and is killed.
    const sl::Source squares = code.compute(ztSL_DP4, ztSL_ENABLE_X, value, value);
    code.emit(ztSL_KILL, sl::Target{}.when(ztSL_COND_EQ), squares, sl::constant(0.0f));
    return code.finish();
}

void removeAlphaAssignments(ztSHADER* shader, const ztREMOVE_ALPHA_ASSIGNMENT* removal) {
    // The older languages have built-in colours, of which only the first is changed.
    const bool changesAll = ztSHADER_IsTorveCompiler(shader);
    const ztOUTPUT* first = findOutput(shader, ztBUILTIN_COLOR);
    for (const ztOUTPUT* color : outputsOf(shader)) {
        const uint32_t location = color->location;
        // The location must be checked against the limit before it indexes removes[]. readsAlpha()
        // comes last because it walks the whole code; if it finds a read, all writes of that
        // colour stay.
        if ((changesAll || color == first) && isColor(color) &&
            location < ztPATCH_MAX_RENDER_TARGETS && removal->removes[location] &&
            enableOf(color) == ztSL_ENABLE_XYZW && !readsAlpha(shader, color))
            removeAlphaWrites(shader, color);
    }
}

}  // namespace tzc::patch
