// On a chip that takes the size of a point as it comes, a vertex shader ends by bringing it into
// the chip's range, or by giving it one when it never does.
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"

using namespace tzc;

static NUR_Symbol* pointSizeOf(NUR_Shader* shader) {
    return NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_POINT_SIZE);
}

// A stage that follows must see the value as it was written.
static bool isLastBeforeFragments(const NUR_Shader* shader) {
    const uint32_t next = shader->state->nextKind;
    return next == NUR_SHADER_FRAGMENT || next == NUR_SHADER_UNKNOWN;  // unknown: linked to none
}

static void warnOfRange() {
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
             "gl_PointSize is not clamped: the chip's minPointSize is more than its "
             "maxPointSize");
}

void TZC_POINTSIZE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_POINTSIZE_NeedRun(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    return shader->kind == NUR_SHADER_VERTEX && shader->mainFunction &&
           !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_POINT_SIZE_CLAMP) && pointSizeOf(shader);
}

TZC_ERR TZC_POINTSIZE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const ztHW_CAPS& caps = hwConfigOf(worker)->caps;
    NUR_Symbol* output = pointSizeOf(shader);
    NUR_Symbol* reg;
    TZC_TRY(registerOfVariable(shader, output, &reg));
    const Value size(reg, NUR_TYPE_FLOAT);
    Emitter code = Emitter::atEnd(shader->mainFunction);
    if (!isWritten(shader, output)) {
        code.into(size).mov(1.0f);
    } else if (caps.maxPointSize > 0 && isLastBeforeFragments(shader)) {
        // A driver may leave the range out, or have the two numbers in the wrong order.
        if (caps.minPointSize <= caps.maxPointSize) {
            code.into(size).op(NUR_OP_MAX, {size, caps.minPointSize});
            code.into(size).op(NUR_OP_MIN, {size, caps.maxPointSize});
        } else {
            warnOfRange();
        }
    }
    if (code.first()) report(worker, TZC_PASS_SPOILS_CFG);  // something was written
    return code.finish();
}
