// A stage's constant registers, and the video memory whose addresses go into them: that of spilled
// registers, of spilled constants, and what the work groups share.
#include "link/states/context.h"

using namespace tzc;

namespace {

struct MemoryRequest {
    VideoMemoryType type;
    const char* name;
    uint64_t size;
    uint32_t alignment;
    const void* content = nullptr;
    bool needsZeros = true;  // when it has no content
};

// The node goes into the hints whatever happens, so that finalising releases it.
uint32_t allocate(StateContext& context, const MemoryRequest& request, void** node) {
    constexpr uint32_t kFirstInvalidAddress = 0xFFFFFFFE;  // the other one is kUnassigned
    // Of two stages that claim the same unit, the first would lose its memory.
    if (*node) context.fail(TZC_ERR_FAILURE);
    if (request.size > UINT32_MAX && !context.err)
        context.err = TZC_REFUSE(TZC_ERR_OUT_OF_MEMORY, "the %s needs %u MB, of less than 4096",
                                 request.name, static_cast<uint32_t>(request.size >> 20));
    if (context.err) return 0;
    if (!context.system->allocateVideoMemory || !context.system->freeVideoMemory) {
        context.err = TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                                 "the %s needs the video-memory functions of TZC_SYSTEM_CONTEXT",
                                 request.name);
        return 0;
    }
    uint32_t address = kUnassigned;
    const ztSTATUS status = context.system->allocateVideoMemory(
        context.system->driver, request.type, request.name, request.size, request.alignment, node,
        nullptr, &address, request.content, !request.content && request.needsZeros);
    if (status < 0 || address >= kFirstInvalidAddress) {
        context.err = TZC_REFUSE(TZC_ERR_OUT_OF_MEMORY,
                                 "allocateVideoMemory returns %d, and no address for the %s",
                                 status, request.name);
    } else if (!address) {
        TZC_WARN(ztSTATUS_OUT_OF_MEMORY, "allocateVideoMemory gives the %s the address 0",
                 request.name);
    } else if (address % request.alignment) {
        TZC_WARN(
            ztSTATUS_INVALID_ARGUMENT,
            "allocateVideoMemory gives the %s the address 0x%x, which must be a multiple of %u",
            request.name, address, request.alignment);
    }
    return address;
}

// The next state carries an address that the driver may have to change. It stands behind the first
// word of its command, and behind the first two of its record in the delta (tzcHSP_LoadStates).
void notePatch(StateContext& context, uint32_t patch) {
    context.patchOffsets.stateBufferOffsets[patch] = context.commandWords + 1;
    context.patchOffsets.stateDeltaOffsets[patch] = context.deltaWords + 2;
}

// ---- constants

// The state of the first channel of the stage's first constant register.
uint32_t constantWindowOf(const StateContext& context, const StageRecord& record,
                          const Unit& unit) {
    const bool isShared = hintOf(*record.sep, TZC_HINT_allocCrByUnifiedMode) == kAllFromZero;
    return context.caps->stageConstStateBase[isShared ? TZC_PEP_STAGE_VERTEX : unit.stage] +
           4 * record.constRegBase;
}

void tzcHSP_ProgramConstValues(const StageRecord& record, uint32_t window, StateContext& context) {
    // By TZC_SEP_STAGE.
    constexpr ztHINTS_MEMORY_SLOT kSlots[] = {
        ztHINTS_MEMORY_VERTEX,   ztHINTS_MEMORY_VERTEX,       ztHINTS_MEMORY_FRAGMENT,
        ztHINTS_MEMORY_GEOMETRY, ztHINTS_MEMORY_TESS_CONTROL, ztHINTS_MEMORY_TESS_EVALUATION,
        ztHINTS_MEMORY_COMPUTE};
    for (const TZC_CONST_VAL_MAPPING& literal : literalsOf(*record.sep)) {
        const TZC_CONST_HW_LOCATION& location = literal.hwConstLoc;
        if (location.hwAccessMode != TZC_CONST_ACCESS_REGISTER) continue;
        context.hints->hasConstValues[kSlots[stageOf(*record.sep)]] = 1;
        const uint32_t state = window + 4 * location.hwRegNo;
        if (location.validChannelMask == NUR_ENABLE_XYZW) {
            tzcHSP_LoadStates(context, state, literal.constValue);
            continue;
        }
        for (uint32_t c = 0; c < NUR_CHANNEL_COUNT; ++c) {
            if (nurEnableHas(location.validChannelMask, c))
                context.set(state + c, literal.constValue[c]);
        }
    }
}

// Warns of a description of the chip that gives the stage's constants no place of their own. Those
// of the vertex stage have been noted by now.
void checkConstantWindow(const StateContext& context, const StageRecord& record, const Unit& unit) {
    constexpr uint32_t kStateCount = 0x10000;
    const uint32_t count = record.sep->constMapping.hwConstRegCount;
    if (!count) return;
    // With a file for all stages, these may have parts that are larger than it together.
    const uint32_t fileSize =
        std::max(context.caps->constRegCount, context.caps->unifiedConstCount);
    if (record.constRegBase && record.constRegBase + count > fileSize) {
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                 "the constants of stage %u begin at register %u, by the stageConstRegCount of the "
                 "stages before it, and the chip's description has only %u for all together",
                 unit.stage, record.constRegBase, fileSize);
    }
    const uint32_t* bases = context.caps->stageConstStateBase;
    if (unit.stage != TZC_PEP_STAGE_VERTEX && context.hints->vsConstAddress &&
        bases[unit.stage] == bases[TZC_PEP_STAGE_VERTEX] && !record.constBaseState) {
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                 "the chip's description has one stageConstStateBase for the vertex "
                 "stage and for stage %u, whose constants overwrite each other",
                 unit.stage);
    }
    const uint32_t base = constantWindowOf(context, record, unit) - 4 * record.constRegBase;
    if (!base) {
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                 "the chip's description has no stageConstStateBase[%u], from which on "
                 "the constants of a stage lie",
                 unit.stage);
    }
    if (base >= kStateCount) {
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                 "the chip's description has a stageConstStateBase for stage %u that "
                 "is behind the last state, %#x",
                 unit.stage, kStateCount - 1);
    }
}

// The stage is that of the unit, so it is never the compute stage, which borrows one.
void noteConstants(ztHINTS& hints, TZC_PEP_STAGE stage, uint32_t address, uint32_t base) {
    uint32_t* const addresses[] = {&hints.vsConstAddress, &hints.hsConstAddress,
                                   &hints.dsConstAddress, &hints.gsConstAddress,
                                   hints.psConstAddress};
    uint32_t* const bases[] = {&hints.vsConstRegBase, &hints.hsConstRegBase, &hints.dsConstRegBase,
                               &hints.gsConstRegBase, hints.psConstRegBase};
    const size_t count = stage == TZC_PEP_STAGE_FRAGMENT ? std::size(hints.psConstAddress) : 1;
    std::fill_n(addresses[stage], count, address);
    std::fill_n(bases[stage], count, base);
}

// ---- memory behind an address in constant registers

// Each kind of address has a patch for every unit.
uint32_t patchOf(uint32_t firstOfKind, const Unit& unit) {
    return firstOfKind + unit.memorySlot;
}

// One block of a stage's memory, and where the code expects its address.
struct Block {
    const TZC_PRIV_MEM_MAPPING* entry = nullptr;
    const TZC_CONST_HW_LOCATION* location = nullptr;
    uint64_t size = 0;  // 0: there is nothing to provide
};

Block blockOf(const Sep& sep, TZC_PRIV_MEM_KIND kind) {
    for (const TZC_PRIV_MEM_MAPPING& entry : privMemoriesOf(sep)) {
        const TZC_UAV_MAPPING* uav = entry.uav;
        if (entry.privMemKind == kind && uav && uav->addrSourceKind == TZC_UAV_ADDR_LOCATION &&
            uav->addr.location) {
            return {&entry, uav->addr.location, uav->uavSize};
        }
    }
    return {};
}

// With robust access an address has its first and its last valid byte behind it. What the fourth
// component holds does not matter.
void programAddress(StateContext& context, const StageRecord& record, const Unit& unit,
                    const Block& block, uint32_t address, uint32_t patch) {
    const bool hasBounds = hintOf(*record.sep, TZC_HINT_robustAddresses);
    const uint32_t state = constantWindowOf(context, record, unit) + 4 * block.location->hwRegNo;
    uint32_t written = 0;
    for (uint32_t c = 0; c < NUR_CHANNEL_COUNT; ++c) {
        if (!nurEnableHas(block.location->validChannelMask, c)) continue;
        if (written++ == 0) notePatch(context, patch);
        context.set(state + c, hasBounds && written >= 3 ? address + block.size - 1 : address);
    }
}

void tzcHSP_ProgramTempSpillAddress(StateContext& context, const StageRecord& record,
                                    const Unit& unit, const Block& block, uint32_t address) {
    programAddress(context, record, unit, block, address, patchOf(TZC_HW_PATCH_TEMP_SPILL, unit));
}

void tzcHSP_ProgramImmSpillAddress(StateContext& context, const StageRecord& record,
                                   const Unit& unit, const Block& block, uint32_t address) {
    programAddress(context, record, unit, block, address, patchOf(TZC_HW_PATCH_CONST_SPILL, unit));
}

uint32_t tzcHSP_AllocTempSpillMemory(StateContext& context, const Unit& unit, const Block& block) {
    return allocate(context, {kDataMemory, kTempSpillName, block.size, 64},
                    &context.hints->tempSpillNode[unit.memorySlot]);
}

// False when the literal does not lie inside the image. This compiler writes 0 as `memReserved`; in
// other profiles 1 says that the offset counts words, and more that the literal is not in the
// image.
bool storeLiteral(const TZC_CONST_VAL_MAPPING& literal, std::span<uint8_t> image) {
    const TZC_CONST_HW_LOCATION& location = literal.hwConstLoc;
    if (location.memReserved > 1) return true;
    const bool countsWords = location.memReserved == 1;
    const uint64_t size = countsWords ? sizeof(uint32_t) : location.memComponentSize;
    const uint64_t offset = countsWords ? location.memOffset * size : location.memOffset;
    for (uint32_t c = 0; c < NUR_CHANNEL_COUNT; ++c) {
        if (!nurEnableHas(location.validChannelMask, c)) continue;
        if (size > sizeof(uint32_t) || offset + (c + 1) * size > image.size()) return false;
        std::memcpy(image.data() + offset + c * size, &literal.constValue[c], size);
    }
    return true;
}

// Filled with the block's literals.
uint32_t tzcHSP_AllocImmSpillMemory(StateContext& context, const Unit& unit, const Block& block) {
    uint8_t* image = allocateOwned<uint8_t>(block.size);
    if (!image) {
        context.fail(TZC_ERR_OUT_OF_MEMORY);
        return 0;
    }
    for (const TZC_CONST_VAL_MAPPING* literal :
         std::span(block.entry->constValPointers, block.entry->countOfConstValPointers)) {
        if (!storeLiteral(*literal, {image, block.size})) context.fail(TZC_ERR_INVALID_DATA);
    }
    const uint32_t address =
        allocate(context, {kDataMemory, kConstSpillName, block.size, 256, image},
                 &context.hints->immSpillNode[unit.memorySlot]);
    releaseOwned(image);
    return address;
}

// Who provides the memory:
//
//                                           registers     constants     shared variables
//     Vulkan, and kernels of OpenCL         this link     this link     this link
//     a kernel that spans several chips     the driver    this link     the driver
//     all else                              this link     this link     the driver
//
// The driver of a legacy shader makes a block of such constants as well. It does not matter whose
// the code reads.
bool providesSharedMemory(const Sep& sep) {
    return clientOf(sep) == TZC_SEP_CLIENT_VK ||
           (isCompute(sep) && clientOf(sep) == TZC_SEP_CLIENT_CL);
}

bool spansChips(const Sep& sep) {
    return isCompute(sep) && hintOf(sep, TZC_HINT_groupIdOffset);
}

}  // namespace

uint32_t tzc::placeCodeInMemory(StateContext& context, const StageRecord& record,
                                const Unit& unit) {
    const Sep& sep = *record.sep;
    return allocate(
        context,
        {kCodeMemory, unit.codeName, sizeof(TZC_MC_INST) * sep.instCount, 256, sep.machineCode},
        &context.hints->instMemNode[unit.memorySlot]);
}

void tzc::setCodeAddress(StateContext& context, const Unit& unit, uint32_t address) {
    notePatch(context, patchOf(TZC_HW_PATCH_INSTRUCTIONS, unit));
    context.set(unit.codeAddress, address);
}

void tzc::programConstants(StateContext& context, const StageRecord& record, const Unit& unit) {
    constexpr uint32_t kSelectsFragmentConstants = 0x10;
    const bool isFragment = unit.stage == TZC_PEP_STAGE_FRAGMENT;
    if (record.constBaseState) {
        context.set(unit.constBase, record.constRegBase);
        if ((isFragment || unit.stage == TZC_PEP_STAGE_VERTEX) &&
            !context.has(TZC_HW_NO_CONST_SELECT_STATE)) {
            context.set(STATE_CONTROL, isFragment ? kSelectsFragmentConstants : 0);
        }
    }
    const uint32_t window = constantWindowOf(context, record, unit);
    checkConstantWindow(context, record, unit);
    noteConstants(*context.hints, unit.stage, 4 * window, record.constRegBase);
    tzcHSP_ProgramConstValues(record, window, context);
}

void tzc::programTempSpill(StateContext& context, const StageRecord& record, const Unit& unit) {
    const Sep& sep = *record.sep;
    const Block block = blockOf(sep, TZC_PRIV_MEM_TEMP_REG_SPILL);
    if (!hintOf(sep, TZC_HINT_gprSpilled) || spansChips(sep) || !block.size) return;
    const uint32_t address = tzcHSP_AllocTempSpillMemory(context, unit, block);
    tzcHSP_ProgramTempSpillAddress(context, record, unit, block, address);
}

void tzc::programImmSpill(StateContext& context, const StageRecord& record, const Unit& unit) {
    const Sep& sep = *record.sep;
    const Block block = blockOf(sep, TZC_PRIV_MEM_CONST_SPILL);
    if (!hintOf(sep, TZC_HINT_crSpilled) || !block.size) return;
    // One that holds uniforms as well is the driver's to fill.
    if (!block.entry->countOfConstValPointers || block.entry->countOfSubArrayPointers) return;
    const uint32_t address = tzcHSP_AllocImmSpillMemory(context, unit, block);
    tzcHSP_ProgramImmSpillAddress(context, record, unit, block, address);
}

void tzc::programSharedMemory(StateContext& context, const StageRecord& record, const Unit& unit) {
    const Sep& sep = *record.sep;
    const uint32_t size = hintOf(sep, TZC_HINT_localMemorySize);
    // In the chip's own local memory it takes none of the driver's.
    if (hintOf(sep, TZC_HINT_chipSharedMemory)) {
        context.hints->sharedMemorySize = size;
        return;
    }
    if (!size || !providesSharedMemory(sep) || spansChips(sep)) return;
    Block block = blockOf(sep, TZC_PRIV_MEM_ADDRESS_IN_UNIFORM);
    block.size *= hintOf(sep, TZC_HINT_concurrentGroups);  // a part for each work group at work
    if (!block.size) return;
    // No group may count on zeros, as another one may have left something there. But what is saved
    // with a kernel has to be the same each time.
    const bool needsZeros = clientOf(sep) != TZC_SEP_CLIENT_VK;
    const uint32_t address =
        allocate(context, {kDataMemory, "shared memory", block.size, 64, nullptr, needsZeros},
                 &context.hints->sharedMemNode);
    programAddress(context, record, unit, block, address, TZC_HW_PATCH_SHARED_MEMORY);
    context.hints->sharedMemInConst = 1;
}
