// The states of a fragment stage: how each component that it reads is interpolated, and which
// registers hold its colours.
#include <functional>

#include "link/states/context.h"
#include "link/states/values.h"

using namespace tzc;

namespace {

// Turns the input and output tables of a compiled fragment stage into chip states, and into hints
// for the driver. The inputs are first gathered, in register order, into one Varyings record, from
// which both the hints and the varying states are derived. Colours take a shorter way, from the
// output table straight to the target registers. Constants, code and spill memory are left to
// helpers that take the same record and context. Some hints are read again by later steps, so the
// order of the calls matters. A failure does not end the run: the context keeps it, and later
// state writes do nothing.
constexpr uint32_t kMaxVaryings = 32;
// Room for 32 slots of four channels, 128 components, so no mix of sizes can overrun the array.
constexpr uint32_t kMaxComponents = 4 * kMaxVaryings;
constexpr uint32_t kMaxTargets = 8;

// How chips without TZC_HW_VARYING_STATES_V2 are told to interpolate.
enum Interpolation : uint8_t {
    // The numbers go into the states as they are, two bits for each component, so neither their
    // order nor their count can change freely.
    kSmooth,
    kFlat,
    kPointS,
    kPointT
};
// And those with it: by what kind of value it is, and where in the pixel it is taken.
enum ComponentType : uint8_t {
    // These are chip values too: they fill the lower two bits of a component's four, below its
    // Sampling.
    kPerspective,
    kLinear,
    kConstant,
    kConstant16
};
// Fills the upper two bits of a component's four in the V2 states.
enum Sampling : uint8_t {
    kAtCenter,
    kAtCentroid,
    kAtSample
};

// The defaults are all 0, so components that no input fills are packed as zero bits.
struct Component {
    Interpolation interpolation = kSmooth;
    ComponentType type = kPerspective;
    Sampling sampling = kAtCenter;
    bool isInteger = false;
};

// The inputs that take a slot, in the order of their registers. Components are counted through.
struct Varyings {
    uint32_t count = 0;
    // Also the index at which the next component goes. After inputs of 3 and 2 components it is 5.
    uint32_t componentCount = 0;
    uint8_t sizes[kMaxVaryings] = {};
    Component components[kMaxComponents];
    uint32_t allFlags = 0;  // TZC_IO_CHANNEL_FLAG of any
    // Stays kUnassigned when no input takes a slot; noteCode() compares it with register 2.
    uint32_t lowestRegister = kUnassigned;
    // The special input with the highest register, as the inputs are visited in that order; null
    // when there is none. It points into the stage's own table.
    const TZC_IO_REG_MAPPING* lastSpecial = nullptr;
};

// The state number `index` of those that hold `bits` bits of each value; bitsOf(value) gives them.
template <class Value, class BitsOf = std::identity>
uint32_t packed(const Value* values, uint32_t bits, uint32_t index, BitsOf bitsOf = {}) {
    // With 2 bits a state holds 16 values, so index 1 covers values 16 to 31, the first of them in
    // the lowest bits. The array must reach to the end of the last state asked for, as nothing
    // here checks its length.
    const uint32_t perState = 32 / bits;
    uint32_t state = 0;
    for (uint32_t i = 0; i < perState; ++i) {
        state |= field(std::invoke(bitsOf, values[index * perState + i]), i * bits, bits);
    }
    return state;
}

// Inputs with one of these usages take no varying slot. They are left out of the count, the sizes
// and the components, and only the last of them is remembered.
bool isSpecial(const TZC_IO_MAPPING_TABLE& table, uint32_t index) {
    constexpr TZC_IO_USAGE kUsages[] = {TZC_IO_USAGE_POSITION,    TZC_IO_USAGE_ISFRONTFACE,
                                        TZC_IO_USAGE_HELPERPIXEL, TZC_IO_USAGE_SAMPLEINDEX,
                                        TZC_IO_USAGE_SAMPLEMASK,  TZC_IO_USAGE_SAMPLEPOS,
                                        TZC_IO_USAGE_SAMPLEDEPTH};
    return std::ranges::any_of(kUsages,
                               [&](TZC_IO_USAGE usage) { return carries(table, index, usage); });
}

// Integers are tested before the flat flag, since only they can become kConstant16: in a dual16
// stage, when the value has no high half. Other flat values are kConstant, and the perspective
// flag decides only for what is left.
ComponentType typeOf(const Sep& sep, uint32_t flags) {
    if (flags & TZC_IO_CHANNEL_INTEGER) {
        const bool isShort =
            hintOf(sep, TZC_HINT_executeOnDual16) && !(flags & TZC_IO_CHANNEL_HAS_HIGH_HALF);
        return isShort ? kConstant16 : kConstant;
    }
    if (flags & TZC_IO_CHANNEL_FLAT) return kConstant;
    return flags & TZC_IO_CHANNEL_PERSPECTIVE ? kPerspective : kLinear;
}

// Sampling by sample wins over centroid, and a stage that runs for each sample takes all its
// components there, whatever their own flags say.
Sampling samplingOf(const Sep& sep, uint32_t flags) {
    if (hintOf(sep, TZC_HINT_executeOnSampleFreq) || flags & TZC_IO_CHANNEL_SAMPLE)
        return kAtSample;
    return flags & TZC_IO_CHANNEL_CENTROID ? kAtCentroid : kAtCenter;
}

// Appends channel `c` of the input as the next component. The caller keeps the number of slots
// within kMaxVaryings, which is what bounds the index.
void addComponent(const Sep& sep, const TZC_IO_REG_MAPPING& input, uint32_t c, Varyings* varyings) {
    const uint32_t flags = input.ioChannelMapping[c].flags;
    Component& component = varyings->components[varyings->componentCount++];
    // Flat comes first, so a flat point coordinate is not replaced by the chip.
    if (flags & TZC_IO_CHANNEL_FLAT) {
        component.interpolation = kFlat;
    } else if (input.ioChannelMapping[c].ioUsage == TZC_IO_USAGE_POINTCOORD) {
        // Channel x gives S and y gives T.
        component.interpolation = c % 2 ? kPointT : kPointS;
    }
    component.type = typeOf(sep, flags);
    component.sampling = samplingOf(sep, flags);
    component.isInteger = flags & TZC_IO_CHANNEL_INTEGER;
    varyings->allFlags |= flags;
}

// Takes the next slot for the table entry `index`. Calls must come in register order, because
// slots and components are numbered as they arrive.
void addVarying(StateContext& context, const Sep& sep, uint32_t index, Varyings* varyings) {
    const TZC_IO_MAPPING_TABLE& table = sep.inputMapping.perVertex;
    const TZC_IO_REG_MAPPING& input = table.ioRegMappings[index];
    ztHINTS& hints = *context.hints;
    // Taken before the components are added, so the hints below name the first one of this input.
    // Behind inputs of 4 and 3 components, a point coordinate is noted at 7.
    const uint32_t first = varyings->componentCount;
    if (carries(table, index, TZC_IO_USAGE_POINTCOORD)) hints.psPointCoordComp = first;
    if (carries(table, index, TZC_IO_USAGE_RENDERTARGETARRAYINDEX)) hints.psRtIndexComp = first;
    if (carries(table, index, TZC_IO_USAGE_PRIMITIVEID)) hints.psPrimIdComp = first;
    hints.psHighHalfInputs += (firstChannelOf(input).flags & TZC_IO_CHANNEL_HAS_HIGH_HALF) != 0;
    varyings->lowestRegister = std::min(varyings->lowestRegister, firstChannelOf(input).hwRegNo);

    uint32_t size = tzcHSP_GetIoComponentCount(input, table.reserved);
    if (context.has(TZC_HW_PS_INPUT_SLOT_STATES)) {
        context.set(
            STATE_VARYING_KINDS + varyings->count,
            carries(table, index, TZC_IO_USAGE_TEXCOORD) ? kTexCoordVarying : kPlainVarying);
        size = NUR_CHANNEL_COUNT;  // such a chip has whole slots only
    }
    // The size must be at least 1, as the channel at size - 1 is read below. On chips with whole
    // slots it is 4 even for a scalar, so four components are then appended.
    varyings->sizes[varyings->count++] = size;
    for (uint32_t c = 0; c < size; ++c) addComponent(sep, input, c, varyings);
    // Each varying overwrites this, which leaves the answer for the one in the highest register.
    hints.psLastCentroid = (input.ioChannelMapping[size - 1].flags & TZC_IO_CHANNEL_CENTROID) != 0;
}

Varyings collectVaryings(StateContext& context, const Sep& sep) {
    const TZC_IO_MAPPING_TABLE& table = sep.inputMapping.perVertex;
    ztHINTS& hints = *context.hints;
    // Reset before the loop, as addVarying() sets only those that it meets, and noteCode() later
    // asks whether psRtIndexComp is still unassigned.
    hints.psPointCoordComp = hints.psRtIndexComp = hints.psPrimIdComp = kUnassigned;
    Varyings varyings;
    // The chip's own limit, but never more than the arrays of Varyings can hold.
    const uint32_t most = std::min(context.caps->maxVaryingSlot, kMaxVaryings);
    uint32_t needed = 0;
    for (uint32_t index : tzcLNK_SortIoByRegister(table)) {
        if (isSpecial(table, index)) {
            varyings.lastSpecial = &table.ioRegMappings[index];
        } else if (++needed <= most) {
            // Counting goes on past the limit while adding stops. With 18 varyings and a limit of
            // 16, the first 16 are recorded and the refusal can still name 18.
            addVarying(context, sep, index, &varyings);
        }
    }
    if (needed > most) {
        context.refuse(TZC_ERR_VERTEX_BUFFER_FULL, "varyings of the fragment stage", needed, most);
    }
    return varyings;
}

// Writes the sizes and the interpolation in one of two layouts. States are written whole, also for
// slots that the stage does not use, which read as 0.
void programVaryings(StateContext& context, const Sep& sep, const Varyings& varyings) {
    if (context.has(TZC_HW_VARYING_STATES_V2)) {
        // 4 bits for each size make 8 slots a state, so 32 slots need four. The same words go to
        // two groups of states.
        for (uint32_t i = 0; i < kMaxVaryings / 8; ++i) {
            context.set(STATE_VARYING_SIZES_V2 + i, packed(varyings.sizes, 4, i));
            context.set(STATE_PS_INPUT_SIZES_V2 + i, packed(varyings.sizes, 4, i));
        }
        const auto typeAndSampling = [](const Component& component) {
            // A kConstant component at the centroid is 2 | 1 << 2, which is 6.
            return component.type | component.sampling << 2;
        };
        // 128 components of 4 bits fill 16 states.
        for (uint32_t i = 0; i < kMaxComponents / 8; ++i) {
            context.set(STATE_VARYING_TYPES_V2 + i,
                        packed(varyings.components, 4, i, typeAndSampling));
        }
        return;
    }
    // A state has room for the sizes of 8 slots, or the interpolations of 4.
    const uint32_t slots = context.caps->maxVaryingSlot;
    // 2 bits for each component, so 16 components a state; index 3 covers components 48 to 63.
    const auto interpolations = [&](uint32_t index) {
        return packed(varyings.components, 2, index, &Component::interpolation);
    };
    context.set(STATE_VARYING_SIZES, packed(varyings.sizes, 4, 0));
    if (slots > 8) context.set(STATE_VARYING_SIZES_HIGH, packed(varyings.sizes, 4, 1));
    context.set(STATE_VARYING_INTERPOLATION_0, interpolations(0));
    context.set(STATE_VARYING_INTERPOLATION_1, interpolations(1));
    if (hintOf(sep, TZC_HINT_executeOnDual16)) {
        // One bit for each component, thus 32 components or 8 whole slots a state. A second state
        // is written only on chips with more slots than that.
        for (uint32_t i = 0; i < (slots > 8 ? 2 : 1); ++i)
            context.set(STATE_PS_INTEGER_INPUTS + i,
                        packed(varyings.components, 1, i, &Component::isInteger));
    }
    if (slots > 8) context.set(STATE_VARYING_INTERPOLATION_2, interpolations(2));
    if (slots > 12) context.set(STATE_VARYING_INTERPOLATION_3, interpolations(3));
}

// The colours go to the targets in the order of their indices.
void programTargets(StateContext& context, const TZC_IO_MAPPING_TABLE& outputs) {
    constexpr uint8_t kHasHighHalf = 0x40;
    ztHINTS& hints = *context.hints;
    // Targets without a colour keep this mark. In the register states they hold 0, which looks the
    // same as register 0, so only this hint tells the two apart.
    std::ranges::fill(hints.psRtOutputs, kUnassigned);
    uint8_t registers[kMaxTargets] = {}, highRegisters[kMaxTargets] = {};
    // The chip wants the flag in a stage without outputs too.
    if (!outputs.countOfIoRegMapping) highRegisters[0] = kHasHighHalf;
    // Counts colours only, so a depth between two of them leaves no gap among the targets.
    uint32_t target = 0;
    for (uint32_t index : usedIndicesOf(outputs)) {
        if (!carries(outputs, index, TZC_IO_USAGE_COLOR)) continue;
        // Must come before the arrays are indexed. It also comes before the chip's limit: on a
        // chip with 8 targets a ninth colour is an error, while on one with 4 a fifth is only
        // dropped with a warning.
        if (target == kMaxTargets) return context.fail(TZC_ERR_INVALID_DATA);
        if (target == context.caps->renderTargetCount) {
            TZC_WARN(TZC_ERR_TOO_MANY_OUTPUTS,
                     "the chip's description has a renderTargetCount of %u, and the "
                     "fragment stage writes more colours, which are lost",
                     target);
            break;
        }
        const TZC_IO_CHANNEL_MAPPING& color = firstChannelOf(outputs.ioRegMappings[index]);
        registers[target] = field(color.hwRegNo, 0, 6);
        // The flag is the bit just above the six of the register number: high register 5 with a
        // high half gives 0x45.
        highRegisters[target] = field(color.hwRegNoHigh, 0, 6) |
                                (color.flags & TZC_IO_CHANNEL_HAS_HIGH_HALF ? kHasHighHalf : 0);
        // Maps the target back to the entry of the output table that feeds it.
        hints.psRtOutputs[target++] = index;
    }

    const bool hasMore = context.caps->renderTargetCount > 4;
    // Four targets a state, one byte each, with target 0 lowest: registers 1 and 2 in the first
    // two give 0x0201.
    context.set(STATE_PS_TARGETS, hints.psOutputRegs[0] = packed(registers, 8, 0));
    if (hasMore)
        context.set(STATE_PS_TARGETS_4_TO_7, hints.psOutputRegs[1] = packed(registers, 8, 1));
    context.set(STATE_PS_HIGH_TARGETS, packed(highRegisters, 8, 0));
    if (hasMore) context.set(STATE_PS_HIGH_TARGETS_4_TO_7, packed(highRegisters, 8, 1));
}

// Where the hardware puts the id, the position and the mask of a sample.
enum SampleValuePlace : uint32_t {
    kInLastRegister = 0,
    kInPositionZ = 1,
    kInPositionW = 2,
    kNowhere = kUnassigned
};

// Gives kNowhere when nothing in the stage needs these values, or when the compiler's hints name a
// place that is none of the three.
SampleValuePlace sampleValuePlaceOf(const Sep& sep) {
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    const bool isNeeded = hasUsage(inputs, TZC_IO_USAGE_SAMPLEMASK) ||
                          hasUsage(sep.outputMapping.perVertex, TZC_IO_USAGE_SAMPLEMASK) ||
                          hasUsage(inputs, TZC_IO_USAGE_SAMPLEINDEX) ||
                          hasUsage(inputs, TZC_IO_USAGE_SAMPLEPOS) ||
                          hintOf(sep, TZC_HINT_executeOnSampleFreq);
    if (!isNeeded) return kNowhere;
    const uint32_t reg = hintOf(sep, TZC_HINT_psSpecialInputRegNo);
    const uint32_t channel = hintOf(sep, TZC_HINT_psSpecialInputChannel);
    // A register other than 0 counts only if it is the last one: with 6 temporaries, register 5.
    // Register 0 is where the position lies, so there the channel decides.
    if (reg != 0) return reg == sep.tempRegCount - 1 ? kInLastRegister : kNowhere;
    return channel == NUR_CHANNEL_Z   ? kInPositionZ
           : channel == NUR_CHANNEL_W ? kInPositionW
                                      : kNowhere;
}

// Must run before noteCode(), which reads psSpecialInputCode.
void noteInputs(ztHINTS& hints, const Sep& sep, const Varyings& varyings) {
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    hints.stageInputCount = varyings.count;
    hints.psInputSlots = varyings.count + 1;
    // Rounded up to an even number: 7 becomes 8, and 6 stays.
    hints.inputComponentCount = (varyings.componentCount + 1) & ~1u;
    // Copies the types of all kMaxComponents, used or not, so the hint must have room for that
    // many.
    std::ranges::transform(varyings.components, hints.psCompTypes, std::identity(),
                           &Component::type);
    hints.psAnySample = (varyings.allFlags & TZC_IO_CHANNEL_SAMPLE) != 0;
    // Without a flat component the hint keeps what it held.
    if (varyings.allFlags & TZC_IO_CHANNEL_FLAT) {
        hints.psFlatMode = clientOf(sep) == TZC_SEP_CLIENT_DX ? kFlatAsInDx : kFlatAsInGl;
    }
    hints.psSpecialInputCode = sampleValuePlaceOf(sep);

    const uint32_t position = hintOf(sep, TZC_HINT_positionMask);
    // With position x and y (0x3) and point coordinate y (0x2), the combined mask below is 0x23,
    // so bytes 0, 1 and 5 become 1 and the others 0.
    const uint32_t pointCoord = hintOf(sep, TZC_HINT_pointCoordMask);
    // Four components of the position, then two of the point coordinate.
    for (uint32_t i = 0; i < 6; ++i)
        hints.psInputMaskBytes[i] = (position | pointCoord << 4) >> i & 1;
    // What changes when the driver turns the picture upside down
    hints.psFacingOrPos = hasUsage(inputs, TZC_IO_USAGE_ISFRONTFACE) ||
                          hasUsage(inputs, TZC_IO_USAGE_SAMPLEPOS) ||
                          (position | pointCoord) & NUR_ENABLE_Y || hintOf(sep, TZC_HINT_takesDsy);
}

// Relies on hints that were set earlier: psRtIndexComp by collectVaryings() and psSpecialInputCode
// by noteInputs().
void noteCode(StateContext& context, const StageRecord& record, const Varyings& varyings) {
    // The upper half of a hint's code is the number of its word.
    constexpr uint32_t kFragmentHintWord = TZC_HINT_hasKill >> 16;
    const Sep& sep = *record.sep;
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    ztHINTS& hints = *context.hints;
    hints.psInstCount = sep.instCount;
    // Set early, since the register count and psDual16Fixup below read it back.
    hints.dual16Hint = hintOf(sep, TZC_HINT_executeOnDual16);
    hints.psKill = hints.psKill2 = hintOf(sep, TZC_HINT_hasKill);
    // This compiler sets no bit there for a fragment stage.
    hints.psAlphaAlone = (sep.exeHints.words[kFragmentHintWord] & 0xff) != 0;
    hints.psDsx = hintOf(sep, TZC_HINT_usesDsx);
    hints.psDsy = hintOf(sep, TZC_HINT_usesDsy);
    hints.psEarlyTest = hintOf(sep, TZC_HINT_earlyPixelTestInRa);
    hints.psFragOutUsage = hintOf(sep, TZC_HINT_fragOutUsage);
    hints.psSampleFreq = hintOf(sep, TZC_HINT_executeOnSampleFreq);
    hints.psDepthOut = hasUsage(sep.outputMapping.perVertex, TZC_IO_USAGE_DEPTH);
    hints.psSampleMaskOut = hasUsage(sep.outputMapping.perVertex, TZC_IO_USAGE_SAMPLEMASK);

    // The hardware adds the registers of the samples' depths by itself.
    hints.psTempCount = tempCountOf(context, record);
    // A depth takes two registers in dual16 and one otherwise, so a count of 6 becomes 4 or 5.
    if (hasUsage(inputs, TZC_IO_USAGE_SAMPLEDEPTH)) hints.psTempCount -= hints.dual16Hint ? 2 : 1;
    // Whether the first two registers are taken, so that varyings begin with the third: by the
    // position, or by a depth that is written, which lies in its z, or the layer, in its w.
    hints.psDual16Fixup =
        hints.dual16Hint &&
        (hasUsage(inputs, TZC_IO_USAGE_POSITION) || hints.psSpecialInputCode == kInPositionW ||
         varyings.lowestRegister == 2 || hints.psDepthOut || hints.psRtIndexComp != kUnassigned);
}

void tzcHSP_ProgramPsTempSpill(const StageRecord& record, StateContext& context) {
    programTempSpill(context, record, kFragmentUnit);
}
void tzcHSP_ProgramPsImmSpill(const StageRecord& record, StateContext& context) {
    programImmSpill(context, record, kFragmentUnit);
}

}  // namespace

void tzcHSP_ProgramPsStates(const StageRecord& record, StateContext& context) {
    const Sep& sep = *record.sep;
    // Comes first, as it resets and fills hints that noteCode() needs. If it refuses the stage,
    // the steps below still run, but their state writes have no effect.
    const Varyings varyings = collectVaryings(context, sep);
    noteInputs(*context.hints, sep, varyings);
    noteCode(context, record, varyings);

    // The first bit is always set, the second when the last special input has only x, or x and y.
    const TZC_IO_REG_MAPPING* special = varyings.lastSpecial;
    // Masking out y lets x alone and x with y pass; any mask with z or w, or without x, does not.
    const bool isNarrow = special && (special->validChannelMask & ~NUR_ENABLE_Y) == NUR_ENABLE_X;
    // The value is 3 for a narrow input and 1 otherwise, also when there is no special input.
    context.set(STATE_SPECIAL_INPUTS, 1 | field(isNarrow, 1, 1));
    programTargets(context, sep.outputMapping.perVertex);
    programVaryings(context, sep, varyings);
    setSamplerBase(context, record, kFragmentUnit);
    tzcHSP_ProgramPsConstants(record, context);
    tzcHSP_ProgramPsInstructions(record, context);
    tzcHSP_ProgramPsTempSpill(record, context);
    tzcHSP_ProgramPsImmSpill(record, context);
}
