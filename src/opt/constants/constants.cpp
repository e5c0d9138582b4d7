// Constant propagation and folding: a data-flow analysis finds the register channels that hold the
// same constant whenever a block is entered, and one more walk rewrites the code with that:
//
//     MOV  a, 2                         MOV  a, 2
//     ADD  b, a, 3                      MOV  b, 5
//     MUL  c, x, b                      MUL  c, x, 5
//
// Nothing is constant at the start of a function or behind a call. A block keeps a list of its
// constants, not a state for every channel. The list comes from the first way that reaches the
// block and only shrinks from then on, so the analysis ends.
//
// Jumps whose condition is known then are decided: chains that are built next follow no way that is
// never taken.
#include "opt/constants/constants.h"

#include "analysis/cfg.h"
#include "opt/common/unread.h"
#include "opt/constants/block_order.h"
#include "opt/constants/state.h"
#include "opt/passes.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInput = 0x1,
    kTraceOutput = 0x2,
};

constexpr uint32_t kMostFacts = 1 << 20;  // in one function; blocks reached later get none
constexpr uint32_t kManyChanges = 16;     // are worth a search for what they have made needless

struct Fact {
    TZC_CPF_CONST_KEY key;
    TZC_CPF_CONST constant;
};
// A run in the facts of a function.
struct Facts {
    uint32_t first;
    uint32_t count;
};

// The first and the last block that name a register.
struct Stretch {
    uint32_t first = UINT32_MAX;
    uint32_t last = 0;
};

struct TZC_CPF_BB_FLOW {
    TZC_BASIC_BLOCK* block;  // null until a way reaches it
    Facts in;
    Facts out;  // for the trace only
};

struct Flow {
    explicit Flow(TZC_CPF& forCpf)
        : cpf(forCpf), blocks(cpf.mm), facts(cpf.mm), order(cpf.mm), places(cpf.mm) {}

    std::span<Fact> factsOf(Facts run) const { return {facts.data() + run.first, run.count}; }

    TZC_CPF& cpf;
    Vector<TZC_CPF_BB_FLOW> blocks;  // by node id
    Vector<Fact> facts;
    BlockOrder order;
    Vector<Stretch> places;  // by register
};

// ---- the trace

void tzcCPF_DumpFlow(const Flow& flow, Facts run) {
    for (const auto& [key, constant] : flow.factsOf(run)) {
        const char channel = "xyzw"[key.channel];
        const Trace& trace = flow.cpf.trace;
        if (isFloatType(constant.typeId)) {
            trace.print(kTraceConstants, "\ttemp[%d].%c(%f)", key.reg, channel,
                        double{std::bit_cast<float>(constant.bits)});
        } else if (typeFlagsOf(constant.typeId) & NUR_BUILTIN_SIGNED) {
            trace.print(kTraceConstants, "\ttemp[%d].%c(%d)", key.reg, channel, constant.bits);
        } else {
            trace.print(kTraceConstants, "\ttemp[%d].%c(%u)", key.reg, channel, constant.bits);
        }
    }
}

void tzcCPF_DumpBBFlow(const Flow& flow, const char* title, uint32_t id) {
    const Trace& trace = flow.cpf.trace;
    if (!trace.has(kTraceConstants)) return;
    if (title) trace.show(kTraceConstants, title);
    trace.print(kTraceConstants, "BB[%d] IN FLOW", id);
    tzcCPF_DumpFlow(flow, flow.blocks[id].in);
    trace.print(kTraceConstants, "BB[%d] OUT FLOW", id);
    tzcCPF_DumpFlow(flow, flow.blocks[id].out);
    for (const Fact& fact : flow.factsOf(flow.blocks[id].in)) {
        const auto isAboutIt = [&](const Fact& other) {
            return tzcCPF_ConstKeyEqual(fact.key, other.key);
        };
        if (std::ranges::any_of(flow.factsOf(flow.blocks[id].out), isAboutIt)) continue;
        trace.print(kTraceConstants, "\ttemp[%d].%c(changed to non-const)", fact.key.reg,
                    "xyzw"[fact.key.channel]);
    }
    trace.show(kTraceConstants, "\n");
}

// ---- the analysis

TZC_ERR findPlaces(Flow& flow, const TZC_CFG* cfg) {
    TZC_TRY(flow.places.resize(NUR_Shader_GetVirRegCount(flow.cpf.shader), Stretch()));
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        for (NUR_Inst* inst : instsOf(block)) {
            forEachOperand(inst, [&](NUR_Operand* operand) {
                if (!hasRegNumber(operand)) return;
                const Regs regs = !mayTouchArray(inst) ? Regs{regOf(operand), 1}
                                  : operand->isDest    ? regsWritten(inst)
                                                       : regsRead(inst, operand);
                for (uint32_t reg = regs.first;
                     reg < std::min(regs.first + regs.count, flow.places.size()); ++reg) {
                    Stretch& place = flow.places[reg];
                    place = {std::min(place.first, block->node.id),
                             std::max(place.last, block->node.id)};
                }
            });
        }
    }
    return TZC_OK;
}

TZC_ERR tzcCPF_SetConstValue(Flow& flow, Facts& run, TZC_CPF_CONST_KEY key,
                             TZC_CPF_CONST constant) {
    ++run.count;
    return flow.facts.push({key, constant});
}

// Saves what is constant now and may be asked for from the block on. A register that only one block
// names can hold no constant when that is entered. Nor is one asked for that is last named above
// the block's nest of loops, since no way leads back there.
TZC_ERR saveConstants(Flow& flow, uint32_t id, Facts& run) {
    run = {flow.facts.size(), 0};
    if (run.first > kMostFacts) return TZC_OK;
    for (const TZC_CPF_CONST_KEY key : flow.cpf.constants.keys()) {
        const Stretch& place = flow.places[key.reg];
        if (place.first == place.last || place.last < flow.order.nestStart(id)) continue;
        if (const MaybeConstant constant = flow.cpf.constants.get(key))
            TZC_TRY(tzcCPF_SetConstValue(flow, run, key, *constant));
    }
    return TZC_OK;
}

TZC_ERR tzcCPF_LoadInValues(Flow& flow, uint32_t id) {
    flow.cpf.constants.forgetAll();
    for (const Fact& fact : flow.factsOf(flow.blocks[id].in))
        TZC_TRY(flow.cpf.constants.set(fact.key, fact.constant));
    return TZC_OK;
}

TZC_ERR tzcCPF_AddToWorklist(Flow& flow, const TZC_BASIC_BLOCK* block, uint32_t from) {
    const uint32_t id = block->node.id;
    if (!flow.order.isWaiting(id)) flow.cpf.trace.print(kTraceConstants, "Adding BB[%d]", id);
    return flow.order.add(block, from);
}

// One more way into the block, with what is constant now.
TZC_ERR reach(Flow& flow, TZC_BASIC_BLOCK* block, uint32_t from) {
    const uint32_t id = block->node.id;
    TZC_CPF_BB_FLOW& state = flow.blocks[id];
    if (!std::exchange(state.block, block)) {
        TZC_TRY(saveConstants(flow, id, state.in));
        return tzcCPF_AddToWorklist(flow, block, from);
    }
    tzcCPF_DumpBBFlow(flow, "before merge predecesors\n", id);
    const auto facts = flow.factsOf(state.in);
    // The same bits agree whatever their types, but a half is held as a float (state.h): its own
    // bits are others.
    const auto lost = std::remove_if(facts.begin(), facts.end(), [&](const Fact& fact) {
        const MaybeConstant now = flow.cpf.constants.get(fact.key);
        return !now || now->bits != fact.constant.bits ||
               (now->typeId == NUR_TYPE_HALF) != (fact.constant.typeId == NUR_TYPE_HALF);
    });
    const auto lostCount = static_cast<uint32_t>(facts.end() - lost);
    state.in.count -= lostCount;
    tzcCPF_DumpBBFlow(flow, "merge bb\n", id);
    return lostCount ? tzcCPF_AddToWorklist(flow, block, from) : TZC_OK;
}

// A jump that compares numbers goes one way only. What the analysis knows does not count here: it
// may still lose that.
bool isTaken(const TZC_BASIC_BLOCK* block, const TZC_CFG_EDGE* edge) {
    const NUR_Inst* last = block->last;
    if (!last || !isConditionalJump(last) || !tzcCFG_GetSecondSuccBB(block) ||
        !NUR_Inst_CanEvaluateCondition(last))
        return true;
    return (edge->kind == TZC_EDGE_TRUE) == (NUR_Inst_EvaluateCondition(last, nullptr) != 0);
}

// Goes through the block with the constants known at its start, to learn those at its end, or to
// rewrite the code.
TZC_ERR walk(Flow& flow, const TZC_BASIC_BLOCK* block, CpfMode mode) {
    TZC_TRY(tzcCPF_LoadInValues(flow, block->node.id));
    // Computes the result where all sources are known; kRewrite also puts the constants in.
    for (NUR_Inst* inst : instsOf(block)) TZC_TRY(tzcCPF_EvaluateInst(flow.cpf, inst, mode));
    return TZC_OK;
}

TZC_ERR tzcCPF_AnalyzeBB(Flow& flow, const TZC_BASIC_BLOCK* block) {
    const uint32_t id = block->node.id;
    const bool isTraced = flow.cpf.trace.has(kTraceConstants);
    const TZC_BASIC_BLOCK* next = tzcCFG_GetFirstSuccBB(block);
    // Nothing follows that could use what is known at its end.
    const bool isLast = !next || (next->flowKind == TZC_FLOW_EXIT && !next->first &&
                                  !tzcCFG_GetSecondSuccBB(block));
    if (isLast && !isTraced) return TZC_OK;
    tzcCPF_DumpBBFlow(flow, "before walk through bb\n", id);
    TZC_TRY(walk(flow, block, CpfMode::kAnalyze));
    if (isTraced) TZC_TRY(saveConstants(flow, id, flow.blocks[id].out));
    for (const TZC_CFG_EDGE* edge : successorEdgesOf<TZC_CFG_EDGE>(block)) {
        if (isTaken(block, edge))
            TZC_TRY(reach(flow, reinterpret_cast<TZC_BASIC_BLOCK*>(edge->edge.neighbour), id));
    }
    tzcCPF_DumpBBFlow(flow, "after walk through bb\n", id);
    return TZC_OK;
}

TZC_ERR analyze(Flow& flow, const TZC_CFG* cfg) {
    TZC_TRY(flow.blocks.resize(tzcDG_GetNextNodeId(&cfg->graph)));
    // A function of one block has no other to hand its constants to.
    const auto hasCode = [](const TZC_BASIC_BLOCK* block) { return block->first != nullptr; };
    if (std::ranges::count_if(blocksOf(cfg), hasCode) < 2 && !flow.cpf.trace.has(kTraceConstants))
        return TZC_OK;
    TZC_TRY(findPlaces(flow, cfg));
    flow.cpf.constants.forgetAll();
    TZC_TRY(flow.order.open(cfg));
    TZC_TRY(reach(flow, entryBlock(cfg), 0));
    for (;;) {
        uint32_t id;
        TZC_TRY(flow.order.takeNext(&id));
        if (id == NUR_NONE) break;
        flow.cpf.trace.print(kTraceConstants, "Analyze BB[%d]", id);
        TZC_TRY(tzcCPF_AnalyzeBB(flow, flow.blocks[id].block));
    }
    flow.cpf.trace.show(kTraceConstants,
                        "\n=== Control Flow Graph with constant data flow information ===\n");
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg))
        tzcCPF_DumpBBFlow(flow, /*title=*/nullptr, block->node.id);
    flow.cpf.trace.show(kTraceConstants, "\n");
    return TZC_OK;
}

// ---- functions

// Where no instruction makes the first one, there is nothing to find.
bool hasConstants(TZC_CPF& cpf, const NUR_Function* function) {
    cpf.constants.forgetAll();
    for (const NUR_Inst* inst : instsOf(function)) {
        if (makesConstants(cpf, inst)) return true;
    }
    return false;
}

TZC_ERR tzcCPF_PerformOnFunction(TZC_CPF& cpf, const NUR_Function* function) {
    if (!hasConstants(cpf, function) && !cpf.trace.has(kAnyTrace)) return TZC_OK;
    Flow flow(cpf);
    TZC_TRY(analyze(flow, cfgOf(function)));
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function)))
        TZC_TRY(walk(flow, block, CpfMode::kRewrite));
    return TZC_OK;
}

// A jump whose condition compares constants always goes, or never.
TZC_ERR decideJumps(const NUR_Function* function, bool* outChanged) {
    for (NUR_Inst* inst : instsOf(function)) {
        if (!isConditionalJump(inst) || !NUR_Inst_CanEvaluateCondition(inst)) continue;
        *outChanged = true;
        if (NUR_Inst_EvaluateCondition(inst, nullptr)) {
            becomeJump(inst);
        } else {
            TZC_TRY(NUR_Function_ChangeInstToNop(functionOf(inst), inst));
        }
    }
    return TZC_OK;
}

bool isTreated(const TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_CPF_OPTIONS>(worker);
    const NUR_Shader* shader = shaderOf(worker);
    return !optionsLeaveOut(shader->id, options->bs, options->as);
}

}  // namespace

TZC_ERR tzcCPF_RunOnFunction(NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig, TZC_MM* mm,
                             NUR_Function* function, uint32_t* outChanged) {
    HiddenRegs hidden(mm);
    TZC_TRY(hidden.find(shader));
    TZC_CPF cpf(shader, hwConfig, hidden, mm, Trace());
    TZC_TRY(cpf.constants.open(NUR_Shader_GetVirRegCount(shader)));
    TZC_TRY(tzcCPF_PerformOnFunction(cpf, function));
    if (outChanged && cpf.changeCount) *outChanged = 1;
    return TZC_OK;
}

void TZC_CPF_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_CPF;
}

uint32_t TZC_CPF_NeedRun(TZC_PASS_WORKER* worker) {
    return isTreated(worker) || Trace(worker).has(kAnyTrace);
}

TZC_ERR TZC_CPF_Perform(TZC_PASS_WORKER* worker) {
    HiddenRegs hidden(worker->mm);
    TZC_CPF cpf(shaderOf(worker), hwConfigOf(worker), hidden, worker->mm, Trace(worker));
    if (!isTreated(worker)) {
        cpf.trace.print(kAnyTrace, "Constant Propagation and Folding skips shader(%d)\n",
                        cpf.shader->id);
        return TZC_OK;
    }
    NUR_Shader_RenumberInstIds(cpf.shader);
    cpf.trace.shader(kTraceInput, "Shader before Constant Propagation and Folding");
    TZC_TRY(hidden.findAndNote(cpf.shader, builtChains(worker)));
    TZC_TRY(cpf.constants.open(NUR_Shader_GetVirRegCount(cpf.shader)));
    for (const NUR_Function* function : functionsOf(cpf.shader))
        TZC_TRY(tzcCPF_PerformOnFunction(cpf, function));
    if (cpf.changeCount) report(worker, TZC_PASS_SPOILS_DEF_USE);
    bool areJumpsChanged = false;
    for (const NUR_Function* function : functionsOf(cpf.shader))
        TZC_TRY(decideJumps(function, &areJumpsChanged));
    if (areJumpsChanged) report(worker, TZC_PASS_SPOILS_CFG);
    // What only told constants is no longer read.
    if (cpf.changeCount > kManyChanges && cpf.shader->mainFunction)
        TZC_TRY(removeUnread(worker, hidden, /*chains=*/nullptr,
                             [](const NUR_Function*) { return true; }));
    cpf.trace.dump(kTraceOutput, "Shader after Constant Propagation and Folding");
    return TZC_OK;
}
