/* Reads KD_OPTION: every key is looked up anywhere in the text, and its items follow it. Where a
 * key stands twice, the first counts; of -D and -U all do. */
#include "config/option_parser.h"

#include <algorithm>

#include "config/option_files.h"
#include "hep.h"
#include "tzc/dumper.h"

/* ---------------------------------------------------------------- keys, items, numbers */

static bool startsWith(const char* text, const char* start) {
    return std::strncmp(text, start, std::strlen(start)) == 0;
}

/* The place after the key, or null. The colon that ends a key is left for the list of items. */
static const char* findKey(const char* text, const char* key) {
    const char* found = std::strstr(text, key);
    if (!found) return nullptr;
    const char* after = found + std::strlen(key);
    return after[-1] == ':' ? after - 1 : after;
}

/* From here to the next blank. */
static int wordLength(const char* at) {
    return static_cast<int>(std::strcspn(at, " "));
}

/* Of the word, or what is left of it. */
static void complain(const char* at) {
    tzcERR_ReportError(
        __FILE_NAME__, __LINE__, static_cast<uint32_t>(ztSTATUS_INVALID_ARGUMENT),
        "KD_OPTION has '%.*s', which is no setting or has a value that it cannot have",
        wordLength(at), at);
}

/* Behind a single value its word must end. */
static void checkWordEnd(const char* at) {
    if (wordLength(at)) complain(at);
}

/* Of a letter, whatever the locale. */
static char lowerCase(char letter) {
    return static_cast<char>(letter | ('a' - 'A'));
}

/* "T3,7", a window of shaders; "L1,50,80", the load balance of one. */
static bool isWindow(const char* item) {
    return lowerCase(*item) == 't';
}
static bool isLoadBalance(const char* item) {
    return lowerCase(*item) == 'l';
}

/* Behind an item its word ends, or the next one begins. */
static bool isItemsEnd(const char* at) {
    return *at == ':' || !wordLength(at);
}

/* Calls readItem for each item of a list. It returns the place behind the item, or null for what it
 * cannot read. */
template <class ReadItem>
static void forEachItem(const char* at, ReadItem readItem) {
    while (at && *at == ':') {
        const char* item = at + 1;
        at = readItem(item);
        if (!(at && isItemsEnd(at)) && wordLength(item)) return complain(item);
    }
}

/* Reads a number and moves behind it; false, and no move, when there is none. */
static bool readNumber(const char*& at, int32_t& value) {
    if (ztoOS_StrToInt(at, &value) < 0) return false;
    at += std::strspn(at, " \t");
    at += std::strspn(at, "+-");
    const bool isHex = at[0] == '0' && lowerCase(at[1]) == 'x';
    at += isHex ? 2 + std::strspn(at + 2, "0123456789abcdefABCDEF") : std::strspn(at, "0123456789");
    return true;
}

/* Reads a comma and the number behind it. */
static bool readNextNumber(const char*& at, int32_t& value) {
    const char* next = at + 1;
    if (*at != ',' || !readNumber(next, value)) return false;
    at = next;
    return true;
}

/* "T3,7" is the window 3 to 7 and "T-3,7" all but it; one number stands for both. A window is the
 * last item of its list: returns the end of the word, or null when there is no number. */
static const char* readWindow(const char* at, uint32_t* window) {
    const bool excludes = *++at == '-';
    if (excludes) at++;
    int32_t low, high;
    if (!readNumber(at, low) || low < 0) return nullptr;
    if (!readNextNumber(at, high)) high = low;
    if (excludes) low = std::max(low, 1); /* the first id: a 0 would lose the sign */
    window[0] = excludes ? 0u - low : low;
    window[1] = excludes ? 0u - high : high;
    return at + wordLength(at);
}

/* ---------------------------------------------------------------- keys that hold one number */

struct NumberKey {
    const char* key;
    uint32_t word;
    int32_t max;
};

static constexpr NumberKey kNumberKeys[] = {
    {"-LTC:", ztOPTION_FOLD_LTC, 1},
    {"-DEBUG:", ztOPTION_DEBUG_LEVEL, ztDEBUG_UNOPTIMIZED},
    {"-INLINER:", ztOPTION_INLINER, INT32_MAX},
    {"-INLINELEVEL:", ztOPTION_INLINE_LEVEL, INT32_MAX},
    {"-INLINEDEPTHCOMP:", ztOPTION_INLINE_DEPTH_COMPARE, INT32_MAX},
    {"-INLINEFORMATCONV:", ztOPTION_INLINE_FORMAT_CONVERSION, INT32_MAX},
    {"-TESSLEVEL:", ztOPTION_TESS_LEVEL, INT32_MAX},
    {"-UPLOADUBO:", ztOPTION_UPLOAD_UBO, 1},
    {"-OCLPACKEDBASICTYPE:", ztOPTION_CL_PACKED_BASIC_TYPE, 1},
    {"-OCLOCVLOCALADDRESSSPACE:", ztOPTION_CL_LOCAL_ADDRESS_SPACE, 1},
    {"-OCLOPENCV:", ztOPTION_CL_OPENCV, 1},
    {"-OCLHASLONG:", ztOPTION_CL_HAS_LONG, 1},
    {"-OCLINT64INVIR:", ztOPTION_CL_INT64_IN_NUR, 1},
    {"-OCLUNIFORMFORCONSTANT:", ztOPTION_CL_UNIFORM_FOR_CONSTANT, 1},
    {"-PACKREG:", ztOPTION_PACK_REGISTERS, 1},
    {"-LIBSHADERFILE:", ztOPTION_LIB_SHADER_FILE, ztLIB_FILE_WRITE},
    {"-OCLUSENEG:", ztOPTION_CL_USE_NEG, 1},
    {"-OCLUSEIMG_INTRINSIC_QUERY:", ztOPTION_CL_IMAGE_QUERY_INTRINSIC, 1},
    {"-OCLPASS_KERNEL_STRUCT_ARG_BY_VALUE:", ztOPTION_CL_STRUCT_ARG_BY_VALUE, 1},
    {"-OCLTREAT_HALF_AS_FLOAT:", ztOPTION_CL_HALF_AS_FLOAT, 1},
    {"-CREATEDEFAULTUBO:", ztOPTION_CREATE_DEFAULT_UBO, 1},
};

/* False when the key is not there, or has no number from 0 to `max`, which is reported. */
static bool readKeyNumber(const char* text, const char* key, int32_t max, int32_t& value) {
    const char* at = findKey(text, key);
    if (!at) return false;
    ++at; /* the colon, which each of these keys ends with */
    if (!readNumber(at, value) || value < 0 || value > max) {
        complain(std::strstr(text, key));
        return false;
    }
    checkWordEnd(at);
    return true;
}

static void readNumberKeys(uint32_t* words, const char* text) {
    int32_t value;
    for (const NumberKey& row : kNumberKeys)
        if (readKeyNumber(text, row.key, row.max, value)) words[row.word] = value;

    if (readKeyNumber(text, "-HMST:", INT32_MAX, value))
        words[ztOPTION_HASH_HISTOGRAM_SIZE] = value;
    if (readKeyNumber(text, "-HPDUAL16:", INT32_MAX, value)) {
        words[ztOPTION_DUAL16_HIGHP] = value;
        words[ztOPTION_DUAL16_HIGHP_GIVEN] = 1;
    }
}

/* ---------------------------------------------------------------- lists of switches */

/* An item that turns words on; word 0 ends the row. Longer names stand before their beginnings. */
struct SwitchItem {
    const char* name;
    uint8_t words[8];
};

static constexpr SwitchItem kDumpItems[] = {
    {"SRCLOC", {ztOPTION_DUMP_SOURCE_LOCATION}},
    {"SRC", {ztOPTION_DUMP_SOURCE}},
    {"FE", {ztOPTION_DUMP_SOURCE, ztOPTION_DUMP_LOG}},
    {"PPEDSTR2FILE", {ztOPTION_DUMP_PREPROCESSED}},
    {"IR", {ztOPTION_DUMP_FINAL_IR}},
    {"CGV", {ztOPTION_DUMP_CODEGEN_VERBOSE}},
    {"LOG", {ztOPTION_DUMP_LOG}},
    {"BIN2FILE", {ztOPTION_DUMP_BINARY_TO_FILE}},
    {"HTP", {ztOPTION_DUMP_HASH_TABLES}},
    {"ALL", {ztOPTION_DUMP_SOURCE, ztOPTION_DUMP_FINAL_IR, ztOPTION_DUMP_LOG, ztOPTION_DUMP_ALL}},
    {"UNIFORM", {ztOPTION_DUMP_UNIFORM}},
    {"LIB", {ztOPTION_DUMP_LIBRARY}},
};

static constexpr SwitchItem kSplitVecItems[] = {
    {"MULLO", {ztOPTION_CODE_PATCH, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_MULLO}},
    {"MUL", {ztOPTION_CODE_PATCH, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_MUL}},
    {"DP3", {ztOPTION_CODE_PATCH, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_DP3}},
    {"DP4", {ztOPTION_CODE_PATCH, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_DP4}},
    {"ALL",
     {ztOPTION_CODE_PATCH, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_MUL, ztOPTION_SPLIT_VEC_MULLO,
      ztOPTION_SPLIT_VEC_DP3, ztOPTION_SPLIT_VEC_DP4}},
};

static constexpr SwitchItem kInsertNopItems[] = {
    {"MULLO", {ztOPTION_CODE_PATCH, ztOPTION_INSERT_NOP, ztOPTION_INSERT_NOP_MULLO}},
    {"MUL", {ztOPTION_CODE_PATCH, ztOPTION_INSERT_NOP, ztOPTION_INSERT_NOP_MUL}},
    {"DP3", {ztOPTION_CODE_PATCH, ztOPTION_INSERT_NOP, ztOPTION_INSERT_NOP_DP3}},
    {"DP4", {ztOPTION_CODE_PATCH, ztOPTION_INSERT_NOP, ztOPTION_INSERT_NOP_DP4}},
    {"SEENTEXLD", {ztOPTION_INSERT_NOP_SEEN_TEXLD}},
    {"ALL",
     {ztOPTION_CODE_PATCH, ztOPTION_INSERT_NOP, ztOPTION_INSERT_NOP_MUL, ztOPTION_INSERT_NOP_MULLO,
      ztOPTION_INSERT_NOP_DP3, ztOPTION_INSERT_NOP_DP4}},
};

/* Returns the place after the item, or null when it is none of these. */
template <size_t N>
static const char* readSwitch(uint32_t* words, const SwitchItem (&items)[N], const char* at) {
    for (const SwitchItem& item : items) {
        if (!startsWith(at, item.name)) continue;
        for (const uint8_t* word = item.words; *word; word++) words[*word] = 1;
        return at + std::strlen(item.name);
    }
    return nullptr;
}

static void readSwitchKeys(uint32_t* words, const char* text) {
    forEachItem(findKey(text, "-DUMP"), [&](const char* at) -> const char* {
        if (isWindow(at)) return readWindow(at, words + ztOPTION_DUMP_WINDOW);
        if (startsWith(at, "RENUM:0") || startsWith(at, "RENUM:1")) {
            words[ztOPTION_DUMP_RENUMBER] = at[6] - '0';
            return at + 7;
        }
        return readSwitch(words, kDumpItems, at);
    });
    forEachItem(findKey(text, "-SPLITVEC"),
                [&](const char* at) { return readSwitch(words, kSplitVecItems, at); });
    forEachItem(findKey(text, "-INSERTNOP"),
                [&](const char* at) { return readSwitch(words, kInsertNopItems, at); });

    if (findKey(text, "-SPLITMAD")) words[ztOPTION_CODE_PATCH] = words[ztOPTION_SPLIT_MAD] = 1;
    if (findKey(text, "-NOIMM")) words[ztOPTION_NO_IMMEDIATE] = 1;
    if (findKey(text, "-FORCEIMM")) words[ztOPTION_FORCE_IMMEDIATE] = 1;
}

/* ---------------------------------------------------------------- keys with a form of their own */

/* Returns the place after the digit, or null when it is none up to `max`. */
static const char* readDigit(const char* at, char max, uint32_t& digit) {
    if (*at < '0' || *at > max) return nullptr;
    digit = *at - '0';
    return at + 1;
}

/* Digits, or a window. */
static void readDigitsAndWindow(const char* text, const char* key, char max, uint32_t& digit,
                                uint32_t* window) {
    forEachItem(findKey(text, key), [&](const char* at) -> const char* {
        if (isWindow(at)) return readWindow(at, window);
        return readDigit(at, max, digit);
    });
}

static void readPatchTexld(uint32_t* words, const char* text) {
    static constexpr char kKey[] = "-PATCH_TEXLD:";
    const char* key = std::strstr(text, kKey);
    if (!key) return;
    const char* at = key + std::strlen(kKey);
    int32_t interval, repeats = 1;
    if (!readNumber(at, interval) || interval <= 0) return complain(key);
    if (*at == ':' && (!readNumber(++at, repeats) || repeats <= 0)) {
        complain(key);
        repeats = 1;
    } else {
        checkWordEnd(at);
    }
    words[ztOPTION_PATCH_TEXLD_INTERVAL] = interval;
    words[ztOPTION_PATCH_TEXLD_REPEATS] = repeats;
    words[ztOPTION_CODE_PATCH] = 1;
}

/* The last item of its list, as a window is. */
static const char* readLoadBalance(const char* at, uint32_t* words) {
    int32_t id, min, max;
    if (!readNumber(++at, id) || !readNextNumber(at, min) || !readNextNumber(at, max) ||
        (id <= 0 && id != -1) || min < 0 || max <= 0)
        return nullptr;
    words[ztOPTION_LOAD_BALANCE_SHADER] = id;
    words[ztOPTION_LOAD_BALANCE_MIN] = min;
    words[ztOPTION_LOAD_BALANCE_MAX] = max;
    return at + wordLength(at);
}

static void readPackVarying(uint32_t* words, const char* text) {
    forEachItem(findKey(text, "-PACKVARYING"), [&](const char* at) -> const char* {
        if (isWindow(at)) return readWindow(at, words + ztOPTION_PACK_VARYING_WINDOW);
        if (isLoadBalance(at)) return readLoadBalance(at, words);
        return readDigit(at, '2', words[ztOPTION_PACK_VARYING]);
    });
}

static void readFeatures(uint32_t* words, const char* text) {
    forEachItem(findKey(text, "-F:"), [&](const char* at) -> const char* {
        int32_t mask, on;
        if (!readNumber(at, mask) || mask == 0 || !readNextNumber(at, on) || on < 0 || on > 1)
            return nullptr;
        uint32_t& features = words[ztOPTION_FEATURES];
        features = on ? features | mask : features & ~mask;
        return at;
    });
}

static void readDual16(uint32_t* words, const char* text) {
    forEachItem(findKey(text, "-DUAL16:"), [&](const char* at) -> const char* {
        if (isWindow(at)) return readWindow(at, words + ztOPTION_DUAL16_WINDOW);
        const char* after = at;
        int32_t mode;
        if (!readNumber(after, mode) || mode < 0) return nullptr;
        words[ztOPTION_DUAL16_GIVEN] = 1;
        words[ztOPTION_DUAL16_MODE] = mode;
        return after;
    });
}

static void readNurCodegen(uint32_t* words, const char* text) {
    if (findKey(text, "-NURCG:")) words[ztOPTION_NURCG_FORCED] = 1;
    readDigitsAndWindow(text, "-NURCG:", '2', words[ztOPTION_NURCG_LEVEL],
                        words + ztOPTION_NURCG_WINDOW);
    readDigitsAndWindow(text, "-CLNURCG:", '1', words[ztOPTION_CL_NURCG],
                        words + ztOPTION_NURCG_WINDOW);
}

/* A name that stands for a number. */
struct NamedValue {
    const char* name;
    uint32_t value;
};

static constexpr NamedValue kClFpCaps[] = {
    {"FASTRELAXEDMATH", ztCL_FP_FAST_RELAXED_MATH},
    {"NOFASTRELAXEDMATH", ztCL_FP_NO_FAST_RELAXED_MATH},
    {"FINITEMATHONLY", ztCL_FP_FINITE_MATH_ONLY},
    {"RTNE", ztCL_FP_RTNE},
    {"RTZ", ztCL_FP_RTZ},
};

static constexpr NamedValue kPrecisions[] = {{"highp", 3}, {"mediump", 2}, {"lowp", 1}};

template <size_t N>
static const NamedValue* findValue(const NamedValue (&values)[N], const char* at) {
    for (const NamedValue& value : values)
        if (startsWith(at, value.name)) return &value;
    return nullptr;
}

static void readNamedValues(uint32_t* words, const char* text) {
    forEachItem(findKey(text, "-OCLFPCAPS:"), [&](const char* at) -> const char* {
        const NamedValue* cap = findValue(kClFpCaps, at);
        if (!cap) return nullptr;
        words[ztOPTION_CL_FP_CAPS] |= cap->value;
        return at + std::strlen(cap->name);
    });
    static constexpr char kPrecisionKey[] = "-FRAGMENT_FP_PRECISION:";
    if (const char* at = findKey(text, kPrecisionKey)) {
        const NamedValue* precision = findValue(kPrecisions, at + 1);
        if (!precision) return complain(std::strstr(text, kPrecisionKey));
        words[ztOPTION_FRAGMENT_FP_PRECISION] = precision->value;
        checkWordEnd(at + 1 + std::strlen(precision->name));
    }
}

/* ---------------------------------------------------------------- what there is */

static constexpr size_t kValuesSize = 128;

template <size_t N>
static void listSwitches(const SwitchItem (&items)[N], char (&text)[kValuesSize]) {
    uint32_t length = 0;
    for (const SwitchItem& item : items)
        (void)ztoOS_PrintStrSafe(text, sizeof text, &length, length ? ", %s" : "%s", item.name);
}

void listOptionKeys(void (*visit)(void* context, const char* key, const char* values),
                    void* context) {
    static constexpr struct {
        const char* key;
        const char* values;
    } kOthers[] = {
        {"-SPLITMAD", ""},
        {"-NOIMM", ""},
        {"-FORCEIMM", ""},
        {"-HMST:", "a number"},
        {"-HPDUAL16:", "a number"},
        {"-PATCH_TEXLD:", "interval:repeats"},
        {"-PACKVARYING:", "0 to 2, T3,7, Lshader,least,most"},
        {"-F:", "mask,0 or mask,1"},
        {"-DUAL16:", "a mode, T3,7"},
        {"-NURCG:", "0 to 2, T3,7"},
        {"-CLNURCG:", "0 or 1, T3,7"},
        {"-PATCH:", "0 or 1, T3,7"},
        {"-OCLFPCAPS:", "FASTRELAXEDMATH, NOFASTRELAXEDMATH, FINITEMATHONLY, RTNE, RTZ"},
        {"-FRAGMENT_FP_PRECISION:", "highp, mediump, lowp"},
        {"-FORCEINLINE:", "functions, with commas"},
        {"-NOTINLINE:", "functions, with commas"},
        {"-LOG:", "a file"},
        {"-SHADER:", "shader,file"},
    };
    char values[kValuesSize];
    listSwitches(kDumpItems, values);
    visit(context, "-DUMP:", values);
    listSwitches(kSplitVecItems, values);
    visit(context, "-SPLITVEC:", values);
    listSwitches(kInsertNopItems, values);
    visit(context, "-INSERTNOP:", values);
    for (const NumberKey& row : kNumberKeys) {
        uint32_t length = 0;
        if (row.max == INT32_MAX)
            (void)ztoOS_PrintStrSafe(values, sizeof values, &length, "a number");
        else
            (void)ztoOS_PrintStrSafe(values, sizeof values, &length, "0 to %d", row.max);
        visit(context, row.key, values);
    }
    for (const auto& [key, text] : kOthers) visit(context, key, text);
}

/* A word may also define a name for the sources, as "-DNAME=1" and "-UNAME" do. A colon in the
 * value is part of it. */
static void checkKey(const char* word) {
    struct Search {
        const char* word;
        size_t length;
        bool isFound;
        bool isWhole; /* with its colon, if it has one */
    } search = {word, std::strcspn(word, ": "), false, false};
    listOptionKeys(
        [](void* context, const char* key, const char*) {
            auto* wanted = static_cast<Search*>(context);
            const size_t length = wanted->length;
            if (std::strcspn(key, ":") != length || std::strncmp(key, wanted->word, length) != 0)
                return;
            wanted->isFound = true;
            wanted->isWhole = (key[length] == ':') == (wanted->word[length] == ':');
        },
        &search);
    const bool defines =
        (word[1] == 'D' || word[1] == 'U') && word[std::strcspn(word, ":= ")] != ':';
    if (search.isFound ? !search.isWhole : !defines) complain(word);
}

static void checkWords(const char* text) {
    bool isName = false; /* as in "-D NAME" */
    for (const char* at = text; *at; at += wordLength(at)) {
        at += std::strspn(at, " ");
        if (*at == '-')
            checkKey(at);
        else if (*at && !isName)
            complain(at);
        isName = wordLength(at) == 2 && (startsWith(at, "-D") || startsWith(at, "-U"));
    }
}

/* ---------------------------------------------------------------- the whole text */

void parseOptions(ztOPTIMIZER_OPTION& record, const char* text) {
    uint32_t* words = record.words;
    if (text) {
        readSwitchKeys(words, text);
        readNumberKeys(words, text);
        readPatchTexld(words, text);
        readPackVarying(words, text);
        readFeatures(words, text);
        readDual16(words, text);
        readNurCodegen(words, text);
        readDigitsAndWindow(text, "-PATCH:", '1', words[ztOPTION_APP_PATCH],
                            words + ztOPTION_APP_PATCH_WINDOW);
        readNamedValues(words, text);
        readOptionNames(words, text);
        readShaderFiles(words, text);
        checkWords(text);
    }
    words[ztOPTION_NURCG_LEVEL_FROM_ENV] = words[ztOPTION_NURCG_LEVEL];
}
