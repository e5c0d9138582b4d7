// Access chains: from a symbol and a list of indices to an offset, in registers or in bytes.
// Numbers are added up here; indices known only at run time need code. So of block.list[i].z the
// places of `list` in the block and of z in an element make one number, and the code multiplies i
// by the size of an element. In `struct { vec4 a; vec3 list[4]; } s`, s.list[2].y is component y of
// register 3, or the float at byte 52.
//
// A vector cannot be indexed at run time. Its components are copied to an array, which can. So v[i]
// leads to an element of the result's vectorArray: the one that `component` names, or `offset` if
// the result says loadsAttributes.
#include <algorithm>

#include "nur/generate/moves.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

struct Index {
    uint32_t kind = NUR_GENKIND_IMMEDIATE;
    uint32_t value = NUR_NONE;

    bool isNumber() const { return kind == NUR_GENKIND_IMMEDIATE; }
};

class Chain {
  public:
    Chain(NUR_Shader* shader, NUR_Function* function, uint32_t id, NUR_Symbol* base,
          const NUR_AccessChainOptions& options)
        : shader_(shader),
          function_(function),
          id_(id),
          base_(base),
          options_(options),
          code_(Emitter::atEnd(function)) {}

    TZC_ERR follow(const NUR_Type* type, std::span<const uint32_t> values,
                   std::span<const uint32_t> kinds);
    // The first failure among the steps and the code that they wrote.
    TZC_ERR finish(TZC_ERR err) {
        code_.check(err);
        return code_.finish();
    }
    NUR_AccessChainResult result() const;

  private:
    TZC_ERR enterStruct(Index index);
    TZC_ERR enterArray(Index index);
    TZC_ERR enterMatrix(Index index, bool isLast);
    TZC_ERR enterVector(Index index);
    TZC_ERR addScaled(Index index, uint32_t stride);

    // What is left to do when the constant part of the offset is complete.
    TZC_ERR toRegisterAndComponent();
    TZC_ERR copyElements(const char* name, uint32_t vectorTypeId,
                         const NUR_BuiltinTypeInfo& element, uint32_t count);
    TZC_ERR loadAttribute(uint32_t typeId, const NUR_Symbol** outLoaded);

    // Registers hold the columns of a matrix, however it lies in memory.
    bool isRowMajor() const { return options_.inBytes && layoutFlags_ & NUR_LAYOUT_ROW_MAJOR; }
    bool needsAttributeLoad() const { return options_.isPerVertexLoaded && hasVertex_; }
    uint32_t registerStride(const NUR_Type* element) const;
    uint32_t firstMemberOffset() const;

    TZC_ERR addTemporary(const char* name, uint32_t typeId, NUR_Symbol** outSymbol);
    void calculate(uint32_t opcode, uint32_t typeId, const NUR_Symbol* dest, const NUR_Symbol* a,
                   uint32_t b) {
        code_.into({dest, typeId}).op(opcode, {{a, typeId}, b});
    }
    Value read(Index index) const;
    Index offset() const;

    NUR_Shader* shader_;
    NUR_Function* function_;
    uint32_t id_;
    NUR_Symbol* base_;
    NUR_AccessChainOptions options_;
    Emitter code_;

    const NUR_Type* type_ = nullptr;  // of what the indices so far select
    bool isDynamic_ = false;          // some index is known only at run time
    bool loadsAttributes_ = false;    // the place is for ATTR_LD, which takes a register's number
    bool hasVertex_ = false;          // the first index has named one, and is not in the offset
    Index vertex_;
    Index component_;  // of a vector; part of the offset if that is in bytes
    // The offset is the sum of these two. It counts bytes if options_.inBytes, else registers, or
    // values if options_.countElements. For ATTR_LD, toRegisterAndComponent() makes registers of
    // the bytes at the end.
    uint32_t constant_ = 0;           // the part that is a number
    NUR_Symbol* variable_ = nullptr;  // the part that is calculated at run time
    // The vector that is indexed at run time, the array that its components are copied to, and for
    // attributes the index in that.
    const NUR_BuiltinTypeInfo* indexedVector_ = nullptr;
    NUR_Symbol* vectorArray_ = nullptr;
    NUR_Symbol* vectorIndex_ = nullptr;
    uint32_t arrayStride_ = 0;
    uint32_t matrixStride_ = 0;
    uint32_t layoutFlags_ = 0;
    bool isRowMajorComponent_ = false;
};

TZC_ERR Chain::follow(const NUR_Type* type, std::span<const uint32_t> values,
                      std::span<const uint32_t> kinds) {
    isDynamic_ = std::find(kinds.begin(), kinds.end(), NUR_GENKIND_SYMBOL) != kinds.end();
    loadsAttributes_ = isDynamic_ && options_.loadAttributes;
    if (loadsAttributes_) options_.inBytes = true;

    type_ = type;
    const auto indexAt = [&](size_t i) { return Index{kinds[i], values[i]}; };
    // A matrix is indexed by column, then row. If it is row-major, m[2][1] is the float at
    // 1 * matrixStride_ + 2 * 4: the row leads to a vector, and the column to a component of that.
    // So the row, which comes second, is taken first.
    bool isRowTaken = false;
    for (size_t i = 0; i < values.size(); ++i) {
        if (!type_) return TZC_ERR_INVALID_DATA;
        const bool isLast = i + 1 == values.size();
        Index index = indexAt(isRowTaken ? i - 1 : i);
        isRowTaken = type_->kind == NUR_TYPEKIND_MATRIX && isRowMajor() && !isLast;
        if (isRowTaken) index = indexAt(i + 1);

        switch (type_->kind) {
            case NUR_TYPEKIND_STRUCT:
                TZC_TRY(enterStruct(index));
                break;
            case NUR_TYPEKIND_ARRAY:
                TZC_TRY(enterArray(index));
                break;
            case NUR_TYPEKIND_MATRIX:
                TZC_TRY(enterMatrix(index, isLast));
                break;
            case NUR_TYPEKIND_VECTOR:
                TZC_TRY(enterVector(index));
                break;
            default:
                break;
        }
    }
    if (variable_ && constant_)
        calculate(NUR_OP_ADD, NUR_TYPE_UINT, variable_, variable_, constant_);
    if (loadsAttributes_) return toRegisterAndComponent();
    if (!indexedVector_) return TZC_OK;
    return copyElements("#spv_ac_vector_dynamic", indexedVector_->typeId,
                        builtinType(indexedVector_->componentTypeId), indexedVector_->channels);
}

// ---- one level each

TZC_ERR Chain::enterStruct(Index index) {
    const auto fields = fieldsOf(type_);
    if (!index.isNumber() || index.value >= fields.size()) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_Symbol* field = symbolAt(shader_, fields[index.value]);
    const NUR_Type* fieldType = field ? typeAt(shader_, field->typeId) : nullptr;
    if (!fieldType) return TZC_ERR_INVALID_DATA;
    layoutFlags_ = field->layoutFlags;
    if (options_.inBytes) {
        if (!field->fieldInfo) return TZC_ERR_INVALID_DATA;
        constant_ += static_cast<uint32_t>(field->fieldInfo->offset);
        matrixStride_ = static_cast<uint32_t>(field->fieldInfo->matrixStride);
        arrayStride_ = fieldType->arrayStride;
    } else {
        for (uint32_t id : fields.first(index.value)) {
            const NUR_Type* before = typeAt(shader_, symbolAt(shader_, id)->typeId);
            constant_ += NUR_Type_GetDataRegCount(shader_, before, options_.countElements);
        }
    }
    type_ = fieldType;
    return TZC_OK;
}

TZC_ERR Chain::enterArray(Index index) {
    const NUR_Type* array = type_;
    type_ = typeAt(shader_, array->baseTypeId);
    if (!type_) return TZC_ERR_INVALID_DATA;
    if (options_.inBytes) arrayStride_ = array->arrayStride;
    const bool isPerVertex = options_.isPerVertex || options_.isPerVertexLoaded;
    if (isPerVertex && !options_.hasNoVertexIndex && !hasVertex_) {
        hasVertex_ = true;
        vertex_ = index;
        return TZC_OK;
    }
    return addScaled(index, options_.inBytes ? arrayStride_ : registerStride(type_));
}

// Whoever selects a whole column of a row-major matrix has to gather it; the offset is that of its
// first component.
TZC_ERR Chain::enterMatrix(Index index, bool isLast) {
    const NUR_BuiltinTypeInfo& matrix = builtinType(type_->typeId);
    isRowMajorComponent_ = isRowMajor() && isLast;
    const bool isRow = isRowMajor() && !isLast;
    type_ = typeAt(
        shader_, isRow ? NUR_TypeId_ComposeNonOpaqueType(matrix.componentTypeId, matrix.regCount, 1)
                       : matrix.rowTypeId);
    return addScaled(index, isRowMajorComponent_ ? builtinType(matrix.componentTypeId).byteSize
                            : options_.inBytes   ? matrixStride_
                                                 : registerStride(type_));
}

TZC_ERR Chain::enterVector(Index index) {
    const NUR_BuiltinTypeInfo& vector = builtinType(type_->typeId);
    type_ = typeAt(shader_, vector.componentTypeId);
    if (options_.inBytes) return addScaled(index, builtinType(vector.componentTypeId).byteSize);
    component_ = index;
    if (!index.isNumber()) indexedVector_ = &vector;
    return TZC_OK;
}

// How many registers one element takes, of the kind that the elements are.
uint32_t Chain::registerStride(const NUR_Type* element) const {
    const NUR_Type* leaf = typeInsideArrays(shader_, element);
    if (!leaf || !isBuiltinType(leaf->typeId)) {
        return NUR_Type_GetDataRegCount(shader_, element, options_.countElements);
    }
    const bool isAtomic =
        leaf->typeId == NUR_TYPE_ATOMIC_UINT || leaf->typeId == NUR_TYPE_ATOMIC_UINT_X4;
    return NUR_Type_GetRegCountByClass(
        shader_, element, leaf->kind == NUR_TYPEKIND_SAMPLER,
        (builtinType(leaf->typeId).flags & NUR_BUILTIN_ANY_IMAGE) != 0, isAtomic,
        options_.countElements);
}

TZC_ERR Chain::addScaled(Index index, uint32_t stride) {
    if (index.isNumber()) {
        constant_ += index.value * stride;
        return TZC_OK;
    }
    const bool isFirst = !variable_;
    if (isFirst) {
        TZC_TRY(addTemporary("_spv_ac_id", NUR_TYPE_UINT, &variable_));
    }
    const Value sum(variable_, NUR_TYPE_UINT);
    isFirst ? code_.into(sum).mul(read(index), stride)
            : code_.into(sum).mad(read(index), stride, sum);
    return TZC_OK;
}

// ---- after the last level

// Attributes lie in registers of 16 bytes, counted from the first member of their block. Offsets in
// them are short, and 16-bit integers are what every chip can divide.
TZC_ERR Chain::toRegisterAndComponent() {
    if (!isBuiltinType(type_->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& element = builtinType(type_->typeId);
    const uint32_t first = firstMemberOffset();
    if (!variable_) {
        constant_ -= first;
        component_ = {NUR_GENKIND_IMMEDIATE, constant_ % kRegisterBytes / kChannelBytes};
        constant_ /= kRegisterBytes;
        return TZC_OK;
    }
    if (first) {
        calculate(NUR_OP_SUB, NUR_TYPE_USHORT, variable_, variable_, first);
    }
    const bool isPartOfReg = element.byteSize != 0 && element.byteSize <= kRegisterBytes / 2;
    if (isPartOfReg) {
        NUR_Symbol* index;
        TZC_TRY(addTemporary("_spv_ac_arr_idx", NUR_TYPE_USHORT, &index));
        calculate(NUR_OP_MOD, NUR_TYPE_USHORT, index, variable_, kRegisterBytes);
        calculate(NUR_OP_DIV, NUR_TYPE_USHORT, index, index, element.byteSize);
        vectorIndex_ = index;
    }
    calculate(NUR_OP_DIV, NUR_TYPE_USHORT, variable_, variable_, kRegisterBytes);
    if (!isPartOfReg) return TZC_OK;
    const uint32_t regTypeId = NUR_TypeId_ComposeNonOpaqueType(element.componentTypeId, 4, 1);
    return copyElements("_spv_ac_vector_dynamic", regTypeId, element,
                        kRegisterBytes / element.byteSize);
}

uint32_t Chain::firstMemberOffset() const {
    const NUR_Type* type = typeAt(shader_, base_->typeId);
    while (type && (type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_POINTER)) {
        type = typeAt(shader_, type->baseTypeId);
    }
    if (!type || type->kind != NUR_TYPEKIND_STRUCT || fieldsOf(type).empty()) return 0;
    const NUR_Symbol* field = symbolAt(shader_, fieldsOf(type).front());
    const bool hasOffset = field && field->fieldInfo && field->fieldInfo->offset > 0;
    return hasOffset ? static_cast<uint32_t>(field->fieldInfo->offset) : 0;
}

// Fills an array with the elements that one register holds.
TZC_ERR Chain::copyElements(const char* name, uint32_t vectorTypeId,
                            const NUR_BuiltinTypeInfo& element, uint32_t count) {
    const NUR_Symbol* from = base_;
    if (needsAttributeLoad()) {
        TZC_TRY(loadAttribute(vectorTypeId, &from));
    }
    uint32_t arrayTypeId;
    TZC_TRY(NUR_Shader_AddArrayType(shader_, element.typeId, count, 0, &arrayTypeId));
    TZC_TRY(addTemporary(name, arrayTypeId, &vectorArray_));
    Value reg(from, element.typeId);
    if (from == base_ && variable_) {
        reg = reg.indexedBy(variable_);
    } else if (from == base_ && constant_) {
        reg = reg.element(static_cast<int32_t>(constant_));
    }
    const uint32_t enable = NUR_TypeId_Conv2Enable(element.typeId);
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t channel = options_.inBytes ? i * element.byteSize / kChannelBytes : i;
        code_.into(Value(vectorArray_, element.typeId).element(static_cast<int32_t>(i)))
            .mov(reg.withSwizzle(NUR_Enable_2_Swizzle(enable << channel)));
    }
    return TZC_OK;
}

// What the offset leads to in the vertex that the first index names.
TZC_ERR Chain::loadAttribute(uint32_t typeId, const NUR_Symbol** outLoaded) {
    NUR_Symbol* loaded;
    TZC_TRY(addTemporary("#spv_ac_vector_attrld", typeId, &loaded));
    const Value attribute = Value(base_, typeId).withSwizzle(NUR_SWIZZLE_XYZW);
    code_.into(loaded).op(NUR_OP_ATTR_LD, {attribute, read(vertex_), read(offset())});
    *outLoaded = loaded;
    return TZC_OK;
}

// ---- symbols and instructions

// A new variable gets its registers when the shader's symbols are expanded. A chain that is
// evaluated again finds the variable by its name.
TZC_ERR Chain::addTemporary(const char* name, uint32_t typeId, NUR_Symbol** outSymbol) {
    uint32_t nameId;
    TZC_TRY(addFormattedString(shader_, &nameId, "%s_%d", name, static_cast<int>(id_)));
    uint32_t id;
    const TZC_ERR err = NUR_Shader_AddSymbol(shader_, NUR_SYM_VARIABLE, nameId,
                                             typeAt(shader_, typeId), NUR_STORAGE_GLOBAL, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    *outSymbol = symbolAt(shader_, id);
    if (!err) (*outSymbol)->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

Value Chain::read(Index index) const {
    if (index.isNumber()) return index.value;
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function_, index.value);
    return symbol ? Value(symbol, NUR_TYPE_UINT) : Value();
}

// ---- the outcome

Index Chain::offset() const {
    return variable_ ? Index{NUR_GENKIND_SYMBOL, variable_->id}
                     : Index{NUR_GENKIND_IMMEDIATE, constant_};
}

NUR_AccessChainResult Chain::result() const {
    Index place = vectorIndex_ ? Index{NUR_GENKIND_SYMBOL, vectorIndex_->id} : offset();
    if (indexedVector_ && !needsAttributeLoad()) {
        // the code that copies the elements has used the index
        place = {NUR_GENKIND_NONE, variable_ ? variable_->id : NUR_NONE};
    }
    return {
        .isValid = true,
        .vertexKind = vertex_.kind,
        .vertex = vertex_.value,
        .offsetKind = place.kind,
        .offset = place.value,
        .componentKind = component_.kind,
        .component = component_.value,
        .loadsAttributes = loadsAttributes_,
        .vectorArray = vectorArray_,
        .arrayStride = arrayStride_,
        .matrixStride = matrixStride_,
        .layoutFlags = layoutFlags_,
        .isRowMajorComponent = isRowMajorComponent_,
    };
}

}  // namespace

TZC_ERR NUR_Operand_EvaluateOffsetByAccessChain(
    NUR_Shader* shader, NUR_Function* function, uint32_t chainId, NUR_Symbol* baseSymbol,
    uint32_t baseTypeId, const NUR_AccessChainOptions* options, const uint32_t* indexValues,
    const uint32_t* indexKinds, uint32_t count, NUR_AccessChainResult* result) {
    const NUR_Type* type = typeAt(shader, baseTypeId);
    if (type && type->kind == NUR_TYPEKIND_POINTER) type = typeAt(shader, type->baseTypeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    Chain chain(shader, function, chainId, baseSymbol, *options);
    TZC_TRY(chain.finish(chain.follow(type, {indexValues, count}, {indexKinds, count})));
    if (result) *result = chain.result();
    return TZC_OK;
}
