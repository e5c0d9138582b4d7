// The work-group cut: a work group must fit on the chip at once. When its threads need too many
// registers for that, it gets fewer threads, and each does the work of several invocations.
//
// Between two barriers invocations cannot tell in which order they run. So the code is taken apart
// into *regions*, each with all that can run from the start, or from one barrier, up to the next. A
// region is written once for each invocation of the thread, with registers of that one's own. With
// two invocations to a thread, and registers x and x':
//
//     MOV  x, 1             MOV  x, 1            region 0, copy 0
//     BARRIER               MOV  x', 1           region 0, copy 1
//     ADD  x, x, 1          BARRIER
//                           ADD  x, x, 1         region 1, copy 0
//                           ADD  x', x', 1       region 1, copy 1
//
// Where an invocation waits or ends in the midst of a copy, a jump leads to the next copy. All come
// to the same barrier, so the last copy decides with which region the thread goes on.
#include "hwpass/late/copied_regs.h"
#include "hwpass/passes.h"
#include "nur/code/questions.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "support/vector.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

struct Region {
    uint32_t start;    // the place in the code behind its barrier; 0 for the first
    NUR_Label* label;  // in front of its barrier; none for the first
};

// What is noted of an instruction of the main function as it was. Its id is its place in the list.
struct Original {
    NUR_Inst* inst;
    uint32_t region = NUR_NONE;   // the last that it was found in
    NUR_Inst* copy = nullptr;     // the last that was written
    NUR_Label* begins = nullptr;  // of a barrier: the label of the region behind it
};

struct TZC_CUTWGSIZE_CONTEXT {
    NUR_Shader* shader;
    TZC_MM* mm;
    uint32_t dimension = 0;  // of the work group, that is cut
    uint32_t factor = 0;     // the invocations of a thread
    NUR_Function* main = shader->mainFunction;
    Vector<Original> code{mm};
    Vector<Region> regions{mm};
    NUR_Label* end = nullptr;  // behind all code
    CopiedRegs regs{shader, mm};
};

// ---- the size

// Whether the work of several invocations can be written into one thread. It cannot in a function
// that is called, which has one set of registers. Private memory does no harm: each invocation
// finds its own by its id.
bool canCut(const NUR_Shader* shader) {
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (inst->opcode == NUR_OP_CALL) return false;
    }
    return true;
}

// The size that is to be divided; null when none is even. It is divided by 2, or by 4 on a chip of
// one core, which must hold the whole group. A kernel that leaves its size open has a default one,
// of one dimension.
uint32_t* chooseCut(TZC_CUTWGSIZE_CONTEXT* ctx, const TZC_HW_CONFIG* hw) {
    auto& layout = ctx->shader->layout.compute;
    const bool isOpen =
        !layout.groupSize[0] || (isOpenClKernel(ctx->shader) && !layout.isGroupSizeDeclared);
    const std::span<uint32_t> sizes =
        isOpen ? std::span(&layout.defaultGroupSize, 1) : layout.groupSize;
    for (ctx->dimension = 0; ctx->dimension < sizes.size(); ++ctx->dimension) {
        uint32_t& size = sizes[ctx->dimension];
        if (!size || size % 2) continue;
        ctx->factor = hw->caps.threadBudget == 1 && size % 4 == 0 ? 4 : 2;
        return &size;
    }
    return nullptr;
}

// ---- regions

bool endsRegion(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER || inst->opcode == NUR_OP_RET;
}

// Lists the regions: one begins at the start, and one behind each barrier. A loop with a barrier in
// it is in two of them: its head can be reached from the start and from the barrier.
TZC_ERR _tzcHWP_SplitBarrierLoopHeads(TZC_CUTWGSIZE_CONTEXT* ctx) {
    Emitter code = Emitter::atEnd(ctx->main);
    ctx->end = code.newLabel();
    code.check(ctx->regions.push({0, nullptr}));
    for (Original& original : ctx->code) {
        if (original.inst->opcode != NUR_OP_BARRIER) continue;
        original.begins = code.newLabel();
        code.check(ctx->regions.push({original.inst->id + 1u, original.begins}));
    }
    return code.finish();
}

// Lists the places of the region's instructions, in order. The length of the code stands for its
// end.
TZC_ERR findRegion(TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t region, Vector<uint32_t>* places) {
    bool isEndReached = false;
    const auto reach = [&](uint32_t place) {
        const bool isKnown = place == ctx->code.size()
                                 ? std::exchange(isEndReached, true)
                                 : std::exchange(ctx->code[place].region, region) == region;
        return isKnown ? TZC_OK : places->push(place);
    };
    places->clear();
    TZC_TRY(reach(ctx->regions[region].start));
    for (uint32_t i = 0; i < places->size(); ++i) {
        const uint32_t place = (*places)[i];
        if (place == ctx->code.size()) continue;
        const NUR_Inst* inst = ctx->code[place].inst;
        if (const NUR_Label* target = jumpTarget(inst)) TZC_TRY(reach(target->definition->id));
        if (inst->opcode != NUR_OP_JMP && !endsRegion(inst)) TZC_TRY(reach(place + 1));
    }
    std::ranges::sort(*places);
    return TZC_OK;
}

TZC_ERR copyInst(TZC_CUTWGSIZE_CONTEXT* ctx, Original& original, uint32_t copy) {
    TZC_TRY(NUR_Function_AddInstruction(ctx->main, original.inst->opcode, original.inst->typeId,
                                        &original.copy));
    TZC_TRY(NUR_Inst_Copy(original.copy, original.inst, /*keepBlock=*/0));
    // NUR_Inst_Copy leaves it out. The copies' results still have to share a register.
    original.copy->tie = original.inst->tie;
    TZC_ERR err = TZC_OK;
    forEachOperand(original.copy, [&](NUR_Operand* operand) {
        if (!err) err = ctx->regs._tzcHWP_DuplicateOperandSymbol(operand, copy);
    });
    return err;
}

// Where the thread goes on when the copy's invocation ends, or waits at a barrier. `next` is the
// label behind the copy.
NUR_Label* wayOn(const TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t copy, const Original* barrier,
                 NUR_Label* next) {
    if (copy + 1 < ctx->factor) return next;  // the next invocation takes its turn
    return barrier && barrier->begins ? barrier->begins : ctx->end;
}

// Writes one copy of a region, and behind it the label `next`. In a loop a region can begin in the
// middle of its code, and run on at the top, as the one behind this barrier does:
//
//     top: ADD  x, x, 1             JMP  entry
//          BARRIER             top: ADD  x, x, 1
//          MUL  x, x, 2             JMP  next
//          JMPC top          entry: MUL  x, x, 2
//          RET                      JMPC top
//                             next:
TZC_ERR writeCopy(TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t start, std::span<const uint32_t> places,
                  uint32_t copy, NUR_Label* next) {
    Emitter code = Emitter::atEnd(ctx->main);
    NUR_Label* entry = places.front() == start ? nullptr : code.newLabel();
    if (entry) code.jump(entry);
    for (const uint32_t place : places) {
        if (entry && place == start) code.place(entry);
        Original* original = place < ctx->code.size() ? &ctx->code[place] : nullptr;
        if (original && !endsRegion(original->inst)) {
            if (!code.check(copyInst(ctx, *original, copy))) break;
            continue;
        }
        NUR_Label* way = wayOn(ctx, copy, original, next);
        const bool runsOnThere = way == next && place == places.back();
        if (!runsOnThere) code.jump(way);
    }
    code.place(next);
    TZC_TRY(code.finish());
    // A copied LABEL has a new label, and the copied jumps still lead to the old one.
    for (const uint32_t place : places) {
        const NUR_Label* target =
            place < ctx->code.size() ? jumpTarget(ctx->code[place].inst) : nullptr;
        if (!target) continue;
        TZC_TRY(NUR_Inst_ChangeJmpTarget(ctx->code[place].copy,
                                         ctx->code[target->definition->id].copy));
    }
    return TZC_OK;
}

// Writes the barrier in front of a region, and then the region for each invocation.
TZC_ERR _tzcHWP_ReplicateCodeRange(TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t region,
                                   std::span<const uint32_t> places) {
    const uint32_t start = ctx->regions[region].start;
    if (region) TZC_TRY(copyInst(ctx, ctx->code[start - 1], /*copy=*/0));
    NUR_Label* nextRegion =
        region + 1 < ctx->regions.size() ? ctx->regions[region + 1].label : ctx->end;
    for (uint32_t copy = 0; copy < ctx->factor; ++copy) {
        Emitter code = Emitter::atEnd(ctx->main);
        NUR_Label* next = copy + 1 < ctx->factor ? code.newLabel() : nextRegion;
        TZC_TRY(code.finish());
        TZC_TRY(writeCopy(ctx, start, places, copy, next));
    }
    return TZC_OK;
}

// The new code is written behind the old, which then goes.
TZC_ERR replicate(TZC_CUTWGSIZE_CONTEXT* ctx) {
    for (NUR_Inst* inst : instsOf(ctx->main)) {
        inst->id = ctx->code.size();
        TZC_TRY(ctx->code.push({inst}));
    }
    TZC_TRY(ctx->regs.find(ctx->factor));
    TZC_TRY(_tzcHWP_SplitBarrierLoopHeads(ctx));
    TZC_TRY(ctx->regs.setUpInputs(ctx->dimension));
    Vector<uint32_t> places(ctx->mm);
    for (uint32_t region = 0; region < ctx->regions.size(); ++region) {
        TZC_TRY(findRegion(ctx, region, &places));
        TZC_TRY(_tzcHWP_ReplicateCodeRange(ctx, region, places));
    }
    for (const bool areLabels : {false, true}) {  // a jump still needs its label when it goes
        for (Original& original : ctx->code) {
            if (!original.inst || (original.inst->opcode == NUR_OP_LABEL) != areLabels) continue;
            TZC_TRY(
                NUR_Function_DeleteInstruction(ctx->main, std::exchange(original.inst, nullptr)));
        }
    }
    return TZC_OK;
}

}  // namespace

void TZC_CUTWGSIZE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_RA;
}

uint32_t TZC_CUTWGSIZE_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

// What cannot be cut stays as it is. The pass data tells whether anything was.
TZC_ERR TZC_CUTWGSIZE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfAsked(shader, "Before cut down workGroupSize.");
    TZC_CUTWGSIZE_CONTEXT ctx = {shader, worker->mm};
    if (uint32_t* size = canCut(shader) ? chooseCut(&ctx, hwConfigOf(worker)) : nullptr) {
        report(worker, TZC_PASS_SPOILS_CFG);
        TZC_TRY(replicate(&ctx));
        *size /= ctx.factor;
        uint16_t& wholeFactor = shader->layout.compute.cutFactors[ctx.dimension];
        wholeFactor = static_cast<uint16_t>(std::max<uint32_t>(wholeFactor, 1) * ctx.factor);
        NUR_Shader_RenumberInstIds(shader);
        if (worker->passData) *static_cast<uint32_t*>(worker->passData) = 1;
    }
    dumpIfAsked(shader, "After cut down workGroupSize.");
    return TZC_OK;
}
