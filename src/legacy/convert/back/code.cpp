// The functions of a NUR shader as one array of ztSL code, which takes the place of the old one.
#include "legacy/convert/back/back.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/shader.h"
#include "lower/operands.h"
#include "nur/symbol/reg_symbol.h"

namespace tzc::convert {
namespace {

constexpr uint32_t kScratchChunkSize = 16384;

struct Body {
    NUR_Function* function;
    uint32_t start, end;
};

struct Transfer {
    uint32_t index;     // of a jump or a call
    const void* place;  // the label or the function that it goes to; the Layout for the end of main
};

struct PlacedOutput {
    ztOUTPUT* output;
    uint32_t temp;
};

struct Layout {
    TZC_MM* mm;
    Vector<Body> bodies{mm};
    Vector<Transfer> transfers{mm};
    Vector<PlacedOutput> outputs{mm};
    Map<const void*, uint32_t> places{mm};  // where each Transfer::place begins in the code
};

// Main comes last, as it ends without a RET. Calls find the others in any order; those that call
// nothing come first. One that nobody calls is left out: the passes may not have looked at it.
TZC_ERR orderFunctions(NUR_Shader* nur, TZC_MM* mm, Vector<Body>& bodies) {
    if (!nur->mainFunction) return TZC_ERR_FAILURE;
    Map<const NUR_Function*, bool> called(mm);
    Vector<NUR_Function*> reached(mm);
    TZC_TRY(reached.push(nur->mainFunction));
    for (uint32_t i = 0; i < reached.size(); ++i)
        for (const NUR_Inst* inst : instsOf(reached[i])) {
            if (inst->opcode != NUR_OP_CALL) continue;
            reached[i]->flags |= NUR_FUNCFLAG_HAS_CALL;
            if (called.find(inst->dest->function)) continue;
            TZC_TRY(called.set(inst->dest->function, true));
            TZC_TRY(reached.push(inst->dest->function));
        }
    for (const uint32_t calls : {0u, uint32_t{NUR_FUNCFLAG_HAS_CALL}})
        for (NUR_Function* function : functionsOf(nur))
            if (function != nur->mainFunction && called.find(function) &&
                (function->flags & NUR_FUNCFLAG_HAS_CALL) == calls)
                TZC_TRY(bodies.push({function, 0, 0}));
    return bodies.push({nur->mainFunction, 0, 0});
}

// A return from main is a jump to its end, where placeOutputs() may add more.
void _tzcConvBack_ConvertFunction(BackWriter& writer, Layout& layout, Body& body) {
    const bool isMain = body.function == writer.nur->mainFunction;
    const auto goesTo = [&](const void* place) {
        if (!failed(writer.status))
            writer.checkErr(layout.transfers.push({writer.code.size() - 1, place}));
    };
    body.start = writer.code.size();
    writer.checkErr(layout.places.set(body.function, body.start));
    for (const NUR_Inst* inst : instsOf(body.function)) {
        if (isMain && inst->opcode == NUR_OP_RET) {
            if (!inst->next) break;
            writer._tzcConvBack_AddOpcode(ztSL_JMP);
            goesTo(&layout);
            continue;
        }
        _tzcConvBack_ConvertInstruction(writer, inst);
        if (inst->opcode == NUR_OP_LABEL)
            writer.checkErr(layout.places.set(inst->dest->label, writer.code.size()));
        if (const NUR_Label* label = jumpTarget(inst)) goesTo(label);
        if (inst->opcode == NUR_OP_CALL) goesTo(inst->dest->function);
    }
    const NUR_Inst* last = lastInst(body.function);
    if (!isMain && (!last || last->opcode != NUR_OP_RET)) writer._tzcConvBack_AddOpcode(ztSL_RET);
    body.end = writer.code.size();
}

// The temp of the output's first row. The allocator gives each row a place of its own, but a record
// can only name one, so rows that lie apart are moved together.
uint32_t gatherRows(BackWriter& writer, uint32_t firstReg, const ztSHADER_TYPE_INFO& type) {
    uint32_t first = ztNO_TEMP;
    bool liesInRow = true;
    for (uint32_t row = 0; row < type.rows; ++row) {
        const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(writer.nur, firstReg + row);
        if (!reg) continue;
        if (first == ztNO_TEMP && reg->hwRegister >= row) first = reg->hwRegister - row;
        liesInRow &= first != ztNO_TEMP && !reg->hwChannel && reg->hwRegister == first + row;
    }
    if (liesInRow) return first;

    first = writer.tempCount;
    writer.tempCount += type.rows;
    writer.begin(nullptr);
    for (uint32_t row = 0; row < type.rows; ++row) {
        const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(writer.nur, firstReg + row);
        if (!reg) continue;
        const sl::Target to = sl::target(first + row, sl::firstComponents(type.components),
                                         ztSL_FLOAT, translatePrecision(reg->precision));
        sl::Source from = to.read();
        from.setNumber(reg->hwRegister);
        from.swizzle =
            ztSL_ConvertEnable2PackedSwizzle(to.enable << reg->hwChannel & ztSL_ENABLE_XYZW);
        writer._tzcConvBack_AddOpcode(ztSL_MOV, to, from);
    }
    return first;
}

// Behind all else that main does. The legacy generator finds the outputs by their temps. Each
// element of an array is an output, and `whole` the variable of them all.
void placeOutputs(BackWriter& writer, Layout& layout) {
    const NUR_Symbol* whole = nullptr;
    for (ztOUTPUT* output : outputsOf(writer.shader)) {
        IoNameRoom room;
        if (!output->arrayIndex)
            whole = findVariable(writer.nur, sl::builtinIdOf(output),
                                 nameInNur(writer.shader, output, room));
        if (!whole || output->tempIndex == ztNO_TEMP) continue;
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(output);
        const uint32_t reg = whole->firstVirReg + output->arrayIndex * type.rows;
        writer.checkErr(layout.outputs.push(
            {output, writer.nur->isRegsAllocated ? gatherRows(writer, reg, type) : reg}));
    }
    layout.bodies.back().end = writer.code.size();
}

ztSTATUS writeCode(BackWriter& writer, Layout& layout) {
    TZC_TRY(writer.prepare());
    writer.checkErr(orderFunctions(writer.nur, layout.mm, layout.bodies));
    for (Body& body : layout.bodies) _tzcConvBack_ConvertFunction(writer, layout, body);
    writer.checkErr(layout.places.set(&layout, writer.code.size()));
    TZC_TRY(writer.status);
    placeOutputs(writer, layout);
    TZC_TRY(writer.status);
    for (const Transfer& transfer : layout.transfers) {
        const uint32_t* place = layout.places.find(transfer.place);
        if (!place) return ztSTATUS_UNBOUND_REFERENCE;
        writer.code[transfer.index].target.index = *place;
    }
    return ztSTATUS_OK;
}

// One argument for each register.
ztSTATUS addArguments(BackWriter& writer, ztFUNCTION* function, NUR_Function* from) {
    for (uint32_t id : idsOf(from->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(from, id);
        if (!typeAt(writer.nur, parameter->typeId)) return ztSTATUS_UNBOUND_REFERENCE;
        const uint32_t first = firstRegOf(parameter);
        if (first == NUR_NONE ||
            (writer.nur->isRegsAllocated && parameter->hwRegister == NUR_HWREG_NONE))
            continue;
        const uint8_t qualifier = parameter->storageClass == NUR_STORAGE_OUTPARM  ? ztARGUMENT_OUT
                                  : parameter->storageClass == NUR_STORAGE_IOPARM ? ztARGUMENT_INOUT
                                                                                  : ztARGUMENT_IN;
        const uint32_t typeId = elementType(writer.nur, parameter->typeId);
        const uint32_t enable = isBuiltinType(typeId) && builtinType(typeId).channels
                                    ? sl::firstComponents(builtinType(typeId).channels)
                                    : ztSL_ENABLE_XYZW + 0u;
        const uint32_t temp = writer._tzcConvBack_GetRegister(parameter, /*operand=*/nullptr);
        const uint32_t count = parameter->endVirReg > first ? parameter->endVirReg - first : 1;
        for (uint32_t i = 0; i < count; ++i)
            TZC_TRY(ztFUNCTION_AddArgument(function, -1, temp + i, enable, qualifier,
                                           translatePrecision(parameter->precision),
                                           parameter->flags & NUR_SYMFLAG_PRECISE));
    }
    return writer.status;
}

ztSTATUS addFunction(BackWriter& writer, const Body& body) {
    // Up to this one, both kinds of functions have the same flags.
    constexpr uint32_t kSharedFlags = 2 * NUR_FUNCFLAG_BYVAL - 1;
    NUR_Function* from = body.function;
    ztFUNCTION* function;
    TZC_TRY(ztSHADER_AddFunction(writer.shader,
                                 textAt(writer.nur, symbolAt(writer.nur, from->symbolId)->nameId),
                                 &function));
    function->flags = from->flags & kSharedFlags;
    if (from->flags & NUR_FUNCFLAG_STATIC) function->flags |= ztFUNCTION_FLAG_STATIC;
    if (from->flags & NUR_FUNCFLAG_EXTERN) function->flags |= ztFUNCTION_FLAG_EXTERN;
    function->recursive = (from->flags & NUR_FUNCFLAG_RECURSIVE) != 0;
    function->firstTemp = from->firstTemp;
    function->tempCount = from->tempCount;
    function->codeStart = body.start;
    function->codeLength = body.end - body.start;
    writer.shader->currentFunction = function;
    return addArguments(writer, function, from);
}

// Only the kernel that is compiled stays.
void dropRoutines(ztSHADER* shader) {
    ztKERNEL_FUNCTION* kept = shader->currentKernelFunction;
    for (ztFUNCTION* routine : routinesOf(shader))
        if (!kept || routine != &kept->function) sl::freeRoutine(shader, routine);
    std::fill_n(shader->functions, shader->functionCount, nullptr);
    std::fill_n(shader->kernelFunctions, shader->kernelFunctionCount, nullptr);
    shader->functionCount = shader->kernelFunctionCount = 0;
    shader->functionLabelCount = kept != nullptr;
    if (!kept) return;
    kept->function.label = UINT32_MAX;  // the first one: functions get theirs from there downwards
    shader->kernelFunctions[shader->kernelFunctionCount++] = kept;
}

// The generator keeps temps together only when a variable says so, and passes have made new arrays.
ztSTATUS addArrayVariables(BackWriter& writer) {
    if (writer.indexedRegs.empty() || writer.nur->isRegsAllocated) return ztSTATUS_OK;
    ztSHADER* shader = writer.shader;
    Vector<uint32_t> togetherUpTo(writer.mm);  // by temp: the end of those kept together with it
    TZC_TRY(tzcERR_ErrToStatus(togetherUpTo.resize(writer.tempCount, 0)));
    const auto cover = [&](uint32_t first, uint32_t end) {
        if (first >= end || end > togetherUpTo.size() || togetherUpTo[first] >= end) return;
        for (uint32_t temp = first; temp < end; ++temp)
            togetherUpTo[temp] = std::max(togetherUpTo[temp], end);
    };
    for (const ztVARIABLE* variable : variablesOf(shader)) {
        uint32_t first, end;
        if (sl::hasTemps(variable) && !(variable->flags & ztVARIABLE_FLAG_UNUSED) &&
            !failed(
                ztSHADER_GetVariableIndexingRange(shader, variable, /*whole=*/false, &first, &end)))
            cover(first, end);
    }
    for (const NUR_Symbol* base : writer.indexedRegs) {
        // An index leads from a register as far as to the end of its variable.
        const uint32_t temp = firstRegOf(base), end = base->endVirReg;
        if (temp >= end || togetherUpTo[temp] >= end) continue;
        const uint32_t first = temp - (base->kind == NUR_SYM_VIRREG ? base->regOffset : 0);
        char name[24];
        uint32_t length = 0;
        TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &length, "#array_%u", first));
        TZC_TRY(ztSHADER_AddVariable(shader, name, ztTYPE_FLOAT_X4, end - first, first));
        cover(first, end);
    }
    return ztSTATUS_OK;
}

ztSTATUS install(BackWriter& writer, const Layout& layout) {
    ztSHADER* shader = writer.shader;
    ztSL_INSTRUCTION* code;
    TZC_TRY(sl::duplicate(writer.code.data(), writer.code.size(), &code));
    sl::freeLabels(shader);
    sl::release(shader->instructionMoveMap);
    sl::release(shader->code);
    shader->code = code;
    shader->codeCount = shader->lastInstruction = writer.code.size();
    shader->instructionState = ztBUILD_NOTHING;
    shader->tempRegCount = writer.tempCount;
    if (writer.nur->isRegsAllocated) shader->hwRegisterCount = writer.tempCount;
    for (const auto& [output, temp] : layout.outputs) output->tempIndex = temp;
    dropRoutines(shader);

    for (const Body& body : layout.bodies) {
        if (body.function != writer.nur->mainFunction) {
            TZC_TRY(addFunction(writer, body));
        } else if (ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction) {
            kernel->function.codeStart = body.start;
            kernel->function.codeLength = body.end - body.start;
            kernel->codeEnd = body.end;
            kernel->isMain = true;
        }
        // This also marks a function that reads samplers, for which addFunction() has made it the
        // current one.
        for (uint32_t index = body.start; index < body.end; ++index)
            sl::noteOperands(shader, code[index]);
        shader->currentFunction = nullptr;
    }
    return addArrayVariables(writer);
}

}  // namespace

ztSTATUS replaceCode(ztSHADER* shader, NUR_Shader* nur) {
    TZC_PMP pool;
    ztSTATUS status =
        tzcERR_ErrToStatus(tzcPMP_Intialize(&pool, nullptr, kScratchChunkSize, 8, TZC_PMP_POOLED));
    if (!failed(status)) {
        BackWriter writer(shader, nur, &pool.mm);
        Layout layout{&pool.mm};
        status = writeCode(writer, layout);
        if (!failed(status)) status = install(writer, layout);
    }
    (void)tzcPMP_Finalize(&pool);
    return status;
}

}  // namespace tzc::convert
