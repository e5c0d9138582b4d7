// Profiles of stages, made by hand for whoever links and programs them.
#pragma once

#include "bed/chip.h"
#include "bed/results.h"
#include "hep_test.h"
#include "link/hw/link.h"
#include "profile/sep_sample.h"

// Builds a shader pipeline by hand and links it for one chip. Each add() fills a profile in seps
// and hangs it in the request; link() then passes the request to the linker and notes the
// resulting records. Add all stages before linking.
struct Pipeline {
    explicit Pipeline(const char* chipName) : chip(useChip(chipName)) {}

    // With so many vec4 values in and out.
    tzc::Sep& add(TZC_SEP_STAGE stage, uint32_t inputs = 0, uint32_t outputs = 0,
                  uint32_t length = 1) {
        constexpr uint32_t kSlots[] = {0, 0, 4, 3, 1, 2, 0};
        // Stages 0, 1 and 6 share slot 0, so adding a second of them reuses the first one's
        // profile.
        tzc::Sep& sep = *(request.stages[kSlots[stage]] = &seps[kSlots[stage]]);
        sep.shVersion = TZC_SEP_CLIENT_VK << 24 | stage << 16;
        sep.chip = chip.caps.chipModel;
        sep.chipRevision = chip.caps.chipRevision;
        sep.machineCode = tzc::allocateOwned<TZC_MC_INST>(sep.instCount = length);
        // Index of the last instruction, so length must be at least 1.
        sep.endPC = length - 1;
        fill(sep.inputMapping.perVertex, inputs);
        fill(sep.outputMapping.perVertex, outputs);
        return sep;
    }
    ztSTATUS link() {
        const ztSTATUS status = tzcLinkHwShaders(&request, records, 0);
        // The states show only in part what each stage gets of the chip.
        constexpr size_t kFirst = offsetof(TZC_HW_STAGE_RECORD, outputStage);
        for (const TZC_HW_STAGE_RECORD& record : records)
            noteResult({reinterpret_cast<const char*>(&record) + kFirst, sizeof record - kFirst});
        return status;
    }

    static void fill(TZC_IO_MAPPING_TABLE& table, uint32_t count) {
        table.ioRegMappings =
            tzc::allocateOwned<TZC_IO_REG_MAPPING>(table.countOfIoRegMapping = count);
        // One bit per register: a count of 3 gives 0b111. The count must stay below 64 for the
        // shift.
        table.ioIndexMask = (uint64_t{1} << count) - 1;
        for (uint32_t i = 0; i < count; ++i) {
            table.ioRegMappings[i].validChannelMask = NUR_ENABLE_XYZW;
            for (auto& channel : table.ioRegMappings[i].ioChannelMapping) {
                // Usage index i equals the register number, so outputs and inputs of equal number
                // carry the same usage.
                channel = {TZC_IO_CHANNEL_USED, TZC_IO_USAGE_GENERIC, 0, i};
            }
        }
    }

    TZC_HW_CONFIG chip;
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    OwnedSep seps[TZC_HW_STAGE_COUNT];
    // Points into this object, as context does, so a copy would still refer to the original.
    TZC_HW_LINK_REQUEST request = {&context, {}};
    TZC_HW_STAGE_RECORD records[TZC_HW_STAGE_COUNT];
};
