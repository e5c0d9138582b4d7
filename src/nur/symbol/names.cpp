/*
 * Turns a printf-style format into a name and enters it in the shader's string table. Three ways
 * are tried in turn: a small formatter for the plainest formats, then vsnprintf into the same
 * stack buffer, and last a temporary buffer from the shader's pool, which is freed once the string
 * is entered. Every attempt starts the argument list anew, because the one before may have
 * consumed part of it.
 */
#include "nur/symbol/names.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <iterator>
#include <span>
#include <string_view>

#include "support/memory.h"
#include "tzc/nur/shader.h"

namespace {

// Does what most names need, %s and %u, at a tenth of the cost. False for any other, and when the
// text is too long.
bool formatPlainly(std::span<char> buffer, const char* format, va_list args) {
    char* out = buffer.data();
    // One byte is kept back for the terminator, so 256 bytes take 255 characters.
    const char* const end = out + buffer.size() - 1;
    for (; *format; ++format) {
        if (*format != '%') {
            if (out == end) return false;
            *out++ = *format;
        } else if (*++format == 's') {
            const std::string_view text = va_arg(args, const char*);
            if (text.size() > static_cast<size_t>(end - out)) return false;
            out = std::ranges::copy(text, out).out;
        } else if (*format == 'u') {
            char digits[10];
            char* first = std::end(digits);
            // The digits are written from the last to the first. The second condition makes 0 give
            // one digit, and ten places hold the largest value, 4294967295.
            for (uint32_t rest = va_arg(args, uint32_t); rest || first == std::end(digits);
                 rest /= 10)
                *--first = static_cast<char>('0' + rest % 10);
            if (std::end(digits) - first > end - out) return false;
            out = std::copy(first, std::end(digits), out);
        } else {
            return false;
        }
    }
    *out = 0;
    return true;
}

}  // namespace

TZC_ERR tzc::addFormattedString(NUR_Shader* shader, uint32_t* outId, const char* format, ...) {
    char buffer[256];
    va_list args;
    va_start(args, format);
    const bool isPlain = formatPlainly(buffer, format, args);
    va_end(args);
    if (isPlain) return NUR_Shader_AddString(shader, buffer, outId);

    va_start(args, format);
    const auto length = static_cast<uint32_t>(std::vsnprintf(buffer, sizeof(buffer), format, args));
    va_end(args);
    // The length leaves out the terminator: 255 still fits, 256 was cut off and needs the pool.
    if (length < sizeof(buffer)) return NUR_Shader_AddString(shader, buffer, outId);

    TZC_MM* mm = &shader->pool.mm;
    char* text = allocArray<char>(mm, uint64_t{length} + 1);
    if (!text) return TZC_ERR_OUT_OF_MEMORY;
    va_start(args, format);
    std::vsnprintf(text, size_t{length} + 1, format, args);
    va_end(args);
    const TZC_ERR err = NUR_Shader_AddString(shader, text, outId);
    tzcMM_Free(mm, text);
    return err;
}
