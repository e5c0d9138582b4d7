// What the callbacks of the lowering tables know of the compile.
#pragma once

#include "lower/engine/pattern.h"
#include "pass/pass.h"
#include "tzc/compile.h"

// Its callback data is the TZC_COMPILE_PARAM of the request.
struct TZC_LOWER_CONTEXT : TZC_PATTERN_CONTEXT {
    const TZC_HW_CONFIG* hwConfig;
    TZC_MM* passMemory;
    bool hasIntTypeField;   // TZC_HW_INT_TYPE_FIELD
    bool hasExtendedInsts;  // TZC_HW_EXTENDED_INSTS
    bool hasAnySetChanged;  // whether a run of runPatternSet has changed the shader
};

void tzcLOWER_InitContext(NUR_Shader* shader, TZC_LOWER_CONTEXT* context,
                          const TZC_HW_CONFIG* hwConfig, TZC_MM* mm);

namespace tzc {

// Only for callbacks of the lowering passes.
inline const TZC_LOWER_CONTEXT& lowering(const TZC_PATTERN_CONTEXT* context) {
    return *static_cast<const TZC_LOWER_CONTEXT*>(context);
}
inline const TZC_COMPILE_PARAM& requestOf(const TZC_PATTERN_CONTEXT* context) {
    return *static_cast<const TZC_COMPILE_PARAM*>(context->callbackData);
}

// One run of the engine over the whole shader.
TZC_ERR runPatternSet(TZC_LOWER_CONTEXT* context, TZC_COMPILE_PARAM* request,
                      PatternChoice getPattern, PatternCompare compare);

// However the pass ends, it reports what it has spoiled when it has changed the shader: webs and
// liveness where it has kept the def-use chains up, else all analyses.
class SpoilsIfChanged {
  public:
    SpoilsIfChanged(TZC_PASS_WORKER* worker, const TZC_LOWER_CONTEXT& context)
        : worker_(worker), context_(context) {}
    ~SpoilsIfChanged() {
        if (!context_.hasAnySetChanged) return;
        report(worker_, context_.chains ? TZC_PASS_SPOILS_WEBS | TZC_PASS_SPOILS_LIVENESS
                                        : TZC_PASS_SPOILS_ALL);
    }

  private:
    TZC_PASS_WORKER* worker_;
    const TZC_LOWER_CONTEXT& context_;
};

}  // namespace tzc
