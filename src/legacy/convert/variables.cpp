// Variables become symbols that own runs of registers, and so say how far an index can reach. Temp
// t is register t, and a register has one owner, the first that asks for it.
//
//     declared                                   becomes
//     float x = t1 in function f,                a variable of f, called "f::x"
//       whose code alone names t1
//     the same, but static,                      a variable of the shader, called "f::x"
//       or function g names t1 too
//     float y = t5, of the shader                a variable of the shader, called "y"
//     float z = t6, and t6 has an owner          nothing
//     struct s = t7, t8, both free               one symbol with the structure's type
//     struct s = t7, t8, and t8 has an owner     what its members become: a symbol for t7
//     struct s[2], whose members do not lie      an array of float4 over all its temps
//       as the structure's type says
//
// Registers are asked for in this order:
//
//     inputs and outputs           before this file
//     variables of functions       whose temps variables of the shader may name as well
//     variables of the shader
//     parameters                   take what the variables leave
#include <string_view>

#include "legacy/convert/conversion.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/shared_temps.h"
#include "lower/operands.h"

namespace tzc::convert {
namespace {

using sl::TempRange;

// A variable that becomes a symbol.
struct Declaration {
    const ztVARIABLE* variable;
    NUR_Function* declarer;  // the function whose variable it is; null for one of the shader
    uint32_t typeId;
    TempRange temps;
};

TZC_ERR declare(Conversion& c, const Declaration& declared);

// A leaf is a variable that is no structure.
template <class Visit>
TZC_ERR forEachLeaf(const ztSHADER* shader, const ztVARIABLE* variable, Visit visit) {
    if (!sl::isStruct(variable)) return visit(variable);
    for (const ztVARIABLE* child : childrenOf(shader, variable))
        TZC_TRY(forEachLeaf(shader, child, visit));
    return TZC_OK;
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
// type. Its leaves name all of them, or only those of the first element: a v[2] whose leaves name
// t10 and t11 takes t10 to t13 (see hasElements() in variable_types.cpp).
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
        TZC_TRY(
            NUR_Shader_AddArrayType(c.nur, NUR_TYPE_FLOAT_X4, temps.size(), 0, &declared.typeId));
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

// ---- variables of functions

// Whether no code of another function names the temps, and none is a parameter.
bool isNamedOnlyIn(const Conversion& c, TempRange temps, const NUR_Function* function) {
    for (uint32_t temp = temps.first; temp < temps.end; ++temp) {
        const TempFacts& facts = c.temps[temp];
        if (facts.isArgument || (facts.user && facts.user != function)) return false;
    }
    return true;
}

// Whether a function can have the variable for itself. A temp keeps its value from one call to the
// next, and any function may name it: then the variable is one of the shader.
bool belongsToFunction(const Conversion& c, const Declaration& declared) {
    return declared.declarer && !(declared.variable->flags & ztVARIABLE_FLAG_STATIC) &&
           isNamedOnlyIn(c, declared.temps, declared.declarer) &&
           // The code of the main kernel is that of main, which could not name the kernel's own.
           !(declared.declarer->flags & NUR_FUNCFLAG_MAIN_KERNEL);
}

const char* nameOf(const Conversion& c, const NUR_Function* function) {
    return textAt(c.nur, symbolAt(c.nur, function->symbolId)->nameId);
}

TZC_ERR _tzcConv_ConvertLocalVariable(Conversion& c, const Declaration& declared,
                                      NUR_Symbol** outSymbol) {
    // No language lets a function declare one, so the stored shader is damaged.
    if (sl::isBuiltin(declared.variable)) return TZC_ERR_FAILURE;
    NUR_Function* function = declared.declarer;
    uint32_t nameId, id;
    TZC_TRY(_tzcConv_MakeScopedName(c, nameOf(c, function), declared.variable->name, &nameId));
    const auto add = [&] {
        return NUR_Function_AddLocalVariable(function, textAt(c.nur, nameId), declared.typeId, &id);
    };
    TZC_ERR err = add();
    if (err == TZC_ERR_ALREADY_PRESENT) {
        TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "$$L_", declared.temps.first, &nameId));
        err = add();
    }
    if (!err) *outSymbol = NUR_Function_GetSymFromId(function, id);
    return err;
}

// ---- variables of the shader

// The function f by which a variable is called "f::x"; null for one that is called "x".
const NUR_Function* scopeOf(const Conversion& c, const Declaration& declared) {
    if (sl::isBuiltin(declared.variable)) return nullptr;
    if (declared.declarer) return declared.declarer;
    // A variable of the shader may lie among the temps of the one function that names it.
    const uint32_t first = declared.temps.first;
    const NUR_Function* user = c.temps[first].user;
    const bool isAmongItsTemps = user && first - static_cast<uint32_t>(user->firstTemp) <
                                             static_cast<uint32_t>(user->tempCount);
    return isAmongItsTemps && user != c.main ? user : nullptr;
}

// Each kernel of an OpenCL program declares the shared temps anew (shared_temps.h). Such a variable
// of one temp gets no symbol
//  - if another variable has its name,
//  - or if it lies at t2 and is not called the address of local memory. Later passes find that
//    address by its name, so t2 is left to the variable that has it.
// The temp is still a register, and lacks only a name. So it does no harm to ask for the most
// shared temps that any front end has, and not for the shader's own count.
bool isNamelessSharedTemp(const Conversion& c, const Declaration& declared, bool isNameTaken) {
    constexpr uint32_t kMostSharedTemps = 16;
    constexpr std::string_view kLocalAddressName = "#sh_localMemoryAddress";
    const uint32_t first = declared.temps.first;
    if (!isOpenClKernel(c.nur) || !c.shader->sharedTempCount || first >= kMostSharedTemps ||
        declared.temps.size() != 1)
        return false;
    return isNameTaken || (first == sl::kLocalAddressTemp &&
                           !sl::nameOf(declared.variable).starts_with(kLocalAddressName));
}

// A built-in variable has the storage class of its kind, but for a second one of the same name. Of
// the others a GLOBAL one may be changed by code that is linked later, and a LOCAL one may not.
uint32_t storageOf(const Conversion& c, const Declaration& declared, bool isNameTaken) {
    if (!isNameTaken)
        if (const uint32_t storage =
                builtinStorage(sl::builtinIdOf(declared.variable), c.shader->type))
            return storage;
    // Temps that several functions name have main as their user (TempFacts). So a variable may be
    // LOCAL if one function names all its temps, and also if several do.
    const NUR_Function* user = c.temps[declared.temps.first].user;
    const bool isLocal =
        declared.variable->flags & ztVARIABLE_FLAG_LOCAL && isNamedOnlyIn(c, declared.temps, user);
    return isLocal ? NUR_STORAGE_LOCAL : NUR_STORAGE_GLOBAL;
}

// A name that is taken gets a number. Behind a variable `base` these get the names
//
//     uint4 base[3] = t7     "base$$7", by its first temp
//     uint4 base[3] = t1     "base@@1" in a kernel, by its count of dimensions
//
// Both forms are established; nothing in the library asks for them. Leaves the symbol null for a
// shared temp that needs none.
TZC_ERR _tzcConv_ConvertGlobalVariable(Conversion& c, const Declaration& declared,
                                       NUR_Symbol** outSymbol) {
    const ztVARIABLE* variable = declared.variable;
    const NUR_Function* scope = scopeOf(c, declared);
    const uint32_t first = declared.temps.first;
    uint32_t nameId;
    TZC_TRY(scope ? _tzcConv_MakeScopedName(c, nameOf(c, scope), variable->name, &nameId)
                  : addName(c.nur, sl::builtinIdOf(variable), variable->name, &nameId));
    const bool isTaken = NUR_Shader_FindSymbolByNameId(c.nur, NUR_SYM_VARIABLE, nameId);
    if (isNamelessSharedTemp(c, declared, isTaken)) return TZC_OK;
    // A name that is still taken here is that of several temps, or the shader has no shared ones.
    if (isTaken && isOpenClKernel(c.nur) && first == sl::kPrivateAddressTemp)
        TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "@@", variable->arrayDimCount, &nameId));
    return addNumberedSymbol(c, NUR_SYM_VARIABLE, nameId, first, declared.typeId,
                             storageOf(c, declared, isTaken), outSymbol);
}

// ---- the symbol, and the registers that it owns

// The registers get the types of the leaves that lie there. One that no leaf names belongs to a
// later element without records, and is like that of the element before: t12 like t10 in the
// example of takeTempsOfType().
TZC_ERR bindLeaves(Conversion& c, const Declaration& declared, const NUR_Symbol* symbol) {
    const uint32_t storage = symbol->storageClass;
    TZC_TRY(forEachLeaf(c.shader, declared.variable, [&](const ztVARIABLE* leaf) {
        const TempRange temps = sl::tempRangeOf(leaf);
        const uint32_t rowType =
            leaf->flags & ztVARIABLE_FLAG_POINTER ? NUR_TYPE_UINT + 0u : rowTypeOf(c, leaf->type);
        return bindRegisters(c, symbol, temps.first, temps.end, rowType,
                             translatePrecision(leaf->precision), storage);
    }));
    const uint32_t stride = declared.temps.size() / std::max(declared.variable->arrayLength, 1);
    for (uint32_t temp = declared.temps.first; temp < declared.temps.end; ++temp) {
        if (c.registers[temp]) continue;
        const NUR_Symbol* model =
            temp - declared.temps.first >= stride && stride ? c.registers[temp - stride] : nullptr;
        TZC_TRY(bindRegisters(c, symbol, temp, temp + 1,
                              model ? model->typeId : NUR_TYPE_FLOAT_X4 + 0u,
                              model ? model->precision : symbol->precision, storage));
    }
    return TZC_OK;
}

TZC_ERR declare(Conversion& c, const Declaration& declared) {
    NUR_Symbol* symbol = nullptr;
    TZC_TRY(belongsToFunction(c, declared) ? _tzcConv_ConvertLocalVariable(c, declared, &symbol)
                                           : _tzcConv_ConvertGlobalVariable(c, declared, &symbol));
    if (!symbol) return TZC_OK;
    describeVariable(symbol, declared.variable);
    symbol->firstVirReg = declared.temps.first;
    symbol->endVirReg = declared.temps.end;
    TZC_TRY(bindLeaves(c, declared, symbol));

    const uint32_t storage = symbol->storageClass;
    if (storage == NUR_STORAGE_LOCAL || storage == NUR_STORAGE_GLOBAL) {
        symbol->layoutFlags = NUR_LAYOUT_HAS_LOCATION;
        symbol->location = 0;  // nobody asks for it
        return TZC_OK;
    }
    // Location 0 is that of the first attribute or output.
    symbol->flags |= NUR_SYMFLAG_ENABLED;
    symbol->location = -1;
    const bool isOutput = storage == NUR_STORAGE_OUT || storage == NUR_STORAGE_INOUT;
    return isOutput ? listOutputRegisters(c, symbol) : TZC_OK;
}

}  // namespace

TZC_ERR convertVariables(Conversion& c) {
    // A function that was inlined everywhere is gone, and has no declarer here: its variables may
    // live on in the code that it was inlined into.
    for (const ztFUNCTION* routine : routinesOf(c.shader))
        TZC_TRY(convertTrees(c, localVariablesOf(routine), c.functions.get(routine)));
    return convertTrees(c, variablesOf(c.shader), nullptr);
}

}  // namespace tzc::convert
