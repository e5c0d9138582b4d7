// What the steps share that pass long arguments through the spill memory. long_parameters.cpp has
// the order in which they are taken.
#pragma once

#include "nur/emitter.h"
#include "opt/common/hidden_regs.h"
#include "opt/common/trace.h"
#include "support/map.h"

namespace tzc {

enum : uint32_t {
    kTraceSteps = 0x1,
    kTraceOutput = 0x40,
};

// Consecutive registers of input parameters.
struct TZC_PAOPT_PARAM {
    NUR_Function* function;
    uint32_t first;
    uint32_t count;
    uint32_t offset;  // in the spill memory
    bool isRefused;

    uint32_t offsetOf(uint32_t reg) const { return offset + (reg - first) * kRegisterBytes; }
};

struct TZC_PAOPT_CANDIDATE {
    NUR_Symbol* address;  // a parameter with the address of the others, the same at each call
    uint32_t offset;      // of the first of them
};

// An instruction that writes a register of a parameter.
struct TZC_PAOPT_ARG {
    uint32_t reg;
};

struct TZC_PAOPT_CONTEXT {
    explicit TZC_PAOPT_CONTEXT(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          trace(worker),
          hidden(worker->mm),
          params(worker->mm),
          candidates(worker->mm),
          args(worker->mm) {}

    NUR_Shader* shader;
    Trace trace;
    uint32_t threshold;  // parameters that take fewer registers stay as they are
    HiddenRegs hidden;
    Vector<TZC_PAOPT_PARAM> params;
    Map<const NUR_Function*, TZC_PAOPT_CANDIDATE> candidates;
    Map<const NUR_Inst*, TZC_PAOPT_ARG> args;  // those that were there before anything moved
    Value spillPointer;
};

inline uint32_t tzcPAOPT_GetDestRegIndex(const NUR_Inst* inst) {
    return regOf(inst->dest);
}
// For an element of an array this is the register of the array that the operand names.
inline uint32_t tzcPAOPT_GetSrcRegIndex(const NUR_Operand* source) {
    return regOf(source);
}

// The record to which the register belongs; null when there is none.
TZC_PAOPT_PARAM* tzcPAOPT_FindParamRecord(const TZC_PAOPT_CONTEXT& context, uint32_t reg);

// ---- finding.cpp

// Whether the function's parameters take so many registers.
bool hasLongParameters(const NUR_Function* function, uint32_t threshold);
// Lists the function's runs that are long enough, and that nobody touches unseen.
TZC_ERR tzcPAOPT_CollectLongParams(TZC_PAOPT_CONTEXT& context, NUR_Function* function, TZC_MM* mm);
// Looks at all that touches the parameters, and drops those that cannot be moved.
TZC_ERR tzcPAOPT_CollectArguments(TZC_PAOPT_CONTEXT& context);

inline bool isAddressRegister(const NUR_Operand* operand) {
    return hasRegNumber(operand) && operand->symbol->storageClass == NUR_STORAGE_ADDR_REG;
}

// The MOVA that has made the index of an LDARR: no other instruction can read an address register.
NUR_Inst* findMova(NUR_Inst* load);

// ---- moving.cpp

// Finds or makes the uniform that stands for the address of the thread's spill memory. The register
// allocator puts that address in its place.
TZC_ERR addSpillPointer(TZC_PAOPT_CONTEXT& context, uint32_t compileFlags);
// Gives the parameters an area in the memory. Those of one function follow one another.
TZC_ERR moveToMemory(TZC_PAOPT_CONTEXT& context, TZC_PAOPT_PARAM& param);
// Stores what the function writes to moved parameters, and sets the address for each call.
TZC_ERR tzcPAOPT_OptimizeCaller(TZC_PAOPT_CONTEXT& context, const NUR_Function* function);
// Lets the function load what it reads of its own.
TZC_ERR tzcPAOPT_OptimizeCallee(TZC_PAOPT_CONTEXT& context, const NUR_Function* function);

}  // namespace tzc
