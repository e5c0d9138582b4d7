// Turns a shader whose registers are allocated into machine code, which every instruction keeps in
// its own slots.
#pragma once

#include "codegen/mcode/inst.h"
#include "pass/pass.h"
#include "tzc/nur/nur.h"

// By instruction id.
struct TZC_MC_GEN_INST_ENTRY {
    uint32_t pc;             // where the instruction's code begins, or would begin
    NUR_Inst* previousJump;  // of a jump or call: the one that was met before it
};

struct TZC_MC_GEN_CONTEXT {
    NUR_Shader* shader;
    const TZC_HW_CONFIG* hwConfig;
    uint32_t compileFlags;            // TZC_COMPILE_*
    const TZC_PASS_OPTIONS* options;  // or null
    TZC_DUMPER* dumper;
    TZC_MC_CODEC codec;
    TZC_MC_GEN_INST_ENTRY* entries;
    NUR_Inst* lastJump;
    uint32_t pc;  // of the next machine instruction
    uint32_t rejectedCount;
};

enum TZC_GEN_TRACE : uint32_t {
    TZC_GEN_TRACE_ON = 0x1,
};

// The shader's main function comes first, at pc 0, and each other one behind the one before it.
//
// An instruction that the chip cannot run keeps an empty slot, and the whole is a failure. A shader
// that the legacy register allocator worked on is refused with TZC_ERR_INVALID_ARGUMENT.
TZC_ERR generateMachineCode(NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig,
                            uint32_t compileFlags, const TZC_PASS_OPTIONS* options,
                            TZC_DUMPER* dumper, TZC_MM* mm);

// Of a shader at the machine level: how many machine instructions it will have at least. A link
// refuses what is too long before it allocates registers.
uint32_t leastMachineCode(const NUR_Shader* shader);

// Encodes the instructions, and gives jumps and calls their targets.
TZC_DECLARE_PASS(TZC_GEN);

extern "C" {

TZC_ERR _tzcGEN_GenFunction(TZC_MC_GEN_CONTEXT* ctx, NUR_Function* function);
// *count is the number of machine instructions.
TZC_ERR _tzcGEN_GenInst(TZC_MC_GEN_CONTEXT* ctx, NUR_Function* function, NUR_Inst* inst,
                        uint32_t* count);
// Encodes the jumps and calls, once every target has its pc.
void _tzcGEN_BackPatch(TZC_MC_GEN_CONTEXT* ctx);
// For the dump behind the machine code: how full a hash table of the shader is, and how the
// searches in it went.
void _tzcGEN_DumpHashTablePerf(TZC_DUMPER* dumper, const char* name, const TZC_HASH_TABLE* table);

}  // extern "C"
