// Intrinsics and external calls become calls of the library's functions. Some of these take more
// arguments than the intrinsic has, and tzcExpandIntrinsicArgs() appends them:
//
//     interpolateAt...             where the fragment and its samples lie
//     imageLoad(), imageStore()    the second image, of texels that lie in two
//     texelFetch()                 the level 0, unless there is a level
#include "builtins/nur_link/call.h"
#include "builtins/nur_link/link.h"
#include "hwpass/middle/images.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

constexpr uint32_t kModifierArgument = 2;
constexpr uint32_t kSampleLocationCount = 4;

// Where an input was interpolated.
enum : int32_t {
    kAtCentroid = 0,
    kAtSample = 1,
    kAtCentre = 2,
};

bool callsLibrary(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_EXTCALL || inst->opcode == NUR_OP_INTRINSIC;
}

bool isImageIntrinsic(uint32_t kind) {
    return kind == NUR_INTRIN_IMAGE_STORE || kind == NUR_INTRIN_IMAGE_LOAD ||
           (kind >= NUR_INTRIN_IMAGE_FETCH && kind <= NUR_INTRIN_IMAGE_QUERY_TYPE);
}

std::span<NUR_Operand*> argumentsOf(const NUR_Inst* inst) {
    const NUR_Operand* list = sourceAt(inst, 1);
    return isOfKind(list, NUR_OPND_PARAMETERS) ? argsOf(list->parameters)
                                               : std::span<NUR_Operand*>();
}

const NUR_BuiltinTypeInfo& firstArgumentType(const NUR_Inst* inst) {
    const auto arguments = argumentsOf(inst);
    return innermostType(functionOf(inst)->shader, arguments.empty() ? 0 : arguments[0]->typeId);
}

TZC_ERR append(NUR_Inst* inst, std::initializer_list<Value> values) {
    const auto before = argumentsOf(inst);
    NUR_Parameters* list;
    TZC_TRY(NUR_Function_NewParameters(functionOf(inst), before.size() + values.size(), &list));
    // The old list gets the new one's empty operands, and is freed with them.
    NUR_Operand** next = std::swap_ranges(before.begin(), before.end(), list->args);
    for (const Value& value : values) value.storeIn(*next++);
    return NUR_Function_FreeParameters(functionOf(inst),
                                       std::exchange(inst->src[1]->parameters, list));
}

// ---- interpolation

TZC_ERR getSampleUniform(NUR_Shader* shader, const char* name, uint32_t typeId, uint32_t kind,
                         NUR_Symbol** outUniform) {
    const TZC_ERR err =
        NUR_Shader_AddCompilerUniform(shader, name, typeAt(shader, typeId), outUniform);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    (*outUniform)->storageClass = kind;
    (*outUniform)->precision = NUR_PRECISION_HIGH;
    (*outUniform)->flags |= NUR_UNIFLAG_USED;
    return TZC_OK;
}

// One that is added here is marked, so that it does not look as if the shader had asked for it.
TZC_ERR getInput(NUR_Shader* shader, uint32_t nameId, uint32_t typeId, NUR_Symbol** outInput) {
    const bool isNew = !findLive(shader, shader->attributes, nameId);
    TZC_TRY(useBuiltinInput(shader, nameId, typeId, outInput));
    if (isNew) (*outInput)->flags |= NUR_SYMFLAG_COMPILER_GEN;
    return TZC_OK;
}

bool shadesSamples(const NUR_Shader* shader) {
    for (const uint32_t nameId : {NUR_NAME_GL_SAMPLE_ID, NUR_NAME_GL_SAMPLE_POSITION}) {
        const NUR_Symbol* input = findLive(shader, shader->attributes, nameId);
        if (input && !(input->flags & NUR_SYMFLAG_COMPILER_GEN)) return true;
    }
    return false;
}

// The functions of text/glsl/interpolation.glsl take these arguments in this order; only that for
// the centroid has the coverage among them.
TZC_ERR expandInterpolation(NUR_Shader* shader, NUR_Inst* inst, bool needsCoverage) {
    const NUR_Symbol* input = variableIn(argumentsOf(inst)[0]);
    const uint32_t flags = input ? input->flags : 0;
    const int32_t place = flags & NUR_IOFLAG_CENTROID ? kAtCentroid
                          : flags & NUR_IOFLAG_SAMPLE ? kAtSample
                                                      : kAtCentre;
    NUR_Symbol *position, *isMultisample, *sample, *coverage, *locations;
    uint32_t typeId;
    TZC_TRY(getInput(shader, NUR_NAME_GL_POSITION, NUR_TYPE_FLOAT_X4, &position));
    TZC_TRY(getSampleUniform(shader, "#EnableMultiSampleBuffer", NUR_TYPE_BOOL,
                             NUR_UNIFORM_MULTISAMPLE_BUFFERS, &isMultisample));
    TZC_TRY(getInput(shader, NUR_NAME_GL_SAMPLE_ID, NUR_TYPE_INT, &sample));
    TZC_TRY(append(inst, {place, position, isMultisample,
                          Value::immediate(NUR_TYPE_BOOL, shadesSamples(shader)), sample}));
    if (needsCoverage) {
        const uint32_t words = std::max((ztGetGLSLCaps()->words[ztGLSL_SAMPLES] + 31) / 32, 1u);
        TZC_TRY(NUR_Shader_AddArrayType(shader, NUR_TYPE_INT, words, /*stride=*/0, &typeId));
        TZC_TRY(getInput(shader, NUR_NAME_GL_SAMPLE_MASK_IN, typeId, &coverage));
        TZC_TRY(append(inst, {Value(coverage, NUR_TYPE_INT)}));
    }
    TZC_TRY(NUR_Shader_AddArrayType(shader, NUR_TYPE_FLOAT_X4, kSampleLocationCount, /*stride=*/0,
                                    &typeId));
    TZC_TRY(getSampleUniform(shader, "#SampleLocation", typeId, NUR_UNIFORM_SAMPLE_LOCATION,
                             &locations));
    const Value first(locations, NUR_TYPE_FLOAT_X4);
    return append(inst, {first, first.element(1), first.element(2), first.element(3)});
}

// ---- images and textures

// See getExtraLayer().
TZC_ERR expandImageAccess(const TZC_HW_CONFIG* hw, NUR_Inst* inst) {
    const NUR_Operand* source = argumentsOf(inst)[0];
    NUR_Symbol* image = resourceIn(inst, source);
    if (!image || !hasExtraLayer(image, hw)) return TZC_OK;
    NUR_Symbol* layer;
    TZC_TRY(getExtraLayer(image, UINT32_MAX, &layer));
    Value element;
    TZC_TRY(getCompanionElement(inst, source, layer, &element));
    return append(inst, {element});
}

// (x) becomes (x, 0), and (x, layer) becomes (x, 0, layer).
TZC_ERR putIntoRow(NUR_Inst* inst, NUR_Operand* operand, bool hasLayer) {
    const Value given = Value(operand).as(NUR_TYPE_INT);
    Emitter code = Emitter::before(inst);
    const Value widened = code.newRegister(hasLayer ? NUR_TYPE_INT_X3 : NUR_TYPE_INT_X2);
    code.into(widened.x().as(NUR_TYPE_INT)).mov(given.x());
    code.into(widened.y().as(NUR_TYPE_INT)).mov(0);
    if (hasLayer) code.into(widened.z().as(NUR_TYPE_INT)).mov(given.y());
    TZC_TRY(code.finish());
    widened.storeIn(operand);
    return TZC_OK;
}

// The library's function always takes a level, and a line as a plane of one row. The third argument
// of the intrinsic is the level itself, or a list of modifiers with the level among them, or it is
// missing.
TZC_ERR expandFetch(NUR_Inst* inst) {
    const uint32_t flags = firstArgumentType(inst).flags;
    if (flags & NUR_BUILTIN_SAMPLER_BUFFER) return TZC_OK;
    if (argumentsOf(inst).size() < kModifierArgument) return TZC_ERR_INVALID_DATA;
    if (argumentsOf(inst).size() == kModifierArgument) TZC_TRY(append(inst, {Value()}));
    NUR_Operand* modifiers = argumentsOf(inst)[kModifierArgument];
    const bool areModifiers = modifiers->kind == NUR_OPND_TEXLD;
    if (areModifiers ? !modifiers->texld[NUR_TEXLD_LOD] : !isGiven(modifiers)) {
        NUR_Operand* level;
        TZC_TRY(NUR_Function_NewOperand(functionOf(inst), &level));
        Value(0).storeIn(level);
        NUR_Operand_SetTexldLod(modifiers, level);  // an undefined operand becomes a list of them
    }
    if (!(flags & NUR_BUILTIN_SAMPLER_1D)) return TZC_OK;
    TZC_TRY(putIntoRow(inst, argumentsOf(inst)[1], flags & NUR_BUILTIN_SAMPLER_ARRAY));
    NUR_Operand* offset = areModifiers ? modifiers->texld[NUR_TEXLD_OFFSET] : nullptr;
    return offset ? putIntoRow(inst, offset, /*hasLayer=*/false) : TZC_OK;
}

// ---- the rules

// The same intrinsic serves images and samplers; their functions differ.
void chooseForm(NUR_Inst* inst) {
    uint32_t& kind = inst->src[0]->intrinsic;
    const bool isOfSampler = firstArgumentType(inst).kind == NUR_TYPEKIND_SAMPLER;
    if (kind == NUR_INTRIN_IMAGE_FETCH)
        kind = isOfSampler ? NUR_INTRIN_IMAGE_FETCH_FOR_SAMPLER : NUR_INTRIN_IMAGE_LOAD;
    if (kind == NUR_INTRIN_IMAGE_QUERY_SIZE && isOfSampler)
        kind = NUR_INTRIN_IMAGE_QUERY_SIZE_FOR_SAMPLER;
}

TZC_ERR collect(const TZC_LIB_LINK_CONTEXT& context, Vector<LinkRequest>& requests) {
    const TZC_LIB_LINK_POINT& point = context.entry->point;
    const bool linksImages = point.linkImages || point.kind == TZC_LIB_LINK_IMAGE_FORMATS;
    for (NUR_Inst* inst : AllInsts(context.shader)) {
        if (!callsLibrary(inst)) continue;
        if (inst->opcode == NUR_OP_INTRINSIC && isImageIntrinsic(inst->src[0]->intrinsic)) {
            if (!linksImages) continue;
            chooseForm(inst);
        }
        TZC_TRY(requests.push({inst}));
    }
    return TZC_OK;
}

bool isNumber(const NUR_Operand* operand) {
    return typeInfo(operand).kind <= NUR_TYPEKIND_VECTOR;
}

// A function gives its vector from x on, where the call may write channels that lie behind that:
//
//                                       INTRINSIC  t.xy, acos, [vec2 v.zw]
//     INTRINSIC r.zw, acos, [vec2 v]    MOV        r.zw, t.xy
TZC_ERR startAtX(NUR_Inst* call, NUR_Function* function) {
    const uint32_t enable = symbolIn(call->dest) ? call->dest->swizzle : 0;
    const uint32_t count = channelCount(enable);
    const auto arguments = argumentsOf(call);
    const std::span<const uint32_t> parameters = idsOf(function->parameters);
    if (count < 2 || enable == leadingChannels(count) || parameters.size() <= arguments.size() ||
        !std::ranges::all_of(arguments, isNumber))
        return TZC_OK;
    const auto parameterAt = [&](size_t index) {
        return NUR_Function_GetSymFromId(function, parameters[index]);
    };
    const uint32_t resultType = parameterAt(parameters.size() - 1)->typeId;
    if (!isBuiltinType(resultType) ||
        !(enable & ~leadingChannels(builtinType(resultType).componentCount)))
        return TZC_OK;
    const uint32_t asWritten = NUR_Enable_2_Swizzle(enable);
    for (size_t i = 0; i < arguments.size(); ++i) {
        // The offset of a place has its own x and y, as has what the function gives besides.
        const bool isApart = parameterAt(i)->storageClass == NUR_STORAGE_OUTPARM ||
                             (i && call->src[0]->intrinsic == NUR_INTRIN_INTERPOLATE_AT_OFFSET);
        if (!isApart) arguments[i]->swizzle = NUR_Swizzle_Compose(arguments[i]->swizzle, asWritten);
    }
    uint32_t asResult = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
        asResult =
            nurSwizzleSetChannel(asResult, channel, channelCount(enable & ((1u << channel) - 1)));
    Emitter code = Emitter::after(call);
    code.setPrecision(NUR_Operand_GetPrecision(call->dest));
    const Value result = code.newRegister(vectorType(typeInfo(call->dest).componentTypeId, count));
    code.into(call->dest).mov(result.withSwizzle(asResult));
    TZC_TRY(code.finish());
    Dest(result).storeIn(call->dest);
    return TZC_OK;
}

TZC_ERR patch(const TZC_LIB_LINK_CONTEXT& context, const LinkRequest& request,
              NUR_Function* function) {
    NUR_Inst* inst = request.inst;
    if (inst->opcode == NUR_OP_INTRINSIC) {
        TZC_TRY(startAtX(inst, function));
        TZC_TRY(tzcExpandIntrinsicArgs(context.shader, context.hw, inst, inst->src[0]->intrinsic));
    }
    return replaceByCall(inst, function, context.mm);
}

}  // namespace

const LinkRules tzc::kIntrinsicRules = {collect, intrinsicFunctionName, patch};

uint32_t tzcShaderHasIntrinsicCalls(const NUR_Shader* shader) {
    return anyInst(shader, callsLibrary);
}

TZC_ERR tzcExpandIntrinsicArgs(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Inst* inst,
                               uint32_t kind) {
    if (argumentsOf(inst).empty()) return TZC_OK;
    switch (kind) {
        case NUR_INTRIN_INTERPOLATE_AT_CENTROID:
        case NUR_INTRIN_INTERPOLATE_AT_SAMPLE:
        case NUR_INTRIN_INTERPOLATE_AT_OFFSET:
            return expandInterpolation(shader, inst, kind == NUR_INTRIN_INTERPOLATE_AT_CENTROID);
        case NUR_INTRIN_IMAGE_LOAD:
        case NUR_INTRIN_IMAGE_STORE:
            return expandImageAccess(hw, inst);
        case NUR_INTRIN_IMAGE_FETCH_FOR_SAMPLER:
            return expandFetch(inst);
        default:
            return TZC_OK;
    }
}
