// Which constant registers are free, and what a uniform knows of the place that it gets.
#include <algorithm>

#include "codegen/uniforms/allocator.h"
#include "nur/type/table.h"

using namespace tzc;

// ---- the map of the constant registers

static void _tzcUA_MarkChannels(TZC_UA_CONST_REG_MAP* map, uint32_t first, uint32_t count,
                                uint32_t mask) {
    // Each byte of `taken` stands for a register and each of its low bits for a channel. Bits are
    // only added here, so marking channels twice does no harm.
    for (uint8_t& taken : std::span(map->taken + first, count)) taken |= mask;
}

static bool _tzcUA_AreChannelsFree(const TZC_UA_CONST_REG_MAP* map, uint32_t first, uint32_t count,
                                   uint32_t mask) {
    return std::none_of(map->taken + first, map->taken + first + count,
                        [mask](uint8_t taken) { return taken & mask; });
}

// Registers that all stages share begin where those of the vertex stage do.
void _tzcUA_InitUnifiedConstRegMap(const TZC_HW_CONFIG* hw, TZC_UA_CONST_REG_MAP* map) {
    *map = {.regCount = std::min(hw->caps.constRegCount, TZC_UA_CONST_REG_MAP::kMaxRegCount),
            .base = hw->caps.stageConstStateBase[TZC_PEP_STAGE_VERTEX]};
}

void _tzcUA_InitConstRegMap(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                            TZC_UA_CONST_REG_MAP* map) {
    // Fills in the register count and the vertex base. The base is then replaced, so this call has
    // to come first.
    _tzcUA_InitUnifiedConstRegMap(hw, map);
    const uint32_t stage = constantStageOf(shader, hw);
    map->base = stage < kUniformStageCount ? hw->caps.stageConstStateBase[stage] : 0;
}

// Doesn't look whether the channels are free, as _tzcUA_FindFreeSlot() does before it marks them.
// Two channels from channel 1 give the mask 0b11 << 1, which is 0b0110.
void tzc::takeSlot(TZC_UA_CONST_REG_MAP* map, const ConstSlot& slot, uint32_t channelCount,
                   uint32_t regCount) {
    _tzcUA_MarkChannels(map, slot.reg, regCount, ((1u << channelCount) - 1) << slot.firstChannel);
}

// Takes the first fit, by register and then by channel, with the same channels free in all
// `regCount` registers in a row. The slot is already marked on return, and `outSlot` is left alone
// on failure. `channelCount` may not exceed NUR_CHANNEL_COUNT, or `lastStart` wraps.
TZC_ERR _tzcUA_FindFreeSlot(TZC_UA_CONST_REG_MAP* map, uint32_t channelCount, uint32_t regCount,
                            bool startsAtX, ConstSlot* outSlot) {
    const uint32_t lastStart = startsAtX ? 0 : NUR_CHANNEL_COUNT - channelCount;
    // The sum has 64 bits so that a huge `regCount` cannot wrap and seem to fit.
    for (uint32_t reg = 0; uint64_t{reg} + regCount <= map->regCount; ++reg) {
        for (uint32_t channel = 0; channel <= lastStart; ++channel) {
            const uint32_t mask = ((1u << channelCount) - 1) << channel;
            if (!_tzcUA_AreChannelsFree(map, reg, regCount, mask)) continue;
            _tzcUA_MarkChannels(map, reg, regCount, mask);
            *outSlot = {reg, channel, NUR_Enable_2_Swizzle(mask)};
            return TZC_OK;
        }
    }
    return kNoConstantSpace;
}

// ---- the place of a uniform

void tzc::setPlace(const TZC_UA_CONST_REG_MAP& map, NUR_Uniform* uniform, const ConstSlot& slot) {
    uniform->hwReg = static_cast<int32_t>(slot.reg);
    uniform->swizzle = slot.swizzle;
    // Register 7, channel 2 with a base of 0 gives 4 * (0 + 4 * 7 + 2), or byte 120.
    uniform->address =
        kChannelBytes * (map.base + NUR_CHANNEL_COUNT * slot.reg + slot.firstChannel);
}

void tzc::copyPlace(NUR_Uniform* to, const NUR_Uniform* from) {
    to->hwReg = from->hwReg;
    to->swizzle = from->swizzle;
    to->address = from->address;
}

void tzc::clearPlaces(NUR_Shader* shader) {
    // Placing a sampler only ever sets this, so a new round has to start from 0.
    shader->isSamplerRemapped = 0;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        const NUR_Symbol* symbol = uniformAt(shader, position);
        if (!symbol) continue;
        symbol->uniform->hwReg = symbol->uniform->hwRegHigh = -1;
        symbol->uniform->swizzle = 0;
        symbol->uniform->address = UINT32_MAX;
    }
}
