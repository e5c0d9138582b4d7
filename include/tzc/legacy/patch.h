/* Rewriting a legacy shader: by a driver's directives, and with functions of the built-in
 * libraries. After a failure the shader keeps what was changed so far. */
#ifndef TZC_LEGACY_PATCH_H
#define TZC_LEGACY_PATCH_H

#include "tzc/legacy/directive.h"
#include "tzc/legacy/shader.h"

TZC_BEGIN_DECLS

/* Advanced blend equations, in ztOUTPUT.layoutQualifier and ztSHADER.blendModeQualifier. */
enum {
    ztBLEND_MULTIPLY = 0x1,
    ztBLEND_OVERLAY = 0x2,
    ztBLEND_DARKEN = 0x4,
    ztBLEND_LIGHTEN = 0x8,
    ztBLEND_COLORDODGE = 0x10,
    ztBLEND_COLORBURN = 0x20,
    ztBLEND_HARDLIGHT = 0x40,
    ztBLEND_SOFTLIGHT = 0x80,
    ztBLEND_DIFFERENCE = 0x100,
    ztBLEND_EXCLUSION = 0x200,
    ztBLEND_HSL_HUE = 0x400,
    ztBLEND_HSL_SATURATION = 0x800,
    ztBLEND_HSL_COLOR = 0x1000,
    ztBLEND_HSL_LUMINOSITY = 0x2000,
    ztBLEND_SCREEN = 0x4000,
    ztBLEND_ALL = 0x7fff,
};

/* ztNP2_TEXTURE_ENTRY.wrap; any other value leaves the coordinate alone. */
enum {
    ztWRAP_REPEAT = 1,
    ztWRAP_MIRRORED_REPEAT = 2,
};

/* Applies the directives in their order, but before all others those that name an instruction
 * (ztPATCH_CL_LONG_ULONG), so that it is still where they say. Then the shader is packed. One that
 * fails does not stop the others; the first failure is the result. The list may be null. */
TZC_API ztSTATUS ztSHADER_DynamicPatch(ztSHADER* shader, ztPATCH_DIRECTIVE* list);

/* For a stage whose integer attributes arrive as floats. They are converted once, however often
 * this is called. */
TZC_API ztSTATUS ztSHADER_ConvertIntOrUIntAttribute(ztSHADER* shader);

/* Gives the shader the library's function of that name with all that it calls, unless it has the
 * code already. `function` may be null. */
TZC_API ztSTATUS ztSHADER_LinkLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                          ztFUNCTION** function);

/* Gives each stage the library code that it asks for; slots may be null. Every link begins so. */
#define ztSTAGE_SLOT_COUNT 6
TZC_API ztSTATUS ztSHADER_LinkBuiltinLibs(ztSHADER** slots);

/* Those of the ztBLEND_* equations that the shader has to compute on this chip. */
TZC_API uint32_t zteLAYOUT_QUALIFIER_HasHWNotSupportingBlendMode(uint32_t layout);

TZC_END_DECLS

#endif
