// Moves that copy a matrix, array or struct part by part.
#include "nur/generate/moves.h"

#include <algorithm>

#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

struct Code {
    NUR_Shader* shader;
    NUR_Function* function;
    NUR_Inst* before;
};

// The target or the source of an assignment, of which one part after the other is copied. Where the
// value lies in virtual registers, each part is named by the symbol of its first register.
// Elsewhere all parts are named by the value's own symbol, and have an index. Element 2 of a
// `mat4 m[3]` begins 8 registers behind the first:
//
//     m is a variable with the registers 200 to 211    the symbol of register 208
//     m is a uniform                                   the symbol of m, with the index 8
class Side {
  public:
    Side(const Code& code, const SymbolPart& whole, bool isDest) : part_(whole), code_(code) {
        const NUR_Symbol* symbol = NUR_Function_GetSymFromId(code.function, whole.symbolId);
        if (!symbol) return;
        // The variables of the shader may still wait for their registers. An input has some too,
        // but is read through its own symbol.
        firstReg_ = firstRegOf(symbol);
        isInRegs_ = firstReg_ != NUR_NONE && (isDest || NUR_Symbol_IsVirRegBacked(symbol));
    }

    const SymbolPart& part() const { return part_; }

    // Turns to the part that begins `reg` registers behind the first; never back.
    TZC_ERR goTo(uint32_t reg) {
        if (isInRegs_) return findRegSymbol(code_.shader, firstReg_ + reg, &part_.symbolId);
        if (reg == reached_) return TZC_OK;
        const uint32_t step = reg - reached_;
        reached_ = reg;
        PartIndex& index = part_.index;
        return NUR_Shader_GenIndexAdd(code_.shader, code_.function, code_.before, step, index.kind,
                                      index.value, &index.kind, &index.value);
    }

    // The same for one register of a value. The sub-index takes the small steps, so that an index
    // in a register needs no instruction for them.
    TZC_ERR goToReg(uint32_t reg) {
        if (isInRegs_) return goTo(reg);
        part_.index.sub = reg % 4;
        return goTo(reg - part_.index.sub);
    }

  private:
    SymbolPart part_;
    const Code& code_;
    uint32_t firstReg_ = NUR_NONE;
    uint32_t reached_ = 0;
    bool isInRegs_ = false;
};

TZC_ERR assign(const Code& code, const NUR_Type* type, const SymbolPart& dest,
               const SymbolPart& source);

// One element or field, from register `reg` of both sides on.
TZC_ERR assignPart(const Code& code, const NUR_Type* type, uint32_t reg, Side& dest, Side& source) {
    if (NUR_Type_GetDataRegCount(code.shader, type, false) == 0) return TZC_OK;
    TZC_TRY(dest.goTo(reg));
    TZC_TRY(source.goTo(reg));
    return assign(code, type, dest.part(), source.part());
}

// A scalar, a vector, or the columns of a matrix.
TZC_ERR assignRegs(const Code& code, const NUR_Type* type, Side& dest, Side& source) {
    if (!isBuiltinType(type->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& info = builtinType(type->typeId);
    // The type of a 64-bit row fills two registers with one move.
    const uint32_t step = std::max(builtinType(info.rowTypeId).regCount, uint32_t{1});
    for (uint32_t reg = 0; reg < info.regCount; reg += step) {
        TZC_TRY(dest.goToReg(reg));
        TZC_TRY(source.goToReg(reg));
        TZC_TRY(movePart(code.function, code.before, info.rowTypeId, dest.part(), source.part()));
    }
    return TZC_OK;
}

TZC_ERR assignElements(const Code& code, const NUR_Type* array, Side& dest, Side& source) {
    const NUR_Type* element = typeAt(code.shader, array->baseTypeId);
    if (!element) return TZC_ERR_INVALID_DATA;
    const uint32_t regs = NUR_Type_GetDataRegCount(code.shader, element, false);
    for (uint32_t i = 0; i < arrayLengthOf(array); ++i) {
        TZC_TRY(assignPart(code, element, i * regs, dest, source));
    }
    return TZC_OK;
}

TZC_ERR assignFields(const Code& code, const NUR_Type* type, Side& dest, Side& source) {
    return forEachField(code.shader, type, 0, [&](const NUR_Type* fieldType, uint32_t reg) {
        return assignPart(code, fieldType, reg, dest, source);
    });
}

TZC_ERR assign(const Code& code, const NUR_Type* type, const SymbolPart& dest,
               const SymbolPart& source) {
    if (isPrimitive(type)) return movePart(code.function, code.before, type->typeId, dest, source);
    if (type->kind == NUR_TYPEKIND_POINTER)
        return movePart(code.function, code.before, NUR_TYPE_UINT, dest, source);
    Side to(code, dest, true);
    Side from(code, source, false);
    if (type->kind == NUR_TYPEKIND_MATRIX) return assignRegs(code, type, to, from);
    if (type->kind == NUR_TYPEKIND_ARRAY) return assignElements(code, type, to, from);
    if (type->kind == NUR_TYPEKIND_STRUCT) return assignFields(code, type, to, from);
    return TZC_OK;
}

TZC_ERR refuseWithoutType() {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "there is no type of what is to be copied");
}

}  // namespace

// ---- by name

TZC_ERR NUR_Shader_GenSimpleAssignment(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       const NUR_Type* type, uint32_t destId, uint32_t sourceId,
                                       uint32_t destIndexKind, uint32_t destIndex,
                                       uint32_t sourceIndexKind, uint32_t sourceIndex) {
    if (!type) return refuseWithoutType();
    const Code code = {shader, function, before};
    Side dest(code, {destId, {destIndexKind, destIndex}}, true);
    Side source(code, {sourceId, {sourceIndexKind, sourceIndex}}, false);
    return assignRegs(code, type, dest, source);
}

TZC_ERR NUR_Shader_GenArrayAssignment(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                      const NUR_Type* type, uint32_t destId, uint32_t sourceId,
                                      uint32_t destIndexKind, uint32_t destIndex,
                                      uint32_t sourceIndexKind, uint32_t sourceIndex) {
    if (!type) return refuseWithoutType();
    const Code code = {shader, function, before};
    Side dest(code, {destId, {destIndexKind, destIndex}}, true);
    Side source(code, {sourceId, {sourceIndexKind, sourceIndex}}, false);
    return assignElements(code, type, dest, source);
}

TZC_ERR NUR_Shader_GenStructAssignment(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       const NUR_Type* type, uint32_t destId, uint32_t sourceId,
                                       uint32_t destIndexKind, uint32_t destIndex,
                                       uint32_t sourceIndexKind, uint32_t sourceIndex) {
    if (!type) return refuseWithoutType();
    const Code code = {shader, function, before};
    Side dest(code, {destId, {destIndexKind, destIndex}}, true);
    Side source(code, {sourceId, {sourceIndexKind, sourceIndex}}, false);
    return assignFields(code, type, dest, source);
}

TZC_ERR NUR_Shader_GenIndexAdd(NUR_Shader*, NUR_Function* function, NUR_Inst* before,
                               uint32_t addend, uint32_t kind, uint32_t value, uint32_t* outKind,
                               uint32_t* outValue) {
    if (isKnownIndex(kind)) {
        *outKind = NUR_GENKIND_IMMEDIATE;
        *outValue = value + addend;
        return TZC_OK;
    }
    const NUR_Symbol* index = NUR_Function_GetSymFromId(function, value);
    if (!index) return TZC_ERR_INVALID_ARGUMENT;
    Emitter code = Emitter::beforeOrAtEnd(function, before);
    const Value sum = code.add(NUR_TYPE_UINT, addend, {index, NUR_TYPE_UINT});
    TZC_TRY(code.finish());
    *outKind = NUR_GENKIND_REGISTER;
    *outValue = sum.symbol()->id;
    return TZC_OK;
}
