// Access chains: from a symbol and a list of indices to a place in it. The table in
// tzc/nur/generate.h shows the three ways to tell a place, and each is a function of Chain here:
//
//     inRegisters()         counts registers, and names a component
//     inBytes()             counts bytes
//     forAttributeLoad()    counts bytes, and turns them into a register and a part of it
//
// Each index leads one level deeper (chain_walk.h) and adds to the offset. Numbers are added up
// here; an index that is known only at run time needs code. So v[i].list[j].y, the last row of that
// table, takes these steps in forAttributeLoad(). `list` begins at byte 16, and its elements lie 16
// bytes apart:
//
//     index           adds   code
//     i                                                  the vertex, no part of the offset
//     1, for list     16
//     j                      offset = j * 16
//     1, for y        4
//     after the last         offset = offset + 20        the numbers, all at once
//                            part = offset % 16 / 4      which float of its register
//                            offset = offset / 16        which register
//                            loaded = ATTR_LD v, i, offset
//                            parts[0] = loaded.x         and so on up to w
//
// The result has `parts` as its vectorArray, and `part` as the offset in that.
#include <algorithm>

#include "nur/emitter.h"
#include "nur/generate/chain_walk.h"
#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// An offset that is still added up. It is `number`, and what `variable` holds at run time.
struct Sum {
    uint32_t number = 0;
    NUR_Symbol* variable = nullptr;  // null until an index needs it
};

class Chain {
  public:
    Chain(NUR_Shader* shader, NUR_Function* function, uint32_t id, NUR_Symbol* base,
          const NUR_AccessChainOptions& options, const ChainWalk& walk, bool isForAttributeLoad)
        : shader_(shader),
          function_(function),
          id_(id),
          base_(base),
          options_(options),
          isForAttributeLoad_(isForAttributeLoad),
          walk_(walk),
          code_(Emitter::atEnd(function)) {}

    // Returns the first failure among the steps and the code that they wrote.
    TZC_ERR evaluate() {
        code_.check(findPlace());
        return code_.finish();
    }
    NUR_AccessChainResult result() const;

  private:
    TZC_ERR findPlace() {
        if (isForAttributeLoad_) return forAttributeLoad();
        return options_.inBytes ? inBytes() : inRegisters();
    }

    TZC_ERR inRegisters();
    uint32_t registersBefore(const ChainLevel& member) const;
    uint32_t registersOf(const NUR_Type* type) const;

    TZC_ERR inBytes();
    TZC_ERR addUpBytes(Sum* bytes);
    TZC_ERR addMember(Sum* bytes, const ChainLevel& member);
    TZC_ERR addElement(Sum* bytes, const ChainLevel& element);
    TZC_ERR addColumn(Sum* bytes, const ChainLevel& column);
    uint32_t strideOrRegisters(uint32_t layoutStride, const NUR_Type* element) const;
    bool isArrayOfBlocks(const NUR_Type* array) const;

    TZC_ERR forAttributeLoad();
    TZC_ERR divideAtRunTime(NUR_Symbol* variable, uint32_t firstMember);
    uint32_t firstMemberOffset() const;

    TZC_ERR add(Sum* sum, ChainIndex index, uint32_t stride);
    ChainIndex total(const Sum& sum);

    TZC_ERR copyRegister(const char* name, uint32_t regTypeId, const NUR_BuiltinTypeInfo& element,
                         uint32_t count, uint32_t bytesEach);
    TZC_ERR readRegister(uint32_t regTypeId, uint32_t elementTypeId, Value* outReg);
    bool loadsFromVertex() const { return options_.isPerVertexLoaded && !walk_.vertex().isNone(); }

    TZC_ERR addTemporary(const char* name, uint32_t typeId, NUR_Symbol** outSymbol);
    Value read(ChainIndex index) const;

    NUR_Shader* shader_;
    NUR_Function* function_;
    uint32_t id_;
    NUR_Symbol* base_;
    NUR_AccessChainOptions options_;
    bool isForAttributeLoad_;
    ChainWalk walk_;
    Emitter code_;

    // What the result says, as tzc/nur/generate.h has it. Only a way that counts bytes knows the
    // strides.
    ChainIndex offset_;
    ChainIndex component_;
    NUR_Symbol* vectorArray_ = nullptr;
    uint32_t arrayStride_ = 0;  // of the array that the walk has come to, or of the last before
    uint32_t matrixStride_ = 0;
    bool isRowMajorComponent_ = false;
};

// ---- in registers

TZC_ERR Chain::inRegisters() {
    Sum registers;
    const NUR_BuiltinTypeInfo* vector = nullptr;  // that the component is of
    while (walk_.hasNext()) {
        ChainLevel level;
        TZC_TRY(walk_.next(&level));
        if (level.isVertex) continue;
        if (level.member) {
            registers.number += registersBefore(level);
        } else if (level.whole->kind == NUR_TYPEKIND_VECTOR) {
            vector = &builtinType(level.whole->typeId);
            component_ = level.index;
        } else {  // an element of an array, or a column of a matrix
            TZC_TRY(add(&registers, level.index, registersOf(level.part)));
        }
    }
    offset_ = total(registers);
    if (component_.isNumber()) return TZC_OK;  // or there is none

    // A vector cannot be indexed at run time. Its components are copied to an array, which can.
    TZC_TRY(copyRegister("#spv_ac_vector_dynamic", vector->typeId,
                         builtinType(vector->componentTypeId), vector->channels, kChannelBytes));
    if (loadsFromVertex()) return TZC_OK;  // the offset still says where in the vertex
    // The component alone tells the place in the array, so the kind says that there is no offset.
    // The value still tells front ends which variable the copies were read with, if any.
    offset_ = {NUR_GENKIND_NONE, registers.variable ? registers.variable->id : NUR_NONE};
    return TZC_OK;
}

// How many the members before this one take.
uint32_t Chain::registersBefore(const ChainLevel& member) const {
    if (member.whole->flags & NUR_TYPEFLAG_UNION) return 0;
    uint32_t count = 0;
    for (uint32_t id : fieldsOf(member.whole).first(member.index.value)) {
        const NUR_Type* before = typeAt(shader_, symbolAt(shader_, id)->typeId);
        count += NUR_Type_GetDataRegCount(shader_, before, options_.countElements);
    }
    return count;
}

// Samplers, images and atomic counters have registers of their own kinds.
uint32_t Chain::registersOf(const NUR_Type* type) const {
    const NUR_Type* leaf = typeInsideArrays(shader_, type);
    const NUR_BuiltinTypeInfo& info = typeInfo(leaf ? leaf->typeId : NUR_NONE);
    const bool isSampler = info.kind == NUR_TYPEKIND_SAMPLER;
    const bool isImage = info.flags & NUR_BUILTIN_ANY_IMAGE;
    const bool isAtomic =
        info.typeId == NUR_TYPE_ATOMIC_UINT || info.typeId == NUR_TYPE_ATOMIC_UINT_X4;
    return NUR_Type_GetRegCountByClass(shader_, type, isSampler, isImage, isAtomic,
                                       options_.countElements);
}

// ---- in bytes

TZC_ERR Chain::inBytes() {
    Sum bytes;
    TZC_TRY(addUpBytes(&bytes));
    offset_ = total(bytes);
    return TZC_OK;
}

TZC_ERR Chain::addUpBytes(Sum* bytes) {
    while (walk_.hasNext()) {
        ChainLevel level;
        TZC_TRY(walk_.next(&level));
        switch (level.whole->kind) {
            case NUR_TYPEKIND_STRUCT:
                TZC_TRY(addMember(bytes, level));
                break;
            case NUR_TYPEKIND_ARRAY:
                TZC_TRY(addElement(bytes, level));
                break;
            case NUR_TYPEKIND_MATRIX:
                TZC_TRY(addColumn(bytes, level));
                break;
            default:  // a component of a vector
                TZC_TRY(add(bytes, level.index, builtinType(level.part->typeId).byteSize));
        }
    }
    return TZC_OK;
}

TZC_ERR Chain::addMember(Sum* bytes, const ChainLevel& member) {
    const NUR_FieldInfo* info = member.member->fieldInfo;
    if (!info) return TZC_ERR_INVALID_DATA;
    bytes->number += static_cast<uint32_t>(info->offset);
    matrixStride_ = static_cast<uint32_t>(info->matrixStride);
    arrayStride_ = member.part->arrayStride ? member.part->arrayStride
                                            : static_cast<uint32_t>(std::max(info->arrayStride, 0));
    return TZC_OK;
}

// An array type need not say its stride. That of a member is known when its block is laid out, and
// an array in an array has its share of the outer one's: in `float list[3][4]`, whose elements lie
// 64 bytes apart, those of list[i] lie 64 / 4 bytes apart.
TZC_ERR Chain::addElement(Sum* bytes, const ChainLevel& element) {
    const NUR_Type* array = element.whole;
    const NUR_Type* inner = element.part->kind == NUR_TYPEKIND_ARRAY ? element.part : nullptr;
    if (array->arrayStride) arrayStride_ = array->arrayStride;
    const uint32_t layoutStride = arrayStride_;
    if (inner && !inner->arrayStride) arrayStride_ /= std::max(arrayLengthOf(inner), 1u);
    if (element.isVertex) return TZC_OK;

    const uint32_t stride = strideOrRegisters(layoutStride, element.part);
    if (!stride && !isArrayOfBlocks(array)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "an access chain into '%s' counts the bytes of an array whose stride is "
                          "not known: NUR_Shader_AddArrayType takes it, and "
                          "NUR_InterfaceBlock_CalcDataByteSize finds those of a block's members",
                          base_ ? nameOf(base_) : "");
    }
    return add(bytes, element.index, stride);
}

// Each block has an address of its own, which the caller chooses by the index. Without a stride the
// index adds nothing to the offset.
bool Chain::isArrayOfBlocks(const NUR_Type* array) const {
    return base_ && base_->typeId == array->typeId &&
           (base_->kind == NUR_SYM_UBO || base_->kind == NUR_SYM_BUFFER);
}

// A row-major matrix has one row after the other in memory, so m[2][1] is the float at
// 1 * matrixStride_ + 2 * 4. The components of a whole column lie apart; its offset is that of the
// first.
TZC_ERR Chain::addColumn(Sum* bytes, const ChainLevel& column) {
    if (!(walk_.layoutFlags() & NUR_LAYOUT_ROW_MAJOR)) {
        return add(bytes, column.index, strideOrRegisters(matrixStride_, column.part));
    }
    isRowMajorComponent_ = !walk_.hasNext();
    if (walk_.hasNext()) {
        ChainLevel row;
        TZC_TRY(walk_.next(&row));
        TZC_TRY(add(bytes, row.index, matrixStride_));
    }
    const uint32_t componentTypeId = builtinType(column.part->typeId).componentTypeId;
    return add(bytes, column.index, builtinType(componentTypeId).byteSize);
}

// An attribute outside a block has no layout: each of its elements takes whole registers.
uint32_t Chain::strideOrRegisters(uint32_t layoutStride, const NUR_Type* element) const {
    const bool hasLayout = layoutStride || !isForAttributeLoad_;
    return hasLayout ? layoutStride : registersOf(element) * kRegisterBytes;
}

// ---- for ATTR_LD

// Attributes lie in registers of 16 bytes, counted from the first member of their block.
TZC_ERR Chain::forAttributeLoad() {
    Sum bytes;
    TZC_TRY(addUpBytes(&bytes));
    const ChainIndex all = total(bytes);
    if (!isBuiltinType(walk_.type()->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t firstMember = firstMemberOffset();
    if (!all.isNumber()) return divideAtRunTime(bytes.variable, firstMember);

    const uint32_t offset = all.value - firstMember;
    offset_ = {NUR_GENKIND_IMMEDIATE, offset / kRegisterBytes};
    component_ = {NUR_GENKIND_IMMEDIATE, offset % kRegisterBytes / kChannelBytes};
    return TZC_OK;
}

// The variable holds bytes before this code, and the number of a register after it. If the place is
// only a part of that register, all parts are copied to an array, since no component can be chosen
// at run time.
//
// Every chip can divide integers of 16 bits, which are enough for offsets in attributes. The result
// fills all 32 bits of the variable.
TZC_ERR Chain::divideAtRunTime(NUR_Symbol* variable, uint32_t firstMember) {
    const Value offset(variable, NUR_TYPE_USHORT);
    if (firstMember) code_.into(offset).sub(offset, firstMember);

    const NUR_BuiltinTypeInfo& selected = builtinType(walk_.type()->typeId);
    const bool isPartOfRegister = selected.byteSize != 0 && selected.byteSize <= kRegisterBytes / 2;
    NUR_Symbol* part = nullptr;
    if (isPartOfRegister) {
        TZC_TRY(addTemporary("_spv_ac_arr_idx", NUR_TYPE_USHORT, &part));
        code_.into(part).op(NUR_OP_MOD, {offset, kRegisterBytes});
        code_.into(part).op(NUR_OP_DIV, {part, selected.byteSize});
    }
    code_.into(offset).op(NUR_OP_DIV, {offset, kRegisterBytes});
    offset_ = {NUR_GENKIND_SYMBOL, variable->id};
    if (!isPartOfRegister) return TZC_OK;

    const uint32_t wholeTypeId = NUR_TypeId_ComposeNonOpaqueType(selected.componentTypeId, 4, 1);
    TZC_TRY(copyRegister("_spv_ac_vector_dynamic", wholeTypeId, selected,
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

// ---- adding up

TZC_ERR Chain::add(Sum* sum, ChainIndex index, uint32_t stride) {
    if (index.isNumber()) {
        sum->number += index.value * stride;
        return TZC_OK;
    }
    if (sum->variable) {
        code_.into(sum->variable).mad(read(index), stride, sum->variable);
        return TZC_OK;
    }
    TZC_TRY(addTemporary("_spv_ac_id", NUR_TYPE_UINT, &sum->variable));
    code_.into(sum->variable).mul(read(index), stride);
    return TZC_OK;
}

// The number, or the variable once the number is in it.
ChainIndex Chain::total(const Sum& sum) {
    if (!sum.variable) return {NUR_GENKIND_IMMEDIATE, sum.number};
    if (sum.number) code_.into(sum.variable).add(sum.variable, sum.number);
    return {NUR_GENKIND_SYMBOL, sum.variable->id};
}

// ---- copies of a register

// Copies the register that offset_ counts up to into vectorArray_, a new array: `count` elements,
// each from `bytesEach` of its 16 bytes. Front ends know the arrays by these names.
TZC_ERR Chain::copyRegister(const char* name, uint32_t regTypeId,
                            const NUR_BuiltinTypeInfo& element, uint32_t count,
                            uint32_t bytesEach) {
    Value reg;
    TZC_TRY(readRegister(regTypeId, element.typeId, &reg));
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

// That of a vertex has to be loaded first.
TZC_ERR Chain::readRegister(uint32_t regTypeId, uint32_t elementTypeId, Value* outReg) {
    if (loadsFromVertex()) {
        NUR_Symbol* loaded;
        TZC_TRY(addTemporary("#spv_ac_vector_attrld", regTypeId, &loaded));
        const Value attribute = Value(base_, regTypeId).withSwizzle(NUR_SWIZZLE_XYZW);
        code_.into(loaded).op(NUR_OP_ATTR_LD, {attribute, read(walk_.vertex()), read(offset_)});
        *outReg = Value(loaded, elementTypeId);
        return TZC_OK;
    }
    *outReg = Value(base_, elementTypeId);
    if (!offset_.isNumber()) {
        *outReg = outReg->indexedBy(read(offset_));
    } else if (offset_.value) {
        *outReg = outReg->element(static_cast<int32_t>(offset_.value));
    }
    return TZC_OK;
}

// ---- symbols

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

Value Chain::read(ChainIndex index) const {
    if (index.isNumber()) return index.value;
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function_, index.value);
    return symbol ? Value(symbol, NUR_TYPE_UINT) : Value();
}

NUR_AccessChainResult Chain::result() const {
    return {
        .isValid = true,
        .vertexKind = walk_.vertex().kind,
        .vertex = walk_.vertex().value,
        .offsetKind = offset_.kind,
        .offset = offset_.value,
        .componentKind = component_.kind,
        .component = component_.value,
        .loadsAttributes = isForAttributeLoad_,
        .vectorArray = vectorArray_,
        .arrayStride = arrayStride_,
        .matrixStride = matrixStride_,
        .layoutFlags = walk_.layoutFlags(),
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
    const uint32_t* kindsEnd = indexKinds + count;
    const bool hasSymbol = std::find(indexKinds, kindsEnd, NUR_GENKIND_SYMBOL) != kindsEnd;
    Chain chain(shader, function, chainId, baseSymbol, *options,
                ChainWalk(shader, function, baseSymbol, type, *options, {indexValues, count},
                          {indexKinds, count}),
                options->loadAttributes && hasSymbol);
    TZC_TRY(chain.evaluate());
    if (result) *result = chain.result();
    return TZC_OK;
}
