// One set of constant registers and sampler slots for all stages of a program, so that the driver
// writes a uniform once. The first stage that needs a uniform places it, and the others follow.
//
// An *item* is a uniform as the program sees it, with a symbol in each stage that declares it. A
// *group* are uniforms that were split from one declaration, such as a struct: an index may run
// through it, so they lie side by side.
#include <algorithm>

#include "codegen/passes.h"
#include "codegen/uniforms/allocator.h"
#include "hwpass/walks.h"
#include "nur/res_alloc.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

using Item = TZC_GLOBAL_UNIFORM_ITEM;

// The place must be large enough for what any of the stages reads.
void agreeOnUsedCount(const Item* item) {
    int32_t count = 0;
    forEachSymbolOf(item, [&](uint32_t, const NUR_Symbol* symbol) {
        if (needsRegisters(symbol)) count = std::max(count, symbol->uniform->usedCount);
    });
    forEachSymbolOf(item, [&](uint32_t, const NUR_Symbol* symbol) {
        const auto length = static_cast<int32_t>(outerLengthOf(symbol));
        int32_t& own = symbol->uniform->usedCount;
        own = std::max(own, std::min(count, length));
    });
}

template <class Test>
bool isAnySymbolOf(const Item* item, Test test) {
    bool isFound = false;
    forEachSymbolOf(item, [&](uint32_t, const NUR_Symbol* symbol) { isFound |= test(symbol); });
    return isFound;
}

// A group is laid out once, so it takes the same room in each stage. What one stage alone needs,
// the others mark as implicitly used.
bool isNeededElsewhere(const Item* item, const NUR_Symbol* member) {
    // A sampler lies among its slots, and may need a gap here: see isGap() in allocator.cpp.
    if (_tzcUA_IsSamplerUniform(member)) {
        return isAnySymbolOf(item, [](const NUR_Symbol* twin) {
            return (twin->flags & NUR_UNIFLAG_IMPLICITLY_USED) != 0;
        });
    }
    return !needsRegisters(member) && isAnySymbolOf(item, needsRegisters);
}

void agreeOnGroups(const TZC_GLOBAL_UNIFORM_TABLE* table, uint32_t stage) {
    const NUR_Shader* shader = table->stageShaders[stage];
    // Each round takes the group from `first` to `last`; a uniform of its own is a group of one.
    for (uint32_t first = 0, last; first < shader->uniforms.count; first = last + 1) {
        last = tzcUF_FindLinkedUniformIndex(shader, first);
        if (last == first) continue;
        for (uint32_t position = first; position <= last; ++position) {
            NUR_Symbol* member = uniformAt(shader, position);
            if (member && isNeededElsewhere(itemOf(table, stage, member), member))
                member->flags |= NUR_UNIFLAG_IMPLICITLY_USED;
        }
    }
}

// Whether the place that another stage has found will do. This stage may have widened its symbol,
// or read a sampler as a constant.
bool canShare(const NUR_Symbol* symbol, const NUR_Symbol* placed) {
    if (_tzcUA_IsSamplerUniform(symbol)) {
        return needsSlots(symbol) && _tzcUA_IsSamplerUniform(placed) &&
               elementCountOf(symbol) <= elementCountOf(placed) &&
               !((symbol->flags ^ placed->flags) & NUR_UNIFLAG_SAMPLER_AS_CONST);
    }
    return needsRegisters(symbol) && !_tzcUA_IsSamplerUniform(placed) &&
           usedRegCountOf(symbol) <= usedRegCountOf(placed) &&
           NUR_Symbol_GetRegComponentCount(symbol) <= NUR_Symbol_GetRegComponentCount(placed);
}

// Gives the uniform one place in all stages, or further ones to stages that cannot share it.
TZC_ERR placeItem(UniformAllocation* run, const Item* item) {
    const NUR_Symbol* placed = nullptr;
    forEachSymbolOf(item, [&](uint32_t, const NUR_Symbol* symbol) {
        if (!placed && isPlaced(symbol->uniform)) placed = symbol;  // with its group
    });
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        NUR_Shader* shader = item->table->stageShaders[stage];
        NUR_Symbol* symbol = symbolInStage(item, stage);
        if (!_tzcUA_GetAllocatableUniform(symbol, run->blocks) || isPlaced(symbol->uniform))
            continue;
        if (placed && canShare(symbol, placed)) {
            copyPlace(symbol->uniform, placed->uniform);
            symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
            if (_tzcUA_IsSamplerUniform(symbol) &&
                symbol->uniform->hwReg != symbol->uniform->requestedReg) {
                shader->isSamplerRemapped = 1;
            }
            continue;
        }
        TZC_TRY(placeIfNeeded(run, shader, symbol));
        if (!placed && isPlaced(symbol->uniform)) placed = symbol;
    }
    return TZC_OK;
}

TZC_ERR placeItems(const TZC_GLOBAL_UNIFORM_TABLE* table, const TZC_HW_CONFIG* hw) {
    UniformAllocation run(table->memory);
    _tzcUA_InitUnifiedConstRegMap(hw, &run.map);
    run.samplers = {.next = 0,
                    .limit = std::min(hw->caps.samplerCount, hw->caps.maxStageSamplers),
                    .isDownward = false};
    run.blocks = BlockPlace::kMixed;  // members of blocks that are marked lie in registers too
    // Whether all stages share one file of constant registers.
    const bool isOneFile = tzcHW_HasFeature(hw, TZC_HW_UNIFIED_CONST_REGS);
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        NUR_Shader* shader = table->stageShaders[stage];
        if (!shader) continue;
        // A uniform has one place for all stages, so it must lie within the registers that each of
        // them has.
        if (!isOneFile)
            run.map.regCount = std::min(run.map.regCount,
                                        hw->caps.stageConstRegCount[constantStageOf(shader, hw)]);
        clearPlaces(shader);
        agreeOnGroups(table, stage);
    }
    for (const Item* item : itemsOf(table)) agreeOnUsedCount(item);
    for (const Item* item : itemsOf(table)) TZC_TRY(placeItem(&run, item));
    // On a chip without immediates, for the numbers in code that is still to come.
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        if (NUR_Shader* shader = table->stageShaders[stage])
            TZC_TRY(keepRoomForLateNumbers(run.map, shader, hw, stage, kUniformStageCount));
    }
    return TZC_OK;
}

// What a uniform had before its stages agreed.
struct OwnUse {
    NUR_Symbol* symbol;
    uint32_t flags;
    int32_t usedCount;
};

}  // namespace

// After a failure all uniforms are as they were, without a place.
TZC_ERR tzcUA_AllocUnifiedUniforms(TZC_GLOBAL_UNIFORM_TABLE* table, const TZC_HW_CONFIG* hw) {
    Vector<OwnUse> ownUses(table->memory);
    TZC_TRY(ownUses.reserve(uint64_t{table->collection.nextItemId} * kUniformStageCount));
    for (const Item* item : itemsOf(table)) {
        forEachSymbolOf(item, [&](uint32_t, NUR_Symbol* symbol) {
            ownUses.pushReserved({symbol, symbol->flags, symbol->uniform->usedCount});
        });
    }

    const TZC_ERR err = placeItems(table, hw);
    for (NUR_Shader* shader : table->stageShaders) {
        if (!shader) continue;
        // Cleared after a failure too: an earlier link may have found places.
        shader->isUnifiedUniforms = shader->isUniformsAllocated = !err;
        if (err) {
            clearPlaces(shader);
        } else {
            shader->samplerBase = 0;  // all stages count their slots from the first
        }
    }
    if (!err) return TZC_OK;
    for (const OwnUse& use : ownUses) {
        use.symbol->flags = use.flags;
        use.symbol->uniform->usedCount = use.usedCount;
    }
    return err;
}

void TZC_UNIFIEDUNIFORM_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_UNIFIEDUNIFORM;
}

// Its option is on for chips with FIXED_CONST_ALLOC and SAMPLERS_FROM_BOTTOM.
uint32_t TZC_UNIFIEDUNIFORM_NeedRun(TZC_PROGRAM_PASS_WORKER* worker) {
    return !(worker->linkParam->compileFlags & TZC_COMPILE_NO_UNIFIED_UNIFORMS);
}

TZC_ERR TZC_UNIFIEDUNIFORM_Perform(TZC_PROGRAM_PASS_WORKER* worker) {
    const TZC_PROGRAM_LINK_PARAM* request = worker->linkParam;
    TZC_GLOBAL_UNIFORM_TABLE table;
    TZC_TRY(tzcUF_InitGlobalUniformTable(&table, request->shaders, worker->dumper, worker->mm,
                                         request->compileFlags));
    // Refuses stages whose locations contradict each other, also when a layout places the uniforms.
    TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
    if (request->resourceLayout) return TZC_OK;
    const TZC_ERR err = tzcUA_AllocUnifiedUniforms(&table, request->systemContext->hwConfig);
    // What does not fit together may still fit stage by stage.
    return err == kNoConstantSpace || err == kNoSamplerSlot ? TZC_OK : err;
}
