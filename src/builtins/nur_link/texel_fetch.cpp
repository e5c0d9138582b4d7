// Reads of one texture go through a function of the driver's library, for a format or a kind of
// view that the chip cannot sample. The mode of the link point, TZC_TEXEL_FETCH_..., says what
// becomes of a read:
//
//     CALL, CALL_TOO     texel = f(sampler, coordinate, modifier, its value, operation,
//                                  [extra layer], constants...)
//     AS_IMAGE           the same, but with an image in place of the sampler
//     CONSTANTS_ONLY     texel = f(sampler, coordinate, modifier, its value, constants...)
//     MOVE_COORDINATE    coordinate = f(sampler, coordinate), and the read takes place there
//     KEEP, KEEP_TOO     it stays
//
// `modifier` and `operation` are numbers, which stand first below. Constants go to the parameters
// of their names. A function that has fewer parameters does not get the last arguments.
#include <cstring>

#include "builtins/nur_link/call.h"
#include "builtins/nur_link/link.h"
#include "hwpass/walks.h"
#include "profile/program/record.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// docs/libraries.md tells drivers these numbers.
enum Modifier : int32_t {
    kNoModifier = 0,
    kBias = 1,
    kLod = 2,
    kGatherComponent = 3,
};

enum Operation : int32_t {
    kSample = 0,
    kSampleProjected = 1,
    kGather = 2,
    kGatherCompared = 3,
    kFetchSample = 4,
    kOtherOperation = 5,
};

Modifier modifierOf(uint32_t resOpType) {
    switch (resOpType) {
        case NUR_RESOP_SAMPLE_BIAS:
        case NUR_RESOP_SAMPLE_PROJ_BIAS:
        case NUR_RESOP_SAMPLE_PCF_BIAS:
            return kBias;
        case NUR_RESOP_SAMPLE_LOD:
        case NUR_RESOP_SAMPLE_PROJ_LOD:
        case NUR_RESOP_FETCH:
        case NUR_RESOP_FETCH_MS:
        case NUR_RESOP_SAMPLE_PCF_LOD:
            return kLod;
        case NUR_RESOP_GATHER:
        case NUR_RESOP_GATHER_PCF:
            return kGatherComponent;
        default:
            return kNoModifier;
    }
}

Operation operationOf(uint32_t resOpType, const TZC_HW_CONFIG* hw) {
    switch (resOpType) {
        case NUR_RESOP_SAMPLE:
        case NUR_RESOP_SAMPLE_BIAS:
        case NUR_RESOP_SAMPLE_LOD:
        case NUR_RESOP_SAMPLE_GRAD:
            return kSample;
        case NUR_RESOP_SAMPLE_PROJ:
        case NUR_RESOP_SAMPLE_PROJ_GRAD:
        case NUR_RESOP_SAMPLE_PROJ_BIAS:
        case NUR_RESOP_SAMPLE_PROJ_LOD:
            return kSampleProjected;
        case NUR_RESOP_FETCH:
            return tzcHW_HasFeature(hw, TZC_HW_TEXLD_U) &&
                           tzcHW_HasFeature(hw, TZC_HW_TEXLD_U_FETCH)
                       ? kOtherOperation
                       : kSample;
        case NUR_RESOP_FETCH_MS:
            return kFetchSample;
        case NUR_RESOP_GATHER:
            return kGather;
        case NUR_RESOP_GATHER_PCF:
            return kGatherCompared;
        default:
            return kOtherOperation;
    }
}

// The value of the modifier, or 0 without one. It is a part of the third source, or that source
// itself if the driver has its library linked at the low level or later.
Value valueOf(Modifier modifier, const NUR_Inst* inst) {
    constexpr uint32_t kSlots[] = {0, NUR_TEXLD_BIAS, NUR_TEXLD_LOD, NUR_TEXLD_GATHER_COMP};
    const NUR_Operand* value = modifier == kNoModifier ? nullptr : sourceAt(inst, 2);
    if (isOfKind(value, NUR_OPND_TEXLD)) value = value->texld[kSlots[modifier]];
    return isGiven(value) ? Value(value) : Value(0.0f);
}

// The sampler itself, or either half of a pair that is bound apart, for which a variable stands.
bool isBoundAt(const NUR_Shader* shader, const NUR_Symbol* sampler, uint32_t set,
               uint32_t binding) {
    const auto isIt = [&](const NUR_Symbol* symbol) {
        return symbol && symbol->descriptorSet == static_cast<int32_t>(set) &&
               symbol->binding == static_cast<int32_t>(binding);
    };
    if (!(sampler->flags & NUR_SYMFLAG_NO_VIRREG)) return isIt(sampler);
    return isIt(NUR_Symbol_GetSeparateSampler(shader, sampler)) ||
           isIt(NUR_Symbol_GetSeparateImage(shader, sampler));
}

TZC_ERR collect(const TZC_LIB_LINK_CONTEXT& context, Vector<LinkRequest>& requests) {
    const auto& wanted = context.entry->point.data.texelFetch;
    if (wanted.mode == TZC_TEXEL_FETCH_KEEP || wanted.mode == TZC_TEXEL_FETCH_KEEP_TOO)
        return TZC_OK;
    for (NUR_Inst* inst : AllInsts(context.shader)) {
        if (!nurOpcodeIsTextureSample(inst->opcode) ||
            functionOf(inst)->flags & NUR_FUNCFLAG_LINKED)
            continue;
        const NUR_Symbol* sampler = resourceIn(inst, inst->src[0]);
        if (!sampler) sampler = symbolIn(inst->src[0]);  // the variable of a pair
        TZC_TRY(NUR_Inst_UpdateResOpType(inst));
        if (sampler && isBoundAt(context.shader, sampler, wanted.set, wanted.binding) &&
            tzcPEP_GetResOpBit(inst->resOpType) & wanted.resOpMask)
            TZC_TRY(requests.push({inst}));
    }
    return TZC_OK;
}

TZC_ERR moveCoordinate(NUR_Inst* inst, NUR_Function* function, TZC_MM* mm) {
    NUR_Operand* coordinate = inst->src[1];
    Emitter code = Emitter::before(inst);
    Call call(code, function, mm);
    call.pass(0, inst->src[0]);
    call.pass(1, coordinate);
    call.call();
    const Value moved = code.mov(coordinate->typeId, call.result(2));
    TZC_TRY(code.finish());
    moved.storeIn(coordinate);
    return TZC_OK;
}

// The companion of what the instruction reads, as getExtraLayer() or getTexelBufferImage() gives
// it.
TZC_ERR getCompanionOf(const NUR_Inst* inst, uint32_t tag,
                       TZC_ERR (*get)(NUR_Symbol*, uint32_t, NUR_Symbol**), Value* outElement) {
    NUR_Symbol* sampler = resourceIn(inst, inst->src[0]);
    if (!sampler) return TZC_ERR_NOT_A_SAMPLER;
    NUR_Symbol* companion;
    TZC_TRY(get(sampler, tag, &companion));
    return getCompanionElement(inst, inst->src[0], companion, outElement);
}

// 0 when the entry has no constant of that name.
Value constantFor(const char* name, const TZC_LIB_LINK_ENTRY& entry, Emitter& code) {
    for (const TZC_LIB_LINK_CONSTANT& constant : std::span(entry.constants, entry.constantCount)) {
        if (constant.type == TZC_LIB_CONSTANT_UVEC4 && !std::strcmp(constant.name, name))
            return code.constant(NUR_TYPE_UINT_X4, constant.value);
    }
    return 0u;
}

TZC_ERR patch(const TZC_LIB_LINK_CONTEXT& context, const LinkRequest& request,
              NUR_Function* function) {
    const auto& wanted = context.entry->point.data.texelFetch;
    NUR_Inst* inst = request.inst;
    if (wanted.mode == TZC_TEXEL_FETCH_MOVE_COORDINATE)
        return moveCoordinate(inst, function, context.mm);

    const bool tellsOperation = wanted.mode != TZC_TEXEL_FETCH_CONSTANTS_ONLY;
    const bool passesLayer = tellsOperation && wanted.flags & TZC_TEXEL_FETCH_EXTRA_LAYER;
    Value texture(inst->src[0]), layer;
    if (wanted.mode == TZC_TEXEL_FETCH_AS_IMAGE)
        TZC_TRY(getCompanionOf(inst, wanted.companionTag, getTexelBufferImage, &texture));
    if (passesLayer) TZC_TRY(getCompanionOf(inst, wanted.companionTag, getExtraLayer, &layer));

    Emitter code = Emitter::before(inst);
    Call call(code, function, context.mm);
    uint32_t next = 0;
    const auto pass = [&](const Value& argument) {
        if (call.takes(next)) call.pass(next++, argument);
    };
    const Modifier modifier = modifierOf(inst->resOpType);
    pass(texture);
    pass(inst->src[1]);
    pass(modifier);
    pass(valueOf(modifier, inst));
    if (tellsOperation) pass(operationOf(inst->resOpType, context.hw));
    if (passesLayer) pass(layer);
    while (call.takes(next)) pass(constantFor(call.nameOf(next), *context.entry, code));
    call.call(inst->resOpType);
    code.into(inst->dest).mov(call.result(next));
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

}  // namespace

const LinkRules tzc::kTexelFetchRules = {collect, nullptr, patch};
