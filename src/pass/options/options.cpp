// Puts the options of a compile together. The later ones have the last word: defaults, the driver's
// switches (at level 2 alone), what the chip needs, TZC_OPTION, and of KD_OPTION what concerns the
// passes.
#include "pass/options.h"

#include <cstring>

#include "config/chip.h"
#include "config/patch_ids.h"
#include "hep.h"
#include "pass/option_steps.h"
#include "pass/options/parse.h"
#include "pass/options/table.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Every record of the kind.
void turn(TZC_OPTIONS* options, TZC_OPTION_KIND kind, uint32_t on) {
    for (const uint32_t instance : {0, 1}) {
        if (auto* record = tzcOPTN_GetPassOptions(options, kind, instance)) record->on = on;
    }
}

void applyDriverSwitches(TZC_OPTIONS* options, uint64_t flags) {
    for (const DriverSwitch& row : kDriverSwitches) {
        if (flags & row.flag) {
            if (row.onlyFirstOn) {
                tzcOPTN_GetPassOptions(options, row.kind, /*instance=*/0)->on = 1;
            } else {
                turn(options, row.kind, 1);
            }
        } else if (flags & TZC_DRIVER_OFF(row.flag)) {
            turn(options, row.kind, 0);
        }
    }
}

// Where the legacy code generator follows, it does the work of the scheduler (is), the register
// allocator (ra) and the encoder (gen), and the inliner (il) stays off.
void adjustToChip(TZC_OPTIONS* options, const TZC_HW_CONFIG* hw) {
    const bool isFullLinker = usesFullLinker(hw);
    const uint32_t patchId = *ztGetPatchId();
    if (isFullLinker) {
        options->is[0].on = 1;
        options->ra.on = 1;
        options->gen.on = 1;
    } else {
        options->ph.opts |= TZC_PH_OPT_VECTORIZE;
        options->il.on = 0;
    }
    options->is[1].on = 0;  // the second run of the scheduler is only for those who ask for it
    if (isListed(kNoFirstSchedulerApps, patchId)) options->is[0].on = 0;
    if (isListed(kNoAtomicPatchApps, patchId)) options->atomPatch.on = 0;
    // Where the stages of a program have their constants and samplers in one row, they can share.
    if (tzcHW_HasFeature(hw, TZC_HW_FIXED_CONST_ALLOC) &&
        tzcHW_HasFeature(hw, TZC_HW_SAMPLERS_FROM_BOTTOM)) {
        options->unifiedUniform.on = 1;
    }

    char* workGroupSize = nullptr;
    (void)ztoOS_GetEnv(nullptr, "KEX_ENABLE_OPENCV_WORKGROUPSIZE", &workGroupSize);
    // Set for applications that choose the size of their work groups themselves.
    const bool isGroupSizeFree = workGroupSize && std::strcmp(workGroupSize, "1") == 0;
    // Such a chip can be told how many work groups may share its local memory at a time.
    const bool hasGroupState = tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_STATE) ||
                               tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_HINT);
    if (!isFullLinker) {
        options->ph.opts &= ~TZC_PH_OPT_LOCAL_MEMORY;
    } else if (hasGroupState && !isGroupSizeFree) {
        options->ph.opts |= TZC_PH_OPT_LOCAL_MEMORY;
    }
}

void applyProcessOptions(TZC_OPTIONS* options) {
    const uint32_t* words = ztGetOptimizerOption();
    if (!words[ztOPTION_DUAL16_MODE]) options->dual16.on = 0;

    TZC_DUMP_OPTIONS& dump = options->dump;
    dump.bs = static_cast<int32_t>(words[ztOPTION_DUMP_WINDOW]);
    dump.as = static_cast<int32_t>(words[ztOPTION_DUMP_WINDOW + 1]);
    dump.mask = 0;
    if (!(options->compileFlags & TZC_COMPILE_NO_OPTION_DUMPS)) {
        if (words[ztOPTION_DUMP_OPTIMIZER_VERBOSE]) dump.mask |= TZC_DUMP_SHADER;
        if (words[ztOPTION_DUMP_CODEGEN] || words[ztOPTION_DUMP_CODEGEN_VERBOSE]) {
            dump.mask |= TZC_DUMP_CODEGEN;
        }
        if (words[ztOPTION_DUMP_FINAL_IR]) dump.mask |= TZC_DUMP_FINAL_IR;
    }

    if (words[ztOPTION_DEBUG_LEVEL] == ztDEBUG_UNOPTIMIZED) {
        for (const TZC_OPTION_KIND kind : kOptimizations) turn(options, kind, 0);
    }
}

}  // namespace

void tzc::initializeOptions(TZC_OPTIONS* options, TZC_OPTION_KIND wanted, int32_t level) {
    const OptionKind& kind = optionKind(wanted);
    for (uint32_t i = 0; i < kind.instanceCount; i++) {
        TZC_PASS_OPTIONS* record = tzcOPTN_GetPassOptions(options, wanted, i);
        record->on =
            kind.start == OPTION_STARTS_ON || (kind.start == OPTION_STARTS_BY_LEVEL && level > 1);
        record->instance = kind.instances[i];
        for (const OptionField& field : kind.fields) field.store(record, field.standard);
    }
}

void tzcOPTN_SetDefaultOptions(TZC_OPTIONS* options, int32_t level) {
    for (const OptionKind& kind : kOptionKinds) initializeOptions(options, kind.kind, level);
    options->dump.as = INT32_MAX;
}

void tzcOPTN_InitializeOptions(TZC_OPTIONS* options, const TZC_HW_CONFIG* hwConfig,
                               uint32_t compileFlags, uint64_t driverOptionFlags) {
    *options = {};
    int32_t level;
    tzcOPTN_GetOptLevel(&level);
    tzcOPTN_SetDefaultOptions(options, level);
    options->compileFlags = compileFlags;
    if (level == 2) applyDriverSwitches(options, driverOptionFlags);
    adjustToChip(options, hwConfig);
    tzcOPTN_ParseEnvOptions(options);
    applyProcessOptions(options);
}

void tzcOPTN_FinalizeOptions(TZC_OPTIONS*) {}

TZC_PASS_OPTIONS* tzcOPTN_GetPassOptions(TZC_OPTIONS* options, uint32_t kind, uint32_t instance) {
    if (kind == TZC_OPTION_DUMP) return &options->dump;
    const uint32_t row = rowOf(kind);
    return row < kOptionKinds.size() ? kOptionKinds[row].record(options, instance) : nullptr;
}

// kNoWindow is above all ids, so both rules also hold with an open side.
uint32_t tzcOPTN_CheckShaderIdRange(uint32_t id, uint32_t before, uint32_t after) {
    if (before <= after) return id < before || id > after;
    return id > after && id < before;
}
