// The table of live ranges: one for each web, with the same index, and what the code demands of its
// registers. Webs that must lie side by side are joined into one range, the record of one of them,
// the master. The index of any of them leads to it. These are joined:
//
//     all that one destination writes
//     an input that the chip puts into registers
//     a variable that an operand reads or writes at a constant index, of which webs know nothing
//     the two halves of a 256-bit operand
//
// An array that is read at a run-time index is one web already: one usage reads all of it.
#include "analysis/call_graph.h"
#include "codegen/regalloc/forms.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::ra;

// ---- looking ranges up

void tzcRA_InitLR(TZC_RA_LR* lr, uint32_t index) {
    *lr = {.index = index, .master = index, .stride = 1, .copyOf = NUR_NONE};
    tzcRA_ResetLRForFunction(lr);
}

// The index of the operand's range, or of one that was joined to it; NUR_NONE.
static uint32_t& rangeIndexOf(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst,
                              const NUR_Operand* operand) {
    return planOf(ctx, functionOf(inst))->operandRanges[operand->id];
}

static TZC_RA_LR* masterOrNull(const TZC_RA_CONTEXT* ctx, uint32_t index) {
    return index == NUR_NONE ? nullptr : tzcRA_GetMasterLR(ctx, index);
}

TZC_RA_LR* tzcRA_GetLRByDef(const TZC_RA_CONTEXT* ctx, const TZC_DU_DEF* def) {
    return tzcRA_GetMasterLR(ctx, def->web);
}

TZC_RA_LR* tzcRA_GetLRByUse(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand) {
    if (!namesRegister(operand)) return nullptr;
    TZC_RA_LR* lr = masterOrNull(ctx, rangeIndexOf(ctx, inst, operand));
    return lr && lr->flags & TZC_LR_DEFINED ? lr : nullptr;
}

TZC_RA_LR* tzcRA_GetOutputLR(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, uint32_t reg) {
    const uint32_t usage = findUsage(ctx->du, inst, outputOperand(reg), /*isIndex=*/0);
    TZC_RA_LR* lr = usage == NUR_NONE ? nullptr : masterOrNull(ctx, usageAt(ctx->du, usage)->web);
    return lr && lr->flags & TZC_LR_DEFINED ? lr : nullptr;
}

// One of the definitions of the variable's registers for which isWanted(def) holds, or null.
template <class IsWanted>
static const TZC_DU_DEF* findDefOf(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* variable,
                                   IsWanted isWanted) {
    const uint32_t first = firstRegOf(variable);
    const uint32_t count = NUR_Symbol_GetVirRegCount(ctx->shader, variable);
    for (uint32_t reg = first; reg < first + count; ++reg) {
        for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
            if (isWanted(def)) return def;
        }
    }
    return nullptr;
}

// visit(each definition of the variable's registers)
template <class Visit>
static void forEachDefOf(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* variable, Visit visit) {
    findDefOf(ctx, variable, [visit](const TZC_DU_DEF* def) {
        visit(def);
        return false;
    });
}

TZC_RA_LR* tzcRA_GetInputLR(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input) {
    const TZC_DU_DEF* def =
        findDefOf(ctx, input, [](const TZC_DU_DEF* any) { return any->inst == INPUT_DEF_INST; });
    return def ? tzcRA_GetLRByDef(ctx, def) : nullptr;
}

uint32_t tzcRA_GetLRChannelMask(const TZC_RA_CONTEXT*, const TZC_RA_LR* lr) {
    return lr->flags & TZC_LR_CHANNEL_PAIRS ? widenToPairs(lr->channelMask) : lr->channelMask;
}

// An index outside the array has no meaning, and must not reach another value's register.
uint32_t tzcRA_GetRegOffset(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand) {
    const TZC_RA_LR* own = tzcRA_GetLR(ctx, rangeIndexOf(ctx, inst, operand));
    if (own->flags & TZC_LR_PAIR_HIGH) return 1;
    const TZC_RA_LR* lr = tzcRA_GetLR(ctx, own->master);
    if (lr->regCount == 1) return 0;
    const uint32_t offset = firstRegOf(operand->symbol) + constantOffsetOf(operand) - lr->firstReg;
    return offset < lr->regCount ? offset : 0;
}

// ---- making the table

namespace {

// Lists the functions, callers first, and gives their instructions the points as ids.
TZC_ERR listCode(TZC_RA_CONTEXT* ctx) {
    TZC_DIRECTED_GRAPH* graph = &ctx->callGraph->graph;
    Vector<TZC_DG_NODE*> order(ctx->mm);
    TZC_TRY(order.resize(tzcDG_GetNodeCount(graph)));
    order.truncate(tzcDG_PostOrderTraversal(graph, TZC_DG_DEPTH_FIRST, TZC_DG_FROM_ROOTS,
                                            TZC_DG_REVERSED, order.data()));
    // No way leads to functions that only call each other.
    if (order.size() != tzcDG_GetNodeCount(graph)) return TZC_ERR_INVALID_DATA;
    const auto functionAt = [](TZC_DG_NODE* node) {
        return reinterpret_cast<TZC_CALL_GRAPH_NODE*>(node)->function;
    };
    uint64_t operandCount = 0;
    for (TZC_DG_NODE* node : order) operandCount += endId(functionAt(node)->operandTable);
    TZC_TRY(ctx->operandRanges.resize(operandCount, NUR_NONE));
    TZC_TRY(ctx->insts.reserve(NUR_Shader_GetTotalInstCount(ctx->shader)));
    TZC_TRY(ctx->functionByNode.resize(tzcDG_GetNextNodeId(graph)));

    constexpr uint32_t kMaxPoint = (1 << 20) - 1;  // NUR_Inst::id holds it
    uint32_t* operandRanges = ctx->operandRanges.data();
    for (TZC_DG_NODE* node : order) {
        NUR_Function* function = functionAt(node);
        TZC_RA_INST* first = ctx->insts.end();
        uint32_t point = 0;
        for (NUR_Inst* inst : instsOf(function)) {
            // Longer code is refused like code that needs too many registers.
            if (++point > kMaxPoint) return TZC_ERR_REGISTERS_SHORT;
            inst->id = point;
            ctx->insts.pushReserved({.inst = inst});
        }
        function->nextInstId = point + 1;
        ctx->functionByNode[node->id] = ctx->functions.size();
        const uint32_t operands = endId(function->operandTable);
        TZC_TRY(
            ctx->functions.push({function, {first, point}, {operandRanges, operands}, NUR_NONE}));
        operandRanges += operands;
    }
    return TZC_OK;
}

// Widens the range to these registers too.
void cover(TZC_RA_LR* lr, uint32_t first, uint32_t count) {
    const uint32_t end =
        lr->regCount ? std::max(lr->firstReg + lr->regCount, first + count) : first + count;
    lr->firstReg = lr->regCount ? std::min(lr->firstReg, first) : first;
    lr->regCount = end - lr->firstReg;
}

class TableMaker {
  public:
    explicit TableMaker(TZC_RA_CONTEXT* ctx) : ctx_(ctx), du_(ctx->du) {}

    TZC_ERR run() {
        TZC_TRY(ctx_->ranges.resize(webCount(du_)));
        for (uint32_t i = 0; i < ctx_->ranges.size(); ++i) tzcRA_InitLR(&ctx_->ranges[i], i);
        readDefs();
        readUsages();
        readInterface();
        for (TZC_RA_FUNCTION& function : ctx_->functions) {
            for (const TZC_RA_INST& entry : function.insts) readInst(function, entry.inst);
        }
        for (TZC_RA_LR& lr : ctx_->ranges) lr.master = masterOf(lr.index)->index;
        return isValid_ ? TZC_OK : TZC_ERR_INVALID_DATA;
    }

  private:
    // ---- joining

    // A range leads to its master over those that it was joined to first. Each search shortens the
    // way; when the table is made, all lead there at once.
    TZC_RA_LR* masterOf(uint32_t index) const {
        TZC_RA_LR* lr = tzcRA_GetLR(ctx_, index);
        while (lr->master != lr->index) {
            lr->master = tzcRA_GetLR(ctx_, lr->master)->master;
            lr = tzcRA_GetLR(ctx_, lr->master);
        }
        return lr;
    }

    static void attach(TZC_RA_LR* part, TZC_RA_LR* master) {
        part->master = master->index;
        master->flags |= part->flags;
        master->channelMask |= part->channelMask;
        master->linkCount += part->linkCount;
        master->accessCount += part->accessCount;
    }

    void join(TZC_RA_LR* master, uint32_t index) const {
        TZC_RA_LR* part = masterOf(index);
        if (part == master) return;
        cover(master, part->firstReg, part->regCount);
        attach(part, master);
    }

    // Null when nothing defines the variable.
    TZC_RA_LR* joinVariable(const NUR_Symbol* variable) const {
        const TZC_DU_DEF* any = findDefOf(ctx_, variable, [](const TZC_DU_DEF*) { return true; });
        if (!any) return nullptr;
        TZC_RA_LR* master = masterOf(any->web);
        if (master->flags & TZC_LR_WHOLE_VARIABLE) return master;
        forEachDefOf(ctx_, variable, [&](const TZC_DU_DEF* def) { join(master, def->web); });
        cover(master, firstRegOf(variable), NUR_Symbol_GetVirRegCount(ctx_->shader, variable));
        master->flags |= TZC_LR_WHOLE_VARIABLE;
        return master;
    }

    // ---- what the def-use information says

    void readDefs() const {
        for (uint32_t i = 0, count = defCount(du_); i < count; ++i) {
            const TZC_DU_DEF* def = defAt(du_, i);
            if (!def->inst) continue;
            TZC_RA_LR* lr = masterOf(def->web);
            cover(lr, def->reg, 1);
            lr->channelMask |= 1 << def->channel;
            ++lr->linkCount;
            if (def->flags & TZC_DEF_OUTPUT) lr->flags |= TZC_LR_OUTPUT | TZC_LR_RESTRICTED;
            if (def->flags & TZC_DEF_SAMPLE_MASK) lr->flags |= TZC_LR_SAMPLE_MASK;
            if (def->inst == HW_SPECIAL_DEF_INST) lr->flags |= kFromOutside;
            if (!isRealInst(def->inst)) continue;
            // A destination has a definition for each channel and register, perhaps in webs of
            // their own. It lies in one range, so these are joined.
            uint32_t& known = rangeIndexOf(ctx_, def->inst, def->inst->dest);
            if (known != NUR_NONE) join(lr, known);
            known = def->web;
        }
    }

    void readUsages() const {
        for (uint32_t i = 0, count = usageCount(du_); i < count; ++i) {
            const TZC_DU_USAGE* usage = usageAt(du_, i);
            if (!usage->inst || usage->web == NUR_NONE) continue;
            TZC_RA_LR* lr = masterOf(usage->web);
            lr->linkCount += static_cast<uint32_t>(defIndexesOf(usage).size());
            if (isOutputUsage(usage)) {
                lr->flags |= TZC_LR_READ | TZC_LR_NO_ADDRESS;
                ++lr->accessCount;
            } else {
                rangeIndexOf(ctx_, usage->inst, usage->operand) = usage->web;
            }
        }
    }

    void readInterface() const {
        NUR_Shader* shader = ctx_->shader;
        for (const uint32_t id : idsOf(shader->attributes)) {
            const NUR_Symbol* input = symbolAt(shader, id);
            if (!isRegisterInput(input) || !tzcRA_GetInputLR(ctx_, input)) continue;
            joinVariable(input)->flags |= kFromOutside;
        }
        for (const NUR_IdList* list : {&shader->attributes, &shader->outputs}) {
            for (const uint32_t id : idsOf(*list)) {
                const NUR_Symbol* variable = symbolAt(shader, id);
                if (!isNamed(variable, NUR_NAME_SUBSAMPLE_DEPTH)) continue;
                TZC_RA_LR* lr = joinVariable(variable);
                if (!lr) continue;
                lr->flags |= TZC_LR_SUBSAMPLE_DEPTH;
                ctx_->hasSubsampleDepth = true;
            }
        }
    }

    // ---- what the instructions say

    // Null when the operand reads what nobody has written.
    TZC_RA_LR* readOperand(const TZC_RA_FUNCTION& function, NUR_Inst* inst, NUR_Operand* operand) {
        uint32_t& index = function.operandRanges[operand->id];
        // Webs know nothing of an operand's constant index.
        if (constantOffsetOf(operand)) {
            const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(operand);
            const TZC_RA_LR* whole = variable ? joinVariable(variable) : nullptr;
            if (whole) index = whole->index;
        }
        if (index == NUR_NONE) return nullptr;
        TZC_RA_LR* lr = masterOf(index);
        ++lr->accessCount;
        if (NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH) {
            lr->flags |= TZC_LR_HIGH_PRECISION;
        }
        if (isArrayAccess(inst) && operand == arrayOf(inst)) {
            const Regs regs = regsOf(inst, operand);
            cover(lr, regs.first, regs.count);
            if (!regs.isExact) lr->flags |= TZC_LR_INDEXED;
        }
        return lr;
    }

    void readSource(const TZC_RA_FUNCTION& function, NUR_Inst* inst, NUR_Operand* source) {
        TZC_RA_LR* lr = readOperand(function, inst, source);
        if (!lr) return;
        lr->flags |= TZC_LR_READ;
        if (isArrayAccess(inst) && source == indexOf(inst)) {
            lr->flags |= isUniform(arrayOf(inst)) ? TZC_LR_INDEXES_UNIFORMS : TZC_LR_INDEXES_OTHERS;
            if (namesRegister(arrayOf(inst))) lr->flags |= TZC_LR_INDEXES_REGISTERS;
        } else {
            lr->flags |= TZC_LR_NO_ADDRESS;
        }
        // The third source of a vision instruction has a swizzle, or fills its register anyway: see
        // fitVisionSources().
        if (inst->opcode == NUR_OP_SWIZZLE || (isVision(inst) && source == inst->src[0])) {
            lr->flags |= TZC_LR_RESTRICTED;
        }
        if (source == storedDataOf(inst)) {
            lr->flags |= TZC_LR_STORED;
            lr->memoryPoint = inst->id;
        }
    }

    void readDest(const TZC_RA_FUNCTION& function, NUR_Inst* inst) {
        TZC_RA_LR* lr = readOperand(function, inst, inst->dest);
        if (!lr) return;
        const uint32_t opcode = inst->opcode;
        lr->flags |= TZC_LR_DEFINED;
        if (staysInItsChannels(inst)) lr->flags |= TZC_LR_RESTRICTED;
        if (ignoresChannels(inst)) lr->channelMask = NUR_ENABLE_XYZW;
        if (writesChannelPairs(ctx_, inst)) lr->flags |= TZC_LR_CHANNEL_PAIRS;
        if (opcode == NUR_OP_VX_SELECTADD) lr->flags |= TZC_LR_NEVER_BORROWS;
        if (isLoad(opcode) || storedDataOf(inst)) {
            lr->flags |= isLoad(opcode) ? TZC_LR_LOADED : TZC_LR_STORED;
            lr->memoryPoint = inst->id;
        }
        if (opcode != NUR_OP_MOVA) {
            lr->flags |= TZC_LR_NO_ADDRESS;
        } else if (isFloat(inst->src[0])) {
            lr->flags |= TZC_LR_FLOAT_INDEX;
        }
        // Of several writers, the last one decides: this is only a wish for a colour.
        const bool isCopy =
            (opcode == NUR_OP_MOV || opcode == NUR_OP_MOVA) && namesRegister(inst->src[0]);
        lr->copyOf = isCopy ? function.operandRanges[inst->src[0]->id] : NUR_NONE;
    }

    // tzcRA_PrepareCode has seen to it that each half has this one role.
    void readPair(const TZC_RA_FUNCTION& function, const NUR_Inst* inst) const {
        const uint32_t first = pairedSourceOf(inst);
        if (first == NUR_NONE || !namesRegister(inst->src[first])) return;
        TZC_RA_LR* low = masterOf(function.operandRanges[inst->src[first]->id]);
        TZC_RA_LR* high = masterOf(function.operandRanges[inst->src[first + 1]->id]);
        if (low == high) return;
        attach(high, low);
        low->flags |= TZC_LR_PAIR_LOW | TZC_LR_RESTRICTED;
        low->regCount = 2;
        // Only now, as attach() hands flags on. By this one tzcRA_GetRegOffset() tells the halves
        // apart, which are no neighbours by their virtual registers.
        high->flags |= TZC_LR_PAIR_HIGH;
    }

    void readInst(TZC_RA_FUNCTION& function, NUR_Inst* inst) {
        // Only a NUR_OPND_SYMBOL names a register here (namesRegister). An index has come to an
        // LDARR or STARR by now; nothing else would keep it alive.
        const auto check = [this](const NUR_Operand* operand) {
            if (!operand || !namesSymbol(operand->kind)) return;
            isValid_ &= operand->kind != NUR_OPND_VIRREG && !isIndexedByRegister(operand);
        };
        check(inst->dest);
        forEachSourceOrModifier(inst, check);
        function.hasAddresses |= inst->opcode == NUR_OP_MOVA || isArrayAccess(inst);
        forEachRegisterSource(inst,
                              [&](NUR_Operand* source) { readSource(function, inst, source); });
        if (writesRegister(ctx_, inst)) readDest(function, inst);
        readPair(function, inst);
    }

    static constexpr uint32_t kFromOutside =
        TZC_LR_DEFINED | TZC_LR_INCOMING | TZC_LR_NO_ADDRESS | TZC_LR_WIDE;

    TZC_RA_CONTEXT* ctx_;
    TZC_DU_INFO* du_;
    bool isValid_ = true;
};

}  // namespace

TZC_ERR tzcRA_CreateLRTable(TZC_RA_CONTEXT* ctx) {
    TZC_TRY(listCode(ctx));
    return TableMaker(ctx).run();
}
