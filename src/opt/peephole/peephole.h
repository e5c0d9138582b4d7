// What the steps of the peephole optimiser share. Each step looks at one instruction, checks all
// that it needs before its first change, and keeps the def-use chains up.
#pragma once

#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "support/map.h"

namespace tzc {

enum : uint32_t {
    kTracePhInputGraph = 0x1,
    kTracePhBlockInput = 0x2,
    kTraceModifiers = 0x4,
    kTraceMad = 0x8,
    kTracePhBlockOutput = 0x10,
    kTracePhOutputGraph = 0x20,
    kTracePhVectors = 0x40,
    kTraceRsq = 0x80,
    kTraceConditions = 0x100,
    kTraceMovedDefs = 0x600,
    kTraceShifts = 0x800,
    kTraceTreeRoots = 0x2000,
    kTraceTrees = 0x4000,
    kTraceTreeChecks = 0x8000,
    kTraceTreeResults = 0x10000,
    kTraceTreeChannels = 0x20000,
    kTraceTreeChanges = 0x40000,
};

using UseTable = Vector<Use>;

// Products with the same key scale channels of one value by the same factor. A MOVA counts as one
// without a factor.
struct ScalingKey {
    const NUR_Inst* def;
    uint32_t reg;
    uint16_t opcode;
    uint16_t factor;
};

// The member that lies at one distance from the start of each element of a buffer.
struct MemberKey {
    const NUR_Symbol* buffer;  // the uniform with its address
    uint32_t place;            // of the address in the uniform: register and channel
    uint32_t distance;         // in bytes
};

// What TZC_PH_Vectorize() has found in the current block.
struct Scalings {
    Map<ScalingKey, NUR_Inst*> known;
    NUR_Inst* lastMova = nullptr;
};

// What addDistanceToBase() has found. members.cpp has examples.
struct MemberAddresses {
    struct InBlock {
        NUR_Inst* firstSum;
        bool isOfSeveralElements;
    };
    Map<MemberKey, InBlock> inBlock;    // those that the current block accesses
    Map<MemberKey, NUR_Inst*> atStart;  // their addresses at the start of the function
    uint32_t loopEnd = 0;  // the id of the last jump back to where the function has been so far
};

struct TZC_PH_CONTEXT {
    explicit TZC_PH_CONTEXT(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          hw(hwConfigOf(worker)),
          options(*optionsOf<TZC_PH_OPTIONS>(worker)),
          chains(worker),
          trace(worker),
          uses(worker->mm),
          defs(worker->mm),
          scalings{Map<ScalingKey, NUR_Inst*>(worker->mm)},
          lastMoves(worker->mm),
          members{Map<MemberKey, MemberAddresses::InBlock>(worker->mm),
                  Map<MemberKey, NUR_Inst*>(worker->mm)},
          hasBounds(worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS) {}

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    TZC_PH_OPTIONS options;
    Chains chains;
    Trace trace;
    UseTable uses;
    Vector<NUR_Inst*> defs;

    // What single steps remember.
    Scalings scalings;
    Map<uint32_t, NUR_Inst*> lastMoves;  // by register, in the current block
    MemberAddresses members;
    bool hasBounds;  // accesses read them beside their address, so no other may take its place
};

// ---- the steps; kSteps in peephole.cpp says what each does

TZC_ERR TZC_PH_MatchTree(TZC_PH_CONTEXT& context, NUR_Inst* root);
TZC_ERR generateModifier(TZC_PH_CONTEXT& context, NUR_Inst* inst);
TZC_ERR readBehindIndex(TZC_PH_CONTEXT& context, NUR_Inst* load);
TZC_ERR addDistanceToBase(TZC_PH_CONTEXT& context, NUR_Inst* sum);
TZC_ERR mergeIntoMad(TZC_PH_CONTEXT& context, NUR_Inst* product);
TZC_ERR mergeIntoRsq(TZC_PH_CONTEXT& context, NUR_Inst* root);
TZC_ERR TZC_PH_Vectorize(TZC_PH_CONTEXT& context, NUR_Inst* inst);
TZC_ERR TZC_PH_MergeLshiftIntoLS(TZC_PH_CONTEXT& context, NUR_Inst* shift);
TZC_ERR TZC_PH_FoldAddIntoAddress(TZC_PH_CONTEXT& context, NUR_Inst* sum);

// Before all steps: lets the memory of a work group lie on the chip, if all accesses there are
// known to go nowhere else.
TZC_ERR useLocalMemory(TZC_PASS_WORKER* worker);

// ---- the readers of a result

// The context's table, with the readers of the instruction. One step has it at a time.
TZC_ERR TZC_PH_CollectDestUsages(TZC_PH_CONTEXT& context, NUR_Inst* inst, UseTable** outTable);

// What a step says when a reader cannot take an instruction's place. Some say nothing, and give {}.
struct MergeTexts {
    uint32_t traceBits;
    const char* inOtherBlock;
    const char* between;
    const char* sourceChanged;
};
// Whether nothing but its readers sees the instruction's result, and they see it as it was
// computed.
bool hasPrivateResult(const TZC_PH_CONTEXT& context, NUR_Inst* inst, uint32_t traceBits);
// Whether the reader gets nothing but the instruction's result, and could read its sources instead.
bool canReadThrough(const TZC_PH_CONTEXT& context, NUR_Inst* inst, Use use,
                    const MergeTexts& texts);

// What the reader would read in place of the instruction's result: a source of that, modifiers and
// all.
NUR_Operand throughSource(Use use, const NUR_Inst* inst, uint32_t index);
// A source of the reader becomes `value`, which is what throughSource() has given for `index`.
TZC_ERR replaceSource(TZC_PH_CONTEXT& context, Use use, const NUR_Operand& value,
                      const NUR_Inst* inst, uint32_t index);

}  // namespace tzc
