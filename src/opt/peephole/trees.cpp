// Patterns over the tree of instructions that computes one channel of a result. A rule set is data:
// checks on the tree, and steps that describe one instruction to take the root's place. The inner
// instructions stay, for dead code elimination to judge.
//
// The nodes lie as in a heap: those of node k's first two sources are 2k + 1 and 2k + 2.
#include <cmath>

#include "opt/peephole/peephole.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

constexpr uint32_t kNodeCount = 15;

struct Node {
    NUR_Inst* inst;  // null where the tree ends
    uint32_t channel;
    bool isBuilt;
};

// One channel of an operand of the replacement: a value, or a channel of a source in the tree.
struct Piece {
    NUR_Inst* inst;
    NUR_Operand* source;
    uint32_t value;  // or channel
};

struct ResultOperand {
    uint32_t scalarTypeId;
    uint32_t count;
    Piece pieces[NUR_CHANNEL_COUNT];
};

struct Result {
    uint32_t opcode;  // NUR_OP_NOP when there is none
    ResultOperand operands[3];
};

struct Tree;
using Args = std::span<const uint32_t>;

struct TZC_PH_RULE_RECORD {
    const char* name;
    uint32_t (*run)(Tree& tree, Args args);
    uint32_t argCount;
    uint32_t args[6];
    uint32_t expected;
};

struct RuleSet {
    uint32_t opcode;
    TZC_PH_RULE_RECORD isExpanded;
    std::span<const TZC_PH_RULE_RECORD> checks;
    std::span<const TZC_PH_RULE_RECORD> steps;
};

struct Tree {
    TZC_PH_CONTEXT& context;
    const RuleSet& rules;
    Node nodes[kNodeCount];
    uint32_t target;  // the node that may be expanded
    Result result;
};

// ---- the tree, built as far as the rules look

const Node& nodeAt(Tree& tree, uint32_t index);

// The instruction of the block that alone writes the channel, when its result is read as it is.
NUR_Inst* writerOf(const Chains& chains, NUR_Inst* inst, const NUR_Operand* source,
                   uint32_t channel) {
    NUR_Inst* writer = nullptr;
    for (const uint32_t index : chains.defsOf(inst, source)) {
        const TZC_DU_DEF* def = defAt(chains.du, index);
        if (def->channel == channel && std::exchange(writer, def->inst)) return nullptr;
    }
    const uint32_t scalar = scalarTypeOf(inst->dest->typeId);
    const bool isPlain =
        writer && comesBefore(writer, inst) && !isModifiedOrShifted(writer->dest) &&
        !isModifiedOrShifted(source) && !chains.hidden.has(source) && hasPlainType(writer->dest) &&
        scalarTypeOf(source->typeId) == scalar && scalarTypeOf(writer->dest->typeId) == scalar;
    return isPlain ? writer : nullptr;
}

Node TZC_PH_BuildTreeNode(Tree& tree, uint32_t index) {
    const uint32_t above = (index - 1) / 2;
    const uint32_t slot = (index - 1) % 2;
    const Node parent = nodeAt(tree, above);
    const TZC_PH_RULE_RECORD& header = tree.rules.isExpanded;
    tree.target = above;
    if (!parent.inst || slot >= parent.inst->srcCount || !hasRegNumber(parent.inst->src[slot]) ||
        header.run(tree, {header.args, header.argCount}) != header.expected) {
        return {.isBuilt = true};
    }
    const NUR_Operand* source = parent.inst->src[slot];
    const uint32_t channel = nurSwizzleChannel(source->swizzle, parent.channel);
    return {writerOf(tree.context.chains, parent.inst, source, channel), channel, true};
}

const Node& nodeAt(Tree& tree, uint32_t index) {
    if (!tree.nodes[index].isBuilt) tree.nodes[index] = TZC_PH_BuildTreeNode(tree, index);
    return tree.nodes[index];
}

// The source of a node, which an earlier check must have found.
NUR_Operand* sourceAt(Tree& tree, uint32_t node, uint32_t source) {
    return nodeAt(tree, node).inst->src[source];
}

// ---- checks

uint32_t _TZC_PH_Func_NodeLevelBelow(Tree& tree, Args args) {
    return args[0] > static_cast<uint32_t>(std::bit_width(tree.target));
}
uint32_t _TZC_PH_Func_GetNodeOpCode(Tree& tree, Args args) {
    const NUR_Inst* inst = nodeAt(tree, args[0]).inst;
    return inst ? inst->opcode : uint32_t{NUR_OP_NOP};
}
uint32_t _TZC_PH_Func_GetNodeSourceBaseTypeId(Tree& tree, Args args) {
    return scalarTypeOf(sourceAt(tree, args[0], args[1])->typeId);
}
uint32_t _TZC_PH_Func_SourceIsImm(Tree& tree, Args args) {
    const NUR_Operand* source = sourceAt(tree, args[0], args[1]);
    return isLiteral(source) && !isModifiedOrShifted(source);
}
uint32_t _TZC_PH_Func_TwoSourcesHavingTheSameSym(Tree& tree, Args args) {
    const NUR_Operand* a = sourceAt(tree, args[0], args[1]);
    const NUR_Operand* b = sourceAt(tree, args[2], args[3]);
    return NUR_Operand_IsSameSymbolAndIndexing(a, b) && !isModifiedOrShifted(a) &&
           !isModifiedOrShifted(b) && scalarTypeOf(a->typeId) == scalarTypeOf(b->typeId);
}
uint32_t _TZC_PH_Func_SourceHavingDefBeforeRoot(Tree& tree, Args args) {
    if (!args[0]) return 0;
    const Node& node = nodeAt(tree, args[0]);
    NUR_Operand* source = node.inst->src[args[1]];
    Regs regs = regsRead(node.inst, source);
    regs.channels = 1u << nurSwizzleChannel(source->swizzle, node.channel);
    const Chains& chains = tree.context.chains;
    return chains.hidden.has(source) || hasRunTimeIndex(source) ||
           regs.overlaps(regsWritten(node.inst)) ||
           chains.writerBetween(node.inst, tree.nodes[0].inst, regs);
}

// ---- steps

void append(ResultOperand& operand, uint32_t scalarTypeId, Piece piece) {
    operand.scalarTypeId = scalarTypeId;
    operand.pieces[operand.count++] = piece;
}

uint32_t valueAt(Tree& tree, uint32_t node, uint32_t source) {
    return literalValues(tree.context.shader,
                         sourceAt(tree, node, source))[nodeAt(tree, node).channel];
}

uint32_t _TZC_PH_Func_InitResultInstOpcode(Tree& tree, Args args) {
    tree.result = {args[0]};
    return 0;
}
uint32_t _TZC_PH_Func_AppendResultInstOperand(Tree& tree, Args args) {
    const Node& node = nodeAt(tree, args[1]);
    NUR_Operand* source = node.inst->src[args[2]];
    append(tree.result.operands[args[0]], scalarTypeOf(source->typeId),
           {node.inst, source, nurSwizzleChannel(source->swizzle, node.channel)});
    return 0;
}
uint32_t _TZC_PH_Func_AppendResultInstImm(Tree& tree, Args args) {
    append(tree.result.operands[args[0]], args[1], {.value = args[2]});
    return 0;
}
// Appends the result of an operation on two constants. A float must neither overflow nor vanish:
// when the variable is multiplied by one constant after the other, it might do neither.
uint32_t _TZC_PH_Func_AppendResultInstImmAsTwoOperandsComputation(Tree& tree, Args args) {
    const uint32_t typeId = scalarTypeOf(sourceAt(tree, args[1], args[2])->typeId);
    const uint32_t a = valueAt(tree, args[1], args[2]);
    const uint32_t b = valueAt(tree, args[3], args[4]);
    const uint32_t value = NUR_Const_EvaluateBinaryOp(args[5], a, typeId, b, typeId, nullptr);
    const auto isZero = [](uint32_t bits) { return std::bit_cast<float>(bits) == 0; };
    const bool isExact = typeId == NUR_TYPE_FLOAT
                             ? std::isnormal(std::bit_cast<float>(value)) ||
                                   (isZero(value) && (isZero(a) || isZero(b)))
                             : typeId == NUR_TYPE_INT || typeId == NUR_TYPE_UINT;
    if (isExact && areSameClass(typeId, sourceAt(tree, args[3], args[4])->typeId)) {
        append(tree.result.operands[args[0]], typeId, {.value = value});
    } else {
        tree.result.opcode = NUR_OP_NOP;
    }
    return 0;
}

// ---- the rules
//
// A CHECK names a function, what it must give, and its arguments. These are a node, or a source as
// its node and its number there: CHECK(GetNodeOpCode, NUR_OP_ADD, 1) asks whether node 1 is an ADD.
// A STEP appends something to the source of the new instruction that its first argument numbers.

#define CHECK(name, expected, ...)                                                      \
    TZC_PH_RULE_RECORD {                                                                \
        "_TZC_PH_Func_" #name, _TZC_PH_Func_##name,                                     \
            static_cast<uint32_t>(std::initializer_list<uint32_t>{__VA_ARGS__}.size()), \
            {__VA_ARGS__}, expected                                                     \
    }
#define STEP(name, ...) CHECK(name, 0, __VA_ARGS__)
constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);

// (a.x + a.y) + a.z is the dot product of a.xyz and ones.
constexpr TZC_PH_RULE_RECORD kSumChecks[] = {
    CHECK(GetNodeSourceBaseTypeId, NUR_TYPE_FLOAT, 0, 1),
    CHECK(GetNodeOpCode, NUR_OP_ADD, 1),
    CHECK(TwoSourcesHavingTheSameSym, 1, 0, 1, 1, 0),
    CHECK(TwoSourcesHavingTheSameSym, 1, 0, 1, 1, 1),
    CHECK(SourceHavingDefBeforeRoot, 0, 1, 0),
    CHECK(SourceHavingDefBeforeRoot, 0, 1, 1),
};
constexpr TZC_PH_RULE_RECORD kSumSteps[] = {
    STEP(InitResultInstOpcode, NUR_OP_DP3),
    STEP(AppendResultInstOperand, 0, 1, 0),
    STEP(AppendResultInstOperand, 0, 1, 1),
    STEP(AppendResultInstOperand, 0, 0, 1),
    STEP(AppendResultInstImm, 1, NUR_TYPE_FLOAT, kOne),
    STEP(AppendResultInstImm, 1, NUR_TYPE_FLOAT, kOne),
    STEP(AppendResultInstImm, 1, NUR_TYPE_FLOAT, kOne),
};

// (x * c1) * c2 + z is x * (c1 * c2) + z.
constexpr TZC_PH_RULE_RECORD kScaleChecks[] = {
    CHECK(GetNodeOpCode, NUR_OP_MUL, 1),
    CHECK(SourceIsImm, 1, 1, 1),
    CHECK(SourceIsImm, 1, 0, 1),
    CHECK(SourceHavingDefBeforeRoot, 0, 1, 0),
};
constexpr TZC_PH_RULE_RECORD kScaleSteps[] = {
    STEP(InitResultInstOpcode, NUR_OP_MAD),
    STEP(AppendResultInstOperand, 0, 1, 0),
    STEP(AppendResultInstImmAsTwoOperandsComputation, 1, 0, 1, 1, 1, NUR_OP_MUL),
    STEP(AppendResultInstOperand, 2, 0, 2),
};

// The check in each says how deep the tree may go.
constexpr RuleSet kRuleSets[] = {
    {NUR_OP_ADD, CHECK(NodeLevelBelow, 1, 3), kSumChecks, kSumSteps},
    {NUR_OP_MAD, CHECK(NodeLevelBelow, 1, 1), kScaleChecks, kScaleSteps},
};
#undef STEP
#undef CHECK

// ---- their interpreter

bool run(Tree& tree, const TZC_PH_RULE_RECORD& record, uint32_t traceBits) {
    const Args args(record.args, record.argCount);
    const uint32_t output = record.run(tree, args);
    const Trace& trace = tree.context.trace;
    if (trace.has(traceBits)) {
        trace.print(traceBits, "%s got %d parameters:", record.name, record.argCount);
        for (const uint32_t arg : args) trace.print(traceBits, " %x", arg);
        trace.print(traceBits, ", got output %x. expected result is %x\n", output, record.expected);
    }
    return output == record.expected;
}

void traceTree(Tree& tree) {
    const Trace& trace = tree.context.trace;
    trace.show(kTraceTrees, "PH tree:\n");
    for (uint32_t i = 0; i < kNodeCount && trace.has(kTraceTrees); ++i) {
        const Node& node = nodeAt(tree, i);
        if (!node.inst) continue;
        trace.print(kTraceTrees, "Node id: %d, channel: %d\n", i, node.channel);
        trace.show(kTraceTrees, node.inst);
    }
}

void traceResult(const Trace& trace, const Result& result) {
    trace.print(kTraceTreeResults, "ph result inst:\nopcode: %s\n", NUR_OpcodeNames[result.opcode]);
    for (uint32_t i = 0; i < opcodeInfo(result.opcode).sourceCount; ++i) {
        const ResultOperand& operand = result.operands[i];
        const uint32_t typeId = operand.scalarTypeId;
        trace.print(kTraceTreeResults, "operand %d:\nchannel count: %d\n", i, operand.count);
        for (const Piece& piece : std::span(operand.pieces, operand.count)) {
            if (piece.inst) {
                trace.print(kTraceTreeResults, "operand number: %d, swizzle: %c",
                            NUR_Inst_GetSourceIndex(piece.inst, piece.source), "xyzw"[piece.value]);
                trace.show(kTraceTreeResults, piece.inst);
            } else if (typeId == NUR_TYPE_FLOAT) {
                trace.print(kTraceTreeResults, "float32 const values: %f ",
                            double{std::bit_cast<float>(piece.value)});
            } else {
                trace.print(kTraceTreeResults, "%s const values: %d ",
                            typeId == NUR_TYPE_INT ? "int32" : "uint32", piece.value);
            }
        }
    }
}

bool matchChannel(TZC_PH_CONTEXT& context, const RuleSet& rules, NUR_Inst* root, uint32_t channel,
                  Result* outResult) {
    context.trace.print(kTraceTrees | kTraceTreeChecks | kTraceTreeResults, "for channel %d:\n",
                        channel);
    Tree tree = {context, rules, {{root, channel, true}}};
    traceTree(tree);
    if (std::ranges::all_of(
            rules.checks, [&](const auto& check) { return run(tree, check, kTraceTreeChecks); })) {
        for (const TZC_PH_RULE_RECORD& step : rules.steps) run(tree, step, kTraceTreeResults);
        if (context.trace.has(kTraceTreeResults)) traceResult(context.trace, tree.result);
    }
    if (tree.result.opcode == NUR_OP_NOP) {
        context.trace.print(kTraceTreeChannels, "channel %d has not result inst. \n", channel);
        return false;
    }
    *outResult = tree.result;
    return true;
}

// ---- one instruction for all channels

bool isSameOperand(const ResultOperand& a, const ResultOperand& b) {
    const NUR_Operand* x = a.pieces[0].source;
    const NUR_Operand* y = b.pieces[0].source;
    if (a.scalarTypeId != b.scalarTypeId || !x || !y)
        return a.scalarTypeId == b.scalarTypeId && x == y;
    return NUR_Operand_IsSameSymbolAndIndexing(x, y) && x->modifier == y->modifier &&
           x->modifierOrder == y->modifierOrder;
}

// Joins the result for one more channel to that for the first; its pieces stand in their lanes.
bool join(const Trace& trace, Result& joined, uint32_t first, const Result& result,
          uint32_t channel) {
    if (result.opcode != joined.opcode)
        return trace.refuse(kTraceTreeChannels, "different opcodes. \n");
    if (!(opcodeInfo(result.opcode).flags & NUR_OPF_COMPONENTWISE)) {
        trace.print(kTraceTreeChannels, "multiple result insts(%d, %d), not componentwise. \n",
                    first, channel);
        return false;
    }
    for (uint32_t i = 0; i < opcodeInfo(result.opcode).sourceCount; ++i) {
        if (!isSameOperand(joined.operands[i], result.operands[i])) {
            trace.print(kTraceTreeChannels, "source(%d's %d) dosen't match source(%d's %d). \n",
                        first, i, channel, i);
            return false;
        }
        joined.operands[i].pieces[channel] = result.operands[i].pieces[0];
    }
    return true;
}

TZC_ERR fillSource(TZC_PH_CONTEXT& context, NUR_Inst* inst, NUR_Operand* source,
                   const ResultOperand& operand) {
    const uint32_t lanes = lanesOf(inst, source);
    LaneValues values = {};
    for (const uint32_t lane : Channels(lanes)) values[lane] = operand.pieces[lane].value;
    const NUR_Operand* model = operand.pieces[0].source;
    Value(0u).storeIn(source);
    if (!model) return setLiteral(context.shader, source, operand.scalarTypeId, values, lanes);
    NUR_Operand_Copy(source, model);
    if (source->kind == NUR_OPND_IMMEDIATE) return TZC_OK;
    source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(
        lanes, NUR_SWIZZLE(values[0], values[1], values[2], values[3]));
    source->typeId = typeCovering(operand.scalarTypeId, lanes);
    for (const uint32_t lane : Channels(lanes)) {
        const Piece& piece = operand.pieces[lane];
        TZC_TRY(context.chains.linkLike(inst, source, piece.value, piece.inst, piece.source));
    }
    return TZC_OK;
}

TZC_ERR replace(TZC_PH_CONTEXT& context, NUR_Inst* root, const Result& result) {
    NUR_Inst* inst;
    TZC_TRY(NUR_Function_AddInstructionAfter(functionOf(root), result.opcode, root->dest->typeId,
                                             root, 1, &inst));
    inst->id = root->id;
    NUR_Operand_Copy(inst->dest, root->dest);
    for (uint32_t i = 0; i < inst->srcCount; ++i)
        TZC_TRY(fillSource(context, inst, inst->src[i], result.operands[i]));
    TZC_TRY(recordDefs(context.chains.du, inst));
    TZC_TRY(takeOverUsages(context.chains.du, inst, root));
    context.localAddresses.erase(inst);
    if (context.localAddresses.erase(root)) TZC_TRY(context.localAddresses.set(inst));
    context.trace.show(kTraceTreeChanges, "new instrucion:\n", inst, "removed instrucion:\n", root);
    return context.chains.remove(root);
}

}  // namespace

TZC_ERR TZC_PH_MatchTree(TZC_PH_CONTEXT& context, NUR_Inst* root) {
    const RuleSet* rules = std::ranges::find(kRuleSets, root->opcode + 0u, &RuleSet::opcode);
    if (rules == std::end(kRuleSets)) return TZC_OK;
    context.trace.show(kTraceTreeRoots, "start peephole optimization for inst:\n", root);
    if (!worksByChannel(root) || !hasPlainType(root->dest) || !root->dest->swizzle) return TZC_OK;
    const uint32_t first = firstChannel(root->dest->swizzle);
    Result joined, result;
    if (!matchChannel(context, *rules, root, first, &joined)) return TZC_OK;
    for (ResultOperand& operand : joined.operands) {
        if (opcodeInfo(joined.opcode).flags & NUR_OPF_COMPONENTWISE)
            operand.pieces[first] = operand.pieces[0];
    }
    for (const uint32_t channel : Channels(root->dest->swizzle & ~(1u << first))) {
        if (!matchChannel(context, *rules, root, channel, &result) ||
            !join(context.trace, joined, first, result, channel))
            return TZC_OK;
    }
    return replace(context, root, joined);
}

}  // namespace tzc
