/* The process-wide option record, and the levels and modes that follow from it. */
#include "tzc/options.h"

#include <pthread.h>

#include <atomic>

#include "config/gates.h"
#include "config/option_parser.h"
#include "hep.h"

/* A window takes two words, the ids of the first and the last shader that a setting is for. At
 * first it has all shaders. */
static constexpr ztOPTIMIZER_OPTION makeDefaults() {
    ztOPTIMIZER_OPTION record{};
    uint32_t* words = record.words;
    words[ztOPTION_DUMP_WINDOW + 1] = INT32_MAX;
    words[ztOPTION_DUMP_RENUMBER] = 1;
    words[ztOPTION_PACK_VARYING] = 1;
    words[ztOPTION_PACK_VARYING_WINDOW + 1] = INT32_MAX;
    words[ztOPTION_FEATURES] = ztFEATURE_LINK_TREE_STEP | ztFEATURE_OWN_TEMPS_FOR_COPIES;
    words[ztOPTION_FOLD_LTC] = 1;
    words[ztOPTION_INLINE_LEVEL] = 2;
    words[ztOPTION_INLINE_FORMAT_CONVERSION] = 1;
    words[ztOPTION_TESS_LEVEL] = ztOPTION_TESS_LEVEL_UNSET;
    words[ztOPTION_DUAL16_MODE] = 1;
    words[ztOPTION_DUAL16_WINDOW + 1] = INT32_MAX;
    words[ztOPTION_DUAL16_HIGHP] = 7; /* texture coordinates, reciprocals and fractions */
    words[ztOPTION_NURCG_LEVEL] = ztNURCG_NUR;
    words[ztOPTION_NURCG_LEVEL_FROM_ENV] = ztNURCG_NUR;
    words[ztOPTION_NURCG_WINDOW + 1] = INT32_MAX;
    words[ztOPTION_CL_LOCAL_ADDRESS_SPACE] = 1;
    words[ztOPTION_CL_OPENCV] = 1;
    words[ztOPTION_CL_HAS_LONG] = 1;
    words[ztOPTION_CL_USE_NEG] = 1;
    words[ztOPTION_CL_IMAGE_QUERY_INTRINSIC] = 1;
    words[ztOPTION_CL_HALF_AS_FLOAT] = 1;
    words[ztOPTION_APP_PATCH] = 1;
    words[ztOPTION_APP_PATCH_WINDOW + 1] = INT32_MAX;
    words[ztOPTION_CL_NURCG] = 1;
    words[ztOPTION_PACK_REGISTERS] = 1;
    words[ztOPTION_LIB_SHADER_FILE] = ztLIB_FILE_READ_WRITE;
    return record;
}

constexpr ztOPTIMIZER_OPTION kDefaultOptions = makeDefaults();

static constinit ztOPTIMIZER_OPTION options = kDefaultOptions;
static std::atomic<bool> isParsed;

/* The first compiles of a process may run at once. */
void ztGetOptionFromEnv(ztOPTIMIZER_OPTION* record) {
    if (!record) return;
    static pthread_mutex_t parsing = PTHREAD_MUTEX_INITIALIZER;
    if (isParsed.load(std::memory_order_acquire)) return;
    pthread_mutex_lock(&parsing);
    if (!isParsed.load(std::memory_order_relaxed)) {
        char* text = nullptr;
        (void)ztoOS_GetEnv(nullptr, "KD_OPTION", &text);
        parseOptions(*record, text);
        isParsed.store(true, std::memory_order_release);
    }
    pthread_mutex_unlock(&parsing);
}

uint32_t* ztGetOptimizerOption(void) {
    ztGetOptionFromEnv(&options);
    return options.words;
}

uint32_t* ztGetOptimizerOptionVariable(void) {
    return options.words;
}

/* Links with the same flags run side by side, and then write nothing. */
static void setWord(uint32_t word, uint32_t value) {
    if (options.words[word] != value) options.words[word] = value;
}

/* The way that code takes from this link on. ztGetNURCGLevel() is asked all over the compiler,
 * mostly where nobody has the link's flags. So the record keeps the level until the next link.
 *
 * A forced level holds on every chip; one that is not forced gives way to the full linker, where
 * the chip has it. `-NURCG:` in the environment forces a level too.
 *
 *     flag of the link         level                 forced
 *     ztLINK_LEGACY_CODEGEN    ztNURCG_LEGACY        from now on
 *     ztLINK_NUR_CODEGEN       ztNURCG_NUR           as before
 *     neither                  the environment's     as before, but no more where that level is
 *                                                    ztNURCG_NUR, the default
 *
 * So a link can depend on those before it. On a chip with the full linker, one after the other:
 *
 *     ztLINK_NUR_CODEGEN       the full linker
 *     ztLINK_LEGACY_CODEGEN    ztNURCG_LEGACY
 *     ztLINK_NUR_CODEGEN       ztNURCG_NUR, as the link before has forced its level
 *     neither                  the full linker
 */
static void setCodegenLevel(const uint32_t* words, uint32_t linkFlags) {
    if (linkFlags & ztLINK_LEGACY_CODEGEN) {
        setWord(ztOPTION_NURCG_LEVEL, ztNURCG_LEGACY);
        setWord(ztOPTION_NURCG_FORCED, 1);
    } else if (linkFlags & ztLINK_NUR_CODEGEN) {
        setWord(ztOPTION_NURCG_LEVEL, ztNURCG_NUR);
    } else {
        setWord(ztOPTION_NURCG_LEVEL, words[ztOPTION_NURCG_LEVEL_FROM_ENV]);
        if (words[ztOPTION_NURCG_LEVEL] == ztNURCG_NUR) setWord(ztOPTION_NURCG_FORCED, 0);
    }
}

void ztSetOptimizerOption(uint32_t linkFlags) {
    /* Before the parse, so that the environment has the last word when this call is the first. */
    if (linkFlags & ztLINK_RESET_INLINE_LEVEL) setWord(ztOPTION_INLINE_LEVEL, 2);
    const uint32_t* words = ztGetOptimizerOption();

    uint32_t flags = linkFlags & ztLINK_OPTIMIZE ? ztOPTIMIZE_DEFAULT : 0;
    if (!(linkFlags & ztLINK_FOLD_LTC)) flags &= ~ztOPTIMIZE_FOLD_LTC;
    if (words[ztOPTION_CODE_PATCH]) flags |= ztOPTIMIZE_CODE_PATCH;
    if (linkFlags & ztLINK_CL_LIBRARY) flags |= ztOPTIMIZE_CL_LIBRARY;
    if (linkFlags & ztLINK_KEEP_OUTPUTS) flags |= ztOPTIMIZE_KEEP_OUTPUTS;
    if (linkFlags & ztLINK_REDUCED_OPTIMIZE) flags |= ztOPTIMIZE_REDUCED;
    setWord(ztOPTION_OPTIMIZER_FLAGS, flags);
    setCodegenLevel(words, linkFlags);
}

void ztOPT_SetFeature(uint32_t bits) {
    ztGetOptimizerOption()[ztOPTION_FEATURES] |= bits;
}

void ztOPT_ResetFeature(uint32_t bits) {
    ztGetOptimizerOption()[ztOPTION_FEATURES] &= ~bits;
}

uint32_t ztGetNURCGLevel(uint32_t hasFullLinker) {
    const uint32_t* words = ztGetOptimizerOption();
    if (hasFullLinker && !words[ztOPTION_NURCG_FORCED]) return ztNURCG_FULL_LINKER;
    return words[ztOPTION_NURCG_LEVEL];
}

uint32_t ztUseFullNewLinker(uint32_t hasFullLinker) {
    return ztGetNURCGLevel(hasFullLinker) == ztNURCG_FULL_LINKER;
}

uint32_t ztGetDual16Mode(uint32_t hasFullLinker) {
    const uint32_t* words = ztGetOptimizerOption();
    constexpr uint32_t kByShader = 2;
    if (!words[ztOPTION_DUAL16_GIVEN] && ztUseFullNewLinker(hasFullLinker)) return kByShader;
    return words[ztOPTION_DUAL16_MODE];
}
