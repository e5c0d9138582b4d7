// Lets the code name packed variables. Where `float fog` and `vec2 uv` have become `vec3 fog+uv`:
//
//     ADD  fog.x, uv.x, uv.y        ADD  fog+uv.x, fog+uv.y, fog+uv.z
//     MOV  uv.xy, a.xy              MOV  fog+uv.yz, a.xxyy
#include "lower/operands.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/vectorize/io_places.h"

namespace tzc {
namespace {

// What stands for a member or for one of its registers, and at which channel the member begins
// there. Null for any other symbol.
NUR_Symbol* TZC_VEC_FindPackedSymbol(const Packing& packing, const NUR_Symbol* symbol,
                                     uint32_t* outChannel) {
    const NUR_Symbol* member =
        symbol && symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : symbol;
    const TZC_VEC_IO_PACKED* place = packing.find(member);
    if (!place) return nullptr;
    *outChannel = place->channel;
    if (symbol == member && !place->regOffset) return place->variable;
    const uint32_t offset = place->regOffset + firstRegOf(symbol) - firstRegOf(member);
    return NUR_Shader_FindVirRegSymbol(shaderOf(member), place->variable->firstVirReg + offset);
}

void rewriteIndex(NUR_Shader* shader, const Packing& packing, NUR_Operand* operand) {
    if (!namesSymbol(operand->kind) || !isIndexedByRegister(operand)) return;
    uint32_t channel;
    if (const NUR_Symbol* index =
            TZC_VEC_FindPackedSymbol(packing, symbolAt(shader, indexSymbolId(operand)), &channel)) {
        NUR_Operand_SetRelIndexing(operand, index->id);
        operand->indexMode += channel;  // NUR_INDEX_X to NUR_INDEX_W follow one another
    }
}

void rewriteSource(const Packing& packing, NUR_Operand* source) {
    uint32_t first;
    NUR_Symbol* packed = source->kind == NUR_OPND_SYMBOL
                             ? TZC_VEC_FindPackedSymbol(packing, source->symbol, &first)
                             : nullptr;
    if (!packed) return;
    source->symbol = packed;
    // Lanes that nobody reads may name channels behind the member's own, and so come to lie past w.
    for (uint32_t lane = 0; lane < NUR_CHANNEL_COUNT; ++lane) {
        const uint32_t channel =
            std::min<uint32_t>(first + nurSwizzleChannel(source->swizzle, lane), NUR_CHANNEL_W);
        source->swizzle = nurSwizzleSetChannel(source->swizzle, lane, channel);
    }
}

// The channel `first` gets what x has got so far, the next one what y has got, and so on.
uint32_t movedUp(uint32_t swizzle, uint32_t first) {
    return NUR_Swizzle_SwizzleWShiftEnable(swizzle, 1u << first);
}

// Whether the source has a lane for each channel that the instruction writes.
bool followsDest(const NUR_Inst* inst, uint32_t source) {
    // An ATTR_ST that comes from a legacy shader has two sources, the value first.
    if (inst->opcode == NUR_OP_ATTR_ST && !isDefined(inst->src[2])) return source == 0;
    return NUR_Inst_IsComponentwise(inst) ||
           nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), source) ||
           (inst->opcode == NUR_OP_STARR && source == 1);
}

// Whether the instruction could as well write other channels.
bool writesAnyChannels(const NUR_Inst* inst) {
    return NUR_Inst_IsComponentwise(inst) || inst->opcode == NUR_OP_STARR ||
           inst->opcode == NUR_OP_ATTR_LD ||
           (writesMemory(inst->opcode) && !readsMemory(inst->opcode));
}

TZC_ERR rewriteDest(const Packing& packing, NUR_Inst* inst) {
    uint32_t first;
    NUR_Operand* dest = inst->dest;
    NUR_Symbol* packed = dest && dest->kind == NUR_OPND_SYMBOL
                             ? TZC_VEC_FindPackedSymbol(packing, dest->symbol, &first)
                             : nullptr;
    if (!packed) return TZC_OK;
    NUR_Operand moved = *dest;
    moved.symbol = packed;
    moved.swizzle = dest->swizzle << first & NUR_ENABLE_XYZW;
    if (first && !writesAnyChannels(inst)) {
        // It still writes the member, and a MOV takes the result over. The walk that has led here
        // does not visit that MOV.
        const Value result = dest;
        moved.modifier = moved.rounding = 0;
        Emitter code = Emitter::after(inst);
        code.into(&moved).mov(result.withSwizzle(movedUp(result.operand().swizzle, first)));
        return code.finish();
    }
    *dest = moved;
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        if (followsDest(inst, i) && (namesSymbol(source->kind) || source->kind == NUR_OPND_CONST)) {
            source->swizzle = movedUp(source->swizzle, first);
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR rewriteCode(NUR_Shader* shader, const Packing& packing) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        forEachOperand(inst, [&](NUR_Operand* operand) { rewriteIndex(shader, packing, operand); });
        forEachSource(inst, [&](NUR_Operand* source) { rewriteSource(packing, source); });
        TZC_TRY(rewriteDest(packing, inst));
    }
    return TZC_OK;
}

}  // namespace tzc
