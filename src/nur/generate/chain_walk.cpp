/*
 * Follows a chain's indices from the front, and with each one moves type_ from a whole to the
 * selected part. Passing a struct member also records its matrix order and strides, which the
 * arrays and matrices below it then use. State therefore flows only downwards, and the levels must
 * be taken in order, with hasNext() asked before each next(). An index that fits no part ends the
 * walk with an error.
 */
#include "nur/generate/chain_walk.h"

#include <algorithm>

#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/function.h"

namespace tzc {

namespace {

// If a member has either of these bits, it states its own order and inherits none.
constexpr uint32_t kMatrixOrders = NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR;

}  // namespace

// The two spans run in parallel and need the same length, since hasNext() looks at the values
// alone. The base's matrix order is what the first member inherits.
ChainWalk::ChainWalk(NUR_Shader* shader, NUR_Function* function, const NUR_Symbol* base,
                     const NUR_Type* baseType, const NUR_AccessChainOptions& options,
                     std::span<const uint32_t> indexValues, std::span<const uint32_t> indexKinds)
    : shader_(shader),
      function_(function),
      base_(base),
      hasVertexIndex_((options.isPerVertex || options.isPerVertexLoaded) &&
                      !options.hasNoVertexIndex),
      values_(indexValues),
      kinds_(indexKinds),
      type_(baseType),
      matrixOrder_(base ? base->layoutFlags & kMatrixOrders : 0) {}

// There must be an index left, because front() of an empty span is undefined. The index is used up
// even if it is then refused, and outLevel is written only on success.
TZC_ERR ChainWalk::next(ChainLevel* outLevel) {
    ChainLevel level;
    level.whole = type_;
    level.index = {kinds_.front(), values_.front()};
    kinds_ = kinds_.subspan(1);
    values_ = values_.subspan(1);
    if (isFloat(level.index)) return refuse("has an index that is a float");

    // Cleared at each level, so it holds only directly after a column was chosen. Whoever needs it
    // must ask before taking the next index.
    isRowMajorColumn_ = false;
    switch (type_->kind) {
        case NUR_TYPEKIND_STRUCT:
            TZC_TRY(selectMember(&level));
            break;
        case NUR_TYPEKIND_ARRAY:
            TZC_TRY(selectElement(&level));
            break;
        case NUR_TYPEKIND_MATRIX:  // a column, which is what one register holds
            level.part = typeAt(shader_, builtinType(type_->typeId).rowTypeId);
            level.stride = matrixStride_;
            // The flags are those of the last member passed, so they still apply to a matrix
            // inside an array in that member.
            isRowMajorColumn_ = layoutFlags_ & NUR_LAYOUT_ROW_MAJOR;
            break;
        case NUR_TYPEKIND_VECTOR:
            level.part = typeAt(shader_, builtinType(type_->typeId).componentTypeId);
            break;
        case NUR_TYPEKIND_SCALAR:
            return refuse("has an index for what is one number");
        default:
            return refuse("has an index for what has no parts");
    }
    type_ = level.part;
    *outLevel = level;
    return TZC_OK;
}

TZC_ERR ChainWalk::selectMember(ChainLevel* level) {
    const auto members = fieldsOf(level->whole);
    // Members differ in type and offset, so the choice must be known while code is generated.
    if (!level->index.isKnown()) return refuse("has a symbol for the number of a member");
    if (level->index.value >= members.size()) return refuse("names a member behind the last one");
    level->member = symbolAt(shader_, members[level->index.value]);
    level->part = level->member ? typeAt(shader_, level->member->typeId) : nullptr;
    if (!level->part) return TZC_ERR_INVALID_DATA;

    layoutFlags_ = level->member->layoutFlags;
    // The order is handed down through nested structs: in a row-major block, a matrix in an inner
    // struct is row-major too if neither the struct's member nor its own states an order.
    if (!(layoutFlags_ & kMatrixOrders)) layoutFlags_ |= matrixOrder_;
    matrixOrder_ = layoutFlags_ & kMatrixOrders;
    if (const NUR_FieldInfo* info = level->member->fieldInfo) {
        matrixStride_ = static_cast<uint32_t>(info->matrixStride);
        const uint32_t ownStride = level->part->arrayStride;  // the other is -1 if nobody knows it
        // A stride of -1 becomes 0, which stands for no known layout.
        arrayStride_ =
            ownStride ? ownStride : static_cast<uint32_t>(std::max(info->arrayStride, 0));
    }
    return TZC_OK;
}

// An array in an array has its share of the outer one's stride, unless its type tells its own: in
// `float list[3][4]`, whose elements lie 64 bytes apart, those of list[i] lie 64 / 4 bytes apart.
TZC_ERR ChainWalk::selectElement(ChainLevel* level) {
    const NUR_Type* element = typeAt(shader_, type_->baseTypeId);
    if (!element) return TZC_ERR_INVALID_DATA;
    level->part = element;
    // Only the first array on the way can take the vertex index; once vertex_ is set, later arrays
    // are ordinary ones.
    level->isVertex = hasVertexIndex_ && vertex_.isNone();
    if (level->isVertex) vertex_ = level->index;

    level->stride = type_->arrayStride ? type_->arrayStride : arrayStride_;
    const bool hasShare = element->kind == NUR_TYPEKIND_ARRAY && !element->arrayStride;
    // With `float a[2][3][4]` and a member stride of 48, the first index has the stride 48 and
    // leaves 48 / 3 = 16, the second leaves 16 / 4 = 4 for the floats. A length of 0 counts as 1,
    // to keep the division defined.
    arrayStride_ = level->stride / (hasShare ? std::max(arrayLengthOf(element), 1u) : 1);
    return TZC_OK;
}

// Only a symbol has a type to test. A known number passes as an integer, and so does an id without
// a symbol.
bool ChainWalk::isFloat(ChainNumber index) const {
    const NUR_Symbol* symbol =
        index.isKnown() ? nullptr : NUR_Function_GetSymFromId(function_, index.value);
    return symbol && typeFlagsOf(symbol->typeId) & NUR_BUILTIN_FLOAT;
}

// The reason completes the sentence after the base's name, so it has to begin with a verb.
TZC_ERR ChainWalk::refuse(const char* why) const {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "an access chain into '%s' %s",
                      base_ ? nameOf(base_) : "", why);
}

}  // namespace tzc
