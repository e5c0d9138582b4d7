/* What the option record says of one shader. */
#include "config/gates.h"

#include <algorithm>

#include "tzc/legacy/shader.h"

uint32_t ztOPT_IsShaderIdInRange(uint32_t id, int32_t lower, int32_t upper) {
    if ((lower == 0 && upper == 0) || id == 0) return 1;
    const int64_t wide = id;
    if (lower >= 0) return lower <= wide && wide <= upper;
    return wide < -int64_t{lower} || wide > -int64_t{upper};
}

/* Tests the window that begins at the given word. */
static uint32_t isInWindow(uint32_t id, uint32_t windowWord) {
    const uint32_t* window = ztGetOptimizerOption() + windowWord;
    return ztOPT_IsShaderIdInRange(id, static_cast<int32_t>(window[0]),
                                   static_cast<int32_t>(window[1]));
}

static uint32_t idOf(const ztSHADER* shader) {
    return shader ? shader->id : 0;
}

static uint32_t isOnFor(const ztSHADER* shader, uint32_t switchWord, uint32_t windowWord) {
    return ztGetOptimizerOption()[switchWord] && isInWindow(idOf(shader), windowWord);
}

uint32_t ztOPT_doVaryingPackingForShader(const ztSHADER* shader) {
    return isInWindow(idOf(shader), ztOPTION_PACK_VARYING_WINDOW);
}

uint32_t ztOPT_doDual16ForShaderId(uint32_t id) {
    return isInWindow(id, ztOPTION_DUAL16_WINDOW);
}

uint32_t ztSHADER_GoNURPass(const ztSHADER* shader) {
    const uint32_t* words = ztGetOptimizerOption();
    const uint32_t hasFullLinker = ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER);
    if (shader && shader->type == ztSHADER_TYPE_CL) {
        const bool needsInt64 = shader->flags & ztSHADER_FLAG_NEEDS_INT64;
        if (!hasFullLinker || !words[ztOPTION_CL_NURCG]) return 0;
        if (needsInt64 && !words[ztOPTION_CL_INT64_IN_NUR]) return 0;
    } else if (ztGetNURCGLevel(hasFullLinker) == ztNURCG_LEGACY) {
        return 0;
    }
    return isInWindow(idOf(shader), ztOPTION_NURCG_WINDOW);
}

uint32_t ztSHADER_DoPatch(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_APP_PATCH, ztOPTION_APP_PATCH_WINDOW);
}

uint32_t ztSHADER_DumpSource(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_SOURCE, ztOPTION_DUMP_WINDOW);
}
uint32_t ztSHADER_DumpOptimizer(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_OPTIMIZER, ztOPTION_DUMP_WINDOW);
}
uint32_t ztSHADER_DumpOptimizerVerbose(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_OPTIMIZER_VERBOSE, ztOPTION_DUMP_WINDOW);
}
uint32_t ztSHADER_DumpCodeGen(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_CODEGEN, ztOPTION_DUMP_WINDOW);
}
uint32_t ztSHADER_DumpCodeGenVerbose(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_CODEGEN_VERBOSE, ztOPTION_DUMP_WINDOW);
}
uint32_t ztSHADER_DumpFinalIR(const ztSHADER* shader) {
    return isOnFor(shader, ztOPTION_DUMP_FINAL_IR, ztOPTION_DUMP_WINDOW);
}

/* A percentage of the value, cut to the range of the result. */
static int32_t scale(uint32_t percentage, int32_t value) {
    const float product = static_cast<float>(static_cast<int32_t>(percentage)) * value;
    return static_cast<int32_t>(std::clamp<double>(product / 100.0, INT32_MIN, INT32_MAX));
}

/* The options give percentages of the two values for all shaders, or the values for one shader. */
uint32_t ztOPT_getLoadBalanceForShader(const ztSHADER* shader, int32_t* min, int32_t* max) {
    const uint32_t* words = ztGetOptimizerOption();
    const uint32_t balanced = words[ztOPTION_LOAD_BALANCE_SHADER];
    if (balanced == UINT32_MAX) {
        *min = scale(words[ztOPTION_LOAD_BALANCE_MIN], *min);
        *max = std::max(*min, scale(words[ztOPTION_LOAD_BALANCE_MAX], *max));
        return 1;
    }
    /* 0 is "not set", and the id of no shader. */
    if (balanced == 0 || balanced != idOf(shader)) return 0;
    *min = static_cast<int32_t>(words[ztOPTION_LOAD_BALANCE_MIN]);
    *max = static_cast<int32_t>(words[ztOPTION_LOAD_BALANCE_MAX]);
    return 1;
}
