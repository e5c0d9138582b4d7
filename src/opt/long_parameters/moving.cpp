// Moves long parameters to the spill memory: callers store what they have written to a parameter,
// and the function loads where it has read one.
#include "nur/symbol/reg_symbol.h"
#include "opt/common/variables.h"
#include "opt/long_parameters/records.h"
#include "tzc/nur/create.h"

namespace tzc {

// ---- the memory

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

namespace {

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

}  // namespace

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

namespace {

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

const TZC_PAOPT_ARG* tzcPAOPT_FindArgRecord(const TZC_PAOPT_CONTEXT& context,
                                            const NUR_Inst* inst) {
    return context.args.find(inst);
}

}  // namespace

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

namespace {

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
        becomeMove(inst, /*keptSource=*/0);
    }
    return TZC_OK;
}

}  // namespace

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

}  // namespace tzc
