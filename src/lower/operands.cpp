// Operands and the registers that they name.
#include "lower/operands.h"

#include <algorithm>

#include "nur/code/data_types.h"
#include "nur/symbol/reg_symbol.h"
#include "support/try.h"
#include "tzc/nur/create.h"

namespace tzc {

namespace {

// NUR_NONE for an operand that names none.
uint32_t registerNamedBy(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL && operand->kind != NUR_OPND_VIRREG) return NUR_NONE;
    const uint32_t first = firstRegOf(operand->symbol);
    // Returned before the addition, since an offset added to NUR_NONE would give a number that
    // callers no longer recognise as none.
    if (first == NUR_NONE) return NUR_NONE;
    return first + constantOffsetOf(operand);
}

// The symbol of a register. All those of a variable have theirs.
TZC_ERR findOrAddRegister(NUR_Shader* shader, uint32_t number, uint32_t precision, uint32_t typeId,
                          NUR_Symbol** outSymbol) {
    *outSymbol = NUR_Shader_FindVirRegSymbol(shader, number);
    // A symbol that exists is handed out as it is. `precision` and `typeId` serve only a register
    // that has no symbol yet.
    if (*outSymbol) return TZC_OK;
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, number, typeAt(shader, typeId),
                                 NUR_STORAGE_NONE, &id));
    *outSymbol = symbolAt(shader, id);
    (*outSymbol)->precision = precision;
    return TZC_OK;
}

}  // namespace

// Looks the type up in a table. BOOL shares the code of INT, and a type without an entry, such as
// a vector, ends up as MC_TYPE_F32 instead of failing.
uint32_t _tzcLOWER_GetConvTypeCode(uint32_t componentTypeId) {
    constexpr struct {
        NUR_TypeId type;
        McDataType code;
    } kCodes[] = {
        {NUR_TYPE_HALF, MC_TYPE_F16},        {NUR_TYPE_INT, MC_TYPE_S32},
        {NUR_TYPE_BOOL, MC_TYPE_S32},        {NUR_TYPE_SHORT, MC_TYPE_S16},
        {NUR_TYPE_CHAR, MC_TYPE_S8},         {NUR_TYPE_UINT, MC_TYPE_U32},
        {NUR_TYPE_USHORT, MC_TYPE_U16},      {NUR_TYPE_UCHAR, MC_TYPE_U8},
        {NUR_TYPE_INT64, MC_TYPE_S64},       {NUR_TYPE_SNORM16, MC_TYPE_SNORM16},
        {NUR_TYPE_SNORM8, MC_TYPE_SNORM8},   {NUR_TYPE_UINT64, MC_TYPE_U64},
        {NUR_TYPE_UNORM16, MC_TYPE_UNORM16}, {NUR_TYPE_UNORM8, MC_TYPE_UNORM8},
    };
    for (const auto& entry : kCodes) {
        if (entry.type == componentTypeId) return entry.code;
    }
    return MC_TYPE_F32;
}

// Peels off one array level per round, so an array of arrays of vec4 gives vec4. A type that is no
// array comes back unchanged.
uint32_t elementType(const NUR_Shader* shader, uint32_t typeId) {
    for (const NUR_Type* type; (type = typeAt(shader, typeId));) {
        if (type->kind != NUR_TYPEKIND_ARRAY) break;
        typeId = type->baseTypeId;
    }
    return typeId;
}

bool shareRegister(const NUR_Operand* a, const NUR_Operand* b) {
    if (NUR_Operand_IsSameSymbol(a, b)) return true;
    const uint32_t firstA = registerNamedBy(a), firstB = registerNamedBy(b);
    if (firstA == NUR_NONE || firstB == NUR_NONE) return false;
    // Two half-open ranges overlap when each begins before the other ends. With `a` in registers 4
    // and 5, `b` at 5 overlaps (4 < 6 and 5 < 6), but `b` at 6 does not (6 < 6 fails). A count of
    // 0 is taken as 1, or the range would be empty.
    return firstA < firstB + std::max(typeInfo(b).regCount, 1u) &&
           firstB < firstA + std::max(typeInfo(a).regCount, 1u);
}

// The temporary has its first register already, so the loop begins at 1: a type of four registers
// adds three. endVirReg moves along to one past the latest, and stays untouched for a type of one
// register.
TZC_ERR finishTemporary(NUR_Shader* shader, NUR_Symbol* temporary, uint32_t typeId) {
    temporary->typeId = typeId;
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    for (uint32_t i = 1; i < type.regCount; ++i) {
        NUR_Symbol* further;
        TZC_TRY(findOrAddRegister(shader, NUR_Shader_AllocVirRegs(shader, 1), temporary->precision,
                                  type.rowTypeId, &further));
        temporary->endVirReg = further->regNumber + 1;
    }
    return TZC_OK;
}

// The old index is dropped, as it counted from the former symbol. Type, swizzle and modifiers
// stay, so a caller that needs others sets them itself.
void pointAt(NUR_Operand* operand, NUR_Symbol* symbol) {
    operand->kind = NUR_OPND_SYMBOL;
    operand->symbol = symbol;
    operand->indexWord = 0;
    if (symbol->precision != NUR_PRECISION_ANY) operand->precision = symbol->precision;
}

TZC_ERR advanceRegister(NUR_Shader* shader, NUR_Operand* operand, uint32_t offset) {
    if (!namesSymbol(operand->kind) || isIndexedByRegister(operand)) return TZC_ERR_INVALID_DATA;
    const uint32_t number = registerNamedBy(operand);
    // What lies in no virtual register keeps its symbol and moves by its immediate index: index 2
    // and offset 3 give 5.
    if (number == NUR_NONE) {
        const int32_t index = operand->isImmediateIndex ? operand->index : 0;
        NUR_Operand_SetRelIndexingImmed(operand, index + static_cast<int32_t>(offset));
        return TZC_OK;
    }
    NUR_Symbol* symbol;
    // `number` includes the constant index already, so pointAt may clear that: first register 8,
    // index 2 and offset 1 lead to the symbol of register 11 with no index.
    TZC_TRY(findOrAddRegister(shader, number + offset, operand->symbol->precision, operand->typeId,
                              &symbol));
    pointAt(operand, symbol);
    return TZC_OK;
}

// `words` must fit into the value of one constant. The operand is changed only once the uniform
// exists, so a failure leaves it as it was.
TZC_ERR setConstantUniform(NUR_Shader* shader, NUR_Operand* operand, uint32_t typeId,
                           std::span<const uint32_t> words) {
    NUR_Const constant = {.id = NUR_NONE, .typeId = typeId};
    std::ranges::copy(words, constant.value.u32);
    NUR_Uniform* uniform;
    uint32_t swizzle;
    TZC_TRY(NUR_Shader_AddConstantUniform(shader, &constant, &uniform, &swizzle));
    pointAt(operand, symbolAt(shader, uniform->symbolId));
    // Modifiers and swizzle belonged to the value that was read before. The new swizzle is the one
    // that came with the uniform.
    clearModifiers(operand);
    operand->typeId = typeId;
    operand->swizzle = swizzle;
    return TZC_OK;
}

}  // namespace tzc
