// A whole legacy shader as text: its functions, its declarations and its code.
#include "legacy/shader/dump/dump.h"

#include "legacy/shader/members/records.h"
#include "legacy/shader/operand.h"
#include "support/destroyed.h"
#include "tzc/legacy/dump.h"

using namespace tzc;

namespace {

// Writes a whole shader as text, to a file or, without one, to the console. dumpShader and
// dumpTitled refuse a destroyed shader, then put a title and banners around dumpBody, which writes
// the functions, the declarations, the code and the load-time constants in that order. Text
// gathers in a DumpLine and goes out at write(), which empties it for the next line. Names come
// through symbolName, where a negative length is no length but the id of a built-in.
std::string_view symbolName(int32_t length, const char* name) {
    if (length >= 0) return {name, static_cast<size_t>(length)};
    return sl::builtinOf(length) ? sl::builtinOf(length)->dumpName : "?";
}

}  // namespace

namespace tzc::sl {

// Volatile, so that each call of ztDumpOption reads it from memory again and sees a value set from
// outside the program. Zero answers no to every mask.
volatile uint32_t dumpOptionWord = 0;

// Appends behind what the line already holds. The object returns itself so that calls can be
// chained up to write().
DumpLine& DumpLine::add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    (void)ztoOS_PrintStrVSafe(text_, size_, &length_, format, arguments);
    va_end(arguments);
    return *this;
}

DumpLine& DumpLine::addRule(char character) {
    // The initialiser leaves the 80th byte zero, and the fill stops before it, so the rule ends
    // properly for %s.
    char rule[80] = {};
    std::fill_n(rule, sizeof rule - 1, character);
    return add("%s\n", rule);
}

void DumpLine::write() {
    // The file gets exactly length_ bytes, while the console prints up to the first zero. The text
    // goes through "%s" there, since a name or title may hold a percent sign.
    if (file_)
        (void)ztoOS_Write(nullptr, file_, length_, text_);
    else
        ztoOS_Print("%s", text_);
    // Empties both the count and the string, so that one DumpLine can serve for many lines.
    text_[length_ = 0] = 0;
}

void dumpFunctionsHead(void* file, uint32_t lastOfMain) {
    DumpLine(file).addRule('*').add("[FUNCTIONS]\n\n  main() := [%u-%u]\n", 0, lastOfMain).write();
}

// Both ends of the range are inclusive, which is why dumpBody passes the end of the body less one.
void dumpFunction(void* file, const ztFUNCTION* routine, uint32_t first, uint32_t last) {
    static constexpr const char* kQualifiers[] = {" I", " O", "IO"};
    static constexpr const char* kPrecisions[] = {"dp", "lp", "mp", "hp", "anyp"};
    DumpLine line(file);
    line.add("\n  ").addName(routine);
    line.add("() := [%u-%u]\n", first, last).write();
    uint32_t position = 0;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
        line.add("    argument(%u) [%s] := %s temp(%u)", position++,
                 nameIn(kQualifiers, argument.qualifier), nameIn(kPrecisions, argument.precision),
                 argument.temp);
        const int count = std::popcount(argument.enable);
        // Only a mask without gaps gets a suffix: enable 3 has two bits and gives ".xy", while 5
        // also has two bits but skips y and gives none. A full mask of four needs no suffix.
        if (count && count < 4 && argument.enable == firstComponents(count))
            line.add(".%.*s", count, "xyz");
        line.add("\n").write();
    }
}

// Three of these texts end without a newline. All are established outside this source, and only the
// console begins a new line behind each.
void dumpLoadTimeConstants(void* file, const ztSHADER* shader) {
    if (!shader->ltcUniformCount) return;
    DumpLine line(file);
    line.add(" ltcUniformCount (%d), ltcUniformBegin (%d) ", shader->ltcUniformCount,
             shader->ltcUniformBegin)
        .write();
    // Shows only the instructions that have a uniform; -1 means that there is none.
    for (uint32_t index = 0; index < shader->ltcInstructionCount; ++index)
        if (const int32_t uniform = ztSHADER_GetLtcCodeUniformIndex(shader, index); uniform != -1)
            line.add(" \t ltcCodeUniformIndex[%d] = %d ", index, uniform).write();
    line.add(" ltcInstructionCount (%d)", shader->ltcInstructionCount).write();
    for (uint32_t index = 0; index < shader->ltcInstructionCount; ++index)
        dumpInstruction(file, shader->ltcExpressions[index], index);
}

void dumpEnd(void* file) {
    DumpLine(file).addRule('=').write();
    // The console has no handle to flush.
    if (file) (void)ztoOS_Flush(nullptr, file);
}

void dumpBody(void* file, const ztSHADER* shader) {
    if (!shader) return;
    if (shader->functionCount || shader->kernelFunctionCount)
        dumpFunctionsHead(file, shader->codeCount - 1);
    for (const ztFUNCTION* routine : routinesOf(shader))
        dumpFunction(file, routine, routine->codeStart, bodyEndOf(routine) - 1);
    dumpInterface(file, shader);

    // One of the NOPs at the end is shown: a jump may go there.
    uint32_t end = shader->codeCount;
    while (end && shader->code[end - 1].opcode == ztSL_NOP) --end;
    // With 10 instructions of which the last three are NOPs, end stops at 7 and instructions 0 to
    // 7 are shown. Without a NOP at the end, the minimum keeps the loop inside the code. The range
    // printed for main still counts all the NOPs.
    for (uint32_t index = 0; index < std::min(end + 1, shader->codeCount); ++index)
        dumpInstruction(file, shader->code[index], index);
    dumpLoadTimeConstants(file, shader);
}

void dumpShader(void* file, const char* title, const ztSHADER* shader) {
    // Comes before the title, so a destroyed shader leaves no half-written dump and its id is not
    // read.
    if (failed(checkNotDestroyed(shader))) return;
    DumpLine(file).addRule('=').add("%s (id:%d)\n", title, shader ? shader->id : 0).write();
    dumpBody(file, shader);
    dumpEnd(file);
}

void dumpTitled(void* file, const char* title, const ztSHADER* shader) {
    if (failed(checkNotDestroyed(shader))) return;
    DumpLine(file).addRule('=').add("%s\n", title).write();
    dumpBody(file, shader);
    dumpEnd(file);
}

}  // namespace tzc::sl

void ztDump_PutString(void* file, const char* text) {
    if (file) (void)ztoOS_Write(nullptr, file, std::strlen(text), text);
}

// Size 0 must return first, or size - 1 would wrap. One byte is kept for the zero, which copy()
// does not write: a name of 10 characters in a buffer of 8 gives 7. DumpLine::addName moves its
// length on by this result.
uint32_t ztDump_GetSymbolName(int32_t length, const char* name, char* buffer, uint32_t size) {
    if (!size) return 0;
    const size_t count = symbolName(length, name).copy(buffer, size - 1);
    buffer[count] = 0;
    return static_cast<uint32_t>(count);
}

// Gives 1 if at least one bit of the mask is set, not only if all are.
uint32_t ztDumpOption(uint32_t mask) {
    return (sl::dumpOptionWord & mask) != 0;
}

void dbg_dumpIR(const ztSL_INSTRUCTION* inst, int32_t index) {
    if (inst) sl::dumpInstruction(nullptr, *inst, index);
}

void dbg_dumpShader(const ztSHADER* shader) {
    sl::dumpTitled(nullptr, "Dump Shader", shader);
}
