#include "nur/symbol/names.h"

#include <cstdarg>
#include <cstdio>

#include "support/memory.h"
#include "tzc/nur/shader.h"

TZC_ERR tzc::addFormattedString(NUR_Shader* shader, uint32_t* outId, const char* format, ...) {
    char buffer[256];
    va_list args;
    va_start(args, format);
    const auto length = static_cast<uint32_t>(std::vsnprintf(buffer, sizeof(buffer), format, args));
    va_end(args);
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
