// Instruction scheduling: within each block, work is moved between a load and the first use of its
// result. How many instructions are wanted there, the load's *bubble*, depends on how many other
// threads can run meanwhile, and so on the registers that each needs.
//
//     LOAD  a, block, 0             LOAD  a, block, 0
//     ADD   x, a, 1                 MUL   y, u, v
//     MUL   y, u, v                 ADD   x, a, 1
#include <algorithm>
#include <atomic>

#include "codegen/passes.h"
#include "codegen/schedule/dag.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/opcode_table.h"
#include "nur/dump/flow.h"
#include "nur/dump/trace.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::is;

namespace {

constexpr char kEquals[] = "========================================================";

// Numbers the functions of all compiles, for the option that schedules only some of them.
std::atomic<uint32_t> functionCounter;

// ---- the bubbles

// A guess, before registers are allocated: one for each input and output, and more for temporaries
// the longer the code is.
uint32_t estimateRegCount(const NUR_Shader* shader) {
    constexpr struct {
        uint32_t instCount;
        uint32_t regCount;
    } kTemporaries[] = {{1000, 14}, {600, 12}, {300, 10}, {120, 6}, {70, 5}, {30, 3}, {10, 2}};
    uint32_t count = shader->kind == NUR_SHADER_FRAGMENT;  // for its position
    for (const NUR_IdList* list : {&shader->attributes, &shader->outputs}) {
        for (const uint32_t id : idsOf(*list))
            count += NUR_Symbol_GetVirRegCount(shader, symbolAt(shader, id));
    }
    for (const auto& [instCount, regCount] : kTemporaries) {
        if (NUR_Shader_GetTotalInstCount(shader) > instCount) return count + regCount;
    }
    return count;
}

uint32_t divide(uint32_t a, uint32_t b) {
    return b ? a / b : 0;
}

// What is volatile may change unseen, and so by way of an image: storage blocks may then share
// their memory with one.
bool hasVolatileUniform(const NUR_Shader* shader) {
    return std::ranges::any_of(idsOf(shader->uniforms), [shader](uint32_t id) {
        return symbolAt(shader, id)->qualifier & NUR_QUALIFIER_VOLATILE;
    });
}

void computeBubbles(TZC_IS_CONTEXT* ctx) {
    constexpr uint32_t kMaxRegCount = 14;  // that are counted; the chip has more
    const NUR_Shader* shader = ctx->shader;
    const TZC_IS_OPTIONS* options = ctx->options;
    const ztHW_CAPS& caps = ctx->hw->caps;
    TZC_MC_HW_LATENCY_INFO& latency = ctx->latency;
    tzcMC_GetHwLatencyInfo(&caps, &latency);
    const uint32_t regCount = options->reg_count        ? options->reg_count
                              : shader->isRegsAllocated ? shader->hwRegCount
                                                        : estimateRegCount(shader);
    ctx->regCount = std::clamp(regCount, 1u, kMaxRegCount);

    // While a thread waits for a load, the others each issue an instruction. With 4 threads, and a
    // cycle for each instruction, 3 cycles pass between two instructions of one thread. So a load
    // of 30 cycles wants 9 instructions behind it. Where the driver has not described the register
    // file, there are no threads, and no bubbles.
    const uint32_t threads =
        divide(caps.tempRegFileSize, latency.registerFileDivisor) / ctx->regCount;
    const uint32_t covered = (threads > 1 ? threads - 1 : threads) * latency.issueCycles;
    const auto bubbleOf = [covered](uint32_t given, uint32_t cycles) {
        return divide(std::max(given ? given : cycles, 1u) - 1, covered);
    };
    ctx->textureBubble = bubbleOf(options->texld_cycles, latency.textureLoad);
    ctx->memoryBubble = bubbleOf(options->memld_cycles, latency.memoryLoad);
    ctx->cacheBubble = bubbleOf(options->cacheld_cycles, latency.cacheLoad);
    // Between two loads, where several cores share one way to the memory (threadBudget is the
    // number of cores).
    ctx->interfaceBubble = std::max(divide(caps.threadBudget, latency.interfaceCount), 1u) - 1;

    if (!traces(ctx, TZC_IS_TRACE_SET_UP)) return;
    say(ctx->dumper, "%s\nInstruction Scheduling Initialization\n%s\n", kStars, kStars);
    say(ctx->dumper, "register count: %d\n", ctx->regCount);
    say(ctx->dumper, "texld dep bubble: %d\nmemld dep bubble: %d\ncacheld dep bubble: %d\n",
        ctx->textureBubble, ctx->memoryBubble, ctx->cacheBubble);
    say(ctx->dumper, "texld interface bubble: %d\nmemld interface bubble: %d\n",
        ctx->interfaceBubble, ctx->interfaceBubble);
}

// ---- one block

// How many instructions get their result from where: REG for all that load nothing.
struct Census {
    uint32_t byProducer[TZC_IS_CACHE + 1] = {};
    bool hasVision = false;  // other than loads

    explicit Census(const TZC_IS_RANGE& range) {
        for (const NUR_Inst* inst : InstRange(range.first, range.last)) {
            const uint32_t opcode = inst->opcode;
            ++byProducer[_tzcIS_GetProducer(opcode)];
            hasVision |=
                isVision(opcode) && opcode != NUR_OP_VX_IMG_LOAD && opcode != NUR_OP_VX_IMG_LOAD_3D;
        }
    }
};

// Why the block keeps its order; null when it does not.
const char* findObjection(const TZC_IS_CONTEXT* ctx, const Census& census, uint32_t count) {
    const uint32_t loads = std::max(census.byProducer[TZC_IS_TEX], census.byProducer[TZC_IS_MEM]);
    // With this option a block must have enough else to cover its loads.
    if (ctx->options->bandwidth_only && count <= loads * (1 + ctx->interfaceBubble) + 1) {
        return "the bandwidth ratio is not met";
    }
    if (isDebugging()) return "a debugger wants the order of the source";
    return census.hasVision && !ctx->options->vx_on ? "it contains VX instructions" : nullptr;
}

void traceBlockTitle(const TZC_IS_CONTEXT* ctx, const char* what) {
    say(ctx->dumper, "%s\nInstruction Scheduling %s for BB %d\n%s\n", kStars, what,
        ctx->block->node.id, kStars);
}

void traceBlock(const TZC_IS_CONTEXT* ctx, uint32_t bit, const char* what) {
    if (!traces(ctx, bit)) return;
    traceBlockTitle(ctx, what);
    (void)tzcCFG_DumpBB(ctx->dumper, ctx->block, 1);
}

// Puts the block's instructions into the order that was found. They only change places within the
// block, so the control flow stays, and before register allocation def-use holds too.
void relink(const TZC_IS_CONTEXT* ctx, const TZC_IS_RANGE& range) {
    TZC_BASIC_BLOCK* block = ctx->block;
    TZC_BI_LIST* list = &functionOf(block)->insts;
    NUR_Inst* place = range.first;
    for (const uint32_t node : ctx->order) {
        NUR_Inst* inst = ctx->dag.nodes[node].inst;
        if (inst == place) {
            place = place->next;
            continue;
        }
        tzcBILST_Remove(list, &inst->links);
        tzcBILST_InsertBefore(list, &place->links, &inst->links);
    }
    if (block->first == range.first) block->first = ctx->dag.nodes[ctx->order.front()].inst;
    if (block->last == range.last) block->last = ctx->dag.nodes[ctx->order.back()].inst;
}

TZC_ERR reorder(TZC_IS_CONTEXT* ctx, const TZC_IS_RANGE& range) {
    const uint32_t algorithm = ctx->options->algorithm;
    // Finds which instructions must stay behind which. A tour also needs a node for its end.
    TZC_TRY(_tzcIS_BuildDAG(ctx, range));
    TZC_TRY(algorithm == TZC_IS_TOUR ? _tzcIS_PrepareTour(ctx) : _tzcIS_FinishDAG(&ctx->dag));
    if (traces(ctx, TZC_IS_TRACE_DAG)) {
        traceBlockTitle(ctx, "DAG");
        _tzcIS_DumpDAG(ctx);
    }
    // The list takes one instruction after the other, of those whose sources are there. The tour
    // zips paths of the graph until one is left.
    if (algorithm == TZC_IS_LIST || algorithm == TZC_IS_TOUR) {
        ctx->order.clear();
        TZC_TRY(algorithm == TZC_IS_TOUR ? _tzcIS_TourScheduleBB(ctx) : _tzcIS_ListScheduleBB(ctx));
        relink(ctx, range);
    }
    _tzcIS_DestroyDAG(&ctx->dag);
    return TZC_OK;
}

TZC_ERR scheduleBlock(TZC_IS_CONTEXT* ctx, TZC_BASIC_BLOCK* block, bool* outHasWork) {
    const TZC_IS_OPTIONS* options = ctx->options;
    const TZC_IS_RANGE range = _tzcIS_GetBBSchedRange(block);  // without its labels and its jump
    if (range.count < 2 || range.count > options->bb_ceiling) return TZC_OK;
    const Census census(range);
    // With this option a block without a load keeps its order.
    if (options->lli_only && census.byProducer[TZC_IS_REG] == range.count) return TZC_OK;
    *outHasWork = true;
    ctx->block = block;
    if (optionsLeaveOut(block->node.id, options->bb, options->ab)) {
        if (traces(ctx)) say(ctx->dumper, "Instruction Scheduling skips BB(%d)\n", block->node.id);
        return TZC_OK;
    }
    traceBlock(ctx, TZC_IS_TRACE_INPUT_BLOCK, "Start");
    if (const char* objection = findObjection(ctx, census, range.count)) {
        if (!traces(ctx, TZC_IS_TRACE_OUTPUT_BLOCK)) return TZC_OK;
        traceBlockTitle(ctx, "End");
        say(ctx->dumper, "Not scheduled because %s.\n", objection);
        return TZC_OK;
    }
    TZC_TRY(reorder(ctx, range));
    traceBlock(ctx, TZC_IS_TRACE_OUTPUT_BLOCK, "End");
    return TZC_OK;
}

TZC_ERR scheduleFunction(TZC_IS_CONTEXT* ctx, NUR_Function* function) {
    const uint32_t number = functionCounter.fetch_add(1, std::memory_order_relaxed);
    const char* name = textAt(ctx->shader, symbolAt(ctx->shader, function->symbolId)->nameId);
    const TZC_CFG* cfg = cfgOf(function);
    if (!cfg || optionsLeaveOut(number, ctx->options->bf, ctx->options->af)) {
        if (traces(ctx)) say(ctx->dumper, "Instruction Scheduling skips function(%d)\n", number);
        return TZC_OK;
    }
    if (traces(ctx)) {
        say(ctx->dumper, "%s\nInstruction Scheduling Start for function %s(%d)\n%s\n", kStars, name,
            number, kStars);
    }
    if (traces(ctx, TZC_IS_TRACE_INPUT_CFG)) {
        say(ctx->dumper, "%s\nInstruction Scheduling: input cfg of function %s\n%s\n", kStars, name,
            kStars);
        (void)tzcCFG_Dump(ctx->dumper, cfg, 1);
    }
    bool hasWork = false;
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) TZC_TRY(scheduleBlock(ctx, block, &hasWork));
    if (!ctx->shader->isRegsAllocated && !isDebugging()) TZC_TRY(delayCopies(function));
    if (traces(ctx, TZC_IS_TRACE_OUTPUT_CFG)) {
        say(ctx->dumper, "%s\nInstruction Scheduling: output cfg of function %s: %s\n%s\n", kStars,
            name, hasWork ? "scheduled" : "not scheduled", kStars);
        (void)tzcCFG_Dump(ctx->dumper, cfg, 1);
    }
    if (traces(ctx)) {
        say(ctx->dumper, "%s\nInstruction Scheduling End for function %s(%d)\n%s\n", kEquals, name,
            number, kEquals);
    }
    return TZC_OK;
}

}  // namespace

// ---- the pass

void TZC_IS_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_IS;
}

uint32_t TZC_IS_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_IS_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    TZC_IS_CONTEXT ctx = {shader, hwConfigOf(worker), optionsOf<TZC_IS_OPTIONS>(worker),
                          worker->dumper, worker->mm};
    if (optionsLeaveOut(shader->id, ctx.options->bs, ctx.options->as)) {
        if (traces(&ctx)) say(ctx.dumper, "Instruction Scheduling skips shader(%d)\n", shader->id);
        return TZC_OK;
    }
    if (traces(&ctx)) say(ctx.dumper, "Instruction Scheduling starts for shader(%d)\n", shader->id);
    if (NUR_Shader_GetTotalInstCount(shader)) {
        computeBubbles(&ctx);
        ctx.mayOverlapImages = hasVolatileUniform(shader);
        for (NUR_Function* function : functionsOf(shader))
            TZC_TRY(scheduleFunction(&ctx, function));
        NUR_Shader_RenumberInstIds(shader);
        // The second run comes when registers are allocated. Its order keeps to them alone, and no
        // more to the virtual registers that def-use speaks of.
        const bool isSecondRun = ctx.options->instance;
        if (isSecondRun) report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    if (traces(&ctx)) say(ctx.dumper, "Instruction Scheduling ends for shader(%d)\n", shader->id);
    dumpIfAsked(shader, "After Instruction Scheduling.");
    return TZC_OK;
}
