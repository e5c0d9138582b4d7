// The numbers of the chip's states that run shaders. Those that end in "V2" are for chips with
// TZC_HW_INST_STATES_V2 or TZC_HW_VARYING_STATES_V2; if there is one of the same name without it,
// they take its place. The units are called VS (vertex), HS and DS (tessellation control and
// evaluation), GS (geometry) and PS (fragment).
//
// "START" is where the code begins and "END" the last instruction of the main function. Some chips
// take a "LIMIT" instead, the one behind it, or START and END as one "RANGE". "LAST_INST" is the
// last instruction of all functions. "SMALL" states are for chips with a small area for code.
#pragma once

#include <cstdint>

enum HwState : uint32_t {
    // all stages
    STATE_CONTROL = 0x218,
    STATE_CONTROL_V2 = 0x5580,
    STATE_CODE_SOURCE = 0x21A,
    STATE_CODE_FLUSH_V2 = 0x22C,
    STATE_FEEDBACK_COUNT = 0x7040,
    STATE_FEEDBACK_ENTRIES = 0x7200,

    STATE_VS_SMALL_LIMIT = 0x200,
    STATE_VS_INPUTS = 0x202,
    STATE_VS_TEMPS = 0x203,
    STATE_VS_OUTPUT_MAP = 0x204,
    STATE_VS_SMALL_START = 0x20E,
    STATE_VS_RANGE = 0x217,
    STATE_VS_CONST_BASE = 0x219,
    STATE_VS_CODE_ADDRESS = 0x21B,
    STATE_VS_OUTPUTS = 0x21C,
    STATE_VS_START = 0x21D,
    STATE_VS_END = 0x21E,
    STATE_VS_LAST_INST = 0x224,
    STATE_VS_BUFFER = 0x228,
    STATE_VS_SAMPLER_BASE = 0x22A,
    STATE_VS_LIMIT_V2 = 0x22F,
    STATE_VS_OUTPUT_MAP_V2 = 0x238,
    STATE_VS_LAST_INST_V2 = 0x5581,
    STATE_VS_BUFFER_COUNT = 0x5582,

    STATE_HS_START = 0x5280,
    STATE_HS_LIMIT = 0x5281,
    STATE_HS_CODE_ADDRESS = 0x5282,
    STATE_HS_LAST_INST = 0x5284,
    STATE_HS_CONFIG = 0x5285,
    STATE_HS_BUFFER = 0x5286,
    STATE_HS_OUTPUTS = 0x5287,
    STATE_HS_OUTPUT_MAP = 0x5288,
    STATE_HS_GROUP_SLOTS = 0x5290,
    STATE_HS_CONST_BASE = 0x5291,
    STATE_HS_SAMPLER_BASE = 0x5293,

    STATE_TESSELLATOR = 0x52C0,

    STATE_DS_START = 0x52C1,
    STATE_DS_LIMIT = 0x52C2,
    STATE_DS_CODE_ADDRESS = 0x52C3,
    STATE_DS_LAST_INST = 0x52C5,
    STATE_DS_CONFIG = 0x52C6,
    STATE_DS_BUFFER = 0x52C7,
    STATE_DS_OUTPUTS = 0x52C8,
    STATE_DS_CONST_BASE = 0x52C9,
    STATE_DS_SAMPLER_BASE = 0x52CB,
    STATE_DS_BUFFER_COUNT = 0x52CD,
    STATE_DS_OUTPUT_MAP = 0x52D0,

    STATE_GS_CONFIG = 0x440,
    STATE_GS_PRIMITIVE = 0x441,
    STATE_GS_INVOCATIONS = 0x442,
    STATE_GS_START = 0x443,
    STATE_GS_LIMIT = 0x444,
    STATE_GS_CODE_ADDRESS = 0x445,
    STATE_GS_LAST_INST = 0x447,
    STATE_GS_OUTPUT_MAP = 0x448,
    STATE_GS_BUFFER = 0x450,
    STATE_GS_OUTPUTS = 0x451,
    STATE_GS_GROUP_SIZE = 0x452,
    STATE_GS_CONST_BASE = 0x453,
    STATE_GS_SAMPLER_BASE = 0x455,

    // between the rasterizer and the fragment stage
    STATE_VARYING_KINDS = 0x290,
    STATE_VARYING_SIZES_V2 = 0x2A4,
    STATE_SPECIAL_INPUTS = 0x380,
    STATE_VARYING_SIZES = 0xE08,
    STATE_VARYING_INTERPOLATION_0 = 0xE0A,
    STATE_VARYING_INTERPOLATION_1 = 0xE0B,
    STATE_VARYING_SIZES_HIGH = 0xE0D,
    STATE_VARYING_INTERPOLATION_2 = 0xE0E,
    STATE_VARYING_INTERPOLATION_3 = 0xE15,
    STATE_VARYING_TYPES_V2 = 0xE30,

    STATE_PS_START = 0x21F,
    STATE_PS_END = 0x220,
    STATE_PS_SMALL_LIMIT = 0x400,
    STATE_PS_TARGETS = 0x401,
    STATE_PS_SMALL_START = 0x406,
    STATE_PS_RANGE = 0x407,
    STATE_PS_CONST_BASE = 0x409,
    STATE_PS_CODE_ADDRESS = 0x40A,
    STATE_PS_TARGETS_4_TO_7 = 0x40B,
    STATE_PS_TARGETS_8_TO_11 = 0x432,
    STATE_PS_TARGETS_12_TO_15 = 0x433,
    STATE_PS_HIGH_TARGETS = 0x40D,
    STATE_PS_HIGH_TARGETS_4_TO_7 = 0x40E,
    STATE_PS_INTEGER_INPUTS = 0x410,
    STATE_PS_LAST_INST = 0x413,
    STATE_PS_SAMPLER_BASE = 0x416,
    STATE_PS_INPUT_SIZES_V2 = 0x420,
    STATE_PS_LIMIT_V2 = 0x424,
    STATE_PS_LAST_INST_V2 = 0x425,
    STATE_COMPUTE_GROUPS = 0x427,
};

namespace tzc {

// `count` bits of a value, from bit `shift` of a state on.
constexpr uint32_t field(uint32_t value, uint32_t shift, uint32_t count) {
    return (value & ((1u << count) - 1)) << shift;
}

}  // namespace tzc
