// Access chains: from a symbol and a list of indices to a place in it. The table in
// tzc/nur/generate.h shows how the place is told: in registers, in bytes, or for ATTR_LD.
//
// Each index leads one level deeper and adds to the offset. Numbers are added up here; indices that
// are known only at run time need code. So of block.list[i].z the places of `list` in the block and
// of z in an element make one number, and the code multiplies i by the size of an element.
#include <algorithm>

#include "nur/generate/moves.h"
#include "nur/refusal.h"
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

// Those that are still to be followed.
struct Indices {
    std::span<const uint32_t> values;
    std::span<const uint32_t> kinds;

    bool isEmpty() const { return values.empty(); }
    bool hasSymbol() const {
        return std::find(kinds.begin(), kinds.end(), NUR_GENKIND_SYMBOL) != kinds.end();
    }
    Index takeFirst() {
        const Index first = {kinds.front(), values.front()};
        *this = {values.subspan(1), kinds.subspan(1)};
        return first;
    }
};

constexpr uint32_t kMatrixOrders = NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR;

// There are three ways to tell a place, in which the fields mean:
//
//                               in registers             in bytes     for ATTR_LD
//     constant_, variable_      registers                bytes        bytes, of which in the end
//                                                                     toAttributeRegister() makes
//                                                                     registers
//     component_                of a vector              none         of the register, if known
//     vectorArray_, where the   the vector's components  none         the parts of the register
//       place in a register     (copyVector)                          (toAttributeRegister)
//       is not known
class Chain {
  public:
    Chain(NUR_Shader* shader, NUR_Function* function, uint32_t id, NUR_Symbol* base,
          const NUR_AccessChainOptions& options)
        : shader_(shader),
          function_(function),
          id_(id),
          base_(base),
          options_(options),
          code_(Emitter::atEnd(function)),
          matrixOrder_(base ? base->layoutFlags & kMatrixOrders : 0) {}

    // Returns the first failure among the steps and the code that they wrote.
    TZC_ERR evaluate(const NUR_Type* type, Indices indices) {
        code_.check(follow(type, indices));
        return code_.finish();
    }
    NUR_AccessChainResult result() const;

  private:
    TZC_ERR follow(const NUR_Type* type, Indices indices);

    // One level each
    TZC_ERR enterStruct(Index index);
    TZC_ERR enterArray(Index element);
    TZC_ERR enterMatrix(Index column);
    TZC_ERR enterRowMajorMatrix(Index column, Indices& rest);
    TZC_ERR enterVector(Index component);
    bool isArrayOfBlocks(const NUR_Type* array) const;
    TZC_ERR refuse(const char* why) const;
    TZC_ERR refuseWithoutStride() const;
    TZC_ERR addScaled(Index index, uint32_t stride);
    uint32_t strideOf(const NUR_Type* element, uint32_t layoutStride) const;
    uint32_t registerStride(const NUR_Type* element) const;

    // After the last level
    TZC_ERR copyVector();
    TZC_ERR copyToArray(const char* name, uint32_t regTypeId, const NUR_BuiltinTypeInfo& element,
                        uint32_t count, uint32_t bytesEach);
    TZC_ERR loadFromVertex(uint32_t typeId, NUR_Symbol** outLoaded);
    bool copiesFromVertex() const { return options_.isPerVertexLoaded && hasVertex_; }
    TZC_ERR toAttributeRegister();
    uint32_t firstMemberOffset() const;

    TZC_ERR addTemporary(const char* name, uint32_t typeId, NUR_Symbol** outSymbol);
    bool isFloat(Index index) const;
    Value read(Index index) const;

    NUR_Shader* shader_;
    NUR_Function* function_;
    uint32_t id_;
    NUR_Symbol* base_;
    NUR_AccessChainOptions options_;
    Emitter code_;

    bool isForAttributeLoad_ = false;
    bool inBytes_ = false;  // also for ATTR_LD

    // What the indices so far have selected. Its offset is the sum of constant_ and of variable_,
    // which is calculated at run time and null while there is no need.
    const NUR_Type* type_ = nullptr;
    uint32_t constant_ = 0;
    NUR_Symbol* variable_ = nullptr;
    // In registers: the vector whose component is known only at run time
    const NUR_BuiltinTypeInfo* indexedVector_ = nullptr;
    bool hasVertex_ = false;  // an index has named one, and is not in the offset
    uint32_t matrixOrder_;    // in memory, one of kMatrixOrders, or 0 if nothing says so

    // What the result says. The offset is set after the last level.
    Index vertex_;
    Index offset_;
    Index component_;
    NUR_Symbol* vectorArray_ = nullptr;
    uint32_t arrayStride_ = 0;
    uint32_t matrixStride_ = 0;
    uint32_t layoutFlags_ = 0;
    bool isRowMajorComponent_ = false;
};

TZC_ERR Chain::follow(const NUR_Type* type, Indices indices) {
    isForAttributeLoad_ = options_.loadAttributes && indices.hasSymbol();
    inBytes_ = options_.inBytes || isForAttributeLoad_;

    type_ = type;
    while (!indices.isEmpty()) {
        if (!type_) return TZC_ERR_INVALID_DATA;
        // Registers hold the columns of a matrix, however it lies in memory. There it is always a
        // member of a struct, which has set its order and stride.
        const bool isRowMajor = inBytes_ && layoutFlags_ & NUR_LAYOUT_ROW_MAJOR;
        const Index index = indices.takeFirst();
        if (isFloat(index)) return refuse("has an index that is a float");
        switch (type_->kind) {
            case NUR_TYPEKIND_STRUCT:
                TZC_TRY(enterStruct(index));
                break;
            case NUR_TYPEKIND_ARRAY:
                TZC_TRY(enterArray(index));
                break;
            case NUR_TYPEKIND_MATRIX:
                TZC_TRY(isRowMajor ? enterRowMajorMatrix(index, indices) : enterMatrix(index));
                break;
            case NUR_TYPEKIND_VECTOR:
                TZC_TRY(enterVector(index));
                break;
            case NUR_TYPEKIND_SCALAR:
                return refuse("has an index for what is one number");
            default:
                return refuse("has an index for what has no parts");
        }
    }

    if (variable_ && constant_) code_.into(variable_).add(variable_, constant_);
    offset_ = variable_ ? Index{NUR_GENKIND_SYMBOL, variable_->id}
                        : Index{NUR_GENKIND_IMMEDIATE, constant_};
    if (isForAttributeLoad_) return toAttributeRegister();
    return indexedVector_ ? copyVector() : TZC_OK;
}

// ---- one level each

TZC_ERR Chain::enterStruct(Index index) {
    const auto fields = fieldsOf(type_);
    if (!index.isNumber()) return refuse("has a symbol for the number of a member");
    if (index.value >= fields.size()) return refuse("names a member behind the last one");
    const NUR_Symbol* field = symbolAt(shader_, fields[index.value]);
    const NUR_Type* fieldType = field ? typeAt(shader_, field->typeId) : nullptr;
    if (!fieldType) return TZC_ERR_INVALID_DATA;
    // A member that does not say how its matrices lie has the order of what it is in.
    layoutFlags_ = field->layoutFlags | (field->layoutFlags & kMatrixOrders ? 0 : matrixOrder_);
    matrixOrder_ = layoutFlags_ & kMatrixOrders;
    if (inBytes_) {
        if (!field->fieldInfo) return TZC_ERR_INVALID_DATA;
        constant_ += static_cast<uint32_t>(field->fieldInfo->offset);
        matrixStride_ = static_cast<uint32_t>(field->fieldInfo->matrixStride);
        arrayStride_ = fieldType->arrayStride
                           ? fieldType->arrayStride
                           : static_cast<uint32_t>(std::max(field->fieldInfo->arrayStride, 0));
    } else if (!(type_->flags & NUR_TYPEFLAG_UNION)) {
        for (uint32_t id : fields.first(index.value)) {
            const NUR_Type* before = typeAt(shader_, symbolAt(shader_, id)->typeId);
            constant_ += NUR_Type_GetDataRegCount(shader_, before, options_.countElements);
        }
    }
    type_ = fieldType;
    return TZC_OK;
}

// An array type need not say its stride: that of a member is known when its block is laid out, and
// an array of arrays has room for the inner ones.
TZC_ERR Chain::enterArray(Index element) {
    const NUR_Type* array = type_;
    type_ = typeAt(shader_, array->baseTypeId);
    if (!type_) return TZC_ERR_INVALID_DATA;
    if (inBytes_ && array->arrayStride) arrayStride_ = array->arrayStride;
    const bool isPerVertex = options_.isPerVertex || options_.isPerVertexLoaded;
    if (isPerVertex && !options_.hasNoVertexIndex && !hasVertex_) {
        hasVertex_ = true;
        vertex_ = element;
        return TZC_OK;
    }
    const uint32_t stride = strideOf(type_, arrayStride_);
    if (!stride && inBytes_ && !isArrayOfBlocks(array)) return refuseWithoutStride();
    if (type_->kind == NUR_TYPEKIND_ARRAY && !type_->arrayStride)
        arrayStride_ /= std::max(arrayLengthOf(type_), 1u);
    return addScaled(element, stride);
}

// Each block has an address of its own, which the caller chooses by the index. Without a stride the
// index adds nothing to the offset.
bool Chain::isArrayOfBlocks(const NUR_Type* array) const {
    return base_ && base_->typeId == array->typeId &&
           (base_->kind == NUR_SYM_UBO || base_->kind == NUR_SYM_BUFFER);
}

TZC_ERR Chain::refuse(const char* why) const {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "an access chain into '%s' %s",
                      base_ ? nameOf(base_) : "", why);
}

TZC_ERR Chain::refuseWithoutStride() const {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "an access chain into '%s' counts the bytes of an array whose stride is not "
                      "known: NUR_Shader_AddArrayType takes it, and "
                      "NUR_InterfaceBlock_CalcDataByteSize finds those of a block's members",
                      base_ ? nameOf(base_) : "");
}

TZC_ERR Chain::enterMatrix(Index column) {
    type_ = typeAt(shader_, builtinType(type_->typeId).rowTypeId);
    return addScaled(column, strideOf(type_, matrixStride_));
}

// Memory holds one row after the other, so m[2][1] is the float at 1 * matrixStride_ + 2 * 4. The
// components of a whole column lie apart; its offset is that of the first. The row, if there is
// one, comes from the `rest` of the indices.
TZC_ERR Chain::enterRowMajorMatrix(Index column, Indices& rest) {
    const NUR_BuiltinTypeInfo& matrix = builtinType(type_->typeId);
    if (rest.isEmpty()) {
        isRowMajorComponent_ = true;
        type_ = typeAt(shader_, matrix.rowTypeId);
    } else {
        type_ = typeAt(shader_, matrix.componentTypeId);
        TZC_TRY(addScaled(rest.takeFirst(), matrixStride_));
    }
    return addScaled(column, builtinType(matrix.componentTypeId).byteSize);
}

TZC_ERR Chain::enterVector(Index component) {
    const NUR_BuiltinTypeInfo& vector = builtinType(type_->typeId);
    type_ = typeAt(shader_, vector.componentTypeId);
    if (inBytes_) return addScaled(component, builtinType(vector.componentTypeId).byteSize);
    component_ = component;
    if (!component.isNumber()) indexedVector_ = &vector;
    return TZC_OK;
}

TZC_ERR Chain::addScaled(Index index, uint32_t stride) {
    if (index.isNumber()) {
        constant_ += index.value * stride;
        return TZC_OK;
    }
    if (variable_) {
        code_.into(variable_).mad(read(index), stride, variable_);
        return TZC_OK;
    }
    TZC_TRY(addTemporary("_spv_ac_id", NUR_TYPE_UINT, &variable_));
    code_.into(variable_).mul(read(index), stride);
    return TZC_OK;
}

// An attribute outside a block has no layout: each of its elements takes whole registers.
uint32_t Chain::strideOf(const NUR_Type* element, uint32_t layoutStride) const {
    if (!inBytes_) return registerStride(element);
    const bool hasLayout = layoutStride || !isForAttributeLoad_;
    return hasLayout ? layoutStride : registerStride(element) * kRegisterBytes;
}

// How many registers one element takes, of the kind that the elements are.
uint32_t Chain::registerStride(const NUR_Type* element) const {
    const NUR_Type* leaf = typeInsideArrays(shader_, element);
    const NUR_BuiltinTypeInfo& info = typeInfo(leaf ? leaf->typeId : NUR_NONE);
    const bool isSampler = info.kind == NUR_TYPEKIND_SAMPLER;
    const bool isImage = info.flags & NUR_BUILTIN_ANY_IMAGE;
    const bool isAtomic =
        info.typeId == NUR_TYPE_ATOMIC_UINT || info.typeId == NUR_TYPE_ATOMIC_UINT_X4;
    return NUR_Type_GetRegCountByClass(shader_, element, isSampler, isImage, isAtomic,
                                       options_.countElements);
}

// ---- after the last level

// A vector cannot be indexed at run time. Its components are copied to an array, which can.
TZC_ERR Chain::copyVector() {
    TZC_TRY(copyToArray("#spv_ac_vector_dynamic", indexedVector_->typeId,
                        builtinType(indexedVector_->componentTypeId), indexedVector_->channels,
                        kChannelBytes));
    if (copiesFromVertex()) return TZC_OK;  // the offset still says where in the vertex
    // The copies were read at the offset, so none is left. Only the kind says so: the value is
    // still the variable's id.
    offset_ = {NUR_GENKIND_NONE, variable_ ? variable_->id : NUR_NONE};
    return TZC_OK;
}

// Fills an array with the elements of the register that the offset leads to. Each takes `bytesEach`
// of its 16 bytes. The names of the arrays are established outside this source.
TZC_ERR Chain::copyToArray(const char* name, uint32_t regTypeId, const NUR_BuiltinTypeInfo& element,
                           uint32_t count, uint32_t bytesEach) {
    Value reg(base_, element.typeId);
    if (copiesFromVertex()) {
        NUR_Symbol* loaded;
        TZC_TRY(loadFromVertex(regTypeId, &loaded));
        reg = Value(loaded, element.typeId);
    } else if (variable_) {
        reg = reg.indexedBy(variable_);
    } else if (constant_) {
        reg = reg.element(static_cast<int32_t>(constant_));
    }
    uint32_t arrayTypeId;
    TZC_TRY(NUR_Shader_AddArrayType(shader_, element.typeId, count, 0, &arrayTypeId));
    TZC_TRY(addTemporary(name, arrayTypeId, &vectorArray_));
    const uint32_t enable = NUR_TypeId_Conv2Enable(element.typeId);
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t channel = i * bytesEach / kChannelBytes;
        code_.into(Value(vectorArray_, element.typeId).element(static_cast<int32_t>(i)))
            .mov(reg.withSwizzle(NUR_Enable_2_Swizzle(enable << channel)));
    }
    return TZC_OK;
}

TZC_ERR Chain::loadFromVertex(uint32_t typeId, NUR_Symbol** outLoaded) {
    TZC_TRY(addTemporary("#spv_ac_vector_attrld", typeId, outLoaded));
    const Value attribute = Value(base_, typeId).withSwizzle(NUR_SWIZZLE_XYZW);
    code_.into(*outLoaded).op(NUR_OP_ATTR_LD, {attribute, read(vertex_), read(offset_)});
    return TZC_OK;
}

// Attributes lie in registers of 16 bytes, counted from the first member of their block. Offsets in
// them are short, and 16-bit integers are what every chip can divide.
TZC_ERR Chain::toAttributeRegister() {
    if (!isBuiltinType(type_->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t first = firstMemberOffset();
    if (!variable_) {
        const uint32_t bytes = constant_ - first;
        offset_ = {NUR_GENKIND_IMMEDIATE, bytes / kRegisterBytes};
        component_ = {NUR_GENKIND_IMMEDIATE, bytes % kRegisterBytes / kChannelBytes};
        return TZC_OK;
    }

    const Value offset(variable_, NUR_TYPE_USHORT);
    if (first) code_.into(offset).sub(offset, first);
    const NUR_BuiltinTypeInfo& selected = builtinType(type_->typeId);
    const bool isPartOfRegister = selected.byteSize != 0 && selected.byteSize <= kRegisterBytes / 2;
    if (!isPartOfRegister) {
        code_.into(offset).op(NUR_OP_DIV, {offset, kRegisterBytes});
        return TZC_OK;
    }
    // Which part it is, is known only at run time: so all are copied to an array.
    NUR_Symbol* part;
    TZC_TRY(addTemporary("_spv_ac_arr_idx", NUR_TYPE_USHORT, &part));
    code_.into(part).op(NUR_OP_MOD, {offset, kRegisterBytes});
    code_.into(part).op(NUR_OP_DIV, {part, selected.byteSize});
    code_.into(offset).op(NUR_OP_DIV, {offset, kRegisterBytes});
    TZC_TRY(copyToArray("_spv_ac_vector_dynamic",
                        NUR_TypeId_ComposeNonOpaqueType(selected.componentTypeId, 4, 1), selected,
                        kRegisterBytes / selected.byteSize, selected.byteSize));
    offset_ = {NUR_GENKIND_SYMBOL, part->id};
    return TZC_OK;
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

bool Chain::isFloat(Index index) const {
    const NUR_Symbol* symbol =
        index.isNumber() ? nullptr : NUR_Function_GetSymFromId(function_, index.value);
    return symbol && typeFlagsOf(symbol->typeId) & NUR_BUILTIN_FLOAT;
}

Value Chain::read(Index index) const {
    if (index.isNumber()) return index.value;
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function_, index.value);
    return symbol ? Value(symbol, NUR_TYPE_UINT) : Value();
}

NUR_AccessChainResult Chain::result() const {
    return {
        .isValid = true,
        .vertexKind = vertex_.kind,
        .vertex = vertex_.value,
        .offsetKind = offset_.kind,
        .offset = offset_.value,
        .componentKind = component_.kind,
        .component = component_.value,
        .loadsAttributes = isForAttributeLoad_,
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
    TZC_TRY(chain.evaluate(type, {{indexValues, count}, {indexKinds, count}}));
    if (result) *result = chain.result();
    return TZC_OK;
}
