// Variables become symbols that own runs of registers, and so say how far an index can reach. A
// structure owns the registers of all its members when these lie as its type says; else they are
// declared one by one. A register has one owner, the first that asks for it: inputs and outputs
// have been converted before, and parameters take what the variables leave.
#include <string_view>

#include "legacy/convert/conversion.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/shared_temps.h"
#include "lower/operands.h"

namespace tzc::convert {
namespace {

using sl::TempRange;

// The first temp of its first leaf; ztNO_TEMP when that has none.
uint32_t _tzcConv_GetVariableFirstTemp(const ztSHADER* shader, const ztVARIABLE* variable) {
    while (variable && sl::isStruct(variable))
        variable = variablesOf(shader).at(variable->firstChild);
    return variable && sl::hasTemps(variable) ? variable->tempIndex : ztNO_TEMP;
}

template <class Visit>
TZC_ERR forEachLeaf(const ztSHADER* shader, const ztVARIABLE* variable, Visit visit) {
    if (!sl::isStruct(variable)) return visit(variable);
    for (const ztVARIABLE* child : childrenOf(shader, variable))
        TZC_TRY(forEachLeaf(shader, child, visit));
    return TZC_OK;
}

// ---- types

uint32_t addressSpaceOf(uint32_t qualifiers) {
    if (qualifiers & ztQUALIFIER_PRIVATE_SPACE) return NUR_ADDRSPACE_NONE;
    if (qualifiers & ztQUALIFIER_GLOBAL_SPACE) return NUR_ADDRSPACE_GLOBAL;
    if (qualifiers & ztQUALIFIER_CONSTANT_SPACE) return NUR_ADDRSPACE_CONSTANT;
    return qualifiers & ztQUALIFIER_LOCAL_SPACE ? NUR_ADDRSPACE_LOCAL : NUR_ADDRSPACE_NONE;
}

void describe(NUR_Symbol* symbol, const ztVARIABLE* variable) {
    symbol->precision = translatePrecision(variable->precision);
    symbol->addressSpace = addressSpaceOf(variable->variableQualifiers);
    symbol->qualifier = _tzcConv_ConvertTypeQualifier(variable->variableQualifiers);
    if (variable->flags & ztVARIABLE_FLAG_PRECISE) symbol->flags |= NUR_SYMFLAG_PRECISE;
}

// Front ends declare an array of structures in one of two ways, here a `v` of two elements with the
// members a and b:
//
//     v[2]                       v[2]
//       v[0]                       v.a  t10
//         v[0].a  t10              v.b  t11
//         v[0].b  t11
//       v[1]
//         v[1].a  t12
//         v[1].b  t13
//
// On the right the later elements have no records, but lie behind the first one all the same. If a
// and b are structures too, there are two of these below `v` on either side, and the name decides.
bool hasElements(const ztSHADER* shader, const ztVARIABLE* array) {
    const std::string_view name = sl::nameOf(array);
    int32_t count = 0;
    for (const ztVARIABLE* child : childrenOf(shader, array)) {
        const std::string_view childName = sl::nameOf(child);
        const bool isCalledMember =
            childName.starts_with(name) && childName.substr(name.size()).starts_with('.');
        if (!sl::isStruct(child) || isCalledMember) return false;
        ++count;
    }
    return count > 1 && count == array->arrayLength;
}

TZC_ERR typeOfVariable(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId);

TZC_ERR typeOfStruct(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId) {
    if (hasElements(c.shader, variable))
        return typeOfVariable(c, variablesOf(c.shader).at(variable->firstChild), outTypeId);
    uint32_t nameId;
    TZC_TRY(addName(c.nur, sl::builtinIdOf(variable), variable->name, &nameId));
    TZC_TRY(NUR_Shader_AddStructType(c.nur, false, nameId, true, outTypeId));
    const uint32_t first = _tzcConv_GetVariableFirstTemp(c.shader, variable);
    for (const ztVARIABLE* member : childrenOf(c.shader, variable)) {
        uint32_t typeId;
        NUR_Symbol* field;
        TZC_TRY(typeOfVariable(c, member, &typeId));
        const char* name = sl::isBuiltin(member) ? "" : member->name;
        TZC_TRY(
            addName(c.nur, sl::builtinIdOf(member), _tzcConv_GetLastNameComponent(name), &nameId));
        TZC_TRY(addField(c.nur, *outTypeId, nameId, typeId, &field));
        if (!field) continue;
        describe(field, member);
        field->fieldInfo->regOffset = _tzcConv_GetVariableFirstTemp(c.shader, member) - first;
    }
    return TZC_OK;
}

TZC_ERR typeOfVariable(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId) {
    TZC_TRY(sl::isStruct(variable) ? typeOfStruct(c, variable, outTypeId)
                                   : translateType(variable->type, outTypeId));
    const uint32_t partTypeId = *outTypeId;
    const int32_t length = _tzcConv_FoldCLArrayIntoVector(c, variable, outTypeId);
    // An array of one element is still an array, unless its dimension was that of the parts.
    const int32_t foldedDimCount = *outTypeId != partTypeId;
    if (length > 1 || variable->arrayDimCount > foldedDimCount)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, *outTypeId, std::max(length, 1), 0, outTypeId));
    // An array of pointers is still something to index.
    if (!(variable->flags & ztVARIABLE_FLAG_POINTER) || length > 1) return TZC_OK;
    return NUR_Shader_AddPointerType(c.nur, *outTypeId, 0, 0, outTypeId);
}

// ---- symbols

struct Declaration {
    const ztVARIABLE* variable;
    uint32_t typeId;
    TempRange temps;
};

// Temps are static, and only those that no other function names are a function's own.
bool isNamedOnlyIn(const Conversion& c, TempRange temps, const NUR_Function* function) {
    for (uint32_t temp = temps.first; temp < temps.end; ++temp) {
        const TempFacts& facts = c.temps[temp];
        if (facts.isArgument || (facts.user && facts.user != function)) return false;
    }
    return true;
}

const char* nameOf(const Conversion& c, const NUR_Function* function) {
    return textAt(c.nur, symbolAt(c.nur, function->symbolId)->nameId);
}

TZC_ERR _tzcConv_ConvertLocalVariable(Conversion& c, const Declaration& declared,
                                      NUR_Function* function, NUR_Symbol** outSymbol) {
    // No language lets a function declare one, so the stored shader is damaged.
    if (sl::isBuiltin(declared.variable)) return TZC_ERR_FAILURE;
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

// The function whose name stands before that of a variable of the shader, or null: the one that
// declares it, or else the one in whose range of temps it lies.
const NUR_Function* scopeOf(const Conversion& c, const Declaration& declared,
                            const NUR_Function* declarer) {
    if (sl::isBuiltin(declared.variable)) return nullptr;
    if (declarer) return declarer;
    const NUR_Function* user = c.temps[declared.temps.first].user;
    const bool isInRange = user && declared.temps.first - static_cast<uint32_t>(user->firstTemp) <
                                       static_cast<uint32_t>(user->tempCount);
    return isInRange && user != c.main ? user : nullptr;
}

// Each kernel of an OpenCL program declares the shared temps anew (shared_temps.h). A variable
// whose first temp has an owner is left out before it comes here. Of the others some are too.
// Behind a `uint base = t5` this becomes of
//
//     uint count = t6        a variable
//     uint base = t6         nothing: a single temp, and the name is taken
//     uint other = t2        nothing: it is not the address of local memory
//     uint4 base[3] = t7     a variable "base$$7", as an index may run through several temps
//     uint4 base[3] = t1     a variable "base@@1", see below
//
// Later passes find the address of local memory by its name, so t2 is left to that. A temp without
// a variable is still a register, and lacks only the name. So it does no harm to ask for the most
// shared temps that any front end has, and not for the shader's own count.
bool isSharedTempOfOther(const Conversion& c, const Declaration& declared, bool isNameTaken) {
    constexpr uint32_t kMostSharedTemps = 16;
    constexpr std::string_view kLocalAddressName = "#sh_localMemoryAddress";
    const uint32_t first = declared.temps.first;
    if (!isOpenClKernel(c.nur) || !c.shader->sharedTempCount || first >= kMostSharedTemps ||
        declared.temps.size() != 1)
        return false;
    return isNameTaken || (first == sl::kLocalAddressTemp &&
                           !sl::nameOf(declared.variable).starts_with(kLocalAddressName));
}

// Built-in variables have a storage class of their own. But the second variable of a name is none.
uint32_t storageOf(const Conversion& c, const Declaration& declared, bool isNameTaken) {
    if (!isNameTaken)
        if (const uint32_t storage =
                builtinStorage(sl::builtinIdOf(declared.variable), c.shader->type))
            return storage;
    const bool isLocal = declared.variable->flags & ztVARIABLE_FLAG_LOCAL &&
                         isNamedOnlyIn(c, declared.temps, c.temps[declared.temps.first].user);
    return isLocal ? NUR_STORAGE_LOCAL : NUR_STORAGE_GLOBAL;
}

// Leaves the symbol null for a variable that says nothing new.
TZC_ERR _tzcConv_ConvertGlobalVariable(Conversion& c, const Declaration& declared,
                                       const NUR_Function* scope, NUR_Symbol** outSymbol) {
    const ztVARIABLE* variable = declared.variable;
    const uint32_t first = declared.temps.first;
    uint32_t nameId;
    TZC_TRY(scope ? _tzcConv_MakeScopedName(c, nameOf(c, scope), variable->name, &nameId)
                  : addName(c.nur, sl::builtinIdOf(variable), variable->name, &nameId));
    const bool isTaken = NUR_Shader_FindSymbolByNameId(c.nur, NUR_SYM_VARIABLE, nameId);
    if (isSharedTempOfOther(c, declared, isTaken)) return TZC_OK;
    // addNumberedSymbol() tells equal names apart by the temp, as in "base$$7". But those that
    // begin at t1 have the count of dimensions. Such names are established; nothing in the library
    // asks for them.
    if (isTaken && isOpenClKernel(c.nur) && first == sl::kPrivateAddressTemp)
        TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "@@", variable->arrayDimCount, &nameId));
    return addNumberedSymbol(c, NUR_SYM_VARIABLE, nameId, first, declared.typeId,
                             storageOf(c, declared, isTaken), outSymbol);
}

// The registers get the types of the leaves that lie there. One that no leaf names belongs to a
// later element without records (see hasElements), and is like that of the element before.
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

// The declarer is the function whose variable it is, or null.
TZC_ERR declare(Conversion& c, const Declaration& declared, NUR_Function* declarer) {
    NUR_Symbol* symbol = nullptr;
    const bool isOwn = declarer && !(declared.variable->flags & ztVARIABLE_FLAG_STATIC) &&
                       isNamedOnlyIn(c, declared.temps, declarer);
    // The code of the main kernel is that of main, which could not name the kernel's locals.
    if (isOwn && !(declarer->flags & NUR_FUNCFLAG_MAIN_KERNEL)) {
        TZC_TRY(_tzcConv_ConvertLocalVariable(c, declared, declarer, &symbol));
    } else {
        TZC_TRY(
            _tzcConv_ConvertGlobalVariable(c, declared, scopeOf(c, declared, declarer), &symbol));
    }
    if (!symbol) return TZC_OK;
    describe(symbol, declared.variable);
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
// type: those that its leaves name, or as many for each element if they name only the first.
bool takeTempsOfType(const Conversion& c, Declaration& declared) {
    const uint32_t first = declared.temps.first, named = declared.temps.size();
    if (!leavesLieInARow(c.shader, declared.variable, first)) return false;
    const uint32_t size =
        NUR_Type_GetVirRegCount(c.nur, typeAt(c.nur, declared.typeId), kOwnLength);
    const bool isFilled = size == named || size == named * declared.variable->arrayLength;
    if (!isFilled || !isFree(c, {first, first + size})) return false;
    declared.temps.end = first + size;
    return true;
}

// What a variable becomes:
//
//     an output, or one whose first register has an owner   nothing more
//     a parameter of one register                           nothing: parameters come later
//     another plain value or array                          a symbol
//     a structure whose members lie as its type says,       a symbol
//       unless it is a parameter without elements
//     another array of structures                           an array of float4, through which an
//                                                           index can run
//     another structure                                     what its members become
TZC_ERR convertVariable(Conversion& c, const ztVARIABLE* variable, NUR_Function* declarer) {
    if (variable->flags & (ztVARIABLE_FLAG_OUTPUT | ztVARIABLE_FLAG_UNUSED) ||
        _tzcConv_GetVariableFirstTemp(c.shader, variable) == ztNO_TEMP)
        return TZC_OK;
    Declaration declared = {variable, 0, sl::tempRangeFrom(c.shader, variable, variable)};
    const TempRange temps = declared.temps;
    if (!sl::isStruct(variable)) {
        TZC_TRY(translateType(variable->type, &declared.typeId));
        // An output keeps its registers, and a parameter its one.
        if (!temps.size() || temps.end > c.temps.size() || c.registers[temps.first] ||
            (temps.size() == 1 && c.temps[temps.first].isArgument))
            return TZC_OK;
        TZC_TRY(typeOfVariable(c, variable, &declared.typeId));
        return declare(c, declared, declarer);
    }
    if (!temps.size() || temps.end > c.temps.size()) return TZC_OK;
    // Each register of an argument is a parameter, unless an index may run through them.
    if (isFree(c, temps) && (variable->arrayLength > 1 || !c.temps[temps.first].isArgument)) {
        TZC_TRY(typeOfVariable(c, variable, &declared.typeId));
        if (takeTempsOfType(c, declared)) return declare(c, declared, declarer);
    }
    if (variable->arrayLength > 1) {
        if (c.registers[temps.first]) return TZC_OK;
        TZC_TRY(
            NUR_Shader_AddArrayType(c.nur, NUR_TYPE_FLOAT_X4, temps.size(), 0, &declared.typeId));
        return declare(c, declared, declarer);
    }
    for (const ztVARIABLE* member : childrenOf(c.shader, variable))
        TZC_TRY(convertVariable(c, member, declarer));
    return TZC_OK;
}

}  // namespace

int32_t _tzcConv_FoldCLArrayIntoVector(const Conversion& c, const ztVARIABLE* variable,
                                       uint32_t* typeId) {
    const int32_t length = variable->arrayLength;
    if (!isOpenClKernel(c.nur) || !(variable->flags & ztVARIABLE_FLAG_WIDE_VECTOR)) return length;
    const int32_t parts =
        variable->arrayDimCount > 0 ? variable->arrayLengths[variable->arrayDimCount - 1] : length;
    if (parts <= 0 || length <= 0 || length % parts) return length;
    const NUR_BuiltinTypeInfo& part = typeInfo(*typeId);
    const uint32_t whole = vectorType(part.componentTypeId, parts * part.componentCount);
    // The code counts in registers, so there must be as many as before.
    if (!part.regCount || typeInfo(whole).regCount != parts * part.regCount) return length;
    *typeId = whole;
    return length / parts;
}

TZC_ERR convertVariables(Conversion& c) {
    const auto convertAll = [&](Members<ztVARIABLE> variables, NUR_Function* declarer) {
        for (const ztVARIABLE* variable : variables)
            if (variable->parent == -1) TZC_TRY(convertVariable(c, variable, declarer));
        return TZC_OK;
    };
    // Functions come first, and so keep the temps that the shader's variables name as well. What a
    // function that is gone has declared may live on in the code that it was inlined into.
    for (const ztFUNCTION* routine : routinesOf(c.shader))
        TZC_TRY(convertAll(localVariablesOf(routine), c.functions.get(routine)));
    return convertAll(variablesOf(c.shader), nullptr);
}

}  // namespace tzc::convert
