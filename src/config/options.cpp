/* The process-wide option record, and the levels and modes that follow from it. */
#include "tzc/options.h"

#include <pthread.h>

#include <atomic>

#include "config/gates.h"
#include "config/link_options.h"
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

/* Threads that read a word meanwhile find it as it was. */
static void setWord(uint32_t word, uint32_t value) {
    if (options.words[word] != value) options.words[word] = value;
}

/* The way that code takes. A forced level holds on every chip; one that is not forced gives way to
 * the full linker, where the chip has it. `-NURCG:` in the environment forces a level too.
 *
 *     flag of the link         level                 forced
 *     ztLINK_LEGACY_CODEGEN    ztNURCG_LEGACY        yes
 *     ztLINK_NUR_CODEGEN       ztNURCG_NUR           as in the record
 *     neither                  the environment's     as in the record, but not where that level is
 *                                                    ztNURCG_NUR, the default
 */
static void chooseLevel(const uint32_t* words, uint32_t linkFlags, tzc::LinkWords& chosen) {
    chosen.isForced = words[ztOPTION_NURCG_FORCED];
    if (linkFlags & ztLINK_LEGACY_CODEGEN) {
        chosen.level = ztNURCG_LEGACY;
        chosen.isForced = 1;
    } else if (linkFlags & ztLINK_NUR_CODEGEN) {
        chosen.level = ztNURCG_NUR;
    } else {
        chosen.level = words[ztOPTION_NURCG_LEVEL_FROM_ENV];
        if (chosen.level == ztNURCG_NUR) chosen.isForced = 0;
    }
}

tzc::LinkWords tzc::linkWords(uint32_t linkFlags) {
    /* Before the parse, so that the environment has the last word when this call is the first. */
    if (linkFlags & ztLINK_RESET_INLINE_LEVEL) setWord(ztOPTION_INLINE_LEVEL, 2);
    const uint32_t* words = ztGetOptimizerOption();

    uint32_t flags = linkFlags & ztLINK_OPTIMIZE ? ztOPTIMIZE_DEFAULT : 0;
    if (!(linkFlags & ztLINK_FOLD_LTC)) flags &= ~ztOPTIMIZE_FOLD_LTC;
    if (words[ztOPTION_CODE_PATCH]) flags |= ztOPTIMIZE_CODE_PATCH;
    if (linkFlags & ztLINK_CL_LIBRARY) flags |= ztOPTIMIZE_CL_LIBRARY;
    if (linkFlags & ztLINK_KEEP_OUTPUTS) flags |= ztOPTIMIZE_KEEP_OUTPUTS;
    if (linkFlags & ztLINK_REDUCED_OPTIMIZE) flags |= ztOPTIMIZE_REDUCED;
    tzc::LinkWords chosen{.optimizerFlags = flags};
    chooseLevel(words, linkFlags, chosen);
    return chosen;
}

void ztSetOptimizerOption(uint32_t linkFlags) {
    const tzc::LinkWords chosen = tzc::linkWords(linkFlags);
    setWord(ztOPTION_OPTIMIZER_FLAGS, chosen.optimizerFlags);
    setWord(ztOPTION_NURCG_LEVEL, chosen.level);
    setWord(ztOPTION_NURCG_FORCED, chosen.isForced);
}

static constinit thread_local const tzc::LinkWords* wordsOfThisLink;

tzc::LinkOptions::LinkOptions(const LinkWords& words) : words_(words), outer_(wordsOfThisLink) {
    wordsOfThisLink = &words_;
}
tzc::LinkOptions::~LinkOptions() {
    wordsOfThisLink = outer_;
}

tzc::LinkWords tzc::linkWords() {
    if (wordsOfThisLink) return *wordsOfThisLink;
    const uint32_t* words = ztGetOptimizerOption();
    return {words[ztOPTION_OPTIMIZER_FLAGS], words[ztOPTION_NURCG_LEVEL],
            words[ztOPTION_NURCG_FORCED]};
}

void ztOPT_SetFeature(uint32_t bits) {
    ztGetOptimizerOption()[ztOPTION_FEATURES] |= bits;
}

void ztOPT_ResetFeature(uint32_t bits) {
    ztGetOptimizerOption()[ztOPTION_FEATURES] &= ~bits;
}

uint32_t ztGetNURCGLevel(uint32_t hasFullLinker) {
    const tzc::LinkWords words = tzc::linkWords();
    return hasFullLinker && !words.isForced ? uint32_t{ztNURCG_FULL_LINKER} : words.level;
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
