// Long arguments go through the thread's spill memory in place of one register for each element.
//
// The memory mirrors the registers of the parameters, 16 bytes for each: whoever wrote one of them
// stores to it, and the function loads where it read. So nothing depends on who passes what, or
// how. STORE_S and LOAD_S access the spill memory; the offset is their second source.
//
//     MOV   p, a                  STORE_S  spill, 0, a
//     CALL  f                     ADD      address, spill, 0
//                                 CALL     f
//
//     in f:  ADD  x, p, 1         LOAD_S   t, address, 0
//                                 ADD      x, t, 1
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "opt/common/hidden_regs.h"
#include "opt/common/trace.h"
#include "opt/common/variables.h"
#include "opt/passes.h"
#include "support/map.h"
#include "tzc/nur/create.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceSteps = 0x1,
    kTraceOutput = 0x40,
};

// Consecutive registers of input parameters.
struct TZC_PAOPT_PARAM {
    NUR_Function* function;
    uint32_t first;
    uint32_t count;
    uint32_t offset;  // in the spill memory
    bool isRefused;

    uint32_t offsetOf(uint32_t reg) const { return offset + (reg - first) * kRegisterBytes; }
};

struct TZC_PAOPT_CANDIDATE {
    NUR_Symbol* address;  // a parameter with the address of the others, the same at each call
    uint32_t offset;      // of the first of them
};

// An instruction that writes a register of a parameter.
struct TZC_PAOPT_ARG {
    uint32_t reg;
};

struct TZC_PAOPT_CONTEXT {
    explicit TZC_PAOPT_CONTEXT(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          trace(worker),
          hidden(worker->mm),
          params(worker->mm),
          candidates(worker->mm),
          args(worker->mm) {}

    NUR_Shader* shader;
    Trace trace;
    uint32_t threshold;  // parameters that take fewer registers stay as they are
    HiddenRegs hidden;
    Vector<TZC_PAOPT_PARAM> params;
    Map<const NUR_Function*, TZC_PAOPT_CANDIDATE> candidates;
    Map<const NUR_Inst*, TZC_PAOPT_ARG> args;  // those that were there before anything moved
    Value spillPointer;
};

// ---- finding

uint32_t tzcPAOPT_GetDestRegIndex(const NUR_Inst* inst) {
    return regOf(inst->dest);
}
// For an element of an array this is the register of the array that the operand names.
uint32_t tzcPAOPT_GetSrcRegIndex(const NUR_Operand* source) {
    return regOf(source);
}

TZC_PAOPT_PARAM* tzcPAOPT_FindParamRecord(const TZC_PAOPT_CONTEXT& context, uint32_t reg) {
    const auto found = std::ranges::find_if(context.params, [reg](const TZC_PAOPT_PARAM& param) {
        return reg - param.first < param.count;  // a lower number wraps round to a large one
    });
    return found == context.params.end() ? nullptr : found;
}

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
        if (range.count && (!isInput || parameter->firstVirReg != range.first + range.count)) break;
        if (!isInput) continue;
        if (!range.count) range.first = parameter->firstVirReg;
        range.count += regCountOfVariable(parameter);
    }
    return range;
}

bool hasLongParameters(const NUR_Function* function, uint32_t threshold) {
    uint32_t count = 0;
    for (const uint32_t id : idsOf(function->parameters))
        count += regCountOfVariable(NUR_Function_GetSymFromId(function, id));
    return count && count >= threshold && function != function->shader->mainFunction;
}

// Lists the function's runs that are long enough, and that nobody touches unseen.
TZC_ERR tzcPAOPT_CollectLongParams(TZC_PAOPT_CONTEXT& context, NUR_Function* function, TZC_MM* mm) {
    if (!hasLongParameters(function, context.threshold)) return TZC_OK;
    Set<uint32_t> written(mm);
    for (const NUR_Inst* inst : instsOf(function))
        TZC_TRY(written.set(tzcPAOPT_GetDestRegIndex(inst)));
    for (uint32_t next = 0; next < function->parameters.count;) {
        const TZC_PAOPT_PARAM range = tzcPAOPT_FindArgumentRange(function, written, next);
        if (range.count && range.count >= context.threshold &&
            !context.hidden.has(Regs{range.first, range.count}))
            TZC_TRY(context.params.push(range));
    }
    return TZC_OK;
}

// The MOVA that has made the index of an LDARR: no other instruction can read an address register.
NUR_Inst* findMova(NUR_Inst* load) {
    const Regs index = regsRead(load, load->src[1]);
    NUR_Inst* inst = load->prev;
    while (inst && inst->opcode != NUR_OP_LABEL && !isCall(inst) &&
           !regsWritten(inst).overlaps(index))
        inst = inst->prev;
    return inst && inst->opcode == NUR_OP_MOVA ? inst : nullptr;
}

bool isAddressRegister(const NUR_Operand* operand) {
    return hasRegNumber(operand) && operand->symbol->storageClass == NUR_STORAGE_ADDR_REG;
}

// Whether the source can be loaded right before its instruction.
bool canLoad(const TZC_PAOPT_PARAM& param, NUR_Inst* inst, NUR_Operand* source) {
    const Regs regs = regsRead(inst, source);
    if (functionOf(inst) != param.function || inst->opcode == NUR_OP_COPY ||
        source->kind != NUR_OPND_SYMBOL || regs.first < param.first ||
        regs.first + regs.count > param.first + param.count) {
        return false;
    }
    if (inst->opcode != NUR_OP_LDARR || source != inst->src[0]) return hasPlainType(source);
    return hasPlainType(inst->dest) && (!isAddressRegister(inst->src[1]) || findMova(inst));
}

TZC_ERR tzcPAOPT_AddArgRecord(TZC_PAOPT_CONTEXT& context, const NUR_Inst* inst) {
    return context.args.set(inst, {tzcPAOPT_GetDestRegIndex(inst)});
}
const TZC_PAOPT_ARG* tzcPAOPT_FindArgRecord(const TZC_PAOPT_CONTEXT& context,
                                            const NUR_Inst* inst) {
    return context.args.find(inst);
}

// Only a write of known channels of one register can be mirrored.
TZC_ERR tzcPAOPT_MarkArgWritten(TZC_PAOPT_CONTEXT& context, TZC_PAOPT_PARAM& param,
                                const NUR_Inst* inst) {
    param.isRefused |= inst->opcode == NUR_OP_STARR || inst->opcode == NUR_OP_COPY ||
                       NUR_Inst_IsPartialDestWrite(inst) || !hasPlainType(inst->dest);
    return tzcPAOPT_AddArgRecord(context, inst);
}

// Looks at all that touches the parameters, and drops those that cannot be moved.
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
    context.params.eraseIf([](const TZC_PAOPT_PARAM& param) { return param.isRefused; });
    return TZC_OK;
}

// ---- the memory

// Finds or makes the uniform that stands for the address of the thread's spill memory. The register
// allocator puts that address in its place.
TZC_ERR addSpillPointer(TZC_PAOPT_CONTEXT& context, uint32_t compileFlags) {
    NUR_Shader* shader = context.shader;
    // For robust access it also holds the bounds of the memory.
    const NUR_Uniform* uniform =
        NUR_Shader_GetTempRegSpillMemAddrUniform(shader, compileFlags & TZC_COMPILE_ROBUST_ACCESS);
    if (!uniform) return TZC_ERR_OUT_OF_MEMORY;
    NUR_Symbol* symbol = symbolAt(shader, uniform->symbolId);
    uint32_t nameId;
    TZC_TRY(NUR_Shader_AddString(shader, "threadSpillAddressPointer", &nameId));
    NUR_Symbol_SetNameId(symbol, nameId);
    context.spillPointer = Value(symbol, NUR_TYPE_UINT);
    shader->isRegSpilled = 1;  // so the register allocator sets the memory up
    return TZC_OK;
}

// Gives the function a parameter for the address of the others.
TZC_ERR addCandidate(TZC_PAOPT_CONTEXT& context, NUR_Function* function) {
    uint32_t id;
    TZC_TRY(NUR_Function_AddParameter(function, "spillMemAddress", NUR_TYPE_UINT,
                                      NUR_STORAGE_INPARM, &id));
    NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
    parameter->precision = NUR_PRECISION_HIGH;
    allocateRegs(parameter, 1);
    NUR_Symbol* address;
    TZC_TRY(addRegSymbol(parameter, 0, NUR_TYPE_UINT, &address));
    address->storageClass = NUR_STORAGE_INPARM;
    context.trace.print(kTraceSteps, "\n[PAOPT]Added one candidate function:\t[%s] \n",
                        nameOfFunction(function));
    return context.candidates.set(function, {address, context.shader->spillSize});
}

// The areas of one function follow one another.
TZC_ERR moveToMemory(TZC_PAOPT_CONTEXT& context, TZC_PAOPT_PARAM& param) {
    NUR_Function* function = param.function;
    const uint32_t last = param.first + param.count - 1;
    context.trace.print(
        kTraceSteps,
        "\n[PAOPT]Added one long size parameter with reg index: [%u - %u] to function: [%s] \n",
        param.first, last, nameOfFunction(function));
    context.trace.print(kTraceSteps,
                        "\n[PAOPT]Added one long size argument with reg index: [%u - %u]\n",
                        param.first, last);
    for (uint32_t i = function->parameters.count; i-- > 0;) {
        const uint32_t reg =
            firstRegOf(NUR_Function_GetSymFromId(function, function->parameters.ids[i]));
        if (reg - param.first < param.count) NUR_IdList_DeleteByIndex(&function->parameters, i);
    }
    if (!context.candidates.contains(function)) TZC_TRY(addCandidate(context, function));
    param.offset = context.shader->spillSize;
    context.shader->spillSize += param.count * kRegisterBytes;
    return TZC_OK;
}

// ---- the callers

// Stores what the instruction writes: with one STORE_S for each run of neighbouring channels, whose
// first one goes to the address. A plain move is replaced by that; any other instruction writes a
// new register first.
TZC_ERR store(TZC_PAOPT_CONTEXT& context, NUR_Inst* inst, uint32_t offset) {
    NUR_Operand* dest = inst->dest;
    const bool isCopy = inst->opcode == NUR_OP_MOV && inst->src[0]->kind == NUR_OPND_SYMBOL &&
                        !isModifiedOrShifted(inst->src[0]) && !isModifiedOrShifted(dest);
    Emitter code = Emitter::after(inst);
    if (!isCopy) {
        code.setPrecision(NUR_Operand_GetPrecision(dest));
        if (NUR_Symbol* reg = code.newRegister(typeCovering(dest->typeId, dest->swizzle)).symbol())
            dest->symbol = reg;
        code.setPrecision(NUR_PRECISION_HIGH);
    }
    const Value value = isCopy ? inst->src[0] : dest;
    for (uint32_t left = dest->swizzle; left;) {
        const uint32_t first = firstChannel(left);
        const uint32_t run = (1u << std::countr_one(left >> first)) - 1;
        const uint32_t typeId = typeCovering(NUR_TYPE_UINT, run);
        // A swizzle has two bits for each lane: that of the run's first channel moves to x.
        const uint32_t swizzle =
            NUR_Swizzle_FillDisabledFromPrevious(run, value.operand().swizzle >> 2 * first);
        code.op(NUR_OP_STORE_S, typeId,
                {context.spillPointer, offset + first * kChannelBytes,
                 value.withSwizzle(swizzle).as(typeId)});
        context.trace.show(kTraceSteps, "\n[PAOPT]Added one STORE_S inst:\n", code.last());
        left &= ~(run << first);
    }
    TZC_TRY(code.finish());
    return isCopy ? NUR_Function_DeleteInstruction(functionOf(inst), inst) : TZC_OK;
}

// Stores what the function writes to moved parameters, and sets the address for each call.
TZC_ERR tzcPAOPT_OptimizeCaller(TZC_PAOPT_CONTEXT& context, const NUR_Function* function) {
    for (NUR_Inst* inst : instsOf(function)) {
        const TZC_PAOPT_ARG* arg = tzcPAOPT_FindArgRecord(context, inst);
        if (const TZC_PAOPT_PARAM* param =
                arg ? tzcPAOPT_FindParamRecord(context, arg->reg) : nullptr) {
            const uint32_t offset = param->offsetOf(arg->reg);
            context.args.erase(inst);  // a new instruction may take the place of a deleted one
            TZC_TRY(store(context, inst, offset));
            continue;
        }
        const TZC_PAOPT_CANDIDATE* callee = inst->opcode == NUR_OP_CALL
                                                ? context.candidates.find(NUR_Inst_GetCallee(inst))
                                                : nullptr;
        if (!callee) continue;
        context.trace.print(kTraceSteps,
                            "\n[PAOPT]Optimize caller function: [%s] of function: [%s] \n",
                            nameOfFunction(function), nameOfFunction(NUR_Inst_GetCallee(inst)));
        Emitter code = Emitter::before(inst);
        code.into(callee->address).add(context.spillPointer, callee->offset);
        TZC_TRY(code.finish());
    }
    return TZC_OK;
}

// ---- the function itself

// The index of an LDARR as an unsigned number, read where a MOVA has read it.
TZC_ERR readIndex(NUR_Inst* load, Value* outIndex) {
    NUR_Inst* reader = isAddressRegister(load->src[1]) ? findMova(load) : load;
    const Value index =
        reader == load ? Value(load->src[1]).x()
                       : Value(reader->src[0]).channel(nurSwizzleChannel(load->src[1]->swizzle, 0));
    const uint32_t typeId = scalarTypeOf(index.typeId());
    Emitter code = Emitter::before(reader);
    *outIndex = isFloatType(typeId) ? code.op(NUR_OP_CONVERT, NUR_TYPE_UINT, {index.as(typeId)})
                                    : code.mov(typeId, index.as(typeId)).as(NUR_TYPE_UINT);
    return code.finish();
}

// The source reads a new register, which is loaded right before.
TZC_ERR load(TZC_PAOPT_CONTEXT& context, NUR_Inst* inst, NUR_Operand* source,
             const TZC_PAOPT_PARAM& param) {
    const TZC_PAOPT_CANDIDATE& candidate = *context.candidates.find(param.function);
    const bool isElement = inst->opcode == NUR_OP_LDARR && source == inst->src[0];
    Value offset = param.offsetOf(tzcPAOPT_GetSrcRegIndex(source)) - candidate.offset;
    Value index;
    if (isElement) TZC_TRY(readIndex(inst, &index));
    Emitter code = Emitter::before(inst);
    if (isElement) {
        offset = code.mad(NUR_TYPE_UINT, index, kRegisterBytes, offset);
        context.trace.show(kTraceSteps, "\n[PAOPT]Added one MAD inst:\n", code.last());
    }
    const uint32_t typeId =
        typeCovering(NUR_TYPE_UINT,
                     NUR_Swizzle_GetUsedChannels(
                         isElement ? inst->dest->swizzle : lanesOf(inst, source), source->swizzle));
    const Value loaded = code.op(NUR_OP_LOAD_S, typeId, {candidate.address, offset});
    context.trace.show(kTraceSteps, "\n[PAOPT]Added one LOAD_S inst:\n", code.last());
    TZC_TRY(code.finish());
    source->symbol = loaded.symbol();
    if (isElement) {
        source->typeId = inst->dest->typeId;
        becomeMove(inst, 0);
    }
    return TZC_OK;
}

TZC_ERR tzcPAOPT_OptimizeCallee(TZC_PAOPT_CONTEXT& context, const NUR_Function* function) {
    context.trace.print(kTraceSteps, "\n[PAOPT]Optimize callee function: [%s]\n",
                        nameOfFunction(function));
    TZC_ERR err = TZC_OK;
    for (NUR_Inst* inst : instsOf(function)) {
        const auto loadIfMoved = [&](NUR_Operand* source) {
            const TZC_PAOPT_PARAM* param =
                tzcPAOPT_FindParamRecord(context, tzcPAOPT_GetSrcRegIndex(source));
            if (param && !err) err = load(context, inst, source, *param);
        };
        // The index may be a parameter as well. load() reads it for the element, and then drops it.
        if (inst->opcode == NUR_OP_LDARR) loadIfMoved(inst->src[1]);
        forEachSource(inst, loadIfMoved);
    }
    return err;
}

// ---- the pass

TZC_ERR tzcPAOPT_InitContext(TZC_PAOPT_CONTEXT& context, const TZC_PASS_WORKER* worker) {
    context.threshold = optionsOf<TZC_PAOPT_OPTIONS>(worker)->threshold;
    return context.hidden.find(context.shader);
}

TZC_ERR tzcPAOPT_Optimize(TZC_PAOPT_CONTEXT& context, const TZC_PASS_WORKER* worker) {
    for (NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(tzcPAOPT_CollectLongParams(context, function, worker->mm));
    if (!context.params.empty()) TZC_TRY(tzcPAOPT_CollectArguments(context));
    if (context.params.empty()) return TZC_OK;
    TZC_TRY(addSpillPointer(context, worker->compileParam->compileFlags));
    for (TZC_PAOPT_PARAM& param : context.params) TZC_TRY(moveToMemory(context, param));
    for (const NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(tzcPAOPT_OptimizeCaller(context, function));
    for (const auto& [function, candidate] : context.candidates)
        TZC_TRY(tzcPAOPT_OptimizeCallee(context, function));
    return TZC_OK;
}

// The address is set in the blocks of the calls, which may hold nothing but the call: so the
// control-flow graph must be built anew.
void tzcPAOPT_FinalizeContext(const TZC_PAOPT_CONTEXT& context, TZC_PASS_WORKER* worker) {
    if (!context.candidates.empty()) report(worker, TZC_PASS_SPOILS_CFG);
}

// Only the register allocator gives each thread memory of its own.
bool hasWork(const TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    if (awaitsCallers(shader) || !shader->state->isNewRegAlloc) return false;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (hasLongParameters(function, optionsOf<TZC_PAOPT_OPTIONS>(worker)->threshold))
            return true;
    }
    return false;
}

}  // namespace

void TZC_PAOPT_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CALL_GRAPH;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_PAOPT;
}

uint32_t TZC_PAOPT_NeedRun(TZC_PASS_WORKER* worker) {
    return Trace(worker).isWatched() || hasWork(worker);
}

TZC_ERR TZC_PAOPT_Perform(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_PAOPT_OPTIONS>(worker);
    TZC_PAOPT_CONTEXT context(worker);
    const uint32_t id = context.shader->id;
    if (optionsLeaveOut(id, options->bs, options->as)) {
        context.trace.print(kAnyTrace, "Long Param Optimization skip shader(%d)\n", id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, "Long Param Optimization start for shader(%d)\n", id);
    context.trace.shader(kTraceSteps, "Before Long Param Optimization.");
    if (hasWork(worker)) {
        TZC_TRY(tzcPAOPT_InitContext(context, worker));
        TZC_TRY(tzcPAOPT_Optimize(context, worker));
        tzcPAOPT_FinalizeContext(context, worker);
    }
    context.trace.dump(kTraceOutput, "After Long Param Optimization.");
    return TZC_OK;
}
