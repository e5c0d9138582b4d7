// The index of an array in registers goes through an address register, which MOVA writes. Which one
// that is, the register allocator decides: chips may have a second one, B0, for the indexes of
// uniform arrays. B0 takes no floats.
//
//     LDARR  result, array, index        STARR  array, index, value
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"

namespace tzc {

using namespace notation;

namespace {

// There is no index, or it lies in an address register already.
bool needsNoMove(const NUR_Operand* index) {
    return !isDefined(index) ||
           (index->kind == NUR_OPND_SYMBOL && index->symbol->kind == NUR_SYM_VIRREG &&
            index->symbol->storageClass == NUR_STORAGE_ADDR_REG);
}

// The legacy code generator chooses its address registers itself.
constexpr auto arrayIsUniform = allOf<sourceIs<0, isUniform>, allocatesRegisters>;

// ---- actions for the row that copies the index

// The destination becomes a scalar of this type, in the channel that the index is read from.
template <uint32_t typeId>
void typeAsIndex(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    NUR_Operand* index = inst->src[0];
    index->swizzle = NUR_Swizzle_Broadcast(index->swizzle, NUR_CHANNEL_X);
    inst->dest->typeId = typeId;
    inst->dest->swizzle = isImmediate(index) ? NUR_ENABLE_X + 0u : channelsSelected(index);
}

void makeAddressRegister(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->dest->symbol->storageClass = NUR_STORAGE_ADDR_REG;
}
constexpr auto writeIntAddress = inTurn<typeAsIndex<NUR_TYPE_INT>, makeAddressRegister>;
constexpr auto writeFloatAddress = inTurn<typeAsIndex<NUR_TYPE_FLOAT>, makeAddressRegister>;

// Some chips write only the x of B0. Without this, the register allocator moves an index in another
// channel once more.
void writeXOfB0(PatternContext* context, NUR_Inst* inst, NUR_Operand* dest) {
    if (chipHas<TZC_HW_B0_REGISTER>(context, inst) &&
        !chipHas<TZC_HW_MOVBIX_ANY_MASK>(context, inst))
        dest->swizzle = NUR_ENABLE_X;
}

// The mark says that the index is the same for all threads. By any other, a chip with B0 indexes
// constant registers slowly, so there a uniform array that is read without the mark goes to memory.
void markUniformIndex(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->flags |= NUR_OPNDFLAG_UNIFORM_INDEX;
}
// An index that is a uniform itself.
void markIfUniform(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isUniform(context->matched->src[1])) markUniformIndex(context, inst, operand);
}

// clang-format off
constexpr TZC_PATTERN kRead[] = {
    // What belongs to a vertex or to a patch keeps its index as it is.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .whenAny(allOf<allocatesRegisters, sourceIs<0, isInAttributeMemory>>, sourceIs<1, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    // 64-bit elements are read in two steps: first their low words, then their upper words, one
    // register further. A float as index is made an integer first.
    {{match(NUR_OP_LDARR, o1, o2, o3).when(writesLong, allocatesRegisters, sourceIs<1, isFloat>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(writesLong, allocatesRegisters)},
     {emit(NUR_OP_ADD, t1(by<setInt<kUpperPartOffset>, writeIntX>), o3),
      emit(NUR_OP_LDARR, o1(toLowPart), o2(toLowPart), o3),
      emit(NUR_OP_LDARR, o1(toUpperPart), o2(toLowPart), t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    // A uniform array. For vector graphics any float is taken to be the same for all threads.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, chipHas<TZC_HW_B0_REGISTER>, inVgShader)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<writeIntAddress, markUniformIndex>), t1),
      emit(NUR_OP_LDARR, o1, o2, t2)}},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, chipHas<TZC_HW_B0_REGISTER>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<writeIntAddress, writeXOfB0, markIfUniform>), t1),
      emit(NUR_OP_LDARR, o1, o2, t2)}},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform, sourceIs<1, isFloat>)},
     {emit(NUR_OP_MOVA, t1(inTurn<writeFloatAddress, markIfUniform>), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)}},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform)},
     {emit(NUR_OP_MOVA, t1(inTurn<writeIntAddress, writeXOfB0, markIfUniform>), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)}},
    // any other array
    {{match(NUR_OP_LDARR, o1, o2, o3).when(allocatesRegisters, sourceIs<1, isFloat>)},
     {emit(NUR_OP_MOVA, t1(writeFloatAddress), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)}},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(allocatesRegisters)},
     {emit(NUR_OP_MOVA, t1(writeIntAddress), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)}},
};

// As above: 64-bit elements in two steps, then a float or an integer as index.
constexpr TZC_PATTERN kWrite[] = {
    {{match(NUR_OP_STARR, o1, o2, o3)
          .whenAny(allOf<allocatesRegisters, destIs<isInAttributeMemory>>, sourceIs<0, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_STARR, o1, o2, o3).when(writesLong, allocatesRegisters, sourceIs<0, isFloat>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o2),
      emit(NUR_OP_STARR, o1, t1, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(writesLong, allocatesRegisters)},
     {emit(NUR_OP_ADD, t1(by<setInt<kUpperPartOffset>, writeIntX>), o2),
      emit(NUR_OP_STARR, o1(toLowPart), o2, o3(toLowPart)),
      emit(NUR_OP_STARR, o1(toLowPart), t1, o3(toUpperPart))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(allocatesRegisters, sourceIs<0, isFloat>)},
     {emit(NUR_OP_MOVA, t1(writeFloatAddress), o2),
      emit(NUR_OP_STARR, o1, t1, o3)}},
    {{match(NUR_OP_STARR, o1, o2, o3).when(allocatesRegisters)},
     {emit(NUR_OP_MOVA, t1(writeIntAddress), o2),
      emit(NUR_OP_STARR, o1, t1, o3)}},
};
// clang-format on

}  // namespace

PatternList arrayPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LDARR:
            return kRead;
        case NUR_OP_STARR:
            return kWrite;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_ARRAYS
#include "lower/patterns/established_names.h"
