/*
 * Turns the text of TZC_OPTION into changes of the option records. A name found in the text picks
 * the records, and acceptItem takes the items behind it one at a time, storing each value as it
 * reads it. A separate walk over the words runs the same acceptItem on a scratch set, only to
 * report what does not parse, and a hash kept between calls stops repeated reports. The
 * optimisation level is read on its own, because the defaults depend on it and must be in place
 * before the text is applied.
 */
#include "pass/options/parse.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "hep.h"
#include "pass/option_steps.h"
#include "pass/options/table.h"
#include "support/numeric.h"
#include "support/refuse.h"

using namespace tzc;

namespace {

// Moves behind `word` when the text starts with it.
bool accept(const char*& text, const char* word) {
    const size_t length = std::strlen(word);
    if (std::strncmp(text, word, length) != 0) return false;
    text += length;
    return true;
}

bool acceptOnOff(const char*& text, uint32_t* value) {
    if (accept(text, "on")) {
        *value = 1;
    } else if (accept(text, "off")) {
        *value = 0;
    } else {
        return false;
    }
    return true;
}

// One item without its leading colon. What is no number counts as 0, and clears `isSound`.
bool acceptItem(const char*& text, const OptionKind& kind, TZC_PASS_OPTIONS* record,
                bool& isSound) {
    if (kind.hasSwitch && acceptOnOff(text, &record->on)) return true;
    for (const OptionField& field : kind.fields) {
        // The key includes its colon, so it matches whole or not at all. In "tof:32:fuf:8" the key
        // takes "tof:", the value has length 2, and the text is left at the colon before "fuf".
        if (!accept(text, field.key)) continue;
        uint32_t value;
        if (field.value == OPTION_ON_OFF) {
            if (!acceptOnOff(text, &value)) return false;
        } else {
            const uint32_t length = tzcOPTN_GetValueLength(text);
            value = tzcStrToUint32(text, length);
            // A result of 0 is believed only when it is spelled with 0 and x alone: "0" spans 1 of
            // 1, "none" 0 of 4.
            if (!value && (!length || std::strspn(text, "0x") < length)) isSound = false;
            text += length;
        }
        field.store(record, value);
        return true;
    }
    return false;
}

}  // namespace

// Stops at the first thing that is no item of this kind.
void tzc::parseOptions(const char* items, TZC_OPTIONS* options, TZC_OPTION_KIND kind,
                       uint32_t instance) {
    TZC_PASS_OPTIONS* record = tzcOPTN_GetPassOptions(options, kind, instance);
    bool isSound;
    while (*items == ':' && acceptItem(++items, optionKind(kind), record, isSound)) {
    }
    // This waits until all items are taken, so a forced level switches the inliner on even if the
    // text also says ":off".
    if (kind == TZC_OPTION_IL) {
        options->il.level = std::min<uint32_t>(options->il.level, TZC_IL_LEVEL_UNLIMITED);
        if (options->il.level == TZC_IL_LEVEL_FORCED) options->il.on = 1;
    }
}

uint32_t tzcOPTN_GetValueLength(const char* text) {
    return static_cast<uint32_t>(std::strcspn(text, ": "));
}

void tzcOPTN_ParseOptionString(const char* text, TZC_OPTIONS* options) {
    // The order of the table decides, not that of the text: "-CPP0:off -CPP:on" first switches
    // both records on, then the first one off.
    for (const OptionName& name : kOptionNames) {
        const char* found = std::strstr(text, name.name);
        if (!found) continue;
        // A name may end in a colon, so that "-CPP:" is not found in "-CPP1:". That colon belongs
        // to the first item.
        const char* items = found + std::strcspn(name.name, ":");
        for (uint32_t i = 0; i < name.instanceCount; i++) {
            parseOptions(items, options, name.kind, name.firstInstance + i);
        }
    }
}

namespace {

const OptionName* nameOfWord(const char* word) {
    const size_t length = std::strcspn(word, ": ");
    // The colon of a table name is left out of the comparison, so "-CPP:" matches the word
    // "-CPP:off", while "-CPP1" differs in length.
    const auto isIts = [&](const OptionName& name) {
        return std::strcspn(name.name, ":") == length && std::strncmp(name.name, word, length) == 0;
    };
    const auto found = std::ranges::find_if(kOptionNames, isIts);
    return found == kOptionNames.end() ? nullptr : &*found;
}

// Whether each item of "-LOOP:off:tof:32" is one.
bool makesSense(const char* word) {
    // The level has no row in kOptionNames, so it is let through here.
    if (std::strncmp(word, "-O:", 3) == 0) return word[3] >= '0' && word[3] <= '9';
    const OptionName* name = nameOfWord(word);
    if (!name) return false;
    // Takes the values in place of the caller's options; nothing reads them back.
    TZC_OPTIONS scratch;
    TZC_PASS_OPTIONS* record = tzcOPTN_GetPassOptions(&scratch, name->kind, name->firstInstance);
    const char* at = word + std::strcspn(word, ": ");
    bool isSound = true;
    while (*at == ':' && acceptItem(++at, optionKind(name->kind), record, isSound)) {
    }
    return isSound && (!*at || *at == ' ');
}

// Every compile reads the text, and one line is enough.
bool isNew(const char* text) {
    // Only the last text is remembered, so two texts in turn are checked each time. The hash of
    // "a" is 1 * 31 + 97 = 128.
    static std::atomic<uint32_t> last;
    uint32_t hash = 1;
    for (const char* at = text; *at; ++at) hash = hash * 31 + static_cast<uint8_t>(*at);
    return last.exchange(hash, std::memory_order_relaxed) != hash;
}

void checkWords(const char* text) {
    for (const char* at = text; *at; at += std::strcspn(at, " ")) {
        at += std::strspn(at, " ");
        if (!*at || makesSense(at)) continue;
        (void)TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                         "TZC_OPTION has '%.*s', which is no setting of a pass",
                         static_cast<int>(std::strcspn(at, " ")), at);
    }
}

}  // namespace

void tzcOPTN_ParseEnvOptions(TZC_OPTIONS* options) {
    char* text = nullptr;
    (void)ztoOS_GetEnv(nullptr, "TZC_OPTION", &text);
    if (!text) return;
    if (isNew(text)) checkWords(text);
    tzcOPTN_ParseOptionString(text, options);
}

// Reads the text for itself, since tzcOPTN_InitializeOptions needs the level before
// tzcOPTN_ParseEnvOptions runs.
void tzcOPTN_GetOptLevel(int32_t* level) {
    *level = 2;
    char* text = nullptr;
    (void)ztoOS_GetEnv(nullptr, "TZC_OPTION", &text);
    const char* name = text ? std::strstr(text, "-O:") : nullptr;
    if (name) (void)ztoOS_StrToInt(name + 3, level);
}
