// Moves that construct a value from its parts, or clear it.
#include "nur/generate.h"

#include "nur/type_table.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Breaks the building or clearing of a typed value into MOV instructions, descending through
// structs and arrays until one move can carry the piece. The entry points choose a way by the kind
// of the type and pass a register index down, to which each level adds its own offset; the columns
// of a matrix go into the sub-index instead. Every move is made by addMove, which checks and fills
// the destination, and its caller then sets the source. The first error ends the work, and moves
// already written stay.
constexpr uint32_t kMaxIndex = 0x7ffff;  // an operand has 20 bits for it, one for the sign

struct Index {
    uint32_t kind = NUR_GENKIND_IMMEDIATE;
    uint32_t value = 0;
    uint32_t sub = 0;
};

// A constant or a symbol; both are null when there is no such thing.
struct Value {
    const NUR_Const* constant = nullptr;
    const NUR_Symbol* symbol = nullptr;

    // The immediate kind looks the id up among the shader's constants; any other kind takes it as
    // a symbol id, resolved through the function.
    Value(const NUR_Function* function, uint32_t kind, uint32_t id) {
        if (kind == NUR_GENKIND_IMMEDIATE) {
            constant = constantAt(function->shader, id);
        } else {
            symbol = NUR_Function_GetSymFromId(function, id);
        }
    }
    explicit operator bool() const { return constant || symbol; }
    uint32_t typeId() const { return constant ? constant->typeId : symbol->typeId; }
};

void setIndex(NUR_Operand* operand, Index index) {
    if (index.kind != NUR_GENKIND_IMMEDIATE) {
        NUR_Operand_SetRelIndexing(operand, index.value);
        operand->indexMode = NUR_INDEX_X;
    } else if (index.value) {
        NUR_Operand_SetRelIndexingImmed(operand, static_cast<int32_t>(index.value));
    }
    operand->subIndex = index.sub;
}

// A MOV whose source is still to be set.
TZC_ERR addMove(NUR_Function* function, NUR_Inst* before, uint32_t typeId, uint32_t destId,
                Index destIndex, uint32_t enable, NUR_Inst** outMove) {
    // Both tests come before the instruction is added, so a refused move leaves nothing behind.
    // The mask test catches parts that run past w: xyz shifted by two channels is 0b11100, above
    // 0b1111.
    if (!NUR_Function_GetSymFromId(function, destId) || enable > NUR_ENABLE_XYZW) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    // Only a number has to fit: 0x7ffff passes and 0x80000 is refused. For a symbol index `value`
    // is an id, and the limit does not apply.
    if (destIndex.kind == NUR_GENKIND_IMMEDIATE && destIndex.value > kMaxIndex) {
        return TZC_ERR_OUT_OF_RESOURCES;
    }
    if (TZC_ERR err = addInstAt(function, before, NUR_OP_MOV, typeId, outMove)) return err;
    NUR_Operand* dest = (*outMove)->dest;
    NUR_Operand_SetSymbol(dest, function, destId);
    dest->typeId = typeId;
    NUR_Operand_SetEnable(dest, enable);
    setIndex(dest, destIndex);
    return TZC_OK;
}

void setSource(NUR_Operand* source, NUR_Function* function, const Value& value, uint32_t typeId,
               uint32_t swizzle) {
    if (value.constant) {
        NUR_Operand_SetConst(source, value.constant->typeId, value.constant->id);
    } else {
        NUR_Operand_SetSymbol(source, function, value.symbol->id);
    }
    // Set after the operand is bound, so that the source is read as the move's type even where the
    // constant or symbol has another.
    source->typeId = typeId;
    NUR_Operand_SetSwizzle(source, swizzle);
}

TZC_ERR genZero(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before, uint32_t destId,
                const NUR_Type* type, uint32_t index) {
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    switch (type->kind) {
        case NUR_TYPEKIND_SCALAR:
        case NUR_TYPEKIND_VECTOR:
            return NUR_Shader_GenZeroMove(shader, function, before, destId, type->typeId, 0, index);
        case NUR_TYPEKIND_MATRIX:
            return NUR_Shader_GenMatrixZeroInit(shader, function, before, destId, type->typeId,
                                                index);
        case NUR_TYPEKIND_ARRAY:
            return NUR_Shader_GenArrayZeroInit(shader, function, before, destId, type->typeId,
                                               index);
        case NUR_TYPEKIND_STRUCT:
            return NUR_Shader_GenStructZeroInit(shader, function, before, destId, type->typeId,
                                                index);
        default:
            // Other kinds write nothing and count as success, so that a struct holding one still
            // gets its remaining fields cleared.
            return TZC_OK;
    }
}

// The values of one construction.
struct Parts {
    NUR_Shader* shader;
    NUR_Function* function;
    NUR_Inst* before;
    uint32_t destId;
    const uint32_t* ids;
    const uint32_t* kinds;
    uint32_t count;

    // Packs the parts side by side into one register. A scalar, a two-channel vector and a scalar
    // start at channels 0, 1 and 3; a further part would start at 4, which GenComponentMove
    // refuses.
    TZC_ERR intoChannels() const {
        uint32_t channel = 0;
        for (uint32_t i = 0; i < count; ++i) {
            if (TZC_ERR err = NUR_Shader_GenComponentMove(shader, function, before, destId,
                                                          NUR_GENKIND_IMMEDIATE, 0, kinds[i],
                                                          ids[i], channel)) {
                return err;
            }
            // The type can be read without a test here, because the move above has already refused
            // a missing value or one that is not built in.
            channel += builtinType(Value(function, kinds[i], ids[i]).typeId()).channels;
        }
        return TZC_OK;
    }

    // Column i goes to sub-index i with the index left at 0. Fewer parts than registers are
    // accepted, and the columns beyond them are not written.
    TZC_ERR intoColumns(const NUR_BuiltinTypeInfo& matrix) const {
        if (count > matrix.regCount) return TZC_ERR_INVALID_ARGUMENT;
        for (uint32_t i = 0; i < count; ++i) {
            if (TZC_ERR err = movePart(i, matrix.rowTypeId, 0, i)) return err;
        }
        return TZC_OK;
    }

    TZC_ERR intoElements(const NUR_Type* element) const {
        if (!element) return TZC_ERR_INVALID_DATA;
        const uint32_t regs = NUR_Type_GetDataRegCount(shader, element, false);
        for (uint32_t i = 0; i < count; ++i) {
            if (TZC_ERR err = move(i, element, i * regs)) return err;
        }
        return TZC_OK;
    }

    // forEachField works out each field's register, and the lambda uses up one part per visit.
    // Once the parts run out it succeeds without a move, so later fields stay unwritten.
    TZC_ERR intoFields(const NUR_Type* type) const {
        if (count > fieldsOf(type).size()) return TZC_ERR_INVALID_ARGUMENT;
        uint32_t i = 0;
        return forEachField(shader, type, 0, [&](const NUR_Type* fieldType, uint32_t index) {
            return i < count ? move(i++, fieldType, index) : TZC_ERR{TZC_OK};
        });
    }

  private:
    TZC_ERR movePart(uint32_t i, uint32_t typeId, uint32_t index, uint32_t subIndex) const {
        return NUR_Shader_GenPartMove(shader, function, before, destId, typeId,
                                      NUR_GENKIND_IMMEDIATE, index, kinds[i], ids[i],
                                      NUR_GENKIND_IMMEDIATE, 0, 0, subIndex, 0);
    }
    TZC_ERR move(uint32_t i, const NUR_Type* type, uint32_t index) const {
        if (isPrimitive(type)) return movePart(i, type->typeId, index, 0);
        // What is left is an aggregate, which is moved from a symbol as a whole; a constant is
        // accepted only for a scalar or vector.
        if (kinds[i] == NUR_GENKIND_IMMEDIATE) return TZC_ERR_INVALID_ARGUMENT;
        return NUR_Shader_GenSymbolMove(shader, function, before, type, destId, ids[i], index);
    }
};

}  // namespace

TZC_ERR NUR_Shader_CompositeConstruct(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                      uint32_t destId, uint32_t typeId, uint32_t zero,
                                      const uint32_t* valueIds, const uint32_t* valueKinds,
                                      uint32_t count) {
    if (zero) return NUR_Shader_GenZeroInit(shader, function, before, destId, typeId);
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    const Parts parts = {shader, function, before, destId, valueIds, valueKinds, count};
    if (isPrimitive(type)) return parts.intoChannels();
    if (type->kind == NUR_TYPEKIND_MATRIX) return parts.intoColumns(builtinType(typeId));
    if (type->kind == NUR_TYPEKIND_ARRAY)
        return parts.intoElements(typeAt(shader, type->baseTypeId));
    if (type->kind == NUR_TYPEKIND_STRUCT) return parts.intoFields(type);
    return TZC_ERR_INVALID_ARGUMENT;
}

// ---- zeros

TZC_ERR NUR_Shader_GenZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId) {
    return genZero(shader, function, before, destId, typeAt(shader, typeId), 0);
}

TZC_ERR NUR_Shader_GenZeroMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId, uint32_t subIndex,
                               uint32_t index) {
    if (!isBuiltinType(typeId)) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Inst* move;
    const Index destIndex = {NUR_GENKIND_IMMEDIATE, index, subIndex};
    if (TZC_ERR err = addMove(function, before, typeId, destId, destIndex,
                              NUR_TypeId_Conv2Enable(typeId), &move)) {
        return err;
    }
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    if (type.flags & (NUR_BUILTIN_FLOAT | NUR_BUILTIN_INTEGER_OR_BOOL)) {
        NUR_Operand_SetImmediate(move->src[0], type.componentTypeId, 0);
    }
    return TZC_OK;
}

// The columns share `index` and differ in sub-index. A matrix of four registers that begins at
// register 8 is cleared by moves to index 8 with sub-indices 0, 1, 2 and 3, each of the row type.
TZC_ERR NUR_Shader_GenMatrixZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                     uint32_t destId, uint32_t typeId, uint32_t index) {
    if (!isBuiltinType(typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& matrix = builtinType(typeId);
    for (uint32_t column = 0; column < matrix.regCount; ++column) {
        if (TZC_ERR err = NUR_Shader_GenZeroMove(shader, function, before, destId, matrix.rowTypeId,
                                                 column, index)) {
            return err;
        }
    }
    return TZC_OK;
}

// Element i begins at `index + i * regs`, so three elements of two registers from register 5 start
// at 5, 7 and 9. An inner array gets that start as its own `index`, which is how nesting adds up.
TZC_ERR NUR_Shader_GenArrayZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                    uint32_t destId, uint32_t typeId, uint32_t index) {
    const NUR_Type* type = typeAt(shader, typeId);
    const NUR_Type* element = type ? typeAt(shader, type->baseTypeId) : nullptr;
    if (!element) return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t regs = NUR_Type_GetDataRegCount(shader, element, false);
    for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
        if (TZC_ERR err = genZero(shader, function, before, destId, element, index + i * regs)) {
            return err;
        }
    }
    return TZC_OK;
}

// Passing `index` to forEachField makes nested structs count on from their own first register. The
// members of a union all begin at the same register, so their zeros overlap.
TZC_ERR NUR_Shader_GenStructZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                     uint32_t destId, uint32_t typeId, uint32_t index) {
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    return forEachField(shader, type, index, [&](const NUR_Type* fieldType, uint32_t fieldIndex) {
        return genZero(shader, function, before, destId, fieldType, fieldIndex);
    });
}

// ---- single moves

TZC_ERR NUR_Shader_GenComponentMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                                    uint32_t destId, uint32_t destIndexKind, uint32_t destIndex,
                                    uint32_t valueKind, uint32_t valueId, uint32_t startChannel) {
    const Value value(function, valueKind, valueId);
    if (!value || !isBuiltinType(value.typeId()) || startChannel >= NUR_CHANNEL_COUNT) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    const uint32_t typeId = value.typeId();
    // The mask comes from the value's type, not the destination's: a two-channel value at channel
    // 1 gives 0b0011 << 1 = 0b0110, so y and z are written.
    const uint32_t enable = NUR_TypeId_Conv2Enable(typeId) << startChannel;
    NUR_Inst* move;
    if (TZC_ERR err =
            addMove(function, before, typeId, destId, {destIndexKind, destIndex}, enable, &move)) {
        return err;
    }
    // The swizzle is fitted to the shifted mask, because the source is read by destination
    // channel: in that example y has to receive the value's x.
    setSource(move->src[0], function, value, typeId,
              NUR_Swizzle_SwizzleWShiftEnable(NUR_TypeId_Conv2Swizzle(typeId), enable));
    return TZC_OK;
}

TZC_ERR NUR_Shader_GenPartMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId, uint32_t destIndexKind,
                               uint32_t destIndex, uint32_t valueKind, uint32_t valueId,
                               uint32_t sourceIndexKind, uint32_t sourceIndex, uint32_t enableShift,
                               uint32_t destSubIndex, uint32_t sourceSubIndex) {
    const Value value(function, valueKind, valueId);
    // Only a constant needs a built-in type, as its channels are counted below. A symbol may be an
    // array or struct, from which the source index picks the register to read.
    if (!value || (value.constant && !isBuiltinType(value.typeId())) || !isBuiltinType(typeId) ||
        enableShift >= NUR_CHANNEL_COUNT) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    const uint32_t enable = NUR_TypeId_Conv2Enable(typeId);
    // A constant's own channel count decides its swizzle, and may differ from the moved type's: a
    // scalar constant moved as a three-channel type counts 1 here. A symbol is read by the moved
    // type's channels.
    const uint32_t swizzle =
        value.constant
            ? NUR_Swizzle_GenSwizzleByComponentCount(builtinType(value.typeId()).channels)
            : NUR_Enable_2_Swizzle_WShift(enable);
    NUR_Inst* move;
    if (TZC_ERR err =
            addMove(function, before, typeId, destId, {destIndexKind, destIndex, destSubIndex},
                    enable << enableShift, &move)) {
        return err;
    }
    setSource(move->src[0], function, value, typeId,
              NUR_Swizzle_SwizzleWShiftEnable(swizzle, enable << enableShift));
    // Constants have no registers to index, so the source index and sub-index are ignored for
    // them.
    if (value.symbol) setIndex(move->src[0], {sourceIndexKind, sourceIndex, sourceSubIndex});
    return TZC_OK;
}

// Copies a whole symbol with one MOV that carries `type`, which must not be null. The source is
// read from its start, while the destination may begin at a later register.
TZC_ERR NUR_Shader_GenSymbolMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                                 const NUR_Type* type, uint32_t destId, uint32_t sourceId,
                                 uint32_t destIndex) {
    const Value value(function, NUR_GENKIND_SYMBOL, sourceId);
    if (!value) return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t enable = isBuiltinType(type->typeId) ? NUR_TypeId_Conv2Enable(type->typeId)
                                                        : uint32_t{NUR_ENABLE_XYZW};
    NUR_Inst* move;
    if (TZC_ERR err = addMove(function, before, type->typeId, destId,
                              {NUR_GENKIND_IMMEDIATE, destIndex}, enable, &move)) {
        return err;
    }
    setSource(move->src[0], function, value, type->typeId, NUR_Enable_2_Swizzle_WShift(enable));
    return TZC_OK;
}
