// The index of an array in registers goes through an address register, which MOVA writes. Which one
// that is, the register allocator decides: chips may have a second one, B0, for the indexes of
// uniform arrays. B0 takes no floats, and chips without TZC_HW_MOVBIX_ANY_MASK write only its x.
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"

namespace tzc {

using namespace notation;

namespace {

bool isAttribute(const NUR_Operand* operand) {
    return NUR_Operand_IsPerPatch(operand) || NUR_Operand_IsArrayedPerVertex(operand);
}

// There is no index, or it lies in an address register already.
bool needsNoMove(const NUR_Operand* index) {
    return !isDefined(index) ||
           (index->kind == NUR_OPND_SYMBOL && index->symbol->kind == NUR_SYM_VIRREG &&
            index->symbol->storageClass == NUR_STORAGE_ADDR_REG);
}

// For the row that copies the index: its destination becomes a scalar of this type, in the channel
// that the index is read from.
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

// The mark says that the index is the same for all threads. By any other, a chip with B0 indexes
// constant registers slowly, so there a uniform array that is read without the mark goes to memory.
void markUniformIndex(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->flags |= NUR_OPNDFLAG_UNIFORM_INDEX;
}
// A new operand has no mark. This says in the table that the index may differ between threads.
void unmarkUniformIndex(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->flags &= ~NUR_OPNDFLAG_UNIFORM_INDEX;
}

// Conditions on an array read, whose second source is the index. They do not hold for the legacy
// code generator, which chooses its address registers itself.
constexpr auto arrayIsUniform = allOf<sourceIs<0, isUniform>, allocatesRegisters>;
constexpr auto indexIsUniform = allOf<sourceIs<1, isUniform>, allocatesRegisters>;

constexpr auto makeIntAddress = inTurn<typeAsIndex<NUR_TYPE_INT>, makeAddressRegister>;
constexpr auto makeFloatAddress = inTurn<typeAsIndex<NUR_TYPE_FLOAT>, makeAddressRegister>;

// clang-format off
// LDARR result, array, index
constexpr TZC_PATTERN kRead[] = {
    // What belongs to a vertex or to a patch keeps its index as it is.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .whenAny(allOf<allocatesRegisters, sourceIs<0, isAttribute>>, sourceIs<1, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    // 64-bit elements are read in two steps: first their low words, then their upper words, one
    // register further. A float as index is made an integer first.
    {{match(NUR_OP_LDARR, o1, o2, o3).when(writesLong, allocatesRegisters, sourceIs<1, isFloat>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_LDARR, o1, o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(writesLong, allocatesRegisters)},
     {emit(NUR_OP_ADD, t1(by<setInt<kUpperPartOffset>, writeIntX>), o3),
      emit(NUR_OP_LDARR, o1, o2(bothToLowPart), o3),
      emit(NUR_OP_LDARR, o1, o2(inTurn<toLowPart, onDest<toUpperPart>>), t1)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    // The rows for uniform arrays differ in three things:
    //
    //     the chip has B0, and the index is a float    F2I comes first
    //     the chip has B0, but writes only its x       writeX
    //     the index is the same for all threads        markUniformIndex
    //
    // Without writeX, an index in another channel is moved once more by the register allocator. The
    // first row leaves it to that.
    //
    // First an index that is a uniform too, and so the same for all threads. For vector graphics
    // any float counts as one.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, chipHas<TZC_HW_B0_REGISTER>, inVgShader)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<makeIntAddress, markUniformIndex>), t1),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t2(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, indexIsUniform, chipHas<TZC_HW_B0_REGISTER>,
                chipHas<TZC_HW_MOVBIX_ANY_MASK>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<makeIntAddress, markUniformIndex>), t1),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t2(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, indexIsUniform, chipHas<TZC_HW_B0_REGISTER>,
                unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<makeIntAddress, markUniformIndex, writeX>), t1),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t2(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform, sourceIs<1, isFloat>, indexIsUniform)},
     {emit(NUR_OP_MOVA, t1(inTurn<makeFloatAddress, markUniformIndex>), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_FLOAT>>), o2, t1(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, indexIsUniform, chipHas<TZC_HW_B0_REGISTER>,
                unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>)},
     {emit(NUR_OP_MOVA, t1(inTurn<makeIntAddress, markUniformIndex, writeX>), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t1(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform, indexIsUniform)},
     {emit(NUR_OP_MOVA, t1(inTurn<makeIntAddress, markUniformIndex>), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t1(markUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    // Then an index that may differ between threads. It too is made an integer for B0, which it
    // gets if the array stays in constant registers after all.
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, chipHas<TZC_HW_B0_REGISTER>,
                chipHas<TZC_HW_MOVBIX_ANY_MASK>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(makeIntAddress), t1),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t2(unmarkUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, sourceIs<1, isFloat>, chipHas<TZC_HW_B0_REGISTER>,
                unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o3),
      emit(NUR_OP_MOVA, t2(inTurn<makeIntAddress, writeX>), t1),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t2(unmarkUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform, sourceIs<1, isFloat>)},
     {emit(NUR_OP_MOVA, t1(makeFloatAddress), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_FLOAT>>), o2, t1(unmarkUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3)
          .when(arrayIsUniform, chipHas<TZC_HW_B0_REGISTER>,
                unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>)},
     {emit(NUR_OP_MOVA, t1(inTurn<makeIntAddress, writeX>), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t1(unmarkUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(arrayIsUniform)},
     {emit(NUR_OP_MOVA, t1(makeIntAddress), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t1(unmarkUniformIndex))},
     TZC_PATTERN_UNTYPED_TEMPS},
    // Any other array
    {{match(NUR_OP_LDARR, o1, o2, o3).when(allocatesRegisters, sourceIs<1, isFloat>)},
     {emit(NUR_OP_MOVA, t1(makeFloatAddress), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_FLOAT>>), o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_LDARR, o1, o2, o3).when(allocatesRegisters)},
     {emit(NUR_OP_MOVA, t1(makeIntAddress), o3),
      emit(NUR_OP_LDARR, o1(onSource<1, setType<NUR_TYPE_INT>>), o2, t1)},
     TZC_PATTERN_UNTYPED_TEMPS},
};

// STARR array, index, value. As above: 64-bit elements in two steps, then a float or an integer as
// index.
constexpr TZC_PATTERN kWrite[] = {
    {{match(NUR_OP_STARR, o1, o2, o3)
          .whenAny(allOf<allocatesRegisters, destIs<isAttribute>>, sourceIs<0, needsNoMove>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_STARR, o1, o2, o3).when(writesLong, allocatesRegisters, sourceIs<0, isFloat>)},
     {emit(NUR_OP_F2I, t1(typeAsIndex<NUR_TYPE_INT>), o2),
      emit(NUR_OP_STARR, o1, t1, o3)},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(writesLong, allocatesRegisters)},
     {emit(NUR_OP_ADD, t1(by<setInt<kUpperPartOffset>, writeIntX>), o2),
      emit(NUR_OP_STARR, o1, o2, o3(bothToLowPart)),
      emit(NUR_OP_STARR, o1(toLowPart), t1, o3(toUpperPart))},
     TZC_PATTERN_UNTYPED_TEMPS | TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_STARR, o1, o2, o3).when(allocatesRegisters, sourceIs<0, isFloat>)},
     {emit(NUR_OP_MOVA, t1(makeFloatAddress), o2),
      emit(NUR_OP_STARR, o1(onSource<0, setType<NUR_TYPE_FLOAT>>), t1, o3)},
     TZC_PATTERN_UNTYPED_TEMPS},
    {{match(NUR_OP_STARR, o1, o2, o3).when(allocatesRegisters)},
     {emit(NUR_OP_MOVA, t1(makeIntAddress), o2),
      emit(NUR_OP_STARR, o1(onSource<0, setType<NUR_TYPE_INT>>), t1, o3)},
     TZC_PATTERN_UNTYPED_TEMPS},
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
