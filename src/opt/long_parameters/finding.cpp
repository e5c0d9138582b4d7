// Finds the long parameters that can move: those whose every write can be followed by a store, and
// whose every read can be preceded by a load.
#include "opt/common/variables.h"
#include "opt/long_parameters/records.h"

namespace tzc {

// Works in two steps over a shared context. The first gathers, function by function, runs of
// neighbouring parameter registers into context.params. The second scans the instructions of the
// whole shader, refuses runs with an access that cannot be rewritten, and records the writes in
// context.args. Lookups by register number tie the steps together, and the code that moves the
// parameters uses them too. All runs must be gathered before the scan, since writes to a run come
// from other functions.
TZC_PAOPT_PARAM* tzcPAOPT_FindParamRecord(const TZC_PAOPT_CONTEXT& context, uint32_t reg) {
    const auto found = std::ranges::find_if(context.params, [reg](const TZC_PAOPT_PARAM& param) {
        return reg - param.first < param.count;  // a lower number wraps round to a large one
    });
    return found == context.params.end() ? nullptr : found;
}

// The total covers output parameters too, so it is only an upper bound for a single run: a cheap
// test before the detailed search.
bool hasLongParameters(const NUR_Function* function, uint32_t threshold) {
    uint32_t count = 0;
    for (const uint32_t id : idsOf(function->parameters))
        count += regCountOfVariable(NUR_Function_GetSymFromId(function, id));
    // Without the first test, a threshold of 0 would let in a function whose parameters take no
    // registers.
    return count && count >= threshold && function != function->shader->mainFunction;
}

// ---- parameters in a row

namespace {

bool tzcPAOPT_IsRangeWritten(const Set<uint32_t>& written, uint32_t first, uint32_t count) {
    for (uint32_t reg = first; reg != first + count; ++reg) {
        if (written.contains(reg)) return true;
    }
    return false;
}

// The next run of registers whose parameters only bring values in, and that the function does not
// write itself. `next` moves behind it.
TZC_PAOPT_PARAM tzcPAOPT_FindArgumentRange(NUR_Function* function, const Set<uint32_t>& written,
                                           uint32_t& next) {
    TZC_PAOPT_PARAM range = {function};
    for (; next < function->parameters.count; ++next) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(function, function->parameters.ids[next]);
        const bool isInput = parameter->kind == NUR_SYM_VARIABLE &&
                             parameter->storageClass == NUR_STORAGE_INPARM &&
                             regCountOfVariable(parameter) &&
                             !tzcPAOPT_IsRangeWritten(written, parameter->firstVirReg,
                                                      regCountOfVariable(parameter));
        // Leaves `next` on the parameter that ended the run, so the next call can start a run with
        // it. With runs at 4 (2 registers) and 6 (3 registers), a parameter at 10 breaks off, as 4
        // + 5 is 9. A break needs a non-empty range, so each call moves `next` on by at least one.
        if (range.count && (!isInput || parameter->firstVirReg != range.first + range.count)) break;
        if (!isInput) continue;
        if (!range.count) range.first = parameter->firstVirReg;
        range.count += regCountOfVariable(parameter);
    }
    return range;
}

}  // namespace

TZC_ERR tzcPAOPT_CollectLongParams(TZC_PAOPT_CONTEXT& context, NUR_Function* function, TZC_MM* mm) {
    if (!hasLongParameters(function, context.threshold)) return TZC_OK;
    Set<uint32_t> written(mm);
    for (const NUR_Inst* inst : instsOf(function))
        TZC_TRY(written.set(tzcPAOPT_GetDestRegIndex(inst)));
    for (uint32_t next = 0; next < function->parameters.count;) {
        const TZC_PAOPT_PARAM range = tzcPAOPT_FindArgumentRange(function, written, next);
        // The total may reach the threshold while no run does: with a threshold of 8, runs of 5
        // and 4 registers are both dropped. The count is 0 if no parameter was fit.
        if (range.count && range.count >= context.threshold &&
            !context.hidden.has(Regs{range.first, range.count}))
            TZC_TRY(context.params.push(range));
    }
    return TZC_OK;
}

// ---- what touches them

NUR_Inst* findMova(NUR_Inst* load) {
    const Regs index = regsRead(load, load->src[1]);
    NUR_Inst* inst = load->prev;
    // Walks back to the nearest write of the index, but not past a label or a call, where the
    // value may come from elsewhere.
    while (inst && inst->opcode != NUR_OP_LABEL && !isCall(inst) &&
           !regsWritten(inst).overlaps(index))
        inst = inst->prev;
    return inst && inst->opcode == NUR_OP_MOVA ? inst : nullptr;
}

namespace {

// Whether the source can be loaded right before its instruction.
bool canLoad(const TZC_PAOPT_PARAM& param, NUR_Inst* inst, NUR_Operand* source) {
    const Regs regs = regsRead(inst, source);
    // The whole read must lie within the run: for registers 4 to 8, a read of 8 and 9 is refused.
    if (functionOf(inst) != param.function || inst->opcode == NUR_OP_COPY ||
        source->kind != NUR_OPND_SYMBOL || regs.first < param.first ||
        regs.first + regs.count > param.first + param.count) {
        return false;
    }
    // The element of an LDARR takes the type of the destination, so that type is tested. An index
    // in an address register needs its MOVA, whose source is read in its place.
    if (inst->opcode != NUR_OP_LDARR || source != inst->src[0]) return hasPlainType(source);
    return hasPlainType(inst->dest) && (!isAddressRegister(inst->src[1]) || findMova(inst));
}

TZC_ERR tzcPAOPT_AddArgRecord(TZC_PAOPT_CONTEXT& context, const NUR_Inst* inst) {
    return context.args.set(inst, {tzcPAOPT_GetDestRegIndex(inst)});
}
// Only a write of known channels of one register can be mirrored.
TZC_ERR tzcPAOPT_MarkArgWritten(TZC_PAOPT_CONTEXT& context, TZC_PAOPT_PARAM& param,
                                const NUR_Inst* inst) {
    // STARR picks its register by an index, so there is no fixed offset to store to. One refusal
    // holds for the whole run.
    param.isRefused |= inst->opcode == NUR_OP_STARR || inst->opcode == NUR_OP_COPY ||
                       NUR_Inst_IsPartialDestWrite(inst) || !hasPlainType(inst->dest);
    return tzcPAOPT_AddArgRecord(context, inst);
}

}  // namespace

TZC_ERR tzcPAOPT_CollectArguments(TZC_PAOPT_CONTEXT& context) {
    for (const NUR_Function* function : functionsOf(context.shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            forEachSource(inst, [&](NUR_Operand* source) {
                TZC_PAOPT_PARAM* param =
                    tzcPAOPT_FindParamRecord(context, tzcPAOPT_GetSrcRegIndex(source));
                if (param && !canLoad(*param, inst, source)) param->isRefused = true;
            });
            if (TZC_PAOPT_PARAM* param =
                    tzcPAOPT_FindParamRecord(context, tzcPAOPT_GetDestRegIndex(inst)))
                TZC_TRY(tzcPAOPT_MarkArgWritten(context, *param, inst));
        }
    }
    // Erased only after the full scan, as any function may cause a refusal. Records of writes to
    // an erased run stay in context.args, but their register then finds no parameter.
    context.params.eraseIf([](const TZC_PAOPT_PARAM& param) { return param.isRefused; });
    return TZC_OK;
}

}  // namespace tzc
