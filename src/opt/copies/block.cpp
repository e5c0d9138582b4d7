// Simple copy propagation: a walk through a block remembers which channels are copies of others,
// and lets their readers read the originals. The moves stay for dead code elimination to find.
//
//     MOV  v, t                 MOV  v, t
//     MUL  x, v, 2              MUL  x, t, 2        v is the copy
//
// Where the instruction just before has computed t, it is the other way round. The move repeats the
// computation, and t counts as the copy. So nobody need read t any more, even where v has other
// writers, as a loop counter has:
//
//     ADD  t, a, b              ADD  t, a, b
//     MOV  v, t                 ADD  v, a, b
//     MUL  x, t, 2              MUL  x, v, 2        t is the copy
#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "opt/common/watchers.h"
#include "opt/copies/sources.h"
#include "opt/passes.h"
#include "support/map.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInput = 0x1,
    kTraceFunctionInput = 0x2,
    kTraceBlockInput = 0x4,
    kTraceChanges = 0x8,
    kTraceBlockOutput = 0x10,
    kTraceFunctionOutput = 0x20,
    kTraceOutput = 0x40,
};

// What the channels of one register are copies of.
struct TZC_SCPP_COPY {
    struct Channel {
        NUR_Inst* inst;         // the move, or what it has become; null when it is no copy
        NUR_Operand* original;  // the source of the move, or the destination of what it has become
    } channels[NUR_CHANNEL_COUNT];
    uint32_t swizzle = NUR_SWIZZLE_XYZW;  // for each channel, which one of the original it copies
};

// Says that this channel of the register is a copy, as `inst` has left it. A write to the copy or
// to its original ends that.
struct CopyWatcher {
    const NUR_Inst* inst;
    uint32_t reg;
    uint32_t channel;
};

struct TZC_SCPP {
    explicit TZC_SCPP(TZC_PASS_WORKER* worker)
        : chains(worker), trace(worker), copies(worker->mm), watchers(worker->mm) {}

    Chains chains;
    Trace trace;
    Map<uint32_t, TZC_SCPP_COPY> copies;  // by register
    Watchers<CopyWatcher> watchers;       // of the copies and of their originals
    bool isChanged = false;
};

void TZC_SCPP_DumpCopy(const Trace& trace, const TZC_SCPP_COPY& copy) {
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT && trace.has(kTraceChanges); ++i) {
        if (!copy.channels[i].inst) continue;
        trace.print(kTraceChanges, "channel%d: symbol %d, swizzle %d\n", i,
                    copy.channels[i].original->symbol->id, nurSwizzleChannel(copy.swizzle, i));
    }
}

// ---- reading the originals

// Lets the source read the original, if all channels that it needs are copies from one register.
TZC_ERR rewriteSource(TZC_SCPP& scpp, NUR_Inst* inst, NUR_Operand* source) {
    const TZC_SCPP_COPY* copy =
        source->kind == NUR_OPND_SYMBOL ? scpp.copies.find(regOf(source)) : nullptr;
    if (!copy) return TZC_OK;
    const uint32_t channels = channelsRead(inst, source);
    const NUR_Operand* original = copy->channels[firstChannel(channels)].original;
    for (const uint32_t channel : Channels(channels)) {
        const TZC_SCPP_COPY::Channel& entry = copy->channels[channel];
        if (!entry.inst || entry.original->symbol != original->symbol) return TZC_OK;
    }
    // The bits of a float are others in another precision.
    if (isHighp(source) != isHighp(original) && isFloat(source) != isFloat(original)) return TZC_OK;
    const uint32_t swizzle = NUR_Swizzle_FillDisabledFromPrevious(
        lanesOf(inst, source), NUR_Swizzle_Merge(source->swizzle, copy->swizzle));
    // Vision instructions take few swizzles. The index of a STARR must stay a temporary, and the
    // original may be something else.
    if (!takesSwizzle(inst, swizzle) || (inst->opcode == NUR_OP_STARR && source == inst->src[0])) {
        return TZC_OK;
    }

    scpp.trace.show(kTraceChanges, "transform instruction:\n", inst);
    forgetUsage(scpp.chains.du, inst, source);
    nameSamePlace(source, original);
    source->swizzle = swizzle;
    for (const uint32_t channel : Channels(channels)) {
        const auto [move, operand] = copy->channels[channel];
        TZC_TRY(scpp.chains.linkLike(inst, source, nurSwizzleChannel(copy->swizzle, channel), move,
                                     operand));
    }
    scpp.isChanged = true;
    scpp.trace.show(kTraceChanges, "to:\n", inst);
    return TZC_OK;
}

// ---- forgetting

// Ends what is known of copies where a copy or its original is written.
void forgetCopies(TZC_SCPP& scpp, const NUR_Inst* inst, const Regs& written) {
    scpp.watchers.written(written, [&](const CopyWatcher& watcher) {
        TZC_SCPP_COPY* copy = scpp.copies.find(watcher.reg);
        if (copy->channels[watcher.channel].inst != watcher.inst) return;
        copy->channels[watcher.channel].inst = nullptr;
        if (!scpp.trace.has(kTraceChanges) || !hasRegNumber(inst->dest)) return;
        scpp.trace.show(kTraceChanges, "according to instruction:\n", inst);
        scpp.trace.print(kTraceChanges, "reset symbol(%d)'s channel%d copy.\n",
                         inst->dest->symbol->id, watcher.channel);
        TZC_SCPP_DumpCopy(scpp.trace, *copy);
    });
}

void forgetAll(TZC_SCPP& scpp) {
    scpp.copies.clear();
    scpp.watchers.clear();
}

void forgetOverwritten(TZC_SCPP& scpp, NUR_Inst* inst) {
    if (isCall(inst)) return forgetAll(scpp);
    forgetCopies(scpp, inst, regsWritten(inst));
    if (!isEmit(inst)) return;  // an EMIT leaves all outputs undefined
    for (const uint32_t reg : arrayOf<uint32_t>(scpp.chains.du->outputRegs)) {
        forgetCopies(scpp, inst, {reg, 1, NUR_ENABLE_XYZW});
    }
}

// ---- remembering

// The channels that `copied` writes are copies of those that the swizzle names of `original`, an
// operand of `inst`.
TZC_ERR remember(TZC_SCPP& scpp, const NUR_Operand* copied, NUR_Inst* inst, NUR_Operand* original,
                 uint32_t swizzle) {
    const uint32_t reg = regOf(copied);
    if (reg == regOf(original)) return TZC_OK;
    TZC_SCPP_COPY copy = scpp.copies.get(reg);
    for (const uint32_t channel : Channels(copied->swizzle)) {
        const uint32_t from = nurSwizzleChannel(swizzle, channel);
        copy.channels[channel] = {inst, original};
        copy.swizzle = nurSwizzleSetChannel(copy.swizzle, channel, from);
        const CopyWatcher watcher = {inst, reg, channel};
        TZC_TRY(scpp.watchers.add({reg, 1, 1u << channel}, watcher));
        if (hasRegNumber(original))
            TZC_TRY(scpp.watchers.add({regOf(original), 1, 1u << from}, watcher));
    }
    scpp.trace.print(kTraceChanges, "update symbol(%d)'s copy to:\n", copied->symbol->id);
    TZC_SCPP_DumpCopy(scpp.trace, copy);
    return scpp.copies.set(reg, copy);
}

bool isPlainCopy(const TZC_SCPP& scpp, NUR_Inst* move) {
    for (const NUR_Operand* operand : {move->dest, move->src[0]}) {
        if (operand->kind != NUR_OPND_SYMBOL || isModifiedOrShifted(operand) ||
            isIndexed(operand) || scpp.chains.hidden.isUnseen(operand) ||
            NUR_Symbol_SpansMultipleRegs(operand->symbol)) {
            return false;
        }
    }
    return hasRegNumber(move->dest) && copiesBits(move) && !namesOutput(move->dest) &&
           scpp.chains.isUsed(move);
}

// Whether the instruction before the move has computed what it moves: one scalar, by simple
// arithmetic, and without overwriting its own sources.
bool canRepeatPrevious(const TZC_SCPP& scpp, NUR_Inst* move) {
    NUR_Inst* previous = move->prev;
    if (move == move->block->first) return false;
    const uint32_t opcode = previous->opcode;
    if (opcode != NUR_OP_ADD && opcode != NUR_OP_SUB && opcode != NUR_OP_MUL &&
        opcode != NUR_OP_DIV && opcode != NUR_OP_LSHIFT && opcode != NUR_OP_RSHIFT) {
        return false;
    }
    const NUR_Operand* result = previous->dest;
    const uint32_t reg = regOf(result);
    return reg != NUR_NONE && reg == regOf(move->src[0]) && !isModifiedOrShifted(result) &&
           move->src[0]->swizzle == NUR_SWIZZLE_XXXX && result->swizzle == NUR_ENABLE_X &&
           move->dest->swizzle == NUR_ENABLE_X && !previous->isPacked &&
           scalarTypeOf(result->typeId) == scalarTypeOf(move->dest->typeId) &&
           std::ranges::none_of(sourcesOf(previous), [&](const NUR_Operand* source) {
               return regOf(source) == reg || scpp.chains.hidden.isUnseen(source);
           });
}

// Makes the move compute what the instruction before it does, whose result becomes the copy.
TZC_ERR repeatPrevious(TZC_SCPP& scpp, NUR_Inst* move) {
    NUR_Inst* previous = move->prev;
    forgetUsages(scpp.chains.du, move);
    TZC_TRY(NUR_Function_DupOperand(functionOf(move), previous->src[1], &move->src[1]));
    NUR_Operand_Copy(move->src[0], previous->src[0]);
    move->opcode = previous->opcode;
    move->srcCount = 2;
    for (const uint32_t i : {0, 1})
        TZC_TRY(copyUsage(scpp.chains.du, move, move->src[i], previous, previous->src[i]));
    scpp.isChanged = true;
    scpp.trace.show(kTraceChanges, "and its previous instruction:\n", previous);
    return remember(scpp, previous->dest, move, move->dest, NUR_SWIZZLE_XXXX);
}

TZC_ERR learnFromMove(TZC_SCPP& scpp, NUR_Inst* move) {
    if (!isPlainCopy(scpp, move)) return TZC_OK;
    if (canRepeatPrevious(scpp, move)) return repeatPrevious(scpp, move);
    // When one reader needs the move anyway, the others go on reading the copy: to read the
    // original would only keep that alive for longer.
    if (!scpp.chains.isOnlyDefOfItsUses(move)) return TZC_OK;
    scpp.trace.show(kTraceChanges, "according to mov instruction:\n", move);
    return remember(scpp, move->dest, move, move->src[0], move->src[0]->swizzle);
}

// ---- the walk

TZC_ERR TZC_SCPP_PerformOnBB(TZC_SCPP& scpp, const TZC_BASIC_BLOCK* block) {
    scpp.trace.show(kTraceBlockInput, "bb before scpp from mov:\n", block);
    for (NUR_Inst* inst : instsOf(block)) {
        if (!scpp.copies.empty()) {
            // These read whole arrays, and a copy is of one register.
            const bool takesCopies = inst->opcode != NUR_OP_LDARR && inst->opcode != NUR_OP_COPY;
            for (NUR_Operand* source : sourcesOf(inst)) {
                if (takesCopies) TZC_TRY(rewriteSource(scpp, inst, source));
            }
            forgetOverwritten(scpp, inst);
        }
        if (inst->opcode == NUR_OP_MOV) TZC_TRY(learnFromMove(scpp, inst));
    }
    forgetAll(scpp);
    scpp.trace.show(kTraceBlockOutput, "bb after scpp from mov:\n", block);
    return TZC_OK;
}

TZC_ERR TZC_SCPP_PerformOnFunction(TZC_SCPP& scpp, const NUR_Function* function) {
    scpp.trace.show(kTraceFunctionInput, "function before scpp:\n", function);
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (block->first) TZC_TRY(TZC_SCPP_PerformOnBB(scpp, block));
    }
    scpp.trace.show(kTraceFunctionOutput, "function after scpp:\n", function);
    return TZC_OK;
}

TZC_ERR TZC_SCPP_PerformOnShader(TZC_SCPP& scpp, const NUR_Shader* shader) {
    for (const NUR_Function* function : functionsOf(shader))
        TZC_TRY(TZC_SCPP_PerformOnFunction(scpp, function));
    return TZC_OK;
}

TZC_ERR TZC_SCPP_Init(TZC_SCPP& scpp, const NUR_Shader* shader) {
    scpp.trace.print(kAnyTrace, "Simple Copy Propagation start for shader(%d)\n", shader->id);
    scpp.trace.shader(kTraceInput, "Before Simple Copy Propagation.");
    TZC_TRY(scpp.chains.open());
    return scpp.watchers.open(shader);
}

void TZC_SCPP_Final(TZC_SCPP& scpp) {
    if (!scpp.isChanged) return;
    scpp.chains.close();
    scpp.trace.dump(kTraceOutput, "After Simple Copy Propagation.");
}

bool isInWindow(const TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_SCPP_OPTIONS>(worker);
    return !optionsLeaveOut(shaderOf(worker)->id, options->bs, options->as);
}

}  // namespace

void TZC_SCPP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_SCPP;
}

uint32_t TZC_SCPP_NeedRun(TZC_PASS_WORKER* worker) {
    const auto isCopy = [](const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_MOV && inst->src[0]->kind == NUR_OPND_SYMBOL &&
               !namesOutput(inst->dest);
    };
    return Trace(worker).has(kAnyTrace) ||
           (isInWindow(worker) && anyInst(shaderOf(worker), isCopy));
}

TZC_ERR TZC_SCPP_Perform(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    TZC_SCPP scpp(worker);
    if (!isInWindow(worker)) {
        scpp.trace.print(kAnyTrace, "Simple Copy Propagation skip shader(%d)\n", shader->id);
        return TZC_OK;
    }
    TZC_TRY(TZC_SCPP_Init(scpp, shader));
    TZC_TRY(TZC_SCPP_PerformOnShader(scpp, shader));
    TZC_SCPP_Final(scpp);
    return TZC_OK;
}
