// The work-group cut: when a compute shader has too few registers, its work group is made smaller,
// which leaves each thread more, and each thread does the work of several invocations.
//
// Between two barriers invocations cannot tell in which order they run. So the code is taken apart
// into regions, each with all that can run from the start, or from one barrier, up to the next. A
// region is written once for each invocation of the thread, with registers of that one's own. Where
// one would wait or end, the next begins. All come to the same barrier, so the last one decides
// where the thread goes on. With two invocations to a thread, and registers x and x':
//
//     MOV  x, 1             MOV  x, 1
//     BARRIER               MOV  x', 1
//     ADD  x, x, 1          BARRIER
//                           ADD  x, x, 1
//                           ADD  x', x', 1
#include "hwpass/passes.h"
#include "nur/code/questions.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/vector.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

struct Region {
    uint32_t start;    // in the code; behind its barrier
    NUR_Label* label;  // in front of its barrier
};

// What is noted of an instruction of the main function as it was. Its id is its place in the list.
struct Original {
    NUR_Inst* inst;
    uint32_t region = NUR_NONE;  // the last that it was found in
    NUR_Inst* copy = nullptr;    // the last
    NUR_Label* next = nullptr;   // of a barrier: where its region will be
};

struct TZC_CUTWGSIZE_CONTEXT {
    NUR_Shader* shader;
    TZC_MM* mm;
    uint32_t dimension = 0;
    uint32_t factor = 0;
    NUR_Function* main = shader->mainFunction;
    Vector<Original> code{mm};
    Vector<Region> regions{mm};
    NUR_Label* end = nullptr;

    // Copy k has register r under the number r + k * regCount, unless all copies can share it.
    uint32_t regCount = NUR_Shader_GetVirRegCount(shader);
    Vector<bool> isOwn{mm};
    Vector<NUR_Symbol*> variables{mm};  // their duplicates, by first register
};

// ---- the size

// Whether the work of several invocations can be written into one thread. It cannot in a function
// that is called, which has one set of registers, nor with private memory, of which a thread has
// one part.
bool canCut(const NUR_Shader* shader) {
    if (shader->privateMemorySize) return false;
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

// ---- registers

bool isInvocationId(const NUR_Symbol* variable) {
    return isNamed(variable, NUR_NAME_GL_LOCAL_INVOCATION_ID) ||
           isNamed(variable, NUR_NAME_GL_GLOBAL_INVOCATION_ID);
}

// Finds the registers that each invocation needs for itself: all but those of inputs that the code
// only reads. These are the same for the whole work group, unless they are ids.
TZC_ERR findOwnRegisters(TZC_CUTWGSIZE_CONTEXT* ctx) {
    TZC_TRY(ctx->isOwn.resize(ctx->regCount));
    TZC_TRY(ctx->variables.resize(uint64_t{ctx->regCount} * ctx->factor));
    for (const Original& original : ctx->code) {
        forEachOperand(original.inst, [&](const NUR_Operand* operand) {
            if (!namesRegister(operand)) return;
            const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(operand);
            const bool isInput = variable && variable->storageClass == NUR_STORAGE_IN;
            if (isInput && !operand->isDest && !isInvocationId(variable)) return;
            // A store writes no register, and may name a variable that has none.
            const uint32_t reg = firstRegOf(operand->symbol);
            if (reg < ctx->regCount) ctx->isOwn[reg] = true;
        });
    }
    // The numbers for the registers of the other copies; their symbols are made as they are needed.
    NUR_Shader_AllocVirRegs(ctx->shader, ctx->regCount * (ctx->factor - 1));
    return TZC_OK;
}

// The variable to which the registers `distance` further on belong.
TZC_ERR duplicateVariable(TZC_CUTWGSIZE_CONTEXT* ctx, const NUR_Symbol* variable, uint32_t distance,
                          NUR_Symbol** outDuplicate) {
    NUR_Symbol*& known = ctx->variables[variable->firstVirReg + distance];
    if (!known) {
        NUR_Symbol model = *variable;
        model.storageClass = NUR_STORAGE_GLOBAL;
        model.flags &= ~NUR_SYMFLAG_UNUSED;
        model.firstVirReg += distance;
        if (model.endVirReg) model.endVirReg += distance;
        uint32_t id;
        TZC_TRY(NUR_Shader_DuplicateVariable(ctx->shader, &model, &id));
        known = symbolAt(ctx->shader, id);
    }
    *outDuplicate = known;
    return TZC_OK;
}

// What a copy has in place of a register: the register itself in copy 0, or when all can share it.
TZC_ERR findDuplicate(TZC_CUTWGSIZE_CONTEXT* ctx, NUR_Symbol* symbol, uint32_t copy,
                      NUR_Symbol** outDuplicate) {
    const uint32_t reg = firstRegOf(symbol);
    *outDuplicate = symbol;
    if (!copy || reg >= ctx->regCount || !ctx->isOwn[reg]) return TZC_OK;
    const uint32_t distance = copy * ctx->regCount;
    if (symbol->kind == NUR_SYM_VARIABLE) {
        symbol = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        if (!symbol) return TZC_ERR_SYMBOL_NOT_FOUND;
    }
    *outDuplicate = NUR_Shader_FindVirRegSymbol(ctx->shader, reg + distance);
    if (*outDuplicate) return TZC_OK;

    const NUR_Symbol* variable = variableOf(symbol);
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(ctx->shader, NUR_SYM_VIRREG, reg + distance,
                                 typeAt(ctx->shader, symbol->typeId),
                                 variable ? NUR_STORAGE_NONE + 0u : symbol->storageClass, &id));
    NUR_Symbol* duplicate = *outDuplicate = symbolAt(ctx->shader, id);
    duplicate->precision = symbol->precision;
    if (!variable) return TZC_OK;
    NUR_Symbol* owner;
    TZC_TRY(duplicateVariable(ctx, variable, distance, &owner));
    duplicate->variableId = owner->id;
    duplicate->regOffset = symbol->regOffset;
    duplicate->endVirReg = symbol->endVirReg ? symbol->endVirReg + distance : 0;
    return TZC_OK;
}

// No operand has an index register at this level, which would need a duplicate too.
TZC_ERR _tzcHWP_DuplicateOperandSymbol(TZC_CUTWGSIZE_CONTEXT* ctx, NUR_Operand* operand,
                                       uint32_t copy) {
    return namesRegister(operand) ? findDuplicate(ctx, operand->symbol, copy, &operand->symbol)
                                  : TZC_OK;
}

// At the start each copy gets its own ids: copy k is the invocation id * factor + k. An id's fourth
// channel is the chip's, and comes along.
TZC_ERR setUpInputs(TZC_CUTWGSIZE_CONTEXT* ctx) {
    const uint32_t enable = 1 << ctx->dimension;
    Emitter code = Emitter::atEnd(ctx->main);
    for (const uint32_t id : idsOf(ctx->shader->attributes)) {
        const NUR_Symbol* input = symbolAt(ctx->shader, id);
        const uint32_t reg = firstRegOf(input);
        if (reg >= ctx->regCount || !ctx->isOwn[reg]) continue;
        NUR_Symbol* first = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        if (!first) continue;
        const Value all(first, NUR_TYPE_UINT_X4);
        const Value cut = all.channel(ctx->dimension).as(NUR_TYPE_UINT);
        if (isInvocationId(input)) code.into(cut).mul(cut, ctx->factor);
        for (uint32_t copy = 1; copy < ctx->factor; ++copy) {
            NUR_Symbol* own;
            if (!code.check(findDuplicate(ctx, first, copy, &own))) break;
            code.into(Dest(own, NUR_TYPE_UINT_X4)).mov(all);
            if (isInvocationId(input))
                code.into(Dest(own, NUR_TYPE_UINT).only(enable)).add(cut, copy);
        }
    }
    return code.finish();
}

// ---- regions

bool endsRegion(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER || inst->opcode == NUR_OP_RET;
}

// Begins a region at the start and behind each barrier. A loop with a barrier in it is in two of
// them: its head can be reached from the start and from the barrier.
TZC_ERR _tzcHWP_SplitBarrierLoopHeads(TZC_CUTWGSIZE_CONTEXT* ctx) {
    Emitter code = Emitter::atEnd(ctx->main);
    ctx->end = code.newLabel();
    code.check(ctx->regions.push({0, nullptr}));
    for (Original& original : ctx->code) {
        if (original.inst->opcode != NUR_OP_BARRIER) continue;
        original.next = code.newLabel();
        code.check(ctx->regions.push({original.inst->id + 1u, original.next}));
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
        if (!err) err = _tzcHWP_DuplicateOperandSymbol(ctx, operand, copy);
    });
    return err;
}

// Writes one invocation's copy of a region. `following` is the label that will stand behind it.
// In a loop a region can begin in the middle of its code, and run on at the top, as the one behind
// this barrier does:
//
//     top: ADD  x, x, 1             JMP  entry
//          BARRIER             top: ADD  x, x, 1
//          MUL  x, x, 2             JMP  following
//          JMPC top          entry: MUL  x, x, 2
//          RET                      JMPC top
//                        following:
TZC_ERR writeCopy(TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t start, std::span<const uint32_t> places,
                  uint32_t copy, NUR_Label* following) {
    const bool isLastCopy = copy + 1 == ctx->factor;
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
        // Here the invocation ends, or waits at a barrier: on to the next copy, and from the last
        // one to the region which that barrier begins.
        NUR_Label* next = !isLastCopy                  ? following
                          : original && original->next ? original->next
                                                       : ctx->end;
        if (next != following || place != places.back()) code.jump(next);
    }
    code.place(following);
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

TZC_ERR _tzcHWP_ReplicateCodeRange(TZC_CUTWGSIZE_CONTEXT* ctx, uint32_t region,
                                   std::span<const uint32_t> places) {
    const uint32_t start = ctx->regions[region].start;
    if (region) TZC_TRY(copyInst(ctx, ctx->code[start - 1], /*copy=*/0));  // its barrier
    for (uint32_t copy = 0; copy < ctx->factor; ++copy) {
        Emitter code = Emitter::atEnd(ctx->main);
        NUR_Label* following = copy + 1 < ctx->factor             ? code.newLabel()
                               : region + 1 < ctx->regions.size() ? ctx->regions[region + 1].label
                                                                  : ctx->end;
        TZC_TRY(code.finish());
        TZC_TRY(writeCopy(ctx, start, places, copy, following));
    }
    return TZC_OK;
}

// The new code is written behind the old, which then goes.
TZC_ERR replicate(TZC_CUTWGSIZE_CONTEXT* ctx) {
    for (NUR_Inst* inst : instsOf(ctx->main)) {
        inst->id = ctx->code.size();
        TZC_TRY(ctx->code.push({inst}));
    }
    TZC_TRY(findOwnRegisters(ctx));
    TZC_TRY(_tzcHWP_SplitBarrierLoopHeads(ctx));
    TZC_TRY(setUpInputs(ctx));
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

// What cannot be cut stays as it is, and the allocator tells again that registers are short.
TZC_ERR TZC_CUTWGSIZE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfAsked(shader, "Before cut down workGroupSize.");
    TZC_CUTWGSIZE_CONTEXT ctx = {shader, worker->mm};
    if (uint32_t* size = canCut(shader) ? chooseCut(&ctx, hwConfigOf(worker)) : nullptr) {
        report(worker, TZC_PASS_SPOILS_CFG);
        TZC_TRY(replicate(&ctx));
        *size /= ctx.factor;
        shader->layout.compute.cutFactors[ctx.dimension] = static_cast<uint16_t>(ctx.factor);
        NUR_Shader_RenumberInstIds(shader);
    }
    dumpIfAsked(shader, "After cut down workGroupSize.");
    return TZC_OK;
}
