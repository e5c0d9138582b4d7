// What the checks for operands that do not go together have in common. misfits.cpp chooses among
// them by the opcode.
#pragma once

#include "lower/high/expand.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/type/table.h"

namespace tzc::misfits {

// The operand's type, or null when the operand holds no value in registers.
inline const NUR_BuiltinTypeInfo* valueTypeOf(const NUR_Operand* operand) {
    const uint32_t kind = operand->kind;
    if (kind != NUR_OPND_SYMBOL && kind != NUR_OPND_CONST && kind != NUR_OPND_IMMEDIATE)
        return nullptr;
    const NUR_BuiltinTypeInfo& type = typeInfo(operand->typeId);
    return type.flags & NUR_BUILTIN_HAS_DATA ? &type : nullptr;
}

inline bool holdsFloats(const NUR_BuiltinTypeInfo* type) {
    return type && type->flags & NUR_BUILTIN_FLOAT;
}

// Whether both hold floats or neither does. A half is no float either: only CONVERT leads from one
// to the other.
inline bool areAlike(const NUR_BuiltinTypeInfo& a, const NUR_BuiltinTypeInfo& b) {
    if (!holdsFloats(&a) || !holdsFloats(&b)) return holdsFloats(&a) == holdsFloats(&b);
    return (a.componentTypeId == NUR_TYPE_HALF) == (b.componentTypeId == NUR_TYPE_HALF);
}

inline bool isMatrix(const NUR_BuiltinTypeInfo* type) {
    return type && type->kind == NUR_TYPEKIND_MATRIX;
}

// Whether the symbol is a variable, a register of one, or a uniform.
inline bool holdsValue(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_VIRREG ||
           symbol->kind == NUR_SYM_UNIFORM;
}

inline bool readsOneChannel(const NUR_Operand* source) {
    return source->swizzle % NUR_SWIZZLE_YYYY == 0;  // XXXX, YYYY, ZZZZ and WWWW
}

inline const NUR_Symbol* symbolOfKinds(const NUR_Operand* operand, uint32_t kind,
                                       uint32_t otherKind) {
    if (operand->kind != NUR_OPND_SYMBOL) return nullptr;
    const NUR_Symbol* symbol = operand->symbol;
    return symbol->kind == kind || symbol->kind == otherKind ? symbol : nullptr;
}
inline const NUR_Symbol* textureIn(const NUR_Operand* operand) {
    return symbolOfKinds(operand, NUR_SYM_SAMPLER, NUR_SYM_IMAGE);
}
inline const NUR_Symbol* blockIn(const NUR_Operand* operand) {
    return symbolOfKinds(operand, NUR_SYM_UBO, NUR_SYM_BUFFER);
}

// Whether code cannot write there by a name, as it can to a variable that is no input.
inline bool isReadOnly(const NUR_Operand* operand) {
    const NUR_Symbol* variable = symbolOfKinds(operand, NUR_SYM_VARIABLE, NUR_SYM_VARIABLE);
    if (!variable)
        return symbolOfKinds(operand, NUR_SYM_UNIFORM, NUR_SYM_UNIFORM) || textureIn(operand) ||
               blockIn(operand);
    return variable->storageClass == NUR_STORAGE_IN ||
           variable->storageClass == NUR_STORAGE_PATCH_IN;
}

TZC_ERR refuseSymbol(const NUR_Inst* inst, const char* what, const NUR_Symbol* symbol);
TZC_ERR refuseTypes(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& a,
                    const NUR_BuiltinTypeInfo& b);
TZC_ERR refuseModifier(const NUR_Inst* inst, const char* operand, uint32_t modifier);
// Of an operation on scalars and vectors, which would read only some columns of a matrix.
TZC_ERR refuseMatrices(const NUR_Inst* inst, std::span<NUR_Operand* const> sources);

// ---- misfits_values.cpp

// What numbers an operation or a function takes, by what it does with them.
enum class Numbers : uint8_t {
    kUnlisted,          // anything else
    kAny,               // converts or compares them
    kCopied,            // copies their bits, which may be meant for another type
    kChosen,            // copies one of them, whose bits are hardly ever meant for another type
    kFloatsOrIntegers,  // computes with them, as the next two do: the result is of their kind
    kFloats,
    kIntegers,
};
Numbers numbersOf(uint32_t opcode);

// Of an operation that makes each component of its result from the same one of its sources, or
// takes only floats or only integers, as LENGTH and BITINSERT do.
TZC_ERR checkValues(const NUR_Inst* inst);
// Of any other, such as a dot product: whether its sources are like its result.
TZC_ERR checkKinds(const NUR_Inst* inst);
// Of a source from which one value is taken as it is. Whatever type it has, a texture is none, and
// a block only integers: its address and its size.
TZC_ERR checkIsOneValue(const NUR_Inst* inst, const NUR_Operand* source);
// One of its sources, and its result.
TZC_ERR checkValue(const NUR_Inst* inst, const NUR_Operand* source, Numbers numbers,
                   const NUR_BuiltinTypeInfo& result);
TZC_ERR checkResult(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result, Numbers numbers);

// ---- misfits_components.cpp

// What a message calls a variable or a constant.
struct SourceName {
    const char* quote;  // around the name
    const char* name;
};
SourceName nameInMessage(const NUR_Operand* source);

// How many components the variable has, or an element of it. Where its type is not one vector, code
// may name all four.
uint32_t componentsOf(const NUR_Operand* operand);
// Whether it is read as one number, and hardly has more.
bool isOneNumber(const NUR_Operand* operand);
// The channels of the result that the source is read for.
uint32_t channelsReadFor(const NUR_Inst* inst, const NUR_Operand* source);
// Whether the swizzle leads from one of the channels to a component that is not there.
TZC_ERR checkComponents(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channels);
// The same of all sources that are read whatever components the result has, such as an index.
TZC_ERR checkReadComponents(const NUR_Inst* inst);
// One number comes from one channel. A swizzle that names more may be a write enable, which only a
// destination has.
void warnOfSwizzle(const NUR_Inst* inst, const NUR_Operand* source);

// Of a source that has the type of one number, and gives several to the components of the result.
void warnOfScalarType(const NUR_Inst* inst, const NUR_Operand* source);
// A constant has nothing behind its last component.
void warnOfShortConstant(const NUR_Inst* inst, const NUR_Operand* source,
                         const NUR_BuiltinTypeInfo& type);

// Whether it is a vector whose swizzle names each component once, in order.
bool isReadWhole(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type);
// A vector that is read whole into a longer result has its last component in the rest of it. Where
// that is one component, as in `color.w = uv.y`, it is meant so.
void warnOfShortVector(const NUR_Inst* inst, const NUR_Operand* source,
                       const NUR_BuiltinTypeInfo& type);
// A source has a component for each of xyzw, also for those that are not written. So `color.zw =
// uv` has the last one of uv twice, unless its swizzle is shifted.
void warnOfUnshiftedVector(const NUR_Inst* inst, const NUR_Operand* source,
                           const NUR_BuiltinTypeInfo& type);
// A vector that goes whole into a shorter variable, and its last components nowhere, such as a vec4
// that is added to a vec2.
void warnOfLongVector(const NUR_Inst* inst, const NUR_Operand* source,
                      const NUR_BuiltinTypeInfo& result, const NUR_BuiltinTypeInfo& type);

// ---- misfits_numbers.cpp

// What gave the variable its value in the channel, if that is one of the few instructions before
// this one; else null. An array has several values.
const NUR_Inst* writerOf(const NUR_Inst* inst, const NUR_Symbol* variable, uint32_t channel);
// Whether a way through the function leads past the instruction. Then something may have been asked
// that keeps a number in the code from doing harm, as where a front end has unrolled a loop:
//
//     if (3 < count) sum += lights[3];
bool mayBeSkipped(const NUR_Inst* inst);
// Where the types are right, but a number in the code can hardly be meant.
void warnOfNumbers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result);
// COMPARE gives all ones for true, and an instruction soon behind it may want a 1.
void warnOfMask(const NUR_Inst* inst);
// ANY and ALL of a kernel ask integers for their highest bit, which SET leaves 0.
void warnOfHighestBit(const NUR_Inst* inst);
// Which of two numbers is less may depend on the sign of one. And only a mask is less than 0, and
// no other boolean.
void warnOfSign(const NUR_Inst* inst);
// A char or short is compared in full, so a loop while a uchar is below 256 never ends. And a
// choice by a boolean that has NUR_COND_NE for NUR_COND_NZ compares it with the number to be
// chosen.
void warnOfNarrowType(const NUR_Inst* inst);
// NOT_BITWISE turns only a mask round. Of what is not true or 1 it makes -1 or -2.
void warnOfTurnedBits(const NUR_Inst* inst);

// ---- misfits_aggregates.cpp

// Of an operation whose result is a whole array or struct.
TZC_ERR checkAggregate(const NUR_Inst* inst);
// Of a source that is copied or stored whole, behind which other variables lie: whether it has as
// many registers as the result.
TZC_ERR checkFillsResult(const NUR_Inst* inst, const NUR_Operand* source);
// Whether each register of a value has the same in both types. A matrix may stand for an array.
bool haveSameRegisters(const NUR_Shader* shader, uint32_t idA, uint32_t idB);

// ---- misfits_products.cpp

// Whether the result may be made of the source. Only products take a matrix and a vector; a scalar
// goes into everything, and nothing but a matrix comes of a matrix.
bool fitsShape(const NUR_BuiltinTypeInfo& result, const NUR_BuiltinTypeInfo& source);
// Of one that adds up the products of components. It takes as many as the types of the vectors
// have, or a normalized result has: all four of a vec4 whose swizzle names its xyz.
void warnOfRepeatedComponent(const NUR_Inst* inst, std::span<NUR_Operand* const> vectors);
// Of a MUL or a DOT.
TZC_ERR checkProduct(const NUR_Inst* inst);
// Of DP2 to DP4, which say themselves how many components they read.
TZC_ERR checkDotProduct(const NUR_Inst* inst);
// Of a CROSS, or of the function with its arguments.
TZC_ERR checkCross(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                   std::span<NUR_Operand* const> vectors);

// ---- misfits_intrinsics.cpp

TZC_ERR checkIntrinsic(const NUR_Inst* inst);
// Refuses more arguments than the function takes.
TZC_ERR checkArgumentCount(const NUR_Inst* inst);

// ---- misfits_vertices.cpp

// Whether the stage reaches other vertices.
TZC_ERR checkAttributeAccess(const NUR_Inst* inst);
TZC_ERR checkAttributeLoad(const NUR_Inst* inst);
TZC_ERR checkAttributeStore(const NUR_Inst* inst);

// ---- misfits_memory.cpp

TZC_ERR checkAccess(const NUR_Inst* inst);
// Behind the address of a storage block stands how many bytes are bound. Code wants that for the
// length of the last array, which nobody may have marked as one without a length.
void warnOfSize(const NUR_Inst* inst, const NUR_Operand* source);
// The code does what it says whatever the qualifiers are, so one of the two is a mistake.
void warnOfBrokenQualifier(const NUR_Inst* inst, const NUR_Symbol* symbol);

// ---- misfits_textures.cpp

TZC_ERR checkTexture(const NUR_Inst* inst);
// Of a function that asks a texture or an image, such as IMAGE_QUERY_SIZE.
TZC_ERR checkQuery(const NUR_Inst* inst);
// Of a texture or an image, whose code goes by the type of the operand: whether that is its own,
// but for the comparison of a depth texture.
TZC_ERR checkOwnType(const NUR_Inst* inst, const NUR_Operand* resource);

// ---- misfits_images.cpp

// Of an operation that reads or writes a texel, or gives its address, such as IMG_LOAD. And of a
// function that does, such as IMAGE_LOAD.
TZC_ERR checkImage(const NUR_Inst* inst);
TZC_ERR checkImageFunction(const NUR_Inst* inst);

// ---- misfits_bindings.cpp

TZC_ERR checkTextureBinding(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT& layout);

}  // namespace tzc::misfits
