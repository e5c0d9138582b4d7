// What a pass prints when its option's trace bits, or the dump options, ask for it.
#include "opt/common/trace.h"

#include <cstdarg>
#include <cstdio>

#include "nur/code/pseudo_inst.h"
#include "nur/dump/flow.h"
#include "nur/dump/trace.h"
#include "support/dumper.h"
#include "tzc/nur/dump.h"

namespace tzc {

void Trace::print(uint32_t bits, const char* format, ...) const {
    if (!has(bits)) return;
    // vsnprintf() cuts the text to 511 characters and a closing zero, so a longer one loses its
    // end but does not overrun the buffer.
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    put(text);
}

void Trace::graph(uint32_t bits, const char* title, const NUR_Function* function) const {
    // Asked here as well as in print(), since put() prints without looking at the bits.
    if (!has(bits)) return;
    print(bits, "%s\n%s %s\n%s\n", kStars, title, nameOfFunction(function), kStars);
    put(cfgOf(function));
}

void Trace::block(uint32_t bits, const char* title, const TZC_BASIC_BLOCK* block,
                  bool isIndented) const {
    if (!has(bits)) return;
    print(bits, "%s\n%s %d\n%s\n", kStars, title, block->node.id, kStars);
    (void)tzcCFG_DumpBB(dumper_, block, isIndented);
}

void Trace::shader(uint32_t bits, const char* title) const {
    if (has(bits)) dumpTitled(shader_, title);
}

void Trace::dump(uint32_t bits, const char* title) const {
    if (has(bits) || isShaderDumped()) dumpTitled(shader_, title);
}

bool Trace::isShaderDumped() const {
    // A Trace made by default has no shader, and isWatched() may ask this of it too, so the
    // pointer is tested before its options are read.
    return shader_ && tzcOPTN_CheckDumpFlag(shader_->dumpOptions, shader_->id, TZC_DUMP_SHADER);
}

// A dump never stops a compile.

void Trace::put(const char* text) const {
    // Passed as an argument, not as the format, since a percent sign in text that print() has
    // already filled in would start a new conversion.
    tzcDumper_PrintStrSafe(dumper_, "%s", text);
    tzcDumper_DumpBuffer(dumper_);
}
void Trace::put(const NUR_Inst* inst) const {
    // show() may be handed a null instruction; that and pseudo instructions print nothing.
    if (inst && !isPseudoInst(inst)) (void)NUR_Inst_Dump(dumper_, inst);
}
void Trace::put(const TZC_BASIC_BLOCK* block) const {
    (void)tzcCFG_DumpBB(dumper_, block, 0);
}
void Trace::put(const TZC_CFG* cfg) const {
    if (cfg) (void)tzcCFG_Dump(dumper_, cfg, 1);
}
void Trace::put(const NUR_Function* function) const {
    (void)NUR_Function_Dump(dumper_, function);
}

}  // namespace tzc
