/* Strings, numbers, formatted text and the console. */
#include <algorithm>
#include <bit>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "hep_test.h"

int32_t ztoOS_StrCmp(const char* a, const char* b) {
    return std::strcmp(a, b);
}

int32_t ztoOS_StrNCmp(const char* a, const char* b, size_t count) {
    return std::strncmp(a, b, count);
}

int32_t ztoOS_MemCmp(const void* a, const void* b, size_t size) {
    // memcmp may not be given null pointers even for no bytes, so an empty comparison never
    // reaches it.
    return size ? std::memcmp(a, b, size) : 0;
}

// Finding nothing is no failure: the status is OK and the position null, so callers must test the
// position.
ztSTATUS ztoOS_StrStr(const char* text, const char* pattern, char** position) {
    *position = const_cast<char*>(std::strstr(text, pattern));
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_StrFindReverse(const char* text, char character, char** position) {
    *position = const_cast<char*>(std::strrchr(text, character));
    return ztSTATUS_OK;
}

// The copy belongs to the caller, who releases it with ztoOS_Free. It is null if the allocation
// fails.
ztSTATUS ztoOS_StrDup(void* os, const char* source, char** copy) {
    const size_t size = std::strlen(source) + 1;
    void* memory = nullptr;
    const ztSTATUS status = ztoOS_Allocate(os, size, &memory);
    *copy = static_cast<char*>(memory);
    if (memory) std::memcpy(memory, source, size);
    return status;
}

// Text that does not fit is cut, yet still terminated, and reported as a failure: "abcd" into 4
// bytes leaves "abc". With a size of 0 nothing is written, as not even the terminator has room.
ztSTATUS ztoOS_StrCopySafe(char* destination, size_t size, const char* source) {
    if (size == 0) return ztSTATUS_INVALID_ARGUMENT;
    const size_t length = std::strlen(source);
    const size_t copied = std::min(length, size - 1);
    std::memcpy(destination, source, copied);
    destination[copied] = 0;
    return copied == length ? ztSTATUS_OK : ztSTATUS_FAILED;
}

ztSTATUS ztoOS_StrCatSafe(char* destination, size_t size, const char* source) {
    // Without a terminator within the size, the length equals the size. No room is left then, and
    // the copy refuses without writing.
    const size_t length = strnlen(destination, size);
    return ztoOS_StrCopySafe(destination + length, size - length, source);
}

// Appends at the offset and moves it to the new terminator, so calls can follow each other. With 8
// bytes and offset 5, "abcd" has room for 2 characters: the offset becomes 7 and the status is a
// failure.
ztSTATUS ztoOS_PrintStrVSafe(char* buffer, size_t size, uint32_t* offset, const char* format,
                             va_list arguments) {
    if (*offset >= size) return ztSTATUS_INVALID_ARGUMENT;
    const size_t room = size - *offset;
    const int length = std::vsnprintf(buffer + *offset, room, format, arguments);
    // The buffer may hold anything after an error, so the text is ended where it ended before.
    if (length < 0) {
        buffer[*offset] = 0;
        return ztSTATUS_FAILED;
    }
    // vsnprintf returns the length of the whole text, even if it was cut; the offset may only
    // count what is in the buffer.
    const size_t written = std::min<size_t>(length, room - 1);
    *offset += static_cast<uint32_t>(written);
    return written == static_cast<size_t>(length) ? ztSTATUS_OK : ztSTATUS_FAILED;
}

ztSTATUS ztoOS_PrintStrSafe(char* buffer, size_t size, uint32_t* offset, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const ztSTATUS status = ztoOS_PrintStrVSafe(buffer, size, offset, format, arguments);
    va_end(arguments);
    return status;
}

// Reads the number at the start and ignores what follows it. Without a digit the value is 0 and
// the call fails; a number out of range is clamped and still succeeds.
ztSTATUS ztoOS_StrToInt(const char* text, int32_t* value) {
    const char* digits = text + std::strspn(text, " \t");
    const bool isNegative = *digits == '-';
    if (*digits == '-' || *digits == '+') digits++;
    // Each test runs only if the one before it held, so nothing behind the terminator is read.
    // "0x" without a hexadecimal digit counts as a decimal 0.
    const bool isHex = digits[0] == '0' && (digits[1] | 0x20) == 'x' &&
                       std::isxdigit(static_cast<unsigned char>(digits[2]));
    *value = 0;
    if (!std::isdigit(static_cast<unsigned char>(*digits))) return ztSTATUS_FAILED;

    /* All 32 bits may be given in hexadecimal; anything larger stops at the end of the range. */
    const unsigned long long number = std::strtoull(digits, nullptr, isHex ? 16 : 10);
    // So "0xFFFFFFFF" gives -1, "3000000000" gives 2147483647, and "-2147483648" is reached
    // exactly. The sign is applied to unsigned bits, where negation cannot overflow.
    const unsigned long long limit = isHex ? UINT32_MAX : isNegative ? 0x80000000ull : INT32_MAX;
    const uint32_t bits = static_cast<uint32_t>(std::min(number, limit));
    *value = static_cast<int32_t>(isNegative ? 0 - bits : bits);
    return ztSTATUS_OK;
}

// Guards the three variables below; printed belongs to one thread and needs no lock.
static std::mutex consoleMutex;
static std::string captured;
static bool isCapturing;
// A sum that may wrap around, so the order in which threads print makes no difference.
static uint64_t hashOfLines;
static thread_local std::string* printed; /* by hepTestPrintedBy */

/* Code moves within the sources and from one to another, shaders are numbered as they come, and
 * each test has a folder of its own for files. */
static uint64_t hashWithoutNumbers(std::string line) {
    // Erases from the first position to the end of the digits that start at the second: "(id:12)"
    // becomes ")".
    const auto eraseNumber = [&line](size_t from, size_t number) {
        line.erase(from, line.find_first_not_of("0123456789", number) - from);
    };
    for (const std::string_view before : {"(id:", "#TempRegSpillMemAddr"}) {
        const size_t id = line.find(before);
        if (id != std::string::npos) eraseNumber(id, id + before.size());
    }
    const size_t source = line.find(".cpp:");
    // The file name starts behind the last space. If there is none, npos + 1 is 0 and it starts
    // with the line.
    if (source != std::string::npos) eraseNumber(line.rfind(' ', source) + 1, source + 5);
    const size_t path = line.find(" /");
    // Takes the space before the path too, and the rest of the line if no space follows.
    if (path != std::string::npos) line.erase(path, line.find(' ', path + 1) - path);
    return std::hash<std::string>()(line);
}

void hepTestCaptureConsole() {
    const std::lock_guard lock(consoleMutex);
    captured.clear();
    isCapturing = true;
}

std::string hepTestTakeConsole() {
    const std::lock_guard lock(consoleMutex);
    isCapturing = false;
    return std::exchange(captured, {});
}

// Calls may be nested: the inner one keeps its lines to itself, and the outer one goes on
// afterwards. Lines of other threads are not included.
std::string hepTestPrintedBy(const std::function<void()>& print) {
    std::string text;
    std::string* const outer = std::exchange(printed, &text);
    print();
    printed = outer;
    return text;
}

uint64_t hepTestConsoleHash() {
    const std::lock_guard lock(consoleMutex);
    return hashOfLines;
}

void ztoOS_Print(const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    // The text is formatted twice, first to measure and then to write, and the first pass uses up
    // its argument list.
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    va_end(arguments);
    std::string line(std::max(length, 0), 0);
    std::vsnprintf(line.data(), line.size() + 1, format, again);
    va_end(again);
    // Each call counts as a line of its own, even if its format has no line break.
    if (line.empty() || line.back() != '\n') line += '\n';

    const std::lock_guard lock(consoleMutex);
    /* How often a link tells of something before it fails depends on the build. */
    if (!hepTestMayFailAllocations()) hashOfLines += hashWithoutNumbers(line);
    // The thread's own collector comes before the capture, and that before stdout. The hash above
    // has counted the line in all three cases.
    if (printed)
        *printed += line;
    else if (isCapturing)
        captured += line;
    else
        std::fwrite(line.data(), 1, line.size(), stdout);
}

// Keeps the bits rather than the number: 0x3F800000 becomes 1.0.
float ztoMATH_UIntAsFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}

uint32_t ztoMATH_FloatAsUInt(float value) {
    return std::bit_cast<uint32_t>(value);
}
