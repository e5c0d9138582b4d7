// What the states and hints of all stages have in common.
#include <tuple>

#include "config/hw_limits.h"
#include "link/states/context.h"

using namespace tzc;

namespace {

// `sharing` is a Sharing, of which the other ways have hints of their own, which are set below, or
// need none.
void countUsage(uint32_t sharing, int32_t highest, uint32_t* usage) {
    // The hint starts as kUnassigned, which is -1 when read as signed. So a stage whose highest
    // register is 0 still raises it.
    const int32_t before = *usage;
    // All stages share one range from 0, so the widest one decides. With 5 counted so far, a
    // highest register of 4 changes nothing and one of 7 gives 8.
    if (sharing == kAllFromZero && highest >= before) *usage = highest + 1u;
    // Here the stages lie one behind the other and their counts add up: highest registers of 3 and
    // then 7 give 4 and then 12. The max() keeps the starting -1 from taking one away.
    if (sharing == kOneByOne) *usage = highest + 1u + std::max(before, 0);
}

// For the sharing modes that countUsage() handles, only samplerUsage changes. With
// kFragmentFromZero the fragment samplers start at 0 and the other stages count down from the
// chip's last sampler, so the two hints here mark the borders of both parts.
void tzcHSP_AccountSamplers(const Sep& sep, ztHINTS* hints, bool nonFragment) {
    const TZC_SAMPLER_MAPPING_TABLE& samplers = sep.samplerMapping;
    const uint32_t sharing = hintOf(sep, TZC_HINT_allocSrByUnifiedMode);
    countUsage(sharing, samplers.maxHwSamplerSlot, &hints->samplerUsage);
    // A fragment stage without samplers has no last one, and samplerCount - 1 would not name one,
    // so psSamplerEnd is left alone.
    if (sharing != kFragmentFromZero || !samplers.samplerCount) return;
    if (nonFragment) {
        // The base starts at the chip's samplerCount. With 32 samplers, stages that need 4 and 2
        // bring it to 28 and then 26, in whatever order they come. This relies on the stages
        // together needing no more than there are.
        hints->gpipeSamplerBase -= samplers.samplerCount;
    } else {
        hints->psSamplerEnd = samplers.samplerCount - 1;
    }
}

// nonFragment tells which unit's registers hold the constants, which for a compute stage can
// differ from what tzcHSP_AccountSamplers() is told.
void tzcHSP_AccountConstRegisters(const StageRecord& record, ztHINTS* hints, bool nonFragment) {
    const TZC_CONST_MAPPING_TABLE& constants = record.sep->constMapping;
    const uint32_t sharing = hintOf(*record.sep, TZC_HINT_allocCrByUnifiedMode);
    countUsage(sharing, constants.maxHwConstRegIndex, &hints->constRegUsage);
    if (sharing != kFragmentAtTop) return;
    // Two such stages of 10 and 6 registers bring the hint to 9 and then 15.
    if (nonFragment) {
        // It begins at -1 (states.cpp), and so becomes the highest register.
        hints->packedConstRegCount += constants.hwConstRegCount;
    } else {
        hints->packedPsConstBase = record.constRegBase;
    }
}

// Its place in the hints that count by stage.
ztHINTS_STAGE_SLOT hintSlotOf(const Sep& sep) {
    // The default takes in whatever is not a graphics stage, so the caller must have sorted out
    // unknown stages before.
    switch (stageOf(sep)) {
        case TZC_SEP_STAGE_VS:
            return ztHINTS_STAGE_VERTEX;
        case TZC_SEP_STAGE_HS:
            return ztHINTS_STAGE_TESS_CONTROL;
        case TZC_SEP_STAGE_DS:
            return ztHINTS_STAGE_TESS_EVALUATION;
        case TZC_SEP_STAGE_GS:
            return ztHINTS_STAGE_GEOMETRY;
        case TZC_SEP_STAGE_PS:
            return ztHINTS_STAGE_FRAGMENT;
        default:
            return clientOf(sep) == TZC_SEP_CLIENT_CL ? ztHINTS_STAGE_CL : ztHINTS_STAGE_COMPUTE;
    }
}

// Runs once for each stage that is programmed. The arrays are written by slot, so stages don't
// disturb each other there, while the sampler and constant hints at the end build up over all
// stages.
void noteStage(StateContext& context, const StageRecord& record) {
    const Sep& sep = *record.sep;
    ztHINTS& hints = *context.hints;
    const uint32_t slot = hintSlotOf(sep);
    hints.programmedStages |= 1u << slot;
    hints.middleMemoryUse[slot] = hintOf(sep, TZC_HINT_middleMemoryUse);
    hints.machineMemoryUse[slot] = hintOf(sep, TZC_HINT_machineMemoryUse);
    hints.samplerBaseOffsets[slot] = record.samplerBase;
    hints.gprSpilledStages[slot] = hintOf(sep, TZC_HINT_gprSpilled);

    // In these a kernel counts as a compute stage.
    const uint32_t coreSlot = std::min<uint32_t>(slot, ztHINTS_STAGE_COMPUTE);
    // coreSlot equals slot for the graphics stages. The min() relies on ztHINTS_STAGE_CL being the
    // only slot above ztHINTS_STAGE_COMPUTE, so a new slot must not be put behind it without a
    // change here.
    hints.middleControlUse[coreSlot] = hintOf(sep, TZC_HINT_middleControlUse);
    hints.machineControlUse[coreSlot] = hintOf(sep, TZC_HINT_machineControlUse);
    hints.middleTextureUse[coreSlot] = hintOf(sep, TZC_HINT_middleTextureUse);
    hints.machineTextureUse[coreSlot] = hintOf(sep, TZC_HINT_machineTextureUse);

    // A compute stage has its constants in the registers of the unit that it runs on. Its samplers
    // begin at 0 like those of a fragment stage, wherever it runs.
    const bool isOnFragmentUnit =
        isCompute(sep) ? context.has(TZC_HW_COMPUTE_ON_FRAGMENT_PIPE) : !isGeometryPipe(sep);
    // The two calls get different flags on purpose. A compute stage on a chip without
    // TZC_HW_COMPUTE_ON_FRAGMENT_PIPE counts as fragment for its samplers, but as non-fragment for
    // its constants.
    tzcHSP_AccountSamplers(sep, &hints, isGeometryPipe(sep));
    tzcHSP_AccountConstRegisters(record, &hints, !isOnFragmentUnit);
}

void notePlacement(StateContext& context, const StageRecord& record) {
    ztHINTS& hints = *context.hints;
    // The flags are set and not cleared, so they tell whether at least one stage has its code
    // there, and both can be set for one pipeline. Code in the small area sets neither.
    if (record.placementMode == TZC_HW_PLACEMENT_VIDEO_MEMORY) {
        hints.codeInVideoMemory = 1;
    } else if (record.placementMode != TZC_HW_PLACEMENT_SMALL_AREA) {
        hints.codeInStates = 1;
        hints.instStateAreaSize = context.caps->instStateAreaSize;
    }
    // Each stage overwrites both modes, so the last one programmed decides what the hints say.
    hints.unifiedConstMode = hintOf(*record.sep, TZC_HINT_allocCrByUnifiedMode);
    hints.unifiedSamplerMode = hintOf(*record.sep, TZC_HINT_allocSrByUnifiedMode);
}

// Channels of one slot that follow each other in a feedback buffer.
struct CapturedRun {
    uint32_t buffer, position;  // that of the first channel
    uint32_t slot, firstChannel;
    uint32_t count = 1;

    // The sort key. Channels that share a position are ordered by slot and channel, which puts x
    // before y so that they can be joined.
    auto order() const { return std::tuple(buffer, position, slot, firstChannel); }
    // The position is not compared, so this must be asked of neighbours in sorted order. A run of
    // x and y is continued by z of the same slot and buffer, but not by w.
    bool isContinuedBy(const CapturedRun& next) const {
        return next.buffer == buffer && next.slot == slot &&
               next.firstChannel == firstChannel + count;
    }
    // Buffer 1, slot 3 and two channels from y on give 0x210301. Buffers must be below 4 to fit
    // their two bits, which tzcHSP_ProgramStreamOut() checks beforehand.
    uint32_t state() const {
        return field(buffer, 0, 2) | field(slot, 8, 5) | field(firstChannel, 16, 2) |
               field(count, 20, 2);  // 4 as 0
    }
};

CapturedRun capturedChannel(const TZC_IO_REG_MAPPING& output, const TZC_IO_CHANNEL_MAPPING& channel,
                            uint32_t slot) {
    // A channel that is captured apart carries its own buffer and position; the others take those
    // of the whole output, and so share one position.
    if (channel.flags & TZC_IO_CHANNEL_STREAM_OUT_APART)
        return {channel.soStreamBufferSlot, channel.soSeqInStreamBuffer, slot, channel.hwChannel};
    return {output.soStreamBufferSlot, output.soSeqInStreamBuffer, slot, channel.hwChannel};
}

}  // namespace

// Code that runs from video memory has a lower limit on its registers: a stage that uses 2 counts
// as 4 where the chip's minimum is 4.
uint32_t tzc::tempCountOf(const StateContext& context, const StageRecord& record) {
    const bool isInMemory = record.placementMode == TZC_HW_PLACEMENT_VIDEO_MEMORY;
    return std::max(record.sep->tempRegCount,
                    isInMemory ? tzcGetHwMinTempRegCount(context.caps) : 0);
}

void tzc::setSamplerBase(StateContext& context, const StageRecord& record, const Unit& unit) {
    // noteStage() puts the base into the hints whether or not the chip has these states.
    if (context.has(TZC_HW_SAMPLER_BASE_STATES)) context.set(unit.samplerBase, record.samplerBase);
}

// Gives the highest channel in use plus one, not the number of channels: x and z alone, mask
// 0b101, count as 3, since the gap at y is taken up as well.
uint32_t tzcHSP_GetIoComponentCount(const TZC_IO_REG_MAPPING& entry, uint32_t takesWholeSlots) {
    uint32_t mask = entry.validChannelMask & NUR_ENABLE_XYZW;
    if (entry.inMemory == 1) {
        // There a value may begin at y, z or w, as the elements of the tessellation levels do.
        mask = takesWholeSlots ? NUR_ENABLE_XYZW : NUR_ENABLE_NONE;
        for (const TZC_IO_CHANNEL_MAPPING& channel : entry.ioChannelMapping) {
            if (channel.flags & TZC_IO_CHANNEL_USED) mask |= 1u << (channel.hwChannel & 3);
        }
    }
    // An empty mask counts as a full slot of 4, so the result lies between 1 and 4.
    return std::bit_width(mask ? mask : uint32_t{NUR_ENABLE_XYZW});
}

// Packs four registers into a word, the lowest slot in the lowest byte. Index 1 covers slots 4 to
// 7, and registers 2, 3, 5 and 0 there give 0x00050302.
uint32_t Outputs::mapWord(uint32_t index) const {
    uint32_t word = 0;
    for (uint32_t i = 0; i < 4; ++i) word |= field(registers[4 * index + i], 8 * i, 8);
    return word;
}

Outputs tzc::collectOutputs(StateContext& context, const StageRecord& record) {
    const TZC_IO_MAPPING_TABLE& table = record.sep->outputMapping.perVertex;
    // The point size is no varying.
    const auto endFor = [&](uint32_t index) {
        // The end is exclusive. With a maxVaryingSlot of 15, slots 0 to 15 are allowed, and 16 too
        // for the output that carries the point size. The cap at kMaxSlots keeps the write to
        // registers[] inside the array.
        const uint32_t end = context.caps->maxVaryingSlot + 1;
        return std::min(end + carries(table, index, TZC_IO_USAGE_PSIZE), Outputs::kMaxSlots);
    };
    Outputs outputs;
    outputs.isInMemory = table.ioMemAccessed == 1;
    bool fits = record.outputSlotCount <= Outputs::kMaxSlots;
    for (uint32_t index : usedIndicesOf(table)) {
        const TZC_HW_IO_LINK& link = record.outputLinks[index];
        // An output without a slot was not linked, and takes part in none of the counts.
        if (link.slot == kUnassigned) continue;
        fits &= link.slot < endFor(index);
        // Leaves before registers[] is written with a slot that is too high. The counts then cover
        // only the outputs before it.
        if (!fits) break;
        outputs.last = &table.ioRegMappings[index];
        ++outputs.linkedCount;
        outputs.extraCount +=
            (link.flags & (TZC_HW_IO_LINK_STREAM_OUT_ONLY | TZC_HW_IO_LINK_IN_MEMORY)) != 0;
        outputs.componentCount += tzcHSP_GetIoComponentCount(*outputs.last, table.reserved);
        if (!outputs.isInMemory)
            outputs.registers[link.slot] = firstChannelOf(*outputs.last).hwRegNo;
    }
    // The refusal does not leave the function: the caller still gets a filled record, and the
    // error stays in the context.
    if (!fits)
        context.refuse(TZC_ERR_VERTEX_BUFFER_FULL,
                       context.caps->maxVaryingSlot
                           ? "varyings with the position"
                           : "varyings with the position, on a chip whose maxVaryingSlot is 0",
                       std::max(record.outputSlotCount, usedIndicesOf(table).count),
                       std::min(context.caps->maxVaryingSlot + 1, Outputs::kMaxSlots));
    // A count that did not fit is replaced by 0 here, and the last operand makes the result at
    // least 1 even when nothing is linked.
    outputs.slotCount = std::max({fits ? record.outputSlotCount : 0, outputs.linkedCount, 1u});
    return outputs;
}

void tzc::noteRasterizerInputs(StateContext& context, const StageRecord& record,
                               const Outputs& outputs) {
    const TZC_IO_MAPPING_TABLE& table = record.sep->outputMapping.perVertex;
    ztHINTS& hints = *context.hints;
    hints.psizeOut2 = hasUsage(table, TZC_IO_USAGE_PSIZE);
    hints.primIdOut = hasUsage(table, TZC_IO_USAGE_PRIMITIVEID);
    // This can't wrap, because collectOutputs() makes slotCount at least linkedCount, and
    // extraCount counts a part of those.
    hints.plainOutputSlots = outputs.slotCount - outputs.extraCount;
    const uint32_t pointSize = table.usageMappings[TZC_IO_USAGE_PSIZE].mainIoIndex;
    // The index is used for outputLinks only once the usage and its entry are known to exist;
    // otherwise psizeSlot keeps its value.
    if (hints.psizeOut2 && isUsed(table, pointSize)) {
        hints.psizeSlot = record.outputLinks[pointSize].slot;
    }
}

// By buffer, and in each in the order of capture.
void tzcHSP_ProgramStreamOut(const StageRecord& record, StateContext& context) {
    constexpr uint32_t kBufferCount = 4,
                       kCaptured = TZC_IO_CHANNEL_USED | TZC_IO_CHANNEL_STREAM_OUT;
    const TZC_IO_MAPPING_TABLE& table = record.sep->outputMapping.perVertex;
    // A mask with one bit for each output index. If it is empty, no feedback state is written, not
    // even a count of 0.
    const uint64_t captured = capturedBy(context, record);
    if (!captured) return;
    // Room for every channel of every output, the most that can be captured before runs are
    // joined.
    CapturedRun runs[kMaxIoIndices * NUR_CHANNEL_COUNT];
    CapturedRun* end = runs;
    for (uint32_t index : usedIndicesOf(table)) {
        const TZC_IO_REG_MAPPING& output = table.ioRegMappings[index];
        const uint32_t slot = record.outputLinks[index].slot;
        if (!(captured >> index & 1) || slot == kUnassigned) continue;
        for (const TZC_IO_CHANNEL_MAPPING& channel : output.ioChannelMapping) {
            if ((channel.flags & kCaptured) != kCaptured) continue;
            *end = capturedChannel(output, channel, slot);
            // The entry is checked before end moves past it. Adding 1 turns the buffer's number
            // into the number needed: buffer 4 asks for 5.
            if (end->buffer >= kBufferCount)
                return context.refuse(TZC_ERR_VERTEX_BUFFER_FULL, "buffers of transform feedback",
                                      end->buffer + 1, kBufferCount);
            ++end;
        }
    }
    // Joining looks only at neighbours, so the sort has to come first.
    std::ranges::sort(runs, end, {}, &CapturedRun::order);
    uint32_t count = 0;
    // Joins in place: count can't pass the entry being read, so nothing unread is overwritten.
    // Channels x, y and z of slot 2 and then x of slot 5 shrink from four entries to two.
    for (const CapturedRun* run = runs; run != end; ++run) {
        if (count && runs[count - 1].isContinuedBy(*run)) {
            ++runs[count - 1].count;
        } else {
            runs[count++] = *run;
        }
    }
    for (uint32_t i = 0; i < count; ++i) context.set(STATE_FEEDBACK_ENTRIES + i, runs[i].state());
    context.set(STATE_FEEDBACK_COUNT, count);
}

void tzcHSP_ProgramStage(const StageRecord& record, StateContext& context) {
    // Comes before the check of the stage, so the placement hints are set even for a record that
    // is then skipped.
    notePlacement(context, record);
    const uint32_t stage = stageOf(*record.sep);
    // Keeps unknown values out of hintSlotOf() and the switch below, where a stage without a case
    // of its own is treated as compute.
    if (stage == TZC_SEP_STAGE_UNKNOWN || stage > TZC_SEP_STAGE_GPS) return;
    noteStage(context, record);
    switch (stage) {
        case TZC_SEP_STAGE_VS:
            return programVertexStage(context, record);
        case TZC_SEP_STAGE_HS:
            return programTessControlStage(context, record);
        case TZC_SEP_STAGE_DS:
            return programTessEvaluationStage(context, record);
        case TZC_SEP_STAGE_GS:
            return programGeometryStage(context, record);
        case TZC_SEP_STAGE_PS:
            return tzcHSP_ProgramPsStates(record, context);
        default:
            return programComputeStage(context, record);
    }
}
