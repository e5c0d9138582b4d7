// What all lowering passes do around their tables.
#include "lower/context.h"

void tzcLOWER_InitContext(NUR_Shader* shader, TZC_LOWER_CONTEXT* context,
                          const TZC_HW_CONFIG* hwConfig, TZC_MM* mm) {
    const auto has = [hwConfig](uint32_t feature) { return tzcHW_HasFeature(hwConfig, feature); };
    *context = {};
    context->shader = shader;
    context->hwConfig = hwConfig;
    context->passMemory = mm;
    context->hasIntTypeField = has(TZC_HW_INT_TYPE_FIELD);
    context->hasExtendedInsts = has(TZC_HW_EXTENDED_INSTS);
}

TZC_ERR tzc::runPatternSet(TZC_LOWER_CONTEXT* context, TZC_COMPILE_PARAM* request,
                           PatternChoice getPattern, PatternCompare compare) {
    TZC_DU_INFO* chains = context->chains;  // all sets of a pass share them
    tzcPATN_Initialize(context, request, context->shader, context->passMemory, getPattern, compare);
    context->chains = chains;
    const TZC_ERR result = tzcPATN_Transform(context);
    context->hasAnySetChanged |= context->hasChanged;
    tzcPATN_Finalize(context);
    return result;
}
