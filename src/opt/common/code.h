// What the optimiser's passes ask of instructions and operands, and the small changes that several
// of them make. Nothing here knows of def-use information.
//
// A *lane* is a position of a source's swizzle, a *channel* one of a register.
#pragma once

#include <array>
#include <bit>
#include <utility>

#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

namespace tzc {

// ---- walks

// visit(NUR_Operand*) for every source, and for what argument lists and texture modifiers hold.
template <class Visit>
void forEachSource(NUR_Inst* inst, Visit visit) {
    for (NUR_Operand* source : AllSources(inst)) visit(source);
}

inline uint32_t instCountOf(const NUR_Function* function) {
    return tzcBILST_GetNodeCount(&function->insts);
}

inline bool isLibrary(const NUR_Shader* shader) {
    return !shader->mainFunction || shader->kind == NUR_SHADER_LIBRARY || shader->isLibrary;
}
// Whether functions may be called by code that the shader does not hold yet. Drivers leave out the
// clean-ups of the middle level where others will link to the shader.
inline bool awaitsCallers(const NUR_Shader* shader) {
    return isLibrary(shader) || shader->flags & NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS;
}

// Copies are not propagated across the blocks of longer functions: that costs more and more for
// each instruction.
uint32_t propagationLimit(uint32_t patchId);

// ---- types

inline bool isFloatType(uint32_t typeId) {
    return typeFlagsOf(typeId) & NUR_BUILTIN_FLOAT;
}
// Whether the type is an integer or a boolean.
inline bool isIntegerType(uint32_t typeId) {
    return typeFlagsOf(typeId) & NUR_BUILTIN_INTEGER_OR_BOOL;
}
// Whether both types are of floats, or both of whole numbers and booleans.
inline bool areSameClass(uint32_t a, uint32_t b) {
    return (isFloatType(a) && isFloatType(b)) || (isIntegerType(a) && isIntegerType(b));
}
// The vector of the same scalar that reaches up to the last of the channels.
inline uint32_t typeCovering(uint32_t typeId, uint32_t channels) {
    const auto count = static_cast<uint32_t>(std::bit_width(channels));
    return NUR_TypeId_ComposeNonOpaqueType(scalarTypeOf(typeId), count, 1);
}

// ---- operands

// Whether the operand changes the value on its way: by a modifier, by rounding or by a shift.
inline bool isModifiedOrShifted(const NUR_Operand* operand) {
    return operand->modifier || operand->rounding || operand->leftShift;
}
inline bool namesUniform(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SYMBOL && hasUniform(operand->symbol);
}
// Whether others may write the buffer or image at any time, be it through another binding.
inline bool readsVolatile(const NUR_Inst* inst) {
    const bool isLoad = isPlainLoad(inst->opcode);
    return (isLoad && inst->isKept) ||
           ((isLoad || isImageAccess(inst->opcode)) && namesUniform(inst->src[0]) &&
            inst->src[0]->symbol->qualifier & NUR_QUALIFIER_VOLATILE);
}
// Whether the instruction loads from a uniform block, which no shader can change.
inline bool readsUniformBlock(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LOAD && namesUniform(inst->src[0]) &&
           inst->src[0]->symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
}
// Whether the instruction reads what another thread may write at any time.
inline bool readsChangingMemory(const NUR_Inst* inst) {
    return readsMemory(inst->opcode) && !readsUniformBlock(inst);
}

// The register that the operand names, NUR_NONE for any other operand.
inline uint32_t regOf(const NUR_Operand* operand) {
    const bool isSymbol =
        operand && (operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_SAMPLER_INDEXING);
    if (!isSymbol) return NUR_NONE;
    const NUR_Symbol* symbol = operand->symbol;
    return symbol->kind == NUR_SYM_VIRREG     ? symbol->regNumber
           : symbol->kind == NUR_SYM_VARIABLE ? symbol->firstVirReg
                                              : NUR_NONE;
}
// Unlike namesRegister(), this takes a sampler's index too, but no variable without registers.
inline bool hasRegNumber(const NUR_Operand* operand) {
    return regOf(operand) != NUR_NONE;
}
// Whether the register is neither an input or output, nor a parameter, by whose moves the calls are
// understood.
bool isPrivate(const NUR_Operand* operand);
bool namesInput(const NUR_Operand* operand);
bool namesOutput(const NUR_Operand* operand);

// The lanes of a source that its instruction uses.
uint32_t lanesOf(const NUR_Inst* inst, const NUR_Operand* source);
// Whether the instruction learns from the source's type how many components there are, so that a
// scalar cannot stand in for it.
bool isWidthTakenFromType(const NUR_Inst* inst, const NUR_Operand* source);

// The same channels of a run of registers.
struct Regs {
    uint32_t first = 0;
    uint32_t count = 0;
    uint32_t channels = 0;

    bool operator==(const Regs&) const = default;
    explicit operator bool() const { return count && channels; }
    bool overlaps(const Regs& other) const {
        return channels & other.channels && first < other.first + other.count &&
               other.first < first + count;
    }
};

// ---- instructions

inline bool isImmediate(const NUR_Operand* operand, uint32_t bits) {
    return operand->kind == NUR_OPND_IMMEDIATE && operand->immediate == bits &&
           !isModifiedOrShifted(operand);
}

// Whether the source reads the whole result, which is one number.
inline bool readsResultOf(const NUR_Operand* source, const NUR_Inst* inst) {
    return inst->dest->swizzle == NUR_ENABLE_X && hasRegNumber(source) &&
           source->swizzle == NUR_SWIZZLE_XXXX && regOf(source) == regOf(inst->dest) &&
           !isIndexed(source) && !isModifiedOrShifted(source) && !isModifiedOrShifted(inst->dest);
}

inline bool isCall(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_CALL || inst->opcode == NUR_OP_ICALL ||
           inst->opcode == NUR_OP_EXTCALL;
}
inline bool mayTouchArray(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LDARR || inst->opcode == NUR_OP_STARR ||
           inst->opcode == NUR_OP_COPY;
}
inline bool isDotProduct(uint32_t opcode) {
    return opcode >= NUR_OP_DP2 && opcode <= NUR_OP_DP4;
}

// The registers that the operand of an array access may touch: those of the whole array.
Regs regsOfArrayAccess(NUR_Inst* inst, NUR_Operand* operand, uint32_t channels);
inline Regs regsWritten(NUR_Inst* inst) {
    const uint32_t reg = regOf(inst->dest);
    if (reg == NUR_NONE) return {};
    const uint32_t channels = inst->dest->swizzle;
    return mayTouchArray(inst) ? regsOfArrayAccess(inst, inst->dest, channels)
                               : Regs{reg, 1, channels};
}
inline Regs regsRead(NUR_Inst* inst, NUR_Operand* source) {
    const uint32_t reg = regOf(source);
    if (reg == NUR_NONE) return {};
    const uint32_t channels = channelsRead(inst, source);
    return mayTouchArray(inst) ? regsOfArrayAccess(inst, source, channels) : Regs{reg, 1, channels};
}

// ---- changes

// Adds a register for what the other has held.
TZC_ERR addRegisterLike(NUR_Shader* shader, const NUR_Symbol* other, NUR_Symbol** outReg);

// Makes the instruction a MOV of one of its sources. The others are released.
void becomeMove(NUR_Inst* inst, uint32_t keptSource);
// Makes a conditional jump a JMP.
void becomeJump(NUR_Inst* inst);

// `operand` names the place that `other` names, and keeps all else: type, channels, modifiers.
void nameSamePlace(NUR_Operand* operand, const NUR_Operand* other);
// Makes a source of the instruction, which reads the result of `inner`, read what source `index` of
// `inner` reads:
//     MOV  a.xy, b.zw
//     ADD  c, a.yyyy, d      ADD  c, b.wwww, d
void readThrough(const NUR_Inst* inst, NUR_Operand* source, const NUR_Inst* inner, uint32_t index);

using LaneValues = std::array<uint32_t, NUR_CHANNEL_COUNT>;
// What an immediate or a constant reads, before any modifier.
LaneValues literalValues(const NUR_Shader* shader, const NUR_Operand* literal);
bool areAllEqual(const LaneValues& values, uint32_t lanes);

// A number among the sources of a vision instruction is its modifier, which says how it works.
void becomeVisionModifier(NUR_Operand* immediate);

// These keep the source's modifiers.
void setImmediate(NUR_Operand* source, uint32_t scalarTypeId, uint32_t bits);
// A vector with each lane's value in its own channel.
TZC_ERR setConstant(NUR_Shader* shader, NUR_Operand* source, uint32_t scalarTypeId,
                    const LaneValues& values, uint32_t lanes);
// Like setConstant, but with an immediate where all lanes have one value.
TZC_ERR setLiteral(NUR_Shader* shader, NUR_Operand* source, uint32_t scalarTypeId,
                   const LaneValues& values, uint32_t lanes);

// ---- results in other channels, for all who move them; some names are from the vectoriser

// Whether the operand's type has one word for each component, and takes one register.
bool hasPlainType(const NUR_Operand* operand);
// Whether the instruction computes each channel by itself, from the same lane of its sources.
bool worksByChannel(const NUR_Inst* inst);

// Gives the operand a vector type that reaches up to the last of the channels.
void widenOperandType(NUR_Operand* operand, uint32_t channels);
void TZC_VEC_WidenSymbolType(NUR_Symbol* symbol, uint32_t channels);
// Changes the swizzle as the result of the instruction moves from the lanes `moved` to `places`.
void TZC_VEC_RemapSwizzle(NUR_Operand* source, uint32_t moved, uint32_t places);

}  // namespace tzc
