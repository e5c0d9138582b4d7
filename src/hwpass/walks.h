// Walks over a whole shader, and the small questions that the hardware passes ask on the way.
#pragma once

#include "nur/code/opcode_classes.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"

// Other rooms have helpers of the same names, which the linker must not take for these.
namespace tzc::inline hwpass {

// The instructions of all functions. As in instsOf, the loop may delete the one that it stands on,
// and what it inserts around its place is not visited.
class AllInsts {
  public:
    explicit AllInsts(const NUR_Shader* shader) : function_(functionsOf(shader).begin()) {
        enterFunction();
    }
    AllInsts begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return !inst_; }
    NUR_Inst* operator*() const { return inst_; }
    void operator++() {
        if (!standOn(next_)) enterFunction();
    }

  private:
    using FunctionIterator = decltype(functionsOf(nullptr).begin());

    bool standOn(NUR_Inst* inst) {
        inst_ = inst;
        next_ = inst ? inst->next : nullptr;
        return inst;
    }
    void enterFunction() {
        while (!inst_ && function_ != FunctionIterator()) standOn(firstInst(*function_++));
    }

    FunctionIterator function_;
    NUR_Inst* inst_ = nullptr;
    NUR_Inst* next_ = nullptr;
};

template <class Predicate>
bool anyInst(const NUR_Shader* shader, Predicate holds) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (holds(inst)) return true;
    }
    return false;
}

// All that an instruction reads, also inside texture modifiers, argument lists and array operands.
class AllSources {
  public:
    explicit AllSources(NUR_Inst* inst) {
        NUR_SrcOperandIterator_Init(inst, &walk_);
        ++*this;
    }
    AllSources begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return !source_; }
    NUR_Operand* operator*() const { return source_; }
    void operator++() { source_ = NUR_SrcOperandIterator_Next(&walk_); }

  private:
    NUR_SrcOperandIterator walk_;
    NUR_Operand* source_;
};

// ---- operands; all of these take null

inline NUR_Operand* sourceAt(const NUR_Inst* inst, uint32_t index) {
    return index < inst->srcCount ? inst->src[index] : nullptr;
}
inline bool isOfKind(const NUR_Operand* operand, uint32_t kind) {
    return operand && operand->kind == kind;
}
// What a symbol operand names; null for all other operands.
inline NUR_Symbol* symbolIn(const NUR_Operand* operand) {
    return isOfKind(operand, NUR_OPND_SYMBOL) || isOfKind(operand, NUR_OPND_VIRREG)
               ? operand->symbol
               : nullptr;
}
// The same where that is a uniform, sampler or image.
inline NUR_Symbol* uniformIn(const NUR_Operand* operand) {
    NUR_Symbol* symbol = symbolIn(operand);
    return symbol && hasUniform(symbol) && symbol->uniform ? symbol : nullptr;
}
// The row of the unknown type for what has no built-in one.
inline const NUR_BuiltinTypeInfo& typeInfoOf(const NUR_Operand* operand) {
    const bool isBuiltin = operand && isBuiltinType(operand->typeId);
    return builtinType(isBuiltin ? operand->typeId : uint32_t{NUR_TYPE_UNKNOWN});
}

// Whether the register that a symbol operand names is known only when the shader runs.
inline bool hasRunTimeIndex(const NUR_Operand* operand) {
    return !operand->isImmediateIndex && operand->indexMode != NUR_INDEX_NONE;
}
// The registers from the start of its symbol that are known beforehand.
inline int32_t constantIndexOf(const NUR_Operand* operand) {
    return operand->subIndex + (operand->isImmediateIndex ? operand->index : 0);
}
inline bool isIndexed(const NUR_Operand* operand) {
    return hasRunTimeIndex(operand) || constantIndexOf(operand) != 0;
}
inline bool isArrayOfLoad(const NUR_Inst* inst, const NUR_Operand* operand) {
    return inst->opcode == NUR_OP_LDARR && operand == inst->src[0];
}

// ---- types

inline uint32_t vectorType(uint32_t componentTypeId, uint32_t componentCount) {
    return NUR_TypeId_ComposeNonOpaqueType(componentTypeId, componentCount, 1);
}
// What is left of a type without its arrays; the unknown type when that is no built-in one.
inline const NUR_BuiltinTypeInfo& innermostType(const NUR_Shader* shader, uint32_t typeId) {
    while (!isBuiltinType(typeId)) {
        const NUR_Type* type = typeAt(shader, typeId);
        typeId = type && type->kind == NUR_TYPEKIND_ARRAY ? type->baseTypeId
                                                          : uint32_t{NUR_TYPE_UNKNOWN};
    }
    return builtinType(typeId);
}
// 1 for what is no array.
inline uint32_t elementCountOf(const NUR_Symbol* symbol) {
    const NUR_Type* type = typeAt(shaderOf(symbol), symbol->typeId);
    return type && type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1;
}

}  // namespace tzc::inline hwpass
