/* Definitions, inline control, the log-file name and shader files of KD_OPTION. */
#include "config/option_files.h"

#include "config/option_parser.h"
#include "hep.h"

/* A new copy of the text from `at` to `end`, or null. */
static char* copyText(const char* at, const char* end) {
    const size_t length = end - at;
    char* copy = hepAllocate<char>(length + 1);
    if (!copy) return nullptr;
    std::memcpy(copy, at, length);
    copy[length] = 0;
    return copy;
}

static bool addName(uint32_t* words, uint32_t list, uint32_t kind, const char* at,
                    const char* end) {
    char* text = copyText(at, end);
    ztOPTION_NAME_ENTRY* entry = text ? hepAllocate<ztOPTION_NAME_ENTRY>() : nullptr;
    if (!entry) {
        (void)ztoOS_Free(nullptr, text);
        return false;
    }
    *entry = {kind, text, optionPointer<ztOPTION_NAME_ENTRY>(words, list)};
    setOptionPointer(words, list, entry);
    return true;
}

/* "-Dname" or "-D name=value", as often as it occurs. Of the settings that begin so, only -DUMP: is
 * left out: -DEBUG:1 also defines EBUG:1, and -UPLOADUBO:1 undefines PLOADUBO:1. */
static void readDefinitions(uint32_t* words, const char* text, const char* key, uint32_t kind) {
    const char* at = text;
    while ((at = std::strstr(at, key))) {
        const bool isDump = std::strncmp(at, "-DUMP:", 6) == 0;
        at += 2;
        if (isDump) continue;
        at += std::strspn(at, " \t");
        const char* end = at + std::strcspn(at, " ");
        if (end == at || !addName(words, ztOPTION_DEFINITIONS, kind, at, end)) return;
        at = end;
    }
}

static void readInlineNames(uint32_t* words, const char* text, const char* key, uint32_t kind) {
    const char* at = std::strstr(text, key);
    if (!at) return;
    at += std::strlen(key);
    for (;;) {
        const char* end = at + std::strcspn(at, ", ");
        if (end != at && !addName(words, ztOPTION_INLINE_CONTROL, kind, at, end)) return;
        if (*end != ',') return;
        at = end + 1;
    }
}

void readOptionNames(uint32_t* words, const char* text) {
    readDefinitions(words, text, "-D", ztOPTION_NAME_DEFINE);
    readDefinitions(words, text, "-U", ztOPTION_NAME_UNDEFINE);
    readInlineNames(words, text, "-FORCEINLINE:", ztOPTION_NAME_FORCE_INLINE);
    readInlineNames(words, text, "-NOTINLINE:", ztOPTION_NAME_NOT_INLINE);

    char* logName = nullptr;
    if (const char* at = std::strstr(text, "-LOG:")) {
        at += std::strlen("-LOG:");
        const char* end = at + std::strcspn(at, " ");
        if (end != at) logName = copyText(at, end);
    }
    setOptionPointer(words, ztOPTION_LOG_NAME, logName);
    setOptionPointer<void>(words, ztOPTION_LOG_FILE, nullptr);
}

/* Reads a whole file into a new buffer that ends in zero. */
static char* readFile(const char* path, uint32_t& size) {
    void* file = nullptr;
    size_t length = 0, bytesRead = 0;
    if (ztoOS_Open(nullptr, path, HEP_OPEN_READ, &file) < 0 || !file) {
        ztoOS_Print("ERROR: Failed to open input file: %s\n", path);
        return nullptr;
    }
    char* buffer = nullptr;
    bool isRead = ztoOS_Seek(nullptr, file, 0, HEP_SEEK_END) >= 0 &&
                  ztoOS_GetPos(nullptr, file, &length) >= 0 &&
                  ztoOS_Seek(nullptr, file, 0, HEP_SEEK_SET) >= 0;
    if (isRead) {
        buffer = length < UINT32_MAX ? hepAllocate<char>(length + 1) : nullptr;
        if (!buffer)
            ztoOS_Print("ERROR: Not enough memory.\n");
        else
            isRead =
                ztoOS_Read(nullptr, file, length, buffer, &bytesRead) >= 0 && bytesRead == length;
    }
    (void)ztoOS_Close(nullptr, file);
    if (!isRead) {
        ztoOS_Print("ERROR: Failed to open input file: %s\n", path);
        (void)ztoOS_Free(nullptr, buffer);
        return nullptr;
    }
    if (buffer) buffer[length] = 0;
    size = static_cast<uint32_t>(length);
    return buffer;
}

/* Takes over the path. */
static bool addShaderFile(uint32_t* words, uint32_t shaderId, char* path) {
    uint32_t size = 0;
    char* text = path ? readFile(path, size) : nullptr;
    ztOPTION_SHADER_FILE* entry = text ? hepAllocate<ztOPTION_SHADER_FILE>() : nullptr;
    if (!entry) {
        (void)ztoOS_Free(nullptr, text);
        (void)ztoOS_Free(nullptr, path);
        return false;
    }
    *entry = {shaderId, size, text, path,
              optionPointer<ztOPTION_SHADER_FILE>(words, ztOPTION_SHADER_FILES)};
    setOptionPointer(words, ztOPTION_SHADER_FILES, entry);
    return true;
}

/* "-SHADER:id,path:id,path". */
void readShaderFiles(uint32_t* words, const char* text) {
    const char* at = std::strstr(text, "-SHADER:");
    if (!at) return;
    at += std::strlen("-SHADER");
    while (*at == ':') {
        int32_t id;
        if (ztoOS_StrToInt(++at, &id) < 0 || id <= 0) return;
        at += std::strcspn(at, ", ");
        if (*at++ != ',') return;
        const char* end = at + std::strcspn(at, ": ");
        if (!addShaderFile(words, id, copyText(at, end))) return;
        at = end;
    }
}
