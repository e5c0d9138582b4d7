// Integer attributes that arrive as floats are converted once, at the start of main. What the chip
// gives itself, such as gl_VertexID, is an integer there already.
#include "builtins/patch/members.h"
#include "builtins/patch/placing.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"
#include "tzc/legacy/patch.h"

using namespace tzc;

// Relies on the scalar and vector types of each signedness being numbered in a row, the scalar
// first and X4 last.
static bool isInteger(const ztATTRIBUTE* attribute) {
    return (attribute->type >= ztTYPE_INT && attribute->type <= ztTYPE_INT_X4) ||
           (attribute->type >= ztTYPE_UINT && attribute->type <= ztTYPE_UINT_X4);
}

ztSTATUS ztSHADER_ConvertIntOrUIntAttribute(ztSHADER* shader) {
    TZC_TRY(checkAlive(shader));
    sl::warnIfTooLate(shader, "a conversion of its attributes");
    // A second call returns here; otherwise main would convert the same attributes twice.
    if (shader->flags & ztSHADER_FLAG_FLOAT_ATTRIBUTES) return ztSTATUS_OK;
    shader->flags |= ztSHADER_FLAG_FLOAT_ATTRIBUTES;
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainStart(code, shader);
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (!isInteger(attribute) || sl::isBuiltin(attribute)) continue;
        const uint32_t count = sl::registerCountOf(attribute);
        ztVARIABLE* array = nullptr;
        // Several registers need temps in a row, which an array variable provides; a single
        // register makes do with a bare temp.
        if (count > 1)
            TZC_TRY(patch::addVariable(shader, "#sh_convertedAttribute", attribute->type, count,
                                       attribute->precision, &array));
        const uint32_t temp =
            array ? array->tempIndex : ztSHADER_NewTempRegs(shader, 1, attribute->type);
        _ztSHADER_RedirectAttribute(shader, attribute, temp);
        // Register i is read as a float and goes to temp + i: with a count of 3 and temp 10, this
        // fills temps 10, 11 and 12. Unsigned attributes take the same F2I.
        for (uint32_t i = 0; i < count; ++i)
            code.emit(ztSL_F2I, patch::targetLike(attribute, temp + i),
                      patch::valueOf(attribute).atOffset(i).as(ztSL_FLOAT));
    }
    return code.finish();
}
