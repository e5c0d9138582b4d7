// Set C on the way to the machine level: operations that the chip does one channel at a time. All
// chips multiply 32-bit integers so, and in IMADHI those of any size that are not packed. Chips
// with types of integers also add, shift and convert them so. Complex conjugates and LOGICAL_NOT
// come here too.
//
// The set goes over the shader a second time, alone, after passes that may have made vector
// instructions again. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

// Before the second run, the numbers of a chip without immediates have moved to uniforms.
void setLateZero(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    chipHas<TZC_HW_IMMEDIATES>(context, inst) ? setInt<0>(context, inst, operand)
                                              : setUniform<NUR_TYPE_INT, 0>(context, inst, operand);
}
constexpr Slot kLateZero = _(setLateZero);

// clang-format off
constexpr TZC_PATTERN kUnaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2).when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>)},
     {emit(kSameOpcode, o1, o2)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kBinaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3)
          .when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

// The later ones of the chips with types of integers do these in all channels at once.
constexpr auto computesOneChannel =
    allOf<chipHas<TZC_HW_INT_TYPE_FIELD>, unless<chipHas<TZC_HW_INT_TYPE_FIELD2>>>;

constexpr TZC_PATTERN kUnaryByChannelAtFirst[] = {
    {{match(kAnyOpcode, o1, o2)
          .when(computesOneChannel, unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(kSameOpcode, o1, o2)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kBinaryByChannelAtFirst[] = {
    {{match(kAnyOpcode, o1, o2, o3)
          .when(computesOneChannel, unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

// Copies that negate an integer become NEG between the two runs.
constexpr TZC_PATTERN kNegByChannel[] = {
    {{match(NUR_OP_NEG, o1, o2).when(computesOneChannel, unless<writesChannels<1>>,
                                     destIs<isIntOrBool>)},
     {emit(NUR_OP_SUB, o1, kLateZero, o2)},
     TZC_PATTERN_SCALAR},
    {{match(NUR_OP_NEG, o1, o2).when(destIs<isIntOrBool>)},
     {emit(NUR_OP_SUB, o1, kLateZero, o2)}},
};

constexpr TZC_PATTERN kSumByChannel[] = {
    {{match(NUR_OP_ADD, o1, o2, o3)
          .when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(NUR_OP_ADD, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductAndSumByChannel[] = {
    // Only in the run of this set alone: in the first one, set A has left no MAD of integers.
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(NUR_OP_MAD, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kHighProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4)
          .when(unless<writesChannels<1>>, unless<destIs<isIntOrBool, isPacked>>)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

// JMP_ANY jumps if its condition holds in any channel, and so does JMPC for NE. Where the chip only
// has a branch that wants it in all, there is one for each channel.
constexpr TZC_PATTERN kJumpIfAny[] = {
    {{match(NUR_OP_JMP_ANY, o1, o2, o3).when(unless<chipHas<TZC_HW_INST_STATES_V2>>)},
     {emit(NUR_OP_JMPC, kSame, o1, o2, o3)},
     TZC_PATTERN_SCALAR | TZC_PATTERN_ALL_CHANNELS},
    {{match(NUR_OP_JMPC, NUR_COND_NE, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INST_STATES_V2>>, unless<allSourcesAre<isReplicated>>)},
     {emit(NUR_OP_JMPC, kSame, o1, o2, o3)},
     TZC_PATTERN_SCALAR | TZC_PATTERN_ALL_CHANNELS},
};

constexpr TZC_PATTERN kLogicalNot[] = {
    {{match(NUR_OP_LOGICAL_NOT, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_NZ, o1, o2, kBool<false>, kBool<true>)}},
};

template <uint32_t swizzle>
bool hasSwizzle(const NUR_Operand* source) {
    return source->swizzle == swizzle;
}

constexpr uint32_t kPlusOne = FloatBits(1.0f).bits;
constexpr uint32_t kMinusOne = FloatBits(-1.0f).bits;
constexpr auto setSignsOfConjugate =
    setUniform<NUR_TYPE_FLOAT_X4, kPlusOne, kMinusOne, kPlusOne, kMinusOne>;

// Negates y, and w of a second number. Two moves do that without a constant register.
constexpr TZC_PATTERN kConjugate[] = {
    {{match(NUR_OP_CONJ, o1, o2)
          .when(writesOnly<NUR_ENABLE_XY>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYYY>>)},
     {emit(NUR_OP_MOV, kSame, o1(writeX), o2(readX)),
      emit(NUR_OP_MOV, kSame, o1(writeY), o2(inTurn<negate, readY>))}},
    {{match(NUR_OP_CONJ, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZW>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYZW>>)},
     {emit(NUR_OP_MOV, kSame, o1(setEnable<NUR_ENABLE_XZ>),
           o2(setSwizzle<NUR_SWIZZLE(0, 2, 2, 2)>)),
      emit(NUR_OP_MOV, kSame, o1(setEnable<NUR_ENABLE_YW>),
           o2(inTurn<negate, setSwizzle<NUR_SWIZZLE(1, 1, 3, 3)>>))}},
    // Copy propagation may have given it any swizzle, or a constant.
    {{match(NUR_OP_CONJ, o1, o2)},
     {emit(NUR_OP_MUL, kSame, o1, o2, _(setSignsOfConjugate))}},
};

// The abs modifier of a complex source stands for its conjugate.
constexpr TZC_PATTERN kWithConjugate[] = {
    {{match(NUR_OP_CMADCJ, o1, o2, o3, o4)},
     {emit(NUR_OP_CMAD, kSame, o1, o2, o3(addAbsModifier), o4)}},
    {{match(NUR_OP_CMULCJ, o1, o2, o3)},
     {emit(NUR_OP_CMUL, kSame, o1, o2, o3(addAbsModifier))}},
    {{match(NUR_OP_CADDCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(addAbsModifier))}},
    {{match(NUR_OP_CSUBCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(inTurn<negate, addAbsModifier>))}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetL2MPatternsC(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_I2F:
        case NUR_OP_F2I:
        case NUR_OP_F2IRND:
        case NUR_OP_NOT_BITWISE:
            return kUnaryByChannel;
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_ROTATE:
            return kBinaryByChannel;
        case NUR_OP_ADD:
            return kSumByChannel;
        case NUR_OP_ABS:
        case NUR_OP_LEADZERO:
            return kUnaryByChannelAtFirst;
        case NUR_OP_NEG:
            return kNegByChannel;
        case NUR_OP_SUB:
        case NUR_OP_ADDSAT:
        case NUR_OP_SUBSAT:
            return kBinaryByChannelAtFirst;
        case NUR_OP_MUL:
        case NUR_OP_MULSAT:
        case NUR_OP_MULLO:
        case NUR_OP_MULHI:
            return kProductByChannel;
        case NUR_OP_MAD:
        case NUR_OP_MADSAT:
        case NUR_OP_IMADLO0:
            return kProductAndSumByChannel;
        case NUR_OP_IMADHI0:
        case NUR_OP_IMADHI1:
            return kHighProductByChannel;
        case NUR_OP_JMP_ANY:
        case NUR_OP_JMPC:
            return kJumpIfAny;
        case NUR_OP_LOGICAL_NOT:
            return kLogicalNot;
        case NUR_OP_CONJ:
            return kConjugate;
        case NUR_OP_CMADCJ:
        case NUR_OP_CMULCJ:
        case NUR_OP_CADDCJ:
        case NUR_OP_CSUBCJ:
            return kWithConjugate;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MACHINE_CHANNELS
#include "lower/patterns/established_names.h"
