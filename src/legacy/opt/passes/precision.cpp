// Gives the temps and constants of a fragment shader their precisions, by which later stages choose
// between 16 and 32 bits. A temp has the highest of its writes, and a write without one takes it
// from its sources. An element that an index chooses counts as the first of its array. Uniforms and
// attributes keep what they were declared with, even if it is none.
#include "legacy/opt/passes/passes.h"
#include "support/numeric.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// Bits of ztOPTION_DUAL16_HIGHP that only this pass knows.
constexpr uint32_t kHighConstants = 0x8;
constexpr uint32_t kMediumConstants = 0x10;

// DEFAULT, which is 0, stands for none.
uint32_t given(uint32_t precision) {
    return precision == ztPRECISION_ANY ? uint32_t{ztPRECISION_DEFAULT} : precision;
}

// High, when 16 bits cannot hold the number.
uint32_t precisionOfConstant(const Source& source) {
    const auto mediumIf = [](bool fits) { return fits ? ztPRECISION_MEDIUM : ztPRECISION_HIGH; };
    const uint32_t forced = ztGetOptimizerOption()[ztOPTION_DUAL16_HIGHP];
    if (forced & kHighConstants) return ztPRECISION_HIGH;
    if (forced & kMediumConstants) return ztPRECISION_MEDIUM;
    const uint32_t bits = source.bits();
    switch (source.format) {
        case ztSL_INT:
            return mediumIf(std::abs(int64_t{static_cast<int32_t>(bits)}) <= INT16_MAX);
        case ztSL_UINT:
            return mediumIf(bits <= UINT16_MAX);
        case ztSL_FLOAT:
            return mediumIf(tzcFloat32FitsFloat16(bits));
        case ztSL_BOOL:
            return ztPRECISION_MEDIUM;
        default:
            return source.precision;
    }
}

// That of a result, from its sources. An attribute without one has 32 bits.
uint32_t precisionByRule(const ztSL_INSTRUCTION& inst) {
    const auto of = [](const ztSL_SOURCE& source) -> uint32_t {
        return !source.precision && source.kind == ztSL_KIND_ATTRIBUTE ? uint32_t{ztPRECISION_HIGH}
                                                                       : given(source.precision);
    };
    switch (opcodeInfo(inst.opcode).precisionRule) {
        case PrecisionRule::Higher:
            return std::max(of(inst.source[0]), of(inst.source[1]));
        case PrecisionRule::Source0:
            return of(inst.source[0]);
        case PrecisionRule::Source1:
            return of(inst.source[1]);
        case PrecisionRule::High:
            return ztPRECISION_HIGH;
        case PrecisionRule::Medium:
            return ztPRECISION_MEDIUM;
        default:
            return ztPRECISION_LOW;
    }
}

// Gives the operands their precisions, and returns whether a temp rose.
bool update(ztSL_INSTRUCTION& inst, const Scratch<uint8_t>& temps) {
    for (const uint32_t which : {0, 1}) {
        const Source source = sourceOf(inst, which);
        if (source.isConstant())
            inst.source[which].precision = precisionOfConstant(source);
        else if (source.kind == ztSL_KIND_SAMPLER && source.isIndexed() && !which)
            // GET_SAMPLER_IDX has put the sampler's number into that temp, with its precision.
            inst.source[which].precision = temps[source.indexReg];
        else if (source.isTemp())
            inst.source[which].precision =
                std::max<uint32_t>(given(source.precision), temps[source.number()]);
    }
    if (!targetIsTemp(inst)) return false;
    uint8_t& temp = temps[targetOf(inst).number()];
    const Role role = roleOf(inst);
    if (role == Role::Read || role == Role::Updated) {  // a store, whose value is in the target
        if (!given(inst.target.precision)) inst.target.precision = temp;
        return false;
    }
    if (role != Role::Written || opcodeInfo(inst.opcode).precisionRule == PrecisionRule::None)
        return false;
    const uint32_t wanted =
        given(inst.target.precision) ? inst.target.precision : precisionByRule(inst);
    const uint8_t before = temp;
    temp = static_cast<uint8_t>(std::max<uint32_t>(wanted, before));
    inst.target.precision = temp;
    return temp != before;
}

}  // namespace

ztSTATUS ztOpt_UpdatePrecision(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    // In desktop OpenGL precisions mean nothing.
    if (shader->type != ztSHADER_TYPE_FRAGMENT || shader->clientApiVersion == ztCLIENT_GL)
        return ztSTATUS_OK;
    // Lists the functions and codes, as a data flow has done before.
    if (!optimizer->hasFlow) TZC_TRY(ztOpt_RenumberCode(optimizer));
    Scratch<uint8_t> temps;
    TZC_TRY(temps.grow(tempCountOf(optimizer)));
    for (const ztOPT_FUNCTION* function : optimizer->calleesFirst) {
        if (function == optimizer->main) continue;
        for (ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function)) {
            if (!given(argument.precision)) argument.precision = ztPRECISION_HIGH;
            temps[argument.temp] = argument.precision;
        }
    }
    // In the first sweep a write without precision gets one from its sources, as they are by then,
    // and from there on counts as one that had it. The second raises operands and earlier writes to
    // what their temps have become:
    //
    //     MOV  t, mediump u      is medium at first, and high after the second sweep
    //     MOV  t, highp v        makes t high
    //
    // A value that passes through several temps against the order of the code may be left without a
    // precision, which changes no result of a link.
    for (uint32_t sweep = 0; sweep < 2; ++sweep) {
        bool hasRaised = false;
        for (ztOPT_CODE* code : optimizer->codes) hasRaised |= update(code->instruction, temps);
        if (!hasRaised) break;
    }
    return dumpIfAsked(optimizer, "Update precision in the shader");
}
