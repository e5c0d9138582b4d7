// A patch replaces an instruction by the call of a stub: a new function that moves the operands
// into the arguments of a library function, calls it, and moves the result back. So one instruction
// becomes one, and no index changes.
//
//     Stub stub(shader, function, "longShift_%u", index);
//     _ztPATCH_MoveToArgument(stub, sl::sourceOf(inst, 0));
//     _ztPATCH_MoveToArgument(stub, sl::sourceOf(inst, 1));
//     stub.call();
//     _ztPATCH_ResultToTarget(stub, sl::targetOf(inst));
//     return stub.replace(index);
//
// The code grows while a stub is written, so `inst` must be a copy, and all functions must be
// linked before. The first failure is kept, and later calls do nothing.
#pragma once

#include "builtins/patch/placing.h"

// What is moved into an argument, in its own format.
using ztPATCH_ARG_SOURCE = tzc::sl::Source;

namespace tzc::patch {

class Stub {
  public:
    // The name is a format for the index. Without a callee, aimAt() must follow.
    Stub(ztSHADER* shader, ztFUNCTION* callee, const char* name, uint32_t index);
    ~Stub();

    // Arguments and results are from now on those of this function.
    void aimAt(ztFUNCTION* callee);
    // A callee that takes more or fewer arguments than were moved counts as missing.
    void call();
    // They come in their order, the first before and the second behind call().
    sl::Target nextArgument(uint32_t format);
    sl::Source nextResult(uint32_t format);

    sl::Emitter& code() { return code_; }
    ztFUNCTION* function() const { return function_; }

    // Ends the function.
    ztSTATUS finish();
    // The same, and a call of it takes the place of the instruction.
    ztSTATUS replace(uint32_t index);

  private:
    const ztFUNCTION_ARGUMENT* next(uint8_t unwanted);

    ztSHADER* shader_;
    sl::Emitter code_;
    ztFUNCTION* function_ = nullptr;
    const ztFUNCTION* callee_ = nullptr;
    uint32_t position_ = 0;
};

// A stub that `write` fills, and a call of it as the last thing that main does. When the function
// cannot be made, `write` is not called: it may use stub.function().
template <class Write>
ztSTATUS callAtMainEnd(ztSHADER* shader, ztFUNCTION* callee, const char* name, Write write) {
    uint32_t end;
    TZC_TRY(_ztSHADER_ReserveMainEnd(shader, &end));
    Stub stub(shader, callee, name, end);
    if (stub.function()) write(stub);
    TZC_TRY(stub.finish());
    sl::Emitter code(shader);
    code.before(end).call(stub.function());
    return code.finish();
}

}  // namespace tzc::patch

void _ztPATCH_MoveToArgument(tzc::patch::Stub& stub, const ztPATCH_ARG_SOURCE& source);
void _ztPATCH_ArgFromSamplerIndex(tzc::patch::Stub& stub, const ztUNIFORM* sampler,
                                  uint32_t element = 0);
// Bit for bit: rounding, saturation and condition of the target were the callee's matter.
void _ztPATCH_ResultToTarget(tzc::patch::Stub& stub, const tzc::sl::Target& target);
// One component, which the stub's caller may read.
tzc::sl::Source _ztPATCH_ResultToNewTemp(tzc::patch::Stub& stub, uint32_t format);
