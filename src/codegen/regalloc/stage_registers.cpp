// The registers that the chip fills for the stage itself, in front of all inputs:
//
//     fragment      r0, its position; in dual-16 code r1 is that of the second thread
//     control       r0, with the invocation's id in y and the primitive's in z; from r1 on the maps
//                   of vertices (stages.h)
//     evaluation    r0, the place in the patch; from r1 on the maps
//     geometry      r0 and perhaps r1, with the ids that are asked for, and behind them the map
//     any other     none
#include "codegen/regalloc/places.h"
#include "codegen/regalloc/stages.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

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

}  // namespace

bool tzcRA_UsesPositionOrDepth(const NUR_Shader* shader) {
    for (const uint32_t name : {NUR_NAME_GL_POSITION, NUR_NAME_GL_POSITION_W,
                                NUR_NAME_GL_IN_GL_POSITION, NUR_NAME_GL_LAYER}) {
        if (findUsed(shader, shader->attributes, name)) return true;
    }
    return findUsed(shader, shader->outputs, NUR_NAME_GL_FRAG_DEPTH) ||
           findUsed(shader, shader->outputs, NUR_NAME_PS_OUT_LAYER);
}

uint32_t ra::reserveStageRegs(TZC_RA_CONTEXT* ctx) {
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

bool ra::isLastRegisterContested(const TZC_RA_CONTEXT* ctx) {
    const NUR_Shader* shader = ctx->shader;
    return ctx->hasSubsampleDepth && shader->specialInputReg == NUR_HWREG_MS_DEPTH &&
           findUsed(shader, shader->outputs, NUR_NAME_GL_SAMPLE_MASK);
}
