// Moves that construct a value from its parts, or clear it.
#include "nur/generate/moves.h"

#include "nur/refusal.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// A constant or a symbol; both are null when there is no such thing.
struct Part {
    const NUR_Const* constant = nullptr;
    const NUR_Symbol* symbol = nullptr;

    // Every kind other than NUR_GENKIND_IMMEDIATE is looked up as a symbol of the function. A
    // failed lookup leaves both pointers null, which callers detect through the bool conversion.
    Part(const NUR_Function* function, uint32_t kind, uint32_t id) {
        if (kind == NUR_GENKIND_IMMEDIATE) {
            constant = constantAt(function->shader, id);
        } else {
            symbol = NUR_Function_GetSymFromId(function, id);
        }
    }
    explicit operator bool() const { return constant || symbol; }
    // Needs a part that was found: with both pointers null this would dereference the null symbol.
    uint32_t typeId() const { return constant ? constant->typeId : symbol->typeId; }
    // The type is applied before the swizzle, so the swizzle picks components of `asTypeId`, which
    // may differ from the type the part was declared with.
    Value read(uint32_t asTypeId, uint32_t swizzle) const {
        return (constant ? Value::constant(constant) : Value(symbol))
            .as(asTypeId)
            .withSwizzle(swizzle);
    }
};

// Narrows a value to an element and a matrix column. The element is picked by a register's x
// channel or by a number, and the column is then set in either case. Both the destination and the
// source of a move go through here.
TZC_ERR applyIndex(const NUR_Function* function, PartIndex index, Value* value) {
    // NUR_GENKIND_NONE counts as known too, so its value is used as a number; the default of 0
    // adds no element step.
    if (!isKnownIndex(index.kind)) {
        const NUR_Symbol* reg = NUR_Function_GetSymFromId(function, index.value);
        if (!reg) return TZC_ERR_INVALID_ARGUMENT;
        *value = value->indexedBy(Value(reg).x());
    } else if (index.value >= kIndexLimit) {
        // The limit is for numbers known now. An index in a register has no value to compare yet.
        return TZC_ERR_OUT_OF_RESOURCES;
    } else if (index.value) {
        *value = value->element(static_cast<int32_t>(index.value));
    }
    *value = value->withSubIndex(index.sub);
    return TZC_OK;
}

// The last step of every move in this file: it finds the destination, narrows it, and emits one
// mov limited to the enabled channels. A null `before` appends to the function.
TZC_ERR addMove(NUR_Function* function, NUR_Inst* before, uint32_t typeId,
                const SymbolPart& destPart, uint32_t enable, const Value& source) {
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, destPart.symbolId);
    // The enable mask may have been shifted by a start channel, so this also catches a value that
    // runs past w: a vec2 from channel 3 on gives 0b11 << 3 = 0b11000, more than the four channel
    // bits.
    if (!symbol || enable > NUR_ENABLE_XYZW) return TZC_ERR_INVALID_ARGUMENT;
    Value dest(symbol, typeId);
    TZC_TRY(applyIndex(function, destPart.index, &dest));
    Emitter code = Emitter::beforeOrAtEnd(function, before);
    code.into(Dest(dest).only(enable)).mov(source);
    return code.finish();
}

// A scalar or vector goes to the channels from `startChannel` on.
TZC_ERR moveValue(NUR_Function* function, NUR_Inst* before, uint32_t typeId, const SymbolPart& dest,
                  const Part& value, PartIndex valueIndex, uint32_t startChannel) {
    // The start channel is tested before it is used as a shift count. A constant needs a builtin
    // type of its own because its component count is looked up below, while a symbol is read as
    // `typeId`.
    if (!value || (value.constant && !isBuiltinType(value.typeId())) || !isBuiltinType(typeId) ||
        startChannel >= NUR_CHANNEL_COUNT) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    // One bit for each component of `typeId`, counted from x. This mask decides what is written,
    // even when a constant has another number of components.
    const uint32_t enable = NUR_TypeId_Conv2Enable(typeId);
    // Of a symbol, `typeId` says which part is read; a constant has a type of its own.
    const uint32_t swizzle =
        value.constant
            ? NUR_Swizzle_GenSwizzleByComponentCount(builtinType(value.typeId()).channels)
            : NUR_Enable_2_Swizzle_WShift(enable);
    // Each component is read into its new channel: a vec2 (xyyy) that goes to zw as xxxy.
    const uint32_t written = enable << startChannel;
    Value source = value.read(typeId, NUR_Swizzle_SwizzleWShiftEnable(swizzle, written));
    // A constant has no elements or columns to pick, so `valueIndex` is ignored for it.
    if (value.symbol) TZC_TRY(applyIndex(function, valueIndex, &source));
    return addMove(function, before, typeId, dest, written, source);
}

// Picks the zero generator by the kind of type. Array and struct generators call back into this
// function, so nested types are cleared down to single vectors. `index` counts registers from the
// start of the destination and is handed down unchanged; the callers add the offsets. Kinds
// without a case succeed and emit nothing.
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
            return TZC_OK;
    }
}

// The values of one construction.
struct Parts {
    // `ids` and `kinds` run in parallel and both hold `count` entries; kinds[i] says whether
    // ids[i] names a constant or a symbol. The arrays are borrowed, so they must outlive this
    // object.
    NUR_Shader* shader;
    NUR_Function* function;
    NUR_Inst* before;
    uint32_t destId;
    const uint32_t* ids;
    const uint32_t* kinds;
    uint32_t count;

    // None, or as many as the vector has room for.
    TZC_ERR intoChannels(const NUR_BuiltinTypeInfo& vector) const {
        // All components are counted before the first move, so a wrong total is refused with no
        // code emitted. A vec4 from a vec2 and two floats gives 2 + 1 + 1 = 4, and its parts start
        // at channels 0, 2 and 3.
        uint32_t given = 0, channel = 0;
        for (uint32_t i = 0; i < count; ++i) given += componentsOf(i, vector);
        // No values at all passes this test, and the vector is then left unwritten.
        if (count && given != vector.channels)
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "%u values with %u components in all make no %s", count, given,
                              vector.name);
        for (uint32_t i = 0; i < count; ++i) {
            // The destination index is 0 throughout, because all values share one register and
            // differ in the start channel.
            TZC_TRY(NUR_Shader_GenComponentMove(shader, function, before, destId,
                                                NUR_GENKIND_IMMEDIATE, 0, kinds[i], ids[i],
                                                channel));
            // Looking the part up again relies on the move above having succeeded: it returns an
            // error for a value that is not found or has no builtin type.
            channel += builtinType(Part(function, kinds[i], ids[i]).typeId()).channels;
        }
        return TZC_OK;
    }

    TZC_ERR intoColumns(const NUR_BuiltinTypeInfo& matrix) const {
        // Fewer columns than the matrix has are accepted. The remaining ones get no move and keep
        // what they held.
        if (count > matrix.regCount) return refuseCount(matrix.regCount, "columns");
        for (uint32_t i = 0; i < count; ++i) {
            // The column goes into the sub-index while the register index stays 0, and each value
            // is read as the matrix's row type.
            TZC_TRY(moveTo({.sub = i}, i, matrix.rowTypeId));
        }
        return TZC_OK;
    }

    TZC_ERR intoElements(const NUR_Type* array) const {
        const NUR_Type* element = typeAt(shader, array->baseTypeId);
        if (!element) return TZC_ERR_INVALID_DATA;
        if (count > arrayLengthOf(array)) return refuseCount(arrayLengthOf(array), "elements");
        // The distance between elements in registers. With elements of 4 registers, value 2 goes
        // to register 8.
        const uint32_t regs = NUR_Type_GetDataRegCount(shader, element, false);
        for (uint32_t i = 0; i < count; ++i) {
            TZC_TRY(move(i, element, i * regs));
        }
        return TZC_OK;
    }

    TZC_ERR intoFields(const NUR_Type* type) const {
        if (count > fieldsOf(type).size()) return refuseCount(fieldsOf(type).size(), "members");
        uint32_t i = 0;
        return forEachField(shader, type, 0, [&](const NUR_Type* fieldType, uint32_t index) {
            // The walk goes on over all fields, but those behind the last value get no move. The
            // counter follows declaration order, while `index` comes from the walk, which keeps
            // the fields of a union at the same register.
            return i < count ? move(i++, fieldType, index) : TZC_OK;
        });
    }

  private:
    TZC_ERR refuseCount(size_t most, const char* what) const {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "%u values are given for %zu %s", count, most,
                          what);
    }
    // Of a value for the vector. A move keeps its bits, whatever they are.
    uint32_t componentsOf(uint32_t i, const NUR_BuiltinTypeInfo& vector) const {
        // A value that is not found counts as 0 components. If the total still fits, the move made
        // for it reports the error.
        const Part part(function, kinds[i], ids[i]);
        if (!part) return 0;
        const NUR_BuiltinTypeInfo& type = typeInfo(part.typeId());
        // The exclusive or leaves the float bit set when just one of the two types is float. That
        // earns a warning and no conversion. Constants are not checked.
        if (part.symbol && (type.flags ^ vector.flags) & NUR_BUILTIN_FLOAT)
            TZC_WARN(TZC_ERR_INVALID_DATA, "a %s gets the bits of '%s', whose type is %s",
                     vector.name, nameOf(part.symbol), type.name);
        return type.channels;
    }
    // The value is read from its own start, with no index, and written from channel x on.
    TZC_ERR moveTo(PartIndex index, uint32_t i, uint32_t typeId) const {
        return moveValue(function, before, typeId, {destId, index},
                         Part(function, kinds[i], ids[i]), {}, 0);
    }
    // `index` is the register offset inside the destination. A scalar or vector may be a constant
    // or a symbol and takes one exact move; anything larger has to be a symbol, which is moved as
    // a whole.
    TZC_ERR move(uint32_t i, const NUR_Type* type, uint32_t index) const {
        if (isPrimitive(type)) return moveTo({.value = index}, i, type->typeId);
        if (kinds[i] == NUR_GENKIND_IMMEDIATE) return TZC_ERR_INVALID_ARGUMENT;
        return NUR_Shader_GenSymbolMove(shader, function, before, type, destId, ids[i], index);
    }
};

}  // namespace

// Builds a value of `typeId` in the destination from a list of parts. The kind of type decides
// what one part is: some channels, a column, an element or a field. A vector must be filled
// exactly, whereas the others may get fewer parts than they hold.
TZC_ERR NUR_Shader_CompositeConstruct(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                      uint32_t destId, uint32_t typeId, uint32_t zero,
                                      const uint32_t* valueIds, const uint32_t* valueKinds,
                                      uint32_t count) {
    // The zero case comes first, so the value lists are ignored here and may be null.
    if (zero) return NUR_Shader_GenZeroInit(shader, function, before, destId, typeId);
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    // Null lists are accepted when `count` is 0, since no entry is read then.
    if (count && (!valueIds || !valueKinds))
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "there is no list of %u values, or of their kinds", count);
    const Parts parts = {shader, function, before, destId, valueIds, valueKinds, count};
    if (isPrimitive(type)) return parts.intoChannels(builtinType(typeId));
    if (type->kind == NUR_TYPEKIND_MATRIX) return parts.intoColumns(builtinType(typeId));
    if (type->kind == NUR_TYPEKIND_ARRAY) return parts.intoElements(type);
    if (type->kind == NUR_TYPEKIND_STRUCT) return parts.intoFields(type);
    return TZC_ERR_INVALID_ARGUMENT;
}

// ---- zeros

TZC_ERR NUR_Shader_GenZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId) {
    return genZero(shader, function, before, destId, typeAt(shader, typeId), 0);
}

// Clears one scalar or vector. `index` picks the register and `subIndex` the matrix column, and
// the enable mask comes from the type, so channels it does not have stay untouched.
TZC_ERR NUR_Shader_GenZeroMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId, uint32_t subIndex,
                               uint32_t index) {
    if (!isBuiltinType(typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    // Other types have no zero, and the source stays undefined.
    const bool isNumber = type.flags & (NUR_BUILTIN_FLOAT | NUR_BUILTIN_INTEGER_OR_BOOL);
    // The zero is a single immediate of the component type, so an integer vector gets an integer
    // zero and a float vector a float one.
    return addMove(function, before, typeId, {destId, {.value = index, .sub = subIndex}},
                   NUR_TypeId_Conv2Enable(typeId),
                   isNumber ? Value::immediate(type.componentTypeId, 0) : Value());
}

TZC_ERR NUR_Shader_GenMatrixZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                     uint32_t destId, uint32_t typeId, uint32_t index) {
    if (!isBuiltinType(typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& matrix = builtinType(typeId);
    // One move for each column, with `index` unchanged: the column number travels as the
    // sub-index. For the matrix at index 8 of an array, the moves go to index 8 with sub-indices
    // 0, 1 and so on.
    for (uint32_t column = 0; column < matrix.regCount; ++column) {
        TZC_TRY(NUR_Shader_GenZeroMove(shader, function, before, destId, matrix.rowTypeId, column,
                                       index));
    }
    return TZC_OK;
}

TZC_ERR NUR_Shader_GenArrayZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                    uint32_t destId, uint32_t typeId, uint32_t index) {
    const NUR_Type* type = typeAt(shader, typeId);
    // A missing type and a missing element type both end up as null here, so one test covers the
    // two.
    const NUR_Type* element = type ? typeAt(shader, type->baseTypeId) : nullptr;
    if (!element) return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t regs = NUR_Type_GetDataRegCount(shader, element, false);
    for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
        // `index` is where the array itself begins, which matters when it lies inside a struct or
        // another array. With index 4 and elements of 2 registers, the elements are cleared at 4,
        // 6 and 8.
        TZC_TRY(genZero(shader, function, before, destId, element, index + i * regs));
    }
    return TZC_OK;
}

TZC_ERR NUR_Shader_GenStructZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                     uint32_t destId, uint32_t typeId, uint32_t index) {
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return TZC_ERR_INVALID_ARGUMENT;
    // The walk starts at `index`, so the registers it reports already include the position of this
    // struct within an outer one. An error from a field ends the walk and is returned.
    return forEachField(shader, type, index, [&](const NUR_Type* fieldType, uint32_t fieldIndex) {
        return genZero(shader, function, before, destId, fieldType, fieldIndex);
    });
}

// ---- single moves

TZC_ERR NUR_Shader_GenComponentMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                                    uint32_t destId, uint32_t destIndexKind, uint32_t destIndex,
                                    uint32_t valueKind, uint32_t valueId, uint32_t startChannel) {
    // Unlike moveValue, no type is passed in: the value's own type decides how many channels are
    // read and written.
    const Part value(function, valueKind, valueId);
    if (!value || !isBuiltinType(value.typeId()) || startChannel >= NUR_CHANNEL_COUNT) {
        return TZC_ERR_INVALID_ARGUMENT;
    }
    const uint32_t typeId = value.typeId();
    // A vec2 put at channel 1 has the mask 0b11 << 1 = 0b110 and so fills y and z. The swizzle is
    // shifted along with it, so that y reads the value's x and z reads its y.
    const uint32_t enable = NUR_TypeId_Conv2Enable(typeId) << startChannel;
    const uint32_t swizzle =
        NUR_Swizzle_SwizzleWShiftEnable(NUR_TypeId_Conv2Swizzle(typeId), enable);
    return addMove(function, before, typeId, {destId, {destIndexKind, destIndex}}, enable,
                   value.read(typeId, swizzle));
}

TZC_ERR NUR_Shader_GenPartMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                               uint32_t destId, uint32_t typeId, uint32_t destIndexKind,
                               uint32_t destIndex, uint32_t valueKind, uint32_t valueId,
                               uint32_t sourceIndexKind, uint32_t sourceIndex, uint32_t enableShift,
                               uint32_t destSubIndex, uint32_t sourceSubIndex) {
    // Both ends can carry an element index and a column here, and `enableShift` is the first
    // channel written. The source index has no effect when the value is a constant.
    return moveValue(function, before, typeId, {destId, {destIndexKind, destIndex, destSubIndex}},
                     Part(function, valueKind, valueId),
                     {sourceIndexKind, sourceIndex, sourceSubIndex}, enableShift);
}

TZC_ERR tzc::movePart(NUR_Function* function, NUR_Inst* before, uint32_t typeId,
                      const SymbolPart& dest, const SymbolPart& source) {
    // The source is looked up as a symbol, so a constant cannot be copied this way.
    return moveValue(function, before, typeId, dest,
                     Part(function, NUR_GENKIND_SYMBOL, source.symbolId), source.index, 0);
}

// Moves a whole symbol with a single instruction that carries the full type. `type` must not be
// null, as it is read without a test. The source is taken from its start, and just the destination
// has an index.
TZC_ERR NUR_Shader_GenSymbolMove(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                                 const NUR_Type* type, uint32_t destId, uint32_t sourceId,
                                 uint32_t destIndex) {
    const Part value(function, NUR_GENKIND_SYMBOL, sourceId);
    if (!value) return TZC_ERR_INVALID_ARGUMENT;
    // A struct or array has no component count to derive a mask from, so all four channels are
    // enabled.
    const uint32_t enable = isBuiltinType(type->typeId) ? NUR_TypeId_Conv2Enable(type->typeId)
                                                        : uint32_t{NUR_ENABLE_XYZW};
    return addMove(function, before, type->typeId, {destId, {.value = destIndex}}, enable,
                   value.read(type->typeId, NUR_Enable_2_Swizzle_WShift(enable)));
}
