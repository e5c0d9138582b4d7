// The parts of a legacy dump. The optimiser puts them together in its own way, with the code as it
// has it.
#pragma once

#include <span>

#include "hep.h"
#include "tzc/legacy/shader.h"

extern "C" {

// Nothing without a file.
void ztDump_PutString(void* file, const char* text);
// The stored name, or the "#" name of a built-in id, cut to the buffer. Gives its length.
uint32_t ztDump_GetSymbolName(int32_t length, const char* name, char* buffer, uint32_t size);

}  // extern "C"

namespace tzc::sl {

// The traces that ztDumpOption answers for; it is there to be set from a debugger.
extern volatile uint32_t dumpOptionWord;

template <class Record>
uint32_t printName(const Record* record, char* buffer, uint32_t size) {
    return ztDump_GetSymbolName(record->nameLength, record->name, buffer, size);
}

// Text on its way to a file or, without one, the console. What does not fit is cut.
class DumpLine {
  public:
    static constexpr uint32_t kLongSize = 2048;
    static constexpr uint32_t kShortSize = 256;

    explicit DumpLine(void* file, uint32_t size = kLongSize) : file_(file), size_(size) {
        text_[0] = 0;
    }

    DumpLine& add(const char* format, ...) HEP_PRINTF(2, 3);
    // The record's own name, or that of the built-in that it stands for.
    template <class Record>
    DumpLine& addName(const Record* record) {
        length_ += printName(record, text_ + length_, size_ - length_);
        return *this;
    }
    // Adds a line of 79 of the character.
    DumpLine& addRule(char character);
    uint32_t length() const { return length_; }
    // Writes the line, and starts anew.
    void write();

  private:
    void* file_;
    uint32_t size_;
    uint32_t length_ = 0;
    char text_[kLongSize];
};

// The name of a ztSL_KIND, which an item of a link tree also has; "?" for any other number.
const char* kindName(uint32_t kind);

// Index -1 is not printed.
void dumpInstruction(void* file, const ztSL_INSTRUCTION& inst, int32_t index);

void dumpFunctionsHead(void* file, uint32_t lastOfMain);
// Its name, its range and its arguments.
void dumpFunction(void* file, const ztFUNCTION* routine, uint32_t first, uint32_t last);
// The line with the id, and the declarations.
void dumpInterface(void* file, const ztSHADER* shader);
void dumpLoadTimeConstants(void* file, const ztSHADER* shader);
// Ends a dump with the banner, and flushes the file.
void dumpEnd(void* file);

// All of it, without title and banners.
void dumpBody(void* file, const ztSHADER* shader);
// The first writes the shader between banners, under the title and the id, and the second under the
// title alone.
void dumpShader(void* file, const char* title, const ztSHADER* shader);
void dumpTitled(void* file, const char* title, const ztSHADER* shader);
// To the console.
inline void dumpShader(const char* title, const ztSHADER* shader) {
    dumpShader(nullptr, title, shader);
}
inline void dumpTitled(const char* title, const ztSHADER* shader) {
    dumpTitled(nullptr, title, shader);
}

// The entry of a table of names, or "?".
inline const char* nameIn(std::span<const char* const> names, uint32_t value) {
    return value < names.size() ? names[value] : "?";
}

}  // namespace tzc::sl
