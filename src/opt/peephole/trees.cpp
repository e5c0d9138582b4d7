// Two rewrites of an instruction, the root, and of the one that computes its first source:
//
//     (a.x + a.y) + a.z    becomes the dot product of a.xyz and ones
//     (x * c) * d + z      becomes x * (c * d) + z, where c and d are constants
//
// Each written channel has a tree of its own, and gives a result. When all channels can be
// rewritten, their results are joined to one instruction, which takes the root's place:
//
//     MUL t.xy, a.xy, (2, 3)
//     MAD o.xy, t.yx, (4, 5), b.xy
//
//     channel x: tree MAD.x <- MUL.y    result MAD a.y,  12,       b.x     all in lane x
//     channel y: tree MAD.y <- MUL.x    result MAD a.x,  10,       b.y     all in lane y
//                                       joined MAD a.yx, (12, 10), b.xy
//
// The inner instruction stays, for dead code elimination to judge.
#include <cmath>
#include <optional>

#include "opt/peephole/peephole.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

// One channel that an instruction computes.
struct Node {
    NUR_Inst* inst;
    uint32_t channel;

    NUR_Operand* source(uint32_t index) const { return inst->src[index]; }
    uint32_t channelOf(uint32_t index) const {
        return nurSwizzleChannel(source(index)->swizzle, channel);
    }
};

struct Tree {
    Node root;
    Node inner;  // null where its instruction is not known
};

// What the replacement reads in one lane of an operand: a channel of a source in the tree, or else
// a number.
struct Piece {
    NUR_Inst* inst;  // whose source it is
    NUR_Operand* source;
    uint32_t channel;
    uint32_t number;  // when there is no source
};

struct ResultOperand {
    uint32_t scalarTypeId;
    uint32_t lanes;  // that have a piece
    // By lane. A dot product has one in x, y and z, whatever channel it writes, and a MAD in the
    // lane of its channel.
    Piece pieces[NUR_CHANNEL_COUNT];

    // A source that reads what those of all pieces read, if in other channels; null for numbers.
    NUR_Operand* model() const { return pieces[firstChannel(lanes)].source; }
};

struct Result {
    uint32_t opcode;
    ResultOperand operands[3];
};

// ---- the trees

// The instruction of the block that alone writes the channel. Null as well when its result is not
// read as it is.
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

Node TZC_PH_BuildTreeNode(const Chains& chains, const Node& root) {
    const NUR_Operand* source = root.source(0);
    if (!hasRegNumber(source)) return {};
    const uint32_t channel = root.channelOf(0);
    return {writerOf(chains, root.inst, source, channel), channel};
}

void traceTree(const Trace& trace, const Tree& tree) {
    trace.show(kTraceTrees, "PH tree:\n");
    uint32_t id = 0;
    for (const Node& node : {tree.root, tree.inner}) {
        if (!node.inst) break;
        trace.print(kTraceTrees, "Node id: %d, channel: %d\n", id++, node.channel);
        trace.show(kTraceTrees, node.inst);
    }
}

// ---- the rules. Each says what one channel becomes, if it can be rewritten.

bool _TZC_PH_Func_SourceIsImm(const NUR_Operand* source) {
    return isLiteral(source) && !isModifiedOrShifted(source);
}
bool _TZC_PH_Func_TwoSourcesHavingTheSameSym(const NUR_Operand* a, const NUR_Operand* b) {
    return NUR_Operand_IsSameSymbolAndIndexing(a, b) && !isModifiedOrShifted(a) &&
           !isModifiedOrShifted(b) && scalarTypeOf(a->typeId) == scalarTypeOf(b->typeId);
}
// Whether this source of the inner instruction may hold something else when the root runs.
bool _TZC_PH_Func_SourceHavingDefBeforeRoot(const Chains& chains, const Tree& tree,
                                            uint32_t index) {
    const Node& inner = tree.inner;
    NUR_Operand* source = inner.source(index);
    Regs regs = regsRead(inner.inst, source);
    regs.channels = 1u << inner.channelOf(index);
    return chains.hidden.has(source) || hasRunTimeIndex(source) ||
           regs.overlaps(regsWritten(inner.inst)) ||
           chains.writerBetween(inner.inst, tree.root.inst, regs);
}

Piece read(const Node& node, uint32_t index) {
    return {node.inst, node.source(index), node.channelOf(index)};
}

Piece number(uint32_t bits) {
    return {.number = bits};
}

ResultOperand inLane(uint32_t lane, uint32_t scalarTypeId, const Piece& piece) {
    ResultOperand operand = {scalarTypeId, 1u << lane};
    operand.pieces[lane] = piece;
    return operand;
}

bool sumToDotProduct(const TZC_PH_CONTEXT& context, const Tree& tree, Result* outResult) {
    const auto& [root, inner] = tree;
    const NUR_Operand* last = root.source(1);
    if (inner.inst->opcode != NUR_OP_ADD || scalarTypeOf(last->typeId) != NUR_TYPE_FLOAT)
        return context.trace.refuse(kTraceTreeChecks, "not a sum of three floats\n");
    for (const uint32_t index : {0, 1}) {
        if (!_TZC_PH_Func_TwoSourcesHavingTheSameSym(last, inner.source(index)) ||
            _TZC_PH_Func_SourceHavingDefBeforeRoot(context.chains, tree, index))
            return context.trace.refuse(kTraceTreeChecks, "not a sum of one vector's channels\n");
    }
    const Piece one = number(std::bit_cast<uint32_t>(1.0f));
    *outResult = {
        NUR_OP_DP3,
        {{NUR_TYPE_FLOAT, NUR_ENABLE_XYZ, {read(inner, 0), read(inner, 1), read(root, 1)}},
         {NUR_TYPE_FLOAT, NUR_ENABLE_XYZ, {one, one, one}}}};
    return true;
}

// The product of two constants, where it serves as well as one multiplication after the other. A
// product of floats must neither overflow nor vanish: with the variable between them it might not.
std::optional<uint32_t> productOf(uint32_t typeId, uint32_t a, uint32_t b) {
    const uint32_t product = NUR_Const_EvaluateBinaryOp(NUR_OP_MUL, a, typeId, b, typeId, nullptr);
    const auto isZero = [](uint32_t bits) { return std::bit_cast<float>(bits) == 0; };
    const bool serves = typeId == NUR_TYPE_FLOAT
                            ? std::isnormal(std::bit_cast<float>(product)) ||
                                  (isZero(product) && (isZero(a) || isZero(b)))
                            : typeId == NUR_TYPE_INT || typeId == NUR_TYPE_UINT;
    return serves ? std::optional(product) : std::nullopt;
}

bool joinFactors(const TZC_PH_CONTEXT& context, const Tree& tree, Result* outResult) {
    const Node& root = tree.root;
    const Node& inner = tree.inner;
    if (inner.inst->opcode != NUR_OP_MUL || !_TZC_PH_Func_SourceIsImm(inner.source(1)) ||
        !_TZC_PH_Func_SourceIsImm(root.source(1)))
        return context.trace.refuse(kTraceTreeChecks, "not a product with two constants\n");
    if (_TZC_PH_Func_SourceHavingDefBeforeRoot(context.chains, tree, 0))
        return context.trace.refuse(kTraceTreeChecks, "the variable has changed\n");
    const auto valueAt = [&](const Node& node) {
        return literalValues(context.shader, node.source(1))[node.channel];
    };
    const uint32_t typeId = scalarTypeOf(root.source(1)->typeId);
    const auto product = productOf(typeId, valueAt(root), valueAt(inner));
    if (!product || !areSameClass(typeId, inner.source(1)->typeId))
        return context.trace.refuse(kTraceTreeChecks, "the constants have no exact product\n");
    const auto inOwnLane = [&root](uint32_t scalarTypeId, const Piece& piece) {
        return inLane(root.channel, scalarTypeId, piece);
    };
    *outResult = {NUR_OP_MAD,
                  {inOwnLane(scalarTypeOf(inner.source(0)->typeId), read(inner, 0)),
                   inOwnLane(typeId, number(*product)),
                   inOwnLane(scalarTypeOf(root.source(2)->typeId), read(root, 2))}};
    return true;
}

void traceResult(const Trace& trace, const Result& result) {
    trace.print(kTraceTreeResults, "ph result inst:\nopcode: %s\n", NUR_OpcodeNames[result.opcode]);
    for (uint32_t i = 0; i < opcodeInfo(result.opcode).sourceCount; ++i) {
        const ResultOperand& operand = result.operands[i];
        const uint32_t typeId = operand.scalarTypeId;
        trace.print(kTraceTreeResults, "operand %d:\nchannel count: %d\n", i,
                    channelCount(operand.lanes));
        for (const uint32_t lane : Channels(operand.lanes)) {
            const Piece& piece = operand.pieces[lane];
            if (piece.inst) {
                trace.print(kTraceTreeResults, "operand number: %d, swizzle: %c",
                            NUR_Inst_GetSourceIndex(piece.inst, piece.source),
                            "xyzw"[piece.channel]);
                trace.show(kTraceTreeResults, piece.inst);
            } else if (typeId == NUR_TYPE_FLOAT) {
                trace.print(kTraceTreeResults, "float32 const values: %f ",
                            double{std::bit_cast<float>(piece.number)});
            } else {
                trace.print(kTraceTreeResults, "%s const values: %d ",
                            typeId == NUR_TYPE_INT ? "int32" : "uint32", piece.number);
            }
        }
    }
}

bool matchChannel(const TZC_PH_CONTEXT& context, NUR_Inst* root, uint32_t channel,
                  Result* outResult) {
    const Trace& trace = context.trace;
    trace.print(kTraceTrees | kTraceTreeChecks | kTraceTreeResults, "for channel %d:\n", channel);
    const Tree tree = {{root, channel}, TZC_PH_BuildTreeNode(context.chains, {root, channel})};
    traceTree(trace, tree);
    const auto rewrite = root->opcode == NUR_OP_ADD ? sumToDotProduct : joinFactors;
    if (!tree.inner.inst || !rewrite(context, tree, outResult)) {
        trace.print(kTraceTreeChannels, "channel %d has not result inst. \n", channel);
        return false;
    }
    if (trace.has(kTraceTreeResults)) traceResult(trace, *outResult);
    return true;
}

// ---- one instruction for all channels

bool isSameOperand(const ResultOperand& a, const ResultOperand& b) {
    const NUR_Operand* x = a.model();
    const NUR_Operand* y = b.model();
    if (a.scalarTypeId != b.scalarTypeId || !x || !y)
        return a.scalarTypeId == b.scalarTypeId && x == y;
    return NUR_Operand_IsSameSymbolAndIndexing(x, y) && x->modifier == y->modifier &&
           x->modifierOrder == y->modifierOrder;
}

// Joins the result for one more channel to that for the first. A dot product gives one channel
// only, and has no room for more.
bool join(const Trace& trace, Result& joined, uint32_t first, const Result& result,
          uint32_t channel) {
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
        joined.operands[i].lanes |= 1u << channel;
        joined.operands[i].pieces[channel] = result.operands[i].pieces[channel];
    }
    return true;
}

TZC_ERR fillSource(TZC_PH_CONTEXT& context, NUR_Inst* inst, NUR_Operand* source,
                   const ResultOperand& operand) {
    const uint32_t lanes = operand.lanes;
    const NUR_Operand* model = operand.model();
    if (!model) {
        LaneValues numbers = {};
        for (const uint32_t lane : Channels(lanes)) numbers[lane] = operand.pieces[lane].number;
        Value(0u).storeIn(source);  // a plain source, whose number follows
        return setLiteral(context.shader, source, operand.scalarTypeId, numbers, lanes);
    }
    NUR_Operand_Copy(source, model);
    if (source->kind == NUR_OPND_IMMEDIATE) return TZC_OK;
    source->typeId = typeCovering(operand.scalarTypeId, lanes);
    for (const uint32_t lane : Channels(lanes)) {
        const Piece& piece = operand.pieces[lane];
        source->swizzle = nurSwizzleSetChannel(source->swizzle, lane, piece.channel);
        TZC_TRY(context.chains.linkLike(inst, source, piece.channel, piece.inst, piece.source));
    }
    source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(lanes, source->swizzle);
    return TZC_OK;
}

TZC_ERR replace(TZC_PH_CONTEXT& context, NUR_Inst* root, const Result& result) {
    NUR_Inst* inst;
    TZC_TRY(NUR_Function_AddInstructionAfter(functionOf(root), result.opcode, root->dest->typeId,
                                             root, /*keepBlock=*/1, &inst));
    inst->id = root->id;
    NUR_Operand_Copy(inst->dest, root->dest);
    for (uint32_t i = 0; i < inst->srcCount; ++i)
        TZC_TRY(fillSource(context, inst, inst->src[i], result.operands[i]));
    TZC_TRY(recordDefs(context.chains.du, inst));
    TZC_TRY(takeOverUsages(context.chains.du, inst, root));
    context.trace.show(kTraceTreeChanges, "new instrucion:\n", inst, "removed instrucion:\n", root);
    return context.chains.remove(root);
}

}  // namespace

TZC_ERR TZC_PH_MatchTree(TZC_PH_CONTEXT& context, NUR_Inst* root) {
    if (root->opcode != NUR_OP_ADD && root->opcode != NUR_OP_MAD) return TZC_OK;
    context.trace.show(kTraceTreeRoots, "start peephole optimization for inst:\n", root);
    if (!worksByChannel(root) || !hasPlainType(root->dest) || !root->dest->swizzle) return TZC_OK;
    const uint32_t first = firstChannel(root->dest->swizzle);
    Result joined, result;
    if (!matchChannel(context, root, first, &joined)) return TZC_OK;
    for (const uint32_t channel : Channels(root->dest->swizzle & ~(1u << first))) {
        if (!matchChannel(context, root, channel, &result) ||
            !join(context.trace, joined, first, result, channel))
            return TZC_OK;
    }
    return replace(context, root, joined);
}

}  // namespace tzc
