// The pattern sets between the middle and the machine level. Each function chooses the list for an
// instruction, and gives an empty one when it has none.
#pragma once

#include "lower/engine/pattern.h"

namespace tzc {

// ---- middle to low

// What the low level lacks, or has on some chips only. Splits a wide instruction on the way.
PatternList _tzcLOWER_GetM2LPatternsA(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// One instruction for each channel, where the chip computes one at a time.
PatternList _tzcLOWER_GetM2LPatternsB(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// What those scalar instructions become.
PatternList _tzcLOWER_GetM2LPatternsC(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// Integer division, once the optimiser has had its turn.
PatternList _tzcLOWER_GetM2LDivModPatterns(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);

// The families of set A, by opcode.
PatternList movePatterns(uint32_t opcode);
PatternList swizzlePatterns(uint32_t opcode);
PatternList anyAllPatterns(uint32_t opcode);
PatternList bitPatterns(uint32_t opcode);
PatternList comparisonPatterns(uint32_t opcode);
PatternList branchPatterns(uint32_t opcode);
PatternList arithmeticPatterns(uint32_t opcode);
PatternList divisionPatterns(uint32_t opcode);
PatternList functionPatterns(uint32_t opcode);
PatternList longPatterns(uint32_t opcode);
PatternList memoryPatterns(uint32_t opcode);
PatternList arrayPatterns(uint32_t opcode);
PatternList imageQueryPatterns(uint32_t opcode);
PatternList texturePatterns(uint32_t opcode);
PatternList shadowPatterns(uint32_t opcode);
PatternList visionPatterns(uint32_t opcode);

// CONVERT has three lists: between a float and an integer, between integers, between floats.
PatternList conversionPatterns(const NUR_Inst* convert);
PatternList floatIntConversions();
PatternList integerConversions();
PatternList floatConversions();

// ---- low to machine

// Operations that take several instructions.
PatternList _tzcLOWER_GetL2MPatternsA(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// The machine's own form of each instruction.
PatternList _tzcLOWER_GetL2MPatternsB(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// Operations that the chip does one channel at a time, complex conjugates, and LOGICAL_NOT.
PatternList _tzcLOWER_GetL2MPatternsC(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);

// The parts of A and B that access images.
PatternList imageAccessPatterns(uint32_t opcode);
PatternList imageLoadPatterns(uint32_t opcode);

}  // namespace tzc
