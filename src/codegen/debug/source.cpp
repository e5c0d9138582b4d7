// Notes for a debugger which assignments of the source each of its lines may see, before any pass
// has changed the code:
//
//     1:  x = a;
//     2:  if (b) x = c;
//     3:  y = x;          // here the value of x comes from line 1 or 2
//
// Once the machine code stands, a debugger is shown a place only where the value in it comes from
// these lines (places.cpp). *Origins* are the lines that one component of a register may have its
// value from, a bit for each. Each component counts its own lines; kUnknown is any line beyond 62.
//
// DebugValues numbers the registers of all variables (`regs`), with four components each. Behind
// these, each variable has a number for the last assignment to any part of it (`lastOf`).
#include "codegen/debug/origins.h"
#include "codegen/debug_values.h"
#include "nur/shader/code_history.h"
#include "nur/shader/inner_state.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// The registers of a variable may be reserved, and have no symbols yet. Then the variable itself
// says where they begin and end.
uint32_t firstRegisterOf(const NUR_Symbol* symbol) {
    const bool isReserved = symbol->kind == NUR_SYM_VARIABLE && symbol->endVirReg;
    return isReserved ? symbol->firstVirReg : firstRegOf(symbol);
}

// Notes the variables that get a copy of a temporary: the optimiser may drop such a variable, and
// keep the value in the temporary.
TZC_ERR noteCopies(const NUR_Shader* shader, TZC_MM* mm, DebugValues& values) {
    Map<uint32_t, uint32_t> writeCounts(mm);
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL) continue;
        const uint32_t id = inst->dest->symbol->id;
        TZC_TRY(writeCounts.set(id, writeCounts.get(id) + 1));
    }
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Operand* dest = inst->dest;
        const NUR_Operand* source = inst->opcode == NUR_OP_MOV ? inst->src[0] : nullptr;
        // A move of all of a temporary: a variable that has no registers and is written once.
        const bool isWhole =
            source && dest->kind == NUR_OPND_SYMBOL && source->kind == NUR_OPND_SYMBOL &&
            !isIndexed(dest) && !isIndexed(source) && !source->modifier &&
            dest->typeId == dest->symbol->typeId && source->typeId == source->symbol->typeId;
        if (!isWhole || source->symbol->kind != NUR_SYM_VARIABLE || source->symbol->endVirReg ||
            writeCounts.get(source->symbol->id) != 1 ||
            NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) != NUR_SWIZZLE_XYZW)
            continue;
        const uint32_t reg = firstRegisterOf(dest->symbol);
        if (values.regs.contains(reg)) TZC_TRY(values.copies.set(source->symbol->id, reg));
    }
    return TZC_OK;
}

// Who calls whom, the function of each line, and the only one that assigns to a variable.
TZC_ERR noteFunctions(const NUR_Shader* shader, DebugValues& values) {
    constexpr uint32_t kNobody = DebugValues::kNobody, kSeveral = DebugValues::kMaxFunctions;
    TZC_TRY(values.callees.resize(DebugValues::kMaxFunctions));
    TZC_TRY(values.owners.resize(values.variableCount, kNobody));
    const auto numberOf = [&](const NUR_Function* wanted) {
        uint32_t number = 0;
        for (const NUR_Function* function : functionsOf(shader)) {
            if (function == wanted) break;
            ++number;
        }
        return std::min(number, kSeveral);
    };
    for (const NUR_Function* function : functionsOf(shader)) {
        const uint32_t number = numberOf(function);
        if (number < kSeveral) values.callees[number].symbolId = function->symbolId;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->sourceLine) TZC_TRY(values.functions.set(inst->sourceLocation, number));
            const uint32_t callee =
                inst->opcode == NUR_OP_CALL ? numberOf(NUR_Inst_GetCallee(inst)) : kSeveral;
            if (callee < kSeveral && number < kSeveral) {
                values.callees[callee].callers |= uint64_t{1} << number;
                ++values.callees[callee].callCount;
            }
            if (!inst->dest || !namesSymbol(inst->dest->kind)) continue;
            const uint32_t first = firstRegisterOf(inst->dest->symbol);
            if (first == NUR_NONE) continue;
            // Legacy code names a register, not the variable.
            const uint32_t end = std::max(inst->dest->symbol->endVirReg, first + 1);
            for (uint32_t reg = first; reg < end; ++reg) {
                const uint32_t* known = values.regs.find(reg);
                if (!known) continue;
                // The only function that assigns to the variable, if there is but one.
                uint32_t& owner = values.owners[values.variables[*known]];
                owner = owner == kNobody || owner == number ? number : kSeveral;
            }
        }
    }
    // Only calls assign to some parameters.
    for (const NUR_Function* function : functionsOf(shader))
        for (const uint32_t id : idsOf(function->parameters)) {
            const NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
            for (uint32_t reg = firstRegisterOf(parameter); reg < parameter->endVirReg; ++reg)
                if (const uint32_t* known = values.regs.find(reg))
                    if (uint32_t& owner = values.owners[values.variables[*known]]; owner == kNobody)
                        owner = numberOf(function);
        }
    return TZC_OK;
}

// What the code of a front end assigns to, where an operand may name a whole variable. ValueFlow,
// which walks over the code and joins the origins where ways meet, asks this class what happens to
// them: at the start (begin), at an instruction (apply), and on either side of a call
// (pass).
class SourceWrites : public AnyValue {
  public:
    SourceWrites(const NUR_Shader* shader, DebugValues& values, TZC_MM* mm)
        : shader_(shader), values_(values), callees_(mm) {}

    void apply(const NUR_Inst* inst, Origins* state) {
        if (inst->sourceLocation != lastCall_) lastCall_ = 0;
        write(inst->dest, inst->sourceLocation, state);
    }
    void begin(Origins* state) {
        for (uint32_t number = 0; number < values_.regs.size(); ++number) {
            if (!values_.isInput[number]) continue;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                const uint32_t component = NUR_CHANNEL_COUNT * number + i;
                state[component] = originOf(component, DebugValues::kGiven, false);
            }
            const uint32_t variable = values_.lastOf(number);  // the last assignment to any part
            state[variable] = originOf(variable, DebugValues::kGiven, false);
        }
    }
    // At its entry a call assigns to the inputs of the function, behind it to the arguments that
    // get results.
    void pass(const NUR_Inst* call, Origins* state, bool isEntry) {
        if (!isEntry) {
            const uint32_t line = call->sourceLocation;
            if (std::exchange(lastCall_, line) != line) callees_.clear();
            check(callees_.set(DebugValues::kAnyCallee));
            check(callees_.set(NUR_Inst_GetCallee(call)->symbolId));
        }
        const NUR_Inst* parm = call->prev;
        if (!parm || parm->opcode != NUR_OP_PARM || parm->src[0]->kind != NUR_OPND_PARAMETERS)
            return;
        const NUR_Function* callee = NUR_Inst_GetCallee(call);
        const auto args = argsOf(parm->src[0]->parameters);
        for (uint32_t i = 0; i < std::min<size_t>(args.size(), callee->parameters.count); ++i) {
            const NUR_Symbol* parameter =
                NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]);
            if (isEntry && parameter->storageClass != NUR_STORAGE_OUTPARM)
                write(parameter, 0, parameter->typeId, NUR_ENABLE_XYZW, true, call->sourceLocation,
                      state, true);
            if (!isEntry && parameter->storageClass != NUR_STORAGE_INPARM)
                write(args[i], call->sourceLocation, state);
        }
    }
    TZC_ERR error() const { return err_; }

  private:
    void check(TZC_ERR err) { err_ = err_ ? err_ : err; }

    void write(const NUR_Operand* dest, uint32_t line, Origins* state) {
        if (!dest || !namesSymbol(dest->kind)) return;
        const bool isWhole =
            !isBuiltinType(dest->typeId) || builtinType(dest->typeId).kind == NUR_TYPEKIND_MATRIX;
        write(dest->symbol, static_cast<uint32_t>(constantOffsetOf(dest)), dest->typeId,
              isWhole ? uint32_t{NUR_ENABLE_XYZW} : dest->swizzle, !hasRunTimeIndex(dest), line,
              state);
    }

    // Notes that the line has assigned to the components; or perhaps, to some of them, when an
    // index chooses (isCertain is false). All calls that assign to a parameter count as one line.
    void write(const NUR_Symbol* symbol, uint32_t offset, uint32_t typeId, uint32_t channels,
               bool isCertain, uint32_t line, Origins* state, bool isCall = false) {
        const uint32_t first = firstRegisterOf(symbol);
        if (first == NUR_NONE) return;
        const uint32_t count =
            isCertain ? NUR_Type_GetVirRegCount(shader_, typeAt(shader_, typeId), UINT32_MAX)
                      : std::max(symbol->endVirReg, first + 1) - first - offset;
        for (uint32_t reg = first + offset; reg < first + offset + count; ++reg) {
            const uint32_t* number = values_.regs.find(reg);
            if (!number || (!isCertain && !values_.mayBeChosen(*number, channels, line))) continue;
            for (const uint32_t channel : Channels(channels)) {
                const uint32_t component = NUR_CHANNEL_COUNT * *number + channel;
                if (!isCall && values_.equals.keeps.get({component, line})) continue;
                mark(state[component], originOf(component, line, isCall), isCertain);
                if (isCall || line != lastCall_) continue;
                for (const auto& called : callees_)
                    check(values_.results.set({component, line, called.key}));
            }
            const uint32_t variable = values_.lastOf(*number);
            state[variable] = originOf(variable, line, isCall);
        }
    }

    // The bit that stands for the line among those that assign to this component.
    Origins originOf(uint32_t component, uint32_t line, bool isCall) {
        constexpr uint32_t kAnyCall = UINT32_MAX;
        if (const uint32_t* known = values_.lines.find({component, line}))
            return Origins{1} << *known;
        const uint32_t* call = isCall ? values_.lines.find({component, kAnyCall}) : nullptr;
        uint8_t& count = values_.lineCounts[component];
        if (!call && count == kMaxLines) return kUnknown;
        const uint32_t bit = call ? *call : count++;
        check(values_.lines.set({component, line}, bit));
        if (isCall && !call) check(values_.lines.set({component, kAnyCall}, bit));
        return Origins{1} << bit;
    }

    const NUR_Shader* shader_;
    DebugValues& values_;
    uint32_t lastCall_ = 0;  // the line of a call that it has made already
    Set<uint32_t> callees_;  // the functions that this line has called so far
    TZC_ERR err_ = TZC_OK;
};

// Gives a number to each variable that the debug information places in registers, and to each of
// these registers.
TZC_ERR makeValues(NUR_Shader* shader, DebugValues** outValues) {
    TZC_MM* mm = &shader->pool.mm;
    void* memory = tzcMM_Alloc(mm, sizeof(DebugValues));
    if (!memory) return TZC_ERR_OUT_OF_MEMORY;
    DebugValues* values = *outValues = new (memory) DebugValues(mm);
    for (const NUR_Inst* inst : AllInsts(shader))
        if (inst->opcode != NUR_OP_LABEL && inst->opcode != NUR_OP_JMP)
            TZC_TRY(values->statements.set(inst->sourceLocation));
    const TZC_DI_CONTEXT* info = shader->debugInfo;
    for (const TZC_DI_SW_LOCATION& location : std::span(info->swLocs, info->swLocCount)) {
        if (!hasRegisters(location)) continue;
        for (uint32_t reg = location.regFirst; reg <= location.regLast; ++reg) {
            if (!values->regs.contains(reg)) {
                TZC_TRY(values->regs.set(reg, values->regs.size()));
                TZC_TRY(values->variables.push(values->variableCount));
                TZC_TRY(values->channels.push(0));
            }
            values->channels[values->regs.get(reg)] |=
                location.channelMask ? location.channelMask : NUR_ENABLE_XYZW + 0u;
        }
        ++values->variableCount;
    }
    TZC_TRY(values->isInput.resize(values->regs.size()));
    for (const uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        for (uint32_t reg = firstRegisterOf(input); reg < input->endVirReg; ++reg)
            if (const uint32_t* number = values->regs.find(reg)) values->isInput[*number] = true;
    }
    return values->lineCounts.resize(values->count());
}

TZC_ERR noteAssignments(NUR_Shader* shader, TZC_MM* mm) {
    constexpr uint32_t kMaxKnown = 1 << 21;  // entries, which bounds the memory
    DebugValues* values;
    TZC_TRY(makeValues(shader, &values));
    debugValuesOf(shader) = values;
    // In it, later passes note the assignments that they drop.
    void* memory = tzcMM_Alloc(&shader->pool.mm, sizeof(CodeHistory));
    if (!memory) return TZC_ERR_OUT_OF_MEMORY;
    historyOf(shader) = new (memory) CodeHistory(&shader->pool.mm);
    TZC_TRY(historyOf(shader)->names.begin());
    // Numbers equal values, so that a debugger may find that of a variable in another place.
    if (const TZC_ERR err = noteEqualValues(shader, mm)) {
        values->equals.values.clear();
        if (err != TZC_ERR_OUT_OF_RESOURCES) return err;
    }
    TZC_TRY(noteCopies(shader, mm, *values));
    TZC_TRY(noteFunctions(shader, *values));
    const uint32_t count = values->count();
    Vector<Origins> last(mm);
    TZC_TRY(last.resize(count));
    uint32_t lastLine = UINT32_MAX;
    // Is called before and behind each instruction, with the assignments that reach that place.
    const auto note = [&](const NUR_Inst* inst, const Origins* now, bool) -> TZC_ERR {
        if (!values->speaksForLine(inst)) return TZC_OK;
        const uint32_t line = inst->sourceLocation;
        for (uint32_t i = 0; i < count; ++i) {
            if (line == lastLine && now[i] == last[i]) continue;
            last[i] = now[i];
            const bool isWritten = now[i] & ~kUnwritten && !(now[i] & kUnknown);
            if (isWritten)
                TZC_TRY(values->known.set({i, line}, values->known.get({i, line}) | now[i]));
        }
        lastLine = line;
        return values->known.size() > kMaxKnown ? TZC_ERR_OUT_OF_RESOURCES : TZC_OK;
    };
    SourceWrites writes(shader, *values, mm);
    const TZC_ERR err =
        ValueFlow<SourceWrites>(mm, count, writes).follow(shader->mainFunction, note);
    // When there are too many, the rest of the shader stays unknown.
    return err == TZC_ERR_OUT_OF_RESOURCES ? TZC_OK : err ? err : writes.error();
}

}  // namespace

void TZC_NOTEVALUES_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_BUDDY;
    property->levelMask |= TZC_PASS_LEVEL_FIRST;
}

uint32_t TZC_NOTEVALUES_NeedRun(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    return shader->debugInfo && shader->mainFunction && !debugValuesOf(shader);
}

TZC_ERR TZC_NOTEVALUES_Perform(TZC_PASS_WORKER* worker) {
    return noteAssignments(shaderOf(worker), worker->mm);
}
