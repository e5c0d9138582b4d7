// Moves and shifts. docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"

namespace tzc {

using namespace notation;

namespace {

// clang-format off
constexpr TZC_PATTERN kMov[] = {
    // Legacy shaders choose a value in two halves, each of which writes only where its condition
    // holds, and compares a copy of its own:
    //
    //     o1 = o2;  if (!o1) o3 = o4
    //     o5 = o2;  if (o5)  o3 = o6          together  o3 = o2 ? o6 : o4
    //
    // The copies stay, as others may read them.
    {{match(NUR_OP_MOV, o1, o2).when(keepsFirstSources),
      match(NUR_OP_COMPARE, NUR_COND_NOT, o3, o1, o4)
          .when(sourceIs<1, isDefined>, canRecomputeFirst, keepsFirstSources),
      match(NUR_OP_MOV, o5, o2).when(keepsFirstSources),
      match(NUR_OP_COMPARE, NUR_COND_NZ, o3, o5, o6)},
     {emit(NUR_OP_MOV, o1, o2),
      emit(NUR_OP_MOV, o5, o2),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o3, o2, o6, o4)}},
    {{match(NUR_OP_MOV, o1, o2).when(writesLong, sourceIs<0, isUnmodified>)},
     {emit(NUR_OP_MOV, o1, o2(bothToLowPart)),
      emit(NUR_OP_MOV, o1, o2(bothToUpperPart))}},
};

constexpr TZC_PATTERN kBitCast[] = {
    {{match(NUR_OP_BITCAST, o1, o2)},
     {emit(NUR_OP_MOV, kSame, o1, o2)},
     TZC_PATTERN_RESUME_AT_NEW},
};

constexpr auto shiftsByNumber =
    allOf<sourceIs<1, isImmediate, isIntOrBool, isUnmodified>, destIs<isInt32>>;

void setPowerOfTwo(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, 1u << (operand->immediate & 31));
}

// (a << n) + b becomes a * 2^n + b, which need not wait for the shift. The shift stays for its
// other readers. The sum may name it first or second.
constexpr TZC_PATTERN kLeftShift[] = {
    {{match(NUR_OP_LSHIFT, o1, o2, o3).when(shiftsByNumber, keepsFirstSources),
      match(NUR_OP_ADD, o4, o1, o5).when(destIs<isInt32>, canRecomputeFirst)},
     {emit(NUR_OP_LSHIFT, o1, o2, o3),
      emit(NUR_OP_MAD, o4, o2, o3(setPowerOfTwo), o5)}},
    {{match(NUR_OP_LSHIFT, o1, o2, o3).when(shiftsByNumber, keepsFirstSources),
      match(NUR_OP_ADD, o4, o5, o1).when(destIs<isInt32>, canRecomputeFirst)},
     {emit(NUR_OP_LSHIFT, o1, o2, o3),
      emit(NUR_OP_MAD, o4, o2, o3(setPowerOfTwo), o5)}},
};
// clang-format on

}  // namespace

PatternList movePatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_MOV:
            return kMov;
        case NUR_OP_BITCAST:
            return kBitCast;
        case NUR_OP_LSHIFT:
            return kLeftShift;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MOVES
#include "lower/patterns/established_names.h"
