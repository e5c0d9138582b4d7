// What variables.cpp leaves to variable_symbols.cpp.
#pragma once

#include "legacy/convert/conversion.h"
#include "legacy/shader/members/variables.h"

namespace tzc::convert {

// A variable that is to become a symbol.
struct Declaration {
    const ztVARIABLE* variable;
    NUR_Function* declarer;  // the function that lists the variable; null if the shader does
    uint32_t typeId;
    sl::TempRange temps;
};

// Adds the symbol, with all but its registers. It is null for a variable that gets none.
TZC_ERR addSymbolOf(Conversion& c, const Declaration& declared, NUR_Symbol** outSymbol);

}  // namespace tzc::convert
