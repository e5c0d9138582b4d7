// Ranges over what a shader holds, so that code reads as what it does:
//
//     for (NUR_Function* function : functionsOf(shader))
//         for (NUR_Inst* inst : instsOf(function))
//             for (NUR_Operand*& source : sourcesOf(inst)) ...
#pragma once

#include <algorithm>
#include <span>

#include "nur/flow.h"
#include "support/block_table.h"
#include "support/list.h"
#include "tzc/nur/nur.h"

namespace tzc {

// A run of instructions. The loop may delete the one that it stands on, but not the next one;
// what it inserts behind its place is not visited.
class InstRange {
  public:
    class Iterator {
      public:
        Iterator(NUR_Inst* inst, NUR_Inst* last)
            : inst_(inst), next_(inst && inst != last ? inst->next : nullptr), last_(last) {}
        NUR_Inst* operator*() const { return inst_; }
        Iterator& operator++() { return *this = Iterator(next_, last_); }
        bool operator==(const Iterator& other) const { return inst_ == other.inst_; }

      private:
        NUR_Inst* inst_;
        NUR_Inst* next_;
        NUR_Inst* last_;
    };

    InstRange(NUR_Inst* first, NUR_Inst* last) : first_(first), last_(last) {}
    Iterator begin() const { return Iterator(first_, last_); }
    Iterator end() const { return Iterator(nullptr, nullptr); }

  private:
    NUR_Inst* first_;
    NUR_Inst* last_;
};

inline NUR_Inst* firstInst(const NUR_Function* function) {
    return headOf<NUR_Inst>(function->insts);
}
inline NUR_Inst* lastInst(const NUR_Function* function) {
    return tailOf<NUR_Inst>(function->insts);
}
inline InstRange instsOf(const NUR_Function* function) {
    return {firstInst(function), lastInst(function)};
}
inline InstRange instsOf(const TZC_BASIC_BLOCK* block) {
    return {block->first, block->last};
}

// The block whose code comes next; behind the last one, the exit. Null for an empty block, which
// has no place in the code, and when there is none.
inline TZC_BASIC_BLOCK* nextInOrder(const TZC_BASIC_BLOCK* block) {
    if (!block->last && block->flowKind != TZC_FLOW_ENTRY) return nullptr;
    const NUR_Inst* next = block->last ? block->last->next : firstInst(functionOf(block));
    if (next) return next->inBlock ? next->block : nullptr;
    TZC_BASIC_BLOCK* exit = exitBlock(block->cfg);
    return exit != block ? exit : nullptr;
}

inline bool isConditionalJump(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_JMPC || inst->opcode == NUR_OP_JMP_ANY;
}
inline bool isJump(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_JMP || isConditionalJump(inst);
}
// The label that a jump names, null for anything else.
inline NUR_Label* jumpTarget(const NUR_Inst* inst) {
    return isJump(inst) && inst->dest && inst->dest->kind == NUR_OPND_LABEL ? inst->dest->label
                                                                            : nullptr;
}

inline std::span<NUR_Operand*> sourcesOf(NUR_Inst* inst) {
    return {inst->src, inst->srcCount};
}
inline std::span<NUR_Operand* const> sourcesOf(const NUR_Inst* inst) {
    return {inst->src, inst->srcCount};
}

// Kinds of operands that point at a symbol.
inline bool namesSymbol(uint32_t operandKind) {
    constexpr uint32_t kUnnamedKinds = 1 << 14 | 1 << 20;  // nothing here makes these
    constexpr uint32_t kKinds = 1 << NUR_OPND_SYMBOL | 1 << NUR_OPND_VIRREG |
                                1 << NUR_OPND_SAMPLER_INDEXING | 1 << NUR_OPND_SIZEOF |
                                1 << NUR_OPND_OFFSETOF | kUnnamedKinds;
    return kKinds >> operandKind & 1;
}

// An operand has 20 bits for its index, of which a number needs one for its sign.
inline constexpr uint32_t kIndexBits = 20;
inline constexpr uint32_t kIndexLimit = 1u << (kIndexBits - 1);
// The greatest constant offset (subIndex) that it has room for beside a register as its index.
inline constexpr int32_t kMaxSubIndex = 3;

// NUR_Uniform::bindingKey of one that is no argument of a kernel.
inline constexpr uint32_t kNoArgument = 0xfff;

// Whether one channel of a register gives the operand's index. The register's symbol has the id
// indexSymbolId(), which has no room for that of a function's own symbol.
inline bool isIndexedByRegister(const NUR_Operand* operand) {
    return !operand->isImmediateIndex && operand->indexMode >= NUR_INDEX_X &&
           operand->indexMode <= NUR_INDEX_W;
}
inline uint32_t indexSymbolId(const NUR_Operand* operand) {
    return static_cast<uint32_t>(operand->index) & ((1u << kIndexBits) - 1);
}

// Null entries are possible.
inline std::span<NUR_Operand*> argsOf(NUR_Parameters* list) {
    return {list->args, list->count};
}
inline std::span<NUR_PhiOperand> operandsOf(NUR_PhiOperandArray* array) {
    return {array->operands, array->count};
}

inline std::span<uint32_t> idsOf(const NUR_IdList& list) {
    return {list.ids, list.count};
}

// Where precisions mean nothing and types have names of their own.
inline bool isOpenClKernel(const NUR_Shader* shader) {
    return shader->kind == NUR_SHADER_COMPUTE && shader->clientApi == NUR_API_CL;
}

// In the order they were made.
inline auto functionsOf(const NUR_Shader* shader) {
    return dataListOf<NUR_Function>(shader->functions);
}
inline auto kernelsOf(const NUR_Shader* shader) {
    return dataListOf<NUR_Function>(shader->kernelFunctions);
}

// ---- what an id of the shader's tables names; null when it names nothing

inline NUR_Type* typeAt(const NUR_Shader* shader, uint32_t typeId) {
    return static_cast<NUR_Type*>(findEntry(shader->typeTable, typeId));
}
// Whether the type is one of the shader's own. Every shader has the built-in ones.
inline bool ownsType(const NUR_Shader* shader, const NUR_Type* type) {
    return type->typeId < NUR_TYPE_BUILTIN_COUNT || typeAt(shader, type->typeId) == type;
}
inline NUR_Const* constantAt(const NUR_Shader* shader, uint32_t constId) {
    return static_cast<NUR_Const*>(findEntry(shader->constTable, constId));
}
// Of the shader's own symbols; NUR_Function_GetSymFromId takes the ids of a function's as well.
inline NUR_Symbol* symbolAt(const NUR_Shader* shader, uint32_t symbolId) {
    return static_cast<NUR_Symbol*>(findEntry(shader->symbalTable, symbolId));
}
// An empty text for an id that names none.
inline const char* textAt(const NUR_Shader* shader, uint32_t nameId) {
    const void* text = findEntry(shader->stringTable, nameId);
    return text ? static_cast<const char*>(text) : "";
}

inline const char* nameOfFunction(const NUR_Function* function) {
    return textAt(function->shader, symbolAt(function->shader, function->symbolId)->nameId);
}

// Registers and constants have a number in place of a name.
inline bool hasName(const NUR_Symbol* symbol) {
    return symbol->kind != NUR_SYM_VIRREG && symbol->kind != NUR_SYM_CONST;
}
inline bool isNamed(const NUR_Symbol* symbol, uint32_t nameId) {
    return hasName(symbol) && symbol->nameId == nameId;
}
inline NUR_Shader* shaderOf(const NUR_Symbol* symbol) {
    return symbol->flags & NUR_SYMFLAG_LOCAL ? symbol->ownerFunction->shader : symbol->ownerShader;
}

// Symbols whose storage class is a NUR_UniformKind.
inline bool isUniformLike(const NUR_Symbol* symbol) {
    constexpr uint32_t kKinds = 1 << NUR_SYM_UNIFORM | 1 << NUR_SYM_UBO | 1 << NUR_SYM_SAMPLER |
                                1 << NUR_SYM_SAMPLER_T | 1 << NUR_SYM_IMAGE | 1 << NUR_SYM_IMAGE_T;
    return kKinds >> symbol->kind & 1;
}
// Those that have a NUR_Uniform.
inline bool hasUniform(const NUR_Symbol* symbol) {
    return isUniformLike(symbol) && symbol->kind != NUR_SYM_UBO;
}

// NUR_Type_GetVirRegCount() takes it for the outer length that the array's type gives.
inline constexpr uint32_t kOwnLength = UINT32_MAX;
// An array sized at run time counts as one element.
inline uint32_t arrayLengthOf(const NUR_Type* array) {
    return array->flags & NUR_TYPEFLAG_UNSIZED_ARRAY ? 1 : array->arrayLength;
}
// What an array, also one of arrays, is made of; the type itself for others.
inline const NUR_Type* typeInsideArrays(const NUR_Shader* shader, const NUR_Type* type) {
    while (type && type->kind == NUR_TYPEKIND_ARRAY) type = typeAt(shader, type->baseTypeId);
    return type;
}
inline const NUR_Type* typeInsideArrays(const NUR_Shader* shader, uint32_t typeId) {
    return typeInsideArrays(shader, typeAt(shader, typeId));
}
// The length of an array; 1 for any other variable.
inline uint32_t outerLengthOf(const NUR_Symbol* symbol) {
    const NUR_Type* type = typeAt(shaderOf(symbol), symbol->typeId);
    return type && type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1;
}
// The same, but an array of arrays has all elements of the inner ones.
inline uint32_t elementCountOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    uint64_t count = 1;
    for (const NUR_Type* type = typeAt(shader, symbol->typeId);
         type && type->kind == NUR_TYPEKIND_ARRAY; type = typeAt(shader, type->baseTypeId)) {
        count = std::min<uint64_t>(count * arrayLengthOf(type), UINT32_MAX);
    }
    return static_cast<uint32_t>(count);
}
// The type of an array uniform with a value, which has one constant for each element; else null.
inline const NUR_Type* constArrayType(const NUR_Shader* shader, const NUR_Symbol& symbol,
                                      const NUR_Uniform& uniform) {
    if (!(symbol.flags & NUR_UNIFLAG_INITIALIZED)) return nullptr;
    const uint32_t typeId = symbol.typeId == NUR_NONE ? uniform.typeId : symbol.typeId;
    const NUR_Type* type = typeAt(shader, typeId);
    return type && type->kind == NUR_TYPEKIND_ARRAY ? type : nullptr;
}
// The symbol ids of a struct's fields.
inline std::span<uint32_t> fieldsOf(const NUR_Type* structType) {
    return structType->fields ? idsOf(*structType->fields) : std::span<uint32_t>();
}

}  // namespace tzc
