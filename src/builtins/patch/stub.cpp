// Stubs. Temps are static, so a stub reads and writes those of its caller as they are.
#include "builtins/patch/stub.h"

#include "builtins/patch/name.h"

using namespace tzc;
using patch::Stub;

Stub::Stub(ztSHADER* shader, ztFUNCTION* callee, const char* format, uint32_t index)
    : shader_(shader), code_(shader) {
    Name name;
    ztSTATUS status = name.add(format, index);
    if (!failed(status)) status = ztSHADER_AddFunction(shader, name.text(), &function_);
    if (!failed(status)) {
        function_->flags |= ztFUNCTION_FLAG_PATCH_STUB;
        status = ztSHADER_BeginFunction(shader, function_);
    }
    code_.check(status);
    if (callee) aimAt(callee);
}

// Also what a failure has cut short is a function, or it would be main code.
Stub::~Stub() {
    if (!function_ || shader_->currentFunction != function_) return;
    (void)ztSHADER_EndFunction(shader_, function_);
}

void Stub::aimAt(ztFUNCTION* callee) {
    callee->flags |= ztFUNCTION_FLAG_FROM_LIBRARY;
    callee_ = callee;
    position_ = 0;
}

const ztFUNCTION_ARGUMENT* Stub::next(uint8_t unwanted) {
    if (position_ < callee_->argumentCount && callee_->arguments[position_].qualifier != unwanted)
        return &callee_->arguments[position_++];
    code_.check(ztSTATUS_LIBRARY_FUNCTION_MISSING);
    return nullptr;
}

sl::Target Stub::nextArgument(uint32_t format) {
    const ztFUNCTION_ARGUMENT* argument = next(ztARGUMENT_OUT);
    if (!argument) return {};
    return sl::target(argument->temp, argument->enable, format, argument->precision);
}

sl::Source Stub::nextResult(uint32_t format) {
    const ztFUNCTION_ARGUMENT* result = next(ztARGUMENT_IN);
    if (!result) return {};
    return sl::target(result->temp, result->enable, format, result->precision).read();
}

void Stub::call() {
    const std::span arguments = argumentsOf(callee_);
    if (position_ < arguments.size() && arguments[position_].qualifier != ztARGUMENT_OUT)
        code_.check(ztSTATUS_LIBRARY_FUNCTION_MISSING);
    code_.call(callee_);
    position_ = 0;
    while (position_ < arguments.size() && arguments[position_].qualifier == ztARGUMENT_IN)
        ++position_;
}

ztSTATUS Stub::finish() {
    code_.ret();
    TZC_TRY(code_.finish());
    // It has no temps of its own: those that were made meanwhile may be read outside.
    function_->firstTemp = shader_->tempRegCount;
    return ztSHADER_EndFunction(shader_, function_);
}

ztSTATUS Stub::replace(uint32_t index) {
    TZC_TRY(finish());
    ztSL_INSTRUCTION& inst = shader_->code[index];
    const uint32_t srcLoc = inst.srcLoc;
    inst = sl::instruction(ztSL_CALL, sl::target(function_->codeStart, ztSL_ENABLE_NONE, ztSL_FLOAT,
                                                 ztPRECISION_DEFAULT));
    inst.srcLoc = srcLoc;
    return ztSTATUS_OK;
}

void _ztPATCH_MoveToArgument(Stub& stub, const ztPATCH_ARG_SOURCE& source) {
    stub.code().mov(stub.nextArgument(source.format), source);
}

void _ztPATCH_ArgFromSamplerIndex(Stub& stub, const ztUNIFORM* sampler, uint32_t element) {
    stub.code().emit(ztSL_GET_SAMPLER_IDX,
                     stub.nextArgument(ztSL_INT).withPrecision(ztPRECISION_ANY),
                     sl::read(sampler).atOffset(element));
}

void _ztPATCH_ResultToTarget(Stub& stub, const sl::Target& given) {
    const sl::Source result = stub.nextResult(given.format);
    sl::Target target = given.when(ztSL_ALWAYS);
    target.rounding = ztSL_ROUND_DEFAULT;
    target.saturate = false;
    if (target.precision == ztPRECISION_DEFAULT) target.precision = result.precision;
    stub.code().mov(target, result);
}

sl::Source _ztPATCH_ResultToNewTemp(Stub& stub, uint32_t format) {
    const sl::Source result = stub.nextResult(format);
    return stub.code().compute(ztSL_MOV, ztSL_ENABLE_X, result);
}
