// What the two directions of copy propagation share. propagation.cpp says what they do.
#pragma once

#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "opt/passes.h"

namespace tzc {

enum : uint32_t {
    kTraceCopiesInput = 0x1,
    kTraceCopiesOutput = 0x2,
    kTraceForward = 0x4,
    kTraceBackward = 0x8,
};

struct TZC_CPP {
    explicit TZC_CPP(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          chains(worker),
          trace(worker),
          verdicts(worker->mm),
          visits(worker->mm),
          pending(worker->mm),
          defs(worker->mm),
          uses(worker->mm) {}

    // Whether all readers of a move could do without it.
    enum class Verdict : uint8_t {
        kOpen,
        kYes,
        kNo
    };

    NUR_Shader* shader;
    Chains chains;
    Trace trace;
    TZC_CPP_PASS_DATA data;
    uint32_t forwardCount = 0;
    uint32_t backwardCount = 0;
    bool isDefUseSpoiled = false;

    Vector<Verdict> verdicts;  // by instruction id
    // The search for the blocks that may run between a move and its reader.
    uint32_t search = 0;                     // its number
    Vector<uint32_t> visits;                 // by global block id: the last search that came by
    Vector<const TZC_BASIC_BLOCK*> pending;  // blocks that it has yet to look at
    // Filled anew for each move.
    Vector<NUR_Inst*> defs;
    Vector<Use> uses;
};

// `use` is source `index` of the instruction, or that argument of its list.
TZC_ERR TZC_CPP_ForwardOperand(TZC_CPP& cpp, NUR_Inst* inst, NUR_Operand* use, uint32_t index);
TZC_ERR propagateBackward(TZC_CPP& cpp, NUR_Inst* move);

inline bool isTextureType(uint32_t typeId) {
    constexpr uint32_t kSamplers = NUR_BUILTIN_SAMPLER_1D | NUR_BUILTIN_SAMPLER_2D |
                                   NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_ARRAY |
                                   NUR_BUILTIN_SAMPLER_CUBE | NUR_BUILTIN_SAMPLER_SHADOW |
                                   NUR_BUILTIN_SAMPLER_MS | NUR_BUILTIN_SAMPLER_BUFFER;
    return typeFlagsOf(typeId) & kSamplers;
}

inline bool differInPrecision(const TZC_CPP& cpp, const NUR_Inst* move) {
    return cpp.shader->dual16Mode &&
           NUR_Operand_GetPrecision(move->dest) != NUR_Operand_GetPrecision(move->src[0]);
}

// Whoever takes over a high-precision operand from a move that ran for one thread at a time must
// do so too.
inline void inheritThreadMode(NUR_Inst* heir, const NUR_Inst* move, const NUR_Operand* operand) {
    if (move->threadMode == NUR_THREAD_T0T1 &&
        NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH) {
        heir->threadMode = NUR_THREAD_T0T1;
    }
}

}  // namespace tzc
