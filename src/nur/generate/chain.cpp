/*
 * Supplies what the ways of placing a chain share: numbers and registers read as operands,
 * variables named after the chain, and a running sum. ChainSum keeps known amounts as a plain
 * number and makes its variable through addVariable() only at the first run-time index. The
 * callers finish the sum before they hand it to readRegister(), which relies on the walk having
 * already passed the vertex index.
 */
#include "nur/generate/chain.h"

#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/type.h"

namespace tzc {

// Samplers, images and atomic counters have registers of their own kinds.
uint32_t AccessChain::registerCountOf(const NUR_Type* part) const {
    // The innermost element type decides which kind of register is counted, but the count is asked
    // for the whole part, with its arrays.
    const NUR_Type* leaf = typeInsideArrays(shader, part);
    const NUR_BuiltinTypeInfo& info = typeInfo(leaf ? leaf->typeId : NUR_NONE);
    const bool isSampler = info.kind == NUR_TYPEKIND_SAMPLER;
    const bool isImage = info.flags & NUR_BUILTIN_ANY_IMAGE;
    const bool isAtomic =
        info.typeId == NUR_TYPE_ATOMIC_UINT || info.typeId == NUR_TYPE_ATOMIC_UINT_X4;
    return NUR_Type_GetRegCountByClass(shader, part, isSampler, isImage, isAtomic,
                                       options.countElements);
}

Value AccessChain::read(ChainNumber number) const {
    if (number.isKnown()) return number.value;
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, number.value);
    // An id without a symbol gives an empty Value, not an error.
    return symbol ? Value(symbol, NUR_TYPE_UINT) : Value();
}

// A register of a vertex is read through a loaded copy. Otherwise a run-time number becomes an
// index on the variable, and a known one picks the element, where 0 stands for the variable
// itself.
TZC_ERR AccessChain::readRegister(ChainNumber reg, uint32_t typeId, Value* outValue) {
    const Value variable(base, typeId);
    // What has one register is no array, and code may give it no index.
    const ChainNumber index =
        fitsOneRegister(base->typeId) ? ChainNumber{NUR_GENKIND_IMMEDIATE, 0} : reg;
    if (loadsFromVertex()) {
        NUR_Symbol* loaded;
        TZC_TRY(addVariable("#spv_ac_vector_attrld", typeId, &loaded));
        const Value attribute = variable.withSwizzle(NUR_SWIZZLE_XYZW);
        code.into(loaded).op(NUR_OP_ATTR_LD, {attribute, read(walk.vertex()), read(index)});
        *outValue = Value(loaded, typeId);
    } else if (!index.isKnown()) {
        *outValue = variable.indexedBy(read(index));
    } else {
        *outValue = index.value ? variable.element(static_cast<int32_t>(index.value)) : variable;
    }
    return TZC_OK;
}

// A new variable gets its registers when the shader's symbols are expanded. A chain that is
// evaluated again finds the variable by its name.
TZC_ERR AccessChain::addVariable(const char* name, uint32_t typeId, NUR_Symbol** outVariable) {
    uint32_t nameId;
    TZC_TRY(addFormattedString(shader, &nameId, "%s_%d", name, static_cast<int>(id)));
    uint32_t symbolId;
    const TZC_ERR err = NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId,
                                             typeAt(shader, typeId), NUR_STORAGE_GLOBAL, &symbolId);
    // A variable that is already there counts as success, so symbolId must be set in that case
    // too.
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    *outVariable = symbolAt(shader, symbolId);
    // Only a new variable is marked, so that one found again is not sent through the expansion a
    // second time.
    if (!err) (*outVariable)->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

TZC_ERR AccessChain::addArray(const char* name, uint32_t elementTypeId, uint32_t length,
                              NUR_Symbol** outArray) {
    uint32_t typeId;
    TZC_TRY(NUR_Shader_AddArrayType(shader, elementTypeId, length, 0, &typeId));
    return addVariable(name, typeId, outArray);
}

// ---- sums

TZC_ERR ChainSum::add(ChainNumber index, uint32_t stride) {
    // A known index costs no instruction: index 2 with a stride of 16 just adds 32 to number_.
    if (index.isKnown()) {
        number_ += index.value * stride;
    } else if (variable_) {
        chain_.code.into(variable_).mad(chain_.read(index), stride, variable_);
    } else {
        // The first run-time index sets the variable with a mul instead of a mad, so a value left
        // from an earlier evaluation of the chain is overwritten. This also happens with a stride
        // of 0, and the result is then still a symbol.
        TZC_TRY(chain_.addVariable("_spv_ac_id", NUR_TYPE_UINT, &variable_));
        chain_.code.into(variable_).mul(chain_.read(index), stride);
    }
    return TZC_OK;
}

ChainNumber ChainSum::finish() {
    if (!variable_) return {NUR_GENKIND_IMMEDIATE, number_};
    // Call this once per sum: number_ is not cleared, and a second call would emit the add again.
    if (number_) chain_.code.into(variable_).add(variable_, number_);
    return {NUR_GENKIND_SYMBOL, variable_->id};
}

}  // namespace tzc
