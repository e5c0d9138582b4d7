// Where the code of a patch goes: to the start of main, or to its end.
//
//     sl::Emitter code(shader);
//     _ztSHADER_InsertAtMainEnd(code, shader);
//     code.emit(ztSL_KILL, ...);
//     return code.finish();
#pragma once

#include "legacy/shader/emitter.h"
#include "legacy/shader/views.h"

// Gives main one end, a closing RET or NOP that every way through it comes to, and gives the index
// of that; `end` may be null. Packs the shader, and moves what lies behind main by one at most.
ztSTATUS _ztSHADER_ReserveMainEnd(ztSHADER* shader, uint32_t* end);

// What the emitter writes from now on runs last, also after an early return. It must hold nothing
// yet, since indices may change. Gives the index of main's end.
uint32_t _ztSHADER_InsertAtMainEnd(tzc::sl::Emitter& code, ztSHADER* shader);
// What the emitter writes from now on runs first, and once, also when main begins with a loop.
void _ztSHADER_InsertAtMainStart(tzc::sl::Emitter& code, const ztSHADER* shader);

// Jumps to the index come to the NOPs; a function that starts there does not take them in.
ztSTATUS _ztSHADER_InsertNOPsAt(ztSHADER* shader, uint32_t index, uint32_t count);

// An id for a new label, which no label of a front end has, and no index of an instruction is.
uint32_t _ztSHADER_NewPatchLabel(tzc::sl::Emitter& code, ztSHADER* shader);

// All code reads the temps from `temp` on in place of the attribute; what waits in an emitter does
// not. An attribute of several registers needs a variable on them.
void _ztSHADER_RedirectAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t temp);

namespace tzc::patch {

inline bool reads(const sl::Source& source, const ztATTRIBUTE* attribute) {
    return source.kind == ztSL_KIND_ATTRIBUTE && source.number() == attribute->index;
}
// One more than the last of its registers that the code may read.
uint32_t elementsRead(const ztSHADER* shader, const ztATTRIBUTE* attribute);
// What _ztSHADER_RedirectAttribute makes of one source.
sl::Source redirected(sl::Source source, uint32_t temp);

}  // namespace tzc::patch
