// The symbol of a variable: whether a function or the shader has it, its name, and its storage
// class. These words say who has to do with a variable:
//
//     owner        of a register: the symbol that this file makes for the variable
//     declarer     the function that lists the variable among its own; none if the shader lists it
//     user         a function whose code names the temps of the variable
//     scope        the function f in the name "f::x"
//
// Function f has the temps t20 to t29, and g names some of them:
//
//     variable                       declarer   users     scope   the owner of its register
//     x = t20, listed by f           f          f         f       "f::x" of f
//     x = t21, listed by f           f          f and g   f       "f::x" of the shader
//     x = t22, listed by the shader  none       f         f       "f::x" of the shader
//     x = t23, listed by the shader  none       f and g   none    "x" of the shader
//     x = t3, listed by the shader   none       f         none    "x" of the shader
#include <string_view>

#include "legacy/convert/variables.h"
#include "legacy/shader/shared_temps.h"

namespace tzc::convert {
namespace {

const char* nameOf(const Conversion& c, const NUR_Function* function) {
    return textAt(c.nur, symbolAt(c.nur, function->symbolId)->nameId);
}

// Whether no other function names the temps. Those of an argument are named by the callers too.
bool isNamedOnlyIn(const Conversion& c, sl::TempRange temps, const NUR_Function* function) {
    for (uint32_t temp = temps.first; temp < temps.end; ++temp) {
        const TempFacts& facts = c.temps[temp];
        const bool hasOtherUser = facts.user && facts.user != function;
        if (facts.isArgument || facts.hasSeveralUsers || hasOtherUser) return false;
    }
    return true;
}

// ---- symbols of functions

// A variable that only its declarer names gets a symbol there. But a STATIC one keeps its value
// from one call to the next, which only variables of the shader do.
bool belongsToDeclarer(const Conversion& c, const Declaration& declared) {
    return declared.declarer && !(declared.variable->flags & ztVARIABLE_FLAG_STATIC) &&
           isNamedOnlyIn(c, declared.temps, declared.declarer) &&
           // The code of the main kernel is that of main, which could not name the kernel's own.
           !(declared.declarer->flags & NUR_FUNCFLAG_MAIN_KERNEL);
}

// If the function has an "f::x" already, x = t20 is called "f::x$$L_20".
TZC_ERR _tzcConv_ConvertLocalVariable(Conversion& c, const Declaration& declared,
                                      NUR_Symbol** outSymbol) {
    // No language lets a function declare a built-in variable: the stored shader is damaged.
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

// ---- symbols of the shader

// Null if there is none. Some front ends list the variables of functions with those of the shader.
// Such a variable lies among the temps of its function, and no other function names it.
const NUR_Function* scopeOf(const Conversion& c, const Declaration& declared) {
    if (sl::isBuiltin(declared.variable)) return nullptr;
    if (declared.declarer) return declared.declarer;
    const uint32_t first = declared.temps.first;
    const NUR_Function* user = c.temps[first].user;
    if (!user || c.temps[first].hasSeveralUsers) return nullptr;
    const uint32_t start = user->firstTemp;  // the range is empty for main
    return sl::TempRange{start, start + user->tempCount}.holds(first) ? user : nullptr;
}

// Whether the variable is one of the temps that each kernel of an OpenCL program declares anew
// (shared_temps.h). Front ends have up to 16 of them; where there are fewer, a temp that counts as
// shared all the same can only lose its name.
bool isSharedTemp(const Conversion& c, const Declaration& declared) {
    constexpr uint32_t kMostSharedTemps = 16;
    return isOpenClKernel(c.nur) && c.shader->sharedTempCount && declared.temps.size() == 1 &&
           declared.temps.first < kMostSharedTemps;
}

// Later passes know the address of local memory by its name. Another variable at its temp would
// take the register, and leave none for the variable with that name.
bool displacesLocalAddress(const Declaration& declared) {
    return declared.temps.first == sl::kLocalAddressTemp &&
           !sl::nameOf(declared.variable).starts_with("#sh_localMemoryAddress");
}

// A built-in variable has the storage class of its kind, but for a second one of the same name.
//
// Any other is GLOBAL, or LOCAL if the front end says so. The difference is that code which is
// linked later may call f and then g: what f leaves for g in a GLOBAL variable stays, but is
// removed from a LOCAL one, as nobody seems to read it. So a variable with several users is always
// GLOBAL.
uint32_t storageOf(const Conversion& c, const Declaration& declared, bool isNameTaken) {
    if (!isNameTaken)
        if (const uint32_t storage =
                builtinStorage(sl::builtinIdOf(declared.variable), c.shader->type))
            return storage;
    const NUR_Function* firstUser = c.temps[declared.temps.first].user;
    const bool isLocal = declared.variable->flags & ztVARIABLE_FLAG_LOCAL &&
                         isNamedOnlyIn(c, declared.temps, firstUser);
    return isLocal ? NUR_STORAGE_LOCAL : NUR_STORAGE_GLOBAL;
}

// The first of these that fits gives a variable x its name:
//
//     x = t5 is a shared temp, and "x" is taken         none: there is no symbol, only a register
//     x = t2 displaces the address of local memory      none
//     "x" is free                                       "x"
//     "x" is taken, and x[3] = t1 in an OpenCL kernel   "x@@1", by its count of dimensions
//     "x" is taken, and x = t7                          "x$$7", by its first temp
//
// With a scope f, read "f::x" for "x". The last two forms are established, and nothing in the
// library asks for them.
TZC_ERR _tzcConv_ConvertGlobalVariable(Conversion& c, const Declaration& declared,
                                       NUR_Symbol** outSymbol) {
    const ztVARIABLE* variable = declared.variable;
    const NUR_Function* scope = scopeOf(c, declared);
    const uint32_t first = declared.temps.first;
    uint32_t nameId;
    TZC_TRY(scope ? _tzcConv_MakeScopedName(c, nameOf(c, scope), variable->name, &nameId)
                  : addName(c.nur, sl::builtinIdOf(variable), variable->name, &nameId));
    const bool isTaken = NUR_Shader_FindSymbolByNameId(c.nur, NUR_SYM_VARIABLE, nameId);
    if (isSharedTemp(c, declared) && (isTaken || displacesLocalAddress(declared))) return TZC_OK;
    if (isTaken && isOpenClKernel(c.nur) && first == sl::kPrivateAddressTemp)
        TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "@@", variable->arrayDimCount, &nameId));
    return addNumberedSymbol(c, NUR_SYM_VARIABLE, nameId, first, declared.typeId,
                             storageOf(c, declared, isTaken), outSymbol);
}

}  // namespace

TZC_ERR addSymbolOf(Conversion& c, const Declaration& declared, NUR_Symbol** outSymbol) {
    *outSymbol = nullptr;
    TZC_TRY(belongsToDeclarer(c, declared)
                ? _tzcConv_ConvertLocalVariable(c, declared, outSymbol)
                : _tzcConv_ConvertGlobalVariable(c, declared, outSymbol));
    NUR_Symbol* symbol = *outSymbol;
    if (!symbol) return TZC_OK;
    describeVariable(symbol, declared.variable);
    const uint32_t storage = symbol->storageClass;
    if (storage == NUR_STORAGE_LOCAL || storage == NUR_STORAGE_GLOBAL) {
        symbol->layoutFlags = NUR_LAYOUT_HAS_LOCATION;
        symbol->location = 0;  // nobody asks for it
    } else {
        symbol->flags |= NUR_SYMFLAG_ENABLED;
    }
    return TZC_OK;
}

}  // namespace tzc::convert
