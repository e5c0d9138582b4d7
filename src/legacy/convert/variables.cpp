// Variables become symbols that own runs of registers, and so say how far an index can reach. Temp
// t is register t, and a register has one owner, the first symbol that asks for it.
//
//     declared                                   becomes
//     float x = t5                               a symbol that owns register 5
//     float y = t6, and t6 has an owner          nothing
//     struct s = t7, t8, both free               one symbol with the structure's type
//     struct s = t7, t8, and t8 has an owner     what its members become: a symbol for t7
//     struct s[2], whose members do not lie      an array of float4 over all its temps
//       as the structure's type says
//
// variable_symbols.cpp says what the symbol is called, and whether a function or the shader has it.
//
// Registers are asked for in this order:
//
//     inputs and outputs           before this file
//     variables of functions       before the shader's, which may name the same temps
//     variables of the shader
//     parameters                   take what the variables leave
#include "legacy/convert/variables.h"

namespace tzc::convert {
namespace {

using sl::TempRange;

// A leaf is a variable that is no structure.
template <class Visit>
TZC_ERR forEachLeaf(const ztSHADER* shader, const ztVARIABLE* variable, Visit visit) {
    if (!sl::isStruct(variable)) return visit(variable);
    for (const ztVARIABLE* child : childrenOf(shader, variable))
        TZC_TRY(forEachLeaf(shader, child, visit));
    return TZC_OK;
}

// ---- the registers of a symbol

// The registers get the types of the leaves that lie there. But some front ends declare an array of
// structures by its first element alone (see hasElements() in variable_types.cpp):
//
//     v[2]
//       v.a  t10
//       v.b  t11
//
// Then t12 and t13 belong to v[1], and are like t10 and t11.
TZC_ERR bindLeaves(Conversion& c, const Declaration& declared, const NUR_Symbol* symbol) {
    const uint32_t storage = symbol->storageClass;
    TZC_TRY(forEachLeaf(c.shader, declared.variable, [&](const ztVARIABLE* leaf) {
        const TempRange temps = sl::tempRangeOf(leaf);
        const uint32_t rowType =
            leaf->flags & ztVARIABLE_FLAG_POINTER ? NUR_TYPE_UINT + 0u : rowTypeOf(c, leaf->type);
        return bindRegisters(c, symbol, temps.first, temps.end, rowType,
                             translatePrecision(leaf->precision), storage);
    }));
    const uint32_t first = declared.temps.first;
    const uint32_t tempsPerElement =
        declared.temps.size() / std::max(declared.variable->arrayLength, 1);
    for (uint32_t temp = first; temp < declared.temps.end; ++temp) {
        if (c.registers[temp]) continue;
        // Null for a gap between the leaves of the first element.
        const NUR_Symbol* inElementBefore =
            temp - first >= tempsPerElement ? c.registers[temp - tempsPerElement] : nullptr;
        TZC_TRY(bindRegisters(c, symbol, temp, temp + 1,
                              inElementBefore ? inElementBefore->typeId : NUR_TYPE_FLOAT_X4 + 0u,
                              inElementBefore ? inElementBefore->precision : symbol->precision,
                              storage));
    }
    return TZC_OK;
}

TZC_ERR declare(Conversion& c, const Declaration& declared) {
    NUR_Symbol* symbol;
    TZC_TRY(addSymbolOf(c, declared, &symbol));
    if (!symbol) return TZC_OK;
    symbol->firstVirReg = declared.temps.first;
    symbol->endVirReg = declared.temps.end;
    TZC_TRY(bindLeaves(c, declared, symbol));
    const bool isOutput =
        symbol->storageClass == NUR_STORAGE_OUT || symbol->storageClass == NUR_STORAGE_INOUT;
    return isOutput ? listOutputRegisters(c, symbol) : TZC_OK;
}

// ---- what a variable becomes

bool isFree(const Conversion& c, TempRange temps) {
    return temps.end <= c.temps.size() &&
           std::all_of(&c.registers[temps.first], &c.registers[temps.first] + temps.size(),
                       [](const NUR_Symbol* reg) { return !reg; });
}

bool leavesLieInARow(const ztSHADER* shader, const ztVARIABLE* variable, uint32_t first) {
    uint32_t next = first;
    const TZC_ERR gap = forEachLeaf(shader, variable, [&](const ztVARIABLE* leaf) {
        const TempRange temps = sl::tempRangeOf(leaf);
        if (temps.first != next) return TZC_ERR_FAILURE;
        next = temps.end;
        return TZC_OK;
    });
    return !gap;
}

// Whether the members lie as the structure's type says. Then the variable takes all temps of its
// type. Its leaves name all of them, or only those of the first element, like the v[2] above.
bool takeTempsOfType(const Conversion& c, Declaration& declared) {
    const uint32_t first = declared.temps.first, named = declared.temps.size();
    if (!leavesLieInARow(c.shader, declared.variable, first)) return false;
    const uint32_t size =
        NUR_Type_GetVirRegCount(c.nur, typeAt(c.nur, declared.typeId), kOwnLength);
    const bool areAllNamed = size == named;
    const bool isFirstElementNamed = size == named * declared.variable->arrayLength;
    if (!(areAllNamed || isFirstElementNamed) || !isFree(c, {first, first + size})) return false;
    declared.temps.end = first + size;
    return true;
}

// A plain value or an array of them becomes a symbol, unless
//  - its first register has an owner, such as an output,
//  - or it is a parameter of one register: parameters come later.
TZC_ERR convertPlain(Conversion& c, Declaration& declared) {
    const TempRange temps = declared.temps;
    // An unknown type is refused even where the variable gets no symbol.
    TZC_TRY(translateType(declared.variable->type, &declared.typeId));
    if (!temps.size() || temps.end > c.temps.size() || c.registers[temps.first] ||
        (temps.size() == 1 && c.temps[temps.first].isArgument))
        return TZC_OK;
    TZC_TRY(typeOfVariable(c, declared.variable, &declared.typeId));
    return declare(c, declared);
}

TZC_ERR convertVariable(Conversion& c, const ztVARIABLE* variable, NUR_Function* declarer);

// A structure becomes the first of these that is possible:
//  - one symbol, if none of its registers has an owner and its members lie as its type says;
//  - for an array, an array of float4, through which an index can run. It gets no symbol if its
//    first register has an owner;
//  - what its members become, each by itself.
TZC_ERR convertStruct(Conversion& c, Declaration& declared) {
    const ztVARIABLE* variable = declared.variable;
    const TempRange temps = declared.temps;
    const bool isArray = variable->arrayLength > 1;
    if (!temps.size() || temps.end > c.temps.size()) return TZC_OK;
    // Each register of an argument is a parameter, unless an index may run through them.
    if (isFree(c, temps) && (isArray || !c.temps[temps.first].isArgument)) {
        TZC_TRY(typeOfVariable(c, variable, &declared.typeId));
        if (takeTempsOfType(c, declared)) return declare(c, declared);
    }
    if (isArray) {
        if (c.registers[temps.first]) return TZC_OK;
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, NUR_TYPE_FLOAT_X4, temps.size(), /*stride=*/0,
                                        &declared.typeId));
        return declare(c, declared);
    }
    for (const ztVARIABLE* member : childrenOf(c.shader, variable))
        TZC_TRY(convertVariable(c, member, declared.declarer));
    return TZC_OK;
}

TZC_ERR convertVariable(Conversion& c, const ztVARIABLE* variable, NUR_Function* declarer) {
    if (variable->flags & (ztVARIABLE_FLAG_OUTPUT | ztVARIABLE_FLAG_UNUSED) ||
        _tzcConv_GetVariableFirstTemp(c.shader, variable) == ztNO_TEMP)
        return TZC_OK;
    Declaration declared = {variable, declarer, 0, sl::tempRangeFrom(c.shader, variable, variable)};
    return sl::isStruct(variable) ? convertStruct(c, declared) : convertPlain(c, declared);
}

TZC_ERR convertTrees(Conversion& c, Members<ztVARIABLE> variables, NUR_Function* declarer) {
    for (const ztVARIABLE* variable : variables)
        if (variable->parent == -1) TZC_TRY(convertVariable(c, variable, declarer));
    return TZC_OK;
}

}  // namespace

TZC_ERR convertVariables(Conversion& c) {
    // A function that was inlined everywhere is gone, and has no declarer here: its variables may
    // live on in the code that it was inlined into.
    for (const ztFUNCTION* routine : routinesOf(c.shader))
        TZC_TRY(convertTrees(c, localVariablesOf(routine), c.functions.get(routine)));
    return convertTrees(c, variablesOf(c.shader), /*declarer=*/nullptr);
}

}  // namespace tzc::convert
