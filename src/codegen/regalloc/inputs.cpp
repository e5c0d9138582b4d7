// The registers that the chip fills before a shader starts, and the few that it reads in fixed
// places afterwards. First come the stage's own, then the inputs in the order of their
// declarations, and last a few that the chip supplies there (latePlaceOf). The stage's own are
//
//     fragment      r0, its position; in dual-16 code r1 is that of the second thread
//     control       r0, with the invocation's id in y and the primitive's in z; from r1 on the maps
//                   of vertices (stages.h)
//     evaluation    r0, the place in the patch; from r1 on the maps
//     geometry      r0 and perhaps r1, with the ids that are asked for, and behind them the map
//     any other     none
#include <bit>

#include "codegen/regalloc/forms.h"
#include "codegen/regalloc/stages.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// Null when the list has no such variable in use.
NUR_Symbol* findUsed(const NUR_Shader* shader, const NUR_IdList& list, uint32_t nameId) {
    for (const uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (isNamed(symbol, nameId) && !(symbol->flags & NUR_SYMFLAG_UNUSED)) return symbol;
    }
    return nullptr;
}

uint32_t readChannelsOf(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    uint32_t channels = 0;
    if (!input) return channels;
    for (const TZC_DU_DEF* def : defsOfReg(ctx->du, firstRegOf(input))) {
        const auto usages = usagesOf(ctx->du, def);
        if (def->inst == INPUT_DEF_INST && usages.begin() != usages.end())
            channels |= 1 << def->channel;
    }
    return channels;
}

bool needsPlace(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    return tzcRA_GetInputLR(ctx, input) || input->flags & NUR_SYMFLAG_ALLOCATE_IF_UNUSED;
}

// ---- the stage's own registers

bool hasSampleValues(const NUR_Shader* shader) {
    return findUsed(shader, shader->attributes, NUR_NAME_GL_SAMPLE_ID) ||
           findUsed(shader, shader->attributes, NUR_NAME_GL_SAMPLE_POSITION) ||
           findUsed(shader, shader->attributes, NUR_NAME_GL_SAMPLE_MASK_IN) ||
           findUsed(shader, shader->outputs, NUR_NAME_GL_SAMPLE_MASK);
}

bool writesColor(const NUR_Shader* shader) {
    return std::ranges::any_of(idsOf(shader->outputs), [shader](uint32_t id) {
        const NUR_Symbol* output = symbolAt(shader, id);
        return !(output->flags & NUR_SYMFLAG_UNUSED) &&
               (output->nameId == NUR_NAME_GL_COLOR ||
                !NUR_Shader_IsNameBuiltIn(shader, output->nameId));
    });
}

// Places the values of the sample: in a channel of the position that nobody needs, or else in a
// register behind all others, for which NUR_HWREG_MS_DEPTH stands. The position arrives in r0,
// where the chip also takes the fragment's depth from z and its layer from w at the end. So a
// shader that writes the one in the same channel has no room there. Nor has dual-16 code that
// writes no colour; why is not known.
void placeSampleValues(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    const uint32_t channel = shader->dual16Mode ? NUR_CHANNEL_Z : NUR_CHANNEL_W;
    const uint32_t sharer = shader->dual16Mode ? NUR_NAME_GL_FRAG_DEPTH : NUR_NAME_PS_OUT_LAYER;
    const NUR_Symbol* position = findUsed(shader, shader->attributes, NUR_NAME_GL_POSITION);
    bool hasRoom = !nurEnableHas(readChannelsOf(ctx, position), channel) &&
                   !findUsed(shader, shader->outputs, sharer);
    if (shader->dual16Mode) hasRoom &= ctx->has(TZC_HW_DUAL16_SAMPLE_IN_R0) && writesColor(shader);
    shader->specialInputReg = hasRoom ? 0 : NUR_HWREG_MS_DEPTH;
    shader->specialInputChannel = hasRoom ? channel : 0;
}

// Whether two things claim the last register. The chip has no other place for the depths of the
// samples, nor a third one for their mask.
bool isLastRegisterContested(const TZC_RA_CONTEXT* ctx) {
    const NUR_Shader* shader = ctx->shader;
    return ctx->hasSubsampleDepth && shader->specialInputReg == NUR_HWREG_MS_DEPTH &&
           findUsed(shader, shader->outputs, NUR_NAME_GL_SAMPLE_MASK);
}

uint32_t reserveFragmentRegs(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    if (hasSampleValues(shader)) shader->flags |= NUR_SHADERFLAG_SAMPLE_VALUES;
    if (shader->flags & NUR_SHADERFLAG_SAMPLE_VALUES) placeSampleValues(ctx);
    // The second thread has the values of its sample in r1, also when nobody reads them there.
    const bool hasValuesInR0 =
        shader->flags & NUR_SHADERFLAG_SAMPLE_VALUES && !shader->specialInputReg;
    return shader->dual16Mode && (tzcRA_UsesPositionOrDepth(shader) || hasValuesInR0) ? 2 : 1;
}

uint32_t reserveTessellationRegs(NUR_Shader* shader) {
    // One map of eight entries then serves both: the inputs in the first half, and the outputs.
    constexpr uint32_t kMaxCompactVertices = 4;
    shader->stageInfoReg = 1;
    shader->stageInfoChannel = 0;
    const auto& layout = shader->layout.tess;
    const uint32_t count = firstOutputMapReg(shader);
    if (shader->kind == NUR_SHADER_TE) return count;
    if (std::max(layout.inputVertexCount, layout.outputVertexCount) <= kMaxCompactVertices) {
        shader->flags |= NUR_SHADERFLAG_COMPACT_PATCH_IO;
        return count;
    }
    return layout.isOutputVerticesRead ? count + lastMapOf(layout.outputVertexCount) + 1 : count;
}

// The chip is told to supply the ids that are still read, whatever the source once asked for.
void requestGeometryIds(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    const auto note = [&](uint32_t nameId, uint32_t flag) {
        const NUR_Symbol* id = findUsed(shader, shader->attributes, nameId);
        shader->flags = id && needsPlace(ctx, id) ? shader->flags | flag : shader->flags & ~flag;
    };
    note(NUR_NAME_GL_INVOCATION_ID, NUR_SHADERFLAG_READS_INVOCATION_ID);
    note(NUR_NAME_GL_PRIMITIVE_IDIN, NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN);
}

// The map of the vertices follows the ids that the shader asks for: the first in r0.z, or in r0.w
// when the shader restarts strips, and the second in r1.x. So the map is in
//
//     ids                             up to four vertices    more
//     none                            r0.zw                  r1
//     one, or none but restarts       r1                     r1
//     both                            r1.zw                  r2
uint32_t reserveGeometryRegs(NUR_Shader* shader) {
    constexpr uint32_t kIds =
        NUR_SHADERFLAG_READS_INVOCATION_ID | NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN;
    const bool readsBothIds = (shader->flags & kIds) == kIds;
    const bool readsNone = !(shader->flags & (kIds | NUR_SHADERFLAG_RESTARTS_STRIPS));
    const bool needsWholeReg = inputVertexCountOf(shader) > kVerticesPerMap / 2;
    const bool isInHalf = (readsNone || readsBothIds) && !needsWholeReg;
    shader->stageInfoReg = (readsBothIds ? 2 : 1) - isInHalf;
    shader->stageInfoChannel = isInHalf ? NUR_CHANNEL_Z : NUR_CHANNEL_X;
    return shader->stageInfoReg + 1;
}

uint32_t reserveStageRegs(TZC_RA_CONTEXT* ctx) {
    switch (ctx->shader->kind) {
        case NUR_SHADER_FRAGMENT:
            return reserveFragmentRegs(ctx);
        case NUR_SHADER_TC:
        case NUR_SHADER_TE:
            return reserveTessellationRegs(ctx->shader);
        case NUR_SHADER_GEOMETRY:
            requestGeometryIds(ctx);
            return reserveGeometryRegs(ctx->shader);
        default:
            return 0;
    }
}

// ---- inputs

TZC_RA_COLOR bothIn(uint32_t reg, uint32_t shift = 0) {
    return {reg, shift, reg, shift};
}

// The second thread's lies in the next register.
TZC_RA_COLOR fromRegister(uint32_t reg, uint32_t shift) {
    return reg < NUR_HWREG_FIRST_SPECIAL ? TZC_RA_COLOR{reg, shift, reg + 1, shift}
                                         : bothIn(reg, shift);
}

TZC_RA_COLOR sampleMaskColor(const NUR_Shader* shader) {
    return fromRegister(shader->specialInputReg, shader->specialInputChannel);
}

void bind(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR color) {
    lr->flags |= TZC_LR_BOUND;
    tzcRA_AssignColor(ctx, lr, needsHigh(ctx, lr) ? color : TZC_RA_COLOR{color.reg, color.shift});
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
        for (NUR_Symbol* id : {vertexId_, vertexIndex_}) {
            if (id) put(id, bothIn(next_, NUR_CHANNEL_X));
        }
        if (instanceId_) put(instanceId_, bothIn(next_, NUR_CHANNEL_Y));
        return next_ + (vertexId_ || vertexIndex_ || instanceId_);
    }

  private:
    void put(NUR_Symbol* input, TZC_RA_COLOR color) {
        ctx_->inputs.pushReserved({input, color});
        if (TZC_RA_LR* lr = tzcRA_GetInputLR(ctx_, input)) {
            lr->stride =
                static_cast<uint8_t>(NUR_Symbol_GetDual16IoRegCount(shader_, ctx_->hw, input));
            bind(ctx_, lr, color);
        }
    }

    void placeNext(NUR_Symbol* input) {
        // Two threads share a register where it has room, and the second one has zw.
        const uint32_t step = NUR_Symbol_GetDual16IoRegCount(shader_, ctx_->hw, input);
        // Inputs beyond the last register fail in the end. Until then, none may look special.
        const uint32_t reg = std::min<uint32_t>(next_, NUR_HWREG_FIRST_SPECIAL - 1);
        put(input, step == 1 ? TZC_RA_COLOR{reg, 0, reg, NUR_CHANNEL_Z} : fromRegister(reg, 0));
        uint32_t count = NUR_Symbol_GetVirRegCount(shader_, input);
        for (const uint32_t id : idsOf(shader_->attributes)) {
            const NUR_Symbol* other = symbolAt(shader_, id);
            if (areAliases(input, other) && isRegisterInput(other) && needsPlace(ctx_, other)) {
                count = std::max(count, NUR_Symbol_GetVirRegCount(shader_, other));
            }
        }
        next_ += step * count;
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

    void place(NUR_Symbol* input) {
        TZC_RA_COLOR color;
        if (!needsPlace(ctx_, input)) {
            ctx_->inputs.pushReserved({input, {}});
        } else if (NUR_Symbol** late = latePlaceOf(input)) {
            *late = input;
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

    // Whether the vertex shader reads ids and no attribute. Without TZC_HW_VS_COUNT_IDS the chip
    // fetches one all the same, and the ids come behind its register.
    bool isOnlyIds() {
        return std::ranges::none_of(idsOf(shader_->attributes), [this](uint32_t id) {
            const NUR_Symbol* input = symbolAt(shader_, id);
            return isRegisterInput(input) && !latePlaceOf(input) && needsPlace(ctx_, input);
        });
    }

    TZC_RA_CONTEXT* ctx_;
    NUR_Shader* shader_;
    uint32_t next_;
    NUR_Symbol* pointCoord_ = nullptr;
    NUR_Symbol* primitiveId_ = nullptr;
    NUR_Symbol* vertexId_ = nullptr;
    NUR_Symbol* vertexIndex_ = nullptr;
    NUR_Symbol* instanceId_ = nullptr;
};

// ---- outputs

// None for an output that may lie anywhere.
TZC_RA_COLOR fixedOutputColor(const NUR_Shader* shader, const NUR_Symbol* output) {
    if (shader->kind != NUR_SHADER_FRAGMENT) return {};
    switch (output->nameId) {
        case NUR_NAME_GL_FRAG_DEPTH:
            return fromRegister(0, NUR_CHANNEL_Z);
        case NUR_NAME_PS_OUT_LAYER:
            return fromRegister(0, NUR_CHANNEL_W);
        case NUR_NAME_GL_SAMPLE_MASK:
            return sampleMaskColor(shader);
        case NUR_NAME_SUBSAMPLE_DEPTH:
            return bothIn(NUR_HWREG_MS_DEPTH);
        default:
            return {};
    }
}

void bindOutputs(TZC_RA_CONTEXT* ctx) {
    for (const uint32_t id : idsOf(ctx->shader->outputs)) {
        const NUR_Symbol* output = symbolAt(ctx->shader, id);
        const TZC_RA_COLOR color = fixedOutputColor(ctx->shader, output);
        if (!color.isValid() || output->flags & NUR_SYMFLAG_UNUSED) continue;
        for (const TZC_DU_DEF* def : defsOfReg(ctx->du, firstRegOf(output))) {
            TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
            if (!lr->color.isValid()) bind(ctx, lr, color);
        }
    }
}

// Keeps `count` registers from all ranges. Returns the first of them.
uint32_t setAside(TZC_RA_CONTEXT* ctx, uint32_t* next, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        tzcRA_MarkRegUsed(ctx, TZC_RA_GENERAL, *next + i, NUR_ENABLE_XYZW);
    }
    return std::exchange(*next, *next + count);
}

// Gives each output that has no place a row of registers from `next` on: put(range, register),
// which binds or spills the range. Returns the register behind them. In dual-16 mode nobody asks
// for this.
template <class Put>
uint32_t lineUpOutputs(TZC_RA_CONTEXT* ctx, uint32_t next, Put put) {
    constexpr uint32_t kWritten = TZC_LR_OUTPUT | TZC_LR_DEFINED;
    for (const uint32_t id : idsOf(ctx->shader->outputs)) {
        const NUR_Symbol* output = symbolAt(ctx->shader, id);
        const uint32_t first = firstRegOf(output);
        const uint32_t count = NUR_Symbol_GetVirRegCount(ctx->shader, output);
        uint32_t row = NUR_NONE;
        for (uint32_t reg = first; reg < first + count; ++reg) {
            for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
                TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
                const bool hasPlace = lr->flags & TZC_LR_OF_ATTEMPT;
                if (hasPlace || (lr->flags & kWritten) != kWritten) continue;
                // The members of an array of structs are outputs each, and one range together.
                const bool isShared =
                    lr->firstReg < first || lr->firstReg + lr->regCount > first + count;
                if (isShared) {
                    put(lr, std::exchange(next, next + lr->regCount));
                } else {
                    if (row == NUR_NONE) row = std::exchange(next, next + count);
                    put(lr, row + lr->firstReg - first);
                }
            }
        }
    }
    return next;
}

// Gives outputs registers of their own from the start: an EMIT0 reads them while all else goes on,
// and a fragment's colours must lie in low registers.
void reserveOutputRegs(TZC_RA_CONTEXT* ctx, uint32_t* next) {
    const uint32_t end =
        lineUpOutputs(ctx, *next, [ctx](TZC_RA_LR* lr, uint32_t reg) { bind(ctx, lr, {reg}); });
    setAside(ctx, next, end - *next);
}

// Lets outputs wait in memory until the shader ends. Then the registers of the inputs and those of
// the spill code are free for them.
void spillOutputs(TZC_RA_CONTEXT* ctx, uint32_t* next) {
    const uint32_t first = ctx->usage[TZC_RA_GENERAL].firstReg;
    const uint32_t end = lineUpOutputs(ctx, first, [ctx](TZC_RA_LR* lr, uint32_t reg) {
        lr->finalReg = reg;
        tzcRA_AssignColor(ctx, lr, {});
    });
    // They may take the reserve for spill code too, which begins at `next`.
    const uint32_t endOfReserve = std::max(*next + ctx->reserve, end);
    *next = endOfReserve - ctx->reserve;
}

// What a geometry stage emits need not reach its end.
const TZC_RA_LR* emittedRange(const TZC_RA_CONTEXT* ctx, uint32_t reg) {
    for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
        const TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
        if (lr->flags & TZC_LR_OUTPUT) return lr;
    }
    return nullptr;
}

void writeOutputColors(TZC_RA_CONTEXT* ctx, NUR_Symbol* output) {
    const TZC_RA_COLOR fixed = fixedOutputColor(ctx->shader, output);
    if (fixed.isValid()) tzcRA_WriteSymbolColor(ctx, output, fixed);
    forEachOutputReg(ctx, OUTPUT_USAGE_INST, output, [&](uint32_t reg, const TZC_RA_LR* lr) {
        if (!lr && ctx->shader->kind == NUR_SHADER_GEOMETRY) lr = emittedRange(ctx, reg);
        const TZC_RA_COLOR color = isSpilled(lr) ? TZC_RA_COLOR{lr->finalReg + reg - lr->firstReg}
                                   : lr          ? colorAt(lr, reg - lr->firstReg)
                                                 : fixed;
        NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        if (symbol && (lr || fixed.isValid())) tzcRA_WriteSymbolColor(ctx, symbol, color);
    });
}

}  // namespace

bool tzcRA_UsesPositionOrDepth(const NUR_Shader* shader) {
    for (const uint32_t name : {NUR_NAME_GL_POSITION, NUR_NAME_GL_POSITION_W,
                                NUR_NAME_GL_IN_GL_POSITION, NUR_NAME_GL_LAYER}) {
        if (findUsed(shader, shader->attributes, name)) return true;
    }
    return findUsed(shader, shader->outputs, NUR_NAME_GL_FRAG_DEPTH) ||
           findUsed(shader, shader->outputs, NUR_NAME_PS_OUT_LAYER);
}

bool tzcRA_GetFixedInputSlot(const NUR_Shader* shader, const NUR_Symbol* input,
                             TZC_RA_COLOR* outColor) {
    const auto in = [&](uint32_t kind, uint32_t reg, uint32_t channel) {
        if (shader->kind == kind) *outColor = {reg, channel};
    };
    // In a geometry stage that restarts strips, the chip gives the id one channel further on.
    const uint32_t firstId =
        shader->flags & NUR_SHADERFLAG_RESTARTS_STRIPS ? NUR_CHANNEL_W : NUR_CHANNEL_Z;
    *outColor = {};
    switch (input->nameId) {
        case NUR_NAME_GL_POSITION:
            *outColor = fromRegister(0, 0);
            break;
        // Bits of a special register: r0 only says that they take up none of the others.
        case NUR_NAME_GL_FRONT_FACING:
        case NUR_NAME_GL_HELPER_INVOCATION:
            *outColor = fromRegister(0, 0);
            break;
        case NUR_NAME_GL_VERTEX_ID:
        case NUR_NAME_GL_VERTEX_INDEX:
            *outColor = bothIn(NUR_HWREG_VERTEX_ID);
            break;
        case NUR_NAME_GL_INSTANCE_ID:
            *outColor = bothIn(NUR_HWREG_INSTANCE_ID);
            break;
        case NUR_NAME_GL_SAMPLE_ID:
            *outColor = bothIn(NUR_HWREG_SAMPLE_ID);
            break;
        case NUR_NAME_GL_SAMPLE_MASK_IN:
            *outColor = bothIn(NUR_HWREG_SAMPLE_MASK_IN);
            break;
        case NUR_NAME_GL_SAMPLE_POSITION:
            *outColor = bothIn(NUR_HWREG_SAMPLE_POS);
            break;
        // Legacy shaders have these two as inputs and outputs at once.
        case NUR_NAME_SUBSAMPLE_DEPTH:
            *outColor = bothIn(NUR_HWREG_MS_DEPTH);
            break;
        case NUR_NAME_GL_SAMPLE_MASK:
            *outColor = sampleMaskColor(shader);
            break;
        case NUR_NAME_GL_PRIMITIVE_ID:
            in(NUR_SHADER_TC, 0, NUR_CHANNEL_Z);
            break;
        case NUR_NAME_GL_TESS_COORD:
            in(NUR_SHADER_TE, 0, NUR_CHANNEL_X);
            break;
        case NUR_NAME_GL_INVOCATION_ID:
            in(NUR_SHADER_TC, 0, NUR_CHANNEL_Y);
            in(NUR_SHADER_GEOMETRY, 0, firstId);
            break;
        case NUR_NAME_GL_PRIMITIVE_IDIN:
            in(NUR_SHADER_GEOMETRY, 0, firstId);
            if (shader->flags & NUR_SHADERFLAG_READS_INVOCATION_ID) {
                in(NUR_SHADER_GEOMETRY, 1, NUR_CHANNEL_X);
            }
            break;
        default:
            break;
    }
    return outColor->isValid();
}

bool tzcRA_IsFragColorOutOfReach(const TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kTargetRegs = 64;  // a render target has six bits for its register
    if (ctx->shader->kind != NUR_SHADER_FRAGMENT ||
        ctx->usage[TZC_RA_GENERAL].highestReg < kTargetRegs) {
        return false;
    }
    return std::ranges::any_of(ctx->ranges, [ctx](const TZC_RA_LR& lr) {
        if ((lr.flags & (TZC_LR_OUTPUT | TZC_LR_BOUND)) != TZC_LR_OUTPUT) return false;
        bool isHigh = false;
        if (lr.color.isValid())
            forEachPlace(ctx, &lr, [&](uint32_t reg, uint32_t) { isHigh |= reg >= kTargetRegs; });
        return isHigh;
    });
}

TZC_ERR tzcRA_ColorAttributes(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    if (traces(ctx, TZC_RA_TRACE_COLORS)) say(ctx->dumper, "\nAssign color for attributes\n");
    ctx->inputs.clear();
    TZC_TRY(ctx->inputs.reserve(shader->attributes.count));
    TZC_RA_HW_USAGE& usage = ctx->usage[TZC_RA_GENERAL];
    usage.firstReg = reserveStageRegs(ctx);
    uint32_t next = InputPlacer(ctx, usage.firstReg).run();
    bindOutputs(ctx);

    if (hasAttributeMemory(shader)) ctx->attributeReg = setAside(ctx, &next, 1);
    const NUR_Symbol* samplePos = findUsed(shader, shader->attributes, NUR_NAME_GL_SAMPLE_POSITION);
    if (samplePos && tzcRA_GetInputLR(ctx, samplePos) && !ctx->has(TZC_HW_SPECIAL_REG_SWIZZLE)) {
        ctx->samplePosReg = setAside(ctx, &next, shader->dual16Mode ? 2 : 1);
    }
    // These outputs take no part in the scan.
    if (ctx->setsOutputsAside && shader->kind != NUR_SHADER_GEOMETRY) {
        spillOutputs(ctx, &next);
    } else if (ctx->setsOutputsAside || ctx->placesFragColorsFirst) {
        reserveOutputRegs(ctx, &next);
    }
    usage.highestReg = std::max(next, 1u) - 1;
    const bool fits = next <= tzcRA_GetRegBudget(ctx);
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
