// A kernel of one dimension that is too long for the chip is started as a rectangle. Its ids are
// put together again from column and row, and what the last row has too much does nothing.
#include "builtins/patch/directives.h"
#include "legacy/shader/refusal.h"

using namespace tzc;

namespace {

sl::Source linearIndex(sl::Emitter& code, const ztATTRIBUTE* id, const ztUNIFORM* width) {
    const sl::Source place = sl::read(id).as(ztSL_UINT).withPrecision(ztPRECISION_HIGH);
    const sl::Source rows =
        code.compute(ztSL_MUL, ztSL_ENABLE_X, place.y(), sl::read(width).as(ztSL_UINT).x());
    return code.compute(ztSL_ADD, ztSL_ENABLE_X, rows, place.x());
}

// The code reads (x + y * width.x, 0, 0, 0) from now on.
void _ztPATCH_LinearizeIdAttribute(sl::Emitter& code, ztSHADER* shader, ztBUILTIN_ID which,
                                   const ztUNIFORM* width) {
    const ztATTRIBUTE* id = patch::findAttribute(shader, which);
    if (!id) return;
    if (!width) {
        if (patch::elementsRead(shader, id))
            TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                     "a directive for the global work size has no uniform for the width of '%s', "
                     "which the kernel reads",
                     sl::shownName(id));
        return;
    }
    const sl::Target linear = code.newTemp(ztSL_UINT, ztSL_ENABLE_XYZW);
    _ztSHADER_RedirectAttribute(shader, id, linear.number());
    code.mov(linear, sl::constant(0u));
    code.mov(linear.only(ztSL_ENABLE_X), linearIndex(code, id, width));
}

}  // namespace

ztSTATUS patch::linearizeWork(ztSHADER* shader, const ztGLOBAL_WORK_SIZE* size) {
    sl::Emitter code(shader);
    const bool skipsRest = size->flag && size->globalWidth;
    uint32_t end = 0;
    if (skipsRest) {
        _ztSHADER_InsertAtMainEnd(code, shader);
        end = _ztSHADER_NewPatchLabel(code, shader);
        code.define(end);
    }
    _ztSHADER_InsertAtMainStart(code, shader);
    _ztPATCH_LinearizeIdAttribute(code, shader, ztBUILTIN_GLOBAL_ID, size->globalWidth);
    _ztPATCH_LinearizeIdAttribute(code, shader, ztBUILTIN_GROUP_ID, size->groupWidth);
    if (!skipsRest) return code.finish();

    ztATTRIBUTE* id = findAttribute(shader, ztBUILTIN_GLOBAL_ID);
    if (!id)
        TZC_TRY(ztSHADER_AddAttribute(shader, "#global_id", ztTYPE_INT_X4, /*arrayLength=*/1,
                                      /*texture=*/false, ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH,
                                      &id));
    code.jump(end, ztSL_COND_GE, linearIndex(code, id, size->globalWidth),
              sl::read(size->globalWidth).as(ztSL_UINT).y());
    return code.finish();
}
