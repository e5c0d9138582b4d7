// Where inputs arrive. The chip fills their registers before a shader starts: first the stage's own
// (stage_registers.cpp), then those of the inputs, in the order of their declarations, and last a
// few that it supplies there (latePlaceOf). What it takes from registers when the shader ends is in
// outputs.cpp.
//
// For example, the inputs of a fragment shader that reads its position:
//
//                     one thread    dual-16 mode (places.h)
//     gl_Position     r0            r0 and r1
//     highp vec4      r1            r2 and r3
//     highp vec2      r2            r4.xy and r4.zw; on some chips r4 and r5
//     mediump vec4    r3            r5, which holds the 16 bits of both threads
#include "codegen/regalloc/places.h"
#include "codegen/regalloc/stages.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::ra;

NUR_Symbol* ra::findUsed(const NUR_Shader* shader, const NUR_IdList& list, uint32_t nameId) {
    for (const uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (isNamed(symbol, nameId) && !(symbol->flags & NUR_SYMFLAG_UNUSED)) return symbol;
    }
    return nullptr;
}

uint32_t ra::readChannelsOf(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    uint32_t channels = 0;
    if (!input) return channels;
    for (const TZC_DU_DEF* def : defsOfReg(ctx->du, firstRegOf(input))) {
        const auto usages = usagesOf(ctx->du, def);
        if (def->inst == INPUT_DEF_INST && usages.begin() != usages.end())
            channels |= 1 << def->channel;
    }
    return channels;
}

bool ra::needsPlace(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    return tzcRA_GetInputLR(ctx, input) || input->flags & NUR_SYMFLAG_ALLOCATE_IF_UNUSED;
}

namespace {

// The place of an input that is the same in every shader of the stage; none for any other.
TZC_RA_COLOR fixedInputColor(const NUR_Shader* shader, const NUR_Symbol* input) {
    const bool isControl = shader->kind == NUR_SHADER_TC;
    const bool isGeometry = shader->kind == NUR_SHADER_GEOMETRY;
    // Of a geometry stage's ids, the one that comes first: see reserveGeometryRegs().
    const bool restartsStrips = shader->flags & NUR_SHADERFLAG_RESTARTS_STRIPS;
    const TZC_RA_COLOR firstId = {0, restartsStrips ? NUR_CHANNEL_W : NUR_CHANNEL_Z};
    switch (input->nameId) {
        case NUR_NAME_GL_POSITION:
            return inNextRegister(0);
        // Bits of a special register, which the code generator knows: see inputSourceType(). Here
        // r0 only says that they take up none of the others.
        case NUR_NAME_GL_FRONT_FACING:
        case NUR_NAME_GL_HELPER_INVOCATION:
            return inNextRegister(0);
        case NUR_NAME_GL_VERTEX_ID:
        case NUR_NAME_GL_VERTEX_INDEX:
            return {NUR_HWREG_VERTEX_ID};
        case NUR_NAME_GL_INSTANCE_ID:
            return {NUR_HWREG_INSTANCE_ID};
        case NUR_NAME_GL_SAMPLE_ID:
            return {NUR_HWREG_SAMPLE_ID};
        case NUR_NAME_GL_SAMPLE_MASK_IN:
            return {NUR_HWREG_SAMPLE_MASK_IN};
        case NUR_NAME_GL_SAMPLE_POSITION:
            return {NUR_HWREG_SAMPLE_POS};
        // Legacy shaders have these two as inputs and outputs at once.
        case NUR_NAME_SUBSAMPLE_DEPTH:
            return {NUR_HWREG_MS_DEPTH};
        case NUR_NAME_GL_SAMPLE_MASK:
            return sampleMaskColor(shader);
        case NUR_NAME_GL_PRIMITIVE_ID:
            return isControl ? TZC_RA_COLOR{0, NUR_CHANNEL_Z} : TZC_RA_COLOR{};
        case NUR_NAME_GL_TESS_COORD:
            return shader->kind == NUR_SHADER_TE ? TZC_RA_COLOR{0, NUR_CHANNEL_X} : TZC_RA_COLOR{};
        case NUR_NAME_GL_INVOCATION_ID:
            return isControl    ? TZC_RA_COLOR{0, NUR_CHANNEL_Y}
                   : isGeometry ? firstId
                                : TZC_RA_COLOR{};
        case NUR_NAME_GL_PRIMITIVE_IDIN:
            if (!isGeometry) return {};
            return shader->flags & NUR_SHADERFLAG_READS_INVOCATION_ID
                       ? TZC_RA_COLOR{1, NUR_CHANNEL_X}
                       : firstId;
        default:
            return {};
    }
}

class InputPlacer {
  public:
    InputPlacer(TZC_RA_CONTEXT* ctx, uint32_t firstReg)
        : ctx_(ctx), shader_(ctx->shader), next_(firstReg) {}

    // Returns the register behind the inputs.
    uint32_t run() {
        for (const uint32_t id : idsOf(shader_->attributes)) {
            NUR_Symbol* input = symbolAt(shader_, id);
            if (isRegisterInput(input)) place(input);
        }
        for (NUR_Symbol* input : {pointCoord_, primitiveId_}) {
            if (input) placeNext(input);
        }
        // The ids share a register.
        for (NUR_Symbol* id : {vertexId_, vertexIndex_}) {
            if (id) put(id, {next_, NUR_CHANNEL_X});
        }
        if (instanceId_) put(instanceId_, {next_, NUR_CHANNEL_Y});
        return next_ + (vertexId_ || vertexIndex_ || instanceId_);
    }

  private:
    void place(NUR_Symbol* input) {
        TZC_RA_COLOR color;
        if (!needsPlace(ctx_, input)) {
            ctx_->inputs.pushReserved({input, {}});
        } else if (NUR_Symbol** late = latePlaceOf(input)) {
            *late = input;  // for run()
            if (!next_ && !ctx_->has(TZC_HW_VS_COUNT_IDS) && isOnlyIds()) next_ = 1;
        } else if (tzcRA_GetFixedInputSlot(shader_, input, &color)) {
            put(input, color);
        } else if (const TZC_RA_INPUT* alias = findAlias(input)) {
            put(input, alias->color);
        } else if (shader_->kind == NUR_SHADER_TE && input->nameId == NUR_NAME_GL_PRIMITIVE_ID) {
            // The chip gives it in z, as it does to the control stage.
            put(input, {next_++, NUR_CHANNEL_Z});
        } else {
            placeNext(input);
        }
    }

    // Where run() looks for an input that comes behind all others, because the chip supplies it
    // there; null for any other.
    NUR_Symbol** latePlaceOf(const NUR_Symbol* input) {
        const bool hasIds = ctx_->has(TZC_HW_VERTEX_ID_INPUTS);
        const uint32_t flags = shader_->kind == NUR_SHADER_FRAGMENT ? shader_->flags : 0;
        switch (input->nameId) {
            case NUR_NAME_GL_VERTEX_ID:
                return hasIds ? &vertexId_ : nullptr;
            case NUR_NAME_GL_VERTEX_INDEX:
                return hasIds ? &vertexIndex_ : nullptr;
            case NUR_NAME_GL_INSTANCE_ID:
                return hasIds ? &instanceId_ : nullptr;
            case NUR_NAME_GL_POINT_COORD:
                return flags & NUR_SHADERFLAG_POINT_COORD_FROM_GS ? &pointCoord_ : nullptr;
            case NUR_NAME_GL_PRIMITIVE_ID:
                return flags & NUR_SHADERFLAG_PRIMITIVE_ID_FROM_GS ? &primitiveId_ : nullptr;
            default:
                return nullptr;
        }
    }

    // Whether the vertex shader reads ids and no attribute. Without TZC_HW_VS_COUNT_IDS the chip
    // fetches one all the same, and the ids come behind its register.
    bool isOnlyIds() {
        return std::ranges::none_of(idsOf(shader_->attributes), [this](uint32_t id) {
            const NUR_Symbol* input = symbolAt(shader_, id);
            return isRegisterInput(input) && !latePlaceOf(input) && needsPlace(ctx_, input);
        });
    }

    // Attributes of one location are one value under several names.
    bool areAliases(const NUR_Symbol* a, const NUR_Symbol* b) const {
        return shader_->flags & NUR_SHADERFLAG_COMPONENT_PACKING && a->location >= 0 &&
               a->location == b->location;
    }

    const TZC_RA_INPUT* findAlias(const NUR_Symbol* input) const {
        for (const TZC_RA_INPUT& placed : ctx_->inputs) {
            if (placed.color.isValid() && areAliases(input, placed.symbol)) return &placed;
        }
        return nullptr;
    }

    // Gives the input the next registers: as many as it and its aliases need.
    void placeNext(NUR_Symbol* input) {
        // 2 where each of two threads needs a register of its own. Where it is 1, the second place
        // counts for high precision only.
        const uint32_t step = NUR_Symbol_GetDual16IoRegCount(shader_, ctx_->hw, input);
        // Inputs beyond the last register fail in the end. Until then, none may look special.
        const uint32_t reg = std::min<uint32_t>(next_, NUR_HWREG_FIRST_SPECIAL - 1);
        put(input, step == 1 ? inHalves(reg) : inNextRegister(reg));
        uint32_t count = NUR_Symbol_GetVirRegCount(shader_, input);
        for (const uint32_t id : idsOf(shader_->attributes)) {
            const NUR_Symbol* other = symbolAt(shader_, id);
            if (areAliases(input, other) && isRegisterInput(other) && needsPlace(ctx_, other)) {
                count = std::max(count, NUR_Symbol_GetVirRegCount(shader_, other));
            }
        }
        next_ += step * count;
    }

    void put(NUR_Symbol* input, TZC_RA_COLOR color) {
        ctx_->inputs.pushReserved({input, color});
        if (TZC_RA_LR* lr = tzcRA_GetInputLR(ctx_, input)) {
            lr->stride =
                static_cast<uint8_t>(NUR_Symbol_GetDual16IoRegCount(shader_, ctx_->hw, input));
            bind(ctx_, lr, color);
        }
    }

    TZC_RA_CONTEXT* ctx_;
    NUR_Shader* shader_;
    uint32_t next_;  // the first register that is left
    // See latePlaceOf(). Null when the shader has no such input, or it does not come late.
    NUR_Symbol* pointCoord_ = nullptr;
    NUR_Symbol* primitiveId_ = nullptr;
    NUR_Symbol* vertexId_ = nullptr;
    NUR_Symbol* vertexIndex_ = nullptr;
    NUR_Symbol* instanceId_ = nullptr;
};

}  // namespace

bool tzcRA_GetFixedInputSlot(const NUR_Shader* shader, const NUR_Symbol* input,
                             TZC_RA_COLOR* outColor) {
    *outColor = fixedInputColor(shader, input);
    return outColor->isValid();
}

TZC_ERR tzcRA_ColorAttributes(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    if (traces(ctx, TZC_RA_TRACE_COLORS)) say(ctx->dumper, "\nAssign color for attributes\n");
    ctx->inputs.clear();
    TZC_TRY(ctx->inputs.reserve(shader->attributes.count));
    TZC_RA_HW_USAGE& usage = ctx->usage[TZC_RA_GENERAL];
    usage.firstReg = reserveStageRegs(ctx);
    uint32_t next = InputPlacer(ctx, usage.firstReg).run();
    // What the accesses to some inputs work with comes behind them.
    const auto takeNext = [&](uint32_t count) {
        setAside(ctx, next, count);
        return std::exchange(next, next + count);
    };
    if (hasAttributeMemory(shader)) ctx->attributeReg = takeNext(1);
    const NUR_Symbol* samplePos = findUsed(shader, shader->attributes, NUR_NAME_GL_SAMPLE_POSITION);
    if (samplePos && tzcRA_GetInputLR(ctx, samplePos) && !ctx->has(TZC_HW_SPECIAL_REG_SWIZZLE)) {
        ctx->samplePosReg = takeNext(shader->dual16Mode ? 2 : 1);
    }
    const uint32_t end = placeOutputs(ctx, next);
    usage.highestReg = std::max(end, 1u) - 1;
    const bool fits = end <= tzcRA_GetRegBudget(ctx);
    return fits && !isLastRegisterContested(ctx) ? TZC_OK : TZC_ERR_NO_REGISTER;
}

void tzcRA_RecordFragPosUsage(TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    NUR_Shader* shader = ctx->shader;
    const bool isPosition = input->nameId == NUR_NAME_GL_POSITION;
    if (!isPosition && input->nameId != NUR_NAME_GL_POINT_COORD) return;
    uint32_t* usage = isPosition ? shader->positionUsage : shader->pointCoordUsage;
    const uint32_t channels = readChannelsOf(ctx, input);
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) usage[i] = nurEnableHas(channels, i);
}

void tzcRA_WriteInterfaceColors(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    for (const uint32_t id : idsOf(shader->attributes))
        symbolAt(shader, id)->hwRegister = NUR_HWREG_NONE;
    for (const auto& [input, color] : ctx->inputs) {
        if (shader->kind == NUR_SHADER_FRAGMENT) tzcRA_RecordFragPosUsage(ctx, input);
        if (color.isValid()) {
            tzcRA_WriteSymbolColor(ctx, input, color);
        } else if (input->storageClass == NUR_STORAGE_IN) {
            input->flags |= NUR_SYMFLAG_UNUSED;
        }
    }
    for (const uint32_t id : idsOf(shader->outputs)) writeOutputColors(ctx, symbolAt(shader, id));
}

// So that a trace of the chip shows what has arrived.
TZC_ERR tzcRA_InsertInputSelfCopies(TZC_RA_CONTEXT* ctx) {
    const NUR_Shader* shader = ctx->shader;
    const uint32_t stageRegs = ctx->usage[TZC_RA_GENERAL].firstReg;
    Emitter code = Emitter::atStart(ctx->functions[0].function);
    const auto copy = [&](const Value& value, TZC_RA_COLOR color) {
        NUR_Operand operand = value.operand();
        tzcRA_SetOperandColor(ctx, &operand, color);
        code.into(&operand).mov(&operand);
        // Once for each thread, though one of medium precision needs a single copy.
        if (code.last() && color.hasHigh()) code.last()->threadMode = NUR_THREAD_T0T1;
    };
    if (hasAttributeMemory(shader)) {
        for (uint32_t reg = 0; reg < stageRegs; ++reg) copy(ctx->scratchSymbol, {reg});
        return code.finish();
    }
    for (const auto& [input, first] : ctx->inputs) {
        if (first.reg < stageRegs || first.reg >= NUR_HWREG_FIRST_SPECIAL) continue;
        code.setPrecision(input->precision);
        const Value value = code.newRegister(NUR_TYPE_FLOAT_X4)
                                .withSwizzle(NUR_Swizzle_GenSwizzleByComponentCount(
                                    NUR_Symbol_GetRegComponentCount(input)));
        const uint32_t step = NUR_Symbol_GetDual16IoRegCount(shader, ctx->hw, input);
        TZC_RA_COLOR color = first;
        for (uint32_t i = 0; i < NUR_Symbol_GetVirRegCount(shader, input); ++i) {
            copy(value, color);
            color.reg = color.reg + step;
            if (color.hasHigh()) color.highReg = color.highReg + step;
        }
    }
    return code.finish();
}
