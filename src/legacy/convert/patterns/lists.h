// The lists of patterns that turn freshly converted code into NUR proper, and what their callbacks
// share. The callback data of the run is the Conversion.
//
// Several ztSL opcodes may have become one of NUR. Then each instruction has a *variant*, which
// tells them apart (conversion.h), and a row matches one variant only: the plain one, unless it
// says withVariant().
#pragma once

#include "legacy/convert/conversion.h"
#include "lower/patterns/long.h"

namespace tzc::convert {

inline constexpr uint32_t kVariantShift = 16;

// The opcode word of a match row.
constexpr uint32_t withVariant(uint32_t opcode, Variant variant) {
    return opcode | uint32_t{variant} << kVariantShift;
}

inline const Conversion& conversionOf(const PatternContext* context) {
    return *static_cast<const Conversion*>(context->callbackData);
}
inline bool hasFullLinker(PatternContext* context, NUR_Inst*) {
    return conversionOf(context).hasFullLinker;
}

// Whether the instruction leaves alone all that the first matched one reads: also its indices, and
// the arrays that they lead into, at which keepsFirstSources() of the lowering does not look.
bool sparesFirstSources(PatternContext*, NUR_Inst*);
inline bool hasChannelsOfFirst(PatternContext* context, NUR_Inst* inst) {
    return inst->dest->swizzle == context->matched->dest->swizzle;
}
// Whether its first source names what the instruction before it writes.
bool readsPrevious(PatternContext*, NUR_Inst*);

inline void refuse(PatternContext* context, NUR_Inst*, NUR_Operand*) {
    check(context, TZC_ERR_INVALID_ARGUMENT);
}
// The last pattern of a list. What no other has taken is half of a group, which means nothing, so
// this ends the run.
inline constexpr TZC_PATTERN kRefusal = {{}, {notation::emit(NUR_OP_NOP, notation::_(refuse))}};

// Each is empty for the opcodes of the others.
PatternList selectPatterns(uint32_t opcode);
PatternList valuePatterns(uint32_t opcode);
PatternList memoryPatterns(const NUR_Inst* inst);
PatternList arcPatterns(const Conversion& c, const NUR_Inst* inst);

}  // namespace tzc::convert
