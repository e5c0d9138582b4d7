// Uniforms that do not fit the constant registers live in two blocks of memory which the compiler
// makes: "#ConstantUBO" for those with a value at compile time, "#DefaultUBO" for the others.
#pragma once

#include "hwpass/uniform_blocks/table.h"
#include "pass/options.h"
#include "support/dumper.h"

// One of the two blocks. Its layout is the program's; each stage with members has symbols for it.
struct TZC_DUBO_BLOCK {
    uint32_t byteSize;
    uint32_t memberCount[kUniformStageCount];
    NUR_Symbol* symbol[kUniformStageCount];
    NUR_Symbol* address[kUniformStageCount];
};

struct TZC_DUBO_STATE {
    TZC_GLOBAL_UNIFORM_TABLE* table;
    const TZC_HW_CONFIG* hw;
    TZC_DUBO_OPTIONS* options;
    // By stage: the constant registers that
    uint32_t regCount[kUniformStageCount];  // its uniforms still need, without single numbers,
    uint32_t reserved[kUniformStageCount];  // other uses take,
    uint32_t maxRegs[kUniformStageCount];   // and may be taken in all.
    // Of these, four to a register, where the chip has no immediates.
    uint32_t numberCount[kUniformStageCount];
    TZC_DUBO_BLOCK dubo;          // #DefaultUBO
    TZC_DUBO_BLOCK cubo;          // #ConstantUBO
    uint32_t offsetAddressCount;  // numbers the uniforms that point into the default block
    bool isOutOfOthers;  // only what the driver computes other uniforms from can still be moved
};

enum TZC_DUBO_TRACE : uint32_t {
    TZC_DUBO_TRACE_INPUT = 0x1,
    TZC_DUBO_TRACE_LIMITS = 0x2,
    TZC_DUBO_TRACE_ACTIVE = 0x4,
    TZC_DUBO_TRACE_INDEXED = 0x8,
    TZC_DUBO_TRACE_DEMAND = 0x10,
    TZC_DUBO_TRACE_PICKING = 0x20,
    TZC_DUBO_TRACE_CONSTRUCTION = 0x40,
    TZC_DUBO_TRACE_FILLING = 0x80,
    TZC_DUBO_TRACE_PLAIN_REWRITING = 0x100,
    TZC_DUBO_TRACE_READS = 0x200,
    TZC_DUBO_TRACE_GROUPS = 0x400,
    TZC_DUBO_TRACE_REWRITING = 0x800,
    TZC_DUBO_TRACE_OUTPUT = 0x1000,
    TZC_DUBO_TRACE_ANY = 0xffffffff,
};

extern "C" {

// Moves uniforms until every stage fits, and lets the code load them. `layout` may be null.
// *outChanged is set when anything has moved.
TZC_ERR tzcUF_CreateDefaultUBO(TZC_GLOBAL_UNIFORM_TABLE* table, const TZC_HW_CONFIG* hw,
                               const TZC_PROGRAM_RESOURCE_LAYOUT* layout, TZC_DUBO_OPTIONS* options,
                               bool* outChanged);

// Replaces one stage's reads of moved uniforms.
TZC_ERR _tzcUF_CreateUBOLoads(TZC_DUBO_STATE* state, uint32_t stage);

}  // extern "C"

namespace tzc {

inline constexpr uint32_t kMovedToBlock = NUR_UNIFLAG_MOVED_TO_DUBO | NUR_UNIFLAG_MOVED_TO_CUBO;

// Makes the blocks, with the uniforms that have been moved there.
TZC_ERR makeBlocks(TZC_DUBO_STATE* state);

// visit(stage, shader) for the stages that the program has.
template <class Visit>
void forEachStage(const TZC_DUBO_STATE* state, Visit visit) {
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        if (NUR_Shader* shader = state->table->stageShaders[stage]) visit(stage, shader);
    }
}

inline bool isRobust(const NUR_Shader* shader) {
    return shader->flags2 & NUR_SHADERFLAG2_ROBUST_ADDRESSES;
}

inline TZC_DUBO_BLOCK* blockOf(TZC_DUBO_STATE* state, const TZC_GLOBAL_UNIFORM_ITEM* item) {
    return item->flags & NUR_UNIFLAG_INITIALIZED ? &state->cubo : &state->dubo;
}

inline bool isTraced(const TZC_DUBO_STATE* state, uint32_t traceBits) {
    return state->options->trace & traceBits;
}
template <class... Args>
void trace(const TZC_DUBO_STATE* state, uint32_t traceBits, const char* format, Args... args) {
    if (!isTraced(state, traceBits)) return;
    if constexpr (sizeof...(args)) {
        tzcDumper_PrintStrSafe(state->table->dumper, format, args...);
    } else {
        tzcDumper_PrintStrSafe(state->table->dumper, "%s", format);
    }
    tzcDumper_DumpBuffer(state->table->dumper);
}

}  // namespace tzc
