/* The syntax of KD_OPTION. */
#ifndef CONFIG_OPTION_PARSER_H
#define CONFIG_OPTION_PARSER_H

#include <cstring>

#include "tzc/options.h"

enum ztOPTION_NAME_KIND : uint32_t {
    ztOPTION_NAME_DEFINE = 0, /* words ztOPTION_DEFINITIONS */
    ztOPTION_NAME_UNDEFINE = 1,
    ztOPTION_NAME_FORCE_INLINE = 1, /* words ztOPTION_INLINE_CONTROL */
    ztOPTION_NAME_NOT_INLINE = 2,
};

/* The last name given stands first in its list. */
struct ztOPTION_NAME_ENTRY {
    uint32_t kind;
    char* text; /* of a definition with its value: "name=value" */
    ztOPTION_NAME_ENTRY* next;
};

/* A file that replaces the source of a shader. */
struct ztOPTION_SHADER_FILE {
    uint32_t shaderId;
    uint32_t size;
    char* text; /* with a terminating zero after `size` bytes */
    char* path;
    ztOPTION_SHADER_FILE* next;
};

/* The pointer that takes the place of two words. */
template <class T>
T* optionPointer(const uint32_t* words, uint32_t word) {
    T* pointer;
    std::memcpy(&pointer, words + word, sizeof(pointer));
    return pointer;
}

template <class T>
void setOptionPointer(uint32_t* words, uint32_t word, T* pointer) {
    std::memcpy(words + word, &pointer, sizeof(pointer));
}

/* What every word is without KD_OPTION. */
extern const ztOPTIMIZER_OPTION kDefaultOptions;

/* Changes the words that the text names; null is no text. Malformed values change nothing, and are
 * reported. What the record points to afterwards lives as long as the process. */
void parseOptions(ztOPTIMIZER_OPTION& record, const char* text);

/* Calls visit for each key, which ends in a colon when something follows it, and says what. */
void listOptionKeys(void (*visit)(void* context, const char* key, const char* values),
                    void* context);

#endif
